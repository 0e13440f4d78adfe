#include "platform/objects/Variant.h"

#include "platform/base/Text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

constexpr size_t escapeLength = 7; // _xHHHH_

void Separate(std::string& out) {
    if (!out.empty() && out.back() != ' ')
        out += ' ';
}

template <class T>
void PutNumber(std::string& out, T value) {
    char digits[32];
    Separate(out);
    out.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

template <class T>
bool Parse(std::string_view word, T& value) {
    T read;
    const auto [end, error] = std::from_chars(word.begin(), word.end(), read);
    if (error != std::errc() || end != word.end() || !std::isfinite(double(read)))
        return false;
    value = read;
    return true;
}

// The unit that the text begins by naming, or -1
int ReadEscape(std::u16string_view text) {
    if (text.size() < escapeLength || !text.starts_with(u"_x") || text[escapeLength - 1] != '_')
        return -1;
    int unit = 0;
    for (const char16_t letter : text.substr(2, 4)) {
        const size_t digit = std::u16string_view(u"0123456789ABCDEF").find(letter);
        if (digit > 15)
            return -1;
        unit = unit * 16 + int(digit);
    }
    return unit;
}

bool FitsName(char16_t unit, bool first) {
    const bool letter = (unit | 0x20) >= 'a' && (unit | 0x20) <= 'z';
    return letter || unit == '_' || (!first && ((unit >= '0' && unit <= '9') || unit == '-' || unit == '.'));
}

bool FitsText(std::u16string_view text, size_t at) {
    const auto is = [&](size_t i, int half) { return i < text.size() && (text[i] & 0xFC00) == half; };
    if (is(at, 0xD800))
        return is(at + 1, 0xDC00);
    if (is(at, 0xDC00))
        return is(at - 1, 0xD800);
    return text[at] >= ' ' && text[at] < 0xFFFE;
}

} // namespace

std::string_view TakeWord(std::string_view& text) {
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(' ')));
    const std::string_view word = text.substr(0, text.find(' '));
    text.remove_prefix(std::min(text.size(), word.size() + 1));
    return word;
}

std::string EscapeForXml(std::u16string_view text, bool asName) {
    CString out;
    for (size_t i = 0; i < text.size(); ++i) {
        // Any "_x" could come to look like an escape, also through the escape of what follows it.
        const bool misleading = text.substr(i).starts_with(u"_x") && text.size() - i >= escapeLength;
        if (misleading || !(asName ? FitsName(text[i], i == 0) : FitsText(text, i)))
            out += Format(u"_x%04X_", text[i]);
        else
            out += text[i];
    }
    return ToUtf8(out);
}

void PutValue(std::string& out, int64_t value) { PutNumber(out, value); }
void PutValue(std::string& out, uint64_t value) { PutNumber(out, value); }
void PutValue(std::string& out, float value) { PutNumber(out, value); }
void PutValue(std::string& out, double value) { PutNumber(out, value); }
bool GetValue(std::string_view& text, float& value) { return Parse(TakeWord(text), value); }
bool GetValue(std::string_view& text, double& value) { return Parse(TakeWord(text), value); }

bool GetValue(std::string_view& text, int64_t& value) {
    const std::string_view word = TakeWord(text);
    if (Parse(word, value))
        return true;
    if (uint64_t large; Parse(word, large))
        value = int64_t(large);
    else if (double real; Parse(word, real))
        value = Clamp<int64_t>(real);
    else
        return false;
    return true;
}

void PutValue(std::string& out, const CString& text) {
    Separate(out);
    out += EscapeForXml(text, false);
}

void PutValue(std::string& out, const char* utf8) { PutValue(out, FromUtf8(utf8 ? utf8 : "")); }

bool GetValue(std::string_view& text, CString& value) {
    const CString escaped = FromUtf8(std::exchange(text, {}));
    value.clear();
    for (std::u16string_view rest = escaped; !rest.empty();) {
        const int unit = ReadEscape(rest);
        value += unit < 0 ? rest[0] : char16_t(unit);
        rest.remove_prefix(unit < 0 ? 1 : escapeLength);
    }
    return true;
}

void PutValue(std::string& out, const GUID& id) { PutValue(out, GuidText(id)); }
bool GetValue(std::string_view& text, GUID& id) { return GuidFromText(FromUtf8(TakeWord(text)), id); }

void PutValue(std::string& out, const POINT& point) {
    PutValue(out, point.x);
    PutValue(out, point.y);
}

void PutValue(std::string& out, const SIZE& size) { PutValue(out, POINT{size.cx, size.cy}); }

void PutValue(std::string& out, const RECT& rect) {
    PutValue(out, POINT{rect.left, rect.top});
    PutValue(out, POINT{rect.right, rect.bottom});
}

bool GetValue(std::string_view& text, POINT& point) {
    POINT read;
    if (!GetValue(text, read.x) || !GetValue(text, read.y))
        return false;
    point = read;
    return true;
}

bool GetValue(std::string_view& text, SIZE& size) {
    POINT read;
    if (!GetValue(text, read))
        return false;
    size = {read.x, read.y};
    return true;
}

bool GetValue(std::string_view& text, RECT& rect) {
    POINT topLeft, bottomRight;
    if (!GetValue(text, topLeft) || !GetValue(text, bottomRight))
        return false;
    rect = CRect(topLeft, bottomRight);
    return true;
}
