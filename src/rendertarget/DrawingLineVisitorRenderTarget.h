#pragma once

#include "src/attributes/Brush.h"
#include "src/lines/DrawingLineVisitor.h"

namespace TovixGDI {

class IRenderTarget;

// Draws a line on any render target, but for the objects of chains. The target and the pen are borrowed.
class CDrawingLineVisitorRenderTarget : public CFillingLineVisitor {
public:
    CDrawingLineVisitorRenderTarget(IRenderTarget* target, const CGDIPen* pen) : target(target), pen(pen) {}

    IRenderTarget* GetRenderTarget() const { return target; }

    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}
    bool ClipsToLimit() const override { return true; }

private:
    int  SetFillMode(int mode) override;
    void FillPolygons(const T2DPolyPolygon&) override;
    bool ShowsOverlaps() const override;
    void ClipTo(const T2DPolyPolygon*) override;

    IRenderTarget* target; // null: nothing is drawn
    const CGDIPen* pen;
};

CGDIBrush GetBrushOf(const CGDIPen*); // its fill and transparency; null: black

int ExchangeFillMode(IRenderTarget&, int mode); // 1 is even-odd, all else winding; answers the former

} // namespace TovixGDI
