// The texts that the sources call by name. Not for headers that many include: each new text would compile all
// of them again.
#pragma once

namespace TextId {

enum : unsigned {
#define S(number, text, ...) __VA_OPT__(__VA_ARGS__ = number, )
#include "resources/strings.inc"
#undef S
};

} // namespace TextId
