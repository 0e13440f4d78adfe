#include "platform/geometry/Clip.h"

#include "platform/geometry/MovedRims.h"
#include "platform/geometry/Seen.h"

#include <clipper.hpp>

#include <cmath>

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

T2DPolyPolygon GetSeen(const T2DPolyPolygon& polygons, const CRect& box) {
    T2DPolyPolygon seen;
    T2DArrayPoint  path;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        T2DShapeMan::AssignSeen(path, ring, box);
        if (path.size() > 2)
            seen += path;
    });
    return seen;
}

// Each point is looked at together with the edges beside it.
double GetWork(const T2DPolyPolygon& a, const T2DPolyPolygon& b, const CRect& box) {
    double heights = 0;
    for (const T2DPolyPolygon* const polygons : {&a, &b})
        polygons->ForEachPolygon([&](std::span<const CPoint> ring) {
            for (size_t i = 0; i < ring.size(); ++i)
                heights += std::abs(double(ring[i].y) - ring[(i + 1) % ring.size()].y);
        });
    return heights / std::max(box.Height(), 1) * double(a.points.size() + b.points.size());
}

// Divides the box until few points are left in each part. What it takes is known before anything is cut.
class PieceCutter {
public:
    double GetWork() const { return work; }

    void Add(T2DPolyPolygon a, T2DPolyPolygon b, const CRect& box) {
        constexpr size_t few   = 1500;
        const size_t     count = a.points.size() + b.points.size();
        CRect            first = box, second = box;
        if (box.Width() > box.Height())
            first.right = second.left = box.left + box.Width() / 2;
        else
            first.bottom = second.top = box.top + box.Height() / 2;
        if (count > few && std::max(box.Width(), box.Height()) > 1) {
            T2DPolyPolygon firstA = GetSeen(a, first), firstB = GetSeen(b, first),
                           secondA = GetSeen(a, second), secondB = GetSeen(b, second);
            if (firstA.points.size() + firstB.points.size() + secondA.points.size() + secondB.points.size() <
                count * 1.5) { // else all of them are needed everywhere
                Add(std::move(firstA), std::move(firstB), first);
                Add(std::move(secondA), std::move(secondB), second);
                return;
            }
        }
        work += ::GetWork(a, b, box);
        parts.push_back({std::move(a), std::move(b), box});
    }

    T2DPolyPolygon Cut(T2DFill fillA, T2DFill fillB, const std::optional<CRect>& seen) const {
        T2DPolyPolygon pieces;
        for (const Part& part : parts) {
            CRect box = part.box;
            if (seen && !box.IntersectRect(part.box, *seen))
                continue;
            pieces += Common(part.a, fillA, Common(part.b, fillB, box, T2DFill::EvenOdd), T2DFill::EvenOdd);
        }
        return pieces;
    }

private:
    struct Part {
        T2DPolyPolygon a, b;
        CRect          box;
    };

    std::vector<Part> parts;
    double            work = 0;
};

// On average, of a part with its holes, which go round the other way
double GetThickness(std::span<const ClipperLib::Path> rims) {
    double area = 0, length = 0;
    for (const ClipperLib::Path& rim : rims) {
        area += ClipperLib::Area(rim);
        for (size_t i = 0; i < rim.size(); ++i) {
            const ClipperLib::IntPoint from = rim[i], to = rim[(i + 1) % rim.size()];
            length += std::hypot(double(to.X - from.X), double(to.Y - from.Y));
        }
    }
    return 2 * std::abs(area) / length;
}

} // namespace

namespace T2DShapeMan {

bool Intersect(const T2DPolyPolygon& a, T2DFill fillA, const T2DPolyPolygon& b, T2DFill fillB,
               T2DPolyPolygon* out) {
    *out = Common(a, fillA, b, fillB);
    return !out->IsEmpty();
}

std::optional<T2DPolyPolygon> IntersectInPieces(const T2DPolyPolygon& a, T2DFill fillA,
                                                const T2DPolyPolygon& b, T2DFill fillB, double mostSeconds,
                                                const std::optional<CRect>& seen) {
    constexpr double workOfASecond = 2e7;
    PieceCutter      cutter;
    if (CRect box; box.IntersectRect(a.GetBBox(), b.GetBBox()))
        cutter.Add(a, b, box);
    if (cutter.GetWork() > mostSeconds * workOfASecond)
        return std::nullopt;
    return cutter.Cut(fillA, fillB, seen);
}

bool GpcPolygonClip(const T2DPolyPolygon& subject, const T2DPolyPolygon& clip, T2DPolyPolygon* out) {
    return Intersect(subject, T2DFill::EvenOdd, clip, T2DFill::EvenOdd, out);
}

T2DPolyPolygon GetMovedShape(const T2DPolyPolygon& rims, bool clockwise, double thinnest) {
    ClipperLib::Clipper  clipper;
    ClipperLib::PolyTree parts;
    if (!AddRings(clipper, rims, ClipperLib::ptSubject, rims.GetBBox()))
        return {};
    const auto fill = clockwise ? ClipperLib::pftPositive : ClipperLib::pftNegative;
    if (!clipper.Execute(ClipperLib::ctUnion, parts, fill))
        throw std::bad_alloc(); // it has caught that itself

    ClipperLib::Paths paths;
    for (const ClipperLib::PolyNode* part = parts.GetFirst(); part; part = part->GetNext()) {
        if (part->IsHole())
            continue;
        const size_t first = paths.size();
        paths.push_back(part->Contour);
        for (const ClipperLib::PolyNode* hole : part->Childs)
            paths.push_back(hole->Contour);
        if (thinnest > 0 && GetThickness(std::span(paths).subspan(first)) < thinnest)
            paths.resize(first);
    }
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
