#include "src/attributes/DeviceMarks.h"

#include "platform/base/Numbers.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"
#include "platform/geometry/Counts.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/colour/RGBColour.h"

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

DeviceMarks::DeviceMarks()
    : defaultPen(std::make_unique<CSurfacePen>(CSurfacePen::Solid, 1, RGB(0, 0, 0))),
      defaultBrush(MakeBlackBrush()), surfacePens(defaultPen.get()), surfaceBrushes(defaultBrush.get()) {}

DeviceMarks::~DeviceMarks() = default;

CGdiObject* DeviceMarks::DeviceSelectObject(CGdiObject* object) {
    return GetMarkedDC() ? GetMarkedDC()->SelectObject(object) : nullptr;
}

CGdiObject* DeviceMarks::DeviceSelectStockObject(int index) {
    return GetMarkedDC() ? GetMarkedDC()->SelectStockObject(index) : nullptr;
}

int DeviceMarks::DeviceSetROP2(int rop2) { return GetMarkedDC() ? GetMarkedDC()->SetROP2(rop2) : 0; }

DWORD DeviceMarks::Rop2ToRop3(int rop2) {
    constexpr DWORD patternInvertInverted = 0xA50065;
    if (rop2 == R2_XORPEN)
        return PATINVERT;
    if (rop2 == R2_NOTXORPEN)
        return patternInvertInverted;
    if (rop2 == R2_NOT)
        return DSTINVERT;
    TC_VERIFY(rop2 == R2_COPYPEN);
    return PATCOPY;
}

void DeviceMarks::PushSurfacePen(const CSurfacePen* pen) { surfacePens.Push(pen ? pen : defaultPen.get()); }
const CSurfacePen* DeviceMarks::PopSurfacePen() { return surfacePens.Pop(); }

void DeviceMarks::PushSurfaceBrush(const CSurfaceBrush* brush) {
    surfaceBrushes.Push(brush ? brush : defaultBrush.get());
}

const CSurfaceBrush* DeviceMarks::PopSurfaceBrush() { return surfaceBrushes.Pop(); }

// ---- Primitives

bool DeviceMarks::DrawOnDCs(const Primitive& primitive) { return GetMarkedDC() && primitive(*GetMarkedDC()); }

T2DArrayPoint DeviceMarks::ToDevice(T2DArrayPoint points) const {
    points.Transform(GetToDevice());
    return points;
}

CPoint DeviceMarks::DeviceMoveTo(int x, int y) {
    const CPoint to = GetToDevice().ApplyTo(CPoint(x, y));
    CPoint       previous;
    const bool   moved = DrawOnDCs([&](CDC& dc) {
        previous = dc.MoveTo(to);
        return true;
    });
    return moved ? previous : CPoint();
}

bool DeviceMarks::DeviceLineTo(int x, int y) {
    const CPoint to = GetToDevice().ApplyTo(CPoint(x, y));
    return DrawOnDCs([&](CDC& dc) { return dc.LineTo(to); });
}

bool DeviceMarks::DeviceLine(int x1, int y1, int x2, int y2) {
    DeviceMoveTo(x1, y1);
    return DeviceLineTo(x2, y2);
}

bool DeviceMarks::DeviceRectangle(const CRect& rect) { return DevicePolygon(T2DArrayPoint(rect, true)); }

bool DeviceMarks::DeviceRectangle(int left, int top, int right, int bottom) {
    return DeviceRectangle(CRect(left, top, right, bottom));
}

bool DeviceMarks::DeviceRectangle(const CRect& rect, int pixelsAround) {
    const CSize margin = GetFromDevice().ApplyTo(CSize(pixelsAround, pixelsAround));
    CRect       larger = rect;
    larger.InflateRect(margin.cx, margin.cy);
    return DeviceRectangle(larger);
}

bool DeviceMarks::DeviceRectangle(CPoint centre, int pixels, bool inclusive) {
    return DeviceRectangle(MakeRect(centre, pixels, inclusive));
}

bool DeviceMarks::DeviceInvertRect(const CRect& rect) {
    const TovixDC::Region region = MakeRegion(T2DPolyPolygon(rect), GetToDevice());
    return DrawOnDCs([&](CDC& dc) { return dc.InvertRgn(region); });
}

