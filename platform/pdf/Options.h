#pragma once

#include "platform/pdf/Content.h"

#include <map>

namespace TovixPDF {

// The lists that hosts write; HostCalls.h has their syntax and keys.
enum List : unsigned {
    DocumentList    = 1,
    PageList        = 2,
    FieldList       = 4,
    GroupList       = 8,
    MediaList       = 16,
    ActionList      = 32,
    DestinationList = 64,
    TriggerList     = 128,
    ProfileList     = 256,
    FileList        = 512
};

// A list whose values have been checked against their kinds: a bad one refuses the call, an unknown key is a
// warning. Of a repeated key the last counts.
class Options {
public:
    Options(Document&, List, std::string_view);

    bool Has(std::string_view key) const { return values.contains(key); }

    bool                  GetBool(std::string_view key) const;
    double                GetNumber(std::string_view key, double fallback) const;
    std::optional<int>    GetWhole(std::string_view key) const;
    std::string           GetKeyword(std::string_view key) const; // in lower case
    CString               GetText(std::string_view key) const;
    CStringArray          GetTexts(std::string_view key) const;
    std::optional<Colour> GetColour(std::string_view key) const;
    Options               GetList(std::string_view key, List) const;

private:
    std::string_view Get(std::string_view key) const; // as it was written, without its braces

    Document&                                       document;
    std::map<std::string, std::string, std::less<>> values;
};

} // namespace TovixPDF
