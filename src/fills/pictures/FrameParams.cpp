#include "src/fills/pictures/FrameParams.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

namespace TovixGDI {

namespace {

constexpr const char* sideKeys[] = {"Side_0", "Side_1", "Side_2", "Side_3"};

using Sides = decltype(CFrameParams::sides);

bool SaveSides(IClassProperty* node, const char*, const Sides& sides) {
    for (size_t side = 0; side < sides.size(); ++side)
        CP_SaveTypeDefault(node, sideKeys[side], sides[side]);
    return true;
}

bool LoadSides(IClassProperty* node, const char*, Sides& sides) {
    for (size_t side = 0; side < sides.size(); ++side)
        CP_LoadTypeDefault(node, sideKeys[side], sides[side]);
    return true;
}

const TovixFields::List<CFrameParams>& Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CFrameParams> list{
        Field(&CFrameParams::portal, "Portal").Always(),
        Field(&CFrameParams::realBBox, "RealBBox").Always(),
        Field(&CFrameParams::stretch, "Stretch").Always(),
        Field(&CFrameParams::sides, "Side").Stored(SaveSides, LoadSides),
        Field(&CFrameParams::cutoutCentre, "CutoutCenter").Always(),
        Field(&CFrameParams::useTargetClip, "UseTargetClip").Always(),
        Field(&CFrameParams::logicalUnits, "LogicalUnits")};
    return list;
}

} // namespace

TOVIX_CLASS_IMPL(CFrameParams, nullptr, 10)

void CFrameParams::SerializeToFile(CFile& file, bool storing) {
    CArchive archive(&file, storing ? CArchive::store : CArchive::load);
    Serialize(archive);
    archive.Close();
}

void CFrameParams::Serialize(CArchive& archive) {
    int schema = 1;
    TCFF::SerializeSchema(archive, schema);
    TCFF::Serialize(archive, portal);
    TCFF::Serialize(archive, realBBox);
    TCFF::Serialize(archive, cutoutCentre);
    TCFF::Serialize(archive, useTargetClip);
    for (int& side : sides)
        TCFF::Serialize(archive, side);
    stretch.Serialize(archive);
    logicalUnits.Serialize(archive);
}

bool CFrameParams::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CFrameParams::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
