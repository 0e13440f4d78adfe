// The printer's render context: the job, the passes, and the host's calls on their way to them

#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/common/Registry.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Job.h"
#include "platform/geometry/Scratch.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/devices/BitmapRC.h"
#include "src/eps/EpsStructure.h"
#include "src/lines/OutlineGenerator.h"
#include "src/print/DrawModeSep.h"
#include "src/print/PassThrough.h"
#include "src/print/PrinterRCMode.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/text/TextLayout.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int usualRasterDpi = 150, usualThreshold = 250;
constexpr int yesOrNoWithWarning = 0x34;

TovixDC::Caps GetCapsOf(const CDC& dc) {
    const auto pair = [&](int x, int y) { return CSize(dc.GetDeviceCaps(x), dc.GetDeviceCaps(y)); };
    return {.pixels      = pair(HORZRES, VERTRES),
            .millimetres = pair(HORZSIZE, VERTSIZE),
            .dpi         = pair(LOGPIXELSX, LOGPIXELSY),
            .paper       = pair(PHYSICALWIDTH, PHYSICALHEIGHT),
            .offset      = CPoint() + pair(PHYSICALOFFSETX, PHYSICALOFFSETY),
            .printer     = dc.m_bPrinting};
}

// Stands for the printer while a page is measured: it answers the same, and only notes that something came.
struct MeasuringSink : TovixDC::JobSink {
    MeasuringSink(bool takesRaw, bool& drawnOn) : takesRaw(takesRaw), drawnOn(drawnOn) {}

    bool Shape(const TovixDC::State&, const T2DPolyDblCurve&, bool, bool) override { return drawnOn = true; }
    bool Text(const TovixDC::State&, const TovixDC::TextRun&) override { return drawnOn = true; }
    bool Picture(const TovixDC::State&, const TovixDC::Image&) override { return drawnOn = true; }
    bool StartDoc(const DOCINFOW&) override { return true; }
    bool StartPage() override { return true; }
    bool EndPage() override { return true; }
    bool EndDoc() override { return true; }
    void AbortDoc() override {}
    bool TakesRaw() const override { return takesRaw; }
    bool Raw(std::span<const BYTE>) override { return drawnOn = true; }

    const bool takesRaw;
    bool&      drawnOn;
};

// From the logical origin, and where the host says that it is
CRect GetExtent(const CRect& placement) {
    CRect own(CPoint(), placement.Size()), given = placement;
    own.NormalizeRect();
    given.NormalizeRect();
    own.UnionRect(own, given);
    return own;
}

} // namespace

CPrinterRC::CPrinterRC() : CRenderContext(RC_ColourOrder::Bgr), page(std::make_unique<PrintedPage>()) {
    CRenderContext::SetRasterDpi(usualRasterDpi);
}

CPrinterRC::~CPrinterRC() = default;

bool CPrinterRC::Create(const CRect& devicePixels) {
    if (!CRenderContext::Create(std::make_unique<CPrinterDevice>()))
        return false;
    SetDeviceClipRect(devicePixels);
    Init();
    Set24BitDibs(true);
    return true;
}

void CPrinterRC::Init() {
    SetRCMode(ModeDraw);
    *page = {};
    CRenderContext::Init();
    threshold = TCAppRegistry::Instance().GetRegistry(0).GetInt(
        "Preferences", "Print AutoRasterise Threshold", usualThreshold);
}

const CPrinterDevice* CPrinterRC::GetPrinterDevice() const {
    return dynamic_cast<const CPrinterDevice*>(GetDevice());
}
CPrinterDevice* CPrinterRC::GetPrinterDevice() { return dynamic_cast<CPrinterDevice*>(GetDevice()); }
CPrinterDevice* CPrinterRC::GetNonConstPrinterDevice() const {
    return const_cast<CPrinterDevice*>(GetPrinterDevice());
}

// ---- Options

