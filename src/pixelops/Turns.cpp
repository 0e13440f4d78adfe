#include "src/pixelops/Turns.h"

#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelRows.h"

#include <cmath>
#include <cstring>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// function(size) with the bytes of a pixel as a constant. False: the pixels are not whole bytes side by side,
// and must travel as words.
template <class Function>
bool WithPixelSize(Layout layout, Function function) {
    const auto tryEach = [&]<int... sizes>(std::integer_sequence<int, sizes...>) {
        const int depth = Describe(layout).bitsPerPixel;
        return ((depth == 8 * sizes && (function(std::integral_constant<int, sizes>()), true)) || ...);
    };
    return layout != Layout::Cmyk32A8 && tryEach(std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 8>());
}

// Exchanges the first of one run with the last of the other, and so on.
template <int size>
void SwapReversed(BYTE* __restrict a, BYTE* __restrict b, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; ++i) {
        using Word = std::conditional_t<(size <= 4), uint32_t, uint64_t>;
        Word first = 0, last = 0;
        std::memcpy(&first, a + i * size, size);
        std::memcpy(&last, b + (count - 1 - i) * size, size);
        std::memcpy(a + i * size, &last, size);
        std::memcpy(b + (count - 1 - i) * size, &first, size);
    }
}

void SwapBytes(BYTE* __restrict a, BYTE* __restrict b, size_t count) {
    for (size_t i = 0; i < count; ++i)
        std::swap(a[i], b[i]);
}

template <int size>
void SwapPixelsWithImage(const View& view, const Area& area, bool mirrorX, bool mirrorY) {
    ParallelRows(area.height, area.width, [&](int top, int bottom) {
        for (int y = area.toY + top; y < area.toY + bottom; ++y) {
            BYTE* const image = view.Row(mirrorY ? view.height - 1 - y : y);
            if (mirrorX)
                SwapReversed<size>(view.Row(y), image + ptrdiff_t(view.width - area.width) * size,
                                   area.width);
            else
                SwapBytes(view.Row(y), image, size_t(area.width) * size);
        }
    });
}

// Exchanges each pixel of the area with its mirror image, which must lie outside the area. It starts at
// the left edge.
void SwapWithImage(const View& view, const Area& area, bool mirrorX, bool mirrorY) {
    if (WithPixelSize(view.layout,
                      [&](auto size) { SwapPixelsWithImage<size>(view, area, mirrorX, mirrorY); }))
        return;
    const StoredRows& rows = GetStoredRows(view.layout);
    ForRuns(view, area, [&](const View&, const Area& run) {
        const int imageX = mirrorX ? view.width - run.toX - run.width : run.toX;
        const int imageY = mirrorY ? view.height - 1 - run.toY : run.toY;
        uint64_t  own[runLength], image[runLength];
        rows.read(view, run.toX, run.toY, run.width, own);
        rows.read(view, imageX, imageY, run.width, image);
        if (mirrorX) {
            std::reverse(own, own + run.width);
            std::reverse(image, image + run.width);
        }
        rows.write(view, run.toX, run.toY, run.width, image);
        rows.write(view, imageX, imageY, run.width, own);
    });
}

bool Mirror(const View& view, bool mirrorX, bool mirrorY) {
    if (view.IsEmpty())
        return view.layout != Layout::None;
    const int pairs = mirrorY ? view.height / 2 : 0;
    SwapWithImage(view, {.width = view.width, .height = pairs}, mirrorX, mirrorY);
    if (mirrorX) // the rows that stay where they are
        SwapWithImage(view, {.toY = pairs, .width = view.width / 2, .height = view.height - 2 * pairs}, true,
                      false);
    return true;
}

// Where the pixels of a turned picture lie in its source
struct TurnedSource {
    const BYTE* corner;
    ptrdiff_t   across, down;

    const BYTE* At(ptrdiff_t x, ptrdiff_t y) const { return corner + x * across + y * down; }
};

// Four rows of four pixels of four bytes: a transposition in registers
void TurnBlock(const View& to, const TurnedSource& from, ptrdiff_t x, int y) {
    using Row [[gnu::vector_size(16)]] = uint32_t;
    const bool forwards                = from.down > 0;
    Row        in[4];
    for (int i = 0; i < 4; ++i)
        std::memcpy(&in[i], from.At(x + i, forwards ? y : y + 3), sizeof(Row));
    const Row a     = __builtin_shufflevector(in[0], in[1], 0, 4, 1, 5);
    const Row b     = __builtin_shufflevector(in[2], in[3], 0, 4, 1, 5);
    const Row c     = __builtin_shufflevector(in[0], in[1], 2, 6, 3, 7);
    const Row d     = __builtin_shufflevector(in[2], in[3], 2, 6, 3, 7);
    const Row out[] = {__builtin_shufflevector(a, b, 0, 1, 4, 5), __builtin_shufflevector(a, b, 2, 3, 6, 7),
                       __builtin_shufflevector(c, d, 0, 1, 4, 5), __builtin_shufflevector(c, d, 2, 3, 6, 7)};
    for (int i = 0; i < 4; ++i)
        std::memcpy(to.Row(forwards ? y + i : y + 3 - i) + x * 4, &out[i], sizeof(Row));
}

