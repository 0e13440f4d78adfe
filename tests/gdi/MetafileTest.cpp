/*
 * Records drawings as EMF and WMF, plays or converts the files, and compares the pages with the
 * same drawing made directly. DrawDirectly, MakeEmf and MakeWmf share one scene, and Play brings a
 * file back to pixels, so a difference points to the recorder, a converter or the player. Other
 * tests look into the records themselves, exchange files with other programs, or assemble records
 * by hand. The last group also feeds in damaged and random files, where it matters that playing
 * comes to an end.
 */
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Records.h"
#include "platform/gdi/Shapes.h"
#include "platform/pixels/PixelServices.h"
#include "tests/gdi/Scene.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Metafiles.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <algorithm>

using test::Assemble, test::GetStrayInk, test::MakeStrangersEmf, test::ReadWithOtherTools;

namespace {

HBITMAP DrawDirectly(bool roundClip) {
    const HBITMAP page = MakePage();
    CDC           dc(page);
    DrawScene(dc, roundClip);
    return page;
}

// FinishEmf turns what the context has gathered into a file, so it has to follow the last drawing
// call.
HENHMETAFILE MakeEmf(bool roundClip) {
    const auto dc = TovixDC::RecordEmf(sceneFrame, u"Scene");
    DrawScene(*dc, roundClip);
    return TovixDC::FinishEmf(*dc);
}

// In sixteenths of a pixel, as a host would for smooth curves and text
HMETAFILE MakeWmf(bool roundClip) {
    // The box and the transform grow by the same 16: a point at 10 is recorded at 160, and comes
    // back to 10 when Play fits the box to a page of the scene's size.
    const auto  dc = TovixDC::RecordWmf({0, 0, 16 * sceneBox.right, 16 * sceneBox.bottom});
    const XFORM finer{16, 0, 0, 16};
    dc->SetWorldTransform(&finer);
    DrawScene(*dc, roundClip);
    return TovixDC::FinishWmf(*dc);
}

// Serves both kinds of file and fits the picture to the whole page. The temporary CDC lives until
// the Play expression ends, so its sink stays valid that long. A failed play is reported but still
// returns the page, for the caller to compare.
template <class Handle>
HBITMAP Play(const Handle& file, CSize size = sceneBox.Size(), const TovixDC::PlayOptions& options = {}) {
    const HBITMAP page = MakePage(size);
    EXPECT_TRUE(TovixDC::Play(file, CRect(CPoint(), size), *CDC(page).Sink(), options));
    return page;
}

} // namespace

TEST(Metafile, AllSinksAgree) {
    const HBITMAP direct = DrawDirectly(true);
    test::Show(*direct, "gdi-direct");
    test::Show(*Play(MakeEmf(true), {768, 576}), "gdi-emf");
    EXPECT_LT(GetMeanDifference(direct, Play(MakeEmf(true))), 0.2);

    // The comparisons with a WMF mostly use the scene without the round clip, which a WMF renders
    // more coarsely; the last one keeps it and allows a larger difference.
    const HBITMAP boxed = DrawDirectly(false);
    // Too large for the signed 16-bit box of a placeable header. Half of 70000 is 35000, still
    // above 32767, so a quarter is expected: 17500 by 13125.
    const CRect   box(0, 0, 70000, 52500);
    const auto    placeable = TovixDC::OpenWmf(TovixDC::Bits(MakeWmf(false), true, &box, 17500));
    EXPECT_EQ(placeable->box, CRect(0, 0, 17500, 13125));
    EXPECT_LT(GetMeanDifference(boxed, Play(placeable)), 0.2);
    EXPECT_LT(GetMeanDifference(boxed, Play(TovixDC::ToWmf(MakeEmf(false)))), 0.3);

    const HENHMETAFILE converted = TovixDC::ToEmf(placeable, {MM_ANISOTROPIC});
    // The size must survive the way through the placeable header, or the EMF would claim another
    // frame than the scene was recorded with.
    EXPECT_EQ(converted->frame, sceneFrame);
    EXPECT_LT(GetMeanDifference(boxed, Play(converted)), 0.3);

    // A round clip cuts the picture along its own coarse pixels.
    EXPECT_LT(GetMeanDifference(direct, Play(TovixDC::ToWmf(MakeEmf(true)))), 1.7);
}

