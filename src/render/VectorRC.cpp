#include "src/render/VectorRC.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Fit.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/render/DrawingSessions.h"
#include "src/strokes/LineStyleStroke.h"

#include <algorithm>

namespace TovixGDI {
namespace {

T2DPolyPolygon MakePolygons(const T2DArrayPoint& points, const CArray<int>* counts, bool close) {
    return {points, counts ? *counts : CArray<int>{int(points.size())}, close};
}

// With straight segments, unless there is a tolerance to fit them with. Some letters have an outline of a
// single point: it counts as closed, or the whole letter would be open.
T2DPolyCurve MakeCurves(const T2DPolyPolygon& polygons, std::optional<double> tolerance) {
    T2DPolyCurve shape;
    if (!tolerance)
        shape.AddCurves(polygons.points, &polygons.counts);
    else
        polygons.ForEachPolygon([&](std::span<const CPoint> polygon) {
            T2DGeometry::FitCurve(&shape.curves.emplace_back(), polygon,
                                  !polygon.empty() && polygon.front() == polygon.back(), *tolerance);
        });
    return shape;
}

// In 8, 24 or 32 bits, where its class can be changed to them. Inks with alpha need 40.
Kernel::CPtr<const CBitmap> GetFillPicture(const CBitmap& bitmap) {
    const auto  suits = [](int depth) { return depth == 8 || depth == 24 || depth == 32; };
    const auto* dib   = dynamic_cast<const CDib*>(&bitmap);
    const auto* plain = dynamic_cast<const CLtBitmap*>(&bitmap);
    if (!dib && (!plain || plain->IsCMYK() || suits(bitmap.GetBitsPerPixel())))
        return ShareOrCopy(bitmap);

    const auto copy = plain ? Kernel::MakePtr<CLtBitmap>(*plain) : Kernel::MakePtr<CLtBitmap>();
    if (dib && !copy->CreateFromDib(dib))
        return ShareOrCopy(bitmap);
    if (const int depth = copy->GetBitsPerPixel(); !suits(depth))
        copy->SetColourDepth(depth > 24 ? 32 : depth <= 8 ? 8 : 24);
    return copy;
}

} // namespace

bool CVectorDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>* counts) {
    owner->AppendDevicePolygon(MakePolygons(points, counts, true));
    return true;
}

CVectorRC::CVectorRC(bool generateStrokes)
    : CRenderContext(RC_ColourOrder::Bgr), generateStrokes(generateStrokes) {
    CRenderContext::Create(std::make_unique<CVectorDevice>(this));
    CRenderContext::Init();
}

void CVectorRC::Reset() {
    CRenderContext::Reset();
    geometry.curves.clear();
    attributes.clear();
}

RC_PicMode CVectorRC::SetPicMode(RC_PicMode mode) {
    return CRenderContext::SetPicMode(mode == RC_PicMode::Whole ? RC_PicMode::Records : mode);
}

T2DLtGeneral CVectorRC::GetRasterTransform() const {
    return paintScale == 0 ? T2DLtGeneral() : GetCurrentTransform() + T2DLtScale(paintScale);
}

// ---- Records

void CVectorRC::StoreAttributes(const CGDIPen* pen, const CGDIBrush* brush) {
    const T2DLtGeneral toDevice = GetCurrentTransform();
    attributes.push_back(
        std::make_unique<PolyCurveAtt>(pen ? pen->GetTransformed(toDevice, true) : nullptr,
                                       brush ? brush->GetTransformed(toDevice, true) : nullptr));
}

void CVectorRC::Add(const T2DArrayPoint& points, const CArray<int>* counts, bool fit) {
    geometry.Add(Kernel::MakePtr<T2DPolyCurve>(
        MakeCurves(MakePolygons(points, counts, false),
                   fit ? std::optional(std::min<double>(flatness, smoothingFactor)) : std::nullopt)));
}

void CVectorRC::Append(T2DPolyCurve shape) {
    geometry.Add(Kernel::MakePtr<T2DPolyCurve>(std::move(shape)));
    StoreCurrentAttributes();
}

// What the meshes have had their say on, in logical units
void CVectorRC::AppendBent(T2DPolyPolygon polygons, bool closed, const CGDIPen* pen, const CGDIBrush* brush) {
    ClipAndMap(polygons, closed);
    if (polygons.IsEmpty())
        return;
    Add(polygons.points, &polygons.counts, true);
    StoreAttributes(pen, brush);
}

