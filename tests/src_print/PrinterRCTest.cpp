/*
 * Draws pages through the printer and metafile contexts and holds the outcome against the same
 * drawing on a bitmap. A page is usually a Drawn callback or a MixedPage, because both can be
 * replayed: once directly for the expected pixels, then into a PrintJob, whose PostScript
 * Ghostscript turns back into pixels, or into a WMF or EMF that is played again. A job is complete
 * only after EndDoc, which WrongOnPaper calls itself, so its text and paper are read after that.
 * Drawing calls mostly take thousandths of a point on a paper of 400 by 300 points with y
 * downwards, while the boxes of a MixedPage are whole points.
 */
#include "platform/base/Host.h"
#include "platform/common/Memory.h"
#include "platform/gdi/Metafile.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/devices/BitmapRC.h"
#include "src/lines/Chain.h"
#include "src/lines/DrawingLineRenderer.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/OutlineGenerator.h"
#include "src/print/BitmapOutputHelper.h"
#include "src/print/WindowsMetaFileRC.h"
#include "src/render/DrawingSessions.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"
#include "tests/src_print/Plates.h"
#include "tests/support/PdfReading.h"
#include "tests/support/Pictures.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

namespace {

using namespace test;
using namespace TovixGDI;
using Kernel::MakePtr;
using testing::HasSubstr;

// The steps apply from left to right: the centre of the paper (200, 150) moves to the origin, the
// page turns by 4 degrees (the angle is in hundredths), shrinks to nine tenths and moves back.
// Turned about a corner instead, part of the page would leave the paper.
const T2DLtGeneral turned = T2DLtTranslate(-200'000, -150'000) + T2DLtRotate(400) + T2DLtScale(0.9) +
                            T2DLtTranslate(200'000, 150'000);

// Ends the job before it reads it, so a caller can add no page afterwards and must not call EndDoc
// again. The failed end is an EXPECT since an ASSERT cannot stand in a function that returns a
// value; callers compare the returned measure with a limit of their own.
double WrongOnPaper(PrintJob& job, const TovixPixels::View& direct, const std::string& name) {
    EXPECT_GT(job.context.EndDoc(), 0) << name;
    const auto printed = Ghostscript(job.Path());
    Show(*printed, "print-" + name);
    return WrongPixels(*printed, direct);
}

// Adds to the usual mixture two things that need care in print: a picture with a transparent
// colour and a box with a graded fill.
MixedPage FullPage() {
    MixedPage  page  = MixedPage::Make();
    const auto keyed = MixedPage::MakePicture(8);
    // Rows 30 to 89 and columns 40 to 119 get the index 255, which becomes the transparent colour
    // below. That leaves a hole of 80 by 60 pixels, through which the page beneath has to show.
    for (int y = 30; y < 90; ++y)
        std::fill_n(keyed->GetView().Row(y) + 40, 80, 255);
    keyed->SetTransparentColour(PALETTEINDEX(255));
    page.AddPicture({260, 130, 330, 180}, keyed);
    MixedPage::Item& graded = page.AddBox({330, 190, 390, 240}, 0);
    const CFillSolid brown(RGB(120, 60, 0));
    const auto       ramp = CGDIBrush::CreateLinearFillBrush(graded.box, 0, 0xFFFFFF);
    graded.brush          = MakePtr<CGDIBrush>(&brown, ramp->GetFill());
    return page;
}

// One page is printed under eight settings and has to look the same under each, so the expected
// bitmap is drawn once, with the same transform that the jobs get. A setting may change how the
// page is cut into pictures, but not what is seen.
TEST(PrinterRC, APageLooksAsOnABitmapUnderEveryOption) {
    MixedPage  page   = FullPage();
    const auto direct = page.DrawInContext(turned);
    Show(*direct, "print-direct");
    // Members left out of a row keep their defaults: "whole" has no flags and the usual memory.
    // The last two rows allow 1 << 20 and 1 << 18 bytes, that is 1 MB and 256 KB, so that a large
    // bitmap has to be made in bands.
    const struct {
        const char*             name;
        CPrinterRC::ImageOption image;
        bool                    single = false, polygon = false, allAsBitmap = false;
        size_t                  budget = 0; // of memory; 0: the usual one
    } cases[]               = {{"whole", CPrinterRC::ImageWhole},
                               {"strips", CPrinterRC::ImageStrips},
                               {"mask", CPrinterRC::ImageMask, true},
                               {"polygon", CPrinterRC::ImageWhole, true, true},
                               {"polygon-strips", CPrinterRC::ImageStrips, false, true},
                               {"bitmap", CPrinterRC::ImageWhole, false, false, true},
                               {"bitmap-bands", CPrinterRC::ImageWhole, false, false, true, 1 << 20},
                               {"strips-bands", CPrinterRC::ImageStrips, false, false, false, 1 << 18}};
    MemoryManager&   memory = MemoryManager::GetInstance();
    const size_t     usual  = memory.GetBudget();
    // The memory manager is a singleton, so a small budget left behind would slow or change the
    // tests that follow. The guard puts the usual one back even when the test is left early.
    const AtScopeEnd reset([&] { memory.SetBudget(usual); });
    for (const auto& c : cases) {
        memory.SetBudget(c.budget ? c.budget : usual);
        PrintJob job(SmallPrinter(), turned);
        job.context.SetTransparentOptions(288, c.single, c.polygon, c.image);
        job.context.SetAllAsBitmap(c.allAsBitmap);
        EXPECT_TRUE(job.Print(page));
        EXPECT_LE(WrongOnPaper(job, *direct, c.name), 0.05) << c.name;
    }
}

// Of the 120 ovals, the 80 whose number is no multiple of three are translucent, and neighbours
// overlap, being 35 by 40 points in size but only 3 apart across and 10 down. Flattening them one
// at a time would replay the page for each, so the test counts the replays.
TEST(PrinterRC, ManyTranslucentObjectsAreFlattenedTogether) {
    MixedPage page;
    page.AddBox({20, 20, 380, 200}, RGB(240, 220, 120));
    const CFillSolid black;
    for (int i = 0; i < 120; ++i) {
        MixedPage::Item& oval = page.AddOval({5 + 3 * i, 20 + i % 20 * 10, 40 + 3 * i, 60 + i % 20 * 10},
                                             RGB(2 * i, 90, 255 - 2 * i), i % 3 ? 120 : 255);
        // Even ovals have an outline 3 points wide and odd ones none, so that areas with and
        // without a pen around the fill are joined.
        oval.pen = i % 2 ? nullptr : MakePtr<CGDIPen>(&black, MakePtr<CLineStyleSolid>(3000).get());
    }
    const auto direct = page.DrawInContext();
    for (const auto image : {CPrinterRC::ImageWhole, CPrinterRC::ImageStrips, CPrinterRC::ImageMask}) {
        int      drawn = 0;
        // Wraps the page to count how often the printer context asks for the drawing. The count
        // depends on the number of passes, and the limit of 6 below holds it far under the 80
        // translucent objects.
        Drawn    counted([&](CRenderContext& context) { ++drawn, page.Render(&context); });
        PrintJob job;
        job.context.SetTransparentOptions(288, false, false, image);
        job.context.SetAutoRasterise(false);
        EXPECT_TRUE(job.Print(counted));
        EXPECT_LE(WrongOnPaper(job, *direct, FormatA("together-%d", image)), 0.1) << int(image);
        EXPECT_LE(drawn, 6) << int(image); // to measure, to print, and for colours and coverage
    }
}

// Two failures with two messages: the path of the output itself is bad, or the output is fine and
// the temporary file cannot be made. The log hook refers to a local string, so it is taken away
// before the test ends.
TEST(PrinterRC, AJobThatCannotBeWrittenTellsWhyInTheLog) {
    const TempFolder folder;
    std::string      log;
    Host().log       = [&](std::string_view text) { log += text; };
    // The chain stops at the first call that fails and returns false, whichever it is. What failed
    // is seen from the log alone.
    const auto print = [&](const CString& path) {
        const auto     dc = SmallPrinter().CreatePrinterDC();
        const DOCINFOW document{u"A test", path};
        return dc->StartDocW(&document) > 0 && dc->StartPage() > 0 && dc->EndPage() > 0 && dc->EndDoc() > 0;
    };
    EXPECT_FALSE(print(folder.Name("none/a.ps")));
    // The exchange empties the log while comparing it, so that the second half does not find the
    // message of the first.
    EXPECT_EQ(std::exchange(log, {}), "A file is not written: bad path: " + folder.Path("none/a.ps"));

    // The value is copied because setenv may invalidate the pointer that getenv gave. The pointer
    // itself is kept only to tell a variable that was not set from an empty one, since the first
    // has to be unset again and not set to nothing.
    const char* const before = std::getenv("TMPDIR");
    const std::string kept   = before ? before : "";
    setenv("TMPDIR", folder.Path("none").c_str(), true);
    EXPECT_FALSE(print(folder.Name("a.ps")));
    before ? setenv("TMPDIR", kept.c_str(), true) : unsetenv("TMPDIR");
    Host().log = nullptr;
    EXPECT_THAT(log, HasSubstr("A file is not written: " + folder.Path("none/print-")));
}

// A pen of width zero is thin but visible in some drawing systems; here it has to leave no mark.
// The hollow brush keeps the rectangle from being filled, so the paper must equal a blank one
// without a single differing pixel.
TEST(PrinterRC, APenWithoutAWidthDrawsNothing) {
    Drawn    page([](CRenderContext& context) {
        const CPenSession   pen(&context, RGB(0, 0, 0), 0.);
        const CBrushSession hollow(&context, *CGDIBrush::GetNull());
        context.Rectangle(CRect(50'000, 50'000, 300'000, 200'000));
        context.LineTo(CPoint(50'000, 50'000), CPoint(300'000, 200'000));
    });
    PrintJob job;
    ASSERT_TRUE(job.Print(page));
    ASSERT_GT(job.context.EndDoc(), 0);
    const auto printed = Ghostscript(job.Path());
    CBitmapRC  blank;
    blank.Create(printed->Size(), CBitmapRC::Depth32);
    blank.Clear(0xFFFFFF);
    EXPECT_EQ(WrongPixels(*printed, *blank.GetBitmap()), 0);
}

// Draws a long line and a nearly pointlike one with each cap. The short one is almost nothing but
// its caps, so a wrong cap cannot hide behind the body of the line.
TEST(PrinterRC, LinesHaveTheCapsOfABitmap) {
    Drawn    page([](CRenderContext& context) {
        CLineStyleSolid line(30'000);
        for (const auto cap :
             {CLineStyle::Flat, CLineStyle::Extended, CLineStyle::Round, CLineStyle::Projecting}) {
            line.SetLineCap(cap);
            const CPenSession pen(&context, CFillSolid::GetStockBlack(), &line);
            // The value of the enumerator chooses the row. Rows lie 60 points apart and a line is
            // 30 wide, so even with caps that reach out by half the width there is white between
            // them.
            const int         y = 50'000 + 60'000 * cap;
            context.LineTo(CPoint(50'000, y), CPoint(200'000, y));
            context.LineTo(CPoint(300'000, y), CPoint(300'100, y)); // as good as a dot
        }
    });
    PrintJob job;
    ASSERT_TRUE(job.Print(page));
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "caps"), 0.05);
}

