#include "platform/geometry/Curve.h"

#include "platform/geometry/Cubic.h"
#include "platform/geometry/Line.h"

#include <numbers>
#include <optional>
#include <ranges>

namespace {

constexpr int mostSteps = 1000; // of one cubic

template <class Point>
Point FromDouble(T2DDblPoint point) {
    if constexpr (std::is_same_v<Point, CPoint>)
        return point.Round();
    else
        return point;
}

template <class Rect>
Rect Enclosing(const T2DDblRect& box) {
    if constexpr (std::is_same_v<Rect, CRect>)
        return box.RoundOut();
    else
        return box;
}

// point(p) for the start and the end of each line, cubic(four points, the first control's index) for each
// cubic
template <class Curve, class OnPoint, class OnCubic>
void Walk(const Curve& curve, const T2DLtGeneral* transform, OnPoint point, OnCubic cubic) {
    const auto at = [&](size_t i) {
        const T2DDblPoint stored = curve.points[i];
        return transform ? transform->ApplyTo(stored) : stored;
    };
    T2DDblPoint last;
    for (size_t i = 0; i < curve.points.size(); ++i) {
        if (i > 0 && T2DNodeKind::StartsCubic(curve.kinds, i, curve.points.size())) {
            const T2DDblPoint control[4] = {last, at(i), at(i + 1), at(i + 2)};
            cubic(control, i);
            last = control[3];
            i += 2;
        } else {
            point(last = at(i));
        }
    }
}

// How closely a line must follow its curve: a chord that is close enough for the curve itself may still show
// at the edge of a wide line.
struct Closeness {
    double tolerance, width;
    double rounding; // may turn a piece by as much over its length

    // The largest turns between two chords. One of a leaves a gap of w a^2 / 16 more at the edge of a line
    // that is w wide, which is seen as a corner long before it is a tolerance; an end or a corner, which lies
    // across the first chord, is off by w a / 4, and shows it sooner. Beyond a radian the gap grows fast:
    // there, the mitre between two chords is a spike.
    double inBend = std::min(std::sqrt(4 * tolerance / width), 1.0), atCorner = 2 * tolerance / width;

