#include "platform/raster/Resample.h"

#include "platform/pixels/PixelRows.h"
#include "platform/raster/OwnedPixels.h"
#include "platform/raster/ResamplePart.h"
#include "platform/raster/Sampler.h"

#include <cmath>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

using namespace TovixPixels;
using TovixRaster::MakePixels;

namespace {

// What a target pixel takes of the source. Whole boxes keep edges sharp, but turn the fine stripes of
// thumbnails into bands: between steps of 4 and 8 pixels they pass into the triangle.
class SoftBox {
public:
    explicit SoftBox(double step) : step(step), soft(std::clamp(step / 4 - 1, 0., 1.) * step) {}

    double GetReach() const { return (step + soft) / 2; }

    // Of all that lies before a place, counted from the middle
    double GetShareBefore(double place) const {
        if (soft == 0)
            return std::clamp(place / step + 0.5, 0., 1.);
        return (Sum(place + soft / 2) - Sum(place - soft / 2)) / soft;
    }

private:
    double Sum(double end) const {
        const double inside = std::clamp(end / step + 0.5, 0., 1.);
        return step * inside * inside / 2 + std::max(end - step / 2, 0.);
    }

    double step, soft;
};

// The source pixels that make each target pixel along one axis, or some of them
class Taps {
public:
    Taps(int from, int to) : Taps(from, to, 0, to, false) {}

    Taps(int from, int to, int begin, int end, bool boxes) : firsts(end - begin), counts(end - begin) {
        const double  step = double(from) / to, reach = std::max(step, 1.0);
        const SoftBox box(reach);
        const double  margin = boxes ? box.GetReach() : reach - 0.5;
        most                 = size_t(std::ceil(2 * reach)) + 1;
        weights.resize(most * firsts.size());
        for (int i = 0; i < end - begin; ++i) {
            const double centre = (begin + i + 0.5) * step;
            firsts[i]           = int(std::max(centre - margin, 0.0));
            counts[i]           = int(std::min(centre + margin + 1, double(from))) - firsts[i];
            const auto weigh    = [&](int tap) {
                const double start = firsts[i] + tap - centre;
                return boxes ? box.GetShareBefore(start + 1) - box.GetShareBefore(start)
                                : std::max(1 - std::abs(start + 0.5) / reach, 0.0);
            };
            while (counts[i] > 1 && weigh(counts[i] - 1) == 0)
                --counts[i];
            double total = 0;
            for (int tap = 0; tap < counts[i]; ++tap)
                total += weigh(tap);
            for (int tap = 0; tap < counts[i]; ++tap)
                weights[most * i + tap] = float(weigh(tap) / total);
        }
    }

