/*
 * Builds bitmaps from a shape, raw bits, another bitmap, a DIB, a handle or an encoded file, and
 * writes them to archives and property trees as encoded pictures. Creation runs through the
 * CreateNoFill that takes a palette: it allocates the store and sets allocated and coloursUsed,
 * and pixels are copied only once it has succeeded. Files, archives and trees all come in through
 * TakeDecoded. GetView adds to the pixels what the bitmap itself knows of its alpha, its used
 * colours and its transparent index.
 */
#include "src/bitmaps/LtBitmap.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/ImageProperty.h"
#include "src/pixelops/BlackInk.h"

#include <cstring>

// Creation, storage and keeping

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

TOVIX_CLASS_IMPL(CLtBitmap, nullptr, 10)

namespace {

constexpr int      RowAlignment = 4;
constexpr COLORREF White        = 0xFFFFFF;
constexpr auto     TopFirst     = Kernel::BitmapOrigin::Top;

// Answers the schema.
int SerializeRecordStart(CArchive& archive) {
    // Reading and writing both pass through here, so the schema and the word keep the same order
    // in both directions.
    const int schema = TCFF::SerializeSchema(archive, 0, 2);
    DWORD     unused = 0;
    TCFF::Serialize(archive, unused);
    return schema;
}

} // namespace

CLtBitmap::CLtBitmap(bool allowHandle) : allowHBitmap(allowHandle) {
    SetContainerFormat(ContainerFormat::Png);
}

CLtBitmap::CLtBitmap(int width, int height, int bitsPerPixel, Order order, bool allowHandle)
    : CLtBitmap(allowHandle) {
    RequirePixels(CreateNoFill(width, height, bitsPerPixel, nullptr, 0, order, TopFirst), width, height);
}

CLtBitmap::CLtBitmap(CSize size, int bitsPerPixel, bool allowHandle)
    : CLtBitmap(size.cx, size.cy, bitsPerPixel, Bgr, allowHandle) {}

CLtBitmap::CLtBitmap(const CLtBitmap& other, bool allowHandle) : CLtBitmap(allowHandle) {
    // An empty source makes an empty copy; CreateFromLtBitmap would answer false for it.
    if (other.IsAllocated())
        RequirePixels(CreateFromLtBitmap(&other), other.Width(), other.Height());
}

CLtBitmap::CLtBitmap(const Kernel::CBaseBitmap& source, bool allowHandle) : CLtBitmap(allowHandle) {
    RequirePixels(CreateFromBaseBitmap(&source, allowHandle), source.Width(), source.Height());
}

CLtBitmap::~CLtBitmap() = default;

CPtr<CBitmap> CLtBitmap::CreateInstance() const { return Kernel::MakePtr<CLtBitmap>(allowHBitmap); }

CPtr<CLtBitmap> CLtBitmap::Make(int width, int height, int bitsPerPixel, Order order, Origin origin,
                                const RGBQUAD* colours) const {
    const auto made = Kernel::MakePtr<CLtBitmap>(allowHBitmap);
    return made->CreateNoFill(width, height, bitsPerPixel, colours, 0, order, origin) ? made : nullptr;
}

CPtr<Kernel::CBaseBitmap> CLtBitmap::CloneBase() const {
    const auto clone = Kernel::MakePtr<CLtBitmap>(allowHBitmap);
    // The clone of an empty bitmap is an empty bitmap. Null means that copying failed.
    return !allocated || clone->CreateFromLtBitmap(this) ? clone : nullptr;
}

bool CLtBitmap::CreateNoFill(int width, int height, int bitsPerPixel, const RGBQUAD* colours, int count,
                             Order order, Origin origin) {
    const int depth   = bitsPerPixel ? bitsPerPixel : 8;
    const int entries = depth >= 1 && depth <= 8 ? 1 << depth : 0;
    // A count of 0, or one larger than the table, stands for the whole table: at 4 bits, 10 uses
    // 10 entries, while 0 and 300 use 16. The caller's colours must hold that many. Entries after
    // them stay zero.
    const int used    = count >= 1 && count <= entries ? count : entries;

    std::vector<RGBQUAD> table(entries);
    if (colours)
        std::copy_n(colours, used, table.begin());
    else
        GetGrayscalePalette(table.data(), entries);

    // The flag can only fall here: a depth over 32 withdraws it, and a shallower bitmap made later
    // does not bring it back.
    allowHBitmap = allowHBitmap && depth <= 32;
    allocated    = Allocate(width, height, depth, order, origin, RowAlignment, table);
    coloursUsed  = allocated ? used : 0;
    return allocated;
}

