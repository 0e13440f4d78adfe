#pragma once

#include "platform/base/Freeing.h"
#include "platform/codecs/Reader.h"
#include "platform/codecs/Streams.h"

#include <tiffio.h>

namespace TovixIMG {

// libtiff on bytes in memory, which must outlive the handle. It prints nothing. Null: refused.
using TiffFile = std::unique_ptr<TIFF, Freeing<TIFFClose>>;

TiffFile OpenTiff(Input&);
TiffFile OpenTiff(Output&);

std::unique_ptr<Reader> MakeTiffReader(Bytes file);

} // namespace TovixIMG
