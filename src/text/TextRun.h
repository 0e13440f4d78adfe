#pragma once

#include "platform/base/Rect.h"
#include "src/text/Font.h"

namespace TovixGDI {

// The arguments of one text output, borrowed
struct TextRun {
    CPoint             origin; // of the baseline
    const CString&     text;
    const CWordArray*  glyphs; // these two may be null
    const CDWordArray* advances;
    const CRect&       rect; // what it covers, or is clipped to
    bool               ansi;
};

} // namespace TovixGDI
