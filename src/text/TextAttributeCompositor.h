#pragma once

#include "src/text/Font.h"

namespace TovixGDI {

// For exporters whose format places text by a character spacing, a word spacing and single adjustments: it
// expresses the advances that a layout wants in those, as calls of the four operations below.
class CTextAttributeCompositor : public CObject {
public:
    void SetFont(const CGDIFont*);                       // null changes nothing
    void SetDeltasOnly(bool only) { deltasOnly = only; } // no spacings
    void SetAccuracy(int units) { accuracy = units; }    // the largest difference that is none
    void SetKerning(bool on) { kerning = on; }           // the format applies the font's pairs by itself

    void Process(const CString&, const CDWordArray& wanted); // one advance for each character

protected:
    int GetCodePage() const { return font.GetCodePage(); }

    virtual void SetCharSpacing(int) {}
    virtual void SetWordSpacing(int) {} // on top of the character spacing
    virtual void TextOutW(const CString&) {}
    virtual void TextOutEx(const CString&, const CDWordArray& /*adjustments*/) {}

private:
    bool IsClose(int64_t a, int64_t b) const;
    void Compose(const CString&, const std::vector<int>& deltas);
    void Append(char16_t, int delta, int spacing);
    void Flush();

    CGDIFont font{CString(), 0};
    bool     deltasOnly = false;
    bool     kerning    = true;
    int      accuracy   = 0;

    CString     run; // not yet put out
    CDWordArray adjustments;
};

} // namespace TovixGDI
