#include "platform/raster/Rasterizer.h"

#include "platform/base/PerThread.h"
#include "platform/base/Processor.h"
#include "platform/raster/Cells.h"
#include "platform/raster/Coverage.h"

#include <algorithm>
#include <memory>
#include <numeric>
#include <utility>

using namespace TovixRaster;

namespace {

constexpr int    cellsInBand   = 80 * 1024; // they stay in the second cache
constexpr size_t mostKeptEdges = 1 << 20;

// The memory of a sweep, which its thread keeps for the next
struct Scratch {
    struct alignas(64) Group {
        uint32_t cells[groupSize];
    };

    std::vector<Group>     groups;
    std::vector<BYTE>      touched, covers;
    std::vector<uint16_t>  changes;
    std::vector<uint32_t>  listed, runStarts;
    std::vector<CoverSpan> spans;
    std::vector<Edge>      edges;
    std::vector<size_t>    bandEnds;

    // All but the edges, for a band of that many groups
    void Reserve(size_t count) {
        if (count <= reserved)
            return;
        const size_t size = count + arraySlack;
        groups.resize(size);
        touched.resize(size);
        covers.resize(size * groupSize);
        changes.resize(size);
        listed.resize(size);
        runStarts.resize(size);
        spans.resize(size); // two for each run, and runs have gaps between them
        reserved = count;
    }

    size_t                   reserved = 0;
    bool                     busy     = false;
    std::unique_ptr<Scratch> inner; // for a sweep that the receiver of spans starts
};

class ScratchLoan {
public:
    ScratchLoan() {
        for (scratch = &PerThread<Scratch>(); scratch->busy; scratch = scratch->inner.get())
            if (!scratch->inner)
                scratch->inner = std::make_unique<Scratch>();
        scratch->busy = true;
    }
    ~ScratchLoan() { scratch->busy = false; }
    ScratchLoan(const ScratchLoan&)            = delete;
    ScratchLoan& operator=(const ScratchLoan&) = delete;

    Scratch& operator*() const { return *scratch; }

private:
    Scratch* scratch;
};

// Answers the end of the spans.
CoverSpan* FillBand(const CellBand& band, std::span<const Edge> edges, const SpanStore& store) {
#ifdef __x86_64__
    if (UseAvx2()) {
        AddEdgesAvx2(band, edges);
        return TakeSpansAvx2(band, store);
    }
#endif
    AddEdges(band, edges);
    return TakeSpans(band, store);
}

// function(top, bottom, the edges that meet those rows) for each band of the area that has any
template <class Function>
void ForEachBand(std::span<const Edge> all, const RECT& area, int rowBits, Scratch& scratch,
                 Function function) {
    const int  top = area.top * subpixels, bottom = area.bottom * subpixels;
    const int  bands  = ((area.bottom - area.top - 1) >> rowBits) + 1;
    const auto bandOf = [&](const Edge& edge) { // the first; one more than there are for edges without any
        const int  start = std::min(edge.y0, edge.y1), end = std::max(edge.y0, edge.y1);
        const bool idle = (end <= top) | (start >= bottom);
        return idle ? bands : (std::max(start, top) - top) >> subpixelBits >> rowBits;
    };

    // Filed by counting. Afterwards each entry is where its band's edges end.
    std::vector<size_t>& ends = scratch.bandEnds;
    ends.assign(bands + 1, 0);
    for (const Edge& edge : all)
        ++ends[bandOf(edge)];
    std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), size_t(0));
    const size_t active = ends[bands]; // the idle ones all go to one place behind these
    scratch.edges.resize(std::max(scratch.edges.size(), active + 1));
    Edge* const edges = scratch.edges.data();
    for (const Edge& edge : all) {
        const int band    = bandOf(edge);
        edges[ends[band]] = edge;
        ends[band] += band != bands;
    }

    size_t first = 0;
    for (int band = 0; band < bands; ++band) {
        const size_t end = ends[band];
        if (first == end)
            continue;
        const int from = area.top + (band << rowBits), to = std::min(from + (1 << rowBits), area.bottom);
        function(from, to, std::span<const Edge>(edges + first, edges + end));

        // Those that go on move up to the next band's.
        size_t kept = end;
        for (size_t i = end; i > first; --i) {
            const Edge edge = edges[i - 1];
            edges[kept - 1] = edge;
            kept -= std::max(edge.y0, edge.y1) > to * subpixels;
        }
        first = kept;
    }
    if (scratch.edges.size() > mostKeptEdges)
        scratch.edges = std::vector<Edge>();
}

