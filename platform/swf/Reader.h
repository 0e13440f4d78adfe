#pragma once

#include "platform/swf/Records.h"
#include "platform/swf/Tags.h"

#include <span>

namespace TovixSWF {

constexpr size_t MostMovieBytes = size_t(256) << 20; // unpacked

// Nothing: it is no movie. Of a damaged one comes what could be read. Unknown tags are passed
// over. Time and memory are bounded.
std::optional<Movie> Read(std::span<const BYTE> file);
std::optional<Movie> ReadFile(const CString& path); // what is missing or damaged is logged

// All bytes of a file; nothing where it cannot be read, or is longer than a movie may be
std::optional<Bytes> LoadBytes(const CString& path);

// Where things stand in a movie, for those who copy it
struct Layout {
    struct Entry {
        Tag    tag;
        size_t body, end;
        bool   known;
    };

    Bytes               bytes;      // unpacked
    std::vector<Entry>  tags;       // of the main timeline, without its end
    std::vector<size_t> numbers;    // every 16-bit field that names a character
    std::vector<size_t> clipEvents; // where the scripts of a placement start, ascending
};

std::optional<Movie> Read(std::span<const BYTE> file, Layout&);

} // namespace TovixSWF

// The size of a movie's stage, in pixels
class TCSWFHeader {
public:
    bool ParseFile(const CString& path);
    int  GetWidth() const { return size.cx; }
    int  GetHeight() const { return size.cy; }

private:
    CSize size;
};
