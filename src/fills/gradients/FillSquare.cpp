/*
 * Paints a gradient of nested parallelograms, either as a span source on device points or as flat
 * bands cut from whole-unit points, and moves its centre and axes towards those of another fill
 * when tweening.
 */
#include "src/fills/gradients/FillSquare.h"

#include "platform/common/Interpolater.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientSources.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CFillSquare, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencySquare, CFillSquare::GetThisClass(), 10)

CFillSquare::CFillSquare() { CFillSquare::SetDefaultControls(GetDefaultControlRect()); }

std::unique_ptr<SpanSource> CFillSquare::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                 const CRect&) const {
    const Points        at    = GetDevicePoints(drawing);
    const GradientPaint paint = GetPaint(drawing, format);
    return MakeCentredSource(paint, {at[0], at[1], at[2]}, GetSpanRows().square[paint.smooth]);
}

void CFillSquare::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const BandRequest& request,
                                  const FillDrawing& drawing) const {
    // A blank fill adds neither polygons nor colours. The helper takes the first point as its
    // middle and the other two as the ends of its axes.
    if (!IsBlank())
        CSquareClipHelper(points[0].Round(), points[1].Round(), points[2].Round())
            .Run(GetProcessedStops(drawing), request, outline, colours);
}

// The axis points move in whole units.
void CFillSquare::MoveTowards(const CFillSquare& to, const TCInterpolater* place) {
    const auto moved = [&](int axis) {
        return place->Between(NearerEndOfAxis(axis, to).Round(), to.points[axis].Round());
    };
    // Both axis points are worked out before the base class takes its step, and are set only after
    // it, around the centre which that step leaves.
    const CPoint horizontal = moved(1), vertical = moved(2);
    ShapedGradient::MoveTowards(to, place);
    SetControls(GetCentre(), horizontal, vertical);
}

} // namespace TovixGDI
