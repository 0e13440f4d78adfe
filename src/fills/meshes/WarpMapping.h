#pragma once

#include "src/fills/meshes/WarpMesh.h"

namespace TovixGDI {

// Bends one point after another, in the units of the source box. It starts each search from the cell of the
// last point, so one thread uses one. The mesh must have patches, a counterpart with as many, and a source
// box.
class WarpMapping {
public:
    explicit WarpMapping(const CWarpMesh&);

    T2DDblPoint Bend(T2DDblPoint);

    // From the unit square onto the source box
    static T2DLtGeneral GetPlacement(const CWarpMesh& mesh) { return {mesh.GetSrcBBox(), CRect(0, 0, 1, 1)}; }

private:
    const T2DMesh_Net &mesh, &lattice;
    T2DLtGeneral       toBox, toUnit;
    T2DDblRect         range; // of the lattice
    int                row = 0, column = 0;
    T2DMesh_Patch      patch;
};

} // namespace TovixGDI
