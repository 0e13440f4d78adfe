/*
 * Cuts a gradient into polygons of one colour each and appends every polygon together with its
 * colour. Run sets up the state that the shapes share, builds the colour table and then calls
 * Generate, in which each shape walks the table, joins neighbouring entries of equal colour and
 * hands its polygons to AddBand. Strips and sectors first call WorkIn, so that they can build in a
 * turned frame; AddBand clips there and turns the result back. What is added first ends up on top,
 * so each shape adds its hidden bands later.
 */
#include "src/fills/gradients/GradientBands.h"

#include "platform/base/Numbers.h"
#include "platform/geometry/Clip.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/fills/gradients/GradientTables.h"
#include "src/fills/gradients/InkStops.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace TovixGDI {

namespace {

using std::numbers::pi;

constexpr int mostSteps = 1 << 16; // far more than 8-bit channels can tell apart

// Turns the direction from one point to another into that of the x axis.
double AngleOf(CPoint from, CPoint to) { return std::atan2(double(to.y) - from.y, double(to.x) - from.x); }

// Takes 64-bit values, so that a far rim or strip edge is limited to the range of int instead of
// wrapping round to the other side.
CPoint MakePoint(int64_t x, int64_t y) { return {Clamp<int>(x), Clamp<int>(y)}; }

T2DArrayPoint MakeSector(CPoint centre, double radius, double from, double to, double step) {
    T2DArrayPoint sector;
    const auto    addRim = [&](double angle) {
        sector.push_back(MakePoint(centre.x + int64_t(radius * std::cos(angle)),
                                      centre.y + int64_t(radius * std::sin(angle))));
    };
    sector.push_back(centre);
    // The angle is a running sum and may end a hair short of `to`. The small allowance keeps that
    // from adding a second rim point beside the exact one that follows.
    for (double angle = from; angle < to - 1e-6; angle += step)
        addRim(angle);
    addRim(to);
    sector.push_back(centre);
    return sector;
}

} // namespace

void CClipHelper::Run(const ColourIntPairs& processed, const CFill::BandRequest& request,
                      T2DOutline* polygons, BandColours& bandColours) {
    if (processed.empty())
        return;
    // Lives as long as this call, and `stops` points either to it or to the caller's list, so
    // MakeTable may be used only while Run is at work.
    const ColourIntPairs inkStops =
        request.cmyk ? MakeInkStops(processed, LastStop::AtTheEnd) : ColourIntPairs();
    stops   = request.cmyk ? &inkStops : &processed;
    cmyk    = request.cmyk;
    // The lowest bit goes after the clamp: 7 steps become 6, and 1 becomes 2. Sectors rely on an
    // even count, since they build half a table and mirror it.
    steps   = std::clamp(request.steps, 2, mostSteps) & ~1;
    outline = polygons;
    colours = &bandColours;
    back    = {};
    clip    = request.clipPolygon ? std::optional(*request.clipPolygon) : std::nullopt;
    bounds  = clip ? clip->GetBBox() : request.clipRect;
    BuildColourTable();
    Generate();
}

std::vector<DWORD> CClipHelper::MakeTable(int count) const {
    return cmyk ? CreateGradientKYMCTable(*stops, count, false)
                : CreateGradientColourTable(*stops, count, false);
}

// Gives the index of the last entry in an unbroken run of one colour: in a table A A B it is 1
// when asked at 0, and 2 when asked at 2.
int CClipHelper::LastOfRun(int first) const {
    int last = first;
    while (last + 1 < steps && table[last + 1] == table[first])
        ++last;
    return last;
}

// The clip polygon has to move along with the bounds, because AddBand cuts a band before it
// applies `back`.
void CClipHelper::WorkIn(const T2DLtGeneral& transform) {
    bounds = transform.ApplyTo(bounds, true);
    back   = transform.GetInverse();
    if (clip)
        clip->Transform(transform);
}

void CClipHelper::AddBand(const T2DArrayPoint& points, int entry) {
    T2DPolyPolygon band(points);
    // A band for which clipping gives false is dropped before either list grows, so that outline
    // and colours stay in step.
    if (clip && !T2DShapeMan::GpcPolygonClip(*clip, band, &band))
        return;
    band.Transform(back);
    outline->Add(std::move(band), true);
    if (cmyk)
        colours->push_back(std::make_unique<CCMYKColour>(table[entry]));
    else
        colours->push_back(std::make_unique<CRGBColour>(table[entry] & 0xFFFFFF));
}

