#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"

// The stored forms that the classes of this room share

namespace TovixGDI {

class CBitmap;

// A counted object, or null. Throws at one of another class.
template <class T>
void SerializeShared(CArchive& archive, Kernel::CPtr<T>& object) {
    if (archive.IsStoring())
        archive.WriteObject(object.get());
    else
        object = archive.ReadShared<T>();
}

// A DIB keeps no pixels in archives, so a copy is written for it.
void SerializeShared(CArchive&, Kernel::CPtr<CBitmap>&);

template <class T>
void SerializeSharedList(CArchive& archive, std::vector<Kernel::CPtr<T>>& objects) {
    if (archive.IsStoring())
        archive << DWORD(objects.size());
    else
        objects.assign(archive.ReadCount(sizeof(WORD)), nullptr);
    for (Kernel::CPtr<T>& object : objects)
        SerializeShared(archive, object);
}

// Objects that are held by value
template <class Item>
void SerializeItems(CArchive& archive, std::vector<Item>& items, size_t leastBytesEach) {
    if (archive.IsStoring())
        archive << DWORD(items.size());
    else
        items = std::vector<Item>(archive.ReadCount(leastBytesEach));
    for (Item& item : items)
        item.Serialize(archive);
}

template <class Item>
bool SaveItems(IClassProperty* node, const std::vector<Item>& items) {
    for (const Item& item : items)
        if (!item.GetProperties(node->AddProperty(IClassProperty::ITEM_TAG)))
            return false;
    return true;
}

// One that cannot be read keeps its place.
template <class Item>
bool LoadItems(IClassProperty* node, std::vector<Item>& items) {
    items.clear();
    for (IClassProperty* child : node->GetChildren(IClassProperty::ITEM_TAG))
        items.emplace_back().SetProperties(child);
    return true;
}

} // namespace TovixGDI
