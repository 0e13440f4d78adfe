/*
 * Checks that points, rectangles, transforms and shapes survive being stored, as archive bytes and
 * as XML properties, and that broken input is refused. Stored and Loaded make the trip through a
 * CArchive, ThroughProperties goes through property text, and the tests compare what returns with
 * what went in. The last two tests feed in altered bytes and properties that contradict one
 * another.
 */
#include "TovixGDI/Geometry.h"

#include "platform/base/Errors.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

// Takes a copy because the same Serialize both reads and writes, so it needs an object it may
// change.
template <class T>
std::vector<BYTE> Stored(T value) {
    return test::Archived([&](CArchive& archive) { value.Serialize(archive); });
}

// A CArchiveException from bad bytes passes through to the caller, and the hostile test depends on
// that.
template <class T>
T Loaded(const std::vector<BYTE>& bytes) {
    CMemFile file(bytes.data(), bytes.size());
    CArchive archive(&file, CArchive::load);
    T        value;
    value.Serialize(archive);
    return value;
}

// Through XML text
template <class T>
T ThroughProperties(const T& value) {
    // Two sessions, so that nothing but the text can carry the shape from writer to reader.
    const auto writer = TCClassPropertySession::Create(), reader = TCClassPropertySession::Create();
    EXPECT_TRUE(value.GetProperties(writer->CreateProperty("shape")));
    EXPECT_TRUE(reader->ReadProperties("shape", writer->WriteProperties("shape")));
    T read;
    EXPECT_TRUE(read.SetProperties(reader->GetFork("shape", false)));
    return read;
}

// Holds three curves: a whole ellipse, one that is merely started, and one left empty. Values such
// as 1/3 and 1e-300 would show digits lost in text.
T2DPolyDblCurve TwoCurves() {
    T2DPolyDblCurve curves;
    curves.curves.resize(3);
    curves.curves[0].AppendEllipse({1.0 / 3, 1e9}, 0, 12000, {0.1, -7}, true);
    curves.curves[1].StartCurve({1e-300, 2});
    return curves;
}

template <class T>
void ExpectDoubles(const T& value, std::vector<double> expected) {
    const std::vector<BYTE> bytes = Stored(value);
    // Eight bytes for each number leave no room for a header, and the size must match before
    // memcmp may read both buffers.
    ASSERT_EQ(bytes.size(), 8 * expected.size());
    EXPECT_EQ(std::memcmp(bytes.data(), expected.data(), bytes.size()), 0);
    EXPECT_EQ(Loaded<T>(bytes), value);

    std::vector<double> numbers;
    T                   read;
    EXPECT_TRUE(CVariant(value).To(numbers) && numbers == expected);
    EXPECT_TRUE(CVariant(value).To(read) && read == value);
    // One number too few must fail to convert, as {0.1} would for a point.
    numbers.pop_back();
    EXPECT_FALSE(CVariant(numbers).To(read));
}

TEST(StoredForms, ValuesAreDoublesInTheirFixedOrder) {
    ExpectDoubles(T2DDblPoint(0.1, 2), {0.1, 2});
    // The rectangle is left 1, top 2, right 3, bottom 4, but both x values are stored before both
    // y values.
    ExpectDoubles(T2DDblRect(CRect(1, 2, 3, 4)), {1, 3, 2, 4});
    ExpectDoubles(T2DLtScale(2, -3), {2, -3});
    // Two rows of three: x becomes 1x + 7y + 5, and y becomes 0x + 1y + 6.
    ExpectDoubles(T2DLtShearX(7) + T2DLtTranslate(5, 6), {1, 7, 5, 0, 1, 6});
}

