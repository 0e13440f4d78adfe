// A kernel turns a run of paint into what a blend mode makes of it over the destination. It knows nothing of
// covers and opacities. Compiled once for each kind of processor.
#pragma once

#include "src/devices/RowBlender.h"
#include "src/pixelops/BlendFunctions.h"

namespace TovixGDI::blendrows {
namespace {

using namespace lanes;

// Here white cannot be burnt, nor black dodged.
template <Fill::BlendMode mode>
TOVIX_INLINE Ints BlendKeepingEnds(Ints backdrop, Ints source) {
    const Ints blended = BlendChannel<mode>(backdrop, source);
    if (mode == Fill::ColorBurn || mode == Fill::ColorDodge)
        return backdrop == (mode == Fill::ColorBurn ? 255 : 0) ? backdrop : blended;
    return blended;
}

template <int count>
TOVIX_INLINE Channels<count> BlueFirst(const Channels<count>& colour, bool redFirst) {
    if constexpr (count == 3)
        if (redFirst)
            return {{colour[2], colour[1], colour[0]}};
    return colour;
}

template <Fill::BlendMode mode, int count>
TOVIX_INLINE Channels<count> Blend(const Channels<count>& backdrop, const Channels<count>& source,
                                   bool redFirst) {
    if constexpr (Fill::IsSeparable(mode))
        return EachChannel<count>([&](int i) TOVIX_INLINE_LAMBDA {
            return count == 3 ? BlendKeepingEnds<mode>(backdrop[i], source[i])
                              : 255 - BlendKeepingEnds<mode>(255 - backdrop[i], 255 - source[i]);
        });
    else
        return BlueFirst(BlendNonSeparable<mode>(BlueFirst(backdrop, redFirst), BlueFirst(source, redFirst)),
                         redFirst);
}

template <int channelCount>
TOVIX_INLINE Channels<channelCount> OverPaper(const Channels<channelCount>& colour, const Ints& alpha) {
    return EachChannel<channelCount>([&](int i) TOVIX_INLINE_LAMBDA {
        return Div255(channelCount == 3 ? 255 * 255 - Times(255 - colour[i], alpha)
                                        : Times(colour[i], alpha));
    });
}

// A translucent destination is seen over paper, unless there is none, and over the background on it.
template <int channelCount>
TOVIX_INLINE Channels<channelCount> LoadBackdrop(const BlendRun& run, bool onPaper, ptrdiff_t first,
                                                 int count) {
    const auto stored = Unpack<channelCount>(LoadPixels(run.destination + 4 * first, count));
    if (!run.destinationAlpha || !onPaper)
        return stored;
    const Ints alpha = LoadBytes(run.destinationAlpha + first, count);
    if (!run.alphaBackground)
        return OverPaper(stored, alpha);
    const auto beneath = OverPaper(Unpack<channelCount>(LoadPixels(run.background + 4 * first, count)),
                                   LoadBytes(run.alphaBackground + first, count));
    return EachChannel<channelCount>([&](int i) TOVIX_INLINE_LAMBDA {
        return Div255(Times(stored[i], alpha) + Times(beneath[i], 255 - alpha));
    });
}

TOVIX_INLINE Ints LoadPaint(const Constants& constants, const BlendRun& run, ptrdiff_t first, int count) {
    return run.fill ? LoadPixels(run.fill + 4 * first, count) : All(int(constants.colour));
}

template <Fill::BlendMode mode, int channelCount>
void RunKernel(const Constants& constants, const BlendRun& run, BYTE* blended) {
    for (int first = 0; first < run.length; first += laneCount) {
        const int  count    = run.length - first;
        const Ints paint    = LoadPaint(constants, run, first, count);
        const auto backdrop = LoadBackdrop<channelCount>(run, constants.onPaper, first, count);
        const auto source   = Unpack<channelCount>(paint);
        auto       colour   = Blend<mode>(backdrop, source, constants.redFirst);
        if (!constants.onPaper) { // as far as there is anything to blend with
            const Ints alpha = LoadBytes(run.destinationAlpha + first, count);
            colour           = EachChannel<channelCount>([&](int i) TOVIX_INLINE_LAMBDA {
                return Div255(Times(colour[i], alpha) + Times(source[i], 255 - alpha));
            });
        }
        StorePixels(blended + 4 * first, Pack(colour, paint), count);
    }
}

} // namespace
} // namespace TovixGDI::blendrows
