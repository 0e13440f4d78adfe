#include "platform/pdf/Parts.h"

#include "platform/base/ByteReader.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/JpegInBands.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Compress.h"
#include "platform/common/Memory.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/Spread.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace TovixPDF {
namespace {

using TovixPixels::Layout;

// Rows without padding, in the form of the file
struct Samples {
    int               width = 0, height = 0, channels = 1, bits = 8;
    std::vector<BYTE> bytes;
    std::string       palette; // of red, green and blue, or of greys
    bool              greyPalette = false;

    Samples() = default;
    Samples(int columns, int rows, int colours, int depth = 8, std::vector<BYTE> memory = {})
        : width(columns), height(rows), channels(colours), bits(depth), bytes(std::move(memory)) {
        bytes.reserve((Pitch() + 1) * rows); // for the predictor's byte before each row
        bytes.resize(Pitch() * rows);
    }

    size_t      Pitch() const { return (size_t(width) * channels * bits + 7) / 8; }
    BYTE*       Row(int y) { return bytes.data() + y * Pitch(); }
    const BYTE* Row(int y) const { return bytes.data() + y * Pitch(); }
};

// An image as the file takes it, but for its size and mask
struct Encoded {
    Stream      stream;
    int         channels = 1, bits = 8;
    std::string palette;
    bool        greyPalette = false, inverted = false;

    bool IsGrey() const { return channels == 1 && (palette.empty() || greyPalette); }
    bool IsRgb() const { return !IsGrey() && channels != 4; }
};

void ReadInks(const TovixPixels::View& view, Plates plates, int y, BYTE* inks, BYTE* alpha) {
    const int    step     = Describe(view.layout).bitsPerPixel / 8;
    const size_t channels = plates.size() + 4;
    for (size_t i = 0; i < plates.size(); ++i)
        for (int x = 0; x < view.width; ++x)
            inks[channels * x + i] = plates[i].ink.Row(y)[x];
    for (int x = 0; x < view.width; ++x)
        memcpy(inks + channels * x + plates.size(), view.Row(y) + size_t(x) * step, 4);
    for (int x = 0; alpha && x < view.width; ++x)
        alpha[x] = !view.HasTransparency() ? 255
                   : view.alpha            ? view.AlphaRow(y)[x]
                                           : view.Row(y)[size_t(x) * step + 4];
}

void ReadColours(const TovixIMG::Picture& picture, int y, int channels, BYTE* colours, BYTE* alpha) {
    TovixPixels::Colour32 run[TovixPixels::runLength];
    for (int x = 0, count; x < picture.view.width; x += count) {
        count = std::min(TovixPixels::runLength, picture.view.width - x);
        TovixPixels::ReadAsSeen(picture.view, x, y, count, run);
        BYTE* const to = colours + size_t(x) * channels;
        for (int i = 0; i < count; ++i)
            if (channels == 1)
                to[i] = BYTE(run[i]);
            else
                to[3 * i] = BYTE(run[i]), to[3 * i + 1] = BYTE(run[i] >> 8),
                       to[3 * i + 2] = BYTE(run[i] >> 16);
        for (int i = 0; alpha && i < count; ++i)
            alpha[x + i] = picture.keyColour == (run[i] & 0xFFFFFF) ? 0 : BYTE(run[i] >> 24);
    }
}

// A bit for each pixel, set where nothing shows
Samples ReadHoles(const TovixIMG::Picture& picture) {
    const TovixPixels::View& view = picture.view;
    Samples                  holes(view.width, view.height, 1, 1);
    ParallelRows(view.height, view.width, [&](int top, int bottom) {
        std::vector<BYTE> colours(size_t(view.width) * 4), alpha(view.width);
        for (int y = top; y < bottom; ++y) {
            if (IsInk(view.layout))
                ReadInks(view, {}, y, colours.data(), alpha.data());
            else
                ReadColours(picture, y, 1, colours.data(), alpha.data());
            for (int x = 0; x < view.width; ++x)
                holes.Row(y)[x / 8] |= BYTE((alpha[x] == 0) << (7 - x % 8));
        }
    });
    return holes;
}

// Readers that reduce a picture apart from its mask mix in what is hidden beside the visible pixels: black or
// a key colour would be a seam around it.
void ExtendUnderMask(Samples& colours, const Samples& alpha) {
    constexpr BYTE reach = 32; // pixels
    if (std::ranges::find(alpha.bytes, 0) == alpha.bytes.end())
        return;
    std::vector<BYTE> distances(alpha.bytes.size());
    std::ranges::transform(alpha.bytes, distances.begin(),
                           [](BYTE level) { return level > 0 ? BYTE(0) : BYTE(reach + 1); });
    const size_t size = colours.channels;
    TovixPixels::TakeAfterNearest(std::span(distances), alpha.width, [&](size_t to, size_t from) {
        std::copy_n(&colours.bytes[from * size], size, &colours.bytes[to * size]);
    });
}

// Colours, and alpha when it is wanted
std::pair<Samples, Samples> Read(const TovixIMG::Picture& picture, Plates plates, bool withAlpha,
                                 std::vector<BYTE> memory) {
    const TovixPixels::View& view = picture.view;
    Samples                  colours(view.width, view.height,
                    IsInk(view.layout) ? int(plates.size()) + 4
                                     : Describe(view.layout).model == TovixPixels::Model::Grey ? 1
                                                                                               : 3,
                                     8, std::move(memory));
    Samples                  alpha = withAlpha ? Samples(view.width, view.height, 1) : Samples();
    ParallelRows(view.height, view.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            if (colours.channels >= 4)
                ReadInks(view, plates, y, colours.Row(y), withAlpha ? alpha.Row(y) : nullptr);
            else
                ReadColours(picture, y, colours.channels, colours.Row(y), withAlpha ? alpha.Row(y) : nullptr);
    });
    ExtendUnderMask(colours, alpha);
    return {std::move(colours), std::move(alpha)};
}

