#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/codecs/ColourModels.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/PhotoshopResources.h"
#include "platform/codecs/TiffFile.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <cctype>
#include <climits>

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

template <class Sample>
Sample ReadSample(const BYTE* at) {
    Sample sample;
    std::memcpy(&sample, at, sizeof sample);
    return sample;
}

// A sample of a row, scaled to 16 bits. Whole bytes come in the processor's order, others packed from the
// top.
unsigned Wide(const BYTE* row, size_t index, int bits, bool isFloat) {
    if (isFloat) {
        const BYTE* const at    = row + bits / 8 * index;
        const double      level = bits == 16   ? ReadSample<_Float16>(at)
                                  : bits == 32 ? ReadSample<float>(at)
                                               : ReadSample<double>(at);
        return Clamp<WORD>(level * 0xFFFF + 0.5);
    }
    if (bits == 32)
        return ReadSample<DWORD>(row + 4 * index) >> 16;
    if (bits == 16)
        return ReadSample<WORD>(row + 2 * index);
    if (bits == 8)
        return row[index] * 257;
    unsigned value = 0;
    for (size_t bit = index * bits; bit < (index + 1) * bits; ++bit)
        value = value << 1 | (row[bit / 8] >> (7 - bit % 8) & 1);
    return value * 0xFFFF / ((1u << bits) - 1);
}

// Greys, palettes, RGB, L*a*b* and inks are read as they are stored, from strips or tiles, interleaved or in
// planes. Whatever else libtiff understands (YCbCr, logarithms) it turns into 8-bit colours.
class TiffReader : public Reader {
public:
    explicit TiffReader(Bytes file) : input{file} {}

    bool ReadHeader(Header& header) override {
        if (!tiff)
            return false;
        header.width  = Clamp<int>(Field<DWORD>(TIFFTAG_IMAGEWIDTH));
        header.height = Clamp<int>(Field<DWORD>(TIFFTAG_IMAGELENGTH));
        ReadSampleFormat();
        if (HasLostPalette())
            return false;
        ReadDescription(header);

        header.layout = ChooseLayout();
        if (IsPalette(header.layout) && !ReadPalette(header.palette))
            return false;
        if (photometric == PHOTOMETRIC_CIELAB)
            header.profile.clear();
        if (photometric == PHOTOMETRIC_PALETTE && header.layout == Layout::Bgr32 && !ReadPalette(colourMap))
            return false;
        if (header.layout == Layout::None) {
            char reason[1024];
            converted     = true;
            header.layout = hasAlpha ? Layout::Bgr32 : Layout::Bgr24;
            header.profile.clear();
            full = {header.layout, header.width, header.height};
            return TIFFRGBAImageOK(tiff.get(), reason);
        }
        full = {header.layout, header.width, header.height};
        return true;
    }

    // Of plain strips; what is left over at the edges is not asked for.
    int Reduce(int wanted) override {
        const bool plain = Field<WORD>(TIFFTAG_COMPRESSION) == COMPRESSION_NONE && !TIFFIsTiled(tiff.get()) &&
                           !converted && colourMap.empty() && !premultiplied &&
                           photometric != PHOTOMETRIC_CIELAB && !IsPalette(full.layout) &&
                           StoredLayout(full.layout) != Layout::None;
        return halvings = plain && std::min(full.width, full.height) >> wanted ? wanted : 0;
    }

    bool ReadPixels(const View& view) override {
        if (!MeasureChunks(full) || !(halvings            ? ReadReduced(view)
                                      : converted         ? ReadConverted(view)
                                      : colourMap.empty() ? ReadChunks(view)
                                                          : ReadMapped(view)))
            return false;
        if (photometric == PHOTOMETRIC_CIELAB && !converted)
            ConvertLab(view, LabAxes::Signed);
        if (hasAlpha && (premultiplied || converted))
            Demultiply(view);
        if (photometric == PHOTOMETRIC_MINISWHITE && !IsPalette(view.layout) && !converted)
            Kernel::InvertPixels(view);
        for (const CRect& place : lost)
            FillLost(view, place);
        return true;
    }

    bool LacksPixels() const override { return !lost.empty(); }

    std::string GetLoss() const override {
        if (!lost.empty())
            return damagedPart;
        if (otherInks)
            return FormatA("it has other inks than those of the process (%d), which are left out", otherInks);
        const Directory tags(input.bytes);
        const auto      spots =
            samples > colourSamples + hasAlpha ? DescribeLostSpots(tags.GetBytes(TIFFTAG_PHOTOSHOP)) : "";
        return !spots.empty() || TIFFIsBigTIFF(tiff.get()) || tags.IsWhole() ? spots : damagedPart;
    }

private:
    template <class Value>
    Value Field(ttag_t tag, Value absent = {}) const {
        TIFFGetFieldDefaulted(tiff.get(), tag, &absent);
        return absent;
    }

