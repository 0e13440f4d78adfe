#pragma once

#include <utility>

// One object for each thread, shared by all who ask for this type: what it keeps between two calls. It ends
// with the thread. A program that draws later still, when its static objects end, gets another.
template <class T>
T& PerThread() {
    static thread_local T* object = nullptr;
    if (!object) {
        struct End {
            ~End() { delete std::exchange(object, nullptr); }
        };
        static thread_local const End atEnd;
        object = new T;
    }
    return *object;
}
