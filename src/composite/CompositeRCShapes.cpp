// The composite render context: fills and lines, each in the simplest form that the device takes

#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawMode.h"
#include "src/composite/CompositeShape.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/pixelops/Alpha.h"
#include "src/render/DrawingSessions.h"
#include "src/render/StateCopy.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/strokes/LineStyleStroke.h"

namespace TovixGDI {
namespace {

constexpr int leastFillSide = 2; // pixels

// Of the picture of a fill, which lies upright on the device: some gradients run along its axes.
CRect GetPlace(const CRect& box, const T2DLtGeneral& toDevice) {
    CRect place = toDevice.ApplyTo(box, false);
    place.NormalizeRect();
    return place;
}

} // namespace

// ---- What pen and brush ask for

bool CCompositeRC::IsValidPen() const {
    return !CurrentPen()->IsNone() &&
           std::abs(CurrentPen()->GetLineStyle()->GetWidth()) > CLineStyle::epsilon;
}

const CGDIPen* CCompositeRC::GetPenToDraw() const { return IsValidPen() ? CurrentPen() : CGDIPen::GetNull(); }

bool CCompositeRC::IsTransparentBrush() const {
    const CGDIBrush& brush = *CurrentBrush();
    return !brush.IsNone() && (brush.IsTransparent() || HasAlphaOn(*this, *brush.GetFill()) ||
                               HasPaperTexture() || brush.GetBlendMode() != Fill::Normal);
}

bool CCompositeRC::IsTransparentPen() const {
    const CGDIPen&    pen   = *CurrentPen();
    const CLineStyle& style = *pen.GetLineStyle();
    return !pen.IsNone() &&
           (pen.IsTransparent() || HasAlphaOn(*this, *pen.GetFill()) || style.IsStroke() ||
            style.HasValidPressureProfile() || HasPaperTexture() || pen.GetBlendMode() != Fill::Normal);
}

bool CCompositeRC::IsPenAPicture() const { return IsPaintedIntoBitmap(*LineStyle()); }

bool CCompositeRC::IsPenBetterAsBitmap() const {
    const Transparency ability = GetDeviceTransparency();
    return IsValidPen() && IsTransparentPen() && !IsStrokeOfShapes(*LineStyle()) &&
           (ability == Transparency::Alpha || ability == Transparency::Mask || LineStyle()->IsStroke());
}

bool CCompositeRC::CanDeviceSetBrushPenAndEdge(const CGDIBrush* brush, const CGDIPen* pen) const {
    return !HasEdge() && GetDevice() && GetCompositeDevice()->CanSetBrushAndPen(brush, pen, false, false);
}

void CCompositeRC::DrawNatively(const Shape& shape, const CGDIBrush* brush, const CGDIPen* pen) {
    if (AbortDraw())
        return;
    GetCompositeDevice()->SetBrushAndPen(GetBrushForDevice(brush), GetPenForDevice(pen));
    if (!shape.DrawOn(*GetCompositeDevice()))
        OnError(RcError::DrawingFailed);
}

// ---- Curves

void CCompositeRC::DoCurve(const T2DCurve& curve) {
    T2DPolyCurve curves;
    curves.Add(curve);
    DoPolyCurve(curves);
}

void CCompositeRC::DoPolyCurve(const T2DPolyCurve& curve) {
    if (IsMeshApplied()) {
        const bool isOpenAndFilled = !curve.IsClosed() && IsFillUnclosedCurves() && IsValidBrush();
        if (!isOpenAndFilled || !IsFlattenedInOne())
            return CCoverageRC::DoPolyCurve(curve);
        AddCoverage(curve.GetBBox());
        return DrawAsTransparent(curve);
    }
    AddCoverage(curve.GetBBox());
    if (curve.IsEmpty() || !TC_VERIFY(GetDevice()))
        return;

    if (!HasFeatheredClip() && CanDeviceSetBrushPenAndEdge(CurrentBrush(), GetPenToDraw()) &&
        (!IsValidPen() || CanStroke(curve))) {
        DrawNatively(curve, CurrentBrush(), GetPenToDraw());
    } else if (HasFeatheredClip() || HasEdge() || IsFlattenedInOne() ||
               (IsTransparentBrush() && IsPenBetterAsBitmap())) {
        DrawAsTransparent(curve);
    } else if (IsDrawFirstPen()) {
        StrokePolyCurve(curve);
        FillPolyCurve(curve);
    } else {
        FillPolyCurve(curve);
        StrokePolyCurve(curve);
    }
}

void CCompositeRC::FillPolyCurve(const T2DPolyCurve& curve) {
    if (!IsValidBrush() || (!curve.IsClosed() && !IsFillUnclosedCurves()) || !TC_VERIFY(GetDevice()))
        return;
    CCompositeDevice& device = *GetCompositeDevice();
    const Fill::Type  type   = CurrentBrush()->GetFill()->GetType();
    if (CanDeviceSetBrushPenAndEdge(CurrentBrush(), CGDIPen::GetNull())) {
        DrawNatively(curve, CurrentBrush(), CGDIPen::GetNull());
        return;
    }
    const CPenSession noPen(this, *CGDIPen::GetNull());
    if (IsTransparentBrush()) {
        DrawAsTransparent(curve);
    } else if (type == Fill::Other || (type == Fill::Gradient && GetSettingsInForce().renderAsBitmap)) {
        BitmapFill(curve);
    } else if (device.IsSupportedExtendedFill(CurrentBrush())) {
        DrawNatively(curve, CurrentBrush(), CGDIPen::GetNull());
    } else {
        const FineShape shape(this, curve);
        T2DPolyPolygon  flat;
        ExpandCurves(*shape, &flat);
        FillPolyPolygon(flat.points, flat.counts, false);
    }
}

void CCompositeRC::StrokePolyCurve(const T2DPolyCurve& curve) {
    if (!IsValidPen() || !TC_VERIFY(GetDevice()))
        return;
    const bool native =
        !HasFeatheredClip() && CanDeviceSetBrushPenAndEdge(CGDIBrush::GetNull(), CurrentPen());
    if (native && CanStroke(curve)) {
        DrawNatively(curve, CGDIBrush::GetNull(), CurrentPen());
    } else if (!native && (HasFeatheredClip() || IsPenBetterAsBitmap())) {
        StrokeAsTransparent(curve);
    } else {
        const FineShape shape(this, curve);
        T2DPolyPolygon  flat;
        ExpandCurves(*shape, &flat, GetLineWidth(CurrentPen()));
        if (native)
            GenerateStroke(flat.points, flat.counts, curve.IsClosed());
        else
            StrokePolyPolyLine(flat.points, flat.counts, curve.IsClosed());
    }
}

void CCompositeRC::StrokeAsTransparent(const Shape& shape) {
    const CBrushSession noBrush(this, *CGDIBrush::GetNull());
    DrawAsTransparent(shape);
}

// ---- Polygons

// What is flattened has line and fill in it already, also the fill's edge: one that is translucent would be
// painted twice. Other lines than brushes are then flattened once more, which changes nothing.
bool CCompositeRC::IsFlattenedInOne() const {
    const bool soft = LineStyle()->IsStroke() && GetDeviceTransparency() != Transparency::Alpha;
    return IsValidPen() &&
           ((IsFlattened(*CurrentBrush(), false) && IsTransparentPen()) || (soft && IsTransparentBrush()) ||
            (IsDrawFirstPen() && IsFlattened(*CurrentPen(), false) && (IsTransparentBrush() || HasEdge())));
}

void CCompositeRC::DoPolygon(const T2DArrayPoint& points) { DoPolyPolygon(points, *SingleCount(points)); }
void CCompositeRC::DoPolyLine(const T2DArrayPoint& points) { DoPolyPolyline(points, *SingleCount(points)); }

void CCompositeRC::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    AddCoverage(points.GetBBox());
    StrokePolyPolyLine(points, counts, false);
}

void CCompositeRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    AddCoverage(points.GetBBox());
    if (points.empty())
        return;
    if (!HasFeatheredClip() && !IsMeshApplied() &&
        CanDeviceSetBrushPenAndEdge(CurrentBrush(), GetPenToDraw())) {
        DrawNatively({points, counts}, CurrentBrush(), GetPenToDraw());
        return;
    }
    if (IsFlattenedInOne())
        return DrawAsTransparent({points, counts});
    const bool penFirst = IsDrawFirstPen();
    if (penFirst)
        StrokePolyPolyLine(points, counts, true);
    FillPolyPolygon(points, counts, false);
    if (!penFirst)
        StrokePolyPolyLine(points, counts, true);
}

void CCompositeRC::StrokePolyPolyLine(const T2DArrayPoint& points, const CArray<int>& counts, bool closed) {
    if (!IsValidPen() || points.empty() || AbortDraw() || !TC_VERIFY(GetDevice()))
        return;
    const CEdgeSession noEdge(this, *CGDIPen::GetNull()); // edges belong to fills
    if (!HasFeatheredClip() && !IsMeshApplied() &&
        CanDeviceSetBrushPenAndEdge(CGDIBrush::GetNull(), CurrentPen()))
        DrawNatively({points, counts, closed}, CGDIBrush::GetNull(), CurrentPen());
    else if (IsPenAPicture() ||
             IsFlattened(*CurrentPen(), false)) // each link of a chain would have the page drawn again
        StrokeAsTransparent({points, counts, closed});
    else
        GenerateStroke(*FineShape(this, points), counts, closed);
}

