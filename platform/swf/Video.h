#pragma once

#include "platform/swf/Records.h"

#include <span>

namespace TovixSWF {

// The pictures of an FLV file, up to where it is cut; its sound track is left out. Nothing: no such file, no
// frames, no size, or a codec that movies cannot hold.
std::optional<Video> ReadVideo(std::span<const BYTE> file);

} // namespace TovixSWF
