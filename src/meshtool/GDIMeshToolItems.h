// What the mesh tool shows and edits: the thing under the mouse, what a drag moves, what must be drawn again.
// Items count their nodes, so they are safe, if useless, after the net has let those go.
#pragma once

#include "platform/geometry/Mesh.h"

#include <memory>

namespace TovixGDI {

class CGDIMeshTool;
class CGDIMeshTool_ItemGroup;
class CMeshTransformQuad;
class CRenderContext;

enum class GDIMeshTool_ItemType : int {
    Nothing,
    Box,
    Interior,
    Junction,
    Curve,
    Patch,
    CurvePt,
    PatchPt,
    Tangent,
    Target,
    Quad,
    Group
};

enum class GDIMeshTool_ItemStyle : int { Normal, Highlighted };
enum class GDIMeshTool_ItemOperation : int { Click, Drag, Selection };

// Callers work through this base; a kind overrides just what it supports, and items handed out are
// new and belong to the caller. A drag goes in two steps: GetDragItem gives what is to move, which
// need not be the item under the mouse, and that item then takes the start, the changes and the
// end or the cancel.
class CGDIMeshTool_Item : public CObject {
public:
    using Item      = CGDIMeshTool_Item;
    using Owned     = std::unique_ptr<Item>;
    using Operation = GDIMeshTool_ItemOperation;
    using Type      = GDIMeshTool_ItemType;

    virtual Type  GetType() const = 0;
    virtual Owned Clone() const   = 0;
    // The kind alone is enough for an item without fields of its own, such as Nothing or the box.
    // A kind with fields has to override this, or two different nodes would compare equal.
    virtual bool  operator==(const Item& other) const { return GetType() == other.GetType(); }
    virtual bool  operator!=(const Item& other) const { return !operator==(other); }

    // Different nodes prove two items unequal, but the same node does not prove them equal: a
    // tangent and the item of its control node both answer that node. A group or a target, which
    // hangs on no single node, keeps the null.
    virtual T2DMesh_Node* GetNode() const { return nullptr; } // on which it hangs; the same for equal items
    virtual CRect         GetBBox(const CRect& /*meshRect*/) const { return {}; }
    virtual void          Draw(CRenderContext*, bool invalidate, GDIMeshTool_ItemStyle) const;

    virtual Owned GetAffectedItems(Operation) const;                    // what else changes its look
    // Null means that nothing moves, as for a tangent or a whole curve. Kinds that move themselves
    // answer a clone, so the positions saved at the start of the drag are in the copy.
    virtual Owned GetDragItem(UINT /*flags*/) const { return nullptr; } // what a drag from here moves
    virtual Owned GetSelectItem(bool /*select*/) const { return nullptr; }
    virtual std::unique_ptr<CGDIMeshTool_ItemGroup>
        GetOperationItems(Operation) const; // itself and the affected

    // Offsets count from the press.
    virtual void OnLButtonDown(UINT flags, CPoint);
    virtual void OnDragStart(Item* /*hit*/, UINT /*flags*/, CPoint) {}
    // The offset is the whole way from the press, not the step since the last call: a press at x
    // 100 and moves to 110 and 115 give 10 and then 15. A change must start from what OnDragStart
    // saved; added to the current position, these would move by 25.
    virtual void OnDragChange(Item* /*hit*/, UINT /*flags*/, CPoint, CSize /*offset*/) {}
    virtual void OnDragEnd(Item* /*hit*/, UINT /*flags*/, CPoint, CSize /*offset*/) {}
    virtual void OnDragCancel(Item* /*hit*/) {}
    virtual void OnClick(UINT /*flags*/, CPoint) {}
    virtual void SetSelected(bool) {}

protected:
    explicit CGDIMeshTool_Item(CGDIMeshTool& owner) : tool(owner) {}

    CGDIMeshTool& tool;
};

// Gives a kind its number and its copies.
template <class Kind, GDIMeshTool_ItemType type, class Base = CGDIMeshTool_Item>
class MeshToolItemKind : public Base {
public:
    template <class... Arguments>
    explicit MeshToolItemKind(CGDIMeshTool& owner, const Arguments&... arguments)
        : Base(owner, arguments...) {}

