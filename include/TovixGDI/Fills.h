// Fills and transparencies: what pens and brushes paint with. Each transparency stands beside the fill of its
// shape. They are counted objects: make them with Kernel::MakePtr, or as locals that nobody keeps.
#pragma once

#include "src/fills/FillBitmap.h"
#include "src/fills/FillConical.h"
#include "src/fills/FillCorners.h"
#include "src/fills/FillEllipse.h"
#include "src/fills/FillFractal.h"
#include "src/fills/FillLinear.h"
#include "src/fills/FillSolid.h"
#include "src/fills/FillSquare.h"
#include "src/fills/FillTween.h"
#include "src/fills/FilterParams.h"
#include "src/fills/GradientFill.h"
#include "src/fills/ReColourBitmapHelper.h"
#include "src/fills/Transparency.h"
#include "src/fills/WarpMesh.h"
#include "src/pixelops/TransparencyAttributes.h"
