#include "src/lines/PatternWalk.h"

#include "platform/geometry/Line.h"
#include "src/lines/Step.h"

#include <algorithm>
#include <numeric>

namespace TovixGDI {
namespace {

// A straight stretch of the path, measured in whole units. Every run's start is measured from the stretch's
// own, so that roundings do not add up.
class Stretch {
public:
    Stretch(CPoint from, CPoint to)
        : from(from), to(to), length(int64_t(Step::Between(from, to).Length() + 0.5)),
          unit(Step::Between(from, to) / double(length)), seenTo(length) {}

    void Clip(const CRect& area, double reach) {
        T2DDblPoint      first = from, last = to;
        const T2DDblRect wide(area.left - reach, area.right + reach, area.top - reach, area.bottom + reach);
        const bool       seen = T2DGeometry::ClipToRect(&first, &last, wide);
        seenFrom              = seen ? int64_t(first.Distance(from)) : length;
        seenTo                = seen ? int64_t(last.Distance(from)) + 1 : length;
    }

    int64_t GetUnseenAhead(int64_t at) const {
        return at < seenFrom ? seenFrom - at : at > seenTo ? length - at : 0;
    }

    CPoint Advance(CPoint start, int64_t distance) const { return (unit * double(distance)).From(start); }

    const CPoint  from, to;
    const int64_t length;

private:
    Step    unit;
    int64_t seenFrom = 0, seenTo;
};

class Walker {
public:
    Walker(const PatternWalk& pattern, const PatternWalk::Visit& visit)
        : pattern(pattern), visit(visit),
          period(std::accumulate(pattern.lengths.begin(), pattern.lengths.end(), int64_t(0))),
          entry(pattern.firstEntry), number(pattern.firstEntry), used(pattern.firstUsed) {}

    // False: no more runs are allowed; `run` then holds the point where the walk stopped.
    bool Walk(Stretch stretch, bool toCorner) {
        if (pattern.visibleArea && stretch.length > 4 * period && std::isfinite(pattern.reach))
            stretch.Clip(*pattern.visibleArea, pattern.reach);

        for (int64_t at = 0; at < stretch.length;) {
            if (run.empty() && used == 0)
                at += SkipPeriods(stretch.GetUnseenAhead(at));
            run.push_back(stretch.Advance(stretch.from, at));
            if (visited == pattern.mostRuns)
                return false;

            const int64_t wanted = std::max<int64_t>(pattern.lengths[entry] - used, 0);
            const int64_t beyond = stretch.length - at - wanted;
            if (beyond < 0) {
                used += stretch.length - at;
                break;
            }
            const bool atVertex =
                beyond == 0 || (pattern.snap && toCorner && beyond < pattern.lengths[entry] / 10);
            Finish(atVertex ? stretch.to : stretch.Advance(run.back(), wanted));
            at = atVertex ? stretch.length : at + wanted;
        }
        return true;
    }

    void Finish(CPoint end) {
        run.push_back(end);
        visit(number++, run);
        run.clear();
        ++visited;
        used  = 0;
        entry = entry + 1 < pattern.lengths.size() ? entry + 1 : 0;
    }

    T2DArrayPoint run;

private:
    // The last period is walked all the same: its runs may snap to the corner.
    int64_t SkipPeriods(int64_t unseen) {
        if (unseen < 2 * period)
            return 0;
        const int64_t periods = unseen / period - 1;
        number += periods * pattern.lengths.size();
        return periods * period;
    }

    const PatternWalk&        pattern;
    const PatternWalk::Visit& visit;
    const int64_t             period;
    size_t                    entry;
    uint64_t                  number;
    int64_t                   used;
    size_t                    visited = 0;
};

// The points of a flattened curve are none: there are as many as the output asks for, and runs that stretched
// to each of them would lie elsewhere on every output.
bool IsCorner(std::span<const CPoint> path, size_t i) {
    constexpr double mostCosine = 0.88; // of a turn by 28 degrees
    const CPoint     corner     = path[i];
    const auto       next = std::find_if(path.begin() + i, path.end(), [&](CPoint p) { return p != corner; });
    if (next == path.end())
        return true;
    const Step in = Step::Between(path[i - 1], corner), out = Step::Between(corner, *next);
    return in.Dot(out) < mostCosine * in.Length() * out.Length();
}

} // namespace

T2DArrayPoint PatternWalk::Run(std::span<const CPoint> path, const Visit& visit) const {
    Walker walker(*this, visit);
    for (size_t i = 1; i < path.size(); ++i) {
        if (path[i] == path[i - 1] || walker.Walk({path[i - 1], path[i]}, snap && IsCorner(path, i)))
            continue;
        walker.run.insert(walker.run.end(), path.begin() + i, path.end());
        return std::move(walker.run);
    }
    if (!walker.run.empty())
        walker.Finish(path.back());
    return {};
}

} // namespace TovixGDI
