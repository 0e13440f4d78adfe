// What a host draws must look the same through a render context and through a render target.
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/DrawModes.h"
#include "src/devices/BitmapRC.h"
#include "src/print/DrawModeSep.h"
#include "src/render/DrawingSessions.h"
#include "src/render/Sessions.h"
#include "src/text/Font.h"
#include "tests/colour/Samples.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/LineKinds.h"
#include "tests/support/Pixels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/Host.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Meshes.h>

#include <functional>
#include <numbers>

using namespace test;
using Kernel::CPtr, Kernel::MakePtr;
using TovixPixels::View;

namespace {

// The page is 200 by 200 pixels and 100 units make a pixel, so it spans 20000 units each way. A
// coordinate such as 10030 therefore lies 0.3 of a pixel beyond pixel border 100, which several
// tests use to place edges between pixels.
constexpr int side = 200, unitsPerPixel = 100;

// In pixels, box runs from 30 to 170 across and from 40 to 150 down. Tests that read single pixels
// rely on these numbers, so moving box means working out their positions anew.
const CRect all(0, 0, side*unitsPerPixel, side*unitsPerPixel), box(3000, 4000, 17000, 15000);

// One drawing told twice, once for each interface. Both halves have to describe the same picture,
// since Pages compares what they leave behind.
struct Way {
    std::function<void(CRenderContext&)> onContext;
    std::function<void(IRenderTarget&)>  onTarget;
};

// The constructor does the drawing and the other methods only read, so whatever a Way captures by
// reference has to live only until the constructor returns. Temporaries made in the same
// expression are good enough.
class Pages {
public:
    // Both roads get the same scale from units to pixels before the drawing runs, so the Way can
    // speak in units on either. The context is given its size, depth and white paper here, while
    // the target has them from its member initialiser.
    explicit Pages(const Way& way) {
        const T2DLtScale toPixels(1. / unitsPerPixel);
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.Clear(0xFFFFFF);
        context.SetViewTransform(toPixels);
        way.onContext(context);
        target.SetViewTransform(toPixels);
        way.onTarget(target);
    }

    // The views show the pixels that this object holds, so they must not be used after the Pages
    // is gone. The same holds for OfTarget.
    TovixPixels::View OfContext() const { return context.GetBitmap()->GetView(); }
    TovixPixels::View OfTarget() const { return target.View(); }

    // Per cent of the pixels that differ by more than so many levels
    double Differ(int levels) const {
        // A pixel counts once, however many of its three colour bytes are off, and the fourth byte
        // is not looked at. With 40000 pixels on a page, a limit of 1 per cent lets 400 of them
        // differ, and 0.1 per cent lets 40.
        int wrong = 0;
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                const BYTE *a = OfContext().Row(y) + 4 * x, *b = OfTarget().Row(y) + 4 * x;
                wrong += std::abs(a[0] - b[0]) > levels || std::abs(a[1] - b[1]) > levels ||
                         std::abs(a[2] - b[2]) > levels;
            }
        return 100. * wrong / (side * side);
    }

    // Two limits work together: levels forgives small differences anywhere, percent forgives large
    // ones in a few pixels such as those on edges. With percent at 0 a single pixel beyond levels
    // fails the test.
    void ExpectAlike(const std::string& name, int levels, double percent) const {
        EXPECT_LE(Differ(levels), percent) << name;
        // The pages go to Show only after a failure. The name becomes part of what they are called
        // there, so it should tell the cases of a loop apart.
        if (Differ(levels) > percent) {
            Show(OfContext(), "roads-" + name + "-context");
            Show(OfTarget(), "roads-" + name + "-target");
        }
    }

private:
    CBitmapRC context;
    Target    target{CSize(side, side), Rgba, BitmapRenderBlendFormat::Opaque};
};

// The brush is captured by reference and the rectangle by value. The brush must outlive the Way,
// while a rectangle made on the spot may be passed. Neither road gets a pen here: the target is
// told so by the null pointer.
Way Filled(const CGDIBrush& brush, const CRect& rect = box) {
    return {[&brush, rect](CRenderContext& on) {
        const CBrushSession session(&on, brush);
        on.Rectangle(rect);
            },
            [&brush, rect](IRenderTarget& on) { on.DrawRectangle(rect, &brush, nullptr); }};
}

// With the filter that a target needs not be asked for
Way Reducing(const Way& way) {
    // The context's half is copied into the new lambda, so the Way passed in may be a temporary.
    // The cast throws std::bad_cast for a context that is no CBitmapRC, which the one in Pages is.
    // The filter has to be set before the drawing that it is meant for.
    return {[draw = way.onContext](CRenderContext& on) {
        dynamic_cast<CBitmapRC&>(on).SetResampleFilter(FilterType::Triangle);
        draw(on);
            },
            way.onTarget};
}

// The bitmap and the sample photograph have the same size, so the copy fills it completely. The
// depth is the caller's choice, and the conversion to it is left to CopyPixels.
CPtr<CBitmap> MakePhoto(int width, int height, int bits) {
    const auto photo = MakePtr<CLtBitmap>(CSize(width, height), bits);
    Kernel::CopyPixels(*photo, Photograph(width, height));
    return photo;
}

// Eight kinds of fill meet four adjustments, which makes 32 pairs of pages. An adjustment that
// only one road heeds shows as a difference between the two pages of its pair.
TEST(BothRoads, AFillKeepsItsOwnAdjustments) {
    const CRGBColour        red(RGB(200, 0, 0));
    const CColourAttributes bright(40, 0);

    // The fills are handed pointers to red and bright, so both are declared before the table and
    // live until the test ends.
    const std::pair<const char*, std::function<void(CFill&)>> adjustments[] = {
        {"none", [](CFill&) {}},
        {"shade", [](CFill& fill) { fill.SetShade(50); }},
        {"recolour", [&](CFill& fill) { fill.SetReColour(&red); }},
        {"brightness", [&](CFill& fill) { fill.SetColourAttributes(&bright); }}};
    // It keeps a name of its own because the loop compares against this pointer to choose the
    // wider tolerance of 40 levels for pictures.
    const auto picture = MakePtr<CFillBitmap>();
    picture->SetBitmapForFill(MakePhoto(100, 100, 24));
    const CPtr<CFill> kinds[] = {MakePtr<CFillSolid>(RGB(20, 90, 150)),
                                 MakePtr<CFillLinear>(),
                                 MakePtr<CFillRadial>(),
                                 MakePtr<CFillEllipse>(),
                                 MakePtr<CFillConical>(),
                                 MakePtr<CFillSquare>(),
                                 MakePtr<CFillFractal>(),
                                 picture};
    for (const CPtr<CFill>& kind : kinds)
        for (const auto& [name, adjust] : adjustments) {
            // Each round adjusts a fresh copy. Without the copy the shade of one round would still
            // be there when the recolouring of the next is tested. The comparison with picture
            // further down looks at kind for this reason, since the copy is another object.
            const CPtr<CFill> fill = kind->Clone();
            fill->SetDefaultControls(box);
            adjust(*fill);
            const CGDIBrush brush(fill.get(), nullptr);
            // Only targets smooth the pixels of pictures.
            const bool ofPixels = kind == picture || kind->GetFillType() == Fill::Plasma;
            Pages(Filled(brush))
                .ExpectAlike(std::string(fill->GetRuntimeClassName()) + "-" + name, ofPixels ? 40 : 12, 1);
        }
}

TEST(BothRoads, AGradientFollowsTheCurvesOfItsStops) {
    // The knot at (0.2, 0.7) puts most of the rise into the first fifth of the way, so a road that
    // ignored the curve and went evenly would be far beyond 12 levels.
    Kernel::CSpline steep;
    for (const auto& [x, y] : {std::pair(0., 0.), {0.2, 0.7}, {1., 1.}})
        steep.AddKnot(x, y);
    const CPtr<CFillGradient> kinds[] = {MakePtr<CFillLinear>(), MakePtr<CFillRadial>(),
                                         MakePtr<CFillEllipse>(), MakePtr<CFillConical>(),
                                         MakePtr<CFillSquare>()};
    for (const CPtr<CFillGradient>& kind : kinds)
        for (const bool spline : {false, true})
            for (const int stops : {2, 3}) {
                // The same fill objects serve all rounds, so the stops of the round before have to
                // go first, or two stops would become four.
                kind->Clear();
                CColourIntPair first(CRGBColour(RGB(0, 40, 200)), 0);
                // The curve belongs to the first stop and is given either as a spline or as a
                // Bezier with two control points, so both forms pass through the same comparison.
                spline ? first.SetSpline(steep) : first.SetBezier({0.1, 0.8}, {0.2, 1});
                kind->Add(first);
                // The middle stop comes only in rounds with three stops. It shows that the curve
                // of the first stop shapes the stretch up to the next stop and not the whole
                // gradient, if both roads are to agree.
                if (stops > 2)
                    kind->Add(CRGBColour(RGB(250, 200, 0)), 6000);
                kind->Add(CRGBColour(RGB(255, 255, 255)), GradientEnd);
                kind->SetDefaultControls(box);
                const CGDIBrush brush(kind.get(), nullptr);
                Pages(Filled(brush))
                    .ExpectAlike(FormatA("curve-%s-%d-%d", kind->GetRuntimeClassName(), spline, stops), 12,
                                 1);
            }
}

