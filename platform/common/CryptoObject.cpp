#include "platform/common/CryptoObject.h"

#include "platform/base/PerThread.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <array>
#include <bit>
#include <random>

TCCryptoObject::TCCryptoObject() {
    auto& source = PerThread<std::random_device>();
    id           = std::bit_cast<GUID>(std::array<uint32_t, 4>{source(), source(), source(), source()});
}

TCCryptoObject& TCCryptoObject::operator=(const TCCryptoObject& other) {
    id    = other.id;
    label = other.label;
    return *this;
}

void TCCryptoObject::Serialize(CArchive& archive) {
    TCFF::Serialize(archive, id);
    TCFF::Serialize(archive, label);
}

bool TCCryptoObject::GetProperties(IClassProperty* node) const {
    CP_SaveType(node, "id", id);
    CP_SaveTypeDefault(node, "label", label);
    return true;
}

bool TCCryptoObject::SetProperties(IClassProperty* node) {
    CP_LoadType(node, "id", id);
    CP_LoadTypeDefault(node, "label", label);
    return true;
}

void TCCryptoObjectManager::Register(TCCryptoObject* object) {
    Unregister(object);
    const std::lock_guard lock(mutex);
    if (object)
        objects.emplace_back(object->GetID(), object);
}

void TCCryptoObjectManager::Unregister(const TCCryptoObject* object) {
    const std::lock_guard lock(mutex);
    std::erase_if(objects, [&](const auto& entry) { return entry.second == object; });
}

TCCryptoObject* TCCryptoObjectManager::Find(const TCCryptoID& id) const {
    const std::lock_guard lock(mutex);
    for (auto entry = objects.rbegin(); entry != objects.rend(); ++entry)
        if (entry->first == id)
            return entry->second;
    return nullptr;
}
