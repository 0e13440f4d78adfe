// What a host draws on, and what it draws with. Push a brush, a pen, a font, clips and transforms on a render
// context (the sessions pop them again), then call its drawing operations. The render contexts that draw into
// bitmaps are in Devices.h.
#pragma once

#include "platform/fonts/EmbeddedFont.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Clip.h"
#include "src/attributes/Path.h"
#include "src/attributes/Pen.h"
#include "src/attributes/Pictures.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/render/Device.h"
#include "src/render/DeviceRC.h"
#include "src/render/DeviceSessions.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/Extraction.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"
#include "src/text/Font.h"
#include "src/text/FontDC.h"
#include "src/text/Text.h"
#include "src/text/TextAttributeCompositor.h"
#include "src/text/WordWrap.h"
#include "src/winmetafile/MetaFileRC.h"
