/*
 * Plays the records that alter the stacks and clip of a render context or render target rather
 * than draw. Rectangles of layers and blend backgrounds are kept in logical units and mapped with
 * the transform in force at the time of playing. Blend backgrounds and layers have separate
 * records for push and pop, whereas a clip outline without items and a recolouring without a
 * colour are themselves the pops. Pushes and pops must balance over a sequence of records.
 * Recolouring and clip rectangles act on a render context only.
 */
#include "src/metafile/StateRecords.h"

#include "src/colour/ColourMapper.h"
#include "src/metafile/RecordFields.h"
#include "src/render/RenderContext.h"
#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {
namespace {

// What no state record uses of the arguments of Play
using Paint  = const CFill*;
using Mapper = const CColourMapper*;
using Brush  = const CGDIBrush*;
using Pen    = const CGDIPen*;

// A layer without an area has none wherever it is played.
CRect MapArea(const CRect& rect, const T2DLtGeneral& transform) {
    // The all-zero rectangle is the sign for "no area". A transform that shifts by 10 would make
    // it (10, 10, 10, 10), which no longer equals CRect().
    return rect == CRect() ? rect : transform.ApplyTo(rect, false);
}

// push(polygons, fill mode, feather). Every item must push an area, for its pop will take one.
template <class Push>
void ForEachArea(const TMRClipOutline& record, Push push) {
    // Stands in for an item without polygons: it has points but no height, so it encloses nothing,
    // and the push still takes place.
    static const T2DPolyPolygon nothing(CRect(0, 0, 1, 0));
    for (size_t i = 0; i < record.outline.items.size(); ++i) {
        const T2DPolyPolygon& polygons = record.outline.items[i].polygons;
        // Either list may be shorter than the outline. With three items and fillModes of just
        // WINDING, items 1 and 2 get ALTERNATE, as does any stored value other than WINDING. A
        // missing feather is 0.
        push(polygons.IsEmpty() ? nothing : polygons,
             i < record.fillModes.size() && record.fillModes[i] == WINDING ? WINDING : ALTERNATE,
             i < record.feathers.size() ? record.feathers[i] : 0);
    }
}

} // namespace

// ---- Blend backgrounds

TOVIX_RECORD_IMPL(TMRPushBlendBackground, Field(&TMRPushBlendBackground::logicalRect, "LogicalRect").Always())

void TMRPushBlendBackground::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    context->PushBlendBackground(context->GetCurrentTransform().ApplyTo(logicalRect, false));
}

void TMRPushBlendBackground::Play(IRenderTarget* target, Paint, Paint, Mapper, Brush, Pen) const {
    target->PushBlendBackground(target->GetWorldToDeviceTransform().ApplyTo(logicalRect, false));
}

TOVIX_RECORD_IMPL(TMRPopBlendBackground, Field(&TMRPopBlendBackground::retainHint, "RetainHint").Always())

void TMRPopBlendBackground::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    context->PopBlendBackground(retainHint);
}
void TMRPopBlendBackground::Play(IRenderTarget* target, Paint, Paint, Mapper, Brush, Pen) const {
    target->PopBlendBackground(retainHint);
}

// ---- Layers

TOVIX_RECORD_IMPL(TMRPushLayer, Field(&TMRPushLayer::logicalRect, "LogicalRect").Always(),
                  Field(&TMRPushLayer::opacity, "Opacity").Default(255).Always(),
                  Field(&TMRPushLayer::knockout, "Knockout").Always(),
                  Field(&TMRPushLayer::isolatedBlending, "IsolatedBlending").Always(),
                  Field(&TMRPushLayer::blendMode, "BlendMode").Always())

TMRPushLayer::TMRPushLayer(const RenderContextLayer& layer, const T2DLtGeneral& deviceToLogical)
    : logicalRect(layer.rect.IsRectEmpty() ? CRect() : deviceToLogical.ApplyTo(layer.rect, false)),
      opacity(layer.opacity), knockout(layer.knockout), isolatedBlending(layer.isolatedBlending),
      blendMode(layer.blendMode) {}

void TMRPushLayer::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    // The reverse of the constructor, which took the rectangle from device to logical units. The
    // blend mode may come from a file as any number, so it goes through ValidBlendMode first. The
    // values are given by position and must follow the member order of RenderContextLayer.
    context->PushLayer({MapArea(logicalRect, context->GetCurrentTransform()), opacity, knockout,
                        isolatedBlending, Fill::ValidBlendMode(blendMode)});
}

