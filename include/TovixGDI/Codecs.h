#pragma once

// Picture files, in namespace TovixIMG: PNG, JPEG, JPEG 2000, TIFF, GIF, BMP and HD Photo; and only to be
// read, PSD, PCX, Sun raster and Targa.
//
//     CLtBitmap photo;
//     if (TovixIMG::LibJPEG::Load(u"photo.jpg", &photo))
//         TovixIMG::LibPNG::Save(&photo, u"photo.png");
//
// Pixels come as they are stored: a phone's photograph may lie on its side, and its profile stays behind.
// FilterManager::Load (Filters.h) sees to both. Nor does Load tell that a file is cut short, whose rest is
// grey: FilterManager logs it, and GetDamagedFile of its bitmap names the file.
//
// Codec::Recognise tells a file's kind by its bytes, and a Codec works on pixel views without any bitmap.

#include "platform/codecs/Codec.h"
#include "platform/codecs/InstalledCodecs.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/PhotoshopResources.h"
#include "platform/codecs/Reader.h"
#include "src/bitmaps/LtBitmap.h"
