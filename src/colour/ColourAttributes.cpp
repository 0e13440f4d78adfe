/*
 * Stores a brightness and contrast pair in archives and in property trees, and offers one shared
 * default object for use where no attributes are set.
 */
#include "src/colour/ColourAttributes.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/colour/ColourIds.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CColourAttributes, nullptr, colourClassSchema)

const CColourAttributes* CColourAttributes::GetNull() {
    // Created at the first call and kept until the program ends; callers share it and must not
    // delete it.
    static const CColourAttributes none;
    return &none;
}

void CColourAttributes::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    // Brightness comes before contrast in the archive; swapping these lines would exchange the two
    // values in stored data.
    TCFF::Serialize(archive, brightness);
    TCFF::Serialize(archive, contrast);
}

const TovixFields::List<CColourAttributes>& CColourAttributes::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CColourAttributes> list{
        Field(&CColourAttributes::brightness, "Brightness"), Field(&CColourAttributes::contrast, "Contrast")};
    return list;
}

bool CColourAttributes::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

bool CColourAttributes::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

CArchive& operator>>(CArchive& archive, CColourAttributes*& attributes) {
    // The release hands the object over to the caller, who must delete it.
    attributes = archive.ReadOwned<CColourAttributes>().release();
    return archive;
}

} // namespace TovixGDI
