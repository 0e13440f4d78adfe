// Brushes: their textures, identity, stored forms, files and previews
#include "tests/strokes/Strokes.h"

#include "platform/base/Host.h"
#include "platform/common/Bands.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/FFStorage.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/PictureCodecs.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Recorder.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace strokes {
namespace {

using testing::HasSubstr;
using testing::Not;

// Writes the object together with its class, so that FromArchive can ask for a base class and
// still get the derived brush back.
std::vector<BYTE> ToArchive(const CObject& object) {
    return test::Archived([&](CArchive& archive) { archive.WriteObject(&object); });
}

template <class T>
CPtr<T> FromArchive(const std::vector<BYTE>& bytes) {
    // The file reads straight from the given bytes, which must outlive it. Damaged bytes can end
    // in a CException, which the caller has to expect.
    CMemFile file(bytes.data(), bytes.size());
    CArchive archive(&file, CArchive::load);
    return archive.ReadShared<T>();
}

std::string ToXml(const IPropHandler& object) {
    const auto session = TCClassPropertySession::Create();
    EXPECT_TRUE(object.GetProperties(session->CreateProperty(nullptr)));
    return session->WriteProperties(nullptr);
}

// False means that the text could not be parsed or that the object refused its tree; the object is
// touched only in the second case.
bool FromXml(IPropHandler& object, std::string_view xml) {
    const auto session = TCClassPropertySession::Create();
    return session->ReadProperties(nullptr, xml) && object.SetProperties(session->GetFork(nullptr, false));
}

// A brush without a texture, whose shape fills the unit square. The fill and the transparency are
// locals passed by address, so its later drawing depends on their having been copied before this
// returns.
CPtr<CStroke_Brush> MakeTriangleBrush() {
    T2DDblCurve triangle;
    triangle.StartCurve({0, 0});
    triangle.AddLine({1, 0.5});
    triangle.AddLine({0, 1});
    T2DPolyDblCurve shape;
    shape.Add(triangle);
    const CFillSolid        grey(RGB(90, 90, 90));
    const CTransparencyFlat half(128);
    CStrokeVectorDesc       description;
    description.Add({shape, &grey, &half});
    const auto brush = MakePtr<CStroke_Brush>();
    brush->SetVectorDesc(description);
    return brush;
}

// Plain, sprayed and of shapes
std::vector<CPtr<CStroke_Brush>> MakeBrushes() {
    // The order of the result matters: several tests take the first brush, the one with a single
    // ink texture and repeat areas.
    const auto plain = MakeBrush(MakeInk({32, 16}));
    for (const double start : {0.0, 0.25, 0.75})
        plain->GetRepeatAreas().Add(start, 3, CStrokeRepeatArea::RepeatStyle(2));
    // The ampersand has to be escaped in XML and the last letter is not ASCII, so a label written
    // carelessly would not read back equal.
    plain->SetLabel(u"Kohle & Ruß");

    const auto spray = MakeSpray(MakeColours({16, 16}));
    spray->AppendTexture(MakeColours({12, 16}).get());
    // A value that archives keep, unlike the vertical jitter; the archive test relies on it.
    spray->SetRotationOffset(0.5);
    spray->SetJitterSizeController(Controller_Forward);
    spray->SetScaleController(Controller_Random);
    return {plain, spray, MakeTriangleBrush()};
}

// Compares two brushes by what they paint along the same zigzag, to the last bit. It finds lost
// textures or parameters even where operator== does not look at them.
void ExpectToDrawAlike(const CPtr<CStroke_Brush>& a, const CPtr<CStroke_Brush>& b) {
    const auto draw = [](const CPtr<CStroke_Brush>& brush) {
        return Draw({.path = MakeZigzag(), .line = MakeStroke(brush, 20)});
    };
    const Difference difference = Compare(draw(a), draw(b));
    // Two blank pages would be alike too, so enough must have been painted first.
    EXPECT_GT(difference.painted, 1000);
    EXPECT_EQ(difference.most, 0);
}

} // namespace

