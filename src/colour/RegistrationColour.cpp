/*
 * Supplies what little the registration colour needs beyond its fixed answers: its place in the
 * class system, its visitor call, its localised name and a field list for ValueColour.
 */
#include "src/colour/RegistrationColour.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/objects/Fields.h"
#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CRegistrationColour, CColour::GetThisClass(), colourClassSchema)

void CRegistrationColour::Accept(CColourVisitor* visitor) { visitor->VisitRegistrationColour(this); }

CString CRegistrationColour::GetDisplayName() const { return LoadLocalisedString(TextId::Registration); }

const TovixFields::List<CRegistrationColour>& CRegistrationColour::Fields() {
    // Deliberately empty: there is no value to save, load or tell two of these colours apart by.
    static const TovixFields::List<CRegistrationColour> list;
    return list;
}

} // namespace TovixGDI
