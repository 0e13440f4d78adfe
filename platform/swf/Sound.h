#pragma once

#include "platform/swf/Records.h"

#include <span>

namespace TovixSWF {

// A PCM WAV file, resampled where movies lack its rate, or an MP3 file. Nothing: neither, or no samples.
std::optional<Sound> ReadSound(std::span<const BYTE> file);

} // namespace TovixSWF
