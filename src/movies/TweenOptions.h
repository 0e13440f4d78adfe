#pragma once

#include "platform/geometry/Curve.h"
#include "platform/objects/FieldsFwd.h"

#include <array>

namespace TovixGDI {

// How an object gets from one keyframe to the next
class CTweenOptions : public TCObject {
    TOVIX_CLASS(CTweenOptions)
public:
    enum FlashTweenEnvelope : int {
        Envelope_Position,
        Envelope_Spare, // kept for the host
        Envelope_Scale,
        Envelope_Rotation,
        Envelope_Skew,
        Envelope_Colour,
        Envelope_Alpha,
        Envelope_Count,
        Envelope_All
    };

    CTweenOptions();

    bool operator==(const CTweenOptions&) const;

    // x is the share of the time, y the share of the change; at first a straight line. For all at once: their
    // common one, or else that line.
    T2DDblCurve GetTweenEnvelope(FlashTweenEnvelope) const;
    void        SetTweenEnvelope(FlashTweenEnvelope, const T2DDblCurve&);

    bool GetAutoRotation() const { return autoRotation; } // it turns clockwise where that is the shorter way
    bool GetClockwise() const { return clockwise; }
    bool GetPathRotate() const { return pathRotate; } // it turns with its path
    bool GetObeyCamera() const { return obeyCamera; }
    bool GetNatural() const { return natural; } // these two are only kept
    bool GetTemporal() const { return temporal; }

    void SetAutoRotation(bool on) { autoRotation = on; }
    void SetClockwise(bool on) { clockwise = on; }
    void SetPathRotate(bool on) { pathRotate = on; }
    void SetObeyCamera(bool on) { obeyCamera = on; }
    void SetNatural(bool on) { natural = on; }
    void SetTemporal(bool on) { temporal = on; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CTweenOptions>& Fields();

    std::array<T2DDblCurve, Envelope_Count> envelopes;

    bool autoRotation = true, clockwise = false, natural = true, temporal = true, pathRotate = false,
         obeyCamera = true;
};

} // namespace TovixGDI
