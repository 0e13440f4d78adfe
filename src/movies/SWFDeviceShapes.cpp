// The Flash device: shapes, fills, lines, masks and pictures

#include "platform/base/TextIds.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Compress.h"
#include "platform/gdi/Shapes.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Winding.h"
#include "platform/swf/Pixels.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleNone.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/Step.h"
#include "src/movies/ExportSteps.h"
#include "src/movies/SWFRC.h"
#include "src/render/DrawingSessions.h"
#include "src/strokes/LineStyleStroke.h"

#include <algorithm>
#include <numbers>
#include <utility>

namespace TovixGDI {

namespace {

constexpr size_t mostStops = 8;

// The alpha is handed in separately, as the processed colour has only red, green and blue, with
// red in the lowest byte. Values of alpha outside 0 to 255 are clamped.
TovixSWF::Colour ToColour(const CRenderContext& context, const CDevice& device, const CColour& colour,
                          int alpha, int shade) {
    const DWORD rgb = CreateProcessedRGBColour(device.GetColourAttributes(), colour, device.GetReColour(),
                                               device.GetDrawMode(), shade, context.GetColourTransform())
                          ->GetRGB();
    return {BYTE(rgb), BYTE(rgb >> 8), BYTE(rgb >> 16), Clamp<BYTE>(alpha)};
}

// Tells whether WriteGradient can express the fill: linear, with one to mostStops stops, not
// repeated and without adjustments. WriteGradient casts to CFillLinear unchecked and relies on
// this.
bool IsPlainGradient(const CFill& fill) {
    const auto* linear = dynamic_cast<const CFillLinear*>(&fill);
    return linear && !linear->GetColourIntPairs().empty() &&
           linear->GetColourIntPairs().size() <= mostStops && !linear->GetRepeat() &&
           !linear->HasAdjustments();
}

// How WriteFill puts a brush into the movie. FadingSolid is one colour under a gradient
// transparency, written as a gradient whose stops differ only in alpha.
enum class FillForm { None, Solid, FadingSolid, Gradient, Image };

// A transparency that is none leaves the fill opaque, but a blank one means that nothing is
// painted. Where both fill and transparency are gradients the result is an image, since only one
// of them can be written as stops.
FillForm ChooseForm(const CGDIBrush& brush) {
    const CFill& fill         = *brush.GetFill();
    const CFill& transparency = *brush.GetTransparency();
    if (fill.IsNone() || fill.IsBlank() || transparency.IsBlank())
        return FillForm::None;
    if (!transparency.IsNone() && !transparency.IsSolid())
        return fill.IsSolid() && IsPlainGradient(transparency) ? FillForm::FadingSolid : FillForm::Image;
    return fill.IsSolid() ? FillForm::Solid : IsPlainGradient(fill) ? FillForm::Gradient : FillForm::Image;
}

// The lines of a movie are plain ones. As outlines others stay sharp, where pictures have 96 dpi. A brush of
// shapes that blends does so shape by shape.
bool IsOutlined(const CGDIPen& pen, Fill::BlendMode blend) {
    // What is refused here is not always a plain line: those with a pressure profile or without a
    // solid fill are left to AssessFillsAndPensAndTransparency, which turns them into bitmaps.
    const CLineStyle& style = *pen.GetLineStyle();
    if (IsStrokeOfShapes(style))
        return blend != Fill::Normal;
    if (!pen.GetFill()->IsSolid() || style.HasValidPressureProfile())
        return false;
    return style.IsKindOf(CLineStyleDashed::GetThisClass()) ||
           (style.IsKindOf(CLineStyleSolid::GetThisClass()) &&
            (!style.IsMultiStyleNone() || !style.IsOnPath() || pen.HasLineEnds() || style.HasTaper()));
}

// Adds up signed triangles that fan out from the first point of each ring. Rings of opposite
// direction cancel, and what is covered twice counts twice. UniteOverlaps depends on both.
double GetArea(const T2DPolyPolygon& rings) {
    double twice = 0;
    rings.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (size_t i = 2; i < ring.size(); ++i)
            twice += T2DWinding::Cross(ring[0], ring[i - 1], ring[i]);
    });
    return std::abs(twice / 2);
}

