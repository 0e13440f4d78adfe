#include "platform/base/Freeing.h"
#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/JpegInBands.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Streams.h"

#include <cstdio>

#include <jpeglib.h>
// after jpeglib.h, whose settings number the messages
#include <jerror.h>

namespace TovixIMG {

using namespace std::string_view_literals;
using ImportLib::ExportOptions;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr Layout layouts[] = {Layout::Grey8, Layout::Rgb24, Layout::Bgr24, Layout::Cmyk32};

constexpr int              exifMarker = JPEG_APP0 + 1, profileMarker = JPEG_APP0 + 2;
constexpr std::string_view exifLabel = "Exif\0\0"sv;

enum DensityUnit : BYTE { PerInch = 1, PerCentimetre };

struct Errors : jpeg_error_mgr {
    Errors() {
        jpeg_std_error(this);
        error_exit   = Fail;
        emit_message = Note;
    }

    static Errors& Of(j_common_ptr jpeg) { return *static_cast<Errors*>(jpeg->err); }

    [[noreturn]] static void Fail(j_common_ptr jpeg) { std::longjmp(Of(jpeg).wayOut, 1); }

    // Where the file ends early libjpeg warns and goes on with grey. A lost end marker alone does no harm.
    // Where it is damaged within, the rest is often sound, so that the picture is kept.
    static void Note(j_common_ptr jpeg, int level) {
        if (level >= 0) // no warning
            return;
        Errors& errors = Of(jpeg);
        errors.ranOut  = errors.ranOut || errors.msg_code == JWRN_JPEG_EOF;

        const bool isCut = errors.ranOut && (errors.msg_code != JWRN_JPEG_EOF || errors.needsEndMarker);
        if (isCut && (errors.inHeader || !HasRows(reinterpret_cast<j_decompress_ptr>(jpeg))))
            Fail(jpeg);
        errors.damaged = errors.damaged || isCut || errors.msg_code == JWRN_HIT_MARKER ||
                         errors.msg_code == JWRN_HUFF_BAD_CODE || errors.msg_code == JWRN_ARITH_BAD_CODE ||
                         errors.msg_code == JWRN_MUST_RESYNC;
    }

    // Arithmetic codes go on beyond the end, into anything.
    static bool HasRows(j_decompress_ptr jpeg) {
        return !jpeg->arith_code && (jpeg->input_scan_number > 1 || jpeg->input_iMCU_row > 0);
    }

    std::jmp_buf wayOut;
    bool         inHeader = true, ranOut = false, damaged = false;
    bool         needsEndMarker = true; // nothing else tells that the pixels are complete
};

J_COLOR_SPACE SpaceOf(Layout layout) {
    return layout == Layout::Grey8   ? JCS_GRAYSCALE
           : layout == Layout::Rgb24 ? JCS_EXT_RGB
           : layout == Layout::Bgr24 ? JCS_EXT_BGR
                                     : JCS_CMYK;
}

void Invert(BYTE* to, const BYTE* from, size_t count) {
    std::transform(from, from + count, to, [](BYTE level) { return BYTE(~level); });
}

// Of a file that is cut off within a table, what comes before. The rest of a table is none, and libjpeg gives
// up.
Bytes WithoutCutTable(Bytes file) {
    constexpr BYTE firstRestart = 0xD0, end = 0xD9;
    for (size_t at = file.size() - std::min<size_t>(file.size(), 2); at > 0; --at) {
        const BYTE marker = file[at + 1];
        if (file[at] != 0xFF || marker == 0 || marker == 0xFF || (marker >= firstRestart && marker < end - 1))
            continue;
        const size_t left = file.size() - at - 2;
        const bool   cut  = marker != end && (left < 2 || left < size_t(file[at + 2] << 8 | file[at + 3]));
        return cut ? file.first(at) : file;
    }
    return file;
}

class JpegReader : public Reader {
public:
    JpegReader(Bytes bytes, bool invert) : file(WithoutCutTable(bytes)), invertInks(invert) {
        jpeg.err = &errors;
    }
    ~JpegReader() override { jpeg_destroy_decompress(&jpeg); }