void DeviceMarks::DeviceDrawFocusRect(const CRect& rect) {
    CRect mapped = GetToDevice().ApplyTo(rect, false);
    mapped.NormalizeRect(); // a band is dragged in any direction
    TC_VERIFY(GetMarkedDC());
    DrawOnDCs([&](CDC& dc) {
        dc.DrawFocusRect(mapped);
        return true;
    });
}

void DeviceMarks::DeviceSmallEllipse(CPoint centre, int pixels) {
    const CRect box   = Square(GetToDevice().ApplyTo(centre), pixels);
    CRect       inner = box;
    inner.DeflateRect(1, 1);
    TC_VERIFY(GetMarkedDC());
    DrawOnDCs([&](CDC& dc) {
        const DWORD rop = Rop2ToRop3(dc.GetROP2());
        dc.PatBlt(inner.left, box.top, inner.Width(), 1, rop);
        dc.PatBlt(box.left, inner.top, box.Width(), inner.Height(), rop);
        return dc.PatBlt(inner.left, inner.bottom, inner.Width(), 1, rop);
    });
}

bool DeviceMarks::DeviceEllipse(const CRect& rect) {
    const CSize   size  = GetToDevice().ApplyTo(rect.Size());
    const int64_t count = std::abs(int64_t(size.cx)) + std::abs(int64_t(size.cy));
    T2DArrayPoint points;
    points.AppendEllipse(rect, int(std::clamp<int64_t>(count, 2, 180)));
    return DevicePolygon(points);
}

bool DeviceMarks::DeviceArc(const CRect& rect, CPoint start, CPoint end) {
    CRect box = rect;
    LPtoDP(box);
    LPtoDP(start);
    LPtoDP(end);
    return DrawOnDCs([&](CDC& dc) { return dc.Arc(box, start, end); });
}

bool DeviceMarks::DeviceArc(int left, int top, int right, int bottom, int startX, int startY, int endX,
                            int endY) {
    return DeviceArc(CRect(left, top, right, bottom), CPoint(startX, startY), CPoint(endX, endY));
}

bool DeviceMarks::DeviceSetPixel(int x, int y, COLORREF colour) {
    const CPoint at     = GetToDevice().ApplyTo(CPoint(x, y));
    const auto   opaque = RGB(255, 255, 255);
    return DrawOnDCs([&](CDC& dc) { return dc.SetPixelV(at, &dc == GetMarkedDC() ? colour : opaque); });
}

bool DeviceMarks::DevicePatBlt(int x, int y, int width, int height, DWORD rop) {
    CRect box(CPoint(x, y), CSize(width, height));
    LPtoDP(box);
    return DrawOnDCs([&](CDC& dc) { return dc.PatBlt(box.left, box.top, box.Width(), box.Height(), rop); });
}

bool DeviceMarks::DevicePolyline(const T2DArrayPoint& points) {
    const T2DArrayPoint mapped = ToDevice(points);
    return DrawOnDCs([&](CDC& dc) { return dc.Polyline(mapped.data(), int(mapped.size())); });
}

bool DeviceMarks::DevicePolygon(const T2DArrayPoint& points) {
    const T2DArrayPoint mapped = ToDevice(points);
    return DrawOnDCs([&](CDC& dc) { return dc.Polygon(mapped.data(), int(mapped.size())); });
}

bool DeviceMarks::DevicePolyPolyline(const T2DPolyPolygon& lines) {
    const T2DArrayPoint mapped = ToDevice(lines.points);
    const CArray<int>&  counts = lines.counts;
    return TC_VERIFY(CountsFit(mapped, counts)) && DrawOnDCs([&](CDC& dc) {
               return dc.PolyPolyline(mapped.data(), counts.data(), int(counts.size()));
           });
}

bool DeviceMarks::DevicePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    const T2DArrayPoint mapped = ToDevice(points);
    return TC_VERIFY(CountsFit(mapped, counts)) && DrawOnDCs([&](CDC& dc) {
               return dc.PolyPolygon(mapped.data(), counts.data(), int(counts.size()));
           });
}

bool DeviceMarks::DevicePolyPolygon(const T2DPolyPolygon& shape) {
    return DevicePolyPolygon(shape.points, shape.counts);
}

