// A picture tube of nine flowers, as a border and as a trail

#include "Panels.h"
#include "Published.h"

#include <TovixGDI/PictureTubes.h>

#include <algorithm>
#include <cmath>

namespace sheet {
namespace {

constexpr int cell = 64, across = 3, side = cell * across;

// Channel 0 is alpha, and then red, green and blue.
BYTE GetLevel(int channel, int x, int y) {
    constexpr COLORREF petals[] = {coral, teal, blue};
    const int          index    = y / cell * across + x / cell;
    const double       dx = x % cell - 31.5, dy = y % cell - 31.5, radius = std::hypot(dx, dy);
    const double       rim = 19 + 12 * std::abs(std::cos((5 + index % 4) * std::atan2(dy, dx) / 2));
    if (channel == 0)
        return BYTE(255 * std::clamp(rim - radius, 0.0, 1.0));
    const auto level = [&](COLORREF colour) { return colour >> 8 * (channel - 1) & 255; };
    const auto petal =
        Between(level(white), level(petals[(index + y / cell) % 3]), std::min(radius / 22, 1.0));
    return BYTE(Between(level(gold), petal, std::clamp(radius - 7, 0.0, 1.0)));
}

// The library only reads this format, so the sample writes its plainest form itself.
std::vector<BYTE> MakeTubeFile() {
    std::string file = "Paint Shop Pro Image File";
    const auto  put  = [&](int size, std::initializer_list<int> numbers) {
        for (int number : numbers)
            for (int i = 0; i < size; ++i, number >>= 8)
                file += char(number);
    };
    const auto block = [&](int id, int length) { put(2, {0x427E, 0x4B, id}), put(4, {length}); };

    constexpr int channelSize = 16 + side * side, factsSize = 81,
                  layerSize = factsSize + 8 + 4 * (10 + channelSize);
    put(7, {0}), put(2, {5, 0});
    block(0, 46), put(4, {46, side, side}), put(11, {0}), put(17, {24}), put(2, {1, 1, 0});
    block(11, 30), put(6, {30}), put(4, {cell, across, across, across * across, 0, 1});
    block(3, 10 + layerSize), block(4, layerSize);
    put(6, {factsSize}), put(1, {1}), put(4, {0, 0, side, side, 0, 0, side, side}), put(1, {255, 0, 1}),
        put(39, {0});
    put(2, {8, 0, 2, 4});
    for (int channel = 0; channel < 4; ++channel) {
        block(5, channelSize), put(4, {16, side * side, side * side}), put(2, {channel == 0, channel});
        for (int i = 0; i < side * side; ++i)
            file += char(GetLevel(channel, i % side, i / side));
    }
    return {file.begin(), file.end()};
}

struct Flowers {
    CPtr<PSPBitmapResource>          tube = MakePtr<PSPBitmapResource>();
    std::vector<CPtr<const CBitmap>> trail;

    Flowers() {
        PublishFilters();
        Require(tube->Create(MakeTubeFile(), nullptr), "could not load a tube");
        while (trail.size() < 15) {
            tube->SetBitmapSelectionIndex(tube->GenerateBitmapSelectionIndex());
            trail.push_back(tube->GetBitmap());
        }
    }
};

} // namespace

void DrawTubes(CRenderContext& page, const CRect& area) {
    const Flowers& flowers = Once(area, [] { return Flowers(); });

    const CRect body =
        DrawHeading(page, area, u"Picture tubes", u"One file's nine cells, as a border and as a trail");
    const float sides[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};
    page.DrawTiledBorder(*flowers.tube, body, sides, 48 * pixel, nullptr, BorderFlags::AllSides);

    for (int i = 0; i < std::ssize(flowers.trail); ++i) {
        CRect place(PointIn(body, 0.15 + 0.05 * i, 0.5 + 0.17 * std::sin(i * 0.6)), CSize());
        place.InflateRect(cell / 2 * pixel, cell / 2 * pixel);
        page.DrawBitmap(flowers.trail[i].get(), place);
    }
}

} // namespace sheet
