/*
 * Looks up a gradient at t as four 16-bit lanes in one number, the alpha in the top lane.
 * CGradientFill finds the two positions around t and blends their values, while the other two
 * classes join the colour lanes of one lookup with the alpha of another. Each class also copies
 * and compares itself and goes to and from archives and property trees. Insert keeps the positions
 * ascending, which the lookup needs.
 */
#include "src/fills/gradients/GradientFill.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <algorithm>

namespace TovixGDI {

namespace {

constexpr int32_t  schemaOfFlatList = 11;
constexpr int      alphaLaneShift   = 48;
// Covers the three lower lanes; its complement picks out the alpha lane.
constexpr uint64_t colourLanes      = (uint64_t(1) << alphaLaneShift) - 1;

// Four lanes of 16 bits, each a byte times 128
uint64_t Interpolate(DWORD from, DWORD to, double share) {
    // The lowest byte goes to the lowest lane. A byte of 255 becomes 32640, and halfway between 0
    // and 255 is 16320, so fractions of a byte survive. For a share from 0 to 1 every lane stays
    // within 0 to 32640 and cannot spill into the next.
    uint64_t lanes = 0;
    for (int i = 0; i < 4; ++i) {
        const int a = BYTE(from >> 8 * i);
        const int b = BYTE(to >> 8 * i);
        lanes |= uint64_t(WORD(int(((b - a) * share + a) * 128))) << 16 * i;
    }
    return lanes;
}

// With a share of 0 the second value has no effect.
uint64_t Expand(const CGradientColPos& position) { return Interpolate(position.GetDwordValue(), 0, 0); }

// Returns the schema as it stands after the archive call, so that when loading the caller can tell
// from it which layout follows.
int32_t SerializeHead(CArchive& archive, Kernel::CGradient& gradient, int32_t schema) {
    TCFF::Serialize(archive, schema);
    // The qualified name calls the base version. A virtual call would come back to the caller's
    // own Serialize without end.
    gradient.Kernel::CGradient::Serialize(archive);
    return schema;
}

void LoadStops(IClassProperty* node, const char* name, ColourIntPairs& stops) {
    // Without such a child the stops keep what they had.
    if (IClassProperty* child = node->GetChild(name))
        stops.SetProperties(child);
}

} // namespace

// CGradientFill

TOVIX_CLASS_IMPL(CGradientFill, nullptr, schemaOfFlatList)

CGradientFill::CGradientFill(std::unique_ptr<CGradientColPos> first, DWORD last) {
    // A missing first position becomes a default one at 0. If the first already stands at the very
    // end, Insert drops `last`.
    Insert(first ? std::move(first) : std::make_unique<CGradientColPos>());
    Insert(std::make_unique<CGradientColPos>(last, GradientEnd));
}

CGradientFill::CGradientFill(const CGradientFill& other) : IPropHandler(), CGradient(other) {
    // Each copy is a plain CGradientColPos, so a curved position runs straight in the copy. Clone
    // and assignment come through here too.
    for (const auto& position : other.positions)
        positions.push_back(std::make_unique<CGradientColPos>(*position));
}

CGradientFill& CGradientFill::operator=(const CGradientFill& other) {
    // The copy is complete before this gradient changes, so a copy that throws leaves it as it
    // was, and assigning it to itself works.
    CGradientFill(other).swap(*this);
    return *this;
}

CGradientFill& CGradientFill::operator=(const CGradient& other) {
    const auto* kin = dynamic_cast<const CGradientFill*>(&other);
    // A gradient of another kind fails the check and changes nothing here.
    return TC_VERIFY(kin) ? *this = *kin : *this;
}

void CGradientFill::Insert(std::unique_ptr<CGradientColPos> position) {
    const int  pos   = position->GetPos();
    // Finds the first position not below the new one. A place already taken keeps its entry and
    // the new one is discarded, so no two inserted positions coincide and the gap that GetRangePos
    // divides by is not zero.
    const auto place = std::ranges::lower_bound(positions, pos, {}, &CGradientColPos::GetPos);
    if (place == positions.end() || (*place)->GetPos() != pos)
        positions.insert(place, std::move(position));
}

uint64_t CGradientFill::GetQuadValueFixed(double t) const {
    if (positions.empty())
        return 0;
    // Written as a negation so that not-a-number also ends here, with the first value.
    if (!(t > positions.front()->GetdPos()))
        return Expand(*positions.front());

    // The first position is known to lie below t, so the one found is never the first and next[-1]
    // exists. If none lies beyond t, the last value holds.
    const auto next = std::ranges::find_if(positions, [t](const auto& each) { return each->GetdPos() > t; });
    if (next == positions.end())
        return Expand(*positions.back());
    const CGradientColPos& from = *next[-1];
    const CGradientColPos& to   = **next;
    return Interpolate(from.GetDwordValue(), to.GetDwordValue(), from.GetRangePos(t, to.GetPos()));
}

Kernel::CPtr<CGradientFill> CGradientFill::Clone() const { return Kernel::MakePtr<CGradientFill>(*this); }

Kernel::CPtr<Kernel::CGradient> CGradientFill::MakeClone() const { return Clone(); }

bool CGradientFill::operator==(const CGradient& other) const {
    const auto* kin = dynamic_cast<const CGradientFill*>(&other);
    return kin && std::ranges::equal(positions, kin->positions,
                                     [](const auto& a, const auto& b) { return *a == *b; });
}

void CGradientFill::Serialize(CArchive& archive) {
    // Older archives hold the positions as separate objects, which the list reads itself; the flat
    // layout below must then not be read.
    if (SerializeHead(archive, *this, schemaOfFlatList) < schemaOfFlatList)
        return positions.Serialize(archive);

    if (archive.IsStoring()) {
        archive << DWORD(positions.size());
    } else {
        // Four bytes of schema, four of value and two of position, as CGradientColPos writes them.
        constexpr size_t bytesEach = 10;
        const DWORD      count     = archive.ReadCount(bytesEach);
        positions.clear();
        // Plain entries are made first, so that the loop below can serve both for saving and for
        // loading.
        std::generate_n(std::back_inserter(positions), count,
                        [] { return std::make_unique<CGradientColPos>(); });
    }
    for (const auto& position : positions)
        position->Serialize(archive);
}

bool CGradientFill::GetProperties(IClassProperty* node) const {
    IClassProperty* list = node->AddProperty("ColourPositionList");
    for (const auto& position : positions)
        position->GetProperties(list->AddProperty(IClassProperty::ITEM_TAG));
    return true;
}

bool CGradientFill::SetProperties(IClassProperty* node) {
    // Emptied before looking for the list: without one the gradient stays empty, and its lookup
    // gives 0.
    positions.clear();
    if (const IClassProperty* list = node->GetChild("ColourPositionList"))
        for (IClassProperty* item : list->GetChildren(IClassProperty::ITEM_TAG))
            positions.emplace_back(std::make_unique<CGradientColPos>())->SetProperties(item);
    return true;
}

// CGradientFillWithTransparency

TOVIX_CLASS_IMPL(CGradientFillWithTransparency, nullptr, 1)

WORD CGradientFillWithTransparency::GetSingleValueFixed(double) const { return TC_VERIFY(false); }

uint64_t CGradientFillWithTransparency::GetQuadValueFixed(double t) const {
    const uint64_t colour = fillStops.GetRGBGradientFill(false)->GetQuadValueFixed(t);
    const uint64_t alpha  = transparencyStops.GetRGBGradientFill(false)->GetSingleValueFixed(t);
    // Nothing is masked here, so the colour lookup has to leave the top lane at zero for the alpha
    // to come through unchanged.
    return colour | alpha << alphaLaneShift;
}

Kernel::CPtr<Kernel::CGradient> CGradientFillWithTransparency::MakeClone() const {
    return Kernel::MakePtr<CGradientFillWithTransparency>(*this);
}

bool CGradientFillWithTransparency::operator==(const CGradient& other) const {
    const auto* kin = dynamic_cast<const CGradientFillWithTransparency*>(&other);
    return kin && fillStops == kin->fillStops && transparencyStops == kin->transparencyStops;
}

void CGradientFillWithTransparency::Serialize(CArchive& archive) {
    SerializeHead(archive, *this, 1);
    fillStops.SerializeHelper(archive);
    transparencyStops.SerializeHelper(archive);
}

bool CGradientFillWithTransparency::GetProperties(IClassProperty* node) const {
    // If the first list fails, the second is not written.
    return fillStops.GetProperties(node->AddProperty("FillColourIntPairs")) &&
           transparencyStops.GetProperties(node->AddProperty("TransparencyColourIntPairs"));
}

bool CGradientFillWithTransparency::SetProperties(IClassProperty* node) {
    LoadStops(node, "FillColourIntPairs", fillStops);
    LoadStops(node, "TransparencyColourIntPairs", transparencyStops);
    return true;
}

// CGradientFillWithTransparencyMixed

TOVIX_CLASS_IMPL(CGradientFillWithTransparencyMixed, nullptr, 1)

WORD CGradientFillWithTransparencyMixed::GetSingleValueFixed(double) const { return TC_VERIFY(false); }

uint64_t CGradientFillWithTransparencyMixed::GetQuadValueFixed(double t) const {
    const uint64_t ofStops = stops.GetRGBGradientFill(true)->GetQuadValueFixed(t);
    // Without another gradient its lanes are 0: the alpha when the stops give the colour, the
    // colour when they give the alpha.
    const uint64_t ofOther = gradient ? gradient->GetQuadValueFixed(t) : 0;
    if (type == ColourFromStops)
        return (ofStops & colourLanes) | (ofOther & ~colourLanes);
    // The shift moves the lowest lane of the stops into the alpha lane and pushes their other
    // three out of the number.
    return (ofOther & colourLanes) | ofStops << alphaLaneShift;
}

Kernel::CPtr<Kernel::CGradient> CGradientFillWithTransparencyMixed::MakeClone() const {
    return Kernel::MakePtr<CGradientFillWithTransparencyMixed>(*this);
}

bool CGradientFillWithTransparencyMixed::operator==(const CGradient& other) const {
    const auto* kin = dynamic_cast<const CGradientFillWithTransparencyMixed*>(&other);
    return kin && stops == kin->stops && gradient == kin->gradient && type == kin->type;
}

// A file can make a gradient contain itself, or chain more of them than the stack holds.
bool CGradientFillWithTransparencyMixed::TakeLoaded(Kernel::CPtr<CGradient> loaded) {
    constexpr int    longestChain = 64;
    const CGradient* link         = loaded.get();
    for (int length = 0; const auto* mixed = dynamic_cast<const CGradientFillWithTransparencyMixed*>(link);) {
        // Finding this object in the chain means a circle. One that does not pass through here is
        // ended by the count: 64 mixed gradients are accepted, the 65th is refused, and `gradient`
        // then stays as it was. An empty pointer ends the loop at once and is accepted.
        if (mixed == this || ++length > longestChain)
            return false;
        link = mixed->gradient.get();
    }
    gradient = std::move(loaded);
    return true;
}

void CGradientFillWithTransparencyMixed::Serialize(CArchive& archive) {
    SerializeHead(archive, *this, 1);
    TCFF::SerializeAsDWord(archive, type);
    stops.SerializeHelper(archive);
    if (archive.IsStoring())
        archive.WriteObject(gradient.get());
    else if (!TakeLoaded(archive.ReadShared<CGradient>()))
        AfxThrowArchiveException(CArchiveException::badIndex);
}

bool CGradientFillWithTransparencyMixed::GetProperties(IClassProperty* node) const {
    if (!CGradient::GetProperties(node))
        return false;
    stops.GetProperties(node->AddProperty("ColourIntPairs"));
    CP_SaveTypeDefault(node, "GradientType", int(type));
    CP_SaveObject(node, "KernelGradient", gradient);
    return true;
}

bool CGradientFillWithTransparencyMixed::SetProperties(IClassProperty* node) {
    if (!CGradient::SetProperties(node))
        return false;
    LoadStops(node, "ColourIntPairs", stops);

    int number = type;
    CP_LoadTypeDefault(node, "GradientType", number);
    type = GradientType(number);

    Kernel::CPtr<CGradient> loaded;
    // If CP_LoadObject gives false, the present gradient stays and loading still succeeds; a
    // refused chain makes it fail.
    return !CP_LoadObject(node, "KernelGradient", loaded) || TakeLoaded(std::move(loaded));
}

} // namespace TovixGDI
