/*
 * Tests a player of SWF movies by building small movies in memory, running them and comparing
 * single pixels, traced text and log lines with values worked out beforehand. Most tests fill a
 * numbered table of characters and a timeline of frames, hand the movie to PlayedMovie, which has
 * run the first frame by the time it is built, and then take turns between Picture, input and
 * Advance. The HostilePlayer tests feed it endless, huge or broken content and mostly ask that it
 * ends up frozen. The last part drives the one shared render manager, whose batches go through a
 * single slot that the test itself empties.
 */
#include "platform/base/Host.h"
#include "platform/swf/Reader.h"
#include "platform/swf/Writer.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/movies/ShockwaveFlash.h"
#include "src/movies/SwfRenderManager.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Pictures.h"
#include "tests/support/PlayedMovie.h"

#include <algorithm>

using namespace TovixGDI;
using namespace test;
using TovixSWF::Place;

namespace {

constexpr TovixSWF::Colour red{255, 0, 0}, green{0, 255, 0}, blue{0, 0, 255};

// In pixels
TovixSWF::Run Path(int fill0, int fill1, int line, std::vector<CPoint> points) {
    // Coordinates of a movie are twentieths of a pixel, hence the factor 20. The run starts at the
    // first point and each further point adds one edge from where the last one ended, so the list
    // must hold at least one point. The fills and the line are positions in the lists of styles
    // counted from 1, with 0 for none.
    TovixSWF::Run run{fill0, fill1, line, CPoint(points[0].x * 20, points[0].y * 20)};
    for (const CPoint point : std::span(points).subspan(1))
        run.edges.push_back({.to = CPoint(point.x * 20, point.y * 20)});
    return run;
}

// Goes round clockwise from the top left corner, which puts the inside on the right of each edge,
// so the fill is passed as the second number of Path and the first stays 0. The fill is taken by
// value, so a caller may change its own afterwards.
TovixSWF::Shape Box(int width, int height, TovixSWF::Fill fill) {
    return {CRect(0, 0, width * 20, height * 20),
            {{{fill}, {}, {Path(0, 1, 0, {{0, 0}, {width, 0}, {width, height}, {0, height}, {0, 0}})}}}};
}

// Offsets are given in pixels: At(10, 5) moves by (200, 100) units. Added after a scale it is
// applied last, so it is not scaled itself.
T2DLtGeneral At(int x, int y) { return T2DLtTranslate(x * 20, y * 20); }

// A clip of one frame that shows the given character at depth 1. Tests wrap a plain shape in it
// where scripts, names or clip events need a clip to act on.
TovixSWF::Sprite Holding(int id) { return {{{.changes = {Place{.depth = 1, .id = id}}}}}; }

// Draws at one pixel for each 20 units onto 100 by 100 pixels with alpha, so what lies under no
// shape reads as 0 in PixelOf. The target is local and gone on return; callers hold the bitmap by
// the counted pointer.
Kernel::CPtr<CBitmap> Picture(player::Stage& stage) {
    BitmapRenderTarget target;
    target.Create(CSize(100, 100), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Alpha);
    stage.Draw(target, T2DLtScale(1. / 20));
    return target.GetBitmap();
}

// 0xAARRGGBB; 0 where it is clear
DWORD PixelOf(const CBitmap& bitmap, int x, int y) {
    // Red and blue change places with the layout of the bitmap: r is 2 or 0 and blue sits at 2 -
    // r, while green and alpha stay at 1 and 3. The point must lie within the bitmap, as nothing
    // checks it.
    const TovixPixels::View view = bitmap.GetView();
    const BYTE* const       p    = view.Row(y) + 4 * x;
    const int               r    = view.layout == TovixPixels::Layout::Bgr32 ? 2 : 0;
    // Alpha is widened to DWORD before the shift, since 255 << 24 does not fit an int. Colours are
    // compared as stored, not multiplied by alpha: half clear red is 0x7FFF0000. A pixel with
    // alpha 0 gives 0 whatever colour it holds.
    return p[3] ? DWORD(p[3]) << 24 | p[r] << 16 | p[1] << 8 | p[2 - r] : 0;
}

// A button, half clear blue at (10, 10), 20 pixels square, that turns the movie to its green second frame
TovixSWF::Movie ButtonMovie() {
    // The movie waits on its first frame unless a variable named start is handed in from outside;
    // then it goes to the frame with that label. A test of the render manager passes "a b&c" that
    // way.
    TovixSWF::Movie movie = ScriptedMovie("stop(); if (start) gotoAndStop(start)");
    movie.characters[1]   = Box(20, 20, {.colour = {0, 0, 255, 128}});
    movie.characters[2]   = Box(100, 100, {.colour = green});
    movie.characters[3] =
        TovixSWF::Button{{{15, 1}}, {{1 << TovixSWF::ButtonRelease, 0, Compiled("nextFrame()")}}};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 3, .matrix = At(10, 10)}};
    // The blank and the ampersand in the label would be lost if the variable that names it were
    // split or decoded wrongly on its way. The green box comes at depth 2, above the button, which
    // stays at depth 1.
    movie.timeline.frames.push_back({.changes = {Place{.depth = 2, .id = 2}}, .label = "a b&c"});
    return movie;
}

// One picture with each kind of content in its own place, so that a single probe tells which kind
// failed. Other tests use it too, as a movie with much in it to redraw or to damage; moving a
// piece means moving the probes as well.
TovixSWF::Movie PaintedMovie() {
    TovixSWF::Movie movie = ScriptedMovie("");
    // Two fields that share an edge, in pieces and in any order, and an open line
    movie.characters[1] = TovixSWF::Shape{
        CRect(0, 0, 800, 400),
        {{{{.colour = red}, {.colour = green}},
          {{.width = 1, .colour = blue}},
          {Path(2, 0, 0, {{20, 20}, {40, 20}, {40, 0}}), Path(2, 1, 0, {{20, 0}, {20, 20}}),
           Path(0, 2, 0, {{20, 0}, {40, 0}}), Path(0, 1, 0, {{20, 20}, {0, 20}, {0, 0}, {20, 0}}),
           Path(0, 0, 1, {{45, 0}, {45, 20}, {60, 20}})}}}};
    // Gradients are defined on a square of 32768 units centred on zero. The scale makes it 400
    // units, which is 20 pixels, and the shift brings its middle to (10, 10), so it spans 0 to 20
    // pixels of the box.
    const T2DLtGeneral ramp = T2DLtScale(400. / 32768) + At(10, 10);
    movie.characters[2]     = Box(40, 20,
                                  {.kind   = TovixSWF::Fill::Linear,
                                   .matrix = ramp,
                                   .stops  = {{64, red}, {192, blue}},
                                   .spread = TovixSWF::Fill::Reflect});
    // The focus lies half a radius to the right of the centre: with a radius of 10 pixels around
    // (10, 10) it is at (15, 10) in the box. Placed at (50, 25), that is the probe at (65, 35),
    // which must be red.
    movie.characters[3] =
        Box(20, 20,
            {.kind = TovixSWF::Fill::Focal, .matrix = ramp, .stops = {{40, red}, {255, blue}}, .focus = 0.5});
    // Bytes run blue, green, red, alpha, so this is one red pixel and one blue one beside it.
    movie.characters[4] = TovixSWF::Pack({CSize(2, 1), {0, 0, 255, 255, 255, 0, 0, 255}});
    // Each pixel of the picture becomes 200 units, 10 pixels, so the pair repeats every 20.
    // Without smoothing the borders stay hard and a probe within a tile reads its plain colour.
    movie.characters[5] = Box(40, 10,
                              {.kind   = TovixSWF::Fill::Picture,
                               .matrix = T2DLtScale(200),
                               .bitmap = 4,
                               .tiled  = true,
                               .smooth = false});
    // Path multiplies by 20, so the square is 1020 units high, just under the em of 1024 that
    // glyphs are drawn on. At a text height of 200 units it shows as nearly 10 pixels.
    movie.characters[6] =
        TovixSWF::Font{.glyphs = {{Path(1, 0, 0, {{0, 0}, {0, -51}, {51, -51}, {51, 0}, {0, 0}})}}};
    // Each pair is a glyph and the way to the next one. The first square moves on by 400 units, 20
    // pixels; glyph 9 does not exist in the font and must draw nothing without stopping the one
    // after it.
    movie.characters[7] =
        TovixSWF::Text{.runs = {{6, 200, green, CPoint(0, 200), {{0, 400}, {9, 0}, {0, 0}}}}};
    movie.characters[8] = Box(20, 20, {.colour = red});
    // The two boxes overlap between 10 and 20 and together reach from 0 to 30. As a mask they must
    // count as one area, with the overlap inside it.
    movie.characters[9] = TovixSWF::Sprite{
        {{.changes = {Place{.depth = 1, .id = 8}, Place{.depth = 2, .id = 8, .matrix = At(10, 0)}}}}};
    movie.characters[10]             = Box(100, 20, {.colour = blue});
    // The mask at depth 5 holds for depths 6 and 7, and depth 6 is itself a mask for 7. The blue
    // bar is therefore seen only where both allow it: 0 to 30 and 12 to 32 leave 12 to 30. At
    // depth 4 the colours are kept, alpha is halved by 128 of 256 and green gets 255 added, which
    // turns red tiles yellow and blue ones cyan.
    movie.timeline.frames[0].changes = {
        Place{.depth = 1, .id = 1, .matrix = T2DLtTranslate(10, 0)},
        Place{.depth = 2, .id = 2, .matrix = At(0, 25)},
        Place{.depth = 3, .id = 3, .matrix = At(50, 25)},
        Place{.depth   = 4,
              .id      = 5,
              .matrix  = At(0, 50),
              .colours = TovixSWF::ColourTransform{{256, 256, 256, 128}, {0, 255, 0, 0}}},
        Place{.depth = 5, .id = 9, .clipDepth = 7, .matrix = At(0, 70)},
        Place{.depth = 6, .id = 8, .clipDepth = 7, .matrix = At(12, 70)},
        Place{.depth = 7, .id = 10, .matrix = At(0, 70)},
        Place{.depth = 8, .id = 7, .matrix = At(50, 50)}};
    return movie;
}

