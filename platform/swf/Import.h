#pragma once

#include "platform/swf/Records.h"

#include <span>

namespace TovixSWF {

// A copy of another movie's tags, so that it keeps what our records have no place for. Its characters are
// numbered anew from `nextId` on, which moves past them. Tags that the reader does not know, the newer byte
// code among them, are dropped with a line in the log. Nothing: it is no movie, or a damaged one.
std::optional<Imported> Import(std::span<const BYTE> file, int& nextId);

} // namespace TovixSWF
