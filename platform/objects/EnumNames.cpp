#include "platform/objects/EnumNames.h"

namespace Kernel {

const char* GetEnumName(int value, const char* const* names) {
    for (; **names && value != 0; ++names)
        value -= value > 0;
    return *names;
}

bool GetEnumFromName(std::string_view name, const char* const* names, int& value) {
    for (int i = 0; *names[i]; ++i)
        if (name == names[i]) {
            value = i;
            return true;
        }
    return false;
}

} // namespace Kernel
