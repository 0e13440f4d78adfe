/*
 * Writes whole PDF documents through the writer's public calls and judges them from outside, with
 * qpdf, Poppler's programs and Ghostscript, by comparing bytes and pixels or by searching their
 * output. The fixture holds one document object and one path that a test may write many times:
 * parameters come first, then Begin opens the file and a page, drawing follows, and End closes the
 * file and has it checked. Tests that expect a failure call Close themselves, and then look at
 * what is left in the folder. Nonfatal messages go to one shared list, which is emptied for each
 * test.
 */
#include "platform/codecs/Libraries.h"
#include "platform/icm/OlderProfiles.h"
#include "platform/pdf/HostCalls.h"
#include "tests/support/Damage.h"
#include "tests/support/PdfReading.h"
#include "tests/support/Pictures.h"
#include "tests/support/Profiles.h"

#include <gmock/gmock.h>
#include <tbb/global_control.h>

#include <csignal>
#include <regex>
#include <sys/resource.h>

namespace {

using namespace test;
using namespace TovixPDF;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using TovixPixels::Layout;

// Lives outside the fixture because the message handler below captures nothing and so can't reach
// a member.
std::vector<std::string> warnings;

// The document is a member while the folder comes from a base class, so the document is destroyed
// first and its folder still exists at that moment.
struct Writer : testing::Test, PdfOnDisk {
    Document file{[](Document*, int type, const char* message) {
        if (type == NonfatalError)
            warnings.push_back(message);
    }};

    // GoogleTest builds a new fixture for each test but the list outlives them all; without this,
    // a test that counts warnings would see those of the tests before it.
    Writer() { warnings.clear(); }

    // Can be called again after a Close, even one that threw, and then writes to the same path.
    // Parameters that matter to opening have to be set before it. The page is 200 wide and 100
    // high, on which the coordinates in the tests rest.
    Content& Begin(std::string_view options = {}) {
        EXPECT_TRUE(file.Open(FromUtf8(path), options));
        file.BeginPage(200, 100);
        return file.GetPage();
    }

    // Most tests come here with their page still open, so Close has to end it. An encrypted file
    // can only be checked with the password that opens it.
    void End(const std::string& password = {}) {
        file.Close();
        ExpectSound(password);
    }

    // Far larger than the page, so the colour covers all of it, whatever part a test looks at.
    void Square(const Colour& colour) {
        file.GetPage().SetFill(colour);
        file.GetPage().Rectangle({0, 0}, {50'000, 50'000});
        file.GetPage().Paint(true, false);
    }

    // An image in PDF fills the unit square, so scaling by 200 and 100 stretches it over the whole
    // page. A picture that AddImage doesn't take ends the test at value().
    void Place(const TovixPixels::View& view, const ImageOptions& options = {}) {
        file.GetPage().Draw(file.AddImage({view}, options).value(), T2DLtScale(200, 100));
    }

    // Tells whether a failed document left something behind: 0 for an empty folder, 1 if only the
    // old file is there. A default directory_iterator is the end of any listing.
    size_t CountFiles() const {
        return std::distance(std::filesystem::directory_iterator(folder.Path()),
                             std::filesystem::directory_iterator());
    }
};

// colour(x, y) as bytes, the lowest first
template <class Function>
TovixPixels::View Paint(Layout layout, Function colour, CSize size = {67, 40}) {
    // Fits only layouts of whole bytes per pixel, at most eight, since a pixel is copied out of
    // one 64-bit word.
    const TovixPixels::View view = TovixIMG::NewPixels({layout, size.cx, size.cy});
    const size_t            step = RowBytes(layout, 1);
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x) {
            // The lowest bytes of the word come first in memory on a little-endian machine. RGB
            // keeps red lowest, so in Rgb24 red lands first, as it should, while in Bgr24 the
            // first argument becomes blue.
            const uint64_t word = colour(x, y);
            memcpy(view.Row(y) + x * step, &word, step);
        }
    return view;
}

// The generator starts from its default seed each time, so calls with the same size give equal
// pixels; the tests of sharing, threads and packing rely on it. At 67 by 40, red runs to 198 and
// green to 195 without wrapping, so all 2680 pixels differ and no palette of 256 can hold them.
TovixPixels::View Grain(CSize size = {67, 40}) {
    std::minstd_rand random;
    return Paint(
        Layout::Rgb24, [&](int x, int y) { return RGB(BYTE(3 * x), BYTE(5 * y), 100 + random() % 32); },
        size);
}

