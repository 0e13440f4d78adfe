#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

class CRGBColour : public CColour {
    TOVIX_CLASS(CRGBColour)
public:
    CRGBColour() = default; // black
    explicit CRGBColour(DWORD rgb, CString colourName = {}, short colourTint = 0, short opacity = opaque);

    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override { return value; }
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override { value = rgb; }
    bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;
    void  Accept(CColourVisitor*) override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CString GetDisplayName() const override;

private:
    DWORD value = 0;
};

} // namespace TovixGDI
