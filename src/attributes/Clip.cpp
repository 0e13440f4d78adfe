#include "src/attributes/Clip.h"

#include "platform/objects/Archive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CClip, nullptr, 10)
TOVIX_CLASS_IMPL(CClipNone, CClip::GetThisClass(), 10)

const CClip* CClip::GetNull() {
    static const CClipNone none;
    return &none;
}

void CClip::Serialize(CArchive& archive) { TCFF::SerializeSchema(archive, 0, 0); }

void CClipNone::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CClip::Serialize(archive);
}

} // namespace TovixGDI
