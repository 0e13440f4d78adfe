#include "platform/fonts/FontFace.h"

#include "platform/geometry/Line.h"
#include "platform/objects/Variant.h"

#include <algorithm>

namespace {

// function(field) for the numbers of a description, in their stored order
template <class Font, class Function>
bool ForEachNumber(Font& font, Function function) {
    const auto all = [&](auto&... fields) { return (function(fields) && ...); };
    return all(font.lfHeight, font.lfWidth, font.lfEscapement, font.lfOrientation, font.lfWeight,
               font.lfItalic, font.lfUnderline, font.lfStrikeOut, font.lfCharSet, font.lfOutPrecision,
               font.lfClipPrecision, font.lfQuality, font.lfPitchAndFamily);
}

// From a point of a contour to the next one that lies elsewhere, of length 1
T2DVector Heading(const std::vector<T2DDblPoint>& contour, size_t from, size_t step) {
    for (size_t i = (from + step) % contour.size(); i != from; i = (i + step) % contour.size())
        if (contour[i] != contour[from]) {
            T2DVector heading(contour[from], contour[i]);
            heading.Normalize();
            return heading;
        }
    return {0.0, 0.0};
}

// Moves every point outwards, but only sideways, so the letter keeps its height and its left side bearing.
void Widen(T2DPolyDblCurve& glyph, double amount) {
    for (T2DDblCurve& curve : glyph.curves) {
        const std::vector<T2DDblPoint> contour = curve.points;
        for (size_t i = 0; i < contour.size(); ++i) {
            const T2DVector back = Heading(contour, i, contour.size() - 1), on = Heading(contour, i, 1);
            const double    cos  = -(back.x * on.x + back.y * on.y);
            const double    side = std::clamp((on.y - back.y) / std::max(1 + cos, 0.1), -1.0, 1.0);
            curve.points[i].x += amount / 2 * (1 - side);
        }
    }
}

} // namespace

void PutValue(std::string& text, const LOGFONTW& font) {
    ForEachNumber(font, [&](int32_t number) {
        PutValue(text, number);
        return true;
    });
    PutValue(text, CString(font.lfFaceName, std::ranges::find(font.lfFaceName, u'\0')));
}

bool GetValue(std::string_view& text, LOGFONTW& font) {
    std::string_view rest = text;
    LOGFONTW         read;
    CString          name;
    if (!ForEachNumber(read, [&](auto& number) { return GetValue(rest, number); }))
        return false;
    GetValue(rest, name);
    name.copy(read.lfFaceName, std::size(read.lfFaceName) - 1);
    text = rest;
    font = read;
    return true;
}

namespace TovixFonts {

FontSize::FontSize(const LOGFONTW& font) : face(FontFace::Match(font)), turn(TurnOf(font)) {
    constexpr int    leastBold     = 600;
    constexpr double defaultPoints = 12;
    if (font.lfHeight > 0)
        y = double(font.lfHeight) / (face->ascent + face->descent);
    else
        y = (font.lfHeight < 0 ? -double(font.lfHeight) : defaultPoints * TCUnit::GetAppUpi() / 72) /
            face->unitsPerEm;
    x      = font.lfWidth != 0 ? std::abs(double(font.lfWidth)) / face->average : y;
    slant  = font.lfItalic && !face->italic ? 0.2 : 0;
    bolden = font.lfWeight >= leastBold && face->weight < leastBold ? face->unitsPerEm / 24.0 : 0;
}

double FontSize::Advance(uint32_t glyph) const {
    const int designed = face->Advance(glyph);
    return designed != 0 ? (designed + bolden) * x : 0;
}

void FontSize::Outline(uint32_t glyph, T2DDblPoint place, const T2DLtGeneral& after,
                       T2DPolyDblCurve* out) const {
    const T2DLtGeneral map = T2DLtGeneral(x, x * slant, place.x, 0, -y, place.y) + T2DLtRotate(turn) + after;
    if (bolden == 0)
        return face->Outline(glyph, map, out);
    T2DPolyDblCurve bold;
    face->Outline(glyph, {}, &bold);
    Widen(bold, bolden);
    bold.Transform(map);
    out->curves.insert(out->curves.end(), bold.curves.begin(), bold.curves.end());
}

} // namespace TovixFonts
