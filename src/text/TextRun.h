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
    CRect              rect; // the cells of its letters, as its caller knows them
    bool               ansi;
};

} // namespace TovixGDI
