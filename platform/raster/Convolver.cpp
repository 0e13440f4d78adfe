// The bell is built of nested boxes, each summed as the difference of two running sums, so a wide blur costs
// no more than a narrow one. Up to a radius of 11 the boxes are the very taps; beyond, an edge's ramp is
// within a third of a level of the bell's.

#include "platform/raster/Resample.h"

#include "platform/base/Numbers.h"
#include "platform/common/Bands.h"

#include <algorithm>
#include <cmath>
#include <cstring>

using TovixPixels::View;

namespace {

constexpr int mostBoxes    = 12;
constexpr int mostRadius   = 1 << 17; // the sum of a box fits 31 bits
constexpr int fractionBits = 4;       // between the two passes
constexpr int stripWidth   = 64;      // columns that are blurred together

struct Box {
    int   radius;
    float weight; // of each pixel
};

// Each step of the staircase has the mean height of the bell above it.
std::vector<Box> MakeBoxes(int radius, double sigma) {
    const int           count = std::min(radius + 1, mostBoxes);
    std::vector<Box>    boxes(count);
    std::vector<double> heights(count + 1);
    double              total = 0;
    for (int i = 0, tap = 0; i < count; ++i) {
        boxes[i].radius = (radius + 1) * (i + 1) / count - 1;
        int taps        = 0;
        for (; tap <= boxes[i].radius; ++tap) {
            const int sides = tap == 0 ? 1 : 2;
            heights[i] += sides * std::exp(-0.5 * (tap / sigma) * (tap / sigma));
            taps += sides;
        }
        total += heights[i];
        heights[i] /= taps;
    }
    for (int i = 0; i < count; ++i)
        boxes[i].weight = float((heights[i] - heights[i + 1]) / total);
    return boxes;
}

// `sums` stands at the first pixel, with the sum of all before it; neighbours lie `stride` apart.
template <class T>
void AddBoxes(std::span<const Box> boxes, const uint32_t* sums, ptrdiff_t stride, int count, float scale,
              T* out) {
    for (int start = 0; start < count; start += stripWidth) {
        const int now               = std::min(stripWidth, count - start);
        float     mixed[stripWidth] = {};
        for (const Box& box : boxes) {
            const uint32_t *before = sums + start - box.radius * stride,
                           *after  = sums + start + (box.radius + 1) * stride;
            for (int i = 0; i < now; ++i)
                mixed[i] += box.weight * float(int32_t(after[i] - before[i]));
        }
        for (int i = 0; i < now; ++i)
            out[start + i] = T(int(mixed[i] * scale + 0.5f));
    }
}

// Around pixels that differ from their neighbours there is something to blur. All others keep the value of
// the first beside them.
class Blurred {
public:
    Blurred(int reach, int length) : reach(reach), length(length) {}

    void ChangesAt(int place) { // in rising order; that pixel is not as the one before it
        const int from = std::max(place - reach, 0);
        if (parts.empty() || from - parts.back().second > 2 * reach) // else more sums than it saves
            parts.emplace_back(from, 0);
        parts.back().second = std::min(place + reach + 1, length); // with the first of the even ones
    }

    // blur(first, end), then repeat(first, end) the pixel before it, in turn
    template <class Blur, class Repeat>
    void ForEachPart(Blur blur, Repeat repeat) const {
        int done = 0;
        for (const auto& [first, end] : parts) {
            if (done == 0 && first > 0)
                blur(0, done = 1);
            if (done < first)
                repeat(done, first);
            blur(first, end);
            done = end;
        }
        if (done == 0)
            blur(0, done = 1);
        if (done < length)
            repeat(done, length);
    }

private:
    int                              reach, length;
    std::vector<std::pair<int, int>> parts;
};

// The next byte that differs from the one before it, or the end
int FindChange(const BYTE* bytes, int from, int end) {
    for (uint64_t here, before; from + 8 <= end; from += 8) {
        std::memcpy(&here, bytes + from, 8);
        std::memcpy(&before, bytes + from - 1, 8);
        if (here != before)
            break;
    }
    while (from < end && bytes[from] == bytes[from - 1])
        ++from;
    return from;
}

} // namespace