// One byte a pixel becomes table[byte], in so many bits.
Samples Repack(const Samples& from, int bits, const std::array<BYTE, 256>& table) {
    Samples to(from.width, from.height, 1, bits);
    ParallelRows(from.height, from.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            const BYTE* const source = from.Row(y);
            BYTE* const       target = to.Row(y);
            for (size_t x = 0; x < size_t(from.width); ++x)
                target[x * bits / 8] |= BYTE(table[source[x]] << (8 - bits - x * bits % 8));
        }
    });
    return to;
}

// The colours of a picture that has few, and a byte for each pixel
struct Indexed {
    std::vector<uint32_t> colours;
    Samples               indexes;

    bool IsGrey() const {
        return std::ranges::all_of(colours,
                                   [](uint32_t colour) { return colour == (colour & 255) * 0x010101; });
    }
    bool FitsGreysOf(int bits) const {
        return IsGrey() && std::ranges::all_of(colours, [&](uint32_t colour) {
                   return (colour & 255) % (255 / ((1 << bits) - 1)) == 0;
               });
    }
    Samples AsGreys(int bits) const {
        std::array<BYTE, 256> levels{};
        std::ranges::transform(colours, levels.begin(),
                               [&](uint32_t colour) { return BYTE(colour) >> (8 - bits); });
        return Repack(indexes, bits, levels);
    }
};

// None: there are more than 256.
std::optional<Indexed> Index(const Samples& samples) {
    constexpr uint32_t vacant = ~0u, slots = 1024;
    if (samples.channels >= 4)
        return {};
    std::array<uint32_t, slots> keys;
    std::array<BYTE, slots>     numbers;
    keys.fill(vacant);

    Indexed found;
    found.indexes.width  = samples.width;
    found.indexes.height = samples.height;
    uint32_t last = vacant, slot = 0;
    for (int y = 0; y < samples.height; ++y) {
        found.indexes.bytes.resize(size_t(y + 1) * samples.width); // a photograph ends in its first rows
        const BYTE* from = samples.Row(y);
        BYTE* const to   = found.indexes.Row(y);
        for (int x = 0; x < samples.width; ++x, from += samples.channels) {
            const uint32_t colour =
                samples.channels == 1 ? from[0] * 0x010101 : RGB(from[0], from[1], from[2]);
            if (std::exchange(last, colour) != colour) {
                for (slot = colour * 0x9E3779B1u >> 22; keys[slot] != colour && keys[slot] != vacant;)
                    slot = (slot + 1) % slots;
                if (keys[slot] == vacant) {
                    if (found.colours.size() == 256)
                        return {};
                    keys[slot]    = colour;
                    numbers[slot] = BYTE(found.colours.size());
                    found.colours.push_back(colour);
                }
            }
            to[x] = numbers[slot];
        }
    }
    return found;
}

Samples AtLeastDepth(const Indexed& indexed) {
    const size_t count = indexed.colours.size();
    const int    bits  = count <= 2 ? 1 : count <= 4 ? 2 : count <= 16 ? 4 : 8;
    if (indexed.FitsGreysOf(bits))
        return indexed.AsGreys(bits);

    std::array<BYTE, 256> same;
    std::iota(same.begin(), same.end(), 0);
    Samples samples     = Repack(indexed.indexes, bits, same);
    samples.greyPalette = indexed.IsGrey();
    for (const uint32_t colour : indexed.colours)
        for (int channel = 0; channel < (samples.greyPalette ? 1 : 3); ++channel)
            samples.palette += char(colour >> 8 * channel);
    return samples;
}

// PNG's filter of type 4: each byte less the nearest of its left, upper and upper left neighbours to their
// plane
void Predict(BYTE* __restrict to, const BYTE* row, const BYTE* above, size_t size, size_t step) {
    *to++ = 4;
    for (size_t i = 0; i < step; ++i)
        to[i] = BYTE(row[i] - above[i]);
    for (size_t i = step; i < size; ++i) {
        const int16_t left = row[i - step], up = above[i], corner = above[i - step];
        const auto    distance = [](int16_t value) { return std::max<int16_t>(value, int16_t(-value)); };
        const int16_t toLeft = distance(int16_t(up - corner)), toUp = distance(int16_t(left - corner));
        const int16_t toCorner = distance(int16_t(left + up - 2 * corner));
        const int16_t other    = toUp <= toCorner ? up : corner;
        to[i]                  = BYTE(row[i] - (toLeft <= std::min(toUp, toCorner) ? left : other));
    }
}

