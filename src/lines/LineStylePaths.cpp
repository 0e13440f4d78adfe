// What a line style does with paths of every form: offset, generate, measure

#include "platform/base/Verify.h"
#include "platform/geometry/Line.h"
#include "src/lines/BBoxLineVisitor.h"
#include "src/lines/LineEndFactory.h"
#include "src/lines/LineStyleHelper.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/ObjectsLineVisitor.h"
#include "src/lines/OutlineLineVisitor.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

// Stops at a count that the points do not hold.
template <class Action>
void ForEachSubPath(const T2DArrayPoint& points, const std::vector<int>& counts, Action action) {
    size_t first = 0;
    for (const int count : counts) {
        // first never passes points.size(), so the subtraction cannot wrap, and a negative count
        // turns into a huge size_t and fails too. With 10 points and counts of 4 and 8, the first
        // 4 points are handed on and the 8 is refused, since only 6 are left.
        if (!TC_VERIFY(size_t(count) <= points.size() - first))
            return;
        action(points.data() + first, count);
        first += count;
    }
}

// Measures the thin lines of a double line, whose miters and caps stand further out than its edges.
class ThinLinesVisitor final : public CObjectsLineVisitor {
public:
    void VisitPolygon(T2DArrayPoint&& polygon) override { box |= polygon.GetBBox(); }
    void VisitOutline(const T2DOutline&) override {}
    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}

    TCRect box;
};

} // namespace

// False with out left as it was: there is no offset, no points or a negative count. False with out
// empty: nothing of the path remains.
bool CLineStyle::ApplyOffset(const CPoint* points, int count, bool closed, T2DArrayPoint& out) const {
    if (std::abs(offset) <= epsilon || !points || count < 0)
        return false;

    T2DArrayDblPoint path, moved;
    path.assign(points, points + count);
    T2DLineExpander(join, miterLimit).GenerateOffsetPolyline(path, closed, offset, &moved);

    out.resize(moved.size());
    std::ranges::transform(moved, out.begin(), &T2DDblPoint::Round);

    // Where the path turns towards the line, pieces shorter than the offset leave loops. They lie inside the
    // wide line whose edge this is, as with double lines.
    CLineStyleSolid wide(2 * std::abs(offset));
    // Of a round corner, chords would seem to lie inside.
    wide.SetJoinStyle(join == Join_Rounded ? Join_Beveled : join, miterLimit);
    // Twice the offset as width puts an edge at the offset on both sides: an offset of -30 gives a
    // width of 60, generated at a resolution of 0.03.
    COutlineLineVisitor body;
    wide.Generate(points, count, closed, &body, std::abs(offset) / 1000);
    out.CleanInnerLoops(body.GetOutline().points);
    return !out.empty();
}

T2DArrayPoint CLineStyle::ApplyOffset(const T2DArrayPoint& points, bool closed) const {
    if (std::abs(offset) <= epsilon)
        return points;
    T2DArrayPoint moved;
    ApplyOffset(points.data(), int(points.size()), closed, moved);
    return moved;
}

T2DOutline CLineStyle::ApplyOffset(const T2DOutline& outline) const {
    if (std::abs(offset) <= epsilon)
        return outline;
    T2DOutline result;
    for (const T2DOutline::Item& item : outline.items)
        ForEachSubPath(item.polygons.points, item.polygons.counts, [&](const CPoint* points, int count) {
            // Each subpath is moved by itself and keeps the closed flag of its item; one that has
            // no points left is dropped.
            if (T2DArrayPoint moved; ApplyOffset(points, count, item.closed, moved))
                result.Add(moved, item.closed);
        });
    return result;
}

// Tells the visitor nothing, which is all that a kind without its own Generate does, such as
// CLineStyleNone.
void CLineStyle::Generate(const CPoint*, int, bool, CLineStyleVisitor*, double) const {}

void CLineStyle::Generate(const T2DArrayPoint& points, bool closed, CLineStyleVisitor* visitor,
                          double resolution) const {
    Generate(points.data(), int(points.size()), closed, visitor, resolution);
}

void CLineStyle::Generate(const T2DArrayPoint& points, const std::vector<int>& counts, bool closed,
                          CLineStyleVisitor* visitor, double resolution) const {
    const auto generate = [&](const CPoint* first, int count) {
        Generate(first, count, closed, visitor, resolution);
    };
    if (closed && visitor) {
        // Rims that belong together are generated from the turned and perhaps thinned copy in
        // shape, since limit and turn were worked out for that copy. AreOne must be asked before
        // limit is moved away. If it says no, as for a single rim without an offset, the caller's
        // points are used below.
        if (RimsOfShape shape(*this, points, counts, resolution, visitor); shape.AreOne()) {
            visitor->BeginRims(std::move(shape.limit), shape.turn);
            ForEachSubPath(shape.rims.points, shape.rims.counts, generate);
            visitor->EndRims();
            return;
        }
    }
    const bool several = visitor && counts.size() > 1;
    if (several)
        visitor->BeginPaths();
    ForEachSubPath(points, counts, generate);
    if (several)
        visitor->EndPaths();
}

