// Render targets: anti-aliased drawing into RGBA and CMYKA bitmaps, with clips, soft edges, blend modes and
// nested transparency groups. BitmapRenderTarget.h shows how to begin. Pens, brushes and fonts are those of
// the render contexts.
#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Modes.h"
#include "src/attributes/Pen.h"
#include "src/attributes/Pictures.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/RGBColour.h"
#include "src/rendertarget/BitmapDeviceRenderTarget.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/DrawingLineRendererRT.h"
#include "src/rendertarget/DrawingLineVisitorRenderTarget.h"
#include "src/text/Font.h"