bool CLtBitmap::CreateNoFill(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    return CreateNoFill(width, height, bitsPerPixel, nullptr, 0, order, origin);
}

bool CLtBitmap::CreateWithPalette(int width, int height, int bitsPerPixel, const RGBQUAD* colours, int count,
                                  Order order, Origin origin) {
    return CreateNoFill(width, height, bitsPerPixel, colours, count, order, origin);
}

// With the entries that are not in use, too: pixels may name them.
bool CLtBitmap::CreateLike(const CBitmap& model, int width, int height) {
    const int  used    = model.GetPaletteSize();
    // CreateNoFill gives a CLtBitmap a table of full length, so a count of 0 copies all of it;
    // another class vouches only for the entries it reports. An 8-bit CLtBitmap that reports 100
    // colours has 256 copied, and coloursUsed is then set to 100.
    const int  given   = dynamic_cast<const CLtBitmap*>(&model) ? 0 : used;
    const bool created = CreateNoFill(width, height, model.GetBitsPerPixel(), model.GetPalette(), given,
                                      model.GetColourOrder(), model.GetBitmapOrigin());
    if (created && used)
        coloursUsed = used;
    return created;
}

bool CLtBitmap::Create(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    return Create(width, height, bitsPerPixel, nullptr, nullptr, 0, order, origin);
}

bool CLtBitmap::Create(int width, int height, int bitsPerPixel, const BYTE* bits, const RGBQUAD* colours,
                       int count, Order order, Origin origin) {
    // The handle shares ownership, so the old store outlives CreateNoFill and memcpy can still
    // read from it.
    const HBITMAP old = bits ? GetHBITMAP() : nullptr; // the bits may be our own
    if (!CreateNoFill(width, height, bitsPerPixel, colours, count, order, origin))
        return false;
    const HBITMAP pinned = GetHBITMAP();
    // The bits must be laid out like this store, with rows padded to 4 bytes and in the given
    // origin. At 3 pixels of 24 bits, that is 12 bytes a row and not 9.
    if (bits)
        std::memcpy(pinned->bits, bits, GetDataSize());
    else if (!IsInk(pinned->layout)) // a new store has no ink, which is white
        Clear(White);
    return true;
}

bool CLtBitmap::CreateToSpec(const Kernel::CBaseBitmap* model) {
    return model && Create(model->Width(), model->Height(), model->GetBitsPerPixel(), model->GetColourOrder(),
                           model->GetBitmapOrigin());
}

bool CLtBitmap::CreateFromBaseBitmap(const Kernel::CBaseBitmap* source) {
    return CreateFromBaseBitmap(source, allowHBitmap);
}

bool CLtBitmap::CreateFromBaseBitmap(const Kernel::CBaseBitmap* source, bool allowHandle) {
    // Our own classes go to methods that know more about them; what follows uses only what any
    // base bitmap offers.
    if (const auto* ours = dynamic_cast<const CLtBitmap*>(source))
        return CreateFromLtBitmap(ours, allowHandle);
    if (const auto* dib = dynamic_cast<const CDib*>(source))
        return CreateFromDib(dib, allowHandle);
    if (!source)
        return false;

    const TovixPixels::View from  = *source;
    const int               depth = source->GetBitsPerPixel();
    const bool              grows = depth == 16 || depth == 40 || (from.alpha && depth < 32);
    // Alpha needs room in the pixel itself. An 8-bit source with alpha goes to 32 bits, and 48
    // bits with alpha to 64, which adds a fourth channel of 16. Depths of 16 and 40 become 32 in
    // any case, and the rest stay.
    const int               own   = grows ? 32 : from.alpha && depth == 48 ? 64 : depth;
    if (!CreateNoFill(from.width, from.height, own, source->GetPalette(), source->GetPaletteSize(), Bgr,
                      source->GetBitmapOrigin()))
        return false;
    // This precedes the view below, because GetView reads what is known of transparency. An answer
    // that belonged to the former pixels could mark the new alpha as not counting.
    ForgetTransparency();
    const TovixPixels::View to = *this;
    if (!Kernel::CopyPixels(to, from))
        return false;
    CopyResolution(*source);
    if (IsInk(from.layout))
        ScaleBitmapForBlackInk(to, from);
    // Alpha that has moved into another depth, such as from 16 bits to 32, is marked at once. Of
    // the 32-bit sources only those in GreyAlpha order are; for the others the question stays
    // open.
    if (Describe(to.layout).alpha && from.HasTransparency() && source->IsTransparent() &&
        (depth != 32 || source->GetColourOrder() == GreyAlpha))
        SetTransparent(true);
    // A colour key is taken over only where the pixels have no alpha of their own.
    if (COLORREF key; !Describe(to.layout).alpha && source->GetTransparencyColour(key))
        SetTransparentColour(key);
    return true;
}

