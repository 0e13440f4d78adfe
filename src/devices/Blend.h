// Blends and mask operations on whole bitmaps. Colours have 32 bits a pixel, masks and alpha planes 8; a
// bitmap of another depth is left alone.
//
// The rectangle of the written bitmap gives the size of the work; the others are read from the top left of
// theirs. Where no rectangles are given, the clip rectangles hold. Only what lies inside all bitmaps is done.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"
#include "src/pixelops/BlendMode.h"

namespace TovixGDI {

class CBitmap;
class CColour;
class CGDIColourTransform;

// Paint through a mask of covers. A mask of 32 bits holds 255 minus the cover in the first byte of each
// pixel; with such a mask Blend32NT paints RGB in the Normal mode. Erase has nothing to reveal and paints
// nothing.
void Blend32NT(CBitmap& destination, const CBitmap& source, const CBitmap& mask, const CRect& destinationRect,
               const CRect& sourceRect, const CRect& maskRect, Fill::BlendMode);
void Blend32NT(CBitmap& destination, const CBitmap& source, const CBitmap& mask, Fill::BlendMode);
void BlendColourWithMask(CBitmap& destination, const CColour&, BYTE opacity, const CBitmap& mask,
                         const CGDIColourTransform*, const CRect& destinationRect, const CRect& maskRect,
                         Fill::BlendMode);

// Flatten onto a colour: everywhere, or where the mask is not 0. The fourth byte of RGB pixels becomes 0.
void BlendToColour(CBitmap&, const CBitmap& alpha, const CColour&, const CGDIColourTransform*);
void BlendToColourMasked(CBitmap&, const CBitmap& alpha, const CBitmap& mask, const CColour&, const CRect&,
                         const CRect& alphaRect, const CRect& maskRect);

// Puts the source behind the destination. RGB only.
void Blend_FillAlpha_DstTransInv(CBitmap& destination, CBitmap& destinationAlpha, CRect destinationRect,
                                 const CBitmap& source, const CBitmap& sourceAlpha, const CRect& sourceRect);

void MultiplyMask(CBitmap& mask, const CBitmap& factors);
void BlendPaperTexture(CBitmap& mask, const CBitmap& paper, BYTE opacity, const CRect& maskRect,
                       const CRect& paperRect);

// The source's first byte as a grey, faded to white by the mask; pixels under mask 0 stay.
void BlendMaskToGrey(CBitmap& destination, const CBitmap& grey, const CBitmap& mask);

// The target keeps its colours and takes the fill's light and shade: its lightness, or else a screen by its
// grey level. Their alphas are multiplied.
void TintInks(CBitmap& inks, const CBitmap& light); // of 40 bits; white leaves none, and both alphas count
void Blend32Fill32Bitmap(CBitmap& target, const CBitmap& fill, bool byLightness);

int RGBToGrey(BYTE red, BYTE green, BYTE blue);

// Entry i of 256 is the colour times i / 255, each channel in its place. Null: nothing is written.
void MakeColourRamp(DWORD* table, COLORREF); // the top bytes are 0
void MakeColourRampKYMC(DWORD* table, DWORD inks);

// A colour as a pixel of that model holds it; RGB pixels are opaque.
DWORD GetPixelWord(const CColour&, TovixPixels::Model, const CGDIColourTransform*);

} // namespace TovixGDI
