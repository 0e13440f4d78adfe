// How items look. The same code tells the host which rectangles to paint again.
#include "platform/geometry/MeshPatch.h"
#include "src/fills/FillSolid.h"
#include "src/lines/LineStyleDashed.h"
#include "src/meshtool/GDIMeshTool.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

namespace TovixGDI {
namespace {

// A COLORREF has red in its lowest byte, so 0x404080 is red 128, green 64 and blue 64.
constexpr COLORREF lineColour = 0x404080, black = 0, white = 0xFFFFFF, grey = 0x808080;

// One shape, to be drawn or invalidated. The outlines of lines are rounded to whole units, which leaves
// nothing of a pen one unit wide; so where units are coarse, it works in finer ones while it lives.
class Shape {
public:
    // The width is one pixel in logical units, at least 1. If it is 1, toFine is 16 and the pen is
    // 16 fine units wide; if it is 20, the scale stays 1 and the pen is 20.
    Shape(const CGDIMeshTool& owner, CRenderContext* given, bool onlyInvalidate)
        : tool(owner), context(given), invalidate(onlyInvalidate),
          width(given ? std::max(ToInt(given->OneLogicalPixel()), 1) : 1), toFine(width < 16 ? 16 : 1) {
        if (context) {
            // Read before the finer transform is installed, so that it leads from pixels to
            // logical units and not to fine ones.
            toLogical = context->GetViewTransform().GetInverse();
            // From here the context takes fine units, until the Shape is destroyed. Whatever is
            // drawn must therefore go through Place while the Shape lives.
            finer.emplace(context, toFine.GetInverse());
        }
    }

    // All of these answer in its own units; points on the centres of pixels.

    double GetWidth() const { return width * toFine.GetX(); } // of every pen

    CPoint Place(CPoint logical) const {
        // Scaled first, because the context to which the point is aligned already works in fine
        // units.
        CPoint point = toFine.ApplyTo(logical);
        if (context)
            context->DeviceAlign(point);
        return point;
    }

    CRect Place(const CRect& logical) const {
        CRect rect(Place(logical.TopLeft()), Place(logical.BottomRight()));
        // The corners may come in any order, and a view that flips an axis can swap them too.
        rect.NormalizeRect();
        return rect;
    }

    CRect Around(CPoint logical, int pixels) const {
        // Sizes given in pixels look the same at any zoom. Where a pixel is 20 logical units, 3
        // pixels reach 60 units to each side.
        const CSize size = toLogical.ApplyTo(CSize(pixels, pixels));
        return Place(CRect(logical - size, logical + size));
    }

    // draw(context), with a solid pen, and a solid brush or none
    template <class Drawing>
    void Show(const CRect& bounds, COLORREF pen, std::optional<COLORREF> brush, Drawing draw) const {
        // Invalidating wins over drawing, even when there is a context, which then serves only for
        // measuring and aligning.
        if (invalidate) {
            CRect logical = toFine.GetInverse().ApplyToMaxRect(bounds);
            // Half of the pen falls outside the bounds. The width is in logical units, so it is
            // added only after leaving the fine ones.
            logical.InflateRect(width, width);
            // When drawing, DrawItem puts the tool's transform on the context; a rectangle to
            // invalidate has to be taken through it here.
            tool.InvalidateRect(tool.GetTransform().ApplyTo(logical, false));
        } else if (context) {
            // Both sessions last until the end of this block, so draw runs with their pen and
            // brush. Without a colour the null brush leaves the inside unpainted.
            const CPenSession   penSession(context, pen, GetWidth());
            const CBrushSession brushSession(context, brush ? CGDIBrush(*brush) : *CGDIBrush::GetNull());
            draw(*context);
        }
    }

