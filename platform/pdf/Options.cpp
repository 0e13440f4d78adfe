#include "platform/pdf/Options.h"

#include "platform/base/Text.h"
#include "platform/pdf/Document.h"

#include <algorithm>
#include <charconv>

namespace TovixPDF {
namespace {

enum class Kind { Switch, Real, Whole, Words, Paint };

struct Entry {
    std::string_view name;
    Kind             kind;
    unsigned         lists;
};

constexpr unsigned fieldLists = FieldList | GroupList, allLists = ~0u;

constexpr Entry keys[] = {
    {"action", Kind::Words, DocumentList | PageList | fieldLists},
    {"activate", Kind::Whole, TriggerList},
    {"bordercolour", Kind::Paint, fieldLists},
    {"caption", Kind::Words, fieldLists},
    {"close", Kind::Whole, TriggerList},
    {"copy", Kind::Switch, FileList},
    {"defaultcmyk", Kind::Whole, PageList},
    {"defaultrgb", Kind::Whole, PageList},
    {"destination", Kind::Words, ActionList},
    {"duration", Kind::Real, PageList},
    {"file", Kind::Words, MediaList | ActionList},
    {"fillcolour", Kind::Paint, fieldLists},
    {"font", Kind::Whole, fieldLists},
    {"fontsize", Kind::Real, fieldLists},
    {"hypertextencoding", Kind::Words, allLists},
    {"hypertextformat", Kind::Words, allLists},
    {"icon", Kind::Whole, fieldLists},
    {"items", Kind::Words, fieldLists},
    {"left", Kind::Real, DestinationList},
    {"linearize", Kind::Switch, DocumentList},
    {"linewidth", Kind::Real, fieldLists | MediaList},
    {"maxlength", Kind::Whole, fieldLists},
    {"mimetype", Kind::Words, MediaList},
    {"multiline", Kind::Switch, fieldLists},
    {"onstate", Kind::Words, fieldLists},
    {"open", Kind::Whole, TriggerList},
    {"openmode", Kind::Words, DocumentList},
    {"page", Kind::Whole, DestinationList},
    {"poster", Kind::Whole, MediaList},
    {"readonly", Kind::Switch, fieldLists},
    {"required", Kind::Switch, fieldLists},
    {"script", Kind::Words, ActionList},
    {"scriptname", Kind::Words, ActionList},
    {"tempdirname", Kind::Words, DocumentList},
    {"textcolour", Kind::Paint, fieldLists},
    {"title", Kind::Words, MediaList},
    {"tooltip", Kind::Words, fieldLists},
    {"top", Kind::Real, DestinationList},
    {"transition", Kind::Words, PageList},
    {"transparency", Kind::Words, PageList},
    {"type", Kind::Words, GroupList | DestinationList},
    {"url", Kind::Words, ActionList},
    {"usage", Kind::Words, ProfileList},
    {"value", Kind::Words, fieldLists},
};

constexpr std::string_view blanks = " \t\r\n";

void SkipBlanks(std::string_view& rest) {
    rest.remove_prefix(std::min(rest.find_first_not_of(blanks), rest.size()));
}

bool IsEscape(std::string_view text, size_t at) {
    return text[at] == '\\' && at + 1 < text.size() &&
           std::string_view("{}\\").find(text[at + 1]) != text.npos;
}

// A word, or what stands between a pair of braces
std::string_view Take(Document& document, std::string_view& rest, bool isKey = false) {
    constexpr int deepest = 16;
    SkipBlanks(rest);
    const bool braced = rest.starts_with('{');
    size_t     at     = 0;
    int        depth  = 0;
    for (; at < rest.size(); ++at) {
        if (depth == 0 &&
            (braced ? at > 0 : blanks.find(rest[at]) != rest.npos || (isKey && rest[at] == '=')))
            break;
        if (depth == 0 && isKey && rest[at] == '{')
            break;
        if (IsEscape(rest, at))
            ++at;
        else
            depth += (rest[at] == '{') - (rest[at] == '}');
        if (depth < 0 || depth > deepest)
            break;
    }
    if (depth != 0 || (isKey && at == 0))
        document.Refuse(ValueError,
                        "An option list lacks a key, or its braces do not match or nest too deep");
    const std::string_view taken = braced ? rest.substr(1, at - 2) : rest.substr(0, at);
    rest.remove_prefix(at);
    SkipBlanks(rest);
    return taken;
}

CString Unescape(std::string_view written) {
    std::string text;
    for (size_t at = 0; at < written.size(); ++at)
        text += written[at += IsEscape(written, at)];
    return FromUtf8(text);
}

std::string ToKeyword(std::string_view written) { return ToUtf8(MakeLower(Trim(FromUtf8(written)))); }

template <class Number>
std::optional<Number> ToNumber(std::string_view written) {
    const std::string word = ToKeyword(written);
    Number            number;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    return error == std::errc() && !*end && std::abs(double(number)) < 1e9 ? std::optional(number)
                                                                           : std::nullopt;
}

// "none" is a colour too: false means that it is no such text.
bool ToColour(Document& document, std::string_view written, std::optional<Colour>& colour) {
    const std::string model = ToKeyword(Take(document, written));
    if (model != "gray" && model != "rgb" && model != "cmyk")
        return model == "none" && written.empty();
    colour = Colour{model == "gray" ? Colour::Grey : model == "rgb" ? Colour::Rgb : Colour::Cmyk};
    for (size_t i = 0; i < colour->Levels().size(); ++i)
        if (colour->levels[i] = ToNumber<double>(Take(document, written)).value_or(-1);
            colour->levels[i] < 0 || colour->levels[i] > 1)
            return false;
    return written.empty();
}

bool IsSwitch(std::string_view written) {
    return ToKeyword(written) == "true" || ToKeyword(written) == "false";
}

} // namespace

Options::Options(Document& owner, List list, std::string_view rest) : document(owner) {
    if (constexpr std::string_view orderMark = "\xEF\xBB\xBF"; rest.starts_with(orderMark))
        rest.remove_prefix(orderMark.size());
    for (SkipBlanks(rest); !rest.empty();) {
        const std::string  name = ToKeyword(Take(document, rest, true));
        const Entry* const key  = std::ranges::find(keys, name, &Entry::name);
        const bool known = key != std::end(keys) && (key->lists & list), assigned = rest.starts_with('=');
        rest.remove_prefix(assigned);
        if (known && key->kind == Kind::Switch && !assigned &&
            !IsSwitch(rest.substr(0, rest.find_first_of(blanks)))) {
            values[name] = "true";
            continue;
        }
        const std::string_view value = Take(document, rest);
        if (!known) {
            document.Warn("Unknown option '" + name + "'");
            continue;
        }
        std::optional<Colour> colour;
        if ((key->kind == Kind::Switch && !IsSwitch(value)) ||
            (key->kind == Kind::Real && !ToNumber<double>(value)) ||
            (key->kind == Kind::Whole && !ToNumber<int>(value)) ||
            (key->kind == Kind::Paint && !ToColour(document, value, colour)))
            document.Refuse(ValueError, "Option '" + name + "' has a bad value");
        values[name] = value;
    }
}

std::string_view Options::Get(std::string_view key) const {
    const auto found = values.find(key);
    return found != values.end() ? found->second : std::string_view();
}

bool Options::GetBool(std::string_view key) const { return GetKeyword(key) == "true"; }

double Options::GetNumber(std::string_view key, double fallback) const {
    return ToNumber<double>(Get(key)).value_or(fallback);
}

std::optional<int> Options::GetWhole(std::string_view key) const { return ToNumber<int>(Get(key)); }
std::string        Options::GetKeyword(std::string_view key) const { return ToKeyword(Get(key)); }
CString            Options::GetText(std::string_view key) const { return Unescape(Get(key)); }
Options Options::GetList(std::string_view key, List list) const { return {document, list, Get(key)}; }

CStringArray Options::GetTexts(std::string_view key) const {
    CStringArray     texts;
    std::string_view rest = Get(key);
    for (SkipBlanks(rest); !rest.empty();)
        texts.push_back(Unescape(Take(document, rest)));
    return texts;
}

std::optional<Colour> Options::GetColour(std::string_view key) const {
    std::optional<Colour> colour;
    ToColour(document, Get(key), colour);
    return colour;
}

} // namespace TovixPDF
