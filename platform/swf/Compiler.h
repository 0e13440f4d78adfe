#pragma once

#include "platform/swf/Records.h"

#include <string_view>

namespace TovixSWF {

struct CompiledScript {
    Bytes code;       // with its closing 0; no bytes at all after an error
    int version = 4;  // the lowest that runs it: 4 for plain timeline calls, 6 for texts beyond ASCII, else 5
    CString messages; // "line N: text" of the first error, or empty
};

// ECMAScript 3 without regular expressions and `try`; a `:Type` after a name is passed over. Arguments and
// array items are worked out last to first, as the byte code wants them.
CompiledScript Compile(std::u16string_view source);

} // namespace TovixSWF
