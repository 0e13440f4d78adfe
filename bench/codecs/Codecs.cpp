// Loading and saving 24 megapixels in memory, beside the codec's own library called directly with the same
// settings. Both sides take fresh memory for their result. BMP has no library: its peer is a plain copy.

#include "TovixGDI/Codecs.h"
#include "TovixGDI/Bitmaps.h"
#include "bench/support/Measure.h"
#include "platform/codecs/JxrLibrary.h"
#include "platform/codecs/TiffFile.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Pixels.h"

#include <gif_lib.h>
#include <jpeglib.h>
#include <png.h>

using namespace TovixIMG;
using TovixGDI::CLtBitmap;
using TovixPixels::View;

namespace {

// Times saving and loading a 6000 x 4000 picture through each of our codec classes, beside direct
// calls of the codec's own library or, for BMP, a memory copy. Measure drives each pair: our save
// leaves its result in file, and both loaders then read that same file, so the saves have to be
// compared before the loads. The peers share two signatures, file bytes in for loading and a view
// of pixels in for saving, which lets one template serve all formats. GIF works on the 8-bit
// bitmap, the others on the 24-bit one.
constexpr int    width = 6000, height = 4000;
constexpr size_t pitch = 3 * width;

std::string wanted; // the first argument: how the names to be measured begin

volatile BYTE kept; // so that no result is optimised away

// In large pages, like our bitmaps: in small ones the faults would cost the peers more than their work.
std::shared_ptr<BYTE[]> Fresh(size_t bytes) {
    const HBITMAP store = TovixPixels::PixelStore::Make(int(bytes), 1, TovixPixels::Layout::Grey8);
    // The pointer goes to the pixels but shares ownership of the store, which therefore lives
    // until the last copy of the result is gone.
    return {store, store->bits};
}

void LoadPng(Bytes file) {
    const auto  bits = Fresh(pitch * height);
    Input       input{file};
    png_structp png  = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop   info = png_create_info_struct(png);
    // libpng has no FILE here; the io pointer leads back to input, which serves its reads from
    // memory.
    png_set_read_fn(png, &input, [](png_structp from, png_bytep to, size_t count) {
        static_cast<Input*>(png_get_io_ptr(from))->Read(to, count);
    });
    png_read_info(png, info);
    // PNG stores red first and our pixels blue first. The exchange must be asked for before the
    // first row is read.
    png_set_bgr(png);
    for (int y = 0; y < height; ++y)
        png_read_row(png, &bits[y * pitch], nullptr);
    png_destroy_read_struct(&png, &info, nullptr);
}

void SavePng(const View& view) {
    Output      output;
    png_structp png    = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop   info   = png_create_info_struct(png);
    const auto  append = [](png_structp to, png_bytep bytes, size_t count) {
        static_cast<Output*>(png_get_io_ptr(to))->Write(bytes, count);
    };
    // There is nothing to flush in memory, yet the empty function is needed: given null, libpng
    // would fall back on its own flush, which treats the io pointer as a FILE.
    png_set_write_fn(png, &output, append, [](png_structp) {});
    png_set_IHDR(png, info, width, height, 8, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, 0, 0);
    png_set_compression_level(png, 1);
    png_write_info(png, info);
    png_set_bgr(png);
    for (int y = 0; y < height; ++y)
        png_write_row(png, view.Row(y));
    png_write_end(png, nullptr);
    png_destroy_write_struct(&png, &info);
}

void LoadJpeg(Bytes file) {
    const auto             bits = Fresh(pitch * height);
    jpeg_error_mgr         errors;
    // The error manager is the first member and has to be in place before jpeg_create_decompress,
    // which keeps it and clears the rest.
    jpeg_decompress_struct jpeg{jpeg_std_error(&errors)};
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, file.data(), file.size());
    jpeg_read_header(&jpeg, TRUE);
    // jpeg_read_header sets a default colour space, so this comes after it, and before
    // jpeg_start_decompress, which fixes the output format. JCS_EXT_BGR is an extension of
    // libjpeg-turbo.
    jpeg.out_color_space = JCS_EXT_BGR;
    jpeg_start_decompress(&jpeg);
    for (JSAMPROW row = bits.get(); jpeg.output_scanline < height; row += pitch)
        jpeg_read_scanlines(&jpeg, &row, 1);
    jpeg_destroy_decompress(&jpeg);
}