bool CLtBitmap::CreateFromLtBitmap(const CLtBitmap* source) {
    return CreateFromLtBitmap(source, allowHBitmap);
}

bool CLtBitmap::CreateFromLtBitmap(const CLtBitmap* source, bool allowHandle) {
    if (!source || !source->IsAllocated())
        return false;
    // Set before CreateLike, which withdraws it again for depths over 32. Given itself as the
    // source, the bitmap changes this flag and nothing else.
    allowHBitmap = allowHandle;
    if (source == this)
        return true;
    if (!CreateLike(*source, source->Width(), source->Height()) || !CopyBitsFrom(source))
        return false;
    CopyDescription(*source);
    CopyTransparency(*source);
    SetClippingUsingHandle();
    resolution     = source->resolution;
    storedRotation = source->storedRotation;
    return true;
}

bool CLtBitmap::CreateFromDib(const CDib* dib) { return CreateFromDib(dib, allowHBitmap); }

bool CLtBitmap::CreateFromDib(const CDib* dib, bool allowHandle) {
    const HBITMAP stored = dib ? dib->GetHBITMAP() : nullptr;
    if (!stored)
        return false;
    int depth = dib->GetBitsPerPixel();
    // The store may be deeper than the DIB: 16 bits a pixel are kept as 24.
    UpdateToSupportedBitmapDepth(depth);
    allowHBitmap = allowHandle;
    if (!CreateNoFill(dib->Width(), dib->Height(), depth, dib->GetPalette(), dib->GetPaletteSize(), Bgr,
                      TopFirst))
        return false;
    SetResolution(dib->GetXResolution(), dib->GetYResolution());
    ForgetTransparency();

    const TovixPixels::View seen = *dib;
    Kernel::CopyPixels(*this, seen.IsEmpty() ? stored->GetView() : seen);
    // Fourth bytes that are not alpha are often 0. This bitmap would take them for fully
    // transparent pixels, so they are made opaque.
    if (!stored->alphaCounts)
        SetAlphaToValue(255);
    return true;
}

bool CLtBitmap::CreateFromHglobal(HGLOBAL packedDib) {
    CMemoryDIB dib;
    if (!dib.FromHGlobal(packedDib))
        return false;
    // Alpha that the packed DIB brings along is overwritten, so the picture comes in opaque.
    dib.SetAlphaToValue(255);
    return CreateFromDib(&dib);
}

bool CLtBitmap::CreateFromHBITMAP(const HBITMAP& handle, bool) {
    if (!handle)
        return false;
    const TovixPixels::View from  = *handle;
    // An ink store is converted to 32-bit Bgr; other layouts keep their depth.
    const int               depth = IsInk(from.layout) ? 32 : Describe(from.layout).bitsPerPixel;
    const auto              table = from.UsablePalette();
    ForgetTransparency();
    if (!CreateNoFill(from.width, from.height, depth, table.empty() ? nullptr : table.data(),
                      int(table.size()), Bgr, TopFirst) ||
        !Kernel::CopyPixels(*this, from))
        return false;
    if (!from.alphaCounts)
        SetAlphaToValue(255);
    return true;
}

