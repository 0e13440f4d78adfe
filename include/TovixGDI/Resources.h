#pragma once

// A document's linked and embedded pictures, and the import that makes them
//
// A file's clipping path is kept for the host, who clips with it: GetClipArea, in pixels of the picture. When
// a linked file is missing, GetBitmap is null without a word, as drawing warns of it; CopyResourceTo tells
// that, and also that the copy cannot be created.

#include "platform/metadata/XmpMetaData.h"
#include "platform/objects/Archive.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/filters/FilterManager.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/EPSResource.h"
#include "src/resources/ExportCacheData.h"
#include "src/resources/MetafileResource.h"
#include "src/resources/ResolutionManager.h"
#include "src/resources/ResourceData.h"
#include "src/resources/TMetaFileResource.h"
