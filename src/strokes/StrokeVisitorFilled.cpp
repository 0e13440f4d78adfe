/*
 * Turns the reports about a path into textured polygons, laid in pairs: one from the centre line
 * to the upper border, one to the lower. The start cap opens a pair; each later cross-section
 * closes the open pair and may open the next, and joins put triangles between the two where a
 * corner gapes. The open pair has to be the last two polygons, with lastCentre and lastT telling
 * where it began. On a closed path the last join ties the end to the first pair, after which the
 * end cap adds no geometry. Corners whose legs overlap are noted in crossings, to be cut apart
 * later.
 */
#include "src/strokes/StrokeVisitorFilled.h"

#include "platform/base/Verify.h"
#include "src/strokes/Vertices.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using Texture::CPolygon;
using Texture::CVertex;

constexpr double epsilon = CLineStyle::epsilon;

} // namespace

// The facts of one corner, shared by the steps that build it. AddJoin fills it by position, so the
// order of the fields matters.
struct CStrokeVisitor_Filled::Join {
    T2DDblPoint point;
    T2DDblSize  inNormal, outNormal, miter;
    double      t, tex, inLength, outLength;
    bool        opensBelow;       // the gap is on the lower side
    bool        toStart;          // from the end of a closed stroke
    bool        overlaps = false; // the closed side has no room for a common corner

    // At a right angle with inNormal (0, 5) and miter (5, 5) this is 5.
    double GetMiterLength() const {
        return std::hypot(miter.cx - inNormal.cx, miter.cy - inNormal.cy);
    } // along the path

    // What a common corner cuts off one segment has to lie beside the other.
    bool LeavesGap() const {
        const double halfWidth = inNormal.Length(), cosine = GetCosine(inNormal, outNormal);
        // At a right angle with a half width of 5, least and most are both 5. If one segment is 3
        // long and the other 20, the cut reaches 2 beyond the short one; that exceeds 5 / 8, so
        // the corner cannot be shared. With a length of 4.5 the excess of 0.5 is let pass.
        const double least    = halfWidth * std::sqrt(std::max(1 - cosine * cosine, 0.0)),
                     most     = GetMiterLength();
        const auto gapeBeside = [&](double cut, double other) {
            return std::max(least, Between(least, most, std::min(cut / most, 1.0))) - other;
        };
        return std::max(gapeBeside(inLength, outLength), gapeBeside(outLength, inLength)) > halfWidth / 8;
    }

    T2DDblSize GetClosedSide(T2DDblSize normal) const { return overlaps ? normal : miter; }
};

// Every vertex is made here, and the box holds it.
CVertex CStrokeVisitor_Filled::MakeVertex(T2DDblPoint point, double u, double v, double t) {
    // A stroke thinner than the least width is drawn at that width, so its opacity drops in
    // proportion: 0.25 drawn as 0.5 has half the opacity that pressure gives it.
    ExtendBBox(point);
    return {float(u),
            float(v),
            Clamp<float>(GetOpacityAtParam(t) * GetFaintnessAtParam(t)),
            1,
            Clamp<float>(point.x),
            Clamp<float>(point.y),
            0};
}

CStrokeVisitor_Filled::CrossSection
CStrokeVisitor_Filled::MakeCrossSection(T2DDblPoint centre, T2DDblSize normal, double t, double u) {
    return {MakeVertex(Moved(centre, normal), u, 1, t), MakeVertex(centre, u, 0.5, t),
            MakeVertex(Moved(centre, normal, -1), u, 0, t)};
}

// Fails when no start cap has opened a pair; callers then leave the polygons as they are.
bool CStrokeVisitor_Filled::HasOpenPair() const {
    return TC_VERIFY(polygons.size() >= 2 && polygons.rbegin()[1].n >= 3 && polygons.back().n >= 3);
}