// Fine stripes become grey, whatever the layout, the turn and the filter.
TEST(BothRoads, AReducedPictureIsAveraged) {
    // Black and white change with each pixel along rows and columns alike, so the mean is about
    // 127 in any direction. A reduction that picks single pixels instead of averaging them gives 0
    // or 255 and is easily told from grey.
    const auto striped = [](int bits, Kernel::ColourOrder::Type order) {
        const auto picture = MakePtr<CLtBitmap>(600, 600, bits, order);
        const View lines   = Blank(TovixPixels::Layout::Grey8, 600, 600);
        for (int y = 0; y < 600; ++y)
            for (int x = 0; x < 600; ++x)
                lines.Row(y)[x] = (x + y) % 2 ? 255 : 0;
        Kernel::CopyPixels(picture->GetView(), lines);
        return picture;
    };
    using namespace Kernel::ColourOrder;
    // Three layouts, four turns, three reductions and three filters make 108 pairs of pages. The
    // reductions are a whole number, a broken one and a strong one, as these may be worked out in
    // different ways.
    for (const auto& [bits, order] : {std::pair(24, Bgr), {32, Bgr}, {8, Grey}})
        for (const int turn : {0, 9000, 18000, 3000})
            for (const double reduction : {2., 3.7, 30.}) {
                const auto         picture = striped(bits, order);
                // Read from left to right: the picture's centre goes to the origin, is scaled and
                // turned there, and then moves to the middle of the page. At a reduction of 30 the
                // 600 pixels take up 20 pixels of the page, from 90 to 110 when unturned.
                const T2DLtGeneral placed  = T2DLtTranslate(-300, -300) +
                                            T2DLtScale(unitsPerPixel / reduction) + T2DLtRotate(turn) +
                                            T2DLtTranslate(10000, 10000);
                const CRect whole(0, 0, 600, 600);
                // The window of ten by ten pixels around the centre lies inside the picture even
                // at the strongest reduction: its corners are about 7 pixels from the centre,
                // while the nearest border is 10 away whatever the turn. One byte of a pixel is
                // enough because the picture is grey.
                const auto  greys = [&](const TovixPixels::View& page) {
                    int darkest = 255, lightest = 0;
                    for (int y = 95; y < 105; ++y)
                        for (int x = 95; x < 105; ++x) {
                            darkest  = std::min<int>(darkest, page.Row(y)[4 * x]);
                            lightest = std::max<int>(lightest, page.Row(y)[4 * x]);
                        }
                    return std::pair(darkest, lightest);
                };
                // The two interfaces name their filters differently, so each pair sets the
                // context's filter beside the quality asked of the target. Box stands beside
                // Bilinear, the others beside their namesakes.
                for (const auto& [filter, quality] :
                     {std::pair(FilterType::Box, RenderTargetBitmapQuality::Bilinear),
                      {FilterType::Mitchell, RenderTargetBitmapQuality::Mitchell},
                      {FilterType::Lanczos3, RenderTargetBitmapQuality::Lanczos}}) {
                    // The filter is set inside the lambda because Pages makes its context itself
                    // and hands it out only there. The lambdas capture by reference, which holds
                    // since they run before this statement ends.
                    const Pages pages({[&](CRenderContext& on) {
                        dynamic_cast<CBitmapRC&>(on).SetResampleFilter(filter);
                        const CTransformSession place(&on, placed);
                        on.DrawBitmap(picture.get(), whole);
                                       },
                                       [&](IRenderTarget& on) {
                        // The placement comes on top of the view transform that Pages has set, and
                        // is taken off again after the picture, as the session does on the other
                        // road.
                        on.PushWorldTransform(placed);
                        on.DrawBitmap(picture.get(), whole, nullptr, nullptr, quality);
                        on.PopWorldTransform();
                    }});
                    // The roads are not compared with each other here. Each page has to be grey by
                    // itself, so an error that both share would be found too.
                    for (const auto& page : {pages.OfContext(), pages.OfTarget()}) {
                        const auto [darkest, lightest] = greys(page);
                        // Both ends of the range are checked, so one pixel that is too dark or too
                        // light is enough to fail. In the message the address of the pixels tells
                        // which of the two pages it was.
                        EXPECT_TRUE(darkest > 90 && lightest < 165)
                            << darkest << " to " << lightest << " of " << bits << " bits, turned " << turn
                            << ", reduced " << reduction << ", filter " << int(filter) << ", "
                            << (page.bits == pages.OfTarget().bits ? "target" : "context");
                    }
                }
            }
}

// A shirt or a blind in a thumbnail: the means of whole boxes have bands there.
TEST(BothRoads, StripesThatAreNearlyAsWideAsAPixelLeaveNoMoire) {
    // The stripes are upright and ten source pixels wide, so a pair takes 20. Since 3000 is a
    // multiple of 20, counting straight through the picture starts each row with the same stripe.
    const auto picture = MakePtr<CLtBitmap>(CSize(3000, 60), 24);
    for (int i = 0; i < 3000 * 60; ++i)
        std::fill_n(picture->GetView().Row(i / 3000) + i % 3000 * 3, 3, i / 10 % 2 ? 255 : 0);
    // At 20.6 one page pixel covers little more than one pair of stripes. A box rounded to whole
    // source pixels would then hold now more black, now more white, and the surplus would wander
    // slowly across the page as a band.
    for (const double reduction : {15.2, 20.6, 23.1, 25., 31.9, 37.5, 42.9}) {
        // The width is rounded down to whole page pixels, 197 of them at 15.2 and 69 at 42.9, so
        // the picture ends on a pixel border and fits on the page. Its 60 rows go into 20, and row
        // 10 is in the middle.
        const int   width = int(3000 / reduction);
        const CRect rect(0, 0, width * unitsPerPixel, 20 * unitsPerPixel);
        const Pages pages(Reducing({[&](CRenderContext& on) { on.DrawBitmap(picture.get(), rect); },
                                    [&](IRenderTarget& on) {
            on.DrawBitmap(picture.get(), rect, nullptr, nullptr, RenderTargetBitmapQuality::Bilinear);
                                    }}));
        // Three pixels at each end are left out, where a filter reaches beyond the picture. The
        // assertion ends the test at the first pixel outside 110 to 144, since one band would
        // otherwise be reported many times.
        for (const View& page : {pages.OfContext(), pages.OfTarget()})
            for (int x = 3; x < width - 3; ++x)
                ASSERT_NEAR(page.Row(10)[4 * x], 127, 17) << reduction << ' ' << x;
    }
}

// It turned soft beyond each halving when a page was zoomed out.
TEST(BothRoads, APhotographIsAsSharpAtEverySize) {
    constexpr int width = 180, height = 40;
    // The reductions lie in pairs close to 1, 2, 3 and 6, below and above 2 and 3 where a method
    // working in steps would change over. A jump in sharpness there shows as one member of the
    // pair failing.
    for (const double reduction : {1.2, 1.3, 1.9, 2.1, 2.9, 3.1, 5.9, 6.1}) {
        // The source grows with the reduction while the place on the page stays 180 by 40 pixels,
        // so the sums of different rounds cover the same number of pixels. At 1.2 the source is
        // 216 by 48.
        const auto photo = MakePtr<CLtBitmap>(CSize(int(width * reduction), int(height * reduction)), 24);
        // The seed is fixed and set anew for each size, so the noise is the same on each run.
        // Noise has detail at the finest scale, which is what blurring takes away first.
        std::minstd_rand random(1);
        // Here i counts bytes, not pixels: the row is i / 3 / width and the place in it is i
        // modulo the bytes of a row. Going through Row for each byte keeps this right when rows
        // are longer than their pixels need.
        for (int i = 0; i < photo->Height() * photo->Width() * 3; ++i)
            photo->GetView().Row(i / 3 / photo->Width())[i % (3 * photo->Width())] = BYTE(random() >> 8);
        const CRect rect(0, 0, width * unitsPerPixel, height * unitsPerPixel);
        const Pages pages(Reducing({[&](CRenderContext& on) { on.DrawBitmap(photo.get(), rect); },
                                    [&](IRenderTarget& on) {
            on.DrawBitmap(photo.get(), rect, nullptr, nullptr, RenderTargetBitmapQuality::Bilinear);
                                    }}));
        // Sharpness is the sum of the squared steps between neighbours in a row, and blurring
        // makes it smaller. The loop starts at the second pixel because each step looks back by
        // one, that is by 4 bytes.
        const auto  measure = [](const View& page) {
            double steps = 0;
            for (int y = 0; y < height; ++y)
                for (int x = 4; x < 4 * width; x += 4)
                    steps += std::pow(page.Row(y)[x] - page.Row(y)[x - 4], 2);
            return steps;
        };
        // Only the ratio means something, with 1 for equal sharpness. As the steps are squared,
        // the lower limit of 0.65 stands for steps about 0.8 times as high as on the context.
        const double share = measure(pages.OfTarget()) / measure(pages.OfContext());
        EXPECT_GT(share, 0.65) << reduction;
        EXPECT_LT(share, 1.25) << reduction;
    }
}

