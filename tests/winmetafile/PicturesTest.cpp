/*
 * Sends pictures in the old and the enhanced metafile format, and device independent bitmaps,
 * through files, archives, clipboard blocks, properties and summary streams. The usual path is to
 * record or assemble a picture, carry it through one of these forms, play the result with
 * PlayMetaFileToBitmap and look at a few pixels. DrawInto gives the kinds the same design, so
 * ShowsTheRedCorner can judge each of them. A device context from CreateDCW has to go back through
 * CloseDC before its picture can be used. Further tests fix sizes, alpha, exchange with other
 * programs and how damaged bytes are met.
 */
#include "tests/support/Pictures.h"
#include "TovixGDI/Bitmaps.h"
#include "TovixGDI/WinMetafiles.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Records.h"
#include "platform/gdi/Shapes.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "tests/support/Damage.h"
#include "tests/support/Metafiles.h"
#include "tests/support/Recorder.h"

using namespace TovixGDI;
using test::GetColour;

namespace {

constexpr COLORREF red = RGB(255, 0, 0), blue = RGB(0, 0, 255), white = RGB(255, 255, 255);
// At 72 units to the inch this is 5 1/3 by 4 inches.
constexpr CRect    box(0, 0, 384, 288);

// Red in the upper left, with thin lines all over
void DrawInto(CGDIMetafile& picture) {
    // A bitmap gets 24 by 18 pixels, a sixteenth of box in each direction, so both kinds have the
    // same proportions and the corner covers about a quarter of width and height. In the bitmap
    // the box begins at -1, which leaves its upper and left edges outside.
    auto* const bitmap = dynamic_cast<CDiBitmap*>(&picture);
    auto dc = bitmap ? bitmap->CreateDCW({0, 0, 24, 18}, 72) : picture.CreateDCW(box, 72, {}, u"Lines", true);
    CBrush brush(red);
    dc->SelectObject(&brush);
    dc->Draw(TovixDC::MakeBox(bitmap ? CRect(-1, -1, 7, 5) : CRect(0, 0, 96, 72)), true, false);
    // The first line runs from 144 at the top to 84 at the bottom, so the lower left that
    // ShowsTheRedCorner wants white stays free. On the small bitmap the lines lie beyond the right
    // edge.
    for (int x = 144; x <= box.right; x += 40) {
        dc->MoveTo({x, 0});
        dc->LineTo({x - 60, box.bottom});
    }
    EXPECT_TRUE(picture.CloseDC(std::move(dc)));
}

std::vector<std::unique_ptr<CGDIMetafile>> MakeAllKinds() {
    // The order is relied on: tests take index 0 for an old metafile and index 2 for the bitmap.
    std::vector<std::unique_ptr<CGDIMetafile>> pictures;
    pictures.push_back(std::make_unique<CMetafile>());
    pictures.push_back(std::make_unique<CEnhMetafile>());
    pictures.push_back(std::make_unique<CResourceBitmap>());
    for (const auto& picture : pictures)
        DrawInto(*picture);
    return pictures;
}

bool ShowsTheRedCorner(const CGDIMetafile* picture) {
    // Of 100 by 50 pixels the red corner takes about 25 by 12, which holds (20, 8). At (5, 40)
    // nothing is drawn. A picture that cannot be played counts as one that lacks the corner.
    const auto bitmap = PlayMetaFileToBitmap(picture, {100, 50});
    return bitmap && GetColour(*bitmap, 20, 8) == red && GetColour(*bitmap, 5, 40) == white;
}

std::vector<BYTE> Stored(const CGDIMetafile& picture) {
    return test::Archived([&](CGDIArchive& out) {
        out.WriteObject(&picture);
        // A mark behind the object. Loaded reads it back, and finds something else if the object
        // took more or fewer bytes than it had written.
        out << DWORD(77);
    });
}

std::unique_ptr<CGDIMetafile> Loaded(const std::vector<BYTE>& bytes) {
    CGDIMetafile* picture = nullptr;
    DWORD         next    = 0;
    CMemFile      file(bytes.data(), bytes.size());
    CArchive      in(&file, CArchive::load);
    in >> picture;
    // Owned before the next read, since a short archive throws there and the object would leak.
    std::unique_ptr<CGDIMetafile> owned(picture);
    in >> next;
    return next == 77 ? std::move(owned) : nullptr;
}

// Returns the bytes of the stream and also leaves a whole compound file at path, which some
// callers read instead. The picture goes over to the summary; null means no thumbnail. The time in
// created is 14:05:09 on 3 November 2009.
std::vector<BYTE> SummaryStream(std::unique_ptr<CGDIMetafile> thumbnail, const CString& path) {
    CSummaryInformation summary(u"Tests");
    summary.title    = u"Grüße";
    summary.revision = 12;
    summary.created  = 1257257109;
    summary.SetThumbNail(std::move(thumbnail));
    TCFFStorage storage;
    EXPECT_TRUE(storage.Open(path, TCFFStorage::modeCreate) && summary.WriteToStorage(storage) &&
                storage.Commit());
    return *storage.ReadStream("\005SummaryInformation");
}

TEST(DibPictures, ABlockThatWasGivenAwayStaysReadableWhereAlphaNeedsMoreRoom) {
    // Fourteen numbers make up a header of 56 bytes with masks for the colours and for alpha, and
    // the last four are the pixels of a picture of 2 by 2.
    const DWORD   shortHeader[] = {56, 2,        2,      1 | 32 << 16, 3,          0,          0, 0, 0,
                                   0,  0xFF0000, 0xFF00, 0xFF,         0xFF000000, 0x80FF0000, 0, 0, 0};
    const HGLOBAL given = GlobalAllocCopy({reinterpret_cast<const BYTE*>(shortHeader), sizeof shortHeader});
    // The address outlives the handle as a witness: GlobalHandle finds the block through it while
    // the block exists, and null once it is freed.
    const void* const address = GlobalLock(given);
    CDiBitmap         picture;
    ASSERT_TRUE(picture.FromHGlobal(given, false));
    // With false the block goes over to the picture. Giving it the same one again must not free it
    // before it has been read.
    ASSERT_TRUE(picture.FromHGlobal(given, false));
    EXPECT_GT(picture.GetPacked().size(), sizeof shortHeader);
    EXPECT_EQ(GlobalHandle(address), given);
    // The picture has needed a larger block of its own, so this one is new and the given one is
    // gone. The caller owns what ToHGlobal returns and frees it.
    const HGLOBAL taken = picture.ToHGlobal();
    EXPECT_TRUE(taken);
    EXPECT_EQ(GlobalHandle(address), nullptr);
    GlobalFree(taken);
}

} // namespace

