#include "platform/codecs/FrameCounts.h"

#include <set>

namespace TovixIMG {

namespace {

// Numbers out of a file, in its own order of bytes. Beyond its end, all are 0.
class Numbers {
public:
    Numbers(const ReadAt& from, bool highFirst) : read(from), big(highFirst) {}

    uint64_t At(uint64_t offset, size_t bytes) {
        constexpr size_t windowSize = 1 << 16;
        if (offset < start || offset - start + bytes > window.size())
            window = read(start = offset, windowSize);
        return In(window, size_t(offset - start), bytes);
    }

    uint64_t In(const std::vector<BYTE>& block, size_t offset, size_t bytes) const {
        uint64_t number = 0;
        for (size_t i = 0; i < bytes && offset + bytes <= block.size(); ++i)
            number = number << 8 | block[offset + (big ? i : bytes - 1 - i)];
        return number;
    }

private:
    const ReadAt&     read;
    const bool        big;
    std::vector<BYTE> window;
    uint64_t          start = 0;
};

} // namespace

// Blocks run to one without length.
int CountGifFrames(const ReadAt& read) {
    constexpr int headerSize = 13, placeSize = 9, extension = 0x21, frame = 0x2C;
    Numbers       numbers(read, false);
    const auto    mapSize = [](uint64_t flags) { return flags & 0x80 ? 3u << ((flags & 7) + 1) : 0; };

    int      frames = 0;
    uint64_t at     = headerSize + mapSize(numbers.At(10, 1));
    for (uint64_t kind; (kind = numbers.At(at, 1)) == extension || kind == frame;) {
        frames += kind == frame;
        at += kind == frame ? 1 + placeSize + mapSize(numbers.At(at + placeSize, 1)) + 1 : 2;
        uint64_t length;
        do
            at += 1 + (length = numbers.At(at, 1));
        while (length);
    }
    return std::max(frames, 1);
}

// A chain of directories. Some are of smaller copies, or of masks.
int CountTiffPages(const ReadAt& read) {
    constexpr int      subfileType = 254, reducedOrMask = 1 | 4, mostEntries = 4096, mostDirectories = 65535;
    const auto         head = read(0, 16);
    Numbers            numbers(read, !head.empty() && head[0] == 'M');
    const bool         wide    = numbers.In(head, 2, 2) == 43; // offsets of 64 bits
    const size_t       counted = wide ? 8 : 2, entry = wide ? 20 : 12, offset = wide ? 8 : 4;
    int                pages = 0;
    std::set<uint64_t> seen;
    for (uint64_t at = numbers.In(head, wide ? 8 : 4, offset);
         at && seen.size() < mostDirectories && seen.insert(at).second;) {
        const uint64_t entries = numbers.In(read(at, counted), 0, counted);
        if (entries == 0 || entries > mostEntries)
            break;
        const auto block  = read(at + counted, entries * entry + offset);
        bool       isPage = true;
        for (size_t i = 0; i < entries; ++i)
            if (numbers.In(block, i * entry, 2) == subfileType)
                isPage = !(numbers.In(block, i * entry + 4 + offset, 4) & reducedOrMask);
        pages += isPage;
        at = numbers.In(block, entries * entry, offset);
    }
    return std::max(pages, 1);
}

} // namespace TovixIMG