TEST_F(Writer, PicturesComeBackWithoutLossAtTheLeastDepth) {
    const auto chequers = [](int x, int y) { return (x / 3 + y / 5) % 2 * 0xFFFFFF; };
    // The depth follows from the number of colours: 67 * 3 = 201 need a palette of 8 bits, 11 need
    // 4, and the 3 greys 0, 50 and 100 need 2. The ramp of 106 greys would need 8 bits with a
    // palette too, so it goes in as plain grey. Black and white take one bit and no palette. The
    // compression asked for gives way where it doesn't suit: Fax for a coloured picture, Jpeg for
    // one with few colours.
    const struct {
        TovixPixels::View         view;
        ImageOptions::Compression compression;
        const char*               listed; // colours, channels, bits, encoding
    } cases[] = {
        {Grain(), ImageOptions::Zip, "rgb 3 8 image"},
        {Grain(), ImageOptions::Fax, "rgb 3 8 image"},
        {Paint(Layout::Bgr24, [](int x, int y) { return RGB(x, y % 3, 9); }), ImageOptions::Zip,
         "index 1 8 image"},
        {Paint(Layout::Bgr24, [](int x, int) { return RGB(x % 11 * 20, 0, 9); }), ImageOptions::Jpeg,
         "index 1 4 image"},
        {Paint(Layout::Rgb24, [](int x, int y) { return (x + y) * 0x020202; }), ImageOptions::Zip,
         "gray 1 8 image"},
        {Paint(Layout::Grey8, [](int x, int) { return x % 3 * 50; }), ImageOptions::Zip, "index 1 2 image"},
        {Paint(Layout::Rgb24, chequers), ImageOptions::Zip, "gray 1 1 image"},
        {Paint(Layout::Rgb24, chequers), ImageOptions::Fax, "gray 1 1 ccitt"}};
    for (const auto& [view, compression, listed] : cases) {
        Begin();
        Place(view, {compression});
        End();
        EXPECT_THAT(Ask("pdfimages -list %s"), HasSubstr(listed));
        // The png is extracted under the same name in each round, so it has to be compared before
        // the next one replaces it.
        Ask("pdfimages -png %s " + folder.Path("image"));
        const auto back  = LoadPng(folder.Path("image-000.png"));
        // Counted rather than expected one by one, so that a broken picture gives one message and
        // not 2680.
        int        wrong = 0;
        for (int y = 0; y < view.height; ++y)
            for (int x = 0; x < view.width; ++x)
                wrong += ColourAt(*back, x, y) != ColourAt(view, x, y);
        EXPECT_EQ(wrong, 0) << listed;
    }
}

TEST_F(Writer, AnOriginalGoesInAsItIsUnlessItIsLarger) {
    const TovixPixels::View view = Grain();
    const auto              jpeg = TovixIMG::LibJPEG::GetCodec().Encode({view});
    // Stored without compression, so this file is larger than the 8040 bytes of bare pixels and
    // would lose any comparison of sizes.
    const auto              png  = TovixIMG::LibPNG::GetCodec().Encode({view}, {.compression = 0});
    Begin();
    // The four pictures are numbered in the order they are placed, and the names i-000 to i-003
    // below depend on it. The first keeps the original's bytes exactly.
    Place(view, {.original = jpeg->GetBytes()});
    // Quality 10 gives fewer bytes than the original, so the pixels are encoded anew.
    Place(view, {.compression = ImageOptions::Jpeg, .quality = 10, .original = jpeg->GetBytes()});
    Place(Grain({66, 40}), {.original = jpeg->GetBytes()}); // of another picture
    // Asking for Original puts the file's picture in even though packing the pixels would be
    // smaller.
    Place(view, {.compression = ImageOptions::Original, .original = png->GetBytes()});
    End();
    Ask("pdfimages -j -png %s " + folder.Path("i"));
    EXPECT_TRUE(std::ranges::equal(ReadFile(folder.Path("i-000.jpg")), jpeg->GetBytes()));
    EXPECT_LT(ReadFile(folder.Path("i-001.jpg")).size(), jpeg->GetSize());
    EXPECT_EQ(LoadPng(folder.Path("i-002.png"))->Width(), 66);
    EXPECT_EQ(ColourAt(*LoadPng(folder.Path("i-003.png")), 60, 30), ColourAt(view, 60, 30));
    EXPECT_GT(ReadFile(path).size(), 67u * 40 * 3 + 4000); // the uncompressed one is there
}

TEST_F(Writer, EqualPicturesAreStoredOnceWhateverHoldsThem) {
    const TovixPixels::View grain   = Grain();
    // The same picture with its bytes in the other order. A pixel stored as 3, 5, 110 becomes 110,
    // 5, 3, which Bgr24 reads as the same red 3, green 5 and blue 110.
    const TovixPixels::View swapped = Paint(Layout::Bgr24, [&](int x, int y) {
        const BYTE* const pixel = grain.Row(y) + 3 * size_t(x);
        return RGB(pixel[2], pixel[1], pixel[0]);
    });
    Begin();
    Place(grain);
    Place(swapped);
    file.EndPage();
    file.BeginPage(200, 100);
    Place(grain, {.original = TovixIMG::LibJPEG::GetCodec().Encode({grain})->GetBytes()});
    Place(grain, {.compression = ImageOptions::Jpeg, .quality = 10});
    End();
    // Four placements on two pages leave two images. The qdf form writes dictionary entries on
    // lines of their own, which lets grep count images by counting lines.
    EXPECT_EQ(std::stoi(Ask("qpdf --qdf %s - | grep -ac '/Subtype /Image'")), 2);
}

// The search of the highest level takes twice the time, and finds next to nothing in photographs.
TEST_F(Writer, PicturesInBandsArePackedAtFiveAtMost) {
    // Sets the level itself in each run, so the results don't depend on which of the two calls in
    // an expectation is made first.
    const auto write = [&](int level) {
        Begin();
        file.SetValue(Key::Compress, level);
        const auto image = file.StartImage({500, 300}, {});
        image->Add({Grain({500, 300})});
        file.GetPage().Draw(image->Finish(), T2DLtScale(200, 100));
        End();
        return ReadFile(path).size();
    };
    EXPECT_EQ(write(9), write(6)); // of HostCalls.h, where that is zlib's 5
    // Shows that the level does reach the packing of bands; without this, equal sizes above could
    // just mean that it is ignored.
    EXPECT_LT(write(6), write(5));
}

