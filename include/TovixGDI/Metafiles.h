// The library's own metafile: recording, playing, saving and loading.
#pragma once

#include "src/metafile/DrawingRecords.h"
#include "src/metafile/MetafileFiles.h"
#include "src/metafile/StateRecords.h"
#include "src/metafile/TmfSession.h"
#include "src/metafile/TovixMetaFileRC.h"
