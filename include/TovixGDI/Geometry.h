#pragma once

// Points, transforms, polygons and curves; their intersection; text as outlines.
// Coordinates run right and down, and positive angles turn anticlockwise as seen on the page.

#include "platform/fonts/TextOutline.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Curve.h"
#include "platform/geometry/Fit.h"
#include "platform/geometry/Line.h"
#include "platform/geometry/Point.h"
#include "platform/geometry/Polygon.h"
#include "platform/geometry/Transform.h"
