#include "platform/base/ByteReader.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/PhotoshopResources.h"
#include "platform/codecs/Planes.h"
#include "platform/codecs/ReadingCodec.h"
#include "platform/codecs/Streams.h"

// Photoshop: a header, a palette, resources, the layers, and then the merged picture, which is all that is
// read. It lies one whole plane after another.

namespace TovixIMG {

using namespace std::string_view_literals;
using pixels::Layout;
using pixels::View;

namespace {

constexpr std::string_view extensions[] = {"psd"};

enum Mode { Bitmap, Greyscale, Indexed, Rgb, Cmyk, Duotone = 8 };
enum ResourceId { Resolution = 1005, Profile = 1039, TransparentIndex = 1047 };
enum Compression { Plain, PackBits };

constexpr int mostChannels = 56;

// A negative count of layers says so. Files of 16 bits keep their layers in a block after the usual place.
bool HasMergedAlpha(ByteReader layers) {
    if (layers.BigU32() > 0)
        return int16_t(layers.BigU16()) < 0;
    layers.Take(layers.BigU32()); // the global mask
    while (StartsWith(layers.Block(4), "8BIM")) {
        const Bytes  key  = layers.Block(4);
        const size_t size = layers.BigU32();
        if (StartsWith(key, "Lr16"))
            return int16_t(layers.BigU16()) < 0;
        if (StartsWith(key, "Mt"))
            return true;
        layers.Take((size + 3) / 4 * 4);
    }
    return false;
}

bool UnpackBits(std::span<BYTE> row, Bytes packed) {
    ByteReader reader(packed);
    for (size_t at = 0; at < row.size();) {
        const int head = int8_t(reader.U8());
        if (head == -128)
            continue;
        const size_t      count = std::abs(head) + 1;
        const BYTE* const from  = reader.Take(head < 0 ? 1 : count);
        if (!from || count > row.size() - at)
            return false;
        if (head < 0)
            std::memset(&row[at], *from, count);
        else
            std::memcpy(&row[at], from, count);
        at += count;
    }
    return true;
}

// Transparent colours are stored as they look on white, but not by every program: one that is darker than its
// alpha allows gives such a file away.
template <class Sample>
void TakeOffWhite(const View& view, int channels) {
    constexpr int64_t full = Sample(~0), slack = full / 100;
    for (const bool checking : {true, false})
        for (int y = 0; y < view.height; ++y) {
            Sample* pixel = reinterpret_cast<Sample*>(view.Row(y));
            for (int x = 0; x < view.width; ++x, pixel += channels) {
                const int64_t alpha = pixel[channels - 1];
                for (Sample& level : std::span(pixel, alpha > 0 && alpha < full ? channels - 1 : 0)) {
                    if (!checking)
                        level =
                            Sample(std::max<int64_t>(full - ((full - level) * full + alpha / 2) / alpha, 0));
                    else if (full - level > alpha + slack)
                        return;
                }
            }
        }
}

// They are stored with 255 for no ink.
void InvertInks(const View& view, int channels) {
    for (int y = 0; y < view.height; ++y)
        for (size_t x = 0; x < size_t(view.width); ++x)
            for (BYTE& ink : std::span(view.Row(y) + x * channels, 4))
                ink = BYTE(~ink);
}

class PsdReader : public Reader {
public:
    explicit PsdReader(Bytes bytes) : reader(bytes) {}

    static bool HasSignature(Bytes file) { return StartsWith(file, "8BPS\0\1"sv); }

