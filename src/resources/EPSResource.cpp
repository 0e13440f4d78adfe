#include "src/resources/EPSResource.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/eps/EpsStructure.h"

namespace TovixGDI {
TOVIX_CLASS_IMPL(EPSResource, &DocResource::classInfo, 1)

EPSResource& EPSResource::operator=(const DocResource& other) {
    if (const auto* const same = dynamic_cast<const EPSResource*>(&other))
        return *this = *same;
    DocResource::operator=(other);
    data = {};
    return *this;
}

EPSResource& EPSResource::operator=(const EPSResource& other) {
    DocResource::operator=(other);
    data = other.data;
    return *this;
}

bool EPSResource::Verify(const TCFileName& name) {
    const RawData bytes = Kernel::RefRawData::Load(name);
    if (!bytes)
        return false;
    const EpsStructure file(bytes->GetBytes());
    data.postscriptOffset          = file.postscriptOffset;
    data.postscriptLength          = DWORD(file.postscript.size());
    const std::optional<CRect> box = file.FindBoundingBox(EpsStructure::Search::HeadComments);
    data.box                       = box.value_or(data.box);
    return box.has_value();
}

bool EPSResource::CreatePreview() {
    if (data.bitmap || data.metafile)
        return true;
    const RawData bytes = embedded ? GetResourceData() : Kernel::RefRawData::Load(fileName);
    return bytes && data.LoadPreview(EpsStructure(bytes->GetBytes()));
}

void EPSResource::DropPreviews() {
    data.bitmap   = nullptr;
    data.metafile = nullptr;
}

void EPSResource::RenewPreviews() {
    DropPreviews();
    if (embedded || ValidateLink(fileName))
        CreatePreview();
}

bool EPSResource::Create(const TCFileName& file, bool embed, tagImportInfo* info) {
    DropPreviews();
    return DocResource::Create(file, embed, info);
}

bool EPSResource::LocateResource(TCFileName& searchFolder, bool ask) {
    const bool found = DocResource::LocateResource(searchFolder, ask);
    if (found)
        CreatePreview();
    return found;
}

bool EPSResource::FreeResource() {
    DropPreviews();
    return DocResource::FreeResource();
}

void EPSResource::Serialize(CArchive& archive) {
    const bool older = TCFF::SerializeSchema(archive, 0, 2) < 2;
    int        inner = 1;
    if (older)
        TCFF::SerializeSchema(archive, inner);
    if (inner == 0) {
        const auto bytes = Kernel::MakePtr<Kernel::RefRawData>(archive.ReadCount(1));
        archive.ReadAll(bytes->GetData(), bytes->GetSize());
        SetResourceData(bytes);
    } else {
        DocResource::Serialize(archive);
    }
    if (older) { // previews, which are made anew
        archive.ReadShared<CLtBitmap>();
        archive.ReadOwned<CMetafile>();
    }
    TCFF::Serialize(archive, data.box);
    TCFF::Serialize(archive, data.postscriptOffset);
    TCFF::Serialize(archive, data.postscriptLength);
    if (archive.IsLoading())
        RenewPreviews();
}

bool EPSResource::GetProperties(IClassProperty* node) const {
    if (!DocResource::GetProperties(node))
        return false;
    CP_SaveTypeDefault(node, "epsBbox", data.box);
    CP_SaveTypeDefault(node, "psOffset", data.postscriptOffset);
    CP_SaveTypeDefault(node, "psLength", data.postscriptLength);
    return true;
}

bool EPSResource::SetProperties(IClassProperty* node) {
    if (!DocResource::SetProperties(node))
        return false;
    CP_LoadTypeDefault(node, "epsBbox", data.box);
    CP_LoadTypeDefault(node, "psOffset", data.postscriptOffset);
    CP_LoadTypeDefault(node, "psLength", data.postscriptLength);
    RenewPreviews();
    return true;
}

CArchive& operator>>(CArchive& archive, EPSResource*& resource) {
    resource = archive.ReadShared<EPSResource>().get();
    return archive;
}

} // namespace TovixGDI
