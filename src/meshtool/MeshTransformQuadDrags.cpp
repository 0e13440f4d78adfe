// Drags of the quad. Every step starts from the quad as the drag found it, so nothing adds up.
#include "platform/gdi/Wnd.h"
#include "platform/geometry/Line.h"
#include "src/meshtool/MeshTransformQuad.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI {
namespace {

T2DDblSize  operator-(T2DDblPoint a, T2DDblPoint b) { return {a.x - b.x, a.y - b.y}; }
T2DDblPoint operator+(T2DDblPoint point, T2DDblSize by) { return {point.x + by.cx, point.y + by.cy}; }
T2DDblSize  operator*(T2DDblSize size, double factor) { return {size.cx * factor, size.cy * factor}; }
double      Cross(T2DDblSize a, T2DDblSize b) { return a.cx * b.cy - a.cy * b.cx; }

T2DStraightLine ParallelThrough(T2DDblPoint point, const T2DStraightLine& line) {
    return {point, point + (line.b - line.a)};
}

// Each answers the new corners; none where a line that it needs has no direction, or two do not meet.
struct Drag {
    using Result = std::optional<T2DDblQuad>;

    // Only a reference: the saved quad has to outlive the Drag and stay unchanged while the Drag
    // works on copies of it.
    const T2DDblQuad& start;
    T2DDblPoint       centre;
    T2DDblSize        offset;
    bool              constrain, reflect;

    // The methods index with edge + 1, corner - 1 or corner + 3 without reducing them, so they
    // rely on the quad's operator[] to wrap round in both directions.
    T2DStraightLine Edge(int edge) const { return {start[edge], start[edge + 1]}; }

    // How many times as far from an edge's parallel through the centre a point lies as the edge does
    double GetShare(T2DDblPoint point, int edge, double otherwise) const {
        // The edge's length cancels in the division. For an edge from (0, 0) to (10, 0) and a
        // centre of (5, 5), whole is -50. The point (3, -5) gives -100, a share of 2, and (10, 10)
        // gives 50, a share of -1.
        const T2DDblSize along = start[edge + 1] - start[edge];
        const double     whole = Cross(along, start[edge] - centre);
        // A centre within 1e-6 of the edge's line, or an edge without length, leaves no share to
        // work out, so the caller's value is used.
        return std::abs(whole) > 1e-6 * along.Length() ? Cross(along, point - centre) / whole : otherwise;
    }

    Result Move() const {
        T2DDblQuad quad = start;
        for (T2DDblPoint& corner : quad.corners)
            corner = corner + (constrain ? CMeshTransformQuad::ConstrainDragSize(offset) : offset);
        return quad;
    }

    Result Rotate(T2DDblPoint from) const {
        const T2DDblPoint to = from + offset;
        if (from == centre || to == centre)
            return {};
        // A constrained turn goes in steps of 15 degrees: 50 degrees is 3.33 notches, which rounds
        // to 3 and so to 45 degrees.
        constexpr double notch = std::numbers::pi / 12;
        double angle = T2DStraightLine(centre, from).GetAngle() - T2DStraightLine(centre, to).GetAngle();
        if (constrain)
            angle = RoundHalfUp(angle / notch) * notch;
        T2DDblQuad quad = start;
        for (T2DDblPoint& corner : quad.corners)
            corner = centre + T2DLtRotate::Radians(angle).ApplyTo(corner - centre);
        return quad;
    }

    Result DistortCorner(int corner) const {
        T2DDblQuad quad   = start;
        int        mirror = corner + 2;
        quad[corner]      = start[corner] + offset;
        if (constrain) {
            if (start[corner] == start[corner - 1] || start[corner] == start[corner + 1])
                return {};
            // The corner slides along the nearer of its two edges, a tie going to the edge before
            // it, and the mirror becomes the other end of that edge. With the corner at (0, 0),
            // the next at (10, 0), the previous at (0, 10) and an offset of (4, 1), the corner
            // goes to (4, 0) and a mirrored next corner to (6, 0).
            const bool before =
                Edge(corner - 1).Distance(quad[corner]) <= Edge(corner).Distance(quad[corner]);
            quad[corner] = Edge(corner - before).Foot(quad[corner]);
            mirror       = before ? corner - 1 : corner + 1;
        }
        if (reflect)
            quad[mirror] = start[mirror] + (start[corner] - quad[corner]);
        return quad;
    }

    Result SkewEdge(int edge) const {
        if (start[edge] == start[edge + 1])
            return {};
        // The part of the offset along the edge. Reflected corners take a share of it even when
        // the dragged edge moves freely; with the centre midway the share is -1, so they go as far
        // the other way.
        const T2DDblSize slide = Edge(edge).Foot(start[edge] + offset) - start[edge];
        T2DDblQuad       quad  = start;
        for (const int corner : {edge, edge + 1}) {
            quad[corner] = start[corner] + (constrain ? slide : offset);
            if (reflect)
                quad[corner + 2] = start[corner + 2] + slide * GetShare(start[corner + 2], edge, 0);
        }
        return quad;
    }

