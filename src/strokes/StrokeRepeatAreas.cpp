/*
 * Works out where along a stroke its texture jumps. Up to three areas split the texture into a
 * start cap, a middle and an end cap; Create keeps the caps in proportion and fills the rest with
 * slices of the middle, picked by a seeded random sequence. The result is a list of boundaries in
 * order of position, each with the texture coordinate reached there and the one from which it goes
 * on. The rest of the code stores and loads the areas.
 */
#include "src/strokes/StrokeRepeatAreas.h"

#include "src/lines/LineFields.h"
#include "src/strokes/StoredForms.h"

#include <algorithm>

namespace TovixGDI {
namespace {

bool IsNear(double a, double b) { return std::abs(a - b) <= 0.0001; }

} // namespace

TOVIX_CLASS_IMPL(CStrokeRepeatArea, nullptr, 10)
TOVIX_CLASS_IMPL(CStrokeRepeatAreas, nullptr, 10)

const TovixFields::List<CStrokeRepeatArea>& CStrokeRepeatArea::Fields() {
    using Self = CStrokeRepeatArea;
    static const TovixFields::List<Self> list{NumberField(&Self::start, "Start", 0),
                                              TovixFields::Field(&Self::divisor, "Divisor"),
                                              TovixFields::Field(&Self::repeat, "Repeat")};
    return list;
}

void CStrokeRepeatArea::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    SerializeNumber(archive, start, 0);
    TCFF::SerializeAsDWord(archive, divisor);
    TCFF::Serialize(archive, repeat);
}

bool CStrokeRepeatArea::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CStrokeRepeatArea::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

// Areas are kept in the order of the calls, and Create goes by their index, so they must be added
// from start to end. Only the start is clamped here; Create treats a negative divisor as 0.
void CStrokeRepeatAreas::Add(double start, int divisor, CStrokeRepeatArea::RepeatStyle repeat) {
    CStrokeRepeatArea& area = emplace_back();
    area.SetStart(std::clamp(start, 0.0, 1.0));
    area.SetDivisor(divisor);
    area.SetRepeat(repeat);
}

void CStrokeRepeatAreas::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 1);
    SerializeItems(archive, *this, 16);
}

bool CStrokeRepeatAreas::GetProperties(IClassProperty* node) const { return SaveItems(node, *this); }
bool CStrokeRepeatAreas::SetProperties(IClassProperty* node) { return LoadItems(node, *this); }

CStrokeRepeatAreas_Expanded::CStrokeRepeatAreas_Expanded(const CStrokeRepeatAreas& areas, CSize texture,
                                                         double chordLength, double lineWidth, int seed) {
    Create(areas, texture, chordLength, lineWidth, seed);
}

// With the whole texture in its proportions N long, and the middle a share m of it in s slices, the caps take
// N (1 - m) of a stroke of length L. The rest of it, R = L - N (1 - m), gets the nearest whole number of
// tiles to R / (N m / s), and these are stretched to fill it.
bool CStrokeRepeatAreas_Expanded::Create(const CStrokeRepeatAreas& areas, CSize texture, double chordLength,
                                         double lineWidth, int seed) {
    randomSeed  = seed;
    textureSize = texture;
    length      = chordLength;
    halfWidth   = lineWidth;
    boundaries.clear();
    if (areas.size() > CStrokeRepeatAreas::mostAreas || texture.cx <= 0 || texture.cy <= 0)
        return false;

    const double from   = areas.size() > 1 ? std::clamp(areas[1].GetStart(), 0.0, 1.0) : 0;
    // Not before `from`, so the middle never has a negative share.
    const double to     = areas.size() > 2 ? std::clamp(areas[2].GetStart(), from, 1.0) : 1;
    const int    slices = areas.size() > 1 ? std::max(areas[1].GetDivisor(), 0) : 0;
    const double middle = to - from, slice = slices ? middle / slices : middle;
    const bool   hasStart = !IsNear(from, 0), hasEnd = !IsNear(to, 1);

    // A texture of 200 by 50 on a half width of 5 is 4 * 10 = 40 long. With a middle from 0.25 to
    // 0.75 in 2 slices and a stroke of 100, 80 remain, and 2 * 80 / 20 = 8 tiles of 10 fill them.
    const double natural   = double(texture.cx) / texture.cy * 2 * halfWidth;
    const double remaining = length - natural * (1 - middle);
    const int    tiles =
        slices && !IsNear(middle * natural, 0)
               ? std::max(RoundHalfUp(slices * remaining / (middle * natural)), hasStart || hasEnd ? 0 : 1)
               : 1;
    const bool   tiled     = tiles != 0 && remaining > 0;
    const bool   hasMiddle = tiled || (slices && tiles != 0);
    // If nothing remains for the middle, the caps shrink to share the stroke. In the example above
    // a length of 16 gives 16 / 0.5 = 32, so each cap takes 8 instead of 10 and they meet at 8.
    const double scale     = tiled ? natural : IsNear(middle, 1) ? length : length / (1 - middle);

    TCRandom   random(seed);
    // Gives the left edge of a slice from 0 to slices - 1. The same seed gives the same sequence,
    // so a stroke looks the same each time it is drawn.
    const auto pickSlice = [&] {
        return from + (slices ? RoundHalfUp(random() / 32767.0 * (slices - 1)) : 0) * slice;
    };
    double u = pickSlice(), position = scale * from;
    if (hasStart)
        boundaries.push_back({0, 0, 0});
    if (hasStart || hasMiddle)
        boundaries.push_back({position, hasStart ? from : u, u});
    for (int tile = 1; tile < std::min(tiles, mostTiles); ++tile) {
        // The old slice ends at its left edge plus its width, and `u` moves to the new one in the
        // same step.
        const double reached = std::exchange(u, pickSlice()) + slice;
        boundaries.push_back({position += remaining / tiles, reached, u});
    }
    if (hasEnd)
        boundaries.push_back({length - (1 - to) * scale, slices ? u + slice : to, to});
    if (hasEnd || hasMiddle)
        boundaries.push_back({length, slices && !hasEnd ? u + slice : 1, 1});
    return true;
}

// Create stores its measures and seed before it can fail, so these are comparable even when there
// are no boundaries.
bool CStrokeRepeatAreas_Expanded::operator==(const CStrokeRepeatAreas_Expanded& other) const {
    return textureSize == other.textureSize && boundaries.size() == other.boundaries.size() &&
           randomSeed == other.randomSeed && IsNear(length, other.length) &&
           IsNear(halfWidth, other.halfWidth);
}

} // namespace TovixGDI
