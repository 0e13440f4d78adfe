#pragma once

#include "src/strokes/StrokeVisitorFilled.h"

namespace TovixGDI {

// Stretches the brush's first texture along and across a stroke. It works in the pixels of the renderer's
// raster transform.
class CStrokeVisitor_Textured : public CStrokeVisitor_Filled {
public:
    CStrokeVisitor_Textured(IDrawingLineRenderer*, const CStroke&, int seed);

    void Create(const IDrawingLineRenderer*) const; // takes over whether it smooths
    int  GetSeed() const override { return seed; }
    void Output() const override;

    // Into a bitmap of 8 or 32 bits. Of the transform only the translation counts.
    void TextureSourceDest(const T2DLtGeneral&, const CBitmap* source, CBitmap* target) const;

private:
    mutable Texture::SourceSampler sampler = Texture::Smooth;
    int                            seed;
};

} // namespace TovixGDI
