#include "platform/pdf/Parts.h"

#include <qpdf/QUtil.hh>

#include <algorithm>

namespace TovixPDF {
namespace {

enum class Kind { Push, Tick, Radio, List, Combo, Entry, Signature };

// Bits of a field's flags
constexpr int readOnly = 1, required = 2, multiline = 1 << 12, alwaysOneOn = 1 << 14, radio = 1 << 15,
              pushButton = 1 << 16, combo = 1 << 17;

struct Type {
    std::string_view word;
    Kind             kind;
    const char*      name;
    int              flags = 0;

    bool IsSwitch() const { return kind == Kind::Tick || kind == Kind::Radio; }
    bool IsFilledIn() const { return kind == Kind::List || kind == Kind::Combo || kind == Kind::Entry; }
};

constexpr Type types[] = {{"pushbutton", Kind::Push, "/Btn", pushButton},
                          {"checkbox", Kind::Tick, "/Btn"},
                          {"radiobutton", Kind::Radio, "/Btn", radio | alwaysOneOn},
                          {"listbox", Kind::List, "/Ch"},
                          {"combobox", Kind::Combo, "/Ch", combo},
                          {"textfield", Kind::Entry, "/Tx"},
                          {"signature", Kind::Signature, "/Sig"}};

const Type& FindType(Document& document, std::string_view word) {
    const Type* const type = std::ranges::find(types, word, &Type::word);
    if (type == std::end(types))
        document.Refuse(ValueError, FormatA("Unknown type of field '%s'", word));
    return *type;
}

CString GetLastName(const CString& name) { return name.substr(name.rfind('.') + 1); }

// Programs that read orders take the names of states for PDFDocEncoding, so that is what they get where the
// letters allow it.
std::string EncodeState(const CString& state) {
    std::string encoded;
    return QUtil::utf8_to_pdf_doc(ToUtf8(state), encoded) ? encoded : ToUtf8(state);
}

// Before anything is made of it
void CheckName(Document::Parts& parts, const CString& name) {
    constexpr int deepest = 16;
    bool sound = !name.empty() && name[0] != '.' && name.back() != '.' && name.find(u"..") == name.npos &&
                 std::ranges::count(name, '.') < deepest && !parts.fieldNames.contains(name) &&
                 !parts.groups.contains(name);
    for (size_t dot = name.find('.'); sound && dot != name.npos; dot = name.find('.', dot + 1)) {
        const auto group = parts.groups.find(name.substr(0, dot));
        sound            = !parts.fieldNames.contains(name.substr(0, dot)) &&
                (group == parts.groups.end() || group->second.type.empty() || dot == name.rfind('.'));
    }
    if (!sound)
        parts.document.Refuse(ValueError, FormatA("'%s' is taken, or no name for a field", name));
}

// What fields and groups both have
Syntax DescribeField(Document::Parts& parts, const CString& name, const Type* type, const Options& options) {
    const bool lines   = type && type->kind == Kind::Entry && options.GetBool("multiline");
    Syntax     entries = parts.New() << "/T" << Text{GetLastName(name)};
    if (type)
        entries << "/FT" << type->name << "/Ff"
                << (type->flags | (options.GetBool("readonly") ? readOnly : 0) |
                    (options.GetBool("required") ? required : 0) | (lines ? multiline : 0));
    if (options.Has("tooltip"))
        entries << "/TU" << Text{options.GetText("tooltip")};
    return entries;
}

Point At(double x, double y) { return {std::llround(x * 1000), std::llround(y * 1000)}; }

// Between words, and between the signs of Chinese and Japanese, which have no blanks
bool MayBreak(char16_t before, char16_t after) {
    constexpr std::u16string_view
        closing = u"!%),.:;?]}、。々〉》」』】〕〗゛゜ゝゞ・ーヽヾぁぃぅぇぉっゃゅょゎゕゖ"
                  u"ァィゥェォッャュョヮヵヶ’”…！％），．：；？］｝｡｣､･ｧｨｩｪｫｬｭｮｯｰﾞﾟ",
        opening       = u"([{〈《「『【〔〖‘“（［｛｢";
    const auto isSign = [](char16_t unit) {
        return (unit >= 0x2E80 && unit < 0xA000) || (unit >= 0xF900 && unit < 0xFB00) ||
               (unit >= 0xFF00 && unit < 0xFFA0) || (unit >= 0xD840 && unit < 0xE000);
    };
    return after != ' ' &&
           (before == ' ' || ((isSign(before) || isSign(after)) && closing.find(after) == closing.npos &&
                              opening.find(before) == opening.npos));
}

// A field as it looks until a reader draws it anew
class Widget {
public:
    Widget(Document::Parts& owner, const CString& itsName, const Type& itsType, const Box& box,
           const Options& list, int quarterTurns)
        : parts(owner), name(itsName), type(itsType), options(list), turns(quarterTurns & 3),
          width(turns % 2 ? box.Height() : box.Width()), height(turns % 2 ? box.Width() : box.Height()) {
        if (const std::optional handle = options.GetWhole("font"))
            font = parts.Find<FormFont>(*handle);
        if (const std::optional handle = options.GetWhole("icon"))
            icon = parts.Find<Picture>(*handle);
        if (!font.face) {
            LOGFONTW plain;
            std::ranges::copy(std::u16string_view(u"Helvetica"), plain.lfFaceName);
            font.face = TovixFonts::FontFace::Match(plain);
            if (!parts.plainFont)
                parts.plainFont = parts.file.Put(
                    parts.New()
                    << "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>");
            font.object = parts.plainFont;
        }
    }

