// Photographs as small as they were drawn last, for their other places on the page and for its next redraw.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

#include <functional>

namespace TovixGDI {

// Only pixels that nobody can have changed meanwhile have such copies: who makes them says so, and whoever
// hands them out for writing. Those never have any again, nor has what a host makes of them.
void NoteLastingPixels(const TovixPixels::View&);
void NoteWritablePixels(const TovixPixels::View&);

struct ReducedPart {
    CSize whole; // of the reduced picture
    CRect part;
    bool  boxes = false; // as for ResamplePart
};

// What make() gives, or gave for the same
TovixPixels::View GetReducedCopy(const TovixPixels::View&                  picture, const ReducedPart&,
                                 const std::function<TovixPixels::View()>& make);

} // namespace TovixGDI
