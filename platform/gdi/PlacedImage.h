#pragma once

#include "platform/gdi/Shapes.h"
#include "platform/pixels/ColourRows.h"

namespace TovixDC {

// An image as it lies on the device, cut to what its bitmap has
struct PlacedImage {
    TovixPixels::View view;     // without transparency unless the image asks for it
    CRect             source;   // empty: nothing to draw
    T2DLtGeneral      toDevice; // from the bitmap's pixels

    PlacedImage(const Image&, const T2DLtGeneral& logicalToDevice);

    Figures GetOutline() const;

    // The nearest pixels under a run of at most TovixPixels::runLength device pixels, with the opacity in
    // their alpha
    void Read(int x, int y, int count, TovixPixels::Colour32*) const;

private:
    T2DLtGeneral toSource;
    unsigned     opacity;
};

} // namespace TovixDC
