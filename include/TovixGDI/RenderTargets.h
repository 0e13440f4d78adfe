// Render targets: anti-aliased drawing into RGBA and CMYKA bitmaps, with clips, soft edges, blend modes and
// nested transparency groups. BitmapRenderTarget.h shows how to begin. Pens, brushes and fonts are those of
// the render contexts.
//
// A page clips by PushClipArea. PushClipRect is for who draws parts of a bitmap again: its rectangles add up,
// and it clips nothing in a page for a window, PDF or print, which is recorded first.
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
