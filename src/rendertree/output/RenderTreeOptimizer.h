#pragma once

#include "src/rendertree/RenderTreeVisitor.h"

namespace TovixGDI {

class RenderTreeDevice;

// Gathers neighbouring leaves that a device cannot draw into simple groups, each to be output as one bitmap.
// Leaves that overlap keep their order. The groups stay in the tree.
class RenderTreeOptimizer : public RenderTreeMutator {
public:
    // The device is borrowed; the scale leads from the page to the pixels of its rasters.
    RenderTreeOptimizer(RenderTreeDevice*, const T2DLtScale& rasterScale);

    void VisitRoot(TreeNodeRoot*) override;

private:
    struct NodeCache {
        TreeNode* node; // null: it has moved into a group
        bool      rasterise;
        CRect     box; // in raster pixels
    };

    void VisitGroup(RenderTree&, TreeNodeGroup&);
    bool NeedsRaster(const TreeNode&) const;
    bool CanCombine(const NodeCache&, const CRect& bounds) const;

    std::vector<TreeNode*> TakeRun(std::span<NodeCache> fromSeed) const;

    RenderTreeDevice* device;
    T2DLtScale        rasterScale;
    double            combineFactor; // by which a union may be larger than its larger part
};

} // namespace TovixGDI