void SaveJpeg(const View& view) {
    BYTE*                file = nullptr;
    unsigned long        size = 0;
    jpeg_error_mgr       errors;
    jpeg_compress_struct jpeg{jpeg_std_error(&errors)};
    jpeg_create_compress(&jpeg);
    // With a null buffer and a size of 0 the library allocates the file with malloc and enlarges
    // it as needed. It belongs to the caller, hence the std::free at the end.
    jpeg_mem_dest(&jpeg, &file, &size);
    jpeg.image_width      = width;
    jpeg.image_height     = height;
    jpeg.input_components = 3;
    jpeg.in_color_space   = JCS_EXT_BGR;
    // The defaults depend on in_color_space, so the four input fields must be filled in first. The
    // quality comes after, or the defaults would overwrite it.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 85, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (JSAMPROW row = view.bits; jpeg.next_scanline < height; row += view.pitch)
        jpeg_write_scanlines(&jpeg, &row, 1);
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::free(file);
}

// libtiff is spared the exchange of red and blue, both ways.
void LoadTiff(Bytes file) {
    const auto     bits = Fresh(pitch * height);
    Input          input{file};
    const TiffFile tiff = OpenTiff(input);
    BYTE*          to   = bits.get();
    // Each call returns the number of bytes it decoded, and to moves on by that much, so the
    // strips lie one behind the other without gaps. The -1 asks for a strip's whole size.
    for (DWORD strip = 0; strip < TIFFNumberOfStrips(tiff.get()); ++strip)
        to += TIFFReadEncodedStrip(tiff.get(), strip, to, -1);
}

