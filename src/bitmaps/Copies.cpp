/*
 * Copies, scales and converts bitmaps without losing transparency. CopyWithAlpha is the common
 * step: it turns a transparent colour or entry into alpha, and the functions for masks, drawing
 * and scaling work on its result. ResizeThroughColours also goes the way back, writing the scaled
 * colours into the old layout with the key that FindKey gives. Lack of memory shows as null, as
 * false or as std::bad_alloc, depending on the function, so callers must know which one they use.
 */
#include "src/bitmaps/Copies.h"

#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "platform/raster/Resample.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/pixelops/Dither.h"

#include <array>
#include <atomic>
#include <ranges>

namespace TovixGDI {

using Kernel::CPtr;
using TovixPixels::View;

namespace {

// Only pixels without any alpha get the key, however near its colour is to others.
void CopyAroundKey(View to, const View& colours, uint64_t key) {
    const uint64_t       alpha = TovixPixels::GetStoredRows(colours.layout).alpha;
    std::vector<RGBQUAD> table(to.palette.begin(), to.palette.end());
    // Visible pixels that happen to have the key's colour get this neighbour: for key 0x00FF00 it
    // is 0x00FF01. In wide layouts the step is in the upper byte of a 16-bit channel.
    uint64_t             spare = key ^ (IsWide(to.layout) ? 0x100 : 1); // the next shade
    if (IsPalette(to.layout)) {
        // For indices the spare is entry 0, or entry 1 when the key itself is 0.
        spare = key ? 0 : 1;
        // For the copy the key's entry shows the spare's colour, so it attracts no pixels by a
        // colour of its own. Only the local table changes; the bitmap's palette stays as it is.
        if (key < table.size() && spare < table.size())
            table[key] = table[spare];
        to.palette = table;
    }
    Kernel::CopyPixels(to, colours);
    TovixPixels::StoredPass(to, colours, [=](uint64_t word, uint64_t colour) {
        // Zero alpha wins over colour: such a pixel gets the key whatever it was matched to.
        // Visible ones that landed on the key move to the spare.
        return !(colour & alpha) ? key : word == key ? spare : word;
    });
}

} // namespace

std::optional<uint64_t> FindKey(const CBitmap& bitmap, const View& view) {
    // For a palette the key is the index itself, and a negative index means that there is none.
    if (IsPalette(view.layout))
        return view.transparentIndex < 0 ? std::nullopt : std::optional<uint64_t>(view.transparentIndex);
    COLORREF key;
    return bitmap.GetTransparencyColour(key) ? std::optional(GetStoredForm(view, key)) : std::nullopt;
}

std::optional<BYTE> SetClearApart(const View& to, const View& from, uint64_t key,
                                  std::span<const RGBQUAD> entries, COLORREF colour, int old) {
    // Alpha takes no part in the comparison, and in wide layouts only the upper byte of each
    // channel does: 0x12FF matches 0x1200.
    const uint64_t colourBits = ~TovixPixels::GetStoredRows(from.layout).alpha &
                                (IsWide(from.layout) ? 0xFF00FF00FF00FF00 : ~uint64_t(0));
    const auto isClear = [=](uint64_t word) { return ((word ^ key) & colourBits) == 0; };

    // Atomic flags allow the pass to set them from several threads. Relaxed order is enough, as
    // they are read only after the pass.
    std::array<std::atomic<bool>, 256> taken{};
    // This pass returns each index unchanged and only marks the entries that visible pixels use.
    TovixPixels::StoredPass(to, from, [&](uint64_t index, uint64_t word) {
        if (!isClear(word))
            taken[index].store(true, std::memory_order_relaxed);
        return index;
    });
    const auto unfit = [&](int entry) {
        // Tuples compare from the left and false comes first. A free entry of another colour gives
        // (false, true, true) and beats a taken one of the right colour, (true, false, true).
        return std::tuple(taken[entry].load(), TovixPixels::ToColour(entries[entry]) != colour, entry != old);
    };
    // There must be at least one entry, as min has no answer for an empty range. Among equals the
    // lowest index wins.
    const int entry = std::ranges::min(std::views::iota(0, int(entries.size())), {}, unfit);
    // Being taken is compared first, so if the best entry is taken, all are. Nothing in `to` has
    // changed yet.
    if (taken[entry])
        return {};
    TovixPixels::StoredPass(to, from,
                            [&](uint64_t index, uint64_t word) { return isClear(word) ? entry : index; });
    return BYTE(entry);
}

CPtr<const CBitmap> MakeFullCopy(const CBitmap& bitmap) {
    CPtr<const CBitmap> copy = bitmap.Clone();
    if (!copy)
        throw std::bad_alloc();

    // The clone of a section or of a grey bitmap comes without its alpha.
    const TovixPixels::View original = bitmap.GetSourceView();
    // The clone will do if there was no transparency to lose or if it kept it. Otherwise the
    // pixels are copied again into a layout with room for alpha.
    if (!original.HasTransparency() || copy->GetSourceView().HasTransparency())
        return copy;
    CPtr<CBitmap> withAlpha;
    if (HoldsOnlyGreys(original))
        withAlpha =
            Kernel::MakePtr<CMonoBitmap>(original.width, original.height, 16, Kernel::ColourOrder::GreyAlpha);
    else
        withAlpha =
            Kernel::MakePtr<CMemoryBitmap>(original.width, original.height, 32, Kernel::ColourOrder::Bgr);
    Kernel::CopyPixels(*withAlpha, original);
    return withAlpha;
}

CPtr<const CBitmap> ShareOrCopy(const CBitmap& bitmap) {
    return bitmap.GetRefCount() > 0 ? &bitmap : MakeFullCopy(bitmap);
}

CPtr<CLtBitmap> CopyWithAlpha(const CBitmap& bitmap) {
    const TovixIMG::Picture picture     = TovixIMG::PictureOf(bitmap);
    const bool              transparent = picture.HasTransparency();
    const bool              greyPalette = IsPalette(picture.view.layout) && HoldsOnlyGreys(picture.view);
    // Opaque pictures also go by way of the layout with alpha and then drop it again, so that
    // indices become colours or greys for them too.
    TovixPixels::Layout     layout =
        TovixIMG::WithAlpha(greyPalette ? TovixPixels::Layout::Grey8 : picture.view.layout);
    if (!transparent)
        layout = TovixIMG::WithoutAlpha(layout);

    const auto copy = Kernel::MakePtr<CLtBitmap>();
    if (!copy->CreateNoFill(bitmap.Width(), bitmap.Height(), Describe(layout).bitsPerPixel,
                            GetColourOrder(layout), Kernel::BitmapOrigin::Top))
        return nullptr;
    TovixIMG::CopyAsSeen(*copy, picture);
    copy->SetTransparent(transparent);
    // Resolution and profile are not in the pixels and have to be carried over separately.
    copy->SetResolution(bitmap.GetXResolution(), bitmap.GetYResolution());
    copy->SetProfile(bitmap.GetProfile());
    return copy;
}

TovixPixels::View GetDrawnPixels(const CBitmap& bitmap) {
    const TovixPixels::View view = bitmap.GetSourceView();
    if (!bitmap.IsTransparentIndexed() || IsPalette(view.layout) || view.HasTransparency())
        return view;
    const CPtr<CLtBitmap> marked = CopyWithAlpha(bitmap);
    // The copy is released on return, so the view must itself keep the pixels alive. Without
    // memory for a copy the plain pixels are drawn.
    return marked ? marked->GetSourceView() : view;
}

CPtr<CBitmap> CopyWithMask(const CBitmap& picture, const CBitmap& mask, bool smooth) {
    const auto    how = smooth ? ResampleOption::Smooth : ResampleOption::Nearest;
    // A picture of 100 by 40 and a mask of 50 by 80 both become 100 by 80.
    const CSize   size(std::max(picture.Width(), mask.Width()), std::max(picture.Height(), mask.Height()));
    CPtr<CBitmap> copy;
    if (picture.IsCMYK())
        copy = picture.Clone();
    else
        copy = CopyWithAlpha(picture);
    if (copy && copy->Size() != size)
        copy = copy->CreateResizedClone(size.cx, size.cy, how);

    const auto levels = Kernel::MakePtr<CMemoryBitmap>(size.cx, size.cy, 8, Kernel::ColourOrder::Grey);
    ResampleBitmap(*levels, mask.GetView(), how);
    // Opacities multiply: 128 in the mask over 128 in the picture gives 64. For an opaque picture
    // the loop is skipped and the mask counts alone.
    for (int y = 0; copy && copy->IsTransparent() && y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x)
            levels->GetView().Row(y)[x] =
                BYTE(levels->GetView().Row(y)[x] * copy->GetAlphaAtPixel(x, y) / 255);
    if (!copy || !copy->SetAlpha(levels.get()))
        throw std::bad_alloc();
    copy->SetTransparent(true);
    return copy;
}

bool ResizeThroughColours(const CBitmap& to, const CBitmap& from, ResampleOption::Type option) {
    const CPtr<CLtBitmap> colours = CopyWithAlpha(from);
    if (!colours || !colours->Resize(to.Width(), to.Height(), option))
        return false;
    const View target = to;
    // The key is read from the target, so its palette and transparent colour must be set before
    // this call.
    if (const auto key = FindKey(to, target); key && colours->IsTransparent())
        CopyAroundKey(target, *colours, *key);
    else
        Kernel::CopyPixels(target, *colours);
    return true;
}

CPtr<CBitmap> CreateScaledCopy(const CBitmap& bitmap, CSize size, ResampleOption::Type option) {
    COLORREF   key;
    // A grey ramp does not count as indexed: its indices rise with the shades, so they can be
    // mixed directly.
    const bool indexed = IsPalette(bitmap.GetIteratorType()) &&
                         !IsGreyRamp({bitmap.GetPalette(), size_t(bitmap.GetPaletteSize())});
    if (!indexed && !bitmap.GetTransparencyColour(key))
        return bitmap.CreateResizedClone(size.cx, size.cy, option);
    const CPtr<CLtBitmap> colours = CopyWithAlpha(bitmap);
    if (!colours || colours->Size() == size)
        return colours;
    return colours->CreateResizedClone(size.cx, size.cy, option);
}

CPtr<CBitmap> HalvePicture(const CBitmap& bitmap, int times) try {
    // A CMonoBitmap is tried as one first; if ReduceBitmap refuses, the way through CLtBitmap
    // below is still open.
    if (dynamic_cast<const CMonoBitmap*>(&bitmap))
        if (const auto grey = Kernel::MakePtr<CMonoBitmap>();
            TovixIMG::ReduceBitmap(bitmap, times, grey.get()))
            return grey;
    const auto copy = Kernel::MakePtr<CLtBitmap>();
    return TovixIMG::ReduceBitmap(bitmap, times, copy.get()) ? copy : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// When nothing has to change, the same pointer comes back, so writing to the result may alter the
// argument.
CPtr<CBitmap> AtDepth(const CPtr<CBitmap>& bitmap, int bitsPerPixel) {
    if (!bitmap || bitsPerPixel == -1 || bitsPerPixel == bitmap->GetBitsPerPixel())
        return bitmap;
    const CPtr<CLtBitmap> changed = AsLtBitmap(bitmap);
    if (changed)
        changed->SetColourDepth(bitsPerPixel, nullptr, int(DitherMode::FloydSteinberg));
    return changed;
}

} // namespace TovixGDI
