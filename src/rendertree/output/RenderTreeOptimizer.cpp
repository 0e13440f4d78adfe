/*
 * Joins sibling nodes that a device would get as raster anyway into one raster group, so that they
 * need not go out as a bitmap each. A visit first searches the groups for runs, asking the device
 * about their nodes, and only if it finds one does it build a rearranged copy; the visited tree is
 * just read. Both steps share a map keyed by node: a seed holds its whole run, a node that joined
 * it an empty one, and a node without an entry is copied as it stands. The search must therefore
 * be complete before the copying starts.
 */
#include "src/rendertree/output/RenderTreeOptimizer.h"

#include "src/rendertree/RenderTree.h"
#include "src/rendertree/output/ShapeWay.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr size_t mostSkipped = 500;

// In double, as the product for a box of 100000 by 100000 does not fit into 32 bits.
double AreaOf(const CRect& rect) { return double(rect.Width()) * rect.Height(); }

} // namespace

// A device that leaves holes in a bitmap loses little by the empty parts of a larger one.
RenderTreeOptimizer::RenderTreeOptimizer(RenderTreeDevice* device, const T2DLtScale& rasterScale)
    : device(device), rasterScale(rasterScale) {
    using enum RenderTreeDeviceSettings::Transparency;
    const RenderTreeDeviceSettings* const settings = device->GetSettings();
    // Without settings the defaults hold, which means Alpha and so a factor of 2.
    const auto                            transparency =
        settings ? settings->GetTransparency() : RenderTreeDeviceSettings().transparency;
    hasAlpha      = transparency == Alpha;
    combineFactor = transparency == Mask || transparency == Alpha ? 2 : 1;
}

void RenderTreeOptimizer::VisitRoot(TreeNodeRoot* root) {
    runs.clear();
    // Stays null if there is no root or nothing to join, so that no copy of an earlier visit is
    // left.
    copy    = nullptr;
    visited = root ? root->GetOwner() : nullptr;
    if (!root)
        return;
    FindRuns(*root);
    if (runs.empty())
        return;

    const auto          arranged = Kernel::MakePtr<RenderTree>();
    TreeNodeRoot* const top      = arranged->BeginTree();
    top->SetState(&root->GetState());
    top->SetTransform(&root->GetTransform());
    arranged->SetViewTransform(visited->GetViewTransform());
    arranged->SetDeviceRect(visited->GetDeviceRect());
    arranged->SetColourTransform(visited->GetColourTransform());
    CopyChildren(*arranged, *root, *top);
    copy = arranged;
}

bool RenderTreeOptimizer::NeedsRaster(const TreeNode& node) const {
    // Set before the device is asked, and not put back: afterwards the device has the transform of
    // the last node asked about.
    device->SetWorldTransform(node.GetTransform());
    if (const TreeNodeGraphic* const graphic = node.AsGraphic()) {
        const bool text = dynamic_cast<const TreeNodeText*>(graphic);
        const auto ask  = [&](const CGDIBrush& brush, const CGDIPen& pen) {
            // Any answer without Raster is passed on as Native, since only the shapes that end up
            // as one raster matter here.
            const auto action = device->GetPenBrushAction(&brush, &pen, false, text);
            return action & DevicePenBrushAction::Raster ? action : DevicePenBrushAction::Native;
        };
        const ShapePaint paint = DescribePaint(*device, *graphic->GetBrush(), *graphic->GetPen());
        return FindShapeWay(GetRulesOfPages(device->CutsPictures()), paint,
                            hasAlpha ? RenderTreeDeviceSettings::Transparency::Alpha
                                     : RenderTreeDeviceSettings::Transparency::None,
                            ask)
                   .parts == ShapeWay::InOne;
    }
    const TreeNodeBitmap* const picture = node.AsBitmap();
    return picture &&
           device->GetBitmapAction(picture->GetBitmap().get(), picture->GetRect(), picture->GetBrush()) &
               DeviceBitmapAction::Raster;
}

// A picture that the device takes as it is would lose its own resolution, so it joins only where it has to do
// with one of the run.
bool RenderTreeOptimizer::CanCombine(const NodeCache& entry, const CRect& bounds,
                                     std::span<const CRect> joined) const {
    const auto overlaps = [&](const CRect& box) { return BoxesOverlap(box, entry.box); };
    if (!entry.rasterise && (!entry.node->AsBitmap() || std::ranges::none_of(joined, overlaps)))
        return false;
    CRect both;
    both.UnionRect(bounds, entry.box);
    // With a factor of 2, two boxes of 100 by 100 side by side join, as 20000 is no more than
    // twice 10000; with a gap of 10 between them the union is 21000, and they do not. With a
    // factor of 1 the larger box has to cover the other. Two boxes without area never join.
    const double larger = std::max(AreaOf(entry.box), AreaOf(bounds));
    return larger > 0 && AreaOf(both) <= combineFactor * larger;
}

