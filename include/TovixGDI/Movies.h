#pragma once

// Flash movies. To export pages with tweens, buttons and scripts, start at CSWFRC. To play a movie
// into a bitmap, take TCShockwaveFlash; SwfRenderManager plays several by the clock.

#include "TovixGDI/RenderContexts.h"
#include "platform/common/Progress.h"
#include "src/movies/SWFRC.h"
#include "src/movies/SWFScoutExporter.h"
#include "src/movies/ScriptSnippet.h"
#include "src/movies/SwfRenderManager.h"
