#pragma once

#include "platform/base/Rect.h"
#include "platform/codecs/Codec.h"

#include <functional>

namespace Lead {

enum PictOpcode {
    ClipRegion = 1,
    LongText   = 0x28,
    TextAcross,
    TextDown,
    TextBoth,
    FirstShape   = 0x30,
    LastShape    = 0x8F,
    LongComment  = 0xA1,
    EndOfPicture = 0xFF,
    Photo        = 0x8200
};

// see(opcode, data) for each record of a Macintosh picture, while it answers true. A long one begins with its
// length. False: the file ends within one, which comes without data.
bool ForEachPictRecord(TovixIMG::Bytes file, const std::function<bool(int, TovixIMG::Bytes)>& see);

bool  IsPictPixels(int opcode);
bool  IsPictDrawing(int opcode); // lines, shapes and text that leave something
CSize GetPictSize(TovixIMG::Bytes file);
CSize GetSizeOfPixels(int opcode, TovixIMG::Bytes data); // as they are drawn

} // namespace Lead
