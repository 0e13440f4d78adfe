#pragma once

#include "platform/codecs/Reader.h"

namespace TovixIMG {

// A table of tagged values in the manner of TIFF, as EXIF blocks and HD Photo files have it. What is missing
// or lies outside the block is answered as empty.
class Directory {
public:
    explicit Directory(Bytes block); // the first one, which the block's header names

    Directory Child(WORD tag) const;
    bool      IsWhole() const; // it lies within the block, with all its values of known types

    Bytes                GetBytes(WORD tag) const;
    std::optional<DWORD> GetWhole(WORD tag) const;
    double               GetReal(WORD tag) const; // a fraction or a float; 0: none

    struct Entry {
        WORD  tag  = 0;
        DWORD type = 0, bytesEach = 0;
        Bytes values;
        bool  isOutside = false;
    };

    std::vector<Entry> GetEntries() const;    // those of known types
    DWORD              ToNumber(Bytes) const; // up to four bytes, in the block's order

private:
    Entry Find(WORD tag) const;
    Bytes Part(uint64_t offset, uint64_t length) const;

    Bytes block;
    DWORD start = 0; // 0: there is no directory
};

Bytes FindPngExif(Bytes file); // empty: it has none, or is no PNG file

// Orientation and colour space, and the resolution when the header has none yet
void ReadExif(Bytes block, Header&);

// Orientation and resolution
std::vector<BYTE> MakeExif(const Picture&, Orientation);

} // namespace TovixIMG
