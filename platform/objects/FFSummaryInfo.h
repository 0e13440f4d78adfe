// The summary of a document, as compound files hold it for other programs to show
#pragma once

#include "platform/objects/FFStorage.h"

#include <map>

// The numbered values of one section of a property set. Texts are written as UTF-8.
class TCPropertySection {
public:
    enum Type : DWORD {
        Short      = 2,
        Long       = 3,
        Float      = 4,
        Unsigned   = 19,
        NarrowText = 30,
        WideText   = 31,
        FileTime   = 64,
        Blob       = 65,
        ClipData   = 71,
        ClassId    = 72,
        ListOf     = 0x1000
    };

    void Set(DWORD id, DWORD type, std::span<const BYTE> data); // as it is stored behind its type
    void SetNumber(DWORD id, int32_t);
    void SetText(DWORD id, const CString&);
    void SetTime(DWORD id, CTime);
    void SetClipData(DWORD id, int32_t clipboardFormat, std::span<const BYTE>);

    // None: it is missing, damaged or of another type.
    std::span<const BYTE>  Find(DWORD id, DWORD type) const; // as it is stored, and perhaps more
    std::span<const BYTE>  GetBlob(DWORD id) const;
    std::optional<int32_t> GetNumber(DWORD id) const;
    std::optional<CString> GetText(DWORD id) const;
    std::optional<CTime>   GetTime(DWORD id) const;
    std::span<const BYTE>  GetClipData(DWORD id, int32_t& clipboardFormat) const;

    // A whole property set with this as its one section, and that section of a set
    std::vector<BYTE> Write(const GUID& section) const;
    bool              Read(std::span<const BYTE>, const GUID& section);

private:
    std::map<DWORD, std::vector<BYTE>> values; // each with its type in front
};

// A time of 0 is no time.
class TCFFSummaryInfo {
public:
    explicit TCFFSummaryInfo(CString application = {}) : appName(std::move(application)) {}
    TCFFSummaryInfo(const TCFFSummaryInfo&)            = default;
    TCFFSummaryInfo& operator=(const TCFFSummaryInfo&) = default;
    virtual ~TCFFSummaryInfo()                         = default;

    virtual void ReInit() { *this = TCFFSummaryInfo(); }
    void         SetCreationTime(); // to now

    bool ReadFromStorage(TCFFStorage&); // false: it has no summary that can be read; nothing has changed
    bool WriteToStorage(TCFFStorage&) const;

    // A thumbnail that no kind understands is kept, and written again as it came.
    virtual void WriteThumbNail(TCPropertySection*) const;
    virtual void LoadImagePreview(int32_t clipboardFormat, std::span<const BYTE>);

    CString appName, title, author, lastAuthor, subject, keywords, comments;
    int32_t revision = 0, pages = 1;
    CTime   created = 0, saved = 0, printed = 0;
    CTime   lastPublished = 0; // has no place in a storage

protected:
    static constexpr DWORD thumbnailId = 17;

private:
    int32_t           previewFormat = 0;
    std::vector<BYTE> preview;
};
