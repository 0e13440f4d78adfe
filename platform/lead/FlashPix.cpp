#include "platform/lead/FlashPix.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Reader.h"
#include "platform/objects/FFSummaryInfo.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>
#include <array>

namespace Lead {

using namespace TovixIMG;
using TovixPixels::Layout;
using TovixPixels::View;
using Section = TCPropertySection;

namespace {

constexpr Layout layouts[] = {Layout::Grey8, Layout::Bgr24, Layout::Bgr32};

// The classes of storages, streams and property sets differ in their first number only.
enum Class : DWORD {
    TileTable  = 0x00010000,
    TileData   = 0x00010100,
    Store      = 0x56616000,
    DataObject = 0x56616080,
    Level      = 0x56616100,
    Contents   = 0x56616400,
    Whole      = 0x56616700,
    GlobalInfo = 0x56616F00
};

constexpr GUID IdOf(Class kind) { return {kind, 0xC154, 0x11CE, {0x85, 0x53, 0, 0xAA, 0, 0xA1, 0xF9, 0x5B}}; }

// Of the contents. The second group is there for each level, and the JPEG tables for each index.
enum Property : DWORD {
    LevelCount = 0x01000000,
    FullWidth  = 0x01000002,
    FullHeight,
    ShownHeight,
    ShownWidth,
    ShownUnit,
    LevelWidth = 0x02000000,
    LevelHeight,
    LevelColours,
    LevelNumbers,
    LevelFilter,
    JpegTables = 0x03000001
};

constexpr DWORD Of(Property property, int index) { return property | DWORD(index) << 16; }

// A channel is named by its colour space and, in the low half, its place there.
enum Space : DWORD { Colourless, Grey, PhotoYcc, Rgb };
constexpr DWORD opacity = 0x7FFE, premultiplied = 0x8000;

enum Packing : DWORD { Plain, OneColour, Jpeg };

constexpr const char *storeName = "Data Object Store 000001", *contentsName = "\005Image Contents";
constexpr int         tileSide = 64, mostLevels = 28;
constexpr size_t      streamHeadSize = 28, tableHeadSize = 36, entrySize = 16;

std::string NameLevel(const std::string& folder, int level) {
    return FormatA("%sResolution %04d", folder, level);
}

int CountTiles(int side) { return (side - 1) / tileSide + 1; }

// ---- Reading

// A JPEG file out of a tile and the tables that tiles share. Its marker says what the channels are, which
// nothing in them may contradict.
std::vector<BYTE> JoinJpeg(Bytes tables, Bytes tile, int channels, bool isConverted) {
    constexpr BYTE start[]    = {0xFF, 0xD8, 0xFF, 0xEE, 0, 14, 'A', 'd', 'o', 'b', 'e', 0, 100, 0, 0, 0, 0};
    constexpr BYTE endOfImage = 0xD9, startOfScan = 0xDA, firstNote = 0xE0;

    ByteWriter file;
    file.Bytes(start).U8(!isConverted ? 0 : channels == 4 ? 2 : 1);
    for (Bytes rest : {tables, tile})
        for (rest = rest.subspan(std::min<size_t>(rest.size(), 2));
             rest.size() >= 4 && rest[1] != endOfImage;) {
            const size_t length = rest[1] == startOfScan
                                      ? rest.size()
                                      : std::min<size_t>(2 + (rest[2] << 8 | rest[3]), rest.size());
            if (rest[1] < firstNote)
                file.Bytes(rest.first(length));
            rest = rest.subspan(length);
        }
    return std::move(file.bytes);
}

// The pixels arrive as second chroma, first chroma, luma. Highlights beyond white are cut off.
void FromPhotoYcc(const View& view, int channels) {
    for (int y = 0; y < view.height; ++y)
        for (size_t x = 0; x < size_t(view.width); ++x) {
            BYTE* const  pixel = view.Row(y) + x * channels;
            const double luma = 1.3584 * pixel[2] + 0.5, blue = 2.2179 * (pixel[1] - 156),
                         red = 1.8215 * (pixel[0] - 137);
            pixel[0]         = Clamp<BYTE>(luma + blue);
            pixel[1]         = Clamp<BYTE>(luma - 0.194 * blue - 0.509 * red);
            pixel[2]         = Clamp<BYTE>(luma + red);
        }
}

class FlashPixReader : public Reader {
public:
    explicit FlashPixReader(Bytes bytes) : file(bytes) {}

