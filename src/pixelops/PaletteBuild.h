// A palette chosen from a picture's own colours.
#pragma once

#include "platform/pixels/PaletteFinder.h"

#include <optional>

namespace TovixGDI {

// As many entries as all pixels need, and at most 2^bitsPerPixel. A reserved colour becomes entry 0, marked
// by 1 in its fourth byte, and stands for what is clear. Empty: the source has no layout, or the depth is
// not 1 to 8.
std::vector<RGBQUAD> GatherPalette(const TovixPixels::View& source, int bitsPerPixel,
                                   std::optional<COLORREF> reserved = {});

// Finds the entry of a fixed palette that pictures can spare for what is clear in them.
class SpareEntry {
public:
    explicit SpareEntry(std::span<const RGBQUAD> palette) : find(palette), uses(palette.size()) {}

    void   Add(const TovixPixels::View& picture);
    size_t Find(size_t preferred) const; // which is taken if it is not used at all

private:
    TovixPixels::PaletteFinder find;
    std::vector<uint64_t>      uses; // the alpha of all pixels that are nearest to it
};

} // namespace TovixGDI