    int                    First(int i) const { return firsts[i]; }
    int                    GetEnd() const { return firsts.back() + counts.back(); }
    std::span<const float> Weights(int i) const { return {weights.data() + most * i, size_t(counts[i])}; }

private:
    std::vector<int>   firsts, counts;
    std::vector<float> weights;
    size_t             most;
};

// Rows need not be aligned for their channels.
template <class T>
float ChannelAt(const BYTE* row, size_t index) {
    T value;
    std::memcpy(&value, row + index * sizeof(T), sizeof(T));
    return value;
}

// Added to every alpha, so that wholly clear areas keep their colour
constexpr float leastWeight = 1.0f / 1024;

// sums = the weighted rows from `top` on
template <class T, int channels, bool weighted>
void AddRows(const View& from, int top, std::span<const float> weights, float* __restrict sums) {
    const size_t size = size_t(from.width) * channels;
    if constexpr (weighted) {
        std::fill_n(sums, size, 0.0f);
        for (size_t tap = 0; tap < weights.size(); ++tap) {
            const BYTE* const row = from.Row(top + int(tap));
            for (size_t i = 0; i < size; i += channels) {
                const float share = weights[tap] * (ChannelAt<T>(row, i + channels - 1) + leastWeight);
                for (int channel = 0; channel < channels; ++channel)
                    sums[i + channel] +=
                        share * (channel < channels - 1 ? ChannelAt<T>(row, i + channel) : 1);
            }
        }
        return;
    }
    const auto add = [&](size_t tap, auto sumBefore) { // two rows for one trip through the sums
        const bool        pair   = tap + 1 < weights.size();
        const BYTE* const row    = from.Row(top + int(tap));
        const BYTE* const next   = from.Row(top + int(tap + pair));
        const float       weight = weights[tap], nextWeight = pair ? weights[tap + 1] : 0;
        for (size_t i = 0; i < size; ++i)
            sums[i] = sumBefore(i) + (weight * ChannelAt<T>(row, i) + nextWeight * ChannelAt<T>(next, i));
    };
    add(0, [](size_t) { return 0.0f; });
    for (size_t tap = 2; tap < weights.size(); tap += 2)
        add(tap, [sums](size_t i) { return sums[i]; });
}

using Four = float __attribute__((vector_size(16)));

// Rounded, and at most 255
uint32_t ToBytes(Four levels) {
#ifdef __SSE2__
    const __m128i words = _mm_cvttps_epi32(levels + 0.5f), halves = _mm_packs_epi32(words, words);
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(halves, halves)));
#else
    uint32_t bytes = 0;
    for (int i = 0; i < 4; ++i)
        bytes |= uint32_t(std::min(int(levels[i] + 0.5f), 255)) << 8 * i;
    return bytes;
#endif
}

// For the usual pictures, whose pixels fit one vector
template <int channels, bool weighted>
void ResizeRowOfBytes(const float* sums, const Taps& taps, int left, int width, BYTE* out) {
    for (int x = 0; x < width; ++x, out += channels) {
        Four         mixed = {}, pixel;
        const float* from  = sums + size_t(taps.First(x) - left) * channels;
        for (const float weight : taps.Weights(x)) {
            std::memcpy(&pixel, from, sizeof pixel);
            mixed += weight * pixel;
            from += channels;
        }
        if constexpr (weighted) {
            const float scale = 1 / mixed[3];
            mixed *= Four{scale, scale, scale, 1};
        }
        const uint32_t bytes = ToBytes(mixed);
        std::memcpy(out, &bytes, channels);
    }
}

template <class T, int channels, bool weighted>
void ResizeRow(const float* sums, const Taps& taps, int left, int width, BYTE* out) {
    if constexpr (sizeof(T) == 1 && (channels == 3 || channels == 4))
        return ResizeRowOfBytes<channels, weighted>(sums, taps, left, width, out);
    constexpr int lanes = channels == 3 ? 4 : channels; // one vector; the sums have a spare number
    for (int x = 0; x < width; ++x) {
        float        mixed[lanes] = {};
        const float* pixel        = sums + size_t(taps.First(x) - left) * channels;
        for (const float weight : taps.Weights(x)) {
            for (int channel = 0; channel < lanes; ++channel)
                mixed[channel] += weight * pixel[channel];
            pixel += channels;
        }
        const float scale = weighted ? 1 / mixed[channels - 1] : 1;
        T           result[channels];
        for (int channel = 0; channel < channels; ++channel)
            result[channel] =
                T(std::min(int(mixed[channel] * (channel < channels - 1 ? scale : 1) + 0.5f), int(T(~0))));
        std::memcpy(out + x * sizeof result, result, sizeof result);
    }
}

struct Smoothing {
    View   to, from;
    Taps   across, down;
    CPoint origin; // of `from` in the source that the taps count
};

