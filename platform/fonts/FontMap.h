#pragma once

struct LOGFONTW;

// The host's choices for fonts that are not installed. Metafile players ask it about every font they make.
class TCFontMap {
public:
    virtual ~TCFontMap() = default;

    // True: the font was replaced by the closest installed one.
    virtual bool Substitute(LOGFONTW&) const { return false; }
};
