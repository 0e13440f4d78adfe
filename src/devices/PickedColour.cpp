/*
 * Finds what the colours on a pixel look like together by blending them onto a bitmap of one
 * pixel. The public methods choose the colour space and read the result back; Blend lays down the
 * paper, the background and then the layers from the lowest up. Copies are deep, so stacks share
 * no colours.
 */
#include "src/devices/PickedColour.h"

#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/devices/Blend.h"

#include <cstring>

namespace TovixGDI {

CPickedColour& CPickedColour::operator=(const CPickedColour& other) {
    colour   = other.colour ? other.colour->Clone() : nullptr;
    opacity  = other.opacity;
    coverage = other.coverage;
    return *this;
}

CPickedColourStack& CPickedColourStack::operator=(const CPickedColourStack& other) {
    // Clear would empty the source as well if both were the same stack.
    if (&other == this)
        return *this;
    Clear();
    for (const auto& layer : other.layers)
        layers.push_back(std::make_unique<CPickedColour>(*layer));
    if (other.background)
        SetBackgroundColour(*other.background);
    return *this;
}

void CPickedColourStack::Add(CPickedColour* owned) {
    // Null is never stored, so the other methods use layers unchecked. The colour within a layer
    // may still be null.
    if (std::unique_ptr<CPickedColour> layer{owned})
        layers.push_back(std::move(layer));
}

void CPickedColourStack::Clear() {
    layers.clear();
    background = nullptr;
}

DWORD CPickedColourStack::Blend(CBitmap& pixel, BYTE paper) const {
    const CRect   all(0, 0, 1, 1);
    CMemoryBitmap mask(1, 1, 8, Kernel::ColourOrder::Bgr);
    const auto    lay = [&](const CColour* colour, BYTE opacity, BYTE coverage) {
        *mask.GetView().bits = coverage;
        if (colour)
            BlendColourWithMask(pixel, *colour, opacity, mask, nullptr, all, all, Fill::Normal);
    };
    DWORD word;
    // In light 255 is white, while in inks 0 is bare paper.
    std::memset(pixel.GetView().bits, paper, sizeof word);
    lay(background.get(), 255, 255);
    for (const auto& layer : layers)
        lay(layer->GetColour(), layer->GetOpacity(), layer->GetCoverage());
    std::memcpy(&word, pixel.GetView().bits, sizeof word);
    return word;
}

std::unique_ptr<CColour> CPickedColourStack::GetBlendedRGB() const {
    CLtBitmap pixel(1, 1, 32, Kernel::ColourOrder::Bgr, false);
    // The bitmap has blue in its lowest byte and the colour wants red there: pure red is read as
    // 0xFF0000 and becomes 0x0000FF.
    return std::make_unique<CRGBColour>(SwapRedAndBlue(Blend(pixel, 255) & 0xFFFFFF));
}

std::unique_ptr<CColour> CPickedColourStack::GetBlendedCMYK() const {
    CCMYKBitmap pixel(1, 1, 32);
    // Cyan comes first in memory, thus lowest in the word, but belongs in the highest byte:
    // 0x000000FF becomes 0xFF000000.
    return std::make_unique<CCMYKColour>(__builtin_bswap32(Blend(pixel, 0)));
}

std::unique_ptr<CColour> CPickedColourStack::GetBlended() const {
    if (layers.empty())
        return background ? background->Clone() : std::make_unique<CCMYKColour>();
    const CPickedColour& top    = *layers.back();
    const CColour* const colour = top.GetColour();
    if (colour && top.GetOpacity() == 255 && top.GetCoverage() == 255)
        return colour->Clone();
    return colour && colour->IsCMYKPreferred() ? GetBlendedCMYK() : GetBlendedRGB();
}

} // namespace TovixGDI
