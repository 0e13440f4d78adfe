#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/FrameCounts.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/TiffFile.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

namespace TovixIMG {

using namespace std::string_view_literals;
using ImportLib::ExportOptions;
using TovixPixels::Layout;
using TovixPixels::Model;
using TovixPixels::View;

namespace {

constexpr Layout layouts[] = {Layout::Pal1,   Layout::Pal2,    Layout::Pal4,    Layout::Pal8,  Layout::Grey8,
                              Layout::Grey16, Layout::GreyA16, Layout::GreyA32, Layout::Rgb24, Layout::Rgb32,
                              Layout::Rgb48,  Layout::Rgb64,   Layout::Bgr24,   Layout::Bgr32, Layout::Bgr48,
                              Layout::Bgr64,  Layout::Cmyk32,  Layout::Cmyka40};

constexpr int64_t stripBytes = 128 << 10; // small enough to stay in the cache

// Index 0 is paper, 1 ink.
View ToFax(const View& view) {
    static constexpr RGBQUAD paperAndInk[] = {{255, 255, 255}, {0, 0, 0}};
    View                     shape{Layout::Pal1, view.width, view.height};
    shape.palette  = paperAndInk;
    const View fax = NewPixels(shape);
    TovixPixels::ForRuns(fax, CommonArea(fax, view), [&](const View& band, const TovixPixels::Area& run) {
        TovixPixels::Colour32 colours[TovixPixels::runLength];
        uint64_t              indexes[TovixPixels::runLength];
        TovixPixels::ReadAsSeen(view, run.fromX, run.fromY, run.width, colours);
        std::transform(colours, colours + run.width, indexes, [](TovixPixels::Colour32 colour) {
            const auto level = [&](int i) { return TovixPixels::Channel(colour, i); };
            return Kernel::GreyLevel(level(0), level(1), level(2)) < 128 && level(3) >= 128;
        });
        GetStoredRows(fax.layout).write(band, run.toX, run.toY, run.width, indexes);
    });
    return fax;
}

WORD PhotometricOf(const View& view) {
    if (view.layout == Layout::Pal1 && view.palette.size() == 2) {
        const COLORREF first  = TovixPixels::ToColour(view.palette[0]),
                       second = TovixPixels::ToColour(view.palette[1]);
        if (std::min(first, second) == 0 && std::max(first, second) == RGB(255, 255, 255))
            return first ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
    }
    return IsPalette(view.layout)                       ? PHOTOMETRIC_PALETTE
           : IsInk(view.layout)                         ? PHOTOMETRIC_SEPARATED
           : Describe(view.layout).model == Model::Grey ? PHOTOMETRIC_MINISBLACK
                                                        : PHOTOMETRIC_RGB;
}

void SetShape(TIFF* tiff, const View& view, int compression) {
    const TovixPixels::LayoutInfo& layout = Describe(view.layout);
    const int                      bits   = std::min(layout.bitsPerPixel, layout.bitsPerChannel);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, view.width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, view.height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, layout.bitsPerPixel / bits);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PhotometricOf(view));
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, compression);
    if (compression == LibTiff::Lzw && !IsPalette(view.layout))
        TIFFSetField(tiff, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
    if (IsInk(view.layout))
        TIFFSetField(tiff, TIFFTAG_INKSET, INKSET_CMYK);
    if (const WORD kind = EXTRASAMPLE_UNASSALPHA; layout.alpha)
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &kind);

    if (PhotometricOf(view) != PHOTOMETRIC_PALETTE)
        return;
    WORD red[256] = {}, green[256] = {}, blue[256] = {};
    for (size_t i = 0; i < view.palette.size(); ++i) {
        red[i]   = view.palette[i].rgbRed * 257;
        green[i] = view.palette[i].rgbGreen * 257;
        blue[i]  = view.palette[i].rgbBlue * 257;
    }
    TIFFSetField(tiff, TIFFTAG_COLORMAP, red, green, blue);
}

