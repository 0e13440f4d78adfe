// The composite render context: its device, pages, clips and text

#include "src/composite/CompositeRC.h"

#include "platform/base/Verify.h"
#include "platform/fonts/TextOutline.h"
#include "platform/geometry/Scratch.h"
#include "src/colour/DrawModes.h"
#include "src/composite/CompositeShape.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/text/TextLayout.h"
#include "src/text/TextRun.h"

namespace TovixGDI {
namespace {

// Greys, or black ink alone, of a host's negative
class GreyNegative : public CDrawModeInvert {
public:
    std::unique_ptr<CDrawMode> Clone() const override { return std::make_unique<GreyNegative>(*this); }

    using CDrawModeInvert::Process;
    void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform* transform, const CColour*,
                 const CColour*, int) const override {
        greys.Process(red, green, blue, transform, nullptr, nullptr, 0);
        *red = *green = *blue = 255 - *red;
    }

    void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform* transform,
                 const CColour*, const CColour*, int) const override {
        greys.Process(cyan, magenta, yellow, black, transform, nullptr, nullptr, 0);
        *black = 255 - *black;
    }

    DWORD Process(const CColour& colour, const CGDIColourTransform* transform) const override {
        return ~greys.Process(colour, transform) & 0xFFFFFF;
    }

private:
    CDrawModeMono greys;
};

// Draws a page, in greys where the settings allow no colours; a plate is one already
template <class Page>
void DrawInColourSpace(CRenderContext& context, const CompositeSettings& settings, Page page) {
    static const GreyNegative negative;
    const CDrawMode* const    given = context.CurrentDrawMode();
    const CDrawMode* const    greys = GetModeForColourSpace(settings.colourSpace);
    if (!greys || IsPlate(given)) {
        page();
        return;
    }
    context.PushDrawMode(IsNegative(given) ? &negative : greys);
    const AtScopeEnd pop([&] { context.PopDrawMode(); });
    page();
}

} // namespace

bool CCompositeRC::Create(std::unique_ptr<CDevice> device) {
    if (!dynamic_cast<CCompositeDevice*>(device.get()) || !CCoverageRC::Create(std::move(device)))
        return false;
    GetCompositeDevice()->SetFillUnclosedCurves(IsFillUnclosedCurves());
    Init();
    pageNumber = 0; // of another device
    StartGo();
    return true;
}

CCompositeDevice* CCompositeRC::GetCompositeDevice() { return static_cast<CCompositeDevice*>(GetDevice()); }
const CCompositeDevice* CCompositeRC::GetCompositeDevice() const {
    return static_cast<const CCompositeDevice*>(GetDevice());
}

void CCompositeRC::SetPDFSettings(const CompositeSettings* settings) {
    pdfSettings = settings;
    SetRasterDpi(GetSettingsInForce().GetRasterDpi());
}

bool CCompositeRC::SetFillUnclosedCurves(bool fill) {
    if (CCompositeDevice* const device = GetCompositeDevice())
        device->SetFillUnclosedCurves(fill);
    return CCoverageRC::SetFillUnclosedCurves(fill);
}

void CCompositeRC::OutputWarning(const CString& text) const {
    if (GetDevice())
        GetDevice()->OutputWarning(text);
}

auto CCompositeRC::GetDeviceTransparency() const -> Transparency {
    const CompositeSettings* const devices = GetDevice() ? GetCompositeDevice()->GetPDFSettings() : nullptr;
    return (devices ? *devices : GetSettingsInForce()).GetTransparency();
}

// ---- Pages

void CCompositeRC::StartGo() {
    const int number = GetDevice() ? GetCompositeDevice()->GetPageNumber() : 0;
    goCovers         = GetCoverage().size();
    flatParts.clear();
    flattened    = 0;
    renderedPage = -1;
    drawnBefore  = 0;
    if (std::exchange(pageNumber, number) != number || number == 0)
        pageCovers = goCovers;
}

