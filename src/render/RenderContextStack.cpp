#include "src/render/RenderContextStack.h"

#include "platform/base/Numbers.h"
#include "platform/base/Verify.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Path.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/GDIColourTransform.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/Sessions.h"

#include <algorithm>

namespace TovixGDI {
namespace {

template <class Attribute>
const Attribute* OrNull(const Attribute* attribute) {
    return attribute ? attribute : Attribute::GetNull();
}

} // namespace

CRenderContextStack::Stacks::Stacks()
    : pens(CGDIPen::GetNull()), edges(CGDIPen::GetNull()), brushes(CGDIBrush::GetNull()),
      fonts(CGDIFont::GetNull()), paths(CPath::GetNull()), colourAttributes(CColourAttributes::GetNull()),
      transparencyAttributes(CTransparencyAttributes::GetNull()), clips(CClip::GetNull()) {}

CRenderContextStack::CRenderContextStack()  = default;
CRenderContextStack::~CRenderContextStack() = default;

template <class Setter, class... Values>
void CRenderContextStack::TellDevice(Setter setter, const Values&... values) {
    if (device)
        (*device.*setter)(values...);
}

bool CRenderContextStack::Create(std::unique_ptr<CDevice> newDevice) {
    device = std::move(newDevice);
    TellDevice(&CDevice::SetColourTransform, colourTransform.get());
    isDeviceNew = initialised;
    return true;
}

// The next page: what was pushed for all of them stays in force.
void CRenderContextStack::TellNewDevice() {
    if (!std::exchange(isDeviceNew, false))
        return;
    const auto tell = [&](const auto& stack, auto setter) {
        if (stack.IsTopOfHost()) // else the host may have told the device itself
            TellDevice(setter, stack.Top());
    };
    if (const PaperTexture& paper = stacks.paperTextures.Top(); stacks.paperTextures.IsTopOfHost())
        TellDevice(&CDevice::SetPaperTexture, paper.fill, paper.flag);
    tell(stacks.fonts, &CDevice::SetFont);
    tell(stacks.reColours, &CDevice::SetReColour);
    tell(stacks.shades, &CDevice::SetShade);
    tell(stacks.drawModes, &CDevice::SetDrawMode);
    tell(stacks.colourAttributes, &CDevice::SetColourAttributes);
    tell(stacks.transparencyAttributes, &CDevice::SetTransparencyAttributes);
}

void CRenderContextStack::NoteLeftovers(const Stacks& before) {
    const auto note = [&](auto stack) { (stacks.*stack).NoteLeftovers((before.*stack).Size()); };
    note(&Stacks::paperTextures);
    note(&Stacks::fonts);
    note(&Stacks::reColours);
    note(&Stacks::shades);
    note(&Stacks::drawModes);
    note(&Stacks::colourAttributes);
    note(&Stacks::transparencyAttributes);
}

void CRenderContextStack::Init() {
    if (initialised)
        return;
    stacks = Stacks();

    PushPen(CGDIPen::GetNull());
    PushBrush(CGDIBrush::GetNull());
    PushEdge(CGDIPen::GetNull());
    PushFont(CGDIFont::GetNull());
    PushPath(CPath::GetNull());
    PushShade(0);
    PushColourAttributes(CColourAttributes::GetNull());
    PushTransparencyAttributes(CTransparencyAttributes::GetNull());
    PushClip(CClip::GetNull());

    const auto seal = [](auto&... stack) { (stack.Seal(), ...); };
    seal(stacks.pens, stacks.brushes, stacks.edges, stacks.fonts, stacks.paths, stacks.shades,
         stacks.colourAttributes, stacks.transparencyAttributes, stacks.clips);

    stacks.mappedWorld.Push({});
    stacks.unmappedWorld.Push({});
    mapping = true;
    SetCurrentTransform();
    UpdateClipArea();
    initialised = true;
}

void CRenderContextStack::Destroy() {
    const CSynchronousRenderSession finished(this);
    device.reset();
    stacks           = Stacks();
    initialised      = false;
    mapping          = true;
    currentTransform = viewTransform;
    RemoveInvalidRegions(true);
}

// ---- Paint

void           CRenderContextStack::PushPen(const CGDIPen* pen) { stacks.pens.Push(OrNull(pen)); }
const CGDIPen* CRenderContextStack::PopPen() { return stacks.pens.Pop(); }
void           CRenderContextStack::PushBrush(const CGDIBrush* brush) { stacks.brushes.Push(OrNull(brush)); }
const CGDIBrush* CRenderContextStack::PopBrush() { return stacks.brushes.Pop(); }
void             CRenderContextStack::PushEdge(const CGDIPen* edge) { stacks.edges.Push(OrNull(edge)); }
const CGDIPen*   CRenderContextStack::PopEdge() { return stacks.edges.Pop(); }
void             CRenderContextStack::PushPath(const CPath* path) { stacks.paths.Push(OrNull(path)); }
const CPath*     CRenderContextStack::PopPath() { return stacks.paths.Pop(); }

template <class T, class Setter>
void CRenderContextStack::PushAndTell(AttributeStack<T>& stack, T value, Setter setter) {
    stack.Push(value);
    TellDevice(setter, value);
}

template <class T, class Setter>
T CRenderContextStack::PopAndTell(AttributeStack<T>& stack, Setter setter) {
    const T popped = stack.Pop();
    TellDevice(setter, stack.Top());
    return popped;
}

void CRenderContextStack::PushFont(const CGDIFont* font) {
    PushAndTell(stacks.fonts, OrNull(font), &CDevice::SetFont);
}
const CGDIFont* CRenderContextStack::PopFont() { return PopAndTell(stacks.fonts, &CDevice::SetFont); }

void CRenderContextStack::PushPaperTexture(const CFill* texture, int flag) {
    stacks.paperTextures.Push({texture, flag});
    TellDevice(&CDevice::SetPaperTexture, texture, flag);
}

const CFill* CRenderContextStack::PopPaperTexture() {
    const PaperTexture  popped = stacks.paperTextures.Pop();
    const PaperTexture& top    = stacks.paperTextures.Top();
    TellDevice(&CDevice::SetPaperTexture, top.fill, top.flag);
    return popped.fill;
}

bool CRenderContextStack::CurrentPaperTexture(const CFill** texture, int& flag) const {
    if (!TC_VERIFY(texture))
        return false;
    *texture = stacks.paperTextures.Top().fill;
    if (stacks.paperTextures.IsEmpty())
        return false;
    flag = stacks.paperTextures.Top().flag;
    return true;
}

bool              CRenderContextStack::IsNoFill() const { return CurrentBrush()->IsNone(); }
const CLineStyle* CRenderContextStack::LineStyle() const { return CurrentPen()->GetLineStyle(); }

// ---- Colour

void CRenderContextStack::PushColourMapper(const CColourMapper* mapper) { stacks.colourMappers.Push(mapper); }
const CColourMapper* CRenderContextStack::PopColourMapper() { return stacks.colourMappers.Pop(); }

void CRenderContextStack::PushReColour(const CColour* colour) {
    PushAndTell(stacks.reColours, colour, &CDevice::SetReColour);
}
const CColour* CRenderContextStack::PopReColour() {
    return PopAndTell(stacks.reColours, &CDevice::SetReColour);
}

void CRenderContextStack::PushShade(int shade) { PushAndTell(stacks.shades, shade, &CDevice::SetShade); }
int  CRenderContextStack::PopShade() { return PopAndTell(stacks.shades, &CDevice::SetShade); }

void CRenderContextStack::PushImageAdjustments(const CFilterParams* adjustments) {
    stacks.imageAdjustments.Push(adjustments);
}

const CFilterParams* CRenderContextStack::PopImageAdjustments() {
    const CSynchronousRenderSession finished(this);
    return stacks.imageAdjustments.Pop();
}

void CRenderContextStack::PushDrawMode(const CDrawMode* mode) {
    PushAndTell(stacks.drawModes, mode, &CDevice::SetDrawMode);
}

const CDrawMode* CRenderContextStack::PopDrawMode() {
    const CSynchronousRenderSession finished(this);
    return PopAndTell(stacks.drawModes, &CDevice::SetDrawMode);
}

void CRenderContextStack::PushColourAttributes(const CColourAttributes* attributes) {
    PushAndTell(stacks.colourAttributes, OrNull(attributes), &CDevice::SetColourAttributes);
}

const CColourAttributes* CRenderContextStack::PopColourAttributes() {
    return PopAndTell(stacks.colourAttributes, &CDevice::SetColourAttributes);
}

const CColourAttributes* CRenderContextStack::CurrentColourAttributes() const {
    const CColourAttributes* top = stacks.colourAttributes.Top();
    return top->IsSet() ? top : nullptr;
}

void CRenderContextStack::PushTransparencyAttributes(const CTransparencyAttributes* attributes) {
    PushAndTell(stacks.transparencyAttributes, OrNull(attributes), &CDevice::SetTransparencyAttributes);
}

const CTransparencyAttributes* CRenderContextStack::PopTransparencyAttributes() {
    return PopAndTell(stacks.transparencyAttributes, &CDevice::SetTransparencyAttributes);
}

const CTransparencyAttributes* CRenderContextStack::CurrentTransparencyAttributes() const {
    return stacks.transparencyAttributes.Top();
}

void CRenderContextStack::SetColourTransform(const CGDIColourTransform* transform) {
    colourTransform = HoldColourTransform(transform);
    TellDevice(&CDevice::SetColourTransform, colourTransform.get());
}

const CGDIColourTransform* CRenderContextStack::GetColourTransform() const {
    return device ? device->GetColourTransform() : nullptr;
}

// ---- Groups

void CRenderContextStack::PushLayerEffects(const CLayerEffects* effects) {
    stacks.layerEffects.Push(effects);
}
const CLayerEffects* CRenderContextStack::PopLayerEffects() { return stacks.layerEffects.Pop(); }

void    CRenderContextStack::PushLayer(const RenderContextLayer& layer) { stacks.layers.Push(layer); }
void    CRenderContextStack::PopLayer() { stacks.layers.Pop(); }
void    CRenderContextStack::PushAnimationObjectID(int32_t id) { stacks.animationIds.Push(id); }
int32_t CRenderContextStack::PopAnimationObjectID() { return stacks.animationIds.Pop(); }

// ---- Clip rectangles

void CRenderContextStack::PushClip(const CClip* clip) {
    stacks.clips.Push(OrNull(clip));
    TellDevice(&CDevice::SetFrameClipRect, GetFrameClipRect());
}

const CClip* CRenderContextStack::PopClip() {
    const CClip* popped = stacks.clips.Pop();
    if (popped)
        TellDevice(&CDevice::SetFrameClipRect, GetFrameClipRect());
    return popped;
}

CRect CRenderContextStack::GetFrameClipRect() const {
    CRect common = stacks.clips.Top()->GetClipRegion();
    for (const CClip* clip : stacks.clips)
        common.IntersectRect(common, clip->GetClipRegion());
    return common;
}

void CRenderContextStack::SetDeviceClipRect(const CRect& rect) {
    TellDevice(&CDevice::SetDeviceClipRect, rect);
}
CRect CRenderContextStack::GetDeviceClipRect() const {
    return device ? device->GetDeviceClipRect() : CRect();
}

void CRenderContextStack::AddDeviceClipRegion(const CRect& rect) {
    if (!rect.IsRectEmpty())
        TellDevice(&CDevice::PushClipRegion, rect);
}

void CRenderContextStack::RemoveDeviceClipRegions() { TellDevice(&CDevice::RemoveClipRegions); }

// ---- Clip areas

void CRenderContextStack::PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts,
                                       const ClipParameters* parameters) {
    if (!device)
        return;

    // No points, and counts that cannot be trusted, hide everything: the pop that follows must find an area.
    T2DPolyPolygon area;
    if (points && TC_VERIFY(!counts || CountsFit(*points, *counts)))
        area = ProcessClipArea(points, counts);
    const bool fine = AreUnitsVisible(viewTransform + T2DLtScale(GetVisiblePixels())) &&
                      FitsFineUnits(GetWorldTransform().ApplyToMaxRect(area.GetBBox()));
    const int          perUnit = fine ? FineLine::perUnit : 1;
    const T2DLtGeneral toArea  = GetWorldTransform() + T2DLtScale(perUnit);
    area.Transform(toArea);
    KeepClipArea(area, parameters, perUnit, [&] {
        ScaledClipParameters scaled(parameters, toArea.GetScale().GetX());
        scaled.perUnit = perUnit;
        device->PushClipArea(&area, parameters || fine ? &scaled : nullptr);
    });
}

