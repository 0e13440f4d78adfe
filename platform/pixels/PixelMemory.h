// Inner to this folder.
#pragma once

#include <cstddef>
#include <memory>

namespace TovixPixels {

// All bytes 0. Null: there is no memory. Most of the time that a page of flattened areas, layers or pictures
// takes would go into fresh memory, so that what was last given back serves again.
std::shared_ptr<void> AllocatePixels(size_t bytes);

} // namespace TovixPixels
