#pragma once

#include "src/screen/ScreenRC.h"

namespace TovixGDI {

class CLineStyleStroke;

// Shows a page as thin outlines on the attached device context, at first that of its own buffer. Pictures are
// crossed boxes. Brush strokes, pressure lines and offset lines show the pieces that they are built of.
class CWireFrameRC : public CScreenRC {
public:
    explicit CWireFrameRC(RC_ColourOrder order = RC_ColourOrder::Bgr) : CScreenRC(order, 1) {}

    CDC* AttachDeviceDC(CDC*) override; // selects the black pen and no brush into it

    bool IsWireFrame() const override { return true; }
    bool NeedVectorText(const CString&, const CWordArray*) const override { return true; }

protected:
    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) override {
        DoPolyPolygon(points, counts);
    }

    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override;
    void DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*) override;
    void DoDrawBitmapInPath(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint&,
                            const CArray<int>*) override {
        DoDrawBitmap(&bitmap, rect, {});
    }

    void ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override;
    bool WantsFlatText() const override { return false; }

    virtual void OutputStrokeWireFrame(const T2DPolyCurve&, const CLineStyleStroke*);
    virtual void OutputPressureWireFrame(const T2DPolyCurve&, const CLineStyle*);
    virtual bool DrawOffsetDebugInfo(const T2DArrayPoint&, const CArray<int>& counts); // false: no offset

private:
    const CLineStyle* GetOutlineStyle() const; // of the pen, or else of the edge
    double            GetPixelSize() const;
    bool              DrawBent(T2DPolyPolygon path); // false: nothing bends the page here
    void              DrawPiece(const Texture::CPolygon&, bool inPixels);
};

} // namespace TovixGDI