    // All entries but the appearances
    Syntax Describe() const {
        Syntax text = parts.New() << Name{FormatA("F%d", font.object.number)}
                                  << std::max(options.GetNumber("fontsize", 0), 0.0) << "Tf";
        for (const double level : ink.Levels())
            text << level;
        text << (ink.space == Colour::Rgb ? "rg" : ink.space == Colour::Cmyk ? "k" : "g");

        Syntax entries = parts.New() << "/Subtype/Widget/F 4/DA" << Literal{text.text} << "/BS<</W" << border
                                     << ">>/MK<<";
        for (const auto& [key, colour] : {std::pair{"/BG", &paper}, {"/BC", &frame}})
            if (*colour)
                entries << key << std::vector((*colour)->Levels().begin(), (*colour)->Levels().end());
        if (type.kind == Kind::Push && options.Has("caption"))
            entries << "/CA" << Text{options.GetText("caption")};
        if (turns > 0)
            entries << "/R" << 90 * turns;
        if (icon.isTemplate)
            entries << "/I" << icon.object << (options.Has("caption") ? "/TP 6" : "/TP 1");
        return entries << ">>";
    }

    Ref Draw(bool on) const {
        Content content(parts.document);
        if (paper) {
            content.SetFill(*paper);
            Outline(content, 0);
            content.Paint(true, false);
        }
        if (frame && border > 0) {
            content.SetStroke(*frame);
            content.SetLine({border});
            Outline(content, border / 2);
            content.Paint(false, true);
        }
        const double margin = std::min({border, width / 2, height / 2});
        if (icon.object)
            content.Draw(icon, Fit(icon, {margin, margin, width - margin, height - margin}, true));
        if (type.IsFilledIn())
            content.BeginFieldText();
        content.Rectangle(At(margin, margin), At(width - margin, height - margin));
        content.Clip();
        if (on)
            Mark(content);
        else if (!type.IsSwitch())
            Write(content);
        if (type.IsFilledIn())
            content.EndFieldText();
        return parts.PutTemplate(content, width, height, T2DLtRotate(TCAngle(-9000 * turns)));
    }

