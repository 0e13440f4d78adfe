// Brushes and a border, made of nothing but formulas
#pragma once

#include "Frame.h"

#include <TovixGDI/Strokes.h>

namespace sheet {

// Ink, through which the pen paints
CPtr<CStroke_Brush> MakeDryBristles();
CPtr<CStroke_Brush> MakeCharcoal();
CPtr<CStroke_Brush> MakeWatercolour();
CPtr<CStroke_Brush> MakeInk();
CPtr<CStroke_Brush> MakeAirbrush();
CPtr<CStroke_Brush> MakeCharcoalEdge(); // full at the bottom, ragged at the top

// In colours of their own, for a pen whose fill is none
CPtr<CStroke_Brush> MakeRope();
CPtr<CStroke_Brush> MakeLeaves();

CPtr<CStroke_Brush> MakeFeather(); // of shapes

// A gilt moulding with beads, in three by three tiles
class Moulding : public IPictureTube {
public:
    static constexpr float sides[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};

    Moulding();

    unsigned       GetNumberOfTiles() const override { return unsigned(tiles.size()); }
    const CBitmap* GetBitmapTileAtIndex(unsigned index) const override { return tiles.at(index).get(); }
    CSize          GetOriginalSize() const override { return {3 * tileSize, 3 * tileSize}; }

private:
    static constexpr int tileSize = 96;

    std::vector<CPtr<CBitmap>> tiles;
};

} // namespace sheet
