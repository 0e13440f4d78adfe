/*
 * Feeds polygons to a rasterizer and turns them into coverage by one fill rule and gamma. The
 * methods that take a mask meet in AddToMask, which sweeps the spans into it, while Rasterize
 * leaves them for the caller to sweep. Both call Begin before the first polygon is added, since it
 * resets the rasterizer.
 */
#include "src/devices/Intensity.h"

#include <cmath>

namespace TovixGDI {
namespace {

void AddCovers(BYTE* row, const CoverSpan& span) {
    for (int i = 0; i < span.length; ++i) {
        const int alpha = ((span.covers ? span.covers[i] : span.cover) + 1) * 255 >> 8;
        BYTE&     value = row[span.x + i];
        // Each cover takes its share of what is still open: 128 on top of 128 gives 128 + (127 *
        // 128 >> 8) = 191. Full cover is set directly, because the shift divides by 256 and would
        // leave 254 on an empty pixel.
        value           = BYTE(alpha == 255 ? 255 : value + ((255 - value) * alpha >> 8));
    }
}

} // namespace

void CIntensityGenerator::Begin(Rasterizer& rasterizer, const CRect& clip, TagDrawQuality quality) const {
    rasterizer.Reset(clip);
    rasterizer.SetFill(fillMode == TagPolyFillMode::Winding ? T2DFill::Winding : T2DFill::EvenOdd);
    if (quality == TagDrawQuality::Aliased)
        rasterizer.SetThreshold(gamma == 1 ? 0.5
                                           : gamma); // a line of one pixel seldom covers any of them whole
    else
        rasterizer.SetGammaPower(std::abs(gamma - 1) > 0.0001 ? gamma : 1);
}

void CIntensityGenerator::Rasterize(Rasterizer& rasterizer, const CRect& clip, const T2DArrayPoint& points,
                                    std::span<const int> counts, const T2DLtGeneral& toDevice,
                                    TagDrawQuality quality) const {
    Begin(rasterizer, clip, quality);
    std::span<const CPoint> rest = points;
    for (const int count : counts) {
        // As size_t a negative count becomes huge, so one test stops at both kinds of bad count.
        // With 7 points and counts of 4 and 4, the first polygon stays and the second is dropped.
        if (size_t(count) > rest.size())
            return;
        rasterizer.Add(rest.data(), count, toDevice);
        rest = rest.subspan(count);
    }
}

template <class Point>
void CIntensityGenerator::AddToMask(const TovixPixels::View& mask, const Point* points, const int* counts,
                                    int polygons, const T2DLtGeneral& toMask, TagDrawQuality quality) const {
    if (!mask.bits || TovixPixels::Describe(mask.layout).bitsPerPixel != 8)
        return;
    Rasterizer rasterizer;
    Begin(rasterizer, CRect(0, 0, mask.width, mask.height), quality);
    // The number of points is unknown here, so the counts must fit them; only a negative one ends
    // the loop early.
    for (int i = 0; i < polygons && counts[i] >= 0; points += counts[i++])
        rasterizer.Add(points, counts[i], toMask);
    // One sweep after all polygons lets the fill rule see them together. Swept singly, an inner
    // ring would be filled instead of cutting a hole.
    rasterizer.SweepBatches(rasterizer.GetBounds(), [&](std::span<const CoverSpan> spans) {
        for (const CoverSpan& span : spans)
            AddCovers(mask.Row(span.y), span);
    });
}

void CIntensityGenerator::IPolygon(const TovixPixels::View& mask, const CPoint* points, int count,
                                   const T2DLtGeneral& toMask, TagDrawQuality quality) const {
    AddToMask(mask, points, &count, 1, toMask, quality);
}

void CIntensityGenerator::IPolyPolygon(const TovixPixels::View& mask, const CPoint* points, const int* counts,
                                       int polygons, const T2DLtGeneral& toMask,
                                       TagDrawQuality quality) const {
    AddToMask(mask, points, counts, polygons, toMask, quality);
}

void CIntensityGenerator::IPolyDblPolygon(const TovixPixels::View& mask, const T2DDblPoint* points,
                                          const int* counts, int polygons, const T2DLtGeneral& toMask,
                                          TagDrawQuality quality) const {
    AddToMask(mask, points, counts, polygons, toMask, quality);
}

} // namespace TovixGDI
