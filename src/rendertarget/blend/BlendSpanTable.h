// How the render target's spans and bitmap rows reach its pixels: for each pixel format and backdrop mode a
// table of four span operations by seventeen blend modes.
#pragma once

#include "src/rendertarget/blend/SpanPixels.h"
#include "src/rendertarget/blend/SpanRule.h"

namespace TovixGDI {

// The span operations of one blend mode. Pointers stand at the span's first pixel. `backdrop` is the same
// pixel of a group's backdrop copy, or null; it is only read. Colours are rgba8 or cmyka8; `pixels` have the
// destination's own byte order. Where `covers` is null, `cover` holds throughout.
class BlendSpans {
public:
    void blend_color_hspan(const BYTE* backdrop, BYTE* destination, const void* colours, const BYTE* covers,
                           BYTE cover, int length, ptrdiff_t nextRow = 0) const {
        Run(spans::Row::Colours, {backdrop, destination, Bytes(colours), covers, length, cover, nextRow});
    }

    void blend_solid_hspan(const BYTE* backdrop, BYTE* destination, const void* colour, const BYTE* covers,
                           BYTE cover, int length) const {
        Run(spans::Row::Solid, {backdrop, destination, Bytes(colour), covers, length, cover});
    }

    void blend_color_hspan_cover(const BYTE* backdrop, BYTE* destination, const BYTE* pixels, int length,
                                 BYTE opacity) const {
        Run(spans::Row::Bitmap, {backdrop, destination, pixels, nullptr, length, opacity});
    }

    void blend_color_hspan_alpha(const BYTE* backdrop, BYTE* destination, const BYTE* pixels,
                                 const BYTE* mask, int length, BYTE opacity) const {
        Run(mask ? spans::Row::Masked : spans::Row::Bitmap,
            {backdrop, destination, pixels, mask, length, opacity});
    }

    // Where there is a short path, it does for a whole shape what blend_solid_hspan does for each span.
    bool BlendsSolidSpans() const { return shapeCompositor; }
    void BlendSolidSpans(const spans::SolidSpans& shape) const {
        shapeCompositor(cells[int(spans::Row::Solid)].rule, shape);
    }

    // A short path for the start of a span of inks, in place of blend_color_hspan. Answers how many pixels it
    // has done.
    int BlendInkPlanes(const spans::InkPlanes& span) const { return inkCompositor ? inkCompositor(span) : 0; }

private:
    friend class BlendSpanTable;

    struct Cell {
        spans::Compositor compositor = nullptr; // null: nothing is drawn
        spans::Rule       rule;
    };

    static const BYTE* Bytes(const void* colours) { return static_cast<const BYTE*>(colours); }

    void Run(spans::Row row, const spans::Span& span) const {
        const Cell& cell = cells[int(row)];
        if (cell.compositor && span.length > 0)
            cell.compositor(cell.rule, span);
    }

    Cell                   cells[spans::rowCount];
    spans::ShapeCompositor shapeCompositor = nullptr;
    spans::InkCompositor   inkCompositor   = nullptr;
};

class BlendSpanTable {
public:
    // An opaque destination has one table, whatever the backdrop mode.
    BlendSpanTable(const spans::Compositors&, bool cmyk, bool opaque, EBackdropMode::Type);

    // A number that names no mode gives Normal.
    const BlendSpans& operator[](int mode) const { return modes[Fill::ValidBlendFunction(mode)]; }

private:
    BlendSpans modes[Fill::BlendFunctionCount];
};

// The tables live as long as the library. A number that names no backdrop mode gives the plain table.
const BlendSpanTable& GetBlendSpanTableRGBA(EBackdropMode::Type);
const BlendSpanTable& GetBlendSpanTableCMYKA(EBackdropMode::Type);

// Null for pixel formats that cannot be drawn on
const BlendSpanTable* GetBlendSpanTable(BitmapRenderPixelFormat::Type, BitmapRenderBlendFormat::Type,
                                        EBackdropMode::Type);

} // namespace TovixGDI
