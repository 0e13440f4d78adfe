#include "platform/gdi/Pens.h"

#include "platform/geometry/Line.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace TovixDC {

namespace {

constexpr double pixelTolerance = 0.1;
constexpr double mostDashes     = 10000; // of one shape; more would be a grey line anyway
constexpr size_t pointsInBatch  = 1 << 17;

double GetLargestScale(const T2DLtGeneral& transform) {
    const T2DLtScale scale = transform.GetScale();
    return std::max(scale.GetX(), scale.GetY());
}

Figures CutIntoDashes(Figures figures, const std::vector<double>& dashes) {
    double length = 0;
    for (const Figure& figure : figures)
        for (size_t i = 1; i < figure.points.size(); ++i)
            length += figure.points[i].Distance(figure.points[i - 1]);
    const double period = std::accumulate(dashes.begin(), dashes.end(), 0.0);
    if (!(period > 0 && length / period * dashes.size() <= 2 * mostDashes))
        return figures;

    Figures cut;
    for (const Figure& figure : figures) {
        size_t index = 0; // even: the pen is down
        double left  = dashes[0];
        cut.emplace_back().points.push_back(figure.points[0]);
        for (size_t i = 1; i < figure.points.size(); ++i) {
            const T2DDblPoint from = figure.points[i - 1], to = figure.points[i];
            const double      step = from.Distance(to);
            for (; left < step; left += dashes[++index % dashes.size()])
                (index % 2 ? cut.emplace_back() : cut.back())
                    .points.push_back(PointBetween(from, to, left / step));
            left -= step;
            if (index % 2 == 0)
                cut.back().points.push_back(to);
        }
    }
    return cut;
}

// In logical units
Figures GetTrack(const State& state, const T2DPolyDblCurve& shape) {
    Figures track = Flatten(shape, {}, pixelTolerance / std::max(GetLargestScale(state.ToDevice()), 1e-9));
    return state.pen->style & PS_GEOMETRIC ? CutIntoDashes(std::move(track), GetDashes(*state.pen)) : track;
}

// A piece for each stretch, corner and end. All turn the same way, so that filling by winding unites them.
class Outliner {
public:
    using Taker = std::function<bool(const Figures&)>;

    Outliner(const State& state, size_t trackPoints, const Taker& taker)
        : take(taker), toDevice(state.ToDevice()), half(state.pen->width / 2),
          cap(state.pen->style & PS_ENDCAP_MASK), join(state.pen->style & PS_JOIN_MASK),
          miterLimit(state.miterLimit) {
        // Thousands of large discs get fewer corners each.
        const double radius = half * GetLargestScale(toDevice);
        const double wanted = std::numbers::pi * std::sqrt(radius / (2 * pixelTolerance));
        roundSteps = std::clamp(ToInt(std::min(wanted, 2.0 * pointsInBatch / trackPoints)) + 1, 8, 128);
    }

    void AddFigure(Figure figure) {
        T2DArrayDblPoint& points = figure.points;
        points.erase(std::unique(points.begin(), points.end()), points.end());
        const size_t last = points.size() - 1;
        if (last == 0) { // a dot
            AddEnd(points[0], {1, 0});
            AddEnd(points[0], {-1, 0});
            return;
        }

        const auto along = [&](size_t i) {
            T2DVector way(points[i], points[i + 1]);
            way.Normalize();
            return T2DDblPoint(way.x, way.y);
        };
        for (size_t i = 0; i < last && goesOn; ++i) {
            const T2DDblPoint way = along(i);
            Add({At(points[i], way, 0, 1), At(points[i + 1], way, 0, 1), At(points[i + 1], way, 0, -1),
                 At(points[i], way, 0, -1)});
            if (i > 0 || figure.closed)
                AddCorner(points[i], along(i ? i - 1 : last - 1), way);
        }
        if (!figure.closed) {
            AddEnd(points[0], {-along(0).x, -along(0).y});
            AddEnd(points[last], along(last - 1));
        }
    }

    void HandOver() {
        goesOn = goesOn && (pieces.empty() || take(Flatten(ToCurves(pieces), toDevice, pixelTolerance)));
        pieces.clear();
        pointsHeld = 0;
    }

private:
    // Ahead and aside, in half widths
    T2DDblPoint At(T2DDblPoint point, T2DDblPoint way, double ahead, double aside) const {
        return {point.x + half * (way.x * ahead + way.y * aside),
                point.y + half * (way.y * ahead - way.x * aside)};
    }