TEST(Pictures, EveryKindSurvivesEveryFormThatItHas) {
    const test::TempFolder folder;
    for (const auto& picture : MakeAllKinds()) {
        SCOPED_TRACE(picture->GetRuntimeClassName());
        EXPECT_TRUE(ShowsTheRedCorner(picture->Clone().get()));
        EXPECT_TRUE(ShowsTheRedCorner(Loaded(Stored(*picture)).get()));

        ASSERT_TRUE(picture->ToDisk(folder.Name("picture"), CMetafile::WithPlaceableHeader));
        // The name has no extension, so the kind must be recognised from the bytes alone.
        const auto imported = CGDIMetafile::ImportFile(folder.Name("picture"));
        ASSERT_TRUE(ShowsTheRedCorner(imported.get()));
        EXPECT_TRUE(picture->IsKindOf(imported->GetRuntimeClass()));
        const bool isBitmap = picture->IsKindOf(CDiBitmap::GetThisClass());
        EXPECT_EQ(imported->GetBBox(72), isBitmap ? CRect(0, 0, 24, 18) : box);

        // A fresh object of the same class without content, used to see what empty pictures do and
        // filled again further down.
        const std::unique_ptr<CGDIMetafile> other(
            static_cast<CGDIMetafile*>(picture->GetRuntimeClass()->CreateObject()));
        // Nothing to write means false, and the file already there has to stay whole; a ToDisk
        // that opened it first would have emptied it.
        EXPECT_FALSE(other->ToDisk(folder.Name("picture")));
        EXPECT_TRUE(CGDIMetafile::ImportFile(folder.Name("picture"))); // still there
        EXPECT_TRUE(Loaded(Stored(*other)));                           // the archive stays in step

        if (!isBitmap) {
            EXPECT_EQ(std::pair(picture->GetBBox(72), picture->Clone()->GetBBox(72)), std::pair(box, box));
            const auto session = TCClassPropertySession::Create();
            imported->GetProperties(session->GetFork("a", true));
            other->SetProperties(session->GetFork("a", false));
            EXPECT_TRUE(ShowsTheRedCorner(other.get()));
            EXPECT_EQ(other->GetBBox(72), box);
        }

        const FORMATETC wanted{.tymed = TYMED_HGLOBAL};
        STGMEDIUM       medium;
        // Taken before the content is given away, and looked at again afterwards to show that a
        // clone does not lean on its origin.
        const auto      clone = picture->Clone();
        ASSERT_TRUE(picture->ToStgMedium(&medium, &wanted));
        // Giving to a medium empties old metafiles and bitmaps, while an enhanced one keeps its
        // content.
        EXPECT_EQ(picture->HasContent(), picture->IsEnhanced());
        EXPECT_TRUE(isBitmap ? other->FromHGlobal(medium.hGlobal, true) : other->FromStgMedium(&medium));
        // Released before the check, so the receiver must hold a copy and not the memory of the
        // medium.
        ReleaseStgMedium(&medium);
        EXPECT_TRUE(ShowsTheRedCorner(other.get()) && ShowsTheRedCorner(clone.get()));
    }
    EXPECT_FALSE(PlayMetaFileToBitmap(MakeAllKinds()[0].get(), {0, 0}));
    EXPECT_FALSE(CGDIMetafile::ImportFile(folder.Name("missing")));
}

