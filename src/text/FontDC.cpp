#include "src/text/FontDC.h"

#include "platform/base/Numbers.h"

namespace TovixGDI {

CGDIFontDC::CGDIFontDC(const CGDIFont& font) : scale(font.CalculateDeviceScale()) {
    LOGFONTW held = font;
    held.lfHeight = RoundHalfUp(held.lfHeight / scale);
    held.lfWidth  = RoundHalfUp(held.lfWidth / scale);
    State().font  = std::make_shared<const LOGFONTW>(held);
}

} // namespace TovixGDI
