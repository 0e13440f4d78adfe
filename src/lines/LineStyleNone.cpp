/*
 * Implements a style that draws nothing: it measures as an empty box and stores only a schema
 * number ahead of its base class's data.
 */
#include "src/lines/LineStyleNone.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CLineStyleNone, CLineStyle::GetThisClass(), 1)

Kernel::CPtr<CLineStyle> CLineStyleNone::Clone() const { return Kernel::MakePtr<CLineStyleNone>(*this); }

Kernel::CPtr<CLineStyle> CLineStyleNone::MakeTween(const CLineStyle& other, const TCInterpolater& at) const {
    // Blending towards a visible style is left to that style, with the progress inverted because
    // the two ends swap places.
    return other.IsNone() ? Clone() : other.MakeTween(*this, *at.CloneInverted());
}

TCRect CLineStyleNone::GetBBox(const CPoint*, int, bool) const { return {}; }

void CLineStyleNone::Serialize(CArchive& archive) {
    int schema = 0;
    TCFF::SerializeSchema(archive, schema);
    CLineStyle::Serialize(archive);
}

} // namespace TovixGDI
