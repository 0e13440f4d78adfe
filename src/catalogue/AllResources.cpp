#include "src/filters/FilterManager.h"
#include "src/photoeditor/LumvexResource.h"
#include "src/resources/BitmapResource.h"

namespace TovixGDI {

FilterManager::Resource FilterManager::CreateDocResource(const ImageInfo& image) {
    if (image.format == FormatId::Lumvex)
        return Kernel::MakePtr<LumvexResource>();
    return Kernel::MakePtr<BitmapResource>();
}

} // namespace TovixGDI