void CRenderContextStack::KeepClipArea(const T2DPolyPolygon& area, const ClipParameters* parameters,
                                       int perUnit, const std::function<void()>& tellDevice) {
    const auto combined = std::make_shared<T2DPolyPolygon>(area);
    T2DFill    rule     = ClipParameters::GetFillRule(parameters);
    if (!stacks.clipAreas.IsEmpty()) {
        const CombinedClipArea& below = stacks.clipAreas.Top();
        T2DPolyPolygon          inUnits;
        if (below.perUnit != perUnit) {
            inUnits = *below.exact;
            inUnits.Transform(T2DLtScale(double(perUnit) / below.perUnit));
        }
        if (!T2DShapeMan::Intersect(area, rule, below.perUnit == perUnit ? *below.exact : inUnits, below.rule,
                                    combined.get()))
            combined->RemoveAll();
        rule = T2DFill::EvenOdd;
    }
    // A clip that leaves nothing must not look like no clip.
    if (combined->IsEmpty())
        *combined = T2DPolyPolygon(CRect());
    auto whole = combined;
    if (perUnit != 1) {
        whole = std::make_shared<T2DPolyPolygon>(*combined);
        whole->Transform(T2DLtScale(1. / perUnit));
    }
    stacks.clipAreas.Push({whole, whole->GetBBox(), rule, combined, perUnit});
    try {
        tellDevice();
    } catch (...) {
        stacks.clipAreas.Pop();
        throw;
    }
    UpdateClipArea();
}