// Answers the end of the spans that still cover something.
CoverSpan* ApplyGamma(const std::array<BYTE, 256>& table, CoverSpan* spans, const CoverSpan* end,
                      BYTE* covers) {
    CoverSpan* out = spans;
    for (CoverSpan span : std::span<const CoverSpan>(spans, end)) {
        if (span.covers)
            std::transform(span.covers, span.covers + span.length, covers + (span.covers - covers),
                           [&](BYTE cover) { return table[cover]; });
        else
            span.cover = table[span.cover];
        *out = span;
        out += span.cover != 0;
    }
    return out;
}

// ---- Upright boxes need no cells: a pixel's cover is the product of what its column and its row have
// inside.

bool IsBox(std::span<const Edge> edges) {
    return edges.size() == 2 && edges[0].x0 == edges[0].x1 && edges[1].x0 == edges[1].x1 &&
           edges[0].y0 == edges[1].y1 && edges[0].y1 == edges[1].y0;
}

// batch(spans). Null for a gamma table: none.
template <class Batch>
void SweepBox(std::span<const Edge> edges, const RECT& area, CPoint origin, const BYTE* gamma, Batch batch) {
    constexpr int widestInOne = 40, rowsAtOnce = 64;

    const Edge &left = edges[edges[1].x0 < edges[0].x0], &right = edges[edges[1].x0 >= edges[0].x0];
    const int   top = std::min(left.y0, left.y1), bottom = std::max(left.y0, left.y1);
    const auto  inside = [](int pixel, int from, int to) {
        return std::max(std::min(to, (pixel + 1) * subpixels) - std::max(from, pixel * subpixels), 0);
    };
    const int x0 = std::max(area.left, left.x0 >> subpixelBits),
              x1 = std::min(area.right, (right.x0 + subpixels - 1) >> subpixelBits), width = x1 - x0;
    const int y0 = std::max(area.top, top >> subpixelBits),
              y1 = std::min(area.bottom, (bottom + subpixels - 1) >> subpixelBits);
    if (width <= 0 || y0 >= y1)
        return;
    const int firstShare = inside(x0, left.x0, right.x0), lastShare = inside(x1 - 1, left.x0, right.x0);
    const int rounding = left.y1 < left.y0 ? subpixels - 1 : 0; // cells round a negative area down too

    union Spans { // left as it is until it is written
        Spans() {}
        CoverSpan at[3 * rowsAtOnce];
    } spans;
    CoverSpan* out = spans.at;

    const auto addRows = [&](int from, int to, BYTE* covers) {
        if (from >= to)
            return;
        const int  height  = inside(from, top, bottom);
        const auto coverOf = [&](int share) {
            const int cover = std::min((share * height + rounding) >> subpixelBits, 255);
            return gamma ? gamma[cover] : BYTE(cover);
        };
        const BYTE first = coverOf(firstShare), middle = coverOf(subpixels), last = coverOf(lastShare);

        CoverSpan  row[3];
        int        count = 0;
        const int  x = origin.x + x0, before = first != middle, behind = last != middle;
        const auto add = [&](int start, int length, BYTE cover) {
            if (cover != 0)
                row[count++] = {start, length, nullptr, cover};
        };
        if ((before || behind) && width <= widestInOne) {
            std::fill_n(covers, widestInOne, middle);
            covers[0]         = first;
            covers[width - 1] = last;
            row[count++]      = {x, width, covers};
        } else {
            add(x, 1, before ? first : 0);
            add(x + before, width - before - behind, middle);
            add(x + width - 1, 1, behind ? last : 0);
        }
        for (int y = from; y < to; ++y) {
            if (out + count > std::end(spans.at))
                batch({spans.at, std::exchange(out, spans.at)});
            for (int i = 0; i < count; ++i, ++out) {
                *out   = row[i];
                out->y = origin.y + y;
            }
        }
    };
    BYTE      covers[3][widestInOne + CoverSpan::slack];
    const int firstWhole = y0 + (inside(y0, top, bottom) < subpixels);
    const int endOfWhole = std::max(firstWhole, y1 - (inside(y1 - 1, top, bottom) < subpixels));
    addRows(y0, firstWhole, covers[0]);
    addRows(firstWhole, endOfWhole, covers[1]);
    addRows(endOfWhole, y1, covers[2]);
    if (out != spans.at)
        batch({spans.at, out});
}

} // namespace

void Rasterizer::SetTolerance(double pixels) { tolerance = std::max(1.0 / subpixels, pixels); }

void Rasterizer::SetAntialias(bool smooth) { smooth ? SetGammaPower(1) : SetThreshold(0.5); }

void Rasterizer::SetThreshold(double least) {
    if (gamma == Gamma::Threshold && gammaValue == least)
        return;
    SetGamma([least](double coverage) { return coverage < least ? 0.0 : 1.0; });
    gamma      = Gamma::Threshold;
    gammaValue = least;
}

