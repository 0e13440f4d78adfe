/*
 * Keeps a bitmap's pixels in one store behind a handle, next to a description of them: colour
 * order, clip rectangle, profile and origin. Allocate makes a store and Adopt installs it through
 * ExchangeStore, then fits the order and the clip rectangle to it. Measures are read straight from
 * the store, while code that needs the pixels asks the virtual GetHBITMAP, because they may be
 * swapped out. Comparing and the checksum walk the rows without their padding and mask the unused
 * bits of the last byte.
 */
#include "src/bitmaps/Bitmap.h"

#include "platform/base/Verify.h"
#include "platform/common/Compress.h"
#include "platform/geometry/Point.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

#include <cstring>
#include <utility>

// Storage, shape, palettes, comparing and keeping

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

constexpr int DefaultResolution = 96;

int NoRun(int& start, int& end) { return start = end = -1; }

// The bits that fill up the last byte of a packed row belong to no pixel.
BYTE LastByteOf(const TovixPixels::View& view, const BYTE* row) {
    const int64_t bytes = RowBytes(view.layout, view.width);
    // With 10 pixels of 1 bit, a row takes 2 bytes and 6 bits are spare. Shifting right and back
    // clears these low bits, so leftovers in them cannot make equal pictures differ.
    const int     spare = int(8 * bytes - int64_t(view.width) * Describe(view.layout).bitsPerPixel);
    return BYTE(row[bytes - 1] >> spare << spare);
}

} // namespace

CBitmap::CBitmap()  = default;
CBitmap::~CBitmap() = default;

// The base is default-constructed, so of its own state the copy gets just the clip rectangle that
// CopyDescription sets. The store stays null.
CBitmap::CBitmap(const CBitmap& other) : IPropHandler(), CBaseBitmap() { CopyDescription(other); }

void CBitmap::CopyDescription(const CBitmap& other) {
    CBaseBitmap::SetClipRect(other.GetClipRect());
    colourOrder     = other.colourOrder;
    subSampled      = other.subSampled;
    containerFormat = other.containerFormat;
    damagedFile     = other.damagedFile;
    // The bare pointer is copied, so the blob must outlive both bitmaps.
    originalBlob    = other.originalBlob;
    profile         = other.profile;
}

// An order that has no layout at that depth still needs pixels of the right size.
TovixPixels::Layout CBitmap::ChooseLayout(int bitsPerPixel, Order order) const {
    if (bitsPerPixel == 8)
        return TovixPixels::Layout::Pal8;
    // Kymc is looked up as Cmyk. If the wanted order has no layout at this depth, Bgr and then
    // Cmyk stand in; colourOrder still keeps what was asked for, so it can differ from the order
    // of the layout.
    for (const Order tried : {order == Kymc ? Cmyk : order, Bgr, Cmyk})
        if (const auto layout = TovixPixels::GetLayout(bitsPerPixel, tried);
            layout != TovixPixels::Layout::None)
            return layout;
    return TovixPixels::Layout::None;
}

bool CBitmap::Allocate(int width, int height, int bitsPerPixel, Order order, Origin origin, int rowAlignment,
                       std::span<const RGBQUAD> palette) {
    const TovixPixels::Layout layout   = ChooseLayout(bitsPerPixel ? bitsPerPixel : 8, order);
    const bool                bottomUp = origin == Kernel::BitmapOrigin::Bottom;
    // A null store is adopted as well: a failed call drops the earlier pixels and leaves an empty
    // clip rectangle.
    Adopt(TovixPixels::PixelStore::Make(width, height, layout, bottomUp, palette, rowAlignment), order);
    return store != nullptr;
}

void CBitmap::Adopt(HBITMAP pixels, Order order) {
    // The store must change first, because Width and Height below measure the new one.
    ExchangeStore(std::move(pixels));
    colourOrder = order;
    CBaseBitmap::SetClipRect(CRect(0, 0, Width(), Height()));
}

void CBitmap::RequirePixels(bool created, int width, int height) {
    if (!created && width != 0 && height != 0)
        AfxThrowMemoryException();
}

HBITMAP CBitmap::ExchangeStore(HBITMAP next) { return std::exchange(store, std::move(next)); }

HBITMAP CBitmap::GetHBITMAP() const { return store; }

