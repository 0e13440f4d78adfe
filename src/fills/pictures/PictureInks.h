// Pictures of light on their way to inks
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"
#include "src/colour/InkGrey.h"
#include "src/fills/SpanSource.h"

#include <memory>
#include <optional>

namespace TovixGDI {

// The Rgba spans of a source as Cmyk ones. Only what is asked for is converted. Those that hold greys alone
// take their inks from the list, whatever the transform.
std::unique_ptr<SpanSource> MakeInkSource(std::unique_ptr<SpanSource>    light, const CGDIColourTransform*,
                                          const std::optional<GreyInks>& ofGreys = {});
bool                        IsGreyPicture(const TovixPixels::View&); // by its layout or its palette

// Where a profile makes the inks of an opaque picture that is enlarged, its own pixels are fewer than those
// that are painted. This is the picture in inks, right as far as the area shows it or its nearest border;
// empty where that does not pay.
//
// For nearest pixels only, which come out the same. A filter would mix inks where light is to be mixed: at
// the edges in a photograph that is up to 50 levels off.
TovixPixels::View ConvertEnlargedToInks(const TovixPixels::View& picture, const T2DLtGeneral& pixelsToPicture,
                                        const CRect& area, const CGDIColourTransform*);

} // namespace TovixGDI
