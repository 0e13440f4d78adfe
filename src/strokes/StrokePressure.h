#pragma once

#include "platform/common/Locks.h"
#include "platform/geometry/Line.h"
#include "platform/objects/FieldsFwd.h"

#include <memory>

namespace TovixGDI {

// A pressure curve, flattened for one resolution and scale
class StrokeDblCurveMetrics : public T2DDblCurveMetrics, public Kernel::CRefCount {
public:
    StrokeDblCurveMetrics(const T2DArrayDblPoint* points, bool closed, double resolution,
                          const T2DLtScale& scale)
        : T2DDblCurveMetrics(points ? *points : T2DArrayDblPoint(), closed), resolution(resolution),
          scale(scale) {}

    double            GetResolution() const { return resolution; }
    const T2DLtScale& GetScale() const { return scale; }

private:
    double     resolution;
    T2DLtScale scale;
};

// The flattened forms of one curve. Who shares it between threads holds its lock.
class StrokeDblCurveMetrics_Manager : public Kernel::CRefCount {
public:
    using List = std::vector<Kernel::CPtr<const StrokeDblCurveMetrics>>;

    StrokeDblCurveMetrics_Manager() = default;
    StrokeDblCurveMetrics_Manager(const StrokeDblCurveMetrics_Manager& other) : CRefCount() { *this = other; }
    StrokeDblCurveMetrics_Manager& operator=(const StrokeDblCurveMetrics_Manager&);

    // Holds it by count and makes it the recent one. False: it is null, or one like it is used instead.
    bool Add(const StrokeDblCurveMetrics*, bool reuse);
    bool Remove(double resolution, double yFactor);
    void Clear();

    const StrokeDblCurveMetrics* Get(double resolution, double yFactor, double resolutionTolerance,
                                     double factorTolerance) const;
    const StrokeDblCurveMetrics* GetRecent() const { return recent; }
    void                         SetRecent(const StrokeDblCurveMetrics* metrics) { recent = metrics; }

    List::const_iterator Begin() const { return list.begin(); }
    List::const_iterator End() const { return list.end(); }
    TCCriticalSection&   GetCriticalSection() const { return lock; }

private:
    List                         list;
    const StrokeDblCurveMetrics* recent = nullptr;
    mutable TCCriticalSection    lock;
};

// How pressure thins and fades a stroke, as older documents hold it; line styles have a CPressureProfile.
// Copies share their flattened curves until one is given another curve.
class CStroke_Pressure : public TCObject {
    TOVIX_CLASS(CStroke_Pressure)
public:
    CStroke_Pressure() = default;
    CStroke_Pressure(const CStroke_Pressure&);
    CStroke_Pressure& operator=(const CStroke_Pressure&);

    bool operator==(const CStroke_Pressure&) const; // of those with a curve, only copies can be equal

    const T2DDblCurve* GetPressure() const { return curve.get(); }
    void               SetPressure(const T2DDblCurve*); // keeps a copy

    void   SetPressureRange(const double* upperOrNull, const double* lowerOrNull);
    double GetPressureRange_Upper() const { return upper; }
    double GetPressureRange_Lower() const { return lower; }
    double GetOpacityScale() const { return opacityScale; }
    double GetWidthScale() const { return widthScale; }
    void   SetOpacityScale(double value) { opacityScale = value; }
    void   SetWidthScale(double value) { widthScale = value; }

    // The scale is the stroke's length and its half width. Until this is called, the pressure is the upper
    // one.
    void                         CreatePressureCache(double resolution, const T2DLtScale&) const;
    const StrokeDblCurveMetrics* GetPressureCache() const;
    TCCriticalSection&           GetCriticalSection() const { return cache->GetCriticalSection(); }

    double GetPressureAtParam(double t) const;
    double GetWidthAtParam(double t) const;
    double GetOpacityAtParam(double t) const;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    using Cache = StrokeDblCurveMetrics_Manager;

    static const TovixFields::List<CStroke_Pressure>& Fields();

    std::unique_ptr<T2DDblCurve> curve;
    Kernel::CPtr<Cache>          cache = Kernel::MakePtr<Cache>();
    double                       upper = 1, lower = 0, opacityScale = 1, widthScale = 1;
};

// What is left of a width or an opacity under a pressure; with a scale of 0, all of it
constexpr double GetPressureResponse(double pressure, double scale) { return 1 - (1 - pressure) * scale; }

} // namespace TovixGDI