// The compression is a template argument so that each variant still has the plain signature
// Measure expects of save.
template <int compression>
void SaveTiff(const View& view) {
    constexpr int rows = 7;
    Output        output;
    // Uncompressed, the size is nearly known: the pixels, and one row more, 18000 bytes, for
    // header and tables. With LZW it is not, and reserving 0 does nothing.
    output.bytes.reserve(compression == COMPRESSION_NONE ? pitch * (height + 1) : 0);
    const TiffFile tiff = OpenTiff(output);
    for (const auto& [tag, value] : {std::pair(TIFFTAG_IMAGEWIDTH, width),
                                     {TIFFTAG_IMAGELENGTH, height},
                                     {TIFFTAG_BITSPERSAMPLE, 8},
                                     {TIFFTAG_SAMPLESPERPIXEL, 3},
                                     {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
                                     {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
                                     {TIFFTAG_COMPRESSION, compression},
                                     {TIFFTAG_ROWSPERSTRIP, rows}})
        TIFFSetField(tiff.get(), tag, value);
    // libtiff knows the predictor tag only once LZW has been chosen, so it cannot precede the
    // compression in the list above.
    if (compression == COMPRESSION_LZW)
        TIFFSetField(tiff.get(), TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
    // 4000 rows make 571 strips of seven and a last one of three, which is why the byte count is
    // cut by std::min. A strip is passed as one block, so the view's rows must follow each other
    // at pitch.
    for (int y = 0; y < height; y += rows)
        TIFFWriteEncodedStrip(tiff.get(), y / rows, view.Row(y), pitch * std::min(rows, height - y));
}

void LoadGif(Bytes file) {
    Input        input{file};
    GifFileType* gif = DGifOpen(
        &input,
        [](GifFileType* from, BYTE* to, int count) {
        return int(static_cast<Input*>(from->UserData)->Read(to, count));
        },
        nullptr);
    // Decodes the whole file into memory that giflib allocates itself, so no Fresh buffer is
    // needed here.
    DGifSlurp(gif);
    DGifCloseFile(gif, nullptr);
}

void SaveGif(const View& view) {
    Output       output;
    GifFileType* gif = EGifOpen(
        &output,
        [](GifFileType* to, const BYTE* bytes, int count) {
        // giflib expects the number of bytes written. The product is count when Write returns one,
        // and zero when it returns zero.
        return count * static_cast<Output*>(to->UserData)->Write(bytes, count);
        },
        nullptr);
    // The colours have no influence on how the indexes are compressed, so a table of zeros costs
    // the same time as a real one.
    GifColorType         colours[256] = {};
    const ColorMapObject map{256, 8, false, colours};
    EGifPutScreenDesc(gif, width, height, 8, 0, &map);
    EGifPutImageDesc(gif, 0, 0, width, height, false, nullptr);
    for (int y = 0; y < height; ++y)
        EGifPutLine(gif, view.Row(y), width);
    EGifCloseFile(gif, nullptr);
}

void Copy(Bytes bytes) {
    const auto copy = Fresh(bytes.size());
    std::ranges::copy(bytes, copy.get());
    // Reading and writing the volatile forces the copy to be made. As a BYTE it never indexes
    // beyond 255.
    kept = copy[kept];
}

// Copies the pixels as one block and so relies on rows without gaps between them.
void SaveBmp(const View& view) { kept = std::vector<BYTE>(view.bits, view.bits + pitch * height)[kept]; }

// In this process, without the quarantine
void LoadHdPhoto(Bytes file) {
    // The temporary buffer lives until the end of the full expression, that is, until Decode has
    // returned.
    jxr::Decode(file, width, height, 0,
                {jxr::Pixels::Bgr24, width, height, Fresh(pitch * height).get(), pitch});
}

void SaveHdPhoto(const View& view) {
    jxr::Encode({jxr::Pixels::Bgr24, width, height, view.bits, pitch}, {25, 0, 96, 96});
}

template <class Library>
void Measure(const std::string& name, const CLtBitmap& bitmap, int compression, const std::string& peer,
             void (*load)(Bytes), void (*save)(const View&)) {
    if (!name.starts_with(wanted))
        return;
    RawData    file;
    const auto ourSave = [&] {
        // The previous pass's file is dropped first, so each save needs new memory, as the peers'
        // saves do.
        file = nullptr;
        // A failed save would otherwise pass for a fast one.
        if (!Library::Save(&bitmap, file, {.compression = compression}))
            std::abort();
    };
    const auto ourLoad = [&] {
        if (CLtBitmap loaded; !Library::Load(file->GetData(), file->GetSize(), &loaded))
            std::abort();
    };
    bench::Compare("save " + name, ourSave, peer, [&] { save(bitmap); });
    bench::Compare("load " + name, ourLoad, peer, [&] { load({file->GetData(), file->GetSize()}); });
}

} // namespace

int main(int count, char** arguments) {
    wanted = count > 1 ? arguments[1] : "";
    CLtBitmap photo(width, height, 24, Kernel::ColourOrder::Bgr),
        indexed(width, height, 8, Kernel::ColourOrder::Grey);
    Kernel::CopyPixels(photo, test::Photograph(width, height));
    // The same motif with one byte a pixel. SaveGif hands these rows over directly as colour
    // indexes.
    Kernel::CopyPixels(indexed, photo);

    // The settings passed here must agree with those fixed in the peers, such as 85 in SaveJpeg
    // and level 1 in SavePng, or the two sides do different work.
    Measure<LibJPEG>("JPEG, quality 85", photo, 85, "libjpeg-turbo", LoadJpeg, SaveJpeg);
    Measure<LibBMP>("BMP", photo, 0, "memcpy", Copy, SaveBmp);
    Measure<LibTiff>("TIFF", photo, COMPRESSION_NONE, "libtiff", LoadTiff, SaveTiff<COMPRESSION_NONE>);
    Measure<LibTiff>("TIFF, LZW", photo, COMPRESSION_LZW, "libtiff", LoadTiff, SaveTiff<COMPRESSION_LZW>);
    Measure<LibGif>("GIF", indexed, 0, "giflib", LoadGif, SaveGif);
    Measure<LibPNG>("PNG, level 1", photo, 1, "libpng", LoadPng, SavePng);
    Measure<LibHDP>("HD Photo, compression 30", photo, 30, "jxrlib", LoadHdPhoto, SaveHdPhoto);
}
