/*
 * Keeps a device-independent bitmap in a pixel store and builds its packed form, header and tables
 * before the pixels, on request. A store is either allocated here or handed over through Adopt,
 * and may refer to memory of the caller. Two flags go with it: inkPlate makes readers see greys
 * instead of the table's colours, and hasAlpha says whether alpha counts. Whatever replaces the
 * store must therefore bring the flags into line. CMemoryDIB reads global memory and resources,
 * widens 16 bits to 24 and decides about alpha from both masks and pixels.
 */
#include "src/bitmaps/Dib.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/DibFunctions.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/pixelops/Picking.h"

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;
using TovixPixels::Layout;

TOVIX_CLASS_IMPL(CDib, nullptr, 10)
TOVIX_CLASS_IMPL(CMemoryDIB, CDib::GetThisClass(), 10)

namespace {

// Rows of a DIB are padded to 4 bytes: 5 pixels of 24 bits need 15 and take up 16.
constexpr int   RowAlignment = 4;
// The biCompression value which says that colour masks follow the header.
constexpr DWORD BitFields    = 3;

void Append(std::vector<BYTE>& bytes, const void* data, size_t size) {
    bytes.insert(bytes.end(), static_cast<const BYTE*>(data), static_cast<const BYTE*>(data) + size);
}

// Red, green and blue, for the layouts that a header alone does not describe
std::span<const DWORD> GetMasks(Layout layout) {
    // In 16 bits red and blue have 5 bits each and green has 6. In rgb32 red is the lowest byte,
    // and so the first in memory.
    static constexpr DWORD rgb16[] = {0xF800, 0x07E0, 0x001F};
    static constexpr DWORD bgr16[] = {0x001F, 0x07E0, 0xF800};
    static constexpr DWORD rgb32[] = {0xFF, 0xFF00, 0xFF0000};
    switch (layout) {
    case Layout::Rgb16:
        return rgb16;
    case Layout::Bgr16:
        return bgr16;
    case Layout::Rgb32:
        return rgb32;
    default:
        return {};
    }
}

} // namespace

CDib::CDib(const CDib& other) : IPropHandler(), CBitmap() {
    // CreateLike brings layout, palette and flags but not the pixels, which CopyBitsFrom adds once
    // there is a store to hold them.
    RequirePixels(CDib::CreateLike(other, other.Width(), other.Height()), other.Width(), other.Height());
    CopyDescription(other);
    CopyBitsFrom(&other, CRect(0, 0, Width(), Height()));
}

CPtr<Kernel::CBaseBitmap> CDib::CloneBase() const { return Kernel::MakePtr<CDib>(*this); }

// Sixteen bits are 5-6-5 with red highest, unless they came with other masks.
Layout CDib::ChooseLayout(int bitsPerPixel, Order order) const {
    if (bitsPerPixel != 16)
        return CBitmap::ChooseLayout(bitsPerPixel, order);
    // The present store decides, so once Detach has dropped it the answer for 16 bits is Rgb16.
    return Shape() && Shape()->layout == Layout::Bgr16 ? Layout::Bgr16 : Layout::Rgb16;
}

bool CDib::Create(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    Detach();
    // An ink plate starts with a table from white at 0, no ink, to black at 255, full ink. Depth 0
    // is treated as a plate as well.
    RGBQUAD whiteToBlack[256];
    GetInverseGrayscalePalette(whiteToBlack, 256);
    inkPlate = bitsPerPixel == 0 || bitsPerPixel == 8;
    return Allocate(width, height, bitsPerPixel, order, origin, RowAlignment,
                    std::span(whiteToBlack, inkPlate ? 256 : 0));
}

bool CDib::CreateNoFill(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    return Create(width, height, bitsPerPixel, order, origin);
}

bool CDib::CreateLike(const CBitmap& model, int width, int height) {
    const HBITMAP shape = model.GetHBITMAP();
    if (!shape)
        return false;
    HBITMAP made =
        TovixPixels::PixelStore::Make(width, height, shape->layout, shape->bottomUp, shape->palette);
    if (made) {
        made->alphaCounts  = shape->alphaCounts;
        made->dotsPerMetre = shape->dotsPerMetre;
    }
    // The model must be a CDib: for any other class the cast of a reference throws std::bad_cast.
    inkPlate = dynamic_cast<const CDib&>(model).inkPlate;
    hasAlpha = dynamic_cast<const CDib&>(model).hasAlpha;
    // Everything needed from the model has been read by now. If no store could be made, null is
    // adopted and the old pixels are gone.
    Adopt(std::move(made), model.GetColourOrder());
    return Shape();
}

