/*
 * Writes colours, colour mappers, attributes and draw modes to their stored forms, reads them back
 * and compares. Three forms are covered: the object archive, the compact record that begins with a
 * numeric id, and XML properties. EveryKind supplies the common samples, which the tests pass
 * through the helpers singly or gathered in a mapper. The last tests feed in wrong classes and
 * damaged bytes, where an archive throws CArchiveException but XML drops what it cannot use.
 * Palettes and localised strings are shared by the whole process, so a test that changes them
 * affects those run after it.
 */
#include "platform/base/Resources.h"
#include "platform/objects/PropertyHelpers.h"
#include "tests/colour/Samples.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Stored.h"

#include <gmock/gmock.h>

using namespace TovixGDI;
using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Colour = std::unique_ptr<CColour>;

Bytes AsRecord(const CColour& colour) {
    return Archived([&](CGDIArchive& archive) { archive.WriteRecord(colour); });
}

Colour FromRecord(const Bytes& bytes) {
    return Load(bytes, [](CGDIArchive& archive) { return archive.ReadRecord<CColour>(); });
}

// Replaces the first occurrence only. If the part is absent, find gives npos and replace throws
// std::out_of_range, so a test cannot go on with unchanged text.
std::string Replaced(std::string text, std::string_view part, std::string_view by) {
    return text.replace(text.find(part), part.size(), by);
}

// The order matters to callers: the list of record ids, the visitor's letters and the mapper's
// keys all follow it.
std::vector<Colour> EveryKind() {
    std::vector<Colour> colours;
    colours.push_back(CRGBColour(0x123456).Clone());
    colours.push_back(CCMYKColour(0x12345678).Clone());
    colours.push_back(CMonoColour(99).Clone());
    colours.push_back(CRegistrationColour().Clone());
    colours.push_back(CHSLColour(200.123456789, 1.0 / 3, 0.7).Clone());
    colours.push_back(CPantoneColour(test::Swatch(u"", true)).Clone());
    colours.push_back(CPantoneColour(test::Swatch(u"", false)).Clone());
    // A tween whose second end is itself a tween, so that nesting is stored too. It is built
    // before the loop below, when its ends have neither name nor tint.
    colours.push_back(
        CTweenColour(At(0.3), *colours[0], CTweenColour(At(0.5), *colours[1], *colours[2])).Clone());
    for (const Colour& colour : colours) {
        // The umlaut needs more than ASCII, and the ampersand and angle brackets must be escaped
        // in XML.
        colour->SetName(u"Grün & <色>");
        colour->SetTint(-20);
    }
    return colours;
}

TEST(StoredColour, EveryKindComesBackEqual) {
    for (const Colour& colour : EveryKind()) {
        SCOPED_TRACE(colour->GetRuntimeClassName());
        const Colour archived = FromObject<CColour>(AsObject(*colour));
        EXPECT_TRUE(*archived == *colour);
        EXPECT_EQ(archived->GetUntintedRGB(), colour->GetUntintedRGB());

        // A record has no place for a swatch's values, nor for the ends of a tween.
        const Colour recorded = FromRecord(AsRecord(*colour));
        // A swatch is therefore compared by name and tint alone. A tween comes back as a plain ink
        // colour holding the mix it had when written, with the tint of -20 still separate.
        if (colour->IsKindOf(CPantoneColour::GetThisClass()))
            EXPECT_EQ(recorded->GetNameWithTint(), colour->GetNameWithTint());
        else if (colour->IsKindOf(CTweenColour::GetThisClass()))
            EXPECT_TRUE(*recorded == CCMYKColour(colour->GetUntintedKYMC(), u"", -20));
        else
            EXPECT_TRUE(*recorded == *colour && recorded->GetUntintedRGB() == colour->GetUntintedRGB());

        // These are set only now because the archive does not carry alpha: the last check of the
        // loop gets 255 back, not 77.
        colour->SetAlpha(77);
        colour->SetSchemeIndex(4);
        for (const bool spot : {false, true}) {
            colour->SetIsSpotColour(spot);
            const Colour read = FromXml<CColour>(AsXml(*colour));
            EXPECT_TRUE(*read == *colour);
            EXPECT_EQ(read->GetUntintedRGB(), colour->GetUntintedRGB());
            EXPECT_EQ(read->GetSchemeIndex(), 4);
        }
        EXPECT_EQ(FromObject<CColour>(AsObject(*colour))->GetAlpha(), 255);
    }
}

