// Text, in fonts that hold the outlines of the glyphs that the page has used

#include "platform/base/Text.h"
#include "platform/gdi/Shapes.h"
#include "platform/print/PostScriptSink.h"

#include <algorithm>

namespace gdi {
namespace {

constexpr int    glyphsInFont = 256;
constexpr size_t glyphsInLine = 12;

} // namespace

int PostScriptSink::FindGlyph(const fonts::FontSize& size, Glyphs& glyphs, uint32_t glyph) {
    const auto [known, isNew] = glyphs.codes.try_emplace(glyph);
    if (!isNew)
        return known->second;
    if (glyphs.next % glyphsInFont == 0) {
        glyphs.next = fonts * glyphsInFont;
        out += FormatA("/F%d font\n", fonts++);
    }
    const int code = known->second = glyphs.next++;

    fonts::FontSize inFontUnits = size;
    inFontUnits.x = inFontUnits.y = 1;
    inFontUnits.turn              = 0;
    T2DPolyDblCurve outline;
    inFontUnits.Outline(glyph, {}, {}, &outline);
    T2DDblRect box(0, 0, 0, 0);
    for (const T2DDblCurve& figure : outline.curves)
        for (const T2DDblPoint& point : figure.points)
            box |= point;

    const CRect whole = box.RoundOut();
    out += FormatA("/F%d %d {%d 0 %d %d %d %d setcachedevice\n", code / glyphsInFont, code % glyphsInFont,
                   size.face->Advance(glyph), whole.left, whole.top, whole.right, whole.bottom);
    PutPath(outline, {});
    out += "fill} bind glyph\n";
    return code;
}

bool PostScriptSink::Text(const State& state, const TextRun& run) {
    if (!Begin(state))
        return false;
    const fonts::FontSize size(*state.font);
    const T2DLtGeneral    toDevice =
        T2DLtRotate(size.turn) + state.GetUpright() + T2DLtTranslate(run.at.x, run.at.y) + state.ToDevice();
    T2DLtGeneral fontMatrix = T2DLtScale(1000 * size.x, 1000 * size.y) + toDevice;
    fontMatrix.m13 = fontMatrix.m23 = 0;
    if (!fontMatrix.HasInverse())
        return true;

    // A fine printer puts a glyph on a whole pixel in any case.
    const double             grid   = std::min(printer.dpi.cx, printer.dpi.cy) >= 600 ? 1 : 10;
    Glyphs&                  glyphs = styles[{size.face, size.slant, size.bolden}];
    std::vector<int>         codes;
    std::vector<T2DDblPoint> places;
    for (const fonts::GlyphPlace& glyph : run.places) {
        const T2DDblPoint at = toDevice.ApplyTo(T2DDblPoint(glyph.x, glyph.y));
        places.emplace_back(std::rint(at.x * grid) / grid, std::rint(at.y * grid) / grid);
        codes.push_back(FindGlyph(size, glyphs, glyph.glyph));
    }
    SetColour(state.textColour);

    for (size_t first = 0, end; first < codes.size(); first = end) {
        const int         font = codes[first] / glyphsInFont;
        std::vector<BYTE> shown;
        bool              level = true;
        for (end = first; end < codes.size() && codes[end] / glyphsInFont == font && shown.size() < 1000;
             ++end) {
            shown.push_back(BYTE(codes[end]));
            level = level && places[end].y == places[first].y;
        }

        const size_t start = out.size();
        out += "/F" + std::to_string(font);
        PutMatrix(fontMatrix);
        out += "selectfont\n";
        if (const std::string_view wanted = std::string_view(out).substr(start); wanted == written.font)
            out.resize(start);
        else
            written.font = wanted;

        PutNumber(places[first].x);
        PutNumber(places[first].y);
        out += "m ";
        PutHex(shown);
        out += '[';
        for (size_t i = first; i < end; ++i) {
            const T2DDblPoint next = places[std::min(i + 1, end - 1)];
            PutNumber(next.x - places[i].x);
            if (!level)
                PutNumber(next.y - places[i].y);
            if ((i - first) % glyphsInLine == glyphsInLine - 1)
                out.back() = '\n';
        }
        out += level ? "]xshow newpath\n" : "]xyshow newpath\n";
    }
    return Flush();
}

} // namespace gdi
