// A picture reduced to palettes

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/PixelOperations.h>

namespace sheet {

void DrawDithering(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Dithering",
                                    u"One computed picture in ever fewer colours, by Floyd–Steinberg");
    const auto  cells = Split(body, 4, 1, 16 * pixel);

    const CRect first    = DrawCaption(page, cells[0], u"24 bits a pixel");
    const auto  original = MakeLandscape(InPixels(first));
    page.DrawBitmap(original.get(), first);

    constexpr RGBQUAD blackAndWhite[] = {TovixPixels::ToQuad(RGB(0, 0, 0)), TovixPixels::ToQuad(white)};
    const struct {
        CString        caption;
        int            bitsPerPixel;
        const RGBQUAD* palette; // null: chosen from the picture
    } reductions[] = {
        {u"256 colours of its own", 8, nullptr},
        {u"16 colours of its own", 4, nullptr},
        {u"2 colours, black and white", 1, blackAndWhite},
    };
    // Cell 0 holds the original, so the reductions start at cell 1. Their number plus one must not
    // exceed the number of cells in the Split above.
    for (size_t next = 1; const auto& reduction : reductions) {
        const CRect box    = DrawCaption(page, cells[next++], reduction.caption);
        // SetColourDepth changes a picture in place, so each reduction works on a clone. All of
        // them therefore start from the full 24 bits, and the errors of one palette do not reach
        // the next.
        const auto  reduce = [&] {
            const auto picture = original->Clone();
            // The palette has to suit the depth: one bit indexes two entries, which is what
            // blackAndWhite holds.
            Require(picture->SetColourDepth(reduction.bitsPerPixel, reduction.palette,
                                             int(DitherMode::FloydSteinberg)),
                     "a picture could not be dithered");
            return picture;
        };
        page.DrawBitmap(Once(box, reduce).get(), box);
    }
}

} // namespace sheet
