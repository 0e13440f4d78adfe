// Pressure lines and dabs beside cairo, and strokes beside what they are made of
#include "tests/strokes/Strokes.h"

#include "tests/support/Pixels.h"

#include <TovixGDI/Colours.h>

#include <cairo.h>
#include <gmock/gmock.h>

namespace strokes {
namespace {

// Runs draw over white with black as the source and returns a page of the paper's size.
// Coordinates stay in the paper's pixels whatever doublings is, since the context is scaled to
// match. With 2 doublings the drawing is 4 times as large each way, so every pixel of the result
// comes from a box of 4 by 4.
template <class Drawing>
TovixPixels::View DrawWithCairo(Drawing draw, int doublings = 0) { // of the resolution, for truer covers
    const TovixPixels::View view =
        test::Blank(TovixPixels::Layout::Bgr32, paper.cx << doublings, paper.cy << doublings);
    // Cairo writes straight into the view's memory, so the rows must be as far apart as the pitch
    // says, and the memory must outlast the surface. RGB24 takes four bytes a pixel, which fits
    // the 32-bit layout.
    cairo_surface_t* surface = cairo_image_surface_create_for_data(view.bits, CAIRO_FORMAT_RGB24, view.width,
                                                                   view.height, int(view.pitch));
    cairo_t*         cairo   = cairo_create(surface);
    cairo_set_source_rgb(cairo, 1, 1, 1);
    cairo_paint(cairo);
    cairo_set_source_rgb(cairo, 0, 0, 0);
    // A callback that calls cairo_set_matrix throws this scale away. The spray test does so, which
    // works because it draws without doublings, where the scale is 1.
    cairo_scale(cairo, 1 << doublings, 1 << doublings);
    draw(cairo);
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);

    TovixPixels::View opaque = view, page = test::Blank(view.layout, paper.cx, paper.cy);
    // Cairo leaves the fourth byte of an RGB24 pixel undefined, so it must not be taken for an
    // opacity when the boxes are reduced.
    opaque.alphaCounts = false;
    ReduceByBoxes(page, opaque, {}, {doublings, doublings});
    return page;
}

// Copies a texture into a new surface that the caller must destroy. Eight-bit textures become pure
// coverage without a colour; others are read as four bytes a pixel with the opacity last.
cairo_surface_t* ToSurface(const TovixPixels::View& texture) {
    const bool       ink     = Describe(texture.layout).bitsPerPixel == 8;
    cairo_surface_t* surface = cairo_image_surface_create(ink ? CAIRO_FORMAT_A8 : CAIRO_FORMAT_ARGB32,
                                                          texture.width, texture.height);
    for (int y = 0; y < texture.height; ++y) {
        BYTE* const row = cairo_image_surface_get_data(surface) + y * cairo_image_surface_get_stride(surface);
        // ARGB32 wants colours already multiplied by the opacity. For byte i, i | 3 is the index
        // of the opacity in the same pixel, so 4, 5 and 6 all look at byte 7. Adding 127 makes the
        // division round: a colour of 200 at opacity 128 gives 25727 / 255, which is 100. Ink and
        // opacity bytes are copied unchanged.
        for (int i = 0; i < texture.width * (ink ? 1 : 4); ++i)
            row[i] = ink || i % 4 == 3 ? texture.Row(y)[i]
                                       : BYTE((texture.Row(y)[i] * texture.Row(y)[i | 3] + 127) / 255);
    }
    cairo_surface_mark_dirty(surface);
    return surface;
}

// The ratio of two such sums compares covered areas, so it stays near 1 when an edge is merely
// smoothed differently, which Compare would notice. The page divided by must have some ink on it.
double SumOfInk(const TovixPixels::View& view) {
    double sum = 0;
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x)
            sum += InkAt(view, x, y);
    return sum;
}

} // namespace

