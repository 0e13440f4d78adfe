#pragma once

#include "platform/base/Rect.h"

namespace TovixGDI {

class CGDIFont;

// Breaks a text at its spaces into lines no wider than the box, with the width of each. The space behind a
// line's last word counts for both, though the line does not hold it, but not at the end of the text. A word
// is never split: when the first one is too wide, an empty line comes before it. One space stays between two
// words, and none at the ends of the text: indents and wider gaps are for the host to place.
void WordWrapText(const CString& text, const CGDIFont*, CStringArray& lines, std::vector<int>& widths,
                  const CRect& box);

} // namespace TovixGDI
