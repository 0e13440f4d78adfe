#include "src/devices/BlendEntity.h"

#include "platform/base/PerThread.h"
#include "platform/common/Bands.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/CoverPlane.h"
#include "platform/raster/SpanPieces.h"
#include "src/devices/Blend.h"
#include "src/devices/BlendRows.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using TovixPixels::Layout;

// Most shapes of a clipped picture lie well inside its frame. Only a clip of few spans a row is looked at.
bool LieInside(std::span<const CoverSpan> spans, const Coverage& clip) {
    constexpr size_t mostSpans = 4;
    for (auto span = spans.begin(); span != spans.end();) {
        const int y = span->y, left = span->x;
        int       right = left;
        for (; span != spans.end() && span->y == y; ++span)
            right = span->x + span->length;
        const std::span<const CoverSpan> row = clip.GetRow(y);
        if (row.size() > mostSpans || std::ranges::none_of(row, [&](const CoverSpan& part) {
                return !part.covers && part.cover == 255 && part.x <= left && right <= part.x + part.length;
            }))
            return false;
    }
    return true;
}

// Takes the spans of an entity to the pixels, on one thread
class SpanPainter {
public:
    SpanPainter(const CBitmapDeviceBlendEntity::Content& content, const BlendTarget& target)
        : content(content), target(target), sharpClip(content.clip ? content.clip->GetSharpPart() : nullptr),
          featheredClip(content.clip && content.clip->GetFeatheredPart() ? &content.clip->GetFeatheredPart()
                                                                         : nullptr),
          narrowsCovers(featheredClip || content.mask || content.paper.source),
          cmyk(content.blender.GetRule().model == TovixPixels::Model::Cmyk), plate(target.plate.get()),
          drawnOn(plate ? plate->GetPixels() : target.colour) {}

    void Paint(std::span<const CoverSpan> spans) {
        if (sharpClip && !LieInside(spans, *sharpClip)) {
            struct Clipped : Coverage {};
            Coverage& clipped = PerThread<Clipped>();
            clipped.AssignIntersection(spans, *sharpClip);
            spans = clipped.GetSpans();
        }
        if (content.blender.BlendsSpans() && !narrowsCovers && !plate && &target == &content.target) {
            content.blender.Blend(target.colour.view, spans);
            return;
        }
        BlendRun piece;
        ForEachPieceOfSpans(
            spans, pieceLength, [&](int x, int y, int length) { piece = Generate(x, y, length); },
            [&](const CoverSpan& span, int first) {
            BlendRun run = piece.Part(first, span.length);
            run.covers   = span.covers;
            run.cover    = span.cover;
            PaintRun(run, span.x, span.y, paper + first);
            });
    }

private:
    static constexpr int pieceLength = 1024; // all buffers together stay in the nearest cache

    BlendRun Generate(int x, int y, int length) {
        BlendRun run{.length      = length,
                     .destination = drawnOn.At(x, y),
                     .nextRow     = GetWayAhead(length, drawnOn.view.pitch)};
        if (target.alpha)
            run.destinationAlpha = target.alpha.At(x, y);
        if (target.background)
            run.background = GetBackground(x, y, length);
        if (content.fill) {
            BYTE* const alpha = cmyk && content.blender.GetRule().fillAlpha ? fillAlpha : nullptr;
            content.fill->Generate(fill, alpha, x, y, length);
            run.fill      = reinterpret_cast<const BYTE*>(fill);
            run.fillAlpha = alpha;
        }
        if (content.transparency) {
            content.transparency->Generate(nullptr, opacities, x, y, length);
            run.opacities = opacities;
        }
        if (content.paper.source)
            content.paper.source->Generate(nullptr, paper, x, y, length);
        if (target.background && target.alphaBackground) {
            std::fill_n(alphaBackground, length, BYTE(0));
            ForCommonPart(target.alphaBackground, x, y, length,
                          [&](int first, const BYTE* values, int count) {
                std::copy_n(values, count, alphaBackground + first);
            });
            run.alphaBackground = alphaBackground;
        }
        return run;
    }

