#include "src/movies/FieldText.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/fonts/ShapeText.h"

#include <algorithm>
#include <charconv>

namespace TovixGDI::player {
namespace {

constexpr int Gutter = 2 * TovixSWF::TwipsPerPixel; // between the border and the text

std::string Lower(std::string text) {
    for (char& c : text)
        c = c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    return text;
}

std::optional<int> ToNumber(std::string_view text, int base = 10) {
    int        number = 0;
    const auto answer = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return answer.ec == std::errc() ? std::optional(number) : std::nullopt;
}

// Of a tag, without its quotes
std::optional<std::string> Attribute(const std::string& tag, std::string_view name) {
    const size_t at = Lower(tag).find(" " + std::string(name) + "=");
    if (at == std::string::npos)
        return {};
    const size_t from  = at + name.size() + 2;
    const bool   quote = from < tag.size() && (tag[from] == '"' || tag[from] == '\'');
    const size_t end   = tag.find(quote ? tag[from] : ' ', from + quote);
    return tag.substr(from + quote, end == std::string::npos ? end : end - from - quote);
}

} // namespace

struct FieldText::Style {
    std::string                name;
    bool                       bold = false, italic = false, underlined = false;
    int                        height = 0;
    TovixSWF::Colour           colour;
    TovixSWF::TextField::Align align = TovixSWF::TextField::Left;
    const TovixSWF::Font*      font  = nullptr; // with advances
};

struct FieldText::Letter {
    char16_t unit;
    int      style; // before Measure; then the run
    double   advance = 0;
};

struct FieldText::Run {
    const Style*          style;
    const TovixSWF::Font* font; // null: the face
    LOGFONTW              face;
    double                ascent, descent;
};

// Turns a text into letters that name their styles.
class FieldText::Markup {
public:
    Markup(const FieldText& owner, Style first) : styles{std::move(first)}, owner(owner) {}

    void Read(const CString& text, bool markup) {
        for (size_t i = 0; i < text.size(); ++i) {
            const char16_t unit = text[i];
            if (markup && unit == u'<') {
                const size_t end = text.find(u'>', i);
                if (end == CString::npos)
                    break;
                ReadTag(ToUtf8(text.substr(i + 1, end - i - 1)));
                i = end;
            } else if (markup && unit == u'&') {
                const size_t end  = std::min(text.find_first_of(u"; <&", i + 1), text.size());
                const auto   sign = end < text.size() && text[end] == u';'
                                        ? Sign(ToUtf8(text.substr(i + 1, end - i - 1)))
                                        : std::nullopt;
                Add(sign.value_or(unit));
                i = sign ? end : i;
            } else if (unit != u'\n' || !i || text[i - 1] != u'\r') {
                Add(unit == u'\r' ? u'\n' : unit);
            }
        }
        if (markup && !letters.empty() && letters.back().unit == u'\n') // every paragraph ends with one
            letters.pop_back();
    }

    std::vector<Style>  styles;
    std::vector<Letter> letters;

private:
    void Add(char16_t unit) { letters.push_back({unit, open.back()}); }

    static std::optional<char16_t> Sign(const std::string& name) {
        static const std::map<std::string, char16_t> signs = {
            {"lt", u'<'}, {"gt", u'>'}, {"amp", u'&'}, {"quot", u'"'}, {"apos", u'\''}, {"nbsp", 0xA0}};
        if (const auto found = signs.find(name); found != signs.end())
            return found->second;
        const bool hex    = name.starts_with("#x");
        const auto number = name.starts_with('#')
                                ? ToNumber(std::string_view(name).substr(1 + hex), hex ? 16 : 10)
                                : std::nullopt;
        return number && *number > 0 && *number < 0xFFFF ? std::optional(char16_t(*number)) : std::nullopt;
    }

    void ReadTag(const std::string& tag) {
        const bool        closes = tag.starts_with('/');
        const std::string name   = Lower(tag.substr(closes, tag.find_first_of(" /", closes) - closes));
        if (name == "br" || ((name == "p" || name == "li") && closes))
            Add(u'\n');
        if (name != "p" && name != "font" && name != "b" && name != "i" && name != "u")
            return;
        if (closes) {
            if (open.size() > 1)
                open.pop_back();
            return;
        }
        Style style = styles[open.back()];
        style.bold |= name == "b";
        style.italic |= name == "i";
        style.underlined |= name == "u";
        if (const std::string align = Lower(Attribute(tag, "align").value_or(""));
            name == "p" && !align.empty())
            style.align = align == "right"     ? TovixSWF::TextField::Right
                          : align == "center"  ? TovixSWF::TextField::Centre
                          : align == "justify" ? TovixSWF::TextField::Justify
                                               : TovixSWF::TextField::Left;
        if (name == "font") {
            style.name = Attribute(tag, "face").value_or(style.name);
            if (const std::string size = Attribute(tag, "size").value_or(""); !size.empty()) {
                const auto pixels = ToNumber(std::string_view(size).substr(size[0] == '+'));
                const int  base   = size[0] == '+' || size[0] == '-' ? style.height : 0;
                if (pixels)
                    style.height = base + std::clamp(*pixels, -1000, 1000) * TovixSWF::TwipsPerPixel;
            }
            const std::string colour = Attribute(tag, "color").value_or("");
            if (const auto rgb = colour.starts_with('#') ? ToNumber(colour.substr(1), 16) : std::nullopt)
                style.colour = {BYTE(*rgb >> 16), BYTE(*rgb >> 8), BYTE(*rgb), style.colour.a};
        }
        style.height = std::clamp(style.height, 1, 65535);
        style.font   = owner.FindFont(style);
        open.push_back(int(styles.size()));
        styles.push_back(std::move(style));
    }