TEST(Pictures, OneRecordedIntoAFileKeepsItsSizeThere) {
    const test::TempFolder folder;
    // The second corner lies away from the origin. The size must come back with the box moved to
    // (0, 0), and the picture must not be shifted by the corner.
    for (const CPoint corner : {CPoint(), CPoint(1000, -500)}) {
        CMetafile picture;
        auto      dc = picture.CreateDCW({corner, box.Size()}, 72, folder.Name("a.wmf"), {}, true);
        CBrush    brush(red);
        dc->SelectObject(&brush);
        dc->Draw(TovixDC::MakeBox(CRect(corner, CSize(96, 72))), true, false);
        ASSERT_TRUE(picture.CloseDC(std::move(dc)));
        const auto imported = CGDIMetafile::ImportFile(folder.Name("a.wmf"));
        ASSERT_TRUE(imported);
        EXPECT_EQ(imported->GetBBox(72), box);
        EXPECT_TRUE(ShowsTheRedCorner(imported.get())) << corner.x;
    }
}

TEST(Pictures, SmallEnhancedMetafilesAreNotStretchedToWholePixelsOfAScreen) {
    CEnhMetafile picture;
    auto         dc = picture.CreateDCW({0, 0, 1000, 1000}, 14400, {}, {}, false); // 6.67 pixels
    CBrush       brush(red);
    dc->SelectObject(&brush);
    // Six tenths of the width, which is 4 of the 6.67 pixels. If the picture were stretched to 7
    // whole pixels this would cover 571 columns, and with 6 it would cover 667; a sixteenth of a
    // pixel makes about 9.
    dc->Draw(TovixDC::MakeBox(CRect(0, 0, 600, 1000)), true, false);
    ASSERT_TRUE(picture.CloseDC(std::move(dc)));
    const auto page = PlayMetaFileToBitmap(&picture, {1000, 1000});
    int        wide = 0;
    for (int x = 0; x < 1000; ++x)
        wide += GetColour(*page, x, 500) == red;
    EXPECT_NEAR(wide, 600, 10); // a sixteenth of a pixel, as files have it
}

TEST(Pictures, EnhancedMetafilesHaveTheSizeThatWasAskedFor) {
    for (const CSize size : {CSize(500, 250), {300, 150}, {733, 367}, {12000, 7000}}) { // 0.01 mm
        // The box starts off the origin, and 2540 units to the inch make the frame in the header
        // directly comparable, without rounding.
        const CRect  all({150, -150}, size);
        CEnhMetafile picture;
        auto         dc = picture.CreateDCW(all, 2540, {}, {}, false);
        CBrush       brush(red);
        dc->SelectObject(&brush);
        // Without a pen the brush alone decides the edges, so the outermost pixels show whether
        // the box fills the frame.
        dc->SelectStockObject(NULL_PEN);
        dc->Draw(TovixDC::MakeBox(all), true, false);
        ASSERT_TRUE(picture.CloseDC(std::move(dc)));

        ENHMETAHEADER header;
        ASSERT_TRUE(picture.GetHeader(&header));
        EXPECT_EQ(CRect(header.rclFrame), all);
        const auto page = PlayMetaFileToBitmap(&picture, {100, 100});
        EXPECT_EQ(GetColour(*page, 0, 0), red) << size.cx;
        EXPECT_EQ(GetColour(*page, 99, 99), red) << size.cx;
    }
}

TEST(Pictures, CaptionsStayTextInEnhancedMetafilesOfAnySize) {
    for (const CSize points : {CSize(225, 150), {226, 95}, {31, 47}, {803, 599}}) {
        CEnhMetafile picture;
        // Twenty units to the point at 1440 to the inch: 225 by 150 points become 4500 by 3000.
        auto         dc = picture.CreateDCW({0, 0, 20 * points.cx, 20 * points.cy}, 1440, {}, {}, false);
        CFont        font;
        font.CreateFontIndirectW(CGDIFont(u"Liberation Sans", -200).GetFont());
        dc->SelectObject(&font);
        dc->ExtTextOut(0, 0, 0, nullptr, u"Caption");
        ASSERT_TRUE(picture.CloseDC(std::move(dc)));
        std::vector<LOGFONTW> fonts;
        picture.GetFonts(&fonts);
        // A font is listed only if the caption was recorded as text. Had it been turned into
        // outlines, the list would be empty.
        EXPECT_EQ(fonts.size(), 1u) << points.cx;
    }
}