    Result ScaleCorner(int corner) const {
        const T2DDblPoint fixed = reflect ? centre : start[corner + 2];
        if (constrain && fixed == start[corner])
            return {};
        T2DDblPoint to = start[corner] + offset;
        // Staying on the line to the fixed point keeps the proportions. From (10, 5) about a
        // centre of (0, 0), an offset of (5, 5) aims at (15, 10), whose foot is (16, 8), so both
        // axes scale by 1.6.
        if (constrain)
            to = T2DStraightLine(start[corner], fixed).Foot(to);

        T2DDblQuad quad = start;
        if (reflect) {
            const T2DDblSize now = to - centre, before = start[corner] - centre;
            // A corner level with the centre on one axis says nothing about the scale there; 1
            // leaves that axis alone and avoids a division by zero.
            const T2DLtScale scale(before.cx ? now.cx / before.cx : 1, before.cy ? now.cy / before.cy : 1);
            for (T2DDblPoint& point : quad.corners)
                point = centre + scale.ApplyTo(point - centre);
            return quad;
        }
        quad[corner] = to;
        // The opposite corner and the lines of the two edges that meet there stay. The dragged
        // corner's edges keep their directions, so its neighbours lie where those cross these
        // lines.
        return Edge(corner + 1).Intersect(ParallelThrough(to, Edge(corner)), &quad[corner + 1]) &&
                       Edge(corner + 2).Intersect(ParallelThrough(to, Edge(corner + 3)), &quad[corner + 3])
                   ? Result(quad)
                   : Result();
    }

    Result ScaleEdge(int edge) const {
        T2DDblQuad quad  = start;
        const auto place = [&](int which, T2DDblPoint through) {
            const T2DStraightLine line = ParallelThrough(through, Edge(which));
            return line.Intersect(Edge(which - 1), &quad[which]) &&
                   line.Intersect(Edge(which + 1), &quad[which + 1]);
        };
        const T2DDblPoint to = start[edge] + offset;
        // The opposite edge goes as many times as far from the centre as the dragged one: from 50
        // to 75 away is a share of 1.5. If the centre lies on the dragged edge, a share of 1
        // leaves the opposite edge in place.
        return place(edge, to) && (!reflect || place(edge + 2, PointBetween(centre, start[edge + 2],
                                                                            GetShare(to, edge, 1))))
                   ? Result(quad)
                   : Result();
    }
};

} // namespace

T2DDblSize CMeshTransformQuad::ConstrainDragSize(const T2DDblSize& size) {
    const double     rising = (size.cx + size.cy) / 2, falling = (size.cx - size.cy) / 2;
    // The nearest points on the vertical, the horizontal and both diagonals. For (10, 5) the
    // squared miss of (7.5, 7.5) is 12.5 against 25 for (10, 0), so the diagonal wins. On a tie
    // the earlier entry does.
    const T2DDblSize feet[] = {{0, size.cy}, {size.cx, 0}, {rising, rising}, {falling, -falling}};
    return std::ranges::min(feet, {}, [&](T2DDblSize foot) {
        return T2DDblSize(size.cx - foot.cx, size.cy - foot.cy).SqrLength();
    });
}

void CMeshTransformQuad::OnLButtonDown(const T2DLtBase& toPixels, CPoint mouse) {
    OnDragStart(toPixels, mouse);
    OnDragChange(toPixels, mouse);
}

void CMeshTransformQuad::OnMouseMove(const T2DLtBase& toPixels, CPoint mouse) {
    dragging ? OnDragChange(toPixels, mouse) : UpdateStateForMouseOver(toPixels, mouse);
}

void CMeshTransformQuad::OnLButtonUp(const T2DLtBase& toPixels, CPoint mouse) {
    // The button may come up at a point that no mouse move reported, so the last step is taken
    // before the drag ends.
    OnDragChange(toPixels, mouse);
    OnDragEnd();
}

void CMeshTransformQuad::OnDragStart(const T2DLtBase&, CPoint mouse) {
    if (IsInvalid())
        return;
    // dragState stays for the whole drag, so that a change of keys can choose another transform
    // from the same start.
    dragState     = state;
    dragTransform = GetTransform(dragState);
    dragging      = true;
    saved         = shape;
    dragStart = dragEnd = mouse;
}

