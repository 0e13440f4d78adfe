/*
 * Keeps the settings by which objects are strung along a path: compares them, scales them, derives
 * the spacing from the objects' sizes, and stores them. The objects belong to a derived class and
 * are reached through GetSize and GetVisibleBox. Both ways of saving first ask WouldLoseObjects,
 * and refuse if the objects would be dropped.
 */
#include "src/lines/Chain.h"

#include "platform/base/Verify.h"
#include "src/lines/LineFields.h"

namespace TovixGDI {
namespace {

// A host's class without TOVIX_CLASS is saved as the base, which has no objects.
bool WouldLoseObjects(const CChain& chain) {
    // A derived class that lacks the macro still reports CChain's own runtime class, which gives
    // it away. Without objects there is nothing to lose, so an empty chain may be saved.
    if (chain.GetRuntimeClass() != CChain::GetThisClass() || chain.GetSize() <= 0)
        return false;
    TCTraceError("The objects of a chain cannot be saved: its class has no TOVIX_CLASS");
    return true;
}

} // namespace

TOVIX_CLASS_IMPL(CChain, nullptr, 1)

const TovixFields::List<CChain>& CChain::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CChain> list{
        NumberField(&CChain::spacing, "spacing", 0),
        Field(&CChain::dabs, "dabs").Default(1),
        Field(&CChain::orderType, "orderType"),
        Field(&CChain::rotation, "rotation"),
        Field(&CChain::rotationIncrement, "rotationIncrement"),
        Field(&CChain::followPath, "isFollowPath").Default(true),
        NumberField(&CChain::scale, "scale", 1),
        NumberField(&CChain::scaleIncrement, "scaleIncrement", 1),
        Field(&CChain::offsetType, "offsetType").Default(DlOffset::Alternate),
        Field(&CChain::offsetAmount, "offsetAmount"),
        Field(&CChain::seed, "seed").Always().KeptIfAbsent()};
    return list;
}

// The seed takes part in operator==, so two chains built alike can still differ.
CChain::CChain(double spacing) : spacing(spacing) { ReSeed(); }

// Copies only the CChain part; a derived class that doesn't override this loses its objects in
// Clone.
std::unique_ptr<CChain> CChain::BaseClone() const { return std::make_unique<CChain>(*this); }

bool CChain::operator==(const CChain& other) const { return Fields().Equal(*this, other); }

void CChain::Transform(const T2DLtGeneral& transform) {
    // One factor for both keeps the gaps in proportion to the objects: at 2, a spacing of 50
    // becomes 100.
    const double factor = GetMeanScale(transform);
    scale *= factor;
    spacing *= factor;
}

void CChain::SetSpacingFromVisibleBoxes(double gap) {
    const int size = GetSize();
    // Leaves the spacing alone, and avoids dividing by zero below.
    if (size <= 0)
        return;
    // 64 bits, as the sum may outgrow an int.
    int64_t widths = 0;
    for (int index = 0; index < size; ++index)
        widths += GetVisibleBox({}, index).Width();
    // The mean width, widened by the gap: widths 100 and 300 with gap 0.5 give 400 / 2 * 1.5 =
    // 300.
    spacing = double(widths) / size * (gap + 1);
}

// One spacing more than there are objects: four at 50 make 250.
int CChain::GetSampleLength() const { return RoundHalfUp((GetSize() + 1.0) * spacing); }

void CChain::ReSeed() { seed = MakeSeed(); }

void CChain::Serialize(CArchive& archive) {
    // Thrown before anything is written, so no half record is left behind.
    if (archive.IsStoring() && WouldLoseObjects(*this))
        AfxThrowArchiveException(CArchiveException::badClass);
    const int schema = TCFF::SerializeSchema(archive, 1, 2);
    TCFF::SerializeAsDWord(archive, seed);
    if (schema >= 2) {
        SerializeNumber(archive, spacing, 0);
    } else {
        // Schema 1 held the spacing as a whole number.
        int32_t whole = 0;
        archive >> whole;
        spacing = whole;
    }
    TCFF::SerializeAsDWord(archive, dabs);
    TCFF::SerializeAsWord(archive, orderType);
    TCFF::Serialize(archive, rotation);
    TCFF::Serialize(archive, rotationIncrement);
    TCFF::SerializeAsBool(archive, followPath);
    SerializeNumber(archive, scale, 1);
    SerializeNumber(archive, scaleIncrement, 1);
    TCFF::SerializeAsWord(archive, offsetType);
    TCFF::SerializeAsDWord(archive, offsetAmount);
}

bool CChain::GetProperties(IClassProperty* node) const {
    // Here the refusal is a false result, not an exception.
    return !WouldLoseObjects(*this) && Fields().Save(node, *this);
}

bool CChain::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
