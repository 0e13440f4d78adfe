// What changes the selection and the net outside a drag
#include "platform/base/Verify.h"
#include "platform/geometry/MeshPatch.h"
#include "src/meshtool/GDIMeshTool.h"

#include <algorithm>

namespace TovixGDI {

using Node = T2DMesh_Node;

// ---- The selection

void CGDIMeshTool::SelectItems(Item* item, bool select) {
    // The set is built before any flag changes, because for a junction being deselected it depends
    // on which neighbours are still selected. A null item or a null set changes nothing.
    if (const Item::Owned chosen = item ? item->GetSelectItem(select) : nullptr)
        Refreshing(chosen.get(), Operation::Selection, [&] { chosen->SetSelected(select); });
}

void CGDIMeshTool::DeselectNodes() {
    CGDIMeshTool_ItemBox everything(*this); // deselects wherever it is
    // With false the box gathers every selected node of the net, control nodes included, and never
    // tests its rectangle.
    SelectItems(&everything, false);
}

bool CGDIMeshTool::IsAnyNodesSelected() const {
    return std::ranges::any_of(GetNet().GetJunctions(), &Node::IsSelected);
}

bool CGDIMeshTool::IsMultipleNodesSelected() const {
    return std::ranges::count_if(GetNet().GetJunctions(), &Node::IsSelected) >= 2;
}

// ---- Inserting

void CGDIMeshTool::ClearIntersection() {
    // In this mode PlaceTarget inserts at once and stores no target, so there is none to take
    // away.
    if (GetSingleClickAddNode())
        return;
    // This must come before the reset, as the area to repaint is worked out from the target
    // itself. The call after it has no item and reaches only what is under the cursor.
    PreOrPostOp(nullptr, true, target.get(), nullptr, Operation::Click);
    target.reset();
    PreOrPostOp(nullptr, true, nullptr, nullptr, Operation::Click);
}

void CGDIMeshTool::SetIntersection(CPoint point) {
    // Where no patch is hit, both the target and the selection stay as they are, since PlaceTarget
    // does the deselecting.
    if (const auto inPatch = GetHitPatch(point))
        PlaceTarget(*inPatch);
}

void CGDIMeshTool::SetIntersection(const CGDIMeshTool_ItemCurvePt* onCurve) {
    if (TC_VERIFY(onCurve))
        PlaceTarget(*onCurve);
}

void CGDIMeshTool::PlaceTarget(const CGDIMeshTool_ItemPt& point) {
    DeselectNodes();
    if (GetSingleClickAddNode())
        return DoIntersection(&point);
    // The old target is invalidated while it is still held, the new one once it is in place. On
    // the first placement the item is null and is skipped.
    PreOrPostOp(nullptr, true, target.get(), nullptr, Operation::Click);
    // The target clones the point, so the caller's item need not outlive this call.
    target = std::make_unique<CGDIMeshTool_ItemTarget>(*this, point);
    PreOrPostOp(nullptr, true, target.get(), nullptr, Operation::Click);
}

void CGDIMeshTool::DoIntersection() {
    if (!target)
        return;
    PreOrPostOp(nullptr, true, target.get(), nullptr, Operation::Click);
    // Moving it out first keeps the target out of the repaints that follow, while the local still
    // owns the point that the insertion reads.
    const auto used = std::move(target);
    ClearItemHit();
    DoIntersection(&used->GetPointItem());
}

void CGDIMeshTool::DoIntersection(const CGDIMeshTool_ItemPt* point) {
    if (!TC_VERIFY(point))
        return;
    // Inserting may shift what is drawn, so everything is invalidated where it was and, after the
    // change, where it is now.
    DrawAllItems(nullptr, true);
    // A point on a curve gives one parameter along it, a point in a patch gives two, u and v.
    if (const auto* on = dynamic_cast<const CGDIMeshTool_ItemCurvePt*>(point))
        GetNet().InsertSpline(on->GetNode(), on->GetCurve().GetDirection(), on->GetT());
    else if (const auto* in = dynamic_cast<const CGDIMeshTool_ItemPatchPt*>(point))
        GetNet().InsertSplines(in->GetNode(), Mesh_NextCol, in->GetU(), in->GetV());
    SetModified();
    DrawAllItems(nullptr, true);
}

// Commands that add or remove nodes end a drag first: its backup would no longer fit the net.
void CGDIMeshTool::AddNode() {
    if (!IsAddNodeEnabled())
        return;
    TC_VERIFY(!GetSingleClickAddNode());
    CancelDrag();
    DoIntersection();
    NotifyModified(GDIMeshTool_Action::Insert);
}

// ---- Deleting

const CGDIMeshTool_ItemCurve* CGDIMeshTool::GetTargetCurve() const {
    // Null without a target, and also when the target lies inside a patch. The result points into
    // the target and dies with it.
    const auto* on =
        target ? dynamic_cast<const CGDIMeshTool_ItemCurvePt*>(&target->GetPointItem()) : nullptr;
    return on ? &on->GetCurve() : nullptr;
}

bool CGDIMeshTool::IsNodeDeletable(Node* node) const {
    // A node that is no corner can go. A corner can go only if the net is not fixed to its
    // rectangle and the node is not vital.
    return node && (!node->IsCorner() || (!GetNet().IsFixedToRect() && !node->IsVital()));
}

bool CGDIMeshTool::IsDelNodeEnabled() const {
    if (transformMode)
        return false;
    // A target on a curve decides alone, whatever is selected. Otherwise one deletable junction in
    // the selection is enough, and DelNode passes over the rest.
    if (const CGDIMeshTool_ItemCurve* curve = GetTargetCurve())
        return GetNet().IsSplineDeletable(curve->GetNode(), curve->GetDirection());
    return std::ranges::any_of(GetNet().GetJunctions(),
                               [&](Node* node) { return node->IsSelected() && IsNodeDeletable(node); });
}

void CGDIMeshTool::DelNode() {
    if (!IsDelNodeEnabled())
        return;
    CancelDrag();
    DrawAllItems(nullptr, true);
    T2DMesh_Net& net  = GetNet();
    bool         gone = false;
    // This follows the same precedence as IsDelNodeEnabled. With a target inside a patch neither
    // branch runs, and only the target goes.
    if (const CGDIMeshTool_ItemCurve* curve = GetTargetCurve()) {
        gone = net.DeleteSpline(curve->GetNode(), curve->GetDirection());
    } else if (!target) {
        // Collected in full before the first deletion, because deleting splines changes the very
        // nodes this loop walks over.
        std::vector<Kernel::CPtr<Node>> selected;
        for (Node* node : net.GetNodes()) {
            if (node->IsSelected() && node->IsJunction())
                selected.emplace_back(node);
            node->SetSelected(false);
        }
        // The |= evaluates its right side even when gone is already true, so each junction gets
        // its turn. Only the && can skip a deletion.
        for (const auto& junction : selected) // some go with the lines of others
            gone |= IsNodeDeletable(junction.get()) && net.DeleteSplines(junction.get(), net.IsFixedToRect());
    }
    // Not earlier, since the curve used above belongs to the target.
    target.reset();
    if (gone) {
        SetModified();
        ClearItemHit();
    }
    DrawAllItems(nullptr, true);
    NotifyModified(GDIMeshTool_Action::Delete);
}

// ---- Smoothness

void CGDIMeshTool::SetNodeSmoothness(Node* node, Node::Smoothness smoothness) {
    if (!node)
        return;
    CGDIMeshTool_ItemGroup               moved(*this);
    std::vector<std::pair<Node*, Node*>> pairs;
    // A forward direction and its opposite make one line through the node, so taking the forward
    // ones alone meets each pair once.
    for (const Mesh_Direction direction : forwardMeshDirections) {
        Node *const first = node->GetInterior(OppositeOf(direction)), *const second =
                                                                          node->GetInterior(direction);
        // Nodes move only when the new value is lower than the present one. A line that ends at
        // this node has no control node on one side and is left alone.
        if (!first || !second || smoothness >= node->GetSmoothness())
            continue;
        pairs.emplace_back(first, second);
        moved.AddNode(first);
        moved.AddNode(second);
    }
    if (!pairs.empty())
        Refreshing(&moved, Operation::Drag, [&] {
            for (const auto& [first, second] : pairs)
                smoothness == Node::Continuous ? GetNet().MoveNodesContinuous(node, first, second)
                                               : GetNet().MoveNodesTangentCts(node, first, second);
        });
    // Set last, because the loop compares with the old value, and set even when no pair had to
    // move.
    node->SetSmoothness(smoothness);
}

void CGDIMeshTool::SetSelectedNodesSmoothness(Node::Smoothness smoothness) {
    for (Node* junction : GetNet().GetJunctions())
        if (junction->IsSelected())
            SetNodeSmoothness(junction, smoothness);
    modified = false;
    OnModified(GDIMeshTool_Action::Smoothness);
}

bool CGDIMeshTool::DoAllSelectedNodesMatchSmoothness(Node::Smoothness smoothness) const {
    // With nothing selected this is true for whatever smoothness is asked.
    return std::ranges::none_of(GetNet().GetJunctions(), [&](const Node* junction) {
        return junction->IsSelected() && junction->GetSmoothness() != smoothness;
    });
}

void CGDIMeshTool::Reinit() {
    if (transformMode)
        return;
    DrawAllItems(nullptr, true);
    GetNet().Reinit();
    DeselectNodes();
    DrawAllItems(nullptr, true);
    OnModified(GDIMeshTool_Action::Reinit);
}

// ---- Transform mode

void CGDIMeshTool::SetTransformMode(bool on) {
    // Switching on twice must not rebuild the quad, which would lose its present shape.
    if (on == transformMode)
        return;
    // GetAllItems includes the quad only in transform mode, so one pass runs under the old mode
    // and one under the new. The quad has to be placed before the second.
    DrawAllItems(nullptr, true);
    transformMode = on;
    if (on)
        SetTransformQuadPosition();
    DrawAllItems(nullptr, true);
}

bool CGDIMeshTool::IsTransformNode(Node* node) const {
    // A control node follows its junction: it is transformed when that junction is selected,
    // whatever its own flag says.
    const Node* const junction = node && !node->IsJunction() ? node->GetNeighbourJunction() : node;
    return junction && junction->IsSelected();
}

// Without a selection the quad is invalid.
void CGDIMeshTool::SetTransformQuadPosition() {
    // Starts inside out, so that left is still greater than right if no curve is added, which is
    // how the test below sees an empty selection.
    T2DDblRect box(1e6, -1e6, 1e6, -1e6);
    for (const Node* junction : GetNet().GetJunctions())
        for (const Mesh_Direction direction : meshDirections)
            if (T2DMesh_Curve curve; junction->IsSelected() && curve.Set(junction, direction))
                box |= curve.GetBBox();
    if (box.left <= box.right)
        quad.SetPoints(T2DDblQuad(box.GetMappedRect(GetMeshRect())));
    else
        quad.Clear();
    quad.ResetCentre();
}

void CGDIMeshTool::TransformChange() {
    T2DMatrix3x3 matrix;
    quad.GetTransformMatrix(matrix);
    modified = !matrix.IsIdentity(1e-6);

    const CRect rect   = GetMeshRect();
    // Each step starts from the positions in the backup, not from the last step, so rounding does
    // not build up during a drag. Nodes are paired by index, which needs both nets to list them in
    // the same order.
    const auto  before = backup.GetNodes(), now = GetNet().GetNodes();
    for (size_t i = 0; i < std::min(before.size(), now.size()); ++i) {
        if (!IsTransformNode(before[i]))
            continue;
        T2DDblPoint place = before[i]->GetPosition();
        // With an identity matrix the saved position goes back unrounded, so a quad returned to
        // its start restores the nodes exactly.
        if (modified)
            place.SetMappedPoint(matrix.LinearMult(place.GetMappedPoint(rect)).Round(), rect);
        GetNet().MoveNode(now[i], place);
    }
}

} // namespace TovixGDI
