/*
 * Turns the manager's filter lists into text and items for file dialogs. Where a whole list is
 * shown, Shown picks and sorts the filters, and Entries or AppendExtensions makes the text from
 * them; a request by GUID or extension looks its filters up directly. The manager's lists are only
 * read here, and the filter pointers are borrowed from them, so they end with a filter's removal.
 */
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "src/filters/FilterManager.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Filters = std::vector<Filter*>;

struct Choice {
    bool leadToolsOnly = false, skipVector = false;
};

// A filter excluded from dialogs is dropped whatever the choice. The sort is stable, so filters
// with the same default extension keep the order of the manager's list.
Filters Shown(const FilterManager::FilterList& list, Choice choice = {}) {
    Filters shown;
    for (const auto& filter : list)
        if (!filter->IsExcludeFromDialogs() && !(choice.leadToolsOnly && !filter->IsFilterLeadTools()) &&
            !(choice.skipVector && filter->IsVector()))
            shown.push_back(filter.get());
    std::ranges::stable_sort(shown, {}, &Filter::GetDefaultExtension);
    return shown;
}

CString Entry(const Filter& filter) {
    return filter.GetExtDescription() + u"|" + filter.GetWildcards() + u"|";
}

// With an entry for all of them together, when it has a name
CString Entries(const Filters& filters, unsigned nameOfAll = 0) {
    CString entries, all;
    for (const Filter* filter : filters) {
        entries += Entry(*filter);
        // The semicolon goes before each wildcard text but the first: "*.a" and "*.b;*.c" become
        // "*.a;*.b;*.c".
        all += (all.empty() ? u"" : u";") + filter->GetWildcards();
    }
    return nameOfAll ? entries + LoadLocalisedString(nameOfAll) + u"|" + all + u"|" : entries;
}

CString ImportEntries(const Filters& filters) {
    // Of the two closing bars, the first ends the last entry and the second ends the list.
    return Entries(filters, TextId::AllPictures) + LoadLocalisedString(TextId::AllFiles) + u"|*.*||";
}

// Appends without clearing the list or dropping duplicates; a filter gives one item for each of
// its comma-separated extensions.
void AppendExtensions(CStringArray& list, const Filters& filters) {
    for (const Filter* filter : filters)
        std::ranges::move(Tokenize(filter->GetExtensions(), u","), std::back_inserter(list));
}

} // namespace

CString FilterManager::GetImportFilterString() const {
    return ImportEntries(Shown(GetFilters(Filter::ImportFilter)));
}

// Keeps the caller's order instead of sorting; GUIDs without a filter are skipped.
CString FilterManager::GetImportFilterString(std::span<const GUID> formats, bool withAllPictures) const {
    Filters named;
    for (const GUID& format : formats)
        if (Filter* const filter = ImportFilterFromGuid(format); filter && !filter->IsExcludeFromDialogs())
            named.push_back(filter);
    return withAllPictures ? Entries(named, TextId::AllSupportedPictures) : Entries(named) + u"|";
}

CString FilterManager::GetRasterImportFilterString(bool leadToolsOnly) const {
    return ImportEntries(Shown(GetFilters(Filter::ImportFilter), {leadToolsOnly, true}));
}

CString FilterManager::GetExportFilterString(bool leadToolsOnly) const {
    return Entries(Shown(GetFilters(Filter::ExportFilter), {leadToolsOnly})) + u"|";
}

// Searches the unsorted list, filters excluded from dialogs among them. Without a match the entry
// keeps its old text.
void FilterManager::GetImportFilter(CString& entry, const CString& extension) const {
    const FilterList& filters = GetFilters(Filter::ImportFilter);
    const auto        found   = std::ranges::find_if(
                 filters, [&](const auto& filter) { return filter->SupportsExtension(extension); });
    if (found != filters.end())
        entry = Entry(**found);
}

void FilterManager::GetImportExtensionList(CStringArray& list, bool skipVector) const {
    AppendExtensions(list, Shown(GetFilters(Filter::ImportFilter), {.skipVector = skipVector}));
}

void FilterManager::GetExportExtensionList(CStringArray& list, bool skipVector) const {
    AppendExtensions(list, Shown(GetFilters(Filter::ExportFilter), {.skipVector = skipVector}));
}

void FilterManager::PopulateExportCombo(std::vector<std::pair<CString, Filter*>>& items) const {
    for (Filter* filter : Shown(GetFilters(Filter::ExportFilter), {.skipVector = true}))
        items.emplace_back(filter->GetDescription(), filter);
}

void FilterManager::RemoveFilterString(CString& filters, const CString& extension) {
    // An empty extension would be found at once in the first entry and remove it.
    if (extension.empty())
        return;
    // Each pass spans one entry up to its second bar. In "A|*.a|B|*.b||" the first runs from 0 to
    // 5, the next starts at 6; the lone last bar has no partner and ends the loop.
    for (size_t start = 0, end;; start = end + 1) {
        const size_t middle = filters.find(u'|', start);
        if (middle == filters.npos || (end = filters.find(u'|', middle + 1)) == filters.npos)
            break;
        // A missing extension gives npos, the largest value, which is never below the end.
        if (filters.find(extension, start + 1) < end) {
            filters.erase(start, end + 1 - start);
            break;
        }
    }
    const CString wildcard = u"*." + extension + u";";
    // The position stays after an erase, because the following text has moved there.
    for (size_t at = 0; (at = filters.find(wildcard, at)) != filters.npos;)
        filters.erase(at, wildcard.size());
}

} // namespace TovixGDI
