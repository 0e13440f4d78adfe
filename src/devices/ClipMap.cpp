#include "src/devices/ClipMap.h"

#include "platform/base/Numbers.h"
#include "platform/raster/Resample.h"
#include "src/devices/Blend.h"
#include "src/devices/Intensity.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleSolid.h"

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
void CutAwayRim(const Plane& mask, const T2DPolyPolygon& outline, const T2DLtGeneral& toDevice, int width) {
    T2DPolyPolygon path(outline.points, outline.counts, true);
    path.Transform(toDevice + T2DLtScale(rimUnitsPerPixel));

    Rasterizer rim(mask.rect);
    RimVisitor visitor(rim);
    CLineStyleSolid(width * rimUnitsPerPixel)
        .Generate(path.points, path.counts, true, &visitor, rimUnitsPerPixel / 4);
    visitor.Flush();

    rim.SweepBatches(mask.rect, [&](std::span<const CoverSpan> spans) {
        for (const CoverSpan& span : spans) {
            BYTE* const values = mask.At(span.x, span.y);
            for (int i = 0; i < span.length; ++i)
                values[i] = BYTE(std::max(0, values[i] - (span.covers ? span.covers[i] : span.cover)));
        }
    });
}

} // namespace

std::shared_ptr<const ClipMap> ClipMap::For(const std::shared_ptr<const ClipArea>& areas,
                                            const Conditions&                      conditions,
                                            const std::shared_ptr<const ClipMap>&  earlier) {
    if (!areas)
        return nullptr;
    if (earlier && earlier->conditions == conditions)
        for (const auto* map = &earlier; *map; map = &(*map)->below)
            if ((*map)->area == areas)
                return *map;
    return std::make_shared<ClipMap>(areas, conditions, For(areas->below, conditions, earlier));
}

ClipMap::ClipMap(std::shared_ptr<const ClipArea> top, const Conditions& conditions,
                 std::shared_ptr<const ClipMap> rest)
    : area(std::move(top)), conditions(conditions), below(std::move(rest)), bounds(conditions.target) {
    if (below) {
        sharp     = below->sharp;
        feathered = below->feathered;
        bounds    = below->bounds;
    }
    const int feather = RoundHalfEven(std::max(area->parameters.feather, 0) *
                                      std::abs(conditions.viewTransform.GetScale().GetX()));
    if (feather > 0)
        AddFeatheredArea(feather);
    else
        AddSharpArea();
}

void ClipMap::Rasterize(Rasterizer& rasterizer, const CRect& clip) const {
    CIntensityGenerator generator;
    generator.SetGamma(conditions.gamma);
    if (area->parameters.fillMode == WINDING)
        generator.SetPolygonFillMode(TagPolyFillMode::Winding);
    generator.Rasterize(rasterizer, clip, area->polygons.points, area->polygons.counts,
                        conditions.viewTransform, conditions.quality);
}

void ClipMap::AddSharpArea() {
    Rasterizer rasterizer;
    Rasterize(rasterizer, bounds);
    auto own = std::make_shared<Coverage>(rasterizer);
    if (sharp) {
        auto common = std::make_shared<Coverage>();
        common->AssignIntersection(own->GetSpans(), *sharp);
        own = std::move(common);
    }
    sharp  = std::move(own);
    bounds = Intersection(bounds, sharp->GetBounds());
}

// The area loses a rim of half the feather and is then blurred, so that it fades out towards its outline.
void ClipMap::AddFeatheredArea(int feather) {
    CRect reach = conditions.viewTransform.ApplyToMaxRect(area->polygons.GetBBox());
    reach.InflateRect(feather, feather);
    bounds = Intersection(bounds, reach);
    if (bounds.IsRectEmpty())
        return;

    CRect withMargin = bounds;
    withMargin.InflateRect(feather, feather);
    Plane mask(withMargin);

    Rasterizer rasterizer;
    Rasterize(rasterizer, mask.rect);
    rasterizer.Render(mask.rect, mask.view.bits, mask.view.pitch);
    CutAwayRim(mask, area->polygons, conditions.viewTransform, feather);

    CConvolver blur;
    blur.SetGaussian(feather, 2.0);
    blur.Convolve(mask.view, mask.view, CRect(CPoint(), mask.rect.Size()));

    if (feathered)
        for (int y = bounds.top; y < bounds.bottom; ++y)
            rows::Multiply(mask.At(bounds.left, y), feathered.At(bounds.left, y), bounds.Width());
    feathered = std::move(mask);
}

} // namespace TovixGDI
