#pragma once

#include "platform/gdi/PixelSet.h"
#include "platform/gdi/Sink.h"
#include "platform/raster/Rasterizer.h"

namespace TovixDC {

// Draws into pixels of any layout and leaves their alpha alone. Shapes have hard edges, glyphs soft ones.
class PixelSink : public Sink {
public:
    explicit PixelSink(HBITMAP pixels) : store(std::move(pixels)) {}

    bool Shape(const State&, const T2DPolyDblCurve&, bool fill, bool stroke) override;
    bool Text(const State&, const TextRun&) override;
    bool Picture(const State&, const Image&) override;

private:
    CRect    GetBounds() const { return {0, 0, store->width, store->height}; }
    PixelSet Clipped(const State&, PixelSet);

    HBITMAP    store;
    Clip       knownClip; // its pixels are kept as long as it stays in force
    PixelSet   clipPixels;
    Rasterizer glyphs;
};

} // namespace TovixDC
