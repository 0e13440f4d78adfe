#include "src/resources/ExportCacheData.h"

#include "platform/objects/Fields.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CExportCacheData, nullptr, 1)

namespace {

// The host will write to this path, so a document must not lead it out of its folder.
template <class Text>
bool LoadPiece(IClassProperty* node, const char* key, Text& piece) {
    CString text;
    CP_LoadType(node, key, text);
    piece = text.find_first_of(u"/\\\0", 0, 3) == text.npos ? text : CString();
    return true;
}

bool SaveName(IClassProperty* node, const char* key, const TCFileName& name) {
    CP_SaveType(node, key, CString(name));
    return true;
}

bool SaveExtension(IClassProperty* node, const char* key, const CString& extension) {
    CP_SaveTypeDefault(node, key, extension);
    return true;
}

} // namespace

TCFileName CExportCacheData::Record::GetPath() const {
    return CString(folder) + CString(name) + u'.' + extension;
}

CExportCacheData::Record CExportCacheData::Get() const {
    const std::lock_guard lock(mutex);
    return record;
}

CExportCacheData& CExportCacheData::operator=(const CExportCacheData& other) {
    Record                copy = other.Get();
    const std::lock_guard lock(mutex);
    record = std::move(copy);
    return *this;
}

CExportCacheData::~CExportCacheData() {
    if (!record.fromDocument && !record.persisted && !record.name.IsEmpty())
        record.GetPath().DeleteFile();
}

void CExportCacheData::SetBitwiseStatus(int bits) {
    const std::lock_guard lock(mutex);
    record.status |= bits;
}

void CExportCacheData::SetFileModifiedTime() {
    Set(&Record::modified, GetFullPath().GetModifiedTimeStamp().value_or(0));
}

bool CExportCacheData::FileNeedsUpdating() const {
    const Record now = Get();
    return now.GetPath().GetModifiedTimeStamp() != now.modified;
}

void CExportCacheData::ResetCacheData() {
    const std::lock_guard lock(mutex);
    record.quality  = -1;
    record.checksum = 0;
    record.current  = false;
    record.status   = 0;
    record.modified = 0;
}

bool CExportCacheData::GetCacheValid() const {
    const Record now = Get();
    return now.current && !now.name.IsEmpty() && now.GetPath().IsRegularFile() && now.checksum &&
           !FileNeedsUpdating();
}

bool CExportCacheData::CanImportImageFromCache() const {
    return GetLoadFromCache() && GetCacheValid() && !GetBitwiseStatus(1 | 2 | 4);
}

const TovixFields::List<CExportCacheData::Record>& CExportCacheData::Record::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<Record> list{
        Field(&Record::name, "FileName").Stored(SaveName, LoadPiece),
        Field(&Record::extension, "Extension").Stored(SaveExtension, LoadPiece),
        Field(&Record::status, "Status").Always(),
        Field(&Record::quality, "JpgQuality").Always(),
        Field(&Record::modified, "ModifiedTime"),
        Field(&Record::current, "Valid").Always()};
    return list;
}

bool CExportCacheData::GetProperties(IClassProperty* node) const {
    return Record::Fields().Save(node, Get());
}

bool CExportCacheData::SetProperties(IClassProperty* node) {
    const auto& enums = node->GetSession()->enums;
    if (const auto clipboard = enums.find("ClipboardSession"); clipboard != enums.end() && clipboard->second)
        return true;
    const std::lock_guard lock(mutex);
    record.fromDocument = true;
    return Record::Fields().Load(node, record);
}

} // namespace TovixGDI
