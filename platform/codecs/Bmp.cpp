#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Reader.h"
#include "platform/codecs/Streams.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>

// A BMP file is a packed bitmap behind fourteen bytes of its own.

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr Layout layouts[] = {Layout::Pal1, Layout::Pal4, Layout::Pal8, Layout::Bgr24};

constexpr size_t fileHeaderSize = 14, rowsOffsetAt = 10;

// Places in the packed bitmap's header
constexpr size_t colourSpaceAt = 56, profileAt = 112;
constexpr DWORD  headerWithProfileSize = 124, embeddedProfile = 0x4D424544;

bool IsFile(Bytes bytes) { return bytes.size() >= fileHeaderSize && StartsWith(bytes, "BM"); }

DWORD NumberAt(Bytes bytes, size_t offset) { return ByteReader(bytes).Part(offset, 4).U32(); }

// Programs that draw into a bitmap leave its fourth bytes as they happen to be. Where they are meant, nobody
// sees the colour of a clear pixel, and it is black or white.
bool HasColoursUnderAlpha(const View& view) {
    return Describe(view.layout).alpha && !ScanStored(view, [](auto words) {
               return std::ranges::all_of(words, [](uint64_t word) {
                   const uint64_t colour = word & 0xFFFFFF;
                   return word >> 24 || colour == 0 || colour == 0xFFFFFF;
               });
           });
}

class BmpReader : public Reader {
public:
    // A file may leave a gap before its rows; one that says they lie in its header is not believed.
    explicit BmpReader(Bytes bytes) : packed(IsFile(bytes) ? bytes.subspan(fileHeaderSize) : bytes) {
        const size_t stated = IsFile(bytes) ? NumberAt(bytes, rowsOffsetAt) : 0;
        const bool   usable = stated >= fileHeaderSize + NumberAt(packed, 0);
        const size_t offset = usable ? stated - fileHeaderSize : TovixPixels::DibRowsOffset(packed);
        rows                = packed.subspan(std::min(offset, packed.size()));
    }

    bool ReadHeader(Header& header) override {
        TovixPixels::PixelStore shape = TovixPixels::DescribeDib(packed);
        header.width                  = shape.width;
        header.height                 = shape.height;
        header.layout =
            !shape.alphaCounts || Describe(shape.layout).bitsPerPixel == 16 ? Layout::Bgr24 : shape.layout;
        header.palette     = std::move(shape.palette);
        header.xResolution = shape.dotsPerMetre.cx * metresPerInch;
        header.yResolution = shape.dotsPerMetre.cy * metresPerInch;

        if (NumberAt(packed, 0) == headerWithProfileSize &&
            NumberAt(packed, colourSpaceAt) == embeddedProfile) {
            const size_t length = NumberAt(packed, profileAt + 4);
            if (const BYTE* bytes = ByteReader(packed).Part(NumberAt(packed, profileAt), length).Take(length))
                header.profile.assign(bytes, bytes + length);
            lostProfile = header.profile.empty();
        }
        return true;
    }

    bool ReadPixels(const View& view) override {
        const HBITMAP store = rows.empty() ? nullptr : TovixPixels::PixelStore::FromDib(packed, rows, false);
        if (!store || !Kernel::CopyPixels(view, *store))
            return false;
        if (Describe(store->layout).bitsPerPixel == 16)
            TovixPixels::FillLowBits(view);
        if (!TovixPixels::NamesAlpha(packed) && HasColoursUnderAlpha(view))
            Kernel::SetAlpha(view, 255);
        MendUnusedAlpha(view);
        return true;
    }

    std::string GetLoss() const override { return lostProfile ? damagedPart : ""; }

private:
    Bytes packed, rows;
    bool  lostProfile = false;
};

class BmpCodec : public Codec {
public:
    BmpCodec() : Codec({ContainerFormat::Bmp, u"bmp,rle", LibBMP::s_ExportCaps, layouts}) {}

private:
    bool HasSignature(Bytes file) const override { return IsFile(file); }

    bool HeadTellsAll(Bytes head, Bytes) const override { // a profile follows the pixels
        return std::ranges::search(head.first(256), std::string_view("DEBM")).empty();
    }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<BmpReader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ImportLib::ExportOptions&) const override {
        const CSize       resolution(picture.xResolution, picture.yResolution);
        std::vector<BYTE> file =
            TovixPixels::ToDib(picture.view, fileHeaderSize, TovixPixels::ToDotsPerMetre(resolution));
        if (file.empty())
            return file;
        const size_t rowsOffset =
            fileHeaderSize + TovixPixels::DibRowsOffset(Bytes(file).subspan(fileHeaderSize));

        ByteWriter header;
        header.U8('B').U8('M').U32(file.size()).U32(0).U32(rowsOffset);
        std::ranges::copy(header.bytes, file.begin());
        return file;
    }
};

} // namespace

const Codec& LibBMP::GetCodec() {
    static const BmpCodec codec;
    return codec;
}

} // namespace TovixIMG