template <int size>
void TurnTile(const View& target, const TurnedSource from, const CRect& tile) {
    const View to{.bits = target.bits, .pitch = target.pitch}; // a copy, which the stores below cannot touch
    if (size == 4 && tile.Width() % 4 == 0 && tile.Height() % 4 == 0) {
        for (int y = tile.top; y < tile.bottom; y += 4)
            for (ptrdiff_t x = tile.left, right = tile.right; x < right; x += 4)
                TurnBlock(to, from, x, y);
        return;
    }
    for (int y = tile.top; y < tile.bottom; ++y)
        for (ptrdiff_t x = tile.left, right = tile.right; x < right; ++x)
            std::memcpy(to.Row(y) + x * size, from.At(x, y), size);
}

// In tiles, so that the rows of both bitmaps stay in the cache. No processor guesses where the next tile's
// source lies, so it is told.
template <int size>
void TurnPixels(const View& to, const View& from, bool clockwise) {
    constexpr int      side = 64, cacheLine = 64;
    const TurnedSource source =
        clockwise ? TurnedSource{from.Row(from.height - 1), -from.pitch, size}
                  : TurnedSource{from.Row(0) + ptrdiff_t(from.width - 1) * size, from.pitch, -size};
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        for (CRect tile(0, top, 0, top); tile.bottom < bottom; tile.right = 0) {
            tile.top = tile.bottom;
            tile.bottom += std::min(side, bottom - tile.top);
            while (tile.right < to.width) {
                tile.left = tile.right;
                tile.right += std::min(side, to.width - tile.left);
                for (int x = 0; x < std::min(side, to.width - tile.right); ++x)
                    for (int y = tile.top; y < tile.bottom; y += cacheLine / size)
                        __builtin_prefetch(source.At(tile.right + x, y));
                TurnTile<size>(to, source, tile);
            }
        }
    });
}

bool TurnQuarter(const View& to, const View& from, bool clockwise) {
    if (to.layout == Layout::None || to.layout != from.layout || to.width != from.height ||
        to.height != from.width)
        return false;
    if (to.IsEmpty() || from.IsEmpty())
        return true;
    if (WithPixelSize(to.layout, [&](auto size) { TurnPixels<size>(to, from, clockwise); }))
        return true;

    // A narrow strip of the target at a time, so that the source rows it comes from stay in the cache
    constexpr int     strip = 64;
    const StoredRows& rows  = GetStoredRows(to.layout);
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        int      xs[strip], ys[strip];
        uint64_t words[strip];
        for (int x = 0, count; x < to.width; x += count) {
            count = std::min(strip, to.width - x);
            for (int i = 0; i < count; ++i)
                ys[i] = clockwise ? from.height - 1 - (x + i) : x + i;
            for (int y = top; y < bottom; ++y) {
                std::fill_n(xs, count, clockwise ? y : from.width - 1 - y);
                rows.gather(from, xs, ys, count, words);
                rows.write(to, x, y, count, words);
            }
        }
    });
    return true;
}

// Rows is ColourRows or StoredRows, and Pixel what they exchange.
template <class Rows, class Pixel>
bool Rotate(const View& to, const Rows& target, const View& from, const Rows& source,
            const T2DLtGeneral& turn, Pixel outside) {
    ForRuns(to, CommonArea(to, to), [&](const View& band, const Area& run) {
        int          xs[runLength], ys[runLength];
        Pixel        taken[runLength];
        const double dy = run.toY - to.height / 2;
        for (int i = 0; i < run.width; ++i) {
            const double dx = run.toX + i - to.width / 2;
            const double x  = turn.m11 * dx + turn.m12 * dy + 0.5 + from.width / 2;
            const double y  = turn.m21 * dx + turn.m22 * dy + 0.5 + from.height / 2;
            const bool   in = (x >= 0) & (x < from.width) & (y >= 0) & (y < from.height);
            xs[i]           = int(in ? x : -1);
            ys[i]           = int(in ? y : -1);
        }
        source.gather(from, xs, ys, run.width, taken);
        for (int i = 0; i < run.width; ++i)
            taken[i] = xs[i] < 0 ? outside : taken[i];
        target.write(band, run.toX, run.toY, run.width, taken);
    });
    return true;
}

} // namespace

bool FlipV(const View& view) { return Mirror(view, false, true); }
bool FlipH(const View& view) { return Mirror(view, true, false); }
bool Rotate180(const View& view) { return Mirror(view, true, true); }

bool RotateLeft90(const View& to, const View& from) { return TurnQuarter(to, from, false); }
bool RotateRight90(const View& to, const View& from) { return TurnQuarter(to, from, true); }

bool RotateNearest(const View& to, const View& from, TCAngle angle, std::optional<uint64_t> outside) {
    if (to.layout == Layout::None || from.layout == Layout::None)
        return false;
    const T2DLtRotate turn(TCAngle(-(angle.Get() % 36000)));
    return WithWorkingColour(to, from, [&]<class Colour>(Colour) {
        constexpr Colour white = ~alphaBits<Colour>;
        if (HaveSameStoredForm(to, from))
            return Rotate(to, GetStoredRows(to.layout), from, GetStoredRows(from.layout), turn,
                          outside.value_or(Encode(to, white)));
        return Rotate(to, GetColourRows<Colour>(to.layout), from, GetColourRows<Colour>(from.layout), turn,
                      white);
    });
}

} // namespace TovixGDI
