// The one frame of all span functions: weigh the source, knock out, blend, lay over.
// Compiled once for each kind of processor.
#pragma once

#include "platform/raster/SpanPieces.h"
#include "src/rendertarget/blend/PixelAccess.h"
#include "src/rendertarget/blend/SpanRule.h"

#ifdef __AVX2__
#include "src/rendertarget/blend/OpaqueInks.h"
#endif

#include <utility>

namespace TovixGDI::spans {
namespace {

// Inks are blended as the light that they leave, and products of them are truncated. Overlay and HardLight
// work on the inks as they are.
template <Fill::BlendMode mode>
TOVIX_INLINE Ints BlendInk(Ints backdrop, Ints source) {
    // Multiply of the inks 100 and 50: the lights are 155 and 205, their product 31775 is
    // truncated to 124, and the ink is 131. Rounding would give 130.
    const Ints backdropLight = 255 - backdrop;
    const Ints sourceLight   = 255 - source;
    const Ints product       = Times(backdropLight, sourceLight);
    switch (mode) {
    case Fill::Overlay:
    case Fill::HardLight:
        return BlendChannel<mode>(backdrop, source);
    case Fill::Multiply:
        return 255 - Floor255(product);
    case Fill::Screen:
        return 255 - (backdropLight + sourceLight - Floor255(product));
    case Fill::Exclusion:
        return 255 - (backdropLight + sourceLight - Floor255(2 * product));
    default:
        return 255 - BlendChannel<mode>(backdropLight, sourceLight);
    }
}

// The number of channels tells the kind of colour: four are inks, three are light. Non-separable
// modes need all channels at once and so cannot go through EachChannel.
template <Fill::BlendMode mode, int count>
TOVIX_INLINE Channels<count> Blend(const Channels<count>& backdrop, const Channels<count>& source) {
    if constexpr (Fill::IsSeparable(mode))
        return EachChannel<count>([&](int i) TOVIX_INLINE_LAMBDA {
            return count == 4 ? BlendInk<mode>(backdrop[i], source[i])
                              : BlendChannel<mode>(backdrop[i], source[i]);
        });
    else
        return BlendNonSeparable<mode>(backdrop, source);
}

// 255 times the way from one value to another
TOVIX_INLINE Ints WeightedSum(Ints from, Ints to, Ints weight) {
    // Left undivided, so that LayOver can multiply by a further alpha before it loses any
    // precision. With weights from 0 to 255 the sum is at most 65025.
    return Times(from, 255 - weight) + Times(to, weight);
}

// From 200 to 100 with weight 51: 200 * 204 + 100 * 51 = 45900, which is 180.
template <int count>
TOVIX_INLINE Channels<count> Mix(const Channels<count>& from, const Channels<count>& to, Ints weight) {
    return EachChannel<count>(
        [&](int i) TOVIX_INLINE_LAMBDA { return Div255(WeightedSum(from[i], to[i], weight)); });
}

// The source, of that alpha and blended to that colour, over the lower pixels (ISO 32000-1, 11.3.6)
template <bool normal, int count>
TOVIX_INLINE Pixels<count> LayOver(const Pixels<count>& lower, const Channels<count>& source,
                                   const Channels<count>& blended, Ints alpha) {
    const Channels<count> overOpaque = Mix(lower.colour, blended, alpha);
    // Over opaque pixels the result stays opaque and the slow divisions are spared.
    if (NoneOf(lower.alpha != 255))
        return {overOpaque, lower.alpha};

    // The union of both alphas: 128 and 128 give 256 - 64 = 192. At least 1 goes into the divisor,
    // for pixels where both are 0.
    const Ints   united  = lower.alpha + alpha - Div255(Times(lower.alpha, alpha));
    const Floats divisor = ToFloats(normal ? Max(united, All(1)) : Times(Max(united, All(1)), All(255)));
    const auto   mean    = [&](int i) TOVIX_INLINE_LAMBDA {
        // For Normal, colour 200 over 100, both of alpha 128, is (200 * 128 + 100 * 64) / 192,
        // truncated to 166. Otherwise the blended colour counts as far as the lower pixel is there
        // and the source's own colour for the rest, which brings in a second factor of 255, as in
        // the divisor.
        const Floats sum =
            normal ? ToFloats(Times(source[i], alpha) + Times(lower.colour[i], united - alpha))
                        : ToFloats(WeightedSum(lower.colour[i], blended[i], alpha)) * ToFloats(lower.alpha) +
                         ToFloats(Times(source[i], alpha)) * ToFloats(255 - lower.alpha);
        // Lanes over opaque pixels take the rounded value even if a neighbour is translucent, so a
        // pixel does not depend on its block. The limit is needed as `united` is rounded: alphas
        // of 3 and 43 unite to 45 instead of 45.49, and white blended to white would come to 257.
        return lower.alpha == 255 ? overOpaque[i] : Min(Truncate(sum / divisor), All(255));
    };
    return {EachChannel<count>(mean), united};
}

// For a colour that is its own blend result, as in Normal or when whole groups are laid over one
// another.
template <int count>
TOVIX_INLINE Pixels<count> LayOver(const Pixels<count>& lower, const Channels<count>& source, Ints alpha) {
    return LayOver<true>(lower, source, source, alpha);
}

// In a knockout group the source takes the place of what its shape has taken away (ISO 32000-1, 11.4.6).
template <int count>
TOVIX_INLINE Pixels<count> Replace(const Pixels<count>& lower, const Channels<count>& source, Ints alpha) {
    // Composite has already lowered lower.alpha by the shape, so the alphas are simply added.
    // Alpha 200 with cover 128 over an opaque pixel: 127 is left, 100 is added, and the pixel ends
    // at 227. Rounding may carry the sum past 255, hence the limit.
    const Ints   united  = Min(lower.alpha + alpha, All(255));
    const Floats divisor = ToFloats(Max(united, All(1)));
    return {EachChannel<count>([&](int i) TOVIX_INLINE_LAMBDA {
                // Half the divisor is added before truncation, so this mean is rounded, unlike
                // that of LayOver.
                const Ints sum = Times(source[i], alpha) + Times(lower.colour[i], lower.alpha);
                return Min(Truncate(ToFloats(sum + (united >> 1)) / divisor), All(255));
            }),
            united};
}

// Alpha 200 with cover 150 gives 118 when rounded, but 117 with PlusOne or Truncated. Triple takes
// the bare mask and the opacity instead of `cover`, in which a masked row has both multiplied and
// rounded already.
TOVIX_INLINE Ints WeighAlpha(Weight weight, Ints alpha, Ints cover, Ints mask, int opacity) {
    switch (weight) {
    case Weight::PlusOne:
        return Times(alpha, cover + 1) >> 8;
    case Weight::Truncated:
        return Floor255(Times(alpha, cover));
    case Weight::Triple:
        return Div255Sq(Times(alpha, mask) * opacity);
    default:
        return Div255(Times(alpha, cover));
    }
}

// What the destination becomes where the weighted alpha is not 0
template <class Format, Fill::BlendMode mode, class Block = typename Format::Block>
TOVIX_INLINE Block Paint(const Rule& rule, Block lower, const Block& source, Ints alpha, const BYTE* backdrop,
                         int count) {
    // An opaque target is computed as if its fourth byte were 255, whatever is stored there; the
    // stored byte is needed again at the end.
    const Ints storedAlpha = lower.alpha;
    if (rule.opaque)
        lower.alpha = All(255);

    // An object that knocks out is blended with what lies under the group, as far as it looks there.
    if (rule.knocksOut && !rule.opaque) {
        // Normal has nothing to blend with, and without a backdrop there is nothing to look at:
        // the source's own colour goes in.
        if (mode == Fill::Normal || !backdrop)
            return Replace(lower, source.colour, alpha);
        // Where the backdrop is clear, under.alpha is 0 and the Mix gives back the source's
        // colour.
        const Block under = Format::Load(backdrop, count);
        return Replace(lower, Mix(source.colour, Blend<mode>(under.colour, source.colour), under.alpha),
                       alpha);
    }

    Block result;
    if constexpr (mode == Fill::Normal) {
        result = LayOver(lower, source.colour, alpha);
    } else {
        // In a non-isolated group the source is blended with what is seen, as far as anything is seen, and
        // then laid over the group like any colour. So the group looks as if it were not there.
        const Block seen =
            backdrop ? LayOver(Format::Load(backdrop, count), lower.colour, lower.alpha) : lower;
        // Without a backdrop `seen` is the group itself, and LayOver<false> weighs the blended
        // colour by the group's alpha. With one, that weighing has been done by the Mix with
        // seen.alpha, so the plain LayOver follows; weighing again would count it twice.
        const auto blended = Blend<mode>(seen.colour, source.colour);
        result             = backdrop ? LayOver(lower, Mix(source.colour, blended, seen.alpha), alpha)
                                      : LayOver<false>(lower, source.colour, blended, alpha);
    }

    // The fourth byte of an opaque target changes just where Normal covers a pixel completely, to
    // 255. PaintOverOpaque and PaintShape keep to the same rule, so that the short and the general
    // paths leave the same bytes.
    if (rule.opaque)
        result.alpha = mode == Fill::Normal ? (alpha == 255 ? alpha : storedAlpha) : storedAlpha;
    return result;
}

TOVIX_INLINE Ints LoadCovers(const Span& span, int first, int count) {
    return span.covers ? LoadBytes(span.covers + first, count) : All(span.cover);
}

template <class Format, Fill::BlendMode mode>
void Composite(const Rule& givenRule, const Span& givenSpan) {
    const Rule rule = givenRule; // copies: a store of bytes might change the originals
    const Span span = givenSpan;
    // `count` is all that remains, not the size of the block; it falls below laneCount in the last
    // block alone, and then tells how many lanes may be read and stored.
    for (int first = 0; first < span.length; first += laneCount) {
        const int       count  = span.length - first;
        const ptrdiff_t offset = ptrdiff_t(first) * Format::size;

        // A solid source is one pixel, repeated in all lanes, so its pointer does not move with
        // `offset`.
        auto source =
            rule.row == Row::Solid ? Format::Repeat(span.source) : Format::Load(span.source + offset, count);
        // Colours come with red lowest and have to be brought into the target's order. Bitmap rows
        // have that order already.
        if (rule.TakesColours())
            source = Format::FromColours(source);

        // In a masked row `covers` holds the mask and span.cover the opacity: 150 and 128 make a
        // cover of 75. In other rows `mask` and `cover` are the same.
        const Ints mask  = LoadCovers(span, first, count);
        const Ints cover = rule.row == Row::Masked ? Div255(Times(mask, All(span.cover))) : mask;
        const Ints alpha = WeighAlpha(rule.weight, source.alpha, cover, mask, span.cover);
        // Not for knockout: a fully transparent object still takes away what lies under its shape.
        if (!rule.knocksOut && NoneOf(alpha))
            continue;

        auto pixels = Format::Load(span.destination + offset, count);
        if constexpr (mode == Fill::Erase) {
            // Erase leaves the colour alone: a pixel of alpha 200 under an eraser of alpha 51 goes
            // to 200 * 204 / 255 = 160.
            pixels.alpha = Div255(Times(pixels.alpha, 255 - alpha));
        } else {
            if (rule.knocksOut) {
                // A shape knocks out with all its outline, a bitmap where it has something, as far as its
                // mask lets it: opacity is no part of a shape.
                const Ints shape = rule.TakesColours()
                                       ? cover
                                       : (rule.row == Row::Masked ? mask : All(255)) & (source.alpha != 0);
                // Has to be done before Paint, as Replace adds the source's alpha to what is left
                // here.
                pixels.alpha     = Div255(Times(pixels.alpha, 255 - shape));
            }
            const BYTE* backdrop = rule.overBackdrop && span.backdrop ? span.backdrop + offset : nullptr;
            const auto  painted  = Paint<Format, mode>(rule, pixels, source, alpha, backdrop, count);
            // Lanes without alpha keep their colour to the byte, where a division might shift it
            // by rounding. Their alpha is the one after knocking out.
            pixels.colour        = EachChannel<Format::channelCount>(
                [&](int i) TOVIX_INLINE_LAMBDA { return alpha == 0 ? pixels.colour[i] : painted.colour[i]; });
            pixels.alpha = alpha == 0 ? pixels.alpha : painted.alpha;
        }
        Format::Store(span.destination + offset, pixels, count);
    }
}

// The target is not read: its pixels are replaced even where the cover is 0, which leaves them
// with alpha 0.
template <class Format>
void Copy(const Rule&, const Span& span) {
    for (int first = 0; first < span.length; first += laneCount) {
        const int       count  = span.length - first;
        const ptrdiff_t offset = ptrdiff_t(first) * Format::size;

        auto pixels  = Format::FromColours(Format::Load(span.source + offset, count));
        pixels.alpha = Div255(Times(pixels.alpha, LoadCovers(span, first, count)));
        Format::Store(span.destination + offset, pixels, count);
    }
}

// ---- Pages consist of Normal over opaque RGB. That needs no division and fits into 16 bits a channel.

template <Row row>
TOVIX_INLINE Words BlueAndRed(Ints source) {
    // The even bytes are the first and third of each pixel. Colours have red first and the target
    // has blue first, so the two words of each pixel change places; i ^ 1 turns 0, 1, 2, 3 into 1,
    // 0, 3, 2. Green and alpha lie in the odd bytes, alike in both orders.
    const Words even    = EvenBytes(source);
    const auto  swapped = [&]<int... i>(std::integer_sequence<int, i...>) TOVIX_INLINE_LAMBDA {
        return __builtin_shufflevector(even, even, (i ^ 1)...);
    };
    return row == Row::Bitmap ? even : swapped(std::make_integer_sequence<int, 2 * laneCount>());
}

// False, with nothing done, where the destination is translucent
template <Row row>
TOVIX_INLINE bool PaintOverOpaque(BYTE* destination, Ints source, Words alpha, bool opaque, int count) {
    const Ints lower      = LoadPixels(destination, count);
    Ints       alphaBytes = All(fourthByte);
    // Translucent pixels can still be handled here where the source's alpha is 255, which replaces
    // them, or 0, which leaves them. With a partial alpha over one of them the whole block is
    // refused, before anything is stored.
    if (!NoneOf(~lower & fourthByte)) [[unlikely]] {
        alphaBytes &= lower | Ints(alpha == 255);
        if (!opaque && !NoneOf((alphaBytes ^ fourthByte) & Ints(alpha != 0)))
            return false;
    }

    const Words blueRed = BlueAndRed<row>(source);
    // For values up to 255 this is 255 - alpha. Since both weights add up to 255, a sum is at most
    // 65025 and fits into 16 bits: 100 * 204 + 200 * 51 = 30600, which is 120.
    const Words rest    = alpha ^ 255;
    const Words green   = Div255(OddBytes(lower) * rest + OddBytes(source) * alpha) << 8;
    // The mask keeps green and drops the alpha mixed along with it, as alphaBytes supplies the
    // fourth byte.
    const Ints  mixed   = Ints(Div255(EvenBytes(lower) * rest + blueRed * alpha)) | (Ints(green) & 0xFF00);
    StorePixels(destination, mixed | alphaBytes, count);
    return true;
}

// The cover is 255 throughout, one value for the span, or one byte for each pixel. As a template
// argument it keeps that choice out of the loops.
enum class Covers { Full, One, Each };

// The inside of gradients and photographs: as long as both are opaque, every pixel has the same weights.
// Answers how many pixels it has done.
template <Row row, Covers covers>
TOVIX_INLINE ptrdiff_t PaintOpaqueStart(const Span& span) {
    // With opaque pixels on both sides, alpha times cover is the cover itself, so the weights are
    // made once before the loop.
    const Words cover = ForBothChannels(All(covers == Covers::Full ? 255 : span.cover)), rest = cover ^ 255;
    ptrdiff_t   first = 0;
    for (; first + laneCount <= span.length; first += laneCount) {
        BYTE* const destination = span.destination + 4 * first;
        const Ints  source      = LoadPixels(span.source + 4 * first, laneCount);
        // Full covers replace the target, so it need not be read: with `lower` set to the source,
        // the test below asks about the source alone.
        const Ints  lower       = covers == Covers::Full ? source : LoadPixels(destination, laneCount);
        // Leaves this block and all after it to the caller, which goes on from the returned count.
        if (!NoneOf(~(source & lower) & fourthByte))
            break;
        Expect(destination, span.nextRow);
        const Words even = BlueAndRed<row>(source), odd = OddBytes(source);
        StorePixels(destination,
                    covers == Covers::Full ? Interleave(even, odd)
                                           : Interleave(Div255(EvenBytes(lower) * rest + even * cover),
                                                        Div255(OddBytes(lower) * rest + odd * cover)),
                    laneCount);
    }
    return first;
}

// Works in three stages, each going on where the one before stopped: opaque blocks with fixed
// weights, blocks with an alpha for each pixel, and the general Composite for the rest.
template <Row row, Covers covers>
TOVIX_INLINE void NormalOverOpaque(const Rule& rule, const Span span) {
    const bool  opaque   = rule.opaque;
    const Ints  colour   = All(row == Row::Solid ? Read<int>(span.source) : 0);
    const Words oneCover = ForBothChannels(All(span.cover));
    const auto  paint    = [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
        const Ints source = row == Row::Solid ? colour : LoadPixels(span.source + 4 * first, count);
        Words      alpha  = FourthForBothChannels(source);
        if (covers == Covers::Each)
            alpha = Div255(alpha * ForBothChannels(LoadBytes(span.covers + first, count)));
        else if (covers == Covers::One)
            alpha = Div255(alpha * oneCover);
        if (row == Row::Colours)
            Expect(span.destination + 4 * first, span.nextRow);
        return PaintOverOpaque<row>(span.destination + 4 * first, source, alpha, opaque, count);
    };

    // Solid colours and single covers for each pixel start with the second stage.
    ptrdiff_t first = row != Row::Solid && covers != Covers::Each ? PaintOpaqueStart<row, covers>(span) : 0;
    // Ends with less than a block left, or at the first block that `paint` refuses. A refused
    // block is unchanged, so it can be painted again by other means.
    while (first + laneCount <= span.length && paint(first, laneCount))
        first += laneCount;
    const int rest = int(span.length - first);
    // A rest shorter than a block has not been tried yet. A longer one means a refusal, and trying
    // it again would fail again.
    if (rest == 0 || (rest < laneCount && paint(first, rest)))
        return;
    // Takes the whole rest, even if later blocks are opaque. The backdrop may be null because
    // Normal does not look at it.
    Composite<Rgba, Fill::Normal>(
        rule, {nullptr, span.destination + 4 * first, span.source + (row == Row::Solid ? 0 : 4 * first),
               covers == Covers::Each ? span.covers + first : nullptr, rest, span.cover});
}

template <Row row>
void PlainNormal(const Rule& rule, const Span& span) {
    // Bitmap rows come without covers, as a mask sends them to Row::Masked. A cover of 255 is a
    // case of its own because it saves a multiplication for each pixel.
    if (row != Row::Bitmap && span.covers)
        NormalOverOpaque<row, Covers::Each>(rule, span);
    else if (span.cover == 255)
        NormalOverOpaque<row, Covers::Full>(rule, span);
    else
        NormalOverOpaque<row, Covers::One>(rule, span);
}

// Most of a page is plain colour, in spans so short that a call for each would cost more than its pixels.
template <bool opaque>
TOVIX_INLINE void PaintShape(const Rule& rule, const SolidSpans shape) {
    const BYTE* const rgba   = static_cast<const BYTE*>(shape.colour);
    // Put into the target's order once for the whole shape and made opaque. The colour's own alpha
    // is kept apart in `level` and comes in through the weights.
    const Ints        source = All(rgba[2] | rgba[1] << 8 | rgba[0] << 16 | fourthByte);
    const Words       level  = ForBothChannels(All(rgba[3]));

    for (const CoverSpan* next = shape.spans; next != shape.spans + shape.count; ++next) {
        const CoverSpan span = *next;
        // Spans have the coordinates of the target, while `bits` stands at the pixel (left, top).
        BYTE* const     start =
            shape.bits + (span.y - shape.top) * shape.pitch + 4 * ptrdiff_t(span.x - shape.left);
        const ptrdiff_t ahead = GetWayAhead(span.length, shape.pitch);
        const auto      paint = [&](ptrdiff_t first, int count, Words alpha) TOVIX_INLINE_LAMBDA {
            BYTE* const destination = start + 4 * first;
            Expect(destination, ahead);
            const Ints lower = LoadPixels(destination, count);
            // Lanes from `count` on are no pixels of this span and must not decide. Composite gets
            // the colour and covers as they came, since it does its own weighing; the already
            // multiplied alpha would count twice.
            if (!opaque && !NoneOf(~lower & fourthByte & (LaneNumbers() < count)))
                return Composite<Rgba, Fill::Normal>(rule, {nullptr, destination, rgba,
                                                            span.covers ? span.covers + first : nullptr,
                                                            count, span.cover});
            const Words rest  = alpha ^ 255;
            const Ints  mixed = Interleave(Div255(EvenBytes(lower) * rest + EvenBytes(source) * alpha),
                                                Div255(OddBytes(lower) * rest + OddBytes(source) * alpha));
            const Ints  kept  = (lower | Ints(alpha == 255)) & fourthByte;
            StorePixels(destination, (mixed & ~fourthByte) | kept, count);
        };

        if (span.covers)
            ForEachBlock(span.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
                paint(first, count,
                      Div255(level * ForBothChannels(LoadBytes(span.covers + first, laneCount))));
            });
        else if (const int alpha = Div255(rgba[3] * span.cover); alpha != 255)
            ForEachBlock(span.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
                paint(first, count, Words{} + uint16_t(alpha));
            });
        else
            ForEachBlock(span.length, [&](ptrdiff_t first, int count) TOVIX_INLINE_LAMBDA {
                Expect(start + 4 * first, ahead);
                StorePixels(start + 4 * first, source, count);
            });
    }
}

