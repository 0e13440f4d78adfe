/*
 * Builds the bitmap of a picture frame by cutting the picture along its portal and laying the
 * pieces out afresh. Both directions are handled alike and apart: Measure gives the extent, LayOut
 * turns it into an Axis of bands and repeats, and LimitTo narrows that to the visible pieces.
 * ComposeTiledFrame then resamples in two passes, columns first and rows second, through a sheet
 * in between. GetPlace later tells where the resulting part belongs in the rectangle.
 */
#include "src/fills/pictures/TiledFrame.h"

#include "platform/base/Numbers.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Resample.h"
#include "src/bitmaps/CMYKBitmap.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int longestSide = 8192; // pixels; a larger frame is enlarged as it is drawn

enum Side { Left, Right, Top, Bottom };

struct Range {
    int start = 0, end = 0;

    int Length() const { return end - start; }
};

// The frame along one direction: a band, the repeated middle, a band
struct Axis {
    // Lengths and ranges here are in two scales: pictureLength and portal count the picture's
    // pixels, the other ranges those of the frame.
    int   pictureLength = 0;
    Range portal;
    int   length = 0; // of the frame
    Range middle;
    int   repeats = 1;
    Range seen; // of the frame, in whole pieces

    // piece(in the frame, in the picture) for those that are seen
    template <class Piece>
    void ForEachPiece(Piece piece) const {
        // Neighbours share a joint, so that rounding leaves no gap or overlap. A middle from 10 to
        // 20 with 3 repeats has joints at 10, 13, 16 and 20. LayOut's limits on length and repeats
        // keep the product within an int.
        const auto joint   = [&](int i) { return middle.start + middle.Length() * i / repeats; };
        const auto ifShown = [&](Range target, Range source) {
            // Drops pieces without a pixel, such as a band that was left out, and those wholly
            // outside the seen range.
            if (target.Length() > 0 && target.start < seen.end && target.end > seen.start)
                piece(target, source);
        };
        ifShown({0, middle.start}, {0, portal.start});
        for (int i = 0; i < repeats; ++i)
            ifShown({joint(i), joint(i + 1)}, portal);
        ifShown({middle.end, length}, {portal.end, pictureLength});
    }

    // Widens the range to the bounds of the pieces it touches, so that a piece is resampled whole
    // and its pixels do not depend on what is visible. With joints at 30, 50 and 70, a range from
    // 40 to 60 becomes 30 to 70.
    void LimitTo(int start, int end) {
        constexpr int rim = 2; // for smooth edges
        seen              = {std::max(start, rim) - rim, std::min(end, length - rim) + rim};
        // Starts inside out, so that the first piece sets both ends. If no piece is touched it
        // stays so, and the part comes out empty.
        Range whole{length, 0};
        ForEachPiece([&](Range target, Range) {
            whole = {std::min(whole.start, target.start), std::max(whole.end, target.end)};
        });
        seen = whole;
    }
};

// In pixels of the picture and of the device
struct Extent {
    double inPicture, onDevice;
};

// Example: a picture 100 long with its portal from 30 to 70, both bands, 180 pixels in the
// picture's scale and 90 on the device. The length is 90 and the scale 0.5, so the middle runs
// from 15 to 75; (180 - 60) / 40 gives 3 repeats of 20 pixels. The portal must not be empty, as
// its length is a divisor.
Axis LayOut(int pictureLength, Range portal, bool firstBand, bool lastBand, Extent extent) {
    const int length = std::clamp(RoundHalfUp(std::min(extent.inPicture, extent.onDevice)), 1, longestSide);
    const int first  = firstBand ? portal.start : 0;
    const int last   = lastBand ? pictureLength - portal.end : 0;

    // Where the bands need more room than there is, their sum takes the place of the extent, and
    // they shrink in proportion.
    const double scale = length / std::max({extent.inPicture, double(first) + last, 1.0});
    const int    start = RoundHalfUp(first * scale);
    const Range  middle{start, std::max(start, length - RoundHalfUp(last * scale))};

    // As many on every device, as long as each has a pixel
    const double fitting = (extent.inPicture - first - last) / portal.Length() + 1e-6;
    // The small addition in the quotient keeps a whole number that rounding left just below
    // itself. Limiting by the middle gives a repeat at least one pixel, unless the middle is
    // empty.
    const int    repeats = ToInt(std::min(fitting, double(middle.Length())));
    return {pictureLength, portal, length, middle, std::max(repeats, 1), {0, length}};
}

// Works on magnitudes, so a mirrored rectangle measures the same. A unit size of nearly zero is
// not divided by: the logical length then counts as pixels.
Extent Measure(int64_t logicalLength, double unitsPerPixel, double toDevice) {
    const double length = std::abs(double(logicalLength));
    const double units  = std::abs(unitsPerPixel);
    return {units > 1e-9 ? length / units : length, length * std::abs(toDevice)};
}

