#pragma once

#include <cstdint>
#include <vector>

// A square of one pixel, straight from jxrlib and without loss. The format is the last byte of its GUID.
std::vector<uint8_t> MakeFlatHdPhoto(uint8_t format, const std::vector<uint16_t>& pixel, int side);