TEST(Pictures, UnderlinesOfSmallTextAreAsThinInEnhancedMetafiles) {
    CGDIFont small(u"DejaVu Sans", -100); // 5 points
    small.lfUnderline = 1;
    OUTLINETEXTMETRICW metrics;
    ASSERT_TRUE(small.GetOutlineTextMetricsW(metrics));

    CEnhMetafile picture;
    auto         dc = picture.CreateDCW({0, 0, 400, 400}, 1440, {}, {}, false);
    CFont        font;
    font.CreateFontIndirectW(&small);
    dc->SelectObject(&font);
    // Blanks leave no ink of their own, so what is black in the column below is the underline.
    dc->ExtTextOut(100, 100, 0, nullptr, u"  ");
    ASSERT_TRUE(picture.CloseDC(std::move(dc)));

    // 400 units go to 400 pixels, so the thickness counted in pixels compares directly with the
    // metrics of the font. Column 120 lies 20 units into the text.
    const auto page  = PlayMetaFileToBitmap(&picture, {400, 400});
    int        thick = 0;
    for (int y = 0; y < 400; ++y)
        thick += (GetColour(*page, 120, y) & 0xFFFFFF) == 0;
    EXPECT_NEAR(thick, metrics.otmsUnderscoreSize, 1);
}

TEST(Pictures, UnderlinesShowInAPreviewOfAnySize) {
    CGDIFont small(u"Liberation Sans", -180); // 9 points, with a line of two thirds of one
    small.lfUnderline = 1;
    CFont font;
    font.CreateFontIndirectW(&small);
    std::unique_ptr<CGDIMetafile> kinds[] = {std::make_unique<CEnhMetafile>(), std::make_unique<CMetafile>()};
    for (const auto& picture : kinds) {
        auto dc = picture->CreateDCW({0, 0, 4000, 4000}, 1440, {}, {}, false);
        dc->SelectObject(&font);
        for (int line = 1; line <= 10; ++line)
            dc->ExtTextOut(200, 357 * line, 0, nullptr, CString(40, u' '));
        ASSERT_TRUE(picture->CloseDC(std::move(dc)));
        // At 100 pixels each one covers 40 units while the line is about 13 thick, a third of a
        // pixel. It has to leave a trace even where it misses the centre of a row.
        for (const int pixels : {100, 200, 266}) {
            const auto page  = PlayMetaFileToBitmap(picture.get(), {pixels, pixels});
            int        lines = 0;
            // Counts each change from white to not white going down, so a line of two rows counts
            // once and two lines that run together count as one.
            for (int y = 1; y < pixels; ++y)
                lines +=
                    GetColour(*page, pixels / 4, y) != white && GetColour(*page, pixels / 4, y - 1) == white;
            EXPECT_EQ(lines, 10) << picture->IsEnhanced() << ' ' << pixels;
        }
    }
}

TEST(Pictures, AnotherProgramShowsOurPlaceableFile) {
    const test::TempFolder folder;
    CMetafile              picture;
    DrawInto(picture);
    ASSERT_TRUE(picture.ToDisk(folder.Name("in.wmf"), CMetafile::WithPlaceableHeader));
    METAHEADER header;
    bool       placeable = false;
    ASSERT_TRUE(picture.GetHeader(&header) && CMetafile::IsMetafile(folder.Name("in.wmf"), &placeable) &&
                placeable);
    // The placeable header takes 22 bytes, and mtSize counts words of two bytes.
    EXPECT_EQ(test::ReadFile(folder.Path("in.wmf")).size(), 22 + 2 * header.mtSize);
    EXPECT_LT(
        test::GetStrayInk(PlayMetaFileToBitmap(&picture, box.Size())->GetHBITMAP(),
                          test::ReadWithOtherTools(folder, "wmf2gd -t png -o out.png in.wmf", box.Size())),
        0.05);
}

TEST(Pictures, AFileWithoutAPlaceableHeaderKeepsItsProportions) {
    const test::TempFolder folder;
    // Records hold the height before the width, so this window is 3000 wide and 1000 high.
    const HMETAFILE        file = test::Assemble({{TovixDC::wmf::SetWindowExt, 1000, 3000}});
    test::WriteFile(folder.Path("plain.wmf"), TovixDC::Bits(file));
    CMetafile fromDisk, fromMemory, fromHandle;
    ASSERT_TRUE(fromDisk.FromDisk(folder.Name("plain.wmf")) && fromMemory.FromMemory(TovixDC::Bits(file)) &&
                fromHandle.FromHandle(file));
    for (const CMetafile* picture : {&fromDisk, &fromMemory, &fromHandle}) {
        // Without a stated size the longer side becomes one inch, 2540 units, and the other
        // follows: 2540 / 3 is 847 when rounded.
        EXPECT_EQ(picture->GetBBox(), CRect(0, 0, 2540, 847));
        EXPECT_FALSE(picture->IsBBoxValid()); // nobody knows its size
        // The guessed size must come through the properties as a guess; if it came back as valid,
        // later readers would take it for the real one.
        const auto session = TCClassPropertySession::Create();
        picture->GetProperties(session->GetFork("a", true));
        CMetafile opened;
        opened.SetProperties(session->GetFork("a", false));
        EXPECT_EQ(opened.GetBBox(72), picture->GetBBox(72));
        EXPECT_FALSE(opened.IsBBoxValid());
    }
}

