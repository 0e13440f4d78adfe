#include "src/filters/FilterManager.h"

#include "platform/base/Text.h"
#include "platform/objects/ClassProperty.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/filters/FilterCodecs.h"
#include "src/filters/WicFilter.h"

#include <algorithm>

namespace TovixGDI {

using enum Filter::FilterType;

namespace {

std::atomic<FilterManager*> published = nullptr;
std::atomic<unsigned>       sizeLimit = 0;
std::atomic<bool>           allowCmyk = true, allow16Bits = false, allowGreyscale = true;

constexpr std::pair<Filter::FilterType, const char*> listNames[] = {{ImportFilter, "GraphicImportFilters"},
                                                                    {ExportFilter, "GraphicExportFilters"},
                                                                    {ConvertFilter, "GraphicConvertFilters"}};

int IndexOf(Filter::FilterType list) { return list == ExportFilter ? 1 : list == ConvertFilter ? 2 : 0; }

template <class Test>
Filter* FindFilter(const FilterManager::FilterList& list, Test test) {
    const auto found = std::ranges::find_if(list, [&](const auto& filter) { return test(*filter); });
    return found == list.end() ? nullptr : found->get();
}

Filter* PublishedImportFilter(const GUID& format) {
    const FilterManager* const manager = published;
    return manager ? manager->ImportFilterFromGuid(format) : nullptr;
}

} // namespace

FilterManager::~FilterManager() {
    if (published == this)
        SetInstance(nullptr);
}

FilterManager* FilterManager::GetInstance() { return published; }

void FilterManager::SetInstance(FilterManager* manager) {
    published = manager;
    IPictureCodecs::Register(manager ? &CodecsThenFilters() : nullptr);
}

unsigned FilterManager::GetImageSizeLimit() { return sizeLimit; }
void     FilterManager::SetImageSizeLimit(unsigned pixels) { sizeLimit = pixels; }
bool     FilterManager::IsAllowCMYK() { return allowCmyk; }
bool     FilterManager::SetAllowCMYK(bool allow) { return allowCmyk.exchange(allow); }
bool     FilterManager::IsAllow16bps() { return allow16Bits; }
bool     FilterManager::SetAllow16bps(bool allow) { return allow16Bits.exchange(allow); }
bool     FilterManager::IsAllowGrayscale() { return allowGreyscale; }
bool     FilterManager::SetAllowGrayscale(bool allow) { return allowGreyscale.exchange(allow); }

bool FilterManager::SetImportRaster(bool raster) {
    using namespace VectorImport;
    return SetVectorImport(raster ? AsBitmap : AsDrawing) == AsBitmap;
}

const FilterManager::FilterList& FilterManager::GetFilters(Filter::FilterType list) const {
    return lists[IndexOf(list)];
}

void FilterManager::AddFilter(Filter::FilterType list, std::unique_ptr<Filter> filter) {
    if (filter && !FilterFromGuid(list, filter->GetGuid()))
        lists[IndexOf(list)].push_back(std::move(filter));
}

void FilterManager::RemoveFilter(Filter::FilterType list, const Filter* filter) {
    FilterList& filters = lists[IndexOf(list)];
    const auto  found   = std::ranges::find(filters, filter, &std::unique_ptr<Filter>::get);
    if (found == filters.end())
        return;
    for (std::atomic<Filter*>* active : {&activeExport, &activeConvert})
        if (*active == filter)
            *active = nullptr;
    filters.erase(found);
}

void FilterManager::OrderImportFilters() {
    std::ranges::stable_partition(lists[IndexOf(ImportFilter)],
                                  [](const auto& filter) { return !WICIsWICFilter(filter.get()); });
}

Filter* FilterManager::FilterFromIndex(Filter::FilterType list, int index) const {
    return size_t(index) < GetFilters(list).size() ? GetFilters(list)[index].get() : nullptr;
}

Filter* FilterManager::FilterFromGuid(Filter::FilterType list, const GUID& format) const {
    return FindFilter(GetFilters(list), [&](const Filter& filter) { return filter.GetGuid() == format; });
}

// Formats that are TIFF inside claim its extensions too.
Filter* FilterManager::FilterFromExtn(Filter::FilterType list, const CString& extension) const {
    if (const CString small = MakeLower(extension); small == u"tif" || small == u"tiff")
        return FilterFromGuid(list, FormatId::Tiff);
    return FindFilter(GetFilters(list),
                      [&](const Filter& filter) { return filter.SupportsExtension(extension); });
}

CString FilterManager::GetExtensionFromGuid(const GUID& format) const {
    const Filter* const filter = ExportFilterFromGuid(format);
    return filter ? filter->GetDefaultExtension() : CString();
}

GUID FilterManager::GetGuidFromExtn(const CString& extension) const {
    const Filter* const filter = ExportFilterFromExtn(extension);
    return filter ? filter->GetGuid() : GUID();
}

CString FilterManager::GetMimeTypeFromGuid(const GUID& format) const {
    const Filter* const filter = ExportFilterFromGuid(format);
    return filter ? filter->GetMimeType() : CString();
}

CString FilterManager::GetMimeTypeFromExtn(const CString& extension) const {
    return GetMimeTypeFromGuid(GetGuidFromExtn(extension));
}

bool FilterManager::IsRasterFormat(const GUID& format) const {
    const Filter* const filter = ExportFilterFromGuid(format);
    return filter && !filter->IsVector();
}

bool FilterManager::GetExportCaps(const GUID& format, Filter::ExportCaps& caps) const {
    const Filter* const filter = ExportFilterFromGuid(format);
    if (filter)
        caps = filter->GetExportCaps();
    return filter;
}

bool FilterManager::GetExportInfo(const GUID& format, tagExportInfo& settings) const {
    const Filter* const filter = ExportFilterFromGuid(format);
    if (filter) {
        settings        = filter->GetExportInfo();
        settings.format = format;
    }
    return filter;
}

GUID FilterManager::GetGuidFromResType(const CString& type) {
    const CString small = MakeLower(type);
    return small == u"gif" ? FormatId::Gif : small == u"png" ? FormatId::Png : GUID();
}

bool FilterManager::IsSubsamplingFormat(const GUID& format) {
    const Filter* const filter = PublishedImportFilter(format);
    return filter && filter->CanSubsample();
}

// What no filter reads cannot be loaded again.
bool FilterManager::PersistOriginalFormat(const GUID& format, bool checkVector) {
    constexpr GUID withdrawn{0x916261CA, 0x721D, 0x407D, {0xBC, 0x67, 0x9D, 0xFA, 0x0F, 0xAC, 0xA2, 0xA6}};
    if (format == FormatId::FlashPix || format == withdrawn)
        return false;
    const Filter* const filter = PublishedImportFilter(format);
    return !checkVector || (filter && !filter->IsVector());
}

GUID FilterManager::CalculateBestSaveFormat(const CBitmap* bitmap) const {
    return dynamic_cast<const CLtBitmap*>(bitmap)     ? FormatId::Png
           : dynamic_cast<const CCMYKBitmap*>(bitmap) ? FormatId::Tiff
                                                      : GUID();
}

bool FilterManager::GetProperties(IClassProperty* node) const {
    for (const auto& [list, listName] : listNames) {
        IClassProperty* const filters = node->AddProperty(listName);
        for (const auto& filter : GetFilters(list)) {
            const std::string     name   = ToUtf8(filter->GetDescription());
            IClassProperty* const shared = filters->GetChild(name.c_str());
            filter->GetProperties(shared ? shared : filters->AddProperty(name.c_str()));
        }
    }
    return true;
}

bool FilterManager::SetProperties(IClassProperty* node) {
    for (const auto& [list, listName] : listNames)
        if (const IClassProperty* const filters = node->GetChild(listName))
            for (const auto& filter : GetFilters(list))
                if (IClassProperty* const own = filters->GetChild(ToUtf8(filter->GetDescription()).c_str()))
                    filter->SetProperties(own);
    return true;
}

} // namespace TovixGDI
