// The pass that prints: the PostScript around a placed EPS

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "src/print/DrawModeSep.h"
#include "src/print/PrinterRCMode.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// GetEpsClip cuts the frame with this and clamps the points of the clip area to it: 600000 is
// written as 500000.
constexpr CRect anyPaper(-500'000, -500'000, 500'000, 500'000); // pixels that every interpreter can name

// A file may leave operands and dictionaries behind, and "restore" would end the job. "grestoreall" goes back
// to the last "save".
constexpr const char16_t* noteDepths = u"0 setgray newpath\nuserdict /tovixdicts countdictstack put count "
                                       u"userdict exch /tovixoperands exch put\nsave pop\n";
// The 1 added takes tovixdict off too, which is then begun anew. With 5 noted and 7 found, three
// are ended and one begun, giving 5. With 4 found, none is ended and the begin gives 5 again.
constexpr const char16_t* cutBack =
    u"\ncount userdict /tovixoperands get sub dup 0 gt {{pop} repeat} {pop} ifelse\n"
    u"countdictstack userdict /tovixdicts get sub 1 add dup 0 gt {{end} repeat} {pop} ifelse tovixdict "
    u"begin\n";

// Whatever it holds, a name is only a name.
CString ToPostScript(const CString& name) {
    // Hex digits of the UTF-8 bytes keep brackets or spaces in a name from ending it. The cast to
    // BYTE keeps bytes above 127 from printing as negative numbers.
    CString text = u"<";
    for (const char byte : ToUtf8(name))
        text += Format(u"%02X", int(BYTE(byte)));
    return text + u"> cvn";
}

// Which ink a placed EPS is to show on this plate, and those that have others
CString DescribePlate(const CDrawMode* mode) {
    if (const auto* const spot = dynamic_cast<const CDrawModeSepSpot*>(mode))
        return u"/ppplate " + ToPostScript(spot->GetColour()->GetName()) + u" def\n";
    const auto* const process = dynamic_cast<const CDrawModeSepCMYK*>(mode);
    if (!process)
        return {};
    // The interpreter picks the name by ppink, which must be 0 to 3: 1 gives Magenta. Each key in
    // ppspots needs its 0, as a dictionary is built from pairs.
    CString text = u"/ppplate [/Cyan /Magenta /Yellow /Black] ppink get def\n"
                   u"/ppspots << /None 0 /Cyan 0 /Magenta 0 /Yellow 0 /Black 0";
    for (const auto& colour : process->GetExcludedColours())
        text += u" " + ToPostScript(colour->GetName()) + u" 0";
    return text + u" >> def\n";
}

} // namespace

CString CPrinterRCModeDraw::GetEpsColours() const {
    const CString white = u"/ppca true def\n/pptr 1 def\n/pptg 1 def\n/pptb 1 def\n/pptint 100 def\n";

    const int              shade = context.CurrentShade();
    // Shade counts away from full ink: 30 gives a tint of 70, and 100 or more gives 0.
    const CString          tint  = shade > 0 ? Format(u"/pptint %d def\n", 100 - std::min(shade, 100)) : u"";
    const CDrawMode* const mode  = context.CurrentDrawMode();
    if (const CColour* const recolour = context.CurrentReColour()) {
        if (mode && !mode->CanDrawColour(*recolour) && shade == 0)
            return white;
        const DWORD rgb = mode ? mode->Process(*recolour, nullptr) : recolour->GetRGB();
        return tint +
               Format(u"/ppcr true def\n/pptr %d 255 div def\n/pptg %d 255 div def\n/pptb %d 255 div def\n",
                      RedOf(rgb), GreenOf(rgb), BlueOf(rgb));
    }
    // The tint must follow the white definitions, whose pptint of 100 would otherwise replace it.
    if (const auto* const spot = dynamic_cast<const CDrawModeSepSpot*>(mode))
        return (spot->IsBlackSpot() ? u"/ppcr true def\n/pptr 0 def\n/pptg 0 def\n/pptb 0 def\n"
                                    : white + DescribePlate(mode)) +
               tint;
    return tint + DescribePlate(mode);
}

