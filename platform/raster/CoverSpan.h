#pragma once

#include "platform/base/Types.h"

#include <span>

// A run of pixels in one row and how much of each is covered
struct CoverSpan {
    // Vector loops may read this many bytes beyond the last cover; what stands there means nothing.
    static constexpr int slack = 32;

    int         x = 0, length = 0;
    const BYTE* covers = nullptr; // null: `cover` throughout. Some may be 0: those pixels stay as they are.
    BYTE        cover  = 255;
    int         y      = 0;
};

// row(y, spans) for each row of spans that come in rows from the top
template <class Row>
void ForEachRow(std::span<const CoverSpan> spans, Row&& row) {
    for (size_t first = 0, end = 0; first < spans.size(); first = end) {
        while (end < spans.size() && spans[end].y == spans[first].y)
            ++end;
        row(spans[first].y, spans.subspan(first, end - first));
    }
}
