#pragma once

#include "src/render/RenderContext.h"

namespace TovixGDI {

// Keeps a device context, and gives it the device clip rectangle
class CDCDevice : public CDevice {
    TOVIX_CLASS(CDCDevice)
public:
    void SetDeviceClipRect(const CRect&) override;
};

// A render context for marks on a device context and for converting coordinates. Shapes, pictures and text
// are reported as mistakes.
class CDeviceRC : public CRenderContext {
public:
    explicit CDeviceRC(CDC*);

    T2DLtGeneral GetRasterTransform() const override;

protected:
    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>&) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoDrawBitmap(const CBitmap*, const CRect&, const CString&) override;
    void ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override;
};

} // namespace TovixGDI
