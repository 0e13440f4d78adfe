// Whole pages through a render target
#include "bench/page/TargetRoad.h"
#include "platform/base/Processor.h"
#include "platform/common/Bands.h"
#include "tests/devices/Pages.h"
#include "tests/rendertarget/Target.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>

using namespace TovixGDI;
using test::Distance, test::Target;

namespace {

// Here only the control points of a gradient are transformed: circles stay circles, unlike cairo's.
page::Scene MakeUnsquashedPage() {
    page::Scene scene = page::MakePage();
    // Gradients that have a transform get a turn of 15 degrees, an even scale and a shift instead.
    // None of these makes an ellipse of a circle, so both renderers should agree on the shape.
    // Solid items and untransformed gradients stay as they are.
    for (page::Item& item : scene.items)
        if (item.paint.kind != page::Paint::Solid && !item.transform.IsIdentity())
            item.transform = T2DLtRotate(1500) + T2DLtScale(0.8) + T2DLtTranslate(0, 100);
    return scene;
}

TEST(TargetPage, AgreesWithCairo) {
    const page::Scene scene = MakeUnsquashedPage();
    page::TargetRoad  ours(scene);
    page::CairoRoad   theirs(scene);
    Draw(ours);
    Draw(theirs);
    test::Show(ours.GetPixels(), "page-target");
    page::ExpectAlike(ours.GetPixels(), theirs.GetPixels(), FindEdges(scene));
}

// Inks mix as light does, so cairo can draw the plates.
TEST(TargetPage, AgreesWithCairoInInks) {
    page::Scene scene = MakeUnsquashedPage();
    std::ranges::fill(scene.picture.pixels, 0xFF305090);
    page::TargetRoad ours(scene, test::Cmyka);
    Draw(ours);
    const Plane inks(ours.GetPixels(), {}), light(inks.rect, TovixPixels::Layout::Bgr32);

    const std::vector<BYTE> edges = FindEdges(scene);
    // Cairo has three colour channels and a pixel here has four inks, so two passes compare bytes
    // 0 to 2 and then 1 to 3. Each ink is inverted into light: 200 of ink becomes 55. The fourth
    // byte of `light` is not written.
    for (int firstInk = 0; firstInk < 2; ++firstInk) {
        for (int y = 0; y < scene.height; ++y)
            for (int x = 0; x < scene.width; ++x)
                std::transform(inks.At(x, y) + firstInk, inks.At(x, y) + firstInk + 3, light.At(x, y),
                               std::bit_not<BYTE>());
        const page::Scene plates = PlatesOf(scene, firstInk);
        page::CairoRoad   theirs(plates);
        Draw(theirs);
        page::ExpectAlike(light.view, theirs.GetPixels(), edges);
    }
}

constexpr CSize pageSize(600, 420);

template <class Kind>
Kernel::CPtr<CFill> MakeGradient(const CRect& box) {
    const auto fill = Kernel::MakePtr<Kind>();
    fill->SetDefaultControls(box);
    // A transparency keeps the stops it has by default. Colour fills get an opaque and a
    // translucent one, at 3000 and 7000 of 10000.
    if (!fill->IsTransparency()) {
        fill->Add(CRGBColour(RGB(230, 60, 20)), 3000);
        fill->Add(test::Translucent(RGB(20, 90, 220), 200), 7000);
    }
    return fill;
}

// Every kind of fill and line, text and a picture, under all kinds of clip and in nested groups
void DrawEverything(BitmapRenderTarget& target, CPoint origin) {
    target.SetViewTransform(T2DLtScale(1 / 97.3) + T2DLtTranslate(-origin.x, -origin.y));
    // Device rectangles do not pass through the view transform, so the origin of a tile has to be
    // taken off by hand. Page pixel 300 is 38 in a tile that starts at 262.
    const auto inPixels = [&](const CRect& rect) {
        return CRect(rect.TopLeft() - (origin - CPoint()), rect.Size());
    };
    const auto oval = [](const CRect& box) {
        T2DCurve curve;
        curve.AppendEllipse(CSize(box.Width() / 2, box.Height() / 2), 0, 36000, box.CenterPoint(), true);
        T2DPolyCurve curves;
        curves.Add(curve);
        return curves;
    };
    const CRect     all(0, 0, 58000, 41000);
    const CGDIBrush sky(MakeGradient<CFillLinear>(all).get(), MakeGradient<CTransparencyEllipse>(all).get());
    target.DrawRectangle(all, &sky, nullptr);

    CLineStyleDashed dashes(400);
    dashes.SetSegmentSpacing({300, 150});
    const CGDIPen pens[] = {CGDIPen(CFillSolid::GetStockBlack(), &dashes), CGDIPen(RGB(0, 120, 0), 600, 150)};
    const auto    outer = oval({1000, 1000, 57000, 40000}), inner = oval({-9000, 3000, 52000, 60000});
    target.PushClipArea(&outer, {.featherWidth = 2500});
    target.PushWorldTransform(T2DLtRotate(500));
    // Pushed under the rotation, these two clips are turned by 5 degrees, while the feathered one
    // outside stays upright. The pops below undo everything in reverse order: groups, both clips,
    // the transform, the first clip.
    target.PushClipArea(&inner, {});
    target.PushClipArea(&outer, {});
    int index = 0;
    for (const auto make :
         {MakeGradient<CFillRadial>, MakeGradient<CFillConical>, MakeGradient<CFillFractal>,
          MakeGradient<CFillSquare>, MakeGradient<CFillEllipse>, MakeGradient<CFillFourColour>}) {
        // Three columns and two rows, 16000 and 17000 apart. Boxes of 22000 by 21000 therefore
        // overlap their neighbours, which gives the multiplying fills something to blend with.
        const CRect box(CPoint(index % 3 * 16000, 3000 + index / 3 * 17000), CSize(22000, 21000));
        const auto  fill = make(box);
        fill->SetBlendMode(index % 2 ? Fill::Multiply : Fill::Normal);
        const CGDIBrush brush(fill.get(), nullptr);
        // Groups open at 0, 2 and 4 and stay open, so they nest three deep, the innermost with
        // knockout. `index` may only advance in the last statement, as the box, blend mode, group
        // and pen all depend on it.
        if (index % 2 == 0)
            target.PushTransparencyGroup(inPixels({20 * index, 10, 590, 410}),
                                         {.opacity = 230, .knockout = index == 4});
        target.DrawEllipse(box, &brush, &pens[index++ % 2], 0, 36000);
    }
    for (int group = 0; group < 3; ++group)
        target.PopTransparencyGroup();
    target.PopClipArea();
    target.PopClipArea();

    page::SceneMaker maker({}, 1, 1);
    maker.AddPhoto(60, 40, 1);
    target.DrawBitmap(MakeBitmap(maker.scene.picture).get(), {30000, 26000, 54000, 42000}, nullptr, nullptr,
                      RenderTargetBitmapQuality::Bicubic);
    target.PopWorldTransform();
    target.PopClipArea();

    const CGDIFont  font(u"DejaVu Sans", -7000);
    const CGDIBrush ink(RGB(255, 255, 0), 220);
    target.PushClipRect(inPixels({0, 0, 400, 230}));
    // The two rectangles share only {300, 200, 400, 230}, so the text is cut to 100 by 30 pixels.
    target.PushClipRect(inPixels({300, 200, 600, 420}));
    target.DrawTextPos({3000, 24000}, u"Whole or tiles", {}, &ink, nullptr, &font, nullptr, 0, false);
    target.PopClipRect();
    target.PopClipRect();
}

// Tiles as parts of one bitmap, and as bitmaps of their own
TEST(TargetPageThreads, WholeAndInTilesAndOnEveryProcessorThePixelsAreTheSame) {
    for (const auto format : test::bothFormats) {
        Target whole(pageSize, format), shared(pageSize, format), pieced(pageSize, format);
        // The whole page is drawn without AVX2 and the tiles with it allowed, so equal pixels also
        // mean that both code paths agree.
        AllowAvx2(false);
        DrawEverything(whole, {});
        AllowAvx2(true);
        test::Show(whole.View(), format == test::Rgba ? "target-everything" : "target-everything-inks");

        // Five columns of 131 and four rows of 113 cover 655 by 452, and the intersection cuts the
        // last tile to 76 by 81. Tiles never overlap, so threads can write to one bitmap without a
        // lock.
        ParallelFor(20, [&](int index) {
            const CRect tile =
                Intersection({CPoint(index % 5 * 131, index / 5 * 113), CSize(131, 113)}, {{}, pageSize});
            BitmapRenderTarget worker;
            worker.Attach(shared.GetBitmap(), BitmapRenderBlendFormat::Alpha);
            worker.SetDeviceClipRect(tile);
            // The tiles already run in parallel, so a worker is told not to spread its own drawing
            // over threads.
            worker.SetMultithreadedDrawHint(false);
            DrawEverything(worker, {});

            Target own(tile.Size(), format);
            DrawEverything(own, tile.TopLeft());
            // Placed at the corner of its tile, `from` is addressed in page coordinates like `to`,
            // and the copy needs no offsets.
            const Plane from(own.View(), tile.TopLeft()), to(pieced.View(), {});
            for (int y = tile.top; y < tile.bottom; ++y)
                std::copy(from.At(tile.left, y), from.At(tile.right, y), to.At(tile.left, y));
        });
        EXPECT_EQ(Distance(shared.View(), whole.View()), 0);
        EXPECT_EQ(Distance(pieced.View(), whole.View()), 0);
    }
}

} // namespace
