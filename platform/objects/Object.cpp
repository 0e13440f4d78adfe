#include "platform/objects/Object.h"

#include <algorithm>
#include <unordered_map>

namespace {

// Written before main only, so it needs no lock.
std::unordered_map<std::string_view, const CRuntimeClass*>& GetClasses() {
    static std::unordered_map<std::string_view, const CRuntimeClass*> classes;
    return classes;
}

} // namespace

CRuntimeClass::CRuntimeClass(const char* name, WORD schema, bool anySchema, const CRuntimeClass* baseClass,
                             CObject* (*creator)())
    : m_lpszClassName(name), m_wSchema(schema), versionable(anySchema), base(baseClass), create(creator) {
    GetClasses().emplace(name, this);
}

CObject* CRuntimeClass::CreateObject() const { return create ? create() : nullptr; }

bool CRuntimeClass::IsDerivedFrom(const CRuntimeClass* other) const {
    return this == other || (base && base->IsDerivedFrom(other));
}

const CRuntimeClass* CRuntimeClass::Find(std::string_view name) {
    const auto found = GetClasses().find(name);
    return found == GetClasses().end() ? nullptr : found->second;
}

std::vector<const CRuntimeClass*> CRuntimeClass::GetAll() {
    std::vector<const CRuntimeClass*> all;
    for (const auto& [name, record] : GetClasses())
        all.push_back(record);
    std::ranges::sort(all, {},
                      [](const CRuntimeClass* record) { return std::string_view(record->m_lpszClassName); });
    return all;
}

bool CObject::IsKindOf(const CRuntimeClass* other) const {
    const CRuntimeClass* own = GetRuntimeClass();
    return own && own->IsDerivedFrom(other);
}

bool IPropHandler::IsValidClassName(std::string_view name) const {
    const auto is = [name](const char* own) { return own && name == own; };
    return is(GetRuntimeClassName()) || is(GetOutputRuntimeClassName());
}

const char* TCObject::GetRuntimeClassName() const {
    const CRuntimeClass* own = GetRuntimeClass();
    return own ? own->m_lpszClassName : nullptr;
}
