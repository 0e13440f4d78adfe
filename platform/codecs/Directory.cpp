#include "platform/codecs/Directory.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/codecs/Streams.h"

#include <algorithm>

namespace TovixIMG {

namespace {

enum Type : DWORD { Byte = 1, Short = 3, Long = 4, Rational = 5, Float = 11, Offset = 13 };

constexpr BYTE typeSizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4};

constexpr int headerSize = 8, entrySize = 12;

enum ExifTag : WORD {
    InteroperabilityIndex = 1,
    OrientationTag        = 0x112,
    XResolution           = 0x11A,
    YResolution           = 0x11B,
    ResolutionUnit        = 0x128,
    ExifDirectory         = 0x8769,
    Interoperability      = 0xA005
};

enum Unit : DWORD { Inch = 2, Centimetre };

} // namespace

Directory::Directory(Bytes bytes) : block(bytes) {
    if (block.size() >= headerSize && block[0] == block[1] && (block[0] == 'I' || block[0] == 'M'))
        start = ToNumber(Part(4, 4));
}

Bytes Directory::Part(uint64_t offset, uint64_t length) const {
    return offset + length <= block.size() ? block.subspan(offset, length) : Bytes();
}

DWORD Directory::ToNumber(Bytes bytes) const {
    DWORD number = 0;
    for (size_t i = 0; i < bytes.size(); ++i)
        number = number << 8 | bytes[block[0] == 'M' ? i : bytes.size() - 1 - i];
    return number;
}

// An entry is tag, type, count, and four bytes that hold the values or say where they are.
std::vector<Directory::Entry> Directory::GetEntries() const {
    std::vector<Entry> entries;
    const DWORD        count = start ? ToNumber(Part(start, 2)) : 0;
    for (uint64_t i = 0; i < count; ++i) {
        const Bytes entry = Part(uint64_t(start) + 2 + i * entrySize, entrySize);
        if (entry.empty())
            break;
        const DWORD type = ToNumber(entry.subspan(2, 2));
        if (type >= std::size(typeSizes))
            continue;
        const uint64_t length = uint64_t(ToNumber(entry.subspan(4, 4))) * typeSizes[type];
        const Bytes values = length <= 4 ? entry.subspan(8, length) : Part(ToNumber(entry.last(4)), length);
        entries.push_back(
            {WORD(ToNumber(entry.first(2))), type, typeSizes[type], values, values.size() < length});
    }
    return entries;
}

Directory::Entry Directory::Find(WORD tag) const {
    const std::vector<Entry> entries = GetEntries();
    const auto               found   = std::ranges::find(entries, tag, &Entry::tag);
    return found == entries.end() ? Entry() : *found;
}

bool Directory::IsWhole() const {
    const DWORD count = start >= headerSize ? ToNumber(Part(start, 2)) : 0;
    const Bytes entries =
        Part(uint64_t(start) + 2, count <= 256 ? count * entrySize : 0); // no picture has more
    return !entries.empty() && std::ranges::none_of(GetEntries(), &Entry::isOutside);
}

Directory Directory::Child(WORD tag) const {
    Directory child = *this;
    child.start     = GetWhole(tag).value_or(0);
    return child;
}

Bytes Directory::GetBytes(WORD tag) const { return Find(tag).values; }

std::optional<DWORD> Directory::GetWhole(WORD tag) const {
    const auto [found, type, bytesEach, values, isOutside] = Find(tag);
    if (values.empty() || (type != Byte && type != Short && type != Long && type != Offset))
        return {};
    return ToNumber(values.first(bytesEach));
}

double Directory::GetReal(WORD tag) const {
    const auto [found, type, bytesEach, values, isOutside] = Find(tag);
    if (values.empty() || (type != Float && type != Rational))
        return 0;
    const DWORD first = ToNumber(values.first(4));
    if (type == Float)
        return std::bit_cast<float>(first);
    const DWORD divisor = ToNumber(values.subspan(4, 4));
    return divisor ? double(first) / divisor : 0;
}

// Some programs write it behind the pixels, where libpng comes too late.
Bytes FindPngExif(Bytes file) {
    ByteReader reader(file);
    for (const bool isPng = StartsWith(reader.Block(8), "\x89PNG"); isPng && !reader.IsBad();
         reader.Take(4)) {
        const size_t length = reader.BigU32();
        const Bytes  name = reader.Block(4), content = reader.Block(length);
        if (StartsWith(name, "eXIf"))
            return content;
    }
    return {};
}

void ReadExif(Bytes block, Header& header) {
    const Directory main(block);
    header.orientation = Orientation(main.GetWhole(OrientationTag).value_or(1));

    // How cameras say "Adobe RGB" without a profile
    const Bytes rules = main.Child(ExifDirectory).Child(Interoperability).GetBytes(InteroperabilityIndex);
    header.isAdobeRgb = rules.size() >= 3 && std::ranges::equal(rules.first(3), std::string_view("R03"));

    const DWORD unit = main.GetWhole(ResolutionUnit).value_or(Inch);
    if (header.xResolution == 0 && (unit == Inch || unit == Centimetre)) {
        const double scale = unit == Inch ? 1 : centimetresPerInch;
        header.xResolution = main.GetReal(XResolution) * scale;
        header.yResolution = main.GetReal(YResolution) * scale;
    }
}

std::vector<BYTE> MakeExif(const Picture& picture, Orientation orientation) {
    const bool hasResolution = picture.xResolution > 0 && picture.yResolution > 0;
    const int  entries       = hasResolution ? 4 : 1;
    const int  fractionsAt   = headerSize + 2 + entries * entrySize + 4;

    ByteWriter out;
    const auto add = [&](ExifTag tag, Type type, int value) { out.U16(tag).U16(type).U32(1).U32(value); };
    out.U8('I').U8('I').U16(42).U32(headerSize).U16(entries);
    add(OrientationTag, Short, int(orientation));
    if (hasResolution) {
        add(XResolution, Rational, fractionsAt);
        add(YResolution, Rational, fractionsAt + typeSizes[Rational]);
        add(ResolutionUnit, Short, Inch);
    }
    out.U32(0); // no further directory
    if (hasResolution)
        out.U32(picture.xResolution).U32(1).U32(picture.yResolution).U32(1);
    return std::move(out.bytes);
}

} // namespace TovixIMG
