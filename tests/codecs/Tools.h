// The codecs, and the programs that check them
#pragma once

#include "TovixGDI/Codecs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"
#include "tests/support/Workshop.h"

#include <gmock/gmock.h>

namespace TovixIMG {

using namespace ImportLib;
using namespace test;
using testing::HasSubstr;
using TovixPixels::Layout;
using TovixPixels::View;

using File = std::vector<BYTE>;

// Bound to the objects that the libraries hand out, so a codec can be told by its address, as in
// &codec == &gif.
inline const Codec& png  = LibPNG::GetCodec();
inline const Codec& jpeg = LibJPEG::GetCodec();
inline const Codec& tiff = LibTiff::GetCodec();
inline const Codec& gif  = LibGif::GetCodec();
inline const Codec& bmp  = LibBMP::GetCodec();
inline const Codec& hdp  = LibHDP::GetCodec();
inline const Codec& j2k  = LibJ2K::GetCodec();

// The parametrised tests run over these six, and each of them has to encode as well as decode. j2k
// is not among them.
inline const Codec* const allCodecs[] = {&png, &jpeg, &tiff, &gif, &bmp, &hdp};

std::string NameOf(const Codec&); // its usual extension

File          Encoded(const Codec&, const Picture&, const ExportOptions& = {});
ExportOptions BestQuality(const Codec&);
int           LossOf(const Codec&); // at that quality, in levels

// Works on a copy, so the caller's view keeps its alpha.
View Opaque(View);

} // namespace TovixIMG
