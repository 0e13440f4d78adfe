// The loops that lay paint onto pixels. Compiled once for each kind of processor.
#pragma once

#include "platform/raster/SpanPieces.h"
#include "src/devices/BlendKernels.h"
#include "src/devices/RowLoopTable.h"

#include <utility>

namespace TovixGDI::blendrows {
namespace {

// ---- Without an alpha plane: sixteen bits a channel are enough.

// d + (s - d) weight / 256, rounded down
TOVIX_INLINE Words Step8(Words d, Words s, Words weight) { return (d * (256 - weight) + s * weight) >> 8; }

// d + (s - d) weight / 65536, rounded down
TOVIX_INLINE Words Step16(Words d, Words s, Words weight) {
    // A negative difference wraps round in 16 bits and reads as 65536 too much, so the high half
    // of its product is too large by the weight; the sign mask takes that off again. With d = 200,
    // s = 100 and weight = 16384, 65436 * 16384 >> 16 is 16359, less 16384 is -25, and the result
    // is 175.
    const Words difference = s - d;
    return d + HighProduct(difference, weight) - (Words(Shorts(difference) >> 15) & weight);
}

// d + (s - d) weight / 65025, towards d
TOVIX_INLINE Words StepExactly(Words d, Words s, Words weight) {
    // A 32-bit lane holds two channels, which are widened to floats one after the other. Both
    // halves of the weight are the same, so the low one serves for both. A difference of at most
    // 255 times 65025 stays below 2^24, so a float holds the product exactly before the division.
    const Ints   differences = Ints(s - d);
    const Floats factor      = ToFloats(Ints(weight) & 0xFFFF);
    // The shifts left and right spread the sign of the low channel over the lane; the high channel
    // needs only the arithmetic shift right.
    const Ints   low         = Truncate(ToFloats(Ints(Uints(differences) << 16) >> 16) * factor / 65025.f);
    const Ints   high        = Truncate(ToFloats(differences >> 16) * factor / 65025.f);
    // Without the mask, the sign bits of a negative low step would spill into the high channel.
    return d + Words((Uints(low) & 0xFFFF) | Uints(high) << 16);
}

// The weight must not exceed 255: the sum is then at most 255 * 255 = 65025, which still fits an
// unsigned 16-bit channel.
TOVIX_INLINE Words SumOfShares(Words d, Words s, Words weight) {
    return Floor255(d * (255 - weight) + s * weight); // rounded once, so that a colour on itself stays
}

// These two formulas take no opacity, so a full cover leaves nothing to mix and the paint can be
// stored as it is.
constexpr bool CopiesWhenFull(Formula formula) { return formula == Step || formula == Sum; }

// Mixes under a full cover, where the opacity alone is the weight. StepOpacity divides by 256 and
// so never quite reaches the paint: from 0 towards 255 with opacity 255 it gives 65025 >> 8 = 254.
// SumOfShares divides by 255 and gives 255.
template <Formula formula>
TOVIX_INLINE Words MixFull(Words d, Words s, Words opacity) {
    if (formula == StepOpacity)
        return Step8(d, s, opacity);
    return SumOfShares(d, s, opacity);
}

template <Formula formula>
TOVIX_INLINE Words MixPartial(Words d, Words s, Words cover, Words opacity) {
    // At most 65025, which fits 16 bits without a sign. Formulas without a case of their own use
    // it as a fraction of 65536.
    const Words weight = cover * opacity;
    switch (formula) {
    case Step:
        return Step8(d, s, cover);
    case Sum:
        return SumOfShares(d, s, cover);
    case SumMap:
        return StepExactly(d, s, weight);
    default:
        return Step16(d, s, weight);
    }
}

// Mixes whole pixels by splitting them into even and odd bytes, so that a byte has 16 bits to be
// multiplied in, and interleaving the halves again. The formula is a template argument, which
// keeps its choice out of the loops.
template <Formula formula>
class Mixer {
public:
    TOVIX_INLINE explicit Mixer(const Constants& constants)
        : channels(All(int(constants.channels))), setWhenFull(All(int(constants.setWhenFull))),
          setWhenMixed(All(int(constants.setWhenMixed))) {}

    // When the formula copies, the fourth byte of the paint is stored along with the rest;
    // otherwise bytes outside the channel mask stay as they were.
    TOVIX_INLINE Ints Full(Ints lower, Ints paint, Words opacity) const {
        if (CopiesWhenFull(formula))
            return paint | setWhenFull;
        return KeepOtherBytes(Interleave(MixFull<formula>(EvenBytes(lower), EvenBytes(paint), opacity),
                                         MixFull<formula>(OddBytes(lower), OddBytes(paint), opacity)),
                              lower);
    }