TEST(Metafile, PatternsSurviveRecordingInEitherKind) {
    const HBITMAP pattern = TovixPixels::PixelStore::Make(8, 8, TovixPixels::Layout::Bgr24);
    Kernel::CopyPixels(*pattern, test::Photograph(8, 8));
    const auto draw = [&](CDC& dc) {
        // Puts the brush straight into the state, so the recorders have to take it from there and
        // not from a SelectObject call.
        dc.State().brush =
            std::make_shared<const TovixDC::Brush>(TovixDC::Brush{.style = BS_PATTERN, .pattern = pattern});
        dc.PatBlt(0, 0, sceneBox.Width(), sceneBox.Height(), PATCOPY);
    };
    const HBITMAP direct = MakePage();
    CDC           dc(direct);
    draw(dc);
    const auto older = TovixDC::RecordWmf(sceneBox), newer = TovixDC::RecordEmf(sceneFrame);
    draw(*older);
    draw(*newer);
    const HMETAFILE    wmf = TovixDC::FinishWmf(*older);
    const HENHMETAFILE emf = TovixDC::FinishEmf(*newer);
    // Covers both recorders and both converters. The files are played at the size they were
    // recorded for, so an exact match can be asked for instead of a tolerance.
    for (const HBITMAP& played :
         {Play(wmf), Play(emf), Play(TovixDC::ToEmf(wmf, {})), Play(TovixDC::ToWmf(emf))})
        EXPECT_EQ(GetMeanDifference(direct, played), 0);
}

TEST(Metafile, TurnedAndTranslucentPicturesSurviveRecording) {
    const HBITMAP picture = DrawDirectly(true), direct = MakePage();
    const auto    draw = [&](CDC& dc) {
        const XFORM turned = (T2DLtRotate(3000) + T2DLtTranslate(30, 120)).GetXForm();
        dc.SetWorldTransform(&turned);
        dc.Stretch({0, 0, 192, 144}, picture, {180, 110, 280, 180}, SRCCOPY, false, 128);
    };
    CDC dc(direct);
    draw(dc);
    const auto recording = TovixDC::RecordEmf(sceneFrame);
    draw(*recording);
    // Makes sure that something was drawn; two blank pages would pass the comparison below.
    EXPECT_GT(GetMeanDifference(direct, MakePage()), 10);
    EXPECT_LT(GetMeanDifference(direct, Play(TovixDC::FinishEmf(*recording))), 0.5);
}

TEST(Metafile, FilesOfOtherProgramsPlayAsAnotherPlayerShowsThem) {
    for (const int which : {0, 1}) {
        const test::TempFolder folder;
        const HENHMETAFILE     file = TovixDC::OpenEmf(MakeStrangersEmf(folder, which));
        ASSERT_TRUE(file);
        // The other player shows the bounds, where we show the frame.
        const CSize        size(640, MulDiv(640, file->bounds.Height(), file->bounds.Width()));
        // The frame is in hundredths of a millimetre, the bounds in device pixels. A device of
        // 1920 pixels across 480 millimetres would give 0.01 * 1920 / 480 = 0.04 pixels a unit, so
        // 100 units, one millimetre, make 4 pixels.
        const T2DLtScale   toPixels(0.01 * file->device.cx / file->millimetres.cx,
                                    0.01 * file->device.cy / file->millimetres.cy);
        // Each T2DLtGeneral here leads from its second rectangle to its first. Chained in the call
        // below, they undo Play's fitting of the frame, go on to device pixels, and then fit the
        // bounds to the page; in another order the units would not match.
        const T2DLtGeneral toFrame(file->frame, CRect(CPoint(), size));
        const HBITMAP      ours = Play(
                 file, size, {.after = toFrame + toPixels + T2DLtGeneral(CRect(CPoint(), size), file->bounds)});
        const HBITMAP theirs = ReadWithOtherTools(
            folder, "emf2svg-conv -i in.emf -o out.svg && rsvg-convert -w 1280 out.svg -o out.png", size);
        test::Show(*ours, "gdi-stranger-" + std::to_string(which));
        test::Show(*theirs, "gdi-stranger-theirs-" + std::to_string(which));
        EXPECT_LT(GetStrayInk(ours, theirs), 0.05) << which; // it sets the plot's labels a few pixels lower
    }
}

