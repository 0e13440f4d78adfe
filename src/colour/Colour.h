#pragma once

#include "platform/common/Values.h"
#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"
#include "src/colour/ColOrder.h"

#include <concepts>
#include <memory>

class TCInterpolater;

namespace TovixGDI {

class CColourVisitor;
class CGDIArchive;
class CGDIColourTransform;

// A document's colour: a value of some kind, with a name, a tint and an opacity. Devices ask it for a packed
// word, through a colour transform or, without one, through the CMYK mapper.
// Any number of threads may read one colour at a time.
class CColour : public TCObject {
    TOVIX_CLASS(CColour)
public:
    static constexpr short opaque        = 255;
    static constexpr int   noSchemeIndex = -1;

    virtual std::unique_ptr<CColour> Clone() const = 0;
    virtual std::unique_ptr<CColour> CloneGDI() const;      // a colour that devices can use as it is
    virtual std::unique_ptr<CColour> NewAsUnlinked() const; // one that depends on no other colour

    // The spot colour that a colour of the palette stands for, in its tint; null: it is none
    std::unique_ptr<CColour> GetLinkedSpot() const;

    // The colour at the interpolater's place between this one and the other; null when either is missing
    virtual std::unique_ptr<CColour> MakeTween(const CColour* other, const TCInterpolater*) const;

    // Tinted values
    DWORD        GetRGB(const CGDIColourTransform* = nullptr) const;
    DWORD        GetBGR(const CGDIColourTransform* = nullptr) const;
    DWORD        GetKYMC(const CGDIColourTransform* = nullptr) const;
    DWORD        GetCMYK(const CGDIColourTransform* = nullptr) const;
    DWORD        Get(ColOrder::Ord, const CGDIColourTransform* = nullptr) const;
    virtual BYTE GetIntensity() const; // the grey level

    // The value before the tint
    virtual DWORD GetUntintedRGB() const  = 0;
    virtual DWORD GetUntintedKYMC() const = 0;
    virtual void  SetRGB(DWORD rgb)       = 0;

    // Per cent: -100 is black, 100 is white. On its own plate a spot colour gets no darker than its full ink:
    // what is below 0 prints there as 0.
    short GetTint() const { return tint; }
    void  SetTint(short percent) { tint = percent; }

    short GetAlpha() const { return alpha; }
    void  SetAlpha(short opacity) { alpha = opacity; }

    // The place in the host's colour scheme
    int  GetSchemeIndex() const { return schemeIndex; }
    void SetSchemeIndex(int index) { schemeIndex = index; }

    // A colour without a name goes by a text made of its value.
    CString         GetName() const;
    virtual CString GetColourName() const;
    CString         GetNameWithTint() const;
    const CString&  GetRealName() const { return name; }
    void            SetName(const CString&);

    virtual bool IsRegistration() const { return false; }  // prints on every plate
    virtual bool IsCMYKPreferred() const { return false; } // defined in inks
    virtual bool IsLinked() const { return false; }        // depends on other colours
    virtual bool IsGDIColour() const { return true; }      // devices can use it as it is
    virtual bool IsGray() const;

    // A spot colour prints on a plate of its own.
    virtual bool IsSpotColour() const { return spot; }
    virtual bool CanSetIsSpotColour() const { return true; }
    virtual void SetIsSpotColour(bool isSpot) { spot = isSpot; }

    // A device colour has been through colour management already. Copies lose the mark.
    virtual bool IsDeviceCol() const { return device; }
    virtual void SetDeviceCol() { device = true; }

    // References answer for the colour they stand for.
    virtual const CColour* GetColour() const { return this; }
    virtual bool           IsReallyKindOf(const CRuntimeClass* kind) const { return IsKindOf(kind); }

    // Name, tint, alpha, spot flag and value
    bool IsEqual(const CColour&, TCIsEqualFlag::Type = TCIsEqualFlag::Normal) const;
    bool operator==(const CColour& other) const { return IsEqual(other); }

    // The value alone; EqualColour looks through references.
    virtual bool  EqualColourValue(const CColour*, TCIsEqualFlag::Type) const = 0;
    virtual bool  EqualColour(const CColour*) const;
    virtual DWORD GetHash() const;

    // Is one colour the other one, lightened? The amount runs from 0 for the same colour towards 255 for
    // white; for inks from 255 for the same colour towards 0. A false answer leaves it alone.
    virtual bool IsAShadeOf(const CColour* other, int* amount = nullptr) const;
    bool         HasAShadeOf(BYTE red, BYTE green, BYTE blue, int* amount = nullptr) const;
    bool         HasAShadeOf(BYTE cyan, BYTE magenta, BYTE yellow, BYTE black, int* amount = nullptr) const;
    static bool  AIsAShadeOfB(BYTE a0, BYTE a1, BYTE a2, BYTE b0, BYTE b1, BYTE b2, int* amount = nullptr);

    static BYTE  GetTintedColour(BYTE channel, int tint);
    static DWORD GetTintedRGB(DWORD rgb, int tint);
    static DWORD GetTintedKYMC(DWORD kymc, int tint);
    static short CombineTints(short first, short onTop);

    // As for the pixels of a picture: greys get no special treatment.
    static DWORD BGRtoCMYK(DWORD bgr, const CGDIColourTransform* = nullptr);
    static DWORD CMYKtoBGR(DWORD cmyk, const CGDIColourTransform* = nullptr);

    virtual void Accept(CColourVisitor*);

    // Archives and metafiles keep name and tint; only property trees keep alpha and flags as well.
    void         Serialize(CArchive&) override;
    virtual void SerializeMetaFile(CGDIArchive*);
    bool         GetProperties(IClassProperty*) const override;
    bool         SetProperties(IClassProperty*) override;

protected:
    CColour() = default;
    explicit CColour(CString colourName, short colourTint = 0, short opacity = opaque);
    CColour(const CColour&);
    CColour& operator=(const CColour&); // keeps its own device mark and scheme index

    // The tinted value in the model in which the colour is not defined
    virtual DWORD _GetRGB(const CGDIColourTransform*) const;
    virtual DWORD _GetKYMC(const CGDIColourTransform*) const;

    virtual CString              GetDisplayName() const { return {}; }
    virtual const CRuntimeClass* GetRealRuntimeClass() const { return GetRuntimeClass(); }

    // An RGB or CMYK colour of the present value and tint
    std::unique_ptr<CColour> MakePlainColour() const;

    // In every kind's stored form, what comes before its own fields
    int  SerializeHead(CArchive&, int schema = 0); // answers the schema in force
    void SerializeRecordHead(CGDIArchive*, int recordId);

    // For kinds that have no record of their own
    void WritePlainRecord(CGDIArchive*) const;

    // The other colour, if it is of exactly this one's class
    template <class Kind>
    const Kind* AsSameKind(const CColour* other) const {
        const bool same = other && other->GetRuntimeClass() == GetRuntimeClass();
        return same ? static_cast<const Kind*>(other) : nullptr;
    }

    CString name;
    short   tint        = 0;
    short   alpha       = opaque;
    bool    spot        = false;
    bool    device      = false;
    int     schemeIndex = noSchemeIndex;

private:
    friend class CRefColour; // asks another colour the protected questions

    static const TovixFields::List<CColour>& Fields();
};

// Throws when the archive holds an object of another class there. The caller owns the colour.
template <std::derived_from<CArchive> Archive, std::derived_from<CColour> Kind>
Archive& operator>>(Archive& archive, Kind*& colour) {
    colour = archive.template ReadOwned<Kind>().release();
    return archive;
}

} // namespace TovixGDI
