/*
 * Gives a set of export options the fixed values of one kind of export, and carries the few
 * options that matter to a render tree device over into its settings.
 */
#include "src/oldfilters/ExportOptions.h"

#include "src/rendertree/output/RenderTreeDeviceSettings.h"

#include <algorithm>
#include <utility>

namespace TovixGDI {

void CExportOptions::SetToDynamicExportDefaults() {
    // Everything first falls back to the member defaults, so the resolution is 96 again and the
    // matte colour white. The values to keep must therefore be copied back from old afterwards.
    const CExportOptions old = std::exchange(*this, {});
    width                    = old.width;
    height                   = old.height;
    area                     = old.area;
    std::ranges::copy(old.hdPhoto, hdPhoto);

    bitDepth         = 24;
    optimisedPalette = 1;
    dither           = 2;
    quality          = 50;
    useMatteColour   = 1;
    filterId         = 10;
    filterIndex      = 7;
    mapPixels        = 0;
}

void RenderTreeDeviceSettings::SetFromExportOptions(const CExportOptions& options) {
    colourSpace           = ColourSpace::Rgb;
    renderAsBitmap        = false;
    transAreaDpi          = options.resolution;
    convertTextToOutlines = options.textAsVectors;
    transparency          = options.specificsAsBitmaps ? Transparency::Strip : Transparency::None;
    maskStripSize         = options.stripSize;
}

} // namespace TovixGDI
