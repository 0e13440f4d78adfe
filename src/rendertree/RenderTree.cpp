/*
 * Stores one recording as a tree whose nodes live in an arena, with states and transforms pooled
 * in deques so that their addresses stay valid while more are added. BeginTree empties everything
 * and makes a root with default state and transform; what is made through the tree afterwards
 * lasts until ClearTree. The view is kept with its inverse, to carry rectangles between the page
 * and recorded pixels.
 */
#include "src/rendertree/RenderTree.h"

#include "src/colour/GDIColourTransform.h"
#include "src/rendertree/RenderTreeVisitor.h"
#include "src/rendertree/TreeBitmaps.h"

namespace TovixGDI {
namespace {

template <class Value>
const Value* Intern(std::deque<Value>& pool, const Value& value) {
    // Only the last two values are compared: A, B, A, B stores two, but A, B, C, A stores A again.
    // Different addresses therefore do not prove different values.
    for (size_t back = 1; back <= 2 && back <= pool.size(); ++back)
        if (const Value& pooled = pool[pool.size() - back]; pooled == value)
            return &pooled;
    return &pool.emplace_back(value);
}

} // namespace

RenderTree::RenderTree() = default;
RenderTree::~RenderTree() { ClearTree(); }

TreeNodeRoot* RenderTree::BeginTree() {
    ClearTree();
    root = MakeNode<TreeNodeRoot>(this);
    root->SetState(MakeState({}));
    root->SetTransform(MakeTransform({}));
    return root;
}

void RenderTree::ClearTree() {
    // Releasing the arena runs no destructors, so each node is destroyed by hand before its memory
    // goes.
    for (TreeNode* const node : nodes)
        if (node)
            node->~TreeNode();
    nodes.clear();
    arena.release();
    root = nullptr;
    states.clear();
    transforms.clear();
    SetViewTransform({});
    deviceRect.SetRectEmpty();
    colourTransform = nullptr;
    warnings.clear();
}

const RenderTreeState* RenderTree::MakeState(const RenderTreeState& state) { return Intern(states, state); }

const T2DLtGeneral* RenderTree::MakeTransform(const T2DLtGeneral& transform) {
    if (transforms.empty())
        transforms.emplace_back();
    return transform.IsIdentity() ? &transforms.front() : Intern(transforms, transform);
}

void RenderTree::SetViewTransform(const T2DLtGeneral& transform) {
    view        = transform;
    inverseView = transform.GetInverse();
}

CRect RenderTree::GetViewRect() const {
    return deviceRect.IsRectEmpty() ? CRect() : inverseView.ApplyToMaxRect(deviceRect);
}

CRect RenderTree::ToRecordedPixels(const CRect& pixels, const T2DLtGeneral& other) const {
    if (pixels.IsRectEmpty())
        return {};
    // Goes back to the page first, then on to the recording: if the other view doubles and this
    // one does not scale, 10 to 20 becomes 5 to 10.
    return other == view ? pixels : (other.GetInverse() + view).ApplyToMaxRect(pixels);
}

void RenderTree::SetColourTransform(const CGDIColourTransform* transform) {
    colourTransform = HoldColourTransform(transform);
}

void RenderTree::Accept(RenderTreeVisitor& visitor) const { visitor.VisitTree(this); }

void RenderTree::Accept(RenderTreeMutator& mutator) {
    if (root)
        mutator.VisitRoot(root);
}

Kernel::CPtr<CBitmap> RenderTree::GetBitmap(const CSize& size, const CRect& rect, bool cmyk) const {
    return GetRenderTreeBitmap(this, size, rect, cmyk);
}

} // namespace TovixGDI
