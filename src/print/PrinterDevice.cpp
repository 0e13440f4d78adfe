#include "src/print/PrinterDevice.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/gdi/Regions.h"
#include "platform/gdi/Shapes.h"
#include "platform/geometry/Scratch.h"
#include "platform/objects/File.h"
#include "platform/print/PostScriptSink.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/print/PassThrough.h"
#include "src/render/RenderContextStack.h"
#include "src/text/Text.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI {
namespace {

constexpr int widestFrame = 32767;

T2DPolyDblCurve MakeFigures(const T2DArrayPoint& points, const CArray<int>& counts, bool allClosed) {
    T2DPolyDblCurve shape;
    if (!TC_VERIFY(CountsFit(points, counts)))
        return shape;
    std::span<const CPoint> rest = points;
    for (const int count : counts) {
        if (count >= 2)
            shape.curves.push_back(
                TovixDC::MakeFigure(rest.first(count), allClosed || rest[0] == rest[count - 1]));
        rest = rest.subspan(count);
    }
    return shape;
}

// In the pixels of the bitmap
CRect GetCrop(CSize pixels, const CRect& rect, const T2DPolyPolygon* crop) {
    const CRect whole(CPoint(), pixels);
    if (!crop || crop->counts != CArray<int>{5} || crop->points.size() != 5 || !rect.Width() ||
        !rect.Height())
        return whole;
    const T2DArrayPoint& p = crop->points;
    if (p[0].x != p[3].x || p[1].x != p[2].x || p[0].y != p[1].y || p[2].y != p[3].y)
        return whole;
    const auto share = [](int all, double distance, int side) {
        return int(std::clamp<double>(all * distance / side, 0, all));
    };
    CRect cropped(share(pixels.cx, double(p[0].x) - rect.left, rect.Width()),
                  share(pixels.cy, double(p[0].y) - rect.top, rect.Height()),
                  share(pixels.cx, double(p[2].x) - rect.left, rect.Width()),
                  share(pixels.cy, double(p[2].y) - rect.top, rect.Height()));
    cropped.NormalizeRect();
    return cropped;
}

// A view between two rounded rectangles is no reason to stretch a font.
bool IsEven(const T2DLtScale& scale) { return std::abs(scale.GetX() - scale.GetY()) < 1e-3 * scale.GetX(); }

// Our pixels are the logical units of the device context, which an enhanced metafile's viewport scales.
TovixDC::Region MakeRegionOn(CDC& dc, const T2DPolyPolygon& area, T2DFill rule) {
    TovixDC::Region region = MakeRegion(area, {}, rule);
    region.path.Transform(dc.State().ToDevice());
    return region;
}

} // namespace

TOVIX_CLASS_IMPL(CPrinterDevice, CDevice::GetThisClass(), 0)
TOVIX_CLASS_IMPL(CPostscriptDevice, CDevice::GetThisClass(), 0)

bool PassFileThrough(CDC& dc, int escape, const CString& path, int64_t offset, int64_t length) {
    CFile         file(path, CFile::modeRead);
    const int64_t rest = int64_t(file.GetLength()) - offset;
    if (offset < 0 || rest < 0)
        return false;
    std::string text(length < 0 ? rest : std::min(length, rest), 0);
    file.Seek(offset, SEEK_SET);
    return file.Read(text.data(), text.size()) == text.size() && dc.PassThrough(escape, text);
}

CPrinterDevice& CPrinterDevice::operator=(const CDevice& other) {
    CDevice::operator=(other);
    if (const auto* printer = dynamic_cast<const CPrinterDevice*>(&other))
        own = printer->own;
    return *this;
}

void CPrinterDevice::SetColour(COLORREF colour, bool trapCandidate) {
    own.colour        = colour & 0xFFFFFF;
    own.trapCandidate = trapCandidate;
}

void CPrinterDevice::SetTrapping(bool on, double width, int spread, int textSpread, int minTextHeight,
                                 bool trapText) {
    own.trapping      = on;
    own.trapWidth     = width;
    own.spread        = spread;
    own.textSpread    = textSpread;
    own.minTextHeight = minTextHeight;
    own.trapText      = trapText;
}

