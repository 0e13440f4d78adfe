/*
 * Implements once what the plain-number colours share, and builds it for the five kinds listed at
 * the end. Each method does the common part through CColour and then reaches the concrete kind
 * through Self(), for its fields or its SerializeValue. The calls are resolved at compile time, so
 * a kind needs no virtual methods for them.
 */
#include "src/colour/ValueColour.h"

#include "platform/objects/Fields.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/HSLColour.h"
#include "src/colour/MonoColour.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"

namespace TovixGDI {

template <class Kind, ColourRecord::Id recordId>
static const CGDIArchive::Record<Kind> record(recordId);

template <class Kind, ColourRecord::Id recordId>
std::unique_ptr<CColour> ValueColour<Kind, recordId>::Clone() const {
    return std::make_unique<Kind>(Self());
}

template <class Kind, ColourRecord::Id recordId>
bool ValueColour<Kind, recordId>::EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const {
    const Kind* same = AsSameKind<Kind>(other);
    // Another kind of colour gives null and so is unequal, even if it looks the same. The flag
    // plays no part.
    return same && Kind::Fields().Equal(Self(), *same);
}

template <class Kind, ColourRecord::Id recordId>
void ValueColour<Kind, recordId>::Serialize(CArchive& archive) {
    // The head comes first in both directions, and reading depends on that order.
    SerializeHead(archive);
    Self().SerializeValue(archive);
}

template <class Kind, ColourRecord::Id recordId>
void ValueColour<Kind, recordId>::SerializeMetaFile(CGDIArchive* archive) {
    // Taking the id from the record also brings the record into being: a variable template is
    // instantiated only where it is used.
    SerializeRecordHead(archive, record<Kind, recordId>.id);
    Self().SerializeValue(*archive);
}

template <class Kind, ColourRecord::Id recordId>
bool ValueColour<Kind, recordId>::GetProperties(IClassProperty* node) const {
    return CColour::GetProperties(node) && Kind::Fields().Save(node, Self());
}

template <class Kind, ColourRecord::Id recordId>
bool ValueColour<Kind, recordId>::SetProperties(IClassProperty* node) {
    // If the base class fails, the kind's own fields are not loaded.
    return CColour::SetProperties(node) && Kind::Fields().Load(node, Self());
}

// The method bodies are in this file, so a new kind needs a line here, or its users won't link.
template class ValueColour<CMonoColour, ColourRecord::Mono>;
template class ValueColour<CRGBColour, ColourRecord::Rgb>;
template class ValueColour<CCMYKColour, ColourRecord::Cmyk>;
template class ValueColour<CHSLColour, ColourRecord::Hsl>;
template class ValueColour<CRegistrationColour, ColourRecord::Registration>;

} // namespace TovixGDI
