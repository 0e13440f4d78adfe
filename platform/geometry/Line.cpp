#include "platform/geometry/Line.h"

#include <algorithm>
#include <numbers>

namespace {

double FromZeroToWholeTurn(double angle) { return angle < 0 ? angle + 2 * std::numbers::pi : angle + 0.0; }

// The parameter of the point of the endless line that is nearest
double FootParameter(const T2DLine& line, T2DDblPoint point) {
    const T2DVector along(line.a, line.b), out(line.a, point);
    const double    squared = line.a.SqrDistance(line.b);
    return squared > 0 ? (along.x * out.x + along.y * out.y) / squared : 0;
}

} // namespace

T2DVector::T2DVector(double antiClockwise, double length)
    : x(length * std::cos(antiClockwise)), y(length * std::sin(antiClockwise)) {}

void T2DVector::Normalize() {
    const double length = Mod();
    if (length > 0) {
        x /= length;
        y /= length;
    }
}

double T2DVector::ClockwiseAngle() const { return FromZeroToWholeTurn(std::atan2(0 - y, x)); }
double T2DVector::AntiClockwiseAngle() const { return FromZeroToWholeTurn(std::atan2(y, x)); }

double T2DVector::AngleBetween(const T2DVector& other) const {
    return std::atan2(std::abs(x * other.y - y * other.x), x * other.x + y * other.y);
}

bool T2DStraightLine::SetFinite(T2DDblPoint from, T2DDblPoint to, double tolerance) {
    *this = {from, to};
    return from.Distance(to) > tolerance;
}

double T2DStraightLine::GetAngle() const { return std::atan2(b.y - a.y, b.x - a.x); }
double T2DStraightLine::Distance(T2DDblPoint point) const { return Foot(point).Distance(point); }

double T2DStraightLine::SegmentDistance(T2DDblPoint point) const {
    return GetParametricPoint(std::clamp(FootParameter(*this, point), 0.0, 1.0)).Distance(point);
}

T2DDblPoint T2DStraightLine::Foot(T2DDblPoint point) const {
    return GetParametricPoint(FootParameter(*this, point));
}

T2DStraightLine T2DStraightLine::Parallel(double distance) const {
    T2DVector outward = T2DVector(a, b).CWPerpendicular();
    outward.Normalize();
    const T2DDblSize shift(outward.x * distance, outward.y * distance);
    return {{a.x + shift.cx, a.y + shift.cy}, {b.x + shift.cx, b.y + shift.cy}};
}

// The tolerance is the sine of the angle below which lines count as parallel.
bool T2DStraightLine::Intersect(const T2DStraightLine& other, T2DDblPoint* crossing, double tolerance) const {
    const T2DVector mine(a, b), theirs(other.a, other.b), between(a, other.a);
    const double    cross = mine.x * theirs.y - mine.y * theirs.x;
    if (!(std::abs(cross) > std::abs(tolerance) * mine.Mod() * theirs.Mod()))
        return false;
    if (crossing)
        *crossing = GetParametricPoint((between.x * theirs.y - between.y * theirs.x) / cross);
    return true;
}

namespace T2DGeometry {

int    CalcDist(CPoint a, CPoint b) { return RoundHalfUp(T2DDblPoint(a).Distance(b)); }
int    IDist(CPoint a, CPoint b) { return CalcDist(a, b); }
double CalcAngleFloat(CPoint to, CPoint from) { return T2DVector(from, to).ClockwiseAngle(); }

bool Intersection(const T2DLine& a, const T2DLine& b, T2DDblPoint* crossing) {
    return a.Intersect(b, crossing);
}

// Liang and Barsky: each side narrows the range of the parameter.
bool ClipToRect(T2DDblPoint* from, T2DDblPoint* to, const T2DDblRect& rect) {
    if (!from->IsFinite() || !to->IsFinite())
        return false;
    double     enter = 0, leave = 1;
    const auto narrow = [&](double start, double step, double low, double high) {
        if (step == 0)
            return start >= low && start <= high;
        enter = std::max(enter, ((step > 0 ? low : high) - start) / step);
        leave = std::min(leave, ((step > 0 ? high : low) - start) / step);
        return enter <= leave;
    };
    const T2DLine line(*from, *to);
    if (!narrow(from->x, to->x - from->x, rect.left, rect.right) ||
        !narrow(from->y, to->y - from->y, rect.top, rect.bottom))
        return false;
    if (enter > 0)
        *from = line.GetParametricPoint(enter);
    if (leave < 1)
        *to = line.GetParametricPoint(leave);
    return true;
}

void GetTilesByCount(std::vector<CRect>* tiles, const CRect& area, int columns, int rows) {
    const int64_t width = int64_t(area.right) - area.left, height = int64_t(area.bottom) - area.top;
    if (width <= 0 || height <= 0 || columns <= 0)
        return;
    const auto x = [&](int column) { return int(area.left + width * column / columns); };
    const auto y = [&](int row) { return int(area.top + height * row / rows); };
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            tiles->emplace_back(x(column), y(row), x(column + 1), y(row + 1));
}

void GetTilesBySize(std::vector<CRect>* tiles, const CRect& area, int width, int height) {
    const auto count = [](double length, int size) { return ToInt(std::ceil(length / size)); };
    if (width > 0 && height > 0)
        GetTilesByCount(tiles, area, count(double(area.right) - area.left, width),
                        count(double(area.bottom) - area.top, height));
}

} // namespace T2DGeometry

