/*
 * Decides how pictures, colours and gradients must be changed to suit the colour space of an
 * output, and makes the changed copies. Where a draw mode separates one ink, colours and bands are
 * first worked out in inks through its blending mode; the one ink is then picked out and turned
 * into a grey, as MakePlate does for whole pictures. Gradients take a path of their own: MakeBands
 * lets MakeMappedBands cut them into areas of one colour, in finer units if need be, and hands
 * back the transform that the caller must still apply.
 */
#include "src/rendertree/output/OutputColours.h"

#include "platform/gdi/Constants.h"
#include "platform/geometry/Clip.h"
#include "platform/pixels/PixelServices.h"
#include "src/attributes/FineLine.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawModes.h"
#include "src/colour/GDIColourTransform.h"
#include "src/colour/RGBColour.h"
#include "src/fills/gradients/FillEllipse.h"

#include <algorithm>
#include <array>

namespace TovixGDI {
namespace {

Kernel::CPtr<CBitmap> FillWithGreys(Kernel::CPtr<CBitmap> copy, const CBitmap& source, int depth,
                                    CBitmap::Order order) {
    // The origin goes along, so that the copy keeps the place of its source.
    if (!copy->CreateNoFill(source.Width(), source.Height(), depth, order, source.GetBitmapOrigin()))
        return nullptr;
    Kernel::MakeGreyscale(*copy, source.GetSourceView());
    return copy;
}

// By which the control points are mapped: at the same size, so that they keep their precision. Nothing where
// that keeps angles, unless the device gives the gradient its direction.
T2DLtGeneral GetForm(const CFill& fill, const T2DLtGeneral& toDevice) {
    // Dividing by the root of the determinant takes out the size and leaves the shape. A scale of
    // 4 by 1 has determinant 4 and becomes 2 by 0.5, whose squares add up to 4.25: it changes
    // angles. The translation is dropped, as it has no part in this.
    const double       size = std::sqrt(std::abs(toDevice.GetDeterminant()));
    const T2DLtGeneral form(toDevice.m11 / size, toDevice.m12 / size, 0, toDevice.m21 / size,
                            toDevice.m22 / size, 0);
    const double       squares = // of one that keeps angles they add up to 2
        form.m11 * form.m11 + form.m12 * form.m12 + form.m21 * form.m21 + form.m22 * form.m22;
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    const bool        changes  = squares > 2.0001 || (gradient && gradient->HandlesCoincide());
    // The upper limit also catches a transform that flattens everything: with determinant 0 the
    // divisions give infinity or NaN, neither is below 1e4, and the answer is the identity.
    // MakeMappedBands relies on this, as it needs the inverse.
    return changes && squares < 1e4 ? form : T2DLtGeneral();
}

// On whole units, narrow bands would lose their shape, and the narrowest their colour.
bool AreNarrow(int bands, const CRect& area) {
    constexpr double leastUnits = 64; // for a band
    // An area of 300 by 400 has a diagonal of 500, so 8 bands (512) are narrow in it and 7 (448)
    // are not.
    return std::hypot(area.Width(), area.Height()) < leastUnits * bands;
}

T2DLtGeneral MakeMappedBands(const CFill& fill, T2DOutline* bands, BandColours& colours,
                             CFill::BandRequest request, const FillDrawing& drawing,
                             const T2DLtGeneral& toDevice) {
    // A copy, because it is transformed below. The request is a copy as well and may point to this
    // one for as long as the function runs.
    T2DPolyPolygon     area  = request.clipPolygon ? *request.clipPolygon : T2DPolyPolygon(request.clipRect);
    const CRect        box   = area.GetBBox();
    const int          finer = AreNarrow(request.steps, box) && FitsFineUnits(box) ? FineLine::perUnit : 1;
    const T2DLtGeneral form = GetForm(fill, toDevice), toBands = form + T2DLtScale(finer);
    if (toBands.IsIdentity()) {
        fill.GetPolyPolygons(bands, colours, request, drawing);
        return {};
    }

    // The caller's fill must stay as it is, so a clone is mapped.
    const auto mapped = fill.CloneWithAdjustments();
    if (auto* const radial = dynamic_cast<CFillRadial*>(mapped.get())) // which would stay a circle
        radial->CFillEllipse::Transform(toBands);
    else
        mapped->Transform(toBands);
    area.Transform(toBands);
    request.clipPolygon = &area;
    mapped->GetPolyPolygons(bands, colours, request, drawing);
    // Just the form is undone here. The finer scale stays in the coordinates, where whole units
    // can still hold it, and is left to the transform that is returned. It is equal in both
    // directions, so undoing the form first gives the same result.
    for (T2DOutline::Item& band : bands->items)
        band.polygons.Transform(form.GetInverse());
    return T2DLtScale(1. / finer);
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
        // Greys by way of a palette do not fit here, though they do for Rgb and Cmyk.
        return bitmap.IsMono();
    case Spot:
        return bitmap.IsCMYK() || bitmap.IsMono();
    default:
        return true;
    }
}

bool NeedsProfile(const CBitmap& bitmap, RenderTreeDeviceSettings::ColourSpace space,
                  const CGDIColourTransform* transform) {
    using enum RenderTreeDeviceSettings::ColourSpace;
    const bool inks = bitmap.IsCMYK(), grey = bitmap.IsMono() || bitmap.IsGrayscalePalette();
    if (space == Grayscale || space == Spot || (space == Cmyk && grey)) // greys are black ink there
        return false;
    // The transform must end in the kind of colour that the bitmap already holds, inks for inks
    // and light for light; one that leads to the other kind does not count.
    const CGDIColourTransform* const way = ForSurface(transform, inks);
    return way && way->DestIsCMYK() == inks && way->HasTransform(inks);
}

Kernel::CPtr<const CFill> PlaceStopsOfPage(const CFill& fill) {
    const Fill::FillType kind     = fill.GetFillType();
    const auto* const    gradient = dynamic_cast<const CFillGradient*>(&fill);
    if (!gradient || (kind != Fill::Linear && kind != Fill::Radial && kind != Fill::Ellipse))
        return nullptr;
    const ColourIntPairs& given = gradient->GetColourIntPairs();
    const bool            two   = given.size() == 2;
    // If no stop is at the end, this is the number of stops, and the test for a later one fails as
    // it should.
    const int  atEnd  = int(std::ranges::find(given, GradientEnd, &CColourIntPair::GetValue) - given.begin());
    const bool before = !two && atEnd + 1 < int(given.size()); // up to where the first of these counts
    // Unchanged are fewer than two stops, two that already lie at 0 and at the end, and more of
    // which the last alone is at the end.
    if (given.size() < 2 ||
        (given.back().GetValue() == GradientEnd && !before && !(two && given[0].GetValue() != 0)))
        return nullptr;
    const auto placed = fill.CloneWithAdjustments();
    auto&      stops  = static_cast<CFillGradient&>(*placed).GetColourIntPairs();
    // Two stops at 20 and 60 go to 0 and GradientEnd. Of three at 0, GradientEnd and GradientEnd,
    // the second steps back by one, so that it no longer hides the last. Three that end early get
    // the last colour once more at the end.
    if (two)
        stops.Move(0, 0), stops.Move(1, GradientEnd);
    else if (before)
        stops.Move(atEnd, GradientEnd - 1);
    else
        stops.Add({given.back().GetColourOrBlack(), GradientEnd});
    return placed;
}

bool ShowsNothing(const CGDIBrush& brush, const CGDIPen& pen) {
    const auto isClear = [](const CFill& transparency) {
        // A transparency without a last colour counts as visible, and so does a graded one, even
        // if it is clear throughout.
        return transparency.IsSolid() && transparency.GetLastColour() &&
               transparency.GetLastColour()->GetIntensity() == 0;
    };
    return (brush.IsNone() || isClear(*brush.GetTransparency())) &&
           (pen.IsNone() || isClear(*pen.GetTransparency()));
}

const CDrawMode* GetModeForColourSpace(RenderTreeDeviceSettings::ColourSpace space) {
    using enum RenderTreeDeviceSettings::ColourSpace;
    // One object serves all calls and lives as long as the program, so callers must not delete it.
    static const CDrawModeMono greys;
    return space == Grayscale || space == Spot ? &greys : nullptr;
}

COLORREF GetPrintedColour(const CColour& colour, const FillDrawing& rules) {
    const CDrawMode* const mode  = rules.drawMode;
    const bool             plate = mode && mode->CanSeparate();
    // For a plate the blending mode yields the inks, and the mode itself is asked just for its own
    // one afterwards. An ink of 64 becomes 191 in each channel, 0xBFBFBF.
    const DWORD            value =
        GetProcessedColourValue(rules.colourAttributes, rules.colourTransform, plate, colour, rules.recolour,
                                plate ? mode->GetBlendingMode() : mode, rules.shade.value_or(0));
    return plate ? GreyOfInk(mode->GetInk(value)) : value & 0xFFFFFF;
}

Kernel::CPtr<CBitmap> MakePlate(const CDrawMode& mode, const CBitmap& picture) {
    const auto inks = mode.Separate(&picture);
    if (!inks || inks->GetView().IsEmpty())
        return nullptr;

    // Its bytes are ink, and bitmaps hold light.
    TovixPixels::View levels = inks->GetView();
    // The view shares its memory with the separated bitmap, so the new layout copies nothing and
    // the inversion happens in place.
    levels.layout            = TovixPixels::Layout::Grey8;
    Kernel::InvertPixels(levels);

    const bool        transparent = picture.IsTransparent();
    const auto        greys       = Kernel::MakePtr<CLtBitmap>(inks->Size(), transparent ? 32 : 8);
    TovixPixels::View to          = greys->GetView();
    // Calling the 8-bit target Grey8, as the source is, lets the levels pass as they are before it
    // has its palette.
    to.layout                     = transparent ? to.layout : levels.layout;
    Kernel::CopyPixels(to, levels);
    if (transparent)
        Kernel::CopyAlpha(to, picture.GetSourceView());
    else
        greys->SetGreyScalePalette();
    greys->SetTransparent(transparent);
    return greys;
}

Kernel::CPtr<CBitmap> FinishBlended(const CDrawMode& mode, Kernel::CPtr<CBitmap> picture,
                                    const CGDIColourTransform* transform) {
    // A picture that comes in as null goes out as null, so callers need one test for both
    // failures. With a blending mode that does not separate, the picture is passed on untouched.
    if (picture && mode.CanSeparate())
        return MakePlate(mode, *picture);
    if (picture && !mode.GetBlendingMode())
        mode.ProcessBlended(picture.get(), transform);
    return picture;
}

int CountBands(const CFill& fill, CRect onDevice) {
    // A flipped rectangle would otherwise count as empty and get two bands whatever its size.
    onDevice.NormalizeRect();
    if (onDevice.IsRectEmpty())
        return 2;
    const bool        round    = fill.GetFillType() == Fill::Conical;
    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    const int         stops    = gradient ? std::max(int(gradient->GetColourIntPairs().size()), 2) : 2;
    double            length   = std::trunc(std::hypot(onDevice.Width(), onDevice.Height()));
    if (round)
        length = std::trunc(length * 3.14);
    const double levels = 256.0 * (stops - 1) * (round ? 2 : 1); // those run there and back
    // 3000 by 4000 has a diagonal of 5000 and gets 10 bands. A conical fill goes round, 15700
    // units, and gets 30, since 31 is cut to an even number. Two stops allow 256 bands at most, or
    // 512 if conical.
    return std::max(int(std::min(length / 500, levels)) & ~1, 2);
}

bool PrepareForBands(T2DPolyPolygon& area, int fillMode) {
    // The shape is intersected with its own bounding box, which cuts nothing off: the aim is a
    // result written for even-odd filling.
    const CRect box = area.GetBBox();
    return !box.IsRectEmpty() && (fillMode != WINDING || T2DShapeMan::Intersect(area, T2DFill::Winding, box,
                                                                                T2DFill::EvenOdd, &area));
}

T2DLtGeneral MakeBands(const CFill& fill, T2DOutline* bands, BandColours& colours, CFill::BandRequest request,
                       const FillDrawing& given, const T2DLtGeneral& toDevice) {
    const CDrawMode* const mode = given.drawMode;
    if (!mode || !mode->CanSeparate())
        return MakeMappedBands(fill, bands, colours, request, given, toDevice);

    FillDrawing inInks         = given;
    // An ink can be picked only from colours in inks, hence the blending mode and the request for
    // CMYK. The greys then replace the colours one by one, so that they still match the bands by
    // index.
    inInks.drawMode            = mode->GetBlendingMode();
    request.cmyk               = true;
    const T2DLtGeneral toPlace = MakeMappedBands(fill, bands, colours, request, inInks, toDevice);
    for (auto& colour : colours)
        colour = std::make_unique<CRGBColour>(GreyOfInk(mode->GetInk(colour->GetKYMC())));
    return toPlace;
}

Kernel::CPtr<CBitmap> MakeGreyCopy(const CBitmap& source) {
    const bool alpha = source.IsTransparent();
    return FillWithGreys(Kernel::MakePtr<CMonoBitmap>(), source, alpha ? 16 : 8,
                         alpha ? Kernel::ColourOrder::GreyAlpha : Kernel::ColourOrder::Grey);
}

Kernel::CPtr<CBitmap> MakeBlackInkCopy(const CBitmap& source, bool alwaysWithAlpha) {
    // Four bytes of ink, and a fifth for alpha if the source has some or the caller insists.
    return FillWithGreys(Kernel::MakePtr<CCMYKBitmap>(), source,
                         alwaysWithAlpha || source.IsTransparent() ? 40 : 32, Kernel::ColourOrder::Cmyk);
}

} // namespace TovixGDI
