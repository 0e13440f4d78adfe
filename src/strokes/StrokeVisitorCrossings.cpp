// Where the legs of a corner lie on each other, each keeps what is nearer to its own centre line. Between
// straight legs that is the line that halves the corner.
#include "src/strokes/StrokeVisitorFilled.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

using Texture::CPolygon;
using Leg = std::vector<CPolygon>;

struct HalfPlane {
    T2DDblPoint on;
    T2DDblSize  inwards; // of length 1

    HalfPlane(T2DDblPoint point, T2DDblSize normal, double shift)
        : on(point.x + shift * normal.cx, point.y + shift * normal.cy), inwards(normal) {}

    HalfPlane GetOtherSide() const { return {on, {-inwards.cx, -inwards.cy}, 0}; }
};

// Without vertices if next to nothing is left
CPolygon Clip(CPolygon polygon, const HalfPlane& side) {
    constexpr double least = 0.02; // of a pixel
    polygon.SetClipped(side.on, side.inwards);
    if (std::abs(GetTwiceArea(polygon)) < least)
        polygon.n = 0;
    return polygon;
}

// How far across the stroke the places in a polygon lie: 0 on the centre line, 1 on its borders
struct Distance {
    T2DDblPoint from;
    double      atFrom;
    T2DDblSize  slope;

    explicit Distance(const CPolygon& polygon) : from(PlaceOf(polygon.v[0])), atFrom(Of(polygon.v[0])) {
        int last = 2;
        for (int i = 3; i < polygon.n; ++i)
            if (std::abs(GetArea(polygon, i)) > std::abs(GetArea(polygon, last)))
                last = i;
        const T2DVector a(from, PlaceOf(polygon.v[last - 1])), b(from, PlaceOf(polygon.v[last]));
        const double    toA = Of(polygon.v[last - 1]) - atFrom, toB = Of(polygon.v[last]) - atFrom,
                     area = GetArea(polygon, last);
        slope             = {(toA * b.y - toB * a.y) / area, (toB * a.x - toA * b.x) / area};
    }

    double At(T2DDblPoint point) const {
        return atFrom + (point.x - from.x) * slope.cx + (point.y - from.y) * slope.cy;
    }

private:
    static double Of(const Texture::CVertex& vertex) { return std::abs(2 * vertex.v - 1); }
    static double GetArea(const CPolygon& polygon, int last) {
        return T2DWinding::Cross(PlaceOf(polygon.v[0]), PlaceOf(polygon.v[last - 1]),
                                 PlaceOf(polygon.v[last]));
    }
};

T2DDblRect GetBox(const CPolygon& polygon) {
    T2DDblRect box(polygon.v[0].x, polygon.v[0].x, polygon.v[0].y, polygon.v[0].y);
    for (int i = 1; i < polygon.n; ++i)
        box |= PlaceOf(polygon.v[i]);
    return box;
}

// Towards `other`, from where it is as near to its centre line as `polygon`
HalfPlane GetSeam(const CPolygon& polygon, const CPolygon& other) {
    const Distance   a(polygon), b(other);
    const T2DDblSize slope(a.slope.cx - b.slope.cx, a.slope.cy - b.slope.cy);
    const double     length = slope.Length();
    return {b.from, {slope.cx / length, slope.cy / length}, (b.atFrom - a.At(b.from)) / length};
}

// A polygon has room for 16 corners, and each cut may add one.
void MakeRoomForCorners(Leg& pieces) {
    constexpr int most = 12;
    for (size_t i = 0; i < pieces.size(); ++i)
        while (pieces[i].n > most) {
            const CPolygon    whole = pieces[i];
            const T2DDblPoint from  = PlaceOf(whole.v[0]);
            const HalfPlane   side(from, GetNormal(from, PlaceOf(whole.v[whole.n / 2]), 1), 0);
            const CPolygon    one = Clip(whole, side), other = Clip(whole, side.GetOtherSide());
            if (one.n == 0 || other.n == 0)
                break;
            pieces[i] = one;
            pieces.push_back(other);
        }
}