// The other player knows no clips and no mirrored pictures, and trims the page to its ink.
TEST(Metafile, OurFilesPlayInOtherPrograms) {
    const auto draw = [](CDC& dc) {
        const LOGFONTW face{.lfHeight = -40, .lfEscapement = 150, .lfFaceName = u"Arial"};
        const CPoint   triangle[] = {{30, 120}, {100, 20}, {170, 100}};
        CFont          font;
        CBrush         green(RGB(0, 90, 0));
        font.CreateFontIndirectW(&face);
        // Outlines the page without filling it. With ink along the edges, the trimming takes
        // nothing off and both pictures keep the same size.
        dc.Draw(TovixDC::MakeBox(sceneBox), false, true);
        dc.Arc({200, 20, 360, 130}, {360, 75}, {280, 130});
        dc.SelectObject(&green);
        dc.Polygon(triangle, 3);
        dc.Stretch({260, 170, 350, 260}, TovixPixels::PixelStore::Make(4, 4, TovixPixels::Layout::Bgr24),
                   {0, 0, 4, 4});
        dc.SelectObject(&font);
        dc.ExtTextOut(30, 210, 0, nullptr, u"Recorded");
    };
    const HBITMAP direct    = MakePage();
    const auto    recording = TovixDC::RecordWmf(sceneBox);
    CDC           dc(direct);
    draw(dc);
    draw(*recording);

    // Has to outlive the call to the other tools, which read and write their files in it.
    const test::TempFolder folder;
    test::WriteFile(folder.Path("in.wmf"),
                    TovixDC::Bits(TovixDC::FinishWmf(*recording), true, &sceneBox, 72));
    const HBITMAP theirs = ReadWithOtherTools(folder, "wmf2gd -t png -o out.png in.wmf", sceneBox.Size());
    test::Show(*theirs, "gdi-wmf-theirs");
    EXPECT_LT(GetStrayInk(direct, theirs), 0.05); // its letters are those of another face
}

// Some readers fill by the even-odd rule alone: a line whose outline lies over itself got holes there.
// Office suites draw the last side of an outline only up to a point that is there.
// By which other programs size the picture
TEST(Metafile, TheBoundsOfAnEmfLeaveOutWhatTheClipCutsAway) {
    const auto dc = TovixDC::RecordEmf({0, 0, 5000, 2500}, {}, nullptr);
    dc->SelectStockObject(BLACK_PEN);
    // The lines start at x from -300 to 490 and slope 100 to the right, so they pass beyond the
    // clip on every side. Bounds taken from the lines alone would be far wider than the clip.
    const auto hatch = [&] {
        for (int x = -300; x < 500; x += 10) {
            dc->MoveTo({x, 0});
            dc->LineTo({x + 100, 100});
        }
    };
    dc->IntersectClipRect({50, 20, 150, 80});
    hatch();
    // The clip was 50 to 150 across and this box ends at 20, so they do not meet. The second hatch
    // must add nothing; an empty clip mistaken for no clip would widen the bounds.
    dc->IntersectClipRect({0, 0, 20, 20}); // nothing is left
    hatch();
    const CRect bounds = TovixDC::FinishEmf(*dc)->bounds;
    EXPECT_EQ(bounds, CRect(50, 20, 150, 80));
}

// Office programs write blits that leave everything as it is, and other programs fill them.
TEST(Metafile, WhatDrawsNothingIsLeftOutOfConvertedFiles) {
    const auto countRecords = [](bool withBlit) {
        constexpr DWORD leaveAsItIs = 0xAA0029;
        const auto      dc          = TovixDC::RecordEmf({0, 0, 2540, 2540});
        // Present in both files, so the counts differ just by what the second blit adds.
        dc->PatBlt(20, 20, 50, 50, PATCOPY);
        if (withBlit)
            dc->PatBlt(0, 0, 96, 96, leaveAsItIs);
        return TovixDC::ToWmf(TovixDC::FinishEmf(*dc))->records.size();
    };
    EXPECT_EQ(countRecords(true), countRecords(false));
}

