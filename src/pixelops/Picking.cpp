/*
 * Answers questions about a bitmap from its pixels: the colour, alpha or stored word of one, or
 * how alpha is spread over all. Single reads fetch one pixel through the functions of its layout.
 * Questions about the whole first settle what the view tells by itself and only then go through
 * the pixels in runs.
 */
#include "src/pixelops/Picking.h"

#include "platform/pixels/PixelRows.h"

#include <bit>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

std::optional<uint64_t> WordAt(const View& view, int x, int y) {
    if (view.IsEmpty() || x < 0 || y < 0 || x >= view.width || y >= view.height)
        return {};
    uint64_t word;
    GetStoredRows(view.layout).read(view, x, y, 1, &word);
    return word;
}

template <class Colour>
Colour ColourAt(const View& view, int x, int y) {
    Colour colour = 0;
    if (!view.IsEmpty())
        GetColourRows<Colour>(view.layout).gather(view, &x, &y, 1, &colour);
    return colour;
}

// visit(alpha, full alpha) for pixel after pixel while it answers true. False: it did not.
template <class Visit>
bool ScanAlpha(const View& view, Visit visit) {
    return WithWorkingColour(view, view, [&]<class Colour>(Colour) {
        Colour colours[runLength];
        for (int y = 0; y < view.height; ++y)
            for (int x = 0, count; x < view.width; x += count) {
                count = std::min(runLength, view.width - x);
                ReadAsSeen(view, x, y, count, colours);
                for (int i = 0; i < count; ++i)
                    if (!visit(Channel(colours[i], 3), fullChannel<Colour>))
                        return false;
            }
        return true;
    });
}

} // namespace

DWORD GetColAtPixel(const View& view, int x, int y) { return ColourAt<Colour32>(view, x, y); }

uint64_t GetCol64AtPixel(const View& view, int x, int y) {
    // A wide layout is read with its full 16 bits a channel; others are read with 8 and widened.
    return IsWide(view.layout) ? ColourAt<Colour64>(view, x, y) : Widen(ColourAt<Colour32>(view, x, y));
}

std::optional<BYTE> GetAlphaAtPixel(const View& view, int x, int y) {
    const std::optional<uint64_t> word = WordAt(view, x, y);
    if (!word)
        return {};
    const uint64_t bits = GetStoredRows(view.layout).alpha;
    // The highest bit of the mask fixes the shift, so the top eight bits of alpha remain: a mask
    // of 0xFF000000 has width 32 and shifts by 24.
    return BYTE(bits ? *word >> (std::bit_width(bits) - 8) : 0);
}

std::optional<DWORD> GetValueAtPixel(const View& view, int x, int y) { return WordAt(view, x, y); }

TransparencyType GetTransparencyType(const View& view) {
    if (view.IsEmpty() || !view.HasTransparency())
        return TransparencyType::Opaque;
    bool       holes = false;
    // One alpha between 0 and full ends the scan, so holes matters only after all pixels were
    // seen.
    const bool hard  = ScanAlpha(view, [&](unsigned alpha, unsigned full) {
        holes |= alpha == 0;
        return alpha == 0 || alpha == full;
    });
    if (!hard)
        return TransparencyType::Graded;
    return holes ? TransparencyType::AllOrNothing : TransparencyType::Opaque;
}

int GetFlatOpacity(const View& view) {
    if (view.IsEmpty())
        return -1;
    if (view.layout == Layout::Grey8) {
        const auto isFirst = [&](uint64_t level) { return level == view.bits[0]; };
        const auto allAre  = [&](std::span<const uint64_t> levels) {
            return std::ranges::all_of(levels, isFirst);
        };
        return ScanStored(view, allAre) ? view.bits[0] : -1;
    }
    // Full alpha in the layout's own depth, which is 255 for 8 bits a channel.
    if (!view.HasTransparency())
        return (1 << Describe(view.layout).bitsPerChannel) - 1;

    // Alpha is not negative, so -1 means that no pixel has been seen yet; the later ones must
    // equal the first.
    int        first = -1;
    const bool flat  = ScanAlpha(view, [&](int alpha, unsigned) {
        first = first < 0 ? alpha : first;
        return alpha == first;
    });
    return flat ? first : -1;
}

} // namespace TovixGDI
