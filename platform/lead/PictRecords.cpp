#include "platform/lead/PictRecords.h"

#include "platform/base/ByteReader.h"

namespace Lead {

using namespace TovixIMG;

namespace {

// Behind 512 bytes of the program that wrote it: a size, a box, and the version
constexpr size_t boxAt = 514, versionAt = 522;

bool IsWithin(int opcode, int first, int last) { return opcode >= first && opcode <= last; }

// Rows that are packed begin with their lengths.
void SkipRows(ByteReader& in, size_t rowBytes, int height, bool packed) {
    constexpr size_t shortest = 8, longestWithByte = 250;
    if (!packed || rowBytes < shortest) {
        in.Take(rowBytes * height);
        return;
    }
    for (int y = 0; y < height && !in.IsBad(); ++y)
        in.Take(rowBytes > longestWithByte ? in.BigU16() : in.U8());
}

// A pixel map, perhaps with a colour table; `between` is what stands before its rows.
template <class Skip>
void SkipPixelMap(ByteReader& in, bool direct, bool packed, Skip between) {
    constexpr int colourMap = 0x8000, widthBits = 0x3FFF, withoutPadding = 2;
    const int     flags = in.BigU16(), top = int16_t(in.BigU16());
    size_t        rowBytes = flags & widthBits;
    in.Take(2);
    const int height = std::max(int16_t(in.BigU16()) - top, 0);
    in.Take(2);
    if (flags & colourMap || direct) {
        in.Take(2);
        const int packing = in.BigU16();
        in.Take(32);
        if (direct) {
            packed   = packing == 0 || packing > withoutPadding;
            rowBytes = packing == withoutPadding ? rowBytes / 4 * 3 : rowBytes;
        } else {
            in.Take(6);
            in.Take((size_t(in.BigU16()) + 1) * 8);
        }
    }
    between();
    SkipRows(in, rowBytes, height, packed);
}

CSize ReadBoxSize(ByteReader& in) {
    const int top = int16_t(in.BigU16()), left = int16_t(in.BigU16());
    const int bottom = int16_t(in.BigU16()), right = int16_t(in.BigU16());
    return {right - left, bottom - top};
}

// Answers the size in which they are drawn.
CSize SkipPixels(ByteReader& in, int opcode) {
    enum { Plain = 0x90, PlainInRegion, Packed = 0x98, Direct = 0x9A };
    const bool direct = opcode >= Direct;
    CSize      drawn;
    in.Take(direct ? 4 : 0);
    SkipPixelMap(in, direct, opcode >= Packed, [&] {
        in.Take(8); // from where
        drawn = ReadBoxSize(in);
        in.Take(2); // how
        if (opcode % 2 == PlainInRegion % 2)
            in.Take(std::max(in.BigU16(), uint16_t(2)) - 2);
    });
    return drawn;
}

void SkipPattern(ByteReader& in) {
    constexpr int mixedColour = 2;
    const int     kind        = in.BigU16();
    in.Take(8);
    if (kind == mixedColour)
        in.Take(6);
    else
        SkipPixelMap(in, false, true, [] {});
}

// Of an opcode's data, which may begin with their length
size_t GetDataSize(int opcode, ByteReader data) {
    constexpr BYTE small[] = {0, 0, 8, 2, 1, 2, 4, 4, 2, 8, 8, 4, 4, 2, 4, 4, 8, 2,
                              0, 0, 0, 2, 2, 0, 0, 0, 6, 6, 0, 6, 0, 6, 8, 4, 6, 2};
    const size_t   left    = data.Left();
    if (opcode == ClipRegion || IsWithin(opcode, 0x70, 0x77) || IsWithin(opcode, 0x80, 0x87))
        return data.BigU16(); // they count their length too
    if (IsWithin(opcode, 0x12, 0x14) || IsPictPixels(opcode)) {
        if (IsPictPixels(opcode))
            SkipPixels(data, opcode);
        else
            SkipPattern(data);
        return data.IsBad() ? left + 1 : left - data.Left();
    }
    if (IsWithin(opcode, 0, 0x23))
        return small[opcode];
    if (IsWithin(opcode, LongText, TextBoth)) {
        const int place = opcode == LongText ? 4 : opcode == TextBoth ? 2 : 1;
        data.Take(place);
        return place + 1 + data.U8();
    }
    if (IsWithin(opcode, 0x30, 0x6F))
        return opcode & 8 ? (opcode < 0x60 ? 0 : 4) : opcode < 0x60 ? 8 : 12;
    if (opcode == 0xA0)
        return 2;
    if (opcode == LongComment)
        data.Take(2);
    if (IsWithin(opcode, 0x24, 0x2F) || IsWithin(opcode, LongComment, 0xAF))
        return (opcode == LongComment ? 4 : 2) + data.BigU16();
    if (IsWithin(opcode, 0xD0, 0xFE) || opcode >= 0x8100)
        return 4 + size_t(data.BigU32());
    return IsWithin(opcode, 0x100, 0x7FFF) ? 2 * (opcode >> 8) : 0;
}

} // namespace

bool IsPictPixels(int opcode) { return IsWithin(opcode, 0x90, 0x9F); }

// Of the things that can be done with a shape, the third only wipes it out.
bool IsPictDrawing(int opcode) {
    constexpr int wipe = 2, last = 4;
    return IsWithin(opcode, 0x20, 0x23) || IsWithin(opcode, LongText, TextBoth) ||
           (IsWithin(opcode, FirstShape, LastShape) && (opcode & 7) != wipe && (opcode & 7) <= last);
}

CSize GetPictSize(Bytes file) {
    ByteReader in(file.subspan(std::min(file.size(), boxAt)));
    return ReadBoxSize(in);
}

CSize GetSizeOfPixels(int opcode, Bytes data) {
    ByteReader in(data);
    return SkipPixels(in, opcode);
}

// In the first version an opcode has one byte, and nothing is padded.
bool ForEachPictRecord(Bytes file, const std::function<bool(int, Bytes)>& see) {
    ByteReader reader(file.subspan(std::min(file.size(), versionAt)));
    const bool isFirst = ByteReader(reader).U8() != 0;
    while (reader.Left() >= 2 && !reader.IsBad()) {
        const int    opcode = isFirst ? reader.U8() : reader.BigU16();
        const size_t size   = isFirst && opcode == 0x11 ? 1 : GetDataSize(opcode, reader);
        const Bytes  data   = reader.Block(size);
        if (opcode == EndOfPicture || !see(opcode, data))
            break;
        reader.Take(isFirst ? 0 : size % 2);
    }
    return !reader.IsBad();
}

} // namespace Lead
