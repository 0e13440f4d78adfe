// Windows metafiles, enhanced metafiles and packed bitmaps as pictures, their players, and the summary of a
// document with its thumbnail.
#pragma once

#include "platform/fonts/FontMap.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/MetaFilePlayer.h"
#include "src/winmetafile/MetaFileRC.h"
#include "src/winmetafile/MetaFileWalkers.h"
#include "src/winmetafile/Metafile.h"
#include "src/winmetafile/SummaryInformation.h"
#include "src/winmetafile/TransparentBitmap.h"
