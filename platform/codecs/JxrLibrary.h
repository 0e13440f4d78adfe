#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// All that is called of jxrlib. It stands apart because its headers define GUID, min, max and more.

namespace TovixIMG::jxr {

// The pixels that pass in and out
enum class Pixels {
    Grey8,
    Grey16,
    Bgr24,
    Rgb24,
    Bgr32,
    Rgb32,
    Rgb48,
    Rgb64,
    Cmyk32,
    Cmyka40,
    Cmyk64,
    Cmyka80
};

struct Rows {
    Pixels   pixels;
    int      width, height;
    uint8_t* bits;
    size_t   pitch;
};

struct Decoding {
    Pixels pixels;       // the nearest to those of the file
    int    workingBytes; // that Decode needs for a pixel: it converts in place
    bool   premultiplied;
};

// By the sixteen bytes that name a file's pixel format. Empty: none that can be shown.
std::optional<Decoding> FindDecoding(std::span<const uint8_t> pixelFormat);

// For a quarantined process only: a damaged file can make it crash or hang, and it frees nothing. The rows
// are those of a picture of that size, halved so often and rounded up, with room for a multiple of 16 both
// ways.
bool Decode(std::span<const uint8_t> file, int width, int height, int halvings, const Rows&);

struct Settings {
    int                      quantiser;   // 1 loses nothing; up to 255
    int                      orientation; // as the container numbers it
    float                    xResolution, yResolution;
    std::span<const uint8_t> profile;
};

std::vector<uint8_t> Encode(const Rows&, const Settings&); // empty: failed

} // namespace TovixIMG::jxr
