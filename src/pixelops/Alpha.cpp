#include "src/pixelops/Alpha.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/pixelops/WorkingArea.h"

#include <bit>

namespace TovixGDI {

using namespace pixels;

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

bool ClipMaskSubtract(const View& mask, const View& source) {
    return Describe(mask.layout).bitsPerPixel == 8 &&
           StoredPass(mask, source,
                      [](uint64_t level, uint64_t word) { return level - std::min(level, word & 255); });
}

} // namespace TovixGDI
