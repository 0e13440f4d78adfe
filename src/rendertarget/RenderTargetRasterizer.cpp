#include "src/rendertarget/RenderTargetRasterizer.h"

#include "platform/base/PerThread.h"
#include "platform/common/Bands.h"
#include "platform/raster/CoverPlane.h"
#include "platform/raster/Coverage.h"
#include "platform/raster/SpanPieces.h"
#include "src/pixelops/Lanes.h"
#include "src/rendertarget/PaintRows.h"

namespace TovixGDI {
namespace {

cmyka8 ToCmyka(DWORD inks, BYTE alpha) {
    return {BYTE(inks), BYTE(inks >> 8), BYTE(inks >> 16), BYTE(inks >> 24), alpha};
}

} // namespace

// Takes spans to the pixels, on one thread
class RenderTargetRasterizer::Painter {
public:
    Painter(const RenderTargetRasterizer& renderer, const SpanPaint& paint, const Plane* mask)
        : renderer(renderer), operations(*renderer.operations), paint(paint), mask(mask),
          inks(TovixPixels::IsInk(renderer.target.view.layout)), solid(paint.GetSolid()),
          lastOpacity(operations.BlendsSolidSpans() ? paint.GetLastOpacity() : 255) {
        if (solid)
            colour = ToCmyka(inks ? solid->colour : solid->GetRgba(), solid->alpha);
    }

    void Paint(std::span<const CoverSpan> spans) {
        if (renderer.clip.area) {
            struct Clipped : Coverage {};
            Coverage& clipped = PerThread<Clipped>();
            clipped.AssignIntersection(spans, *renderer.clip.area);
            spans = clipped.GetSpans();
        }
        if (renderer.shape)
            for (const CoverSpan& span : spans)
                renderer.AddToShape(span.x, span.y, span.length, [&](int i) {
                    const int cover = span.covers ? span.covers[i] : span.cover;
                    return mask ? lanes::Div255(cover * *mask->At(span.x + i, span.y)) : cover;
                });
        const Plane& target = renderer.target;
        if (solid && !mask && operations.BlendsSolidSpans())
            operations.BlendSolidSpans({target.view.bits, target.view.pitch, target.rect.left,
                                        target.rect.top, &colour, spans.data(), spans.size()});
        else
            ForEachPieceOfSpans(
                spans, pieceLength, [this](int x, int y, int length) { Generate(x, y, length); },
                [this](const CoverSpan& span, int first) { OutputSpan(span, first); });
    }

private:
    static constexpr int pieceLength = SpanPaint::longestSpan;
    static constexpr int room        = pieceLength + CoverSpan::slack;

    void Generate(int x, int y, int length) {
        if (!solid)
            paint.Generate(colours, inks ? alphas : nullptr, x, y, length, lastOpacity == 255);
    }

    // The span begins at that pixel of the piece that was generated last.
    void OutputSpan(CoverSpan span, int first) {
        if (mask) {
            std::copy_n(mask->At(span.x, span.y), span.length, covers);
            GetPaintRows().fadeAlphas(covers, span.covers, span.cover, span.length);
            span.covers = covers;
        }
        if (inks && !solid)
            return OutputInks(span, first);
        if (lastOpacity != 255 && !span.covers && span.cover == 255)
            span.cover = lastOpacity;
        else if (lastOpacity != 255)
            GetPaintRows().fadeColours(colours + first, nullptr, lastOpacity, span.length);

        const BYTE* const backdrop    = renderer.BackdropAt(span.x, span.y);
        BYTE* const       destination = renderer.target.At(span.x, span.y);
        if (solid) {
            operations.blend_solid_hspan(backdrop, destination, &colour, span.covers, span.cover,
                                         span.length);
        } else {
            operations.blend_color_hspan(backdrop, destination, colours + first, span.covers, span.cover,
                                         span.length, GetWayAhead(span.length, renderer.target.view.pitch));
        }
    }

    void OutputInks(const CoverSpan& span, int first) {
        const Plane& target = renderer.target;
        const int    done   = operations.BlendInkPlanes(
                 {target.At(span.x, span.y), colours + first, alphas + first, span.covers, span.length, span.cover,
                  lastOpacity, GetWayAhead(span.length, target.view.pitch)});
        const int x = span.x + done, length = span.length - done;
        if (length == 0)
            return;
        first += done;
        if (lastOpacity != 255)
            GetPaintRows().fadeAlphas(alphas + first, nullptr, lastOpacity, length);
        GetPaintRows().joinInks(colours + first, alphas + first, length, inkPixels);
        operations.blend_color_hspan(renderer.BackdropAt(x, span.y), target.At(x, span.y), inkPixels,
                                     span.covers ? span.covers + done : nullptr, span.cover, length,
                                     target.view.pitch);
    }

    const RenderTargetRasterizer& renderer;
    const BlendSpans&             operations;
    const SpanPaint&              paint;
    const Plane* const            mask;
    const bool                    inks;
    const SpanColour* const       solid;
    cmyka8                        colour; // of a solid paint; an rgba8 takes its first four bytes