    bool ReadHeader(Header& header) override {
        if (!HasSignature(reader.Block(12)))
            return false;
        channels              = reader.BigU16();
        header.height         = int(reader.BigU32());
        header.width          = int(reader.BigU32());
        depth                 = reader.BigU16();
        mode                  = reader.BigU16();
        const Bytes palette   = reader.Block(reader.BigU32());
        const Bytes resources = reader.Block(reader.BigU32());
        layersSize            = reader.BigU32();

        const bool wide = depth == 16;
        colours         = mode == Rgb ? 3 : mode == Cmyk ? 4 : 1;
        if (mode == Bitmap && depth == 1) {
            header.layout  = Layout::Pal1;
            header.palette = {{255, 255, 255}, {0, 0, 0}};
        } else if (mode == Indexed && depth == 8 && palette.size() >= 768) {
            header.layout = Layout::Pal8;
            for (int i = 0; i < 256; ++i)
                header.palette.push_back({palette[512 + i], palette[256 + i], palette[i]});
        } else if (depth == 8 || wide) {
            header.layout     = mode == Greyscale || mode == Duotone ? (wide ? Layout::Grey16 : Layout::Grey8)
                                : mode == Rgb                        ? (wide ? Layout::Bgr48 : Layout::Bgr24)
                                : mode == Cmyk                       ? Layout::Cmyk32
                                                                     : Layout::None;
            ByteReader layers = reader;
            if (header.layout != Layout::None && channels > colours &&
                HasMergedAlpha(ByteReader(layers.Block(std::min(layersSize, layers.Left())))))
                header.layout = WithAlpha(header.layout);
        }
        ReadResources(resources, header);
        return !reader.IsBad() && channels >= colours && channels <= mostChannels;
    }

    bool ReadPixels(const View& view) override {
        reader.Take(layersSize);
        const int    compression = reader.BigU16();
        const int    planes      = colours + Describe(view.layout).alpha;
        const size_t height = view.height, rowSize = (size_t(view.width) * depth + 7) / 8;
        if (compression > PackBits)
            return false;

        // Where each row of each plane lies
        ByteReader sizes(reader.Block(compression == PackBits ? 2 * channels * height : 0));
        if (!reader.Room(planes * height, compression == PackBits ? 1 : rowSize))
            return false;
        std::vector<Bytes> rows(planes * height);
        for (Bytes& row : rows)
            row = reader.Block(compression == PackBits ? sizes.BigU16() : rowSize);
        if (reader.IsBad())
            return false;

        std::vector<BYTE> unpacked(rowSize);
        for (int y = 0; y < view.height; ++y) {
            for (int plane = 0; plane < planes; ++plane) {
                const Bytes stored = rows[plane * height + y];
                if (compression == PackBits && !UnpackBits(unpacked, stored))
                    return false;
                Place(view, y, plane, planes, compression == PackBits ? unpacked.data() : stored.data());
            }
        }
        if (planes > colours)
            IsWide(view.layout) ? TakeOffWhite<WORD>(view, planes) : TakeOffWhite<BYTE>(view, planes);
        if (mode == Cmyk)
            InvertInks(view, planes);
        return true;
    }

private:
    static void ReadResources(Bytes resources, Header& header) {
        ForEachResource(resources, [&](int id, std::string_view, Bytes data) {
            ByteReader fields(data);
            if (id == Resolution) {
                header.xResolution = fields.BigU32() / 65536.0;
                fields.Take(4); // the units in which they are shown
                header.yResolution = fields.BigU32() / 65536.0;
            } else if (id == Profile) {
                header.profile.assign(data.begin(), data.end());
            } else if (id == TransparentIndex && header.layout == Layout::Pal8) {
                if (const int index = fields.BigU16(); index < 256 && !fields.IsBad())
                    header.transparentIndex = index;
            }
        });
    }

    void Place(const View& view, int y, int plane, int planes, const BYTE* from) const {
        BYTE* const row     = view.Row(y);
        const int   channel = mode == Rgb && plane < 3 ? 2 - plane : plane;
        const auto  word    = [&](size_t x) { return WORD(from[2 * x] << 8 | from[2 * x + 1]); };
        if (IsWide(view.layout))
            for (size_t x = 0; x < size_t(view.width); ++x)
                reinterpret_cast<WORD*>(row)[x * planes + channel] = word(x);
        else if (depth == 16) // inks have no wide layout
            for (size_t x = 0; x < size_t(view.width); ++x)
                row[x * planes + channel] = BYTE((word(x) + 128) / 257);
        else if (planes == 1)
            std::memcpy(row, from, RowBytes(view.layout, view.width));
        else
            Spread(row + channel, planes, from, view.width);
    }

    ByteReader reader;
    int        channels = 0, colours = 0, depth = 0, mode = 0;
    size_t     layersSize = 0;
};

} // namespace

const Codec& LibPsd::GetCodec() {
    static const ReadingCodec<PsdReader> codec(ContainerFormat::Psd, extensions);
    return codec;
}

} // namespace TovixIMG