    const FieldText& owner;
    std::vector<int> open{0};
};

FieldText::FieldText(const TovixSWF::Movie& movie) : movie(movie) {
    for (const auto& [id, character] : movie.characters)
        if (const auto* const font = std::get_if<TovixSWF::Font>(&character); font && !font->advances.empty())
            fonts.try_emplace({font->name, font->bold, font->italic}, font);
}

const TovixSWF::Font* FieldText::FindFont(const Style& style) const {
    if (style.font && std::tie(style.font->name, style.font->bold, style.font->italic) ==
                          std::tie(style.name, style.bold, style.italic))
        return style.font;
    const auto found = fonts.find({style.name, style.bold, style.italic});
    return found == fonts.end() ? nullptr : found->second;
}

CString FieldText::WithoutTags(const CString& markup) {
    const TovixSWF::Movie none;
    const FieldText       fonts(none);
    Markup                source(fonts, {});
    source.Read(markup.substr(0, MostLetters), true);
    CString text;
    for (const Letter& letter : source.letters)
        text += letter.unit;
    return text;
}

CString FieldText::FamilyOf(const Style& style) {
    constexpr size_t mostFamilies = 64;
    if (style.name == "_serif")
        return u"Times New Roman";
    if (style.name == "_typewriter")
        return u"Courier New";
    if (style.name.empty() || style.name[0] == '_' ||
        (families.size() >= mostFamilies && !families.contains(style.name)))
        return u"Arial";
    families.insert(style.name);
    return FromUtf8(style.name);
}

// Splits the letters into runs of one style and one line, and gives them their advances. The movie may bring
// only some letters of a font; a run that has others takes an installed face.
std::vector<FieldText::Run> FieldText::Measure(const std::vector<Style>& styles,
                                               std::vector<Letter>&      letters) {
    std::vector<Run> runs;
    for (size_t from = 0, end; from < letters.size(); from = end) {
        const Style& style = styles[letters[from].style];
        const auto   stays = [&](const Letter& letter) {
            return letter.style == letters[from].style && letter.unit != u'\n';
        };
        end = letters[from].unit == u'\n'
                  ? from + 1
                  : size_t(std::find_if_not(letters.begin() + from, letters.end(), stays) - letters.begin());
        const std::span<Letter> all(letters.data() + from, end - from);
        const auto              advanceOf = [&](const Letter& letter) -> std::optional<double> {
            const auto glyph = style.font->codes.find(letter.unit);
            if (glyph == style.font->codes.end() || size_t(glyph->second) >= style.font->advances.size())
                return letter.unit == u'\n' ? std::optional(0.) : std::nullopt;
            return style.font->advances[glyph->second] * double(style.height) / style.font->em;
        };
        Run run{&style, style.font, {}, 0, 0};
        if (run.font &&
            !std::ranges::all_of(all, [&](auto& letter) { return advanceOf(letter).has_value(); }))
            run.font = nullptr;
        if (run.font) {
            for (Letter& letter : all)
                letter.advance = *advanceOf(letter);
            run.ascent  = run.font->ascent * double(style.height) / run.font->em;
            run.descent = run.font->descent * double(style.height) / run.font->em;
        } else {
            run.face.lfHeight    = -style.height * UnitsPerTwip;
            run.face.lfWeight    = style.bold ? FW_BOLD : FW_NORMAL;
            run.face.lfItalic    = style.italic;
            const CString family = FamilyOf(style);
            family.copy(run.face.lfFaceName, std::size(run.face.lfFaceName) - 1);
            const TovixFonts::FontSize size(run.face);
            CString                    text;
            for (const Letter& letter : all)
                if (letter.unit != u'\n')
                    text += letter.unit;
            const CDWordArray widths = TovixFonts::NaturalWidths(size, text);
            for (size_t i = 0; i < std::min(widths.size(), all.size()); ++i)
                all[i].advance = double(int32_t(widths[i])) / UnitsPerTwip;
            run.ascent  = size.face->ascent * size.y / UnitsPerTwip;
            run.descent = size.face->descent * size.y / UnitsPerTwip;
        }
        for (Letter& letter : all)
            letter.style = int(runs.size());
        runs.push_back(run);
    }
    return runs;
}

FieldText::Style FieldText::FindStyle(const TovixSWF::TextField& field,
                                      const TovixSWF::Colour&    colour) const {
    Style style{.underlined = field.underlined,
                .height     = std::clamp(field.height, 1, 65535),
                .colour     = colour,
                .align      = field.align};
    if (const auto* const font = movie.Find<TovixSWF::Font>(field.font)) {
        style.name   = font->name;
        style.bold   = font->bold;
        style.italic = font->italic;
        style.font   = font->advances.empty() ? nullptr : font;
    }
    if (!field.face.empty())
        style.name = field.face;
    style.bold   = field.bold.value_or(style.bold);
    style.italic = field.italic.value_or(style.italic);
    if (!style.name.empty())
        style.font = FindFont(style);
    return style;
}

// The letters that stand in one line
struct FieldText::Line {
    size_t from, end, next; // where the next line begins
    bool   isLast;          // of its paragraph

