#pragma once

#include "platform/geometry/Transform.h"

#include <span>

namespace TovixRaster {

constexpr int subpixelBits = 8;
constexpr int subpixels    = 1 << subpixelBits; // to a pixel

// In subpixels from the origin of its list; never level
struct Edge {
    int32_t x0, y0, x1, y1;
};

// The straight edges of a path, as far as they matter inside a clip
class EdgeList {
public:
    void Reset(const CRect& clip);

    // For CPoint and T2DDblPoint. Kinds as in a curve.
    template <class Point>
    void AddRing(std::span<const Point>, const T2DLtGeneral& toDevice);
    template <class Point>
    void AddCurve(std::span<const Point>, std::span<const BYTE> kinds, const T2DLtGeneral& toDevice,
                  double tolerance);

    std::span<const Edge> Get() const { return {edges.data(), count}; }
    CPoint                GetOrigin() const { return origin; } // in device pixels
    CRect                 GetBounds() const;                   // in device pixels, inside the clip

private:
    T2DLtGeneral ToSubpixels(const T2DLtGeneral& toDevice) const;

    void         AddCubic(const T2DDblPoint (&control)[4], double tolerance);
    T2DDblPoint* ExtendRing(size_t points);
    void         CloseRing();

    template <class PointAt>
    bool AddNearRing(size_t points, PointAt);
    void CommitRing(size_t end, const RECT& ringExtent);

    // Both only grow; the counts tell how much is in use.
    std::vector<Edge>        edges;
    std::vector<T2DDblPoint> ring; // being gathered, in subpixels
    size_t                   count = 0, ringCount = 0;

    CPoint origin;       // not (0, 0) only for a clip millions of pixels out
    RECT   clip, extent; // in subpixels; the extent of all points
};

} // namespace TovixRaster