TEST_F(Writer, ThreadsGiveTheSameBytes) {
    const auto write = [&](size_t threads) {
        // Caps the threads of TBB for as long as this object lives, which is until the bytes have
        // been read.
        const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
        // A fixed date, since the time of writing would make two runs differ.
        file.SetInfo("CreationDate", u"D:20200101");
        Begin();
        for (const auto compression : {ImageOptions::Zip, ImageOptions::Jpeg, ImageOptions::Zip})
            Place(Grain({500, 300}), {compression});
        file.Close();
        return ReadFile(path);
    };
    EXPECT_EQ(write(1), write(4));
}

// An error on the page stays with the document: Close throws as well and the path keeps its old
// content. The loop and the last lines also show that the same object can start afresh afterwards.
TEST_F(Writer, AFailedDocumentLeavesTheOldFileAlone) {
    const std::vector<BYTE>             old{'o', 'l', 'd'};
    const std::function<void(Content&)> failures[] = {[](Content& page) { page.Concat(T2DLtScale(NAN)); },
                                                      [](Content& page) { page.SetLine({INFINITY}); }};
    WriteFile(path, old);
    for (const auto& fail : failures) {
        Content& page = Begin();
        EXPECT_THROW(fail(page), Error);
        EXPECT_THROW(file.Close(), Error);
        EXPECT_EQ(ReadFile(path), old);
        EXPECT_EQ(CountFiles(), 1u);
    }
    {
        // Destroyed without a Close, which has to count as giving up and not as finishing.
        Document forgotten;
        forgotten.Open(FromUtf8(path));
        forgotten.BeginPage(9, 9);
        forgotten.EndPage();
    }
    EXPECT_EQ(ReadFile(path), old);
    // A folder that isn't there is reported by the return value, not by an exception.
    EXPECT_FALSE(file.Open(folder.Name("nowhere/a.pdf")));
    Begin();
    End();
}

