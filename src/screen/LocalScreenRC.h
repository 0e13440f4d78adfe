#pragma once

#include "src/screen/ScreenRC.h"

namespace TovixGDI {

// A back buffer for one rectangle of the screen, drawn on in the screen's pixels: take what is there, draw
// over it, put it back.
class CLocalScreenRC : public CScreenRC {
public:
    explicit CLocalScreenRC(const CRect& onScreen);

    const CRect& GetSrcDeviceRect() const { return source; }

    void CopyBitmapFrom(const CBitmapRC*);   // what lies under the rectangle
    void CopyBitmapFrom(CDC*, const CRect&); // to the left top of the buffer

    // A picture of 32 bits with alpha, unscaled, from the left top of a rectangle of the screen and within it
    void BlendBitmap(const CBitmap*, const CRect& onScreen);

    void UpdateDC(CDC* dc) const { PaintToDevice(dc, source); }

private:
    CRect source;
};

} // namespace TovixGDI
