#pragma once

#include "platform/geometry/Polygon.h"

#include <vector>

// The outline of a wide line, filled by winding. Boxes round stretches of it, and round stretches of those,
// let many points be tested quickly.
class T2DLineBody {
public:
    explicit T2DLineBody(const T2DArrayPoint& ring); // borrowed, not empty

    // A line that runs over one place again and again has it in most of its boxes. So that testing all its
    // points does not take for ever, the work is limited; beyond the limit the answer is no.
    bool Holds(T2DDblPoint);

private:
    static constexpr size_t perBox = 8;

    CPoint At(size_t i) const { return ring[i < ring.size() ? i : 0]; }
    int    WindingOf(size_t level, size_t first, size_t length, T2DDblPoint);

    const T2DArrayPoint&            ring;
    std::vector<std::vector<CRect>> boxes; // of 8 edges each, of 64, and so on to that of all
    int64_t                         testsLeft;
};
