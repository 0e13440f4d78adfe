#pragma once

// Picture files: PNG, JPEG, TIFF, GIF, BMP and HD Photo, in namespace TovixIMG.
//
//     CLtBitmap photo;
//     if (TovixIMG::LibJPEG::Load(u"photo.jpg", &photo))
//         TovixIMG::LibPNG::Save(&photo, u"photo.png");
//
// Codec::Recognise tells a file's kind by its bytes, and a Codec works on pixel views without any bitmap.

#include "platform/codecs/Codec.h"
#include "platform/codecs/Libraries.h"
