// One drawing of a mesh's channels. It holds all that it needs, and never changes.
#pragma once

#include "platform/pixels/View.h"
#include "src/fills/meshes/BitmapMesh.h"
#include "src/fills/meshes/MeshGrid.h"

namespace TovixGDI {

class MeshGradient {
public:
    // 0 to 255: red, green, blue, alpha; for inks black, yellow, magenta, cyan, alpha
    using Channels = std::array<double, 5>;

    // The outline is that of the grid.
    MeshGradient(const CBitmapMesh&, MeshGrid, std::vector<T2DDblPoint> outline,
                 const std::function<Channels(T2DMesh_Node*)>& readJunction);

    // Writes the pixels of the area that patches cover. The target's first pixel stands at the origin. Eight
    // bits take grey levels; a plane takes alpha only beside inks. With alpha the rim is smooth.
    void Paint(const TovixPixels::View& target, CPoint origin, const CRect& area) const;

private:
    template <class ValuesIn, class Write, class AlphaAt>
    void PaintWithRim(const CRect& area, ValuesIn, Write, AlphaAt) const;

    MeshGrid                 grid;
    std::vector<T2DDblPoint> outline;
    std::vector<Channels>    junctions; // row by row
    int                      rows, columns;
    Render_Interpolator      interpolator;
    Render_Extrapolator      extrapolator;
};

} // namespace TovixGDI
