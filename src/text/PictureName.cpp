#include "src/text/PictureName.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/geometry/Transform.h"
#include "platform/objects/FileName.h"
#include "src/text/Font.h"

#include <algorithm>

namespace TovixGDI {

CGDIFont MakePictureNameFont(int height) {
    CGDIFont font(u"Arial", -height);
    font.lfWeight         = FW_NORMAL;
    font.lfPitchAndFamily = 0x24; // an outline font without serifs
    return font;
}

CString GetShownPictureName(const CString& name) { return TCFileName(name).GetTitle(); }

static CString Describe(unsigned text, const CString& name) {
    return Format(LoadLocalisedString(text), GetShownPictureName(name));
}

CString DescribeMissingPicture(const CString& name) { return Describe(TextId::MissingPicture, name); }
CString DescribeReducedPicture(const CString& name) { return Describe(TextId::ReducedPicture, name); }
CString DescribeDamagedPicture(const CString& name) { return Describe(TextId::DamagedPicture, name); }
CString DescribeUndrawnPicture(const CString& name) { return Describe(TextId::UndrawnPicture, name); }

void DrawPictureName(CDC& dc, const CRect& box, const T2DLtGeneral& toDevice, const CString& name,
                     double pageDpi) {
    CRect area = toDevice.ApplyTo(box, false);
    area.NormalizeRect();

    // In a host's own units a page seems to be finer than any press, or coarser than a screen.
    constexpr double finestPress = 2400;
    const double     believed    = pageDpi <= finestPress ? pageDpi : 0;
    const int        height =
        std::max(dc.GetDeviceCaps(LOGPIXELSY) / 8,
                 ToInt(std::min<double>({believed, 1. * area.Width(), 1. * area.Height()}) / 8));
    if (area.Width() <= height || area.Height() <= height)
        return;
    area.DeflateRect(height / 2, height / 2);

    // At other angles the corner of the area lies outside the box.
    const bool     upright = toDevice.GetRotation().GetAngle().Get() % 9000 == 0;
    const unsigned format =
        DT_SINGLELINE | DT_NOPREFIX | DT_PATH_ELLIPSIS | (upright ? 0 : DT_CENTER | DT_VCENTER);

    CFont font;
    font.CreateFontIndirectW(MakePictureNameFont(height).GetFont());

    const int saved = dc.SaveDC();
    dc.SelectObject(&font);
    dc.SetTextColor(RGB(0, 0, 0));
    dc.SetBkColor(RGB(255, 255, 255));
    dc.SetBkMode(OPAQUE);
    dc.SetTextAlign(TA_LEFT | TA_TOP);
    dc.SetTextCharacterExtra(0);
    dc.DrawText(GetShownPictureName(name), area, format);
    dc.RestoreDC(saved);
}

} // namespace TovixGDI
