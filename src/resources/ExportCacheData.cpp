#include "src/resources/ExportCacheData.h"

#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CExportCacheData, nullptr, 1)

namespace {

// The host will write to this path, so a document must not lead it out of its folder.
CString LoadPiece(const IClassProperty* node, const char* attribute) {
    CString text;
    CP_LoadType(node, attribute, text);
    return text.find_first_of(std::u16string_view(u"/\\\0", 3)) == text.npos ? text : CString();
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

bool CExportCacheData::GetProperties(IClassProperty* node) const {
    const Record now = Get();
    CP_SaveType(node, "FileName", CString(now.name));
    CP_SaveTypeDefault(node, "Extension", now.extension);
    CP_SaveType(node, "Status", now.status);
    CP_SaveType(node, "JpgQuality", now.quality);
    CP_SaveTypeDefault(node, "ModifiedTime", now.modified);
    CP_SaveType(node, "Valid", now.current);
    return true;
}

bool CExportCacheData::SetProperties(IClassProperty* node) {
    const auto& enums = node->GetSession()->enums;
    if (const auto clipboard = enums.find("ClipboardSession"); clipboard != enums.end() && clipboard->second)
        return true;
    const std::lock_guard lock(mutex);
    record.fromDocument = true;
    record.name         = LoadPiece(node, "FileName");
    record.extension    = LoadPiece(node, "Extension");
    CP_LoadTypeDefault(node, "Status", record.status);
    CP_LoadTypeDefault(node, "JpgQuality", record.quality);
    CP_LoadTypeDefault(node, "ModifiedTime", record.modified);
    CP_LoadTypeDefault(node, "Valid", record.current);
    return true;
}

} // namespace TovixGDI
