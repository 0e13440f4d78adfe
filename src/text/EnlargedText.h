#pragma once

#include "platform/geometry/Transform.h"
#include "src/text/TextRun.h"

namespace TovixGDI {

// Outlines have whole coordinates, and letters lose their strokes where the em has only a few units. Such a
// text is drawn much larger from the origin, under a transform that takes it back to its place. Any other is
// only moved. Text that its font turns is turned by that transform instead.
struct EnlargedText {
    static bool IsNeededFor(const CGDIFont&);
    static bool IsTurned(const CGDIFont& font) { return font.lfEscapement != 0 || font.lfOrientation != 0; }

    EnlargedText(const TextRun&, const CGDIFont&);

    // Borrows from the run that this was made of
    TextRun GetRun() const {
        return {{},
                given.text,
                given.glyphs,
                advances.empty() ? nullptr : &advances,
                toPlace.GetInverse().ApplyToMaxRect(given.rect),
                given.ansi};
    }

    // A pen or a brush that looks the same under the transform
    template <class Paint>
    auto Enlarge(const Paint& paint) const {
        return paint.GetTransformed(toPlace.GetInverse(), true);
    }

    TextRun      given;
    T2DLtGeneral toPlace;
    CGDIFont     font;
    CDWordArray  advances;
};

} // namespace TovixGDI
