// Every kind through the real drawing roads, beside the small one of these tests

#include "src/rendertarget/BitmapRenderTarget.h"
#include "tests/lines/LineTools.h"
#include "tests/rendertree/Recording.h"
#include "tests/support/LineKinds.h"
#include "tests/support/PageMeasure.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/RenderContexts.h>

#include <numbers>
#include <random>

namespace test {
namespace {

constexpr int side = 200;

// One pixel is Canvas::unit units wide, so a canvas and a bitmap of the same side show the same
// part of the plane.
const T2DLtScale toPixels(1.0 / Canvas::unit);
const Points     path = {{40'000, 150'000}, {90'000, 40'000}, {130'000, 140'000}, {165'000, 90'000}};

// Gives a white page with smooth edges, so that ink can be measured as the distance of a channel
// from 255.
void Prepare(CBitmapRC& context) {
    context.Create(CSize(side, side), CBitmapRC::Depth32);
    context.SetViewTransform(toPixels);
    context.SetDeviceSmoothDraw(true);
    context.Clear(0xFFFFFF);
}

// draw(pen, points) gives a black line on white.
template <class Draw>
void ExpectEveryKindAsOnTheCanvas(Draw draw) {
    // The styles are shared by the variants, so each round sets join, cap and end anew. The
    // remainder and the quotient by 3 pair every one of three joins with every one of four caps,
    // and the ends go in steps of 3 from 0 to 33.
    for (const auto& style : MakeEveryKind())
        for (int variant = 0; variant < 12; ++variant) {
            SCOPED_TRACE(std::string(style->GetRuntimeClass()->m_lpszClassName) + ' ' +
                         std::to_string(variant));
            style->SetJoinStyle(CLineStyle::JoinStyle(variant % 3));
            style->SetLineCap(CLineStyle::LineCap(variant / 3));
            style->SetFinishLineEnd(LineEnd::Type(3 * variant));
            Canvas canvas(side, side);
            canvas.Draw(*style, path);

            const auto              pen = Kernel::MakePtr<CGDIPen>(CFillSolid::GetStockBlack(), style.get());
            // The picture is kept in a variable of its own for as long as its view is read.
            const auto              picture = draw(pen.get(), T2DArrayPoint(path.data(), int(path.size())));
            // The second byte of a pixel is read because it is green whether red or blue comes
            // first; the two roads need not agree on that order.
            const TovixPixels::View view    = picture->GetView();
            double                  differs = 0;
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x)
                    differs += std::abs(255 - view.Row(y)[4 * x + 1] - canvas.At(x, y)) / 255.0;
            // The sum of all differences, in whole pixels, is set against the area of the line
            // itself, so that thin and wide styles are judged alike.
            EXPECT_LT(differs, 0.03 * canvas.GetInkedArea());
        }
}

TEST(Roads, RenderContext) {
    ExpectEveryKindAsOnTheCanvas([](const CGDIPen* pen, const T2DArrayPoint& points) {
        CBitmapRC context;
        Prepare(context);
        context.PushPen(pen);
        context.PolyLine(points);
        context.PopPen();
        return context.GetBitmap();
    });
}

TEST(Roads, RenderTarget) {
    ExpectEveryKindAsOnTheCanvas([](const CGDIPen* pen, const T2DArrayPoint& points) {
        const auto target = Kernel::MakePtr<BitmapRenderTarget>();
        // The page is opaque and cleared to white, to give the same ground as the render context
        // does.
        target->Create(CSize(side, side), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target->SetViewTransform(toPixels);
        target->Clear(CRGBColour(0xFFFFFF));
        // The list of counts has one entry, as all points belong to a single polyline.
        target->DrawPolyPolyline(points, {int(points.size())}, pen);
        return target->Detach(nullptr);
    });
}

TEST(Roads, ALineFromAPointToItselfIsNothingAlsoIfItsCapsAreRound) {
    // If the caps were drawn, they would make a disc 40 pixels across in the middle of the page,
    // which could not be missed.
    CLineStyleSolid wide(40'000);
    wide.SetLineCap(CLineStyle::Round);
    const CGDIPen pen(CFillSolid::GetStockBlack(), &wide);
    T2DCurve      line;
    line.StartCurve({100'000, 100'000});
    line.AddLine(line.points[0]);

    CBitmapRC context, empty;
    Prepare(context);
    // The second context gets the same preparation and no line, so that any mark at all is a
    // difference.
    Prepare(empty);
    const CPenSession pens(&context, pen);
    context.Curve(line);
    EXPECT_EQ(Distance(context.GetBitmap()->GetView(), empty.GetBitmap()->GetView()), 0);
    Target target({side, side}), untouched({side, side});
    target.SetViewTransform(toPixels);
    target.DrawCurve(line, nullptr, &pen);
    EXPECT_EQ(Distance(target.View(), untouched.View()), 0);
}

// A curve is flattened for the edges of its line, not for its own size, also where it turns in one place.
TEST(Roads, AWideLineRoundASmallEllipseIsRound) {
    constexpr CPoint centre(100'000, 100'000);
    constexpr int    width = 50'000;
    const CGDIPen    pen(CFillSolid::GetStockBlack(), Kernel::MakePtr<CLineStyleSolid>(width).get());
    // In the first two cases the ellipse is narrower than half the line in at least one direction,
    // and in the third it is almost flat, so that the inner edges of the line run over each other.
    for (const T2DDblSize radii : {T2DDblSize(10'000, 10'000), {5'000, 50'000}, {60'000, 2'000}}) {
        T2DCurve ellipse;
        // Angles are in hundredths of a degree, so 36000 is the full turn.
        ellipse.AppendEllipse(radii, 0, 36000, centre, true);

        CBitmapRC context;
        Prepare(context);
        const CPenSession pens(&context, pen);
        context.Curve(ellipse);

        Target target({side, side});
        target.SetViewTransform(toPixels);
        target.DrawCurve(ellipse, nullptr, &pen);

        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                // The expected picture is computed without any line code: a pixel is inked if its
                // centre is within 25 pixels, half the width, of the nearest of some 1,250 points
                // on the ellipse. Round a circle of radius 10 that is a full disc of radius 35,
                // without a hole.
                double distance = side;
                for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.005)
                    distance =
                        std::min(distance, std::hypot(x + 0.5 - 100 - radii.cx / 1000 * std::cos(angle),
                                                      y + 0.5 - 100 - radii.cy / 1000 * std::sin(angle)));
                // Pixels close to the edge may be partly covered and are left out; the others must
                // be fully black or fully white.
                if (std::abs(distance - 25) > 0.95) {
                    for (const TovixPixels::View& view : {context.GetBitmap()->GetView(), target.View()})
                        ASSERT_EQ(view.Row(y)[4 * x + 1], distance < 25 ? 0 : 255)
                            << radii.cx << ' ' << x << ' ' << y;
                }
            }
    }
}

// With few chords to a curve, the last two would meet in a mitre.
TEST(Roads, ASlimEllipseHasRoundEndsAtEveryZoom) {
    constexpr CPoint centre(100'000, 100'000);
    constexpr int    radius = 80'000;
    for (const int width : {3'000, 7'000})
        for (const int height : {800, 2'400, 5'000})
            for (double zoom = 0.3; zoom <= 1; zoom += 0.05) {
                SCOPED_TRACE(testing::Message() << width << ' ' << height << ' ' << zoom);
                const CGDIPen pen(CFillSolid::GetStockBlack(), Kernel::MakePtr<CLineStyleSolid>(width).get());
                const T2DLtScale view(zoom / Canvas::unit);
                T2DCurve         ellipse;
                ellipse.AppendEllipse(T2DDblSize(radius, height / 2.), 0, 36000, centre, true);

                CBitmapRC context;
                Prepare(context);
                // This replaces the view set by Prepare, as the zoom is what decides how finely
                // the curve is divided.
                context.SetViewTransform(view);
                const CPenSession pens(&context, pen);
                context.Curve(ellipse);

                Target target({side, side});
                target.SetViewTransform(view);
                target.DrawCurve(ellipse, nullptr, &pen);

                // A round end goes half a width beyond the ellipse: at zoom 1 and width 3,000 that
                // is 100 + 80 + 1.5 = 181.5 pixels. A mitre would go further.
                const double end = zoom * (centre.x + radius + width / 2.) / Canvas::unit;
                for (const TovixPixels::View& picture : {context.GetBitmap()->GetView(), target.View()}) {
                    int inked = 0;
                    // Finds the right edge of the ink. Each row starts at the furthest column
                    // found so far, so the value can only grow.
                    for (int y = 0; y < side; ++y)
                        for (int x = inked; x < side; ++x)
                            if (picture.Row(y)[4 * x + 1] < 200)
                                inked = x + 1;
                    EXPECT_NEAR(inked, end, 1.25);
                }
            }
}

// The tip of a bold A is made of small curves.
TEST(Roads, TheMitredTipOfALetterIsTheSameAtEveryResolution) {
    T2DCurve letter;
    letter.StartCurve({30'481, 19'976});
    letter.AddCubic({30'356, 19'543}, {30'282, 19'303}, {30'259, 19'258});
    letter.AddCubic({30'236, 19'326}, {30'168, 19'577}, {30'054, 20'010});
    letter.AddLine({24'000, 40'000});
    letter.AddLine({36'500, 40'000});
    letter.AddClose();
    const CGDIPen    pen(CFillSolid::GetStockBlack(), Kernel::MakePtr<CLineStyleSolid>(6'000).get());
    // The window reaches down to y = 15,000 and the letter begins at 19,258. Half the width is
    // 3,000, so a round or cut tip would end below the window at about 16,258; what is seen here
    // is the mitre.
    constexpr CPoint corner(27'000, 9'000);
    constexpr int    shown = 6'000;
    for (const int dpi : {144, 288, 400, 600, 1200, 2400}) {
        SCOPED_TRACE(dpi);
        // The corner of the window goes to the origin and units become pixels, with 72,000 units
        // to the inch. At 144 dpi the picture is 12 pixels wide, at 2400 it is 200.
        const T2DLtGeneral view = T2DLtTranslate(-corner.x, -corner.y) + T2DLtScale(dpi / 72000.);
        const int          size = shown * dpi / 72000;

        CBitmapRC context;
        context.Create(CSize(size, size), CBitmapRC::Depth32);
        context.SetViewTransform(view);
        context.SetDeviceSmoothDraw(true);
        context.Clear(0xFFFFFF);
        const CPenSession pens(&context, pen);
        context.Curve(letter);

        Target target({size, size});
        target.SetViewTransform(view);
        target.DrawCurve(letter, nullptr, &pen);

        for (const TovixPixels::View& picture : {context.GetBitmap()->GetView(), target.View()}) {
            double ink = 0;
            for (int y = 0; y < size; ++y)
                for (int x = 0; x < size; ++x)
                    ink += (255 - picture.Row(y)[4 * x + 1]) / 255.;
            // The ink is taken as a share of the picture, so that one number holds for every
            // resolution.
            EXPECT_NEAR(ink / size / size, 0.145, 0.015);
        }
    }
}

// A host gives polygons with or without the first point at the end.
TEST(Roads, AClosedShapeIsOutlinedWhetherItsFirstPointIsRepeatedOrNot) {
    const auto onContext = [](const T2DPolyPolygon& shapes, const CGDIPen& pen) {
        CBitmapRC context;
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.SetViewTransform(toPixels);
        context.Clear(0xFFFFFF);
        const CPenSession pens(&context, pen);
        context.PolyPolygon(shapes.points, shapes.counts);
        return context.GetBitmap()->GetView();
    };
    const auto onTarget = [](const T2DPolyPolygon& shapes, const CGDIPen& pen) {
        Target target({side, side});
        target.SetViewTransform(toPixels);
        target.DrawPolyPolygon(shapes.points, shapes.counts, true, nullptr, &pen);
        return target.View();
    };
    // The third road records the drawing first and then replays the record on a target, so the
    // shape also has to survive being stored.
    const auto onTree = [](const T2DPolyPolygon& shapes, const CGDIPen& pen) {
        Target target({side, side});
        target.SetViewTransform(toPixels);
        ReplayInStripes(target,
                        *Record(
                            [&](IRenderTarget& page) {
            page.DrawPolyPolygon(shapes.points, shapes.counts, true, nullptr, &pen);
                            },
                            {side, side}, toPixels),
                        side);
        return target.View();
    };

    const CRect boxes[] = {{30'000, 30'000, 80'000, 110'000}, {110'000, 60'000, 170'000, 160'000}};
    // Two polygons show that each is closed on its own and not joined to the next.
    for (const size_t polygons : {1, 2}) {
        T2DPolyPolygon open, repeated;
        // The same boxes go into both, once with four points and once with the first repeated as a
        // fifth.
        for (const CRect& box : std::span(boxes).first(polygons)) {
            open += T2DArrayPoint(box, false);
            repeated += T2DArrayPoint(box, true);
        }
        auto styles = MakeEveryKind();
        styles.push_back(MakeInkStroke(7200));
        styles.push_back(MakeSwellingLine(7200));
        for (const auto& style : styles)
            for (const bool inner : {false, true}) {
                SCOPED_TRACE(std::string(style->GetRuntimeClass()->m_lpszClassName));
                // Both alignments are set explicitly, since the style is used again in the next
                // round.
                inner ? style->SetAlignInner() : style->SetAlignCentre();
                const CGDIPen pen(CFillSolid::GetStockBlack(), style.get());
                EXPECT_EQ(Distance(onContext(open, pen), onContext(repeated, pen)), 0);
                EXPECT_EQ(Distance(onTarget(open, pen), onTarget(repeated, pen)), 0);
                // The replayed open shape is compared with the directly drawn repeated one, which
                // covers the recording and the closing at once.
                EXPECT_EQ(Distance(onTree(open, pen), onTarget(repeated, pen)), 0);
            }
    }
}

TEST(Roads, ALineIsRoundWhereItsCurveTurnsBackInAPoint) {
    CLineStyleSolid line(24'000);
    line.SetJoinStyle(CLineStyle::Join_Direct);
    const CGDIPen pen(CFillSolid::GetStockBlack(), &line);
    for (const int beside : {0, 100, -100, 2000, -2000}) { // and nearly so
        T2DCurve curve;                                    // to a tip at 50, 65
        curve.StartCurve({20'000, 20'000});
        // Halfway the curve is at x = (20 + 3 * 80 + 3 * 20 + 80) / 8 = 50 and y = 65, and with
        // nothing beside it stands still there and turns back. The shift is added to one control
        // point and taken from the other, so the tip stays in place.
        curve.AddCubic({80'000 + beside, 80'000}, {20'000 - beside, 80'000}, {80'000, 20'000});
        CBitmapRC context;
        Prepare(context);
        const CPenSession pens(&context, pen);
        context.Curve(curve);
        Target target({side, side});
        target.SetViewTransform(toPixels);
        target.DrawCurve(curve, nullptr, &pen);
        for (const TovixPixels::View& page : {context.GetBitmap()->GetView(), target.View()}) {
            // Half the width is 12 pixels, so a round end reaches from 65 down to 77: row 75 is
            // inked and row 78 is not.
            EXPECT_LT(page.Row(75)[4 * 50], 10) << beside;
            EXPECT_GT(page.Row(78)[4 * 50], 245) << beside;
            // This pixel is 7.5 to the left and 10.5 below the tip, 12.9 away. A round end leaves
            // it white, a square one would cover it.
            EXPECT_GT(page.Row(75)[4 * 42], 245) << beside;
        }
    }
}

TEST(Roads, ALineInsideARaggedShapeStaysThere) {
    T2DArrayPoint    shape;
    // The generator keeps its default seed, so the ragged edge is the same in every run.
    std::minstd_rand noise;
    for (int i = 0; i < 3000; ++i) {
        // The rim wavers between 70 and 74 pixels from the centre, and y is divided by 3 to
        // flatten the shape.
        const double angle = i * std::numbers::pi / 1500, radius = 70'000 + noise() % 4000;
        shape.push_back(
            CPoint(ToInt(100'000 + radius * std::cos(angle)), ToInt(100'000 + radius * std::sin(angle) / 3)));
    }
    CLineStyleSolid line(30'000);
    line.SetAlignInner();
    CBitmapRC context;
    Prepare(context);
    const CPenSession pen(&context, CFillSolid::GetStockBlack(), &line);
    context.Polygon(shape);
    const TovixPixels::View drawn = context.GetBitmap()->GetView();
    // Multiplying y by 3 turns the shape back into a circle. Beyond 78 there is no part of it,
    // even with a margin for smooth edges, so any ink there has left the shape.
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x)
            if (std::hypot(x + 0.5 - 100, 3 * (y + 0.5 - 100)) > 78) {
                ASSERT_EQ(drawn.Row(y)[4 * x], 255) << x << ' ' << y;
            }
}

// On the inner side a line wide enough fills the shape, on the outer one it leaves the shape free.
TEST(Roads, ALineOnOneSideOfAShapeStaysThere) {
    const CGDIBrush black(COLORREF(0));
    // The same function draws the fill alone, or the line alone, depending on which of pen and
    // brush is the null one.
    const auto      onContext = [&](const T2DArrayPoint& shape, const CGDIPen& pen, const CGDIBrush& brush) {
        CBitmapRC context;
        Prepare(context);
        const CPenSession   pens(&context, pen);
        const CBrushSession brushes(&context, brush);
        context.Polygon(shape);
        return context.GetBitmap()->GetView();
    };
    const auto onTarget = [&](const T2DArrayPoint& shape, const CGDIPen& pen, const CGDIBrush& brush) {
        Target target({side, side});
        target.SetViewTransform(toPixels);
        target.DrawPolygon(shape, &brush, &pen);
        return target.View();
    };
    // The upper edge is a saw of 5,001 points whose teeth are 4 pixels high.
    Points coast = {{160'000, 70'000}, {40'000, 70'000}};
    for (int i = 0; i <= 5000; ++i)
        coast.push_back({40'000 + 24 * i, 60'000 + 8 * std::abs(i % 1000 - 500)});
    // Traced in steps of pixels: too many to cut the line at them
    const CSize steps[] = {{50, 0}, {0, 50}, {-50, 0}, {0, -50}};
    Points      traced{{100'000, 40'000}};
    // One step fewer than 9,600, as closing the polygon makes the last.
    for (int i = 0; i < 9'599; ++i)
        traced.push_back(traced.back() + steps[(i / 2400 + i % 2) % 4]);
    // After the two long shapes come a bar thinner than the outer line, a triangle with sharp
    // corners and a shape with a deep notch.
    const Points shapes[] = {coast,
                             traced,
                             {{60'000, 90'000}, {140'000, 90'000}, {140'000, 100'000}, {60'000, 100'000}},
                             {{30'000, 150'000}, {160'000, 120'000}, {170'000, 150'000}},
                             {{40'000, 60'000},
                              {90'000, 60'000},
                              {100'000, 130'000},
                              {110'000, 60'000},
                              {160'000, 60'000},
                              {160'000, 150'000},
                              {40'000, 150'000}}};
    for (const Points& corners : shapes)
        for (const auto join : {CLineStyle::Join_Direct, CLineStyle::Join_Rounded, CLineStyle::Join_Beveled})
            for (const bool reversed : {false, true}) {
                T2DArrayPoint shape(corners.data(), int(corners.size()));
                if (reversed)
                    std::ranges::reverse(shape);
                const auto line = [&](double width, bool within) {
                    CLineStyleSolid style(width);
                    style.SetJoinStyle(join);
                    // Inner and outer go by the direction of the points. With the order reversed
                    // the outer side is the one within the shape, so the two settings change
                    // places.
                    within != reversed ? style.SetAlignInner() : style.SetAlignOuter();
                    return CGDIPen(CFillSolid::GetStockBlack(), &style);
                };
                // The inner line is as wide as the page and has to fill any of the shapes; the
                // outer one is 25 pixels wide.
                const CGDIPen inside = line(200'000, true), outside = line(25'000, false);
                const auto    check = [&](const auto& draw) {
                    const TovixPixels::View filled = draw(shape, *CGDIPen::GetNull(), black);
                    // A line that fills the shape from its rim must look like the plain fill, with
                    // no gap in the middle and nothing outside.
                    EXPECT_LE(Distance(draw(shape, inside, *CGDIBrush::GetNull()), filled),
                              shape.size() > 1000 ? 8 : 2); // long ones lose points that hardly matter
                    const TovixPixels::View beside = draw(shape, outside, *CGDIBrush::GetNull());
                    int                     spilt = 0, drawn = 0;
                    for (int y = 0; y < side; ++y)
                        for (int x = 0; x < side; ++x) {
                            // Even faint ink counts. It is spilt if the fill covers that pixel
                            // completely; pixels the rim merely crosses belong to neither side and
                            // are counted as drawn.
                            const bool ink = beside.Row(y)[4 * x] < 250;
                            (filled.Row(y)[4 * x] == 0 ? spilt : drawn) += ink;
                        }
                    EXPECT_EQ(spilt, 0);
                    // This makes sure that a line was drawn at all, since a blank page would spill
                    // nothing. Along the bar alone it should be about 180 * 25 = 4,500 pixels.
                    EXPECT_GT(drawn, 2000);
                };
                SCOPED_TRACE(FormatA("%d corners, join %d, reversed %d", int(shape.size()), join, reversed));
                check(onContext);
                check(onTarget);
            }
}

// Also where the shape has a hole, whichever way its rims run
TEST(Roads, ALineOnOneSideOfARingStaysThere) {
    const CRect     rims[] = {{30'000, 30'000, 170'000, 170'000}, {60'000, 70'000, 130'000, 140'000}};
    const CGDIBrush black(COLORREF(0));
    // The two bits say which rim is reversed, bit 0 for the outer and bit 1 for the hole, so the
    // four rounds cover all combinations.
    for (int reversed = 0; reversed < 4; ++reversed) {
        T2DPolyPolygon ring;
        for (const CRect& rim : rims) {
            // The first point is repeated at the end, so reversing the array leaves the rim
            // closed.
            T2DArrayPoint corners(rim, true);
            if (reversed >> (&rim - rims) & 1)
                std::ranges::reverse(corners);
            ring += corners;
        }
        for (const bool within : {true, false}) {
            SCOPED_TRACE(FormatA("reversed %d, within %d", reversed, within));
            CLineStyleSolid style(200'000);
            // Only the direction of the outer rim decides which setting means within; that of the
            // hole makes no difference to the result.
            within == (reversed % 2 == 0) ? style.SetAlignInner() : style.SetAlignOuter();
            const CGDIPen pen(CFillSolid::GetStockBlack(), &style);
            const auto    draw = [&](const CGDIPen& line, const CGDIBrush& fill, bool onTarget) {
                if (onTarget) {
                    Target target({side, side});
                    target.SetViewTransform(toPixels);
                    target.DrawPolyPolygon(ring.points, ring.counts, true, &fill, &line);
                    return target.View();
                }
                CBitmapRC context;
                Prepare(context);
                const CPenSession   pens(&context, line);
                const CBrushSession brushes(&context, fill);
                context.PolyPolygon(ring);
                return context.GetBitmap()->GetView();
            };
            for (const bool onTarget : {false, true}) {
                const TovixPixels::View filled = draw(*CGDIPen::GetNull(), black, onTarget),
                                        line   = draw(pen, *CGDIBrush::GetNull(), onTarget);
                int wrong                      = 0;
                // The rims lie on whole pixels, so each pixel is either in the ring or not.
                // Within, the line must black exactly the 140 * 140 - 70 * 70 = 14,700 pixels of
                // the ring; outside, the other 25,300, with those of the hole.
                for (int y = 0; y < side; ++y)
                    for (int x = 0; x < side; ++x)
                        wrong += (line.Row(y)[4 * x] == 0) != ((filled.Row(y)[4 * x] == 0) == within);
                EXPECT_EQ(wrong, 0);
            }
        }
    }
}

// As wide as it should be, whichever way it runs and however small the line
TEST(Roads, LinesAreWholeWhereAUnitIsAPixel) {
    const CPoint from(20, 30);
    // Adding up partial coverage gives the area even where a line is thinner than a pixel or lies
    // between two.
    const auto   expectInk = [](const TovixPixels::View& view, double wanted) {
        double ink = 0;
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x)
                ink += 1 - view.Row(y)[4 * x] / 255.;
        EXPECT_NEAR(ink, wanted, 0.05 * wanted);
    };
    for (const double width : {0.5, 1., 2., 2.5, 3., 3.5})
        for (const CPoint to : {CPoint(150, 30), CPoint(150, 70), CPoint(120, 130), CPoint(30, 170)}) {
            SCOPED_TRACE(FormatA("width %g to %d, %d", width, to.x, to.y));
            // For the level line of width 3 that is 130 * 3 = 390, and the ink may be off by 5
            // percent, here 19.5.
            const double  area = width * std::hypot(to.x - from.x, to.y - from.y);
            const CGDIPen pen(RGB(0, 0, 0), width);
            CBitmapRC     context;
            // No view is set here, so that coordinates and widths are pixels as they stand.
            context.Create(CSize(side, side), CBitmapRC::Depth32);
            context.Clear(0xFFFFFFFF);
            const CPenSession pens(&context, pen);
            context.LineTo(from, to);
            expectInk(context.GetBitmap()->GetView(), area);

            Target target({side, side});
            target.DrawLine(from, to, &pen);
            expectInk(target.View(), area);
        }

    for (const double width : {1., 1.5, 2., 2.5, 3., 3.5, 5., 5.5, 6.}) { // round corners too
        SCOPED_TRACE(FormatA("frame of %g", width));
        const CRect   box(30, 40, 130, 140);
        // With full corners this is exact, as (100 + w) squared less (100 - w) squared is 400 w.
        // Rounding them takes away about 8 pixels at width 6, well within the tolerance.
        const double  area = 4 * 100 * width;
        const CGDIPen pen(RGB(0, 0, 0), width);
        CBitmapRC     context;
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.Clear(0xFFFFFFFF);
        const CPenSession pens(&context, pen);
        context.Rectangle(box);
        expectInk(context.GetBitmap()->GetView(), area);

        Target target({side, side});
        target.DrawRectangle(box, nullptr, &pen);
        expectInk(target.View(), area);
    }
}

// On a page in pixels that is enlarged
TEST(Roads, LinesLieOnTheirShapesAndDotsApartAsTheyShould) {
    constexpr int   zoom = 10;
    // The box is centred on (10, 9), which is pixel (100, 90): the middle of the page across, and
    // the middle of its upper 180 rows.
    constexpr CRect box(5, 4, 15, 14);
    // Dots have no length and stand 200 percent of the width apart, that is 4 units or 40 pixels
    // on the enlarged page.
    const auto      dots = Kernel::MakePtr<CLineStyleDashed>(2, 0, 200);
    dots->SetLineCap(CLineStyle::Round);
    const CGDIPen dotted(CFillSolid::GetStockBlack(), dots.get());
    const auto    check = [&](const TovixPixels::View& view) {
        const auto ink = [&](int x, int y) { return 255 - view.Row(y)[4 * x]; };
        // The loop stops at row 89 because the mirrored rows run from 179 up to 90. The dotted
        // line lies around row 190 with 10 pixels to each side and stays out of the comparison.
        for (int y = 0; y < 9 * zoom; ++y)
            for (int x = 0; x < side; ++x) { // each half is the other's mirror image
                ASSERT_NEAR(ink(x, y), ink(side - 1 - x, y), 2) << x << ", " << y;
                ASSERT_NEAR(ink(x, y), ink(x, 18 * zoom - 1 - y), 2) << x << ", " << y;
            }
        // The row through the middle of the dots must repeat itself after one step of 4 units. If
        // the smallest dash length were added to it, the pattern would drift.
        for (int x = zoom; x < 14 * zoom; ++x)
            ASSERT_NEAR(ink(x, 19 * zoom), ink(x + 4 * zoom, 19 * zoom), 40) << x;
    };
    for (const double width : {1., 3., 5.}) {
        SCOPED_TRACE(width);
        const CGDIPen pen(RGB(0, 0, 0), width);
        CBitmapRC     context;
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.Clear(0xFFFFFFFF);
        context.SetViewTransform(T2DLtScale(zoom));
        {
            // The block ends the session of the solid pen before the dotted one is selected.
            const CPenSession pens(&context, pen);
            width == 3 ? context.Ellipse(box) : context.Rectangle(box);
        }
        const CPenSession pens(&context, dotted);
        context.LineTo(CPoint(1, 19), CPoint(19, 19));
        check(context.GetBitmap()->GetView());

        Target target({side, side});
        target.SetViewTransform(T2DLtScale(zoom));
        width == 3 ? target.DrawEllipse(box, nullptr, &pen, 0, 36000)
                   : target.DrawRectangle(box, nullptr, &pen);
        target.DrawLine(CPoint(1, 19), CPoint(19, 19), &dotted);
        check(target.View());
    }
}

// Whatever it is made of, and however its parts overlap
TEST(Roads, ATranslucentLineIsEven) {
    CFillSolid ink(RGB(0, 0, 0));
    // On white, half-covering black gives 255 - 128 = 127. Where two parts of a line were painted
    // one over the other, it would be about 63.
    ink.SetAlpha(128);
    const auto darkest = [](const TovixPixels::View& view) {
        int least = 255;
        for (int y = 0; y < view.height; ++y)
            for (int x = 0; x < view.width; ++x)
                least = std::min<int>(least, view.Row(y)[4 * x + 1]);
        return least;
    };
    T2DArrayPoint oval;
    oval.AppendEllipse(CRect(30'000, 50'000, 170'000, 150'000), -1);
    oval.AddClose();

    auto styles = MakeEveryKind();
    // This has to come before the last style is replaced below, as it counts from the front.
    styles.erase(styles.begin() + 4); // the objects of chains are drawn one by one
    auto cad = Kernel::MakePtr<CLineStyleCAD>();
    cad->AddDash(1);
    cad->AddSpace(0.5);
    cad->AddDot();
    cad->AddSpace(0.5);
    styles.back() = cad;
    // The gaps are 1,440 units, and a cap that reaches half a width, 3,600, beyond its dash covers
    // them and overlaps the next dash.
    styles.push_back(Kernel::MakePtr<CLineStyleDashed>(7200, 60, 20));
    for (const auto& style : styles)
        for (int end = 0; end < LineEnd::typeCount; ++end) {
            SCOPED_TRACE(std::string(style->GetRuntimeClass()->m_lpszClassName) + ' ' + std::to_string(end));
            style->SetWidth(7200);
            // Cap, end and the side on which the end lies all follow from one counter, so
            // neighbouring rounds differ in each of them.
            style->SetLineCap(CLineStyle::LineCap((end + 2) % 4));
            style->SetFinishLineEnd(LineEnd::Type(end));
            style->SetIsInternalEnds(end % 2);
            const CGDIPen        pen(&ink, style.get());
            // The first round has no line end and takes the closed oval instead; the others draw
            // the open path. The choice gives a temporary, which the reference keeps alive.
            const T2DArrayPoint& line = end ? T2DArrayPoint(path.data(), int(path.size())) : oval;

            CBitmapRC context;
            context.Create(CSize(side, side), CBitmapRC::Depth32);
            context.SetViewTransform(toPixels);
            context.Clear(0xFFFFFF);
            const CPenSession pens(&context, pen);
            end ? context.PolyLine(line) : context.Polygon(line);
            // The minimum shows both faults: a darker pixel means an overlap, and a page that
            // stayed white would give 255.
            EXPECT_NEAR(darkest(context.GetBitmap()->GetView()), 127, 1);

            Target target({side, side});
            target.SetViewTransform(toPixels);
            target.DrawPolyPolygonLine(line, {int(line.size())}, !end, &pen);
            EXPECT_NEAR(darkest(target.View()), 127, 1);
        }
}

TEST(Roads, ADashedLineLeavesNothingBehind) {
    // Draws a set of small marks, after a dashed line if one is given. The dashed line is out of
    // sight, so the marks must come out the same with and without it.
    const auto draw = [](CLineStyleDashed* dashes) {
        CBitmapRC context;
        context.Create(CSize(side, side), CBitmapRC::Depth32);
        context.SetViewTransform(toPixels);
        context.Clear(0xFFFFFF);
        if (dashes) {
            const CPenSession pen(&context, CFillSolid::GetStockBlack(), dashes);
            // At 30,000 wide the line covers 235,000 to 265,000, while the page ends at 200,000.
            // Its session ends with the block, before the pen for the marks is selected.
            context.LineTo(10'000, 250'000, 190'000, 250'000); // below the page
        }
        const CPenSession pen(&context, RGB(0, 0, 0), 2000.);
        for (int x = 10'000; x < 190'000; x += 10'000)
            context.LineTo(x, 50'000, x, 52'000);
        context.Rectangle(CRect(10'000, 80'000, 13'000, 83'000));
        return context.GetBitmap();
    };
    CLineStyleDashed dashes(30'000, 300, 200);
    // No pixel may differ, so whatever the dashed line changed in the context must be undone by
    // the time the marks are drawn.
    EXPECT_EQ(WrongPixels(*draw(&dashes), *draw(nullptr), 0), 0);

    // Without lengths it is a solid line, with all its corners.
    const auto outline = [](const CLineStyle& style) {
        Canvas canvas(side, side);
        canvas.Draw(style, {{30'000, 30'000}, {150'000, 30'000}, {150'000, 150'000}}, true);
        return canvas.GetInkedArea();
    };
    // The path is closed, so the corner at its start has to be joined like the other two for the
    // areas to agree within one pixel.
    EXPECT_NEAR(outline(CLineStyleDashed(12'000, 0, 0)), outline(CLineStyleSolid(12'000)), 1);
}

} // namespace
} // namespace test