TEST(Metafile, OutlinesEndWhereTheyBegin) {
    const CPoint triangle[] = {{30, 120}, {100, 20}, {170, 100}};
    // A triangle closed by repeating its first point has four points, so the fourth, three point
    // sizes further on, must equal the first. The ASSERT leaves this lambda alone, not the test,
    // but still guards the use of drawn.
    const auto   check      = [](const TovixDC::Metafile& file, DWORD type, size_t points, size_t pointSize) {
        const auto drawn = std::ranges::find(file.records, type, &TovixDC::Metafile::Record::type);
        ASSERT_NE(drawn, file.records.end());
        const BYTE* const first = &file.bytes[drawn->offset + points];
        EXPECT_TRUE(std::equal(first, first + pointSize, first + 3 * pointSize));
    };
    const auto newer = TovixDC::RecordEmf(sceneFrame), older = TovixDC::RecordWmf({0, 0, 200, 200});
    newer->Polygon(triangle, 3);
    older->Polygon(triangle, 3);
    // With one ring, the points of an EMF record follow 36 bytes: type, size, bounds, number of
    // rings, number of points and the ring's count. In a WMF they follow 10 bytes: size, function,
    // number of rings and count. Points take 8 and 4 bytes.
    check(*TovixDC::FinishEmf(*newer), TovixDC::emf::PolyPolygon, 36, 8);
    check(*TovixDC::FinishWmf(*older), TovixDC::wmf::PolyPolygon, 10, 4);
}

// Office suites showed half of a picture that was clipped to its frame.
TEST(Metafile, TheRingsOfAClipEndWhereTheyBegin) {
    const auto dc = TovixDC::RecordEmf(sceneFrame);
    dc->IntersectClipRect({20, 20, 120, 90});
    dc->PatBlt(0, 0, 200, 200, PATCOPY);
    const HENHMETAFILE file = TovixDC::FinishEmf(*dc);
    const auto         path =
        std::ranges::find(file->records, TovixDC::emf::BeginPath, &TovixDC::Metafile::Record::type);
    ASSERT_NE(path, file->records.end());
    // The record after BeginPath holds the ring of the clip, with its points 36 bytes in as for
    // one polygon. A box has four corners, so the fifth point must repeat the first. There is a
    // next record to look at, since an EMF closes with its end-of-file record.
    const BYTE* const first = &file->bytes[path[1].offset + 36];
    EXPECT_TRUE(std::equal(first, first + 8, first + 4 * 8));
}

TEST(Metafile, WhatWindsTwiceRoundAPlaceIsFilledByEitherRule) {
    // The outline goes twice round the square from (90, 60) to (160, 130) and once round the rest.
    // The even-odd rule would leave that square empty, WINDING fills it.
    const CPoint overlapping[] = {{20, 20}, {160, 20}, {160, 160}, {90, 160},
                                  {90, 60}, {220, 60}, {220, 130}, {20, 130}};
    const auto   draw          = [&](CDC& dc) {
        dc.SetPolyFillMode(WINDING);
        CBrush black(RGB(0, 0, 0));
        dc.SelectObject(&black);
        dc.Polygon(overlapping, std::size(overlapping));
    };
    const auto older = TovixDC::RecordWmf(sceneBox), newer = TovixDC::RecordEmf(sceneFrame);
    draw(*older);
    draw(*newer);
    // Imitates a reader that knows the even-odd rule alone: the records that set the fill mode are
    // withheld, so the player keeps its default. The pages can then match just if the recorded
    // outlines no longer depend on the mode.
    const TovixDC::PlayOptions evenOdd{.admit = [](const TovixDC::Op& op) {
        return op.kind != TovixDC::Op::Set || op.a != TovixDC::Op::FillMode;
    }};
    const HBITMAP              direct = MakePage();
    CDC                        dc(direct);
    draw(dc);
    EXPECT_LT(GetMeanDifference(direct, Play(TovixDC::FinishWmf(*older), sceneBox.Size(), evenOdd)), 0.1);
    EXPECT_LT(GetMeanDifference(direct, Play(TovixDC::FinishEmf(*newer), sceneBox.Size(), evenOdd)), 0.1);
}

