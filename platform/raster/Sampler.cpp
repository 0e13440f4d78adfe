#include "platform/raster/Sampler.h"

#include "platform/base/Processor.h"
#include "platform/raster/SamplerKernels.h"

#include <algorithm>
#include <cstring>

using TovixPixels::Layout;
using TovixPixels::View;
using TovixRaster::SampleWalk;

namespace {

constexpr int     fractionBits = 32;
constexpr int64_t one          = int64_t(1) << fractionBits;

int WholeOf(uint64_t position) { return int(int64_t(position) >> fractionBits); }
int WeightOf(uint64_t position) { return int(position >> (fractionBits - 8) & 255); }

// Pixels of `size` bytes; the last comes from the alpha plane in a planar source.
template <int size, bool planar>
struct Source {
    const View& view;
    bool        weighted; // by the last byte

    void Get(int x, int y, BYTE* pixel) const {
        std::memcpy(pixel, view.Row(y) + size_t(x) * (size - planar), size - planar);
        if constexpr (planar)
            pixel[size - 1] = view.alpha ? view.AlphaRow(y)[x] : 255;
    }

    int Column(int64_t x) const { return int(std::clamp<int64_t>(x, 0, view.width - 1)); }
    int Row(int64_t y) const { return int(std::clamp<int64_t>(y, 0, view.height - 1)); }
};

// Narrows first..end to the steps at which the position lies from 0 up to, but not at, pixel `limit`.
void KeepInside(int64_t position, int64_t step, int limit, int& first, int& end) {
    using Wide        = __int128_t;
    const Wide top    = Wide(limit) * one - 1;
    const auto inside = [&](int i) {
        return position + Wide(step) * i >= 0 && position + Wide(step) * i <= top;
    };
    if (first >= end || (inside(first) && inside(end - 1)))
        return;
    if (step == 0) {
        end = first;
        return;
    }
    const Wide from   = step > 0 ? Wide(position) : top - position,
               stride = step > 0 ? Wide(step) : -Wide(step);
    if (from < 0)
        first = int(std::clamp<Wide>((stride - 1 - from) / stride, first, end));
    end = int(std::clamp<Wide>(from > top ? 0 : (top - from) / stride + 1, first, end));
}

template <int size, bool planar>
void SampleNearest(const Source<size, planar>& source, SampleWalk walk, int count, BYTE* out) {
    const int first = WholeOf(walk.u);
    // A picture at its own size: the steps may be a hair longer than a pixel, and pass one over in the end.
    if (const uint64_t excess = walk.du - one;
        !planar && excess < one && walk.dv == 0 && first >= 0 && first < source.view.width) {
        const uint64_t unbroken = excess ? (one - 1 - walk.u % one) / excess + 1 : count;
        const int      copied = int(std::min<uint64_t>(unbroken, std::min(count, source.view.width - first)));
        std::memcpy(out, source.view.Row(source.Row(WholeOf(walk.v))) + size_t(first) * size,
                    size_t(copied) * size);
        out += size_t(copied) * size;
        count -= copied;
        walk.Advance(copied);
    }
    const View view = {source.view.layout, source.view.width, source.view.height,    source.view.bits,
                       source.view.pitch,  source.view.alpha, source.view.alphaPitch};
    const Source<size, planar> local{view, false}; // which no byte written can change
    const auto                 clamped = [&](int samples) {
        for (; samples > 0; --samples, out += size, walk.Advance(1))
            local.Get(local.Column(WholeOf(walk.u)), local.Row(WholeOf(walk.v)), out);
    };
    int inside = 0, end = count;
    KeepInside(walk.u, walk.du, view.width, inside, end);
    KeepInside(walk.v, walk.dv, view.height, inside, end);
    clamped(inside);
#ifdef __x86_64__
    if (size == 4 && !planar && UseAvx2() && std::abs(view.pitch) * view.height <= INT32_MAX) {
        const int done = SampleNearestInsideAvx2(view, walk, end - inside, out);
        walk.Advance(done);
        out += size_t(done) * size;
        inside += done;
    }
#endif
    for (; inside < end; ++inside, out += size, walk.Advance(1))
        local.Get(WholeOf(walk.u), WholeOf(walk.v), out);
    clamped(count - end);
}

template <int size, bool planar>
void SampleAnywhere(const Source<size, planar>& source, SampleWalk walk, int count, BYTE* out) {
    int repeated = -1; // the column beside the picture that the last sample came from
    for (; count > 0; --count, out += size, walk.Advance(1)) {
        const int64_t x = WholeOf(walk.u), y = WholeOf(walk.v);
        const int     left = source.Column(x), right = source.Column(x + 1), top = source.Row(y),
                  bottom = source.Row(y + 1);
        if (left == repeated && right == repeated) {
            std::memcpy(out, out - size, size);
            continue;
        }
        repeated = left == right && walk.dv == 0 ? left : -1;

        BYTE corners[4][size];
        source.Get(left, top, corners[0]);
        source.Get(right, top, corners[1]);
        source.Get(left, bottom, corners[2]);
        source.Get(right, bottom, corners[3]);
        TovixRaster::MixCorners(corners, left == right ? 0 : WeightOf(walk.u), WeightOf(walk.v),
                                source.weighted, out);
    }
}

template <int size, bool planar>
void SampleSmooth(const Source<size, planar>& source, SampleWalk& walk, int count, BYTE* out) {
    // From the centres to the left top one of four pixels, with the weights rounded to the nearest
    walk.u -= one / 2 - one / 512;
    walk.v -= one / 2 - one / 512;
    if (WeightOf(walk.u) == 0 && WeightOf(walk.v) == 0 && walk.du % one == 0 && walk.dv % one == 0)
        return SampleNearest(source, walk, count, out);

#ifdef __x86_64__
    if constexpr ((size == 3 || size == 4) && !planar) {
        const View& whole = source.view;
        View        view{whole.layout, whole.width, whole.height, whole.bits, whole.pitch};
        if (count >= 8 && UseAvx2() && std::abs(view.pitch) * view.height <= INT32_MAX) {
            int first = 0, end = count;
            KeepInside(walk.u, walk.du, view.width - (size == 3 ? 2 : 1), first, end);
            if (const int y = WholeOf(walk.v); walk.dv == 0 && (y < 0 || y >= view.height - 1)) {
                view.bits  = whole.Row(source.Row(y)); // above and below the picture all rows are alike
                view.pitch = 0;
            } else {
                KeepInside(walk.v, walk.dv, view.height - 1, first, end);
            }
            if (first > 0) {
                SampleAnywhere(source, walk, first, out);
                walk.Advance(first);
            }
            const int done =
                SampleInsideAvx2(view, size, source.weighted, walk, end - first, out + size_t(first) * size);
            out += size_t(first + done) * size;
            count -= first + done;
        }
    }
#endif
    if (count > 0)
        SampleAnywhere(source, walk, count, out);
}

template <int size, bool planar = false>
void Sample(const View& view, SampleWalk& walk, int count, bool smooth, BYTE* out) {
    const bool                 hasAlpha = TovixPixels::Describe(view.layout).alpha && (planar || !view.alpha);
    const Source<size, planar> source{view, hasAlpha && view.alphaCounts};
    smooth ? SampleSmooth(source, walk, count, out) : SampleNearest(source, walk, count, out);
}

} // namespace

int GetSampleSize(Layout layout) {
    switch (layout) {
    case Layout::Grey8:
    case Layout::Pal8:
        return 1;
    case Layout::GreyA16:
        return 2;
    case Layout::Rgb24:
    case Layout::Bgr24:
        return 3;
    case Layout::Rgb32:
    case Layout::Bgr32:
    case Layout::Cmyk32:
        return 4;
    case Layout::Cmyka40:
    case Layout::Cmyk32A8:
        return 5;
    default:
        return 0;
    }
}

void SampleRow(const View& source, int64_t u, int64_t v, int64_t du, int64_t dv, int count, bool smooth,
               BYTE* out) {
    if (source.IsEmpty() || count <= 0)
        return;
    SampleWalk walk{uint64_t(u), uint64_t(v), uint64_t(du), uint64_t(dv)};
    if (source.layout == Layout::Cmyk32A8)
        return Sample<5, true>(source, walk, count, smooth, out);
    static constexpr decltype(&Sample<1>) bySize[] = {Sample<1>, Sample<2>, Sample<3>, Sample<4>, Sample<5>};
    if (const int size = GetSampleSize(source.layout))
        bySize[size - 1](source, walk, count, smooth, out);
}
