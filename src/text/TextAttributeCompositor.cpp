#include "src/text/TextAttributeCompositor.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"

#include <algorithm>

namespace TovixGDI {

void CTextAttributeCompositor::SetFont(const CGDIFont* given) {
    if (given)
        font = *given;
}

bool CTextAttributeCompositor::IsClose(int64_t a, int64_t b) const { return std::abs(a - b) <= accuracy; }

void CTextAttributeCompositor::Process(const CString& text, const CDWordArray& wanted) {
    if (!TC_VERIFY(!text.empty() && text.size() == wanted.size()))
        return;

    std::vector<int> deltas;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool    kerned  = kerning && text[i] != u' ' && i + 1 < text.size();
        const int64_t natural = std::max(0, font.GetCharWidth(text[i]));
        deltas.push_back(
            Clamp<int>(int32_t(wanted[i]) - natural - (kerned ? font.GetKerning(text[i], text[i + 1]) : 0)));
    }

    run.clear();
    adjustments.clear();
    if (deltasOnly)
        for (size_t i = 0; i < text.size(); ++i)
            Append(text[i], deltas[i], 0);
    else
        Compose(text, deltas);
    Flush();
}

// A spacing changes only when the next character of the same kind would profit as well.
void CTextAttributeCompositor::Compose(const CString& text, const std::vector<int>& deltas) {
    const auto nextOfKind = [&](size_t i) {
        return text[i] == u' ' ? text.find(u' ', i + 1) : text.find_first_not_of(u' ', i + 1);
    };
    const auto nextAgrees = [&](size_t i) {
        const size_t next = nextOfKind(i);
        return next != CString::npos && IsClose(deltas[next], deltas[i]);
    };
    const bool twoWords = Tokenize(text, u" ").size() == 2;

    int          charSpacing = 0;
    const size_t first       = text.find_first_not_of(u' ');
    if (first != CString::npos && (nextOfKind(first) == CString::npos || nextAgrees(first)))
        charSpacing = deltas[first];
    SetCharSpacing(charSpacing);

    int  wordSpacing = 0;
    bool spaceSeen   = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != u' ') {
            if (!IsClose(deltas[i], charSpacing) && nextAgrees(i)) {
                Flush();
                charSpacing = deltas[i];
                SetCharSpacing(charSpacing);
            }
            Append(text[i], deltas[i], charSpacing);
            continue;
        }

        if (!IsClose(deltas[i], int64_t(charSpacing) + wordSpacing) && (twoWords || nextAgrees(i))) {
            if (spaceSeen)
                Flush();
            wordSpacing = Clamp<int>(int64_t(deltas[i]) - charSpacing);
            SetWordSpacing(wordSpacing);
        }
        Append(text[i], deltas[i], Clamp<int>(int64_t(charSpacing) + wordSpacing));
        spaceSeen = true;
    }
}

void CTextAttributeCompositor::Append(char16_t character, int delta, int spacing) {
    run += character;
    adjustments.push_back(IsClose(delta, spacing) ? 0 : DWORD(delta) - DWORD(spacing));
}

void CTextAttributeCompositor::Flush() {
    if (std::ranges::any_of(adjustments, [](DWORD adjustment) { return adjustment != 0; }))
        TextOutEx(run, adjustments);
    else if (!run.empty())
        TextOutW(run);
    run.clear();
    adjustments.clear();
}

} // namespace TovixGDI