bool CDib::CreateWhole(std::span<const BYTE> packed, std::span<const BYTE> rows, bool copy) {
    // Without copying, the store may refer to the caller's memory, which must then outlive it.
    HBITMAP     read  = TovixPixels::PixelStore::FromDib(packed, rows, copy);
    // Only 32-bit pixels with red in the lowest byte count as Rgb; everything else is taken as
    // Bgr.
    const Order order = read && read->layout == Layout::Rgb32 ? Rgb : Bgr;
    inkPlate = hasAlpha = false;
    Adopt(std::move(read), order);
    return Shape();
}

bool CDib::Create(std::span<const BYTE> packed, const CRect& part, bool copy, std::span<const BYTE> rows) {
    CDib whole;
    // The old pixels go before anything is read, so a failure leaves this bitmap empty.
    Detach();
    if (!whole.CreateWhole(packed, rows, false))
        return false;

    // A caller that takes the height from the header gets a negative one for rows that run downwards.
    CRect inside = part;
    // A part from 0 to -100 becomes 0 to 100. Negating in 64 bits keeps the lowest int from
    // overflowing.
    if (inside.top <= 0 && inside.bottom < 0)
        inside.SetRect(part.left, Clamp<int>(-int64_t(part.top)), part.right,
                       Clamp<int>(-int64_t(part.bottom)));
    inside.NormalizeRect();
    // A part that sticks out is cut to the picture; one that lies wholly outside fails.
    if (!inside.IntersectRect(inside, whole.GetClipRect()))
        return false;
    // Pixels are taken over without copying only when the whole picture is wanted. A smaller part
    // is copied even if copy is false.
    if (!copy && inside == whole.GetClipRect()) {
        Adopt(whole.GetHBITMAP(), whole.GetColourOrder());
        return true;
    }
    return CreateLike(whole, inside.Width(), inside.Height()) && CopyBitsFrom(&whole, inside);
}

bool CDib::Create(HINSTANCE module, const ResourceName& name) {
    return TC_VERIFY(CreateWhole(FindResource(module, name, "BITMAP"), {}, true));
}

bool CDib::CreateFromChannel(const CBitmap* source, int byteOfPixel) {
    const HBITMAP from = source ? source->GetHBITMAP() : nullptr;
    const int     size = from ? source->GetBytesPerPixel() : 0;
    // A missing source has size 0, so the range test rejects it before `from` is used.
    if (byteOfPixel < 0 || byteOfPixel >= size ||
        !Create(from->width, from->height, 8, Bgr, source->GetBitmapOrigin()))
        return false;

    const TovixPixels::View to = *GetHBITMAP(), pixels = *from;
    for (int y = 0; y < to.height; ++y) {
        const BYTE* byte = pixels.Row(y) + byteOfPixel;
        BYTE*       row  = to.Row(y);
        // With 4 bytes a pixel and byteOfPixel 2, x = 5 reads byte 2 + 20 = 22 of the row.
        for (ptrdiff_t x = 0; x < to.width; ++x)
            row[x] = byte[x * size];
    }
    return true;
}

bool CDib::Attach(const BITMAPINFO& info, BYTE* bits) {
    const BYTE* start = reinterpret_cast<const BYTE*>(&info);
    const int   total = TovixGDI::GetDibSize(&info.bmiHeader);
    // Compressed rows have no fixed length and could not be read in place.
    const bool  plain = info.bmiHeader.biCompression == 0 || info.bmiHeader.biCompression == BitFields;
    Detach();
    if (!bits || total < 0 || !plain)
        return false;
    // Only the header and its tables are read from info, as the rows are elsewhere. With 256
    // colours front is 40 + 1024 = 1064, and the rest of total is the length of the rows.
    const size_t front = GetDibBits(&info.bmiHeader) - start;
    return CreateWhole({start, front}, {bits, total - front}, false);
}

