// The pixel back end of the bitmap devices: lays paint onto runs of 32-bit pixels.
#pragma once

#include "platform/pixels/View.h"
#include "platform/raster/CoverSpan.h"
#include "src/pixelops/BlendMode.h"

namespace TovixGDI {

enum class TransparencyKind : int { None, Constant, Map };

// What holds for a whole shape. Every combination has its own rounding, which pictures are to keep.
struct BlendRule {
    TovixPixels::Model model =
        TovixPixels::Model::Bgr; // or Rgb, with a fourth byte that is no channel; or Cmyk
    Fill::BlendMode  mode         = Fill::Normal;
    TransparencyKind transparency = TransparencyKind::None;
    BYTE             opacity      = 255; // of a constant transparency

    bool  solid  = true;
    DWORD colour = 0; // of a solid fill, as a pixel holds it

    bool fillAlpha        = false; // the fill's own alpha scales the cover
    bool destinationAlpha = false; // the destination has an alpha plane
    bool onPaper          = true;  // which is what blend modes see through it; else nothing
    bool marksOpaque      = true;  // opaque paint sets the fourth byte of RGB pixels to 255
};

// A run of pixels in one row. Every pointer stands at its first pixel, and is null where the rule has no use
// for it.
struct BlendRun {
    int         length           = 0;
    BYTE*       destination      = nullptr;
    BYTE*       destinationAlpha = nullptr;
    const BYTE* background       = nullptr; // what erasing reveals; without it, erasing needs an alpha plane
    const BYTE* alphaBackground  = nullptr; // the background's, where blend modes see it; may be null
    const BYTE* fill             = nullptr;
    const BYTE* fillAlpha        = nullptr; // null: the fill's fourth bytes
    const BYTE* opacities        = nullptr;
    const BYTE* covers           = nullptr; // null: `cover` throughout
    BYTE        cover            = 255;
    ptrdiff_t   nextRow = 0; // from the destination on; pages outgrow the caches, so it is fetched meanwhile

    BlendRun Part(int first, int count) const;
};

namespace blendrows {

// What the loops need of a rule
struct Constants {
    DWORD colour      = 0;
    DWORD channels    = 0; // the bytes that are mixed
    DWORD setWhenFull = 0, setWhenMixed = 0;
    BYTE  opacity  = 255;
    bool  redFirst = false, onPaper = true;
};

using Loop     = void (*)(const Constants&, const BlendRun&);
using SpanLoop = void (*)(const Constants&, const TovixPixels::View&, std::span<const CoverSpan>);
using Kernel   = void (*)(const Constants&, const BlendRun&, BYTE* blended);
using Weigher  = void (*)(const BlendRun&, BYTE* covers);

} // namespace blendrows

// Keeps no state: threads may blend different pixels with one blender.
class RowBlender {
public:
    RowBlender() = default; // blends nothing
    explicit RowBlender(const BlendRule&);

    const BlendRule& GetRule() const { return rule; }

    void Blend(const BlendRun&) const;

    // Whether nothing is left of what was there
    bool Replaces(const BlendRun& run) const {
        return spanLoop && !weigher && rule.opacity == 255 && !run.covers && run.cover == 255;
    }

    // A plain colour needs nothing but the spans, whose covers must be readable for a vector beyond their
    // end.
    bool BlendsSpans() const { return spanLoop; }
    void Blend(const TovixPixels::View& destination, std::span<const CoverSpan> spans) const {
        spanLoop(constants, destination, spans);
    }

private:
    void BlendInSteps(const BlendRun&) const;

    BlendRule            rule;
    blendrows::Constants constants;
    blendrows::Weigher   weigher  = nullptr;
    blendrows::Kernel    kernel   = nullptr;
    blendrows::Loop      loop     = nullptr;
    blendrows::SpanLoop  spanLoop = nullptr;
};

} // namespace TovixGDI