TEST(Player, DrawsEveryKindOfFillTextAndNestedMasks) {
    PlayedMovie played(PaintedMovie());
    const auto  picture = Picture(played);
    Show(picture->GetView(), "played-movie");
    // The first shape is shifted by 10 units, half a pixel, so its line runs through the middle of
    // column 45. For the reflected ramp, x = 22 is 2.5 pixels past the end at 20 and mirrors to
    // 17.5, where 17.5 / 20 * 255 = 223 is beyond the stop at 192: blue. A ramp that started over
    // would be red there.
    const std::tuple<int, int, DWORD> probes[] = {
        {10, 10, 0xFFFF0000}, {30, 10, 0xFF00FF00}, {45, 10, 0xFF0000FF},
        {53, 10, 0},                                                      // fields, thinnest line
        {2, 30, 0xFFFF0000},  {22, 30, 0xFF0000FF}, {38, 30, 0xFFFF0000}, // reflected
        {65, 35, 0xFFFF0000}, {50, 25, 0xFF0000FF},                       // focus
        {25, 55, 0x7FFFFF00}, {35, 55, 0x7F00FFFF},                       // tiles
        {55, 55, 0xFF00FF00}, {65, 55, 0},          {75, 55, 0xFF00FF00}, // glyphs
        {5, 80, 0},           {15, 80, 0xFF0000FF}, {25, 80, 0xFF0000FF},
        {31, 80, 0}}; // masks
    for (const auto& [x, y, expected] : probes)
        EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
}

// Mid grey with each mode over a backdrop of (51, 153, 204), drawn by a player from a written file
TEST(Player, BlendsWithTheBackgroundAndWhatLiesUnder) {
    // Multiply gives 51 * 128 / 255 = 25.6, so 0x1A. Subtract stops at 0, as 51 - 128 is negative.
    // Overlay chooses its formula by the backdrop and HardLight by the shape, so their reds are 2
    // * 51 * 128 / 255 = 51.2 and 255 - 2 * 127 * 204 / 255 = 51.8, which is why they differ by
    // one.
    const std::tuple<TovixSWF::Blend, DWORD> cases[] = {
        {TovixSWF::Blend::Plain, 0x808080},      {TovixSWF::Blend::Layer, 0x808080},
        {TovixSWF::Blend::Multiply, 0x1A4D66},   {TovixSWF::Blend::Screen, 0x99CCE6},
        {TovixSWF::Blend::Lighten, 0x8099CC},    {TovixSWF::Blend::Darken, 0x338080},
        {TovixSWF::Blend::Difference, 0x4D194C}, {TovixSWF::Blend::Subtract, 0x00194C},
        {TovixSWF::Blend::Invert, 0xCC6633},     {TovixSWF::Blend::Overlay, 0x3399CC},
        {TovixSWF::Blend::HardLight, 0x3499CC}};
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.background      = {51, 153, 204};
    movie.characters[1]   = Box(8, 100, {.colour = {128, 128, 128}});
    movie.characters[2]   = Holding(1);
    // The list in braces is evaluated from left to right, so depth reads i before At moves it on:
    // the first strip gets depth 1 and x 0, the second depth 2 and x 8. Eleven strips fill 88 of
    // the 100 pixels and leave room for the hidden clip at 92.
    for (int i = 0; const auto& [blend, colour] : cases)
        movie.timeline.frames[0].changes.push_back(
            Place{.depth = i + 1, .id = 2, .matrix = At(8 * i++, 0), .blend = blend});
    movie.timeline.frames[0].changes.push_back(
        Place{.depth = 99, .id = 2, .matrix = At(92, 0), .visible = false});
    const TempFolder folder;
    WriteFile(folder.Path("a.swf"), *TovixSWF::Write(movie));
    TCShockwaveFlash player(CSize(100, 100));
    const auto       picture = Kernel::MakePtr<CLtBitmap>(CSize(100, 100), 32);
    // Draw is tried only once the movie was taken, as && stops at the first failure.
    ASSERT_TRUE(player.put_Movie(folder.Name("a.swf")) && player.Draw(*picture));
    Show(picture->GetView(), "played-blends");
    for (int x = 4; const auto& [blend, colour] : cases) {
        // Samples the middle of each strip: 4, 12, 20 and so on, in the order of the cases. A
        // difference of 1 is allowed for rounding.
        const DWORD seen = PixelOf(*picture, std::exchange(x, x + 8), 50);
        for (const int shift : {0, 8, 16})
            EXPECT_NEAR(int(seen >> shift & 255), int(colour >> shift & 255), 1)
                << int(blend) << ' ' << shift;
    }
    // Within the hidden clip only the background of the movie may show.
    EXPECT_EQ(PixelOf(*picture, 95, 50), 0xFF3399CCu);
    // The colour set on the player takes the place of the one in the movie. Column 20 is in the
    // third strip, Multiply, and 128 * 255 / 255 stays 128.
    player.put_BackgroundColor(0xFFFFFF);
    ASSERT_TRUE(player.Draw(*picture));
    EXPECT_EQ(PixelOf(*picture, 20, 50), 0xFF808080u); // multiplied with white
}

TEST(Player, ShowsThousandsOfSmallShapesThatBlend) {
    // 2500 single pixels, two apart, each with a blend mode of its own. Over a clear stage there
    // is nothing to multiply with, so each must come out as plain blue.
    constexpr int   across = 50, count = across * across;
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = Box(1, 1, {.colour = blue});
    for (int i = 0; i < count; ++i)
        movie.timeline.frames[0].changes.push_back(Place{.depth  = i + 1,
                                                         .id     = 1,
                                                         .matrix = At(2 * (i % across), 2 * (i / across)),
                                                         .blend  = TovixSWF::Blend::Multiply});
    PlayedMovie        played(movie);
    BitmapRenderTarget target;
    target.Create(CSize(1000, 1000), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Alpha);
    // Here a pixel of the stage takes up 10 of the target. The first box is 0 to 10 with its
    // middle at 5; the last is at 2 * 49 = 98, hence 980 to 990 with its middle at 985.
    played.Draw(target, T2DLtScale(10. / 20));
    EXPECT_EQ(PixelOf(*target.GetBitmap(), 5, 5), 0xFF0000FFu);
    EXPECT_EQ(PixelOf(*target.GetBitmap(), 985, 985), 0xFF0000FFu);
}

TEST(Player, GradientsOfLinesAndInLinearLight) {
    // The ramp spans 2000 units, the full 100 pixels, from green to blue. In linear light the
    // middle has half the light of each, which is 188 as an sRGB value, where the plain mix gives
    // 127 and 128.
    TovixSWF::Fill  ramp{.kind   = TovixSWF::Fill::Linear,
                         .matrix = T2DLtScale(2000. / 32768) + At(50, 0),
                         .stops  = {{0, green}, {255, blue}},
                         .linear = true};
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = Box(100, 50, ramp);
    // The box above has its own copy of the fill, so only the line that follows is mixed the plain
    // way. That line is 400 units wide, 20 pixels, around y = 75, and covers 65 to 85.
    ramp.linear           = false;
    movie.characters[2] =
        TovixSWF::Shape{CRect(0, 0, 2000, 800),
                        {{{}, {{.width = 400, .fill = ramp}}, {Path(0, 0, 1, {{0, 75}, {100, 75}})}}}};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 1}, Place{.depth = 2, .id = 2}};
    PlayedMovie played(movie);
    const auto  picture = Picture(played);
    Show(picture->GetView(), "played-gradients");
    const std::tuple<int, int, int, int> cases[] = {
        {1, 25, 253, 30}, {50, 25, 188, 188}, {1, 75, 251, 4}, {50, 75, 127, 128}};
    for (const auto& [x, y, g, b] : cases) {
        const DWORD seen = PixelOf(*picture, x, y);
        EXPECT_NEAR(int(seen >> 8 & 255), g, 4) << x << ' ' << y;
        EXPECT_NEAR(int(seen & 255), b, 4) << x << ' ' << y;
    }
}

TEST(Player, ShapeTweensFollowTheirRatio) {
    TovixSWF::Movie movie = ScriptedMovie("");
    // A ratio of 0 is the first shape and 65535 the second. The instance at y = 50 stays at the
    // end: 60 pixels wide and blue, with the probe at x = 58 just inside.
    movie.characters[1]   = TovixSWF::ShapeTween{Box(20, 20, {.colour = red}), Box(60, 20, {.colour = blue})};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 1},
                                        Place{.depth = 2, .id = 1, .ratio = 65535, .matrix = At(0, 50)}};
    // A move without an id keeps the instance at that depth and changes only its ratio. Halfway,
    // the width is (20 + 60) / 2 = 40 and the colour 0xFF7F0080, so the edge has moved from
    // between 18 and 22 to between 38 and 42.
    movie.timeline.frames.push_back({.changes = {Place{.depth = 1, .move = true, .ratio = 32768}}});
    PlayedMovie played(movie);
    for (const auto& [inside, outside, colour] : {std::tuple(18, 22, 0xFFFF0000), {38, 42, 0xFF7F0080}}) {
        const auto picture = Picture(played);
        EXPECT_EQ(PixelOf(*picture, inside, 10), colour);
        EXPECT_EQ(PixelOf(*picture, outside, 10), 0u);
        EXPECT_EQ(PixelOf(*picture, 58, 60), 0xFF0000FF);
        played.Advance();
    }
}

