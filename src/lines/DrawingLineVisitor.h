#pragma once

#include "src/lines/LineBitmap.h"
#include "src/lines/ObjectsLineVisitor.h"

namespace TovixGDI {

// Fills texts as they arrive, and all else together, by winding, at each Flush: where dashes and line ends
// overlap, a translucent line is as light as elsewhere.
class CFillingLineVisitor : public CObjectsLineVisitor {
public:
    void VisitPolygon(T2DArrayPoint&&) override;
    void VisitOutline(const T2DOutline&) override;
    void VisitText(const T2DOutline&) override;
    void Flush() override;
    void BeginPaths() override { holdsPaths = ShowsOverlaps(); }
    void EndPaths() override;

protected:
    virtual int  SetFillMode(int mode)               = 0; // 1 even-odd, 2 winding; gives the former one
    virtual void FillPolygons(const T2DPolyPolygon&) = 0; // with the pen's fill and transparency
    virtual bool ShowsOverlaps() const { return false; }  // is it seen where the pen has painted twice?
    virtual void ClipTo(const T2DPolyPolygon*) {}         // even-odd; null: no longer

private:
    void FillByWinding(T2DPolyPolygon&); // and empties it

    T2DPolyPolygon polygons;
    T2DPolyPolygon held; // of the paths that are complete
    bool           holdsPaths = false;
};

// Draws a line through a renderer:
//     CDrawingLineVisitor visitor(renderer);
//     style.Generate(points, counts, closed, &visitor, flatness);
//     visitor.Flush();
class CDrawingLineVisitor : public CFillingLineVisitor {
public:
    explicit CDrawingLineVisitor(Kernel::CPtr<IDrawingLineRenderer> renderer)
        : renderer(std::move(renderer)) {}

    Kernel::CPtr<IDrawingLineRenderer>& GetRC() { return renderer; }

    void                 VisitObject(const T2DLtGeneral& placement, const CChain&, int index) override;
    void                 WarnOfUnfinishedLine() override;
    std::optional<CRect> GetVisibleArea() const override;
    T2DLtGeneral         GetRasterTransform() const override;
    bool                 ClipsToLimit() const override { return true; }
    void                 BeginPaths() override;
    void                 EndPaths() override;

private:
    int  SetFillMode(int mode) override;
    void FillPolygons(const T2DPolyPolygon&) override;
    bool ShowsOverlaps() const override { return renderer && renderer->ShowsOverlaps(); }
    void ClipTo(const T2DPolyPolygon* area) override { renderer ? renderer->ClipTo(area) : void(); }

    Kernel::CPtr<IDrawingLineRenderer> renderer; // null: nothing is drawn
    GatheredPaint                      paint;
};

} // namespace TovixGDI