// Changes the rings to what they cover by the winding rule, where movies, which fill even-odd, might show
// something else. Rings that wind once and the same way round all that they cover have just the area of their
// union. Nothing: there is too much to unite.
std::optional<bool> UniteOverlaps(T2DPolyPolygon& rings) {
    // Three points make at most one triangle, which cannot overlap itself.
    if (rings.points.size() <= 3)
        return false;
    TovixDC::Region region{{}, T2DFill::Winding};
    rings.ForEachPolygon(
        [&](std::span<const CPoint> ring) { region.path.Add(TovixDC::MakeFigure(ring, true)); });
    const auto     curves = TovixDC::Unite(region);
    T2DPolyPolygon united;
    if (!curves) { // too many crossings, as where a wide line runs round a small letter
        constexpr size_t mostPoints = 1 << 14; // a second at most
        const CRect      everywhere = rings.GetBBox();
        // The second way cuts the rings with their own bounding box, which takes nothing away but
        // turns the winding rule into even-odd.
        if (rings.points.size() > mostPoints ||
            !T2DShapeMan::Intersect(rings, T2DFill::Winding, everywhere, T2DFill::EvenOdd, &united))
            return {};
        rings = std::move(united);
        return true;
    }
    for (const T2DDblCurve& ring : curves->curves) {
        for (const T2DDblPoint point : ring.points)
            united.points.push_back(point.Round());
        united.counts.push_back(int(ring.points.size()));
    }
    // Two squares of side 10 that overlap by 5 by 5 have an area of 200 as rings but only 175
    // united, so they are replaced. With equal areas the given rings stay, and false says so.
    if (std::abs(GetArea(united) - GetArea(rings)) < 1)
        return false;
    rings = std::move(united);
    return true;
}

// Players show nothing of a line that is shorter than a twip. Of one that is as long they show the dot that
// its round caps make.
bool IsDot(std::span<const CPoint> points, bool closed, const CGDIPen& pen) {
    // The points are compared in twips, so a short line whose ends were rounded to the same place
    // is a dot as well. The callers then draw it one twip long.
    return !closed && points.size() > 1 && pen.GetLineStyle()->GetLineCap() == CLineStyle::Round &&
           std::ranges::all_of(points, [&](CPoint point) { return point == points[0]; });
}

} // namespace

// ---- What a movie can hold

// Players draw the line of a shape over its fill, blend the two as one, and make a line equally wide on all
// sides. Some paint a translucent line twice where it crosses itself, so that goes in as its outline.
bool CSWFDevice::CanSetBrushAndPen(const CGDIBrush* brush, const CGDIPen* pen, bool, bool) const {
    // False makes the render context find another way for this paint. A null brush or pen stands
    // for one that is not used and is no obstacle.
    if (GetPaperTexture() || (brush && context->IsFlattened(*brush)) || (pen && context->IsFlattened(*pen)))
        return false;
    // A stretch would need a line of uneven width. A line below its fill, or a blend mode of
    // either, needs the two apart, which one shape cannot give.
    if (pen && !pen->IsNone() &&
        (IsStretched() || (brush && !brush->IsNone() &&
                           (pen->IsDrawnBeforeFill() || GetModeInForce(*pen) != Fill::Normal ||
                            GetModeInForce(*brush) != Fill::Normal))))
        return false;
    return !pen || (!pen->GetFill()->HasAlphaChannel() && GetFlatLevel(*pen->GetTransparency()) == 255 &&
                    !IsOutlined(*pen, GetModeInForce(*pen)));
}

