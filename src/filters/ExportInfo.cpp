#include "src/filters/ExportInfo.h"

#include "platform/pixels/BaseBitmap.h"
#include "platform/pixels/FormatKinds.h"

#include <algorithm>

namespace TovixGDI {

void tagExportInfo::SetCompression(int value, bool asIndex) {
    isIndex     = asIndex;
    compression = asIndex ? value : std::min(std::max(value, noCompression), maxCompression);
}

int tagExportInfo::GetCompressionIndex() const {
    if (isIndex)
        return compression;
    const auto found = std::ranges::find(compressionList, compression);
    return found == compressionList.end() ? -1 : int(found - compressionList.begin());
}

int tagExportInfo::GetCompressionValue() const {
    if (!isIndex)
        return compression;
    return size_t(compression) < compressionList.size() ? compressionList[compression] : -1;
}

bool tagExportInfo::IsPalTransparent() const { return transparent && Kernel::HasPalette(pixelFormat); }
bool tagExportInfo::IsAlphaTransparent() const { return transparent && !Kernel::HasPalette(pixelFormat); }

void tagExportInfo::Validate(const TovixIMG::ImportLib::ExportCaps& caps) {
    pixelFormat = Kernel::NearestSupportedFormat(pixelFormat, caps.AllSupportedFormats());
}

bool tagExportInfo::Suits(const Kernel::CBaseBitmap& bitmap) const {
    if (!transparent && bitmap.IsTransparent())
        return false;
    if (Kernel::IsCMYK(pixelFormat))
        return bitmap.GetColourOrder() == Kernel::ColourOrder::Cmyk;
    const Format own = Kernel::GetImageType(bitmap);
    return Kernel::HasPalette(pixelFormat) ? own == pixelFormat : bool(own & pixelFormat);
}

void tagExportInfo::SetSize(const TCUnit& newWidth, const TCUnit& newHeight) {
    width  = newWidth;
    height = newHeight;
}

void tagExportInfo::SetSize(CSize pixels) { SetSize({double(pixels.cx), {4}}, {double(pixels.cy), {4}}); }

} // namespace TovixGDI