// In place, since fresh memory costs more than all the arithmetic: from the last row up, each moves back.
// True: the picture is grainy. A longer search finds little more in that, and takes much longer.
bool PredictRows(std::vector<BYTE>& bytes, size_t pitch, int rows, size_t step,
                 std::vector<BYTE> above = {}) {
    constexpr int sampledRows = 8;
    above.resize(pitch); // of the first row
    std::vector<BYTE> predicted(pitch + 1);
    size_t            exact = 0;
    bytes.resize(predicted.size() * rows);
    for (int y = rows - 1; y >= 0; --y) {
        Predict(predicted.data(), &bytes[y * pitch], y > 0 ? &bytes[(y - 1) * pitch] : above.data(), pitch,
                step);
        std::ranges::copy(predicted, &bytes[y * predicted.size()]);
        if (y % sampledRows == 0)
            exact += std::ranges::count(predicted, 0) * sampledRows;
    }
    return exact < bytes.size() / 2;
}

std::string DescribePredictor(int channels, int bits, int width) {
    return FormatA("/DecodeParms<</Predictor 15/Colors %d/BitsPerComponent %d/Columns %d>>", channels, bits,
                   width);
}

// Tells early whether so many bytes will do, from strips of all over the picture.
bool MayFit(const Samples& samples, size_t room) {
    constexpr int     strips = 8, shareOfEach = 32;
    const int         rows   = samples.height / strips / shareOfEach;
    const size_t      pitch  = samples.Pitch();
    size_t            packed = 0;
    std::vector<BYTE> strip;
    for (int i = 0; rows > 0 && i < strips; ++i) {
        const BYTE* const first = samples.Row(samples.height / strips * i);
        strip.assign(first, first + (rows + 1) * pitch); // the first is only predicted from
        PredictRows(strip, pitch, rows + 1, samples.channels);
        packed += Deflate(std::span(strip).subspan(pitch + 1), 1).size();
    }
    return packed * shareOfEach / 2 <= room;
}

// A large picture is packed in pieces: a buffer that surely holds it would be as large again.
std::vector<BYTE> DeflateWithin(Bytes bytes, int level, size_t room) {
    constexpr size_t large = 64 << 20;
    if (bytes.size() < large)
        return Deflate(bytes, level, room);
    PiecewiseDeflate  packer(std::min(level, 9));
    std::vector<BYTE> packed;
    for (size_t at = 0; at <= bytes.size() && packed.size() <= room; at += large) {
        const bool last = bytes.size() - at < large;
        for (const auto& piece : {packer.Pack(bytes.subspan(at, last ? bytes.size() - at : large)),
                                  last ? packer.Finish() : std::vector<BYTE>()})
            packed.insert(packed.end(), piece.begin(), piece.end());
    }
    return packed.size() <= room ? packed : std::vector<BYTE>();
}

// None: it does not get smaller than that.
std::optional<Stream> Zip(std::string entries, Samples& samples, int level, size_t room = SIZE_MAX) {
    if (level == 0)
        return Stream{std::move(entries), std::move(samples.bytes)};
    if (samples.bits == 8 && samples.palette.empty()) {
        if (room != SIZE_MAX && !MayFit(samples, room))
            return {};
        if (PredictRows(samples.bytes, samples.Pitch(), samples.height, samples.channels))
            level = 1;
        entries += DescribePredictor(samples.channels, 8, samples.width);
    }
    std::vector<BYTE> packed = DeflateWithin(samples.bytes, level, room);
    if (packed.empty())
        return {};
    return Stream{entries + "/Filter/FlateDecode", std::move(packed)};
}

Ref PutSamples(ObjectFile& file, std::string entries, Samples samples) {
    std::vector<BYTE> bytes = std::move(samples.bytes);
    return file.Pack({std::move(entries), std::move(bytes)},
                     [samples = std::move(samples)](Stream& raw, int level) mutable {
        samples.bytes = std::move(raw.bytes);
        Stream packed = *Zip(std::move(raw.entries), samples, level);
        raw.bytes     = std::move(samples.bytes);
        return packed;
    });
}

// Readers know the three kinds of Huffman frames, at 8 bits.
std::optional<Encoded> PassJpeg(Bytes file) {
    constexpr BYTE baseline = 0xC0, progressive = 0xC2, scan = 0xDA, makersNote = 0xEE;
    Encoded        jpeg{{"/Filter/DCTDecode"}, 0};
    bool           marked = false;
    for (size_t at = 2; at + 10 <= file.size() && file[at] == 0xFF && file[at + 1] != scan;) {
        const BYTE marker = file[at + 1];
        if (marker >= baseline && marker <= progressive && file[at + 4] == 8)
            jpeg.channels = file[at + 9];
        marked = marked || (marker == makersNote && memcmp(&file[at + 4], "Adobe", 5) == 0);
        at += marker == 0xFF ? 1 : 2 + ByteReader(file.subspan(at + 2)).BigU16();
    }
    if (jpeg.channels != 1 && jpeg.channels != 3 && jpeg.channels != 4)
        return {};
    jpeg.inverted = marked && jpeg.channels == 4;
    jpeg.stream.bytes.assign(file.begin(), file.end());
    return jpeg;
}

