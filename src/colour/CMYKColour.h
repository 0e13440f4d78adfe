/*
 * Declares the colour kind whose value is a packed word of inks, with an RGB word kept in step
 * with it. Change the value through SetKYMC or SetRGB, because a direct write to one field leaves
 * the other behind.
 */
#pragma once

#include "src/colour/ValueColour.h"

namespace TovixGDI {

class CCMYKColour : public ValueColour<CCMYKColour, ColourRecord::Cmyk> {
    TOVIX_CLASS(CCMYKColour)
public:
    CCMYKColour() = default; // no ink
    explicit CCMYKColour(DWORD kymc, CString colourName = {}, short colourTint = 0);

    void SetKYMC(DWORD kymc);
    bool IsCMYKPreferred() const override { return true; }

    DWORD GetUntintedRGB() const override { return shown; }
    DWORD GetUntintedKYMC() const override { return value; }
    void  SetRGB(DWORD rgb) override;
    void  Accept(CColourVisitor*) override;

    bool SetProperties(IClassProperty*) override;

protected:
    CString GetDisplayName() const override;

private:
    // Lets the base template reach the private members of this class.
    friend ValueColour;

    static const TovixFields::List<CCMYKColour>& Fields();

    void SerializeValue(CArchive&);

    // Cyan is in the highest byte and black in the lowest; 0 is bare paper, which matches the
    // white below.
    DWORD value = 0;
    DWORD shown = 0xFFFFFF; // the inks as RGB, or the RGB from which they were made
};

} // namespace TovixGDI
