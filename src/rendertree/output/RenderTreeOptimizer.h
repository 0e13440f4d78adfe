#pragma once

#include "src/rendertree/RenderTreeVisitor.h"

#include <unordered_map>

namespace TovixGDI {

class RenderTreeDevice;

// Gathers neighbouring leaves that a device cannot draw into simple groups, each to be output as one bitmap.
// Leaves that overlap keep their order. The recorded tree is only read: the groups stand in a copy of it.
class RenderTreeOptimizer : public RenderTreeMutator {
public:
    // The device is borrowed; the scale leads from the page to the pixels of its rasters.
    RenderTreeOptimizer(RenderTreeDevice*, const T2DLtScale& rasterScale);

    void VisitRoot(TreeNodeRoot*) override;

    // For the device, while both the visited tree and this live. With nothing to gather it is the visited
    // one.
    const RenderTree* GetTree() const { return copy ? copy.get() : visited; }

private:
    using Run = std::vector<const TreeNode*>;

    struct NodeCache {
        const TreeNode* node; // null: it has joined a run
        bool            rasterise;
        bool            joins; // others, in one picture
        CRect           box;   // in raster pixels
    };

    void FindRuns(const TreeNodeGroup&);
    bool NeedsRaster(const TreeNode&) const;
    bool CanCombine(const NodeCache&, const CRect& bounds, std::span<const CRect> joined) const;
    Run  TakeRun(std::span<NodeCache> fromSeed) const;
    void CopyChildren(RenderTree& arranged, const TreeNodeGroup& from, TreeNodeGroup& to) const;

    RenderTreeDevice* device;
    T2DLtScale        rasterScale;
    bool              hasAlpha;
    double            combineFactor; // by which a union may be larger than its larger part

    std::unordered_map<const TreeNode*, Run> runs; // by their first; empty for those that have joined it
    const RenderTree*                        visited = nullptr;
    Kernel::CPtr<RenderTree>                 copy;
};

} // namespace TovixGDI
