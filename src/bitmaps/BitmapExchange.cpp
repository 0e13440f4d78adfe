/*
 * Copies pixels between CLtBitmap and the device contexts' CBitmap, so that neither result shares
 * memory with its source.
 */
#include "src/bitmaps/BitmapExchange.h"

#include "platform/gdi/Objects.h"
#include "platform/pixels/PixelServices.h"

namespace TovixGDI {

std::unique_ptr<TovixDC::CBitmap> LtToWinBitmap(const CLtBitmap* bitmap) {
    HBITMAP copy = bitmap ? bitmap->CreateAsHBITMAP() : nullptr;
    if (!copy)
        return nullptr;
    auto result = std::make_unique<TovixDC::CBitmap>();
    result->Attach(std::move(copy));
    return result;
}

Kernel::CPtr<CLtBitmap> WinToLtBitmap(const TovixDC::CBitmap* bitmap) {
    if (!bitmap || !bitmap->data)
        return nullptr;
    // The target is created without a fill because CopyPixels overwrites it whole. Its 24 bits
    // have no room for alpha, so transparency is lost on this way.
    const TovixPixels::View from   = *bitmap->data;
    const auto              result = Kernel::MakePtr<CLtBitmap>();
    if (!result->CreateNoFill(from.width, from.height, 24, Kernel::ColourOrder::Bgr,
                              Kernel::BitmapOrigin::Top))
        return nullptr;
    return Kernel::CopyPixels(*result, from) ? result : nullptr;
}

} // namespace TovixGDI
