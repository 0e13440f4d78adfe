// The boxes of nodes. One that is too small loses ink: a stripe skips the node, and a raster cuts it off.
#include "platform/fonts/ShapeText.h"
#include "platform/geometry/Scratch.h"
#include "platform/raster/Plane.h"
#include "src/lines/BBoxLineVisitor.h"
#include "src/lines/Chain.h"
#include "src/rendertree/RenderTree.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/text/TextLayout.h"

#include <algorithm>
#include <limits>

namespace TovixGDI {
namespace {

CRect Inflated(CRect rect, int by) {
    rect.InflateRect(by, by);
    return rect;
}

// Around what it is given, mapped
class MappedBox {
public:
    // Shared by the exact boxes of shapes, text and pictures and by those of clip areas: points
    // come in the node's units and are mapped one at a time, so the box fits a turned shape more
    // closely than its mapped bounding box would.
    explicit MappedBox(const T2DLtGeneral& transform) : transform(transform) {}

    void Add(CPoint point) {
        const T2DDblPoint at = transform.ApplyTo(T2DDblPoint(point));
        // Mapped in floating point; rounding waits for Get, so it happens once for the whole
        // shape. The first point founds the box, which keeps the origin out of it.
        if (!box)
            box.emplace(at.x, at.x, at.y, at.y);
        *box |= at;
    }
    void Add(std::span<const CPoint> points) {
        for (const CPoint point : points)
            Add(point);
    }
    void Add(const CRect& rect) {
        // The zero rectangle stands for nothing. A flat one such as (0, 5, 10, 5) still counts,
        // which a test for an empty area would drop.
        if (rect != CRect())
            Add(T2DArrayPoint(rect, false));
    }

    // Shapes are drawn finer than the accuracy, and their boxes must hold what is drawn.
    int GetTolerance(double accuracy) const { return GetFlatteningTolerance(transform, accuracy / 4); }

    // With no point added this is the zero rectangle, which WithPaintedLine and AdjustExactBBox
    // leave as it is.
    CRect Get() const { return box ? box->RoundOut() : CRect(); }

private:
    // Held by value: callers pass the sum of two transforms, a temporary that a reference would
    // outlive.
    T2DLtGeneral              transform;
    std::optional<T2DDblRect> box;
};

// A line is made in the node's own units and then mapped: a transform may stretch its width unevenly.
class MappedLineVisitor : public CBBoxLineVisitor {
public:
    explicit MappedLineVisitor(MappedBox& box) : box(box) {}

    void AddInnerPoint(const CPoint& point) override { box.Add(point); }
    void AddOuterPoint(const CPoint& point) override { box.Add(point); }
    // The box of the placed object is taken in the node's units and its corners are mapped after
    // that, so under a turn the result may be larger than the ink.
    void VisitObject(const T2DLtGeneral& placement, const CChain& chain, int index) override {
        box.Add(chain.GetVisibleBox(placement, index));
    }
    void VisitOutline(const T2DOutline& outline) override {
        for (const T2DOutline::Item& item : outline.items)
            box.Add(item.polygons.points);
    }

private:
    MappedBox& box;
};

// A node's Describe hands its parts to Add, which maps the filled area and the generated lines
// into one box. Text and pictures also add to that box directly. Brush and pen are held by
// reference and must outlive this object.
class ExactBox final : public TreeNodeGraphic::Geometry {
public:
    ExactBox(const TreeNode& node, const T2DLtGeneral& fromPage, double accuracy, const CGDIBrush& brush,
             const CGDIPen& pen)
        : box(node.GetTransform() + fromPage), tolerance(box.GetTolerance(accuracy)), brush(brush), pen(pen) {
    }

    void Add(std::span<const CPoint> points, std::span<const int> counts, bool closed) override {
        // A shape with no brush counts through its lines alone; with no line either, its box stays
        // empty.
        if (!brush.IsNone())
            box.Add(points);
        for (const int count : counts) {
            // Counts that ask for more points than are left end the walk: with 7 points and counts
            // of 4 and 5, the second part finds 3 and is skipped. The cast makes a negative count
            // huge, so it ends here too.
            if (size_t(count) > points.size())
                return;
            if (brush.HasEdge())
                AddLine(*brush.GetEdge(), points.first(count), closed);
            if (!pen.IsNone())
                AddLine(*pen.GetLineStyle(), points.first(count), closed);
            points = points.subspan(count);
        }
    }

