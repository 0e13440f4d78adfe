/*
 * Checks that bitmaps and margins come back from an archive and from an XML property tree with
 * what they are meant to keep, and that false or damaged input is refused. Store and Load, ToXml
 * and FromXml make the round trips; LoadInto instead feeds Serialize an archive written field by
 * field, so that old layouts and lies can be tried. The tests that store a CLtBitmap keep a
 * RecordingCodecs alive meanwhile, since it registers itself when made and withdraws when
 * destroyed.
 */
#include "platform/objects/PropertyHelpers.h"
#include "tests/bitmaps/Samples.h"
#include "tests/support/Damage.h"

#include <zlib.h>

// Archives and property trees

namespace TovixGDI {
namespace {

// Closing the writing archive before the seek lets what it still buffers reach the file. The check
// at the end shows that Serialize took exactly what write put in; if Serialize throws, that check
// is skipped and the exception reaches the caller.
template <class Writer>
void LoadInto(CObject& object, Writer write) {
    CMemFile file;
    CArchive out(&file, CArchive::store);
    write(out);
    out.Close();
    file.Seek(0, SEEK_SET);
    CArchive in(&file, CArchive::load);
    object.Serialize(in);
    EXPECT_EQ(in.Left(), 0u);
}

// A packed length of 0 takes the place of the zlib stream; for a picture of 2 x 1 that reads as
// pixels of 0.
void WriteBlankPixels(CArchive& out, int width, int height, BYTE depth, BYTE order) {
    TCFF::SerializeSchema(out, 10, 10);
    out << width << height << depth << order << DWORD(0);
}

TEST(StoredBitmaps, MemoryBitmapsOfEveryLayoutReadBackEqual) {
    for (const auto& [name, bitmap] : MakeSamples(13, 6)) {
        if (!dynamic_cast<CMemoryBitmap*>(bitmap.get()))
            continue;
        SCOPED_TRACE(name);
        if (auto* inks = dynamic_cast<CCMYKBitmap*>(bitmap.get())) {
            inks->SetResolution(72.5f, 300.f);
            inks->SetInvertJpegs(false);
        }
        EXPECT_TRUE(*Load<CBitmap>(Store(*bitmap)) == *bitmap);

        // Load makes its object from the archive, but FromXml needs one to fill. The profile is
        // set after the archive check, so here only the tree has to carry it.
        const CPtr<CBitmap> read = bitmap->CreateInstance();
        bitmap->SetProfile(TovixICM::Srgb());
        ASSERT_TRUE(FromXml(*read, ToXml(*bitmap)));
        EXPECT_TRUE(TovixICM::HaveSameBytes(read->GetProfile(), TovixICM::Srgb()));
        EXPECT_TRUE(*read == *bitmap);
    }
    EXPECT_EQ(Load<CBitmap>(Store(CMemoryBitmapAlpha()))->Width(), 0);
}

TEST(StoredBitmaps, PixelsAreAPlainZlibStream) {
    CMemoryBitmap bitmap(2, 1, 24, Rgb);
    SetWords(bitmap, {0x030201, 0x060504});
    CMemFile file;
    CArchive out(&file, CArchive::store);
    bitmap.Serialize(out);
    out.Close();
    file.Seek(0, SEEK_SET);

    CArchive in(&file, CArchive::load);
    int32_t  width, height;
    BYTE     depth, order, pixels[6];
    TCFF::SerializeSchema(in, 10, 10);
    in >> width >> height >> depth >> order;
    EXPECT_EQ(std::tuple(width, height, depth, order), std::tuple(2, 1, 24, Rgb));
    std::vector<BYTE> packed(in.ReadCount(1));
    in.ReadAll(packed.data(), packed.size());
    // Two pixels of three bytes take 6 bytes, without padding at the end of the row. uncompress
    // gets room for just that, so a row padded to 8 would end in Z_BUF_ERROR. Words hold the
    // lowest byte first: 0x030201 is stored as 1, 2, 3.
    uLongf size = sizeof pixels;
    ASSERT_EQ(uncompress(pixels, &size, packed.data(), packed.size()), Z_OK);
    EXPECT_THAT(pixels, ElementsAre(1, 2, 3, 4, 5, 6));
}

TEST(StoredBitmaps, OldArchivesOfInks) {
    CCMYKBitmapTiff bitmap;
    // Set to false beforehand, so that the true found below can only come from reading the old
    // form.
    bitmap.SetInvertJpegs(false);
    // LoadInto wants nothing left over, so the null object and the number 7 must be read as well,
    // though no check looks at their values.
    LoadInto(bitmap, [](CArchive& out) {
        TCFF::SerializeSchema(out, 0, 1);
        TCFF::SerializeSchema(out, 0, 1);
        TCFF::SerializeSchema(out, 10, 10);
        WriteBlankPixels(out, 2, 1, 32, Cmyk);
        out.WriteObject(nullptr);
        out << int16_t(7);
    });
    EXPECT_THAT(WordsOf(bitmap), ElementsAre(0, 0));
    EXPECT_EQ(bitmap.GetXResolution(), 0);
    EXPECT_TRUE(bitmap.IsInvertJpegs());
    EXPECT_TRUE(*Load<CCMYKBitmapTiff>(Store(bitmap)) == bitmap);
}

TEST(StoredBitmaps, MainBitmapsTravelAsPictureFiles) {
    const RecordingCodecs codecs;
    for (const auto& [name, bitmap] : MakeSamples(5, 3))
        if (dynamic_cast<CLtBitmap*>(bitmap.get())) {
            SCOPED_TRACE(name);
            EXPECT_TRUE(*Load<CLtBitmap>(Store(*bitmap)) == *bitmap);
            CLtBitmap read;
            bitmap->SetProfile(TovixICM::Srgb());
            ASSERT_TRUE(FromXml(read, ToXml(*bitmap)));
            EXPECT_TRUE(TovixICM::HaveSameBytes(read.GetProfile(), TovixICM::Srgb()));
            EXPECT_TRUE(read == *bitmap);
            EXPECT_EQ(codecs.requests.back().first,
                      bitmap->IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png);
        }
    EXPECT_FALSE(Load<CLtBitmap>(Store(CLtBitmap()))->IsValid());
}

TEST(StoredBitmaps, AMainBitmapUsesItsOwnFormatWhileThatCanHoldIt) {
    RecordingCodecs codecs;
    const auto      bitmap = MakeLt(1, 1, 24, {5});
    EXPECT_FALSE(bitmap->CheckOriginalRequired());
    bitmap->SetContainerFormat(ContainerFormat::HdPhoto);
    bitmap->SetSerializeQuality(80);
    EXPECT_TRUE(bitmap->CheckOriginalRequired());
    ToXml(*bitmap);
    codecs.refused = ContainerFormat::HdPhoto;
    ToXml(*bitmap);
    // Two calls to ToXml leave two entries: the first got the bitmap's own format and quality, the
    // second, with HdPhoto refused, fell back on PNG. The refused request itself is not in the
    // list.
    EXPECT_THAT(codecs.requests,
                ElementsAre(std::pair(ContainerFormat::HdPhoto, 80), std::pair(ContainerFormat::Png, 10002)));

    EXPECT_FALSE(FromXml(*bitmap, ToXml(CMargins())));
    EXPECT_THAT(WordsOf(*bitmap), ElementsAre(5));
    codecs.refused = ContainerFormat::Png;
    EXPECT_THROW(Store(*bitmap), CArchiveException);
}

TEST(StoredBitmaps, TheFileOfAMonoBitmapHoldsOverItsBits) {
    const RecordingCodecs codecs;
    CMonoBitmap           bitmap(1, 1, 8, Bgr), read;
    bitmap.SetResolution(72.5f, 96.f);
    ASSERT_TRUE(FromXml(read, ToXml(bitmap)));
    EXPECT_TRUE(read == bitmap);

    const auto      session = TCClassPropertySession::Create();
    IClassProperty* node    = session->CreateProperty("document");
    // The qualified call writes what CMemoryPicture has to say of the 1 x 1 bitmap, while the file
    // added under Data holds 2 x 1 pixels. The file wins: 3 and 4 are read.
    bitmap.CMemoryPicture::GetProperties(node);
    CP_SaveBlob(node, "Data", codecs.Save(*MakeLt(2, 1, 8, {3, 4}), ContainerFormat::Tiff, 0).get(), "tif");
    ASSERT_TRUE(read.SetProperties(node));
    EXPECT_THAT(WordsOf(read), ElementsAre(3, 4));
}

TEST(StoredBitmaps, ADibKeepsOnlyItsClipRectangleAndOrder) {
    CDib dib;
    ASSERT_TRUE(dib.Create(9, 9, 24, Rgb, Top));
    dib.SetClipRect(CRect(1, 2, 3, 4));
    const auto read = Load<CDib>(Store(dib));
    EXPECT_EQ(read->GetClipRect(), CRect(1, 2, 3, 4));
    EXPECT_TRUE(read->IsRGB());
    EXPECT_EQ(read->GetBits(), nullptr);
}

TEST(StoredBitmaps, TheHostReadsThemByTheirClass) {
    CCMYKBitmapTiff inks;
    ASSERT_TRUE(inks.Create(2, 1, 40, Cmyk));
    FillWithNoise(inks);
    const std::vector<BYTE> bytes = Store(*inks.Clone());

    // The null pointer only tells the lambda which class to ask for; the archive then sets it to
    // the object read.
    const auto read = [&]<class Kind>(Kind* bitmap) {
        CMemFile file(bytes.data(), bytes.size());
        CArchive archive(&file, CArchive::load);
        archive >> bitmap;
        return CPtr<CBitmap>(bitmap);
    };
    EXPECT_TRUE(*read(static_cast<CMemoryBitmap*>(nullptr)) == inks);
    EXPECT_THROW(read(static_cast<CLtBitmap*>(nullptr)), CArchiveException);
}

TEST(StoredBitmaps, Margins) {
    EXPECT_EQ(CMargins::GetNull().GetMargins(), CRect(3000, 1000, 3000, 1000));
    CMargins read;
    ASSERT_TRUE(FromXml(read, ToXml(CMargins(CRect(1, 2, 3, 4)))));
    EXPECT_EQ(read.GetMargins(), CRect(1, 2, 3, 4));
    EXPECT_THAT(ToXml(CMargins(0, 0)), testing::Not(testing::HasSubstr("margins")));
    // Zero margins are left out of the tree, so reading must reset read, which still holds 1, 2,
    // 3, 4, instead of keeping what it finds no entry for.
    ASSERT_TRUE(FromXml(read, ToXml(CMargins(0, 0))));
    EXPECT_EQ(read.GetMargins(), CRect());
    LoadInto(read, [](CArchive& out) { CMargins(5, 6).Serialize(out); });
    EXPECT_EQ(read.GetMargins(), CRect(5, 6, 5, 6));
}

TEST(StoredBitmapsHostile, LyingSizesAreRefusedBeforeMemoryIsTaken) {
    // Eight bytes of 0 follow the fields, so a length of 8 matches the file. The return value is
    // what the bitmap holds afterwards: 0 means that no memory stayed taken for it. 20000 x 20000
    // at 32 bits would be 1.6 billion bytes out of 8, further than zlib can shrink anything.
    const auto lie = [](int width, int height, BYTE depth, BYTE order, DWORD length) {
        CMemoryBitmap bitmap;
        const auto    write = [&](CArchive& out) {
            TCFF::SerializeSchema(out, 10, 10);
            out << width << height << depth << order << length << uint64_t(0);
        };
        EXPECT_THROW(LoadInto(bitmap, write), CArchiveException) << width << " " << length;
        return bitmap.GetTotalBytes();
    };
    EXPECT_EQ(lie(20000, 20000, 32, Bgr, 8), 0);
    EXPECT_EQ(lie(20000, 20000, 32, Bgr, 0), 0);
    EXPECT_EQ(lie(1, 1, 8, Bgr, 0xFFFFFFF0), 0);
    EXPECT_EQ(lie(-1, 1, 8, Bgr, 8), 0);
    EXPECT_EQ(lie(1, 1, 7, Bgr, 8), 0);
    EXPECT_EQ(lie(1, 1, 8, 200, 8), 0);
    lie(1, 1, 8, Bgr, 8); // no zlib stream
}

TEST(StoredBitmapsHostile, APlaneMustCoverItsBitmapAndBeABitmap) {
    const auto bitmap = MakePtr<CMemoryBitmapAlpha>();
    ASSERT_TRUE(bitmap->Create(4, 4, 8, Grey));
    bitmap->SetAlpha(MakePtr<CMemoryBitmap>(2, 2, 8, Grey).get());
    EXPECT_THROW(Load<CBitmap>(Store(*bitmap)), CArchiveException);
    CMemoryBitmapAlpha read;
    EXPECT_FALSE(FromXml(read, ToXml(*bitmap)));
    EXPECT_THROW(Load<CBitmap>(Store(CMargins())), CArchiveException);

    const auto other = bitmap->Clone();
    bitmap->SetAlpha(other.get());
    other->SetAlpha(bitmap.get());
    EXPECT_THROW(Load<CBitmap>(Store(*bitmap)), CArchiveException) << "a ring";
    // Two objects that hold each other would outlive the test, so the ring is cut.
    other->SetAlpha(nullptr);
}

TEST(StoredBitmapsHostile, DamagedArchivesAndTreesAreReadOrRefused) {
    const RecordingCodecs codecs;
    const auto            planar = MakePtr<CMemoryBitmapAlpha>();
    planar->Create(5, 3, 32, Cmyk);
    planar->SetTransparent(true);
    const CPtr<CBitmap> bitmaps[] = {planar, MakePtr<CMonoBitmap>(5, 3, 8, Grey),
                                     MakePtr<CCMYKBitmap>(5, 3, 32), MakeLt(1, 1, 8, {1})};
    const auto          use       = [](CBitmap& bitmap) {
        // Damage can leave a size that is false yet readable, so work on the pixels is limited to
        // bitmaps under 65536 bytes. The shift binds before the comparison.
        if (bitmap.GetTotalBytes() < 1 << 16) {
            bitmap.GetChecksum();
            bitmap.FlipH();
            CLtBitmap().CreateFromBaseBitmap(&bitmap);
        }
    };
    for (const CPtr<CBitmap>& bitmap : bitmaps) {
        // Only CArchiveException passes as a refusal; another exception would fail the test. A
        // null result is accepted too.
        test::ForEachDamaged(Store(*bitmap), 1500, [&](const std::vector<BYTE>& bytes) {
            try {
                if (const auto read = Load<CBitmap>(bytes))
                    use(*read);
            } catch (const CArchiveException&) {
            }
        });
        const std::string xml = ToXml(*bitmap);
        test::ForEachDamaged(std::vector<BYTE>(xml.begin(), xml.end()), 1500,
                             [&](const std::vector<BYTE>& bytes) {
            const CPtr<CBitmap> read = bitmap->CreateInstance();
            // The result is not looked at: read must stay usable even after a refusal.
            FromXml(*read, std::string(bytes.begin(), bytes.end()));
            use(*read);
        });
    }
}

} // namespace
} // namespace TovixGDI