void CCompositeRC::Render(CRenderer* page) {
    TellNewDevice();
    StartGo();
    renderer    = page;
    pageStart   = PageStart(*this, GetViewTransform()); // its device's clip areas are in device space
    pageBlends  = false;
    isRendering = hasRendered = true;
    isAlone                   = GetDevice() && GetCompositeDevice()->IsPageBlank();
    bool             whole    = false;
    const AtScopeEnd ended([&] { // also for the rest of a page around it
        isRendering = isAlone = false;
        renderedPage          = whole && GetDevice() ? GetCompositeDevice()->GetPageNumber() : -1;
    });
    DrawInColourSpace(*this, GetSettingsInForce(), [&] {
        if (GetDevice())
            GetCompositeDevice()->PaintPaper();
        CCoverageRC::Render(page);
    });
    whole = !AbortDraw();
}

// What comes after it on the same page, the renderer does not know.
bool CCompositeRC::IsAfterRender() const {
    return !isRendering && GetDevice() && GetCompositeDevice()->GetPageNumber() == renderedPage;
}

void CCompositeRC::Reset() {
    drawnBefore = GetDrawnBefore() + (IsAfterRender() ? GetObjectCount() : 0);
    CCoverageRC::Reset();
}

DWORD CCompositeRC::GetDrawnBefore() const { return IsAfterRender() ? drawnBefore : 0; }

void CCompositeRC::RenderContents(CRenderContext* target) {
    const AtScopeEnd count([&] { // a host may also have it drawn into a bitmap of its own
        drawnByRenderer = target && target->GetRCFlag(RC_Flags::Flattening) ? target->GetObjectCount() : -1;
    });
    if (!renderer || !TC_VERIFY(target))
        return;
    if (!passMode)
        return DrawInColourSpace(*target, GetSettingsInForce(), [&] { renderer->Render(target); });
    target->PushDrawMode(passMode);
    const AtScopeEnd pop([&] { target->PopDrawMode(); });
    renderer->Render(target);
}

void CCompositeRC::NotePlates(bool needed) {
    if (needed && !std::exchange(needsPlates, true))
        flatParts.clear(); // which have none
}

void CCompositeRC::PushBrush(const CGDIBrush* brush) {
    pageBlends |= brush && brush->GetBlendMode() != Fill::Normal;
    NotePlates(brush && NeedsPlates(*brush));
    CCoverageRC::PushBrush(brush);
}

void CCompositeRC::PushPen(const CGDIPen* pen) {
    pageBlends |= pen && pen->GetBlendMode() != Fill::Normal;
    NotePlates(pen && NeedsPlates(*pen));
    CCoverageRC::PushPen(pen);
}

void CCompositeRC::PushReColour(const CColour* colour) {
    NotePlates(NeedsPlates(colour));
    CCoverageRC::PushReColour(colour);
}

// ---- Clips

void CCompositeRC::PushClip(const CClip* clip) {
    const bool clips = clip && !clip->IsNone() && GetDevice();
    if (clips)
        GetCompositeDevice()->PushClip(clip);
    CCoverageRC::PushClip(clip);
    clipsOnDevice.resize(GetStacks().clips.Size());
    clipsOnDevice.back() = clips;
}

const CClip* CCompositeRC::PopClip() {
    if (GetStacks().clips.CanPop() && clipsOnDevice[GetStacks().clips.Size() - 1] && GetDevice())
        GetCompositeDevice()->PopClip();
    return CCoverageRC::PopClip();
}

bool CCompositeRC::HasFeatheredClip() const { return GetDevice() && GetDevice()->HasFeatheredClipArea(); }

bool CCompositeRC::HasClipWithStroke() const {
    const ClipArea* area = GetDevice() ? GetDevice()->GetState().clipAreas.get() : nullptr;
    while (area && !area->parameters.edge->IsStroke())
        area = area->below.get();
    return area;
}