TEST(Metafile, WhatReachesFarBeyondThePageKeepsItsForm) {
    const auto board =
        TovixPixels::PixelStore::Make(500, 500, TovixPixels::Layout::Bgr24); // of squares 200 across
    // Odd rows start one pixel later, which makes a chessboard. One byte of a pixel is set, so its
    // squares differ in one colour channel.
    for (int y = 0; y < 500; ++y)
        for (int x = y % 2; x < 500; x += 2)
            board->GetView().Row(y)[3 * x] = 255;
    // These corners do not fit the 16-bit coordinates of a WMF. The upper edge falls by about 1 in
    // 2; cutting both coordinates off at 32767 would make it fall 1 in 1 and turn the beam.
    const CPoint beam[] = {{20, 20}, {400'000, 200'000}, {400'000, 210'000}, {20, 40}};
    const auto   draw   = [&](CDC& dc) {
        // The 500 pixels are spread over 100'000 units. Column 250 begins at 250 * 200 - 49'850 =
        // 150 and row 250 at 250 * 200 - 49'940 = 60, so four squares meet on the page at (150,
        // 60), where a shift would show.
        dc.Stretch({-49'850, -49'940, 50'150, 50'060}, board, {0, 0, 500, 500});
        dc.Polygon(beam, std::size(beam));
    };
    const auto    recording = TovixDC::RecordWmf(sceneBox);
    const HBITMAP direct    = MakePage();
    CDC           dc(direct);
    draw(dc);
    draw(*recording);
    EXPECT_LT(GetMeanDifference(direct, Play(TovixDC::FinishWmf(*recording))), 0.1);
}

// Where two strips only touch, a reader that smooths their edges shows the ground.
TEST(Metafile, TheStripsOfAPictureInARoundClipLieOverEachOther) {
    const auto            recording = TovixDC::RecordWmf(sceneBox);
    // Corners as wide as the box make it a circle round (70, 70), hence the 70 by which the strips
    // are picked below.
    const TovixDC::Region disc{TovixDC::MakeRoundBox({20, 20, 120, 120}, {100, 100})};
    recording->SelectClipRgn(&disc);
    recording->Stretch({0, 0, 140, 140}, TovixPixels::PixelStore::Make(70, 70, TovixPixels::Layout::Bgr24),
                       {0, 0, 70, 70});
    std::vector<std::pair<int, int>> strips; // where they cross the middle
    // Walk hands over the operations and states without a page, so the strips can be looked at as
    // placed, before they are turned into pixels.
    TovixDC::Walk(TovixDC::FinishWmf(*recording), [&](const TovixDC::Op& op, const TovixDC::State&) {
        const CRect& place = op.image.target;
        if (op.kind == TovixDC::Op::Picture && place.left <= 70 && place.right > 70)
            strips.emplace_back(place.top, place.bottom);
    });
    // Few or no strips would mean that the picture was not cut along the circle, and the loop
    // below would have no seams to test.
    ASSERT_GT(strips.size(), 10u);
    // The seam must lie strictly inside some strip. If one ran from 40 to 50 and the next from 50
    // to 60, the row 50 would be inside neither and the test would fail.
    for (int seam = 22; seam < 118; ++seam)
        EXPECT_TRUE(std::ranges::any_of(strips, [&](auto strip) {
            return strip.first < seam && seam < strip.second;
        })) << seam;
}

