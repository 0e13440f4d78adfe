/*
 * Keeps the lists of import and export filters, which the registry describes and the string table
 * supplies on first use. A file name's extension leads to an index in one of the lists, and the
 * filter there does the import or export. The same lists yield the texts for file dialogs, and
 * each export filter's options key names the registry section where its options are kept. Indexes
 * are plain positions, so they hold only until the lists are sorted again. InitGlobals must run
 * before GetFilterManager has anything to return.
 */
#include "src/oldfilters/FileFilterManager.h"

#include "platform/base/TextIds.h"
#include "platform/common/Registry.h"
#include "src/filters/Refusal.h"

#include <algorithm>
#include <variant>

namespace TovixGDI {

using namespace FileFilterResult;
using FileFilters = CFileFilterManager::FileFilters;

namespace {

std::atomic<CFileFilterManager*> theManager = nullptr;

// Name and descriptor, in the string table. The imports are those in the middle.
using Usual                    = std::pair<unsigned, unsigned>;
// The order matters: exports take all five, while imports take three from position 1, which leaves
// out the placeable metafile and PNG. A new entry in front or in the middle would shift that
// window.
constexpr Usual usualFilters[] = {{TextId::OldPlaceable, TextId::PlaceableDescriptor},
                                  {TextId::OldWmf, TextId::WmfDescriptor},
                                  {TextId::OldEmf, TextId::EmfDescriptor},
                                  {TextId::OldDib, TextId::DibDescriptor},
                                  {TextId::Png, TextId::PngDescriptor}};

// Ties a registry value to an option. The variant lets one table hold members of three types, and
// reading and writing both run over it, so a new option needs just one new row.
struct Setting {
    const char*                                                                             name;
    std::variant<int CExportOptions::*, COLORREF CExportOptions::*, bool CExportOptions::*> member;
    int                                                                                     fallback = 0;
};

// The fallbacks are not always the defaults of CExportOptions: Dither falls back to 2 though the
// member starts at 0, Smoothness to 10 instead of 0, and MapPixels to 0 instead of 1. Options
// without a row, such as resolution and loopCount, are neither read nor stored.
constexpr Setting settings[] = {{"BitDepth", &CExportOptions::bitDepth, 8},
                                {"Palette", &CExportOptions::optimisedPalette, 1},
                                {"Dither", &CExportOptions::dither, 2},
                                {"Compression", &CExportOptions::compression},
                                {"Quality", &CExportOptions::quality, 100},
                                {"Lossless", &CExportOptions::lossless},
                                {"Transparent", &CExportOptions::transparent},
                                {"Transparency Dither", &CExportOptions::transparencyDither},
                                {"Interlaced", &CExportOptions::interlaced},
                                {"Antialiased", &CExportOptions::antialiased, 1},
                                {"Cmyk", &CExportOptions::cmyk},
                                {"Num Colours", &CExportOptions::numColours, 256},
                                {"Tolerance", &CExportOptions::tolerance, 50},
                                {"Smoothness", &CExportOptions::smoothness, 10},
                                {"MapPixels", &CExportOptions::mapPixels},
                                {"OverlapPolygons", &CExportOptions::overlapPolygons, 1},
                                {"MatteColour", &CExportOptions::matteColour, 0xFFFFFF},
                                {"UseMatteColour", &CExportOptions::useMatteColour},
                                {"SuperSample", &CExportOptions::superSample, 1},
                                {"FilterCompress", &CExportOptions::compress},
                                {"FilterInlineBitmaps", &CExportOptions::inlineBitmaps},
                                {"FilterTextAsVectors", &CExportOptions::textAsVectors},
                                {"FilterSpecificsAsBitmaps", &CExportOptions::specificsAsBitmaps},
                                {"FilterSpecificsAsBitmapsDPI", &CExportOptions::specificsAsBitmapsDpi, 96},
                                {"FilterCompatibilityMode", &CExportOptions::compatibilityMode, -1}};

TCRegistry& Registry() { return TCAppRegistry::Instance().GetRegistry(2); }

FileFilters ReadFilters(const char* section, std::span<const Usual> usual) {
    CStringArray names, descriptors;
    // A missing or empty section is filled with the usual filters and written back, so the next
    // start finds them there. A section with even one entry is taken as it stands, and nothing is
    // added to it.
    if (!Registry().GetValueNameList(section, &names, &descriptors) || names.empty()) {
        const TCRegistry::Batch batch(Registry());
        for (const auto& [name, descriptor] : usual) {
            names.push_back(LoadLocalisedString(name));
            descriptors.push_back(LoadLocalisedString(descriptor));
            Registry().Set(section, ToUtf8(names.back()).c_str(), descriptors.back());
        }
    }
    FileFilters filters;
    // Names and descriptors belong together by position. A descriptor of an unknown kind gives no
    // filter and is passed over, so positions in the result can differ from those in the registry.
    for (size_t i = 0; i < names.size(); ++i)
        if (auto filter = CFileFilter::NewFilter(names[i], descriptors[i]))
            filters.push_back(std::move(filter));
    return filters;
}

// Answers the position of the first filter that passes the test, or -1. Filters of type A count
// only if allowed, but they still take up a position, so the index fits the full list.
template <class Test>
int FindIndex(const FileFilters& filters, bool allowTypeA, Test test) {
    const auto found = std::ranges::find_if(
        filters, [&](const auto& filter) { return (allowTypeA || !filter->IsTypeA()) && test(*filter); });
    return found == filters.end() ? -1 : int(found - filters.begin());
}

// Entries for a file dialog, and the patterns of all of them together
struct Listing {
    enum Extensions { First, All };