    void ShowDisc(CPoint logical, int pixels, COLORREF pen, std::optional<COLORREF> brush) const {
        const CRect rect = Around(logical, pixels);
        Show(rect, pen, brush, [&](CRenderContext& on) { on.Ellipse(rect, 0, 36000); });
    }

private:
    const CGDIMeshTool&              tool;
    CRenderContext*                  context;
    bool                             invalidate;
    int                              width; // logical
    // Has to stay declared after width: members are initialised in the order of declaration, and
    // its initialiser reads width.
    T2DLtScale                       toFine;
    T2DLtGeneral                     toLogical; // from pixels
    std::optional<CTransformSession> finer;
};

} // namespace

std::unique_ptr<CGDIMeshTool_ItemGroup> CGDIMeshTool::GetAllItems() {
    auto all = std::make_unique<CGDIMeshTool_ItemGroup>(*this);
    // A group draws its members in order, so curves come first and lie beneath the nodes, with the
    // target and the quad last. Forward directions alone list each curve once.
    for (T2DMesh_Node* junction : GetNet().GetJunctions())
        for (const Mesh_Direction direction : forwardMeshDirections)
            all->Add(CGDIMeshTool_ItemCurve::Make(*this, junction, direction));
    for (T2DMesh_Node* node : GetNet().GetNodes()) {
        // Hidden control nodes and tangents are added as well; they test IsShown when drawn.
        // Junctions have no tangent of their own, and AddTangent ignores the null.
        all->AddNode(node);
        all->AddTangent(node->IsJunction() ? nullptr : node);
    }
    if (!GetSingleClickAddNode())
        all->Add(target.get());
    if (transformMode)
        all->Add(std::make_unique<CGDIMeshTool_ItemQuad>(*this, quad));
    return all;
}

void CGDIMeshTool::DrawAllItems(CRenderContext* context, bool invalidate) {
    DrawItem(context, invalidate, GetAllItems().get(), Style::Normal);
    // The selection box is no part of the net, so GetAllItems does not have it.
    if (dragStarted && dragged && dragged->GetType() == GDIMeshTool_ItemType::Box)
        DrawItem(context, invalidate, dragged.get(), Style::Normal);
    // The copied pointer keeps the item alive through both passes. The highlight comes second, so
    // that it ends up on top.
    if (const std::shared_ptr<Item> item = hit) {
        DrawItem(context, invalidate, item.get(), Style::Normal);
        DrawItem(context, invalidate, item.get(), Style::Highlighted);
    }
}

void CGDIMeshTool::PreOrPostOp(CRenderContext* context, bool invalidate, const Item* item,
                               const Item* affected, Operation operation) {
    if (!ShouldDrawToolXORFeedback())
        return;
    // A caller that already knows the affected items passes them and saves working them out.
    // Otherwise the temporary group lives until DrawItem returns.
    if (item)
        DrawItem(context, invalidate, affected ? affected : item->GetOperationItems(operation).get(),
                 Style::Normal);
    // The reverse order of DrawAllItems: here the normal look is drawn last.
    if (const std::shared_ptr<Item> under = hit) {
        DrawItem(context, invalidate, under.get(), Style::Highlighted);
        DrawItem(context, invalidate, under.get(), Style::Normal);
    }
}

void CGDIMeshTool::DrawItem(CRenderContext* context, bool invalidate, const Item* item, Style style) const {
    if (!item || (!context && !invalidate) || !IsControlsVisible())
        return;
    // Invalidating needs a context as well, since Shape takes the size of a pixel and the
    // alignment from it.
    if (!context)
        context = const_cast<CGDIMeshTool*>(this)->GetRenderContext();
    std::optional<CTransformSession> transformed;
    if (context)
        transformed.emplace(context, GetTransform());
    item->Draw(context, invalidate, style);
}

void CGDIMeshTool::OnDrawItem(CRenderContext* context, bool invalidate, const Item* item, Style style) const {
    // Kind is deduced from the parameter of the handler, so adding a handler takes one more pass
    // line. An item that matches none, such as a patch point, draws nothing.
    const auto pass =
        [&]<class Kind>(void (CGDIMeshTool::*draw)(CRenderContext*, bool, const Kind*, Style) const) {
        if (const auto* kind = dynamic_cast<const Kind*>(item))
            (this->*draw)(context, invalidate, kind, style);
    };
    pass(&CGDIMeshTool::OnDrawBox);
    pass(&CGDIMeshTool::OnDrawNode);
    pass(&CGDIMeshTool::OnDrawCurve);
    pass(&CGDIMeshTool::OnDrawCurvePt);
    pass(&CGDIMeshTool::OnDrawTangent);
    pass(&CGDIMeshTool::OnDrawTarget);
    // Members go back through Draw and arrive here again one by one, each to be matched with its
    // own handler.
    if (const auto* group = dynamic_cast<const CGDIMeshTool_ItemGroup*>(item))
        for (const Item::Owned& member : group->GetMembers())
            member->Draw(context, invalidate, style);
}

void CGDIMeshTool::OnDrawBox(CRenderContext* context, bool invalidate, const CGDIMeshTool_ItemBox* item,
                             Style) const {
    const Shape shape(*this, context, invalidate);
    const CRect rect = shape.Place(item->GetRect());
    shape.Show(rect, lineColour, {}, [&](CRenderContext& on) { on.Rectangle(rect); });
}

void CGDIMeshTool::OnDrawNode(CRenderContext* context, bool invalidate, const CGDIMeshTool_ItemNode* item,
                              Style style) const {
    const T2DMesh_Node& node = *item->GetNode();
    // An empty mesh rectangle gives positions nothing to be mapped onto. Junctions get a radius of
    // 3 pixels, control nodes 2, and a highlight changes only the fill, so its area is the same in
    // both styles.
    if (const CRect rect = GetMeshRect(); !rect.IsRectEmpty() && item->IsShown())
        Shape(*this, context, invalidate)
            .ShowDisc(node.GetMappedPoint(rect), node.IsJunction() ? 3 : 2, black,
                      style == Style::Highlighted ? grey : white);
}

void CGDIMeshTool::OnDrawCurve(CRenderContext* context, bool invalidate, const CGDIMeshTool_ItemCurve* item,
                               Style) const {
    const CRect   rect = GetMeshRect();
    T2DMesh_Curve inNet;
    // Set fails where no curve leaves the node in that direction.
    if (rect.IsRectEmpty() || !inNet.Set(item->GetNode(), item->GetDirection()))
        return;
    const Shape shape(*this, context, invalidate);
    // The four points of the cubic are mapped to the mesh rectangle first and aligned to pixels
    // after that, so the ends meet the discs of the nodes, which are placed the same way.
    const auto  at = [&](int i) { return shape.Place(inNet.points[i].GetMappedPoint(rect)); };
    T2DCurve    curve;
    curve.StartCurve(at(0));
    curve.AddCubic(at(1), at(2), at(3));
    shape.Show(curve.GetBBox(), lineColour, {}, [&](CRenderContext& on) { on.Curve(curve); });
}

void CGDIMeshTool::OnDrawCurvePt(CRenderContext* context, bool invalidate,
                                 const CGDIMeshTool_ItemCurvePt* item, Style style) const {
    const CRect rect = GetMeshRect();
    // A point on a curve shows only while highlighted, so the normal pass over the hit item adds
    // nothing for it.
    if (rect.IsRectEmpty() || style != Style::Highlighted)
        return;
    const Shape  shape(*this, context, invalidate);
    const CRect  cross  = shape.Around(item->GetMappedPoint(rect), 3);
    const CPoint middle = cross.CenterPoint();
    shape.Show(cross, grey, {}, [&](CRenderContext& on) {
        on.LineTo(cross.left, middle.y, cross.right, middle.y);
        on.LineTo(middle.x, cross.top, middle.x, cross.bottom);
    });
}

void CGDIMeshTool::OnDrawTangent(CRenderContext* context, bool invalidate,
                                 const CGDIMeshTool_ItemTangent* item, Style) const {
    const CRect rect = GetMeshRect();
    if (rect.IsRectEmpty() || !item->IsShown())
        return;
    const Shape  shape(*this, context, invalidate);
    const CPoint from = shape.Place(item->GetJunction()->GetMappedPoint(rect));
    const CPoint to   = shape.Place(item->GetNode()->GetMappedPoint(rect));
    // Solid white goes down first and black dashes over it, so the line stands out from light and
    // dark fills alike.
    shape.Show({from, to}, white, {}, [&](CRenderContext& on) {
        on.LineTo(from, to);
        const CFillSolid       ink(black);
        const CLineStyleDashed dashes(shape.GetWidth(), 200, 200);
        const CPenSession      dashed(&on, &ink, &dashes);
        on.LineTo(from, to);
    });
}

void CGDIMeshTool::OnDrawTarget(CRenderContext* context, bool invalidate, const CGDIMeshTool_ItemTarget* item,
                                Style) const {
    // There is no brush, so the fill stays visible inside the ring, and at 7 pixels it clears the
    // disc of a junction, which has 3.
    if (const CRect rect = GetMeshRect(); !rect.IsRectEmpty())
        Shape(*this, context, invalidate).ShowDisc(item->GetPointItem().GetMappedPoint(rect), 7, white, {});
}

} // namespace TovixGDI
