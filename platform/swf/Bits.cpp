#include "platform/swf/Bits.h"

#include <algorithm>
#include <bit>

namespace TovixSWF {

namespace {

constexpr double FixedOne = 65536;

int32_t Within(int32_t value) { return std::clamp(value, -BitWriter::Reach, BitWriter::Reach); }

} // namespace

uint32_t BitReader::Bits(int count) {
    bad = bad || bit + count > bytes.size() * 8;
    if (bad)
        return 0;
    const size_t end   = bit + count;
    uint64_t     value = 0;
    for (size_t at = bit / 8; at < (end + 7) / 8; ++at)
        value = value << 8 | bytes[at];
    bit = end;
    return uint32_t(value >> (-end & 7) & ((uint64_t(1) << count) - 1));
}

int32_t BitReader::Signed(int count) {
    return count ? int32_t(Bits(count) << (32 - count)) >> (32 - count) : 0;
}

std::span<const BYTE> BitReader::Block(size_t count) {
    Align();
    bad = bad || count > Left();
    if (bad)
        return {};
    bit += count * 8;
    return bytes.subspan(bit / 8 - count, count);
}

int BitReader::U8() {
    Align();
    return int(Bits(8));
}

int BitReader::U16() {
    Align();
    return __builtin_bswap16(uint16_t(Bits(16)));
}

uint32_t BitReader::U32() {
    Align();
    return __builtin_bswap32(Bits(32));
}

std::string BitReader::String() {
    std::string text;
    while (const int next = U8())
        text += char(next);
    return text;
}

CRect BitReader::Rect() {
    Align();
    const int width = int(Bits(5));
    CRect     rect;
    for (int32_t* side : {&rect.left, &rect.right, &rect.top, &rect.bottom})
        *side = Signed(width);
    Align();
    return rect;
}

T2DLtGeneral BitReader::Matrix() {
    const auto pair = [&](double& first, double& second, double one) {
        const int width = int(Bits(5));
        first           = Signed(width) / one;
        second          = Signed(width) / one;
    };
    Align();
    T2DLtGeneral matrix;
    if (Flag())
        pair(matrix.m11, matrix.m22, FixedOne);
    if (Flag())
        pair(matrix.m21, matrix.m12, FixedOne);
    pair(matrix.m13, matrix.m23, 1);
    Align();
    return matrix;
}

Colour BitReader::Rgb(bool withAlpha) {
    return {BYTE(U8()), BYTE(U8()), BYTE(U8()), BYTE(withAlpha ? U8() : 255)};
}

ColourTransform BitReader::Colours(bool withAlpha) {
    Align();
    const bool      adds = Flag(), multiplies = Flag();
    const int       width = int(Bits(4));
    ColourTransform colours;
    for (int i = 0; multiplies && i < 3 + withAlpha; ++i)
        colours.multiply[i] = Signed(width);
    for (int i = 0; adds && i < 3 + withAlpha; ++i)
        colours.add[i] = Signed(width);
    Align();
    return colours;
}

int BitWriter::SignedWidth(std::initializer_list<int32_t> values) {
    uint32_t used = 0;
    for (const int32_t value : values)
        used |= uint32_t(value < 0 ? ~value : value);
    return int(std::bit_width(used)) + 1;
}

BitWriter& BitWriter::Bits(uint32_t value, int width) {
    waiting = waiting << width | (value & ((uint64_t(1) << width) - 1));
    for (count += width; count >= 8; count -= 8)
        bytes.push_back(BYTE(waiting >> (count - 8)));
    return *this;
}

BitWriter& BitWriter::Align() { return count ? Bits(0, 8 - count) : *this; }

BitWriter& BitWriter::Block(std::span<const BYTE> more) {
    Align();
    bytes.insert(bytes.end(), more.begin(), more.end());
    return *this;
}

BitWriter& BitWriter::String(const std::string& text) {
    for (const char* next = text.c_str(); *next; ++next)
        U8(*next);
    return U8(0);
}

BitWriter& BitWriter::Rect(const CRect& rect) {
    const auto sides = {Within(rect.left), Within(rect.right), Within(rect.top), Within(rect.bottom)};
    const int  width = SignedWidth(sides);
    Align().Bits(width, 5);
    for (const int32_t side : sides)
        Bits(side, width);
    return Align();
}

BitWriter& BitWriter::Matrix(const T2DLtGeneral& matrix) {
    const auto pair = [&](double first, double second, double one) {
        const int32_t a = Within(RoundHalfUp(first * one)), b = Within(RoundHalfUp(second * one));
        const int     width = a || b ? SignedWidth({a, b}) : 0;
        Bits(width, 5).Bits(a, width).Bits(b, width);
    };
    const bool scales = matrix.m11 != 1 || matrix.m22 != 1, skews = matrix.m21 != 0 || matrix.m12 != 0;
    Align().Flag(scales);
    if (scales)
        pair(matrix.m11, matrix.m22, FixedOne);
    Flag(skews);
    if (skews)
        pair(matrix.m21, matrix.m12, FixedOne);
    pair(matrix.m13, matrix.m23, 1);
    return Align();
}

BitWriter& BitWriter::Rgb(Colour colour, bool withAlpha) {
    U8(colour.r).U8(colour.g).U8(colour.b);
    return withAlpha ? U8(colour.a) : *this;
}

BitWriter& BitWriter::Colours(const ColourTransform& colours) {
    const ColourTransform none;
    const bool            adds = colours.add != none.add, multiplies = colours.multiply != none.multiply;
    std::vector<int32_t>  terms;
    if (multiplies)
        terms.assign(colours.multiply.begin(), colours.multiply.end());
    if (adds)
        terms.insert(terms.end(), colours.add.begin(), colours.add.end());
    int width = 1;
    for (int32_t& term : terms) {
        term  = std::clamp(term, -16384, 16383);
        width = std::max(width, SignedWidth({term}));
    }
    Align().Flag(adds).Flag(multiplies).Bits(width, 4);
    for (const int32_t term : terms)
        Bits(term, width);
    return Align();
}

} // namespace TovixSWF
