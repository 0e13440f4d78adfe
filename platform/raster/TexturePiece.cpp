#include "platform/raster/TexturePiece.h"

#include "platform/geometry/Line.h"
#include "platform/geometry/Winding.h"

namespace Texture {
namespace {

// On the stack: strokes come as thousands of small polygons.
struct Ring : boost::container::small_vector<CVertex, 20> {
    using small_vector::small_vector;

    operator std::span<const CVertex>() const { return {data(), size()}; }
};

constexpr int mostVertices = std::extent_v<decltype(CPolygon::v)>;

constexpr int farthest = 1 << 29; // of the columns

T2DDblPoint PlaceOf(const CVertex& vertex) { return {vertex.x, vertex.y}; }

// Above 0 for a clockwise turn
double Turn(const CVertex& a, const CVertex& b, const CVertex& c) {
    return T2DWinding::Cross(PlaceOf(a), PlaceOf(b), PlaceOf(c));
}

double TwiceArea(std::span<const CVertex> ring) {
    double sum = 0;
    for (size_t i = 2; i < ring.size(); ++i)
        sum += Turn(ring[0], ring[i - 1], ring[i]);
    return sum;
}

std::span<const CVertex> VerticesOf(const CPolygon& polygon) {
    return {polygon.v, size_t(std::clamp(polygon.n, 0, mostVertices))};
}

// Gives each vertex the edge byte of the one `by` places on. In a clockwise ring, 1 brings the byte of an
// edge to the vertex that it leaves, and -1 takes it back.
void ShiftEdgeBytes(Ring& ring, int by) {
    for (size_t i = 1; by != 0 && i < ring.size(); ++i)
        std::swap(ring[by > 0 ? i - 1 : 0].edge, ring[i].edge);
}

// Of vertices in one place the last stays: its edge is the one that has a length.
void DropRepeated(Ring& ring) {
    for (size_t i = 0; i < ring.size() && ring.size() > 1;)
        if (PlaceOf(ring[i]) == PlaceOf(ring[(i + 1) % ring.size()]))
            ring.erase(ring.begin() + i);
        else
            ++i;
}

// It turns one way only, and goes round once.
bool IsConvexRing(const Ring& ring) {
    const size_t count = ring.size();
    bool         left = false, right = false;
    double       turned = 0;
    for (size_t i = 0; i < count; ++i) {
        const CVertex &before = ring[i], &here = ring[(i + 1) % count], &after = ring[(i + 2) % count];
        const double   turn = Turn(before, here, after);
        left |= turn < 0;
        right |= turn > 0;
        if (count > 4) // fewer cannot go round twice
            turned += T2DVector(PlaceOf(before), PlaceOf(here)).AngleBetween({PlaceOf(here), PlaceOf(after)});
    }
    return !(left && right) && turned < 9;
}

// A corner of a clockwise ring that can be cut off; any corner, if the ring crosses itself and has none
size_t FindEar(const Ring& ring) {
    const size_t count = ring.size();
    for (size_t i = 0; i < count; ++i) {
        const CVertex &a = ring[(i + count - 1) % count], &b = ring[i], &c = ring[(i + 1) % count];
        const auto     inside = [&](const CVertex& p) {
            return Turn(a, b, p) > 0 && Turn(b, c, p) > 0 && Turn(c, a, p) >= 0;
        };
        if (Turn(a, b, c) > 0 && std::ranges::none_of(ring, inside))
            return i;
    }
    return 0;
}

// Keeps what lies where `depth` is not negative; the new edges are seams.
template <class Depth>
Ring ClipRing(const Ring& ring, Depth depth) {
    Ring kept;
    for (size_t i = 0; i < ring.size(); ++i) {
        const CVertex &from = ring[i], &to = ring[(i + 1) % ring.size()];
        const double   start = depth(from), end = depth(to);
        if (start >= 0) {
            kept.push_back(from);
            kept.back().edge = start == 0 && end < 0 ? 0 : from.edge;
        }
        if (start * end < 0) {
            const auto mix = [t = start / (start - end)](double a, double b) {
                return float(a + t * (b - a));
            };
            kept.push_back({mix(from.u, to.u), mix(from.v, to.v), mix(from.opacity, to.opacity), 1,
                            mix(from.x, to.x), mix(from.y, to.y), start < 0 ? from.edge : BYTE(0)});
        }
    }
    return kept;
}

template <class... Depths>
void ClipPolygon(CPolygon& polygon, Depths... depths) {
    Ring       ring(polygon.v, polygon.v + VerticesOf(polygon).size());
    const bool clockwise = TwiceArea(ring) > 0;
    ShiftEdgeBytes(ring, clockwise);
    ((ring = ClipRing(ring, depths)), ...);

    // Where there is no room for all, the corners that matter least go.
    while (ring.size() > mostVertices) {
        const auto weight = [&](const CVertex& corner) {
            const size_t i = &corner - ring.data();
            return std::abs(
                Turn(ring[(i + ring.size() - 1) % ring.size()], corner, ring[(i + 1) % ring.size()]));
        };
        ring.erase(std::ranges::min_element(ring, {}, weight));
    }
    ShiftEdgeBytes(ring, -clockwise);
    polygon.n = ring.size() < 3 ? 0 : int(ring.size());
    std::copy_n(ring.begin(), polygon.n, polygon.v);
}

// The first pixel whose centre lies at or right of x
int FirstPixelFrom(double x, int least, int most) {
    const double held = std::min(std::max(-double(farthest), x - 0.5), double(farthest));
    return std::clamp(int(held) + (int(held) < held), least, most);
}

} // namespace

void CPolygon::Offset(double dx, double dy) {
    for (CVertex& vertex : std::span(v, VerticesOf(*this).size())) {
        vertex.x = float(vertex.x + dx);
        vertex.y = float(vertex.y + dy);
    }
}

void CPolygon::RemoveAt(int index) {
    const int count = int(VerticesOf(*this).size());
    if (index < 0 || index >= count)
        return;
    std::copy(v + index + 1, v + count, v + index);
    n = count - 1;
}

void CPolygon::SetClipped(const T2DDblRect& rect) {
    ClipPolygon(
        *this, [&](const CVertex& p) { return p.x - rect.left; },
        [&](const CVertex& p) { return rect.right - p.x; }, [&](const CVertex& p) { return p.y - rect.top; },
        [&](const CVertex& p) { return rect.bottom - p.y; });
}

void CPolygon::SetClipped(T2DDblPoint onLine, T2DDblSize inwards) {
    ClipPolygon(*this, [&](const CVertex& p) {
        return (p.x - onLine.x) * inwards.cx + (p.y - onLine.y) * inwards.cy;
    });
}

bool CPolygon::IsConvex() const {
    Ring ring(v, v + VerticesOf(*this).size());
    DropRepeated(ring);
    return IsConvexRing(ring);
}

// The border belongs to it.
int CPolygon::PtInPolygon_Texture(double pointU, double pointV) const {
    const std::span<const CVertex> ring    = VerticesOf(*this);
    int                            winding = 0;
    for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++) {
        const T2DLine edge({ring[before].u, ring[before].v}, {ring[i].u, ring[i].v});
        if (edge.SegmentDistance({pointU, pointV}) <= 1e-7)
            return 0;
        winding += T2DWinding::OfEdge(edge.a, edge.b, {pointU, pointV});
    }
    return winding == 0;
}

