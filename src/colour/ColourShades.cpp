/*
 * Tests whether one colour is another thinned towards white, and reports a measure of it. One
 * channel of the full colour gives the proportion, and the remaining channels must then agree with
 * it within the tolerance. RGB works with the distance to white, CMYK with the amount of ink.
 */
#include "platform/base/Numbers.h"
#include "src/colour/Colour.h"

#include <algorithm>
#include <array>

// Separations ask whether a pixel is a tint of a spot colour.

namespace TovixGDI {

namespace {

constexpr int tolerance = 2; // levels lost to rounding on the way

bool Answer(int* amount, int value) {
    if (amount)
        *amount = value;
    return true;
}

} // namespace

bool CColour::AIsAShadeOfB(BYTE a0, BYTE a1, BYTE a2, BYTE b0, BYTE b1, BYTE b2, int* amount) {
    const std::array<int, 3> a{a0, a1, a2}, b{b0, b1, b2};
    if (a == std::array{255, 255, 255})
        return false;

    // The darkest channel has the longest way to white, so it measures best.
    const auto darkest = std::ranges::min_element(b) - b.begin();
    // With B = (0, 100, 200) and A = (51, 131, 211), white is 51, and the channels expected are 0
    // + 51, 100 + 31 and 200 + 11. If the darkest channel is 255, B is white and the division
    // would be by 0.
    const int  white   = b[darkest] == 255 ? 0 : MulDiv(255, a[darkest] - b[darkest], 255 - b[darkest]);
    for (int i = 0; i < 3; ++i)
        if (a[i] < b[i] - tolerance || std::abs(a[i] - b[i] - MulDiv(255 - b[i], white, 255)) > tolerance)
            return false;
    return Answer(amount, white);
}

bool CColour::IsAShadeOf(const CColour* other, int* amount) const {
    if (!other)
        return false;
    if (IsEqual(*other))
        return Answer(amount, 0);
    const DWORD rgb = GetRGB();
    return GetRealRuntimeClass() == other->GetRealRuntimeClass() &&
           other->HasAShadeOf(RedOf(rgb), GreenOf(rgb), BlueOf(rgb), amount);
}

bool CColour::HasAShadeOf(BYTE red, BYTE green, BYTE blue, int* amount) const {
    const DWORD rgb = GetRGB();
    return AIsAShadeOfB(red, green, blue, RedOf(rgb), GreenOf(rgb), BlueOf(rgb), amount);
}

bool CColour::HasAShadeOf(BYTE cyan, BYTE magenta, BYTE yellow, BYTE black, int* amount) const {
    const DWORD kymc = GetKYMC();
    // Past this test some ink of the full colour is above 0, so full[strongest] can be divided by.
    if (kymc == 0 || MakeKymc(cyan, magenta, yellow, black) == 0)
        return false;

    const std::array<int, 4> given{cyan, magenta, yellow, black};
    const std::array<int, 4> full{CyanOf(kymc), MagentaOf(kymc), YellowOf(kymc), BlackOf(kymc)};
    const auto               strongest = std::ranges::max_element(full) - full.begin();
    // Full inks of 255, 85, 0, 0 and given ones of 204, 68, 0, 0: removed is 51, and 85 - 17 = 68
    // is expected of magenta.
    const int                removed   = MulDiv(255, full[strongest] - given[strongest], full[strongest]);
    for (int i = 0; i < 4; ++i) {
        const BYTE expected = BYTE(full[i] - MulDiv(full[i], removed, 255));
        if (given[i] >= full[i] + tolerance || std::abs(given[i] - expected) > tolerance)
            return false;
    }
    return Answer(amount, 255 - removed);
}

} // namespace TovixGDI
