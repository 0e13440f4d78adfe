#include "platform/base/Freeing.h"
#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Jp2Boxes.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Streams.h"

#include <bit>
#include <openjpeg.h>

namespace TovixIMG {

using ImportLib::ExportOptions;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr Layout layouts[] = {Layout::Grey8, Layout::Bgr24, Layout::Bgr32};

constexpr unsigned mostComponents = 8;

using Coder  = std::unique_ptr<opj_codec_t, Freeing<opj_destroy_codec>>;
using Stream = std::unique_ptr<opj_stream_t, Freeing<opj_stream_destroy>>;
using Image  = std::unique_ptr<opj_image_t, Freeing<opj_image_destroy>>;

bool IsBareStream(Bytes file) { return StartsWith(file, "\xFF\x4F\xFF\x51"); }

// Over an Input or an Output, which outlives it
template <class File>
Stream OpenStream(File& file) {
    constexpr bool   reads      = std::is_same_v<File, Input>;
    constexpr size_t bufferSize = 1 << 16;
    Stream           stream(opj_stream_create(bufferSize, reads));
    if (!stream)
        throw std::bad_alloc();
    opj_stream_set_user_data(stream.get(), &file, nullptr);
    opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* data) {
        static_cast<File*>(data)->position += count;
        return count;
    });
    opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T to, void* data) {
        static_cast<File*>(data)->position = to;
        return OPJ_BOOL(to >= 0);
    });
    if constexpr (reads) {
        opj_stream_set_user_data_length(stream.get(), file.bytes.size());
        opj_stream_set_read_function(stream.get(), [](void* to, size_t count, void* data) {
            count = static_cast<Input*>(data)->Read(to, count);
            return count ? count : size_t(-1);
        });
    } else {
        opj_stream_set_write_function(stream.get(), [](void* from, size_t count, void* data) {
            return static_cast<Output*>(data)->Write(from, count) ? count : size_t(-1);
        });
    }
    return stream;
}

// Where a component lies in a pixel: colours are stored blue first.
int ChannelOf(int component, Layout layout) {
    return Describe(layout).model == TovixPixels::Model::Bgr && component < 3 ? 2 - component : component;
}

int CountChannels(Layout layout) { return Describe(layout).bitsPerPixel / Describe(layout).bitsPerChannel; }

// One row of a component, whatever its sign, depth and spacing, into its places in the pixels
template <class Sample>
void PlaceRow(Sample* to, int channels, int width, const opj_image_comp_t& from, unsigned y) {
    constexpr int64_t full = Sample(~0);
    const int64_t     most = (int64_t(1) << from.prec) - 1, offset = from.sgnd ? most / 2 + 1 : 0;
    const int32_t*    row = from.data + size_t(std::min(y / from.dy, from.h - 1)) * from.w;
    if (most == full && !offset && from.dx == 1 && from.w >= unsigned(width)) {
        for (size_t x = 0; x < size_t(width); ++x)
            to[x * channels] = Sample(row[x]);
        return;
    }
    for (unsigned x = 0; x < unsigned(width); ++x) {
        const int64_t level = std::clamp<int64_t>(row[std::min(x / from.dx, from.w - 1)] + offset, 0, most);
        to[size_t(x) * channels] = Sample((level * full + most / 2) / most);
    }
}

// The pixels arrive as red difference, blue difference, luma.
template <class Sample>
void FromSycc(Sample* pixel, int channels, int width) {
    constexpr double middle = Sample(~0) / 2 + 1;
    for (int x = 0; x < width; ++x, pixel += channels) {
        const double luma = pixel[2] + 0.5, blue = pixel[1] - middle, red = pixel[0] - middle;
        pixel[0] = Clamp<Sample>(luma + 1.772 * blue);
        pixel[1] = Clamp<Sample>(luma - 0.344136 * blue - 0.714136 * red);
        pixel[2] = Clamp<Sample>(luma + 1.402 * red);
    }
}

class Jpeg2000Reader : public Reader {
public:
    explicit Jpeg2000Reader(Bytes bytes) : input{bytes} {}

    bool ReadHeader(Header& header) override {
        if (!(IsJp2(input.bytes) || IsBareStream(input.bytes)) || !Open(0) ||
            image->numcomps > mostComponents)
            return false;
        const Jp2Description    boxes = ReadJp2Header(input.bytes, header);
        const opj_image_comp_t* parts = image->comps;

        const int  count   = boxes.paletteColumns ? boxes.paletteColumns : int(image->numcomps);
        const bool wide    = (boxes.paletteColumns ? boxes.paletteBits : int(parts[0].prec)) > 8;
        const int  colours = count >= 4 && boxes.space == boxes.Cmyk ? 4 : count >= 3 ? 3 : 1;
        header.layout      = colours == 4   ? Layout::Cmyk32
                             : colours == 3 ? (wide ? Layout::Bgr48 : Layout::Bgr24)
                                            : (wide ? Layout::Grey16 : Layout::Grey8);
        if (count > colours)
            header.layout = WithAlpha(header.layout);
        header.width  = int(image->x1 - image->x0);
        header.height = int(image->y1 - image->y0);

        // Nobody halves green and blue alone.
        isSycc = colours == 3 && (boxes.space == boxes.Sycc ||
                                  (image->numcomps >= 3 && parts[0].dx == 1 && parts[1].dx != 1));
        return true;
    }

