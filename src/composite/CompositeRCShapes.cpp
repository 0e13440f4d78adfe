// The composite render context: fills and lines, each in the simplest form that the device takes

#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawMode.h"
#include "src/composite/CompositeShape.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/pixelops/Alpha.h"
#include "src/render/DrawingSessions.h"
#include "src/render/StateCopy.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/strokes/LineStyleStroke.h"

namespace TovixGDI {
namespace {

// MakeFillBitmap and MakeFillTransBitmap return null below this width or height, without reporting
// an error. Their callers must take null as nothing to paint.
constexpr int leastFillSide = 2; // pixels

// Of the picture of a fill, which lies upright on the device: some gradients run along its axes.
CRect GetPlace(const CRect& box, const T2DLtGeneral& toDevice) {
    CRect place = toDevice.ApplyTo(box, false);
    // A mirroring transform swaps the sides: with y scaled by -1, 10 to 30 becomes -10 to -30, and
    // normalising makes that -30 to -10.
    place.NormalizeRect();
    return place;
}

} // namespace

// ---- What pen and brush ask for

bool CCompositeRC::IsValidPen() const {
    // A line with next to no width counts as no line. Together with GetPenToDraw this lets FindWay
    // see a null pen and choose the way for the fill alone.
    return !CurrentPen()->IsNone() &&
           std::abs(CurrentPen()->GetLineStyle()->GetWidth()) > CLineStyle::epsilon;
}

const CGDIPen* CCompositeRC::GetPenToDraw() const { return IsValidPen() ? CurrentPen() : CGDIPen::GetNull(); }

bool CCompositeRC::IsTransparentBrush() const {
    const CGDIBrush& brush = *CurrentBrush();
    // Besides real transparency, paper texture and blend modes count, as both need a picture with
    // alpha and not a plain fill.
    return !brush.IsNone() && (brush.IsTransparent() || HasAlphaOn(*this, *brush.GetFill()) ||
                               HasPaperTexture() || brush.GetBlendMode() != Fill::Normal);
}

bool CCompositeRC::IsTransparentPen() const {
    const CGDIPen&    pen   = *CurrentPen();
    const CLineStyle& style = *pen.GetLineStyle();
    return !pen.IsNone() &&
           (!pen.GetTransparency()->IsNone() || HasAlphaOn(*this, *pen.GetFill()) || style.IsStroke() ||
            (style.HasValidPressureProfile() && (IsMeshApplied() || !VariesInWidthAlone(style))) ||
            HasPaperTexture() || pen.GetBlendMode() != Fill::Normal);
}

// ---- The way of a shape

// An outline can have alpha where the device has it.
RoadRules CCompositeRC::GetRoadRules(bool isCurve) const {
    RoadRules rules = isCurve ? contextCurves : contextPolygons;
    // Can only switch the rule off, never on: the tables for curves and polygons have the first
    // word.
    rules.clearLinesAsPicture &= GetDeviceTransparency() != Transparency::Alpha;
    return rules;
}

ShapeWay CCompositeRC::FindWay(const Shape& shape, const CGDIBrush& brush, const CGDIPen& pen) const {
    const bool       isCurve = shape.curve;
    const ShapePaint paint{.brush     = brush,
                           .pen       = pen,
                           .clearFill = !brush.IsNone() && IsTransparentBrush(),
                           .clearLine = !pen.IsNone() && IsTransparentPen(),
                           .flatFill  = IsFillFlattened(brush),
                           .flatLine  = IsFlattened(pen),
                           .hasEdge   = HasEdge(),
                           .isSoft    = HasFeatheredClip()};
    // Tells what the device can do with one pair of brush and pen. FindShapeWay gets it as a
    // callback, so it can ask about fill and line together or apart.
    const auto ask = [&](const CGDIBrush& inside, const CGDIPen& outline) -> DevicePenBrushAction::Type {
        using DevicePenBrushAction::Native, DevicePenBrushAction::Raster;
        // A mesh has to bend every line, but a fill only if it is not solid and the warp acts on
        // its picture. A solid colour looks the same bent or not.
        const bool bends =
            IsMeshApplied() && (!outline.IsNone() || (!inside.IsSolid() && BitmapDrawRequiresWarping()));
        if (!bends && GetCompositeDevice()->CanSetBrushAndPen(&inside, &outline, false, false)) {
            if (!isCurve || outline.IsNone() || CanStroke(*shape.curve))
                return Native;
            // The device takes the pen but can't stroke this curve. A line alone can still go out
            // as polygons, but not one that comes with a fill.
            return inside.IsNone() ? DevicePenBrushAction::LineAsPolygons : Raster;
        }
        if (!outline.IsNone())
            return Raster;
        const CFill& fill = *inside.GetFill();
        // Solid opaque fills are always drawn as they are, even if the device has declined the
        // pair.
        if (fill.IsSolid() && !paint.clearFill)
            return Native;
        // Gradients are the one fill that can be split into bands of solid colour, unless the
        // settings ask for bitmaps. All others become pictures.
        return fill.GetType() == Fill::Gradient && !GetSettingsInForce().renderAsBitmap
                   ? DevicePenBrushAction::Bands
                   : Raster;
    };
    return FindShapeWay(GetRoadRules(isCurve), paint, GetDeviceTransparency(), ask);
}

void CCompositeRC::DrawShape(const Shape& shape) {
    const ShapeWay way = FindWay(shape, *CurrentBrush(), *GetPenToDraw());
    // Three outcomes: fill and line in one device call, both in one picture with alpha, or one
    // after the other. In the last case the order decides which covers the other, so the pen-first
    // setting is obeyed.
    if (way.parts == ShapeWay::Together)
        return DrawNatively(shape, CurrentBrush(), GetPenToDraw());
    if (way.parts == ShapeWay::InOne)
        return DrawAsTransparent(shape);
    const bool penFirst = IsDrawFirstPen();
    if (penFirst)
        DrawLine(shape, way);
    DrawFill(shape, way.fill);
    if (!penFirst)
        DrawLine(shape, way);
}

void CCompositeRC::DrawNatively(const Shape& shape, const CGDIBrush* brush, const CGDIPen* pen) {
    if (AbortDraw())
        return;
    if (IsMeshApplied()) { // there is nothing else to bend
        // The points are copied before they are bent, so the caller's shape stays as it was.
        T2DPolyPolygon bent(*shape.points, *shape.counts, true);
        ApplyMeshStack(&bent.points, &bent.counts);
        // With the mesh set aside, the call below finds none applied. This ends the recursion
        // after one step and keeps the shape from being bent twice.
        const UnwarpedSession unwarped(*this);
        return bent.IsEmpty() || brush->IsNone() ? void()
                                                 : DrawNatively({bent.points, bent.counts}, brush, pen);
    }
    // Brush and pen must be set before the shape is drawn, as DrawOn hands over the outline only.
    GetCompositeDevice()->SetBrushAndPen(GetBrushForDevice(brush), GetPenForDevice(pen));
    if (!shape.DrawOn(*GetCompositeDevice()))
        OnError(RcError::DrawingFailed);
}

void CCompositeRC::DrawFill(const Shape& shape, ShapeWay::Paint way) {
    // Open shapes are filled only if the context says so; otherwise just their line is drawn.
    if (way == ShapeWay::None || (!shape.closed && !IsFillUnclosedCurves()))
        return;
    const CPenSession noPen(this, *CGDIPen::GetNull());
    if (way == ShapeWay::Picture) {
        DrawAsTransparent(shape);
    } else if (way == ShapeWay::Colours) {
        BitmapFill(shape);
    } else if (way == ShapeWay::Own ||
               (shape.curve && GetCompositeDevice()->IsSupportedExtendedFill(CurrentBrush()))) {
        DrawNatively(shape, CurrentBrush(), CGDIPen::GetNull());
    } else if (shape.curve) {
        // Bands need polygons, so the curve is flattened first. The fine shape must stay alive
        // through the fill, because the flattened points are in its units.
        const FineShape fine(this, *shape.curve);
        T2DPolyPolygon  flat;
        ExpandCurves(*fine, &flat);
        GradientFillPolyPolygon(flat.points, flat.counts);
    } else {
        GradientFillPolyPolygon(*shape.points, *shape.counts);
    }
}

void CCompositeRC::DrawLine(const Shape& shape, const ShapeWay& way) {
    if (way.line == ShapeWay::None || AbortDraw())
        return;
    if (shape.curve && way.path == ShapeWay::AsOutline) {
        const FineShape fine(this, *shape.curve, !CanStroke(*shape.curve));
        T2DPolyPolygon  flat;
        // The line's width goes into the flattening as well.
        ExpandCurves(*fine, &flat, GetLineWidth(CurrentPen()));
        // The flattened shape has no curve, so the second call skips this block and goes on with
        // the same way.
        return DrawLine({flat.points, flat.counts, shape.closed}, way);
    }
    const CEdgeSession noEdge(this, *CGDIPen::GetNull()); // edges belong to fills
    if (way.line == ShapeWay::Picture) {
        // Without this the picture would contain the fill again, which DrawFill has painted or is
        // about to paint.
        const CBrushSession noBrush(this, *CGDIBrush::GetNull());
        DrawAsTransparent(shape);
    } else if (way.path == ShapeWay::AsLine) {
        DrawNatively(shape, CGDIBrush::GetNull(), CurrentPen());
    } else {
        const FineShape path(this, *shape.points);
        // GenerateStroke handles the general case. Only lines whose width alone varies get the
        // outline made from their pressure profile.
        if (!VariesInWidthAlone(*LineStyle()))
            return GenerateStroke(*path, *shape.counts, shape.closed);
        const T2DPolyPolygon  line = GetPressureOutline(*LineStyle(), GetCurrentTransform(), *path,
                                                        *shape.counts, shape.closed, GetDeviceCurveFlatness());
        // The outline of a bent line can cross itself. Under the alternate mode such overlaps
        // would become holes, while winding fills them.
        const FillModeSession winding(*this, WINDING);
        LineStylePolyPolygon(line.points, line.counts);
    }
}

// What is flattened has line and fill in it already, also the fill's edge.
bool CCompositeRC::IsFlattenedInOne() const {
    const T2DArrayPoint none;
    const CArray<int>   counts;
    // An empty polygon is enough for this question, since FindWay reads nothing from a shape but
    // whether it has a curve.
    return GetDevice() && IsValidPen() &&
           FindWay({none, counts}, *CurrentBrush(), *CurrentPen()).parts == ShapeWay::InOne;
}

// What becomes a picture is cut with the area, and other readers take long, too. Within another clip area it
// is cut anyway, and sooner with both.
bool CCompositeRC::ClipsLines() const {
    const bool isPicture = HasPaperTexture() && GetDeviceTransparency() != Transparency::Alpha;
    return CurrentPen()->GetFill()->IsSolid() && !ShowsOverlaps(*CurrentPen()) &&
           (!isPicture || !GetStacks().clipAreas.IsEmpty());
}

// ---- Shapes

void CCompositeRC::DoCurve(const T2DCurve& curve) {
    T2DPolyCurve curves;
    curves.Add(curve);
    DoPolyCurve(curves);
}

void CCompositeRC::DoPolyCurve(const T2DPolyCurve& curve) {
    if (IsMeshApplied()) {
        // Under a mesh the base class takes the curve, with one exception: an open curve that is
        // filled, and whose fill and line must be flattened together, is drawn here as one
        // picture.
        const bool isOpenAndFilled = !curve.IsClosed() && IsFillUnclosedCurves() && IsValidBrush();
        if (!isOpenAndFilled || !IsFlattenedInOne())
            return CCoverageRC::DoPolyCurve(curve);
        AddCoverage(curve.GetBBox());
        return DrawAsTransparent(curve);
    }
    AddCoverage(curve.GetBBox());
    if (!curve.IsEmpty() && TC_VERIFY(GetDevice()))
        DrawShape(curve);
}

void CCompositeRC::FillPolyCurve(const T2DPolyCurve& curve) {
    // Asked with a null pen, so the current line can't change the way chosen for the fill.
    // StrokePolyCurve does the same with a null brush.
    if (IsValidBrush() && TC_VERIFY(GetDevice()))
        DrawFill(curve, FindWay(curve, *CurrentBrush(), *CGDIPen::GetNull()).fill);
}

void CCompositeRC::StrokePolyCurve(const T2DPolyCurve& curve) {
    if (IsValidPen() && TC_VERIFY(GetDevice()))
        DrawLine(curve, FindWay(curve, *CGDIBrush::GetNull(), *CurrentPen()));
}

void CCompositeRC::DoPolygon(const T2DArrayPoint& points) { DoPolyPolygon(points, *SingleCount(points)); }
void CCompositeRC::DoPolyLine(const T2DArrayPoint& points) { DoPolyPolyline(points, *SingleCount(points)); }

void CCompositeRC::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    // Added before the pen is tested, so a line that isn't drawn counts as coverage too.
    AddCoverage(points.GetBBox());
    // Marked as not closed, so that GenerateStroke and the pressure outline leave the ends apart.
    const Shape line(points, counts, false);
    if (IsValidPen() && !points.empty() && TC_VERIFY(GetDevice()))
        DrawLine(line, FindWay(line, *CGDIBrush::GetNull(), *CurrentPen()));
}

void CCompositeRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    AddCoverage(points.GetBBox());
    if (!points.empty() && TC_VERIFY(GetDevice()))
        DrawShape({points, counts});
}

// The outline of a line has no bands.
void CCompositeRC::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    // The line has become an area, so the pen's fill and transparency stand in for the brush until
    // this returns.
    const CBrushSession ofPen(this, CurrentPen()->GetFill(), CurrentPen()->GetTransparency());
    // The flag is meant for real fills. Left on, it could hide a line that is now painted with a
    // brush.
    const bool          hidden = SetRCFlag(RC_Flags::NullBrush, false);
    const AtScopeEnd    hideAgain([&] { SetRCFlag(RC_Flags::NullBrush, hidden); });
    FillPolyPolygon(points, counts, true);
}

void CCompositeRC::FillPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts,
                                   bool gradientAsBitmap) {
    if (!IsValidBrush() || points.empty() || AbortDraw() || !TC_VERIFY(GetDevice()))
        return;
    const Shape           shape(points, counts);
    const ShapeWay::Paint way = FindWay(shape, *CurrentBrush(), *CGDIPen::GetNull()).fill;
    // Only bands are replaced by a bitmap on request; every other way stays as FindWay chose it.
    DrawFill(shape, gradientAsBitmap && way == ShapeWay::Bands ? ShapeWay::Colours : way);
}

