#pragma once

#include "platform/base/Types.h"

#include <string_view>

namespace TovixSWF {

struct SourceError {
    int     line;
    CString text;
};

struct Token {
    enum Kind { End, Name, Keyword, Sign, Numeral, Quoted };

    Kind    kind = End;
    CString text;
    double  number     = 0;
    int     line       = 1;
    bool    startsLine = false;

    bool Is(std::u16string_view word) const { return (kind == Keyword || kind == Sign) && text == word; }
};

// Cuts the source of a script into tokens; a copy looks ahead. Throws SourceError.
class Scanner {
public:
    explicit Scanner(std::u16string_view source) : rest(source) {}

    Token Next();

private:
    char16_t Peek(size_t ahead = 0) const { return ahead < rest.size() ? rest[ahead] : 0; }
    char16_t Take();
    void     SkipBlanks();
    CString  ReadQuoted();
    char16_t ReadEscape();

    std::u16string_view rest;
    int                 line = 1;
};

bool IsBlank(char16_t);
int  DigitValue(char16_t); // 0 to 35; 36 of anything else

// Both take the number from the front of the text. Where there is none: not-a-number, and the text stays.
double TakeDecimal(std::u16string_view&); // without a sign
double TakeDigits(std::u16string_view&, int radix, size_t most = SIZE_MAX);

} // namespace TovixSWF
