/*
 * Translates between the pixels of a plate and the bitmap that shows it. TakeOver belongs before a
 * paint and carries foreign changes from the bitmap to the plate; Show belongs after it and
 * rewrites the bitmap. Both get their mapping from WithShown, and must, since TakeOver recognises
 * a change by comparing the bitmap with what Show would have written.
 */
#include "src/devices/PlateSurface.h"

#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelStore.h"
#include "src/colour/DrawMode.h"

#include <cstring>

namespace TovixGDI {
namespace {

constexpr DWORD everyByte = 0x01010101, noAlpha = 0xFFFFFF;

DWORD LoadPixel(const BYTE* pixels, int index) {
    DWORD pixel;
    std::memcpy(&pixel, pixels + 4 * ptrdiff_t(index), 4);
    return pixel;
}

void StorePixel(BYTE* pixels, int index, DWORD pixel) {
    std::memcpy(pixels + 4 * ptrdiff_t(index), &pixel, 4);
}

BYTE ByteOf(DWORD pixel, int number) { return BYTE(pixel >> 8 * number); }

// The ink that a pixel of the bitmap stands for, if it is no plate's
BYTE StrengthOf(DWORD shown, bool inInks) {
    return inInks ? BYTE(TovixPixels::StrengthOf(ByteOf(shown, 0), ByteOf(shown, 1), ByteOf(shown, 2),
                                                 ByteOf(shown, 3)))
                  : BYTE(255 - Kernel::GreyLevel(ByteOf(shown, 2), ByteOf(shown, 1), ByteOf(shown, 0)));
}

} // namespace

PlateSurface::PlateSurface(const CDrawMode& mode, CSize size)
    : mode(mode), size(size), inInks(mode.CanSeparate()) {
    // For magenta, 0xFF000000 yields no ink and 0x00FF0000 does, so the shift stops at 8, the
    // second byte of a pixel. Black is what remains at 24, untested.
    while (inInks && shift < 24 && mode.GetInk(0xFF000000u >> shift) == 0)
        shift += 8; // a pixel has cyan in its first byte, and a KYMC word in its last
}

bool PlateSurface::IsNeeded(const CDrawMode* mode, bool onInks) {
    return mode && (mode->CanSeparate() || (onInks && mode->IsSpot()));
}

const Plane& PlateSurface::GetPixels() const {
    // Several threads may ask first, and one makes the plane. If that throws, the next call tries
    // again.
    std::call_once(made, [this] {
        const auto store = TovixPixels::PixelStore::Make(
            size.cx, size.cy, inInks ? TovixPixels::Layout::Cmyk32 : TovixPixels::Layout::Bgr32);
        if (!store)
            throw std::bad_alloc();
        plane = Plane(*store, CPoint());
    });
    return plane;
}

// use(a function that answers what the bitmap shows of a pixel), compiled for each case: it runs for every
// pixel.
template <class Use>
void PlateSurface::WithShown(bool shownInInks, Use use) const {
    const int number = shift;
    // Multiplying by `everyByte` repeats a byte four times. Ink of 0x40 shows as 0x40404040 in
    // inks, and inverted with a full fourth byte, 0xFFBFBFBF, in light.
    if (inInks && shownInInks)
        use([=](DWORD pixel) { return BYTE(pixel >> number) * everyByte; });
    else if (inInks)
        use([=](DWORD pixel) { return ~(BYTE(pixel >> number) * everyByte) | ~noAlpha; });
    else if (shownInInks)
        use([](DWORD pixel) { return BYTE(~pixel) * everyByte; });
    else
        use([](DWORD pixel) { return BYTE(pixel) * everyByte | ~noAlpha; });
}

void PlateSurface::TakeOver(BYTE* pixels, const BYTE* shown, bool shownInInks, int length) const {
    // The fourth byte of a bitmap in light has no colour, so a difference there is no change.
    const DWORD counts  = shownInInks ? ~0u : noAlpha;
    DWORD       changes = 0;
    WithShown(shownInInks, [&](auto show) {
        for (int i = 0; i < length; ++i)
            changes |= LoadPixel(shown, i) ^ show(LoadPixel(pixels, i));
    });
    if ((changes & counts) == 0) // as a rule
        return;
    WithShown(shownInInks, [&](auto show) {
        for (int i = 0; i < length; ++i) {
            const DWORD now = LoadPixel(shown, i);
            // Unchanged pixels must be left alone: the bitmap shows just one ink, and reading it
            // back would lose the others.
            if (((now ^ show(LoadPixel(pixels, i))) & counts) == 0)
                continue;
            // In light, a grey level of 0xBF means ink of 0x40. It goes into all four bytes of an
            // ink plate, so the plate's own ink has it wherever `shift` points, and it shows as
            // 0xBF again.
            const BYTE ink = StrengthOf(now, shownInInks);
            StorePixel(pixels, i,
                       !inInks       ? DWORD(255 - ink) * everyByte
                       : shownInInks ? now
                                     : ink * everyByte);
        }
    });
}

void PlateSurface::Show(const BYTE* pixels, BYTE* __restrict shown, bool shownInInks, int length) const {
    WithShown(shownInInks, [&](auto show) {
        for (int i = 0; i < length; ++i)
            StorePixel(shown, i, show(LoadPixel(pixels, i)));
    });
}

} // namespace TovixGDI