void CClipHelper::AddBandIfInBounds(const T2DArrayPoint& points, int entry) {
    const CRect box = points.GetBBox();
    if (box.left < bounds.right && box.right > bounds.left && box.top < bounds.bottom &&
        box.bottom > bounds.top)
        AddBand(points, entry);
}

// The distance to the farthest corner and one more, so that going to int cannot leave it short.
// From (0, 0), with bounds from -30 to 10 across and -40 to 20 down, it is hypot(30, 40) + 1 = 51.
int CClipHelper::GetReach(CPoint from) const {
    const auto farther = [](double at, int low, int high) {
        return std::max(std::abs(at - low), std::abs(at - high));
    };
    return ToInt(
        std::hypot(farther(from.x, bounds.left, bounds.right), farther(from.y, bounds.top, bounds.bottom)) +
        1);
}

// Strips

void CLinearClipHelper::Generate() {
    constexpr int64_t margin = 100, mostRuns = 1000;

    // With the middle of the bounds at the origin and the line from start to end turned along x,
    // every strip is an upright rectangle and only its left and right edges need working out.
    const CPoint       middle = bounds.CenterPoint();
    const T2DLtGeneral upright =
        T2DLtTranslate(-double(middle.x), -double(middle.y)) + T2DLtRotate::Radians(AngleOf(start, end));
    WorkIn(upright);
    const int64_t first = upright.ApplyTo(start).x;
    const int64_t last  = upright.ApplyTo(end).x;

    if (repeat) { // there and back, as one run
        // For ends 100 apart a run is 200, and bounds 1000 wide take 1000 / 200 + 2 = 7 of them.
        // Ends that coincide give a run of 0, which counts as too many and makes no strips.
        const int64_t run  = 2 * (last - first);
        const int64_t runs = run > 0 ? bounds.Width() / run + 2 : mostRuns + 1;
        if (runs > mostRuns)
            return;
        // The steps are shared out among the runs: 256 over 7 runs gives 36 entries there and,
        // mirrored, 36 back, so `steps` becomes 72 for each run.
        const std::vector<DWORD> there = MakeTable(std::max(steps / int(runs) & ~1, 2));
        table                          = there;
        table.insert(table.end(), there.rbegin(), there.rend());
        steps                 = int(table.size());
        const int64_t before  = first - bounds.left;
        // Rounded so that the first run starts at or before the left bound. With first = 50, a
        // left bound of -500 and runs of 200, before is 550, skipped is 3 and the start is -550. A
        // negative `before` skips forward, where division towards zero has the same effect.
        const int64_t skipped = before > 0 ? (before + run - 1) / run : before / run;
        for (int64_t left = first - skipped * run; left < bounds.right; left += run)
            AddStrips(left, left + run);
    } else {
        // Outside the two ends the first and the last colour carry on to the edges of the bounds.
        if (bounds.left < first)
            strips.push_back({first, 0});
        AddStrips(first, last);
        if (bounds.right > last)
            strips.push_back({bounds.right + margin, steps - 1});
    }

    // Each reaches back under those before it, or paper would shine between them. The first of every two
    // lies under one more, the second of them under three, the last of every four under seven, and the last
    // of all under everything: whatever the size of a pixel, one of its own colours fills it, and no place is
    // painted often.
    const int count = int(strips.size());
    for (int number = 1; number <= count; ++number) {
        // Strip 6 starts where strip 2 ends (6 - 2 * 2), and strip 7 where strip 5 ends. Strips 1,
        // 2, 4 and 8 come out below 0 and so start left of the bounds, as the last one does.
        const int before = number == count ? 0 : number - 2 * (number & -number);
        AddStrip(before > 0 ? strips[before - 1].right : bounds.left - margin, strips[number - 1]);
    }
}

void CLinearClipHelper::AddStrips(int64_t first, int64_t last) {
    int64_t right = first;
    // Entry n ends at (n + 1) / steps of the way: from 0 to 100 in 4 steps the edges are 25, 50,
    // 75 and 100. Strips that round to no width, or end before the bounds, are left out; the next
    // one kept reaches back over their place.
    for (int entry = 0, runEnd; entry < steps && right <= bounds.right; entry = runEnd + 1) {
        runEnd             = LastOfRun(entry);
        const int64_t left = right;
        right              = first + (last - first) * (runEnd + 1) / steps;
        if (right != left && right >= bounds.left)
            strips.push_back({right, runEnd});
    }
}

