#pragma once

// Device contexts: hard-edged drawing for handles, marks and metafiles, with pens, brushes and fonts selected
// into a state; and the two kinds of Windows metafiles, read, played, written and converted.

#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Metafile.h"
#include "platform/gdi/Shapes.h"
#include "platform/gdi/TextMetrics.h"
