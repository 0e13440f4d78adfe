#pragma once

#include "platform/common/NamedColours.h"
#include "src/colour/Colour.h"

namespace TovixGDI {

// A colour out of a swatch book. When it is loaded, the host's palettes (TCPantonePalettes) have the last
// word on its values.
class CPantoneColour : public CColour, public TCPantoneColour {
    TOVIX_CLASS(CPantoneColour)
public:
    CPantoneColour() = default;
    explicit CPantoneColour(const TCPantoneColour&);
    CPantoneColour& operator=(const TCPantoneColour&);

    // Refused, with a failed check: values come from a swatch, which the host picks.
    CPantoneColour(WORD, WORD, WORD, const CString& name, short tint);
    virtual void Set(WORD, WORD, WORD);
    int          Pick(void* window);

    virtual bool IsProcess() const { return !spot; }
    bool         IsCMYKPreferred() const override { return process; }
    bool         CanSetIsSpotColour() const override { return false; }

    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override;
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override; // refused: the values come from the swatch
    bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;
    void  Accept(CColourVisitor*) override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    static void SerializeData(CArchive&); // three words of both forms that no longer mean anything

protected:
    DWORD _GetRGB(const CGDIColourTransform*) const override;
    DWORD _GetKYMC(const CGDIColourTransform*) const override;

private:
    void LookUpSwatch();
};

} // namespace TovixGDI
