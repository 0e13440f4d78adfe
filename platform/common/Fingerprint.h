#pragma once

#include "platform/base/Types.h"

#include <array>
#include <span>

// Tells contents apart by 16 bytes, also those that were made to be taken for each other. Another process has
// others for the same.
class Fingerprint {
public:
    explicit Fingerprint(std::initializer_list<std::span<const BYTE>> parts);

    auto operator<=>(const Fingerprint&) const = default;

private:
    std::array<BYTE, 16> code;
};
