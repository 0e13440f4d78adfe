/*
 * Brings a bitmap into a format that its consumer accepts. ChooseLayout decides first: None means
 * that the source already fits, and it is then shared, copied or cloned; any other layout goes to
 * Convert. That makes a new bitmap of the class that suits the layout, and either copies the
 * pixels with their alpha or lays them over a colour. Without a source or any formats the answer
 * is null.
 */
#include "src/bitmaps/SupportedFormats.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/pixelops/Alpha.h"
#include "src/pixelops/Conversion.h"

namespace TovixGDI {

using namespace TovixPixels;
namespace Format = Kernel::SupportedFormat;

namespace {

constexpr COLORREF white = RGB(255, 255, 255);

Kernel::CPtr<CBitmap> MakeBitmap(Layout layout, int width, int height) {
    const int depth = Describe(layout).bitsPerPixel;
    switch (Describe(layout).model) {
    case Model::Grey:
        return Kernel::MakePtr<CMonoBitmap>(width, height, depth, GetColourOrder(layout));
    case Model::Cmyk:
        return Kernel::MakePtr<CCMYKBitmap>(width, height, depth);
    case Model::Palette:
        return Kernel::MakePtr<CLtBitmap>(width, height, depth, Kernel::ColourOrder::Rgb, false);
    default:
        return Kernel::MakePtr<CLtBitmap>(width, height, depth, GetColourOrder(layout), false);
    }
}

// Greys are made of the colours that are seen, so those are mixed first.
bool LayOver(const CBitmap& target, const View& from, COLORREF background) {
    const Model model = Describe(target.GetIteratorType()).model;
    if (model != Model::Grey && model != Model::Palette)
        return ConvertOverBackground(target, from, background);
    // The mix happens in full colour, and a second step turns it into greys or indices. Sources
    // with wide channels get 48 bits, so that they are not cut to 8 bits on the way.
    const auto colours =
        MakeBitmap(IsWide(from.layout) ? Layout::Bgr48 : Layout::Bgr24, from.width, from.height);
    return ConvertOverBackground(*colours, from, background) && Kernel::CopyPixels(target, *colours);
}

// Null: the source has no pixels that could be read.
Kernel::CPtr<CBitmap> Convert(const CBitmap& source, Layout layout, bool makeOpaque, bool keepAlpha,
                              COLORREF background) {
    if (source.Width() <= 0 || source.Height() <= 0)
        return nullptr;
    const Kernel::CPtr<CBitmap> target   = MakeBitmap(layout, source.Width(), source.Height());
    const bool                  hasAlpha = Describe(layout).alpha;
    const bool                  keyed    = source.IsTransparentIndexed();
    // A transparent colour is no alpha channel, and a plain conversion would show it as an
    // ordinary colour. The copy turns it into alpha first; it has to live as long as the view
    // taken from it.
    const Kernel::CPtr<CBitmap> marked   = keyed ? CopyWithAlpha(source) : nullptr;
    // Not null, since that would tell the caller that the source could not be read.
    if (keyed && !marked)
        throw std::bad_alloc();

    const View from        = (keyed ? *marked : source).GetSourceView();
    const bool transparent = source.IsTransparent(), keeps = transparent && keepAlpha && hasAlpha;
    // Transparency that is not kept has to be mixed away. White serves when the caller wanted
    // alpha but the layout has none; the background serves when the caller wanted none.
    if (!(transparent && !keeps ? LayOver(*target, from, keepAlpha ? white : background)
                                : Kernel::CopyPixels(*target, from)))
        return nullptr;
    target->SetTransparent(keeps);
    // An opaque source has no alpha to copy, so the new channel is filled only on request.
    if (!transparent && hasAlpha && makeOpaque)
        SetAlphaOpaque(*target);
    target->SetResolution(source.GetSafeXResolution(), source.GetSafeYResolution());
    return target;
}

// None: the source is to be handed over as it is.
Layout ChooseLayout(const CBitmap& source, Format::Type formats) {
    const Format::Type own = Kernel::GetImageType(source);
    if (own & formats)
        return Layout::None;
    // Formats without alpha are struck out if one with it is accepted; otherwise the nearest
    // format could lose the transparency needlessly.
    if (source.IsTransparent() && Kernel::HasAlpha(formats))
        formats = formats & Format::withAlpha;
    return GetLayout(Kernel::NearestSupportedFormat(own, formats));
}

} // namespace

Kernel::CPtr<const CBitmap> ReturnSupported(const CBitmap* source, Format::Type formats, bool makeOpaque,
                                            bool keepAlpha, COLORREF background) {
    if (!source || !formats)
        return nullptr;
    if (const Layout layout = ChooseLayout(*source, formats); layout != Layout::None)
        return Convert(*source, layout, makeOpaque, keepAlpha, background);

    // The copy of a local may have become deeper, so as to keep its alpha.
    const Kernel::CPtr<const CBitmap> held   = ShareOrCopy(*source);
    // Asked again of the bitmap that is really handed over: a deeper copy may no longer be in an
    // accepted format, and is then converted itself.
    const Layout                      layout = ChooseLayout(*held, formats);
    return layout == Layout::None ? held : Convert(*held, layout, makeOpaque, keepAlpha, background);
}

Kernel::CPtr<CBitmap> CloneToSupported(const CBitmap* source, Format::Type formats, bool makeOpaque,
                                       bool keepAlpha, COLORREF background) {
    if (!source || !formats)
        return nullptr;
    const Layout layout = ChooseLayout(*source, formats);
    // Unlike ReturnSupported this clones even a source that fits, so the caller may change the
    // result.
    return layout == Layout::None ? source->Clone()
                                  : Convert(*source, layout, makeOpaque, keepAlpha, background);
}

} // namespace TovixGDI