    bool ReadHeader(Header& header) override {
        JOCTET*    profile     = nullptr;
        unsigned   profileSize = 0;
        const auto read        = [&] {
            jpeg_create_decompress(&jpeg);
            jpeg_mem_src(&jpeg, file.data(), file.size());
            jpeg_save_markers(&jpeg, exifMarker, 0xFFFF);
            jpeg_save_markers(&jpeg, profileMarker, 0xFFFF);
            jpeg_read_header(&jpeg, TRUE);
            errors.needsEndMarker =
                (jpeg_has_multiple_scans(&jpeg) && !jpeg.progressive_mode) || jpeg.arith_code;
            errors.inHeader = false;
            jpeg_read_icc_profile(&jpeg, &profile, &profileSize);
        };
        if (!Guarded(errors.wayOut, read))
            return false;
        const std::unique_ptr<JOCTET, Freeing<free>> owner(profile);
        header.profile.assign(profile, profile + profileSize);
        lostProfile = header.profile.empty() && HasProfileMarker();

        header.width  = int(jpeg.image_width);
        header.height = int(jpeg.image_height);
        header.layout = jpeg.num_components == 1   ? Layout::Grey8
                        : jpeg.num_components == 3 ? Layout::Bgr24
                        : jpeg.num_components == 4 ? Layout::Cmyk32
                                                   : Layout::None;
        ReadDescription(header);
        return true;
    }

    int Reduce(int halvings) override {
        halvings         = std::min(halvings, 3);
        jpeg.scale_num   = 1;
        jpeg.scale_denom = 1 << halvings;
        return halvings;
    }

    bool ReadPixels(const View& view) override {
        const bool invert    = IsInk(view.layout) && invertInks && jpeg.saw_Adobe_marker;
        jpeg.out_color_space = SpaceOf(view.layout);
        jpeg.progress        = &progress;
        return Guarded(errors.wayOut, [&] {
            jpeg_start_decompress(&jpeg);
            if (int(jpeg.output_width) != view.width || int(jpeg.output_height) != view.height)
                ERREXIT(&jpeg, JERR_NOTIMPL);
            errors.damaged = errors.damaged || (errors.ranOut && jpeg.progressive_mode && !HasAllScans());
            for (int y = 0; y < view.height; ++y) {
                JSAMPROW row = view.Row(y);
                jpeg_read_scanlines(&jpeg, &row, 1);
                if (invert)
                    Invert(row, row, RowBytes(view.layout, view.width));
            }
            if (!jpeg_has_multiple_scans(&jpeg) && !jpeg.arith_code)
                errors.damaged = errors.damaged || HasDataLeft();
        });
    }

    std::string GetLoss() const override { return errors.damaged || lostProfile ? damagedPart : ""; }
    bool        LacksPixels() const override { return errors.damaged; }

private:
    // Each scan is a pass over the whole picture, and can be had for a dozen bytes. Real files have about
    // ten.
    static void LimitScans(j_common_ptr jpeg) {
        constexpr int mostScans = 200;
        if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > mostScans)
            Errors::Fail(jpeg);
    }

    // Parts of a profile are known by a label and numbered, and one bad byte there costs all of it.
    bool HasProfileMarker() const {
        constexpr std::string_view anyProfile = "acsp";
        for (jpeg_saved_marker_ptr marker = jpeg.marker_list; marker; marker = marker->next)
            if (marker->marker == profileMarker &&
                !std::ranges::search(Bytes(marker->data, marker->data_length), anyProfile).empty())
                return true;
        return false;
    }

