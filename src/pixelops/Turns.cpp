#include "src/pixelops/Turns.h"

#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelRows.h"

#include <cmath>

namespace TovixGDI {

using namespace pixels;

namespace {

// Exchanges each pixel of the area with its mirror image, which must lie outside the area.
void SwapWithImage(const View& view, const Area& area, bool mirrorX, bool mirrorY) {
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

bool TurnQuarter(const View& to, const View& from, bool clockwise) {
    if (to.layout == Layout::None || to.layout != from.layout || to.width != from.height ||
        to.height != from.width)
        return false;
    if (to.IsEmpty() || from.IsEmpty())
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

bool RotateNearest(const View& to, const View& from, TCAngle angle) {
    if (to.layout == Layout::None || from.layout == Layout::None)
        return false;
    const T2DLtRotate turn(TCAngle(-(angle.Get() % 36000)));
    return WithWorkingColour(to, from, [&]<class Colour>(Colour) {
        constexpr Colour white = ~alphaBits<Colour>;
        if (HaveSameStoredForm(to, from))
            return Rotate(to, GetStoredRows(to.layout), from, GetStoredRows(from.layout), turn,
                          Encode(to, white));
        return Rotate(to, GetColourRows<Colour>(to.layout), from, GetColourRows<Colour>(from.layout), turn,
                      white);
    });
}

} // namespace TovixGDI
