#pragma once

#include <cstddef>
#include <span>

namespace TovixPixels {

// Each pixel takes after the nearest one of distance 0, if that lies nearer than its own distance says, which
// then becomes the true one. Pixels are counted row by row; take(to, from) copies one.
template <class Distance, class Take>
void TakeAfterNearest(std::span<Distance> distances, int width, Take take) {
    const size_t count = distances.size();
    for (const int step : {1, -1}) // from the left and above, then from the right and below
        for (size_t row = 0; row < count; row += width)
            for (int column = 0; column < width; ++column) {
                const size_t at   = step > 0 ? row + column : count - 1 - row - column;
                const auto   look = [&](size_t from) {
                    if (distances[from] + 1 >= distances[at])
                        return;
                    distances[at] = Distance(distances[from] + 1);
                    take(at, from);
                };
                if (distances[at] != 0 && column > 0)
                    look(at - step);
                if (distances[at] != 0 && row > 0)
                    look(at - step * ptrdiff_t(width));
            }
}

} // namespace TovixPixels