    // The choice, in a list whose box is too low to show it: paper does not scroll.
    int GetFirstLine() const {
        const CStringArray items  = options.GetTexts("items");
        const auto         chosen = std::ranges::find(items, options.GetText("value")) - items.begin();
        const double       room   = height - 2 * border - 1;
        const bool hidden = type.kind == Kind::List && (chosen + 1) * GetCell() * GetMostPoints() > room;
        return hidden && chosen < std::ssize(items) ? int(chosen) : 0;
    }

private:
    void Outline(Content& content, double inset) const {
        if (type.kind != Kind::Radio)
            return content.Rectangle(At(inset, inset), At(width - inset, height - inset));
        constexpr double handle = 0.5523; // of a quarter circle's cubic
        const double     radius = std::min(width, height) / 2 - inset;
        const auto       on     = [&](double x, double y) {
            return At(width / 2 + x * radius, height / 2 + y * radius);
        };
        content.MoveTo(on(1, 0));
        for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
            content.CurveTo(on(x - y * handle, y + x * handle), on(x * handle - y, y * handle + x),
                            on(-y, x));
        content.ClosePath();
    }

    void Mark(Content& content) const {
        const double side = std::min(width, height);
        if (type.kind == Kind::Radio) {
            content.SetFill(ink);
            Outline(content, side / 4);
        } else {
            content.SetStroke(ink);
            content.SetLine({.width = side / 8, .join = Line::RoundJoin, .cap = Line::RoundCap});
            for (const auto& [x, y] : {std::pair{-0.27, 0.0}, {-0.08, -0.22}, {0.28, 0.24}})
                content.LineTo(At(width / 2 + x * side, height / 2 + y * side));
        }
        content.Paint(type.kind == Kind::Radio, type.kind != Kind::Radio);
    }

    // Broken where the box is full, and a word that is wider than that anywhere between its letters
    static void WrapParagraph(const TovixFonts::FontSize& size, const CString& text, double room,
                              CStringArray& lines) {
        std::vector<double> widths(text.size()); // of letters, where they start
        for (const TovixFonts::GlyphPlace& place : TovixFonts::ShapeText(size, text))
            widths[place.unit] += place.advance;
        size_t start = 0, seam = 0;
        double filled = 0;
        for (size_t at = 0; at < text.size(); ++at) {
            if (at > start && widths[at] > 0 && MayBreak(text[at - 1], text[at]))
                seam = at;
            filled += widths[at];
            if (filled <= room || at == start || widths[at] <= 0 || text[at] == ' ')
                continue;
            const size_t end = seam > start ? seam : at;
            lines.push_back(TrimRight(text.substr(start, end - start)));
            start = seam = end;
            at           = end - 1;
            filled       = 0;
        }
        lines.push_back(TrimRight(text.substr(start)));
    }

    static CStringArray Wrap(const TovixFonts::FontSize& size, const CString& text, double room) {
        CStringArray lines;
        for (size_t start = 0, end; start <= text.size(); start = end + 1) {
            end = std::min(text.find_first_of(u"\r\n", start), text.size());
            WrapParagraph(size, text.substr(start, end - start), room, lines);
            end += text.compare(end, 2, u"\r\n") == 0;
        }
        return lines;
    }

    bool IsColumn() const {
        return type.kind == Kind::List || (type.kind == Kind::Entry && options.GetBool("multiline"));
    }

    double GetCell() const { return double(font.face->ascent + font.face->descent) / font.face->unitsPerEm; }

    // In points. Without a size of its own, this is for a text that has room.
    double GetMostPoints() const {
        const double asked = options.GetNumber("fontsize", 0);
        return asked > 0 ? asked : IsColumn() ? 12 : std::clamp((height - 2 * border) / GetCell(), 1.0, 12.0);
    }

    static double Measure(const std::vector<TovixFonts::GlyphPlace>& glyphs) {
        return glyphs.empty() ? 0 : glyphs.back().x + glyphs.back().advance;
    }

    TovixFonts::FontSize GetSize(double points) const {
        TovixFonts::FontSize size{LOGFONTW()};
        size.face = font.face;
        size.x = size.y = points / font.face->unitsPerEm;
        size.slant = size.bolden = 0;
        return size;
    }

    CStringArray GetLines(const CString& value, double points) const {
        return type.kind == Kind::List ? options.GetTexts("items")
               : IsColumn()            ? Wrap(GetSize(points), value, width - 2 * GetMargin())
                                       : CStringArray{value};
    }