TEST(Brush, PicksTheSmallestCopyThatIsHighEnough) {
    // The size asked for is a height, and -1 asks for the full texture.
    const auto sizeFor = [](CSize texture, int size) {
        return MakeBrush(MakeInk(texture))->GetTexture(-1, size)->GetSize();
    };
    // The copies of a texture 64 high are 32, 16, 8 and 4 high. For 20 the smallest that suffices
    // is 32; for 1 it is 4, where the halving ends; 40 needs the full one.
    for (const auto& [size, expected] :
         {std::pair(20, CSize(128, 32)), {8, {32, 8}}, {1, {16, 4}}, {40, {256, 64}}, {-1, {256, 64}}})
        EXPECT_EQ(sizeFor({256, 64}, size), expected);
    // Halving 64 by 256 six times gives 1 by 4.
    EXPECT_EQ(sizeFor({64, 256}, 1), CSize(1, 4));
    // This texture comes back whole, however small the size asked for, so callers can't count on
    // getting a small copy.
    EXPECT_EQ(sizeFor({10, 100}, 1), CSize(10, 100));

    const auto full = MakePtr<CLtBitmap>();
    full->Create(32, 32, 8, Kernel::ColourOrder::Grey, {});
    const auto     brush = MakeBrush(full);
    const CBitmap* level = brush->GetTexture(0, 16);
    // In the half-size copy of a full texture the first and last rows keep only a quarter of the
    // ink, 255 / 4 = 63, while the row next to the rim is full.
    EXPECT_EQ(*level->GetBits({5, 0}), 63);
    EXPECT_EQ(*level->GetBits({5, 1}), 255);
    EXPECT_EQ(*level->GetBits({5, 15}), 63);
    // An index past the last texture gives null and no error.
    EXPECT_EQ(brush->GetTexture(1, -1), nullptr);
}

TEST(Brush, ChangingItsTexturesDropsWhatWasDerived) {
    const auto brush = MakeBrush(MakeInk({32, 32}));
    brush->AppendTexture(MakeInk({64, 32}).get());
    brush->AppendTexture(MakeInk({96, 32}).get());
    // Holding the old preview keeps its address in use. Otherwise a new one could be made at the
    // same place and the comparison below would fail by chance.
    const CPtr<CBitmap> preview = brush->GetPreview();
    brush->SetFileName(CString(u"proxy"), true);
    brush->RemoveTexture(1);
    // The third texture, 96 by 32, has moved up to index 1, and its copy must be of it and not of
    // the one removed.
    EXPECT_EQ(brush->GetTexture(1, 16)->GetSize(), CSize(48, 16));
    EXPECT_TRUE(brush->GetFileName(true).IsEmpty());
    EXPECT_NE(brush->GetPreview(), preview.get());

    // Black on white in one bit becomes ink.
    const auto drawing = MakePtr<CLtBitmap>();
    drawing->Create(8, 1, 1, Kernel::ColourOrder::Bgr, {});
    *drawing->GetBits() = 0x0F;
    // The bitmap handed over is itself converted to 8 bits. In 0x0F the first four pixels are 0,
    // black, and become full ink; the last four are white and become none.
    brush->ReplaceTexture(0, drawing.get());
    ASSERT_EQ(drawing->GetBitsPerPixel(), 8);
    EXPECT_EQ(drawing->GetBits()[0], 255);
    EXPECT_EQ(drawing->GetBits()[7], 0);
}

TEST(Brush, MendsPalettesAndFollowsItsBlobs) {
    const auto ink = MakeInk({32, 32});
    ink->SetContainerFormat(ContainerFormat::Png);
    ink->GetPalette()[255] = {255, 255, 255, 0};
    const auto brush       = MakeBrush(ink);
    // False reports that something had to be mended, here a palette whose last entry was white;
    // the second call finds nothing left to do and gives true.
    EXPECT_FALSE(brush->EnsureTexturesVisible());
    EXPECT_EQ(ink->GetPaletteColour(255), RGB(0, 0, 0));
    EXPECT_TRUE(brush->EnsureTexturesVisible());

    const auto blob = IPictureCodecs::Current().Save(*MakeInk({64, 32}), ContainerFormat::Png, 1);
    brush->AppendTexture(MakeInk({32, 32}).get());
    // The blob's address is what ties a texture to it. HandleBlobChange therefore reloads the
    // first texture as 64 by 32, and the second, which has no such address, stays 32 by 32.
    ink->SetOriginalBlobAddress(blob.get());
    brush->HandleBlobChange(blob);
    EXPECT_EQ(brush->GetTexture(0, 16)->GetSize(), CSize(32, 16));
    EXPECT_EQ(brush->GetTexture(1, 16)->GetSize(), CSize(16, 16));
}