template <class T, int channels, bool weighted>
void SmoothAs(const Smoothing& pass) {
    const auto& [to, from, across, down, origin] = pass;
    const int64_t work = int64_t(from.width) * (from.height / to.height + 1) + to.width;
    ParallelRows(to.height, work, [&](int top, int bottom) {
        std::vector<float> sums(size_t(from.width) * channels + 1);
        for (int y = top; y < bottom; ++y) {
            AddRows<T, channels, weighted>(from, down.First(y) - origin.y, down.Weights(y), sums.data());
            ResizeRow<T, channels, weighted>(sums.data(), across, origin.x, to.width, to.Row(y));
        }
    });
}

// Weighting by alphas that are all full would change nothing.
template <class T>
bool IsOpaque(const View& view, int channels) {
    for (int y = 0; y < view.height; ++y) {
        const BYTE* const row    = view.Row(y);
        uint64_t          common = ~uint64_t(0);
        const size_t      size = sizeof(T) * channels, bytes = size * view.width,
                     whole = 8 % size == 0 ? bytes / 8 : 0;
        for (size_t i = 0; i < whole; ++i) {
            uint64_t word;
            std::memcpy(&word, row + 8 * i, sizeof word);
            common &= word;
        }
        const auto alphasAreFull = [&](const BYTE* pixels, size_t length) {
            for (size_t i = channels - 1; i < length / sizeof(T); i += channels)
                if (ChannelAt<T>(pixels, i) != T(~0))
                    return false;
            return true;
        };
        if (!alphasAreFull(reinterpret_cast<const BYTE*>(&common), 8) ||
            !alphasAreFull(row + 8 * whole, bytes - 8 * whole))
            return false;
    }
    return true;
}

template <class T>
void Smooth(const Smoothing& pass) {
    const LayoutInfo& info     = Describe(pass.from.layout);
    const int         channels = info.bitsPerPixel / info.bitsPerChannel;
    const bool        weighted = info.alpha && pass.from.alphaCounts && !IsOpaque<T>(pass.from, channels);
    switch (channels) {
    case 1:
        return SmoothAs<T, 1, false>(pass);
    case 2:
        return weighted ? SmoothAs<T, 2, true>(pass) : SmoothAs<T, 2, false>(pass);
    case 3:
        return SmoothAs<T, 3, false>(pass);
    case 4:
        return weighted ? SmoothAs<T, 4, true>(pass) : SmoothAs<T, 4, false>(pass);
    default:
        return weighted ? SmoothAs<BYTE, 5, true>(pass) : SmoothAs<BYTE, 5, false>(pass);
    }
}

void Smooth(const Smoothing& pass) {
    Describe(pass.from.layout).bitsPerChannel == 16 ? Smooth<uint16_t>(pass) : Smooth<BYTE>(pass);
}

// Between pictures of one stored form
void PickNearest(const View& to, const View& from) {
    const auto centre = [](int i, int size, int source) {
        return int((2 * int64_t(i) + 1) * source / (2 * int64_t(size)));
    };
    const StoredRows& rows = GetStoredRows(from.layout);
    std::vector<int>  columns(to.width);
    for (int x = 0; x < to.width; ++x)
        columns[x] = centre(x, to.width, from.width);
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        std::vector<uint64_t> source(from.width), picked(to.width);
        for (int y = top; y < bottom; ++y) {
            const int row = centre(y, to.height, from.height);
            rows.read(from, 0, row, from.width, source.data());
            std::ranges::transform(columns, picked.begin(), [&](int x) { return source[x]; });
            rows.write(to, 0, y, to.width, picked.data());
            if (to.alpha)
                std::ranges::transform(columns, to.AlphaRow(y), [&](int x) { return from.AlphaRow(row)[x]; });
        }
    });
}

// Are its pixels nothing but channels side by side?
bool IsPlain(const View& view) {
    const LayoutInfo& info = Describe(view.layout);
    return info.model != Model::Palette && view.layout != Layout::Rgb16 && view.layout != Layout::Bgr16 &&
           view.layout != Layout::Cmyk32A8 && !view.alpha;
}

