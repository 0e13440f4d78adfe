#pragma once

#include "platform/swf/Records.h"

#include <span>

namespace TovixSWF {

// Bit fields run from the highest bit; everything else starts on a whole byte and is little-endian. After the
// first read beyond the end all others give 0, so one test of IsBad at the end is enough.
class BitReader {
public:
    explicit BitReader(std::span<const BYTE> source) : bytes(source) {}

    bool        IsBad() const { return bad; }
    void        Fail() { bad = true; }
    size_t      Left() const { return bad ? 0 : bytes.size() - (bit + 7) / 8; } // whole bytes
    const BYTE* Here() const { return bytes.data() + (bit + 7) / 8; }

    uint32_t Bits(int count); // up to 32
    int32_t  Signed(int count);
    bool     Flag() { return Bits(1); }
    void     Align() { bit = (bit + 7) / 8 * 8; }

    std::span<const BYTE> Block(size_t count); // empty when there are fewer
    std::span<const BYTE> Rest() { return Block(Left()); }
    int                   U8();
    int                   U16();
    int                   I16() { return int16_t(U16()); }
    uint32_t              U32();
    std::string           String(); // up to a zero

    CRect           Rect();
    T2DLtGeneral    Matrix();
    Colour          Rgb(bool withAlpha);
    ColourTransform Colours(bool withAlpha);

private:
    std::span<const BYTE> bytes;
    size_t                bit = 0;
    bool                  bad = false;
};

// Appends to bytes that others may append to as well.
class BitWriter {
public:
    explicit BitWriter(Bytes& target) : bytes(target) {}

    static constexpr int32_t Reach = (1 << 30) - 1; // of coordinates: their width has five bits

    static int SignedWidth(std::initializer_list<int32_t>); // the bits that all of them need

    BitWriter& Bits(uint32_t value, int count); // the low ones, up to 32
    BitWriter& Flag(bool set) { return Bits(set, 1); }
    BitWriter& Align();

    BitWriter& Block(std::span<const BYTE>);
    BitWriter& U8(int value) { return Align().Bits(uint32_t(value), 8); }
    BitWriter& U16(int value) { return U8(value).U8(value >> 8); }
    BitWriter& U32(uint32_t value) { return U16(int(value & 0xFFFF)).U16(int(value >> 16)); }
    BitWriter& String(const std::string&); // ends at its first zero

    // Numbers beyond what the format holds are clamped.
    BitWriter& Rect(const CRect&);
    BitWriter& Matrix(const T2DLtGeneral&);
    BitWriter& Rgb(Colour, bool withAlpha);
    BitWriter& Colours(const ColourTransform&);

private:
    Bytes&   bytes;
    uint64_t waiting = 0;
    int      count   = 0; // of those bits, below 8
};

} // namespace TovixSWF
