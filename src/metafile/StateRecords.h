// The records that change the drawing state for those that follow. Rectangles are in the units of their
// group.
#pragma once

#include "src/colour/Colour.h"
#include "src/metafile/MetafileRecord.h"

namespace TovixGDI {

struct RenderContextLayer;

class TMRPushBlendBackground : public RecordKind<TMRPushBlendBackground> {
    TOVIX_RECORD(TMRPushBlendBackground)
    explicit TMRPushBlendBackground(const CRect& rect) : logicalRect(rect) {}

    CRect       GetBBox() const override { return logicalRect; }
    StackChange GetStackChange() const override { return {StackChange::BlendBackgrounds, 1}; }

    CRect logicalRect;
};

class TMRPopBlendBackground : public RecordKind<TMRPopBlendBackground> {
    TOVIX_RECORD(TMRPopBlendBackground)
    explicit TMRPopBlendBackground(bool retain) : retainHint(retain) {}

    CRect       GetBBox() const override { return {}; }
    StackChange GetStackChange() const override { return {StackChange::BlendBackgrounds, -1}; }

    bool retainHint = false;
};

class TMRPushLayer : public RecordKind<TMRPushLayer> {
    TOVIX_RECORD(TMRPushLayer)
    TMRPushLayer(const RenderContextLayer&, const T2DLtGeneral& deviceToLogical);

    CRect       GetBBox() const override { return logicalRect; }
    StackChange GetStackChange() const override { return {StackChange::Layers, 1}; }

    CRect logicalRect; // four zeros: everywhere
    int   opacity  = 255;
    bool  knockout = false, isolatedBlending = false;
    int   blendMode = Fill::Normal;
};

class TMRPopLayer : public RecordKind<TMRPopLayer> {
    TOVIX_RECORD(TMRPopLayer)

    CRect       GetBBox() const override { return {}; }
    StackChange GetStackChange() const override { return {StackChange::Layers, -1}; }
};

// Without a colour it ends a recolouring. On render targets it colours pictures only.
class TMRReColour : public RecordKind<TMRReColour> {
    TOVIX_RECORD(TMRReColour)
    explicit TMRReColour(const CColour* given) : colour(given ? given->CloneGDI() : nullptr) {}

    CRect       GetBBox() const override { return {}; }
    StackChange GetStackChange() const override { return {StackChange::ReColours, colour ? 1 : -1}; }

    const CColour* GetColour(const CColourMapper*) const;

    std::shared_ptr<const CColour> colour;
};

// Pushes a clip area for each item of its outline; without items it pops one.
class TMRClipOutline : public RecordKind<TMRClipOutline> {
    TOVIX_RECORD(TMRClipOutline)
    TMRClipOutline(const T2DOutline& areas, const CArray<int>& modes, const CArray<int>& widths)
        : outline(areas), fillModes(modes), feathers(widths) {}

    CRect       GetBBox() const override { return outline.GetBBox(); }
    CRect       GetClipBox() const override; // what the boxes of its items have in common, if anything
    bool        IsClip() const override { return true; }
    StackChange GetStackChange() const override {
        return {StackChange::ClipAreas, outline.items.empty() ? -1 : outline.GetSize()};
    }

    TMRClipOutline GetArea(size_t) const; // by itself

    T2DOutline  outline;
    CArray<int> fillModes, feathers; // of each item; where they are short, ALTERNATE and 0
};

// Limits the bounds and what a render context calls visible, but clips nothing.
class TMRClipRect : public RecordKind<TMRClipRect> {
    TOVIX_RECORD(TMRClipRect)
    explicit TMRClipRect(const CRect& given) : rect(given) {}

    CRect GetBBox() const override { return rect; }
    bool  IsClip() const override { return true; }

    CRect rect;
};

} // namespace TovixGDI
