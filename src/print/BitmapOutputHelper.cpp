/*
 * Draws only the opaque part of a bitmap, as a key bitmap tells it. A Key wraps a function that
 * finds runs; ForEachStrip joins equal runs of successive rows into rectangles, ToOutput mirrors
 * and turns these, ToDevice scales them to the destination and Send stretches the matching part of
 * the source. The strip class sends once for each rectangle. The mask class gathers the rectangles
 * into a clip region and a mask first, and then sends once.
 */
#include "src/print/BitmapOutputHelper.h"

#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Shapes.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {

// A source width or height of 0 becomes the bitmap's. Without a bitmap it stays 0, and Send draws
// nothing. The size is that of the key before any turn.
CBitmapOutputHelper::CBitmapOutputHelper(const CBitmap* bitmap, CDC* context, int x, int y, int width,
                                         int height, DWORD flags, int sourceX, int sourceY, int sourceWidth,
                                         int sourceHeight, bool upsideDown, bool mirrored, int turn)
    : dc(context), output(bitmap), destination(CPoint(x, y), CSize(width, height)), stretchFlags(flags),
      source(sourceX, sourceY), size(sourceWidth || !bitmap ? sourceWidth : bitmap->Width(),
                                     sourceHeight || !bitmap ? sourceHeight : bitmap->Height()),
      mirrorVertical(upsideDown), mirrorHorizontal(mirrored), angle(turn) {}

// ---- Keys

auto CBitmapOutputHelper::BySetPixels(const CBitmap* key) -> Key {
    return {key, [=](int x, int y, int& start, int& end) { return key->GetNextStartEnd(x, y, start, end); }};
}

auto CBitmapOutputHelper::ByColour(const CBitmap* key, COLORREF clear) -> Key {
    return {key, [=](int x, int y, int& start, int& end) {
                return key->GetNextStartEndCol(x, y, start, end, clear);
            }};
}

auto CBitmapOutputHelper::ByIndex(const CBitmap* key, BYTE clear) -> Key {
    int own = clear;
    // Where the key has no transparent index of its own, both indices handed to the run finder are
    // the given one.
    if (key && key->IsTransparentIndexed() && key->GetBitsPerPixel() > 1 && !key->GetTransparencyIndex(own))
        own = clear;
    return {key, [=](int x, int y, int& start, int& end) {
                return key->GetNextStartEndPal(x, y, start, end, clear, own);
            }};
}

void CBitmapOutputHelper::ForEachStrip(const Key& key, const std::function<void(const CRect&)>& take) {
    // A null key counts as having no rows, so its run finder, which holds the same null pointer,
    // is not called.
    const CSize        size = key.bitmap ? key.bitmap->GetClipRect().Size() : CSize();
    std::vector<CRect> open, next; // from the left
    // The pass after the last row finds no runs and so hands out the strips that are still open.
    for (int y = 0; y <= size.cy; ++y) {
        auto above = open.begin();
        for (int x = 0, start, end; y < size.cy && key.findRun(x, y, start, end) >= 0 && start < size.cx;
             x     = end + 1) {
            end = std::min(end, size.cx);
            // Runs come from left to right, so an open strip that sorts before this one can meet
            // no later run either and is finished. With 2 to 5 open and a run of 3 to 5, the first
            // is handed out and a new strip starts at this row.
            while (above != open.end() && std::pair(above->left, above->right) < std::pair(start, end))
                take(*above++);
            const bool goesOn = above != open.end() && above->left == start && above->right == end;
            // A strip that goes on keeps its first top: the run 2 to 5 in rows 0 to 2 ends up as
            // one rectangle from row 0 to 3.
            next.emplace_back(start, goesOn ? above++->top : y, end, y + 1);
        }
        std::for_each(above, open.end(), take);
        open.swap(next);
        next.clear();
    }
}

// ---- From the key to the page

CSize CBitmapOutputHelper::GetTurnedSize() const {
    return angle == 9000 || angle == -9000 ? CSize(size.cy, size.cx) : size;
}

