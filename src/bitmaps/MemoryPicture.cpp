/*
 * Keeps a resolution as two floats beside the pixels and hands it out cut, rounded or exact. The
 * safe getters put a usable number in place of zero, a negative value or NaN, while the others
 * work from what is there. Comparing and storing add the two floats to what the base does.
 */
#include "src/bitmaps/MemoryPicture.h"

#include "platform/geometry/Point.h"
#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

namespace {

// 72.5 gives 72, as halves go to the even number, and 0.3 is raised from 0 to 1, so callers can
// divide by the result.
int Safe(float resolution) { return resolution > 0 ? std::max(RoundHalfEven(resolution), 1) : 96; }

} // namespace

void CMemoryPicture::SetResolution(float x, float y) {
    xResolution = x;
    yResolution = y;
}

int CMemoryPicture::GetXResolution() const { return ToInt(xResolution); }
int CMemoryPicture::GetYResolution() const { return ToInt(yResolution); }
int CMemoryPicture::GetSafeXResolution() const { return Safe(xResolution); }
int CMemoryPicture::GetSafeYResolution() const { return Safe(yResolution); }

T2DDblSize CMemoryPicture::GetDotsPerInch() const { return {xResolution, yResolution}; }

void CMemoryPicture::SetDotsPerInch(const T2DDblSize& resolution) {
    SetResolution(float(resolution.cx), float(resolution.cy));
}

bool CMemoryPicture::operator==(const CBitmap& other) const {
    const auto* picture = dynamic_cast<const CMemoryPicture*>(&other);
    // Compared exactly and before the pixels: 96 and 96.5 differ, though both show 96 as an int.
    return picture && xResolution == picture->xResolution && yResolution == picture->yResolution &&
           CMemoryBitmapAlpha::operator==(other);
}

bool CMemoryPicture::GetProperties(IClassProperty* node) const {
    if (!CMemoryBitmapAlpha::GetProperties(node))
        return false;
    CP_SaveTypeDefault(node, "XResolution", xResolution);
    CP_SaveTypeDefault(node, "YResolution", yResolution);
    return true;
}

bool CMemoryPicture::SetProperties(IClassProperty* node) {
    if (!CMemoryBitmapAlpha::SetProperties(node))
        return false;
    CP_LoadTypeDefault(node, "XResolution", xResolution);
    CP_LoadTypeDefault(node, "YResolution", yResolution);
    return true;
}

} // namespace TovixGDI
