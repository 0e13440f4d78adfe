#pragma once

// Flash movies. To export pages with tweens, buttons and scripts, start at CSWFRC.

#include "src/movies/SWFRC.h"
#include "src/movies/SWFScoutExporter.h"
#include "src/movies/ScriptSnippet.h"
