/*
 * Copies, saves and loads the pressure settings of a brush through a single field list, so that
 * assignment and both property methods cover the same members. A member left out of that list
 * would be neither copied nor stored. ApplyTo hands the values to a pressure profile.
 */
#include "src/strokes/StrokeBrushParams.h"

#include "src/lines/LineFields.h"
#include "src/lines/PressureProfile.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CStrokeBrushParams, nullptr, 10)

// Stored brushes have their least value under "Max" as well, and readers take it from there.
const TovixFields::List<CStrokeBrushParams>& CStrokeBrushParams::Fields() {
    using Self = CStrokeBrushParams;
    // With Min 0.2 and Max 0.8, both "Min" and "Max" are stored as 0.2, and "RangeMax" as 0.8.
    static const TovixFields::List<Self> list{
        NumberField(&Self::Min, "Min", 0), NumberField(&Self::Min, "Max", 1),
        NumberField(&Self::Width, "Width", 1), NumberField(&Self::Opacity, "Opacity", 1),
        NumberField(&Self::Max, "RangeMax", 1)};
    return list;
}

CStrokeBrushParams& CStrokeBrushParams::operator=(const CStrokeBrushParams& other) {
    Fields().Copy(*this, other);
    return *this;
}

void CStrokeBrushParams::ApplyTo(CPressureProfile& profile) const {
    profile.SetRangeLower(Min);
    profile.SetRangeUpper(Max);
    profile.SetScaleWidth(Width);
    profile.SetScaleOpacity(Opacity);
}

bool CStrokeBrushParams::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CStrokeBrushParams::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