TEST(StoredColour, RecordsKeepTheirForm) {
    // The bytes in order: the id 0x012D, which is 301, low byte first; the marker FF FE FF and
    // length 1 of a UTF-16 string; the letter A; the tint -2 as FE FF; and the colour 0x123456 in
    // four bytes.
    EXPECT_THAT(AsRecord(CRGBColour(0x123456, u"A", -2)),
                ElementsAre(0x2D, 1, 0, 0, 0xFF, 0xFE, 0xFF, 1, 'A', 0, 0xFE, 0xFF, 0x56, 0x34, 0x12, 0));

    std::vector<int> ids;
    for (const Colour& colour : EveryKind())
        ids.push_back(AsRecord(*colour)[0] + 256 * AsRecord(*colour)[1]);
    // Both swatches share 303 whether process or spot, and the final 302 is the tween, written as
    // an ink colour.
    EXPECT_THAT(ids, ElementsAre(301, 302, 300, 307, 306, 303, 303, 302));

    const CRGBColour entry(0x123456);
    // A reference is recorded as the colour it points to with its own tint of 30, so nothing in
    // the record tells of the link.
    EXPECT_EQ(AsRecord(test::PaletteColour(&entry, 30)), AsRecord(CRGBColour(0x123456, u"", 30)));

    // Within a base class's part the object's own id stays out, but that of a nested record does not.
    const Bytes nested = Archived([&](CGDIArchive& archive) {
        archive.SerializingBaseClass();
        archive.WriteRecord(entry);
        // The 400 adds no bytes although a whole record was written in between, so the result is
        // exactly that of the entry alone.
        archive.SerializeRecordID(400);
    });
    EXPECT_EQ(nested, AsRecord(entry));
}

TEST(StoredColour, PropertiesLeaveOutDefaultsAndMendWhatTheyRead) {
    EXPECT_THAT(AsXml(CRGBColour()),
                testing::Not(testing::ContainsRegex("name=|tint|alpha|isSpot|Scheme|rgb")));
    // Unlike the rgb of a default CRGBColour, an ink value of 0 is written out.
    EXPECT_THAT(AsXml(CCMYKColour()), HasSubstr("kymc=\"0\""));
    // A tint of 150 is out of range and is read as 0, not cut down to the nearest limit.
    EXPECT_EQ(FromXml<CColour>(AsXml(CRGBColour(1, u"", 150)))->GetTint(), 0);

    const test::TempFolder folder;
    const std::string      german = "590=Rot\n";
    test::WriteFile(folder.Path("texts"), Bytes(german.begin(), german.end()));
    ASSERT_TRUE(SetLocalisedStrings(folder.Name("texts")));
    // The name is stored as Red but read as the current text for 590, so a standard colour name
    // follows the language in use.
    EXPECT_EQ(FromXml<CColour>(AsXml(CRGBColour(255, u"Red")))->GetName(), u"Rot");
    // Without this, later tests would go on reading the German name.
    SetLocalisedStrings({});

    const auto session = TCClassPropertySession::Create();
    test::PaletteColour(nullptr).GetProperties(session->CreateProperty("test"));
    // Writing a reference marks the session even when the reference has no target.
    EXPECT_TRUE(session->hasRefColour);
}

