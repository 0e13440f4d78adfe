#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/lines/LineStyle.h"

// What the field lists of the line styles share
namespace TovixGDI {

inline bool IsFinite(const double& value) { return std::isfinite(value); }

// A stored number that is none counts as absent.
template <class Class>
fields::Field<Class, double> NumberField(double Class::*member, const char* key, double fallback) {
    return fields::Field(member, key).Default(fallback).Valid(IsFinite);
}

// The same in archives
inline void SerializeNumber(CArchive& archive, double& value, double fallback) {
    TCFF::Serialize(archive, value);
    if (archive.IsLoading() && !IsFinite(value))
        value = fallback;
}

// An object that is absent or cannot be read leaves the one that was there, and the rest is still read.
template <class Class, class Pointer>
fields::Field<Class, Pointer> ObjectField(Pointer Class::*member, const char* key) {
    return fields::Field(member, key)
        .Stored([](IClassProperty* node, const char* name,
                   const Pointer& object) { return CP_SaveObject(node, name, object); },
                [](IClassProperty* node, const char* name, Pointer& object) {
                    CP_LoadObject(node, name, object);
                    return true;
                });
}

// A kind's own fields against those of a style of any kind
template <class Kind>
bool AreFieldsEqual(const fields::List<Kind>& list, const Kind& style, const CLineStyle& other) {
    const auto* same = dynamic_cast<const Kind*>(&other);
    return same && list.Equal(style, *same);
}

template <class Kind>
void CopyFieldsMasked(const fields::List<Kind>& list, Kind& style, const CLineStyle& source, DWORD mask) {
    if (const auto* same = dynamic_cast<const Kind*>(&source))
        list.CopyMasked(style, *same, mask);
}

} // namespace TovixGDI
