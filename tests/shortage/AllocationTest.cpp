// A program of its own, since it replaces operator new: memory runs out at every place in turn.
#include "src/render/DrawingSessions.h"
#include "tests/devices/Canvas.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/Files.h"

#include "tests/support/Workshop.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/Host.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/Resources.h>

#include <filesystem>

namespace {

// Counted down by operator new below. INT64_MAX stands for unlimited memory, and a value below 0
// means that at least one allocation was refused.
std::atomic<int64_t> allocationsLeft = INT64_MAX;
std::atomic<bool>    failsOnce       = false; // and there is memory again

// run() with memory that ends after no allocation, after one, and so on until it suffices
template <class Run, class Check>
void ForEachEnd(Run run, Check check) {
    // Up to 400 every count is tried, then the steps grow to keep long runs affordable: 400 is
    // followed by 402, and 4000 by 4011. With failsOnce no place is skipped.
    for (int64_t allowed = 0;; allowed += failsOnce ? 1 : 1 + allowed / 400) {
        bool done       = false;
        allocationsLeft = allowed;
        try {
            done = run();
        } catch (const std::exception&) {
        }
        // Gives memory back before check runs, as check and the test framework allocate too. The
        // old value is negative exactly when something was refused, so with 5 allocations needed,
        // 5 allowed leaves 0 and ends the loop.
        const bool sufficed = allocationsLeft.exchange(INT64_MAX) >= 0;
        check(done);
        if (sufficed) {
            EXPECT_TRUE(done);
            // A run that allocates nothing would pass without testing anything.
            EXPECT_GT(allowed, 0);
            return;
        }
    }
}

// The same, and then with each single allocation failing in turn
template <class Run, class Check>
void ForEachShortage(Run run, Check check) {
    // Runs with full memory and without check, so a test whose run leaves something behind has to
    // reckon with this extra round. Later counts then start from the same state.
    run(); // what is made once for the process
    for (const bool once : {false, true}) {
        failsOnce = once;
        ForEachEnd(run, check);
    }
    failsOnce = false;
}

// Triangle(10), with corners (10,10), (30,10) and (20,30), lies wholly inside Triangle(0), with
// (0,0), (40,0) and (20,40).
T2DArrayPoint Triangle(int inset) {
    const std::array corners{CPoint(inset, inset), CPoint(40 - inset, inset), CPoint(20, 40 - inset)};
    return T2DArrayPoint(corners.data(), 3);
}

} // namespace

void* operator new(size_t size) {
    // With 2 allowed, the first two calls see 1 and 0 and succeed, and the third sees -1 and
    // throws. With failsOnce only that -1 fails; -2 and below get memory again. The array form of
    // new comes through here by default.
    const int64_t left  = --allocationsLeft;
    void* const   block = left >= 0 || (failsOnce && left != -1) ? std::malloc(size) : nullptr;
    return block ? block : throw std::bad_alloc();
}