TEST(StoredColour, TheHostsPaletteHasTheLastWord) {
    const CPantoneColour stored(test::Swatch(u"House red", true));
    TCPantoneColour      revised = test::Swatch(u"House red", false);
    revised.R                    = 111;
    // The swatch is found by name on reading, so red becomes 111 instead of the stored 200.7. The
    // entry stays in the shared list after this test.
    TCPantonePalettes::Instance().Add(revised);
    EXPECT_EQ(FromObject<CColour>(AsObject(stored))->GetRGB(), RGB(111, 30, 60));
    EXPECT_EQ(FromXml<CColour>(AsXml(stored))->GetRGB(), RGB(111, 30, 60));

    // The oldest form has the name alone.
    const Bytes    oldest = Archived([](CArchive& archive) {
        TCFF::SerializeSchema(archive, 0, 0);
        // The qualified call writes just the base class's part, so the archive holds a name but no
        // values of the swatch. Reading has to fetch those from the palette.
        CRGBColour(0, u"House red").CColour::Serialize(archive);
        archive << WORD(0) << WORD(0) << WORD(0);
    });
    CPantoneColour read;
    Load(oldest, [&](CArchive& archive) { read.Serialize(archive); });
    // The revised swatch is not a process colour, so a spot colour comes back even though the
    // archive did not say so.
    EXPECT_TRUE(read == CPantoneColour(revised) && read.IsSpotColour());
}

// The keys are greys in steps of 0x101010, from 0 for the first colour to 0x707070 for the eighth,
// so no two entries share one.
CColourMapper MapperOfEveryKind() {
    CColourMapper mapper;
    for (const Colour& colour : EveryKind())
        mapper.PushBack(0x101010 * mapper.GetCount(), colour.get());
    return mapper;
}

TEST(StoredColour, MappersAttributesAndDrawModes) {
    const CColourMapper mapper = MapperOfEveryKind();
    EXPECT_TRUE(*FromObject<CColourMapper>(AsObject(mapper)) == mapper);
    EXPECT_TRUE(*FromXml<CColourMapper>(AsXml(mapper)) == mapper);
    EXPECT_THAT(AsXml(CColourMapper()), testing::Not(HasSubstr("<map")));

    const CColourAttributes attributes(-30, 45);
    EXPECT_TRUE(*FromObject<CColourAttributes>(AsObject(attributes)) == attributes);
    EXPECT_TRUE(*FromXml<CColourAttributes>(AsXml(attributes)) == attributes);

    EXPECT_EQ(FromXml<CDrawMode>(Replaced(AsXml(CDrawMode()), "Normal Print", "Proof"))->GetName(), u"Proof");
}

TEST(StoredColour, AnArchiveKeepsTheKindOfADrawMode) {
    const CDrawMode            plain;
    const CDrawModeNone        none;
    const CDrawModeInvert      negative;
    const CDrawModeMono        mono;
    const CDrawModeColourCount count;
    for (const CDrawMode* mode :
         std::initializer_list<const CDrawMode*>{&plain, &none, &negative, &mono, &count}) {
        // Archiving a clone also shows that Clone keeps the derived class, since a clone cut down
        // to CDrawMode would fail the class check.
        const auto read = FromObject<CDrawMode>(AsObject(*mode->Clone()));
        EXPECT_EQ(read->GetRuntimeClass(), mode->GetRuntimeClass());
        EXPECT_EQ(read->IsNone(), mode == &none);
        EXPECT_EQ(read->GetPrintName(), mode == &mono ? u"X" : u"");
    }
    // Asking for one kind when the archive holds another throws, even though both are draw modes.
    EXPECT_THROW(FromObject<CDrawModeMono>(AsObject(negative)), CArchiveException);
}

// VisitColour notes the second letter of the class name, such as R for CRGBColour, and is reached
// by the kinds that have no override here; HSL gives the exclamation mark. The closing RCM are the
// ends of the nested tween, which adds no T of its own.
TEST(StoredColour, AVisitorIsShownEveryKindAndTheEndsOfTweens) {
    struct Lister : CColourVisitor {
        std::string seen;
        void        VisitColour(CColour* colour) override { seen += colour->GetRuntimeClassName()[1]; }
        void        VisitHSLColour(CHSLColour*) override { seen += '!'; }
    } lister;
    for (const Colour& colour : EveryKind())
        colour->Accept(&lister);
    EXPECT_EQ(lister.seen, "RCMR!PPRCM");
}

