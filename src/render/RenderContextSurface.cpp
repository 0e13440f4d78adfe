#include "src/render/RenderContextSurface.h"

#include "platform/base/Numbers.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "src/colour/RGBColour.h"
#include "src/render/Regions.h"
#include "src/render/Sessions.h"

#include <algorithm>

namespace TovixGDI {
namespace {

void MapPoints(const T2DLtGeneral& transform, POINT* points, int count) {
    for (int i = 0; i < count; ++i)
        points[i] = transform.ApplyTo(CPoint(points[i]));
}

CRect Square(CPoint centre, int size) { return CRect(centre - CSize(size / 2, size / 2), CSize(size, size)); }

std::unique_ptr<CSurfaceBrush> MakeBlackBrush() {
    const CRGBColour black;
    return std::make_unique<CSurfaceBrush>(&black);
}

} // namespace

CRenderContextSurface::CRenderContextSurface()
    : defaultPen(std::make_unique<CSurfacePen>(CSurfacePen::Solid, 1, RGB(0, 0, 0))),
      defaultBrush(MakeBlackBrush()), surfacePens(defaultPen.get()), surfaceBrushes(defaultBrush.get()) {}

CRenderContextSurface::~CRenderContextSurface() = default;

CDC* CRenderContextSurface::AttachDeviceDC(CDC* dc) {
    const CSynchronousRenderSession finished(this);
    if (dc && GetDevice())
        GetDevice()->AttachDeviceDC(dc);
    return std::exchange(deviceDC, dc);
}

void CRenderContextSurface::DetachDeviceDC(CDC* previous) {
    const CSynchronousRenderSession finished(this);
    if (GetDevice())
        GetDevice()->AttachDeviceDC(previous);
    deviceDC = previous;
}

CGdiObject* CRenderContextSurface::DeviceSelectObject(CGdiObject* object) {
    return deviceDC ? deviceDC->SelectObject(object) : nullptr;
}

CGdiObject* CRenderContextSurface::DeviceSelectStockObject(int index) {
    return deviceDC ? deviceDC->SelectStockObject(index) : nullptr;
}

int CRenderContextSurface::DeviceSetROP2(int rop2) { return deviceDC ? deviceDC->SetROP2(rop2) : 0; }

DWORD CRenderContextSurface::Rop2ToRop3(int rop2) {
    constexpr DWORD patternInvertInverted = 0xA50065;
    if (rop2 == R2_XORPEN)
        return PATINVERT;
    if (rop2 == R2_NOTXORPEN)
        return patternInvertInverted;
    TC_VERIFY(rop2 == R2_COPYPEN);
    return PATCOPY;
}

void CRenderContextSurface::PushSurfacePen(const CSurfacePen* pen) {
    surfacePens.Push(pen ? pen : defaultPen.get());
}
const CSurfacePen* CRenderContextSurface::PopSurfacePen() { return surfacePens.Pop(); }

void CRenderContextSurface::PushSurfaceBrush(const CSurfaceBrush* brush) {
    surfaceBrushes.Push(brush ? brush : defaultBrush.get());
}

const CSurfaceBrush* CRenderContextSurface::PopSurfaceBrush() { return surfaceBrushes.Pop(); }

// ---- Primitives

// The answer is that for the attached device context, which comes last.
template <class Primitive>
bool CRenderContextSurface::DrawOnDCs(Primitive primitive) {
    const CSynchronousRenderSession finished(this);
    if (CDC* alpha = GetDrawDeviceToAlpha() ? GetAlphaBitmapDC() : nullptr)
        primitive(*alpha);
    return deviceDC && primitive(*deviceDC);
}

T2DArrayPoint CRenderContextSurface::ToDevice(T2DArrayPoint points) const {
    points.Transform(GetCurrentTransform());
    return points;
}

CPoint CRenderContextSurface::DeviceMoveTo(int x, int y) {
    const CPoint to = GetCurrentTransform().ApplyTo(CPoint(x, y));
    CPoint       previous;
    const bool   moved = DrawOnDCs([&](CDC& dc) {
        previous = dc.MoveTo(to);
        return true;
    });
    return moved ? previous : CPoint();
}

bool CRenderContextSurface::DeviceLineTo(int x, int y) {
    const CPoint to = GetCurrentTransform().ApplyTo(CPoint(x, y));
    return DrawOnDCs([&](CDC& dc) { return dc.LineTo(to); });
}

bool CRenderContextSurface::DeviceLine(int x1, int y1, int x2, int y2) {
    DeviceMoveTo(x1, y1);
    return DeviceLineTo(x2, y2);
}

bool CRenderContextSurface::DeviceRectangle(const CRect& rect) {
    return DevicePolygon(T2DArrayPoint(rect, true));
}

bool CRenderContextSurface::DeviceRectangle(int left, int top, int right, int bottom) {
    return DeviceRectangle(CRect(left, top, right, bottom));
}

bool CRenderContextSurface::DeviceRectangle(const CRect& rect, int pixelsAround) {
    const CSize margin = GetInverseTransform().ApplyTo(CSize(pixelsAround, pixelsAround));
    CRect       larger = rect;
    larger.InflateRect(margin.cx, margin.cy);
    return DeviceRectangle(larger);
}

bool CRenderContextSurface::DeviceRectangle(CPoint centre, int pixels, bool inclusive) {
    return DeviceRectangle(MakeRect(centre, pixels, inclusive));
}

bool CRenderContextSurface::DeviceInvertRect(const CRect& rect) {
    const gdi::Region region = MakeRegion(T2DPolyPolygon(rect), GetCurrentTransform());
    return DrawOnDCs([&](CDC& dc) { return dc.InvertRgn(region); });
}

void CRenderContextSurface::DeviceDrawFocusRect(const CRect& rect) {
    const CRect mapped = GetCurrentTransform().ApplyTo(rect, false);
    TC_VERIFY(deviceDC);
    DrawOnDCs([&](CDC& dc) {
        dc.DrawFocusRect(mapped);
        return true;
    });
}

void CRenderContextSurface::DeviceSmallEllipse(CPoint centre, int pixels) {
    const CRect box   = Square(GetCurrentTransform().ApplyTo(centre), pixels);
    CRect       inner = box;
    inner.DeflateRect(1, 1);
    TC_VERIFY(deviceDC);
    DrawOnDCs([&](CDC& dc) {
        const DWORD rop = Rop2ToRop3(dc.GetROP2());
        dc.PatBlt(inner.left, box.top, inner.Width(), 1, rop);
        dc.PatBlt(box.left, inner.top, box.Width(), inner.Height(), rop);
        return dc.PatBlt(inner.left, inner.bottom, inner.Width(), 1, rop);
    });
}

bool CRenderContextSurface::DeviceEllipse(const CRect& rect) {
    const CSize   size  = GetCurrentTransform().ApplyTo(rect.Size());
    const int64_t count = std::abs(int64_t(size.cx)) + std::abs(int64_t(size.cy));
    T2DArrayPoint points;
    points.AppendEllipse(rect, int(std::clamp<int64_t>(count, 2, 180)));
    return DevicePolygon(points);
}

bool CRenderContextSurface::DeviceArc(const CRect& rect, CPoint start, CPoint end) {
    CRect box = rect;
    LPtoDP(box);
    LPtoDP(start);
    LPtoDP(end);
    return DrawOnDCs([&](CDC& dc) { return dc.Arc(box, start, end); });
}

bool CRenderContextSurface::DeviceArc(int left, int top, int right, int bottom, int startX, int startY,
                                      int endX, int endY) {
    return DeviceArc(CRect(left, top, right, bottom), CPoint(startX, startY), CPoint(endX, endY));
}

bool CRenderContextSurface::DeviceSetPixel(int x, int y, COLORREF colour) {
    const CPoint at     = GetCurrentTransform().ApplyTo(CPoint(x, y));
    const auto   opaque = RGB(255, 255, 255);
    return DrawOnDCs([&](CDC& dc) { return dc.SetPixelV(at, &dc == deviceDC ? colour : opaque); });
}

bool CRenderContextSurface::DevicePatBlt(int x, int y, int width, int height, DWORD rop) {
    CRect box(CPoint(x, y), CSize(width, height));
    LPtoDP(box);
    return DrawOnDCs([&](CDC& dc) { return dc.PatBlt(box.left, box.top, box.Width(), box.Height(), rop); });
}

bool CRenderContextSurface::DevicePolyline(const T2DArrayPoint& points) {
    const T2DArrayPoint mapped = ToDevice(points);
    return DrawOnDCs([&](CDC& dc) { return dc.Polyline(mapped.data(), int(mapped.size())); });
}

bool CRenderContextSurface::DevicePolygon(const T2DArrayPoint& points) {
    const T2DArrayPoint mapped = ToDevice(points);
    return DrawOnDCs([&](CDC& dc) { return dc.Polygon(mapped.data(), int(mapped.size())); });
}

bool CRenderContextSurface::DevicePolyPolyline(const T2DPolyPolygon& lines) {
    const T2DArrayPoint mapped = ToDevice(lines.points);
    const CArray<int>&  counts = lines.counts;
    return TC_VERIFY(CountsFit(mapped, counts)) && DrawOnDCs([&](CDC& dc) {
               return dc.PolyPolyline(mapped.data(), counts.data(), int(counts.size()));
           });
}

bool CRenderContextSurface::DevicePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    const T2DArrayPoint mapped = ToDevice(points);
    return TC_VERIFY(CountsFit(mapped, counts)) && DrawOnDCs([&](CDC& dc) {
               return dc.PolyPolygon(mapped.data(), counts.data(), int(counts.size()));
           });
}

