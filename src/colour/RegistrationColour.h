#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

// The colour of crop marks: it prints on every plate.
class CRegistrationColour : public CColour {
    TOVIX_CLASS(CRegistrationColour)
public:
    bool IsRegistration() const override { return true; }
    bool IsCMYKPreferred() const override { return true; }
    bool IsSpotColour() const override { return true; }
    bool CanSetIsSpotColour() const override { return false; }

    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override { return 0; }
    DWORD GetUntintedKYMC() const override { return 0xFFFFFFFF; }
    void  SetRGB(DWORD) override {}
    bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;
    void  Accept(CColourVisitor*) override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;

protected:
    CString GetDisplayName() const override;
};

} // namespace TovixGDI
