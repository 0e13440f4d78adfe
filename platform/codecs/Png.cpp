#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Streams.h"

#include <png.h>

#include <bit>
#include <cmath>

namespace TovixIMG {

using ImportLib::ExportOptions;
using TovixPixels::Layout;
using TovixPixels::Model;
using TovixPixels::View;

namespace {

constexpr std::string_view signature = "\x89PNG\r\n\x1A\n";
constexpr Layout           layouts[] = {Layout::Pal1,  Layout::Pal2,   Layout::Pal4,    Layout::Pal8,
                                        Layout::Grey8, Layout::Grey16, Layout::GreyA16, Layout::GreyA32,
                                        Layout::Rgb24, Layout::Rgb32,  Layout::Rgb48,   Layout::Rgb64,
                                        Layout::Bgr24, Layout::Bgr32,  Layout::Bgr48,   Layout::Bgr64};

constexpr int    usualLevel = 6, highestLevel = 9;
constexpr double screenGamma = 2.2; // sRGB's

[[noreturn]] void Fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void              Ignore(png_structp, png_const_charp) {}

// A damaged chunk that pixels can be had without, such as their transparency, is only warned of.
void NoteDamage(png_structp png, png_const_charp warning) {
    if (std::string_view(warning).ends_with("CRC error"))
        *static_cast<bool*>(png_get_error_ptr(png)) = true;
}

// Only limits of our own count, and a flawed profile or remark does not cost the picture.
void BeTolerant(png_structp png) {
    constexpr size_t largestChunk = 64 << 20;
    png_set_user_limits(png, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    png_set_chunk_malloc_max(png, largestChunk);
    png_set_benign_errors(png, true);
    png_set_option(png, PNG_SKIP_sRGB_CHECK_PROFILE, PNG_OPTION_ON);
}

// Files have red first, and the high byte of a sample.
void UseOrderOf(png_structp png, Layout layout) {
    if (Describe(layout).model == Model::Bgr)
        png_set_bgr(png);
    if (IsWide(layout) && std::endian::native == std::endian::little)
        png_set_swap(png);
}

class PngReader : public Reader {
public:
    explicit PngReader(Bytes file) : input{file} {}
    ~PngReader() override { png_destroy_read_struct(&png, &info, nullptr); }

    bool ReadHeader(Header& header) override {
        const auto read = [&] {
            // Texts are of no use here, and can unpack to any size.
            png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER,
                                        reinterpret_cast<png_const_bytep>("tEXt\0zTXt\0iTXt\0sPLT"), 4);
            png_set_read_fn(png, &input, Read);
            BeTolerant(png);
            png_read_info(png, info);
        };
        if (!info || !Guarded(png_jmpbuf(png), read))
            return false;
        header.width  = int(png_get_image_width(png, info));
        header.height = int(png_get_image_height(png, info));
        ReadLayout(header);
        ReadDescription(header);
        return true;
    }

    bool ReadPixels(const View& view) override {
        const auto read = [&] {
            if (Describe(view.layout).alpha)
                png_set_expand(png);
            else if (view.layout == Layout::Grey8)
                png_set_expand_gray_1_2_4_to_8(png);
            if (const double gamma = GetUnusualGamma())
                png_set_gamma(png, screenGamma, gamma);
            UseOrderOf(png, view.layout);
            const int passes = png_set_interlace_handling(png);
            png_read_update_info(png, info);
            if (png_get_rowbytes(png, info) != size_t(RowBytes(view.layout, view.width)))
                png_error(png, "Rows of another length than foreseen");
            // Each pass of a woven picture is shown as if it were the last, in larger squares.
            for (int pass = 0; pass < passes; ++pass)
                for (int y = 0; y < view.height; ++y) {
                    png_read_row(png, nullptr, view.Row(y));
                    rowsRead = std::max(rowsRead, y + 1);
                }
        };
        if (Guarded(png_jmpbuf(png), read))
            return true;
        damaged = isCut = true;
        FillLost(view, CRect(0, rowsRead, view.width, view.height));
        return rowsRead > 0;
    }

    std::string GetLoss() const override { return damaged ? damagedPart : ""; }
    bool        LacksPixels() const override { return isCut; }

private:
    static void Read(png_structp png, png_bytep to, size_t count) {
        Input& input = *static_cast<Input*>(png_get_io_ptr(png));
        if (input.Read(to, count) != count)
            png_error(png, "Cut short");
        // For some chunks libpng takes memory by the length that they claim.
        if (png_get_io_state(png) & PNG_IO_CHUNK_HDR && !StartsWith({to + 4, 4}, "IDAT") &&
            png_get_uint_32(to) > input.bytes.size() - input.position)
            png_error(png, "A chunk beyond the end");
        // Pixels are read in pieces of this size: of a cut file, down to its last byte.
        constexpr uint64_t usual = 8192;
        png_set_compression_buffer_size(png,
                                        std::clamp<uint64_t>(input.bytes.size() - input.position, 1, usual));
    }

    // Without a profile, levels are taken for those of sRGB. Of a file that says they are others, as those of
    // linear light are, this is the exponent; else 0.
    double GetUnusualGamma() const {
        constexpr double unseen = 0.05;
        double           gamma  = 0;
        const bool       counts = !png_get_valid(png, info, PNG_INFO_iCCP | PNG_INFO_sRGB) &&
                            png_get_gAMA(png, info, &gamma) && gamma > 0;
        return counts && std::abs(gamma * screenGamma - 1) > unseen ? gamma : 0;
    }

    // Transparency that one index or one 8-bit colour cannot tell becomes alpha. So does that of a colour
    // which others may come to equal.
    void ReadLayout(Header& header) const {
        const int     type = png_get_color_type(png, info), depth = png_get_bit_depth(png, info);
        png_bytep     opacities = nullptr;
        int           count     = 0;
        png_color_16p key       = nullptr;
        const bool    keyed     = png_get_tRNS(png, info, &opacities, &count, &key);
        if (type == PNG_COLOR_TYPE_PALETTE)
            return ReadPalette(header, depth, Bytes(opacities, opacities ? count : 0));

        const bool grey = !(type & PNG_COLOR_MASK_COLOR), wide = depth == 16;
        if (type & PNG_COLOR_MASK_ALPHA || (keyed && (wide || GetUnusualGamma()))) {
            header.layout =
                grey ? (wide ? Layout::GreyA32 : Layout::GreyA16) : (wide ? Layout::Bgr64 : Layout::Bgr32);
        } else if (grey && !wide && depth > 1 &&
                   GetUnusualGamma()) { // few bits have no room for other levels
            header.layout = Layout::Grey8;
        } else if (grey) {
            header.layout = TovixPixels::GetLayout(depth, Kernel::ColourOrder::Grey);
            if (keyed && key->gray < 1 << depth)
                header.transparentIndex = key->gray;
        } else {
            header.layout = wide ? Layout::Bgr48 : Layout::Bgr24;
            if (keyed)
                header.keyColour = RGB(BYTE(key->red), BYTE(key->green), BYTE(key->blue));
        }
    }

    void ReadPalette(Header& header, int depth, Bytes opacities) const {
        const auto clear  = std::ranges::count(opacities, 0);
        const auto opaque = std::ranges::count(opacities, 255);
        if (clear > 1 || clear + opaque < std::ssize(opacities)) {
            header.layout = Layout::Bgr32;
            return;
        }
        header.layout = TovixPixels::GetLayout(depth, Kernel::ColourOrder::Bgr);
        if (clear)
            header.transparentIndex = int(std::ranges::find(opacities, 0) - opacities.begin());

        png_colorp colours = nullptr;
        int        count   = 0;
        png_get_PLTE(png, info, &colours, &count);
        const double gamma  = GetUnusualGamma();
        const auto   toSrgb = [gamma](BYTE level) {
            return gamma ? BYTE(std::lround(255 * std::pow(level / 255., 1 / (gamma * screenGamma)))) : level;
        };
        for (const png_color& colour : std::span(colours, count))
            header.palette.push_back({toSrgb(colour.blue), toSrgb(colour.green), toSrgb(colour.red)});
    }

    void ReadDescription(Header& header) const {
        header.xResolution = png_get_x_pixels_per_meter(png, info) * metresPerInch;
        header.yResolution = png_get_y_pixels_per_meter(png, info) * metresPerInch;
        ReadExif(FindPngExif(input.bytes), header);

        png_charp   name;
        int         method;
        png_bytep   profile;
        png_uint_32 size;
        if (png_get_iCCP(png, info, &name, &method, &profile, &size))
            header.profile.assign(profile, profile + size);
    }

    Input       input;
    int         rowsRead = 0;
    bool        damaged = false, isCut = false;
    png_structp png  = png_create_read_struct(PNG_LIBPNG_VER_STRING, &damaged, Fail, NoteDamage);
    png_infop   info = png_create_info_struct(png);
};

class PngWriter {
public:
    PngWriter(const Picture& source, const ExportOptions& given)
        : picture(source), view(source.view), options(given) {}
    ~PngWriter() { png_destroy_write_struct(&png, &info); }

