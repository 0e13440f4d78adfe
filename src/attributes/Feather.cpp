/*
 * Makes the soft-edged coverage masks of filled areas. MakeFeatheredMask renders the area into a
 * plane with a margin and hands it to FeatherMask, which cuts a rim away along the outline and
 * then blurs the rest in place. The cut has to come first, as the blur spreads coverage back out
 * over it. For a very wide feather the function calls itself for a reduced mask and samples that
 * up to full size.
 */
#include "src/attributes/Feather.h"

#include "platform/raster/Rasterizer.h"
#include "platform/raster/Resample.h"
#include "platform/raster/Sampler.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleSolid.h"

#include <bit>

namespace TovixGDI {
namespace {

// Line styles work in whole numbers, so the rim of a feathered area is made in fractions of a pixel.
constexpr double rimUnitsPerPixel = 16;

class RimVisitor : public CFillingLineVisitor {
public:
    explicit RimVisitor(Rasterizer& rim) : rim(rim) {}

private:
    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {} // solid lines have none
    int  SetFillMode(int mode) override { return mode; }
    void FillPolygons(const T2DPolyPolygon& polygons) override {
        rim.Add(polygons, T2DLtScale(1 / rimUnitsPerPixel));
    }

    Rasterizer& rim;
};

// Takes a line of that many pixels along the outline out of the mask.
void CutAwayRim(const Plane& mask, const T2DPolyPolygon& outline, T2DFill rule, const T2DLtGeneral& toDevice,
                int width, CLineStyle::JoinStyle join) {
    T2DPolyPolygon path(outline.points, outline.counts, true);
    path.Transform(toDevice + T2DLtScale(rimUnitsPerPixel));
    if (rule == T2DFill::Winding) // where its shapes overlap, the area has no edge
        T2DShapeMan::Intersect(path, rule, path.GetBBox(), T2DFill::EvenOdd, &path);

    Rasterizer      rim(mask.rect);
    RimVisitor      visitor(rim);
    // Half of this line falls inside the area: with a feather of 10 it is 160 units wide and takes
    // 5 pixels off the edge.
    CLineStyleSolid line(width * rimUnitsPerPixel);
    line.SetJoinStyle(join);
    line.Generate(path.points, path.counts, true, &visitor, rimUnitsPerPixel / 4);
    visitor.Flush();

    rim.SweepBatches(mask.rect, [&](std::span<const CoverSpan> spans) {
        for (const CoverSpan& span : spans) {
            BYTE* const values = mask.At(span.x, span.y);
            // A span has either a cover for each pixel or one for its whole length. 200 less 60
            // leaves 140, while 40 less 60 stops at 0 instead of wrapping round in the byte.
            for (int i = 0; i < span.length; ++i)
                values[i] = BYTE(std::max(0, values[i] - (span.covers ? span.covers[i] : span.cover)));
        }
    });
}

} // namespace

void FeatherMask(const Plane& mask, const T2DPolyPolygon& outline, T2DFill rule, const T2DLtGeneral& toDevice,
                 int feather, CLineStyle::JoinStyle ofRim) {
    CutAwayRim(mask, outline, rule, toDevice, feather, ofRim);

    CConvolver blur;
    blur.SetGaussian(feather, 2.0);
    blur.Convolve(mask.view, mask.view, CRect(CPoint(), mask.rect.Size()));
}

Plane MakeFeatheredMask(const T2DPolyPolygon& outline, T2DFill rule, const AddArea& add,
                        const T2DLtGeneral& toDevice, int feather, CLineStyle::JoinStyle ofRim,
                        const CRect& rect) {
    // A very wide edge is made at a smaller scale, on a grid that moves with the area.
    constexpr unsigned widestExact = 512;
    // The reduction is a power of two above feather / 512, so the reduced feather is below 512 and
    // the call nests only once: 511 stays exact, 512 is halved to 256, and 1500 is divided by 4 to
    // 375.
    if (const int reduction = std::bit_ceil(feather / widestExact + 1); reduction > 1) {
        const CPoint       anchor = toDevice.ApplyTo(outline.GetBBox().TopLeft());
        const T2DLtGeneral reduce =
            T2DLtTranslate(-double(anchor.x), -double(anchor.y)) + T2DLtScale(1. / reduction);
        CRect around = reduce.ApplyToMaxRect(rect);
        around.InflateRect(1, 1);

        const Plane small =
            MakeFeatheredMask(outline, rule, add, toDevice + reduce, feather / reduction, ofRim, around);
        const Plane mask(rect);
        for (int y = rect.top; y < rect.bottom; ++y) {
            // Pixel centres are mapped, not corners. With the anchor at x = 100 and a reduction of
            // 4, the pixel at 200 is sampled at 25.125 and the next one at 25.375.
            const T2DDblPoint first = reduce.ApplyTo(T2DDblPoint(rect.left + 0.5, y + 0.5));
            SampleRow(small.view, ToSamplePosition(first.x - small.rect.left),
                      ToSamplePosition(first.y - small.rect.top), ToSamplePosition(1. / reduction), 0,
                      rect.Width(), true, mask.At(rect.left, y));
        }
        return mask;
    }

    CRect withMargin = rect;
    // The plane returned from here is larger than rect, by 6 pixels on each side for a feather of
    // 10, so read it through its own rect.
    withMargin.InflateRect(feather / 2 + 1, feather / 2 + 1);
    const Plane mask(withMargin);

    Rasterizer rasterizer;
    add(rasterizer, mask.rect, toDevice);
    rasterizer.Render(mask.rect, mask.view.bits, mask.view.pitch);
    FeatherMask(mask, outline, rule, toDevice, feather, ofRim);
    return mask;
}

} // namespace TovixGDI
