#include "platform/base/ByteReader.h"
#include "platform/base/Numbers.h"
#include "platform/codecs/ColourModels.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/PhotoshopResources.h"
#include "platform/codecs/Planes.h"
#include "platform/codecs/ReadingCodec.h"
#include "platform/codecs/Streams.h"
#include "platform/common/Compress.h"
#include "platform/objects/ReadRequest.h"

#include <algorithm>
#include <bit>
#include <numeric>

// Photoshop: a header, a palette, resources, the layers, and then the merged picture, which is all that is
// read. It lies one whole plane after another. The large kind of file differs in the width of some lengths.

namespace TovixIMG {

using namespace std::string_view_literals;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

enum Mode { Bitmap, Greyscale, Indexed, Rgb, Cmyk, Multichannel = 7, Duotone, Lab };
enum ResourceId { Resolution = 1005, Profile = 1039, TransparentIndex = 1047, Version = 1057 };
enum Compression { Plain, PackBits, Zip, ZipOfDifferences };

constexpr int    mostChannels = 256;  // the format allows 56, and some files have more
constexpr size_t mostZipYield = 1032; // bytes that one of a stream can become

size_t ReadLength(ByteReader& reader, bool isLong) {
    const uint64_t high = isLong ? reader.BigU32() : 0;
    return high << 32 | reader.BigU32();
}

struct Layers {
    explicit Layers(int count) : any(count != 0), haveMergedAlpha(count < 0) {}

