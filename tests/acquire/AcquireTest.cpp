/*
 * Tests scanning, Photo CD and the import of plotter designs from end to end, on files made afresh
 * in a Workshop folder. Scanning runs a shell script named scanimage that writes its arguments to
 * the file "called", which the tests read back to see what was asked of it. The Photo CD tests let
 * convert make the disc's picture and compare results with that tool's own. The design tests write
 * a file record by record and list the calls it causes. Host() is shared by all tests, so the
 * scanning fixture resets it after each one.
 */
#include "TovixGDI/Acquire.h"

#include "TovixGDI/Host.h"
#include "platform/base/ByteWriter.h"
#include "platform/codecs/Codec.h"
#include "platform/common/Progress.h"
#include "src/winmetafile/DiBitmap.h"
#include "tests/support/Damage.h"
#include "tests/support/Pixels.h"
#include "tests/support/Scanning.h"
#include "tests/support/Workshop.h"

#include <gmock/gmock.h>

#include <numbers>

namespace test {
namespace {

using namespace TovixGDI;
using testing::ElementsAre;

// ---- Scanning, with a script in place of scanimage. It has three pages, and notes how it was called.

struct Scans : testing::Test {
    // The first pattern that fits wins: the device "none" has to come before "*-A", so that even
    // asking for its options fails. The last branch does the scanning. It notes each argument with
    // a bar behind it, waits 30 seconds if a file "slow" exists, and writes three pages whatever
    // count was asked for, before it ends with the given status. A doubled percent sign is one
    // that FormatA must leave to the script.
    void Install(const std::string& resolutions, const std::string& source = "ADF", int status = 0) {
        const std::string script =
            FormatA(R"(#!/bin/sh
case "$*" in
--version) ;;
-f*) echo 'one|Acme|Flat'; echo '--two; $x|Acme|Feed|er' ;;
--device-name=none*) exit 1 ;;
*-A) echo '    --resolution %s'; echo '    --source Flatbed|ADF [%s]';
      echo '    --mode Lineart|Color Halftone|Gray|Color [Gray]' ;;
*) printf '%%s|' "$@" > %scalled; test ! -e %sslow || sleep 30; for i in 1 2 3; do cp %spage.tif p$i.tif; done
   echo 'scanimage: the lid is open' >&2; echo 'Batch terminated' >&2; exit %d ;;
esac
)",
                    resolutions, source, shop.Name(""), shop.Name(""), shop.Name(""), status);
        shop.Put("scanimage", {reinterpret_cast<const BYTE*>(script.data()), script.size()});
        shop.Put(
            "page.tif",
            TovixIMG::Codec::Find(TovixIMG::ContainerFormat::Tiff)->Encode({Photograph(9, 5)})->GetBytes());
        shop.Run("chmod +x scanimage");
    }

    // The callbacks that tests put into Host() refer to their local variables, so they must not
    // outlive the test.
    ~Scans() override { Host() = {}; }

    Workshop shop;
    // Declared after shop because its initialiser needs the folder's name. The folder comes first
    // in PATH, so the script is found before a real scanimage.
    Variable path{"PATH", ToUtf8(shop.Name("")) + ':' + std::getenv("PATH")};
};

TEST_F(Scans, ResolutionsComeAsListsAndRanges) {
    // The resolution sent is the listed one closest to 190: of 75, 150 and 300 that is 150, at a
    // distance of 40. Ranges become whole numbers, so a step of 0.1 still gives 50, 51 and 52,
    // while a negative step leaves just the start. An inactive option gives no values and no
    // argument.
    const struct {
        const char*      line;
        std::vector<int> values;
        const char*      asked; // for 190
    } cases[] = {{"auto|75|150|300dpi [75]", {75, 150, 300}, "--resolution=150|"},
                 {"100..350dpi (in steps of 100) [100]", {100, 200, 300}, "--resolution=200|"},
                 {"50..52dpi [50]", {50, 51, 52}, "--resolution=52|"},
                 {"50..52dpi (in steps of 0.1) [50]", {50, 51, 52}, "--resolution=52|"},
                 {"60..600dpi (in steps of -5) [60]", {60}, "--resolution=60|"},
                 {"60..600dpi [inactive]", {}, ""}};
    for (const auto& [line, values, asked] : cases) {
        Install(line);
        ScanningHost host;
        EXPECT_EQ(host.GetSupportedDPIValues(), values) << line;
        EXPECT_EQ(host.Scan(-1, 190), 3u);
        EXPECT_EQ(shop.Run("cat called"),
                  FormatA("--device-name=one|--format=tiff|--batch=p%%d.tif|--mode=Color|%s", asked));
    }
    // A range this wide is cut to 65536 values instead of filling memory with two thousand
    // million.
    Install("1..2000000000dpi [5]");
    EXPECT_EQ(ScanningHost().GetSupportedDPIValues().size(), 65536u);
}

