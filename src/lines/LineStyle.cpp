/*
 * Keeps the attributes common to line styles, and compares, copies, blends and stores them. One
 * field list serves the copy constructor, the comparisons, masked copying and property trees,
 * while archives are read and written member by member according to a schema number. Masked
 * copying sends width and offset through their setters, so that a derived kind can keep its own
 * state in step. Loading writes the members directly, and a kind that depends on them has to catch
 * up afterwards.
 */
#include "src/lines/LineStyle.h"

#include "platform/base/Verify.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleNone.h"
#include "src/lines/PressureProfile.h"

#include <algorithm>
#include <bit>

namespace TovixGDI {
namespace {

// Without a taper no key is written, and that still counts as success.
bool SaveTaper(IClassProperty* node, const char* key, const std::optional<CLineStyle::Taper>& taper) {
    if (taper)
        CP_SaveType(node, key, std::vector<double>(taper->begin(), taper->end()));
    return true;
}

// Takes the stored numbers only if each is finite; otherwise the taper stays as it was. A list of
// another length is fitted to four: 5, 6 becomes 5, 6, 0, 0, and a fifth number is dropped.
bool LoadTaper(IClassProperty* node, const char* key, std::optional<CLineStyle::Taper>& taper) {
    if (std::vector<double> values; CP_LoadType(node, key, values) && std::ranges::all_of(values, IsFinite)) {
        values.resize(taper.emplace().size());
        std::ranges::copy(values, taper->begin());
    }
    return true;
}

// A half arrow is stored as its number, which LoadLineEnd looks for before it tries the general
// way. The two must change together.
bool SaveLineEnd(IClassProperty* node, const char* key, const LineEnd::Type& end) {
    if (end == LineEnd::halfArrow)
        CP_SaveType(node, key, int(end));
    else
        CP_SaveTypeDefault(node, key, end);
    return true;
}

bool LoadLineEnd(IClassProperty* node, const char* key, LineEnd::Type& end) {
    CVariant stored; // most have a name
    if (int number = 0; node->GetAttribute(key, stored) && stored.To(number) && number == LineEnd::halfArrow)
        end = LineEnd::halfArrow;
    else
        CP_LoadTypeDefault(node, key, end);
    return true;
}

} // namespace

// The geometric mean of both axes: scales of 2 and 8 give 4. The sign is dropped, so mirroring
// does not make a width negative.
double GetMeanScale(const T2DLtGeneral& transform) {
    const T2DLtScale scale = transform.GetScale();
    return std::sqrt(std::abs(scale.GetX() * scale.GetY()));
}

TOVIX_CLASS_IMPL(CLineStyle, nullptr, 1)

// The width and the offset have no bits for copying: kinds must hear of their changes.
const TovixFields::List<CLineStyle>& CLineStyle::Fields() {
    using TovixFields::Field;
    using Self = CLineStyle;
    // Made once, at first use, and shared by all styles. Where Mask has two arguments, the first
    // holds the bits that copy the field and the second those that compare it. So Mask_Join copies
    // the miter limit along with the join, but comparing by Mask_Join alone ignores the limit.
    static const TovixFields::List<Self> list{
        NumberField(&Self::width, g_attWidth, 1000).Tolerance(epsilon).NotCompared().Mask(0, Mask_Width),
        NumberField(&Self::innerWidthScalar, g_attInnerWidthScalar, 0.5).Mask(Mask_WidthScalars),
        NumberField(&Self::outerWidthScalar, g_attOuterWidthScalar, 0.5).Mask(Mask_WidthScalars),
        Field(&Self::join, g_attJoin).Mask(Mask_Join),
        Field(&Self::startLineEnd, g_attStartLineEnd)
            .Stored(SaveLineEnd, LoadLineEnd)
            .Mask(Mask_StartLineEnd),
        Field(&Self::finishLineEnd, g_attFinishLineEnd)
            .Stored(SaveLineEnd, LoadLineEnd)
            .Mask(Mask_FinishLineEnd),
        Field(&Self::drawnBeforeFill, g_attIsDrawnBeforeFill).Mask(Mask_DrawnBeforeFill),
        Field(&Self::scalable, g_attIsScalable).Mask(Mask_Scalable),
        Field(&Self::internalEnds, g_attIsInternalEnds).Mask(Mask_InternalEnds),
        Field(&Self::lineCap, g_attLineCap).Mask(Mask_LineCap),
        NumberField(&Self::miterLimit, g_attMiterLimit, defaultMiterLimit)
            .Mask(Mask_MiterLimit | Mask_Join, Mask_MiterLimit),
        NumberField(&Self::endScale, g_attEndScale, 100).Mask(Mask_EndScale),
        Field(&Self::taper, g_attTaper).Stored(SaveTaper, LoadTaper).NotCompared(),
        NumberField(&Self::offset, "Offset", 0).Always().NotCompared(),
        ObjectField(&Self::pressure, "Pressure"),
        Field(&Self::multiStyle, "multiStyle").Mask(Mask_MultiStyle)};
    return list;
}

CLineStyle::CLineStyle(double width) : width(width) {}

// The bases start afresh, so the copy has its own reference count. Everything else comes from the
// list: a new member that is not entered there would keep its default in copies.
CLineStyle::CLineStyle(const CLineStyle& other) : IPropHandler(), TCObject(), CRefCount() {
    Fields().Copy(*this, other);
}

// Defined here because deleting the pressure profile needs its full type, which the header only
// declares.
CLineStyle::~CLineStyle() = default;

const CLineStyle* CLineStyle::GetNull() {
    static const auto none = Kernel::MakePtr<CLineStyleNone>();
    return none.get();
}

Kernel::CPtr<CLineStyle> CLineStyle::Clone() const {
    TC_VERIFY(!"every kind of line style clones itself");
    return nullptr;
}

Kernel::CPtr<CLineStyle> CLineStyle::MakeTween(const CLineStyle& other, const TCInterpolater& at) const {
    // The kind changes past the middle: up to position 0.5 the result is a clone of this style,
    // beyond it one of the other. If the other draws nothing, this kind stays to the end and its
    // width runs towards 1.
    Kernel::CPtr<CLineStyle> tween = at.position > 0.5 && !other.IsNone() ? other.Clone() : Clone();
    if (tween)
        tween->SetWidth(at.Between(width, other.IsNone() ? 1.0 : other.width));
    return tween;
}

// --- Attributes ---

double CLineStyle::GetEffectiveWidth() const {
    // A width of 10 counts as 15 when one of the two lines is thick; the remaining multi styles
    // count as 10.
    return IsMultiStyleThickInner() || IsMultiStyleThickOuter() ? width * 1.5 : width;
}

void CLineStyle::SetAlignCentre() { innerWidthScalar = outerWidthScalar = 0.5; }

void CLineStyle::SetAlignInner() {
    innerWidthScalar = 1;
    outerWidthScalar = 0;
}

void CLineStyle::SetAlignOuter() {
    innerWidthScalar = 0;
    outerWidthScalar = 1;
}

// True for any split with something on both sides, such as 0.3 and 0.7. IsOnPath is the stricter
// test, for equal halves.
bool CLineStyle::IsAlignCentre() const { return innerWidthScalar > 0 && outerWidthScalar > 0; }
bool CLineStyle::IsAlignInner() const { return std::abs(outerWidthScalar) <= epsilon; }
bool CLineStyle::IsAlignOuter() const { return std::abs(innerWidthScalar) <= epsilon; }

bool CLineStyle::IsOnPath() const {
    return innerWidthScalar == 0.5 && outerWidthScalar == 0.5 && std::abs(offset) <= epsilon;
}

void CLineStyle::Transform(const T2DLtGeneral& transform) {
    // Written as a negation so that a width that is not a number is left alone too, like zero and
    // negative ones.
    if (!scalable || !(width > 0))
        return;
    const double scaled = width * GetMeanScale(transform);
    // With scales of 2 and 8 a width of 10 becomes 40. A result of 0 is replaced by 1, since a
    // width of 0 would be skipped by each later transform and never grow back.
    SetWidth(scaled == 0 ? 1 : scaled);
}

void CLineStyle::SetJoinStyle(JoinStyle value, double limit) {
    join       = value;
    miterLimit = limit;
}

// Gives one end only: the start if its bit is set, whatever else is, and the finish otherwise.
// SetLineEnd, in contrast, sets both ends when both bits are there.
LineEnd::Type CLineStyle::GetLineEnd(DWORD mask) const {
    return mask & Mask_StartLineEnd ? startLineEnd : finishLineEnd;
}

void CLineStyle::SetLineEnd(DWORD mask, LineEnd::Type type) {
    if (mask & Mask_StartLineEnd)
        startLineEnd = type;
    if (mask & Mask_FinishLineEnd)
        finishLineEnd = type;
}

// Reads four numbers from the pointer; null removes the taper.
void CLineStyle::SetTaper(const double* values) {
    taper = values ? std::optional(Taper{values[0], values[1], values[2], values[3]}) : std::nullopt;
}

void CLineStyle::SetPressureProfile(const CPressureProfile* profile) {
    // Being given its own profile changes nothing, so pointers from GetPressureProfile stay valid.
    // Any other call deletes the old profile.
    if (profile != pressure.get())
        pressure = profile ? std::make_unique<CPressureProfile>(*profile) : nullptr;
}

void CLineStyle::AssignPressureProfile(std::unique_ptr<CPressureProfile> profile) {
    pressure = std::move(profile);
}

bool CLineStyle::HasValidPressureProfile() const {
    return pressure && pressure->GetProfile() && !pressure->GetProfile()->points.empty();
}

void CLineStyle::SetOffset(double value) {
    if (value == offset)
        return;
    offset = value;
    // Called after the new value is in place, so an override can read it with GetOffset.
    OnOffsetChanged();
}

// --- Comparing and copying ---

DWORD CLineStyle::GetHash() const {
    const auto bits = std::bit_cast<uint64_t>(width);
    // Shifting one end by 6 bits tells swapped ends apart: finish 1 with start 2 gives 66, the
    // reverse gives 129.
    return ((DWORD(finishLineEnd) << 6 ^ DWORD(startLineEnd)) << 16) ^ DWORD(bits >> 32) ^ DWORD(bits);
}

bool CLineStyle::IsStyleEqual(const CLineStyle& other) const {
    return GetRuntimeClass() == other.GetRuntimeClass() && Fields().Equal(*this, other);
}

bool CLineStyle::IsEqualMasked(const CLineStyle& other, DWORD mask) const {
    // Without Mask_Kind, styles of different kinds can be compared by the attributes they share.
    if (mask & Mask_Kind && GetRuntimeClass() != other.GetRuntimeClass())
        return false;
    return Fields().EqualMasked(*this, other, mask);
}

bool CLineStyle::operator==(const CLineStyle& other) const {
    // Adds the width, which IsStyleEqual leaves out. Offset and taper stay out, so styles that
    // differ only in these are equal.
    return std::abs(width - other.width) <= epsilon && IsStyleEqual(other);
}

void CLineStyle::SetMasked(const CLineStyle& source, DWORD mask) {
    if (mask & Mask_Width)
        SetWidth(source.width);
    Fields().CopyMasked(*this, source, mask);
    if (mask & Mask_Offset)
        SetOffset(source.offset);
}

Kernel::CPtr<CLineStyle> CLineStyle::SetMasked(Kernel::CPtr<CLineStyle> target, const CLineStyle& source,
                                               DWORD mask) {
    // With no target there is nothing to keep, so the whole source is taken whatever the mask
    // says.
    if (!target)
        return source.Clone();

    // Giving an attribute to a line that is not there makes it appear, but for the scalable flag.
    const bool keepsKind = !(mask & Mask_Kind) && (!target->IsNone() || mask == Mask_Scalable);
    if (keepsKind || target->GetRuntimeClass() == source.GetRuntimeClass()) {
        // The null style is shared by all its users, so a clone takes the change. Any other target
        // is changed in place, for everyone who holds it.
        if (target == GetNull())
            target = target->Clone();
        target->SetMasked(source, mask);
        return target;
    }

    // The kind changes, so the work runs backwards: start from a copy of the source and bring back
    // from the target what the mask does not name.
    Kernel::CPtr<CLineStyle> result = source.Clone();
    if (!result)
        return target;
    DWORD kept = ~mask & ~Mask_Kind;
    // Say a target of width 0 gets only a join from a source of width 5: keeping the target's
    // width would hide the new line, so the 5 stays. With a source of 0 and a target of 8 the 8 is
    // kept, even if the mask names the width.
    if (result->width == 0 || target->width == 0) // the one that has a width gives it
        kept = result->width > 0 ? kept & ~Mask_Width : kept | Mask_Width;
    result->SetMasked(*target, kept);
    return result;
}

// --- Stored forms ---

void CLineStyle::Serialize(CArchive& archive) {
    // The order of the steps is the format. A member that came in with a later schema than the
    // stored one is not read and keeps its value. Offset, taper, pressure and multi style are not
    // part of this form; property trees carry them.
    const int schema = TCFF::SerializeSchema(archive, 0, 11);
    SerializeWidth(archive, schema);
    if (schema >= 2)
        TCFF::SerializeAsWord(archive, join);
    SerializeLineEnds(archive, schema);
    if (schema >= 4)
        TCFF::SerializeAsWord(archive, drawnBeforeFill);
    if (schema >= 5)
        TCFF::SerializeAsBool(archive, scalable);
    if (schema >= 6)
        TCFF::SerializeAsBool(archive, internalEnds);
    if (schema >= 8) {
        TCFF::SerializeAsWord(archive, lineCap);
        SerializeNumber(archive, miterLimit, defaultMiterLimit);
    }
    if (schema >= 10)
        SerializeNumber(archive, endScale, 100);
    if (schema >= 11) {
        SerializeNumber(archive, innerWidthScalar, 0.5);
        SerializeNumber(archive, outerWidthScalar, 0.5);
    }
}

void CLineStyle::SerializeWidth(CArchive& archive, int schema) {
    if (schema >= 7) {
        SerializeNumber(archive, width, 1);
    } else {
        // Before schema 7 widths were whole numbers: a double word from schema 3 on, a word before
        // that. A negative one becomes 1, while 0 stays 0.
        int whole = 0;
        if (schema >= 3)
            TCFF::SerializeAsDWord(archive, whole);
        else
            TCFF::SerializeAsWord(archive, whole);
        width = whole < 0 ? 1 : whole;
    }
    if (archive.IsLoading() && width >= INT32_MAX)
        width = 1;
}

void CLineStyle::SerializeLineEnds(CArchive& archive, int schema) {
    if (schema < 1)
        return;
    for (LineEnd::Type* end : {&startLineEnd, &finishLineEnd}) {
        TCFF::SerializeAsWord(archive, *end);
        // In schemas 1 to 8 the word has to be translated to a LineEnd::Type; from 9 on it is the
        // type itself.
        if (schema < 9)
            *end = LineEndResourceToType(*end);
    }
}

bool CLineStyle::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

// Fills the members without calling SetWidth or OnOffsetChanged. A kind that holds copies of the
// width has to pass it on afterwards, as CLineStyleCAD does.
bool CLineStyle::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
