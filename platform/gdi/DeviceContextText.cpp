#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Shapes.h"
#include "platform/gdi/TextMetrics.h"

#include <algorithm>
#include <utility>

namespace {

// Gives the run one advance for each unit, with the extra spacing; none when all are natural.
void Space(TovixDC::TextRun& run, const TovixDC::State& state, const TovixFonts::FontSize& size) {
    const bool justified = state.breakExtra && state.breakCount > 0 && run.advances.empty();
    if (run.advances.empty() && !state.charExtra && !justified)
        return;
    const size_t units = run.glyphs.empty() ? run.text.size() : run.glyphs.size();
    if (run.advances.size() < units) {
        const CDWordArray natural = TovixFonts::NaturalWidths(size, run.text, run.glyphs);
        run.advances.insert(run.advances.end(), natural.begin() + run.advances.size(), natural.end());
    }
    run.advances.resize(units);

    int64_t breaks = 0;
    for (size_t i = 0; i < units; ++i) {
        run.advances[i] += state.charExtra;
        if (justified && i < run.text.size() && run.text[i] == ' ' && breaks < state.breakCount) {
            run.advances[i] += DWORD(state.breakExtra * (breaks + 1) / state.breakCount -
                                     state.breakExtra * breaks / state.breakCount);
            ++breaks;
        }
    }
}

// A run in its place. Its own space has x along the baseline, from its start, and y down.
struct PlacedText {
    PlacedText(const TovixDC::State& state, TovixDC::TextRun given, CPoint anchor)
        : size(*state.font), run(std::move(given)) {
        Space(run, state, size);
        run.places = TovixFonts::ShapeText(size, run.text, run.glyphs, run.advances);
        width      = run.advances.empty() ? TovixFonts::WidthOf(run.places) : 0;
        for (const DWORD advance : run.advances)
            width += int32_t(advance);

        const int            across = state.textAlign & TA_CENTER, upright = state.textAlign & TA_BASELINE;
        const T2DLtTranslate align(across == TA_CENTER  ? -width / 2
                                   : across == TA_RIGHT ? -width
                                                        : 0,
                                   upright == TA_BASELINE ? 0
                                   : upright == TA_BOTTOM ? -GetDescent()
                                                          : GetAscent());
        toLogical = align + T2DLtRotate(size.turn) + state.GetUpright() + T2DLtTranslate(anchor.x, anchor.y);
        run.at    = toLogical.ApplyTo(T2DDblPoint());
        next      = toLogical.ApplyTo(T2DDblPoint(across == TA_RIGHT ? 0 : width, -align.GetY())).Round();
    }

    double GetAscent() const { return size.face->ascent * size.y; }
    double GetDescent() const { return size.face->descent * size.y; }

    T2DPolyDblCurve GetBackground() const {
        T2DPolyDblCurve band = TovixDC::MakeBox({0, width, -GetAscent(), GetDescent()});
        band.Transform(toLogical);
        return band;
    }

    T2DDblCurve GetLineAt(double y) const {
        T2DDblCurve line;
        line.points = {{0, y}, {width, y}};
        line.kinds.assign(2, T2DNodeKind::onCurve);
        line.Transform(toLogical);
        return line;
    }

    const TovixFonts::FontSize size;
    TovixDC::TextRun           run;
    double                     width;
    T2DLtGeneral               toLogical;
    CPoint                     next; // where text goes on
};

CString WithoutPrefixes(std::u16string_view text) {
    CString plain;
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] != '&' || ++i < text.size())
            plain += text[i];
    return plain;
}

// Broken at blanks; a word that is too long by itself sticks out.
template <class Fits>
void BreakLine(std::u16string_view rest, Fits fits, CStringArray& lines) {
    do {
        const auto nextEnd = [&](size_t from) {
            return std::min(rest.find(' ', rest.find_first_not_of(' ', from)), rest.size());
        };
        size_t end = nextEnd(0);
        while (end < rest.size() && fits(rest.substr(0, nextEnd(end))))
            end = nextEnd(end);
        lines.emplace_back(rest.substr(0, end));
        rest.remove_prefix(std::min(rest.find_first_not_of(' ', end), rest.size()));
    } while (!rest.empty());
}

template <class Fits>
CStringArray GetLines(std::u16string_view text, unsigned format, Fits fits) {
    if (format & DT_SINGLELINE)
        return {CString(text)};
    CStringArray lines;
    do {
        const size_t end = std::min(text.find_first_of(u"\r\n"), text.size());
        if (format & DT_WORDBREAK)
            BreakLine(text.substr(0, end), fits, lines);
        else
            lines.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + (text.substr(end).starts_with(u"\r\n") ? 2 : 1), text.size()));
    } while (!text.empty());
    return lines;
}

} // namespace

bool CDC::ExtTextOut(int x, int y, unsigned options, const CRect* clip, std::u16string_view text,
                     std::span<const DWORD> advances) {
    TovixDC::TextRun run{.advances = {advances.begin(), advances.end()}};
    if (options & ETO_GLYPH_INDEX)
        run.glyphs.assign(text.begin(), text.end());
    else
        run.text = text;
    return DrawRun({x, y}, options, clip, std::move(run));
}