    int GetSteps(const T2DDblPoint (&control)[4]) const {
        const T2DVector legs[] = {
            {control[0], control[1]}, {control[1], control[2]}, {control[2], control[3]}};
        const double turn = legs[0].AngleBetween(legs[1]) + legs[1].AngleBetween(legs[2]);
        return int(std::fmin(std::ceil(turn / inBend), mostSteps));
    }
};

bool TurnsBy(T2DDblPoint from, T2DDblPoint to, double angle) { // roughly, and up to a right angle
    const double ahead = from.x * to.x + from.y * to.y, aside = from.x * to.y - from.y * to.x;
    return ahead <= 0 || std::abs(aside) > angle * ahead;
}

// Does the path end at this node, or have a corner there? A control point may lie on the node, and so does
// the last point of a closed path on the first.
template <class Curve>
bool IsCorner(const Curve& curve, size_t node) {
    constexpr double smooth = 0.1;
    const auto&      points = curve.points;
    const size_t     last   = points.size() - 1;
    const auto       leg    = [&](bool ahead) {
        size_t i = node;
        for (int tries = 0; tries < 3 && points[i] == points[node]; ++tries) {
            if (i == (ahead ? last : 0) && !curve.closed)
                break;
            i = ahead ? (i == last ? 0 : i + 1) : (i == 0 ? last : i - 1);
        }
        const T2DDblPoint from = points[node], to = points[i];
        return T2DDblPoint(to.x - from.x, to.y - from.y);
    };
    const T2DDblPoint before = leg(false), after = leg(true);
    return TurnsBy({-before.x, -before.y}, after, smooth); // and where there is none
}

// Equal steps along a cubic are no equal turns: most of a slim ellipse's lie within the last step to its tip.
// So steps are halved where they turn too far. Those beside a short one are no more than twice as long: at
// the inner edge of a bend a longer one would reach past it.
//
// Answers where it turns too far for the shortest step: back on itself, or nearly.
template <class Add>
std::vector<double> AddBend(const T2DCubic& cubic, int steps, const Closeness& closeness, bool startsAtCorner,
                            bool endsAtCorner, Add add) {
    constexpr int       mostHalvings = 12;
    std::vector<double> tips;
    const auto          addStep = [&](const auto& self, double from, T2DDblPoint leaving, double to,
                             T2DDblPoint arriving, int halvings) -> void {
        const bool   atCorner = (startsAtCorner && from == 0) || (endsAtCorner && to == 1);
        const double inBend   = closeness.inBend * 1.25;
        const double most     = atCorner ? std::min(closeness.atCorner, closeness.inBend) : inBend;
        const auto   canBeStraighter = [&] { // halves turn half as far, but rounding turns them twice as far
            const double length = cubic.At(from).Distance(cubic.At(to));
            return TurnsBy(leaving, arriving, 4 * closeness.rounding / length);
        };
        if (halvings < mostHalvings && TurnsBy(leaving, arriving, most) && canBeStraighter()) {
            const double      middle = (from + to) / 2;
            const T2DDblPoint way    = cubic.GetDirection(middle);
            self(self, from, leaving, middle, way, halvings + 1);
            self(self, middle, way, to, arriving, halvings + 1);
        } else {
            if (TurnsBy(leaving, arriving, std::min(inBend, 1.0)))
                tips.push_back((from + to) / 2);
            add(to);
        }
    };
    T2DDblPoint leaving = cubic.GetDirection(0);
    for (int i = 0; i < steps; ++i) {
        const double      from = double(i) / steps, to = double(i + 1) / steps;
        const T2DDblPoint arriving = cubic.GetDirection(to);
        addStep(addStep, from, leaving, to, arriving, 0);
        leaving = arriving;
    }
    return tips;
}

// Leads the last points, from `first` on, round the tip in an arc that is lost in the tolerance. So the edge
// of a wide line is round there, as in any other bend.
template <class Points>
void RoundTip(Points& points, size_t first, T2DDblPoint tip, const Closeness& closeness) {
    using Point         = typename Points::value_type;
    const double radius = closeness.tolerance / 4;
    const auto   isNear = [&](const Point& point) { return tip.Distance(point) < closeness.tolerance; };
    const auto   node   = points.begin() + first - 1; // where it lies on the tip, that may be a corner
    const auto   start  = std::find_if(node, points.end(), isNear);
    const auto   end    = std::find_if_not(start, points.end(), isNear);
    if (radius < 4 * closeness.rounding || start == node || start == end || end == points.end())
        return;
    const T2DVector in(start[-1], tip), out(tip, *end);
    const double    turn = std::atan2(in.x * out.y - in.y * out.x, in.x * out.x + in.y * out.y);
    const int       steps =
        1 + int(std::ceil(std::abs(turn) / std::max(closeness.inBend, 3 * closeness.rounding / radius)));
    const double       from = std::atan2(in.y, in.x) - std::copysign(std::numbers::pi / 2, turn);
    std::vector<Point> arc;
    for (int i = 0; i <= steps; ++i) {
        const double angle = from + turn * i / steps;
        arc.push_back(
            FromDouble<Point>({tip.x + radius * std::cos(angle), tip.y + radius * std::sin(angle)}));
    }
    points.insert(points.erase(start, end), arc.begin(), arc.end());
}

// Appends.
template <class Curve, class Points>
void Flatten(const Curve& curve, Points& out, double tolerance, const T2DLtGeneral* transform,
             const std::optional<T2DDblRect>& visible, double width = 0) {
    using Point        = typename Points::value_type;
    const size_t first = out.size();
    tolerance          = std::max(1e-12, std::abs(tolerance));
    std::optional<Closeness> wide;
    if (std::abs(width) > 4 * tolerance) // edges of others are as close as the curve
        wide = {tolerance, std::abs(width), std::is_same_v<Point, CPoint> ? 0.7 : 0};

    const auto addPoint = [&](T2DDblPoint point) { out.push_back(FromDouble<Point>(point)); };
    const auto addCubic = [&](const T2DDblPoint(&control)[4], size_t node) {
        const T2DCubic cubic(control);
        const bool     hidden = visible && T2DCubic::IsBeyondOneSide(control, *visible);
        const int      steps  = hidden ? 1 : cubic.GetSteps(tolerance, mostSteps);
        if (wide && !hidden) {
            const Point  end    = FromDouble<Point>(control[3]);
            const size_t before = out.size();
            const auto   tips   = AddBend(cubic, std::max(steps, wide->GetSteps(control)), *wide,
                                          IsCorner(curve, node - 1), IsCorner(curve, node + 2), [&](double t) {
                                          const Point point = t == 1 ? end : FromDouble<Point>(cubic.At(t));
                                          if (point != out.back()) // rounding may give a point twice
                                              out.push_back(point);
                                      });
            for (const double t : tips)
                RoundTip(out, before, cubic.At(t), *wide);
            return;
        }
        const double step = 1.0 / steps;
        out.resize(out.size() + steps);
        Point* const added = out.data() + out.size() - steps;
        for (int i = 0; i < steps - 1; ++i)
            added[i] = FromDouble<Point>(cubic.At((i + 1) * step));
        added[steps - 1] = FromDouble<Point>(control[3]);
        if constexpr (std::is_same_v<Point, CPoint>) // here too
            out.resize(std::unique(added - 1, added + steps) - out.data());
    };
    Walk(curve, transform, addPoint, addCubic);
    if (curve.closed && out.size() > first && out[first] != out.back())
        out.push_back(out[first]);
}

std::optional<T2DDblRect> Widened(const CRect* clip, double width) {
    if (!clip)
        return {};
    T2DDblRect rect(*clip);
    rect.NormalizeRect();
    width = std::abs(width);
    return T2DDblRect(rect.left - width, rect.right + width, rect.top - width, rect.bottom + width);
}

// A box that starts as nothing
struct Bounds {
    std::optional<T2DDblRect> box;

