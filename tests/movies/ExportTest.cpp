/*
 * Exercises a movie exporter through the drawing interface that bitmaps also have, together with
 * the script and tween options that go into a movie. In the usual path a drawing goes in through
 * Object or Box, Show or ShowLast ends its frames, and Save or Read writes movie.swf into the
 * test's folder. The result is then judged in one of two ways: the file is read back and its
 * timelines and characters are compared, or Play draws it and single pixels are probed. Where
 * exact colours are hard to foretell, the same drawing lambda also runs on a CBitmapRC and the two
 * pictures are compared. Coordinates are in units of MoviePixel per stage pixel, which InPixels
 * multiplies in.
 */
#include "tests/support/Movies.h"

#include "TovixGDI/Colours.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/LineStyles.h"
#include "TovixGDI/Meshes.h"
#include "platform/base/Host.h"
#include "platform/gdi/Records.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "platform/pixels/PixelServices.h"
#include "platform/swf/Pixels.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/lines/LineStyleDashed.h"
#include "src/movies/ShockwaveFlash.h"
#include "tests/support/LineKinds.h"
#include "tests/support/Metafiles.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <gmock/gmock.h>

#include <array>
#include <memory>

using namespace test;
using testing::ElementsAre;

namespace {

// Of each frame: "+depth" placed, "~depth" moved, "-depth" removed, "s" a script
std::vector<std::string> Story(const TovixSWF::Sprite& timeline) {
    std::vector<std::string> frames;
    for (const TovixSWF::Frame& frame : timeline.frames) {
        std::string& told = frames.emplace_back();
        // A placement that masks also tells the last depth it clips, so a mask at depth 1 that
        // reaches to depth 5 reads "+1<5". Changes keep the order they have in the file, which is
        // why "+6-1" and "-1+6" are different stories.
        for (const auto& change : frame.changes)
            if (const auto* place = std::get_if<TovixSWF::Place>(&change))
                told += FormatA("%s%d%s", place->move ? "~" : "+", place->depth,
                                place->clipDepth ? FormatA("<%d", *place->clipDepth) : "");
            else
                told += FormatA("-%d", std::get<TovixSWF::Remove>(change).depth);
        // One "s" for each script, after all changes of the frame, so the story does not tell
        // where among the changes a script stood.
        told.append(frame.scripts.size(), 's');
    }
    return frames;
}

// The result points into the timeline, which must outlive it. A frame or change that does not
// exist, or a change that is a removal, throws, so a wrong index fails the test at once. The
// change counts within its frame and is not a depth.
const TovixSWF::Place& Placed(const TovixSWF::Sprite& timeline, int frame = 0, int change = 0) {
    return std::get<TovixSWF::Place>(timeline.frames.at(frame).changes.at(change));
}

// An exported object is nested twice: the main timeline places a sprite, and the first thing in
// that sprite is a second sprite with the drawing itself. The object is counted by its change in
// the first frame. As the result lies inside the movie, callers keep the movie in a variable
// rather than pass a temporary.
const TovixSWF::Sprite& Content(const TovixSWF::Movie& movie, int object = 0) {
    return *movie.Find<TovixSWF::Sprite>(
        *Placed(*movie.Find<TovixSWF::Sprite>(*Placed(movie.timeline, 0, object).id)).id);
}

// Plays a saved file on a stage of the given size, advances by the given frames and returns a 32
// bit picture of what is then seen. The checks do not stop the test, so a picture comes back even
// if the file did not load, and the caller's pixel checks then fail as well.
Kernel::CPtr<CLtBitmap> Play(const CString& file, CSize size, int frames = 0) {
    TCShockwaveFlash player(size);
    const auto       picture = Kernel::MakePtr<CLtBitmap>(size, 32);
    EXPECT_TRUE(player.put_Movie(file));
    player.Advance(frames);
    EXPECT_TRUE(player.Draw(*picture));
    return picture;
}

TEST(MovieExport, OurPlayerShowsATweenedPage) {
    const TempFolder folder;
    WriteFile(folder.Path("page.swf"), tweened::Export());
    const auto picture = Play(folder.Name("page.swf"), tweened::size, 9);
    Show(*picture, "movie-tweened");
    tweened::ExpectPicture(*picture);
}

// Players blur what lies between the pixels of the stage.
TEST(MovieExport, LinesThatBecomePicturesAreSharpOnWholePixels) {
    // One line for each of 42 kinds of line end, and one of several strokes, lie 20 pixels apart.
    // The lines are an even number of pixels wide and centred on a pixel edge, so the first, 2
    // pixels wide at y = 20, should fill rows 19 and 20 wholly.
    constexpr int                                 kinds = 42, apart = 20;
    std::vector<std::unique_ptr<CLineStyleSolid>> styles;
    for (int kind = 1; kind <= kinds; ++kind) {
        styles.push_back(std::make_unique<CLineStyleSolid>(2 * MoviePixel));
        styles.back()->SetFinishLineEnd(LineEnd::Type(kind));
    }
    styles.push_back(std::make_unique<CLineStyleSolid>(8 * MoviePixel));
    styles.back()->SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);

    // There are 43 lines, the last at 43 * 20 = 860. The height of 44 * 20 = 880 leaves it the
    // same room below as the first has above.
    const CSize size(100, apart * (kinds + 2));
    MovieExport movie(InPixels(0, 0, size.cx, size.cy));
    movie.Object(1, {}, [&](CRenderContext& on) {
        int y = 0;
        for (const auto& style : styles) {
            const CPenSession pen(&on, CFillSolid::GetStockBlack(), style.get());
            y += apart * MoviePixel;
            on.LineTo(10 * MoviePixel, y, 60 * MoviePixel, y);
        }
    });
    movie.ShowLast();
    movie.Save();
    const auto picture = Play(movie.folder.Name("movie.swf"), size);
    Show(*picture, "movie-lines");
    const auto colours = ColoursOf(*picture);
    // Column 25 lies between the ends at 10 and 60, so it crosses the plain part of each line. Any
    // grey there means that a picture was resampled between pixels. The mask takes the alpha off
    // before the colours are compared.
    for (int y = 0; y < size.cy; ++y)
        EXPECT_THAT(colours[y * size.cx + 25] & 0xFFFFFF, testing::AnyOf(0, 0xFFFFFF)) << y;
}

TEST(MovieExport, APatternIsSharpInAShapeBetweenThePixels) {
    // The tile is 4 pixels square, with its two left columns black and the other two white.
    const auto  tile = Kernel::MakePtr<CLtBitmap>(CSize(4, 4), 24);
    const CRect half(0, 0, 2, 4);
    tile->Clear(0xFFFFFF);
    Kernel::ClearImage(*tile, 0xFF000000, &half);
    CFillBitmap stripes;
    stripes.SetBitmapForFill(tile);
    // The three points are the middle of the tile, the middle of its right edge and the middle of
    // its top edge. They make one tile pixel as large as one stage pixel and start the pattern at
    // the origin, so column x is black where x % 4 is 0 or 1.
    stripes.SetControlsForTiling({2 * MoviePixel, 2 * MoviePixel}, {4 * MoviePixel, 2 * MoviePixel},
                                 {2 * MoviePixel, 0});
    MovieExport movie;
    movie.Object(1, {}, [&](CRenderContext& on) {
        const CBrushSession brush(&on, &stripes, CTransparency::GetNull());
        CRect               box = InPixels(10, 10, 90, 90);
        // Only the outline moves, by part of a pixel. The pattern has its own controls and must
        // stay on the pixel grid, though the shape around it does not.
        box.OffsetRect(MoviePixel / 3, MoviePixel / 2);
        on.Ellipse(box);
    });
    movie.ShowLast();
    movie.Save();
    const auto colours = ColoursOf(*Play(movie.folder.Name("movie.swf"), CSize(100, 100)));
    // Row 50 from 20 to 79 lies well within the ellipse, away from its soft edge. Column 20 must
    // be black and column 22 white, with nothing between the two.
    for (int x = 20; x < 80; ++x)
        EXPECT_EQ(colours[50 * 100 + x] & 0xFFFFFF, x % 4 < 2 ? 0u : 0xFFFFFFu) << x;
}

