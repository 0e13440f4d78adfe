#include "platform/common/Compress.h"

#include "platform/base/Freeing.h"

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