    void Add(T2DDblPoint point) {
        box = box ? * box |= point : T2DDblRect(point.x, point.x, point.y, point.y);
    }

    // The points where a t³ + b t² + c t turns back
    void AddExtremes(const T2DCubic& cubic, double a, double b, double c) {
        const double discriminant = b * b - 3 * a * c;
        if (!(discriminant >= 0))
            return;
        const double q = -(b + std::copysign(std::sqrt(discriminant), b));
        for (const auto& [part, whole] : {std::pair(q, 3 * a), std::pair(c, q)})
            if (std::abs(part) < std::abs(whole)) // a host may have division by zero trapped
                if (const double t = part / whole; t > 0 && t < 1)
                    Add(cubic.At(t));
    }

    template <class Curve>
    void AddCurve(const Curve& curve, const T2DLtGeneral* transform) {
        const auto addCubic = [&](const T2DDblPoint(&control)[4], size_t) {
            const T2DCubic cubic(control);
            Add(control[3]);
            AddExtremes(cubic, cubic.a.x, cubic.b.x, cubic.c.x);
            AddExtremes(cubic, cubic.a.y, cubic.b.y, cubic.c.y);
        };
        Walk(
            curve, transform, [&](T2DDblPoint point) { Add(point); }, addCubic);
    }

    template <class Curve>
    void AddNodes(const Curve& curve) {
        for (const auto& point : curve.points)
            Add(point);
    }