void CBitmap::TransferFromTemp(CPtr<CBitmap> temporary) {
    if (!TC_VERIFY(temporary) || temporary == this)
        return;
    // Works from the inside out: this bitmap takes the other's store, and its own old one goes
    // back to the other. Both steps pass through the virtual ExchangeStore. Order and clip
    // rectangle follow the pixels; profile, container format and damaged file stay where they are.
    temporary->ExchangeStore(ExchangeStore(temporary->GetHBITMAP()));
    std::swap(colourOrder, temporary->colourOrder);

    const CRect clip = GetClipRect();
    CBaseBitmap::SetClipRect(temporary->GetClipRect());
    temporary->CBaseBitmap::SetClipRect(clip);
}

bool CBitmap::CreateFromBaseBitmap(const Kernel::CBaseBitmap*) { return false; }

CPtr<CBitmap> CBitmap::CreateInstance() const {
    const CRuntimeClass*     kind = GetRuntimeClass();
    std::unique_ptr<CObject> made(kind ? kind->CreateObject() : nullptr);
    // The class is tested before ownership is released, so an object of another class is still
    // destroyed by the unique_ptr. The answer is then null.
    return dynamic_cast<CBitmap*>(made.get()) ? static_cast<CBitmap*>(made.release()) : nullptr;
}

bool CBitmap::CreateLike(const CBitmap& model, int width, int height) {
    // This base version hands over depth, order and origin, but no palette entries.
    return CreateNoFill(width, height, model.GetBitsPerPixel(), model.GetColourOrder(),
                        model.GetBitmapOrigin());
}

CPtr<CBitmap> CBitmap::CreateBlank(int width, int height) const {
    const CPtr<CBitmap> blank = store ? CreateInstance() : nullptr;
    return blank && blank->CreateLike(*this, width, height) ? blank : nullptr;
}

TovixPixels::View CBitmap::GetView() const {
    const HBITMAP pinned = GetHBITMAP();
    if (!pinned)
        return {};
    TovixPixels::View view = pinned->GetView();
    // The layout to read by comes from GetIteratorType and may differ from the store's own. The
    // palette is dropped when that layout does not use one.
    view.layout            = GetIteratorType();
    if (!IsPalette(view.layout))
        view.palette = {};
    return view;
}

TovixPixels::View CBitmap::GetSourceView() const {
    // Called for its effect, not its answer: it settles whether the alpha counts, so it must come
    // before the view is taken.
    IsTransparent();
    return GetView();
}

int CBitmap::Width() const { return store ? store->width : 0; }
int CBitmap::Height() const { return store ? store->height : 0; }
int CBitmap::GetBitsPerPixel() const { return store ? Describe(store->layout).bitsPerPixel : 0; }
int CBitmap::GetWidthBytes() const { return store ? store->stride : 0; }

int CBitmap::GetScanlinePadding() const {
    return store ? store->stride - int(RowBytes(store->layout, store->width)) : 0;
}

CBitmap::Origin CBitmap::GetBitmapOrigin() const {
    return store && store->bottomUp ? Kernel::BitmapOrigin::Bottom : Kernel::BitmapOrigin::Top;
}

void CBitmap::SetColourOrder(Order order) {
    colourOrder = order;
    // Relabels the pixels without moving a byte. The layout is changed in the store itself, so
    // whoever shares the store sees the new one too.
    if (store)
        store->layout = ChooseLayout(GetBitsPerPixel(), order);
}

bool CBitmap::IsMono() const { return GetColourOrder() == Grey || GetColourOrder() == GreyAlpha; }

const BYTE* CBitmap::GetBitmapBitsPtr() const { return GetBits(GetClipRect().TopLeft()); }
BYTE*       CBitmap::GetBitsPtr() { return GetBits(GetClipRect().TopLeft()); }

int CBitmap::GetScanlineOffset() const {
    if (!store)
        return 0;
    // For 24 bits, a stride of 32 and a clip 4 pixels wide, this is 32 - 12 = 20 from the top
    // down, and -32 - 12 = -44 from the bottom up.
    return (store->bottomUp ? -store->stride : store->stride) -
           int(RowBytes(store->layout, GetClipRect().Width()));
}

void CBitmap::GetBitmapInfo(BITMAPINFO* info) const {
    *info = {};
    if (!store)
        return;
    BITMAPINFOHEADER& header = info->bmiHeader;
    header.biWidth           = Width();
    // In a DIB header a negative height means that the top row comes first.
    header.biHeight          = store->bottomUp ? Height() : -Height();
    header.biBitCount        = WORD(GetBitsPerPixel());
    header.biSizeImage       = DWORD(GetBytesNeeded(Width(), Height(), GetBitsPerPixel(), 4));
}