void CRenderContextStack::PopClipArea() {
    if (stacks.clipAreas.IsEmpty())
        return;
    stacks.clipAreas.Pop();
    TellDevice(&CDevice::PopClipArea);
    UpdateClipArea();
}

T2DPolyPolygon CRenderContextStack::ProcessClipArea(const T2DArrayPoint* points, const CArray<int>* counts) {
    if (!points)
        return {};
    return counts ? T2DPolyPolygon(*points, *counts) : T2DPolyPolygon(*points);
}

void CRenderContextStack::UpdateClipArea() {
    static const auto none =
        std::make_shared<const T2DPolyPolygon>(); // made at the first device, not at a pop
    TellDevice(&CDevice::ShareClipArea, stacks.clipAreas.IsEmpty() ? none : stacks.clipAreas.Top().polygons);
}

// ---- Transforms

auto CRenderContextStack::GetWorldStack() const -> const AttributeStack<WorldTransform>& {
    return mapping ? stacks.mappedWorld : stacks.unmappedWorld;
}

auto CRenderContextStack::WorldStack() -> AttributeStack<WorldTransform>& {
    return mapping ? stacks.mappedWorld : stacks.unmappedWorld;
}

void CRenderContextStack::SetViewTransform(const T2DLtGeneral& transform) {
    viewTransform = transform;
    SetCurrentTransform();
}

