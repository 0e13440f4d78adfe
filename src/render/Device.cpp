#include "src/render/Device.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/fills/Fill.h"
#include "src/lines/LineStyle.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

#include <algorithm>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CDevice, nullptr, 0)
TOVIX_CLASS_IMPL(CNullDevice, CDevice::GetThisClass(), 0)

CDevice& CDevice::operator=(const CDevice& other) {
    if (this != &other) {
        state        = other.state.Snapshot();
        pageName     = other.pageName;
        deviceThread = nullptr;
    }
    return *this;
}

std::unique_ptr<CDevice> CDevice::Clone() const {
    std::unique_ptr<CObject> object(GetRuntimeClass()->CreateObject());
    if (!TC_VERIFY(dynamic_cast<CDevice*>(object.get())))
        return nullptr;
    std::unique_ptr<CDevice> copy(static_cast<CDevice*>(object.release()));
    *copy = *this;
    return copy;
}

bool CDevice::PolyPolygon(const T2DArrayPoint&, const CArray<int>&) {
    return TC_VERIFY(!"this device is not drawn on");
}
bool CDevice::LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>&) {
    return TC_VERIFY(!"this device is not drawn on");
}
void CDevice::BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler) {
    TC_VERIFY(!"this device is not drawn on");
}
bool CDevice::BlendBitmapAsPoly(const CBitmap*, const CRect&, Texture::SourceSampler) {
    return TC_VERIFY(!"this device is not drawn on");
}

const CFill* CDevice::SetFill(const CFill* fill) { return std::exchange(state.fill, fill); }
void         CDevice::SetTransparency(const CFill* transparency) { state.transparency = transparency; }
void         CDevice::SetEdge(const CGDIPen* edge) { state.edge = edge; }
void         CDevice::SetFont(const CGDIFont* font) { state.font = font; }

void CDevice::SetPaperTexture(const CFill* texture, int flag) {
    state.paperTexture     = texture;
    state.paperTextureFlag = flag;
}

bool CDevice::HasEraseBlendMode() const { return state.fill && state.fill->GetBlendMode() == Fill::Erase; }

void CDevice::SetCurrentTransform(const T2DLtGeneral& transform) { state.currentTransform = transform; }
void CDevice::SetViewTransform(const T2DLtGeneral& transform) { state.viewTransform = transform; }
void CDevice::SetWorldTransform(const T2DLtGeneral& transform) { state.worldTransform = transform; }

void CDevice::SetReColour(const CColour* colour) {
    state.reColour = colour && colour->GetRuntimeClass() != CColour::GetThisClass() ? colour : nullptr;
}

void CDevice::SetShade(int shade) { state.shade = shade; }
void CDevice::SetDrawMode(const CDrawMode* mode) { state.drawMode = mode; }
void CDevice::SetColourAttributes(const CColourAttributes* attributes) {
    state.colourAttributes = attributes;
}

void CDevice::SetTransparencyAttributes(const CTransparencyAttributes* attributes) {
    state.transparencyAttributes = attributes;
}

void CDevice::SetColourTransform(const CGDIColourTransform* transform) {
    state.colourTransform = HoldColourTransform(transform);
}

// A plate is taken from the document's own colours, which pass a profile only as they become inks.
const CGDIColourTransform* CDevice::GetColourTransform(bool cmyk) const {
    return ForSurface(state.colourTransform.get(), cmyk || IsPlate(state.drawMode));
}

std::unique_ptr<CColour> CDevice::ProcessDeviceColour(const CColour* colour, bool cmyk) const {
    if (!TC_VERIFY(colour))
        return nullptr;
    const auto process = [&](auto create) -> std::unique_ptr<CColour> {
        return create(state.colourAttributes, *colour, state.reColour, state.drawMode, state.shade,
                      GetColourTransform(cmyk));
    };
    std::unique_ptr<CColour> processed =
        cmyk ? process(CreateProcessedCMYKColour) : process(CreateProcessedRGBColour);
    processed->SetDeviceCol();
    return processed;
}

Kernel::CPtr<CBitmap> CDevice::ProcessDeviceBitmap(const CBitmap* bitmap) const {
    if (!state.drawMode || !bitmap)
        return nullptr;
    const Kernel::CPtr<CBitmap> copy = bitmap->Clone();
    if (copy)
        state.drawMode->Process(copy.get(), nullptr, nullptr);
    return copy;
}