void TMRPushLayer::Play(IRenderTarget* target, Paint, Paint, Mapper, Brush, Pen) const {
    target->PushTransparencyGroup(MapArea(logicalRect, target->GetWorldToDeviceTransform()),
                                  {.blendMode = Fill::ValidBlendMode(blendMode),
                                   .opacity   = BYTE(opacity),
                                   .knockout  = knockout,
                                   .isolated  = isolatedBlending});
}

TOVIX_RECORD_IMPL(TMRPopLayer)

void TMRPopLayer::Play(CRenderContext* context, Paint, Paint, Mapper) const { context->PopLayer(); }
void TMRPopLayer::Play(IRenderTarget* target, Paint, Paint, Mapper, Brush, Pen) const {
    target->PopTransparencyGroup();
}

// ---- Recolouring

TOVIX_RECORD_IMPL(TMRReColour, ChildField<IfUnreadable::Keep>(&TMRReColour::colour, "Colour"))

const CColour* TMRReColour::GetColour(Mapper mapper) const {
    // The mapper is searched by RGB value. Without a mapper, or without an entry for that value,
    // the record's own colour is used, which is null for a record that pops.
    const CColour* mapped = nullptr;
    return colour && mapper && mapper->LookupRGBColour(colour->GetRGB(), mapped) ? mapped : colour.get();
}

void TMRReColour::Play(CRenderContext* context, Paint, Paint, Mapper mapper) const {
    if (const CColour* const shown = GetColour(mapper))
        context->PushReColour(shown);
    else
        context->PopReColour();
}

// Neither push nor pop reaches a render target, so leaving both out keeps the sequence balanced.
void TMRReColour::Play(IRenderTarget*, Paint, Paint, Mapper, Brush, Pen) const {}

// ---- Clips

TOVIX_RECORD_IMPL(TMRClipOutline, Field(&TMRClipOutline::outline, "Outline"),
                  ArrayField(&TMRClipOutline::fillModes, "FillModes"),
                  ArrayField(&TMRClipOutline::feathers, "Feathers"))

CRect TMRClipOutline::GetClipBox() const {
    // Narrows the box area by area, as all of them are in force together. From 0 to 100, areas
    // spanning 0 to 60 and 40 to 100 leave 40 to 60. IntersectRect answers false for an area that
    // does not meet the box, and the box then stays as it was, so the result is a bound and not
    // the exact clip.
    CRect common = GetBBox();
    for (const T2DOutline::Item& area : outline.items)
        if (CRect narrower; narrower.IntersectRect(common, area.polygons.GetBBox()))
            common = narrower;
    return common;
}

// The index must be below the number of items; it is not checked. Where a list is too short its
// copy stays empty, so ForEachArea falls back to the same defaults as for the whole record.
TMRClipOutline TMRClipOutline::GetArea(size_t i) const {
    TMRClipOutline area;
    area.outline.items = {outline.items[i]};
    if (i < fillModes.size())
        area.fillModes = {fillModes[i]};
    if (i < feathers.size())
        area.feathers = {feathers[i]};
    return area;
}

void TMRClipOutline::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    // An empty outline pops once, and the loop below then has nothing to push. An outline of three
    // items pushes three areas.
    if (outline.items.empty())
        context->PopClipArea();
    ForEachArea(*this, [&](const T2DPolyPolygon& area, int mode, int feather) {
        // Feather comes before mode here, but after it in the version for render targets. Both are
        // int, so swapping them would still compile.
        const ClipParameters parameters(nullptr, feather, mode);
        context->PushClipArea(&area.points, &area.counts, &parameters);
    });
}

void TMRClipOutline::Play(IRenderTarget* target, Paint, Paint, Mapper, Brush, Pen) const {
    if (outline.items.empty())
        target->PopClipArea();
    ForEachArea(*this, [&](const T2DPolyPolygon& area, int mode, int feather) {
        // The cast keeps the number, so RenderTargetFillMode must number its modes as ALTERNATE
        // and WINDING are numbered. ForEachArea passes no other value.
        target->PushClipArea(area, {RenderTargetFillMode::Type(mode), feather});
    });
}

TOVIX_RECORD_IMPL(TMRClipRect, Field(&TMRClipRect::rect, "Rect").Always())

void TMRClipRect::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    // Handed over in logical units, so unlike the rectangles of layers it is not mapped here.
    context->SetLogicalClipRect(rect);
}
void TMRClipRect::Play(IRenderTarget*, Paint, Paint, Mapper, Brush, Pen) const {}

} // namespace TovixGDI