// Only sets object.asBitmap, so it has to run before PolyPolygon and PolyCurve choose their way.
// An open figure with a fill always becomes a bitmap.
void CSWFDevice::AssessFillsAndPensAndTransparency(bool closed) {
    const CGDIPen&    pen   = GetPen();
    const CLineStyle& style = *pen.GetLineStyle();
    // The image of a fill has the alpha of the transparency, but never the fill's own.
    object.asBitmap =
        (!closed && !GetBrush().IsNone()) ||
        (ChooseForm(GetBrush()) == FillForm::Image &&
         GetBrush().GetFill()->HasAlphaChannel(
             {.recolour = GetReColour(), .transparencyAttributes = GetTransparencyAttributes()}));
    // Any line style other than solid or none needs a bitmap. A solid one stays a line only if it
    // is opaque, single, on the path and without pressure. If open, it also needs to be free of
    // line ends and taper, and outside compact mode its caps must be round.
    if (!style.IsKindOf(CLineStyleSolid::GetThisClass()))
        object.asBitmap |= !style.IsKindOf(CLineStyleNone::GetThisClass());
    else if (!pen.GetFill()->IsNone())
        object.asBitmap |= !pen.GetFill()->IsSolid() || !pen.GetTransparency()->IsNone() ||
                           !style.IsMultiStyleNone() || style.HasValidPressureProfile() ||
                           !style.IsOnPath() ||
                           (!closed && (pen.HasLineEnds() || style.HasTaper() ||
                                        (!own.compact && style.GetLineCap() != CLineStyle::Round)));
}

// With the paint that the device was given, which may be only a part of the render context's
bool CSWFDevice::DrawAsBitmap(const auto&... shape) {
    // The device's paint is put on top of the context's for this one call, and the guard takes
    // both off again in reverse order. The result is false only if the context reports an error.
    const CGDIBrush& brush = GetBrush();
    const CGDIPen&   pen   = GetPen();
    context->PushBrush(&brush);
    context->PushPen(&pen);
    const AtScopeEnd pop([&] { context->PopPen(), context->PopBrush(); });
    context->DrawAsAlpha(shape...);
    return !context->HadError();
}

// ---- Figures

Fill::BlendMode CSWFDevice::GetModeInForce(const CAttributeBundle& paint) const {
    return context->GetRCFlag(RC_Flags::IgnoreBlendModes) ? Fill::Normal : paint.GetBlendMode();
}

// A blend mode set for pictures comes first, then that of the fill, and that of the line only
// where there is no fill. Fill and line cannot disagree here, as CanSetBrushAndPen refuses a pair
// in which either one blends.
void CSWFDevice::PlaceNewShape() {
    const bool            filled = !GetBrush().IsNone();
    const Fill::BlendMode blend  = own.pictureBlend != Fill::Normal ? own.pictureBlend
                                   : filled                         ? GetModeInForce(GetBrush())
                                                                    : GetModeInForce(GetPen());
    // The shape is begun in the writer even if AddEntry leaves it out of the list. Its path is
    // then still written, but it is never placed.
    AddEntry(own.writer->AddShape(), false, blend);
}

// Writes a shape so that an even-odd fill shows what the given rule covers. The callback writes
// the figure unchanged, which is enough for ALTERNATE, without a fill, or where nothing overlaps.
bool CSWFDevice::WriteByRule(const T2DPolyPolygon& twips, int fillMode, const auto& writeAsItIs) {
    T2DPolyPolygon united = twips;
    const auto     changed =
        fillMode == ALTERNATE || GetBrush().IsNone() ? std::optional(false) : UniteOverlaps(united);
    // No result means that the overlaps could not be united. A mask is then written as it is,
    // because PushClipCurveArea needs a shape, while any other figure is left to the caller.
    if (!changed && !own.masking)
        return false;
    if (!changed.value_or(false)) {
        writeAsItIs();
        return true;
    }
    // The union has lost the inner parts of the outline, so the fill and the line become two
    // shapes: first the united area without a pen, then the original figure without a brush. Both
    // pointers are put back at the end.
    const CGDIBrush* const brush = object.brush;
    const CGDIPen* const   pen   = object.pen;
    SetBrushAndPen(brush, nullptr);
    WriteShape(united, true);
    SetBrushAndPen(nullptr, pen);
    // A mask has to stay a single shape, so its line is not written separately.
    if (!own.masking && !GetPen().IsNone())
        writeAsItIs();
    SetBrushAndPen(brush, pen);
    return true;
}

