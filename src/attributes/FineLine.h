#pragma once

#include "platform/geometry/Curve.h"
#include "src/attributes/Pen.h"

#include <optional>
#include <span>

namespace TovixGDI {

// The edges of a line lie on whole units. Where those can be seen, as on a page whose unit is a pixel, a
// slanted line of one unit would lose its width, so there lines are drawn in finer units.
struct FineLine {
    static constexpr int perUnit = 64;

    Kernel::CPtr<const CGDIPen> pen;
    T2DArrayPoint               points;
};

// The centre of a circle may lie between whole units. Where those can be seen it is drawn in parts of them,
// under a transform that is pushed for it alone. By this transform, which lines and letters never have, it is
// known, also when a recorded page is played, that its line is moved as that of its box would be.
struct RoundShape {
    static constexpr int perUnit = 128;

    static T2DLtGeneral ToFine() { return T2DLtScale(perUnit); }
    static bool         Fits(const CRect&); // or are its coordinates too large for them?
    static CRect        InFineUnits(const CRect&);
    static int GetShift(const CGDIPen&, const T2DLtGeneral& pushedLast, const T2DLtGeneral& toDevice);
};

// Nothing: the line is right as it is, which it never is along points that are in fine units already.
std::optional<FineLine> MakeFineLine(const CGDIPen&, const T2DArrayPoint&, const T2DLtGeneral& toDevice,
                                     int pointsPerUnit = 1);

// A line of an odd width is moved onto whole units, and its fill with it, or that would stick out on one
// side. Level sides stay where they are: the fill is crisp there, and ends beneath the line.
struct MovedFill {
    int           pointsPerUnit;
    T2DArrayPoint points;
};
std::optional<MovedFill> MoveWithLine(const CGDIPen*, const T2DArrayPoint&, const CArray<int>& counts,
                                      const T2DLtGeneral& pushedLast, const T2DLtGeneral& toDevice,
                                      int pointsPerUnit);

// A pen that draws the same in those units
Kernel::CPtr<CGDIPen> InUnits(const CGDIPen&, const T2DLtGeneral& toUnits);

double GetLineWidth(const CGDIPen*); // 0: it draws none

// Programs that stroke curves themselves leave holes and corners in a line that is wider than its bends. They
// get its outline, where that shows on a page of 72000 units to the inch: of many thin lines it is too long,
// and so it is of long ones, unless they turn back in a point, or nearly.
bool IsWiderThanBends(const CGDIPen&, std::span<const T2DCurve>, const T2DLtGeneral& toPage);

// A tight bend is flattened to short pieces. On whole units those would point this way and that, which shows
// at the edges of a wide line, and most of all at its mitred corners.
bool        TurnsShortPieces(const CGDIPen*, std::span<const T2DCurve>, double tolerance);
inline bool TurnsShortPieces(const CGDIPen* pen, const T2DCurve& curve, double tolerance) {
    return TurnsShortPieces(pen, {&curve, 1}, tolerance);
}
inline bool TurnsShortPieces(const CGDIPen* pen, const T2DPolyCurve& shape, double tolerance) {
    return TurnsShortPieces(pen, shape.curves, tolerance);
}
inline bool TurnsShortPieces(const CGDIPen*, const T2DArrayPoint&, double) { return false; } // they are given

// Is it seen where the pen has painted twice?
bool ShowsOverlaps(const CGDIPen&);

bool IsStretched(const T2DLtGeneral&); // unevenly: lines have another width on each side

bool AreUnitsVisible(const T2DLtGeneral& toDevice);
bool FitsFineUnits(const CRect&);                    // or are its coordinates too large for them?
bool HasFewUnits(const CRect&, double few = 10'000); // it may be on a page in pixels, however large shown

// Flattened to points in the same fine units, for on whole ones a circle would be a polygon. Nothing: none of
// them bends, or whole ones do.
std::optional<T2DPolyPolygon> FlattenFinely(std::span<const T2DCurve>, const CGDIPen*,
                                            const T2DLtGeneral& toDevice);

} // namespace TovixGDI
