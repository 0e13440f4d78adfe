#include "src/filters/ExportInfo.h"

#include "platform/pixels/BaseBitmap.h"
#include "platform/pixels/FormatKinds.h"
#include "platform/pixels/PixelRows.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using TovixPixels::View;

bool ShowsOnlyGreys(const View& view) {
    const auto palette = view.UsablePalette();
    return ScanStored(view, [&](auto indices) {
        return std::ranges::all_of(indices, [&](uint64_t index) {
            if (index >= palette.size() || int(index) == view.transparentIndex)
                return true;
            const auto [blue, green, red, mark] = palette[index];
            return blue == green && green == red;
        });
    });
}

} // namespace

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
    if (!Kernel::HasPalette(pixelFormat))
        return own & pixelFormat;
    const bool greys = palette == PaletteType::Grey || palette == PaletteType::GreyOnly;
    return own == pixelFormat && (!greys || ShowsOnlyGreys(bitmap));
}

void tagExportInfo::SetSize(const TCUnit& newWidth, const TCUnit& newHeight) {
    width  = newWidth;
    height = newHeight;
}

void tagExportInfo::SetSize(CSize pixels) { SetSize({double(pixels.cx), {4}}, {double(pixels.cy), {4}}); }

} // namespace TovixGDI
