#pragma once

#include <algorithm>
#include <vector>

// How deep the objects being read or written lie in one another. An object met again counts with all that it
// holds: else a flat file could link a chain that overflows the stack of whoever compares, copies or frees
// it.
class Nesting {
public:
    explicit Nesting(int levels) : deepest(levels) {}

    // Is there room here for an object of that many levels?
    bool Admits(int height) const { return int(heights.size()) + height <= deepest; }

    // The object being read holds one of that height.
    void Hold(int height) {
        if (!heights.empty())
            heights.back() = std::max(heights.back(), height + 1);
    }

    // Meets a known object again. False: there is no room for it here.
    bool Refer(int height) {
        if (!Admits(height))
            return false;
        Hold(height);
        return true;
    }

    // Lives while one object is read or written.
    class Level {
    public:
        explicit Level(Nesting& whole) : nesting(whole) { nesting.heights.push_back(1); }
        Level(const Level&) = delete;

        ~Level() {
            const int height = GetHeight();
            nesting.heights.pop_back();
            nesting.Hold(height);
        }

        int GetHeight() const { return nesting.heights.back(); }

    private:
        Nesting& nesting;
    };

private:
    int              deepest;
    std::vector<int> heights; // of the open objects so far, the outermost first
};