void CStrokeVisitor_Filled::OpenPair(const CrossSection& at, double t) {
    // Four corners are announced but two are filled; ClosePair supplies the rest. The finished
    // orders are centre, upper, upper, centre and lower, centre, centre, lower, so both polygons
    // run the same way round.
    polygons.push_back({{at.centre, at.upper}, 4});
    polygons.push_back({{at.lower, at.centre}, 4});
    lastCentre = at.centre;
    lastT      = t;
}

void CStrokeVisitor_Filled::ClosePair(const CrossSection& at, bool untwist) {
    const int last  = int(polygons.size()) - 1;
    CPolygon &above = polygons[last - 1], &below = polygons[last];
    // Counting from the end of the polygon also serves a pair that began at a point and has three
    // corners: there the new upper corner replaces the start's, which coincided with its centre.
    above.v[above.n - 2] = at.upper;
    above.v[above.n - 1] = below.v[below.n - 2] = at.centre;
    below.v[below.n - 1]                        = at.lower;
    if (untwist) {
        CatchSelfIntersectingPolygon(last - 1, true);
        CatchSelfIntersectingPolygon(last, false);
    }
}

// After a join
void CStrokeVisitor_Filled::GoOn(const CrossSection& at, const Join& join) {
    if (!join.toStart)
        return OpenPair(at, join.t);
    isRing          = true;
    CPolygon &above = polygons[firstPair], &below = polygons[firstPair + 1];
    if (above.n != 4 || below.n != 4)
        return; // it is pointed there, or folded

    // The join was built with the width at t = 1, but the first pair starts with that at t = 0. If
    // these are 4 and 2, the share is 0.5 and the border corners move halfway in towards the
    // point.
    const double share = GetDestWidthAtParam(0) / GetDestWidthAtParam(1), startU = above.v[0].u;
    const auto   move = [&](CVertex& vertex, const CVertex& to) {
        MoveTo(vertex, PointBetween(join.point, PlaceOf(to), share));
        ExtendBBox(PlaceOf(vertex));
        vertex.u = float(startU + to.u - at.centre.u);
    };
    move(above.v[1], at.upper);
    move(below.v[0], at.lower);
    CatchSelfIntersectingPolygon(int(firstPair), true);
    CatchSelfIntersectingPolygon(int(firstPair) + 1, false);
}

// Every cap is straight. Where the stroke has no width there, its pair are triangles.
void CStrokeVisitor_Filled::AddCap(const CLineStyle::LineCap&, const T2DDblPoint& a, const T2DDblPoint& b,
                                   const double&) {
    if (isRing)
        return SoftenBorders(polygons, 0);
    const bool start = polygons.empty();
    if (a == b || (!start && !HasOpenPair()))
        return;
    const double       t = start ? 0 : 1, halfWidth = GetDestWidthAtParam(t);
    // t serves as the place in the texture too: 0 at the start cap, 1 at the end cap.
    const CrossSection cap     = MakeCrossSection(start ? a : b, GetNormal(a, b, halfWidth), t, t);
    const bool         pointed = 4 * halfWidth * halfWidth <= epsilon;
    if (start)
        OpenPair(cap, t);
    else if (PlaceOf(lastCentre) == PlaceOf(cap.centre)) // the texture jumped here
        polygons.resize(polygons.size() - 2);
    else
        ClosePair(cap, !pointed);
    // At a point the upper corner, the lower corner and the centre coincide, so each polygon gives
    // up one corner. At the start the slot removed is still empty, and ClosePair fills what
    // remains.
    if (pointed) {
        CPolygon &above = polygons.rbegin()[1], &below = polygons.back();
        above.RemoveAt(above.n - 2);
        below.RemoveAt(below.n - 1);
    }
    if (!start)
        SoftenBorders(polygons, 2);
}

