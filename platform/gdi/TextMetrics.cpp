#include "platform/gdi/TextMetrics.h"

#include "platform/fonts/ShapeText.h"

#include <algorithm>

namespace TovixDC {

bool GetTextMetrics(const LOGFONTW& font, TEXTMETRICW& metrics) {
    const TovixFonts::FontSize  size(font);
    const TovixFonts::FontFace& face = *size.face;
    if (!face.engine)
        return false;

    constexpr BYTE variablePitch = 1, scalable = 6, symbolCharset = 2;
    const int      cell = face.ascent + face.descent, line = face.lineAscent + face.lineDescent;

    metrics                   = {};
    metrics.tmHeight          = RoundHalfUp(cell * size.y);
    metrics.tmAscent          = RoundHalfUp(face.ascent * size.y);
    metrics.tmDescent         = metrics.tmHeight - metrics.tmAscent;
    metrics.tmInternalLeading = metrics.tmHeight - RoundHalfUp(face.unitsPerEm * size.y);
    metrics.tmExternalLeading = RoundHalfUp(std::max(0, face.lineGap - (cell - line)) * size.y);
    metrics.tmAveCharWidth    = RoundHalfUp(face.average * size.x);
    metrics.tmMaxCharWidth    = RoundHalfUp(face.widest * size.x);
    metrics.tmWeight          = size.bolden ? font.lfWeight : face.weight;

    metrics.tmDigitizedAspectX = metrics.tmDigitizedAspectY = 96;
    metrics.tmFirstChar = metrics.tmDefaultChar = metrics.tmBreakChar = ' ';

    metrics.tmLastChar       = 0xFFFD;
    metrics.tmItalic         = face.italic || size.slant;
    metrics.tmUnderlined     = font.lfUnderline;
    metrics.tmStruckOut      = font.lfStrikeOut;
    metrics.tmPitchAndFamily = (font.lfPitchAndFamily & 0xF0) | scalable | (face.fixed ? 0 : variablePitch);
    metrics.tmCharSet        = face.symbol ? symbolCharset : font.lfCharSet == 1 ? 0 : font.lfCharSet;
    return true;
}

bool GetTextMetrics(const LOGFONTW& font, OUTLINETEXTMETRICW& metrics) {
    if (!GetTextMetrics(font, metrics.otmTextMetrics))
        return false;
    const TovixFonts::FontSize  size(font);
    const TovixFonts::FontFace& face   = *size.face;
    const auto                  across = [&](int units) { return RoundHalfUp(units * size.x); };
    const auto                  up     = [&](int units) { return RoundHalfUp(units * size.y); };

    metrics.otmAscent    = up(face.lineAscent);
    metrics.otmDescent   = up(-face.lineDescent);
    metrics.otmrcFontBox = {across(face.box.left), up(face.box.bottom), across(face.box.right),
                            up(face.box.top)};

    metrics.otmsStrikeoutSize      = up(face.strikeOutSize);
    metrics.otmsStrikeoutPosition  = up(face.strikeOutPosition);
    metrics.otmsUnderscoreSize     = up(face.underlineSize);
    metrics.otmsUnderscorePosition = up(face.underlinePosition);
    return true;
}

ABC GetCharABC(const LOGFONTW& font, char16_t letter) {
    const TovixFonts::FontSize size(font);
    const auto                 places = TovixFonts::ShapeText(size, {&letter, 1});
    if (places.empty())
        return {};
    const CRect ink  = size.face->Box(places[0].glyph);
    const int   left = RoundHalfUp(ink.left * size.x), right = RoundHalfUp(ink.right * size.x);
    return {left, DWORD(SaturatedDifference(right, left)),
            SaturatedDifference(RoundHalfUp(places[0].advance), right)};
}

CString CompactPath(const CString& path, const LOGFONTW& font, double width) {
    const TovixFonts::FontSize size(font);
    const auto                 fits = [&](const CString& text) {
        return TovixFonts::WidthOf(TovixFonts::ShapeText(size, text)) <= width;
    };
    // The longest start of `head` that still fits before `tail`
    const auto shorten = [&](const CString& head, const CString& tail) {
        size_t least = 0, most = head.size();
        while (least < most) {
            const size_t middle = (least + most + 1) / 2;
            if (fits(head.substr(0, middle) + tail))
                least = middle;
            else
                most = middle - 1;
        }
        const bool insidePair = least > 0 && (head[least - 1] & 0xFC00) == 0xD800;
        return head.substr(0, least - insidePair) + tail;
    };

    if (fits(path))
        return path;
    const size_t slash = path.find_last_of(u"/\\");
    if (slash == path.npos)
        return shorten(path, u"...");
    const CString title = u"..." + path.substr(slash);
    return fits(title) ? shorten(path.substr(0, slash), title) : shorten(title, u"...");
}

} // namespace TovixDC
