#include "src/render/BorderLayout.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using namespace BorderFlags;

constexpr double mostRepeats = 100000; // along one side
constexpr size_t mostPieces  = 1000000;

// A column or a row of the 3 by 3 grid, in equal steps
struct Band {
    double from = 0, to = 0, count = 1;

    double At(double step) const { return Between(from, to, step / count); }

    std::pair<int, int> StepsWithin(double low, double high) const {
        const auto step = [&](double at) {
            return std::clamp((at - from) / (to - from) * count, 0.0, count);
        };
        return {ToInt(step(low)), ToInt(std::ceil(step(high)))};
    }
};

struct Grid {
    Band columns[3], rows[3];
};

bool HasTile(RC_BorderFlags flags, int column, int row) {
    if (column < 0 || column > 2 || row < 0 || row > 2)
        return false;
    constexpr DWORD ofColumn[] = {Left, 0, Right}, ofRow[] = {Top, 0, Bottom};
    const DWORD     needed = column == 1 && row == 1 ? Centre : ofColumn[column] | ofRow[row];
    return (flags & needed) == needed;
}

// Whole pieces, each stretched by its share of what is left over
Band Repeated(double from, double to, double piece, double shortest, RC_BorderFlags flags) {
    if (!(piece > 0))
        return {};
    const bool single = (flags & LayoutMask) == SinglePieces;
    return {from, to,
            single ? 1 : std::clamp(std::floor((to - from) / std::max(piece, shortest)), 1.0, mostRepeats)};
}

Grid TiledGrid(const BorderShape& shape, T2DDblSize shortest) {
    const auto& [left, right, top, bottom] = shape.sides;
    const double thinnest = std::min({shape.aspect * left, shape.aspect * right, top, bottom});
    if (shape.size == 0 || !(thinnest > 0))
        return {};
    const double height = shape.size / thinnest, width = height * shape.aspect; // of the whole picture

    const bool sidesOnly = shape.flags & SidesOnly;
    const auto inset     = [&](DWORD side, double band) {
        return (sidesOnly ? side & (Left | Right) : side & shape.flags) ? band : 0;
    };
    const T2DDblRect outer = shape.rect;
    const T2DDblRect inner(outer.left + inset(Left, width * left), outer.right - inset(Right, width * right),
                           outer.top + inset(Top, height * top),
                           outer.bottom - inset(Bottom, height * bottom));
    return {{{outer.left, outer.left + width * left},
             Repeated(inner.left, inner.right, width * (1 - left - right), shortest.cx, shape.flags),
             {inner.right, inner.right + width * right}},
            {{outer.top, outer.top + height * top},
             Repeated(inner.top, inner.bottom, height * (1 - top - bottom), shortest.cy, shape.flags),
             {inner.bottom, inner.bottom + height * bottom}}};
}

// The bands of absent sides are cut away, and the rest fills the length.
void Stretch(Band (&bands)[3], double from, double to, double first, bool hasFirst, double last,
             bool hasLast) {
    const double scale = (to - from) / (1 - (hasFirst ? 0 : first) - (hasLast ? 0 : last));
    bands[1]           = {hasFirst ? from + first * scale : from, hasLast ? to - last * scale : to};
    bands[0]           = {from, bands[1].from};
    bands[2]           = {bands[1].to, to};
}

Grid StretchedGrid(const BorderShape& shape) {
    Grid grid;
    const auto& [rect, sides, size, aspect, flags] = shape;
    Stretch(grid.columns, rect.left, rect.right, sides[0], flags & Left, sides[1], flags & Right);
    Stretch(grid.rows, rect.top, rect.bottom, sides[2], flags & Top, sides[3], flags & Bottom);
    return grid;
}

void AddTile(const Grid& grid, int tile, RC_BorderFlags flags, const T2DDblRect& visible,
             std::vector<BorderPiece>& out) {
    const int   column = tile % 3, row = tile / 3;
    const Band &across = grid.columns[column], &down = grid.rows[row];
    const auto  hasLength = [](const Band& band) {
        return band.from < band.to && std::isfinite(band.to - band.from);
    };
    if (!HasTile(flags, column, row) || !hasLength(across) || !hasLength(down))
        return;
    const auto open = [&](DWORD side, bool last, int dx, int dy) {
        return last && !HasTile(flags, column + dx, row + dy) ? side : 0;
    };
    const auto [firstX, endX] = across.StepsWithin(visible.left, visible.right);
    const auto [firstY, endY] = down.StepsWithin(visible.top, visible.bottom);
    for (int y = firstY; y < endY && out.size() < mostPieces; ++y)
        for (int x = firstX; x < endX; ++x)
            out.push_back({{across.At(x), across.At(x + 1), down.At(y), down.At(y + 1)},
                           tile,
                           open(Left, x == 0, -1, 0) | open(Right, x + 1 == across.count, 1, 0) |
                               open(Top, y == 0, 0, -1) | open(Bottom, y + 1 == down.count, 0, 1)});
}

} // namespace

std::vector<BorderPiece> LayOutBorder(const BorderShape& shape, const T2DDblRect& visible,
                                      T2DDblSize shortest) {
    // Where the rectangle is too small for its bands, later tiles lie on top.
    constexpr int tiledOrder[] = {0, 6, 2, 8, 4, 1, 7, 3, 5}, stretchedOrder[] = {3, 0, 6, 1, 7, 4, 5, 2, 8};

    const bool stretched = (shape.flags & LayoutMask) == Stretched;
    const Grid grid      = stretched ? StretchedGrid(shape) : TiledGrid(shape, shortest);

    std::vector<BorderPiece> pieces;
    for (const int tile : stretched ? stretchedOrder : tiledOrder)
        AddTile(grid, tile, shape.flags, visible, pieces);
    return pieces;
}

} // namespace TovixGDI