TEST(StoredColour, AReferenceKeepsItsOwnTintAndNotItsLink) {
    const CCMYKColour   ink(MakeKymc(200, 0, 0, 0), u"", 50);
    // The stored reference has a tint but no target, and the one read into has a target but no
    // tint. Afterwards the latter must have both.
    test::PaletteColour stored(nullptr, 50), read(&ink);
    Load(Archived([&](CArchive& archive) { stored.Serialize(archive); }),
         [&](CArchive& archive) { read.Serialize(archive); });
    // The tints multiply: 200 at 50 percent is 100 for the ink, and the reference's own 50 percent
    // makes that 50. CloneGDI keeps the second step apart, as 100 with a tint of 50.
    EXPECT_EQ(read.GetKYMC(), MakeKymc(50, 0, 0, 0));
    EXPECT_TRUE(*read.CloneGDI() == CCMYKColour(MakeKymc(100, 0, 0, 0), u"", 50));
    EXPECT_TRUE(read.IsAShadeOf(&ink));
}

TEST(StoredColourHostile, OtherClassesAreNotTakenForColours) {
    const CColourAttributes stranger;
    // A tween's archive made by hand, with colour attributes in the place where its first end
    // should be.
    const Bytes             tween = Archived([&](CArchive& archive) {
        TCFF::SerializeSchema(archive, 0, 1);
        CRGBColour().CColour::Serialize(archive);
        archive.WriteObject(&stranger);
    });
    EXPECT_THROW(Load(tween, [](CArchive& archive) { CTweenColour().Serialize(archive); }),
                 CArchiveException);
    EXPECT_THROW(FromObject<CColour>(AsObject(stranger)), CArchiveException);
    EXPECT_THROW(FromRecord({0x31, 1, 0, 0, 0, 0, 0, 0}), CArchiveException); // 305 makes no object

    // The first CRGBColour in the text is the entry with key 0. That entry is dropped, and the
    // other seven of the eight are kept.
    const auto mapper =
        FromXml<CColourMapper>(Replaced(AsXml(MapperOfEveryKind()), "CRGBColour", "CDrawMode"));
    const CColour* found = nullptr;
    EXPECT_FALSE(mapper->LookupRGBColour(0, found));
    EXPECT_EQ(mapper->GetCount(), 7);
}

TEST(StoredColourHostile, DamagedFormsAreReadOrRefused) {
    int        read = 0;
    // XML may yield no mapper at all, hence the null check. Cloning, converting and naming each
    // colour puts to use whatever was read, however odd its values.
    const auto use  = [&](const std::unique_ptr<CColourMapper>& mapper) {
        if (!mapper)
            return;
        for (const auto& [key, colour] : mapper->GetEntries())
            read += colour->Clone()->GetKYMC() == colour->GetKYMC() && !colour->GetNameWithTint().empty();
    };
    test::ForEachDamaged(AsObject(MapperOfEveryKind()), 2000, [&](const Bytes& bytes) {
        // CArchiveException is the one refusal allowed here; any other exception fails the test.
        // The XML loop below allows none.
        try {
            use(FromObject<CColourMapper>(bytes));
        } catch (const CArchiveException&) {
        }
    });
    const std::string xml = AsXml(MapperOfEveryKind());
    test::ForEachDamaged(Bytes(xml.begin(), xml.end()), 1000, [&](const Bytes& bytes) {
        use(FromXml<CColourMapper>(std::string(bytes.begin(), bytes.end())));
    });
    // Guards against a test that passes because every damaged form was refused.
    EXPECT_GT(read, 1000);
}

} // namespace