TEST(MovieExport, FramesPlaceMoveAndRemove) {
    MovieExport     movie;
    MotionTransform fading;
    // The last argument is the alpha, so the object turns towards this red while it fades out.
    fading.endColour = CRGBColour(RGB(90, 0, 0), {}, 0, 0);
    // Depths in the file are one more than positions in the list: object 0 is at depth 1, and the
    // mask that reaches to position 4 clips up to depth 5. The mask depth applies to what is drawn
    // after it, so -1 has to end it before the next box.
    movie.context.SetMaskDepth(4, 0);
    movie.Box(0);
    movie.context.SetMaskDepth(-1, 0);
    movie.Box(1, fading);
    movie.Box(77);                               // not in the list
    movie.Object(2, {}, [](CRenderContext&) {}); // draws nothing
    // Three frames in one call: the fading object is placed in the first and moved in the other
    // two, while the mask, which does not change, is told only once.
    movie.context.EndAnimationFrame(nullptr, false, 3, true, true);
    // Nothing was drawn since the last frame, so this one removes both objects, which gives
    // "-1-2".
    movie.Show();
    movie.Box(0); // back, unchanged
    movie.Show();

    // While morph drawing is on, each EndMorphDrawStep closes one look of the object. The two
    // squares become two steps at depths 6 and 7, and the third of the three frames has no change
    // because the last step simply stays.
    movie.context.SetMorphDrawing(true);
    movie.Object(5, {}, [&](CRenderContext& on) {
        const CBrushSession brush(&on, RGB(0, 0, 0));
        for (const int side : {10, 20}) {
            on.Rectangle(InPixels(0, 0, side, side));
            movie.context.EndMorphDrawStep();
        }
    });
    movie.Show(3);
    // After an abort no more frames are added: the story has 3 + 1 + 1 + 3 = 8 entries and none
    // from the five asked for next.
    movie.context.SetAbort();
    movie.Show(5);

    const TovixSWF::Sprite timeline = movie.Read().timeline;
    EXPECT_THAT(Story(timeline), ElementsAre("+1<5+2s", "~2", "~2s", "-1-2", "+1<5", "+6-1", "-6+7", ""));
    // The second of three frames stands a third of the way: 90 / 3 = 30 is added to red, and the
    // alpha is multiplied by 256 * 2 / 3, about 171. The pairs of allowed values leave room for
    // rounding either way.
    EXPECT_THAT(Placed(timeline, 1).colours->add, ElementsAre(testing::AnyOf(29, 30), 0, 0, 0));
    EXPECT_THAT(Placed(timeline, 1).colours->multiply, // so that what is half transparent fades as slowly
                ElementsAre(256, 256, 256, testing::AnyOf(171, 172)));
    EXPECT_EQ(Placed(timeline, 4).name, "object0");
}

TEST(MovieExport, AMorphHoldsItsLastStepBeneathWhatLiesAboveIt) {
    MovieExport movie;
    // Object 1 has three positions in the list, so its steps can use depths 1 to 3 while object 2
    // keeps depth 4 above them. Without the repeats a later step would have no depth of its own
    // below object 2.
    movie.order = {1, 1, 1, 2};
    MotionTransform moving;
    moving.endX = 50 * MoviePixel;
    // The first round has two steps in four frames: step one at depth 1, then step two at depth 2,
    // which is held and moved until the round ends. The second round has one step, which replaces
    // it at depth 3. Object 2 is drawn in both rounds but placed once, as it does not change.
    for (const int steps : {2, 1}) {
        movie.context.SetMorphDrawing(true);
        movie.Object(1, moving, [&](CRenderContext& on) {
            const CBrushSession brush(&on, RGB(0, 0, 0));
            for (int step = 1; step <= steps; ++step) {
                on.Rectangle(InPixels(0, 0, 10 * step, 10));
                movie.context.EndMorphDrawStep();
            }
        });
        movie.context.SetMorphDrawing(false);
        movie.Box(2);
        movie.Show(4);
    }
    // The held step shows as "~" and not as an empty frame because the object moves during the
    // run.
    EXPECT_THAT(Story(movie.Read().timeline),
                ElementsAre("+1+4", "-1+2", "~2", "~2", "-2+3", "~3", "~3", "~3"));
}

TEST(MovieExport, EachMaskEndsAtItsOwnLastShape) {
    MovieExport         movie;
    const T2DPolyCurve  oval = tweened::Oval(InPixels(0, 0, 50, 50));
    const CBrushSession brush(&movie.context, RGB(0, 0, 0));
    movie.Object(0, {}, [&](CRenderContext& on) {
        {
            // The sessions end their clips at the closing braces, so the braces decide which
            // shapes each mask covers. The outer mask at depth 1 covers the inner mask, its shape
            // and the shape after it, which makes "<4"; the inner one at depth 2 covers only the
            // shape at depth 3.
            const ClipAreaSession outer(on, oval, nullptr);
            const T2DPolyPolygon  noMask(oval.GetBBox());
            // A clip to the plain bounding box cuts nothing off these ovals and takes no depth in
            // the expected story. It is pushed on the device and must be popped there, between the
            // ends of the inner and outer sessions, to keep the pairs nested.
            on.GetDevice()->PushClipArea(&noMask, nullptr);
            {
                const ClipAreaSession inner(on, oval, nullptr);
                on.PolyCurve(oval);
            }
            on.GetDevice()->PopClipArea();
            on.PolyCurve(oval);
        }
        on.PolyCurve(oval);
        // This clip is still open when the object ends. No shape follows it here, so it ends at
        // its own depth, "+6<6". It goes on into the next object, where the mask is placed anew as
        // "+1<2" and covers the box at depth 2.
        on.PushClipCurveArea(oval);
    });
    movie.Box(1);
    movie.context.PopClipArea();
    movie.Show();
    const TovixSWF::Movie read = movie.Read();
    EXPECT_THAT(Story(Content(read)), ElementsAre("+1<4+2<3+3+4+5+6<6"));
    EXPECT_THAT(Story(Content(read, 1)), ElementsAre("+1<2+2"));
}

TEST(MovieExport, WhatShapesCannotHoldBecomesAPictureOfTheSame) {
    MovieExport movie(InPixels(1000, 2000, 1100, 2100)); // a page that does not start at the origin
    movie.Object(0, {}, [](CRenderContext& on) {
        const CTransformSession moved(&on, T2DLtTranslate(1000 * MoviePixel, 2000 * MoviePixel));
        const CLineStyleDashed  dashes(6 * MoviePixel, 50, 1);
        const CFillSolid        ink(RGB(200, 0, 0));
        const CPenSession       pen(&on, &ink, &dashes);
        const CBrushSession     brush(&on, RGB(0, 0, 200));
        T2DPolyPolygon          frame(InPixels(5, 5, 95, 55));
        // The second rectangle joins the same figure and becomes a hole: (20, 30) is filled and
        // (50, 30), inside the hole, stays white.
        on.PolyPolygon(frame += InPixels(35, 20, 65, 40));
        T2DArrayPoint hook(InPixels(10, 65, 90, 95), false);
        // Without its last corner the open rectangle is a hook of three points. A brush is
        // selected too, but a line of this kind must neither be filled nor closed.
        hook.pop_back();
        on.PolyLine(hook);

        const CLineStyleDashed fine(MoviePixel, 800, 1);
        const CPenSession      thin(&on, &ink, &fine);
        T2DArrayPoint          rule;
        // At half a pixel below 88, the middle of a line one pixel wide lies in the middle of row
        // 88, so the line covers that row alone.
        for (const int x : {10, 80})
            rule.emplace_back(x * MoviePixel, 88 * MoviePixel + MoviePixel / 2);
        on.PolyLine(rule);
    });
    movie.Show();
    movie.Save();
    const auto colours = ColoursOf(*Play(movie.folder.Name("movie.swf"), {100, 100}));
    const auto at      = [&](int x, int y) { return colours.at(y * 100 + x) & 0xFFFFFF; };
    // The last two probes guard the hook. The centre of its rectangle, (50, 80), lies on the line
    // that would close it, and (70, 75) must not have taken the brush's blue.
    EXPECT_THAT((std::array{at(20, 30), at(50, 30), at(50, 65), at(70, 75), at(50, 80)}),
                ElementsAre(RGB(0, 0, 200), 0xFFFFFFu, RGB(200, 0, 0), 0xFFFFFFu, 0xFFFFFFu));
    EXPECT_NE(at(12, 88), 0xFFFFFFu);
}

TEST(MovieExport, LinesKeepToTheirSideOfTheShape) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        CLineStyleSolid wide(20 * MoviePixel);
        wide.SetAlignInner();
        const CFillSolid  ink(RGB(200, 0, 0));
        const CPenSession pen(&on, &ink, &wide);
        on.Rectangle(InPixels(20, 20, 80, 80));
    });
    movie.Show();
    movie.Save();
    const auto colours = ColoursOf(*Play(movie.folder.Name("movie.swf"), {100, 100}));
    const auto at      = [&](int x, int y) { return colours.at(y * 100 + x) & 0xFFFFFF; };
    // The line is 20 pixels wide and wholly inside the outline, so on the left it covers 20 to 40.
    // If it were centred on the edge it would cover 10 to 30, and then (15, 50) would be red and
    // (37, 50) white.
    EXPECT_THAT((std::array{at(15, 50), at(25, 50), at(37, 50), at(50, 50)}),
                ElementsAre(0xFFFFFFu, RGB(200, 0, 0), RGB(200, 0, 0), 0xFFFFFFu));
}

