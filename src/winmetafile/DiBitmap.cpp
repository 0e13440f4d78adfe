/*
 * Reads pictures from memory, BMP files, metafile records and device bitmaps into one packed form,
 * and saves and draws them from there. The loaders end in Take, where Pack checks and normalises
 * the bytes and Hold copies them into a block of global memory. Pictures share that block through
 * dib, and the last holder frees it. Take also resets units and box from the header, so a loader
 * that knows better sets its own afterwards.
 */
#include "src/winmetafile/DiBitmap.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Records.h"
#include "platform/gdi/Shapes.h"
#include "platform/objects/Archive.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/DibFunctions.h"
#include "src/render/RenderContext.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {

// A block of global memory that starts with a checked packed DIB
class CDiBInfo {
public:
    CDiBInfo(HGLOBAL owned, size_t dibSize) : block(owned), bytes(GlobalBytes(owned).first(dibSize)) {}
    CDiBInfo(const CDiBInfo&) = delete;
    // Whoever passes one of these blocks on must set its member to null first, as ToHGlobal and
    // FromMemory do, or it would be freed twice.
    ~CDiBInfo() {
        GlobalFree(block);
        GlobalFree(given);
    }

    HGLOBAL               block;
    HGLOBAL               given = nullptr; // a caller's, too small for a header that names alpha
    std::span<const BYTE> bytes;
};

namespace {

using Bytes = std::span<const BYTE>;

constexpr WORD   fileMark       = 0x4D42; // "BM"
constexpr size_t fileHeaderSize = 14;
constexpr DWORD  plainRows = 0, maskedRows = 3;

// Too few bytes or a header shorter than 40 give a header of zeros, which callers take as having
// no size and no resolution. Of a longer header only the first 40 bytes come back, with its own
// biSize.
BITMAPINFOHEADER HeaderOf(Bytes packed) {
    BITMAPINFOHEADER header{.biSize = 0};
    if (packed.size() >= sizeof header && ByteReader(packed).U32() >= sizeof header)
        std::memcpy(&header, packed.data(), sizeof header);
    return header;
}

// With a header of 40 bytes and nothing between table and rows. None: it is refused.
std::vector<BYTE> Pack(Bytes packed, Bytes rows) {
    const size_t offset = TovixPixels::DibRowsOffset(packed);
    if (!offset)
        return {};
    if (rows.empty())
        rows = packed.subspan(offset);

    BITMAPINFOHEADER header = HeaderOf(packed);
    ByteWriter       out;
    bool             hasAlpha = false;
    // Bytes are copied as they are only if the rows start right where GetPaletteSize says the
    // table ends. Anything else is decoded and written anew.
    if (header.biSize == sizeof header && int64_t(offset - sizeof header) == GetPaletteSize(&header)) {
        const bool   plain = header.biCompression == plainRows || header.biCompression == maskedRows;
        // For uncompressed rows the header's own image size is not relied on. Three pixels of 24
        // bits take 9 bytes, padded to 12, so a height of -2 gives 24. The height is widened first
        // because the lowest int has no positive counterpart.
        const size_t size  = plain ? size_t(GetRasterSize(&header)) * std::abs(int64_t(header.biHeight))
                             : header.biSizeImage ? std::min<size_t>(header.biSizeImage, rows.size())
                                                  : rows.size();
        // Rows that are cut short are refused, and the whole must stay within an int.
        if (size == 0 || size > rows.size() || offset + size > INT32_MAX)
            return {};
        header.biSizeImage = DWORD(size);
        out.Bytes(packed.first(offset)).Bytes(rows.first(size));
    } else if (const HBITMAP picture = TovixPixels::PixelStore::FromDib(packed, rows, false)) {
        const BITMAPINFOHEADER given = header;
        out.bytes                    = picture->ToDib();
        header                       = HeaderOf(out.bytes);
        // The rewritten DIB does not know the resolution of the given one, so it is carried over
        // for SetUpiFromHeader.
        header.biXPelsPerMeter       = given.biXPelsPerMeter;
        header.biYPelsPerMeter       = given.biYPelsPerMeter;
        hasAlpha = TovixPixels::NamesAlpha(packed) && Kernel::IsAlphaTransparent(*picture);
    }
    // If decoding failed there are still no bytes, and the empty result means refusal. The header
    // has to be in place before NameAlpha, which builds on it.
    if (!out.bytes.empty())
        std::memcpy(out.bytes.data(), &header, sizeof header);
    return hasAlpha ? CDiBitmap::NameAlpha(out.bytes) : std::move(out.bytes);
}

// Null for no bytes as well as for no memory, so a refusal by Pack reaches Take in the same way.
std::shared_ptr<CDiBInfo> Hold(Bytes packed) {
    const HGLOBAL block = packed.empty() ? nullptr : GlobalAllocCopy(packed);
    return block ? std::make_shared<CDiBInfo>(block, packed.size()) : nullptr;
}

void TurnBottomUp(std::vector<BYTE>& packed) {
    BITMAPINFOHEADER header = HeaderOf(packed);
    if (header.biHeight >= 0 || (header.biCompression != plainRows && header.biCompression != maskedRows))
        return;
    // The rows are the last biSizeImage bytes, wherever the table ends. Swapping runs from both
    // ends inwards: of five rows, 0 and 4 change places, then 1 and 3, and row 2 stays. Compressed
    // rows have no fixed stride and were left alone above.
    const size_t stride = GetRasterSize(&header);
    BYTE*        last   = packed.data() + packed.size() - stride;
    for (BYTE* row = packed.data() + packed.size() - header.biSizeImage; row < last;
         row += stride, last -= stride)
        std::swap_ranges(row, row + stride, last);
    header.biHeight = -header.biHeight;
    std::memcpy(packed.data(), &header, sizeof header);
}

} // namespace