// The joined data chunks are a Flate stream with a predictor.
std::optional<Encoded> PassPng(Bytes file, int width) {
    constexpr size_t signatureSize = 8, frameSize = 12, headerSize = 13;
    constexpr BYTE   grey = 0, rgb = 2, indexed = 3;
    Encoded          png{{}, 0};
    std::string      palette;
    BYTE             kind = grey;
    for (Bytes rest = file.subspan(std::min(signatureSize, file.size())); rest.size() >= frameSize;) {
        const size_t           size = ByteReader(rest).BigU32();
        const std::string_view type(reinterpret_cast<const char*>(&rest[4]), 4);
        if (size > rest.size() - frameSize)
            return {};
        const Bytes data = rest.subspan(8, size);
        rest             = rest.subspan(frameSize + size);
        if (type == "IHDR" && size == headerSize && data[8] <= 8 && data[12] == 0) {
            kind         = data[9];
            png.bits     = data[8];
            png.channels = kind == rgb ? 3 : kind == grey || kind == indexed ? 1 : 0;
        } else if (type == "PLTE") {
            palette.assign(data.begin(), data.end());
        } else if (type == "IDAT") {
            png.stream.bytes.insert(png.stream.bytes.end(), data.begin(), data.end());
        } else if (type == "IEND") {
            break;
        }
    }
    if (png.channels == 0 || png.stream.bytes.empty() || (kind == indexed && palette.size() < 3))
        return {};
    if (kind == indexed) {
        png.palette = palette;
        png.palette.resize(std::min(palette.size() / 3, size_t(1) << png.bits) * 3);
    }
    png.stream.entries = "/Filter/FlateDecode" + DescribePredictor(png.channels, png.bits, width);
    return png;
}

std::optional<Encoded> PassOn(Bytes file, const TovixPixels::View& view) {
    const TovixIMG::Codec* const codec = TovixIMG::Codec::Recognise(file);
    const auto                   info  = codec ? codec->Probe(file) : std::nullopt;
    if (!info || info->width != view.width || info->height != view.height)
        return {};
    return codec == &TovixIMG::LibJPEG::GetCodec()  ? PassJpeg(file)
           : codec == &TovixIMG::LibPNG::GetCodec() ? PassPng(file, view.width)
                                                    : std::nullopt;
}

// Of up to four channels
TovixPixels::View ViewOf(Samples& samples) {
    const Layout layout = samples.channels == 4   ? Layout::Cmyk32
                          : samples.channels == 3 ? Layout::Rgb24
                                                  : Layout::Grey8;
    return {layout, samples.width, samples.height, samples.bytes.data(), ptrdiff_t(samples.Pitch())};
}

std::optional<Encoded> MakeJpeg(Samples& samples, int quality) {
    const auto file = TovixIMG::LibJPEG::GetCodec().Encode(
        {ViewOf(samples)}, {.compression = std::clamp(quality, 1, 100), .transparent = false});
    return file ? PassJpeg({file->GetData(), file->GetSize()}) : std::nullopt;
}

std::optional<Encoded> MakeFax(const Samples& greys) {
    constexpr WORD           stripOffsets = 273, stripSizes = 279;
    static constexpr RGBQUAD paperAndInk[] = {{255, 255, 255}, {0, 0, 0}};
    std::array<BYTE, 256>    isInk{};
    std::fill_n(isInk.begin(), isInk.size() / 2, 1);
    Samples           ink = Repack(greys, 1, isInk);
    TovixPixels::View view{Layout::Pal1, ink.width, ink.height, ink.bytes.data(), ptrdiff_t(ink.Pitch())};
    view.palette    = paperAndInk;
    const auto tiff = TovixIMG::LibTiff::GetCodec().Encode(
        {view}, {.compression = TovixIMG::LibTiff::Group4, .transparent = false});
    if (!tiff)
        return {};
    const TovixIMG::Directory tags({tiff->GetData(), tiff->GetSize()});
    const size_t              start = tags.GetWhole(stripOffsets).value_or(0),
                 size               = tags.GetWhole(stripSizes).value_or(0);
    if (size == 0 || start + size > tiff->GetSize())
        return {};
    return Encoded{
        {FormatA("/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns %d/Rows %d>>", greys.width, greys.height),
         {tiff->GetData() + start, tiff->GetData() + start + size}},
        1,
        1};
}

// The image's entry for it; none where all is opaque
std::string DescribeImage(CSize size, const ImageOptions& options) {
    return FormatA("/Type/XObject/Subtype/Image/Width %d/Height %d", size.cx, size.cy) +
           (options.smooth ? "/Interpolate true" : "");
}

bool IsOpaque(const Samples& alpha) {
    return std::ranges::all_of(alpha.bytes, [](BYTE level) { return level == 255; });
}
bool IsGraded(const Samples& alpha) {
    return std::ranges::any_of(alpha.bytes, [](BYTE level) { return level % 255 != 0; });
}

Syntax PutMask(Document::Parts& parts, const ImageOptions& options, Samples alpha) {
    const std::string  sized = DescribeImage({alpha.width, alpha.height}, options);
    ImageOptions::Mask kind  = options.mask;
    if (kind == ImageOptions::Fitting)
        kind = IsGraded(alpha) && parts.GetVersion() >= 14 ? ImageOptions::Soft : ImageOptions::OneBit;
    if (alpha.bits == 8 && IsOpaque(alpha))
        return parts.New();
    if (kind == ImageOptions::OneBit)
        return parts.New() << "/Mask"
                           << PutSamples(parts.file, sized + "/ImageMask true/BitsPerComponent 1",
                                         alpha.bits == 1 ? std::move(alpha) : Repack(alpha, 1, {1}));
    parts.NeedTransparency();
    return parts.New() << "/SMask"
                       << PutSamples(parts.file, sized + "/ColorSpace/DeviceGray/BitsPerComponent 8",
                                     std::move(alpha));
}

