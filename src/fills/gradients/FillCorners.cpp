/*
 * Gives each corner of a triangle or a parallelogram a colour, taken from the stops by index. The
 * shared base builds the span source from the first three handles and fits any list of stops to
 * one for each corner, with the kind's AddMissingStops filling up short lists. Each kind sets its
 * own first stops and handles in its constructor, and its transparency twin then replaces those
 * stops by greys.
 */
#include "src/fills/gradients/FillCorners.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/FillTween.h"
#include "src/fills/gradients/GradientSources.h"
#include "src/fills/gradients/InkStops.h"

namespace TovixGDI {

namespace {

constexpr const char* fourKeys[] = {"BottomLeft", "BottomRight", "TopLeft", "TopRight"};

constexpr int half = 5000, oneThird = 3333, twoThirds = 6666;

// Appends at the end whatever the value, so the list may be out of order until it is sorted. A
// stop without a colour is copied as black.
void AppendCopy(ColourIntPairs& stops, size_t index, int value) {
    stops.push_back({stops[index].GetColourOrBlack(), value});
}

} // namespace

// CornerGradient

std::unique_ptr<SpanSource> CornerGradient::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                    const CRect&) const {
    const Points        at = GetDevicePoints(drawing);
    const GradientFrame frame{at[0], at[1], at[2]};
    if (format == SpanFormat::Cmyk) {
        std::vector<const CColour*> corners;
        for (const CColourIntPair& stop : stops)
            corners.push_back(&stop.GetColourOrBlack());
        // MixInLight may give nothing, and then the ordinary source below serves CMYK as well. The
        // callback takes the raw stops, because the attributes that change their colours are
        // passed beside it.
        if (auto mixed = MixInLight(corners, CollectFillAttributes(drawing), GetBlendMode(), [&] {
                return MakeCornerSource({stops, SpanFormat::Rgba, false}, frame, GetPointCount(), tiled);
            }))
            return mixed;
    }
    return MakeCornerSource(GetPaint(drawing, format), frame, GetPointCount(), tiled);
}

// Of too many stops the first and the last ones stay.
void CornerGradient::ReSetColourIntPairs(const ColourIntPairs& list) {
    stops = list;
    if (stops.empty())
        return InitGradient();
    // One colour becomes two equal ones, since AddMissingStops counts on at least two.
    if (stops.size() == 1)
        AppendCopy(stops, 0, GradientEnd);
    AddMissingStops();

    const int last = GetPointCount() - 1;
    // Needs at least one stop for each corner, or the range would run backwards. For three corners
    // last is 2, so of five stops 1 and 2 go and 0, 3 and 4 stay; of exactly three the range is
    // empty.
    stops.erase(stops.begin() + 1, stops.end() - last);
    for (int corner = 1; corner < last; ++corner)
        stops[corner].SetValue(GradientEnd * corner / last);
}

bool CornerGradient::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    // The base comparison has to come first: the cast holds only for a fill already known to be of
    // this kind.
    return ShapedGradient::IsEqual(other, flag) && tiled == static_cast<const CornerGradient&>(other).tiled;
}

void CornerGradient::Serialize(CArchive& archive) {
    ShapedGradient::Serialize(archive);
    TCFF::SerializeAsBool(archive, tiled);
}

bool CornerGradient::GetProperties(IClassProperty* node) const {
    ShapedGradient::GetProperties(node);
    CP_SaveType(node, tiledKey, tiled);
    return true;
}

bool CornerGradient::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, tiledKey, tiled);
    return ShapedGradient::SetProperties(node);
}

// CFillThreeColour

TOVIX_CLASS_IMPL(CFillThreeColour, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyThreePoint, CFillThreeColour::GetThisClass(), 10)

CFillThreeColour::CFillThreeColour() : GradientKind("tiled") {
    // CFillGradient's constructor has already added black and white, so the list must be cleared
    // and not just added to. In a constructor the virtual InitGradient is this class's own, which
    // is why the transparency twin calls ReInitGradient again.
    ReInitGradient();
    CFillThreeColour::SetDefaultControls(GetDefaultControlRect());
}

void CFillThreeColour::SetDefaultControls(const CRect& rect) {
    SetControls(CPoint(rect.left, rect.bottom), rect.BottomRight(), rect.TopLeft());
}