void CCompositeRC::SolidFillPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts,
                                        const CGDIBrush* brush) {
    GetCompositeDevice()->SetBrushAndPen(brush, CGDIPen::GetNull());
    ProcessPolyPolygon(points, counts);
}

// ---- Gradients and picture fills

bool CCompositeRC::PaintsInInks() const {
    // Unless the output keeps native colours, the context alone decides. Otherwise fill and line
    // must both prefer CMYK, where a missing one doesn't object: a CMYK fill without a line is
    // painted in inks, the same fill with an RGB line is not.
    if (GetSettingsInForce().colourSpace != ColourSpace::Native)
        return IsCMYK();
    const CFill *const fill = CurrentBrush()->GetFill(), *const line = GetPenToDraw()->GetFill();
    const auto staysInInks = [](const CFill& paint) { return paint.IsNone() || paint.IsCMYKPreferred(); };
    return fill->IsNone() && line->IsNone() ? IsCMYK() : staysInInks(*fill) && staysInInks(*line);
}

void CCompositeRC::GradientFillPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    const CFill& fill  = *CurrentBrush()->GetFill();
    const bool   bends = BitmapDrawRequiresWarping();
    const bool   own   = GetCompositeDevice()->IsSupportedExtendedFill(CurrentBrush());
    // The device paints this fill itself, and no warp has to bend it, so no bands are needed.
    if (own && !bends) {
        SolidFillPolyPolygon(points, counts, CurrentBrush());
        return;
    }
    if (bends && (own || !DoAllWarpsBendFills())) { // neither a device nor bands can do that
        BitmapFill({points, counts});
        return;
    }
    GetCompositeDevice()->CheckPaintWarnings(CurrentBrush(), nullptr);

    // Bands are bent with the shape only where the fill is to be.
    std::optional<UnwarpedSession> unwarped;
    T2DPolyPolygon                 area(points, counts, IsMeshApplied());
    if (IsMeshApplied() && !bends) {
        ApplyMeshStack(&area.points, &area.counts);
        unwarped.emplace(*this);
    }
    // Taken before PrepareForBands is handed the area, as the count of bands goes by the whole
    // shape's extent.
    const CRect box = area.GetBBox();
    if (!PrepareForBands(area, GetPolyFillMode()))
        return;

    // Before it is bent, a fill lies upright: what is turned or mirrored is the warp.
    const T2DLtGeneral toDevice = bends ? GetCurrentTransform().GetScale() : GetCurrentTransform();

    // As on bitmaps, the colours of the stops are changed, and not those between them: under a brightness or
    // a recolouring that makes a difference. A plate knows spot colours at the stops alone.
    const bool             inks = PaintsInInks();
    const CDrawMode* const mode = CurrentDrawMode();

    // Each is cut with the shape: if that has thousands of points, more bands than these would take minutes.
    const int most  = std::max(int(1'000'000 / area.points.size()) & ~1, 256);
    const int count = std::min(CountBands(fill, GetCurrentTransform().ApplyTo(box, false)), most);

    T2DOutline            bands;
    BandColours           colours;
    const T2DLtGeneral    toPlace = MakeBands(fill, &bands, colours, {&area, {}, count, inks},
                                              {.colourTransform  = ForSurface(GetColourTransform(), inks),
                                               .recolour         = GetDevice()->GetReColour(),
                                               .drawMode         = IsPlate(mode) ? mode : nullptr,
                                               .colourAttributes = CurrentColourAttributes()},
                                              toDevice);
    const FillModeSession evenOdd(*this, ALTERNATE);
    // No bands came out, so the fill is painted as a bitmap within the prepared area.
    if (colours.empty())
        return BitmapFill({area.points, area.counts});
    // Recolouring and colour attributes went into the colours in MakeBands. Left in force, they
    // would change each band a second time.
    PushReColour(nullptr);
    PushColourAttributes(nullptr);
    PushShade(0);
    // Popped in the reverse order of the pushes, also if the loop below ends early.
    const AtScopeEnd        changeAgain([&] {
        PopShade();
        PopColourAttributes();
        PopReColour();
    });
    // The bands are in the units of MakeBands, and this transform brings them to their place on
    // the device.
    const CTransformSession units(this, toPlace);
    ForEachBand(bands, colours, [&](const T2DPolyPolygon& band, const CGDIBrush& brush) {
        SolidFillPolyPolygon(band.points, band.counts, &brush);
        // Returning false ends the loop, so a cancelled drawing doesn't have to run through
        // thousands of bands.
        return !AbortDraw();
    });
}

