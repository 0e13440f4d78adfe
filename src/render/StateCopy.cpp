#include "src/render/StateCopy.h"

#include "src/attributes/Clip.h"
#include "src/fills/Fill.h"

#include <algorithm>

namespace TovixGDI {

PageStart::PageStart(const CRenderContext& context, const T2DLtGeneral& toClipAreas)
    : flags(context.GetRCFlags()), fillMode(context.GetPolyFillMode()),
      fillUnclosedCurves(context.IsFillUnclosedCurves()), logicalClip(context.GetLogicalClipRect()),
      colours(context.GetColourTransform()), pushed(context.GetStacks()), mapping(context.IsMapping()),
      view(context.GetViewTransform()), toClipAreas(toClipAreas),
      clipAreas(context.GetDevice() ? context.GetDevice()->GetState().clipAreas : nullptr) {
    if (!std::ranges::all_of(pushed.clips, &CClip::IsNone))
        frameClip = context.GetFrameClipRect();
}

void PageStart::RestoreModes(CRenderContext& context) const {
    context.SetRCFlags(flags);
    context.SetPolyFillMode(fillMode);
    context.SetFillUnclosedCurves(fillUnclosedCurves);
    context.SetLogicalClipRect(logicalClip);
    context.SetColourTransform(colours.get());
}

void PageStart::ApplyTo(CRenderContext& fresh) const {
    RestoreModes(fresh);
    if (frameClip)
        fresh.SetDeviceClipRect((view.GetInverse() + fresh.GetViewTransform()).ApplyToMaxRect(*frameClip));
    fresh.SetWorldTransform({});
    PushClipAreas(clipAreas.get(), toClipAreas, fresh);
    PushTransformsAndMeshes(mapping ? T2DLtGeneral() : view.GetInverse(),
                            mapping ? pushed.mappedWorld : pushed.unmappedWorld, pushed.meshes, fresh);

    fresh.PushPen(pushed.pens.Top());
    fresh.PushBrush(pushed.brushes.Top());
    fresh.PushEdge(pushed.edges.Top());
    fresh.PushFont(pushed.fonts.Top());
    fresh.PushPath(pushed.paths.Top());
    if (const auto& paper = pushed.paperTextures.Top(); paper.fill)
        fresh.PushPaperTexture(paper.fill, paper.flag);
    fresh.PushColourMapper(pushed.colourMappers.Top());
    fresh.PushReColour(pushed.reColours.Top());
    fresh.PushShade(pushed.shades.Top());
    fresh.PushColourAttributes(pushed.colourAttributes.Top());
    fresh.PushTransparencyAttributes(pushed.transparencyAttributes.Top());
    fresh.PushImageAdjustments(pushed.imageAdjustments.Top());
    fresh.PushDrawMode(pushed.drawModes.Top());
}

void PushColourState(const CRenderContext& from, CRenderContext& to) {
    to.PushBrush(from.CurrentBrush());
    to.PushShade(from.CurrentShade());
    to.PushReColour(from.CurrentReColour());
    to.PushColourAttributes(from.CurrentColourAttributes());
    to.PushTransparencyAttributes(from.CurrentTransparencyAttributes());
    to.PushImageAdjustments(from.CurrentImageAdjustments());
    to.PushDrawMode(from.CurrentDrawMode());
}

void PopColourState(CRenderContext& context) {
    context.PopDrawMode();
    context.PopImageAdjustments();
    context.PopTransparencyAttributes();
    context.PopColourAttributes();
    context.PopReColour();
    context.PopShade();
    context.PopBrush();
}

bool HasAlphaOn(const CRenderContext& context, const CFill& fill) {
    return fill.HasAlphaChannel({.recolour               = context.CurrentReColour(),
                                 .transparencyAttributes = context.CurrentTransparencyAttributes()});
}

} // namespace TovixGDI
