#include "platform/icm/Tones.h"

#include <algorithm>

namespace TovixICM {
namespace {

constexpr int levels = 256;

using Words = std::array<WORD[4], levels>;
using Tones = std::array<double, levels>; // 0 to 255

Tones ShowTones(const HTRANSFORM& proof, const Words& inks) {
    Words shown{};
    Colours(proof, inks.data(), levels, COLOR_CMYK, shown.data(), COLOR_RGB);
    Tones tones;
    std::ranges::transform(shown, tones.begin(), [](const WORD(&rgb)[4]) {
        return (0.30 * rgb[0] + 0.59 * rgb[1] + 0.11 * rgb[2]) / 257;
    });
    return tones;
}

} // namespace

HTRANSFORM MakeProof(const HTRANSFORM& toInks) {
    const HPROFILE press = GetDestination(toInks);
    return Space(press) == Signature("CMYK") ? Make(press, Srgb(), nullptr, LCS_GM_GRAPHICS, NORMAL_MODE)
                                             : nullptr;
}

GreyTable MakeBlackInkOfGreys(const HTRANSFORM& toInks) {
    Words greys{}, black{}, mixed{};
    for (int level = 0; level < levels; ++level) {
        std::fill_n(greys[level], 3, WORD(level * 257));
        black[level][3] = WORD(level * 257);
    }
    Colours(toInks, greys.data(), levels, COLOR_RGB, mixed.data(), COLOR_CMYK);
    const HTRANSFORM proof   = MakeProof(toInks);
    const Tones      ofBlack = ShowTones(proof, black), ofGreys = ShowTones(proof, mixed);
    const double     solid = ofBlack.back();
    const auto   reachable = std::ranges::find_if(ofGreys, [&](double tone) { return tone >= 2 * solid; });
    const double lowest    = std::max<double>(reachable - ofGreys.begin(), 1);

    GreyTable table{};
    table[0] = 255;
    for (int level = 1, ink = 255; level < levels - 1; ++level) {
        const double share = level / lowest;
        const double tone  = level < lowest ? solid + solid * share * share : ofGreys[level];
        while (ink > 0 && std::abs(ofBlack[ink - 1] - tone) <= std::abs(ofBlack[ink] - tone))
            --ink;
        table[level] = BYTE(ink);
    }
    return table;
}

} // namespace TovixICM
