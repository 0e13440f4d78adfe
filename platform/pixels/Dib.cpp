#include "platform/base/ByteReader.h"
#include "platform/pixels/BaseBitmap.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <bit>
#include <climits>
#include <cstring>

// Packed bitmaps: a header, perhaps masks, a colour table, then rows padded to four bytes.

namespace TovixPixels {

namespace {

enum Compression : DWORD { Plain, RunLength8, RunLength4, BitFields, AlphaBitFields = 6 };

constexpr DWORD coreHeaderSize = 12, briefHeaderSize = 16, infoHeaderSize = 40, os2HeaderSize = 64,
                largestHeaderSize = 124;

using Masks = std::array<DWORD, 4>; // red, green, blue, alpha

constexpr Masks masks555   = {0x7C00, 0x03E0, 0x001F, 0};
constexpr Masks masksRgb16 = {0xF800, 0x07E0, 0x001F, 0};
constexpr Masks masksBgr16 = {0x001F, 0x07E0, 0xF800, 0};
constexpr Masks masksBgr32 = {0xFF0000, 0xFF00, 0xFF, 0xFF000000};

struct Header {
    int                  width = 0, height = 0;
    bool                 bottomUp    = true;
    int                  depth       = 0;
    DWORD                compression = Plain;
    Masks                masks{};
    CSize                dotsPerMetre;
    std::vector<RGBQUAD> palette;
    size_t               rowsOffset = 0;

    bool    IsRunLength() const { return compression == RunLength8 || compression == RunLength4; }
    bool    AlphaCounts() const { return depth != 32 || masks[3]; }
    int64_t Stride() const { return (int64_t(width) * depth + 31) / 32 * 4; }
};

bool IsKnown(int depth, DWORD compression) {
    switch (compression) {
    case Plain:
        return depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16 || depth == 24 ||
               depth == 32;
    case RunLength8:
        return depth == 8;
    case RunLength4:
        return depth == 4;
    case BitFields:
    case AlphaBitFields:
        return depth == 16 || depth == 32;
    default:
        return false;
    }
}

// Masks stand at the same place whether the header takes them in or they follow it.
void ReadMasks(ByteReader& in, Header& header, DWORD headerSize) {
    size_t read = 0;
    if (header.compression == BitFields || header.compression == AlphaBitFields) {
        const int count = header.compression == AlphaBitFields || headerSize >= infoHeaderSize + 16 ? 4 : 3;
        for (int i = 0; i < count; ++i, read += 4)
            header.masks[i] = in.U32();
    } else {
        header.masks = header.depth == 16 ? masks555 : masksBgr32;
    }
    if (headerSize > infoHeaderSize + read)
        in.Take(headerSize - infoHeaderSize - read);
}

// A table is passed to its end at any depth; what no pixel can name is dropped.
void ReadPalette(ByteReader& in, Header& header, size_t count, size_t entrySize) {
    const size_t usable = header.depth <= 8 ? size_t(1) << header.depth : 0;
    if (!count)
        count = usable;
    if (!in.Room(count, entrySize))
        return;
    const BYTE* entry = in.Take(count * entrySize);
    for (size_t i = 0; i < std::min(count, usable); ++i, entry += entrySize)
        header.palette.push_back({entry[0], entry[1], entry[2], 0});
}

std::optional<Header> ReadHeader(std::span<const BYTE> packed) {
    ByteReader  in(packed);
    Header      header;
    const DWORD size = in.U32();
    const bool  core = size == coreHeaderSize;
    if (!core && size != briefHeaderSize && (size < infoHeaderSize || size > largestHeaderSize))
        return {};

    header.width         = core ? in.U16() : in.I32();
    const int64_t height = core ? in.U16() : in.I32();
    in.U16(); // planes
    header.depth = in.U16();

    DWORD colours = 0;
    if (size >= infoHeaderSize) {
        header.compression = in.U32();
        in.U32(); // size
        header.dotsPerMetre.cx = std::max(in.I32(), 0);
        header.dotsPerMetre.cy = std::max(in.I32(), 0);
        colours                = in.U32();
        in.U32(); // important colours
    }
    if (header.width <= 0 || height == 0 || height == INT_MIN || !IsKnown(header.depth, header.compression))
        return {};
    if (size == os2HeaderSize && header.compression >= BitFields) // there the numbers mean other codings
        return {};
    header.height   = int(std::abs(height));
    header.bottomUp = height > 0;

    ReadMasks(in, header, size);
    ReadPalette(in, header, colours, core ? 3 : 4);
    header.rowsOffset = packed.size() - in.Left();
    if (in.IsBad() || header.Stride() > INT_MAX / header.height)
        return {};
    return header;
}

// None: the rows must be unpacked.
Layout StoredLayout(const Header& header) {
    const auto [red, green, blue, alpha] = header.masks;
    if (header.depth == 16)
        return header.masks == masksRgb16   ? Layout::Rgb16
               : header.masks == masksBgr16 ? Layout::Bgr16
                                            : Layout::None;
    if (header.depth != 32)
        return GetLayout(header.depth, Kernel::ColourOrder::Bgr);
    if (green != 0xFF00 || (alpha && alpha != 0xFF000000))
        return Layout::None;
    return red == 0xFF0000 && blue == 0xFF   ? Layout::Bgr32
           : red == 0xFF && blue == 0xFF0000 ? Layout::Rgb32
                                             : Layout::None;
}

Layout UnpackedLayout(const Header& header) { return header.masks[3] ? Layout::Bgr32 : Layout::Bgr24; }

// The bits under a mask, scaled so that all of them give 255
unsigned ScaleField(DWORD word, DWORD mask) {
    return mask ? unsigned((uint64_t(word & mask) * 255 + mask / 2) / mask) : 0;
}

HBITMAP UnpackMasks(const Header& header, const BYTE* rows) {
    const Masks& masks = header.masks;
    const auto store = PixelStore::Make(header.width, header.height, UnpackedLayout(header), header.bottomUp);
    if (!store)
        return nullptr;
    for (int y = 0; y < header.height; ++y) {
        const BYTE* from = rows + y * header.Stride();
        BYTE*       to   = store->bits + size_t(y) * store->stride;
        for (int x = 0; x < header.width; ++x, from += header.depth / 8) {
            DWORD word = from[0] | from[1] << 8;
            if (header.depth == 32)
                word |= from[2] << 16 | DWORD(from[3]) << 24;
            for (const int channel : {2, 1, 0})
                *to++ = BYTE(ScaleField(word, masks[channel]));
            if (masks[3])
                *to++ = BYTE(ScaleField(word, masks[3]));
        }
    }
    return store;
}

// Writes the indices of run-length rows in their stored order, and drops what lies outside.
class RunWriter {
public:
    explicit RunWriter(PixelStore& target) : store(target) {}