TEST(Brush, StrokesShareItThroughARegistry) {
    TCCryptoObjectManager registry;
    CStroke               first(&registry);
    first.SetTexture(MakeInk().get());
    const TCCryptoID id = first.GetBrush()->GetID();

    CStroke second;
    EXPECT_FALSE(first == second);
    // A clone is equal but separate. Without a manager the second stroke keeps it; once it is
    // given the registry, it exchanges the clone for the brush already registered with that ID.
    second.SetBrush(first.GetBrush()->CloneGDI().get());
    EXPECT_TRUE(first == second);
    EXPECT_EQ(second.GetManager(), nullptr);
    second.SetManager(&registry);
    EXPECT_EQ(second.GetBrush(), first.GetBrush());

    {
        CStroke_Brush    copy(&registry);
        const TCCryptoID former = copy.GetID();
        // Assignment takes over the ID as well, so the registry must drop the former one and file
        // the copy under the new.
        copy                    = *first.GetBrush();
        // Assigning the brush to itself must not clear the textures it is about to copy, which the
        // texture size below confirms.
        copy                    = std::as_const(copy);
        EXPECT_EQ(registry.Find(former), nullptr);
        EXPECT_EQ(registry.Find(id), &copy);
        EXPECT_EQ(copy.GetTexture(0, 16)->Height(), 16);
    }
    // The copy registered last was found first, but its end must uncover the earlier brush and not
    // remove the entry for both.
    EXPECT_EQ(registry.Find(id), first.GetBrush());
    // Reading another brush's tree changes the ID of the brush, so its old entry would now lead to
    // something else.
    ASSERT_TRUE(FromXml(*first.GetBrush(), ToXml(CStroke_Brush())));
    EXPECT_EQ(registry.Find(id), nullptr) << "what has been read has left";
}

TEST(StrokeStyle, ComparesAndCopiesByMask) {
    const auto         brush = MakeSpray(MakeInk());
    CStrokeBrushParams params;
    params.Min = 0.25;
    brush->SetParams(&params);
    brush->SetFileName(CString(u"file"), false);
    const auto source = MakeStroke(brush, 5, true, false);
    source->AssignPressureProfile(MakeProfile({{0, 0}, {1, 1}}));

    const auto reseeded = source->Clone();
    EXPECT_TRUE(*reseeded == *source);
    // A new seed changes the style but belongs to the kind's own data, so a comparison that masks
    // this data out still finds both equal.
    static_cast<CLineStyleStroke&>(*reseeded).ReSeed();
    EXPECT_FALSE(reseeded->IsStyleEqual(*source));
    EXPECT_TRUE(reseeded->IsEqualMasked(*source, ~DWORD(CLineStyle::Mask_KindData)));

    CLineStyleStroke target(3.0);
    // Only the kind's data comes over: the width stays 3, while the edge flag, the brush and the
    // pressure come from the source. The brush is a copy, so a later change to one style does not
    // reach the other.
    target.SetMasked(*source, CLineStyle::Mask_KindData);
    EXPECT_TRUE(target.IsEqualMasked(*source, CLineStyle::Mask_KindData));
    EXPECT_TRUE(target.IsEdge());
    EXPECT_EQ(target.GetWidth(), 3);
    EXPECT_NE(target.GetStroke().GetBrush(), brush.get());
    EXPECT_EQ(CString(target.GetStroke().GetBrush()->GetFileName(true)), u"file");
    // This is the Min given to the brush's parameters above, which shows up as the lower end of
    // the profile's range.
    EXPECT_EQ(target.GetPressureProfile()->GetRangeLower(), 0.25);
}

TEST(StrokeStyle, ReadsBackEqualFromTreesAndArchives) {
    for (const CPtr<CStroke_Brush>& brush : MakeBrushes()) {
        const auto style = MakeStroke(brush, 7, false, true);
        style->SetFlow(0.5);

        CLineStyleStroke read;
        ASSERT_TRUE(FromXml(read, ToXml(*style)));
        EXPECT_TRUE(read == *style);
        // Writing again what was read catches values that operator== might pass over.
        EXPECT_EQ(ToXml(read), ToXml(*style));
        ExpectToDrawAlike(read.GetStroke().GetBrush(), brush);

        const auto archived = FromArchive<CLineStyleStroke>(ToArchive(*style));
        // Bytes are compared, not styles, because an archive does not hold everything: a spray
        // brush comes back without its vertical jitter and would not be equal.
        EXPECT_EQ(ToArchive(*archived), ToArchive(*style));
        if (auto* spray = dynamic_cast<CStroke_SprayBrush*>(archived->GetStroke().GetBrush())) {
            EXPECT_EQ(spray->GetJitterY(), 0) << "archives have no place for it";
            EXPECT_EQ(spray->GetRotationOffset(), 0.5);
        } else {
            EXPECT_TRUE(*archived == *style);
            ExpectToDrawAlike(archived->GetStroke().GetBrush(), brush);
        }
    }
}