void Piece::Cut(const CPolygon& polygon, bool smoothEdges, std::vector<Piece>& out) {
    Ring ring(polygon.v, polygon.v + VerticesOf(polygon).size());
    for (CVertex& vertex : ring) {
        if (!std::isfinite(double(vertex.x) + vertex.y + vertex.u + vertex.v + vertex.opacity))
            return;
        vertex.edge = smoothEdges && vertex.edge;
    }
    if (TwiceArea(ring) <= 0)
        std::ranges::reverse(ring);
    ShiftEdgeBytes(ring, 1);
    DropRepeated(ring);

    while (ring.size() > 3 && !IsConvexRing(ring)) {
        const size_t ear        = FindEar(ring);
        CVertex&     before     = ring[(ear + ring.size() - 1) % ring.size()];
        CVertex      triangle[] = {before, ring[ear], ring[(ear + 1) % ring.size()]};
        triangle[2].edge = before.edge = 0;
        Add(triangle, out);
        ring.erase(ring.begin() + ear);
    }
    Add(ring, out);
}

void Piece::Add(std::span<const CVertex> ring, std::vector<Piece>& out) {
    const double area = TwiceArea(ring);
    if (area > 0) {
        out.push_back(Piece(ring));
    } else if (area < 0) { // part of a ring that crosses itself
        Ring turned(ring.rbegin(), ring.rend());
        ShiftEdgeBytes(turned, 1);
        out.push_back(Piece(turned));
    }
}

