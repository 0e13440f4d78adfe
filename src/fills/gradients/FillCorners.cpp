#include "src/fills/gradients/FillCorners.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Names.h"
#include "src/fills/gradients/GradientSources.h"

namespace TovixGDI {

namespace {

constexpr const char* threeKeys[] = {"centre", "horizontal", "vertical"};
constexpr const char* fourKeys[]  = {"BottomLeft", "BottomRight", "TopLeft", "TopRight"};

constexpr int half = 5000, oneThird = 3333, twoThirds = 6666;

// The first stop and the last ones stay.
void Shorten(ColourIntPairs& stops, size_t count) {
    if (stops.size() > count)
        stops.erase(stops.begin() + 1, stops.end() - (count - 1));
}

void AppendCopy(ColourIntPairs& stops, size_t index, int value) {
    stops.push_back({stops[index].GetColourOrBlack(), value});
}

} // namespace

// CornerGradient

bool CornerGradient::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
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

CFillThreeColour::CFillThreeColour() : CornerGradient(threeKeys, "tiled") {
    ReInitGradient();
    CFillThreeColour::SetDefaultControls(GetDefaultControlRect());
}

Kernel::CPtr<CFill> CFillThreeColour::Clone() const { return Kernel::MakePtr<CFillThreeColour>(*this); }

CString CFillThreeColour::GetTypeAsString() const { return LoadName(Fill::Name::ThreeColour); }

void CFillThreeColour::SetControls(const CFill* other) { TakeControlsOf<CFillThreeColour>(other); }

void CFillThreeColour::SetControls(const T2DDblPoint& centre, const T2DDblPoint& horizontal,
                                   const T2DDblPoint& vertical) {
    points = {centre, horizontal, vertical};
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

void CFillThreeColour::ReSetColourIntPairs(const ColourIntPairs& list) {
    stops = list;
    if (stops.empty())
        return InitGradient();
    if (stops.size() == 1)
        AppendCopy(stops, 0, GradientEnd);
    if (stops.size() == 2)
        AppendCopy(stops, 1, half);
    Sort();
    Shorten(stops, 3);
    stops[1].SetValue(half);
}

std::unique_ptr<SpanSource> CFillThreeColour::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                      const CRect&) const {
    const Points at = GetDevicePoints(drawing);
    return MakeCornerSource(GetPaint(drawing, format), {at[0], at[1], at[2]}, 3, IsTiled());
}

Kernel::CPtr<CFill> CFillThreeColour::MakeTween(const CFill* other, const TCInterpolater* place) const {
    const auto* to = dynamic_cast<const CFillThreeColour*>(other);
    if (!to)
        return CFillGradient::MakeTween(other, place);

    const auto tween = TweenCentreAndAxes(*to, place);
    tween->SetTiled(to->IsTiled());
    return tween;
}

// CFillFourColour

TOVIX_CLASS_IMPL(CFillFourColour, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyFourPoint, CFillFourColour::GetThisClass(), 10)

CFillFourColour::CFillFourColour() : CornerGradient(fourKeys, "Tiled") {
    ReInitGradient();
    CFillFourColour::SetDefaultControls(GetDefaultControlRect());
}

Kernel::CPtr<CFill> CFillFourColour::Clone() const { return Kernel::MakePtr<CFillFourColour>(*this); }

CString CFillFourColour::GetTypeAsString() const { return LoadName(Fill::Name::FourColour); }

void CFillFourColour::SetControls(const CFill* other) { TakeControlsOf<CFillFourColour>(other); }

void CFillFourColour::SetControls(const T2DDblPoint& bottomLeft, const T2DDblPoint& bottomRight,
                                  const T2DDblPoint& topLeft, const T2DDblPoint& topRight) {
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

void CFillFourColour::ReSetColourIntPairs(const ColourIntPairs& list) {
    stops = list;
    if (stops.empty())
        return InitGradient();
    if (stops.size() == 1)
        AppendCopy(stops, 0, GradientEnd);
    if (stops.size() == 2)
        AppendCopy(stops, 0, oneThird);
    if (stops.size() == 3) {
        AppendCopy(stops, 1, twoThirds);
        Sort();
    }
    Shorten(stops, 4);
    stops[1].SetValue(oneThird);
    stops[2].SetValue(twoThirds);
}

std::unique_ptr<SpanSource> CFillFourColour::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                     const CRect&) const {
    const Points at = GetDevicePoints(drawing);
    return MakeCornerSource(GetPaint(drawing, format), {at[0], at[1], at[2]}, 4, IsTiled());
}

// Between two of this kind there is no tween.
Kernel::CPtr<CFill> CFillFourColour::MakeTween(const CFill* other, const TCInterpolater* place) const {
    if (TC_VERIFY(!dynamic_cast<const CFillFourColour*>(other)))
        return CFillGradient::MakeTween(other, place);
    return Clone();
}

DWORD CFillFourColour::GetHash() const {
    const DWORD three =
        (GetBottomLeft().GetHash() << 8 ^ GetTopRight().GetHash()) << 8 ^ GetTopLeft().GetHash();
    return HashWithStops(three, GetBottomRight().GetHash() ^ 4);
}

} // namespace TovixGDI