TEST_F(Scans, TheUserChoosesAndTheHostSkipsOrStops) {
    Install("75|150dpi [75]", "Flatbed");
    ScanningHost host;
    EXPECT_FALSE(host.ProcessMessage({&host}));
    bool agrees   = true;
    // One callback answers both dialogs and tells them apart by number. As an index, agrees
    // selects the second scanner when true and the first when false.
    Host().dialog = [&](std::any& model, int dialog) {
        if (dialog == ScannerChoice::IDD)
            std::any_cast<ScannerChoice*>(model)->selected = agrees;
        else
            std::any_cast<ScanSettings*>(model)->resolution = 150;
        return agrees;
    };
    EXPECT_TRUE(host.SelectSource());
    // One decision for each of the three pages: the first is skipped, the second kept and the
    // third ends the scan, which leaves one page.
    host.decisions = {CTwain::SkipImage, CTwain::Transfer, CTwain::StopAll};
    ASSERT_EQ(host.Scan(0, -1, true), 1u);
    EXPECT_EQ(Difference({host.pages[0]}, {Photograph(9, 5)}), 0);
    // The second scanner's name holds a space, a semicolon and a dollar sign, yet arrives as one
    // unchanged argument. A page count of 0 is sent as a batch of 1.
    EXPECT_EQ(shop.Run("cat called"),
              "--device-name=--two; $x|--format=tiff|--batch=p%d.tif|--mode=Color|--resolution=150|"
              "--batch-count=1|");
    EXPECT_FALSE(host.SourceEnabled() || host.DSOpen());

    // A refused dialog still lets SelectSource succeed, but its choice of the first scanner is
    // ignored. The family shows that only the first two bars of a device line separate its parts.
    agrees = false;
    TW_IDENTITY current;
    EXPECT_TRUE(host.SelectSource() && host.GetCurrentDatasource(current));
    EXPECT_EQ(current.ProductFamily, "Feed|er");
    // Refusing the settings dialog ends the scan before any page comes.
    EXPECT_EQ(host.Scan(1, -1, true), 0u);
    EXPECT_FALSE(host.SourceEnabled());
}

TEST_F(Scans, SeveralPagesComeFromTheFeederAndTheUserMayChooseOtherwise) {
    Install("75dpi [75]", "Flatbed");
    ScanningHost      host;
    const std::string start = "--device-name=one|--format=tiff|--batch=p%d.tif|";
    // The scanner's own source is the flatbed here, so asking for three pages has to switch it to
    // the feeder by an argument.
    EXPECT_EQ(host.Scan(3), 3u);
    EXPECT_EQ(shop.Run("cat called"), start + "--source=ADF|--mode=Color|--batch-count=3|");

    Host().dialog = [](std::any& model, int) {
        auto& settings = *std::any_cast<ScanSettings*>(model);
        EXPECT_THAT(settings.mode.names, ElementsAre("Lineart", "Color Halftone", "Gray", "Color"));
        EXPECT_EQ(settings.mode.selected, 3u);
        EXPECT_EQ(settings.feed.names.at(settings.feed.selected), "ADF");
        settings.mode.selected = 0;
        // Entry 0 is the flatbed, which the scanner already uses, so the call expected below has
        // no --source.
        settings.feed.selected = 0;
        return true;
    };
    // The script writes three pages although two were asked for, and all three are handed over.
    EXPECT_EQ(host.Scan(2, -1, true), 3u);
    EXPECT_EQ(shop.Run("cat called"), start + "--mode=Lineart|--batch-count=2|");
}