Piece::Piece(std::span<const CVertex> ring) : box(ring[0].x, ring[0].x, ring[0].y, ring[0].y) {

    for (size_t i = 0; i < ring.size(); ++i) {
        // With its ends in a fixed order a line is the same, bit for bit, for the polygons on both sides.
        const CVertex & p = ring[i], &q = ring[(i + 1) % ring.size()];
        const bool      swapped = p.x > q.x || (p.x == q.x && p.y > q.y);
        const CVertex & from = swapped ? q : p, &to = swapped ? p : q;
        const T2DVector along(PlaceOf(from), PlaceOf(to));
        const double    length = swapped ? along.Mod() : -along.Mod();
        if (length == 0)
            continue;
        const double a = along.y / length, b = -along.x / length;
        sides.push_back(
            {a, b, -(a * from.x + b * from.y), PlaceOf(from), PlaceOf(to), from, to, p.edge != 0});
        if (along.y != 0) {
            sides.back().xPerRow      = along.x / along.y;
            sides.back().valuesPerRow = (Values(to) - from) * (1 / along.y);
        }
        hard &= p.edge == 0;
        box |= PlaceOf(p);
    }
    // Two widened edges meet far outside a sharp tip: nothing reaches further than half a pixel beyond the
    // box.
    bounds = {ToInt(std::ceil(box.left - 1)), ToInt(std::ceil(box.top - 1)), ToInt(std::ceil(box.right)),
              ToInt(std::ceil(box.bottom))};
    FitPlane(ring);
}

// Through the largest triangle of the fan
void Piece::FitPlane(std::span<const CVertex> ring) {
    size_t best = 2;
    for (size_t i = 3; i < ring.size(); ++i)
        if (Turn(ring[0], ring[i - 1], ring[i]) > Turn(ring[0], ring[best - 1], ring[best]))
            best = i;
    anchor = PlaceOf(ring[0]);
    base   = ring[0];
    const T2DVector first(anchor, PlaceOf(ring[best - 1])), second(anchor, PlaceOf(ring[best]));
    const Values    toFirst = Values(ring[best - 1]) - base, toSecond = Values(ring[best]) - base;
    const double    area = Turn(ring[0], ring[best - 1], ring[best]);
    across               = (toFirst * second.y - toSecond * first.y) * (1 / area);
    down                 = (toSecond * first.x - toFirst * second.x) * (1 / area);

    // Within a hundredth of a pixel. In a sliver the plane is too steep to be followed into the soft border.
    const auto agrees = [](double miss, double a, double b) {
        return std::abs(miss) <= 0.01 * (std::abs(a) + std::abs(b)) + 1e-7;
    };
    plane = area > first.Mod() + second.Mod() && std::ranges::all_of(ring, [&](const CVertex& vertex) {
                const Values miss = OnPlane(vertex.x, vertex.y) - vertex;
                return agrees(miss.u, across.u, down.u) && agrees(miss.v, across.v, down.v) &&
                       agrees(miss.opacity, across.opacity, down.opacity);
            });
}

// The two sides that the row crosses tell all.
PieceRow Piece::GetHardRow(double y) const {
    const Side* crossed[2] = {}; // left, right
    for (const Side& side : sides)
        if ((side.from.y <= y) != (side.to.y <= y))
            crossed[side.a < 0] = &side;
    if (!crossed[0] || !crossed[1])
        return {};
    const int from = FirstPixelFrom(crossed[0]->XAt(y), -farthest, farthest),
              to   = FirstPixelFrom(crossed[1]->XAt(y), from, farthest);
    return {from, to, from, to,
            plane || from == to ? Stretch{from, to, OnPlane(from + 0.5, y), across}
                                : BetweenSides(*crossed[0], *crossed[1], y, from, to)};
}

