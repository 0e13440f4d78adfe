/*
 * Exports pictures through the older filters and judges the files by what outside tools such as
 * gifsicle, tiffinfo and exiftool say of them. A test sets the fields of options, turns bitmaps
 * into handles and passes both to a filter, then checks the result as text or as pixels. Many
 * tests use the picture from Fading, 45 by 37 pixels: columns 0 to 14 are opaque, 15 to 29 half
 * clear and 30 to 44 clear. An export changes or empties the handles it is given, so new ones are
 * made where the original pixels are needed again.
 */
#include "tests/oldfilters/Tools.h"
#include "tests/support/Pictures.h"

namespace TovixGDI {
namespace {

using namespace FileFilterResult;
using TovixPixels::Channel;

class OlderExport : public WithFileFilters {
protected:
    // Makes a handle for the bitmap and gives it to the filter of the format. The export uses the
    // handle up: its view is empty afterwards, even where the format cannot be written and the
    // result is Failed.
    int Export(int format, const std::string& name, const CLtBitmap& bitmap) {
        LeadBitmap handle = HandleOf(bitmap);
        options.filterId  = format;
        const int result  = LeadKind(format)->FileExport(shop.Name(name), handle, nullptr, &options);
        EXPECT_TRUE(handle.view.IsEmpty());
        return result;
    }

    LeadBitmapList Frames() const {
        LeadBitmapList frames;
        for (int i = 0; i < 3; ++i) {
            const auto  bitmap = Fading();
            const CRect corner(0, 0, 9, 9 + i);
            // The block is 9 pixels wide and 9, 10 or 11 high, and its colour goes from 0xFF0000FF
            // to 0xFF0070FF and 0xFF00E0FF, so no two frames are alike.
            Kernel::ClearImage(*bitmap, 0xFF0000FF | i * 0x7000, &corner);
            frames.push_back(HandleOf(*bitmap));
        }
        return frames;
    }