    // It is a part of the bitmap, which may show a plate.
    const BYTE* GetBackground(int x, int y, int length) {
        const Plane& shown = target.background;
        if (!plate && x >= shown.rect.left && x + length <= shown.rect.right && y >= shown.rect.top &&
            y < shown.rect.bottom)
            return shown.At(x, y);
        std::fill_n(background, length, 0);
        ForCommonPart(shown, x, y, length, [&](int first, const BYTE* pixels, int count) {
            BYTE* const drawn = reinterpret_cast<BYTE*>(background + first);
            if (plate)
                plate->TakeOver(drawn, pixels, TovixPixels::IsInk(shown.view.layout), count);
            else
                std::copy_n(pixels, 4 * ptrdiff_t(count), drawn);
        });
        return reinterpret_cast<const BYTE*>(background);
    }

    void PaintRun(BlendRun& run, int x, int y, const BYTE* runPaper) {
        if (narrowsCovers)
            NarrowCovers(run, x, y, runPaper);
        BYTE* const shown       = target.colour.At(x, y);
        const bool  shownInInks = TovixPixels::IsInk(target.colour.view.layout);
        if (plate && !content.blender.Replaces(run))
            plate->TakeOver(run.destination, shown, shownInInks, run.length);
        content.blender.Blend(run);
        if (content.paper.source && content.paper.opaque)
            blendrows::Flatten(run.destination, runPaper, run.covers, cmyk ? 0 : 0xFFFFFFFF, cmyk,
                               run.length);
        if (plate)
            plate->Show(run.destination, shown, shownInInks, run.length);
    }

    void NarrowCovers(BlendRun& run, int x, int y, const BYTE* runPaper) {
        if (run.covers)
            std::copy_n(run.covers, run.length, covers);
        else
            std::fill_n(covers, run.length, run.cover);
        run.covers = covers;

        if (featheredClip)
            blendrows::Multiply(covers, featheredClip->At(x, y), run.length);
        if (content.paper.source && !content.paper.opaque)
            blendrows::MultiplyByPaper(covers, runPaper, content.paper.opacity, run.length);
        if (content.mask)
            ForCommonPart(content.mask, x, y, run.length, [&](int first, const BYTE* factors, int count) {
                blendrows::Multiply(covers + first, factors, count);
            });
    }

    // use(index in the run, the plane's values from there on, count) where a run meets a plane
    template <class Use>
    static void ForCommonPart(const Plane& plane, int x, int y, int length, Use use) {
        const CRect common = Intersection(plane.rect, CRect(x, y, x + length, y + 1));
        if (!common.IsRectEmpty())
            use(common.left - x, plane.At(common.left, y), common.Width());
    }

    const CBitmapDeviceBlendEntity::Content& content;
    const BlendTarget&                       target;
    const Coverage* const                    sharpClip;
    const Plane* const                       featheredClip;
    const bool                               narrowsCovers;
    const bool                               cmyk;
    const PlateSurface* const                plate;
    const Plane&                             drawnOn;

    alignas(32) DWORD fill[pieceLength], background[pieceLength];
    alignas(32) BYTE fillAlpha[pieceLength], opacities[pieceLength], paper[pieceLength], covers[pieceLength],
        alphaBackground[pieceLength];
};

bool CanBlendInto(Layout layout) {
    return layout == Layout::Bgr32 || layout == Layout::Rgb32 || layout == Layout::Cmyk32 ||
           layout == Layout::Cmyk32A8;
}

CRect InPixelsOf(const Plane& plane, CRect rect) {
    rect.OffsetRect(-plane.rect.left, -plane.rect.top);
    return rect;
}

void DrawPicture(const CBitmapDeviceBlendEntity::Picture& picture, const Plane& target, const CRect& part) {
    Texture::CPolygon polygon = picture.polygon;
    polygon.Offset(-target.rect.left, -target.rect.top);
    const CRect clip = InPixelsOf(target, part);
    Texture::Draw(target.view, &clip, {&polygon, 1}, &picture.source, picture.options);
}

} // namespace

