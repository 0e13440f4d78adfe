/*
 * Answers how wide and how opaque a stroke is at a place along it, from a pressure curve flattened
 * beforehand. CreatePressureCache finds or makes the flattened form for a resolution and scale and
 * marks it as the recent one; the getters by parameter read only that one, then apply the range
 * and the scales. Copies of a CStroke_Pressure share one cache, so a change of curve replaces the
 * cache and leaves the shared one alone.
 */
#include "src/strokes/StrokePressure.h"

#include "platform/base/Verify.h"
#include "src/lines/LineFields.h"
#include "src/lines/PressureCurve.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr double epsilon = CLineStyle::epsilon;

bool IsNear(double a, double b, double tolerance) { return std::abs(a - b) <= tolerance; }

} // namespace

// ---- The cache

StrokeDblCurveMetrics_Manager&
StrokeDblCurveMetrics_Manager::operator=(const StrokeDblCurveMetrics_Manager& other) {
    // Both lists then hold the same counted forms, so the copied `recent` stays valid. The lock is
    // not copied.
    list   = other.list;
    recent = other.recent;
    return *this;
}

bool StrokeDblCurveMetrics_Manager::Add(const StrokeDblCurveMetrics* metrics, bool reuse) {
    // `recent` is a bare pointer and relies on the list to keep its target alive. Without `reuse`
    // a form is added even if one like it exists.
    recent = metrics && reuse ? Get(metrics->GetResolution(), metrics->GetScale().GetY(), epsilon, epsilon)
                              : nullptr;
    if (!metrics || recent)
        return false;
    recent = list.emplace_back(metrics).get();
    return true;
}

// The first match in order of adding wins. The x scale is not compared, so forms for strokes of
// different lengths can match.
const StrokeDblCurveMetrics* StrokeDblCurveMetrics_Manager::Get(double resolution, double yFactor,
                                                                double resolutionTolerance,
                                                                double factorTolerance) const {
    for (const auto& metrics : list)
        if (IsNear(metrics->GetResolution(), resolution, resolutionTolerance) &&
            IsNear(metrics->GetScale().GetY(), yFactor, factorTolerance))
            return metrics.get();
    return nullptr;
}

bool StrokeDblCurveMetrics_Manager::Remove(double resolution, double yFactor) {
    // Reset before the erasing, as it may point to the very form that goes.
    recent = nullptr;
    return std::erase(list, Get(resolution, yFactor, epsilon, epsilon)) > 0;
}

void StrokeDblCurveMetrics_Manager::Clear() {
    recent = nullptr;
    list.clear();
}

// ---- The settings

TOVIX_CLASS_IMPL(CStroke_Pressure, nullptr, 10)

const TovixFields::List<CStroke_Pressure>& CStroke_Pressure::Fields() {
    using Self = CStroke_Pressure;
    static const TovixFields::List<Self> list{
        ObjectField(&Self::curve, "Curve").NotCompared(),
        NumberField(&Self::upper, "Upper", 1).Tolerance(epsilon),
        NumberField(&Self::lower, "Lower", 0).Tolerance(epsilon),
        NumberField(&Self::opacityScale, "OpacityScale", 1).Tolerance(epsilon),
        NumberField(&Self::widthScale, "WidthScale", 1).Tolerance(epsilon)};
    return list;
}

CStroke_Pressure::CStroke_Pressure(const CStroke_Pressure& other) : IPropHandler(), TCObject() {
    *this = other;
}

CStroke_Pressure& CStroke_Pressure::operator=(const CStroke_Pressure& other) {
    if (this != &other)
        Fields().Copy(*this, other);
    cache = other.cache;
    return *this;
}

// Two without a curve are equal whatever their numbers are. With curves they must share a cache,
// which a copy does until either gets a new curve or loads its properties.
bool CStroke_Pressure::operator==(const CStroke_Pressure& other) const {
    if (!curve || !other.curve)
        return !curve && !other.curve;
    return cache == other.cache && curve->points.size() == other.curve->points.size() &&
           Fields().Equal(*this, other);
}