TagDrawQuality CDevice::SetDrawQuality(TagDrawQuality quality) {
    return std::exchange(state.drawQuality, quality);
}
bool CDevice::SetSmoothDraw(bool smooth) { return std::exchange(state.smoothDraw, smooth); }
void CDevice::SetTextQuality(TextQuality::Type quality) { state.textQuality = quality; }
void CDevice::AttachDeviceDC(CDC* dc) { state.deviceDC = dc; }

void CDevice::SetDeviceClipRect(const CRect& rect) { state.deviceClipRect = rect; }
void CDevice::SetClipRegion(const Kernel::CRectList& regions) { state.clipRegions = regions; }
void CDevice::PushClipRegion(const CRect& rect) { state.clipRegions.AddUnion(rect); }
void CDevice::RemoveClipRegions() { state.clipRegions.clear(); }

bool CDevice::ApplyClipping(CRect& rect) const {
    return rect.IntersectRect(rect, state.frameClipRect) && DeviceRectClip(rect);
}

bool CDevice::DeviceRectClip(CRect& rect) const {
    CRect inside;
    if (!inside.IntersectRect(state.deviceClipRect, rect))
        return false;
    rect = inside;
    if (state.clipRegions.empty())
        return true;
    const auto meets = [&](const CRect& region) { return CRect().IntersectRect(region, rect); };
    return rect.IntersectRect(inside, state.clipRegions.GetBBox()) &&
           std::ranges::any_of(state.clipRegions, meets);
}

void CDevice::SetClipArea(const T2DPolyPolygon* combined) {
    state.clipArea = combined ? std::make_shared<T2DPolyPolygon>(*combined) : nullptr;
}

void CDevice::PushClipArea(const T2DPolyPolygon* polygons, const ClipParameters* parameters) {
    const auto area = std::make_shared<ClipArea>();
    if (polygons)
        area->polygons = *polygons;
    if (parameters)
        area->parameters = *parameters;

    const CLineStyle*& edge = area->parameters.edge;
    if (edge && !edge->IsNone()) {
        const auto copy = std::make_shared<Kernel::CPtr<CLineStyle>>(edge->Clone());
        area->edgeOwner = copy;
        edge            = copy->get();
    } else {
        edge = CLineStyle::GetNull();
    }

    area->below     = state.clipAreas;
    state.clipAreas = area;
}

void CDevice::PopClipArea() {
    if (state.clipAreas)
        state.clipAreas = state.clipAreas->below;
}

bool CDevice::HasFeatheredClipArea() const {
    for (const ClipArea* area = state.clipAreas.get(); area; area = area->below.get())
        if (area->parameters.feather > 0 || area->parameters.edge->IsStroke())
            return true;
    return false;
}

void PushClipAreas(const ClipArea* area, const T2DLtGeneral& takenBack, CRenderContext& context) {
    for (; area; area = area->below.get()) {
        const CTransformSession units(&context, area->GetToWorld() + takenBack.GetInverse());
        context.PushClipArea(&area->polygons.points, &area->polygons.counts, &area->parameters);
    }
}

void CDevice::PushClipAreasToRC(CRenderContext* context, const T2DLtGeneral& takenBack) {
    PushClipAreas(state.clipAreas.get(), takenBack, *context);
}

void CDevice::PopClipAreasFromRC(CRenderContext* context) {
    for (auto area = state.clipAreas; area; area = area->below)
        context->PopClipArea();
}

void CDevice::SetPageName(const CString& name) { pageName = name; }

void CDevice::OutputWarning(const CString& text) const {
    const CString message = pageName.empty() ? text : pageName + u": " + text;
    if (given.insert(message).second)
        warnings.push_back(message);
}

// The host may have named the page there too.
void CDevice::TakeWarnings(const CDevice& part) const {
    const CString name = part.pageName + u": ";
    for (const CString& text : part.warnings)
        OutputWarning(text.starts_with(name) ? text.substr(name.size()) : text);
}

bool CDevice::Check(bool condition, unsigned stringId, int code) const {
    if (condition)
        return true;
    CString message = LoadLocalisedString(stringId);
    if (code != -1)
        message += Format(u" (%d)", code);
    OutputWarning(message);
    if (TCAssertFailed(ToUtf8(message).c_str(), "TovixGDI", __FILE__, __LINE__))
        __builtin_trap();
    return false;
}

} // namespace TovixGDI
