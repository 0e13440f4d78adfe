/*
 * Wraps the codecs that LibWIC reports as installed in filters: a decoder joins the import list,
 * an encoder the export and the convert list. WICValidator goes into that query and keeps out what
 * the settings exclude. Apart from the lists, one HD Photo filter for each direction lives in
 * StandardFilters; WICGetStandardFilter finds it there only after WICCreateStandardFilters has
 * run.
 */
#include "src/filters/WicFilter.h"

#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Registry.h"
#include "src/filters/FilterManager.h"

namespace TovixGDI {

using TovixIMG::compressionSteps;
using TovixIMG::LibWIC;

namespace {

struct StandardFilters {
    std::mutex              mutex;
    std::unique_ptr<Filter> filters[2]; // import, export

    static StandardFilters& Instance() {
        static StandardFilters standard;
        return standard;
    }
};

// Runs one query that fills both lists. It can be a local, as each CWICFilter keeps its own copy
// of its row.
struct Installed {
    LibWIC::Descriptions decoders, encoders;

    Installed() { LibWIC::QueryFilters(decoders, encoders, WICValidator()); }
};

} // namespace

CWICFilter::CWICFilter(const LibWIC::Description& row, FilterType list)
    : CodecFilter(*row.codec, {.subsamples = true}), installed(row) {
    Filter::Init(row.name, guid, row.codec->GetFormat().extensions, false, -1, -1, 0, 0, list);
    // Import, and encoders of a fixed scale, offer no choice of compression.
    if (list == ImportFilter || row.scale == row.Fixed)
        return;

    if (row.scale == row.TiffTypes) {
        SetCompressionTypes(LoadLocalisedString(TextId::WicTiffTypes));
        return;
    }
    // Only the inner steps are put into the text, which has to name the two ends itself for the
    // indexes to agree. With six steps last is 5, the loop adds steps 1 to 4, and the default
    // becomes index 5.
    const int last = std::ssize(compressionSteps) - 1;
    CString   steps;
    for (int i = 1; i < last; ++i)
        steps += Format(u",%d%%", compressionSteps[i]);
    SetCompressionTypes(Format(LoadLocalisedString(TextId::WicQualities), steps));
    exportInfo.compression = exportInfo.defaultCompression = last;
}

void CWICFilter::GetPreview(const CString& path, Previews& previews, const CSize& box,
                            tagImportInfo* wanted) {
    PreviewFrames(path, previews, box, wanted);
}

void CWICFilter::BeforeEncoding(TovixIMG::Picture&, ExportOptions& options, const tagExportInfo&) const {
    // The option arrives as an index into the list built in the constructor; the codec's
    // description turns it into the value to encode with.
    options.compression = installed.GetCompression(options.compression);
}

WICValidator::WICValidator() : settings(TCAppRegistry::Instance().GetRegistry(2)) {}

bool WICValidator::IsValid(const GUID& container, const GUID& codec, bool mayBeExcluded) const {
    const std::string name = ToUtf8(GuidText(codec) + u"|" + GuidText(container));
    // The settings count only for a codec that may be excluded; one with no entry there stays in.
    return !mayBeExcluded || settings.GetBool("WIC Exclusions", name.c_str(), true);
}

void WICRegisterFilters(FilterManager* manager) {
    const Installed installed;
    for (const LibWIC::Description& row : installed.decoders)
        manager->AddImportFilter(std::make_unique<CWICFilter>(row, Filter::ImportFilter));
    for (const LibWIC::Description& row : installed.encoders) {
        // Each list owns its filters, so an encoder needs two objects.
        manager->AddExportFilter(std::make_unique<CWICFilter>(row, Filter::ExportFilter));
        manager->AddConvertFilter(std::make_unique<CWICFilter>(row, Filter::ExportFilter));
    }
}

bool WICIsWICFilter(const Filter* filter) { return dynamic_cast<const CWICFilter*>(filter); }

void WICCreateStandardFilters() {
    const Installed       installed;
    StandardFilters&      standard = StandardFilters::Instance();
    // Taken after the query, so that the lock covers only the filling. The flag serves as the
    // index: false is import, true export. The first HD Photo row wins, and a filter already made
    // is never replaced, so pointers handed out earlier stay valid.
    const std::lock_guard lock(standard.mutex);
    for (const bool forExport : {false, true})
        for (const LibWIC::Description& row : forExport ? installed.encoders : installed.decoders)
            if (row.codec->GetFormat().id == FormatId::HdPhoto && !standard.filters[forExport])
                standard.filters[forExport] = std::make_unique<CWICFilter>(
                    row, forExport ? Filter::ExportFilter : Filter::ImportFilter);
}

Filter* WICGetStandardFilter(bool forExport) {
    StandardFilters&      standard = StandardFilters::Instance();
    // Guards the reading of the pointer, not the use of the filter, which StandardFilters goes on
    // owning.
    const std::lock_guard lock(standard.mutex);
    return standard.filters[forExport].get();
}

} // namespace TovixGDI
