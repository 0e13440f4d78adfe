#include "src/text/WordWrap.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/fonts/ShapeText.h"
#include "src/text/Font.h"

namespace TovixGDI {

// Letters join within words only, but the ends of two words may move together over the blank between them, as
// in Nastaliq.
void WordWrapText(const CString& text, const CGDIFont* font, CStringArray& lines, std::vector<int>& widths,
                  const CRect& box) {
    const CStringArray words = Tokenize(text, u" ");
    lines.clear();
    widths.clear();
    if (!TC_VERIFY(font) || words.empty())
        return;

    const TovixFonts::FontSize size(*font);
    const auto                 measure = [&](const CString& part) {
        return TovixFonts::WidthOf(TovixFonts::ShapeText(size, part));
    };

    const double blank = measure(u" ");

    CString    line, previous;
    double     lineWidth = 0, previousWidth = 0; // without the blank behind them
    const auto finishLine = [&](double blankBehind) {
        widths.push_back(line.empty() ? 0 : RoundHalfUp(lineWidth + blankBehind));
        lines.push_back(TrimRight(std::exchange(line, {})));
        lineWidth = 0;
    };
    for (const CString& word : words) {
        const double width       = measure(word);
        const double blankBehind = &word == &words.back() ? 0 : blank;
        double       added       = line.empty() ? width : measure(previous + u' ' + word) - previousWidth;
        if (RoundHalfUp(lineWidth + added + blankBehind) > box.Width()) {
            finishLine(blank);
            added = width;
        }
        line += line.empty() ? word : u' ' + word;
        lineWidth += added;
        previous      = word;
        previousWidth = width;
    }
    finishLine(0);
}

} // namespace TovixGDI
