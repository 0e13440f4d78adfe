// Text, in fonts that hold the outlines of the glyphs that the page has used

#include "platform/base/Text.h"
#include "platform/fonts/Embedding.h"
#include "platform/print/PostScriptSink.h"

#include <algorithm>

namespace TovixDC {
namespace {

constexpr int    glyphsInFont = 256;
constexpr size_t glyphsInLine = 12;

const T2DLtScale up(1, -1); // fonts have y up

// A glyph as a Type 1 font has it: in whole font units, each point from the last one, and encrypted
class CharString {
public:
    CharString(const T2DPolyDblCurve& outline, int advance) {
        Put({0, 0, 0, 0}); // four bytes of any kind
        PutNumber(0);
        PutNumber(advance);
        Put({13}); // hsbw
        for (const T2DDblCurve& figure : outline.curves) {
            const auto& points = figure.points;
            for (size_t i = 0; i < points.size();) {
                const bool cubic = i > 0 && T2DNodeKind::StartsCubic(figure.kinds, i, points.size());
                for (const size_t end = i + (cubic ? 3 : 1); i < end; ++i)
                    PutWay(points[i]);
                Put({BYTE(cubic ? 8 : i > 1 ? 5 : 21)}); // rrcurveto, rlineto, rmoveto
            }
            Put({9}); // closepath
        }
        Put({14}); // endchar
    }

    std::vector<BYTE> bytes;

private:
    void Put(std::initializer_list<BYTE> plain) {
        for (const BYTE byte : plain) {
            bytes.push_back(byte ^ key >> 8);
            key = uint16_t((bytes.back() + key) * 52845 + 22719);
        }
    }

    void PutNumber(int value) {
        if (std::abs(value) <= 107)
            Put({BYTE(value + 139)});
        else
            Put({255, BYTE(value >> 24), BYTE(value >> 16), BYTE(value >> 8), BYTE(value)});
    }

    void PutWay(T2DDblPoint point) {
        const CPoint to = point.Round();
        PutNumber(to.x - at.x);
        PutNumber(to.y - at.y);
        at = to;
    }

