#pragma once

// The older calls for import and export, animated GIF and AVI files, and the filters of the rare formats. A
// host that uses them starts with CFileFilterManager::InitGlobals, which also publishes the newer filters.

#include "TovixGDI/Filters.h"
#include "TovixGDI/RenderContexts.h"
#include "platform/common/Progress.h"
#include "src/oldfilters/BridgeFilters.h"
#include "src/oldfilters/FileFilterManager.h"
#include "src/oldfilters/FilterSink.h"
#include "src/oldfilters/LeadBitmaps.h"
#include "src/oldfilters/LeadFileFilter.h"
#include "src/oldfilters/LeadFilter.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/oldfilters/LumvexFileFilter.h"
