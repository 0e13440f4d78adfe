#include "src/eps/FilterEPS.h"
#include "src/filters/FilterManager.h"
#include "src/filters/Registration.h"
#include "src/filters/TMetaFileFilter.h"
#include "src/filters/WicFilter.h"
#include "src/oldfilters/LeadFilter.h"
#include "src/photoeditor/LumvexFilter.h"
#include "src/tubes/PSPFilter.h"

namespace TovixGDI {

// The order counts: the first filter of a GUID stays, and an unknown file is offered to each in turn.
FilterManager::FilterManager() {
    WICCreateStandardFilters();
    HDPhotoRegisterFilters(this);
    JPEGRegisterFilters(this);
    PSPRegisterFilters(this);
    PNGRegisterFilters(this);
    BMPRegisterFilters(this);
    TIFFRegisterFilters(this);
    GIFRegisterFilters(this);
    J2KRegisterFilters(this);
    PSDRegisterFilters(this);
    WICRegisterFilters(this);
    LTRegisterFilters(this);
    EPSRegisterFilters(this);
    TGARegisterFilters(this);
    RASRegisterFilters(this);
    PCXRegisterFilters(this);
    LumvexRegisterFilters(this);
    TMFRegisterFilters(this);
    RegisterPictureFormats(this); // those whose place does not matter
    OrderImportFilters();
}

} // namespace TovixGDI
