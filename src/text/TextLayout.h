// Where text and its bars go, on either road. Alignments are flags of TextAlign.
#pragma once

#include "platform/geometry/Polygon.h"

#include <optional>

namespace TovixGDI {

class CGDIFont;

// The start of the baseline, for text that is aligned to a point
CPoint GetTextOrigin(CPoint, const CRect& nominalBox, unsigned align);

// The point that text is aligned to in a box: a corner, the middle of a side, or the centre
CPoint GetAlignmentPoint(const CRect& box, unsigned align);

// The nominal box of text that is aligned to a point
CRect GetAlignedTextBox(CPoint, const CString&, const CGDIFont&, unsigned align, int wrapWidth, bool ansi);

struct TextLine {
    CPoint  at;
    CString text;
};

// From the left top of the box. Cut: with dots at the end where it is too wide; nothing, if only they would
// fit.
std::optional<TextLine> CutText(const CString&, const CGDIFont&, const CRect& box, unsigned align);
std::vector<TextLine>   WrapText(const CString&, const CGDIFont&, const CRect& box);

// Underline and strike-out, as far as the font has them
std::vector<T2DArrayPoint> GetTextBars(CPoint             origin, const CString&, const CGDIFont&,
                                       const CDWordArray* advances, bool ansi);

} // namespace TovixGDI
