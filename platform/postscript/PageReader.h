#pragma once

#include "platform/geometry/Point.h"
#include "platform/postscript/DeviceLink.h"

#include <map>

namespace postscript {

// The spot colours of a plain PDF by the numbers of their objects, and what each 255th of their ink looks
// like
struct SpotTints {
    PSDVINK                     ink; // which the colours name, but for those of the process
    std::array<PSDVCOLOUR, 256> colours;
};
using SpotColours = std::map<int, SpotTints>;

// A plain PDF with a row of boxes for each of them; empty: there are none. What a tint looks like is a
// program, so Ghostscript makes process colours of the chart, and those are read.
std::string MakeTintChart(std::span<const BYTE> pdf);
SpotColours ReadTintChart(std::span<const BYTE> pdf, std::span<const BYTE> plainChart, bool inks);

// Sends the first page of a plain PDF, as Ghostscript writes it for us, to an open device. The program can
// forge any of it. False: it is damaged, holds what a device has no command for, or asks for more work than
// is allowed; some of it may have been sent. The page's box is told as soon as it is known.
bool ReadPage(std::span<const BYTE> pdf, const DeviceLink&, T2DDblRect& pageBox, const SpotColours& = {});

} // namespace postscript
