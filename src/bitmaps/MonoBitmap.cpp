/*
 * Holds grey pixels with at most one transparent colour. Copy turns other bitmaps into 8 bits of
 * grey, while one of its own kind, or a grey source given to CreateFromBaseBitmap, keeps its
 * depth. transparentColour lies beside the pixels, and GetView translates it into an index each
 * time, so code that works on views finds it there. Opacities given to SetAlpha go into the pixels
 * as a second channel, though a separate plane from the base can still be present. Properties can
 * hold the pixels twice, and then the file wins on loading.
 */
#include "src/bitmaps/MonoBitmap.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/pixelops/Picking.h"

#include <numeric>

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

TOVIX_CLASS_IMPL(CMonoBitmap, CMemoryBitmapAlpha::GetThisClass(), 10)

namespace {

// Is each byte of a pixel a channel?
bool HasByteChannels(TovixPixels::Layout layout) {
    const TovixPixels::LayoutInfo& info = Describe(layout);
    return !IsPalette(layout) && info.bitsPerChannel == 8 &&
           (info.bitsPerPixel != 16 || layout == TovixPixels::Layout::GreyA16);
}

void AverageBytes(const TovixPixels::View& to, const TovixPixels::View& from) {
    const int size    = Describe(from.layout).bitsPerPixel / 8;
    // The fourth byte of Bgr32 is no part of the grey. The mean is plain and cut, not rounded: 30,
    // 60 and 100 give 190 / 3 = 63.
    const int counted = from.layout == TovixPixels::Layout::Bgr32 ? 3 : size;
    for (int y = 0; y < to.height; ++y) {
        const BYTE* pixel = from.Row(y);
        for (BYTE& level : std::span(to.Row(y), to.width)) {
            level = BYTE(std::accumulate(pixel, pixel + counted, 0) / counted);
            pixel += size;
        }
    }
}

} // namespace

CMonoBitmap::CMonoBitmap(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    RequirePixels(Create(width, height, bitsPerPixel, order, origin), width, height);
}

CMonoBitmap::CMonoBitmap(const CBitmap* source) { Copy(source); }

// Not through the base's copy, which knows nothing of our padding yet
CMonoBitmap::CMonoBitmap(const CMonoBitmap& other) : IPropHandler(), CMemoryPicture() {
    RequirePixels(Copy(&other), other.Width(), other.Height());
    CopyDescription(other);
    // Copy has set whole dots to the inch; this brings the fractions back.
    SetResolution(other.xResolution, other.yResolution);
    if (const CMemoryBitmap* theirs = other.RawGetAlpha())
        ExchangePlane(theirs->Clone());
}

bool CMonoBitmap::Copy(const CBitmap* source) {
    const TovixPixels::View from = source ? source->GetView() : TovixPixels::View();
    if (from.IsEmpty() || !Create(from.width, from.height, 8, source->GetColourOrder()))
        return false;
    SetResolution(source->GetSafeXResolution(), source->GetSafeYResolution());
    if (HasByteChannels(from.layout))
        AverageBytes(*this, from);
    else
        Kernel::MakeGreyscale(*this, from);

    // Read only if the source has a key. The colour is taken over as it is, not turned into grey.
    COLORREF key;
    transparentColour = source->GetTransparencyColour(key) ? std::optional(key) : std::nullopt;
    return true;
}

bool CMonoBitmap::Copy(const CMonoBitmap* source) {
    if (!source || source == this)
        return source;
    // These are set before the pixels, so a copy that fails has changed them already.
    SetResolution(source->GetSafeXResolution(), source->GetSafeYResolution());
    transparentColour = source->transparentColour;
    return CreateLike(*source, source->Width(), source->Height()) &&
           CopyBitsFrom(source, CRect(0, 0, Width(), Height()));
}

// Greys instead of a palette, one of which can stand for the clear entry if it is free
bool CMonoBitmap::CopyAroundEntry(const Kernel::CBaseBitmap& source) {
    const TovixPixels::View from = source;
    const int               key = from.transparentIndex, depth = Describe(from.layout).bitsPerPixel;
    if (&source == this || !IsPalette(from.layout) || key < 0 || !CreateCopy(source, depth, Bgr, true))
        return false;
    const auto greys  = TovixPixels::GreyPalette(depth);
    const auto colour = TovixPixels::ToColour(from.UsablePalette()[key]);
    if (const auto entry = SetClearApart(*this, from, key, greys, colour, -1))
        transparentColour = TovixPixels::ToColour(greys[*entry]);
    // CreateFromBaseBitmap has cleared the key, so a value here comes from the line above. Without
    // one it falls back on the base's conversion.
    return transparentColour.has_value();
}