TEST(Pictures, BoxesOfPlaceableHeadersAndClipboardPictures) {
    const HMETAFILE file = test::Assemble({{TovixDC::wmf::Rectangle, 5, 5, 0, 0}});
    CMetafile       picture;
    // A box without extent, which is replaced by one inch from the same corner: with 100 units to
    // the inch, (7, 9) to (107, 109).
    const CRect     flat(7, 9, 7, 9);
    auto            bytes = TovixDC::Bits(file, true, &flat, 100);
    // Changes one bit in the last word of the 22 byte header. A wrong checksum alone must not keep
    // the picture from being read.
    bytes[20] ^= 1; // the checksum
    ASSERT_TRUE(picture.FromMemory(bytes));
    EXPECT_EQ(picture.GetBBox(), CRect(7, 9, 107, 109));
    // Its top lies below its bottom, as where y grows upwards, and comes back in order.
    const CRect upwards(0, 300, 400, 0);
    ASSERT_TRUE(picture.FromMemory(TovixDC::Bits(file, true, &upwards, 100)));
    EXPECT_EQ(picture.GetBBox(), CRect(0, 0, 400, 300));
    // Byte 14 starts the number of units to the inch. The 100 fits into this low byte, so clearing
    // it makes the whole number 0 and the box cannot be measured.
    bytes[14] = 0; // no units
    ASSERT_TRUE(picture.FromMemory(bytes));
    EXPECT_FALSE(picture.IsBBoxValid());

    // 2540 by 1270 units are one inch by a half, so 96 by 48 at 96 to the inch, counted from (0,
    // 0) and not from the corner.
    picture.SetValidBBox({10, 10, 2550, 1280}, 2540);
    EXPECT_EQ(picture.GetBBox(96), CRect(0, 0, 96, 48));

    // Each row has the mapping mode with its two extents, then the expected size, units and
    // validity. Negative extents give only proportions: 4 to 3 within an inch is 2540 by 1905. In
    // a mode with fixed units a missing width becomes an inch, and the box still counts as valid.
    const std::tuple<METAFILEPICT, CSize, int, bool> cases[] = {
        {{MM_ANISOTROPIC, -4, -3}, {2540, 1905}, 2540, false},
        {{MM_ANISOTROPIC, 400, 0}, {2540, 2540}, 2540, false},
        {{MM_ANISOTROPIC, 400, 300}, {400, 300}, 2540, true},
        {{MM_TWIPS, 0, 300}, {1440, 300}, 1440, true}};
    for (auto [form, size, units, valid] : cases) {
        form.hMF            = file;
        const HGLOBAL block = GlobalAllocObject(form);
        // With true the picture copies, so the block is freed here and the same metafile handle
        // can serve every row.
        EXPECT_TRUE(picture.FromHGlobal(block, true));
        GlobalFree(block);
        EXPECT_EQ(std::tuple(picture.GetBBox(), picture.GetUpi(), picture.IsBBoxValid()),
                  std::tuple(CRect(CPoint(), size), units, valid));
    }
    // With all its bytes 8, the block has the right size but a handle that belongs to no metafile.
    const HGLOBAL forged = GlobalAllocCopy(std::vector<BYTE>(sizeof(METAFILEPICT), 8));
    EXPECT_FALSE(picture.FromHGlobal(forged, true));
    GlobalFree(forged);
}

