/*
 * Keeps the product of the pushed transforms as a running value and, after each change to it or to
 * the view, works out the current transform and its inverse, so that reading either costs nothing.
 */
#include "src/rendertarget/RenderTargetTransformStack.h"

namespace TovixGDI {

void RenderTargetTransformStack::Push(const T2DLtGeneral& transform) {
    // The first push starts from the identity, not from what SetTransform has set; popping it
    // gives the identity too.
    before.push_back(pushed.empty() ? T2DLtGeneral() : combinedWorld);
    pushed.push_back(transform);
    combinedWorld = transform + before.back();
    UpdateCurrentTransform();
}

void RenderTargetTransformStack::Pop() {
    if (pushed.empty()) {
        combinedWorld.SetToIdentity();
    } else {
        combinedWorld = before.back();
        before.pop_back();
        pushed.pop_back();
    }
    UpdateCurrentTransform();
}

T2DLtGeneral RenderTargetTransformStack::Top() const {
    return pushed.empty() ? T2DLtGeneral() : pushed.back();
}

void RenderTargetTransformStack::SetTransform(const T2DLtGeneral& transform) {
    combinedWorld = transform;
    pushed.clear();
    before.clear();
    UpdateCurrentTransform();
}

void RenderTargetTransformStack::SetViewTransform(const T2DLtGeneral& transform) {
    view = transform;
    UpdateCurrentTransform();
}

void RenderTargetTransformStack::UpdateCurrentTransform() {
    current = combinedWorld + view;
    inverse = current.GetInverse();
}

} // namespace TovixGDI