// The greys of a grey source stay as they are, and so does its transparent one.
bool CMonoBitmap::CreateFromBaseBitmap(const Kernel::CBaseBitmap* source) {
    COLORREF   key;
    const bool grey  = source && Describe(source->GetIteratorType()).model == TovixPixels::Model::Grey;
    const bool keyed = grey && source->GetTransparencyColour(key);
    // Cleared after the key was read, since the source may be this very bitmap.
    transparentColour.reset();
    if (!grey)
        return (source && CopyAroundEntry(*source)) || CMemoryPicture::CreateFromBaseBitmap(source);
    const auto layout = source->GetIteratorType();
    if (!CreateCopy(*source, Describe(layout).bitsPerPixel, TovixPixels::GetColourOrder(layout), keyed))
        return false;
    if (keyed)
        transparentColour = key;
    return true;
}

CPtr<Kernel::CBaseBitmap> CMonoBitmap::CloneBase() const {
    const auto clone = Kernel::MakePtr<CMonoBitmap>();
    // An empty bitmap cannot be copied either, but its clone is still made; a failure with pixels
    // gives null.
    if (!clone->Copy(this) && Shape())
        return nullptr;
    clone->SetResolution(xResolution, yResolution);
    clone->SetContainerFormat(GetContainerFormat());
    clone->SetProfile(GetProfile());
    return clone;
}

// Without the plane
CPtr<CBitmap> CMonoBitmap::CreateResizedCloneBase(int width, int height, ResampleOption::Type option) const {
    // Without a key this goes straight to CMemoryBitmap, past the version in between that would
    // scale the plane too.
    if (!transparentColour)
        return CMemoryBitmap::CreateResizedCloneBase(width, height, option);
    const CPtr<CBitmap> clone = CreateBlank(width, height);
    if (!clone)
        return nullptr;
    // Set before resizing, so the clone's view can already name its clear level.
    static_cast<CMonoBitmap&>(*clone).transparentColour = transparentColour;
    return ResizeThroughColours(*clone, *this, option) ? clone : nullptr;
}

// A resized clone has no plane, but this bitmap keeps its own, at the new size.
bool CMonoBitmap::Resize(int width, int height, ResampleOption::Type option) {
    if (!RawGetAlpha() || Size() == CSize(width, height))
        return CMemoryPicture::Resize(width, height, option);
    // Made first, while the old plane is still there; if it fails, nothing has changed yet.
    const CPtr<CMemoryBitmap> resized = RawGetAlpha()->CreateResizedClone(width, height, option);
    if (!resized || !CMemoryPicture::Resize(width, height, option))
        return false;
    ExchangePlane(resized);
    return true;
}

TovixPixels::View CMonoBitmap::GetView() const {
    TovixPixels::View view = CMemoryPicture::GetView();
    if (transparentColour && Describe(view.layout).model == TovixPixels::Model::Grey) {
        // A level is named by a grey or by its number: 0x00808080 and PALETTEINDEX(128) both mean
        // 128. A key such as 0x00804020 marks nothing.
        const BYTE level = BYTE(*transparentColour);
        if ((*transparentColour & 0xFFFFFF) == RGB(level, level, level) ||
            *transparentColour == PALETTEINDEX(level))
            view.transparentIndex = level;
    } else if (transparentColour && IsPalette(view.layout)) {
        const auto   greys = view.UsablePalette();
        // A high byte that is not zero makes the low byte an entry number; otherwise the first
        // entry of that colour counts. A colour not found gives greys.size(), which the check
        // below refuses.
        const size_t found =
            *transparentColour >> 24
                ? BYTE(*transparentColour)
                : std::ranges::find(greys, *transparentColour, TovixPixels::ToColour) - greys.begin();
        if (found < greys.size())
            view.transparentIndex = int(found);
    }
    return view;
}

