#include "platform/base/Text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cwctype>

namespace {

constexpr std::u16string_view blanks = u" \t\n\v\f\r";

// By Unicode's own table, whatever locale the host has set
char16_t ToLower(char16_t letter) {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (letter < 0x80 || !unicode)
        return letter >= 'A' && letter <= 'Z' ? letter + ('a' - 'A') : letter;
    return char16_t(towlower_l(letter, unicode));
}

} // namespace

int CompareNoCase(std::u16string_view a, std::u16string_view b) {
    for (size_t i = 0; i < a.size() && i < b.size(); ++i)
        if (ToLower(a[i]) != ToLower(b[i]))
            return ToLower(a[i]) < ToLower(b[i]) ? -1 : 1;
    return (a.size() > b.size()) - (a.size() < b.size());
}

CString MakeLower(CString text) {
    std::ranges::transform(text, text.begin(), ToLower);
    return text;
}

CString TrimRight(CString text) {
    text.erase(text.find_last_not_of(blanks) + 1);
    return text;
}

CString Trim(CString text) {
    text.erase(0, text.find_first_not_of(blanks));
    return TrimRight(std::move(text));
}

CStringArray Tokenize(std::u16string_view text, std::u16string_view separators) {
    CStringArray pieces;
    for (size_t start = text.find_first_not_of(separators); start != text.npos;) {
        const size_t end = text.find_first_of(separators, start);
        pieces.emplace_back(text.substr(start, end - start));
        start = text.find_first_not_of(separators, end);
    }
    return pieces;
}

CString GuidText(const GUID& id) {
    return Format(u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.a, id.b, id.c, id.d[0], id.d[1],
                  id.d[2], id.d[3], id.d[4], id.d[5], id.d[6], id.d[7]);
}

bool GuidFromText(std::u16string_view text, GUID& id) {
    constexpr std::u16string_view form   = u"{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}",
                                  digits = u"0123456789abcdef";
    if (text.size() != form.size())
        return false;
    unsigned __int128 bits = 0;
    for (size_t i = 0; i < form.size(); ++i) {
        const size_t digit = digits.find(ToLower(text[i]));
        if (form[i] == 'x' ? digit == digits.npos : text[i] != form[i])
            return false;
        if (form[i] == 'x')
            bits = bits << 4 | digit;
    }
    id = {uint32_t(bits >> 96), uint16_t(bits >> 80), uint16_t(bits >> 64)};
    for (int i = 0; i < 8; ++i)
        id.d[i] = uint8_t(bits >> (56 - 8 * i));
    return true;
}

CString TCParseStringList::GetNext() {
    constexpr std::u16string_view separators = u", \t\r\n";
    rest.remove_prefix(std::min(rest.size(), rest.find_first_not_of(separators)));
    const CString piece(rest.substr(0, rest.find_first_of(separators)));
    rest.remove_prefix(piece.size());
    return piece;
}

int32_t TCParseStringList::GetNextLong() {
    const std::string piece = ToUtf8(GetNext());
    int32_t           value = INT32_MIN;
    std::from_chars(piece.data() + piece.starts_with('+'), piece.data() + piece.size(), value);
    return value;
}