void Rasterizer::SetGammaPower(double exponent) {
    if (exponent == 1) {
        gamma = Gamma::None;
    } else if (gamma != Gamma::Power || gammaValue != exponent) {
        SetGamma([exponent](double coverage) { return std::pow(coverage, exponent); });
        gamma      = Gamma::Power;
        gammaValue = exponent;
    }
}

// What is not touched stays so, whatever the curve says.
void Rasterizer::SetGamma(const std::function<double(double)>& curve) {
    gamma = curve ? Gamma::Custom : Gamma::None;
    for (int cover = 1; curve && cover < 256; ++cover)
        gammaTable[cover] = BYTE(std::clamp(RoundHalfUp(curve(cover / 255.0) * 255), 0, 255));
}

void Rasterizer::Add(const T2DDblPoint* ring, int count, const T2DLtGeneral& toDevice) {
    if (ring && count > 0)
        edges.AddRing(std::span(ring, count), toDevice);
}

void Rasterizer::Add(const CPoint* ring, int count, const T2DLtGeneral& toDevice) {
    if (ring && count > 0)
        edges.AddRing(std::span(ring, count), toDevice);
}

void Rasterizer::Add(const T2DPolyPolygon& polygons, const T2DLtGeneral& toDevice) {
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) { edges.AddRing(ring, toDevice); });
}

void Rasterizer::Add(const T2DCurve& curve, const T2DLtGeneral& toDevice) {
    edges.AddCurve<CPoint>(curve.points, curve.kinds, toDevice, tolerance);
}

void Rasterizer::Add(const T2DDblCurve& curve, const T2DLtGeneral& toDevice) {
    edges.AddCurve<T2DDblPoint>(curve.points, curve.kinds, toDevice, tolerance);
}

void Rasterizer::Add(const T2DPolyCurve& curves, const T2DLtGeneral& toDevice) {
    for (const T2DCurve& curve : curves.curves)
        Add(curve, toDevice);
}

void Rasterizer::Add(const T2DPolyDblCurve& curves, const T2DLtGeneral& toDevice) {
    for (const T2DDblCurve& curve : curves.curves)
        Add(curve, toDevice);
}

void Rasterizer::Render(const CRect& part, BYTE* mask, ptrdiff_t pitch) const {
    SweepBatches(part, [&](std::span<const CoverSpan> spans) { RenderSpans(spans, part, mask, pitch); });
}

void Rasterizer::SweepInto(const CRect& part, void* function, Receiver receiver) const {
    CRect common;
    if (!common.IntersectRect(GetBounds(), part))
        return;
    const CPoint origin = edges.GetOrigin();
    const RECT   area{common.left - origin.x, common.top - origin.y, common.right - origin.x,
                    common.bottom - origin.y};
    if (IsBox(edges.Get()))
        return SweepBox(edges.Get(), area, origin, gamma == Gamma::None ? nullptr : gammaTable.data(),
                        [&](std::span<const CoverSpan> spans) { receiver(function, spans); });
    const int width = area.right - area.left, height = area.bottom - area.top;

    // An edge may flag two cells beyond the last pixel. An odd number of groups spreads a column over the
    // sets of the cache.
    const bool flagged = width > widestUnflagged;
    const int  groups =
        flagged ? ((width + 2) / groupSize + 1 + groupsBetweenRows) | 1 : width / groupSize + 1;
    const bool   whole   = int64_t(groups) * groupSize * height <= cellsInBand;
    const int    rowBits = whole ? 0 : std::bit_width(unsigned(cellsInBand / groupSize / groups) | 1) - 1;
    const size_t rows    = whole ? height : 1 << rowBits;

    const ScratchLoan loan;
    Scratch&          scratch = *loan;
    scratch.Reserve(rows * groups);
    uint32_t* const cells   = reinterpret_cast<uint32_t*>(scratch.groups.data());
    BYTE* const     touched = flagged ? scratch.touched.data() : nullptr;
    const SpanStore store{scratch.spans.data(),    scratch.covers.data(),    scratch.changes.data(),
                          scratch.listed.data(),   scratch.runStarts.data(), origin,
                          fill == T2DFill::EvenOdd};

    const auto sweepBand = [&](int top, int bottom, std::span<const Edge> inBand) {
        const CoverSpan* end =
            FillBand({cells, touched, groups * groupSize, width, area.left, top, bottom}, inBand, store);
        if (gamma != Gamma::None)
            end = ApplyGamma(gammaTable, store.spans, end, store.covers);
        if (end != store.spans)
            receiver(function, {store.spans, end});
    };
    if (whole)
        sweepBand(area.top, area.bottom, edges.Get());
    else
        ForEachBand(edges.Get(), area, rowBits, scratch, sweepBand);
}