    // Works out the partial mix for the whole vector, then picks pixel by pixel: the full result
    // where the cover is 255, the untouched pixel where it is 0.
    TOVIX_INLINE Ints Covered(Ints lower, Ints paint, Ints cover, Words opacity) const {
        const Words covers = ForBothChannels(cover);
        Ints mixed = Interleave(MixPartial<formula>(EvenBytes(lower), EvenBytes(paint), covers, opacity),
                                MixPartial<formula>(OddBytes(lower), OddBytes(paint), covers, opacity));
        mixed      = KeepOtherBytes(mixed, lower);
        if (formula == Sum)
            mixed |= setWhenMixed;
        // Needed because a partial formula may fall short at 255: Step8 would leave 1/256 of the
        // old pixel behind.
        mixed = cover == 255 ? Full(lower, paint, opacity) : mixed;
        // This comes last, or setWhenMixed would change the fourth byte of pixels that the shape
        // does not touch.
        return cover == 0 ? lower : mixed;
    }

private:
    TOVIX_INLINE Ints KeepOtherBytes(Ints mixed, Ints lower) const {
        return (mixed & channels) | (lower & ~channels);
    }

    Ints channels, setWhenFull, setWhenMixed;
};

TOVIX_INLINE Ints LoadOr(const BYTE* bytes, BYTE otherwise, ptrdiff_t first, int count) {
    return bytes ? LoadBytes(bytes + first, count) : All(otherwise);
}

// Blends one run, picking the full or the covered loop once before it starts, so that a run
// without covers skips their arithmetic in each block.
template <Formula formula>
void BlendWithoutAlpha(const Constants& givenConstants, const BlendRun& givenRun) {
    const Constants      constants = givenConstants; // copies: a store of bytes might change the originals
    const BlendRun       run       = givenRun;
    const Mixer<formula> mixer(constants);
    const Words          oneOpacity = ForBothChannels(All(constants.opacity));

    const auto forEachBlock = [&](auto mix) TOVIX_INLINE_LAMBDA {
        ForEachBlock(run.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
            BYTE* const pixels = run.destination + 4 * first;
            Expect(pixels, run.nextRow);
            // A map takes the place of the constant opacity; the two are not multiplied.
            const Words opacity =
                run.opacities ? ForBothChannels(LoadBytes(run.opacities + first, count)) : oneOpacity;
            const Ints paint = LoadPaint(constants, run, first, count);
            StorePixels(pixels, mix(LoadPixels(pixels, count), paint, opacity, first, count), count);
        });
    };
    if (!run.covers && run.cover == 255)
        forEachBlock([&](Ints lower, Ints paint, Words opacity, ptrdiff_t, int)
                         TOVIX_INLINE_LAMBDA { return mixer.Full(lower, paint, opacity); });
    else
        forEachBlock([&](Ints lower, Ints paint, Words opacity, ptrdiff_t first, int count)
                         TOVIX_INLINE_LAMBDA {
            return mixer.Covered(lower, paint, LoadOr(run.covers, run.cover, first, count), opacity);
        });
}

// Most of a page is plain colour, in spans so short that a call for each would cost more than its pixels.
template <Formula formula>
void BlendSolidSpans(const Constants& constants, const TovixPixels::View& destination,
                     std::span<const CoverSpan> spans) {
    // Mixer, paint and opacity are the same for all the spans, so they are spread over their
    // vectors just once.
    const Mixer<formula> mixer(constants);
    const Ints           paint   = All(int(constants.colour));
    const Words          opacity = ForBothChannels(All(constants.opacity));
    BYTE* const          bits    = destination.bits;
    const ptrdiff_t      pitch   = destination.pitch;

    for (const CoverSpan span : spans) {
        BYTE* const     start        = bits + span.y * pitch + 4 * ptrdiff_t(span.x);
        const ptrdiff_t ahead        = GetWayAhead(span.length, pitch);
        const auto      forEachBlock = [&](auto mix) TOVIX_INLINE_LAMBDA {
            ForEachBlock(span.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
                Expect(start + 4 * first, ahead);
                StorePixels(start + 4 * first, mix(LoadPixels(start + 4 * first, count), first), count);
            });
        };
        if (span.covers)
            forEachBlock([&](Ints lower, ptrdiff_t first) TOVIX_INLINE_LAMBDA {
                // Loads a whole vector of covers even for a shorter last block, which is why the
                // covers must be readable beyond their end. The store is still given the true
                // count.
                return mixer.Covered(lower, paint, LoadBytes(span.covers + first, laneCount), opacity);
            });
        else if (span.cover == 255)
            forEachBlock([&](Ints lower, ptrdiff_t)
                             TOVIX_INLINE_LAMBDA { return mixer.Full(lower, paint, opacity); });
        else
            forEachBlock([&](Ints lower, ptrdiff_t) TOVIX_INLINE_LAMBDA {
                return mixer.Covered(lower, paint, All(span.cover), opacity);
            });
    }
}

