// What a host draws on, and what it draws with. Push a brush, a pen, a font, clips and transforms on a render
// context (the sessions pop them again), then call its drawing operations. The render contexts that draw into
// bitmaps are in Devices.h.
#pragma once

#include "src/bitmaps/MemoryBitmap.h"
#include "src/render/Brush.h"
#include "src/render/Clip.h"
#include "src/render/Device.h"
#include "src/render/DeviceRC.h"
#include "src/render/DeviceSessions.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/Extraction.h"
#include "src/render/Font.h"
#include "src/render/MetaFileRC.h"
#include "src/render/Path.h"
#include "src/render/Pen.h"
#include "src/render/Pictures.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"
#include "src/render/Text.h"
#include "src/render/TextAttributeCompositor.h"
#include "src/render/WordWrap.h"
