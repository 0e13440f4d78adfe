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
    for (int y = 0; y < view.height; ++y)
        for (BYTE *alpha = view.Row(y) + 3, *end = alpha + size_t(4) * view.width; alpha < end; alpha += 4)
            *alpha = BYTE((*alpha * opacity + 127) / 255);
}

} // namespace TovixGDI
