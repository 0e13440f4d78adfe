#include "platform/codecs/Jp2Boxes.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/codecs/Streams.h"

#include <cmath>

namespace TovixIMG {

using namespace std::string_view_literals;

namespace {

constexpr size_t boxHeadSize = 8;

// What the first box of that type holds; empty: there is none. Only streams, which come last, need long
// sizes.
Bytes FindBox(Bytes boxes, std::string_view type) {
    for (ByteReader reader(boxes); !reader.IsBad();) {
        const size_t size    = reader.BigU32();
        const bool   found   = StartsWith(reader.Block(4), type);
        const Bytes  content = reader.Block(size - boxHeadSize);
        if (found)
            return content;
    }
    return {};
}

void PutBig(ByteWriter& writer, uint32_t number, int size) {
    while (size-- > 0)
        writer.U8(number >> 8 * size);
}

} // namespace

bool IsJp2(Bytes file) { return StartsWith(file, "\0\0\0\x0CjP  \r\n\x87\n"sv); }

Jp2Description ReadJp2Header(Bytes file, Header& header) {
    Jp2Description found;
    const Bytes    boxes = IsJp2(file) ? FindBox(file, "jp2h") : Bytes();

    ByteReader colour(FindBox(boxes, "colr"));
    const int  method = colour.U8();
    colour.Take(2);
    if (method == 1) {
        found.space = colour.BigU32();
    } else if (const Bytes profile = colour.Block(colour.Left()); method <= 3 && profile.size() > 20) {
        header.profile.assign(profile.begin(), profile.end());
        found.space = StartsWith(profile.subspan(16), "CMYK") ? found.Cmyk : found.Unknown;
    }

    ByteReader palette(FindBox(boxes, "pclr"));
    palette.Take(2);
    found.paletteColumns = palette.U8();
    found.paletteBits    = palette.U8() % 128 + 1;

    // Dots per metre as two fractions and two powers of ten, the vertical one first
    const Bytes both = FindBox(boxes, "res "), shown = FindBox(both, "resd");
    ByteReader  fields(shown.empty() ? FindBox(both, "resc") : shown);
    for (double* resolution : {&header.yResolution, &header.xResolution}) {
        const double numerator = fields.BigU16(), denominator = fields.BigU16();
        *resolution = denominator ? numerator / denominator * metresPerInch : 0;
    }
    for (double* resolution : {&header.yResolution, &header.xResolution})
        *resolution *= std::pow(10, int8_t(fields.U8()));
    return found;
}

void AddJp2Resolution(std::vector<BYTE>& file, int x, int y) {
    const Bytes boxes = FindBox(file, "jp2h");
    if (boxes.empty() || std::min(x, y) <= 0 || std::max(x, y) > UINT16_MAX)
        return;
    constexpr int fieldsSize = 10, power = 4, inchTimesPower = 254;

    ByteWriter added, size;
    for (const auto& [type, depth] : {std::pair("res ", 2), std::pair("resd", 1)}) {
        PutBig(added, depth * boxHeadSize + fieldsSize, 4);
        added.Bytes({reinterpret_cast<const BYTE*>(type), 4});
    }
    for (const int number : {y, inchTimesPower, x, inchTimesPower})
        PutBig(added, number, 2);
    added.U8(power).U8(power);
    PutBig(size, uint32_t(boxHeadSize + boxes.size() + added.bytes.size()), 4);

    const auto start = file.begin() + (boxes.data() - file.data());
    std::ranges::copy(size.bytes, start - boxHeadSize);
    file.insert(start + boxes.size(), added.bytes.begin(), added.bytes.end());
}

} // namespace TovixIMG
