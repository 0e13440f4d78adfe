// The names of the kinds of fills, as users see them.
#pragma once

#include "platform/base/Resources.h"
#include "src/fills/Fill.h"

#include <utility>

namespace TovixGDI::Fill {

// Numbers in the string table
constexpr unsigned gradientName = 528, tweenName = 553;

inline CString LoadName(FillType shape) {
    constexpr std::pair<FillType, unsigned> names[] = {
        {Linear, 530},      {Ellipse, 531},    {Conical, 532}, {Square, 544}, {Plasma, 545},
        {ThreeColour, 546}, {FourColour, 547}, {Bitmap, 548},  {Mesh, 552},   {Radial, 555}};
    for (const auto& [named, number] : names)
        if (named == shape)
            return LoadLocalisedString(number);
    return LoadLocalisedString(gradientName);
}

} // namespace TovixGDI::Fill
