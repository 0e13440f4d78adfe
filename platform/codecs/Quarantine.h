#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

namespace TovixIMG {

using QuarantinedWork = std::function<bool(uint8_t* block)>;

// Runs work that bad input can crash or send into an endless loop in a child process, which ends with it. The
// work fills a block of so many zeros, which is answered. Null: it answered false, died, used up its
// processor time, kept standing still, or no process could be had.
//
// Only the calling thread lives on in the child, so the work may take no lock but those of malloc. The host
// sees a SIGCHLD. This keeps accidents out of the host; it is no sandbox, for the child has the host's
// rights.
std::shared_ptr<uint8_t> RunQuarantined(size_t bytes, double seconds, const QuarantinedWork&);

} // namespace TovixIMG
