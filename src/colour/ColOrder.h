#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

// The 32-bit words in which colours reach devices, from the lowest byte up:
//     RGB  red, green, blue, 0        KYMC  black, yellow, magenta, cyan
//     BGR  blue, green, red, 0        CMYK  cyan, magenta, yellow, black
// Not the same numbers as Kernel::ColourOrder, which names the bytes of a pixel.
namespace ColOrder {
enum Ord : int { RGB, BGR, KYMC, CMYK };
}

constexpr BYTE RedOf(DWORD rgb) { return BYTE(rgb); }
constexpr BYTE GreenOf(DWORD rgb) { return BYTE(rgb >> 8); }
constexpr BYTE BlueOf(DWORD rgb) { return BYTE(rgb >> 16); }

constexpr BYTE CyanOf(DWORD kymc) { return BYTE(kymc >> 24); }
constexpr BYTE MagentaOf(DWORD kymc) { return BYTE(kymc >> 16); }
constexpr BYTE YellowOf(DWORD kymc) { return BYTE(kymc >> 8); }
constexpr BYTE BlackOf(DWORD kymc) { return BYTE(kymc); }

constexpr DWORD MakeKymc(BYTE cyan, BYTE magenta, BYTE yellow, BYTE black) {
    return DWORD(cyan) << 24 | DWORD(magenta) << 16 | DWORD(yellow) << 8 | black;
}

// RGB to BGR and back; the highest byte becomes 0.
constexpr DWORD SwapRedAndBlue(DWORD word) { return ::RGB(BlueOf(word), GreenOf(word), RedOf(word)); }

// KYMC to CMYK and back
constexpr DWORD ReverseInks(DWORD word) { return __builtin_bswap32(word); }

constexpr bool IsGrey(DWORD rgb) { return RedOf(rgb) == GreenOf(rgb) && GreenOf(rgb) == BlueOf(rgb); }

// The grey level in hundredths, 0 to 25500; callers differ in how they round it.
constexpr int WeighRgb(DWORD rgb) { return 30 * RedOf(rgb) + 59 * GreenOf(rgb) + 11 * BlueOf(rgb); }

// How light a mixture of inks looks: 255 for paper
BYTE CMYKToGrey(BYTE cyan, BYTE magenta, BYTE yellow, BYTE black);

} // namespace TovixGDI
