// Sampling under a rule. A position is first folded into the picture. Windows that then lie inside it are
// read where they are; the others, and all of a layout that cannot be read in place, are gathered pixel by
// pixel.

#include "platform/pixels/ColourRows.h"
#include "platform/raster/SamplerKernels.h"

#include <algorithm>
#include <cstring>

using TovixPixels::Layout;
using TovixPixels::View;
using namespace TovixRaster;

namespace {

constexpr int64_t one         = int64_t(1) << 32;
constexpr int     longestSide = 1 << 29; // sums of positions within two such sides fit 64 bits
constexpr int     outside     = -1;

// From a position to the centre of the pixel before it, with the phase rounded to the nearest
constexpr int64_t toCentres = one / 2 - one / 512;

int64_t Modulo(int64_t value, int64_t period) {
    if (value >= 0 && value < period)
        return value;
    const int64_t rest = value % period;
    return rest < 0 ? rest + period : rest;
}

// The walk along one side of the picture
class Axis {
public:
    Axis(int pixels, SampleExtend rule, int64_t start, int64_t stride)
        : size(std::min(pixels, longestSide)), extend(rule), position(start), step(stride) {
        if (extend != SampleExtend::Repeat && extend != SampleExtend::Reflect)
            return;
        period   = size * one * (extend == SampleExtend::Reflect ? 2 : 1);
        position = Modulo(position, period);
        step     = Modulo(step, period);
        if (step > period / 2)
            step -= period;
        if (extend == SampleExtend::Reflect)
            mirroredFrom = size * one;
    }

    int64_t GetPosition() const { return position >= mirroredFrom ? period - 1 - position : position; }
    int64_t GetStep() const { return position >= mirroredFrom ? -step : step; }

    // By one, or by no more than StepsInside answered
    void Advance(int steps) {
        position = int64_t(uint64_t(position) + uint64_t(step) * steps);
        if (position < 0)
            position += period;
        else if (position >= period)
            position -= period;
    }

    bool RepeatsQuickly() const { return period != 0 && std::abs(step) > size * one / 8; }

    // How many positions from this one on keep that far from the borders of this copy of the picture
    int StepsInside(int64_t before, int64_t behind, int most) const {
        const int64_t at = GetPosition(), by = GetStep(), last = size * one - 1 - behind;
        if (most == 0 || at < before || at > last)
            return 0;
        if (const __int128_t end = at + __int128_t(by) * (most - 1); end >= before && end <= last)
            return most;
        return int((by > 0 ? last - at : before - at) / by + 1);
    }

    // The pixels that are seen from `first` on
    void Find(int64_t first, int count, int* found) const {
        for (int i = 0; i < count; ++i)
            found[i] = uint64_t(first + i) < uint64_t(size) ? int(first + i) : FindBeyond(first + i);
    }

private:
    int FindBeyond(int64_t pixel) const {
        if (extend == SampleExtend::Transparent)
            return outside;
        if (extend == SampleExtend::Clamp)
            return pixel < 0 ? 0 : size - 1;
        const int64_t both = period >> 32, wrapped = Modulo(pixel < 0      ? pixel + both
                                                            : pixel < both ? pixel
                                                                           : pixel - both,
                                                            both);
        return int(wrapped < size ? wrapped : both - 1 - wrapped);
    }

    int          size;
    SampleExtend extend;
    int64_t      position, step;
    int64_t      period       = 0; // none
    int64_t      mirroredFrom = INT64_MAX;
};

// Pixels that are asked for one by one and fetched together, in the layout of the samples
class Gathering {
public:
    static constexpr int capacity = 512;

    int GetCount() const { return count; }

    void AddSquare(const int* columns, const int* rows, int side) {
        int at = count;
        for (int row = 0; row < side; ++row)
            for (int column = 0; column < side; ++column, ++at) {
                xs[at] = columns[column];
                ys[at] = rows[row];
            }
        count = at;
    }

    template <int size>
    void Fetch(const View& source, bool inPlace, BYTE* out) {
        bool transparent[capacity];
        for (int i = 0; i < count; ++i) {
            transparent[i] = xs[i] == outside || ys[i] == outside;
            xs[i]          = std::max(xs[i], 0);
            ys[i]          = std::max(ys[i], 0);
        }
        if (inPlace)
            Copy<size>(source, out);
        else if (size == 5)
            ReadInks(source, out);
        else
            ReadColours(source, out);

        for (int i = 0, end = count; i < end; ++i)
            if (transparent[i])
                std::memset(out + i * size, 0, size);
        count = 0;
    }

private:
    template <int size>
    void Copy(const View& source, BYTE* out) const {
        const BYTE* const bits  = source.bits;
        const ptrdiff_t   pitch = source.pitch;
        for (int i = 0, end = count; i < end; ++i)
            std::memcpy(out + i * size, bits + ys[i] * pitch + ptrdiff_t(xs[i]) * size, size);
    }