TEST(BothRoads, AReducedPictureThatFillsAShapeIsAveraged) {
    // The 860 pixels go onto 200, a reduction of 4.3, so the boxes of neighbouring page pixels do
    // not hold the same number of stripes. The stripes are upright and one pixel wide.
    const auto picture = MakePtr<CLtBitmap>(CSize(860, 860), 24);
    const View lines   = Blank(TovixPixels::Layout::Grey8, 860, 860);
    for (int y = 0; y < 860; ++y)
        for (int x = 0; x < 860; ++x)
            lines.Row(y)[x] = x % 2 ? 255 : 0;
    Kernel::CopyPixels(picture->GetView(), lines);
    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    // The fill object is used for both rounds, and the second replaces the controls of the first.
    // The three points for tiling are the middle of the page and the middles of its right and
    // upper borders, so one tile covers the page and the reduction stays the same.
    for (const bool tiled : {false, true}) {
        if (tiled)
            fill.SetControlsForTiling(all.CenterPoint(), CPoint(all.right, all.bottom / 2),
                                      CPoint(all.right / 2, 0));
        else
            fill.SetControlsForNonTiling(all);
        const CGDIBrush brush(&fill, nullptr);
        const Pages     pages(Reducing(Filled(brush, all)));
        // Twenty pixels in the middle of the page have to lie between 97 and 157. This is wider
        // than for a picture drawn directly in the tests above.
        for (const View& page : {pages.OfContext(), pages.OfTarget()})
            for (int x = 90; x < 110; ++x)
                EXPECT_NEAR(page.Row(100)[4 * x], 127, 30) << x << tiled;
    }
}

TEST(BothRoads, EveryFineLineOfAReducedTileIsAsDark) {
    constexpr int period = 58, thickness = 4; // ten pixels of the page, and less than one
    const auto    picture = MakePtr<CLtBitmap>(CSize(20 * period, 20 * period), 24);
    picture->Clear(0xFFFFFF);
    // The first line begins half a period in, at 29, which is page pixel 5. So each line falls in
    // the middle of its group of ten and is not shared between two groups when the ink is summed.
    for (int x = period / 2; x < picture->Width(); x += period) {
        const CRect line(x, 0, x + thickness, picture->Height());
        picture->Clear(0, &line);
    }
    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    fill.SetControlsForTiling(all.CenterPoint(), CPoint(all.right, all.bottom / 2), CPoint(all.right / 2, 0));
    const CGDIBrush brush(&fill, nullptr);
    const Pages     pages(Reducing(Filled(brush, all)));
    // Ink is summed over a whole period because a line may lie in one pixel or be split between
    // two, which looks different but is equally dark. Wanted are 2550 * 4 / 58, or 175 in whole
    // numbers, out of 2550 for ten black pixels.
    for (const View& page : {pages.OfContext(), pages.OfTarget()})
        for (int left = 0; left < page.width; left += 10) {
            int ink = 0;
            for (int x = left; x < left + 10; ++x)
                ink += 255 - page.Row(100)[4 * x];
            EXPECT_NEAR(ink, 2550 * thickness / period, 25) << left;
        }
}

// Neither moved nor stretched, without lost columns, and the same in every tile
TEST(BothRoads, AReducedPictureLiesWhereItBelongs) {
    const auto picture = MakePhoto(400, 400, 24);
    // The step makes i run 0, 13, 14, 27, 28 and so on, so two neighbours out of 14 pixels have
    // their green changed. As 400 is no multiple of 14, the marks move from row to row. Detail
    // this fine shows a shift or a lost column that a smooth photograph would hide.
    for (int i = 0; i < 400 * 400; i += i % 7 ? 1 : 13) // fine grain
        picture->GetView().Row(i / 400)[i % 400 * 3 + 1] ^= 0x60;
    const CFillSolid    blue(RGB(0, 0, 120));
    CFillBitmap         fill;
    CTransparencyBitmap transparency;
    // These are reductions of 2, 4, about 4.6 and 10. At 87.3 a tile ends inside a pixel, so tiles
    // begin at different fractions of a pixel, and rounding a tile to whole pixels would add up to
    // a visible shift across the page.
    for (const double drawn : {200., 100., 87.3, 40.}) { // of 400 pixels
        const double size = drawn * unitsPerPixel;
        // Kind 0 draws the picture once, 1 repeats it, 2 repeats it with inverted tiling, and 3
        // repeats it as the transparency of a blue fill.
        for (const int kind : {0, 1, 2, 3}) {
            const CRect once(0, 0, RoundHalfUp(size), RoundHalfUp(size));
            // Fill and transparency are shared by all rounds, so each setting is written again,
            // including the inverted tiling that has to be off for kinds 0, 1 and 3. The tile's
            // control points are its centre and the middles of its right and upper borders.
            for (CFillBitmap* each : {&fill, static_cast<CFillBitmap*>(&transparency)}) {
                each->SetBitmapForFill(picture);
                each->SetWantInvertedTiling(kind == 2);
                if (kind == 0)
                    each->SetControlsForNonTiling(once);
                else
                    each->SetControlsForTiling({size / 2, size / 2}, {size, size / 2}, {size / 2, 0});
            }
            // For kind 3 the picture is seen only through the transparency, with plain blue as the
            // fill. The cast gives both branches one type, without which the conditional would not
            // compile.
            const CGDIBrush brush(kind == 3 ? static_cast<const CFill*>(&blue) : &fill,
                                  kind == 3 ? &transparency : nullptr);
            // A single picture is compared on its own rectangle, the repeated ones over the whole
            // page, which holds about 2.3 tiles each way at 87.3 and five at 40.
            const Pages  pages(Reducing(Filled(brush, kind == 0 ? once : all)));
            const double softness = kind == 0 ? 1 : 1.5; // targets smooth tiles
            pages.ExpectAlike(FormatA("reduced-%d-%d", int(drawn), kind), 10, softness);
        }
    }
}

// On its soft border the centres of pixels lie beyond the tile, where the next one would begin.
TEST(BothRoads, APictureLaidOverAShapeDoesNotBeginAgainAtItsBorder) {
    // Only the upper left quarter stays white, because the two dark rectangles overlap in the
    // lower right. The left and upper borders are therefore white where the opposite ones are
    // black, and a picture that starts again at its border would bring black in.
    const auto picture = MakePtr<CLtBitmap>(CSize(64, 64), 24);
    picture->Clear(0xFFFFFF);
    const CRect dark[] = {{32, 0, 64, 64}, {0, 32, 64, 64}};
    for (const CRect& half : dark)
        picture->Clear(0, &half);
    // The left edge lies at pixel 30.7 and the upper one at 40.7. Pixels 30 and 40 are partly
    // covered while their centres, at 30.5 and 40.5, are outside the rectangle.
    constexpr CRect     rect(3070, 4070, 17'020, 15'020);
    const CFillSolid    black(RGB(0, 0, 0));
    CFillBitmap         fill;
    CTransparencyBitmap transparency;
    for (CFillBitmap* each : {&fill, static_cast<CFillBitmap*>(&transparency)}) {
        each->SetBitmapForFill(picture);
        each->SetDefaultControls(rect);
    }
    // With white transparent, the black fill shows only where the picture is dark. Both brushes of
    // the loop should then give the same picture on white paper, and the same checks serve for
    // both.
    transparency.SetWhiteTransparent(true);
    transparency.ConvertToGreyScale();
    for (const CGDIBrush& brush : {CGDIBrush(&fill, nullptr), CGDIBrush(&black, &transparency)})
        for (const bool reducing : {false, true}) {
            const Pages pages(reducing ? Reducing(Filled(brush, rect)) : Filled(brush, rect));
            // Column 30 and row 40 are the soft borders, looked at from 45 to 89, well within the
            // white quarter that ends near 100 across and 95 down. Paper and picture are both
            // white there, so nothing below 255 is allowed.
            for (const View& page : {pages.OfContext(), pages.OfTarget()}) {
                for (int i = 45; i < 90; ++i) {
                    EXPECT_EQ(page.Row(i)[4 * 30], 255) << i;
                    EXPECT_EQ(page.Row(40)[4 * i], 255) << i;
                }
                // This pixel is in the dark part. It proves that something was drawn, as blank
                // paper would pass the checks above.
                EXPECT_LT(page.Row(100)[4 * 160], 5);
            }
        }
}

