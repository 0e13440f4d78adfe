// Pages in windows, on either road, and the tools that look at a page: wire frames, picking a colour, turning
// a drawing into curves. The library opens no window: the host lends it the memory of one, as
// examples/window.cpp shows.
#pragma once

#include "TovixGDI/DeviceContexts.h"
#include "TovixGDI/RenderContexts.h"
#include "TovixGDI/RenderTrees.h"
#include "src/devices/ColourDevice.h"
#include "src/render/VectorRC.h"
#include "src/screen/ColourRC.h"
#include "src/screen/LocalScreenRC.h"
#include "src/screen/ScreenDrawing.h"
#include "src/screen/WireFrameRC.h"