// Of what is squeezed to nothing, players show the line.
bool CSWFDevice::IsSqueezed() const { return GetCurrentTransform().GetDeterminant() == 0; }

bool CSWFDevice::PolyPolygon(const CPoint* points, const int* counts, int polygons, bool closed) {
    T2DPolyPolygon shape;
    // A negative number of polygons counts as none. A count of zero or less is skipped without
    // moving on in the points.
    for (const int count : std::span(counts, std::max(polygons, 0)))
        if (count > 0) {
            // A ring without length is left out, but its points must still be stepped over, or the
            // next ring would start in the wrong place.
            if (HasLength({points, size_t(count)})) {
                shape.points.insert(shape.points.end(), points, points + count);
                shape.counts.push_back(count);
            }
            points += count;
        }
    // Nothing to draw counts as done, so true is returned.
    if (shape.IsEmpty() || IsSqueezed())
        return true;
    AssessFillsAndPensAndTransparency(closed);
    if (object.asBitmap && closed)
        return DrawAsBitmap(shape.points, shape.counts);
    // Open lines go out as curves, since the form with points and counts stands for closed
    // polygons.
    if (object.asBitmap) {
        T2DPolyCurve lines;
        shape.ForEachPolygon([&](std::span<const CPoint> line) {
            lines.curves.emplace_back().StartCurve(line.front());
            lines.curves.back().AddPolyline(line.data() + 1, int(line.size()) - 1);
        });
        return DrawAsBitmap(lines);
    }
    T2DPolyPolygon twips = shape;
    twips.Transform(GetCurrentTransform() + own.toTwips);
    // WriteByRule can only fail with a fill, and an open figure with a fill has already left as a
    // bitmap. So what gets to the last call is closed.
    return WriteByRule(twips, GetPolyFillMode(), [&] { WriteShape(twips, closed); }) ||
           DrawAsBitmap(shape.points, shape.counts);
}

bool CSWFDevice::PolyCurve(const T2DPolyCurve& given) {
    T2DPolyCurve curves = given;
    std::erase_if(curves.curves, [](const T2DCurve& curve) { return !HasLength(curve.points); });
    if (curves.IsEmpty() || IsSqueezed())
        return true;
    AssessFillsAndPensAndTransparency(curves.IsClosed());
    if (object.asBitmap)
        return DrawAsBitmap(curves);
    // A copy is transformed, because DrawAsBitmap needs the curves as they were before the
    // transform.
    T2DPolyCurve onDevice = curves;
    onDevice.Transform(GetCurrentTransform());
    return WriteCurves(std::move(onDevice), GetPolyFillMode()) || DrawAsBitmap(curves);
}

// One curve stays a curve; several become straight edges.
bool CSWFDevice::WriteCurves(T2DPolyCurve curves, int fillMode) {
    const bool     single = curves.curves.size() == 1;
    T2DPolyPolygon flat;
    // Flattened while still in device units, so the tolerance of unitsPerTwip is one twip. A
    // single curve under ALTERNATE does not need this: WriteByRule will not look at the rings, and
    // the callback writes the curve itself.
    if (!single || fillMode != ALTERNATE)
        curves.ExpandAdaptive(&flat, unitsPerTwip);
    flat.Transform(own.toTwips);
    curves.Transform(own.toTwips);
    return WriteByRule(flat, fillMode,
                       [&] { single ? WriteCurve(curves.curves[0]) : WriteShape(flat, curves.IsClosed()); });
}

// The order matters to the writer: the shape is begun, then its edges are drawn, and bounds and
// paint come last. WriteCurve and DrawBitmap keep to it too.
void CSWFDevice::WriteShape(const T2DPolyPolygon& twips, bool closed) {
    PlaceNewShape();
    twips.ForEachPolygon([&](std::span<const CPoint> points) {
        if (points.empty())
            return;
        own.writer->SHAPE_MoveTo(points[0].x, points[0].y);
        for (const CPoint point : points.subspan(1))
            own.writer->SHAPE_LineTo(point.x, point.y);
        // The closing edge is added only where the last point is not already the first.
        if (closed && points.back() != points[0])
            own.writer->SHAPE_LineTo(points[0].x, points[0].y);
        if (IsDot(points, closed, GetPen()))
            own.writer->SHAPE_LineTo(points[0].x + 1, points[0].y);
    });
    SetFillsAndPensAndTransparency(twips.GetBBox());
}