// ---- The device context

void CPrinterDevice::GetDCInfo() { own.rasterCaps = GetDeviceCaps(RASTERCAPS); }
int  CPrinterDevice::CanStretchDIBit() const { return (own.rasterCaps & RC_STRETCHDIB) != 0; }
int  CPrinterDevice::GetDeviceCaps(int index) const {
     return GetDeviceDC() ? GetDeviceDC()->GetDeviceCaps(index) : 0;
}

CRect CPrinterDevice::GetMargins(double unitsPerInch) const {
    const auto inUnits = [&](int pixels, int resolution) {
        return Clamp<int>(std::trunc(pixels * unitsPerInch)) / std::max(GetDeviceCaps(resolution), 1);
    };
    const int left = GetDeviceCaps(PHYSICALOFFSETX), top = GetDeviceCaps(PHYSICALOFFSETY);
    return {inUnits(left, LOGPIXELSX), inUnits(top, LOGPIXELSY),
            inUnits(GetDeviceCaps(PHYSICALWIDTH) - GetDeviceCaps(HORZRES) - left, LOGPIXELSX),
            inUnits(GetDeviceCaps(PHYSICALHEIGHT) - GetDeviceCaps(VERTRES) - top, LOGPIXELSY)};
}

bool CPrinterDevice::IsPostscript() const {
    const int escape = POSTSCRIPT_PASSTHROUGH;
    return GetDeviceDC() && GetDeviceDC()->Escape(QUERYESCSUPPORT, sizeof escape, &escape) > 0;
}

float CPrinterDevice::GetMiterLimit() const {
    return TC_VERIFY(GetDeviceDC()) ? GetDeviceDC()->GetMiterLimit() : 0;
}

void CPrinterDevice::SetMiterLimit(const float& limit) {
    if (TC_VERIFY(GetDeviceDC()))
        GetDeviceDC()->SetMiterLimit(limit);
}

int CPrinterDevice::StartPage() { return GetDeviceDC() ? GetDeviceDC()->StartPage() : -1; }
int CPrinterDevice::EndPage() { return GetDeviceDC() ? GetDeviceDC()->EndPage() : -1; }
int CPrinterDevice::EndDoc() { return GetDeviceDC() ? GetDeviceDC()->EndDoc() : -1; }

// ---- PostScript

bool CPrinterDevice::SendRawBuffer(const char* data, int32_t length) {
    return length == 0 || (data && length > 0 && GetDeviceDC() &&
                           GetDeviceDC()->PassThrough(POSTSCRIPT_PASSTHROUGH, {data, size_t(length)}));
}

bool CPrinterDevice::SendString(std::u16string_view text) {
    const std::string bytes = ToCodePage(text, 0);
    return SendRawBuffer(bytes.data(), Clamp<int32_t>(int64_t(bytes.size())));
}

bool CPrinterDevice::SendFile(const CString& path, int32_t offset, int32_t length, bool postscript) {
    try {
        return GetDeviceDC() &&
               PassFileThrough(*GetDeviceDC(), postscript ? POSTSCRIPT_PASSTHROUGH : PASSTHROUGH, path,
                               offset, length);
    } catch (const CFileException&) {
        return false;
    }
}

bool CPrinterDevice::PrintFileDirect(const CString& path, bool postscript, int32_t offset, int32_t length) {
    const int escape = postscript ? POSTSCRIPT_PASSTHROUGH : PASSTHROUGH;
    return GetDeviceDC() && GetDeviceDC()->Escape(QUERYESCSUPPORT, sizeof escape, &escape) > 0 &&
           SendFile(path, offset, length, postscript);
}

// Where it cannot be read, the job's own set serves.
void CPrinterDevice::PsFileHeader() {
    if (IsPostscript() && !own.procedureSet.empty() && SendFile(own.procedureSet, 0, -1, true))
        SendString(u"\n");
}

