#include "platform/pixels/PixelMemory.h"

#include "platform/base/LargePages.h"
#include "platform/common/Memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

namespace TovixPixels {
namespace {

constexpr size_t mostKept  = 32 << 20;
constexpr size_t leastKept = 64 << 10, mostInBlock = mostKept / 2;

#ifdef __SANITIZE_ADDRESS__
constexpr bool keeps = false; // it finds what is used after its end
#else
constexpr bool keeps = true;
#endif

// The blocks that were given back last
class KeptBlocks {
public:
    KeptBlocks() { blocks.reserve(mostBlocks); }

    // One that is not much larger. Null: there is none.
    void* Take(size_t& bytes) {
        const std::lock_guard lock(mutex);
        const auto            found = std::ranges::find_if(
                       blocks, [&](const Block& block) { return block.bytes >= bytes && block.bytes / 2 <= bytes; });
        if (found == blocks.end())
            return nullptr;
        const Block taken = *found;
        blocks.erase(found);
        kept -= taken.bytes;
        bytes = taken.bytes;
        return taken.start;
    }

    void GiveBack(void* start, size_t bytes) noexcept {
        const std::lock_guard lock(mutex);
        FreeOldest(mostKept - bytes, mostBlocks - 1);
        blocks.push_back({start, bytes});
        kept += bytes;
    }

    void FreeAll() {
        const std::lock_guard lock(mutex);
        FreeOldest(0, 0);
    }

private:
    struct Block {
        void*  start;
        size_t bytes;
    };

    // Until no more than that is left
    void FreeOldest(size_t bytes, size_t number) {
        auto oldest = blocks.begin();
        for (; kept > bytes || size_t(blocks.end() - oldest) > number; ++oldest) {
            kept -= oldest->bytes;
            std::free(oldest->start);
        }
        blocks.erase(blocks.begin(), oldest);
    }

    static constexpr size_t mostBlocks = 256;

    std::mutex         mutex;
    std::vector<Block> blocks; // the oldest first
    size_t             kept = 0;
};

KeptBlocks& Kept() {
    static KeptBlocks& kept = *new KeptBlocks; // bitmaps may end after every static object
    return kept;
}

} // namespace

std::shared_ptr<void> AllocatePixels(size_t bytes) {
    const bool keep = keeps && bytes >= leastKept && bytes <= mostInBlock;
    if (size_t size = bytes; keep)
        if (void* const block = Kept().Take(size)) {
            std::memset(block, 0, bytes);
            return {block, [size](void* start) { Kept().GiveBack(start, size); }};
        }

    // From calloc, whose large blocks take no memory until they are written
    void* block = std::calloc(bytes, 1);
    if (!block)
        Kept().FreeAll();
    if (!block && !(block = std::calloc(bytes, 1)) &&
        MemoryManager::GetInstance().EmergencyManageMemory(bytes))
        block = std::calloc(bytes, 1);
    if (!block)
        return nullptr;
    AskForLargePages(block, bytes);
    if (!keep)
        return {block, std::free};
    return {block, [bytes](void* start) { Kept().GiveBack(start, bytes); }};
}

} // namespace TovixPixels