    bool ReadHeader(Header& header) override {
        if (!TCFFStorage::IsStorage(file) || !storage.Open(file) ||
            !(Enter(storeName + std::string("/")) || Enter({})))
            return false;
        const int count = contents.GetNumber(LevelCount).value_or(0);
        if (count < 1 || count > mostLevels)
            return false;
        level         = count - 1;
        header.width  = contents.GetNumber(FullWidth).value_or(0);
        header.height = contents.GetNumber(FullHeight).value_or(0);
        header.layout = ReadChannels();

        constexpr double inches[] = {1, 1 / metresPerInch, 1 / centimetresPerInch, 0.1 / centimetresPerInch};
        const size_t     unit     = contents.GetNumber(ShownUnit).value_or(0);
        const auto       density  = [&](int pixels, Property side) {
            const double length = ByteReader(contents.Find(side, Section::Float)).F32();
            return length > 0 && unit < std::size(inches) ? pixels / (length * inches[unit]) : 0;
        };
        header.xResolution = density(header.width, ShownWidth);
        header.yResolution = density(header.height, ShownHeight);
        return true;
    }

    bool ReadPixels(const View& view) override {
        const std::string start = NameLevel(folder, level) + "/Subimage 0000 ";
        const auto        head  = storage.ReadStream((start + "Header").c_str()),
                   data         = storage.ReadStream((start + "Data").c_str());
        if (!head || !data || head->size() < streamHeadSize || data->size() < streamHeadSize)
            return false;

        const int  across = CountTiles(view.width), count = across * CountTiles(view.height);
        ByteReader table(Bytes(*head).subspan(streamHeadSize));
        table.U32();
        for (const int expected : {view.width, view.height, count, tileSide, tileSide, channels})
            if (table.I32() != expected)
                return false;
        const size_t first = table.U32(), step = table.U32();

        const Bytes tiles = Bytes(*data).subspan(streamHeadSize);
        allowance         = tiles.size();
        for (int i = 0; i < count; ++i) {
            if (step < entrySize || !ReadTile(table.Part(first + i * step, entrySize), tiles))
                return false;
            PlaceTile(view, i % across * tileSide, i / across * tileSide);
        }
        if (isPremultiplied)
            Demultiply(view);
        if (space == PhotoYcc)
            FromPhotoYcc(view, channels);
        return true;
    }

private:
    bool Enter(std::string name) {
        folder            = std::move(name);
        const auto stream = storage.ReadStream((folder + contentsName).c_str());
        return stream && contents.Read(*stream, IdOf(Contents));
    }

    // Opacity may come first or last; alone it is shown as grey.
    Layout ReadChannels() {
        ByteReader names(contents.GetBlob(Of(LevelColours, level)));
        names.U32();
        channels = names.I32();
        if (channels < 1 || channels > int(places.size()))
            return Layout::None;

        const int colours = channels < 3 ? 1 : 3;
        unsigned  taken   = 0;
        for (int& place : std::span(places).first(channels)) {
            const DWORD name = names.U32(), index = name & (premultiplied - 1);
            if (index != opacity) {
                space           = name >> 16 & 0x7FFF;
                isPremultiplied = channels > colours && name & premultiplied;
            }
            place = index == opacity ? channels - 1 : colours - 1 - int(index);
            taken |= place >= 0 ? 1 << place : 0;
        }
        const bool fits = colours == 1 ? space <= Grey : space == PhotoYcc || space == Rgb;
        if (names.IsBad() || !fits || taken != (1u << channels) - 1)
            return Layout::None;
        const Layout opaque = colours == 1 ? Layout::Grey8 : Layout::Bgr24;
        return channels > colours ? WithAlpha(opaque) : opaque;
    }

    // Into `tile`, with its channels as the file orders them
    bool ReadTile(ByteReader entry, Bytes tiles) {
        const size_t offset = entry.U32(), size = entry.U32();
        const DWORD  packing = entry.U32();
        const Bytes  details = entry.Block(4);
        const size_t length  = size_t(tileSide) * tileSide * channels;
        if (entry.IsBad())
            return false;
        if (packing == OneColour) {
            for (size_t at = 0; at < length; ++at)
                tile[at] = details[at % channels];
            return true;
        }

        const Bytes stored = ByteReader(tiles).Part(offset, size).Block(size);
        if (stored.empty() || size > allowance) // all entries could name the same bytes
            return false;
        allowance -= size;
        if (packing == Plain && size >= length)
            std::copy_n(stored.begin(), length, tile.begin());
        return packing == Plain ? size >= length
                                : packing == Jpeg && ReadJpeg(stored, details[2], details[3]);
    }

