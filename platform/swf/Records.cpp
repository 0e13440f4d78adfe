#include "platform/swf/Records.h"

namespace TovixSWF {

Colour ColourTransform::ApplyTo(Colour colour) const {
    const auto channel = [&](int i, int64_t value) {
        return Clamp<BYTE>((value * multiply[i] >> 8) + add[i]);
    };
    return {channel(0, colour.r), channel(1, colour.g), channel(2, colour.b), channel(3, colour.a)};
}

ColourTransform ColourTransform::operator+(const ColourTransform& after) const {
    ColourTransform both;
    for (int i = 0; i < 4; ++i) {
        both.multiply[i] = Clamp<int16_t>(int64_t(multiply[i]) * after.multiply[i] >> 8);
        both.add[i]      = Clamp<int16_t>((int64_t(add[i]) * after.multiply[i] >> 8) + after.add[i]);
    }
    return both;
}

} // namespace TovixSWF
