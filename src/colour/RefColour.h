#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

// Stands for another colour, such as an entry of the document's palette, with a tint of its own on top.
// The host derives from it and supplies GetRefColour, Clone and EqualColourValue.
class CRefColour : public CColour {
    TOVIX_CLASS(CRefColour)
public:
    virtual const CColour* GetRefColour() const = 0; // null: the link is broken

    const CColour* GetColour() const override { return GetRefColour(); }
    bool           IsLinked() const override { return true; }
    bool           IsGDIColour() const override { return false; }
    bool           IsCMYKPreferred() const override;
    bool           IsSpotColour() const override;
    bool           CanSetIsSpotColour() const override { return !GetRefColour(); }
    bool           IsReallyKindOf(const CRuntimeClass*) const override;
    bool           EqualColour(const CColour*) const override;
    CString        GetColourName() const override;

    std::unique_ptr<CColour> NewAsUnlinked() const override; // null when the link is broken

    DWORD GetUntintedRGB() const override;
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override; // refused
    void  Accept(CColourVisitor*) override;

    // The link is the host's to store. A metafile gets a plain colour of the same look.
    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CRefColour() = default;
    explicit CRefColour(CString colourName, short colourTint = 0);

    CString              GetDisplayName() const override;
    const CRuntimeClass* GetRealRuntimeClass() const override;
};

} // namespace TovixGDI