TEST(DibPictures, BmpFilesGoBothWaysWithAnotherProgram) {
    const test::TempFolder folder;
    for (const char* kind :
         {"-type TrueColor bmp", "-type Palette -compress RLE bmp3", "-type TrueColor bmp2"}) {
        ASSERT_EQ(
            test::Run("cd " + folder.Path() + " && convert rose: -colors 50 " + kind + ":in.bmp").status, 0);
        CDiBitmap picture;
        ASSERT_TRUE(picture.FromDisk(folder.Name("in.bmp")) && picture.ToDisk(folder.Name("out.bmp")))
            << kind;
        // Whatever header or packing the file had, the picture holds the plain header of 40 bytes.
        EXPECT_EQ(picture.LockBitmapInfo()->bmiHeader.biSize, 40u);
        // The metric counts pixels that differ, so the output must be exactly 0.
        EXPECT_EQ(test::Run("cd " + folder.Path() + " && compare -metric AE in.bmp out.bmp null:").output,
                  "0")
            << kind;
    }

    // A gap before the rows
    const auto                       pictures = MakeAllKinds();
    Kernel::CPtr<Kernel::RefRawData> file;
    ASSERT_TRUE(static_cast<CDiBitmap&>(*pictures[2]).ToMemory(file));
    std::vector<BYTE> bytes(file->GetData(), file->GetData() + file->GetSize());
    // The headers take 14 and 40 bytes. The 130 added ones come between them and the rows, and
    // byte 10, the low end of the offset to the rows, goes from 54 to 184. A reader that took the
    // rows straight after the header would see the picture shifted.
    bytes.insert(bytes.begin() + 54, 130, 0);
    bytes[10] += 130;
    test::WriteFile(folder.Path("gap.bmp"), bytes);
    EXPECT_TRUE(ShowsTheRedCorner(CGDIMetafile::ImportDIBitmap(folder.Name("gap.bmp")).get()));
}

TEST(DibPictures, OlderReadersOfArchivesAndThumbnailsFindTheRowsOfOneWithAlpha) {
    const auto plainHeader = [](ByteWriter& out, DWORD size, DWORD compression) -> ByteWriter& {
        return out.U32(size).U32(2).U32(1).U16(1).U16(32).U32(compression).U32(8).Zeros(16);
    };
    ByteWriter given, expected; // half red, clear
    // A header of 108 bytes: the common 40, four masks and 52 zeros.
    plainHeader(given, 108, 3).U32(0xFF0000).U32(0xFF00).U32(0xFF).U32(0xFF000000).Zeros(52);
    given.U32(0x80FF0000).U32(0);
    // What older readers should find: a header of 40 bytes and rows already laid on white. Red at
    // alpha 0x80 becomes FF7F7F and the clear pixel white, while the alpha bytes stay in place.
    plainHeader(expected, 40, 0).U32(0x80FF7F7F).U32(0x00FFFFFF);

    auto picture = std::make_unique<CDiBitmap>();
    ASSERT_TRUE(picture->FromMemory(given.bytes, true));
    const std::vector<BYTE> archived = Stored(*picture);
    EXPECT_TRUE(Loaded(archived));
    // Storing must work on a copy, as the picture still has its own header with alpha afterwards.
    EXPECT_EQ(picture->LockBitmapInfo()->bmiHeader.biSize, 108u);
    const test::TempFolder folder;
    // Header and rows have to stand together somewhere in the bytes, in the archive as in the
    // thumbnail.
    for (const std::vector<BYTE>& bytes : {archived, SummaryStream(std::move(picture), folder.Name("a.doc"))})
        EXPECT_FALSE(std::ranges::search(bytes, expected.bytes).empty());
}

TEST(DibPictures, ComeOutOfRecords) {
    ByteWriter dib; // one column, the top row first: red, blue
    // A height of -2 puts the top row first. A row of one pixel of 24 bits is padded to four
    // bytes, so one U32 makes a whole row, blue in its lowest byte.
    dib.U32(40).U32(1).U32(-2).U16(1).U16(24).Zeros(24).U32(0xFF0000).U32(0x0000FF);
    ByteWriter older, enhanced;
    older.U32(0).U16(TovixDC::wmf::StretchDib).U32(SRCCOPY).U16(0).U16(2).U16(1).Zeros(12).Bytes(dib.bytes);
    // The offsets count from the start of the record: 80 bytes lie before the header, which is 40
    // long, so the 8 bytes of rows begin at 120.
    enhanced.U32(TovixDC::emf::StretchDibits)
        .Zeros(36)
        .U32(1)
        .U32(2)
        .U32(80)
        .U32(40)
        .U32(120)
        .U32(8)
        .Zeros(16)
        .Bytes(dib.bytes);

    CDiBitmap first, second;
    ASSERT_TRUE(first.FromMf(older.bytes) && second.FromEmf(enhanced.bytes));
    // The old record comes out with its rows turned to bottom first, the enhanced one as it was.
    // Both must show red above blue.
    EXPECT_EQ(first.LockBitmapInfo()->bmiHeader.biHeight, 2);
    EXPECT_EQ(second.LockBitmapInfo()->bmiHeader.biHeight, -2);
    for (const CDiBitmap* picture : {&first, &second}) {
        const auto bitmap = PlayMetaFileToBitmap(picture, {1, 2});
        EXPECT_EQ(std::pair(GetColour(*bitmap, 0, 0), GetColour(*bitmap, 0, 1)), std::pair(red, blue));
    }
    EXPECT_FALSE(second.FromEmf(older.bytes));
}