TEST(BrushFile, KeepsTexturesThatAreDibs) {
    const test::TempFolder folder;
    for (const CPtr<CLtBitmap>& texture : {MakeInk({32, 16}), MakeColours({32, 16})}) {
        // This bitmap has its rows from the bottom up, so a writer or reader that ignores the
        // origin would turn the texture upside down.
        const auto dib = MakePtr<CDibSection>();
        ASSERT_TRUE(dib->Create(32, 16, texture->GetBitsPerPixel(), Kernel::ColourOrder::Bgr,
                                Kernel::BitmapOrigin::Bottom));
        Kernel::CopyPixels(*dib, *texture);
        const auto brush = MakePtr<CStroke_Brush>(),
                   spray = CPtr<CStroke_Brush>(MakePtr<CStroke_SprayBrush>());
        // Both brushes share the one bitmap, and every round writes over the same file, first as
        // saved by Save and then in the compound form.
        for (const CPtr<CStroke_Brush>& each : {brush, spray}) {
            each->AppendTexture(dib.get());
            each->SetFileName(folder.Name("a"), false);
            ASSERT_TRUE(each->Save(true, true));
            ExpectToDrawAlike(CStroke_Brush::Load(folder.Name("a"), true), each);
            ExpectToDrawAlike(FromArchive<CStroke_Brush>(ToArchive(*each)), each);

            ASSERT_TRUE(each->SerializeFile(TCFFStorage::modeCreate));
            // A blank brush of the same class as the one written, so a spray brush is read as a
            // spray brush.
            const CPtr<CStroke_Brush> older =
                static_cast<CStroke_Brush*>(each->GetRuntimeClass()->CreateObject());
            older->SetFileName(folder.Name("a"), false);
            ASSERT_TRUE(older->SerializeFile(TCFFStorage::modeRead));
            ExpectToDrawAlike(older, each);
        }
    }
}

// Some readers take the pixels of such a bitmap and others the colours of its table, which runs the other
// way.
TEST(BrushFile, AnInkPlateKeepsItsLevels) {
    // An 8-bit bitmap in Bgr order, not Grey. Only row 5 is filled, with levels from 0 to 248, so
    // column 9 must still be 72 after either way of storing.
    const auto plate = MakePtr<CDib>();
    ASSERT_TRUE(plate->Create(32, 16, 8, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top));
    for (int x = 0; x < 32; ++x)
        *plate->GetBits({x, 5}) = BYTE(8 * x);
    const auto brush = MakePtr<CStroke_Brush>(), opened = MakePtr<CStroke_Brush>();
    brush->AppendTexture(plate.get());
    ASSERT_TRUE(FromXml(*opened, ToXml(*brush)));
    for (const auto& read : {opened, FromArchive<CStroke_Brush>(ToArchive(*brush))})
        for (const int x : {0, 9, 31})
            EXPECT_EQ(*read->GetTexture(0, -1)->GetBits({x, 5}), 8 * x);
}

TEST(BrushFile, ATextureThatCannotBeReadLeavesTheOthers) {
    const auto brush = MakeBrush(MakeInk({32, 16}));
    // Different heights identify the textures afterwards: 16 for the one to be spoilt, then 17, 18
    // and 19.
    for (const int height : {17, 18, 19})
        brush->AppendTexture(MakeInk({32, height}).get());
    std::string  xml   = ToXml(*brush);
    // The search starts at the textures so that it does not hit an image stored before them, such
    // as a preview.
    const size_t first = xml.find("Image=", xml.find("<Textures"));
    // The new text ends by opening another attribute, which takes up the rest of the old data. The
    // tree stays well formed and only this one image is unreadable.
    xml.replace(first, 20, "Image=\"=AAAA\" was=\"");

    const test::Mistakes quiet;
    CStroke_Brush        read;
    ASSERT_TRUE(FromXml(read, xml));
    // The unreadable texture keeps its place as a null, so the indices of the others don't shift,
    // and asking for any texture gives the first that could be read.
    ASSERT_EQ(read.GetTextureCount(), 4);
    EXPECT_FALSE(read.GetTexture(0, -1));
    EXPECT_EQ(read.GetTexture(3, -1)->Height(), 19);
    EXPECT_FALSE(read.IsVector());
    EXPECT_EQ(read.GetTexture(-1, -1)->Height(), 17);
    // Writing the brush again must not close the gap either.
    CStroke_Brush again;
    ASSERT_TRUE(FromXml(again, ToXml(read)));
    EXPECT_EQ(again.GetTextureCount(), 4);
}

