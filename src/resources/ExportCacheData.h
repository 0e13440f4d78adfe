#pragma once

#include "platform/objects/FieldsFwd.h"
#include "platform/objects/FileName.h"
#include "platform/objects/Object.h"

#include <mutex>

namespace TovixGDI {

// The host's record of a file that it exported a picture to, and may use again. For any thread. The file goes
// with the record, or with any copy of it, unless that was read from a document or marks a persisted image.
class CExportCacheData : public TCObject {
    TOVIX_CLASS(CExportCacheData)

public:
    CExportCacheData() = default;
    CExportCacheData(const CExportCacheData& other) : TCObject(), record(other.Get()) {}
    CExportCacheData& operator=(const CExportCacheData&);
    ~CExportCacheData() override;

    // The full path is these three in a row, so the folder ends with a slash and the name has no extension.
    TCFileName GetCachePath(bool = true) const { return Get().folder; }
    void       SetCachePath(const TCFileName& folder) { Set(&Record::folder, folder); }
    TCFileName GetFileName() const { return Get().name; }
    void       SetFileName(const TCFileName& name) { Set(&Record::name, name); }
    CString    GetExtension() const { return Get().extension; }
    void       SetExtension(const CString& extension) { Set(&Record::extension, extension); }
    TCFileName GetFullPath(bool = true) const { return Get().GetPath(); }

    // The bits mean what the host wants; 1, 2 and 4 keep a picture from being loaded from the file.
    void ResetStatus() { Set(&Record::status, 0); }
    void SetBitwiseStatus(int bits);
    bool GetBitwiseStatus(int bits) const { return Get().status & bits; }

    int   GetJpegQuality() const { return Get().quality; }
    void  SetJpegQuality(int quality) { Set(&Record::quality, quality); }
    DWORD GetCheckSum() const { return Get().checksum; } // of the source picture; 0: none
    void  SetCheckSum(DWORD checksum) { Set(&Record::checksum, checksum); }
    bool  GetCacheCurrent() const { return Get().current; }
    void  SetCacheCurrent(bool value) { Set(&Record::current, value); }
    bool  GetLoadFromCache() const { return Get().loadFromCache; }
    void  SetLoadFromCache(bool value) { Set(&Record::loadFromCache, value); }
    void  SetPersistedImage(bool value) { Set(&Record::persisted, value); }

    void SetFileModifiedTime(); // notes the file's date
    bool FileNeedsUpdating() const;
    void ResetCacheData();
    bool GetCacheValid() const;
    bool CanImportImageFromCache() const;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    struct Record {
        TCFileName folder, name;
        CString    extension;
        int        status = 0, quality = -1;
        DWORD      checksum = 0;
        CTime      modified = 0;
        bool       current = true, loadFromCache = true, fromDocument = false, persisted = false;

        TCFileName GetPath() const;

        static const TovixFields::List<Record>& Fields();
    };

    Record Get() const;

    template <class T>
    void Set(T Record::*field, const T& value) {
        const std::lock_guard lock(mutex);
        record.*field = value;
    }

    mutable std::mutex mutex;
    Record             record;
};

} // namespace TovixGDI
