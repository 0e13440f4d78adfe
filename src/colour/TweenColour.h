#pragma once

#include "platform/common/Interpolater.h"
#include "src/colour/Colour.h"

namespace TovixGDI {

// A blend that keeps both its ends, so that it follows them when they are linked to a palette.
// Until it has ends and an interpolater it is black and has no ink.
class CTweenColour : public CColour {
    TOVIX_CLASS(CTweenColour)
public:
    CTweenColour() = default;
    CTweenColour(const TCInterpolater& place, const CColour& from, const CColour& to);
    CTweenColour(const CTweenColour&);
    CTweenColour& operator=(const CTweenColour&);

    const CColour*        GetFirst() const { return first.get(); }
    const CColour*        GetLast() const { return last.get(); }
    const TCInterpolater* GetInterpolater() const { return interpolater.get(); }

    bool IsGDIColour() const override;
    bool IsLinked() const override;
    bool IsCMYKPreferred() const override;
    bool IsSpotColour() const override;
    bool CanSetIsSpotColour() const override { return false; }

    std::unique_ptr<CColour> NewAsUnlinked() const override;
    std::unique_ptr<CColour> Clone() const override;

    DWORD GetUntintedRGB() const override;
    DWORD GetUntintedKYMC() const override;
    void  SetRGB(DWORD rgb) override; // refused
    bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;
    void  Accept(CColourVisitor*) override;

    virtual void ContentsAccept(CColourVisitor*);

    // A metafile gets a plain colour of the same look.
    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CString GetDisplayName() const override;

private:
    bool IsComplete() const { return interpolater && first && last; }
    bool IsBetweenTints() const;
    bool EitherEnd(bool (CColour::*question)() const) const;

    Kernel::CPtr<TCInterpolater> interpolater;
    std::unique_ptr<CColour>     first;
    std::unique_ptr<CColour>     last;
};

} // namespace TovixGDI