void CPrinterRC::SetTransparentOptions(int dpi, bool single, bool polygon, ImageOption image) {
    SetRasterDpi(dpi);
    singleStrip = single;
    polygonClip = polygon;
    imageOption = image;
}

void CPrinterRC::Set24BitDibs(bool on) {
    dibs24 = on;
    if (CPrinterDevice* const device = GetPrinterDevice(); TC_VERIFY(device))
        device->Set24BitDibs(on);
}

void CPrinterRC::SetUseOPI(bool on) {
    if (CPrinterDevice* const device = GetPrinterDevice(); TC_VERIFY(device))
        device->SetUseOPI(on);
}

void CPrinterRC::SetPostscriptFile(const CString& path) {
    if (CPrinterDevice* const device = GetPrinterDevice(); TC_VERIFY(device))
        device->SetPostscriptFile(path);
}

void CPrinterRC::SetTrapping(bool on, double width, int spread, int textSpread, int minTextHeight,
                             bool trapText) {
    if (CPrinterDevice* const device = GetPrinterDevice(); TC_VERIFY(device))
        device->SetTrapping(on, width, spread, textSpread, minTextHeight, trapText);
}

int CPrinterRC::GetDeviceDpi() const { return GetDeviceDC() ? GetDeviceDC()->GetDeviceCaps(LOGPIXELSX) : 0; }

T2DLtScale CPrinterRC::GetSquareScale() const {
    const CDC* const dc = GetDeviceDC();
    const int across = dc ? dc->GetDeviceCaps(LOGPIXELSX) : 0, down = dc ? dc->GetDeviceCaps(LOGPIXELSY) : 0;
    return T2DLtScale(1, across > 0 && down > 0 ? double(across) / down : 1);
}

T2DLtScale CPrinterRC::GetRasterScale() const {
    const int    dpi   = GetDeviceDpi();
    const double scale = dpi > GetRasterDpi() && HasRasterDpi() ? double(GetRasterDpi()) / dpi : 1;
    return T2DLtScale(scale, scale * GetSquareScale().GetY());
}

T2DLtGeneral CPrinterRC::GetRasterTransform() const {
    const auto* const led = dynamic_cast<const CPrinterRCModeTarget*>(mode.get());
    if (led && led->GetTarget())
        return led->GetTarget()->GetRasterTransform();
    return GetWorldTransform() + GetViewTransform().GetScale() + GetRasterScale();
}

bool CPrinterRC::NeedVectorText(const CString& text, const CWordArray*) const {
    return !IsTextPlain() || !CPrinterDevice::CanSetType(*CurrentFont(), GetCurrentTransform()) ||
           (NeedAnsiText() && CurrentFont()->ThroughCodePage(text) != text);
}

// ---- The job

// Stopping at the truncate-draw count is no failure.
bool CPrinterRC::HasFailed() const {
    return HadError() || (AbortDraw() && CRenderContext::GetObjectCount() <= GetTruncateDrawCount());
}

void CPrinterRC::SendPlateText(bool header) {
    const auto* const plate = dynamic_cast<const CDrawModeSep*>(CurrentDrawMode());
    if (plate && GetRCFlag(RC_Flags::PostScript) && GetRCFlag(RC_Flags::Separation))
        GetPrinterDevice()->SendString(
            FromCodePage(header ? plate->PsPageHeader() : plate->PsPageFooter(), 0));
}

int CPrinterRC::StartPage() {
    earlier.clear();
    CPrinterDevice* const device = GetPrinterDevice();
    const int             result = device ? device->StartPage() : -1;
    if (result >= 0 && GetRCFlag(RC_Flags::PostScript)) {
        device->PsFileHeader();
        SendPlateText(true);
    }
    return result;
}

int CPrinterRC::EndPage() {
    if (!GetPrinterDevice() || !GetDeviceDC())
        return -1;
    if (HasFailed()) {
        GetDeviceDC()->AbortDoc();
        return -1;
    }
    SendPlateText(false);
    return GetPrinterDevice()->EndPage();
}

