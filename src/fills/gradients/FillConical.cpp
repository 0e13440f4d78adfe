/*
 * Draws a gradient by angle round a centre. Its state is two handles in points, centre first, and
 * the inherited stops. Both ways of drawing start from these: Prepare maps the handles to the
 * device for spans, while GetPolyPolygons rounds them as they are and runs a clip helper for
 * bands. A tween changes handles and stops in place.
 */
#include "src/fills/gradients/FillConical.h"

#include "platform/geometry/Line.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/FillTween.h"
#include "src/fills/Records.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientSources.h"

#include <numbers>

namespace TovixGDI {

namespace {

constexpr const char* pointKeys[] = {"centre", "radius"};

const CGDIArchive::Record<CFillConical>         fillRecord(Fill::ConicalRecord);
const CGDIArchive::Record<CTransparencyConical> transparencyRecord(Fill::ConicalTransparencyRecord);

} // namespace

TOVIX_CLASS_IMPL(CFillConical, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyConical, CFillConical::GetThisClass(), 10)

CFillConical::CFillConical() : GradientKind(pointKeys) {
    CFillConical::SetDefaultControls(GetDefaultControlRect());
}

void CFillConical::SetControls(const T2DDblPoint& centre, const T2DDblPoint& radius) {
    points = {centre, radius};
}

void CFillConical::SetDefaultControls(const CRect& rect) {
    const CPoint centre = rect.CenterPoint();
    // Straight above the centre, on the top edge: a rectangle from (0, 0) to (100, 60) gives (50,
    // 30) and (50, 0).
    SetControls(centre, CPoint(centre.x, rect.top));
}

std::unique_ptr<SpanSource> CFillConical::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                  const CRect&) const {
    const Points at = GetDevicePoints(drawing);
    return MakeConicalSource(GetPaint(drawing, format), at[0], at[1]);
}

void CFillConical::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const BandRequest& request,
                                   const FillDrawing& drawing) const {
    CConicalClipHelper(points[0].Round(), points[1].Round())
        .Run(GetProcessedStops(drawing), request, outline, colours);
}

// The radius turns the shorter way round.
void CFillConical::MoveTowards(const CFillConical& to, const TCInterpolater* place) {
    const T2DVector a(GetCentre(), GetRadius());
    const T2DVector b(to.GetCentre(), to.GetRadius());
    // Angle and length are tweened apart, so the radius keeps its size on the way: halfway from
    // (10, 0) to (-10, 0) it is still 10 long, where a tween of the points would end on the
    // centre.
    const T2DVector radius(
        place->BetweenMod(a.AntiClockwiseAngle(), b.AntiClockwiseAngle(), 2 * std::numbers::pi),
        place->Between(a.Mod(), b.Mod()));
    const T2DDblPoint centre = TweenPoint(place, GetCentre(), to.GetCentre());

    stops.SetTween(stops, to.stops, place);
    SetControls(centre, {centre.x + radius.x, centre.y + radius.y});
}

DWORD CFillConical::GetHash() const {
    // The shift binds before the ^, so the two points are not interchangeable in the mix. The 5
    // stands apart from the 3 that CFillLinear passes with the same mix.
    return HashWithStops(GetCentre().GetHash() ^ GetRadius().GetHash() << 8, 5);
}

void CFillConical::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecord(archive, fillRecord.id, transparencyRecord.id);
}

} // namespace TovixGDI
