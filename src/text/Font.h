#pragma once

#include "platform/gdi/TextMetrics.h"

#include <span>

namespace TovixGDI {

// A description of a font, and the measures of text in it: logical units, exact at any size.
// ansi: the text goes through the font's code page first. Advances are signed, in two's complement.
class CGDIFont : public TCObject, public Kernel::CRefCount, public LOGFONTW {
    TOVIX_CLASS(CGDIFont)
public:
    CGDIFont();
    explicit CGDIFont(const LOGFONTW*);
    CGDIFont(const CString& face, int height, BYTE charSet = 0);

    static const CGDIFont* GetNull();

    void            SetFont(const LOGFONTW*); // null changes nothing
    const LOGFONTW* GetFont() const { return this; }
    void CreatePointFont(int height, const CString& face); // lfHeight as given, in units, not points

    void MakeImmutable() const {} // a font that is shared is not changed anyway

    int     GetCodePage() const;
    CString ThroughCodePage(const CString&) const; // of the same length; what the page lacks is replaced
    double  CalculateDeviceScale() const;          // by which it is taller than 1024; at least 1

    void GetTextMetricsW(TEXTMETRICW&) const;
    bool GetOutlineTextMetricsW(OUTLINETEXTMETRICW&) const;
    int  GetFontWidth(int height) const; // of the average character, at another height
    int  GetGlyphID(char16_t) const;     // 0: the font has none. Beyond 16 bits, ask FontFace::Match
    bool GetCharABCWidthsW(UINT first, UINT last, ABC* widths) const;
    int  GetCharWidth(char16_t) const;                      // A + B + C
    int  GetKerning(char16_t first, char16_t second) const; // which drawing and measuring leave out
    bool GetWidths(CDWordArray* advances, const CString&) const;
    bool GetWidths(CDWordArray& advances, const CWordArray& glyphs) const;

    CSize GetTextExtent(const CString&, bool ansi = false) const;

    // The cells of the characters, around the start of the baseline; with a wrap width, of the last line
    CRect GetNominalBBox(const CString&, const CWordArray* glyphs = nullptr, int wrapWidth = 0,
                         bool ansi = false) const;
    CRect GetNominalBBox(const CString&, bool ansi, const CDWordArray* advances) const;

    // The ink but for underlines, and the origin; the approximate box is quicker, and may be larger.
    CRect GetBBox(CPoint origin, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                  bool ansi) const;
    CRect GetApproxBBox(CPoint origin, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        bool ansi) const;

    CString ApplyEllipsis(const CString&, int width) const;
    CString ApplyPathEllipsis(const CString& path, int width) const;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;
};

class CFontNone : public CGDIFont {
    TOVIX_CLASS(CFontNone)
public:
    void Serialize(CArchive&) override;
};

int SumOfAdvances(std::span<const DWORD>); // saturates

CString LeftOf(const CString&, size_t units); // one less, rather than half a surrogate pair

} // namespace TovixGDI
