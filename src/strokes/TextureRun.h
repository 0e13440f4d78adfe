#pragma once

#include "src/strokes/Stroke.h"

#include <algorithm>

namespace TovixGDI {

// The place in a brush's texture, for one who walks along a stroke. Without boundaries the whole texture is
// stretched over it.
class TextureRun {
public:
    TextureRun(const CStroke& stroke, double length, double halfWidth, int seed) {
        if (const CBitmap* const texture = stroke.GetTexture(-1, -1))
            boundaries = CStrokeRepeatAreas_Expanded(stroke.GetBrush()->GetRepeatAreas(), texture->GetSize(),
                                                     length, halfWidth, seed)
                             .GetAreas();
        if (boundaries.size() < 2)
            boundaries = {{0, 0, 0}, {length, 1, 1}};
        else if (boundaries.back().position < length)
            boundaries.push_back({length, 1, 1});
    }

    // The last boundary is never passed.
    bool                     HasNext() const { return next + 1 < boundaries.size(); }
    const CStrokeRepeatInfo& GetNext() const { return boundaries[next]; }
    void                     Pass() { next += HasNext(); }

    // Between the boundary that was passed last and the next
    double At(double position) const {
        const CStrokeRepeatInfo &from = boundaries[next - 1], &to = boundaries[next];
        const double             span = to.position - from.position;
        return Between(from.texB, to.texA,
                       span > 0 ? std::clamp((position - from.position) / span, 0.0, 1.0) : 1);
    }

private:
    std::vector<CStrokeRepeatInfo> boundaries;
    size_t                         next = 1;
};

} // namespace TovixGDI
