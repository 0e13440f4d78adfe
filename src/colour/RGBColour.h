/*
 * Declares a colour whose only data of its own is one RGB number; ValueColour supplies copying,
 * comparing and saving, and calls back into the private members here.
 */
#pragma once

#include "src/colour/ValueColour.h"

namespace TovixGDI {

class CRGBColour : public ValueColour<CRGBColour, ColourRecord::Rgb> {
    TOVIX_CLASS(CRGBColour)
public:
    CRGBColour() = default; // black
    explicit CRGBColour(DWORD rgb, CString colourName = {}, short colourTint = 0, short opacity = opaque);

    DWORD GetUntintedRGB() const override { return value; }
    DWORD GetUntintedKYMC() const override;
    // Name, tint and opacity stay as they are.
    void  SetRGB(DWORD rgb) override { value = rgb; }
    void  Accept(CColourVisitor*) override;

protected:
    CString GetDisplayName() const override;

private:
    // ValueColour calls Fields and SerializeValue, which are private here.
    friend ValueColour;

    static const TovixFields::List<CRGBColour>& Fields();

    void SerializeValue(CArchive&);

    DWORD value = 0;
};

} // namespace TovixGDI