// Takes from the pieces of a polygon what `other` covers beyond the seam. Soft borders cover their pixels
// only in part, and so do not count.
void CutBack(Leg& pieces, const CPolygon& other, const HalfPlane& seam) {
    const double turn = GetTwiceArea(other) > 0 ? 1 : -1;
    Leg          left;
    MakeRoomForCorners(pieces);
    for (const CPolygon& piece : pieces) {
        const size_t before = left.size();
        CPolygon     inside = piece;
        const auto   cutAt  = [&](const HalfPlane& side) {
            if (const CPolygon outside = Clip(inside, side.GetOtherSide()); outside.n > 0)
                left.push_back(outside);
            inside = Clip(inside, side);
        };
        cutAt(seam);
        for (int i = 0; i < other.n && inside.n > 0; ++i)
            if (const T2DDblPoint from = PlaceOf(other.v[i]), to = PlaceOf(other.v[(i + 1) % other.n]);
                from != to)
                cutAt({from, GetNormal(from, to, -turn), EdgeOf(other, i) ? 0.5 : 0});
        if (inside.n == 0) {
            left.resize(before);
            left.push_back(piece);
        }
    }
    pieces = std::move(left);
}

Leg CutBack(const Leg& leg, const Leg& other, bool isFirst) {
    // A seam through the centres of many pixels, as at a corner on a whole one, would by rounding leave some
    // of them to both legs or to none.
    constexpr double aside = 0.01, overlap = 0.001;

    std::vector<std::pair<T2DDblRect, const CPolygon*>> others;
    for (const CPolygon& polygon : other)
        if (polygon.IsConvex())
            others.emplace_back(GetBox(polygon), &polygon);

    Leg result;
    for (const CPolygon& polygon : leg) {
        Leg        pieces = {polygon};
        T2DDblRect box; // of what can be cut
        if (polygon.IsConvex())
            box = GetBox(polygon);
        for (const auto& [boxOfOther, nearer] : others) {
            if ((box & boxOfOther).IsEmpty())
                continue;
            const HalfPlane seam =
                isFirst ? GetSeam(polygon, *nearer) : GetSeam(*nearer, polygon).GetOtherSide();
            CutBack(pieces, *nearer, {seam.on, seam.inwards, isFirst ? aside + overlap : -aside});
        }
        result.insert(result.end(), pieces.begin(), pieces.end());
    }
    return result;
}

} // namespace

const Leg& CStrokeVisitor_Filled::GetPolygonsWithoutCrossings(Leg& changed) const {
    if (crossings.empty())
        return polygons;

    // Legs, and between them what fills the corners
    std::vector<Leg> parts;
    size_t           from = 0;
    const auto       add  = [&](size_t to) {
        parts.emplace_back(polygons.begin() + from, polygons.begin() + to);
        from = to;
    };
    add(firstPair);
    for (const Crossing& crossing : crossings) {
        add(firstPair + crossing.end);
        add(crossing.start ? firstPair + crossing.start : polygons.size());
    }
    add(polygons.size());

    for (size_t i = 0; i < crossings.size(); ++i)
        crossings[i].Untangle(parts[2 * i + 1], parts[crossings[i].start ? 2 * i + 3 : 1]);

    changed.clear();
    for (const Leg& part : parts)
        changed.insert(changed.end(), part.begin(), part.end());
    return changed;
}

void CStrokeVisitor_Filled::Crossing::Untangle(Leg& first, Leg& second) const {
    const auto isWithin = [&](double distance) {
        return
            [=, this](const Texture::CVertex& vertex) { return PlaceOf(vertex).Distance(corner) < distance; };
    };
    const auto isFar = [&](const CPolygon& polygon) { // curves may bend towards each other
        return std::none_of(polygon.v, polygon.v + polygon.n, isWithin(2 * reach));
    };
    const auto isShort = [&](const Leg& leg) { // as where a hand halts on a tablet
        return std::ranges::all_of(leg, [&](const CPolygon& polygon) {
            return std::all_of(polygon.v, polygon.v + polygon.n, isWithin(1.5 * halfWidth));
        });
    };
    if (isShort(first) || isShort(second))
        return;

    const bool isOne = &first == &second; // round a closed stroke
    const auto end =
        std::find_if(first.rbegin(), first.rend() - (isOne ? first.size() / 2 : 0), isFar).base();
    const Leg before(end, first.end());
    first.erase(end, first.end());
    const auto start = std::ranges::find_if(second, isFar);
    const Leg  after(second.begin(), start);
    second.erase(second.begin(), start);

    const Leg firstCut = CutBack(before, after, true), secondCut = CutBack(after, before, false);
    first.insert(first.end(), firstCut.begin(), firstCut.end());
    second.insert(second.begin(), secondCut.begin(), secondCut.end());
}

} // namespace TovixGDI
