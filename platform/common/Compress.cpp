#include "platform/common/Compress.h"

#include <zlib.h>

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