void CCompositeRC::PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts,
                                const ClipParameters* parameters) {
    if (!GetDevice())
        return;
    T2DPolyPolygon area;
    if (points && !points->empty() && TC_VERIFY(!counts || CountsFit(*points, *counts)))
        area = ProcessClipArea(points, counts);

    T2DPolyPolygon inWorld = area;
    inWorld.Transform(GetWorldTransform());
    area.Transform(GetCurrentTransform());
    KeepClipArea(inWorld, parameters, 1, [&] {
        const ScaledClipParameters scaled(parameters, GetCurrentTransform().GetScale().GetX());
        GetDevice()->PushClipArea(&area, parameters ? &scaled : nullptr);
    });
}

void CCompositeRC::PushClipCurveArea(const T2DPolyCurve& curve, const ClipParameters* parameters) {
    if (!GetDevice() || IsMeshApplied()) {
        CCoverageRC::PushClipCurveArea(curve, parameters);
        return;
    }
    T2DPolyCurve onDevice = curve;
    onDevice.Transform(GetCurrentTransform());

    Scratch<T2DPolyPolygon> inWorld;
    ExpandCurves(curve, inWorld.Get());
    inWorld->Transform(GetWorldTransform());
    KeepClipArea(*inWorld, parameters, 1, [&] {
        const ScaledClipParameters scaled(parameters, GetCurrentTransform().GetScale().GetX());
        GetCompositeDevice()->PushClipCurveArea(onDevice, parameters ? &scaled : nullptr);
    });
}

// ---- Text

bool CCompositeRC::MaySetText() const {
    return !GetRCFlag(RC_Flags::VectorText) && !GetSettingsInForce().convertTextToOutlines && !GetTopMesh() &&
           GetDevice();
}

bool CCompositeRC::NeedVectorText(const CString& text, const CWordArray* glyphs) const {
    return !MaySetText() || !GetCompositeDevice()->IsFontSupported(CurrentFont(), text, glyphs) ||
           HasPaperTexture() || HasFeatheredClip() || HasEdge();
}

void CCompositeRC::PreProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                     const CDWordArray* advances, const CRect& rect, bool ansi) {
    const TextSession letters(*this);
    if (MaySetText() && EnlargedText::IsTurned(*CurrentFont())) {
        const EnlargedText level({origin, text, glyphs, advances, {}, ansi}, *CurrentFont());
        const CFontSession font(this, level.font);
        const UnitsSession turned(this, level.toPlace);
        const TextRun      run   = level.GetRun();
        const CRect        cells = WidenToLetters(GetNominalBox(run, level.font), run, level.font);
        return PreProcessTextOut(run.origin, text, glyphs, run.advances, cells, ansi);
    }
    if (MaySetText())
        GetCompositeDevice()->CheckFontWarnings(CurrentFont());
    CCoverageRC::PreProcessTextOut(origin, text, glyphs, advances, rect, ansi);
}

bool CCompositeRC::CanDeviceSetTextBrushPenAndEdge(const CGDIBrush* brush, const CGDIPen* pen) const {
    return !HasEdge() && GetDevice() && GetCompositeDevice()->CanSetBrushAndPen(brush, pen, true, true);
}

