/*
 * Keeps a sorted map from 24-bit RGB keys to colours that it owns, and copies, compares, merges,
 * stores and loads it. New entries come in through Put, which cuts the key to 24 bits and lets no
 * null colour in; cloning and comparing rely on that and do not test for null. Archives and
 * properties hold pairs of key and colour, which loading hands to Put as well.
 */
#include "src/colour/ColourMapper.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourIds.h"
#include "src/colour/RGBColour.h"

#include <algorithm>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CColourMapper, nullptr, colourClassSchema)

static DWORD KeyOf(DWORD rgb) { return rgb & 0xFFFFFF; }

CColourMapper::CColourMapper(const CColourMapper& other) {
    for (const auto& [key, colour] : other.entries)
        Put(key, colour->Clone());
}

CColourMapper& CColourMapper::operator=(const CColourMapper& other) {
    // The copy is complete before entries is replaced, so self-assignment works, and a Clone that
    // throws leaves the old entries.
    entries = std::move(CColourMapper(other).entries);
    return *this;
}

std::unique_ptr<CColourMapper> CColourMapper::Clone() const { return std::make_unique<CColourMapper>(*this); }

// Replacing or erasing destroys the old colour, and pointers from LookupRGBColour to it end with
// it.
void CColourMapper::Put(DWORD rgb, std::unique_ptr<CColour> colour) {
    if (colour)
        entries[KeyOf(rgb)] = std::move(colour);
    else
        entries.erase(KeyOf(rgb));
}

void CColourMapper::PushBack(DWORD rgb, const CColour* colour) {
    Put(rgb, colour ? colour->Clone() : nullptr);
}

bool CColourMapper::LookupRGBColour(DWORD rgb, const CColour*& replacement) const {
    const auto found = entries.find(KeyOf(rgb));
    if (found == entries.end())
        return false;
    replacement = found->second.get();
    return true;
}

bool CColourMapper::Merge(const CColourMapper* other) {
    if (!other)
        return !entries.empty();
    bool keysDiffer = GetCount() != other->GetCount();
    // PushBack replaces the colour of a key that exists, so the loop's iterators stay valid. With
    // keys 1, 2 here and 2, 3 there the counts agree, but 1 is not found and the result is true.
    for (const auto& entry : entries) {
        if (const CColour * colour; other->LookupRGBColour(entry.first, colour))
            PushBack(entry.first, colour);
        else
            keysDiffer = true;
    }
    return keysDiffer;
}

bool CColourMapper::IsDefault() const {
    // An empty map passes. A colour of another class fails even if its RGB equals the key.
    return std::ranges::all_of(entries, [](const auto& entry) {
        return dynamic_cast<const CRGBColour*>(entry.second.get()) && entry.second->GetRGB() == entry.first;
    });
}

bool CColourMapper::IsEqual(const CColourMapper& other, TCIsEqualFlag::Type flag) const {
    // Both maps are sorted by key, so entries can be compared in step.
    return std::ranges::equal(entries, other.entries, [flag](const auto& a, const auto& b) {
        return a.first == b.first && a.second->IsEqual(*b.second, flag);
    });
}

void CColourMapper::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    if (archive.IsStoring()) {
        archive << int32_t(entries.size());
        for (const auto& [key, colour] : entries) {
            archive << key;
            archive.WriteOwned(colour.get());
        }
        return;
    }
    constexpr size_t leastEntryBytes = sizeof(DWORD) + sizeof(WORD); // a key and the tag of an object
    for (DWORD left = archive.ReadCount(leastEntryBytes); left > 0; --left) {
        DWORD key;
        archive >> key;
        Put(key, archive.ReadOwned<CColour>());
    }
}

bool CColourMapper::GetProperties(IClassProperty* node) const {
    // An empty map is written only if defaults are asked for. SetProperties clears first, so a
    // missing node reads as an empty map.
    if (entries.empty() && !node->GetSaveDefaults())
        return true;
    IClassProperty* map = node->AddProperty("map");
    for (const auto& [key, colour] : entries) {
        IClassProperty* item = map->AddProperty(IClassProperty::ITEM_TAG);
        CP_SaveType(item->AddProperty(IClassProperty::FIRST_TAG), IClassProperty::VALUE_TAG, key);
        CP_SaveObject(item, IClassProperty::SECOND_TAG, colour);
    }
    return true;
}

// An item whose key or colour cannot be read is left out.
bool CColourMapper::SetProperties(IClassProperty* node) {
    entries.clear();
    const IClassProperty* map = node->GetChild("map");
    if (!map)
        return true;
    for (IClassProperty* item : map->GetChildren(IClassProperty::ITEM_TAG)) {
        const IClassProperty*    first = item->GetChild(IClassProperty::FIRST_TAG);
        DWORD                    key   = 0;
        std::unique_ptr<CColour> colour;
        if (first && CP_LoadType(first, IClassProperty::VALUE_TAG, key) &&
            CP_LoadObject(item, IClassProperty::SECOND_TAG, colour))
            Put(key, std::move(colour));
    }
    return true;
}

CArchive& operator>>(CArchive& archive, CColourMapper*& mapper) {
    mapper = archive.ReadOwned<CColourMapper>().release();
    return archive;
}

} // namespace TovixGDI