// Of one letter and a space, each as wide as the em
TovixSWF::Font OwnFont() {
    // At a height of 200 units a letter is a solid block of 10 by 10 pixels, so the layout of a
    // text can be worked out by counting tens. The space has an empty glyph but the same width.
    // Characters other than these two have no glyph here.
    return {.glyphs   = {{Path(1, 0, 0, {{0, 0}, {0, -51}, {51, -51}, {51, 0}, {0, 0}})}, {}},
            .name     = "Own",
            .codes    = {{u'a', 0}, {u' ', 1}},
            .ascent   = 1024,
            .advances = {1024, 1024}};
}

TEST(Player, FieldsWrapAlignAndStyleTheirTexts) {
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = OwnFont();
    // The field is 44 pixels wide and keeps 2 free on each side, which leaves 40. "aa aaa" would
    // need 60, so it breaks at the space. The right-aligned first line ends at 42 and begins at
    // 22, as the space at the break does not count; the second begins at 12. The new paragraph is
    // back at the left, from 2 to 12.
    movie.characters[2]   = TovixSWF::TextField{
          .bounds = CRect(0, 0, 880, 2000),
          .font   = 1,
          .height = 200,
          .look   = {.colour = red, .wraps = true},
          .markup = true,
          .text   = "<P ALIGN='right'>aa <font size=\"10\" color=\"#0000FF\">aaa</font></P><p>a</p>"};
    // It names no font, so an installed face is used, and it has no markup, so the ampersand is
    // plain text. The look gives green letters, a border in the default colour and a white ground.
    movie.characters[3] =
        TovixSWF::TextField{.bounds = CRect(0, 0, 1000, 600),
                            .height = 400,
                            .look   = {green, TovixSWF::Colour(), TovixSWF::Colour{255, 255, 255}},
                            .text   = "H&"};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2},
                                        Place{.depth = 2, .id = 3, .matrix = At(48, 50)}};
    PlayedMovie played(movie);
    const auto  picture = Picture(played);
    Show(picture->GetView(), "played-fields");
    const std::tuple<int, int, DWORD> probes[] = {
        {20, 7, 0},  {24, 7, 0xFFFF0000},  {40, 7, 0xFFFF0000}, // to the right, without the space
        {10, 17, 0}, {14, 17, 0xFF0000FF}, {40, 17, 0xFF0000FF}, {4, 27, 0xFFFF0000}, {14, 27, 0},
        {4, 37, 0},  {48, 60, 0xFF000000}, {95, 55, 0xFFFFFFFF}}; // a border, and its ground
    for (const auto& [x, y, expected] : probes)
        EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
    // The shapes of an installed face differ between machines, so the test counts pixels of pure
    // green, those fully inside a stroke, and asks only for a fair number of them.
    int inked = 0; // by an installed face
    for (int y = 52; y < 78; ++y)
        for (int x = 50; x < 96; ++x)
            inked += PixelOf(*picture, x, y) == 0xFF00FF00;
    EXPECT_GT(inked, 40);
}

TEST(Player, ScriptsSetTheTextsOfFields) {
    // Three ways to set a text: plain text that is added to, markup that reads back as bare text
    // ("a <"), and a variable that the third field is bound to. The width traced is that of the
    // bounds, 2000 / 20 = 100.
    TovixSWF::Movie movie =
        ScriptedMovie("trace([shown.text, shown._width]); shown.text += 'aa'; marked.htmlText = "
                      "'<font color=\"#0000ff\">a</font> &lt;'; trace(marked.text);"
                      "score = 'a'; onEnterFrame = function () { score += 'a' }");
    movie.characters[1] = OwnFont();
    TovixSWF::TextField field{.bounds = CRect(0, 0, 2000, 400),
                              .font   = 1,
                              .height = 200,
                              .look   = {.colour = red},
                              .text   = "<i>a</i>"};
    field.markup                     = true;
    movie.characters[2]              = field;
    field.variable                   = "_root.score";
    movie.characters[3]              = field;
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .name = "shown"},
                                        Place{.depth = 2, .id = 2, .matrix = At(0, 20), .name = "marked"},
                                        Place{.depth = 3, .id = 3, .matrix = At(0, 40)}};
    PlayedMovie played(movie);
    EXPECT_EQ(played.traces, "a,100|a <|");
    // The bound variable gains a letter with every frame and the field must follow. With one
    // letter the text ends at 12, so 7 is red and 17 clear; with two it ends at 22, so 17 is red
    // and 27 clear.
    for (const int letters : {1, 2}) {
        const auto                        picture  = Picture(played);
        const std::tuple<int, int, DWORD> probes[] = {{27, 7, 0xFFFF0000}, {37, 7, 0}, {7, 27, 0xFF0000FF}};
        for (const auto& [x, y, expected] : probes)
            EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
        EXPECT_EQ(PixelOf(*picture, 10 * letters - 3, 47), 0xFFFF0000);
        EXPECT_EQ(PixelOf(*picture, 10 * letters + 7, 47), 0u);
        played.Advance();
        EXPECT_TRUE(played.HasChanged());
    }
}

TEST(Player, ScriptsChangeTheLookOfFields) {
    // The field starts 20 pixels wide, too narrow for three letters. With autoSize it grows to 30
    // + 2 * 2 = 34 and so spans 10 to 44, which is why the probe at x = 38 finds a letter.
    TovixSWF::Movie movie =
        ScriptedMovie("t.textColor = 0xFF; t.border = true; t.borderColor = 0xFF0000;"
                      "t.background = true; t.backgroundColor = 0xFF00; t.autoSize = 'left';"
                      "onEnterFrame = function () { t.background = false; t.text = 'aaa' }");
    movie.characters[1] = OwnFont();
    movie.characters[2] =
        TovixSWF::TextField{.bounds = CRect(0, 0, 400, 400), .font = 1, .height = 200, .text = "aaa"};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .matrix = At(10, 10), .name = "t"}};
    PlayedMovie played(movie);
    // The probe at (20, 23) lies in the free edge under the letters, which end at 22, and so shows
    // the ground alone: green at first and clear once the script has taken it away. The second
    // step sets the same values again, which must not count as a change.
    for (const DWORD ground : {0xFF00FF00u, 0u}) {
        const auto                        picture  = Picture(played);
        const std::tuple<int, int, DWORD> probes[] = {
            {15, 15, 0xFF0000FF}, {38, 15, 0xFF0000FF}, {20, 23, ground}, {10, 20, 0xFFFF0000}};
        for (const auto& [x, y, expected] : probes)
            EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
        played.Advance();
        EXPECT_EQ(played.HasChanged(), ground != 0);
    }
}

TEST(Player, IsDrawnAgainOnlyWhenSomethingChanged) {
    TovixSWF::Movie movie = PaintedMovie();
    // The second frame moves the piece to where it already is, the third moves it by a pixel, and
    // the return to the first moves it back. That makes no change, a change, a change and, on the
    // next round, no change.
    movie.timeline.frames.push_back({.changes = {Place{.depth = 2, .move = true, .matrix = At(0, 25)}}});
    movie.timeline.frames.push_back({.changes = {Place{.depth = 2, .move = true, .matrix = At(1, 25)}}});
    PlayedMovie played(movie);
    for (const bool changes : {false, true, true, false}) {
        // The picture is drawn before each step, so that the answer afterwards is about this step
        // alone.
        Picture(played);
        played.Advance();
        EXPECT_EQ(played.HasChanged(), changes);
    }
}

TEST(Player, GoingBackKeepsInstancesAndSkippedOnesNeverLive) {
    // Makes a clip that traces + and its name when it is loaded and - when it is unloaded, so the
    // trace tells which instances ever lived.
    const auto telling = [](int depth, const std::string& name) {
        return Place{.depth   = depth,
                     .id      = 2,
                     .matrix  = At(1, 0),
                     .name    = name,
                     .scripts = {{1 << TovixSWF::ClipLoad, 0, Compiled("trace('+' + _name)")},
                                 {1 << TovixSWF::ClipUnload, 0, Compiled("trace('-' + _name)")}}};
    };
    // The first pass leaves a mark on the clip and jumps to the last frame, whose label is written
    // in another case. The second pass finds the mark and stops, which ends the loop.
    TovixSWF::Movie movie = ScriptedMovie(
        "trace([a._x, a.mark, typeof c]); if (a.mark) stop(); else { a.mark = 7; gotoAndPlay('Last') }");
    movie.characters[1]              = Box(10, 10, {});
    movie.characters[2]              = Holding(1);
    movie.timeline.frames[0].changes = {telling(1, "a")};
    // This frame is jumped over: its clip must neither load nor unload and its script must not
    // run, so neither b nor "skipped" appears in the traces.
    movie.timeline.frames.push_back(
        {.changes = {telling(2, "b")}, .scripts = {Compiled("trace('skipped')")}});
    movie.timeline.frames.push_back(
        {.changes = {TovixSWF::Remove{2}, telling(2, "c"),
                     Place{.depth = 1, .move = true, .matrix = At(5, 0)}},
         .scripts = {Compiled("trace([_currentframe, a._x, c._parent == _root])")},
         .label   = "last"});
    PlayedMovie played(movie);
    EXPECT_EQ(played.TakeTraces(), "+a|1,undefined,undefined|+c|3,5,true|");
    played.Advance();
    played.Advance();
    // Back on the first frame, c is unloaded and a stands at 1 again, but its mark of 7 is still
    // there: the instance was moved back and not made anew.
    EXPECT_EQ(played.TakeTraces(), "-c|1,7,undefined|");
}

