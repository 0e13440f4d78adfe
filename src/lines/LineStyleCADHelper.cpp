#include "src/lines/LineStyleCADHelper.h"

#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/PatternWalk.h"
#include "src/lines/Step.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr size_t mostRunsPerLine       = 100'000; // what is left of the path then is drawn solid
constexpr size_t mostTextPointsPerLine = 1 << 24; // likewise
constexpr size_t mostStartsTried       = 256;

// Where a dash lies in the pattern's period
struct Dash {
    double start, end;
    size_t entry;
};

// The dash in which a position lies, else the nearest that is less than `within` away, round the period
const Dash* FindDash(const std::vector<Dash>& dashes, double period, double position, double within) {
    const Dash* nearest = nullptr;
    for (const Dash& dash : dashes) {
        if (dash.start < position && position < dash.end)
            return &dash;
        for (double distance : {position - dash.end, dash.start - position}) {
            distance += distance < 0 ? period : 0;
            if (distance < within) {
                within  = distance;
                nearest = &dash;
            }
        }
    }
    return nearest;
}

// Of the curve that the path stands for. Next to a corner it goes on as on the other side.
double GetLength(std::span<const CPoint> path) {
    double     length = 0, before = 0;
    Step       edge;
    const auto add = [&](Step next) {
        const double both  = edge.Length() + next.Length();
        const double after = both > 0 ? GetArcBeyond(edge, next) / both : 0;
        length += edge.Length() * (1 + (before > 0 ? before : after) + (after > 0 ? after : before));
        before = after;
        edge   = next;
    };
    for (size_t i = 1; i < path.size(); ++i)
        if (path[i] != path[i - 1])
            add(Step::Between(path[i - 1], path[i]));
    add({});
    return length;
}

bool IsNear(std::span<const CPoint> run, const std::optional<CRect>& area, double reach) {
    if (!area)
        return true;
    TCRect box;
    for (const CPoint& point : run)
        box |= point;
    return box.left <= area->right + reach && box.right >= area->left - reach &&
           box.top <= area->bottom + reach && box.bottom >= area->top - reach;
}

} // namespace

CLineStyleCADHelper::CLineStyleCADHelper(const CLineStyleCAD& style, CLineStyleVisitor* visitor,
                                         double resolution)
    : CLineStyleHelper(style, visitor, resolution), cad(style),
      unit(style.GetScale() * CLineStyleCAD::patternUnit) {}

void CLineStyleCADHelper::Generate(const CPoint* points, int count, bool isClosed) {
    if (!Init(points, count, isClosed))
        return;
    ProcessLineEnds();
    Walk();
    visitor->Flush();
}

void CLineStyleCADHelper::Walk() {
    PatternWalk walk{
        .mostRuns = mostRunsPerLine, .visibleArea = visitor->GetVisibleArea(), .reach = cad.GetReach()};
    size_t textPoints = 0; // in one period
    for (const auto& segment : std::span(cad.Begin(), cad.End())) {
        walk.lengths.push_back(std::max(RoundHalfUp(segment->GetLength() * unit), 0));
        textPoints += segment->GetOutlineSize();
    }
    if (textPoints > 0)
        walk.mostRuns =
            std::min(walk.mostRuns, (mostTextPointsPerLine / textPoints + 1) * walk.lengths.size());
    if (std::ranges::none_of(walk.lengths, [](int length) { return length > 0; }))
        return; // it would never get anywhere
    ChooseStart(walk);

    const CLineStyle* worker = cad.GetWorkerLineStyle();
    const auto        rest   = walk.Run(path, [&](uint64_t number, std::span<const CPoint> run) {
        const CLineStyleCADSegment& segment = *cad.Begin()[number % walk.lengths.size()];
        if (IsNear(run, walk.visibleArea, walk.reach))
            segment.Generate(worker, run.data(), int(run.size()), false, visitor, resolution);
    });
    if (!rest.empty())
        visitor->WarnOfUnfinishedLine();
    CLineStyleSolidHelper(*worker, visitor, resolution).GenerateSegment(rest);
}

// Tries the middle of each dash in turn as the start, sees near which dash the path would then end, and
// shifts the pattern until as much is left of the first dash as is drawn of the last.
void CLineStyleCADHelper::ChooseStart(PatternWalk& walk) const {
    std::vector<Dash> dashes;
    double            period = 0;
    for (size_t entry = 0; entry < walk.lengths.size(); ++entry) {
        const CLineStyleCADSegment& segment = *cad.Begin()[entry];
        const double                start   = period;
        period += std::max(segment.GetLength() * unit, 0.0);
        if (segment.IsDash())
            dashes.push_back({start, period, entry});
    }

    const double remainder = std::fmod(GetLength(path), period);
    for (const Dash& first : std::span(dashes).first(std::min(dashes.size(), mostStartsTried))) {
        const double half = (first.end - first.start) / 2;
        double       end  = remainder + first.start + half;
        end -= end > period ? period : 0;
        const Dash* last = FindDash(dashes, period, end, half);
        if (!last)
            continue;

        // Past the first dash's end, which would draw behind the path: the last belongs to the period before.
        const auto shiftFor = [&](double by) {
            return std::min((half + last->start + by - end) / 2, last->end + by - end);
        };
        const double shift = shiftFor(0) <= half ? shiftFor(0) : std::min(shiftFor(-period), half);

        walk.firstEntry = first.entry;
        walk.firstUsed  = RoundHalfUp(half + shift);
        return;
    }
}

} // namespace TovixGDI
