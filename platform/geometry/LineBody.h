#pragma once

#include "platform/geometry/Polygon.h"

#include <vector>

// The outline of a wide line, filled by winding. Its edges are filed by level strips, so that many points can
// be tested quickly.
class T2DLineBody {
public:
    explicit T2DLineBody(const T2DArrayPoint& ring); // borrowed, not empty

    // A line that runs over one place again and again has all its edges in the same strips. So that testing
    // all its points does not take for ever, the work is limited; beyond the limit the answer is no.
    bool Holds(T2DDblPoint);

private:
    CPoint Next(size_t i) const { return ring[i + 1 < ring.size() ? i + 1 : 0]; }
    size_t StripOf(double y) const { return size_t((y - box.top) / stripHeight); }

    const T2DArrayPoint&               ring;
    CRect                              box;
    double                             stripHeight;
    std::vector<std::vector<uint32_t>> strips;
    int64_t                            edgeTestsLeft;
};
