// Metafiles of other programs, and the measure by which drawings of thin lines are compared
#pragma once

#include "platform/gdi/Metafile.h"
#include "tests/support/Files.h"

namespace test {

COLORREF GetColour(const TovixPixels::View&, int x, int y);

// The share of either picture's ink that has none of the other's within two pixels; 1 without much ink
double GetStrayInk(const HBITMAP&, const HBITMAP&);

// Whatever picture a command leaves in out.png, at that size
HBITMAP ReadWithOtherTools(const TempFolder&, const std::string& command, CSize);

// Also as in.emf in the folder. 0: a plot of gnuplot; 1: a figure of fig2dev
std::vector<BYTE> MakeStrangersEmf(const TempFolder&, int which);

// A file of these records, each a function and its words as they are stored
HMETAFILE Assemble(const std::vector<std::vector<int>>& records);

} // namespace test
