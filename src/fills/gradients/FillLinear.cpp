/*
 * Draws a gradient along the line between two handles, start and end, which can repeat beyond
 * them. Both ways of drawing read the same handles, stops and repeat flag. The flag also takes
 * part in comparison, tweens and properties, so a change to how it works has to reach all of
 * these. Tweens may turn the start fill round first, handles and stops together.
 */
#include "src/fills/gradients/FillLinear.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "src/fills/FillTween.h"
#include "src/fills/Records.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientSources.h"

namespace TovixGDI {

namespace {

constexpr const char* pointKeys[] = {"start", "end"};
constexpr const char* repeatKey   = "repeat";

const CGDIArchive::Record<CFillLinear>         fillRecord(Fill::LinearRecord);
const CGDIArchive::Record<CTransparencyLinear> transparencyRecord(Fill::LinearTransparencyRecord);

} // namespace

TOVIX_CLASS_IMPL(CFillLinear, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyLinear, CFillLinear::GetThisClass(), 10)

CFillLinear::CFillLinear() : GradientKind(pointKeys) {
    CFillLinear::SetDefaultControls(GetDefaultControlRect());
}

void CFillLinear::SetControls(const T2DDblPoint& start, const T2DDblPoint& end) { points = {start, end}; }

void CFillLinear::SetDefaultControls(const CRect& rect) {
    const int middle = rect.CenterPoint().y;
    SetControls(CPoint(rect.left, middle), CPoint(rect.right, middle));
}

std::unique_ptr<SpanSource> CFillLinear::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                 const CRect& area) const {
    const Points  at    = GetDevicePoints(drawing);
    GradientPaint paint = GetPaint(drawing, format);
    // Opacity is smooth whatever the fill or the drawing asks for; the |= can only switch
    // smoothing on.
    paint.smooth |= format == SpanFormat::Opacity;
    // A transparency does not repeat even if the flag is set. GetPolyPolygons uses the same
    // condition, and the two must agree for spans and bands to show the same picture.
    return MakeLinearSource(paint, at[0], at[1], repeat && !IsTransparency(), area);
}

void CFillLinear::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const BandRequest& request,
                                  const FillDrawing& drawing) const {
    CLinearClipHelper(points[0].Round(), points[1].Round(), repeat && !IsTransparency())
        .Run(GetProcessedStops(drawing), request, outline, colours);
}

Kernel::CPtr<CFill> CFillLinear::MakeTween(const CFill* other, const TCInterpolater* place) const {
    const auto* to = dynamic_cast<const CFillLinear*>(other);
    // There is no halfway between repeating and not repeating, so such a pair goes past
    // GradientKind to the general tween, and MoveTowards only has to deal with fills that agree.
    return to && to->repeat != repeat ? CFillGradient::MakeTween(other, place)
                                      : GradientKind::MakeTween(other, place);
}

// Each end goes to the nearer one, so that the gradient does not turn over on its way.
void CFillLinear::MoveTowards(const CFillLinear& to, const TCInterpolater* place) {
    // Compares the way to the opposite ends with the way to the like ones. Along one axis, from 0
    // and 10 towards 10 and 0, that is 0 against 20, so the ends are swapped. A tie leaves them
    // alone.
    if (GetEnd().Distance(to.GetStart()) + GetStart().Distance(to.GetEnd()) <
        GetStart().Distance(to.GetStart()) + GetEnd().Distance(to.GetEnd())) {
        // Swapping the ends alone would turn the colours over; with the stops reversed as well,
        // the picture is the same as before.
        std::swap(points[0], points[1]);
        Reverse();
    }
    stops.SetTween(stops, to.stops, place);
    SetControls(TweenPoint(place, GetStart(), to.GetStart()), TweenPoint(place, GetEnd(), to.GetEnd()));
}

bool CFillLinear::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    return ShapedGradient::IsEqual(other, flag) && repeat == static_cast<const CFillLinear&>(other).repeat;
}

DWORD CFillLinear::GetHash() const {
    // Leaves repeat out: two fills that differ only in it share a hash, and IsEqual tells them
    // apart.
    return HashWithStops(GetStart().GetHash() ^ GetEnd().GetHash() << 8, 3);
}

void CFillLinear::SerializeMetaFile(CGDIArchive* archive) {
    SerializeRecord(archive, fillRecord.id, transparencyRecord.id);
}

bool CFillLinear::GetProperties(IClassProperty* node) const {
    CP_SaveTypeDefault(node, repeatKey, repeat); // older readers know no such key
    return GradientKind::GetProperties(node);
}

bool CFillLinear::SetProperties(IClassProperty* node) {
    // The key may be missing from the node, so the flag is reset first; otherwise a fill that
    // repeated before loading could go on repeating.
    repeat = false;
    CP_LoadTypeDefault(node, repeatKey, repeat);
    return GradientKind::SetProperties(node);
}

} // namespace TovixGDI