TEST_F(Scans, TheHostStaysAwakeAndMayEndThem) {
    Install("75dpi [75]");
    for (const bool releases : {false, true}) {
        SCOPED_TRACE(releases);
        // With this file there the script sleeps, which gives the host time to pump messages in
        // the middle of a scan.
        shop.Run("touch slow");
        // The using declaration makes CancelTransfer callable from the test.
        struct : ScanningHost {
            using CTwain::CancelTransfer;
        } host;
        int pumped  = 0;
        Host().pump = [&] {
            // While a scan runs, calls that come in through the pump are turned down rather than
            // starting a second one.
            EXPECT_FALSE(host.Acquire(false, 1) || host.ProcessMessage({&host}));
            EXPECT_TRUE(host.GetSupportedDPIValues().empty());
            if (++pumped == 3)
                releases ? host.ReleaseTwain() : host.CancelTransfer();
            return true;
        };
        EXPECT_EQ(host.Scan(1), 0u);
        EXPECT_GE(pumped, 3);
        EXPECT_FALSE(host.SourceEnabled() || host.DSOpen());

        Host().pump = nullptr;
        shop.Run("rm slow");
        // After a cancelled transfer the same host can scan again; after ReleaseTwain it cannot.
        // The file "slow" is gone by now, so this scan does not wait.
        EXPECT_EQ(host.Scan(1), releases ? 0u : 3u);
    }
    ScanningHost host;
    // Here the host is released while Scan waits for its own dialog. Although the user agrees,
    // Scan has to notice this afterwards and give no pages.
    Host().dialog = [&](std::any&, int) {
        host.ReleaseTwain();
        return true;
    };
    EXPECT_EQ(host.Scan(1, -1, true), 0u);
}

TEST_F(Scans, FailuresReachTheHost) {
    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    // Status 6 is reported as an error, but the three pages written before it still count. Of the
    // script's two lines of complaint, the closing "Batch terminated" does not reach the log.
    Install("75dpi [75]", "ADF", 6);
    ScanningHost jammed;
    EXPECT_EQ(jammed.Scan(5), 3u);
    EXPECT_EQ(log, "scanimage: the lid is open");
    EXPECT_EQ(jammed.GetStatus().ConditionCode, TWCC_OPERATIONERROR);
    EXPECT_EQ(jammed.GetDatasources().size(), 2u);

    Install("75dpi [75]", "ADF", 7); // fewer sheets than were allowed
    ScanningHost emptied;
    EXPECT_EQ(emptied.Scan(5), 3u);
    EXPECT_EQ(emptied.GetStatus().ConditionCode, TWCC_SUCCESS);

    // The script ends with 1 for this name, so opening the source fails.
    TW_IDENTITY gone{.ProductName = "none"};
    EXPECT_FALSE(jammed.OpenSource(&gone));
    EXPECT_EQ(std::pair(jammed.GetRC(), jammed.GetStatus().ConditionCode),
              (std::pair<WORD, WORD>(TWRC_FAILURE, TWCC_NODS)));

    // Hides every tool until the end of the test. The driver still counts as valid, but its source
    // manager does not open.
    const Variable empty("PATH", "/nowhere");
    ScanningHost   without;
    EXPECT_TRUE(without.IsValidDriver() && !without.DSMOpen());
    EXPECT_FALSE(without.Acquire(false, 1));
}

// ---- Photo CD

struct Discs : testing::Test {
    // The folder's name has a space on purpose, as the mount table has to escape it.
    Discs() {
        shop.Put("source.png",
                 TovixIMG::Codec::Find(TovixIMG::ContainerFormat::Png)->Encode({source})->GetBytes());
        shop.Run("mkdir -p 'my disc/photo_cd/images'; convert source.png 'my disc/photo_cd/images/img1.pcd'");
    }

    Workshop                shop;
    const TovixPixels::View source = Photograph(768, 512);
};

