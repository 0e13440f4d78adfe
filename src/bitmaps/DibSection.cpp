/*
 * Gives a DIB a device context that draws straight into its pixels. The context is made at the
 * first GetBitmapDC and then kept. When the store changes, ExchangeStore selects the new one into
 * it, so a CDC that a caller got earlier follows the pixels.
 */
#include "src/bitmaps/DibSection.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/objects/Archive.h"

#include <cstring>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CDibSection, CDib::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CAlphaDibSection, CDibSection::GetThisClass(), 10)

CDibSection::CDibSection()  = default;
CDibSection::~CDibSection() = default;

CDibSection::CDibSection(const CDibSection& other) : IPropHandler(), CDib(other) {}

// A device draws here, so eight bits a pixel are plain greys and no ink plate.
bool CDibSection::Create(int width, int height, int bitsPerPixel, Order order, Origin origin) {
    Detach();
    if (!Allocate(width, height, bitsPerPixel, order, origin, 4))
        return false;
    // Bytes of 0xFF are white in grey and RGB but full ink in CMYK, so ink stores stay as
    // allocated.
    if (!IsCMYK() && !IsKYMC())
        std::memset(GetBits(), 0xFF, GetTotalBytes());
    return true;
}

HBITMAP CDibSection::ExchangeStore(HBITMAP next) {
    // This comes first because the call below moves the handle away.
    if (context)
        context->SelectBitmap(next);
    return CDib::ExchangeStore(std::move(next));
}

CDC* CDibSection::GetBitmapDC() {
    if (!TC_VERIFY(Shape()))
        return nullptr;
    if (!context)
        context = std::make_unique<CDC>(GetHBITMAP());
    return context.get();
}

void CDibSection::SetData(BYTE* bits) {
    if (!TC_VERIFY(Shape() && bits))
        return;
    const auto moved =
        std::make_shared<TovixPixels::PixelStore>(*Shape()); // shares the old block, should it be that
    moved->bits = bits;
    ExchangeStore(moved);
}

} // namespace TovixGDI
