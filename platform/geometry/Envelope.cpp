#include "platform/geometry/Envelope.h"

namespace {

// The top from left to right and the bottom from right to left; the sides are straight.
T2DEnvelope Between(const CPoint (&top)[4], const CPoint (&bottom)[4]) {
    T2DCurve   curve;
    const auto side = [&](CPoint from, CPoint to) {
        curve.AddCubic(PointBetween(from, to, 1.0 / 3).Round(), PointBetween(from, to, 2.0 / 3).Round(), to);
    };
    curve.StartCurve(top[0]);
    curve.AddCubic(top[1], top[2], top[3]);
    side(top[3], bottom[0]);
    curve.AddCubic(bottom[1], bottom[2], bottom[3]);
    side(bottom[3], top[0]);
    curve.SetIsClosed(true);
    return {{0, 0, 1001, 1001}, curve};
}

// The same by the heights alone, both from left to right
T2DEnvelope OfHeights(const int (&top)[4], const int (&bottom)[4]) {
    return Between({{0, top[0]}, {333, top[1]}, {667, top[2]}, {1000, top[3]}},
                   {{1000, bottom[3]}, {667, bottom[2]}, {333, bottom[1]}, {0, bottom[0]}});
}

} // namespace

const std::vector<T2DEnvelope>& T2DGetDefaultEnvelopeStyles() {
    static const std::vector<T2DEnvelope> styles{
        OfHeights({300, -100, -100, 300}, {1000, 600, 600, 1000}),
        OfHeights({0, 400, 400, 0}, {700, 1100, 1100, 700}),
        OfHeights({240, -80, -80, 240}, {760, 1080, 1080, 760}),
        OfHeights({0, 320, 320, 0}, {1000, 680, 680, 1000}),
        OfHeights({150, -369, 669, 150}, {850, 331, 1369, 850}),
        OfHeights({60, 520, -260, 90}, {860, 1320, 540, 890}),
        Between({{0, 0}, {333, 0}, {667, 0}, {1000, 0}},
                {{800, 1000}, {600, 1000}, {400, 1000}, {200, 1000}}),
        Between({{200, 0}, {400, 0}, {600, 0}, {800, 0}},
                {{1000, 1000}, {667, 1000}, {333, 1000}, {0, 1000}})};
    return styles;
}
