#pragma once

#include "platform/lead/Lead.h"
#include "src/oldfilters/ExportOptions.h"
#include "src/winmetafile/GDIMetafile.h"

class TCProgress;

namespace TovixGDI {

class FilterSinkExport;

namespace FileFilterResult {
enum Type : int { Done, NotStarted, FileMissing, Failed, Abandoned, NotRecognised };
}

// One format of the older filter layer, between files and the pictures of device contexts. Imports and
// exports answer a FileFilterResult, and a failed export leaves the file that was there. Progress and options
// may be null.
//
// Its descriptor is "kind,module,extensions;more,id,format code,type[,options key]". The type is V for
// drawings, A for formats that are only guessed on request, else R. The module is only a text: nothing is
// loaded by it.
class CFileFilter {
public:
    using Imported = std::unique_ptr<CGDIMetafile>;

    static std::unique_ptr<CFileFilter> NewFilter(const CString& name,
                                                  const CString& descriptor); // null: no such kind

    virtual ~CFileFilter() = default;

    virtual void Init(const CString& name, const CString& descriptor);

    // The context is the sub-sampling, for the kinds that take one; it may be null.
    virtual int FileImport(const CString& path, Imported&, TCProgress*, const int* context);
    virtual int FileExport(const CString& path, LeadBitmap&, TCProgress*, const CExportOptions*);
    virtual int FileExport(const CString& path, const CGDIMetafile*, TCProgress*, const CExportOptions*);

    virtual std::shared_ptr<FilterSinkExport> CreateSinkExport() { return nullptr; }

    // Without a progress object, progress goes to Host().command under this number, which all filters share;
    // 0: none
    virtual void SetCmdId(unsigned);
    void         SetCallback(std::function<void(int)>, int from, int to);

    const CString&      GetName() const { return name; }
    const CString&      GetModule() const { return module; }
    const CStringArray& GetExtensions() const { return extensions; }
    CString        GetFirstExtension() const { return extensions.empty() ? CString() : extensions.front(); }
    const CString& GetOptionsKey() const { return optionsKey; }
    char16_t       GetKind() const { return kind; }
    int            GetFilterId() const { return filterId; }
    int            GetFormatCode() const { return formatCode; }
    bool           IsVector() const { return type == u'V'; }
    bool           IsTypeA() const { return type == u'A'; }

protected:
    static void SendCommand(unsigned id, int position, int range);
    static void SendProgress(int position, int range); // under the shared number

    std::function<void(int)> callback;
    int                      callbackFrom = 0, callbackTo = 0;

private:
    CString      name, module, optionsKey;
    CStringArray extensions;
    char16_t     kind = 0, type = u'R';
    int          filterId = 0, formatCode = 0;
};

// Kind "-". Format codes: 0 a metafile with the placeable header, 1 one without, 2 an enhanced one, 3 a BMP
// file, 5 a PNG file, for exports alone.
class CFileFilterGdi : public CFileFilter {
public:
    int FileImport(const CString& path, Imported&, TCProgress*, const int*) override;
    int FileExport(const CString&, LeadBitmap&, TCProgress*, const CExportOptions*) override {
        return FileFilterResult::Failed;
    }
    int FileExport(const CString& path, const CGDIMetafile*, TCProgress*, const CExportOptions*) override;
};

// Kind "I". Its modules do not exist for this system.
class CFileFilterInso : public CFileFilter {
public:
    using CFileFilter::FileExport;
    int FileImport(const CString&, Imported&, TCProgress*, const int*) override {
        return FileFilterResult::NotStarted;
    }
    int FileExport(const CString&, const CGDIMetafile*, TCProgress*, const CExportOptions*) override {
        return FileFilterResult::NotStarted;
    }
};

// Kind "D": it only lists a format that the host handles itself.
class CFileFilterCAD : public CFileFilter {
public:
    using CFileFilter::FileExport;
    int FileExport(const CString&, const CGDIMetafile*, TCProgress*, const CExportOptions*) override {
        return FileFilterResult::Failed;
    }
};

} // namespace TovixGDI