TEST(PressureLine, IsItsOutlineAsCairoFillsIt) {
    // An arc of a ring whose width swells from 10 to 30 pixels and ends at 16
    constexpr int            steps = 90;
    // One loop of 182 points: 0 to 90 run along the outer edge, 91 to 181 come back along the
    // inner one. Step i fills i and 181 - i, so the last step sets the neighbours 90 and 91.
    std::vector<T2DDblPoint> centre, outline(2 * steps + 2);
    for (int i = 0; i <= steps; ++i) {
        const double t = double(i) / steps, angle = 0.3 + 4.5 * t;
        const double halfWidth = t < 0.5 ? Between(5, 15, 2 * t) : Between(15, 8, 2 * t - 1);
        const auto   at        = [&](double radius) {
            return T2DDblPoint(120 + radius * std::cos(angle), 90 + radius * std::sin(angle));
        };
        centre.push_back(at(65));
        outline[i]                 = at(65 + halfWidth);
        outline[2 * steps + 1 - i] = at(65 - halfWidth);
    }
    const auto line = MakePtr<CLineStyleSolid>(30 * unit);
    // The profile scales the full width of 30: a third makes 10 and 8/15 makes 16, twice the
    // half-widths 5 and 8 used for the outline.
    line->AssignPressureProfile(MakeProfile({{0, 1 / 3.0}, {0.5, 1}, {1, 8 / 15.0}}));

    // The caps stand square on the first and the last chord.
    for (const auto& [end, next, halfWidth] : {std::tuple(0, 1, 5.0), std::tuple(steps, steps - 1, -8.0)}) {
        // At the last point the neighbour lies before it, so this vector runs backwards there, and
        // the half-width of -8 turns the sides round again. With a plain 8 the outer and inner
        // points would be swapped and the outline would cross itself. The loop above had put both
        // ends on a radius, which is not quite square to the chord.
        T2DVector along(centre[end], centre[next]);
        along.Normalize();
        outline[end] = {centre[end].x + along.y * halfWidth, centre[end].y - along.x * halfWidth};
        outline[2 * steps + 1 - end] = {centre[end].x - along.y * halfWidth,
                                        centre[end].y + along.x * halfWidth};
    }
    const TovixPixels::View ours = Draw({.path = MakePath(centre), .line = line}), theirs = DrawWithCairo(
                                                                                       [&](cairo_t*cairo) {
        for (const T2DDblPoint& point : outline)
            cairo_line_to(cairo, point.x, point.y);
        cairo_fill(cairo);
                                                                                       },
                                                                                       2);
    const Difference difference = Compare(ours, theirs);
    EXPECT_NEAR(SumOfInk(ours) / SumOfInk(theirs), 1, 0.005);
    EXPECT_LT(difference.mean, 0.5);
    EXPECT_LE(difference.most, 16);
}

TEST(PressureLine, UnderFullPressureCoversWhatTheSolidLineCovers) {
    T2DArrayPoint closed = MakePath({{50.2, 40.3}, {190.6, 60.1}, {120.3, 90.8}, {150.4, 140.2}});
    closed.AddClose();
    for (const T2DArrayPoint& path : {MakeZigzag(), closed})
        for (const auto join : {CLineStyle::Join_Direct, CLineStyle::Join_Rounded, CLineStyle::Join_Beveled})
            for (const auto cap :
                 {CLineStyle::Flat, CLineStyle::Extended, CLineStyle::Round, CLineStyle::Projecting}) {
                const auto line = MakePtr<CLineStyleSolid>(16 * unit);
                line->SetJoinStyle(join, 2.1);
                line->SetLineCap(cap);
                // Has to be drawn before the profile is assigned, for that stays with the line.
                // This is also why each combination makes a line of its own.
                const TovixPixels::View solid = Draw({.path = path, .line = line});
                line->AssignPressureProfile(MakeProfile({{0, 1}, {0.37, 1}, {1, 1}}));
                const Difference difference = Compare(Draw({.path = path, .line = line}), solid);
                EXPECT_LT(difference.mean, 1.5) << join << ' ' << cap;
                EXPECT_LT(difference.most, 110) << join << ' ' << cap; // in the tip of a corner
            }
}