void CDib::Detach() {
    Adopt(nullptr, GetColourOrder());
    inkPlate = hasAlpha = false;
    packedForm.clear();
}

Layout CDib::GetIteratorType() const {
    if (!Shape() || (!IsRGB() && !IsBGR()) || GetBitsPerPixel() > 32)
        return Layout::None;
    // A plate answers Grey8, so that its bytes are read as shades and its table is ignored.
    return inkPlate ? Layout::Grey8 : Shape()->layout;
}

TovixPixels::View CDib::GetView() const {
    TovixPixels::View view = CBitmap::GetView();
    // The bitmap's own answer overrides what the store says about alpha.
    view.alphaCounts       = IsTransparent();
    return view;
}

RGBQUAD* CDib::GetPalette() const { return GetPaletteSize() ? Shape()->palette.data() : nullptr; }
int      CDib::GetPaletteSize() const { return Shape() ? int(Shape()->palette.size()) : 0; }

void CDib::SetResolution(int x, int y) {
    // The resolution lives in the store, in dots per metre as in the header, so without a store
    // the call has no effect.
    if (Shape())
        Shape()->dotsPerMetre = TovixPixels::ToDotsPerMetre({x, y});
}

int CDib::GetXResolution() const {
    return Shape() ? TovixPixels::ToDotsPerInch(Shape()->dotsPerMetre).cx : 0;
}
int CDib::GetYResolution() const {
    return Shape() ? TovixPixels::ToDotsPerInch(Shape()->dotsPerMetre).cy : 0;
}

DWORD CDib::GetColAtPixel(int x, int y) const { return TovixGDI::GetColAtPixel(*this, x, y); }

int CDib::GetDibSize() const {
    if (!Shape())
        return 0;
    // This must count the same parts that GetBitmapInfo appends. For 10 by 4 pixels of 24 bits
    // there are no tables, and 40 + 4 * 32 gives 168.
    const size_t table = GetMasks(Shape()->layout).size_bytes() + GetPaletteSize() * sizeof(RGBQUAD);
    return Clamp<int>(sizeof(BITMAPINFOHEADER) + table + GetTotalBytes());
}

const BITMAPINFO* CDib::GetBitmapInfo() const {
    if (!Shape())
        return nullptr;
    const std::span<const DWORD> masks   = GetMasks(Shape()->layout);
    const int                    colours = GetPaletteSize();

    BITMAPINFO info;
    GetBitmapInfo(&info);
    info.bmiHeader.biCompression   = masks.empty() ? 0 : BitFields;
    info.bmiHeader.biXPelsPerMeter = Shape()->dotsPerMetre.cx;
    info.bmiHeader.biYPelsPerMeter = Shape()->dotsPerMetre.cy;
    // Zero stands for a full table: 256 colours at 8 bits are written as 0, but 16 as 16.
    info.bmiHeader.biClrUsed       = colours == GetPaletteEntries(GetBitsPerPixel()) ? 0 : colours;

    // The form is built anew each time in the same buffer, so a pointer from an earlier call is no
    // longer valid after this one, nor after Detach.
    packedForm.clear();
    packedForm.reserve(GetDibSize());
    Append(packedForm, &info.bmiHeader, sizeof info.bmiHeader);
    Append(packedForm, masks.data(), masks.size_bytes());
    Append(packedForm, GetPalette(), colours * sizeof(RGBQUAD));
    // The pixels go in as stored. For red-first 24 bits the swap below changes this copy alone,
    // and it starts right after the header because that layout has neither masks nor table.
    Append(packedForm, GetBits(), GetTotalBytes());

    // No header can say that red comes first in 24 bits.
    if (Shape()->layout == Layout::Rgb24)
        Kernel::SwapColourOrder(
            {Layout::Rgb24, Width(), Height(), &packedForm[sizeof info.bmiHeader], GetWidthBytes()});
    return reinterpret_cast<const BITMAPINFO*>(packedForm.data());
}

const BITMAPINFOHEADER* CDib::GetBitmapInfoHeader() const {
    const BITMAPINFO* info = GetBitmapInfo();
    return info ? &info->bmiHeader : nullptr;
}