void CCompositeRC::ProcessTextOut(CPoint origin, const CString& characters, const CWordArray* glyphs,
                                  const CDWordArray* advances, const CRect& box, bool ansi) {
    AddCoverage(box);
    const TextRun run{origin, characters, glyphs, advances, box, ansi};
    if (DrawTextNatively(run))
        return;
    const CGDIFont& given = *CurrentFont();
    if ((given.lfUnderline || given.lfStrikeOut) && IsValidBrush() && IsValidPen() && !IsDrawFirstPen()) {
        // The bars lie on the lines of the letters.
        CGDIFont letters    = given;
        letters.lfUnderline = letters.lfStrikeOut = false;
        {
            const CFontSession font(this, letters);
            ProcessTextOut(origin, characters, glyphs, advances, box, ansi);
        }
        const FillModeSession winding(*this, WINDING);
        return InFineUnits(run, [&](const TextRun& fine) {
            for (const T2DArrayPoint& bar : GetTextBars(fine, *CurrentFont()))
                DoPolygon(bar);
        });
    }
    if (IsFlattenedInOne()) {
        const FillModeSession winding(*this, WINDING);
        return InFineUnits(
            run, [&](const TextRun& fine) { DrawAsTransparent(GetTextCurve(fine, *CurrentFont())); });
    }
    const bool inTwoForms = IsValidBrush() && IsValidPen() &&
                            (!CanDeviceSetTextBrushPenAndEdge(CurrentBrush(), CGDIPen::GetNull()) ||
                             !CanDeviceSetTextBrushPenAndEdge(CGDIBrush::GetNull(), CurrentPen()));
    GetCompositeDevice()->SetTextOnOutlines(inTwoForms);
    const AtScopeEnd pop([&] { GetCompositeDevice()->SetTextOnOutlines(false); });
    const bool       penFirst = IsDrawFirstPen();
    FillOrStrokeText(run, !penFirst);
    FillOrStrokeText(run, penFirst);
}

// Readers paint the outlines of a text in one. Where translucent ones of several letters meet, that shows.
bool CCompositeRC::DoesOverlapOfLinesShow(const TextRun& run) const {
    if (!IsValidPen() || !IsTransparentPen())
        return false;
    const auto pieces = GetTextCurves(run, *CurrentFont());
    CRect      lines; // of the letters before
    for (const auto& piece : pieces->curves) {
        if (piece->IsEmpty())
            continue;
        const CRect line = LineStyle()->GetBBox(*piece);
        if (CRect shared; shared.IntersectRect(lines, line))
            return true;
        lines.UnionRect(lines, line);
    }
    return false;
}

bool CCompositeRC::DrawTextNatively(const TextRun& run) {
    if (!CanDeviceSetTextBrushPenAndEdge(CurrentBrush(), GetPenToDraw()) || DoesOverlapOfLinesShow(run))
        return false;
    CCompositeDevice& device = *GetCompositeDevice();
    device.SetBrushAndPen(CurrentBrush(), GetPenToDraw());
    device.SetFont(CurrentFont());
    return device.ProcessTextOut(run.origin, run.text, run.glyphs, run.advances, run.rect, run.ansi);
}

void CCompositeRC::FillOrStrokeText(const TextRun& run, bool fill) {
    if (AbortDraw() || !(fill ? IsValidBrush() : IsValidPen()))
        return;
    const CGDIBrush* const brush = CurrentBrush();
    const bool coversLines       = !fill && !IsDrawFirstPen() && IsValidBrush() && !brush->IsTransparent() &&
                             !brush->GetFill()->HasAlphaChannel() && brush->GetBlendMode() == Fill::Normal;
    fill ? PushPen(nullptr) : PushBrush(nullptr);
    const AtScopeEnd pop([&] { fill ? void(PopPen()) : void(PopBrush()); });
    if (DrawTextNatively(run))
        return;

    const FillModeSession winding(*this, WINDING);
    InFineUnits(run, [&](const TextRun& fine) {
        if (fill)
            return FillPolyCurve(GetTextCurve(fine, *CurrentFont()));
        const auto pieces = GetTextCurves(fine, *CurrentFont());
        CRect      lines; // of the letters before, which each one covers, as on every output
        for (const auto& piece : pieces->curves) {
            if (piece->IsEmpty() || AbortDraw())
                continue;
            if (CRect shared; coversLines && shared.IntersectRect(lines, piece->GetBBox())) {
                const CBrushSession again(this, *brush);
                const CPenSession   noPen(this, *CGDIPen::GetNull());
                FillPolyCurve(*piece);
            }
            StrokePolyCurve(*piece);
            if (coversLines)
                lines.UnionRect(lines, LineStyle()->GetBBox(*piece));
        }
    });
}

} // namespace TovixGDI
