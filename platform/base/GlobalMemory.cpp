#include "platform/base/GlobalMemory.h"

#include <cstdlib>
#include <mutex>
#include <unordered_map>

namespace {

// A handle is the block's address. The table lets a stranger's pointer be told from one of ours.
struct Blocks {
    std::mutex                              mutex;
    std::unordered_map<const void*, size_t> sizes;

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
    if (Blocks::Instance().sizes.erase(handle))
        std::free(handle);
}