TEST(MovieExport, LinesBehindTheirFillStayBehindIt) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        CLineStyleSolid wide(20 * MoviePixel);
        // The line goes first and the fill covers its inner half. Centred on the ellipse's edge at
        // x = 20 it spans 10 to 30, of which only 10 to 20 stays in view: 13 is red and 24 yellow.
        wide.SetDrawnBeforeFill(1);
        const CFillSolid    ink(RGB(200, 0, 0));
        const CPenSession   pen(&on, &ink, &wide);
        const CBrushSession yellow(&on, RGB(250, 200, 0));
        on.Ellipse(InPixels(20, 20, 80, 80));
        // The same pen and brush are still selected, so the glyph has the wide line too. The probe
        // at (9, 90) lies within the square and must show the fill, not the line.
        const CFontSession font(&on, CGDIFont(u"DejaVu Sans", -20 * MoviePixel));
        on.TextOutW(InPixels(2, 98, 0, 0).TopLeft(), u"\u25A0"); // a black square
    });
    movie.Show();
    movie.Save();
    const auto picture = Play(movie.folder.Name("movie.swf"), {100, 100});
    Show(*picture, "movie-line-behind");
    const auto colours = ColoursOf(*picture);
    const auto at      = [&](int x, int y) { return colours.at(y * 100 + x) & 0xFFFFFF; };
    EXPECT_THAT((std::array{at(13, 50), at(24, 50), at(50, 50), at(9, 90)}),
                ElementsAre(RGB(200, 0, 0), RGB(250, 200, 0), RGB(250, 200, 0), RGB(250, 200, 0)));
}

// Lists the width of each bitmap character in the order of the movie's characters. An empty list
// is how the tests tell that a drawing stayed in shapes, which remain sharp when the movie is
// enlarged.
std::vector<int> WidthsOfPictures(const TovixSWF::Movie& movie) {
    std::vector<int> widths;
    for (const auto& [id, character] : movie.characters)
        if (const auto* const picture = std::get_if<TovixSWF::Bitmap>(&character))
            widths.push_back(picture->size.cx);
    return widths;
}

TEST(MovieExport, TranslucentLinesStaySharpAndAreNoDarkerWhereTheyCross) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        const auto            at = [](int x, int y) { return CPoint(x * MoviePixel, y * MoviePixel); };
        const CFillSolid      ink(RGB(200, 0, 0));
        const CLineStyleSolid wide(10 * MoviePixel);
        T2DCurve              loop; // crosses itself at (50, 28)
        loop.StartCurve(at(10, 10));
        loop.AddCubic(at(150, 60), at(-50, 60), at(90, 10));
        // An opacity of 102 is 40 percent. The loop is drawn once with that and once opaque, 50
        // pixels lower, so that both can be probed at the same places.
        for (const int opacity : {102, 255}) {
            const CTransparencyFlat flat(opacity);
            const CPenSession       pen(&on, CGDIPen(&ink, &flat, &wide));
            const CTransformSession moved(&on, T2DLtTranslate(0, opacity == 255 ? 50 * MoviePixel : 0));
            on.Curve(loop);
        }
    });
    movie.Show();
    EXPECT_THAT(WidthsOfPictures(movie.Read()), testing::IsEmpty());
    const auto picture = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
    Show(*picture, "movie-translucent-lines");
    for (const CPoint at : {CPoint(15, 12), CPoint(50, 28)}) {
        // Over white, red becomes 0.6 * 255 + 0.4 * 200 = 233 and the other channels 0.6 * 255 =
        // 153. The line crosses itself at the second point; painted twice there it would be about
        // (220, 92, 92).
        EXPECT_EQ(GetColour(*picture, at.x, at.y), RGB(233, 153, 153)) << at.x;
        EXPECT_EQ(GetColour(*picture, at.x, at.y + 50), RGB(200, 0, 0)) << at.x;
    }
}

// A movie is enlarged to its window.
TEST(MovieExport, DashedDoubleAlignedAndPointedLinesAreShapes) {
    const CLineStyleDashed dashed(3 * MoviePixel, 300, 200);
    CLineStyleSolid        twin(9 * MoviePixel), aligned(6 * MoviePixel), arrow(3 * MoviePixel);
    twin.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
    aligned.SetAlignInner();
    arrow.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    const auto draw = [&](CRenderContext& on) {
        int left = 0;
        // Four styles with two opacities each make eight cells of 50 pixels, which fill the 400
        // pixels of the stage. Each cell has a closed outline and an open line, so that corners as
        // well as ends are drawn.
        for (const CLineStyle* const style :
             std::initializer_list<const CLineStyle*>{&dashed, &twin, &aligned, &arrow})
            for (const int opacity : {255, 102}) {
                const CFillSolid        ink(RGB(200, 0, 0));
                const CTransparencyFlat flat(opacity);
                const CPenSession       pen(&on, CGDIPen(&ink, opacity == 255 ? nullptr : &flat, style));
                const CTransformSession moved(&on, T2DLtTranslate(left * MoviePixel, 0));
                on.Rectangle(InPixels(10, 10, 40, 40));
                on.LineTo(InPixels(10, 60, 0, 0).TopLeft(), InPixels(35, 80, 0, 0).TopLeft());
                left += 50;
            }
    };
    constexpr CRect stage = InPixels(0, 0, 400, 100);
    MovieExport     movie(stage);
    movie.Object(0, {}, draw);
    movie.Show();
    EXPECT_THAT(WidthsOfPictures(movie.Read()), testing::IsEmpty());
    const auto played = Play(movie.folder.Name("movie.swf"), CSize(400, 100));
    Show(*played, "movie-lines-of-all-kinds");
    CBitmapRC wanted;
    wanted.Create(CSize(400, 100), CBitmapRC::Depth32, stage);
    wanted.Clear(0xFFFFFFFF);
    // The bitmap gets the very same calls and serves as the measure, so no colours or edges of the
    // styles are written down here.
    draw(wanted);
    EXPECT_LE(WrongPixels(*played, *wanted.GetBitmap(), 60), 0.5);
}

TEST(MovieExport, LinesFarBeyondTheStageAndEndlessRunsEndSoon) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        const CFillSolid       ink(RGB(200, 0, 0));
        const CLineStyleDashed dashed(3 * MoviePixel, 300, 200);
        const CPenSession      pen(&on, CGDIPen(&ink, &dashed));
        // The line runs almost level and passes x = 0 at the middle of its height, 50 pixels down,
        // so it does cross the stage. Dashes for its whole length would make a huge file; only
        // those near the stage may be stored.
        on.LineTo(CPoint(-1'000'000'000, 0), CPoint(1'000'000'000, 100 * MoviePixel));
    });
    movie.Show();
    EXPECT_LT(movie.Save().size(), 10'000u);
    CBitmapRC paper;
    paper.Create(CSize(100, 100), CBitmapRC::Depth32);
    paper.Clear(0xFFFFFFFF);
    // A small file alone would also come from dropping the line, so the page must differ from
    // blank paper.
    EXPECT_GT(WrongPixels(*Play(movie.folder.Name("movie.swf"), CSize(100, 100)), *paper.GetBitmap()), 0.5);
    // The error flag is checked before the endless run too, so that the error found after it can
    // only come from the two billion frames.
    EXPECT_FALSE(movie.context.HadError());
    movie.Show(2'000'000'000);
    EXPECT_TRUE(movie.context.HadError());
}

TEST(MovieExport, DashedLinesScrollInFromFarBelow) {
    MovieExport     movie;
    MotionTransform up;
    // Start and end are alike, so the object does not move but lies 2000 pixels higher throughout.
    // The line drawn at 2050 appears in row 50, and whatever leaves out dashes beyond the stage
    // must count this shift in.
    up.startY = up.endY = -2000 * MoviePixel;
    movie.Object(0, up, [](CRenderContext& on) {
        const CFillSolid       ink(RGB(200, 0, 0));
        const CLineStyleDashed dashed(4 * MoviePixel, 300, 100);
        const CPenSession      pen(&on, CGDIPen(&ink, &dashed));
        on.LineTo(InPixels(0, 2050, 0, 0).TopLeft(), InPixels(100, 2050, 0, 0).TopLeft());
    });
    movie.Show();
    movie.Save();
    const auto played = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
    int        red    = 0;
    for (int x = 0; x < 100; ++x)
        red += GetColour(*played, x, 50) == RGB(200, 0, 0);
    // Dash and gap stand as 300 to 100, so three quarters of the 100 pixels in the row are red.
    // The margin allows for where the pattern starts and for soft edges.
    EXPECT_NEAR(red, 75, 10);
}

TEST(MovieExport, PicturesAreNoLargerThanPlayersTake) {
    constexpr CRect page = InPixels(0, 0, 1500, 15);
    MovieExport     movie(page);
    // Both drawings would be wider than 8191 pixels. With three stages on each side the gradient
    // spans 7 * 1500 = 10500 pixels, and the strip has 10000 of its own, so both must be stored
    // with fewer pixels and stretched when shown.
    movie.Object(0, {}, [&](CRenderContext& on) {
        CFillEllipse round;
        round.SetDefaultControls(page);
        const CBrushSession brush(&on, &round, nullptr);
        on.Rectangle(InPixels(-9000, -5, 9000, 10)); // of which three stages on each side may be seen
        CLtBitmap strip(CSize(10000, 2), 24);
        strip.Clear(RGB(0, 0, 200));
        const CRect half(0, 0, 5000, 2);
        strip.Clear(RGB(200, 0, 0), &half);
        on.DrawBitmap(&strip, InPixels(0, 10, 1500, 15));
    });
    movie.Show();
    EXPECT_THAT(WidthsOfPictures(movie.Read()), ElementsAre(testing::Le(8191), testing::Le(8191)));
    const auto picture = Play(movie.folder.Name("movie.swf"), CSize(1500, 15));
    Show(*picture, "movie-large-pictures");
    // The strip changes colour in its middle, which falls on 750 of the 1500 pixels shown. Red at
    // 740 and blue at 760 prove that it was scaled as a whole and not cut off at the limit.
    EXPECT_EQ(GetColour(*picture, 740, 12), RGB(200, 0, 0));
    EXPECT_EQ(GetColour(*picture, 760, 12), RGB(0, 0, 200));
    EXPECT_EQ(GetColour(*picture, 5, 5), RGB(255, 255, 255));
    EXPECT_NE(GetColour(*picture, 750, 5), RGB(255, 255, 255));
}

TEST(MovieExport, WhatRunsFarOffTheStageIsAPictureOfAFewStages) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        const auto        fading = CGDIBrush::CreateLinearFillBrush(InPixels(0, 0, 100, 100), 0, 0xFFFFFF);
        const CFillSolid  ink(RGB(200, 0, 0));
        CLineStyleSolid   wide(20 * MoviePixel);
        // The pen's transparency is a gradient, which makes the line a picture instead of a shape.
        const CGDIPen     pen(&ink, fading->GetFill(), &wide);
        const CPenSession session(&on, pen);
        on.LineTo(InPixels(-3000, -3000, 0, 0).TopLeft(), InPixels(0, 0, 3000, 3000).BottomRight());
    });
    movie.Show();
    // The line spans 6000 pixels each way, but the picture holds about three stages on each side
    // of the stage: 300 + 100 + 300 = 700 pixels, with some room for the width of the line.
    EXPECT_THAT(WidthsOfPictures(movie.Read()),
                ElementsAre(testing::AllOf(testing::Gt(100), testing::Le(750))));
}

