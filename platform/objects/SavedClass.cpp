#include "platform/objects/SavedClass.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/Object.h"

#include <mutex>
#include <set>

void NoteSaved(const CRuntimeClass& saved) {
    const char* const name = saved.m_lpszClassName;
    if (CRuntimeClass::Find(name) == &saved)
        return;
    static std::mutex                     mutex;
    static std::set<const CRuntimeClass*> noted;
    {
        const std::lock_guard lock(mutex);
        if (!noted.insert(&saved).second)
            return;
    }
    TCTraceError(
        FormatA("A \"%s\" is saved, but another class of that name will be read. Name yours with its "
                "namespace, by TOVIX_CLASS_IMPL(app::%s, ...) outside of that.",
                name, name));
}
