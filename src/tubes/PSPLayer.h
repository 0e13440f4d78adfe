#pragma once

#include "src/bitmaps/Bitmap.h"
#include "src/pixelops/BlendMode.h"

#include <array>

namespace TovixGDI {

// The levels at which a layer shows: not at all outside the first and last, fully between the middle two
struct CBlendRange {
    std::array<BYTE, 4> levels{0, 0, 255, 255};

    bool operator==(const CBlendRange&) const = default;
    int  GetWeight(int level) const; // 0 to 255
};

// For grey, red, green and blue: one of the layer's own pixel, and one of the pixel under it
struct CBlendRanges {
    std::array<CBlendRange, 8> ranges;

    bool IsActive() const { return ranges != CBlendRanges().ranges; }
};

// A layer of a Paint Shop Pro picture, or the canvas that all are blended into
class CPSPLayer : public CObject {
public:
    enum Flags : int { Visible = 1, AlphaProtected = 2, HasAlpha = 8, AlphaProtectedAsTarget = 64 };

    static constexpr int pictureKind = 7;

    CPSPLayer() = default;
    CPSPLayer(const CPSPLayer& other) : CObject() { CPSPLayer::operator=(other); }
    virtual CPSPLayer& operator=(const CPSPLayer&); // with a copy of the bitmap

    // 32 bits, every byte of that value. The rectangle takes its size. False: nothing has changed.
    bool                  CreateBitmap(int width, int height, BYTE fill = 0xFF);
    virtual CBitmap*      GetBitmap(int kind) const { return kind == pictureKind ? bitmap.get() : nullptr; }
    Kernel::CPtr<CBitmap> DetachBitmap() { return std::move(bitmap); }

    // Within that area of the canvas, and whether it is visible or not
    virtual void BlendInto(int x, int y, int width, int height, CPSPLayer* destination) const;

    CString         name;
    CRect           rect;      // of its bitmap, on the canvas
    CSize           imageSize; // of the layer, of which the bitmap may be a part
    Fill::BlendMode blendMode = Fill::Normal;
    bool            dissolves = false; // a pixel shows wholly or not at all, as often as its alpha says
    int             opacity   = 100;   // per cent
    int             flags     = Visible;
    CBlendRanges    blendRanges;

private:
    Kernel::CPtr<CBitmap> bitmap;
};

} // namespace TovixGDI
