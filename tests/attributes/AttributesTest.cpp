/*
 * Checks that pens, brushes, fonts, clips and paths keep what they should when copied,
 * transformed, archived, written as properties or sent to a metafile stream. DashedPen and
 * EdgedBrush supply sample objects, and ThroughArchive and ThroughXml send an object out and back
 * so that a test can compare both ends. The stream test builds its expected bytes by hand and
 * compares them whole. The hostile tests feed in a wrong class, lone record numbers and damaged
 * bytes, and expect an exception or a usable object.
 */
#include "platform/gdi/Objects.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleNone.h"
#include "src/lines/LineStyleSolid.h"
#include "tests/support/Damage.h"
#include "tests/support/Recorder.h"

#include <cstring>

using namespace test;

namespace {

// The three parts are locals that die on return, so the pen must hold copies of its own.
CGDIPen DashedPen() {
    const CFillSolid        fill(RGB(1, 2, 3));
    const CTransparencyFlat half(128);
    const CLineStyleDashed  dashes(40, 300, 100);
    return {&fill, &half, &dashes};
}

// Uses the pen's line style as the brush's edge. The pen is gone after the return, so the brush
// has to keep the parts alive by itself.
CGDIBrush EdgedBrush() {
    const CGDIPen pen = DashedPen();
    return {pen.GetFill(), pen.GetTransparency(), pen.GetLineStyle()};
}

// Compares values, because two brushes made separately from one colour are unequal under their own
// operator. Line styles and edges are left to the caller.
void ExpectSamePaint(const CAttributeBundle& a, const CAttributeBundle& b) {
    EXPECT_EQ(a.GetFill()->GetLastColour()->GetRGB(), b.GetFill()->GetLastColour()->GetRGB());
    EXPECT_EQ(a.GetTransparency()->GetLastColour()->GetIntensity(),
              b.GetTransparency()->GetLastColour()->GetIntensity());
}

// Writes the object together with its class, so what comes back has the class that was archived,
// not just T. The smart pointer takes hold of it inside the callback and carries it past the
// archive's end.
template <class T>
Kernel::CPtr<T> ThroughArchive(const T& object) {
    Kernel::CPtr<T> copy;
    Loaded(Archived([&](CArchive& archive) { archive.WriteObject(&object); }), [&](CArchive& archive) {
        T* read = nullptr;
        archive >> read;
        copy = read;
    });
    return copy;
}

// Reads with a second session, so that only the written text can carry values across. T must be
// default constructible, and a failed read is reported but does not stop the test.
template <class T>
T ThroughXml(const T& object) {
    const auto writer = TCClassPropertySession::Create();
    object.GetProperties(writer->GetFork("document", true));
    const auto reader = TCClassPropertySession::Create();
    EXPECT_TRUE(reader->ReadProperties("document", writer->WriteProperties("document")));
    T copy;
    copy.SetProperties(reader->GetFork("document", false));
    return copy;
}

// Copies whole four-byte words and drops a remainder: 10 bytes give 2 words. Copying avoids
// reading the byte buffer through an int pointer.
std::vector<int32_t> Words(const std::vector<BYTE>& bytes) {
    std::vector<int32_t> words(bytes.size() / 4);
    std::memcpy(words.data(), bytes.data(), words.size() * 4);
    return words;
}

TEST(Attributes, HeldMembersAreSharedAndOthersCopied) {
    const auto           held = Kernel::MakePtr<CFillSolid>(RGB(1, 2, 3));
    const CFillSolid     local(RGB(1, 2, 3));
    const CFillNone      plainNone, shadingNone(30);
    const CLineStyleNone noLine;

    // A fill that already has an owner is shared, while one on the stack is copied, since a brush
    // could outlive it.
    EXPECT_EQ(CGDIBrush(held.get(), nullptr).GetFill(), held.get());
    EXPECT_NE(CGDIBrush(&local, nullptr).GetFill(), &local);
    EXPECT_EQ(*CGDIBrush(&local, nullptr).GetFill(), local);
    // A plain empty fill is replaced by the common null object. One with a shade or a blend mode
    // cannot be, as that setting would be lost.
    EXPECT_EQ(CGDIBrush(&plainNone, nullptr).GetFill(), CFill::GetNull());
    EXPECT_EQ(CGDIBrush(&shadingNone, nullptr).GetFill()->GetShade(), 30);
    CFillNone multiplying;
    multiplying.SetBlendMode(Fill::Multiply);
    EXPECT_EQ(CGDIBrush(&multiplying, nullptr).GetBlendMode(), Fill::Multiply);
    EXPECT_EQ(CGDIPen(&plainNone, &plainNone, &noLine), *CGDIPen::GetNull());
    // The temporary brush that shared this fill has released it again, leaving the one reference
    // held here.
    EXPECT_EQ(held->GetRefCount(), 1);

    EXPECT_EQ(CGDIBrush(nullptr, nullptr), *CGDIBrush::GetStockBlack());
    EXPECT_EQ(CGDIBrush(RGB(255, 255, 255)), *CGDIBrush::GetStockWhite());
    // The fills are equal in colour but are separate objects, and that is enough to make the
    // brushes differ.
    EXPECT_NE(CGDIBrush(RGB(1, 0, 0)), CGDIBrush(RGB(1, 0, 0)));

    const CGDIPen pen = DashedPen();
    EXPECT_EQ(*pen.Clone(), pen);
    // Clone gives an equal pen, whereas DeepClone must give the new pen a fill and a line style of
    // its own.
    EXPECT_NE(pen.DeepClone()->GetFill(), pen.GetFill());
    EXPECT_NE(pen.DeepClone()->GetLineStyle(), pen.GetLineStyle());
    ExpectSamePaint(*pen.CloneGDI(), pen);
    EXPECT_TRUE(dynamic_cast<CBrushNone*>(CBrushNone().CloneGDI().get()));
}

TEST(Attributes, ALocalFillKeepsItsAdjustments) {
    const CRGBColour red(RGB(200, 0, 0));
    CFillLinear      fill;
    fill.SetReColour(&red);
    const CGDIBrush brush(&fill, nullptr);
    const CGDIPen   pen(&fill, nullptr);
    const auto      moved = brush.GetTransformed(T2DLtScale(2), true), deep = brush.DeepClone();
    // Covers four ways a fill gets copied: into a brush, into a pen, by a transform and by a deep
    // clone. Each could drop the recolouring while keeping the rest.
    for (const CFill* copy : {brush.GetFill(), pen.GetFill(), moved->GetFill(), deep->GetFill()}) {
        // Stops the test here on null, because the next check dereferences the pointer.
        ASSERT_NE(copy->GetReColour(), nullptr);
        EXPECT_EQ(copy->GetReColour()->GetRGB(), red.GetRGB());
    }
}

TEST(Attributes, WhatShowsAndWhatIsTransparent) {
    const CLineStyleSolid solid(1);
    const CLineStyleChain chain;
    EXPECT_TRUE(CGDIPen().IsNone());
    // Without a fill a solid line shows nothing, but a chain still counts as visible.
    EXPECT_TRUE(CGDIPen(CFill::GetNull(), &solid).IsNone());
    EXPECT_FALSE(CGDIPen(CFill::GetNull(), &chain).IsNone());
    EXPECT_FALSE(CGDIPen(RGB(0, 0, 0), 1).IsTransparent());
    // Anything short of full opacity counts, so 254 is already transparent.
    EXPECT_TRUE(CGDIPen(RGB(0, 0, 0), 1, 254).IsTransparent());

    const auto gradient = CGDIBrush::CreateLinearFillBrush({0, 0, 10, 10}, RGB(1, 2, 3), RGB(4, 5, 6));
    EXPECT_FALSE(gradient->IsSolid() || gradient->IsTransparent());
    EXPECT_EQ(gradient->GetFill()->GetLastColour()->GetRGB(), RGB(4, 5, 6));
    // Being solid depends on the fill alone; an intensity of 100 does not change it.
    EXPECT_TRUE(CGDIBrush(RGB(1, 2, 3), 100).IsSolid());
}

TEST(Attributes, ATransformedCopyLeavesTheOriginalAlone) {
    const auto brush = CGDIBrush::CreateLinearFillBrush({0, 0, 100, 100}, RGB(0, 0, 0), RGB(9, 9, 9), 50);
    brush->SetLineStyle(DashedPen().GetLineStyle());
    const auto endOf = [](const CGDIBrush& of) {
        // The cast to a reference throws if the fill is not linear, and the point is returned by
        // value, so a later change to the brush cannot alter it.
        return dynamic_cast<const CFillLinear&>(*of.GetFill()).GetEnd();
    };
    const double before = endOf(*brush).x;

    const auto copy = brush->GetTransformed(T2DLtScale(3), true);
    EXPECT_EQ(endOf(*copy).x, 3 * before);
    EXPECT_EQ(endOf(*brush).x, before);
    EXPECT_EQ(copy->GetTransparency(), brush->GetTransparency());
    // Passing true scales the line as well, 40 * 3 = 120, and leaves it marked as not scalable.
    // The pen below passes false and stays at 40.
    EXPECT_DOUBLE_EQ(copy->GetEdge()->GetWidth(), 120);
    EXPECT_FALSE(copy->GetEdge()->IsScalable());
    EXPECT_EQ(DashedPen().GetTransformed(T2DLtScale(3), false)->GetLineStyle()->GetWidth(), 40);
}

TEST(Attributes, ASurfacePenHasItsLikeAtEveryScale) {
    const CSurfacePen solid(CSurfacePen::Solid, 2, RGB(1, 2, 3));
    EXPECT_EQ(solid.GetPen(3), solid.GetPen(3));
    EXPECT_EQ(solid.GetPen(3)->GetLineStyle()->GetWidth(), 6);
    // 2 * 1.25 is 2.5, which rounds to the even 2 and not to 3.
    EXPECT_EQ(solid.GetPen(1.25)->GetLineStyle()->GetWidth(), 2) << "halves go to the even";

    const CSurfacePen dotted(CSurfacePen::Dotted, 0, RGB(1, 2, 3));
    // A width of 0 acts as 1 here, and the dotted line keeps the fraction: 1 * 2.5 = 2.5.
    EXPECT_EQ(dynamic_cast<const CLineStyleDashed&>(*dotted.GetPen(2.5)->GetLineStyle()).GetWidth(), 2.5);
    EXPECT_EQ(dotted.GetCPen()->data->style, DWORD(PS_DOT));

    const CSurfacePen none(CSurfacePen::None, 1, RGB(1, 2, 3));
    EXPECT_EQ(none.GetCPen(), nullptr);
    EXPECT_TRUE(none.GetPen(1)->IsNone());
}

TEST(Attributes, APathGathersBandsAndLines) {
    CPath path;
    path.LineTo({100, 0});
    path.LineTo({7, 8}, {9, 10});
    path.LineTo({9, 10});
    // The checks below index up to 2, so a shorter path must end the test.
    ASSERT_EQ(path.GetSize(), 3);
    // One point draws a band from the current position, here (0, 0), to that point. Its corners
    // are start and end moved by +500 on both axes, then end and start moved by -500.
    EXPECT_EQ(path.GetAt(0)->curves[0].points, Points({{500, 500}, {600, 500}, {-400, -500}, {-500, -500}}));
    EXPECT_EQ(path.GetAt(1)->curves[0].points, Points({{7, 8}, {9, 10}}));
    // The two-point line moved the current position to (9, 10), so this band starts at (509, 510).
    // Had it stayed at (100, 0), the corner would be (600, 500).
    EXPECT_EQ(path.GetAt(2)->curves[0].points[0], CPoint(509, 510));
}

TEST(Attributes, ArchivesKeepWhatTheyAlwaysHave) {
    const auto pen = ThroughArchive(DashedPen());
    ExpectSamePaint(*pen, DashedPen());
    EXPECT_EQ(*pen->GetLineStyle(), *DashedPen().GetLineStyle());

    const auto brush = ThroughArchive(EdgedBrush());
    ExpectSamePaint(*brush, EdgedBrush());
    // The binary archive does not carry a brush's edge; the property tree does.
    EXPECT_FALSE(brush->HasEdge());
    EXPECT_TRUE(ThroughArchive(CBrushNone())->IsNone());

    CGDIFont font(u"Face", -120, 161);
    font.lfItalic       = 1;
    // Index 20 lies beyond the four letters of the name.
    font.lfFaceName[20] = u'x';
    EXPECT_EQ(*ThroughArchive(font)->GetFont(), *font.GetFont());
    // Two four-byte words come before the 92 bytes of a LOGFONTW, 100 in all.
    EXPECT_EQ(Archived([&](CArchive& archive) { CFontNone().Serialize(archive); }).size(), 4u + 4 + 92);

    const auto clipBytes = Archived([](CArchive& archive) { CClip({1, 2, 3, 4}).Serialize(archive); });
    // The clip writes a single zero word and no rectangle, so loading it gives the null region.
    EXPECT_EQ(Words(clipBytes), std::vector{0});
    CClip clip;
    Loaded(clipBytes, [&](CArchive& archive) { clip.Serialize(archive); });
    EXPECT_EQ(clip.GetClipRegion(), CClip::GetNull()->GetClipRegion());
}

TEST(Attributes, KindsStayWhatTheyAreInArchivesAndClones) {
    // Each kind writes a schema of its own before its base.
    const auto expectOneMoreWord = [](auto kind, auto base) {
        auto wanted = Archived([&](CArchive& archive) { base.Serialize(archive); });
        // Puts four zero bytes, a schema of 0, in front of what the base alone writes.
        wanted.insert(wanted.begin(), 4, 0);
        EXPECT_EQ(Archived([&](CArchive& archive) { kind.Serialize(archive); }), wanted);
    };
    const CRGBColour red(RGB(200, 0, 0));
    expectOneMoreWord(CPenNone(), *CGDIPen::GetNull());
    expectOneMoreWord(CSurfacePen(CSurfacePen::Dotted, 3, 77), CGDIPen());
    expectOneMoreWord(CSurfaceBrush(&red), CGDIBrush(&red));
    expectOneMoreWord(CClipNone(), CClip());

    CPath path;
    path.LineTo({100, 0});
    // A path comes back with its class but without its curves.
    EXPECT_TRUE(ThroughArchive(path)->curves.empty());
    EXPECT_TRUE(ThroughArchive(CPenNone())->CloneGDI()->IsKindOf(CPenNone::GetThisClass()));
    EXPECT_TRUE(ThroughArchive(CSurfacePen())->Clone()->IsKindOf(CSurfacePen::GetThisClass()));
    EXPECT_TRUE(dynamic_cast<CSurfaceBrush&>(*CSurfaceBrush(&red).Clone()).GetCBrush());

    const CGDIBrush brush = EdgedBrush();
    const auto      deep  = brush.DeepClone();
    ExpectSamePaint(*deep, brush);
    EXPECT_TRUE(deep->GetFill() != brush.GetFill() && deep->GetEdge() != brush.GetEdge());
    EXPECT_EQ(*deep->GetEdge(), *brush.GetEdge());
}

TEST(Attributes, PropertyTreesKeepEverything) {
    const CGDIBrush brush = ThroughXml(EdgedBrush());
    ExpectSamePaint(brush, EdgedBrush());
    EXPECT_EQ(*brush.GetEdge(), *EdgedBrush().GetEdge());
    EXPECT_EQ(*ThroughXml(DashedPen()).GetLineStyle(), *DashedPen().GetLineStyle());

    const CGDIFont font(u"Two Words", -120, 161);
    EXPECT_EQ(*ThroughXml(font).GetFont(), *font.GetFont());

    CGDIPen    pen     = DashedPen();
    const auto session = TCClassPropertySession::Create();
    // Reading from an empty fork must reset the pen to its defaults and not leave the old values
    // standing.
    pen.SetProperties(session->GetFork("empty", true));
    EXPECT_EQ(pen, CGDIPen());
}

TEST(Attributes, RecordsCanBeReadOneAfterAnother) {
    const auto bytes = Archived([](CGDIArchive& archive) {
        archive.WriteRecord(CBrushNone());
        archive.WriteRecord(EdgedBrush());
        DashedPen().SerializeMetaFile(&archive);
    });
    EXPECT_EQ(Words(bytes)[0], 101);
    Loaded(bytes, [](CGDIArchive& archive) {
        // The record is read as a plain brush, so its own number has to bring back the empty kind.
        EXPECT_TRUE(archive.ReadRecord<CGDIBrush>()->IsNone());
        ExpectSamePaint(*archive.ReadRecord<CGDIBrush>(), EdgedBrush());
        CGDIPen pen;
        // The same call writes or reads, depending on the archive's direction.
        pen.SerializeMetaFile(&archive);
        ExpectSamePaint(pen, DashedPen());
        // Nothing left over shows that each read consumed exactly its own record.
        EXPECT_EQ(archive.Left(), 0u);
    });
}

// Ignores text and returns a default transform, so the bytes in the archive come from CMetaFileRC
// itself.
class StreamRC : public CMetaFileRC {
public:
    using CMetaFileRC::CMetaFileRC;

