#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

class CCMYKColour : public CColour {
    TOVIX_CLASS(CCMYKColour)
public:
    CCMYKColour() = default; // no ink
    explicit CCMYKColour(DWORD kymc, CString colourName = {}, short colourTint = 0);

    void SetKYMC(DWORD kymc);
    bool IsCMYKPreferred() const override { return true; }

    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override { return shown; }
    DWORD GetUntintedKYMC() const override { return value; }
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
    void SerializeValue(CArchive&);

    DWORD value = 0;
    DWORD shown = 0xFFFFFF; // the inks as RGB, or the RGB from which they were made
};

} // namespace TovixGDI