    // In plain Normal blending of RGB, an opacity gives the same bytes as a cover does; inks take it along.
    const BYTE lastOpacity;

    alignas(32) DWORD colours[room];
    alignas(32) BYTE alphas[room], covers[room], inkPixels[pieceLength * sizeof(cmyka8)];
};

void RenderTargetRasterizer::AttachBitmap(Plane pixels, const BlendSpanTable& blendTable, Plane under,
                                          Plane covered, Preparation toPrepare) {
    DetachBitmaps();
    target   = std::move(pixels);
    backdrop = std::move(under);
    shape    = std::move(covered);
    table    = &blendTable;
    prepare  = std::move(toPrepare);
}

void RenderTargetRasterizer::DetachBitmaps() {
    target = backdrop = shape = {};
    table                     = nullptr;
    prepare                   = {};
    painted                   = {};
    Reset(Fill::Normal, {}, false);
}

void RenderTargetRasterizer::Reset(Fill::BlendMode mode, const RenderClip& limits, bool mayUseBands) {
    operations   = table ? &(*table)[mode] : nullptr;
    clip         = limits;
    clip.box     = Intersection(limits.box, target.rect); // empty while unattached
    seesBackdrop = mode != Fill::Normal;
    inBands      = mayUseBands;
    rasterizer.Reset(clip.box);
}

void RenderTargetRasterizer::SetGamma(double gamma) {
    if (gamma == 0)
        rasterizer.SetAntialias(false);
    else
        rasterizer.SetGammaPower(gamma);
}

// function(part) for parts of the rectangle that do not overlap, and that the clip lets through
template <class Function>
void RenderTargetRasterizer::ForEachPart(CRect whole, Function function) {
    const auto within = [&](const CRect& limit) {
        const CRect part = Intersection(whole, limit);
        if (part.IsRectEmpty())
            return;
        if (prepare)
            prepare(part, seesBackdrop);
        NotePainted(part);
        if (!inBands)
            return function(part);
        ParallelRows(part.Height(), part.Width(), [&](int top, int bottom) {
            function(CRect(part.left, part.top + top, part.right, part.top + bottom));
        });
    };
    if (!clip.rects)
        return within(clip.box);
    whole = Intersection(whole, clip.box);
    for (const CRect& rect : *clip.rects)
        within(rect);
}

void RenderTargetRasterizer::Render(const SpanPaint& paint) { Render(paint, GetFillBBox(), nullptr); }

void RenderTargetRasterizer::RenderCovers(const SpanPaint& paint, const Plane& covers) {
    if (paint.IsEmpty())
        return;
    ForEachPart(covers.rect, [&](const CRect& part) {
        Painter painter(*this, paint, nullptr);
        SweepCovers(covers, part, [&](std::span<const CoverSpan> spans) { painter.Paint(spans); });
    });
}

void RenderTargetRasterizer::RenderMasked(const SpanPaint& paint, const Plane& mask) {
    if (mask.pixelSize == 1)
        Render(paint, Intersection(GetFillBBox(), mask.rect), &mask);
}

void RenderTargetRasterizer::Render(const SpanPaint& paint, const CRect& bounds, const Plane* mask) {
    if (paint.IsEmpty())
        return;
    ForEachPart(bounds, [&](const CRect& part) {
        target.ExpectSmallPart(part);
        Painter painter(*this, paint, mask);
        rasterizer.SweepBatches(part, [&](std::span<const CoverSpan> spans) { painter.Paint(spans); });
    });
}

// Covers unite as independent ones do.
template <class Levels>
void RenderTargetRasterizer::AddToShape(int x, int y, int length, Levels levelAt) const {
    BYTE* const covered = shape.At(x, y);
    for (int i = 0; i < length; ++i)
        covered[i] = BYTE(255 - lanes::Div255((255 - covered[i]) * (255 - levelAt(i))));
}

void RenderTargetRasterizer::BlendBitmap(const Plane& source, BYTE opacity, const Plane& itsShape) {
    Blend(source, nullptr, opacity, itsShape);
}

void RenderTargetRasterizer::BlendBitmapMasked(const Plane& source, const Plane& mask, BYTE opacity,
                                               const Plane& itsShape) {
    if (mask.pixelSize == 1)
        Blend(source, &mask, opacity, itsShape);
}

void RenderTargetRasterizer::Blend(const Plane& source, const Plane* mask, BYTE opacity,
                                   const Plane& itsShape) {
    if (source.pixelSize != target.pixelSize)
        return;
    ForEachPart(mask ? Intersection(source.rect, mask->rect) : source.rect, [&](const CRect& part) {
        const int x = part.left;
        for (int y = part.top; y < part.bottom; ++y) {
            if (shape)
                AddToShape(x, y, part.Width(), [&](int i) -> int {
                    return itsShape ? *itsShape.At(x + i, y) : source.At(x + i, y)[source.pixelSize - 1];
                });
            operations->blend_color_hspan_alpha(BackdropAt(x, y), target.At(x, y), source.At(x, y),
                                                mask ? mask->At(x, y) : nullptr, part.Width(), opacity);
        }
    });
}

} // namespace TovixGDI