TEST_F(Discs, AnOverviewLeadsToAnUprightPicture) {
    // Takes the place of the user: an empty choice means that the dialog was left without a
    // picture.
    struct Kodak : CFileFilterKodak {
        bool ChooseOverviewImage(CPhotoCDLib&, const CString&, CString& name) override {
            return !(name = choice).empty();
        }
        CString choice;
    } filter;
    // The overview is an empty file, as finding the drive does not read it. After C++ and printf
    // have each taken their backslashes, the mount line holds \040, which is how such a table
    // writes a space. The table "none" has just a hard disk, so no drive is found there.
    shop.Run("touch 'my disc/photo_cd/overview.pcd'; echo '/dev/a / ext4 rw 0 0' > none; cp none mounts;"
             "printf '/dev/sr0 %s/my\\\\040disc iso9660 ro 0 0\\n' \"$PWD\" >> mounts");
    CString overview;
    EXPECT_FALSE(CPhotoCDLib::GetCDdrive(&overview, ToUtf8(shop.Name("none")).c_str()));
    ASSERT_TRUE(CPhotoCDLib::GetCDdrive(&overview, ToUtf8(shop.Name("mounts")).c_str()));

    CFileFilter::Imported picture;
    TCProgress            progress;
    EXPECT_EQ(filter.FileImport(overview, picture, nullptr, nullptr), FileFilterResult::Abandoned);
    EXPECT_EQ(filter.FileImport(shop.Name("source.png"), picture, nullptr, nullptr),
              FileFilterResult::Failed);
    // The file on disk is images/img1.pcd, so the folders in this name must be dropped and its
    // case ignored.
    filter.choice = u"..\\..\\IMG1.PCD";
    ASSERT_EQ(filter.FileImport(overview, picture, &progress, nullptr), FileFilterResult::Done);
    const TovixPixels::View read = *static_cast<CDiBitmap&>(*picture).GetPixels();
    ASSERT_EQ(read.width, 768);
    // 3 * 255 * 255 is 195075, so a value above 20 means an error below 1950.75. The picture has
    // been through a lossy format and cannot match exactly.
    EXPECT_GT(10 * std::log10(3 * 255 * 255 / MeanSquaredError(read, source)), 20);

    // With no tools to be found, the import that worked above ends as undecodable.
    const Variable empty("PATH", "/nowhere");
    EXPECT_EQ(filter.FileImport(overview, picture, nullptr, nullptr), TovixPCD::Undecodable);
}

TEST_F(Discs, ARectangleOfOddWidthIsExportedInBands) {
    const CPhotoCDLib library;
    const std::string out = ToUtf8(shop.Name("out.bmp"));
    PCDphotoHdl       photo;
    ASSERT_EQ(library.PCDopen(ToUtf8(shop.Name("my disc/photo_cd/images/img1.pcd")).c_str(), &photo), 0);
    std::vector<int> told;
    library.PCDsetProgress(
        photo,
        [](int16_t done, int16_t, void* list) {
        return static_cast<std::vector<int>*>(list)->emplace_back(done);
        },
        &told);
    // A row of 101 pixels takes 303 bytes, padded to 304, so this allows bands of 40 rows. The 100
    // rows then come as 40, 40 and 20, which gives the progress 40, 80 and 100 before the closing
    // 110.
    library.PCDsetAllowance(40 * 304);

    // The order is top, left, bottom, right: the first is 302 - 201 = 101 wide and 150 - 50 = 100
    // high. The second asks for 513 rows of a picture that has 512.
    const PCDrect part{50, 201, 150, 302}, outside{0, 0, 513, 5};
    for (const auto& [transform, operation] : {std::pair(0, ""), {5, "-transpose -flip"}}) {
        library.PCDsetTransform(photo, transform);
        told.clear();
        ASSERT_EQ(library.PCDIexport(photo, &part, "BMP", out.c_str()), 0);
        EXPECT_THAT(told, ElementsAre(40, 80, 100, 110));
        // The same part is cut out by convert and must agree in every pixel. The output is removed
        // only after a match, which also clears the way for the check at the end that failed
        // exports leave no file.
        shop.Run(FormatA("convert 'my disc/photo_cd/images/img1.pcd[3]' ppm:- | convert - %s +repage -crop "
                         "101x100+201+50 +repage theirs.png;"
                         "compare -metric AE theirs.png out.bmp null: && rm out.bmp",
                         operation));
    }
    library.PCDsetTransform(photo, 0);
    EXPECT_EQ(library.PCDIexport(photo, &outside, "BMP", out.c_str()), TovixPCD::BadArgument);
    // Writing to /dev/full fails as on a full disk, so the file can be opened but not written.
    EXPECT_EQ(library.PCDIexport(photo, nullptr, "BMP", "/dev/full"), CPhotoCDLib::WriteFailed);
    EXPECT_EQ(library.PCDIexport(photo, nullptr, "BMP", "/no/folder"), CPhotoCDLib::NotCreated);
    // A row of 768 pixels needs 2304 bytes, so 100 do not hold even one.
    library.PCDsetAllowance(100);
    EXPECT_EQ(library.PCDIexport(photo, nullptr, "BMP", out.c_str()), CPhotoCDLib::NoMemory);
    shop.Run("test ! -e out.bmp");
    library.PCDclose(photo);
}

