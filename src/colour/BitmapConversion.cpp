// The members of CBitmap that need colour transforms

#include "platform/base/Verify.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ChangeColours.h"
#include "src/colour/ColourChain.h"
#include "src/colour/GDIColourTransform.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Kernel::ColourOrder::Bgr;
using Kernel::ColourOrder::Cmyk;
using TovixPixels::Layout;
using TovixPixels::View;

COLORTYPE ModelOf(const View& view) { return IsInk(view.layout) ? COLOR_CMYK : COLOR_RGB; }

bool IsRgb32(const View& view) { return view.layout == Layout::Bgr32 || view.layout == Layout::Rgb32; }

// Where the pixels stand, and only within the clip rectangle
void ManageInPlace(const CBitmap& bitmap, const CGDIColourTransform& transform) {
    const View        view = bitmap.GetView();
    const CRect       clip = bitmap.GetClipRect();
    const ColourChain chain(&transform, ModelOf(view), ModelOf(view), bitmap.GetLogicalColourSpace());
    if (chain.IsManaged())
        CColourSpaceTransform::TransformPixels(chain.GetHTransform(), view, view, &clip, &clip);
}

} // namespace

void CBitmap::Convert(const CGDIColourTransform* transform, const CBitmap* source, const CRect* rect) {
    if (GetBitsPerPixel() < 16)
        ConvertPalette(transform, source, rect);
    else if (GetBitsPerPixel() < 24)
        ConvertFrom16Bit(source, rect);
    else if (IsCMYK())
        ConvertCMYKA(transform, source, rect);
    else
        ConvertBGRA(transform, source, rect);
}

void CBitmap::ConvertFrom16Bit(const CBitmap* source, const CRect*) {
    if (!source || source == this)
        return;
    View from        = source->GetView();
    from.alphaCounts = true; // the byte beside a grey is its alpha, whatever the bitmap thinks of it
    Kernel::CopyPixels(GetView(), from);
}

// The colours of the palette are managed; the indices move unchanged.
void CBitmap::ConvertPalette(const CGDIColourTransform* transform, const CBitmap* source, const CRect*) {
    if (!source)
        return;
    if (transform && GetPalette() && source->GetPalette()) {
        PinTransparentIndex(*this);
        transform->TransformBitmap2BGR(source->GetPalette(), source->GetLogicalColourSpace(),
                                       std::min(GetPaletteSize(), source->GetPaletteSize()), 1, GetPalette(),
                                       BM_xRGBQUADS, BM_xRGBQUADS);
    }
    if (source == this)
        return;

    const View to   = GetView();
    View       from = source->GetView();
    if (GetBitsPerPixel() == source->GetBitsPerPixel()) {
        from.layout  = to.layout;
        from.palette = to.palette;
    }
    Kernel::CopyPixels(to, from);
}

void CBitmap::ConvertCMYKA(const CGDIColourTransform* transform, const CBitmap* source, const CRect* rect) {
    if (!source || !IsCMYK())
        return;
    // Where the working space needs no transform, a picture's own space gets none either: its inks are kept.
    const View from    = source->GetSourceView();
    const bool managed = transform && transform->HasTransform(IsInk(from.layout));
    ColourChain(managed ? transform : nullptr, ModelOf(from), COLOR_CMYK, source->GetLogicalColourSpace())
        .Convert(GetView(), from, rect);
}

void CBitmap::ConvertBGRA(const CGDIColourTransform* transform, const CBitmap* source, const CRect* rect) {
    if (!source || GetPalette() || !TC_VERIFY(TovixPixels::GetLayout(GetBitsPerPixel(), Bgr) != Layout::None))
        return;
    const View from = source->GetSourceView(); // before the new order, for it may be this bitmap
    SetColourOrder(Bgr);
    ColourChain(transform, ModelOf(from), COLOR_RGB, source->GetLogicalColourSpace())
        .Convert(GetView(), from, rect);
}

void CBitmap::TargetAsBGRA(const CGDIColourTransform* transform) {
    if (transform && IsRgb32(GetView()))
        ManageInPlace(*this, *transform);
}

void CBitmap::TargetAsCMYKA(const CGDIColourTransform* transform) {
    const View view = GetView();
    if (IsInk(view.layout) && transform) {
        ManageInPlace(*this, *transform);
    } else if (IsRgb32(view)) {
        // All of it, because the new order holds for all of it. Black takes the place of alpha.
        View inks   = view;
        inks.layout = Layout::Cmyk32;
        inks.alpha  = nullptr;
        if (ColourChain(transform, COLOR_RGB, COLOR_CMYK, GetLogicalColourSpace()).Convert(inks, view))
            SetColourOrder(Cmyk);
    }
}

} // namespace TovixGDI
