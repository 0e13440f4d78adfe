#include "platform/base/Text.h"

#include <algorithm>
#include <cerrno>
#include <iconv.h>

namespace {

constexpr char16_t replacement = 0xFFFD;
constexpr int      utf8Page    = 65001;

bool IsSurrogatePair(std::u16string_view text) {
    return text.size() > 1 && (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
}

// One direction between UTF-16 and a code page. A page that the system lacks counts as 1252.
class Converter {
public:
    Converter(int page, bool toWide) {
        const auto open = [&](const std::string& name) {
            handle = toWide ? iconv_open("UTF-16LE", name.c_str()) : iconv_open(name.c_str(), "UTF-16LE");
            return handle != iconv_t(-1);
        };
        if (!open(page == 10000 ? "MACINTOSH" : "CP" + std::to_string(page)) && !open("CP1252"))
            open("ASCII");
    }
    ~Converter() { iconv_close(handle); }
    Converter(const Converter&) = delete;

    // Converts up to the first thing it cannot, and takes what it converted off the front.
    template <class From, class To>
    void Convert(std::basic_string_view<From>& text, std::basic_string<To>& out) {
        char*  from = reinterpret_cast<char*>(const_cast<From*>(text.data()));
        size_t left = text.size() * sizeof(From);
        while (Step(&from, &left, out) == size_t(-1) && errno == E2BIG) {
        }
        Step(nullptr, nullptr, out); // some pages hold a letter back, in case an accent follows
        text.remove_prefix(text.size() - left / sizeof(From));
    }

private:
    template <class To>
    size_t Step(char** from, size_t* left, std::basic_string<To>& out) {
        To           buffer[256];
        char*        to     = reinterpret_cast<char*>(buffer);
        size_t       room   = sizeof buffer;
        const size_t result = iconv(handle, from, left, &to, &room);
        out.append(buffer, (sizeof buffer - room) / sizeof(To));
        return result;
    }

    iconv_t handle;
};

} // namespace

std::string ToUtf8(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t code = text[i];
        if (IsSurrogatePair(text.substr(i)))
            code = 0x10000 + ((code & 0x3FF) << 10 | (text[++i] & 0x3FF));
        const int      following = (code >= 0x80) + (code >= 0x800) + (code >= 0x10000);
        constexpr BYTE leads[]   = {0, 0xC0, 0xE0, 0xF0};
        out += char(leads[following] | code >> 6 * following);
        for (int k = following - 1; k >= 0; --k)
            out += char(0x80 | (code >> 6 * k & 0x3F));
    }
    return out;
}

CString FromUtf8(std::string_view text) {
    CString out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
        const BYTE lead = text[i++];
        if (lead < 0x80) {
            out += lead;
            continue;
        }
        const int following = (lead >= 0xC0) + (lead >= 0xE0) + (lead >= 0xF0);
        char32_t  code      = lead & 0x3F >> following;
        int       found     = 0;
        for (; found < following && i < text.size() && (text[i] & 0xC0) == 0x80; ++found)
            code = code << 6 | (text[i++] & 0x3F);

        constexpr char32_t least[] = {0x110000, 0x80, 0x800,
                                      0x10000}; // longer forms could smuggle a slash in
        if (found < following || lead >= 0xF8 || code < least[following] || code > 0x10FFFF)
            out += replacement;
        else if (code < 0x10000)
            out += char16_t(code);
        else
            out += {char16_t(0xD800 | (code - 0x10000) >> 10), char16_t(0xDC00 | (code & 0x3FF))};
    }
    return out;
}

std::string ToCodePage(std::u16string_view text, int page, bool* lossy) {
    if (lossy)
        *lossy = false;
    if (page == utf8Page)
        return ToUtf8(text);
    Converter   converter(page, false);
    std::string out;
    while (converter.Convert(text, out), !text.empty()) {
        out += '?';
        text.remove_prefix(IsSurrogatePair(text) ? 2 : 1);
        if (lossy)
            *lossy = true;
    }
    return out;
}

CString FromCodePage(std::string_view text, int page) {
    if (page == utf8Page)
        return FromUtf8(text);
    Converter converter(page, true);
    CString   out;
    while (converter.Convert(text, out), !text.empty()) {
        out += replacement;
        text.remove_prefix(1);
    }
    return out;
}

int CharsetToCodePage(int charset) {
    constexpr std::pair<int, int> pages[] = {
        {77, 10000}, {128, 932},  {129, 949},  {130, 1361}, {134, 936},  {136, 950}, {161, 1253}, {162, 1254},
        {163, 1258}, {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874}, {238, 1250}, {255, 850}};
    for (const auto& [known, page] : pages)
        if (known == charset)
            return page;
    return 1252;
}

bool IsDBCSLeadByteEx(int page, BYTE byte) {
    const auto within = [byte](int first, int last) { return byte >= first && byte <= last; };
    switch (page) {
    case 932:
        return within(0x81, 0x9F) || within(0xE0, 0xFC);
    case 936:
    case 949:
    case 950:
        return within(0x81, 0xFE);
    case 1361:
        return within(0x84, 0xD3) || within(0xD8, 0xDE) || within(0xE0, 0xF9);
    default:
        return false;
    }
}

std::string TCSafeAnsiFilenameRead(const CString& name) {
    if (name.find(u'\0') != name.npos) // the system would open what stands before it
        return {};
    std::string path = ToUtf8(name);
    std::ranges::replace(path, '\\', '/');
    return path;
}
