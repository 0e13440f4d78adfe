/*
 * Turns a path into calls on a stroke visitor: a cap, cross-sections and joins along the way, and
 * the other cap. The constructor of CStrokeHelper transforms the points and drops those that fall
 * together, but measures the length in the path's own units, and on that scale vertices, texture
 * boundaries and pressure bends are compared. Generate sets up the visitor first, because
 * StrokeMiddle reads the pressure curve and the width at each place back from it.
 * CStrokeHelperSprayed does no walking and hands over the points as they are, together with the
 * transform.
 */
#include "src/strokes/StrokeHelper.h"

#include "platform/base/Verify.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeVisitorSprayed.h"
#include "src/strokes/TextureRun.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

constexpr double epsilon = CLineStyle::epsilon;

// The direction in which a path arrives at a corner. A curve comes as short pieces, more of them the larger
// the output, and goes on to turn as it did between the last two.
T2DVector GetDirectionAtEnd(T2DDblPoint before, T2DDblPoint from, T2DDblPoint corner) {
    constexpr double mostWithinACurve = 0.3; // radians
    const T2DVector  earlier(before, from), last(from, corner);
    const double     turn =
        std::atan2(earlier.x * last.y - earlier.y * last.x, earlier.x * last.x + earlier.y * last.y);
    if (std::abs(turn) > mostWithinACurve)
        return last;
    // A piece of an even curve has the direction that the curve has halfway along it, so the path
    // still turns over the last half piece. Pieces of 10 and 30 with a turn of 0.2 between them
    // give 0.2 * 30 / 40 = 0.15 more. If `before` and `from` are one point, the turn is 0 and the
    // last piece counts as it is.
    const double more = turn * last.Mod() / (earlier.Mod() + last.Mod());
    return {last.AntiClockwiseAngle() + more, last.Mod()};
}

} // namespace

// destWidth is worked out from sourceWidth, so sourceWidth must stay declared before it.
CStrokeHelper::CStrokeHelper(const CLineStyleStroke& line, const T2DLtGeneral& transform,
                             const CPoint* points, int count, bool isClosed, const CPressureProfile* pressure)
    : style(line), profile(pressure), sourceWidth(line.GetEffectiveWidth() / 2),
      destWidth(transform.ApplyTo(sourceWidth)) {
    for (int i = 0; points && i < count; ++i) {
        // Counted for a dropped point too, so that t of the vertices after it includes the whole
        // way.
        if (i > 0)
            length += T2DDblPoint(points[i - 1]).Distance(points[i]);
        const auto [x, y] = transform.ApplyTo(T2DDblPoint(points[i]));
        if (vertices.empty() || std::abs(x - vertices.back().x) > epsilon ||
            std::abs(y - vertices.back().y) > epsilon)
            vertices.push_back({x, y, length});
    }
    // The caller's word is not enough: the points must come back to the first one themselves, as
    // no closing segment is added here.
    closed = isClosed && vertices.size() > 2 &&
             vertices.front().GetPoint().Distance(vertices.back().GetPoint()) <= epsilon;
}

void CStrokeHelper::Generate(CStrokeVisitor& visitor, double resolution) const {
    if (!TC_VERIFY(vertices.size() >= 2))
        return;
    visitor.SetDestWidth(destWidth);
    visitor.SetSourceWidth(sourceWidth);
    visitor.SetResolution(resolution);
    visitor.SetClosed(closed && HasMiddle());
    visitor.SetPressure(profile, length);
    StrokeStart(visitor);
    StrokeMiddle(visitor);
    StrokeEnd(visitor);
}

double CStrokeHelper::GetNextPressurePoint(int, double) const {
    TC_VERIFY(!"only the visitor knows the pressure");
    return 0;
}

void CStrokeHelper::IncrementCurvePointers(int& index, const CStrokeHelper_Vertex*& previous,
                                           const CStrokeHelper_Vertex*& current,
                                           const CStrokeHelper_Vertex*& next) const {
    // With three vertices and an index going from 1 to 2, `current` becomes the last vertex and
    // `next` null.
    previous = std::exchange(current, next);
    ++index;
    next = size_t(index) + 1 < vertices.size() ? &vertices[index + 1] : nullptr;
}

