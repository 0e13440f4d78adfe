// Which pixels of a picture count as transparent: those of a key colour, of a palette index, or both.
#pragma once

#include "platform/objects/Object.h"

#include <memory>

namespace TovixGDI {

class CTransparencyAttributes : public TCObject {
    TOVIX_CLASS(CTransparencyAttributes)
public:
    static const CTransparencyAttributes* GetNull();

    std::unique_ptr<CTransparencyAttributes> Clone() const {
        return std::make_unique<CTransparencyAttributes>(*this);
    }

    void Initialise() { *this = {}; }

    // Each puts its key in force.
    void SetTransparencyColour(COLORREF);
    void SetTransparencyIndex(BYTE);

    void SetIsTransparencyColourBased(bool inForce) { colourBased = inForce; }
    void SetIsTransparencyIndexBased(bool inForce) { indexBased = inForce; }

    COLORREF GetTransparencyColour() const { return keyColour; }
    BYTE     GetTransparencyIndex() const { return keyIndex; }
    bool     IsTransparencyColourBased() const { return colourBased; }
    bool     IsTransparencyIndexBased() const { return indexBased; }
    bool     IsTransparent() const { return colourBased || indexBased; }

    bool operator==(const CTransparencyAttributes&) const; // a key that is not in force does not count

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    COLORREF keyColour   = 0;
    bool     colourBased = false;
    BYTE     keyIndex    = 0;
    bool     indexBased  = false;
};

// The caller owns what is read.
CArchive& operator>>(CArchive&, CTransparencyAttributes*&);

} // namespace TovixGDI