TEST(PressureLine, FollowsItsRangeAndScales) {
    const auto line    = MakePtr<CLineStyleSolid>(40 * unit);
    auto       profile = MakeProfile({{0, 0}, {1, 1}}, 2);
    profile->SetScaleWidth(0.5);
    line->AssignPressureProfile(std::move(profile));
    const TovixPixels::View page = Draw({.path = MakePath({{20, 90}, {220, 90}}), .line = line});

    CLineStyleSolidPressureHelper helper;
    const T2DArrayPoint           path = MakePath({{0, 0}, {200, 0}});
    helper.Generate(*line, nullptr, path.data(), 2, false, 0);
    ASSERT_EQ(helper.GetOuterPolygons().size(), 1u);
    const Texture::CPolygon& block = helper.GetOuterPolygons()[0];
    // Vertices 1 and 2 are the outer side at the start and at the end. Half of 40 is 20; the width
    // scale of 0.5 takes half of that away at pressure 0, which leaves 10, and nothing at pressure
    // 1.
    EXPECT_EQ(block.v[1].y, -10 * unit) << "half its width without pressure";
    EXPECT_EQ(block.v[2].y, -20 * unit);
    EXPECT_EQ(block.v[0].opacity, 0) << "not -1";
    EXPECT_NEAR(InkAt(page, 120, 90), 128, 2);
}

TEST(Spray, DabsAreWhatCairoPaints) {
    for (const CPtr<CLtBitmap>& texture : {MakeInk({40, 32}), MakeColours({40, 32})}) {
        const auto spray = MakeSpray(texture);
        spray->SetJitterSize(0.3);
        if (texture->GetBitsPerPixel() == 32) // cairo would round colours twice
            spray->SetJitterOpacity(0);
        const auto          stroke = MakeStroke(spray, 36);
        const T2DArrayPoint path   = MakeZigzag();

        // The visitor gets the stroke's own seed, so the random jitter is the same as when Draw
        // paints the stroke. With another seed the dabs would lie elsewhere and the pages could
        // not match.
        CStrokeVisitor_Sprayed visitor(nullptr, stroke->GetStroke(), stroke->GetSeed());
        CStrokeHelperSprayed(*stroke, T2DLtScale(1.0 / unit), path.data(), int(path.size()), false, 1,
                             nullptr)
            .Generate(visitor, nullptr);
        ASSERT_GT(visitor.GetPolygons().size(), 10u);

        const TovixPixels::View theirs = DrawWithCairo([&](cairo_t* cairo) {
            for (const auto& [dab, bitmap] : visitor.GetPolygons()) {
                const auto &     topLeft = dab.v[3], &topRight = dab.v[2], &bottomLeft = dab.v[0];
                const double     width = bitmap->Width(), height = bitmap->Height();
                // Maps the bitmap's pixels to the page. The first pair is the step along the top
                // edge for one pixel of width, the second the step down the left edge for one of
                // height, and the last is where (0, 0) lands. A top edge of 36 over 40 pixels
                // gives steps of 0.9. Turned dabs need no case of their own.
                cairo_matrix_t   matrix{(topRight.x - topLeft.x) / width,
                                      (topRight.y - topLeft.y) / width,
                                      (bottomLeft.x - topLeft.x) / height,
                                      (bottomLeft.y - topLeft.y) / height,
                                      topLeft.x,
                                      topLeft.y};
                cairo_surface_t* surface = ToSurface(*bitmap);
                cairo_pattern_t* pattern = cairo_pattern_create_for_surface(surface);
                cairo_pattern_set_filter(pattern, CAIRO_FILTER_BILINEAR);
                // Replaces the matrix of the dab before instead of adding to it. It must come
                // before the source or the mask is set, because cairo fixes the place of a pattern
                // by the matrix in force at that moment.
                cairo_set_matrix(cairo, &matrix);
                if (bitmap->GetBitsPerPixel() == 8) {
                    cairo_set_source_rgba(cairo, 0, 0, 0, topLeft.opacity);
                    cairo_mask(cairo, pattern);
                } else {
                    cairo_set_source(cairo, pattern);
                    cairo_paint_with_alpha(cairo, topLeft.opacity);
                }
                cairo_pattern_destroy(pattern);
                cairo_surface_destroy(surface);
            }
        });
        const Difference        difference =
            Compare(Draw({.path = path, .line = stroke, .penFill = CFill::GetNull()}), theirs);
        EXPECT_LT(difference.mean, 0.5) << texture->GetBitsPerPixel();
        EXPECT_LE(difference.most, 16);
    }
}