    T2DLtGeneral GetRasterTransform() const override { return {}; }
    void         ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                                bool) override {}
};

TEST(MetaFileRC, WritesItsStream) {
    const T2DArrayPoint triangle = Points({{1, 2}, {3, 4}, {5, 6}});
    const CGDIBrush     brush    = EdgedBrush();

    const auto written  = Archived([&](CGDIArchive& archive) {
        StreamRC context(&archive);
        context.Create(CRect(0, 0, 100, 50));
        context.Polygon(triangle);
        context.PolyLine(triangle);
        context.PolyPolygon(triangle, {3});
        { const CBrushSession pushed(&context, brush); }
        { const CPenSession pushed(&context, DashedPen()); }
    });
    // The type of each literal matters: an int takes four bytes and a WORD two, and the streams
    // are compared byte by byte.
    const auto expected = Archived([&](CGDIArchive& archive) {
        archive << 500 << 0 << 0 << 100 << 50;
        archive << 0 << 1 << 2 << 3 << 4 << 5 << 6;
        // Here the lengths are stored: WORD(3) points, their coordinates, then WORD(1) polygon
        // with 3 points.
        archive << 1 << WORD(3) << 1 << 2 << 3 << 4 << 5 << 6 << WORD(1) << 3;
        archive << 102 << 100;
        // The brush goes out as its fill and transparency; its edge is not in the stream.
        archive.WriteRecord(*brush.GetFill());
        archive.WriteRecord(*brush.GetTransparency());
        archive << 103 << 203;
    });
    EXPECT_EQ(written, expected);
}

