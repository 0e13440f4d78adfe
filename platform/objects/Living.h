#pragma once

#include <memory>
#include <utility>

namespace Kernel {

// Ends in this library: a plugin that made the object may be gone before its last borrower.
std::shared_ptr<void*> MakePlace(void* object);

// An object whose Living pointers are null once it has ended. They follow what is moved.
template <class T>
class Mortal {
public:
    Mortal() : whereItLives(MakePlace(this)) {}
    Mortal(const Mortal&) : Mortal() {}
    Mortal(Mortal&& other) noexcept : Mortal() { *this = std::move(other); }
    ~Mortal() { *whereItLives = nullptr; }
    Mortal& operator=(const Mortal&) { return *this; }
    Mortal& operator=(Mortal&& other) noexcept {
        if (other.whereItLives.use_count() > 1) { // else nobody borrows it, and this one keeps its borrowers
            std::swap(whereItLives, other.whereItLives);
            std::swap(*whereItLives, *other.whereItLives);
        }
        return *this;
    }

private:
    template <class>
    friend class Living;

    std::shared_ptr<void*> whereItLives;
};

// Borrows an object that may end first.
template <class T>
class Living {
public:
    Living() = default;
    Living(const T* object) {
        if (object)
            place = static_cast<const Mortal<T>*>(object)->whereItLives;
    }

    bool HasEnded() const { return place && !*place; }

       operator T*() const { return place ? static_cast<T*>(static_cast<Mortal<T>*>(*place)) : nullptr; }
    T* operator->() const { return *this; }

private:
    std::shared_ptr<void*> place;
};

} // namespace Kernel