Syntax DescribeColours(Document::Parts& parts, const Encoded& image, Ref spots, double strength = 1) {
    Syntax entries = parts.New() << "/BitsPerComponent" << image.bits << "/ColorSpace";
    if (spots)
        entries << spots;
    else if (image.palette.empty())
        entries << GetSpaceName(image.channels == 4   ? Colour::Cmyk
                                : image.channels == 3 ? Colour::Rgb
                                                      : Colour::Grey);
    else
        entries << "[/Indexed" << GetSpaceName(image.greyPalette ? Colour::Grey : Colour::Rgb)
                << int(image.palette.size() / (image.greyPalette ? 1 : 3)) - 1 << Literal{image.palette}
                << "]";
    if (spots && image.channels == 1) // light becomes ink
        entries << "/Decode[" << strength << "0]";
    else if (image.inverted)
        entries << "/Decode[1 0 1 0 1 0 1 0]";
    return entries << image.stream.entries;
}

// The least of what the options allow
Stream PackPicture(Document::Parts& parts, const std::string& entries, Samples& samples,
                   const std::optional<Indexed>& indexed, std::optional<Encoded> rival,
                   const ImageOptions& options, int level) {
    const auto describe = [&](const Encoded& image) {
        return entries + DescribeColours(parts, image, options.spot, options.spotStrength).text;
    };
    bool       settled = rival && options.compression == ImageOptions::Original;
    const bool fax     = options.compression == ImageOptions::Fax && indexed && indexed->FitsGreysOf(1);
    if (!options.spot && (fax || options.compression == ImageOptions::Jpeg))
        if (std::optional<Encoded> made = fax ? MakeFax(samples) : MakeJpeg(samples, options.quality)) {
            settled = fax || samples.channels == 4;
            if (!rival || made->stream.bytes.size() < rival->stream.bytes.size())
                rival = std::move(made);
        }
    if (rival && (settled || level == 0))
        return {describe(*rival), std::move(rival->stream.bytes)};

    if (indexed && !options.spot)
        samples = AtLeastDepth(*indexed);
    const Encoded plain{{}, samples.channels, samples.bits, samples.palette, samples.greyPalette};
    const size_t  room = rival ? std::max<size_t>(rival->stream.bytes.size(), 1) - 1 : SIZE_MAX;
    if (std::optional<Stream> zip = Zip(describe(plain), samples, level, room))
        return std::move(*zip);
    return {describe(*rival), std::move(rival->stream.bytes)};
}

// Each row is predicted from the one above it, which may lie in the band before.
class BandPacker {
public:
    explicit BandPacker(int level) : packer(std::clamp(level, 1, 5)) {} // 6 takes twice the time

    std::vector<BYTE> Pack(Samples& samples) {
        if (samples.bits == 8) {
            const BYTE* const last = samples.Row(samples.height - 1);
            std::vector<BYTE> next(last, last + samples.Pitch());
            PredictRows(samples.bytes, samples.Pitch(), samples.height, samples.channels,
                        std::exchange(above, std::move(next)));
        }
        return packer.Pack(samples.bytes);
    }
    std::vector<BYTE> Finish() { return packer.Finish(); }

private:
    PiecewiseDeflate  packer;
    std::vector<BYTE> above;
};

void Append(std::vector<BYTE>& to, const std::vector<BYTE>& more) {
    to.insert(to.end(), more.begin(), more.end());
}

// Makes fewer pixels of those in bands, each the mean of what shows in its place: what is hidden would be a
// rim around letters. Rows that are left of a band wait for the next.
class BandReducer {
public:
    BandReducer(CSize size, int factor)
        : whole(size), reduced((size.cx + factor - 1) / factor, (size.cy + factor - 1) / factor) {}

    CSize GetSize() const { return reduced; }

    Samples Reduce(const Samples& band, const Samples& alpha) {
        Samples made(reduced.cx, 0, band.channels);
        sums.resize(made.Pitch() + reduced.cx);
        for (int y = 0; y < band.height; ++y) {
            AddRow(band.Row(y), alpha.Row(y), band.channels);
            if (++rows == GetStart(rowsMade + 1, whole.cy, reduced.cy)) {
                ++rowsMade;
                made.bytes.resize(made.Pitch() * ++made.height);
                TakeRow(made.Row(made.height - 1), band.channels);
            }
        }
        return made;
    }

private:
    // The places are even, so that the colours are not shifted against their mask.
    static int GetStart(int64_t pixel, int whole, int reduced) { return int(pixel * whole / reduced); }

    void AddRow(const BYTE* colours, const BYTE* alpha, int channels) {
        constexpr int shown = 1 << 16; // what is hidden counts only among its like
        uint64_t*     sum   = sums.data();
        for (int pixel = 0, x = 0; pixel < reduced.cx; ++pixel, sum += channels + 1)
            for (const int end = GetStart(pixel + 1, whole.cx, reduced.cx); x < end; ++x) {
                const int weight = alpha[x] > 0 ? shown : 1;
                for (int channel = 0; channel < channels; ++channel)
                    sum[channel] += weight * *colours++;
                sum[channels] += weight;
            }
    }

    void TakeRow(BYTE* to, int channels) {
        for (const uint64_t* sum = sums.data(); sum < sums.data() + sums.size(); sum += channels + 1)
            for (int channel = 0; channel < channels; ++channel)
                *to++ = BYTE((sum[channel] + sum[channels] / 2) / sum[channels]);
        std::ranges::fill(sums, 0);
    }

    const CSize           whole, reduced;
    std::vector<uint64_t> sums; // of each pixel's channels, and how much they count
    int                   rows = 0, rowsMade = 0;
};