TEST(Metafile, SlotsLevelsAndRegionsFollowTheRecords) {
    using namespace TovixDC::wmf;
    // Coordinates stand last argument first, as WMF stores them: the origin is x 0, y 4 and the
    // extent x 4, y -4. Objects take the lowest free slot, so the green brush gets 0, the red one
    // has 1 and the region gets 2. RestoreDC 1 names a level counted from the first SaveDC, not
    // one step back, and so brings back the red brush and drops the clip.
    const HMETAFILE file = Assemble({{SetWindowOrg, 4, 0},
                                     {SetWindowExt, -4, 4}, // y up
                                     {CreatePalette, 0x300, 0},
                                     {CreateBrush, BS_SOLID, 0x00FF, 0, 0},
                                     {DeleteObject, 0},
                                     {CreateBrush, BS_SOLID, 0xFF00, 0, 0}, // takes the slot of the palette
                                     {SelectObject, 1},
                                     {SaveDC},
                                     {SelectObject, 0},
                                     {SaveDC},
                                     {ExcludeClipRect, 4, 4, 0, 0},
                                     {RestoreDC, 1},
                                     {PatBlt, 0x21, 0xF0, 1, 1, 0, 0},
                                     {CreateRegion, 0, 6, 0, 0, 0, 1, 2, 0, 0, 0, 0, 2, 3, 4, 2, 4, 2},
                                     {FillRegion, 2, 0}});
    const HBITMAP   page = Play(file, {4, 4});
    // With y up, the PatBlt at (0, 0) lands in the bottom row. The region spans y 3 to 4 and x 2
    // to 4, which are the pixels 2 and 3 of the top row, so pixel 1 stays white.
    EXPECT_EQ(GetPixel(page, 0, 3), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(page, 3, 0), RGB(0, 255, 0));
    EXPECT_EQ(GetPixel(page, 1, 0), RGB(255, 255, 255));
}

TEST(Metafile, OptionsMapColoursAndWatchRecords) {
    TovixDC::PlayOptions options;
    // The callback may change the colour and answers whether to use it. The inverted value is
    // itself the answer, so a white brush, turned to 0, would be refused.
    options.colour = [](COLORREF& colour, TovixDC::PlayOptions::Use use) {
        return use != TovixDC::PlayOptions::BrushColour || (colour ^= 0xFFFFFF);
    };
    // The expected colour is the inverse of RGB(250, 210, 40): 255 - 250 = 5, 255 - 210 = 45, 255
    // - 40 = 215.
    EXPECT_EQ(GetPixel(Play(MakeEmf(true), sceneBox.Size(), options), 155, 55), RGB(5, 45, 215));
    options.colour = [](COLORREF&, TovixDC::PlayOptions::Use) { return false; };
    EXPECT_EQ(GetInkBox(Play(MakeEmf(false), sceneBox.Size(), options)),
              CRect(180, 110, 374, 180)); // the pictures

    int shapes  = 0;
    // Answers true for the first shape and false at the second, which must stop the play at once:
    // a further call with a shape would raise the count above 2. The colour callback set above is
    // still in force and does not hide shapes from this one.
    options.see = [&](const TovixDC::Op& op, const TovixDC::State&) {
        return (shapes += op.kind == TovixDC::Op::Shape) < 2;
    };
    EXPECT_FALSE(TovixDC::Play(MakeEmf(true), sceneBox, *CDC(MakePage()).Sink(), options));
    EXPECT_EQ(shapes, 2);
}

TEST(Metafile, HostileFilesAreRefusedOrPlayedInBoundedTime) {
    const test::TempFolder folder;
    const HBITMAP          page = MakePage({48, 36});
    const CRect            box(0, 0, 48, 36);
    CDC                    dc(page);
    int                    played = 0;

    for (const std::vector<BYTE>& good : {TovixDC::Bits(MakeEmf(true)), MakeStrangersEmf(folder, 1)})
        test::ForEachDamaged(good, 1500, [&](std::vector<BYTE> bytes) {
            // The count goes up just for files that play, and every eighth of those is converted
            // as well, which sends damaged content through the converters too.
            if (const HENHMETAFILE file = TovixDC::OpenEmf(std::move(bytes));
                TovixDC::Play(file, box, *dc.Sink()) && ++played % 8 == 0)
                TovixDC::ToWmf(file);
        });
    for (const std::vector<BYTE>& good :
         {TovixDC::Bits(MakeWmf(true)),
          TovixDC::Bits(TovixDC::ToWmf(TovixDC::OpenEmf(MakeStrangersEmf(folder, 1))), true)})
        test::ForEachDamaged(good, 1500, [&](std::vector<BYTE> bytes) {
            if (const HMETAFILE file = TovixDC::OpenWmf(std::move(bytes));
                TovixDC::Play(file, box, *dc.Sink()) && ++played % 8 == 0)
                TovixDC::ToEmf(file, {MM_ANISOTROPIC});
        });
    // Without this bound, refusing nearly every damaged file on opening would pass while the
    // player and the converters went untried.
    EXPECT_GT(played, 2000);
}

