#pragma once

#include "platform/objects/EnumNames.h"

#include <iterator>

namespace TovixGDI::LineEnd {

// The shape at one end of an open line
enum Type : int {
    None,
    TriangularArrowFilled,
    SharpTriangularSeeThroughArrow,
    SharpTriangularArrowFilled,
    TriangularArrow,
    CurvedFilledArrow,
    CurvedSeeThroughArrowWithPoint,
    DoubleArrowFilled,
    BarbFilledArrow,
    DoubleBarb,
    Shield,
    ShieldArrow,
    SharpShield,
    AsteroidShip,
    RoundFilled,
    RoundSeeThrough,
    DiamondFilled,
    Diamond,
    BigDiamond,
    VerticalLine,
    FinFilledArrow,
    FinArrow,
    LongFinArrow,
    Boomerang,
    Crescent,
    SemiCircle,
    PacMan,
    SemiCircleFilled,
    CurvedFilledArrowWithPoint,
    SimpleFletch,
    MultiFinArrow,
    MultiFilledArrow,
    MultiFilledArrowWithDiamond,
    FirTree,
    StraightBat,
    Chair,
    CurlyArrow,
    Scissors,
    StarFilled,
    Splat,
    BeeHive,
    RocketHead,
    typeCount
};

// Half an arrow head. It has a shape, but no keyword: property trees hold its number.
inline constexpr Type halfArrow = Type(43);
static_assert(typeCount <= halfArrow);

} // namespace TovixGDI::LineEnd

namespace TovixGDI {

// Old archives name a line end by the number of its picture. What is not known gives 0, or None.
int           LineEndTypeToResource(LineEnd::Type);
LineEnd::Type LineEndResourceToType(int resource);

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::LineEnd::Type> {
    // clang-format off
    static constexpr const char* c_names[] = {
        "None", "TriangularArrowFilled", "SharpTriangularSeeThroughArrow", "SharpTriangularArrowFilled",
        "TriangularArrow", "CurvedFilledArrow", "CurvedSeeThroughArrowWithPoint", "DoubleArrowFilled",
        "BarbFilledArrow", "DoubleBarb", "Shield", "ShieldArrow", "SharpShield", "AsteroidShip",
        "RoundFilled", "RoundSeeThrough", "DiamondFilled", "Diamond", "BigDiamond", "VerticalLine",
        "FinishFilledArrow", "FinishArrow", "LongFinishArrow", "Boomerang", "Crescent", "SemiCircle",
        "PacMan", "SemiCircleFilled", "CurvedFilledArrowWithPoint", "SimpleFletch", "MultiFinArrow",
        "MultiFilledArrow", "MultiFilledArrowWithDiamond", "FirTree", "StraightBat", "Chair", "CurlyArrow",
        "Scissors", "StarFilled", "Splat", "BeeHive", "RocketHead", ""};
    // clang-format on
    static_assert(std::size(c_names) == TovixGDI::LineEnd::typeCount + 1);
};