    void ReadInks(const View& source, BYTE* out) const {
        const ptrdiff_t stored = TovixPixels::Describe(source.layout).bitsPerPixel / 8;
        for (int i = 0; i < count; ++i, out += 5) {
            const BYTE* const pixel = source.Row(ys[i]) + xs[i] * stored;
            std::memcpy(out, pixel, 4);
            out[4] = !source.alphaCounts ? 255
                     : source.alpha      ? source.AlphaRow(ys[i])[xs[i]]
                     : stored == 5       ? pixel[4]
                                         : 255;
        }
    }

    void ReadColours(const View& source, BYTE* out) const {
        TovixPixels::Colour32 colours[capacity];
        TovixPixels::GatherAsSeen(source, xs, ys, count, colours);
        std::memcpy(out, colours, count * sizeof colours[0]);
    }

    int count = 0;
    int xs[capacity], ys[capacity];
};

// Makes samples of that many bytes
template <int size>
class WindowSampler {
public:
    WindowSampler(const View& picture, SampleRule sampleRule, bool readInPlace, const Axis& across,
                  const Axis& down)
        : source(picture), rule(sampleRule), inPlace(readInPlace), u(across), v(down),
          weighted(size >= 4 && (source.HasTransparency() || rule.extend == SampleExtend::Transparent)) {}

    void Sample(int count, BYTE* out) {
        for (int done; count > 0; count -= done, out += size_t(done) * size)
            done = rule.filter > SampleFilter::Bilinear ? SampleWindows(count, out) : SampleRun(count, out);
    }

private:
    // Each of these makes as many samples as suits it, and answers their number.

    // Within one copy of the picture the plain sampler does it faster, to the same bytes.
    int SampleRun(int count, BYTE* out) {
        constexpr int atSeams = 4;

        const bool smooth = rule.filter == SampleFilter::Bilinear;
        if (!inPlace || u.RepeatsQuickly() || v.RepeatsQuickly())
            return smooth ? SampleCorners(count, out) : SampleNearest(count, out);

        // A mirror image begins with the border pixel, which is what the plain sampler takes.
        const bool    seams  = smooth && rule.extend != SampleExtend::Reflect;
        const int64_t before = seams ? toCentres : 0, behind = seams ? one - toCentres : 0;
        const int     run = v.StepsInside(before, behind, u.StepsInside(before, behind, count));
        if (run == 0) {
            count = std::min(count, atSeams);
            return smooth ? SampleCorners(count, out) : SampleNearest(count, out);
        }
        SampleRow(source, u.GetPosition(), v.GetPosition(), u.GetStep(), v.GetStep(), run, smooth, out);
        Advance(run);
        return run;
    }

    int SampleNearest(int count, BYTE* out) {
        count = std::min(count, Gathering::capacity);
        for (int i = 0; i < count; ++i, Advance(1)) {
            int column, row;
            u.Find(u.GetPosition() >> 32, 1, &column);
            v.Find(v.GetPosition() >> 32, 1, &row);
            gathering.AddSquare(&column, &row, 1);
        }
        gathering.Fetch<size>(source, inPlace, out);
        return count;
    }

    int SampleCorners(int count, BYTE* out) {
        constexpr int most = Gathering::capacity / 4;

        count = std::min(count, most);
        int right[most], down[most];
        for (int i = 0; i < count; ++i, Advance(1)) {
            const Place x = PlaceOf(u.GetPosition(), 2), y = PlaceOf(v.GetPosition(), 2);
            int         columns[2], rows[2];
            u.Find(x.first, 2, columns);
            v.Find(y.first, 2, rows);
            gathering.AddSquare(columns, rows, 2);
            right[i] = columns[0] == columns[1] ? 0 : x.phase;
            down[i]  = y.phase;
        }
        BYTE corners[most][4][size];
        gathering.Fetch<size>(source, inPlace, reinterpret_cast<BYTE*>(corners));
        for (int i = 0; i < count; ++i)
            MixCorners(corners[i], right[i], down[i], weighted, out + i * size);
        return count;
    }

