#pragma once

#include "src/colour/Colour.h"
#include "src/colour/ColourIds.h"

namespace TovixGDI {

// What the kinds that are a few plain numbers do alike. A kind gives Fields(), which are its properties and
// decide equality, and SerializeValue(), which follows the head both in archives and in metafile records.
template <class Kind, ColourRecord::Id recordId>
class ValueColour : public CColour {
public:
    std::unique_ptr<CColour> Clone() const override;

    bool EqualColourValue(const CColour*, TCIsEqualFlag::Type) const override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    using CColour::CColour;

private:
    const Kind& Self() const { return static_cast<const Kind&>(*this); }
    Kind&       Self() { return static_cast<Kind&>(*this); }
};

} // namespace TovixGDI
