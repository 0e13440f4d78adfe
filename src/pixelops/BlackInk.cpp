/*
 * Darkens colours by the share of light left under their black ink, going through 8-bit channels
 * even for wide colours.
 */
#include "src/pixelops/BlackInk.h"

#include "platform/pixels/PixelRows.h"
#include "src/pixelops/WorkingArea.h"

namespace TovixGDI {

using namespace TovixPixels;

void ScaleColour64ForBlackInk(int blackPercent, uint64_t& colour) {
    // Narrowing loses the low bytes, so a colour that keeps all its light is left untouched.
    if (LightUnderBlackInk(blackPercent) < 100)
        colour = Widen(ScaleRGBForBlackInk(blackPercent, Narrow(colour)));
}

bool ScaleBitmapForBlackInk(const View& to, const View& source, const CRect* rect) {
    if (to.layout == Layout::None || source.layout == Layout::None)
        return false;
    const bool  wide = Describe(to.layout).bitsPerPixel >= 48;
    const CRect from = GetWorkingRect(source, rect);
    StoredPass(to, source, CommonArea(to, source, &from), [wide](uint64_t old, uint64_t inks) {
        // Rounded down: 232 gives 90 and changes nothing, 243 gives 95 and leaves 85 % of the
        // light, and only 255 gives full black.
        const int percent = BlackInkPercent(BYTE(inks >> 24));
        if (wide)
            ScaleColour64ForBlackInk(percent, old);
        else if (LightUnderBlackInk(percent) < 100)
            old = old >> 32 << 32 | ScaleRGBForBlackInk(percent, DWORD(old));
        return old;
    });
    return true;
}

} // namespace TovixGDI
