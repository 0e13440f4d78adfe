#include "src/filters/ImportInfo.h"

#include "src/filters/FilterManager.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(DefaultImportInfo, nullptr, 0)

tagImportInfo::tagImportInfo() {
    allowCmyk      = FilterManager::IsAllowCMYK();
    allow16Bits    = FilterManager::IsAllow16bps();
    allowGreyscale = FilterManager::IsAllowGrayscale();
}

tagImportInfo::tagImportInfo(const tagImportInfo* other) : tagImportInfo() {
    if (other)
        tagImportInfo::operator=(*other);
}

tagImportInfo& tagImportInfo::operator=(const tagImportInfo& other) {
    ImportOptions::operator=(other);
    format = other.format;
    own    = other.own;
    return *this;
}

void tagImportInfo::SetPreview() { keepPalette = allowCmyk = allow16Bits = allowGreyscale = false; }

tagImportInfo::Profile tagImportInfo::GetICCProfileData(const ImageInfo* image) const {
    return own.profile || !image ? own.profile : image->profile;
}

bool tagImportInfo::GetOverrideExifRotate(Rotation& rotation) const {
    rotation = own.rotation.value_or(rotation);
    return own.rotation.has_value();
}

void tagImportInfo::SetClipArea(const T2DPolyDblCurve* area) {
    own.clipArea = area ? std::optional(*area) : std::nullopt;
}

FilterManagerImportOptions::FilterManagerImportOptions(const FilterManagerImportOptions* other) {
    if (other)
        *this = *other;
}

} // namespace TovixGDI