PieceRow Piece::GetRow(int y) const {
    const double centre = y + 0.5;
    if (hard)
        return GetHardRow(centre);
    double low = box.left - 0.5, high = box.right + 0.5, wholeLow = low, wholeHigh = high;
    for (const Side& side : sides) {
        const double distance = side.b * centre + side.c; // at x = 0
        if (side.from.y == side.to.y) {
            if (side.soft ? distance <= -0.5 : side.b > 0 ? centre < side.from.y : centre >= side.from.y)
                return {};
            if (side.soft && distance < 0.5)
                wholeHigh = -HUGE_VAL;
            continue;
        }
        const double outer = side.soft ? (-0.5 - distance) / side.a : side.XAt(centre);
        const double inner = side.soft ? (0.5 - distance) / side.a : outer;
        if (side.a > 0) {
            low      = std::max(low, outer);
            wholeLow = std::max(wholeLow, inner);
        } else {
            high      = std::min(high, outer);
            wholeHigh = std::min(wholeHigh, inner);
        }
    }

    PieceRow row;
    row.from      = FirstPixelFrom(low, -farthest, farthest);
    row.to        = FirstPixelFrom(high, row.from, farthest);
    row.wholeFrom = FirstPixelFrom(wholeLow, row.from, row.to);
    row.wholeTo   = FirstPixelFrom(wholeHigh, row.wholeFrom, row.to);
    row.linear    = plane ? Stretch{row.from, row.to, OnPlane(row.from + 0.5, centre), across}
                          : BetweenSides(centre, row.from, row.to);
    return row;
}

// Of those pixels, the ones whose centres lie inside
Stretch Piece::BetweenSides(double y, int from, int to) const {
    const Side* crossed[2] = {}; // left, right
    for (const Side& side : sides)
        if (side.from.y != side.to.y && (y - side.from.y) * (y - side.to.y) <= 0)
            crossed[side.a < 0] = &side;
    if (!crossed[0] || !crossed[1])
        return {from, from};
    const int first = FirstPixelFrom(crossed[0]->XAt(y), from, to),
              end   = FirstPixelFrom(crossed[1]->XAt(y), first, to);
    return first < end ? BetweenSides(*crossed[0], *crossed[1], y, first, end) : Stretch{from, from};
}

// The values run along the two sides that the row crosses, and then along the row.
Stretch Piece::BetweenSides(const Side& left, const Side& right, double y, int from, int to) {
    const auto valuesOf = [y](const Side& side) {
        return side.fromValues + side.valuesPerRow * (y - side.from.y);
    };
    const double start = left.XAt(y);
    const Values first = valuesOf(left), step = (valuesOf(right) - first) * (1 / (right.XAt(y) - start));
    return {from, to, first + step * (from + 0.5 - start), step};
}

double Piece::GetCoverage(int x, int y) const {
    double coverage = 1;
    for (const Side& side : sides)
        if (side.soft)
            coverage *= std::clamp(side.a * (x + 0.5) + side.b * (y + 0.5) + side.c + 0.5, 0.0, 1.0);
    return coverage;
}

// Those of the nearest point of the border
Values Piece::GetNearestValues(int x, int y) const {
    const T2DDblPoint centre(x + 0.5, y + 0.5);
    double            least   = HUGE_VAL;
    Values            nearest = base;
    for (const Side& side : sides) {
        const T2DVector along(side.from, side.to), out(side.from, centre);
        const double    t =
            std::clamp((along.x * out.x + along.y * out.y) / side.from.SqrDistance(side.to), 0.0, 1.0);
        const double distance = PointBetween(side.from, side.to, t).SqrDistance(centre);
        if (distance < least) {
            least   = distance;
            nearest = side.fromValues + (side.toValues - side.fromValues) * t;
        }
    }
    return nearest;
}

T2DDblRect Piece::GetTextureBox(const CRect& pixels) const {
    std::vector<Values> extremes;
    if (plane)
        for (const CPoint& corner : T2DArrayPoint(pixels, false))
            extremes.push_back(OnPlane(corner.x, corner.y));
    else
        for (const Side& side : sides)
            extremes.insert(extremes.end(), {side.fromValues, side.toValues});
    T2DDblRect used(extremes[0].u, extremes[0].u, extremes[0].v, extremes[0].v);
    for (const Values& values : extremes)
        used |= T2DDblPoint(values.u, values.v);
    return used;
}

} // namespace Texture
