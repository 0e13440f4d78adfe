#include "src/pixelops/PaletteBuild.h"

#include "platform/pixels/ColourRows.h"
#include "platform/pixels/Quantizer.h"

#include <algorithm>

namespace TovixGDI {

using namespace TovixPixels;

std::vector<RGBQUAD> GatherPalette(const View& source, int bitsPerPixel, std::optional<COLORREF> reserved) {
    const auto read = GetColourRows<Colour32>(source.layout).read;
    if (!read || bitsPerPixel < 1 || bitsPerPixel > 8)
        return {};

    std::vector<RGBQUAD> palette(size_t(1) << bitsPerPixel);
    const unsigned       first = reserved ? 1 : 0;
    if (reserved) {
        palette[0]             = ToQuad(*reserved);
        palette[0].rgbReserved = 1;
    }

    Kernel::CQuantizer quantizer(unsigned(palette.size()) - first, 8);
    Colour32           colours[runLength];
    for (int y = 0; y < source.height && !source.IsEmpty(); ++y)
        for (int x = 0, count; x < source.width; x += count) {
            count = std::min(runLength, source.width - x);
            read(source, x, y, count, colours);
            for (int i = 0; i < count; ++i)
                quantizer.AddColour(colours[i], 0);
        }
    quantizer.SetColourTable(&palette[first]);
    while (palette.size() > first + 1 && ToColour(palette.back()) == 0) // black, and needed, is the first
        palette.pop_back();
    return palette;
}

} // namespace TovixGDI