// Both forms must use free, since the blocks come from malloc.
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace test {

// The members are made before a test body limits memory, so only what happens inside run is
// counted.
struct Shortage : testing::Test {
    Shortage() { picture.Clear(0x4080C0); }

    const CGDIBrush brush{RGB(200, 0, 0)};
    const CGDIFont  font{u"Liberation Sans", -12};
    const CGDIPen   pen{RGB(0, 0, 200), 3};
    const CRect     box{4, 4, 30, 30};
    Canvas          picture{8};
};

// Either outcome is accepted while memory is short, so check is empty. What counts is that the
// process survives while the sessions are unwound, in reverse order and before the page they point
// to.
TEST_F(Shortage, DrawingOnAContextEndsInAnAnswerOrAnException) {
    ForEachShortage(
        [&] {
        CBitmapRC page;
        if (!page.Create(CSize(40, 40), CBitmapRC::Depth32))
            return false;
        const CBrushSession     painting(&page, brush);
        const CPenSession       lining(&page, pen);
        const CFontSession      lettering(&page, font);
        const CTransformSession turning(&page, T2DLtRotate(TCAngle(1000)));
        page.Ellipse(box);
        page.TextOutW(CPoint(2, 20), u"Word");
        page.DrawBitmap(picture.GetBitmap().get(), box);
        return !page.HadError();
        },
        [](bool) {});
}

// The answers of the single drawing calls are dropped, so a run is judged by Create and EndDraw,
// which give 0 for success.
TEST_F(Shortage, DrawingOnATargetEndsInAnAnswerOrAnException) {
    ForEachShortage(
        [&] {
        BitmapRenderTarget page;
        if (page.Create({40, 40}, Rgba, BitmapRenderBlendFormat::Alpha) != 0)
            return false;
        page.PushTransparencyGroup({}, {});
        page.DrawRectangle(box, &brush, &pen);
        page.DrawTextPos({2, 20}, u"Word", {}, &brush, nullptr, &font, nullptr, 0, false);
        page.DrawBitmap(picture.GetBitmap().get(), box, nullptr, nullptr, {});
        page.PopTransparencyGroup();
        return page.EndDraw() == 0;
        },
        [](bool) {});
}

TEST_F(Shortage, PrintingEndsInAnAnswerOrAnException) {
    struct Page : CRenderer {
        void Render(CRenderContext* page) override {
            const CBrushSession painting(page, RGB(200, 0, 0));
            page->Rectangle({0, 0, 30, 30});
            // The second session lies on top of the first, and its brush with a BYTE of 128 covers
            // an area that overlaps the rectangle.
            const CBrushSession glazing(page, RGB(0, 0, 200), BYTE(128));
            page->Ellipse({10, 10, 35, 35});
        }
    };
    const TempFolder folder;
    const DOCINFOW   job{u"Leaflet", folder.Name("page.ps")};
    ForEachShortage(
        [&] {
        // Declared before page, so the printer outlives the page attached to it, also when an
        // early return or an exception ends the run.
        const auto printer = TCPrinter().CreatePrinterDC();
        CPrinterRC page;
        if (!page.Create(CRect(0, 0, 40, 60)))
            return false;
        page.AttachDeviceDC(printer.get());
        if (printer->StartDocW(&job) <= 0 || page.StartPage() <= 0)
            return false;
        Page content;
        page.Render(&content);
        return page.EndPage() > 0 && printer->EndDoc() > 0 && !page.HadError();
        },
        [](bool) {});
}

TEST_F(Shortage, SavingLeavesTheOldFileOrTheNewAndNothingElse) {
    const TempFolder        folder;
    const CString           name = folder.Name("link.png");
    const std::vector<BYTE> old{1, 2, 3};
    // The picture is saved through a link, whose target does not exist until the first save.
    std::filesystem::create_symlink("page.png", folder.Path("link.png"));
    bool first = true;
    ForEachShortage(
        [&] {
        const bool saved = TovixIMG::LibPNG::Save(picture.GetBitmap().get(), name);
        // The extra first run has no check after it to put the old bytes back, so it does so
        // itself while memory is still unlimited.
        if (std::exchange(first, false))
            WriteFile(folder.Path("page.png"), old);
        return saved;
        },
        [&](bool saved) {
        // Success must have changed the target and failure must have left it as it was. If the
        // link itself were replaced, page.png would keep its old bytes and fail here. The count of
        // 2, link and target, shows that no temporary file stays behind.
        EXPECT_EQ(ReadFile(folder.Path("page.png")) != old, saved);
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 2);
        WriteFile(folder.Path("page.png"), old);
    });
}

TEST_F(Shortage, SessionsEndWithoutMemory) {
    const T2DArrayPoint outer = Triangle(0), inner = Triangle(10);
    const auto          draw = [&](CRenderContext& page) {
        const CTransformSession turning(&page, T2DLtRotate(TCAngle(1000)));
        const CBrushSession     painting(&page, brush);
        const ClipAreaSession   clip(page, outer), narrower(page, inner);
        page.Rectangle(box);
        // From here on each allocation fails, so the four sessions have to close, in reverse
        // order, with no memory at all. An exception out of a destructor would end the program.
        allocationsLeft = std::min<int64_t>(allocationsLeft, 0); // for the ends
    };
    CBitmapRC page;
    ASSERT_TRUE(page.Create(CSize(40, 40), CBitmapRC::Depth32));
    draw(page);
    allocationsLeft = INT64_MAX;
    TovixMetaFileRC recorder;
    draw(recorder);
    allocationsLeft = INT64_MAX;
    // The ends could not be recorded, and the recorder has to say so.
    EXPECT_TRUE(recorder.HadError());
}

