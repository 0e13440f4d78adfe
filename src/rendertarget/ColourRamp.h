#pragma once

#include "src/rendertarget/SpanPaint.h"

#include <array>
#include <span>

namespace TovixGDI {

class CDrawMode;
class CGDIColourTransform;
class ColourIntPairs;

struct RampStop {
    int        position;
    SpanColour colour;
};

// In the order of the list, which a document may have left unsorted; a curve between two stops becomes many
std::vector<RampStop> GetRampStops(const ColourIntPairs&, SpanFormat, const CGDIColourTransform*,
                                   const CDrawMode* = nullptr);

// The colours of 256 places along a list of stops, straight from stop to stop. Only the stops' colours and
// positions count; of several at one position, the first. Without stops all is 0.
using ColourRamp = std::array<SpanColour, 256>;

ColourRamp MakeColourRamp(std::vector<RampStop>, SpanFormat);
ColourRamp MakeColourRamp(const ColourIntPairs&, SpanFormat, const CGDIColourTransform*,
                          const CDrawMode* = nullptr);

// The same as words and, unless that is null, as alphas. For Rgba a word has the alpha too.
void WriteColourRamp(std::span<const RampStop>, SpanFormat, DWORD* words, DWORD* alphas);

} // namespace TovixGDI
