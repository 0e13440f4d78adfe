#pragma once

#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

// An attribute of a render target has another value for the length of a scope.
template <class Value>
class Replaced {
public:
    using Setter = void (IRenderTarget::*)(Value);

    Replaced(IRenderTarget& target, Value (IRenderTarget::*get)() const, void (IRenderTarget::*set)(Value),
             Value          value)
        : target(target), set(set), former((target.*get)()) {
        (target.*set)(value);
    }
    ~Replaced() { (target.*set)(former); }

    Replaced(const Replaced&)            = delete;
    Replaced& operator=(const Replaced&) = delete;

private:
    IRenderTarget& target;
    Setter         set;
    Value          former;
};

} // namespace TovixGDI
