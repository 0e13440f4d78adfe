#include "platform/geometry/Clip.h"

#include <clipper.hpp>

namespace {

// The sides of the box beyond which a point lies
unsigned FindSides(const CPoint& point, const CRect& box) {
    return unsigned(point.x < box.left) | unsigned(point.x > box.right) << 1 |
           unsigned(point.y < box.top) << 2 | unsigned(point.y > box.bottom) << 3;
}

// The ring as the box sees it: of points that follow each other beyond one side, only the first and the last
// matter. So a small area costs little in the outline of a whole coast.
void AssignSeen(ClipperLib::Path& path, std::span<const CPoint> ring, const CRect& box) {
    path.clear();
    unsigned shared  = 0; // by the points from the first of a run on
    bool     hasLast = false;
    for (const CPoint& point : ring) {
        const unsigned sides  = FindSides(point, box);
        const bool     goesOn = shared & sides;
        if (goesOn && hasLast)
            path.pop_back();
        path.emplace_back(point.x, point.y);
        hasLast = goesOn;
        shared  = goesOn ? shared & sides : sides;
    }
}

// False: there is no area.
bool AddRings(ClipperLib::Clipper& clipper, const T2DPolyPolygon& polygons, ClipperLib::PolyType role,
              const CRect& box) {
    bool             added = false;
    ClipperLib::Path path;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        AssignSeen(path, ring, box);
        added |= clipper.AddPath(path, role, true);
    });
    return added;
}

ClipperLib::PolyFillType RuleOf(T2DFill fill) {
    return fill == T2DFill::Winding ? ClipperLib::pftNonZero : ClipperLib::pftEvenOdd;
}

T2DPolyPolygon ToClosedRings(const ClipperLib::Paths& paths) {
    T2DPolyPolygon rings;
    size_t         total = 0;
    for (const ClipperLib::Path& path : paths)
        total += path.size() + 1;
    rings.points.reserve(total);
    for (const ClipperLib::Path& path : paths) {
        if (path.size() < 3)
            continue;
        for (const ClipperLib::IntPoint& point : path)
            rings.points.emplace_back(int(point.X), int(point.Y));
        rings.points.emplace_back(int(path[0].X), int(path[0].Y));
        rings.counts.push_back(int(path.size()) + 1);
    }
    return rings;
}

T2DPolyPolygon Common(const T2DPolyPolygon& a, T2DFill fillA, const T2DPolyPolygon& b, T2DFill fillB) {
    CRect box;
    if (!box.IntersectRect(a.GetBBox(), b.GetBBox()))
        return {};
    if (a.IsRect() && b.IsRect())
        return box;

    ClipperLib::Clipper clipper;
    ClipperLib::Paths   paths;
    if (!AddRings(clipper, a, ClipperLib::ptSubject, box) || !AddRings(clipper, b, ClipperLib::ptClip, box))
        return {};
    if (!clipper.Execute(ClipperLib::ctIntersection, paths, RuleOf(fillA), RuleOf(fillB)))
        throw std::bad_alloc(); // it has caught that itself
    return ToClosedRings(paths);
}

} // namespace

namespace T2DShapeMan {

bool Intersect(const T2DPolyPolygon& a, T2DFill fillA, const T2DPolyPolygon& b, T2DFill fillB,
               T2DPolyPolygon* out) {
    *out = Common(a, fillA, b, fillB);
    return !out->IsEmpty();
}

bool GpcPolygonClip(const T2DPolyPolygon& subject, const T2DPolyPolygon& clip, T2DPolyPolygon* out) {
    return Intersect(subject, T2DFill::EvenOdd, clip, T2DFill::EvenOdd, out);
}

} // namespace T2DShapeMan