void CStrokeVisitor_Filled::AddPoint(const T2DDblPoint& centre, const T2DDblSize& normal, const double& t,
                                     const double& texBefore, const double& texAfter) {
    if (normal.Length() <= epsilon || !HasOpenPair())
        return;
    CrossSection at = MakeCrossSection(centre, normal, t, texBefore);
    if (PlaceOf(at.centre) == PlaceOf(lastCentre)) { // only the texture jumps
        CPolygon &above = polygons.rbegin()[1], &below = polygons.back();
        // A new pair here would have no length. Moving the start of the open one is enough: with
        // texBefore 1 and texAfter 0 its places fall by 1.
        for (CVertex* const vertex : {&above.v[0], &above.v[1], &below.v[0], &below.v[1], &lastCentre})
            vertex->u = float(vertex->u + texAfter - texBefore);
        return;
    }
    ClosePair(at);
    // This has to follow ClosePair, which has copied the corners with the place before the jump;
    // the same corners now begin the next pair after it.
    at.upper.u = at.centre.u = at.lower.u = float(texAfter);
    OpenPair(at, t);
}

// ---- Joins

void CStrokeVisitor_Filled::AddJoin(const CLineStyle::JoinStyle& style, const T2DDblSize& inNormal,
                                    const T2DDblPoint& point, const T2DDblSize& outNormal,
                                    const T2DDblSize& miter, const double& t, const double& tex,
                                    const double&, const double& inLength, const double& outLength,
                                    const double& cross) {
    Join         join{point, inNormal, outNormal, miter,     t,
              tex,   inLength, outLength, cross < 0, IsClosed() && t == 1};
    // The cosine between the normals is that of the turn: 1 for straight on, 0 for a right angle,
    // -1 for straight back.
    const double cosine = GetCosine(inNormal, outNormal);

    // The miter of a line that turns straight back has no direction, and comes as nothing.
    const bool reversal =
        cosine < reversalCosine && (join.GetMiterLength() > inLength || miter.SqrLength() <= epsilon);
    SetAntiClockWise(join.opensBelow);
    if (!HasOpenPair() || (!reversal && miter.SqrLength() <= epsilon))
        return;

    // A slight bend gets a common corner whatever the style, and is not tested for a gap.
    const bool slight = cosine > slightBendCosine;
    join.overlaps     = reversal || (!slight && join.LeavesGap());

    // Taken before the join adds anything, this is where the incoming leg ends. Crossings count
    // from the first pair, so they stay right when a fan is later put before it; a start of 0
    // means the leg at the beginning of a closed stroke.
    const size_t end = polygons.size();
    const bool   cut = style == CLineStyle::Join_Rounded || style == CLineStyle::Join_Beveled;
    if (reversal || (cut && !slight))
        AddJoin_BevelRound(join, reversal || style == CLineStyle::Join_Rounded, reversal);
    else
        AddJoin_Miter(join);
    if (join.overlaps) // nothing crosses where the line turns back on itself
        crossings.push_back({point, inNormal.Length(), reversal ? 0 : miter.Length(), end,
                             join.toStart ? 0 : polygons.size() - 2});
}

void CStrokeVisitor_Filled::AddJoin_Miter(const Join& join) {
    CrossSection corner = MakeCrossSection(join.point, join.miter, join.t, join.tex);
    // This refers into corner, so each call of turnTo swaps in the closed side of one segment
    // before a copy is returned. Without an overlap both calls give the same corner, and the pairs
    // meet in it.
    CVertex&     closed = join.opensBelow ? corner.upper : corner.lower;
    const auto   turnTo = [&](T2DDblSize normal) {
        if (join.overlaps)
            closed =
                MakeVertex(Moved(join.point, normal, join.opensBelow ? 1 : -1), join.tex, closed.v, join.t);
        return corner;
    };
    ClosePair(turnTo(join.inNormal));
    GoOn(turnTo(join.outNormal), join);
}