void CCompositeRC::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    const CBrushSession ofPen(this, CurrentPen()->GetFill(), CurrentPen()->GetTransparency());
    const bool          hidden = SetRCFlag(RC_Flags::NullBrush, false);
    const AtScopeEnd    hideAgain([&] { SetRCFlag(RC_Flags::NullBrush, hidden); });
    FillPolyPolygon(points, counts, true);
}

void CCompositeRC::FillPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts,
                                   bool gradientAsBitmap) {
    if (!IsValidBrush() || points.empty() || AbortDraw() || !TC_VERIFY(GetDevice()))
        return;
    const Shape shape(points, counts);
    if (!HasFeatheredClip() && CanDeviceSetBrushPenAndEdge(CurrentBrush(), CGDIPen::GetNull())) {
        if (!IsMeshApplied())
            return DrawNatively(shape, CurrentBrush(), CGDIPen::GetNull());
        if (CurrentBrush()->IsSolid() || !BitmapDrawRequiresWarping()) { // there is nothing else to bend
            T2DPolyPolygon bent(points, counts, true);
            ApplyMeshStack(&bent.points, &bent.counts);
            const UnwarpedSession unwarped(*this);
            if (!bent.IsEmpty())
                DrawNatively({bent.points, bent.counts}, CurrentBrush(), CGDIPen::GetNull());
            return;
        }
    }

    const CPenSession noPen(this, *CGDIPen::GetNull());
    const Fill::Type  type = CurrentBrush()->GetFill()->GetType();
    if (IsTransparentBrush() || HasFeatheredClip() || HasEdge())
        DrawAsTransparent(shape);
    else if (type == Fill::Solid)
        SolidFillPolyPolygon(points, counts, CurrentBrush());
    else if (type == Fill::Gradient && !gradientAsBitmap && !GetSettingsInForce().renderAsBitmap)
        GradientFillPolyPolygon(points, counts);
    else if (TC_VERIFY(type == Fill::Gradient || type == Fill::Other))
        BitmapFill(shape);
}

void CCompositeRC::SolidFillPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts,
                                        const CGDIBrush* brush) {
    GetCompositeDevice()->SetBrushAndPen(brush, CGDIPen::GetNull());
    ProcessPolyPolygon(points, counts);
}

// ---- Gradients and picture fills