    void Add(const T2DPolyCurve& shape) override {
        Scratch<T2DPolyPolygon> polygons;
        // The tolerance is in the units of the curve, not of the answer, since flattening comes
        // before mapping.
        shape.ExpandAdaptive(polygons.Get(), tolerance);
        Add(polygons->points, polygons->counts, shape.IsClosed());
    }

    // Must stay declared ahead of the tolerance, whose initializer asks it: members are
    // initialized in the order of their declaration.
    MappedBox box;

private:
    // Brush strokes and the thin parts of double lines are not told point by point.
    void AddLine(const CLineStyle& style, std::span<const CPoint> path, bool closed) {
        // A brush stroke takes this branch alone, a plain line the next alone, and a double line
        // both. The box is widened by the tolerance because the path may be a curve flattened to
        // within that distance.
        if (style.IsStroke() || !style.IsMultiStyleNone())
            box.Add(Inflated(style.GetBBox(path.data(), int(path.size()), closed), tolerance));
        if (!style.IsStroke()) {
            MappedLineVisitor visitor(box);
            style.Generate(path.data(), int(path.size()), closed, &visitor, tolerance);
        }
    }

    int              tolerance;
    const CGDIBrush& brush;
    const CGDIPen&   pen;
};

CRect WithLines(CRect rect, bool closed, const CGDIBrush& brush, const CGDIPen& pen) {
    // The rectangle of a picture may come with inverted sides, to mirror it.
    rect.NormalizeRect();
    if (pen.IsNone() && !brush.HasEdge())
        return rect;
    TCRect box = rect;
    if (!pen.IsNone())
        box |= pen.GetLineStyle()->GetApproxBBox(rect, closed);
    if (brush.HasEdge())
        box |= brush.GetEdge()->GetApproxBBox(rect, closed);
    return box;
}

// Takes the line styles' own estimates instead of generating lines, and maps nothing: the result
// is in the node's units.
class ApproxBox final : public TreeNodeGraphic::Geometry {
public:
    explicit ApproxBox(const TreeNodeGraphic& node) : node(node) {}

    void Add(std::span<const CPoint> points, std::span<const int>, bool closed) override {
        if (points.empty())
            return;
        // Starts at the first point, not at zero. Points (3, 9) and (8, 2) give (3, 9, 3, 9) and
        // then (3, 2, 8, 9). The counts are not needed, for one box goes around all the polygons.
        CRect rect(points[0], points[0]);
        for (const CPoint point : points)
            rect = {std::min(rect.left, point.x), std::min(rect.top, point.y), std::max(rect.right, point.x),
                    std::max(rect.bottom, point.y)};
        Add(rect, closed);
    }
    void Add(const T2DPolyCurve& shape) override { Add(shape.GetApproxBBox(), shape.IsClosed()); }

    TCRect box;

private:
    void Add(const CRect& rect, bool closed) {
        const CRect part = WithLines(rect, closed, *node.GetBrush(), *node.GetPen());
        // The zero box means that no part has come yet, so the first one replaces it.
        if (box.Get() == CRect())
            box = part;
        else
            box |= part;
    }

