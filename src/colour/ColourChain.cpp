/*
 * Turns colours of one model into another, for arrays of words and for views of pixels. The
 * constructors settle whether a transform is used and whether black ink darkens the result; the
 * conversions follow those members and do not change them. Convert leaves the colours to the
 * matching Translate and adds the darkening, which needs the source's black. For views it calls
 * itself through a second bitmap when a layout or an overlap rules out direct work.
 */
#include "src/colour/ColourChain.h"

#include "platform/pixels/Area.h"
#include "platform/pixels/CMYKMapper.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/PixelStore.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColOrder.h"
#include "src/colour/GDIColourTransform.h"
#include "src/pixelops/BlackInk.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;
using TovixPixels::View;

bool TransformsTake(const View& view) { return CColourSpaceTransform::FormatOf(view.layout) != BM_NONE; }

bool HasPlaceForAlpha(const View& view) { return Describe(view.layout).alpha || view.alpha; }

// For pixels of whole bytes
View ColoursIn(const View& to, const TovixPixels::Area& area) {
    // Darkening gets a target that starts at 0,0, so the corner's address is worked out here: 10
    // pixels of 3 bytes are an offset of 30.
    BYTE* const corner = to.Row(area.toY) + RowBytes(to.layout, area.toX);
    return {
        .layout = to.layout, .width = area.width, .height = area.height, .bits = corner, .pitch = to.pitch};
}

// Room for the pixels of a view, with their alpha, in a layout that transforms take. Null: no memory.
HBITMAP MakeStandIn(const View& view, const TovixPixels::Area& area) {
    // Ink is tested before width, so any ink layout goes to Cmyka40, while wide light keeps its
    // depth in Rgb64.
    const Layout  layout = IsInk(view.layout)    ? Layout::Cmyka40
                           : IsWide(view.layout) ? Layout::Rgb64
                                                 : Layout::Rgb32;
    const HBITMAP store  = TovixPixels::PixelStore::Make(area.width, area.height, layout);
    if (store)
        store->alphaCounts = view.alphaCounts;
    return store;
}

} // namespace

ColourChain::ColourChain(const CGDIColourTransform* management, COLORTYPE source, COLORTYPE destination,
                         const LOGCOLORSPACEW* space)
    : sourceType(source), destinationType(destination) {
    if (!management)
        return;
    // The managed device must be of the destination's model. If not, the transform stays null, and
    // Translate uses the mapper, or copies within one model.
    if (management->DestIsCMYK() == (destination == COLOR_CMYK))
        transform = management->GetTransform(source == COLOR_CMYK, space)->GetHTransform();
    if (!TovixICM::Joins(transform, source, destination)) // an RGB profile was named for inks, or the reverse
        transform = nullptr;

    // The mapper darkens by itself when its own black is not accurate.
    darkenBlack = source == COLOR_CMYK && destination == COLOR_RGB && !management->IsAccurateBlack() &&
                  (transform || Kernel::CMYKMapper::Current().IsAccurateBlack());
}

