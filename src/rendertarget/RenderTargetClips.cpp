/*
 * Keeps two independent stacks that limit drawing: rectangles, whose union is built when asked
 * for, and areas, which cut each other down. An area is combined with those below it as it is
 * pushed, so the newest entry alone gives bounds and coverage, and a pop just drops it. Outlines
 * are rasterized only when GetCoverage needs them, and the result is kept for later calls. Masks
 * of soft areas are not stored here but come with the query.
 */
#include "src/rendertarget/RenderTargetClips.h"

namespace TovixGDI {
namespace {

constexpr int unitsPerPixel = 256;

CRect ToPixels(const CRect& units) { return T2DLtScale(1. / unitsPerPixel).ApplyToMaxRect(units); }

// What reaches too far for such fine units is first cut to those pixels that have them.
T2DPolyPolygon ToUnits(const T2DPolyPolygon& polygons, T2DFill& rule, const T2DLtGeneral& toDevice) {
    // 8388607 pixels: times 256 that is 2147483392, which still fits 32 bits.
    constexpr int   farthest = INT32_MAX / unitsPerPixel;
    constexpr CRect reach(-farthest, -farthest, farthest, farthest);

    T2DPolyPolygon fine = polygons;
    // Within reach, placing and scaling are one transform, so fractions of a pixel survive as
    // units.
    if (const CRect box = toDevice.ApplyToMaxRect(polygons.GetBBox()); Intersection(box, reach) == box) {
        fine.Transform(toDevice + T2DLtScale(unitsPerPixel));
        return fine;
    }
    fine.Transform(toDevice);
    T2DShapeMan::Intersect(fine, rule, reach, T2DFill::EvenOdd, &fine);
    fine.Transform(T2DLtScale(unitsPerPixel));
    // The cut outline no longer follows the rule it came with; the caller must go on with this
    // one.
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

// Null means no limit. The list lasts until the next push or pop of a rectangle.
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

// The new entry shares the outline below it, and with it any coverage already made. The reference
// holds only until areas changes again.
RenderTargetClips::ClipAreaStackEntry& RenderTargetClips::PushEntry(const CRect& bounds) {
    ClipAreaStackEntry entry;
    entry.bounds = LimitToAreas(bounds);
    entry.shape  = areas.empty() ? nullptr : areas.back().shape;
    areas.push_back(std::move(entry));
    return areas.back();
}

// A rectangle is tested again after the transform, since a turned one needs an outline. If it is
// still upright, its box is enough and the inherited shape stays.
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
    // Nothing can show, nor in any area pushed on top, so the outline is not worked out.
    if (entry.bounds.IsRectEmpty())
        return;
    if (entry.shape) {
        if (!T2DShapeMan::Intersect(polygons, rule, entry.shape->polygons, entry.shape->rule, &polygons))
            entry.bounds.SetRectEmpty();
        rule = T2DFill::EvenOdd;
    }
    // A new shape, because entries below may still use the old one.
    entry.shape = std::make_shared<Shape>(Shape{std::move(polygons), rule});
}

void RenderTargetClips::PushSoftArea(const CRect& bounds) { PushEntry(bounds).isSoft = true; }

bool RenderTargetClips::PopArea() {
    if (areas.empty())
        return false;
    const bool wasSoft = areas.back().isSoft;
    areas.pop_back();
    return wasSoft;
}

CRect RenderTargetClips::LimitToAreas(CRect rect) const {
    return areas.empty() ? rect : Intersection(rect, areas.back().bounds);
}

const Coverage* RenderTargetClips::GetCoverage(const CRect& within) {
    if (areas.empty() || !areas.back().shape)
        return nullptr;
    Shape& shape = *areas.back().shape;
    // The covered part only grows: made for x from 0 to 100 and asked for 50 to 150, it is made
    // anew for 0 to 150, so that alternating requests do not rasterize each time.
    if (!within.IsRectEmpty() && Intersection(shape.covered, within) != within) {
        shape.covered.UnionRect(shape.covered, within);
        Rasterizer rasterizer(shape.covered);
        rasterizer.SetFill(shape.rule);
        rasterizer.Add(shape.polygons, T2DLtScale(1. / unitsPerPixel));
        shape.coverage.Assign(rasterizer);
    }
    return &shape.coverage;
}

// Masks require at least one pushed area, whose entry keeps the product.
const Coverage* RenderTargetClips::GetCoverage(const CRect& within, std::span<const Plane> masks) {
    const Coverage* const hard = GetCoverage(within);
    if (masks.empty())
        return hard;
    ClipAreaStackEntry& top     = areas.back();
    const CRect         covered = hard ? top.shape->covered : CRect();
    // Only the number of masks and the covered part are compared, so an entry's masks must keep
    // their contents while it stands.
    if (top.masks == masks.size() && top.covered == covered)
        return &top.faded;

    const Coverage* all = hard;
    for (const Plane& mask : masks) {
        std::vector<CoverSpan> rows;
        for (int y = mask.rect.top; y < mask.rect.bottom; ++y)
            rows.push_back({mask.rect.left, mask.rect.Width(), mask.At(mask.rect.left, y), 255, y});
        // Built apart from top.faded, because from the second mask on all points there and is
        // still being read.
        Coverage product;
        all ? product.AssignIntersection(rows, *all) : product.Assign(rows);
        top.faded = std::move(product);
        all       = &top.faded;
    }
    top.masks   = masks.size();
    top.covered = covered;
    return all;
}

} // namespace TovixGDI
