#include "src/bitmaps/FullCopy.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/MemoryBitmap.h"

namespace TovixGDI {

Kernel::CPtr<const CBitmap> MakeFullCopy(const CBitmap& bitmap) {
    Kernel::CPtr<const CBitmap> copy = bitmap.Clone();
    if (!copy)
        throw std::bad_alloc();

    // The clone of a section or of a grey bitmap comes without its alpha.
    const pixels::View original = bitmap.GetSourceView();
    if (!original.HasTransparency() || copy->GetSourceView().HasTransparency())
        return copy;
    const auto withAlpha =
        Kernel::MakePtr<CMemoryBitmap>(original.width, original.height, 32, Kernel::ColourOrder::Bgr);
    Kernel::CopyPixels(*withAlpha, original);
    return withAlpha;
}

} // namespace TovixGDI