// Of each unscaled pixel of a turned page, so that nothing shows between a picture and what it touches
TEST(BothRoads, ATurnedPictureCoversWhatABoxCovers) {
    // The picture is wholly black, so its colour is that of the box and a difference can only come
    // from how much of a pixel each of them covers.
    const auto picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(0);
    // The edges lie at broken pixels, from 60.35 to 130.48 across and from 50.6 to 120.35 down, so
    // partial coverage matters along them even before the turn.
    constexpr CRect    rect(6035, 5060, 13'048, 12'035);
    const T2DLtGeneral turns[] = {T2DLtRotate(500), T2DLtRotate(4500), T2DLtGeneral(1, 0.2, 0, 0, 1, 0)};
    // The fast setting reaches only the context. The target draws the same in both rounds.
    for (const T2DLtGeneral& turn : turns)
        for (const bool fast : {false, true}) {
            // The turn and the black brush are shared by both shapes, so box and picture differ in
            // one call only. The Pages is built directly in the caller's variable and is never
            // copied.
            const auto show = [&](auto onContext, auto onTarget) {
                return Pages({[&](CRenderContext& on) {
                    on.SetAllowFastBitmapBlend(fast);
                    const CTransformSession turned(&on, turn);
                    const CBrushSession     black(&on, CGDIBrush(RGB(0, 0, 0)));
                    onContext(on);
                              },
                              [&](IRenderTarget& on) {
                    on.PushWorldTransform(turn);
                    onTarget(on);
                    on.PopWorldTransform();
                }});
            };
            const CGDIBrush black(RGB(0, 0, 0));
            const Pages     asBox     = show([&](CRenderContext& on) { on.Rectangle(rect); },
                                     [&](IRenderTarget& on) { on.DrawRectangle(rect, &black, nullptr); });
            const Pages     asPicture = show([&](CRenderContext& on) { on.DrawBitmap(picture.get(), rect); },
                                         [&](IRenderTarget& on) {
                on.DrawBitmap(picture.get(), rect, nullptr, nullptr, RenderTargetBitmapQuality::Bilinear);
            });
            // Box and picture are compared within each road, not across the two. The roads may
            // smooth edges in their own way as long as each treats both shapes alike.
            int             onContext = 0, onTarget = 0; // the farthest levels
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < 4 * side; x += 4) {
                    onContext = std::max(
                        onContext, std::abs(asBox.OfContext().Row(y)[x] - asPicture.OfContext().Row(y)[x]));
                    onTarget = std::max(
                        onTarget, std::abs(asBox.OfTarget().Row(y)[x] - asPicture.OfTarget().Row(y)[x]));
                }
            EXPECT_LE(onContext, 3) << turn.m12 << fast;
            EXPECT_LE(onTarget, 3) << turn.m12 << fast;
        }
}

// The paper is an even mid grey. If a line were painted in several strokes and each took the paper
// again, it would count twice where they overlap, which shows as a wrong level in the line.
TEST(BothRoads, PaperShowsOnceInALineThatIsPainted) {
    const auto    half = MakePtr<CFillSolid>(RGB(128, 128, 128));
    const CGDIPen pen(CFillSolid::GetStockBlack(), nullptr, MakeSwellingLine(3000).get());
    // The calls are nested: the paper goes on before the pen and comes off after it, so it is in
    // force for as long as the line is drawn.
    Pages({[&](CRenderContext& page) {
        page.PushPaperTexture(half.get(), 0);
        page.PushPen(&pen);
        page.Rectangle(box);
        page.PopPen();
        page.PopPaperTexture();
           },
           [&](IRenderTarget& page) {
        page.PushBlendTexture({half});
        page.DrawRectangle(box, nullptr, &pen);
        page.PopBlendTexture();
    }}).ExpectAlike("paper", 3, 0.5);
}

// Without a view transform a unit is a pixel.
struct PixelPages {
    CBitmapRC context;
    Target    target{CSize(100, 100), Rgba, BitmapRenderBlendFormat::Opaque};

    // Only the context needs work here, as the target gets its size and format from the
    // initialiser above. No view transform is set on either.
    PixelPages() {
        context.Create(CSize(100, 100), CBitmapRC::Depth32);
        context.Clear(0xFFFFFFFF);
    }

    // The context comes first and the target second. Both views belong to this object and must not
    // outlive it.
    std::array<TovixPixels::View, 2> GetViews() const {
        return {context.GetBitmap()->GetView(), target.View()};
    }
};

// In pixels that are wholly black
double CountBlack(const TovixPixels::View& view, const CRect& area) {
    double sum = 0;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x)
            sum += (255 - view.Row(y)[4 * x]) / 255.;
    return sum;
}

TEST(BothRoads, ThatPicturesInInksPassNoProfileIsLoggedOnceForAPage) {
    const CCMYKBitmap         picture(20, 20, 32);
    const CGDIColourTransform screen = ToWideScreen();
    for (const bool managed : {false, true}) {
        int              lines = 0;
        // It is declared after the counter and before the pages, and locals are destroyed in
        // reverse. The pages go first while the log still works, then the log is emptied, and only
        // then does the counter go that the log writes to.
        const AtScopeEnd quiet([] { Host().log = nullptr; });
        Host().log = [&](std::string_view) { ++lines; };
        PixelPages pages;
        // With a colour transform set on both roads no line is expected. The transform is declared
        // outside the loop, so it outlives the pages that are given its address.
        if (managed) {
            pages.context.SetColourTransform(&screen);
            pages.target.SetColourTransform(&screen);
        }
        // Four pictures are drawn over the two rounds, two on each road, yet without a transform
        // only two lines are wanted in total. One line for each picture would give 4.
        for (int page = 0; page < 2; ++page) {
            pages.context.DrawBitmap(&picture, CRect(0, 0, 20, 20));
            pages.target.BeginDraw();
            pages.target.DrawBitmap(&picture, CRect(0, 0, 20, 20), nullptr, nullptr,
                                    RenderTargetBitmapQuality::Nearest);
            pages.target.EndDraw();
        }
        EXPECT_EQ(lines, managed ? 0 : 2);
    }
}

TEST(BothRoads, CirclesAreRoundOnAPageInPixels) {
    const CRect     page(0, 0, 100, 100);
    const CGDIBrush black(COLORREF(0));
    const CGDIPen   line(COLORREF(0), 6.);
    for (const int radius : {10, 25, 40}) {
        const CRect  box(50 - radius, 50 - radius, 50 + radius, 50 + radius);
        const double circle = 2 * std::numbers::pi * radius;
        // Discs and rings get pages of their own, since ink is counted over the whole page and one
        // would spoil the sum of the other.
        PixelPages   discs, rings;
        {
            const CBrushSession brush(&discs.context, black);
            discs.context.Ellipse(box);
            const CPenSession pen(&rings.context, line);
            rings.context.Ellipse(box);
        }
        discs.target.DrawEllipse(box, &black, nullptr, 0, 36000);
        rings.target.DrawEllipse(box, nullptr, &line, 0, 36000);
        // The area of a disc is its circumference times half its radius. For radius 10 that is
        // about 314 pixels, and 3 per cent either way is allowed.
        for (const TovixPixels::View& view : discs.GetViews())
            EXPECT_NEAR(CountBlack(view, page) / (circle * radius / 2), 1, 0.03) << radius;
        // A ring's area is exactly circumference times line width when the line lies evenly on
        // both sides of the circle. For radius 10 and width 6 it is about 377 pixels.
        for (const TovixPixels::View& view : rings.GetViews())
            EXPECT_NEAR(CountBlack(view, page) / (circle * 6), 1, 0.03) << radius;
    }
}

