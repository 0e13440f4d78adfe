#include "src/bitmaps/SharedResourceBitmap.h"

namespace TovixGDI {

CSharedResourceBitmap& CSharedResourceBitmap::GetInstance() {
    static CSharedResourceBitmap instance;
    return instance;
}

Kernel::CPtr<const CLtBitmap> CSharedResourceBitmap::GetBitmap(unsigned id, const CString& type) {
    const std::pair key(id, type);
    {
        const std::lock_guard guard(lock);
        if (const auto found = bitmaps.find(key); found != bitmaps.end())
            return found->second;
    }

    // Decoded without the lock; of two threads that do so at once, the first to finish is kept.
    const auto bitmap = Kernel::MakePtr<CLtBitmap>();
    if (!bitmap->Create(nullptr, WORD(id), type))
        return nullptr;
    const std::lock_guard guard(lock);
    return bitmaps.try_emplace(key, bitmap).first->second;
}

} // namespace TovixGDI
