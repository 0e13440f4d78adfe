/*
 * Works out how far a gradient has moved from one value to the next. GetRangePos turns a position
 * into a fraction of the gap and hands it to the virtual _GetRangePos, where the curved kinds bend
 * it and keep the result within 0 to 1.
 */
#include "src/fills/gradients/GradientColPos.h"

#include "platform/geometry/Line.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/fills/gradients/ColourIntPair.h"

namespace TovixGDI {

namespace {

constexpr int32_t schemaOfPositions = 10;

// A curve that overshoots stops at the end values; not-a-number gives 1.
double ClampShare(double share) { return share < 0 ? 0 : share < 1 ? share : 1; }

} // namespace

TOVIX_CLASS_IMPL(CGradientColPos, nullptr, schemaOfPositions)

void CGradientColPos::SetdPos(double t) { pos = RoundHalfUp(t * GradientEnd); }

double CGradientColPos::GetRangePos(double t, int nextPos) const {
    // The next position has to lie beyond this one, or the gap is zero. From 2000 to 6000, t = 0.3
    // gives (3000 - 2000) / 4000 = 0.25.
    return _GetRangePos((t * GradientEnd - pos) / (double(nextPos) - pos));
}

void CGradientColPos::swap(CGradientColPos& other) noexcept {
    std::swap(value, other.value);
    std::swap(pos, other.pos);
}

void CGradientColPos::Serialize(CArchive& archive) {
    int32_t schema = schemaOfPositions;
    TCFF::Serialize(archive, schema);
    TCFF::Serialize(archive, value);
    TCFF::SerializeAsWord(archive, pos);
}

bool CGradientColPos::GetProperties(IClassProperty* node) const {
    CP_SaveType(node, "value", value);
    CP_SaveType(node, "pos", pos);
    return true;
}

bool CGradientColPos::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "value", value);
    CP_LoadTypeDefault(node, "pos", pos);
    return true;
}

double CGradientColPosBezier::Evaluate(T2DDblPoint p1, T2DDblPoint p2, double x) {
    T2DBezCurve curve;
    curve.SetCubic({0, 0}, p1, p2, {1, 1});
    return curve.EvaluateYFromX(x, 0.001);
}

double CGradientColPosBezier::_GetRangePos(double fraction) const {
    // Control points on the diagonal make the curve a straight line, which needs no solving for x.
    return ClampShare(IsStraight(p1, p2) ? fraction : Evaluate(p1, p2, fraction));
}

double CGradientColPosSpline::_GetRangePos(double fraction) const {
    // Two knots are taken as a straight line, so the fraction passes through as it is.
    return spline.GetKnotCount() == 2 ? fraction : ClampShare(spline.Interpolate(fraction));
}

void CGradientColPosList::Serialize(CArchive& archive) {
    int32_t schema = schemaOfPositions;
    TCFF::Serialize(archive, schema);
    if (archive.IsStoring()) {
        archive << DWORD(size());
        for (const auto& position : *this)
            archive.WriteOwned(position.get());
        return;
    }
    clear();
    // An entry for which ReadOwned gives nothing is left out, so the list can end up shorter than
    // the stored count.
    for (DWORD left = archive.ReadCount(sizeof(WORD)); left > 0; --left)
        if (auto position = archive.ReadOwned<CGradientColPos>())
            push_back(std::move(position));
}

} // namespace TovixGDI
