#pragma once

#include "src/colour/Colour.h"

#include <map>

namespace TovixGDI {

// Colours for metafiles to be drawn in, in place of certain RGB values. Only the low 24 bits of a key count.
class CColourMapper : public TCObject {
    TOVIX_CLASS(CColourMapper)
public:
    using Map = std::map<DWORD, std::unique_ptr<CColour>>; // no colour is null

    CColourMapper() = default;
    CColourMapper(const CColourMapper&);
    CColourMapper& operator=(const CColourMapper&);

    virtual std::unique_ptr<CColourMapper> Clone() const;

    virtual void PushBack(DWORD rgb, const CColour*); // keeps a copy; null removes the entry
    bool         LookupRGBColour(DWORD rgb, const CColour*& replacement) const; // it stays the mapper's
    const Map&   GetEntries() const { return entries; }
    int          GetCount() const { return int(entries.size()); }
    void         RemoveAll() { entries.clear(); }

    // Takes the other's colours for the keys that both have. True: their keys are not the same.
    bool Merge(const CColourMapper* other);

    bool IsDefault() const; // every value stands for itself
    bool IsEqual(const CColourMapper&, TCIsEqualFlag::Type = TCIsEqualFlag::Normal) const;
    bool operator==(const CColourMapper& other) const { return IsEqual(other); }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    void Put(DWORD rgb, std::unique_ptr<CColour>);

    Map entries;
};

// Throws when the archive holds an object of another class there. The caller owns the mapper.
CArchive& operator>>(CArchive&, CColourMapper*&);

} // namespace TovixGDI