void CPrinterDevice::SendTrap(bool on, int spread) {
    SendString(on ? Format(u"tovixdict begin\n/pptrp true def\n/ppsprd %d def\nend\n", spread)
                  : u"tovixdict begin\n/pptrp false def\nend\n");
}

void CPrinterDevice::TrapGraphic(bool on, const T2DArrayPoint*) {
    if (own.trapCandidate && own.trapping && std::exchange(own.trapIsOn, on) != on)
        SendTrap(on, own.spread);
}

// ---- Clips

void CPrinterDevice::SetFrameClipRegion(const CRect& rect) {
    CDC* const dc = GetDeviceDC();
    if (!dc)
        return;
    if (std::max(rect.Width(), rect.Height()) > widestFrame || rect.Width() == -1 || rect.Height() == -1) {
        dc->SelectClipRgn(nullptr);
    } else {
        const TovixDC::Region region = MakeRegionOn(*dc, rect, T2DFill::EvenOdd);
        dc->SelectClipRgn(&region);
    }
}

void CPrinterDevice::SetClipArea(T2DPolyPolygon* area, T2DFill rule) {
    if (!area || area->counts.empty() || !GetDeviceDC())
        return;
    const TovixDC::Region region = MakeRegionOn(*GetDeviceDC(), *area, rule);
    GetDeviceDC()->SaveDC();
    ++own.savedClips;
    GetDeviceDC()->SelectClipRgn(&region, RGN_AND);
}

void CPrinterDevice::ReSetClipArea() {
    if (own.savedClips > 0 && GetDeviceDC()) {
        GetDeviceDC()->RestoreDC(-1);
        --own.savedClips;
    }
}

// ---- Drawing

void CPrinterDevice::Polygon(const T2DArrayPoint& points, int fillMode) {
    CPrinterDevice::PolyPolygon(points, *SingleCount(points), fillMode);
}

bool CPrinterDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    PolyPolygon(points, counts, WINDING);
    return GetDeviceDC() && !GetDeviceDC()->Failed();
}

void CPrinterDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts, int fillMode) {
    CDC* const dc = GetDeviceDC();
    if (!TC_VERIFY(dc))
        return;
    const T2DPolyDblCurve shape = MakeFigures(points, counts, true);
    const auto            brush = std::exchange(dc->State().brush, CBrush(own.colour).data);
    const int             mode  = dc->SetPolyFillMode(fillMode);
    TrapGraphic(true, &points);
    dc->Draw(shape, true, false);
    TrapGraphic(false, &points);
    dc->SetPolyFillMode(mode);
    dc->State().brush = brush;
}

void CPrinterDevice::_PolyLine(CPen* pen, const T2DArrayPoint& points) {
    CPrinterDevice::PolyPolyLine(pen, points, *SingleCount(points));
}

void CPrinterDevice::PolyPolyLine(CPen* pen, const T2DArrayPoint& points, const CArray<int>& counts) {
    if (TC_VERIFY(pen))
        Stroke(*pen, MakeFigures(points, counts, false));
}

void CPrinterDevice::Stroke(const CPen& pen, const T2DPolyDblCurve& lines) {
    CDC* const dc = GetDeviceDC();
    if (!TC_VERIFY(dc && pen.data))
        return;
    const auto previous = std::exchange(dc->State().pen, pen.data);
    dc->Draw(lines, false, true);
    dc->State().pen = previous;
}

void CPrinterDevice::DrawBitmap(const CBitmap* bitmap, const CRect& rect) {
    if (!bitmap || rect.IsRectEmpty())
        return;
    TC_VERIFY(GetDeviceCaps(RASTERCAPS) & RC_BITMAP64);
    if (!own.opi)
        bitmap->StretchToDevice(GetDeviceDC(), rect.left, rect.top, rect.Width(), rect.Height(), 0, 0,
                                bitmap->Width(), bitmap->Height(),
                                own.dibs24 ? CLtBitmap::PaintWithoutAlpha : 0);
}

