/*
 * Builds the entries from which line styles make their field lists, and defines the members of
 * PatternLineStyle. Each of those members except Clone and IsPatternEqual calls CLineStyle first
 * and then deals with the pattern through Kind::Fields(). Kind must be the class that derives from
 * the template, since the static_casts from the base rely on it. Numbers that are not finite are
 * turned away in both stored forms, property trees and archives.
 */
#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/lines/PatternLineStyle.h"

#include <cmath>
#include <random>

// What the field lists of the line styles share
namespace TovixGDI {

inline bool IsFinite(const double& value) { return std::isfinite(value); }

// For what a style scatters: another each time
inline int MakeSeed() {
    // One generator for each thread, so no lock is needed. Its numbers run from 1 to 2147483646:
    // they fit an int, and a seed is never 0 or negative.
    thread_local std::minstd_rand seeds(std::random_device{}());
    return int(seeds());
}

// A stored number that is none counts as absent.
template <class Class>
TovixFields::Field<Class, double> NumberField(double Class::*member, const char* key, double fallback) {
    return TovixFields::Field(member, key).Default(fallback).Valid(IsFinite);
}

// The same in archives
inline void SerializeNumber(CArchive& archive, double& value, double fallback) {
    TCFF::Serialize(archive, value);
    // Only loading replaces a value; storing must not change the object it writes.
    if (archive.IsLoading() && !IsFinite(value))
        value = fallback;
}

// An object that is absent or cannot be read leaves the one that was there, and the rest is still read.
template <class Class, class Pointer>
TovixFields::Field<Class, Pointer> ObjectField(Pointer Class::*member, const char* key) {
    return TovixFields::Field(member, key)
        .Stored([](IClassProperty* node, const char* name,
                   const Pointer& object) { return CP_SaveObject(node, name, object); },
                [](IClassProperty* node, const char* name, Pointer& object) {
        CP_LoadObject(node, name, object);
        return true;
        });
}

template <class Kind>
Kernel::CPtr<CLineStyle> PatternLineStyle<Kind>::Clone() const {
    return Kernel::MakePtr<Kind>(static_cast<const Kind&>(*this));
}

template <class Kind>
void PatternLineStyle<Kind>::SetMasked(const CLineStyle& source, DWORD mask) {
    // A source of another kind still gives the attributes of the base; only its pattern is passed
    // over.
    CLineStyle::SetMasked(source, mask);
    if (const auto* same = dynamic_cast<const Kind*>(&source))
        Kind::Fields().CopyMasked(static_cast<Kind&>(*this), *same, mask);
}

template <class Kind>
bool PatternLineStyle<Kind>::IsPatternEqual(const CLineStyle& other) const {
    const auto* same = dynamic_cast<const Kind*>(&other);
    return same && Kind::Fields().Equal(static_cast<const Kind&>(*this), *same);
}

template <class Kind>
bool PatternLineStyle<Kind>::IsStyleEqual(const CLineStyle& other) const {
    return CLineStyle::IsStyleEqual(other) && IsPatternEqual(other);
}

template <class Kind>
bool PatternLineStyle<Kind>::IsEqualMasked(const CLineStyle& other, DWORD mask) const {
    // The pattern counts as a whole: with Mask_Pattern set, styles of different kinds are unequal.
    return CLineStyle::IsEqualMasked(other, mask) && (!(mask & Mask_Pattern) || IsPatternEqual(other));
}

template <class Kind>
bool PatternLineStyle<Kind>::GetProperties(IClassProperty* node) const {
    return CLineStyle::GetProperties(node) && Kind::Fields().Save(node, static_cast<const Kind&>(*this));
}

template <class Kind>
bool PatternLineStyle<Kind>::SetProperties(IClassProperty* node) {
    return CLineStyle::SetProperties(node) && Kind::Fields().Load(node, static_cast<Kind&>(*this));
}

} // namespace TovixGDI
