#include "src/text/Font.h"

#include "platform/base/Text.h"
#include "platform/fonts/SymbolFont.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/text/WordWrap.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

constexpr auto descriptionKey = IClassProperty::VALUE_TAG;

void SetFaceName(LOGFONTW& font, const CString& face) {
    std::ranges::fill(font.lfFaceName, 0);
    face.copy(font.lfFaceName, std::size(font.lfFaceName) - 1);
}

// A description from a file: its name need not end, and its sizes may have no opposite.
void Tame(LOGFONTW& font) {
    constexpr int32_t largest = 1 << 28;
    if (std::ranges::find(font.lfFaceName, 0) == std::end(font.lfFaceName))
        *std::rbegin(font.lfFaceName) = 0;
    font.lfHeight = std::clamp(font.lfHeight, -largest, largest);
    font.lfWidth  = std::clamp(font.lfWidth, -largest, largest);
}

std::span<const WORD> GlyphsOf(const CWordArray* glyphs) {
    return glyphs ? std::span(*glyphs) : std::span<const WORD>();
}

CSize MeasureWrapped(const CGDIFont& font, const CString& text, int width, int lineHeight) {
    CStringArray     lines;
    std::vector<int> widths;
    WordWrapText(text, &font, lines, widths, CRect(0, 0, width, 0));
    if (lines.empty())
        return {0, lineHeight};
    int widest = 0;
    for (const CString& line : lines)
        widest = std::max(widest, font.GetTextExtent(line).cx);
    return {widest, Clamp<int>(int64_t(lineHeight) * int64_t(lines.size()))};
}

} // namespace

int SumOfAdvances(std::span<const DWORD> advances) {
    int64_t sum = 0;
    for (const DWORD advance : advances)
        sum += int32_t(advance);
    return Clamp<int>(sum);
}

CString LeftOf(const CString& text, size_t units) {
    const bool splitsPair = units > 0 && units < text.size() && (text[units] & 0xFC00) == 0xDC00;
    return text.substr(0, units - splitsPair);
}

TOVIX_CLASS_IMPL(CGDIFont, nullptr, 10)
TOVIX_CLASS_IMPL(CFontNone, CGDIFont::GetThisClass(), 10)

CGDIFont::CGDIFont() { lfHeight = 10; }
CGDIFont::CGDIFont(const LOGFONTW* description) : CGDIFont() { SetFont(description); }

CGDIFont::CGDIFont(const CString& face, int height, BYTE charSet) {
    lfHeight  = height;
    lfCharSet = charSet;
    SetFaceName(*this, face);
}

const CGDIFont* CGDIFont::GetNull() {
    static const auto none = Kernel::MakePtr<CFontNone>();
    return none.get();
}

void CGDIFont::SetFont(const LOGFONTW* description) {
    if (description)
        LOGFONTW::operator=(*description);
}

void CGDIFont::CreatePointFont(int height, const CString& face) {
    CFont font;
    font.CreatePointFont(12, face);
    font.GetLogFont(this);
    lfHeight = height;
}

int CGDIFont::GetCodePage() const { return CharsetToCodePage(lfCharSet); }

CString CGDIFont::ThroughCodePage(const CString& text) const {
    CString   result = text;
    const int page   = GetCodePage();
    if (TovixFonts::IsSymbolFont(*this))
        return result;
    for (char16_t& unit : result) {
        if (unit < 0x80)
            continue;
        const CString back = FromCodePage(ToCodePage({&unit, 1}, page), page);
        unit               = back.size() == 1 ? back[0] : u'?';
    }
    return result;
}

double CGDIFont::CalculateDeviceScale() const { return std::max(1.0, std::abs(double(lfHeight)) / 1024); }

// ---- Metrics

void CGDIFont::GetTextMetricsW(TEXTMETRICW& metrics) const {
    if (!TovixDC::GetTextMetrics(*this, metrics))
        metrics = {};
}

bool CGDIFont::GetOutlineTextMetricsW(OUTLINETEXTMETRICW& metrics) const {
    metrics = {};
    return TovixDC::GetTextMetrics(*this, metrics) && metrics.otmAscent > 0;
}

int CGDIFont::GetFontWidth(int height) const {
    if (height == 0)
        return 0;
    CGDIFont natural = *this;
    natural.lfHeight = height;
    natural.lfWidth  = 0;
    TEXTMETRICW metrics;
    natural.GetTextMetricsW(metrics);
    return metrics.tmAveCharWidth;
}

int CGDIFont::GetGlyphID(char16_t character) const {
    return int(TovixFonts::FontFace::Match(*this)->Glyph(character));
}

bool CGDIFont::GetCharABCWidthsW(UINT first, UINT last, ABC* widths) const {
    if (!widths || first > last || last > 0xFFFF)
        return false;
    for (UINT character = first; character <= last; ++character)
        *widths++ = TovixDC::GetCharABC(*this, char16_t(character));
    return true;
}

int CGDIFont::GetCharWidth(char16_t character) const {
    const ABC widths = TovixDC::GetCharABC(*this, character);
    return Clamp<int>(int64_t(widths.abcA) + widths.abcB + widths.abcC);
}

int CGDIFont::GetKerning(char16_t first, char16_t second) const {
    const TovixFonts::FontSize size(*this);
    return RoundHalfUp(size.face->Kerning(first, second) * size.x);
}

bool CGDIFont::GetWidths(CDWordArray* advances, const CString& text) const {
    if (advances)
        *advances = TovixFonts::NaturalWidths(TovixFonts::FontSize(*this), text);
    return advances != nullptr;
}

