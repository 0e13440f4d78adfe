#include "src/rendertarget/RenderTargetClips.h"

namespace TovixGDI {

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

void RenderTargetClips::PushHardArea(T2DPolyPolygon polygons, T2DFill rule) {
    ClipAreaStackEntry& entry = PushEntry(polygons.GetBBox());
    if (entry.bounds.IsRectEmpty() || polygons.IsRect())
        return;
    if (entry.shape) {
        if (!T2DShapeMan::Intersect(polygons, rule, entry.shape->polygons, entry.shape->rule, &polygons))
            entry.bounds.SetRectEmpty();
        rule = T2DFill::EvenOdd;
    }
    entry.shape = std::make_shared<Shape>(Shape{std::move(polygons), rule});
}

void RenderTargetClips::PushSoftArea(const CRect& bounds, size_t groupsUnder) {
    PushEntry(bounds).groupsUnder = groupsUnder;
}

std::optional<size_t> RenderTargetClips::PopArea() {
    if (areas.empty())
        return std::nullopt;
    const std::optional<size_t> groupsUnder = areas.back().groupsUnder;
    areas.pop_back();
    return groupsUnder;
}

CRect RenderTargetClips::LimitToAreas(CRect rect) const {
    return areas.empty() ? rect : Intersection(rect, areas.back().bounds);
}

const Coverage* RenderTargetClips::GetCoverage(const CRect& within) {
    if (areas.empty() || !areas.back().shape)
        return nullptr;
    Shape& shape = *areas.back().shape;
    if (!within.IsRectEmpty() && Intersection(shape.covered, within) != within) {
        shape.covered.UnionRect(shape.covered, within);
        Rasterizer rasterizer(shape.covered);
        rasterizer.SetFill(shape.rule);
        rasterizer.Add(shape.polygons);
        shape.coverage.Assign(rasterizer);
    }
    return &shape.coverage;
}

} // namespace TovixGDI