    std::vector<BYTE> Write() {
        if (options.rotation != Orientation::Upright)
            exif = MakeExif(picture, options.rotation);
        const auto write = [&] {
            png_set_write_fn(png, &output, Append, [](png_structp) {});
            BeTolerant(png);
            SetShape();
            IsPalette(view.layout) ? SetPalette() : SetKey();
            SetDescription();
            png_write_info(png, info);

            UseOrderOf(png, view.layout);
            for (int pass = png_set_interlace_handling(png); pass > 0; --pass)
                for (int y = 0; y < view.height; ++y)
                    png_write_row(png, view.Row(y));
            png_write_end(png, nullptr);
        };
        return info && Guarded(png_jmpbuf(png), write) ? std::move(output.bytes) : std::vector<BYTE>();
    }

private:
    static void Append(png_structp png, png_bytep bytes, size_t count) {
        if (!static_cast<Output*>(png_get_io_ptr(png))->Write(bytes, count))
            png_error(png, "No memory");
    }

    void SetShape() {
        const TovixPixels::LayoutInfo& layout = Describe(view.layout);
        const int                      type   = layout.model == Model::Palette ? PNG_COLOR_TYPE_PALETTE
                                                : layout.model == Model::Grey  ? PNG_COLOR_TYPE_GRAY
                                                                               : PNG_COLOR_TYPE_RGB;
        png_set_IHDR(png, info, view.width, view.height, std::min(layout.bitsPerPixel, layout.bitsPerChannel),
                     type | (layout.alpha ? PNG_COLOR_MASK_ALPHA : 0),
                     options.interlace ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_BASE,
                     PNG_FILTER_TYPE_BASE);

        const int level = options.compression < 0 ? usualLevel : std::min(options.compression, highestLevel);
        png_set_compression_level(png, level);
        if (level == 0)
            png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_FILTER_NONE);
    }

