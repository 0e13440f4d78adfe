#pragma once

#include "platform/geometry/Transform.h"

#include <vector>

namespace TovixGDI {

// The world transforms and the view transform of a render target, with their product and its inverse
class RenderTargetTransformStack {
public:
    void         Push(const T2DLtGeneral&); // acts before those pushed earlier
    void         Pop();                     // with nothing pushed, the world transform becomes the identity
    T2DLtGeneral Top() const;

    void Clear() { *this = {}; }
    void SetTransform(const T2DLtGeneral&); // in place of all pushed ones, until the next push
    void SetViewTransform(const T2DLtGeneral&);
    void Swap(RenderTargetTransformStack& other) { std::swap(*this, other); }

    size_t                           CountWorldTransforms() const { return pushed.size(); }
    const std::vector<T2DLtGeneral>& GetWorldTransformStack() const { return pushed; } // the oldest first

    const T2DLtGeneral& GetCombinedWorldTransforms() const { return combinedWorld; }
    const T2DLtGeneral& GetViewTransform() const { return view; }
    const T2DLtGeneral& GetCurrentTransform() const { return current; }
    const T2DLtGeneral& GetCurrentInverseTransform() const { return inverse; }

private:
    void UpdateCurrentTransform();

    std::vector<T2DLtGeneral> pushed;
    std::vector<T2DLtGeneral> before; // the product before each push: a pop leaves no rounding behind
    T2DLtGeneral              combinedWorld, view, current, inverse;
};

} // namespace TovixGDI