TEST(BothRoads, AnOpenCurveOpensItsShapeAndLeavesTheOthersTheirCorners) {
    T2DPolyCurve shape;
    // The rectangle is closed and the hook is not: it goes right along 60 and then down along 90,
    // without a line back. Both are in one shape, so the test sees whether the hook alters how the
    // rectangle is treated.
    shape.AddRect(CRect(10, 10, 50, 50));
    T2DCurve hook;
    hook.StartCurve({60, 60});
    hook.AddLine({90, 60});
    hook.AddLine({90, 90});
    shape.Add(hook);
    const CGDIBrush yellow(RGB(255, 200, 0));
    const CGDIPen   blue(RGB(0, 0, 255), 6.);
    // The setting decides about the shape as a whole. When open curves are not to be filled, the
    // closed rectangle stays empty too, because the shape also holds the open hook.
    for (const bool fillOpen : {false, true}) {
        PixelPages pages;
        pages.context.SetFillUnclosedCurves(fillOpen);
        pages.target.SetFillUnclosedCurves(fillOpen);
        const CBrushSession brush(&pages.context, yellow);
        const CPenSession   pen(&pages.context, blue);
        pages.context.PolyCurve(shape);
        pages.target.DrawPolyCurve(&shape, &yellow, &blue);
        for (const TovixPixels::View& view : pages.GetViews()) {
            // This reads the third byte, which is red. The blue pen has none, while yellow and the
            // white paper have 255, so 0 means that the pen covers the pixel.
            const auto redAt = [&](int x, int y) { return int(view.Row(y)[4 * x + 2]); };
            // The first byte is blue, 0 in the yellow fill and 255 in the paper. It tells filled
            // from empty inside the rectangle.
            EXPECT_EQ(view.Row(30)[4 * 30], fillOpen ? 0 : 255);
            // The line reaches 3 pixels to either side of 10. If the rectangle were drawn as an
            // open line with its ends cut off at (10, 10), the square from 7 to 10 would stay
            // empty and this pixel would show paper.
            EXPECT_EQ(redAt(8, 8), 0) << "the corner where it starts and ends";
            EXPECT_EQ(redAt(75, 60), 0) << "the open line";
            // The point lies between the hook and the straight line that would close it from (90,
            // 90) to (60, 60), so it is filled only if the open curve is.
            EXPECT_EQ(view.Row(70)[4 * 80], fillOpen ? 0 : 255);
        }
    }
}

// Half of its colour wherever the opaque line is, be it once or twice, and nowhere else
TEST(BothRoads, ATranslucentLineIsEvenWhereTwoPathsOfItsObjectMeet) {
    T2DPolyPolygon o, grid;
    for (const int radius : {5500, 2500}) {
        T2DArrayPoint rim;
        for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.08)
            rim.push_back({10000 + ToInt(radius * std::cos(angle)), 10000 + ToInt(radius * std::sin(angle))});
        o += T2DPolyPolygon(rim, {int(rim.size())}, true);
    }
    // Five upright and five level lines cross in 25 places. They are 2500 apart, so the wider
    // styles also overlap with their neighbours.
    for (int at = 5000; at <= 15000; at += 2500) {
        grid += T2DPolyPolygon(Path({{at, 3000}, {at, 17000}}), {2}, false);
        grid += T2DPolyPolygon(Path({{3000, at}, {17000, at}}), {2}, false);
    }

    const auto dashes = MakePtr<CLineStyleDashed>(4000);
    dashes->SetLineCap(CLineStyle::Round);
    const auto twofold = MakePtr<CLineStyleSolid>(4000);
    twofold->SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    const std::pair<const char*, CPtr<CLineStyle>> styles[] = {{"thin", MakePtr<CLineStyleSolid>(1000)},
                                                               {"wide", MakePtr<CLineStyleSolid>(4000)},
                                                               {"widest", MakePtr<CLineStyleSolid>(7000)},
                                                               {"dashes", dashes},
                                                               {"double", twofold}};
    const CTransparencyFlat                        half(128);
    // Each style is drawn on the closed rings and on the open grid, since closed paths and open
    // ones go through different calls on the context.
    for (const auto& [name, style] : styles)
        for (const bool closed : {true, false}) {
            const T2DPolyPolygon& paths = closed ? o : grid;
            // Opaque and faint lines come from the same code and differ in the pen alone, so they
            // cover the same pixels and can be compared one by one.
            const auto            draw  = [&](const CGDIPen& pen) {
                return Pages({[&](CRenderContext& page) {
                    const CPenSession session(&page, pen);
                    closed ? page.PolyPolygon(paths) : page.PolyPolyline(paths);
                              },
                              [&](IRenderTarget& page) {
                    page.DrawPolyPolygonLine(paths.points, paths.counts, closed, &pen);
                }});
            };
            const Pages opaque = draw(CGDIPen(CFillSolid::GetStockBlack(), nullptr, style.get()));
            const Pages faint  = draw(CGDIPen(CFillSolid::GetStockBlack(), &half, style.get()));
            // Pointers to the two methods let one loop read the same road from both pairs of
            // pages. Context is compared with context and target with target.
            for (const auto view : {&Pages::OfContext, &Pages::OfTarget}) {
                int wrong = 0;
                for (int y = 0; y < side; ++y)
                    for (int x = 0; x < side; ++x) {
                        const int full  = (opaque.*view)().Row(y)[4 * x],
                                  level = (faint.*view)().Row(y)[4 * x];
                        // Where the opaque line is black the faint one should be (255 + 0) / 2 =
                        // 127, and on bare paper 255. Painted twice at half strength it would be
                        // about 63, which is 64 off and beyond the limit of 40. The limit leaves
                        // room for rounding on smoothed edges.
                        wrong += std::abs((255 + full) / 2 - level) > 40;
                    }
                EXPECT_EQ(wrong, 0) << name << (closed ? ", o" : ", grid")
                                    << (view == &Pages::OfContext ? " on a context" : " on a target");
                if (wrong)
                    Show((faint.*view)(), std::string("paths-") + name + (closed ? "-o-" : "-grid-") +
                                              (view == &Pages::OfContext ? "context" : "target"));
            }
        }
}

// The curve starts and ends level, so its ends are upright.
TEST(BothRoads, AWideLineEndsAcrossItsCurve) {
    T2DCurve curve;
    // Both inner control points are level with the end next to them, at 70 and at 30, which gives
    // the level start and finish. The curve is also the same when turned by half around (50, 50),
    // and the checks make use of that.
    curve.StartCurve({20, 70});
    curve.AddCubic({45, 70}, {55, 30}, {80, 30});
    const CGDIPen line(COLORREF(0), 20.);
    PixelPages    pages;
    {
        const CPenSession pen(&pages.context, line);
        pages.context.Curve(curve);
    }
    pages.target.DrawCurve(curve, nullptr, &line);
    // The line is 20 wide and covers 60 to 80 at its start, so rows 62 and 77 are near its two
    // edges. An end that leaned would be longer in one and shorter in the other.
    for (const TovixPixels::View& view : pages.GetViews())
        for (const int y : {62, 77}) {
            // Of the 15 pixels from 10 to 25 those from 20 on are black, which makes 5.
            EXPECT_NEAR(CountBlack(view, CRect(10, y, 25, y + 1)), 5, 0.2);
            // The other end is looked at in rows 38 and 23, the mirror images of 62 and 77. There
            // the line stops at 80, so 5 of the pixels from 75 on are black.
            EXPECT_NEAR(CountBlack(view, CRect(75, 100 - y, 90, 101 - y)), 5, 0.2);
        }
}

TEST(BothRoads, ARoundClipCutsRound) {
    const CGDIBrush brush(RGB(200, 0, 0));
    for (const int radius : {900, 2500, 9000}) {
        T2DCurve circle;
        // The centre is at 100.3 and 99.8 pixels, off the grid, so the four sides of the circle
        // cut their pixels differently. The largest radius reaches 19030 and stays on the page.
        circle.AppendEllipse(CSize(radius, radius), 0, 36000, CPoint(10030, 9980), true);
        T2DPolyCurve disc;
        disc.Add(circle);
        // The fill covers the whole page, so the only edge to be seen is that of the clip.
        const Way plain = Filled(brush, all);
        // No pixel at all may be more than 8 levels off, so the smoothing along the rim has to
        // agree as well as its place. The existing Way is called inside the clip on both roads,
        // and the clip is closed before the pages are compared.
        Pages({[&](CRenderContext& on) {
            const ClipAreaSession clipped(on, disc, nullptr);
            plain.onContext(on);
               },
               [&](IRenderTarget& on) {
            on.PushClipArea(&disc, {});
            plain.onTarget(on);
            on.PopClipArea();
        }}).ExpectAlike("disc", 8, 0);
    }
}

TEST(BothRoads, ASoftClipFadesAllAsOneOnTargetsAloneOnContextsEachByItself) {
    const CGDIBrush      below(COLORREF(0)), above(RGB(255, 220, 0));
    const T2DPolyPolygon area(box);
    // The soft border is 2000 units or 20 pixels wide, and the same width is given to the target
    // below.
    const ClipParameters soft(nullptr, 2000, ALTERNATE);
    // Black goes down first and yellow over it, both across the whole page. Where the clip is half
    // open it matters whether the two are joined before they fade or fade one after the other.
    const Pages          pages({[&](CRenderContext& on) {
        const ClipAreaSession clipped(on, area.points, &area.counts, &soft);
        Filled(below, all).onContext(on);
        Filled(above, all).onContext(on);
                       },
                                [&](IRenderTarget& on) {
        on.PushClipArea(area, {.featherWidth = 2000});
        Filled(below, all).onTarget(on);
        Filled(above, all).onTarget(on);
        on.PopClipArea();
    }});
    constexpr int        red = 4 * 40 + 2; // 255 without what is covered
    // The target fades the finished pair. Yellow hides the black completely, and both yellow and
    // paper have full red, so red stays at 255.
    EXPECT_EQ(pages.OfTarget().Row(100)[red], 255);
    // On the context each fill fades by itself and black shines through. At half strength red
    // would go from 255 to about 127 with the black and back to about 191 with the yellow, well
    // under 230. Pixel 40 is 10 pixels inside the box, in its soft border.
    EXPECT_LT(pages.OfContext().Row(100)[red], 230);
}