// Reaches the records that none of our writers makes.
TEST(Metafile, HostileRecordsOfEveryTypeArePlayedInBoundedTime) {
    const std::vector<BYTE> header = TovixDC::Bits(TovixDC::FinishEmf(*TovixDC::RecordEmf(sceneFrame)));
    const HBITMAP           page   = MakePage({48, 36});
    std::mt19937            random(1);
    // Five times in six a small number, below 5 or below 400, which can pass as a slot, count or
    // coordinate and so gets past the first checks; otherwise an extreme that strains the
    // arithmetic.
    const auto              any = [&] {
        constexpr int extremes[] = {INT32_MIN, INT32_MAX, -1, 0x7FFF, -0x8000, 0x3F800000};
        return random() % 6 ? int(random() % (random() % 2 ? 5 : 400))
                                         : extremes[random() % std::size(extremes)];
    };
    // Collects the function numbers that the player reacts to, by playing files of one record
    // without arguments. A record reported as damaged counts too, since the player knew enough to
    // miss its arguments. Random numbers would mostly name no function at all.
    std::vector<int> functions;
    for (int high = 0; high < 16; ++high)
        for (int low = 1; low < 256; ++low)
            TovixDC::Play(Assemble({{high << 8 | low}}), sceneBox, *CDC(page).Sink(),
                          {.see = [&](const TovixDC::Op& op, const TovixDC::State&) {
                              if (op.damaged || op.kind != TovixDC::Op::None)
                                  functions.push_back(op.record);
                              return true;
                          }});

    for (int round = 0; round < 300; ++round) {
        // Drops the 20 bytes of the end-of-file record, so that the random records follow the
        // header directly.
        ByteWriter                    emf{{header.begin(), header.end() - 20}};
        std::vector<std::vector<int>> wmf;
        for (int record = 0; record < 100; ++record) {
            const int type = 2 + random() % 113;
            // An end-of-file record would hide the records behind it, so LineTo takes its place.
            // The size written next, 8 + 4 * 40 = 168 bytes, must agree with the 40 fields of the
            // loop below, or the following records would be read from the wrong place.
            emf.U32(type == TovixDC::emf::EndOfFile ? TovixDC::emf::LineTo : TovixDC::emf::Record(type))
                .U32(8 + 4 * 40);
            wmf.push_back({functions[random() % functions.size()]});
            for (int field = 0; field < 40; ++field) {
                emf.U32(any());
                wmf.back().push_back(any());
            }
        }
        TovixDC::Play(TovixDC::OpenEmf(emf.bytes), {0, 0, 48, 36}, *CDC(page).Sink());
        TovixDC::Play(Assemble(wmf), {0, 0, 48, 36}, *CDC(page).Sink());
    }
}

// Programs paint a hollow brush that a file defines in its colour, over the filling of a framed box.
TEST(Metafile, HollowBrushesAreTheStockOnes) {
    const auto dc = TovixDC::RecordEmf(sceneFrame);
    CBrush     red(RGB(255, 0, 0));
    dc->SelectObject(&red);
    dc->Draw(TovixDC::MakeBox(CRect(2, 2, 30, 20)), true, false);
    dc->SelectStockObject(NULL_BRUSH);
    dc->Draw(TovixDC::MakeBox(CRect(2, 2, 30, 20)), true, true);
    const std::vector<BYTE> bytes  = TovixDC::Bits(TovixDC::FinishEmf(*dc));
    int                     stock  = 0;
    // Puts a little-endian word together. The top byte is widened to DWORD first, since shifting
    // it by 24 as an int could reach the sign bit.
    const auto              wordAt = [&](size_t at) {
        return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 | DWORD(bytes[at + 3]) << 24;
    };
    // Steps by the size each record gives, but by at least 8 bytes so that a size of 0 cannot hold
    // the loop in place. The limit of 20 bytes keeps the reads up to at + 15 inside the file.
    for (size_t at = 0; at + 20 <= bytes.size(); at += std::max<size_t>(wordAt(at + 4), 8)) {
        EXPECT_FALSE(wordAt(at) == TovixDC::emf::CreateBrush && wordAt(at + 12) == BS_NULL);
        // EMF marks stock objects by the top bit of the handle, which the mask removes: 0x80000005
        // becomes 5, NULL_BRUSH.
        stock += wordAt(at) == TovixDC::emf::SelectObject && (wordAt(at + 8) & 0xFFFF) == NULL_BRUSH;
    }
    EXPECT_GE(stock, 1);
}

