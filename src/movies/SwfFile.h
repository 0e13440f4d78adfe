#pragma once

#include "platform/base/Types.h"

#include <utility>
#include <vector>

// A movie to be played, and the variables that its main timeline starts with
struct TCSwfFile {
    using Variables = std::vector<std::pair<CString, CString>>; // name, value

    CString   path;
    Variables variables;

    CString          CreateFlashVars() const; // name=value&..., escaped as in an address
    static Variables ParseFlashVars(std::u16string_view);
};