TEST(BothRoads, ASoftClipHasNoEdgeWhereItsShapesOverlap) {
    // The squares overlap from 8000 to 12000 both ways. A clip that softened each square by itself
    // would draw a faint border there.
    T2DPolyPolygon two(CRect(3000, 3000, 12000, 12000));
    two += T2DPolyPolygon(CRect(8000, 8000, 17000, 17000));
    // This is the outline of both squares as one path without an inner line. It serves as the
    // wanted result, and its last point repeats the first to close it.
    const T2DPolyPolygon around(Path({{3000, 3000},
                                      {12000, 3000},
                                      {12000, 8000},
                                      {17000, 8000},
                                      {17000, 17000},
                                      {8000, 17000},
                                      {8000, 12000},
                                      {3000, 12000},
                                      {3000, 3000}}));
    const CGDIBrush      black(COLORREF(0));
    // The winding rule counts the overlap as inside. Under the alternate rule it would be a hole,
    // and the two areas would not be the same shape.
    const ClipParameters soft(nullptr, 1600, WINDING);
    const auto           within = [&](const T2DPolyPolygon& area) {
        return Pages({[&](CRenderContext& on) {
            const ClipAreaSession clipped(on, area.points, &area.counts, &soft);
            Filled(black, all).onContext(on);
                      },
                      [&](IRenderTarget& on) {
            on.PushClipArea(area, {RenderTargetFillMode::Winding, 1600});
            Filled(black, all).onTarget(on);
            on.PopClipArea();
        }});
    };
    // The two areas are compared on each road by itself, so the roads may shape the soft border
    // differently.
    const Pages pages = within(two), wanted = within(around);
    EXPECT_LE(Distance(pages.OfContext(), wanted.OfContext()), 1);
    EXPECT_LE(Distance(pages.OfTarget(), wanted.OfTarget()), 1);
}

// It is cut to the bent shape. Where that reaches beyond the picture is nothing.
TEST(BothRoads, ARecolouredPictureUnderAWarpThatLeavesItUnbent) {
    const auto photo = MakePhoto(100, 100, 24);
    const auto mesh  = MakePtr<CWarpMesh>();
    // The mesh spans the whole page, which is larger than the picture, so its borders do not
    // coincide with those of the box.
    mesh->SetSrcBBox(all);
    mesh->SetFromT2DEnvelopeStyle(0);
    mesh->SetWarpFill(false);
    const CGDIBrush red(RGB(200, 0, 0));
    // The context takes its colour from the current brush, and uses it on pictures because the
    // flag is set. The target is given the brush with the picture instead.
    const auto      onContext = [&](CRenderContext& on) {
        const CMeshSession  warped(&on, mesh.get());
        const CBrushSession brush(&on, red);
        on.SetRCFlag(RC_Flags::RecolourBitmaps, true);
        on.DrawBitmap(photo.get(), box);
    };
    const auto onTarget = [&](IRenderTarget& on) {
        on.PushDistortion(MakePtr<WarpMeshDistortion>(mesh.get()));
        on.DrawBitmap(photo.get(), box, &red, nullptr, RenderTargetBitmapQuality::Nearest);
        on.PopDistortion();
    };
    const Pages pages({onContext, onTarget});
    pages.ExpectAlike("recoloured", 40, 1);
    // In pixels this is 30, 40, 170 and 150, and the divisions leave no remainder. PtInRect leaves
    // out the right and lower borders, which fits pixels counted from their upper left corners.
    const CRect place(box.left / unitsPerPixel, box.top / unitsPerPixel, box.right / unitsPerPixel,
                      box.bottom / unitsPerPixel);
    for (const View& view : {pages.OfContext(), pages.OfTarget()})
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x)
                if (!place.PtInRect(CPoint(x, y))) {
                    // Green is 255 in the paper and 0 in the red brush, so even a faint trace of
                    // the picture beyond its box lowers it. The assertion stops at the first such
                    // pixel.
                    ASSERT_EQ(view.Row(y)[4 * x + 1], 255) << x << ", " << y;
                }
}

TEST(BothRoads, APictureRecolouredByAGradientWithoutAShape) {
    const auto   photo  = MakePhoto(100, 100, 24);
    const auto   round  = MakePtr<CFillEllipse>();
    const CPoint centre = box.CenterPoint();
    // Both corners are the same point, so the gradient gets a rectangle without width or height. A
    // road that divides by its size has to cope with that.
    round->SetDefaultControls({centre, centre});
    const CGDIBrush brush(round.get(), nullptr);
    // No tolerance is left: the three colour bytes have to be equal in each pixel of the page.
    Pages({[&](CRenderContext& on) {
        const CBrushSession session(&on, brush);
        on.SetRCFlag(RC_Flags::RecolourBitmaps, true);
        on.DrawBitmap(photo.get(), box);
           },
           [&](IRenderTarget& on) {
        on.DrawBitmap(photo.get(), box, &brush, nullptr, RenderTargetBitmapQuality::Nearest);
    }}).ExpectAlike("shapeless", 0, 0);
}

TEST(BothRoads, ASprayedLineOnPaper) {
    const auto paper = MakePtr<CFillBitmap>();
    paper->SetBitmapForFill(MakePhoto(100, 100, 24));
    paper->SetDefaultControls(all);
    paper->SetShade(255);
    const CGDIPen pen(CFillSolid::GetStockBlack(), MakeInkStroke<CStroke_SprayBrush>(3000).get());
    Pages({[&](CRenderContext& on) {
        const CPenSession   line(&on, pen);
        // The context draws a rectangle with whatever brush is current, so an empty one is chosen
        // to leave only the line. The target is told the same with a null pointer.
        const CBrushSession hollow(&on, *CGDIBrush::GetNull());
        on.PushPaperTexture(paper.get(), 0);
        on.Rectangle(box);
        on.PopPaperTexture();
           },
           [&](IRenderTarget& on) {
        on.PushBlendTexture({paper, 0});
        on.DrawRectangle(box, nullptr, &pen);
        on.PopBlendTexture();
    }}).ExpectAlike("paper", 12, 1);
}

// Where something lies, blend modes see that; elsewhere an object is painted as it is.
TEST(BothRoads, ATransparentPictureHasNoPaper) {
    CBitmapRC  context;
    // The picture is 40 wide and starts with all bytes at 0, alpha included. The context paints
    // straight into it, so what lies beneath is nothing and not white paper.
    const auto picture = MakePtr<CLtBitmap>(CSize(40, 17), 32);
    picture->Clear(0);
    picture->SetTransparent(true);
    context.AttachBitmap(picture.get());
    BitmapRenderTarget target;
    target.Create(CSize(40, 17), Rgba, BitmapRenderBlendFormat::Alpha);
    // Both roads are painted in the same call, which keeps them in step without a Way. Units are
    // pixels here.
    const auto paint = [&](const CRect& rect, const CGDIBrush& brush) {
        const CBrushSession session(&context, brush);
        context.Rectangle(rect);
        target.DrawRectangle(rect, &brush, nullptr);
    };
    // Columns 10 to 19 become opaque and 20 to 29 half covered, while the ten on either side stay
    // empty. A row then crosses all three conditions.
    paint({10, 0, 20, 17}, CGDIBrush(RGB(200, 120, 40)));
    paint({20, 0, 30, 17}, CGDIBrush(RGB(200, 120, 40), 128));
    // Each mode gets the row of its own number across the full width, so a row of the result is a
    // mode. The bitmaps need at least as many rows as there are modes below Erase.
    for (int mode = 0; mode < Fill::Erase; ++mode)
        paint({0, mode, 40, mode + 1}, Blending(RGB(60, 120, 200), Fill::BlendMode(mode)));

    const View ours = context.GetBitmap()->GetView(), theirs = target.GetBitmap()->GetView();
    for (int y = 0; y < Fill::Erase; ++y) {
        // Column 5 was empty, so the colour must arrive unchanged and opaque in each of these
        // modes. The bytes are in the order blue, green, red, alpha, hence 200 before 60.
        EXPECT_EQ(PixelOf(ours, 5, y), (Pixel{200, 120, 60, 255}));
        // Alpha is compared along with the colours, as the fourth channel.
        for (int x = 0; x < 40; ++x)
            for (int channel = 0; channel < 4; ++channel)
                EXPECT_NEAR(ours.Row(y)[4 * x + channel], theirs.Row(y)[4 * x + channel], 3) << x << ' ' << y;
    }
}