    const TreeNodeGraphic& node;
};

CRect AdjustedExactly(const TreeNode& node, CRect box, const T2DLtGeneral& fromPage, double accuracy,
                      int lineReach) {
    // Without a parent there is nothing to bend or cut, and the box returns as it came.
    if (node.GetParent())
        node.GetParent()->AdjustExactBBox(&box, fromPage, accuracy, lineReach, &node);
    return box;
}

// All distortions come first: the clips have been bent by theirs. boxOf(distortion, rectangle, transform)
// bends a box. A picture that keeps its form is cut to the bent shape.
template <class Function>
void Bend(const TreeNodeGroup* group, CRect& rect, const T2DLtGeneral& fromPage, int lineReach,
          const TreeNode* leaf, Function boxOf) {
    // Null for a picture, or where the caller names no leaf. The test of the reach below precedes
    // the look at the style: without a pen GetLineReach gives 0, and the style is not asked.
    const TreeNodeGraphic* const graphic = leaf ? leaf->AsGraphic() : nullptr;

    // A line that is not bent is drawn last, along the path that the outermost distortion leaves.
    bool keepsWidth = graphic && lineReach > 0 && IsPaintedIntoBitmap(*graphic->GetPen()->GetLineStyle());
    // From the inside out, since each distortion bends what the inner ones have left. One that is
    // null changes nothing.
    for (; group; group = group->GetParent()) {
        const TreeNodeDistortion* const     node       = group->AsDistortion();
        const RenderTargetDistortion* const distortion = node ? node->GetDistortion() : nullptr;
        if (!distortion)
            continue;
        // Once set, this holds for the distortions further out too. The box already has room for
        // the line, but a bend may squeeze that room while the line keeps its width, so the reach
        // is added again after each bend.
        keepsWidth |= !distortion->IsDistortLineStyles();
        rect =
            Inflated(boxOf(*distortion, rect, node->GetTransform() + fromPage), keepsWidth ? lineReach : 0);
    }
}

// Around what the clips of a group and of those around it let through. Nothing: there are none.
template <class Function>
std::optional<CRect> GetClipBox(const TreeNodeGroup* group, Function boxOf) {
    // Across, areas 0 to 10 and 5 to 20 leave 5 to 10; device rectangles 0 to 4 and 8 to 12 give 0
    // to 12, gap included. Both together let through 5 to 10.
    std::optional<CRect> areas, rects;
    for (; group; group = group->GetParent()) {
        if (const TreeNodeClip* const clip = group->AsClip()) {
            const CRect box = boxOf(*clip);
            if (clip->IsArea())
                areas = Intersection(areas.value_or(box), box);
            else if (rects)
                rects->UnionRect(*rects, box);
            else
                rects = box;
        }
    }
    // No value means no clips at all; an empty box means that the clips let nothing through.
    // Callers must keep the two apart.
    if (areas && rects)
        return Intersection(*areas, *rects);
    return areas ? areas : rects;
}

} // namespace

int GetFlatteningTolerance(const T2DLtGeneral& transform, double accuracy) {
    // The inverse brings the accuracy back to the units of the curve. Where one unit becomes 4, an
    // accuracy of 10 is 2.5 units, rounded to 3. An accuracy of 0 gives 1.
    return RoundHalfUp(std::max(1.0, transform.GetInverse().ApplyTo(accuracy)));
}

CRect TreeNode::TransformDeviceRect(const T2DLtGeneral& fromPage, const CRect& rect) const {
    // Mapping rounds outward, which could give an empty rectangle an area.
    if (rect.IsRectEmpty())
        return {};
    const RenderTree* const tree = GetTree();
    // For the recording's own pixels the rectangle is already the answer; going to the page and
    // back could widen it by rounding.
    if (tree && tree->GetViewTransform() == fromPage)
        return rect;
    // From pixels to the page, then on to the answer: the left transform acts first. A node
    // outside a tree has its rectangle taken as lying on the page.
    return ((tree ? tree->GetInverseViewTransform() : identity) + fromPage).ApplyToMaxRect(rect);
}

// ---- Groups

CRect TreeNodeGroup::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    CRect box;
    for (const TreeNode* child = GetFirstChild(); child; child = child->GetNext())
        box.UnionRect(box, child->GetExactBBox(fromPage, accuracy));
    return box;
}

void TreeNodeGroup::AdjustDeviceBBox(CRect* rect, const T2DLtGeneral& view, int lineReach, int margin,
                                     const TreeNode* leaf) const {
    Bend(this, *rect, view, lineReach, leaf,
         [](const auto& distortion, const CRect& box, const auto& transform) {
        return distortion.GetApproxDestBBox(box, transform);
    });
    // After the bending, so that the margin is in pixels and no distortion stretches it.
    rect->InflateRect(margin, margin);
    // Overlap is tested against the bare clip. A box of 0 to 10 with margin 2 becomes -2 to 12; a
    // clip of 13 to 20 then empties it, though the clip with its margin, 11 to 22, would have left
    // a sliver.
    if (const auto clip = GetClipBox(this, [](const TreeNodeClip& node) { return node.GetDeviceClipRect(); }))
        *rect = BoxesOverlap(*rect, *clip) ? Intersection(*rect, Inflated(*clip, margin)) : CRect();
}

