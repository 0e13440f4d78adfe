#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

// Hue in degrees; saturation and lightness 0 to 1
class CHSLColour : public CColour {
    TOVIX_CLASS(CHSLColour)
public:
    CHSLColour() = default;
    CHSLColour(double degrees, double sat, double lum, CString colourName = {}, short colourTint = 0);
    explicit CHSLColour(DWORD rgb, CString colourName = {}, short colourTint = 0);

    virtual double GetHue() const { return hue; }
    virtual double GetSat() const { return saturation; }
    virtual double GetLum() const { return lightness; }
    void           Set(double degrees, double sat, double lum);

    // Round the colour wheel, whatever the interpolater prefers
    std::unique_ptr<CHSLColour> MakeHueTween(const CHSLColour& end, const TCInterpolater&,
                                             short             tweenTint) const;

    std::unique_ptr<CColour> MakeTween(const CColour* other, const TCInterpolater*) const override;
    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override;
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override;
    bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;
    void  Accept(CColourVisitor*) override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CString GetDisplayName() const override;

private:
    static const fields::List<CHSLColour>& Fields();

    void SerializeValue(CArchive&);

    double hue        = 0;
    double saturation = 0;
    double lightness  = 0;
};

} // namespace TovixGDI
