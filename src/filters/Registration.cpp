/*
 * Turns one table of picture formats into filters in the manager's import, export and convert
 * lists. A row joins a codec with a filter factory and the numbers for reading and writing, while
 * GUID, extensions and the ability to write are asked of the codec at registration. The functions
 * for single formats look up their row in the same table, so each format is described once. Both
 * ways end in RegisterFilterTable, which skips what a list already has.
 */
#include "src/filters/Registration.h"

#include "platform/base/TextIds.h"
#include "src/filters/FilterManager.h"
#include "src/filters/FormatFilters.h"

#include <algorithm>

namespace TovixGDI {

using namespace TovixIMG;
using enum Filter::FilterType;

namespace {

template <class Kind>
constexpr PictureFormat Row(unsigned nameId, unsigned dialogTitleId, const CodecFilter::Traits& traits,
                            const PictureFormat::Numbers& imported = {},
                            const PictureFormat::Numbers& exported = {}) {
    // Stores the codec's getter without calling it, which lets the table be constexpr. Kind needs
    // a Library with GetCodec and a constructor without arguments.
    return {Kind::Library::GetCodec, MakeFilter<Kind>, nameId, dialogTitleId, traits, imported, exported};
}

// The order here is the order in which RegisterPictureFormats adds the filters. The first pair of
// braces after the traits is for import, the second for export, so an empty first pair keeps the
// import defaults. Numbers left out keep theirs too: {2} sets leadFormat alone, and {-1, 80}
// leaves leadFormat at its default and sets exportValueA to 80.
constexpr PictureFormat formats[] = {
    Row<FilterHDPhoto>(
        TextId::HdPhoto, 0,
        {.subsamples = true, .shownOnOpen = true, .loadsIntoBitmap = true, .namesContainer = true}, {},
        {-1, 0}),
    Row<FilterJPEG>(
        TextId::Jpeg, TextId::JpegTitle,
        {.subsamples = true, .loadsIntoBitmap = true, .namesContainer = true, .mimeType = u"image/jpeg"},
        {-1, 80}, {-1, 80, 0, 64}),
    Row<FilterPNG>(
        TextId::Png, TextId::PngTitle,
        {.subsamples = true, .shownOnOpen = true, .loadsIntoBitmap = true, .mimeType = u"image/png"}, {},
        {75, 61}),
    Row<FilterBMP>(TextId::Bmp, TextId::BmpTitle,
                   {.subsamples = true, .shownOnOpen = true, .loadsIntoBitmap = true}),
    Row<FilterTIFF>(TextId::Tiff, TextId::TiffTitle,
                    {.subsamples = true, .shownOnOpen = true, .mimeType = u"image/tif"}, {}, {3, 125}),
    Row<FilterGIF>(TextId::Gif, TextId::GifTitle,
                   {.subsamples = true, .namesContainer = true, .mimeType = u"image/gif"}, {2}, {2, 13, 13}),
    Row<FilterJ2K>(TextId::Jpeg2000, 0, {.subsamples = true}, {-1, 80}, {-1, 0}),
    Row<FilterPSD>(TextId::Photoshop, 0, {.subsamples = true, .shownOnOpen = true, .namesContainer = true}),
    Row<FilterTGA>(TextId::Targa, TextId::TargaTitle, {.shownOnOpen = true, .loadsIntoBitmap = true}),
    Row<FilterRAS>(TextId::SunRaster, TextId::SunRasterTitle, {.shownOnOpen = true, .loadsIntoBitmap = true}),
    Row<FilterPCX>(TextId::Pcx, TextId::PcxTitle, {.shownOnOpen = true, .loadsIntoBitmap = true})};

void Register(FilterManager* manager, const PictureFormat& format) {
    const Codec::Format& file = format.codec().GetFormat();
    const auto           add  = [&](Filter::FilterType list, const PictureFormat::Numbers& numbers) {
        const FilterRegistration row{format.nameId,        file.id,
                                     file.extensions,      true,
                                     numbers.leadFormat,   numbers.exportValueA,
                                     numbers.exportValueB, numbers.supportOptions};
        RegisterFilterTable(*manager, list, {&row, 1}, format.make);
    };
    add(ImportFilter, format.imported);
    // A codec without layouts cannot write, so its format is registered for import alone.
    if (file.layouts.empty())
        return;
    add(ExportFilter, format.exported);
    // Converting uses the same numbers as exporting.
    add(ConvertFilter, format.exported);
}

template <class Kind>
void Register(FilterManager* manager) {
    // Find returns null for a codec without a row, and the result is dereferenced at once, so Kind
    // must stand in the table above.
    Register(manager, *PictureFormat::Find(Kind::Library::GetCodec().GetFormat().id));
}

} // namespace

const PictureFormat* PictureFormat::Find(const GUID& id) {
    // Compares the GUID that each codec reports, as the rows hold none of their own.
    const auto found = std::ranges::find_if(
        formats, [&](const PictureFormat& format) { return format.codec().GetFormat().id == id; });
    return found == std::end(formats) ? nullptr : found;
}

void RegisterFilterTable(FilterManager& manager, Filter::FilterType list,
                         std::span<const FilterRegistration> table, std::unique_ptr<Filter> (*make)()) {
    for (const FilterRegistration& row : table) {
        // Checked in this list only, so one GUID may stand in the import, export and convert lists
        // at once. It also means that registering again adds no duplicates and does not replace a
        // filter that is there.
        if (manager.FilterFromGuid(list, row.guid))
            continue;
        std::unique_ptr<Filter> filter = make();
        // The raster flag goes in negated, and so does the dialog flag below, because the filter's
        // calls ask the opposite question.
        filter->Init(LoadLocalisedString(row.nameId), row.guid, row.extensions, !row.isRaster, row.leadFormat,
                     row.exportValueA, row.exportValueB, row.supportOptions, list);
        filter->SetExcludeFromDialogs(!row.showInDialogs);
        // The manager takes ownership; filter is null afterwards.
        manager.AddFilter(list, std::move(filter));
    }
}

void RegisterPictureFormats(FilterManager* manager) {
    for (const PictureFormat& format : formats)
        Register(manager, format);
}

void BMPRegisterFilters(FilterManager* manager) { Register<FilterBMP>(manager); }
void GIFRegisterFilters(FilterManager* manager) { Register<FilterGIF>(manager); }
void HDPhotoRegisterFilters(FilterManager* manager) { Register<FilterHDPhoto>(manager); }
void J2KRegisterFilters(FilterManager* manager) { Register<FilterJ2K>(manager); }
void JPEGRegisterFilters(FilterManager* manager) { Register<FilterJPEG>(manager); }
void PCXRegisterFilters(FilterManager* manager) { Register<FilterPCX>(manager); }
void PNGRegisterFilters(FilterManager* manager) { Register<FilterPNG>(manager); }
void PSDRegisterFilters(FilterManager* manager) { Register<FilterPSD>(manager); }
void RASRegisterFilters(FilterManager* manager) { Register<FilterRAS>(manager); }
void TGARegisterFilters(FilterManager* manager) { Register<FilterTGA>(manager); }

void TIFFRegisterFilters(FilterManager* manager) {
    // Fax is the TIFF filter under a GUID of its own, by which CRasterExportDialog knows to offer
    // Pal1 alone. It has no row among the formats, so RegisterPictureFormats does not add it; only
    // this function does, and just for export.
    static constexpr FilterRegistration fax[] = {{TextId::FaxG4, FormatId::FaxG4, u"faxg4", true, 68, 0}};
    Register<FilterTIFF>(manager);
    RegisterFilterTable(*manager, ExportFilter, fax, MakeFilter<FilterTIFF>);
}

} // namespace TovixGDI