TEST(MovieExport, BentPicturesKeepTheirOutlineAndLinesTheirPressure) {
    MovieExport movie;
    movie.Box(0, {}, InPixels(0, 0, 100, 100));
    movie.Object(1, {}, [](CRenderContext& on) {
        {
            const CRect box = InPixels(10, 10, 90, 60);
            CWarpMesh   mesh;
            mesh.Create(1, 1, box, true);
            mesh.SetWarpFill(true);
            // Nodes are placed in fractions of the box. The corner at (0, 0) goes to 0.3 of the
            // width and 0.4 of the height, that is from (10, 10) to (34, 30), so the point (14,
            // 14) is no longer covered and shows the blue box beneath.
            for (T2DMesh_Node* node : mesh.GetNodes())
                if (node->IsJunction() && node->GetPosition() == T2DDblPoint(0, 0))
                    mesh.MoveNode(node, {0.3, 0.4});
            CLtBitmap picture(CSize(80, 50), 24);
            picture.Clear(RGB(0, 200, 0));
            const CMeshSession bent(&on, &mesh);
            on.DrawBitmap(&picture, box);
        }
        // The pressure rises evenly from 0 to 1 along the line and scales the width alone, so the
        // red stays opaque. At x = 20 the line is 20 * 1/8 = 2.5 pixels wide and misses row 86; at
        // x = 84 it is about 18.5 pixels wide and covers it.
        auto rising = std::make_unique<T2DDblCurve>();
        rising->StartCurve({0, 0});
        rising->AddLine({1, 1});
        auto profile = std::make_unique<CPressureProfile>(std::move(rising), CString());
        profile->SetScaleWidth(1);
        profile->SetScaleOpacity(0);
        CLineStyleSolid wedge(20 * MoviePixel);
        wedge.AssignPressureProfile(std::move(profile));
        const CFillSolid  ink(RGB(200, 0, 0));
        const CPenSession pen(&on, &ink, &wedge);
        T2DArrayPoint     line;
        for (const int x : {10, 90})
            line.emplace_back(x * MoviePixel, 80 * MoviePixel);
        on.PolyLine(line);
    });
    movie.Show();
    movie.Save();
    const auto colours = ColoursOf(*Play(movie.folder.Name("movie.swf"), {100, 100}));
    const auto at      = [&](int x, int y) { return colours.at(y * 100 + x) & 0xFFFFFF; };
    EXPECT_THAT((std::array{at(14, 14), at(70, 45), at(20, 86), at(84, 86)}),
                ElementsAre(RGB(0, 0, 200), RGB(0, 200, 0), RGB(0, 0, 200), RGB(200, 0, 0)));
}

TEST(MovieExport, TransparencyInksAndClipsLookAsOnABitmap) {
    const auto press = Kernel::MakePtr<CGDIColourTransform>();
    press->SetLogColSpaceCmyk(u"default_cmyk.icc");
    press->SetDestinationProfile(u"sRGB.icc", false);
    // Without the CMYK conversion the comparisons below would say nothing about inks, so the test
    // stops here if the profiles did not load.
    ASSERT_TRUE(press->HasCmykTransform());

    const CRect             box = InPixels(10, 10, 90, 90);
    const CCMYKColour       ink(MakeKymc(220, 0, 110, 0));
    const CRGBColour        faint(RGB(200, 0, 0), {}, 0, 100);
    const CTransparencyFlat half(128);
    // Takes the fill by value and returns the changed copy. Colour gradients get the given first
    // colour and blue as their stops in place of the default ones; transparencies keep their
    // default ramp and ignore the colour.
    const auto              laidOut = [&](auto fill, const CColour& first) {
        fill.SetDefaultControls(box);
        if (!fill.IsTransparency()) {
            fill.Clear();
            fill.Add(first, 0);
            fill.Add(CRGBColour(RGB(0, 0, 200)), GradientEnd);
        }
        return fill;
    };
    const CFillSolid  solid(ink), faintSolid(faint);
    const CFillLinear linear = laidOut(CFillLinear(), ink);
    const auto        round = laidOut(CFillEllipse(), ink), faintRound = laidOut(CFillEllipse(), faint);
    const auto        fading  = laidOut(CTransparencyLinear(), ink);
    CFillLinear       stripes = linear;
    stripes.SetControls(T2DDblPoint(0, 0), T2DDblPoint(30 * MoviePixel, 0));
    stripes.SetRepeat(true);
    CFillLinear  step = linear;
    CFillEllipse blank;
    // Both fills are degenerate on purpose: the linear gradient has the same start and end, and
    // the elliptical one has all three of its points in one place, so neither has a length to
    // spread its colours over.
    step.SetControls(T2DDblPoint(box.CenterPoint()), T2DDblPoint(box.CenterPoint()));
    blank.SetControls(step.GetStart(), step.GetStart(), step.GetStart());

    using Drawing     = std::function<void(CRenderContext&)>;
    const auto filled = [&](const CFill& fill, const CFill* transparency) -> Drawing {
        // The transparency is copied because the parameter is gone when the drawing runs. The fill
        // is held by reference, so callers must pass a named fill that outlives the list of
        // drawings, not a temporary.
        return [&, transparency](CRenderContext& on) {
            const CBrushSession brush(&on, &fill, transparency);
            on.Rectangle(box);
        };
    };
    const auto clipped = [&](const T2DArrayPoint& area) -> Drawing {
        // The area is copied, as the caller passes a temporary that ends before the drawing is
        // run.
        return [&, area](CRenderContext& on) {
            const ClipAreaSession inside(on, area);
            filled(solid, nullptr)(on);
        };
    };
    const Drawing drawings[] = {filled(solid, &half),
                                filled(faintSolid, &half),
                                filled(faintSolid, &fading),
                                filled(linear, &half),
                                filled(stripes, nullptr),
                                filled(step, nullptr),
                                [&](CRenderContext& on) {
        // The solid fill lies beneath so that what the degenerate ellipse leaves uncovered shows
        // the ink and not the paper.
        filled(solid, nullptr)(on);
        filled(blank, nullptr)(on);
                                },
                                filled(round, &half),
                                filled(faintRound, nullptr),
                                filled(faintRound, &fading),
                                clipped(T2DArrayPoint(InPixels(30, 0, 60, 50), true)),
                                [&](CRenderContext& on) {
        CCMYKBitmap picture(8, 8, 32);
        // Each of the 64 pixels holds the same ink as above: 0xDC is 220 and 0x6E is 110. The
        // picture and the fills must therefore go through the same conversion.
        SetWords(picture, Words(64, 0x006E00DC));
        on.DrawBitmap(&picture, box);
    },
                  [&](CRenderContext& on) {
        on.PushShade(40);
        filled(linear, nullptr)(on);
        on.PopShade();
    },
        [&](CRenderContext& on) {
        on.PushPaperTexture(&fading, 0);
        filled(solid, nullptr)(on);
        on.PopPaperTexture();
        }};
    for (int number = 0; const Drawing& draw : drawings) {
        MovieExport movie;
        // The movie and the bitmap both need the transform before anything is drawn; if only one
        // had it, the inks would differ for reasons that have nothing to do with the export.
        movie.context.SetColourTransform(press.get());
        movie.Object(0, {}, draw);
        movie.Show();
        movie.Save();
        CBitmapRC wanted;
        wanted.Create({100, 100}, CBitmapRC::Depth32, InPixels(0, 0, 100, 100));
        wanted.Clear(0xFFFFFFFF);
        wanted.SetColourTransform(press.get());
        draw(wanted);
        EXPECT_LT(WrongPixels(*Play(movie.folder.Name("movie.swf"), {100, 100}), *wanted.GetBitmap(), 12), 2)
            << "drawing " << number;
        ++number;
    }
}