    CPoint   at;
    uint16_t key = 4330;
};

// By which readers find the text again
std::string NameGlyph(std::u16string_view text, uint32_t glyph) {
    if (text.size() == 2 && text[0] >> 10 == 0xD800 >> 10)
        return FormatA("u%X", 0x10000 + ((text[0] & 0x3FF) << 10 | (text[1] & 0x3FF)));
    std::string name;
    for (const char16_t unit : text.substr(0, 8))
        name += FormatA("%04X", unsigned(unit));
    return name.empty() ? FormatA("g%u", glyph) : "uni" + name;
}

// That a glyph of the run stands for
std::u16string_view FindText(const TextRun& run, const TovixFonts::FontFace& face,
                             const TovixFonts::GlyphPlace& glyph) {
    if (!run.glyphs.empty())
        return {};
    if (glyph.glyph == 0) // the box for all letters that the font lacks
        return u"\uFFFD";
    size_t end = run.text.size(); // where the next one begins, in the order of the text
    for (const TovixFonts::GlyphPlace& other : run.places)
        end = other.unit > glyph.unit ? std::min<size_t>(end, other.unit) : end;
    const auto letters = std::u16string_view(run.text).substr(glyph.unit, end - glyph.unit);
    if (std::ranges::count(run.places, glyph.unit, &TovixFonts::GlyphPlace::unit) > 1) // with its accents
        for (size_t i = 0; i < letters.size(); ++i)
            if (face.Glyph(letters[i]) == glyph.glyph)
                return letters.substr(i, 1);
    return letters;
}

} // namespace

int PostScriptSink::AddGlyph(const TovixFonts::FontSize& size, Glyphs& glyphs, uint32_t glyph,
                             std::u16string_view text) {
    if (glyphs.next % glyphsInFont == 0) {
        glyphs.next = fonts * glyphsInFont;
        glyphs.names.clear();
        out += FormatA(glyphs.asFont ? "/F%d font\n" : "/F%d shapes\n", fonts++);
    }
    const int code = glyphs.codes[glyph] = glyphs.next++;

    TovixFonts::FontSize inFontUnits = size;
    inFontUnits.x = inFontUnits.y = 1;
    inFontUnits.turn              = 0;
    T2DPolyDblCurve outline;
    inFontUnits.Outline(glyph, {}, up, &outline);
    if (glyphs.asFont) {
        std::string name = NameGlyph(text, glyph);
        if (!glyphs.names.insert(name).second) // what follows a dot is not read
            name += FormatA(".g%u", glyph);
        out += FormatA("/F%d %d /%s ", code / glyphsInFont, code % glyphsInFont, name);
        PutHex(CharString(outline, size.face->Advance(glyph)).bytes);
        out += " glyph\n";
        return code;
    }

    // Its maker forbids that it stands in a file as a font.
    T2DDblRect box(0, 0, 0, 0);
    for (const T2DDblCurve& figure : outline.curves)
        for (const T2DDblPoint& point : figure.points)
            box |= point;

    const CRect whole = box.RoundOut();
    out += FormatA("/F%d %d {%d 0 %d %d %d %d setcachedevice\n", code / glyphsInFont, code % glyphsInFont,
                   size.face->Advance(glyph), whole.left, whole.top, whole.right, whole.bottom);
    PutPath(outline, {});
    out += "fill} bind shape\n";
    return code;
}

bool PostScriptSink::Text(const State& state, const TextRun& run) {
    if (!Begin(state))
        return false;
    const TovixFonts::FontSize size(*state.font);
    const T2DLtGeneral         toDevice =
        T2DLtRotate(size.turn) + state.GetUpright() + T2DLtTranslate(run.at.x, run.at.y) + state.ToDevice();
    T2DLtGeneral fontMatrix = up + T2DLtScale(1000 * size.x, 1000 * size.y) + toDevice;
    fontMatrix.m13 = fontMatrix.m23 = 0;
    if (!fontMatrix.HasInverse())
        return true;

    // A fine printer puts a glyph on a whole pixel in any case.
    const double grid   = std::min(printer.dpi.cx, printer.dpi.cy) >= 600 ? 1 : 10;
    Glyphs&      glyphs = styles[{size.face, size.slant, size.bolden}];
    glyphs.asFont       = TovixFonts::GetProgram(size.face) != TovixFonts::Program::Unfit;
    std::vector<int>         codes;
    std::vector<T2DDblPoint> places;
    for (const TovixFonts::GlyphPlace& glyph : run.places) {
        const T2DDblPoint at = toDevice.ApplyTo(T2DDblPoint(glyph.x, glyph.y));
        places.emplace_back(std::rint(at.x * grid) / grid, std::rint(at.y * grid) / grid);
        const auto known = glyphs.codes.find(glyph.glyph);
        codes.push_back(known != glyphs.codes.end()
                            ? known->second
                            : AddGlyph(size, glyphs, glyph.glyph, FindText(run, *size.face, glyph)));
    }
    SetColour(state.textColour);

    for (size_t first = 0, end; first < codes.size(); first = end) {
        const int font = codes[first] / glyphsInFont;
        for (end = first; end < codes.size() && codes[end] / glyphsInFont == font && end - first < 1000;)
            ++end;
        SelectFont(font, fontMatrix);
        Show(std::span(codes).subspan(first, end - first), std::span(places).subspan(first, end - first));
    }
    return Flush();
}

void PostScriptSink::SelectFont(int font, const T2DLtGeneral& matrix) {
    const size_t start = out.size();
    out += "/F" + std::to_string(font);
    PutMatrix(matrix);
    out += "selectfont\n";
    if (const std::string_view wanted = std::string_view(out).substr(start); wanted == written.font)
        out.resize(start);
    else
        written.font = wanted;
}

// Glyphs of the selected font, each in its place
void PostScriptSink::Show(std::span<const int> codes, std::span<const T2DDblPoint> places) {
    const bool level = std::ranges::all_of(places, [&](T2DDblPoint at) { return at.y == places[0].y; });
    PutNumber(places[0].x);
    PutNumber(places[0].y);
    out += "m ";
    PutHex(std::vector<BYTE>(codes.begin(), codes.end())); // within the font
    out += '[';
    for (size_t i = 0; i < places.size(); ++i) {
        const T2DDblPoint next = places[std::min(i + 1, places.size() - 1)];
        PutNumber(next.x - places[i].x);
        if (!level)
            PutNumber(next.y - places[i].y);
        if (i % glyphsInLine == glyphsInLine - 1)
            out.back() = '\n';
    }
    out += level ? "]xshow newpath\n" : "]xyshow newpath\n";
}

} // namespace TovixDC