void CSWFDevice::WriteCurve(const T2DCurve& twips) {
    const std::vector<CPoint>& p = twips.points;
    PlaceNewShape();
    if (!p.empty())
        own.writer->SHAPE_MoveTo(p[0].x, p[0].y);
    for (size_t i = 1; i < p.size(); ++i)
        if (T2DNodeKind::StartsCubic(twips.kinds, i, p.size())) {
            // A cubic takes the point before it as its start and three more, so with the step of
            // the loop i moves on by 3.
            own.writer->SHAPE_CubicBesier(p[i - 1].x, p[i - 1].y, p[i].x, p[i].y, p[i + 1].x, p[i + 1].y,
                                          p[i + 2].x, p[i + 2].y);
            i += 2;
        } else {
            own.writer->SHAPE_LineTo(p[i].x, p[i].y);
        }
    if (twips.IsClosed() && !p.empty() && p.back() != p[0])
        own.writer->SHAPE_LineTo(p[0].x, p[0].y);
    if (IsDot(p, twips.IsClosed(), GetPen()))
        own.writer->SHAPE_LineTo(p[0].x + 1, p[0].y);
    SetFillsAndPensAndTransparency(twips.GetBBox());
}

// ---- Paint

void CSWFDevice::WriteGradient(const CFill& placed, const CRect& bounds, const auto& colourOfStop) {
    // A stop at 10000 gets the ratio 255, and one at 5000 gets 127.5 before ToInt. GradientReach
    // is half the width of the square in which movies define a gradient, so a scale of length /
    // across makes it as long as the fill.
    constexpr double ratioPerStep = 0.0255, across = 2 * TovixSWF::Fill::GradientReach;
    CSWFExporter&    writer = *own.writer;
    writer.SHAPE_BeginLinearGradient(true);
    // Below any position a stop can be expected to have, so that the first stop is not taken for a
    // repetition.
    int before = -1;
    for (const CColourIntPair& stop : static_cast<const CFillLinear&>(placed).GetColourIntPairs()) {
        if (std::exchange(before, stop.GetValue()) == stop.GetValue())
            continue; // of two in one place the first counts
        const TovixSWF::Colour colour = colourOfStop(stop);
        writer.SHAPE_AddLinearGradientColor(colour.r, colour.g, colour.b, colour.a,
                                            ToInt(stop.GetValue() * ratioPerStep));
    }
    writer.SHAPE_EndLinearGradient(0);

    T2DArrayPoint controls;
    placed.GetControls(&controls);
    controls.Transform(GetCurrentTransform());
    // The first and last control are the ends of the gradient, here in device units.
    const CPoint a = controls.front(), b = controls.back();
    const CSize  step   = b - a;
    // Halfway between the ends, measured from the place on the device that becomes 0, 0 in twips.
    // The division by unitsPerTwip below turns it into twips.
    const CSize  centre = a + CSize(step.cx / 2, step.cy / 2) - own.toTwips.GetInverse().ApplyTo(CPoint());
    const int    angle  = RoundHalfUp(std::atan2(step.cy, step.cx) * (180 / std::numbers::pi));
    // 3700 device units are 100 twips. A gradient without length is taken as one twip long, since
    // a scale of 0 would leave the matrix without an inverse.
    const int    length = ToInt(T2DDblSize(step).Length()) / unitsPerTwip;
    writer.MATRIX_SetTranslate(centre.cx / unitsPerTwip, centre.cy / unitsPerTwip);
    // Across its direction a linear gradient does not change, so the second scale, from the height
    // of the bounds, only has to be above zero.
    writer.MATRIX_SetScale(float(std::max(length, 1) / across), float(std::max(bounds.Height(), 1) / across));
    writer.MATRIX_SetRotate(float(-angle));
}

