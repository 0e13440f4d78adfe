/*
 * Hands the description of each object on to the motion device and keeps what outlasts one object:
 * the colour transform, the first camera's view and the first placement of each ID. It also finds
 * where a tweened object stands: an envelope turns time into a share of the way, and the share
 * becomes a distance along the motion path.
 */
#include "src/movies/MotionRC.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Line.h"
#include "src/colour/GDIColourTransform.h"

#include <algorithm>
#include <utility>

namespace TovixGDI {

namespace {

// Curves are asked again in every frame, and most objects have the same envelopes.
template <class Curve, class Metrics>
class MeasuredCurves {
public:
    // The manner is no part of the key, so each cache must be asked with one manner throughout.
    // The reference may end with the next call, which can clear the cache.
    const Metrics& Get(const Curve& curve, auto manner) {
        constexpr size_t mostKept = 4096;
        if (known.size() > mostKept)
            known.clear();
        return known.try_emplace(curve, curve, manner).first->second;
    }

private:
    struct Hash {
        // Curves that differ in something other than their points share a hash; the map's
        // comparison still tells them apart.
        size_t operator()(const Curve& curve) const {
            size_t hash = 0;
            for (const T2DDblPoint point : curve.points)
                hash = hash * 31 + point.GetHash();
            return hash;
        }
    };

    std::unordered_map<Curve, Metrics, Hash> known;
};

} // namespace

struct CMotionRC::Measures {
    MeasuredCurves<T2DDblCurve, T2DDblCurveMetrics> envelopes;
    MeasuredCurves<T2DCurve, T2DCurveMetrics>       paths;
};

CMotionRC::CMotionRC(const CRect& rect)
    : CCompositeRC(RC_ColourOrder::Bgr), page(rect), measures(std::make_unique<Measures>()) {
    camera.startX = camera.endX = page.CenterPoint().x;
    camera.startY = camera.endY = page.CenterPoint().y;
}

// Stands here because the unique_ptr can delete Measures only where that type is complete.
CMotionRC::~CMotionRC() = default;

bool CMotionRC::Create(std::unique_ptr<CDevice> device) {
    // GetMotionDevice casts without a check and relies on this one. A null or foreign device never
    // reaches the base and is destroyed on return.
    return dynamic_cast<CMotionDevice*>(device.get()) && CCompositeRC::Create(std::move(device));
}

void CMotionRC::SetColourTransform(const CGDIColourTransform* transform) {
    movieColours = HoldColourTransform(transform);
    CCompositeRC::SetColourTransform(movieColours.get());
}

// The parameter types are deduced from the member pointer alone, so references stay references and
// arguments convert as in a plain call. Overrides in the derived device are still reached. Without
// a device the call is reported and dropped.
template <class... Parameters>
void CMotionRC::Forward(void (CMotionDevice::*operation)(Parameters...),
                        std::type_identity_t<Parameters>... arguments) {
    if (TC_VERIFY(GetDevice()))
        (GetMotionDevice()->*operation)(arguments...);
}

void CMotionRC::SetAnimationInfo(int id, const CString& name, void** hostData) {
    Forward(&CMotionDevice::SetAnimationInfo, id, name, hostData);
}

void CMotionRC::SetMotionTransform(const MotionTransform& transform) {
    Forward(&CMotionDevice::SetMotionTransform, transform);
}

void CMotionRC::SetMaskDepth(int depth, int hostValue) {
    Forward(&CMotionDevice::SetMaskDepth, depth, hostValue);
}
void CMotionRC::SetMorphDrawing(bool on) { Forward(&CMotionDevice::SetMorphDrawing, on); }
void CMotionRC::SetButtonDrawing(bool on) { Forward(&CMotionDevice::SetButtonDrawing, on); }
void CMotionRC::StartObject() { Forward(&CMotionDevice::StartObject); }
void CMotionRC::EndMorphDrawStep() { Forward(&CMotionDevice::EndMorphDrawStep); }
void CMotionRC::EndButtonDrawStep() { Forward(&CMotionDevice::EndButtonDrawStep); }
void CMotionRC::EndObject() { Forward(&CMotionDevice::EndObject); }

void CMotionRC::DrawMovieClip(const CRect& rect, const TCFileName& video) {
    Forward(&CMotionDevice::DrawMovieClip, rect, video);
}

void CMotionRC::DrawSWFClip(const CRect& rect, const TCFileName& movie) {
    Forward(&CMotionDevice::DrawSWFClip, rect, movie);
}

void CMotionRC::DrawKeyframeCamera(const CRect& rect, int number) {
    // Later cameras leave the frame alone, as the flag is never reset.
    if (!std::exchange(cameraSeen, true))
        cameraFrame = T2DLtGeneral(rect, page);
    Forward(&CMotionDevice::DrawKeyframeCamera, rect, number);
}

void CMotionRC::MapAnimationID(int id, const MotionPlacement& placement) {
    // A second placement for the same ID is ignored.
    firstPlacements.try_emplace(id, placement);
}

bool CMotionRC::CanRecyclePlace(int id) {
    const auto found = firstPlacements.find(id);
    // An unknown ID is an ordinary no; only a missing device is reported.
    if (found == firstPlacements.end() || !TC_VERIFY(GetDevice()))
        return false;
    GetMotionDevice()->PlaceExistingShape(found->second);
    return true;
}

double CMotionRC::GetTweenPosition(const MotionTransform& motion, double time, FlashTweenEnvelope which) {
    constexpr double accuracy = 1e-6;
    const auto& envelope = measures->envelopes.Get(motion.tweenOptions.GetTweenEnvelope(which), accuracy);
    // An envelope may swing beyond its ends, but the share may not.
    return std::clamp(envelope.GetPointAtParam(time).y, 0.0, 1.0);
}

CPoint CMotionRC::GetMotionCurveLocation(const MotionTransform& motion, double* angle, double time) {
    const CPoint start(motion.startX, motion.startY), end(motion.endX, motion.endY);
    *angle = 0;
    if (start == end)
        return start;
    const double           share = GetTweenPosition(motion, time, CTweenOptions::Envelope_Position);
    const T2DCurveMetrics& path  = measures->paths.Get(motion.motionPath, true);

    // These defaults stand wherever a node lookup leaves its value alone, so the stretch then
    // begins or ends with the path. With nodes at distances 0, 100 and 300, pathNode 1 and a share
    // of 0.25 give 100 + 0.25 * 200 = 150.
    double from = 0, to = path.GetLength();
    path.GetDistanceAtNode(motion.pathNode, &from);
    path.GetDistanceAtNode(SaturatedSum(motion.pathNode, 1), &to);
    CPoint point;
    // Where the path yields no point, the same share is taken of the straight line.
    return path.GetDataAtDistance(&point, angle, Between(from, to, share))
               ? point
               : PointBetween(start, end, share).Round();
}

} // namespace TovixGDI
