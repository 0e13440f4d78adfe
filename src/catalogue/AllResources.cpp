/*
 * Chooses the class of the document resource that will hold an imported picture, going by its
 * format, its filter and the setting for vector import.
 */
#include "src/filters/FilterManager.h"
#include "src/photoeditor/LumvexResource.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/TMetaFileResource.h"

namespace TovixGDI {

FilterManager::Resource FilterManager::CreateDocResource(const ImageInfo& image) {
    if (image.format == FormatId::Lumvex)
        return Kernel::MakePtr<LumvexResource>();
    const Filter* filter = ImportFilterFromGuid(image.format);
    // Without a filter the picture is treated as a bitmap.
    if (filter && filter->CanImportAsTMetaFile() && GetVectorImport() != VectorImport::AsBitmap)
        return Kernel::MakePtr<TMetaFileResource>(image.format);
    return Kernel::MakePtr<BitmapResource>();
}

} // namespace TovixGDI