void CRenderContextStack::SetWorldTransform(const T2DLtGeneral& transform) {
    const T2DLtGeneral copy = transform; // it may be the stack's own top
    WorldStack().Clear();
    PushWorldTransform(copy);
}

void CRenderContextStack::PushWorldTransform(const T2DLtGeneral& transform) {
    WorldStack().Push({transform, transform + GetWorldStack().Top().combined});
    SetCurrentTransform();
    UpdateMeshTransformPair(false);
}

T2DLtGeneral CRenderContextStack::PopWorldTransform() {
    if (GetWorldStack().Size() <= 1)
        return {};
    const WorldTransform popped = WorldStack().Pop();
    SetCurrentTransform();
    UpdateMeshTransformPair(true);
    return popped.own;
}

void CRenderContextStack::SetCurrentTransform() {
    const T2DLtGeneral& world = stacks.mappedWorld.Top().combined;
    currentTransform          = mapping ? world + viewTransform : stacks.unmappedWorld.Top().combined;
    TellDevice(&CDevice::SetCurrentTransform, currentTransform);
    TellDevice(&CDevice::SetViewTransform, viewTransform);
    TellDevice(&CDevice::SetWorldTransform, world);
}

T2DLtGeneral CRenderContextStack::GetVisibleTransform() const {
    return GetCurrentTransform() + T2DLtScale(GetVisiblePixels());
}

