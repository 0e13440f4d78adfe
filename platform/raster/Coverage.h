#pragma once

#include "platform/base/Rect.h"
#include "platform/raster/CoverSpan.h"

class Rasterizer;

// The spans of a shape, kept: a clip area that many shapes meet, or a glyph that is drawn again and again.
// Several threads may read one at once.
class Coverage {
public:
    Coverage() = default;
    explicit Coverage(const Rasterizer&);
    Coverage(Coverage&&)            = default; // no copies: the spans point into it
    Coverage& operator=(Coverage&&) = default;

    // These keep the memory for the next time.
    void Clear();
    void Assign(const Rasterizer&);
    void Assign(std::span<const CoverSpan>); // in rows from the top, left to right

    // What both cover, a cover being (t + (t >> 8) + 128) >> 8 with t = a b.
    // Neither may be part of this one.
    void AssignIntersection(std::span<const CoverSpan> spans, const Coverage& clip);

    bool  IsEmpty() const { return spans.empty(); }
    CRect GetBounds() const { return bounds; }

    // In rows from the top, left to right
    std::span<const CoverSpan> GetSpans() const { return spans; }
    std::span<const CoverSpan> GetRows(int top, int bottom) const;
    std::span<const CoverSpan> GetRow(int y) const { return GetRows(y, y + 1); }

    // Writes the covers of `part` into a cleared 8-bit mask whose first byte is the part's left top.
    void Render(const CRect& part, BYTE* mask, ptrdiff_t pitch) const;

private:
    BYTE* Append(const CoverSpan&);
    void  AppendCopies(std::span<const CoverSpan>);
    void  AppendProduct(const CoverSpan&, const CoverSpan&);
    void  Finish();

    std::vector<CoverSpan> spans;
    std::vector<BYTE>      covers;
    std::vector<uint32_t>  rowStarts; // in `spans`, for each row of the bounds and one more
    CRect                  bounds;
};

// The same for any spans
void RenderSpans(std::span<const CoverSpan>, const CRect& part, BYTE* mask, ptrdiff_t pitch);