// One pixel, but never less than a logical unit
double DeviceMarks::GetSurfaceFlatness() const { return std::max(1.0, GetFromDevice().ApplyTo(1.0)); }

void DeviceMarks::DeviceCurve(const T2DCurve& curve) {
    T2DArrayPoint points;
    curve.ExpandToDevice(&points, GetSurfaceFlatness(), 0, nullptr);
    if (curve.IsClosed())
        DevicePolygon(points);
    else
        DevicePolyline(points);
}

void DeviceMarks::DevicePolyCurve(const T2DPolyCurve& curves) {
    T2DPolyPolygon polygons;
    curves.ExpandToDevice(&polygons, GetSurfaceFlatness(), 0, nullptr);
    DevicePolygons(polygons, curves.IsClosed());
}

void DeviceMarks::DevicePolygons(const T2DPolyPolygon& polygons, bool closed) {
    if (closed)
        DevicePolyPolygon(polygons);
    else
        DevicePolyPolyline(polygons);
}

void DeviceMarks::DeviceOutline(const T2DPolyPolyCurve& outline) {
    for (const auto& curves : outline.curves)
        if (curves)
            DevicePolyCurve(*curves);
}

void DeviceMarks::DeviceOutline(const T2DOutline& outline) {
    for (const T2DOutline::Item& item : outline.items)
        DevicePolygons(item.polygons, item.closed);
}

// ---- Coordinates

void DeviceMarks::LPtoDP(CPoint& point) const { LPtoDP(&point, 1); }
void DeviceMarks::LPtoDP(POINT* points, int count) const { MapPoints(GetToDevice(), points, count); }
void DeviceMarks::LPtoDP(SIZE* size) const { *size = GetToDevice().ApplyTo(CSize(*size)); }
void DeviceMarks::LPtoDP(RECT* rect) const { *rect = GetToDevice().ApplyTo(*rect, false); }
void DeviceMarks::DPtoLP(CPoint& point) const { DPtoLP(&point, 1); }
void DeviceMarks::DPtoLP(POINT* points, int count) const { MapPoints(GetFromDevice(), points, count); }
void DeviceMarks::DPtoLP(SIZE* size) const { *size = GetFromDevice().ApplyTo(CSize(*size)); }
void DeviceMarks::DPtoLP(RECT* rect) const { *rect = GetFromDevice().ApplyTo(*rect, false); }
void DeviceMarks::LPtoMaxDP(RECT* rect) const { *rect = GetToDevice().ApplyToMaxRect(*rect); }

void DeviceMarks::DeviceAlign(CPoint& point, const T2DLtGeneral& toDevice) const {
    const T2DDblPoint exact = toDevice.ApplyTo(T2DDblPoint(point));
    const CPoint      pixel = T2DDblPoint(exact.x - 0.5, exact.y - 0.5).Ceil();
    point                   = toDevice.GetInverse().ApplyTo(T2DDblPoint(pixel.x + 0.5, pixel.y + 0.5)).Ceil();
}

void DeviceMarks::DeviceAlign(CPoint& point) const { DeviceAlign(point, GetToDevice()); }

void DeviceMarks::DeviceAlign(CRect& rect) const {
    CPoint first = rect.TopLeft();
    CPoint last  = rect.BottomRight();
    DeviceAlign(first);
    DeviceAlign(last);
    rect = CRect(first, last);
}

void DeviceMarks::DeviceAlign(T2DArrayPoint& points) const {
    const T2DLtGeneral toDevice = GetToDevice();
    for (CPoint& point : points)
        DeviceAlign(point, toDevice);
}

CRect DeviceMarks::MakeRect(CPoint centre, int pixels, bool inclusive) const {
    CRect square = Square(GetToDevice().ApplyTo(centre), pixels);
    if (inclusive)
        square.InflateRect(0, 0, -1, -1);
    DPtoLP(square);
    return square;
}

void DeviceMarks::ConvertRectToPoints(const CRect& rect, CPoint corners[4]) {
    corners[0] = CPoint(rect.left, rect.top);
    corners[1] = CPoint(rect.right, rect.top);
    corners[2] = CPoint(rect.right, rect.bottom);
    corners[3] = CPoint(rect.left, rect.bottom);
}

} // namespace TovixGDI
