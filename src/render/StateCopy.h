// For kinds of render context that have a part of their page drawn on another one
#pragma once

#include "src/render/RenderContext.h"

namespace TovixGDI {

// What a renderer found when its page began, and must find again when it draws the page once more. The
// attributes are borrowed: the host keeps them pushed until its page has been rendered.
struct PageStart {
    PageStart() = default;

    // The device keeps its clip areas in the space that the transform leads to from the world.
    explicit PageStart(const CRenderContext&, const T2DLtGeneral& toClipAreas = {});

    void RestoreModes(CRenderContext&) const;
    void ApplyTo(CRenderContext& fresh) const; // the modes, and all that was pushed

    DWORD                                   flags              = 0;
    int                                     fillMode           = ALTERNATE;
    bool                                    fillUnclosedCurves = false;
    CRect                                   logicalClip;
    Kernel::CPtr<const CGDIColourTransform> colours;

private:
    CRenderContextStack::Stacks     pushed;
    bool                            mapping = true;
    T2DLtGeneral                    view, toClipAreas;
    std::optional<CRect>            frameClip; // nothing: none
    std::shared_ptr<const ClipArea> clipAreas;
};

// Does what is rendered later hide something of an earlier go? Pages that meet share the pixels of the fold.
inline bool HidesEarlier(const CRect& earlier, const CRect& later, double pixel = 1) {
    CRect common;
    return common.IntersectRect(earlier, later) && common.Width() > pixel && common.Height() > pixel;
}

// The brush, and all that changes the colours of fills and pictures; borrowed
void PushColourState(const CRenderContext& from, CRenderContext& to);
void PopColourState(CRenderContext&);

// Does what lies beneath show through the fill? A picture gets holes from the context's key, and its opacity
// from the context's recolouring.
bool HasAlphaOn(const CRenderContext&, const CFill&);

// A mesh bends in the coordinates of the time when it was pushed, so they go in the order in which they came.
// The other's view is taken to start with ours.
template <class WorldStack>
void PushTransformsAndMeshes(const T2DLtGeneral& first, const WorldStack& world,
                             const AttributeStack<MeshTransformPair>& meshes, CRenderContext& to) {
    to.SetWorldTransform(first);

    const auto newer = [](const MeshTransformPair& pair) { return ptrdiff_t(std::max(pair.transforms, 0)); };
    ptrdiff_t  kept  = 0; // for the meshes that are still to come
    for (const MeshTransformPair& pair : meshes)
        kept += newer(pair);

    auto       next       = world.end();
    const auto pushWorlds = [&] {
        while (next - world.begin() > kept)
            to.PushWorldTransform((--next)->own);
    };
    pushWorlds();
    for (auto pair = meshes.end(); pair != meshes.begin();) {
        to.PushMesh((--pair)->mesh);
        kept -= newer(*pair);
        pushWorlds();
    }
}

template <class WorldStack>
void PushTransformsAndMeshes(const CRenderContext& from, const WorldStack& world, CRenderContext& to) {
    PushTransformsAndMeshes(from.IsMapping() ? T2DLtGeneral() : from.GetViewTransform().GetInverse(), world,
                            from.GetMeshStack(), to);
}

} // namespace TovixGDI
