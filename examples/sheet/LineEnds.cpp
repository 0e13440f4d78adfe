// The shapes that a line can end in

#include "Panels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>

#include <cctype>

namespace sheet {
namespace {

// Its keyword in words: "BigDiamond" becomes "Big diamond".
CString NameOf(LineEnd::Type end) {
    if (end == LineEnd::halfArrow)
        return u"Half arrow";
    std::string words;
    for (const char letter : std::string_view(Kernel::EnumTraits<LineEnd::Type>::c_names[end])) {
        if (std::isupper(letter) && !words.empty())
            words += {' ', char(std::tolower(letter))};
        else
            words += letter;
    }
    return FromUtf8(words);
}

void DrawLineEnd(CRenderContext& page, const CRect& box, LineEnd::Type end) {
    const auto style = MakePtr<CLineStyleSolid>(4 * pixel);
    style->SetFinishLineEnd(end);
    style->SetIsInternalEnds(true);

    const auto        fill = MakePtr<CFillSolid>(blue);
    const CPenSession pen(&page, fill.get(), style.get());
    page.LineTo(PointIn(box, 0.15, 0.5), PointIn(box, 0.85, 0.5));
}

} // namespace

void DrawLineEnds(CRenderContext& page, const CRect& area) {
    std::vector<LineEnd::Type> ends;
    for (int end = LineEnd::None + 1; end <= LineEnd::RocketHead; ++end)
        ends.push_back(LineEnd::Type(end));
    ends.push_back(LineEnd::halfArrow);

    const CRect body =
        DrawHeading(page, area, u"Line ends", Format(u"All %d, on lines of one width", ends.size()));
    auto cells = Split(body, 14, 3, 4 * pixel);
    for (size_t i = 0; i < ends.size(); ++i) {
        DrawLineEnd(page, CutTop(cells.at(i), 32 * pixel), ends[i]);
        WriteWrapped(page, cells[i], NameOf(ends[i]), 12 * pixel);
    }
}

} // namespace sheet