// Mirrors act in the key's own axes, so they come before the turn. In a key of 10 by 4, the
// rectangle 1, 0, 3, 2 becomes 2, 1, 4, 3 at -9000, which is clockwise, and 0, 7, 2, 9 at 9000.
CRect CBitmapOutputHelper::ToOutput(const CRect& ofKey) const {
    CRect r = ofKey;
    if (mirrorHorizontal)
        r = {size.cx - r.right, r.top, size.cx - r.left, r.bottom};
    if (mirrorVertical)
        r = {r.left, size.cy - r.bottom, r.right, size.cy - r.top};
    if (angle == -9000)
        return {size.cy - r.bottom, r.left, size.cy - r.top, r.right};
    return angle == 9000 ? CRect(r.top, size.cx - r.right, r.bottom, size.cx - r.left) : r;
}

// Strips above each other meet exactly; a width is cut on its own.
CRect CBitmapOutputHelper::ToDevice(const CRect& strip) const {
    const CSize whole = GetTurnedSize();
    if (whole.cx <= 0 || whole.cy <= 0)
        return {};
    const auto across = [&](int x) { return Clamp<int>(int64_t(destination.Width()) * x / whole.cx); };
    const auto down   = [&](int y) { return Clamp<int>(int64_t(destination.Height()) * y / whole.cy); };
    // Four rows on a height of 10 get the edges 0, 2, 5, 7 and 10, so no gap opens between rows.
    // Four columns on a width of 10 differ: a strip from 1 to 4 starts at 2 and is 7 wide, so it
    // ends at 9.
    return {destination.TopLeft() + CSize(across(strip.left), down(strip.top)),
            CSize(across(strip.Width()), down(strip.bottom) - down(strip.top))};
}

void CBitmapOutputHelper::Send(const CRect& strip) {
    const CRect to = ToDevice(strip);
    if (!output || to.Width() == 0 || to.Height() == 0)
        return;

    // Once, for StretchToDevice would copy the whole bitmap for each strip.
    if (stretchFlags & CLtBitmap::PaintWithoutAlpha && output->GetBitsPerPixel() >= 32) {
        // The output now has 24 bits, so this test fails for the strips that follow. The helper
        // owns the copy, which must live as long as output points to it.
        withoutAlpha = Kernel::MakePtr<CLtBitmap>(output->Size(), 24);
        Kernel::CopyPixels(*withoutAlpha, *output);
        output = withoutAlpha.get();
    }
    output->StretchToDevice(dc, to.left, to.top, to.Width(), to.Height(), source.x + strip.left,
                            source.y + strip.top, strip.Width(), strip.Height(), stretchFlags);
}

void CBitmapStripHelper::Output(const Key& key) {
    ForEachStrip(key, [&](const CRect& strip) { Send(ToOutput(strip)); });
}

bool CBitmapMaskHelper::CreateMask(int width, int height) {
    mask = Kernel::MakePtr<CDib>();
    return mask->Create(width, height, 1, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top) &&
           Kernel::ClearImage(*mask, PALETTEINDEX(0));
}

void CBitmapMaskHelper::Output(const Key& key) {
    if (!key.bitmap || !dc)
        return;
    CreateMask(key.bitmap->GetClipRect().Width(), key.bitmap->GetClipRect().Height());

    const TovixPixels::View bits = mask->GetView();
    TovixDC::Region         opaque{.rule = T2DFill::Winding};
    CRect                   all;
    ForEachStrip(key, [&](const CRect& strip) {
        // The mask stays in the key's coordinates, neither mirrored nor turned, while the region
        // is built from output rectangles.
        Kernel::ClearImage(bits, PALETTEINDEX(1), &strip);
        all.UnionRect(all, ToOutput(strip));
        opaque.path.Add(TovixDC::MakeBox(ToDevice(ToOutput(strip))).curves.front());
    });
    if (all.IsRectEmpty())
        return;
    // The boxes are in the context's own coordinates, as StretchToDevice takes them, and have to
    // pass through its transform before they can clip.
    opaque.path.Transform(dc->State().ToDevice());
    const int saved = dc->SaveDC();
    dc->SelectClipRgn(&opaque, RGN_AND);
    // One stretch over the full width, but only over the rows between the first and the last
    // strip. The saved state is restored afterwards, so the clip does not reach later drawing.
    Send(CRect(0, all.top, GetTurnedSize().cx, all.bottom));
    dc->RestoreDC(saved);
}

} // namespace TovixGDI