int CPrinterRC::EndDoc() {
    if (!GetPrinterDevice() || !GetDeviceDC())
        return -1;
    if (HasFailed()) {
        GetDeviceDC()->AbortDoc();
        return -1;
    }
    return GetPrinterDevice()->EndDoc();
}

bool CPrinterRC::GetDCInfo() {
    CPrinterDevice* const device = GetPrinterDevice();
    if (!TC_VERIFY(device))
        return false;
    device->GetDCInfo();
    return device->CanStretchDIBit() ||
           AfxMessageBox(LoadLocalisedString(TextId::CannotStretch), yesOrNoWithWarning) == IDYES;
}

// ---- Passes

void CPrinterRC::SetRCMode(ModeOption option, int index, CBitmapRC* target, const TCRect& area) {
    modeOption = option;
    RestartObjectCount();
    switch (option) {
    case ModeBase:
        mode = std::make_unique<CPrinterRCMode>(*this);
        break;
    case ModeBbox:
        *page = {};
        mode  = std::make_unique<CPrinterRCModeBbox>(*this);
        break;
    case ModeDraw:
        page->ListAreas(!polygonClip && imageOption == ImageWhole);
        mode = std::make_unique<CPrinterRCModeDraw>(*this);
        break;
    case ModeTrans:
        mode = std::make_unique<CPrinterRCModeTarget>(*this, target, index, area);
        break;
    case ModeAlphaCoverage:
        mode = std::make_unique<CPrinterRCModeAlphaCoverage>(*this);
        break;
    default:
        mode = nullptr;
    }
}

DWORD CPrinterRC::GetObjectCount() const { return mode ? CRenderContext::GetObjectCount() : DWORD(-1); }

void CPrinterRC::RunPass(ModeOption option, bool marksPrint) {
    if (!HasFailed())
        SetAbortDraw(false);
    SetRCMode(option);
    pageStart.RestoreModes(*this);

    // Marks go straight to the device context, in whichever pass they are drawn.
    CDC* const         printer = GetDeviceDC();
    std::optional<CDC> standIn;
    if (printer && !marksPrint) {
        standIn.emplace(std::make_unique<MeasuringSink>(GetPrinterDevice()->IsPostscript(), hasMarks),
                        GetCapsOf(*printer));
        standIn->State() = printer->State();
        AttachDeviceDC(&*standIn);
    }
    const AtScopeEnd reattach([&] { standIn ? DetachDeviceDC(printer) : void(); });
    if (!AbortDraw())
        RunRenderer(*renderer);
}

// The device takes a frame that is too wide for none, also where it lies beside the page.
CRect CPrinterRC::GetFrameClipRect() const {
    const CRect frame = CRenderContext::GetFrameClipRect(), page = GetDeviceClipRect(),
                shown = Intersection(frame, page);
    return page.IsRectEmpty() || shown == page ? frame : shown;
}

void CPrinterRC::PaintPaper() {
    const COLORREF paper = GetPaperColour(CurrentDrawMode());
    if (paper == 0xFFFFFF || !earlier.empty())
        return;
    GetPrinterDevice()->SetFrameClipRegion(GetDeviceClipRect()); // a film is black beside what is clipped too
    GetPrinterDevice()->SetColour(paper, false);
    GetPrinterDevice()->Polygon(T2DArrayPoint(GetDeviceClipRect(), true), ALTERNATE);
}

void CPrinterRC::WarnOfLostGround() const {
    const bool lost = std::ranges::any_of(page->objects, [&](const PrintedPage::Object& object) {
        const CRect onDevice = GetViewTransform().ApplyToMaxRect(object.rect);
        return object.translucent &&
               std::ranges::any_of(earlier, [&](const CRect& rect) { return HidesEarlier(rect, onDevice); });
    });
    if (lost)
        GetDevice()->OutputWarning(LoadLocalisedString(TextId::LostGround));
}