    bool IsCut(const CString& value, double points, double margin) const {
        const CStringArray lines = GetLines(value, points);
        const double       room  = width - margin - (type.kind == Kind::Push ? margin : GetMargin());
        return (IsColumn() && lines.size() * GetCell() * points > height - 2 * border - 1) ||
               std::ranges::any_of(lines, [&](const CString& line) {
                   return Measure(TovixFonts::ShapeText(GetSize(points), line)) > room;
               });
    }

    double FitPoints(const CString& value) const {
        constexpr double least = 1, precision = 0.1;
        double           cut = GetMostPoints(), fits = least;
        if (options.GetNumber("fontsize", 0) > 0 || type.kind == Kind::List || !IsCut(value, cut, border))
            return cut;
        while (cut - fits > precision) {
            const double between                              = (cut + fits) / 2;
            (IsCut(value, between, GetMargin()) ? cut : fits) = between;
        }
        return fits;
    }

    double GetMargin() const { return border + 2; }

    // By glyphs, so that it shows in any script
    void Write(Content& content) const {
        const TovixFonts::FontFace& face   = *font.face;
        const CString               value  = options.GetText(type.kind == Kind::Push ? "caption" : "value");
        const bool                  column = IsColumn();
        Font* const                 glyphs = parts.document.FindFont(font.face, Document::Encoding::Glyphs);
        if (!glyphs || type.kind == Kind::Signature)
            return;

        const double               points = FitPoints(value), step = GetCell() * points;
        const TovixFonts::FontSize size  = GetSize(points);
        const CStringArray         lines = GetLines(value, points);
        double                     top   = column ? height - border - 1 : (height + step) / 2;
        bool                       lacks = false;
        for (const CString& line : std::span(lines).subspan(GetFirstLine())) {
            if (top <= 0)
                break;
            if (type.kind == Kind::List && line == value) {
                content.SetFill({Colour::Grey, {0.8}});
                content.Rectangle(At(0, top), At(width, top - step));
                content.Paint(true, false);
            }
            const auto   places = TovixFonts::ShapeText(size, line);
            const double left   = type.kind == Kind::Push ? (width - Measure(places)) / 2 : GetMargin();
            content.SetFill(ink);
            content.Show(*glyphs, {size, places, line}, {1, 0, left, 0, -1, top - face.ascent * size.y});
            lacks = lacks || std::ranges::count(places, 0u, &TovixFonts::GlyphPlace::glyph) > 0;
            top -= step;
        }
        if (lacks)
            parts.document.LeaveOut(FormatA("the font of field '%s' lacks some of its letters", name));
    }

    Document::Parts& parts;
    const CString&   name;
    const Type&      type;
    const Options&   options;
    const int        turns;         // quarter ones, anticlockwise
    const double     width, height; // as its text runs
    FormFont         font;
    Picture          icon;

