#pragma once

#include "platform/pixels/View.h"

#include <functional>
#include <optional>
#include <string>

namespace TovixIMG {

// Pixels, and what bitmaps and files both keep beside them
struct Picture {
    TovixPixels::View view;

    // Transparent wherever it stands. Only for views that have no transparency of their own.
    std::optional<COLORREF> keyColour;

    int xResolution = 0, yResolution = 0; // dots per inch; 0: none

    std::string loss;                // what the file has, or had, and the picture has not; empty: nothing
    bool        lacksPixels = false; // the file is cut off, or damaged within

    bool HasTransparency() const { return keyColour || view.HasTransparency(); }
};

// A picture in its place in an animation
struct Frame : Picture {
    // What becomes of its area before the next one is drawn. The numbers are those of GIF.
    enum Disposal : int { Unspecified, Stays, ToBackground, ToPrevious };

    int      left = 0, top = 0;
    int      delay    = 0; // milliseconds
    Disposal disposal = Unspecified;
};

// Gives memory for a view that has none yet. An answer in another layout or palette is converted into; an
// empty one refuses.
using Allocator = std::function<TovixPixels::View(const TovixPixels::View& shape)>;

TovixPixels::View NewPixels(const TovixPixels::View& shape); // zeros, kept by the view

} // namespace TovixIMG
