/*
 * Gives the pixels of a picture new colours, opacity and lightness, a span at a time. Generate
 * cuts a span into pieces for Apply, which reads the picture and the colours for the same place. A
 * picture pixel becomes a grey that either picks an entry of the ramp or mixes the tint with
 * white, and the shade table comes last. Ramp and table are kept in the object, so the setters
 * must run before Generate. In light the alpha travels in the top byte of a colour; inks fill that
 * byte, so theirs has an array of its own.
 */
#include "src/rendertarget/pictures/BitmapFillSpanGenerator.h"

#include "platform/pixels/Greys.h"
#include "src/colour/ColOrder.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/ColourIntPairs.h"
#include "src/pixelops/Lanes.h"

#include <cmath>

namespace TovixGDI {

namespace {

using lanes::Div255;
using lanes::Floor255;
using TovixPixels::Channel;
using TovixPixels::StrengthOf;

// function(index) gives each of the three or four colour channels.
template <bool inks, class Function>
DWORD PackChannels(Function function) {
    // In light the top byte stays zero, because Apply later puts the opacity there with an OR.
    return TovixPixels::Pack<DWORD>(function(0), function(1), function(2), inks ? function(3) : 0);
}

// By the weighted sum of red, green and blue; halves go to the even level.
const auto& GetGreyLevels() {
    static const auto levels = [] {
        std::array<BYTE, WeighRgb(0xFFFFFF) + 1> table;
        for (size_t sum = 0; sum < table.size(); ++sum)
            table[sum] = BYTE(std::nearbyint(double(sum) * 0.01));
        return table;
    }();
    return levels;
}

template <bool inks>
DWORD Tinted(DWORD tint, unsigned grey) {
    return PackChannels<inks>([&](int i) {
        const unsigned level = Channel(tint, i);
        // Grey 0 leaves the tint whole and 255 leaves white. Level 100 at grey 51 loses a fifth of
        // its ink, to 80, but in light climbs a fifth of the way to 255, to 131.
        return inks ? Floor255(level * (255 - grey)) : level + Floor255((255 - level) * grey);
    });
}

} // namespace

BitmapFillSpanGenerator::BitmapFillSpanGenerator(std::unique_ptr<SpanSource> source,
                                                 std::unique_ptr<SpanSource> colours, SpanFormat spanFormat)
    : picture(std::move(source)), tint(std::move(colours)), format(spanFormat),
      light(spanFormat != SpanFormat::Cmyk) {}

void BitmapFillSpanGenerator::SetShade(int shade) {
    shadeTable.reset();
    if (shade == 0)
        return;
    // Shade 50 keeps 50 percent: level 100 becomes 50 in inks, and in light 255 - 77 = 178, as 155
    // * 50 / 100 is cut to 77.
    const int  kept   = 100 - std::abs(std::clamp(shade, -100, 100));
    const bool lowers = (shade > 0) == (format == SpanFormat::Cmyk); // lighter is less ink
    auto&      table  = shadeTable.emplace();
    for (int level = 0; level < 256; ++level)
        table[level] = BYTE(lowers ? level * kept / 100 : 255 - (255 - level) * kept / 100);
}

void BitmapFillSpanGenerator::SetRecolourRamp(const ColourIntPairs&      stops,
                                              const CGDIColourTransform* transform) {
    ramp.reset();
    if (!stops.empty())
        ramp = MakeColourRamp(stops, format, transform);
}

void BitmapFillSpanGenerator::Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
    ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
        // Apply reads and writes the opacity of inks, so a caller that wants none still needs room
        // for it.
        BYTE spare[spanPiece];
        if (format == SpanFormat::Cmyk)
            Apply<true>(pieceColours, pieceAlpha ? pieceAlpha : spare, left, y, n);
        else
            Apply<false>(pieceColours, nullptr, left, y, n);
    });
}

template <bool inks>
void BitmapFillSpanGenerator::Apply(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
    DWORD tints[spanPiece];
    BYTE  tintAlpha[spanPiece];
    picture->Generate(colours, light ? nullptr : alpha, x, y, count);
    tint->Generate(tints, inks ? tintAlpha : nullptr, x, y, count);

    const auto& greyLevels = GetGreyLevels();
    const auto  greyOf     = [&](DWORD colour) -> unsigned {
        return light ? greyLevels[WeighRgb(colour)]
                          : 255 - StrengthOf(Channel(colour, 0), Channel(colour, 1), Channel(colour, 2),
                                             Channel(colour, 3));
    };
    for (int i = 0; i < count; ++i) {
        DWORD    colour  = light ? colours[i] & 0xFFFFFF : colours[i];
        unsigned opacity = light ? Channel(colours[i], 3) : alpha[i];
        if (ramp && !alphaOnly) {
            // The ramp brings its own alpha, so that of the tint has no effect here.
            const SpanColour& entry = (*ramp)[greyOf(colour)];
            colour                  = entry.colour;
            opacity                 = Div255(opacity * entry.alpha);
        } else {
            colour  = alphaOnly ? colour : Tinted<inks>(tints[i], greyOf(colour));
            opacity = Floor255(opacity * (inks ? tintAlpha[i] : Channel(tints[i], 3)));
        }
        if (shadeTable)
            colour = PackChannels<inks>([&](int channel) { return (*shadeTable)[Channel(colour, channel)]; });

        colours[i] = inks ? colour : colour | opacity << 24;
        if constexpr (inks)
            alpha[i] = BYTE(opacity);
    }
}

} // namespace TovixGDI
