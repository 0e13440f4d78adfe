/*
 * Decides when lines, and the fills beneath them, have to be drawn in fractions of a unit, and
 * converts their pens and points. MakeFineLine leaves a line alone if units are too small to see
 * or its edges fall right anyway; otherwise it brings the points to 64ths and has InUnits scale
 * the pen to match. MoveWithLine shifts a fill by the same half unit, and both judge by
 * IsMovedOntoUnits, or fill and line would part. FlattenFinely returns points that are in 64ths
 * already, which the other two accept through pointsPerUnit.
 */
#include "src/attributes/FineLine.h"

#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleHelper.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

bool IsLevel(const T2DArrayPoint& points) {
    return std::ranges::adjacent_find(points, [](CPoint from, CPoint to) {
               return from.x != to.x && from.y != to.y;
           }) == points.end();
}

// On the device, and with the side that closes each ring
bool HasLevelSides(const T2DArrayPoint& points, const CArray<int>& counts, const T2DLtGeneral& toDevice) {
    // Swapping the rows makes a quarter turn look like plain scaling. Sides along an axis stay so
    // under either, so only maps that fail both tests are refused.
    const T2DLtGeneral turned{toDevice.m21, toDevice.m22, 0, toDevice.m11, toDevice.m12, 0};
    if (toDevice.IsRotateOrShear() && turned.IsRotateOrShear())
        return false;
    auto ring = points.begin();
    for (const int count : counts) {
        for (int i = 0; i < count; ++i) {
            const CPoint from = ring[i], to = ring[i + 1 < count ? i + 1 : 0];
            if (from.x != to.x && from.y != to.y)
                return false;
        }
        ring += count;
    }
    return true;
}

bool IsWhole(double value) { return value == std::floor(value); }
bool IsHalf(double value) { return IsWhole(value - 0.5); }

// Its edges would lie between the units. Where a unit is a pixel they lie a half further on instead, so that
// the line is crisp; where it is more, that would show as a line beside its shape.
bool IsMovedOntoUnits(const CLineStyle& style, const T2DLtGeneral& toDevice, int perUnit = 1) {
    constexpr double pixel = 1.001;
    const double     width = style.GetWidth() / perUnit;
    return HasEdges(style) && GetMeanScale(toDevice) * perUnit <= pixel &&
           IsHalf(width * style.GetInnerWidthScalar()) && IsHalf(width * style.GetOuterWidthScalar());
}

bool IsRound(const CLineStyle& style) {
    return style.GetLineCap() == CLineStyle::Round || style.GetLineCap() == CLineStyle::Projecting ||
           style.GetJoinStyle() == CLineStyle::Join_Rounded;
}

// Line ends and double lines have corners between whole units, however wide the line is.
bool HasFineParts(const CLineStyle& style) {
    return !style.IsMultiStyleNone() || style.GetStartLineEnd() != LineEnd::None ||
           style.GetFinishLineEnd() != LineEnd::None;
}

// Spacings are in per cent of the width: at width 3, 300 gives 9 whole units and passes, while 150
// gives 4.5 and fails. Lines without dashes pass.
bool HasWholeDashes(const CLineStyle& style) {
    const auto* const dashed = dynamic_cast<const CLineStyleDashed*>(&style);
    return !dashed || std::ranges::all_of(dashed->GetSegmentSpacing(), [&](WORD percent) {
        return percent > 0 && IsWhole(percent * style.GetWidth() / 100);
    });
}

// Level lines with whole edges are right on whole units, and so are odd ones that are moved there, but round
// a corner those lose a unit of their width, unless they have only one.
bool FitsUnits(const CLineStyle& style, const T2DArrayPoint& points, const T2DLtGeneral& toDevice) {
    const double width = style.GetWidth();
    if (width < 1 || !IsLevel(points) || !IsWhole(style.GetOffset()) || HasFineParts(style))
        return false;
    const bool moved = IsMovedOntoUnits(style, toDevice);
    if (width == 1 && moved)
        return true;
    // A moved line wider than one unit passes only with two points at most, since a third could
    // make a corner.
    const bool whole =
        moved ? points.size() <= 2
              : IsWhole(width * style.GetInnerWidthScalar()) && IsWhole(width * style.GetOuterWidthScalar());
    return whole && !IsRound(style) && HasWholeDashes(style);
}

bool Bends(const T2DCurve& curve) {
    return std::ranges::any_of(curve.kinds,
                               [](BYTE kind) { return (kind & T2DNodeKind::mask) == T2DNodeKind::control; });
}

} // namespace