class ImageInBands : public BandedImage {
public:
    ImageInBands(Document::Parts& parts, CSize size, const ImageOptions& options, bool waits = false)
        : parts(parts), size(size), options(options), waits(waits), colours(parts.file.level),
          alpha(parts.file.level), reducer(size, options.reduction), colourSize(reducer.GetSize()) {}

    ~ImageInBands() override {
        if (picture && !isFinished) // abandoned, and shown nowhere
            parts.file.EndStream();
    }

    void Add(const TovixIMG::Picture& band, Plates plates = {}) override {
        const bool reduces = options.reduction > 1;
        auto [samples, levels] =
            Read(band, plates, reduces || options.mask != ImageOptions::NoMask, parts.file.TakeSpare());
        if (reduces)
            samples = reducer.Reduce(samples, levels);
        if (channels == 0) {
            channels = samples.channels;
            spots    = plates.empty() ? options.spot : parts.MakeSpace(plates);
            if (options.compression == ImageOptions::Jpeg && !spots &&
                std::max(colourSize.cx, colourSize.cy) <= TovixIMG::JpegInBands::longestSide) {
                TovixPixels::View whole = ViewOf(samples);
                whole.height            = colourSize.cy;
                jpeg.emplace(whole, std::clamp(options.quality, 1, 100));
                zips = channels != 4;
            }
        }
        if (jpeg && samples.height > 0)
            Append(asJpeg, jpeg->Add(ViewOf(samples)));
        if (zips && samples.height > 0)
            Append(asZip, colours.Pack(samples));
        constexpr size_t clearly = 1 << 20; // bytes
        if (!waits)
            Send(clearly);
        parts.file.ReturnSpare(std::move(samples.bytes));
        if (options.mask == ImageOptions::OneBit)
            levels = Repack(levels, 1, {1});
        if (options.mask != ImageOptions::NoMask)
            Append(mask, alpha.Pack(levels));
    }

    Picture Finish() override {
        if (zips)
            Append(asZip, colours.Finish());
        Send(0);
        parts.file.EndStream();
        isFinished = true;
        if (options.mask != ImageOptions::NoMask) {
            Append(mask, alpha.Finish());
            const std::string entries =
                options.mask == ImageOptions::OneBit
                    ? "/ImageMask true/BitsPerComponent 1"
                    : "/ColorSpace/DeviceGray/BitsPerComponent 8" + DescribePredictor(1, 8, size.cx);
            parts.file.PutAsItIs(
                {DescribeImage(size, options) + entries + "/Filter/FlateDecode", std::move(mask)}, maskRef);
        }
        return {picture, double(size.cx), double(size.cy)};
    }

private:
    // Both are made until one of them is so many bytes smaller.
    void Send(size_t lead) {
        if (jpeg && zips && asJpeg.size() + lead <= asZip.size())
            zips = false;
        else if (jpeg && zips && asZip.size() + lead <= asJpeg.size())
            jpeg.reset();
        if (jpeg && zips)
            return;
        if (!picture)
            Begin();
        parts.file.Continue(jpeg ? asJpeg : asZip);
        asJpeg = asZip = {};
    }

    void Begin() {
        if (channels == 3)
            parts.NeedRgb();
        parts.hasRgbImages |= channels == 3;
        parts.hasInkImages |= channels >= 4;
        Encoded image{{jpeg ? "/Filter/DCTDecode"
                            : DescribePredictor(channels, 8, colourSize.cx) + "/Filter/FlateDecode"},
                      channels};
        image.inverted = jpeg && channels == 4;
        Syntax entries = parts.New() << DescribeImage(colourSize, options)
                                     << DescribeColours(parts, image, spots);
        if (options.mask != ImageOptions::NoMask) {
            if (options.mask != ImageOptions::OneBit)
                parts.NeedTransparency();
            maskRef = parts.file.Reserve();
            entries << (options.mask == ImageOptions::OneBit ? "/Mask" : "/SMask") << maskRef;
        }
        picture = parts.file.BeginStream(entries.text);
    }

    Document::Parts&   parts;
    const CSize        size;
    const ImageOptions options;
    const bool         waits;
    BandPacker         colours, alpha;
    BandReducer        reducer;
    const CSize        colourSize;
    std::vector<BYTE>  mask; // packed
    Ref                picture, maskRef, spots;
    int                channels   = 0;
    bool               isFinished = false;

    std::optional<TovixIMG::JpegInBands> jpeg;
    bool                                 zips = true;
    std::vector<BYTE>                    asJpeg, asZip; // not yet in the file
};

// How many pixels of a picture are copied at once
int64_t GetMostCopied() {
    constexpr int bytesPerPixel = 24; // of the budget for all pictures
    return std::clamp<int64_t>(MemoryManager::GetInstance().GetBudget() / bytesPerPixel, 8, 64 << 20);
}

template <class Take>
bool ForEachBand(TovixIMG::Picture picture, Take take) {
    const TovixPixels::View whole = picture.view;
    const int               rows  = int(std::max<int64_t>(GetMostCopied() / 8 / whole.width, 1));
    for (int top = 0; top < whole.height; top += rows) {
        picture.view.bits   = whole.Row(top);
        picture.view.alpha  = whole.alpha ? whole.AlphaRow(top) : nullptr;
        picture.view.height = std::min(rows, whole.height - top);
        if (!take(picture))
            return false;
    }
    return true;
}