TEST(DibPictures, AreDrawnTurned) {
    // The using declaration makes the method callable from the test.
    struct Turning : CDiBitmap {
        using CDiBitmap::DrawTransformedBanded;
    } picture;
    DrawInto(picture);
    const T2DLtGeneral clockwise = T2DLtRotate(-9000) + T2DLtTranslate(500, 700);
    CLtBitmap          page(CSize(30, 30), 24);
    page.Clear(blue);
    picture.DrawTransformedBanded(page.GetBitmapDC(), {2, 2, 3, 3}, clockwise);
    // A quarter turn brings the upper left corner of the picture to the upper right. The lower
    // left, which is white, comes to the upper left, and beyond the 18 columns of the turned
    // picture the blue page shows.
    EXPECT_EQ(GetColour(page, 18, 4), red);
    EXPECT_EQ(GetColour(page, 4, 4), white);
    EXPECT_EQ(GetColour(page, 22, 4), blue);

    // Four bits to the pixel: the source holds 1, 2 and 3. Mirrored and moved by 4 they land in
    // columns 3, 2 and 1, and column 0 is not reached and keeps its F, which gives F3 21.
    const BYTE source[] = {0x12, 0x30};
    BYTE       target[] = {0xFF, 0xFF};
    CDiBitmap::TransformBits(source, {0, 0, 3, 1}, 2, target, {0, 0, 4, 1}, 2, 4,
                             T2DLtScale(-1, 1) + T2DLtTranslate(4, 0));
    EXPECT_THAT(target, testing::ElementsAre(0xF3, 0x21));
}

TEST(TransparentPictures, DrawOnlyWhatAlphaOrTheKeyLeaves) {
    CLtBitmap withAlpha(CSize(2, 1), 32), keyed(CSize(2, 1), 24), plain(CSize(2, 1), 24);
    // Two red pixels with alphas of 128 and 127. The foreground has no alpha of its own, so each
    // pixel is either drawn or left out, and the border lies between these two.
    std::ranges::copy(std::array<BYTE, 8>{0, 0, 255, 128, 0, 0, 255, 127}, withAlpha.GetBits());
    withAlpha.SetTransparent(true);
    std::ranges::copy(std::array<BYTE, 6>{0, 0, 255, 0, 255, 0}, keyed.GetBits());
    keyed.SetTransparentColour(RGB(0, 255, 0));
    plain.Clear(red);

    for (const CLtBitmap* source : {&withAlpha, &keyed, &plain}) {
        CTransparentBitmap picture;
        // Only a source with alpha or a key counts. The plain one gets false and then draws
        // nothing, even though it is red.
        EXPECT_EQ(picture.SetFromLtBitmap(*source), source != &plain);
        EXPECT_EQ(picture.GetForegroundBitmap()->LockBitmapInfo()->bmiHeader.biBitCount, 24);
        const auto drawn = PlayMetaFileToBitmap(&picture, {2, 1});
        EXPECT_EQ(GetColour(*drawn, 0, 0), source == &plain ? white : red);
        EXPECT_EQ(GetColour(*drawn, 1, 0), white);
    }
    CTransparentBitmap fromBlock;
    // The block from CreateAsDib goes over to the picture, and its alpha must lead to the same
    // choice of pixels.
    ASSERT_TRUE(fromBlock.FromHGlobal(withAlpha.CreateAsDib(), false));
    EXPECT_EQ(GetColour(*PlayMetaFileToBitmap(&fromBlock, {2, 1}), 1, 0), white);
}

TEST(Summary, OtherProgramsReadItAndItsThumbnailImports) {
    const test::TempFolder folder;
    auto                   pictures = MakeAllKinds();
    for (const int kind : {0, 2}) {
        // Only the file matters here, not the returned bytes. The picture is moved out of the
        // list, which is why each kind is used once.
        SummaryStream(std::move(pictures[kind]), folder.Name("a.doc"));
        EXPECT_TRUE(ShowsTheRedCorner(CGDIMetafile::ImportFile(folder.Name("a.doc")).get()));
        EXPECT_EQ(test::Run("/usr/bin/python3 -c \"import olefile; m = olefile.OleFileIO('" +
                            folder.Path("a.doc") +
                            "').get_metadata(); print(m.title.decode() == 'Gr\\xfc\\xdfe', m.create_time)\"")
                      .output,
                  "True 2009-11-03 14:05:09\n");
        const std::string properties =
            test::Run("gsf props " + folder.Path("a.doc") + " dc:title gsf:thumbnail").output;
        EXPECT_THAT(properties,
                    testing::AllOf(testing::HasSubstr("\"Gr"), testing::HasSubstr("GsfClipData")));
    }
}