    CString entries, patterns;

    // A filter named Photo with the extensions jpg and jpeg gives "Photo
    // (*.jpg;*.jpeg)|*.jpg;*.jpeg|" under All, and "Photo (*.jpg)|*.jpg|" under First. Drawings
    // left out are missing from the entries and from the patterns alike.
    Listing(const FileFilters& filters, Extensions which, bool withDrawings = true) {
        for (const auto& filter : filters) {
            CString own;
            for (const CString& extension :
                 which == All ? filter->GetExtensions() : CStringArray{filter->GetFirstExtension()})
                own += (own.empty() ? u"*." : u";*.") + extension;
            if (withDrawings || !filter->IsVector())
                Add(filter->GetName() + u" (" + own + u")", own);
        }
    }

    void Add(const CString& description, const CString& own) {
        entries += description + u"|" + own + u"|";
        patterns += (patterns.empty() ? u"" : u";") + own;
    }

    // Both endings close the text with two bars, the mark by which a file dialog knows the end of
    // its filter list. Each entry already brings one bar, so the short ending adds just the
    // second.
    CString WithAllPictures(bool andAllFiles) const {
        return entries + LoadLocalisedString(TextId::OldAllPictures) + u"|" + patterns + u"|" +
               (andAllFiles ? LoadLocalisedString(TextId::OldAllFiles) + u" (*.*)|*.*||" : u"|");
    }
};

template <class Step>
int Export(const CFileFilterManager& manager, const TCFileName& name, Step step) {
    // Made before the filter is looked up and kept until the function returns, so the step and a
    // refusal both fall within its lifetime.
    const SaveRequest request(name);
    // Type A is allowed here, since the caller has named the file to be written. With no match the
    // step is not run, because there is no filter to hand it.
    const int         index  = manager.GuessExportFilterId(name, true);
    const int         result = index < 0 ? NotStarted : step(*manager.GetAtExport(index));
    if (result != Done)
        SaveRequest::Refuse(index < 0 ? "no filter writes its format"
                                      : "its filter does not take this kind of picture, or gave no file");
    return result;
}

} // namespace

CFileFilterManager* GetFilterManager() { return theManager; }

// A second call keeps the existing manager, and with it the filters added since, but still sets
// the instance.
void CFileFilterManager::InitGlobals() {
    if (!theManager)
        theManager = new CFileFilterManager;
    SetInstance(theManager);
}

// The pointer is cleared before the manager is destroyed, so GetFilterManager already answers null
// while the destructor runs. A repeated call deletes null, which does nothing.
void CFileFilterManager::CloseGlobals() { delete theManager.exchange(nullptr); }

CFileFilterManager::CFileFilterManager()
    : imports(ReadFilters("GraphicImportFilters", std::span(usualFilters).subspan(1, 3))),
      exports(ReadFilters("GraphicExportFilters", usualFilters)) {
    Sort();
}

// Null is ignored, so the result of NewFilter can be passed in unchecked. The filter goes to the
// end, which keeps earlier indexes valid; it takes its place by name only when Sort is called.
void CFileFilterManager::AddImportFilter(std::unique_ptr<CFileFilter> filter) {
    if (filter)
        imports.push_back(std::move(filter));
}

void CFileFilterManager::AddExportFilter(std::unique_ptr<CFileFilter> filter) {
    if (filter)
        exports.push_back(std::move(filter));
}

// Filters with the same name keep their order. That matters because a search takes the first
// match, so an unstable sort could change which of them handles a file. Indexes obtained before
// are void afterwards.
void CFileFilterManager::Sort() {
    for (FileFilters* list : {&imports, &exports})
        std::ranges::stable_sort(*list, [](const auto& a, const auto& b) {
            return CompareNoCase(a->GetName(), b->GetName()) < 0;
        });
}

// Both sides are compared in lower case, so "PHOTO.JPG" finds a filter that lists "jpg". If
// several filters list an extension, the first by position gets the file.
int CFileFilterManager::GuessFilterId(const TCFileName& name, const FileFilters& filters, bool allowTypeA) {
    const CString wanted = MakeLower(name.GetExt());
    return FindIndex(filters, allowTypeA, [&](const CFileFilter& filter) {
        return std::ranges::count(filter.GetExtensions(), wanted, MakeLower);
    });
}

int CFileFilterManager::GuessFilterId(int id, const FileFilters& filters, bool allowTypeA) {
    return FindIndex(filters, allowTypeA,
                     [&](const CFileFilter& filter) { return filter.GetFilterId() == id; });
}

void CFileFilterManager::GetImportFilters(CString& text) const {
    text = Listing(imports, Listing::First).WithAllPictures(true);
}
// No entry for all pictures is added, since a file is saved in one format. The entries follow the
// list without gaps, so their order is that of the export indexes.
void CFileFilterManager::GetExportFilters(CString& text) const {
    text = Listing(exports, Listing::All).entries + u"|";
}

void CFileFilterManager::GetBitmapImportFilterExtensions(CString& text) const {
    text = Listing(imports, Listing::First, false).patterns;
}

// The entries come without the closing bar, unlike the other dialog texts, so a caller can still
// append its own.
void CFileFilterManager::GetImportFiltersAndExtensions(CString& filters, CString& extensions) const {
    const Listing listing(imports, Listing::All);
    filters    = listing.entries;
    extensions = listing.patterns;
}

void CFileFilterManager::GetBitmapImportFilters(CString& text, bool withAllFiles) const {
    Listing listing(imports, Listing::First, vectaneMode);
    // In this mode drawings are listed as well, and the newer manager's filters fill the gaps. One
    // is added only if its first extension is not covered yet. Because Add extends the patterns as
    // the loop goes on, a later filter with the same first extension is skipped too.
    for (const auto& filter : GetFilters(Filter::ImportFilter))
        if (const CString first = MakeLower(filter->GetExtension(0));
            vectaneMode && filter->ForceShowOnOpenBitmap() && !first.empty() &&
            !std::ranges::count(Tokenize(listing.patterns, u";"), u"*." + first, MakeLower))
            listing.Add(filter->GetExtDescription(), filter->GetWildcards());
    text = listing.WithAllPictures(withAllFiles);
}

int CFileFilterManager::ImportFile(const TCFileName& name, CFileFilter::Imported& picture, int& index,
                                   TCProgress* progress, const int* context) {
    // Picture and index are set before anything can fail, so the caller never sees old values. The
    // filter is looked up before the file: an unknown extension gives NotStarted even if the file
    // does not exist, and FileMissing comes with a valid index.
    picture = nullptr;
    index   = GuessImportFilterId(name);
    if (index < 0)
        return FileFilterResult::NotStarted;
    return name.Exists() ? GetAtImport(index)->FileImport(name, picture, progress, context)
                         : FileFilterResult::FileMissing;
}

// The unnamed number has no effect: the filter is found from the extension of the name.
int CFileFilterManager::ExportFile(const TCFileName& name, const CGDIMetafile* picture, int,
                                   TCProgress* progress, const CExportOptions* options) {
    return Export(*this, name,
                  [&](CFileFilter& filter) { return filter.FileExport(name, picture, progress, options); });
}

int CFileFilterManager::ExportFile(const TCFileName& name, LeadBitmap& bitmap, int, TCProgress* progress,
                                   const CExportOptions* options) {
    return Export(*this, name,
                  [&](CFileFilter& filter) { return filter.FileExport(name, bitmap, progress, options); });
}

// The index must be a valid position in the export list; the -1 of a failed guess has to be caught
// by the caller. The registry values are read last, over the defaults, and leave the two filter
// fields alone.
CExportOptions CFileFilterManager::GetExportOptions(int index) const {
    CExportOptions options;
    options.filterIndex = index;
    options.filterId    = GetAtExport(index)->GetFilterId();
    GetRegistryValues(options, GetAtExport(index)->GetOptionsKey());
    return options;
}

void CFileFilterManager::GetRegistryValues(CExportOptions& options, const CString& key) {
    const std::string section = ToUtf8(key);
    for (const Setting& setting : settings)
        std::visit(
            [&](auto member) {
            // The registry holds plain integers, and the assignment converts them to the member's
            // type: for a bool, 0 is false and any other number true.
            options.*member = Registry().GetInt(section.c_str(), setting.name, setting.fallback);
            },
            setting.member);
}

void CFileFilterManager::SetExportOptions(int index, const CExportOptions& options) const {
    const std::string       section = ToUtf8(GetAtExport(index)->GetOptionsKey());
    const TCRegistry::Batch batch(Registry());
    // The counterpart of GetRegistryValues, with the same names, so what is stored here is what
    // the next read finds. A bool is written as 0 or 1.
    for (const Setting& setting : settings)
        std::visit([&](auto member) { Registry().Set(section.c_str(), setting.name, int(options.*member)); },
                   setting.member);
}

// Null covers each kind of failure: no manager, no filter, no file or a failed import. A caller
// that needs the reason must use ImportFile, whose result is dropped here.
std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportAll(const CString& path) {
    std::unique_ptr<CGDIMetafile> picture;
    if (int index; CFileFilterManager* const manager = GetFilterManager())
        manager->ImportFile(path, picture, index);
    return picture;
}

} // namespace TovixGDI
