/*
 * Translates between line end types and picture numbers. The type is the index into one table, so
 * the way back is a search that gives the position found.
 */
#include "src/lines/LineEnd.h"

#include "platform/base/Verify.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// By type
constexpr int resources[] = {0,    2033, 2038, 2035, 2003, 2007, 2009, 2012, 2015, 2057, 2021,
                             2022, 2052, 2053, 2018, 2019, 2011, 2004, 2051, 2005, 2048, 2014,
                             2050, 2040, 2041, 2043, 2042, 2044, 2008, 2055, 2026, 2025, 2049,
                             2024, 2056, 2023, 2006, 2017, 2028, 2027, 2054, 2020};
static_assert(std::size(resources) == LineEnd::typeCount);

constexpr int halfArrowResource = 2059;

} // namespace

int LineEndTypeToResource(LineEnd::Type type) {
    // Its value 43 lies past the table's 42 entries, so it has to be answered before the range
    // check.
    if (type == LineEnd::halfArrow)
        return halfArrowResource;
    return TC_VERIFY(type >= LineEnd::None && type < LineEnd::typeCount) ? resources[type] : 0;
}

LineEnd::Type LineEndResourceToType(int resource) {
    const int* found = std::ranges::find(resources, resource);
    return TC_VERIFY(found != std::end(resources)) ? LineEnd::Type(found - resources) : LineEnd::None;
}

} // namespace TovixGDI
