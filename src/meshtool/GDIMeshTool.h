// The editor of a mesh net. A host derives one for each window, passes on the window's mouse and key
// messages, and calls Draw(context, false) when it paints. The tool itself draws nothing while the user
// works: it tells the host what to paint again. Mouse points and the mesh rectangle are logical; distances
// for picking are device pixels. All of it runs on the window's thread, and nobody else may change the net
// during a drag.
#pragma once

#include "platform/gdi/Wnd.h"
#include "platform/geometry/Polygon.h"
#include "src/meshtool/GDIMeshToolItems.h"
#include "src/meshtool/MeshTransformQuad.h"

namespace TovixGDI {

enum class GDIMeshTool_Action : int {
    Create     = 1,
    DragStep   = 5,
    DragEnd    = 6, // or a click
    Insert     = 7,
    Delete     = 8,
    Smoothness = 9,
    Reinit     = 10
};

class CGDIMeshTool {
public:
    using Item      = CGDIMeshTool_Item;
    using Operation = GDIMeshTool_ItemOperation;
    using Style     = GDIMeshTool_ItemStyle;

    CGDIMeshTool() = default;
    CGDIMeshTool(const CGDIMeshTool& other) { *this = other; }
    CGDIMeshTool& operator=(const CGDIMeshTool&); // without items, and so in no drag
    virtual ~CGDIMeshTool() = default;

    // ---- What the host gives

    virtual const T2DMesh_Net& GetNet() const         = 0;
    virtual T2DMesh_Net&       GetNet()               = 0;
    virtual CRect              GetMeshRect() const    = 0; // on which the net's unit square lies
    virtual CWnd*              GetWnd()               = 0;
    virtual CRenderContext*    GetRenderContext()     = 0; // measures what is invalidated, and takes the quad
    virtual CRenderContext*    GetViewRenderContext() = 0; // may be null

    virtual T2DLtGeneral GetLtLogicalToDevice();             // the view transform of the second, if any
    virtual T2DLtGeneral GetTransform() const { return {}; } // under which items are drawn; the quad's too
    virtual bool         IsControlsVisible() const { return true; } // false: it shows and takes nothing
    virtual bool         ShouldDrawToolXORFeedback() const { return true; } // false: drags invalidate nothing
    virtual bool         ShouldIgnoreSmallDrag() const { return false; }    // of at most one pixel
    virtual void         ConstrainPoint(CPoint /*origin*/, CPoint* /*offset*/, UINT /*flags*/) const {}

    // ---- What the host is told

    virtual void OnModified(GDIMeshTool_Action) {}
    virtual void InvalidateRect(const CRect&) const {}
    virtual void PreDragChange(const Item* /*dragged*/, const Item* /*feedback*/) {}
    virtual void PostDragChange(const Item* /*dragged*/, const Item* /*feedback*/) {}
    virtual void IgnoreSmallDrag() {}

    // ---- What the host tells

    virtual void Create(unsigned rows, unsigned columns);
    virtual void Clear(); // forgets hover, drag, target and transform mode
    virtual void OnDeleteSpline(T2DMesh_Node*, Mesh_Direction) { ClearItemHit(); }
    virtual void OnRemoveNode(T2DMesh_Node*) {}

    // A press acts on what the last move found.
    virtual void LButtonDown(UINT flags, CPoint);
    virtual bool LButtonUp(UINT flags, CPoint); // false: it meant nothing to the tool
    virtual void MouseMove(UINT flags, CPoint);

    // 1: the key was taken.
    virtual int KeyDown(UINT key, UINT repeat, UINT flags);
    virtual int KeyUp(UINT key, UINT repeat, UINT flags);
    virtual int SysKeyDown(UINT key, UINT repeat, UINT flags);
    virtual int SysKeyUp(UINT key, UINT repeat, UINT flags) {
        return CGDIMeshTool::KeyUp(key, repeat, flags);
    }

    // ---- Options

    virtual bool GetSingleClickAddNode() const {
        return options.singleClickAddNode;
    } // else a target comes first
    virtual void SetSingleClickAddNode(bool on) { options.singleClickAddNode = on; }
    virtual bool GetPatchDragMode() const {
        return options.patchDrag;
    } // else empty space starts a rubber band
    virtual void SetPatchDragMode(bool on) { options.patchDrag = on; }
    virtual bool GetEscapeDeselectsNodes() const { return options.escapeDeselects; }
    virtual void SetEscapeDeselectsNodes(bool on) { options.escapeDeselects = on; }

    // ---- Commands

    void SelectItems(Item*, bool select);
    void DeselectNodes();
    bool IsAnyNodesSelected() const;
    bool IsMultipleNodesSelected() const;

    bool HasTarget() const { return target != nullptr; }
    void ClearIntersection();
    void SetIntersection(CPoint);
    void SetIntersection(const CGDIMeshTool_ItemCurvePt*);
    void DoIntersection(); // inserts lines at the target; the caller sends the notice
    void DoIntersection(const CGDIMeshTool_ItemPt*);
    void AddNode();
    bool IsAddNodeEnabled() const { return !transformMode && target; }