    // Converted colours with opacity are those of the negative, which is how JPEG files hold inks.
    bool ReadJpeg(Bytes stored, bool isConverted, int tablesIndex) {
        constexpr size_t mostTableBytes = 4096;
        const Bytes      tables   = tablesIndex ? contents.GetBlob(Of(JpegTables, tablesIndex)) : Bytes();
        const auto       intoTile = [&](View shape) {
            const bool fits = shape.width == tileSide && shape.height == tileSide &&
                              Describe(shape.layout).bitsPerPixel == 8 * channels;
            return fits ? View{shape.layout, tileSide, tileSide, tile.data(), tileSide * channels} : View();
        };
        if (tables.size() > mostTableBytes)
            return false;
        const auto picture = LibJPEG::GetCodec().Decode(JoinJpeg(tables, stored, channels, isConverted),
                                                        {.invertCmykJpegs = false}, intoTile);
        return picture && (channels != 3 || Kernel::SwapColourOrder(picture->view));
    }

    void PlaceTile(const View& view, int left, int top) const {
        const int width = std::min(tileSide, view.width - left);
        for (int y = 0; y < std::min(tileSide, view.height - top); ++y) {
            BYTE* const       to   = view.Row(top + y) + size_t(left) * channels;
            const BYTE* const from = &tile[y * tileSide * channels];
            for (int channel = 0; channel < channels; ++channel)
                for (int x = 0; x < width; ++x)
                    to[x * channels + places[channel]] = from[x * channels + channel];
        }
    }

    Bytes       file;
    TCFFStorage storage;
    std::string folder;
    Section     contents;

    int                level = 0, channels = 0;
    std::array<int, 4> places{}; // of each stored channel in our pixels
    DWORD              space           = Colourless;
    bool               isPremultiplied = false;

    size_t                                    allowance = 0;
    std::array<BYTE, tileSide * tileSide * 4> tile;
};

// ---- Writing

// One level as the file has it: red first, and colours times their opacity
struct Samples {
    Samples(int across, int down, int each)
        : width(across), height(down), channels(each), bytes(size_t(across) * down * each) {}

    explicit Samples(const View& view)
        : Samples(view.width, view.height, Describe(view.layout).bitsPerPixel / 8) {
        BYTE* to = bytes.data();
        for (int y = 0; y < height; ++y)
            for (const BYTE *from = view.Row(y), *const end = from + size_t(width) * channels; from < end;
                 from += channels)
                for (int i = 0; i < channels; ++i)
                    *to++ = channels == 1 || i == 3 ? from[i]
                            : channels == 3         ? from[2 - i]
                                                    : BYTE((from[2 - i] * from[3] + 127) / 255);
    }

    // Beyond the edges the last pixels go on.
    const BYTE* At(int x, int y) const {
        return &bytes[(size_t(std::min(y, height - 1)) * width + std::min(x, width - 1)) * channels];
    }

    Samples Halved() const {
        Samples half((width + 1) / 2, (height + 1) / 2, channels);
        BYTE*   to = half.bytes.data();
        for (int y = 0; y < height; y += 2)
            for (int x = 0; x < width; x += 2)
                for (int i = 0; i < channels; ++i)
                    *to++ =
                        BYTE((At(x, y)[i] + At(x + 1, y)[i] + At(x, y + 1)[i] + At(x + 1, y + 1)[i] + 2) / 4);
        return half;
    }

    int               width, height, channels;
    std::vector<BYTE> bytes;
};

Bytes BytesOf(const GUID& id) { return {reinterpret_cast<const BYTE*>(&id), sizeof id}; }

void SetUnsigned(Section& section, DWORD id, DWORD number) {
    section.Set(id, Section::Unsigned, ByteWriter().U32(number).bytes);
}

void SetList(Section& section, DWORD id, std::initializer_list<DWORD> numbers) {
    ByteWriter list;
    list.U32(numbers.size());
    for (const DWORD number : numbers)
        list.U32(number);
    section.Set(id, Section::ListOf | Section::Unsigned, list.bytes);
}

class FlashPixWriter {
public:
    std::vector<BYTE> Write(const Picture& picture) {
        const View& view  = picture.view;
        int         count = 1;
        for (int side = std::max(view.width, view.height); side > tileSide; side = (side + 1) / 2)
            ++count;

        storage.Create();
        Samples samples(view);
        if (samples.bytes.size() > INT32_MAX / 2) // the places of tiles have 32 bits
            return {};
        for (int level = count; level-- > 0; samples = samples.Halved())
            WriteLevel(samples, level, level == count - 1);

        SetUnsigned(contents, LevelCount, count);
        SetUnsigned(contents, FullWidth, view.width);
        SetUnsigned(contents, FullHeight, view.height);
        if (picture.xResolution > 0 && picture.yResolution > 0) {
            contents.Set(ShownWidth, Section::Float,
                         ByteWriter().F32(float(view.width) / picture.xResolution).bytes);
            contents.Set(ShownHeight, Section::Float,
                         ByteWriter().F32(float(view.height) / picture.yResolution).bytes);
            SetUnsigned(contents, ShownUnit, 0);
        }
        WriteSet(folder + contentsName, contents, Contents);
        storage.SetClass(storeName, IdOf(Store));
        WriteView(view);
        return storage.ToBytes();
    }

private:
    static ByteWriter StartStream(Class kind) {
        ByteWriter stream;
        stream.U16(0xFFFE).U16(0).U32(0).Bytes(BytesOf(IdOf(kind))).U32(0);
        return stream;
    }

