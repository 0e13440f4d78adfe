#pragma once

#include "platform/pixels/Formats.h"

namespace Kernel {

// A palette for a picture. One that has no more colours than asked for gets exactly its own, and even
// areas keep theirs in any: black text on white gives black and white, whatever its soft edges are.
class CQuantizer {
public:
    CQuantizer(unsigned maxColours, unsigned levels); // levels: the bits of a channel that tell colours apart

    void AddColour(DWORD colour, BYTE weight); // the highest byte is ignored; weight 0 counts as 1
    void SetColourTable(RGBQUAD*) const;       // writes maxColours entries, whatever was added

private:
    // All colours that agree in the bits of the mask
    struct Bin {
        uint64_t weight = 0; // 0: free
        uint64_t sum[3] = {};
        DWORD    key    = 0;
    };

    Bin& FindBin(DWORD key);
    void MakeRoom();

    unsigned         colourCount;
    DWORD            mask;
    std::vector<Bin> bins; // a hash table
    size_t           usedBins = 0;
};

} // namespace Kernel
