#include "platform/swf/Sketch.h"

namespace TovixSWF {

void Sketch::Close() {
    if (filling && pen != start)
        Add({start, start});
    running = false;
}

// Each area is a layer of its own, so that it covers the lines before it.
void Sketch::Fill(std::optional<TovixSWF::Fill> fill) {
    Close();
    filling = fill.has_value();
    start   = pen;
    shape.layers.emplace_back();
    if (fill)
        shape.layers.back().fills.push_back(std::move(*fill));
    bytes += 512;
}

void Sketch::SetLine(std::optional<Line> style) {
    line    = std::move(style);
    running = false;
}

void Sketch::MoveTo(CPoint to) {
    Close();
    pen = start = to;
}

void Sketch::Add(const Edge& edge) {
    if (shape.layers.empty())
        shape.layers.emplace_back();
    ShapeLayer& layer = shape.layers.back();
    if (!std::exchange(running, true)) {
        if (line)
            layer.lines.push_back(*line);
        layer.runs.push_back({0, filling, line ? int(layer.lines.size()) : 0, pen, {}});
        bytes += 512;
    }
    layer.runs.back().edges.push_back(edge);

    const int half = line ? (std::max(line->width, TwipsPerPixel) + 1) / 2 : 0;
    TCRect    box(shape.bounds);
    for (const CPoint point : {pen, edge.control, edge.to})
        box |= RECT{point.x - half, point.y - half, point.x + half, point.y + half};
    shape.bounds = box;
    pen          = edge.to;
    changed      = true;
    bytes += 192;
}

Shape Sketch::Finish() const {
    Sketch closed = *this;
    closed.Close();
    return std::move(closed.shape);
}

} // namespace TovixSWF
