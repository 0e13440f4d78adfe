// A net as small quads in pixels. How it is cut depends on the net and the matrix only, never on the area, so
// tiles fit together. Once made it needs the net no more, and any thread may scan any part.
#pragma once

#include "platform/geometry/MeshPatch.h"
#include "platform/raster/QuadScan.h"

#include <functional>

namespace TovixGDI {

class MeshGrid {
public:
    struct Patch {
        int           row, column;
        T2DMesh_Patch surface;
        T2DDblRect    box;
    };

    // Of the values at the two ends of a curve; empty: what the net says
    using Difference = std::function<double(T2DMesh_Node*, T2DMesh_Node*)>;

    MeshGrid(const T2DMesh_Net&, const T2DMatrix3x3& toPixels, int quality, const CRect& area,
             const Difference& = {});

    const std::vector<Patch>& GetPatches() const {
        return patches;
    } // those that may touch the area, row by row

    // Round the whole net; empty when its border stays away from the area
    std::vector<T2DDblPoint> MakeOutline(const T2DMesh_Net&, const T2DMatrix3x3& toPixels) const;

    // visit(four vertices) for the quads that may touch a part of the area. valuesIn(patch) answers the
    // function of u and v that gives a vertex its values.
    template <class ValuesIn, class Visit>
    void ForEachQuad(const CRect& part, ValuesIn valuesIn, Visit visit) const;

    // Likewise for a band that reaches a little to both sides of the net's border, and has the border's
    // values
    template <class ValuesIn, class Visit>
    void ForEachRimQuad(const CRect& part, ValuesIn valuesIn, Visit visit) const;

private:
    static constexpr double rim = 1.5; // pixels

    static bool        Touches(const T2DDblRect&, const CRect&);
    static T2DDblPoint Snap(T2DDblPoint);

    std::vector<T2DMesh_Divisions> across, down; // for each column and row; shared, so patches meet
    std::vector<Patch>             patches;
};

template <class ValuesIn, class Visit>
void MeshGrid::ForEachQuad(const CRect& part, ValuesIn valuesIn, Visit visit) const {
    using Vertex = TovixRaster::QuadVertex<decltype(valuesIn(patches[0])(0.0, 0.0))>;
    std::vector<Vertex> upper, lower;
    for (const Patch& patch : patches) {
        if (!Touches(patch.box, part))
            continue;
        const auto               valuesAt = valuesIn(patch);
        const T2DMesh_Divisions &us = across[patch.column], &vs = down[patch.row];
        const auto fill = [&](std::vector<Vertex>& vertices, const T2DMesh_Curve& curve, double v) {
            vertices.clear();
            for (const double u : us) {
                const T2DDblPoint place = Snap(curve.Evaluate(u));
                vertices.push_back({place.x, place.y, valuesAt(u, v)});
            }
        };

        T2DMesh_Curve bottom = patch.surface.GetCurveAtV(0);
        lower.clear();
        for (size_t j = 1; j < vs.size(); ++j) {
            const T2DMesh_Curve top = std::exchange(bottom, patch.surface.GetCurveAtV(vs[j]));
            upper.swap(lower);
            lower.clear();
            if (!Touches(GetBoxAround(top.points) |= GetBoxAround(bottom.points), part))
                continue;
            if (upper.empty())
                fill(upper, top, vs[j - 1]);
            fill(lower, bottom, vs[j]);
            for (size_t i = 1; i < us.size(); ++i)
                visit(std::array{upper[i - 1], upper[i], lower[i], lower[i - 1]});
        }
    }
}

template <class ValuesIn, class Visit>
void MeshGrid::ForEachRimQuad(const CRect& part, ValuesIn valuesIn, Visit visit) const {
    using Vertex = TovixRaster::QuadVertex<decltype(valuesIn(patches[0])(0.0, 0.0))>;
    for (const Patch& patch : patches) {
        if (!Touches(patch.box, part))
            continue;
        const auto valuesAt = valuesIn(patch);
        const auto segment  = [&](double u0, double v0, double u1, double v1) {
            const T2DDblPoint a = Snap(patch.surface.Evaluate(u0, v0)),
                              b = Snap(patch.surface.Evaluate(u1, v1));
            const double share = rim / a.Distance(b), dx = (b.x - a.x) * share, dy = (b.y - a.y) * share;
            const auto   from = valuesAt(u0, v0), to = valuesAt(u1, v1);
            const auto   beyond = (to - from) * std::min(share, 1.0);
            visit(std::array{Vertex{a.x - dx - dy, a.y - dy + dx, from - beyond},
                             Vertex{a.x - dx + dy, a.y - dy - dx, from - beyond},
                             Vertex{b.x + dx + dy, b.y + dy - dx, to + beyond},
                             Vertex{b.x + dx - dy, b.y + dy + dx, to + beyond}});
        };
        const T2DMesh_Divisions &us = across[patch.column], &vs = down[patch.row];
        for (const int side : {0, 1}) {
            for (size_t i = 1; patch.row == side * (std::ssize(down) - 1) && i < us.size(); ++i)
                segment(us[i - 1], side, us[i], side);
            for (size_t j = 1; patch.column == side * (std::ssize(across) - 1) && j < vs.size(); ++j)
                segment(side, vs[j - 1], side, vs[j]);
        }
    }
}

} // namespace TovixGDI
