/*
 * Checks what importing makes of a file: its format, frames, orientation, colours, layout,
 * previews, clipping path and log lines. Most tests have command line tools write a file into the
 * shop, load it through the shared filters and compare the result with what another program sees
 * or with a second load. PSD files with chosen resources are put together byte by byte instead.
 * The tagImportInfo given to a load carries wishes in and findings out, so its settings last into
 * the next load that uses it. Tests that set the log hook or the size limit reset them at their
 * end, as these outlive the picture and the file.
 */
#include "platform/base/ByteWriter.h"
#include "src/colour/ColourProfile.h"
#include "src/resources/BitmapResource.h"
#include "src/winmetafile/GDIMetafile.h"
#include "tests/filters/Tools.h"
#include "tests/support/Profiles.h"
#include "tests/support/Stored.h"
#include "tests/support/WideDocument.h"

#include <TovixGDI/Metafiles.h>

#include <regex>

namespace TovixGDI {
namespace {

// Gives each test a fresh photo.png, written from the 45 by 37 pixel photo, as the source for
// other files.
class Import : public WithFilters {
protected:
    Import() { shop.Put("photo.png", BytesOf(Saved(*photo, FormatId::Png))); }

    // The empty GUID names no format, so the file's bytes have to tell it. What the import finds
    // out, such as the original size, is in wanted afterwards.
    CPtr<CBitmap> Load(const std::string& name, tagImportInfo& wanted) {
        return filters.Load(shop.Name(name), GUID(), true, &wanted);
    }
};

TEST_F(Import, AnyFileIsFoundByItsBytes) {
    using namespace FormatId;
    int told = 0;
    filters.AddListener([&](CBitmap&) { ++told; });
    for (const auto& [coder, format] : {std::pair("PNG", Png),
                                        {"BMP", Bmp},
                                        {"TIFF", Tiff},
                                        {"JP2", Jpeg2000},
                                        {"PSD", Psd},
                                        {"PCX", Pcx},
                                        {"SUN", SunRaster},
                                        {"TGA", Targa}}) {
        SCOPED_TRACE(coder);
        // The prefix decides what is written, whatever the name says, so each file has the wrong
        // extension, gif.
        shop.Run(std::string("convert photo.png -orient TopLeft ") + coder + ":wrong.gif");
        told = 0;
        // Both loads are done before the first check, once from a path and once from bytes with
        // the misleading extension. Two loads thus give the one call that is expected below.
        for (const auto& loaded :
             {filters.Load(shop.Name("wrong.gif")), filters.Load(shop.Get("wrong.gif"), u"gif", 0)}) {
            ASSERT_TRUE(loaded);
            EXPECT_EQ(loaded->GetContainerFormat(), format);
            EXPECT_EQ(Difference(PictureOf(*loaded), PictureOf(*photo)), 0);
        }
        EXPECT_EQ(told, 1); // not of a file for which all were tried

        ImageInfo image;
        // With the last argument true the wrong extension makes the question fail. Without it the
        // content answers.
        EXPECT_FALSE(filters.GetInfo(shop.Name("wrong.gif"), image, nullptr, nullptr, true));
        ASSERT_TRUE(filters.GetInfo(shop.Name("wrong.gif"), image));
        EXPECT_EQ(image.format, format);
        EXPECT_EQ(image.fileSize, shop.Get("wrong.gif").size());
    }
    EXPECT_FALSE(filters.Load(shop.Name("missing.png")));
    // PNG bytes that are asked for as GIF are refused here, not loaded as what they are.
    EXPECT_FALSE(filters.Load(shop.Get("photo.png"), Gif, true, 0));
}

// But not of smaller copies
TEST_F(Import, FramesAndPagesAreCounted) {
    shop.Run("convert photo.png photo.png photo.png a.gif; convert photo.png photo.png b.tif;"
             "convert photo.png photo.png TIFF64:c.tif; convert photo.png ptif:d.tif");
    for (const auto& [name, count] :
         {std::pair("a.gif", 3), {"b.tif", 2}, {"c.tif", 2}, {"d.tif", 1}, {"photo.png", 1}}) {
        // The count has to be the same whether the file is named or held in memory.
        ImageInfo named, held;
        EXPECT_TRUE(filters.GetInfo(shop.Name(name), named) && filters.GetInfo(shop.Get(name), held));
        EXPECT_EQ(std::pair(named.frameCount, held.frameCount), std::pair(count, count)) << name;
    }
}

TEST_F(Import, AllOrientationsStandUpright) {
    for (const std::string name : {"TopLeft", "TopRight", "BottomRight", "BottomLeft", "LeftTop", "RightTop",
                                   "RightBottom", "LeftBottom"}) {
        SCOPED_TRACE(name);
        // The orientation is just a tag and the stored pixels stay as they are. The two densities
        // differ so that a turn which forgets to swap them is noticed.
        shop.Run("convert photo.png -density 300x100 -units PixelsPerInch -orient " + name + " a.tif");
        // Names that begin with Left or Right are those whose stored rows are columns of the
        // upright picture. There 45 by 37 becomes 37 by 45, and 300 by 100 dots become 100 by 300.
        const bool    swaps = name.starts_with("Left") || name.starts_with("Right");
        tagImportInfo wanted;
        const auto    loaded = Load("a.tif", wanted);
        EXPECT_EQ(Difference(PictureOf(*loaded), {shop.See("a.tif -auto-orient", *loaded)}), 0);
        EXPECT_EQ(wanted.GetOriginalSize(), swaps ? CSize(37, 45) : CSize(45, 37));
        EXPECT_EQ(wanted.GetOriginalRes(), swaps ? CSize(100, 300) : CSize(300, 100));
        EXPECT_EQ(loaded->GetXResolution(), wanted.GetOriginalRes().cx);
    }
    tagImportInfo wanted;
    // The file left from the loop is the LeftBottom one, which would come as 37 by 45 if its tag
    // were followed.
    wanted.SetOverrideExifRotate(TovixIMG::Orientation::Upright);
    EXPECT_EQ(Load("a.tif", wanted)->Size(), CSize(45, 37));
    EXPECT_EQ(wanted.GetOriginalSize(), CSize(45, 37));
    // Ignoring wins over the override: a turn to the left would swap the sides, yet they stay 45
    // by 37.
    wanted.SetOverrideExifRotate(TovixIMG::Orientation::TurnLeft);
    wanted.SetIgnoreExifRotate(true);
    EXPECT_EQ(Load("a.tif", wanted)->Size(), CSize(45, 37));
}

// Answers with one profile for both RGB and CMYK, so a test must give it one with as many channels
// as its picture has. There is no ready working transform; a load gets the profile, or the
// transform from sRGB.
struct WorkingSpace : IColourManager {
    explicit WorkingSpace(const std::string& path) : profile(TovixICM::OpenMemory(ReadFile(path))) {}

