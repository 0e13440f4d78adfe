#pragma once

#include "src/rendertree/TreeNode.h"

#include <deque>
#include <memory_resource>

namespace TovixGDI {

class RenderTreeMutator;

// One recording of a page, as a TreeRenderTarget makes it. One thread builds it; then any number may read it.
class RenderTree : public Kernel::CRefCount {
public:
    RenderTree();
    RenderTree(const RenderTree&)            = delete;
    RenderTree& operator=(const RenderTree&) = delete;
    ~RenderTree() override;

    TreeNodeRoot* BeginTree(); // clears it first
    void          ClearTree();

    // What these answer lives until the tree is cleared. A value equal to one of the last two is shared.
    const RenderTreeState* MakeState(const RenderTreeState&);
    const T2DLtGeneral*    MakeTransform(const T2DLtGeneral&);

    template <class Node, class... Arguments>
    Node* MakeNode(Arguments&&... arguments) {
        TreeNode*&  entry = nodes.emplace_back();
        Node* const node =
            new (arena.allocate(sizeof(Node), alignof(Node))) Node(std::forward<Arguments>(arguments)...);
        node->copyInto = [](RenderTree& tree, const TreeNode& original) -> TreeNode* {
            return tree.MakeNode<Node>(static_cast<const Node&>(original));
        };
        entry = node;
        return node;
    }

    // A node of another tree, which lends its state and transform, and outlives this one
    TreeNode* MakeCopy(const TreeNode& node) { return node.copyInto(*this, node); }

    const TreeNodeRoot* GetRoot() const { return root; } // null: not begun
    TreeNodeRoot*       GetRoot() { return root; }

    bool  IsEmpty() const { return !root || !root->GetFirstChild(); }
    CRect GetTotalBBox() const { return root ? root->GetDeviceBBox() : CRect(); }
    int   GetTotalNodeCount() const { return root ? root->GetTotalChildCount() + 1 : 0; }

    // The pixels that were being drawn, and the same on the page
    void         SetDeviceRect(const CRect& rect) { deviceRect = rect; }
    const CRect& GetDeviceRect() const { return deviceRect; }
    CRect        GetViewRect() const;

    // From the page to the pixels of the recording
    void                SetViewTransform(const T2DLtGeneral&);
    const T2DLtGeneral& GetViewTransform() const { return view; }
    const T2DLtGeneral& GetInverseViewTransform() const { return inverseView; }

    // Node boxes are in the pixels of the recording. This is an area of any other view of the page in those
    // pixels, rounded outward.
    CRect ToRecordedPixels(const CRect& pixels, const T2DLtGeneral& view) const;

    // Of pictures and letters that could not be had while it was recorded, and for which boxes stand
    void                OutputWarning(const CString& text) { warnings.push_back(text); }
    const CStringArray& GetOutputWarnings() const { return warnings; }

    void                       SetColourTransform(const CGDIColourTransform*); // for the replay; may be null
    const CGDIColourTransform* GetColourTransform() const { return colourTransform.get(); }

    void Accept(RenderTreeVisitor&) const;
    void Accept(RenderTreeMutator&);

    Kernel::CPtr<CBitmap> GetBitmap(const CSize&, const CRect&, bool cmyk) const; // see GetRenderTreeBitmap

private:
    std::pmr::monotonic_buffer_resource arena;
    std::vector<TreeNode*>              nodes; // in the arena; null where making one has failed
    TreeNodeRoot*                       root = nullptr;
    std::deque<RenderTreeState>         states;
    std::deque<T2DLtGeneral>            transforms; // the identity first

    T2DLtGeneral                            view, inverseView;
    CRect                                   deviceRect;
    CStringArray                            warnings;
    Kernel::CPtr<const CGDIColourTransform> colourTransform;
};

} // namespace TovixGDI
