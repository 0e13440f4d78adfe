/*
 * Serves the bytes of a mask as the alphas of a span and leaves the colours untouched.
 */
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"
#include "src/fills/SpanSource.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {

// The levels of a mask of 8 bits, and full opacity around it
class SpanConvMask8 : public SpanSource {
public:
    SpanConvMask8(TovixPixels::View levels, CPoint topLeft) : mask(std::move(levels)), origin(topLeft) {}

    void Generate(DWORD*, BYTE* alpha, int x, int y, int count) const override {
        std::fill_n(alpha, count, 255);
        // In 64 bits, since the difference of two ints may not fit into one.
        const int64_t column = int64_t(x) - origin.x, row = int64_t(y) - origin.y;
        // With 8 pixels from column -3 and a mask 4 wide, first is 0 and end is 4: four levels go
        // to alpha + 3.
        const int64_t first = std::max<int64_t>(column, 0),
                      end   = std::min<int64_t>(column + count, mask.width);
        if (row >= 0 && row < mask.height && first < end)
            std::memcpy(alpha + (first - column), mask.Row(int(row)) + first, end - first);
    }

private:
    TovixPixels::View mask;
    CPoint            origin;
};

} // namespace TovixGDI
