// Pictures, which come row by row, and stencils
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourSpaceTransform.h"
#include "src/eps/EPSDriver.h"
#include "src/fills/FillSolid.h"
#include "src/render/BorrowingSessions.h"
#include "src/render/Sessions.h"

#include <algorithm>

namespace TovixGDI {

using Kernel::BitmapOrigin::Top;
using Kernel::ColourOrder::Bgr;

int EPSDriver::doImgStr(const PSDVIMGS* block) {
    // The product is taken in 64 bits and clamped, so huge values cannot wrap round to a plausible
    // depth. Three components of 8 bits give 24.
    imageDepth = Clamp<int>(int64_t(block->bitsPerComponent) * block->components);
    imageRow   = 0;
    PSDVCOLOUR ink{};
    ink.ink         = block->ink;
    imageColour     = block->ink ? GetColour(ink, cmyk) : nullptr;
    imageOverprints = block->overprints;
    // The pixel points (0, 0), (width, 0) and (0, height) go to the three corners, so doImgEnd can
    // draw the picture as a plain rectangle of pixels.
    imageTransform.Set({0, 0}, {double(block->width), 0}, {0, double(block->height)}, block->corners[0],
                       block->corners[1], block->corners[2]);

    bool created;
    // An ink bitmap has 32 bits whatever the rows have. imageDepth stays the depth of the rows,
    // and doImgRow compares the two.
    if (cmyk) {
        image   = Kernel::MakePtr<CCMYKBitmap>();
        created = image->CreateNoFill(block->width, block->height, 32, Kernel::ColourOrder::Cmyk, Top);
    } else {
        constexpr RGBQUAD whiteAndBlack[] = {{255, 255, 255, 0}, {0, 0, 0, 0}};
        const auto        bitmap          = Kernel::MakePtr<CLtBitmap>();
        created =
            imageDepth > 0 && bitmap->CreateNoFill(block->width, block->height, imageDepth,
                                                   imageDepth == 1 ? whiteAndBlack : nullptr, 0, Bgr, Top);
        image = bitmap;
    }
    if (created)
        image->Clear(cmyk ? 0 : 0xFFFFFFFF); // for the rows that never come
    else
        image = nullptr;
    return 0;
}

// imageRow advances before the row's length is checked, so a row that is too short leaves its line
// as cleared and the next ones keep their places. Rows beyond the height are ignored.
int EPSDriver::doImgRow(const PSDVIMGR* block) {
    if (!image || imageRow >= image->Height())
        return 0;
    const TovixPixels::View view  = image->GetView();
    BYTE* const             row   = view.Row(imageRow++);
    const size_t            bytes = (size_t(view.width) * imageDepth + 7) / 8;
    if (imageDepth < 1 || block->row.size() < bytes)
        return 0;

    // Grey rows go into the fourth byte, the black ink, while the other three stay 0 from
    // doImgStr. Light becomes ink by inversion: 255 gives 0, and 0 gives 255.
    if (cmyk && imageDepth == 8) {
        for (size_t x = 0; x < bytes; ++x)
            row[4 * x + 3] = BYTE(255 - block->row[x]);
    } else if (imageDepth == image->GetBitsPerPixel()) {
        // Rows of 24 bits come red first but the bitmap is Bgr, so the outer bytes of each pixel
        // change places. A depth that matches neither branch leaves the row as cleared.
        std::copy_n(block->row.begin(), bytes, row);
        for (size_t at = 0; imageDepth == 24 && at < bytes; at += 3)
            std::swap(row[at], row[at + 2]);
    }
    return 0;
}

int EPSDriver::doImgEnd() {
    if (const Kernel::CPtr<CBitmap> picture = std::move(image); picture && context) {
        const CTransformSession placed(context.get(), imageTransform);
        const CRect             whole(CPoint(), picture->Size());
        CFillNone               multiplied;
        multiplied.SetBlendMode(Fill::Multiply);
        const CGDIBrush     overprinting(&multiplied, nullptr);
        const BorrowedBrush brush(context.get(), imageOverprints ? &overprinting : context->CurrentBrush());
        if (!imageColour)
            DrawBitmap(picture.get(), whole);
        else {
            // The pixels are amounts of the spot colour here, so they go to the context directly.
            // The driver's own DrawBitmap would run them through colourTransform first.
            context->PushReColour(imageColour.get());
            context->DrawBitmap(picture.get(), whole);
            context->PopReColour();
        }
    }
    return 0;
}

int EPSDriver::doGlyph(const PSDVGLYPH* block) {
    const RGBQUAD colours[] = {{192, 192, 192, 0},
                               {BYTE(block->blue), BYTE(block->green), BYTE(block->red), 0}};
    CLtBitmap     stencil;
    // Compared in 64 bits, so that large sides cannot overflow and pass the test; the subspans
    // below rely on it.
    if (int64_t(block->width) * block->height > int64_t(block->inked.size()) ||
        !stencil.CreateNoFill(block->width, block->height, 8, colours, 2, Bgr, Top))
        return 0;
    const TovixPixels::View view = stencil.GetView();
    for (int y = 0; y < view.height; ++y)
        std::ranges::transform(block->inked.subspan(size_t(y) * view.width, view.width), view.Row(y),
                               [](BYTE inked) { return inked != 0; });
    stencil.SetTransparentColour(PALETTEINDEX(0));

    // The height counts towards smaller y and is negated, with saturation because the negative of
    // the smallest int does not fit. With y = 100 and a height of 20 the edges are 100 and 80,
    // which NormalizeRect swaps.
    CRect rect(CPoint(block->x, block->y),
               CSize(block->deviceWidth, SaturatedDifference(0, block->deviceHeight)));
    rect.NormalizeRect();
    DrawBitmap(&stencil, rect);
    return 0;
}

void EPSDriver::DrawBitmap(CBitmap* bitmap, const CRect& rect) {
    if (!context)
        return;
    // With a palette the pixels are indices, so converting the entries is enough. An entry whose
    // conversion fails keeps its colour.
    if (colourTransform && bitmap->GetPaletteSize() > 0) {
        for (RGBQUAD& entry : std::span(bitmap->GetPalette(), bitmap->GetPaletteSize()))
            if (DWORD result; CColourSpaceTransform::TransformColour(
                    colourTransform, TovixPixels::ToColour(entry), &result, COLOR_RGB, COLOR_RGB))
                entry = TovixPixels::ToQuad(result);
    } else if (colourTransform) {
        CColourSpaceTransform::TransformPixels(colourTransform, *bitmap, *bitmap);
    }
    context->DrawBitmap(bitmap, rect);
}

} // namespace TovixGDI