void CStroke_Pressure::SetPressure(const T2DDblCurve* given) {
    curve = given ? std::make_unique<T2DDblCurve>(*given) : nullptr;
    // A new cache instead of a Clear, which would also empty the one that copies still use.
    cache = Kernel::MakePtr<Cache>();
}

void CStroke_Pressure::SetPressureRange(const double* newUpper, const double* newLower) {
    upper = newUpper ? *newUpper : upper;
    lower = newLower ? *newLower : lower;
}

// A form within 10 of the resolution and of both scales is used again: one made for a length of
// 500 serves 495, but not 511. Search and adding happen under one lock, so two threads do not both
// add a form for the same stroke.
void CStroke_Pressure::CreatePressureCache(double resolution, const T2DLtScale& scale) const {
    constexpr double likeness = 10;
    if (!curve || !TC_VERIFY(std::abs(scale.GetX()) > epsilon && std::abs(scale.GetY()) > epsilon))
        return;
    const TCRecursiveLock lock(GetCriticalSection());
    const auto            known = std::find_if(cache->Begin(), cache->End(), [&](const auto& metrics) {
        return IsNear(metrics->GetResolution(), resolution, likeness) &&
               IsNear(metrics->GetScale().GetX(), scale.GetX(), likeness) &&
               IsNear(metrics->GetScale().GetY(), scale.GetY(), likeness);
    });
    if (known != cache->End())
        return cache->SetRecent(known->get());
    const T2DArrayDblPoint points =
        FlattenPressureCurve(*curve, scale.GetX(), scale.GetY(), resolution, upper - lower);
    // The search above has already ruled out a similar one, hence no reuse. The list's count keeps
    // the form after the temporary pointer is gone.
    cache->Add(Kernel::MakePtr<StrokeDblCurveMetrics>(&points, false, resolution, scale).get(), false);
}

const StrokeDblCurveMetrics* CStroke_Pressure::GetPressureCache() const {
    const TCRecursiveLock lock(GetCriticalSection());
    return curve ? cache->GetRecent() : nullptr;
}

// The range is applied at each call and is not part of the points read here. Without a flattened
// curve, or with both bounds alike, the upper bound is the answer.
double CStroke_Pressure::GetPressureAtParam(double t) const {
    const StrokeDblCurveMetrics* const metrics = GetPressureCache();
    return metrics && !IsNear(upper, lower, epsilon) ? Between(lower, upper, metrics->GetPointAtParam(t).y)
                                                     : upper;
}

// Clamped because SetPressureRange accepts bounds outside 0 to 1. A pressure of 0.4 with a scale
// of 0.5 leaves 1 - 0.6 * 0.5 = 0.7 of the width.
double CStroke_Pressure::GetWidthAtParam(double t) const {
    return GetPressureResponse(std::clamp(GetPressureAtParam(t), 0.0, 1.0), widthScale);
}

double CStroke_Pressure::GetOpacityAtParam(double t) const {
    return GetPressureResponse(std::clamp(GetPressureAtParam(t), 0.0, 1.0), opacityScale);
}

void CStroke_Pressure::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 2);
    if (archive.IsStoring())
        archive.WriteOwned(curve.get());
    else
        SetPressure(archive.ReadOwned<T2DDblCurve>().get());
    // Below schema 2 the data ends with the curve, and the range and scales stay as they are. The
    // order of the numbers below is part of the format.
    if (schema < 2)
        return;
    SerializeNumber(archive, upper, 1);
    SerializeNumber(archive, lower, 0);
    SerializeNumber(archive, opacityScale, 1);
    SerializeNumber(archive, widthScale, 1);
}

bool CStroke_Pressure::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

bool CStroke_Pressure::SetProperties(IClassProperty* node) {
    // Loading sets the curve without SetPressure, so forms of the old curve must be dropped here.
    cache = Kernel::MakePtr<Cache>();
    return Fields().Load(node, *this);
}

} // namespace TovixGDI
