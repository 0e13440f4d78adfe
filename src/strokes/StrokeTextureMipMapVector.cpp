/*
 * Builds ever smaller copies of a texture, fades the top and bottom rows of each, and finds the
 * one that suits a wanted height. The constructor fills the list in parallel from the sizes of
 * GetLevelSizes; GetSmallest relies on its falling heights.
 */
#include "src/strokes/StrokeTextureMipMapVector.h"

#include "platform/common/Bands.h"
#include "platform/objects/PropertyHelpers.h"

#include <cmath>

namespace TovixGDI {
namespace {

constexpr const char* levelsKey = "MipMaps";

// Halves until the shorter side would round to less than 8, then adds a level 4 high: 256 x 64
// gives 128 x 32, 64 x 16, 32 x 8 and 16 x 4. A texture of 8 x 8 gives none.
std::vector<CSize> GetLevelSizes(CSize texture) {
    constexpr int leastHalved = 8, lastHeight = 4;

    std::vector<CSize> sizes;
    const double       ratio = double(texture.cy) / texture.cx;
    for (double width = texture.cx / 2.0;
         std::min(RoundHalfUp(width), RoundHalfUp(width * ratio)) >= leastHalved; width /= 2)
        sizes.emplace_back(RoundHalfUp(width), RoundHalfUp(width * ratio));
    if (!sizes.empty())
        sizes.emplace_back(ToInt(std::ceil(lastHeight / ratio)), lastHeight);
    return sizes;
}

} // namespace

TOVIX_CLASS_IMPL(CStrokeTextureMipMapVector, nullptr, 10)

CStrokeTextureMipMapVector::CStrokeTextureMipMapVector(const CBitmap& texture) {
    const std::vector<CSize> sizes = GetLevelSizes(texture.GetSize());
    levels.resize(sizes.size() + 1);
    // Each pass writes only its own slot, so the list needs its full size beforehand.
    ParallelFor(int(sizes.size()), [&](int i) {
        levels[i] = texture.CreateResizedClone(sizes[i].cx, sizes[i].cy, ResampleOption::Smooth);
        if (levels[i])
            FadeEdges(*levels[i]);
    });
}

void CStrokeTextureMipMapVector::FadeEdges(CBitmap& level) {
    const int               size = level.GetBytesPerPixel();
    const TovixPixels::View view = level;
    if ((size != 1 && size != 4) || view.IsEmpty() || IsInk(view.layout))
        return;
    // With 4 bytes to a pixel only the fourth is lowered, from 255 to 63 for example.
    for (BYTE* const row : {view.Row(0), view.Row(view.height - 1)})
        for (int x = 1; x <= view.width; ++x)
            row[size_t(x) * size - 1] /= 4;
}

// With heights of 32, 16, 8 and 4, asking for 10 finds 16, and asking for 40 finds null.
CBitmap* CStrokeTextureMipMapVector::GetSmallest(int leastHeight) const {
    CBitmap* found = nullptr;
    for (const Kernel::CPtr<CBitmap>& level : levels) {
        if (!level || level->Height() < leastHeight)
            break;
        found = level.get();
    }
    return found;
}

bool CStrokeTextureMipMapVector::GetProperties(IClassProperty* node) const {
    return CP_SaveList(node, levelsKey, levels);
}

bool CStrokeTextureMipMapVector::SetProperties(IClassProperty* node) {
    CP_LoadList(node, levelsKey, levels);
    return true;
}

} // namespace TovixGDI