TEST(MovieExport, ThinPicturesAndStretchedBrushStrokesAreWhole) {
    const auto drawThin = [](CRenderContext& on, CSize size, const CRect& box) {
        CLtBitmap picture(size, 24);
        picture.Clear(RGB(0, 160, 90));
        // Only the first pixel is red, so a picture that is one pixel high or wide also shows
        // whether its pixels are in the right order and reach its edges. The picture of a single
        // pixel is all red.
        const CRect first(0, 0, 1, 1);
        picture.Clear(RGB(200, 0, 0), &first);
        on.DrawBitmap(&picture, box);
    };
    const auto draw = [&](CRenderContext& on) {
        drawThin(on, {8, 1}, InPixels(5, 5, 45, 25));
        drawThin(on, {1, 8}, InPixels(55, 5, 75, 45));
        drawThin(on, {1, 1}, InPixels(80, 5, 95, 45));
        // The scale turns the rectangle into 16 to 84 across and 60 to 90 down, which fits on the
        // page, and stretches the brush stroke along with it: twice as wide one way and half the
        // other.
        const CTransformSession stretched(&on, T2DLtScale(2, 0.5));
        const CPenSession       pen(&on, CFillSolid::GetStockBlack(), MakeInkStroke(12. * MoviePixel).get());
        on.Rectangle(InPixels(8, 120, 42, 180));
    };
    MovieExport movie;
    movie.Object(0, {}, draw);
    movie.Show();
    movie.Save();
    CBitmapRC wanted;
    wanted.Create({100, 100}, CBitmapRC::Depth32, InPixels(0, 0, 100, 100));
    wanted.Clear(0xFFFFFFFF);
    draw(wanted);
    const auto shown = Play(movie.folder.Name("movie.swf"), {100, 100});
    Show(*shown, "movie-thin");
    EXPECT_LT(WrongPixels(*shown, *wanted.GetBitmap(), 12), 1);
}

TEST(MovieExport, ButtonsAndClipsRunTheirScriptsInOurPlayer) {
    MovieExport     movie;
    MotionTransform button, clip;
    button.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Release, u"trace('[{TEXT|p|released||}]')",
                                           0);
    // Buttons have no load event, so this script cannot be kept. It must appear as the one warning
    // and never among the traces.
    button.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Load, u"trace('buttons never load')", 0);
    clip.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Press, u"trace(this)", 0);
    clip.scriptOptions.SetSourceForEvent(CScriptOptions::Event_KeyPress, u"trace('key')", 'k');
    movie.Object(1, clip, [](CRenderContext& on) {
        const CPenSession pen(&on, RGB(0, 0, 0), 6 * MoviePixel);
        T2DArrayPoint     hook(InPixels(60, 60, 90, 90), false);
        hook.pop_back();
        on.PolyLine(hook);
    });
    movie.context.SetButtonDrawing(true);
    movie.Object(0, button, [&](CRenderContext& on) {
        // Each step is one look of the button: green at rest, then red under the mouse. No third
        // look is given for the pressed state.
        for (const COLORREF colour : {RGB(0, 200, 0), RGB(200, 0, 0)}) {
            const CBrushSession brush(&on, colour);
            on.Rectangle(InPixels(0, 0, 50, 50));
            movie.context.EndButtonDrawStep();
        }
    });
    movie.ShowLast();
    EXPECT_THAT(movie.context.GetMotionDevice()->GetOutputWarnings(),
                ElementsAre(u"A script (a button has no such event) could not be put into the movie."));
    movie.Save();

    TCShockwaveFlash player({100, 100});
    CStringArray     traces;
    // The listener is set before the movie is loaded, so that no trace from its start is missed.
    player.OnTrace([&](const CString& text) { traces.push_back(text); });
    ASSERT_TRUE(player.put_Movie(movie.folder.Name("movie.swf")));
    // The first click falls in the empty part of the hook and must run nothing; the second hits
    // its line and the third the button. Of the keys only 'k' has a script. Together with "done"
    // from the movie itself that makes four traces.
    for (const CPoint point : {CPoint(70, 80), CPoint(70, 61), CPoint(20, 20)})
        player.OnLButtonDown(point), player.OnLButtonUp(point);
    player.OnKeyDown('j'), player.OnKeyDown('k');
    EXPECT_THAT(traces, ElementsAre(u"done", u"_level0.object1._subobject", u"released", u"key"));
    const auto shown = [&] {
        CLtBitmap picture(CSize(100, 100), 32);
        EXPECT_TRUE(player.Draw(picture));
        // Index 1010 is row 10, column 10 of a picture 100 pixels wide, a point inside the button.
        return ColoursOf(picture).at(1010) & 0xFFFFFF;
    };
    // The last click left the mouse over the button, so the second look is seen.
    EXPECT_EQ(shown(), RGB(200, 0, 0));
    player.OnLButtonDown({20, 20}); // it has no look for this, and keeps that under the mouse
    EXPECT_EQ(shown(), RGB(200, 0, 0));
}

TEST(MovieExport, OtherMoviesVideosAndSoundsGoIn) {
    MovieExport inner(InPixels(0, 0, 50, 50)), outer;
    inner.Box(0, {}, InPixels(0, 0, 25, 50));
    inner.Show();
    // The inner movie has to be on disk before the outer one takes it in by its file name.
    inner.Save();
    const CString video = FromUtf8(Fixture("swf/fixtures/bars.flv"));
    outer.context.PlayBackgroundSound(FromUtf8(Fixture("swf/fixtures/tone.mp3")));
    outer.Object(0, {}, [&](CRenderContext&) {
        // Left and right are exchanged, so inner x lands at 80 - 1.6 * x. The blue half from 0 to
        // 25 appears from 40 to 80, which makes (60, 20) blue and (20, 20) white.
        outer.context.DrawSWFClip(InPixels(80, 0, 0, 40), inner.folder.Name("movie.swf")); // mirrored
        outer.context.DrawMovieClip(InPixels(0, 0, 80, 60), video);
    });
    outer.Show();
    const TovixSWF::Movie read = outer.Read();
    EXPECT_TRUE(read.Find<TovixSWF::Sound>(read.timeline.frames.at(0).sounds.at(0)));
    std::vector<CSize> videos;
    for (const auto& entry : read.characters)
        if (const auto* found = read.Find<TovixSWF::Video>(entry.first))
            videos.push_back(found->size);
    EXPECT_THAT(videos, ElementsAre(CSWFScoutExporter::GetFLVSize(video)));

    const auto colours = ColoursOf(*Play(outer.folder.Name("movie.swf"), {100, 100}));
    const auto at      = [&](int x, int y) { return colours.at(y * 100 + x) & 0xFFFFFF; };
    EXPECT_THAT((std::array{at(20, 20), at(60, 20), at(60, 45), at(85, 20)}),
                ElementsAre(0xFFFFFFu, RGB(0, 0, 200), 0xFFFFFFu, 0xFFFFFFu));
}

TEST(MovieExport, AQualityMakesPhotographsSmallAndLeavesTheRest) {
    const auto photo = Kernel::MakePtr<CLtBitmap>(CSize(90, 70), 32),
               plain = Kernel::MakePtr<CLtBitmap>(*photo);
    Kernel::CopyPixels(*photo, Photograph(90, 70));
    // The left 30 columns are fully transparent, so that the reduced picture must prove it keeps
    // its alpha and not just its colours.
    const CRect hole(0, 0, 30, 70);
    Kernel::ClearImage(*photo, 0, &hole);
    photo->SetTransparent(true);
    plain->Clear(0xFF3366CC);

    MovieExport movie;
    // The last argument is the quality: 80 lets the photograph lose detail to become small, and 0
    // keeps it exact. The plain picture gets 80 as well but must stay in its exact form.
    const int   small = movie.writer.AddImage(*photo, 1, 80), whole = movie.writer.AddImage(*photo, 2, 0),
              flat = movie.writer.AddImage(*plain, 3, 80);
    // Nothing places these pictures on the timeline; exporting them by name is what refers to
    // them.
    for (const int id : {small, whole, flat})
        movie.writer.ExportAssets(Format(u"%d", id), id);
    const TovixSWF::Movie read    = movie.Read();
    const auto            picture = [&](int id) { return read.Find<TovixSWF::Bitmap>(id); };
    const auto            pixels  = [&](int id) { return TovixSWF::Unpack(*picture(id), 10000)->bgra; };
    EXPECT_LT(4 * picture(small)->data.size(), picture(whole)->data.size());
    EXPECT_EQ(picture(flat)->form, TovixSWF::Bitmap::Rgb32);
    double apart = 0;
    // The mean difference over all bytes, alpha included, has to stay below 6 of 255, which allows
    // for the loss of a photograph but not for wrong colours or shifted pixels.
    for (size_t i = 0; i < pixels(whole).size(); ++i)
        apart += std::abs(pixels(small)[i] - pixels(whole)[i]);
    EXPECT_LT(apart / pixels(whole).size(), 6);
    // There are four bytes to a pixel with alpha last. The first pixel lies in the hole and must
    // be transparent; pixel 50 of the top row lies beyond the 30 columns and must be opaque.
    EXPECT_EQ(pixels(small)[3], 0);
    EXPECT_EQ(pixels(small)[4 * 50 + 3], 255);
}

