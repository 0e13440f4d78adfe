#include "src/render/StateCopy.h"

namespace TovixGDI {

PageStart::PageStart(const CRenderContext& context)
    : world(context.GetWorldTransform()), logicalClip(context.GetLogicalClipRect()),
      drawMode(context.CurrentDrawMode()), colours(context.GetColourTransform()), flags(context.GetRCFlags()),
      fillMode(context.GetPolyFillMode()), fillUnclosedCurves(context.IsFillUnclosedCurves()) {}

void PageStart::RestoreModes(CRenderContext& context) const {
    context.SetRCFlags(flags);
    context.SetPolyFillMode(fillMode);
    context.SetFillUnclosedCurves(fillUnclosedCurves);
    context.SetLogicalClipRect(logicalClip);
    context.SetColourTransform(colours.get());
}

void PageStart::ApplyTo(CRenderContext& fresh) const {
    RestoreModes(fresh);
    fresh.SetWorldTransform(world);
    fresh.PushDrawMode(drawMode);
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

} // namespace TovixGDI
