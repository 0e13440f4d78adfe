/*
 * Writes a movie's variables as one line of escaped text and reads such a line back into pairs.
 */
#include "src/movies/SwfFile.h"

#include "platform/base/Text.h"
#include "platform/swf/Scanner.h"

namespace {

CString Escaped(const CString& text) {
    CString escaped;
    // Goes by UTF-8 bytes, so é becomes %C3%A9. An & or = within a name or value is escaped too
    // and cannot split a pair.
    for (const BYTE c : ToUtf8(text))
        escaped += TovixSWF::DigitValue(c) < 36 || c == '_' || c == '.' || c == '-' ? CString(1, c)
                                                                                    : Format(u"%%%02X", c);
    return escaped;
}

CString Unescaped(std::u16string_view text) {
    const std::string from = ToUtf8(text);
    std::string       to;
    for (size_t i = 0; i < from.size(); ++i) {
        const auto digit = [&](size_t ahead) {
            return i + ahead < from.size() ? TovixSWF::DigitValue(BYTE(from[i + ahead])) : 16;
        };
        // Without two hex digits after it, a percent sign stays as it is.
        if (from[i] == '%' && digit(1) < 16 && digit(2) < 16) {
            to += char(digit(1) * 16 + digit(2));
            i += 2;
        } else {
            to += from[i] == '+' ? ' ' : from[i];
        }
    }
    // Converted only as a whole, since one character may come from several escapes.
    return FromUtf8(to);
}

} // namespace

CString TCSwfFile::CreateFlashVars() const {
    CString all;
    for (const auto& [name, value] : variables)
        all += (all.empty() ? u"" : u"&") + Escaped(name) + u"=" + Escaped(value);
    return all;
}

TCSwfFile::Variables TCSwfFile::ParseFlashVars(std::u16string_view text) {
    Variables variables;
    // Split before unescaping, so a=x%26y gives x&y. Parts without = are dropped.
    for (const CString& pair : Tokenize(text, u"&"))
        if (const size_t sign = pair.find(u'='); sign != CString::npos)
            variables.emplace_back(Unescaped(pair.substr(0, sign)), Unescaped(pair.substr(sign + 1)));
    return variables;
}