// A stroke 48 wide along y = 90 covers 66 to 114, and from 24 to 216 it is 192 long. Cairo fills
// the same band by enlarging 128 by 32 pixels 1.5 times from the corner (24, 66). All the strokes
// below have to fill just this band.
TEST(TexturedStroke, AStraightOneIsItsTextureUpright) {
    for (const CPtr<CLtBitmap>& texture : {MakeInk(), MakeColours()}) {
        const TovixPixels::View theirs = DrawWithCairo([&](cairo_t* cairo) {
            cairo_surface_t* surface = ToSurface(*texture);
            cairo_translate(cairo, 24, 66);
            cairo_scale(cairo, 1.5, 1.5);
            if (texture->GetBitsPerPixel() == 8) {
                cairo_mask_surface(cairo, surface, 0, 0);
            } else {
                cairo_set_source_surface(cairo, surface, 0, 0);
                cairo_paint(cairo);
            }
            cairo_surface_destroy(surface);
        });
        const auto whole = MakeStroke(MakeBrush(texture), 48), capped = MakeStroke(MakeBrush(texture), 48);
        // Round caps reach half the width beyond the ends, from 48 back to 24 and from 192 on to
        // 216. The texture has to spread over the caps too for the pages to agree.
        capped->SetLineCap(CLineStyle::Round);
        // The first path has a point within a straight line, where no joint may show. The last
        // runs along the band's lower edge with a width of 96, of which only the 48 above the path
        // may be painted.
        for (const auto& [path, line] :
             {std::pair(MakePath({{24, 90}, {100, 90}, {216, 90}}), whole),
              std::pair(MakePath({{48, 90}, {192, 90}}), capped),
              std::pair(MakePath({{24, 114}, {216, 114}}), MakeStroke(MakeBrush(texture), 96, false, true))})
            EXPECT_LE(Compare(Draw({.path = path, .line = line, .penFill = CFill::GetNull()}), theirs).most,
                      4);
    }
}