void TreeNodeGroup::AdjustExactBBox(CRect* rect, const T2DLtGeneral& fromPage, double accuracy, int lineReach,
                                    const TreeNode* leaf) const {
    // No ink: widening would make a box out of nothing.
    if (*rect == CRect())
        return;
    Bend(this, *rect, fromPage, lineReach, leaf,
         [&](const auto& distortion, const CRect& box, const auto& transform) {
        // The accuracy is rounded up to whole units, so even 0.3 widens the box by 1 at each
        // distortion.
        return Inflated(distortion.GetDestBBox(box, transform), ToInt(std::ceil(accuracy)));
    });
    *rect = ApproximateClip(*rect, fromPage, accuracy);
}

CRect TreeNodeGroup::ApproximateClip(const CRect& rect, const T2DLtGeneral& fromPage, double accuracy) const {
    // Each clip area has already been bent by the distortions around it, so these boxes lie in the
    // same space as a bent rectangle.
    const auto clip =
        GetClipBox(this, [&](const TreeNodeClip& node) { return node.GetClipRect(fromPage, accuracy); });
    return clip ? Intersection(rect, *clip) : rect;
}

CRect TreeNodeGroup::GetBentBox(const CRect& rect, const T2DLtGeneral& fromPage) const {
    CRect bent = rect;
    // Clip areas have no line, hence no reach: even distortions that leave line styles alone add
    // nothing here.
    Bend(this, bent, fromPage, 0, nullptr,
         [](const auto& distortion, const CRect& box, const auto& transform) {
        return distortion.GetApproxDestBBox(box, transform);
    });
    return bent;
}

CRect TreeNodeClip::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    // With accuracy 0, shapes such as polygons ignore the clips around them, so they are cut here.
    // Otherwise the leaves have been cut already and this changes little.
    return Intersection(TreeNodeGroup::GetExactBBox(fromPage, accuracy), GetClipRect(fromPage, accuracy));
}

// Rectangles further in add to this one, so the cutting is left to the leaves, which know them all.
CRect TreeNodeDeviceClipRect::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    // The smallest normal number in place of 0 makes those leaves apply their clips, while curves
    // are still flattened to a tolerance of 1.
    return TreeNodeGroup::GetExactBBox(fromPage, std::max(accuracy, std::numeric_limits<double>::min()));
}

CRect TreeNodeDeviceClipRect::GetClipRect(const T2DLtGeneral& fromPage, double) const {
    return TransformDeviceRect(fromPage, GetDeviceClipRect());
}

CRect TreeNodeClipAreaCurve::GetClipRect(const T2DLtGeneral& fromPage, double accuracy) const {
    MappedBox               box(GetTransform() + fromPage);
    Scratch<T2DPolyPolygon> polygons;
    curve->ExpandAdaptive(polygons.Get(), box.GetTolerance(accuracy));
    box.Add(polygons->points);
    // A clip is bent by the distortions outside it, not by those among its children, so the walk
    // starts at the parent.
    return GetParent() ? GetParent()->GetBentBox(box.Get(), fromPage) : box.Get();
}

CRect TreeNodeClipAreaPolygon::GetClipRect(const T2DLtGeneral& fromPage, double) const {
    MappedBox box(GetTransform() + fromPage);
    box.Add(polygon.points);
    return GetParent() ? GetParent()->GetBentBox(box.Get(), fromPage) : box.Get();
}

// ---- Shapes

CRect TreeNodeGraphic::CalcApproxBBox(CRect rect, bool closed) const {
    return WithLines(rect, closed, *GetBrush(), *GetPen());
}

CRect TreeNodeGraphic::GetApproxBBox() const {
    ApproxBox approx(*this);
    Describe(approx);
    return approx.box;
}

int TreeNodeGraphic::GetLineReach(const T2DLtGeneral& fromPage) const {
    if (GetPen()->IsNone())
        return 0;
    // An empty rectangle at the origin leaves only the margin of the line. A margin of 5 gives -5
    // to 5; enlarged threefold that is 30 across, and half of it, 15, is the reach. Shifts do not
    // matter, as only the size is used.
    const CRect reach = (GetTransform() + fromPage).ApplyToMaxRect(CalcApproxBBox({}, false));
    return std::max(reach.Width(), reach.Height()) / 2;
}

