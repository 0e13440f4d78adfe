#include "src/render/DeviceRC.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CDCDevice, CDevice::GetThisClass(), 0)

void CDCDevice::SetDeviceClipRect(const CRect& rect) {
    CDevice::SetDeviceClipRect(rect);
    if (!TC_VERIFY(GetDeviceDC()))
        return;
    const TovixDC::Region region = MakeRegion(T2DPolyPolygon(rect));
    GetDeviceDC()->SelectClipRgn(&region);
}

CDeviceRC::CDeviceRC(CDC* dc) : CRenderContext(RC_ColourOrder::Bgr) {
    Create(std::make_unique<CDCDevice>());
    AttachDeviceDC(dc);
    Init();
}

T2DLtGeneral CDeviceRC::GetRasterTransform() const {
    TC_VERIFY(!"only marks are drawn here");
    return {};
}

void CDeviceRC::DoCurve(const T2DCurve&) { TC_VERIFY(!"only marks are drawn here"); }
void CDeviceRC::DoPolyCurve(const T2DPolyCurve&) { TC_VERIFY(!"only marks are drawn here"); }
void CDeviceRC::DoPolygon(const T2DArrayPoint&) { TC_VERIFY(!"only marks are drawn here"); }
void CDeviceRC::DoPolyPolygon(const T2DArrayPoint&, const CArray<int>&) {
    TC_VERIFY(!"only marks are drawn here");
}
void CDeviceRC::DoPolyLine(const T2DArrayPoint&) { TC_VERIFY(!"only marks are drawn here"); }
void CDeviceRC::DoDrawBitmap(const CBitmap*, const CRect&, const CString&) {
    TC_VERIFY(!"only marks are drawn here");
}

void CDeviceRC::ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                               bool) {
    TC_VERIFY(!"only marks are drawn here");
}

} // namespace TovixGDI
