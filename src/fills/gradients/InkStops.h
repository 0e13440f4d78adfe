#pragma once

#include "src/fills/SpanSource.h"
#include "src/fills/gradients/ColourIntPairs.h"
#include "src/pixelops/BlendMode.h"

#include <functional>

namespace TovixGDI {

// Where the list's last colour stands: some lookups hold it at the very end, wherever its stop is.
enum class LastStop : bool { InItsPlace, AtTheEnd };

// Without those that stand at the very end beside the last one, which lookups have there
ColourIntPairs GetSeenStops(ColourIntPairs);

// The processed stops for lookups in inks. Between colours of light there are further ones wherever the inks
// that are mixed on the way would show another colour than the light that is. Without a profile, with
// recoloured stops and for spot colours there are none. All that draws a gradient in inks takes them from
// here.
ColourIntPairs MakeInkStops(const ColourIntPairs&, LastStop);

// Colours that are mixed over an area, and not along a way, are mixed in light instead, which then passes the
// profile. The function makes their Rgba source as if there were no rules. Null: inks are to be mixed, for
// some are given, the rules change the colours, or there is no profile.
std::unique_ptr<SpanSource> MixInLight(const std::vector<const CColour*>&, const CFillAttributes& rules,
                                       Fill::BlendMode,
                                       const std::function<std::unique_ptr<SpanSource>()>& makeLight);

} // namespace TovixGDI
