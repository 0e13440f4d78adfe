#include "platform/geometry/LineBody.h"

#include "platform/geometry/Winding.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int64_t edgeTestsForAnyRing = 1 << 23;
constexpr int64_t edgeTestsPerEdge    = 128;

} // namespace

T2DLineBody::T2DLineBody(const T2DArrayPoint& ring)
    : ring(ring), box(ring.GetBBox()),
      edgeTestsLeft(edgeTestsForAnyRing + edgeTestsPerEdge * std::ssize(ring)) {
    double climb = 1;
    for (size_t i = 0; i < ring.size(); ++i)
        climb += std::abs(double(ring[i].y) - Next(i).y);
    // Strips as high as the mean edge: an edge lies in two or three.
    stripHeight = std::max(1.0, climb / ring.size());
    strips.resize(StripOf(box.bottom) + 1);
    for (size_t i = 0; i < ring.size(); ++i) {
        const size_t last = StripOf(std::max(ring[i].y, Next(i).y));
        for (size_t strip = StripOf(std::min(ring[i].y, Next(i).y)); strip <= last; ++strip)
            strips[strip].push_back(uint32_t(i));
    }
}

bool T2DLineBody::Holds(T2DDblPoint point) {
    if (point.y < box.top || point.y > box.bottom || edgeTestsLeft <= 0)
        return false;
    const std::vector<uint32_t>& strip = strips[StripOf(point.y)];
    edgeTestsLeft -= std::ssize(strip);
    int winding = 0;
    for (const uint32_t i : strip)
        winding += T2DWinding::OfEdge(ring[i], Next(i), point);
    return winding != 0;
}