int CBitmap::GetSafeXResolution() const {
    return GetXResolution() > 0 ? GetXResolution() : DefaultResolution;
}
int CBitmap::GetSafeYResolution() const {
    return GetYResolution() > 0 ? GetYResolution() : DefaultResolution;
}

T2DDblSize CBitmap::GetDotsPerInch() const { return {double(GetXResolution()), double(GetYResolution())}; }

// What is known stays known, however small it becomes.
void CBitmap::SetDotsPerInch(const T2DDblSize& resolution) {
    // A resolution of 0.3 becomes 1, since 0 would mean that there is none.
    const auto whole = [](double dots) { return dots > 0 ? std::max(RoundHalfUp(dots), 1) : 0; };
    SetResolution(whole(resolution.cx), whole(resolution.cy));
}

void CBitmap::CopyResolution(const Kernel::CBaseBitmap& other) {
    // Bitmaps of this library may keep fractions, which the whole numbers of the base interface
    // would lose.
    if (const auto* ours = dynamic_cast<const CBitmap*>(&other))
        SetDotsPerInch(ours->GetDotsPerInch());
    else
        SetResolution(other.GetXResolution(), other.GetYResolution());
}

bool CBitmap::SetColourDepth(int bitsPerPixel, const RGBQUAD*, int) {
    // The depth cannot be changed here: asking for the present one succeeds, any other is refused.
    return TC_VERIFY(bitsPerPixel == GetBitsPerPixel());
}

bool CBitmap::HasSamePalette(const CBitmap* other) const {
    const int size = GetPaletteSize();
    return other && size == other->GetPaletteSize() &&
           (!size || !std::memcmp(GetPalette(), other->GetPalette(), size * sizeof(RGBQUAD)));
}

bool CBitmap::IsGrayscalePalette() const {
    if (!GetPalette() || GetPaletteSize() <= 0 || GetColourOrder() > GreyAlpha)
        return false;
    // An entry of an ink palette holds four inks, and all four must be equal. For the orders Grey
    // and GreyAlpha the entries are not looked at.
    const bool inks   = IsCMYK() || IsKYMC();
    const auto isGrey = [inks](RGBQUAD entry) {
        return entry.rgbBlue == entry.rgbGreen && entry.rgbGreen == entry.rgbRed &&
               (!inks || entry.rgbRed == entry.rgbReserved);
    };
    return IsMono() || std::all_of(GetPalette(), GetPalette() + GetPaletteSize(), isGrey);
}

void CBitmap::GetGrayscalePalette(RGBQUAD* table, int count) {
    // Four entries become 0, 85, 170 and 255. The maximum avoids a division by zero for a single
    // entry, which becomes 0, or 255 in the inverse table.
    for (int i = 0; i < count; ++i)
        table[i] = TovixPixels::ToQuad(BYTE(i * 255.0 / std::max(count - 1, 1)) * 0x010101);
}

void CBitmap::GetInverseGrayscalePalette(RGBQUAD* table, int count) {
    for (int i = 0; i < count; ++i)
        table[i] = TovixPixels::ToQuad(BYTE(255 - i * 255.0 / std::max(count - 1, 1)) * 0x010101);
}

bool CBitmap::HasAlphaChannel() const { return Describe(GetIteratorType()).alpha || GetPlane(); }

void CBitmap::SetAlphaToValue(BYTE alpha) {
    Kernel::SetAlpha(*this, alpha);
    // The qualified call asks for real alpha, in the pixels or in a plane, whatever a derived
    // class answers. A value of 255 leaves the transparency flag as it is.
    if (alpha != 255 && CBitmap::HasAlphaChannel())
        SetTransparent(true); // even if it has been found opaque
}

BYTE CBitmap::GetAlphaAtPixel(int x, int y) const {
    // An opaque bitmap answers 255 even for points outside it; a transparent one answers 0 there.
    if (!IsTransparent())
        return 255;
    const TovixPixels::View view = GetView();
    if (view.IsEmpty() || x < 0 || y < 0 || x >= view.width || y >= view.height)
        return 0;

    TovixPixels::Colour32 colour;
    TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
    COLORREF key;
    // With a transparent colour above 8 bits, alpha is all or nothing: the pixel's own alpha byte
    // is masked off and the rest compared with the key.
    if (IsTransparentIndexed() && GetBitsPerPixel() > 8 && GetTransparencyColour(key))
        return (colour & 0xFFFFFF) == key ? 0 : 255;
    return BYTE(TovixPixels::Channel(colour, 3));
}

