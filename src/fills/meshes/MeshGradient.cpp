/*
 * Paints a mesh as spans of pixels whose channels change in a straight line. The constructor reads
 * the junctions once, so Paint needs the mesh no more. For each patch Paint gathers sixteen slots
 * of samples, from which Mix works out the values at the corners of small quads; ScanQuad turns
 * these into spans for the writers. Where the target has alpha and the border is near,
 * PaintWithRim smooths the edge as well. Values carry half a level from Hold on, so the writers
 * round by cutting off the fraction.
 */
#include "src/fills/meshes/MeshGradient.h"

#include "platform/base/Verify.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Plane.h"
#include "platform/raster/Rasterizer.h"
#include "src/fills/SpanMaps.h"

#include <cstring>

namespace TovixGDI {
namespace {

using TovixPixels::Layout;
using TovixPixels::View;

using Floats = float __attribute__((vector_size(16)));
using Ints   = int32_t __attribute__((vector_size(16)));
using Words  = uint32_t __attribute__((vector_size(16)));

// The bytes of a pixel in their order; the fifth is the alpha of inks.
struct Levels {
    Floats four;
    float  fifth;

    Levels operator+(const Levels& other) const { return {four + other.four, fifth + other.fifth}; }
    Levels operator-(const Levels& other) const { return {four - other.four, fifth - other.fifth}; }
    Levels operator*(double factor) const { return {four * float(factor), fifth * float(factor)}; }
};

// Turns the order of Channels into that of memory: cyan, magenta, yellow, black for inks, blue,
// green, red, alpha for Bgr32, and red, green, blue, alpha otherwise. MakeWords packs them in this
// order, lowest byte first.
Levels InOrderOf(Layout layout, const MeshGradient::Channels& channels) {
    const auto at = [&](int channel) { return Clamp<float>(channels[channel]); };
    if (IsInk(layout))
        return {Floats{at(3), at(2), at(1), at(0)}, at(4)};
    return {layout == Layout::Bgr32 ? Floats{at(2), at(1), at(0), at(3)} : Floats{at(0), at(1), at(2), at(3)},
            0};
}

// ---- Over a patch

using Sample = std::optional<Levels>;

// What stands beyond `near` on a line that goes on through `far` and `last`
Levels Extrapolate(Render_Extrapolator rule, const Levels& near, const Levels& far, const Sample& last) {
    // With near 10, far 20 and last 40, Repeat gives 10, Linear 0, Mirror 20, Mean 15 and
    // Quadratic (10 - 20) * 3 + 40 = 10. Quadratic needs three known samples and becomes Linear
    // when there are only two.
    switch (rule) {
    case Extrapolator_Repeat:
        return near;
    case Extrapolator_Quadratic:
        if (last)
            return (near - far) * 3 + *last;
        [[fallthrough]];
    case Extrapolator_Linear:
        return near * 2 - far;
    case Extrapolator_Mirror:
        return far;
    case Extrapolator_Zero:
        return {Floats{}, 0};
    case Extrapolator_Mean:
        return (near + far) * 0.5;
    }
    return {Floats{} - 1, -1};
}

void CompleteLine(Render_Extrapolator rule, Sample* line, int step) {
    // Both ends are read before either is written, so if both are missing, neither is built on the
    // other's estimate. The two middle samples must be there.
    const Sample first = line[0], last = line[3 * step];
    if (!first)
        line[0] = Extrapolate(rule, *line[step], *line[2 * step], last);
    if (!last)
        line[3 * step] = Extrapolate(rule, *line[2 * step], *line[step], first);
}

// Cubic convolution with a = +0.5
std::array<double, 4> GetWeights(double t, bool cubic) {
    // The weights add up to 1, so an even colour stays even: at t = 0.5 the cubic ones are 0.0625,
    // 0.4375, 0.4375 and 0.0625. At t = 0.1 the third is -0.0125, so a sum can leave the range of
    // a byte, which is why Mix ends with Hold.
    if (!cubic)
        return {0, 1 - t, t, 0};
    return {((0.5 * t - 1) * t + 0.5) * t, (2.5 * t - 3.5) * t * t + 1, ((-2.5 * t + 4) * t - 0.5) * t,
            (0.5 - 0.5 * t) * t * t};
}

// Within a byte, and half a level up: whatever lies between such vertices can simply be cut off.
Levels Hold(const Levels& levels) {
    const auto hold = [](auto level) { return (level > 0 ? (level < 255 ? level : 255) : 0) + 0.5f; };
    return {hold(levels.four), hold(levels.fifth)};
}

Levels Mix(const std::array<Sample, 16>& samples, bool cubic, double u, double v) {
    const auto across = GetWeights(u, cubic), down = GetWeights(v, cubic);
    Levels     sum{Floats{}, 0};
    // Bilinear visits only rows and columns 1 and 2, the patch's own corners, because the outer
    // samples are empty then and must not be read. Cubic takes all sixteen.
    for (int row = !cubic; row < 3 + cubic; ++row)
        for (int column = !cubic; column < 3 + cubic; ++column)
            sum = sum + *samples[4 * row + column] * (down[row] * across[column]);
    return Hold(sum);
}

// ---- Along a span

using Span = TovixRaster::QuadSpan<Levels>;

// In whole numbers, so that a pixel is the same wherever its span is cut
constexpr int   fractionBits = 23;
// More fraction bits would not fit: the highest held value, 255.5, becomes 2143289344, just below
// 2^31, so the conversion to int32_t cannot overflow and the top bit stays clear.
constexpr float oneLevel     = 1 << fractionBits;

[[gnu::always_inline]] inline void MakeWords(const Span& span, int from, int count, DWORD* out) {
    // Unsigned sums let negative steps and large products wrap round harmlessly. From 100.5 with a
    // step of 0.25, the fourth pixel stands at 101.25 and gives 101, whether reached from the
    // first pixel or by a piece that begins there.
    const auto  step  = Words(__builtin_convertvector(span.step.four * oneLevel, Ints));
    const Words start = Words(__builtin_convertvector(span.values.four * oneLevel, Ints)) +
                        step * uint32_t(from - span.first);

    const auto lanes = [&](int byte) {
        return start[byte] + Words{0, step[byte], 2 * step[byte], 3 * step[byte]};
    };
    const Words stride = step * 4;
    Words       a = lanes(0), b = lanes(1), c = lanes(2), d = lanes(3);
    // Each value has its byte in bits 23 to 30. The first goes down to bits 0 to 7 and needs no
    // mask as long as bit 31 is clear; the fourth goes up by one, to bits 24 to 31.
    const auto  pack = [&] {
        return a >> fractionBits | (b >> (fractionBits - 8) & 0xFF00) |
               (c >> (fractionBits - 16) & 0xFF0000) | (d << (24 - fractionBits) & 0xFF000000);
    };
    for (; count >= 4; count -= 4, out += 4, a += stride[0], b += stride[1], c += stride[2], d += stride[3]) {
        const Words words = pack();
        std::memcpy(out, &words, sizeof words);
    }
    // Up to three pixels are left, written singly so that nothing after the span is touched.
    const Words rest = pack();
    if (count > 0)
        out[0] = rest[0];
    if (count > 1)
        out[1] = rest[1];
    if (count > 2)
        out[2] = rest[2];
}

void MakeAlphas(const Span& span, int from, int count, BYTE* out, int stride) {
    const uint32_t step  = int32_t(span.step.fifth * oneLevel);
    uint32_t       level = int32_t(span.values.fifth * oneLevel) + step * uint32_t(from - span.first);
    for (int i = 0; i < count; ++i, level += step)
        out[size_t(i) * stride] = BYTE(level >> fractionBits);
}

// Into any layout but those of one word a pixel
void WriteIndirectly(const View& target, CPoint origin, const Span& span) {
    for (int from = span.from; from < span.to; from += spanPiece) {
        const int count = std::min(spanPiece, span.to - from), x = from - origin.x, y = span.y - origin.y;
        DWORD     words[spanPiece];
        MakeWords(span, from, count, words);
        if (target.layout == Layout::Cmyka40) {
            BYTE* const first = target.Row(y) + size_t(x) * 5;
            // Five bytes a pixel leave the words unaligned, hence memcpy. Pixel 2 starts at byte
            // 10 and has its alpha in byte 14.
            for (int i = 0; i < count; ++i)
                std::memcpy(first + 5 * i, words + i, sizeof(DWORD));
            MakeAlphas(span, from, count, first + 4, 5);
        } else if (Describe(target.layout).bitsPerPixel == 8) {
            for (int i = 0; i < count; ++i)
                target.Row(y)[x + i] =
                    BYTE(Kernel::GreyLevel(BYTE(words[i]), BYTE(words[i] >> 8), BYTE(words[i] >> 16)));
        } else {
            TovixPixels::GetColourRows<TovixPixels::Colour32>(target.layout)
                .write(target, x, y, count, words);
        }
    }
}

} // namespace

MeshGradient::MeshGradient(const CBitmapMesh& mesh, MeshGrid quads, std::vector<T2DDblPoint> border,
                           const std::function<Channels(T2DMesh_Node*)>& readJunction)
    : grid(std::move(quads)), outline(std::move(border)), rows(mesh.GetRowCount()),
      columns(mesh.GetColCount()), interpolator(mesh.GetInterpolator()),
      extrapolator(mesh.GetExtrapolator()) {
    if (grid.GetPatches().empty())
        return;
    // Bilinear never looks beyond a patch, so the extrapolator matters to the cubic kinds only.
    TC_VERIFY(interpolator == Interpolator_Bilinear || unsigned(extrapolator) <= Extrapolator_Mean);
    for (T2DMesh_Node* junction : mesh.GetJunctions())
        junctions.push_back(readJunction(junction));
}

void MeshGradient::Paint(const View& target, CPoint origin, const CRect& area) const {
    const int bits = Describe(target.layout).bitsPerPixel;
    if (target.IsEmpty() || bits < 8 || area.IsRectEmpty() ||
        unsigned(interpolator) > Interpolator_BicubicCorners)
        return;

    const bool cubic    = interpolator != Interpolator_Bilinear;
    const auto valuesIn = [&](const MeshGrid::Patch& patch) {
        std::array<Sample, 16> samples;
        // Bicubic also takes the junctions round the patch, as far as the mesh goes; the other
        // cubic kind has just the four corners and extrapolates the rest. For Bicubic and patch
        // (0, 0) of a mesh with two or more rows and columns, junctions 0 to 2 each way fill slots
        // 5 to 7, 9 to 11 and 13 to 15.
        const int              reach = interpolator == Interpolator_Bicubic;
        for (int row = std::max(patch.row - reach, 0); row <= std::min(patch.row + 1 + reach, rows); ++row)
            for (int column = std::max(patch.column - reach, 0);
                 column <= std::min(patch.column + 1 + reach, columns); ++column)
                samples[4 * (row - patch.row + 1) + column - patch.column + 1] =
                    InOrderOf(target.layout, junctions[size_t(row) * (columns + 1) + column]);
        // The order matters: the middle rows and columns can be completed from known junctions,
        // and only then do the first and last rows have the middles from which their corners are
        // made.
        if (cubic)
            for (const auto& [first, step] : {std::pair(4, 1), {8, 1}, {1, 4}, {2, 4}, {0, 1}, {12, 1}})
                CompleteLine(extrapolator, &samples[first], step);
        return [samples, cubic](double u, double v) { return Mix(samples, cubic, u, v); };
    };

    const bool inWords   = bits == 32 && !IsWide(target.layout),
               withPlane = IsInk(target.layout) && target.alpha;
    const auto write     = [&](const Span& span) {
        if (!inWords)
            return WriteIndirectly(target, origin, span);
        const int x = span.from - origin.x, y = span.y - origin.y, count = span.to - span.from;
        MakeWords(span, span.from, count, reinterpret_cast<DWORD*>(target.Row(y)) + x);
        if (withPlane)
            MakeAlphas(span, span.from, count, target.AlphaRow(y) + x, 1);
    };
    // Null where the target keeps no alpha; there is then no rim to smooth, and the plain scan
    // below is used.
    const auto alphaAt = [&](int x, int y) -> BYTE* {
        x -= origin.x, y -= origin.y;
        return withPlane                          ? target.AlphaRow(y) + x
               : target.layout == Layout::Cmyka40 ? target.Row(y) + 5 * ptrdiff_t(x) + 4
               : inWords && !IsInk(target.layout) ? target.Row(y) + 4 * ptrdiff_t(x) + 3
                                                  : nullptr;
    };
    if (!outline.empty() && alphaAt(area.left, area.top))
        return PaintWithRim(area, valuesIn, write, alphaAt);
    ParallelRows(area.Height(), area.Width(), [&](int top, int bottom) {
        const CRect band(area.left, area.top + top, area.right, area.top + bottom);
        grid.ForEachQuad(band, valuesIn, [&](const auto& quad) { TovixRaster::ScanQuad(quad, band, write); });
    });
}

// The colours go a little beyond the border, whose coverage then cuts them off. Where the net is folded,
// patches reach across the border: there it does not show.
template <class ValuesIn, class Write, class AlphaAt>
void MeshGradient::PaintWithRim(const CRect& area, ValuesIn valuesIn, Write write, AlphaAt alphaAt) const {
    // One pixel more on each side, because isAcross asks about the neighbours of pixels at the
    // area's edge.
    CRect around = area;
    around.InflateRect(1, 1);
    const Plane held(around), covers(area); // by patches, at the centres of pixels; by the outline
    ParallelRows(around.Height(), around.Width(), [&](int top, int bottom) {
        const CRect band(around.left, around.top + top, around.right, around.top + bottom);
        const CRect inside = Intersection(band, area);
        // Has to come before the patches, which then overwrite the part of the band that lies
        // inside the net.
        grid.ForEachRimQuad(inside, valuesIn, [&](auto quad) {
            // Beyond the border the values run on in a straight line and may leave the byte again.
            // They already carry the half level, so it comes off before Hold adds it back: 262.5
            // becomes 262, then 255.5.
            for (auto& vertex : quad)
                vertex.values = Hold(vertex.values - Levels{Floats{} + 0.5f, 0.5f});
            TovixRaster::ScanQuad(quad, inside, write);
        });
        grid.ForEachQuad(band, valuesIn, [&](const auto& quad) {
            TovixRaster::ScanQuad(quad, band, [&](Span span) {
                // Marks the span before it is clipped, so that pixels just outside the area count
                // as neighbours too.
                std::memset(held.At(span.from, span.y), 255, span.to - span.from);
                span.from = std::max(span.from, area.left);
                span.to   = std::min(span.to, area.right);
                if (span.from < span.to && span.y >= area.top && span.y < area.bottom)
                    write(span);
            });
        });
    });

    Rasterizer border(area);
    border.Add(outline.data(), int(outline.size()));
    border.Render(area, covers.view.bits, covers.view.pitch);
    // True if patches cover the pixel and all eight round it. The outline then runs under a fold
    // and must not cut the alpha.
    const auto isAcross = [&](int x, int y) {
        for (int row = y - 1; row <= y + 1; ++row)
            if (const BYTE* const three = held.At(x - 1, row); !(three[0] && three[1] && three[2]))
                return false;
        return true;
    };
    // A pass of its own, because isAcross reads rows of neighbouring bands, whose marks must be
    // complete.
    ParallelRows(area.Height(), area.Width(), [&](int top, int bottom) {
        for (int y = area.top + top; y < area.top + bottom; ++y)
            for (int x = area.left; x < area.right; ++x)
                if (const BYTE cover = *covers.At(x, y); cover < 255 && !isAcross(x, y)) {
                    BYTE& alpha = *alphaAt(x, y);
                    // Rounds to the nearest level: alpha 200 under cover 128 gives (25600 + 127) /
                    // 255 = 100. Cover 0 gives 0, which hides what the rim band painted outside
                    // the border.
                    alpha       = BYTE((alpha * cover + 127) / 255);
                }
    });
}

} // namespace TovixGDI
