/*
 * Saves pictures through the filters and looks at what arrives: pixels, alpha, palettes, profiles,
 * compression and file sizes. A test makes or draws a bitmap, fills a tagExportInfo where the
 * defaults don't do, and calls Save, or CreateExportBitmap to see the converted picture before a
 * codec gets it. The result is read back with Load or examined by command line tools that the shop
 * runs, which judge independently of the filters. Settings that reach beyond a test, such as the
 * 16-bit switch and the log, are put back.
 */
#include "platform/objects/Archive.h"
#include "platform/objects/File.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/ImageProperty.h"
#include "src/filters/Matte.h"
#include "tests/filters/Tools.h"
#include "tests/support/Pictures.h"
#include "tests/support/Profiles.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/RenderTargets.h>

namespace TovixGDI {
namespace {

using TovixPixels::Channel;

class Export : public WithFilters {
protected:
    // Default settings for saving this bitmap in the given format; a depth of -1 leaves the choice
    // to the filters. EXPECT is needed, since ASSERT can't be used in a function that returns a
    // value.
    tagExportInfo Suiting(const CBitmap& bitmap, const GUID& format, int bitsPerPixel = -1) const {
        tagExportInfo settings;
        EXPECT_TRUE(filters.DefaultExportSettings(settings, format, &bitmap, bitsPerPixel,
                                                  CompressionPreset::Default, false));
        return settings;
    }
};

TEST_F(Export, AlphaSurvivesWhereTheFormatHoldsIt) {
    // Fading has an opaque, a half transparent and a clear third, each 15 pixels wide. The same
    // pixels go into 16-bit grey with alpha and into 64 bits.
    const auto greys = MakePtr<CMonoBitmap>(45, 37, 16, Kernel::ColourOrder::GreyAlpha);
    const auto deep  = MakePtr<CLtBitmap>(CSize(45, 37), 64);
    Kernel::CopyPixels(*greys, *Fading());
    Kernel::CopyPixels(*deep, *Fading());
    deep->SetTransparent(true);

    const auto session = TCClassPropertySession::Create();
    filters.GetProperties(session->CreateProperty("filters"));
    // The second pass repeats the saving after the filters have read back their own properties,
    // which must not change how alpha is kept.
    for (const bool afterReading : {false, true}) {
        if (afterReading)
            filters.SetProperties(session->GetFork("filters", false));
        std::vector<Workshop::Sight>         sights;
        std::vector<std::array<unsigned, 3>> alphas;
        // A row holds the alpha expected in the middle and in the last third. GIF knows just clear
        // and opaque pixels, so half turns opaque; where clear is 255 as well, the picture is laid
        // on white. The number keeps the file names apart.
        for (int                  number = 0;
             const CPtr<CBitmap>& source : std::array<CPtr<CBitmap>, 3>{Fading(), greys, deep})
            for (const auto& [extension, half, clear] : {std::tuple("png", 128u, 0u),
                                                         {"tif", 128, 0},
                                                         {"wdp", 128, 0},
                                                         {"jp2", 128, 0},
                                                         {"gif", 255, 0},
                                                         {"bmp", 255, 255},
                                                         {"jpg", 255, 255}}) {
                sights.push_back({std::to_string(number++) + "." + extension, *photo});
                alphas.push_back({255, half, clear});
                ASSERT_TRUE(
                    filters.Save(source.get(), shop.Name(sights.back().name), -1, CompressionPreset::Least));
            }
        for (size_t i = 0; const View& seen : shop.SeeAll(sights)) {
            SCOPED_TRACE(sights[i].name);
            const auto colours = ColoursOf(seen);
            ASSERT_FALSE(colours.empty());
            // Pixels 7, 22 and 37 are the middles of the thirds in the first row.
            for (int third = 0; third < 3; ++third)
                EXPECT_NEAR(Channel(colours[7 + 15 * third], 3), alphas[i][third], 1); // 16 bits are rounded
            if (alphas[i][1] == 255) {
                EXPECT_GE(Channel(colours[22], 1), 127u); // half of it white
            }
            // The index moves on here, at its last use, so a check that needs the alphas of this
            // picture has to stand above.
            if (alphas[i++][2] == 255) {
                EXPECT_GE(Channel(colours[40], 1), 250u); // on white
            }
        }
    }
}

TEST_F(Export, APageInInksIsSavedWithTheProfileThatItsColoursHavePassed) {
    const auto press = MakePtr<CGDIColourTransform>();
    press->SetLogColSpaceCmyk(u"default_cmyk.icc");
    press->SetDestinationProfile(u"default_cmyk.icc", true);
    const CRect     page(0, 0, 20, 20);
    const CGDIBrush red(RGB(200, 30, 40));

    // The page is drawn twice, on two kinds of drawing surface with the same transform and brush,
    // and both bitmaps must save alike.
    CBitmapRC context(RC_ColourOrder::Cmyk);
    context.SetColourTransform(press.get());
    ASSERT_TRUE(context.Create(page.Size(), CBitmapRC::Depth32));
    const CBrushSession session(&context, red);
    context.Rectangle(page);

    BitmapRenderTarget target;
    target.Create(page.Size(), BitmapRenderPixelFormat::Cmyka, BitmapRenderBlendFormat::Opaque);
    target.SetColourTransform(press.get());
    target.BeginDraw();
    target.DrawRectangle(page, &red, nullptr);
    EXPECT_EQ(target.EndDraw(), BitmapRenderTarget::Success);

    for (const CPtr<CBitmap>& drawn : {context.GetBitmap(), target.GetBitmap()}) {
        const CString tiff = shop.Name("page.tif"), png = shop.Name("page.png");
        ASSERT_TRUE(filters.Save(drawn.get(), tiff) && filters.Save(drawn.get(), png));
        const auto inks = filters.Load(tiff), colours = filters.Load(png);
        ASSERT_TRUE(inks && colours);
        // The TIFF keeps the inks and takes the profile they were made with. PNG has no inks, so
        // there the colours are led back to RGB and must come within 5 levels of the brush.
        EXPECT_TRUE(TovixICM::HaveSameBytes(inks->GetProfile(), press->GetCMYKProfile()));
        const std::vector<BYTE> levels = Levels(*colours);
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(levels[i], (std::array{200, 30, 40})[i], 5);
    }
}

TEST_F(Export, APageInAWiderRgbIsSavedWithItsProfileAndOneInSrgbWithout) {
    const char16_t *adobe = u"compatibleWithAdobeRGB1998.icc", *srgb = u"sRGB.icc";
    const CRect     page(0, 0, 20, 20);
    const CGDIBrush green(RGB(60, 160, 70));
    // Working space, device space and the red expected of the green brush. From sRGB to the wider
    // space 60 becomes 102, since the same green needs more red there. Between equal spaces it
    // stays 60. The other way the green lies outside sRGB, and its red is cut off at 0.
    for (const auto& [working, device, level] :
         {std::tuple(srgb, adobe, 102), {adobe, adobe, 60}, {srgb, srgb, 60}, {adobe, srgb, 0}}) {
        const auto wide = MakePtr<CGDIColourTransform>();
        wide->SetLogColSpaceRgb(working);
        wide->SetDestinationProfile(device, false);

        CBitmapRC context;
        context.SetColourTransform(wide.get());
        ASSERT_TRUE(context.Create(page.Size(), CBitmapRC::Depth32));
        const CBrushSession session(&context, green);
        context.Rectangle(page);

        BitmapRenderTarget target;
        target.Create(page.Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        target.SetColourTransform(wide.get());
        target.BeginDraw();
        target.DrawRectangle(page, &green, nullptr);
        EXPECT_EQ(target.EndDraw(), BitmapRenderTarget::Success);

        for (const CPtr<CBitmap>& drawn : {context.GetBitmap(), target.GetBitmap()}) {
            ASSERT_TRUE(filters.Save(drawn.get(), shop.Name("page.png")));
            const auto saved = filters.Load(shop.Name("page.png"));
            EXPECT_NEAR(RedOf(saved->GetColAtPixel(5, 5)), level, 2);
            // Comparing the pointers is enough, as a row holds the very pointers declared above. A
            // page in sRGB must come back without a profile.
            EXPECT_TRUE(TovixICM::HaveSameBytes(saved->GetProfile(),
                                                device == adobe ? wide->GetRGBProfile() : nullptr));
        }
    }
}

TEST_F(Export, ATransparentEntryBecomesAlphaOrTheMatte) {
    // Both entries are black, so nothing but the index tells the clear right half from the opaque
    // left one.
    constexpr RGBQUAD twoBlacks[2] = {};
    CLtBitmap         source;
    ASSERT_TRUE(source.CreateWithPalette(32, 16, 8, twoBlacks, 2, Kernel::ColourOrder::Bgr,
                                         Kernel::BitmapOrigin::Top));
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 32; ++x)
            source.GetView().Row(y)[x] = x / 16;
    source.SetTransparentColour(PALETTEINDEX(1));

    // The flag tells whether alpha is kept at that format and depth. Where it isn't, the clear
    // half must turn white.
    for (const auto& [format, depth, clear] : {std::tuple(FormatId::HdPhoto, -1, true),
                                               {FormatId::Jpeg2000, -1, true},
                                               {FormatId::Png, 32, true},
                                               {FormatId::Jpeg, -1, false},
                                               {FormatId::Bmp, 24, false},
                                               {FormatId::Bmp, -1, false},
                                               {FormatId::FaxG4, 1, false}}) {
        SCOPED_TRACE(ToUtf8(filters.GetExtensionFromGuid(format)));
        Filter::RawData file;
        ASSERT_TRUE(filters.Save(static_cast<CBitmap*>(&source), file, format, depth,
                                 CompressionPreset::Least, false));
        const auto colours = ColoursOf(filters.Load(file->GetBytes(), nullptr)->GetSourceView());
        EXPECT_EQ(colours[0], 0xFF000000);
        EXPECT_EQ(clear ? Channel(colours[31], 3) : colours[31], clear ? 0 : 0xFFFFFFFF);
    }
}

TEST_F(Export, APictureOfFewColoursHasAShortPalette) {
    CLtBitmap   button(CSize(60, 20), 32);
    const CRect middle(10, 8, 50, 12), hole(0, 0, 5, 5);
    button.Clear(0xFFCC6600);
    Kernel::ClearImage(button, 0xFFFFFFFF, &middle);
    for (const bool transparent : {false, true}) {
        if (transparent)
            Kernel::ClearImage(button, 0, &hole);
        button.SetTransparent(transparent);
        for (const GUID& format : {FormatId::Gif, FormatId::Png}) {
            Filter::RawData file;
            ASSERT_TRUE(filters.Save(static_cast<CBitmap*>(&button), file, format, 8,
                                     CompressionPreset::Default, false));
            // 256 entries of three bytes would take 768 bytes alone, so a file under 200 bytes
            // shows that the palette was cut to the few colours in use.
            EXPECT_LT(file->GetSize(), 200u);
            EXPECT_EQ(Difference(PictureOf(*filters.Load(file->GetBytes(), nullptr)), PictureOf(button)), 0);
        }
        const auto file = TovixIMG::LibGif::GetCodec().Encode(PictureOf(button));
        EXPECT_LT(file->GetSize(), 120u);
    }
}

TEST_F(Export, APaletteLiesOnTheMatte) {
    const auto    source   = BitmapOf(test::Picture(Layout::Rgb32, {0xFF102030, 0x80000000, 0x00123456}), 32);
    tagExportInfo settings = Suiting(*source, FormatId::Gif);
    settings.matte         = RGB(255, 0, 255);
    const auto exported    = [&](const CBitmap& bitmap) {
        return ColoursOf(FilterManager::CreateExportBitmap(&bitmap, &settings, nullptr)->GetSourceView());
    };
    // Half transparent black on magenta leaves 255 - 128 = 127 in red and blue, so 0xFF7F007F, and
    // turns opaque. The clear pixel keeps alpha 0, which is what a value below 1 << 24 means,
    // until transparency is switched off and the matte shows.
    EXPECT_THAT(exported(*source), testing::ElementsAre(0xFF102030, 0xFF7F007F, testing::Lt(1u << 24)));
    settings.SetTransparent(false);
    EXPECT_THAT(exported(*source), testing::ElementsAre(0xFF102030, 0xFF7F007F, 0xFFFF00FF));

    // A key colour and a transparent entry are transparency too.
    settings.SetFormat(Formats::Pal4);
    for (const int depth : {24, 8}) {
        const auto keyed = BitmapOf(test::Picture(Layout::Rgb24, {0x102030, 0x0000FF}), 24);
        keyed->SetColourDepth(depth);
        // RGB(255, 0, 0) is 0x0000FF, the second pixel. At 24 bits it acts as a key colour, at 8
        // bits as a palette entry, so the depth has to be set first.
        keyed->SetTransparentColour(RGB(255, 0, 0));
        settings.SetTransparent(true);
        EXPECT_THAT(exported(*keyed), testing::ElementsAre(0xFF102030, testing::Lt(1u << 24)));
        settings.SetTransparent(false);
        EXPECT_THAT(exported(*keyed), testing::ElementsAre(0xFF102030, 0xFFFF00FF));
    }

    const auto beyond = BitmapOf(test::Picture(Layout::Rgb24, {0}), 8); // the entries in use
    beyond->CreateWithPalette(1, 1, 8, beyond->GetPalette(), 2, Kernel::ColourOrder::Bgr, {});
    // The pixel and the transparent index are both 5, though the palette has two entries; the
    // pixel must still come out as the matte. Transparency is off since the end of the loop.
    beyond->Clear(PALETTEINDEX(5));
    beyond->SetTransparentColour(PALETTEINDEX(5));
    EXPECT_THAT(exported(*beyond), testing::ElementsAre(0xFFFF00FF));
}

TEST_F(Export, TransparencyThatIsSwitchedOffLiesOnTheMatteInEveryLayout) {
    const auto colours = BitmapOf(test::Picture(Layout::Rgb32, {0xFF102030, 0x00123456}), 32);
    const auto indexed = BitmapOf(test::Picture(Layout::Rgb24, {0x102030, 0}), 24);
    // Copied before the depth changes, so that keyed stays at 24 bits with a key colour while
    // indexed gets a palette with a transparent entry.
    const auto keyed   = indexed->Clone();
    indexed->SetColourDepth(8);
    for (CBitmap* const bitmap : std::initializer_list<CBitmap*>{indexed.get(), keyed.get()})
        bitmap->SetTransparentColour(0);
    for (const auto& source : std::initializer_list<CPtr<CBitmap>>{colours, indexed, keyed})
        for (const GUID& format :
             {FormatId::Png, FormatId::Tiff, FormatId::Jpeg2000, FormatId::HdPhoto, FormatId::Gif}) {
            SCOPED_TRACE(ToUtf8(filters.GetExtensionFromGuid(format)) +
                         std::to_string(source->GetBitsPerPixel()));
            tagExportInfo settings = Suiting(*source, format);
            // JPEG 2000 and HD Photo can lose detail, and the colours below are compared exactly.
            settings.SetToNoCompression();
            settings.SetTransparent(false);
            settings.matte = RGB(255, 0, 255);
            Filter::RawData file;
            ASSERT_TRUE(filters.Save(source.get(), file, format, &settings));
            const auto loaded = filters.Load(file->GetBytes(), nullptr);
            EXPECT_THAT(ColoursOf(loaded->GetSourceView()), testing::ElementsAre(0xFF102030, 0xFFFF00FF));
        }
}

TEST_F(Export, BetweenInksAndColoursTheProfilesLead) {
    // The expected numbers come from transicc, the command line tool of Little CMS: -t1 asks for
    // the relative colorimetric intent and -b for black point compensation, which the filters have
    // to match.
    const std::string toScreen = "-t1 -b -i " + pressProfile + " -o " + screenProfile;
    const std::string toPress  = "-t1 -b -i " + screenProfile + " -o " + pressProfile;
    const auto        agree    = [](const std::vector<double>& expected, const CBitmap& made) {
        const auto levels = Levels(made);
        EXPECT_THAT(expected, testing::Pointwise(testing::DoubleNear(1.5),
                                                           std::vector<double>(levels.begin(), levels.end())));
    };
    tagExportInfo settings;
    settings.SetFormat(Formats::Cmyk32);
    settings.profile = Kernel::RefRawData::Load(FromUtf8(pressProfile));
    ASSERT_TRUE(filters.Save(photo.get(), shop.Name("press.tif"), FormatId::Tiff, &settings));
    const auto inks = filters.Load(shop.Name("press.tif"));
    agree(Transicc(toPress, Levels(*photo), 3, 4), *inks);

    // Saved, loaded for a caller without inks, and looked at
    ASSERT_TRUE(filters.Save(inks.get(), shop.Name("screen.png")));
    tagImportInfo wanted;
    wanted.SetRgbOnly(true);
    Filter::Previews previews;
    filters.GetPreview(shop.Name("press.tif"), previews, photo->Size());
    // Starts from the inks as loaded and not from the photo, so that rounding in the first
    // conversion doesn't count again. Four ways back to colours are held against this one list:
    // two saved PNG files, a load that wants RGB, and the preview.
    const auto expected = Transicc(toScreen, Levels(*inks), 4, 3);
    agree(expected, *filters.Load(shop.Name("screen.png")));

    // Also what its own filter has loaded, for a caller without wishes
    const auto plain =
        filters.ImportFilterFromGuid(FormatId::Tiff)->Load(shop.Name("press.tif"), nullptr, nullptr);
    ASSERT_TRUE(filters.Save(plain.get(), shop.Name("plain.png")));
    agree(expected, *filters.Load(shop.Name("plain.png")));
    agree(expected, *filters.Load(shop.Name("press.tif"), GUID(), true, &wanted));
    agree(expected, *previews.at(0));
}

TEST_F(Export, APictureKeepsItsProfile) {
    shop.Put("photo.png", BytesOf(Saved(*photo, FormatId::Png)));
    shop.Run("convert photo.png -profile " + wideProfile + " wide.jpg");
    const auto wide = filters.Load(shop.Name("wide.jpg"));
    for (const std::string name : {"a.png", "a.tif", "a.jpg"}) {
        ASSERT_TRUE(filters.Save(wide.get(), shop.Name(name)));
        // The profile is written to standard output, and cmp stays silent when it equals the
        // original byte for byte, so an empty answer means success.
        EXPECT_EQ(shop.Run("convert " + name + " icc:- | cmp - " + wideProfile), "") << name;
    }
}

TEST_F(Export, NoOpaquePixelTurnsTransparentInAnyPalette) {
    const auto source = Fading(90, 60);
    for (const PaletteType palette : {PaletteType::WebSafe, PaletteType::Optimised, PaletteType::Grey})
        for (const auto format : {Formats::Pal1, Formats::Pal4, Formats::Pal8}) {
            tagExportInfo settings;
            settings.SetFormat(format);
            settings.SetPalette(palette);
            settings.SetDither(DitherMode::FloydSteinberg);
            const View exported =
                FilterManager::CreateExportBitmap(source.get(), &settings, nullptr)->GetSourceView();
            Show(exported, FormatA("export-palette-%d-%d", palette, format));
            int wrong = 0;
            // The clear third begins at x = 60 of 90. A pixel counts as wrong if it is clear left
            // of that or opaque right of it; half transparent ones must therefore come out opaque.
            for (int i = 0; const DWORD colour : ColoursOf(exported))
                wrong += (Channel(colour, 3) == 0) != (i++ % 90 >= 60);
            EXPECT_EQ(wrong, 0) << int(palette) << " " << format;
            EXPECT_FALSE(FilterManager::CreateExportBitmap(photo.get(), &settings, nullptr)->IsTransparent());
        }
}

TEST_F(Export, ALogoKeepsItsColourBesideTheTransparentEntry) {
    constexpr COLORREF black = 0, white = 0xFFFFFF, red = RGB(255, 0, 0);
    // The rim shows around the plate as a border one pixel wide with an alpha of 100, whose colour
    // mixes with the matte and competes for the few entries of the palette.
    const CRect        rim(4, 4, 36, 20), plate(5, 5, 35, 19);
    for (const COLORREF ink : {black, white, red})
        for (const auto format : {Formats::Pal1, Formats::Pal4, Formats::Pal8})
            for (const PaletteType palette :
                 {PaletteType::WebSafe, PaletteType::Optimised, PaletteType::Grey, PaletteType::GreyOnly})
                for (const DitherMode dither :
                     {DitherMode::None, DitherMode::Ordered, DitherMode::FloydSteinberg})
                    for (const COLORREF matte : {white, COLORREF(RGB(0, 128, 0))}) {
                        // Red can't stay red among greys. The comparison relies on Grey and
                        // GreyOnly having the highest numbers of the four palettes.
                        if (ink == red && palette >= PaletteType::Grey)
                            continue;
                        SCOPED_TRACE(FormatA("%06X: format %d, palette %d, dither %d, matte %06X", ink,
                                             format, palette, dither, matte));
                        CLtBitmap logo(CSize(40, 24), 32);
                        logo.Clear(0);
                        logo.Clear(100u << 24 | ink, &rim);
                        logo.Clear(255u << 24 | ink, &plate);
                        logo.SetTransparent(true);
                        tagExportInfo settings;
                        settings.SetFormat(format);
                        settings.SetPalette(palette);
                        settings.SetDither(dither);
                        settings.matte      = matte;
                        const auto exported = FilterManager::CreateExportBitmap(&logo, &settings, nullptr);
                        // With one bit and the web palette no entry is red, so black takes its
                        // place.
                        const bool fixed    = format == Formats::Pal1 && palette == PaletteType::WebSafe;
                        EXPECT_EQ(Seen(*exported, 0, 0) >> 24, 0u);
                        EXPECT_EQ(Seen(*exported, 20, 12), 0xFF000000 | (fixed && ink == red ? black : ink));
                    }
}

// A sign on a plate, or the plate alone, and nothing around it
TEST_F(Export, AtOneBitALogoStaysReadable) {
    // One bit leaves two entries, and transparency would use up one of them. A cream sign on a
    // brown plate needs both, so the corner turns opaque and sign and plate differ. A plain opaque
    // plate needs one colour, so the corner can stay clear. With a half transparent plate the
    // corner is opaque too, and the sign must differ from it.
    constexpr COLORREF brown = RGB(150, 80, 20), cream = RGB(250, 240, 230);
    const CRect        plate(4, 4, 36, 20), sign(10, 8, 30, 16);
    for (const GUID& format : {FormatId::Gif, FormatId::Png})
        for (const auto& [ink, rim, around, differs] : {std::tuple(cream, 255u, 255u, CPoint(5, 5)),
                                                        {brown, 128, 255, CPoint()},
                                                        {brown, 255, 0, CPoint()}}) {
            CLtBitmap logo(CSize(40, 24), 32);
            logo.Clear(0);
            logo.Clear(rim << 24 | brown, &plate);
            logo.Clear(0xFF000000 | ink, &sign);
            logo.SetTransparent(true);
            Filter::RawData file;
            ASSERT_TRUE(filters.Save(static_cast<CBitmap*>(&logo), file, format, 1,
                                     CompressionPreset::Default, false));
            const auto saved = filters.Load(file->GetBytes(), nullptr);
            EXPECT_EQ(Channel(Seen(*saved, 0, 0), 3), around);
            EXPECT_NE(Seen(*saved, 20, 12), Seen(*saved, differs.x, differs.y));
        }
}

TEST(Matte, DeepColoursKeepTheirDepth) {
    const View view = test::Picture(Layout::Rgb64, {0xFFFF'0001'0002'0003, 0x00FF'0000'0000'0000, 0});
    EXPECT_TRUE(ScanPartialAlpha(view));
    FlattenOntoMatteParams params{RGB(255, 255, 255), true};
    // The matte's 0xFF counts as 0xFF00 at 16 bits, as the clear pixel shows. The pixel with alpha
    // 0x00FF keeps 0xFF00 / 0xFFFF of it, which ends as 0xFE01. The opaque pixel keeps its low
    // bytes 1, 2 and 3, which a detour through 8 bits would lose.
    FlattenOntoMatte(view, params);
    EXPECT_EQ(WordsOf(view), (Words{0xFFFF'0001'0002'0003, 0xFFFF'FE01'FE01'FE01, 0xFFFF'FF00'FF00'FF00}));
    EXPECT_FALSE(params.foundTransparent || ScanPartialAlpha(view));
}

TEST_F(Export, SixteenBitsAChannelStay) {
    const auto deep = BitmapOf(Photograph(45, 37), 48);
    for (const std::string name : {"deep.tif", "deep.png"}) {
        ASSERT_TRUE(filters.Save(deep.get(), shop.Name(name)));
        EXPECT_EQ(shop.Run("identify -format %z " + name), "16");
    }

    // The switch is static and returns its old value, which is put back right after loading,
    // before a failed ASSERT can leave the test.
    const bool before = FilterManager::SetAllow16bps(true);
    shop.Run("convert -depth 16 -size 40x30 gradient:black-white grey.png");
    const auto grey = filters.Load(shop.Name("grey.png"));
    FilterManager::SetAllow16bps(before);
    for (const std::string name : {"again.tif", "again.png"}) {
        ASSERT_TRUE(filters.Save(grey.get(), shop.Name(name)));
        // identify gives depth and channels, where 1.0 may follow gray. compare writes the number
        // of differing pixels to the error stream, hence 2>&1, and that must be 0.
        EXPECT_THAT(shop.Run("identify -format '%z %[channels] ' " + name + "; compare -metric AE grey.png " +
                             name + " null: 2>&1"),
                    testing::MatchesRegex("16 gray( *1\\.0)? 0"))
            << name;
    }
}

TEST_F(Export, WhiteIsWhiteAtSixteenBitsToo) {
    CLtBitmap bitmap(CSize(8, 8), 24);
    bitmap.Clear(RGB(255, 128, 1));
    for (const std::string name : {"wide.tif", "wide.png"}) {
        ASSERT_TRUE(filters.Save(&bitmap, shop.Name(name), 48));
        // A byte is widened by the factor 257: 255 becomes 65535, 128 becomes 32896 and 1 becomes
        // 257. A mere shift would make white 65280.
        EXPECT_THAT(shop.Run("convert " + name + " -depth 16 txt:"), HasSubstr("(65535,32896,257)"));
    }
}

TEST_F(Export, ALocalBitmapIsCopied) {
    const CLtBitmap local(*photo);
    tagExportInfo   settings;
    settings.SetFormat(Formats::Bgr24);
    // No conversion is needed, but the returned pointer owns its bitmap and must not come to own
    // one on the stack, so pixels are compared here and not addresses.
    EXPECT_TRUE(*FilterManager::CreateExportBitmap(&local, &settings, nullptr) == local);
}

// Red and green of one mean
TEST_F(Export, ColoursThatDifferBecomeGreysThatDiffer) {
    // Both colours have the mean (200 + 40 + 40) / 3, about 93. Weighted by brightness, red gives
    // 0.299 x 200 + 0.701 x 40 = 88 or 0x58, and green 0.587 x 200 + 0.413 x 40 = 134 or 0x86.
    const auto    source = BitmapOf(test::Picture(Layout::Rgb24, {0x2828C8, 0x28C828}), 24);
    tagExportInfo settings;
    settings.SetPalette(PaletteType::Grey);
    for (const auto format : {Formats::Grey8, Formats::Pal8}) {
        settings.SetFormat(format);
        const View greys =
            FilterManager::CreateExportBitmap(source.get(), &settings, nullptr)->GetSourceView();
        EXPECT_THAT(ColoursOf(greys), testing::ElementsAre(0xFF585858, 0xFF868686));
    }
    ASSERT_TRUE(source->SetColourDepth(8)); // a palette of colours does not stay
    const View greys = FilterManager::CreateExportBitmap(source.get(), &settings, nullptr)->GetSourceView();
    EXPECT_THAT(ColoursOf(greys), testing::ElementsAre(0xFF585858, 0xFF868686));
}

TEST_F(Export, InksKeepResolutionAndAlpha) {
    const auto source = Fading();
    source->SetResolution(300, 200);
    tagExportInfo settings;
    settings.SetFormat(Formats::Cmyka40);
    const auto inks = FilterManager::CreateExportBitmap(source.get(), &settings, nullptr);
    EXPECT_EQ(inks->GetAlphaAtPixel(20, 0), 128);
    EXPECT_EQ(inks->GetYResolution(), 200);
    settings.SetFormat(Formats::Cmyk32);
    // Inks that are already there come back as the same object, alpha included, although the
    // format asked for has none.
    EXPECT_EQ(FilterManager::CreateExportBitmap(inks.get(), &settings, nullptr), inks);
    EXPECT_EQ(FilterManager::CreateExportBitmap(source.get(), &settings, nullptr)->GetColAtPixel(40, 0), 0u);
}

TEST_F(Export, CompressionsReachTheFile) {
    // With isIndex the number is a place in the format's list, otherwise a value: 2 is PackBits as
    // a place and no compression as a value. A place below the list, such as -5, still saves, at
    // quality 100. The folders don't exist at first, so Save has to make them. The equals signs
    // around %Q keep 71 from matching part of another number.
    for (const auto& [name, compression, isIndex, command, says] :
         {std::tuple("a.tif", 1, true, "tiffinfo", "LZW"),
          {"a.tif", 2, true, "tiffinfo", "PackBits"},
          {"a.tif", 2, false, "tiffinfo", "Scheme: None"},
          {"a.tif", 10000, false, "tiffinfo", "LZW"},
          {"a.faxg4", 1, true, "tiffinfo", "Group 4"},
          {"a.jpg", 30, false, "identify -format =%Q=", "=71="},
          {"a.jpg", 7, true, "identify -format =%Q=", "=61="},
          {"a.jpg", -5, true, "identify -format =%Q=", "=100="},
          {"a.jpg", 10003, false, "identify -format =%Q=", "=100="}}) {
        const std::string path = std::string("new/folder/") + name;
        ASSERT_TRUE(filters.Save(photo.get(), shop.Name(path), -1, compression, isIndex));
        EXPECT_THAT(shop.Run(command + (" " + path)), HasSubstr(says));
    }
}

TEST_F(Export, ATypedCompressionIsTheOneOfTheList) {
    const auto sizeOf = [&](int compression, bool isIndex) {
        Filter::RawData file;
        EXPECT_TRUE(filters.Save(photo.get(), file, FormatId::Jpeg2000, -1, compression, isIndex));
        return file->GetSize();
    };
    // The value 30 belongs to index 6 of the list, so both ways must give the same file size;
    // higher values give smaller files.
    EXPECT_EQ(sizeOf(30, false), sizeOf(6, true));
    EXPECT_EQ(sizeOf(0, false), sizeOf(0, true));
    EXPECT_LT(sizeOf(100, false), sizeOf(30, false));
}

TEST_F(Export, ATargetSizeIsMetOrTheStepsEnd) {
    const auto    large    = BitmapOf(Photograph(200, 150), 24);
    tagExportInfo settings = Suiting(*large, FormatId::HdPhoto);
    const auto    size     = [&] {
        EXPECT_TRUE(filters.Save(large.get(), shop.Name("a.wdp"), FormatId::HdPhoto, &settings));
        return int(shop.Get("a.wdp").size());
    };
    settings.targetFileSize = size() / 2;
    const int met           = size();
    EXPECT_LT(met, settings.targetFileSize);
    // No picture fits into one byte, so the search goes to its last step and saves that. This is
    // the compression 85, as the final comparison shows with the target switched off by 0.
    settings.targetFileSize = 1;
    const int least         = size();
    EXPECT_LT(least, met);
    settings.targetFileSize = 0;
    settings.SetCompression(85, false);
    EXPECT_EQ(size(), least);
}

TEST_F(Export, AFailedSaveLeavesTheOldFile) {
    const std::vector<BYTE> old{1, 2, 3};
    const CCMYKBitmap       inks(4, 4, 32);
    // JPEG stores width and height in 16 bits, so 70000 pixels are too many.
    const CLtBitmap         tooWide(CSize(70000, 1), 24);
    shop.Put("a.jpg", old);
    EXPECT_FALSE(filters.Save(&tooWide, shop.Name("a.jpg")));
    EXPECT_FALSE(filters.Save(&inks, shop.Name("a.jpg"), -1, CompressionPreset::Off));
    const tagExportInfo settings;
    EXPECT_FALSE(filters.Save(filters.ImportFilterFromGuid(FormatId::Pcx), shop.Name("a.jpg"), photo.get(),
                              &settings));
    // Three refusals in a row must leave the old bytes untouched, so a save may not empty its
    // target before it knows that there is something to write.
    EXPECT_EQ(shop.Get("a.jpg"), old);
}

TEST_F(Export, TheLogTellsOnceWhyNothingWasSaved) {
    const CLtBitmap     tooWide(CSize(70000, 1), 24), none;
    const CCMYKBitmap   inks(4, 4, 32);
    const tagExportInfo settings;
    Filter::RawData     file;
    // An ordinary file of this name keeps file/a.png from being created below it.
    shop.Put("file", {});
    std::string log;
    // A bar ends each line, and the pattern in refuses allows a single bar, so a second message
    // about one failure fails as well. The save has run before refuses is entered, since its
    // result is an argument.
    Host().log         = [&](std::string_view line) { log.append(line) += "|"; };
    const auto refuses = [&](bool saved, const std::string& cause) {
        EXPECT_FALSE(saved);
        EXPECT_THAT(std::exchange(log, {}), testing::MatchesRegex("[^|]*" + cause + "[^|]*[|]"));
    };
    refuses(filters.Save(photo.get(), shop.Name("a.webp")), "/a.webp is not saved: no filter");
    refuses(filters.Save(photo.get(), file, GUID(), &settings), "A picture is not saved: no filter");
    refuses(filters.Save(static_cast<CBitmap*>(nullptr), shop.Name("a.png")),
            "/a.png is not saved: there is no");
    refuses(filters.Save(photo.get(), shop.Name("a.png"), FormatId::Png, nullptr), "there are no settings");
    refuses(filters.Save(&none, shop.Name("a.png")), "/a.png is not saved: it has no pixels");
    refuses(filters.Save(&tooWide, shop.Name("a.jpg")), "/a.jpg is not saved: .* 70000 x 1 pixels");
    refuses(filters.Save(&inks, shop.Name("a.jpg"), -1, CompressionPreset::Off), "/a.jpg is not saved: inks");
    refuses(filters.Save(photo.get(), shop.Name("file/a.png")), "A file is not written: .*/file/a.png");
    refuses(filters.Save(filters.ImportFilterFromGuid(FormatId::Pcx), file, photo.get(), &settings),
            "its format is only read");
    EXPECT_TRUE(filters.Save(photo.get(), shop.Name("a.png")) && filters.Save(&inks, shop.Name("a.tif")));
    EXPECT_EQ(log, "");
    // An odd depth here, and a missing profile below, cost a remark in the log and not the file.
    EXPECT_TRUE(filters.Save(photo.get(), shop.Name("a.jpg"), 90));
    EXPECT_THAT(std::exchange(log, {}), testing::MatchesRegex("90 bits a pixel [^|]*no quality[|]"));
    EXPECT_TRUE(filters.Save(&inks, shop.Name("a.png")));
    // The function refers to the local string, so it has to be taken out before the test ends.
    Host().log = nullptr;
    EXPECT_THAT(log, testing::MatchesRegex(".*/a.png is not saved whole: its inks have no profile[^|]*[|]"));
}

TEST_F(Export, PicturesInsideTrees) {
    const auto      session = TCClassPropertySession::Create();
    IClassProperty* node    = session->CreateProperty("fork");
    const auto      large   = BitmapOf(Photograph(401, 302), 24);
    const CLtBitmap deep(CSize(3, 3), 48);
    ASSERT_TRUE(FilterManager::AddImageProperty(node, "few", photo.get(), FormatId::Png, 4, 1));
    ASSERT_TRUE(AddImageProperty(node, "deep", deep, FormatId::Png, 1));
    session->streaming = true;
    ASSERT_TRUE(FilterManager::AddImageProperty(node, "streamed", large.get(), FormatId::Jpeg, -1, 20));

    int width = 0;
    // The tree holds a quarter of the width: 401 / 4 = 100 in whole pixels. The picture is read at
    // 400 x 300, the largest multiples of four within 401 x 302.
    EXPECT_TRUE(CP_LoadType(node->GetChild("streamed"), "Width", width) && width == 100);
    CPtr<CBitmap> read;
    EXPECT_TRUE(FilterManager::GetImageProperty(node, "streamed", read) && read->Size() == CSize(400, 300));
    EXPECT_TRUE(FilterManager::GetImageProperty(node, "few", read) && read->GetBitsPerPixel() == 4);
    // At this point read still holds the picture from before; a name that isn't there must also
    // empty it.
    EXPECT_FALSE(FilterManager::GetImageProperty(node, "missing", read) || read);
    EXPECT_EQ(GetImageProperty(node, "deep")->GetBitsPerPixel(), 48);
}

TEST_F(Export, PicturesInsideArchives) {
    CMemFile        file;
    CPtr<CBitmap>   none;
    CPtr<CLtBitmap> picture  = photo;
    // Stores or loads the same two pictures, depending on the mode and in one order, because an
    // archive is read as it was written. Closing it flushes the bytes before the length is taken.
    const auto      exchange = [&](auto mode) {
        file.Seek(0, SEEK_SET);
        CArchive archive(&file, mode);
        FilterManager::SerializeImage(archive, none, FormatId::Png, -1, 1);
        FilterManager::SerializeImage(archive, picture, FormatId::Png, -1, 1);
        archive.Close();
    };
    exchange(CArchive::store);
    EXPECT_EQ(file.GetLength(), 4 + 5 + 4 + Saved(*photo, FormatId::Png)->GetSize());
    // Swaps the roles: none now holds a picture and picture nothing, so loading has to empty the
    // one and fill the other.
    none = std::exchange(picture, nullptr);
    exchange(CArchive::load);
    EXPECT_FALSE(none);
    EXPECT_EQ(Difference(PictureOf(*picture), PictureOf(*photo)), 0);
}

} // namespace
} // namespace TovixGDI
