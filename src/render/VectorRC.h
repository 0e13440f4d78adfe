#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Pen.h"
#include "src/render/RenderContext.h"

namespace TovixGDI {

class CFillBitmap;
class CVectorRC;

// Hands the polygons that it is given to its render context.
class CVectorDevice : public CDevice {
public:
    explicit CVectorDevice(CVectorRC* owner) : owner(owner) {}

    bool PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) override {
        return PolyPolygon(points, &counts);
    }
    virtual bool PolyPolygon(const T2DArrayPoint&, const CArray<int>* counts); // null: one polygon

private:
    CVectorRC* owner;
};

// Turns a drawing into curves that can be edited: bent, clipped, and in device space. Text becomes outlines,
// a picture a rectangle with a picture fill. What had to be flattened on the way is fitted with cubics again.
// A clip area that is not closed does not clip, and a shape that is cut has its pen along the cut as well. A
// soft edge becomes a hard one: a shadow that is made with it is a plain slab.
// Curves have whole coordinates: a page in pixels needs a view transform to finer units, or its letters lose
// their strokes.
class CVectorRC : public CRenderContext {
public:
    // In device space too; either may be null.
    struct PolyCurveAtt {
        Kernel::CPtr<CGDIPen>   pen;
        Kernel::CPtr<CGDIBrush> brush;
    };
    using PolyCurveAtts = CArray<std::unique_ptr<PolyCurveAtt>>;

    // Under a mesh lines are recorded as the areas that they cover or, without generateStrokes, not at all.
    explicit CVectorRC(bool generateStrokes = true);

    // In drawing order; a poly-curve and its attributes have the same index.
    virtual const T2DPolyPolyCurve& GetPolyPolyCurve() const { return geometry; }
    virtual const PolyCurveAtts&    GetPolyCurveAtts() const { return attributes; }

    void Reset() override; // forgets both

    // How far, in device units, the curves of poly-polygons and of clipped polygons may stray. At first 800.
    // Curves that are cut stray less.
    virtual void SetSmoothingFactor(int tolerance) { smoothingFactor = tolerance; }

    // Without counts there is one polygon.
    using CRenderContext::PolyPolygon;
    virtual void PolyPolygon(const T2DArrayPoint&, const CArray<int>* counts);
    virtual void GenerateStrokedLine(const T2DArrayPoint&, const CArray<int>* counts);

    // The halves of a record: whoever adds one adds the other. The points are in device space already.
    void         Add(const T2DArrayPoint&, const CArray<int>* counts, bool fit);
    virtual void StoreAttributes(const CGDIPen*, const CGDIBrush*);
    virtual void StoreCurrentAttributes() { StoreAttributes(CurrentPen(), CurrentBrush()); }

    virtual bool                      IsValidBrushOrPen() const { return IsValidBrush() || IsValidPen(); }
    virtual Kernel::CPtr<CFillBitmap> CreateFillBitmap(const CBitmap*) const;

    bool         IsVector() const override { return true; }
    bool         AllowSubsampled() const override { return false; }
    bool         RectVisible(const CRect&) const override { return true; }
    bool         NeedVectorText(const CString&, const CWordArray*) const override { return true; }
    bool         IsCoarse(const CRect& box) const override { return HasFewUnits(box, 1000); }
    double       GetDeviceCurveFlatness() const override { return flatness; }
    double       GetExpandCurveFlatness() const override { return fineFlatness; } // to be cut or bent
    RC_PicMode   SetPicMode(RC_PicMode) override; // metafiles are never played whole
    T2DLtGeneral GetRasterTransform() const override;

    void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;

    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                int options) override;

    // Marks are no part of a drawing.
    using CRenderContext::SurfaceLine;
    bool SurfaceRectangle(const CRect&) override { return true; }
    bool SurfaceLine(int, int, int, int) override { return true; }
    bool SurfacePolyPolyline(const T2DPolyPolygon&) override { return true; }
    bool SurfaceSetPixel(int, int, COLORREF) override { return true; }

protected:
    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;

    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override;
    void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) override;

    void   ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                          bool) override;
    double GetWarpAccuracy() const override { return 10; }

private:
    friend class CVectorDevice;

    static constexpr double flatness = 250, fineFlatness = 25;

    void Append(T2DPolyCurve); // with the current attributes
    void AppendBent(T2DPolyPolygon, bool closed, const CGDIPen*, const CGDIBrush*);
    void AppendDevicePolygon(const T2DPolyPolygon&);

    void RecordPolygons(T2DPolyPolygon, bool closed, bool fit);
    void FillUnderMesh(const T2DPolyPolygon&);

    const T2DPolyPolygon* GetClosedClipArea() const;
    bool                  IsCut(CRect inWorld) const;
    bool                  ClipAndMap(T2DPolyPolygon&, bool closed) const; // true: there is a clip area

    Kernel::CPtr<CGDIBrush> MakePictureBrush(const CBitmap&, const CRect&) const; // null: no fill was made

    T2DPolyPolyCurve geometry;
    PolyCurveAtts    attributes;
    bool             generateStrokes;
    int              smoothingFactor = 800;
    double           paintScale      = 0; // pixels to a device unit while a fill is bent as a picture; else 0
};

} // namespace TovixGDI
