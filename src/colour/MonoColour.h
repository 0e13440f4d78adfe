#pragma once

#include "src/colour/ValueColour.h"

namespace TovixGDI {

// A grey level, 0 black to 255 white. Transparencies keep their opacities in these.
class CMonoColour : public ValueColour<CMonoColour, ColourRecord::Mono> {
    TOVIX_CLASS(CMonoColour)
public:
    CMonoColour() = default;
    explicit CMonoColour(BYTE level, int colourTint = 0);
    explicit CMonoColour(const CColour&); // its grey level and nothing else

    BYTE         GetValue() const { return value; }
    virtual void SetMono(BYTE level) { value = level; }
    BYTE         GetIntensity() const override { return value; } // whatever the tint

    std::unique_ptr<CColour> MakeTween(const CColour* other, const TCInterpolater*) const override;

    DWORD GetUntintedRGB() const override { return RGB(value, value, value); }
    DWORD GetUntintedKYMC() const override { return 255u - value; }
    void  SetRGB(DWORD rgb) override;
    void  Accept(CColourVisitor*) override;

protected:
    CString GetDisplayName() const override;

private:
    friend ValueColour;

    static const TovixFields::List<CMonoColour>& Fields();

    void SerializeValue(CArchive&);

    BYTE value = 0;
};

} // namespace TovixGDI