void CPrinterRC::Render(CRenderer* given) {
    if (!TC_VERIFY(given && GetPrinterDevice() && !renderer))
        return;
    auto             direct = std::make_unique<CPrinterRCModeDraw>(*this);
    const AtScopeEnd forget([&] { // what is drawn directly next is none of this page's objects, and prints
        renderer   = nullptr;
        *page      = {};
        mode       = std::move(direct);
        modeOption = ModeDraw;
    });
    TellNewDevice();
    renderer  = given;
    pageStart = PageStart(*this);
    hasMarks  = false;
    PaintPaper();
    if (CurrentDrawMode() && CurrentDrawMode()->CanSeparate() && !GetColourTransform())
        TCTraceError(plainInksText, false);

    bool flatten = allAsBitmap;
    if (autoRasterise) {
        RunPass(ModeAlphaCoverage, false);
        const auto* const weighed = dynamic_cast<const CPrinterRCModeAlphaCoverage*>(mode.get());
        flatten |= weighed && weighed->GetCoveragePercent() > threshold;
    }
    RunPass(ModeBbox, flatten); // then no later pass prints those that lie beside the objects
    const DWORD count = std::min(CRenderContext::GetObjectCount(), GetTruncateDrawCount());
    page->objects.resize(std::max<size_t>(page->objects.size(), count));
    WarnOfLostGround();
    auto printed = earlier; // when the page is done, there may be no memory
    for (const PrintedPage::Object& object : page->objects)
        if (!object.rect.IsRectEmpty())
            printed.push_back(GetViewTransform().ApplyToMaxRect(object.rect));
    const AtScopeEnd remember([&] { earlier.swap(printed); });
    if ((page->objects.empty() && !hasMarks) || HasFailed())
        return;
    if (!flatten) {
        RunPass(ModeDraw, true);
        return;
    }

    CRect all;
    for (const PrintedPage::Object& object : page->objects)
        all.UnionRect(all, object.rect);
    const ImageOption option    = std::exchange(imageOption, ImageWhole);
    const bool        truncated = AbortDraw();
    const AtScopeEnd  restore([&] {
        imageOption = option;
        truncated ? Abort() : void();
    });
    if (truncated)
        SetAbortDraw(false);
    GetPrinterDevice()->SetFrameClipRegion(GetFrameClipRect());
    try {
        FlattenArea(all, int(page->objects.size()), false, nullptr, nullptr);
    } catch (const std::bad_alloc&) {
        OnError(RcError::DrawingFailed);
    }
}

// ---- The host's calls

void CPrinterRC::ToMode(const PrintedCall& call) {
    if (!TC_VERIFY(mode && GetPrinterDevice()))
        return;
    {
        // A garland's objects come here too, and their points have been made from none of these.
        const AtScopeEnd restore([&, given = std::exchange(curves, nullptr)] { curves = given; });
        mode->Take(call);
    }
    if (modeOption == ModeDraw && (!GetDeviceDC() || GetDeviceDC()->Failed()))
        OnError(RcError::DrawingFailed);
}

// The device would draw it a pixel wide.
bool CPrinterRC::IsValidPen() const {
    return CRenderContext::IsValidPen() &&
           std::abs(CurrentPen()->GetLineStyle()->GetWidth()) > CLineStyle::epsilon;
}

void CPrinterRC::DoCurve(const T2DCurve& curve) {
    T2DPolyCurve shape;
    shape.Add(curve);
    DoPolyCurve(shape);
}

void CPrinterRC::DoPolyCurve(const T2DPolyCurve& shape) {
    const T2DLtGeneral  toPage = GetCurrentTransform() + T2DLtScale(72000. / std::max(GetDeviceDpi(), 1));
    const bool          bendWithinLine = IsWiderThanBends(*CurrentPen(), shape.curves, toPage);
    const FineShape     fine(this, shape, bendWithinLine);
    const PrintedCurves given{*fine, GetCurrentTransform(), bendWithinLine};
    const AtScopeEnd    forget([&] { curves = nullptr; });
    curves = &given;
    CRenderContext::DoPolyCurve(*fine);
}

