#include "src/pixelops/TransparencyAttributes.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CTransparencyAttributes, nullptr, 10)

const CTransparencyAttributes* CTransparencyAttributes::GetNull() {
    static const CTransparencyAttributes none;
    return &none;
}

void CTransparencyAttributes::SetTransparencyColour(COLORREF colour) {
    keyColour   = colour;
    colourBased = true;
}

void CTransparencyAttributes::SetTransparencyIndex(BYTE index) {
    keyIndex   = index;
    indexBased = true;
}

bool CTransparencyAttributes::operator==(const CTransparencyAttributes& other) const {
    return colourBased == other.colourBased && (!colourBased || keyColour == other.keyColour) &&
           indexBased == other.indexBased && (!indexBased || keyIndex == other.keyIndex);
}

void CTransparencyAttributes::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    TCFF::Serialize(archive, keyColour);
    TCFF::Serialize(archive, colourBased);
    TCFF::Serialize(archive, keyIndex);
    TCFF::Serialize(archive, indexBased);
}

bool CTransparencyAttributes::GetProperties(IClassProperty* node) const {
    if (colourBased)
        CP_SaveType(node, "Colour", keyColour);
    if (indexBased)
        CP_SaveType(node, "Index", keyIndex);
    return true;
}

bool CTransparencyAttributes::SetProperties(IClassProperty* node) {
    colourBased = CP_LoadType(node, "Colour", keyColour);
    indexBased  = CP_LoadType(node, "Index", keyIndex);
    if (!colourBased && node->GetLoadDefaults())
        keyColour = 0;
    if (!indexBased && node->GetLoadDefaults())
        keyIndex = 0;
    return true;
}

CArchive& operator>>(CArchive& archive, CTransparencyAttributes*& attributes) {
    attributes = archive.ReadOwned<CTransparencyAttributes>().release();
    return archive;
}

} // namespace TovixGDI
