#include "src/rendertarget/RenderTargetClips.h"

namespace TovixGDI {
namespace {

constexpr int unitsPerPixel = 256;

CRect ToPixels(const CRect& units) { return T2DLtScale(1. / unitsPerPixel).ApplyToMaxRect(units); }

// What reaches too far for such fine units is first cut to those pixels that have them.
T2DPolyPolygon ToUnits(const T2DPolyPolygon& polygons, T2DFill& rule, const T2DLtGeneral& toDevice) {
    constexpr int   farthest = INT32_MAX / unitsPerPixel;
    constexpr CRect reach(-farthest, -farthest, farthest, farthest);

    T2DPolyPolygon fine = polygons;
    if (const CRect box = toDevice.ApplyToMaxRect(polygons.GetBBox()); Intersection(box, reach) == box) {
        fine.Transform(toDevice + T2DLtScale(unitsPerPixel));
        return fine;
    }
    fine.Transform(toDevice);
    T2DShapeMan::Intersect(fine, rule, reach, T2DFill::EvenOdd, &fine);
    fine.Transform(T2DLtScale(unitsPerPixel));
    rule = T2DFill::EvenOdd;
    return fine;
}

} // namespace

void RenderTargetClips::PushRect(const CRect& rect) {
    rects.push_back(rect);
    disjointRects.reset();
}

void RenderTargetClips::PopRect() {
    if (!rects.empty())
        rects.pop_back();
    disjointRects.reset();
}

const Kernel::CRectList* RenderTargetClips::GetDisjointRects() {
    if (rects.empty())
        return nullptr;
    if (!disjointRects) {
        disjointRects.emplace();
        for (const CRect& rect : rects)
            disjointRects->AddUnion(rect);
    }
    return &*disjointRects;
}

RenderTargetClips::ClipAreaStackEntry& RenderTargetClips::PushEntry(const CRect& bounds) {
    areas.push_back({LimitToAreas(bounds), areas.empty() ? nullptr : areas.back().shape});
    return areas.back();
}

void RenderTargetClips::PushHardArea(const T2DPolyPolygon& area, T2DFill rule, const T2DLtGeneral& toDevice) {
    if (area.IsRect()) {
        T2DPolyPolygon inPixels = area;
        inPixels.Transform(toDevice);
        if (inPixels.IsRect()) {
            PushEntry(inPixels.GetBBox());
            return;
        }
    }
    T2DPolyPolygon      polygons = ToUnits(area, rule, toDevice);
    ClipAreaStackEntry& entry    = PushEntry(ToPixels(polygons.GetBBox()));
    if (entry.bounds.IsRectEmpty())
        return;
    const std::shared_ptr<Shape> under = entry.shape;
    if (under && under->polygons) {
        if (!T2DShapeMan::Intersect(polygons, rule, *under->polygons, under->rule, &polygons))
            entry.bounds.SetRectEmpty();
        rule = T2DFill::EvenOdd;
    }
    entry.shape = std::make_shared<Shape>(Shape{std::move(polygons), rule, under ? under->soft : nullptr});
}

void RenderTargetClips::PushSoftArea(const Plane& mask) {
    std::vector<CoverSpan> rows;
    for (int y = mask.rect.top; y < mask.rect.bottom; ++y)
        rows.push_back({mask.rect.left, mask.rect.Width(), mask.At(mask.rect.left, y), 255, y});

    const auto         soft  = std::make_shared<Coverage>();
    const auto         made  = std::make_shared<Shape>();
    const Shape* const under = areas.empty() ? nullptr : areas.back().shape.get();
    if (under && under->soft)
        soft->AssignIntersection(rows, *under->soft);
    else
        soft->Assign(rows);
    if (under) {
        made->polygons = under->polygons;
        made->rule     = under->rule;
    }
    made->soft                 = soft;
    PushEntry(mask.rect).shape = made;
}

void RenderTargetClips::PopArea() {
    if (!areas.empty())
        areas.pop_back();
}

CRect RenderTargetClips::LimitToAreas(CRect rect) const {
    return areas.empty() ? rect : Intersection(rect, areas.back().bounds);
}

const Coverage* RenderTargetClips::GetCoverage(const CRect& within) {
    if (areas.empty() || !areas.back().shape)
        return nullptr;
    Shape& shape = *areas.back().shape;
    if (!shape.polygons)
        return shape.soft.get();
    if (!within.IsRectEmpty() && Intersection(shape.covered, within) != within) {
        shape.covered.UnionRect(shape.covered, within);
        Rasterizer rasterizer(shape.covered);
        rasterizer.SetFill(shape.rule);
        rasterizer.Add(*shape.polygons, T2DLtScale(1. / unitsPerPixel));
        if (shape.soft)
            shape.coverage.AssignIntersection(Coverage(rasterizer).GetSpans(), *shape.soft);
        else
            shape.coverage.Assign(rasterizer);
    }
    return &shape.coverage;
}

} // namespace TovixGDI
