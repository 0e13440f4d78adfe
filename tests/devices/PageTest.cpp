// Whole pages through a bitmap render context

#include "bench/page/CairoRoad.h"
#include "bench/page/ContextRoad.h"
#include "bench/page/Scenes.h"
#include "platform/base/Processor.h"
#include "src/colour/CMYKColour.h"
#include "tests/devices/Canvas.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

using namespace TovixGDI;
using namespace page;

namespace {

// Polygons, curves, gradients, pictures, lines and words, some of them translucent, turned or clipped
Scene MakePage() {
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
std::vector<BYTE> FindEdges(const Scene& scene) {
    std::vector<BYTE> edges(scene.width * scene.height);
    for (Item item : scene.items) {
        item.paint   = {};
        Scene single = {"", scene.width, scene.height, {item}, scene.picture};
        std::ranges::fill(single.picture.pixels, 0xFF000000);
        CairoRoad road(single);
        road.Clear();
        road.Draw();
        const pixels::View view = road.GetPixels();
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

struct Difference {
    double mean     = 0;
    int    most     = 0;
    int    compared = 0;
};

// Over painted pixels away from edges, and from the border, where none are looked for
Difference Compare(const pixels::View& ours, const pixels::View& theirs, const std::vector<BYTE>& edges,
                   int channels) {
    Difference difference;
    for (int y = 2; y < ours.height - 2; ++y)
        for (int x = 2; x < ours.width - 2; ++x) {
            if (edges[y * ours.width + x] || (test::PixelAt(theirs, x, y) & 0xFFFFFF) == 0xFFFFFF)
                continue;
            for (int i = 4 * x; i < 4 * x + channels; ++i) {
                const int levels = std::abs(ours.Row(y)[i] - theirs.Row(y)[i]);
                difference.mean += levels;
                difference.most = std::max(difference.most, levels);
                ++difference.compared;
            }
        }
    difference.mean /= difference.compared;
    return difference;
}

void Draw(Road& road) {
    road.Clear();
    road.Draw();
}

TEST(Page, AgreesWithCairo) {
    const Scene scene = MakePage();
    ContextRoad ours(scene);
    CairoRoad   theirs(scene);
    Draw(ours);
    Draw(theirs);
    test::ShowOpaque(ours.GetPixels(), "page-context");
    test::Show(theirs.GetPixels(), "page-cairo");

    const Difference difference = Compare(ours.GetPixels(), theirs.GetPixels(), FindEdges(scene), 3);
    EXPECT_GT(difference.compared, 3 * scene.width * scene.height / 3);
    EXPECT_LT(difference.mean, 1);
    EXPECT_LE(difference.most, 4);
}

// Mixing is the same for inks as for light, so cairo can draw three plates of the page, given their inks.
TEST(Page, AgreesWithCairoInInks) {
    Scene scene = MakePage();
    std::erase_if(scene.items, [](const Item& item) { return item.kind == Item::Photo; });
    Scene plates = scene;
    for (Item& item : plates.items)
        for (COLORREF* colour : {&item.paint.colour, &item.paint.endColour})
            *colour = ~CRGBColour(*colour).GetKYMC() >> 8;

    ContextRoad ours(scene, 1, RC_ColourOrder::Cmyk);
    CairoRoad   theirs(plates);
    Draw(ours);
    Draw(theirs);
    test::Show(ours.GetPixels(), "page-context-inks");

    const pixels::View inks = ours.GetPixels();
    for (int y = 0; y < inks.height; ++y)
        for (int x = 0; x < 4 * inks.width; ++x)
            inks.Row(y)[x] ^= 255;
    const Difference difference = Compare(inks, theirs.GetPixels(), FindEdges(scene), 3);
    EXPECT_LT(difference.mean, 1);
    EXPECT_LE(difference.most, 4);
}

TEST(PageThreads, OneAndEightThreadsAndEveryProcessorGiveTheSameBytes) {
    const Scene scene = MakePage();
    for (const auto order : {RC_ColourOrder::Bgr, RC_ColourOrder::Cmyk}) {
        ContextRoad one(scene, 1, order), eight(scene, 8, order);
        AllowAvx2(false);
        Draw(one);
        AllowAvx2(true);
        Draw(eight);
        EXPECT_TRUE(test::SamePixels(one.GetPixels(), eight.GetPixels()));
    }
}

} // namespace
