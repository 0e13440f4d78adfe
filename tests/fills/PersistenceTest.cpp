/*
 * Saves fills, gradient lookups, frames and key colours and reads them back through object
 * archives, records and property trees. Each form has a pair of helpers, such as ToArchive and
 * FromArchive, and those that read archives or records go through Loaded. MakeStorable supplies
 * the fills, stripped of what storage drops, so that a plain == can judge the round trip. Other
 * tests build older layouts by hand. The last ones damage or twist the stored data: an archive may
 * then throw CArchiveException, and whatever does load is put to Use.
 */
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "tests/fills/Samples.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"

namespace test {
namespace {

// Runs read on an archive over the bytes and hands back its result by value, or nothing for a
// reader that returns nothing. The archive is declared after the file because it works on it and
// has to be destroyed first.
template <class Read>
auto Loaded(const std::vector<BYTE>& bytes, Read read) {
    CMemFile    file(bytes.data(), bytes.size());
    CGDIArchive archive(&file, CArchive::load);
    return read(archive);
}

std::vector<BYTE> ToArchive(const CObject& object) {
    return test::Archived([&](CArchive& archive) { archive.WriteObject(&object); });
}

template <class Class = CFill>
CPtr<Class> FromArchive(const std::vector<BYTE>& bytes) {
    return Loaded(bytes, [](CArchive& archive) { return archive.ReadShared<Class>(); });
}

std::vector<BYTE> ToRecord(const CFill& fill) {
    return test::Archived([&](CGDIArchive& archive) { archive.WriteRecord(fill); });
}

CPtr<CFill> FromRecord(const std::vector<BYTE>& bytes) {
    return Loaded(bytes, [](CGDIArchive& archive) { return archive.ReadRecord<CFill>(); });
}

std::string ToXml(const IPropHandler& object) {
    // The names main and object are the path by which FromXml finds the value again, so both
    // functions must change together.
    const auto session = TCClassPropertySession::Create();
    CP_SaveObject(session->CreateProperty("main"), "object", &object);
    return session->WriteProperties("main");
}

template <class Pointer = CPtr<CFill>>
Pointer FromXml(std::string_view xml) {
    const auto session = TCClassPropertySession::Create();
    // Stays null when the text cannot be read, so callers with damaged text must allow for that.
    Pointer    object;
    if (session->ReadProperties("main", xml))
        CP_LoadObject(session->GetFork("main", false), "object", object);
    return object;
}

std::string Replaced(std::string text, std::string_view old, std::string_view fresh) {
    // Only the first match is replaced. If old is missing, find gives npos and replace throws
    // out_of_range, so a test cannot go on with unaltered text.
    return text.replace(text.find(old), old.size(), fresh);
}

// With curves and a shade, and without what no stored form holds
std::vector<CPtr<CFill>> MakeStorable() {
    std::vector<CPtr<CFill>> all = MakeEveryKind();
    all.push_back(MakePtr<CFillNone>());
    all.push_back(MakePtr<CTransparencyNone>());
    for (const auto& fill : all) {
        fill->SetShade(-30);
        if (auto* picture = dynamic_cast<CFillBitmap*>(fill.get()))
            picture->SetBitmapForFill(nullptr);
        if (auto* linear = dynamic_cast<CFillLinear*>(fill.get())) {
            Kernel::CSpline spline;
            // The archive test needs repeat off, while the property tree test turns it on again.
            linear->SetRepeat(false);
            // The spline is taken from the first stop's curve, so SetBezier has to come first. The
            // second stop then carries the result as a spline, and both sorts of curve get stored.
            linear->GetColourIntPairs()[0].SetBezier({0.2, 0.7}, {0.5, 0.9});
            linear->GetColourIntPairs()[0].GetSpline(spline);
            linear->GetColourIntPairs()[1].SetSpline(spline);
        }
    }
    return all;
}

TEST(Persistence, ArchivesGiveEveryKindBack) {
    for (const auto& fill : MakeStorable())
        EXPECT_TRUE(*FromArchive(ToArchive(*fill)) == *fill) << NameOf(*fill);
    EXPECT_EQ(LoseShadeFill(FromArchive(ToArchive(CFillShade(-30))))->GetShade(), -30);
}

TEST(Persistence, HostsReadAFillOfTheClassTheyExpect) {
    const auto readEllipse = [](CArchive& archive) {
        // The stored class is checked against the pointer's type: CTransparencyRadial passes as a
        // CFillEllipse, CFillSquare throws.
        CFillEllipse* fill = nullptr;
        archive >> fill;
        return CPtr<CFill>(fill);
    };
    EXPECT_TRUE(*Loaded(ToArchive(CTransparencyRadial()), readEllipse) == CTransparencyRadial());
    EXPECT_THROW(Loaded(ToArchive(CFillSquare()), readEllipse), CArchiveException);
}

TEST(Persistence, PropertyTreesGiveEveryKindBack) {
    for (const auto& fill : MakeStorable()) {
        // These values differ from the defaults because defaults can be left out of the tree, as
        // the keys test shows for Smooth and repeat.
        fill->SetBlendMode(Fill::Overlay);
        fill->SetHSLForBitmaps(true);
        fill->SetSmoothDraw(true);
        fill->SetAlpha(80);
        if (auto* const linear = dynamic_cast<CFillLinear*>(fill.get()))
            linear->SetRepeat(true);
        const auto back = FromXml(ToXml(*fill));
        ASSERT_TRUE(back) << NameOf(*fill);
        EXPECT_TRUE(*back == *fill) << ToXml(*fill);
        EXPECT_EQ(back->GetSmoothDraw(), fill->GetSmoothDraw());
        EXPECT_EQ(back->GetAlpha(), 80);
    }
}

// The picture is no part of a fill's stored form: its owner stores it beside the fill.
TEST(Persistence, APictureFillWithItsPictureDrawsAsBefore) {
    const auto picture = MakePtr<CLtBitmap>(*MakePicture(7, 5), true);
    for (const CPtr<CFillBitmap>& fill :
         {MakePictureFill(picture, CRect(2, 1, 13, 9)),
          CPtr<CFillBitmap>(MakePictureFill<CTransparencyBitmap>(picture, CRect(2, 1, 13, 9)))})
        for (const auto& [read, readPicture] : {std::pair(FromArchive<CFillBitmap>(ToArchive(*fill)),
                                                          FromArchive<CLtBitmap>(ToArchive(*picture))),
                                                std::pair(FromXml<CPtr<CFillBitmap>>(ToXml(*fill)),
                                                          FromXml<CPtr<CLtBitmap>>(ToXml(*picture)))}) {
            ASSERT_TRUE(read && readPicture);
            EXPECT_TRUE(*readPicture == *picture);
            // Neither reader restores the link between the two, so the owner's step is done by
            // hand before comparing and drawing.
            read->SetBitmapForFill(readPicture);
            EXPECT_TRUE(*read == *fill) << NameOf(*fill);
            EXPECT_EQ(BytesOf(*Drawn(*read, 20, 12)), BytesOf(*Drawn(*fill, 20, 12)));
        }
}

TEST(Persistence, KeysOfPropertyTrees) {
    const auto has = [](const CFill& fill, const std::string& key) {
        // The space and the equals sign make the match exact: without the space a key would also
        // be found at the end of a longer one. Case counts too, tiled and Tiled being different
        // keys.
        return ToXml(fill).find(' ' + key + '=') != std::string::npos;
    };
    // A solid colour has no geometry to place, so even a transform leaves no AccumTransform key.
    CFillSolid moved;
    moved.Transform(T2DLtScale(2));
    EXPECT_FALSE(has(moved, "AccumTransform") || has(CFillLinear(), "Smooth") ||
                 has(CFillLinear(), "repeat") || has(CFillFractal(), "grain"));
    EXPECT_TRUE(has(CFillThreeColour(), "tiled") && has(CFillFourColour(), "Tiled") &&
                has(CFillFourColour(), "TopRight"));
    EXPECT_TRUE(has(CFillBitmap(), "radius2") && !has(CFillBitmap(), "dest"));

    CFillLinear placed;
    placed.Transform(T2DLtScale(2));
    placed.SetBlendMode(Fill::BlendMode(1));
    EXPECT_LT(ToXml(placed).find("AccumTransform"), ToXml(placed).find("BlendMode"));
}

TEST(Persistence, EveryKindIsExactlyOneRecord) {
    for (const auto& fill : MakeStorable()) {
        SCOPED_TRACE(NameOf(*fill));
        fill->SetShade(0); // records hold the shaded colours
        const auto back = FromRecord(ToRecord(*fill));
        EXPECT_EQ(ToRecord(*back).size(), ToRecord(*fill).size()); // nothing was left unread
        EXPECT_EQ(back->IsTransparency(), fill->IsTransparency());

        const Fill::FillType shape = fill->GetFillType();
        // These shapes survive in a record, though a radial comes back as an ellipse. The other
        // fills shrink to one colour or to none.
        if (shape == Fill::Linear || shape == Fill::Radial || shape == Fill::Ellipse ||
            shape == Fill::Conical) {
            EXPECT_EQ(back->GetFillType(), shape == Fill::Radial ? Fill::Ellipse : shape);
            EXPECT_EQ(back->GetHash(), fill->GetHash()); // points and colours
        } else if (fill->IsNone() || (shape == Fill::Bitmap && fill->IsTransparency())) {
            EXPECT_TRUE(back->IsNone());
        } else {
            EXPECT_TRUE(back->IsSolid());
        }
    }
    // One colour stands for the whole fill: black to white gives the middle grey 0x80, and a fade
    // its middle intensity 128.
    EXPECT_EQ(FromRecord(ToRecord(CFillSquare()))->GetLastColour()->GetRGB(), 0x808080u);
    EXPECT_EQ(FromRecord(ToRecord(CTransparencyFractal()))->GetLastColour()->GetIntensity(), 128);
    EXPECT_TRUE(FromRecord(ToRecord(CFillShade()))->IsNone());
}

TEST(Persistence, ALaterSchemaOfCornerFillsIsReadAsOurs) {
    CFillFourColour fill, read;
    fill.SetDefaultControls(CRect(1, 2, 30, 40));
    // Serialize is called directly, without the class information that WriteObject adds, which
    // puts the schema number in byte 0.
    std::vector<BYTE> bytes = test::Archived([&](CArchive& archive) { fill.Serialize(archive); });
    ASSERT_EQ(bytes[0], 1);
    bytes[0] = 7;
    Loaded(bytes, [&](CArchive& archive) { read.Serialize(archive); });
    // Saving writes our own number 1 again, so the byte is put back for the comparison.
    bytes[0] = 1;
    EXPECT_EQ(test::Archived([&](CArchive& archive) { read.Serialize(archive); }), bytes);
}

TEST(Persistence, OldArchivesHoldWholeNumbers) {
    const auto schema = [](CArchive& archive, int number) { TCFF::SerializeSchema(archive, number); };

    CFillLinear linear;
    const auto  oldLinear = test::Archived([&](CArchive& archive) {
        for (int level = 0; level < 3; ++level)
            schema(archive, 0);
        archive << 0 << 1 << -2 << 3 << 4; // no stops, two points
    });
    Loaded(oldLinear, [&](CArchive& archive) { linear.Serialize(archive); });
    EXPECT_TRUE(linear.GetStart() == T2DDblPoint(1, -2) && linear.GetEnd() == T2DDblPoint(3, 4));
    // One byte short cuts into the last coordinate, which must throw rather than leave a half-read
    // point.
    EXPECT_THROW(Loaded({oldLinear.begin(), oldLinear.end() - 1},
                        [&](CArchive& archive) { linear.Serialize(archive); }),
                 CArchiveException);

    CFillBitmap picture;
    const auto  oldPicture = test::Archived([&](CArchive& archive) {
        bool tiling = false;
        schema(archive, 1);
        schema(archive, 1);
        // The shade takes exactly 16 bits; written as an int it would shift everything after it.
        archive << int16_t(-7);
        TCFF::SerializeAsBool(archive, tiling);
        archive << 1 << 2 << 30 << 40;
    });
    Loaded(oldPicture, [&](CArchive& archive) { picture.Serialize(archive); });
    // The numbers are stored as 1, 2, 30, 40 but compared as (1, 30, 2, 40), so a mixed-up pair of
    // sides would show.
    EXPECT_TRUE(!picture.IsTiling() && picture.GetNonTilingRect() == T2DDblRect(1, 30, 2, 40));
    EXPECT_EQ(picture.GetShade(), -7);
}

TEST(Persistence, Frames) {
    CFrameParams frame;
    // The numbers differ within each field, so values stored in the wrong order would be noticed.
    frame.portal       = {1, 2, 3, 4};
    frame.realBBox     = {5, 6, 7, 8};
    frame.stretch      = {0.5, 1, 2, 3};
    frame.sides        = {0, 1, 2, 3};
    frame.cutoutCentre = true;
    frame.logicalUnits = T2DLtScale(2, 3);

    CMemFile     file;
    CFrameParams fromFile;
    frame.SerializeToFile(file, true);
    // Writing leaves the position at the end, so the file has to be wound back before reading.
    file.Seek(0, SEEK_SET);
    fromFile.SerializeToFile(file, false);
    EXPECT_EQ(ToXml(fromFile), ToXml(frame));

    CFillBitmap fill;
    fill.SetControlsForNonTiling(CRect(1, 2, 30, 40));
    fill.SetParamsForTiledFrame(frame);
    const auto back = boost::static_pointer_cast<CFillBitmap>(FromXml(ToXml(fill)));
    EXPECT_TRUE(*back == fill && back->IsFramedBitmap() && back->HasAlphaChannel());
    EXPECT_EQ(ToArchive(back->GetFrameParams()), ToArchive(frame));
}

TEST(Persistence, KeyColours) {
    CTransparencyAttributes key;
    // Black, 0, is a valid key colour and not a mark for none.
    key.SetTransparencyColour(0);
    EXPECT_TRUE(key.IsTransparent());
    // The first round tests a key by colour, the second by index 200; the switch happens in the
    // loop's step.
    for (int round = 0; round < 2;
         ++round, key.SetTransparencyIndex(200), key.SetIsTransparencyColourBased(false)) {
        EXPECT_TRUE(*FromXml<std::unique_ptr<CTransparencyAttributes>>(ToXml(key)) == key);
        EXPECT_TRUE(*Loaded(ToArchive(key), [](CArchive& archive) {
            return archive.ReadOwned<CTransparencyAttributes>();
        }) == key);
        EXPECT_FALSE(key == *CTransparencyAttributes::GetNull());
    }
}

TEST(Persistence, Lookups) {
    using Mixed                             = CGradientFillWithTransparencyMixed;
    const ColourIntPairs          stops     = MakeStops({{red, 0}, {0x101010, 3000}, {blue, 10000}});
    const CPtr<Kernel::CGradient> lookups[] = {
        stops.GetRGBGradientFill(true), MakePtr<CGradientFillWithTransparency>(stops, stops),
        MakePtr<Mixed>(stops, MakePtr<CGradientFill>(), Mixed::AlphaFromStops)};
    for (const auto& lookup : lookups) {
        for (const auto& back : {FromArchive<Kernel::CGradient>(ToArchive(*lookup)),
                                 FromXml<CPtr<Kernel::CGradient>>(ToXml(*lookup))})
            for (double t : {0.0, 0.2, 0.7})
                EXPECT_EQ(back->GetQuadValueFixed(t), lookup->GetQuadValueFixed(t));
        // A clone must equal its own original and neither of the others, so == has to tell the
        // lookups apart by kind or content.
        for (const auto& other : lookups)
            EXPECT_EQ(*lookup->MakeClone() == *other, lookup == other);
    }

    CGradientFill read;
    Loaded(test::Archived([&](CArchive& archive) {
               archive << int32_t(10); // then positions were objects
               stops.GetRGBGradientFill(true)->GetColPosList().Serialize(archive);
           }),
           [&](CArchive& archive) { read.Serialize(archive); });
    CGradientFill assigned;
    // Goes through the assignment of the base class, which must carry over enough for == on the
    // derived class.
    static_cast<Kernel::CGradient&>(assigned) = read;
    EXPECT_TRUE(assigned == *lookups[0]);
}

// Whatever loads can be used.
void Use(const CPtr<CFill>& fill) {
    if (!fill)
        return;
    if (auto* picture = dynamic_cast<CFillBitmap*>(fill.get()))
        picture->SetBitmapForFill(MakePicture(3, 3));
    // Resolutions above 4096 are left alone: they draw nothing, and that path has to be run too.
    // Larger usable ones are cut to 9 cells.
    if (auto* plasma = dynamic_cast<CFillFractal*>(fill.get()); plasma && plasma->GetResolution() <= 4096)
        plasma->SetResolution(std::min(plasma->GetResolution(), 9)); // sound, but slow
    fill->Draw(MakeMap(9, 1).get(), {}, nullptr);
    fill->GetHash();
    ToRecord(*fill->CloneGDI());
}

TEST(PersistenceHostile, DamagedFilesLoadOrThrow) {
    for (const auto& fill : MakeStorable()) {
        const auto loadWith = [](auto load) {
            return [load](const std::vector<BYTE>& bytes) {
                // CArchiveException is the one accepted failure; any other exception gets out and
                // fails the test. Property trees get no such catch below, so FromXml must not
                // throw, only give null or a usable fill.
                try {
                    Use(load(bytes));
                } catch (const CArchiveException&) {
                }
            };
        };
        ForEachDamaged(ToArchive(*fill), 80, loadWith(FromArchive<CFill>));
        ForEachDamaged(ToRecord(*fill), 30, loadWith(FromRecord));
        const std::string xml = ToXml(*fill);
        ForEachDamaged({reinterpret_cast<const BYTE*>(xml.data()), xml.size()}, 60,
                       [](const std::vector<BYTE>& bytes) {
            Use(FromXml(std::string(bytes.begin(), bytes.end())));
        });
    }
}

TEST(PersistenceHostile, NumbersThatNameNothingFallBack) {
    CFillLinear fill;
    fill.SetBlendMode(Fill::Erase);
    fill.SetFilterType(FilterType::Mitchell);
    fill.GetColourIntPairs()[0].SetBezier({}, {});
    // Three values are spoilt: blend mode 16 becomes 17, filter 7 becomes -1, and the curve gets
    // an unknown name. Each must fall back to its default, so the result equals a fresh
    // CFillLinear.
    const std::string xml =
        Replaced(Replaced(ToXml(fill), "\"16\"", "\"17\""), "Filter=\"7\"", "Filter=\"-1\"");
    const auto back = boost::static_pointer_cast<CFillLinear>(FromXml(Replaced(xml, "Bezier", "Zigzag")));
    EXPECT_TRUE(*back == CFillLinear());
    EXPECT_EQ(back->GetFilterType(), FilterType::Nearest);
}

TEST(PersistenceHostile, TweensThatContainThemselvesOrDoubleEndlessly) {
    const auto place = MakePtr<TCInterpolater>(0, 1, 2);
    const auto ring  = MakePtr<CFillTween>();
    ring->Set(place, ring, ring);
    const auto bytes = ToArchive(*ring);
    const auto xml   = ToXml(*ring);
    // The tween holds itself through both ends and would never be freed. It can be cleared only
    // after both stored forms are made.
    ring->Set(nullptr, nullptr, nullptr);
    EXPECT_THROW(FromArchive(bytes), CArchiveException);
    Use(FromXml(xml));

    CPtr<CFill> doubled = MakePtr<CFillSolid>();
    // Each round uses the last tween for both ends, so 40 rounds need only 40 tweens but unfold to
    // 2^40 paths, about a million million. The archive reader has to stop with an exception rather
    // than follow them all.
    for (int depth = 0; depth < 40; ++depth) {
        const auto tween = MakePtr<CFillTween>();
        tween->Set(place, doubled, doubled);
        doubled = tween;
    }
    EXPECT_THROW(FromArchive(ToArchive(*doubled)), CArchiveException);
    Use(FromXml(ToXml(*doubled)));
}

} // namespace
} // namespace test
