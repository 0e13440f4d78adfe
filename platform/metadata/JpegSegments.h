#pragma once

#include "platform/base/Types.h"

#include <optional>
#include <span>
#include <string_view>

namespace ImageMetaData {

using Bytes = std::span<const BYTE>;

struct JpegSegment {
    enum : BYTE { App0 = 0xE0, App1 = 0xE1, App13 = 0xED };

    BYTE  marker;
    Bytes whole; // from its marker on

    std::optional<Bytes> GetContent(BYTE wanted, std::string_view name) const; // behind the name and its zero
};

// Those before the picture. Nothing: no JPEG file, or one that ends before its picture.
std::optional<std::vector<JpegSegment>> ListJpegSegments(Bytes file);

} // namespace ImageMetaData
