#include "src/pixelops/Alpha.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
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
    std::vector<WORD> distances(size_t(width) * height);
    const auto        distance = [&](int x, int y) -> WORD& { return distances[size_t(y) * width + x]; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            distance(x, y) = isReached(x, y) ? 0 : 0xFFFF;

    const auto take = [&](int x, int y, int fromX, int fromY) {
        if (fromX < 0 || fromX >= width || fromY < 0 || fromY >= height ||
            distance(fromX, fromY) + 1 >= distance(x, y))
            return;
        distance(x, y) = WORD(distance(fromX, fromY) + 1);
        std::copy_n(picture.Row(fromY) + fromX * size, size, picture.Row(y) + x * size);
    };
    for (const int step : {1, -1})
        for (int y = step > 0 ? 0 : height - 1; y >= 0 && y < height; y += step)
            for (int x = step > 0 ? 0 : width - 1; x >= 0 && x < width; x += step) {
                if (distance(x, y) == 0)
                    continue;
                take(x, y, x - step, y);
                take(x, y, x, y - step);
            }
    const WORD farthest = distances.empty() ? 0xFFFF : std::ranges::max(distances);
    return farthest == 0xFFFF ? -1 : farthest;
}

bool ClipMaskSubtract(const View& mask, const View& source) {
    return Describe(mask.layout).bitsPerPixel == 8 &&
           StoredPass(mask, source,
                      [](uint64_t level, uint64_t word) { return level - std::min(level, word & 255); });
}

} // namespace TovixGDI
