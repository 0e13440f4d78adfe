/*
 * Gradients from a centre out to an ellipse, or to a circle as its special case. CFillEllipse
 * draws from three handles, as spans or as bands. CFillRadial has no drawing of its own: after its
 * handles are set or transformed it works out the second radius again from the first, so that the
 * inherited code finds a circle.
 */
#include "src/fills/gradients/FillEllipse.h"

#include "src/colour/GDIArchive.h"
#include "src/fills/Records.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientSources.h"

namespace TovixGDI {

namespace {

constexpr const char* pointKeys[] = {"centre", "radius1", "radius2"};

const CGDIArchive::Record<CFillEllipse>         fillRecord(Fill::EllipseRecord);
const CGDIArchive::Record<CTransparencyEllipse> transparencyRecord(Fill::EllipseTransparencyRecord);

} // namespace

// CFillEllipse

TOVIX_CLASS_IMPL(CFillEllipse, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyEllipse, CFillEllipse::GetThisClass(), 10)

CFillEllipse::CFillEllipse() : GradientKind(pointKeys) {
    CFillEllipse::SetDefaultControls(GetDefaultControlRect());
}

void CFillEllipse::SetControls(const T2DDblPoint& centre, const T2DDblPoint& radius1,
                               const T2DDblPoint& radius2) {
    // The new list is built before points is overwritten, so the arguments may be references into
    // points, as CFillRadial passes them.
    points = {centre, radius1, radius2};
}

std::unique_ptr<SpanSource> CFillEllipse::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                  const CRect&) const {
    const Points        at    = GetDevicePoints(drawing);
    const GradientPaint paint = GetPaint(drawing, format);
    return MakeCentredSource(paint, {at[0], at[1], at[2]}, GetSpanRows().ellipse[paint.smooth]);
}

void CFillEllipse::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const BandRequest& request,
                                   const FillDrawing& drawing) const {
    // With its handles in one line the ellipse has no area to cut bands from; outline and colours
    // are then left untouched.
    if (!IsBlank())
        CEllipseClipHelper(points[0].Round(), points[1].Round(), points[2].Round())
            .Run(GetProcessedStops(drawing), request, outline, colours);
}

// A circle comes back as the ellipse through the same points.
void CFillEllipse::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecord(archive, fillRecord.id, transparencyRecord.id);
}

// CFillRadial

TOVIX_CLASS_IMPL(CFillRadial, CFillEllipse::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyRadial, CFillRadial::GetThisClass(), 10)

void CFillRadial::SetControls(const T2DDblPoint& centre, const T2DDblPoint& onCircle) {
    // The offset (x, y) turns into (y, -x), which has the same length at a right angle. With the
    // centre at (10, 10), a point at (13, 14) gives (14, 7), both 5 away.
    SetControls(centre, onCircle, {centre.x + (onCircle.y - centre.y), centre.y - (onCircle.x - centre.x)});
}

void CFillRadial::SetControls(const T2DArrayPoint& controls) {
    if (controls.size() == 2)
        SetControls(T2DDblPoint(controls[0]), T2DDblPoint(controls[1]));
    else
        CFillEllipse::SetControls(controls);
}

void CFillRadial::SetControls(const CFill* other) {
    // Takes handles from another circle only; for an ellipse, another kind or null, this fill
    // keeps its own.
    if (const auto* radial = dynamic_cast<const CFillRadial*>(other))
        SetControls(radial->GetCentre(), radial->GetRadius1());
}

void CFillRadial::SetDefaultControls(const CRect& rect) {
    CFillEllipse::SetDefaultControls(rect);
    SetControls(GetCentre(), GetRadius1());
}

void CFillRadial::Transform(const T2DLtGeneral& transform) {
    CFillEllipse::Transform(transform);
    // The first radius decides. Stretched to double width about a centre at (0, 0), a radius of
    // (5, 0) becomes (10, 0), and the second one is set to (0, -10) where the transform alone had
    // left it at (0, -5).
    SetControls(GetCentre(), GetRadius1());
}

void CFillRadial::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CFillEllipse::Serialize(archive);
}

} // namespace TovixGDI
