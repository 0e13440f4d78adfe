// The stored forms that records share; for the sources of this room only. Reading never stops at a bad key.
#pragma once

#include "platform/objects/Fields.h"
#include "src/metafile/MetafileRecord.h"

namespace TovixGDI {

template <class Kind>
std::unique_ptr<TMetafileRecord> RecordKind<Kind>::CloneRecord() const {
    // Copies the members, so the clone shares pens, brushes and edges with the original. That
    // works because records replace these and never change them. The cast needs Kind to derive
    // from RecordKind<Kind>.
    return std::make_unique<Kind>(static_cast<const Kind&>(*this));
}

template <class Kind>
bool RecordKind<Kind>::GetProperties(IClassProperty* node) const {
    // Base and kind write to the same node, so a kind must not reuse a key of the base such as
    // "Pen" or "FillMode".
    return TMetafileRecord::GetProperties(node) && Kind::Fields().Save(node, static_cast<const Kind&>(*this));
}

template <class Kind>
bool RecordKind<Kind>::SetProperties(IClassProperty* node) {
    return TMetafileRecord::SetProperties(node) && Kind::Fields().Load(node, static_cast<Kind&>(*this));
}

// The explicit instantiation is needed because the members of RecordKind are defined in this
// header, which other rooms do not include. The field list may be empty.
#define TOVIX_RECORD_IMPL(Kind, ...)                                                                         \
    TOVIX_CLASS_IMPL(Kind, nullptr, 1)                                                                       \
    const TovixFields::List<Kind>& Kind::Fields() {                                                          \
        using TovixFields::Field;                                                                            \
        static const TovixFields::List<Kind> list{__VA_ARGS__};                                              \
        return list;                                                                                         \
    }                                                                                                        \
    template class RecordKind<Kind>;

// An attribute; older files have a child with an item for each value.
template <class Array>
bool LoadArray(IClassProperty* node, const char* key, Array& values) {
    if (CP_LoadType(node, key, values))
        return true;
    // The failed attempt may have left values behind. With neither attribute nor child the array
    // ends up empty, which still counts as success.
    values.clear();
    // The element is added before it is read, so an unreadable item still takes up its place. Were
    // the second of three skipped, the third would move to index 1 and, among fill modes, apply to
    // the wrong area.
    if (const IClassProperty* list = node->GetChild(key))
        for (const IClassProperty* item : list->GetChildren(IClassProperty::ITEM_TAG))
            CP_LoadType(item, IClassProperty::VALUE_TAG, values.emplace_back());
    return true;
}

template <class Class, class Array>
TovixFields::Field<Class, Array> ArrayField(Array Class::*member, const char* key) {
    return TovixFields::Field(member, key).Always().Stored(nullptr, LoadArray<Array>);
}

enum class IfUnreadable { Forget, Keep };

// A child with the object's class
template <IfUnreadable rule = IfUnreadable::Forget, class Class, class Pointer>
TovixFields::Field<Class, Pointer> ChildField(Pointer Class::*member, const char* key) {
    // Answers true even for an unreadable child, so that the remaining fields still load. The rule
    // only decides whether the pointer is cleared.
    const auto load = [](IClassProperty* node, const char* name, Pointer& object) {
        if (!CP_LoadObject(node, name, object) && rule == IfUnreadable::Forget)
            object = nullptr;
        return true;
    };
    return TovixFields::Field(member, key).Stored(nullptr, load);
}

} // namespace TovixGDI
