/*
 * Carries a walk from the root of a tree through its groups to the leaves, each node choosing its
 * visit through Accept. On the way, shapes are broken into polygons and curves by Describe, and
 * the flag can end the walk between siblings.
 */
#include "src/rendertree/RenderTreeVisitor.h"

#include "platform/base/Host.h"
#include "src/rendertree/RenderTree.h"

namespace TovixGDI {

RenderTreeVisitor::RenderTreeVisitor(AbortFlag* flag) { SetAbortFlag(flag); }

void RenderTreeVisitor::SetAbortFlag(AbortFlag* flag) {
    abortFlag = flag ? flag : Kernel::MakePtr<AbortFlag>();
}

void RenderTreeVisitor::VisitTree(const RenderTree* tree) {
    if (tree && tree->GetRoot())
        VisitRoot(tree->GetRoot());
}

void RenderTreeVisitor::VisitChildren(const TreeNodeGroup* group) {
    for (const TreeNode* child = group->GetFirstChild(); child && !IsAborting(); child = child->GetNext())
        child->Accept(this);
}

void RenderTreeVisitor::VisitGeometry(const TreeNodeGraphic* node) {
    // This adapter lives on the stack for one call and passes each described part on at once, so
    // an outline of three items causes three visits with the same node.
    struct Parts final : TreeNodeGraphic::Geometry {
        Parts(RenderTreeVisitor& visitor, const TreeNodeGraphic* node) : visitor(visitor), node(node) {}

        void Add(std::span<const CPoint> points, std::span<const int> counts, bool closed) override {
            visitor.VisitPolyPolygon(node, points.data(), counts.data(), int(counts.size()), closed);
        }
        void Add(const T2DPolyCurve& shape) override { visitor.VisitPolyCurve(node, &shape); }

        RenderTreeVisitor&     visitor;
        const TreeNodeGraphic* node;
    } parts(*this, node);
    node->Describe(parts);
}

void RenderTreeVisitor::VisitPolyPolyCurve(const TreeNodeGraphic* node, const T2DPolyPolyCurve* shapes) {
    for (const auto& shape : shapes->curves)
        if (shape)
            VisitPolyCurve(node, shape.get());
}

bool RenderTreeVisitor::PumpUI() {
    constexpr DWORD interval = 100; // milliseconds
    // Unsigned subtraction keeps the interval right when the tick count wraps: 50 less 0xFFFFFFF0
    // is 66.
    if (canPump && Host().pump && GetTickCount() - lastPump >= interval) {
        Host().pump();
        lastPump = GetTickCount();
    }
    return IsAborting();
}

} // namespace TovixGDI
