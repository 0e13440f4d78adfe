#include "platform/pdf/Content.h"

#include "platform/pdf/Parts.h"

#include <algorithm>
#include <numeric>

namespace TovixPDF {
namespace {

constexpr Point offEveryPage{-20'000, -20'000};

// What each glyph stands for, alone or with its neighbours. In a run of mixed directions the text goes on
// anywhere.
std::vector<std::u16string_view> GetTexts(const TextRun& run) {
    std::vector<size_t> ends(run.text.size()); // of the text that begins there; 0: none does
    for (const TovixFonts::GlyphPlace& glyph : run.glyphs)
        if (size_t(glyph.unit) < ends.size())
            ends[glyph.unit] = 1;
    size_t next = ends.size();
    for (size_t unit = ends.size(); unit-- > 0;)
        if (ends[unit] != 0)
            ends[unit] = std::exchange(next, unit);

    std::vector<std::u16string_view> texts(run.glyphs.size());
    for (size_t i = 0; i < texts.size(); ++i)
        if (const size_t unit = run.glyphs[i].unit; unit < ends.size())
            texts[i] = run.text.substr(unit, ends[unit] - unit);
    return texts;
}

// Readers look for words along lines that are about level or upright, and find the letters of any other one
// by one.
bool IsSlanted(const T2DLtGeneral& matrix) {
    const double across = std::abs(matrix.m11), up = std::abs(matrix.m21);
    return std::min(across, up) > 0.03 * std::max(across, up);
}

} // namespace

Content::Content(Document& owner) : document(owner), out(owner) {}

Syntax& Content::Use(Kind kind, Ref object) {
    resources.emplace(kind, object);
    out.text += {'/', kind};
    out.text += std::to_string(object.number);
    return out;
}

void Content::EndText() {
    if (std::exchange(inText, false))
        out << "ET\n";
}

void Content::Save() {
    EndText();
    saved.push_back(state);
    out << "q\n";
}

void Content::Restore() {
    if (saved.empty())
        return;
    EndText();
    Paint(false, false);
    state = std::move(saved.back());
    saved.pop_back();
    out << "Q\n";
}

void Content::Concat(const T2DLtGeneral& map) {
    EndText();
    out << map << "cm\n";
}

void Content::SetFill(const Colour& colour) { SetColour(colour, false); }
void Content::SetStroke(const Colour& colour) { SetColour(colour, true); }

void Content::SetColour(const Colour& colour, bool stroke) {
    constexpr const char* operators[][2] = {
        {"g\n", "G\n"}, {"rg\n", "RG\n"}, {"k\n", "K\n"}, {"scn\n", "SCN\n"}};
    Colour& now = stroke ? state.stroke : state.fill;
    if (colour == now)
        return;
    Note(colour);
    if (colour.space == Colour::Spot && colour.spot != now.spot)
        Use(Spaces, colour.spot) << (stroke ? "CS" : "cs");
    for (const double level : colour.Levels())
        out << level;
    out << operators[colour.space][stroke];
    now = colour;
}

void Content::Note(const Colour& colour) {
    const Colour::Space space =
        colour.space == Colour::Spot ? document.parts->spotInks.at(colour.spot).shown : colour.space;
    if (space == Colour::Rgb) {
        document.parts->NeedRgb();
        usesRgb = true;
    }
    usesInks  = usesInks || space == Colour::Cmyk;
    mixesInks = mixesInks || (colour.space == Colour::Spot && colour.inks > 1);
}

void Content::SetLine(const Line& line) {
    Line& now = state.line;
    if (line.width != now.width)
        out << std::abs(line.width) << "w\n";
    if (line.join != now.join)
        out << int(line.join) << "j\n";
    if (line.miterLimit != now.miterLimit)
        out << std::max(line.miterLimit, 1.0) << "M\n";
    if (line.cap != now.cap)
        out << int(line.cap) << "J\n";
    if (line.dashes != now.dashes) {
        std::vector<double> dashes = line.dashes;
        for (double& dash : dashes)
            dash = std::max(dash, 0.0);
        if (std::accumulate(dashes.begin(), dashes.end(), 0.0) <
            0.001) // a pattern without length is an error
            dashes.clear();
        out << dashes << "0 d\n";
    }
    now = line;
}

void Content::ApplyEffects() {
    // Readers blend what overprinting leaves alone with itself.
    if (state.wanted.blendMode != "Normal")
        state.wanted.overprint = false;
    if (state.wanted == state.written)
        return;
    Use(States, document.parts->GetState(state.wanted)) << "gs\n";
    state.written               = state.wanted;
    const std::string_view mode = state.wanted.blendMode;
    seesPaper                   = seesPaper || (mode != "Normal" && mode != "Multiply");
}

void Content::Put(Point point) { out.Fixed(point.x, 3).Fixed(point.y, 3); }

void Content::BeginPath() {
    if (inPath)
        return;
    EndText();
    ApplyEffects();
    inPath = true;
}

void Content::MoveTo(Point point) {
    BeginPath();
    Put(point);
    out.text += " m\n";
}

void Content::LineTo(Point point) {
    if (!inPath)
        return MoveTo(point);
    Put(point);
    out.text += " l\n";
}

void Content::CurveTo(Point first, Point second, Point end) {
    if (!inPath)
        MoveTo(first);
    for (const Point point : {first, second, end})
        Put(point);
    out.text += " c\n";
}

void Content::Rectangle(Point from, Point opposite) {
    BeginPath();
    Put(from);
    Put({opposite.x - from.x, opposite.y - from.y});
    out.text += " re\n";
}

void Content::ClosePath() {
    if (inPath)
        out << "h\n";
}

void Content::Paint(bool fill, bool stroke, bool evenOdd) {
    if (!std::exchange(inPath, false))
        return;
    isBlank = isBlank && !fill && !stroke;
    if (fill)
        out << (stroke ? evenOdd ? "B*\n" : "B\n" : evenOdd ? "f*\n" : "f\n");
    else
        out << (stroke ? "S\n" : "n\n");
}

void Content::Clip(bool evenOdd) {
    if (!inPath) // nothing is to be seen: readers show the pixel in which an empty rectangle lies
        Rectangle(offEveryPage, offEveryPage);
    out << (evenOdd ? "W*" : "W");
    Paint(false, false);
}

void Content::Shade(T2DDblPoint from, T2DDblPoint to, std::span<const Stop> stops) {
    Shade(2, {from.x, from.y, to.x, to.y}, stops);
}

void Content::ShadeRound(double inner, double outer, std::span<const Stop> stops) {
    Shade(3, {0, 0, inner, 0, 0, outer}, stops);
}

void Content::Shade(int type, const std::vector<double>& places, std::span<const Stop> stops) {
    const Colour& first    = stops.front().colour;
    const auto    isBeside = [&](const Stop& stop) {
        return stop.colour.space == first.space && stop.colour.spot == first.spot;
    };
    if (!std::ranges::all_of(stops, isBeside))
        document.Fail(ValueError, "A shading needs colours of one space");
    Note(first);
    Syntax shading(document);
    shading << "<</ShadingType" << type << "/ColorSpace";
    first.spot ? shading << first.spot : shading << GetSpaceName(first.space);
    shading << "/Coords" << places << "/Extend[true true]/Function" << document.parts->MakeRamps(stops)
            << ">>";
    EndText();
    ApplyEffects();
    isBlank = false;
    Use(Shadings, document.parts->file.Put(shading)) << "sh\n";
}

void Content::Draw(const Picture& picture, const T2DLtGeneral& map) {
    if (map.GetDeterminant() == 0)
        return;
    usesRgb  = usesRgb || document.parts->hasRgbImages;
    usesInks = usesInks || document.parts->hasInkImages;
    EndText();
    ApplyEffects();
    isBlank = false;
    Save();
    Concat(picture.isTemplate ? T2DLtScale(1 / picture.width, 1 / picture.height) + map : map);
    Use(Pictures, picture.object) << "Do\n";
    Restore();
}

// By a step from the run before where that is exact enough: steps repeat, and so pack better than places.
void Content::MoveText(const T2DLtGeneral& matrix) {
    constexpr double tolerance = 0.002; // points
    const auto linear = [](const T2DLtGeneral& map) { return std::tie(map.m11, map.m12, map.m21, map.m22); };
    const T2DDblPoint place(matrix.m13, matrix.m23);
    if (lineMatrix && linear(*lineMatrix) == linear(matrix)) {
        const T2DDblSize exact =
            matrix.GetInverse().ApplyTo(T2DDblSize(place.x - linePlace.x, place.y - linePlace.y));
        const T2DLtTranslate step(std::round(exact.cx * 1e5) / 1e5, std::round(exact.cy * 1e5) / 1e5);
        if (exact.Length() < 1000 &&
            (step + *lineMatrix).ApplyTo(T2DDblPoint()).Distance(place) < tolerance) {
            out.Real(step.GetX(), 5).Real(step.GetY(), 5) << "Td";
            lineMatrix->AddRight(step);
            linePlace = place;
            return;
        }
    }
    out << matrix << "Tm";
    lineMatrix = matrix;
    linePlace  = place;
}

// The font is set at size 1, so text space is measured in ems and the matrix carries all the rest.
void Content::Show(Font& font, const TextRun& run, const T2DLtGeneral& map, bool fill, bool stroke) {
    const double emX = run.size.x * run.size.face->unitsPerEm, emY = run.size.y * run.size.face->unitsPerEm;
    const T2DLtGeneral matrix = T2DLtScale(emX, -emY) + map;
    if (run.glyphs.empty() || matrix.GetDeterminant() == 0)
        return;
    if (state.wanted != Effects{} || state.written != Effects{}) // a text object knocks itself out
        EndText();
    ApplyEffects();
    isBlank = false;
    if (!std::exchange(inText, true)) {
        out << "BT\n";
        lineMatrix.reset();
    }
    if (!font.object)
        font.object = document.parts->file.Reserve();
    if (std::exchange(state.font, font.object) != font.object)
        Use(Fonts, font.object) << "1 Tf\n";
    if (const int mode = fill ? stroke ? 2 : 0 : stroke ? 1 : 3; std::exchange(state.textMode, mode) != mode)
        out << mode << "Tr\n";

    std::string codes;
    const auto  endString = [&]() -> Syntax& {
        return codes.empty() ? out : out << Literal{std::exchange(codes, {})};
    };
    const std::vector<std::u16string_view> texts = GetTexts(run);
    double     pen = 0, rise = 0;         // as a reader has them; the pen in thousandths of an em
    size_t     clusterEnd = 0, marks = 0; // where those of the cluster begin
    bool       inSpan  = false;
    const bool asWhole = !run.text.empty() && IsSlanted(matrix);
    MoveText(matrix);
    if (asWhole)
        out << "/Span<</ActualText" << Text{run.text} << ">>BDC";
    out << "[";
    for (size_t i = 0; i < run.glyphs.size(); ++i) {
        const TovixFonts::GlyphPlace& glyph = run.glyphs[i];
        if (i == clusterEnd) {
            while (clusterEnd < run.glyphs.size() && run.glyphs[clusterEnd].unit == glyph.unit)
                ++clusterEnd;
            if (std::exchange(inSpan, false))
                endString() << "]TJ EMC[";
            for (marks = i; marks < clusterEnd && run.glyphs[marks].y == glyph.y;)
                ++marks;
            const bool told = font.Tells(run.glyphs.subspan(i, clusterEnd - i), texts[i], run.byGlyph);
            if (!asWhole && (!told || marks < clusterEnd)) {
                endString() << "]TJ/Span<</ActualText" << Text{texts[i]} << ">>BDC[";
                inSpan = true;
            }
        }
        // Readers take a mark that is moved up or down for a line of its own. So its letter tells the text of
        // both, and the mark none: the next letter stands beside this one.
        if (inSpan && i == marks)
            endString() << "]TJ EMC/Span<</ActualText()>>BDC[";
        if (std::exchange(rise, glyph.y) != glyph.y)
            endString() << "]TJ" << -rise / emY << "Ts[";
        if (const int step = RoundHalfUp(glyph.x / emX * 1000 - pen); step != 0) {
            endString().Fixed(-int64_t(step), 0);
            pen += step;
        }
        pen += font.Append(codes, run, i);
    }
    endString() << (rise != 0 ? "]TJ 0 Ts" : "]TJ") << (inSpan || asWhole ? "EMC\n" : "\n");
}

// A group starts with the colours that hold around it, and without effects.
void Content::BeginGroup() {
    EndText();
    ApplyEffects();
    group.emplace(Group{std::exchange(out, Syntax(document)), state, std::exchange(resources, {})});
    state.wanted = state.written = {.overprint = state.written.overprint};
    state.font                   = {};
}

void Content::EndGroup(const Box& box) {
    EndText();
    const Ref object = document.parts->file.Pack(
        Syntax(document) << "/Type/XObject/Subtype/Form/Group<</S/Transparency>>/BBox" << box
                         << GetResources(Syntax(document)),
        out.GetBytes());
    out       = std::move(group->out);
    state     = std::move(group->state);
    resources = std::move(group->resources);
    group.reset();
    Use(Pictures, object) << "Do\n";
}

void Content::BeginLayer(int layer) {
    const Ref object = document.parts->Find<Layer>(layer).object;
    EndText();
    out << "/OC";
    Use(Layers, object) << "BDC\n";
    ++layers;
}

void Content::EndLayer() {
    if (layers == 0)
        return;
    EndText();
    out << "EMC\n";
    --layers;
}

void Content::BeginFieldText() {
    EndText();
    out << "/Tx BMC\n";
    Save();
}

void Content::EndFieldText() {
    Restore();
    out << "EMC\n";
}

Bytes Content::Finish() {
    EndText();
    Paint(false, false);
    while (!saved.empty())
        Restore();
    while (layers > 0)
        EndLayer();
    return out.GetBytes();
}

Syntax Content::GetResources(const Syntax& moreColourSpaces) const {
    constexpr std::pair<Kind, const char*> kinds[] = {{Fonts, "/Font"},       {Pictures, "/XObject"},
                                                      {States, "/ExtGState"}, {Spaces, "/ColorSpace"},
                                                      {Shadings, "/Shading"}, {Layers, "/Properties"}};
    Syntax                                 all(document);
    all << "/Resources<<";
    for (const auto& [kind, key] : kinds) {
        Syntax entries = kind == Spaces ? moreColourSpaces : Syntax(document);
        for (const auto& [itsKind, object] : resources)
            if (itsKind == kind)
                entries << Name{char(kind) + std::to_string(object.number)} << object;
        if (!entries.text.empty())
            all << key << "<<" << entries << ">>";
    }
    return all << ">>";
}

} // namespace TovixPDF