TEST(Player, ScriptsMoveClips) {
    // A scale of 0 must not lose the angle set after it. The box ends up 40 by 10, turned by 450 -
    // 360 = 90 degrees, so it measures 10 by 40. Setting b to a width of 5 out of 20 gives a scale
    // of 25, although b is hidden.
    TovixSWF::Movie movie = ScriptedMovie(
        "a._x = 50; a._xscale = 0; a._rotation = 450; a._xscale = 200; a._alpha = 50; b._visible = false;"
        "trace([a._width, a._height, a._rotation, a._alpha, a._totalframes]); b._width = 5; "
        "trace(b._xscale)");
    movie.characters[1]              = Box(20, 10, {.colour = red});
    movie.characters[2]              = Holding(1);
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .name = "a"},
                                        Place{.depth = 2, .id = 2, .name = "b"}};
    PlayedMovie played(movie);
    EXPECT_EQ(played.traces, "10,40,90,50,1|25|");
    const auto picture = Picture(played);
    // Turned by a quarter around (50, 0), the box hangs down from there: 40 to 50 across and 0 to
    // 40 down, at half alpha.
    EXPECT_EQ(PixelOf(*picture, 45, 35), 0x7FFF0000u);
    EXPECT_EQ(PixelOf(*picture, 2, 2), 0u);
}

TEST(Player, ScriptsMakeMaskAndDrawClips) {
    // The blue box c spans 0 to 40 and its mask begins at 20, so only the right half shows. Its
    // line, 10 thick, adds 5 on each side, hence the width of 50. The drawing e is left open after
    // two edges: its fill is closed and the closing edge gets the line as well, which the green
    // probe at (20, 30) finds on the way from (30, 45) to (0, 0).
    TovixSWF::Movie movie = ScriptedMovie(
        "attachMovie('ball', 'a', 5, {_x: 10}); a.duplicateMovieClip('b', 6, {_x: 40}); "
        "function box(name, depth, left, top, size) { var c = createEmptyMovieClip(name, depth);"
        "  c.beginFill(0xFF, 100); c.moveTo(left, top); c.lineTo(left + size, top);"
        "  c.lineTo(left + size, top + size); c.lineTo(left, top + size); c.endFill(); return c }"
        "box('c', 7, 0, 50, 40).setMask(box('m', 8, 20, 50, 100));"
        "c.lineStyle(10, 0xFF0000, 100, false, 'normal', 'none'); c.moveTo(0, 80); c.lineTo(40, 80);"
        "attachMovie('ball', 'gone', 9); gone.removeMovieClip(); placed.removeMovieClip();"
        "trace([a.getDepth(), getNextHighestDepth(), typeof gone, typeof attachMovie('none', 'x', 1)]);"
        "trace([c._width, placed.getDepth(), b._x]); a.swapDepths(b); trace(a.getDepth());"
        "createEmptyMovieClip('d', 20).lineStyle(10, 0); d.lineGradientStyle('linear', [0xFF00, 0xFF],"
        "  [100, 100], [0, 255], {matrixType: 'box', x: 50, y: 0, w: 50, h: 10, r: 0});"
        "d.moveTo(50, 80); d.curveTo(75, 80, 100, 80);"
        "e = createEmptyMovieClip('e', 21); e.lineStyle(4, 0xFF00); e.beginFill(0); e.lineTo(0, 45); "
        "e.lineTo(30, 45)");
    movie.exports["ball"]            = 2;
    movie.characters[1]              = Box(20, 20, {.colour = red});
    movie.characters[2]              = Holding(1);
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .matrix = At(70, 0), .name = "placed"}};
    movie.timeline.frames.push_back({});
    PlayedMovie played(movie);
    // Depth 9 is free again because the clip there was removed. A clip from the timeline at depth
    // 1 reports 1 - 16384 = -16383, and removeMovieClip leaves it in place, as the probe at (75,
    // 5) shows. The 6 is a's depth after it has changed places with b.
    EXPECT_EQ(played.traces, "5,9,undefined,undefined|50,-16383,40|6|");
    // The second round draws the empty second frame. What a script has made stays when the
    // timeline moves on, so the same probes must hold.
    for (int round = 0; round < 2; ++round) {
        const auto picture = Picture(played);
        Show(picture->GetView(), "played-drawing");
        const std::tuple<int, int, DWORD> probes[] = {{8, 2, 0},
                                                      {15, 5, 0xFFFF0000},
                                                      {35, 5, 0},
                                                      {45, 5, 0xFFFF0000},
                                                      {75, 5, 0xFFFF0000},
                                                      {10, 60, 0},
                                                      {20, 30, 0xFF00FF00},
                                                      {5, 30, 0xFF000000},
                                                      {30, 60, 0xFF0000FF},
                                                      {30, 80, 0xFFFF0000},
                                                      {10, 80, 0},
                                                      {50, 60, 0}};
        for (const auto& [x, y, expected] : probes)
            EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
        // The line with the gradient runs from 50 to 100, so x = 75 is halfway and has half of the
        // blue.
        EXPECT_NEAR(int(PixelOf(*picture, 75, 80) & 255), 128, 4);
        played.Advance(), played.GetMachine().onTrace = nullptr; // and on to the first frame again
    }
}

// The script's mask counts from then on, also when the timeline comes by again.
TEST(Player, AClipThatMasksOthersIsSeenOnceAScriptMasksIt) {
    // At first the red clip masks the blue one, which is seen where they overlap, 10 to 20. The
    // script then turns it round: blue becomes the mask and is no longer drawn, and red is seen in
    // the same overlap. Hence (15, 10) changes colour while 5 and 25 are clear.
    TovixSWF::Movie movie            = ScriptedMovie("");
    movie.characters[1]              = Box(20, 20, {.colour = red});
    movie.characters[2]              = Box(20, 20, {.colour = blue});
    movie.characters[3]              = Holding(1);
    movie.characters[4]              = Holding(2);
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 3, .clipDepth = 2, .name = "mask"},
                                        Place{.depth = 2, .id = 4, .matrix = At(10, 0), .name = "masked"}};
    movie.timeline.frames.push_back({.scripts = {Compiled("mask.setMask(masked)")}});
    PlayedMovie played(movie);
    EXPECT_EQ(PixelOf(*Picture(played), 15, 10), 0xFF0000FF);
    for (int frame = 0; frame < 2; ++frame) {
        played.Advance();
        const auto picture = Picture(played);
        EXPECT_EQ(PixelOf(*picture, 15, 10), 0xFFFF0000);
        EXPECT_EQ(PixelOf(*picture, 5, 10), 0u);
        EXPECT_EQ(PixelOf(*picture, 25, 10), 0u);
    }
}

TEST(Player, ColoursReachOnlyTheClipThatTheyName) {
    // A Color made for a name before the clip exists finds the clip once it is there. Only
    // properties of the object itself count, so the inherited rb leaves red at 0, and an offset is
    // cut to 16 bits, so 65536 + 7 acts as 7. The result is 0x0007FF, which is 2047. The last 0
    // shows that none of this coloured the root.
    const char* const script =
        "new Color('').setRGB(0x808080); c = new Color('late'); createEmptyMovieClip('late', 1);"
        "c.setRGB(0xFF); trace(new Color(late).getRGB()); function Tint() {} Tint.prototype.rb = 9;"
        "c.setTransform(new Tint); c.setTransform({gb: 65536 + 7}); trace(c.getRGB());"
        "trace(new Color(_root).getRGB())";
    EXPECT_EQ(PlayedMovie(ScriptedMovie(script)).traces, "255|2047|0|");
}