TCRect CLineStyle::GetBBox(const CPoint* points, int count, bool closed) const {
    CBBoxLineVisitor visitor;
    Generate(points, count, closed, &visitor, 0);
    TCRect box = visitor.GetBBox();
    if (!IsMultiStyleNone()) {
        ThinLinesVisitor thinLines;
        Generate(points, count, closed, &thinLines, 0);
        box |= thinLines.box;
    }
    return box;
}

TCRect CLineStyle::GetBBox(const CRect& rect) const { return GetBBox(T2DArrayPoint(rect, true), true); }

TCRect CLineStyle::GetBBox(const T2DArrayPoint& points, bool closed) const {
    return GetBBox(points.data(), int(points.size()), closed);
}

TCRect CLineStyle::GetBBox(const CPoint* points, const int* counts, int subPaths, bool closed) const {
    TCRect box;
    // points moves on by the current count before i does. No total is known here, so the counts
    // must fit the points; the first negative one ends the loop.
    for (int i = 0; points && counts && i < subPaths && counts[i] >= 0; points += counts[i++])
        box |= GetBBox(points, counts[i], closed);
    return box;
}

TCRect CLineStyle::GetBBox(const T2DArrayPoint& points, const std::vector<int>& counts, bool closed) const {
    TCRect box;
    // Ends in the virtual overload for one path, so the box of a kind that overrides it, such as
    // CLineStyleNone, also holds for lists and outlines.
    ForEachSubPath(points, counts,
                   [&](const CPoint* first, int count) { box |= GetBBox(first, count, closed); });
    return box;
}

TCRect CLineStyle::GetBBox(const T2DCurve& curve) const {
    return GetBBox(curve.GetPoints(), curve.IsClosed());
}

TCRect CLineStyle::GetBBox(const T2DPolyCurve& polyCurve) const {
    TCRect box;
    for (const T2DCurve& curve : polyCurve.curves)
        box |= GetBBox(curve);
    return box;
}

TCRect CLineStyle::GetBBox(const T2DPolyPolyCurve& polyCurves) const {
    TCRect box;
    for (const auto& polyCurve : polyCurves.curves)
        if (polyCurve)
            box |= GetBBox(*polyCurve);
    return box;
}

TCRect CLineStyle::GetBBox(const T2DOutline& outline) const {
    TCRect box;
    for (const T2DOutline::Item& item : outline.items)
        box |= GetBBox(item.polygons.points, item.polygons.counts, item.closed);
    return box;
}

double CLineStyle::GetReach() const {
    const double wideSide = std::max(std::abs(innerWidthScalar), std::abs(outerWidthScalar));
    const bool   mitred   = join != Join_Beveled && (join != Join_Rounded || !IsMultiStyleNone());
    double       widths   = wideSide * (mitred ? std::max(std::abs(miterLimit), 1.0) : 1);
    if (IsMultiStyleNone()) {
        if (lineCap == Extended) // the corner of a slanting cap
            widths = std::max(widths, std::hypot(wideSide, 0.5));
        return widths * std::abs(width);
    }

    CLineStyle thinLine(width / 2); // at most; it straddles an edge
    thinLine.join    = join;
    thinLine.lineCap = lineCap;
    // The thin line is centred on the edge, so its reach comes on top of that of the edge.
    return std::max(widths * std::abs(width) + thinLine.GetReach(), wideSide * GetEffectiveWidth());
}

// Estimates from the box alone, without generating the line. noEnds suits closed paths, which get
// no line ends; GetOwnSide and GetRoomBeside pass it for the outer box of the area they allow.
TCRect CLineStyle::GetApproxBBox(const CRect& rect, bool noEnds) const {
    if (IsNone())
        return rect;

    double reach = GetReach();
    if (!noEnds) {
        for (const LineEnd::Type end : {startLineEnd, finishLineEnd}) {
            if (end == LineEnd::None)
                continue;
            const CMetaFileLineEnds& shape = *CLineEndFactory::Instance().GetMetaFileLineEnd(end);
            const CRect              box   = shape.GetBBox(*this);
            reach = std::max({reach, double(box.Width()), double(box.Height()), shape.GetRadius(*this)});
        }
    }
    // The offset moves the path itself, so it adds to the reach instead of competing with it. With
    // Join_Direct, corners can move further: an offset of 5 and a miter limit of 4 add 20.
    reach += std::abs(offset) * (join == Join_Direct ? std::max(miterLimit, 1.0) : 1);

    // Rounded up so that no fraction is cut off: a reach of 20.2 gives a margin of 21.
    const int margin = ToInt(std::ceil(reach));
    CRect     box    = rect;
    box.InflateRect(margin, margin);
    return box;
}

} // namespace TovixGDI
