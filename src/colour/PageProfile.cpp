#include "src/colour/PageProfile.h"

#include "src/bitmaps/Bitmap.h"
#include "src/colour/GDIColourTransform.h"

namespace TovixGDI {

void PageProfile::Note(CBitmap& page, const CGDIColourTransform* transform) {
    if (!transform || !page.IsCMYK() || (page.GetProfile() && page.GetProfile() != noted))
        return;
    const HTRANSFORM& toInks = transform->For(true).GetTransform(false, nullptr)->GetHTransform();
    noted = TovixICM::Joins(toInks, COLOR_RGB, COLOR_CMYK) ? TovixICM::GetDestination(toInks) : nullptr;
    page.SetProfile(noted);
}

} // namespace TovixGDI