    void Add(std::vector<T2DDblPoint> ring) {
        double turn = 0;
        for (size_t i = 2; i < ring.size(); ++i)
            turn += (ring[i - 1].x - ring[0].x) * (ring[i].y - ring[0].y) -
                    (ring[i - 1].y - ring[0].y) * (ring[i].x - ring[0].x);
        if (turn < 0)
            std::ranges::reverse(ring);
        if (pointsHeld >= pointsInBatch)
            HandOver();
        pointsHeld += ring.size();
        Figure& piece = pieces.emplace_back();
        piece.points.swap(ring);
        piece.closed = true;
    }

    void AddDisc(T2DDblPoint centre) {
        std::vector<T2DDblPoint> ring;
        for (int i = 0; i < roundSteps; ++i) {
            const double angle = 2 * std::numbers::pi * i / roundSteps;
            ring.push_back(At(centre, {1, 0}, std::cos(angle), std::sin(angle)));
        }
        Add(std::move(ring));
    }

    void AddEnd(T2DDblPoint end, T2DDblPoint outward) {
        if (cap == PS_ENDCAP_SQUARE)
            Add({At(end, outward, 0, 1), At(end, outward, 1, 1), At(end, outward, 1, -1),
                 At(end, outward, 0, -1)});
        else if (cap != PS_ENDCAP_FLAT)
            AddDisc(end);
    }

    void AddCorner(T2DDblPoint corner, T2DDblPoint in, T2DDblPoint out) {
        const double cosine = in.x * out.x + in.y * out.y, sine = in.x * out.y - in.y * out.x;
        const double outer  = sine > 0 ? 1 : -1;
        const bool   slight = cosine > std::cos(2 * std::numbers::pi / roundSteps);
        if (join == PS_JOIN_MITER && (1 + cosine) * miterLimit * miterLimit >= 2)
            Add({corner, At(corner, in, 0, outer), At(corner, in, std::abs(sine) / (1 + cosine), outer),
                 At(corner, out, 0, outer)});
        else if (join == PS_JOIN_ROUND && !slight)
            AddDisc(corner);
        else
            Add({corner, At(corner, in, 0, outer), At(corner, out, 0, outer)});
    }

    const Taker& take;
    Figures      pieces;
    size_t       pointsHeld = 0;
    bool         goesOn     = true;

    T2DLtGeneral toDevice;
    double       half;
    DWORD        cap, join;
    double       miterLimit;
    int          roundSteps;
};

} // namespace

bool IsThin(const Pen& pen, const T2DLtGeneral& toDevice) {
    return !(pen.width * GetLargestScale(toDevice) > 1.5);
}

bool IsRound(const T2DLtGeneral& toDevice, double share) {
    const T2DLtScale sides = toDevice.GetScale();
    return std::abs(sides.GetX() - sides.GetY()) < share * toDevice.ApplyTo(1.0) &&
           std::abs(toDevice.GetShearX()) < share;
}

std::vector<double> GetDashes(const Pen& pen) {
    const int style = pen.style & PS_STYLE_MASK;
    if (style == PS_USERSTYLE)
        return {pen.dashes.begin(), pen.dashes.end()};
    if (style < PS_DASH || style > PS_DASHDOTDOT)
        return {};

    static const std::vector<double> cosmetic[]  = {{18, 6}, {3, 3}, {9, 6, 3, 6}, {9, 3, 3, 3, 3, 3}};
    static const std::vector<double> geometric[] = {{3, 1}, {1, 1}, {3, 1, 1, 1}, {3, 1, 1, 1, 1, 1}};
    if (!(pen.style & PS_GEOMETRIC))
        return cosmetic[style - PS_DASH];

    // Ends that stick out do so at the cost of the dash, not of the gap.
    const double        ends   = (pen.style & PS_ENDCAP_MASK) == PS_ENDCAP_FLAT ? 0 : 1;
    std::vector<double> dashes = geometric[style - PS_DASH];
    for (size_t i = 0; i < dashes.size(); ++i)
        dashes[i] = (dashes[i] + (i % 2 ? ends : -ends)) * pen.width;
    return dashes;
}

Figures GetPenTrack(const State& state, const T2DPolyDblCurve& shape) {
    const bool dashed = state.pen->style & PS_GEOMETRIC && !GetDashes(*state.pen).empty();
    return Flatten(dashed ? ToCurves(GetTrack(state, shape)) : shape, state.ToDevice(), pixelTolerance);
}

void OutlinePen(const State& state, const T2DPolyDblCurve& shape,
                const std::function<bool(const Figures&)>& take) {
    Figures track  = GetTrack(state, shape);
    size_t  points = 1;
    for (const Figure& figure : track)
        points += figure.points.size();
    Outliner outliner(state, points, take);
    for (Figure& figure : track)
        outliner.AddFigure(std::move(figure));
    outliner.HandOver();
}

} // namespace TovixDC
