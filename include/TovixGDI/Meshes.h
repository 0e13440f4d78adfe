// Mesh gradients and warps. A gradient is drawn by a CFillDiscreteMesh. A warp is pushed on a render context
// as it is, and on a render target inside a WarpMeshDistortion. Lines get a new point every 100 units at the
// finest, so bend in fine logical units. Into PDF they go as outlines. For a stroke, along which a machine
// cuts, bend the points first (CWarpMesh::ApplyTo), and draw them without the mesh.
#pragma once

#include "platform/geometry/Envelope.h"
#include "platform/geometry/MeshPatch.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/fills/meshes/WarpMesh.h"
#include "src/rendertarget/WarpMeshDistortion.h"