    int SampleWindows(int count, BYTE* out) {
        const FilterTable& table = GetFilterTable(rule.filter);
        const int          taps  = table.taps;

        // The room that a window takes around its position
        const int64_t before = toCentres + (taps / 2 - 1) * one, behind = taps / 2 * one - toCentres;
        const int64_t slack = WindowSlack(size) * one;

        Window  windows[64];
        BYTE    patches[(Gathering::capacity + WindowSlack(size)) * size];
        BYTE*   patch  = nullptr; // the last one: enlarged, it serves again
        int64_t patchX = INT64_MAX, patchY = 0;
        int     patched = 0, done = 0;
        for (count = std::min<int>(count, std::size(windows)); done < count;) {
            if (const int run = inPlace ? v.StepsInside(before, behind,
                                                        u.StepsInside(before, behind + slack, count - done))
                                        : 0) {
                LocateInPlace(table, windows + done, run);
                done += run;
                continue;
            }
            const Place x = PlaceOf(u.GetPosition(), taps), y = PlaceOf(v.GetPosition(), taps);
            if (x.first != patchX || y.first != patchY) {
                if (patched + taps * taps > Gathering::capacity)
                    break;
                patch = patches + patched * size;
                patched += taps * taps;
                Gather(patchX = x.first, patchY = y.first, taps, patch);
            }
            windows[done++] = {patch, taps * size, &table.phases[x.phase], &table.phases[y.phase]};
            Advance(1);
        }

        if (gathering.GetCount() > 0)
            gathering.Fetch<size>(source, inPlace, patches);
        GetWindowFilter(size, taps)(windows, done, weighted, out);
        return done;
    }

    void LocateInPlace(const FilterTable& table, Window* windows, int count) {
        const BYTE* const bits  = source.bits;
        const ptrdiff_t   pitch = source.pitch;
        const int         taps  = table.taps;
        const uint64_t    du = u.GetStep(), dv = v.GetStep();
        uint64_t          across = u.GetPosition(), down = v.GetPosition();
        for (int i = 0; i < count; ++i, across += du, down += dv) {
            const Place x = PlaceOf(across, taps), y = PlaceOf(down, taps);
            windows[i] = {bits + y.first * pitch + x.first * size, pitch, &table.phases[x.phase],
                          &table.phases[y.phase]};
        }
        Advance(count);
    }

    void Advance(int steps) {
        u.Advance(steps);
        v.Advance(steps);
    }

    // Copies the window at once, or leaves it to the gathering; one row of samples does not mix the two.
    void Gather(int64_t left, int64_t top, int taps, BYTE* patch) {
        int columns[mostTaps], rows[mostTaps];
        u.Find(left, taps, columns);
        v.Find(top, taps, rows);
        if (!inPlace || rule.extend == SampleExtend::Transparent)
            return gathering.AddSquare(columns, rows, taps);
        for (int row = 0; row < taps; ++row) {
            const BYTE* const pixels = source.Row(rows[row]);
            for (int column = 0; column < taps; column += 2, patch += 2 * size) {
                std::memcpy(patch, pixels + ptrdiff_t(columns[column]) * size, size);
                std::memcpy(patch + size, pixels + ptrdiff_t(columns[column + 1]) * size, size);
            }
        }
    }

    struct Place {
        int64_t first; // pixel of the window
        int     phase;
    };

    static Place PlaceOf(uint64_t sample, int taps) {
        const auto position = int64_t(sample - toCentres);
        return {(position >> 32) - (taps / 2 - 1), int(position >> 24 & 255)};
    }

    const View& source;
    SampleRule  rule;
    bool        inPlace;
    Axis        u, v;
    bool        weighted;
    Gathering   gathering;
};

bool IsReadInPlace(const View& source, SampleExtend extend) {
    const TovixPixels::LayoutInfo& info = TovixPixels::Describe(source.layout);
    if (!GetSampleSize(source.layout) || IsPalette(source.layout) || source.layout == Layout::GreyA16 ||
        source.layout == Layout::Cmyk32A8 || source.alpha || (source.HasTransparency() && !info.alpha))
        return false;
    return extend != SampleExtend::Transparent || source.HasTransparency();
}

} // namespace

Layout GetSampledLayout(const View& source, SampleExtend extend) {
    if (IsReadInPlace(source, extend))
        return source.layout;
    return IsInk(source.layout) ? Layout::Cmyka40 : Layout::Rgb32;
}

void SampleRow(const View& source, int64_t u, int64_t v, int64_t du, int64_t dv, int count, SampleRule rule,
               BYTE* out) {
    if (source.IsEmpty())
        return;
    const bool inPlace = IsReadInPlace(source, rule.extend);
    if (inPlace && rule.filter <= SampleFilter::Bilinear && rule.extend == SampleExtend::Clamp)
        return SampleRow(source, u, v, du, dv, count, rule.filter == SampleFilter::Bilinear, out);

    const Axis across(source.width, rule.extend, u, du), down(source.height, rule.extend, v, dv);
    switch (GetSampleSize(GetSampledLayout(source, rule.extend))) {
    case 1:
        return WindowSampler<1>(source, rule, inPlace, across, down).Sample(count, out);
    case 3:
        return WindowSampler<3>(source, rule, inPlace, across, down).Sample(count, out);
    case 4:
        return WindowSampler<4>(source, rule, inPlace, across, down).Sample(count, out);
    default:
        return WindowSampler<5>(source, rule, inPlace, across, down).Sample(count, out);
    }
}