void CCompositeRC::BitmapFill(const Shape& shape) {
    if (CurrentBrush()->GetFill()->IsBlank())
        return;
    const CRect box = GetShownBox(shape);
    if (BitmapDrawRequiresWarping()) {
        // A mesh gradient may end within the shape.
        const bool ends =
            !DoAllWarpsBendFills() && dynamic_cast<const CFillDiscreteMesh*>(CurrentBrush()->GetFill());
        const auto draw = [&](CAlphaBitmapRC& alpha) { shape.DrawOn(alpha); };
        const auto bend = [&] {
            // The shape is drawn, with its warp, into a bitmap with alpha, and PlaceMade then cuts
            // the result to the same shape.
            const auto bent = RenderToAlpha(box, -1, draw);
            if (bent && !ends) { // the outline may take in a sliver of the pixels beside the shape
                SpreadBorder(*bent, *bent);
                bent->SetTransparent(false);
            }
            return bent;
        };
        // PlaceInBands is tried next for a fill that isn't bent, and true means it has done the
        // work. Otherwise the fill is made in one piece, and if that gives no bitmap, as for a
        // fill under two pixels, nothing is painted.
        PlaceMade(box, -1, bend, &shape);
    } else if (PlaceInBands(
                   box, -1, [&] { return MakeFillBitmap(box); }, &shape)) {
        return;
    } else if (const auto made = MakeOnPlates(PlanPasses(), [&] { return MakeFillBitmap(box); });
               made.bitmap) {
        // GetPlace gives device coordinates already, so the picture is sent with an empty
        // transform. With the current one it would be transformed twice.
        DrawInside(shape, [&] { SendPicture(made, GetPlace(box, GetCurrentTransform()), {}); });
    }
}