void CMeshTransformQuad::OnDragChange(const T2DLtBase& toPixels, CPoint mouse) {
    if (IsInvalid() || !dragging)
        return;
    dragEnd                   = mouse;
    const T2DLtGeneral back   = toPixels.GetInverse();
    const T2DDblPoint  from   = back.ApplyTo(T2DDblPoint(dragStart));
    const Transform    chosen = GetOperation(dragTransform);
    const Drag         drag{saved.corners, saved.centre, back.ApplyTo(T2DDblPoint(mouse)) - from,
                    IsConstrain(dragTransform), IsReflect(dragTransform)};
    if (chosen == MoveCentre)
        return DragCentre(toPixels, drag.offset);

    Drag::Result corners;
    bool         aboutCentre = drag.reflect;
    if (chosen == Move || chosen == DistortCorner) {
        corners     = chosen == Move ? drag.Move() : drag.DistortCorner(GetCornerFromHandle(handle));
        aboutCentre = false;
    } else if (chosen == Rotate) {
        corners     = drag.Rotate(from);
        aboutCentre = true;
        handle      = FindSector(toPixels, mouse);
    } else if (chosen == SkewEdge) {
        corners = drag.SkewEdge(GetEdgeFromHandle(handle));
        // A centre on the line of the dragged edge does not stay put in a reflected skew, so it is
        // left to UpdateCentre.
        aboutCentre &= drag.Edge(GetEdgeFromHandle(handle)).Distance(saved.centre) > 1e-6;
    } else if (chosen == ScaleCorner) {
        corners = drag.ScaleCorner(GetCornerFromHandle(handle));
    } else if (chosen == ScaleEdge) {
        corners = drag.ScaleEdge(GetEdgeFromHandle(handle));
    }
    if (!corners)
        return;

    // A quad that became invalid could neither be dragged back nor cancelled.
    const Shape before = shape;
    // Going back to the shape before this step, not to the saved one, holds the quad at its last
    // valid place while the mouse is somewhere impossible.
    shape.corners      = *corners;
    if (!aboutCentre)
        UpdateCentre();
    if (IsInvalid())
        shape = before;
}

void CMeshTransformQuad::DragCentre(const T2DLtBase& toPixels, T2DDblSize offset) {
    const bool  constrain = IsConstrain(dragTransform);
    const Shape before    = shape;
    // The centre sits at the mid point only while FindHandle looks, so that the search does not
    // meet it where the last step left it. A constrained drag attaches to no handle, which could
    // pull it off its direction.
    shape.centre          = GetMidPoint();
    shape.centreOn        = constrain ? NoHandle : FindHandle(toPixels, dragEnd);
    shape.centre          = saved.centre + (constrain ? ConstrainDragSize(offset) : offset);
    UpdateCentre();
    if (IsInvalid())
        shape = before;
}

void CMeshTransformQuad::OnDragCancel() {
    if (!IsInvalid() && std::exchange(dragging, false))
        shape = saved;
}

int CMeshTransformQuad::OnKeyStateChange(const T2DLtBase& toPixels, UINT key, UINT, UINT) {
    if (key != VK_SHIFT && key != VK_CONTROL && key != VK_MENU)
        return 0;
    if (const Transform chosen = GetTransform(dragState); dragging && chosen != dragTransform) {
        dragTransform = chosen;
        // The new transform may set the centre differently or yield no corners at all, so what the
        // old one did has to go first. The step is then repeated at the last mouse position, as no
        // move need follow a key.
        shape         = saved;
        OnDragChange(toPixels, dragEnd);
    }
    return 1;
}

bool CMeshTransformQuad::IsDragAltered() const {
    const Transform operation = GetOperation(dragTransform);
    // Compared with the start, so a quad that was dragged away and back counts as unaltered.
    return operation != NoTransform && operation != MoveCentre && shape.corners != saved.corners;
}

// ---- What the drag amounts to

void CMeshTransformQuad::GetTransformMatrix(T2DMatrix3x3& matrix) const {
    if (!matrix.Infer(shape.corners, saved.corners))
        matrix.SetIdentity();
}

void CMeshTransformQuad::GetPlanarTransform(T2DLtPlanar& planar) const {
    T2DMatrix3x3 matrix;
    GetTransformMatrix(matrix);
    planar = T2DLtPlanar(matrix);
}

void CMeshTransformQuad::GetPlanarTransform(T2DLtPlanar& planar, const T2DDblQuad& from) const {
    T2DMatrix3x3 matrix;
    if (shape.corners.IsConvex())
        matrix.Infer(shape.corners, from);
    planar = T2DLtPlanar(matrix);
}

void CMeshTransformQuad::TransformPoint(CPoint& point) const {
    T2DLtPlanar planar;
    GetPlanarTransform(planar);
    point = planar.ApplyTo(point);
}

} // namespace TovixGDI
