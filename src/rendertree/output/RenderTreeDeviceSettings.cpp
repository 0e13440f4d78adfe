/*
 * Gives every field its default, as the fields have no initialisers of their own.
 */
#include "src/rendertree/output/RenderTreeDeviceSettings.h"

#include "platform/common/Values.h"

namespace TovixGDI {

void RenderTreeDeviceSettings::Init() {
    colourSpace   = ColourSpace::Rgb;
    transparency  = Transparency::Alpha;
    transAreaDpi  = defaultDpi;
    // At 1440 units to the inch this would give 100.
    maskStripSize = int(int64_t(TCUnit::GetAppUpi()) * 5 / 72);

    renderAsBitmap = pageAsBitmap = convertTextToOutlines = false;
    noExtLineStyles = expandCurves = noPolygonClipping = false;
}

} // namespace TovixGDI
