#pragma once

#include "platform/base/Text.h"

#include <optional>

class CObject;

// A file's name as documents hold it: both kinds of slashes separate. Extensions have no dot.
class TCFileName {
public:
    TCFileName() = default;
    TCFileName(CString text) : name(std::move(text)) {}
    operator const CString&() const { return name; }

    CString GetName() const;                      // photo
    CString GetTitle() const;                     // photo.tga
    CString GetExt() const;                       // tga
    CString GetPath(bool withSlash = true) const; // C:\pics\ .
    void    SetExt(const CString&);
    void    Set(const CString& folder, const CString& name, const CString& ext = {});

    bool IsEmpty() const;
    bool IsRelative() const;
    bool IsUrl() const;

    bool                 Exists() const;
    bool                 IsRegularFile() const; // no folder, and no pipe or device that could hang its reader
    bool                 IsWriteable() const;
    uint64_t             GetFileLength() const;
    int                  GetSize() const;
    std::optional<CTime> GetModifiedTimeStamp() const;
    uint64_t             GetVersion() const; // another after each write, also within a second; 0: no file

    bool        Save(const void*, size_t) const;
    bool        Append(const CString& to) const; // its bytes to the end of another file
    bool        CreateFolder() const;
    bool        DeleteFile() const;
    static bool CopyFile(const CString& from, const CString& to, bool failIfExists);
    static bool LoadLegacyClass(const CString& path, CObject&); // a file that is one bare archive

    // These create the file; no name: that failed.
    CString        GetUnique(const CString& ext) const; // after this name, among the temporary files
    void           SetToUnique(const CString& folder);  // "photo (2).tga" when the name is taken there
    static CString GetNewTempFileName(const CString& ext = {});

    static CString GetTempPathName(bool open);
    static CString GetRelativePath(const CString& folder, const CString& file);
    static CString ResolveRelativePath(const CString& folder, const CString& relative);

private:
    CString name;
};