TEST(MovieExport, ImagesThroughAFileEqualThoseGivenDirectly) {
    CLtBitmap picture(CSize(2, 2), 32);
    SetWords(picture, {0xFF102030, 0x33FF00FF, 0, 0x80808080});
    picture.SetTransparent(true);
    MovieExport movie;
    // Naming the class calls the base version directly and bypasses the override that the writer
    // would otherwise use, so both ways into the movie are taken with one picture. The keys 1 and
    // 2 differ, or the second call could return the first picture.
    const int   direct = movie.writer.AddImage(picture, 1, 0),
              filed    = movie.writer.CSWFExporter::AddImage(picture, 2, 0);
    // Key 1 is known already, so its picture is returned although the file does not exist.
    EXPECT_EQ(movie.writer.AddImageFromFilename(u"/no/such.bmp", 1, 0), direct);
    movie.writer.ExportAssets(u"a", direct);
    movie.writer.ExportAssets(u"b", filed);
    const TovixSWF::Movie read = movie.Read();
    ASSERT_TRUE(read.Find<TovixSWF::Bitmap>(filed));
    EXPECT_EQ(TovixSWF::Unpack(*read.Find<TovixSWF::Bitmap>(filed), 4)->bgra,
              TovixSWF::Unpack(*read.Find<TovixSWF::Bitmap>(direct), 4)->bgra);
    // Byte 7 is the alpha of the second pixel, which was given as 0x33. Equal pictures alone could
    // both have lost it.
    EXPECT_EQ(TovixSWF::Unpack(*read.Find<TovixSWF::Bitmap>(direct), 4)->bgra.at(7), 0x33);
}

TEST(MovieExport, AnEmptyClipHidesEverything) {
    MovieExport movie;
    // A null area here is a clip that lets nothing through, not the absence of a clip.
    movie.context.PushClipArea(nullptr);
    movie.Box(0);
    movie.context.PopClipArea();
    movie.Show();
    movie.Save();
    EXPECT_EQ(ColoursOf(*Play(movie.folder.Name("movie.swf"), {100, 100})).at(1010) & 0xFFFFFF, 0xFFFFFFu);
}

TEST(MovieExport, AHostGoesBackToEarlierSpritesAndPlacements) {
    MovieExport   movie;
    CSWFExporter& writer = movie.writer;
    const int     shape = writer.AddShape(), first = writer.AddSprite(), second = writer.AddSprite();
    const int     earlier = writer.PlaceSprite(first, 0);
    writer.PlaceSprite(second, 5);
    // PLACE_ calls work on the current placement, which is the second sprite's by now. This goes
    // back to the first one, so that the clip depth and the event belong to it.
    writer.PLACE_Index(earlier);
    writer.PLACE_ClipDepth(5);
    writer.PLACE_CompileEvent(u"play()", writer.SpriteEventFromAppEvent(CScriptOptions::Event_Construct), 0);
    // The sprite added last is the current one, so the first must be chosen again before anything
    // is placed in it.
    writer.SPRITE_Index(first);
    writer.SPRITE_PlaceShape(shape, 2);
    // Two frames show the shape. Placing the same shape at the same depth after that is told as a
    // move, and the frame it opens is in the movie though it was never shown explicitly.
    writer.SPRITE_ShowFrame(2);
    writer.SPRITE_PlaceShape(shape, 2);
    // The writer reports depths as the host gave them, 5 and 2, while the file holds each one
    // higher. The version is 7 because the construct event needs it.
    EXPECT_EQ(
        std::tuple(writer.CurrentMaxDepth(), writer.SPRITE_CurrentMaxDepth(), writer.MinVersionSupported()),
        std::tuple(5, 2, 7));
    writer.ShowFrame(1);

    const TovixSWF::Movie read = movie.Read();
    EXPECT_THAT(Story(read.timeline), ElementsAre("+1<6+6"));
    EXPECT_TRUE(Placed(read.timeline).scripts.at(0).RunsOn(TovixSWF::ClipConstruct));
    EXPECT_THAT(Story(*read.Find<TovixSWF::Sprite>(first)), ElementsAre("+3", "", "~3"));
}

TEST(MovieExport, FailuresAreTold) {
    CSWFScoutExporter idle;
    // A writer that has not begun a movie answers with -1 or a default instead of failing; only
    // saving throws.
    EXPECT_EQ(std::tuple(idle.AddShape(), idle.VIDEO_FramesPerSecond()), std::tuple(-1, 12.0));
    EXPECT_THROW(idle.SaveToFile(u"/tmp/never.swf"), CFileException);
    EXPECT_TRUE(CSWFScoutExporter::TestActionScript(u"stop();\nx = ;").starts_with(u"line 2"));
    EXPECT_EQ(CSWFScoutExporter::GetFLVDuration(FromUtf8(Fixture("swf/fixtures/bars.flv"))), 500);

    MovieExport old(InPixels(0, 0, 10, 10), SWFVersion4);
    old.context.EndAnimationFrame(nullptr, true, 9, true, false);
    EXPECT_FALSE(old.context.HasFailed());
    // A missing movie or video is left out with one warning each and does not fail the export. The
    // same goes for a script with a syntax error.
    old.context.DrawSWFClip(InPixels(0, 0, 5, 5), CString(u"/no/such.swf"));
    old.context.DrawMovieClip(InPixels(0, 0, 5, 5), CString(u"/no/such.flv"));
    EXPECT_EQ(old.context.GetMotionDevice()->GetOutputWarnings().size(), 2u);
    old.ShowLast(u"x = ;");
    EXPECT_THAT(ToUtf8(old.context.GetMotionDevice()->GetOutputWarnings().back()),
                testing::HasSubstr("line 1"));
    // This script is valid as such, but its array cannot be put into a version 4 movie, which
    // fails the export instead of giving a warning.
    old.ShowLast(u"x = [1];");
    EXPECT_TRUE(old.context.HasFailed());
    EXPECT_THROW(old.context.WriteFile(CString(u"/no/such/folder.swf")), CFileException);

    MovieExport complete, openFrame, openObject;
    complete.Box(0);
    complete.Show();
    openFrame.Box(0);
    openObject.context.Rectangle(InPixels(0, 0, 5, 5));
    // Saving goes through for all three, yet the one with a frame never shown and the one drawn on
    // outside an object must report an error.
    for (MovieExport* const movie : {&complete, &openFrame, &openObject}) {
        movie->Save();
        EXPECT_EQ(movie->context.HadError(), movie != &complete);
    }

    MovieExport endless, crowded;
    // Frames are counted and characters numbered with 16 bits in a movie. Going past either limit
    // is not noticed by the calls themselves here but makes Save throw.
    endless.writer.ShowFrame(INT32_MAX);
    for (int i = 0; i < 65535; ++i)
        crowded.writer.AddShape();
    EXPECT_THROW(endless.Save(), CFileException);
    EXPECT_THROW(crowded.Save(), CFileException);
}

TEST(MovieExport, BlendModesAndSoftClipsStay) {
    MovieExport movie;
    const auto  box = [](CRenderContext& on, int left, int blend) {
        const auto fill = Kernel::MakePtr<CFillSolid>(RGB(200, 200, 0));
        fill->SetBlendMode(Fill::BlendMode(blend));
        const CBrushSession session(&on, fill.get(), nullptr);
        on.Rectangle(InPixels(left, 0, left + 30, 50));
    };
    movie.Object(0, {}, [&](CRenderContext& on) {
        box(on, 0, Fill::Normal);
        box(on, 20, Fill::Difference);
        // This stands between the blend modes on purpose: Difference must not have warned, so the
        // single warning counted after the objects is that of ColorBurn.
        EXPECT_TRUE(movie.context.GetMotionDevice()->GetOutputWarnings().empty());
        box(on, 60, Fill::ColorBurn);
        on.SetRCFlag(RC_Flags::IgnoreBlendModes, true);
        box(on, 92, Fill::Difference);
        on.SetRCFlag(RC_Flags::IgnoreBlendModes, false);
    });
    movie.Object(1, {}, [&](CRenderContext& on) {
        T2DArrayPoint area;
        for (const CPoint corner : {CPoint(20, 60), CPoint(80, 60), CPoint(80, 100), CPoint(20, 100)})
            area.push_back(InPixels(corner.x, corner.y, 0, 0).TopLeft());
        // The clip spans 20 to 80 across and its edge is softened over 20 pixels. The middle at
        // (50, 80) is nearly black, (30, 80), ten pixels in, is a middle grey, and (5, 80) is
        // outside.
        const ClipParameters soft(nullptr, InPixels(0, 0, 20, 20).Width(), WINDING);
        on.PushClipArea(&area, nullptr, &soft);
        const CBrushSession brush(&on, RGB(0, 0, 0));
        on.Rectangle(InPixels(0, 50, 100, 100));
        on.PopClipArea();
    });
    EXPECT_EQ(movie.context.GetMotionDevice()->GetOutputWarnings().size(), 1u);
    movie.Show();
    movie.Save();
    const auto picture = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
    Show(*picture, "movie-blends");
    const auto level = [&](int x, int y) { return int(GetColour(*picture, x, y) & 255); };
    EXPECT_EQ(GetColour(*picture, 10, 25), RGB(200, 200, 0));
    // The two boxes overlap from 20 to 30, where equal colours leave 200 - 200 = 0. Over white the
    // difference is 255 - 200 = 55 for red and green, and 255 for blue.
    EXPECT_EQ(GetColour(*picture, 25, 25), RGB(0, 0, 0));     // from itself
    EXPECT_EQ(GetColour(*picture, 40, 25), RGB(55, 55, 255)); // from white
    EXPECT_EQ(GetColour(*picture, 96, 25), RGB(200, 200, 0)); // not blended
    EXPECT_LT(level(50, 80), 40);
    EXPECT_TRUE(level(30, 80) > 40 && level(30, 80) < 220) << level(30, 80);
    EXPECT_EQ(level(5, 80), 255);
}

