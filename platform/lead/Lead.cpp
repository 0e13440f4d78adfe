#include "platform/lead/Lead.h"

#include "platform/codecs/Conversion.h"
#include "platform/codecs/InstalledCodecs.h"
#include "platform/lead/BmpRuns.h"
#include "platform/lead/Converters.h"
#include "platform/lead/FlashPix.h"
#include "platform/lead/Gem.h"
#include "platform/objects/FFStorage.h"

#include <algorithm>

namespace Lead {

using namespace TovixIMG;
using TovixPixels::Layout;

namespace {

struct Row {
    FormatNumber number;
    const Codec& (*codec)();
    int  compression = ImportLib::ExportOptions::usualCompression;
    bool inks        = false;
};

// The first row of a codec names the files that it reads.
constexpr Row rows[] = {{Gif, LibGif::GetCodec},
                        {Tiff, LibTiff::GetCodec, LibTiff::Uncompressed},
                        {TiffLzw, LibTiff::GetCodec, LibTiff::Lzw},
                        {TiffPackBits, LibTiff::GetCodec, LibTiff::PackBits},
                        {TiffCmyk, LibTiff::GetCodec, LibTiff::Uncompressed, true},
                        {TiffCmykLzw, LibTiff::GetCodec, LibTiff::Lzw, true},
                        {TiffCmykPackBits, LibTiff::GetCodec, LibTiff::PackBits, true},
                        {Bmp, LibBMP::GetCodec},
                        {BmpRuns, LibBMP::GetCodec},
                        {Jpeg, LibJPEG::GetCodec},
                        {JpegLossy, LibJPEG::GetCodec},
                        {Png, LibPNG::GetCodec},
                        {J2k, LibJ2K::GetCodec},
                        {Jp2, LibJ2K::GetCodec},
                        {Psd, LibPsd::GetCodec},
                        {Pcx, LibPCX::GetCodec},
                        {Targa, LibTGA::GetCodec},
                        {SunRaster, LibRAS::GetCodec},
                        {FlashPix, GetFlashPixCodec},
                        {Gem, GetGemCodec}};

const Row* FindRow(int number) {
    const auto found = std::ranges::find(rows, number, &Row::number);
    return found == std::end(rows) ? nullptr : found;
}

// Most compound files are no pictures at all.
Result GetFailure(FormatNumber format) {
    return FindRow(format) && format != FlashPix ? Damaged : NotRecognised;
}

int ToCompression(const Row& row, int qualityFactor) {
    const int quality = 100 - (std::clamp(qualityFactor, 2, 255) - 2) * 100 / 253;
    if (row.codec == LibJPEG::GetCodec)
        return std::max(quality, 1);
    if (row.codec == LibJ2K::GetCodec)
        return qualityFactor <= 0 ? 0 : std::max(LibWIC::NumericCompressionIndex(101 - quality), 1);
    return row.compression;
}

} // namespace

FormatNumber Identify(Bytes head) {
    head = head.first(std::min(head.size(), headSize));
    if (const Codec* const codec = Codec::Recognise(head)) {
        const auto found = std::ranges::find_if(rows, [&](const Row& row) { return &row.codec() == codec; });
        return found == std::end(rows) ? Unknown : found->number;
    }
    return TCFFStorage::IsStorage(head) ? FlashPix : IsGem(head) ? Gem : IdentifyConverted(head);
}

Result GetInfo(Bytes file, FileInfo& info) {
    const FormatNumber format = Identify(file);
    if (const Row* const row = FindRow(format)) {
        const auto found = row->codec().Probe(file);
        if (!found)
            return GetFailure(format);
        info = {*found, format};
    } else if (const auto drawn = Convert(format, file)) {
        info = {DescribePicture(*drawn), format};
    } else {
        return NotRecognised;
    }
    info.hasAlpha = Describe(TovixPixels::GetLayout(info.bitsPerPixel, info.colourOrder)).alpha;
    if (format == Gif)
        info.frameCount = int(LibGif::GetCodec().DecodeFrames(file, {.subsampling = 5}).size());
    return Done;
}

Result Load(Bytes file, LeadBitmap& bitmap) {
    const FormatNumber format = Identify(file);
    const Row* const   row    = FindRow(format);
    const auto picture = row ? row->codec().Decode(file, {.allow16Bits = false}) : Convert(format, file);
    if (!picture)
        return GetFailure(format);
    bitmap = {*picture};
    if (!row) {
        bitmap.view                  = NewPixels(picture->view);
        bitmap.view.transparentIndex = picture->view.transparentIndex;
        CopyAsSeen(bitmap.view, *picture);
    }
    return bitmap.view.IsEmpty() ? Damaged : Done;
}

Result LoadList(Bytes file, LeadBitmapList& list) {
    list.clear();
    if (Identify(file) == Gif) {
        list = LibGif::GetCodec().DecodeFrames(file);
        if (!list.empty() && !list.back().loss.empty())
            list.clear();
        return list.empty() ? Damaged : Done;
    }
    const Result result = Load(file, list.emplace_back());
    list.resize(result == Done);
    return result;
}

RawData Save(const LeadBitmap& bitmap, int format, int bitsPerPixel, int qualityFactor, bool interlace) {
    const Row* const row = FindRow(format);
    if (!row || bitmap.view.IsEmpty())
        return nullptr;
    if (format == Gem)
        return EncodeGem(bitmap);

    Picture      picture = bitmap;
    const Layout own     = picture.view.layout;
    const Layout layout  = row->inks ? Layout::Cmyk32
                           : bitsPerPixel > 8 && (IsPalette(own) || own == Layout::Grey8)
                               ? (bitsPerPixel < 32 ? Layout::Bgr24 : Layout::Bgr32)
                               : own;
    if (layout != own) {
        picture.view = NewPixels({layout, bitmap.view.width, bitmap.view.height});
        picture.keyColour.reset();
        CopyAsSeen(picture.view, bitmap);
    }
    const RawData file =
        row->codec().Encode(picture, {.compression      = ToCompression(*row, qualityFactor),
                                      .interlace        = interlace,
                                      .sourceHadNoAlpha = bitsPerPixel < 32 && Describe(layout).alpha});
    return format == BmpRuns ? PackBmp(file) : file;
}

} // namespace Lead
