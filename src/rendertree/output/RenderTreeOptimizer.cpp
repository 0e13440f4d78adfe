#include "src/rendertree/output/RenderTreeOptimizer.h"

#include "src/rendertree/RenderTree.h"
#include "src/rendertree/output/RenderTreeDevice.h"

#include <algorithm>

namespace TovixGDI {
namespace {

double AreaOf(const CRect& rect) { return double(rect.Width()) * rect.Height(); }

} // namespace

// A device that leaves holes in a bitmap loses little by the empty parts of a larger one.
RenderTreeOptimizer::RenderTreeOptimizer(RenderTreeDevice* device, const T2DLtScale& rasterScale)
    : device(device), rasterScale(rasterScale) {
    using enum RenderTreeDeviceSettings::Transparency;
    const RenderTreeDeviceSettings* const settings = device->GetSettings();
    const auto transparency = (settings ? *settings : RenderTreeDeviceSettings()).transparency;
    combineFactor           = transparency == Mask || transparency == Alpha ? 2 : 1;
}

void RenderTreeOptimizer::VisitRoot(TreeNodeRoot* root) {
    if (root)
        VisitGroup(*root->GetOwner(), *root);
}

bool RenderTreeOptimizer::NeedsRaster(const TreeNode& node) const {
    device->SetWorldTransform(node.GetTransform());
    if (const TreeNodeGraphic* const graphic = node.AsGraphic())
        return device->GetPenBrushAction(graphic->GetBrush(), graphic->GetPen(), false,
                                         dynamic_cast<const TreeNodeText*>(graphic)) &
               DevicePenBrushAction::Raster;
    const TreeNodeBitmap* const picture = node.AsBitmap();
    return picture && device->GetBitmapAction(picture->GetBitmap(), picture->GetRect(), picture->GetBrush()) &
                          DeviceBitmapAction::Raster;
}

bool RenderTreeOptimizer::CanCombine(const NodeCache& entry, const CRect& bounds) const {
    if (!entry.rasterise && !entry.node->AsBitmap())
        return false;
    CRect both;
    both.UnionRect(bounds, entry.box);
    const double larger = std::max(AreaOf(entry.box), AreaOf(bounds));
    return larger > 0 && AreaOf(both) <= combineFactor * larger;
}

// The seed and the nodes that join it, which leave the cache. None is moved past one that it overlaps.
std::vector<TreeNode*> RenderTreeOptimizer::TakeRun(std::span<NodeCache> entries) const {
    std::vector<TreeNode*> run{entries.front().node};
    std::vector<CRect>     skipped;
    CRect                  bounds = entries.front().box;
    for (NodeCache& entry : entries.subspan(1)) {
        if (!entry.node)
            continue;
        const auto overlaps = [&](const CRect& box) { return BoxesOverlap(box, entry.box); };
        if (CanCombine(entry, bounds) && std::ranges::none_of(skipped, overlaps)) {
            bounds.UnionRect(bounds, entry.box);
            run.push_back(std::exchange(entry.node, nullptr));
        } else if (overlaps(bounds)) {
            break;
        } else {
            skipped.push_back(entry.box);
        }
    }
    return run;
}

void RenderTreeOptimizer::VisitGroup(RenderTree& tree, TreeNodeGroup& group) {
    // What is one bitmap already stays as it is.
    if (const auto* const simple = dynamic_cast<TreeNodeSimpleGroup*>(&group);
        simple && simple->IsOutputAsRaster())
        return;
    std::vector<NodeCache> cache;
    for (TreeNode* child = group.GetFirstChild(); child; child = child->GetNext()) {
        if (child->AsGroup())
            VisitGroup(tree, *child->AsGroup());
        cache.push_back({child, NeedsRaster(*child), {}});
    }

    // Exact boxes run the line styles, so they are only taken from the first seed on.
    const auto seed = std::ranges::find_if(cache, &NodeCache::rasterise);
    if (cache.end() - seed > 1)
        for (NodeCache& entry : std::span(seed, cache.end()))
            entry.box = entry.node->GetExactBBox(rasterScale, 1);

    std::vector<TreeNode*> children;
    for (auto entry = cache.begin(); entry != cache.end(); ++entry) {
        if (!entry->node)
            continue;
        children.push_back(entry->node);
        if (!entry->rasterise)
            continue;
        if (const std::vector<TreeNode*> run = TakeRun({entry, cache.end()}); run.size() > 1) {
            auto* const raster = tree.MakeNode<TreeNodeSimpleGroup>(true);
            raster->SetState(&group.GetState());
            raster->SetTransform(&group.GetTransform());
            raster->SetChildren(run);
            children.back() = raster;
        }
    }
    group.SetChildren(children);
}

} // namespace TovixGDI
