// Ways to record small pages and to look at their trees
#pragma once

#include "tests/rendertarget/Target.h"

#include <TovixGDI/RenderTrees.h>

namespace test {

// Clip and view are set after BeginDraw and before the page draws; size is in device pixels, while
// the page draws in the units of the view. The returned pointer keeps the tree when the recorder
// goes.
template <class Page>
Kernel::CPtr<RenderTree> Record(Page page, CSize size = {100, 100}, const T2DLtGeneral& view = {}) {
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.SetViewTransform(view);
    recorder.SetDeviceClipRect({{}, size});
    page(recorder);
    recorder.EndDraw();
    return recorder.GetTree();
}

inline void Paint(IRenderTarget& target, const CRect& rect, const CGDIBrush& brush = {}) {
    target.DrawRectangle(rect, &brush, nullptr);
}

// The node must be a group: a leaf has no AsGroup to follow.
inline std::vector<const TreeNode*> ChildrenOf(const TreeNode* group) {
    std::vector<const TreeNode*> children;
    for (const TreeNode* child = group->AsGroup()->GetFirstChild(); child; child = child->GetNext())
        children.push_back(child);
    return children;
}

// As "Layer(Line Text) Bitmap"
inline std::string ShapeOf(const TreeNode* group) {
    std::string shape;
    for (const TreeNode* child : ChildrenOf(group)) {
        const std::string name = child->AsStringA();
        // Cuts the eight letters of "TreeNode" and all from the first bracket on: "TreeNodeText("
        // becomes "Text".
        shape += (shape.empty() ? "" : " ") + name.substr(8, name.find('(') - 8);
        if (child->AsGroup())
            shape += "(" + ShapeOf(child) + ")";
    }
    return shape;
}

// Each stripe walks the whole tree, so a node whose box is too small goes missing in some stripe.
// The clip of the last stripe stays set on the target.
inline void ReplayInStripes(Target& target, const RenderTree& tree, int rows) {
    const CSize size = target.GetBitmap()->Size();
    for (int y = 0; y < size.cy; y += rows) {
        const CRect stripe(0, y, size.cx, y + rows);
        target.SetDeviceClipRect(stripe);
        RenderTargetRenderTreeVisitor(target, stripe, nullptr).VisitTree(&tree);
    }
}

} // namespace test