TEST(BrushFile, ADamagedTextureIsToldAndStaysInTheDocument) {
    const test::TempFolder folder;
    const auto             save = [&](const CPtr<CStroke_Brush>& brush, const char* name) {
        TCCompressionArchive file;
        const auto           session = TCClassPropertySession::Create();
        session->SetMarshall(&file);
        // The order is needed: the archive has to exist before the brush puts its blobs there, and
        // the trees are written into it before it goes to disk. The chain stops at the first
        // failure.
        return file.NewArchive() && CP_SaveObject(session->CreateProperty("document"), "brush", brush) &&
               session->XMLSaveAllUsedForksToArchive() && file.SaveArchive(folder.Name(name));
    };
    struct Opened {
        CPtr<CStroke_Brush>            brush;
        CPtr<const Kernel::RefRawData> texture;
        bool                           damaged;
    };
    const auto open = [&](const char* name) {
        TCCompressionArchive file;
        const auto           session = TCClassPropertySession::Create();
        session->SetMarshall(&file);
        EXPECT_TRUE(file.OpenArchive(folder.Name(name)) && session->XMLLoadAllForksFromArchive());
        // Opening the archive and loading its trees finds nothing wrong, since the damage shows
        // only when the texture itself is read.
        EXPECT_FALSE(file.HasDamage());
        IClassProperty* const document = session->GetFork("document", true);
        Opened                read;
        EXPECT_TRUE(CP_LoadObject(document, "brush", read.brush));
        // Taken here, before the image is read once more below, so that it tells about loading the
        // brush alone.
        read.damaged                   = file.HasDamage();
        const auto* const     textures = document->GetChild("brush")->GetChild("Textures");
        IClassProperty* const image   = textures->GetChildren(IClassProperty::ITEM_TAG)[0]->GetChild("image");
        bool                  damaged = false;
        // Fetches the stored bytes as they are, without decoding them, which makes them comparable
        // even where no picture comes out.
        read.texture                  = image ? CP_LoadBlob(image, "Image", &damaged) : nullptr;
        return read;
    };
    ASSERT_TRUE(save(MakeBrush(MakeInk({32, 16})), "sound"));
    EXPECT_FALSE(open("sound").damaged);

    std::vector<BYTE>          bytes  = test::ReadFile(folder.Path("sound"));
    constexpr std::string_view pixels = "IDAT";
    int                        found  = 0;
    // IDAT begins the pixel data of a PNG. Ten bytes on from its first letter is six bytes into
    // the data; the XOR changes that byte for certain, so the chunk's checksum no longer fits.
    for (auto at = bytes.begin();
         (at = std::search(at, bytes.end(), pixels.begin(), pixels.end())) != bytes.end(); ++found)
        *(at += 10) ^= 0x55;
    // If nothing was found the file would be undamaged and the rest would test nothing.
    ASSERT_GT(found, 0);
    test::WriteFile(folder.Path("damaged"), bytes);

    const test::Mistakes quiet;
    const Opened         damaged = open("damaged");
    EXPECT_TRUE(damaged.damaged);
    EXPECT_FALSE(damaged.brush->GetTexture(0, -1));
    // The clone must carry the undecoded bytes along, so that saving a document does not destroy a
    // picture that might still be recovered.
    ASSERT_TRUE(save(damaged.brush->CloneGDI(), "again"));
    const Opened again = open("again");
    ASSERT_TRUE(again.texture && damaged.texture);
    EXPECT_TRUE(*again.texture == *damaged.texture);
}

TEST(StrokeStyle, HasNoBrushAgainWhereItHadNone) {
    CLineStyleStroke style(1000), read(1000);
    // Only the style that is written loses its brush. The one that reads keeps what it was made
    // with, so the tree has to say that there is none.
    style.GetStroke().SetBrush(nullptr);
    ASSERT_TRUE(FromXml(read, ToXml(style)));
    EXPECT_FALSE(read.GetStroke().GetBrush());
    EXPECT_TRUE(read == style);
}

