#pragma once

#include "platform/base/Processor.h"
#include "platform/pixels/View.h"

#include <algorithm>

// Most conversions only move bytes, and a vector unit does that for several pixels in one instruction.

namespace TovixPixels {

// Where a layout with whole bytes for each channel keeps them, counted in channels
struct ChannelPlaces {
    int count    = 0;  // 0: palettes and 5-6-5
    int bytes    = 1;  // of each
    int place[4] = {}; // of red, green, blue and alpha; -1: none
};

constexpr ChannelPlaces GetChannelPlaces(Layout layout) {
    const LayoutInfo& info  = Describe(layout);
    const int         count = info.bitsPerPixel / info.bitsPerChannel, bytes = info.bitsPerChannel / 8;
    const int         alpha = info.alpha && layout != Layout::Cmyk32A8 ? count - 1 : -1;
    if (info.model == Model::Grey)
        return {count, bytes, {0, 0, 0, alpha}};
    if (count < 3)
        return {};
    return info.model == Model::Bgr ? ChannelPlaces{count, bytes, {2, 1, 0, alpha}}
                                    : ChannelPlaces{count, bytes, {0, 1, 2, alpha}};
}

// Sixteen bytes of the target out of sixteen of the source
struct Shuffle {
    static constexpr BYTE zero = 0x80;

    int  toSize = 0, fromSize = 0; // bytes of a pixel
    int  pixels     = 0;           // in sixteen bytes; 0: moving bytes does not do it
    BYTE source[16] = {};
    BYTE fill[16]   = {}; // ORed in
};

// Channels widen by a low byte of 0 and narrow to their high byte. Opaque: alpha is full instead of copied.
constexpr Shuffle PlanShuffle(Layout toLayout, Layout fromLayout, bool opaque) {
    const ChannelPlaces to = GetChannelPlaces(toLayout), from = GetChannelPlaces(fromLayout);
    const bool          needsMean =
        Describe(toLayout).model == Model::Grey && Describe(fromLayout).model != Model::Grey;
    if (!to.count || !from.count || IsInk(toLayout) || IsInk(fromLayout) || needsMean)
        return {};

    Shuffle plan{to.count * to.bytes, from.count * from.bytes};
    plan.pixels = std::min(16 / plan.toSize, 16 / plan.fromSize);
    std::ranges::fill(plan.source, Shuffle::zero);
    for (int pixel = 0; pixel < plan.pixels; ++pixel)
        for (int channel = 0; channel < 4 && to.place[channel] >= 0; ++channel)
            for (int fromTop = 1; fromTop <= to.bytes; ++fromTop) {
                const int at = pixel * plan.toSize + (to.place[channel] + 1) * to.bytes - fromTop;
                if (channel == 3 && opaque)
                    plan.fill[at] = 0xFF;
                else if (from.place[channel] >= 0 && fromTop <= from.bytes)
                    plan.source[at] =
                        BYTE(pixel * plan.fromSize + (from.place[channel] + 1) * from.bytes - fromTop);
            }
    return plan;
}

int ShuffleAvx2(const Shuffle&, BYTE* to, const BYTE* from, int count);

// Does as many of the first pixels as the processor can do fast, and says how many. The rows are apart.
inline int ShuffleSome([[maybe_unused]] const Shuffle& plan, [[maybe_unused]] void* to,
                       [[maybe_unused]] const void* from, [[maybe_unused]] int count) {
#ifdef __x86_64__
    if (plan.pixels && count >= 16 && UseAvx2())
        return ShuffleAvx2(plan, static_cast<BYTE*>(to), static_cast<const BYTE*>(from), count);
#endif
    return 0;
}

} // namespace TovixPixels
