#pragma once

#include "platform/base/Types.h"

#include <functional>
#include <span>
#include <string>
#include <string_view>

// The "8BIM" resources that PSD files hold, and JPEG and TIFF files too

namespace TovixIMG {

using SeeResource = std::function<void(int id, std::string_view name, std::span<const BYTE> data)>;

// Up to the first that is damaged. False: there was such a one.
bool ForEachResource(std::span<const BYTE> resources, const SeeResource&);

// The loss of a picture that takes only the colours' own channels; empty: the others are masks
std::string DescribeLostSpots(std::span<const BYTE> resources);

std::span<const BYTE> GetPsdResources(std::span<const BYTE> file); // empty: it has none, or is no PSD file

} // namespace TovixIMG
