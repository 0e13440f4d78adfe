#pragma once

#include "platform/objects/FileName.h"
#include "src/filters/FilterManager.h"
#include "src/oldfilters/FileFilter.h"

namespace TovixGDI {

// The manager that hosts create: all filters, and on top of them the older ones, whose descriptors stand in
// the user's settings under "GraphicImportFilters" and "GraphicExportFilters". An index counts in those
// lists.
class CFileFilterManager : public FilterManager {
public:
    using FileFilters = std::vector<std::unique_ptr<CFileFilter>>;

    static void InitGlobals(); // makes the one manager and publishes it; once more does nothing
    static void CloseGlobals();

    CFileFilterManager(); // writes the usual descriptors where the settings have none

    // The lists

    using FilterManager::AddExportFilter;
    using FilterManager::AddImportFilter;
    void AddImportFilter(std::unique_ptr<CFileFilter>);
    void AddExportFilter(std::unique_ptr<CFileFilter>);
    void Sort(); // by name

    const FileFilters& GetImportList() const { return imports; }
    const FileFilters& GetExportList() const { return exports; }
    CFileFilter* GetAtImport(int index) const { return imports.at(index).get(); } // throws outside the list
    CFileFilter* GetAtExport(int index) const { return exports.at(index).get(); }

    // By a file's extension, or by filter id. -1: none.
    int GuessImportFilterId(const TCFileName& name) const { return GuessFilterId(name, imports, true); }
    int GuessImportFilterId(int id) const { return GuessFilterId(id, imports, true); }
    int GuessExportFilterId(const TCFileName& name, bool allowTypeA) const {
        return GuessFilterId(name, exports, allowTypeA);
    }
    int GuessExportFilterId(int id, bool allowTypeA) const { return GuessFilterId(id, exports, allowTypeA); }

    static int GuessFilterId(const TCFileName&, const FileFilters&, bool allowTypeA);
    static int GuessFilterId(int id, const FileFilters&, bool allowTypeA);

    // Texts for file dialogs

    void GetImportFilters(CString&) const;
    void GetBitmapImportFilters(CString&, bool withAllFiles) const;
    void GetBitmapImportFilterExtensions(CString&) const;
    void GetImportFiltersAndExtensions(CString& filters, CString& extensions) const;
    void GetExportFilters(CString&) const;

    // The text for bitmaps then also lists drawings, and the newer filters that ask to be shown.
    void SetVectaneMode(bool on) { vectaneMode = on; }

    // Through the filter for the file's extension. They answer a FileFilterResult.

    int ImportFile(const TCFileName&, CFileFilter::Imported&, int& index, TCProgress* = nullptr,
                   const int* context = nullptr);
    int ExportFile(const TCFileName&, const CGDIMetafile*, int unused, TCProgress*, const CExportOptions*);
    int ExportFile(const TCFileName&, LeadBitmap&, int unused, TCProgress*, const CExportOptions*);

    // In the user's settings, under the filter's options key

    CExportOptions GetExportOptions(int index) const;
    void           SetExportOptions(int index, const CExportOptions&) const;
    static void    GetRegistryValues(CExportOptions&, const CString& key);

private:
    FileFilters imports, exports;
    bool        vectaneMode = false;
};

CFileFilterManager* GetFilterManager(); // that of InitGlobals; null: there is none

} // namespace TovixGDI
