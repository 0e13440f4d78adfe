#pragma once

#include "platform/print/Spool.h"

#include <map>
#include <set>

namespace TovixDC {

// A text as it may stand in a comment of a job: without control characters, which would end the comment
CString WithoutControls(CString);

// Writes a job as one PostScript level 3 file with structuring comments. Each page stands in its own "save",
// in device pixels, y down, from the corner of the printable area; raw text finds it so, and what that
// changes in the graphics state, but for the matrix, lasts to the end of the page. Drawing or raw text
// between pages opens the next one.
class PostScriptSink : public JobSink {
public:
    explicit PostScriptSink(Printer given) : printer(std::move(given)) {}

    bool StartDoc(const DOCINFOW&) override;
    bool StartPage() override;
    bool EndPage() override;
    bool EndDoc() override;
    void AbortDoc() override;

    bool TakesRaw() const override { return printer.postScript; }
    bool Raw(std::span<const BYTE>) override;

    bool Shape(const State&, const T2DPolyDblCurve&, bool fill, bool stroke) override;
    bool Text(const State&, const TextRun&) override;
    bool Picture(const State&, const Image&) override;

private:
    enum class Place { BetweenPages, InRawText, Drawing };

    // What the printer's graphics state is known to hold
    struct Written {
        Clip        clip;
        COLORREF    colour = CLR_NONE;
        std::string pen, font;
    };

    // The glyphs of a face in one style that the page has used: font times 256, and code
    using Style = std::tuple<TovixFonts::FontFace::Ptr, double, double>;
    struct Glyphs {
        std::map<uint32_t, int> codes;
        std::set<std::string>   names; // in the last font
        int                     next   = 0;
        bool                    asFont = true;
    };

    void OpenPage();
    void LeaveRawText();
    bool Begin(const State&); // false: there is no job
    bool Flush(size_t beyond = 1 << 16);

    void PutNumber(double); // to two decimals, and a blank
    void PutMatrix(const T2DLtGeneral&);
    void PutPath(const T2DPolyDblCurve&, const T2DLtGeneral&);
    void PutHex(std::span<const BYTE>);
    void PutAscii85(std::span<const BYTE>);
    void PutImage(const TovixPixels::View&, const CRect& source, const T2DLtGeneral& toDevice, bool inJob);

    void SetColour(COLORREF);
    void SetPattern(const State&);
    void Stroke(const State&);
    int  AddGlyph(const TovixFonts::FontSize&, Glyphs&, uint32_t glyph, std::u16string_view text);
    void SelectFont(int, const T2DLtGeneral&);
    void Show(std::span<const int> codes, std::span<const T2DDblPoint>);

    const Printer        printer;
    DOCINFOW             document;
    std::optional<Spool> spool; // none: there is no job, or it has failed
    std::string          out;

    int     pages       = 0;
    Place   place       = Place::BetweenPages;
    bool    pageStarted = false; // and not merely opened
    Written written;

    std::map<Style, Glyphs> styles;
    int                     fonts = 0;
};

} // namespace TovixDC
