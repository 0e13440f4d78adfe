#include "src/movies/Figures.h"

#include "platform/base/Text.h"
#include "platform/fonts/TextOutline.h"
#include "src/lines/LineStyleSolid.h"
#include "src/movies/MovieFill.h"

#include <algorithm>
#include <numeric>

namespace TovixGDI::player {
namespace {

struct Stretch {
    const TovixSWF::Run* run;
    bool                 reversed;

    CPoint From() const { return reversed ? run->edges.back().to : run->from; }
    CPoint To() const { return reversed ? run->from : run->edges.back().to; }
};

// Thirds of the way from one point to another, in the units of figures
CPoint Fine(CPoint from, CPoint to = {}, int thirds = 0) {
    const auto mix = [&](int64_t a, int64_t b) {
        return int(std::clamp<int64_t>((a * (3 - thirds) + b * thirds) * (Figures::UnitsPerTwip / 3),
                                       -(1 << 29), 1 << 29));
    };
    return {mix(from.x, to.x), mix(from.y, to.y)};
}

void Append(T2DCurve& curve, Stretch stretch) {
    const std::vector<TovixSWF::Edge>& edges = stretch.run->edges;
    if (curve.points.empty())
        curve.StartCurve(Fine(stretch.From()));
    for (size_t step = 0; step < edges.size(); ++step) {
        const size_t index = stretch.reversed ? edges.size() - 1 - step : step;
        CPoint       from = index ? edges[index - 1].to : stretch.run->from, to = edges[index].to;
        if (stretch.reversed)
            std::swap(from, to);
        if (edges[index].curved)
            curve.AddCubic(Fine(from, edges[index].control, 2), Fine(to, edges[index].control, 2), Fine(to));
        else
            curve.AddLine(Fine(to));
    }
}

// Joins stretches that come in any order by their end points.
std::vector<T2DCurve> Chain(const std::vector<Stretch>& stretches) {
    std::multimap<std::pair<int, int>, size_t> starts;
    std::vector<decltype(starts)::iterator>    entries; // the end: it is used
    for (const Stretch stretch : stretches)
        entries.push_back(starts.emplace(std::pair(stretch.From().x, stretch.From().y), entries.size()));

    std::vector<T2DCurve> curves;
    for (size_t first = 0; first < stretches.size(); ++first) {
        if (entries[first] == starts.end())
            continue;
        T2DCurve& curve = curves.emplace_back();
        for (auto next = entries[first];;) {
            const Stretch stretch = stretches[next->second];
            entries[next->second] = starts.end();
            starts.erase(next);
            Append(curve, stretch);
            curve.closed = stretch.To() == stretches[first].From();
            const std::pair end(stretch.To().x, stretch.To().y);
            next = starts.lower_bound(end);
            if (curve.closed || next == starts.end() || next->first != end)
                break;
        }
    }
    return curves;
}

Figures::Piece MakePiece(std::vector<T2DCurve> curves) {
    const auto all = Kernel::MakePtr<T2DPolyCurve>();
    all->curves    = std::move(curves);
    Figures::Piece piece{all, T2DLtScale(1. / Figures::UnitsPerTwip), all->GetApproxBBox()};
    for (const T2DCurve& curve : all->curves)
        piece.nodes += curve.points.size();
    return piece;
}

// By style, in their order
std::map<int, Figures::Piece> MakeAreas(const std::vector<TovixSWF::Run>& runs) {
    std::map<int, std::vector<Stretch>> borders;
    for (const TovixSWF::Run& run : runs)
        for (const bool reversed : {false, true})
            if (const int fill = reversed ? run.fill0 : run.fill1;
                fill && run.fill0 != run.fill1 && !run.edges.empty())
                borders[fill].push_back({&run, reversed});
    std::map<int, Figures::Piece> areas;
    for (const auto& [fill, border] : borders) {
        std::vector<T2DCurve> rings = Chain(border);
        for (T2DCurve& ring : rings)
            ring.closed = true;
        areas[fill] = MakePiece(std::move(rings));
    }
    return areas;
}

void AddLayer(const TovixSWF::ShapeLayer& layer, bool winding, std::vector<Figures::Piece>& pieces) {
    for (auto& [number, area] : MakeAreas(layer.runs)) {
        const TovixSWF::Fill& fill = layer.fills[number - 1];
        area.colour                = fill.colour;
        area.fill                  = fill.kind == TovixSWF::Fill::Solid ? nullptr : &fill;
        area.winding               = winding;
        pieces.push_back(std::move(area));
    }
    std::map<int, std::vector<Stretch>> paths;
    for (const TovixSWF::Run& run : layer.runs)
        if (run.line && !run.edges.empty())
            paths[run.line].push_back({&run, false});
    for (const auto& [number, path] : paths) {
        // One drawing call is all open or all closed.
        std::vector<T2DCurve> kinds[2];
        for (T2DCurve& curve : Chain(path))
            kinds[curve.closed].push_back(std::move(curve));
        for (std::vector<T2DCurve>& curves : kinds)
            if (!curves.empty()) {
                Figures::Piece& piece = pieces.emplace_back(MakePiece(std::move(curves)));
                piece.line            = &layer.lines[number - 1];
                piece.colour          = piece.line->colour;
                if (piece.line->fill) {
                    piece.colour = piece.line->fill->colour;
                    piece.fill =
                        piece.line->fill->kind == TovixSWF::Fill::Solid ? nullptr : &*piece.line->fill;
                }
            }
    }
}

} // namespace

// From the em to twips. The letters are the same for every text.
void Figures::AddGlyph(const TovixSWF::Font& font, size_t index, const T2DLtGeneral& toTwips,
                       TovixSWF::Colour colour, std::vector<Piece>& out) {
    if (index >= font.glyphs.size() || --glyphsLeft < 0)
        return;
    const std::vector<TovixSWF::Run>& runs = font.glyphs[index];
    const auto [known, isNew]              = glyphs.try_emplace(&runs);
    if (isNew)
        known->second = MakeAreas(runs)[1];
    if (known->second.curves) {
        Piece& piece = out.emplace_back(known->second);
        piece.colour = colour;
        piece.toTwips += toTwips;
    }
}

void Figures::AddText(const TovixSWF::Text& text, std::vector<Piece>& out) {
    for (const TovixSWF::TextRun& run : text.runs) {
        const auto* const font = movie.Find<TovixSWF::Font>(run.font);
        double            x    = run.origin.x;
        for (const TovixSWF::TextRun::Glyph glyph : run.glyphs) {
            if (font)
                AddGlyph(*font, size_t(glyph.index),
                         T2DLtScale(double(run.height) / font->em) + T2DLtTranslate(x, run.origin.y) +
                             text.matrix,
                         run.colour, out);
            x += glyph.advance;
        }
    }
}

void Figures::AddField(const TovixSWF::TextField& field, const TovixSWF::TextField::Look& look,
                       const CString& text, bool markup, Worded& made) {
    static const TovixSWF::Line thinnest;
    std::vector<Piece>&         out     = made.pieces;
    const FieldText::Layout     laidOut = fields.LayOut(field, look, text, markup);
    made.lines                          = laidOut.lines;
    made.box                            = laidOut.box;
    const auto addBox                   = [&](TovixSWF::Colour colour, const CRect& area) -> Piece& {
        T2DPolyCurve box;
        box.AddRect({Fine(area.TopLeft()), Fine(area.BottomRight())});
        out.push_back(MakePiece(std::move(box.curves)));
        out.back().colour = colour;
        return out.back();
    };
    if (look.ground)
        addBox(*look.ground, made.box);
    if (look.border) {
        Piece& border = addBox(*look.border, made.box);
        border.line   = &thinnest;
        border.toTwips += T2DLtTranslate(TovixSWF::TwipsPerPixel / 2., TovixSWF::TwipsPerPixel / 2.); // sharp
    }
    for (const Words& words : laidOut.words) {
        work += 16 * std::ssize(words.text);
        if (words.underlined) {
            const int left = ToInt(words.start.x), top = ToInt(words.start.y + words.height * 0.1);
            addBox(words.colour,
                   CRect(left, top,
                         ToInt(std::accumulate(words.advances.begin(), words.advances.end(), words.start.x)),
                         top + std::max(words.height / 20, TovixSWF::TwipsPerPixel)));
        }
        if (words.font) {
            double x = words.start.x;
            for (size_t i = 0; i < words.text.size(); x += words.advances[i++])
                AddGlyph(*words.font, size_t(words.font->codes.at(words.text[i])),
                         T2DLtScale(double(words.height) / words.font->em) + T2DLtTranslate(x, words.start.y),
                         words.colour, out);
            continue;
        }
        if ((glyphsLeft -= std::ssize(words.text)) < 0)
            break;
        static_assert(FieldText::UnitsPerTwip == UnitsPerTwip);
        CDWordArray widths;
        for (double x = 0, sum = 0; const double advance : words.advances) {
            sum += advance * UnitsPerTwip;
            widths.push_back(DWORD(RoundHalfUp(sum - x)));
            x += int32_t(widths.back());
        }
        T2DPolyPolyCurve letters;
        T2DOutlineTextScaled(words.face)
            .GetOutlineApp(&letters, {}, words.text, nullptr, &widths, nullptr, false);
        std::vector<T2DCurve> curves;
        for (const auto& letter : letters.curves)
            std::ranges::move(letter->curves, std::back_inserter(curves));
        if (curves.empty())
            continue;
        Piece& piece  = out.emplace_back(MakePiece(std::move(curves)));
        piece.colour  = words.colour;
        piece.winding = true;
        piece.toTwips += T2DLtTranslate(words.start.x, words.start.y);
        work += int64_t(piece.nodes);
    }
}

std::vector<Figures::Piece> Figures::MakePieces(const TovixSWF::Shape& shape) {
    std::vector<Piece> made;
    for (const TovixSWF::ShapeLayer& layer : shape.layers)
        AddLayer(layer, shape.winding, made);
    return made;
}

std::span<Figures::Piece> Figures::Get(int id, int ratio) {
    if (const auto* const tween = movie.Find<TovixSWF::ShapeTween>(id)) {
        Tweened& now = tweens[id];
        if (std::exchange(now.ratio, ratio) != ratio) {
            now.shape  = tween->At(ratio);
            now.pieces = MakePieces(now.shape);
            for (const Piece& piece : now.pieces)
                work += int64_t(piece.nodes);
        }
        return now.pieces;
    }
    const auto [entry, isNew] = pieces.try_emplace(id);
    if (const auto* const shape = isNew ? movie.Find<TovixSWF::Shape>(id) : nullptr)
        entry->second = MakePieces(*shape);
    else if (const auto* const text = isNew ? movie.Find<TovixSWF::Text>(id) : nullptr)
        AddText(*text, entry->second);
    else if (const auto* const field = isNew ? movie.Find<TovixSWF::TextField>(id) : nullptr) {
        Worded& first = GetField(*field, {nullptr, field->markup, field->look});
        entry->second = first.pieces;
        first.letters = 0; // these stay
    }
    return entry->second;
}

Figures::Worded& Figures::GetField(const TovixSWF::TextField& field, const Wording& wording) {
    Worded& now = worded[&field];
    if (now.wording != wording) {
        now.wording = wording;
        now.pieces.clear();
        const int64_t before = glyphsLeft = std::max<int64_t>(glyphsLeft, 0) + now.letters;
        AddField(field, wording.look, wording.text ? *wording.text : FromUtf8(field.text), wording.markup,
                 now);
        now.letters = before - std::max<int64_t>(glyphsLeft, 0);
    }
    return now;
}

MoviePicture* Figures::GetPicture(int id) {
    const auto [entry, isNew]            = pictures.try_emplace(id);
    std::optional<MoviePicture>& picture = entry->second;
    if (const auto* const bitmap = isNew && pixelsLeft > 0 ? movie.Find<TovixSWF::Bitmap>(id) : nullptr) {
        if (auto pixels = TovixSWF::Unpack(*bitmap, pixelsLeft))
            picture.emplace(std::move(*pixels));
        pixelsLeft -= picture ? picture->GetPixelCount() : 1 << 20; // failing takes time too
    }
    return picture ? &*picture : nullptr;
}

const CGDIBrush* Figures::GetBrush(Piece& piece, const TovixSWF::ColourTransform& colours) {
    if (piece.brush && piece.colours == colours)
        return piece.brush.get();
    piece.colours = colours;
    if (const TovixSWF::Fill* const style = piece.fill) {
        const auto fill = Kernel::MakePtr<MovieFill>(
            *style, style->kind == TovixSWF::Fill::Picture ? GetPicture(style->bitmap) : nullptr, colours,
            UnitsPerTwip);
        piece.brush = Kernel::MakePtr<CGDIBrush>(fill.get(), nullptr);
    } else {
        const TovixSWF::Colour colour = colours.ApplyTo(piece.colour);
        piece.brush = CGDIBrush::CreateSolidBrush(RGB(colour.r, colour.g, colour.b), colour.a);
    }
    return piece.brush.get();
}

const CGDIPen* Figures::GetPen(Piece& piece, const TovixSWF::ColourTransform& colours, double width) {
    if (piece.pen && piece.colours == colours && piece.pen->GetLineStyle()->GetWidth() == width)
        return piece.pen.get();
    const TovixSWF::Line& line = *piece.line;
    CLineStyleSolid       style(width);
    style.SetLineCap(line.cap == TovixSWF::Line::NoCap       ? CLineStyle::Flat
                     : line.cap == TovixSWF::Line::SquareCap ? CLineStyle::Extended
                                                             : CLineStyle::Round);
    style.SetJoinStyle(line.join == TovixSWF::Line::BevelJoin   ? CLineStyle::Join_Beveled
                       : line.join == TovixSWF::Line::MitreJoin ? CLineStyle::Join_Direct
                                                                : CLineStyle::Join_Rounded,
                       line.mitre);
    const CGDIBrush* const paint = GetBrush(piece, colours);
    piece.pen = Kernel::MakePtr<CGDIPen>(paint->GetFill(), paint->GetTransparency(), style.Clone().get());
    return piece.pen.get();
}

} // namespace TovixGDI::player