    // A word that is too long is split.
    Line(std::span<const Letter> letters, size_t first, double room, bool wraps)
        : from(first), end(first), next(first) {
        for (double x = 0; end < letters.size() && letters[end].unit != u'\n'; ++end) {
            x += letters[end].advance;
            if (letters[end].unit == u' ')
                next = end + 1;
            else if (wraps && x > room && end > from)
                break;
        }
        isLast = end == letters.size() || letters[end].unit == u'\n';
        if (isLast)
            next = end + 1;
        else if (next == from)
            next = end;
        else
            end = next;
    }
};

FieldText::Layout FieldText::LayOut(const TovixSWF::TextField& field, const TovixSWF::TextField::Look& look,
                                    const CString& text, bool markup) {
    Markup source(*this, FindStyle(field, look.colour));
    source.Read(text.substr(0, MostLetters), markup);
    std::vector<Letter>& letters = source.letters;
    if (field.secret)
        for (Letter& letter : letters)
            letter.unit = letter.unit == u'\n' ? u'\n' : u'*';
    const std::vector<Run> runs = Measure(source.styles, letters);

    const double highest = field.bounds.top + Gutter, leftmost = field.bounds.left + Gutter;
    Layout       layout{{}, T2DDblRect(leftmost, leftmost, highest, highest), field.bounds};
    double       top     = highest;
    bool         isFirst = true; // in its paragraph
    for (size_t from = 0; from < letters.size() && (look.grows || top < field.bounds.bottom);) {
        const double left =
            field.bounds.left + Gutter + std::max(field.leftMargin + (isFirst ? field.indent : 0), 0);
        const double room = field.bounds.right - Gutter - field.rightMargin - left;
        const Line   line(letters, from, room, look.wraps);
        const double mostRight = look.grows ? std::numeric_limits<double>::infinity() : field.bounds.right;
        const double height    = PlaceLine(line, letters, runs, {left, top}, room, mostRight, layout);
        top += std::max<double>(height + field.leading, 1);
        from    = line.next;
        isFirst = line.isLast;
    }
    if (look.grows && !letters.empty()) {
        layout.box.bottom = ToInt(layout.lines.bottom + Gutter);
        if (!look.wraps) {
            layout.box.left  = ToInt(layout.lines.left - Gutter);
            layout.box.right = ToInt(layout.lines.right + Gutter);
        }
    }
    return layout;
}

// Answers its height.
double FieldText::PlaceLine(const Line& line, std::span<const Letter> letters, std::span<const Run> runs,
                            T2DDblPoint at, double room, double mostRight, Layout& layout) {
    double ascent = 0, descent = 0, width = 0;
    for (size_t i = line.from; i < std::min(std::max(line.end, line.from + 1), letters.size()); ++i) {
        ascent  = std::max(ascent, runs[letters[i].style].ascent);
        descent = std::max(descent, runs[letters[i].style].descent);
    }
    size_t end = line.end;
    while (!line.isLast && end > line.from + 1 && letters[end - 1].unit == u' ') // they hang over
        --end;
    int spaces = 0;
    for (size_t i = line.from; i < end; ++i) {
        width += letters[i].advance;
        spaces += letters[i].unit == u' ';
    }

    using enum TovixSWF::TextField::Align;
    const auto   align = runs[letters[line.from].style].style->align;
    const double spare = std::max(room - width, 0.);
    const double wider = align == Justify && !line.isLast && spaces ? spare / spaces : 0;
    const double start = at.x + (align == Right ? spare : align == Centre ? spare / 2 : 0);
    double       x     = start;
    for (size_t i = line.from; i < end && x < mostRight; ++i) {
        const Run& run = runs[letters[i].style];
        if (i == line.from || letters[i].style != letters[i - 1].style)
            layout.words.push_back({run.font,
                                    run.face,
                                    run.style->height,
                                    run.style->colour,
                                    {},
                                    {},
                                    {x, at.y + ascent},
                                    run.style->underlined});
        Words& words = layout.words.back();
        words.text += letters[i].unit;
        words.advances.push_back(letters[i].advance + (letters[i].unit == u' ' ? wider : 0));
        x += words.advances.back();
    }
    if (line.from == 0)
        layout.lines.left = layout.lines.right = start;
    layout.lines |= T2DDblRect(start, x, at.y, at.y + ascent + descent);
    return ascent + descent;
}

} // namespace TovixGDI::player