    void ReadSampleFormat() {
        bits     = Field<WORD>(TIFFTAG_BITSPERSAMPLE);
        samples  = Field<WORD>(TIFFTAG_SAMPLESPERPIXEL);
        isFloat  = Field<WORD>(TIFFTAG_SAMPLEFORMAT) == SAMPLEFORMAT_IEEEFP;
        isSigned = Field<WORD>(TIFFTAG_SAMPLEFORMAT) == SAMPLEFORMAT_INT;
        inPlanes = Field<WORD>(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE && samples > 1;
        photometric =
            Field<WORD>(TIFFTAG_PHOTOMETRIC, samples < 3 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
        if (photometric == PHOTOMETRIC_YCBCR && Field<WORD>(TIFFTAG_COMPRESSION) == COMPRESSION_JPEG &&
            !inPlanes && TIFFSetField(tiff.get(), TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB))
            photometric = PHOTOMETRIC_RGB;

        // An extra sample that is not called alpha is a mask or a spot colour.
        WORD  count = 0;
        WORD* kinds = nullptr;
        if (TIFFGetField(tiff.get(), TIFFTAG_EXTRASAMPLES, &count, &kinds) && count) {
            premultiplied = kinds[0] == EXTRASAMPLE_ASSOCALPHA;
            hasAlpha      = premultiplied || kinds[0] == EXTRASAMPLE_UNASSALPHA;
        }
        colourSamples = samples - count;
        if (photometric == PHOTOMETRIC_SEPARATED && colourSamples > 4 && !count && BeginsWithProcessInks()) {
            otherInks     = colourSamples - 4;
            colourSamples = 4;
        }

        // Older programs wrote alpha without saying anything, which libtiff makes into such a mask.
        if (photometric == PHOTOMETRIC_RGB && samples == 4 && !TIFFIsBigTIFF(tiff.get()) &&
            Directory(input.bytes).GetBytes(TIFFTAG_EXTRASAMPLES).empty()) {
            hasAlpha      = true;
            colourSamples = 3;
        }
    }

    // libtiff takes the indices for greys then.
    bool HasLostPalette() const {
        const Directory tags(input.bytes);
        return photometric != PHOTOMETRIC_PALETTE && !TIFFIsBigTIFF(tiff.get()) &&
               tags.GetWhole(TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_PALETTE &&
               std::ranges::count(tags.GetEntries(), TIFFTAG_COLORMAP, &Directory::Entry::tag);
    }

    // Programs that name no inks put these first.
    bool BeginsWithProcessInks() const {
        using namespace std::string_view_literals;
        constexpr std::string_view process = "cyan\0magenta\0yellow\0black\0"sv;
        const Bytes                names   = Directory(input.bytes).GetBytes(TIFFTAG_INKNAMES);
        return names.empty() ||
               (names.size() >= process.size() && std::ranges::equal(names.first(process.size()), process, {},
                                                                     [](BYTE c) { return std::tolower(c); }));
    }

    void ReadDescription(Header& header) const {
        const WORD   unit  = Field<WORD>(TIFFTAG_RESOLUTIONUNIT);
        const double scale = unit == RESUNIT_INCH ? 1 : unit == RESUNIT_CENTIMETER ? centimetresPerInch : 0;
        header.xResolution = Field<float>(TIFFTAG_XRESOLUTION) * scale;
        header.yResolution = Field<float>(TIFFTAG_YRESOLUTION) * scale;
        header.orientation = Orientation(Field<WORD>(TIFFTAG_ORIENTATION));

        DWORD size    = 0;
        BYTE* profile = nullptr;
        if (TIFFGetField(tiff.get(), TIFFTAG_ICCPROFILE, &size, &profile) && profile)
            header.profile.assign(profile, profile + size);
    }

    // None: for libtiff to convert
    Layout ChooseLayout() const {
        if (isFloat ? bits != 16 && bits != 32 && bits != 64 : bits != 32 && (bits < 1 || bits > 16))
            return Layout::None;
        const bool   wide = bits > 8;
        const Layout indices =
            samples == 1 && !wide ? TovixPixels::GetLayout(bits, Kernel::ColourOrder::Bgr) : Layout::None;

        Layout layout = Layout::None;
        if (photometric == PHOTOMETRIC_PALETTE)
            return hasAlpha && colourSamples == 1 && !wide ? Layout::Bgr32 : indices;
        if (photometric <= PHOTOMETRIC_MINISBLACK && colourSamples == 1)
            layout = bits < 8 && indices != Layout::None ? indices : wide ? Layout::Grey16 : Layout::Grey8;
        else if ((photometric == PHOTOMETRIC_RGB || (photometric == PHOTOMETRIC_CIELAB && bits >= 8)) &&
                 colourSamples == 3)
            layout = wide ? Layout::Bgr48 : Layout::Bgr24;
        else if (photometric == PHOTOMETRIC_SEPARATED && colourSamples == 4)
            layout = Layout::Cmyk32;
        return hasAlpha && layout != Layout::None ? WithAlpha(layout) : layout;
    }

    bool ReadPalette(std::vector<RGBQUAD>& palette) const {
        if (photometric != PHOTOMETRIC_PALETTE) {
            const auto greys = TovixPixels::GreyPalette(bits);
            palette.assign(greys.begin(), greys.end());
            if (photometric == PHOTOMETRIC_MINISWHITE)
                std::ranges::reverse(palette);
            return true;
        }
        WORD *red, *green, *blue;
        if (!TIFFGetField(tiff.get(), TIFFTAG_COLORMAP, &red, &green, &blue))
            return false;
        unsigned used = 0; // old programs wrote 8-bit levels
        for (int i = 0; i < 1 << bits; ++i)
            used |= red[i] | green[i] | blue[i];
        const int shift = used > 255 ? 8 : 0;
        for (int i = 0; i < 1 << bits; ++i)
            palette.push_back({BYTE(blue[i] >> shift), BYTE(green[i] >> shift), BYTE(red[i] >> shift)});
        return true;
    }

    // Tiles may reach beyond the picture, but must not be a way round the pixel limit.
    bool MeasureChunks(const View& view) {
        constexpr int64_t alwaysAllowed = 64 << 20, mostBytesPerPixel = 128;
        tiled               = TIFFIsTiled(tiff.get());
        chunkWidth          = tiled ? Clamp<int>(Field<DWORD>(TIFFTAG_TILEWIDTH)) : view.width;
        chunkHeight         = Clamp<int>(tiled ? Field<DWORD>(TIFFTAG_TILELENGTH)
                                               : std::min<DWORD>(Field<DWORD>(TIFFTAG_ROWSPERSTRIP), view.height));
        const int64_t bytes = tiled ? TIFFTileSize(tiff.get()) : TIFFStripSize(tiff.get());
        const int64_t count = tiled ? TIFFNumberOfTiles(tiff.get()) : TIFFNumberOfStrips(tiff.get());
        const int64_t area  = std::min<int64_t>(int64_t(view.width) * view.height, INT_MAX);
        return chunkWidth > 0 && chunkHeight > 0 && bytes > 0 && bytes <= INT_MAX &&
               bytes * count <= std::max(alwaysAllowed, mostBytesPerPixel * area);
    }

    // Without the strips or tiles that are damaged or cut off, unless all are. A plane holds only a part of
    // the colours, and none can be spared.
    bool ReadChunks(const View& view) {
        const int64_t pitch = (int64_t(chunkWidth) * (inPlanes ? 1 : samples) * bits + 7) / 8;
        if (pitch > INT_MAX / chunkHeight)
            return false;
        View chunk = NewPixels({Layout::Grey8, int(pitch), chunkHeight});
        if (chunk.IsEmpty())
            return false;
        chunk.pitch   = pitch;
        chunk.layout  = StoredLayout(view.layout);
        chunk.palette = view.palette;

        bool hasAny = false;
        for (int plane = 0; plane < (inPlanes ? colourSamples + hasAlpha : 1); ++plane)
            for (int64_t y = 0; y < view.height; y += chunkHeight)
                for (int64_t x = 0; x < view.width; x += chunkWidth) {
                    chunk.width  = int(std::min<int64_t>(chunkWidth, view.width - x));
                    chunk.height = int(std::min<int64_t>(chunkHeight, view.height - y));
                    const CRect place{int(x), int(y), int(x) + chunk.width, int(y) + chunk.height};
                    if (!ReadChunk(chunk, place, WORD(plane))) {
                        if (inPlanes)
                            return false;
                        lost.push_back(place);
                        continue;
                    }
                    hasAny = true;
                    if (chunk.layout != Layout::None)
                        Kernel::CopyPixels(view, chunk, nullptr, &place);
                    else
                        ScatterSamples(view, chunk, place, plane);
                }
        return hasAny;
    }

    // So many rows at a time become one, and no memory is taken for all of them.
    bool ReadReduced(const View& view) {
        const int cell = 1 << halvings;
        View      band = NewPixels({StoredLayout(view.layout), full.width, cell}), small = view;
        if (band.IsEmpty() || TIFFScanlineSize(tiff.get()) != RowBytes(band.layout, band.width))
            return false;
        band.alphaCounts = true;
        small.layout     = band.layout;
        small.width      = full.width >> halvings;
        for (int y = 0; y < full.height >> halvings; ++y) {
            for (int i = 0; i < cell; ++i)
                if (TIFFReadScanline(tiff.get(), band.Row(i), DWORD(y * cell + i)) != 1)
                    lost.assign(1, CRect(0, y, view.width, view.height));
            if (!lost.empty())
                break;
            Import(RowsOf(small, y, 1), {band}, halvings, {});
        }
        if (!lost.empty() && lost[0].top == 0)
            return false;
        return small.layout == view.layout || Kernel::CopyPixels(view, small);
    }

    // Indices with alpha beside them
    bool ReadMapped(const View& view) {
        const View pairs = NewPixels({Layout::GreyA16, view.width, view.height});
        if (pairs.IsEmpty() || !ReadChunks(pairs))
            return false;
        for (int y = 0; y < view.height; ++y)
            for (size_t x = 0; x < size_t(view.width); ++x) {
                RGBQUAD colour     = colourMap[(pairs.Row(y)[2 * x] * (colourMap.size() - 1) + 127) / 255];
                colour.rgbReserved = pairs.Row(y)[2 * x + 1];
                std::memcpy(view.Row(y) + x * sizeof colour, &colour, sizeof colour);
            }
        return true;
    }

    bool ReadChunk(const View& chunk, const CRect& place, WORD plane) const {
        TIFF* const    file = tiff.get();
        const tmsize_t size = chunk.pitch * (tiled ? chunkHeight : chunk.height);
        if (tiled)
            return TIFFReadEncodedTile(file, TIFFComputeTile(file, place.left, place.top, 0, plane),
                                       chunk.bits, size) == size;
        return TIFFReadEncodedStrip(file, TIFFComputeStrip(file, place.top, plane), chunk.bits, size) == size;
    }

    // The lowest signed sample is black.
    bool IsOffset() const {
        return isSigned && bits >= 8 && photometric != PHOTOMETRIC_CIELAB &&
               photometric != PHOTOMETRIC_PALETTE;
    }

    // None: no layout describes the stored rows.
    Layout StoredLayout(Layout layout) const {
        const TovixPixels::LayoutInfo& info = Describe(layout);
        if (inPlanes || isFloat || IsOffset() || samples != colourSamples + hasAlpha ||
            samples * bits != info.bitsPerPixel)
            return Layout::None;
        return info.model == TovixPixels::Model::Bgr
                   ? TovixPixels::GetLayout(info.bitsPerPixel, Kernel::ColourOrder::Rgb)
                   : layout;
    }

    void ScatterSamples(const View& view, const View& chunk, const CRect& place, int plane) const {
        const int  channels = colourSamples + hasAlpha;
        const bool reversed = Describe(view.layout).model == TovixPixels::Model::Bgr;
        for (int sample = plane; sample < (inPlanes ? plane + 1 : channels); ++sample) {
            const int channel = reversed && sample < 3 ? 2 - sample : sample;
            for (int y = 0; y < chunk.height; ++y)
                for (size_t x = 0; x < size_t(chunk.width); ++x) {
                    const WORD value =
                        WORD(Wide(chunk.Row(y), inPlanes ? x : x * samples + sample, bits, isFloat) ^
                             (IsOffset() ? 0x8000 : 0));
                    const size_t at = (place.left + x) * channels + channel;
                    if (IsWide(view.layout))
                        std::memcpy(view.Row(place.top + y) + at * sizeof value, &value, sizeof value);
                    else
                        view.Row(place.top + y)[at] = BYTE((value + 128) / 257);
                }
        }
    }

    // Asked for the orientation that the file has, libtiff turns nothing. Its colours are premultiplied.
    bool ReadConverted(const View& view) const {
        const View colours = NewPixels({Layout::Rgb32, view.width, view.height});
        return !colours.IsEmpty() &&
               TIFFReadRGBAImageOriented(tiff.get(), view.width, view.height,
                                         reinterpret_cast<DWORD*>(colours.bits),
                                         Field<WORD>(TIFFTAG_ORIENTATION), true) &&
               Kernel::CopyPixels(view, colours);
    }

    Input    input;
    TiffFile tiff = OpenTiff(input);

    int                  photometric = 0, bits = 0, samples = 0, colourSamples = 0, otherInks = 0;
    std::vector<RGBQUAD> colourMap; // of indices that have alpha
    bool isFloat = false, isSigned = false, inPlanes = false, hasAlpha = false, premultiplied = false,
         converted = false;

    View full; // its layout and size
    int  halvings = 0;

    bool tiled      = false;
    int  chunkWidth = 0, chunkHeight = 0;

    std::vector<CRect> lost;
};

} // namespace

std::unique_ptr<Reader> MakeTiffReader(Bytes file) { return std::make_unique<TiffReader>(file); }

} // namespace TovixIMG