TEST(StrokeStyle, KeepsTheKeysThatDocumentsHave) {
    const std::string spray = ToXml(CStroke_SprayBrush());
    EXPECT_THAT(spray, HasSubstr(R"( Overlap="0.1" OverlapVariance="0.1">)"));

    CStrokeBrushParams params, read;
    params.Min = 0.25;
    params.Max = 0.8;
    // The key Max repeats the minimum and the real maximum stands under RangeMax. Reading has to
    // prefer RangeMax, or 0.8 would come back as 0.25.
    EXPECT_THAT(ToXml(params), HasSubstr(R"(Min="0.25" Max="0.25" RangeMax="0.8")"));
    FromXml(read, ToXml(params));
    EXPECT_EQ(std::pair(read.Min, read.Max), std::pair(0.25, 0.8));

    // Older trees have the pressure inside the stroke.
    CStroke_Pressure older;
    older.SetPressure(MakeProfile({{0, 0}, {1, 1}})->GetProfile());
    older.SetWidthScale(0.5);
    const auto      session = TCClassPropertySession::Create();
    IClassProperty* node    = session->CreateProperty(nullptr);
    // Builds the older form by hand, with the pressure one level down in the stroke; the style
    // must still find it there and take its width scale.
    older.GetProperties(node->AddProperty("Stroke")->AddProperty("Pressure"));
    CLineStyleStroke style;
    ASSERT_TRUE(style.SetProperties(node));
    ASSERT_TRUE(style.HasValidPressureProfile());
    EXPECT_EQ(style.GetPressureProfile()->GetScaleWidth(), 0.5);
}

TEST(BrushFile, IsAZipOfXmlAndReadsBackEqual) {
    const test::TempFolder folder;
    for (const CPtr<CStroke_Brush>& brush : MakeBrushes()) {
        brush->SetFileName(folder.Name("a.brush"), false);
        ASSERT_TRUE(brush->Save(true, true));
        // A separate program checks the file, so a fault shared by our writer and reader does not
        // go unnoticed.
        EXPECT_EQ(test::Run("unzip -t " + folder.Path("a.brush")).status, 0);
        const auto tree = test::Run("unzip -p " + folder.Path("a.brush") +
                                    " Root | xmllint --xpath 'count(/Root/Brush/Textures/item)' -");
        EXPECT_EQ(std::stoi(tree.output), brush->GetTextureCount());

        for (const bool withTextures : {true, false}) {
            const auto read = CStroke_Brush::Load(folder.Name("a.brush"), withTextures);
            ASSERT_TRUE(read);
            EXPECT_TRUE(*read == *brush);
            EXPECT_EQ(read->GetDisplayName(), brush->GetDisplayName());
            // Without textures the count is 0, yet the brush is equal and draws alike: it fetches
            // them from its file when they are needed.
            EXPECT_EQ(read->GetTextureCount(), withTextures ? brush->GetTextureCount() : 0);
            EXPECT_EQ(Compare(*read->GetPreview(), *brush->GetPreview()).most, 0);
            ExpectToDrawAlike(read, brush);
        }

        // Over the file in which its textures still lie
        ASSERT_TRUE(CStroke_Brush::Load(folder.Name("a.brush"), false)->Save(true, true));
        // The save wrote over the very file that still held the unread textures. Had it emptied
        // the file before fetching them, this drawing would differ.
        ExpectToDrawAlike(CStroke_Brush::Load(folder.Name("a.brush"), true), brush);
    }
    // A missing file gives null, and saving into a folder that does not exist gives false.
    EXPECT_FALSE(CStroke_Brush::Load(folder.Name("none"), true));
    EXPECT_FALSE(MakeBrushes()[0]->Save(folder.Name("none/a"), true, false));
}

TEST(BrushFile, TheCompoundKindHasItsStreamsAndReadsBackEqual) {
    const test::TempFolder folder;
    for (const CPtr<CStroke_Brush>& brush : MakeBrushes()) {
        brush->SetFileName(folder.Name("old"), false);
        ASSERT_TRUE(brush->SerializeFile(TCFFStorage::modeCreate));
        // The reader is told to raise an error even for lesser defects in the structure, so the
        // listing comes out only for a well-formed file.
        const auto listed =
            test::Run("/usr/bin/python3 -c \"import olefile; print(olefile.OleFileIO('" + folder.Path("old") +
                      "', raise_defects=olefile.DEFECT_INCORRECT).listdir())\"");
        // The names begin with the base class for spray brushes too, so a reader must not build
        // them from the actual class.
        for (const std::string stream : {"Data", "Texture", "Preview", "VectorDesc"})
            EXPECT_THAT(listed.output, HasSubstr("'CStroke_Brush" + stream + "'"));

        const CPtr<CStroke_Brush> read =
            static_cast<CStroke_Brush*>(brush->GetRuntimeClass()->CreateObject());
        read->SetFileName(folder.Name("old"), false);
        ASSERT_TRUE(read->SerializeFile(TCFFStorage::modeRead));
        EXPECT_TRUE(*read == *brush);
        // This form leaves the textures in the file, and the drawing below makes the brush go and
        // get them.
        EXPECT_EQ(read->GetTextureCount(), 0);
        EXPECT_EQ(Compare(*read->GetPreview(), *brush->GetPreview()).most, 0);
        ExpectToDrawAlike(read, brush);
    }
}

