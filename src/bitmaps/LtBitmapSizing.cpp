/*
 * Makes resized, cut, turned and thumbnail versions of a CLtBitmap. Each operation draws into a
 * new bitmap; Trim and RotateFreely then move it into this one with TransferFromTemp, while the
 * resizing and thumbnail methods return it. Two questions recur: whether stored values may be
 * averaged, and what to put where the source has no pixels. ChooseFiller answers the second for
 * both cutting and turning.
 */
#include "platform/base/Verify.h"
#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/pixelops/Turns.h"

// CLtBitmap: resizing, trimming, turning by any angle, thumbnails

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

constexpr COLORREF White       = 0xFFFFFF;
// Angles are counted in hundredths of a degree.
constexpr int      QuarterTurn = 9000;

// Turns the four corners about the middle and measures the box around them. Neither side is less
// than 1, so a very thin bitmap still has a size that can be allocated.
CSize GetTurnedSize(CSize size, TCAngle angle) {
    const T2DLtRotate turn(angle);
    const CRect       rect(CPoint(-(size.cx / 2), -(size.cy / 2)), size);
    TCRect            bounds;
    for (CPoint corner :
         {rect.TopLeft(), CPoint(rect.right, rect.top), rect.BottomRight(), CPoint(rect.left, rect.bottom)}) {
        bounds |= turn.ApplyTo(corner);
    }
    return CSize(std::max(bounds.Width(), 1), std::max(bounds.Height(), 1));
}

} // namespace

CPtr<CBitmap> CLtBitmap::CreateResizedCloneBase(int width, int height, ResampleOption::Type option) const {
    if (Size() == CSize(width, height))
        return Clone();
    if (!IsValid())
        return nullptr;
    const CPtr<CBitmap> blank = CreateBlank(width, height);
    if (!blank)
        return nullptr;
    auto&                     clone  = static_cast<CLtBitmap&>(*blank);
    const TovixPixels::Layout layout = GetIteratorType();
    // Averaging indices makes sense only if neighbouring indices are neighbouring levels, as in a
    // grey ramp. Halfway between entries 2 and 4 of another palette lies an unrelated colour.
    const bool                mixes  = !IsPalette(layout) || IsGreyRamp(Shape()->palette);
    // A colour key without alpha also goes through colours, since mixing stored values would blur
    // the key into shades that no longer match it.
    if (!mixes || (hasTransparentColour && !Describe(layout).alpha)) {
        clone.CopyTransparency(*this);
        return ResizeThroughColours(clone, *this, option) ? blank : nullptr;
    }
    clone.Resample(this, option);
    clone.SetTransparent(IsTransparent());
    return blank;
}

// What stands in a cut or turned copy where this bitmap has no pixels: the transparent colour or entry, else
// white. A palette without white gets it in a place that no pixel names. None: white as the layout has it.
std::optional<uint64_t> CLtBitmap::ChooseFiller(CLtBitmap& copy) const {
    const TovixPixels::View view = copy;
    if (COLORREF key; !IsPalette(view.layout))
        return GetTransparencyColour(key) ? std::optional(GetStoredForm(view, key)) : std::nullopt;
    // An index found here is good for the copy as well, as long as the copy has the same table.
    if (int index; GetTransparencyIndex(index) || GetColourIndex(White, index))
        return index;

    std::array<bool, 256> named{};
    TovixPixels::ScanStored(*this, [&](auto indices) {
        for (const uint64_t index : indices)
            named[index] = true;
        return true;
    });
    const int entries = int(Shape()->palette.size());
    for (int i = 0; i < entries; ++i)
        if (const int index = (coloursUsed + i) % entries; !named[index]) {
            const RGBQUAD white = TovixPixels::ToQuad(White);
            copy.SetPalette(&white, 1, index);
            return index;
        }
    return TovixPixels::Encode(view, White);
}