void CSWFDevice::WriteFill(const CRect& bounds) {
    const CFill& fill         = *GetBrush().GetFill();
    const CFill& transparency = *GetBrush().GetTransparency();
    switch (ChooseForm(GetBrush())) {
    case FillForm::None:
        return;
    case FillForm::Solid: {
        // Only the fill's own alpha goes in, and the writer is told of an alpha channel just when
        // it is not 255.
        const TovixSWF::Colour colour =
            ToColour(*context, *this, *fill.GetLastColour(), fill.GetAlpha(), GetShade());
        return own.writer->SHAPE_SetSolidColor(colour.r, colour.g, colour.b, colour.a != 255, colour.a);
    }
    case FillForm::FadingSolid:
        return WriteGradient(transparency, bounds, [&](const CColourIntPair& stop) {
            // The grey level of the transparency stop is scaled by the alpha of the fill: 128 with
            // a fill of 128 gives 64.
            return ToColour(*context, *this, *fill.GetLastColour(),
                            MulDiv(stop.GetColourOrBlack().GetIntensity(), fill.GetAlpha(), 255), GetShade());
        });
    case FillForm::Gradient: // which is not shaded
        return WriteGradient(fill, bounds, [&](const CColourIntPair& stop) {
            // The alpha of the stop is scaled by the flat transparency, so a stop of 255 under a
            // level of 128 becomes 128.
            return ToColour(*context, *this, stop.GetColourOrBlack(),
                            MulDiv(stop.GetAlpha(), GetFlatLevel(transparency), 255), 0);
        });
    case FillForm::Image:
        return WriteFillBitmap(bounds);
    }
}

// The bitmap is upright on the device, so under a turn it covers more than the bounds.
void CSWFDevice::WriteFillBitmap(const CRect& bounds) {
    // The bounds are in twips. The bitmap is made for the matching area in the coordinates of the
    // object, while whole is the place that it takes on the device.
    const T2DLtGeneral toTwips = GetCurrentTransform() + own.toTwips;
    CRect              logical = toTwips.GetInverse().ApplyTo(bounds, false);
    const CRect        whole   = own.toTwips.GetInverse().ApplyToMaxRect(bounds);
    CRect              shown = context->CutPlaceToShown(whole); // the rest would cost a bitmap of many stages
    // Without a turn the edges can be moved to whole pixels. A turned area has no edges that would
    // fit them.
    if (!GetCurrentTransform().IsRotateOrShear())
        shown = context->AlignToPixels(shown);
    const bool isPlaced = shown != whole;
    // The area was cut or moved, so the bitmap has to be made for the new place and not for the
    // bounds of the shape.
    if (isPlaced)
        logical = GetCurrentTransform().GetInverse().ApplyTo(shown, false);
    const auto bitmap =
        GetBrush().IsTransparent() ? context->MakeFillTransBitmap(logical) : context->MakeFillBitmap(logical);
    const int image = bitmap ? AddImage(*bitmap) : -1;
    // AddImage has given its warning already, and the shape stays without a fill.
    if (image < 0)
        return;
    own.writer->SHAPE_SetImageFill(image, 1);
    // An upright bitmap over the full bounds needs no matrix of its own. In the other cases the
    // one set below leads from its pixels to their place in twips.
    if (!isPlaced && !toTwips.IsRotateOrShear())
        return;
    CRect place = toTwips.ApplyTo(logical, false);
    // A mirroring transform swaps the sides, but the bitmap is upright already and must not be
    // mirrored again.
    place.NormalizeRect();
    SetFillMatrix({place, CRect(CPoint(), bitmap->Size())});
}