TEST(Player, ScriptsNameClipsByPathsAndPlaceGradientsByMatrices) {
    // Masked by m, the box a is seen from 10 to 20 only. The copies of b move with their _x: d is
    // drawn at 40 + 20 = 60 to 70 and outlives b and c. In bar, the three later calls have an
    // unknown type, a ratio above 255 or lists of unequal length and must leave the first gradient
    // in force.
    TovixSWF::Movie movie = ScriptedMovie(
        "function box(name, depth, left, right) { var c = createEmptyMovieClip(name, depth);"
        "  c.beginFill(0xFF0000); c.moveTo(left, 0); c.lineTo(right, 0); c.lineTo(right, 20);"
        "  c.lineTo(left, 20); c.endFill(); return c }"
        "box('a', 1, 0, 20); box('m', 2, 10, 30);"
        "trace([a.setMask('_level0:m'), a.setMask('none'), a.setMask()]);" // the last two change nothing
        "box('b', 3, 40, 50); var path = 'b'; duplicateMovieClip(b, 'c', 4); c._x = 10;"
        "duplicateMovieClip(path, 'd', 5); d._x = 20; removeMovieClip(path); removeMovieClip(c);"
        "trace([typeof b, typeof c, typeof d, d.getDepth(), Stage.width, Stage.height]);"
        "var g = createEmptyMovieClip('g', 6), m1 = new flash.geom.Matrix(), m2 = new flash.geom.Matrix();"
        "m1.createGradientBox(100, 20, 0, 0, 80); m2.createGradientBox(20, 100, 0, 0, 0);"
        "m2.rotate(Math.PI / 2); m2.scale(2, 1); m2.scale(0.5, 1); m2.translate(100, 80); "
        "trace(Math.round(m2.tx));"
        "function bar(m, top) { g.beginGradientFill('linear', [0, 0xFF], [100, 100], [0, 255], m);"
        "  g.beginGradientFill('LINEAR', [0], [100], [0], m); g.beginGradientFill('linear', [0], [100], "
        "[256], m); g.beginGradientFill('linear', [0], [], [0], m);"
        "  g.moveTo(0, top); g.lineTo(100, top); g.lineTo(100, top + 10); g.lineTo(0, top + 10); g.endFill() "
        "}"
        "bar(m1, 80); bar(m2, 90)");
    PlayedMovie played(movie);
    // The second matrix has its centre at (10, 50), turned to (-50, 10), scaled by 2 and by 0.5,
    // which cancel out, and moved by (100, 80) to (50, 90). That is the 50 traced, and its ramp
    // now runs downwards from 80 to 100.
    EXPECT_EQ(played.traces, "true,false,false|undefined,undefined,movieclip,5,100,100|50|");
    const auto picture = Picture(played);
    Show(picture->GetView(), "played-paths");
    EXPECT_EQ(PixelOf(*picture, 5, 10), 0u);
    EXPECT_EQ(PixelOf(*picture, 15, 10), 0xFFFF0000u);
    EXPECT_EQ(PixelOf(*picture, 25, 10), 0u);
    EXPECT_EQ(PixelOf(*picture, 65, 10), 0xFFFF0000u);
    // Across, 75.5 of 100 gives 192. Down, the middle of row 92 is 12.5 of 20 and gives 159.
    EXPECT_NEAR(int(PixelOf(*picture, 75, 85) & 255), 192, 4); // across
    EXPECT_NEAR(int(PixelOf(*picture, 75, 92) & 255), 159, 4); // down, from 80 to 100
}

TEST(Player, ScriptsMeasurePlacesAndFindWhatLiesThere) {
    // Without the third argument hitTest asks the bounds, with true it asks the shape. The point
    // (35, 25) is (25, 5) within the clip: inside its bounds of 40 by 20, but in the corner that
    // neither of its boxes covers.
    TovixSWF::Movie movie = ScriptedMovie(
        "b = box.getBounds(_root); trace([b.xMin, b.xMax, b.yMin, b.yMax, box.getBounds().xMax]);"
        "trace([box.hitTest(15, 25), box.hitTest(9, 25), box.hitTest(35, 25, true), box.hitTest(35, 25)]);"
        "trace([box.hitTest(other), box.hitTest('far'), box.hitTest('no such')]);"
        "p = {x: 1, y: 2}; box.localToGlobal(p); trace([p.x, p.y]); box.globalToLocal(p); trace([p.x, p.y]);"
        "n = ''; for (k in this) if (this[k] instanceof MovieClip) n += k; trace(n)");
    movie.characters[1] = Box(20, 10, {.colour = red});
    // Two boxes placed corner to corner leave two empty corners, which is what tells shape and
    // bounds apart.
    movie.characters[2] = TovixSWF::Sprite{
        {{.changes = {Place{.depth = 1, .id = 1}, Place{.depth = 2, .id = 1, .matrix = At(20, 10)}}}}};
    movie.timeline.frames[0].changes = {
        Place{.depth = 1, .id = 2, .matrix = At(10, 20), .name = "box"},
        Place{.depth = 2, .id = 2, .matrix = At(40, 30), .name = "other"},
        Place{.depth = 3, .id = 2, .matrix = T2DLtScale(2) + At(60, 60), .name = "far"}};
    EXPECT_EQ(PlayedMovie(movie).traces, "10,50,20,40,40|true,false,false,true|true,false,false|11,22|1,2|"
                                         "boxfarother|");
}

TEST(Player, ScriptsFollowTheMouseAndTheKeysAndDragClips) {
    // The drag keeps the distance between pointer and clip and holds the clip within 0 to 50 both
    // ways. The listener for keys takes itself off at the first release.
    TovixSWF::Movie movie = ScriptedMovie(
        "box.onPress = function () { this.startDrag(false, 0, 0, 50, 50) };"
        "box.onReleaseOutside = function () { stopDrag() };"
        "Mouse.addListener({onMouseUp: function () { trace([_xmouse, box._ymouse]) }});"
        "Key.addListener(l = {onKeyDown: function () { trace([Key.getCode(), Key.isDown(Key.LEFT)]) },"
        "                     onKeyUp: function () { trace(Key.isDown(Key.LEFT)); Key.removeListener(l) }});"
        "onEnterFrame = function () { trace([box._x, box._y]) }");
    movie.characters[1]              = Box(20, 20, {.colour = red});
    movie.characters[2]              = Holding(1);
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .matrix = At(10, 10), .name = "box"}};
    PlayedMovie played(movie);
    const auto  moveTo = [&](int x, int y) {
        played.MoveMouse({x * 20., y * 20.});
        played.Advance();
    };
    moveTo(15, 15);
    played.PressMouse(true);
    moveTo(25, 20);
    moveTo(90, 45);
    played.PressMouse(false);
    moveTo(5, 5);
    // Pressed at (15, 15) with the box at (10, 10), a move to (25, 20) brings it to (20, 15). A
    // move to (90, 45) would bring it to 85 and is held at 50. The release happens at x = 90,
    // outside the box, and 45 - 40 = 5 is the pointer's y within it. After that the box no longer
    // follows.
    EXPECT_EQ(played.TakeTraces(), "10,10|20,15|50,40|90,5|50,40|");
    // Key 1 reaches scripts as code 37, which is Key.LEFT. The third press is traced by no one, as
    // the listener is gone by then.
    for (const bool down : {true, false, true})
        played.PressKey(down, 1);
    EXPECT_EQ(played.TakeTraces(), "37,true|false|");
}

TEST(Player, ScriptsMakeAndStyleFieldsAndColourClips) {
    // The format is set after the text and so applies to the letters already there; read back, it
    // gives size, alignment and face. The Color turns the blue box green, and 0x00FF00 is the
    // 65280 traced.
    TovixSWF::Movie movie =
        ScriptedMovie("createTextField('t', 1, 10, 20, 80, 30); t.text = 'aaa'; t.autoSize = 'left';"
                      "f = new TextFormat('Own', 10, 0xFF0000); f.underline = true; t.setTextFormat(f);"
                      "f = t.getTextFormat(); trace([f.size, f.align, f.font]);"
                      "trace([t.textWidth, t.length, t._width, t._x]); t.border = true;"
                      "c = new Color(box); c.setRGB(0x00FF00); trace(c.getRGB())");
    movie.characters[1]              = OwnFont();
    movie.characters[2]              = Box(20, 10, {.colour = blue});
    movie.characters[3]              = Holding(2);
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 3, .name = "box"}};
    PlayedMovie played(movie);
    EXPECT_EQ(played.traces, "10,left,Own|30,3,34,10|65280|");
    const auto picture = Picture(played);
    Show(picture->GetView(), "played-made-field");
    // Three letters from x = 12 end at 42, and the field, 34 wide from x = 10, has its right
    // border at 44. The probe at 60 was inside the 80 pixels asked for and is clear because the
    // field has shrunk to its text.
    const std::tuple<int, int, DWORD> probes[] = {
        {5, 5, 0xFF00FF00}, {15, 27, 0xFFFF0000}, {37, 27, 0xFFFF0000}, {44, 24, 0xFF000000}, {60, 27, 0}};
    for (const auto& [x, y, expected] : probes)
        EXPECT_EQ(PixelOf(*picture, x, y), expected) << x << ", " << y;
}

TEST(Player, TimersFollowTheClockAndDatesCount) {
    // The interval is due at 100 and 200 and stops itself at the second call. The timeout calls a
    // method by its name with the object as this. Months count from 0, so the date is 28 February
    // at 23:00, one hour or 3600000 milliseconds before 1 March in a year without a leap day.
    PlayedMovie played(ScriptedMovie(
        "n = 0; a = setInterval(function (x) { trace(x); if (++n == 2) clearInterval(a) }, 100, 'tick');"
        "o = {say: function () { trace(this == o) }}; setTimeout(o, 'say', 150);"
        "d = new Date(2026, 1, 28, 23); trace([d.getMonth(), d.getDate(), d.getHours(), new Date(2026, 2, 1) "
        "- d])"));
    // The clock is set by hand before each step and the time is written into the trace after it,
    // so whatever stands before a number ran in that step: nothing by 50, a tick by 120, the
    // timeout by 160, the last tick by 210.
    for (const double now : {50., 120., 160., 210., 400., 500.}) {
        played.GetMachine().milliseconds = now;
        played.Advance();
        played.traces += FormatA("%.0f|", now);
    }
    EXPECT_EQ(played.traces, "1,28,23,3600000|50|tick|120|true|160|tick|210|400|500|");
}

// Whatever the clock says: stills and films of a movie are the same everywhere.
TEST(Player, AdvancedFramesCountTheirOwnTime) {
    const TempFolder folder;
    WriteFile(folder.Path("a"), *TovixSWF::Write(ScriptedMovie(
                                    "n = 0; t = getTimer(); setInterval(function () { ++n }, 100);"
                                    "onEnterFrame = function () { trace(n + ' ' + (getTimer() - t)) }")));
    // The text is declared before the player, whose trace callback refers to it, and so outlives
    // it.
    std::string      last;
    TCShockwaveFlash player(CSize(100, 100));
    player.OnTrace([&](const CString& text) { last = ToUtf8(text); });
    ASSERT_TRUE(player.put_Movie(folder.Name("a")));
    // 60 frames count as 2000 milliseconds however fast they are run, which makes 20 calls of an
    // interval of 100.
    player.Advance(60);
    EXPECT_EQ(last, "20 2000");
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    player.Update();
    // After the switch to the real clock the time must go on from there and not fall back. The
    // first three characters are the count, which still has two digits, and a space.
    EXPECT_GE(std::stoi(last.substr(3)), 2000);
}