// Without a mask. None: it takes more than that.
std::optional<std::vector<BYTE>> PackWithin(const TovixIMG::Picture& picture, int level, size_t room) {
    BandPacker        packer(level);
    std::vector<BYTE> packed;
    const bool        fits = ForEachBand(picture, [&](const TovixIMG::Picture& band) {
        Samples samples = Read(band, {}, false, {}).first;
        Append(packed, packer.Pack(samples));
        return packed.size() < room;
    });
    Append(packed, packer.Finish());
    return fits && packed.size() < room ? std::optional(std::move(packed)) : std::nullopt;
}

bool IsTooLargeToCopy(const TovixPixels::View& view) {
    return int64_t(view.width) * view.height > GetMostCopied() && Describe(view.layout).bitsPerPixel >= 24;
}

} // namespace

// Of photographs with hundreds of megapixels even one copy may be too much.
Picture Document::AddLargeImage(const TovixIMG::Picture& picture, const ImageOptions& options) {
    const TovixPixels::View& view      = picture.view;
    const int                numbers[] = {view.width,
                                          view.height,
                                          int(view.layout),
                                          options.compression,
                                          options.quality,
                                          options.mask,
                                          options.smooth,
                                          int(picture.keyColour.value_or(~0u)),
                                          picture.HasTransparency()};
    const auto               rows      = [&](const BYTE* first, ptrdiff_t pitch) {
        return Bytes(pitch < 0 ? first + pitch * (view.height - 1) : first,
                     size_t(std::abs(pitch)) * view.height);
    };
    const Fingerprint fingerprint({{reinterpret_cast<const BYTE*>(numbers), sizeof numbers},
                                   rows(view.bits, view.pitch),
                                   rows(view.alpha, view.alpha ? view.alphaPitch : 0)});
    if (const auto known = parts->pictures.find(fingerprint); known != parts->pictures.end())
        return known->second;

    const bool             masked   = options.mask != ImageOptions::NoMask && picture.HasTransparency();
    std::optional<Encoded> original = masked ? std::nullopt : PassOn(options.original, view);
    const int              channels = IsInk(view.layout) ? 4 : 3;
    if (original && original->channels != channels)
        original.reset();
    if (!masked && options.compression == ImageOptions::Jpeg)
        if (const auto file = TovixIMG::LibJPEG::GetCodec().Encode(
                picture, {.compression = std::clamp(options.quality, 1, 100), .transparent = false}))
            if (auto made = PassJpeg({file->GetData(), file->GetSize()});
                made && (!original || made->stream.bytes.size() < original->stream.bytes.size()))
                original = std::move(made);

    if (!original) {
        ImageOptions fitting = options;
        if (!masked)
            fitting.mask = ImageOptions::NoMask;
        else if (options.mask == ImageOptions::Fitting)
            fitting.mask = parts->GetVersion() < 14 ? ImageOptions::OneBit : ImageOptions::Soft;
        ImageInBands bands(*parts, CSize(view.width, view.height), fitting);
        ForEachBand(picture, [&](const TovixIMG::Picture& band) { return bands.Add(band), true; });
        return parts->pictures[fingerprint] = bands.Finish();
    }
    if (channels == 3) {
        parts->NeedRgb();
        parts->hasRgbImages = true;
    }
    parts->hasInkImages |= channels == 4;
    if (auto packed = PackWithin(picture, parts->file.level, original->stream.bytes.size()))
        original =
            Encoded{{DescribePredictor(channels, 8, view.width) + "/Filter/FlateDecode", std::move(*packed)},
                    channels};
    const Syntax entries = parts->New() << DescribeImage({view.width, view.height}, options)
                                        << DescribeColours(*parts, *original, {});
    return parts->pictures[fingerprint] = {
               parts->file.PutAsItIs({entries.text, std::move(original->stream.bytes)}), double(view.width),
               double(view.height)};
}

std::unique_ptr<BandedImage> Document::StartImage(CSize size, const ImageOptions& options, bool waits) {
    return std::make_unique<ImageInBands>(*parts, size, options, waits);
}