    bool IsFull() const { return y >= store.height; }
    bool IsAtLastPixel() const { return IsFull() || (y == store.height - 1 && x >= store.width); }

    void NextRow() {
        x = 0;
        ++y;
    }

    void Skip(int columns, int rows) {
        x += columns;
        y += rows;
    }

    // Step 0 repeats one byte; at 4 bits a byte holds two pixels.
    void Put(int count, const BYTE* bytes, int step) {
        BYTE* row = store.bits + y * store.stride;
        for (int i = 0; i < count && x < store.width; ++i, ++x)
            if (store.layout == Layout::Pal8)
                row[x] = bytes[i * step];
            else
                row[x / 2] |= BYTE((bytes[i / 2 * step] >> (i % 2 ? 0 : 4) & 15) << (x % 2 ? 0 : 4));
    }

private:
    PixelStore& store;
    int64_t     x = 0, y = 0;
};

HBITMAP UnpackRuns(const Header& header, std::span<const BYTE> rows) {
    enum Escape : BYTE { EndOfRow, EndOfBitmap, Jump };

    // A few bytes can claim a huge empty picture. Beyond a modest size it must have runs to fill it.
    constexpr int64_t modestPixels = 1 << 26, mostPixelsPerByte = 128;
    if (int64_t(header.width) * header.height >
        std::max(modestPixels, int64_t(rows.size()) * mostPixelsPerByte))
        return nullptr;
    const auto store =
        PixelStore::Make(header.width, header.height, StoredLayout(header), header.bottomUp, header.palette);
    if (!store)
        return nullptr;

    ByteReader in(rows);
    RunWriter  out(*store);
    while (!out.IsFull()) {
        const BYTE count = in.U8(), value = in.U8();
        if (in.IsBad())
            return out.IsAtLastPixel() ? store : nullptr;
        if (count) {
            out.Put(count, &value, 0);
        } else if (value == EndOfRow) {
            out.NextRow();
        } else if (value == EndOfBitmap) {
            break;
        } else if (value == Jump) {
            const int columns = in.U8();
            out.Skip(columns, in.U8());
        } else if (const BYTE* bytes = in.Take((value * header.depth + 15) / 16 * 2)) {
            out.Put(value, bytes, 1);
        }
    }
    return store;
}

HBITMAP TakeRows(const Header& header, Layout layout, const BYTE* rows, bool copy) {
    HBITMAP store;
    if (copy) {
        store = PixelStore::Make(header.width, header.height, layout, header.bottomUp, header.palette);
        if (!store)
            return nullptr;
        std::memcpy(store->bits, rows, header.Stride() * header.height);
    } else {
        store           = std::make_shared<PixelStore>();
        store->layout   = layout;
        store->width    = header.width;
        store->height   = header.height;
        store->bits     = const_cast<BYTE*>(rows);
        store->stride   = int(header.Stride());
        store->bottomUp = header.bottomUp;
        store->palette  = header.palette;
    }
    store->alphaCounts = header.AlphaCounts();
    return store;
}

HBITMAP ReadRows(const Header& header, std::span<const BYTE> rows, bool copy) {
    if (header.IsRunLength())
        return UnpackRuns(header, rows);
    if (rows.size() < size_t(header.Stride() * header.height))
        return nullptr;
    const Layout layout = StoredLayout(header);
    return layout == Layout::None ? UnpackMasks(header, rows.data())
                                  : TakeRows(header, layout, rows.data(), copy);
}

Layout DibLayout(const View& view) {
    switch (view.layout) {
    case Layout::Pal2:
        return Layout::Pal4;
    case Layout::Grey8:
    case Layout::Grey16:
        return Layout::Grey8;
    case Layout::Pal1:
    case Layout::Pal4:
    case Layout::Pal8:
    case Layout::Rgb16:
    case Layout::Bgr16:
        return view.layout;
    default:
        return Describe(view.layout).alpha ? Layout::Bgr32 : Layout::Bgr24;
    }
}

} // namespace

HBITMAP PixelStore::FromDib(std::span<const BYTE> packed, std::span<const BYTE> rows, bool copy) {
    const std::optional<Header> header = ReadHeader(packed);
    if (!header)
        return nullptr;
    if (rows.empty())
        rows = packed.subspan(header->rowsOffset);
    const HBITMAP store = ReadRows(*header, rows, copy);
    if (store)
        store->dotsPerMetre = header->dotsPerMetre;
    return store;
}

size_t DibRowsOffset(std::span<const BYTE> packed) {
    const std::optional<Header> header = ReadHeader(packed);
    return header ? header->rowsOffset : 0;
}

bool NamesAlpha(std::span<const BYTE> packed) {
    constexpr size_t compressionAt = 16, alphaMaskAt = 52;
    constexpr DWORD  headerWithMasksSize = 56;
    const auto       numberAt = [&](size_t offset) { return ByteReader(packed).Part(offset, 4).U32(); };
    return (numberAt(0) >= headerWithMasksSize || numberAt(compressionAt) == AlphaBitFields) &&
           numberAt(alphaMaskAt) != 0;
}

void FillLowBits(const View& bgr) {
    for (int y = 0; y < bgr.height; ++y)
        for (int64_t i = 0; i < RowBytes(bgr.layout, bgr.width); ++i)
            bgr.Row(y)[i] |= bgr.Row(y)[i] >> (i % 3 == 1 ? 6 : 5);
}

PixelStore DescribeDib(std::span<const BYTE> packed) {
    PixelStore shape;
    if (const std::optional<Header> header = ReadHeader(packed)) {
        const Layout stored = StoredLayout(*header);
        shape.layout        = stored == Layout::None ? UnpackedLayout(*header) : stored;
        shape.width         = header->width;
        shape.height        = header->height;
        shape.alphaCounts   = header->AlphaCounts();
        shape.dotsPerMetre  = header->dotsPerMetre;
        shape.palette       = header->palette;
    }
    return shape;
}

std::vector<BYTE> ToDib(const View& view, size_t bytesBefore, CSize dotsPerMetre) {
    const Layout  layout = DibLayout(view);
    const int     depth  = Describe(layout).bitsPerPixel;
    const int64_t bytes  = Kernel::CBaseBitmap::GetBytesNeeded(view.width, view.height, depth, 4);
    if (view.IsEmpty() || bytes > INT_MAX)
        return {};

    BITMAPINFOHEADER header;
    header.biWidth         = view.width;
    header.biHeight        = view.height;
    header.biBitCount      = WORD(depth);
    header.biCompression   = depth == 16 ? BitFields : Plain;
    header.biSizeImage     = DWORD(bytes);
    header.biXPelsPerMeter = dotsPerMetre.cx;
    header.biYPelsPerMeter = dotsPerMetre.cy;

    const auto   palette    = layout == Layout::Grey8 ? GreyPalette(8) : view.UsablePalette();
    const size_t tableBytes = depth <= 8 ? sizeof(RGBQUAD) << depth : depth == 16 ? 3 * sizeof(DWORD) : 0;

    std::vector<BYTE> packed(bytesBefore + sizeof header + tableBytes + bytes);
    BYTE* const       table = &packed[bytesBefore + sizeof header];
    std::memcpy(&packed[bytesBefore], &header, sizeof header);
    if (depth <= 8)
        std::memcpy(table, palette.data(), palette.size_bytes());
    else if (depth == 16)
        std::memcpy(table, (layout == Layout::Rgb16 ? masksRgb16 : masksBgr16).data(), tableBytes);

    const ptrdiff_t stride = bytes / view.height;
    View            rows{layout, view.width, view.height, packed.data() + packed.size() - stride, -stride};
    rows.palette = palette;
    Kernel::CopyPixels(rows, view);
    return packed;
}

} // namespace TovixPixels