    void DelNode(); // the line of a target on a curve; without a target, the selected junctions
    bool IsDelNodeEnabled() const;
    bool IsNodeDeletable(T2DMesh_Node*) const;

    void SetSelectedNodesSmoothness(T2DMesh_Node::Smoothness);
    void SetNodeSmoothness(T2DMesh_Node*, T2DMesh_Node::Smoothness);
    bool DoAllSelectedNodesMatchSmoothness(T2DMesh_Node::Smoothness) const;

    virtual void Reinit();

    // In this mode only the quad is hit, and it takes the selection along. The host draws it.
    void                      SetTransformMode(bool);
    bool                      IsTransformMode() const { return transformMode; }
    const CMeshTransformQuad& GetQuad() const { return quad; }
    T2DLtGeneral              GetQuadToDevice() { return GetTransform() + GetLtLogicalToDevice(); }
    void                      SetTransformQuadPosition(); // around the selection
    void                      TransformChange();
    bool                      IsTransformNode(T2DMesh_Node*) const;

    // ---- Picking; null where nothing is hit

    Item::Owned HitTest(CPoint); // never null
    void        ClearItemHit() { hit.reset(); }

    virtual std::unique_ptr<CGDIMeshTool_ItemNode>    GetHitNode(CPoint, bool withControls);
    virtual std::unique_ptr<CGDIMeshTool_ItemCurvePt> GetHitCurve(CPoint);
    virtual std::unique_ptr<CGDIMeshTool_ItemTarget>  GetHitTarget(CPoint);
    virtual std::unique_ptr<CGDIMeshTool_ItemPatchPt> GetHitPatch(CPoint);
    virtual std::unique_ptr<CGDIMeshTool_ItemQuad>    GetHitQuad(CPoint);
    virtual void GetHandles(T2DArrayPoint*) const; // appends the junctions

    // ---- Drags

    void   StartDrag(UINT flags, CPoint);
    bool   EndDrag(UINT flags, CPoint);
    void   CancelDrag();
    void   RevertNet(); // to the places that the drag found
    CPoint GetDragStart() const { return dragStart; }
    CPoint GetDragEnd() const { return dragEnd; }

    void SetModified() { modified = true; }
    void NotifyModified(GDIMeshTool_Action); // if it is

    // ---- Drawing. With `invalidate` each names its rectangle to the host instead, and needs no context.

    virtual void Draw(CRenderContext* context, bool invalidate) { DrawAllItems(context, invalidate); }
    virtual void DrawAllItems(CRenderContext*, bool invalidate);
    virtual void DrawItem(CRenderContext*, bool invalidate, const Item*, Style) const;
    virtual void PreOrPostOp(CRenderContext*, bool invalidate, const Item*, const Item* affected, Operation);

    std::unique_ptr<CGDIMeshTool_ItemGroup> GetAllItems();

    void         OnDrawItem(CRenderContext*, bool invalidate, const Item*, Style) const;
    virtual void OnDrawBox(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemBox*, Style) const;
    virtual void OnDrawNode(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemNode*, Style) const;
    virtual void OnDrawCurve(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemCurve*, Style) const;
    virtual void OnDrawCurvePt(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemCurvePt*,
                               Style) const;
    virtual void OnDrawTangent(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemTangent*,
                               Style) const;
    virtual void OnDrawTarget(CRenderContext*, bool invalidate, const CGDIMeshTool_ItemTarget*, Style) const;

private:
    // Around a change: what looked one way before, and what looks another after
    template <class Change>
    void Refreshing(const Item* item, Operation operation, Change change) {
        PreOrPostOp(nullptr, true, item, nullptr, operation);
        change();
        PreOrPostOp(nullptr, true, item, nullptr, operation);
    }

    void   RefreshDrag();
    void   StepDrag(UINT flags, CPoint);
    void   Hover(CPoint);
    void   LeaveDrag();
    int    PassKeyToQuad(UINT key, UINT repeat, UINT flags);
    void   PlaceTarget(const CGDIMeshTool_ItemPt&);
    bool   IsNear(CPoint, CPoint mouse, int pixels = 3);
    CPoint GetCursor();

    const CGDIMeshTool_ItemCurve* GetTargetCurve() const;

    struct Options {
        bool patchDrag = false, singleClickAddNode = false, escapeDeselects = false;
    } options;

    bool dragging      = false,
         dragStarted   = false; // the button is down; the mouse has left the place of the press
    bool transformMode = false, modified = false;

    // Shared with whoever is calling into one, for the host may have it replaced meanwhile
    std::shared_ptr<Item>                    hit, dragged, feedback;
    std::unique_ptr<CGDIMeshTool_ItemTarget> target;

    CPoint             dragStart, dragEnd, lastMouse;
    CMeshTransformQuad quad;
    T2DMesh_Net        backup;
};

} // namespace TovixGDI