// The open side takes some texture and opacity from both segments to cover its gap, but never all that one
// has.
void CStrokeVisitor_Filled::AddJoin_BevelRound(const Join& join, bool round, bool reversal) {
    const double room = std::min(join.inLength, join.outLength) / 2;
    // A hair of it lets shapes find their way round the end of a line that turns straight back.
    const double reach  = reversal ? room / 500 : std::min(join.GetMiterLength(), room);
    const auto   spread = [&](double change, double length) {
        // With a reach of 5, a segment of 10 and a change of 0.2, the corner takes 5 * 0.2 / 15,
        // about 0.067. A reach of 0 must not get to the division, since the length may be 0 too.
        return reach > 0 ? reach * change / (length + reach) : 0;
    };
    const double spreadT = spread(join.t - lastT, join.inLength);
    const double spreadU = spread(join.tex - lastCentre.u, join.point.Distance(PlaceOf(lastCentre)));

    const double side = join.opensBelow ? -1 : 1, openV = join.opensBelow ? 0 : 1;
    const auto   onOpenSide = [&](T2DDblSize normal, double way) {
        return MakeVertex(Moved(join.point, normal, side), join.tex + way * spreadU, openV,
                            join.t + way * spreadT);
    };
    const auto onClosedSide = [&](T2DDblSize normal) {
        return MakeVertex(Moved(join.point, join.GetClosedSide(normal), -side), join.tex, 1 - openV, join.t);
    };
    const CVertex centre = MakeVertex(join.point, join.tex, 0.5, join.t);
    const CVertex from = onOpenSide(join.inNormal, -1), to = onOpenSide(join.outNormal, 1);
    const auto    across = [&](const CVertex& open, const CVertex& closed) {
        return join.opensBelow ? CrossSection{closed, centre, open} : CrossSection{open, centre, closed};
    };

    // The order is fixed: the open pair is closed while it is still last, then the fan follows,
    // then the next pair.
    ClosePair(across(from, onClosedSide(join.inNormal)), !reversal);
    if (join.toStart)
        AddFanToStart(join, round, centre, from, to);
    else
        AddFan(join, round, centre, from, to);
    GoOn(across(to, onClosedSide(join.outNormal)), join);
}

void CStrokeVisitor_Filled::AddFan(const Join& join, bool round, const CVertex& centre, const CVertex& from,
                                   const CVertex& to) {
    // A bevel's corners are ordered by side so that the triangle runs the same way round as the
    // pairs.
    if (round)
        AddJoin_Round(join, centre, from, to);
    else
        AddJoin_Bevel(from, join.opensBelow ? centre : to, join.opensBelow ? to : centre);
}

// Half of it shows the end of the texture. The other half shows the start, and comes first: the polygons are
// in the order of the texture.
void CStrokeVisitor_Filled::AddFanToStart(const Join& join, bool round, CVertex centre, const CVertex& from,
                                          CVertex to) {
    const double     side = join.opensBelow ? -1 : 1;
    const double     turn = side * std::acos(std::clamp(GetCosine(join.inNormal, join.outNormal), -1.0, 1.0));
    const T2DDblSize halfway = T2DLtRotate::Radians(-turn / 2).ApplyTo(join.inNormal);

    // The middle belongs to both halves, so they meet without a gap: on the arc for a round join,
    // halfway along the chord for a bevel.
    CVertex middle = from;
    middle.u       = centre.u;
    MoveTo(middle, round ? Moved(join.point, halfway, side) : PointBetween(PlaceOf(from), PlaceOf(to), 0.5));
    Join half      = join;
    half.outNormal = halfway;
    AddFan(half, round, centre, from, middle);

    const auto  ends   = ptrdiff_t(polygons.size());
    // If the first pair starts at 0 and the corner lies at 1, this is -1, and the second half
    // begins at 0 as the first pair does.
    const float toZero = polygons[firstPair].v[0].u - centre.u;
    for (CVertex* const vertex : {&centre, &middle, &to})
        vertex->u += toZero;
    half.inNormal  = halfway;
    half.outNormal = join.outNormal;
    AddFan(half, round, centre, middle, to);
    // After the rotation the second half leads, so the first pair's index equals the number of
    // polygons in that half. With a bevel that is 1. GoOn needs this index next.
    firstPair = polygons.size() - ends;
    std::rotate(polygons.begin(), polygons.begin() + ends, polygons.end());
}

void CStrokeVisitor_Filled::AddJoin_Bevel(const CVertex& a, const CVertex& b, const CVertex& c) {
    polygons.push_back({{a, b, c}, 3});
}