// Seven dotted lines and two dotted outlines have to look right and still be described briefly. If
// each dot were written as a shape of its own, the job would outgrow the limit at the end.
TEST(PrinterRC, DottedAreasTakeLittleRoom) {
    Drawn    page([](CRenderContext& context) {
        CLineStyleDashed dots(4'000, 0, 400);
        dots.SetLineCap(CLineStyle::Round);
        const CPenSession   pen(&context, CFillSolid::GetStockBlack(), &dots);
        const CBrushSession hollow(&context, *CGDIBrush::GetNull());
        for (int y = 20'000; y < 150'000; y += 20'000)
            context.LineTo(CPoint(20'000, y), CPoint(380'000, y));
        context.Ellipse(CRect(40'000, 160'000, 200'000, 280'000));
        context.Rectangle(CRect(220'000, 160'000, 380'000, 280'000));
    });
    PrintJob job;
    ASSERT_TRUE(job.Print(page));
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "dots"), 0.05);
    // The size is read after WrongOnPaper has ended the job, when the whole file is written. It
    // covers everything in the file and not just the page.
    EXPECT_LT(ReadFile(job.Path()).size(), 15'000u);
}

// A dot is 0.02 points wide, which at 300 dpi is about 0.08 of a pixel, and still it has to
// blacken one pixel and no more. The dots are 2.4 points or exactly 10 pixels apart, starting at
// pixel 100.2, so each lies at the same place within its pixel and none crosses into the next.
TEST(PrinterRC, AShapeWithinOnePixelPaintsIt) {
    constexpr int dpi = 300, count = 10;
    Drawn         page([](CRenderContext& context) {
        const CBrushSession black(&context, RGB(0, 0, 0));
        T2DPolyPolygon      together; // each of them twice
        for (int i = 0; i < count; ++i) {
            const CRect dot(CPoint(24'050 + i * 2'400, 24'050), CSize(20, 20));
            // The first five are drawn singly, the last five as one shape of many parts. Each part
            // is there twice, since two equal parts would cancel each other if overlaps were left
            // unfilled.
            if (i < count / 2)
                context.Rectangle(dot);
            else
                (together += dot) += dot;
        }
        context.PolyPolygon(together.points, together.counts);
    });
    TCPrinter     printer;
    // With no margins the pixels of the paper count from its corner, so 24.05 points is column 100
    // without an offset. Margins would move the window that is searched below.
    printer.printer = {.dpi = {dpi, dpi}, .paper = {1600, 1200}, .margins = {}};
    PrintJob job(printer);
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    const auto printed = Ghostscript(job.Path(), dpi, 1, 1);
    int        painted = 0;
    for (int y = 90; y < 110; ++y)
        for (int x = 90; x < 210; ++x)
            painted += At(*printed, x, y) == 0;
    EXPECT_EQ(painted, count);
}

// Equal rules have to come out equally thick although each begins at another fraction of a pixel:
// they are 5.03 points apart, which is 20.96 pixels at 300 dpi. A rule whose edges were rounded
// separately would be a pixel thicker in one place than in another.
TEST(PrinterRC, RulesAreAsThickWhereverTheyLie) {
    constexpr int    dpi = 300, each = 10;
    constexpr double widths[] = {250, 500, 750, 1000, 1500}; // thousandths of a point
    Drawn            page([&](CRenderContext& context) {
        for (int i = 0; i < int(std::size(widths)) * each; ++i) {
            const CPenSession pen(&context, RGB(0, 0, 0), widths[i / each]);
            context.LineTo(CPoint(0, 5'000 + i * 5'030), CPoint(300'000, 5'000 + i * 5'030));
        }
    });
    TCPrinter        printer;
    printer.printer = {.dpi = {dpi, dpi}, .paper = {1600, 1200}, .margins = {}};
    PrintJob job(printer);
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    const auto       printed = Ghostscript(job.Path(), dpi, 1, 1);
    // Holds the thickness of the rules in pixels, from top to bottom, as found down column 600,
    // which all of them cross.
    std::vector<int> dots;
    // A black pixel below a black one lengthens the last run, and one below a white one begins a
    // new run. The scan starts at row 1 because it looks at the row above; the first rule lies
    // near row 21, so the top row is paper.
    for (int y = 1; y < printed->Height(); ++y)
        if (At(*printed, 600, y) == 0)
            At(*printed, 600, y - 1) == 0 ? void(++dots.back()) : dots.push_back(1);
    ASSERT_EQ(dots.size(), std::size(widths) * each);
    // The rules come in groups of ten. Within a group the thickness must equal that of the rule
    // before, and at the first of a group (10, 20, 30, 40) it must be greater, which shows that
    // the widths are told apart and not all rounded to the same.
    for (size_t i = 1; i < dots.size(); ++i)
        EXPECT_TRUE(i % each ? dots[i] == dots[i - 1] : dots[i] > dots[i - 1]) << i << ": " << dots[i];
}

// A host may ask RectVisible and leave out what it denies. Since the page is replayed with
// different areas in view, a wrong denial would drop an oval from a pass that needs it, and the
// ovals run from 70 points left of the paper to 40 beyond its right edge.
TEST(PrinterRC, AHostMaySkipWhatIsNotVisible) {
    MixedPage all;
    for (int i = 0; i < 24; ++i)
        all.AddOval(CRect(CPoint(i * 20 - 70, 40 + i % 5 * 30), CSize(50, 60)), 0x0A4073 * i & 0xFFFFFF,
                    i % 3 ? 255 : 120);
    Drawn    page([&](CRenderContext& context) {
        MixedPage seen = all;
        // Works on a copy made for this replay. Removing items from the page itself would lose
        // them for later passes, which may look at another area.
        std::erase_if(seen.items,
                         [&](const MixedPage::Item& item) { return !context.RectVisible(item.box); });
        seen.Render(&context);
    });
    PrintJob job;
    job.context.SetAutoRasterise(false);
    // Printed twice in one job, so that anything the first page leaves behind shows as a
    // difference on the second.
    job.Print(page);
    job.Print(page);
    job.context.EndDoc();
    auto direct = all.DrawInContext();
    // The printer cannot mark the outer 2 points on the left and 1 on the right, so the expected
    // bitmap is whitened there. The margins above and below need nothing, as the ovals lie between
    // 40 and 220 points down.
    for (const CRect margin : {CRect(0, 0, 2, 300), CRect(399, 0, 400, 300)})
        direct->Clear(0xFFFFFF, &margin);
    for (const int number : {1, 2}) {
        const auto printed = Ghostscript(job.Path(), 72, number);
        Show(*printed, "print-skipping");
        EXPECT_LE(WrongPixels(*printed, *direct), 0.05);
    }
}

// The triangles of the metafile overlap and differ in colour, so if a replay took one record for
// another, the wrong colour would appear beneath the translucent oval.
TEST(PrinterRC, TheRecordsOfAMetafileKeepTheirNumbersUnderTransparency) {
    const auto recording = TovixDC::RecordEmf({0, 0, 5000, 5000});
    for (int i = 0; i < 5; ++i) {
        CBrush       brush(RGB(50 * i, 200 - 40 * i, 90));
        const CPoint corners[] = {{i * 25, 170}, {i * 25 + 30, 20}, {i * 25 + 70, 150}};
        recording->SelectStockObject(NULL_PEN);
        recording->SelectObject(&brush);
        recording->Polygon(corners, 3);
    }
    const MetafileHandle metafile = TovixDC::FinishEmf(*recording);
    MixedPage            above;
    above.AddOval({150, 60, 330, 160}, RGB(255, 0, 0), 120);
    above.AddBox({200, 100, 380, 120}, 0);
    Drawn      page([&](CRenderContext& context) {
        context.PlayMetaFile(metafile, {20'000, 20'000, 300'000, 280'000});
        above.Render(&context);
    });
    const auto direct = page.DrawInContext();
    // Makes sure that the metafile draws at all. Without this, two pages that both lack it would
    // agree and the test would pass.
    ASSERT_NE(At(*direct, 100, 200), 0xFFFFFFu);
    for (const auto mode : {RC_PicMode::Records, RC_PicMode::Whole}) {
        PrintJob job;
        job.context.SetPicMode(mode);
        EXPECT_TRUE(job.Print(page));
        EXPECT_LE(WrongOnPaper(job, *direct, "metafile-" + std::to_string(int(mode))), 0.05);
    }
}

// The page sets neither the font nor the colour of its text; both, and a shift, come from sessions
// opened before Render. Where the page is flattened it is replayed on another context, which has
// to take over that state, or the text would change its face, colour or place.
TEST(PrinterRC, WhatWasPushedBeforeThePageHoldsWhereItIsFlattened) {
    Drawn      page([](CRenderContext& context) {
        context.TextOutW({20'000, 100'000}, u"Hog");
        const CBrushSession veil(&context, RGB(255, 0, 0), BYTE(128));
        context.Rectangle({20'000, 30'000, 200'000, 120'000});
    });
    // The same function serves the bitmap and the printer, so both get the same state around the
    // same page. The sessions stay open until Render has returned.
    const auto draw = [&](CRenderContext& context) {
        const CFontSession      lettering(&context, CGDIFont(u"DejaVu Sans", -90'000));
        const CBrushSession     black(&context, RGB(0, 0, 90));
        const CTransformSession moved(&context, T2DLtTranslate(30'000, 20'000));
        context.Render(&page);
    };
    Drawn      whole(draw);
    const auto direct = whole.DrawInContext();
    for (const bool asBitmap : {false, true}) {
        PrintJob job;
        job.context.SetTransparentOptions(288, false, false, CPrinterRC::ImageWhole);
        job.context.SetAllAsBitmap(asBitmap);
        // The page is begun and ended by hand because the pushed state has to surround the call of
        // Render, which job.Print would make by itself.
        job.context.StartPage();
        draw(job.context);
        EXPECT_GT(job.context.EndPage(), 0);
        EXPECT_LE(WrongOnPaper(job, *direct, "pushed"), 0.05) << asBitmap;
    }
}

// The picture has 10 rows to a point and its stripes are two rows black and two white. A printed
// pixel that took its value from one row would be 0 or 255, while the average is about 128, so
// greys near the middle prove that the rows were averaged.
TEST(PrinterRC, FinePicturesAreAveragedWhereTheyAreFlattened) {
    CLtBitmap stripes(CSize(1600, 1200), 24);
    for (int y = 0; y < 1200; ++y)
        std::fill_n(stripes.GetView().Row(y), 3 * 1600, y % 4 < 2 ? 0 : 255);
    Drawn    page([&](CRenderContext& context) {
        context.DrawBitmap(&stripes, {20'000, 20'000, 180'000, 140'000});
        {
            // The veil is itself grey 128 and hardly opaque, 10 of 255, so it has the first
            // picture flattened without moving the average.
            const CBrushSession veil(&context, RGB(128, 128, 128), BYTE(10));
            context.Rectangle({20'000, 20'000, 180'000, 140'000});
        }
        const CTransformSession turn(&context, T2DLtRotate(1500) + T2DLtTranslate(200'000, 140'000));
        context.DrawBitmap(&stripes, {0, 0, 160'000, 120'000});
    });
    PrintJob job;
    job.context.SetAutoRasterise(false);
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    const auto printed = Ghostscript(job.Path());
    Show(*printed, "print-stripes");
    // These are the centres of the two pictures. The first is halfway between 20 and 180 and
    // between 20 and 140. The second is turned by 15 degrees: its centre (80, 60) comes to 200 +
    // 77.3 + 15.5 = 293 across and 140 + 58 - 20.7 = 177 down. Forty pixels along a diagonal are
    // sampled around each, so that the stripes are crossed.
    for (const CPoint middle : {CPoint(100, 80), CPoint(293, 177)})
        for (int i = -20; i < 20; ++i)
            EXPECT_NEAR(At(*printed, middle.x + i, middle.y + i) & 255, 128, 40) << middle.x << ' ' << i;
}

// The list has three corners and does not repeat the first, so the bottom side from (340, 200) to
// (60, 200) exists only because a polygon is closed. If the outline went to the flattening as an
// open line, that side would be missing.
TEST(PrinterRC, AnOutlineStaysClosedUnderSomethingTranslucent) {
    Drawn    page([](CRenderContext& context) {
        const CPenSession pen(&context, RGB(0, 0, 0), 9000.0);
        T2DArrayPoint     triangle;
        triangle.assign({{60'000, 200'000}, {200'000, 60'000}, {340'000, 200'000}});
        context.Polygon(triangle);
        const CPenSession   none(&context, *CGDIPen::GetNull());
        const CBrushSession veil(&context, RGB(255, 0, 0), BYTE(60));
        context.Rectangle({40'000, 40'000, 360'000, 240'000});
    });
    PrintJob job;
    job.context.SetTransparentOptions(288, false, false, CPrinterRC::ImageWhole);
    ASSERT_TRUE(job.Print(page));
    const auto direct = page.DrawInContext();
    // The middle of the closing side. Black beneath a veil of opacity 60 stays at 60 or less in
    // each channel, while bare paper would be far lighter, so the reference is known to have the
    // side before the print is compared with it.
    EXPECT_LT(At(*direct, 200, 200) & 255, 100u);
    EXPECT_LE(WrongOnPaper(job, *direct, "outline"), 0.05);
}

// White over paper changes nothing, and yellow takes away blue only, so red and green have to stay
// at exactly 255. Rounding while the layers are mixed would show here as 254.
TEST(PrinterRC, PaperStaysWhiteUnderWhatAddsNothingToIt) {
    MixedPage page;
    page.AddBox({20, 20, 380, 280}, 0xFFFFFF, 128);
    page.AddBox({20, 20, 380, 280}, RGB(255, 255, 0), 128);
    PrintJob job;
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    // Red and green are the two lowest bytes of a colour value, which is what the mask keeps; blue
    // is free to differ.
    EXPECT_EQ(At(*Ghostscript(job.Path()), 200, 150) & 0xFFFF, 0xFFFFu);
}

// A page may be built by several calls of Render. The second one finds ink on the paper that it
// cannot replay, so a translucent object of it comes out right only beside the earlier content.
TEST(PrinterRC, WhatIsRenderedNextLeavesThePageAsItWas) {
    MixedPage content, marks;
    content.AddBox({50, 50, 300, 200}, RGB(150, 0, 50));
    content.AddOval({60, 60, 200, 150}, RGB(0, 0, 250), 128);
    marks.AddBox({10, 10, 12, 30}, 0);
    marks.AddBox({380, 280, 390, 290}, 0);
    marks.AddOval({310, 60, 390, 150}, 0, 128);
    MixedPage both = content;
    // The order of the items is the order of drawing, so the marks are appended after the content,
    // just as they are rendered later.
    both.items.insert(both.items.end(), marks.items.begin(), marks.items.end());
    for (const bool asBitmap : {false, true})
        for (const bool onContent : {false, true}) {
            PrintJob job;
            job.context.SetTransparentOptions(288, false, false, CPrinterRC::ImageWhole);
            job.context.SetAllAsBitmap(asBitmap);
            job.context.StartPage();
            job.context.Render(&content);
            MixedPage next = marks;
            // This oval lies in the middle of the content of the first call, unlike the other
            // marks, which keep clear of its box from (50, 50) to (300, 200).
            if (onContent)
                next.AddOval({100, 100, 150, 150}, 0, 128);
            job.context.Render(&next);
            EXPECT_GT(job.context.EndPage(), 0);
            // The flag itself is the expected count: one warning when something translucent lies
            // on earlier content, none otherwise. With a warning the looks are not promised, so
            // the paper is compared only without one.
            EXPECT_EQ(job.context.GetDevice()->GetOutputWarnings().size(), size_t(onContent));
            if (!onContent) {
                EXPECT_LE(WrongOnPaper(job, *both.DrawInContext(), "next"), 0.05) << asBitmap;
            }
        }
}

// The exception leaves a clip area of 9 by 9 points pushed and whatever pass was running
// unfinished. If Render did not put both right on the way out, the second page would be cut to a
// corner or be missing.
TEST(PrinterRC, AnExceptionOutOfOnePageLeavesTheNextWhole) {
    const T2DArrayPoint frame(CRect(0, 0, 9000, 9000), true);
    MixedPage           content;
    content.AddBox({50, 50, 300, 200}, RGB(150, 0, 50));
    content.AddOval({60, 60, 200, 150}, RGB(0, 0, 250), 128);
    for (const int passes : {0, 1, 2, 3}) { // before it, and then while an area is flattened
        int      drawn = 0;
        Drawn    letter([&](CRenderContext& context) {
            context.PushClipArea(&frame);
            // The counter runs on across both pages and is not set back, so the exception is
            // thrown once, in the chosen replay of the first page, and the second page is drawn
            // undisturbed.
            if (drawn++ == passes)
                throw std::runtime_error("a record without a name");
            context.PopClipArea();
            content.Render(&context);
        });
        PrintJob job;
        job.context.StartPage();
        EXPECT_THROW(job.context.Render(&letter), std::runtime_error);
        // The page can still be ended in order, which keeps the job usable. The second page is
        // then looked at by its number, 2.
        EXPECT_GT(job.context.EndPage(), 0);
        EXPECT_TRUE(job.Print(letter));
        EXPECT_GT(job.context.EndDoc(), 0);
        EXPECT_LE(WrongPixels(*Ghostscript(job.Path(), 72, 2), *content.DrawInContext()), 0.05) << passes;
    }
}

// The objects of the garland have lines of their own, while those that are drawn follow the curve.
TEST(PrinterRC, AGarlandLooksAsOnABitmap) {
    // A chain with one kind of object, a yellow box of 20 by 20 points with a red line around it.
    // The box brings its own pen and brush, which is what the printer has to keep apart from the
    // line that it decorates.
    struct Boxes : CChain {
        using CChain::CChain;
        int                     GetSize() const override { return 1; }
        std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Boxes>(*this); }
        // Reaches 11 points each way: 10 for the box and 1 for the outer half of its line, which
        // is 2 points wide. A smaller answer would let the line be cut off wherever this box
        // decides what is drawn.
        CRect                   GetVisibleBox(const T2DLtGeneral& placement, int) const override {
            return placement.ApplyTo(CRect(-11'000, -11'000, 11'000, 11'000), true);
        }
        void DrawObject(Kernel::CPtr<IDrawingLineRenderer>& on, const T2DLtGeneral& placement,
                        int) const override {
            T2DArrayPoint box(CRect(-10'000, -10'000, 10'000, 10'000), true);
            // Only the corners are moved and turned to their place on the curve. The pen is pushed
            // as it is, and the pops below come in the reverse order of the pushes.
            box.Transform(placement);
            const CGDIBrush yellow(RGB(250, 210, 60));
            const CGDIPen   red(RGB(200, 0, 0), 2000.);
            on->PushBrush(&yellow);
            on->PushPen(&red);
            on->PolyPolygon(box, {int(box.size())});
            on->PopPen();
            on->PopBrush();
        }
    };
    const Boxes           boxes(22'000);
    const CLineStyleChain chain(20'000, &boxes);
    const CFillSolid      black;
    MixedPage             page;
    page.AddOval({40, 40, 260, 200}, 0).brush = nullptr;
    // Addresses the oval just added, which is at the back of the items. Its brush was taken away,
    // so the garland is all that it draws.
    page.items.back().pen                     = MakePtr<CGDIPen>(&black, &chain);
    PrintJob job;
    ASSERT_TRUE(job.Print(page));
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "garland"), 0.05);
}

// On the cyan plate the magenta ground leaves nothing and the cyan box is black. With trapping the
// box has to spread a little beneath the edge of its neighbour, so that a plate set slightly askew
// shows no white gap.
TEST(PrinterRC, TrappingSpreadsAShapeThatLiesOnAnother) {
    MixedPage page;
    page.AddBox({20, 20, 380, 280}, 0).brush   = BrushOf(CCMYKColour(0x00FF0000));
    page.AddBox({100, 100, 200, 200}, 0).brush = BrushOf(CCMYKColour(0xFF000000));
    const CDrawModeSepCMYK cyan;
    for (const bool on : {false, true}) {
        PrintJob job;
        job.context.SetRCFlag(RC_Flags::Separation, true);
        job.context.SetTrapping(on, 50, 12, 2, 133, false);
        // The mode has to be in force while the page is rendered, so it is pushed before Print. It
        // decides that one plate is printed and not the colours.
        job.context.PushDrawMode(&cyan);
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        job.context.PopDrawMode();
        const auto printed = Ghostscript(job.Path());
        // The box begins at 100 points. With trapping the ink has to reach the pixel at 98, but 95
        // stays paper in both cases, so the spread is more than 1 point and less than 5.
        EXPECT_EQ(At(*printed, 98, 150), on ? 0 : 0xFFFFFFu);
        EXPECT_EQ(At(*printed, 95, 150), 0xFFFFFFu);
    }
}

// Pictures and graded fills are removed first because they may need pictures of their own. What
// remains is opaque and has to print as shapes; one translucent oval must then bring a picture in.
TEST(PrinterRC, AnOpaquePageHoldsNoPicture) {
    MixedPage page = MixedPage::Make(true);
    std::erase_if(page.items, [](const MixedPage::Item& item) {
        return item.picture || (item.brush && item.brush->GetFill()->GetType() == Fill::Other);
    });
    for (const bool opaque : {true, false}) {
        // The oval is added to the shared page, so the opaque case has to come first in the list.
        if (!opaque)
            page.AddOval({10, 10, 100, 100}, 0, 100);
        PrintJob job;
        job.Print(page);
        job.context.EndDoc();
        // The search starts at the first page, since the procedures before it may contain the same
        // word. If no page was found, the search would start beyond the end and find nothing.
        EXPECT_EQ(job.Text().find("picture ", job.Text().find("%%Page:")) == std::string::npos, opaque);
    }
}

// The second way to print: the page is recorded as a render tree, which a visitor feeds to the
// device. The reference is drawn in a render target for the same reason and not in a context.
TEST(PrinterRenderTreeDevice, PrintsThePage) {
    const MixedPage page = FullPage();
    for (const bool plain : {false, true}) {
        const TempFolder         folder;
        const TCPrinter          printer = SmallPrinter();
        RenderTreeDeviceSettings settings;
        // When plain, these settings turn curves, special lines and clips into simpler things and
        // transparency into strips. The look may not suffer, so both rounds have the same limit.
        settings.transparency = plain ? RenderTreeDeviceSettings::Transparency::Strip : settings.transparency;
        settings.expandCurves = settings.noExtLineStyles = settings.noPolygonClipping = plain;
        PrinterRenderTreeDevice device(&printer, &settings);
        const DOCINFOW          document{u"Tree", folder.Name("job.ps")};
        ASSERT_TRUE(device.StartDocW(&document) && device.StartPage());
        DeviceRenderTreeVisitor(&device).Render(page.Record(turned).get());
        ASSERT_TRUE(device.EndPage() && device.EndDoc());

        const auto printed = Ghostscript(folder.Path("job.ps"));
        Show(*printed, "print-tree-" + std::to_string(plain));
        EXPECT_LE(WrongPixels(*printed, *page.DrawInTarget(turned)), 0.05) << plain;
    }
}

// The host says no after the page has begun, when part of it may be written already. Then both the
// page and the document have to report failure, and no file may remain that looks like a finished
// job.
TEST(PrinterRenderTreeDevice, TheHostsAbortProcedureEndsTheJob) {
    const TempFolder        folder;
    const TCPrinter         printer = SmallPrinter();
    PrinterRenderTreeDevice device(&printer, nullptr);
    const DOCINFOW          document{u"Tree", folder.Name("job.ps")};
    ASSERT_TRUE(device.StartDocW(&document) && device.StartPage());
    device.SetAbortProc([] { return false; });
    DeviceRenderTreeVisitor(&device).Render(FullPage().Record().get());
    EXPECT_FALSE(device.EndPage());
    EXPECT_FALSE(device.EndDoc());
    EXPECT_FALSE(std::filesystem::exists(folder.Path("job.ps")));
}

// Here the host gives up through the visitor and not through a procedure. The visitor is told
// before it renders, yet EndPage and EndDoc must still learn of it.
TEST(PrinterRenderTreeDevice, AnAbandonedPageEndsTheJob) {
    const TempFolder        folder;
    const TCPrinter         printer = SmallPrinter();
    PrinterRenderTreeDevice device(&printer, nullptr);
    const DOCINFOW          document{u"Tree", folder.Name("job.ps")};
    ASSERT_TRUE(device.StartDocW(&document) && device.StartPage());
    DeviceRenderTreeVisitor visitor(&device);
    visitor.Abort();
    visitor.Render(FullPage().Record().get());
    EXPECT_FALSE(device.EndPage());
    EXPECT_FALSE(device.EndDoc());
    EXPECT_FALSE(std::filesystem::exists(folder.Path("job.ps")));
}

// The translucent red and blue boxes overlap and are flattened as one area. The blue one is drawn
// inside a frame from 60 to 100 points; if that frame also cut the shared area, the red outside it
// would be lost.
TEST(PrinterRC, AnAreaThatStandsForOthersIsNotCutToItsOwnersFrame) {
    MixedPage under, framed;
    under.AddBox({20, 20, 300, 30}, 0);
    under.AddBox({10, 10, 200, 200}, RGB(255, 0, 0), 128);
    framed.AddBox({50, 50, 150, 150}, RGB(0, 0, 255), 128);
    Drawn    page([&](CRenderContext& context) {
        // The clip is given in the units of the device, so the frame is first carried through the
        // current transform, which differs between a bitmap and the printer.
        under.Render(&context);
        const CClip frame(
               context.GetCurrentTransform().ApplyToMaxRect(CRect(60'000, 60'000, 100'000, 100'000)));
        context.PushClip(&frame);
        framed.Render(&context);
        context.PopClip();
    });
    PrintJob job;
    job.context.SetTransparentOptions(144, false, false, CPrinterRC::ImageWhole);
    job.Print(page);
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "merged"), 0.05);
}

// In this mode the printer context draws into the bitmap of the host and not on paper. The sign of
// the owner chooses between an object with all beneath it and the object alone.
TEST(PrinterRC, AHostLeadsObjectsIntoABitmapOfItsOwn) {
    const MixedPage all = MixedPage::Make();
    for (const int owner : {7, -4}) {
        MixedPage page = all, wanted;
        // With owner 7 the range is 0 to 8, the first eight objects. With owner -4 it is 4 to 5,
        // which is object 4 by itself. The printed selection has to match this one.
        wanted.items.assign(all.items.begin() + (owner < 0 ? -owner : 0),
                            all.items.begin() + std::abs(owner) + 1);
        CBitmapRC target;
        ASSERT_TRUE(target.Create(MixedPage::points, CBitmapRC::Depth32));
        // The bitmap was created without an area of the page, so it is told here that 1000 units
        // make one pixel.
        target.SetViewTransform(T2DLtScale(0.001));
        PrintJob job;
        job.context.SetRCMode(CPrinterRC::ModeTrans, owner, &target, MixedPage::paper);
        page.Render(&job.context);
        EXPECT_LE(WrongPixels(*target.GetBitmap(), *wanted.DrawInContext()), 0.05) << owner;
    }
}

// The first page goes through Render and is reset, the second is drawn straight into the context.
// If the list of objects, the bitmap or the abort of the first page survived, the second would be
// empty or cut.
TEST(PrinterRC, WhatIsDrawnAfterAPageAndAResetIsPrinted) {
    MixedPage rendered, direct;
    for (int i = 0; i < 3; ++i) {
        rendered.AddBox({500 * i, 20, 500 * i + 90, 90}, RGB(200, 0, 0), 128); // two lie beside the page
        direct.AddOval({20, 20 + 80 * i, 90, 90 + 80 * i}, RGB(0, 0, 200));
    }
    for (const std::string how : {"plain", "as a bitmap", "aborted"}) {
        Drawn    page([&](CRenderContext& context) {
            rendered.Render(&context);
            how == "aborted" ? context.Abort() : void();
        });
        PrintJob job;
        job.context.SetAllAsBitmap(how == "as a bitmap");
        job.context.StartPage();
        job.context.Render(&page);
        job.context.Reset();
        job.context.EndPage();
        job.context.StartPage();
        direct.Render(&job.context);
        ASSERT_TRUE(job.context.EndPage() > 0 && job.context.EndDoc() > 0);
        EXPECT_LE(WrongPixels(*Ghostscript(job.Path(), 72, 2), *direct.DrawInContext()), 0.05) << how;
    }
}

// Counts how often the job paints a picture, leaving out the procedures before the first page,
// which also contain the word. The job must have a page: without one, substr would be called with
// npos and throw.
int CountPictures(const PrintJob& job) {
    const std::string text = job.Text();
    return CountOf(text.substr(text.find("%%Page:")), "picture ");
}

// Takes the place in points and multiplies it by 1000 for the context. The face holds for this one
// text, while colour and transform are those that the caller has set.
void Write(CRenderContext& context, const CGDIFont& face, CPoint points, const CString& text) {
    const CFontSession font(&context, face);
    context.TextOutW(CPoint(points.x * 1000, points.y * 1000), text);
}

// Text without transparency has to reach the job as type, with its letters placed one by one, and
// not as outlines or pictures. The fonts are chosen to upset the spacing: a size of 10.37 points
// is 41.5 pixels at 288 dpi, and rounding that for each letter would add up along the line.
TEST(PrinterRC, UprightTextIsSetAsTextAndKeepsItsLength) {
    Drawn    page([](CRenderContext& context) {
        const CBrushSession ink(&context, RGB(0, 0, 120));
        CGDIFont            odd(u"DejaVu Sans", -10'370), ruled(u"Liberation Serif", 31'000), turned = odd;
        ruled.lfUnderline   = true;
        // Tenths of a degree, so 20 degrees. The font itself is turned here, while the blocks
        // below stretch and mirror the page around an upright font.
        turned.lfEscapement = 200;
        Write(context, odd, {10, 30},
                 u"A size between two pixels of the printer must not shorten this line.");
        Write(context, ruled, {10, 70}, u"Underlined");
        Write(context, turned, {250, 110}, u"Turned by its font");
        {
            const CTransformSession wide(&context, T2DLtScale(2, 1));
            Write(context, ruled, {5, 140}, u"Wide");
        }
        {
            const CTransformSession mirrored(&context, T2DLtScale(-1, 1));
            // Mirrored across the left edge, -390 becomes 390, so the word begins at the right and
            // runs back into the paper.
            Write(context, ruled, {-390, 150}, u"Mirrored");
        }
        context.Rectangle({10'000, 230'000, 200'000, 240'000});
        const CBrushSession veil(&context, RGB(255, 0, 0), BYTE(128));
        CGDIFont            leaning(u"Liberation Serif", -70'000);
        leaning.lfItalic = true;
        Write(context, leaning, {40, 260}, u"jiff"); // reaches beyond its box on both sides
        // The same word again, but on bare paper, whereas the first one crosses the bar drawn
        // above. Just one of the two has something beneath it to be mixed with, which agrees with
        // the single picture counted below.
        Write(context, leaning, {280, 260}, u"jiff");
    });
    PrintJob job;
    job.context.SetTransparentOptions(288, false, false, CPrinterRC::ImageWhole);
    EXPECT_TRUE(job.Print(page));
    const auto direct = page.DrawInContext();
    EXPECT_LE(WrongOnPaper(job, *direct, "text"), 0.5); // hard edges make small letters bolder
    EXPECT_LE(WrongPixels(*direct, *Ghostscript(job.Path()), 64), 0.02) << "nothing is missing";
    EXPECT_EQ(CountOf(job.Text(), "]xshow"), 4);
    EXPECT_EQ(CountPictures(job), 1);
}

// Adds up how dark the pixels are, 255 for black and 0 for white, from the lowest byte alone,
// which is enough for black on white. The sum grows with the number of pixels, so two pages can be
// compared only at the same resolution or after scaling.
double InkOf(const TovixPixels::View& page) {
    double ink = 0;
    for (int y = 0; y < page.height; ++y)
        for (int x = 0; x < page.width; ++x)
            ink += 255 - BYTE(At(page, x, y));
    return ink;
}

// Small type is easily printed too bold or too pale. The reference is the same text drawn as plain
// outlines at the same resolution, and the ink of the two may differ by a tenth. The text has to
// be found again in a PDF made from the job as well.
TEST(PrinterRC, SmallTextHasTheInkOfItsOutlinesAndIsFoundAgain) {
    Drawn page([](CRenderContext& context) {
        const CBrushSession ink(&context, RGB(0, 0, 0));
        for (int line = 0; line < 20; ++line)
            Write(context, CGDIFont(u"DejaVu Serif", -8500), {10, 20 + 12 * line},
                  u"Łódź, Αθήνα, q\u0301 eine Prüfung (1) shows how much ink the letters get.");
    });
    for (const int dpi : {300, 600}) {
        // The paper in pixels: at 300 dpi 400 * 300 / 72 gives 1666 and 300 * 300 / 72 gives 1250.
        // The product is taken before the division, which would otherwise lose the fraction of 300
        // / 72.
        const CSize paper(MixedPage::points.cx * dpi / 72, MixedPage::points.cy * dpi / 72);
        TCPrinter   printer;
        printer.printer = {.dpi = {dpi, dpi}, .paper = paper, .margins = {}};
        PrintJob job(printer, {}, u"Prüfung (1)");
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);

        CBitmapRC outlines;
        outlines.Create(paper, CBitmapRC::Depth32, MixedPage::paper);
        // Keeps the reference from using type, so that it shows the true shapes of the letters.
        outlines.SetRCFlag(RC_Flags::VectorText, true);
        page.Render(&outlines);
        EXPECT_NEAR(InkOf(*Ghostscript(job.Path(), dpi, 1, 1)) / InkOf(*outlines.GetBitmap()), 1, 0.1) << dpi;

        const Outcome read = test::Run("cd " + job.folder.Path() +
                                       " && ps2pdf job.ps && pdftotext job.pdf - && pdfinfo job.pdf");
        // One hit for each of the 20 lines. The sample has letters from several scripts and a q
        // with a separate accent, so the job has to tell which characters its glyphs stand for.
        EXPECT_EQ(CountOf(read.output, "Łódź, Αθήνα, q\u0301 eine Prüfung (1) shows"), 20) << read.output;
        // This is the title of the job, in which the brackets need care since they also delimit
        // strings in PostScript. The line break tells it from the text, where the same words are
        // followed by more.
        EXPECT_THAT(read.output, HasSubstr("Prüfung (1)\n"));
    }
}

// The same words upright and turned upside down, so that (20, 40) lands at (280, 160). Both have
// to be found by a program that reads text, which could not be if the second were printed as
// shapes.
TEST(PrinterRC, TextThatStandsOnItsHeadIsTypeToo) {
    Drawn    page([](CRenderContext& context) {
        const CBrushSession ink(&context, RGB(0, 0, 0));
        Write(context, CGDIFont(u"DejaVu Serif", -8500), {20, 40}, u"Heads together");
        const CTransformSession turned(&context, T2DLtScale(-1, -1) + T2DLtTranslate(300'000, 200'000));
        Write(context, CGDIFont(u"DejaVu Serif", -8500), {20, 40}, u"Heads together");
    });
    PrintJob job;
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    const Outcome read = test::Run("cd " + job.folder.Path() + " && ps2pdf job.ps && pdftotext job.pdf -");
    EXPECT_EQ(CountOf(read.output, "Heads together"), 2) << read.output;
}

// The boxes of the two halves overlap between 80 and 220 points, but each is clipped to its own
// side of the fold. No warning may come of that, or each double page would give one.
TEST(PrinterRC, PagesThatMeetAtTheFoldHideNothingOfEachOther) {
    const auto drawIn = [](int left, int right, CRect box, BYTE opacity) {
        return Drawn([=](CRenderContext& context) {
            const T2DArrayPoint half(CRect(left, 0, right, 300'000), true);
            context.PushClipArea(&half, nullptr, nullptr);
            const CBrushSession ink(&context, RGB(0, 90, 0), opacity);
            context.Rectangle(box);
            context.PopClipArea();
        });
    };
    // The fold at 170.079 points is at pixel 680.3 for 288 dpi, so with no overlap both halves
    // still touch the same pixel, which must not count. An overlap of one point is 4 pixels wide
    // and does count.
    for (const int overlap : {0, 1000}) {
        PrintJob job;
        Drawn    first = drawIn(0, 170'079 + overlap, {20'000, 50'000, 220'000, 200'000}, 255),
              second   = drawIn(170'079, 400'000, {80'000, 50'000, 380'000, 200'000}, 128);
        job.context.StartPage();
        job.context.Render(&first);
        job.context.Render(&second);
        job.context.EndPage();
        EXPECT_EQ(job.context.GetDevice()->GetOutputWarnings().size(), overlap ? 1u : 0u) << overlap;
    }
}

// Checks three things about turned type: where it lies, how dark it is and whether it can still be
// read as text. The last would fail if it had been turned into shapes, and the second if small
// letters were thickened.
TEST(PrinterRC, TurnedTextIsAsLightAsUprightTextAndLiesWhereABitmapHasIt) {
    Drawn     page([](CRenderContext& context) {
        const CBrushSession ink(&context, RGB(0, 0, 0));
        CGDIFont            serif(u"DejaVu Serif", -8500);
        for (const int tenths : {0, 200, 900, 2700}) {
            serif.lfEscapement = serif.lfOrientation = tenths;
            serif.lfUnderline                        = tenths == 200;
            Write(context, serif, {200, 140}, u"Turned type");
        }
        // The font still has the last turn of the loop, 270 degrees, and the page adds 30 to it,
        // so the two kinds of turning have to be combined.
        const CTransformSession turn(&context, T2DLtRotate(3000) + T2DLtTranslate(60'000, 250'000));
        Write(context, serif, {0, 0}, u"Turned page");
    });
    TCPrinter printer;
    printer.printer = {.dpi = {600, 600}, .paper = {3333, 2500}, .margins = {}};
    PrintJob job(printer, {}, u"turned");
    ASSERT_TRUE(job.Print(page));
    const auto direct = page.DrawInContext();
    EXPECT_LE(WrongOnPaper(job, *direct, "turned-type"), 0.05);
    // The print has 600 dpi and the reference 72, so its sum of ink is brought down by (72 / 600)
    // squared, about 0.0144, before the two are divided.
    EXPECT_NEAR(InkOf(*Ghostscript(job.Path(), 600, 1, 1)) * 72 * 72 / 600 / 600 / InkOf(*direct), 1, 0.04);

    const Outcome read = test::Run("gs -q -dSAFER -sDEVICE=txtwrite -o - " + job.Path());
    EXPECT_EQ(CountOf(read.output, "Turned type"), 4) << read.output;
    EXPECT_EQ(CountOf(read.output, "Turned page"), 1) << read.output;
}

// The least height is inclusive: a letter of 400 pixels is trapped when the limit is 400 and left
// alone when it is 401.
TEST(PrinterRC, TextIsTrappedFromItsLeastHeightOn) {
    Drawn                  page([](CRenderContext& context) {
        {
            const CCMYKColour   magenta(0x00FF0000);
            const CBrushSession ground(&context, &magenta);
            context.Rectangle(MixedPage::paper);
        }
        const CCMYKColour   cyan(0xFF000000);
        const CBrushSession ink(&context, &cyan);
        Write(context, CGDIFont(u"DejaVu Sans", -100'000), {100, 200},
                               u"I"); // 400 pixels; its stem is at 110
    });
    const CDrawModeSepCMYK cyan;
    for (const int least : {400, 401}) {
        PrintJob job;
        job.context.SetRCFlag(RC_Flags::Separation, true);
        job.context.SetTrapping(true, 50, 0, 16, least, true);
        job.context.PushDrawMode(&cyan);
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        job.context.PopDrawMode();
        const auto printed = Ghostscript(job.Path());
        // Three places along the left side of the stem: 114 is inside the letter, 107 is reached
        // only when the ink spreads, and 103 is too far away in both cases. Together they show
        // that it spreads, and not without bound.
        EXPECT_EQ(At(*printed, 114, 160), 0u);
        EXPECT_EQ(At(*printed, 107, 160), least == 400 ? 0 : 0xFFFFFFu);
        EXPECT_EQ(At(*printed, 103, 160), 0xFFFFFFu);
    }
}

// Puts each way to draw a picture on one page: keyed, mirrored, turned, cut by a shape, masked,
// tiled and given in pixels. All lie on or across a green ground, so a part that should be clear
// shows green or paper and not the picture.
TEST(PrinterRC, PicturesOfEveryKindLookAsOnABitmap) {
    const auto picture = MixedPage::MakePicture(24), keyed = MixedPage::MakePicture(8);
    const auto mask = MakePtr<CMemoryBitmap>();
    ASSERT_TRUE(mask->Create(picture->Width(), picture->Height(), 8, Kernel::ColourOrder::Bgr,
                             Kernel::BitmapOrigin::Top));
    // The mask grows from 0 in the first row to 252 in the last, so the picture fades in
    // downwards. In the keyed picture row y is clear for its first y / 2 pixels, which gives a
    // slanting edge that shows if it is mirrored or turned wrongly.
    for (int y = 0; y < picture->Height(); ++y) {
        std::fill_n(mask->GetView().Row(y), picture->Width(), y * 255 / picture->Height());
        std::fill_n(keyed->GetView().Row(y), y / 2, 255);
    }
    keyed->SetTransparentColour(PALETTEINDEX(255));

    Drawn      page([&](CRenderContext& context) {
        {
            const CBrushSession ground(&context, RGB(0, 90, 0));
            context.Rectangle({5000, 40'000, 395'000, 260'000});
        }
        const CBrushSession plain(&context, *CGDIBrush::GetNull());
        context.DrawBitmap(keyed.get(), {10'000, 10'000, 90'000, 80'000});
        // Left is greater than right here, which asks for the picture mirrored. Putting the sides
        // in order on the way would lose that.
        context.DrawBitmap(keyed.get(), {190'000, 10'000, 110'000, 80'000});
        {
            const CTransformSession turn(&context, T2DLtRotate(9000) + T2DLtTranslate(210'000, 90'000));
            context.DrawBitmap(keyed.get(), {0, 0, 80'000, 70'000});
        }
        T2DArrayPoint wedge;
        wedge.assign({{10'000, 200'000}, {60'000, 110'000}, {110'000, 200'000}, {10'000, 200'000}});
        context.DrawBitmap(*picture, {10'000, 110'000, 110'000, 200'000}, wedge, nullptr);
        context.DrawBitmapWithMask(picture.get(), {130'000, 110'000, 230'000, 200'000}, mask, {});
        context.DrawTiledFrame(picture.get(), {250'000, 110'000, 390'000, 290'000}, {}, {});

        // The outline below is in pixels of the context and not in thousandths of a point, so the
        // rectangle is converted with the raster of whichever context is drawing. The bitmap takes
        // its size from it and therefore fits exactly.
        const CRect pixels =
            context.GetRasterTransform().ApplyTo(CRect(20'000, 230'000, 80'000, 280'000), false);
        CLtBitmap painted(pixels.Size(), 32);
        painted.Clear(0xFF0000FF);
        COutlineGeneratorPressure outline(pixels);
        context.DrawBitmap(&painted, &outline);
    });
    const auto direct = page.DrawInContext();
    Show(*direct, "print-pictures-direct");
    for (const auto option : {CPrinterRC::ImageWhole, CPrinterRC::ImageStrips, CPrinterRC::ImageMask}) {
        PrintJob job;
        job.context.SetTransparentOptions(72, false, false, option); // a mask is in the pixels of the raster
        EXPECT_TRUE(job.Print(page));
        EXPECT_LE(WrongOnPaper(job, *direct, "pictures-" + std::to_string(option)), 0.05) << option;
    }
}

// The key picture has one colour everywhere but in its top left corner of 10 by 5 pixels, and only
// there may the output be painted. Both helpers, strips and mask, have to put that corner in the
// same place.
TEST(BitmapOutputHelper, WhatIsNotKeyedLandsMirroredAndTurned) {
    CLtBitmap   key(CSize(40, 30), 24), output(CSize(30, 40), 24);
    const CRect corner(0, 0, 10, 5);
    key.Clear(RGB(9, 8, 7));
    key.Clear(0, &corner);
    output.Clear(RGB(200, 0, 0));
    const struct {
        bool  upsideDown, mirrored;
        int   angle;
        // The corner of the first row is turned clockwise: it moves to the top right and becomes 5
        // wide and 10 high, so it fills 25 to 30 across and 0 to 10 down. Mirrored beforehand, it
        // ends at the bottom right, as it also does when put upside down and turned the other way.
        CRect shown;
    } cases[] = {{false, false, -9000, {25, 0, 30, 10}},
                 {false, true, -9000, {25, 30, 30, 40}},
                 {true, false, 9000, {25, 30, 30, 40}}};
    for (const auto& c : cases)
        for (const bool strips : {true, false}) {
            CLtBitmap paper(output.Size(), 24), wanted(output.Size(), 24);
            paper.Clear(0xFFFFFF);
            wanted.Clear(0xFFFFFF);
            wanted.Clear(RGB(200, 0, 0), &c.shown);
            CDC* const dc = paper.GetBitmapDC();
            if (strips)
                CBitmapStripHelper(&output, dc, 0, 0, 30, 40, 0, 0, 0, 40, 30, c.upsideDown, c.mirrored,
                                   c.angle)
                    .OutputColourStrips(&key, RGB(9, 8, 7));
            else
                CBitmapMaskHelper(&output, dc, 0, 0, 30, 40, 0, 0, 0, 40, 30, c.upsideDown, c.mirrored,
                                  c.angle)
                    .BuildColourMask(&key, RGB(9, 8, 7));
            // Compares all 1200 pixels in rows of 30. ASSERT stops at the first difference, where
            // EXPECT could report hundreds.
            for (int i = 0; i < 30 * 40; ++i)
                ASSERT_EQ(At(paper, i % 30, i / 30), At(wanted, i % 30, i / 30))
                    << &c - cases << strips << ' ' << i;
        }
}

// The measure is the translucent area against the area of the page content, 200 by 100 points. The
// widths 200 + 200 + 100 make exactly 2.5 layers, and then each object still gets a picture of its
// own, three in all.
TEST(PrinterRC, APageIsOneBitmapAboveTwoAndAHalfLayersOfTransparency) {
    MixedPage page;
    page.AddBox({0, 0, 200, 100}, 0);
    for (const int width : {200, 200, 100})
        page.AddBox({0, 0, width, 100}, RGB(255, 0, 0), 99);
    for (const int pictures : {3, 1}) {
        PrintJob job(SmallPrinter(), T2DLtTranslate(20'000, 20'000));
        job.context.SetTransparentOptions(72, true, true, CPrinterRC::ImageWhole);
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        EXPECT_EQ(CountPictures(job), pictures);
        // Ten more points of width bring the sum to 510 / 200 = 2.55 layers, which is above the
        // limit, so the next round expects one bitmap. The page is changed for that round, and the
        // order of the list matters.
        page.AddBox({0, 0, 10, 100}, 0, 99);
    }
}

// A surface line is a mark and no object of the page. It must not be lost when the page has no
// object at all, nor when the rest of the page is turned into a bitmap.
TEST(PrinterRC, MarksPrintOnAPageWithoutObjectsAndBesideAFlattenedOne) {
    for (const bool flattened : {false, true}) {
        Drawn    page([&](CRenderContext& context) {
            context.SurfaceLine(10'000, 250'000, 200'000, 250'000);
            const CBrushSession ink(&context, RGB(255, 0, 0));
            if (flattened)
                context.Rectangle({10'000, 10'000, 50'000, 50'000});
        });
        PrintJob job;
        job.context.SetAllAsBitmap(flattened);
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        const auto printed = Ghostscript(job.Path());
        // The line lies at 250 points, the border between two rows of pixels, so it may colour
        // either. The combined value is white only if both rows are.
        EXPECT_NE(At(*printed, 100, 249) & At(*printed, 100, 250), 0xFFFFFFu) << flattened;
    }
}

// Instead of calling Render, a host can set the modes and draw the page once in each. The first
// three passes gather what the last one needs, so their order matters and the drawing has to be
// the same each time.
TEST(PrinterRC, AHostRunsThePassesItself) {
    MixedPage page;
    page.AddBox({20, 20, 100, 100}, RGB(0, 0, 255));
    page.AddOval({200, 20, 300, 100}, RGB(255, 0, 0), 128); // over paper
    const auto runPasses = [&](CPrinterRC& context) {
        for (const auto mode : {CPrinterRC::ModeBase, CPrinterRC::ModeAlphaCoverage, CPrinterRC::ModeBbox,
                                CPrinterRC::ModeDraw}) {
            context.SetRCMode(mode);
            page.Render(&context);
            EXPECT_EQ(context.GetModeOption(), mode);
            // The count starts afresh with each mode, since objects are recognised by their number
            // from one pass to the next.
            EXPECT_EQ(context.GetObjectCount(), page.items.size());
        }
    };
    PrintJob job;
    job.context.StartPage();
    runPasses(job.context);
    // The printer has no page that it could replay for an area when the host runs the passes, so
    // both forms of the call throw. The page can still be ended properly after that.
    EXPECT_THROW(job.context.DrawTransparentArea(2, nullptr, nullptr), std::exception);
    EXPECT_THROW(job.context.DrawTransparentArea(MixedPage::paper, 1, 0, nullptr, nullptr), std::exception);
    EXPECT_GT(job.context.EndPage(), 0);
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "passes"), 0.05);
    EXPECT_EQ(CountOf(job.Text(), "0 0 1 "), 1) << "only the last pass prints";

    EXPECT_EQ(job.context.GetPrinterDevice()->GetMargins(72'000), CRect(2000, 3000, 1000, 1000));
    EXPECT_NEAR(job.context.GetRasterTransform().ApplyTo(72'000.0), 150, 1e-6);
    CBitmapRC target;
    target.Create(CSize(40, 30), CBitmapRC::Depth32, MixedPage::paper);
    // While objects are led into a bitmap, the raster is that of the bitmap, and a host that works
    // in pixels gets the right ones. Unsetting the mode ends the counting, and the count then
    // reads as -1.
    job.context.SetRCMode(CPrinterRC::ModeTrans, 0, &target);
    EXPECT_EQ(job.context.GetRasterTransform(), target.GetRasterTransform());
    job.context.SetRCMode(CPrinterRC::ModeUnset);
    EXPECT_EQ(job.context.GetObjectCount(), DWORD(-1));

    // Without Render there is nothing to flatten, and a page without that object is no success.
    page.AddOval({50, 50, 150, 150}, 0, 128);
    PrintJob other;
    other.context.StartPage();
    runPasses(other.context);
    // The oval added above overlaps the blue box and so needs flattening, unlike the one over bare
    // paper that passed before.
    EXPECT_LT(other.context.EndPage(), 0);
}

// A host can order the flattening of an area and the expansion of a line by itself. The result has
// to look as if it had not: the area holds a quarter of the paper side and an opaque circle, and
// the line becomes a shape.
TEST(PrinterRC, AHostHasAnAreaFlattenedAndALineExpanded) {
    T2DArrayPoint zigzag;
    zigzag.assign({{20'000, 200'000}, {100'000, 280'000}, {180'000, 200'000}});
    MixedPage shapes;
    shapes.AddOval({20, 20, 180, 180}, RGB(0, 0, 255));
    Drawn    page([&](CRenderContext& context) {
        shapes.Render(&context);
        const CPenSession pen(&context, RGB(255, 0, 0), 9000.0);
        auto* const       printer = dynamic_cast<CPrinterRC*>(&context);
        // The same callback also draws on bitmaps, for the reference and where an area is
        // flattened. These are no printers, so they get the line in the ordinary way.
        if (!printer)
            return context.PolyLine(zigzag);
        printer->DrawTransparentArea(CRect(0, 0, 100'000, 100'000), 0);
        printer->ExpandPolyPolyLine(zigzag, nullptr, false);
    });
    PrintJob job;
    job.context.SetTransparentOptions(288, true, false, CPrinterRC::ImageWhole);
    EXPECT_TRUE(job.Print(page));
    EXPECT_LE(WrongOnPaper(job, *page.DrawInContext(), "area"), 0.05);
    EXPECT_EQ(CountPictures(job), 1);
}

// Both drawings contain PostScript that has to be left out: one names a file that does not exist,
// the other lies where the page is flattened. The job still succeeds and gives one warning, even
// though the page is replayed several times.
TEST(PrinterRC, PostScriptThatCannotBeSentIsAWarning) {
    const std::function<void(CRenderContext&)> pages[] = {
        [](CRenderContext& context) {
        context.OutputFileDirect(u"/no/such.eps", true, 0, -1, {0, 0, 9000, 9000}, {0, 0, 9, 9});
        },
        [](CRenderContext& context) { // no bitmap can hold it
        const CBrushSession veil(&context, RGB(0, 0, 0), BYTE(99));
        context.Rectangle({0, 0, 90'000, 90'000});
        context.OutputDataDirect("0 0 9 9 rectfill", 16, {0, 0, 9000, 9000}, {0, 0, 9, 9});
    }};
    for (const auto& drawing : pages) {
        Drawn    page(drawing);
        PrintJob job;
        EXPECT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        const CStringArray warnings = job.context.GetDevice()->GetOutputWarnings();
        ASSERT_EQ(warnings.size(), 1u);
        EXPECT_THAT(ToUtf8(warnings[0]),
                    HasSubstr("Internal problem: an image could not be output correctly."));
        Ghostscript(job.Path());
    }
}

// A WMF stores text in a code page of single bytes. Words that fit in it stay text, and others are
// drawn as shapes, since a question mark in place of a letter would be worse than text that cannot
// be edited.
TEST(WindowsMetaFileRC, TextStaysTextWhereItsCodePageHoldsIt) {
    Drawn              page([](CRenderContext& context) {
        const CBrushSession ink(&context, RGB(0, 0, 0));
        Write(context, CGDIFont(u"DejaVu Sans", -30'000), {20, 50}, u"Grüße");
        Write(context, CGDIFont(u"DejaVu Sans", -30'000), {20, 150}, u"Ωmega");
    });
    const CRect        window(0, 0, 4000, 3000);
    const auto         recording = TovixDC::RecordWmf(window);
    CWindowsMetaFileRC context;
    ASSERT_TRUE(context.InitOnDC(recording.get(), window, 720, 288, MixedPage::paper));
    context.SetPicMode(RC_PicMode::Whole);
    // The context does not take over the wish to treat pictures as a whole and goes on working by
    // records.
    EXPECT_EQ(context.GetPicMode(), RC_PicMode::Records);
    context.Render(&page);
    const auto        bytes = TovixDC::Bits(TovixDC::FinishWmf(*recording), true, &window, 720);
    const std::string file(bytes.begin(), bytes.end());
    // The last letter is written as \x65 because a plain e after \xDF would be read as one more
    // digit of the same escape.
    EXPECT_EQ(CountOf(file, "Gr\xFC\xDF\x65"), 1);
    // The word has a letter outside the code page, so no part of it may be left as text either.
    EXPECT_EQ(CountOf(file, "mega"), 0);

    CLtBitmap large(CSize(1600, 1200), 24);
    large.Clear(0xFFFFFF);
    ASSERT_TRUE(TovixDC::Play(TovixDC::OpenWmf(bytes), large.GetClipRect(), *large.GetBitmapDC()));
    EXPECT_LE(WrongPixels(*page.DrawInContext(), *ScaledDown(large, 4), 64), 0.02);
}

// The coordinates of a WMF have 16 bits, so the window is kept to 16000 units and the resolution
// falls as the page grows. At 1360 cm there are 535 inches, which allows no more than 29 units to
// the inch.
TEST(WindowsMetaFileRC, LargePagesKeepTheirSize) {
    for (const int centimetres : {21, 500, 1000, 1360}) {
        // Converts centimetres to thousandths of a point: 21 cm gives 595276, or 595.276 points.
        // MulDiv keeps the product in 64 bits, which is needed as 1360 * 7'200'000 does not fit in
        // an int.
        const int length = MulDiv(centimetres, 7'200'000, 254);
        CRect     window;
        int       dpi = 0;
        CWindowsMetaFileRC::CalculateDevRect(&window, &dpi, {0, 0, length, length / 2}, 72000);
        // The width over the resolution gives inches, and these are turned back into centimetres.
        // As the resolution is a whole number, it has to be chosen together with the window to
        // stay within 0.03 percent.
        EXPECT_NEAR(window.Width() * 2.54 / dpi, centimetres, 0.0003 * centimetres);
        EXPECT_LE(window.Width(), 16000);
    }
}

// Level lines across the paper, the third of them dashed
HENHMETAFILE ThinLines() {
    // The frame is in hundredths of a millimetre: 400 points are 141.11 mm and 300 are 105.83. The
    // window of 8000 by 6000 then gives 20 units to a point.
    const auto dc = TovixDC::RecordEmf({0, 0, 14111, 10583}); // as large as the paper
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({8000, 6000});
    dc->SetViewportExt({533, 400});
    // The lines are at 1010, 2010 and 3010, or 50.5, 100.5 and 150.5 points. Half a point keeps
    // them off the border between two rows when a pixel is one point. The pens have width 0, which
    // means one pixel of whatever device plays them.
    for (int y = 1010; y < 4000; y += 1000) {
        CPen pen(y > 3000 ? PS_DASH : PS_SOLID, 0, COLORREF(0));
        dc->SelectObject(&pen);
        dc->MoveTo({0, y});
        dc->LineTo({8000, y});
    }
    return TovixDC::FinishEmf(*dc);
}

// A line one pixel wide has no thickness of its own, so on a coarse raster for flattening it could
// come out much heavier than beside it. Its ink is compared inside and outside the flattened area.
TEST(PrinterRC, ThinLinesOfAMetafileWeighTheSameWhereThePageIsFlattened) {
    Drawn    page([lines = ThinLines()](CRenderContext& context) {
        context.PlayMetaFile(lines, MixedPage::paper);
        const CBrushSession veil(&context, RGB(255, 255, 0), BYTE(128));
        context.Ellipse({200'000, 45'000, 300'000, 205'000});
    });
    PrintJob job;
    job.context.SetTransparentOptions(72, false, false, CPrinterRC::ImageWhole);
    ASSERT_TRUE(job.Print(page));
    ASSERT_GT(job.context.EndDoc(), 0);
    const auto printed = Ghostscript(job.Path());
    Show(*printed, "print-thin-lines");
    // Adds up the darkness of rows 45 to 55, so it does not matter in which row the line at 50.5
    // falls or how it is spread. Green is used because a yellow veil leaves it unchanged.
    const auto getInk = [&](int x) {
        int ink = 0;
        for (int y = 45; y < 56; ++y)
            ink += 255 - GreenOf(printed->GetColAtPixel(x, y));
        return ink;
    };
    // Column 204 is within the box of the ellipse, and at this height still outside its curve, so
    // the line is flattened there without being tinted. The first check makes sure that it has not
    // vanished, the second that it is not much heavier than at column 100.
    EXPECT_GT(getInk(204), 40);
    EXPECT_LT(getInk(204), getInk(100) + 25); // which covers one row of the printer's pixels, or two
}

// As polygons, other programs would show them pale or not at all.
TEST(WindowsMetaFileRC, ThinLinesAreDrawnByPens) {
    Drawn        page([lines = ThinLines()](CRenderContext& context) {
        context.PlayMetaFile(lines, MixedPage::paper);
        const CPenSession pen(&context, RGB(0, 0, 0), 100.);
        context.LineTo(CPoint(0, 250'000), CPoint(400'000, 250'000));
    });
    const CRect  window(0, 0, 16000, 12000);
    CMetafile    older;
    CEnhMetafile newer;
    for (CGDIMetafile* file : {static_cast<CGDIMetafile*>(&older), static_cast<CGDIMetafile*>(&newer)}) {
        auto               recording = file->CreateDCW(window, 2880, {}, {}, false);
        CWindowsMetaFileRC context(true);
        ASSERT_TRUE(context.InitOnDC(recording.get(), window, 2880, 288, MixedPage::paper));
        context.Render(&page);
        ASSERT_TRUE(file->CloseDC(std::move(recording)));
        const auto played = PlayMetaFileToBitmap(file, {400, 300});
        // The first three come from the metafile and the last is the line of 0.1 points drawn by
        // the page. At 400 by 300 pixels a pixel is a point, so these numbers are rows too.
        for (const int line : {50, 100, 150, 250}) {
            // Counts pixels that are fully black in the five rows around the line. A solid line
            // one pixel thick gives 400, one for each column; two pixels would give 800, and a
            // pale line hardly any.
            int black = 0;
            for (int x = 0; x < 400; ++x)
                for (int y = line - 2; y < line + 3; ++y)
                    black += played->GetColAtPixel(x, y) == 0;
            if (line == 150) // dashes
                EXPECT_TRUE(black > 100 && black < 350) << black;
            else
                EXPECT_NEAR(black, 400, 4) << line;
        }
    }
}

// Records a page at 1200 dpi, where 400 points are 6667 units. The file receives the recording
// when it is closed, so the context has to be done with drawing before that. A failed ASSERT
// leaves only this function, and the caller goes on.
void RecordForm(CGDIMetafile& file, CRenderer& form) {
    const CRect        window(0, 0, 6667, 5000);
    auto               recording = file.CreateDCW(window, 1200, {}, {}, true);
    CWindowsMetaFileRC context(file.IsEnhanced());
    ASSERT_TRUE(context.InitOnDC(recording.get(), window, 1200, 300, MixedPage::paper));
    context.Render(&form);
    ASSERT_TRUE(file.CloseDC(std::move(recording)));
}

// Goes down column 100 and counts where black follows something that is not black. The thickness
// of a rule has no influence, but a pale rule is not counted and two that touch count as one.
int CountRules(const CGDIMetafile& file, CSize size) {
    const auto seen  = PlayMetaFileToBitmap(&file, size);
    int        rules = 0;
    for (int y = 1; y < size.cy; ++y)
        rules += seen->GetColAtPixel(100, y) == 0 && seen->GetColAtPixel(100, y - 1) != 0;
    return rules;
}

// Also where they are finer than a pixel; and none is heavier than a wider one.
TEST(WindowsMetaFileRC, EveryRuleOfAFormShows) {
    // The finest rule is 0.1 points, which on the smallest image, 267 by 200, is less than a tenth
    // of a pixel. It has to be there in full black nevertheless.
    constexpr double widths[] = {100, 250, 300, 500, 750, 1000, 1500, 2000}; // thousandths of a point
    constexpr int    count    = std::size(widths);
    Drawn            form([&](CRenderContext& context) {
        for (int i = 0; i < count; ++i) {
            const CPenSession pen(&context, RGB(0, 0, 0), widths[i]);
            context.LineTo(CPoint(0, 20'300 + i * 30'100), CPoint(400'000, 20'300 + i * 30'100));
        }
    });
    CMetafile        older;
    CEnhMetafile     newer;
    for (CGDIMetafile* file : {static_cast<CGDIMetafile*>(&older), static_cast<CGDIMetafile*>(&newer)}) {
        RecordForm(*file, form);
        for (const CSize size : {CSize(267, 200), CSize(400, 300), CSize(533, 400), CSize(833, 625)})
            EXPECT_EQ(CountRules(*file, size), count) << size.cy;

        CBitmapRC screen;
        ASSERT_TRUE(screen.Create(CSize(533, 400), CBitmapRC::Depth32, MixedPage::paper));
        screen.Clear(0xFFFFFFFF);
        screen.PlayMetaFile(file, MixedPage::paper);
        for (int i = 0, finer = 0; i < count; ++i) {
            int ink = 0;
            // At 533 by 400 pixels one pixel is 750 thousandths of a point. For the first rule
            // 20'300 / 750 is row 27, so rows 23 to 31 are added up, enough to hold the widest
            // rule but not its neighbour.
            for (int y = (20'300 + i * 30'100) / 750 - 4, end = y + 9; y < end; ++y)
                ink += 255 - GreenOf(screen.GetBitmap()->GetColAtPixel(100, y));
            // The widths ascend, so each rule is compared with the next finer one and may be
            // lighter only by a small rounding error. This catches a least thickness that makes
            // hairlines heavier than true rules.
            EXPECT_GE(ink, finer - 16) << widths[i];
            finer = ink;
        }
    }
}

// Lines that are not drawn by a plain pen, because of an arrow, an alignment, a double stroke or
// an uneven scale, could vanish when turned into shapes. They have to stay visible like the plain
// ones.
TEST(WindowsMetaFileRC, FineLinesOfEveryKindShow) {
    CLineStyleSolid arrow(500), aligned(500), twin(2800);
    arrow.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    aligned.SetAlignInner();
    twin.SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
    // The second number tells how many rules one line makes, 2 for the double style. The last row
    // repeats the aligned line on a page stretched to 1.8 times its width but not its height.
    for (const auto& [style, rules, stretch] :
         {std::tuple(&arrow, 1, 1.), {&aligned, 1, 1.}, {&twin, 2, 1.}, {&aligned, 1, 1.8}}) {
        Drawn        form([&](CRenderContext& context) {
            const CTransformSession stretched(&context, T2DLtScale(stretch, 1));
            const CPenSession       pen(&context, CFillSolid::GetStockBlack(), style);
            for (int y = 20'300; y < 280'000; y += 30'100)
                context.LineTo(CPoint(0, y), CPoint(200'000, y));
        });
        CMetafile    older;
        CEnhMetafile newer;
        for (CGDIMetafile* file : {static_cast<CGDIMetafile*>(&older), static_cast<CGDIMetafile*>(&newer)}) {
            RecordForm(*file, form);
            // The loop draws nine lines, at 20.3 to 261.1 points. The column that is counted is
            // far from the end where the arrow sits, so the arrow adds no rule.
            EXPECT_EQ(CountRules(*file, {400, 300}), 9 * rules) << style->GetWidth() << ' ' << stretch;
        }
    }
}

// Bars in a disc: an EMF keeps them as shapes, a WMF cannot cut them.
TEST(WindowsMetaFileRC, OnlyTheNewerKindCutsShapesRound) {
    Drawn        page([](CRenderContext& context) {
        const auto            oval = MixedPage::Oval({100, 50, 300, 250});
        const ClipAreaSession disc(context, *oval, nullptr);
        const CBrushSession   ink(&context, RGB(200, 0, 0));
        for (int y = 40'000; y < 260'000; y += 40'000)
            context.Rectangle({50'000, y, 350'000, y + 20'000});
    });
    const CRect  window(0, 0, 4000, 3000);
    CMetafile    older;
    CEnhMetafile newer;
    int          pictures = 0;
    // Counts the pictures in a recorded file. The total is not set back between the two walks,
    // which works because it has to be 0 after the first.
    const auto   count    = [&](const TovixDC::Op& op, const TovixDC::State&) {
        pictures += op.kind == TovixDC::Op::Picture;
    };
    for (CGDIMetafile* file : {static_cast<CGDIMetafile*>(&newer), static_cast<CGDIMetafile*>(&older)}) {
        auto               recording = file->CreateDCW(window, 720, {}, {}, false);
        CWindowsMetaFileRC context(true);
        ASSERT_TRUE(context.InitOnDC(recording.get(), window, 720, 288, MixedPage::paper));
        context.Render(&page);
        ASSERT_TRUE(file->CloseDC(std::move(recording)));
        EXPECT_LE(WrongPixels(*PlayMetaFileToBitmap(file, {400, 300}), *page.DrawInContext()), 0.1);
    }
    // The looks of both kinds were compared above, and only now does the test ask how they were
    // reached: bars cut round by a clip in the newer kind, pictures in the older.
    TovixDC::Walk(newer.GetHandle(), count);
    EXPECT_EQ(pictures, 0);
    TovixDC::Walk(older.GetHandle(), count);
    EXPECT_GT(pictures, 0);
}

// Pictures of their boxes would take 7 MB. The text beneath them stays text where they don't pass.
TEST(WindowsMetaFileRC, FineLinesTakeLittleRoomWhereTheyAreFlattened) {
    // Fine slanting lines cover long boxes with very few pixels of their own. Some are cut by a
    // disc and some are translucent, so both reasons for making a picture are present, with text
    // beneath to be kept.
    Drawn        page([](CRenderContext& context) {
        {
            const CBrushSession ink(&context, RGB(0, 0, 0));
            for (int line = 1; line < 12; ++line)
                Write(context, CGDIFont(u"DejaVu Sans", -12'000), {5, line * 24},
                             u"What lies beneath the lines");
        }
        {
            const auto            oval = MixedPage::Oval({10, 10, 200, 200});
            const ClipAreaSession disc(context, *oval, nullptr);
            const CPenSession     pen(&context, RGB(0, 0, 0), 250.);
            for (int x = -200'000; x < 200'000; x += 20'000)
                context.LineTo(CPoint(x, 200'000), CPoint(x + 200'000, 0));
        }
        const CGDIPen     blue(RGB(0, 80, 200), 1500, 128);
        const CPenSession pen(&context, blue);
        for (int y = 0; y < 100'000; y += 25'000)
            context.LineTo(CPoint(200'000, y), CPoint(380'000, y + 180'000));
    });
    CMetafile    older;
    CEnhMetafile newer;
    for (CGDIMetafile* const file : std::initializer_list<CGDIMetafile*>{&older, &newer}) {
        RecordForm(*file, page);
        EXPECT_LT(file->GetDataSize(), 1'500'000);
        // Played at four times the size and averaged down, so that the edges are softened as they
        // are in the reference. Without that, hairlines would differ in nearly each pixel.
        const auto played = ScaledDown(*PlayMetaFileToBitmap(file, {1600, 1200}), 4);
        Show(*played, file->IsEnhanced() ? "fine-lines-emf" : "fine-lines-wmf");
        EXPECT_LE(WrongPixels(*played, *page.DrawInContext(), 60), 1);
    }
}

// The older kind holds it as strips: the ground showed between them, and made smaller they were out of line.
TEST(WindowsMetaFileRC, ATurnedPictureStaysWholeWhereItsFileIsTurnedOrReduced) {
    Drawn        page([](CRenderContext& context) {
        const CTransformSession turn(&context, T2DLtRotate(1000) + T2DLtTranslate(40'000, 60'000));
        context.DrawBitmap(MixedPage::MakePicture(24).get(), {20'000, 20'000, 280'000, 215'000});
    });
    const CRect  window(0, 0, 4000, 3000);
    CMetafile    older;
    CEnhMetafile newer;
    for (CGDIMetafile* const file : std::initializer_list<CGDIMetafile*>{&older, &newer}) {
        auto               dc = file->CreateDCW(window, 720, {}, {}, false);
        CWindowsMetaFileRC context(true);
        ASSERT_TRUE(context.InitOnDC(dc.get(), window, 720, 144, MixedPage::paper));
        context.Render(&page);
        ASSERT_TRUE(file->CloseDC(std::move(dc)));
    }
    // The files are played once turned by 10 more degrees and once level, both at half their size.
    // The two kinds are compared with each other and not with the page, so the shared loss from
    // reducing does not count.
    for (const int angle : {1000, 0}) {
        CBitmapRC pages[2];
        for (CBitmapRC& shown : pages) {
            shown.Create({240, 200}, CBitmapRC::Depth32);
            shown.Clear(0xFFFFFFFF);
            const CTransformSession turn(&shown, T2DLtRotate(angle) + T2DLtTranslate(5, 40));
            // True for the first of the two bitmaps, which gets the older kind; the second gets
            // the newer.
            const bool              old = &shown == pages;
            shown.PlayMetaFile(old ? static_cast<CGDIMetafile*>(&older) : &newer, CRect(0, 0, 200, 150));
            Show(*shown.GetBitmap(), (angle ? "turned-" : "reduced-") + std::string(old ? "wmf" : "emf"));
        }
        EXPECT_LE(WrongPixels(*pages[0].GetBitmap(), *pages[1].GetBitmap()), 1) << angle;
    }
}

// The whole mixture is recorded as a WMF, with the window and the resolution that CalculateDevRect
// chooses for the paper. It is then read in two ways: played into a bitmap, and converted by a
// separate program, which would stumble over records that only our own player forgives.
TEST(WindowsMetaFileRC, ItsRecordsDrawThePage) {
    MixedPage page = FullPage();
    CRect     window;
    int       dpi = 0;
    CWindowsMetaFileRC::CalculateDevRect(&window, &dpi, MixedPage::paper, 72000);
    const auto         recording = TovixDC::RecordWmf(window);
    CWindowsMetaFileRC context;
    ASSERT_TRUE(context.InitOnDC(recording.get(), window, dpi, 288, MixedPage::paper));
    context.Render(&page);
    EXPECT_FALSE(context.HadError());
    const HMETAFILE file = TovixDC::FinishWmf(*recording);

    CBitmapRC large;
    large.SetNeedsDevice(true);
    large.Create({1600, 1200}, CBitmapRC::Depth32);
    ASSERT_TRUE(TovixDC::Play(file, {0, 0, 1600, 1200}, *large.GetBitmapDC()));
    const auto played = ScaledDown(*large.GetBitmap(), 4);
    Show(*played, "print-wmf");
    EXPECT_LE(WrongPixels(*played, *page.DrawInContext()), 0.1);

    const TempFolder folder;
    WriteFile(folder.Path("page.wmf"), TovixDC::Bits(file, true, &window, dpi));
    const Outcome read = test::Run("cd " + folder.Path() + " && wmf2svg --inline page.wmf");
    EXPECT_EQ(read.status, 0);
    EXPECT_THAT(read.output, HasSubstr("</svg>"));
}

// ---- Placed PostScript

struct Box { // in points, y up
    // The values are filled in the order of a bounding box: left, lower, right, upper. As y points
    // up, top holds the smaller number and bottom the greater, which the comparisons below turn
    // round.
    double left = 0, top = 0, right = 0, bottom = 0;
};

// Lets Ghostscript report the area that the file marks. The scan skips the first line, the box in
// whole numbers, and reads the exact one in the second; the doubled percent signs stand for single
// ones. If nothing matches, the box stays at zero.
Box MarkedBox(const std::string& path) {
    const Outcome outcome = test::Run("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=bbox " + path);
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    Box box;
    std::sscanf(outcome.output.c_str(), "%*[^\n]\n%%%%HiResBoundingBox: %lf %lf %lf %lf", &box.left, &box.top,
                &box.right, &box.bottom);
    return box;
}

// The art is made by two real programs, whose PostScript brings prologues and units of its own.
// Whatever the file does inside, its box has to fill the given place to within a point.
TEST(PlacedEps, LandsWithinAPointOfItsPlace) {
    const TempFolder folder;
    for (const char* maker :
         {"gnuplot -e 'set terminal postscript eps color; plot sin(x)'",
          "printf '#FIG 3.2\\nLandscape\\nCenter\\nInches\\nLetter\\n100\\nSingle\\n-2\\n1200 2\\n"
          "2 2 0 1 0 4 50 -1 20 0.0 0 0 -1 0 0 5\\n600 600 3000 600 3000 1800 600 1800 600 600\\n' | fig2dev "
          "-L eps"}) {
        ASSERT_EQ(test::Run(std::string(maker) + " > " + folder.Path("art.eps")).status, 0);
        const Box   marked = MarkedBox(folder.Path("art.eps"));
        // The call takes the box of the art in whole points, so it is rounded. What is lost by
        // that, at most half a point a side before scaling, is covered by the limit below.
        const CRect box(int(std::lround(marked.left)), int(std::lround(marked.top)),
                        int(std::lround(marked.right)), int(std::lround(marked.bottom)));
        const CRect placement(0, 0, 120'000, 80'000);
        for (const int degrees : {0, 90}) {
            Drawn    page([&](CRenderContext& context) {
                context.PushWorldTransform(T2DLtRotate(degrees * 100) + T2DLtTranslate(150'000, 140'000));
                context.OutputFileDirect(folder.Name("art.eps"), true, 0,
                                            int(ReadFile(folder.Path("art.eps")).size()), placement, box);
                context.PopWorldTransform();
            });
            PrintJob job;
            ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
            // At 90 degrees the place of 120 by 80 points becomes 80 by 120 and turns upwards from
            // its corner, so the box expected is from (150, 20) to (230, 140).
            const CRect wanted = T2DLtGeneral(T2DLtRotate(degrees * 100) + T2DLtTranslate(150'000, 140'000))
                                     .ApplyTo(placement, true);
            const Box found = MarkedBox(job.Path());
            EXPECT_NEAR(found.left, wanted.left / 1000., 1);
            EXPECT_NEAR(found.right, wanted.right / 1000., 1);
            // The page counts from the top and the measured box from the bottom of a paper 300
            // points high, so 300 minus the upper edge is the distance from the top.
            EXPECT_NEAR(300 - found.bottom, wanted.top / 1000., 1);
            EXPECT_NEAR(300 - found.top, wanted.bottom / 1000., 1);
        }
    }
}

TEST(PlacedEpsHostile, RubbishOnTheStacksStopsNothingAndInksAreSeparated) {
    // The program leaves a string, an array, two open dictionaries, a saved state and a scale
    // behind and asks for the page to be put out. The job has to clear all of it and ignore
    // showpage, or what follows would be misplaced or on another page.
    const std::string eps = "%!PS-Adobe-3.0 EPSF-3.0\n0 .6 0 0 setcmykcolor 0 0 100 100 rectfill\n"
                            "(left) [1 2] 5 dict begin 3 dict begin gsave 9 9 scale showpage\n%%EOF";
    MixedPage         after;
    after.AddBox({200, 200, 250, 250}, 0).brush = BrushOf(CCMYKColour(0x00FF0000));
    Drawn      page([&](CRenderContext& context) {
        context.PushWorldTransform(T2DLtTranslate(20'000, 20'000));
        context.OutputDataDirect(eps.data(), int(eps.size()), {0, 0, 100'000, 100'000}, {0, 0, 100, 100});
        // A box without width gives no scale to divide by. Neither this call nor the one with a
        // file that does not exist may stop the object that is drawn after them.
        context.OutputDataDirect(eps.data(), int(eps.size()), {0, 0, 100'000, 100'000}, {0, 0, 0, 100});
        context.OutputFileDirect(u"/nowhere/art.eps", true, 0, 100, {0, 0, 100'000, 100'000},
                                      {0, 0, 100, 100});
        context.PopWorldTransform();
        after.Render(&context);
    });
    const auto printed = PrintPlate(page, CDrawModeSepCMYK(CDrawModeSepCMYK::SepMagenta, 75, 150));
    Show(*printed, "plate-eps");
    // The art uses 60 percent magenta. On the magenta plate that leaves 255 * 0.4 = 102 of white
    // in each channel.
    EXPECT_EQ(At(*printed, 70, 70), RGB(102, 102, 102));
    EXPECT_EQ(At(*printed, 225, 225), 0u);
}

TEST(PlacedEps, OfAFileWithAPreviewOnlyThePostScriptIsSent) {
    const std::string program = "%!PS-Adobe-3.0 EPSF-3.0\n0 setgray 0 0 100 100 rectfill\n%%EOF\n";
    // A binary header of 30 bytes stands before the PostScript and gives its start, 30, and its
    // length. The length is written into a single byte, so the program must stay below 256 bytes;
    // it has 61.
    std::vector<BYTE> file{0xC5, 0xD0, 0xD3, 0xC6, 30, 0, 0, 0, BYTE(program.size())};
    file.resize(30);
    file.insert(file.end(), program.begin(), program.end());
    // What follows the program is no PostScript, and its unmatched brackets would break the job if
    // they were sent. The stated length is what keeps them out.
    file.insert(file.end(), {'I', 'I', '*', 0, ')', '>', ')'});
    const TempFolder folder;
    WriteFile(folder.Path("dos.eps"), file);
    PrintJob job;
    Drawn    page([&](CRenderContext& context) {
        context.OutputFileDirect(folder.Name("dos.eps"), true, 0, -1, {0, 0, 100'000, 100'000},
                                    {0, 0, 100, 100});
    });
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    EXPECT_EQ(At(*Ghostscript(job.Path()), 50, 50), 0u);
}

TEST(PlacedEps, NamedInksStandOnTheirOwnPlates) {
    // The tint t of this ink is turned into cyan 0.8 t and yellow 0.4 t where there is no plate
    // for it. Here the ink has its own plate, so those two plates have to stay empty and the tint
    // itself stands on the fifth.
    const std::string lagoon   = "/Separation /Lagoon /DeviceCMYK {dup .8 mul exch 0 exch .4 mul 0}",
                      fill     = " setcolor 0 0 20 20 rectfill",
                      onePixel = " 20 20 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 "
                                 "/ImageMatrix [1 0 0 1 0 0] ";
    // Pairs a piece of PostScript with the ink expected on the six plates, from 0 to 255. A tint
    // of .6 gives 153 on the plate of Lagoon. Rose has no plate, so .8 goes through its
    // conversion: 204 in magenta and half of it, 102, in yellow. Later rows paint twice with
    // overprinting, where the lower ink has to survive on its own plate.
    const std::pair<std::string, std::array<int, 6>> cases[] = {
        // cyan, magenta, yellow, black, Lagoon, Gold
        {"[" + lagoon + "] setcolorspace .6" + fill, {0, 0, 0, 0, 153, 0}},
        {"[/Separation (Rose) /DeviceCMYK {0 exch dup .5 mul 0}] setcolorspace .8" + fill,
         {0, 204, 102, 0, 0, 0}},
        {"[/Separation /Sky /DeviceRGB {1 exch sub 1 1}] setcolorspace 1" + fill, {255, 0, 0, 0, 0, 0}},
        {"[/Separation /Black /DeviceCMYK {0 0 0 4 -1 roll}] setcolorspace .4" + fill, {0, 0, 0, 102, 0, 0}},
        {"[/Separation /All /DeviceCMYK {dup dup dup}] setcolorspace 1" + fill,
         {255, 255, 255, 255, 255, 255}},
        {"[/DeviceN [/Yellow /Lagoon] /DeviceCMYK {pop 0 exch 0 exch 0}] setcolorspace .2 1" + fill,
         {0, 0, 51, 0, 255, 0}},
        {"/DeviceCMYK setcolorspace .2 .4 .6 .8" + fill, {51, 102, 153, 204, 0, 0}},
        {"/DeviceRGB setcolorspace 1 0 0" + fill, {0, 255, 255, 0, 0, 0}},
        {"[/Indexed [" + lagoon + "] 1 <00CC>] setcolorspace 1" + fill, {0, 0, 0, 0, 204, 0}},
        {"[" + lagoon +
             "] setcolorspace 20 20 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 " +
             "/ImageMatrix [1 0 0 1 0 0] /Decode [0 1] /DataSource (f) >> image",
         {0, 0, 0, 0, 102, 0}},
        {"<< /ShadingType 2 /Coords [0 0 1 0] /Extend [true true] /ColorSpace [" + lagoon +
             "] /Function << /FunctionType 2 /N 1 /Domain [0 1] /C0 [1] /C1 [.4] >> >> shfill",
         {0, 0, 0, 0, 102, 0}},
        {"0 .8 .4 0 (Lagoon) findcmykcustomcolor .4 setcustomcolor 0 0 20 20 rectfill", {0, 0, 0, 0, 102, 0}},
        {"20 20 scale 1 1 8 [1 0 0 1 0 0] {<99>} 0 .8 .4 0 (Lagoon) findcmykcustomcolor customcolorimage",
         {0, 0, 0, 0, 102, 0}},
        {"1 0 0 0 setcmykcolor 0 0 20 20 rectfill true setoverprint [" + lagoon + "] setcolorspace 1" + fill,
         {255, 0, 0, 0, 255, 0}},
        {"[" + lagoon + "] setcolorspace 1" + fill +
             " 0 0 0 1 setcmykcolor true setoverprint 20 setlinewidth 0 10 moveto 20 10 lineto stroke",
         {0, 0, 0, 255, 255, 0}},
        {"0 1 0 0 setcmykcolor 0 0 20 20 rectfill true setoverprint true setoverprintmode 0 0 0 1 "
         "setcmykcolor "
         "0 0 20 20 rectfill",
         {0, 255, 0, 255, 0, 0}},
        {"[/DeviceN [/None /Black] /DeviceCMYK {exch pop 0 0 0 4 -1 roll}] setcolorspace 1 .4" + fill +
             " [/DeviceN [/None] /DeviceGray {1 exch sub}] setcolorspace 1" + fill,
         {0, 0, 0, 102, 0, 0}},
        {"[" + lagoon + "] setcolorspace 1" + fill + " true setoverprint /Courier findfont 200 scalefont " +
             "setfont 0 setgray -50 -10 moveto (I) show (I) show",
         {0, 0, 0, 255, 255, 0}},
        {"1 0 0 0 setcmykcolor 0 0 20 20 rectfill true setoverprint [" + lagoon + "] setcolorspace" +
             onePixel + "/Decode [0 1] /DataSource currentfile /ASCIIHexDecode filter >> image\n66>\n",
         {255, 0, 0, 0, 102, 0}},
        {"[" + lagoon + "] setcolorspace 1" + fill + " true setoverprint /DeviceCMYK setcolorspace" +
             onePixel +
             "/Decode [0 1 0 1 0 1 0 1] /DataSource currentfile /ASCIIHexDecode filter >> image\n000000FF>\n",
         {0, 0, 0, 255, 255, 0}},
        {"[" + lagoon + "] setcolorspace 1" + fill +
             " true setoverprint 20 20 scale 1 1 8 [1 0 0 1 0 0] {<00>} image",
         {0, 0, 0, 255, 255, 0}},
        {"20 20 scale 1 1 8 [1 0 0 1 0 0] {<33>} {<66>} {<99>} {<CC>} true 4 colorimage",
         {51, 102, 153, 204, 0, 0}},
        {"20 20 scale 1 1 8 [1 0 0 1 0 0] {<FF0000>} false 3 colorimage", {0, 255, 255, 0, 0, 0}},
        {"1 0 0 0 setcmykcolor 0 0 20 20 rectfill true setoverprint 20 20 scale 1 1 8 [1 0 0 1 0 0] {<99>} "
         "0 .8 .4 0 (Lagoon) findcmykcustomcolor customcolorimage",
         {255, 0, 0, 0, 102, 0}}};
    // Each case gets a square of 20 units, clipped so that it cannot spill into the next, and its
    // state is restored before the origin moves on. A mistake in one case therefore stays in its
    // own square.
    std::string eps = "%!PS-Adobe-3.0 EPSF-3.0\n";
    for (const auto& [paint, plates] : cases)
        eps += "gsave 0 0 20 20 rectclip " + paint + " grestore 20 0 translate\n";
    constexpr int count = int(std::size(cases));
    // The squares are 15 points wide on paper, and the 24 of them take 360 of its 400 points.
    Drawn         page([&](CRenderContext& context) {
        context.OutputDataDirect(eps.data(), int(eps.size()), {0, 0, 15'000 * count, 20'000},
                                         {0, 0, 20 * count, 20});
    });

    const auto spot = [](DWORD inks, const CString& name) {
        CCMYKColour colour(inks, name);
        colour.SetIsSpotColour(true);
        return colour;
    };
    // The order has to be that of the last two columns of the table, since plate 4 takes the first
    // of these and plate 5 the second.
    const CCMYKColour inks[] = {spot(0x006600CC, u"Lagoon"), spot(0x00FF6600, u"Gold")};
    for (int plate = 0; plate < 6; ++plate) {
        // The remainder keeps the value within the four process colours for plates 4 and 5 too,
        // although this mode is not used for them. The process plates are told of both named inks,
        // so that they leave them to their own plates.
        CDrawModeSepCMYK process(CDrawModeSepCMYK::SepColour(plate % 4), 45, 60);
        for (const CCMYKColour& colour : inks)
            process.AddExcludedColour(&colour);
        const auto printed = plate < 4 ? PrintPlate(page, process)
                                       : PrintPlate(page, CDrawModeSepSpot(inks[plate - 4], 45, 60));
        // Looks at the middle of each square: 7 + 15 i across, 10 down. The plate is dark where
        // there is ink, so 255 minus the pixel is the amount, and 2 is allowed for rounding.
        for (size_t i = 0; i < std::size(cases); ++i)
            EXPECT_NEAR(255 - int(At(*printed, 7 + 15 * int(i), 10) & 255), cases[i].second[plate], 2)
                << cases[i].first << " on plate " << plate;
    }
}

// ---- Jobs that fail

TEST(PrintJobHostile, AJobThatFailsSaysSoAndSendsNothing) {
    // Three ways to fail in the midst of a page: the host's procedure refuses, the job is aborted,
    // or a drawing call reports an error. Each has to come out at the end of the document and
    // leave no file.
    MixedPage page = MixedPage::Make();
    for (const int way : {0, 1, 2}) {
        PrintJob job;
        job.context.SetTransparentOptions(40, true, false, CPrinterRC::ImageWhole);
        int asked = 0;
        // In way 0 the procedure agrees twice and refuses from the third question on, when work is
        // under way. In the other ways the first half of the condition is true already, so it
        // agrees and counts nothing.
        job.dc->SetAbortProc([&] { return way != 0 || ++asked < 3; });
        Drawn aborted([&](CRenderContext& context) {
            page.Render(&context);
            if (way == 1)
                job.context.Abort();
            if (way == 2)
                context.OnError(RcError::DrawingFailed);
        });
        EXPECT_FALSE(job.Print(aborted)) << way;
        EXPECT_LT(job.context.EndDoc(), 0) << way;
        EXPECT_FALSE(std::filesystem::exists(job.Path())) << way;
    }
    for (const CString output : {u"/dev/full", u"/nowhere/job.ps"}) {
        const auto     dc = SmallPrinter().CreatePrinterDC();
        const DOCINFOW document{u"Full", output};
        // The results are not looked at here, because a failure to write may appear at different
        // steps. What counts is that the end of the document tells it: the first path can be
        // opened but accepts no data, the second does not exist.
        dc->StartDocW(&document), dc->StartPage(), dc->EndPage();
        EXPECT_LT(dc->EndDoc(), 0);
    }
}

// The name serves as the title of the job and as the name of a picture, and both are written into
// comments. PostScript ends a comment at a line feed, a carriage return or a form feed, so if
// these were copied, the rest of the name would be run as a program.
TEST(PrintJobHostile, ALineBreakInANameStartsNoProgram) {
    const CString name = u"x\n(broken) print\r(broken) print\f(broken) print";
    PrintJob      job(SmallPrinter(), {}, name);
    job.context.SetUseOPI(true);
    Drawn page([&](CRenderContext& context) {
        context.DrawBitmap(MixedPage::MakePicture(24).get(), {10'000, 10'000, 90'000, 70'000}, name);
        // Without a name there is no file that could replace the picture later, so its pixels have
        // to be in the job even with OPI in use.
        context.DrawBitmap(MixedPage::MakePicture(24).get(), {110'000, 10'000, 190'000, 70'000});
    });
    ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    EXPECT_THAT(job.Text(), HasSubstr("\n%ALDImageFileName"));
    EXPECT_NE(At(*Ghostscript(job.Path()), 150, 40), 0xFFFFFFu) << "a picture without a name has its pixels";
}

// ---- The device context itself

TEST(PostScriptJob, HatchesThinPensAndPicturesOfEveryKindShow) {
    PrintJob job;
    CDC&     dc = *job.dc;
    dc.StartPage();
    const auto square = [&](int left) {
        const CPoint corners[] = {{left, 100}, {left + 300, 100}, {left + 300, 400}, {left, 400}};
        dc.Polygon(corners, 4);
    };
    CBrush hatch, pattern;
    hatch.CreateHatchBrush(HS_DIAGCROSS, RGB(0, 0, 200));
    const auto tiled = std::make_shared<TovixDC::Brush>();
    tiled->style     = BS_PATTERN;
    tiled->pattern =
        MixedPage::MakePicture(24)->CreateResizedClone(8, 8, ResampleOption::Smooth)->GetHBITMAP();
    // The brush gets its pattern directly, an 8 by 8 reduction of the picture, which repeats over
    // the square.
    pattern.data = tiled;
    CPen dashed(PS_DASH, 1, RGB(0, 0, 0));
    dc.SelectObject(&dashed);
    dc.SelectObject(&hatch);
    square(100);
    dc.SelectObject(&pattern);
    square(500);
    dc.Stretch({100, 600, 420, 840}, MixedPage::MakePicture(32)->GetHBITMAP(), {0, 0, 160, 120}, SRCCOPY,
               true);
    dc.Stretch({500, 600, 820, 840}, MixedPage::MakePicture(8)->GetHBITMAP(), {0, 0, 160, 120});
    // Takes just 2 by 2 pixels from the middle of the picture and enlarges them to 320 by 240, so
    // a part of a source has to be addressed correctly.
    dc.Stretch({900, 600, 1220, 840}, MixedPage::MakePicture(24)->GetHBITMAP(), {80, 60, 82, 62});
    dc.EndPage();
    ASSERT_GT(dc.EndDoc(), 0);

    const auto printed = Ghostscript(job.Path());
    Show(*printed, "print-dc-kinds");
    for (const CPoint marked :
         {CPoint(60, 60), CPoint(160, 60), CPoint(100, 180), CPoint(160, 180), CPoint(260, 180)})
        EXPECT_NE(At(*printed, marked.x, marked.y) & At(*printed, marked.x + 1, marked.y), 0xFFFFFFu)
            << marked.x;
    EXPECT_EQ(At(*printed, 35, 180), 0xFFFFFFu) << "where the first picture is clear";
}

// The art is black and is recoloured to red by procedures in the job. When the host gives its own
// set of procedures, that one has to be sent in place of the built-in one, which shows in the
// colour.
TEST(PlacedEps, IsRecolouredAndClippedAndTheHostsProcedureSetReplacesOurs) {
    const std::string eps = "0 setgray 0 0 100 100 rectfill\n";
    const CRGBColour  red(RGB(255, 0, 0));
    Drawn             page([&](CRenderContext& context) {
        const ClipAreaSession clip(context, *MixedPage::Oval({0, 0, 100, 100}), nullptr);
        context.PushReColour(&red);
        context.OutputDataDirect(eps.data(), int(eps.size()), {0, 0, 100'000, 100'000}, {0, 0, 100, 100});
        context.PopReColour();
    });
    for (const bool hosts : {false, true}) {
        PrintJob          job;
        // Defines just enough for the job to run. Its setgray drops the grey value and sets blue,
        // so blue art proves that this set is in use, and red that the built-in one is.
        const std::string set = "/tovixdict 50 dict def tovixdict begin /ppssrgbp {} def /setgray {pop 0 0 1 "
                                "setrgbcolor} bind def end\n";
        WriteFile(job.folder.Path("set.ps"), std::vector<BYTE>(set.begin(), set.end()));
        if (hosts)
            job.context.SetPostscriptFile(job.folder.Name("set.ps"));
        ASSERT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
        const auto printed = Ghostscript(job.Path());
        EXPECT_EQ(At(*printed, 50, 50), hosts ? RGB(0, 0, 255) : RGB(255, 0, 0));
        // The clip is a circle of radius 50 about (50, 50). The point (95, 95) is in the box of
        // the art but 63.6 from the centre, so it has to stay paper.
        EXPECT_EQ(At(*printed, 95, 95), 0xFFFFFFu);
    }
}

// The same calls go to the device context of a printer and to that of a bitmap, and the outcome
// has to agree. They cover what GDI code relies on: selected objects, a saved clip, and text with
// more characters than one PostScript font can encode.
TEST(PostScriptJob, DrawsAsABitmapsContextDoes) {
    const auto draw = [](CDC& dc) {
        const CPoint corners[] = {{100, 400}, {350, 100}, {600, 380}, {650, 400}, {850, 100}, {1100, 300}};
        CBrush       green(RGB(0, 180, 60));
        CPen         wide(PS_SOLID, 24, RGB(200, 0, 0));
        dc.SelectObject(&wide);
        dc.SelectObject(&green);
        dc.Polygon(corners, 3);
        dc.SaveDC();
        // Cuts the second triangle only. RestoreDC takes the clip away again, otherwise the text
        // below would be cut as well.
        dc.IntersectClipRect(CRect(700, 150, 1000, 350));
        dc.Polygon(corners + 3, 3);
        dc.RestoreDC(-1);

        LOGFONTW face{};
        face.lfHeight = -44;
        // The copy includes the zero at the end of the literal, so the name is terminated.
        std::ranges::copy(u"DejaVu Sans", face.lfFaceName);
        CFont font;
        font.CreateFontIndirectW(&face);
        dc.SelectObject(&font);
        dc.SetBkMode(TRANSPARENT);
        for (int line = 0; line < 9; ++line) { // more glyphs than one font holds
            CString text;
            // The first line starts at the exclamation mark and line n at 0xC0 + 34 n, up to 497
            // at the end of the ninth. None of the 306 characters occurs twice, which is beyond
            // the 256 codes of one font.
            for (int i = 0; i < 34; ++i)
                text += char16_t(line ? 0xC0 + line * 34 + i : u'!' + i);
            dc.SetTextColor(RGB(line * 20, 0, 90));
            dc.ExtTextOut(60, 500 + line * 70, 0, nullptr, text);
        }
    };
    TCPrinter printer       = SmallPrinter();
    // Without margins the origin of the printer is the corner of the paper, as it is for the
    // bitmap, so the same coordinates mean the same place. The bitmap of 1600 by 1200 has the
    // paper's 4 pixels to a point.
    printer.printer.margins = {};
    PrintJob job(printer);
    job.dc->StartPage();
    draw(*job.dc);
    job.dc->EndPage();

    CBitmapRC large;
    large.SetNeedsDevice(true);
    large.Create({1600, 1200}, CBitmapRC::Depth32);
    draw(*large.GetBitmapDC());
    Show(*ScaledDown(*large.GetBitmap(), 4), "print-dc-direct");
    ASSERT_GT(job.dc->EndDoc(), 0);
    const auto printed = Ghostscript(job.Path(), 72, 1, 8); // so that it does not thicken the letters
    Show(*printed, "print-dc");
    EXPECT_LE(WrongPixels(*printed, *ScaledDown(*large.GetBitmap(), 4), 40), 0.05);
    EXPECT_THAT(job.Text(), HasSubstr("xshow"));
}

} // namespace