// Finishes a shape whose edges are drawn. The line comes after the fill and is left out unless it
// is solid.
void CSWFDevice::SetFillsAndPensAndTransparency(const CRect& bounds) {
    own.writer->SHAPE_SetBounds(bounds.left, bounds.top, bounds.right, bounds.bottom);
    const CGDIPen& pen = GetPen();
    WriteFill(bounds);
    if (!pen.GetFill()->IsSolid() || pen.GetLineStyle()->IsNone())
        return;
    const TovixSWF::Colour colour =
        ToColour(*context, *this, *pen.GetFill()->GetLastColour(), pen.GetFill()->GetAlpha(), GetShade());
    // The width may be negative and is scaled by the current transform. One of 740 device units is
    // a pixel, or 20 twips.
    const double width = GetCurrentTransform().ApplyTo(std::abs(pen.GetLineStyle()->GetWidth()));
    own.writer->SHAPE_AddLineStyle(colour.r, colour.g, colour.b, pen.GetFill()->HasAlphaChannel(), colour.a,
                                   ToInt(width / unitsPerTwip));
    const CLineStyle& style = *pen.GetLineStyle();
    own.writer->SHAPE_SetLineForm(style.GetLineCap(), style.GetJoinStyle(), float(style.GetMiter()));
}

// ---- Masks

void CSWFDevice::PushClipCurveArea(const T2DPolyCurve& area, const ClipParameters* parameters) {
    // A soft clip is carried out by the base class and needs no mask shape. Its entry in own.clips
    // only keeps count, so that PopClipArea knows whom to ask. If the base class throws, the entry
    // is taken back, for no pop will follow.
    if (IsSoftClip(parameters)) {
        T2DPolyPolygon flat;
        area.ExpandAdaptive(&flat, unitsPerTwip);
        own.clips.push_back({.soft = true});
        try {
            return CDevice::PushClipArea(&flat, parameters);
        } catch (...) {
            own.clips.pop_back();
            throw;
        }
    }
    // A mask works by its shape and its colour is never seen, but without a brush there would be
    // no filled area.
    const CGDIBrush brush(RGB(255, 0, 0));
    const CGDIPen   pen(RGB(255, 0, 0), 1.0);
    SetBrushAndPen(&brush, &pen);
    // Makes AddEntry mark the shape as a mask and WriteByRule write exactly one.
    own.masking = true;
    // Declared after the brush and the pen, so it runs before they are destroyed and the device
    // keeps no pointer to them.
    const AtScopeEnd done([&] { own.masking = false, SetBrushAndPen(nullptr, nullptr); });
    T2DPolyCurve     closed = area;
    // The area inside counts, so open curves are closed first.
    for (T2DCurve& curve : closed.curves)
        curve.SetIsClosed(true);
    WriteCurves(std::move(closed), parameters ? parameters->fillMode : GetPolyFillMode());
    // AddEntry has put the new mask last, behind any outer masks that it had to enter first.
    own.clips.push_back({own.shapes.back().id, int(own.shapes.size()) - 1});
}

// One call takes back one push of any kind. With no clip open it does nothing.
void CSWFDevice::PopClipArea() {
    if (own.clips.empty())
        return;
    if (own.clips.back().soft)
        CDevice::PopClipArea();
    own.clips.pop_back();
}

// ---- Pictures

bool CSWFDevice::SetPictureBlendMode(Fill::BlendMode mode) {
    // Stays in force for later shapes until it is set again, as PlaceNewShape reads it for each of
    // them.
    own.pictureBlend = context->GetRCFlag(RC_Flags::IgnoreBlendModes) ? Fill::Normal : mode;
    return true;
}

// The checksum is of what is seen, which also depends on palette and transparency.
int CSWFDevice::AddImage(const CBitmap& bitmap) {
    if (const CGDIColourTransform* const colours = context->GetColourTransform();
        colours && bitmap.IsCMYK()) {
        // The colour transform has to be applied before the picture is stored. The converted copy
        // then goes through this method in place of the original, with its transparency flag
        // carried over by hand.
        CLtBitmap converted(bitmap.Size(), 32);
        converted.Convert(colours, &bitmap);
        converted.SetTransparent(bitmap.IsTransparent());
        return AddImage(converted);
    }
    const TovixSWF::Pixels seen = TovixSWF::ReadPixels(TovixIMG::PictureOf(bitmap));
    // The width goes into the checksum too, so that pictures of 2 by 8 and 4 by 4 pixels with the
    // same bytes are told apart.
    const DWORD            sum  = TCCRC32::DataCRC32(seen.bgra.data(), seen.bgra.size(), DWORD(seen.size.cx));
    const int              image = own.writer->AddImage(bitmap, sum, own.imageSetting);
    if (image < 0)
        OutputWarning(LoadLocalisedString(TextId::PictureNotInMovie));
    return image;
}

