#include "platform/geometry/Clip.h"

#include "platform/geometry/MovedRims.h"
#include "platform/geometry/Seen.h"

#include <clipper.hpp>

namespace {

// False: there is no area.
bool AddRings(ClipperLib::Clipper& clipper, const T2DPolyPolygon& polygons, ClipperLib::PolyType role,
              const CRect& box) {
    bool             added = false;
    ClipperLib::Path path;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        T2DShapeMan::AssignSeen(path, ring, box);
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

T2DPolyPolygon GetMovedShape(const T2DPolyPolygon& rims, bool clockwise) {
    ClipperLib::Clipper clipper;
    ClipperLib::Paths   paths;
    if (!AddRings(clipper, rims, ClipperLib::ptSubject, rims.GetBBox()))
        return {};
    const auto fill = clockwise ? ClipperLib::pftPositive : ClipperLib::pftNegative;
    if (!clipper.Execute(ClipperLib::ctUnion, paths, fill))
        throw std::bad_alloc(); // it has caught that itself
    return ToClosedRings(paths);
}

} // namespace T2DShapeMan

double T2DShapeMan::GetWoundArea(const T2DPolyPolygon& polygons) {
    double area = 0;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (size_t i = 0; i < ring.size(); ++i) {
            const T2DDblPoint a(ring[i]), b(ring[(i + 1) % ring.size()]);
            area += a.x * b.y - b.x * a.y;
        }
    });
    return area / 2;
}

bool T2DShapeMan::RunsClockwise(const T2DPolyPolygon& polygons) { return GetWoundArea(polygons) >= 0; }
