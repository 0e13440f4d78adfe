// The stroker's corners: where the edges of two blocks cross they are cut back, where they gape the gap is
// filled.
#include "src/strokes/Stroker.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

using Texture::CVertex;

constexpr double hair = 0.001;

bool Coincide(const CVertex& a, const CVertex& b) {
    return std::abs(a.x - b.x) <= hair && std::abs(a.y - b.y) <= hair;
}

// The edge of one block runs from `before` to `end`, that of the next from `start` to `after`.
struct Corner {
    const CVertex& before;
    CVertex &      end, &start;
    const CVertex& after;
    CVertex        centre;
    bool           wraps; // from the end of a closed stroke to its start
};

struct Meeting {
    T2DDblPoint point;
    bool        beyond = false; // the end of the first edge
    bool        within = true;  // the box of either edge
};

std::optional<Meeting> CalculateIntersection(const Corner& corner) {
    const T2DDblPoint before = PlaceOf(corner.before), end = PlaceOf(corner.end);
    const T2DDblPoint start = PlaceOf(corner.start), after = PlaceOf(corner.after);
    if (Coincide(corner.before, corner.end) || Coincide(corner.start, corner.after))
        return std::nullopt;
    if (end.Distance(start) < 1)
        return Meeting{end};
    const auto crossing = GetCrossing(before, end, start, after, 0.01);
    if (!crossing)
        return std::nullopt;

    const bool beyond =
        (crossing->x - end.x) * (end.x - before.x) + (crossing->y - end.y) * (end.y - before.y) >= 0;
    if (!beyond && crossing->Distance(end) > start.Distance(end))
        return std::nullopt;
    return Meeting{*crossing, beyond,
                   IsInBoxOf(*crossing, before, end, hair) || IsInBoxOf(*crossing, start, after, hair)};
}

CLineStyle::JoinStyle DetermineJoinStyle(CLineStyle::JoinStyle join, double miterLimit, const Corner& corner,
                                         T2DDblPoint miter) {
    const T2DDblPoint centre = PlaceOf(corner.centre);
    const T2DVector   in(centre, PlaceOf(corner.end)), out(centre, PlaceOf(corner.start));
    const double      cosine = GetCosine({in.x, in.y}, {out.x, out.y});
    if (cosine > slightBendCosine)
        return CLineStyle::Join_Direct;
    if (cosine < reversalCosine)
        return CLineStyle::Join_Rounded;
    const bool tooLong = centre.Distance(miter) > miterLimit * std::hypot(in.x + out.x, in.y + out.y) / 2;
    return join == CLineStyle::Join_Direct && tooLong ? CLineStyle::Join_Beveled : join;
}

// The texture runs as if each edge reached the miter point; what lies beyond the edges goes to the triangles.
// A bevel is a fan of one step.
CStroker::Blocks MakeFan(const Corner& corner, T2DDblPoint miter, bool round) {
    const CVertex endAsItWas = corner.end, startAsItWas = corner.start;
    const auto    cutBack = [&](CVertex& vertex, const CVertex& other) {
        const double share =
            PlaceOf(other).Distance(PlaceOf(vertex)) / std::max(PlaceOf(other).Distance(miter), hair);
        vertex.u       = float(Between(other.u, vertex.u, std::min(share, 1.0)));
        vertex.opacity = float(Between(other.opacity, vertex.opacity, std::min(share, 1.0)));
    };
    cutBack(corner.end, corner.before);
    cutBack(corner.start, corner.after);

    const T2DDblPoint centre = PlaceOf(corner.centre);
    const T2DVector   in(centre, PlaceOf(corner.end)), out(centre, PlaceOf(corner.start));
    const double      sweep = std::atan2(in.x * out.y - in.y * out.x, in.x * out.x + in.y * out.y);

    // Where the texture jumps at the corner, each half of the fan goes with its own block.
    const bool jumps = corner.wraps || endAsItWas.u != startAsItWas.u;
    int        steps = round ? GetFanSteps(in.Mod() * 0.002, sweep) : 1;
    steps += jumps && steps % 2;

    const auto rim = [&](int step, bool firstHalf) {
        const double share  = double(step) / steps;
        CVertex      vertex = corner.end;
        if (round && step > 0 && step < steps) {
            const T2DDblSize offset = GetOffset(in.Mod(), in.AntiClockwiseAngle() + sweep * share);
            MoveTo(vertex, {centre.x + offset.cx, centre.y + offset.cy});
        } else {
            MoveTo(vertex, step == steps ? PlaceOf(corner.start)
                                         : PointBetween(PlaceOf(corner.end), PlaceOf(corner.start), share));
        }
        const CVertex &from = jumps && !firstHalf ? startAsItWas : corner.end,
                      &to   = jumps && firstHalf ? endAsItWas : corner.start;
        const double along  = jumps ? 2 * share - !firstHalf : share;
        vertex.u            = float(Between(from.u, to.u, along));
        vertex.opacity      = float(Between(from.opacity, to.opacity, along));
        return vertex;
    };

    CStroker::Blocks fan;
    for (int step = 0; step < steps; ++step) {
        const bool firstHalf = 2 * step < steps;
        CVertex    hub       = corner.centre;
        hub.u                = firstHalf ? endAsItWas.u : startAsItWas.u;
        fan.push_back({{rim(step, firstHalf), hub, rim(step + 1, firstHalf)}, 3});
    }
    return fan;
}

// The triangles that are to stand between the two blocks
CStroker::Blocks JoinCorner(const Corner& corner, CLineStyle::JoinStyle join, double miterLimit) {
    T2DDblPoint shared = PointBetween(PlaceOf(corner.end), PlaceOf(corner.start), 0.5);
    if (const auto meeting = CalculateIntersection(corner)) {
        if (meeting->beyond && !meeting->within) {
            const CLineStyle::JoinStyle style = DetermineJoinStyle(join, miterLimit, corner, meeting->point);
            if (style == CLineStyle::Join_Rounded || style == CLineStyle::Join_Beveled)
                return MakeFan(corner, meeting->point, style == CLineStyle::Join_Rounded);
        }
        if (meeting->beyond ? join == CLineStyle::Join_Direct : meeting->within)
            shared = meeting->point;
    }
    MoveTo(corner.end, shared);
    MoveTo(corner.start, shared);
    return {};
}

} // namespace

void CStroker::JoinBlocks(Blocks& blocks, bool outer, CLineStyle::JoinStyle join, double miterLimit,
                          bool closed) {
    if (blocks.size() < 2)
        return;
    const int startEdge = outer ? 1 : 0, endEdge = 3 - startEdge, startCentre = 1 - startEdge,
              endCentre = 3 - startCentre;
    const auto joinPair = [&](Texture::CPolygon& a, Texture::CPolygon& b, Blocks::iterator place) {
        if (Coincide(a.v[endCentre], b.v[startCentre]) && !Coincide(a.v[endEdge], b.v[startEdge]))
            blocks.splice(place, JoinCorner({a.v[startEdge], a.v[endEdge], b.v[startEdge], b.v[endEdge],
                                             a.v[endCentre], place == blocks.end()},
                                            join, miterLimit));
    };
    auto last = blocks.begin();
    for (auto next = std::next(last); next != blocks.end(); last = next++)
        joinPair(*last, *next, next);
    if (closed)
        joinPair(*last, blocks.front(), blocks.end());
}

} // namespace TovixGDI
