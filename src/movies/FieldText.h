// Lays out the texts of text fields, with the movie's own fonts or installed faces
#pragma once

#include "platform/fonts/FontFace.h"
#include "platform/swf/Records.h"

#include <set>

namespace TovixGDI::player {

// Letters of one style that stand in one line
struct Words {
    const TovixSWF::Font* font; // null: the face
    LOGFONTW              face;
    int                   height = 0;
    TovixSWF::Colour      colour;
    CString               text;
    std::vector<double>   advances; // twips, and so are all lengths
    T2DDblPoint           start;    // of the baseline
    bool                  underlined = false;
};

class FieldText {
public:
    static constexpr size_t MostLetters  = 1 << 16; // of a field; the rest is not shown
    static constexpr int    UnitsPerTwip = 12;      // of the face

    explicit FieldText(const TovixSWF::Movie&);

    struct Layout {
        std::vector<Words> words;
        T2DDblRect         lines; // that they take
        CRect              box;   // the field's, or one that grows with its text
    };

    // `markup`: the text has tags. <p>, <br>, <font>, <b>, <i> and <u> count, others are passed over.
    Layout LayOut(const TovixSWF::TextField&, const TovixSWF::TextField::Look&, const CString& text,
                  bool markup);

    static CString WithoutTags(const CString& markup);

private:
    struct Style;
    struct Run;
    struct Letter;
    struct Line;
    class Markup;

    Style                 FindStyle(const TovixSWF::TextField&, const TovixSWF::Colour&) const;
    const TovixSWF::Font* FindFont(const Style&) const;
    std::vector<Run>      Measure(const std::vector<Style>&, std::vector<Letter>&);
    CString               FamilyOf(const Style&);

    static double PlaceLine(const Line&, std::span<const Letter>, std::span<const Run>, T2DDblPoint at,
                            double room, double mostRight, Layout&);

    const TovixSWF::Movie&                                               movie;
    std::map<std::tuple<std::string, bool, bool>, const TovixSWF::Font*> fonts; // by name, bold and italic
    std::set<std::string> families; // that were asked for: each may take a search
};

} // namespace TovixGDI::player
