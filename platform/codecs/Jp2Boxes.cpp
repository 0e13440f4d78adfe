#include "platform/codecs/Jp2Boxes.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/codecs/Streams.h"

#include <cmath>

namespace TovixIMG {

using namespace std::string_view_literals;

namespace {

constexpr size_t boxHeadSize = 8;

enum ColourMethod { byNumber = 1, byProfile, byAnyProfile };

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

void PutBox(ByteWriter& to, std::string_view type, Bytes content) {
    to.U32(__builtin_bswap32(DWORD(boxHeadSize + content.size())));
    to.Bytes({reinterpret_cast<const BYTE*>(type.data()), type.size()}).Bytes(content);
}

} // namespace

bool IsJp2(Bytes file) { return StartsWith(file, "\0\0\0\x0CjP  \r\n\x87\n"sv); }

Jp2Description ReadJp2Header(Bytes file, Header& header) {
    Jp2Description found;
    const Bytes    boxes = IsJp2(file) ? FindBox(file, "jp2h") : Bytes();

    ByteReader colour(FindBox(boxes, "colr"));
    const int  method = colour.U8();
    colour.Take(2);
    if (method == byNumber) {
        found.space = colour.BigU32();
    } else if (const Bytes profile = colour.Block(colour.Left());
               method <= byAnyProfile && profile.size() > 20) {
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

void CompleteJp2Header(std::vector<BYTE>& file, const Picture& picture, Bytes profile) {
    const Bytes old = FindBox(file, "jp2h");
    if (old.empty())
        return;
    ByteWriter boxes, colour, fields, resolution, header;
    if (profile.empty())
        colour.Bytes(FindBox(old, "colr"));
    else
        colour.U8(byProfile).U16(0).Bytes(profile);
    PutBox(boxes, "ihdr", FindBox(old, "ihdr"));
    PutBox(boxes, "colr", colour.bytes);
    if (const Bytes channels = FindBox(old, "cdef"); !channels.empty())
        PutBox(boxes, "cdef", channels);

    if (const auto [least, most] = std::minmax(picture.xResolution, picture.yResolution);
        least > 0 && most <= UINT16_MAX) {
        constexpr int power = 4, inchTimesPower = 254;
        for (const int number : {picture.yResolution, inchTimesPower, picture.xResolution, inchTimesPower})
            fields.U16(__builtin_bswap16(WORD(number)));
        PutBox(resolution, "resd", fields.U8(power).U8(power).bytes);
        PutBox(boxes, "res ", resolution.bytes);
    }
    PutBox(header, "jp2h", boxes.bytes);

    const auto start = file.begin() + (old.data() - file.data());
    file.insert(file.erase(start - boxHeadSize, start + old.size()), header.bytes.begin(),
                header.bytes.end());
}

} // namespace TovixIMG