bool CRenderContextSurface::DevicePolyPolygon(const T2DPolyPolygon& shape) {
    return DevicePolyPolygon(shape.points, shape.counts);
}

// One pixel, but never less than a logical unit
double CRenderContextSurface::GetSurfaceFlatness() const {
    return std::max(1.0, GetInverseTransform().ApplyTo(1.0));
}

void CRenderContextSurface::DeviceCurve(const T2DCurve& curve) {
    T2DArrayPoint points;
    curve.ExpandToDevice(&points, GetSurfaceFlatness(), 0, nullptr);
    if (curve.IsClosed())
        DevicePolygon(points);
    else
        DevicePolyline(points);
}

void CRenderContextSurface::DevicePolyCurve(const T2DPolyCurve& curves) {
    T2DPolyPolygon polygons;
    curves.ExpandToDevice(&polygons, GetSurfaceFlatness(), 0, nullptr);
    DevicePolygons(polygons, curves.IsClosed());
}

void CRenderContextSurface::DevicePolygons(const T2DPolyPolygon& polygons, bool closed) {
    if (closed)
        DevicePolyPolygon(polygons);
    else
        DevicePolyPolyline(polygons);
}

void CRenderContextSurface::DeviceOutline(const T2DPolyPolyCurve& outline) {
    for (const auto& curves : outline.curves)
        if (curves)
            DevicePolyCurve(*curves);
}