// Stripes along a brush lie at their distances from the path, also where a leg is a curve and its pieces are
// too short for a common inner corner.
TEST(TexturedStroke, DoesNotCrossItselfAtACorner) {
    const auto stripes = MakePtr<CLtBitmap>(64, 64, 8, Kernel::ColourOrder::Grey);
    // Makes stripes of eight rows, counted from the middle outwards: empty, ink, empty, ink. Row
    // 31 gives 0.5 / 8, so 0 and no ink; row 40 gives 8.5 / 8, so 1 and thus 255.
    for (int y = 0; y < 64; ++y)
        std::fill_n(stripes->GetView().Row(y), 64, int(std::abs(y - 31.5) / 8) % 2 ? 255 : 0);
    // Appends a cubic curve as 30 straight pieces from the path's last point, so the path must not
    // be empty. That point is copied, since push_back can move the vector's memory. At i = 30, t
    // is exactly 1 and the result exactly c, so that a curve can return to its start and compare
    // equal to it.
    const auto addCurve = [](std::vector<T2DDblPoint>& path, T2DDblPoint a, T2DDblPoint b, T2DDblPoint c) {
        const T2DDblPoint from = path.back();
        for (int i = 1; i <= 30; ++i) {
            const double t  = i / 30.0;
            const auto   at = [&](auto x) {
                return std::pow(1 - t, 3) * from.*x + 3 * t * (1 - t) * ((1 - t) * a.*x + t * b.*x) +
                       t * t * t * c.*x;
            };
            path.push_back({at(&T2DDblPoint::x), at(&T2DDblPoint::y)});
        }
    };
    std::vector<T2DDblPoint> besideLine = {{30, 150}, {120, 50}}, betweenCurves = {{30, 150}},
                             drop = {{120, 40}};
    addCurve(besideLine, {120, 120}, {150, 150}, {215, 150});
    addCurve(betweenCurves, {30, 90}, {70, 50}, {130, 40});
    addCurve(betweenCurves, {100, 90}, {140, 150}, {215, 150});
    addCurve(drop, {130, 90}, {200, 150}, {120, 150});
    addCurve(drop, {40, 150}, {110, 90}, {120, 40});

    for (const std::vector<T2DDblPoint>& path : {besideLine, betweenCurves, drop}) {
        const auto stroke = MakeStroke(MakeBrush(stripes), 40);
        stroke->SetJoinStyle(CLineStyle::Join_Rounded);
        const TovixPixels::View theirs = DrawWithCairo(
            [&](cairo_t* cairo) {
            cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
            for (const T2DDblPoint& point : path)
                cairo_line_to(cairo, point.x, point.y);
            // Left open, the drop would get two caps at its point instead of a corner.
            if (path.front() == path.back())
                cairo_close_path(cairo);
            // Each narrower line covers the middle of the one before, so they must go from wide to
            // narrow. Widths of 40, 30, 20 and 10 leave ink from 15 to 20 and from 5 to 10 pixels
            // off the path. These are the texture's stripes: its 32 rows on each side share 20
            // pixels, so 8 rows take 5.
            for (int width = 40; width > 0; width -= 20) {
                cairo_set_source_rgb(cairo, 0, 0, 0);
                cairo_set_line_width(cairo, width);
                cairo_stroke_preserve(cairo);
                cairo_set_source_rgb(cairo, 1, 1, 1);
                cairo_set_line_width(cairo, width - 10);
                cairo_stroke_preserve(cairo);
            }
            },
            2);
        const TovixPixels::View ours       = Draw({.path = MakePath(path), .line = stroke});
        const Difference        difference = Compare(ours, theirs);
        EXPECT_LT(difference.mean, 12);
        EXPECT_LT(difference.most, 128);
    }
}

