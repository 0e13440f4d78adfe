#include "src/print/WindowsMetaFileRC.h"

#include "platform/gdi/DeviceContext.h"

#include <algorithm>

namespace TovixGDI {

bool CWindowsMetaFileRC::InitOnDC(CDC* dc, const CRect& deviceRect, int dpi, int rasterDpi,
                                  const CRect& frame) {
    const CRect window(CPoint(), deviceRect.Size());
    if (!dc || !Create(window))
        return false;
    deviceDpi = dpi;

    dc->m_bPrinting = true;
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowOrg(window.TopLeft());
    dc->SetWindowExt(window.Size());

    SetMapMode(true);
    SetViewTransform(T2DLtGeneral(window, frame));
    SetTransparentOptions(rasterDpi, true, true, ImageWhole);
    SetDrawMode(RC_DrawMode(1));
    AttachDeviceDC(dc);
    GetDCInfo();
    Init();
    return true;
}

void CWindowsMetaFileRC::CalculateDevRect(CRect* deviceRect, int* deviceDpi, const CRect& rect, int dpi) {
    constexpr int longest = 16000;
    const int     longer  = std::max({rect.Width(), rect.Height(), longest});
    if (deviceRect)
        *deviceRect =
            CRect(0, 0, MulDiv(rect.Width(), longest, longer), MulDiv(rect.Height(), longest, longer));
    if (deviceDpi)
        *deviceDpi = MulDiv(dpi, longest, longer);
}

bool CWindowsMetaFileRC::NeedVectorText(const CString& text, const CWordArray* glyphs) const {
    return (glyphs && !glyphs->empty()) || CPrinterRC::NeedVectorText(text, glyphs);
}

RC_PicMode CWindowsMetaFileRC::SetPicMode(RC_PicMode wanted) {
    return CPrinterRC::SetPicMode(wanted == RC_PicMode::Whole && !unicodeText ? RC_PicMode::Records : wanted);
}

} // namespace TovixGDI
