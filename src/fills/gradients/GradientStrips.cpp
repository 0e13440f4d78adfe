/*
 * Holds back strips drawn one after another in slowly changing colours and draws them as one
 * gradient where they form one. FindIn recognises a four-cornered strip or a ring, Add appends it
 * to a run whose last piece it touches, and Flush turns each run into a gradient or draws its
 * pieces alone through the callbacks given to Add. At most two runs are open at once, so that a
 * gradient built from both sides can be joined. Each piece gets a number from count, and Flush
 * draws in the order of these numbers. Strips still held back at the end appear only after a call
 * of Flush.
 */
#include "src/fills/gradients/GradientStrips.h"

#include "src/colour/CMYKColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"

#include <algorithm>
#include <map>

namespace TovixGDI {
namespace {

// Fewer, or more different ones, are stripes that somebody wants to see.
constexpr size_t fewestStrips = 12, mostStrips = 1024;
// A difference of 10 in one part still continues a run, 11 does not.
constexpr int    largestStep = 10;

std::array<int, 4> PartsOf(const CColour& colour) {
    const auto* const inks  = dynamic_cast<const CCMYKColour*>(&colour);
    const DWORD       value = inks ? inks->GetCMYK() : colour.GetRGB();
    return {int(value & 255), int(value >> 8 & 255), int(value >> 16 & 255), int(value >> 24)};
}

// The largest difference of a part
int GetStep(const CColour& a, const CColour& b) {
    // Colours of different classes start at 255, above largestStep, so an ink strip never
    // continues one of another class.
    const std::array<int, 4> from = PartsOf(a), to = PartsOf(b);
    int                      step = typeid(a) == typeid(b) ? 0 : 255;
    for (int i = 0; i < 4; ++i)
        step = std::max(step, std::abs(from[i] - to[i]));
    return step;
}

T2DDblSize Between(T2DDblPoint from, T2DDblPoint to) { return {to.x - from.x, to.y - from.y}; }
double     Dot(T2DDblSize a, T2DDblSize b) { return a.cx * b.cx + a.cy * b.cy; }
double     Cross(T2DDblSize a, T2DDblSize b) { return a.cx * b.cy - a.cy * b.cx; }

struct Circle {
    T2DDblPoint centre;
    double      radius = 0, error = 0;
};

// The centre is the middle of the bounding box and the radius half its width, so an ellipse shows
// up as a large error. There must be at least one point, which FindIn has checked.
Circle FitCircle(const std::vector<T2DDblPoint>& points) {
    const auto [left, right] = std::ranges::minmax(points, {}, &T2DDblPoint::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &T2DDblPoint::y);
    Circle circle{{(left.x + right.x) / 2, (top.y + bottom.y) / 2}, (right.x - left.x) / 2};
    for (const T2DDblPoint point : points)
        circle.error = std::max(circle.error, std::abs(point.Distance(circle.centre) - circle.radius));
    return circle;
}

} // namespace

std::optional<GradientStrips::Strip> GradientStrips::FindIn(Polygons            polygons,
                                                            const T2DLtGeneral& toDrawing) {
    constexpr size_t fewestOnCircle = 12;
    // A closing point that repeats the first would make a rectangle count five corners.
    for (std::vector<T2DDblPoint>& points : polygons)
        while (points.size() > 1 && points.back() == points.front())
            points.pop_back();
    if (polygons.size() == 1 && polygons[0].size() == 4) {
        Corners corners;
        std::ranges::transform(polygons[0], corners.begin(),
                               [&](T2DDblPoint point) { return toDrawing.ApplyTo(point); });
        return corners;
    }
    if (polygons.empty() ||
        std::ranges::any_of(polygons, [](const auto& points) { return points.size() < fewestOnCircle; }))
        return {};
    // The fit comes before toDrawing is applied, so a circle that the transform stretches is still
    // found. A single polygon gets a hole of radius 0 around its own centre.
    Circle outer = FitCircle(polygons.front()),
           hole  = polygons.size() == 2 ? FitCircle(polygons.back()) : Circle{outer.centre};
    if (outer.radius < hole.radius)
        std::swap(outer, hole);
    // Half the ring's width, but at least a hundredth of its radius: 5 for radii 100 and 90, and 1
    // for 100 and 99.5.
    const double tolerance = std::max((outer.radius - hole.radius) / 2, outer.radius / 100);
    if (outer.radius <= 0 ||
        std::max({outer.error, hole.error, outer.centre.Distance(hole.centre)}) > tolerance)
        return {};
    const auto at = [&](double x, double y) {
        return toDrawing.ApplyTo(T2DDblPoint(outer.centre.x + x, outer.centre.y + y));
    };
    return Ring{at(0, 0), at(outer.radius, 0), at(0, outer.radius), hole.radius / outer.radius};
}

// The strip with its corners in their order, when it lies edge to edge with the last piece
std::optional<GradientStrips::Strip> GradientStrips::Continue(Run& run, const Strip& next,
                                                              const CColour& colour) {
    if (next.index() != run.back().strip.index() || GetStep(*run.back().colour, colour) > largestStep)
        return {};
    if (const Ring* const ring = std::get_if<Ring>(&next)) {
        const Ring&  last   = std::get<Ring>(run.back().strip);
        // Rings go inwards only: the next has to fill the hole of the last, within half the last
        // one's width. After radius 100 with hole 0.9 the next radius may be 85 to 95.
        const double radius = last.centre.Distance(last.radius1), tolerance = radius * (1 - last.hole) / 2;
        return ring->centre.Distance(last.centre) <= tolerance &&
                       std::abs(ring->centre.Distance(ring->radius1) - radius * last.hole) <= tolerance
                   ? std::optional(next)
                   : std::nullopt;
    }

    // Corners 0 and 1 form the near edge of a strip, 3 and 2 the far one. So last[3] has to meet
    // corner 0 of the next strip and last[2] its corner 1.
    Corners&     last      = std::get<Corners>(run.back().strip);
    const double tolerance = std::min(last[0].Distance(last[1]), last[1].Distance(last[2])) / 4;
    // Only a lone strip may still be turned, as later ones were placed by its order. A failed
    // search leaves it turned, with the same outline.
    for (int turn = 0; turn < (run.size() == 1 ? 4 : 1); ++turn) { // the second strip tells the way
        if (turn > 0)
            std::ranges::rotate(last, last.begin() + 1);
        for (int i = 0; i < 4; ++i) {
            const auto    at       = [&](int corner) { return std::get<Corners>(next)[(i + corner) % 4]; };
            // Two ways round and four first corners cover each order in which the outline can be
            // listed. The dot product refuses a strip that folds back over the last one.
            const Corners either[] = {{at(0), at(1), at(2), at(3)}, {at(1), at(0), at(3), at(2)}};
            for (const Corners& corners : either)
                if (last[3].Distance(corners[0]) <= tolerance && last[2].Distance(corners[1]) <= tolerance &&
                    Dot(Between(last[0], last[3]), Between(corners[0], corners[3])) > 0)
                    return corners;
        }
    }
    return {};
}

void GradientStrips::Add(const Strip& strip, const CColour& colour, Draw alone) {
    for (Run& run : runs)
        if (const auto placed = Continue(run, strip, colour)) {
            // The callback is moved only when a run takes the strip, so it is still whole if none
            // does. Flush empties runs, and run must not be used after it.
            run.push_back({count++, *placed, colour.Clone(), std::move(alone)});
            return run.size() < mostStrips ? void() : Flush();
        }
    // A first run of one piece is older than all of the second, so it can be drawn at once without
    // changing the order.
    if (runs.size() == 2 && runs[0].size() == 1) {
        runs[0][0].alone();
        runs.erase(runs.begin());
    } else if (runs.size() == 2) {
        Flush();
    }
    runs.emplace_back().push_back({count++, strip, colour.Clone(), std::move(alone)});
}

// Those from both sides, where they meet in the middle
void GradientStrips::JoinRuns(std::vector<Run>& runs) {
    if (runs.size() < 2 || !std::ranges::all_of(runs, IsGradient))
        return;
    // The second run came from the other side, so its last piece lies nearest the middle and is
    // taken first. Its corners are stored in the order that continues the first run.
    for (Run &one = runs[0], &other = runs[1]; !other.empty(); other.pop_back()) {
        const auto placed = Continue(one, other.back().strip, *other.back().colour);
        if (!placed)
            return;
        one.push_back(std::move(other.back()));
        one.back().strip = *placed;
    }
    runs.pop_back();
}

void GradientStrips::Flush() {
    // The lambdas below keep references into done, so it has to live until the last loop has drawn
    // them.
    std::vector<Run> done = std::exchange(runs, {});
    JoinRuns(done);
    const bool             isAllOfIt = std::ranges::all_of(done, IsGradient);
    std::map<size_t, Draw> inOrder;
    for (const Run& run : done) {
        // No gap in the numbers means that no other strip came in between. Numbers 0, 2, 4 give 5
        // for 3 pieces; such a run is drawn together only if all runs are gradients, as strips of
        // another run lie between its own.
        const bool isUnbroken = run.back().number - run.front().number + 1 == run.size();
        if ((isUnbroken || isAllOfIt) && IsGradient(run))
            inOrder[run.front().number] = [&] { DrawTogether(run); };
        else
            for (const Piece& piece : run)
                inOrder[piece.number] = piece.alone;
    }
    for (const auto& [number, draw] : inOrder)
        draw();
}

// Whether the strips are parallel and end on straight lines, or rings without a hole in the middle
bool GradientStrips::IsGradient(const Run& run) {
    if (run.size() < fewestStrips)
        return false;
    if (const Ring* const middle = std::get_if<Ring>(&run.back().strip))
        return middle->hole == 0;
    const Corners &first = std::get<Corners>(run.front().strip), &last = std::get<Corners>(run.back().strip);
    const T2DDblSize edge = Between(first[0], first[1]), side = Between(first[0], last[3]);
    // The mean length of a strip is the tolerance: 20 strips along 200 allow 10. The cross product
    // is a corner's distance from the side times the side's length, hence the factor in the
    // comparison.
    const double     width = side.Length() / double(run.size());
    return Cross(edge, side) != 0 && std::ranges::all_of(run, [&](const Piece& piece) {
               const Corners&   corners = std::get<Corners>(piece.strip);
               const T2DDblSize far     = Between(corners[3], corners[2]);
               return std::abs(Cross(side, Between(first[0], corners[3]))) <= width * side.Length() &&
                      T2DDblSize(far.cx - edge.cx, far.cy - edge.cy).Length() <= width;
           });
}

void GradientStrips::DrawTogether(const Run& run) const {
    Kernel::CPtr<CFillGradient>         gradient;
    T2DDblCurve                         outline;
    std::function<double(const Piece&)> placeOf; // of its middle, from 0 to 1
    if (const Ring* const ring = std::get_if<Ring>(&run.front().strip)) {
        const T2DDblSize across = Between(ring->centre, ring->radius1),
                         down   = Between(ring->centre, ring->radius2);
        outline.AppendEllipse({1, 1}, 0, 36000, {0, 0}, true);
        // Carries the unit circle onto the outermost ring: (1, 0) goes to radius1 and (0, 1) to
        // radius2.
        outline.Transform({across.cx, down.cx, ring->centre.x, across.cy, down.cy, ring->centre.y});
        const auto ellipse = Kernel::MakePtr<CFillEllipse>();
        ellipse->SetControls(ring->centre, ring->radius1, ring->radius2);
        gradient = ellipse;
        // A ring of radius 50 with hole 0.8 has its middle at 45, which is 0.45 of an outermost
        // radius of 100.
        placeOf  = [radius = across.Length()](const Piece& piece) {
            const Ring& its = std::get<Ring>(piece.strip);
            return its.centre.Distance(its.radius1) * (1 + its.hole) / 2 / radius;
        };
    } else {
        const Corners &first = std::get<Corners>(run.front().strip),
                      &last  = std::get<Corners>(run.back().strip);
        outline.StartCurve(first[0]);
        for (const T2DDblPoint corner : {first[1], last[2], last[3]})
            outline.AddLine(corner);
        outline.AddClose();
        // The gradient runs at right angles to the edge, even where the strips slant. Its length
        // may be negative, which cancels out in placeOf, but not 0, as IsGradient has refused a
        // cross product of 0.
        const T2DDblSize edge = Between(first[0], first[1]),
                         normal(-edge.cy / edge.Length(), edge.cx / edge.Length());
        const double length = Dot(Between(first[0], last[3]), normal);
        const auto   linear = Kernel::MakePtr<CFillLinear>();
        linear->SetControls(first[0], {first[0].x + normal.cx * length, first[0].y + normal.cy * length});
        gradient = linear;
        // Holds copies, because it is called after this block has ended. A strip from 40 to 50 on
        // a length of 200 lies at 0.225.
        placeOf  = [=, start = first[0]](const Piece& piece) {
            const Corners& corners = std::get<Corners>(piece.strip);
            return (Dot(Between(start, corners[0]), normal) + Dot(Between(start, corners[3]), normal)) / 2 /
                   length;
        };
    }

    // Stops where the colours leave a straight way
    std::vector<std::array<int, 4>> colours;
    for (const Piece& piece : run)
        colours.push_back(PartsOf(*piece.colour));
    // Compares the strips in between with an even blend, allowing 1 in each part. The :: is needed
    // because the Between for points hides the global one.
    const auto isStraight = [&](size_t start, size_t end) {
        for (size_t i = start + 1; i < end; ++i)
            for (int part = 0; part < 4; ++part)
                if (std::abs(colours[i][part] - ::Between(double(colours[start][part]),
                                                          double(colours[end][part]),
                                                          double(i - start) / double(end - start))) > 1)
                    return false;
        return true;
    };
    // A run of rings starts at the rim, but position 0 is the centre, so its first colour goes to
    // the end.
    const bool inwards = run.front().strip.index() == 1;
    gradient->Clear();
    gradient->Add(*run.front().colour, inwards ? GradientEnd : 0);
    // A stretch grows until a colour strays; the strip before its end then becomes a stop and
    // starts the next one. For parts 0, 10, 20, 30, 30 the fifth strip would ask 7.5 of the
    // second, so the fourth becomes a stop.
    for (size_t start = 0, end = 2; end < run.size(); ++end)
        if (!isStraight(start, end)) {
            start = end - 1;
            gradient->Add(*run[start].colour, ToInt(std::clamp(placeOf(run[start]), 0., 1.) * GradientEnd));
        }
    gradient->Add(*run.back().colour, inwards ? 0 : GradientEnd);
    // Rings add their stops from the end down to 0.
    gradient->Sort();

    T2DPolyCurve shape;
    // Rounding keeps the number and order of the points, so kinds and closed are taken over as
    // they are.
    T2DCurve&    rounded = shape.curves.emplace_back();
    rounded.kinds        = outline.kinds;
    rounded.closed       = outline.closed;
    for (const T2DDblPoint point : outline.points)
        rounded.points.push_back(point.Round());
    drawGradient(shape, *gradient);
}

} // namespace TovixGDI
