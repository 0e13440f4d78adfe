#include "platform/base/ByteReader.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/ReadingCodec.h"
#include "platform/codecs/Streams.h"
#include "platform/pixels/PixelServices.h"

#include <bit>

// Sun raster: eight numbers, a colour map, and rows padded to two bytes.

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

enum RasterType : DWORD { Old, Standard, Runs, RedFirst };

constexpr DWORD mapOfPlanes = 1; // all reds, all greens, all blues
constexpr BYTE  runMark     = 0x80;

class SunReader : public Reader {
public:
    explicit SunReader(Bytes bytes) : reader(bytes), isOurs(HasSignature(bytes)) {}

    static bool HasSignature(Bytes file) { return StartsWith(file, "\x59\xA6\x6A\x95"); }

    bool ReadHeader(Header& header) override {
        reader.Take(4);
        header.width      = int(reader.BigU32());
        header.height     = int(reader.BigU32());
        const DWORD depth = reader.BigU32();
        reader.BigU32(); // the length of the rows, which old files leave 0
        type                = reader.BigU32();
        const DWORD mapType = reader.BigU32();
        const Bytes map     = reader.Block(reader.BigU32());

        const size_t colours = mapType == mapOfPlanes && depth <= 8 ? map.size() / 3 : 0;
        for (size_t i = 0; i < colours && i >> depth == 0; ++i)
            header.palette.push_back({map[2 * colours + i], map[colours + i], map[i]});
        if (depth == 1 && colours < 2)
            header.palette = {{255, 255, 255}, {0, 0, 0}};

        header.layout = depth == 1    ? Layout::Pal1
                        : depth == 8  ? (colours ? Layout::Pal8 : Layout::Grey8)
                        : depth == 24 ? Layout::Bgr24
                        : depth == 32 ? Layout::Bgr32
                                      : Layout::None;
        return isOurs && !reader.IsBad() && type <= RedFirst;
    }

    bool ReadPixels(const View& view) override {
        const size_t      size = RowBytes(view.layout, view.width), padded = size + size % 2;
        std::vector<BYTE> unpacked(type == Runs ? padded : 0);
        for (int y = 0; y < view.height; ++y) {
            const BYTE* row = type != Runs       ? reader.Take(padded)
                              : Unpack(unpacked) ? unpacked.data()
                                                 : nullptr;
            if (!row)
                return false;
            if (view.layout == Layout::Bgr32)
                PutAlphaLast(view.Row(y), row, view.width);
            else
                std::memcpy(view.Row(y), row, size);
        }
        if (type == RedFirst && Describe(view.layout).model == TovixPixels::Model::Bgr)
            Kernel::SwapColourOrder(view);
        MendUnusedAlpha(view);
        return true;
    }

private:
    static void PutAlphaLast(BYTE* to, const BYTE* from, int width) {
        for (size_t at = 0; at < size_t(width) * 4; at += 4) {
            DWORD pixel;
            std::memcpy(&pixel, from + at, 4);
            pixel = std::rotr(pixel, 8);
            std::memcpy(to + at, &pixel, 4);
        }
    }

    // The mark, a count less one and a value; or the mark and 0 for itself. A run may go on in the next row.
    bool Unpack(std::span<BYTE> row) {
        for (auto to = row.begin(); to < row.end();) {
            if (runLeft) {
                const size_t count = std::min<size_t>(runLeft, row.end() - to);
                to                 = std::fill_n(to, count, runValue);
                runLeft -= count;
            } else if (const BYTE* next = reader.Take(1); !next) {
                return false;
            } else if (*next != runMark) {
                *to++ = *next;
            } else {
                runLeft  = reader.U8() + 1;
                runValue = runLeft > 1 ? reader.U8() : runMark;
            }
        }
        return !reader.IsBad();
    }

    ByteReader reader;
    bool       isOurs;
    DWORD      type     = Old;
    size_t     runLeft  = 0;
    BYTE       runValue = 0;
};

} // namespace

const Codec& LibRAS::GetCodec() {
    static const ReadingCodec<SunReader> codec(ContainerFormat::SunRaster, u"ras,sun");
    return codec;
}

} // namespace TovixIMG
