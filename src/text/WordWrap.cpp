#include "src/text/WordWrap.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/fonts/ShapeText.h"
#include "src/text/Font.h"

namespace TovixGDI {

// Letters join within words only, so the widths of words add up to that of their line.
void WordWrapText(const CString& text, const CGDIFont* font, CStringArray& lines, std::vector<int>& widths,
                  const CRect& box) {
    const CStringArray words = Tokenize(text, u" ");
    lines.clear();
    widths.clear();
    if (!TC_VERIFY(font) || words.empty())
        return;

    const fonts::FontSize size(*font);
    const auto   measure = [&](const CString& part) { return fonts::WidthOf(fonts::ShapeText(size, part)); };
    const double blank   = measure(u" ");

    CString    line;
    double     lineWidth  = 0;
    const auto finishLine = [&] {
        lines.push_back(TrimRight(std::exchange(line, {})));
        widths.push_back(RoundHalfUp(std::exchange(lineWidth, 0)));
    };
    for (const CString& word : words) {
        const double wordWidth = measure(word);
        if (RoundHalfUp(lineWidth + (line.empty() ? 0 : blank) + wordWidth) > box.Width())
            finishLine();
        if (!line.empty()) {
            line += u' ';
            lineWidth += blank;
        }
        line += word;
        lineWidth += wordWidth;
    }
    finishLine();
}

} // namespace TovixGDI
