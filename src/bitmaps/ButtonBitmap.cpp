/*
 * Cuts the square picture of one state out of a strip it holds through a pointer to const; each
 * request works on a clone, so the strip itself stays as it was.
 */
#include "src/bitmaps/ButtonBitmap.h"

#include "src/bitmaps/SharedResourceBitmap.h"

namespace TovixGDI {

CButtonBitmap::CButtonBitmap(unsigned resourceId, const CString& type) {
    if (resourceId && !type.empty())
        Load(resourceId, type);
}

bool CButtonBitmap::Load(unsigned resourceId, const CString& type) {
    strip = CSharedResourceBitmap::GetInstance().GetBitmap(resourceId, type);
    return IsLoaded();
}

CSize CButtonBitmap::GetBitmapSize() const {
    return strip ? CSize(strip->Height(), strip->Height()) : CSize();
}

Kernel::CPtr<CLtBitmap> CButtonBitmap::GetBitmap(State::Value state) const {
    const int side = GetBitmapSize().cx;
    // A strip 64 wide and 16 high has side 16, so states 0 to 3 pass. Testing side first keeps a
    // missing strip away from the division.
    if (!side || state < 0 || state >= strip->Width() / side)
        return nullptr;

    // Cut from a copy, so that the picture has the strip's palette and transparency
    const Kernel::CPtr<CLtBitmap> picture = strip->Clone();
    return picture && picture->Trim(CRect(CPoint(state * side, 0), CSize(side, side))) ? picture : nullptr;
}

} // namespace TovixGDI