// Inks stay inks: from one way of keeping their alpha to another
void CopyInks(const View& to, const View& from) {
    const size_t fromSize = Describe(from.layout).bitsPerPixel / 8,
                 toSize   = Describe(to.layout).bitsPerPixel / 8;
    const bool opaque     = !from.HasTransparency() || (!from.alpha && fromSize < 5);
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (int x = 0; x < to.width; ++x) {
                const BYTE* const source = from.Row(y) + x * fromSize;
                BYTE* const       target = to.Row(y) + x * toSize;
                const BYTE        alpha  = opaque ? 255 : from.alpha ? from.AlphaRow(y)[x] : source[4];
                std::memcpy(target, source, 4);
                if (toSize == 5)
                    target[4] = alpha;
                if (to.alpha)
                    to.AlphaRow(y)[x] = alpha;
            }
    });
}

template <class Colour>
void CopyColours(const View& to, const View& from) {
    const auto write = GetColourRows<Colour>(to.layout).write;
    ForBands(to, to.height, [&](const View& band, int top, int bottom) {
        std::vector<Colour> colours(to.width);
        for (int y = top; y < bottom; ++y) {
            ReadAsSeen(from, 0, y, to.width, colours.data());
            write(band, 0, y, to.width, colours.data());
            if (to.alpha)
                std::ranges::transform(colours, to.AlphaRow(y),
                                       [](Colour colour) { return BYTE(colour >> (8 * sizeof colour - 8)); });
        }
    });
}

template <class Copy>
void ResampleThrough(Layout working, const View& to, const View& from, ResampleOption::Type option,
                     Copy copy) {
    const View source = MakePixels(working, from.width, from.height),
               result = MakePixels(working, to.width, to.height);
    copy(source, from);
    ResampleBitmap(result, source, option);
    copy(to, result);
}

// Sums of columns are added along the row. Weighted: colours are summed times alpha.
template <int size, bool weighted>
void ReduceAs(const View& to, const View& from, CPoint first, CSize shift) {
    const int left  = first.x << shift.cx;
    const int width = int(std::min<int64_t>(int64_t(to.width) << shift.cx, from.width - left));
    ParallelRows(to.height, int64_t(width) << shift.cy, [&](int top, int bottom) {
        std::vector<uint32_t> columns(size_t(width) * size);
        for (int y = top; y < bottom; ++y) {
            const int firstRow = (first.y + y) << shift.cy,
                      rows     = std::min(1 << shift.cy, from.height - firstRow);
            std::ranges::fill(columns, 0);
            for (int row = firstRow; row < firstRow + rows; ++row) {
                const BYTE* __restrict const pixels = from.Row(row) + size_t(left) * size;
                uint32_t* __restrict const sums     = columns.data();
                for (size_t i = 0; i < size_t(width) * size; i += size)
                    for (int channel = 0; channel < size; ++channel)
                        sums[i + channel] +=
                            uint16_t(pixels[i + channel] *
                                     (weighted && channel < size - 1 ? pixels[i + size - 1] : 1));
            }
            for (int x = 0; x < to.width; ++x) {
                const int start = x << shift.cx, count = std::min(1 << shift.cx, width - start);
                int64_t   sums[size] = {};
                for (size_t i = size_t(start) * size; i < size_t(start + count) * size; i += size)
                    for (int channel = 0; channel < size; ++channel)
                        sums[channel] += columns[i + channel];
                const float plain   = 1 / float(count * rows),
                            byAlpha = weighted ? 1 / float(std::max<int64_t>(sums[size - 1], 1)) : plain;
                for (int channel = 0; channel < size; ++channel)
                    to.Row(y)[size_t(x) * size + channel] =
                        BYTE(float(sums[channel]) * (channel < size - 1 ? byAlpha : plain) + 0.5f);
            }
        }
    });
}