    GDIMeshTool_ItemType     GetType() const override { return type; }
    // The cast holds because Kind derives from this very instantiation, and make_unique then runs
    // Kind's copy constructor. A class derived from a finished kind would be cut down to that kind
    // unless it brings its own Clone.
    CGDIMeshTool_Item::Owned Clone() const override {
        return std::make_unique<Kind>(static_cast<const Kind&>(*this));
    }
};

class CGDIMeshTool_ItemNothing
    : public MeshToolItemKind<CGDIMeshTool_ItemNothing, GDIMeshTool_ItemType::Nothing> {
public:
    using MeshToolItemKind::MeshToolItemKind;

    Owned GetDragItem(UINT flags) const override; // a patch, or a box
    void  OnLButtonDown(UINT, CPoint) override {}
    void  OnClick(UINT flags, CPoint) override;
};

// The rubber band, between the ends of the tool's drag
class CGDIMeshTool_ItemBox : public MeshToolItemKind<CGDIMeshTool_ItemBox, GDIMeshTool_ItemType::Box> {
public:
    using MeshToolItemKind::MeshToolItemKind;

    CRect GetRect() const;
    CRect GetBBox(const CRect&) const override { return GetRect(); }
    Owned GetSelectItem(bool select) const override;
    void  OnDragEnd(Item*, UINT flags, CPoint, CSize) override;
};

// ---- Nodes

class CGDIMeshTool_ItemNode : public CGDIMeshTool_Item {
public:
    // A junction's or a control node's; null for none
    static std::unique_ptr<CGDIMeshTool_ItemNode> Make(CGDIMeshTool&, T2DMesh_Node*);

    bool          operator==(const Item&) const override;
    T2DMesh_Node* GetNode() const override { return node.get(); }
    bool          IsShown() const;
    CRect         GetBBox(const CRect& meshRect) const override;

    // Uses the node unchecked, as SetSelected does, so a node item must be built on a real node.
    // The position has to be saved before the first change, because offsets count from the press.
    void OnDragStart(Item*, UINT, CPoint) override { savedPosition = node->GetPosition(); }
    void OnDragChange(Item*, UINT flags, CPoint, CSize offset) override;
    void OnDragCancel(Item*) override;
    void SetSelected(bool select) override { node->SetSelected(select); }

protected:
    CGDIMeshTool_ItemNode(CGDIMeshTool& owner, T2DMesh_Node* given) : CGDIMeshTool_Item(owner), node(given) {}

