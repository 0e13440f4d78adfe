#include "src/filters/FilterManager.h"
#include "src/resources/BitmapResource.h"

namespace TovixGDI {

FilterManager::Resource FilterManager::CreateDocResource(const ImageInfo&) {
    return Kernel::MakePtr<BitmapResource>();
}

} // namespace TovixGDI
