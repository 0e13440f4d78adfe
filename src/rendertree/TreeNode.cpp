// The links between nodes, and what nodes tell of themselves. Their boxes are in TreeNodeBoxes.cpp.
#include "src/rendertree/TreeNode.h"

#include "platform/base/Text.h"
#include "src/attributes/FineLine.h"
#include "src/colour/Colour.h"
#include "src/rendertarget/RenderTargetCommon.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/RenderTreeVisitor.h"
#include "src/text/TextLayout.h"

#include <boost/core/demangle.hpp>

#include <cstdio>

namespace TovixGDI {
namespace {

// Passes a shape of one part. The count lives in this stack frame, so a Geometry must use the
// spans before its Add returns.
void DescribeOne(TreeNodeGraphic::Geometry& geometry, std::span<const CPoint> points, bool closed) {
    const int count = int(points.size());
    geometry.Add(points, {&count, 1}, closed);
}

void DescribeAll(TreeNodeGraphic::Geometry& geometry, const T2DPolyPolyCurve& shapes) {
    for (const auto& shape : shapes.curves)
        if (shape)
            geometry.Add(*shape);
}

} // namespace

const RenderTreeState TreeNode::defaultState;
const T2DLtGeneral    TreeNode::identity;

// Climbs the parent links, so the cost grows with the depth. The answer is null while the topmost
// node is not a root, as in a group that has not been appended yet.
const RenderTree* TreeNode::GetTree() const {
    const TreeNode* top = this;
    while (top->GetParent())
        top = top->GetParent();
    const auto* const root = dynamic_cast<const TreeNodeRoot*>(top);
    return root ? root->GetOwner() : nullptr;
}

CStringA TreeNode::AsStringA() const {
    const std::string name = boost::core::demangle(typeid(*this).name());
    // A 64-bit pointer and four numbers of at most 11 characters each fit into 96; snprintf would
    // cut anything longer.
    char              place[96];
    std::snprintf(place, sizeof place, "(%p) %d,%d; %d,%d", static_cast<const void*>(this), deviceBBox.top,
                  deviceBBox.left, deviceBBox.bottom, deviceBBox.right);
    // Drops the namespaces: "TovixGDI::TreeNodeLine" becomes "TreeNodeLine". Without a colon,
    // rfind gives npos, and adding 1 wraps to 0, which keeps the whole name.
    return name.substr(name.rfind(':') + 1) + place;
}

// The box of a group also covers the gaps between its children, so a hit on it is only a first
// test. With children at 0 to 10 and 90 to 100, the box spans 0 to 100, yet a rectangle at 40 to
// 50 overlaps neither. A group without children overlaps nothing.
bool TreeNode::Overlaps(const CRect& rect) const {
    if (!BoxesOverlap(deviceBBox, rect))
        return false;
    const TreeNodeGroup* const group = AsGroup();
    if (!group)
        return true;
    for (const TreeNode* child = group->GetFirstChild(); child; child = child->GetNext())
        if (child->Overlaps(rect))
            return true;
    return false;
}

// True if nothing drawn earlier touches the rectangle. At each level up to the top, the siblings
// before the node or before its ancestor are tested; the ancestors themselves are not, as they
// contain the node. It compares boxes, so a near miss in a box's empty corner still counts as
// drawn.
bool TreeNode::IsDrawnFirst(const CRect& rect) const {
    for (const TreeNode* node = this; node->GetParent(); node = node->GetParent())
        for (const TreeNode* before = node->GetParent()->GetFirstChild(); before != node;
             before                 = before->GetNext())
            if (before->Overlaps(rect))
                return false;
    return true;
}

// ---- Groups

void TreeNodeGroup::Append(TreeNode* child) {
    // The old links are overwritten and a former parent is not told, so a node may be in the list
    // of one group only. Append leaves the box and the totals alone; TakeNoteOf sees to them.
    child->links.parent = this;
    child->links.next   = nullptr;

    (children.last ? children.last->links.next : children.first) = child;
    children.last                                                = child;
}

// Adds one child to the box and totals of this group alone; groups further up are not updated. The
// child must be complete by now, because what it gains later is not noticed here.
void TreeNodeGroup::TakeNoteOf(const TreeNode& child) {
    const TreeNodeGroup* const group  = child.AsGroup();
    const bool                 blends = child.UsesBlendModes();

    deviceBBox.UnionRect(deviceBBox, child.deviceBBox);
    // A leaf counts 1, and a group with 3 descendants counts 4.
    children.descendants += 1 + (group ? group->children.descendants : 0);
    children.useBlendModes |= blends;
    // Erasing is asked for only where the child uses blend modes at all.
    children.useErase |= blends && child.UsesBlendErase();
}

// Replaces the whole list and computes box and totals afresh. The span must not name a node twice:
// twice in a row would make the node its own successor, and walks over the children would not end.
void TreeNodeGroup::SetChildren(std::span<TreeNode* const> nodes) {
    static_cast<Children&>(children) = {};
    deviceBBox.SetRectEmpty();
    for (TreeNode* const node : nodes) {
        Append(node);
        TakeNoteOf(*node);
    }
}

// A vote weighted by the area of the boxes: one child of 100 by 100 for CMYK outweighs two of 50
// by 50 against it, 10000 to 5000. A tie or an empty group answers false. The product is taken in
// double, so large boxes cannot overflow an int.
bool TreeNodeGroup::IsCMYKPreferred() const {
    double lead = 0;
    for (const TreeNode* child = GetFirstChild(); child; child = child->GetNext()) {
        const double area = double(child->deviceBBox.Width()) * child->deviceBBox.Height();
        lead += child->IsCMYKPreferred() ? area : -area;
    }
    return lead > 0;
}

// Looks for a child that erases where something has been drawn before it. IsDrawnFirst climbs
// through the parents, so the layer must already be linked in place behind its earlier siblings,
// or what lies below it is missed. The answer only ever turns to true here; it is not reset.
void TreeNodeLayer::Settle() {
    for (const TreeNode* child = GetFirstChild(); child && !needsEraseGroup; child = child->GetNext())
        needsEraseGroup = child->UsesBlendErase() && !IsDrawnFirst(child->GetDeviceBBox());
}

// ---- Shapes

bool TreeNodeGraphic::IsCMYKPreferred() const {
    // The brush decides, and the pen is asked only where there is no brush.
    return (GetBrush()->IsNone() ? GetPen()->GetFill() : GetBrush()->GetFill())->IsCMYKPreferred();
}

bool TreeNodeGraphic::UsesBlendModes() const {
    return GetBrush()->GetBlendMode() != Fill::Normal || GetPen()->GetBlendMode() != Fill::Normal;
}

bool TreeNodeGraphic::UsesBlendErase() const {
    return GetBrush()->GetBlendMode() == Fill::Erase || GetPen()->GetBlendMode() == Fill::Erase;
}

void TreeNodeLine::Describe(Geometry& geometry) const { DescribeOne(geometry, ends, false); }

void TreeNodeRectangle::Describe(Geometry& geometry) const {
    // The first corner is repeated at the end, so a rectangle has five points: (0,0), (10,0),
    // (10,5), (0,5), (0,0).
    const CPoint ring[] = {
        rect.TopLeft(), {rect.right, rect.top}, rect.BottomRight(), {rect.left, rect.bottom}, rect.TopLeft()};
    DescribeOne(geometry, ring, true);
}

void TreeNodePolygon::Describe(Geometry& geometry) const { DescribeOne(geometry, points, points.IsClosed()); }

void TreeNodeOutline::Describe(Geometry& geometry) const {
    // Each item goes out in an Add of its own, because closed may differ from one to the next.
    for (const T2DOutline::Item& item : outline.items)
        geometry.Add(item.polygons.points, item.polygons.counts, item.closed);
}

TreeNodeCurve::TreeNodeCurve(Paint paint, T2DCurve curve) : TreeNodeGraphic(std::move(paint)) {
    shape.curves.push_back(std::move(curve));
}

TreeNodeEllipse::TreeNodeEllipse(Paint paint, const CRect& rect, TCAngle start, TCAngle sweep)
    : TreeNodeGraphic(std::move(paint)), rect(rect), start(start), sweep(sweep) {
    // The curve is built in the body because GetCurve reads rect, start and sweep, which must be
    // set by then.
    GetCurve(&shape.curves.emplace_back());
}

void TreeNodeEllipse::GetCurve(T2DCurve* curve) const { AppendEllipseOrPie(*curve, rect, start, sweep); }

// Gives the same ellipse in finer units, or null if single units would not be visible under the
// given transform or the rectangle does not fit. toPage is written only when a node is returned.
std::unique_ptr<TreeNodeEllipse> TreeNodeEllipse::GetFine(const T2DLtGeneral& fromPage,
                                                          T2DLtGeneral&       toPage) const {
    if (!AreUnitsVisible(GetTransform() + fromPage) || !RoundShape::Fits(rect))
        return nullptr;
    const T2DLtGeneral toFine = RoundShape::ToFine();
    // Undoes the finer units first and then applies the node's own transform, so the ellipse lands
    // where it was. The brush and pen are converted along with the rectangle to match.
    toPage                    = toFine.GetInverse() + GetTransform();
    auto fine                 = std::make_unique<TreeNodeEllipse>(
        Paint{GetBrush()->GetTransformed(toFine, true), InUnits(*GetPen(), toFine)},
        RoundShape::InFineUnits(rect), start, sweep);
    // The node is handed the address of the caller's toPage, so keep that alive and unchanged
    // while the node is in use.
    fine->SetTransform(&toPage);
    return fine;
}

void TreeNodePolyPolyCurve::Describe(Geometry& geometry) const { DescribeAll(geometry, *shapes); }

// ---- Text

Kernel::CPtr<T2DPolyPolyCurve> TreeNodeText::GetCurves(const T2DLtGeneral* after) const {
    return GetTextCurves(GetRun(), *font, after);
}

// The curves are held only until this statement ends, so a Geometry must use each shape within
// Add.
void TreeNodeText::Describe(Geometry& geometry) const { DescribeAll(geometry, *GetCurves(nullptr)); }

CStringA TreeNodeText::AsStringA() const {
    CStringA shown = ToUtf8(LeftOf(text, 20));
    // Text recorded only as glyphs shows up to four of their numbers instead, glyph 65 as
    // "g+0041".
    if (text.empty())
        for (const WORD glyph : std::span(glyphs).first(std::min<size_t>(glyphs.size(), 4)))
            shown += FormatA("g+%04x", unsigned(glyph));
    return TreeNode::AsStringA() + " \"" + shown + "...\"";
}

// ---- Pictures

TreeNodeBitmap::TreeNodeBitmap(Kernel::CPtr<const CBitmap> picture, const IPictureResource* source,
                               const CRect& rect, RenderTargetBitmapQuality::Type quality,
                               Kernel::CPtr<const CGDIBrush> brush)
    : bitmap(std::move(picture)), hasInks(TovixPixels::IsInk(bitmap->GetIteratorType())), rect(rect),
      quality(quality), brush(std::move(brush)) {
    // A source is kept only if it is counted and somebody holds a count already; otherwise the
    // node holds the bitmap itself. With a source, the bitmap is let go and fetched when needed.
    // The ink question was settled from the bitmap before that, so it can be answered later
    // without fetching, and the picture passed in must not be null.
    const auto* const counted = dynamic_cast<const Kernel::CRefCount*>(source);
    if (counted && counted->GetRefCount() > 0) {
        resource     = source;
        heldResource = counted;
        bitmap       = nullptr;
    }
}

Kernel::CPtr<const CBitmap> TreeNodeBitmap::GetBitmap() const {
    return resource ? resource->GetBitmap(true) : bitmap;
}

Kernel::CPtr<const CBitmap> TreeNodeBitmap::GetFullBitmap() const {
    return resource ? resource->GetFullBitmap() : bitmap;
}

const CColour* TreeNodeBitmap::GetRecolour() const {
    // Null means that the brush is not solid, so there is no single colour to draw the picture in.
    return brush->GetFill()->IsSolid() ? brush->GetFill()->GetLastColour() : nullptr;
}

bool TreeNodeBitmap::IsCMYKPreferred() const {
    // A recoloured picture shows the brush's colour, so that colour decides and not the pixels.
    if (const CColour* const recolour = GetRecolour())
        return recolour->IsCMYKPreferred();
    return hasInks;
}

// ---- Each to its visit

void TreeNodeRoot::Accept(RenderTreeVisitor* to) const { to->VisitRoot(this); }
// Each type needs an Accept of its own: with an inherited one, its nodes would arrive at the visit
// of the base type.
void TreeNodeDeviceClipRect::Accept(RenderTreeVisitor* to) const { to->VisitDeviceClipRect(this); }
void TreeNodeClipAreaCurve::Accept(RenderTreeVisitor* to) const { to->VisitClipAreaCurve(this); }
void TreeNodeClipAreaPolygon::Accept(RenderTreeVisitor* to) const { to->VisitClipAreaPolygon(this); }
void TreeNodeSimpleGroup::Accept(RenderTreeVisitor* to) const { to->VisitSimpleGroup(this); }
void TreeNodeBlendTexture::Accept(RenderTreeVisitor* to) const { to->VisitBlendTexture(this); }
void TreeNodeTransparencyGroup::Accept(RenderTreeVisitor* to) const { to->VisitTransparencyGroup(this); }
void TreeNodeDistortion::Accept(RenderTreeVisitor* to) const { to->VisitDistortion(this); }
void TreeNodeBlendBackground::Accept(RenderTreeVisitor* to) const { to->VisitBlendBackground(this); }
// Unless a visitor overrides VisitLayer, a layer is passed on to VisitBlendBackground.
void TreeNodeLayer::Accept(RenderTreeVisitor* to) const { to->VisitLayer(this); }
void TreeNodeLine::Accept(RenderTreeVisitor* to) const { to->VisitLine(this); }
void TreeNodeRectangle::Accept(RenderTreeVisitor* to) const { to->VisitRectangle(this); }
void TreeNodePolygon::Accept(RenderTreeVisitor* to) const { to->VisitPolygon(this); }
void TreeNodePolyPolygon::Accept(RenderTreeVisitor* to) const { to->VisitPolyPolygon(this); }
void TreeNodeOutline::Accept(RenderTreeVisitor* to) const { to->VisitOutline(this); }
void TreeNodeCurve::Accept(RenderTreeVisitor* to) const { to->VisitCurve(this); }
void TreeNodeEllipse::Accept(RenderTreeVisitor* to) const { to->VisitEllipse(this); }
void TreeNodePolyCurve::Accept(RenderTreeVisitor* to) const { to->VisitPolyCurve(this); }
void TreeNodePolyPolyCurve::Accept(RenderTreeVisitor* to) const { to->VisitPolyPolyCurve(this); }
// By default, text arrives at VisitDrawNode and not as shapes; a visitor that wants its curves
// calls VisitTextAsVector.
void TreeNodeText::Accept(RenderTreeVisitor* to) const { to->VisitText(this); }
void TreeNodeBitmap::Accept(RenderTreeVisitor* to) const { to->VisitBitmap(this); }
void TreeNodeTiledFrame::Accept(RenderTreeVisitor* to) const { to->VisitTiledFrame(this); }

} // namespace TovixGDI