// Whatever class the codec chose, the pixels keep their layout.
bool CLtBitmap::TakeDecoded(const CBitmap* decoded) {
    // Null goes this way too, and CreateFromLtBitmap answers false for it.
    if (!decoded || dynamic_cast<const CLtBitmap*>(decoded))
        return CreateFromLtBitmap(static_cast<const CLtBitmap*>(decoded));
    if (!CreateLike(*decoded, decoded->Width(), decoded->Height()) ||
        !CopyBitsFrom(decoded, CRect(0, 0, Width(), Height())))
        return false;
    ForgetTransparency();
    // A colour key wins over alpha. Without one, an alpha channel on either side settles the
    // question: if this bitmap has one and the decoded picture has none, it is marked as not
    // transparent.
    if (COLORREF key; decoded->GetTransparencyColour(key))
        SetTransparentColour(key);
    else if (HasAlphaChannel() || decoded->HasAlphaChannel())
        SetTransparent(decoded->HasAlphaChannel());
    SetResolution(decoded->GetXResolution(), decoded->GetYResolution());
    SetContainerFormat(decoded->GetContainerFormat());
    SetProfile(decoded->GetProfile());
    return true;
}

bool CLtBitmap::Load(std::span<const BYTE> file, const GUID& format) {
    return !file.empty() && TakeDecoded(IPictureCodecs::Current().Load(file, format).get());
}

bool CLtBitmap::Create(HINSTANCE module, const ResourceName& name, const CString& type) {
    const GUID format = type == u"PNG"   ? ContainerFormat::Png
                        : type == u"GIF" ? ContainerFormat::Gif
                                         : GUID();
    return Load(FindResource(module, name, ToUtf8(type).c_str()), format);
}

bool CLtBitmap::Create(const CPtr<Kernel::RefRawData>& file, const GUID& format) {
    return file && Load({file->GetData(), file->GetSize()}, format);
}

bool CLtBitmap::CopyBitsFrom(const CLtBitmap* source) {
    // Nothing is converted or scaled here, so both size and depth must agree. A copy onto itself
    // succeeds without any work.
    if (!source || !IsValid() || source->Size() != Size() || source->GetBitsPerPixel() != GetBitsPerPixel())
        return false;
    return source == this || CopyBitsFrom(source, CRect(0, 0, Width(), Height()));
}

int CLtBitmap::AdjustBitmapDepth(int& bitsPerPixel, int low, int high) {
    // Only a depth strictly between the bounds is raised; the bounds themselves are supported
    // depths and stay.
    if (bitsPerPixel <= low || bitsPerPixel >= high)
        return 0;
    bitsPerPixel = high;
    return 1;
}

void CLtBitmap::UpdateToSupportedBitmapDepth(int& bitsPerPixel) {
    if (bitsPerPixel < 1 || bitsPerPixel > 32)
        bitsPerPixel = 24;
    // At most one step applies, because each raise ends on a bound that the next step leaves
    // alone: 2 becomes 4, 5 becomes 8, 16 becomes 24 and 30 becomes 32. A depth that was out of
    // range is 24 by now and stays so.
    for (const auto& [low, high] : {std::pair(1, 4), {4, 8}, {8, 24}, {24, 32}})
        AdjustBitmapDepth(bitsPerPixel, low, high);
}

HBITMAP CLtBitmap::ExchangeStore(HBITMAP next) {
    // A context that holds pixels must follow the new store, or it would go on drawing into the
    // old one. It does so before the base call, which moves the handle away.
    if (context && context->Pixels())
        context->SelectBitmap(next);
    return CBitmap::ExchangeStore(std::move(next));
}

void CLtBitmap::TransferFromTemp(CPtr<CBitmap> temporary) {
    auto* other = dynamic_cast<CLtBitmap*>(temporary.get());
    if (!other)
        return;
    CBitmap::TransferFromTemp(temporary);
    // These members describe the store that the base has just taken over, so they must change
    // sides with it. A null or a bitmap of another class is turned away above, before anything has
    // moved.
    std::swap(allowHBitmap, other->allowHBitmap);
    std::swap(allocated, other->allocated);
    std::swap(coloursUsed, other->coloursUsed);
}