bool CCompositeRC::PaintFill(const CFill& fill, CBitmap& bitmap, const CRect& rect) {
    const T2DLtGeneral toDevice = GetCurrentTransform();

    FillDrawing drawing;
    // If only a band of the raster is being made, the fill is laid out over the whole raster, so
    // that a gradient runs on from one band to the next. Without a band, the bitmap's own
    // rectangle is mapped to the upright place.
    drawing.transform = toDevice + (band ? T2DLtGeneral(band->GetWhole(), toDevice.ApplyToMaxRect(rect))
                                         : T2DLtGeneral(bitmap.GetClipRect(), GetPlace(rect, toDevice)));
    drawing.smooth =
        fill.IsTransparency() ? GetBitmapSmoothing() != RC_BitmapSmoothing::None : GetDeviceSmoothDraw();
    drawing.filter = FilterType::Triangle; // pictures are often finer than this one
    // A transparency's values are amounts and not colours, so recolouring, profiles and draw modes
    // must not touch them.
    if (!fill.IsTransparency()) {
        drawing.colourTransform  = ForSurface(GetColourTransform(), bitmap.IsCMYK());
        drawing.recolour         = GetDevice() ? GetDevice()->GetReColour() : nullptr;
        drawing.drawMode         = CurrentDrawMode();
        drawing.colourAttributes = CurrentColourAttributes();
    }
    return fill.Draw_LPF(&bitmap, drawing);
}