    T2DDblRect Get() const { return box.value_or(T2DDblRect()); }
};

} // namespace

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::StartCurve(Point point) {
    points.clear();
    kinds.clear();
    closed = false;
    AddLine(point);
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::AddLine(Point point) {
    points.push_back(point);
    kinds.push_back(T2DNodeKind::onCurve);
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::AddPolyline(const Point* added, int count) {
    if (!added || count <= 0)
        return;
    points.insert(points.end(), added, added + count);
    kinds.resize(points.size(), T2DNodeKind::onCurve);
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::AddCubic(Point control1, Point control2, Point end, int type1,
                                               int type2, bool) {
    using namespace T2DNodeKind;
    if (points.empty())
        AddLine(control1);
    points.insert(points.end(), {control1, control2, end});
    kinds.insert(kinds.end(), {BYTE(control | (type1 & ~mask)), BYTE(control | (type2 & ~mask)), cubicEnd});
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::AddClose() {
    if (!points.empty() && points.front() != points.back())
        AddLine(points.front());
    closed = true;
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::Transform(const T2DLtGeneral& transform) {
    const T2DLtGeneral map = transform;
    for (Point& point : points)
        point = map.ApplyTo(point);
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::AppendEllipse(T2DDblSize radii, TCAngle start, TCAngle sweep,
                                                    Point centre, bool close) {
    constexpr int    quarter   = 9000;
    constexpr double toRadians = std::numbers::pi / (2 * quarter);
    const int        turned    = std::clamp(sweep.Get(), -4 * quarter, 4 * quarter);
    const int        pieces    = (std::abs(turned) + quarter - 1) / quarter;
    const double     step      = double(turned) / std::max(pieces, 1);
    const double     handle    = 4.0 / 3 * std::tan(step * toRadians / 4);
    const bool       whole     = std::abs(turned) == 4 * quarter;

    // The start of a piece, moved along its tangent
    const auto at = [&](int piece, double along) {
        const auto turn = T2DLtRotate::Radians(
            (start.Get() % (4 * quarter) + step * (whole ? piece % 4 : piece)) * toRadians);
        const double cos = turn.m11, sin = turn.m12;
        return FromDouble<Point>(
            {centre.x + radii.cx * (sin + along * cos), centre.y - radii.cy * (cos - along * sin)});
    };

    const bool alone = points.empty();
    if (alone || points.back() != at(0, 0))
        AddLine(at(0, 0));
    for (int piece = 0; piece < pieces; ++piece)
        AddCubic(at(piece, handle), at(piece + 1, -handle), at(piece + 1, 0));
    if (close || (alone && whole))
        AddClose();
}

template <class Point, class Points, class Rect>
bool T2DCurveOf<Point, Points, Rect>::IsControl(int index) const {
    return size_t(index) < kinds.size() && (kinds[index] & T2DNodeKind::mask) == T2DNodeKind::control;
}

template <class Point, class Points, class Rect>
bool T2DCurveOf<Point, Points, Rect>::operator==(const T2DCurveOf& other) const {
    return closed == other.closed && points == other.points && kinds == other.kinds;
}

template <class Point, class Points, class Rect>
Rect T2DCurveOf<Point, Points, Rect>::GetBBox(const T2DLtGeneral* transform) const {
    Bounds bounds;
    bounds.AddCurve(*this, transform);
    return Enclosing<Rect>(bounds.Get());
}

template <class Point, class Points, class Rect>
Rect T2DCurveOf<Point, Points, Rect>::GetApproxBBox() const {
    Bounds bounds;
    bounds.AddNodes(*this);
    return Enclosing<Rect>(bounds.Get());
}

template <class Point, class Points, class Rect>
bool T2DCurveOf<Point, Points, Rect>::BendsWithin(double radius) const {
    bool tight = false;
    Walk(
        *this, nullptr, [](T2DDblPoint) {},
        [&](const T2DDblPoint(&control)[4], size_t) {
        tight = tight || T2DCubic(control).BendsWithin(radius);
        });
    return tight;
}

template <class Point, class Points, class Rect>
Points T2DCurveOf<Point, Points, Rect>::GetPoints() const {
    Points flat;
    ExpandAdaptive(&flat, 1);
    return flat;
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::ExpandAdaptive(Points* out, double tolerance,
                                                     const T2DLtGeneral* transform) const {
    out->clear();
    Flatten(*this, *out, tolerance, transform, {});
}

template <class Point, class Points, class Rect>
void T2DCurveOf<Point, Points, Rect>::ExpandToDevice(Points* out, double tolerance, double width,
                                                     const CRect* clip) const {
    out->clear();
    Flatten(*this, *out, tolerance, nullptr, Widened(clip, width), width);
}

template <class Curve>
void T2DPolyCurveOf<Curve>::Add(Curve curve) {
    curves.push_back(std::move(curve));
}

template <class Curve>
void T2DPolyCurveOf<Curve>::Transform(const T2DLtGeneral& transform) {
    for (Curve& curve : curves)
        curve.Transform(transform);
}

template <class Curve>
bool T2DPolyCurveOf<Curve>::IsEmpty() const {
    return std::ranges::all_of(curves, [](const Curve& curve) { return curve.points.empty(); });
}

template <class Curve>
bool T2DPolyCurveOf<Curve>::IsClosed() const {
    return !curves.empty() && std::ranges::all_of(curves, [](const Curve& curve) { return curve.closed; });
}

template <class Curve>
bool T2DPolyCurveOf<Curve>::operator==(const T2DPolyCurveOf& other) const {
    return curves == other.curves;
}

void T2DPolyCurve::AddRect(const CRect& rect) { AddCurves(T2DArrayPoint(rect, true), nullptr); }

void T2DPolyCurve::AddCurves(const T2DArrayPoint& points, const std::vector<int>* counts) {
    const T2DPolyPolygon polygons = counts ? T2DPolyPolygon(points, *counts) : T2DPolyPolygon(points);
    polygons.ForEachPolygon([&](std::span<const CPoint> polygon) {
        T2DCurve& curve = curves.emplace_back();
        curve.AddPolyline(polygon.data(), int(polygon.size()));
        curve.closed = polygon.size() > 1 && polygon.front() == polygon.back();
    });
}

bool T2DPolyCurve::IsRect() const {
    if (curves.size() != 1)
        return false;
    const T2DCurve& curve = curves[0];
    const int       count = int(curve.points.size());
    return (count == 5 || (count == 4 && curve.closed)) && !curve.IsControl(1) && !curve.IsControl(2) &&
           T2DArrayPoint(curve.points.data(), count).IsRect();
}

CRect T2DPolyCurve::GetBBox(const T2DLtGeneral* transform) const {
    Bounds bounds;
    for (const T2DCurve& curve : curves)
        bounds.AddCurve(curve, transform);
    return bounds.Get().RoundOut();
}

CRect T2DPolyCurve::GetApproxBBox() const {
    Bounds bounds;
    for (const T2DCurve& curve : curves)
        bounds.AddNodes(curve);
    return bounds.Get().Round();
}

void T2DPolyCurve::ExpandAdaptive(T2DPolyPolygon* out, double tolerance) const {
    ExpandToDevice(out, tolerance, 0, nullptr);
}

void T2DPolyCurve::ExpandToDevice(T2DPolyPolygon* out, double tolerance, double width,
                                  const CRect* clip) const {
    out->RemoveAll();
    const auto visible = Widened(clip, width);
    for (const T2DCurve& curve : curves) {
        const size_t before = out->points.size();
        Flatten(curve, out->points, tolerance, nullptr, visible, width);
        if (out->points.size() > before)
            out->counts.push_back(int(out->points.size() - before));
    }
}

void T2DPolyPolyCurve::Add(Kernel::CPtr<T2DPolyCurve> curve) {
    if (curve)
        curves.push_back(std::move(curve));
}

void T2DPolyPolyCurve::Transform(const T2DLtGeneral& transform) {
    for (Kernel::CPtr<T2DPolyCurve>& curve : curves) {
        if (curve->GetRefCount() > 1) // its other owners keep it as it is
            curve = Kernel::MakePtr<T2DPolyCurve>(*curve);
        curve->Transform(transform);
    }
}

void T2DPolyPolyCurve::ExpandAdaptive(T2DOutline* out, double tolerance) const {
    out->items.resize(curves.size());
    for (size_t i = 0; i < curves.size(); ++i) {
        curves[i]->ExpandAdaptive(&out->items[i].polygons, tolerance);
        out->items[i].closed = curves[i]->IsClosed();
    }
}

bool T2DPolyPolyCurve::IsEmpty() const {
    return std::ranges::all_of(curves, [](const auto& curve) { return curve->IsEmpty(); });
}

bool T2DPolyPolyCurve::IsClosed() const {
    return !curves.empty() &&
           std::ranges::all_of(curves, [](const auto& curve) { return curve->IsClosed(); });
}

template class T2DCurveOf<CPoint, T2DArrayPoint, CRect>;
template class T2DCurveOf<T2DDblPoint, T2DArrayDblPoint, T2DDblRect>;
template class T2DPolyCurveOf<T2DCurve>;
template class T2DPolyCurveOf<T2DDblCurve>;