// Reads the block before giving it back to the library; the caller then has no handle left to
// free.
TovixPixels::View TakeDib(const CPhotoCDLib& library, HGLOBAL dib) {
    const auto store =
        TovixPixels::PixelStore::FromDib({static_cast<BYTE*>(GlobalLock(dib)), GlobalSize(dib)});
    library.PCDfreeBitmap(dib);
    return *store;
}

TEST_F(Discs, AHostShowsTheOverviewAndTakesPicturesInAnyFormat) {
    // Two pictures, of which the second stands on its side; the third is missing.
    const std::string path   = ToUtf8(shop.Name("my disc/photo_cd/images/img1.pcd"));
    const auto        packed = ReadFile(path);
    ByteWriter        file;
    file.Bytes({reinterpret_cast<const BYTE*>("PCD_OPA"), 7}).Zeros(4).U8(3).U8(0).U8(1).PadTo(5 * 2048);
    // The first picture is copied from the real file, 18 * 2048 = 36864 bytes, which is 192 * 128
    // one and a half times. The second is all zeros, so just its size, depth and name are checked.
    file.Bytes(std::span(packed).subspan(4 * 2048, 18 * 2048)).Zeros(18 * 2048);
    shop.Put("overview.pcd", file.bytes);

    const CPhotoCDLib library;
    PCDoverviewHdl    overview;
    PCDphotoHdl       photo;
    HGLOBAL           dib;
    int               number;
    CString           name;
    EXPECT_EQ(library.PCDOopen(path.c_str(), &overview), TovixPCD::NoPhoto);
    ASSERT_EQ(library.PCDOopen(ToUtf8(shop.Name("overview.pcd")).c_str(), &overview), 0);
    EXPECT_TRUE(library.PCDOgetCount(overview, &number) == 0 && number == 2);
    ASSERT_EQ(library.PCDOloadImage(overview, nullptr, &dib), 0);
    const TovixPixels::View small = TakeDib(library, dib);

    EXPECT_EQ(library.PCDOsetSelect(overview, 3), TovixPCD::BadArgument);
    // These calls return 0 when they succeed, so the chain runs them in order and stops at the
    // first failure. Pictures count from 1, and the selection decides both the image and the name.
    ASSERT_FALSE(library.PCDOsetSelect(overview, 2) || library.PCDOsetFormat(overview, TovixPCD::grey) ||
                 library.PCDOgetFriend(overview, &name) || library.PCDOloadImage(overview, nullptr, &dib));
    const TovixPixels::View second = TakeDib(library, dib);
    EXPECT_EQ(CSize(second.width, second.height), CSize(128, 192));
    EXPECT_EQ(Describe(second.layout).bitsPerPixel, 8);
    EXPECT_EQ(name, u"IMG0002.PCD");
    library.PCDOclose(overview);

    std::vector<int> resolutions;
    // Asking for resolution 5 succeeds, and the value read back is the highest in the list.
    ASSERT_FALSE(library.PCDopen(path.c_str(), &photo) || library.PCDlistResolution(photo, &resolutions) ||
                 library.PCDsetResolution(photo, 5) || library.PCDgetResolution(photo, &number));
    EXPECT_THAT(resolutions, ElementsAre(1, 2, number));
    ASSERT_FALSE(library.PCDsetResolution(photo, 1) || library.PCDloadImage(photo, nullptr, &dib));
    // The overview was given this picture's own smallest image, so the two must be identical.
    EXPECT_EQ(Difference({TakeDib(library, dib)}, {small}), 0);

    std::vector<RGBQUAD> palette(40);
    ASSERT_FALSE(library.PCDcreatePalette(photo, palette) || library.PCDsetPalette(photo, palette) ||
                 library.PCDsetFormat(photo, TovixPCD::indexed) || library.PCDsetAllowance(5000) ||
                 library.PCDIexport(photo, nullptr, "BMP", ToUtf8(shop.Name("few.bmp")).c_str()));
    // Counts the distinct colours in the file: no more than the palette's 40, and enough to show
    // that the palette is really used.
    EXPECT_THAT(std::stoi(shop.Run("identify -format %k few.bmp")),
                testing::AllOf(testing::Gt(20), testing::Le(40)));
    EXPECT_LT(MeanSquaredError(shop.See("few.bmp", small), small), 300);
    library.PCDclose(photo);
}

// ---- Cutting plotters