// With the caps and corners of closed paths, and when it is thinner than a pixel
TEST(Brushes, FullOnesCoverWhatTheSolidLineCovers) {
    const auto full = MakePtr<CLtBitmap>(64, 16, 8, Kernel::ColourOrder::Grey);
    for (int y = 0; y < 16; ++y)
        std::fill_n(full->GetView().Row(y), 64, 255);
    T2DDblCurve square;
    square.StartCurve({0, 0});
    for (const T2DDblPoint corner : {T2DDblPoint(1, 0), {1, 1}, {0, 1}})
        square.AddLine(corner);
    T2DPolyDblCurve shape;
    shape.Add(square);
    CStrokeVectorDesc description;
    description.Add({shape, nullptr, nullptr});
    const auto vector = MakePtr<CStroke_Brush>();
    vector->SetVectorDesc(description);

    T2DArrayPoint box = MakePath({{50.2, 40.3}, {190.6, 60.1}, {170.3, 140.8}, {60.4, 130.2}}), oval;
    box.AddClose();
    oval.AppendEllipse(CRect(40 * unit, 50 * unit, 180 * unit, 110 * unit), -1);
    oval.AddClose();

    // Steps a quarter of the stroke's width high, a tenth and less, as where a hand halts on a tablet
    const T2DArrayPoint steps = MakePath({{40.3, 60.2},
                                          {90.3, 60.2},
                                          {90.3, 64.2},
                                          {140.1, 64.2},
                                          {140.2, 65.8},
                                          {190.2, 65.8},
                                          {190.2, 65.9},
                                          {190.1, 65.7},
                                          {190.3, 65.8},
                                          {215.2, 65.8}});

    for (const CPtr<CStroke_Brush>& brush : {MakeBrush(full), vector})
        for (const T2DArrayPoint& path : {MakeZigzag(), box, oval, steps})
            for (const double width : {16.0, 2.5, 0.6})
                for (const auto join :
                     {CLineStyle::Join_Direct, CLineStyle::Join_Rounded, CLineStyle::Join_Beveled}) {
                    const auto line   = MakePtr<CLineStyleSolid>(width * unit);
                    const auto stroke = MakeStroke(brush, width);
                    for (const CPtr<CLineStyle>& style :
                         std::initializer_list<CPtr<CLineStyle>>{line, stroke})
                        style->SetJoinStyle(join);
                    if (path == steps && join != CLineStyle::Join_Rounded) // the solid line has thorns there
                        continue;
                    const TovixPixels::View solid = Draw({.path = path, .line = line});
                    for (const bool target : {false, true}) {
                        const TovixPixels::View ours =
                            Draw({.path = path, .line = stroke}, {.target = target});
                        // For the thin lines only the sum is checked. A line narrower than a pixel
                        // shares its ink among neighbours, and two ways of drawing may share it
                        // differently though the total is the same.
                        EXPECT_NEAR(SumOfInk(ours) / SumOfInk(solid), 1, 0.02);
                        if (width == 16) {
                            EXPECT_LT(Compare(ours, solid).mean, 3);
                            EXPECT_LT(Compare(ours, solid).most, 140); // in the tip of a corner
                        }
                    }
                }
}

// Its first corner is wider than all that follows.
TEST(TexturedStroke, AClosedOneThatGetsThinnerKeepsItsFirstCorner) {
    const auto full = MakePtr<CLtBitmap>(64, 16, 8, Kernel::ColourOrder::Grey);
    for (int y = 0; y < 16; ++y)
        std::fill_n(full->GetView().Row(y), 64, 255);
    T2DArrayPoint box = MakePath({{60, 50}, {180, 50}, {180, 140}, {60, 140}});
    box.AddClose();
    // The width falls from 40 to 4 on the way round, so at (60, 50) the line starts with 20 on
    // each side and returns with only 2.
    const auto profile = MakeProfile({{0, 1}, {1, 0.1}});
    const auto solid   = MakePtr<CLineStyleSolid>(40. * unit);
    const auto stroke  = MakeStroke(MakeBrush(full), 40);
    solid->SetPressureProfile(profile.get());
    stroke->SetPressureProfile(profile.get());

    // Left and top are compared because they meet at (60, 50), where the wide start decides how
    // far the paint reaches. A corner made to the width of the end would fall short on both sides.
    const CRect theirs = GetPaintedBox(Draw({.path = box, .line = solid}));
    for (const bool target : {false, true}) {
        const CRect ours = GetPaintedBox(Draw({.path = box, .line = stroke}, {.target = target}));
        EXPECT_NEAR(ours.left, theirs.left, 1);
        EXPECT_NEAR(ours.top, theirs.top, 1);
    }
}

