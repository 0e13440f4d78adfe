#include "src/fills/gradients/GradientStrips.h"

#include "src/colour/CMYKColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillLinear.h"

#include <algorithm>
#include <map>

namespace TovixGDI {
namespace {

// Fewer, or more different ones, are stripes that somebody wants to see.
constexpr size_t fewestStrips = 12, mostStrips = 1024;
constexpr int    largestStep = 10;

std::array<int, 4> PartsOf(const CColour& colour) {
    const auto* const inks  = dynamic_cast<const CCMYKColour*>(&colour);
    const DWORD       value = inks ? inks->GetCMYK() : colour.GetRGB();
    return {int(value & 255), int(value >> 8 & 255), int(value >> 16 & 255), int(value >> 24)};
}

// The largest difference of a part
int GetStep(const CColour& a, const CColour& b) {
    const std::array<int, 4> from = PartsOf(a), to = PartsOf(b);
    int                      step = typeid(a) == typeid(b) ? 0 : 255;
    for (int i = 0; i < 4; ++i)
        step = std::max(step, std::abs(from[i] - to[i]));
    return step;
}

T2DDblSize Between(T2DDblPoint from, T2DDblPoint to) { return {to.x - from.x, to.y - from.y}; }
double     Dot(T2DDblSize a, T2DDblSize b) { return a.cx * b.cx + a.cy * b.cy; }
double     Cross(T2DDblSize a, T2DDblSize b) { return a.cx * b.cy - a.cy * b.cx; }

} // namespace

// The corners in their order, when the shape lies edge to edge with the last strip
std::optional<GradientStrips::Corners> GradientStrips::Continue(Run& run, const Corners& next,
                                                                const CColour& colour) {
    if (GetStep(*run.back().colour, colour) > largestStep)
        return {};
    Corners&     last      = run.back().corners;
    const double tolerance = std::min(last[0].Distance(last[1]), last[1].Distance(last[2])) / 4;
    for (int turn = 0; turn < (run.size() == 1 ? 4 : 1); ++turn) { // the second strip tells the way
        if (turn > 0)
            std::ranges::rotate(last, last.begin() + 1);
        for (int i = 0; i < 4; ++i) {
            const auto    at       = [&](int corner) { return next[(i + corner) % 4]; };
            const Corners either[] = {{at(0), at(1), at(2), at(3)}, {at(1), at(0), at(3), at(2)}};
            for (const Corners& corners : either)
                if (last[3].Distance(corners[0]) <= tolerance && last[2].Distance(corners[1]) <= tolerance &&
                    Dot(Between(last[0], last[3]), Between(corners[0], corners[3])) > 0)
                    return corners;
        }
    }
    return {};
}

void GradientStrips::Add(const Corners& corners, const CColour& colour, Draw alone) {
    for (Run& run : runs)
        if (const auto placed = Continue(run, corners, colour)) {
            run.push_back({count++, *placed, colour.Clone(), std::move(alone)});
            return run.size() < mostStrips ? void() : Flush();
        }
    if (runs.size() == 2 && runs[0].size() == 1) {
        runs[0][0].alone();
        runs.erase(runs.begin());
    } else if (runs.size() == 2) {
        Flush();
    }
    runs.emplace_back().push_back({count++, corners, colour.Clone(), std::move(alone)});
}

// Those from both sides, where they meet in the middle
void GradientStrips::JoinRuns(std::vector<Run>& runs) {
    if (runs.size() < 2 || !std::ranges::all_of(runs, IsGradient))
        return;
    for (Run &one = runs[0], &other = runs[1]; !other.empty(); other.pop_back()) {
        const auto placed = Continue(one, other.back().corners, *other.back().colour);
        if (!placed)
            return;
        one.push_back(std::move(other.back()));
        one.back().corners = *placed;
    }
    runs.pop_back();
}

void GradientStrips::Flush() {
    std::vector<Run> done = std::exchange(runs, {});
    JoinRuns(done);
    const bool             isAllOfIt = std::ranges::all_of(done, IsGradient);
    std::map<size_t, Draw> inOrder;
    for (const Run& run : done) {
        const bool isUnbroken = run.back().number - run.front().number + 1 == run.size();
        if ((isUnbroken || isAllOfIt) && IsGradient(run))
            inOrder[run.front().number] = [&] { DrawTogether(run); };
        else
            for (const Strip& strip : run)
                inOrder[strip.number] = strip.alone;
    }
    for (const auto& [number, draw] : inOrder)
        draw();
}

// Whether the strips are parallel and end on straight lines
bool GradientStrips::IsGradient(const Run& run) {
    const Corners &  first = run.front().corners, &last = run.back().corners;
    const T2DDblSize edge = Between(first[0], first[1]), side = Between(first[0], last[3]);
    const double     area = std::abs(Cross(edge, side)), width = side.Length() / double(run.size());
    return run.size() >= fewestStrips && area > 0 && std::ranges::all_of(run, [&](const Strip& strip) {
               const T2DDblSize far = Between(strip.corners[3], strip.corners[2]);
               return std::abs(Cross(side, Between(first[0], strip.corners[3]))) <= width * side.Length() &&
                      Between({edge.cx, edge.cy}, {far.cx, far.cy}).Length() <= width;
           });
}

void GradientStrips::DrawTogether(const Run& run) const {
    const Corners &first = run.front().corners, &last = run.back().corners;
    T2DPolyCurve   shape;
    T2DCurve&      outline = shape.curves.emplace_back();
    outline.StartCurve(first[0].Round());
    for (const T2DDblPoint corner : {first[1], last[2], last[3]})
        outline.AddLine(corner.Round());
    outline.AddClose();

    const T2DDblSize edge = Between(first[0], first[1]),
                     normal(-edge.cy / edge.Length(), edge.cx / edge.Length());
    const double length  = Dot(Between(first[0], last[3]), normal);
    const auto   placeOf = [&](const Strip& strip) {
        const T2DDblSize middle = Between(first[0], {(strip.corners[0].x + strip.corners[3].x) / 2,
                                                     (strip.corners[0].y + strip.corners[3].y) / 2});
        return ToInt(std::clamp(Dot(middle, normal) / length, 0., 1.) * GradientEnd);
    };

    std::vector<std::array<int, 4>> colours;
    for (const Strip& strip : run)
        colours.push_back(PartsOf(*strip.colour));
    const auto isStraight = [&](size_t start, size_t end) {
        for (size_t i = start + 1; i < end; ++i)
            for (int part = 0; part < 4; ++part)
                if (std::abs(colours[i][part] - ::Between(double(colours[start][part]),
                                                          double(colours[end][part]),
                                                          double(i - start) / double(end - start))) > 1)
                    return false;
        return true;
    };

    const auto gradient = Kernel::MakePtr<CFillLinear>();
    gradient->SetControls(first[0], {first[0].x + normal.cx * length, first[0].y + normal.cy * length});
    gradient->Clear();
    gradient->Add(*run.front().colour, 0);
    for (size_t start = 0, end = 2; end < run.size(); ++end)
        if (!isStraight(start, end)) {
            start = end - 1;
            gradient->Add(*run[start].colour, placeOf(run[start]));
        }
    gradient->Add(*run.back().colour, GradientEnd);
    drawGradient(shape, *gradient);
}

} // namespace TovixGDI
