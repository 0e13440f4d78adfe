#include "platform/raster/Rasterizer.h"

#include "platform/base/Processor.h"
#include "platform/raster/Cells.h"
#include "platform/raster/Coverage.h"

#include <algorithm>
#include <memory>
#include <numeric>

using namespace raster;

namespace {

constexpr int cellsInBand     = 80 * 1024; // they stay in the second cache
constexpr int widestUnflagged = 64;

template <class T>
T* AtLeast(std::vector<T>& memory, size_t count) {
    if (memory.size() < count)
        memory.resize(count);
    return memory.data();
}

// The memory of a sweep, which its thread keeps for the next
struct Scratch {
    struct alignas(64) Group {
        uint32_t cells[groupSize];
    };

    std::vector<Group>     groups;
    std::vector<BYTE>      touched, covers;
    std::vector<CoverSpan> spans;
    std::vector<Edge>      edges;
    std::vector<size_t>    bandEnds;

    bool                     busy = false;
    std::unique_ptr<Scratch> inner; // for a sweep that the receiver of spans starts
};

class ScratchLoan {
public:
    ScratchLoan() {
        thread_local Scratch outermost;
        for (scratch = &outermost; scratch->busy; scratch = scratch->inner.get())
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

void FillBand(const CellBand& band, std::span<const Edge> edges, SpanStore& store) {
#ifdef __x86_64__
    if (UseAvx2()) {
        AddEdgesAvx2(band, edges);
        TakeSpansAvx2(band, store);
        return;
    }
#endif
    AddEdges(band, edges);
    TakeSpans(band, store);
}

// function(top, bottom, the edges that meet those rows) for each band of the area that has any
template <class Function>
void ForEachBand(std::span<const Edge> all, const RECT& area, int rowBits, Scratch& scratch,
                 Function function) {
    const int  top = area.top * subpixels, bottom = area.bottom * subpixels, right = area.right * subpixels;
    const int  bands  = ((area.bottom - area.top - 1) >> rowBits) + 1;
    const auto bandOf = [&](const Edge& edge) { // the first; one more than there are for edges without any
        const int  start = std::min(edge.y0, edge.y1), end = std::max(edge.y0, edge.y1);
        const bool idle = (end <= top) | (start >= bottom) | (std::min(edge.x0, edge.x1) >= right);
        return idle ? bands : (std::max(start, top) - top) >> subpixelBits >> rowBits;
    };

    // Filed by counting. Afterwards each entry is where its band's edges end.
    std::vector<size_t>& ends = scratch.bandEnds;
    ends.assign(bands + 1, 0);
    for (const Edge& edge : all)
        ++ends[bandOf(edge)];
    std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), size_t(0));
    Edge* const edges = AtLeast(scratch.edges, all.size());
    for (const Edge& edge : all)
        edges[ends[bandOf(edge)]++] = edge;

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
    const int    width = area.right - area.left, height = area.bottom - area.top;

    // An odd number of groups spreads a column over the sets of the cache.
    const bool   flagged = width >= widestUnflagged;
    const int    groups  = (width / groupSize + 1) | flagged;
    const bool   whole   = int64_t(groups) * groupSize * height <= cellsInBand;
    const int    rowBits = whole ? 0 : std::bit_width(unsigned(cellsInBand / groupSize / groups) | 1) - 1;
    const size_t rows    = whole ? height : 1 << rowBits;

    const ScratchLoan loan;
    Scratch&          scratch = *loan;
    uint32_t* const   cells =
        reinterpret_cast<uint32_t*>(AtLeast(scratch.groups, rows * groups + cellSlack / groupSize));
    BYTE* const      touched = flagged ? AtLeast(scratch.touched, rows * groups + cellSlack) : nullptr;
    BYTE* const      covers  = AtLeast(scratch.covers, rows * groups * groupSize + CoverSpan::slack);
    CoverSpan* const spans   = AtLeast(scratch.spans, rows * (2 * groups + 1));

    const auto sweepBand = [&](int top, int bottom, std::span<const Edge> inBand) {
        SpanStore store{spans, covers, origin, fill == T2DFill::EvenOdd};
        FillBand({cells, touched, groups * groupSize, width, area.left, top, bottom}, inBand, store);
        const CoverSpan* const end =
            gamma == Gamma::None ? store.spans : ApplyGamma(gammaTable, spans, store.spans, covers);
        if (end != spans)
            receiver(function, {spans, end});
    };
    if (whole)
        sweepBand(area.top, area.bottom, edges.Get());
    else
        ForEachBand(edges.Get(), area, rowBits, scratch, sweepBand);
}
