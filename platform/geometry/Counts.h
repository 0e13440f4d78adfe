#pragma once

#include "platform/geometry/Polygon.h"

// Whether counts from a host can be trusted with these points: none negative, and no more than there are
inline bool CountsFit(const T2DArrayPoint& points, const std::vector<int>& counts) {
    size_t left = points.size();
    for (const int count : counts) {
        if (count < 0 || size_t(count) > left)
            return false;
        left -= count;
    }
    return true;
}
