/*
 * Implements a bitmap in plain memory that has no palette: 8 bits always mean greys. Creation goes
 * through CreateNoFill, which allocates rows from the top down, and CreateCopy adds what is needed
 * to keep the transparency of another bitmap. For storage the pixels are deflated by Compress;
 * both the archive and the property route load them through CreateFromStored, which checks the
 * measures before it allocates.
 */
#include "src/bitmaps/MemoryBitmap.h"

#include "platform/base/Verify.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Compress.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/MonoBitmap.h"

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

TOVIX_CLASS_IMPL(CMemoryBitmap, nullptr, 10)

namespace {

// Could so few stored bytes mean so many? Deflate packs 1032 to 1 at best; none at all mean a blank bitmap.
bool IsPlausible(int64_t pixelBytes, size_t storedBytes) {
    // So 1000 stored bytes may stand for up to 1032000 bytes of pixels, and no bytes for up to 64
    // MiB of zeros.
    constexpr int64_t bestRatio = 1032, largestBlank = 64 << 20;
    return pixelBytes <= (storedBytes ? int64_t(storedBytes) * bestRatio : largestBlank);
}

CPtr<Kernel::RefRawData> Compress(const CBitmap& bitmap) {
    // A bitmap without pixels gives an empty block, not null, so the callers can use the result
    // unchecked.
    if (!bitmap.GetBits())
        return Kernel::MakePtr<Kernel::RefRawData>(0);
    const auto packed = TCCompressorZLib().CompressAlloc(bitmap.GetBits(), bitmap.GetTotalBytes());
    if (!packed)
        AfxThrowMemoryException();
    return packed;
}

} // namespace

CMemoryBitmap::CMemoryBitmap(int width, int height, int bitsPerPixel, Order order) {
    RequirePixels(CMemoryBitmap::CreateNoFill(width, height, bitsPerPixel, order), width, height);
}

// The model must not be null; it is read before the body runs.
CMemoryBitmap::CMemoryBitmap(int width, int height, const CBitmap* model)
    : CMemoryBitmap(width, height, model->GetBitsPerPixel(), model->GetColourOrder()) {}

CMemoryBitmap::CMemoryBitmap(const CMemoryBitmap& other)
    : CMemoryBitmap(other.Width(), other.Height(), &other) {
    CopyDescription(other);
    CopyBitsFrom(&other, CRect(0, 0, Width(), Height()));
}

CPtr<Kernel::CBaseBitmap> CMemoryBitmap::CloneBase() const { return Kernel::MakePtr<CMemoryBitmap>(*this); }

// The order has no say at 8 bits. GetIteratorType must give the same answer, or pixels would be
// written in one layout and read in another.
TovixPixels::Layout CMemoryBitmap::ChooseLayout(int bitsPerPixel, Order order) const {
    return bitsPerPixel == 8 ? TovixPixels::Layout::Grey8 : CBitmap::ChooseLayout(bitsPerPixel, order);
}

TovixPixels::Layout CMemoryBitmap::GetIteratorType() const {
    return GetBitsPerPixel() == 8 ? TovixPixels::Layout::Grey8 : CBitmap::GetIteratorType();
}

// The origin asked for is ignored: rows run from the top.
bool CMemoryBitmap::CreateNoFill(int width, int height, int bitsPerPixel, Order order, Origin) {
    return Allocate(width, height, bitsPerPixel, order, Kernel::BitmapOrigin::Top, GetPadTo());
}

// A new store is all zeros.
bool CMemoryBitmap::Create(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    return CreateNoFill(width, height, bitsPerPixel, order, origin);
}

bool CMemoryBitmap::CreateFromBaseBitmap(const Kernel::CBaseBitmap* source) {
    const int depth = source ? source->GetBitsPerPixel() : 0;
    // A depth of 40 is copied as 32. The key is not kept, so transparency has to find room as
    // alpha.
    return source && CreateCopy(*source, depth == 40 ? 32 : depth, Bgr, false);
}

bool CMemoryBitmap::CreateCopy(const Kernel::CBaseBitmap& source, int bitsPerPixel, Order order,
                               bool keepsKey) {
    const auto  from     = TovixIMG::PictureOf(source); // pinned: the source may be this bitmap
    const auto* kind     = GetRuntimeClass();
    const bool  hasPlane = kind == CMemoryBitmapAlpha::GetThisClass();
    // True when the source is transparent and the wanted layout has no alpha to hold it.
    const bool  noRoom =
        from.HasTransparency() && !keepsKey && !Describe(TovixPixels::GetLayout(bitsPerPixel, order)).alpha;
    if (noRoom && !hasPlane && kind != CMemoryBitmap::GetThisClass()) { // these two keep the source's depth
        const TovixPixels::LayoutInfo& own = Describe(from.view.layout);

        const bool greysOnly = kind == CMonoBitmap::GetThisClass() || HoldsOnlyGreys(from.view);
        const bool grey      = own.model == TovixPixels::Model::Grey || (bitsPerPixel <= 8 && greysOnly);
        order                = grey ? GreyAlpha : order;
        // Greys go to 16 bits and colours to 32, twice that if the source has more than 8 bits per
        // channel. A 24-bit target for a transparent 8-bit-per-channel colour source thus becomes
        // 32 bits.
        bitsPerPixel         = (grey ? 16 : 32) << (own.bitsPerChannel > 8);
    }
    if (!CreateNoFill(from.view.width, from.view.height, bitsPerPixel, order))
        return false;
    CopyAsSeen(*this, from);
    CopyResolution(source);
    if (!from.HasTransparency())
        Kernel::SetAlpha(*this, 255); // bytes that meant nothing would count here
    // From here on the class keeps its alpha in a plane of its own. The source is drawn once more
    // with 32 bits, its alpha is drawn off into an 8-bit bitmap, and that becomes the plane.
    if (!noRoom || !hasPlane)
        return true;

    const auto seen   = Kernel::MakePtr<CMemoryBitmap>(from.view.width, from.view.height, 32, Bgr);
    const auto levels = Kernel::MakePtr<CMemoryBitmap>(from.view.width, from.view.height, 8, Grey);
    CopyAsSeen(*seen, from);
    Kernel::StripAlpha(*levels, *seen);
    return SetAlpha(levels.get());
}