TEST(Metafile, TurnedTextRunsTheOtherWayUnderOneMirroredAxis) {
    const auto write = [](CDC& dc, int escapement) {
        dc.State().font =
            std::make_shared<const LOGFONTW>(LOGFONTW{.lfHeight = -14, .lfEscapement = escapement});
        dc.ExtTextOut(40, 50, 0, nullptr, u"Upward");
    };
    // Both mappings put the start of the text at y 50. An escapement of 2700 is 270 degrees
    // counterclockwise, so text runs down an ordinary page. One mirrored axis reverses that and
    // the ink ends near 50; two amount to a half turn, keep the sense, and the ink starts near 50.
    const auto inkOf = [&](CPoint origin, CSize extent) {
        const HBITMAP page = MakePage({100, 100});
        CDC           dc(page);
        dc.SetMapMode(MM_ANISOTROPIC);
        dc.SetWindowOrg(origin);
        dc.SetWindowExt(extent);
        dc.SetViewportExt({100, 100});
        write(dc, 2700);
        return GetInkBox(page);
    };
    EXPECT_LE(inkOf({0, 100}, {100, -100}).bottom, 51);
    EXPECT_GE(inkOf({100, 100}, {-100, -100}).top, 49);

    const auto recorder = TovixDC::RecordWmf({0, 0, 100, 100});
    recorder->SetWindowOrg({0, 100});
    recorder->SetWindowExt({100, -100});
    write(*recorder, 2700);
    // Checks the same turn through a WMF and through its conversion to an EMF, where the mirroring
    // comes from the window records and the fitting to the page.
    const HMETAFILE file = TovixDC::FinishWmf(*recorder);
    EXPECT_LE(GetInkBox(Play(file, {100, 100})).bottom, 51);
    EXPECT_LE(GetInkBox(Play(TovixDC::ToEmf(file, {}), {100, 100})).bottom, 51);
}

TEST(Metafile, RegionsArePaintedAndFramedAndBitmapsNeedNoTable) {
    using namespace TovixDC::wmf;
    const std::vector<int> square = {CreateRegion, 0, 6, 0, 0, 0, 1, 2, 0, 0, 0, 0, 2, 10, 30, 10, 30, 2},
                           brush  = {CreateBrush, BS_SOLID, 0xFF, 0, 0};
    // PaintRegion uses the selected brush, so slot 1 has to be selected first. FrameRegion names
    // its brush itself, and with a border 3 wide it colours x from 10 to 12 and leaves the middle
    // white.
    const HBITMAP painted         = Play(Assemble({square, brush, {SelectObject, 1}, {PaintRegion, 0}}));
    const HBITMAP framed          = Play(Assemble({square, brush, {FrameRegion, 0, 1, 3, 3}}));
    EXPECT_EQ(GetPixel(painted, 20, 20), 0xFFu);
    EXPECT_EQ(GetPixel(framed, 11, 20), 0xFFu);
    EXPECT_EQ(GetPixel(framed, 20, 20), 0xFFFFFFu);

    // The pixel data follows the 40-byte header directly, with no colour table, so the text colour
    // stands for 0 bits. The bits begin 0, 1 and are stretched from 2 to 40 pixels: x from 0 to 19
    // comes from the 0 and must be green.
    const HBITMAP bare =
        Play(Assemble({{SetTextColour, 0xFF00, 0},
                       {StretchDib, 0x20, 0xCC, 0, 1, 2, 0, 0, 40, 40, 0, 0, 40, 0, 2, 0,    1,
                        0,          1,    1,    0, 0, 0, 0, 0, 0,  0,  0, 0, 0,  0, 0, 0x40, 0}}));
    EXPECT_EQ(GetPixel(bare, 10, 20), 0xFF00u);
}
