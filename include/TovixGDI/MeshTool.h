// The editor of mesh gradients and warps, from which a host derives one for each of its windows.
#pragma once

#include "platform/geometry/MeshPatch.h"
#include "src/meshtool/GDIMeshTool.h"
