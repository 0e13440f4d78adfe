#include "platform/codecs/ColourModels.h"

#include "platform/pixels/PixelRows.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace TovixIMG {

using TovixPixels::View;

namespace {

unsigned EncodeLight(double light, int full) {
    const double level = light > 0.0031308 ? 1.055 * std::pow(light, 1 / 2.4) - 0.055 : 12.92 * light;
    return unsigned(std::clamp(level, 0., 1.) * full + 0.5);
}

template <class Colour>
bool ConvertLabAs(const View& view, LabAxes axes) {
    constexpr int full = sizeof(Colour) == 8 ? 0xFFFF : 0xFF, half = (full + 1) / 2;
    const int     sign     = axes == LabAxes::Signed ? half : 0;
    const auto    toLinear = [](double f) { return f > 6. / 29 ? f * f * f : (f - 4. / 29) * 108 / 841; };
    return TovixPixels::ColourPass<Colour>(view, view, [&](Colour* colours, int count, int, int) {
        for (Colour& colour : std::span(colours, count)) {
            const auto axis = [&](int k) {
                return (int(TovixPixels::Channel(colour, k) ^ sign) - half) * 128. / half;
            };
            const double f = (TovixPixels::Channel(colour, 0) * 100. / full + 16) / 116;
            const double x = 0.95047 * toLinear(f + axis(1) / 500), y = toLinear(f),
                         z = 1.08883 * toLinear(f - axis(2) / 200);
            colour =
                TovixPixels::Pack<Colour>(EncodeLight(3.2404542 * x - 1.5371385 * y - 0.4985314 * z, full),
                                          EncodeLight(-0.9692660 * x + 1.8760108 * y + 0.0415560 * z, full),
                                          EncodeLight(0.0556434 * x - 0.2040259 * y + 1.0572252 * z, full),
                                          TovixPixels::Channel(colour, 3));
        }
    });
}

} // namespace

void ConvertLab(const View& view, LabAxes axes) {
    TovixPixels::WithWorkingColour(view, view,
                                   [&]<class Colour>(Colour) { return ConvertLabAs<Colour>(view, axes); });
}

void ConvertLinearLight(const View& view) {
    constexpr int                  full   = 0xFFFF;
    static const std::vector<WORD> levels = [] {
        std::vector<WORD> all(full + 1);
        for (int light = 0; light <= full; ++light)
            all[light] = WORD(EncodeLight(double(light) / full, full));
        return all;
    }();

    const int channels = Describe(view.layout).bitsPerPixel / 16,
              colours  = channels - Describe(view.layout).alpha;
    for (int y = 0; y < view.height; ++y)
        for (size_t x = 0; x < size_t(view.width); ++x)
            for (WORD& level : std::span(reinterpret_cast<WORD*>(view.Row(y)) + x * channels, colours))
                level = levels[level];
}

} // namespace TovixIMG
