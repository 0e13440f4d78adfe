#include "platform/base/ByteReader.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Planes.h"
#include "platform/codecs/ReadingCodec.h"

#include <algorithm>
#include <cstring>

// PC Paintbrush: a header of 128 bytes, rows that hold one plane after another, and perhaps 256 colours.

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr size_t headerSize = 128, lastPaletteSize = 769;
constexpr BYTE   lastPaletteMark = 12, runMark = 0xC0;
constexpr int    withoutPalette = 3, withLastPalette = 5; // versions

std::vector<RGBQUAD> ReadColours(Bytes triples) {
    std::vector<RGBQUAD> colours;
    for (size_t at = 0; at + 3 <= triples.size(); at += 3)
        colours.push_back({triples[at + 2], triples[at + 1], triples[at]});
    return colours;
}

// Those of the display adapter, for files that have none
std::vector<RGBQUAD> StandardColours(int count) {
    std::vector<RGBQUAD> colours;
    for (int i = 0; i < count; ++i) {
        const auto level = [&](int bit) { return BYTE((i & bit ? 0xAA : 0) + (i & 8 ? 0x55 : 0)); };
        colours.push_back({level(1), i == 6 ? BYTE(0x55) : level(2), level(4)});
    }
    return colours;
}

class PcxReader : public Reader {
public:
    explicit PcxReader(Bytes bytes) : file(bytes) {}

    static bool HasSignature(Bytes file) {
        return file.size() >= headerSize && file[0] == 10 && file[1] <= withLastPalette && file[2] <= 1;
    }

    bool ReadHeader(Header& header) override {
        if (!HasSignature(file))
            return false;
        const int  version = file[1];
        ByteReader reader(file.subspan(2));
        hasRuns        = reader.U8();
        bits           = reader.U8();
        const int left = reader.U16(), top = reader.U16();
        header.width        = reader.U16() - left + 1;
        header.height       = reader.U16() - top + 1;
        header.xResolution  = reader.U16();
        header.yResolution  = reader.U16();
        const Bytes colours = reader.Block(48);
        reader.U8();
        planes            = reader.U8();
        planeSize         = reader.U16();
        const bool isGrey = reader.U16() == 2;
        packed            = file.subspan(headerSize);

        if (bits == 8 && planes == 1) {
            header.layout = Layout::Pal8;
            TakeLastPalette(header, version == withLastPalette && !isGrey);
        } else if (bits == 8 && (planes == 3 || planes == 4)) {
            header.layout = planes == 3 ? Layout::Bgr24 : Layout::Bgr32;
        } else if ((bits == 1 && planes >= 1 && planes <= 4) || (planes == 1 && (bits == 2 || bits == 4))) {
            const int count = 1 << bits * planes;
            header.layout   = count == 2 ? Layout::Pal1 : Layout::Pal4;
            header.palette =
                version == withoutPalette ? StandardColours(count) : ReadColours(colours.first(3 * count));
            if (count == 2 &&
                (version == withoutPalette || std::ranges::equal(colours.first(3), colours.subspan(3, 3))))
                header.palette = {{0, 0, 0}, {255, 255, 255}};
            else if (count == 2 &&
                     std::ranges::all_of(colours.subspan(1, 5), [](BYTE level) { return level == 0; }))
                header.palette[0] = StandardColours(16)[colours[0] >> 4]; // an older adapter's background
        }
        return int64_t(planeSize) * 8 >= int64_t(header.width) * bits;
    }

    bool ReadPixels(const View& view) override {
        std::vector<BYTE> row(planeSize * planes);
        for (int y = 0; y < view.height; ++y) {
            if (!Unpack(row))
                return false;
            if (planes == 1 && bits != 2)
                std::memcpy(view.Row(y), row.data(), RowBytes(view.layout, view.width));
            else if (bits == 8)
                for (int plane = 0; plane < planes; ++plane)
                    Spread(view.Row(y) + (plane < 3 ? 2 - plane : plane), planes, &row[plane * planeSize],
                           view.width);
            else
                JoinIndices(view.Row(y), row.data(), view.width);
        }
        return true;
    }

private:
    // A file that should have one and has none was cut: no rows are left to read then.
    void TakeLastPalette(Header& header, bool needed) {
        if (packed.size() >= lastPaletteSize && packed.last(lastPaletteSize).front() == lastPaletteMark) {
            header.palette = ReadColours(packed.last(lastPaletteSize - 1));
            packed         = packed.first(packed.size() - lastPaletteSize);
            return;
        }
        header.palette.assign(TovixPixels::GreyPalette(8).begin(), TovixPixels::GreyPalette(8).end());
        if (needed)
            packed = {};
    }

    // A run may go on in the next row.
    bool Unpack(std::span<BYTE> row) {
        const BYTE *from = packed.data(), *const end = from + packed.size();
        for (BYTE *to = row.data(), *const full = to + row.size(); to < full;) {
            if (runLeft) {
                const size_t count = std::min<size_t>(runLeft, full - to);
                to                 = std::fill_n(to, count, runValue);
                runLeft -= count;
            } else if (from == end) {
                return false;
            } else if (const BYTE next = *from++; next < runMark || !hasRuns) {
                *to++ = next;
            } else if (from < end) {
                runLeft  = next - runMark;
                runValue = *from++;
            }
        }
        packed = {from, end};
        return true;
    }

    // Into four bits a pixel. The first plane has the lowest bits.
    void JoinIndices(BYTE* to, const BYTE* row, int width) const {
        for (int x = 0; x < width; ++x) {
            int index = 0;
            for (int plane = 0, at = x * bits; plane < planes; ++plane)
                index |= (row[plane * planeSize + at / 8] >> (8 - bits - at % 8) & ((1 << bits) - 1))
                         << plane;
            to[x / 2] = BYTE(x % 2 ? to[x / 2] | index : index << 4);
        }
    }

    Bytes  file, packed;
    bool   hasRuns = false;
    int    bits = 0, planes = 0;
    size_t planeSize = 0, runLeft = 0;
    BYTE   runValue = 0;
};

} // namespace

const Codec& LibPCX::GetCodec() {
    static const ReadingCodec<PcxReader> codec(ContainerFormat::Pcx, u"pcx");
    return codec;
}

} // namespace TovixIMG