// GetTransformed scales only the width of the line, so its offset, its taper and the units of a
// CAD style follow here. The style is cloned before it is changed, because copies of a pen may
// share it.
Kernel::CPtr<CGDIPen> InUnits(const CGDIPen& pen, const T2DLtGeneral& toUnits) {
    auto              scaled = pen.GetTransformed(toUnits, true);
    const CLineStyle& given  = *pen.GetLineStyle();
    if (given.GetOffset() == 0 && !given.GetTaper() && !given.IsKindOf(CLineStyleCAD::GetThisClass()))
        return scaled;
    const double                   scale = GetMeanScale(toUnits);
    const Kernel::CPtr<CLineStyle> style = scaled->GetLineStyle()->Clone();
    style->SetOffset(scale * given.GetOffset());
    if (auto* const technical = dynamic_cast<CLineStyleCAD*>(style.get()))
        technical->ChangeUnits(scale);
    if (auto taper = given.GetTaper()) {
        std::ranges::transform(*taper, taper->begin(), [=](double pull) { return scale * pull; });
        style->SetTaper(taper->data());
    }
    scaled->SetLineStyle(style.get());
    return scaled;
}

double GetLineWidth(const CGDIPen* pen) {
    return pen && !pen->IsNone() ? std::abs(pen->GetLineStyle()->GetWidth()) : 0;
}

bool ShowsOverlaps(const CGDIPen& pen) {
    return !pen.GetTransparency()->IsNone() || pen.GetBlendMode() != Fill::Normal ||
           pen.GetFill()->HasAlphaChannel();
}

// The outline of a slender line has hundreds of points for each of its cubics: where there are many, the pen
// stays one.
bool IsWiderThanBends(const CGDIPen& pen, std::span<const T2DCurve> curves, const T2DLtGeneral& toPage) {
    constexpr double thin = 1500, slender = 12, spare = 1.05, tip = 0.1;
    constexpr size_t mostNodes = 60;
    const double     width     = GetLineWidth(&pen);
    if (width * GetMeanScale(toPage) <= thin)
        return false;
    size_t nodes = 0;
    for (const T2DCurve& curve : curves)
        nodes += curve.points.size();
    // A curve less than 12 widths across is tested at just over half the width, a larger one at a
    // tenth of half the width, and only if all curves together have at most 60 nodes. For a width
    // of 2000 the radii are 1050 and 100.
    return std::ranges::any_of(curves, [=](const T2DCurve& curve) {
        const T2DDblRect box(curve.GetApproxBBox());
        return std::max(box.right - box.left, box.bottom - box.top) < slender * width
                   ? curve.BendsWithin(width / 2 * spare)
                   : nodes <= mostNodes && curve.BendsWithin(width / 2 * tip);
    });
}

// Beside a corner a curve is followed by pieces that turn by 2 tolerances to the width. Whole units turn one
// of them by up to 0.7 units to its length, and an edge is half a width away.
bool TurnsShortPieces(const CGDIPen* pen, std::span<const T2DCurve> curves, double tolerance) {
    // On a bend of radius r, a piece that turns by 2 * tolerance / width is 2 * r * tolerance /
    // width long. Tilted by 0.7 over that length, its edge strays by 0.175 * width * width / (r *
    // tolerance). This exceeds the tolerance where r is below 0.175 times the square of width /
    // tolerance: for width 10 and tolerance 0.25, below 280.
    const double width = GetLineWidth(pen), straying = width / tolerance;
    return width > 0 && HasEdges(*pen->GetLineStyle()) &&
           std::ranges::any_of(curves, [radius = 0.175 * straying * straying](const T2DCurve& curve) {
               return curve.BendsWithin(radius);
           });
}

bool IsStretched(const T2DLtGeneral& map) {
    constexpr double tolerance = 0.001;
    // These are the lengths of the mapped axes. If they are equal and at a right angle, a line
    // keeps one width in every direction, as under turns, flips and even scaling. Both tests are
    // relative, so the size of the scale does not matter.
    const double     x = std::hypot(map.m11, map.m21), y = std::hypot(map.m12, map.m22);
    return map.GetDeterminant() != 0 && (std::abs(x - y) > tolerance * std::max(x, y) ||
                                         std::abs(map.m11 * map.m12 + map.m21 * map.m22) > tolerance * x * y);
}

bool AreUnitsVisible(const T2DLtGeneral& toDevice) {
    constexpr double least = 0.25; // pixels
    return GetMeanScale(toDevice) >= least;
}

bool FitsFineUnits(const CRect& box) {
    // This is 16777215 units. 64 times that is just under half of INT32_MAX, which leaves room for
    // the half unit of shift and for the difference of two coordinates.
    constexpr int farthest = INT32_MAX / 2 / FineLine::perUnit;
    return std::min(box.left, box.top) >= -farthest && std::max(box.right, box.bottom) <= farthest;
}

bool HasFewUnits(const CRect& box, double few) {
    const T2DDblRect sides(box);
    return std::max(sides.right - sides.left, sides.bottom - sides.top) < few;
}