std::optional<Picture> Document::AddImage(const TovixIMG::Picture& picture, const ImageOptions& given,
                                          Plates plates) {
    const TovixPixels::View& view = picture.view;
    if (view.IsEmpty())
        return {};
    ImageOptions options = given;
    if (!plates.empty())
        options.spot = parts->MakeSpace(plates);
    if (IsTooLargeToCopy(view) && !options.spot)
        return AddLargeImage(picture, options);
    auto [samples, alpha] =
        Read(picture, plates, options.mask != ImageOptions::NoMask && picture.HasTransparency(),
             parts->file.TakeSpare());
    if (!options.outline.view.IsEmpty() && alpha.width > 0)
        alpha = ReadHoles(std::exchange(options.outline, {}));
    // An original shows the same pixels, so it makes no other picture of them.
    const int         numbers[] = {view.width,          view.height,
                                   samples.channels,    options.compression,
                                   options.quality,     alpha.width > 0 ? options.mask : 0,
                                   options.spot.number, int(options.spotStrength * 1000),
                                   options.smooth};
    const Fingerprint fingerprint(
        {{reinterpret_cast<const BYTE*>(numbers), sizeof numbers}, samples.bytes, alpha.bytes});
    if (const auto known = parts->pictures.find(fingerprint); known != parts->pictures.end()) {
        parts->file.ReturnSpare(std::move(samples.bytes));
        return known->second;
    }

    std::optional<Indexed> indexed = Index(samples);
    const bool             grey    = indexed && indexed->IsGrey();
    if (grey && samples.channels != 1)
        samples = indexed->AsGreys(8);
    if (options.spot && plates.empty() && !grey)
        Refuse(ValueError, "Only a grey picture can be given an ink");

    std::optional<Encoded> original = PassOn(options.original, view);
    bool                   isRgb    = samples.channels == 3;
    if (original && ((original->channels == 4) != (samples.channels == 4) ||
                     (!original->IsGrey() && grey && (options.spot || parts->IsX()))))
        original.reset();
    else if (original)
        isRgb |= original->IsRgb();
    if (isRgb) {
        parts->NeedRgb();
        parts->hasRgbImages = true;
    }
    parts->hasInkImages = parts->hasInkImages || samples.channels >= 4;
    std::string entries = DescribeImage({view.width, view.height}, options);
    entries += PutMask(*parts, options, std::move(alpha)).text;

    std::vector<BYTE> bytes             = std::move(samples.bytes);
    const Ref         object            = parts->file.Pack({std::move(entries), std::move(bytes)},
                                                           [parts = parts.get(), options, samples = std::move(samples),
                                         indexed = std::move(indexed),
                                         original = std::move(original)](Stream& raw, int level) mutable {
        samples.bytes = std::move(raw.bytes);
        Stream packed =
            PackPicture(*parts, raw.entries, samples, indexed, std::move(original), options, level);
        raw.bytes = std::move(samples.bytes);
        return packed;
    });
    return parts->pictures[fingerprint] = {object, double(view.width), double(view.height)};
}

bool Document::IsSmaller(const TovixIMG::Picture& picture, const TovixIMG::Picture& other,
                         const ImageOptions& options) const {
    const int  level   = parts->file.level;
    const auto measure = [&](const TovixIMG::Picture& measured) {
        auto [samples, alpha] =
            Read(measured, {}, options.mask != ImageOptions::NoMask && measured.HasTransparency(), {});
        const std::optional<Indexed> indexed = Index(samples);
        if (indexed && indexed->IsGrey())
            samples = indexed->AsGreys(8);
        size_t size = PackPicture(*parts, {}, samples, indexed, {}, options, level).bytes.size();
        if (options.outline.view.IsEmpty() && !IsOpaque(alpha)) { // an outline is the mask of both
            const bool soft = options.mask != ImageOptions::OneBit && IsGraded(alpha);
            Samples    mask = soft ? std::move(alpha) : Repack(alpha, 1, {1});
            size += Zip({}, mask, level)->bytes.size();
        }
        return size;
    };
    const auto sample = [&](TovixIMG::Picture strip) { // of all over the picture
        constexpr int strips = 8, shareOfEach = 32;
        const auto    whole = strip.view;
        size_t        size  = 0;
        for (int i = 0; i < strips; ++i) {
            const int top     = whole.height / strips * i;
            strip.view.bits   = whole.Row(top);
            strip.view.alpha  = whole.alpha ? whole.AlphaRow(top) : nullptr;
            strip.view.height = whole.height / strips / shareOfEach;
            size += strip.view.height > 0 ? measure(strip) : 0;
        }
        return size;
    };
    return sample(picture) <= 2 * sample(other) && measure(picture) < measure(other);
}

int Document::LoadImage(const CString& name, ImageOptions::Mask mask) {
    if (parts->LeavesOut("fields or media to show a picture in"))
        return -1;
    const auto                   file    = parts->Read(name);
    const Bytes                  bytes   = file ? Bytes(file->GetData(), file->GetSize()) : Bytes();
    const TovixIMG::Codec* const codec   = TovixIMG::Codec::Recognise(bytes);
    const auto                   picture = codec ? codec->Decode(bytes) : std::nullopt;
    const auto                   image =
        picture ? AddImage(*picture, {.compression = ImageOptions::Original, .mask = mask, .original = bytes})
                                  : std::nullopt;
    if (!image)
        LeaveOut(FormatA("the picture '%s' cannot be read", name));
    return image ? parts->Keep(*image) : -1;
}

Ref Document::Parts::PutTemplate(Content& content, double width, double height, const T2DLtGeneral& turn) {
    const Bytes bytes   = content.Finish();
    Syntax      entries = New() << "/Type/XObject/Subtype/Form/BBox" << Box{0, 0, width, height};
    if (!turn.IsIdentity())
        entries << "/Matrix[" << turn << "]";
    return file.Pack(entries << content.GetResources(New()), bytes);
}

T2DLtGeneral Fit(const Picture& picture, const Box& box, bool keepProportions) {
    double width = box.Width(), height = box.Height();
    if (keepProportions) {
        const double scale = std::min(width / picture.width, height / picture.height);
        width              = picture.width * scale;
        height             = picture.height * scale;
    }
    return {width, 0,      box.left + (box.Width() - width) / 2,
            0,     height, box.bottom + (box.Height() - height) / 2};
}

int Document::MakeTemplate(int image, CSize size, CSize box, bool keepProportions) {
    const Picture picture = parts->Find<Picture>(image);
    if (size.cx <= 0 || size.cy <= 0)
        return -1;
    Content content(*this);
    content.Draw(picture, Fit(picture, {0, 0, double(box.cx), double(box.cy)}, keepProportions));
    return parts->Keep(
        Picture{parts->PutTemplate(content, size.cx, size.cy), double(size.cx), double(size.cy), true});
}

} // namespace TovixPDF