Kernel::CPtr<CBitmap> CCompositeRC::MakeFillBitmap(const CRect& rect) {
    CRect pixels = GetRasterTransform().ApplyTo(rect, false);
    pixels.NormalizeRect();
    if (pixels.Width() < leastFillSide || pixels.Height() < leastFillSide)
        return nullptr;
    // The size is that of the part PlanRaster gives, which can be smaller than the whole fill.
    // PaintFill uses band to find where the part lies.
    const CSize size = PlanRaster(pixels.Size()).part.Size();

    const bool            inks   = PaintsInInks();
    Kernel::CPtr<CBitmap> bitmap = Kernel::MakePtr<CLtBitmap>();
    // The class must match the colour order given to Create below, so both hang on the same inks
    // value.
    if (inks)
        bitmap = Kernel::MakePtr<CCMYKBitmap>();
    if (!bitmap->Create(size.cx, size.cy, 32, inks ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr,
                        Kernel::BitmapOrigin::Top) ||
        (IsValidBrush() && !PaintFill(*CurrentBrush()->GetFill(), *bitmap, rect))) {
        OnError(RcError::DrawingFailed);
        return nullptr;
    }
    bitmap->SetTransparent(false);
    return bitmap;
}

Kernel::CPtr<CBitmap> CCompositeRC::MakeFillTransBitmap(const CRect& rect) {
    // Measured just as in MakeFillBitmap, so that both give up at the same size and cover the same
    // pixels.
    CRect pixels = GetRasterTransform().ApplyTo(rect, false);
    pixels.NormalizeRect();
    if (pixels.Width() < leastFillSide || pixels.Height() < leastFillSide)
        return nullptr;
    const CSize size = PlanRaster(pixels.Size()).part.Size();

    const CGDIBrush& brush   = *CurrentBrush();
    const auto       colours = Kernel::MakePtr<CLtBitmap>();
    const auto       alpha   = Kernel::MakePtr<CLtBitmap>();
    // Makes one layer. Both layers use the same size and rectangle, so each alpha value falls on
    // its own colour pixel. A fill that is none is not painted and counts as success.
    const auto       paint   = [&](CLtBitmap& bitmap, int depth, const CFill& fill) { // white without one
        return bitmap.Create(size.cx, size.cy, depth, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top) &&
               (fill.IsNone() || PaintFill(fill, bitmap, rect));
    };
    // Alpha gets 8 bits and colours 32, always in BGR, whatever PaintsInInks would say. Alpha is
    // joined on only after both are painted, and a failure at any step gives up the whole bitmap.
    if (!paint(*alpha, 8, *brush.GetTransparency()) || !paint(*colours, 32, *brush.GetFill()) ||
        !colours->SetBitmapAlpha(alpha.get())) {
        OnError(RcError::DrawingFailed);
        return nullptr;
    }
    return colours;
}

} // namespace TovixGDI