    // What follows a damaged place still decodes into something, but hardly ever ends where it should:
    // libjpeg warns when there is too little of it. Some cameras fill up the end with equal bytes.
    bool HasDataLeft() const {
        constexpr std::ptrdiff_t harmless = 8;
        if (jpeg.unread_marker ==
            JPEG_EOI) // what follows is no part of the picture, like the film of a phone
            return false;

        const Bytes rest(jpeg.src->next_input_byte, jpeg.src->bytes_in_buffer);
        const auto  marker = std::ranges::adjacent_find(
             rest, [](BYTE first, BYTE second) { return first == 0xFF && second != 0 && second != 0xFF; });
        const Bytes left(rest.begin(), marker);
        return std::ssize(left) > harmless && std::ranges::count(left, left[0]) != std::ssize(left);
    }

    // A progressive file grows finer from scan to scan, and none of them need be missing where only the end
    // marker is. 0 stands for a coefficient that has all its bits.
    bool HasAllScans() const {
        return jpeg.coef_bits &&
               std::ranges::all_of(std::span(jpeg.coef_bits, jpeg.num_components), [](const auto& bits) {
                   return std::ranges::all_of(bits, [](int missing) { return missing == 0; });
               });
    }

    void ReadDescription(Header& header) const {
        if (jpeg.saw_JFIF_marker && (jpeg.density_unit == PerInch || jpeg.density_unit == PerCentimetre)) {
            const double scale = jpeg.density_unit == PerInch ? 1 : centimetresPerInch;
            header.xResolution = jpeg.X_density * scale;
            header.yResolution = jpeg.Y_density * scale;
        }
        for (jpeg_saved_marker_ptr marker = jpeg.marker_list; marker; marker = marker->next)
            if (const Bytes data(marker->data, marker->data_length);
                marker->marker == exifMarker && StartsWith(data, exifLabel))
                return ReadExif(data.subspan(exifLabel.size()), header);
    }

    Bytes                  file;
    bool                   invertInks, lostProfile = false;
    Errors                 errors;
    jpeg_progress_mgr      progress{LimitScans};
    jpeg_decompress_struct jpeg{};
};

class JpegWriter : private jpeg_destination_mgr {
public:
    JpegWriter(const Picture& source, const ExportOptions& given)
        : jpeg_destination_mgr{nullptr, 0, Rewind, Spill, Finish}, picture(source), view(source.view),
          options(given) {
        jpeg.err = &errors;
    }
    ~JpegWriter() { jpeg_destroy_compress(&jpeg); }

    std::vector<BYTE> Write() { return Start() && Add(view) ? Take() : std::vector<BYTE>(); }

    bool Start() {
        // Files of inks have no JFIF marker, so their resolution too goes into EXIF.
        std::vector<BYTE> exif;
        if (options.rotation != Orientation::Upright || IsInk(view.layout)) {
            exif = MakeExif(picture, options.rotation);
            exif.insert(exif.begin(), exifLabel.begin(), exifLabel.end());
        }
        return Guarded(errors.wayOut, [&] {
            jpeg_create_compress(&jpeg);
            jpeg.dest = this;
            SetParameters();
            jpeg_start_compress(&jpeg, TRUE);
            if (!exif.empty())
                jpeg_write_marker(&jpeg, exifMarker, exif.data(), unsigned(exif.size()));
            if (const RawData& profile = options.profile; profile && profile->GetSize() <= largestProfile)
                jpeg_write_icc_profile(&jpeg, profile->GetData(), unsigned(profile->GetSize()));
        });
    }

    // The last ones complete the file.
    bool Add(const View& rows) {
        std::vector<BYTE> inverted(IsInk(rows.layout) ? RowBytes(rows.layout, rows.width) : 0);
        return Guarded(errors.wayOut, [&] {
            for (int y = 0; y < rows.height; ++y) {
                Invert(inverted.data(), rows.Row(y), inverted.size());
                JSAMPROW row = inverted.empty() ? rows.Row(y) : inverted.data();
                jpeg_write_scanlines(&jpeg, &row, 1);
            }
            if (jpeg.next_scanline == jpeg.image_height)
                jpeg_finish_compress(&jpeg);
        });
    }

