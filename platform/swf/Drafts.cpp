/*
 * Gathers drawing and placing calls into shape and sprite records, which each Finish moves out, so
 * a draft is spent afterwards. Edges all pass through AddEdge, which keeps the pen at the end of
 * the last one. Fill, line and bounds are read only at the end and may be set after the figures.
 * Timeline changes go into the last frame, the open one, while a map of depths tells a move from a
 * new placing.
 */
#include "platform/swf/Drafts.h"

#include "platform/geometry/Cubic.h"
#include "platform/swf/Tags.h"

#include <numbers>

namespace TovixSWF {

T2DLtGeneral MatrixParts::Join() const {
    T2DLtGeneral matrix(scaleX, skewX, 0, skewY, scaleY, 0);
    if (degrees != 0)
        matrix += T2DLtRotate::Radians(degrees * std::numbers::pi / 180);
    return matrix + T2DLtTranslate(move.x, move.y);
}

void ShapeDraft::MoveTo(CPoint to) {
    // A second move in a row reuses the run that has no edges yet.
    if (runs.empty() || !runs.back().edges.empty())
        runs.emplace_back().edges.reserve(12);
    pen = runs.back().from = to;
}

void ShapeDraft::AddEdge(const Edge& edge) {
    if (runs.empty())
        MoveTo(pen);
    runs.back().edges.push_back(edge);
    pen = edge.to;
}

// The quadratic for a step h strays by |a| h^3 sqrt(3) / 36 at most. A quarter of a twip leaves room for
// rounding.
void ShapeDraft::CubicTo(const CPoint (&points)[4]) {
    if (points[0] != pen || runs.empty())
        runs.empty() ? MoveTo(points[0]) : LineTo(points[0]);
    const T2DCubic cubic({points[0], points[1], points[2], points[3]});
    // With |a| = 1000 the root is about 5.77, so 6 steps, each straying about 0.22.
    const int steps  = 1 + int(std::cbrt(std::hypot(cubic.a.x, cubic.a.y) * std::numbers::sqrt3 / 36 / 0.25));
    T2DDblPoint from = points[0];
    for (int step = 1; step <= steps; ++step) {
        const T2DDblPoint to = cubic.At(double(step) / steps), half = cubic.At((step - 0.5) / steps);
        // The control point is twice the curve's middle less the chord's: for 0 to 10 through 8 it
        // is 2 * 8 - 5 = 11.
        AddEdge({PointBetween(PointBetween(from, to, 0.5), half, 2).Round(),
                 step < steps ? to.Round() : points[3], true});
        // Carried on unrounded, so that rounding errors don't add up.
        from = to;
    }
}

T2DLtGeneral ShapeDraft::GetFillMatrix(const CRect& box) const {
    constexpr double across = 2 * Fill::GradientReach;
    if (fillMatrix)
        return fillMatrix->Join();
    // The turn comes before the stretch to the box, so in a box that isn't square the angle seen
    // differs.
    if (fill->kind != Fill::Picture)
        return MatrixParts{1, 1, 0, 0, gradientTurn, {}}.Join() +
               MatrixParts{box.Width() / across, box.Height() / across, 0, 0, 0, box.CenterPoint()}.Join();
    if (pictureSize == CSize())
        return T2DLtScale(TwipsPerPixel) + T2DLtTranslate(box.left, box.top);
    return T2DLtGeneral(box, CRect(CPoint(), pictureSize));
}

Shape ShapeDraft::Finish() && {
    Shape       shape;
    ShapeLayer& layer = shape.layers.emplace_back();
    TCRect      box;
    layer.runs.reserve(runs.size());
    for (Run& run : runs) {
        if (run.edges.empty())
            continue;
        box |= run.from;
        // A quadratic stays within the hull of its points, so the box may be too large but not too
        // small.
        for (size_t i = 0; !bounds && i < run.edges.size(); ++i)
            (box |= run.edges[i].control) |= run.edges[i].to;
        const CPoint start = run.from, end = run.edges.back().to;
        run.fill1 = fill.has_value();
        run.line  = line.has_value();
        layer.runs.push_back(std::move(run));
        if (fill && end != start)
            layer.runs.push_back({0, 1, 0, end, {{start, start}}});
    }
    shape.bounds = bounds.value_or(box);
    shape.bounds.NormalizeRect();
    if (fill) {
        // Must precede the widening for the line, or the fill would stretch with it.
        if (fill->kind != Fill::Solid)
            fill->matrix = GetFillMatrix(shape.bounds);
        layer.fills.push_back(std::move(*fill));
    }
    if (line) {
        // Half the width, rounded up: 41 gives 21.
        const int half = (std::max(line->width, TwipsPerPixel) - 1) / 2 + 1;
        shape.bounds.InflateRect(half, half);
        layer.lines.push_back(*line);
    }
    return shape;
}

TimelineDraft::Position TimelineDraft::Put(int id, int depth) {
    const auto found = standing.find(depth);
    Place      place;
    place.depth  = depth;
    place.move   = found != standing.end() && found->second == id;
    place.matrix = T2DLtGeneral();
    if (place.move) {
        place.colours = ColourTransform();
    } else {
        // The removal has to be recorded before the new placing at that depth.
        Take(depth);
        place.id = standing[depth] = id;
    }
    mostDepth = std::max(mostDepth, depth);
    frames.back().changes.emplace_back(std::move(place));
    // Indices, since a reference would dangle once the vectors grow.
    return {frames.size() - 1, frames.back().changes.size() - 1};
}

void TimelineDraft::Take(int depth) {
    if (standing.erase(depth))
        frames.back().changes.emplace_back(Remove{depth});
}

// One beyond the format's count is enough to make writing fail.
void TimelineDraft::ShowFrames(int count) {
    // ShowFrames(2) on a new draft leaves three frames, the third open; zero or less changes
    // nothing.
    frames.resize(
        std::max(frames.size(), std::min<size_t>(frames.size() + std::max(count, 0), MostFrames + 2)));
}

Sprite TimelineDraft::Finish(bool withOpenFrame) && {
    if (frames.size() > 1 && (!withOpenFrame || frames.back().changes.empty()))
        frames.pop_back();
    return {std::move(frames)};
}

} // namespace TovixSWF
