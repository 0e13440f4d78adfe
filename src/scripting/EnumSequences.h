#pragma once

#include "platform/regression/Regression.h"

// The enumerations that scripts name, as "LineStyle.Round". In each a value is its own index.

namespace TovixGDI {

namespace Fill {
TovixRegression::EnumSequence EnumSequenceBlendMode();
}

namespace LineStyle {
TovixRegression::EnumSequence EnumSequenceStyle();
TovixRegression::EnumSequence EnumSequenceJoinStyle();
TovixRegression::EnumSequence EnumSequenceMultiStyle();
TovixRegression::EnumSequence EnumSequenceLineCap();
} // namespace LineStyle

namespace LineEnd {
TovixRegression::EnumSequence EnumSequenceType();
}

} // namespace TovixGDI