// ---- With an alpha plane: straight-alpha "over"

template <int channelCount>
void BlendOverAlpha(const Constants& givenConstants, const BlendRun& givenRun) {
    const Constants constants = givenConstants;
    const BlendRun  run       = givenRun;
    for (ptrdiff_t first = 0; first < run.length; first += laneCount) {
        // This is all that remains of the run, not capped at laneCount, so the loads and stores
        // have to cope with a count larger than a vector.
        const int  count = int(run.length - first);
        const Ints alpha = Floor255(Times(LoadOr(run.covers, run.cover, first, count),
                                          LoadOr(run.opacities, constants.opacity, first, count)));
        // Leaves colours and alpha plane unwritten where the paint adds nothing.
        if (NoneOf(alpha))
            continue;

        const Ints stored     = LoadPixels(run.destination + 4 * first, count);
        const Ints lowerAlpha = LoadBytes(run.destinationAlpha + first, count);
        // The alpha of both layers together: 128 under 128 gives 128 + 127 * 128 / 255 = 191,
        // rounded down.
        const Ints united     = lowerAlpha + Floor255(Times(255 - lowerAlpha, alpha));
        const auto lower      = Unpack<channelCount>(stored);
        const auto paint      = Unpack<channelCount>(LoadPaint(constants, run, first, count));

        const auto over = [&](int i) TOVIX_INLINE_LAMBDA {
            // The old colour is scaled by its alpha, mixed with the paint, and divided by the
            // united alpha to be straight again. With lower 100 and paint 200, both at alpha 128,
            // shown is 50, sum is 31950 / 255 = 125, and the mean is 125 * 255 / 191, about 166.9.
            const Ints shown = Floor255(Times(lower[i], lowerAlpha));
            const Ints sum   = Floor255(Times(shown, 255 - alpha) + Times(paint[i], alpha));
            // United is 0 only where both alphas are 0; the 1 merely keeps that division defined,
            // as the next line then takes the lower colour.
            const Ints mean  = Quotient(Times(sum, All(255)), Max(united, All(1)));
            // Both exceptions avoid rounding losses. Paint 200 with alpha 3 on an empty pixel
            // would otherwise give sum 2 and mean 2 * 255 / 3 = 170.
            return alpha == 0 ? lower[i] : lowerAlpha == 0 ? paint[i] : Min(mean, All(255));
        };
        StorePixels(run.destination + 4 * first, Pack(EachChannel<channelCount>(over), stored), count);
        StoreBytes(run.destinationAlpha + first, united, count);
    }
}

// Multiplies the fill's alpha into the covers of the run and writes the products to the given
// buffer, which needs room for run.length bytes. Without a separate alpha plane, run.fill must be
// set, since its fourth bytes are read.
inline void WeighByFillAlpha(const BlendRun& givenRun, BYTE* covers) {
    const BlendRun run = givenRun;
    ForEachBlock(run.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
        const Ints alpha = run.fillAlpha ? LoadBytes(run.fillAlpha + first, count)
                                         : Channel(LoadPixels(run.fill + 4 * first, count), 3);
        StoreBytes(covers + first, Floor255(Times(alpha, LoadOr(run.covers, run.cover, first, count))),
                   count);
    });
}

template <Fill::BlendMode mode, int channelCount>
constexpr Kernel kernelOf = &RunKernel<mode, channelCount>;
// Normal and Erase have no kernel, so their table entries are null and must not be called.
template <int channelCount>
constexpr Kernel kernelOf<Fill::Normal, channelCount> = nullptr;
template <int channelCount>
constexpr Kernel kernelOf<Fill::Erase, channelCount> = nullptr;

// The sequences expand in rising order, so an entry's index equals the value of its Formula or
// BlendMode. The order of the initialisers has to follow the members of LoopTable.
template <int... formula, int... mode>
constexpr LoopTable MakeLoopTable(std::integer_sequence<int, formula...>,
                                  std::integer_sequence<int, mode...>) {
    return {{&BlendWithoutAlpha<Formula(formula)>...},
            {&BlendOverAlpha<3>, &BlendOverAlpha<4>},
            {{kernelOf<Fill::BlendMode(mode), 3>...}, {kernelOf<Fill::BlendMode(mode), 4>...}},
            &BlendSolidSpans<Sum>,
            &BlendSolidSpans<SumOpacity>,
            &WeighByFillAlpha};
}

// Lies in the unnamed namespace like the loops it points to, so each source file that includes
// them has instances of its own. With external linkage the linker could merge those built for
// different processors.
constexpr LoopTable loopTable = MakeLoopTable(std::make_integer_sequence<int, FormulaCount>{},
                                              std::make_integer_sequence<int, Fill::BlendFunctionCount>{});

} // namespace
} // namespace TovixGDI::blendrows