    // Counted, because an item may be kept across an edit that drops its node from the net; a
    // plain pointer would then dangle.
    Kernel::CPtr<T2DMesh_Node> node;
    T2DDblPoint                savedPosition;
};

class CGDIMeshTool_ItemInterior
    : public MeshToolItemKind<CGDIMeshTool_ItemInterior, GDIMeshTool_ItemType::Interior,
                              CGDIMeshTool_ItemNode> {
public:
    using MeshToolItemKind::MeshToolItemKind;

    Owned GetAffectedItems(Operation) const override;
    Owned GetDragItem(UINT) const override { return Clone(); }
};

class CGDIMeshTool_ItemJunction
    : public MeshToolItemKind<CGDIMeshTool_ItemJunction, GDIMeshTool_ItemType::Junction,
                              CGDIMeshTool_ItemNode> {
public:
    using MeshToolItemKind::MeshToolItemKind;

    Owned GetAffectedItems(Operation) const override;
    Owned GetDragItem(UINT) const override; // the whole selection
    Owned GetSelectItem(bool select) const override;
    void  OnLButtonDown(UINT flags, CPoint) override;
};

// The line from a junction to a control node
class CGDIMeshTool_ItemTangent
    : public MeshToolItemKind<CGDIMeshTool_ItemTangent, GDIMeshTool_ItemType::Tangent> {
public:
    CGDIMeshTool_ItemTangent(CGDIMeshTool&, T2DMesh_Node* control);

    bool          operator==(const Item&) const override;
    // The control node and not the junction, since several tangents can meet at one junction and
    // it would not tell them apart.
    T2DMesh_Node* GetNode() const override { return control.get(); }
    T2DMesh_Node* GetJunction() const { return junction.get(); }
    bool          IsShown() const;
    CRect         GetBBox(const CRect& meshRect) const override;

private:
    Kernel::CPtr<T2DMesh_Node> junction, control;
};

// ---- Curves and patches, named by a junction and a direction

class CGDIMeshTool_ItemVariate : public CGDIMeshTool_Item {
public:
    bool           operator==(const Item&) const override;
    T2DMesh_Node*  GetNode() const override { return node.get(); }
    Mesh_Direction GetDirection() const { return direction; }

protected:
    CGDIMeshTool_ItemVariate(CGDIMeshTool& owner, T2DMesh_Node* junction,
                             Mesh_Direction towards = Mesh_NextCol)
        : CGDIMeshTool_Item(owner), node(junction), direction(towards) {}

private:
    // A name, not a copy of the shape. The count keeps just this one node alive, so the others
    // have to be looked up from it again and may no longer be there.
    Kernel::CPtr<T2DMesh_Node> node;
    Mesh_Direction             direction;
};

// A curve can be named from either end, for example from one junction towards Mesh_NextCol or from
// its neighbour in the opposite direction. Make settles on one name; the inherited constructor
// takes what it is given, so using it directly can give the same curve a second name.
class CGDIMeshTool_ItemCurve
    : public MeshToolItemKind<CGDIMeshTool_ItemCurve, GDIMeshTool_ItemType::Curve, CGDIMeshTool_ItemVariate> {
public:
    using MeshToolItemKind::MeshToolItemKind;

    // Named from its first end, whichever is given; null where there is no curve
    static Owned Make(CGDIMeshTool&, T2DMesh_Node* junction, Mesh_Direction);

    CRect GetBBox(const CRect& meshRect) const override;
};

class CGDIMeshTool_ItemPatch
    : public MeshToolItemKind<CGDIMeshTool_ItemPatch, GDIMeshTool_ItemType::Patch, CGDIMeshTool_ItemVariate> {
public:
    using MeshToolItemKind::MeshToolItemKind;
};

// ---- Points on them

class CGDIMeshTool_ItemPt : public CGDIMeshTool_Item {
public:
    virtual void GetPoint(T2DDblPoint&) const = 0; // in the net's units
    CPoint       GetMappedPoint(const CRect& meshRect) const;

protected:
    using CGDIMeshTool_Item::CGDIMeshTool_Item;
};

class CGDIMeshTool_ItemCurvePt
    : public MeshToolItemKind<CGDIMeshTool_ItemCurvePt, GDIMeshTool_ItemType::CurvePt, CGDIMeshTool_ItemPt> {
public:
    CGDIMeshTool_ItemCurvePt(CGDIMeshTool& owner, const CGDIMeshTool_ItemCurve& on, double at)
        : MeshToolItemKind(owner), curve(on), t(at) {}

    const CGDIMeshTool_ItemCurve& GetCurve() const { return curve; }
    double                        GetT() const { return t; }

    bool          operator==(const Item&) const override;
    T2DMesh_Node* GetNode() const override { return curve.GetNode(); }
    void          GetPoint(T2DDblPoint&) const override;
    CRect         GetBBox(const CRect& meshRect) const override;
    Owned         GetAffectedItems(Operation) const override;
    Owned         GetDragItem(UINT) const override { return Clone(); }

    // The point has no node of its own, so a drag works on the two control nodes of its curve;
    // their positions must be saved here for a cancel to have something to go back to.
    void OnDragStart(Item*, UINT, CPoint) override;
    void OnDragChange(Item*, UINT, CPoint, CSize offset) override; // the point follows the mouse
    void OnDragCancel(Item*) override;
    void OnClick(UINT, CPoint) override;

private:
    // Plain pointers, looked up when needed and not kept in the item; test them for null before
    // use.
    std::array<T2DMesh_Node*, 2> GetControls() const; // null once the curve is gone

    CGDIMeshTool_ItemCurve curve;
    double                 t;
    T2DDblPoint            savedControls[2];
};

class CGDIMeshTool_ItemPatchPt
    : public MeshToolItemKind<CGDIMeshTool_ItemPatchPt, GDIMeshTool_ItemType::PatchPt, CGDIMeshTool_ItemPt> {
public:
    CGDIMeshTool_ItemPatchPt(CGDIMeshTool& owner, const CGDIMeshTool_ItemPatch& in, double atU, double atV)
        : MeshToolItemKind(owner), patch(in), u(atU), v(atV) {}

    const CGDIMeshTool_ItemPatch& GetPatch() const { return patch; }
    double                        GetU() const { return u; }
    double                        GetV() const { return v; }

    bool          operator==(const Item&) const override;
    T2DMesh_Node* GetNode() const override { return patch.GetNode(); }
    void          GetPoint(T2DDblPoint&) const override;

private:
    CGDIMeshTool_ItemPatch patch;
    double                 u, v;
};

// Where lines will be inserted
class CGDIMeshTool_ItemTarget
    : public MeshToolItemKind<CGDIMeshTool_ItemTarget, GDIMeshTool_ItemType::Target> {
public:
    CGDIMeshTool_ItemTarget(CGDIMeshTool&, const CGDIMeshTool_ItemPt&);

    const CGDIMeshTool_ItemPt& GetPointItem() const { return *point; }

    bool  operator==(const Item&) const override;
    CRect GetBBox(const CRect& meshRect) const override;
    void  OnLButtonDown(UINT, CPoint) override {} // it outlasts the press
    void  OnClick(UINT, CPoint) override;

private:
    // Shared, because the implicit copy that Clone relies on would not compile with a unique_ptr.
    // The point is const, so a target and its clones can hold the same one without changing it for
    // each other.
    std::shared_ptr<const CGDIMeshTool_ItemPt> point;
};

// ---- The others

class CGDIMeshTool_ItemQuad : public MeshToolItemKind<CGDIMeshTool_ItemQuad, GDIMeshTool_ItemType::Quad> {
public:
    // Binds to the quad given, not to a copy, so a clone made for a drag acts on that same quad,
    // which must outlive the item.
    CGDIMeshTool_ItemQuad(CGDIMeshTool& owner, CMeshTransformQuad& ofTool)
        : MeshToolItemKind(owner), quad(ofTool) {}

