#include "platform/base/ByteReader.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/ReadingCodec.h"

#include <algorithm>
#include <cstring>

// Targa: a header of 18 bytes, a comment, a colour map, the pixels. It has no signature, so a file is taken
// for one only when every field makes sense and there are bytes enough.

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr int longestPacket = 128;

enum Kind { Mapped = 1, Colours, Greys };

bool IsColourDepth(int bits) { return bits == 15 || bits == 16 || bits == 24 || bits == 32; }

struct Fields {
    explicit Fields(ByteReader& reader) {
        commentSize    = reader.U8();
        mapType        = reader.U8();
        const int type = reader.U8();
        kind           = type & ~8;
        hasRuns        = type & 8;
        firstEntry     = reader.U16();
        entries        = reader.U16();
        entryBits      = reader.U8();
        reader.Take(4); // where it stands on the screen
        width                = reader.U16();
        height               = reader.U16();
        bits                 = reader.U8();
        const int descriptor = reader.U8();
        alphaBits            = descriptor & 15;
        fromRight            = descriptor & 16;
        fromTop              = descriptor & 32;
        interleaved          = descriptor >> 6;
    }

    bool MakeSense() const {
        const bool map   = mapType == 1
                               ? entries > 0 && IsColourDepth(entryBits)
                               : mapType == 0 && entries == 0 && (!entryBits || IsColourDepth(entryBits));
        const bool depth = kind == Mapped    ? mapType == 1 && (bits == 8 || bits == 16)
                           : kind == Colours ? IsColourDepth(bits)
                                             : kind == Greys && (bits == 8 || bits == 16 ||
                                                                 (bits == 1 && !hasRuns && !fromRight));
        return map && depth && width > 0 && height > 0 && alphaBits <= 8 && !interleaved;
    }

    int  commentSize, mapType, kind, firstEntry, entries, entryBits, width, height, bits, alphaBits;
    bool hasRuns, fromRight, fromTop, interleaved;
};

// Of two, three or four bytes; alpha in the fourth
RGBQUAD ReadColour(const BYTE* at, int size) {
    if (size > 2)
        return {at[0], at[1], at[2], size == 4 ? at[3] : BYTE(255)};
    const auto level = [word = at[0] | at[1] << 8](int shift) {
        return BYTE(((word >> shift & 31) * 255 + 15) / 31);
    };
    return {level(0), level(5), level(10), BYTE(at[1] & 0x80 ? 255 : 0)};
}

class TargaReader : public Reader {
public:
    explicit TargaReader(Bytes bytes) : reader(bytes), fields(reader), pixelSize((fields.bits + 7) / 8) {}

    static bool HasSignature(Bytes file) {
        ByteReader reader(file);
        return Fields(reader).MakeSense() && !reader.IsBad();
    }

    bool ReadHeader(Header& header) override {
        if (!fields.MakeSense())
            return false;
        reader.Take(fields.commentSize);
        const int   entrySize = (fields.entryBits + 7) / 8;
        const Bytes entries   = reader.Block(fields.entries * entrySize);
        const int   indices   = fields.kind == Mapped ? 1 << fields.bits : 0;
        if (indices && !entries.empty()) {
            map.resize(std::min(fields.firstEntry + fields.entries, indices));
            for (int index = fields.firstEntry; index < std::ssize(map); ++index)
                map[index] = ReadColour(&entries[(index - fields.firstEntry) * entrySize], entrySize);
        }

        // Few programs declare the alpha of 32 bits, and some leave it 0 and mean nothing by it.
        const int colourBits = fields.kind == Mapped ? fields.entryBits : fields.bits;
        bool      hasAlpha   = colourBits == 32 || (colourBits == 16 && fields.alphaBits);
        if (fields.kind == Mapped)
            hasAlpha = hasAlpha && !HasOneAlpha();
        if (fields.kind == Greys)
            header.layout = fields.bits == 1 ? Layout::Pal1 : hasAlpha ? Layout::GreyA16 : Layout::Grey8;
        else
            header.layout = hasAlpha ? Layout::Bgr32 : indices == 256 ? Layout::Pal8 : Layout::Bgr24;
        if (header.layout == Layout::Pal1)
            header.palette = {{0, 0, 0}, {255, 255, 255}};
        else if (header.layout == Layout::Pal8)
            for (const RGBQUAD entry : map)
                header.palette.push_back(TovixPixels::ToQuad(TovixPixels::ToColour(entry)));
        map.resize(indices);

        header.width  = fields.width;
        header.height = fields.height;
        return fields.hasRuns ? reader.Room((size_t(fields.width) * fields.height - 1) / longestPacket + 1,
                                            1 + pixelSize)
                              : reader.Room(fields.height, RowSize());
    }

