#include "src/attributes/FineLine.h"

#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleDashed.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

constexpr double leastVisibleUnit = 0.25; // pixels

// The others measure more than their width in units.
bool IsMeasuredByWidth(const CLineStyle& style) {
    return (style.IsSolid() && !style.HasValidPressureProfile()) ||
           style.IsKindOf(CLineStyleDashed::GetThisClass()) ||
           style.IsKindOf(CLineStyleCalligraphic::GetThisClass());
}

bool IsLevel(const T2DArrayPoint& points) {
    return std::ranges::adjacent_find(points, [](CPoint from, CPoint to) {
               return from.x != to.x && from.y != to.y;
           }) == points.end();
}

bool IsHalf(double value) { return value - std::floor(value) == 0.5; }

} // namespace

std::optional<FineLine> MakeFineLine(const CGDIPen& pen, const T2DArrayPoint& points,
                                     const T2DLtGeneral& toDevice) {
    constexpr int     perUnit = FineLine::perUnit, farthest = INT32_MAX / 2 / perUnit;
    const CLineStyle& style = *pen.GetLineStyle();
    if (GetMeanScale(toDevice) < leastVisibleUnit || !IsMeasuredByWidth(style) ||
        (style.GetWidth() >= 1 && IsLevel(points)))
        return std::nullopt;
    const CRect box = points.GetBBox();
    if (std::min(box.left, box.top) < -farthest || std::max(box.right, box.bottom) > farthest)
        return std::nullopt;

    const Kernel::CPtr<CLineStyle> fine = style.Clone();
    fine->SetWidth(perUnit * style.GetWidth());
    fine->SetOffset(perUnit * style.GetOffset());
    if (auto taper = style.GetTaper()) {
        std::ranges::transform(*taper, taper->begin(), [](double pull) { return perUnit * pull; });
        fine->SetTaper(taper->data());
    }
    const auto scaled = pen.GetTransformed(T2DLtScale(perUnit), false);
    scaled->SetLineStyle(fine.get());

    // A level line whose edges would lie between the units has them a half further on, and so has this one.
    const bool shifted = IsHalf(style.GetWidth() * style.GetInnerWidthScalar()) &&
                         IsHalf(style.GetWidth() * style.GetOuterWidthScalar());
    FineLine line{scaled, points};
    for (CPoint& point : line.points)
        point = CPoint(perUnit * point.x + shifted * perUnit / 2, perUnit * point.y + shifted * perUnit / 2);
    return line;
}

} // namespace TovixGDI
