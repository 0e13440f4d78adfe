/*
 * Draws the polygons of a stroke into a bitmap of their own, filled from the brush's texture, and
 * then hands that bitmap to the renderer. Output chooses a mask or a colour bitmap by the kind of
 * texture, TextureSourceDest fills it and PlaceOrGather passes it on. The sampler that Create sets
 * must be known before anything is drawn, as the edge smoothing depends on it.
 */
#include "src/strokes/StrokeVisitorTextured.h"

#include "platform/base/Verify.h"
#include "src/strokes/StrokeOutput.h"

namespace TovixGDI {

CStrokeVisitor_Textured::CStrokeVisitor_Textured(IDrawingLineRenderer* through, const CStroke& drawn,
                                                 int randomSeed)
    : CStrokeVisitor_Filled(through, drawn), seed(randomSeed) {
    // Create has to come first, since the least width below depends on the sampler it sets.
    Create(through);
    SetLeastDestWidth(sampler == Texture::Smooth ? 0.5 : 0); // a pixel wide
}

void CStrokeVisitor_Textured::Create(const IDrawingLineRenderer* through) const {
    sampler = GetSampler(through);
}

void CStrokeVisitor_Textured::TextureSourceDest(const T2DLtGeneral& transform, const CBitmap* source,
                                                CBitmap* target) const {
    if (!source || !target)
        return;
    const TovixPixels::View               texture = source->GetSourceView();
    // The width is held as a half, hence the doubling. A stroke at least as wide as the soft
    // texture is high gets no further smoothing.
    const bool                            isSoft  = 2 * GetDestWidth() >= GetHeightOfSoftTexture(texture);
    Texture::COptions                     options{.sampler       = sampler,
                                                  .mode          = GetStrokeMode(*source),
                                                  .smoothEdges   = sampler == Texture::Smooth && !isSoft,
                                                  .multithreaded = AllowsThreads(GetRenderContext())};
    // Room for polygons that the two helpers may rewrite, so both have to live until Draw is done.
    std::vector<Texture::CPolygon>        changed, moved;
    const std::vector<Texture::CPolygon>& polygons = GetPolygonsWithoutCrossings(changed);
    Texture::Draw(*target, nullptr, Translate(polygons, transform, options, moved), &texture, options);
}

void CStrokeVisitor_Textured::Output() const {
    IDrawingLineRenderer* const through = GetRenderContext();
    if (!TC_VERIFY(through && IsBBoxValid()))
        return;
    const CBitmap* const texture = GetStrokeTexture(-1);
    if (!HasPixels(texture))
        return;
    const LineBitmap painted(*through, GetBBox(), IsInkTexture(*texture));
    if (!painted)
        return;
    TextureSourceDest(painted.GetPlacement(), GetRecolouredStrokeTexture(-1, through), painted.bitmap.get());

    COutlineGeneratorStroke outline(this, painted.rect);
    PlaceOrGather(*through, painted, outline, painted.IsMask() ? PlaceMask : PlaceColours);
}

} // namespace TovixGDI
