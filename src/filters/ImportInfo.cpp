/*
 * Carries the wishes and answers of an import. A new tagImportInfo starts from the permissions
 * that FilterManager gives at that moment, and setters then change single wishes. GetTurn stands
 * apart and supplies the transform that brings points of a stored picture upright.
 */
#include "src/filters/ImportInfo.h"

#include "src/filters/FilterManager.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(DefaultImportInfo, nullptr, 0)

tagImportInfo::tagImportInfo() {
    allowCmyk      = FilterManager::IsAllowCMYK();
    allow16Bits    = FilterManager::IsAllow16bps();
    allowGreyscale = FilterManager::IsAllowGrayscale();
}

// The delegated constructor runs first, so a null pointer still leaves a complete record.
tagImportInfo::tagImportInfo(const tagImportInfo* other) : tagImportInfo() {
    if (other)
        tagImportInfo::operator=(*other);
}

// profileName is left as it was. The colour manager is copied as a bare pointer, so both records
// then refer to the same one.
tagImportInfo& tagImportInfo::operator=(const tagImportInfo& other) {
    ImportOptions::operator=(other);
    format = other.format;
    own    = other.own;
    return *this;
}

void tagImportInfo::SetPreview() { keepPalette = allowCmyk = allow16Bits = allowGreyscale = false; }

// The picture is only looked at when no profile was set; without either, the result is empty.
tagImportInfo::Profile tagImportInfo::GetICCProfileData(const ImageInfo* image) const {
    return own.profile || !image ? own.profile : image->profile;
}

// When none was set, the caller's rotation keeps its value.
bool tagImportInfo::GetOverrideExifRotate(Rotation& rotation) const {
    rotation = own.rotation.value_or(rotation);
    return own.rotation.has_value();
}

void tagImportInfo::SetClipArea(const T2DPolyDblCurve* area) {
    own.clipArea = area ? std::optional(*area) : std::nullopt;
}

// Each result reads as two rows, x' = a*x + b*y + c and then y' likewise. For a stored 400 by 300,
// TurnRight takes (10, 20) to (300 - 20, 10) = (280, 10).
T2DLtGeneral GetTurn(ImageInfo::Rotation rotation, CSize stored) {
    const double width = stored.cx, height = stored.cy;
    switch (rotation) {
    case ImageInfo::Rotation::MirrorHorizontally:
        return {-1, 0, width, 0, 1, 0};
    case ImageInfo::Rotation::TurnHalf:
        return {-1, 0, width, 0, -1, height};
    case ImageInfo::Rotation::MirrorVertically:
        return {1, 0, 0, 0, -1, height};
    case ImageInfo::Rotation::Transpose:
        return {0, 1, 0, 1, 0, 0};
    case ImageInfo::Rotation::TurnRight:
        return {0, -1, height, 1, 0, 0};
    case ImageInfo::Rotation::Transverse:
        return {0, -1, height, -1, 0, width};
    case ImageInfo::Rotation::TurnLeft:
        return {0, 1, 0, -1, 0, width};
    default:
        return {};
    }
}

FilterManagerImportOptions::FilterManagerImportOptions(const FilterManagerImportOptions* other) {
    if (other)
        *this = *other;
}

} // namespace TovixGDI
