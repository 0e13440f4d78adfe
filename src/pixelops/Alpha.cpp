/*
 * Changes alpha or mask levels from a second bitmap, and fills uncovered pixels from their nearest
 * covered neighbours. The passes give StoredPass a function that gets the target's old word and
 * the source's word and returns the new one. Masks from GetStoredRows say which bits of a word are
 * alpha, so one function serves several layouts.
 */
#include "src/pixelops/Alpha.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/Spread.h"
#include "src/pixelops/WorkingArea.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace TovixGDI {

using namespace TovixPixels;

bool SetBitmapAlphaFade(const View& to, const View& source, const AlphaFadeParams& params) {
    const uint64_t alpha = GetStoredRows(to.layout).alpha;
    if (!alpha)
        return false;

    // Of 16 bits, the high byte is read and written.
    const int   readShift  = IsWide(source.layout) ? 8 : 0;
    // The place of alpha's top byte: a mask of 0xFF000000 has a bit width of 32, which gives a
    // shift of 24. Any lower alpha bits end up 0.
    const int   writeShift = std::bit_width(alpha) - 8;
    const CRect rect       = GetWorkingRect(source, params.rect);
    return StoredPass(to, source, CommonArea(to, source, &rect, &rect),
                      [=, fade = params.fade](uint64_t old, uint64_t word) {
        return (old & ~alpha) | (word >> readShift & fade) << writeShift;
    });
}

bool SetAlphaFromCoverage(const View& to, const View& coverage) {
    if (to.layout == Layout::None || coverage.layout == Layout::None)
        return false;
    const uint64_t alpha   = GetStoredRows(to.layout).alpha;
    uint64_t       covered = GetStoredRows(coverage.layout).alpha;
    // Mask and shifted mask share only the upper eight bits. For a narrow target, a wide coverage
    // of 0x00FF therefore counts as none and 0x0100 as some.
    if (IsWide(coverage.layout) && !IsWide(to.layout))
        covered &= covered << 8; // its high byte
    if (alpha)
        StoredPass(to, coverage,
                   [=](uint64_t old, uint64_t word) { return word & covered ? old | alpha : old & ~alpha; });
    return true;
}

bool SetAlphaOpaque(const View& view) {
    Kernel::SetAlpha(view, 255);
    return view.layout != Layout::None;
}

int SpreadBorder(const View& picture, const View& reached) {
    const int width = picture.width, height = picture.height;
    const int size        = Describe(picture.layout).bitsPerPixel / 8;
    const int reachedSize = Describe(reached.layout).bitsPerPixel / 8; // its last byte is the alpha

    const auto isReached = [&](int x, int y) {
        return (reached.alpha ? reached.AlphaRow(y)[x] : reached.Row(y)[(x + 1) * reachedSize - 1]) == 255;
    };
    // 0 marks a pixel to copy from, 0xFFFF one still without a source; an alpha of 254 is not
    // enough.
    std::vector<WORD> distances(size_t(width) * height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            distances[size_t(y) * width + x] = isReached(x, y) ? 0 : 0xFFFF;
    // Turns a running index back into a place: with a width of 10, index 23 is row 2, column 3.
    const auto pixel = [&](size_t at) { return picture.Row(int(at / width)) + at % width * size; };
    TakeAfterNearest(std::span(distances), width,
                     [&](size_t to, size_t from) { std::copy_n(pixel(from), size, pixel(to)); });
    // An empty picture has no maximum, so it answers -1 like one without any opaque pixel.
    const WORD farthest = distances.empty() ? 0xFFFF : std::ranges::max(distances);
    return farthest == 0xFFFF ? -1 : farthest;
}

bool ClipMaskSubtract(const View& mask, const View& source) {
    // The smaller value is subtracted because the words are unsigned: 100 less 150 gives 0, not a
    // wrapped number.
    return Describe(mask.layout).bitsPerPixel == 8 &&
           StoredPass(mask, source,
                      [](uint64_t level, uint64_t word) { return level - std::min(level, word & 255); });
}

} // namespace TovixGDI