void SetDescription(TIFF* tiff, const Picture& picture, const ExportOptions& options) {
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, int(options.rotation));
    if (picture.xResolution > 0 && picture.yResolution > 0) {
        TIFFSetField(tiff, TIFFTAG_XRESOLUTION, double(picture.xResolution));
        TIFFSetField(tiff, TIFFTAG_YRESOLUTION, double(picture.yResolution));
        TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    }
    if (options.profile && options.compression != LibTiff::Group3 && options.compression != LibTiff::Group4)
        TIFFSetField(tiff, TIFFTAG_ICCPROFILE, Clamp<DWORD>(options.profile->GetSize()),
                     options.profile->GetData());
}

// Through a strip of our own: red must come first, and libtiff changes the bytes that it is given.
bool WriteStrips(TIFF* tiff, const View& view, int64_t bytesEach) {
    const int64_t pitch = RowBytes(view.layout, view.width);
    const int     rows  = int(std::clamp<int64_t>(bytesEach / pitch, 1, view.height));
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, rows);

    std::vector<BYTE> bytes(pitch * rows);
    View              strip{view.layout, view.width, rows, bytes.data(), pitch};
    strip.palette = view.palette;
    if (Describe(view.layout).model == Model::Bgr)
        strip.layout = TovixPixels::GetLayout(Describe(view.layout).bitsPerPixel, Kernel::ColourOrder::Rgb);

    for (int top = 0, count; top < view.height; top += count) {
        count = std::min(rows, view.height - top);
        Kernel::CopyPixels(strip, RowsOf(view, top, count));
        if (TIFFWriteEncodedStrip(tiff, top / rows, bytes.data(), pitch * count) < 0)
            return false;
    }
    return true;
}

class TiffCodec : public Codec {
public:
    TiffCodec() : Codec({ContainerFormat::Tiff, u"tif,tiff", LibTiff::s_ExportCaps, layouts}) {}

    int CountFrames(const ReadAt& read) const override { return CountTiffPages(read); }

private:
    // Either byte order, with offsets of 32 or 64 bits
    bool HasSignature(Bytes file) const override {
        return std::ranges::any_of(std::array{"II*\0"sv, "MM\0*"sv, "II+\0"sv, "MM\0+"sv},
                                   [&](std::string_view signature) { return StartsWith(file, signature); });
    }

    bool HeadTellsAll(Bytes head, Bytes) const override { return Directory(head).IsWhole(); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return MakeTiffReader(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ExportOptions& options) const override {
        const int  compression = options.compression < 0 ? LibTiff::Lzw : options.compression;
        const bool isFax       = compression == LibTiff::Group3 || compression == LibTiff::Group4;
        if (!isFax && compression != LibTiff::Deflate && compression != LibTiff::Uncompressed &&
            compression != LibTiff::Lzw && compression != LibTiff::PackBits)
            return {};
        const bool fits = PhotometricOf(picture.view) == PHOTOMETRIC_MINISWHITE && !picture.HasTransparency();
        const View view = isFax && !fits ? ToFax(picture.view) : picture.view;

        Output output;
        if (constexpr size_t forTags = 1 << 16; compression == LibTiff::Uncompressed)
            output.bytes.reserve(RowBytes(view.layout, view.width) * view.height + forTags +
                                 (options.profile ? options.profile->GetSize() : 0));
        TiffFile tiff = OpenTiff(output);
        if (!tiff || view.IsEmpty())
            return {};
        SetShape(tiff.get(), view, compression);
        SetDescription(tiff.get(), picture, options);

        // Fax programs expect one strip.
        if (!WriteStrips(tiff.get(), view, isFax ? INT64_MAX : stripBytes) || !TIFFWriteDirectory(tiff.get()))
            return {};
        tiff.reset();
        return std::move(output.bytes);
    }
};

} // namespace

const Codec& LibTiff::GetCodec() {
    static const TiffCodec codec;
    return codec;
}

} // namespace TovixIMG
