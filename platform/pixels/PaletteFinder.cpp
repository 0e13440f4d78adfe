#include "platform/pixels/PaletteFinder.h"

#include <numeric>

namespace TovixPixels {

namespace {

constexpr int regionSide     = 32;
constexpr int cellSide       = 8;
constexpr int cellsPerRegion = 64;

} // namespace

PaletteFinder::PaletteFinder(std::span<const RGBQUAD> palette)
    : entries(std::clamp<size_t>(palette.size(), 1, 256)), cells(cellsPerRegion) {
    for (size_t i = 0; i < std::min(palette.size(), entries.size()); ++i) {
        const int r = palette[i].rgbRed, g = palette[i].rgbGreen, b = palette[i].rgbBlue;
        entries[i] = {256 * (r * r + g * g + b * b) + int(i), -512 * r, -512 * g, -512 * b};
    }
    BYTE all[256];
    std::iota(all, all + 256, BYTE(0));
    everything = Keep({all, entries.size()});
}

PaletteFinder::Candidates PaletteFinder::Keep(std::span<const BYTE> list) {
    Candidates kept;
    kept.first  = indices.size();
    kept.groups = (list.size() + groupSize - 1) / groupSize;
    indices.insert(indices.end(), list.begin(), list.end());
    indices.resize(kept.first + kept.groups * groupSize, list.back());
    return kept;
}

// Drops the candidates that lose, all over the cube around the colour, to the winner at its centre. The
// difference of two ranks is linear in the colour, so it is least in a corner.
PaletteFinder::Candidates PaletteFinder::Narrow(Candidates from, int red, int green, int blue, int side) {
    const int                   r = red & -side, g = green & -side, b = blue & -side;
    const std::span<const BYTE> list(&indices[from.first], from.groups * groupSize);

    int best = INT_MAX;
    for (const BYTE index : list)
        best = std::min(best, entries[index].Rank(r + side / 2, g + side / 2, b + side / 2));
    const Entry winner = entries[best & 255];

    BYTE   kept[257];
    size_t count    = 0;
    int    previous = -1;
    for (const BYTE index : list) {
        const Entry& entry = entries[index];
        const int    slope = std::min(entry.red - winner.red, 0) + std::min(entry.green - winner.green, 0) +
                          std::min(entry.blue - winner.blue, 0);
        const int leastLead = entry.Rank(r, g, b) - winner.Rank(r, g, b) + slope * (side - 1);
        kept[count]         = index;
        count += (leastLead <= 0) & (index != previous);
        previous = index;
    }
    return Keep({kept, count});
}

PaletteFinder::Candidates PaletteFinder::Learn(int red, int green, int blue) {
    Region& region = regions[RegionOf(red, green, blue)];
    if (!region.firstCell) {
        region.candidates = Narrow(everything, red, green, blue, regionSide);
        region.firstCell  = uint32_t(cells.size());

        // One group costs no more than a part of it, so such a region needs no narrowing.
        cells.resize(cells.size() + cellsPerRegion,
                     region.candidates.groups == 1 ? region.candidates : Candidates{});
    }
    Candidates& cell = cells[region.firstCell + CellOf(red, green, blue)];
    if (!cell.groups)
        cell = Narrow(region.candidates, red, green, blue, cellSide);
    return cell;
}

} // namespace TovixPixels