TEST_F(Writer, AFullDiskIsAnError) {
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Writing past the size limit raises this signal, which by default ends the process. Ignored,
    // it lets the write fail with an error that the writer can report.
    const auto onSignal = signal(SIGXFSZ, SIG_IGN);
    for (const char* options : {"", "linearize"}) {
        // Only the soft limit is lowered. The hard one stays, as a process without privileges
        // could not raise it again for the next round.
        const rlimit small{20'000, before.rlim_max};
        Begin(options);
        setrlimit(RLIMIT_FSIZE, &small);
        // Either call may be the one that throws, depending on when the bytes are written. The
        // picture can't fit in 20,000 bytes: its blue holds 5 random bits per pixel, so 150,000
        // pixels need about 94,000 bytes.
        EXPECT_THROW((Place(Grain({500, 300})), file.Close()), Error);
        setrlimit(RLIMIT_FSIZE, &before);
        // There is room again by now, but the document is already broken and must not pass for
        // finished.
        EXPECT_THROW(file.Close(), Error);
        EXPECT_EQ(CountFiles(), 0u);

        // Linux opens this device gladly and then fails every write for lack of space. So little
        // is drawn that the error may first show in Close.
        ASSERT_TRUE(file.Open(u"/dev/full", options));
        file.BeginPage(9, 9);
        EXPECT_THROW(file.Close(), Error);
    }
    signal(SIGXFSZ, onSignal);
}

TEST_F(Writer, PasswordsHoldWithTheBestCipherOfEachVersion) {
    // The third character of the version, '3', '5' or '7', picks the expectations below.
    for (const auto& [version, revision] : {std::pair{"1.3", "R = 2"}, {"1.5", "R = 3"}, {"1.7", "R = 6"}})
        for (const bool master : {false, true}) {
            file.SetParameter("compatibility", version);
            file.SetParameter("userpassword", "sésame");
            if (master) {
                // Has to be gone in the next version's first round, which expects a file without
                // any restriction. So these parameters must end with the document they were set
                // for.
                file.SetParameter("masterpassword", "boss");
                // The leading space and the different order test the reading of the list as well.
                file.SetParameter("permissions", version[2] == '5' ? " nocopy noannots"
                                                                   : "noannots nocopy noprint nomodify");
            }
            file.SetInfo("Title", u"Hidden words");
            Begin(master ? "linearize=true" : "");
            const std::string typed =
                version[2] == '7' ? "sésame" : "s\xE9same"; // older ciphers take no UTF-8
            End(typed);
            const std::vector<BYTE> bytes = ReadFile(path);
            // Searches the raw bytes, so a title left unencrypted anywhere would show even if no
            // reader displayed it.
            EXPECT_THAT(std::string(bytes.begin(), bytes.end()),
                        AllOf(Not(HasSubstr("Hidden")), testing::StartsWith(FormatA("%%PDF-%s", version))));
            // Without a password the file must not open at all; otherwise the checks that follow
            // would prove little.
            EXPECT_THAT(Ask("pdfinfo %s"), HasSubstr("Incorrect password"));
            EXPECT_THAT(Ask("qpdf --show-encryption --password=sésame %s"), HasSubstr(revision));
            EXPECT_THAT(Ask("pdfinfo -upw " + typed + " %s"),
                        HasSubstr(!master             ? "print:yes copy:yes change:yes addNotes:yes"
                                  : version[2] == '5' ? "print:yes copy:no change:yes addNotes:no"
                                                      : "print:no copy:no change:no addNotes:no"));
            // The rounds with a master password are also linearized, so that encryption and the
            // reordered file are tested together.
            if (master) {
                EXPECT_THAT(
                    Ask("qpdf --show-encryption --password=boss %s"),
                    HasSubstr(version[2] == '5' ? "modify forms: allowed" : "modify forms: not allowed"));
                EXPECT_THAT(Ask("qpdf --check-linearization --password=boss %s"),
                            HasSubstr("no linearization errors"));
            }
        }
}

TEST_F(Writer, ALongPasswordOpensItsFile) {
    // Longer than the 127 bytes of a password that this encryption uses. The whole of it and its
    // first 127 characters must therefore both open the file.
    const std::string password(130, 'x');
    file.SetParameter("compatibility", "1.7");
    file.SetParameter("userpassword", password);
    Begin();
    file.Close();
    for (const size_t typed : {130, 127}) // Poppler's programs take no more than 32
        EXPECT_THAT(Ask("qpdf --show-encryption --password=" + password.substr(0, typed) + " %s"),
                    HasSubstr("R = 6"));
}

// What a level forbids fails when it is drawn, fails again in Close and leaves no file. Each draw
// breaks one rule, under a level that forbids it.
TEST_F(Writer, LevelsRefuseWhatTheyForbid) {
    const auto rgb      = [&] { Square({Colour::Rgb, {1, 0, 0}}); };
    const auto rgbImage = [&] { Place(Grain()); };
    const auto ramp     = [&] {
        file.GetPage().Shade({0, 0}, {1, 0},
                                 std::array<Content::Stop, 2>{{{0, {Colour::Rgb}}, {1, {Colour::Rgb}}}});
    };
    const auto opacity  = [&] { file.GetPage().GetEffects().fillOpacity = 9, Square({}); };
    const auto blend    = [&] { file.GetPage().GetEffects().blendMode = "Multiply", Square({}); };
    const auto softMask = [&] {
        // In GreyA16 the low byte is grey and the high one alpha: x = 5 gives black with alpha 5.
        // Opacity thus rises from left to right, which a mask of on and off could not express.
        Place(Paint(Layout::GreyA16, [](int x, int) { return x << 8; }), {.mask = ImageOptions::Soft});
    };
    const std::tuple<const char*, const char*, std::function<void()>> cases[] = {
        {"pdfx", "PDF/X-1a:2001", rgb},     {"pdfx", "PDF/X-1:2001", rgbImage},
        {"pdfx", "PDF/X-1a:2001", ramp},    {"pdfx", "PDF/X-3:2002", opacity},
        {"pdfx", "PDF/X-3:2002", softMask}, {"compatibility", "1.3", opacity},
        {"compatibility", "1.3", blend}};
    for (const auto& [key, level, draw] : cases) {
        file.SetParameter(key, level);
        // Gives each round its output intent, so that the lack of one can't be the reason for an
        // error. The end of the test leaves it out on purpose.
        file.LoadIccProfile(u"FOGRA39", "usage=outputintent");
        Begin();
        EXPECT_THROW(draw(), Error) << level;
        EXPECT_THROW(file.Close(), Error);
        EXPECT_EQ(CountFiles(), 0u);
    }

    file.SetParameter("pdfx", "PDF/X-3:2002");
    file.SetParameter("userpassword", "a");
    // PDF/X allows no encryption, and the clash shows only when both parameters meet at opening.
    // The level survives this failed attempt, and an empty password lifts the clash.
    EXPECT_THROW(file.Open(FromUtf8(path)), Error);
    file.SetParameter("userpassword", "");
    Begin();
    // The level is fixed once the file is open. A forbidden layer gives -1 where a forbidden
    // transition throws, so callers have to check both ways.
    EXPECT_THROW(file.SetParameter("pdfx", "PDF/X-1a:2001"), Error);
    EXPECT_EQ(file.DefineLayer(u"a", true), -1);
    EXPECT_THROW(file.EndPage("transition=fade"), Error);
    EXPECT_THROW(file.Close(), Error); // no output intent
    EXPECT_EQ(CountFiles(), 0u);
}

TEST_F(Writer, PdfXHasWhatItNeedsAndLeavesOutWhatActs) {
    file.SetParameter("pdfx", "PDF/X-3:2002");
    // PDF/X describes a printing condition, so a screen profile is turned down with -1 and one for
    // inks is accepted.
    EXPECT_EQ(file.LoadIccProfile(u"sRGB.icc", "usage=outputintent"), -1);
    EXPECT_NE(file.LoadIccProfile(u"default_cmyk.icc", "usage=outputintent"), -1);
    Begin(FormatA("action {open %d}", file.CreateAction("JavaScript", "script=1")));
    Square({Colour::Rgb, {0.2, 0.4, 0.6}});
    // This note lies within the printed area and must go; the next one begins at 180, beyond the
    // bleed box that ends at 160, and may stay. The boxes are set only afterwards, so the choice
    // can't be made when a note is added.
    file.AddNote({10, 10, 30, 30}, u"inside", {}, {}, false);
    file.AddNote({180, 10, 199, 30}, u"outside", {}, {}, false);
    file.AddWebLink({180, 50, 199, 70}, u"http://example.org");
    file.AddField({180, 50, 199, 70}, u"a", "textfield", "");
    file.SetValue("TrimBox/urx", 150);
    file.SetValue("BleedBox/urx", 160);
    // Beyond the page's edge, so it's cut to 0 in the box expected below.
    file.SetValue("BleedBox/llx", -9);
    file.EndPage("transparency=DeviceRGB");
    file.BeginPage(50, 50);
    End();

    EXPECT_EQ(warnings.size(), 3u); // scripts and links are both actions, of which it tells once
    const std::string source = Source();
    EXPECT_THAT(source, AllOf(HasSubstr("%PDF-1.3"), HasSubstr("/GTS_PDFXVersion (PDF/X-3:2002)"),
                              HasSubstr("/Trapped /False"), HasSubstr("/ModDate"), HasSubstr("/ID ["),
                              HasSubstr("/DestOutputProfile"), HasSubstr("(outside)"),
                              HasSubstr("/BleedBox [ 0 0 160 100 ]")));
    for (const char* banned : {"(inside)", "/URI", "/JavaScript", "/AcroForm", "/Group"})
        EXPECT_THAT(source, Not(HasSubstr(banned)));
    // The second page never had a box set but has one too.
    EXPECT_EQ(CountOf(source, "/TrimBox"), 2);
    EXPECT_EQ(CountOf(source, "/DefaultRGB"), 1);
    // Nobody set a title, so the writer has to supply it.
    EXPECT_THAT(Ask("pdfinfo %s"), HasSubstr("Title: Überall.pdf"));

    // The colour of the square above in bytes: 0.2, 0.4 and 0.6 of 255. Taken through the older
    // profile to the screen's, it has to come back within 1.
    const BYTE levels[] = {51, 102, 153};
    WriteFile(folder.Path("older.icc"), TovixICM::Bytes(TovixICM::SrgbOfVersion2()));
    EXPECT_THAT(Transicc("-i " + folder.Path("older.icc") + " -o " + screenProfile, levels, 3, 3),
                testing::Pointwise(testing::DoubleNear(1), {51, 102, 153}));

    // None of the types that came with version 4
    for (const auto& [tag, type] : {std::pair{TovixICM::Signature("gTRC"), "curv"},
                                    {TovixICM::Signature("desc"), "desc"},
                                    {TovixICM::Signature("cprt"), "text"}})
        EXPECT_EQ(memcmp(TovixICM::Tag(TovixICM::SrgbOfVersion2(), tag).data(), type, 4), 0) << type;
}

// Transparency on a page with CMYK is to be mixed in CMYK, so such a page names that space, and
// one with RGB alone does not.
TEST_F(Writer, APageOfInksMixesThemAsInks) {
    for (const auto& [colour, mixed] :
         {std::pair{Colour{Colour::Cmyk, {1, 0, 0, 0}}, true}, {Colour{Colour::Rgb, {1, 0, 0, 0}}, false}}) {
        Begin();
        Square(colour);
        End();
        EXPECT_EQ(Source().find("/CS /DeviceCMYK") != std::string::npos, mixed);
    }
}

TEST_F(Writer, AnyCharactersStayInsideTheirStrings) {
    // Holds what could end a string or name early in PDF or in an option list: brackets, braces, a
    // backslash, a carriage return and a number sign, and a letter outside Latin-1 too.
    const CString odd  = u"a) /Evil {b} \\ (\r#Ω";
    Content&      page = Begin();
    page.BeginLayer(file.DefineLayer(odd, true));
    page.Save(); // both are left open
    Square(
        {Colour::Spot, {1}, file.MakeSpotColour(odd + CString(200, u'é') + u'\0', {Colour::Cmyk, {0, 1}})});
    file.AddNote({0, 0, 20, 20}, u"x) /Evil {b} \\", odd, odd, true);
    file.AddWebLink({0, 0, 20, 20}, u"http://example.org/Ω (1)");
    file.AddLaunchLink({0, 0, 20, 20}, odd);
    // The result serves as the parent of the next bookmark, and 0 stands for the top level. Page 2
    // doesn't exist yet, so targets can be settled only later.
    const int top = file.AddBookmark(u"Κεφάλαιο", 0, {2}, false);
    file.AddBookmark(u"under", top, {1, 5, 60}, true);
    file.AddBookmark(u"last", 0, {1}, true);
    // Unlike an error in drawing, a wrong parent doesn't spoil the document, which still has to
    // close soundly.
    EXPECT_THROW(file.AddBookmark(u"lost", 7, {1}, true), Error);
    file.SetInfo("a) b", odd);
    file.EndPage();
    file.BeginPage(9, 9);
    End();

    const std::string json = Ask("qpdf --json %s");
    // Had a string been cut short, Evil would show up as a name of its own, which qpdf prints with
    // its slash right after the quote.
    EXPECT_THAT(json, AllOf(HasSubstr(R"("u:x) /Evil {b} \\")"),
                            HasSubstr(R"("/Name": "u:a) /Evil {b} \\ (\r#Ω")"), Not(HasSubstr("\"/Evil\""))));
    EXPECT_THAT(Ask("qpdf --json --json-key=outlines %s"),
                ContainsRegex("\"destpageposfrom1\": 2, \"kids\": .*/XYZ\", 5, 60.*\"under\".*\"open\": "
                              "false, \"title\": \"Κεφάλαιο\".*\"last\""));
    EXPECT_THAT(Ask("pdfinfo -url %s"), HasSubstr("http://example.org/%CE%A9%20(1)"));
}

TEST_F(Writer, FieldsReadBackAndShow) {
    file.CreateVirtualFile(u"icon",
                           TovixIMG::LibPNG::GetCodec()
                               .Encode({Paint(Layout::Rgb24, [](int, int) { return RGB(0, 0, 255); })})
                               ->GetBytes());
    const int icon =
        file.MakeTemplate(file.LoadImage(u"icon", ImageOptions::Fitting), {20, 20}, {20, 20}, false);
    const int send = file.CreateAction("SubmitForm", "url=http://example.org/send");
    // The number isn't needed, as the script belongs to the document by its name. Within braces,
    // \} stands for a plain }, which the output of pdfinfo confirms.
    file.CreateAction("JavaScript", "scriptname=library script={function f() { return \"\\}\"; }}");
    Begin();
    const int         font = file.LoadFormFont(u"Liberation Serif Bold");
    const std::string look = " bordercolour={gray 0} fillcolour {rgb 1 1 0}";
    // The options begin with a UTF-8 byte order mark, which must not become part of the first
    // option's name.
    file.AddField({5, 75, 95, 95}, u"person.Όνομα", "textfield",
                  FormatA("\xEF\xBB\xBF"
                          "value = {Ωμέγα €} font %d maxlength=20 required",
                          font) +
                      look);
    file.AddField({5, 35, 95, 70}, u"person.notes", "textfield",
                  "multiline true fontsize 9 value={one two three four five six seven}" + look);
    file.AddField({100, 75, 120, 95}, u"agreed", "checkbox", "value=on" + look);
    // The group comes before its buttons, which join it by the part of their names before the dot;
    // its value says which one is on.
    file.AddFieldGroup(u"size", "type=radiobutton value=large");
    file.AddField({125, 75, 145, 95}, u"size.small", "radiobutton", look);
    file.AddField({150, 75, 170, 95}, u"size.large", "radiobutton", look);
    file.AddField({100, 30, 150, 70}, u"list", "listbox", "items {a {b c} d} value {b c} fontsize=9" + look);
    file.AddField({5, 5, 60, 25}, u"combo", "combobox",
                  FormatA("items {x y} value y font=%d", file.LoadFormFont(u"Nimbus Roman")) + look);
    file.AddField({65, 5, 120, 25}, u"send", "pushbutton",
                  FormatA("caption=Send action {activate %d} shiny=yes", send) + look);
    file.AddField({125, 5, 145, 25}, u"pictured", "pushbutton", FormatA("icon=%d", icon));
    file.AddField({150, 5, 195, 25}, u"signed", "signature", look);
    // A name taken twice, a child of a finished field, a wrong kind in a group, an unknown type
    // and four bad values. Each throws without harming the document: the count of ten fields below
    // includes none of them.
    for (const auto& [name, type, options] : {std::tuple{u"agreed", "textfield", ""},
                                              {u"agreed.x", "textfield", ""},
                                              {u"size.x", "checkbox", ""},
                                              {u"a", "slider", ""},
                                              {u"a", "textfield", "font=0"},
                                              {u"a", "textfield", "fontsize=nan"},
                                              {u"a", "textfield", "value={a"},
                                              {u"a", "textfield", "fillcolour={rgb 1 1}"}})
        EXPECT_THROW(file.AddField({0, 0, 9, 9}, name, type, options), Error) << type << options;
    // Missing fonts and pictures give -1 instead of an error, and are listed for the caller to
    // collect.
    EXPECT_EQ(file.LoadFormFont(u"No Such Font"), -1);
    EXPECT_EQ(file.LoadImage(u"missing.png", ImageOptions::Fitting), -1);
    EXPECT_THAT(file.TakeOmissions(), testing::ElementsAre(testing::HasSubstr("'No Such Font'"),
                                                           testing::HasSubstr("'missing.png'")));
    End();

    EXPECT_THAT(warnings, testing::ElementsAre("Unknown option 'shiny'", testing::_, testing::_));
    const std::string form = Ask("qpdf --json --json-key=acroform %s");
    EXPECT_EQ(CountOf(form, "\"fullname\""), 10);
    EXPECT_THAT(form, AllOf(ContainsRegex("\"person.Όνομα\"[^}]*\"value\": \"u:Ωμέγα €\""),
                            ContainsRegex("\"size\"[^}]*\"isradiobutton\": true[^}]*\"value\": \"/large\""),
                            ContainsRegex("\"agreed\"[^}]*\"value\": \"/Yes\""),
                            HasSubstr("[ \"a\", \"b c\", \"d\" ]")));
    EXPECT_THAT(Ask("pdfinfo -js %s"), HasSubstr("function f() { return \"}\"; }"));
    EXPECT_THAT(Source(), AllOf(HasSubstr("/BaseFont /LiberationSerif-Bold /Encoding << /BaseEncoding "
                                          "/WinAnsiEncoding /Differences [ 164 /Euro"),
                                HasSubstr("/Subtype /Type1C")));
    EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr("Ωμέγα €"));
    // At 216 dpi a point is 3 pixels, and rows count from the top: 15 down is 85 up. The points
    // are the middles of the small button, which is off, the large one, which is on, and the one
    // with the blue icon.
    for (const auto& page : {Ghostscript(path, 216), Poppler(216)}) {
        Show(*page, "pdf-fields");
        EXPECT_EQ(ColourAt(*page, 135 * 3, 15 * 3), RGB(255, 255, 0));
        EXPECT_EQ(ColourAt(*page, 160 * 3, 15 * 3), 0u);
        EXPECT_EQ(ColourAt(*page, 135 * 3, 85 * 3), RGB(0, 0, 255));
    }
}

// As a program does that fills the form in and then draws its fields anew
TEST_F(Writer, FilledInFieldsShowNoOldText) {
    Begin();
    for (const auto& [left, type] : {std::pair{5, "textfield"}, {70, "combobox"}, {135, "listbox"}})
        file.AddField({left + 0.0, 10, left + 60.0, 90}, FromUtf8(type), type,
                      "items {before answer} value=before fillcolour {rgb 1 1 0}");
    End();
    const std::string edited = folder.Path("edited.pdf");
    // The qdf form can be edited as text, but the edit moves what follows it, so fix-qdf has to
    // work out the offsets and lengths again.
    Ask("qpdf --qdf %s - | sed 's/.V (before)/\\/V (answer)/; s/.AcroForm <</& \\/NeedAppearances true/' | "
        "fix-qdf > " +
        edited);
    Ask("qpdf --generate-appearances " + edited + " %s");
    EXPECT_EQ(Ask("pdftotext %s - | sort -u"), " answer before "); // the list offers both
    // Only the list may still show the old word, as one of its items; a second one would be the
    // old text left beneath the new.
    EXPECT_EQ(CountOf(Ask("pdftotext %s -"), "before"), 1);
    const auto page = Poppler();
    Show(*page, "pdf-filled-in");
    // The yellow lies outside the text, and must outlast its redrawing.
    EXPECT_EQ(ColourAt(*page, 60, 80), RGB(255, 255, 0));
}

TEST_F(Writer, FieldsSayWhatPaperAndOrdersNeed) {
    Begin();
    // The field is too low for eight lines, so it starts at the chosen item: g is number 6 counted
    // from 0, hence /TI 6, and only g and h show. The three items of the next one fit, and it
    // needs no such entry.
    file.AddField({0, 0, 50, 45}, u"list", "listbox", "items {a b c d e f g h} value=g fontsize=12");
    file.AddField({60, 0, 110, 60}, u"short", "listbox", "items {a b c} value=b fontsize=12");
    file.AddField({0, 50, 50, 70}, u"shalom", "textfield", "value=שלום");
    // Names of states are bytes: Größe fits the single-byte encoding, ö being F6 and ß DF, while 大
    // doesn't and goes in as UTF-8.
    for (const char* state : {"Größe", "大"})
        file.AddField({0, 75, 20, 95}, FromUtf8(state), "checkbox", FormatA("value=on onstate=%s", state));
    End();
    EXPECT_THAT(warnings, testing::ElementsAre(HasSubstr("'shalom' lacks")));
    EXPECT_EQ(Ask("pdftotext %s - | tr -cd a-h"), "ghabc");
    EXPECT_EQ(CountOf(Source(), "/TI 6"), 1);
    EXPECT_THAT(Ask("grep -a /V/ %s"), AllOf(HasSubstr("/V/Gr#F6#DFe "), HasSubstr("/V/#E5#A4#A7 ")));
}

TEST_F(Writer, AValueWithoutASizeIsSmallEnoughForItsField) {
    constexpr Box box{10, 10, 110, 40};
    for (const auto& [type, options, isSmaller] :
         {std::tuple{"textfield", "value={Donaudampfschifffahrtsgesellschaft}", true},
          {"textfield",
           "multiline value={A long word is Donaudampfschifffahrtsgesellschaft, and breaks where it must}",
           true},
          {"textfield", "multiline value={1 a\n2 b\n3 c\n4 d\n5 e\n6 f}", true},
          {"combobox", "items={a} value={All that anybody may ever choose from}", true},
          {"pushbutton", "linewidth=3 caption={Send it and wait for an answer}", true},
          {"textfield", "value=short", false},
          {"textfield", "multiline value={one two three four}", false}}) {
        Begin();
        file.AddField(box, u"field", type, options);
        End();
        const std::string words   = Ask("pdftotext -bbox %s -");
        double            highest = 0;
        const std::regex  place("xMin=\"(.*?)\" yMin=\"(.*?)\" xMax=\"(.*?)\" yMax=\"(.*?)\"");
        for (std::sregex_iterator word(words.begin(), words.end(), place), end; word != end; ++word) {
            const auto side = [&](int i) { return std::stod((*word)[i]); };
            highest         = std::max(highest, side(4) - side(2));
            // Poppler measures down from the top, the field up from the bottom. On the page of
            // 100, the field from 10 to 40 becomes 60 to 90.
            EXPECT_TRUE(side(1) >= box.left && side(3) <= box.right && side(2) >= 100 - box.top &&
                        side(4) <= 100 - box.bottom)
                << options << word->str();
        }
        // The height of the tallest word stands for the size chosen: long values must shrink but
        // stay above 3, short ones keep an ordinary size between 11 and 17.
        EXPECT_GT(highest, isSmaller ? 3 : 11) << options;
        EXPECT_LT(highest, isSmaller ? 11 : 17) << options;
    }
}

TEST_F(Writer, AValueBreaksWhereItsScriptAllowsAndAWideWordAnywhere) {
    // The address has no place to break and is wider than the field, so it's split between
    // letters. Japanese may break between most characters, but not before a comma, which here ends
    // the second line.
    for (const auto& [font, value, lines] :
         {std::tuple{u"DejaVu Sans", "short https://example.org/an/address",
                     "short https://example.or g/an/address"},
          {u"MotoyaLCedar", "東京都千代田区丸の内一丁目九番一号、日本語の文は空白なしで折り返す。",
           "東京都千代田区丸の 内一丁目九番一号、 日本語の文は空白な しで折り返す。"}}) {
        Begin();
        file.AddField({10, 10, 110, 90}, u"field", "textfield",
                      FormatA("multiline fontsize=10 font=%d value={%s}", file.LoadFormFont(font), value));
        End();
        EXPECT_THAT(Ask("pdftotext %s -"), HasSubstr(lines));
    }
}

TEST_F(Writer, MediaCarryTheirFilesAndPosters) {
    const BYTE film[] = "moving pictures";
    WriteFile(folder.Path("film.mp4"), film);
    file.CreateVirtualFile(u"poster", TovixIMG::LibJPEG::GetCodec().Encode({Grain()})->GetBytes());
    const std::string options =
        FormatA("file={%s} mimetype=video/mp4 title=Film poster=%d", folder.Path("film.mp4"),
                file.LoadImage(u"poster", ImageOptions::Fitting));
    Begin("openmode=fullscreen");
    for (const char* type : {"Movie", "Screen", "RichMedia"})
        file.AddMedia({0, 0, 200, 100}, type, options);
    // This file never ends, so it has to be refused rather than read to its end.
    EXPECT_THROW(file.AddMedia({0, 0, 9, 9}, "Screen", "file=/dev/zero"), Error);
    file.EndPage(FormatA("transition=fade duration=2.5 action {close %d}",
                         file.CreateAction("GoTo", "destination {page 1 top 9}")));
    End();
    const std::string source = Source();
    EXPECT_EQ(CountOf(source, "moving pictures"), 2);
    // The target gave only its top, so left and zoom are null, which leaves both as the reader has
    // them.
    EXPECT_THAT(source, AllOf(HasSubstr("/Subtype /Movie"), HasSubstr("/CT (video/mp4)"),
                              HasSubstr("/Subtype /Video"), HasSubstr("/Dur 2.5"), HasSubstr("/S /Fade"),
                              HasSubstr("/PageMode /FullScreen"), HasSubstr("/XYZ null 9 null")));
    EXPECT_NE(ColourAt(*Poppler(), 100, 50), 0xFFFFFFu);
}

TEST_F(Writer, HostileListsPicturesAndProfiles) {
    // Swallows only the writer's own error; any other exception still fails the test.
    const auto attempt = [](auto call) {
        try {
            call();
        } catch (const Error&) {
        }
    };
    Begin();
    const std::string_view list = "value={a \\{ b} items {c {d e}} font 0 icon=0 fontsize=9 multiline "
                                  "fillcolour={cmyk 0 0 1 0} action {activate 1}";
    file.LoadFormFont(u"Liberation Sans");
    file.CreateAction("ResetForm", "");
    int number = 0;
    for (const std::string& good : {std::string(list), std::string(list).erase(list.find("icon"), 7)})
        ForEachDamaged({reinterpret_cast<const BYTE*>(good.data()), good.size()}, 300,
                       [&](const std::vector<BYTE>& bytes) {
            // Gives each attempt a new name, since one that succeeds would make the next fail as a
            // duplicate before its options were tried.
            ++number;
            attempt([&] {
                file.AddField({0, 0, 50, 20}, Format(u"f%d", number), number % 2 ? "listbox" : "textfield",
                              std::string(bytes.begin(), bytes.end()));
            });
        });
    // Seventeen levels of braces are too deep, so the nesting that a list may have is bounded.
    EXPECT_THROW(
        file.AddField({}, u"deep", "listbox", "items " + std::string(17, '{') + std::string(17, '}')), Error);

    const TovixPixels::View view = Grain({9, 5});
    for (const auto* codec : {&TovixIMG::LibPNG::GetCodec(), &TovixIMG::LibJPEG::GetCodec()})
        ForEachDamaged(codec->Encode({view})->GetBytes(), 200, [&](const std::vector<BYTE>& bytes) {
            // The pixels are at hand, so a damaged original is no reason to lose the picture.
            EXPECT_TRUE(file.AddImage({view}, {.original = bytes}));
        });
    ForEachDamaged(TovixICM::Bytes(TovixICM::Srgb()), 100, [&](const std::vector<BYTE>& bytes) {
        file.CreateVirtualFile(u"profile", bytes);
        // May be accepted or turned down, but must not throw: no attempt surrounds it.
        file.LoadIccProfile(u"profile");
    });
    file.Close();
    EXPECT_THAT(Ask("pdfinfo %s"), HasSubstr("Pages: 1"));
}

} // namespace
