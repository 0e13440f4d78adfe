/*
 * Sends bitmaps through an archive or an XML property tree and compares what comes back with what
 * went in. Store and Load cover the archive, ToXml and FromXml the tree, and BothWays runs both
 * for one bitmap. Lossless formats must return the same pixels, while lossy ones are held to a
 * mean squared error. The remaining tests cover streamed properties, which may come back enlarged,
 * files written by DebugSave, and damaged archives.
 */
#include "TovixGDI/Codecs.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/ImageProperty.h"
#include "tests/bitmaps/Samples.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"

// Bitmaps that travel as real picture files

namespace TovixGDI {
namespace {

// Stored needs a default constructor, because reading fills an existing object. A failed read is
// only recorded, and the object is returned all the same, so later checks may fail as a
// consequence.
template <class Stored>
CPtr<Stored> ThroughTree(const Stored& original) {
    const auto read = MakePtr<Stored>();
    EXPECT_TRUE(FromXml(*read, ToXml(original)));
    return read;
}

std::array<CPtr<CLtBitmap>, 2> BothWays(const CLtBitmap& bitmap) {
    return {Load<CLtBitmap>(Store(bitmap)), ThroughTree(bitmap)};
}

CPtr<CLtBitmap> MakePhoto(int depth) {
    const auto photo = MakePtr<CLtBitmap>(96, 64, depth, Bgr);
    Kernel::CopyPixels(*photo, test::Photograph(96, 64));
    return photo;
}

// A file knows nothing of the order of rows and channels in memory, and has no 5-6-5. Such bitmaps come back
// top row first, blue first and in 24 bits, with the same colours; all others are equal in every respect.
TEST(PictureFiles, EveryLayoutReadsBackEqual) {
    // At a width of 13 a row of 1-bit pixels ends inside a byte and a 24-bit row takes 39 bytes,
    // so mistakes in row padding show up.
    for (const auto& [name, sample] : MakeSamples(13, 6)) {
        const auto bitmap = boost::dynamic_pointer_cast<CLtBitmap>(sample);
        if (!bitmap || dynamic_cast<CLtBitmapDisposable*>(bitmap.get()))
            continue;
        SCOPED_TRACE(name);
        const TovixPixels::LayoutInfo layout = Describe(bitmap->GetIteratorType());
        bitmap->SetTransparent(layout.alpha);
        // The two values differ, so that exchanged axes would be noticed.
        bitmap->SetResolution(300, 72);
        // PNG cannot hold CMYK, so the ink layouts travel as TIFF.
        bitmap->SetContainerFormat(bitmap->IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png);

        const bool packed   = layout.bitsPerPixel == 16 && layout.model != TovixPixels::Model::Grey;
        const auto expected = MakePtr<CLtBitmap>(13, 6, packed ? 24 : layout.bitsPerPixel,
                                                 bitmap->IsRGB() ? Bgr : bitmap->GetColourOrder());
        Kernel::CopyPixels(*expected, *bitmap);
        expected->SetContainerFormat(bitmap->GetContainerFormat());
        for (const auto& read : BothWays(*bitmap)) {
            EXPECT_TRUE(*read == *expected);
            // Equality with the source itself is expected only where nothing had to be rearranged:
            // not packed, not red first, and top row first.
            EXPECT_EQ(*read == *bitmap, !packed && !bitmap->IsRGB() && bitmap->GetBitmapOrigin() == Top);
            EXPECT_EQ(ColoursOf(*read), ColoursOf(*bitmap));
            EXPECT_EQ(read->IsTransparent(), layout.alpha);
            EXPECT_EQ(CSize(read->GetXResolution(), read->GetYResolution()), CSize(300, 72));
        }
    }
}

TEST(PictureFiles, PalettesAndTransparentColoursComeBack) {
    // Entries 0 and 2 have the same colour, but only entry 2 is transparent. Pixel 0 must stay
    // opaque, so the index has to survive; finding the entry again by its colour could pick the
    // wrong one.
    const auto indexed = MakeIndexed(3, 1, 4, {0x112233, 0x445566, 0x112233}, {0, 1, 2});
    const auto grey = MakeLt(2, 1, 8, {7, 9}, Grey), keyed = MakeLt(2, 1, 24, {0x010203, 0x040506});
    indexed->SetTransparentColour(PALETTEINDEX(2));
    grey->SetTransparentColour(RGB(9, 9, 9));
    keyed->SetTransparentColour(RGB(4, 5, 6));
    for (const auto& bitmap : {indexed, grey, keyed})
        for (const auto& read : BothWays(*bitmap)) {
            COLORREF before = 0, after = 1;
            EXPECT_TRUE(*read == *bitmap);
            EXPECT_TRUE(bitmap->GetTransparencyColour(before) && read->GetTransparencyColour(after));
            EXPECT_EQ(after, before);
            EXPECT_EQ(ColoursOf(*read), ColoursOf(*bitmap));
        }

    // The top bytes are 0, but the bitmap was never marked transparent, so it has to read as
    // opaque. Word 0x010203 is red 1, green 2, blue 3, and ColoursOf puts red lowest: 0xFF030201.
    const auto unusedAlpha = MakeLt(2, 1, 32, {0x010203, 0x040506});
    for (const auto& read : BothWays(*unusedAlpha))
        EXPECT_THAT(ColoursOf(*read), ElementsAre(0xFF030201, 0xFF060504));
}

TEST(PictureFiles, ATreeKeepsTheBitmapsOwnFormatUnlessThatLosesMoreThanDetail) {
    using namespace ContainerFormat;
    const auto veiled = MakePhoto(32);
    veiled->SetAlphaToValue(100);
    const auto fewColours = MakePhoto(24);
    fewColours->SetColourDepth(4);
    // Each row gives the bitmap, the format it asks for and the format expected in the tree. JPEG
    // has no alpha and no palette, and GIF holds at most 256 colours, so those rows fall back to
    // PNG. The rows with veiled share one object, which is why its format is set anew just before
    // each round trip.
    const std::tuple<CPtr<CLtBitmap>, GUID, GUID> cases[] = {
        {MakePhoto(24), Jpeg, Jpeg},   {MakePhoto(24), Bmp, Bmp},
        {MakePhoto(8), Gif, Gif},      {veiled, Tiff, Tiff},
        {veiled, HdPhoto, HdPhoto},    {veiled, Jpeg, Png},
        {MakePhoto(24), Gif, Png},     {veiled, Psd, Png},
        {fewColours, Jpeg, Png},       {MakePhoto(48), Tiff, Tiff},
        {MakePhoto(48), Jpeg2000, Png}};
    for (const auto& [bitmap, own, stored] : cases) {
        bitmap->SetContainerFormat(own);
        const auto read = ThroughTree(*bitmap);
        EXPECT_EQ(read->GetContainerFormat(), stored);
        // JPEG and HD Photo may differ by a mean squared error of up to 20; everything else must
        // match exactly.
        EXPECT_LE(test::MeanSquaredError(*read, *bitmap), stored == Jpeg || stored == HdPhoto ? 20 : 0);
        EXPECT_EQ(read->GetAlphaAtPixel(5, 5), bitmap->GetAlphaAtPixel(5, 5));
    }
}

TEST(PictureFiles, AMipMapKeepsItsOriginalExactlyAndItsOtherLevelsNearly) {
    for (const int depth : {8, 24, 32}) {
        const auto photo = MakePhoto(depth);
        photo->SetAlphaToValue(100);
        const MipMap map(photo, MipMap::DefaultSmallestSubMapSize, ResampleOption::Smooth);
        const auto   read = ThroughTree(map);
        ASSERT_EQ(read->GetMaxMipMapLevel(), map.GetMaxMipMapLevel());
        EXPECT_TRUE(*read->GetOriginalBitmap() == *photo);
        // Level 0 was compared exactly above. The smaller levels are stored as HD Photo and need
        // only come close, but the alpha of the first pixel, the top byte of its colour, must be
        // unchanged.
        for (unsigned level = 1; level <= map.GetMaxMipMapLevel(); ++level) {
            const auto before = map.GetBitmap(level), after = read->GetBitmap(level);
            ASSERT_EQ(after->Size(), before->Size());
            EXPECT_EQ(after->GetContainerFormat(), ContainerFormat::HdPhoto);
            EXPECT_LE(test::MeanSquaredError(*after, *before), 30) << depth << " bits, level " << level;
            EXPECT_EQ(ColoursOf(*after)[0] >> 24, ColoursOf(*before)[0] >> 24);
        }
    }
}

TEST(PictureFiles, AStreamedPictureIsEnlarged) {
    const auto      session = TCClassPropertySession::Create();
    IClassProperty* node    = session->CreateProperty("main");
    ASSERT_TRUE(AddImageProperty(node, "image", *MakePhoto(24), ContainerFormat::Png, 0));
    // The mark is set after the picture has been stored, so the enlarging seen here happens on
    // reading: 96 by 64 becomes 384 by 256, four times each way.
    CP_SaveType(node->GetChild("image"), "Streamed", true);
    EXPECT_EQ(GetImageProperty(node, "image")->Size(), CSize(384, 256));
}

TEST(PictureFiles, AStreamedPageOfTwoColoursKeepsItsLines) {
    const auto page = MakeIndexed(64, 64, 1, {0xFFFFFF, 0}, Words(64 * 64, 0));
    // The lines lie at y = 2, 10 and so on to 58, which makes 8 dark rows out of 64. The mean
    // brightness should therefore be 7/8, or 0.875; if the lines were lost it would be 1. The sum
    // is divided by 64 * 64, so the page must also come back in its own size.
    for (int y = 2; y < 64; y += 8) {
        const CRect line(0, y, 64, y + 1);
        page->Clear(0, &line);
    }
    const auto session   = TCClassPropertySession::Create();
    session->streaming   = true;
    IClassProperty* node = session->CreateProperty("main");
    ASSERT_TRUE(AddImageProperty(node, "image", *page, ContainerFormat::Png, 0));
    double light = 0;
    for (const DWORD colour : ColoursOf(*GetImageProperty(node, "image")))
        light += colour & 255;
    EXPECT_NEAR(light / (64 * 64) / 255, 7 / 8.0, 0.02);
}

TEST(PictureFiles, DebugSaveChoosesTheFormatByNameAndInks) {
    const test::TempFolder folder;
    const auto             photo = MakePhoto(32);
    photo->SetAlphaToValue(51);
    // Without an extension the content decides: alpha alone becomes a grey PNG and inks become a
    // TIFF. An extension decides regardless of case, and an unknown one is refused without leaving
    // a file, since the listing below has just three entries. That listing needs ImageMagick's
    // identify on the machine.
    EXPECT_TRUE(photo->DebugSave(folder.Name("a"), CBitmap::AlphaOnly));
    EXPECT_TRUE(photo->DebugSave(folder.Name("b.JPG"), CBitmap::ColourOnly));
    EXPECT_TRUE(CCMYKBitmap(2, 2, 32).DebugSave(folder.Name("c")));
    EXPECT_FALSE(photo->DebugSave(folder.Name("d.txt")));
    EXPECT_EQ(test::Run("identify -format '%m %[colorspace] ' " + folder.Path("*")).output,
              "PNG Gray JPEG sRGB TIFF CMYK ");
}

TEST(PictureFilesHostile, ADamagedArchiveLoadsOrThrows) {
    int refused = 0;
    // Any exception other than CArchiveException leaves the lambda and fails the test. The count
    // at the end makes sure that most of the damage is really noticed and not loaded without
    // complaint.
    test::ForEachDamaged(Store(*MakeLt(2, 1, 24, {1, 2})), 300, [&](const std::vector<BYTE>& bytes) {
        try {
            Load<CLtBitmap>(bytes);
        } catch (const CArchiveException&) {
            ++refused;
        }
    });
    EXPECT_GT(refused, 200);
}

} // namespace
} // namespace TovixGDI
