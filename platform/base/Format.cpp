#include "platform/base/Text.h"

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <optional>

namespace {

using Kind = FormatArgument::Kind;

struct Placeholder {
    std::string flags;
    int         width = 0, precision = -1;
    char        letter = 0; // 0: what follows the percent sign is no placeholder
    size_t      end    = 0;
};

// The placeholder whose percent sign stands at `at`
template <class Char>
Placeholder Parse(std::basic_string_view<Char> format, size_t at) {
    const auto isAnyOf = [&](std::string_view set) {
        return at < format.size() && std::find(set.begin(), set.end(), format[at]) != set.end();
    };
    const auto number = [&] {
        int value = 0;
        for (; isAnyOf("0123456789"); ++at)
            value = std::min(value * 10 + (format[at] - '0'), 4096);
        return value;
    };

    Placeholder result;
    for (++at; isAnyOf("-+ #0"); ++at)
        result.flags += char(format[at]);
    result.width = number();
    if (isAnyOf(".")) {
        ++at;
        result.precision = number();
    }
    while (isAnyOf("hlLzjtwI")) // lengths: the argument knows its own
        if (format[at++] == 'I')
            number();
    if (isAnyOf("sSdiuxXcpfeEgG%"))
        result.letter = char(format[at++]);
    result.end = at;
    return result;
}

template <class T>
std::string Print(const Placeholder& placeholder, const std::string& conversion, T value) {
    static const locale_t plain  = newlocale(LC_ALL_MASK, "C", nullptr);
    const std::string     format = "%" + placeholder.flags + "*.*" + conversion;
    std::string           text(placeholder.width + placeholder.precision + 400, 0); // a double has 309 digits

    const locale_t hosts = uselocale(plain);
    text.resize(std::snprintf(text.data(), text.size(), format.c_str(), placeholder.width,
                              placeholder.precision, value));
    uselocale(hosts);
    return text;
}

std::optional<std::string> PrintNumber(const Placeholder& placeholder, const FormatArgument& argument) {
    const bool        whole = argument.kind == Kind::Signed || argument.kind == Kind::Unsigned;
    const std::string letter(1, placeholder.letter);
    switch (placeholder.letter) {
    case 'd':
    case 'i':
        if (whole)
            return Print(placeholder, argument.kind == Kind::Signed ? "ld" : "lu", argument.whole);
        break;
    case 'u':
    case 'x':
    case 'X':
        if (whole)
            return Print(placeholder, "l" + letter,
                         argument.bytes < 8 ? uint32_t(argument.whole) : argument.whole);
        break;
    case 'p':
        if (whole || argument.kind == Kind::Pointer)
            return Print(placeholder, "lX", argument.whole);
        break;
    default:
        if (argument.kind == Kind::Real)
            return Print(placeholder, letter, argument.real);
        if (whole)
            return Print(placeholder, letter,
                         argument.kind == Kind::Signed ? double(int64_t(argument.whole))
                                                       : double(argument.whole));
    }
    return {};
}

template <class Char>
std::optional<std::basic_string<Char>> GetText(char letter, const FormatArgument& argument) {
    using Text            = std::basic_string<Char>;
    constexpr bool narrow = std::is_same_v<Char, char>;
    if (letter == 'c') {
        if (argument.kind == Kind::Signed || argument.kind == Kind::Unsigned)
            return Text(1, Char(argument.whole));
    } else if (argument.kind == Kind::Narrow) {
        if constexpr (narrow)
            return Text(argument.narrow);
        else
            return FromUtf8(argument.narrow);
    } else if (argument.kind == Kind::Wide) {
        if constexpr (narrow)
            return ToUtf8(argument.wide);
        else
            return Text(argument.wide);
    }
    return {};
}

// False: the argument does not fit the placeholder.
template <class Char>
bool Append(std::basic_string<Char>& out, const Placeholder& placeholder, const FormatArgument& argument) {
    if (placeholder.letter != 's' && placeholder.letter != 'S' && placeholder.letter != 'c') {
        const auto number = PrintNumber(placeholder, argument);
        if (number)
            out.append(number->begin(), number->end());
        return number.has_value();
    }
    auto text = GetText<Char>(placeholder.letter, argument);
    if (!text)
        return false;
    if (placeholder.precision >= 0 && text->size() > size_t(placeholder.precision))
        text->resize(placeholder.precision);
    if (text->size() < size_t(placeholder.width))
        text->insert(placeholder.flags.find('-') == std::string::npos ? 0 : text->size(),
                     placeholder.width - text->size(), ' ');
    out += *text;
    return true;
}

template <class Char>
std::basic_string<Char> Fill(std::basic_string_view<Char>          format,
                             std::initializer_list<FormatArgument> arguments) {
    std::basic_string<Char> out;
    auto                    next = arguments.begin();
    for (size_t at = 0; at < format.size();) {
        if (format[at] != '%') {
            out += format[at++];
            continue;
        }
        const Placeholder placeholder = Parse(format, at);
        if (placeholder.letter == '%')
            out += '%';
        else if (!placeholder.letter || next == arguments.end() || !Append(out, placeholder, *next++))
            out += format.substr(at, placeholder.end - at);
        at = placeholder.end;
    }
    return out;
}

// 1 to 9 where "%1" to "%9" stands, else 0
size_t GetInsertNumber(std::u16string_view format, size_t at) {
    const bool found =
        format[at] == '%' && at + 1 < format.size() && format[at + 1] >= '1' && format[at + 1] <= '9';
    return found ? format[at + 1] - '0' : 0;
}

} // namespace

CString FormatList(std::u16string_view format, std::initializer_list<FormatArgument> arguments) {
    return Fill(format, arguments);
}

std::string FormatList(std::string_view format, std::initializer_list<FormatArgument> arguments) {
    return Fill(format, arguments);
}

std::string GetPlaceholders(std::u16string_view format) {
    std::string inOrder, numbered;
    for (size_t at = format.find('%'); at != format.npos;) {
        const Placeholder placeholder = Parse(format, at);
        if (placeholder.letter && placeholder.letter != '%')
            inOrder += placeholder.letter;
        else if (const size_t number = GetInsertNumber(format, at))
            numbered += char('0' + number);
        at = format.find('%', placeholder.end);
    }
    std::ranges::sort(numbered); // these may change places
    return numbered.empty() ? inOrder : inOrder + '%' + numbered;
}

CString FormatMessage(std::u16string_view format, std::initializer_list<CString> inserts) {
    CString out;
    for (size_t at = 0; at < format.size(); ++at) {
        const size_t number = GetInsertNumber(format, at);
        if (number && number <= inserts.size()) {
            out += inserts.begin()[number - 1];
            ++at;
        } else {
            out += format[at];
            at += format.substr(at).starts_with(u"%%");
        }
    }
    return out;
}
