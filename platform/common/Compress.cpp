#include "platform/common/Compress.h"

#include "platform/base/Freeing.h"
#include "platform/common/Bands.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <memory>

std::vector<BYTE> Deflate(std::span<const BYTE> bytes, int level, size_t room) {
    const std::unique_ptr<libdeflate_compressor, Freeing<libdeflate_free_compressor>> compressor(
        libdeflate_alloc_compressor(std::clamp(level, 0, 12)));
    if (!compressor)
        throw std::bad_alloc();
    const size_t most   = std::min(room, libdeflate_zlib_compress_bound(compressor.get(), bytes.size()));
    const auto   packed = std::make_unique_for_overwrite<BYTE[]>(most);
    const size_t size =
        libdeflate_zlib_compress(compressor.get(), bytes.data(), bytes.size(), packed.get(), most);
    return {packed.get(), packed.get() + size};
}

std::vector<BYTE> PiecewiseDeflate::Pack(std::span<const BYTE> bytes) {
    constexpr size_t blockSize = 1 << 20;
    struct Block {
        std::vector<BYTE> packed;
        uLong             checksum = 0;
    };
    std::vector<Block> blocks((bytes.size() + blockSize - 1) / blockSize);
    const auto         from = [&](size_t i) {
        return bytes.subspan(i * blockSize, std::min(blockSize, bytes.size() - i * blockSize));
    };
    ParallelFor(int(blocks.size()), [&](int i) {
        z_stream stream{};
        if (deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY) != Z_OK)
            throw std::bad_alloc();
        const std::span<const BYTE> block = from(i);
        const size_t                most =
            deflateBound(&stream, uLong(block.size())) + 16; // with the mark that ends it on a byte
        const auto to    = std::make_unique_for_overwrite<BYTE[]>(most);
        stream.next_in   = const_cast<BYTE*>(block.data());
        stream.avail_in  = uInt(block.size());
        stream.next_out  = to.get();
        stream.avail_out = uInt(most);
        deflate(&stream, Z_SYNC_FLUSH);
        blocks[i].packed.assign(to.get(), to.get() + stream.total_out);
        deflateEnd(&stream);
        blocks[i].checksum = adler32_z(1, block.data(), block.size());
    });

    std::vector<BYTE> packed;
    if (!std::exchange(isOpen, true))
        packed = {0x78, 0x01};
    for (size_t i = 0; i < blocks.size(); ++i) {
        packed.insert(packed.end(), blocks[i].packed.begin(), blocks[i].packed.end());
        checksum = uint32_t(adler32_combine(checksum, blocks[i].checksum, z_off_t(from(i).size())));
    }
    return packed;
}

std::vector<BYTE> PiecewiseDeflate::Finish() {
    std::vector<BYTE> last = Pack({});
    last.insert(last.end(), {0x03, 0x00}); // an empty block that says it is the last
    for (const int shift : {24, 16, 8, 0})
        last.push_back(BYTE(checksum >> shift));
    return last;
}

Kernel::CPtr<Kernel::RefRawData> TCCompressorZLib::CompressAlloc(const void* from, size_t size) const {
    uLongf            length = compressBound(size);
    std::vector<BYTE> packed(length);
    if (compress2(packed.data(), &length, static_cast<const Bytef*>(from), size, level) != Z_OK)
        return nullptr;
    return Kernel::MakePtr<Kernel::RefRawData>(packed.data(), length);
}

bool TCCompressorZLib::Expand(void* to, size_t exactly, const void* from, size_t size) {
    BYTE   spare; // zlib passes over what does not fit an empty buffer
    uLongf length = exactly ? exactly : 1;
    return uncompress(exactly ? static_cast<Bytef*>(to) : &spare, &length, static_cast<const Bytef*>(from),
                      size) == Z_OK &&
           length == exactly;
}

DWORD TCCRC32::DataCRC32(const void* data, size_t size, DWORD start) {
    return size ? DWORD(crc32_z(start, static_cast<const Bytef*>(data), size)) : start;
}
