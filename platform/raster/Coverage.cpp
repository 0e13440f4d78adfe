#include "platform/raster/Coverage.h"

#include "platform/raster/Rasterizer.h"

#include <algorithm>
#include <cstring>

namespace {

// While spans are gathered their covers may move; until Finish, those that have any point here.
constexpr BYTE coversFollow = 0;

BYTE Product(unsigned a, unsigned b) {
    const uint16_t product = uint16_t(a * b);
    return BYTE(uint16_t(product + (product >> 8) + 128) >> 8);
}

CoverSpan Cut(CoverSpan span, int left, int right) {
    left        = std::max(left, span.x);
    span.length = std::max(int64_t(std::min(right, span.x + span.length)) - left, int64_t(0));
    if (span.covers && span.length > 0)
        span.covers += left - span.x;
    span.x = left;
    return span;
}

} // namespace

void RenderSpans(std::span<const CoverSpan> spans, const CRect& part, BYTE* mask, ptrdiff_t pitch) {
    for (const CoverSpan& whole : spans) {
        const CoverSpan span = Cut(whole, part.left, part.right);
        if (span.length == 0 || span.y < part.top || span.y >= part.bottom)
            continue;
        BYTE* const to = mask + (span.y - ptrdiff_t(part.top)) * pitch + (span.x - ptrdiff_t(part.left));
        if (span.covers)
            std::memcpy(to, span.covers, span.length);
        else
            std::memset(to, span.cover, span.length);
    }
}

Coverage::Coverage(const Rasterizer& rasterizer) { Assign(rasterizer); }

void Coverage::Clear() {
    spans.clear();
    covers.clear();
    rowStarts.clear();
    bounds = {};
}

void Coverage::Assign(const Rasterizer& rasterizer) {
    Clear();
    rasterizer.SweepBatches(rasterizer.GetBounds(),
                            [&](std::span<const CoverSpan> batch) { AppendCopies(batch); });
    Finish();
}

void Coverage::Assign(std::span<const CoverSpan> given) {
    Clear();
    AppendCopies(given);
    Finish();
}

void Coverage::AssignIntersection(std::span<const CoverSpan> shape, const Coverage& clip) {
    Clear();
    ForEachRow(shape, [&](int y, std::span<const CoverSpan> row) {
        const std::span<const CoverSpan> allowed = clip.GetRow(y);
        auto                             other   = std::ranges::partition_point(
                                          allowed, [&](const CoverSpan& span) { return span.x + span.length <= row[0].x; });
        for (auto mine = row.begin(); mine != row.end() && other != allowed.end();) {
            const int myEnd = mine->x + mine->length, otherEnd = other->x + other->length;
            if (mine->x < otherEnd && other->x < myEnd)
                AppendProduct(Cut(*mine, other->x, otherEnd), Cut(*other, mine->x, myEnd));
            myEnd < otherEnd ? ++mine : ++other;
        }
    });
    Finish();
}

// Answers where its covers go, if it has any.
BYTE* Coverage::Append(const CoverSpan& span) {
    if (!span.covers) {
        spans.push_back(span);
        return nullptr;
    }
    covers.resize(covers.size() + span.length);
    spans.push_back({span.x, span.length, &coversFollow, 255, span.y});
    return covers.data() + covers.size() - span.length;
}

void Coverage::AppendCopies(std::span<const CoverSpan> given) {
    for (const CoverSpan& span : given)
        if (BYTE* const to = Append(span))
            std::memcpy(to, span.covers, span.length);
}

void Coverage::AppendProduct(const CoverSpan& a, const CoverSpan& b) {
    if (!a.covers && !b.covers) {
        if (const BYTE cover = Product(a.cover, b.cover))
            Append({a.x, a.length, nullptr, cover, a.y});
        return;
    }
    const CoverSpan varied = a.covers ? a : b, other = a.covers ? b : a;
    BYTE* const     to = Append(varied);
    if (other.covers)
        std::transform(varied.covers, varied.covers + varied.length, other.covers, to, Product);
    else if (other.cover == 255)
        std::memcpy(to, varied.covers, varied.length);
    else
        std::transform(varied.covers, varied.covers + varied.length, to,
                       [&](BYTE cover) { return Product(cover, other.cover); });
}

void Coverage::Finish() {
    if (spans.empty())
        return;
    covers.resize(covers.size() + CoverSpan::slack);
    const BYTE* next = covers.data();
    RECT        box{spans.front().x, spans.front().y, spans.front().x, spans.back().y + 1};
    rowStarts.reserve(box.bottom - box.top + 1);
    for (size_t i = 0; i < spans.size(); ++i) {
        CoverSpan& span = spans[i];
        if (span.covers) {
            span.covers = next;
            next += span.length;
        }
        box.left  = std::min(box.left, span.x);
        box.right = std::max(box.right, span.x + span.length);
        while (std::ssize(rowStarts) <= span.y - box.top)
            rowStarts.push_back(uint32_t(i));
    }
    rowStarts.push_back(uint32_t(spans.size()));
    bounds = box;
}

std::span<const CoverSpan> Coverage::GetRows(int top, int bottom) const {
    top    = std::max(top, bounds.top);
    bottom = std::min(bottom, bounds.bottom);
    if (top >= bottom)
        return {};
    return {spans.data() + rowStarts[top - bounds.top], spans.data() + rowStarts[bottom - bounds.top]};
}

void Coverage::Render(const CRect& part, BYTE* mask, ptrdiff_t pitch) const {
    RenderSpans(GetRows(part.top, part.bottom), part, mask, pitch);
}