TEST(BothRoads, TextIsAligned) {
    const CGDIFont  font(u"DejaVu Sans", -2500);
    const CGDIBrush ink(COLORREF(0));
    const CString   word = u"Hog";
    using namespace TextAlign;
    // The combinations use each of four vertical and three horizontal positions at least once. All
    // place the word by the same point in the middle of the page.
    for (const unsigned align : {Baseline | Left, Top | Right, Middle | Centre, Bottom | Left}) {
        const CPoint at(10000, 10000);
        // Only pixels that differ by more than 128 levels count, and 40 of them are allowed.
        // Slightly different smoothing of the letters passes, while a word placed elsewhere does
        // not.
        Pages({[&](CRenderContext& on) {
            const CFontSession  lettering(&on, font);
            const CBrushSession black(&on, ink);
            on.TextOutW(at, word, align);
               },
               [&](IRenderTarget& on) {
            on.DrawTextPos(at, word, {}, &ink, nullptr, &font, nullptr, align, false);
        }}).ExpectAlike("text" + std::to_string(align), 128, 0.1);
    }
}

TEST(BothRoads, TextInABoxIsCutAndPlacedAlike) {
    const CGDIFont  font(u"DejaVu Sans", -1400);
    const CGDIBrush ink(COLORREF(0));
    const CString   words = u"This is cut with an ellipsis";
    using namespace TextAlign;
    // The target's call is always the same, and the caller supplies what the context must do to
    // match it. Font and brush are selected here, so the callers need only place the text.
    const auto expectAlike = [&](unsigned align, const std::function<void(CRenderContext&)>& onContext) {
        Pages({[&](CRenderContext& on) {
            const CFontSession  lettering(&on, font);
            const CBrushSession black(&on, ink);
            onContext(on);
               },
               [&](IRenderTarget& on) {
            on.DrawTextBBox(box, words, {}, &ink, nullptr, &font, nullptr, align, false);
        }}).ExpectAlike("box" + std::to_string(align), 128, 0.1);
    };
    for (const unsigned align : {Top | Left, Top | Ellipsis, Top | Ellipsis | CentreCutText, Top | WordWrap,
                                 Top | Centre | WordWrap})
        expectAlike(align, [&](CRenderContext& on) { on.TextOutW(box, words, align); });

    // Otherwise a context takes the point, where a target takes the box.
    expectAlike(Middle | Centre,
                [&](CRenderContext& on) { on.TextOutW(box.CenterPoint(), words, Middle | Centre); });
    expectAlike(Bottom | Right | Ellipsis, [&](CRenderContext& on) {
        // This call knows only a point, so the text is shortened to the width of the box
        // beforehand and set from its lower right corner.
        on.TextOutW(box.BottomRight(), font.ApplyEllipsis(words, box.Width()), Bottom | Right);
    });
    expectAlike(Middle | Ellipsis | CentreCutText, [&](CRenderContext& on) {
        on.TextOutW(box.CenterPoint(), font.ApplyEllipsis(words, box.Width()), Middle | Centre);
    });
}

TEST(BothRoads, ATransparentColourIsLeftOut) {
    const CRect right(1, 0, 2, 1);
    // The left pixel is magenta and declared transparent, the right one is black. Enlarged to the
    // box they meet at page pixel 100.
    const auto  picture = MakePtr<CLtBitmap>(2, 1, 24, Kernel::ColourOrder::Bgr);
    picture->Clear(RGB(255, 0, 255));
    picture->Clear(RGB(0, 0, 0), &right);
    picture->SetTransparentColour(RGB(255, 0, 255));
    const auto fill = MakePtr<CFillBitmap>();
    fill->SetBitmapForFill(picture);
    fill->SetControlsForNonTiling(box);

    const CGDIBrush filled(fill.get(), nullptr);
    const Way       drawn{[&](CRenderContext& on) { on.DrawBitmap(picture.get(), box); },
                    [&](IRenderTarget& on) { on.DrawBitmap(picture.get(), box, nullptr, nullptr, {}); }};
    // The picture is drawn once directly and once as the fill of a rectangle of the same size, and
    // both have to leave the colour out.
    for (const Way& way : {drawn, Filled(filled)}) {
        const Pages pages(way);
        for (const View& page : {pages.OfContext(), pages.OfTarget()}) {
            // Column 50 is in the left half, where the paper must show through. Column 150 is in
            // the black half and proves that the picture was drawn.
            EXPECT_EQ(page.Row(100)[4 * 50 + 1], 255); // green, which magenta has not
            EXPECT_EQ(page.Row(100)[4 * 150 + 1], 0);
        }
    }
}

// Only what can be seen is put together.
TEST(BothRoads, PartsOfAFrameMeet) {
    constexpr int part  = 50;
    const auto    photo = MakePhoto(40, 30, 32);
    CFrameParams  frame;
    // In a picture of 40 by 30 this leaves borders of 11 on the left, 13 on the right, 7 above and
    // 10 below. As they all differ, exchanged sides would show.
    frame.portal       = CRect(11, 7, 27, 20);
    frame.cutoutCentre = true;
    // The second rectangle has its corners exchanged, so the frame is also drawn with left beyond
    // right and top beyond bottom. The edges lie at broken pixels in both.
    for (const double units : {40., 100., 270.})
        for (const CRect& rect : {CRect(1030, 2070, 18'950, 17'010), CRect(18'950, 17'010, 1030, 2070)}) {
            frame.logicalUnits = T2DLtScale(units);
            // This draws the same frame on a page of any size whose upper left corner lies at the
            // given pixel of the large one. The bitmap is detached, so it remains when the page
            // itself goes at the end of the call.
            const auto draw    = [&](CSize size, CPoint corner, bool onTarget) -> CPtr<CBitmap> {
                // The shift comes after the scaling and is therefore in pixels. Whole pixels keep
                // the grid of a part in line with that of the whole page.
                const T2DLtGeneral view =
                    T2DLtScale(1. / unitsPerPixel) + T2DLtTranslate(-corner.x, -corner.y);
                if (onTarget) {
                    Target target(size, Rgba, BitmapRenderBlendFormat::Opaque);
                    target.SetViewTransform(view);
                    target.DrawTiledFrame(photo.get(), rect, {}, frame, nullptr,
                                             RenderTargetBitmapQuality::Bilinear);
                    return target.Detach(nullptr);
                }
                CBitmapRC context;
                context.Create(size, CBitmapRC::Depth32);
                context.Clear(0xFFFFFFFF);
                context.SetViewTransform(view);
                context.DrawTiledFrame(photo.get(), rect, {}, frame);
                return context.DetachBitmap();
            };
            for (const bool onTarget : {false, true}) {
                const auto whole = draw({side, side}, {}, onTarget);
                // Worked from left to right the limit is 200 / 50 * 200 / 50 = 16 parts. For i = 6
                // the corner is 300 % 200 = 100 across and 300 / 200 * 50 = 50 down, the third
                // part of the second row.
                for (int i = 0; i < side / part * side / part; ++i) {
                    const CPoint corner(i * part % side, i * part / side * part);
                    const auto   drawn = draw({part, part}, corner, onTarget);
                    const CRect  area(corner, CSize(part, part));
                    const auto   wanted = MakePtr<CLtBitmap>(CSize(part, part), 32);
                    // The wanted part is cut from the page that was drawn in one go.
                    Kernel::CopyPixels(*wanted, *whole, &area);
                    // The colours have to be equal without tolerance, because the smallest
                    // difference would be a seam where two parts meet.
                    EXPECT_TRUE(ColoursOf(*drawn) == ColoursOf(*wanted))
                        << units << ' ' << onTarget << ' ' << i;
                }
            }
        }
}

