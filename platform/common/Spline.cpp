#include "platform/common/Spline.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace Kernel {

namespace {

// Knots as x, y, x, y ... with rising x
class Knots {
public:
    explicit Knots(const std::vector<double>& pairs) : xy(pairs), count(pairs.size() / 2) {}

    double X(size_t i) const { return xy[2 * i]; }
    double Y(size_t i) const { return xy[2 * i + 1]; }
    double Width(size_t i) const { return X(i + 1) - X(i); }
    double Chord(size_t i) const { return (Y(i + 1) - Y(i)) / Width(i); }

    size_t FindNotBefore(double x) const {
        const auto all = std::views::iota(size_t(0), count);
        return std::ranges::partition_point(all, [&](size_t i) { return X(i) < x; }) - all.begin();
    }

    // Fritsch and Butland: the weighted harmonic mean of the chords, level where they turn
    double Slope(size_t i) const {
        if (count == 2)
            return Chord(0);
        if (i == 0 || i == count - 1)
            return i == 0 ? EndSlope(0, 1) : EndSlope(count - 2, count - 3);
        if (Chord(i - 1) * Chord(i) <= 0)
            return 0;
        const double before = 2 * Width(i) + Width(i - 1), after = Width(i) + 2 * Width(i - 1);
        return (before + after) / (before / Chord(i - 1) + after / Chord(i));
    }

    bool AreSound() const {
        for (size_t i = 0; i < count; ++i)
            if (!std::isfinite(X(i)) || !std::isfinite(Y(i)) || (i && X(i) <= X(i - 1)))
                return false;
        return xy.size() % 2 == 0;
    }

private:
    // Of the parabola through three knots, held so that the curve does not overshoot
    double EndSlope(size_t outer, size_t inner) const {
        const double slope =
            ((2 * Width(outer) + Width(inner)) * Chord(outer) - Width(outer) * Chord(inner)) /
            (Width(outer) + Width(inner));
        if (slope * Chord(outer) <= 0)
            return 0;
        return std::abs(slope) > 3 * std::abs(Chord(outer)) ? 3 * Chord(outer) : slope;
    }

    const std::vector<double>& xy;
    size_t                     count;
};

} // namespace

void CSpline::AddKnot(double x, double y) {
    if (!std::isfinite(x) || !std::isfinite(y))
        return;
    const size_t at = 2 * Knots(knots).FindNotBefore(x);
    if (at < knots.size() && knots[at] == x)
        knots[at + 1] = y;
    else
        knots.insert(knots.begin() + at, {x, y});
}

double CSpline::Interpolate(double x) const {
    if (knots.empty())
        return 0;
    const Knots  all(knots);
    const size_t next = all.FindNotBefore(x);
    if (next == 0 || next == GetKnotCount())
        return next == 0 ? all.Y(0) : knots.back();

    const size_t i = next - 1;
    const double t = (x - all.X(i)) / all.Width(i), u = 1 - t;
    return u * u * ((1 + 2 * t) * all.Y(i) + t * all.Width(i) * all.Slope(i)) +
           t * t * ((1 + 2 * u) * all.Y(next) - u * all.Width(i) * all.Slope(next));
}

bool CSpline::operator==(const CSpline& other) const { return knots == other.knots; }

void CSpline::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    if (archive.IsStoring()) {
        archive << DWORD(GetKnotCount());
        archive.Write(knots.data(), knots.size() * sizeof(double));
        return;
    }
    std::vector<double> read(size_t(2) * archive.ReadCount(2 * sizeof(double)));
    archive.ReadAll(read.data(), read.size() * sizeof(double));
    if (!Knots(read).AreSound())
        AfxThrowArchiveException(CArchiveException::genericException);
    knots = std::move(read);
}

bool CSpline::GetProperties(IClassProperty* node) const {
    CP_SaveTypeDefault(node, "knots", knots);
    return true;
}

bool CSpline::SetProperties(IClassProperty* node) {
    std::vector<double> read = knots;
    CP_LoadTypeDefault(node, "knots", read);
    if (!Knots(read).AreSound())
        return false;
    knots = std::move(read);
    return true;
}

} // namespace Kernel