    bool ReadPixels(const View& view) override {
        const int         size = Describe(view.layout).bitsPerPixel / 8;
        std::vector<BYTE> unpacked(fields.hasRuns ? RowSize() : 0);
        for (int y = 0; y < view.height; ++y) {
            const BYTE* from = !fields.hasRuns    ? reader.Take(RowSize())
                               : Unpack(unpacked) ? unpacked.data()
                                                  : nullptr;
            if (!from)
                return false;
            BYTE* const row = view.Row(fields.fromTop ? y : view.height - 1 - y);
            if (size == 3 && pixelSize != 3)
                Expand<3>(row, from);
            else if (size == 4 && pixelSize != 4)
                Expand<4>(row, from);
            else if (size == 1 && pixelSize == 2)
                for (int x = 0; x < view.width; ++x)
                    row[x] = from[2 * x];
            else
                std::memcpy(row, from, RowSize());

            for (int x = 0; fields.fromRight && x < view.width / 2; ++x)
                std::swap_ranges(row + x * size, row + (x + 1) * size, row + (view.width - 1 - x) * size);
        }
        if (size == 4)
            MendUnusedAlpha(view);
        return true;
    }

private:
    bool HasOneAlpha() const {
        const std::span used = std::span(map).subspan(std::min<size_t>(fields.firstEntry, map.size()));
        return std::ranges::all_of(used,
                                   [&](RGBQUAD entry) { return entry.rgbReserved == used[0].rgbReserved; });
    }

    size_t RowSize() const { return fields.bits == 1 ? (fields.width + 7) / 8 : fields.width * pixelSize; }

    template <int size>
    void Expand(BYTE* to, const BYTE* from) const {
        for (int x = 0; x < fields.width; ++x, to += size, from += pixelSize) {
            const RGBQUAD colour = fields.kind != Mapped
                                       ? ReadColour(from, pixelSize)
                                       : map[pixelSize == 1 ? *from : from[0] | from[1] << 8];
            std::memcpy(to, &colour, size);
        }
    }

    // A packet is so many pixels, or one pixel so many times. It may go on in the next row.
    bool Unpack(std::span<BYTE> row) {
        for (size_t at = 0, count; at < row.size(); at += count, packetLeft -= count) {
            if (!packetLeft) {
                const BYTE head = reader.U8();
                packetLeft      = (head % longestPacket + 1) * pixelSize;
                repeated        = head >= longestPacket ? reader.Take(pixelSize) : nullptr;
            }
            count                  = std::min(packetLeft, row.size() - at);
            const BYTE* const from = repeated ? repeated : reader.Take(count);
            if (!from)
                return false;
            std::memcpy(&row[at], from, repeated ? pixelSize : count);
            for (size_t i = pixelSize; repeated && i < count; ++i)
                row[at + i] = row[at + i - pixelSize];
        }
        return true;
    }

    ByteReader           reader;
    const Fields         fields;
    const int            pixelSize;
    std::vector<RGBQUAD> map;
    size_t               packetLeft = 0; // bytes
    const BYTE*          repeated   = nullptr;
};

} // namespace

const Codec& LibTGA::GetCodec() {
    static const ReadingCodec<TargaReader> codec(ContainerFormat::Targa, u"TGA");
    return codec;
}

} // namespace TovixIMG
