#pragma once

#include "platform/geometry/Curve.h"
#include "src/attributes/AttributeStack.h"

#include <functional>
#include <memory>

class CDC;
class CGdiObject;

namespace TovixGDI {

class CSurfaceBrush;
class CSurfacePen;

// Marks that are drawn straight onto a device context, with the pen, brush and raster operation selected
// there; for render contexts and render targets alike. Coordinates are logical. Without a device context the
// primitives answer false.
class DeviceMarks {
public:
    virtual CGdiObject* DeviceSelectObject(CGdiObject*);
    virtual CGdiObject* DeviceSelectStockObject(int);
    virtual int         DeviceSetROP2(int);
    static DWORD        Rop2ToRop3(int rop2);

    // Only kept: nothing is selected into the device context.
    virtual void                 PushSurfacePen(const CSurfacePen*);
    virtual const CSurfacePen*   PopSurfacePen();
    virtual const CSurfacePen*   CurrentSurfacePen() const { return surfacePens.Top(); }
    virtual void                 PushSurfaceBrush(const CSurfaceBrush*);
    virtual const CSurfaceBrush* PopSurfaceBrush();
    virtual const CSurfaceBrush* CurrentSurfaceBrush() const { return surfaceBrushes.Top(); }

    // Lines leave out their last pixel.
    virtual CPoint DeviceMoveTo(int x, int y);
    CPoint         DeviceMoveTo(POINT point) { return DeviceMoveTo(point.x, point.y); }
    virtual bool   DeviceLineTo(int x, int y);
    bool           DeviceLineTo(POINT point) { return DeviceLineTo(point.x, point.y); }
    virtual bool   DeviceLine(int x1, int y1, int x2, int y2);
    bool           DeviceLine(CPoint from, CPoint to) { return DeviceLine(from.x, from.y, to.x, to.y); }
    bool           DeviceHLine(int y, int x1, int x2) { return DeviceLine(x1, y, x2, y); }
    bool           DeviceVLine(int x, int y1, int y2) { return DeviceLine(x, y1, x, y2); }

    virtual bool DeviceRectangle(const CRect&);
    bool         DeviceRectangle(int left, int top, int right, int bottom);
    bool         DeviceRectangle(const CRect&, int pixelsAround);
    bool         DeviceRectangle(CPoint centre, int pixels, bool inclusive);
    virtual bool DeviceInvertRect(const CRect&);
    virtual void DeviceDrawFocusRect(const CRect&);
    virtual void DeviceSmallEllipse(CPoint centre, int pixels); // a square without its corner pixels
    virtual bool DeviceEllipse(const CRect&);
    virtual bool DeviceArc(const CRect&, CPoint start, CPoint end);
    bool DeviceArc(int left, int top, int right, int bottom, int startX, int startY, int endX, int endY);
    virtual bool DeviceSetPixel(int x, int y, COLORREF);
    virtual bool DevicePatBlt(int x, int y, int width, int height, DWORD rop);

    virtual bool DevicePolyline(const T2DArrayPoint&);
    virtual bool DevicePolyPolyline(const T2DPolyPolygon&);
    virtual bool DevicePolygon(const T2DArrayPoint&);
    virtual bool DevicePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    bool         DevicePolyPolygon(const T2DPolyPolygon&);
    virtual void DeviceCurve(const T2DCurve&);
    virtual void DevicePolyCurve(const T2DPolyCurve&);
    void         DeviceOutline(const T2DPolyPolyCurve&);
    void         DeviceOutline(const T2DOutline&);

    // From logical coordinates to device pixels and back, in place. Mirrored rectangles stay mirrored.
    void LPtoDP(CPoint&) const;
    void LPtoDP(POINT*, int count) const;
    void LPtoDP(SIZE*) const;
    void LPtoDP(RECT*) const;
    void LPtoDP(CRect& rect) const { LPtoDP(&rect); }
    void DPtoLP(CPoint&) const;
    void DPtoLP(POINT*, int count) const;
    void DPtoLP(SIZE*) const;
    void DPtoLP(RECT*) const;
    void DPtoLP(CRect& rect) const { DPtoLP(&rect); }
    void LPtoMaxDP(RECT*) const; // every pixel that it can touch
    void LPtoMaxDP(CRect& rect) const { LPtoMaxDP(&rect); }

    // Moves logical points onto the centres of pixels
    virtual void DeviceAlign(CPoint&, const T2DLtGeneral& toDevice) const;
    void         DeviceAlign(CPoint&) const;
    void         DeviceAlign(CRect&) const;
    void         DeviceAlign(T2DArrayPoint&) const;
    void         DeviceAlign(T2DPolyPolygon& polygons) const { DeviceAlign(polygons.points); }

    // The logical square of so many pixels around a point; inclusive: right and bottom name its last pixels.
    CRect       MakeRect(CPoint centre, int pixels, bool inclusive) const;
    static void ConvertRectToPoints(const CRect&, CPoint corners[4]); // clockwise from the left top

protected:
    using Primitive = std::function<bool(CDC&)>;

    DeviceMarks();
    virtual ~DeviceMarks();

    virtual CDC*         GetMarkedDC() const   = 0; // may be null
    virtual T2DLtGeneral GetToDevice() const   = 0;
    virtual T2DLtGeneral GetFromDevice() const = 0;

    // On any other device context than the marked one, a primitive draws its alpha.
    virtual bool DrawOnDCs(const Primitive&);

private:
    void          DevicePolygons(const T2DPolyPolygon&, bool closed);
    T2DArrayPoint ToDevice(T2DArrayPoint) const;
    double        GetSurfaceFlatness() const;

    std::unique_ptr<const CSurfacePen>   defaultPen; // one pixel, black
    std::unique_ptr<const CSurfaceBrush> defaultBrush;
    AttributeStack<const CSurfacePen*>   surfacePens;
    AttributeStack<const CSurfaceBrush*> surfaceBrushes;
};

} // namespace TovixGDI
