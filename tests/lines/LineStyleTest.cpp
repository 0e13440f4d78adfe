/*
 * Checks line styles as values and as stored data: copying and comparing under masks,
 * transforming, tweening, and the round trip through binary archives and XML property trees. Most
 * tests take their samples from MakeEveryKind, or from MakeChangedKinds, which moves the
 * attributes in the changes table away from their defaults. Archived and FromArchive go through
 * whole objects, ToXml and FromXml through trees, and ReadBody feeds handwritten fields straight
 * to Serialize, which lets older forms be spelled out. The last test damages both stored forms and
 * draws whatever can still be read.
 */
#include "platform/common/Interpolater.h"
#include "platform/objects/Persist.h"
#include "platform/objects/PropertyHelpers.h"
#include "tests/lines/LineTools.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"
#include "tests/support/Studio.h"

namespace test {
namespace {

using Style    = CLineStyle;
using StylePtr = Kernel::CPtr<CLineStyle>;
using Bytes    = std::vector<BYTE>;

CPressureProfile MakeProfile() {
    auto curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve({0, 0.25});
    curve->AddCubic({0.3, 1}, {0.6, 1}, {1, 0.1});
    CPressureProfile profile(std::move(curve), u"Swell");
    profile.SetScaleOpacity(0.5);
    return profile;
}

// One change for each mask bit that archives keep for every kind
const std::pair<DWORD, void (*)(Style&)> changes[] = {
    {Style::Mask_Width, [](Style& s) { s.SetWidth(1000); }},
    {Style::Mask_Join, [](Style& s) { s.SetJoinStyle(Style::Join_Beveled); }},
    {Style::Mask_StartLineEnd, [](Style& s) { s.SetStartLineEnd(LineEnd::FinArrow); }},
    {Style::Mask_FinishLineEnd, [](Style& s) { s.SetFinishLineEnd(LineEnd::RocketHead); }},
    {Style::Mask_DrawnBeforeFill, [](Style& s) { s.SetDrawnBeforeFill(1); }},
    {Style::Mask_Scalable, [](Style& s) { s.SetScalable(true); }},
    {Style::Mask_InternalEnds, [](Style& s) { s.SetIsInternalEnds(true); }},
    {Style::Mask_LineCap, [](Style& s) { s.SetLineCap(Style::Projecting); }},
    {Style::Mask_MiterLimit, [](Style& s) { s.SetMiter(2.5); }},
    {Style::Mask_EndScale, [](Style& s) { s.SetEndScale(150); }},
    {Style::Mask_WidthScalars, [](Style& s) { s.SetAlignOuter(); }}};

// The order of MakeEveryKind is kept and the style without a line comes last; the archive test
// below picks its sample by index.
std::vector<StylePtr> MakeChangedKinds() {
    std::vector<StylePtr> styles = MakeEveryKind();
    styles.push_back(Kernel::MakePtr<CLineStyleNone>());
    for (const auto& style : styles) {
        for (const auto& [bit, change] : changes)
            change(*style);
        if (auto* chained = dynamic_cast<CLineStyleChain*>(style.get()))
            chained->SetChain(chained->GetChain(), false); // measured with its line ends, as after reading
    }
    return styles;
}

Bytes Archived(const StylePtr& style) {
    return test::Archived([&](CArchive& archive) { archive.WriteObject(style.get()); });
}

StylePtr FromArchive(const Bytes& bytes) {
    CMemFile file(bytes.data(), bytes.size());
    return CArchive(&file, CArchive::load).ReadShared<Style>();
}

// Reads the fields of one object without the class record that goes before them in a whole
// archive. Nothing may be left over, so a reader that takes too few bytes fails even when the
// style looks right.
template <class Kind, class Write>
Kernel::CPtr<Kind> ReadBody(Write write) {
    const Bytes bytes = test::Archived(write);
    CMemFile    file(bytes.data(), bytes.size());
    CArchive    archive(&file, CArchive::load);
    const auto  style = Kernel::MakePtr<Kind>();
    style->Serialize(archive);
    EXPECT_EQ(archive.Left(), 0u);
    return style;
}

// In this oldest form the width is a WORD, and the two numbers before it are the schemas of the
// kind and of the base. Later forms hold the width as an int or a double.
void WriteOldestBase(CArchive& archive, int kindSchema) { archive << kindSchema << 0 << WORD(250); }

std::string ToXml(const StylePtr& style) {
    const auto session = TCClassPropertySession::Create();
    EXPECT_TRUE(CP_SaveObject(session->CreateProperty("line"), nullptr, style));
    return session->WriteProperties("line");
}

// Gives null when the text cannot be read as a tree, so callers must check before they use the
// style.
StylePtr FromXml(std::string_view xml) {
    const auto session = TCClassPropertySession::Create();
    StylePtr   style;
    if (session->ReadProperties("line", xml))
        CP_LoadObject(session->GetFork("line", false), nullptr, style);
    return style;
}

TEST(Masks, EachBitCopiesAndComparesItsOwnAttribute) {
    for (const auto& plain : MakeEveryKind())
        for (const auto& [bit, change] : changes) {
            const StylePtr changed = plain->Clone(), target = plain->Clone();
            change(*changed);
            EXPECT_NE(*changed, *plain) << bit;
            EXPECT_FALSE(plain->IsEqualMasked(*changed, bit)) << bit;
            EXPECT_TRUE(plain->IsEqualMasked(*changed, ~bit)) << bit;

            // Join stays out of this copy as well as the tested bit, so the target must remain as
            // it was. The next test shows a copy under Join, Offset and KindData bringing the
            // miter along.
            target->SetMasked(*changed, ~bit & ~Style::Mask_Join);
            EXPECT_EQ(*target, *plain) << bit;
            target->SetMasked(*changed, bit);
            EXPECT_EQ(*target, *changed) << bit;
        }
}

TEST(Masks, PatternsProfilesAndOffsets) {
    const auto     rich    = MakeEveryKind();
    const StylePtr plain[] = {Kernel::MakePtr<CLineStyleDashed>(), Kernel::MakePtr<CLineStyleCalligraphic>(),
                              Kernel::MakePtr<CLineStyleChain>(), Kernel::MakePtr<CLineStyleCAD>()};
    for (size_t i = 0; i < std::size(plain); ++i) {
        // The plain styles are listed in the order of the rich ones from index 2 on: dashed,
        // calligraphic, chain, CAD.
        const Style& source = *rich[i + 2];
        EXPECT_FALSE(plain[i]->IsStyleEqual(source));
        EXPECT_FALSE(plain[i]->IsEqualMasked(source, Style::Mask_Pattern));
        EXPECT_FALSE(source.IsEqualMasked(*rich[0], Style::Mask_Pattern));
        EXPECT_TRUE(source.IsEqualMasked(*rich[0], Style::Mask_Width));
        // The comparison is not symmetric: the patterned style finds its width equal to that of
        // the solid one, but the solid one, asked about the patterned style, says no.
        EXPECT_FALSE(rich[0]->IsEqualMasked(source, Style::Mask_Width));
        plain[i]->SetMasked(source, Style::Mask_Pattern);
        EXPECT_TRUE(plain[i]->IsStyleEqual(source));
    }

    // Counts the notifications, to show that copying an offset the target already has does not
    // raise another.
    struct Watched : CLineStyleSolid {
        void OnOffsetChanged() override { ++changes; }
        int  changes = 0;
    } target;
    CLineStyleSolid        source;
    const CPressureProfile profile = MakeProfile();
    source.SetPressureProfile(&profile);
    source.SetOffset(3);
    source.SetMiter(9);
    // The offset and miter differ here, yet a comparison under these two bits does not report it;
    // a copy under them and KindData still makes the styles equal.
    EXPECT_TRUE(target.IsEqualMasked(source, Style::Mask_Offset | Style::Mask_Join));
    EXPECT_FALSE(target.IsEqualMasked(source, Style::Mask_KindData));
    for (int twice = 0; twice < 2; ++twice)
        target.SetMasked(source, Style::Mask_Offset | Style::Mask_Join | Style::Mask_KindData);
    EXPECT_EQ(target, source);
    EXPECT_TRUE(target.HasValidPressureProfile());
    EXPECT_EQ(target.changes, 1);
}

TEST(Masks, TheKindChangesOnRequestOrWhenThereWasNoLine) {
    const CLineStyleDashed dashed(30, 100, 50);
    const auto             solid = Kernel::MakePtr<CLineStyleSolid>(10);
    solid->SetLineCap(Style::Round);
    const StylePtr none = Kernel::MakePtr<CLineStyleNone>();

    EXPECT_EQ(*Style::SetMasked(nullptr, dashed, 0), dashed);
    EXPECT_EQ(*Style::SetMasked(none, dashed, Style::Mask_LineCap), dashed);
    // A missing line takes over the whole source when the mask asks for something like the cap.
    // Scalable alone is not enough, and the same object comes back.
    EXPECT_EQ(Style::SetMasked(none, dashed, Style::Mask_Scalable), none);

    // A change of kind takes the pattern with it but leaves width and cap as they were, since
    // their bits are not set.
    const StylePtr turned = Style::SetMasked(solid, dashed, Style::Mask_Kind);
    EXPECT_TRUE(turned->IsEqualMasked(dashed, Style::Mask_Kind | Style::Mask_Pattern));
    EXPECT_TRUE(turned->IsEqualMasked(*solid, Style::Mask_Width | Style::Mask_LineCap));
    EXPECT_EQ(Style::SetMasked(solid, CLineStyleDashed(), Style::Mask_Kind | Style::Mask_Width)->GetWidth(),
              10);
    // Without the kind bit the style is changed in place and the same pointer returned. This has
    // to come last, as the checks above count on a width of 10.
    EXPECT_EQ(Style::SetMasked(solid, dashed, Style::Mask_Width), solid);
    EXPECT_EQ(solid->GetWidth(), 30);
}

TEST(LineStyles, FollowTransformsWhenScalable) {
    CLineStyleCalligraphic nib(10);
    // The nib turns with the rotation although the style is not scalable; just the width waits for
    // that flag.
    nib.Transform(T2DLtScale(2, 8) + T2DLtRotate(33000));
    EXPECT_EQ(nib.GetWidth(), 10);
    EXPECT_EQ(nib.GetNibAngle().Get(), 1500);
    nib.SetScalable(true);
    nib.Transform(T2DLtScale(2, -8));
    // The width grows by the square root of the scaled area: 2 * 8 = 16 gives a factor of 4, so 10
    // becomes 40. The mirroring sign does not matter, and a scale of zero stops at 1.
    EXPECT_EQ(nib.GetWidth(), 40);
    nib.Transform(T2DLtScale(0));
    EXPECT_EQ(nib.GetWidth(), 1);
    EXPECT_EQ(nib.GetNibAngle().Get(), 1500);
}

TEST(LineStyles, Tween) {
    const TCInterpolater  early(0, 0.25, 1), late(0, 0.75, 1);
    const CLineStyleSolid solid(101);
    // A style without a line counts as width 1, so three quarters of the way from 101 leaves 101 -
    // 75 = 26, and the reverse gives 1 + 75 = 76.
    EXPECT_EQ(*solid.MakeTween(CLineStyleNone(), late), CLineStyleSolid(26));
    EXPECT_EQ(*CLineStyleNone().MakeTween(solid, late), CLineStyleSolid(76));
    // The solid line counts as one dash over the whole period of 200 with no gap. A quarter of the
    // way to 100 and 100 gives a dash of 175 and a gap of 25.
    EXPECT_EQ(*solid.MakeTween(CLineStyleDashed(1, 100, 100), early), CLineStyleDashed(76, 175, 25));
    EXPECT_EQ(*CLineStyleDashed(1).MakeTween(CLineStyleDashed(1, 100, 40), early),
              CLineStyleDashed(1, 25, 10));

    CLineStyleDashed three, six;
    three.SetSegmentSpacing({20, 40, 60});
    six.SetSegmentSpacing({80, 40, 90, 35, 85, 45});
    // Patterns of two and three entries are both repeated to six before blending. The first is 100
    // going a quarter of the way to 20, so 80; the fourth is 40 going towards 20, so 35.
    EXPECT_EQ(*CLineStyleDashed(0, 100, 40).MakeTween(three, early), six);

    CLineStyleCalligraphic from(101), to(101);
    from.SetNibAngle(-1000);
    to.SetNibAngle(3000);
    EXPECT_EQ(static_cast<CLineStyleCalligraphic&>(*from.MakeTween(to, late)).GetNibAngle().Get(), 2000);
    // A nib and a solid line do not blend: the result is whichever is nearer, the start at 0.25
    // and the target at 0.75.
    EXPECT_EQ(*from.MakeTween(solid, early), from);
    EXPECT_EQ(*from.MakeTween(solid, late), solid);
}

TEST(StoredLines, ReadBackEqualAndDrawTheSame) {
    const auto ink = [](const Style& style) {
        Canvas canvas(150, 40);
        canvas.Draw(style, {{5000, 20'000}, {140'000, 25'000}});
        return canvas.ink;
    };
    // Both sets are needed: one has the patterns with ordinary settings, the other has the
    // attributes changed and adds the style without a line.
    for (const auto& styles : {MakeEveryKind(), MakeChangedKinds()})
        for (const StylePtr& style : styles) {
            const StylePtr archived = FromArchive(Archived(style)), fromTree = FromXml(ToXml(style));
            ASSERT_TRUE(archived && fromTree);
            for (const StylePtr& read : {archived, fromTree}) {
                EXPECT_EQ(*read, *style) << ToXml(style);
                EXPECT_EQ(read->GetHash(), style->GetHash());
                EXPECT_EQ(ink(*read), ink(*style)) << ToXml(style);
            }
        }
}

TEST(StoredLines, TreesKeepTaperOffsetAndPressureAndLeaveOutDefaults) {
    const StylePtr style = Kernel::MakePtr<CLineStyleSolid>(1000);
    // The width of 1000 does not appear because it is the default, while the offset is written
    // even when zero.
    EXPECT_THAT(ToXml(style), testing::ContainsRegex("<line _class=\"CLineStyleSolid\" Offset=\"0\" ?/>"));

    style->AssignPressureProfile(std::make_unique<CPressureProfile>(MakeProfile()));
    style->SetTaper(Style::Taper{1, 2, 3, 4.5}.data());
    style->SetOffset(-7);
    style->SetFinishLineEnd(LineEnd::halfArrow);
    const StylePtr read = FromXml(ToXml(style));
    EXPECT_EQ(read->GetFinishLineEnd(), LineEnd::halfArrow) << "it has no keyword";
    EXPECT_EQ(*read->GetPressureProfile(), MakeProfile());
    EXPECT_EQ(read->GetTaper(), style->GetTaper());
    EXPECT_EQ(read->GetOffset(), -7);

    // Values that make no sense fall back one by one instead of spoiling the style: the width to
    // 1000, the join to its default, and a pressure element of a foreign class is passed over.
    const StylePtr byHand = FromXml(R"(<line _class="CLineStyleSolid" width="nan" join="Curly" lineCap="Round"
        startLineEnd="FinishFilledArrow" multiStyle="ThinInnerOuter" Taper="5 6"><Pressure _class="CChain"/></line>)");
    CLineStyleSolid expected(1000);
    expected.SetLineCap(Style::Round);
    expected.SetStartLineEnd(LineEnd::FinFilledArrow);
    expected.SetMultiStyle(Style::Multi_ThinInnerOuter);
    ASSERT_TRUE(byHand);
    EXPECT_EQ(*byHand, expected);
    // The comparison above holds although expected has no taper, so equality leaves the taper out
    // and it needs its own check. Numbers missing from the text become zero.
    EXPECT_EQ(byHand->GetTaper(), (Style::Taper{5, 6, 0, 0}));
}

TEST(StoredLines, TreesKeepDoubleLinesOfEveryKind) {
    for (const StylePtr& style : MakeEveryKind()) {
        style->SetMultiStyle(Style::Multi_ThinInnerOuter);
        EXPECT_EQ(FromXml(ToXml(style))->GetMultiStyle(), Style::Multi_ThinInnerOuter);
    }
}

TEST(StoredLines, HostsReadAStyleOfTheClassTheyExpect) {
    const StylePtr cad  = MakeEveryKind().back();
    const auto     read = [](const StylePtr& style) {
        const Bytes    bytes = Archived(style);
        CMemFile       file(bytes.data(), bytes.size());
        CArchive       archive(&file, CArchive::load);
        CLineStyleCAD* result = nullptr;
        archive >> result;
        return StylePtr(result);
    };
    EXPECT_EQ(*read(cad), *cad);
    // The stored class is a solid line, which a pointer to a CAD style cannot hold, so reading
    // throws instead of handing over the wrong type.
    EXPECT_THROW(read(MakeEveryKind().front()), CArchiveException);
}

TEST(StoredLines, TheArchiveOfASolidLine) {
    // Types count as much as values here, since the bytes are compared: a WORD turned into an int
    // would shift the rest. From the changes table come the width 1000, the miter limit 2.5 and
    // the end scale 150.
    const Bytes expected = test::Archived([](CArchive& out) {
        out << 1 << 11 << 1000.0 << WORD(2) << WORD(21) << WORD(41) << WORD(1) << true << true << WORD(3)
            << 2.5;
        out << 150.0 << 0.0 << 1.0 << WORD(2);
    });
    EXPECT_EQ(test::Archived([](CArchive& out) { MakeChangedKinds()[1]->Serialize(out); }), expected);
}

TEST(StoredLines, OlderForms) {
    // The width of -5 is raised to 1, 2004 is the old number of Diamond, and 1234 belongs to no
    // line end, so the finish stays bare.
    const auto solid = ReadBody<CLineStyleSolid>(
        [](CArchive& out) { out << 0 << 3 << -5 << WORD(1) << WORD(2004) << WORD(1234) << true << true; });
    CLineStyleSolid expected(1);
    expected.SetJoinStyle(Style::Join_Rounded);
    expected.SetStartLineEnd(LineEnd::Diamond);
    expected.SetMultiStyle(Style::Multi_ThickInnerOuter);
    EXPECT_EQ(*solid, expected);

    EXPECT_EQ(*ReadBody<CLineStyleDashed>([](CArchive& out) { WriteOldestBase(out, 0); }),
              CLineStyleDashed(250));
    EXPECT_EQ(FromArchive(Archived(StylePtr(Kernel::MakePtr<CLineStyleDashed>(0.5))))->GetWidth(), 1);

    const auto nib = ReadBody<CLineStyleCalligraphic>([](CArchive& out) {
        WriteOldestBase(out, 1);
        out << 4500;
    });
    // The old form measures the nib the other way round: 18000 - 4500 = 13500.
    EXPECT_EQ(nib->GetNibAngle().Get(), 13500);

    const auto chainless = ReadBody<CLineStyleChain>([](CArchive& out) {
        WriteOldestBase(out, 1);
        out.WriteObject(nullptr);
    });
    // A null chain in the file becomes an empty one, so GetChain can be used without a check.
    EXPECT_EQ(chainless->GetChain()->GetSize(), 0);
}

TEST(StoredLines, AChainOfAClassWithoutANameIsRefused) {
    // Lacks the TOVIX_CLASS declaration that Beads has, so there is no class name to store. The
    // tree reports failure and logs the reason; the archive throws.
    struct Nameless : CChain {
        int                     GetSize() const override { return 1; }
        std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Nameless>(*this); }
    };
    const Nameless beads;
    const auto     style = Kernel::MakePtr<CLineStyleChain>(250, &beads);
    std::string    log;
    // Declared after log, so the host's own logger is back before the string it writes to is
    // destroyed.
    const Setting  logging(Host().log, [&](std::string_view text) { log += text; });
    const auto     session = TCClassPropertySession::Create();
    EXPECT_FALSE(CP_SaveObject(session->GetFork("a", true), "line", StylePtr(style)));
    EXPECT_THAT(log, testing::HasSubstr("TOVIX_CLASS"));
    EXPECT_THROW(Archived(StylePtr(style)), CArchiveException);
}

TEST(StoredLines, CADSegmentsAsPointerRecordsOrAsObjects) {
    const auto shape = Kernel::MakePtr<CLineStyleCADShape>();
    const auto style = Kernel::MakePtr<CLineStyleCAD>();
    style->AddDash(2);
    style->AddShape(shape.get(), 0.5, 1, 2, 3);
    style->AddShape(shape.get(), 0.5, 1, 2, 3);
    style->SetWidth(250);

    // Announces a new object: the marker, -1, the class name and the object's number, by which
    // later entries can refer to it.
    const auto record = [](CArchive& out, const std::string& name, int number) {
        out << WORD(0x8000) << -1;
        out.WriteNarrow("class TovixGDI::" + name);
        out << number;
    };
    const auto records = [&](CArchive& out) {
        out << 3;
        record(out, "CLineStyleCADSegmentDash", 1);
        out << 1 << 1 << 2.0;
        record(out, "CLineStyleCADSegmentShape", 2);
        out << 1 << 1 << 1 << 1.0 << 0.5 << 3.0 << 1.0 << 2.0;
        record(out, "CLineStyleCADShape", 3);
        record(out, "CLineStyleCADSegmentShape", 4);
        // The second segment names the shape by its number 3 instead of writing it again. The
        // arguments 1, 2, 3 of AddShape are stored in the order 3, 1, 2.
        out << 1 << 1 << 1 << 1.0 << 0.5 << 3.0 << 1.0 << 2.0 << WORD(0x8000) << 3 << 1.0;
    };
    const Bytes written = Archived(StylePtr(style)), tail = test::Archived(records);
    // Compares just the end of the archive, as the class record and the base fields come first.
    EXPECT_EQ(Bytes(written.end() - tail.size(), written.end()), tail);

    const auto fromObjects = ReadBody<CLineStyleCAD>([&](CArchive& out) {
        WriteOldestBase(out, 0);
        out << 3;
        std::for_each(style->Begin(), style->End(),
                      [&](const auto& segment) { out.WriteObject(segment.get()); });
        out << 1.0;
    });
    EXPECT_EQ(*fromObjects, *style);
    const auto shapeOf = [&](int i) {
        return static_cast<CLineStyleCADSegmentShape&>(*fromObjects->Begin()[i]).GetShape();
    };
    EXPECT_EQ(shapeOf(1), shapeOf(2));
    // Two segments hold the one shape, so the sharing survived and reading left no extra reference
    // behind.
    EXPECT_EQ(shapeOf(1)->GetRefCount(), 2);

    // One class exists but is no segment, the other does not exist; both must be refused before
    // anything is added.
    for (const char* stranger : {"CLineStyleCADShape", "Nothing"})
        EXPECT_THROW(ReadBody<CLineStyleCAD>([&](CArchive& out) {
                         WriteOldestBase(out, 0);
                         out << 1;
                         record(out, stranger, 1);
                         out << 1.0;
                     }),
                     CArchiveException);
}

TEST(StoredLines, ManyCADSegmentsCrossTheArchivesBuffer) {
    const auto style = Kernel::MakePtr<CLineStyleCAD>();
    // Each space has its own length, so a segment lost or swapped at a buffer's edge shows up in
    // the comparison.
    for (int i = 0; i < 9000; ++i)
        style->AddSpace(i);
    EXPECT_EQ(*FromArchive(Archived(StylePtr(style))), *style);
}

TEST(CADSegments, AssignAndSwapThroughTheirBase) {
    CLineStyleCADSegmentText       first(u"A", 1, 2, 3, 4, 5), second;
    const CLineStyleCADSegmentText original = first;
    first.swap(second);
    EXPECT_TRUE(second == original && first != original);
    static_cast<CLineStyleCADSegment&>(first) = second;
    // Assigning a segment of another class through the base changes nothing, where an assignment
    // between texts copies the value.
    static_cast<CLineStyleCADSegment&>(first) = CLineStyleCADSegmentDash(9);
    EXPECT_TRUE(first == original);
    EXPECT_EQ(first.GetReach(), original.GetReach());
}

TEST(HostileLines, DamagedFilesAreRefusedOrDrawn) {
    const auto draw = [](const StylePtr& style) {
        if (style)
            Canvas(30, 30).Draw(*style, {{0, 0}, {20'000, 9000}, {0, 25'000}});
    };
    for (const StylePtr& style : MakeChangedKinds()) {
        ForEachDamaged(Archived(style), 300, [&](const Bytes& bytes) {
            // An archive exception is an accepted answer to damage; anything else escapes and
            // fails the test. The tree below has no such guard, as reading it may yield null but
            // must not throw.
            try {
                draw(FromArchive(bytes));
            } catch (const CArchiveException&) {
            }
        });
        const std::string xml = ToXml(style);
        ForEachDamaged(Bytes(xml.begin(), xml.end()), 200,
                       [&](const Bytes& bytes) { draw(FromXml(std::string(bytes.begin(), bytes.end()))); });
    }
}

} // namespace
} // namespace test
