#pragma once

#include "platform/geometry/Point.h"
#include "platform/postscript/DeviceLink.h"

#include <map>

namespace TovixPostScript {

// What each 255th of an ink looks like
struct InkTints {
    PSDVINK                     ink; // which the colours name, but for those of the process
    std::array<PSDVCOLOUR, 256> colours;
};

// The inks of each colour space of a plain PDF that names its own, by the number of its object: one of a spot
// colour, or those that are mixed
using SpotColours = std::map<int, std::vector<InkTints>>;

// A plain PDF with a row of boxes for each of them; empty: there are none. What a tint looks like is a
// program, so Ghostscript makes process colours of the chart, and those are read.
std::string MakeTintChart(std::span<const BYTE> pdf);
SpotColours ReadTintChart(std::span<const BYTE> pdf, std::span<const BYTE> plainChart, bool inks,
                          const PSDVSPACES& = {});

// Sends the first page of a plain PDF, as Ghostscript writes it for us, to an open device. The program can
// forge any of it. False: it is damaged, holds what a device has no command for, or asks for more work than
// is allowed; some of it may have been sent. The page's box is told as soon as it is known.
bool ReadPage(std::span<const BYTE> pdf, const DeviceLink&, T2DDblRect& pageBox, const SpotColours& = {});

} // namespace TovixPostScript