TOVIX_CLASS_IMPL(CDiBitmap, CGDIMetafile::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CResourceBitmap, CDiBitmap::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLumvexBitmap, CDiBitmap::GetThisClass(), 1)

CDiBitmap& CDiBitmap::operator=(const CDiBitmap& other) {
    dib = other.dib;
    SetMeasures(other.GetBBox(), other.GetUpi(), IsBBoxValid());
    return *this;
}

std::unique_ptr<CGDIMetafile> CDiBitmap::Clone() const { return std::make_unique<CDiBitmap>(*this); }

Bytes             CDiBitmap::GetPacked() const { return dib ? dib->bytes : Bytes(); }
// Nothing is really locked: the address holds only while some picture or pixel store shares the
// block.
const BITMAPINFO* CDiBitmap::LockBitmapInfo() const {
    return reinterpret_cast<const BITMAPINFO*>(GetPacked().data());
}

HBITMAP CDiBitmap::GetPixels() const {
    const HBITMAP picture = TovixPixels::PixelStore::FromDib(GetPacked(), {}, false);
    // The store takes a share in the block, so the rows outlive this picture if need be. That
    // share also makes ToHGlobal copy the block rather than give it away.
    if (picture && !picture->owner)
        picture->owner = dib;
    return picture;
}

void CDiBitmap::SetUpiFromHeader() {
    // An inch is 0.0254 metres: 2835 pixels per metre give 72.009, rounded to 72. With zero or
    // less, the display's resolution is used.
    const int perInch = MulDiv(HeaderOf(GetPacked()).biXPelsPerMeter, 254, 10000);
    SetUpi(perInch > 0 ? perInch : TovixDC::Caps().dpi.cx);
}

void CDiBitmap::SetUpiAndBBoxFromHeader() {
    // The units must come first, since a picture without content gets a box of one inch square.
    SetUpiFromHeader();
    const BITMAPINFOHEADER header = HeaderOf(GetPacked());
    SetBBox(dib ? CRect(0, 0, header.biWidth, std::abs(header.biHeight)) : CRect(0, 0, GetUpi(), GetUpi()));
}