void CStrokeHelper::StrokeStart(CStrokeVisitor& visitor) const {
    if (vertices.size() < 2)
        return;
    T2DDblRect box(vertices[0].x, vertices[1].x, vertices[0].y, vertices[1].y);
    box.NormalizeRect();
    visitor.SetBBox(box);
    visitor.AddCap(style.GetLineCap(), vertices[0].GetPoint(), vertices[1].GetPoint(), length);
}

void CStrokeHelper::StrokeEnd(CStrokeVisitor& visitor) const {
    if (vertices.size() >= 2)
        visitor.AddCap(style.GetLineCap(), vertices.rbegin()[1].GetPoint(), vertices.back().GetPoint(),
                       length);
}

// Guards the divisions by the length in StrokeMiddle, AddPoint and AddJoin, so these may run only
// after it has said yes. Without a middle a stroke still gets its two caps.
bool CStrokeHelper::HasMiddle() const {
    const CStroke_Brush* const brush = style.GetStroke().GetBrush();
    return brush && brush->GetRepeatAreas().size() <= CStrokeRepeatAreas::mostAreas &&
           std::abs(sourceWidth) > epsilon && length > epsilon;
}

void CStrokeHelper::StrokeMiddle(CStrokeVisitor& visitor) const {
    if (!HasMiddle())
        return;
    TextureRun texture(style.GetStroke(), length, sourceWidth, visitor.GetSeed());

    std::span<const T2DDblPoint> bends; // of the pressure curve, still to come
    // The pressure curve must have at least one point here, or there would be nothing to skip.
    if (const T2DDblCurveMetrics* pressures = visitor.GetPressureMetrics())
        bends = std::span(pressures->GetPoints()).subspan(1);
    const auto passBendsUpTo = [&](double position) {
        while (!bends.empty() && bends.front().x * length <= position + epsilon)
            bends = bends.subspan(1);
    };

    // Caps stand for the borders of the texture.
    if (const double start = texture.At(0); start != 0)
        AddPoint(visitor, 1, 0, 0, start);
    for (size_t i = 1; i < vertices.size(); ++i) {
        const CStrokeHelper_Vertex &from = vertices[i - 1], &to = vertices[i];
        passBendsUpTo(from.t);
        // Stops at whatever comes first, a boundary or a bend, and each stop uses up at least one
        // of them, which ends the loop. With a length of 100, a segment from 0 to 60, a boundary
        // at 25 and a bend at 0.4, it stops at 25 and 40; anything from 60 on is left to later
        // segments.
        for (double position = from.t;;) {
            const double boundary = texture.HasNext() ? texture.GetNext().position : length;
            // The maximum keeps the walk from going back when a boundary lies slightly before the
            // vertex, within epsilon of it.
            position =
                std::max(position, std::min(boundary, bends.empty() ? length : bends.front().x * length));
            if (!(position < to.t - epsilon))
                break;
            const double before = texture.At(position);
            double       after  = before;
            if (boundary <= position + epsilon) {
                after = texture.GetNext().texB;
                texture.Pass();
            }
            passBendsUpTo(position);
            // A vertex inside the path already has its join, so a bend there needs no
            // cross-section of its own, but a jump in the texture does.
            if (position > from.t + epsilon || after != before)
                AddPoint(visitor, i, position, before, after);
        }
        // A jump in the texture that falls on the vertex follows the join.
        if (closed || i + 1 < vertices.size())
            AddJoin(visitor, i, texture.At(to.t));
    }
    // A closed stroke has ended with a join at its last vertex instead.
    if (const double end = texture.At(length); !closed && end != 1)
        AddPoint(visitor, vertices.size() - 1, length, end, 1);
}