// A page 100 high. Each word of a record's head holds its own offset.
struct Design : ByteWriter {
    // The head takes 128 + 78 + 16 + 40 = 262 bytes, after which the records start.
    Design() {
        Text("GRAPHTEC PRT&CUT\6").PadTo(128).Zeros(78);
        Numbers({200, 100}).Zeros(40);
    }

    Design& Text(std::string_view text) { return bytes.insert(bytes.end(), text.begin(), text.end()), *this; }

    // Writes each double as its eight bytes, the lower half first.
    Design& Numbers(std::initializer_list<double> numbers) {
        for (const double number : numbers)
            U32(std::bit_cast<int64_t>(number)).U32(std::bit_cast<int64_t>(number) >> 32);
        return *this;
    }

    // Fills the gaps up to each offset with zeros, so offsets must be given in rising order. The
    // head ends after 239 + 4 = 243 bytes, and the items follow. The four points are the corners
    // of a tilted box: x runs from 3 to 30 and y from 10 to 40, which on a page 100 high comes out
    // as 3 60 30 90.
    Design& Record(int kind, int items) {
        const size_t start = bytes.size();
        const auto at = [&](size_t offset) -> Design& { return Zeros(start + offset - bytes.size()), *this; };
        U16(0x400), at(8).U32(kind);
        for (const int offset : {32, 55, 63, 71, 79, 95, 103, 111, 119, 127, 131})
            at(offset).U32(offset);
        at(139).Numbers({5, 10}), at(159).Numbers({30, 12}), at(179).Numbers({28, 40}),
            at(199).Numbers({3, 38});
        at(219).Numbers({7}), at(239).U32(items);
        return *this;
    }

    // The head is the item's second word; some tags keep a length in it.
    Design& Item(int tag, std::initializer_list<int> integers, std::initializer_list<double> numbers = {},
                 int head = 0) {
        U16(tag).U16(head);
        for (const int integer : integers)
            U32(integer);
        return Numbers(numbers);
    }
};

// Makes one file with objects of each kind the tests expect, along with records that parsers trip
// over: one kind that leads to no call, texts without items and item counts that are too high.
// Heights count from the other end of the page, so the point 1,2 is reported as 1,98.
std::vector<BYTE> MakeDesign() {
    Design file;
    file.Record(0, 2).Item(0x0A, {}, {1, 2}).Item(0x0A, {}, {3, 4});
    file.Record(1, 1).Item(0x0B, {2}).Item(0x0C, {}, {1, 2, 3}).Item(0x0C, {}, {4, 5, 6});
    file.Record(2, 2).Item(0x16, {}, {}, 1).Text("x").Item(0x60, {});
    // Angles come out in hundredths of a degree. From 0 to a full turn stays 0 to 36000, a whole
    // circle; from a quarter turn below zero it becomes 27000, and the same end wraps to 0.
    for (const double start : {0.0, -std::numbers::pi / 2})
        file.Record(4, 3)
            .Item(0x0C, {}, {9, 10, 11})
            .Item(0x10, {}, {0, 0})
            .Item(0x10, {}, {start, 2 * std::numbers::pi});
    // The points expected are 20,79 and 22,77, made from 20, 21 and 22, 23: the pairs run across
    // the border between the last two items.
    file.Record(5, 6)
        .Item(0x26, {0, 0})
        .Item(0x16, {0}, {}, 3)
        .Item(0x0F, {2})
        .Item(0x0C, {}, {0, 0, 0})
        .Item(0x0C, {}, {0, 0, 0});
    file.Item(0x0C, {}, {0, 0, 0}).Item(0x0C, {}, {0, 0, 20}).Item(0x0C, {}, {21, 22, 23});
    // The length of the font's name sits in the upper byte. At 130 it would turn negative if that
    // byte were read as signed.
    file.Record(6, 3)
        .Item(0x21, {2})
        .Item(0x22, {})
        .Text("Hi")
        .Item(0x23, {}, {}, 130 << 8)
        .Text(std::string(130, 'f'));
    // The last of these claims 99 items but has eight, followed by 1500 zeros. The parser has to
    // give up on the count and still find the image after them.
    file.Record(6, 0).Record(7, 0).Record(9, 99);
    for (int i = 0; i < 7; ++i)
        file.Item(0x25, {}).U8(0);
    file.Item(0x16, {}).Zeros(1500);
    // Three pixels of 24 bits take 9 bytes, padded to 12, so two rows are exactly the 24
    // characters of the text.
    file.Record(8, 5).Item(0x26, {0, 0}).Item(0x32, {0, 3, 2}).U16(24).U32(1).U32(0);
    file.Text("pixels, in two rows of 3").Zeros(16);
    file.Record(10, 2).Item(0x51, {0, 4}).Text("meta");
    // Claims three items and has two, with other text behind them; the object still arrives and
    // the parse succeeds.
    file.Record(10, 3).Item(0x26, {0, 999}).Item(0x51, {0, 2}).Text("me");
    return file.Text("the end").bytes;
}

