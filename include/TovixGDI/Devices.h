// Drawing into bitmaps: the render contexts that a host creates for it, the devices behind them, and blends
// of whole bitmaps.
#pragma once

#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/Blend.h"
#include "src/devices/Intensity.h"
#include "src/render/AlphaBitmapRC.h"
#include "src/render/AlphaDeviceSession.h"
#include "src/render/BitmapRC.h"