int CBitmap::GetNextStartEnd(int, int, int& start, int& end) const { return NoRun(start, end); }
int CBitmap::GetNextStartEndCol(int, int, int& start, int& end, COLORREF) const { return NoRun(start, end); }
int CBitmap::GetNextStartEndPal(int, int, int& start, int& end, int, int) const { return NoRun(start, end); }

bool CBitmap::operator==(const CBitmap& other) const {
    const auto describe = [](const CBitmap& bitmap) {
        return std::tuple(bitmap.GetRuntimeClass(), bitmap.Size(), bitmap.GetBitsPerPixel(),
                          bitmap.GetScanlinePadding(), bitmap.GetBitmapOrigin(), bitmap.GetColourOrder(),
                          bitmap.GetClipRect(), bitmap.GetContainerFormat());
    };
    if (this == &other)
        return true;
    // The cheap comparisons come first. Equal origin and depth also make the row by row comparison
    // below valid. Two different empty bitmaps are not equal.
    if (describe(*this) != describe(other) || !HasSamePalette(&other) || !TC_VERIFY(store && other.store))
        return false;

    const TovixPixels::View a = *GetHBITMAP(), b = *other.GetHBITMAP();
    for (int y = 0; y < a.height; ++y)
        if (std::memcmp(a.Row(y), b.Row(y), RowBytes(a.layout, a.width) - 1) ||
            LastByteOf(a, a.Row(y)) != LastByteOf(b, b.Row(y)))
            return false;
    return true;
}

// A CRC-32 that is not inverted at its end
DWORD CBitmap::GetChecksum() const {
    // The shape goes in first, so the same bytes in another shape give another sum. Container
    // format and row padding are left out, although operator== compares them. Changing the fields
    // or their order changes the sums.
    const CRect   clip          = GetClipRect();
    const int32_t description[] = {Width(),          Height(),          GetBitsPerPixel(),
                                   GetColourOrder(), GetBitmapOrigin(), clip.left,
                                   clip.top,         clip.right,        clip.bottom};
    DWORD         crc           = TCCRC32::DataCRC32(description, sizeof description);
    if (!TC_VERIFY(store))
        return ~crc;

    const TovixPixels::View view = *GetHBITMAP();
    for (int stored = 0; stored < view.height; ++stored) {
        // Row counts from the top, so this feeds the rows as they lie in memory: for a bottom-up
        // store of 3 rows, 2, 1, 0.
        const BYTE* row  = view.Row(store->bottomUp ? view.height - 1 - stored : stored);
        const BYTE  last = LastByteOf(view, row);
        crc              = TCCRC32::DataCRC32(row, RowBytes(view.layout, view.width) - 1, crc);
        crc              = TCCRC32::DataCRC32(&last, 1, crc);
    }
    if (GetPalette())
        crc = TCCRC32::DataCRC32(GetPalette(), GetPaletteSize() * sizeof(RGBQUAD), crc);
    return ~crc;
}

// All pictures of a container share the block.
void CBitmap::SaveProfile(IClassProperty* node) const {
    const auto bytes = TovixICM::Bytes(profile);
    // Without a profile no blob is written, and LoadProfile then sets the profile to null without
    // reporting a failure.
    if (!bytes.empty())
        CP_SaveBlob(node, "Profile", Kernel::MakePtr<Kernel::RefRawData>(bytes.data(), bytes.size()).get(),
                    "icc");
}

void CBitmap::LoadProfile(IClassProperty* node) {
    const auto bytes = CP_LoadBlob(node, "Profile");
    profile = bytes ? TovixICM::OpenMemory({bytes->GetBytes().begin(), bytes->GetBytes().end()}) : nullptr;
    // Bytes that are there but do not open as a profile are reported, and the profile stays null.
    if (bytes && !profile)
        node->OnReadFailed("Profile");
}

bool CBitmap::GetProperties(IClassProperty* node) const {
    // The pixels are not kept here. The name and the member must match those in SetProperties, or
    // the format is lost on loading.
    CP_SaveTypeDefault(node, "Format", containerFormat);
    return true;
}

bool CBitmap::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "Format", containerFormat);
    return true;
}

} // namespace TovixGDI