    bool  operator==(const Item&) const override;
    CRect GetBBox(const CRect&) const override;
    Owned GetAffectedItems(Operation) const override;
    Owned GetDragItem(UINT) const override { return Clone(); }

    void OnDragStart(Item*, UINT, CPoint) override;
    void OnDragChange(Item*, UINT, CPoint, CSize) override;
    // The quad keeps a dragging flag of its own, which has to be cleared when the drag ends; nodes
    // save just positions and leave this hook empty.
    void OnDragEnd(Item*, UINT, CPoint, CSize) override;
    void OnDragCancel(Item*) override;

    virtual void DrawXor(CRenderContext*, bool) const; // reported: the quad is the host's to draw

private:
    CMeshTransformQuad& quad;
};

// Always flat: a group that is added gives up its members.
class CGDIMeshTool_ItemGroup : public MeshToolItemKind<CGDIMeshTool_ItemGroup, GDIMeshTool_ItemType::Group> {
public:
    using MeshToolItemKind::MeshToolItemKind;
    // Members are held by unique_ptr, which rules out an implicit copy, so Clone could not work on
    // a group without this constructor.
    CGDIMeshTool_ItemGroup(const CGDIMeshTool_ItemGroup&);

    // Null adds nothing.
    void Add(Owned);
    void Add(const Item* copied) { Add(copied ? copied->Clone() : nullptr); }
    void AddNode(T2DMesh_Node*);
    void AddTangent(T2DMesh_Node* control);
    void RemoveDuplicates(); // the first of each stays

    const std::vector<Owned>& GetMembers() const { return members; }

    bool  operator==(const Item&) const override;
    CRect GetBBox(const CRect& meshRect) const override;
    Owned GetAffectedItems(Operation) const override;

    // Start, change and cancel are overridden, but OnDragEnd keeps the empty default, so a kind
    // that acts on the end of a drag, like the box or the quad, has to be dragged by itself.
    void OnDragStart(Item*, UINT flags, CPoint) override;
    void OnDragChange(Item*, UINT flags, CPoint, CSize offset) override;
    void OnDragCancel(Item*) override;
    void SetSelected(bool) override;

private:
    std::vector<Owned> members;
};

} // namespace TovixGDI
