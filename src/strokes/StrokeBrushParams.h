#pragma once

#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"

namespace TovixGDI {

class CPressureProfile;

// How a brush would like pressure to act. It lies in property trees only, never in archives.
class CStrokeBrushParams : public TCObject {
    TOVIX_CLASS(CStrokeBrushParams)
public:
    CStrokeBrushParams()                          = default;
    CStrokeBrushParams(const CStrokeBrushParams&) = default;
    virtual CStrokeBrushParams& operator=(const CStrokeBrushParams&);

    void ApplyTo(CPressureProfile&) const; // as its range and its two scales

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    double Min = 0, Max = 1, Width = 1, Opacity = 1;

private:
    static const TovixFields::List<CStrokeBrushParams>& Fields();
};

} // namespace TovixGDI
