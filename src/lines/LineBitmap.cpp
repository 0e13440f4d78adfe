/*
 * Provides the bitmaps into which lines are painted, limited to what can show, and merges those of
 * several paths before they reach the page. PlaceOrGather decides: with a GatheredPaint set on the
 * renderer a bitmap waits there until Place, otherwise it is placed at once.
 */
#include "src/lines/LineBitmap.h"

namespace TovixGDI {
namespace {

CRect GetVisiblePart(const IDrawingLineRenderer& renderer, const T2DDblRect& box) {
    CRect rect = box.RoundOut();
    rect.InflateRect(1, 1); // soft edges
    return renderer.ApplyClipping(rect) ? rect : CRect();
}

} // namespace

LineBitmap::LineBitmap(const IDrawingLineRenderer& renderer, const T2DDblRect& box, bool mask)
    : LineBitmap(GetVisiblePart(renderer, box), mask) {}

LineBitmap::LineBitmap(const CRect& area, bool mask) : rect(area) {
    // An empty area leaves bitmap null, which is what operator bool reports.
    if (rect.IsRectEmpty())
        return;
    bitmap = Kernel::MakePtr<CMemoryBitmap>();
    if (!bitmap->Create(rect.Width(), rect.Height(), mask ? 8 : 32,
                        mask ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr))
        throw std::bad_alloc();
}

void LineBitmap::Fade(BYTE opacity) const {
    if (opacity == 255)
        return;
    const TovixPixels::View view = *bitmap;
    // Changes only the fourth byte of each pixel, so the bitmap must be 32 bits deep. Adding 127
    // rounds to the nearest: alpha 200 at opacity 128 gives 25727 / 255 = 100.
    for (int y = 0; y < view.height; ++y)
        for (BYTE *alpha = view.Row(y) + 3, *end = alpha + size_t(4) * view.width; alpha < end; alpha += 4)
            *alpha = BYTE((*alpha * opacity + 127) / 255);
}

void PlaceMask(IDrawingLineRenderer& renderer, const LineBitmap& mask, COutlineGenerator& outline) {
    renderer.DrawBitmap(mask.bitmap.get(), &outline, mask.rect);
}

void GatheredPaint::Add(const LineBitmap& painted, PlaceLine how) {
    const auto area = [](const CRect& rect) { return int64_t(rect.Width()) * rect.Height(); };
    place           = how;
    box             = parts.empty() ? painted.rect : CRect(TCRect(box) |= painted.rect);
    pixels += area(painted.rect);
    parts.push_back(painted);
    // Merging early bounds the memory. Two parts that fill the same 100 x 100 box stay as they
    // are, with 20000 pixels, but a third makes 30000 and leaves one bitmap of 10000. Small parts
    // far apart stay separate.
    if (parts.size() > 1 && pixels > 2 * area(box)) {
        Merge();
        pixels = area(box);
    }
}

void GatheredPaint::Merge() {
    const LineBitmap all(box, parts.front().IsMask());
    for (const LineBitmap& part : parts) {
        // v runs against y: the top corners get v = 1, the bottom ones 0.
        const auto corner = [&](int x, int y) {
            return Texture::CVertex{.u    = float(x),
                                    .v    = float(1 - y),
                                    .x    = float(x ? part.rect.right : part.rect.left),
                                    .y    = float(y ? part.rect.bottom : part.rect.top),
                                    .edge = 0};
        };
        const Texture::CPolygon whole{{corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1)}, 4};
        const TovixPixels::View source = *part.bitmap;
        Texture::Draw(*all.bitmap, nullptr, {&whole, 1}, &source,
                      {.sampler = Texture::Nearest, .mode = Texture::Mode::Ink, .origin = box.TopLeft()});
    }
    parts = {all};
}

void GatheredPaint::Place(IDrawingLineRenderer& renderer) {
    if (parts.size() > 1)
        Merge();
    // Emptied before the call, so that nothing stays behind for the next object if placing throws.
    const std::vector<LineBitmap> placed = std::exchange(parts, {});
    pixels                               = 0;
    if (placed.empty())
        return;
    // The outlines of the single paths were not kept, so a new one is made from the merged box.
    COutlineGeneratorPressure outline(placed.front().rect);
    place(renderer, placed.front(), outline);
}

void PlaceOrGather(IDrawingLineRenderer& renderer, const LineBitmap& painted, COutlineGenerator& outline,
                   PlaceLine place) {
    if (GatheredPaint* const others = renderer.GetGatheredPaint())
        others->Add(painted, place);
    else
        place(renderer, painted, outline);
}

} // namespace TovixGDI