bool CLtBitmap::Trim(const CRect& rect) {
    const CPtr<CBitmap> part = CreateBlank(rect.Width(), rect.Height());
    if (!TC_VERIFY(part))
        return false;
    // A filler is needed only if rect reaches beyond the bitmap. For a width of 100 and columns 90
    // to 120, the part's columns 10 to 29 have no source. Filling has to precede the copy, which
    // it would otherwise wipe out.
    if (CRect inside; !inside.IntersectRect(rect, CRect(0, 0, Width(), Height())) || inside != rect) {
        if (const auto filler = ChooseFiller(static_cast<CLtBitmap&>(*part)))
            TovixPixels::ChangeStored(*part, nullptr, [&](uint64_t) { return *filler; });
        else if (!IsInk(Shape()->layout))
            part->Clear(White);
    }
    part->CopyBitsFrom(this, CRect(0, 0, rect.Width(), rect.Height()), rect);
    TransferFromTemp(part);
    return true;
}

bool CLtBitmap::Rotate(TCAngle angle) {
    TCAngle turn = angle;
    turn.Normalise();
    bool done = IsValid();
    // Quarter turns move pixels without resampling and are therefore kept apart from free angles.
    if (done && turn.Get() == QuarterTurn)
        done = RotateRight90();
    else if (done && turn.Get() == 2 * QuarterTurn)
        RotateRight180();
    else if (done && turn.Get() == 3 * QuarterTurn)
        done = RotateLeft90();
    else if (done && turn.Get() != 0)
        done = RotateFreely(4 * QuarterTurn - turn.Get());

    if (done)
        storedRotation = Clamp<int>(int64_t(storedRotation) + angle.Get());
    return done;
}

bool CLtBitmap::RotateFreely(TCAngle anticlockwise) {
    const CSize         size   = GetTurnedSize(Size(), anticlockwise);
    const CPtr<CBitmap> turned = CreateBlank(size.cx, size.cy);
    if (!TC_VERIFY(turned))
        return false;
    // This may write white into the copy's table, so it runs before the views are taken and their
    // palettes emptied.
    const auto        filler = ChooseFiller(static_cast<CLtBitmap&>(*turned));
    TovixPixels::View to = *turned, from = *this;
    to.palette = from.palette = {}; // the pixels stay as they are, whatever the filler added
    if (!RotateNearest(to, from, anticlockwise, filler))
        return false;
    TransferFromTemp(turned);
    return true;
}

// Fits the picture into box on a 32-bit white ground and returns a new bitmap, or null if there is
// no place for it or a step fails.
CPtr<CLtBitmap> CLtBitmap::GenerateThumbnail(CSize box, bool keepAlpha) const {
    const CRect place = GetThumbnailRect(box);
    if (place.IsRectEmpty())
        return nullptr;
    const CPtr<CBitmap>   small  = CreateScaledCopy(*this, place.Size(), ResampleOption::Smooth);
    const CPtr<CLtBitmap> result = small ? Make(box.cx, box.cy, 32, Bgr, Kernel::BitmapOrigin::Top) : nullptr;
    if (!result)
        return nullptr;

    const TovixPixels::View to = *result, from = small->GetSourceView();
    Kernel::ClearImage(to, White);
    Kernel::CopyPixels(to, from, nullptr, &place);
    // A picture without transparency gets full alpha inside its place, as its fourth byte may mean
    // nothing. The bars around it are left out.
    if (!from.HasTransparency())
        Kernel::SetAlpha(to, 255, &place);
    if (!keepAlpha)
        Kernel::BlendMatteWithAlpha(to, White);
    // Bars alone are enough to make the result transparent: an opaque picture placed as 100 by 50
    // in a box of 100 by 100 has them above or below.
    result->SetTransparent(keepAlpha && (from.HasTransparency() || place.Size() != box));
    result->SetProfile(GetProfile());
    return result;
}

} // namespace TovixGDI