ColourChain::ColourChain(const HPROFILE& from, COLORTYPE source, const HPROFILE& to, COLORTYPE destination)
    : sourceType(source), destinationType(destination) {
    // A profile counts only if its colour space fits the model. One that does not is treated as
    // missing: null for inks, sRGB for light.
    const auto choose = [](const HPROFILE& own, COLORTYPE type) {
        const bool inks = type == COLOR_CMYK;
        return TovixICM::Space(own) == TovixICM::Signature(inks ? "CMYK" : "RGB ") ? own
               : inks                                                              ? nullptr
                                                                                   : TovixICM::Srgb();
    };
    if (source != destination)
        transform = TovixICM::Make(choose(from, source), choose(to, destination), nullptr, LCS_GM_IMAGES,
                                   NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
}

DWORD ColourChain::operator()(DWORD colour) const {
    Convert(&colour, &colour, 1);
    return colour;
}

// Convert rules out a negative count, which would become a huge size in memmove. in and out may be
// the same words.
void ColourChain::Translate(const DWORD* in, DWORD* out, int count) const {
    if (transform)
        CColourSpaceTransform::TransformColours(transform, in, out, count, sourceType, destinationType);
    else if (sourceType == destinationType)
        std::memmove(out, in, count * sizeof(DWORD));
    else if (destinationType == COLOR_CMYK)
        Kernel::CMYKMapper::Current().RgbToKymc(in, out, count);
    else
        Kernel::CMYKMapper::Current().KymcToRgb(in, out, count);
}

void ColourChain::Convert(const DWORD* in, DWORD* out, int count) const {
    if (count <= 0)
        return;
    if (!darkenBlack)
        return Translate(in, out, count);

    // The results wait in this buffer because in and out may be one array, and the black of a
    // source word is still needed after its translation. 600 colours take runs of 256, 256 and 88.
    DWORD rgb[256];
    for (int done = 0, run; done < count; done += run) {
        run = std::min<int>(std::size(rgb), count - done);
        Translate(in + done, rgb, run);
        for (int i = 0; i < run; ++i)
            out[done + i] = ScaleRGBForBlackInk(BlackInkPercent(BlackOf(in[done + i])), rgb[i]);
    }
}

bool ColourChain::Translate(const View& to, const View& from, const CRect* fromRect) const {
    if (!transform)
        return Kernel::CopyPixels(to, from, fromRect);
    if (!CColourSpaceTransform::TransformPixels(transform, to, from, fromRect))
        return false;
    // Within one bitmap no copy is due: alpha stays where it is or has no place in the target, and
    // Convert sends other cases through a second bitmap.
    if (to.bits != from.bits)
        Kernel::CopyAlpha(to, from, fromRect);
    return true;
}

bool ColourChain::Convert(const View& to, const View& from, const CRect* fromRect) const {
    const TovixPixels::Area area = CommonArea(to, from, fromRect);
    if (area.IsEmpty() || IsInk(from.layout) != (sourceType == COLOR_CMYK) ||
        IsInk(to.layout) != (destinationType == COLOR_CMYK))
        return false;
    const CRect source(area.fromX, area.fromY, area.fromX + area.width, area.fromY + area.height);
    const CRect target(area.toX, area.toY, area.toX + area.width, area.toY + area.height);

    const bool oneBitmap = to.bits == from.bits;
    const bool inPlace   = oneBitmap && to.layout == from.layout && source == target;
    // Equal layouts mean equal models after the check above, so there is no darkening to do
    // either.
    if (inPlace && !transform)
        return true;

    // Black ink and alpha are read after the colours have been written.
    const bool overwritten = oneBitmap && !inPlace && (darkenBlack || (transform && HasPlaceForAlpha(to)));
    if (overwritten || (transform && !TransformsTake(from))) {
        const HBITMAP copy = MakeStandIn(from, area);
        // The negative corner puts column 0 of the copy at column toX of the target: with toX 5
        // the rectangle starts at -5, five columns before the copy.
        const CRect   whole(-area.toX, -area.toY, area.width, area.height);
        // The nested call has separate memory and a source layout that transforms take, so it does
        // not enter this branch again.
        return copy && Kernel::CopyPixels(*copy, from, &source) && Convert(to, *copy, &whole);
    }
    // Darkening writes into whole bytes, so such a target needs a second bitmap even without a
    // transform.
    if ((transform || darkenBlack) && !TransformsTake(to)) {
        const HBITMAP result = MakeStandIn(to, area);
        return result && Convert(*result, from, &source) && Kernel::CopyPixels(to, *result, nullptr, &target);
    }
    // Colours come first, as darkening scales the finished RGB by the black still in the source.
    return Translate(to, from, fromRect) &&
           (!darkenBlack || ScaleBitmapForBlackInk(ColoursIn(to, area), from, &source));
}

Kernel::CPtr<CLtBitmap> CopyInRGB(const CBitmap& inks, const HPROFILE& rgb) {
    const bool transparent = inks.IsTransparent();
    const auto copy        = Kernel::MakePtr<CLtBitmap>();
    if (!copy->CreateNoFill(inks.Width(), inks.Height(), transparent ? 32 : 24, Kernel::ColourOrder::Bgr,
                            Kernel::BitmapOrigin::Top) ||
        !ColourChain(inks.GetProfile(), COLOR_CMYK, rgb, COLOR_RGB).Convert(*copy, inks.GetSourceView()))
        return nullptr;
    copy->SetTransparent(transparent);
    copy->SetResolution(inks.GetXResolution(), inks.GetYResolution());
    copy->SetProfile(rgb);
    return copy;
}

} // namespace TovixGDI