void CLinearClipHelper::AddStrip(int64_t left, const Strip& strip) {
    const int64_t top       = bounds.top - int64_t(100);
    const int64_t bottom    = bounds.bottom + int64_t(100);
    const CPoint  corners[] = {MakePoint(left, bottom), MakePoint(left, top), MakePoint(strip.right, top),
                               MakePoint(strip.right, bottom), MakePoint(left, bottom)};
    AddBand({corners, int(std::size(corners))}, strip.entry);
}

// Sectors

void CConicalClipHelper::BuildColourTable() {
    // With 8 steps the entries are 0 1 2 3 3 2 1 0, so the colours meet without a jump where the
    // full turn closes.
    const std::vector<DWORD> half = MakeTable(steps / 2);
    table                         = half;
    table.insert(table.end(), half.rbegin(), half.rend());
}

void CConicalClipHelper::Generate() {
    const TCRect       box(bounds);
    const T2DLtGeneral upright = T2DLtTranslate(-box.GetCenterX(), -box.GetCenterY()) +
                                 T2DLtRotate(TCAngle::FromRadians(AngleOf(centre, radius)));
    WorkIn(upright);
    const CPoint apex = upright.ApplyTo(centre);
    AddSectors(apex, 1);

    // Towards the middle sectors are finer than pixels, and what lies behind them shows: not the paper.
    constexpr int coarse = 16;
    if (steps > coarse)
        AddSectors(apex, coarse);
}

void CConicalClipHelper::AddSectors(CPoint apex, int entries) {
    // A chord runs inside its circle. With chords of at most a quarter turn, twice the reach still
    // leaves their middles about 1.4 times the reach away, so no corner of the bounds is missed.
    const double rim  = 2.0 * GetReach(apex);
    const double step = 2 * pi / steps;
    for (int last = steps - 1, entry; last >= 0; last = entry - 1) {
        // Goes from the last entry down, in groups of `entries` that grow backwards over equal
        // colours. Each sector runs half a step on beneath the one added before it: with 8 steps
        // of 45 degrees, entries 3 and 4 share a colour and span 135 to 247.5 degrees instead of
        // 225.
        entry = last - last % entries;
        while (entry > 0 && table[entry] == table[entry - 1])
            --entry;
        const double from = entry > 0 ? entry * step : -step / 2, to = (last + 1.5) * step;

        // A sector that passes a full turn cuts a hole into itself; one with chords of half a turn is a line.
        AddBandIfInBounds(MakeSector(apex, rim, from, std::min(to, from + 2 * pi), std::min(step, pi / 2)),
                          (entry + last) / 2);
    }
}

// Nested shapes

void NestedClipHelper::Generate() {
    // One shape is made around the centre at the size of the reach, and each band is a copy of it,
    // fitted so that its two axes end at the scaled radius points. With 4 steps these lie at 1/4,
    // 1/2, 3/4 and all of the way out. The smallest is added first and so ends up on top.
    const int           reach = GetReach(centre);
    const T2DArrayPoint shape = MakeShape(reach);
    const T2DDblPoint   middle(centre);

    for (int entry = 0, runEnd; entry < steps; entry = runEnd + 1) {
        runEnd            = LastOfRun(entry);
        const auto scaled = [&](CPoint radius) {
            return MakePoint(centre.x + (int64_t(radius.x) - centre.x) * (runEnd + 1) / steps,
                             centre.y + (int64_t(radius.y) - centre.y) * (runEnd + 1) / steps);
        };
        T2DLtGeneral fit;
        fit.Set(middle, {middle.x + reach, middle.y}, {middle.x, middle.y + reach}, middle, scaled(radius1),
                scaled(radius2));
        T2DArrayPoint band = shape;
        band.Transform(fit);
        AddBandIfInBounds(band, runEnd);
    }
    // Fills what the largest copy leaves open. It needs no test against the bounds, since the
    // reach takes in all of them.
    AddBand(MakeSquare(reach), steps - 1);
}

T2DArrayPoint NestedClipHelper::MakeSquare(int reach) const {
    CRect square(centre, centre);
    square.InflateRect(reach, reach);
    return {square, true};
}

T2DArrayPoint CEllipseClipHelper::MakeShape(int reach) const {
    T2DArrayPoint circle;
    circle.AppendEllipse(reach, reach, 0, 36000, 180, centre.x, centre.y, true);
    return circle;
}

} // namespace TovixGDI
