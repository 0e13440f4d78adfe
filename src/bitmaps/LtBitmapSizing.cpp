#include "platform/base/Verify.h"
#include "platform/geometry/Transform.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/pixelops/Turns.h"

// CLtBitmap: resizing, trimming, turning by any angle, thumbnails

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

constexpr COLORREF White = 0xFFFFFF, Opaque = 0xFF000000;
constexpr int      QuarterTurn = 9000;

// Into indices. Only pixels without any alpha get the transparent one, however near its colour is.
void MapAroundHole(pixels::View to, const pixels::View& from, int hole) {
    std::vector<RGBQUAD> table(to.palette.begin(), to.palette.end());
    const int            spare = hole ? 0 : 1;
    if (hole < int(table.size()) && spare < int(table.size()))
        table[hole] = table[spare];
    to.palette = table;
    Kernel::CopyPixels(to, from);
    pixels::StoredPass(to, from, [=](uint64_t index, uint64_t colour) -> uint64_t {
        return !(colour & Opaque) ? hole : int(index) == hole ? spare : index;
    });
}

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
    const bool levels = GetIteratorType() == pixels::Layout::Grey8 || IsGreyRamp(Shape()->palette);
    if (GetBitsPerPixel() <= 8 && (!levels || hasTransparentColour))
        return ResizeThroughColours(width, height, option);

    const auto clone = boost::static_pointer_cast<CLtBitmap>(CreateBlank(width, height));
    if (clone) {
        clone->Resample(this, option);
        clone->SetTransparent(IsTransparent());
    }
    return clone;
}

// Indices cannot be mixed: their colours are, and are then looked up in the same palette.
CPtr<CLtBitmap> CLtBitmap::ResizeThroughColours(int width, int height, ResampleOption::Type option) const {
    const auto            result  = boost::static_pointer_cast<CLtBitmap>(CreateBlank(width, height));
    const CPtr<CLtBitmap> colours = result ? Make(Width(), Height(), 32, Bgr, GetBitmapOrigin()) : nullptr;
    if (!colours)
        return nullptr;
    const pixels::View from = *this;
    Kernel::CopyPixels(*colours, from);
    colours->SetTransparent(from.HasTransparency());
    if (!colours->Resize(width, height, option))
        return nullptr;

    result->CopyTransparency(*this);
    if (from.HasTransparency())
        MapAroundHole(*result, *colours, from.transparentIndex);
    else
        Kernel::CopyPixels(*result, *colours);
    return result;
}

bool CLtBitmap::Trim(const CRect& rect) {
    const CPtr<CBitmap> part = CreateBlank(rect.Width(), rect.Height());
    if (!TC_VERIFY(part))
        return false;
    if (CRect inside; !inside.IntersectRect(rect, CRect(0, 0, Width(), Height())) || inside != rect)
        if (!IsInk(Shape()->layout))
            part->Clear(White);
    part->CopyBitsFrom(this, CRect(0, 0, rect.Width(), rect.Height()), rect);
    TransferFromTemp(part);
    return true;
}

bool CLtBitmap::Rotate(TCAngle angle) {
    TCAngle turn = angle;
    turn.Normalise();
    bool done = IsValid();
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
    if (!TC_VERIFY(turned) || !RotateNearest(*turned, *this, anticlockwise))
        return false;
    TransferFromTemp(turned);
    return true;
}

CPtr<CLtBitmap> CLtBitmap::GenerateThumbnail(CSize box, bool keepAlpha) const {
    const CRect place = GetThumbnailRect(box);
    if (place.IsRectEmpty())
        return nullptr;

    // A transparent colour does not survive mixing; as alpha it does.
    const CPtr<CLtBitmap> unkeyed = hasTransparentColour ? Clone() : nullptr;
    if (hasTransparentColour && (!unkeyed || !unkeyed->SetColourDepth(32)))
        return nullptr;
    const CPtr<CLtBitmap> small =
        (unkeyed ? *unkeyed : *this)
            .CreateResizedClone(place.Width(), place.Height(), ResampleOption::Smooth);
    const CPtr<CLtBitmap> result = small ? Make(box.cx, box.cy, 32, Bgr, Kernel::BitmapOrigin::Top) : nullptr;
    if (!result)
        return nullptr;

    const pixels::View to = *result, from = small->GetSourceView();
    Kernel::ClearImage(to, White);
    Kernel::CopyPixels(to, from, nullptr, &place);
    if (!from.HasTransparency())
        Kernel::SetAlpha(to, 255, &place);
    if (!keepAlpha)
        Kernel::BlendMatteWithAlpha(to, White);
    result->SetTransparent(keepAlpha && (from.HasTransparency() || place.Size() != box));
    return result;
}

} // namespace TovixGDI
