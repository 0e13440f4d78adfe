/*
 * Gives behaviour to the things the mesh tool can hit, select, drag and repaint, from nodes and
 * curves to the selection box and the transform quad. An item says which other items stand in for
 * it when selected or dragged and which ones an operation disturbs, mostly as a group, and the
 * tool invalidates or draws those. Node and curve drags add the whole offset to positions saved at
 * the start; cancelling goes through the tool, which reverts the net. Items reach the net, the
 * modes and the target through their tool, so they must not outlive it.
 */
#include "platform/base/Verify.h"
#include "platform/geometry/MeshPatch.h"
#include "src/meshtool/GDIMeshTool.h"

#include <algorithm>
#include <unordered_map>

namespace TovixGDI {
namespace {

using Item  = CGDIMeshTool_Item;
using Owned = Item::Owned;
using Group = CGDIMeshTool_ItemGroup;
using Node  = T2DMesh_Node;

template <class Kind>
const Kind* AsSameKind(const Kind& item, const Item& other) {
    // The cast checks nothing itself. It relies on each type value belonging to a single class.
    return item.GetType() == other.GetType() ? static_cast<const Kind*>(&other) : nullptr;
}

// Taking base references makes this the comparison of the item's own kind, whatever static types
// the caller holds.
bool IsSame(const Item& a, const Item& b) { return a == b; }
// For ordinary parameters this is plain equality: near 0.5 neighbouring doubles are some 1e-16
// apart, far more than the tolerance.
bool IsSame(double a, double b) { return std::abs(a - b) < 1e-100; }

CRect BoxAround(CPoint point, int radius) {
    CRect box(point, point);
    // Right and bottom get one more because a rectangle excludes those edges. Around 10 with
    // radius 4 it runs from 6 to 15 and so holds 6 to 14.
    box.InflateRect(radius, radius, radius + 1, radius + 1);
    return box;
}

bool IsPinned(const CGDIMeshTool& tool, const Node& node) {
    return tool.GetNet().IsFixedToRect() && node.IsCorner();
}

// With the nearer control node of each of its curves, or with both
void AddWithControls(Group& group, Node* junction, bool both) {
    group.AddNode(junction);
    for (const Mesh_Direction direction : meshDirections)
        if (Node* const control = junction->GetInterior(direction)) {
            group.AddNode(control);
            // The second control node on the same curve, nearer to the other junction. AddNode
            // ignores the null passed when it is not wanted.
            group.AddNode(both ? control->GetInterior(direction) : nullptr);
        }
}

std::unique_ptr<Group> GetSelectedJunctions(CGDIMeshTool& tool) {
    auto group = std::make_unique<Group>(tool);
    for (Node* junction : tool.GetNet().GetJunctions())
        if (junction->IsSelected())
            AddWithControls(*group, junction, false);
    return group;
}

Owned MakeCurveThrough(CGDIMeshTool& tool, const Node& control) {
    Node* const junction = control.GetNeighbourJunction();
    // The curve is the one on which this control node is the first step away from its junction.
    // Null comes back if there is no such direction, and Group::Add ignores it.
    for (const Mesh_Direction direction : meshDirections)
        if (junction && junction->GetNode(direction) == &control)
            return CGDIMeshTool_ItemCurve::Make(tool, junction, direction);
    return nullptr;
}

// What a control node drags along on the other side of its junction
void AddMirrored(CGDIMeshTool& tool, Group& group, const Node& control) {
    Node* const mirrored = control.GetMirroredInterior();
    // From Free upwards the two sides of a junction move independently, so nothing across it is
    // disturbed.
    if (!mirrored || control.GetNeighbourJunction()->GetSmoothness() >= Node::Free)
        return;
    group.AddNode(mirrored);
    group.AddTangent(mirrored);
    group.Add(MakeCurveThrough(tool, *mirrored));
}

} // namespace

void Item::Draw(CRenderContext* context, bool invalidate, GDIMeshTool_ItemStyle style) const {
    tool.OnDrawItem(context, invalidate, this, style);
}

// An item that does nothing, not null, so callers can use the answer without a test.
Owned Item::GetAffectedItems(Operation) const { return std::make_unique<CGDIMeshTool_ItemNothing>(tool); }

std::unique_ptr<Group> Item::GetOperationItems(Operation operation) const {
    auto group = std::make_unique<Group>(tool);
    group->Add(this);
    // A click disturbs the item alone. For other operations the affected items may name this one
    // again, hence the removal of duplicates.
    if (operation != Operation::Click)
        group->Add(GetAffectedItems(operation));
    group->RemoveDuplicates();
    return group;
}

// Pressing on an item drops a waiting target unless its kind overrides this, as junctions do to
// change the selection too.
void Item::OnLButtonDown(UINT, CPoint) { tool.ClearIntersection(); }

// ---- Empty space

Owned CGDIMeshTool_ItemNothing::GetDragItem(UINT flags) const {
    // Shift always asks for the box, even while patches can be dragged.
    if (const auto hit =
            !(flags & MK_SHIFT) && tool.GetPatchDragMode() ? tool.GetHitPatch(tool.GetDragEnd()) : nullptr) {
        Node *const first = hit->GetNode(), *const across = first->GetJunction(Mesh_NextCol);
        if (TC_VERIFY(across && first->GetJunction(Mesh_NextRow))) {
            auto group = std::make_unique<Group>(tool);
            // The corners come with both control nodes of each of their curves, so the sides of
            // the patch move as a whole. A control node between two corners is listed twice, but
            // it does not move twice as far, since each item sets a position counted from the
            // saved one.
            for (Node* corner :
                 {first, first->GetJunction(Mesh_NextRow), across, across->GetJunction(Mesh_NextRow)})
                AddWithControls(*group, corner, true);
            return group;
        }
    }
    // In transform mode only the quad is for dragging, so empty space offers nothing.
    return tool.IsTransformMode() ? nullptr : std::make_unique<CGDIMeshTool_ItemBox>(tool);
}

void CGDIMeshTool_ItemNothing::OnClick(UINT, CPoint point) {
    if (!tool.IsTransformMode())
        tool.SetIntersection(point);
}

CRect CGDIMeshTool_ItemBox::GetRect() const {
    CRect rect(tool.GetDragStart(), tool.GetDragEnd());
    // The drag may run in any direction, and PtInRect needs left and top to be the smaller values.
    rect.NormalizeRect();
    return rect;
}

Owned CGDIMeshTool_ItemBox::GetSelectItem(bool select) const {
    auto        group = std::make_unique<Group>(tool);
    const CRect box = GetRect(), meshRect = tool.GetMeshRect();
    for (Node* node : tool.GetNet().GetNodes())
        if (!select && node->IsSelected())
            group->AddNode(node);
        else if (select && node->IsJunction() && box.PtInRect(node->GetMappedPoint(meshRect)))
            AddWithControls(*group, node, true);
    return group;
}

void CGDIMeshTool_ItemBox::OnDragEnd(Item*, UINT flags, CPoint, CSize) {
    tool.ClearIntersection();
    // Shift adds to the selection. Without it the old selection has to go first, or it would take
    // the new nodes with it.
    if (!(flags & MK_SHIFT))
        tool.SelectItems(this, false);
    tool.SelectItems(this, true);
}

// ---- Nodes

std::unique_ptr<CGDIMeshTool_ItemNode> CGDIMeshTool_ItemNode::Make(CGDIMeshTool& tool, Node* node) {
    if (node && node->IsJunction())
        return std::make_unique<CGDIMeshTool_ItemJunction>(tool, node);
    return node ? std::make_unique<CGDIMeshTool_ItemInterior>(tool, node) : nullptr;
}

bool CGDIMeshTool_ItemNode::operator==(const Item& other) const {
    return GetType() == other.GetType() && GetNode() == other.GetNode();
}

bool CGDIMeshTool_ItemNode::IsShown() const {
    // Junctions always show. Control nodes show only while selected, and not in transform mode.
    return node->IsJunction() || (node->IsSelected() && !tool.IsTransformMode());
}

CRect CGDIMeshTool_ItemNode::GetBBox(const CRect& meshRect) const {
    // A hidden node has an empty box, which UnionRect passes over when a group adds up its
    // members.
    return IsShown() ? BoxAround(node->GetMappedPoint(meshRect), 4) : CRect();
}

void CGDIMeshTool_ItemNode::OnDragChange(Item*, UINT flags, CPoint, CSize offset) {
    if (IsPinned(tool, *node))
        return;
    // The offset is treated as a point seen from the origin, so the constraint acts on the
    // movement and not on the place of the node.
    CPoint constrained(offset.cx, offset.cy);
    tool.ConstrainPoint({0, 0}, &constrained, flags);
    const T2DDblSize by(constrained - CPoint(), tool.GetMeshRect());
    // The offset counts from the start of the drag and is added to the saved position: with x
    // saved as 0.25 and by.cx at 0.1 the node goes to 0.35, however many changes came before.
    tool.GetNet().MoveNodeWithSmoothness(node.get(), {savedPosition.x + by.cx, savedPosition.y + by.cy});
}

// The net is reverted and not just this node, because moving with smoothness can shift others as
// well.
void CGDIMeshTool_ItemNode::OnDragCancel(Item*) { tool.RevertNet(); }

Owned CGDIMeshTool_ItemInterior::GetAffectedItems(Operation operation) const {
    auto group = std::make_unique<Group>(tool);
    group->AddTangent(node.get());
    // Selecting a control node only shows or hides its handle. Moving it also bends its curve and,
    // depending on the smoothness, the one across the junction.
    if (operation != Operation::Selection) {
        group->Add(MakeCurveThrough(tool, *node));
        AddMirrored(tool, *group, *node);
    }
    return group;
}

Owned CGDIMeshTool_ItemJunction::GetAffectedItems(Operation operation) const {
    // Selecting a junction leaves its curves as they are, and a pinned corner does not move, so
    // neither affects other items.
    if (operation == Operation::Selection || IsPinned(tool, *node))
        return Item::GetAffectedItems(operation);
    auto group = std::make_unique<Group>(tool);
    for (const Mesh_Direction direction : meshDirections) {
        group->Add(CGDIMeshTool_ItemCurve::Make(tool, node.get(), direction));
        group->AddTangent(node->GetInterior(direction));
    }
    return group;
}

// Dragging one junction drags the whole selection. OnLButtonDown runs first and selects the
// pressed one, unless Shift has just taken it out.
Owned CGDIMeshTool_ItemJunction::GetDragItem(UINT) const { return GetSelectedJunctions(tool); }

// The handles of a curve show while either of its ends is selected.
Owned CGDIMeshTool_ItemJunction::GetSelectItem(bool select) const {
    auto group = std::make_unique<Group>(tool);
    group->Add(this);
    for (const Mesh_Direction direction : meshDirections)
        if (Node* control = node->GetInterior(direction);
            control && (select || !node->GetJunction(direction)->IsSelected())) {
            group->AddNode(control);
            group->AddNode(control->GetInterior(direction));
        }
    return group;
}

void CGDIMeshTool_ItemJunction::OnLButtonDown(UINT flags, CPoint) {
    tool.ClearIntersection();
    if (flags & MK_SHIFT) {
        tool.SelectItems(this, !node->IsSelected());
    } else if (!node->IsSelected()) {
        // A junction that is already selected does not get here, so pressing one of several keeps
        // them all and a drag can move them together.
        tool.DeselectNodes();
        tool.SelectItems(this, true);
    }
}

CGDIMeshTool_ItemTangent::CGDIMeshTool_ItemTangent(CGDIMeshTool& owner, Node* given)
    : MeshToolItemKind(owner), junction(given->GetNeighbourJunction()), control(given) {}

bool CGDIMeshTool_ItemTangent::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && junction == other->junction && control == other->control;
}