// Turns each call of the importer into a line of text, so that a test can compare kind, order and
// values in one list.
struct Plotter : CGSDImporter {
    using A = ObjectAttributes;
    using R = T2DDblRect;

    void Note(const char* kind, const Points* points) {
        told.emplace_back(kind);
        for (const T2DDblPoint& point : *points)
            told.back() += FormatA(" %g,%g", point.x, point.y);
    }

    void SetPageSize(double width, double height) override {
        told.push_back(FormatA("page %g %g", width, height));
    }
    void AddPolyLine(A, R, double, const Points* points) override { Note("line", points); }
    void AddSpline(A, R, double, const Points* points) override { Note("spline", points); }
    void AddRoundedRectangle(A, R, double) override { told.emplace_back("rounded"); }

    void AddArc(A, R, double, T2DDblPoint centre, double radius, const TCAngle* start,
                const TCAngle* end) override {
        told.push_back(FormatA("arc %g,%g %g %d %d", centre.x, centre.y, radius, start->Get(), end->Get()));
    }
    void AddText(A, R, double number, const CStringA* text, const CStringA* face) override {
        told.push_back(FormatA("text %g %s %d", number, text ? *text : "none", face ? face->size() : 0));
    }
    void AddRectangle(A given, R box, double number) override {
        // Kept from rectangles alone, so the words checked later belong to the one box in the
        // design.
        attributes = given;
        told.push_back(FormatA("box %g %g %g %g, %g", box.left, box.top, box.right, box.bottom, number));
    }
    void AddImage(A, R, double, int width, int height, int depth, const BYTE* pixels, int count) override {
        told.push_back(
            FormatA("image %d %d %d %s", width, height, depth, std::string(pixels, pixels + count)));
    }
    void AddMetafile(A, R, double, const BYTE* bytes, int count) override {
        told.emplace_back(bytes, bytes + count);
    }

    std::vector<std::string> told;
    ObjectAttributes         attributes;
};

TEST(Designs, EveryKindOfObjectReachesTheHost) {
    const Workshop shop;
    shop.Put("a.gsd", MakeDesign());
    Plotter plotter;
    EXPECT_TRUE(plotter.Start(shop.Name("a.gsd")));
    EXPECT_THAT(plotter.told, ElementsAre("page 200 100", "line 1,98 3,96", "line 1,98 4,95",
                                          "arc 9,90 11 0 36000", "arc 9,90 11 27000 0", "spline 20,79 22,77",
                                          "text 7 Hi 130", "text 7 none 0", "box 3 60 30 90, 28", "rounded",
                                          "image 3 2 24 pixels, in two rows of 3", "meta", "me"));
    // As each word in the file holds its own offset, this list shows which place every attribute
    // was read from.
    EXPECT_THAT(plotter.attributes.words, ElementsAre(127, 131, 119, 111, 103, 95, 79, 71, 63, 55, 32, 0));

    // The first record ends at 262 + 243 + 2 * 20 = 545 and the next one's head would end at 788.
    // Cutting at 700 therefore leaves one whole object, which is still reported before the parse
    // fails.
    shop.Run("head -c 700 a.gsd > cut.gsd");
    plotter.told.clear();
    EXPECT_FALSE(plotter.Start(shop.Name("cut.gsd")));
    EXPECT_THAT(plotter.told, ElementsAre("page 200 100", "line 1,98 3,96"));
    EXPECT_THROW(plotter.Start(shop.Name("none.gsd")), CFileException);
}

TEST(Designs, HostileFilesEndTheParse) {
    const Workshop shop;
    // The result does not matter here, as damage may leave a file readable; the parse just has to
    // come to an end without a crash or an exception.
    ForEachDamaged(MakeDesign(), 4000, [&](const std::vector<BYTE>& bytes) {
        shop.Put("a.gsd", bytes);
        Plotter().Start(shop.Name("a.gsd"));
    });
}

} // namespace
} // namespace test