// The choice is made once for a shape, so that over opaque targets the test for translucent pixels
// drops out of the loop.
inline void PlainNormalShape(const Rule& rule, const SolidSpans& shape) {
    if (rule.opaque)
        PaintShape<true>(rule, shape);
    else
        PaintShape<false>(rule, shape);
}

#ifdef __AVX2__
inline void PlainNormalInkShape(const Rule& rule, const SolidSpans& given) {
    const SolidSpans  shape  = given;
    const BYTE* const colour = static_cast<const BYTE*>(shape.colour);
    // The four inks are read as one int; the alpha is the fifth byte.
    const Ints        source = All(Read<int>(colour));
    const Words       alpha  = Words{} + uint16_t(colour[4]);
    for (const CoverSpan span : std::span(shape.spans, shape.count)) {
        BYTE* const start =
            shape.bits + (span.y - shape.top) * shape.pitch + Cmyka::size * ptrdiff_t(span.x - shape.left);
        // PaintSolid may stop before the end of the span. Composite goes on from there, with
        // target and covers moved by `done` but the solid colour in place.
        if (const int done =
                inks::PaintSolid(start, span, GetWayAhead(span.length, shape.pitch), source, alpha);
            done < span.length)
            Composite<Cmyka, Fill::Normal>(rule, {nullptr, start + Cmyka::size * ptrdiff_t(done), colour,
                                                  span.covers ? span.covers + done : nullptr,
                                                  span.length - done, span.cover});
    }
}
#endif

