/*
 * Holds four edge distances in a CRect and saves, loads and clones them. The fields are distances,
 * not corners, so the rectangle's width and height mean nothing here.
 */
#include "src/bitmaps/Margins.h"

#include "platform/common/Values.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CMargins, nullptr, 10)

CMargins::CMargins() {
    // Whole units per point: 1440 units to the inch give 20, hence margins of 60 and 20.
    const int point = TCUnit::GetAppUpi() / 72;
    SetMargins(3 * point, point);
}

const CMargins& CMargins::GetNull() {
    // Built at the first call, so it keeps the units that applied then.
    static const CMargins defaults;
    return defaults;
}

void CMargins::SetMargins(int horizontal, int vertical) {
    margins = CRect(horizontal, vertical, horizontal, vertical);
}

std::unique_ptr<CMargins> CMargins::Clone() const { return std::make_unique<CMargins>(*this); }

void CMargins::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 1);
    TCFF::Serialize(archive, margins);
}

bool CMargins::GetProperties(IClassProperty* node) const {
    CP_SaveTypeDefault(node, "margins", margins);
    return true;
}

bool CMargins::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "margins", margins);
    return true;
}

CArchive& operator>>(CArchive& archive, CMargins*& margins) {
    // The caller owns the new object; whatever the pointer held before is overwritten, not
    // deleted.
    margins = archive.ReadOwned<CMargins>().release();
    return archive;
}

} // namespace TovixGDI
