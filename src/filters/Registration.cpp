#include "src/filters/Registration.h"

#include "src/filters/FilterManager.h"
#include "src/filters/FormatFilters.h"

namespace TovixGDI {

using namespace FormatId;
using enum Filter::FilterType;

namespace {

template <class Kind>
void RegisterImport(FilterManager* manager, const FilterRegistration& row) {
    RegisterFilterTable(*manager, ImportFilter, {&row, 1}, MakeFilter<Kind>);
}

// The row for exporting and converting is that for importing with other numbers.
template <class Kind>
void RegisterAll(FilterManager* manager, FilterRegistration row, int leadFormat, int valueA, int valueB = 0,
                 int supportOptions = 0) {
    RegisterImport<Kind>(manager, row);
    row = {row.nameId, row.guid, row.extensions, row.isRaster, leadFormat, valueA, valueB, supportOptions};
    for (const Filter::FilterType list : {ExportFilter, ConvertFilter})
        RegisterFilterTable(*manager, list, {&row, 1}, MakeFilter<Kind>);
}

} // namespace

void RegisterFilterTable(FilterManager& manager, Filter::FilterType list,
                         std::span<const FilterRegistration> table, std::unique_ptr<Filter> (*make)()) {
    for (const FilterRegistration& row : table) {
        if (manager.FilterFromGuid(list, row.guid))
            continue;
        std::unique_ptr<Filter> filter = make();
        filter->Init(LoadLocalisedString(row.nameId), row.guid, row.extensions, !row.isRaster, row.leadFormat,
                     row.exportValueA, row.exportValueB, row.supportOptions, list);
        filter->SetExcludeFromDialogs(!row.showInDialogs);
        manager.AddFilter(list, std::move(filter));
    }
}

void BMPRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterBMP>(manager, {469, Bmp, u"bmp,rle", true}, -1, -1);
}

void GIFRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterGIF>(manager, {486, Gif, u"gif", true, 2}, 2, 13, 13);
}

void HDPhotoRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterHDPhoto>(manager, {24, HdPhoto, u"wdp,hdp", true}, -1, 0);
}

void J2KRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterJ2K>(manager, {556, Jpeg2000, u"j2k,jp2", true, -1, 80}, -1, 0);
}

void JPEGRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterJPEG>(manager, {490, Jpeg, u"jpg,jpe,jpeg,jfif", true, -1, 80}, -1, 80, 0, 64);
}

void PNGRegisterFilters(FilterManager* manager) {
    RegisterAll<FilterPNG>(manager, {498, Png, u"png", true}, 75, 61);
}

void TIFFRegisterFilters(FilterManager* manager) {
    static constexpr FilterRegistration fax[] = {{507, FaxG4, u"faxg4", true, 68, 0}};
    RegisterAll<FilterTIFF>(manager, {504, Tiff, u"tif,tiff", true}, 3, 125);
    RegisterFilterTable(*manager, ExportFilter, fax, MakeFilter<FilterTIFF>);
}

void PCXRegisterFilters(FilterManager* manager) {
    RegisterImport<FilterPCX>(manager, {494, Pcx, u"pcx", true});
}
void PSDRegisterFilters(FilterManager* manager) {
    RegisterImport<FilterPSD>(manager, {518, Psd, u"psd", true});
}

void RASRegisterFilters(FilterManager* manager) {
    RegisterImport<FilterRAS>(manager, {500, SunRaster, u"ras,sun", true});
}

void TGARegisterFilters(FilterManager* manager) {
    RegisterImport<FilterTGA>(manager, {503, Targa, u"TGA", true});
}

} // namespace TovixGDI