template <class Format, int... mode>
constexpr Compositors MakeCompositors(std::integer_sequence<int, mode...>) {
    Compositors made{{&Composite<Format, Fill::BlendMode(mode)>...}, &Copy<Format>, {}, nullptr, nullptr};
    // Each row starts with the general function, and the short paths then replace some of them.
    // Row::Masked keeps the general one in both formats, and so do all rows of inks.
    for (Compositor& normal : made.plainNormal)
        normal = made.modes[Fill::Normal];
    if (Format::channelCount == 3) {
        made.plainNormal[int(Row::Colours)] = &PlainNormal<Row::Colours>;
        made.plainNormal[int(Row::Solid)]   = &PlainNormal<Row::Solid>;
        made.plainNormal[int(Row::Bitmap)]  = &PlainNormal<Row::Bitmap>;
        made.plainNormalShape               = &PlainNormalShape;
    }
#ifdef __AVX2__
    if (Format::channelCount == 4) {
        made.plainNormalShape = &PlainNormalInkShape;
        made.plainNormalInks  = &inks::PaintPlanes;
    }
#endif
    return made;
}

// Filled in by the compiler, so it can be used while other statics are still being made. The
// unnamed namespace gives each source file functions of its own; otherwise the linker could merge
// them and run AVX2 code on a processor without it.
template <class Format>
constexpr Compositors
    compositorsOf = MakeCompositors<Format>(std::make_integer_sequence<int, Fill::BlendFunctionCount>{});

} // namespace
} // namespace TovixGDI::spans