void CPrinterRC::DoPolygon(const T2DArrayPoint& points) { DoPolyPolygon(points, *SingleCount(points)); }
void CPrinterRC::DoPolyLine(const T2DArrayPoint& points) { DoPolyPolyline(points, *SingleCount(points)); }

void CPrinterRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (!points.empty() && (IsValidBrush() || IsValidPen()))
        ToMode({.kind = PrintedCall::Shape, .points = &points, .counts = &counts, .curves = curves});
}

void CPrinterRC::DoPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (!points.empty() && IsValidPen())
        ToMode({.kind = PrintedCall::Line, .points = &points, .counts = &counts, .curves = curves});
}

void CPrinterRC::ExpandPolyPolyLine(const T2DArrayPoint& points, const CArray<int>* counts, bool closed) {
    const Uncounted parts(*this);
    if (IsValidPen() && TC_VERIFY(!counts || CountsFit(points, *counts)))
        GenerateStroke(points, counts ? *counts : CArray<int>{int(points.size())}, closed);
}

void CPrinterRC::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (mode && GetPrinterDevice() && TC_VERIFY(CountsFit(points, counts)))
        mode->LineStylePolyPolygon(points, counts);
}

void CPrinterRC::ProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                const CDWordArray* advances, const CRect& rect, bool ansi) {
    if (IsValidBrush())
        InFineUnits({origin, text, glyphs, advances, rect, ansi}, [&](const TextRun& run) { Print(run); });
}

void CPrinterRC::Print(const TextRun& run) {
    // The device rounds the font to its pixels, which must not add up along the line.
    const CGDIFont&   font = *CurrentFont();
    const CDWordArray widths =
        run.advances && !run.advances->empty()
            ? *run.advances
            : TovixFonts::NaturalWidths(TovixFonts::FontSize(font), run.text, TovixFonts::AllOf(run.glyphs));

    const CRect box    = GetInkBox({run.origin, run.text, run.glyphs, &widths, run.rect, run.ansi}, font);
    const auto  repeat = [&](CRenderContext& other) {
        other.TextOutW(run.origin, run.text, run.glyphs, widths, &run.rect, TextAlign::Baseline, run.ansi);
    };
    const auto print = [&] {
        GetPrinterDevice()->ProcessTextOut(run.origin, run.text, run.glyphs, &widths, box, run.ansi);
    };
    ToMode({.kind = PrintedCall::Text, .rect = box, .repeat = repeat, .print = print});
}

void CPrinterRC::DoDrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    if (!bitmap)
        DrawPictureBox(rect, name, true);
    else if (bitmap->GetView().IsEmpty())
        OnError(RcError::DrawingFailed);
    else {
        inkPictures.Check(*bitmap, CurrentDrawMode(), GetColourTransform());
        ToMode({.kind = PrintedCall::Picture, .rect = rect, .bitmap = bitmap, .name = &name});
    }
}

void CPrinterRC::DoDrawBitmapInPath(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint& path,
                                    const CArray<int>* counts) {
    ToMode({.kind = PrintedCall::Other, .rect = rect, .repeat = [&](CRenderContext& other) {
                other.DrawBitmap(bitmap, rect, path, counts);
            }});
}

void CPrinterRC::DoDrawOutlineBitmap(const CBitmap* bitmap, COutlineGenerator* generator) {
    if (CRect bounds; TC_VERIFY(generator) && generator->GetBounds(bounds))
        ToMode({.kind   = PrintedCall::Other,
                .rect   = GetRasterTransform().GetInverse().ApplyToMaxRect(bounds),
                .repeat = [&](CRenderContext& other) { other.DrawBitmap(bitmap, generator); }});
}

