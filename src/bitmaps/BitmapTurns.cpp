/*
 * Mirrors, turns and resizes bitmaps together with their separate alpha plane, if they have one.
 * Mirrors and half turns work in place; quarter turns and Resize build a new bitmap and take over
 * its pixels through TransferFromTemp once it is complete. ExifRotate composes its eight cases
 * from these, and Resample scales a source into the pixels that the target already has.
 */
#include "platform/base/Verify.h"
#include "platform/geometry/Point.h"
#include "src/bitmaps/Bitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/pixelops/Turns.h"

// CBitmap: mirrors, quarter turns and resampling.

namespace TovixGDI {

using Kernel::CPtr;

namespace {

// Null entries are skipped, so callers can pass GetPlane() without asking whether there is a
// plane.
void ChangeInPlace(bool (*change)(const TovixPixels::View&), std::initializer_list<const CBitmap*> bitmaps) {
    for (const CBitmap* bitmap : bitmaps)
        if (const HBITMAP store = bitmap ? bitmap->GetHBITMAP() : nullptr)
            change(*store);
}

// Indices that are grey levels may be mixed; other indices may not.
TovixPixels::View ForResampling(const CBitmap& bitmap, bool levels) {
    TovixPixels::View view = bitmap.GetView();
    if (view.IsEmpty()) // a colour order without a layout: channels are channels
        view = *bitmap.GetHBITMAP();
    // The view is a copy, so the bitmap keeps its own transparent index.
    view.transparentIndex = -1;
    // Marked as Grey8 without a palette, the indices count as plain levels that can be averaged.
    if (levels) {
        view.layout  = TovixPixels::Layout::Grey8;
        view.palette = {};
    }
    return view;
}

} // namespace

void CBitmap::FlipV() { ChangeInPlace(TovixGDI::FlipV, {this, GetPlane()}); }
void CBitmap::FlipH() { ChangeInPlace(TovixGDI::FlipH, {this, GetPlane()}); }
void CBitmap::RotateRight180() { ChangeInPlace(Rotate180, {this, GetPlane()}); }
bool CBitmap::RotateLeft90() { return TurnQuarter(false); }
bool CBitmap::RotateRight90() { return TurnQuarter(true); }

// Leaves this bitmap alone. Width and height change places in the new one; null if it cannot be
// made or turned.
CPtr<CBitmap> CBitmap::CreateTurned(bool clockwise) const {
    const auto          turn   = clockwise ? TovixGDI::RotateRight90 : TovixGDI::RotateLeft90;
    const CPtr<CBitmap> turned = CreateBlank(Height(), Width());
    return turned && turn(*turned->GetHBITMAP(), *GetHBITMAP()) ? turned : nullptr;
}

bool CBitmap::TurnQuarter(bool clockwise) {
    const CPtr<CBitmap> turned = CreateTurned(clockwise);
    if (!TC_VERIFY(turned))
        return false;
    if (const CBitmap* plane = GetPlane()) {
        // The plane is turned before anything is handed over, so a failure up to here leaves the
        // bitmap as it was.
        const CPtr<CBitmap> turnedPlane = plane->CreateTurned(clockwise);
        if (!TC_VERIFY(turnedPlane && turned->SetAlpha(turnedPlane.get())))
            return false;
    }
    TransferFromTemp(turned);
    const T2DDblSize resolution = GetDotsPerInch();
    // The axes have changed places, so their resolutions do too: 300 by 150 becomes 150 by 300.
    SetDotsPerInch({resolution.cy, resolution.cx});
    return true;
}

void CBitmap::ExifRotate(TovixIMG::Orientation orientation) {
    using enum TovixIMG::Orientation;
    if (!TC_VERIFY(orientation >= Unknown && orientation <= TurnLeft))
        return;
    // The flip has to come before the turn. A pixel at x, y flipped and then turned right ends at
    // y, x, which is the transpose; the other order would give the transverse.
    if (orientation == MirrorVertically || orientation == Transpose || orientation == Transverse)
        FlipV();

    if (orientation == MirrorHorizontally)
        FlipH();
    else if (orientation == TurnHalf)
        RotateRight180();
    else if (orientation == TurnRight || orientation == Transpose)
        RotateRight90();
    else if (orientation == TurnLeft || orientation == Transverse)
        RotateLeft90();
}

CPtr<CBitmap> CBitmap::CreateResizedClone(int width, int height, ResampleOption::Type option) const {
    const CPtr<CBitmap> clone = CreateResizedCloneBase(width, height, option);
    if (clone && store) {
        const T2DDblSize own = GetDotsPerInch();
        // Keeps the printed size: 600 pixels at 300 dots per inch, reduced to 300 pixels, get 150.
        clone->SetDotsPerInch({own.cx * width / Width(), own.cy * height / Height()});
        clone->SetProfile(profile);
    }
    return clone;
}

// Unlike CreateResizedClone this keeps the resolution, so the printed size changes with the
// pixels. The final comparison also reports a failed clone, since the old size is then still
// there.
bool CBitmap::Resize(int width, int height, ResampleOption::Type option) {
    if (Size() == CSize(width, height))
        return true;
    const CPtr<CBitmap> resized = CreateResizedClone(width, height, option);
    if (resized) {
        const T2DDblSize resolution = GetDotsPerInch(); // which some classes keep with their pixels
        TransferFromTemp(resized);
        SetDotsPerInch(resolution);
    }
    return Size() == CSize(width, height);
}

void CBitmap::Resample(const CBitmap* source, ResampleOption::Type option) {
    if (!TC_VERIFY(store && source && source->store))
        return;
    // Equal size and order need only a copy. CopyBitsFrom refuses when the depths differ, and the
    // work goes on below.
    if (source->GetColourOrder() == GetColourOrder() && source->Size() == Size() &&
        CopyBitsFrom(source, CRect(0, 0, Width(), Height())))
        return;

    const bool levels =
        source->GetIteratorType() == TovixPixels::Layout::Grey8 || IsGreyRamp(source->store->palette);
    const bool        counts = source->GetSourceView().alphaCounts;
    TovixPixels::View from   = ForResampling(*source, levels);
    // The target takes grey levels only at 8 bits; otherwise it keeps its own layout.
    TovixPixels::View to     = ForResampling(*this, levels && GetBitsPerPixel() == 8);
    from.alphaCounts = to.alphaCounts = counts;
    // A target without an alpha plane has nowhere to put the source's, so that is left out.
    if (!to.alpha)
        from.alpha = nullptr;
    // Averaging indices 2 and 4 would give 3, which may be any colour, so palette pictures take
    // the nearest pixel whatever option was asked for.
    ResampleBitmap(to, from, IsPalette(from.layout) ? ResampleOption::Nearest : option);
}

} // namespace TovixGDI