bool CGDIMeshTool_ItemTangent::IsShown() const {
    // The junction is tested first, since the constructor stores whatever the control node
    // answered, null included.
    return junction && control->IsSelected() && !tool.IsTransformMode();
}

CRect CGDIMeshTool_ItemTangent::GetBBox(const CRect& meshRect) const {
    CRect box;
    if (IsShown())
        box.UnionRect(BoxAround(junction->GetMappedPoint(meshRect), 4),
                      BoxAround(control->GetMappedPoint(meshRect), 4));
    return box;
}

// ---- Curves, patches and their points

bool CGDIMeshTool_ItemVariate::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && node == other->node && direction == other->direction;
}

Owned CGDIMeshTool_ItemCurve::Make(CGDIMeshTool& tool, Node* junction, Mesh_Direction direction) {
    Node* const other = junction ? junction->GetJunction(direction) : nullptr;
    if (!other)
        return nullptr;
    // A curve is stored from the end where its direction is forward. Asked for from A to B or from
    // B back to A, it gives equal items, which RemoveDuplicates relies on.
    return IsForward(direction)
               ? std::make_unique<CGDIMeshTool_ItemCurve>(tool, junction, direction)
               : std::make_unique<CGDIMeshTool_ItemCurve>(tool, other, OppositeOf(direction));
}

