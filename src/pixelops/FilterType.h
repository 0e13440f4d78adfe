// How a picture is resampled when it is drawn at another size.
#pragma once

#include "platform/objects/EnumNames.h"

namespace TovixGDI {

// The numbers and the names stand in files.
enum class FilterType : int { Nearest, Box, Bell, Triangle, BSpline, Sin, Lanczos3, Mitchell };

// A number from a file or a host as a filter: what names none is Nearest.
constexpr FilterType ValidFilterType(int filter) {
    return filter >= 0 && filter <= int(FilterType::Mitchell) ? FilterType(filter) : FilterType::Nearest;
}

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::FilterType> {
    static constexpr const char* c_names[] = {"Nearest", "Box",      "Bell",     "Triangle", "BSpline",
                                              "Sin",     "Lanczos3", "Mitchell", ""};
};