template <int size>
void Reduce(const View& to, const View& from, CPoint first, CSize shift) {
    if (size != 1 && size != 3 && Describe(from.layout).alpha && from.alphaCounts)
        return ReduceAs < size, size != 1 && size != 3 > (to, from, first, shift);
    ReduceAs<size, false>(to, from, first, shift);
}

} // namespace

View TovixRaster::CopyAsRgb32(const View& from) {
    const View copy = MakePixels(Layout::Rgb32, from.width, from.height);
    CopyColours<Colour32>(copy, from);
    return copy;
}

void ResampleBitmap(const View& to, const View& from, ResampleOption::Type option) {
    if (to.IsEmpty() || from.IsEmpty())
        return;
    const LayoutInfo &target = Describe(to.layout), &source = Describe(from.layout);
    const bool alike = to.layout == from.layout && !to.alpha == !from.alpha && HaveSameStoredForm(to, from);
    if (alike && option == ResampleOption::Nearest)
        PickNearest(to, from);
    else if (alike && IsPlain(from))
        Smooth({to, from, Taps(from.width, to.width), Taps(from.height, to.height), {}});
    else if (source.model == Model::Cmyk && target.model == Model::Cmyk)
        ResampleThrough(Layout::Cmyka40, to, from, option, CopyInks);
    else if (source.bitsPerChannel == 16 && target.bitsPerChannel == 16)
        ResampleThrough(Layout::Rgb64, to, from, option, CopyColours<Colour64>);
    else
        ResampleThrough(Layout::Rgb32, to, from, option, CopyColours<Colour32>);
}

View GetPart(View view, const CRect& part) {
    view.bits   = view.Row(part.top) + RowBytes(view.layout, part.left);
    view.width  = part.Width();
    view.height = part.Height();
    return view;
}

bool ResamplePart(const View& to, CPoint first, CSize whole, CSize source,
                  const std::function<View(const CRect&)>& read, bool boxes) {
    constexpr double mostRead = 1 << 24; // pixels at a time
    if (to.IsEmpty() || !IsPlain(to) || std::min({source.cx, source.cy}) <= 0 ||
        std::min({first.x, first.y, whole.cx - first.x - to.width, whole.cy - first.y - to.height}) < 0)
        return false;
    const Taps   across(source.cx, whole.cx, first.x, first.x + to.width, boxes);
    const double perRow =
        double(across.GetEnd() - across.First(0)) * std::max(double(source.cy) / whole.cy, 1.);
    const int rows = int(std::clamp(mostRead / perRow, 1., double(to.height)));
    for (int top = 0; top < to.height; top += rows) {
        View band   = to;
        band.bits   = to.Row(top);
        band.height = std::min(rows, to.height - top);
        const Taps  down(source.cy, whole.cy, first.y + top, first.y + top + band.height, boxes);
        const CRect part(across.First(0), down.First(0), across.GetEnd(), down.GetEnd());
        const View  pixels = read(part);
        if (pixels.IsEmpty() || pixels.layout != to.layout || pixels.width != part.Width() ||
            pixels.height != part.Height())
            return false;
        Smooth({band, pixels, across, down, part.TopLeft()});
    }
    return true;
}

void ReduceByBoxes(const View& to, const View& from, CPoint first, CSize shift) {
    const auto fits = [](int start, int count, int bits, int size) {
        return start >= 0 && bits >= 0 && bits <= 15 && (int64_t(start) + count - 1) << bits < size;
    };
    constexpr decltype(&Reduce<1>) bySize[] = {Reduce<1>, Reduce<2>, Reduce<3>, Reduce<4>, Reduce<5>};
    const int                      size     = GetSampleSize(from.layout);
    if (size != 0 && to.layout == from.layout && from.layout != Layout::Cmyk32A8 && !to.IsEmpty() &&
        fits(first.x, to.width, shift.cx, from.width) && fits(first.y, to.height, shift.cy, from.height))
        bySize[size - 1](to, from, first, shift);
}
