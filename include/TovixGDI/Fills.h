// Fills and transparencies: what pens and brushes paint with. Each transparency stands beside the fill of its
// shape. They are counted objects: make them with Kernel::MakePtr, or as locals that nobody keeps.
#pragma once

#include "src/fills/FillSolid.h"
#include "src/fills/FillTween.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillCorners.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/gradients/FillSquare.h"
#include "src/fills/gradients/GradientBands.h"
#include "src/fills/gradients/GradientFill.h"
#include "src/fills/gradients/GradientTables.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FillBitmapHelper.h"
#include "src/fills/pictures/FillFractal.h"
#include "src/fills/pictures/FilterParams.h"
#include "src/fills/pictures/FrameParams.h"
#include "src/fills/pictures/Plasma.h"
#include "src/fills/pictures/ReColourBitmapHelper.h"
#include "src/pixelops/TransparencyAttributes.h"
