#include "src/fills/pictures/Plasma.h"

#include "platform/base/PerThread.h"
#include "platform/common/Values.h"
#include "src/bitmaps/Bitmap.h"

#include <algorithm>
#include <array>

namespace TovixGDI {

namespace {

// A cell that holds 0 has not been set yet.
class PlasmaGenerator {
public:
    PlasmaGenerator(const PlasmaSettings& settings, int columns, int rows)
        : random(settings.seed), grain(settings.grain), width(columns), height(rows),
          map(size_t(columns) * rows) {}

    std::vector<BYTE> Generate(bool scaled) && {
        random();
        random();
        const int drawn = random(); // of four draws for the corners only the third counts
        random();
        const BYTE corner = BYTE((scaled ? drawn / 255 * 254 : drawn / 256 * 255) / 128 + 1);
        At(0, 0) = At(width - 1, 0) = At(0, height - 1) = At(width - 1, height - 1) = corner;

        Subdivide(0, 0, width - 1, height - 1, 160);
        SmoothCorners(corner);
        if (scaled)
            for (BYTE& cell : map)
                cell = BYTE(cell * 255 / 256);
        return std::move(map);
    }

private:
    BYTE& At(int x, int y) { return map[size_t(y) * width + x]; }

    int Displace(int a, int b, int amplitude) {
        const auto displacement = int32_t(DWORD(random() - 16383) * DWORD(grain) * DWORD(amplitude)); // wraps
        return std::clamp((displacement >> 18) + (a + b + 1) / 2, 1, 255);
    }

    void Subdivide(int x1, int y1, int x2, int y2, int amplitude) {
        if (x2 - x1 < 2 && y2 - y1 < 2)
            return;
        const int xm = (x1 + x2) / 2;
        const int ym = (y1 + y2) / 2;
        SetMidpoints(x1, y1, x2, y2, xm, ym, amplitude);
        Subdivide(x1, y1, xm, ym, amplitude / 2);
        Subdivide(xm, y1, x2, ym, amplitude / 2);
        Subdivide(xm, ym, x2, y2, amplitude / 2);
        Subdivide(x1, ym, xm, y2, amplitude / 2);
    }

    void SetMidpoints(int x1, int y1, int x2, int y2, int xm, int ym, int amplitude) {
        // The first column and row stand for the last, which is what makes the edges wrap.
        const int left = x1 ? x1 : width - 1, right = x2 ? x2 : width - 1;
        const int top = y1 ? y1 : height - 1, bottom = y2 ? y2 : height - 1;

        // All is read before anything is written: some of these may be the same cell.
        struct Edge {
            BYTE& cell;
            int   from, to, value = cell;
        };
        Edge       edges[]   = {{At(xm, top), At(left, top), At(right, top)},
                                {At(right, ym), At(right, top), At(right, bottom)},
                                {At(xm, bottom), At(left, bottom), At(right, bottom)},
                                {At(left, ym), At(left, top), At(left, bottom)}};
        const bool hasCentre = At(xm, ym) != 0;

        int sum = 0;
        for (Edge& edge : edges) {
            if (edge.value == 0)
                edge.cell = BYTE(edge.value = Displace(edge.from, edge.to, amplitude));
            sum += edge.value;
        }
        if (!hasCentre)
            At(xm, ym) = BYTE((sum + 2) / 4);
    }

    void SmoothCorners(int corner) {
        const int topRight   = (At(width - 2, 0) + At(width - 1, 1) + 2 * corner + 2) / 4;
        const int bottomLeft = (At(width - 1, height - 2) + At(1, height - 1) + 2 * corner + 2) / 4;
        At(0, 0)             = BYTE((At(0, 1) + At(1, 0) + topRight + bottomLeft + 2) / 4);
        At(width - 1, 0)     = BYTE(topRight);
        At(0, height - 1)    = BYTE(bottomLeft);
    }

    TCRandom          random;
    int               grain;
    int               width, height;
    std::vector<BYTE> map;
};

bool GenerateInto(const PlasmaSettings& settings, CBitmap* bitmap, bool scaled) {
    if (!bitmap || bitmap->GetBitsPerPixel() != 8 || bitmap->Width() < 2 || bitmap->Height() < 2)
        return false;
    const TovixPixels::View view = bitmap->GetView();
    const std::vector<BYTE> map  = PlasmaGenerator(settings, view.width, view.height).Generate(scaled);
    for (int y = 0; y < view.height; ++y)
        std::copy_n(&map[size_t(y) * view.width], view.width, view.Row(y));
    return true;
}

} // namespace

bool GeneratePlasmaMap(const PlasmaSettings& settings, CBitmap* map) {
    return GenerateInto(settings, map, true);
}

bool GeneratePlasmaMapUnscaled(const PlasmaSettings& settings, CBitmap* map) {
    return GenerateInto(settings, map, false);
}

std::shared_ptr<const std::vector<BYTE>> GetPlasma(const PlasmaSettings& settings, int side, bool scaled) {
    constexpr int largestRemembered = 512;
    struct Remembered {
        PlasmaSettings                           settings;
        int                                      side = 0;
        std::shared_ptr<const std::vector<BYTE>> map;
    };
    using Both = std::array<Remembered, 2>; // a fill and a transparency often come together

    Remembered& last = PerThread<Both>()[scaled];
    if (last.side == side && last.settings == settings)
        return last.map;
    auto map =
        std::make_shared<const std::vector<BYTE>>(PlasmaGenerator(settings, side, side).Generate(scaled));
    if (side <= largestRemembered)
        last = {settings, side, map};
    return map;
}

} // namespace TovixGDI
