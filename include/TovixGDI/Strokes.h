#pragma once

// Brush strokes: a line style that lays a texture along its path, sprays dabs, or bends the shapes of a
// vector brush. Given as an edge, it roughens the outline of shapes, pictures and clip areas; the library's
// own metafile keeps clip areas without it.
//
//     CLineStyleStroke charcoal(12000.0);
//     charcoal.GetStroke().SetTexture(ink.get()); // 8 bits; its width runs along the stroke
//     const CFillSolid  black;
//     const CPenSession pen(&context, &black, &charcoal);
//     context.Curve(path);
//
// A stroke has one colour. From a pen with a gradient it takes the last one; to have it run through a
// gradient, take another line style, such as one with a pressure profile.
//
// The helpers and visitors are for hosts that want a stroke's polygons.

#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeHelper.h"
#include "src/strokes/StrokePressure.h"
#include "src/strokes/StrokeSprayBrush.h"
#include "src/strokes/StrokeTextureMipMapVector.h"
#include "src/strokes/StrokeVectorDesc.h"
#include "src/strokes/StrokeVisitorOutline.h"
#include "src/strokes/StrokeVisitorSprayed.h"
#include "src/strokes/StrokeVisitorTextured.h"
#include "src/strokes/StrokeVisitorVector.h"
#include "src/strokes/Stroker.h"
