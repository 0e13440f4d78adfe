#include "platform/lead/Gem.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/base/Numbers.h"
#include "platform/codecs/ReadingCodec.h"
#include "platform/codecs/Streams.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

namespace Lead {

using namespace TovixIMG;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr std::string_view paletteMark = "XIMG";

constexpr int plainHeaderWords = 8, paletteStartWords = 3, fullLevel = 1000, longestSolid = 127,
              longestLiteral = 255;
constexpr BYTE   patternMark = 0, literalMark = 0x80, solidOnes = 0x80;
constexpr double micronsPerInch = 25400;

struct Fields {
    explicit Fields(ByteReader& reader) {
        for (int* field :
             {&version, &headerWords, &planes, &patternSize, &xMicrons, &yMicrons, &width, &height})
            *field = reader.BigU16();
    }

    // There is no signature.
    bool MakeSense() const {
        return version <= 2 && headerWords >= plainHeaderWords && headerWords <= 64 && planes >= 1 &&
               planes <= 4 && patternSize >= 1 && patternSize <= 8 && width > 0 && height > 0;
    }

    int version, headerWords, planes, patternSize, xMicrons, yMicrons, width, height;
};

// The desktop's: white, the primaries, with four planes their dark forms too, and black last
std::vector<RGBQUAD> StandardColours(int planes) {
    std::vector<RGBQUAD> colours;
    for (int i = 0; i < 1 << planes; ++i) {
        const auto level = [&](int bit) { return BYTE(!(i & bit) ? 0 : i & 8 ? 0xAA : 0xFF); };
        colours.push_back({level(4), level(2), level(1)});
    }
    if (planes == 4) {
        colours[7] = {0xAA, 0xAA, 0xAA};
        colours[8] = {0x55, 0x55, 0x55};
    }
    colours.front() = {255, 255, 255};
    colours.back()  = {};
    return colours;
}

class GemReader : public Reader {
public:
    explicit GemReader(Bytes file) : reader(file), fields(reader) {}

    static bool HasSignature(Bytes file) { return IsGem(file); }

    bool ReadHeader(Header& header) override {
        if (!fields.MakeSense())
            return false;
        header.width       = fields.width;
        header.height      = fields.height;
        header.layout      = fields.planes == 1 ? Layout::Pal1 : Layout::Pal4;
        header.xResolution = fields.xMicrons ? micronsPerInch / fields.xMicrons : 0;
        header.yResolution = fields.yMicrons ? micronsPerInch / fields.yMicrons : 0;
        header.palette     = StandardColours(fields.planes);

        ByteReader more(reader.Block(2 * (fields.headerWords - plainHeaderWords)));
        if (StartsWith(more.Block(4), paletteMark) && more.BigU16() == 0 &&
            more.Room(header.palette.size(), 6))
            for (RGBQUAD& entry : header.palette)
                for (BYTE* level : {&entry.rgbRed, &entry.rgbGreen, &entry.rgbBlue})
                    *level = Clamp<BYTE>((more.BigU16() * 255 + fullLevel / 2) / fullLevel);
        return !reader.IsBad();
    }

    bool ReadPixels(const View& view) override {
        const size_t          planeSize = (view.width + 7) / 8;
        std::vector<BYTE>     row(planeSize * fields.planes);
        std::vector<uint64_t> indices(view.width);
        for (int y = 0; y < view.height;) {
            int repeats = 1;
            if (!Unpack(row, repeats))
                return false;
            for (int x = 0; x < view.width; ++x) {
                indices[x] = 0;
                for (int plane = 0; plane < fields.planes; ++plane)
                    indices[x] |= (row[plane * planeSize + x / 8] >> (7 - x % 8) & 1) << plane;
            }
            for (repeats = std::max(repeats, 1); repeats > 0 && y < view.height; --repeats)
                TovixPixels::GetStoredRows(view.layout).write(view, 0, y++, view.width, indices.data());
        }
        return true;
    }

private:
    // Runs of a pattern, of literal bytes, or of solid ones. What sticks out of the row is dropped.
    bool Unpack(std::span<BYTE> row, int& repeats) {
        size_t     at  = 0;
        const auto put = [&](Bytes bytes, int times) {
            for (size_t count; times-- > 0; at += count)
                std::copy_n(bytes.begin(), count = std::min(bytes.size(), row.size() - at), row.begin() + at);
        };
        while (at < row.size() && !reader.IsBad()) {
            const BYTE head = reader.U8();
            if (head == literalMark) {
                put(reader.Block(reader.U8()), 1);
            } else if (head != patternMark) {
                put(std::array{BYTE(head & solidOnes ? 255 : 0)}, head & longestSolid);
            } else if (const int times = reader.U8()) {
                put(reader.Block(fields.patternSize), times);
            } else {
                reader.Take(1);
                repeats = reader.U8();
            }
        }
        return !reader.IsBad();
    }