TEST(Player, TellsOnceWhatItLacks) {
    std::string log;
    // The log refers to a local string, so it has to be taken from the host again before the test
    // ends. Each line gets a bar at its end, which is what the tests count.
    Host().log = [&](std::string_view line) { log.append(line).append("|"); };
    // Three uses of Sound make a single line. The script's own watch and its own global transform
    // are not lacking, and the matrix is there, so none of them adds one.
    const PlayedMovie played(ScriptedMovie(
        "s = new Sound(); s.start(); new Sound(this); trace(1); o = {watch: function () { trace(2) }};"
        "o.watch(); _global.transform = 3; trace(transform); new flash.geom.Matrix()"));
    EXPECT_EQ(played.traces, "1|2|3|");
    EXPECT_EQ(std::ranges::count(log, '|'), 1) << log;
    log.clear();
    // The loop runs twice over the same missing features, yet the log has seven lines: none is
    // told again on the second pass.
    const PlayedMovie lacking(ScriptedMovie(
        "for (i = 0; i < 2; ++i) { new flash.geom.Point(1, 2); new flash.geom.Rectangle(); this.transform;"
        "this._droptarget; o = {}; o.watch('a'); o.addProperty('b'); Object.registerClass('c', o);"
        "(function () { super.d() })() } trace(4)"));
    Host().log = nullptr;
    EXPECT_EQ(lacking.traces, "4|");
    EXPECT_EQ(std::ranges::count(log, '|'), 7) << log;
}

TEST(Player, ReducedPicturesAreAsSharpAsTheyCanBe) {
    TovixSWF::Pixels stripes{CSize(300, 2), {}};
    // The stripes are three pixels wide, black and blue. A row holds 300 pixels, 100 stripes, so
    // the second row starts with black like the first and both rows match.
    for (int i = 0; i < 600; ++i)
        stripes.bgra.insert(stripes.bgra.end(), {BYTE(i / 3 % 2 * 255), 0, 0, 255});
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = TovixSWF::Pack(stripes);
    // A pixel of the picture is 20 units wide and 500 high, so the 300 by 2 pixels fill the 300 by
    // 50 box exactly.
    movie.characters[2] =
        Box(300, 50, {.kind = TovixSWF::Fill::Picture, .matrix = T2DLtScale(20, 500), .bitmap = 1});
    // Reduced to 2 / 3, a stripe is exactly two pixels wide and must keep the full contrast of
    // 255. At 0.6 it is 1.8 pixels and at 0.34 barely more than one, so some mixing is allowed.
    // Even then 300 * 0.34 = 102 pixels cover the whole stage.
    for (const auto& [scale, least] : {std::pair(2 / 3., 255), {0.6, 200}, {0.34, 190}}) {
        movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .matrix = T2DLtScale(scale, 1)}};
        PlayedMovie played(movie);
        const auto  picture = Picture(played);
        int         darkest = 255, lightest = 0;
        for (int x = 2; x < 98; ++x) {
            darkest  = std::min<int>(darkest, PixelOf(*picture, x, 25) & 255);
            lightest = std::max<int>(lightest, PixelOf(*picture, x, 25) & 255);
        }
        EXPECT_GE(lightest - darkest, least) << scale;
    }
}

TEST(Player, TellsWhyAMovieIsNotPlayedWhole) {
    const TempFolder      folder;
    const TovixSWF::Bytes movie  = TovixSWF::Write(ButtonMovie()).value();
    TovixSWF::Bytes       packed = movie;
    packed[0]                    = 'Z';
    WriteFile(folder.Path("whole"), movie);
    WriteFile(folder.Path("cut"), {movie.begin(), movie.end() - 30});
    WriteFile(folder.Path("packed"), packed);
    std::string log;
    // Only what follows the last slash is kept, so the folder of this run does not get into the
    // text. In a line without one, rfind gives npos, which wraps to 0 when 1 is added, and the
    // whole line stays.
    Host().log = [&](std::string_view line) { log.append(line.substr(line.rfind('/') + 1)).append("|"); };
    // Byte 4 is the lowest byte of the length in the header. A length that is a little off, either
    // way, must not count as damage.
    for (const int miscounted : {-1, 1, 100}) {
        TovixSWF::Bytes other = movie;
        other[4] += BYTE(miscounted);
        WriteFile(folder.Path("whole" + std::to_string(miscounted)), other);
        EXPECT_FALSE(TovixSWF::ReadFile(folder.Name("whole" + std::to_string(miscounted)))->damaged)
            << miscounted;
    }
    // The whole movie leaves the log empty and the cut one is still played, so both are taken.
    // From the cut one on the log has a line, so false is expected for the last two whether the
    // log is looked at before or after the call.
    for (const char* name : {"whole", "cut", "packed", "missing"}) {
        TCShockwaveFlash player(CSize(100, 100));
        EXPECT_EQ(player.put_Movie(folder.Name(name)), log.empty() || name == std::string("cut"));
    }
    TovixSWF::Bytes newer                     = movie;
    constexpr BYTE  attributes[]              = {0x44, 0x11, 0};
    // Finds the tag of the file's attributes in the written bytes and changes its flags to 8,
    // which marks scripts in the newer byte code. The place is used without a check, so the writer
    // has to put these three bytes into the file. The movie is still taken and only the log tells
    // of it.
    std::ranges::search(newer, attributes)[2] = 8;
    WriteFile(folder.Path("newer"), newer);
    EXPECT_TRUE(TCShockwaveFlash(CSize(100, 100)).put_Movie(folder.Name("newer")));
    Host().log = nullptr;
    EXPECT_EQ(log, "cut is not played whole: it is damaged or cut off|"
                   "packed cannot be played as a movie: it is packed by LZMA, which is not read|"
                   "missing cannot be played as a movie: there is no such file|"
                   "newer has scripts in the newer byte code, which our player does not run|");
}

TEST(Player, FiresTheEventsOfClipsAndButtons) {
    // The place of a name in each of these lists is the number of its bit in the event mask, so
    // the order must not change.
    const char* const clipEvents[]   = {"keyUp",  "keyDown",   "up",      "down",     "move",
                                        "unload", "frame",     "load",    "dragOver", "out",
                                        "over",   "outside",   "release", "press",    "initialize",
                                        "data",   "construct", "key",     "dragOut"};
    const char* const buttonEvents[] = {"over", "out", "press", "release", "dragOver", "dragOut", "outside"};
    // Gives each name its own bit, 1, 2, 4 and so on, by how many scripts there are already, and a
    // script that traces the name. The key goes with every script.
    const auto        scripts        = [](std::span<const char* const> names, int key) {
        std::vector<TovixSWF::EventScript> all;
        for (const std::string name : names)
            all.push_back({1u << all.size(), key, Compiled("trace('" + name + "')")});
        return all;
    };
    // A press that leaves, returns and is released inside, then one that is released outside, then
    // a pass without a press and two keys. The point inside is (5, 5) in pixels and the one
    // outside (45, 45). The closing Advance reaches the second frame, which removes depth 1 and so
    // brings the unload.
    const auto gestures = [](PlayedMovie& played) {
        const T2DDblPoint in(100, 100), out(900, 900);
        played.MoveMouse(in), played.PressMouse(true), played.MoveMouse(out), played.MoveMouse(in),
            played.PressMouse(false);
        played.PressMouse(true), played.MoveMouse(out), played.PressMouse(false), played.MoveMouse(in),
            played.MoveMouse(out);
        played.PressKey(true, 'a'), played.PressKey(true, 'b'), played.PressKey(false, 'b');
        played.Advance();
        return played.traces;
    };
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = Box(20, 20, {.colour = red});
    movie.characters[2]   = Holding(1);
    movie.characters[3] =
        TovixSWF::Button{{{TovixSWF::Button::Hit | TovixSWF::Button::Over, 1}}, scripts(buttonEvents, 0)};
    movie.timeline.frames.push_back({.changes = {TovixSWF::Remove{1}}});

    // The clip hears the pointer move wherever it is, and both keys go down, but its key event
    // fires for a alone, the key given here.
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .scripts = scripts(clipEvents, 'a')}};
    PlayedMovie clip(movie);
    EXPECT_EQ(
        gestures(clip),
        "initialize|construct|load|move|over|down|press|move|dragOut|move|dragOver|up|release|down|press|"
        "move|dragOut|up|outside|move|over|move|out|keyDown|key|keyDown|keyUp|frame|unload|");

    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 3, .name = "b"}};
    movie.timeline.frames[0].scripts = {Compiled("b.onRelease = function () { trace(this._name) }")};
    // Running through the gestures ends with the button removed, so its looks are tested on a
    // second instance. It has pictures only for hit and over and is clear until the pointer
    // reaches it. In the trace, the b after release comes from the script's own handler, which
    // runs after the button's.
    PlayedMovie button(movie), looks(movie);
    EXPECT_EQ(gestures(button), "over|press|dragOut|dragOver|release|b|press|dragOut|outside|over|out|");
    EXPECT_EQ(PixelOf(*Picture(looks), 5, 5), 0u);
    looks.MoveMouse({100, 100});
    EXPECT_EQ(PixelOf(*Picture(looks), 5, 5), 0xFFFF0000);

    // A disabled button neither fires events nor shows its picture for over.
    movie.timeline.frames[0].scripts = {
        Compiled("b.enabled = false; b.onRelease = function () { trace(this._name) }")};
    PlayedMovie off(movie);
    EXPECT_EQ(gestures(off), "");
    off.MoveMouse({100, 100});
    EXPECT_EQ(PixelOf(*Picture(off), 5, 5), 0u);
}