bool CGDIFont::GetWidths(CDWordArray& advances, const CWordArray& glyphs) const {
    advances = TovixFonts::NaturalWidths(TovixFonts::FontSize(*this), {}, glyphs);
    return !glyphs.empty();
}

// ---- Boxes

CSize CGDIFont::GetTextExtent(const CString& text, bool ansi) const {
    return GetNominalBBox(text, nullptr, 0, ansi).Size();
}

CRect CGDIFont::GetNominalBBox(const CString& text, const CWordArray* glyphs, int wrapWidth,
                               bool ansi) const {
    if (ansi)
        return GetNominalBBox(ThroughCodePage(text), glyphs, wrapWidth, false);

    TEXTMETRICW metrics;
    GetTextMetricsW(metrics);
    CSize size(0, metrics.tmHeight);
    if (wrapWidth >= 1 && GlyphsOf(glyphs).empty())
        size = MeasureWrapped(*this, text, wrapWidth, metrics.tmHeight);
    else
        size.cx =
            SumOfAdvances(TovixFonts::NaturalWidths(TovixFonts::FontSize(*this), text, GlyphsOf(glyphs)));
    return CRect(0, Clamp<int>(int64_t(metrics.tmDescent) - size.cy), size.cx, metrics.tmDescent);
}

CRect CGDIFont::GetNominalBBox(const CString& text, bool ansi, const CDWordArray* advances) const {
    if (!advances)
        return GetNominalBBox(text, nullptr, 0, ansi);
    CRect box = GetNominalBBox(CString());
    box.right = SumOfAdvances(*advances);
    return box;
}

CRect CGDIFont::GetBBox(CPoint origin, const CString& text, const CWordArray* glyphs,
                        const CDWordArray* advances, bool ansi) const {
    const TovixFonts::FontSize size(*this);
    const auto                 widths = advances ? std::span(*advances) : std::span<const DWORD>();

    T2DPolyDblCurve outline;
    for (const auto& place :
         TovixFonts::ShapeText(size, ansi ? ThroughCodePage(text) : text, GlyphsOf(glyphs), widths))
        size.Outline(place.glyph, T2DDblPoint(place.x, place.y), {}, &outline);

    T2DDblRect ink;
    for (const T2DDblCurve& contour : outline.curves) {
        const T2DDblRect box = contour.GetBBox();
        ink.left             = std::min(ink.left, box.left);
        ink.right            = std::max(ink.right, box.right);
        ink.top              = std::min(ink.top, box.top - 1);
        ink.bottom           = std::max(ink.bottom, box.bottom);
    }
    CRect box = ink.RoundOut();
    box.OffsetRect(origin.x, origin.y);
    return box;
}

CRect CGDIFont::GetApproxBBox(CPoint origin, const CString& text, const CWordArray* glyphs,
                              const CDWordArray* advances, bool ansi) const {
    OUTLINETEXTMETRICW metrics;
    if (!advances || advances->size() < text.size() || ansi || !GlyphsOf(glyphs).empty() ||
        !GetOutlineTextMetricsW(metrics))
        return GetBBox(origin, text, glyphs, advances, ansi);

    // The box that holds any glyph, from the first character to the last one with ink
    size_t count = std::min(advances->size(), text.size());
    while (count > 1 && text[count - 1] == u' ' && !TovixFonts::IsSymbolFont(*this))
        --count;
    const int toLast = SumOfAdvances(std::span(*advances).first(count - (count > 0)));

    CRect box = T2DLtScale(1, -1).ApplyTo(metrics.otmrcFontBox, true);
    box.InflateRect(0, 0, toLast, 0);
    box.OffsetRect(origin.x, origin.y);
    return box;
}

// ---- Shortening

CString CGDIFont::ApplyEllipsis(const CString& text, int width) const {
    const CString dots      = u"...";
    const int     dotsWidth = GetNominalBBox(dots).Width();

    CDWordArray advances;
    GetWidths(&advances, text);

    int64_t used = 0;
    size_t  kept = 0; // the last character that fits with the dots gives way too
    for (size_t i = 0; i < advances.size() && used <= width; ++i) {
        used += int32_t(advances[i]);
        if (used + dotsWidth <= width)
            kept = i;
    }
    if (used <= width)
        return text;

    // A letter may be wider at the end of a word. What takes no room belongs to the letter before it.
    for (; kept > 0; --kept) {
        if (advances[kept] == 0)
            continue;
        CString cut = LeftOf(text, kept);
        cut += TovixFonts::EndsRightToLeft(cut) ? dots + u'\x200F' : dots; // or they stand where it begins
        if (GetTextExtent(cut).cx <= width)
            return cut;
    }
    return {};
}

CString CGDIFont::ApplyPathEllipsis(const CString& path, int width) const {
    const CString compact = TovixDC::CompactPath(path, *this, width);
    return !compact.empty() && GetTextExtent(compact).cx <= width ? compact : ApplyEllipsis(path, width);
}

// ---- Persistence

void CGDIFont::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    LOGFONTW description = *this;
    TCFF::SerializeBuffer(archive, &description, sizeof description);
    if (archive.IsLoading()) {
        Tame(description);
        SetFont(&description);
    }
}

bool CGDIFont::GetProperties(IClassProperty* node) const {
    CP_SaveType(node, descriptionKey, *GetFont());
    return true;
}

bool CGDIFont::SetProperties(IClassProperty* node) {
    CP_LoadType<LOGFONTW>(node, descriptionKey, *this);
    Tame(*this);
    return true;
}

void CFontNone::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CGDIFont::Serialize(archive);
}

} // namespace TovixGDI