void CStrokeHelper::AddPoint(CStrokeVisitor& visitor, size_t segmentEnd, double position, double texBefore,
                             double texAfter) const {
    const CStrokeHelper_Vertex &from = vertices[segmentEnd - 1], &to = vertices[segmentEnd];
    // The divisor is not 0: two neighbouring vertices differ after the transform, so their source
    // points differ too and the length has grown between them.
    visitor.AddPoint(PointBetween(from.GetPoint(), to.GetPoint(), (position - from.t) / (to.t - from.t)),
                     GetNormal(segmentEnd, visitor.GetDestWidthAtParam(position / length)), position / length,
                     texBefore, texAfter);
}

T2DDblSize CStrokeHelper::GetNormal(size_t segmentEnd, double halfWidth) const {
    return TovixGDI::GetNormal(vertices[segmentEnd - 1].GetPoint(), vertices[segmentEnd].GetPoint(),
                               halfWidth);
}

// From 0 to pi
double CStrokeHelper::GetTurn(size_t vertex, size_t next) const {
    const auto      at     = [&](size_t i) { return vertices[i].GetPoint(); };
    // In a closed path the last vertex repeats the first, so the neighbours across the seam are
    // the last but one and number 1. At an open end the nearer point is taken twice, and
    // GetDirectionAtEnd then finds no curve to follow.
    const size_t    before = vertex > 1 ? vertex - 2 : closed ? vertices.size() - 2 : vertex - 1;
    const size_t    after  = next + 1 < vertices.size() ? next + 1 : closed ? 1 : next;
    const T2DVector in     = GetDirectionAtEnd(at(before), at(vertex - 1), at(vertex));
    // Looks back at the corner from the far side. Straight on, the two directions are opposite and
    // the turn is pi - pi = 0; a path that doubles back gives pi.
    const T2DVector back   = GetDirectionAtEnd(at(after), at(next), at(vertex));
    return std::numbers::pi - in.AngleBetween(back);
}

void CStrokeHelper::AddJoin(CStrokeVisitor& visitor, size_t vertex, double tex) const {
    const bool        isLast = vertex + 1 == vertices.size();
    const size_t      next   = isLast ? 1 : vertex + 1;
    const T2DDblPoint corner = vertices[vertex].GetPoint();
    const T2DVector   in(vertices[vertex - 1].GetPoint(), corner), out(corner, vertices[next].GetPoint());
    const double      t         = isLast ? 1 : vertices[vertex].t / length;
    const double      halfWidth = visitor.GetDestWidthAtParam(t);

    const T2DDblSize inNormal = GetNormal(vertex, halfWidth), outNormal = GetNormal(next, halfWidth);
    const T2DDblSize middle((inNormal.cx + outNormal.cx) / 2, (inNormal.cy + outNormal.cy) / 2);
    // Lengthens the mean of the normals to the tip where the outer edges meet. Normals of (10, 0)
    // and (0, 10) have the mean (5, 5); 100 / 50 = 2 stretches it to (10, 10). Where the path
    // doubles back the mean is about 0 and there is no tip to reach.
    const double     stretch = middle.Length() > epsilon ? halfWidth * halfWidth / middle.SqrLength() : 1;

    // The tip lies 1 / cos(turn / 2) half widths from the corner. At a right angle that is 1.41,
    // so a miter of 1.2 gives 0.71 * 1.2 = 0.85 and a bevel. As a product the test also holds for
    // a cosine of 0.
    const bool tooLong = style.GetJoinStyle() == CLineStyle::Join_Direct &&
                         std::cos(GetTurn(vertex, next) / 2) * style.GetMiter() < 1;
    visitor.AddJoin(tooLong ? CLineStyle::Join_Beveled : style.GetJoinStyle(), inNormal, corner, outNormal,
                    {middle.cx * stretch, middle.cy * stretch}, t, tex, 0, in.Mod(), out.Mod(),
                    in.x * out.y - in.y * out.x);
}

void CStrokeHelperSprayed::Generate(CStrokeVisitor_Sprayed& visitor, const CRect* clip) const {
    if (!points || count < 2)
        return;
    visitor.SetFlow(flow);
    visitor.SetSourceWidth(style->GetWidth());
    visitor.SetDestWidth(transform.ApplyTo(style->GetWidth()));
    visitor.Generate(points, count, transform, closed, profile, clip);
}

} // namespace TovixGDI
