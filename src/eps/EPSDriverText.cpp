// Text in the installed faces that stand for the standard PostScript fonts
#include "platform/base/Verify.h"
#include "src/eps/EPSDriver.h"
#include "src/render/BorrowingSessions.h"

#include <algorithm>

namespace TovixGDI {
namespace {

struct Substitute {
    std::string_view name;
    const char16_t*  face; // null: it is known, but not substituted
    bool             bold = false, italic = false;
};

constexpr const char16_t *courier = u"Courier New", *helvetica = u"Helvetica", *times = u"Times New Roman",
                         *palatino = u"Palatino", *linotype = u"Palatino Linotype";

// Names must match exactly, case included, and their order does not matter. The narrow Helveticas
// get the ordinary face, and nothing here makes it narrower.
constexpr Substitute substitutes[] = {{"AvantGarde-Book", nullptr},
                                      {"AvantGarde-BookOblique", nullptr},
                                      {"AvantGarde-Demi", nullptr},
                                      {"AvantGarde-DemiItalic", nullptr},
                                      {"Bookman-Demi", nullptr},
                                      {"Bookman-Light", nullptr},
                                      {"Bookman-LightItalic", nullptr},
                                      {"Courier", courier},
                                      {"Courier-Bold", courier, true},
                                      {"Courier-BoldOblique", courier, true, true},
                                      {"Courier-Oblique", courier, false, true},
                                      {"Helvetica", helvetica},
                                      {"Helvetica-Bold", helvetica, true},
                                      {"Helvetica-BoldOblique", helvetica, true, true},
                                      {"Helvetica-Oblique", helvetica, false, true},
                                      {"Helvetica-Narrow", helvetica},
                                      {"Helvetica-NarrowBold", helvetica, true},
                                      {"Helvetica-NarrowBoldOblique", helvetica, true, true},
                                      {"Helvetica-NarrowOblique", helvetica, false, true},
                                      {"NewCenturySchlbk-Bold", nullptr},
                                      {"NewCenturySchlbk-BoldItalic", nullptr},
                                      {"NewCenturySchlbk-Italic", nullptr},
                                      {"NewCenturySchlbk-Roman", nullptr},
                                      {"Times-Roman", times},
                                      {"Times-Bold", times, true},
                                      {"Times-BoldItalic", times, true, true},
                                      {"Times-Italic", times, false, true},
                                      {"Symbol", u"Symbol"},
                                      {"SymbolMT", u"Symbol"},
                                      {"Palatino-Roman", palatino},
                                      {"Palatino-Bold", palatino, true},
                                      {"Palatino-BoldItalic", palatino, true, true},
                                      {"Palatino-Italic", palatino, false, true},
                                      {"PalatinoLinotype-Roman", linotype},
                                      {"PalatinoLinotype-Bold", linotype, true},
                                      {"PalatinoLinotype-BoldItalic", linotype, true, true},
                                      {"PalatinoLinotype-Italic", linotype, false, true},
                                      {"ZapfChancery-MediumItalic", u"Zapf Chancery", false, true},
                                      {"ZapfDingbats", u"Zapf Dingbats"}};

// The null test is needed because a string_view cannot be made from a null pointer. The result
// points into the constant table, so it stays valid.
const Substitute* FindSubstitute(const char* name) {
    const auto found = std::ranges::find(substitutes, name ? name : "", &Substitute::name);
    return found == std::end(substitutes) ? nullptr : found;
}

} // namespace

// Query answers 0 if a face can stand for the name, Define adds that face to fonts and tells its
// number, and Select makes a defined font current. Selecting a number out of range is ignored and
// leaves the former font.
int EPSDriver::doFont(PSDVFONT* block) {
    if (block->request == PSDVFONT::Select && block->number >= 1 && size_t(block->number) <= fonts.size()) {
        // The matrix has to be set before SetFont, which scales the font by textTransform. Numbers
        // start at 1, so font 1 is fonts[0].
        CreateTransform(block->matrix.data(), 1, 1, &textTransform);
        SetFont(&fonts[block->number - 1]);
    }
    if (block->request != PSDVFONT::Query && block->request != PSDVFONT::Define)
        return 0;
    const Substitute* const row = FindSubstitute(block->name);
    if (block->request == PSDVFONT::Query)
        return !row || !row->face || ::TovixFonts::FontFace::Family(row->face).empty();

    block->matrix = {1.f / 72000, 0, 0, 1.f / 98000, 0, 0};
    // Told before the row is checked. If that check fails, fonts does not grow, and the next
    // Define is given the same number again.
    block->number = int(fonts.size()) + 1;
    if (!TC_VERIFY(row) || !row->face)
        return 1;
    constexpr int screenDpi = 96;
    // A negative lfHeight asks for the height of the characters without internal leading. Here it
    // is 760000 * 96 / 720, rounded to 101333, which SetFont scales later.
    LOGFONTW      font{.lfHeight  = -MulDiv(760000, screenDpi, 720),
                       .lfWeight  = row->bold ? 700 : 400,
                       .lfItalic  = row->italic,
                       .lfCharSet = 1};
    // The initialiser has zeroed the rest of lfFaceName, which ends the string. There is room for
    // 31 characters, and the longest face in the table has 17.
    std::ranges::copy(std::u16string_view(row->face), font.lfFaceName);
    fonts.emplace_back().font.SetFont(&font);
    return 0;
}

// Null only clears hasFont, which doChar asks; currentFont keeps what it had.
void EPSDriver::SetFont(const FontRec* record) {
    hasFont = record != nullptr;
    if (!record)
        return;
    // doFont leaves lfWidth at 0, for which GDI takes the natural width of the face. If the
    // transform scales by 0.01, a height of -101333 becomes -1013.
    const CSize size = textTransform.ApplyTo(CSize(record->font.lfWidth, record->font.lfHeight));
    currentFont.SetFont(&record->font);
    currentFont.lfWidth  = size.cx;
    currentFont.lfHeight = size.cy;
}

int EPSDriver::doText(const PSDVTEXT* block) {
    if (!context)
        return 0;
    const CString text(block->characters);
    CDWordArray   widths;
    int           height = 0;
    // Characters are measured singly and their advances handed to TextOutW, so pairs are not
    // kerned.
    for (const char16_t character : text) {
        const CSize extent = currentFont.GetTextExtent(CString(1, character));
        widths.push_back(extent.cx);
        height = std::max(height, extent.cy);
    }
    CRect        box(CPoint(block->x, block->y), CSize(SumOfAdvances(widths), height));
    // Taken before the box is inflated, which would move its bottom. With y = 100 and a height of
    // 21 the origin is at 121 and the middle at 110.5, a half that an integer would lose.
    const CPoint origin(box.left, box.bottom);
    const double middle = (double(box.top) + box.bottom) / 2;
    box.InflateRect(box.Width() / 10, height / 10);

    // Mirrored about its middle, the text stands upright on the mirrored page, with its baseline at y.
    const BorrowedBrush     brush(context.get(), GetBrush(block->colour));
    // The scale comes first and then the shift, so y becomes 2 * middle - y: an origin at 121 with
    // the middle at 110.5 lands on 221 - 121 = 100, the y of the block.
    const CTransformSession upright(context.get(), T2DLtScale(1, -1) + T2DLtTranslate(0, 2 * middle));
    const BorrowedFont      font(context.get(), &currentFont);
    context->TextOutW(origin, text, nullptr, widths, &box, TextAlign::Baseline | TextAlign::Left, true);
    return 0;
}

// Without a selected font the answer is 1 and the block stays untouched.
int EPSDriver::doChar(PSDVCHAR* block) {
    if (!hasFont)
        return 1;
    const CSize extent = currentFont.GetTextExtent(CString(1, block->character));
    block->advanceX    = float(extent.cx);
    block->advanceY    = float(extent.cy);

    // The outline is merely the character's cell: five points, the last equal to the first, as one
    // MoveTo and four LineTo. If either array has fewer than five places, the block gets the
    // advances alone and the answer is still 0.
    const CPoint corners[] = {{0, 0}, {0, extent.cy}, {extent.cx, extent.cy}, {extent.cx, 0}, {0, 0}};
    if (block->wantsOutline &&
        std::min(block->points.size(), block->operators.size()) >= std::size(corners)) {
        block->pointCount = std::size(corners);
        std::ranges::copy(corners, block->points.begin());
        std::fill_n(block->operators.begin(), block->pointCount, TovixPostScript::LineTo);
        block->operators[0] = TovixPostScript::MoveTo;
    }
    return 0;
}

} // namespace TovixGDI
