// Drawing into bitmaps: the render contexts that a host creates for it, the devices behind them, and blends
// of whole bitmaps. Many faint layers of one colour drift away from it on a CAlphaBitmapRC; a render target
// keeps it.
#pragma once

#include "src/devices/AlphaBitmapRC.h"
#include "src/devices/AlphaDeviceSession.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/BitmapRC.h"
#include "src/devices/Blend.h"
#include "src/devices/DeviceThread.h"
#include "src/devices/Intensity.h"
