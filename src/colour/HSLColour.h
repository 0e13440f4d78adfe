#pragma once

#include "src/colour/ValueColour.h"

namespace TovixGDI {

// Hue in degrees; saturation and lightness 0 to 1
class CHSLColour : public ValueColour<CHSLColour, ColourRecord::Hsl> {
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

    DWORD GetUntintedRGB() const override;
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override;
    void  Accept(CColourVisitor*) override;

protected:
    CString GetDisplayName() const override;

private:
    friend ValueColour;

    static const TovixFields::List<CHSLColour>& Fields();

    void SerializeValue(CArchive&);

    double hue        = 0;
    double saturation = 0;
    double lightness  = 0;
};

} // namespace TovixGDI
