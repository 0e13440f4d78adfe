#include "platform/raster/CellSpans.h"

#include <algorithm>
#include <utility>

namespace TovixRaster {
namespace {

// Counts up by a fraction, rounding down
struct Stepper {
    int64_t value, rest, whole, part, divisor;

    Stepper(int64_t start, int64_t step, int64_t divisor) : divisor(divisor) {
        Divide(start, value, rest);
        Divide(step, whole, part);
    }

    void Divide(int64_t number, int64_t& quotient, int64_t& remainder) const {
        const bool below = number % divisor < 0;
        quotient         = number / divisor - below;
        remainder        = number - quotient * divisor;
    }

    void Step() {
        rest += part;
        const bool carry = rest >= divisor;
        rest -= carry ? divisor : 0;
        value += whole + carry;
    }
};

// The piece of an edge within one row
void AddPiece(const CellBand& band, size_t row, int64_t xTop, int64_t xBottom, int height, int sign) {
    const int64_t low = std::min(xTop, xBottom), high = std::max(xTop, xBottom);
    if (low >= int64_t(band.width) * subpixels) {
        band.cells[row + band.width] += sign * (height << areaBits);
        if (band.touched)
            band.touched[(row + band.width) >> groupBits] = 1;
        return;
    }
    uint32_t* const cells = band.cells + row;
    int64_t         x     = std::max<int64_t>(low, 0);
    const int       first = int(x >> subpixelBits);
    const int       last  = int(std::clamp<int64_t>((high - 1) >> subpixelBits, first, band.width - 1));

    int covered = 0; // of the pixel before
    if (high <= 0 || (low >= 0 && high <= (first + 1) * int64_t(subpixels))) {
        covered = (height << areaBits) -
                  (high <= 0 ? 0 : height * int(low + high - 2 * int64_t(first) * subpixels));
        cells[first] += sign * covered;
    } else {
        // The height of what lies left of a pixel's border
        const int64_t width = high - low, bias = xTop > xBottom ? width - 1 : 0;
        int           before = low < 0 ? int((-low * height + bias) / width) : 0;
        Stepper share(((first + 1) * int64_t(subpixels) - low) * height + bias, subpixels * height, width);
        for (int cell = first; cell <= last; ++cell, share.Step()) {
            const int64_t side = int64_t(cell) * subpixels, end = std::min(side + subpixels, high);
            const int     upTo = int(std::min<int64_t>(share.value, height));
            const int     now  = (upTo << areaBits) - (upTo - before) * int(x + end - 2 * side);
            cells[cell] += sign * (now - covered);
            covered = now;
            before  = upTo;
            x       = end;
        }
    }
    cells[last + 1] += sign * ((height << areaBits) - covered);
    if (band.touched)
        for (size_t group = (row + first) >> groupBits; group <= (row + last + 1) >> groupBits; ++group)
            band.touched[group] = 1;
}

struct PortableKernel {
    static uint64_t TakeTouched(BYTE* flags) {
        uint64_t bits = 0;
        for (int i = 0; i < 64; i += 8) {
            uint64_t eight;
            std::memcpy(&eight, flags + i, sizeof eight);
            bits |= (eight * 0x0102040810204080 >> 56) << i; // gathers the lowest bit of each byte
        }
        std::memset(flags, 0, 64);
        return bits;
    }

    // Winding: the size of the area, up to full. Even-odd: it rises and falls again.
    template <bool evenOdd>
    static BYTE CoverOf(uint32_t area) {
        int level = std::abs(int32_t(area) >> areaBits);
        if constexpr (evenOdd)
            level = subpixels - std::abs(level % (2 * subpixels) - subpixels);
        return BYTE(std::min(level, 255));
    }

    template <bool evenOdd>
    uint16_t Sum(uint32_t* __restrict cells, BYTE* __restrict covers) {
        unsigned changes = 0;
        for (int i = 0; i < groupSize; ++i) {
            changes |= unsigned(cells[i] != 0) << i;
            area += std::exchange(cells[i], 0);
            covers[i] = CoverOf<evenOdd>(area);
        }
        return uint16_t(changes);
    }

    uint32_t area = 0;
};

} // namespace

void AddEdge(const CellBand& band, const FallingEdge& edge) {
    int       y      = std::max(edge.y0, band.top * subpixels);
    const int bottom = std::min(edge.y1, band.bottom * subpixels);
    if (y >= bottom)
        return;

    const int64_t dx = int64_t(edge.x1) - edge.x0, dy = int64_t(edge.y1) - edge.y0;
    const auto    xAt = [&](int at) {
        return at == edge.y0   ? edge.x0
                  : at == edge.y1 ? edge.x1
                                  : edge.x0 + Stepper((at - edge.y0) * dx, 0, dy).value;
    };
    int     border = (y | (subpixels - 1)) + 1;
    size_t  row    = size_t((y >> subpixelBits) - band.top) * band.pitch;
    int64_t x      = xAt(y);
    if (border < bottom) {
        for (Stepper next((border - edge.y0) * dx, subpixels * dx, dy); border < bottom; next.Step()) {
            AddPiece(band, row, x, edge.x0 + next.value, border - y, edge.sign);
            x = edge.x0 + next.value;
            y = border;
            border += subpixels;
            row += band.pitch;
        }
    }
    AddPiece(band, row, x, xAt(bottom), bottom - y, edge.sign);
}

void AddEdges(const CellBand& band, std::span<const Edge> edges) {
    for (const Edge& edge : edges)
        AddEdge(band, FallingEdge(edge, band));
}

CoverSpan* TakeSpans(const CellBand& band, const SpanStore& store) {
    return TakeSpansWith<PortableKernel>(band, store);
}

} // namespace TovixRaster