TEST(BothRoads, APictureThatIsNotThereLeavesAWarningAndTheRestOfThePage) {
    const auto           empty = MakePtr<CLtBitmap>();
    const CFrameParams   frame;
    const CGDIBrush      black(RGB(0, 0, 0));
    const CRect          after(18000, 18000, 20000, 20000);
    // A picture may be missing in two ways: no bitmap at all, or one that was made without a size.
    // Both should come out the same.
    const CBitmap* const kinds[] = {nullptr, empty.get()};
    for (const CBitmap* const picture : kinds)
        for (const bool framed : {false, true}) {
            CBitmapRC context;
            context.Create(CSize(side, side), CBitmapRC::Depth32);
            context.Clear(0xFFFFFF);
            context.SetViewTransform(T2DLtScale(1. / unitsPerPixel));
            framed ? context.DrawTiledFrame(picture, box, {}, frame) : context.DrawBitmap(picture, box);
            {
                const CBrushSession brush(&context, black);
                // This box is drawn after the failed picture, in a corner that the picture does
                // not reach. It shows that the page goes on.
                context.Rectangle(after);
            }
            // A missing picture is a warning and not an error. Exactly one is wanted, so the box
            // drawn afterwards must not add another.
            EXPECT_FALSE(context.HadError());
            EXPECT_EQ(context.GetDevice()->GetOutputWarnings().size(), 1u);

            Target target(CSize(side, side), Rgba, BitmapRenderBlendFormat::Opaque);
            target.SetViewTransform(T2DLtScale(1. / unitsPerPixel));
            target.BeginDraw();
            if (framed)
                target.DrawTiledFrame(picture, box, {}, frame, nullptr, {});
            else
                target.DrawBitmap(picture, box, nullptr, nullptr, {});
            target.DrawRectangle(after, &black, nullptr);
            CStringArray warnings;
            // The target hands over its warnings when the drawing ends, so the calls in question
            // stand between BeginDraw and EndDraw.
            target.EndDraw(warnings);
            EXPECT_EQ(warnings.size(), 1u);

            // It looks at the nine pixels around the place and takes the darkest, because a thin
            // line may fall a pixel beside the computed spot. The divisor turns units into pixels.
            const auto isMarked = [](const View& page, CPoint place) {
                int darkest = 255;
                for (int i = 0; i < 9; ++i)
                    darkest = std::min<int>(darkest, page.Row(place.y / unitsPerPixel + i / 3 -
                                                              1)[4 * (place.x / unitsPerPixel + i % 3 - 1)]);
                return darkest < 200;
            };
            const View onContext = context.GetBitmap()->GetView(), onTarget = target.View();
            // A context marks the place of a missing picture only when it is drawn without a
            // frame. The target marks it in both cases.
            EXPECT_EQ(isMarked(onContext, box.CenterPoint()), !framed) << "contexts have no box for frames";
            EXPECT_TRUE(isMarked(onTarget, box.CenterPoint()));
            EXPECT_TRUE(isMarked(onContext, after.CenterPoint()) && isMarked(onTarget, after.CenterPoint()));
        }
}

TEST(BothRoads, PicturesPassTheDrawMode) {
    CRGBColour orange(RGB(230, 60, 20), u"Orange");
    orange.SetIsSpotColour(true);
    const CDrawModeSepCMYK magenta(CDrawModeSepCMYK::SepMagenta);
    const CDrawModeSepSpot spot(orange);
    const CDrawModeMono    greys;
    const CDrawModeInvert  negative;
    const auto             photo = MakePhoto(20, 20, 24);
    const auto             inks  = MakePtr<CCMYKBitmap>(20, 20, 32);
    const auto             grey  = MakePtr<CLtBitmap>(CSize(20, 20), 24);
    // One even colour in inks, while the grey below has equal red, green and blue. On even
    // pictures a wrong conversion is off in all pixels alike.
    Kernel::ClearImage(*inks, MakeKymc(26, 153, 102, 51));
    grey->Clear(0x666666);
    for (const auto format : bothFormats)
        for (const auto& [picture, mode] :
             std::initializer_list<std::pair<const CBitmap*, const CDrawMode*>>{{photo.get(), &magenta},
                                                                                {photo.get(), &spot},
                                                                                {photo.get(), &greys},
                                                                                {photo.get(), &negative},
                                                                                {inks.get(), &magenta},
                                                                                {grey.get(), &magenta},
                                                                                {inks.get(), &spot}}) {
            // The context's colour order follows the target's format, so both roads convert to the
            // same kind of page.
            CBitmapRC context(format == Cmyka ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
            context.Create(CSize(20, 20), CBitmapRC::Depth32);
            // The mode has to be in place before the picture is drawn, as it changes what goes
            // onto the page and not what is already there.
            context.PushDrawMode(mode);
            context.DrawBitmap(picture, CRect(0, 0, 20, 20));
            Target target({20, 20}, format, BitmapRenderBlendFormat::Opaque);
            target.SetDrawMode(mode);
            target.DrawBitmap(picture, CRect(0, 0, 20, 20), nullptr, nullptr, {});
            // Both results are copied into bitmaps of one layout first. That lets pages in inks be
            // compared by the same code as those in colours.
            const auto shown = MakePtr<CLtBitmap>(CSize(20, 20), 32),
                       drawn = MakePtr<CLtBitmap>(CSize(20, 20), 32);
            Kernel::CopyPixels(*shown, *context.GetBitmap());
            Kernel::CopyPixels(*drawn, *target.GetBitmap());
            EXPECT_LE(Distance(shown->GetView(), drawn->GetView()), 2)
                << mode->GetRuntimeClassName() << " in format " << format
                << (picture == inks ? ", inks" : "");
        }
}

TEST(BothRoads, ANegativeIsThatOfTheFinishedPictureInEachBlendMode) {
    const CDrawModeInvert   negative;
    // The brush is partly transparent, so the result depends on what lies beneath it and on the
    // order of blending and inverting. An opaque brush in the normal mode would hide a wrong
    // order.
    const CTransparencyFlat opacity(180);
    const CRect             whole(0, 0, 40, 40), inside(5, 5, 35, 35);
    const auto              photo = MakePhoto(40, 40, 24);
    for (const auto format : bothFormats)
        for (int mode = Fill::Normal; mode < Fill::Erase; ++mode) {
            CFillSolid fill(RGB(90, 160, 230));
            fill.SetBlendMode(Fill::BlendMode(mode));
            const CGDIBrush brush(&fill, &opacity);
            // A null pointer draws the positive, without any mode. The result is cloned because
            // the target ends with the call.
            const auto      drawOnTarget = [&](const CDrawMode* through) -> CPtr<CBitmap> {
                Target target(whole.Size(), format, BitmapRenderBlendFormat::Opaque);
                target.SetDrawMode(through);
                target.DrawBitmap(photo.get(), whole, nullptr, nullptr, {});
                target.Paint(inside, brush);
                return target.GetBitmap()->Clone();
            };
            // The same scene as for the target, with the brush held by a session. The positive is
            // again the one with a null mode.
            const auto drawOnContext = [&](const CDrawMode* through) -> CPtr<CBitmap> {
                CBitmapRC context(format == Cmyka ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
                context.Create(whole.Size(), CBitmapRC::Depth32);
                context.PushDrawMode(through);
                context.DrawBitmap(photo.get(), whole);
                const CBrushSession session(&context, &fill, &opacity);
                context.Rectangle(inside);
                return context.GetBitmap()->Clone();
            };
            const auto expectOpposite =
                [&](const CBitmap& positive, const CBitmap& inverted, const char* road) {
                int worst = 0;
                for (int y = 0; y < whole.bottom; ++y)
                    for (int x = 0; x < whole.right; ++x) {
                        const Pixel a = PixelOf(positive.GetView(), x, y),
                                    b = PixelOf(inverted.GetView(), x, y);
                        // A value and its negative have to add up to 255, so 200 calls for 55. On
                        // a page in inks the fourth byte is an ink and is checked too, otherwise
                        // it is left out.
                        for (int i = 0; i < (format == Cmyka ? 4 : 3); ++i)
                            worst = std::max(worst, std::abs(a[i] + b[i] - 255));
                    }
                // The modes from Hue to Color get a wider limit of 6 levels, the others 2.
                const bool roundsOften = mode >= Fill::Hue && mode <= Fill::Color;
                EXPECT_LE(worst, roundsOften ? 6 : 2) << road << ", mode " << mode << ", format " << format;
            };
            // The positive and the negative come from the same road each time. The two roads are
            // not compared with each other here.
            expectOpposite(*drawOnTarget(nullptr), *drawOnTarget(&negative), "target");
            expectOpposite(*drawOnContext(nullptr), *drawOnContext(&negative), "context");
        }
}

TEST(BothRoads, AMissingPictureLeavesItsBox) {
    const T2DLtRotate turn(2000);
    for (const auto format : bothFormats) {
        Target direct({side, side}, format);
        // The page turns about its own middle: that point moves to the origin, the turn happens
        // there, it moves back, and only then are units made into pixels.
        direct.SetViewTransform(T2DLtTranslate(-10000, -10000) + turn + T2DLtTranslate(10000, 10000) +
                                T2DLtScale(1. / unitsPerPixel));
        direct.DrawBitmap(nullptr, box, nullptr, nullptr, {});
        // The colour of the paper is read from a corner of the page that the turned box does not
        // reach. It stands for whatever the format uses as empty, so nothing here depends on
        // white.
        const Pixel        paper    = direct.At(0, 0);
        const T2DLtGeneral toPixels = direct.GetWorldToDeviceTransform();
        for (const CPoint corner :
             {box.TopLeft(), CPoint(box.right, box.top), box.BottomRight(), box.CenterPoint()}) {
            // The corner goes through the same transform as the drawing, so it is a place in
            // pixels and matches the turned box.
            const CPoint at     = toPixels.ApplyTo(corner);
            bool         marked = false;
            // The nine pixels around the place are searched, as rounding may put the line one
            // pixel beside it. The centre is among the places, so an outline alone would not be
            // enough.
            for (int i = 0; i < 9; ++i)
                marked |= direct.At(at.x + i % 3 - 1, at.y + i / 3 - 1) != paper;
            EXPECT_TRUE(marked) << at.x << ", " << at.y << " in format " << format;
        }
    }
}

} // namespace
