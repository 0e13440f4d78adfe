#pragma once

#include "src/attributes/Pen.h"

#include <optional>

namespace TovixGDI {

// The edges of a line lie on whole units. Where those can be seen, as on a page whose unit is a pixel, a
// slanted line of one unit would lose its width, so there lines are drawn in finer units.
struct FineLine {
    static constexpr int perUnit = 64;

    Kernel::CPtr<const CGDIPen> pen;
    T2DArrayPoint               points;
};

// Nothing: the line is right as it is.
std::optional<FineLine> MakeFineLine(const CGDIPen&, const T2DArrayPoint&, const T2DLtGeneral& toDevice);

} // namespace TovixGDI