void CConvolver::SetGaussian(int width, double sigmasToEdge) {
    radius = std::clamp(width / 2, 0, mostRadius);
    sigma  = std::max(1e-3, std::min(width, 2 * mostRadius) / (2 * (sigmasToEdge > 0 ? sigmasToEdge : 2)));
}

bool CConvolver::Convolve(const View& to, const View& from, const CRect& rect) const {
    const auto isMask = [](const View& view) {
        return !view.IsEmpty() && TovixPixels::Describe(view.layout).bitsPerPixel == 8;
    };
    CRect area;
    if (!isMask(to) || !isMask(from) || !area.IntersectRect(rect, CRect(0, 0, from.width, from.height)))
        return false;
    const bool    inPlace = to.width == from.width && to.height == from.height;
    const int64_t left    = int64_t(area.left) - (inPlace ? 0 : rect.left),
                  top     = int64_t(area.top) - (inPlace ? 0 : rect.top);
    const int width = area.Width(), height = area.Height();
    if (left + width > to.width || top + height > to.height)
        return false;

    const std::vector<Box> boxes    = MakeBoxes(radius, sigma);
    const int              firstRow = std::max(area.top - radius, 0);
    const int  rows   = int(std::min<int64_t>(int64_t(area.bottom) + radius, from.height)) - firstRow;
    const auto across = std::make_unique_for_overwrite<uint16_t[]>(size_t(rows) * width);

    ParallelRows(rows, 4 * int64_t(width), [&](int first, int end) {
        std::vector<uint32_t> sums(size_t(width) + 2 * radius + 1);
        for (int y = first; y < end; ++y) {
            const BYTE* const row = from.Row(firstRow + y);
            uint16_t* const   out = &across[size_t(y) * width];
            Blurred           parts(radius, width);
            const int         last = int(std::min<int64_t>(int64_t(area.right) + radius, from.width));
            for (int x = std::max(area.left - radius, 0); (x = FindChange(row, x + 1, last)) < last;)
                parts.ChangesAt(x - area.left);
            parts.ForEachPart(
                [&](int start, int stop) {
                const int64_t left = int64_t(area.left) - radius + start, count = int64_t(stop) - start;
                uint32_t      sum = 0;
                for (int64_t i = 0; i < count + 2 * radius; ++i)
                    sums[i + 1] = sum += row[std::clamp<int64_t>(left + i, 0, from.width - 1)];
                AddBoxes(boxes, sums.data() + radius, 1, int(count), 1 << fractionBits, out + start);
                },
                [&](int start, int stop) { std::fill(out + start, out + stop, out[start - 1]); });
        }
    });

    ParallelRows((width - 1) / stripWidth + 1, 4 * int64_t(stripWidth) * height, [&](int first, int end) {
        std::vector<uint32_t> sums((int64_t(height) + 2 * radius + 1) * stripWidth);
        for (int strip = first; strip < end; ++strip) {
            const int  x = strip * stripWidth, count = std::min(stripWidth, width - x);
            const auto rowAt = [&](int64_t y) { // of the area
                return &across[std::clamp<int64_t>(area.top - firstRow + y, 0, rows - 1) * width + x];
            };
            const auto outAt = [&](int y) { return to.Row(int(top) + y) + left + x; };
            Blurred    parts(radius, height);
            for (int y = 1; y < rows; ++y)
                if (const uint16_t* const row = &across[size_t(y) * width + x];
                    std::memcmp(row, row - width, count * sizeof *row) != 0)
                    parts.ChangesAt(y - (area.top - firstRow));
            parts.ForEachPart(
                [&](int start, int stop) {
                for (int64_t i = 0; i < int64_t(stop) - start + 2 * radius; ++i) {
                    const uint16_t* const row = rowAt(start - radius + i);
                    std::transform(row, row + count, &sums[i * stripWidth], &sums[(i + 1) * stripWidth],
                                   std::plus());
                }
                for (int y = start; y < stop; ++y)
                    AddBoxes(boxes, &sums[(size_t(y) - start + radius) * stripWidth], stripWidth, count,
                             1.0f / (1 << fractionBits), outAt(y));
                },
                [&](int start, int stop) {
                for (int y = start; y < stop; ++y)
                    std::memcpy(outAt(y), outAt(start - 1), count);
            });
        }
    });
    return true;
}
