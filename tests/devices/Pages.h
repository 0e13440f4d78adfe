// A mixed page for both roads, and how it is compared with cairo's
#pragma once

#include "bench/page/CairoRoad.h"
#include "bench/page/Scenes.h"
#include "src/colour/RGBColour.h"
#include "tests/devices/Canvas.h"
#include "tests/support/Blending.h"

#include <gtest/gtest.h>

namespace page {

// Polygons, curves, gradients, pictures, lines and words, some of them translucent, turned or clipped
inline Scene MakePage() {
    SceneMaker maker("page", 700, 500);
    for (int i = 0; i < 12; ++i)
        maker.AddBlob(maker.Between(120, 200), Paint::Kind(i % 3), i % 4 == 3 ? 179 : 255);
    for (int i = 0; i < 3; ++i)
        maker.AddPhoto(120, 90, 0.8 + 0.4 * i);
    maker.AddPhoto(120, 90, 2).clip = {maker.Blob({350, 250}, 300)};
    for (int i = 0; i < 30; ++i)
        maker.AddPolygon(50, i % 2 ? 128 : 255);
    for (int i = 0; i < 6; ++i)
        maker.AddLine(8, 70, 6 + 3 * i).paint.opacity = i % 2 ? 128 : 255;
    for (int i = 0; i < 4; ++i) {
        Item& item     = maker.AddBlob(220, Paint::Kind(i % 3), 255);
        item.transform = T2DLtRotate(1500) + T2DLtScale(0.9, 0.7) + T2DLtTranslate(0, 100);
        item.clip      = {maker.Around(item.transform.ApplyTo(item.path[0].points[0]), 110, 9)};
    }
    for (int i = 0; i < 3; ++i)
        maker.AddWord({20. + 90 * i, 130. + 160 * i}, 110);
    return std::move(maker.scene);
}

// Not 0 within a pixel and a half of any outline, as cairo draws them one by one
inline std::vector<BYTE> FindEdges(const Scene& scene) {
    std::vector<BYTE> edges(scene.width * scene.height);
    for (Item item : scene.items) {
        item.paint   = {};
        Scene single = {"", scene.width, scene.height, {item}, scene.picture};
        std::ranges::fill(single.picture.pixels, 0xFF000000);
        CairoRoad road(single);
        road.Clear();
        road.Draw();
        const TovixPixels::View view = road.GetPixels();
        for (int y = 1; y < scene.height - 1; ++y)
            for (int x = 1; x < scene.width - 1; ++x) {
                const BYTE* pixel = view.Row(y) + 4 * x;
                if (*pixel % 255 != 0 || *pixel != pixel[4] || *pixel != pixel[view.pitch])
                    for (int i = 0; i < 9; ++i)
                        edges[(y + i / 3 - 1) * scene.width + x + i % 3 - 1] = 1;
            }
    }
    return edges;
}

// Over painted pixels away from edges, and from the border, where none are looked for
inline void ExpectAlike(const TovixPixels::View& ours, const TovixPixels::View& theirs,
                        const std::vector<BYTE>& edges) {
    test::Bytes ourLevels, theirLevels;
    for (int y = 2; y < ours.height - 2; ++y)
        for (int x = 2; x < ours.width - 2; ++x)
            if (!edges[y * ours.width + x] && (test::PixelAt(theirs, x, y) & 0xFFFFFF) != 0xFFFFFF) {
                std::copy_n(ours.Row(y) + 4 * x, 3, std::back_inserter(ourLevels));
                std::copy_n(theirs.Row(y) + 4 * x, 3, std::back_inserter(theirLevels));
            }
    EXPECT_GT(ourLevels.size(), edges.size()) << "a third of the page at least";
    const auto difference = test::Differ(ourLevels, theirLevels);
    EXPECT_LT(difference.mean, 1);
    EXPECT_LE(difference.most, 4);
}

inline void Draw(Road& road) {
    road.Clear();
    road.Draw();
}

// Three plates of a page, from that ink on, as the light that they leave
inline Scene PlatesOf(Scene scene, int firstInk) {
    for (Item& item : scene.items)
        for (COLORREF* colour : {&item.paint.colour, &item.paint.endColour})
            *colour = TovixGDI::SwapRedAndBlue(~TovixGDI::CRGBColour(*colour).GetCMYK() >> 8 * firstInk);
    for (DWORD& pixel : scene.picture.pixels)
        pixel = ~(TovixGDI::CColour::BGRtoCMYK(pixel & 0xFFFFFF) >> 8 * firstInk);
    return scene;
}

} // namespace page
