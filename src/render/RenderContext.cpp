// Modes, visibility, errors and the object count
#include "src/render/RenderContext.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/colour/ColourMapper.h"
#include "src/colour/ColourProcessing.h"
#include "src/lines/DrawingLineVisitor.h"

namespace TovixGDI {
namespace {

TagPolyFillMode ForDevice(int fillMode) {
    return fillMode == WINDING ? TagPolyFillMode::Winding : TagPolyFillMode::Alternate;
}

} // namespace

CRenderContext::CRenderContext(RC_ColourOrder order) : colourOrder(order) {}
CRenderContext::~CRenderContext() = default;

bool CRenderContext::Create(std::unique_ptr<CDevice> newDevice) {
    ForgetError();
    CRenderContextSurface::Create(std::move(newDevice));
    if (CDevice* device = GetDevice()) {
        device->SetDrawQuality(drawQuality);
        device->SetTextQuality(textQuality);
        device->SetPolygonFillMode(ForDevice(polyFillMode));
        device->SetRCFlags(flags);
        device->SetIntensityGamma(intensityGamma);
        if (smoothDraw)
            device->SetSmoothDraw(true);
    }
    SetCurrentTransform();
    return true;
}

// ---- Attributes

const CGDIPen* CRenderContext::CurrentPen() const {
    return flags & RC_Flags::NullPen ? CGDIPen::GetNull() : CRenderContextSurface::CurrentPen();
}

const CGDIBrush* CRenderContext::CurrentBrush() const {
    return flags & RC_Flags::NullBrush ? CGDIBrush::GetNull() : CRenderContextSurface::CurrentBrush();
}

const CGDIPen* CRenderContext::CurrentEdge() const {
    return flags & RC_Flags::NullEdge ? CGDIPen::GetNull() : CRenderContextSurface::CurrentEdge();
}

void CRenderContext::PushRecordedBrush(const CGDIBrush* counted) {
    recordedBrushes.emplace_back(counted);
    PushBrush(counted);
}

void CRenderContext::PopRecordedBrush() {
    if (recordedBrushes.empty() || recordedBrushes.back() != GetStacks().brushes.Top())
        return;
    PopBrush();
    recordedBrushes.pop_back();
}

bool CRenderContext::IsValidPen() const { return !CurrentPen()->IsNone(); }
bool CRenderContext::IsValidBrush() const { return !CurrentBrush()->IsNone(); }
bool CRenderContext::IsValidEdge() const { return !CurrentEdge()->IsNone(); }
bool CRenderContext::IsDrawFirstPen() const { return IsValidPen() && CurrentPen()->IsDrawnBeforeFill(); }

bool CRenderContext::ShowsPictureBoxes() const {
    return GetRCFlag(RC_Flags::PictureBoxes) || GetPicMode() == RC_PicMode::Box;
}

// Played whole, a metafile is converted by no profile, seen by no draw mode, roughened by no edge or paper,
// bent by no warp and faded by no clip.
bool CRenderContext::WantsMetafilesWhole() const {
    const auto*  transform = GetColourTransform();
    const CFill* paper     = nullptr;
    int          flag      = 0;
    CurrentPaperTexture(&paper, flag);
    return GetPicMode() == RC_PicMode::Whole && !(transform && transform->HasRgbTransform()) && !paper &&
           !CurrentDrawMode() && !IsValidEdge() && !IsMeshApplied() && !GetDevice()->HasFeatheredClipArea();
}

std::unique_ptr<CColour> CRenderContext::MapColour(COLORREF colour) const {
    const CColourMapper* mapper      = CurrentColourMapper();
    const CColour*       replacement = nullptr;
    if (mapper && mapper->LookupRGBColour(colour, replacement))
        return replacement->Clone();
    return std::make_unique<CRGBColour>(colour);
}

COLORREF CRenderContext::ApplyShadeAndReColour(COLORREF colour) const {
    BYTE red = RedOf(colour), green = GreenOf(colour), blue = BlueOf(colour);
    if (const CColourAttributes* attributes = CurrentColourAttributes()) {
        const CColourAttributesHelper helper(*attributes);
        for (BYTE* channel : {&red, &green, &blue})
            *channel = helper.ApplyChannel(*channel);
    }
    if (const CColour* reColour = CurrentReColour())
        ReColourRGB(*reColour, GetColourTransform(), &red, &green, &blue);
    ShadeRGB(CurrentShade(), &red, &green, &blue);
    return RGB(red, green, blue);
}

// ---- Modes

void CRenderContext::SetModesFrom(const CRenderContext& other) {
    SetDrawMode(other.GetDrawMode());
    SetTextQuality(other.GetTextQuality());
    SetPicMode(other.GetPicMode());
    SetDrawQuality(other.GetDrawQuality());
    SetBitmapSmoothing(other.GetBitmapSmoothing());
    SetPolyFillMode(other.GetPolyFillMode());
    SetFontMap(other.GetFontMap());
    SetAppContext(other.GetAppContext());
    SetColourTransform(other.GetColourTransform());
    SetMinResolution(other.GetMinResolution());
    SetFillUnclosedCurves(other.IsFillUnclosedCurves());
    SetRCFlags(other.GetRCFlags());
    SetAllowSubsampled(other.AllowSubsampled());
    if (!HasRasterDpi() && other.HasRasterDpi())
        SetRasterDpi(other.GetRasterDpi());
    SetDeviceSmoothDraw(other.GetDeviceSmoothDraw());
    SetAllowFastBitmapBlend(other.GetAllowFastBitmapBlend());
}

bool CRenderContext::IsDrawModePreview() const {
    return drawMode == RC_DrawMode::Preview || drawMode == RC_DrawMode::QuickPreview ||
           drawMode == RC_DrawMode::MicroPreview;
}

DWORD CRenderContext::SetRCFlags(DWORD word) {
    if (CDevice* device = GetDevice())
        device->SetRCFlags(word);
    return std::exchange(flags, word);
}

bool CRenderContext::SetRCFlag(DWORD bits, bool on) {
    return SetRCFlags(on ? flags | bits : flags & ~bits) & bits;
}

RC_PicMode CRenderContext::SetPicMode(RC_PicMode mode) {
    return std::exchange(picMode, mode == RC_PicMode{} ? RC_PicMode::Records : mode);
}

TagDrawQuality CRenderContext::SetDrawQuality(TagDrawQuality quality) {
    if (CDevice* device = GetDevice())
        device->SetDrawQuality(quality);
    return std::exchange(drawQuality, quality);
}

TextQuality::Type CRenderContext::SetTextQuality(TextQuality::Type quality) {
    if (CDevice* device = GetDevice())
        device->SetTextQuality(quality);
    return std::exchange(textQuality, quality);
}

void CRenderContext::SetIsForCurrentScreen(bool screen) {
    SetTextQuality(screen ? TextQuality::Screen : TextQuality::Antialiased);
}

RC_BitmapSmoothing CRenderContext::SetBitmapSmoothing(RC_BitmapSmoothing smoothing) {
    SetDeviceSmoothDraw(smoothing != RC_BitmapSmoothing::None);
    return std::exchange(bitmapSmoothing, smoothing);
}

bool CRenderContext::SetDeviceSmoothDraw(bool smooth) {
    const bool previous = std::exchange(smoothDraw, smooth);
    return GetDevice() ? GetDevice()->SetSmoothDraw(smooth) : previous;
}

bool CRenderContext::GetDeviceSmoothDraw() const {
    return GetDevice() ? GetDevice()->GetSmoothDraw() : smoothDraw;
}

int CRenderContext::SetPolyFillMode(int mode) {
    TC_VERIFY(mode == ALTERNATE || mode == WINDING);
    if (CDevice* device = GetDevice(); TC_VERIFY(device))
        device->SetPolygonFillMode(ForDevice(mode));
    return std::exchange(polyFillMode, mode);
}

double CRenderContext::SetIntensityGamma(double gamma) {
    const double previous = std::exchange(intensityGamma, gamma);
    return GetDevice() ? GetDevice()->SetIntensityGamma(gamma) : previous;
}

// ---- Clips

const T2DPolyPolygon* CRenderContext::GetClipArea() const {
    static const T2DPolyPolygon none;
    const auto&                 area = GetStacks().clipAreas.Top().polygons;
    return !IsInitialised() ? nullptr : area ? area.get() : &none;
}

bool CRenderContext::RectVisible(const CRect& rect) const {
    if (rect.IsRectEmpty() || AbortDraw())
        return false;
    if (IsMeshApplied())
        return true;

    if (!logicalClipRect.IsRectEmpty()) {
        CRect placed = GetWorldTransform().ApplyTo(rect, false);
        placed.NormalizeRect();
        return placed.IntersectRect(placed, logicalClipRect);
    }

    CRect pixels = GetCurrentTransform().ApplyToMaxRect(rect);
    pixels.InflateRect(1, 1);
    return pixels.IntersectRect(pixels, GetFrameClipRect()) &&
           (!GetDevice() || GetDevice()->DeviceRectClip(pixels));
}

CRect CRenderContext::GetInvalidRegion() const {
    CRect all;
    for (const CInvalidArea& invalid : GetInvalidStack())
        all.UnionRect(all, invalid.area);
    return all;
}

bool CRenderContext::SetClipRegion(const T2DOutline& outline) {
    CDC* dc = GetDeviceDC();
    if (!dc)
        return true;
    int mode = RGN_COPY;
    for (const T2DOutline::Item& item : outline.items) {
        const TovixDC::Region region = MakeRegion(item.polygons, GetCurrentTransform());
        dc->SelectClipRgn(&region, std::exchange(mode, RGN_OR));
    }
    return true;
}

// ---- Pages and layers

void CRenderContext::ForgetError() {
    error = RcError::None;
    abortDraw &= ~byError;
}

void CRenderContext::StartPage() {
    ForgetError();
    objectCount       = 0;
    truncateDrawCount = noTruncation;
}

void CRenderContext::Render(CRenderer* renderer) {
    StartPage();
    if (TC_VERIFY(renderer))
        RunRenderer(*renderer);
}

void CRenderContext::RunRenderer(CRenderer& renderer) {
    Stacks                     before       = GetStacks();
    const bool                 wasMapping   = IsMapping();
    const CSurfacePen* const   surfacePen   = CurrentSurfacePen();
    const CSurfaceBrush* const surfaceBrush = CurrentSurfaceBrush();
    try {
        renderer.Render(this);
    } catch (...) {
        if (!IsRecording()) {
            PopTo(std::move(before), wasMapping);
            while (CurrentSurfacePen() != surfacePen && PopSurfacePen()) {
            }
            while (CurrentSurfaceBrush() != surfaceBrush && PopSurfaceBrush()) {
            }
        }
        throw;
    }
    NoteLeftovers(before);
}

void CRenderContext::Reset() {
    StartPage();
    SetAbortDraw(false);
    ClearObjectCounts();
}

void CRenderContext::SetPageName(const CString& name) {
    if (CDevice* device = GetDevice(); TC_VERIFY(device))
        device->SetPageName(name);
}

int CRenderContext::DefineLayer(const CString& name, bool first, bool second) {
    return GetDevice() ? GetDevice()->DefineLayer(name, first, second) : 1;
}

bool CRenderContext::BeginLayer(const CString& name, bool first, bool second) {
    return !GetDevice() || GetDevice()->BeginLayer(name, first, second);
}

bool CRenderContext::EndLayer() { return !GetDevice() || GetDevice()->EndLayer(); }

// ---- Errors and counting

void CRenderContext::SetAbortDraw(bool abort) const {
    if (abort)
        abortDraw |= byHost;
    else
        abortDraw = 0;
}

void CRenderContext::KeepError(RcError::Type earlier) {
    if (earlier == RcError::None)
        return;
    error = earlier;
    abortDraw |= byError;
}

void CRenderContext::OnError(RcError::Type type) {
    if (HadError())
        return;
    KeepError(type);
    TC_VERIFY(!"the page is abandoned");
    try {
        if (type == RcError::NoBitmap)
            TCTraceError("No bitmap to draw on");
        if (const CDevice* device = GetDevice())
            device->OutputWarning(LoadLocalisedString(TextId::PageAbandoned));
    } catch (const std::bad_alloc&) { // the error itself is known
    }
}

bool CRenderContext::DrawObject() const {
    if (!drawCountSuspended && uncountedDepth == 0) {
        if (objectCount >= truncateDrawCount && !AbortDraw())
            SetAbortDraw(true);
        ++objectCount;
    }
    return !AbortDraw();
}

void CRenderContext::ClearObjectCounts() {
    if (objectCounts)
        objectCounts->clear();
}

CRenderContext* CRenderContext::GetLockedRC() {
    LockRenderContext();
    return this;
}

} // namespace TovixGDI