CDiBitmap CDiBitmap::OnWhite() const {
    CDiBitmap laid(*this);
    if (TovixPixels::NamesAlpha(GetPacked())) {
        const HBITMAP     picture = GetPixels();
        std::vector<BYTE> packed  = picture->ToDib();
        // This store works on the bytes of packed itself, so blending changes what Hold copies
        // below. The shared pixels in picture stay untouched, and their alpha is put back after
        // the blend.
        const HBITMAP     rows    = TovixPixels::PixelStore::FromDib(packed, {}, false);
        rows->alphaCounts         = true;
        Kernel::BlendMatteWithAlpha(*rows, RGB(255, 255, 255));
        Kernel::CopyAlpha(*rows, *picture);
        if (laid.dib = Hold(packed); !laid.dib)
            throw std::bad_alloc();
    }
    return laid;
}

// Expects a header of 40 bytes. Four masks and the colour space bring it to 60 bytes, padding to
// 108, and everything after the old header follows unchanged, so the result is 68 bytes longer.
std::vector<BYTE> CDiBitmap::NameAlpha(Bytes packed) {
    constexpr DWORD  size = 108, masks[] = {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, sRgb = 0x73524742;
    BITMAPINFOHEADER header = HeaderOf(packed);
    header.biSize           = size;
    header.biCompression    = maskedRows;
    ByteWriter out;
    out.Bytes({reinterpret_cast<const BYTE*>(&header), sizeof header});
    for (const DWORD mask : masks)
        out.U32(mask);
    out.U32(sRgb).PadTo(size).Bytes(packed.subspan(sizeof header));
    return std::move(out.bytes);
}

// ---- Loading

bool CDiBitmap::Take(Bytes packed, Bytes rows) {
    // The new block is complete before the old one is let go. So a refusal keeps the present
    // picture, and packed may even point into it.
    auto held = Hold(Pack(packed, rows));
    if (!held)
        return false;
    dib = std::move(held);
    SetUpiAndBBoxFromHeader();
    return true;
}

bool CDiBitmap::FromMemory(Bytes packed, bool copy) {
    // Bytes that are this picture's own are treated as a copy, because their block has an owner
    // already.
    const HGLOBAL given =
        copy || (dib && dib->bytes.data() == packed.data()) ? nullptr : GlobalHandle(packed.data());
    const auto before = dib;
    if (!Take(packed))
        return false;
    // The old picture may still hold this very block as its given one. It must let go, or the
    // block would be freed along with the old picture while the new one uses it.
    if (before && before->given == given) // once more
        before->given = nullptr;
    const size_t size = dib->bytes.size();
    // Normalising can make a picture grow: 10 by 10 pixels with alpha need 108 + 400 = 508 bytes.
    // If they do not fit, the caller's block is merely kept, to be freed with the picture. After a
    // refusal it is still the caller's.
    if (given && size <= GlobalSize(given)) { // the caller's address stays good
        std::memcpy(GlobalLock(given), dib->bytes.data(), size);
        dib = std::make_shared<CDiBInfo>(given, size);
    } else {
        dib->given = given;
    }
    return true;
}

bool CDiBitmap::FromHGlobal(HGLOBAL block, bool copy) { return FromMemory(GlobalBytes(block), copy); }

bool CDiBitmap::FromDisk(const CString& path) try {
    CFile file;
    // FromFile passes on what the file throws; here that becomes a plain false.
    return file.Open(path, CFile::modeRead | CFile::shareDenyWrite) && FromFile(file);
} catch (const CFileException&) {
    return false;
}

bool CDiBitmap::FromFile(CFile& file) {
    BYTE head[fileHeaderSize];
    if (file.Read(head, sizeof head) != sizeof head || ByteReader(head).U16() != fileMark ||
        file.GetLength() > UINT32_MAX)
        return false;
    // The smaller of the two is subtracted, so a position past the end gives 0 and not a huge
    // size. What was really read then decides the length.
    std::vector<BYTE> packed(file.GetLength() - std::min(file.GetLength(), file.GetPosition()));
    packed.resize(file.Read(packed.data(), packed.size()));

    // An offset that cannot be true is passed over, as other readers do.
    const size_t rowsAt = ByteReader(head).Part(10, 4).U32() - fileHeaderSize;
    // An offset below 14 has wrapped to a huge number and fails the first test. With 24 bits and
    // no table, 54 becomes 40, the usual place, and needs no telling; 70 becomes 56 and skips a
    // gap of 16 bytes.
    const bool   told   = rowsAt < packed.size() && rowsAt > TovixPixels::DibRowsOffset(packed);
    return Take(packed, told ? Bytes(packed).subspan(rowsAt) : Bytes());
}

bool CDiBitmap::FromDDBitmap(const HBITMAP& bitmap, int bitsPerPixel, const CPalette* palette) {
    BITMAPINFO* const made = DdbToDib(bitmap, bitsPerPixel, palette);
    if (!made)
        return false;
    // Take reads the units from the header, so they are written there first, 96 per inch as 3780
    // per metre. Setting them again afterwards spares them the rounding, and restores them after a
    // refusal too.
    const int unitsPerInch          = GetUpi();
    made->bmiHeader.biXPelsPerMeter = made->bmiHeader.biYPelsPerMeter = MulDiv(unitsPerInch, 10000, 254);
    const bool taken                                                  = Take(GlobalBytes(GlobalHandle(made)));
    FreeDibMem(made);
    SetUpi(unitsPerInch);
    return taken;
}

bool CDiBitmap::FromMf(Bytes record) {
    dib = nullptr;
    ByteReader in(record);
    const bool hasUsage = (in.U32(), in.U16()) == TovixDC::wmf::StretchDib;
    // After size and function come four bytes of raster operation, and in a StretchDib record two
    // more of colour usage.
    in.Take(hasUsage ? 6 : 4);
    const int height = in.I16(), width = in.I16(), y = in.I16(), x = in.I16();
    // The target rectangle is of no interest, but the bitmap starts only after it.
    if (!in.Take(8))
        return false;
    // Packed here already, because TurnBottomUp needs the image size that Pack has worked out.
    // Take then packs the result once more.
    std::vector<BYTE> packed = Pack(record.last(in.Left()), {});
    TurnBottomUp(packed);
    if (!Take(packed))
        return false;
    // Only now, as Take has set the box to the whole picture.
    SetBBox({x, y, x + width, y + height});
    return true;
}

bool CDiBitmap::FromEmf(Bytes record) {
    dib = nullptr;
    const ByteReader whole(record);
    const DWORD      type = ByteReader(record).U32();
    if (type != TovixDC::emf::StretchBlt && type != TovixDC::emf::StretchDibits)
        return false;

    // Where the source's corner, its size and the four numbers of its bitmap stand
    const bool blt    = type == TovixDC::emf::StretchBlt;
    // The source's size stands behind the bitmap's numbers in the one kind of record and before
    // them in the other, hence a reader for each.
    ByteReader corner = whole.Part(blt ? 44 : 32, 8), size = whole.Part(blt ? 100 : 40, 8);
    ByteReader parts = whole.Part(blt ? 84 : 48, 16);

    const auto takePart = [&] {
        const DWORD offset = parts.U32(), length = parts.U32();
        // Offsets count from the start of the record. Part checks the range first, since subspan
        // must not be asked for bytes beyond the end.
        return whole.Part(offset, length).IsBad() ? Bytes() : record.subspan(offset, length);
    };
    const Bytes header = takePart(), rows = takePart();
    // Empty rows must stop here: Pack would take them to mean that the rows follow the table.
    if (size.IsBad() || rows.empty() || !Take(header, rows))
        return false;
    // The braces matter: they fix the order of the reads from left to right, which parentheses
    // would not.
    SetBBox({CPoint{corner.I32(), corner.I32()}, CSize{size.I32(), size.I32()}});
    return true;
}

// ---- Saving

bool CDiBitmap::ToFile(CFile& file) const try {
    if (!dib)
        return false;
    ByteWriter head;
    head.U16(fileMark).U32(fileHeaderSize + dib->bytes.size()).U32(0);
    // The file's offset includes its own header: 14 + 40 = 54 for 24 bits without a table.
    head.U32(fileHeaderSize + TovixPixels::DibRowsOffset(dib->bytes));
    file.Write(head.bytes.data(), head.bytes.size());
    file.Write(dib->bytes.data(), dib->bytes.size());
    return true;
} catch (const CFileException&) {
    return false;
}

bool CDiBitmap::ToMemory(Kernel::CPtr<Kernel::RefRawData>& bytes) const {
    CMemFile file;
    if (!ToFile(file))
        return false;
    bytes = Kernel::MakePtr<Kernel::RefRawData>(file.Detach());
    return true;
}

bool CDiBitmap::ToDisk(const CString& path, int, void*) const {
    Kernel::CPtr<Kernel::RefRawData> bytes;
    // The bytes are made in memory first, so a picture without content never gets as far as
    // touching the file.
    return ToMemory(bytes) && TCFileName(path).Save(bytes->GetData(), bytes->GetSize());
}

HGLOBAL CDiBitmap::ToHGlobal() {
    if (!dib)
        return nullptr;
    // The only holder gives its block away and clears the member, so that the destructor leaves it
    // alone. If others share it, they keep it and the caller gets a copy. Should that fail, the
    // picture keeps its content.
    const HGLOBAL block =
        dib.use_count() == 1 ? std::exchange(dib->block, nullptr) : GlobalAllocCopy(dib->bytes);
    if (block)
        dib = nullptr;
    return block;
}

bool CDiBitmap::ToStgMedium(STGMEDIUM* medium, const FORMATETC* wanted) {
    const HGLOBAL block = wanted ? ToHGlobal() : nullptr;
    if (block)
        *medium = {.tymed = TYMED_HGLOBAL, .hGlobal = block};
    return block != nullptr;
}

void CDiBitmap::Serialize(CArchive& archive) {
    if (archive.IsStoring()) {
        // This copy has to live until the bytes are written, as they lie in its block.
        const CDiBitmap stored = OnWhite();
        const Bytes     bytes  = stored.GetPacked();
        archive << DWORD(bytes.size());
        archive.Write(bytes.data(), bytes.size());
        return;
    }
    std::vector<BYTE> packed(archive.ReadCount(1));
    archive.ReadAll(packed.data(), packed.size());
    // Unlike the other use of Take in FromMemory, a refusal must not leave the former picture
    // standing. A stored size of 0 ends here too, as an empty picture.
    dib = nullptr;
    Take(packed);
}

bool CDiBitmap::FromRaw(const Kernel::CPtr<Kernel::RefRawData>& bytes) {
    CMemFile file(bytes->GetData(), bytes->GetSize());
    return FromFile(file);
}

// ---- Drawing

std::unique_ptr<CDC> CDiBitmap::CreateDCW(const CRect& rect, int unitsPerInch, const CString&,
                                          const CString&) {
    // Only the size of the box is used; drawing starts at 0, 0. FromDDBitmap picks up these units
    // when CloseDC turns the surface into the picture.
    SetMeasures(CRect(CPoint(), rect.Size()), unitsPerInch, IsBBoxValid());
    const HBITMAP surface = TovixPixels::PixelStore::Make(rect.Width(), rect.Height(),
                                                          wantedBits == 1 ? TovixPixels::Layout::Pal1
                                                                          : TovixPixels::Layout::Bgr32);
    if (!surface)
        return nullptr;
    surface->alphaCounts = false;
    Kernel::ClearImage(*surface, 0xFFFFFFFF);
    return std::make_unique<CDC>(surface);
}

bool CDiBitmap::CloseDC(std::unique_ptr<CDC> dc) { return dc && FromDDBitmap(dc->Pixels(), wantedBits); }

void CDiBitmap::PlayMetaFile(CRenderContext* context) const { context->PlayMetaFile(this, GetBBox()); }

// The box counts rows as they are stored.
void CDiBitmap::DrawNormal(CDC* dc, const CRect& target) const {
    if (!dc || !dib)
        return;
    CRect source = GetBBox();
    // Rows stored from the bottom up are counted from the other end: at height 100, a box from 10
    // to 30 becomes 70 to 90. The difference saturates because the box may come straight from a
    // metafile record.
    if (const int height = HeaderOf(dib->bytes).biHeight; height > 0)
        source = {source.left, SaturatedDifference(height, source.bottom), source.right,
                  SaturatedDifference(height, source.top)};
    dc->Stretch(target, GetPixels(), source, SRCCOPY, TovixPixels::NamesAlpha(dib->bytes));
}

void CDiBitmap::DrawTransformed(CDC* dc, const CRect& place, const T2DLtGeneral& transform,
                                int groundBrush) const {
    const HBITMAP picture = GetPixels();
    if (!dc || !picture)
        return;
    const CRect all(0, 0, picture->width, picture->height);
    // The ground is painted while the context's own world still holds, as place is given in its
    // coordinates.
    dc->Paint(TovixDC::MakeBox(place), TovixDC::GetStockBrush(groundBrush), R2_COPYPEN);

    T2DLtGeneral&      world = dc->State().world;
    // Three steps in one: the picture's transform, the fit of its bounds into place, and the world
    // that was there before. The new value is worked out before the exchange, so it still sees the
    // old world.
    const T2DLtGeneral outer =
        std::exchange(world, transform + T2DLtGeneral(place, transform.ApplyToMaxRect(all)) + world);
    dc->Stretch(all, picture, all);
    world = outer;
}

void CDiBitmap::DrawTransformedBanded(CDC* dc, const CRect& target, const T2DLtGeneral& transform) const {
    const BITMAPINFOHEADER header = HeaderOf(GetPacked());
    // With a place of just this size, the fit in DrawTransformed only moves the picture and does
    // not scale it.
    const CRect bounds = transform.ApplyToMaxRect({0, 0, header.biWidth, std::abs(header.biHeight)});
    DrawTransformed(dc, CRect(target.TopLeft(), bounds.Size()), transform, BLACK_BRUSH);
}

void CDiBitmap::DrawTransformedBanded2(CDC* dc, const CRect& target, const T2DLtGeneral& transform) const {
    DrawTransformed(dc, target, transform, WHITE_BRUSH);
}

void CDiBitmap::TransformBits(const BYTE* source, const CRect& sourceRect, int sourceStride, BYTE* target,
                              const CRect& targetRect, int targetStride, int depth,
                              const T2DLtGeneral& transform) {
    if (!std::ranges::count(std::array{1, 4, 8, 16, 24, 32}, depth) || !transform.HasInverse())
        return;
    const T2DLtGeneral back = transform.GetInverse();
    for (int y = targetRect.top; y < targetRect.bottom; ++y)
        for (int x = targetRect.left; x < targetRect.right; ++x) {
            // Going back from each target pixel leaves no holes when the picture grows. The
            // pixel's centre is what counts: at double size, target x = 5 gives 5.5 / 2 = 2.75 and
            // so source pixel 2. Values are copied and never mixed, so palette indexes stay valid
            // if both blocks have the same table.
            const T2DDblPoint exact = back.ApplyTo(T2DDblPoint(x + 0.5, y + 0.5));
            const CPoint      at(ToInt(std::floor(exact.x)), ToInt(std::floor(exact.y)));
            if (!sourceRect.PtInRect(at))
                continue;
            const int64_t fromBit = (int64_t(at.x) - sourceRect.left) * depth,
                          toBit   = (int64_t(x) - targetRect.left) * depth;
            const BYTE* from = source + (int64_t(sourceRect.bottom) - 1 - at.y) * sourceStride + fromBit / 8;
            BYTE*       to   = target + (int64_t(targetRect.bottom) - 1 - y) * targetStride + toBit / 8;
            if (depth >= 8) {
                std::memcpy(to, from, depth / 8);
            } else {
                // The leftmost pixel sits in the highest bits. With 1 bit, target pixel 10 is in
                // byte 1 with a shift of 8 - 1 - 2 = 5, and its neighbours in the byte are kept.
                const int mask = (1 << depth) - 1, shift = 8 - depth - int(toBit % 8);
                *to = BYTE((*to & ~(mask << shift)) | (*from >> (8 - depth - fromBit % 8) & mask) << shift);
            }
        }
}

} // namespace TovixGDI
