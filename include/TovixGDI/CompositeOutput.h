// The two roads to a device that draws only some things itself: a render context, which has the host draw the
// page again where it must flatten, and a visitor, which replays a render tree. PDF, printers and movies are
// built on them, and so can a host's own output be. Its device refuses in CanSetBrushAndPen the blend modes
// that it cannot draw: else what has them comes out opaque.
#pragma once

#include "platform/common/Progress.h"
#include "src/composite/BitmapCensus.h"
#include "src/composite/CompositeRC.h"
#include "src/rendertree/output/DcRenderTreeDevice.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"