CRect CGDIMeshTool_ItemCurve::GetBBox(const CRect& meshRect) const {
    T2DMesh_Curve curve;
    return curve.Set(GetNode(), GetDirection()) ? curve.GetBBox().GetMappedRect(meshRect) : CRect();
}

CPoint CGDIMeshTool_ItemPt::GetMappedPoint(const CRect& meshRect) const {
    T2DDblPoint point;
    GetPoint(point);
    return point.GetMappedPoint(meshRect);
}

bool CGDIMeshTool_ItemCurvePt::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && IsSame(curve, other->curve) && IsSame(t, other->t);
}

std::array<Node*, 2> CGDIMeshTool_ItemCurvePt::GetControls() const {
    // The inner two of the curve's four points, in the same order as savedControls. Both are null
    // where there is no curve.
    Node* const first = GetNode()->GetInterior(curve.GetDirection());
    return {first, first ? first->GetInterior(curve.GetDirection()) : nullptr};
}

void CGDIMeshTool_ItemCurvePt::GetPoint(T2DDblPoint& point) const {
    point = T2DMesh_Curve(GetNode(), curve.GetDirection()).Evaluate(t);
}

CRect CGDIMeshTool_ItemCurvePt::GetBBox(const CRect& meshRect) const {
    return BoxAround(GetMappedPoint(meshRect), 3);
}