TEST(MetaFileRC, RefusesAShapeThatItsRecordCannotCount) {
    const Mistakes quiet;
    T2DArrayPoint  many;
    // The count is stored as a WORD, which ends at 65535; 70000 would wrap to 4464. The shape must
    // be refused before a single byte is written.
    many.resize(70000);
    const auto written = Archived([&](CGDIArchive& archive) {
        StreamRC context(&archive);
        context.PolyPolygon(many, {70000});
        EXPECT_TRUE(context.HadError());
    });
    EXPECT_TRUE(written.empty());
}

TEST(AttributesHostile, ObjectsOfAnotherClassAreRefused) {
    const CLineStyleSolid notAFill(1);
    const auto            bytes = Archived([&](CArchive& archive) {
        // Imitates a brush: a schema of 0, then a line style where the fill belongs, then a null
        // transparency.
        archive << 0;
        archive.WriteObject(&notAFill);
        archive.WriteObject(nullptr);
    });
    CGDIBrush             brush;
    EXPECT_THROW(Loaded(bytes, [&](CArchive& archive) { brush.Serialize(archive); }), CArchiveException);

    // Each archive ends right after the number, so even 100, which a fill and a transparency
    // follow in the stream test, has nothing to read.
    for (const int id : {100, 301, 9999})
        EXPECT_THROW(Loaded(Archived([&](CArchive& archive) { archive << id; }),
                            [&](CGDIArchive& archive) { brush.SerializeMetaFile(&archive); }),
                     CArchiveException);
    // The failed reads must leave the brush as it was constructed.
    EXPECT_EQ(brush, CGDIBrush());
}

TEST(AttributesHostile, DamagedArchivesThrowOrGiveUsableObjects) {
    const Mistakes quiet;
    const CGDIPen  pen = DashedPen();
    // 31 characters and the terminator fill the 32 places of the face name, so damage to the last
    // one could leave it unterminated.
    const CGDIFont font(u"A name of thirty-one characters", -100);
    const auto     good = Archived([&](CArchive& archive) {
        archive.WriteObject(&font);
        archive.WriteObject(&pen);
    });
    ForEachDamaged(good, 300, [](const std::vector<BYTE>& bytes) {
        try {
            Loaded(bytes, [](CArchive& archive) {
                if (const auto read = archive.ReadShared<CGDIFont>()) {
                    // Damage may change the name but must not remove its terminator, since
                    // measuring text next uses the font.
                    EXPECT_THAT(read->lfFaceName, testing::Contains(0));
                    read->GetNominalBBox(u"Ag");
                }
                if (const auto read = archive.ReadShared<CGDIPen>()) {
                    EXPECT_TRUE(read->GetFill() && read->GetTransparency() && read->GetLineStyle());
                }
            });
        } catch (const CException&) {
        }
    });
}

} // namespace
