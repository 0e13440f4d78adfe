#include "src/rendertree/output/OutputColours.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"

namespace TovixGDI {
namespace {

Kernel::CPtr<CBitmap> FillWithGreys(Kernel::CPtr<CBitmap> copy, const CBitmap& source, int depth,
                                    CBitmap::Order order) {
    if (!copy->CreateNoFill(source.Width(), source.Height(), depth, order, source.GetBitmapOrigin()))
        return nullptr;
    if (source.IsTransparent())
        copy->SetTransparent(true);
    Kernel::MakeGreyscale(*copy, source.GetSourceView());
    return copy;
}

} // namespace

bool FitsColourSpace(const CBitmap& bitmap, RenderTreeDeviceSettings::ColourSpace space) {
    using enum RenderTreeDeviceSettings::ColourSpace;
    switch (space) {
    case Rgb:
        return bitmap.IsBGR() || bitmap.IsMono() || bitmap.IsGrayscalePalette();
    case Cmyk:
        return bitmap.IsCMYK() || bitmap.IsMono() || bitmap.IsGrayscalePalette();
    case Grayscale:
        return bitmap.IsMono();
    case Spot:
        return bitmap.IsCMYK() || bitmap.IsMono();
    default:
        return true;
    }
}

// A CMonoBitmap is transparent only by a key.
Kernel::CPtr<CBitmap> MakeGreyCopy(const CBitmap& source) {
    if (source.IsTransparent())
        return FillWithGreys(Kernel::MakePtr<CLtBitmap>(), source, 16, Kernel::ColourOrder::GreyAlpha);
    return FillWithGreys(Kernel::MakePtr<CMonoBitmap>(), source, 8, Kernel::ColourOrder::Grey);
}

Kernel::CPtr<CBitmap> MakeBlackInkCopy(const CBitmap& source, bool alwaysWithAlpha) {
    return FillWithGreys(Kernel::MakePtr<CCMYKBitmap>(), source,
                         alwaysWithAlpha || source.IsTransparent() ? 40 : 32, Kernel::ColourOrder::Cmyk);
}

} // namespace TovixGDI