    bool any, haveMergedAlpha;
};

// Their number is negative where the merged picture has alpha. Deep files keep them in a block after the
// usual place.
Layers FindLayers(ByteReader layers, bool isLarge) {
    if (ReadLength(layers, isLarge) > 0)
        return Layers(int16_t(layers.BigU16()));
    layers.Take(layers.BigU32()); // the global mask
    for (Bytes mark; mark = layers.Block(4), StartsWith(mark, "8BIM") || StartsWith(mark, "8B64");) {
        const Bytes  key       = layers.Block(4);
        const bool   hasLayers = StartsWith(key, "Lr16") || StartsWith(key, "Lr32");
        const size_t size      = ReadLength(layers, isLarge && (hasLayers || mark[2] == '6'));
        if (hasLayers)
            return Layers(int16_t(layers.BigU16()));
        if (StartsWith(key, "Mt"))
            return Layers(-1);
        layers.Take((size + 3) / 4 * 4);
    }
    return Layers(0);
}

// Runs that some programs lead past the end of the row are cut.
bool UnpackBits(std::span<BYTE> row, Bytes packed) {
    ByteReader reader(packed);
    for (size_t at = 0; at < row.size();) {
        const int head = int8_t(reader.U8());
        if (head == -128)
            continue;
        const size_t      stored = std::abs(head) + 1, count = std::min(stored, row.size() - at);
        const BYTE* const from = reader.Take(head < 0 ? 1 : stored);
        if (!from)
            return false;
        if (head < 0)
            std::memset(&row[at], *from, count);
        else
            std::memcpy(&row[at], from, count);
        at += count;
    }
    return true;
}

// Each sample is stored less the one before it. Those of 32 bits count as bytes, sorted by their place in the
// sample.
void AddUpDifferences(std::span<BYTE> row, int depth) {
    if (depth == 16) {
        for (size_t at = 2; at < row.size(); at += 2) {
            const int low = row[at - 1] + row[at + 1];
            row[at]       = BYTE(row[at - 2] + row[at] + (low >> 8));
            row[at + 1]   = BYTE(low);
        }
        return;
    }
    std::partial_sum(row.begin(), row.end(), row.begin());
    if (depth == 32) {
        const std::vector<BYTE> sorted(row.begin(), row.end());
        const size_t            width = row.size() / 4;
        for (int place = 0; place < 4; ++place)
            Spread(&row[place], 4, &sorted[place * width], int(width));
    }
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

    static bool HasSignature(Bytes file) {
        return StartsWith(file, "8BPS\0\1"sv) || StartsWith(file, "8BPS\0\2"sv);
    }

    bool ReadHeader(Header& header) override {
        const Bytes start = reader.Block(12);
        if (!HasSignature(start))
            return false;
        isLarge               = start[5] == 2;
        channels              = reader.BigU16();
        header.height         = int(reader.BigU32());
        header.width          = int(reader.BigU32());
        depth                 = reader.BigU16();
        mode                  = reader.BigU16();
        const Bytes palette   = reader.Block(reader.BigU32());
        const Bytes resources = reader.Block(reader.BigU32());
        layersSize            = ReadLength(reader, isLarge);

        // Channels without a model are inks: two or three lie as red, green and blue do.
        const bool isLoose = mode == Multichannel;
        if (isLoose)
            mode = channels >= 4 ? Cmyk : channels >= 2 ? Rgb : Greyscale;
        colours = mode == Rgb || mode == Lab ? 3 : mode == Cmyk ? 4 : 1;

        if (mode == Bitmap && depth == 1) {
            header.layout  = Layout::Pal1;
            header.palette = {{255, 255, 255}, {0, 0, 0}};
        } else if (mode == Indexed && depth == 8 && palette.size() >= 768) {
            header.layout = Layout::Pal8;
            for (int i = 0; i < 256; ++i)
                header.palette.push_back({palette[512 + i], palette[256 + i], palette[i]});
        } else if (depth == 8 || depth == 16 || (depth == 32 && (mode == Rgb || mode == Greyscale))) {
            const bool wide   = depth > 8;
            header.layout     = mode == Greyscale || mode == Duotone ? (wide ? Layout::Grey16 : Layout::Grey8)
                                : colours == 3                       ? (wide ? Layout::Bgr48 : Layout::Bgr24)
                                : mode == Cmyk                       ? Layout::Cmyk32
                                                                     : Layout::None;
            ByteReader   rest = reader;
            const Layers layers =
                FindLayers(ByteReader(rest.Block(std::min(layersSize, rest.Left()))), isLarge);
            hasLayers = layers.any;
            if (header.layout != Layout::None && channels > colours && !isLoose && layers.haveMergedAlpha)
                header.layout = WithAlpha(header.layout);
        }
        if (!isLoose)
            loss = DescribeLostSpots(resources);
        if (!ReadResources(resources, header) && loss.empty())
            loss = damagedPart;
        if (isLoose || mode == Lab || depth == 32) // it does not describe what they become
            header.profile.clear();
        return !reader.IsBad() && channels >= (isLoose ? 1 : colours) && channels <= mostChannels;
    }

    bool ReadPixels(const View& view) override {
        reader.Take(layersSize);
        const int    compression = reader.BigU16();
        const int    planes = colours + Describe(view.layout).alpha, present = std::min(planes, channels);
        const size_t height = view.height, rowSize = (size_t(view.width) * depth + 7) / 8;

        const std::vector<Bytes> rows = FindRows(compression, present, height, rowSize);
        if (rows.empty())
            return false;
        std::vector<BYTE> unpacked(rowSize);
        for (int y = 0; y < view.height; ++y) {
            if (present < planes) // there is none of the third ink
                std::memset(view.Row(y), 255, RowBytes(view.layout, view.width));
            for (int plane = 0; plane < present; ++plane) {
                const Bytes stored = rows[plane * height + y];
                if (compression == PackBits && !UnpackBits(unpacked, stored))
                    return false;
                Place(view, y, plane, planes, compression == PackBits ? unpacked.data() : stored.data());
            }
        }
        if (!isMerged && hasLayers && IsNotice(view)) {
            ReadRequest::Explain("it was saved without a merged picture");
            return false;
        }

        if (mode == Lab)
            ConvertLab(view, LabAxes::Offset);
        if (planes > colours)
            IsWide(view.layout) ? TakeOffWhite<WORD>(view, planes) : TakeOffWhite<BYTE>(view, planes);
        if (depth == 32)
            ConvertLinearLight(view);
        if (mode == Cmyk)
            InvertInks(view, planes);
        return true;
    }

    std::string GetLoss() const override { return loss; }

private:
    // A file that was saved with its layers alone has white in place of the picture, or words that say so.
    // Those leave most of it white.
    bool IsNotice(const View& view) const {
        int64_t      blackLeft = int64_t(view.width) * view.height / 10;
        const size_t pixelSize = Describe(view.layout).bitsPerPixel / 8,
                     coloured  = pixelSize / (colours + Describe(view.layout).alpha) * std::min(colours, 3);
        for (int y = 0; y < view.height; ++y)
            for (size_t x = 0; x < size_t(view.width); ++x) {
                const Bytes pixel(view.Row(y) + x * pixelSize, coloured);
                blackLeft -= pixel[0] == 0;
                if ((pixel[0] != 0 && pixel[0] != 255) || blackLeft < 0 ||
                    std::ranges::count(pixel, pixel[0]) != std::ssize(pixel))
                    return false;
            }
        return true;
    }

    bool ReadResources(Bytes resources, Header& header) {
        return ForEachResource(resources, [&](int id, std::string_view, Bytes data) {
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
            } else if (id == Version && data.size() > 4) {
                isMerged = data[4];
            }
        });
    }

