// Maps, pictures and one fill of every kind, for the tests of this folder.
#pragma once

#include "TovixGDI/Fills.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/MonoColour.h"
#include "src/colour/RGBColour.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace test {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
namespace Order = Kernel::ColourOrder;

constexpr COLORREF red = 0x0000FF, green = 0x00FF00, blue = 0xFF0000, white = 0xFFFFFF;

// Every byte is 0x5A, so that what was not written shows.
constexpr BYTE  untouched     = 0x5A;
constexpr DWORD untouchedWord = 0x5A5A5A5A;

CPtr<CMemoryBitmapAlpha> MakeMap(int width, int height, int bits = 32, Order::Type = Order::Bgr,
                                 bool plane = false);

// The fill drawn untransformed into a new map
CPtr<CMemoryBitmapAlpha> Drawn(const CFill&, int width, int height, int bits = 32, Order::Type = Order::Bgr,
                               bool plane = false);

// The first four bytes of a pixel at most, the first one lowest
DWORD At(const CBitmap&, int x, int y);

std::vector<BYTE> BytesOf(const CBitmap&); // with those of its alpha plane

ColourIntPairs MakeStops(std::initializer_list<std::pair<COLORREF, int>>);

// Red grows to the right, green downwards; the top left quarter is blue as well.
CPtr<CBitmap> MakePicture(int width, int height, int bits = 32, Order::Type = Order::Bgr);

template <class Kind = CFillBitmap>
CPtr<Kind> MakePictureFill(CPtr<CBitmap> picture, const CRect& oneTile) {
    const auto fill = MakePtr<Kind>();
    fill->SetBitmapForFill(picture);
    fill->SetDefaultControls(oneTile);
    return fill;
}

// Every kind but none and shade, with what it can be given, laid out within the square (0, 0, 100, 100)
std::vector<CPtr<CFill>> MakeEveryFill();
std::vector<CPtr<CFill>> MakeEveryTransparency();
std::vector<CPtr<CFill>> MakeEveryKind();

inline std::string NameOf(const CFill& fill) { return fill.GetRuntimeClassName(); }

} // namespace test