    ByteReader   reader;
    const Fields fields;
};

void Pack(ByteWriter& file, Bytes plane) {
    const auto isSolid = [](BYTE bits) { return bits == 0 || bits == 255; };
    for (size_t count; !plane.empty(); plane = plane.subspan(count)) {
        const BYTE first  = plane.front();
        const auto goesOn = [&](BYTE bits) { return isSolid(first) ? bits == first : !isSolid(bits); };
        count             = std::min<size_t>(std::ranges::find_if_not(plane, goesOn) - plane.begin(),
                                 isSolid(first) ? longestSolid : longestLiteral);
        if (isSolid(first))
            file.U8((first & solidOnes) | count);
        else
            file.U8(literalMark).U8(count).Bytes(plane.first(count));
    }
}

// Of two colours the darker; of one, or two that are equally dark, those below middle grey
std::array<bool, 2> ChooseBlack(std::span<const RGBQUAD> palette) {
    const auto grey = [&](const RGBQUAD& entry) {
        return Kernel::GreyLevel(entry.rgbRed, entry.rgbGreen, entry.rgbBlue);
    };
    const unsigned first = grey(palette.front()), second = grey(palette.back());
    return first == second ? std::array{first < 128, first < 128}
                           : std::array{first < second, second < first};
}

} // namespace

bool IsGem(Bytes head) {
    ByteReader reader(head);
    return Fields(reader).MakeSense() && !reader.IsBad();
}

const Codec& GetGemCodec() {
    static const ReadingCodec<GemReader> codec({}, u"img");
    return codec;
}

RawData EncodeGem(const Picture& picture) {
    const View& view   = picture.view;
    const int   planes = Describe(view.layout).bitsPerPixel;
    if (view.IsEmpty() || planes > 4 || std::max(view.width, view.height) > UINT16_MAX)
        return nullptr;
    std::vector<RGBQUAD> palette(view.UsablePalette().begin(), view.UsablePalette().end());
    const auto           black = ChooseBlack(palette);
    palette.resize(planes > 1 ? 1 << planes : 0);

    ByteWriter file;
    const auto put     = [&](int word) { file.U16(__builtin_bswap16(Clamp<WORD>(word))); };
    const auto microns = [](int resolution) {
        return RoundHalfUp(micronsPerInch / (resolution > 0 ? resolution : 96));
    };
    const int more = palette.empty() ? 0 : paletteStartWords + 3 * int(palette.size());
    for (const int word : {1, plainHeaderWords + more, planes, 1, microns(picture.xResolution),
                           microns(picture.yResolution), view.width, view.height})
        put(word);
    if (more)
        file.Bytes({reinterpret_cast<const BYTE*>(paletteMark.data()), paletteMark.size()}).U16(0);
    for (const RGBQUAD entry : palette)
        for (const int level : {entry.rgbRed, entry.rgbGreen, entry.rgbBlue})
            put((level * fullLevel + 127) / 255);

    std::vector<uint64_t> indices(view.width);
    for (int y = 0; y < view.height; ++y) {
        TovixPixels::GetStoredRows(view.layout).read(view, 0, y, view.width, indices.data());
        for (int plane = 0; plane < planes; ++plane) {
            std::vector<BYTE> bits((view.width + 7) / 8);
            for (int x = 0; x < view.width; ++x)
                bits[x / 8] |= (planes == 1 ? black[indices[x]] : indices[x] >> plane & 1) << (7 - x % 8);
            Pack(file, bits);
        }
    }
    return Kernel::MakePtr<Kernel::RefRawData>(std::move(file.bytes));
}

} // namespace Lead