// Lets go of the pixels but keeps the colour order.
void CMemoryBitmap::Initialise() { Adopt(nullptr, GetColourOrder()); }

// The highest four bits of an RGB word are marks; in a word of inks they belong to the black.
void CMemoryBitmap::Clear(DWORD colour, const CRect* rect) {
    ClearBitmapBits(rect, IsCMYK() ? colour : colour & 0x0FFFFFFF, false);
}

bool CMemoryBitmap::ConvertToGrayScale(const CBitmap* source, int, int, bool invert) {
    if (!source)
        return false;
    // An existing store is kept with its depth; without one, an 8-bit store of the source's size
    // is made.
    if (!Shape() && !CreateNoFill(source->Width(), source->Height(), 8, source->IsBGR() ? Bgr : Grey))
        return false;
    const TovixPixels::View view = *this;
    if (!Kernel::MakeGreyscale(view, *source))
        return false;
    if (invert) {
        const int      depth = GetBitsPerPixel();
        const uint64_t bits  = ~uint64_t(0) >> (64 - depth) | TovixPixels::GetStoredRows(view.layout).alpha;
        TovixPixels::ChangeStored(view, nullptr, [bits](uint64_t word) { return word ^ bits; });
    }
    return true;
}

CPtr<CBitmap> CMemoryBitmap::CreateResizedCloneBase(int width, int height,
                                                    ResampleOption::Type option) const {
    const CPtr<CBitmap> clone = CreateBlank(width, height);
    if (clone)
        static_cast<CMemoryBitmap&>(*clone).Resample(this, option);
    return clone;
}

// Nothing is allocated for measures that the stored bytes cannot fill.
bool CMemoryBitmap::CreateFromStored(int width, int height, int bitsPerPixel, int order,
                                     std::span<const BYTE> packed) {
    // These values come from stored data, so an order outside the enumeration and negative
    // measures are refused before anything is computed from them.
    if (order < Rgb || order > GreyAlpha || width < 0 || height < 0)
        return false;
    // A bitmap without area is valid and ends up with no store, just its order.
    if (!width || !height) {
        Adopt(nullptr, Order(order));
        return true;
    }
    // A depth of 0 is counted as 8 for this estimate. The same number later tells Expand how many
    // bytes to fill.
    const int64_t bytes = GetBytesNeeded(width, height, bitsPerPixel ? bitsPerPixel : 8, GetPadTo());
    if (!IsPlausible(bytes, packed.size()) || !Create(width, height, bitsPerPixel, Order(order)))
        return false;
    // Without packed bytes the new store stays as it is, all zeros.
    return packed.empty() || TCCompressorZLib::Expand(GetBits(), bytes, packed.data(), packed.size());
}

void CMemoryBitmap::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 10, 10);
    if (archive.IsStoring())
        SerializeStore(archive);
    else
        SerializeLoad(archive);
}

void CMemoryBitmap::SerializeStore(CArchive& archive) const {
    // Packing comes first: if it throws, nothing has been written yet. SerializeLoad reads the
    // fields in this same order and with these widths, so the two must change together.
    const auto packed = Compress(*this);
    archive << int32_t(Width()) << int32_t(Height()) << BYTE(GetBitsPerPixel()) << BYTE(GetColourOrder());
    archive << DWORD(packed->GetSize());
    archive.Write(packed->GetData(), packed->GetSize());
}

void CMemoryBitmap::SerializeLoad(CArchive& archive) {
    int32_t width, height;
    BYTE    depth, order;
    archive >> width >> height >> depth >> order;
    std::vector<BYTE> packed(archive.ReadCount(1));
    archive.ReadAll(packed.data(), packed.size());
    // An archive has no other way to report bad data, so failure becomes an exception here, while
    // SetProperties returns false.
    if (!CreateFromStored(width, height, depth, order, packed))
        AfxThrowArchiveException(CArchiveException::genericException);
}

bool CMemoryBitmap::GetProperties(IClassProperty* node) const {
    CP_SaveType(node, "Width", Width());
    CP_SaveType(node, "Height", Height());
    CP_SaveType(node, "BitmapBitsPerPixel", GetBitsPerPixel());
    CP_SaveEnum(node, "ColourOrder", GetColourOrder(), Bgr);
    CP_SaveBlob(node, "Bits", Compress(*this).get(), "");
    SaveProfile(node);
    return true;
}

bool CMemoryBitmap::SetProperties(IClassProperty* node) {
    int   width = Width(), height = Height();
    BYTE  depth = BYTE(GetBitsPerPixel());
    Order order = GetColourOrder();
    CP_LoadTypeDefault(node, "Width", width);
    CP_LoadTypeDefault(node, "Height", height);
    CP_LoadTypeDefault(node, "BitmapBitsPerPixel", depth);
    CP_LoadEnum(node, "ColourOrder", order, Bgr);
    LoadProfile(node);

    // The measures and the order must be loaded by now, because they decide how the unpacked bytes
    // are laid out. A node without the blob makes the call fail.
    const auto packed = CP_LoadBlob(node, "Bits");
    return packed &&
           TC_VERIFY(CreateFromStored(width, height, depth, order, {packed->GetData(), packed->GetSize()}));
}

} // namespace TovixGDI