CRect TreeNodeGraphic::WithPaintedLine(const CRect& mapped, const T2DLtGeneral& fromPage) const {
    const bool grows = !GetPen()->IsNone() && mapped != CRect() &&
                       KeepsWidth(*GetPen()->GetLineStyle(), GetTransform() + fromPage);
    return grows ? Inflated(mapped, GetLineReach(fromPage)) : mapped;
}

CRect TreeNodeGraphic::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    ExactBox exact(*this, fromPage, accuracy, *GetBrush(), *GetPen());
    Describe(exact);
    const CRect box = WithPaintedLine(exact.box.Get(), fromPage);
    return accuracy == 0 ? box : AdjustedExactly(*this, box, fromPage, accuracy, GetLineReach(fromPage));
}

CRect TreeNodeEllipse::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    // Declared before the fine ellipse, which borrows it and so must be destroyed first.
    T2DLtGeneral toPage;
    const auto   fine = GetFine(fromPage, toPage);
    if (!fine)
        return TreeNodeGraphic::GetExactBBox(fromPage, accuracy);
    // The qualified call skips this override, which would look for a finer ellipse again. The fine
    // one has no parent, so distortions and clips are applied below, from this node's place in the
    // tree.
    const CRect box = fine->TreeNodeGraphic::GetExactBBox(fromPage, accuracy);
    return accuracy == 0 ? box : AdjustedExactly(*this, box, fromPage, accuracy, GetLineReach(fromPage));
}

// ---- Text

CRect TreeNodeText::WithBars(const CRect& rect) const {
    TCRect box = rect;
    for (const T2DArrayPoint& bar : GetTextBars(GetRun(), *font))
        box |= bar.GetBBox();
    return box;
}

// From the boxes that the font keeps of its glyphs: making their outlines takes several times as long.
CRect TreeNodeText::GetApproxBBox() const {
    const TovixFonts::FontSize size(*font);
    // In the units of the glyph boxes, before scaling: a bolden of 0.6 gives 1.2, rounded up to 2,
    // and each box grows by 3 with the extra unit.
    const int                  bold = ToInt(std::ceil(2 * size.bolden));
    T2DDblRect                 ink;
    // Glyphs are first laid along a level baseline. The negative height turns their upward axis
    // into the downward one of the page, and the slant shifts points sideways by their height.
    for (const auto& place :
         TovixFonts::ShapeText(size, ansi ? font->ThroughCodePage(text) : text, glyphs, widths))
        ink |= T2DLtGeneral(size.x, size.x * size.slant, place.x, 0, -size.y, place.y)
                   .ApplyToDRect(Inflated(size.face->Box(place.glyph), bold + 1));
    // Turned about the origin first, then moved: the other way round, the text would swing away
    // from its position.
    const T2DLtGeneral placed = T2DLtRotate(size.turn) + T2DLtTranslate(position.x, position.y);
    // The bars join after the placing, because their run already carries the position, and before
    // the lines, which go around them too.
    return CalcApproxBBox(WithBars(placed.ApplyToDRect(ink).RoundOut()), true);
}

CRect TreeNodeText::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    ExactBox exact(*this, fromPage, accuracy, *GetBrush(), *GetPen());
    exact.box.Add(WithBars(font->GetBBox(position, text, &glyphs, GetWidthsOrNull(), ansi)));
    // Glyph outlines are costly and are made only for a pen or a brush edge, whose lines reach
    // beyond the font's box.
    if (!GetPen()->IsNone() || GetBrush()->HasEdge())
        Describe(exact);
    return AdjustedExactly(*this, WithPaintedLine(exact.box.Get(), fromPage), fromPage, accuracy,
                           GetLineReach(fromPage));
}

// ---- Pictures

CRect TreeNodeBitmap::GetApproxBBox() const { return WithLines(rect, true, *brush, *CGDIPen::GetNull()); }

CRect TreeNodeBitmap::GetExactBBox(const T2DLtGeneral& fromPage, double accuracy) const {
    ExactBox            exact(*this, fromPage, accuracy, *brush, *CGDIPen::GetNull());
    const T2DArrayPoint ring(rect, true);
    // Added directly, because a picture shows even with the null brush, for which ExactBox would
    // skip the area. The call after it brings in the line of a brush edge.
    exact.box.Add(ring);
    exact.Add(ring, *SingleCount(ring), true);
    return AdjustedExactly(*this, exact.box.Get(), fromPage, accuracy, 0);
}

} // namespace TovixGDI
