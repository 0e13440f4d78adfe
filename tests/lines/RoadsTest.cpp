// Every kind through the real drawing roads, beside the small one of these tests

#include "src/rendertarget/BitmapRenderTarget.h"
#include "tests/lines/LineTools.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/RenderContexts.h>

namespace test {
namespace {

constexpr int side = 200;

const T2DLtScale toPixels(1.0 / Canvas::unit);
const Points     path = {{40'000, 150'000}, {90'000, 40'000}, {130'000, 140'000}, {165'000, 90'000}};

// draw(pen, points) gives a black line on white.
template <class Draw>
void ExpectEveryKindAsOnTheCanvas(Draw draw) {
    for (const auto& style : MakeEveryKind())
        for (int variant = 0; variant < 12; ++variant) {
            SCOPED_TRACE(std::string(style->GetRuntimeClass()->m_lpszClassName) + ' ' +
                         std::to_string(variant));
            style->SetJoinStyle(CLineStyle::JoinStyle(variant % 3));
            style->SetLineCap(CLineStyle::LineCap(variant / 3));
            style->SetFinishLineEnd(LineEnd::Type(3 * variant));
            Canvas canvas(side, side);
            canvas.Draw(*style, path);

            const auto         pen     = Kernel::MakePtr<CGDIPen>(CFillSolid::GetStockBlack(), style.get());
            const auto         picture = draw(pen.get(), T2DArrayPoint(path.data(), int(path.size())));
            const pixels::View view    = picture->GetView();
            double             differs = 0;
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x)
                    differs += std::abs(255 - view.Row(y)[4 * x + 1] - canvas.At(x, y)) / 255.0;
            EXPECT_LT(differs, 0.03 * canvas.GetInkedArea());
        }
}

TEST(Roads, RenderContext) {
    ExpectEveryKindAsOnTheCanvas([](const CGDIPen* pen, const T2DArrayPoint& points) {
        CBitmapRC context;
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.SetViewTransform(toPixels);
        context.SetDeviceSmoothDraw(true);
        context.Clear(0xFFFFFF);
        context.PushPen(pen);
        context.PolyLine(points);
        context.PopPen();
        return context.GetBitmap();
    });
}

TEST(Roads, RenderTarget) {
    ExpectEveryKindAsOnTheCanvas([](const CGDIPen* pen, const T2DArrayPoint& points) {
        const auto target = Kernel::MakePtr<BitmapRenderTarget>();
        target->Create(CSize(side, side), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target->SetViewTransform(toPixels);
        target->Clear(CRGBColour(0xFFFFFF));
        target->DrawPolyPolyline(points, {int(points.size())}, pen);
        return target->Detach(nullptr);
    });
}

} // namespace
} // namespace test
