#pragma once

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "tests/support/Pixels.h"

namespace test {

// A bitmap with the same pixels. Without a palette.
inline Kernel::CPtr<TovixGDI::CBitmap> BitmapOf(const TovixPixels::View& view) {
    const auto bitmap = Kernel::MakePtr<TovixGDI::CMemoryBitmap>(
        view.width, view.height, Describe(view.layout).bitsPerPixel, GetColourOrder(view.layout));
    Kernel::CopyPixels(*bitmap, view);
    return bitmap;
}

inline Kernel::CPtr<TovixGDI::CBitmap> BitmapOf(TovixPixels::Layout layout, const Words& words,
                                                int rows = 1) {
    return BitmapOf(Picture(layout, words, rows));
}

// A render target that starts with every byte 0, and whose alpha counts
class Sheet : public TovixGDI::BitmapRenderTarget {
public:
    Sheet(int width, int height, bool inks = false) {
        Attach(
            BitmapOf(Blank(inks ? TovixPixels::Layout::Cmyka40 : TovixPixels::Layout::Bgr32, width, height)),
            TovixGDI::BitmapRenderBlendFormat::Alpha);
    }

    TovixPixels::View GetView() { return GetBitmap()->GetView(); }
    Words             GetWords() { return WordsOf(GetView()); } // 0xAARRGGBB or 0xAAKKYYMMCC

    using BitmapRenderTarget::RasterizeBitmap;
};

} // namespace test