// The device has the paint of the brush, or what a line style has given it.
void CVectorRC::AppendDevicePolygon(const T2DPolyPolygon& polygons) {
    const CDevice& device = *GetDevice();
    if (!device.GetFill() || device.GetFill() == CurrentBrush()->GetFill())
        return AppendBent(polygons, true, nullptr, CurrentBrush());
    const CGDIBrush brush(device.GetFill(), device.GetTransparency());
    AppendBent(polygons, true, nullptr, &brush);
}

// ---- Clipping

const T2DPolyPolygon* CVectorRC::GetClosedClipArea() const {
    const T2DPolyPolygon* const area = GetClipArea();
    return area && !area->IsEmpty() && area->IsClosed() ? area : nullptr;
}

// Does the clip take anything of a box in the world?
bool CVectorRC::IsCut(CRect box) const {
    const T2DPolyPolygon* const area = GetClosedClipArea();
    if (!area)
        return false;
    box.InflateRect(1, 1); // that of a straight line is empty
    T2DPolyPolygon inside;
    return !T2DShapeMan::Intersect(T2DPolyPolygon(box), T2DFill::EvenOdd, *area,
                                   GetStacks().clipAreas.Top().rule, &inside) ||
           !inside.IsRect() || inside.GetBBox() != box;
}

// Clip areas lie between the world transform and the view transform.
bool CVectorRC::ClipAndMap(T2DPolyPolygon& polygons, bool closed) const {
    const T2DPolyPolygon* const area = GetClosedClipArea();
    if (!area) {
        polygons.Transform(GetCurrentTransform());
        return false;
    }
    polygons.Transform(GetWorldTransform());
    const T2DFill  areaRule = GetStacks().clipAreas.Top().rule;
    T2DPolyPolygon inside;
    if (closed)
        T2DShapeMan::Intersect(polygons, GetPolyFillMode() == WINDING ? T2DFill::Winding : T2DFill::EvenOdd,
                               *area, areaRule, &inside);
    else
        T2DGeometricLineOperations::Split(polygons, *area, areaRule, &inside);
    polygons = T2DPolyPolygon(inside.points, inside.counts, closed);
    polygons.Transform(GetViewTransform());
    return true;
}

// ---- Shapes

void CVectorRC::RecordPolygons(T2DPolyPolygon polygons, bool closed, bool fit) {
    if (!IsValidBrushOrPen() || polygons.IsEmpty())
        return;
    if (IsMeshApplied()) {
        const bool penFirst = IsDrawFirstPen();
        if (penFirst)
            GenerateStrokedLine(polygons.points, &polygons.counts);
        if (closed && IsValidBrush())
            FillUnderMesh(polygons);
        if (!penFirst)
            GenerateStrokedLine(polygons.points, &polygons.counts);
        return;
    }
    const bool clipped = ClipAndMap(polygons, closed);
    if (!polygons.IsEmpty())
        Append(MakeCurves(polygons, fit || clipped ? std::optional<double>(smoothingFactor) : std::nullopt));
}

// A fill that is bent becomes a picture. Device units are far too fine to be its pixels.
void CVectorRC::FillUnderMesh(const T2DPolyPolygon& polygons) {
    constexpr double mostPixels = 1024;
    const CRect      box        = GetCurrentTransform().ApplyToMaxRect(polygons.GetBBox());
    const AtScopeEnd unscale([&] { paintScale = 0; });
    paintScale = mostPixels / std::max<double>({mostPixels, 1. * box.Width(), 1. * box.Height()});

    const PaintSession paint(*GetDevice(), CurrentBrush()->GetFill(), CurrentBrush()->GetTransparency());
    ProcessPolyPolygon(polygons.points, polygons.counts);
}

void CVectorRC::PolyPolygon(const T2DArrayPoint& points, const CArray<int>* counts) {
    if (counts)
        PolyPolygon(points, *counts);
    else
        Polygon(points);
}

void CVectorRC::DoPolygon(const T2DArrayPoint& points) {
    RecordPolygons(MakePolygons(points, nullptr, true), true, false);
}

void CVectorRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    RecordPolygons(MakePolygons(points, &counts, true), true, true);
}