TEST(TexturedStroke, TakesItsColourFromThePen) {
    const auto colourAt = [](const CPtr<CLtBitmap>& texture, CPtr<const CFill> fill) {
        const TovixPixels::View page = Draw({.path    = MakePath({{20, 90}, {220, 90}}),
                                             .line    = MakeStroke(MakeBrush(texture), 20),
                                             .penFill = fill});
        return TovixPixels::ToColour(*reinterpret_cast<const RGBQUAD*>(page.Row(90) + 4 * 120));
    };
    const auto ink = MakePtr<CLtBitmap>(), grey = MakePtr<CLtBitmap>();
    ink->Create(4, 4, 8, Kernel::ColourOrder::Grey, {});
    grey->Create(4, 4, 24, Kernel::ColourOrder::Bgr, {});
    grey->Clear(RGB(64, 64, 64));
    const auto gradient = CGDIBrush::CreateLinearFillBrush(CRect(0, 0, 9, 9), RGB(255, 0, 0), RGB(0, 0, 255));

    EXPECT_EQ(colourAt(ink, CFill::GetNull()), RGB(0, 0, 0));
    EXPECT_EQ(colourAt(ink, gradient->GetFill()), RGB(0, 0, 255)) << "its last colour";
    EXPECT_EQ(colourAt(grey, CFill::GetNull()), RGB(64, 64, 64));
    // A grey of 64 has a lightness of about a quarter. Pure green of that lightness has twice 64
    // in its strongest channel and nothing in the others, hence 128.
    EXPECT_EQ(colourAt(grey, MakePtr<CFillSolid>(RGB(0, 255, 0))), RGB(0, 128, 0))
        << "the pen's hue at the texture's lightness";
}

TEST(VectorStroke, TakesColourInksAndOpacityFromThePen) {
    const CPtr<CLineStyle> line = MakeStroke(MakePtr<CStroke_Brush>(), 40);
    const auto             cyan = MakePtr<CFillSolid>(CCMYKColour(0xFF000000));
    for (const bool target : {false, true}) {
        const auto at = [&](CPtr<const CFill> fill, CPtr<const CFill> transparency, bool inks) {
            const TovixPixels::View page = Draw({.path         = MakePath({{20, 90}, {220, 90}}),
                                                 .line         = line,
                                                 .penFill      = fill,
                                                 .transparency = transparency},
                                                {.target = target, .inks = inks});
            return std::vector<int>(page.Row(90) + 4 * 120, page.Row(90) + 4 * 120 + (inks ? 4 : 3));
        };
        EXPECT_THAT(at(cyan, CTransparency::GetNull(), true), testing::ElementsAre(255, 0, 0, 0));
        // The fill and the transparency each halve the black, and the two multiply: a quarter of
        // it remains on white, and three quarters of 255 is 191.
        EXPECT_THAT(
            at(MakePtr<CFillSolid>(RGB(0, 0, 0), CString(), 128), MakePtr<CTransparencyFlat>(128), false),
            testing::Each(testing::AllOf(testing::Ge(190), testing::Le(192))));
    }
}

TEST(VectorStroke, BendsItsShapesAlongThePath) {
    // The whole unit square with a hole in its middle
    T2DPolyDblCurve frame;
    // Both rings run the same way round, so the inner one is a hole only when areas covered twice
    // count as empty. From 0.25 to 0.75 each way it takes out a quarter, which is why the ink is
    // 0.75 of the full band below.
    for (const double inset : {0.0, 0.25}) {
        T2DDblCurve ring;
        ring.StartCurve({inset, inset});
        for (const T2DDblPoint corner :
             {T2DDblPoint(1 - inset, inset), {1 - inset, 1 - inset}, {inset, 1 - inset}})
            ring.AddLine(corner);
        frame.Add(ring);
    }
    CStrokeVectorDesc description;
    description.Add({frame, nullptr, nullptr});
    const auto brush = MakePtr<CStroke_Brush>();
    brush->SetVectorDesc(description);

    const T2DArrayPoint path = MakePath({{30, 150}, {30, 40}, {140, 40}, {140, 150}});
    for (const auto& [join, theirJoin] : {std::pair(CLineStyle::Join_Direct, CAIRO_LINE_JOIN_MITER),
                                          {CLineStyle::Join_Beveled, CAIRO_LINE_JOIN_BEVEL},
                                          {CLineStyle::Join_Rounded, CAIRO_LINE_JOIN_ROUND}}) {
        const auto stroke = MakeStroke(brush, 40);
        stroke->SetJoinStyle(join);
        const TovixPixels::View ours = Draw({.path = path, .line = stroke}),
                                band = DrawWithCairo([&](cairo_t*cairo) {
                                    for (const CPoint& point : path)
                                        cairo_line_to(cairo, point.x / unit, point.y / unit);
                                    cairo_set_line_join(cairo, theirJoin);
                                    cairo_set_line_width(cairo, 40);
                                    cairo_stroke(cairo);
                                });
        EXPECT_EQ(GetPaintedBox(ours), GetPaintedBox(band));
        EXPECT_NEAR(SumOfInk(ours) / SumOfInk(band), 0.75, 0.015) << join;
        // The path is 330 long and its middle, (85, 40), lies in the hole, which reaches 10 to
        // each side. The next point is 15 off the path and so in the frame. At (30, 140) only 10
        // of the 330 have passed, well before the hole begins at a quarter.
        EXPECT_EQ(InkAt(ours, 85, 40), 0);
        EXPECT_EQ(InkAt(ours, 85, 25), 255);
        EXPECT_EQ(InkAt(ours, 30, 140), 255);
    }
}

