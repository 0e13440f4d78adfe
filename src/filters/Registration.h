#pragma once

#include "src/filters/CodecFilter.h"

namespace TovixGDI {

class FilterManager;

struct FilterRegistration {
    unsigned        nameId; // in the string table
    GUID            guid;
    const char16_t* extensions; // between commas, the usual one first
    bool            isRaster;
    int             leadFormat = -1, exportValueA = -1, exportValueB = 0, supportOptions = 0;
    bool            showInDialogs = true;
};

// A filter for each row whose GUID is not yet in the manager's list of that type
void RegisterFilterTable(FilterManager&, Filter::FilterType, std::span<const FilterRegistration>,
                         std::unique_ptr<Filter> (*make)());

template <class Kind>
std::unique_ptr<Filter> MakeFilter() {
    return std::make_unique<Kind>();
}

// All that a filter adds to its codec, which says GUID, extensions and what can be written. A format that is
// written is exported and converted too.
struct PictureFormat {
    struct Numbers {
        int leadFormat = -1, exportValueA = -1, exportValueB = 0, supportOptions = 0;
    };

    const TovixIMG::Codec& (*codec)();
    std::unique_ptr<Filter> (*make)();
    unsigned            nameId, dialogTitleId; // in the string table; 0: the common title
    CodecFilter::Traits traits;
    Numbers             imported = {}, exported = {};

    static const PictureFormat* Find(const GUID&); // null: none of the library's codecs
};

// The manager's constructor calls these; hosts may again, after they have removed filters. What is in a list
// already stays as it is.
void RegisterPictureFormats(FilterManager*); // all of them
void BMPRegisterFilters(FilterManager*);
void GIFRegisterFilters(FilterManager*);
void HDPhotoRegisterFilters(FilterManager*);
void J2KRegisterFilters(FilterManager*);
void JPEGRegisterFilters(FilterManager*);
void PCXRegisterFilters(FilterManager*);
void PNGRegisterFilters(FilterManager*);
void PSDRegisterFilters(FilterManager*);
void RASRegisterFilters(FilterManager*);
void TGARegisterFilters(FilterManager*);
void TIFFRegisterFilters(FilterManager*);

} // namespace TovixGDI
