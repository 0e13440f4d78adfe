#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

class CBitmap;

// The different colours of a picture, up to one more than a limit
class ColourCensus {
public:
    explicit ColourCensus(int limit);

    bool Add(DWORD key); // false: it is new, and there are now more than the limit

    const std::vector<DWORD>& GetKeys() const { return keys; } // ascending

private:
    size_t                limit;
    std::vector<DWORD>    keys;
    std::vector<uint64_t> recent; // by a hash of the key; spares most searches
};

// A key is the ink word, or the three channels with red lowest; of 16-bit channels the high bytes count.
// Alpha takes no part. False: it stopped at the limit.
bool CollectBitmapColours(const CBitmap*, ColourCensus&);

} // namespace TovixGDI