Owned CGDIMeshTool_ItemCurvePt::GetAffectedItems(Operation) const {
    auto group = std::make_unique<Group>(tool);
    for (Node* control : GetControls())
        if (control) {
            group->AddNode(control);
            group->AddTangent(control);
            AddMirrored(tool, *group, *control);
        }
    group->Add(&curve);
    return group;
}

void CGDIMeshTool_ItemCurvePt::OnDragStart(Item*, UINT, CPoint) {
    // Points 1 and 2 are the control nodes; 0 and 3 are the junctions, which this drag leaves
    // alone.
    std::ranges::copy_n(T2DMesh_Curve(GetNode(), curve.GetDirection()).points + 1, 2, savedControls);
}

// With s = 1 - t the point moves by 3 s s t and 3 s t t of what the two control nodes do.
void CGDIMeshTool_ItemCurvePt::OnDragChange(Item*, UINT, CPoint, CSize offset) {
    // At either end s or t is zero and k would divide by it. Written as a negation, the test turns
    // away a NaN too.
    if (!(t > 0 && t < 1))
        return;
    const T2DDblSize by(offset, tool.GetMeshRect());
    // Shares of k s and k t move the point by 3 s t k (s s + t t), which k makes exactly 1. With t
    // = 0.25, k is about 2.84 and the shares are 2.13 and 0.71; weighted by 0.42 and 0.14 they
    // give 0.9 + 0.1, and the nearer control node moves further.
    const double     s = 1 - t, k = 1 / (3 * t * s * (t * t + s * s)), shares[] = {k * s, k * t};
    for (const int i : {0, 1})
        tool.GetNet().MoveNodeWithSmoothness(GetControls()[i], {savedControls[i].x + by.cx * shares[i],
                                                                savedControls[i].y + by.cy * shares[i]});
}

void CGDIMeshTool_ItemCurvePt::OnDragCancel(Item*) { tool.RevertNet(); }
void CGDIMeshTool_ItemCurvePt::OnClick(UINT, CPoint) { tool.SetIntersection(this); }

bool CGDIMeshTool_ItemPatchPt::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && IsSame(patch, other->patch) && IsSame(u, other->u) && IsSame(v, other->v);
}

void CGDIMeshTool_ItemPatchPt::GetPoint(T2DDblPoint& point) const {
    T2DMesh_Patch(GetNode(), patch.GetDirection()).Evaluate(point, u, v);
}

// The target owns a copy of the point. A clone has the kind of its original, so the cast back to a
// point holds, and release hands over the ownership.
CGDIMeshTool_ItemTarget::CGDIMeshTool_ItemTarget(CGDIMeshTool& owner, const CGDIMeshTool_ItemPt& given)
    : MeshToolItemKind(owner), point(static_cast<CGDIMeshTool_ItemPt*>(given.Clone().release())) {}

bool CGDIMeshTool_ItemTarget::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && IsSame(*point, *other->point);
}

CRect CGDIMeshTool_ItemTarget::GetBBox(const CRect& meshRect) const {
    return BoxAround(point->GetMappedPoint(meshRect), 3);
}

void CGDIMeshTool_ItemTarget::OnClick(UINT, CPoint) { tool.DoIntersection(); }

// ---- The quad

bool CGDIMeshTool_ItemQuad::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    return other && quad == other->quad;
}

CRect CGDIMeshTool_ItemQuad::GetBBox(const CRect&) const {
    // The quad is measured in device units, so its box is brought back to logical ones and the
    // mesh rectangle is not needed.
    return tool.GetLtLogicalToDevice().GetInverse().ApplyToMaxRect(quad.GetBBox(tool.GetQuadToDevice()));
}