bool CDC::ExtTextOutGlyphs(int x, int y, unsigned options, const CRect* clip, std::span<const WORD> glyphs,
                           std::span<const DWORD> advances) {
    return DrawRun(
        {x, y}, options, clip,
        {.glyphs = {glyphs.begin(), glyphs.end()}, .advances = {advances.begin(), advances.end()}});
}

bool CDC::DrawRun(CPoint point, unsigned options, const CRect* box, TovixDC::TextRun run) {
    // Where one axis is mirrored the letters stay upright, but angles run the other way. Sinks get the font
    // as it is seen.
    struct Restorer {
        TovixDC::State&                 state;
        std::shared_ptr<const LOGFONTW> font = state.font;
        ~Restorer() { state.font = std::move(font); }
    } const restorer{state};
    if (const T2DLtScale upright = state.GetUpright();
        state.font->lfEscapement && upright.GetX() != upright.GetY()) {
        LOGFONTW seen     = *state.font;
        seen.lfEscapement = seen.lfOrientation = -(seen.lfEscapement % 3600);
        state.font                             = std::make_shared<const LOGFONTW>(seen);
    }

    const bool       moves = state.textAlign & TA_UPDATECP;
    const PlacedText text(state, std::move(run), moves ? state.position : point);
    if (moves && (state.textAlign & TA_CENTER) != TA_CENTER)
        MoveTo(text.next);
    if (gatheringPath)
        return Draw(text.run.GetOutline(state), true, false);

    // By a pen, which shows at any size: in metafiles, shapes narrower than a pixel of the viewer are lost.
    const auto rule = [&](int position, int thickness) {
        const double      least = state.ToDevice().GetInverse().ApplyTo(caps.finest);
        TovixDC::Pen      pen{.style  = PS_GEOMETRIC | PS_ENDCAP_FLAT | PS_JOIN_BEVEL,
                              .width  = std::max(thickness * text.size.y, least),
                              .colour = state.textColour};
        const T2DDblCurve line    = text.GetLineAt(pen.width / 2 - position * text.size.y);
        TovixDC::State    drawing = state;
        drawing.pen               = std::make_shared<TovixDC::Pen>(std::move(pen));
        drawing.rop2              = R2_COPYPEN;
        return !sink || Keep(sink->Shape(drawing, TovixDC::MakeShape(line), false, true));
    };

    bool drawn = !(box && options & ETO_OPAQUE) || Fill(TovixDC::MakeBox(*box), state.backColour);
    if (text.run.places.empty())
        return drawn;
    const TovixDC::Clip unclipped = state.clip;
    if (box && options & ETO_CLIPPED)
        IntersectClipRect(*box);
    if (state.backMode == OPAQUE)
        drawn &= Fill(text.GetBackground(), state.backColour);
    if (sink && state.textColour != CLR_NONE)
        drawn &= Keep(sink->Text(state, text.run));
    const TovixFonts::FontFace& face = *text.size.face;
    if (state.font->lfUnderline)
        drawn &= rule(face.underlinePosition, face.underlineSize);
    if (state.font->lfStrikeOut)
        drawn &= rule(face.strikeOutPosition, face.strikeOutSize);
    state.clip = unclipped;
    return drawn;
}

int CDC::DrawText(std::u16string_view given, CRect& box, unsigned format) {
    TEXTMETRICW metrics;
    if (!TovixDC::GetTextMetrics(*state.font, metrics))
        return 0;
    const TovixFonts::FontSize size(*state.font);
    const auto                 measure = [&](std::u16string_view line) {
        return RoundHalfUp(TovixFonts::WidthOf(TovixFonts::ShapeText(size, line)) +
                                           double(state.charExtra) * line.size());
    };
    const CString text = format & DT_NOPREFIX ? CString(given) : WithoutPrefixes(given);
    CStringArray  lines =
        GetLines(text, format, [&](std::u16string_view line) { return measure(line) <= box.Width(); });

    int widest = 0;
    for (CString& line : lines) {
        if (format & DT_PATH_ELLIPSIS)
            line = TovixDC::CompactPath(line, *state.font, box.Width());
        widest = std::max(widest, measure(line));
    }
    const int height = Clamp<int>(int64_t(metrics.tmHeight) * int64_t(lines.size()));
    if (format & DT_CALCRECT) {
        box = CRect(box.TopLeft(), CSize(widest, height));
        return height;
    }

    const auto centred = [](int from, int room, int needed) {
        return SaturatedSum(from, SaturatedDifference(room, needed) / 2);
    };
    const int align = SetTextAlign(TA_LEFT | TA_TOP);
    int y = format & DT_VCENTER && format & DT_SINGLELINE ? centred(box.top, box.Height(), height) : box.top;
    for (const CString& line : lines) {
        ExtTextOut(format & DT_CENTER ? centred(box.left, box.Width(), measure(line)) : box.left, y,
                   ETO_CLIPPED, &box, line);
        y = SaturatedSum(y, metrics.tmHeight);
    }
    SetTextAlign(align);
    return SaturatedDifference(y, box.top);
}