bool CCompositeRC::PaintsInInks() const {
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
    const CRect box = area.GetBBox();
    if (!PrepareForBands(area, GetPolyFillMode()))
        return;

    // Before it is bent, a fill lies upright: what is turned or mirrored is the warp.
    const T2DLtGeneral toDevice = bends ? GetCurrentTransform().GetScale() : GetCurrentTransform();

    // As on bitmaps, the colours of the stops are changed, and not those between them: under a brightness or
    // a recolouring that makes a difference. A plate knows spot colours at the stops alone.
    const bool             inks = PaintsInInks();
    const CDrawMode* const mode = CurrentDrawMode();

    T2DOutline         bands;
    BandColours        colours;
    const T2DLtGeneral toPlace = MakeBands(
        fill, &bands, colours, {&area, {}, CountBands(fill, GetCurrentTransform().ApplyTo(box, false)), inks},
        {.colourTransform  = ForSurface(GetColourTransform(), inks),
         .recolour         = GetDevice()->GetReColour(),
         .drawMode         = IsPlate(mode) ? mode : nullptr,
         .colourAttributes = CurrentColourAttributes()},
        toDevice);
    const FillModeSession evenOdd(*this, ALTERNATE);
    if (colours.empty())
        return BitmapFill({area.points, area.counts});
    PushReColour(nullptr);
    PushColourAttributes(nullptr);
    PushShade(0);
    const AtScopeEnd        changeAgain([&] {
        PopShade();
        PopColourAttributes();
        PopReColour();
    });
    const CTransformSession units(this, toPlace);
    ForEachBand(bands, colours, [&](const T2DPolyPolygon& band, const CGDIBrush& brush) {
        SolidFillPolyPolygon(band.points, band.counts, &brush);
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
            const auto bent = RenderToAlpha(box, -1, draw);
            if (bent && !ends) { // the outline may take in a sliver of the pixels beside the shape
                SpreadBorder(*bent, *bent);
                bent->SetTransparent(false);
            }
            return bent;
        };
        PlaceMade(box, -1, bend, &shape);
    } else if (PlaceInBands(
                   box, -1, [&] { return MakeFillBitmap(box); }, &shape)) {
        return;
    } else if (const auto made = MakeOnPlates(PlanPasses(), [&] { return MakeFillBitmap(box); });
               made.bitmap) {
        DrawInside(shape, [&] { SendPicture(made, GetPlace(box, GetCurrentTransform()), {}); });
    }
}

bool CCompositeRC::PaintFill(const CFill& fill, CBitmap& bitmap, const CRect& rect) {
    const T2DLtGeneral toDevice = GetCurrentTransform();

    FillDrawing drawing;
    drawing.transform = toDevice + (band ? T2DLtGeneral(band->GetWhole(), toDevice.ApplyToMaxRect(rect))
                                         : T2DLtGeneral(bitmap.GetClipRect(), GetPlace(rect, toDevice)));
    drawing.smooth =
        fill.IsTransparency() ? GetBitmapSmoothing() != RC_BitmapSmoothing::None : GetDeviceSmoothDraw();
    drawing.filter = FilterType::Triangle; // pictures are often finer than this one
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
    const CSize size = PlanRaster(pixels.Size()).part.Size();

    const bool            inks   = PaintsInInks();
    Kernel::CPtr<CBitmap> bitmap = Kernel::MakePtr<CLtBitmap>();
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
    CRect pixels = GetRasterTransform().ApplyTo(rect, false);
    pixels.NormalizeRect();
    if (pixels.Width() < leastFillSide || pixels.Height() < leastFillSide)
        return nullptr;
    const CSize size = PlanRaster(pixels.Size()).part.Size();

    const CGDIBrush& brush   = *CurrentBrush();
    const auto       colours = Kernel::MakePtr<CLtBitmap>();
    const auto       alpha   = Kernel::MakePtr<CLtBitmap>();
    const auto       paint   = [&](CLtBitmap& bitmap, int depth, const CFill& fill) { // white without one
        return bitmap.Create(size.cx, size.cy, depth, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top) &&
               (fill.IsNone() || PaintFill(fill, bitmap, rect));
    };
    if (!paint(*alpha, 8, *brush.GetTransparency()) || !paint(*colours, 32, *brush.GetFill()) ||
        !colours->SetBitmapAlpha(alpha.get())) {
        OnError(RcError::DrawingFailed);
        return nullptr;
    }
    return colours;
}

} // namespace TovixGDI