// Intersect answers false for shapes that have nothing in common. These two always overlap, so
// false under shortage would be a wrong answer; it has to throw instead. `nothing` gathers this
// over all runs, because a single wrong answer is enough.
TEST_F(Shortage, WhatIsCommonIsNeverTakenForNothing) {
    const T2DPolyPolygon outer(Triangle(0)), inner(Triangle(10));
    T2DPolyPolygon       common;
    bool                 nothing = false;
    ForEachShortage(
        [&] {
        const bool any = T2DShapeMan::Intersect(outer, T2DFill::EvenOdd, inner, T2DFill::EvenOdd, &common);
        nothing |= !any;
        return any;
        },
        [](bool) {});
    EXPECT_FALSE(nothing);
}

TEST_F(Shortage, AMetafileIsPlayedWholeOrNotAtAll) {
    TovixMetaFileRC recorder;
    {
        // The inner block closes the brush session before the metafile is detached.
        const CBrushSession painting(&recorder, brush);
        recorder.Ellipse(box);
        recorder.PolyPolygon(T2DPolyPolygon(Triangle(3)));
    }
    const auto document = recorder.DetachMetaFile();
    const auto play     = [&] {
        return PlayTMetaFileToBitmap(document.get(), {40, 40}, Kernel::ColourOrder::Bgr, false, false);
    };
    const auto            whole = play();
    Kernel::CPtr<CBitmap> played;
    ForEachShortage([&] { return bool(played = play()); },
                    [&](bool) {
        // Emptied every time, so a later run that throws leaves null here and is not judged by an
        // older bitmap. A bitmap that does come back must equal the one played with full memory.
        if (const auto bitmap = std::exchange(played, nullptr)) {
            EXPECT_EQ(Difference({bitmap->GetView()}, {whole->GetView()}), 0);
        }
    });
}

TEST_F(Shortage, ADocumentIsSavedWholeOrNotAtAll) {
    const TempFolder folder;
    const CString    name  = folder.Name("a.zip");
    // Reads the file back through an archive and a session of its own, so the number comes from
    // the disk and not from the objects that saved it. An archive that cannot be opened counts as
    // 0.
    const auto       count = [&] {
        TCCompressionArchive zip;
        const auto           session = TCClassPropertySession::Create();
        session->SetMarshall(&zip);
        return zip.OpenArchive(name) && session->XMLLoadAllForksFromArchive()
                         ? session->GetFork("document", true)->GetChildren("item").size()
                         : 0;
    };
    ForEachShortage(
        [&] {
        // The session holds a pointer to zip, so zip is declared first and destroyed last.
        TCCompressionArchive zip;
        const auto           session = TCClassPropertySession::Create();
        session->SetMarshall(&zip);
        IClassProperty* const root = session->CreateProperty("document");
        for (int i = 0; i < 300; ++i)
            CP_SaveType(root->AddProperty("item"), "number", i);
        return zip.NewArchive() && session->XMLSaveAllUsedForksToArchive() && zip.SaveArchive(name);
        },
        [&](bool saved) {
        if (saved) {
            EXPECT_EQ(count(), 300u);
        }
        // Removed after each round, so that count never finds the file of an earlier one.
        std::filesystem::remove(folder.Path("a.zip"));
    });
}

TEST_F(Shortage, AnErrorIsKeptWithoutMemory) {
    struct Failing : Canvas {
        using Canvas::OnError;
    } page;
    // Set only once page exists, so the shortage hits OnError alone; memory returns before the
    // check.
    allocationsLeft = 0;
    page.OnError(RcError::Type(1));
    allocationsLeft = INT64_MAX;
    EXPECT_TRUE(page.HadError());
}

} // namespace test