// Never the first to ask whether the bitmap is transparent: its pixels may not be there yet.
TovixPixels::View CLtBitmap::GetView() const {
    TovixPixels::View view = CBitmap::GetView();
    // Until the question is settled the alpha counts, so users of the view still see it.
    view.alphaCounts       = !transparencyKnown || transparent;
    // The table has 256 entries even if fewer are in use; the view shows only the latter.
    if (view.layout == TovixPixels::Layout::Pal8)
        view.palette = view.palette.first(coloursUsed);
    if (int index; GetBitsPerPixel() <= 8 && GetTransparencyIndex(index))
        view.transparentIndex = index;
    return view;
}

int CLtBitmap::GetBitsPerPixel() const { return IsValid() ? CBitmap::GetBitsPerPixel() : -1; }
int CLtBitmap::GetBytesPerLine() const { return IsValid() ? GetWidthBytes() : -1; }
int CLtBitmap::GetDataSize() const { return GetWidthBytes() * Height(); }

void CLtBitmap::SetClippingUsingHandle() { SetClipRect(CRect(0, 0, Width(), Height())); }

bool CLtBitmap::CheckOriginalRequired() const {
    return allocated && IPictureCodecs::Current().CanSubsample(GetContainerFormat());
}

// A schema, a word without meaning, and a counted picture file. Schema 1 has a format number after it.
ArchivedPicture ReadArchivedPicture(CArchive& archive) {
    const int       schema = SerializeRecordStart(archive);
    ArchivedPicture stored{std::vector<BYTE>(archive.ReadCount(1))};
    archive.ReadAll(stored.file.data(), stored.file.size());
    // The number has to be read so that the archive stands at the end of the record. Serialize
    // asks only whether there was one.
    if (schema == 1)
        archive >> stored.formatNumber.emplace();
    return stored;
}

void CLtBitmap::Serialize(CArchive& archive) {
    if (!archive.IsStoring()) {
        const ArchivedPicture stored = ReadArchivedPicture(archive);
        // An empty file is what storing writes for a bitmap without pixels, so it is no error.
        if (!stored.file.empty() && !Load(stored.file, stored.formatNumber ? GUID() : ContainerFormat::Png))
            AfxThrowArchiveException(CArchiveException::genericException);
        return;
    }
    const GUID format = IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png;
    // The picture is encoded before the record is begun, so a failing codec throws without leaving
    // half a record in the archive.
    const auto file   = IsValid() ? IPictureCodecs::Current().Save(*this, format, DefaultCompression)
                                  : Kernel::MakePtr<Kernel::RefRawData>(0);
    if (!file)
        AfxThrowArchiveException(CArchiveException::genericException);
    SerializeRecordStart(archive);
    file->Serialize(archive);
}

// A picture that its own format cannot take as it is loses nothing: it goes into one that can.
bool CLtBitmap::GetProperties(IClassProperty* node) const {
    if (!IsValid())
        return true;
    const GUID lossless = IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png;
    const GUID own      = GetContainerFormat();
    // PNG cannot hold CMYK, so it passes as the bitmap's own format only when it is the lossless
    // choice as well.
    const bool usable   = own && (own != ContainerFormat::Png || own == lossless) && KeepsShades(*this, own);
    SaveProfile(node);
    // If the bitmap's own format fails, the lossless one is tried. AddImageProperty adds its child
    // only after encoding has succeeded, so the failed attempt leaves none behind.
    return (usable && AddImageProperty(node, "image", *this, own, compression)) ||
           TC_VERIFY(AddImageProperty(node, "image", *this, lossless, DefaultCompression));
}

bool CLtBitmap::SetProperties(IClassProperty* node) {
    // A missing child therefore suits a bitmap that is still empty; one that already has pixels
    // answers false.
    if (!node->GetChild("image")) // an empty one was written
        return !IsValid();
    if (!TakeDecoded(GetImageProperty(node, "image").get()))
        return false;
    // This comes after TakeDecoded, which sets the profile of the decoded picture and would
    // overwrite the one from the tree.
    LoadProfile(node);
    return true;
}

} // namespace TovixGDI
