// The stroke line style as a value: copying, comparing and its stored forms
#include "src/strokes/LineStyleStroke.h"

#include "src/lines/LineFields.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/StrokePressure.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CLineStyleStroke, CLineStyle::GetThisClass(), 1)

const TovixFields::List<CLineStyleStroke>& CLineStyleStroke::Fields() {
    using TovixFields::Field;
    using Self = CLineStyleStroke;
    // Copying, comparing, saving and loading all use this list, so a field added here takes part
    // in each. Serialize names the fields itself and has to be changed separately.
    static const TovixFields::List<Self> list{Field(&Self::seed, g_attSeed).Always().KeptIfAbsent(),
                                              NumberField(&Self::flow, g_attFlow, 1).Tolerance(epsilon),
                                              Field(&Self::outer, g_attOuter).Default(true),
                                              Field(&Self::inner, g_attInner).Default(true)};
    return list;
}

CLineStyleStroke::CLineStyleStroke(TCCryptoObjectManager* registry) : CLineStyleStroke(0.0, registry) {}

CLineStyleStroke::CLineStyleStroke(double width, TCCryptoObjectManager* registry)
    : CLineStyle(width), stroke(registry) {
    ReSeed();
}

// For a style of any kind: the common attributes are taken over, and the seed is new.
CLineStyleStroke::CLineStyleStroke(const CLineStyle& other) : CLineStyle(other) { ReSeed(); }

// Passing *this picks the copy constructor, not the one above that makes a new seed.
Kernel::CPtr<CLineStyle> CLineStyleStroke::Clone() const { return Kernel::MakePtr<CLineStyleStroke>(*this); }

void CLineStyleStroke::ReSeed() { seed = MakeSeed(); }

void CLineStyleStroke::SetMasked(const CLineStyle& source, DWORD mask) {
    CLineStyle::SetMasked(source, mask);
    if (!(mask & Mask_KindData))
        return;
    // The profile is taken from a source of any kind, the rest only from another stroke.
    SetPressureProfile(source.GetPressureProfile());
    const auto* const other = dynamic_cast<const CLineStyleStroke*>(&source);
    if (!other)
        return;
    Fields().Copy(*this, *other);

    const CStroke_Brush* const brush = other->stroke.GetBrush();
    // A source without a brush leaves the present brush in place.
    if (!brush)
        return;
    const Kernel::CPtr<CStroke_Brush> copy = brush->CloneGDI();
    copy->SetManager(brush->GetManager());
    copy->SetFileName(brush->GetFileName(false), false);
    copy->SetFileName(brush->GetFileName(true), true);
    stroke.SetBrush(copy.get());
    // Has to follow SetPressureProfile above, which would otherwise replace the profile that the
    // brush's parameters were applied to.
    if (copy->GetParams() && GetPressureProfile())
        copy->GetParams()->ApplyTo(*GetPressureProfile());
}

bool CLineStyleStroke::IsStyleEqual(const CLineStyle& other) const {
    return CLineStyle::IsStyleEqual(other) && IsEqualMasked(other, Mask_KindData);
}

bool CLineStyleStroke::IsEqualMasked(const CLineStyle& other, DWORD mask) const {
    if (!CLineStyle::IsEqualMasked(other, mask))
        return false;
    const auto* const same = dynamic_cast<const CLineStyleStroke*>(&other);
    // Without the kind's bit the base class has decided, and the other style may be of any kind.
    // With it, a style that is no stroke is unequal.
    return !(mask & Mask_KindData) ||
           (same && Fields().Equal(*this, *same) && stroke.IsEqualMasked(same->stroke, mask));
}

void CLineStyleStroke::Serialize(CArchive& archive) {
    // The order of the calls below is the stored layout. Schema 1 has the stroke, 2 adds the seed,
    // and 3 adds flow and sides; below 2 the seed stays as it was.
    const int schema = TCFF::SerializeSchema(archive, 0, 3);
    CLineStyle::Serialize(archive);
    if (schema >= 1)
        stroke.Serialize(archive);
    if (schema >= 2)
        TCFF::SerializeAsDWord(archive, seed);
    if (schema >= 3) {
        SerializeNumber(archive, flow, 1);
        TCFF::SerializeAsBool(archive, outer);
        TCFF::SerializeAsBool(archive, inner);
    } else {
        // The same values that the field list has as defaults, so older archives and property
        // trees agree.
        flow  = 1;
        outer = inner = true;
    }
}

bool CLineStyleStroke::GetProperties(IClassProperty* node) const {
    return CLineStyle::GetProperties(node) && stroke.GetProperties(node->AddProperty(g_attStroke)) &&
           Fields().Save(node, *this);
}

bool CLineStyleStroke::SetProperties(IClassProperty* node) {
    if (!CLineStyle::SetProperties(node))
        return false;
    if (IClassProperty* child = node->GetChild(g_attStroke))
        stroke.SetProperties(child);

    // Pressure held by the stroke itself becomes the style's profile, in place of one that the
    // base class may have loaded.
    if (const auto older = std::move(stroke.olderPressure); older && older->GetPressure()) {
        CPressureProfile profile;
        profile.SetProfile(older->GetPressure());
        profile.SetRangeUpper(older->GetPressureRange_Upper());
        profile.SetRangeLower(older->GetPressureRange_Lower());
        profile.SetScaleOpacity(older->GetOpacityScale());
        profile.SetScaleWidth(older->GetWidthScale());
        SetPressureProfile(&profile);
    }
    // Must come before Load: a stored seed then replaces the new one, and a missing seed leaves it
    // in place.
    if (node->GetLoadDefaults())
        ReSeed();
    return Fields().Load(node, *this);
}

} // namespace TovixGDI