CRect CBitmapDeviceBlendEntity::GetArea() const {
    CRect all = content.area;
    for (const auto& entity : later)
        all.UnionRect(all, entity->GetArea());
    return all;
}

void CBitmapDeviceBlendEntity::Blend() const {
    const CRect area = GetArea();
    ParallelRows(area.Height(), area.Width(), [&](int top, int bottom) {
        Blend(CRect(area.left, area.top + top, area.right, area.top + bottom));
    });
}

void CBitmapDeviceBlendEntity::Blend(const CRect& part) const {
    const auto blendWithin = [&](const CRect& limit) {
        const CRect common = Intersection(part, limit);
        if (common.IsRectEmpty())
            return;
        if (content.target.ownAlpha)
            BlendBesideAlpha(common);
        else if (CanBlendInto(content.target.colour.view.layout))
            BlendInto(content.target, common);
        else
            BlendThroughCopy(common);
    };
    if (content.clipRects.empty())
        blendWithin(content.area);
    for (const CRect& rect : content.clipRects)
        blendWithin(Intersection(rect, content.area));
    for (const auto& entity : later)
        entity->Blend(part);
}

// Targets of other depths than 32 bits
void CBitmapDeviceBlendEntity::BlendThroughCopy(const CRect& part) const {
    const TovixPixels::View& stored = content.target.colour.view;
    BlendTarget              copy   = content.target;
    Plane                    ownAlpha;
    if (stored.layout == Layout::Cmyka40) {
        copy.colour                 = Plane(part, Layout::Cmyk32A8);
        ownAlpha                    = Plane(part);
        copy.colour.view.alpha      = ownAlpha.view.bits;
        copy.colour.view.alphaPitch = ownAlpha.view.pitch;
        if (!copy.alpha)
            copy.alpha = ownAlpha;
    } else {
        copy.colour = Plane(part, Layout::Bgr32);
    }

    Kernel::CopyPixels(copy.colour.view, stored, &part);
    BlendInto(copy, part);
    Kernel::CopyPixels(stored, copy.colour.view, nullptr, &part);
}

// Targets whose opacities lie between the colours: they are blended in a plane of their own.
void CBitmapDeviceBlendEntity::BlendBesideAlpha(const CRect& part) const {
    const Plane& stored = content.target.colour;
    BlendTarget  copy   = content.target;
    copy.colour         = Plane(part, stored.view.layout);
    copy.alpha          = Plane(part);
    for (int y = part.top; y < part.bottom; ++y) {
        const BYTE* const pixels = stored.At(part.left, y);
        std::copy_n(pixels, 4 * ptrdiff_t(part.Width()), copy.colour.At(part.left, y));
        for (ptrdiff_t x = 0; x < part.Width(); ++x)
            copy.alpha.At(part.left, y)[x] = pixels[4 * x + 3];
    }
    BlendInto(copy, part);
    for (int y = part.top; y < part.bottom; ++y) {
        BYTE* const pixels = stored.At(part.left, y);
        std::copy_n(copy.colour.At(part.left, y), 4 * ptrdiff_t(part.Width()), pixels);
        for (ptrdiff_t x = 0; x < part.Width(); ++x)
            pixels[4 * x + 3] = copy.alpha.At(part.left, y)[x];
    }
}

void CBitmapDeviceBlendEntity::BlendInto(const BlendTarget& target, const CRect& part) const {
    if (content.picture) {
        DrawPicture(*content.picture, target.colour, part);
        return;
    }
    target.colour.ExpectSmallPart(part);
    if (target.plate)
        target.plate->GetPixels().ExpectSmallPart(part);
    SpanPainter painter(content, target);
    if (!content.covers) {
        outline.SweepBatches(part, [&](std::span<const CoverSpan> spans) { painter.Paint(spans); });
        return;
    }
    SweepCovers(content.covers, part, [&](std::span<const CoverSpan> spans) { painter.Paint(spans); });
}

} // namespace TovixGDI
