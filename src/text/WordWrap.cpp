#include "src/text/WordWrap.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "src/text/Font.h"

namespace TovixGDI {

void WordWrapText(const CString& text, const CGDIFont* font, CStringArray& lines, std::vector<int>& widths,
                  const CRect& box) {
    CStringArray words = Tokenize(text, u" ");
    lines.clear();
    widths.clear();
    if (!TC_VERIFY(font) || words.empty())
        return;

    CString    line;
    int64_t    lineWidth  = 0;
    const auto finishLine = [&] {
        lines.push_back(TrimRight(std::exchange(line, {})));
        widths.push_back(Clamp<int>(std::exchange(lineWidth, 0)));
    };

    for (CString& word : words) {
        if (&word != &words.back())
            word += u' ';
        int64_t wordWidth = 0;
        for (const char16_t character : word)
            wordWidth += font->GetCharWidth(character);

        if (lineWidth + wordWidth > box.Width())
            finishLine();
        line += word;
        lineWidth += wordWidth;
    }
    finishLine();
}

} // namespace TovixGDI