bool CRenderContextStack::NeedsFineUnits(const CRect& box) const {
    return AreUnitsVisible(GetVisibleTransform()) && FitsFineUnits(box);
}

bool CRenderContextStack::SetMapMode(bool on) {
    const bool previous = std::exchange(mapping, on);
    if (previous != on)
        SetCurrentTransform();
    return previous;
}

// ---- Warps

void CRenderContextStack::PushMesh(const T2DMesh_Net* mesh) {
    if (TC_VERIFY(device))
        stacks.meshes.Push({mesh, 0});
}

const T2DMesh_Net* CRenderContextStack::PopMesh() {
    TC_VERIFY(stacks.meshes.CanPop());
    return stacks.meshes.Pop().mesh;
}

void CRenderContextStack::UpdateMeshTransformPair(bool popped) {
    if (!stacks.meshes.IsEmpty())
        stacks.meshes.begin()->transforms += popped ? -1 : 1;
}

// ---- After an exception

void CRenderContextStack::PopTo(Stacks before, bool wasMapping) {
    const auto popTo = [this](auto& stack, const auto& earlier, auto pop) {
        const size_t pushed = std::max(stack.Size(), earlier.Size()) - earlier.Size();
        std::fill_n(stack.begin(), pushed, earlier.Top()); // a pop tells the device what lies beneath
        for (size_t i = 0; i < pushed; ++i)
            (this->*pop)();
    };
    using Context = CRenderContextStack;
    popTo(stacks.pens, before.pens, &Context::PopPen);
    popTo(stacks.edges, before.edges, &Context::PopEdge);
    popTo(stacks.brushes, before.brushes, &Context::PopBrush);
    popTo(stacks.fonts, before.fonts, &Context::PopFont);
    popTo(stacks.paths, before.paths, &Context::PopPath);
    popTo(stacks.paperTextures, before.paperTextures, &Context::PopPaperTexture);
    popTo(stacks.colourMappers, before.colourMappers, &Context::PopColourMapper);
    popTo(stacks.reColours, before.reColours, &Context::PopReColour);
    popTo(stacks.shades, before.shades, &Context::PopShade);
    popTo(stacks.colourAttributes, before.colourAttributes, &Context::PopColourAttributes);
    popTo(stacks.transparencyAttributes, before.transparencyAttributes, &Context::PopTransparencyAttributes);
    popTo(stacks.imageAdjustments, before.imageAdjustments, &Context::PopImageAdjustments);
    popTo(stacks.drawModes, before.drawModes, &Context::PopDrawMode);
    popTo(stacks.layerEffects, before.layerEffects, &Context::PopLayerEffects);
    popTo(stacks.layers, before.layers, &Context::PopLayer);
    popTo(stacks.animationIds, before.animationIds, &Context::PopAnimationObjectID);
    popTo(stacks.clips, before.clips, &Context::PopClip);
    popTo(stacks.clipAreas, before.clipAreas, &Context::PopClipArea);

    std::swap(stacks.mappedWorld, before.mappedWorld);
    std::swap(stacks.unmappedWorld, before.unmappedWorld);
    std::swap(stacks.meshes, before.meshes);
    mapping = wasMapping;
    SetCurrentTransform();
}

// ---- Invalid areas

void CRenderContextStack::AddInvalidRegion(const CRect& rect, bool combineWithNext, bool alignToView,
                                           bool addToDevice) {
    CRect area = rect;
    if (alignToView)
        area = viewTransform.GetInverse().ApplyTo(viewTransform.ApplyTo(rect, false), false);
    invalidAreas.push_front({area, combineWithNext});
    if (addToDevice)
        AddDeviceClipRegion(viewTransform.ApplyTo(area, false));
}

void CRenderContextStack::RemoveInvalidRegions(bool alsoFromDevice) {
    invalidAreas.clear();
    if (alsoFromDevice)
        RemoveDeviceClipRegions();
}

} // namespace TovixGDI
