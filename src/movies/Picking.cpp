// What lies under the mouse, or under a place that a script names
#include "src/movies/Timeline.h"

#include <algorithm>
#include <climits>

namespace TovixGDI::player {
namespace {

// Projects the point onto the side and clamps the result to its ends. A side without length counts
// as its start, which avoids a division by zero.
double DistanceToSide(T2DDblPoint point, T2DDblPoint from, T2DDblPoint to) {
    const double dx = to.x - from.x, dy = to.y - from.y, square = dx * dx + dy * dy;
    const double along =
        square > 0 ? std::clamp(((point.x - from.x) * dx + (point.y - from.y) * dy) / square, 0., 1.) : 0;
    return point.Distance(T2DDblPoint(from.x + along * dx, from.y + along * dy));
}

// A line contains what lies within half its width, and at least half a pixel, so that a hairline
// can still be hit. A fill counts the sides that cross the ray to the right of the point.
bool Contains(const Figures::Piece& piece, T2DDblPoint point, Performance& performance) {
    const double reach =
        piece.line ? std::max(piece.line->width, TovixSWF::TwipsPerPixel) * Figures::UnitsPerTwip / 2. : 0;
    // Written as a negation so that a NaN coordinate is rejected too. Only a piece whose box is
    // hit is charged for its nodes, and if Spend refuses, it counts as missed.
    if (!(point.x >= piece.box.left - reach && point.x <= piece.box.right + reach &&
          point.y >= piece.box.top - reach && point.y <= piece.box.bottom + reach) ||
        !performance.Spend(4 * piece.nodes))
        return false;
    T2DPolyPolygon polygons;
    piece.curves->ExpandAdaptive(
        &polygons,
        std::max<double>({Figures::UnitsPerTwip, piece.box.Width() / 4096., piece.box.Height() / 4096.}));
    int  turns = 0;
    bool near  = false;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        // A fill starts with the side from the last point back to the first. A line leaves that
        // one out, or its open ends would be joined.
        for (size_t i = piece.line ? 1 : 0; i < ring.size(); ++i) {
            const T2DDblPoint from(i ? ring[i - 1] : ring.back()), to(ring[i]);
            // The lower bound is inclusive and the upper one is not, so a corner at the very
            // height of the point is not counted for both of its sides where the outline passes
            // through.
            if (piece.line)
                near |= DistanceToSide(point, from, to) <= reach;
            else if ((from.y <= point.y) != (to.y <= point.y) &&
                     point.x < Between(from.x, to.x, (point.y - from.y) / (to.y - from.y)))
                turns += to.y > from.y ? 1 : -1;
        }
    });
    return near || (piece.winding ? turns : turns & 1);
}

} // namespace

// function(child) for those that are no masks and that no mask hides at the point, from the bottom up
template <class Function>
void Instance::ForUnmasked(const Children& list, T2DDblPoint onStage, const T2DLtGeneral& outward,
                           Function function) {
    // A mask at depth 3 with a clipDepth of 7 that misses the point hides depths 4 to 7, and depth
    // 8 is seen again.
    int hiddenUpTo = INT_MIN;
    for (const auto& [at, child] : list) {
        if (!performance.Spend(1))
            return;
        if (child->clipDepth && !child->Covers(onStage, outward))
            hiddenUpTo = std::max(hiddenUpTo, child->clipDepth);
        else if (!child->clipDepth && at > hiddenUpTo && child->visible)
            function(*child);
    }
}

bool Instance::Covers(T2DDblPoint onStage, const T2DLtGeneral& outward) {
    const T2DLtGeneral all = matrix + outward;
    if (!all.HasInverse())
        return false;
    // The point goes back from the stage into this instance, and below from there into the units
    // of each piece.
    const T2DDblPoint                     own    = all.GetInverse().ApplyTo(onStage);
    const std::span<const Figures::Piece> pieces = GetPieces();
    performance.Spend(16 * performance.figures.TakeWork());
    for (const Figures::Piece& piece : pieces)
        if (performance.Spend(1) && piece.toTwips.HasInverse() &&
            Contains(piece, piece.toTwips.GetInverse().ApplyTo(own), performance))
            return true;
    bool covers = false;
    ForUnmasked(GetHitParts(), onStage, all,
                [&](Instance& child) { covers = covers || child.Covers(onStage, all); });
    return covers;
}

// What does not take the mouse lets it through.
Instance* Instance::Pick(T2DDblPoint onStage, const T2DLtGeneral& outward) {
    // One that takes the mouse answers for all of its content, and its children are not asked.
    if (TakesMouse())
        return Covers(onStage, outward) ? this : nullptr;
    const T2DLtGeneral all     = matrix + outward;
    Instance*          topmost = nullptr;
    ForUnmasked(children, onStage, all, [&](Instance& child) {
        Instance* const over = child.GetMask();
        if (child.IsMask() || (over && !over->Covers(onStage, over->GetOutward())))
            return;
        // Children come from the bottom up, so the last one found lies on top.
        if (Instance* const picked = child.Pick(onStage, all))
            topmost = picked;
    });
    return topmost;
}

} // namespace TovixGDI::player
