/*
 * Finds pixels that are partly transparent and lays them onto a matte colour. ScanPartialAlpha
 * only reads the stored words, while FlattenOntoMatte rewrites the view in place, run by run
 * through FlattenRun, and reports in its params whether clear pixels remain.
 */
#include "src/filters/Matte.h"

#include "platform/pixels/PixelRows.h"

#include <atomic>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// Answers whether a clear pixel was left.
template <class Colour>
bool FlattenRun(std::span<Colour> colours, Colour matte, bool fillClear) {
    constexpr unsigned full = fullChannel<Colour>;
    bool               left = false;
    // Opaque pixels stay untouched. With a full of 255, a channel of 200 at alpha 128 over a matte
    // of 100 becomes (200 * 128 + 100 * 127) / 255 = 150.
    for (Colour& colour : colours) {
        const unsigned alpha = Channel(colour, 3);
        if (alpha == 0 && !fillClear)
            left = true;
        else if (alpha != full)
            colour = MixWithMatte(colour, matte);
    }
    return left;
}

} // namespace

bool ScanPartialAlpha(const View& view) {
    const uint64_t opaque  = GetStoredRows(view.layout).alpha;
    // A layout whose alpha mask is 0 passes the first test for every word, and so has no partial
    // alpha.
    const auto     isWhole = [&](uint64_t word) { return (word & opaque) == 0 || (word & opaque) == opaque; };
    return !ScanStored(view, [&](auto words) { return std::ranges::all_of(words, isWhole); });
}

void FlattenOntoMatte(const View& view, FlattenOntoMatteParams& params) {
    // Runs only ever set this to true, so their order does not matter, and it is read once the
    // pass is over.
    std::atomic<bool> found = false;
    WithWorkingColour(view, view, [&]<class Colour>(Colour) {
        const auto matte = Colour(sizeof(Colour) == sizeof(Colour64) ? Widen(params.matte) : params.matte);
        return ColourPass<Colour>(view, view, [&](Colour* colours, int count, int, int) {
            if (FlattenRun(std::span(colours, count), matte, params.fillTransparent))
                found.store(true, std::memory_order_relaxed);
        });
    });
    params.foundTransparent = found;
}

} // namespace TovixGDI