    bool                            IsCMYKDocument() const override { return false; }
    CPtr<const CGDIColourTransform> GetWorkingTransform(bool, const CString&) const override {
        return nullptr;
    }
    HPROFILE   GetWorkingRGBProfile() const override { return profile; }
    HPROFILE   GetWorkingCMYKProfile() const override { return profile; }
    HTRANSFORM GetSpace0Transform() const override { return fromSrgb; }

    HPROFILE   profile;
    HTRANSFORM fromSrgb;
};

TEST_F(Import, ProfilesLeadIntoTheWorkingSpace) {
    // The channel count holds for both profiles of a case, as the levels are compared one to one.
    struct Case {
        std::string making, own, working;
        int         channels;
    };
    for (const auto& [making, own, working, channels] :
         {Case{"", profileFolder + "colord/AdobeRGB1998.icc", screenProfile, 3}, // version 4
          Case{"", profileFolder + "compatibleWithAdobeRGB1998.icc", screenProfile, 3},
          Case{"-colorspace CMYK", pressProfile, otherPress, 4}}) {
        SCOPED_TRACE(own);
        shop.Run("convert photo.png " + making + " -profile " + own + " a.jpg");
        WorkingSpace  colours(working);
        tagImportInfo wanted;
        wanted.SetColourManager(&colours);
        const auto converted = Levels(*Load("a.jpg", wanted));
        // Ignoring the profile yields the numbers as they are stored, which serve as input for the
        // other converter below. The profile's name is still reported, with a remark.
        wanted.SetIgnoreICCProfile(true);
        const auto stored = Levels(*Load("a.jpg", wanted));
        EXPECT_TRUE(wanted.GetICCProfileName().ends_with(u" (ignored)"));
        EXPECT_NE(converted, stored);
        // The transicc tool converts the stored levels with relative colorimetric intent and black
        // point compensation. The import has to come within one level of it.
        EXPECT_THAT(Transicc("-t1 -b -i " + own + " -o " + working, stored, channels, channels),
                    testing::Pointwise(testing::DoubleNear(1),
                                       std::vector<double>(converted.begin(), converted.end())));

        // With the file's own profile as working space there is nothing to convert, so the stored
        // levels must come back exactly. The wish to ignore has to be taken back first, or this
        // would prove nothing.
        colours.profile = TovixICM::OpenMemory(ReadFile(own));
        wanted.SetIgnoreICCProfile(false);
        EXPECT_EQ(Levels(*Load("a.jpg", wanted)), stored);
    }
}

TEST_F(Import, APalettesColoursAreConvertedToo) {
    test::WideDocument document;
    tagImportInfo      wanted;
    wanted.SetColourManager(&document);
    shop.Run("convert photo.png -profile " + screenProfile + " +dither -colors 200 PNG8:indexed.png");
    const auto indexed = Load("indexed.png", wanted);
    // The same picture without a palette. Converting the table's entries has to give the same
    // levels as converting each pixel, while the indexed one stays indexed.
    shop.Run("convert indexed.png PNG24:colours.png");
    EXPECT_EQ(indexed->GetIteratorType(), Layout::Pal8);
    EXPECT_EQ(Levels(*indexed), Levels(*Load("colours.png", wanted)));
    // Without a manager the levels differ, which shows that the equality above was not that of two
    // unconverted pictures.
    wanted.SetColourManager(nullptr);
    EXPECT_NE(Levels(*indexed), Levels(*Load("indexed.png", wanted)));
}

TEST_F(Import, APictureWithoutProfileIsSrgb) {
    WorkingSpace  colours(wideProfile);
    tagImportInfo wanted;
    wanted.SetColourManager(&colours);
    const auto byProfile = Levels(*Load("photo.png", wanted));
    EXPECT_EQ(wanted.GetICCProfileName(), u"(none)");
    EXPECT_NE(byProfile, Levels(*photo));

    // The exchange hands the profile to the transform and leaves null behind, so the next load has
    // just the ready transform to go by. It must give what the profile gave.
    colours.fromSrgb = TovixICM::Make(TovixICM::Srgb(), std::exchange(colours.profile, nullptr), nullptr,
                                      LCS_GM_IMAGES, NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
    EXPECT_EQ(Levels(*Load("photo.png", wanted)), byProfile);
}

// Cameras that are set to Adobe RGB may say so by one entry alone.
TEST_F(Import, APhotographThatOnlyNamesItsColoursHasThem) {
    // One flat colour at quality 100 loses little when it is compressed again for embedded.jpg,
    // and the tolerance of two levels covers that. In Exif, the index R03 stands for Adobe RGB.
    shop.Run("convert -size 16x16 xc:'rgb(60,160,70)' -quality 100 plain.jpg; cp plain.jpg named.jpg;"
             "exiftool -q -overwrite_original -InteropIndex=R03 -ColorSpace=Uncalibrated named.jpg;"
             "convert plain.jpg -profile " +
             profileFolder + "compatibleWithAdobeRGB1998.icc embedded.jpg");
    WorkingSpace  colours(screenProfile);
    tagImportInfo wanted;
    wanted.SetColourManager(&colours);
    const auto named = Levels(*Load("named.jpg", wanted)), embedded = Levels(*Load("embedded.jpg", wanted));
    EXPECT_THAT(
        std::vector<double>(named.begin(), named.end()),
        testing::Pointwise(testing::DoubleNear(2), std::vector<double>(embedded.begin(), embedded.end())));
    // Were the entry overlooked, named.jpg would come out like plain.jpg, which has the same
    // pixels.
    EXPECT_NE(named, Levels(*Load("plain.jpg", wanted)));
}

TEST_F(Import, PixelsComeAsTheCallerAllows) {
    struct Case {
        std::string                         making;
        std::function<void(tagImportInfo&)> wish;
        Layout                              layout;
    };
    const auto        usual   = [](tagImportInfo&) {};
    // A pointer to a member function fits the wish too, as std::function calls it on its first
    // argument.
    const auto        preview = &tagImportInfo::SetPreview;
    // The fading alpha grows from left to right: column 9 of 45 gets 9/45, or 0.2. The keyed
    // pictures have a rectangle that is wholly transparent and nothing in between.
    const std::string grey = "-colorspace Gray ", fading = "-alpha set -channel A -fx i/w +channel ",
                      keyed = "-fill red -draw 'rectangle 3,3 9,9' -transparent red ";
    // Sixteen bits come through just where allow16Bits is set, and are cut to eight otherwise. A
    // preview turns grey and palette pictures into 24 bits, or 32 if they have transparency; the
    // usual load keeps them compact.
    for (const auto& [making, wish, layout] : std::vector<Case>{
             {"PNG48:", usual, Layout::Bgr24},
             {"PNG48:", [](tagImportInfo& wanted) { wanted.allow16Bits = true; }, Layout::Bgr48},
             {grey + "-depth 16 TIFF:", usual, Layout::Grey8},
             {grey + "-depth 16 TIFF:", [](tagImportInfo& wanted) { wanted.allow16Bits = true; },
              Layout::Grey16},
             {grey + fading + "PNG:", usual, Layout::GreyA16},
             {grey + fading + "PNG:", preview, Layout::Bgr32},
             {grey + "JPEG:", preview, Layout::Bgr24},
             {grey + "PNG:", [](tagImportInfo& wanted) { wanted.forceAlpha = true; }, Layout::GreyA16},
             {keyed + "GIF:", usual, Layout::Pal8},
             {keyed + "GIF:", preview, Layout::Bgr32},
             {keyed + "-define png:color-type=2 PNG:", usual, Layout::Bgr32}}) {
        SCOPED_TRACE(making);
        shop.Run("convert photo.png " + making + "file");
        tagImportInfo wanted;
        wish(wanted);
        const auto loaded = Load("file", wanted);
        ASSERT_TRUE(loaded);
        EXPECT_EQ(int(loaded->GetIteratorType()), int(layout));
        // One level of difference is allowed, as going from sixteen bits to eight may round either
        // way.
        EXPECT_LE(Difference({loaded->GetSourceView()}, {shop.See("file", *loaded)}), 1);
    }

    shop.Run("convert photo.png -colorspace CMYK inks.jpg");
    tagImportInfo wanted;
    EXPECT_TRUE(dynamic_cast<CCMYKBitmap*>(Load("inks.jpg", wanted).get()));
    EXPECT_FALSE(filters.Load(shop.Name("inks.jpg"), -1, GUID(), true, 0));
    EXPECT_EQ(filters.Load(shop.Get("inks.jpg"), 8, GUID(), false, 0)->GetIteratorType(), Layout::Pal8);
    // The inks become RGB on request. This load goes straight to the JPEG filter, past the
    // manager, and index 1 halves the sides with the rest dropped: 45 by 37 becomes 22 by 18.
    wanted.SetRgbOnly(true);
    wanted.SetSubsamplingIndex(1);
    const auto reduced =
        filters.ImportFilterFromGuid(FormatId::Jpeg)->Load(shop.Name("inks.jpg"), &wanted, nullptr);
    EXPECT_TRUE(reduced->IsBGR() && reduced->IsSubSampled());
    EXPECT_EQ(reduced->GetContainerFormat(), FormatId::Jpeg);
    EXPECT_EQ(reduced->Size(), CSize(22, 18));
}

TEST_F(Import, Previews) {
    // The longer side fills the box and the other follows: 1000 by 10 is scaled by a tenth to 100
    // by 1. A size with an empty side comes back unchanged, without a division by it.
    EXPECT_EQ(Filter::GetThumbnailSize({1000, 10}, {100, 100}), CSize(100, 1));
    EXPECT_EQ(Filter::GetThumbnailSize({0, 50}, {100, 100}), CSize(0, 50));
    // The index is a power of two, and the reduced picture has to stay larger than the box. 4000
    // by 3300 divided by 32 is 125 by 103, and 64 would be too much. 300 can be halved to 150, but
    // 200 would become exactly 100, which is not enough.
    EXPECT_EQ(Filter::NearestSubsampleIndex({4000, 3300}, {100, 100}), 5);
    EXPECT_EQ(Filter::NearestSubsampleIndex({300, 300}, {100, 100}), 1);
    EXPECT_EQ(Filter::NearestSubsampleIndex({200, 200}, {100, 100}), 0);

    // The inks are a JPEG under a png name. One cut leaves 60 bytes of the photo, too few for a
    // picture; the other takes the end of the third GIF frame.
    shop.Run("convert -size 400x200 xc:red -colorspace CMYK JPEG:inks.png; convert photo.png a.jp2; "
             "convert -size 30x30 xc:red xc:blue xc:lime a.gif; head -c 60 photo.png > cut.png; "
             "head -c -10 a.gif > cut.gif");
    // A GIF gives one preview per frame and the cut one still gives its two whole frames. The JPEG
    // 2000 file gives none, even though it is undamaged.
    for (const auto& [name, count] :
         {std::pair("inks.png", 1u), {"a.gif", 3u}, {"cut.gif", 2u}, {"a.jp2", 0u}, {"cut.png", 0u}}) {
        Filter::Previews previews;
        filters.GetPreview(shop.Name(name), previews, {20, 20});
        ASSERT_EQ(previews.size(), count) << name;
        if (count) {
            // Even the 400 by 200 picture comes in the full size of the box, so the colour is
            // looked up in the middle.
            EXPECT_EQ(previews[0]->Size(), CSize(20, 20));
            EXPECT_GT(TovixPixels::Channel(Seen(*previews[0], 10, 10), 0), 200u);
            EXPECT_LT(TovixPixels::Channel(Seen(*previews[0], 10, 10), 1), 60u);
        }
    }
}

TEST_F(Import, PreviewsHaveTheColoursOfTheLoadedPictureAndNameTheirProfile) {
    shop.Run("convert photo.png -profile " + screenProfile + " wide.png; convert photo.png a.gif");
    WorkingSpace colours(wideProfile);
    for (const char* const name : {"wide.png", "a.gif"})
        for (const bool managed : {false, true}) {
            tagImportInfo wanted;
            wanted.SetColourManager(managed ? &colours : nullptr);
            const auto       whole = Load(name, wanted);
            Filter::Previews previews;
            // Previews are added to the list, not put in place of earlier ones. The first box has
            // the photo's own size, so entry 0 is unscaled and can be compared level by level with
            // the loaded picture.
            for (const CSize box : {photo->Size(), CSize(30, 30)})
                filters.GetPreview(shop.Name(name), previews, box, &wanted);
            EXPECT_EQ(Levels(*previews.at(0)), Levels(*whole)) << name << managed;
            for (const auto& preview : previews)
                EXPECT_TRUE(TovixICM::HaveSameBytes(preview->GetProfile(), whole->GetProfile()));
        }
}

TEST_F(Import, TheSizeLimitIsReported) {
    struct Reporting : Filters {
        void ReportImageSizeLimit(const CString&) override { ++reports; }
        int  reports = 0;
    } manager;
    const auto file = shop.Get("photo.png");
    // The limit counts pixels and is itself allowed: 45 times 37 is 1665, which passes at 1665 and
    // is refused and reported once at 1664.
    FilterManager::SetImageSizeLimit(45 * 37);
    EXPECT_TRUE(manager.Load(file, FormatId::Png, nullptr));
    FilterManager::SetImageSizeLimit(45 * 37 - 1);
    EXPECT_FALSE(manager.Load(file, FormatId::Png, nullptr));
    EXPECT_EQ(manager.reports, 1);
    ImageInfo vast;
    // 65536 squared is 2 to the 32nd, which would be 0 in 32 bits and pass as small. The product
    // has to be made in a wider type.
    vast.width = vast.height = 65536;
    EXPECT_TRUE(FilterManager::IsOverSizeLimit(vast));
    // The limit belongs to the class and not to this manager, so it would hold for later tests
    // too.
    FilterManager::SetImageSizeLimit(0);
}

TEST_F(Import, APackedBitmapWithAPaletteAmongAModulesResources) {
    // The resource that is added below is not withdrawn, so the module and the bytes are static
    // and outlive the test.
    static const Module      module;
    static std::vector<BYTE> file;
    shop.Run("convert photo.png -colors 16 BMP3:a.bmp");
    file = shop.Get("a.bmp");
    // A bitmap resource lacks the 14 bytes of the file header, which would tell where the pixels
    // begin. The loader has to work that out from the info header and the palette.
    AddResource(&module, 7, "BITMAP", std::span(file).subspan(14));
    const auto loaded = filters.Load(&module, 7, "BITMAP", 24, GUID());
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetBitsPerPixel(), 24);
    EXPECT_EQ(Difference(PictureOf(*loaded), {shop.See("a.bmp", *loaded)}), 0);
    EXPECT_FALSE(filters.Load(&module, 8, "BITMAP", -1, GUID()));
}

// Writes numbers with the high byte first, as PSD files have them, and builds the resources and
// path records of such files.
struct Big : ByteWriter {
    // The size is lowered before the shift: 0x0102 in two bytes is shifted by 8 for the 1, then by
    // 0 for the 2.
    Big& Put(int64_t value, int size) {
        while (size-- > 0)
            U8(value >> 8 * size);
        return *this;
    }
    Big& Text(std::string_view text) {
        Bytes({reinterpret_cast<const BYTE*>(text.data()), text.size()});
        return *this;
    }
    // The name has a length byte before it and is filled up to an even length with it: an empty
    // name takes two bytes, "cut" takes four. The data's size is written without the filling byte
    // that may follow.
    void Resource(int id, std::string_view name, const ByteWriter& data) {
        Text("8BIM").Put(id, 2).Put(name.size(), 1).Text(name).PadTo(2);
        Put(data.bytes.size(), 4).Bytes(data.bytes).PadTo(2);
    }
    // Path records have 26 bytes each. The first tells the kind and the number of knots and is
    // filled with 22 zeros; a knot has its kind in two bytes and six numbers of four.
    void Subpath(bool closed, int knots, double shift) {
        Put(closed ? 0 : 3, 2).Put(knots, 2).Zeros(22);
        for (int knot = 0; knot < knots; ++knot) {
            Put(closed ? 2 : 5, 2);
            // Coordinates are parts of the picture's side with 24 bits behind the point, so 0.5 is
            // written as 8388608. The remainder stays below 0.7 and the shifts go up to 0.2, so
            // points lie inside the picture. They are irregular, so that mixed up axes or handles
            // show: knot 0, number 1 with shift 0.1 gives 0.511.
            for (int number = 0; number < 6; ++number)
                Put(int((shift + std::fmod(0.137 * (knot * 6 + number) * (number + 2), 0.7)) * (1 << 24)), 4);
        }
    }
};

// Makes the smallest useful PSD: one grey channel of eight bits, 100 high and 200 wide. After the
// resources come an empty layer section of 4 bytes, 2 bytes for uncompressed data, and 20000 black
// pixels.
std::vector<BYTE> PsdWith(const Big& resources) {
    Big file;
    file.Text("8BPS").Put(1, 2).Put(0, 6).Put(1, 2).Put(100, 4).Put(200, 4).Put(8, 2).Put(1, 2).Put(0, 4);
    file.Put(resources.bytes.size(), 4).Bytes(resources.bytes).Zeros(4 + 2 + 200 * 100);
    return file.bytes;
}

TEST_F(Import, ThePsdClippingPathHasThePointsThatOthersSee) {
    Big outline, other, name;
    // A record of kind 6 comes before the subpaths. It holds no points and must not end the
    // reading.
    outline.Put(6, 2).Zeros(24);
    outline.Subpath(true, 3, 0.1);
    outline.Subpath(true, 4, 0.2);
    other.Subpath(false, 2, 0.05);
    name.Put(3, 1).Text("cut");
    // Resource 2999 names the clipping path and may come before or after the paths, so the choice
    // cannot be made until both are read.
    for (const bool nameFirst : {false, true}) {
        Big resources;
        resources.Resource(1000, "odd", Big().Text("x"));
        if (nameFirst)
            resources.Resource(2999, "", name);
        resources.Resource(2000, "other", other);
        resources.Resource(2001, "cut", outline);
        if (!nameFirst)
            resources.Resource(2999, "", name);
        shop.Put("a.psd", PsdWith(resources));

        tagImportInfo wanted;
        // The picture is asked for at half size, but the points are compared with those in the
        // full 200 by 100.
        wanted.SetSubsamplingIndex(1);
        ASSERT_TRUE(Load("a.psd", wanted) && wanted.GetClipArea());
        std::vector<double> ours, theirs;
        // Both subpaths of the outline are closed and that of the other path is open, so this also
        // tells that the right path was taken.
        for (const T2DDblCurve& curve : wanted.GetClipArea()->curves) {
            EXPECT_TRUE(curve.IsClosed());
            for (const T2DDblPoint point : curve.points)
                ours.insert(ours.end(), {point.x, point.y});
        }
        // ImageMagick writes the second path resource, which is the outline, as SVG with pixel
        // coordinates.
        std::string svg = shop.Run("identify -format '%[8BIM:1999,2998:#2]' a.psd");
        // What comes before the path data holds numbers as well, such as the picture's size, and
        // has to go. The pattern knows no signs, which is enough because no point is negative.
        svg.erase(0, svg.find(" d=\""));
        const std::regex number("[0-9.]+");
        for (std::sregex_iterator at(svg.begin(), svg.end(), number), end; at != end; ++at)
            theirs.push_back(std::stod(at->str()));
        EXPECT_THAT(ours, testing::Pointwise(testing::DoubleNear(0.01), theirs));
    }
}

TEST_F(Import, TheClippingPathTurnsWithThePicture) {
    Big path, resources;
    path.Put(0, 2).Put(2, 2).Zeros(22); // from a quarter to a half across, and to three quarters down
    // The height is written before the width. The three points of a knot are the same, so the
    // lines are straight and the box is exact: 0.25 of 200 and of 100 give 50 and 25, 0.5 and 0.75
    // give 100 and 75.
    for (const auto& [x, y] : {std::pair(0.25, 0.25), {0.5, 0.75}}) {
        path.Put(2, 2);
        for (int i = 0; i < 3; ++i)
            path.Put(int(y * (1 << 24)), 4).Put(int(x * (1 << 24)), 4);
    }
    resources.Resource(2000, "cut", path);
    resources.Resource(2999, "", Big().Put(3, 1).Text("cut"));
    shop.Put("a.psd", PsdWith(resources));

    for (const bool embed : {false, true}) {
        BitmapResource picture;
        ASSERT_TRUE(picture.Create(shop.Name("a.psd"), embed, nullptr) && picture.GetBitmap(true));
        const auto box = [&] {
            picture.GetBitmap(true);
            const T2DDblRect area = picture.GetClipArea()->curves.at(0).GetBBox();
            return CRect(ToInt(area.left), ToInt(area.top), ToInt(area.right), ToInt(area.bottom));
        };
        EXPECT_EQ(box(), CRect(50, 25, 100, 75));
        // A turn to the right takes a point (x, y) to (height - y, x). With a height of 100, the
        // rows 25 to 75 become the columns 25 to 75, and the columns 50 to 100 become the rows.
        picture.ExifRotateRight();
        EXPECT_EQ(box(), CRect(25, 50, 75, 100));
        // The picture is now 100 by 200, so the rows 50 to 100 become the columns 100 to 150.
        picture.ExifRotateRight();
        EXPECT_EQ(box(), CRect(100, 25, 150, 75));
        picture.ExifRotateLeft();
        picture.ExifRotateLeft();
        EXPECT_EQ(box(), CRect(50, 25, 100, 75));
    }

    // It goes with the file's next version, though the picture has been through an archive.
    BitmapResource picture;
    ASSERT_TRUE(picture.Create(shop.Name("a.psd"), false, nullptr) && picture.GetBitmap(true));
    const auto bytes = AsObject(picture);
    // The file reads straight from the bytes, so these have to stay until the archive is read.
    CMemFile   archived(bytes.data(), bytes.size());
    const auto opened = CArchive(&archived, CArchive::load).ReadShared<BitmapResource>();
    ASSERT_TRUE(opened->GetBitmap(true) && opened->GetClipArea());
    // The new version has no path at all, so a clip area that is still there after the update
    // would be the old one.
    shop.Put("a.psd", PsdWith(Big()));
    for (BitmapResource* const each : {&picture, opened.get()}) {
        ASSERT_TRUE(each->UpdateLinked());
        EXPECT_FALSE(each->GetClipArea());
    }
}

TEST_F(Import, OddPathRecordsSpoilNoOthers) {
    Big path, resources;
    path.Subpath(true, 1, 0.1);
    // A record of an unknown kind but of the usual length is to be skipped, and the subpath behind
    // it still read.
    path.Put(99, 2).Zeros(24);
    path.Subpath(false, 3, 0.2);
    resources.Resource(2000, "cut", path);

    tagImportInfo wanted;
    ASSERT_TRUE(filters.Load(PsdWith(resources), &wanted));
    // A path alone does not clip. Some resource has to name it, which the next file does.
    EXPECT_FALSE(wanted.GetClipArea());
    resources.Resource(2999, "", Big().Put(3, 1).Text("cut"));
    ASSERT_TRUE(filters.Load(PsdWith(resources), &wanted));
    const auto& curves = wanted.GetClipArea()->curves;
    ASSERT_EQ(curves.size(), 2u);
    // Three knots have nine points, but an open curve needs neither the handle before its first
    // knot nor the one behind its last: 9 - 2 = 7.
    EXPECT_EQ(curves[1].points.size(), 7u);
    EXPECT_FALSE(curves[1].IsClosed());
}

TEST_F(Import, TheLogNamesPicturesThatAreNotWhole) {
    const std::string make = "convert -seed 1 -size 300x200 plasma:red-blue -quality 90 ";
    shop.Run(make + "whole.jpg; " + make + "middle.jpg; " + make + "-interlace JPEG progressive.jpg");
    // Overwrites 40 bytes from the middle on, which leaves the headers at the front as they were.
    const auto damage = [&](const char* name, auto byte) {
        auto file = shop.Get(name);
        for (size_t i = 0, middle = file.size() / 2; i < 40; ++i)
            file[middle + i] = BYTE(byte(i));
        shop.Put(name, file);
    };
    damage("middle.jpg", [](size_t i) { return i * 37 % 251; });              // it decodes, into too much
    // In JPEG data a 255 is followed by a 0 to tell it from a marker. These pairs are thus read as
    // one long run of ones and not as the end of the data.
    damage("progressive.jpg", [](size_t i) { return i % 2 == 0 ? 255 : 0; }); // no code has so many ones
    // Flips the lowest bit of one byte, counted from the start of the mark. In a PNG file the four
    // letters of a chunk's name are followed by its data, so the chunk's checksum no longer fits.
    const auto change = [&](const char* name, std::string_view mark, int behind) {
        auto       file  = shop.Get(name);
        const auto found = std::ranges::search(file, mark);
        ASSERT_FALSE(found.empty()) << name;
        found.begin()[behind] ^= 1;
        shop.Put(name, file);
    };
    const auto shorten = [&](const char* name) {
        auto file = shop.Get(name);
        file.resize(file.size() - 100);
        shop.Put(name, file);
    };
    shop.Run("convert -size 30x20 xc:none -fill red -draw 'rectangle 5,5 20,15' PNG8:clear.png");
    for (const char* const name : {"space.png", "space.jpg", "label.jpg", "space.tif"})
        shop.Run(make + "-profile " + wideProfile + " " + name);
    shop.Run(make + "-colors 50 -type Palette colours.tif");
    change("clear.png", "tRNS", 4);
    change("space.png", "iCCP", 40);
    // These four letters are the signature within an ICC profile, so the profile is still found
    // but is not valid. In label.jpg it is the name before the profile that is spoilt.
    change("space.jpg", "acsp", 0);
    change("label.jpg", "ICC_PROFILE", 3);
    shorten("space.tif");
    shorten("colours.tif"); // without them, its pixels mean nothing
    Big spots, masks;
    // Two records of 14 bytes, one per channel, with the kind at byte 12 of each. Kind 2 is a spot
    // colour and has to be told; kind 0 is a mere mask and must not be.
    for (const auto& [resources, kind] : {std::pair(&spots, 2), {&masks, 0}})
        resources->Resource(1007, "", Big().Zeros(12).U8(kind).Zeros(13).U8(kind).Zeros(1));
    shop.Put("spots.psd", PsdWith(spots));
    shop.Put("masks.psd", PsdWith(masks));

    // Phones put a film behind the picture.
    auto                       motion = shop.Get("whole.jpg");
    // The literal is split because the f of ftyp would otherwise be read as part of the
    // hexadecimal number. The length has to be given, as the text begins with a zero.
    constexpr std::string_view film   = {"\0\0\0\x18"
                                           "ftypmp42\0\0\0\0",
                                         16};
    motion.insert(motion.end(), film.begin(), film.end());
    shop.Put("motion.jpg", motion);

    std::string log;
    Host().log = [&](std::string_view line) { log.append(line) += "|"; };
    for (const char* name : {"whole.jpg", "motion.jpg", "middle.jpg", "progressive.jpg", "spots.psd",
                             "masks.psd", "clear.png", "space.png", "space.jpg", "label.jpg", "space.tif"})
        EXPECT_TRUE(filters.Load(shop.Name(name))) << name;
    EXPECT_FALSE(filters.Load(shop.Name("colours.tif")));
    Host().log = nullptr;
    // The pattern has to match the whole log in the order of loading. Nine lines for twelve files
    // means that whole.jpg, motion.jpg and masks.psd are passed over in silence.
    EXPECT_THAT(log, testing::MatchesRegex(
                         ".*/middle.jpg is not imported whole: part of it is damaged[|]"
                         ".*/progressive.jpg is not imported whole: part of it is damaged[|]"
                         ".*/spots.psd is not imported whole: it has spot colours .2., .*[|]"
                         ".*/clear.png is not imported whole: part of it is damaged[|]"
                         ".*/space.png is not imported whole: part of it is damaged[|]"
                         ".*/space.jpg is not imported whole: its ICC profile is damaged[|]"
                         ".*/label.jpg is not imported whole: part of it is damaged[|]"
                         ".*/space.tif is not imported whole: part of it is damaged[|]"
                         ".*/colours.tif is not imported: it is damaged, or of a kind that is not read[|]"));
}

TEST_F(Import, TheLogTellsOnceWhyAMetafileIsNone) {
    shop.Put("a.tmf", std::vector<BYTE>(40, 'x'));
    std::string log;
    Host().log         = [&](std::string_view line) { log.append(line) += "|"; };
    // Takes the log and empties it for the next call. The pattern lets no bar into the text, so a
    // second line for the same failure does not match.
    const auto refuses = [&](bool read, const std::string& cause) {
        EXPECT_FALSE(read);
        EXPECT_THAT(std::exchange(log, {}),
                    testing::MatchesRegex("[^|]* is not imported: " + cause + "[^|]*[|]"));
    };
    for (const auto& [name, cause] :
         {std::pair("a.tmf", "it is no"), {"none.tmf", "there is no such file"}}) {
        refuses(ImportMetafile(shop.Name(name)) != nullptr, cause);
        refuses(ImportMetafileAsBitmap(shop.Name(name)) != nullptr, cause);
        refuses(CGDIMetafile::ImportFile(shop.Name(name)) != nullptr, cause);
    }
    // Nothing at all gets the same answer as bytes of another kind.
    refuses(ImportMetafile(std::span<const BYTE>()) != nullptr, "it is no");
    refuses(filters.Load(shop.Name("a.tmf")) != nullptr, "its format is unknown");

    // Questions are none of its business.
    ImageInfo image;
    EXPECT_FALSE(filters.GetInfo(shop.Name("a.tmf"), image) || TMFGetMetaData(shop.Name("a.tmf")));
    CLtBitmap into;
    // A load that succeeds writes nothing either, although several filters may have been asked.
    // The log was emptied by the last refusal, so any line would come from here.
    EXPECT_TRUE(filters.Load(BytesOf(Saved(*photo, FormatId::Png)), into, GUID(), nullptr));
    Host().log = nullptr;
    EXPECT_EQ(log, "");
}

TEST_F(Import, GreysKeepTheirLevelsAndTellThem) {
    shop.Run("convert photo.png -colorspace Gray -profile /usr/share/color/icc/ghostscript/default_gray.icc "
             "a.png");
    WorkingSpace  colours(wideProfile);
    tagImportInfo wanted;
    wanted.SetColourManager(&colours);
    // The grey picture has a profile of its own and the manager a wide RGB one, yet the picture
    // has to stay grey with its stored levels.
    const auto grey = filters.Load(shop.Name("a.png"), {}, &wanted);
    ASSERT_TRUE(grey && grey->IsMono());
    EXPECT_TRUE(wanted.GetICCProfileName().starts_with(u"Artifex")) << "the wishes are heard";
    EXPECT_EQ(grey->GetColAtPixel(20, 10), Seen(*grey, 20, 10) & 0xFFFFFF);
    // Without this, two black answers would pass as equal.
    EXPECT_NE(grey->GetColAtPixel(20, 10), 0u);
    EXPECT_EQ(Levels(*grey), Levels(*filters.Load(shop.Name("a.png"))));
}

TEST_F(Import, AClearHdPhotoIsOpaqueOnlyForAHostThatExpectsBrokenOnes) {
    const auto clear = Fading();
    // Each pixel has an alpha of 0 while the picture is marked as transparent. Such a file may be
    // meant so or be a broken one, and the flag decides which.
    Kernel::SetAlpha(*clear, 0);
    clear->SetTransparent(true);
    const auto file = TovixIMG::LibHDP::GetCodec().Encode({clear->GetView()});
    for (const bool expected : {true, false}) {
        // The flag is shared by the whole program. The loop ends with false, and that is what
        // stays set.
        Filter::CheckForBrokenHdp = expected;
        EXPECT_EQ(Seen(*filters.Load(BytesOf(file), nullptr), 3, 3) >> 24, expected ? 255u : 0u);
    }
}

TEST_F(Import, IntoABitmapOfTheCallersAndAtADepth) {
    shop.Run("convert photo.png a.tif; convert photo.png -colorspace cmyk inks.tif");
    CLtBitmap own, refused;
    // A wrong format does not stop this load: the bytes are PNG and the bitmap says so afterwards.
    // The TIFF file below is refused for a bitmap of the caller's, even under its right format.
    ASSERT_TRUE(filters.Load(shop.Get("photo.png"), own, FormatId::Jpeg, nullptr));
    EXPECT_EQ(own.GetContainerFormat(), FormatId::Png);
    EXPECT_EQ(Difference(PictureOf(own), PictureOf(*photo)), 0);
    EXPECT_FALSE(filters.Load(shop.Get("a.tif"), refused, FormatId::Tiff, nullptr));

    EXPECT_EQ(filters.Load(shop.Name("a.tif"), 8, GUID(), true, 1)->GetBitsPerPixel(), 8);
    EXPECT_FALSE(filters.Load(shop.Name("inks.tif"), 24, GUID(), true, 0));

    // A preview of inks has their colours, and is opaque.
    Filter::Previews previews;
    Filter::ResizeForPreview(previews, filters.Load(shop.Name("inks.tif")).get(), {20, 20});
    // The sides keep their proportion: 37 times 20 / 45 is 16.4, so the height is 16.
    ASSERT_EQ(previews.at(0)->Size(), CSize(20, 16));
    EXPECT_FALSE(previews[0]->IsCMYK());
    EXPECT_EQ(Seen(*previews[0], 2, 2) >> 24, 255u);
    EXPECT_GT(TovixPixels::Channel(Seen(*previews[0], 0, 0), 2), 150u);
}

} // namespace
} // namespace TovixGDI