TEST(StoredForms, ShapesComeBackEqual) {
    const T2DPolyDblCurve curves = TwoCurves();
    EXPECT_TRUE(Loaded<T2DPolyDblCurve>(Stored(curves)) == curves);
    // A curve with a single point takes 26 bytes, so a change to the stored layout shows up here.
    EXPECT_EQ(Stored(curves.curves[1]).size(), 4 + 1 + 4 + 17u);
    EXPECT_TRUE(ThroughProperties(curves) == curves);
    for (const char* name : {"T2DCurve", "T2DPolyCurve", "T2DPolyPolyCurve", "T2DOutline", "T2DDblCurve",
                             "T2DPolyDblCurve"}) // or documents could not hold them
        EXPECT_TRUE(CRuntimeClass::Find(name)) << name;

    T2DPolyCurve whole;
    whole.AddRect({-1, 2, INT32_MAX, 4});
    whole.curves[0].AddCubic({1, 2}, {3, 4}, {5, 6}, 2, 3);
    EXPECT_TRUE(ThroughProperties(whole) == whole);
    T2DPolyPolyCurve several;
    several.Add(Kernel::MakePtr<T2DPolyCurve>(whole));
    // An empty member must keep its place, so two still come back.
    several.Add(Kernel::MakePtr<T2DPolyCurve>());
    const T2DPolyPolyCurve readBack = ThroughProperties(several);
    ASSERT_EQ(readBack.GetSize(), 2);
    EXPECT_TRUE(*readBack.GetAt(0) == whole && readBack.GetAt(1)->IsEmpty());

    T2DArrayPoint points;
    // The eight numbers are the corners (1,2), (3,2), (3,4) and (1,4), which the rectangle must
    // yield in that order.
    EXPECT_TRUE(CVariant(std::vector{1, 2, 3, 2, 3, 4, 1, 4}).To(points) &&
                points == T2DArrayPoint({1, 2, 3, 4}, false));

    T2DOutline outline;
    outline.AddRect({1, 2, 3, 4});
    // The first member now has two figures and SetSize adds an open, empty one, so counts and
    // closed state must both be stored.
    outline.GetAt(0) += CRect(5, 6, 7, 8);
    outline.SetSize(2);
    const T2DOutline read = ThroughProperties(outline);
    ASSERT_EQ(read.GetSize(), 2);
    EXPECT_TRUE(read.IsClosed(0) && !read.IsClosed(1));
    EXPECT_TRUE(read.GetAt(0).points == outline.GetAt(0).points &&
                read.GetAt(0).counts == outline.GetAt(0).counts);
}

TEST(StoredFormsHostile, DamagedArchivesAreRefusedOrSound) {
    const std::vector<BYTE> good = Stored(TwoCurves());
    test::ForEachDamaged(good, 1000, [&](const std::vector<BYTE>& bytes) {
        try {
            for (const T2DDblCurve& curve : Loaded<T2DPolyDblCurve>(bytes).curves)
                curve.GetPoints();
            // Reached when loading succeeds: changed values may pass, but a copy cut short or
            // lengthened has to throw.
            EXPECT_EQ(bytes.size(), good.size());
        } catch (const CArchiveException&) {
        }
    });
    // NAN can be written, but reading must refuse it.
    EXPECT_THROW(Loaded<T2DDblPoint>(Stored(T2DDblPoint(1, NAN))), CArchiveException);
}

TEST(StoredFormsHostile, PropertiesThatDisagreeAreRefused) {
    using Numbers = std::vector<int>;
    // Three numbers make no whole point, and one kind cannot serve two points. For two points, a
    // count of 3 is too many, 3 and -1 add up to 2 but include a negative, and 1 leaves a point
    // over.
    const struct {
        Numbers     points;
        const char* key;
        Numbers     values;
    } cases[] = {{{1, 2, 3}, "Kinds", {16}},        {{1, 2, 3, 4}, "Kinds", {16}},
                 {{1, 2, 3, 4}, "Kinds", {16, 32}}, {{1, 2, 3, 4}, "Counts", {3}},
                 {{1, 2, 3, 4}, "Counts", {3, -1}}, {{1, 2, 3, 4}, "Counts", {1}}};
    for (const auto& [points, key, values] : cases) {
        const auto      session = TCClassPropertySession::Create();
        IClassProperty *root    = session->CreateProperty("shape"),
                       *item    = root->AddProperty(IClassProperty::ITEM_TAG);
        item->AddAttribute("Points", points);
        item->AddAttribute(key, values);
        EXPECT_FALSE(key[0] == 'K' ? T2DPolyCurve().SetProperties(root) : T2DOutline().SetProperties(root));
    }
}

} // namespace