// The seed and the nodes that join it, which leave the cache. None is moved past one that it overlaps, nor
// past so many that a page of thousands would be searched for each.
RenderTreeOptimizer::Run RenderTreeOptimizer::TakeRun(std::span<NodeCache> entries) const {
    Run                run{entries.front().node};
    std::vector<CRect> skipped, joined{entries.front().box};
    CRect              bounds = entries.front().box;
    for (NodeCache& entry : entries.subspan(1)) {
        if (skipped.size() == mostSkipped)
            break;
        // Taken by an earlier run, and so drawn below this seed already: it blocks nothing.
        if (!entry.node)
            continue;
        const auto overlaps = [&](const CRect& box) { return BoxesOverlap(box, entry.box); };
        // A run is drawn at the place of its seed, so whatever joins moves beneath the skipped
        // nodes and must not touch them. If the seed itself may not join, the run stays at one
        // node and the caller drops it.
        if (entries.front().joins && entry.joins && CanCombine(entry, bounds, joined) &&
            std::ranges::none_of(skipped, overlaps)) {
            bounds.UnionRect(bounds, entry.box);
            joined.push_back(entry.box);
            run.push_back(std::exchange(entry.node, nullptr));
        } else if (overlaps(bounds)) {
            break;
        } else {
            skipped.push_back(entry.box);
        }
    }
    return run;
}

void RenderTreeOptimizer::FindRuns(const TreeNodeGroup& group) {
    // What is one bitmap already stays as it is.
    if (const auto* const simple = dynamic_cast<const TreeNodeSimpleGroup*>(&group);
        simple && simple->IsOutputAsRaster())
        return;
    std::vector<NodeCache> cache;
    for (const TreeNode* child = group.GetFirstChild(); child; child = child->GetNext()) {
        if (child->AsGroup())
            FindRuns(*child->AsGroup());
        // With the page each blends for itself.
        cache.push_back({child, NeedsRaster(*child), !hasAlpha || FindBlendMode(*child) == Fill::Normal, {}});
    }

    // Exact boxes run the line styles, so they are only taken from the first seed on.
    const auto seed = std::ranges::find_if(cache, &NodeCache::rasterise);
    // Needs at least two entries, as a seed that comes last has nothing after it to join.
    if (cache.end() - seed > 1)
        for (NodeCache& entry : std::span(seed, cache.end()))
            entry.box = entry.node->GetExactBBox(rasterScale, 1);

    for (auto entry = seed; entry != cache.end(); ++entry) {
        if (!entry->node || !entry->rasterise)
            continue;
        if (Run run = TakeRun({entry, cache.end()}); run.size() > 1) {
            // The run includes its seed, so the seed's entry is emptied here too and has to be
            // filled after the loop, not before.
            for (const TreeNode* const joined : run)
                runs[joined] = {};
            runs[entry->node] = std::move(run);
        }
    }
}

void RenderTreeOptimizer::CopyChildren(RenderTree& arranged, const TreeNodeGroup& from,
                                       TreeNodeGroup& to) const {
    std::vector<TreeNode*> children;
    for (const TreeNode* child = from.GetFirstChild(); child; child = child->GetNext()) {
        const auto run = runs.find(child);
        if (run == runs.end()) {
            children.push_back(arranged.MakeCopy(*child));
            // The copy gets its children from this call, which puts runs within the group in place
            // as well.
            if (child->AsGroup())
                CopyChildren(arranged, *child->AsGroup(), *children.back()->AsGroup());
        } else if (!run->second.empty()) {
            // Only a seed comes here. Nodes with an empty run are left out, as they are copied
            // along with their seed, in their old order.
            std::vector<TreeNode*> joined;
            for (const TreeNode* const node : run->second)
                joined.push_back(arranged.MakeCopy(*node));
            auto* const raster = arranged.MakeNode<TreeNodeSimpleGroup>(true);
            raster->SetState(&from.GetState());
            raster->SetTransform(&from.GetTransform());
            raster->SetChildren(joined);
            children.push_back(raster);
        }
    }
    to.SetChildren(children);
}

} // namespace TovixGDI