    // Asking for more than the file has fails.
    int Reduce(int halvings) override {
        opj_codestream_info_v2_t* info = opj_get_cstr_info(coder.get());
        if (!info)
            return 0;
        for (const opj_tccp_info_t& part : std::span(info->m_default_tile_info.tccp_info, info->nbcomps))
            halvings = std::clamp(int(part.numresolutions) - 1, 0, halvings);
        opj_destroy_cstr_info(&info);
        if (halvings > 0 && !Open(halvings))
            image = nullptr;
        return halvings;
    }

    bool ReadPixels(const View& view) override {
        const unsigned channels = CountChannels(view.layout);
        if (!image || !opj_decode(coder.get(), stream.get(), image.get()) ||
            !opj_end_decompress(coder.get(), stream.get()) || image->numcomps < channels)
            return false;
        const std::span parts(image->comps, channels);
        for (const opj_image_comp_t& part : parts)
            if (!part.data || !part.w || !part.h || !part.dx || !part.dy || part.prec < 1 || part.prec > 31)
                return false;

        IsWide(view.layout) ? Place<WORD>(view, parts) : Place<BYTE>(view, parts);
        if (constexpr int premultiplied = 2;
            Describe(view.layout).alpha && parts.back().alpha == premultiplied)
            Demultiply(view);
        return true;
    }

private:
    bool Open(int halvings) {
        opj_dparameters_t settings;
        opj_set_default_decoder_parameters(&settings);
        settings.cp_reduce = halvings;

        input.position = 0;
        stream         = OpenStream(input);
        coder.reset(opj_create_decompress(IsJp2(input.bytes) ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
        opj_image_t* found = nullptr;
        const bool   read  = coder && opj_setup_decoder(coder.get(), &settings) &&
                          opj_read_header(stream.get(), coder.get(), &found);
        image.reset(found);
        return read && image && image->numcomps > 0;
    }

    template <class Sample>
    void Place(const View& view, std::span<const opj_image_comp_t> parts) const {
        const int channels = int(parts.size());
        for (int y = 0; y < view.height; ++y) {
            Sample* const row = reinterpret_cast<Sample*>(view.Row(y));
            for (int i = 0; i < channels; ++i)
                PlaceRow(row + ChannelOf(i, view.layout), channels, view.width, parts[i], y);
            if (isSycc)
                FromSycc(row, channels, view.width);
        }
    }

    Input  input;
    Stream stream;
    Coder  coder;
    Image  image;
    bool   isSycc = false;
};

Image ToComponents(const View& view) {
    const int                         channels = CountChannels(view.layout);
    const opj_image_cmptparm_t        shape{1, 1, unsigned(view.width), unsigned(view.height), 0, 0, 8};
    std::vector<opj_image_cmptparm_t> shapes(channels, shape);
    Image image(opj_image_create(channels, shapes.data(), channels == 1 ? OPJ_CLRSPC_GRAY : OPJ_CLRSPC_SRGB));
    if (!image)
        throw std::bad_alloc();
    image->x1 = view.width;
    image->y1 = view.height;
    for (int i = 0; i < channels; ++i) {
        image->comps[i].alpha = i == 3;
        int32_t* to           = image->comps[i].data;
        for (int y = 0; y < view.height; ++y)
            for (size_t x = 0, first = ChannelOf(i, view.layout); x < size_t(view.width); ++x)
                *to++ = view.Row(y)[x * channels + first];
    }
    return image;
}

opj_cparameters_t ChooseSettings(const View& view, int index) {
    opj_cparameters_t settings;
    opj_set_default_encoder_parameters(&settings);
    settings.tcp_numlayers = 1;
    settings.tcp_mct       = CountChannels(view.layout) >= 3;
    settings.numresolution =
        std::min<int>(settings.numresolution, std::bit_width(unsigned(std::min(view.width, view.height))));
    if (index <= 0) {
        settings.cp_disto_alloc = true;
        return settings;
    }
    const int quality     = 101 - compressionSteps[std::min<size_t>(index, std::size(compressionSteps) - 1)];
    settings.irreversible = true;
    settings.cp_fixed_quality  = true;
    settings.tcp_distoratio[0] = 25 + quality / 4.0f; // decibels
    return settings;
}

class Jpeg2000Codec : public Codec {
public:
    Jpeg2000Codec() : Codec({ContainerFormat::Jpeg2000, u"j2k,jp2", LibJ2K::s_ExportCaps, layouts}) {}

private:
    bool HasSignature(Bytes file) const override { return IsJp2(file) || IsBareStream(file); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<Jpeg2000Reader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ExportOptions& options) const override {
        const Image       image    = ToComponents(picture.view);
        opj_cparameters_t settings = ChooseSettings(picture.view, options.compression);

        Output       output;
        const Stream stream = OpenStream(output);
        const Coder  coder(opj_create_compress(OPJ_CODEC_JP2));
        if (!coder || !opj_setup_encoder(coder.get(), &settings, image.get()) ||
            !opj_start_compress(coder.get(), image.get(), stream.get()) ||
            !opj_encode(coder.get(), stream.get()) || !opj_end_compress(coder.get(), stream.get()))
            return {};
        CompleteJp2Header(output.bytes, picture, options.profile ? options.profile->GetBytes() : Bytes());
        return std::move(output.bytes);
    }
};

} // namespace

const Codec& LibJ2K::GetCodec() {
    static const Jpeg2000Codec codec;
    return codec;
}

} // namespace TovixIMG
