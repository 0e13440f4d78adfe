#include "src/fills/gradients/FillSquare.h"

#include "platform/common/Interpolater.h"
#include "src/fills/Names.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientSources.h"

namespace TovixGDI {

namespace {

constexpr const char* pointKeys[] = {"centre", "horizontal", "vertical"};

} // namespace

TOVIX_CLASS_IMPL(CFillSquare, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencySquare, CFillSquare::GetThisClass(), 10)

CFillSquare::CFillSquare() : ShapedGradient(pointKeys) {
    CFillSquare::SetDefaultControls(GetDefaultControlRect());
}

Kernel::CPtr<CFill> CFillSquare::Clone() const { return Kernel::MakePtr<CFillSquare>(*this); }

CString CFillSquare::GetTypeAsString() const { return LoadName(Fill::Name::Square); }

void CFillSquare::SetControls(const CFill* other) { TakeControlsOf<CFillSquare>(other); }

void CFillSquare::SetControls(const T2DDblPoint& centre, const T2DDblPoint& horizontal,
                              const T2DDblPoint& vertical) {
    points = {centre, horizontal, vertical};
}

void CFillSquare::SetDefaultControls(const CRect& rect) { PlaceCentreAndAxes(rect); }

std::unique_ptr<SpanSource> CFillSquare::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                 const CRect&) const {
    const Points at = GetDevicePoints(drawing);
    return MakeSquareSource(GetPaint(drawing, format), {at[0], at[1], at[2]});
}

void CFillSquare::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const BandRequest& request,
                                  const FillDrawing& drawing) const {
    CSquareClipHelper(points[0].Round(), points[1].Round(), points[2].Round())
        .Run(GetProcessedStops(drawing), request, outline, colours);
}

// The axis points move in whole units.
Kernel::CPtr<CFill> CFillSquare::MakeTween(const CFill* other, const TCInterpolater* place) const {
    const auto* to = dynamic_cast<const CFillSquare*>(other);
    if (!to)
        return CFillGradient::MakeTween(other, place);

    const auto tween = TweenCentreAndAxes(*to, place);
    for (int axis : {1, 2})
        tween->points[axis] = place->Between(NearerEndOfAxis(axis, *to).Round(), to->points[axis].Round());
    return tween;
}

} // namespace TovixGDI
