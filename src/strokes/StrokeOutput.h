#pragma once

#include "src/lines/LineBitmap.h"

// From a stroke's polygons to pixels, and from those onto the page

namespace TovixGDI {

class COutlineGenerator;

inline bool HasPixels(const CBitmap* texture) {
    return texture && texture->Width() > 0 && texture->Height() > 0;
}
inline bool IsInkTexture(const CBitmap& texture) { return texture.GetBitsPerPixel() == 8; }

// From this height on the page, in pixels, a texture has faded before it reaches its border, and nobody sees
// whether the border is soft. Soft ones cost more.
double GetHeightOfSoftTexture(const TovixPixels::View&);

// Where a stroke crosses itself, its ink does not add up.
inline Texture::Mode GetStrokeMode(const CBitmap& texture) {
    return IsInkTexture(texture) ? Texture::Mode::Greatest : Texture::Mode::Over;
}

inline Texture::SourceSampler GetSampler(const IDrawingLineRenderer* renderer) {
    return !renderer || renderer->GetDeviceSmoothDraw() ? Texture::Smooth : Texture::Nearest;
}

inline bool AllowsThreads(const IDrawingLineRenderer* renderer) {
    return !renderer || renderer->GetMultithreadingHint();
}

// The polygons, moved as the transform moves the origin. Whole pixels of that go into the options, so that
// they are the same for every tile of a page; only for a rest are they copied into `moved`.
std::span<const Texture::CPolygon> Translate(std::span<const Texture::CPolygon>, const T2DLtGeneral&,
                                             Texture::COptions&, std::vector<Texture::CPolygon>& moved);

void PlaceDabs(IDrawingLineRenderer&, const LineBitmap& mask, COutlineGenerator&);

// Colours, with the alpha, the transparency and the blend mode of the renderer's pen. They may be changed.
void PlaceColours(IDrawingLineRenderer&, const LineBitmap&, COutlineGenerator&);

} // namespace TovixGDI