// Leads from pixels of the image to twips. The shift is rounded to whole twips, while scale and
// skew keep their fractions.
void CSWFDevice::SetFillMatrix(const T2DLtGeneral& matrix) {
    own.writer->MATRIX_SetScale(float(matrix.m11), float(matrix.m22));
    own.writer->MATRIX_SetSkew(float(matrix.m12), float(matrix.m21));
    own.writer->MATRIX_SetTranslate(RoundHalfUp(matrix.m13), RoundHalfUp(matrix.m23));
}

// Bitmaps of the page show enlarged pictures as squares, unless the host has them smoothed. Smaller pixels
// are left to the player, which drops some of them where it reduces what it may not smooth.
bool CSWFDevice::ShowsSquares(const T2DLtGeneral& toTwips) const {
    // A pixel of the picture has to be at least two pixels, or 40 twips, long in both directions.
    // The two lengths are those of its sides after the transform, so a turn makes no difference.
    constexpr double coarse = 2 * TovixSWF::TwipsPerPixel;
    return context->GetBitmapSmoothing() == RC_BitmapSmoothing::None &&
           std::min(std::hypot(toTwips.m11, toTwips.m21), std::hypot(toTwips.m12, toTwips.m22)) >= coarse;
}

bool CSWFDevice::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const T2DLtGeneral& toDevice,
                            const CColour*, const IPictureResource*) {
    if (!bitmap || bitmap->Width() < 1 || bitmap->Height() < 1)
        return true;
    CSize size = bitmap->Size();
    playersLimit.Fit(size);
    size = {std::max(size.cx, 2), std::max(size.cy, 2)}; // a single row would not be drawn
    // The resized copy is drawn in place of the picture and fills the same rectangle: one of 1 by
    // 300 becomes 2 by 300 and each column is shown half as wide. If no copy can be made, nothing
    // is drawn.
    if (size != bitmap->Size()) {
        const auto resized = bitmap->CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth);
        return !resized || DrawBitmap(resized.get(), rect, toDevice, nullptr, nullptr);
    }
    const int image = AddImage(*bitmap);
    if (image < 0)
        return true;
    const CRect        whole(CPoint(), bitmap->Size());
    // From pixels of the bitmap into the rectangle, then to the device and to twips.
    const T2DLtGeneral matrix = T2DLtGeneral(rect, whole) + toDevice + own.toTwips;
    T2DArrayPoint      corners;
    matrix.ApplyTo(&corners, whole);

    SetBrushAndPen(nullptr, nullptr); // those of an earlier shape
    PlaceNewShape();
    // Upright and not mirrored, the picture is a plain rectangle that needs no matrix. Otherwise
    // the outline starts at the last corner and visits all four, which closes it, and the matrix
    // turns the image along with it.
    if (matrix.m12 == 0 && matrix.m21 == 0 && matrix.m11 > 0 && matrix.m22 > 0) {
        own.writer->SHAPE_Rectangle(corners[0].x, corners[0].y, corners[2].x, corners[2].y);
        own.writer->SHAPE_SetImageFill(image, 1);
    } else {
        own.writer->SHAPE_MoveTo(corners[3].x, corners[3].y);
        for (const CPoint corner : std::span(corners).first(4))
            own.writer->SHAPE_LineTo(corner.x, corner.y);
        own.writer->SHAPE_SetImageFill(image, 1);
        SetFillMatrix(matrix);
    }
    if (ShowsSquares(matrix))
        own.writer->SHAPE_KeepPixels();
    return true;
}

} // namespace TovixGDI