    const std::optional<Colour> paper = options.GetColour("fillcolour"),
                                frame = options.GetColour("bordercolour");
    const Colour ink                  = options.GetColour("textcolour").value_or(Colour());
    const double border               = std::max(options.GetNumber("linewidth", 1), 0.0);
};

} // namespace

// Groups that were not made are implied by the name.
FieldGroup* Document::Parts::GetFieldParent(const CString& name) {
    const size_t dot = name.rfind('.');
    if (dot == name.npos)
        return nullptr;
    const CString above = name.substr(0, dot);
    if (!groups.contains(above))
        document.AddFieldGroup(above, {});
    return &groups[above];
}

void Document::AddFieldGroup(const CString& name, std::string_view list) {
    const Options     options(*this, GroupList, list);
    const std::string word = options.GetKeyword("type");
    const Type* const type = word.empty() || word == "mixed" ? nullptr : &FindType(*this, word);
    if (parts->LeavesOut("fields"))
        return;
    CheckName(*parts, name);

    FieldGroup* const parent = parts->GetFieldParent(name);
    if (parent && !parent->type.empty())
        Refuse(ValueError, FormatA("Group '%s' lies in a group of buttons", name));
    const bool  buttons = type && type->IsSwitch();
    FieldGroup& group   = parts->groups[name];
    group               = {parts->file.Reserve(), parent ? parent->object : Ref(), buttons ? word : "",
                           DescribeField(*parts, name, buttons ? type : nullptr, options).text, options.GetText("value")};
    (parent ? parent->kids : parts->topFields).push_back(group.object);
}

void Document::AddField(const Box& where, const CString& name, std::string_view word, std::string_view list,
                        int turns) {
    const Options options(*this, FieldList, list);
    const Type&   type = FindType(*this, word);
    const Box     box  = where.Normalized();
    parts->GetPage();
    if (parts->LeavesOut("fields"))
        return;
    CheckName(*parts, name);
    const Widget       widget(*parts, name, type, box, options, turns);
    const Ref          action = parts->GetAction(options, "activate");
    const CStringArray items  = options.GetTexts("items");
    FieldGroup* const  parent = parts->GetFieldParent(name);
    const bool isKid = parent && !parent->type.empty(); // the group is the field, and this one of its widgets
    if (isKid && parent->type != word)
        Refuse(ValueError, FormatA("Field '%s' is not of its group's type", name));

    Syntax entries = widget.Describe()
                     << (isKid ? parts->New() : DescribeField(*parts, name, &type, options));
    const CString value = options.GetText("value");
    if (type.IsSwitch()) {
        CString state = options.GetText("onstate");
        if (state.empty() || state == u"Off")
            state = isKid && GetLastName(name) != u"Off" ? GetLastName(name) : u"Yes";
        const bool asked = !value.empty() && value != u"Off" && value != u"false";
        if (isKid && asked && parent->value.empty())
            parent->value = state;
        const Syntax now = parts->New()
                           << Name{(isKid ? parent->value == state : asked) ? EncodeState(state) : "Off"};
        entries << "/AS" << now << "/AP<</N<<" << Name{EncodeState(state)} << widget.Draw(true);
        entries << "/Off" << widget.Draw(false) << ">>>>";
        if (!isKid)
            entries << "/V" << now << "/DV" << now;
    } else {
        entries << "/AP<</N" << widget.Draw(false) << ">>";
        if (!value.empty() && type.kind != Kind::Push && type.kind != Kind::Signature)
            entries << "/V" << Text{value} << "/DV" << Text{value};
    }
    if (type.kind == Kind::List || type.kind == Kind::Combo) {
        entries << "/Opt[";
        for (const CString& item : items)
            entries << Text{item};
        entries << "]";
        if (const int first = widget.GetFirstLine())
            entries << "/TI" << first;
    }
    if (const int most = options.GetWhole("maxlength").value_or(0); most > 0 && type.kind == Kind::Entry) {
        entries << "/MaxLen" << most;
        if (value.size() > size_t(most))
            LeaveOut(FormatA("the value of field '%s' is longer than its maxlength", name));
    }
    if (action)
        entries << "/A" << action;
    if (parent)
        entries << "/Parent" << parent->object;

    const Ref object = parts->file.Reserve();
    parts->Annotate(box, entries, true, object);
    parts->fieldNames.insert(name);
    (parent ? parent->kids : parts->topFields).push_back(object);
}

Syntax Document::Parts::FinishFields() {
    if (topFields.empty())
        return New();
    for (const auto& [name, group] : groups) {
        Syntax entries = New() << "<<" << group.entries << "/Kids" << group.kids;
        if (group.parent)
            entries << "/Parent" << group.parent;
        for (const char* key : {"/V", "/DV"})
            if (!group.type.empty())
                entries << key << Name{group.value.empty() ? "Off" : EncodeState(group.value)};
        file.Put(entries << ">>", group.object);
    }

    Syntax     form = New() << "/AcroForm<</Fields" << topFields << "/DR<</Font<<";
    const auto list = [&](Ref font) { form << Name{FormatA("F%d", font.number)} << font; };
    if (plainFont)
        list(plainFont);
    for (const auto& handle : handles)
        if (const FormFont* font = std::get_if<FormFont>(&handle))
            list(font->object);
    return form << ">>>>>>";
}

} // namespace TovixPDF