    // Where each row of the first planes lies. None: the file does not have them.
    std::vector<Bytes> FindRows(int compression, size_t planes, size_t height, size_t rowSize) {
        if (compression == Zip || compression == ZipOfDifferences) {
            const Bytes  packed = reader.Block(reader.Left());
            const size_t size   = channels * height * rowSize;
            if (size > packed.size() * mostZipYield || size > INT32_MAX)
                return {};
            inflated.resize(size);
            if (!TCCompressorZLib::Expand(inflated.data(), size, packed.data(), packed.size()))
                return {};
            for (size_t row = 0; compression == ZipOfDifferences && row < planes * height; ++row)
                AddUpDifferences({&inflated[row * rowSize], rowSize}, depth);
            reader = ByteReader(inflated);
        }

        const bool hasRuns = compression == PackBits;
        ByteReader sizes(reader.Block(hasRuns ? (isLarge ? 4 : 2) * channels * height : 0));
        if (compression > ZipOfDifferences || !reader.Room(planes * height, hasRuns ? 1 : rowSize))
            return {};
        std::vector<Bytes> rows(planes * height);
        for (Bytes& row : rows)
            row = reader.Block(!hasRuns ? rowSize : isLarge ? sizes.BigU32() : sizes.BigU16());
        return reader.IsBad() ? std::vector<Bytes>() : rows;
    }

    void Place(const View& view, int y, int plane, int planes, const BYTE* from) const {
        BYTE* const row     = view.Row(y);
        const int   channel = colours == 3 && plane < 3 ? 2 - plane : plane;
        const auto  word    = [&](size_t x) { return WORD(from[2 * x] << 8 | from[2 * x + 1]); };
        const auto  light   = [&](size_t x) { // what is brighter than white becomes white
            return Clamp<WORD>(std::bit_cast<float>(DWORD(word(2 * x)) << 16 | word(2 * x + 1)) * 0xFFFF +
                               0.5f);
        };
        if (IsWide(view.layout))
            for (size_t x = 0; x < size_t(view.width); ++x)
                reinterpret_cast<WORD*>(row)[x * planes + channel] = depth == 32 ? light(x) : word(x);
        else if (depth == 16) // inks have no wide layout
            for (size_t x = 0; x < size_t(view.width); ++x)
                row[x * planes + channel] = BYTE((word(x) + 128) / 257);
        else if (planes == 1)
            std::memcpy(row, from, RowBytes(view.layout, view.width));
        else
            Spread(row + channel, planes, from, view.width);
    }

    ByteReader        reader;
    std::vector<BYTE> inflated;
    std::string       loss;
    int               channels = 0, colours = 0, depth = 0, mode = 0;
    bool              isLarge = false, isMerged = true, hasLayers = false;
    size_t            layersSize = 0;
};

} // namespace

const Codec& LibPsd::GetCodec() {
    static const ReadingCodec<PsdReader> codec(ContainerFormat::Psd, u"psd");
    return codec;
}

} // namespace TovixIMG