Owned CGDIMeshTool_ItemQuad::GetAffectedItems(Operation operation) const {
    auto group = GetSelectedJunctions(tool);
    // The affected items are gathered into a group of their own before being added. Two selected
    // neighbours both name the curve between them, hence the removal of duplicates after this.
    group->Add(group->GetAffectedItems(operation));
    group->RemoveDuplicates();
    return group;
}

void CGDIMeshTool_ItemQuad::OnDragStart(Item*, UINT, CPoint point) {
    // The quad follows the pointer in device units, so points are converted here and in
    // OnDragChange alike.
    quad.OnDragStart(tool.GetQuadToDevice(), tool.GetLtLogicalToDevice().ApplyTo(point));
}

void CGDIMeshTool_ItemQuad::OnDragChange(Item*, UINT, CPoint point, CSize) {
    quad.OnDragChange(tool.GetQuadToDevice(), tool.GetLtLogicalToDevice().ApplyTo(point));
    // The nodes follow only while the quad itself counts as being dragged.
    if (quad.InDrag())
        tool.TransformChange();
}

void CGDIMeshTool_ItemQuad::OnDragEnd(Item*, UINT, CPoint, CSize) { quad.OnDragEnd(); }

void CGDIMeshTool_ItemQuad::OnDragCancel(Item*) {
    // The quad keeps its own drag state, so it and the net are each put back.
    quad.OnDragCancel();
    tool.RevertNet();
}

void CGDIMeshTool_ItemQuad::DrawXor(CRenderContext* context, bool) const {
    TC_VERIFY(!"the host draws the quad");
    quad.DrawXor(context, tool.GetQuadToDevice());
}

// ---- Groups

CGDIMeshTool_ItemGroup::CGDIMeshTool_ItemGroup(const Group& other) : MeshToolItemKind(other.tool) {
    // Members have a single owner, so copying a group means cloning each of them.
    for (const Owned& member : other.members)
        members.push_back(member->Clone());
}

void Group::Add(Owned item) {
    // The members of a group are moved over instead of the group, so adding never nests one group
    // in another. Null is ignored, which lets callers pass on the result of Make or
    // MakeCurveThrough unchecked.
    if (item && item->GetType() == Type::Group)
        std::ranges::move(static_cast<Group&>(*item).members, std::back_inserter(members));
    else if (item)
        members.push_back(std::move(item));
}

void Group::AddNode(Node* node) { Add(CGDIMeshTool_ItemNode::Make(tool, node)); }

void Group::AddTangent(Node* control) {
    if (control)
        Add(std::make_unique<CGDIMeshTool_ItemTangent>(tool, control));
}

void Group::RemoveDuplicates() {
    // Items are compared only with those of the same node, which keeps large nets from comparing
    // everything with everything. Items that are equal must therefore answer the same node.
    std::unordered_map<const Node*, std::vector<const Item*>> kept;
    for (Owned& member : members) {
        std::vector<const Item*>& alike = kept[member->GetNode()];
        if (std::ranges::any_of(alike, [&](const Item* item) { return IsSame(*item, *member); }))
            member.reset();
        else
            alike.push_back(member.get());
    }
    std::erase(members, nullptr);
}

bool Group::operator==(const Item& item) const {
    const auto* other = AsSameKind(*this, item);
    // Order counts: the same members in another order make a different group.
    return other && std::ranges::equal(members, other->members,
                                       [](const Owned& a, const Owned& b) { return IsSame(*a, *b); });
}

CRect Group::GetBBox(const CRect& meshRect) const {
    CRect box;
    for (const Owned& member : members)
        box.UnionRect(box, member->GetBBox(meshRect));
    return box;
}

Owned Group::GetAffectedItems(Operation operation) const {
    auto group = std::make_unique<Group>(tool);
    for (const Owned& member : members)
        group->Add(member->GetAffectedItems(operation));
    // Neighbouring members often name the same curve, which need not be drawn twice.
    group->RemoveDuplicates();
    return group;
}

void Group::OnDragStart(Item* hit, UINT flags, CPoint point) {
    for (const Owned& member : members)
        member->OnDragStart(hit, flags, point);
}

void Group::OnDragChange(Item* hit, UINT flags, CPoint point, CSize offset) {
    // Members get the same offset and each starts from what it saved itself, so nodes that move
    // freely keep their distances.
    for (const Owned& member : members)
        member->OnDragChange(hit, flags, point, offset);
}

void Group::OnDragCancel(Item* hit) {
    // Several members may each revert the net; the repeat is harmless only as long as reverting
    // twice gives the same result as once.
    for (const Owned& member : members)
        member->OnDragCancel(hit);
}

void Group::SetSelected(bool select) {
    for (const Owned& member : members)
        member->SetSelected(select);
}

} // namespace TovixGDI
