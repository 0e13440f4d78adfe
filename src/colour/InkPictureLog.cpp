#include "src/colour/InkPictureLog.h"

#include "platform/base/Verify.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/GDIColourTransform.h"

namespace TovixGDI {

void InkPictureLog::Check(const CBitmap& picture, bool staysInInks, const CGDIColourTransform* transform) {
    if (state != Open || staysInInks || !picture.IsCMYK() ||
        (transform && transform->For(false).HasCmykTransform()))
        return;
    state = Closed;
    TCTraceError("Pictures in inks without a colour transform: RGB gets the colours of a plain formula");
}

} // namespace TovixGDI