TEST(VectorStroke, BendsAlikeHoweverManyPointsAShapeHas) {
    const auto draw = [](int pieces) {
        T2DDblCurve barb; // across the first leg
        barb.StartCurve({0.2, 0});
        for (int i = 1; i <= pieces; ++i)
            barb.AddLine({0.2, double(i) / pieces});
        for (int i = pieces; i >= 0; --i)
            barb.AddLine({0.25, double(i) / pieces});
        T2DPolyDblCurve shape;
        shape.Add(barb);
        CStrokeVectorDesc description;
        description.Add({shape, nullptr, nullptr});
        const auto brush = MakePtr<CStroke_Brush>();
        brush->SetVectorDesc(description);
        return Draw({.path = MakePath({{40, 150}, {120, 50}, {200, 150}}), .line = MakeStroke(brush, 60)});
    };
    const Difference difference = Compare(draw(40), draw(2));
    // The path is about 256 long, so the strip from 0.2 to 0.25 is about 12.8 by 60, or 768
    // pixels. More than 400 shows that the pages are not alike just by being empty.
    EXPECT_GT(difference.painted, 400);
    EXPECT_LT(difference.most, 10);
}

TEST(Strokes, KeepTheirToneWhenTheyAreShownSmall) {
    CStrokeVectorDesc barbs; // each a fortieth of the brush's height thick
    for (double x = 0.05; x < 0.95; x += 0.05) {
        T2DDblCurve barb;
        barb.StartCurve({x, 0.1});
        barb.AddCubic({x + 0.03, 0.3}, {x + 0.03, 0.7}, {x, 0.9});
        T2DPolyDblCurve item;
        item.Add(barb);
        barbs.Add({item, nullptr, nullptr});
    }
    const auto feather = MakePtr<CStroke_Brush>();
    feather->SetVectorDesc(barbs);
    const auto swelling = MakePtr<CLineStyleSolid>(8 * unit);
    swelling->AssignPressureProfile(MakeProfile({{0, 0}, {0.5, 1}, {1, 0}}));

    for (const CPtr<CLineStyle>& line :
         {CPtr<CLineStyle>(MakeStroke(feather, 60)), CPtr<CLineStyle>(swelling)})
        for (const bool target : {false, true}) {
            // Ink shrinks with the square of the scale, so dividing by it makes each result
            // comparable with that at 1. At 0.05 the swelling line is at most 0.4 pixels wide; if
            // thin parts were dropped, or widened to a whole pixel, the sum would show it.
            const auto ink = [&](double scale) {
                return SumOfInk(Draw({.path  = MakePath({{20, 90}, {220, 70}}),
                                      .line  = line,
                                      .world = T2DLtScale(scale)},
                                     {.target = target})) /
                       (scale * scale);
            };
            const double whole = ink(1);
            for (const double scale : {0.3, 0.1, 0.05})
                EXPECT_NEAR(ink(scale) / whole, 1, 0.2) << line->IsStroke() << ' ' << scale;
        }
}

} // namespace strokes