// Inside the line, in it and at its corner: over the ground and beside it
std::vector<COLORREF> ProbeBlendedShape(const CBitmap& picture) {
    std::vector<COLORREF> colours;
    for (const CPoint at : {CPoint(50, 30), {50, 70}, {50, 15}, {50, 85}, {11, 30}, {11, 11}, {89, 89}})
        colours.push_back(GetColour(picture, at.x, at.y));
    return colours;
}

TEST(MovieExport, ABlendModeIsThatOfItsFillOrLineAlone) {
    const CFillSolid red(RGB(200, 0, 0)), ground(RGB(120, 160, 230));
    CLineStyleSolid  wide(10 * MoviePixel);
    CFillSolid       orange(RGB(230, 120, 0));
    for (const Fill::BlendMode mode : {Fill::Multiply, Fill::Screen, Fill::Overlay, Fill::Difference})
        for (const bool translucent : {false, true}) {
            const auto draw = [&](CRenderContext& on) {
                {
                    const CBrushSession brush(&on, &ground, nullptr);
                    on.Rectangle(InPixels(0, 0, 100, 50));
                }
                // The fill is shared by all rounds, so its mode is set within the drawing. The
                // pen's red has no mode of its own and must look plain, though one call draws both
                // line and fill.
                orange.SetBlendMode(mode);
                const CTransparencyFlat half(128);
                const CGDIPen           pen(&red, translucent ? &half : CTransparency::GetNull(), &wide);
                const CPenSession       line(&on, pen);
                const CBrushSession     brush(&on, &orange, nullptr);
                on.Rectangle(InPixels(15, 15, 85, 85));
            };
            CBitmapRC wanted;
            wanted.Create(CSize(100, 100), CBitmapRC::Depth32, InPixels(0, 0, 100, 100));
            wanted.Clear(0xFFFFFFFF);
            draw(wanted);
            MovieExport movie;
            movie.Object(0, {}, draw);
            // No warning may appear: these four modes have to be expressed in the movie itself.
            EXPECT_TRUE(movie.context.GetDevice()->GetOutputWarnings().empty());
            movie.Show();
            movie.Save();
            const auto shown = ProbeBlendedShape(*Play(movie.folder.Name("movie.swf"), CSize(100, 100)));
            const auto apart = ProbeBlendedShape(*wanted.GetBitmap());
            for (size_t i = 0; i < shown.size(); ++i)
                for (const int channel : {0, 8, 16})
                    EXPECT_NEAR(shown[i] >> channel & 255, apart[i] >> channel & 255, 3)
                        << mode << ' ' << translucent << ' ' << i;
        }
}

TEST(MovieExport, APageIsOnePictureWhereMoviesCannotBlend) {
    struct Page : CRenderer {
        void Render(CRenderContext* on) override {
            {
                const CBrushSession pale(on, RGB(200, 220, 250));
                on->Rectangle(InPixels(0, 0, 100, 100));
            }
            // What is drawn up to the matching pop blends as one group over the pale ground, so
            // both calls must stay in pairs around the blue box and the ellipse.
            on->PushBlendBackground({});
            {
                const CBrushSession blue(on, RGB(40, 80, 160));
                on->Rectangle(InPixels(10, 10, 90, 60));
            }
            const CBrushSession brush(on, &orange, nullptr);
            on->Ellipse(InPixels(25, 20, 75, 90));
            on->PopBlendBackground(false);
        }

        CFillSolid orange{RGB(230, 120, 0)};
    } page;
    for (const Fill::BlendMode mode : {Fill::ColorBurn, Fill::SoftLight, Fill::Luminosity, Fill::Erase}) {
        page.orange.SetBlendMode(mode);
        CBitmapRC wanted;
        wanted.Create(CSize(100, 100), CBitmapRC::Depth32, InPixels(0, 0, 100, 100));
        wanted.Clear(0xFFFFFFFF);
        wanted.Render(&page);
        MovieExport movie;
        // The page is handed over as a renderer and not as single calls, so the exporter can draw
        // it as a whole when a mode has no counterpart in movies. Drawn directly, ColorBurn gives
        // a warning; here there must be none.
        movie.Object(0, {}, [&](CRenderContext& on) { on.Render(&page); });
        EXPECT_TRUE(movie.context.GetDevice()->GetOutputWarnings().empty());
        EXPECT_FALSE(movie.context.HadError());
        movie.Show();
        movie.Save();
        const auto shown = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
        Show(*shown, "movie-flat-" + std::to_string(mode));
        // In turn: the ground alone, the blue alone, the ellipse over blue, the ellipse below the
        // blue, a point within the ellipse's box but outside its curve, and the ground again. The
        // unblended points show that the rest of the page did not change.
        for (const CPoint at : {CPoint(5, 5), {15, 15}, {50, 40}, {50, 75}, {27, 25}, {95, 95}})
            for (const int channel : {0, 8, 16})
                EXPECT_NEAR(GetColour(*shown, at.x, at.y) >> channel & 255,
                            GetColour(*wanted.GetBitmap(), at.x, at.y) >> channel & 255, 3)
                    << mode << ' ' << at.x << ' ' << at.y;
    }
}

TEST(MovieExport, LinesKeepTheirCornersEndsAndStretchedWidths) {
    MovieExport movie;
    movie.Object(0, {}, [](CRenderContext& on) {
        const CFillSolid  black(0);
        CLineStyleSolid   wide(12 * MoviePixel);
        const CPenSession line(&on, &black, &wide);
        on.LineTo(InPixels(20, 85, 0, 0).TopLeft(), InPixels(70, 85, 0, 0).TopLeft());
        // Only heights are halved: the rectangle becomes 10 to 60 down, and its line is 12 pixels
        // wide at the sides but 6 at the top. The level line above was drawn before this and keeps
        // its full width.
        const CTransformSession flat(&on, T2DLtScale(1, 0.5));
        on.Rectangle(InPixels(20, 20, 80, 120));
    });
    movie.Show();
    movie.Save();
    const auto picture = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
    Show(*picture, "movie-line-forms");
    const auto isInked = [&](int x, int y) { return (GetColour(*picture, x, y) & 255) < 128; };
    // The left side at x = 20 covers 14 to 26, so 15 and 25 are inked while 12 and 27 are not. The
    // top at y = 10 covers 7 to 13 in the same way.
    EXPECT_TRUE(isInked(15, 30) && !isInked(12, 30) && isInked(25, 30) && !isInked(27, 30));
    EXPECT_TRUE(isInked(50, 8) && !isInked(50, 5) && isInked(50, 12) && !isInked(50, 14));
    EXPECT_TRUE(isInked(15, 8)); // a corner
    // The ends are cut off flat at 20 and 70. Ends that reached out by half the width would ink 18
    // and 72 too.
    EXPECT_TRUE(isInked(21, 85) && !isInked(18, 85) && !isInked(72, 85));
}

TEST(MovieExport, EnlargedPicturesShowTheirPixelsUnlessTheHostSmoothsThem) {
    const auto  picture = Kernel::MakePtr<CLtBitmap>(CSize(2, 2), 24);
    const CRect left(0, 0, 1, 2), box = InPixels(0, 0, 100, 100);
    picture->Clear(RGB(255, 255, 255));
    picture->Clear(0, &left);
    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    fill.SetControlsForNonTiling(box);
    const CTransparencyFlat faint(240);
    for (const auto smoothing : {RC_BitmapSmoothing::None, RC_BitmapSmoothing::Smooth})
        for (const bool fills : {false, true}) {
            MovieExport movie;
            movie.Object(0, {}, [&](CRenderContext& on) {
                on.SetBitmapSmoothing(smoothing);
                const CBrushSession brush(&on, &fill, &faint);
                fills ? on.Ellipse(box) : on.DrawBitmap(picture.get(), box);
            });
            movie.Show();
            movie.Save();
            const auto shown = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
            // Each picture pixel is 50 stage pixels wide, and x = 45 is still in the black one.
            // Unsmoothed, it is at most 255 - 240 = 15; smoothed between the centres at 25 and 75
            // it is already 40 percent of the way to white.
            const int  grey  = GetColour(*shown, 45, 50) & 255;
            EXPECT_EQ(grey > 50, smoothing == RC_BitmapSmoothing::Smooth) << grey << ", fills: " << fills;
        }
}

