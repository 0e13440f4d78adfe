#include "src/devices/ClipMap.h"

#include "platform/base/Numbers.h"
#include "src/attributes/Feather.h"
#include "src/devices/BlendRows.h"
#include "src/devices/Intensity.h"
#include "src/strokes/BrushEdge.h"

#include <algorithm>

namespace TovixGDI {

std::shared_ptr<const ClipMap> ClipMap::For(const std::shared_ptr<const ClipArea>& areas,
                                            const Conditions&                      conditions,
                                            const std::shared_ptr<const ClipMap>&  earlier) {
    if (!areas)
        return nullptr;
    std::shared_ptr<const ClipMap> map = earlier && earlier->conditions == conditions ? earlier : nullptr;
    if (map && map->area == areas)
        return map;

    std::vector<std::shared_ptr<const ClipArea>> stack;
    for (auto area = areas; area; area = area->below)
        stack.push_back(area);
    std::ranges::reverse(stack);

    while (map && (map->level >= stack.size() || map->area != stack[map->level]))
        map = map->below;
    for (size_t level = map ? map->level + 1 : 0; level < stack.size(); ++level)
        map = std::make_shared<ClipMap>(stack[level], conditions, map);
    return map;
}

// One after another, as the areas go
ClipMap::~ClipMap() {
    while (below.use_count() == 1)
        below = std::shared_ptr(below->below);
}

ClipMap::ClipMap(std::shared_ptr<const ClipArea> top, const Conditions& conditions,
                 std::shared_ptr<const ClipMap> rest)
    : area(std::move(top)), conditions(conditions), toDevice(area->GetToWorld() + conditions.viewTransform),
      below(std::move(rest)), bounds(conditions.target) {
    if (below) {
        level     = below->level + 1;
        sharp     = below->sharp;
        feathered = below->feathered;
        bounds    = below->bounds;
    }
    const int feather =
        RoundHalfEven(std::max(area->parameters.feather, 0) * std::abs(toDevice.GetScale().GetX()));
    BrushEdge edge(area->parameters.edge);
    if (edge.IsInk())
        edge.Follow(area->polygons.points, area->polygons.counts);
    if (feather > 0 || edge.IsInk())
        AddSoftArea(feather, edge);
    else
        AddSharpArea();
}

void ClipMap::Render(const Plane& mask) const {
    const CRect part = Intersection(mask.rect, bounds);
    if (part.IsRectEmpty())
        return;
    if (sharp)
        sharp->Render(part, mask.At(part.left, part.top), mask.view.pitch);
    for (int y = part.top; feathered && y < part.bottom; ++y)
        if (sharp)
            blendrows::Multiply(mask.At(part.left, y), feathered.At(part.left, y), part.Width());
        else
            std::copy_n(feathered.At(part.left, y), part.Width(), mask.At(part.left, y));
}

void ClipMap::Rasterize(Rasterizer& rasterizer, const CRect& clip, const T2DLtGeneral& transform,
                        TagDrawQuality quality, double gamma) const {
    CIntensityGenerator generator;
    generator.SetGamma(gamma);
    if (area->parameters.fillMode == WINDING)
        generator.SetPolygonFillMode(TagPolyFillMode::Winding);
    generator.Rasterize(rasterizer, clip, area->polygons.points, area->polygons.counts, transform, quality);
}

void ClipMap::AddSharpArea() {
    Rasterizer rasterizer;
    Rasterize(rasterizer, bounds, toDevice, conditions.quality, conditions.gamma);
    auto own = std::make_shared<Coverage>(rasterizer);
    if (sharp) {
        auto common = std::make_shared<Coverage>();
        common->AssignIntersection(own->GetSpans(), *sharp);
        own = std::move(common);
    }
    sharp  = std::move(own);
    bounds = Intersection(bounds, sharp->GetBounds());
}

void ClipMap::AddSoftArea(int feather, const BrushEdge& edge) {
    CRect reach = toDevice.ApplyToMaxRect(area->polygons.GetBBox());
    reach.InflateRect(feather, feather);
    bounds = Intersection(bounds, reach);
    if (bounds.IsRectEmpty())
        return;

    Plane mask;
    if (feather > 0) {
        const auto add = [&](Rasterizer& rasterizer, const CRect& clip, const T2DLtGeneral& transform) {
            Rasterize(rasterizer, clip, transform, conditions.quality, conditions.gamma);
        };
        mask = MakeFeatheredMask(area->polygons, ClipParameters::GetFillRule(&area->parameters), add,
                                 toDevice, feather, CLineStyle::Join_Direct, bounds);
    } else {
        mask = Plane(bounds);
        Rasterizer rasterizer;
        Rasterize(rasterizer, bounds, toDevice, TagDrawQuality::Aliased, edge.GetThreshold());
        rasterizer.Render(bounds, mask.view.bits, mask.view.pitch);
    }
    edge.Apply(mask, toDevice, false);

    if (feathered)
        for (int y = bounds.top; y < bounds.bottom; ++y)
            blendrows::Multiply(mask.At(bounds.left, y), feathered.At(bounds.left, y), bounds.Width());
    feathered = std::move(mask);
}

} // namespace TovixGDI