TEST(Summary, ReadsTheFormsOfOtherWriters) {
    CMetafile picture;
    DrawInto(picture);
    ByteWriter values; // a code page of UTF-16, a title in it, and a thumbnail with its extents in front
    // The title takes 6 bytes, two letters and the end, and is padded to 8. In front of the
    // metafile the thumbnail has 16 bytes, which its size includes.
    values.U32(2).U32(1200).U32(30).U32(6).U16('H').U16(0x3A9).U32(0);
    values.U32(71)
        .U32(16 + picture.GetDataSize())
        .U32(-1)
        .U32(3)
        .U16(8)
        .U16(99)
        .U16(99)
        .U16(0)
        .Bytes(picture.GetHandle()->bytes);

    const test::TempFolder folder;
    ByteWriter             set{SummaryStream(nullptr, folder.Name("a.doc"))};
    // Keeps the first 48 bytes of a real stream, up to where its section begins, and puts a
    // section made by hand behind them.
    set.bytes.resize(48);
    // The list names the thumbnail first and the code page after it, though the values lie the
    // other way round, at 32, 40 and 56. The reader must go by the offsets and find the code page
    // before it can read the title.
    set.U32(32 + values.bytes.size())
        .U32(3)
        .U32(17)
        .U32(56)
        .U32(1)
        .U32(32)
        .U32(2)
        .U32(40)
        .Bytes(values.bytes);
    TCFFStorage         storage;
    CSummaryInformation summary;
    ASSERT_TRUE(storage.Open(folder.Name("b.doc"), TCFFStorage::modeCreate) &&
                storage.WriteStream("\005SummaryInformation", set.bytes) && summary.ReadFromStorage(storage));
    EXPECT_EQ(summary.title, u"HΩ");
    EXPECT_TRUE(ShowsTheRedCorner(summary.GetThumbNail()));
}

TEST(Summary, PropertiesKeepTimesAsTexts) {
    const auto session = TCClassPropertySession::Create();
    // Days come before months, without leading zeros. Saved lacks its time and the 31st of
    // February does not exist, so neither can be read.
    ASSERT_TRUE(session->ReadProperties(
        "a", R"(<a Title="T" Created="3/11/2009 14:5:9" Saved="3/11/2009" Printed="31/2/2009 1:1:1"/>)"));
    CSummaryInformation summary;
    // Filled beforehand to show that reading replaces old values: a time that cannot be read
    // becomes 0, and a missing number of pages becomes 1.
    summary.saved = summary.pages = 5;
    summary.SetProperties(session->GetFork("a", false));
    EXPECT_EQ(std::tuple(summary.created, summary.saved, summary.printed, summary.pages),
              std::tuple(1257257109, 0, 0, 1));
    summary.GetProperties(session->GetFork("b", true));
    // Times of 0 and the usual number of pages are left out of the text.
    EXPECT_EQ(session->WriteProperties("b"), "<b Title=\"T\" Created=\"3/11/2009 14:5:9\" />\n");
}

TEST(Pictures, HostileArchivesFilesAndSummariesAreRefusedOrDrawn) {
    const test::Mistakes   quiet;
    const test::TempFolder folder;
    for (auto& picture : MakeAllKinds()) {
        test::ForEachDamaged(Stored(*picture), 300, [](const std::vector<BYTE>& bytes) {
            // An archive that ends early or holds nonsense may throw this one exception, which
            // counts as a refusal. Any other would fail the test.
            try {
                PlayMetaFileToBitmap(Loaded(bytes).get(), {16, 16});
            } catch (const CArchiveException&) {
            }
        });
        ASSERT_TRUE(picture->ToDisk(folder.Name("file"), 1));
        test::ForEachDamaged(test::ReadFile(folder.Path("file")), 300, [&](const std::vector<BYTE>& bytes) {
            CMemFile           file(bytes.data(), bytes.size());
            CDiBitmap          dib;
            CTransparentBitmap transparent;
            // The bytes go into a clone, since the picture itself is needed whole for the summary
            // at the end.
            const auto         copy = picture->Clone();
            copy->FromMemory(bytes);
            // Tries the same bytes as a file, as an old record and as an enhanced one, and stops
            // at the first that is taken.
            if (dib.FromFile(file) || dib.FromMf(bytes) || dib.FromEmf(bytes))
                transparent.FromDIB(dib);
            for (const CGDIMetafile* each :
                 std::initializer_list<const CGDIMetafile*>{copy.get(), &dib, &transparent})
                PlayMetaFileToBitmap(each, {16, 16});
        });
        // The picture is moved into the summary, so this has to remain the last step for each
        // kind.
        test::ForEachDamaged(SummaryStream(std::move(picture), folder.Name("a.doc")), 300,
                             [&](const std::vector<BYTE>& bytes) {
            TCFFStorage         storage;
            CSummaryInformation summary;
            // Without a Commit the storage stays in memory and serves only to hand the stream to
            // the reader.
            storage.Open(folder.Name("never written"), TCFFStorage::modeCreate);
            storage.WriteStream("\005SummaryInformation", bytes);
            summary.ReadFromStorage(storage);
        });
    }
}