    // Its class stands in the set's head too.
    void WriteSet(const std::string& name, const Section& section, Class kind) {
        constexpr size_t  classAt = 8;
        std::vector<BYTE> set     = section.Write(IdOf(kind));
        std::ranges::copy(BytesOf(IdOf(kind)), set.begin() + classAt);
        storage.WriteStream(name.c_str(), set);
    }

    void WriteLevel(const Samples& samples, int level, bool isFull) {
        const int  channels = samples.channels;
        ByteWriter table = StartStream(TileTable), data = StartStream(TileData);
        table.U32(tableHeadSize).U32(samples.width).U32(samples.height);
        table.U32(CountTiles(samples.width) * CountTiles(samples.height));
        table.U32(tileSide).U32(tileSide).U32(channels).U32(tableHeadSize).U32(entrySize);
        for (int top = 0; top < samples.height; top += tileSide)
            for (int left = 0; left < samples.width; left += tileSide) {
                table.U32(data.bytes.size() - streamHeadSize)
                    .U32(tileSide * tileSide * channels)
                    .U32(Plain)
                    .U32(0);
                const int inside = std::min(tileSide, samples.width - left);
                for (int y = top; y < top + tileSide; ++y) {
                    data.Bytes({samples.At(left, y), size_t(inside) * channels});
                    for (int x = inside; x < tileSide; ++x)
                        data.Bytes({samples.At(left + x, y), size_t(channels)});
                }
            }
        const std::string name = NameLevel(folder, level);
        storage.WriteStream((name + "/Subimage 0000 Header").c_str(), table.bytes);
        storage.WriteStream((name + "/Subimage 0000 Data").c_str(), data.bytes);
        storage.SetClass(name, IdOf(Level));

        constexpr DWORD unsignedByte = 17, meanOfFour = 2;
        ByteWriter      names;
        names.U32(8 + 4 * channels).U32(1).U32(channels);
        for (DWORD i = 0; i < DWORD(channels); ++i)
            names.U32((channels == 1 ? Grey : Rgb) << 16 | (i == 3          ? opacity
                                                            : channels == 4 ? i | premultiplied
                                                                            : i));
        SetUnsigned(contents, Of(LevelWidth, level), samples.width);
        SetUnsigned(contents, Of(LevelHeight, level), samples.height);
        contents.Set(Of(LevelColours, level), Section::Blob, names.bytes);
        SetList(contents, Of(LevelNumbers, level), {unsignedByte});
        contents.SetNumber(Of(LevelFilter, level), isFull ? 0 : meanOfFour);
    }

    // What the file shows: its one picture, which nothing has made and nothing changes
    void WriteView(const View& view) {
        constexpr DWORD objectId = 0x00010000, own = 0x00010100, cachedSize = 0x10000000,
                        existsForGood = 0x00010001;

        Section global, object;
        SetList(global, own, {1});       // shown pictures
        SetUnsigned(global, own + 1, 1); // the highest number of a picture,
        SetUnsigned(global, own + 2, 0); // of a transform
        SetUnsigned(global, own + 3, 0); // and of an operation
        object.Set(objectId, Section::ClassId, BytesOf(IdOf(Store)));
        SetUnsigned(object, own, existsForGood);
        SetUnsigned(object, own + 1, 0); // the transform that made it,
        SetList(object, own + 2, {});    // and those that use it
        SetUnsigned(object, cachedSize, view.height);
        SetUnsigned(object, cachedSize + 1, view.width);

        WriteSet("\005Global Info", global, GlobalInfo);
        WriteSet("\005Data Object 000001", object, DataObject);
        TCFFSummaryInfo().WriteToStorage(storage);
        storage.SetClass({}, IdOf(Whole));
    }

    const std::string folder = storeName + std::string("/");
    TCFFStorage       storage;
    Section           contents;
};

class FlashPixCodec : public Codec {
public:
    FlashPixCodec() : Codec({{}, u"fpx", {Formats::Bgr32, Formats::Grey8 | Formats::Bgr24}, layouts}) {}

private:
    bool HasSignature(Bytes file) const override { return TCFFStorage::IsStorage(file); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<FlashPixReader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ImportLib::ExportOptions&) const override {
        return FlashPixWriter().Write(picture);
    }
};

} // namespace

const Codec& GetFlashPixCodec() {
    static const FlashPixCodec codec;
    return codec;
}

} // namespace Lead