int CPrinterDevice::OPIBitmap(const CBitmap* bitmap, const CRect& rect, const CString& fileName,
                              const T2DPolyPolygon* placement, const T2DPolyPolygon* crop) {
    const CString name = TovixDC::WithoutControls(fileName);
    if (!own.opi || !bitmap || name.empty() || !placement || placement->points.size() < 4 || !IsPostscript())
        return 0;

    const CRect cropped = GetCrop(bitmap->Size(), rect, crop);
    CString     text    = u"/OPI_Save save def\n%ALDImageFileName: " + name + u"\n";
    text += Format(u"%%ALDImageDimensions: %d %d\n", bitmap->Width(), bitmap->Height());
    text += Format(u"%%ALDImageCropRect: %d %d %d %d\n", cropped.left, cropped.top, cropped.right,
                   cropped.bottom);
    text += u"%ALDImagePosition:";
    for (const int corner : {3, 0, 1, 2}) {
        const CPoint at = placement->points[corner];
        text += Format(u" %lf %lf", at.x * 72.0 / GetDeviceCaps(LOGPIXELSX),
                       (double(GetDeviceCaps(VERTRES)) - at.y) * 72 / GetDeviceCaps(LOGPIXELSY));
    }
    return SendString(text + u"\n%%BeginObject: image\n%%EndObject\nOPI_Save restore\n");
}

bool CPrinterDevice::CanSetType(const CGDIFont& font, const T2DLtGeneral& toDevice) {
    if (font.lfHeight == 0)
        return false;
    if (font.lfEscapement % 3600 == 0 && !toDevice.IsRotateOrShear() && toDevice.m11 > 0 && toDevice.m22 > 0)
        return true;
    const T2DLtGeneral::Polar parts  = toDevice.PolarDecompose();
    const double              tenths = parts.turn.GetRadians() / std::numbers::pi * 1800;
    return parts.flip.IsIdentity() && IsEven(parts.scale) && std::abs(tenths - std::rint(tenths)) < 0.05;
}

void CPrinterDevice::ProcessTextOut(CPoint origin, const CString& characters, const CWordArray* glyphs,
                                    const CDWordArray* advances, const CRect& bounds, bool ansi) {
    CDC* const dc = GetDeviceDC();
    if (!TC_VERIFY(dc && GetFont()))
        return;
    const T2DLtGeneral& toDevice = GetCurrentTransform();

    const T2DLtScale scale = toDevice.GetScale();
    CText            text(dc, IsEven(scale) ? T2DLtScale(scale.GetX()) + toDevice.GetRotation() : toDevice);
    text.SetPosAttribute(toDevice.ApplyTo(origin));
    text.SetTextClippingAttributes(toDevice.GetInverse().ApplyTo(GetDeviceClipRect(), false), bounds, origin);
    text.SetFontAttributes(own.font, GetFont(), GetTextQuality());
    text.SetTextAttributes(characters, glyphs, advances);
    text.SetDrawAsAnsi(own.needAnsiText || ansi);

    const COLORREF ink = dc->SetTextColor(own.colour), paper = dc->SetBkColor(0xFFFFFF);
    DrawTextW(text);
    dc->SetTextColor(ink);
    dc->SetBkColor(paper);
}

void CPrinterDevice::DrawTextW(CText& text) {
    const bool trapped = own.trapText && own.trapCandidate && own.trapping &&
                         std::abs(int64_t(text.GetLogFont()->lfHeight)) >= own.minTextHeight;

    // Only shapes can be spread, so those of the glyphs go beneath it.
    if (CDC* const dc = GetDeviceDC(); dc && trapped) {
        const auto brush = std::exchange(dc->State().brush, CBrush(own.colour).data);
        const int  mode  = dc->SetPolyFillMode(WINDING);
        SendTrap(true, own.textSpread);
        dc->BeginPath();
        text.DrawWithOptionalClipping(0, nullptr);
        dc->EndPath();
        dc->FillPath();
        SendTrap(false, 0);
        dc->SetPolyFillMode(mode);
        dc->State().brush = brush;
    }
    text.DrawWithOptionalClipping(0, nullptr);
}

} // namespace TovixGDI
