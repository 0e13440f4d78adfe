#pragma once

#include "src/rendertree/RenderTreeVisitor.h"

namespace TovixGDI {

// Replays a render tree onto a render target, under the target's view transform. The target's attributes and
// world transform are replaced. The tree's colour transform, if it has one, takes the place of the target's
// for the time of the replay. Several visitors may replay one tree at once, each onto a target of its own.
class RenderTargetRenderTreeVisitor : public RenderTreeVisitor {
public:
    // Nodes beside the clip, which is in the pixels of the recording, are skipped.
    explicit RenderTargetRenderTreeVisitor(Kernel::CPtr<IRenderTarget>);
    RenderTargetRenderTreeVisitor(Kernel::CPtr<IRenderTarget>, const CRect& clip, AbortFlag*);
    RenderTargetRenderTreeVisitor(IRenderTarget& borrowed, const CRect& clip, AbortFlag*);

    // One node within the clips and groups that it lies in: over all that is drawn before it, or alone
    void VisitWithBelow(const TreeNode* node) { VisitUpTo(node, true); }
    void VisitWithParents(const TreeNode* node) { VisitUpTo(node, false); }

    // At first on. Off, only those are replayed that the wanted node is, or lies in.
    void SetShowHiddenLayers(bool on) { showsHiddenLayers = on; }

    // At first off. On, the target's colour transform holds over the tree's, also where it is none: an output
    // knows better where it leads than a screen that recorded for itself.
    void SetKeepColours(bool on) { keepsColours = on; }

    void VisitRoot(const TreeNodeRoot*) override;
    void VisitDeviceClipRect(const TreeNodeDeviceClipRect*) override;
    void VisitClipAreaCurve(const TreeNodeClipAreaCurve*) override;
    void VisitClipAreaPolygon(const TreeNodeClipAreaPolygon*) override;
    void VisitBlendTexture(const TreeNodeBlendTexture*) override;
    void VisitTransparencyGroup(const TreeNodeTransparencyGroup*) override;
    void VisitDistortion(const TreeNodeDistortion*) override;
    void VisitBlendBackground(const TreeNodeBlendBackground*) override;
    void VisitLayer(const TreeNodeLayer*) override;
    void VisitEllipse(const TreeNodeEllipse*) override;
    void VisitText(const TreeNodeText*) override;
    void VisitBitmap(const TreeNodeBitmap*) override;
    void VisitTiledFrame(const TreeNodeTiledFrame*) override;

    using RenderTreeVisitor::VisitPolyCurve;
    using RenderTreeVisitor::VisitPolyPolygon;

protected:
    void VisitPolyPolygon(const TreeNodeGraphic*, const CPoint*, const int* counts, int polygons,
                          bool closed) override;
    void VisitPolyCurve(const TreeNodeGraphic*, const T2DPolyCurve*) override;
    void VisitChildren(const TreeNodeGroup*) override;

    void SetState(const TreeNode*);

private:
    // A target counts the transforms that are pushed within a distortion. So those of nodes are pushed and
    // popped, relative to the space of the innermost one.
    struct Space {
        const T2DLtGeneral* base   = nullptr; // null: the page
        const T2DLtGeneral* pushed = nullptr; // null: none is
    };

    void  VisitUpTo(const TreeNode*, bool withBelow);
    void  VisitSiblings(const TreeNode* first, const TreeNode* end);
    void  VisitClipped(const TreeNodeGroup*, const RenderTargetClipAreaOptions&); // and ends the clip area
    void  SetTransform(const T2DLtGeneral*);
    bool  PushGroup(const TreeNodeTransparencyGroup&);
    CRect GetGroupRect(const TreeNode&) const;
    int   AlignToPixels(T2DArrayPoint&, const CGDIPen&) const; // gives how many units each then has

    IRenderTarget*              target;
    Kernel::CPtr<IRenderTarget> heldTarget;
    CRect                       clip; // right before left: not set
    const RenderTreeState*      state = nullptr;
    Space                       space;
    int                         softClips = 0; // clip areas around what is visited whose edge fades

    std::vector<const TreeNode*> path; // from the node that is wanted up to the one that is visited next
    const TreeNode*              alone      = nullptr; // the wanted node, if nothing beneath it is drawn
    bool                         drawsBelow = false, showsHiddenLayers = true, keepsColours = false;
};

} // namespace TovixGDI