void CRenderContextSurface::DeviceOutline(const T2DOutline& outline) {
    for (const T2DOutline::Item& item : outline.items)
        DevicePolygons(item.polygons, item.closed);
}

// ---- Coordinates

void CRenderContextSurface::LPtoDP(CPoint& point) const { LPtoDP(&point, 1); }
void CRenderContextSurface::LPtoDP(POINT* points, int count) const {
    MapPoints(GetCurrentTransform(), points, count);
}
void CRenderContextSurface::LPtoDP(SIZE* size) const { *size = GetCurrentTransform().ApplyTo(CSize(*size)); }
void CRenderContextSurface::LPtoDP(RECT* rect) const { *rect = GetCurrentTransform().ApplyTo(*rect, false); }
void CRenderContextSurface::DPtoLP(CPoint& point) const { DPtoLP(&point, 1); }
void CRenderContextSurface::DPtoLP(POINT* points, int count) const {
    MapPoints(GetInverseTransform(), points, count);
}
void CRenderContextSurface::DPtoLP(SIZE* size) const { *size = GetInverseTransform().ApplyTo(CSize(*size)); }
void CRenderContextSurface::DPtoLP(RECT* rect) const { *rect = GetInverseTransform().ApplyTo(*rect, false); }
void CRenderContextSurface::LPtoMaxDP(RECT* rect) const {
    *rect = GetCurrentTransform().ApplyToMaxRect(*rect);
}

void CRenderContextSurface::DeviceAlign(CPoint& point, const T2DLtGeneral& toDevice) const {
    const T2DDblPoint exact = toDevice.ApplyTo(T2DDblPoint(point));
    const CPoint      pixel = T2DDblPoint(exact.x - 0.5, exact.y - 0.5).Ceil();
    point                   = toDevice.GetInverse().ApplyTo(T2DDblPoint(pixel.x + 0.5, pixel.y + 0.5)).Ceil();
}

void CRenderContextSurface::DeviceAlign(CPoint& point) const { DeviceAlign(point, GetCurrentTransform()); }

void CRenderContextSurface::DeviceAlign(CRect& rect) const {
    CPoint first = rect.TopLeft();
    CPoint last  = rect.BottomRight();
    DeviceAlign(first);
    DeviceAlign(last);
    rect = CRect(first, last);
}

void CRenderContextSurface::DeviceAlign(T2DArrayPoint& points) const {
    const T2DLtGeneral toDevice = GetCurrentTransform();
    for (CPoint& point : points)
        DeviceAlign(point, toDevice);
}

CRect CRenderContextSurface::MakeRect(CPoint centre, int pixels, bool inclusive) const {
    CRect square = Square(GetCurrentTransform().ApplyTo(centre), pixels);
    if (inclusive)
        square.InflateRect(0, 0, -1, -1);
    DPtoLP(square);
    return square;
}

void CRenderContextSurface::ConvertRectToPoints(const CRect& rect, CPoint corners[4]) {
    corners[0] = CPoint(rect.left, rect.top);
    corners[1] = CPoint(rect.right, rect.top);
    corners[2] = CPoint(rect.right, rect.bottom);
    corners[3] = CPoint(rect.left, rect.bottom);
}

} // namespace TovixGDI
