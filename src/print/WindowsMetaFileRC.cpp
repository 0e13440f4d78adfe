#include "src/print/WindowsMetaFileRC.h"

#include "platform/gdi/DeviceContext.h"
#include "src/text/Font.h"

#include <algorithm>

namespace TovixGDI {

bool CWindowsMetaFileRC::InitOnDC(CDC* dc, const CRect& deviceRect, int dpi, int rasterDpi,
                                  const CRect& frame) {
    const CRect window(CPoint(), deviceRect.Size());
    if (!dc || !Create(window))
        return false;
    constexpr int toBoxes = 1;
    deviceDpi             = dpi;
    clipsShapes           = dc->GetDeviceCaps(CLIPCAPS) > toBoxes;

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

// The resolution is whole, so the sides follow from it: else a page of several metres changes its size.
void CWindowsMetaFileRC::CalculateDevRect(CRect* deviceRect, int* deviceDpi, const CRect& rect, int dpi) {
    constexpr int longest    = 16000;
    const int     longer     = std::max({rect.Width(), rect.Height(), longest});
    const int     reduced    = int(int64_t(dpi) * longest / longer);
    const auto [part, whole] = reduced > 0 ? std::pair(reduced, dpi) : std::pair(longest, longer);
    if (deviceRect)
        *deviceRect = CRect(0, 0, MulDiv(rect.Width(), part, whole), MulDiv(rect.Height(), part, whole));
    if (deviceDpi)
        *deviceDpi = reduced;
}

// A pixel of its pictures
double CWindowsMetaFileRC::GetThinnestLine() const { return std::max(1 / GetRasterScale().GetX(), 1.); }

// Office suites jumble turned text when some of its letters come from a second font.
bool CWindowsMetaFileRC::NeedVectorText(const CString& text, const CWordArray* glyphs) const {
    const T2DLtGeneral& toDevice = GetCurrentTransform();
    const bool          turned =
        CurrentFont()->lfEscapement % 3600 != 0 || toDevice.IsRotateOrShear() || toDevice.m11 < 0;
    return (glyphs && !glyphs->empty()) || turned || CPrinterRC::NeedVectorText(text, glyphs);
}

} // namespace TovixGDI