void CPrinterRC::DoDrawBitmapWithMask(const CBitmap* bitmap, const CRect& rect,
                                      const Kernel::CPtr<CMemoryBitmap>& mask, const CString& name) {
    ToMode({.kind = PrintedCall::Other, .rect = rect, .repeat = [&](CRenderContext& other) {
                other.DrawBitmapWithMask(bitmap, rect, mask, name);
            }});
}

void CPrinterRC::DoDrawTiledFrame(const CBitmap* bitmap, const CRect& rect, const CString& name,
                                  const CFrameParams& frame) {
    ToMode({.kind = PrintedCall::Other, .rect = rect, .repeat = [&](CRenderContext& other) {
                other.DrawTiledFrame(bitmap, rect, name, frame);
            }});
}

void CPrinterRC::DoDrawTiledBorder(const IPictureTube& tube, const CRect& rect, const float* sides,
                                   unsigned size, Texture::CTextureBase* texturer, RC_BorderFlags border) {
    ToMode({.kind = PrintedCall::Other, .rect = rect, .repeat = [&](CRenderContext& other) {
                other.DrawTiledBorder(tube, rect, sides, size, texturer, border);
            }});
}

// ---- Metafiles and PostScript

void CPrinterRC::PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect,
                                        const CString& name, int options) {
    const MetafileWay way = GetMetafileWay(*this, metafile);
    if (way == MetafileWay::Box) {
        DrawPictureBox(rect, name, true);
    } else if (way == MetafileWay::Records) {
        if (mode)
            mode->NoteContainer();
        const Counted eachRecord(*this);
        PlayWithRegisteredPlayer(metafile, rect, name, options, nullptr);
    } else {
        ToMode({.kind   = way == MetafileWay::Whole ? PrintedCall::WholeMetafile : PrintedCall::Other,
                .rect   = rect,
                .repeat = [&](CRenderContext& other) { other.PlayMetaFile(metafile, rect, name, options); },
                .print  = [&] { DevicePlayMetaFileFromHandle(metafile, rect, name, options); }});
    }
}

void CPrinterRC::DevicePlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect,
                                              const CString& name, int options) {
    if (GetDeviceDC())
        PlayWithRegisteredPlayer(metafile, rect, name, options, GetDeviceDC());
}

template <class Send>
void CPrinterRC::OutputDirect(bool eps, const CRect& placement, const CRect& box, Send send) {
    const auto print = [&] {
        auto& pass = static_cast<CPrinterRCModeDraw&>(*mode);
        if (eps && (box.Width() == 0 || box.Height() == 0 || placement.Width() == 0 ||
                    placement.Height() == 0 || !GetCurrentTransform().HasInverse()))
            return;
        if (eps)
            pass.BeginEps(placement, box);
        const bool sent = send(*GetPrinterDevice());
        if (eps)
            pass.EndEps();
        GetDevice()->Check(sent, TextId::PictureFailed);
    };
    DrawAsObject(
        [&] { ToMode({.kind = PrintedCall::Direct, .rect = GetExtent(placement), .print = print}); });
}

void CPrinterRC::OutputFileDirect(const CString& file, bool eps, int32_t offset, int32_t length,
                                  const CRect& placement, const CRect& box) {
    const PostScriptStretch part =
        eps && offset == 0 && length < 0 ? FindPostScript(file) : PostScriptStretch{offset, length};
    OutputDirect(eps, placement, box, [&](CPrinterDevice& device) {
        return device.PrintFileDirect(file, eps, part.offset, part.length);
    });
}

void CPrinterRC::OutputDataDirect(const char* data, int32_t length, const CRect& placement,
                                  const CRect& box) {
    OutputDirect(GetRCFlag(RC_Flags::PostScript), placement, box,
                 [&](CPrinterDevice& device) { return device.SendRawBuffer(data, length); });
}

} // namespace TovixGDI
