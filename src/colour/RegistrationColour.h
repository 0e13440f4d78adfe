/*
 * Declares a colour with no data of its own, whose answers are constants. ValueColour still
 * provides copying, comparing and saving, with an empty value.
 */
#pragma once

#include "src/colour/ValueColour.h"

namespace TovixGDI {

// The colour of crop marks: it prints on every plate.
class CRegistrationColour : public ValueColour<CRegistrationColour, ColourRecord::Registration> {
    TOVIX_CLASS(CRegistrationColour)
public:
    bool IsRegistration() const override { return true; }
    bool IsCMYKPreferred() const override { return true; }
    bool IsSpotColour() const override { return true; }
    bool CanSetIsSpotColour() const override { return false; }

    DWORD GetUntintedRGB() const override { return 0; }
    // All four bytes are 255, full ink on each of the four process plates.
    DWORD GetUntintedKYMC() const override { return 0xFFFFFFFF; }
    // Ignored without a failed check, unlike in CRefColour and CTweenColour.
    void  SetRGB(DWORD) override {}
    void  Accept(CColourVisitor*) override;

protected:
    CString GetDisplayName() const override;

private:
    // Gives ValueColour access to the private Fields and SerializeValue.
    friend ValueColour;

    static const TovixFields::List<CRegistrationColour>& Fields();

    void SerializeValue(CArchive&) {} // its class says everything
};

} // namespace TovixGDI
