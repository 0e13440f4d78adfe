// Text on pages whose units are as coarse as pixels, in every paint
#include "tests/publication/Roads.h"
#include "tests/support/LineKinds.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

namespace test {
namespace {

class Lettering : public Page {
public:
    explicit Lettering(int unitsToThePoint) : units(unitsToThePoint) {}

    void RenderOn(CRenderContext& context) override {
        RenderPart(context, [&](auto& on) { Write(on); });
    }
    void Draw(TargetPage& target) override { Write(target); }

private:
    template <class Context>
    void Write(Context& on) {
        const CGDIBrush black(RGB(0, 0, 0)), veiled(RGB(0, 0, 0), 128);
        const auto      gradient =
            CGDIBrush::CreateLinearFillBrush({0, 0, points * units, 0}, RGB(220, 0, 0), RGB(0, 0, 220));
        const CGDIPen line(RGB(0, 120, 0), 0.4 * units),
            ink(CFillSolid::GetStockBlack(), MakeInkStroke(3. * units).get());
        const CGDIFont serif(u"Liberation Serif", -13 * units);
        int            y    = 0;
        const auto     text = [&](const CGDIBrush& brush, const CGDIPen& pen = *CGDIPen::GetNull()) {
            on.PushBrush(&brush);
            on.PushPen(&pen);
            on.TextOutW(CPoint(12 * units, (y += 22) * units), u"Letters of fine serifs, set");
            on.PopPen();
            on.PopBrush();
        };
        on.PushWorldTransform(T2DLtScale(1. * point / units));
        on.PushFont(&serif);
        text(black);
        text(veiled);
        text(*gradient);
        text(black, line);

        on.PushBrush(&black);
        on.PushEdge(&ink);
        on.TextOutW(CPoint(12 * units, (y += 22) * units), u"Letters of fine serifs, set");
        on.PopEdge();
        on.PopBrush();

        const auto arch = MakePtr<CWarpMesh>();
        arch->SetSrcBBox(CRect(10 * units, y * units, 190 * units, 190 * units));
        arch->SetFromT2DEnvelopeStyle(3);
        on.PushMesh(arch.get());
        text(black);
        text(*gradient);
        text(black, line);
        on.PopMesh();
        on.PopFont();
        on.PopWorldTransform();
    }

    int units;
};

TEST(CoarseUnits, TextKeepsItsStrokesOnEveryRoad) {
    for (const Way& way : MakeWays("target|screen|own|pdf|tree-pdf|tree-pdf-mask|ps|tree-ps|wmf|emf")) {
        Lettering  fine(1000), coarse(1);
        const auto wanted = ScaledDown(*way.got(fine), 3), got = ScaledDown(*way.got(coarse), 3);
        EXPECT_LE(WrongPixels(*got, *wanted), 0.1) << way.name;
        Show(*got, "coarse-" + way.name);
        Show(*wanted, "fine-" + way.name);
    }
}

} // namespace
} // namespace test