// All coordinates here are device pixels, so BeginEps must send this before it changes to points.
CString CPrinterRCModeDraw::GetEpsClip() const {
    CRect frame = context.GetFrameClipRect();
    if (!TC_VERIFY(!frame.IsRectEmpty()))
        return {};
    frame.IntersectRect(frame, anyPaper);
    CString text = Format(
        u"newpath\n%d %d moveto\n%d %d lineto\n%d %d lineto\n%d %d lineto\nclosepath clip newpath\n",
        frame.left, frame.top, frame.left, frame.bottom, frame.right, frame.bottom, frame.right, frame.top);

    if (!GetClip() || GetClip()->IsEmpty())
        return text;
    T2DPolyPolygon area = *GetClip();
    area.Transform(GetClipToWorld() + context.GetViewTransform());
    area.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (const CPoint& point : ring)
            text += Format(&point == ring.data() ? u"%d %d moveto\n" : u"%d %d lineto\n",
                           std::clamp(point.x, anyPaper.left, anyPaper.right),
                           std::clamp(point.y, anyPaper.top, anyPaper.bottom));
        // Rings lie one after another in points, so the one that ends where points ends is the
        // last.
        text += u" closepath";
        text += ring.data() + ring.size() == area.points.data() + area.points.size() ? u"" : u"\n";
    });
    // In PostScript a clip cuts the one already set, so only what lies in both frame and area
    // shows.
    return text + (GetClipRule() == T2DFill::Winding ? u" clip newpath\n" : u" eoclip newpath\n");
}

// Must be paired with EndEps. Only the size of placement is used, its position coming from the
// transform, and box needs a width and height because both divide.
void CPrinterRCModeDraw::BeginEps(const CRect& placement, const CRect& box) {
    CPrinterDevice& device = GetDevice();
    CString         text =
        u"\n/TOVIXSAVE save def\n/showpage {} def /copypage {} def\ntovixdict begin\n/ppdc true def\n" +
        GetEpsColours() + GetEpsClip();

    // From here on in points, y up from the bottom of the printable area
    const int lines = device.GetDeviceCaps(VERTRES);
    const int dpiX = device.GetDeviceCaps(LOGPIXELSX), dpiY = device.GetDeviceCaps(LOGPIXELSY);
    // At 600 dpi with 6600 lines, point 72, 72 lands on pixel 600, 6000.
    text += Format(u"%d %d translate\n%d 72 div %d 72 div scale\n", 0, lines, dpiX, -dpiY);

    // Pixel row 6000 becomes -600 and then -72, which is why m23 is negated below.
    const T2DLtGeneral toPoints =
        context.GetCurrentTransform() + T2DLtTranslate(0, -lines) + T2DLtScale(72.0 / dpiX, 72.0 / dpiY);
    const T2DLtScale scale = toPoints.GetScale(), flip = toPoints.GetFlip();
    // The last operator acts first on the file's coordinates: the box corner goes to the origin,
    // then come size, rotation and place.
    text += Format(u"%lf %lf translate\n%lf rotate\n%lf %lf scale\n%d %d translate\n", toPoints.m13,
                   -toPoints.m23, toPoints.GetRotation().GetAngle().Get() * 0.01,
                   flip.GetX() * scale.GetX() * placement.Width() / box.Width(),
                   flip.GetY() * scale.GetY() * placement.Height() / box.Height(), -int64_t(box.left),
                   -int64_t(box.bottom));
    device.SendString(text + noteDepths);
}

// The stacks are cut back first, so that the definitions land in tovixdict and the end takes off
// that dictionary. The restore also brings back showpage.
void CPrinterRCModeDraw::EndEps() {
    GetDevice().SendString(CString(cutBack) +
                           u"/ppca false def\n/ppcr false def\n/pptint 100 def\n/ppplate null def\n"
                           u"/ppdc false def\nend %Tovixdict\n\nTOVIXSAVE restore\n");
}

} // namespace TovixGDI
