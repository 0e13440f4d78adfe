/*
 * Gives the export dialog the colour manager of its resources, or null when it has none.
 */
#include "src/filters/RasterExportDialog.h"
#include "src/resources/ResourceManager.h"

namespace TovixGDI {

const IColourManager* CRasterExportDialog::GetColourManager() const {
    return resources ? resources->GetColourManager() : nullptr;
}

} // namespace TovixGDI