TEST(HostilePlayer, SpritesThatHoldThemselvesAndEndlessJumpsEnd) {
    TovixSWF::Movie movie = ScriptedMovie("");
    // The sprite holds itself twice, so each level would double the number of clips. The player
    // must freeze while it builds them and can still be drawn afterwards.
    movie.characters[1] =
        TovixSWF::Sprite{{{.changes = {Place{.depth = 1, .id = 1}, Place{.depth = 2, .id = 1}}}}};
    movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 1}};
    PlayedMovie tree(movie);
    EXPECT_TRUE(tree.IsFrozen());
    Picture(tree);

    // Two frames that send the movie back and forth without ever resting. The jumps run while the
    // player is built, so it is frozen before the first Advance.
    movie = ScriptedMovie("gotoAndPlay(2)");
    movie.timeline.frames.push_back({.scripts = {Compiled("gotoAndPlay(1)")}});
    EXPECT_TRUE(PlayedMovie(movie).IsFrozen());
}

TEST(HostilePlayer, ClipsAndDrawingsThatNeverStopEnd) {
    // Each script spends something else without end: clips, edges and fills, attached clips, edges
    // spread over many frames, and two clips that mask each other while an argument removes the
    // one being drawn on.
    for (const char* const script :
         {"while (true) createEmptyMovieClip('c' + n++, n)",
          "while (true) { lineTo(n++ % 90, 5); beginFill(n) }",
          "while (true) { attachMovie('self', 'c', 1); }",
          "onEnterFrame = function () { for (i = 0; i < 9000; ++i) lineTo(Math.random() * 99, i % 99) }",
          "c = createEmptyMovieClip('c', 1); d = c.createEmptyMovieClip('d', 1); c.setMask(d); d.setMask(c);"
          "c.lineTo({valueOf: function () { c.clear(); c.removeMovieClip(); return 9 }}, 9); while (true) "
          "{}"}) {
        TovixSWF::Movie movie = ScriptedMovie(script);
        movie.exports["self"] = 1;
        // Attaches another copy of itself as soon as it is there, so the chain would go on without
        // the loop in the script.
        movie.characters[1]   = TovixSWF::Sprite{{{.scripts = {Compiled("attachMovie('self', 'c', 1)")}}}};
        PlayedMovie played(movie);
        // The limit of 600 frames is there for the script that adds 9000 edges in each frame and
        // comes to no end within one. The others may freeze in the first.
        for (int frame = 0; frame < 600 && !played.IsFrozen(); ++frame) {
            Picture(played);
            played.MoveMouse({100, 100});
            played.Advance();
        }
        EXPECT_TRUE(played.IsFrozen()) << script;
    }
}

TEST(HostilePlayer, HoardedNamesAndHugeJoinsEnd) {
    // Doubling ends at 2^21 = 2097152 characters, the first length not under 2e6, and n is set to
    // 0 on the way. Each frame then gives the long name to one more of the eight clips.
    TovixSWF::Movie movie = ScriptedMovie("for (s = 'x'; s.length < 2e6; n = 0) s += s;"
                                          "onEnterFrame = function () { _root['c' + n++]._name = s }");
    movie.characters[1]   = TovixSWF::Sprite{{{}}};
    for (int i = 0; i < 8; ++i)
        movie.timeline.frames[0].changes.push_back(Place{.depth = i + 1, .id = 1, .name = FormatA("c%d", i)});
    PlayedMovie hoarder(movie);
    // The state is read before each step, so three renames must pass and the fourth freezes the
    // player.
    for (int frame = 0; frame < 8; ++frame) {
        EXPECT_EQ(hoarder.IsFrozen(), frame >= 4);
        hoarder.Advance();
    }

    std::vector<CPoint> zigzag;
    for (int i = 0; i < 20000; ++i)
        zigzag.emplace_back(i * 37 % 100, i * 61 % 97);
    movie               = ScriptedMovie("");
    movie.characters[1] = TovixSWF::Shape{{}, {{{}, {{.width = 60000}}, {Path(0, 0, 1, zigzag)}}}};
    movie.timeline      = Holding(1);
    PlayedMovie scribble(movie);
    Picture(scribble);
    EXPECT_TRUE(scribble.IsFrozen());
}

TEST(HostilePlayer, FieldsWithEndlessOrBrokenTextsEnd) {
    // The text serves as the format, so "%d" becomes the number of the round and makes 9000
    // different faces. Texts without a percent sign are repeated as they are.
    const auto repeated = [](int count, const std::string& text) {
        std::string all;
        for (int i = 0; i < count; ++i)
            all += FormatA(text.c_str(), i);
        return all;
    };
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = OwnFont();
    // Tags without end, words without end, empty paragraphs, then numbers, colours and entities
    // out of range and closing tags that match nothing. The field adds a negative indent and
    // negative leading. Nothing is expected of the result but that playing and drawing it returns.
    for (const std::string& text :
         {repeated(9000, "<font face='face %d'>x"), repeated(90000, "a x"), repeated(30000, "<p>"),
          std::string("&#x110000;&;&#0;&lt<font size='99999999999'>a<font size='-9' color='#'>a</i></p></p"),
          std::string("</b></b></p><font size=>a<p align=>\xFF")}) {
        movie.characters[2] = TovixSWF::TextField{.bounds  = CRect(0, 0, 30, 2000000000),
                                                  .font    = 1,
                                                  .look    = {.wraps = true},
                                                  .align   = TovixSWF::TextField::Justify,
                                                  .indent  = -500,
                                                  .leading = -30000,
                                                  .markup  = true,
                                                  .text    = text};
        movie.timeline      = Holding(2);
        PlayedMovie played(movie);
        Picture(played);
    }
}

TEST(HostilePlayer, TextsThatGrowOrShowThemselvesEnd) {
    // The first script doubles a text in every frame. In the second, the value that a field shows
    // changes the texts of two others whenever it is turned into a string, while the names of the
    // clips go back and forth.
    for (const char* const script :
         {"onEnterFrame = function () { t.text += t.text }",
          "t.text = 'b'; v = {toString: function () { t.text += 'a'; u.text = t.text; return v = this }};"
          "onEnterFrame = function () { s += s + 'a'; t.htmlText = s; t._name = 'x'; x._name = 't' }"}) {
        TovixSWF::Movie movie = ScriptedMovie(script);
        movie.characters[1]   = OwnFont();
        // The fields are bound to texts of fields: t to its own, u to its own, and the third to v,
        // whose toString sets both of them.
        for (int id = 2; const char* const variable : {"t.text", "u.text", "v"})
            movie.characters[id++] = TovixSWF::TextField{.bounds   = CRect(0, 0, 2000, 2000),
                                                         .font     = 1,
                                                         .look     = {.wraps = true},
                                                         .variable = variable,
                                                         .text     = "a"};
        movie.timeline.frames[0].changes = {Place{.depth = 1, .id = 2, .name = "t"},
                                            Place{.depth = 2, .id = 3, .name = "u"},
                                            Place{.depth = 3, .id = 4}};
        PlayedMovie played(movie);
        for (int frame = 0; frame < 100 && !played.IsFrozen(); ++frame) {
            Picture(played);
            played.Advance();
        }
        EXPECT_TRUE(played.IsFrozen()) << script;
    }
}

TEST(HostilePlayer, FieldsMeasuresAndListenersWithoutEndEnd) {
    // Each piece goes into an endless loop in onEnterFrame and puts its cost into calls of the
    // player itself: making and styling fields, measuring ever longer texts, testing and measuring
    // clips, adding listeners.
    for (const char* const script : {"createTextField('t' + n, n++, 0, 0, 9, 9).text = s; f = new "
                                     "TextFormat(s); this['t' + (n - 1)].setTextFormat(f)",
                                     "s += s; t.text = s; t.textWidth", "hitTest(1, 1, true); getBounds(t)",
                                     "Mouse.addListener({a: n++})"}) {
        PlayedMovie played(ScriptedMovie(std::string("s = 'some words'; createTextField('t', -1, 0, 0, 99, "
                                                     "99); onEnterFrame = function () { for (;;) { ") +
                                         script + " } }"));
        for (int frame = 0; frame < 4 && !played.IsFrozen(); ++frame)
            played.Advance();
        EXPECT_TRUE(played.IsFrozen()) << script;
    }
}

TEST(HostilePlayer, DamagedMoviesPlay) {
    // Bytes that can no longer be read are passed over, the rest are played, clicked and drawn.
    // The click at (300, 300) is (15, 15) in pixels, on the button of the second movie, so its
    // script and second frame are reached as well.
    for (const TovixSWF::Movie& good : {PaintedMovie(), ButtonMovie()})
        ForEachDamaged(*TovixSWF::Write(good), 1500, [](const TovixSWF::Bytes& bytes) {
            if (auto movie = TovixSWF::Read(bytes)) {
                PlayedMovie played(std::move(*movie));
                played.MoveMouse({300, 300}), played.PressMouse(true), played.PressMouse(false),
                    played.Advance();
                Picture(played);
            }
        });
}

// ---- Off screen