void CVectorRC::DoPolyLine(const T2DArrayPoint& points) { RecordPolygons(points, false, false); }

void CVectorRC::DoCurve(const T2DCurve& curve) {
    T2DPolyCurve shape;
    shape.Add(curve);
    DoPolyCurve(shape);
}

void CVectorRC::DoPolyCurve(const T2DPolyCurve& shape) {
    if (!IsValidBrushOrPen())
        return;
    if (IsMeshApplied() || IsCut(GetWorldTransform().ApplyToMaxRect(shape.GetApproxBBox()))) {
        const int        tolerance = std::min<int>(smoothingFactor, fineFlatness);
        const int        previous  = std::exchange(smoothingFactor, tolerance);
        const AtScopeEnd restore([&] { smoothingFactor = previous; });
        return CRenderContext::DoPolyCurve(shape);
    }
    T2DPolyCurve mapped = shape;
    mapped.Transform(GetCurrentTransform());
    Append(std::move(mapped));
}

// ---- Lines

void CVectorRC::GenerateStrokedLine(const T2DArrayPoint& points, const CArray<int>* counts) {
    if (!generateStrokes || !IsValidPen())
        return;
    const CGDIPen& pen  = *CurrentPen();
    T2DPolyPolygon path = MakePolygons(points, counts, false);

    // Such a line has no outline, so its bent path keeps the pen.
    if (IsPaintedIntoBitmap(*pen.GetLineStyle())) {
        ApplyMeshStack(&path.points, &path.counts);
        return AppendBent(std::move(path), false, &pen, nullptr);
    }
    const PaintSession paint(*GetDevice(), pen.GetFill(), pen.GetTransparency());
    GenerateStroke(path.points, path.counts, path.IsClosed());
}

void CVectorRC::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    T2DPolyPolygon outline(points, counts, true);
    ApplyMeshStack(&outline.points, &outline.counts);
    const CGDIBrush brush(CurrentPen()->GetFill(), CurrentPen()->GetTransparency());
    AppendBent(std::move(outline), true, nullptr, &brush);
}

void CVectorRC::ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                               bool) {
    TC_VERIFY(!"text arrives as outlines");
}

// ---- Pictures

Kernel::CPtr<CFillBitmap> CVectorRC::CreateFillBitmap(const CBitmap*) const {
    return Kernel::MakePtr<CFillBitmap>();
}

Kernel::CPtr<CGDIBrush> CVectorRC::MakePictureBrush(const CBitmap& given, const CRect& rect) const {
    Kernel::CPtr<CBitmap> adjusted;
    if (CurrentImageAdjustments()) {
        adjusted = boost::const_pointer_cast<CBitmap>(MakeFullCopy(given));
        CFillBitmap::ApplyImageAdjustments(adjusted.get(), CurrentImageAdjustments());
    }
    const CBitmap& bitmap = adjusted ? *adjusted : given;
    const auto     fill   = CreateFillBitmap(&bitmap);
    if (!TC_VERIFY(fill != nullptr))
        return nullptr;
    const CPoint centre = rect.CenterPoint();
    fill->SetControlsForTiling(centre, CPoint(rect.right, centre.y), CPoint(centre.x, rect.top));
    fill->SetBitmapForFill(GetFillPicture(bitmap));
    fill->SetShade(CurrentShade());
    return Kernel::MakePtr<CGDIBrush>(fill.get(), CurrentBrush()->GetTransparency());
}

void CVectorRC::DoDrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    if (!bitmap || ShowsPictureBoxes())
        return DrawPictureBox(rect, name, true);
    if (const auto brush = MakePictureBrush(*bitmap, rect)) {
        const CBrushSession picture(this, *brush);
        const CPenSession   noPen(this, *CGDIPen::GetNull());
        Polygon(T2DArrayPoint(rect, true));
    }
}

void CVectorRC::DoDrawBitmapInPath(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint& path,
                                   const CArray<int>* counts) {
    if (const auto brush = MakePictureBrush(bitmap, rect))
        AppendBent(MakePolygons(path, counts, true), true, nullptr, brush.get());
}

void CVectorRC::PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                       int options) {
    if (ShowsPictureBoxes())
        DrawPictureBox(rect, name, true);
    else
        PlayToRecord(metafile, rect, name, options, 300);
}

} // namespace TovixGDI