void CStrokeVisitor_Filled::AddJoin_Round(const Join& join, const CVertex& centre, const CVertex& from,
                                          const CVertex& to) {
    const double side   = join.opensBelow ? -1 : 1;
    const double first  = std::atan2(side * join.inNormal.cy, side * join.inNormal.cx);
    const double sweep  = side * std::acos(std::clamp(GetCosine(join.inNormal, join.outNormal), -1.0, 1.0));
    const int    steps  = GetFanSteps(GetSourceWidthAtParam(join.t) / GetResolution(), sweep);
    const double radius = join.inNormal.Length();

    CVertex last = from;
    // The last step takes the given vertex itself instead of computing it, so that the fan meets
    // the next pair exactly. A sweep of 90 degrees in 3 steps has rims at 30 and 60 degrees, then
    // that vertex.
    for (int step = 1; step <= steps; ++step) {
        const double  share = double(step) / steps;
        const CVertex rim   = step == steps
                                  ? to
                                  : MakeVertex(Moved(join.point, GetOffset(radius, first + sweep * share)),
                                               Between(from.u, to.u, share), from.v, join.t);
        // Places that coincide once stored as floats would give a triangle without area.
        if (PlaceOf(rim) != PlaceOf(last))
            AddJoin_Bevel(centre, std::exchange(last, rim), rim);
    }
}

// ---- Folded polygons

// A quadrilateral folds where its two cross-sections meet: what lies beyond their crossing goes.
void CStrokeVisitor_Filled::CatchSelfIntersectingPolygon(int index, bool upperSide) {
    CPolygon& polygon = polygons.at(index);
    if (polygon.n != 4)
        return;
    // In the upper polygon the border corners are 1 and 2 and the centres 0 and 3; in the lower
    // one they are 0 and 3, with centres 1 and 2. Both index formulas below rest on that order.
    const int         firstEdge = upperSide ? 1 : 0, lastEdge = upperSide ? 2 : 3;
    const CVertex &   firstCentre = polygon.v[1 - firstEdge], &lastCentreVertex = polygon.v[5 - lastEdge];
    const T2DDblPoint from = PlaceOf(firstCentre), edge = PlaceOf(polygon.v[firstEdge]);

    T2DDblPoint crossing;
    if (!LinesIntersect(from, edge, PlaceOf(lastCentreVertex), PlaceOf(polygon.v[lastEdge]), crossing, true,
                        true, epsilon))
        return;
    CVertex& tip = polygon.v[firstEdge];
    // A crossing 3 out on a half width of 5 lies at 0.6 of the way, so an upper v of 1 becomes
    // 0.8.
    tip.v        = float(Between(0.5, tip.v, from.Distance(crossing) / from.Distance(edge)));
    tip.u        = (firstCentre.u + lastCentreVertex.u) / 2;
    MoveTo(tip, crossing);
    // Removal comes last, since it may shift the corners to which the references above lead.
    polygon.RemoveAt(lastEdge);
}

double CStrokeVisitor_Filled::GetTriangleArea(const CVertex& a, const CVertex& b, const CVertex& c) {
    return T2DWinding::Cross(PlaceOf(a), PlaceOf(b), PlaceOf(c));
}

bool CStrokeVisitor_Filled::LinesIntersect(const T2DDblPoint& a1, const T2DDblPoint& a2,
                                           const T2DDblPoint& b1, const T2DDblPoint& b2, T2DDblPoint& out,
                                           bool clipA, bool clipB, double eps) {
    const auto crossing = GetCrossing(a1, a2, b1, b2, eps);
    if (!crossing)
        return false;
    // Out is written even if the crossing then proves to lie off a segment and the result is
    // false; without a crossing it is left alone. The point is already on both lines, so a test
    // against the box of the ends is enough.
    out = *crossing;
    return (!clipA || IsInBoxOf(out, a1, a2, eps)) && (!clipB || IsInBoxOf(out, b1, b2, eps));
}

} // namespace TovixGDI