CDC* CDib::GetBitmapDC() {
    TC_VERIFY(!"only a section has a device context");
    return nullptr;
}

void CDib::StretchToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                           int fromHeight, DWORD) const {
    // The picture is blended at full strength, 255; the unnamed last argument has no effect.
    CBitmap::StretchBlendToDevice(dc, x, y, width, height, fromX, fromY, fromWidth, fromHeight, 255,
                                  !hasAlpha);
}

CPtr<CBitmap> CDib::CreateResizedCloneBase(int width, int height, ResampleOption::Type option) const {
    const auto clone = Kernel::MakePtr<CDib>();
    // The flags come along with the layout and palette, so an ink plate is still one at the new
    // size.
    if (!clone->CreateLike(*this, width, height))
        return nullptr;
    clone->Resample(this, option);
    return clone;
}

const char* CDib::GetOutputRuntimeClassName() const { return CLtBitmap::classInfo.m_lpszClassName; }

// An ink plate has greys for readers of its pixels, not the colours of its table; and where alpha does not
// count, the fourth bytes may be anything.
CPtr<CLtBitmap> CDib::GetStoredForm() const {
    const auto stored = Kernel::MakePtr<CLtBitmap>(*this, false);
    if (inkPlate) {
        // The grey table is set before the pixels are copied again, so that they are stored
        // against it and not against the ink table.
        stored->SetGreyScalePalette();
        stored->CopyBitsFrom(this, CRect(0, 0, Width(), Height()));
    } else if (HasAlphaChannel() && !IsTransparent()) {
        stored->SetAlphaToValue(255);
    }
    return stored;
}

// The properties come from a temporary CLtBitmap, made anew for each call.
bool CDib::GetProperties(IClassProperty* node) const { return GetStoredForm()->GetProperties(node); }

// Only the clip rectangle and the colour order pass through the archive; the pixels do not.
void CDib::Serialize(CArchive& archive) {
    CRect   clip  = GetClipRect();
    int32_t order = GetColourOrder();
    TCFF::Serialize(archive, clip);
    TCFF::Serialize(archive, order);
    if (archive.IsStoring())
        return;
    // The number comes from the archive, so it is checked before it is cast to the enumeration.
    if (order < Rgb || order > GreyAlpha)
        AfxThrowArchiveException(CArchiveException::genericException);
    // An archived clip may be larger than the present picture and is cut to it. Without pixels it
    // is kept as read.
    if (Shape())
        clip.IntersectRect(clip, CRect(0, 0, Width(), Height()));
    SetClipRect(clip);
    SetColourOrder(Order(order));
}

bool CMemoryDIB::FromHGlobal(HGLOBAL block) {
    const auto* bytes = block ? static_cast<const BYTE*>(GlobalLock(block)) : nullptr;
    // GlobalSize can exceed the size asked for, so the span may run past the end of the DIB.
    return bytes && FromResourceHGlobal({bytes, GlobalSize(block)});
}

// Some programs name a mask and leave all alpha 0.
bool CMemoryDIB::FromResourceHGlobal(std::span<const BYTE> resource) {
    if (!CreateWhole(resource, {}, true) || (GetBitsPerPixel() == 16 && !Widen()))
        return false;
    // The flag is set last because CreateWhole clears it.
    hasAlpha = TovixPixels::NamesAlpha(resource) && Kernel::IsAlphaTransparent(GetHBITMAP()->GetView());
    return true;
}

bool CMemoryDIB::Widen() {
    const HBITMAP narrow = GetHBITMAP(),
                  wide   = TovixPixels::PixelStore::Make(Width(), Height(), Layout::Bgr24, narrow->bottomUp);
    if (wide) {
        Kernel::CopyPixels(*wide, *narrow);
        // Five bits moved up to eight turn 31 into 248; filling the low bits lets white reach 255.
        TovixPixels::FillLowBits(*wide);
        wide->dotsPerMetre = narrow->dotsPerMetre;
    }
    // Without memory null is adopted, so the bitmap ends up empty and the caller gets false.
    Adopt(wide, Bgr);
    return wide != nullptr;
}

} // namespace TovixGDI