struct Client : ISwfRenderClient {
    // Keeps the latest frame under its id; an earlier one is let go.
    void OnFrameRendered(Kernel::CPtr<CLtBitmap> frame, unsigned id, const TCSwfFile&, const CSize&,
                         const DWORD*) override {
        frames[id] = frame;
        // Runs a copy, as the call may destroy this client and onFrame with it. Nothing of the
        // client may be touched after it.
        if (const auto act = onFrame)
            act();
    }
    void OnFramesDelivered() override { ++batches; }

    std::map<unsigned, Kernel::CPtr<CLtBitmap>> frames;
    std::function<void()>                       onFrame;
    int                                         batches = 0;
};

struct OffScreenThreads : testing::Test {
    // Takes the place of a host with a message loop. The first two batches are refused, as
    // --refusals gives 1 and 0 before it falls below 0, so the manager has to offer again. After
    // that a batch goes into the slot, and the answer is true only if the slot was empty.
    OffScreenThreads() {
        WriteFile(folder.Path("a.swf"), *TovixSWF::Write(ButtonMovie()));
        manager.SetMainThreadMessageId(7);
        manager.SetMainThreadHandler([this](unsigned message, void* batch) {
            EXPECT_EQ(message, 7u);
            return --refusals < 0 && !mail.exchange(batch);
        });
    }
    // The manager is shared and outlives the test, while its handler holds this. It is stopped
    // first and loses the handler before the slot and the folder go.
    ~OffScreenThreads() override {
        manager.Stop();
        manager.SetMainThreadHandler(nullptr);
        manager.OnRender(nullptr);
    }

    // The host's message loop
    bool PumpUntil(const std::function<bool()>& done) {
        // Takes at most one batch in each round and gives it to the manager on the test's own
        // thread. The condition is asked before every round, so a test may also use it to take
        // samples. With a millisecond of sleep each, 30000 rounds give up after about half a
        // minute or more.
        for (int i = 0; i < 30000 && !done(); ++i, std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            if (void* const batch = mail.exchange(nullptr))
                manager.OnRender(static_cast<SwfRenderManager::Batch*>(batch));
        return done();
    }

    SwfRenderManager&  manager = SwfRenderManager::GetInstance();
    TempFolder         folder;
    // Made from the folder, which must therefore be declared before it.
    const TCSwfFile    file{folder.Name("a.swf")};
    const CSize        size{50, 50};
    // Both are atomic because the handler may run on another thread than the one that empties the
    // slot.
    std::atomic<void*> mail     = nullptr;
    std::atomic<int>   refusals = 2;
};

TEST_F(OffScreenThreads, ClientsGetFramesWithAlphaAndAClickActs) {
    Client         one, two, idle;
    const DWORD    orange = 0xFF8000;
    const unsigned clear  = manager.RenderFile(one, file, size, nullptr),
                   backed = manager.RenderFile(one, file, size, &orange);
    const unsigned empty  = manager.RenderFile(one, file, CSize(0, 10), nullptr);
    const unsigned started =
        manager.RenderFile(one, {file.path, {{u"start", u"a b&c"}}}, CSize(10, 10), nullptr);
    // The same file, size and background are drawn once: the second client gets the same id and
    // later the very same bitmap.
    EXPECT_EQ(manager.RenderFile(two, file, size, nullptr), clear);
    // The empty size is answered too, with a null frame, so four ids arrive. The client that asked
    // for nothing is told of the same number of batches.
    ASSERT_TRUE(PumpUntil([&] { return one.frames.size() == 4; }));
    EXPECT_EQ(idle.batches, one.batches);
    EXPECT_EQ(two.frames[clear], one.frames[clear]);
    EXPECT_FALSE(one.frames[empty]);
    EXPECT_EQ(PixelOf(*one.frames[started], 5, 5), 0xFF00FF00);
    // The movie of 100 pixels is drawn into 50, so (10, 10) shows (20, 20), on the button, and
    // (30, 30) shows (60, 60), beside it. Without a background the button keeps its half alpha and
    // the rest is clear; with one, the rest is solid orange.
    EXPECT_EQ(PixelOf(*one.frames[clear], 10, 10), 0x800000FF);
    EXPECT_EQ(PixelOf(*one.frames[clear], 30, 30), 0u);
    EXPECT_EQ(PixelOf(*one.frames[backed], 30, 30), 0xFFFF8000);
    EXPECT_TRUE(one.frames[clear]->IsTransparent());

    // One client leaves, and the id lives on for the other. The click on the backed frame misses
    // the button, the last one hits it, and only the frame with that id turns to green: each id
    // has a movie of its own.
    manager.Stop(one, clear);
    manager.HandleClick(empty, {0, 0});
    manager.HandleClick(backed, {30, 30});
    manager.HandleClick(clear, {10, 10});
    EXPECT_TRUE(PumpUntil([&] { return PixelOf(*two.frames[clear], 30, 30) == 0xFF00FF00; }));
    EXPECT_EQ(PixelOf(*one.frames[backed], 30, 30), 0xFFFF8000);
}

// A client that takes long gets fewer samples, but its frame goes on at the window's rate.
TEST_F(OffScreenThreads, WindowsDrawWhileClientsAreSlow) {
    TovixSWF::Movie movie = ScriptedMovie("");
    movie.characters[1]   = Box(100, 100, {.colour = green});
    // The first of these frames places the box, the later ones move it on by one pixel each, so
    // the left edge in row 25 shows how far the movie is.
    for (int i = 0; i < 30; ++i)
        movie.timeline.frames.push_back(
            {.changes = {Place{.depth = 1, .move = i > 0, .id = 1, .matrix = At(i, 0)}}});
    WriteFile(folder.Path("moves.swf"), *TovixSWF::Write(movie));
    Client client;
    client.onFrame    = [] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); };
    const unsigned id = manager.RenderFile(client, {folder.Name("moves.swf"), {}}, size, nullptr);
    ASSERT_TRUE(PumpUntil([&] { return client.batches == 1; }));
    int  changes = 0;
    auto before  = std::vector<BYTE>();
    // The condition serves as the sampler: it compares row 25 of the same frame on each round
    // until the third batch. Only two batches arrive in that time, so more than six changes mean
    // that the pixels of a delivered frame go on changing in between. The first sample counts as
    // one, as it is compared with nothing.
    PumpUntil([&] {
        const TovixPixels::View view = client.frames[id]->GetView();
        const std::vector<BYTE> now(view.Row(25), view.Row(25) + 4 * 50);
        changes += now != std::exchange(before, now);
        return client.batches == 3;
    });
    EXPECT_GT(changes, 6);
}

TEST_F(OffScreenThreads, ClientsComeAndGoWhileFramesFlow) {
    // A batch that the manager did not make and that lives on the stack. Handing it in must not
    // free it, nor serve anyone.
    SwfRenderManager::Batch foreign{nullptr};
    for (int round = 0; round < 5; ++round) {
        auto           first = std::make_unique<Client>(), second = std::make_unique<Client>();
        const unsigned id = manager.RenderFile(*first, file, size, nullptr);
        manager.RenderFile(*second, file, size, nullptr);
        // The first client to be served destroys the other and then itself in the middle of a
        // delivery. The second must then be skipped, and its own callback fails the test if it is
        // reached.
        first->onFrame  = [&] { second.reset(), first.reset(); };
        second->onFrame = [] { ADD_FAILURE() << "it is gone"; };
        manager.OnRender(&foreign);
        ASSERT_TRUE(PumpUntil([&] { return !first; }));
        EXPECT_FALSE(manager.IsBusy());
        Client passing;
        // With no client left the request has ended, so asking for the same again starts a new one
        // under the next id.
        EXPECT_EQ(manager.RenderFile(passing, file, size, nullptr), id + 1);
    }
}

TEST(OffScreen, AlphaComesFromBlackAndWhiteAndTheRateFromTheTime) {
    // Each row is a pixel over black, the same over white, and the result. What differs between
    // the two is what shines through: red goes from 0x80 to 0xFF, a difference of 0x7F, so alpha
    // is 0xFF - 0x7F = 0x80, and 0x80 divided by that alpha is full red. In the last row the
    // channels disagree; the result has alpha 0 and the colour over white.
    const DWORD cases[][3] = {{0xFF123456, 0xFF123456, 0xFF123456},
                              {0xFF000000, 0xFFFFFFFF, 0},
                              {0xFF800000, 0xFFFF7F7F, 0x80FF0000},
                              {0xFF001000, 0xFFFF10FF, 0x00FF10FF}};
    for (const auto& words : cases) {
        Kernel::CPtr<CLtBitmap> bitmaps[3];
        // The third bitmap takes the words of index 2 % 2 = 0 and so starts out as the black one,
        // which the result must overwrite.
        for (int i = 0; i < 3; ++i)
            memcpy((bitmaps[i] = Kernel::MakePtr<CLtBitmap>(CSize(1, 1), 32))->GetView().bits, &words[i % 2],
                   4);
        SwfRenderWindow::CalculateAlpha(bitmaps[2], bitmaps[0], bitmaps[1]);
        EXPECT_EQ(memcmp(bitmaps[2]->GetView().bits, &words[2], 4), 0) << std::hex << words[2];
    }
    // The rate falls as drawing takes longer, so that it leaves most of a second free: 16 frames
    // of 20 milliseconds take 320. It stays at 30 for quick movies and is still 1 when a frame
    // takes 400.
    for (const auto& [milliseconds, rate] : {std::pair{0, 30u}, {10, 30u}, {20, 16u}, {400, 1u}})
        EXPECT_EQ(SwfRenderManager::GetFpsAfter(milliseconds), rate);
}

} // namespace
