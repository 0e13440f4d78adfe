#pragma once

#include "platform/geometry/Curve.h"
#include "platform/objects/FieldsFwd.h"

#include <memory>

namespace TovixGDI {

// How a line varies along its length, as under a pressure-sensitive pen. The curve's x runs from 0 at the
// line's start to 1 at its end, its y is the pressure p. With W = scale width * (upper - lower) the width
// factor is upper - W + W p; the opacity likewise. It lies in property trees only, never in archives.
class CPressureProfile : public TCObject {
    TOVIX_CLASS(CPressureProfile)
public:
    CPressureProfile() = default;
    CPressureProfile(std::unique_ptr<T2DDblCurve> profile, CString label);
    CPressureProfile(const CPressureProfile&);

    virtual CPressureProfile& operator=(const CPressureProfile&);
    virtual bool              operator==(const CPressureProfile&) const;

    const T2DDblCurve* GetProfile() const { return profile.get(); }
    T2DDblCurve*       GetProfile() { return profile.get(); }
    void               SetProfile(const T2DDblCurve*); // keeps a copy; null clears

    const CString& GetLabel() const { return label; }
    const double&  GetRangeUpper() const { return rangeUpper; }
    const double&  GetRangeLower() const { return rangeLower; }
    const double&  GetScaleOpacity() const { return scaleOpacity; }
    const double&  GetScaleWidth() const { return scaleWidth; }
    void           SetLabel(const CString& value) { label = value; }
    void           SetRangeUpper(double value) { rangeUpper = value; }
    void           SetRangeLower(double value) { rangeLower = value; }
    void           SetScaleOpacity(double value) { scaleOpacity = value; }
    void           SetScaleWidth(double value) { scaleWidth = value; }

    // Constant by contract: what varies is read from the curve itself.
    double GetWidthAtParam(double) const { return 1; }
    double GetPressureAtParam(double) const { return 1; }
    double GetOpacityAtParam(double) const { return 1; }

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CPressureProfile>& Fields();

    std::unique_ptr<T2DDblCurve> profile;
    double                       rangeUpper   = 1;
    double                       rangeLower   = 0;
    double                       scaleOpacity = 1;
    double                       scaleWidth   = 1;
    CString                      label;
};

} // namespace TovixGDI