    void SetPalette() {
        png_color colours[PNG_MAX_PALETTE_LENGTH] = {};
        std::ranges::transform(view.palette, colours, [](RGBQUAD entry) {
            return png_color{entry.rgbRed, entry.rgbGreen, entry.rgbBlue};
        });
        png_set_PLTE(png, info, colours, entries);
        if (view.transparentIndex < 0)
            return;
        BYTE opacities[PNG_MAX_PALETTE_LENGTH];
        std::ranges::fill(opacities, 255);
        opacities[view.transparentIndex] = 0;
        png_set_tRNS(png, info, opacities, view.transparentIndex + 1, nullptr);
    }

    void SetKey() {
        const RGBQUAD colour = TovixPixels::ToQuad(picture.keyColour.value_or(0));
        const WORD    grey   = picture.keyColour ? colour.rgbGreen : WORD(view.transparentIndex);
        png_color_16  key{0, colour.rgbRed, colour.rgbGreen, colour.rgbBlue, grey};
        if (!Describe(view.layout).alpha && picture.HasTransparency())
            png_set_tRNS(png, info, nullptr, 0, &key);
    }

    void SetDescription() {
        if (picture.xResolution > 0 && picture.yResolution > 0)
            png_set_pHYs(png, info, RoundHalfUp(picture.xResolution / metresPerInch),
                         RoundHalfUp(picture.yResolution / metresPerInch), PNG_RESOLUTION_METER);
        if (const RawData& profile = options.profile)
            png_set_iCCP(png, info, "ICC profile", PNG_COMPRESSION_TYPE_BASE, profile->GetData(),
                         Clamp<png_uint_32>(profile->GetSize()));
        if (!exif.empty())
            png_set_eXIf_1(png, info, png_uint_32(exif.size()), exif.data());
    }

    const Picture&       picture;
    const View&          view;
    const ExportOptions& options;
    const int            entries = CountEntries(view);
    std::vector<BYTE>    exif;
    Output               output;
    png_structp          png  = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore);
    png_infop            info = png_create_info_struct(png);
};

class PngCodec : public Codec {
public:
    PngCodec() : Codec({ContainerFormat::Png, u"png", LibPNG::s_ExportCaps, layouts, true}) {}

private:
    bool HasSignature(Bytes file) const override { return StartsWith(file, signature); }

    bool HeadTellsAll(Bytes, Bytes tail) const override {
        return std::ranges::search(tail, std::string_view("eXIf")).empty();
    }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<PngReader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ExportOptions& options) const override {
        return PngWriter(picture, options).Write();
    }
};

} // namespace

const Codec& LibPNG::GetCodec() {
    static const PngCodec codec;
    return codec;
}

} // namespace TovixIMG
