/*
 * Chooses up to 256 colours for a picture, or finds the entry of a given palette that pictures use
 * least. Both read the source in runs of converted colours through one loop, which also settles
 * what alpha each pixel counts with. SpareEntry adds up use over several calls of Add, so Find
 * must come after them.
 */
#include "src/pixelops/PaletteBuild.h"

#include "platform/pixels/ColourRows.h"
#include "platform/pixels/Quantizer.h"

#include <algorithm>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// function(colour, alpha) for every pixel; false: the layout is unknown
template <class Function>
bool ForColours(const View& source, Function function) {
    const auto read = GetColourRows<Colour32>(source.layout).read;
    if (!read)
        return false;
    // Alpha is taken as 255 where the view ignores it or the layout has none, so such pixels count
    // as visible.
    const bool opaque = !source.alphaCounts || !Describe(source.layout).alpha;
    Colour32   colours[runLength];
    for (int y = 0; y < source.height && !source.IsEmpty(); ++y)
        for (int x = 0, count; x < source.width; x += count) {
            count = std::min(runLength, source.width - x);
            read(source, x, y, count, colours);
            for (int i = 0; i < count; ++i)
                function(colours[i], opaque ? 255 : Channel(colours[i], 3));
        }
    return true;
}

} // namespace

std::vector<RGBQUAD> GatherPalette(const View& source, int bitsPerPixel, std::optional<COLORREF> reserved) {
    if (bitsPerPixel < 1 || bitsPerPixel > 8)
        return {};

    std::vector<RGBQUAD> palette(size_t(1) << bitsPerPixel);
    const unsigned       first = reserved ? 1 : 0;
    if (reserved) {
        palette[0]             = ToQuad(*reserved);
        palette[0].rgbReserved = 1;
    }

    Kernel::CQuantizer quantizer(unsigned(palette.size()) - first, 8);
    // Clear pixels are left out only when a reserved entry stands for them; otherwise their
    // colours compete too.
    if (!ForColours(source, [&](Colour32 colour, unsigned alpha) {
            if (alpha || !reserved)
                quantizer.AddColour(colour, 0);
        }))
        return {};
    quantizer.SetColourTable(&palette[first]);
    while (palette.size() > first + 1 && ToColour(palette.back()) == 0) // black, and needed, is the first
        palette.pop_back();
    return palette;
}

void SpareEntry::Add(const View& picture) {
    ForColours(picture, [&](Colour32 colour, unsigned alpha) {
        if (alpha)
            uses[find(colour & 0xFFFFFF)] += alpha;
    });
}

// Among entries used equally little the first wins. The preferred index must lie inside the
// palette.
size_t SpareEntry::Find(size_t preferred) const {
    return uses[preferred] ? std::ranges::min_element(uses) - uses.begin() : preferred;
}

} // namespace TovixGDI
