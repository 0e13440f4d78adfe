// Whether a page that went through another output, and was drawn by another program, is still the same page
#pragma once

#include "src/bitmaps/LtBitmap.h"

#include <string>

namespace test {

// In per cent. A pixel is wrong when a channel lies more than `levels` outside the range of the 3 x 3 pixels
// around it in the directly drawn page; alpha does not count. 100 for another size. Where edges are soft on
// both sides, 0.05 is a fair limit; one missing shape gives more than 1.
double WrongPixels(const TovixPixels::View& page, const TovixPixels::View& direct, int levels = 24);

// Each pixel is the mean of a square: for pages with hard edges, drawn that many times as fine
Kernel::CPtr<TovixGDI::CLtBitmap> ScaledDown(const TovixPixels::View&, int times);

Kernel::CPtr<TovixGDI::CLtBitmap> LoadPng(const std::string& path); // empty when it cannot be read

// Ghostscript's picture of a page of a PDF or PostScript file, drawn `finer` times as fine and scaled down.
// Fails the test when Ghostscript has anything to say.
Kernel::CPtr<TovixGDI::CLtBitmap> Ghostscript(const std::string& path, int dpi = 72, int page = 1,
                                              int finer = 4);

} // namespace test
