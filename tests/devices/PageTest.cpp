// Whole pages through a bitmap render context

#include "bench/page/ContextRoad.h"
#include "platform/base/Processor.h"
#include "tests/devices/Pages.h"

using namespace TovixGDI;
using namespace page;

namespace {

TEST(Page, AgreesWithCairo) {
    const Scene scene = MakePage();
    ContextRoad ours(scene);
    CairoRoad   theirs(scene);
    Draw(ours);
    Draw(theirs);
    test::ShowOpaque(ours.GetPixels(), "page-context");
    test::Show(theirs.GetPixels(), "page-cairo");
    ExpectAlike(ours.GetPixels(), theirs.GetPixels(), FindEdges(scene));
}

// Inks mix as light does, so cairo can draw the plates. Converting a picture and sampling it do not commute;
// that shows least in a picture of one colour.
TEST(Page, AgreesWithCairoInInks) {
    Scene scene = MakePage();
    std::ranges::fill(scene.picture.pixels, 0xFF305090);
    ContextRoad ours(scene, 1, RC_ColourOrder::Cmyk);
    Draw(ours);
    test::Show(ours.GetPixels(), "page-context-inks");

    TovixPixels::View light = ours.GetPixels();
    for (int y = 0; y < light.height; ++y)
        for (int x = 0; x < 4 * light.width; ++x)
            light.Row(y)[x] ^= 255;
    const std::vector<BYTE> edges = FindEdges(scene);
    for (int firstInk = 0; firstInk < 2; ++firstInk, ++light.bits) {
        const Scene plates = PlatesOf(scene, firstInk);
        CairoRoad   theirs(plates);
        Draw(theirs);
        ExpectAlike(light, theirs.GetPixels(), edges);
    }
}

TEST(PageThreads, OneAndEightThreadsAndEveryProcessorGiveTheSameBytes) {
    Scene      scene = MakePage();
    SceneMaker more("enough for several queues", scene.width, scene.height);
    for (int i = 0; i < 3500; ++i)
        scene.items.push_back(i % 4 ? more.AddPolygon(20, 128) : more.AddBox(12, i % 8, Paint::Kind(i % 3)));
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