TEST(BrushFile, AProxyHoldsAllButTheTextures) {
    const test::TempFolder source, proxies;
    const auto             brush = MakeBrushes()[0];
    brush->SetFileName(source.Name("a"), false);
    ASSERT_TRUE(brush->Save(true, false));

    // The target folder does not exist. A proxy that fails must leave the brush with the name of
    // its own file.
    EXPECT_FALSE(brush->StoreProxy(source.Name(), proxies.Name("none"), u"a"));
    EXPECT_EQ(CString(brush->GetFileName(false)), source.Name("a"));

    ASSERT_TRUE(brush->StoreProxy(source.Name(), proxies.Name(), u"a"));
    // After success the brush no longer names its own file, but it keeps the texture it has in
    // memory.
    EXPECT_TRUE(brush->GetFileName(false).IsEmpty());
    EXPECT_EQ(brush->GetTextureCount(), 1);
    EXPECT_THAT(test::Run("unzip -p " + proxies.Path("a") + " Root").output,
                testing::AllOf(HasSubstr("<Preview"), Not(HasSubstr("<Textures"))));
    // The proxy has a preview and no textures, so an equal drawing means that it led back to the
    // file in the source folder, which must still be there.
    ExpectToDrawAlike(CStroke_Brush::Load(proxies.Name("a"), true), brush);
}

TEST(BrushFile, OnlyRegularLocalFilesAreOpenedAndALaterOneIsFound) {
    const test::TempFolder folder;
    // Opening a pipe that nobody writes to would block, so a brush that tried it would hang the
    // test.
    ASSERT_EQ(mkfifo(folder.Path("pipe").c_str(), 0600), 0);
    ASSERT_TRUE(MakeBrushes()[0]->Save(folder.Name("good"), true, false));

    CStroke_Brush brush;
    std::string   log;
    Host().log = [&](std::string_view text) { log += text; };
    // The last two lead to the good file, but through one slash more or a URL, and are refused
    // like the pipe and the missing file.
    for (const CString& name : {folder.Name("pipe"), folder.Name("gone"), u"/" + folder.Name("good"),
                                u"file://" + folder.Name("good")}) {
        brush.SetFileName(name, false);
        log.clear();
        // A brush whose textures can't be loaded counts as a vector one. The first question logs
        // the file name, and the second must stay silent.
        EXPECT_TRUE(brush.IsVector());
        EXPECT_THAT(log, HasSubstr(ToUtf8(name)));
        log.clear();
        EXPECT_TRUE(brush.IsVector());
        EXPECT_EQ(log, "") << "it has been told";
    }
    // The function holds a reference to the local string, so it has to go before the string does.
    Host().log = nullptr;
    EXPECT_EQ(brush.GetPreview(), nullptr);

    // Ten zero bytes are no brush, and the first question fails. When the good file takes their
    // place under the same name the brush must look again, without being given the name anew.
    test::WriteFile(folder.Path("later"), std::vector<BYTE>(10));
    brush.SetFileName(folder.Name("later"), true);
    EXPECT_TRUE(brush.IsVector());
    test::WriteFile(folder.Path("later"), test::ReadFile(folder.Path("good")));
    EXPECT_FALSE(brush.IsVector());
}

TEST(BrushFile, ThreadsShareWhatIsLoadedLate) {
    const test::TempFolder folder;
    for (const CPtr<CStroke_Brush>& brush : MakeBrushes()) {
        brush->SetFileName(folder.Name("a"), false);
        ASSERT_TRUE(brush->Save(true, false));
        // Loaded without textures, so that the threads below are the first to ask for them and
        // compete to load them.
        const auto read = CStroke_Brush::Load(folder.Name("a"), false);

        std::array<std::array<const void*, 3>, 8> seen;
        ParallelFor(8, [&](int i) {
            // Addresses are compared, not contents: two threads that each loaded their own copy
            // would show different ones, and the copy dropped later would leave a thread with a
            // dead pointer.
            seen[i] = {read->GetTexture(-1, 8), read->GetPreview(), read->GetVectorDesc()};
        });
        EXPECT_THAT(seen, testing::Each(seen[0]));
    }
}

