#include "platform/swf/Scanner.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace TovixSWF {
namespace {

constexpr std::u16string_view Keywords[] = {
    u"break",      u"case",      u"catch",   u"class",  u"continue", u"default", u"delete", u"do",
    u"else",       u"false",     u"finally", u"for",    u"function", u"if",      u"import", u"in",
    u"instanceof", u"new",       u"null",    u"return", u"switch",   u"throw",   u"true",   u"try",
    u"typeof",     u"undefined", u"var",     u"void",   u"while",    u"with",    u"this"};

// The longer before those that they start with
constexpr std::u16string_view LongSigns[] = {u">>>=", u">>>", u"===", u"!==", u"<<=", u">>=", u"<=", u">=",
                                             u"==",   u"!=",  u"++",  u"--",  u"<<",  u">>",  u"&&", u"||",
                                             u"+=",   u"-=",  u"*=",  u"/=",  u"%=",  u"&=",  u"|=", u"^="};
constexpr std::u16string_view Signs       = u"{}()[].;,<>+-*/%&|^!~?:=";

bool EndsLine(char16_t c) { return c == '\n' || c == '\r' || c == 0x2028 || c == 0x2029; }
bool IsInName(char16_t c) { return DigitValue(c) < 36 || c == '_' || c == '$' || (c >= 0xC0 && !IsBlank(c)); }

} // namespace

bool IsBlank(char16_t c) {
    return c == ' ' || (c >= 9 && c <= 13) || c == 0xA0 || c == 0xFEFF || EndsLine(c);
}

int DigitValue(char16_t c) {
    if (c >= '0' && c <= '9')
        return c - '0';
    return (c | 32) >= 'a' && (c | 32) <= 'z' ? (c | 32) - 'a' + 10 : 36;
}

double TakeDigits(std::u16string_view& text, int radix, size_t most) {
    double value = 0;
    size_t count = 0;
    for (; count < std::min(most, text.size()) && DigitValue(text[count]) < radix; ++count)
        value = value * radix + DigitValue(text[count]);
    text.remove_prefix(count);
    return count ? value : NAN;
}

double TakeDecimal(std::u16string_view& text) {
    std::string narrow;
    for (const char16_t c : text) {
        const bool afterE = !narrow.empty() && (narrow.back() | 32) == 'e';
        if (DigitValue(c) >= 10 && c != '.' && (c | 32) != 'e' && !(afterE && (c == '+' || c == '-')))
            break;
        narrow += char(c);
    }
    double value            = NAN;
    const auto [end, error] = std::from_chars(narrow.data(), narrow.data() + narrow.size(), value);
    narrow.resize(end - narrow.data());
    text.remove_prefix(narrow.size());
    if (error == std::errc::result_out_of_range)
        return narrow.find('-') == narrow.npos ? INFINITY : 0;
    return value;
}

char16_t Scanner::Take() {
    const char16_t c = Peek();
    rest.remove_prefix(!rest.empty());
    line += EndsLine(c) && !(c == '\r' && Peek() == '\n');
    return c;
}

void Scanner::SkipBlanks() {
    for (;;) {
        if (IsBlank(Peek())) {
            Take();
        } else if (rest.starts_with(u"//")) {
            while (!rest.empty() && !EndsLine(Peek()))
                Take();
        } else if (rest.starts_with(u"/*")) {
            const size_t end = rest.find(u"*/", 2);
            if (end == rest.npos)
                throw SourceError{line, u"the comment has no end"};
            for (size_t i = 0; i < end + 2; ++i)
                Take();
        } else {
            return;
        }
    }
}

char16_t Scanner::ReadEscape() {
    if (DigitValue(Peek()) < 8)
        return char16_t(TakeDigits(rest, 8, Peek() < '4' ? 3 : 2));
    const char16_t c = Take();
    if (c == 'x' || c == 'u') {
        const size_t digits = c == 'x' ? 2 : 4, before = rest.size();
        const double value = TakeDigits(rest, 16, digits);
        if (before - rest.size() != digits)
            throw SourceError{line, u"hexadecimal digits expected"};
        return char16_t(value);
    }
    const size_t known = std::u16string_view(u"btnvfr").find(c);
    return known == std::u16string_view::npos ? c : char16_t('\b' + known);
}

CString Scanner::ReadQuoted() {
    CString text;
    for (const char16_t quote = Take();;) {
        if (rest.empty() || EndsLine(Peek()))
            throw SourceError{line, u"the text has no closing quote"};
        const char16_t c = Take();
        if (c == quote)
            return text;
        if (c == '\\' && EndsLine(Peek())) {
            if (Take() == '\r' && Peek() == '\n')
                Take();
            continue;
        }
        text += c == '\\' ? ReadEscape() : c;
        if (!text.back())
            throw SourceError{line, u"a text cannot hold the character 0"};
    }
}

Token Scanner::Next() {
    const int before = line;
    SkipBlanks();
    Token token{.line = line, .startsLine = line != before};
    if (rest.empty())
        return token;

    const char16_t first = Peek();
    if (DigitValue(first) < 10 || (first == '.' && DigitValue(Peek(1)) < 10)) {
        const std::u16string_view from = rest;
        const bool                hex  = first == '0' && (Peek(1) | 32) == 'x' && DigitValue(Peek(2)) < 16;
        rest.remove_prefix(hex ? 2 : 0);
        token.kind   = Token::Numeral;
        token.number = hex                                       ? TakeDigits(rest, 16)
                       : first == '0' && DigitValue(Peek(1)) < 8 ? TakeDigits(rest, 8)
                                                                 : TakeDecimal(rest);
        token.text   = from.substr(0, from.size() - rest.size());
        if (IsInName(Peek()))
            throw SourceError{line, u"malformed number"};
    } else if (IsInName(first)) {
        while (IsInName(Peek()))
            token.text += Take();
        token.kind = std::ranges::count(Keywords, token.text) ? Token::Keyword : Token::Name;
    } else if (first == '"' || first == '\'') {
        token.kind = Token::Quoted;
        token.text = ReadQuoted();
    } else if (Signs.find(first) != Signs.npos) {
        const auto found = std::ranges::find_if(LongSigns, [&](auto sign) { return rest.starts_with(sign); });
        token.kind       = Token::Sign;
        token.text       = found == std::end(LongSigns) ? rest.substr(0, 1) : *found;
        rest.remove_prefix(token.text.size());
    } else {
        throw SourceError{line, u"unexpected character"};
    }
    return token;
}

} // namespace TovixSWF
