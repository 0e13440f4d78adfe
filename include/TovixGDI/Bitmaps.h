#pragma once

// Bitmaps of every layout, with what makes, cuts, scales and stores them. CLtBitmap is the one for most
// purposes; CCMYKBitmap holds inks, CMonoBitmap greys, CDib what the clipboard and metafiles bring.

#include "src/bitmaps/AlphaBounds.h"
#include "src/bitmaps/Bitmap.h"
#include "src/bitmaps/BitmapExchange.h"
#include "src/bitmaps/BitmapStripper.h"
#include "src/bitmaps/ButtonBitmap.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/DibFunctions.h"
#include "src/bitmaps/DibSection.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/LtBitmapDisposable.h"
#include "src/bitmaps/Margins.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/bitmaps/MipMap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/bitmaps/SharedResourceBitmap.h"
