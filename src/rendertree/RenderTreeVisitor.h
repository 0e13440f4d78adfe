#pragma once

#include "src/rendertree/AbortFlag.h"
#include "src/rendertree/TreeNode.h"

namespace TovixGDI {

// Walks a render tree in drawing order and stops before the next node once its flag is aborting. Unless their
// own visits are overridden, all shapes arrive at the protected VisitPolyPolygon and VisitPolyCurve.
// One thread uses a visitor; copies share the flag.
class RenderTreeVisitor {
public:
    explicit RenderTreeVisitor(AbortFlag* = nullptr); // null: one of its own
    RenderTreeVisitor(const RenderTreeVisitor&)            = default;
    RenderTreeVisitor& operator=(const RenderTreeVisitor&) = default;
    virtual ~RenderTreeVisitor()                           = default;

    void       SetAbortFlag(AbortFlag*); // a counted one, as all flags are
    AbortFlag* GetAbortFlag() const { return abortFlag.get(); }
    void       Abort() { abortFlag->Abort(); }
    bool       IsAborting() const { return abortFlag->IsAborting(); }

    void SetCanPumpUI() { canPump = true; } // only on the thread of the user interface

    void VisitTree(const RenderTree*);

    virtual void VisitRoot(const TreeNodeRoot* node) { VisitGroupNode(node); }
    virtual void VisitDeviceClipRect(const TreeNodeDeviceClipRect* node) { VisitGroupNode(node); }
    virtual void VisitClipAreaCurve(const TreeNodeClipAreaCurve* node) { VisitGroupNode(node); }
    virtual void VisitClipAreaPolygon(const TreeNodeClipAreaPolygon* node) { VisitGroupNode(node); }
    virtual void VisitSimpleGroup(const TreeNodeSimpleGroup* node) { VisitGroupNode(node); }
    virtual void VisitBlendTexture(const TreeNodeBlendTexture* node) { VisitGroupNode(node); }
    virtual void VisitTransparencyGroup(const TreeNodeTransparencyGroup* node) { VisitGroupNode(node); }
    virtual void VisitDistortion(const TreeNodeDistortion* node) { VisitGroupNode(node); }
    virtual void VisitBlendBackground(const TreeNodeBlendBackground* node) { VisitGroupNode(node); }
    virtual void VisitLayer(const TreeNodeLayer* node) { VisitBlendBackground(node); }

    virtual void VisitLine(const TreeNodeLine* node) { VisitGeometry(node); }
    virtual void VisitRectangle(const TreeNodeRectangle* node) { VisitGeometry(node); }
    virtual void VisitPolygon(const TreeNodePolygon* node) { VisitGeometry(node); }
    virtual void VisitPolyPolygon(const TreeNodePolyPolygon* node) { VisitGeometry(node); }
    virtual void VisitOutline(const TreeNodeOutline* node) { VisitGeometry(node); }
    virtual void VisitEllipse(const TreeNodeEllipse* node) { VisitGeometry(node); }
    virtual void VisitCurve(const TreeNodeCurve* node) { VisitGeometry(node); }
    virtual void VisitPolyCurve(const TreeNodePolyCurve* node) { VisitGeometry(node); }
    virtual void VisitPolyPolyCurve(const TreeNodePolyPolyCurve* node) { VisitGeometry(node); }

    virtual void VisitText(const TreeNodeText* node) { VisitDrawNode(node); }
    virtual void VisitBitmap(const TreeNodeBitmap* node) { VisitDrawNode(node); }
    virtual void VisitTiledFrame(const TreeNodeTiledFrame* node) { VisitDrawNode(node); }

protected:
    // In the node's own units. The poly-curve may be one that nobody counts.
    virtual void VisitPolyPolygon(const TreeNodeGraphic* node, const CPoint*, const int* /*counts*/,
                                  int /*polygons*/, bool /*closed*/) {
        VisitDrawNode(node);
    }
    virtual void VisitPolyCurve(const TreeNodeGraphic* node, const T2DPolyCurve*) { VisitDrawNode(node); }

    virtual void VisitChildren(const TreeNodeGroup*);
    virtual void VisitGroupNode(const TreeNodeGroup* node) { VisitChildren(node); }
    virtual void VisitDrawNode(const TreeNode*) {}

    void VisitGeometry(const TreeNodeGraphic*); // each part, as polygons or curves
    void VisitPolyPolyCurve(const TreeNodeGraphic*, const T2DPolyPolyCurve*);
    void VisitTextAsVector(const TreeNodeText* node) { VisitGeometry(node); }

    bool PumpUI(); // if it may, at most ten times a second. True: it is aborting.

private:
    Kernel::CPtr<AbortFlag> abortFlag;
    bool                    canPump  = false;
    DWORD                   lastPump = 0;
};

// A walk that changes the tree. It must be alone.
class RenderTreeMutator {
public:
    virtual ~RenderTreeMutator() = default;

    virtual void VisitRoot(TreeNodeRoot*) = 0;
};

} // namespace TovixGDI