namespace {

// Whole units turn the short pieces of a fine curve this way and that, and an offset makes much of it.
void DropFinePieces(T2DArrayDblPoint& points, double longest) {
    if (points.size() < 3)
        return;
    size_t kept = 1;
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const T2DVector in(points[kept - 1], points[i]), out(points[i], points[i + 1]);
        if (in.Mod() >= longest || in.x * out.x + in.y * out.y < 0.99 * in.Mod() * out.Mod())
            points[kept++] = points[i];
    }
    points[kept++] = points.back();
    points.resize(kept);
}

} // namespace

void T2DLineExpander::GenerateOffsetPolyline(const T2DArrayDblPoint& line, bool closed, double offset,
                                             T2DArrayDblPoint* out) const {
    T2DArrayDblPoint points = line;
    std::erase_if(points, [](T2DDblPoint point) { return !point.IsFinite(); });
    points.Clean(1, 0);
    if (closed && points.size() > 1 && points.front() == points.back())
        points.pop_back();
    DropFinePieces(points, std::abs(offset) / 25);

    out->clear();
    const size_t count = points.size();
    if (count < 2 || !std::isfinite(offset))
        return;
    std::vector<size_t> firsts; // of each vertex; its points end where the next one's begin
    for (size_t i = 0; i < count; ++i) {
        firsts.push_back(out->size());
        if (closed || (i > 0 && i + 1 < count))
            AddCorner(points[(i + count - 1) % count], points[i], points[(i + 1) % count], offset, *out);
        else
            out->push_back(i == 0 ? T2DLine(points[0], points[1]).Parallel(offset).a
                                  : T2DLine(points[i - 1], points[i]).Parallel(offset).b);
    }
    firsts.push_back(out->size());
    DropBackwards(points, firsts, closed, *out);
    if (closed)
        out->push_back(out->front());
}

// Round a loop that is tighter than the offset the line would run backwards, from cusp to cusp. It goes
// straight on instead, from where it begins to hook in. In a bend of less than half a turn, what runs
// backwards lies in a loop of its own.
void T2DLineExpander::DropBackwards(const T2DArrayDblPoint& path, const std::vector<size_t>& firsts,
                                    bool closed, T2DArrayDblPoint& moved) {
    constexpr double hooked = 0.5; // shorter than it was

    const size_t count = path.size(), segments = closed ? count : count - 1;
    const auto   start = [&](size_t i) { return moved[firsts[i + 1] - 1]; };
    const auto   end   = [&](size_t i) { return moved[firsts[(i + 1) % count]]; };
    const auto   along = [&](size_t i) { return T2DVector(path[i], path[(i + 1) % count]); };
    const auto   dot   = [](const T2DVector& a, const T2DVector& b) { return a.x * b.x + a.y * b.y; };

    std::vector<double> stretch; // below 0 it runs backwards
    for (size_t i = 0; i < segments; ++i)
        stretch.push_back(dot(along(i), {start(i), end(i)}) / dot(along(i), along(i)));
    const size_t origin =
        std::ranges::find_if(stretch, [](double s) { return s >= hooked; }) - stretch.begin();
    if (origin == segments || std::ranges::none_of(stretch, [](double s) { return s < 0; }))
        return;

    std::vector<bool> dropped(count);
    const size_t      first = closed ? origin : 0;
    const auto        at    = [&](size_t i) { return (first + i) % segments; };
    for (size_t from = 0, to; from < segments; from = to + 1) {
        for (to = from; to < segments && stretch[at(to)] < hooked;)
            ++to;
        bool   runsBack = false;
        double turn     = 0;
        for (size_t i = from; i < to; ++i) {
            runsBack |= stretch[at(i)] < 0;
            if (i > from) {
                const T2DVector in = along(at(i - 1)), out = along(at(i));
                turn += std::atan2(in.x * out.y - in.y * out.x, dot(in, out));
            }
        }
        for (size_t i = from; i < to && runsBack && std::abs(turn) > std::numbers::pi; ++i)
            dropped[at(i)] = true;
    }

    size_t kept = 0;
    for (size_t i = 0; i < count; ++i)
        if (!(dropped[i] && dropped[(i + count - 1) % count]))
            for (size_t point = firsts[i]; point < firsts[i + 1]; ++point)
                moved[kept++] = moved[point];
    moved.resize(kept);
}

void T2DLineExpander::AddCorner(T2DDblPoint before, T2DDblPoint corner, T2DDblPoint after, double offset,
                                T2DArrayDblPoint& out) const {
    T2DVector    in(before, corner), on(corner, after);
    const double shorter = std::min(in.Mod(), on.Mod());
    in.Normalize();
    on.Normalize();
    const auto aside = [&](double x, double y) {
        out.emplace_back(corner.x + offset * y, corner.y - offset * x);
    };

    // Of the turn; the offset lines meet 1 / cos(turn / 2) offsets from the corner.
    const double sin = in.x * on.y - in.y * on.x, cos = in.x * on.x + in.y * on.y;
    const bool   inner = sin * offset < 0;
    const bool   meet  = inner ? cos > 0.9 || std::abs(offset * sin) <= shorter * (1 + cos)
                               : cos > 1 - 1e-9 || (join == Mitred && miterLimit * miterLimit * (1 + cos) >= 2);
    if (meet && 1 + cos > 1e-9) {
        aside((in.x + on.x) / (1 + cos), (in.y + on.y) / (1 + cos));
        return;
    }

    aside(in.x, in.y);
    if (!inner && join == Rounded) {
        constexpr double longestStep = 0.09; // radians: chords within a thousandth of the offset
        const double     turn        = std::copysign(in.AngleBetween(on), offset);
        const int        steps       = ToInt(std::ceil(std::abs(turn) / longestStep));
        for (int i = 1; i < steps; ++i) {
            const T2DVector direction(in.AntiClockwiseAngle() + turn * i / steps, 1);
            aside(direction.x, direction.y);
        }
    }
    aside(on.x, on.y);
}