    CExportOptions options;
};

TEST_F(OlderExport, ATransparentGifHasTheKeyFirstAndTheMatteBehind) {
    const auto source   = Fading();
    const auto before   = WordsOf(*source);
    options.transparent = options.useMatteColour = options.interlaced = options.optimisedPalette = 1;
    options.matteColour = RGB(255, 0, 0);
    options.numColours  = 16;
    ASSERT_EQ(Export(Lead::Gif, "a.gif", *source), Done);
    // The handle was used up, but the bitmap it came from must not change.
    EXPECT_EQ(WordsOf(*source), before);

    const std::string facts = shop.Run("gifsicle -I --cinfo a.gif");
    for (const char* fact : {"global color table [16]", " 0: #7F007F", "interlaced transparent 0"})
        EXPECT_THAT(facts, HasSubstr(fact));
    const auto seen = ColoursOf(shop.See("a.gif", *source));
    // The index modulo 45 is the column. The opaque and the half clear columns, up to 29, come out
    // solid, as a GIF pixel is either there or not; the last 15 are clear.
    for (size_t i = 0; i < seen.size(); ++i)
        ASSERT_EQ(Channel(seen[i], 3), i % 45 < 30 ? 255u : 0u) << i;
    // Column 20 was half clear and takes on red from the matte, while the opaque column 5 does
    // not.
    EXPECT_GT(Channel(seen[20], 0), Channel(seen[5], 0) + 60);
}

TEST_F(OlderExport, AGifHasTheColoursThatAreAskedForAndLiesOnWhite) {
    options.optimisedPalette = 1;
    options.numColours       = 8;
    LeadBitmap     handle    = HandleOf(*Fading());
    // The options are shared by both exports, but the frames and the still picture need handles of
    // their own.
    LeadBitmapList frames    = Frames();
    ASSERT_EQ(LeadKind(Lead::Gif)->FileExport(shop.Name("still.gif"), handle, nullptr, &options), Done);
    ASSERT_TRUE(CFilterLeadTools::ExportAsAnimatedGIF(shop.Name("moving.gif"), &frames, nullptr, &options));
    for (const char* name : {"still", "moving"})
        EXPECT_THAT(shop.Run(FormatA("gifsicle -I %s.gif", name)), HasSubstr("global color table [8]"));
    // Column 40 is clear in the source, and without a matte colour it lies on white. The mask
    // looks at the upper four bits of each channel, which leaves the palette of 8 colours some
    // room.
    EXPECT_EQ(ColoursOf(shop.See("still.gif", *photo))[40] & 0xF0F0F0, 0xF0F0F0u);
}

TEST_F(OlderExport, FormatsAndCompressionsAreAsAsked) {
    struct Case {
        int         format, depth, compression, cmyk;
        std::string command, says;
    };
    options.resolution = 150;
    options.quality    = 60;
    // Each row sets depth, compression and inks, and names a tool with words from its answer. For
    // TIFF the compression 0 is none, 1 is LZW and 2 is PackBits. The JPEG saved with quality 60
    // is taken for 61 by identify. All rows write the same file, so each save also replaces
    // another format.
    for (const Case& row : std::vector<Case>{
             {Lead::Tiff, 24, 0, 0, "tiffinfo", "Scheme: None"},
             {Lead::Tiff, 4, 1, 0, "tiffinfo", "Bits/Sample: 4\n  Compression Scheme: LZW"},
             {Lead::Tiff, 24, 2, 1, "tiffinfo", "PackBits\n  Photometric Interpretation: separated"},
             {Lead::Tiff, 1, 0, 0, "tiffinfo", "Resolution: 150, 150"},
             {Lead::Bmp, 8, 1, 0, "file", "45 x 37 x 8"},
             {Lead::Jpeg, 24, 0, 0, "identify -format =%Q=", "=61="},
             {Lead::Jpeg, 8, 0, 0, "identify", "JPEG 45x37"},
             {Lead::Jp2, 24, 0, 0, "identify", "JP2 45x37"},
             {Lead::Png, 32, 0, 0, "file", "RGBA"}}) {
        options.bitDepth    = row.depth;
        options.compression = row.compression;
        options.cmyk        = row.cmyk;
        ASSERT_EQ(Export(row.format, "file", *Fading()), Done) << row.says;
        EXPECT_THAT(shop.Run(row.command + " file"), HasSubstr(row.says));
    }
    const auto old = shop.Get("file");
    // These have no writer. They must fail without touching the PNG that the last row left under
    // the same name.
    for (const int unwritten : {int(Lead::Targa), int(Lead::Psd), int(Lead::Gem), 51})
        EXPECT_EQ(Export(unwritten, "file", *photo), Failed);
    EXPECT_EQ(shop.Get("file"), old);
}

TEST_F(OlderExport, TwentyFourBitsKeepAlphaOrLieOnWhite) {
    options.bitDepth = 24;
    ASSERT_EQ(Export(Lead::Png, "white.png", *Fading()), Done);
    EXPECT_EQ(ColoursOf(shop.See("white.png", *photo))[40], 0xFFFFFFFF);
    // Now that transparency is asked for, the alpha goes into the file and the matte is not mixed
    // in: the picture comes back without any difference.
    options.transparent = options.useMatteColour = 1;
    ASSERT_EQ(Export(Lead::Png, "clear.png", *Fading()), Done);
    EXPECT_EQ(Difference(PictureOf(*Fading()), {shop.See("clear.png", *photo)}), 0);
}

TEST_F(OlderExport, WhereNothingCanBeClearItLiesOnTheMatte) {
    options.useMatteColour = 1;
    options.matteColour    = RGB(10, 200, 30);
    // BMP gets no transparency here, so the matte shows at either depth and whether or not
    // transparency is asked for.
    for (const int depth : {24, 32})
        for (const int transparent : {0, 1}) {
            options.bitDepth    = depth;
            options.transparent = transparent;
            ASSERT_EQ(Export(Lead::Bmp, "button.bmp", *Fading()), Done);
            // RGB(10, 200, 30) is 0A, C8 and 1E in hex, with red in the lowest byte and full alpha
            // on top.
            EXPECT_EQ(ColoursOf(shop.See("button.bmp", *photo))[40], 0xFF1EC80A);
        }
}

TEST_F(OlderExport, InksWithAlphaAnswerWhatTheSaveSaid) {
    CLtBitmapFile carrier;
    // Forty bits are four inks and alpha with 8 bits each, the five samples that tiffinfo reports.
    carrier.SetBitmap(new CCMYKBitmap(5, 5, 40));
    options.bitDepth    = 40;
    options.transparent = 1;
    EXPECT_EQ(LeadKind(Lead::Tiff)->FileExport(shop.Name("a.tif"), &carrier, nullptr, &options), Done);
    EXPECT_THAT(shop.Run("tiffinfo a.tif"), HasSubstr("Samples/Pixel: 5"));
    // The answer has to follow the save itself: a folder that is missing makes the same picture
    // fail.
    EXPECT_EQ(LeadKind(Lead::Tiff)->FileExport(shop.Name("missing/a.tif"), &carrier, nullptr, &options),
              Failed);
    // PNG has no form for inks.
    EXPECT_EQ(LeadKind(Lead::Png)->FileExport(shop.Name("a.png"), &carrier, nullptr, &options), Failed);
}

TEST_F(OlderExport, ABitmapIsConvertedInPlace) {
    const auto bitmap   = Fading();
    options.transparent = 1;
    options.dither      = 2;
    ASSERT_EQ(CFilterLeadTools::ConvertBitmap(*bitmap, options), 1);
    Show(bitmap->GetSourceView(), "older-fixed-palette");
    COLORREF key = 0;
    // The key colour has equal red and blue, so it reads the same in either order of the channels.
    EXPECT_TRUE(bitmap->GetTransparencyColour(key) && key == 0x7F007F);
    EXPECT_EQ(bitmap->GetBitsPerPixel(), 8);
    EXPECT_EQ(Channel(Seen(*bitmap, 40, 3), 3), 0u);

    // Converts the same bitmap a second time, from 8 bits with a key to 24 bits. Both marks of
    // transparency have to go, or the old key would still punch holes.
    CExportOptions opaque;
    opaque.bitDepth = 24;
    ASSERT_EQ(CFilterLeadTools::ConvertBitmap(*bitmap, opaque), 1);
    EXPECT_FALSE(bitmap->IsTransparent() || bitmap->IsTransparentIndexed());

    // Half transparent pixels become every other one.
    LeadBitmap handle          = HandleOf(*Fading());
    options.transparencyDither = 1;
    ASSERT_EQ(CFilterLeadTools::ConvertBitmap(handle, options), 1);
    // The 15 clear columns give 15 * 37 = 555 empty pixels, and every other one of the 15 half
    // clear columns adds about 277, so some 832 are expected. The dither need not hit that
    // exactly.
    EXPECT_NEAR(std::ranges::count(WordsOf(handle.view), 0u), 15 * 37 * 1.5, 30);
}

TEST_F(OlderExport, TheKeyTakesNoColourThatAPictureNeeds) {
    options.transparent = 1;
    for (const int depth : {1, 4})
        for (const COLORREF ink : {RGB(0, 0, 0), RGB(0, 0, 128), RGB(255, 255, 255)}) {
            // One bit leaves room for two colours, the key and one ink, and is tried with black
            // and white alone.
            if (depth == 1 && ink == RGB(0, 0, 128))
                continue;
            SCOPED_TRACE(FormatA("%06X at %d bits", ink, depth));
            const auto  logo = BitmapOf(Blank(Layout::Rgb32, 20, 10), 32);
            // Covers columns 5 to 14 and rows 2 to 7. The pixel at (10, 5) lies inside and must
            // keep its ink exactly; the one at (0, 0) lies outside and must be clear.
            const CRect plate(5, 2, 15, 8);
            Kernel::ClearImage(*logo, 0xFF000000 | ink, &plate);
            logo->SetTransparent(true);
            options.bitDepth = depth;
            // Made before the bitmap is converted in place below, so that the list starts from the
            // 32 bit picture.
            LeadBitmapList frames(2, HandleOf(*logo));
            ASSERT_TRUE(CFilterLeadTools::ConvertBitmapList(frames, options));
            ASSERT_EQ(CFilterLeadTools::ConvertBitmap(*logo, options), 1);
            EXPECT_EQ(Seen(*logo, 10, 5), 0xFF000000 | ink);
            // The same pixel (10, 5), counted in rows of 20. Looking at the second frame shows
            // that the list was converted beyond its first.
            EXPECT_EQ(ColoursOf(frames[1].view)[5 * 20 + 10], 0xFF000000 | ink);
            EXPECT_EQ(Channel(ColoursOf(frames[1].view)[0], 3), 0u);
        }
}

TEST_F(OlderExport, HandlesAndTheirFiles) {
    LeadBitmap handle = HandleOf(*photo);
    ASSERT_TRUE(LTSaveImage(handle, shop.Name("new/a.bmp"), Lead::Bmp, 4, 0));
    // The file has 4 bits a pixel, but the handle it was saved from keeps its 24.
    EXPECT_EQ(handle.view.layout, Layout::Bgr24);
    EXPECT_EQ(LTLoadImage(shop.Name("new/a.bmp"), -1, GUID())->GetBitsPerPixel(), 4);
    // The file is a BMP, so asking for a JPEG must give nothing rather than a picture of another
    // format.
    EXPECT_FALSE(LTLoadImage(shop.Name("new/a.bmp"), -1, FormatId::Jpeg));
    // Asking for 32 bits adds an alpha channel that the file lacks. It has to be filled with 255
    // and not left at zero, where the picture would be invisible.
    const auto deep = LTLoadImage(shop.Name("new/a.bmp"), 32, GUID());
    EXPECT_TRUE(deep->GetBitsPerPixel() == 32 && !deep->IsTransparent() && deep->GetBits()[3] == 255);

    // A position makes the result an animation frame: 45 pixels from column 10 on end at 55.
    handle.left      = 10;
    // The colour of the first pixel becomes the key, so that pixel must turn clear.
    handle.keyColour = Seen(*photo, 0, 0) & 0xFFFFFF;
    const auto frame = boost::dynamic_pointer_cast<CAnimFrame>(LTCreateBitmapFromHandle(handle));
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->GetPlacement(), CRect(10, 0, 55, 37));
    EXPECT_EQ(Channel(Seen(*frame, 0, 0), 3), 0u);
    EXPECT_EQ(HandleOf(*frame).left, 10);
}

TEST_F(OlderExport, BmpRunsHoldThePixelsOfThePlainFile) {
    const auto  source = BitmapOf(Photograph(601, 7), 24);
    // The band is 570 pixels wide, while a run in a BMP counts to 255 at most. It has to be split,
    // for instance into 255, 255 and 60.
    const CRect flat(20, 2, 590, 4);
    Kernel::ClearImage(*source, 0xFF2080F0, &flat);
    options.optimisedPalette = options.dither = 1;
    for (const int depth : {4, 8}) {
        options.bitDepth = depth;
        // Compression 0 writes plain.bmp and 1 writes runs.bmp. The option itself is the counter,
        // so it stands at 2 after the loop and is set back for the next depth.
        for (options.compression = 0; options.compression < 2; ++options.compression)
            ASSERT_EQ(Export(Lead::Bmp, options.compression ? "runs.bmp" : "plain.bmp", *source), Done);
        EXPECT_EQ(shop.Run("exiftool -s3 -Compression runs.bmp"), FormatA("%d-Bit RLE\n", depth));
        EXPECT_LT(shop.Get("runs.bmp").size(), shop.Get("plain.bmp").size());
        const View plain = shop.See("plain.bmp", *source);
        // The runs are unpacked twice, by an outside program here and by the library's own loader
        // below, and both must match the plain file.
        EXPECT_EQ(Difference({shop.See("runs.bmp", *source)}, {plain}), 0);
        EXPECT_EQ(Difference(PictureOf(*Manager().Load(shop.Name("runs.bmp"))), {plain}), 0);
    }
}

TEST_F(OlderExport, AHostMattesAndKeysAHandleStepByStep) {
    const auto     source = Fading();
    LeadBitmapList frames{HandleOf(*source)};
    LeadBitmap     alpha{{Blank(Layout::Grey8, 45, 37)}};
    // Takes the alpha into a grey picture of its own, because the step to 24 bits below leaves
    // none in the handle.
    Kernel::StripAlpha(alpha.view, *source);
    ASSERT_TRUE(CFilterLeadTools::BlendMatteList(frames, RGB(0, 0, 255)));
    EXPECT_EQ(WordsOf(frames[0].view)[40], 0xFFu); // blue, and as clear as before

    LeadBitmap& handle = frames[0];
    ASSERT_EQ(FixedColorResBitmap(handle, nullptr, 24, 0), Lead::Done);
    EXPECT_FALSE(CFilterLeadTools::IsTransparent(handle, {}));
    // Brings the clear pixels back as a key colour, by means of the separate alpha. That picture
    // is used up in doing so and is empty afterwards.
    ASSERT_TRUE(CFilterLeadTools::MakeColourKeyTransparent(handle, alpha, RGB(1, 2, 3), true, 0));
    EXPECT_TRUE(CFilterLeadTools::IsTransparent(handle, {}) && alpha.view.IsEmpty());
    const auto keyed = LTCreateBitmapFromHandle(handle);
    // Column 40 was clear and now holds the key RGB(1, 2, 3) with an alpha of zero, while the
    // opaque column 5 still has the colour of the photograph.
    EXPECT_EQ(Seen(*keyed, 40, 0), 0x00030201u);
    EXPECT_EQ(Seen(*keyed, 5, 0), Seen(*photo, 5, 0));
}

TEST_F(OlderExport, TheDynamicDefaultsGiveAJpegOfMediumQuality) {
    options.SetToDynamicExportDefaults();
    LeadBitmap handle = HandleOf(*Fading());
    Manager().AddExportFilter(LeadKind(options.filterId));
    // The extension belongs to no format, and the file is a JPEG all the same.
    ASSERT_EQ(Manager().ExportFile(shop.Name("a.EXT"), handle, 0, nullptr, &options), Done);
    EXPECT_EQ(shop.Run("identify -format '%m %Q' a.EXT"), "JPEG 51");
    EXPECT_GT(Channel(ColoursOf(shop.See("a.EXT", *photo))[42], 2), 240u); // on the white matte
}

TEST_F(OlderExport, AnAnimatedGif) {
    // A GIF stores how often to repeat after the first showing, so 3 showings are written as 2.
    // For -1 it repeats for ever. For a single showing no loop is written, and the first image
    // follows directly on the line about the background.
    for (const auto& [loops, optimised, says] :
         {std::tuple(3, 1, "loop count 2"), {-1, 0, "loop forever"}, {1, 1, "background 0\n  + image #0"}}) {
        LeadBitmapList frames    = Frames();
        // The offset widens the canvas: 7 + 45 is 52 and 4 + 37 is 41, the logical screen that is
        // looked for below.
        frames[1].left           = 7;
        frames[1].top            = 4;
        // In milliseconds; gifsicle shows it as 0.25s.
        frames[1].delay          = 250;
        frames[1].disposal       = LeadBitmap::ToBackground;
        options.filterId         = Lead::Gif;
        options.loopCount        = loops;
        options.bitDepth         = optimised ? 8 : 4;
        options.optimisedPalette = optimised;
        ASSERT_TRUE(LeadKind(Lead::Gif)->ExportAnimation(shop.Name("a.gif"), &frames, nullptr, &options));
        // The export reports the size of a picture in the options, not that of the wider canvas.
        EXPECT_EQ(CSize(options.width, options.height), CSize(45, 37));

        const std::string facts = shop.Run("gifsicle -I a.gif");
        // The clear colour has the index 0 in an optimised palette and the last of the 16
        // otherwise.
        for (const char* fact :
             {"3 images", "logical screen 52x41", "#1 45x37 at 7,4", "disposal background delay 0.25s",
              optimised ? "transparent 0" : "transparent 15", says})
            EXPECT_THAT(facts, HasSubstr(fact));
        EXPECT_THAT(facts, testing::Not(HasSubstr("local color table")));
        // The export has turned the frames into what the file holds, so the third one matches the
        // file and not the original picture.
        EXPECT_EQ(Difference(frames[2], {shop.See("a.gif[2] +repage", *photo)}), 0);
        // Loading fills the same list anew. The second frame was 45 pixels wide and comes back at
        // the full 52 of the canvas.
        EXPECT_TRUE(Lead::LoadList(shop.Get("a.gif"), frames) == Lead::Done && frames.size() == 3 &&
                    frames[1].view.width == 52);
    }
    LeadBitmapList frames = Frames();
    EXPECT_FALSE(
        CFilterLeadTools::ExportAsAnimatedGIF(shop.Name("missing/a.gif"), &frames, nullptr, &options));
}

TEST_F(OlderExport, AnAnimatedGifKeepsSoftShadowsOnTheMatte) {
    const auto  shadow = BitmapOf(Photograph(30, 10), 32);
    const CRect faint(10, 0, 30, 10), clear(20, 0, 30, 10);
    // Drawn after the faint area because it overlaps its right half. That leaves photograph,
    // shadow and nothing, 10 columns of each.
    Kernel::ClearImage(*shadow, 0x28000000, &faint);
    Kernel::ClearImage(*shadow, 0, &clear);
    shadow->SetTransparent(true);
    LeadBitmapList frames(2, HandleOf(*shadow));
    options.transparent = options.useMatteColour = options.optimisedPalette = 1;
    options.matteColour                                                     = RGB(255, 255, 255);
    ASSERT_TRUE(CFilterLeadTools::ExportAsAnimatedGIF(shop.Name("a.gif"), &frames, nullptr, &options));
    const auto seen = ColoursOf(shop.See("a.gif[0]", *shadow));
    // Black with an alpha of 0x28, which is 40, over white gives 255 - 40 = 215. The shadow must
    // come out as solid grey and not be lost among the clear pixels.
    EXPECT_NEAR(Channel(seen[15], 1), 255 - 0x28, 2);
    EXPECT_EQ(Channel(seen[15], 3), 255u);
    EXPECT_EQ(Channel(seen[25], 3), 0u);
}

// A disc that wanders over a still photograph, and the same over nothing
TEST_F(OlderExport, AnAnimatedGifKeepsItsTimeAndItsHolesAndSaysNothingTwice) {
    options.filterId = Lead::Gif;
    options.bitDepth = 8;
    for (const bool onPhoto : {true, false}) {
        LeadBitmapList frames;
        for (int i = 0; i < 6; ++i) {
            const auto  bitmap = BitmapOf(Photograph(45, 37), 32);
            // Moves 5 pixels a frame and is 8 wide. Over the photograph the second frame has to
            // cover the old disc from 0 to 8 and the new one from 5 to 13, hence the 13x8 at 0,10
            // below; over nothing it is stored at full size.
            const CRect disc(5 * i, 10, 5 * i + 8, 18);
            if (!onPhoto)
                Kernel::ClearImage(*bitmap, 0);
            Kernel::ClearImage(*bitmap, 0xFF0000FF, &disc);
            bitmap->SetTransparent(!onPhoto);
            frames.push_back(HandleOf(*bitmap));
            frames.back().delay    = i == 3 ? 17 : 33;
            frames.back().disposal = onPhoto ? LeadBitmap::Unspecified : LeadBitmap::ToBackground;
        }
        options.transparent = !onPhoto;
        ASSERT_TRUE(LeadKind(Lead::Gif)->ExportAnimation(shop.Name("a.gif"), &frames, nullptr, &options));
        const std::string facts = shop.Run("gifsicle -I a.gif");
        EXPECT_THAT(facts, HasSubstr(onPhoto ? "#1 13x8 at 0,10" : "#1 45x37"));
        // GIF counts in hundredths of a second. The frames end at 33, 66, 99, 116, 149 and 182
        // milliseconds, which round to 3, 7, 10, 12, 15 and 18. The differences are these numbers,
        // so rounding errors do not add up as they would if each delay were rounded alone.
        EXPECT_EQ(shop.Run("convert a.gif -format '%T ' info:"), "3 4 3 2 3 3 ");

        // Opened and saved it is the same.
        LeadBitmapList opened;
        ASSERT_EQ(Lead::LoadList(shop.Get("a.gif"), opened), Lead::Done);
        ASSERT_EQ(opened.size(), frames.size());
        for (size_t i = 0; i < frames.size(); ++i)
            EXPECT_EQ(Difference(opened[i], frames[i]), 0) << i;
        ASSERT_TRUE(LeadKind(Lead::Gif)->ExportAnimation(shop.Name("b.gif"), &opened, nullptr, &options));
        EXPECT_EQ(shop.Run("convert b.gif -format '%T ' info:"), "3 4 3 2 3 3 ");
        for (const char* name : {"a", "b"})
            shop.Run(FormatA("convert %s.gif -coalesce -append %s.png", name, name));
        // Counts the pixels that differ between the two animations, with all frames played out and
        // stacked into one picture each.
        EXPECT_EQ(shop.Run("compare -metric AE a.png b.png null: 2>&1"), "0");
    }
}

TEST_F(OlderExport, AnAviFile) {
    const auto     filter = LeadKind(Lead::Avi);
    LeadBitmapList frames = Frames();
    ASSERT_TRUE(filter->ExportAnimation(shop.Name("a.avi"), &frames, nullptr, &options));
    EXPECT_EQ(shop.Run("exiftool -s3 -FrameCount -FrameRate -ImageSize -BitDepth a.avi"),
              "3\n10\n45x37\n24\n");
    EXPECT_EQ(Seen(*LTCreateBitmapFromHandle(frames[0]), 40, 20) & 0xFFFFFF, 0xFFFFFFu); // it was clear
    const auto old = shop.Get("a.avi");

    // A frame of another size fails, until the user has taken it out.
    int         asked = 0;
    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    EXPECT_FALSE(filter->ExportAnimation(shop.Name("none/a.avi"), &frames, nullptr, &options));
    // Width and height are swapped, so this frame does not fit the others.
    frames.push_back(HandleOf(CLtBitmap(CSize(37, 45), 24)));
    EXPECT_FALSE(filter->ExportAnimation(shop.Name("a.avi"), &frames, nullptr, &options));
    Host().log = nullptr;
    EXPECT_THAT(log, AllOf(HasSubstr("A file is not written: bad path: "), HasSubstr("differ in size")));
    EXPECT_EQ(shop.Get("a.avi"), old);
    {
        const User<AviCompressorDialog> cancelling([](AviCompressorDialog&) { return false; });
        // Cancelling counts as success and leaves the file alone. The odd frame is still in the
        // list here, so the dialog's answer comes before any complaint about sizes.
        EXPECT_TRUE(filter->ExportAnimation(shop.Name("a.avi"), &frames, nullptr, &options));
        EXPECT_EQ(shop.Get("a.avi"), old);
    }
    // Plays a user who takes out frames while the question is open and then asks to go on. The
    // export has to look at the list again after the answer; a second question would be cancelled.
    Host().ask = [&](const CString&, int, unsigned) {
        frames.resize(2);
        return ++asked == 1 ? IDOK : IDCANCEL;
    };
    EXPECT_TRUE(filter->ExportAnimation(shop.Name("a.avi"), &frames, nullptr, &options));
    Host().ask = nullptr;
    EXPECT_EQ(shop.Run("exiftool -s3 -FrameCount a.avi"), "2\n");

    const User<AviCompressorDialog> compressing([](AviCompressorDialog& question) {
        // The selection is an index into the compressors on offer, so it is looked up by name and
        // does not depend on their order.
        question.selected =
            std::ranges::find(question.compressors, u"Motion JPEG") - question.compressors.begin();
        return true;
    });
    ASSERT_TRUE(filter->ExportAnimation(shop.Name("b.avi"), &frames, nullptr, &options));
    EXPECT_EQ(shop.Run("exiftool -s3 -FrameCount -VideoCodec -Compression -Warning b.avi"),
              "2\nMJPG\nMJPG\n");
    // Both files hold the same two frames, so the difference in size comes from the compression.
    EXPECT_LT(shop.Get("b.avi").size(), shop.Get("a.avi").size() / 2);
}

} // namespace
} // namespace TovixGDI