Kernel::CPtr<CBitmap> MakeSheet(int width, int height, bool inks) {
    if (inks)
        return Kernel::MakePtr<CCMYKBitmap>(width, height, 40);
    return Kernel::MakePtr<CMemoryBitmap>(width, height, 32, Kernel::ColourOrder::Bgr);
}

// Narrows the view without copying, so writing to the result changes the sheet. A separate alpha
// plane would have to be moved as well.
TovixPixels::View Columns(TovixPixels::View view, Range range) {
    view.bits += RowBytes(view.layout, range.start);
    view.width = range.Length();
    return view;
}

TovixPixels::View Rows(TovixPixels::View view, Range range) {
    view.bits   = view.Row(range.start);
    view.height = range.Length();
    return view;
}

void Spread(const TovixPixels::View& to, const TovixPixels::View& from, const Axis& axis,
            TovixPixels::View (*cut)(TovixPixels::View, Range)) {
    axis.ForEachPiece([&](Range target, Range source) {
        // The sheet begins at the first seen pixel, not at that of the frame.
        const Range inPart{target.start - axis.seen.start, target.end - axis.seen.start};
        ResampleBitmap(cut(to, inPart), cut(from, source), ResampleOption::Smooth);
    });
}

} // namespace

T2DDblRect TiledFrame::GetPlace(const CRect& rect) const {
    const T2DLtGeneral place(rect, CRect(CPoint(), size));
    // The corners are mapped unrounded, so that parts of one frame meet where they share an edge.
    const T2DDblPoint  first = place.ApplyTo(T2DDblPoint(part.TopLeft())),
                      last   = place.ApplyTo(T2DDblPoint(part.BottomRight()));
    return {first.x, last.x, first.y, last.y};
}

TiledFrame ComposeTiledFrame(const CBitmap& picture, const CRect& rect, const CFrameParams& frame,
                             const T2DLtGeneral& toDevice, const std::optional<CRect>& visible) {
    const TovixPixels::View source = picture.GetSourceView();
    if (source.IsEmpty() || rect.left == rect.right || rect.top == rect.bottom)
        return {};

    const bool inks  = IsInk(source.layout);
    const auto whole = MakeSheet(source.width, source.height, inks);
    Kernel::CopyPixels(*whole, source);
    // The sheet has alpha of its own, which a picture without transparency cannot supply.
    if (!source.HasTransparency())
        whole->SetAlphaToValue(255);

    CRect portal;
    // Cropping to the picture keeps the cuts inside it; returning here also spares LayOut an empty
    // portal.
    if (!portal.IntersectRect(frame.portal, CRect(CPoint(), whole->Size())))
        return {whole, CRect(CPoint(), whole->Size()), whole->Size()};

    const T2DLtScale scale = toDevice.GetScale();
    Axis across = LayOut(source.width, {portal.left, portal.right}, frame.sides[Left], frame.sides[Right],
                         Measure(int64_t(rect.right) - rect.left, frame.logicalUnits.GetX(), scale.GetX()));
    Axis down   = LayOut(source.height, {portal.top, portal.bottom}, frame.sides[Top], frame.sides[Bottom],
                         Measure(int64_t(rect.bottom) - rect.top, frame.logicalUnits.GetY(), scale.GetY()));

    TiledFrame result{.size = {across.length, down.length}};
    if (visible) {
        // The visible area is logical, whereas an Axis counts the frame's pixels.
        const CRect seen = T2DLtGeneral(CRect(CPoint(), result.size), rect).ApplyToMaxRect(*visible);
        across.LimitTo(seen.left, seen.right);
        down.LimitTo(seen.top, seen.bottom);
    }
    result.part = {across.seen.start, down.seen.start, across.seen.end, down.seen.end};
    if (result.part.IsRectEmpty())
        return {};

    // Keeps the picture's height, so that the second pass can still cut rows by the picture's own
    // coordinates.
    const auto widened = MakeSheet(across.seen.Length(), source.height, inks);
    result.bitmap      = MakeSheet(across.seen.Length(), down.seen.Length(), inks);
    Spread(*widened, *whole, across, Columns);
    Spread(*result.bitmap, *widened, down, Rows);

    CRect centre(across.middle.start, down.middle.start, across.middle.end, down.middle.end);
    centre.OffsetRect(-result.part.left, -result.part.top);
    // Comes after both passes, so that the empty centre is not blended into the bands beside it.
    if (frame.cutoutCentre)
        Kernel::SetAlpha(*result.bitmap, 0, &centre);
    return result;
}

} // namespace TovixGDI