bool CMonoBitmap::GetTransparencyColour(COLORREF& colour) const {
    // Without a key the caller's value stays as it was.
    colour = transparentColour.value_or(colour);
    return transparentColour.has_value();
}

DWORD CMonoBitmap::GetColAtPixel(int x, int y) const { return TovixGDI::GetColAtPixel(*this, x, y); }

// Copies, files and outputs take what lies in the pixels, and none of them a plane.
bool CMonoBitmap::SetAlpha(CBitmap* levels) {
    if (!levels) {
        ExchangePlane(nullptr);
        // Opacities can lie in the pixels as well as in the plane, so dropping the plane is not
        // enough.
        SetAlphaToValue(255);
        return true;
    }
    const TovixPixels::View opacities = levels->GetView(); // pinned: they may be our own
    if (GetColourOrder() != GreyAlpha) {
        // Built aside, so a failure leaves this bitmap as it was. Up to 8 bits a pixel become 16,
        // more become 32, to make room for the opacity.
        const auto deeper = Kernel::MakePtr<CMonoBitmap>();
        if (!deeper->CreateNoFill(Width(), Height(), GetBitsPerPixel() > 8 ? 32 : 16, GreyAlpha) ||
            !Kernel::CopyPixels(*deeper, *this))
            return false;
        // The planes are swapped as well: the new bitmap has none, so ours goes.
        TransferFromTemp(deeper);
    }
    transparentColour.reset();
    return Kernel::SetAlphaBits(*this, opacities);
}

CBitmap* CMonoBitmap::RefreshMask(bool wanted) const {
    if (!wanted || !IsTransparent() || !Shape()) {
        mask = nullptr;
        return nullptr;
    }
    if (!mask)
        mask = Kernel::MakePtr<CMonoBitmap>();
    // The mask's pixels are used again while the size is the same. If there is no memory for a new
    // size the mask is dropped, not left at the old one. The caller gets a pointer to a mask that
    // this bitmap owns.
    if (mask->Size() != Size() && !mask->CreateNoFill(Width(), Height(), 8, Grey))
        return RefreshMask(false);

    TovixPixels::View keyed = GetView();
    // Leaves the separate plane out of the mask.
    keyed.alpha             = nullptr;
    Kernel::StripAlpha(*mask, keyed);
    return mask.get();
}

// "Data" holds the pixels once more, as a file of 8 bits that other programs can open. It takes precedence
// on reading, so a deeper bitmap goes without.
bool CMonoBitmap::GetProperties(IClassProperty* node) const {
    if (!CMemoryPicture::GetProperties(node))
        return false;
    if (GetBitsPerPixel() != 8)
        return true;

    CMonoBitmap grey; // without plane or key, which would come back as a second channel
    // The file is an extra: if it cannot be made, this still succeeds with what the base has
    // stored.
    if (!grey.Copy(this))
        return true;
    grey.transparentColour.reset();
    grey.SetColourOrder(Grey);
    if (const auto file =
            IPictureCodecs::Current().Save(grey, ContainerFormat::Tiff, CLtBitmap::DefaultCompression))
        CP_SaveBlob(node, "Data", file.get(), "tif");
    return true;
}

bool CMonoBitmap::SetProperties(IClassProperty* node) {
    if (!CMemoryPicture::SetProperties(node))
        return false;
    const auto file = CP_LoadBlob(node, "Data");
    // The pixels read by the base stand if there is no file, or if it cannot be decoded.
    if (!file)
        return true;
    const auto decoded =
        IPictureCodecs::Current().Load({file->GetData(), file->GetSize()}, ContainerFormat::Tiff);
    if (!TC_VERIFY(decoded))
        return true;

    // The file knows neither our colour order nor fractions of a dot to the inch.
    const Order order = GetColourOrder();
    const float x = xResolution, y = yResolution;
    const CSize whole(GetSafeXResolution(), GetSafeYResolution());
    if (!Copy(decoded.get()))
        return false;
    SetColourOrder(order);
    // A stored 72.5 rounds to 72; a file that also says 72 lets 72.5 come back, while one that
    // says 300 in either direction keeps its own numbers.
    if (whole == CSize(GetSafeXResolution(), GetSafeYResolution()))
        SetResolution(x, y);
    return true;
}

} // namespace TovixGDI
