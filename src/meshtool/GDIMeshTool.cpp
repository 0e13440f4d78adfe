// The mouse and the keys
#include "src/meshtool/GDIMeshTool.h"

#include "platform/base/Host.h"
#include "platform/geometry/MeshPatch.h"
#include "src/render/RenderContext.h"

namespace TovixGDI {
namespace {

using Type = GDIMeshTool_ItemType;

// For a key going down, KF_REPEAT means that it was down already. A release has KF_REPEAT and
// KF_UP both set, so it does not count as a repeat.
bool IsAutoRepeat(UINT flags) { return !(flags & KF_REPEAT) != !(flags & KF_UP); }

} // namespace

CGDIMeshTool& CGDIMeshTool::operator=(const CGDIMeshTool& other) {
    if (this == &other)
        return *this;
    // Qualified, as the copy constructor comes through here too. Items are dropped and not copied,
    // for they are made for one particular tool.
    CGDIMeshTool::Clear();
    options       = other.options;
    transformMode = other.transformMode;
    modified      = other.modified;
    dragStart     = other.dragStart;
    dragEnd       = other.dragEnd;
    quad          = other.quad;
    backup        = other.backup;
    quad.OnDragEnd();
    return *this;
}

void CGDIMeshTool::Create(unsigned rows, unsigned columns) {
    // Clear() would reset the drag flags without releasing the mouse capture, so the drag is left
    // first.
    if (dragging)
        LeaveDrag();
    Clear();
    if (GetNet().Create(rows, columns))
        OnModified(GDIMeshTool_Action::Create);
}

void CGDIMeshTool::Clear() {
    hit = dragged = feedback = nullptr;
    target.reset();
    dragging = dragStarted = transformMode = false;
    quad.OnDragEnd();
}

void CGDIMeshTool::NotifyModified(GDIMeshTool_Action action) {
    if (!modified)
        return;
    // Before the host is told, so that it does not measure the net by the old box.
    GetNet().InvalidateBBox();
    OnModified(action);
    modified = false;
}

// ---- Picking

T2DLtGeneral CGDIMeshTool::GetLtLogicalToDevice() {
    const CRenderContext* const view = GetViewRenderContext();
    return view ? view->GetViewTransform() : T2DLtGeneral();
}

bool CGDIMeshTool::IsNear(CPoint point, CPoint mouse, int pixels) {
    const T2DLtGeneral toDevice = GetLtLogicalToDevice();
    const CPoint       a = toDevice.ApplyTo(point), b = toDevice.ApplyTo(mouse);
    // A square, not a circle: with 3 pixels, a point 3 off both ways still counts. In 64 bits the
    // difference of far points cannot overflow.
    return std::abs(int64_t(a.x) - b.x) <= pixels && std::abs(int64_t(a.y) - b.y) <= pixels;
}

CGDIMeshTool_Item::Owned CGDIMeshTool::HitTest(CPoint mouse) {
    Item::Owned found;
    // The order is the priority: a target wins over a node and a node over a curve. In transform
    // mode nothing but the quad is tried. Hover relies on getting an item even over empty space.
    if (transformMode)
        found = GetHitQuad(mouse);
    else if (!(found = GetHitTarget(mouse)) && !(found = GetHitNode(mouse, true)))
        found = GetHitCurve(mouse);
    return found ? std::move(found) : std::make_unique<CGDIMeshTool_ItemNothing>(*this);
}

std::unique_ptr<CGDIMeshTool_ItemTarget> CGDIMeshTool::GetHitTarget(CPoint mouse) {
    const CRect rect = GetMeshRect();
    if (!target || GetSingleClickAddNode() || rect.IsRectEmpty() ||
        !IsNear(target->GetPointItem().GetMappedPoint(rect), mouse))
        return nullptr;
    // A copy, so the hit item lives on when the tool's own target is moved or cleared.
    return std::make_unique<CGDIMeshTool_ItemTarget>(*target);
}

std::unique_ptr<CGDIMeshTool_ItemNode> CGDIMeshTool::GetHitNode(CPoint mouse, bool withControls) {
    const CRect rect = GetMeshRect();
    if (rect.IsRectEmpty())
        return nullptr;
    // Control points count only while selected. Where nodes overlap, the first in the net's order
    // wins.
    for (T2DMesh_Node* node : GetNet().GetNodes())
        if ((node->IsJunction() || (withControls && node->IsSelected())) &&
            IsNear(node->GetMappedPoint(rect), mouse))
            return CGDIMeshTool_ItemNode::Make(*this, node);
    return nullptr;
}

std::unique_ptr<CGDIMeshTool_ItemCurvePt> CGDIMeshTool::GetHitCurve(CPoint mouse) {
    const CRect rect = GetMeshRect();
    if (rect.IsRectEmpty())
        return nullptr;
    // Not in whole units, or nothing would be hit where a unit is many pixels.
    const double      reach     = GetLtLogicalToDevice().GetInverse().ApplyTo(T2DDblSize(2, 2)).Length();
    // In the units of the net's unit square. With one unit per pixel and a mesh of 100 by 100,
    // reach is 2.83 and the tolerance 0.04.
    const double      tolerance = std::hypot(reach / rect.Width(), reach / rect.Height());
    const T2DDblPoint point(mouse, rect);

    std::unique_ptr<CGDIMeshTool_ItemCurvePt> nearest;
    double                                    least = HUGE_VAL;
    // Set fails where no curve leaves the junction that way. The nearest curve is kept, not the
    // first, since several meet close to a junction.
    for (T2DMesh_Node* junction : GetNet().GetJunctions())
        for (const Mesh_Direction direction : forwardMeshDirections) {
            T2DMesh_Curve curve;
            double        t = 0;
            if (!curve.Set(junction, direction) || !curve.IsPointOnCurve2(point, t, tolerance) ||
                curve.Evaluate(t).Distance(point) >= least)
                continue;
            least   = curve.Evaluate(t).Distance(point);
            nearest = std::make_unique<CGDIMeshTool_ItemCurvePt>(
                *this, CGDIMeshTool_ItemCurve(*this, junction, direction), t);
        }
    return nearest;
}

std::unique_ptr<CGDIMeshTool_ItemPatchPt> CGDIMeshTool::GetHitPatch(CPoint mouse) {
    const CRect rect = GetMeshRect();
    if (rect.IsRectEmpty())
        return nullptr;
    // Half a logical unit, measured on the longer side: 0.0025 for a mesh of 200 by 100.
    const double tolerance = 0.5 / std::max(rect.Width(), rect.Height());
    for (T2DMesh_Node* junction : GetNet().GetJunctions()) {
        T2DMesh_Patch patch;
        if (double u, v;
            patch.Set(junction, Mesh_NextCol) && patch.IsPointInPatch1({mouse, rect}, u, v, tolerance))
            return std::make_unique<CGDIMeshTool_ItemPatchPt>(*this, CGDIMeshTool_ItemPatch(*this, junction),
                                                              u, v);
    }
    return nullptr;
}

std::unique_ptr<CGDIMeshTool_ItemQuad> CGDIMeshTool::GetHitQuad(CPoint mouse) {
    if (GetMeshRect().IsRectEmpty() ||
        !quad.HitTest(GetQuadToDevice(), GetLtLogicalToDevice().ApplyTo(mouse)))
        return nullptr;
    return std::make_unique<CGDIMeshTool_ItemQuad>(*this, quad);
}

void CGDIMeshTool::GetHandles(T2DArrayPoint* points) const {
    for (const T2DMesh_Node* junction : GetNet().GetJunctions())
        points->push_back(junction->GetMappedPoint(GetMeshRect()));
}

// ---- The mouse

void CGDIMeshTool::MouseMove(UINT flags, CPoint mouse) {
    if (!IsControlsVisible())
        return;
    lastMouse = mouse;
    // During a drag `hit` stays what was pressed, as only Hover renews it. A move that reports the
    // place of the press starts no drag, so the release still counts as a click; once started, a
    // drag may return there.
    if (!dragging)
        Hover(mouse);
    else if (dragged && (dragStarted || mouse != dragStart))
        StepDrag(flags, mouse);
}

void CGDIMeshTool::Hover(CPoint mouse) {
    // `hit` is renewed even if the new item equals the old one or feedback is off; only the
    // repainting is skipped.
    const std::shared_ptr<Item> now = HitTest(mouse), before = std::exchange(hit, now);
    if (!ShouldDrawToolXORFeedback() || (before && *before == *now))
        return;
    // Both looks of both items are invalidated, as one may cover more than the other.
    if (before) {
        DrawItem(nullptr, true, before.get(), Style::Highlighted);
        DrawItem(nullptr, true, before.get(), Style::Normal);
    }
    DrawItem(nullptr, true, now.get(), Style::Normal);
    DrawItem(nullptr, true, now.get(), Style::Highlighted);
}

// A target that outlasted the press moves with its patch.
void CGDIMeshTool::RefreshDrag() {
    PreOrPostOp(nullptr, true, dragged.get(), feedback.get(), Operation::Drag);
    if (target && ShouldDrawToolXORFeedback())
        DrawItem(nullptr, true, target.get(), Style::Normal);
}

void CGDIMeshTool::StepDrag(UINT flags, CPoint mouse) {
    // Local owners keep the items alive while the host's callbacks run.
    const std::shared_ptr<Item> item = dragged, affected = feedback;
    RefreshDrag(); // while a rubber band still has its old end
    dragEnd = mouse;
    PreDragChange(item.get(), affected.get());
    // The first step reports the place of the press, not the current one.
    if (!std::exchange(dragStarted, true))
        item->OnDragStart(hit.get(), flags, dragStart);
    // The offset counts from the press, not from the last step: pressed at 10, moves to 12 and 15
    // give 2 and 5.
    item->OnDragChange(hit.get(), flags, mouse, mouse - dragStart);
    RefreshDrag();
    PostDragChange(item.get(), affected.get());
    // Empty space and a rubber band leave the net as it is, so they send no notice.
    if (item->GetType() != Type::Nothing && item->GetType() != Type::Box) {
        SetModified();
        NotifyModified(GDIMeshTool_Action::DragStep);
    }
}

void CGDIMeshTool::LButtonDown(UINT flags, CPoint mouse) {
    const std::shared_ptr<Item> pressed = hit;
    if (!IsControlsVisible() || !pressed)
        return;
    // Cleared before the handler runs, so it finds nothing of an earlier drag. StartDrag then
    // reads `hit` anew, in case the handler changed it.
    dragged = feedback = nullptr;
    dragging = dragStarted = false;
    pressed->OnLButtonDown(flags, mouse);
    StartDrag(flags, mouse);
}

bool CGDIMeshTool::LButtonUp(UINT flags, CPoint mouse) {
    return IsControlsVisible() && EndDrag(flags, mouse);
}

void CGDIMeshTool::StartDrag(UINT flags, CPoint mouse) {
    // With the capture, moves and the release arrive even from outside the window.
    if (CWnd* window = GetWnd())
        window->SetCapture();
    dragStart = dragEnd = lastMouse = mouse;
    dragged                         = hit ? hit->GetDragItem(flags) : nullptr;
    feedback                        = dragged ? dragged->GetOperationItems(Operation::Drag) : nullptr;
    // True even if the item gave nothing to drag: moves then do nothing, but the release still
    // ends the press.
    dragging                        = true;
    modified                        = false;
    // RevertNet takes the old positions from this copy.
    backup                          = GetNet();
}

void CGDIMeshTool::LeaveDrag() {
    // The state goes first: ReleaseCapture notifies the window at once, and a host that answers
    // with CancelDrag must find no drag.
    dragged = feedback = nullptr;
    dragging = dragStarted = false;
    if (CWnd* window = GetWnd())
        window->ReleaseCapture();
}

bool CGDIMeshTool::EndDrag(UINT flags, CPoint mouse) {
    if (!dragging)
        return false;
    const std::shared_ptr<Item> pressed = hit, item = dragged;
    // Read now, as the handlers below may set or use up the target; it decides which action is
    // reported.
    const bool                  hadTarget = HasTarget(), started = dragStarted;
    if (started && item) {
        RefreshDrag();
        item->OnDragEnd(pressed.get(), flags, mouse, mouse - dragStart);
        RefreshDrag();
    } else if (pressed) {
        Refreshing(pressed.get(), Operation::Click, [&] { pressed->OnClick(flags, dragStart); });
    }
    // False only where nothing was pressed, or for a click on empty space that had an item to drag
    // and leaves no target.
    const bool taken = pressed && (started || !item || target || pressed->GetType() != Type::Nothing);

    // Before MouseMove, which would otherwise take one more drag step instead of looking for what
    // now lies under the mouse.
    LeaveDrag();
    MouseMove(0, mouse);
    // A plain click counts as small too, since StartDrag sets both ends to the same point. A
    // change that a handler has marked is still reported.
    const bool small = ShouldIgnoreSmallDrag() && IsNear(dragStart, dragEnd, 1);
    if (!small && !target)
        SetModified();
    NotifyModified(hadTarget ? GDIMeshTool_Action::Insert : GDIMeshTool_Action::DragEnd);
    if (small)
        IgnoreSmallDrag();
    return taken;
}

void CGDIMeshTool::CancelDrag() {
    if (!dragging)
        return;
    // Without a step OnDragStart was not called, so the item has nothing to cancel.
    if (const std::shared_ptr<Item> item = dragged; item && dragStarted) {
        RefreshDrag();
        item->OnDragCancel(hit.get());
        RefreshDrag();
    }
    LeaveDrag();
    MouseMove(0, GetCursor());
    // Drops the mark without a notice.
    modified = false;
}

void CGDIMeshTool::RevertNet() {
    // Nodes are paired by index, so this fits a net whose nodes kept their order since the press.
    // Only positions return, not the selection.
    const auto before = backup.GetNodes(), now = GetNet().GetNodes();
    for (size_t i = 0; i < std::min(before.size(), now.size()); ++i)
        GetNet().MoveNode(now[i], before[i]->GetPosition());
    modified = false;
}

CPoint CGDIMeshTool::GetCursor() {
    if (!Host().cursor)
        return lastMouse;
    CPoint cursor = Host().cursor();
    if (const CWnd* window = GetWnd())
        window->ScreenToClient(&cursor);
    return cursor;
}

// ---- Keys

int CGDIMeshTool::KeyDown(UINT key, UINT repeat, UINT flags) {
    // In transform mode Delete goes on to the quad. The qualified call passes by a host's override
    // of SysKeyDown.
    if (key != VK_DELETE || transformMode || !IsControlsVisible() || IsAutoRepeat(flags))
        return CGDIMeshTool::SysKeyDown(key, repeat, flags);
    DelNode();
    return 1;
}

int CGDIMeshTool::SysKeyDown(UINT key, UINT repeat, UINT flags) {
    if (key != VK_ESCAPE || !IsControlsVisible() || IsAutoRepeat(flags))
        return PassKeyToQuad(key, repeat, flags);
    // Once a drag has moved, Escape cancels it whatever the option says. The key counts as taken
    // even if there was nothing to cancel.
    GetEscapeDeselectsNodes() && !dragStarted ? DeselectNodes() : CancelDrag();
    return 1;
}

int CGDIMeshTool::KeyUp(UINT key, UINT repeat, UINT flags) { return PassKeyToQuad(key, repeat, flags); }

int CGDIMeshTool::PassKeyToQuad(UINT key, UINT repeat, UINT flags) {
    if (!transformMode || !IsControlsVisible() || IsAutoRepeat(flags))
        return 0;
    // XOR drawing undoes itself, so this pass wipes the old outline and the one after the key sets
    // the new. Both need the same transform.
    quad.DrawXor(GetRenderContext(), GetQuadToDevice());
    const int taken = quad.OnKeyStateChange(GetQuadToDevice(), key, repeat, flags);
    quad.DrawXor(GetRenderContext(), GetQuadToDevice());
    // The quad may have moved under a resting mouse, so the hit is looked up again.
    MouseMove(0, GetCursor());
    return taken;
}

} // namespace TovixGDI
