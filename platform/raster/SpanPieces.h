#pragma once

#include "platform/raster/CoverSpan.h"

#include <algorithm>

namespace TovixGDI {

// From a span to the row that is fetched while it is blended. Memory takes several rows' time to answer, but
// below a short span the shape is soon somewhere else.
[[gnu::always_inline]] inline ptrdiff_t GetWayAhead(int length, ptrdiff_t pitch) {
    return length < 96 ? pitch : 4 * pitch;
}

// Spans without gaps between them share the calls of their sources: generate(x, y, length) for each piece of
// such a stretch, then paint(part of a span, index of its first pixel in the piece) for all that lies in it.
template <class Generate, class Paint>
void ForEachPieceOfSpans(std::span<const CoverSpan> spans, int longestPiece, Generate generate, Paint paint) {
    for (size_t next = 0, end = 0; next < spans.size();) {
        const int y    = spans[next].y;
        int       stop = spans[next].x;
        for (; end < spans.size() && spans[end].y == y && spans[end].x == stop; ++end)
            stop += spans[end].length;

        for (int left = spans[next].x, right = 0; left < stop; left = right) {
            right = left + std::min(longestPiece, stop - left);
            generate(left, y, right - left);
            for (; next < end && spans[next].x < right; ++next) {
                const CoverSpan& span = spans[next];
                const int        from = std::max(span.x, left), to = std::min(span.x + span.length, right);
                paint({from, to - from, span.covers ? span.covers + (from - span.x) : nullptr, span.cover, y},
                      from - left);
                if (span.x + span.length > right)
                    break;
            }
        }
        next = end;
    }
}

} // namespace TovixGDI