void CFillThreeColour::InitGradient() {
    Add(CRGBColour(RGB(255, 0, 255)), 0);
    Add(CRGBColour(RGB(255, 255, 0)), half);
    Add(CRGBColour(RGB(0, 255, 255)), GradientEnd);
}

void CTransparencyThreePoint::InitGradient() {
    AddGreyStop(255, 0);
    AddGreyStop(127, half);
    AddGreyStop(0, GradientEnd);
}

void CFillThreeColour::AddMissingStops() {
    // From A and B come A, B, B after sorting: the second colour stands at both outer points, and
    // the blend runs from the centre corner to the edge between them.
    if (stops.size() == 2)
        AppendCopy(stops, 1, half);
    Sort();
}

void CFillThreeColour::MoveTowards(const CFillThreeColour& to, const TCInterpolater* place) {
    ShapedGradient::MoveTowards(to, place);
    SetTiled(to.IsTiled());
}

// CFillFourColour

TOVIX_CLASS_IMPL(CFillFourColour, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyFourPoint, CFillFourColour::GetThisClass(), 10)

CFillFourColour::CFillFourColour() : GradientKind(fourKeys, "Tiled") {
    ReInitGradient();
    CFillFourColour::SetDefaultControls(GetDefaultControlRect());
}

void CFillFourColour::SetControls(const T2DDblPoint& bottomLeft, const T2DDblPoint& bottomRight,
                                  const T2DDblPoint& topLeft, const T2DDblPoint& topRight) {
    // Points and stops differ in order: point 2 is the top left, while stop 2 belongs to the top
    // right and stop 3 to the top left.
    points = {bottomLeft, bottomRight, topLeft, topRight};
}

void CFillFourColour::SetDefaultControls(const CRect& rect) {
    SetControls(CPoint(rect.left, rect.bottom), rect.BottomRight(), rect.TopLeft(),
                CPoint(rect.right, rect.top));
}

void CFillFourColour::InitGradient() {
    Add(CRGBColour(RGB(255, 0, 0)), 0);
    Add(CRGBColour(RGB(0, 255, 0)), oneThird);
    Add(CRGBColour(RGB(0, 0, 255)), twoThirds);
    Add(CRGBColour(RGB(255, 255, 0)), GradientEnd);
}

void CTransparencyFourPoint::InitGradient() {
    AddGreyStop(255, 0);
    AddGreyStop(192, 2500);
    AddGreyStop(64, 7500);
    AddGreyStop(0, GradientEnd);
}

void CFillFourColour::AddMissingStops() {
    // Two stops pass through both steps. A and B first gain a second A at a third, then a second B
    // at two thirds, and sort to A, A, B, B: the bottom edge has the one colour and the top edge
    // the other.
    if (stops.size() == 2)
        AppendCopy(stops, 0, oneThird);
    if (stops.size() == 3) {
        AppendCopy(stops, 1, twoThirds);
        Sort();
    }
}

void CFillFourColour::MoveTowards(const CFillFourColour& to, const TCInterpolater* place) {
    stops.SetTween(stops, to.stops, place);
    for (int corner = 0; corner < GetPointCount(); ++corner)
        points[corner] = TweenPoint(place, points[corner], to.points[corner]);
    SetTiled(to.IsTiled());
}

// Each corner keeps its place.
Kernel::CPtr<CFill> CFillFourColour::MakeTweenSolid(const CFillSolid*     other,
                                                    const TCInterpolater* place) const {
    const auto tween = boost::static_pointer_cast<CFillFourColour>(Clone());
    // The base class tweens towards a twin with only two stops, too few for four corners. Here
    // each stop of a clone takes its own step towards the solid colour, and the values and handles
    // stay as they are.
    for (CColourIntPair& stop : tween->stops)
        stop.SetColour(*stop.GetColourOrBlack().MakeTween(other->GetColour(), place));
    return tween;
}

DWORD CFillFourColour::GetHash() const {
    const DWORD three =
        (GetBottomLeft().GetHash() << 8 ^ GetTopRight().GetHash()) << 8 ^ GetTopLeft().GetHash();
    return HashWithStops(three, GetBottomRight().GetHash() ^ 4);
}

} // namespace TovixGDI
