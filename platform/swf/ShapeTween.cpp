#include "platform/base/Numbers.h"
#include "platform/swf/Records.h"

namespace TovixSWF {
namespace {

// Every edge with its start, whatever the runs
std::vector<std::pair<CPoint, Edge>> ListEdges(const Shape& shape) {
    std::vector<std::pair<CPoint, Edge>> edges;
    for (const ShapeLayer& layer : shape.layers)
        for (const Run& run : layer.runs) {
            CPoint from = run.from;
            for (const Edge& edge : run.edges)
                edges.emplace_back(std::exchange(from, edge.to), edge);
        }
    return edges;
}

CPoint ControlOf(CPoint from, const Edge& edge) {
    return edge.curved ? edge.control : PointBetween(from, edge.to, 0.5).Round();
}

struct Mixer {
    double part;

    double operator()(double a, double b) const { return Between(a, b, part); }
    CPoint operator()(CPoint a, CPoint b) const { return PointBetween(a, b, part).Round(); }
    BYTE   operator()(BYTE a, BYTE b) const { return BYTE(RoundHalfUp(Between(a, b, part))); }
    Colour operator()(Colour a, Colour b) const {
        const Mixer& mix = *this;
        return {mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(a.a, b.a)};
    }

    void Turn(Fill& fill, const Fill& end) const {
        const Mixer& mix = *this;
        fill.colour      = mix(fill.colour, end.colour);
        fill.focus       = mix(fill.focus, end.focus);
        for (const auto entry : {&T2DLtGeneral::m11, &T2DLtGeneral::m12, &T2DLtGeneral::m13,
                                 &T2DLtGeneral::m21, &T2DLtGeneral::m22, &T2DLtGeneral::m23})
            fill.matrix.*entry = mix(fill.matrix.*entry, end.matrix.*entry);
        for (size_t i = 0; i < std::min(fill.stops.size(), end.stops.size()); ++i)
            fill.stops[i] = {mix(fill.stops[i].ratio, end.stops[i].ratio),
                             mix(fill.stops[i].colour, end.stops[i].colour)};
    }
};

} // namespace

CRect ShapeTween::GetBounds(int ratio) const {
    const Mixer mix{double(ratio) / LastRatio};
    return {mix(from.bounds.TopLeft(), to.bounds.TopLeft()),
            mix(from.bounds.BottomRight(), to.bounds.BottomRight())};
}

Shape ShapeTween::At(int ratio) const {
    const Mixer mix{double(ratio) / LastRatio};
    Shape       shape = from;
    shape.bounds      = GetBounds(ratio);
    if (from.layers.empty() || to.layers.empty())
        return shape;
    ShapeLayer&       layer = shape.layers[0];
    const ShapeLayer& end   = to.layers[0];
    for (size_t i = 0; i < std::min(layer.fills.size(), end.fills.size()); ++i)
        mix.Turn(layer.fills[i], end.fills[i]);
    for (size_t i = 0; i < std::min(layer.lines.size(), end.lines.size()); ++i) {
        Line& line  = layer.lines[i];
        line.width  = RoundHalfUp(mix(double(line.width), double(end.lines[i].width)));
        line.colour = mix(line.colour, end.lines[i].colour);
        if (line.fill && end.lines[i].fill)
            mix.Turn(*line.fill, *end.lines[i].fill);
    }

    const auto ends = ListEdges(to);
    size_t     next = 0;
    for (Run& run : layer.runs) {
        CPoint before = run.from;
        for (Edge& edge : run.edges) {
            if (next == ends.size())
                return shape;
            const auto& [start, last] = ends[next++];
            if (&edge == &run.edges.front())
                run.from = mix(before, start);
            const CPoint control = mix(ControlOf(before, edge), ControlOf(start, last));
            before               = edge.to;
            edge                 = {control, mix(edge.to, last.to), edge.curved || last.curved};
        }
    }
    return shape;
}

} // namespace TovixSWF
