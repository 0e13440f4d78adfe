#pragma once

#include "platform/icm/Profile.h"
#include "platform/icm/Stages.h"

// Inner to this folder.

namespace TovixICM {

// Everything on which the result of a transform depends
struct Recipe {
    HPROFILE from, to, proof;
    DWORD    intent                 = LCS_GM_IMAGES;
    bool     blackPointCompensation = false;
    bool     gamutCheck             = false;
    bool     blackInkStays          = false; // not a step of the link

    bool operator==(const Recipe&) const; // profiles by their bytes
};

int ChannelsOf(const HPROFILE&); // 3 for RGB, 4 for CMYK, 0 for the spaces that no pixel format has

// The steps from one profile's colours to the other's; empty when the profiles cannot be joined.
//
// lcms2 reads and joins the profiles, but its own ways through the result are either slow (200 ns a pixel) or
// inexact: it samples the whole chain on one grid, which is up to 20 levels off at the edge of the gamut.
// So we take over its steps as they are and run them on blocks, which is exact and faster than that grid.
std::vector<Stage> Link(const Recipe&);

} // namespace TovixICM