// A fine check: pixel for pixel as a fill that becomes a picture of the movie, and even grey where it is
// small
TEST(MovieExport, TilesAreSharpAndSmallPicturesEven) {
    const auto tile = Kernel::MakePtr<CLtBitmap>(CSize(2, 2), 24);
    tile->Clear(RGB(255, 255, 255));
    for (const int i : {0, 1}) {
        const CRect pixel(i, i, i + 1, i + 1);
        tile->Clear(0, &pixel);
    }
    CFillBitmap fill;
    fill.SetBitmapForFill(tile);
    // A tile of 2 by 2 pixels at its own size, black on the diagonal, gives a checkerboard that
    // turns grey at the least shift or scaling.
    fill.SetControlsForTiling(T2DDblPoint(MoviePixel, MoviePixel), T2DDblPoint(2 * MoviePixel, MoviePixel),
                              T2DDblPoint(MoviePixel, 0));
    MovieExport movie(InPixels(0, 0, 200, 200));
    movie.Object(0, {}, [&](CRenderContext& on) {
        const CBrushSession brush(&on, &fill, nullptr);
        on.Rectangle(InPixels(0, 0, 200, 200));
    });
    movie.Show();
    movie.Save();
    const auto whole = ColoursOf(*Play(movie.folder.Name("movie.swf"), {200, 200}));
    // With 200 pixels in a row, i / 200 is the row and i has the parity of the column, so pixels
    // whose column and row add up to an even number are black.
    for (int i = 0; i < std::ssize(whole); ++i)
        ASSERT_EQ(whole[i] & 0xFFFFFF, (i + i / 200) % 2 ? 0xFFFFFFu : 0u) << i;
    // Shrunk from 200 to 30, each pixel covers more than six squares each way and must average to
    // a middle grey. Skipping pixels instead would leave patches of black and white.
    for (const auto colour : ColoursOf(*Play(movie.folder.Name("movie.swf"), {30, 30})))
        ASSERT_NEAR(colour & 0xFF, 128, 8);
}

TEST(MovieExport, ThinLinesOfAMetafileHaveAPixel) {
    // The window has 10000 units for 100 pixels, so the line runs at row 50.5 with a pen of width
    // 0. Such a pen still has to leave a line one pixel wide.
    const HMETAFILE line = test::Assemble({{TovixDC::wmf::SetWindowExt, 10000, 10000},
                                           {TovixDC::wmf::CreatePen, PS_SOLID, 0, 0, 0, 0},
                                           {TovixDC::wmf::SelectObject, 0},
                                           {TovixDC::wmf::Polyline, 2, 1000, 5050, 9000, 5050}});
    MovieExport     movie;
    movie.Object(0, {}, [&](CRenderContext& on) { on.PlayMetaFile(line, InPixels(0, 0, 100, 100)); });
    movie.Show();
    movie.Save();
    const auto picture = Play(movie.folder.Name("movie.swf"), CSize(100, 100));
    int        ink     = 0;
    for (int y = 45; y < 55; ++y)
        ink += 255 - (GetColour(*picture, 50, y) & 255);
    // The ink of the column is added up over ten rows, so it does not matter whether the line
    // fills one row or is spread over two: the sum is that of one black pixel.
    EXPECT_NEAR(ink, 255, 20);
}

TEST(MovieOptions, SnippetsFillInTheirParameters) {
    CScriptSnippet snippet;
    snippet.SetCode(u"f([{TEXT|p|1||a|b}], [{TEXT|p|2||}]); [{open");
    // Both places share the name p and so make one parameter, yet each keeps its own value, 1 and
    // 2, until the parameter is changed; then both take the new one. The unclosed bracket at the
    // end is plain text.
    ASSERT_EQ(snippet.GetParams()->size(), 1u);
    EXPECT_EQ(snippet.GenerateCode(nullptr), u"f(1, 2); [{open");
    EXPECT_EQ(snippet.GetCode(), u"f([{TEXT|p|1||a|b}], [{TEXT|p|2||}]); [{open");
    snippet.GetParams()->front().value = u"5";
    EXPECT_EQ(snippet.GetCode(), u"f([{TEXT|p|5||a|b}], [{TEXT|p|5||}]); [{open");

    // Scripts may contain the same brackets in arrays of objects. What has no form of a parameter
    // must come through unchanged, both as generated code and as source.
    for (const CString source : {u"f([{x:1}, {x:2}]); trace('[{a}]');", u"a = [{}]; b = [{x: y | z}];",
                                 u"a = [{'b|c': 1}, {[{}]}, [{"}) {
        snippet.SetCode(source);
        EXPECT_TRUE(snippet.CanDefault());
        EXPECT_EQ(snippet.GenerateCode(nullptr), source);
        EXPECT_EQ(snippet.GetCode(), source);
    }
    // The brackets of the array enclose two real parameters, which must be found within it while
    // the outer pair stays script.
    snippet.SetCode(u"a = [{n: [{TEXT|n|1||}]}, {n: '[{TEXT|m|2||}]'}]");
    EXPECT_EQ(snippet.GetParams()->size(), 2u);
    EXPECT_EQ(snippet.GenerateCode(nullptr), u"a = [{n: 1}, {n: '2'}]");

    MovieExport movie;
    WriteFile(movie.folder.Path("a.wav"), MakeWave(11025, 10));
    const CString path = movie.folder.Name("a.wav");
    snippet.SetCode(Format(
        u"[{SOUND|a|%s||}],[{SOUND|b|none|../../../../..%s|}],[{SOUND|c|/etc/passwd||}],[{SOUND|d|%s||}]",
        path, path, path));
    EXPECT_FALSE(snippet.CanFlatten());
    // A sound gives way to the name under which its file is exported, which is why the writer is
    // needed. The same file is exported once for both a and d; the value none and a file that
    // holds no sound leave nothing.
    EXPECT_EQ(snippet.GenerateCode(&movie.writer), u"snd_1,,,snd_1");
    EXPECT_THAT(movie.Read().exports, ElementsAre(testing::Pair("snd_1", 1)));
}

// Sends options through an archive and through class properties and expects them back unchanged.
// They must differ from the default, which the first check ensures; otherwise a round trip that
// loses everything would pass.
template <class Options>
void ExpectToSurvive(Options options) {
    Options  archived, listed;
    CMemFile file;
    EXPECT_FALSE(options == archived);
    CArchive storing(&file, CArchive::store);
    options.Serialize(storing);
    // The archive buffers what it writes, so it is closed before the file is wound back and read.
    storing.Close();
    file.Seek(0, SEEK_SET);
    CArchive loading(&file, CArchive::load);
    archived.Serialize(loading);
    EXPECT_TRUE(options == archived);

    const auto      session = TCClassPropertySession::Create();
    IClassProperty* node    = session->CreateProperty("options");
    // The order matters: the node is filled first, then read, and the comparison comes last. If a
    // step fails, those after it are not tried.
    EXPECT_TRUE(options.GetProperties(node) && listed.SetProperties(node) && options == listed);
}

TEST(MovieOptions, SurviveArchivesAndProperties) {
    CTweenOptions     tween;
    const T2DDblCurve straight = tween.GetTweenEnvelope(CTweenOptions::Envelope_All);
    T2DDblCurve       beyond;
    beyond.StartCurve({0, -1});
    beyond.AddLine({1, 3});
    // Changing the envelope for one property must leave the common one as it was, which the
    // comparison with the copy taken before checks.
    tween.SetTweenEnvelope(CTweenOptions::Envelope_Skew, beyond);
    tween.SetObeyCamera(false);
    EXPECT_TRUE(tween.GetTweenEnvelope(CTweenOptions::Envelope_All) == straight);
    ExpectToSurvive(tween);

    MovieExport     movie;
    MotionTransform motion;
    motion.tweenOptions = tween;
    // The curve is -1 + 4 * time and leaves the range of 0 to 1: 0.1 gives -0.6, which is held at
    // 0, 0.375 gives 0.5, and 0.9 gives 2.6, which is held at 1.
    for (const auto& [time, share] : {std::pair(0.1, 0.0), {0.375, 0.5}, {0.9, 1.0}})
        EXPECT_NEAR(movie.context.GetTweenPosition(motion, time, CTweenOptions::Envelope_Skew), share, 1e-9);

    CScriptOptions scripts;
    for (const int key : {-3, 65, 66})
        scripts.SetSourceForEvent(CScriptOptions::Event_KeyPress, Format(u"f(%d);\n", key), key);
    // An empty source takes the script of that key away, so of the three keys two remain and the
    // script for 66 is still found under its own key.
    scripts.SetSourceForEvent(CScriptOptions::Event_KeyPress, {}, 65);
    scripts.SetSourceForEvent(CScriptOptions::Event_Data, u"a < b", 0);
    EXPECT_EQ(scripts.GetKeyEventCount(CScriptOptions::Event_KeyPress), 2);
    EXPECT_EQ(scripts.GetSourceForEvent(CScriptOptions::Event_KeyPress, 66), u"f(66);\n");
    ExpectToSurvive(scripts);
}

} // namespace