TEST(BrushFile, HostileFilesTreesAndArchivesEndQuietly) {
    const test::TempFolder folder;
    // Nothing is checked about the picture. A brush read from damaged bytes may look like
    // anything, but drawing it must end.
    const auto             draw = [](const CPtr<CStroke_Brush>& brush) {
        if (brush)
            Draw({.path = MakePath({{10, 10}, {30, 12}, {20, 30}}), .line = MakeStroke(brush, 6)});
    };
    // Some of the shorter ones, and all of the changed ones
    const auto damage = [](const std::vector<BYTE>& good, auto read) {
        int number = 0;
        test::ForEachDamaged(good, 150, [&](const std::vector<BYTE>& bytes) {
            // Cut files are many and much alike, so one in forty is read; files of full length
            // have changed bytes and are all read.
            if (bytes.size() == good.size() || ++number % 40 == 0)
                read(bytes);
        });
    };
    for (const CPtr<CStroke_Brush>& brush : MakeBrushes()) {
        damage(ToArchive(*brush), [&](const std::vector<BYTE>& bytes) {
            // An archive may refuse its bytes with a CException; anything else that is thrown
            // fails the test.
            try {
                draw(FromArchive<CStroke_Brush>(bytes));
            } catch (const CException&) {
            }
        });
        const auto blank = [&] {
            return CPtr<CStroke_Brush>(static_cast<CStroke_Brush*>(brush->GetRuntimeClass()->CreateObject()));
        };
        const std::string xml = ToXml(*brush);
        damage({xml.begin(), xml.end()}, [&](const std::vector<BYTE>& bytes) {
            if (const auto read = blank(); FromXml(*read, std::string(bytes.begin(), bytes.end())))
                draw(read);
        });

        // A tiny preview takes the place of the drawn one, so less of the damage is spent on its
        // pixels.
        brush->SetPreview(MakeColours({4, 4}));
        brush->SetFileName(folder.Name("old"), false);
        // Saving under a given name leaves the brush's own name alone, so the compound form still
        // goes to "old".
        ASSERT_TRUE(brush->Save(folder.Name("new"), true, false) &&
                    brush->SerializeFile(TCFFStorage::modeCreate));
        for (const char* name : {"new", "old"})
            damage(test::ReadFile(folder.Path(name)), [&](const std::vector<BYTE>& bytes) {
                test::WriteFile(folder.Path("damaged"), bytes);
                draw(CStroke_Brush::Load(folder.Name("damaged"), true));
                // Both readers get each damaged file, whichever form it had. The result of this
                // one is ignored on purpose: a brush left half filled by a failed read must be
                // drawable as well.
                const auto read = blank();
                read->SetFileName(folder.Name("damaged"), false);
                read->SerializeFile(TCFFStorage::modeRead);
                draw(read);
            });
    }
}

TEST(BrushPreview, ShowsAWaveOnWhite) {
    auto brushes = MakeBrushes();
    // A brush with neither texture nor shape has a preview too, a plain bar; it is the last one
    // because its place is measured below.
    brushes.push_back(MakePtr<CStroke_Brush>());
    for (int number = 0; const CPtr<CStroke_Brush>& brush : brushes) {
        const TovixPixels::View preview = *brush->GetPreview();
        test::Show(preview, "brush_preview_" + std::to_string(number++));
        ASSERT_EQ(CSize(preview.width, preview.height), CSize(210, 40));
        EXPECT_GT(GetPaintedBox(preview).Width(), 160);
        // The fourth byte is the alpha of the corner pixel, so the white background is opaque.
        EXPECT_EQ(preview.Row(0)[3], 255);
    }

    // The plain bar: from 30 to 600 of 630 pixels, 60 wide, about a wave that swings 27 up and down
    const CRect bar = GetPaintedBox(*brushes.back()->GetPreview());
    // The preview is a third of that size, which gives 10 and 200. The top is half the height, 60,
    // less the swing of 27 and half the width, 30: 3 pixels, or 1 here.
    EXPECT_NEAR(bar.left, 10, 3);
    EXPECT_NEAR(bar.right, 200, 3);
    EXPECT_NEAR(bar.top, 1, 1);

    const auto full = MakePtr<CLtBitmap>();
    full->Create(4, 4, 8, Kernel::ColourOrder::Grey, {});
    // This brush lies on the stack and no pointer counts it. If making the preview took a counted
    // pointer and let it go, the brush would be deleted from within.
    CStroke_Brush uncounted;
    uncounted.AppendTexture(full.get());
    EXPECT_EQ(
        TovixPixels::ToColour(*reinterpret_cast<const RGBQUAD*>(uncounted.GetPreview()->GetBits({105, 20}))),
        RGB(0, 30, 70));
}

} // namespace strokes
