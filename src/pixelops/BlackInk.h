// Without accurate black, colours with more than 90 % of black ink are shown darker, down to pure black.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

// The percentage of its light that a colour keeps under a percentage of black ink
constexpr unsigned LightUnderBlackInk(int blackPercent) {
    constexpr BYTE above90[] = {98, 96, 93, 90, 85, 79, 70, 55, 34, 0};
    return blackPercent <= 90 ? 100 : blackPercent >= 100 ? 0 : above90[blackPercent - 91];
}

constexpr int BlackInkPercent(BYTE black) { return black * 100 / 255; }

// The three low bytes; the highest stays.
constexpr DWORD ScaleRGBForBlackInk(int blackPercent, DWORD colour) {
    const unsigned light = LightUnderBlackInk(blackPercent);
    return (colour & 0xFF000000) | RGB((colour & 255) * light / 100, (colour >> 8 & 255) * light / 100,
                                       (colour >> 16 & 255) * light / 100);
}

// Four channels of 16 bits; one that is darkened keeps high bytes only.
void ScaleColour64ForBlackInk(int blackPercent, uint64_t& colour);

// Darkens the target, which was filled from that rectangle of the source, by the source's fourth byte.
bool ScaleBitmapForBlackInk(const TovixPixels::View& to, const TovixPixels::View& source,
                            const CRect* = nullptr);

} // namespace TovixGDI