bool RoundShape::Fits(const CRect& box) {
    // This is 4194303 units to either side. All four sides enter both tests, so a box with swapped
    // sides is judged alike. InFineUnits multiplies without a check and relies on this one.
    constexpr int farthest = INT32_MAX / 4 / perUnit;
    return std::min({box.left, box.top, box.right, box.bottom}) >= -farthest &&
           std::max({box.left, box.top, box.right, box.bottom}) <= farthest;
}

CRect RoundShape::InFineUnits(const CRect& box) {
    return {perUnit * box.left, perUnit * box.top, perUnit * box.right, perUnit * box.bottom};
}

int RoundShape::GetShift(const CGDIPen& pen, const T2DLtGeneral& pushedLast, const T2DLtGeneral& toDevice) {
    // 1/128 is exact in binary, so the transform can be compared for equality. toDevice starts
    // from fine units here, hence the perUnit.
    return pushedLast == ToFine().GetInverse() && IsMovedOntoUnits(*pen.GetLineStyle(), toDevice, perUnit)
               ? perUnit / 2
               : 0;
}

std::optional<FineLine> MakeFineLine(const CGDIPen& pen, const T2DArrayPoint& points,
                                     const T2DLtGeneral& toDevice, int pointsPerUnit) {
    constexpr int     perUnit = FineLine::perUnit;
    const CLineStyle& style   = *pen.GetLineStyle();
    // Points in fine units already skip these tests, as they need a pen in the same units in any
    // case.
    if (pointsPerUnit != perUnit && (!AreUnitsVisible(toDevice) || FitsUnits(style, points, toDevice) ||
                                     !FitsFineUnits(points.GetBBox())))
        return std::nullopt;

    // As a level line is
    const bool moved = AreUnitsVisible(toDevice) && IsMovedOntoUnits(style, toDevice);
    // When the line is moved, the point (10, 5) in whole units becomes (672, 352), and so does
    // (640, 320) given in 64ths. pointsPerUnit has to divide 64.
    const int  shift = moved ? perUnit / 2 : 0, scale = perUnit / pointsPerUnit;
    FineLine   line{InUnits(pen, T2DLtScale(perUnit)), points};
    for (CPoint& point : line.points)
        point = CPoint(scale * point.x + shift, scale * point.y + shift);
    return line;
}

std::optional<MovedFill> MoveWithLine(const CGDIPen* pen, const T2DArrayPoint& points,
                                      const CArray<int>& counts, const T2DLtGeneral& pushedLast,
                                      const T2DLtGeneral& toDevice, int pointsPerUnit) {
    if (!pen || pen->IsNone())
        return std::nullopt;
    // A round shape comes in 128ths under its own transform, so it is shifted by 64 and not
    // scaled. Other points end up in 64ths, shifted by 32.
    int shift = RoundShape::GetShift(*pen, pushedLast, toDevice), scale = 1;
    if (shift == 0) {
        if (!AreUnitsVisible(toDevice) || !IsMovedOntoUnits(*pen->GetLineStyle(), toDevice) ||
            (pointsPerUnit == 1 && !FitsFineUnits(points.GetBBox())) ||
            HasLevelSides(points, counts, toDevice))
            return std::nullopt;
        shift = FineLine::perUnit / 2;
        scale = FineLine::perUnit / pointsPerUnit;
    }
    MovedFill fill{scale * pointsPerUnit, points};
    for (CPoint& point : fill.points)
        point = CPoint(scale * point.x + shift, scale * point.y + shift);
    return fill;
}

std::optional<T2DPolyPolygon> FlattenFinely(std::span<const T2DCurve> curves, const CGDIPen* pen,
                                            const T2DLtGeneral& toDevice) {
    constexpr double flatness  = 0.25; // pixels
    const bool       stroked   = pen && !pen->IsNone();
    const bool       isBrush   = stroked && pen->GetLineStyle()->IsStroke(); // bends show at its outer edge
    const double     tolerance = flatness / GetMeanScale(toDevice);
    if (!(AreUnitsVisible(toDevice) || TurnsShortPieces(pen, curves, tolerance)) ||
        std::ranges::none_of(curves, Bends) || !std::ranges::all_of(curves, [](const T2DCurve& curve) {
            return FitsFineUnits(curve.GetApproxBBox());
        }))
        return std::nullopt;

    constexpr int perUnit = FineLine::perUnit;
    T2DPolyCurve  fine;
    fine.curves.assign(curves.begin(), curves.end());
    fine.Transform(T2DLtScale(perUnit));
    T2DPolyPolygon flat;
    // Tolerance and width grow with the points: where a unit is a pixel, 16 fine units of error
    // are allowed, but only 1 for a brush stroke.
    fine.ExpandToDevice(&flat, isBrush ? 1 : perUnit * tolerance, perUnit * GetLineWidth(pen), nullptr);
    return flat;
}

} // namespace TovixGDI
