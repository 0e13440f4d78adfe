/*
 * Copying, comparing, saving and loading a pressure profile all run through the one list in
 * Fields(), so a member left out of it would be lost to all four.
 */
#include "src/lines/PressureProfile.h"

#include "src/lines/LineFields.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CPressureProfile, nullptr, 1)

const TovixFields::List<CPressureProfile>& CPressureProfile::Fields() {
    using Self = CPressureProfile;
    // Built on the first call and shared by all profiles: it holds member pointers, not values.
    static const TovixFields::List<Self> list{
        ObjectField(&Self::profile, "Profile"),
        TovixFields::Field(&Self::label, "Label"),
        NumberField(&Self::rangeUpper, "RangeUpper", 1).Tolerance(CLineStyle::epsilon),
        NumberField(&Self::rangeLower, "RangeLower", 0).Tolerance(CLineStyle::epsilon),
        NumberField(&Self::scaleOpacity, "ScaleOpacity", 1).Tolerance(CLineStyle::epsilon),
        NumberField(&Self::scaleWidth, "ScaleWidth", 1).Tolerance(CLineStyle::epsilon)};
    return list;
}

CPressureProfile::CPressureProfile(std::unique_ptr<T2DDblCurve> profile, CString label)
    : profile(std::move(profile)), label(std::move(label)) {}

// The base starts afresh instead of being copied, and the members have their defaults before the
// fields are copied over them.
CPressureProfile::CPressureProfile(const CPressureProfile& other) : IPropHandler(), TCObject() {
    Fields().Copy(*this, other);
}

CPressureProfile& CPressureProfile::operator=(const CPressureProfile& other) {
    if (this != &other)
        Fields().Copy(*this, other);
    return *this;
}

bool CPressureProfile::operator==(const CPressureProfile& other) const {
    return Fields().Equal(*this, other);
}

void CPressureProfile::SetProfile(const T2DDblCurve* curve) {
    // Handing back the profile's own curve changes nothing. Any other, or null, frees the old one,
    // and pointers got earlier from GetProfile() then dangle.
    if (curve != profile.get())
        profile = curve ? std::make_unique<T2DDblCurve>(*curve) : nullptr;
}

bool CPressureProfile::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

bool CPressureProfile::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