    std::vector<BYTE> Take() { return std::exchange(output, {}).bytes; } // what is new of the file

private:
    static constexpr size_t largestProfile = 255 * 65519; // so many markers of so many bytes
    static constexpr int    usualQuality = 85, fullColourQuality = 90;

    static JpegWriter& Of(j_compress_ptr jpeg) { return *static_cast<JpegWriter*>(jpeg->dest); }

    static void Rewind(j_compress_ptr jpeg) {
        jpeg->dest->next_output_byte = Of(jpeg).buffer;
        jpeg->dest->free_in_buffer   = sizeof buffer;
    }

    static void Keep(j_compress_ptr jpeg, size_t count) {
        if (!Of(jpeg).output.Write(Of(jpeg).buffer, count))
            ERREXIT(jpeg, JERR_FILE_WRITE);
        Rewind(jpeg);
    }

    static boolean Spill(j_compress_ptr jpeg) {
        Keep(jpeg, sizeof buffer);
        return TRUE;
    }

    static void Finish(j_compress_ptr jpeg) { Keep(jpeg, sizeof buffer - jpeg->dest->free_in_buffer); }

    void SetParameters() {
        jpeg.image_width      = view.width;
        jpeg.image_height     = view.height;
        jpeg.input_components = Describe(view.layout).bitsPerPixel / 8;
        jpeg.in_color_space   = SpaceOf(view.layout);
        jpeg_set_defaults(&jpeg);
        if (IsInk(view.layout))
            jpeg_set_colorspace(&jpeg, JCS_YCCK);

        const int quality = options.compression < 0 ? usualQuality : options.compression;
        jpeg_set_quality(&jpeg, quality, TRUE);
        if (quality >= fullColourQuality) // who asks for this much does not want the colours halved
            for (jpeg_component_info& component : std::span(jpeg.comp_info, jpeg.num_components))
                component.h_samp_factor = component.v_samp_factor = 1;
        if (options.interlace)
            jpeg_simple_progression(&jpeg);

        if (picture.xResolution > 0 && picture.yResolution > 0) {
            jpeg.density_unit = PerInch;
            jpeg.X_density    = Clamp<UINT16>(picture.xResolution);
            jpeg.Y_density    = Clamp<UINT16>(picture.yResolution);
        }
    }

    const Picture&       picture;
    const View&          view;
    const ExportOptions& options;
    Errors               errors;
    jpeg_compress_struct jpeg{};
    Output               output;
    JOCTET               buffer[16384];
};

class JpegCodec : public Codec {
public:
    JpegCodec() : Codec({ContainerFormat::Jpeg, u"jpg,jpe,jpeg,jfif", LibJPEG::s_ExportCaps, layouts}) {}

private:
    bool HasSignature(Bytes file) const override { return StartsWith(file, "\xFF\xD8\xFF"); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions& options) const override {
        return std::make_unique<JpegReader>(file, options.invertCmykJpegs);
    }

    std::vector<BYTE> Write(const Picture& picture, const ExportOptions& options) const override {
        return JpegWriter(picture, options).Write();
    }
};

} // namespace

struct JpegInBands::Writing {
    Picture       whole;
    ExportOptions options;
    JpegWriter    writer{whole, options};
};

JpegInBands::JpegInBands(const View& whole, int quality)
    : writing(new Writing{{whole}, {.compression = quality, .transparent = false}}) {
    if (!writing->writer.Start())
        throw std::bad_alloc();
}

JpegInBands::~JpegInBands() = default;

std::vector<BYTE> JpegInBands::Add(const View& rows) {
    if (!writing->writer.Add(rows))
        throw std::bad_alloc();
    return writing->writer.Take();
}

const Codec& LibJPEG::GetCodec() {
    static const JpegCodec codec;
    return codec;
}

} // namespace TovixIMG
