#include "platform/base/GlobalMemory.h"

#include "platform/base/GlobalObject.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <unordered_map>

namespace {

// A handle is the block's address. The table lets a stranger's pointer be told from one of ours.
struct Blocks {
    std::mutex                                mutex;
    std::unordered_map<const void*, size_t>   sizes;
    std::unordered_map<const void*, std::any> objects;

    static Blocks& Instance() {
        static Blocks& blocks = *new Blocks; // never destroyed: other statics free their blocks at exit
        return blocks;
    }
};

} // namespace

HGLOBAL GlobalAlloc(size_t size) {
    void* block = std::calloc(size ? size : 1, 1);
    if (block) {
        const std::lock_guard lock(Blocks::Instance().mutex);
        Blocks::Instance().sizes[block] = size;
    }
    return static_cast<HGLOBAL>(block);
}

void* GlobalLock(HGLOBAL handle) { return GlobalHandle(handle); }

size_t GlobalSize(HGLOBAL handle) {
    Blocks&               blocks = Blocks::Instance();
    const std::lock_guard lock(blocks.mutex);
    const auto            found = blocks.sizes.find(handle);
    return found == blocks.sizes.end() ? 0 : found->second;
}

HGLOBAL GlobalHandle(const void* address) {
    const std::lock_guard lock(Blocks::Instance().mutex);
    return Blocks::Instance().sizes.contains(address) ? static_cast<HGLOBAL>(const_cast<void*>(address))
                                                      : nullptr;
}

void GlobalFree(HGLOBAL handle) {
    const std::lock_guard lock(Blocks::Instance().mutex);
    Blocks::Instance().objects.erase(handle);
    if (Blocks::Instance().sizes.erase(handle))
        std::free(handle);
}

HGLOBAL GlobalAllocObject(std::any object) {
    const HGLOBAL handle = GlobalAlloc(0);
    if (handle) {
        const std::lock_guard lock(Blocks::Instance().mutex);
        Blocks::Instance().objects[handle] = std::move(object);
    }
    return handle;
}

std::any* GlobalLockObject(HGLOBAL handle) {
    Blocks&               blocks = Blocks::Instance();
    const std::lock_guard lock(blocks.mutex);
    const auto            found = blocks.objects.find(handle);
    return found == blocks.objects.end() ? nullptr : &found->second;
}

HGLOBAL GlobalAllocCopy(std::span<const BYTE> bytes) {
    const HGLOBAL handle = GlobalAlloc(bytes.size());
    if (handle)
        std::ranges::copy(bytes, static_cast<BYTE*>(GlobalLock(handle)));
    return handle;
}

std::span<const BYTE> GlobalBytes(HGLOBAL handle) {
    return {static_cast<const BYTE*>(GlobalLock(handle)), GlobalSize(handle)};
}
