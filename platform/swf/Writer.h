#pragma once

#include "platform/swf/Records.h"
#include "platform/swf/Tags.h"

#include <span>

namespace TovixSWF {

// The file, in the movie's version; packed only from version 6. A definition stands just before the frame
// that first needs it, so what nothing places or exports is left out. A placed video shows a frame of its own
// in each of the timeline's. Lines get round caps and joins, shapes fill even-odd, and fixed text is not
// written. Nothing: more characters, frames or depths than the format can count, or too long a script for a
// button.
std::optional<Bytes> Write(const Movie&);

void AppendTag(Bytes&, Tag, std::span<const BYTE> body);

} // namespace TovixSWF
