// How the built-in functions of scripts are made
#pragma once

#include "platform/base/Numbers.h"
#include "platform/swf/Interpreter.h"

#include <algorithm>
#include <cmath>

namespace TovixSWF {

using Word   = std::u16string_view;
using Call   = const Invocation&;
using Native = std::function<Value(Call)>;

struct NativeFunction : Callable {
    explicit NativeFunction(Native function) : function(std::move(function)) {}
    Value Invoke(Call call) override { return function(call); }

    Native function;
};

inline Object* Define(Interpreter& machine, Object& owner, Word name, Native function) {
    Object* const made =
        machine.Adopt(std::make_unique<NativeFunction>(std::move(function)), machine.prototypes.function);
    machine.Set(owner, name, made, true);
    return made;
}

inline Object* DefineClass(Interpreter& machine, Word name, Object& prototype, Native constructor,
                           Object* package = nullptr) {
    Object* const made = Define(machine, package ? *package : *machine.global, name, std::move(constructor));
    machine.Set(*made, u"prototype", &prototype, true);
    machine.Set(prototype, u"constructor", made, true);
    return made;
}

// Methods that do nothing for an object of another kind
template <class Kind>
auto MethodsOf(Interpreter& machine, Object& prototype) {
    return [&](Word name, std::function<Value(Kind&, Call)> method) {
        Define(machine, prototype, name, [method](Call call) {
            Kind* const self = call.self.As<Kind>();
            return self ? method(*self, call) : Value();
        });
    };
}

// For work that goes through it letter by letter
inline SharedText TextOf(Call call, const Value& value) {
    SharedText text = call.machine.ToText(value);
    call.machine.Spend(text->size() / 8);
    return text;
}

inline int ToTwips(double pixels) {
    constexpr double reach = 1 << 24;
    return std::isfinite(pixels) ? RoundHalfUp(std::clamp(pixels * TwipsPerPixel, -reach, reach)) : 0;
}

} // namespace TovixSWF
