#pragma once

#include <dlfcn.h>

// A C library that few hosts come to use, and that brings many others: it is loaded at the first call, so
// that no host waits for it at its start. Where it is not installed, its functions answer zero.
class LateLibrary {
public:
    constexpr explicit LateLibrary(const char* name) : name(name) {}

    template <class Function>
    Function* Find(const char* function) const {
        void* const library = dlopen(name, RTLD_LAZY); // and it stays
        return library ? reinterpret_cast<Function*>(dlsym(library, function)) : nullptr;
    }

private:
    const char* const name;
};

// Stands in a named namespace, where it is called by the function's own name.
#define TOVIX_LATE(library, function)                                                                        \
    constexpr auto function = [](auto... arguments) {                                                        \
        static auto* const found = library.Find<decltype(::function)>(#function);                            \
        return found ? found(arguments...) : decltype(found(arguments...))();                                \
    };
