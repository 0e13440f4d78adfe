#pragma once

#include "platform/geometry/Polygon.h"

#include <algorithm>
#include <vector>

// Boxes round stretches of a ring, and round stretches of those: what lies elsewhere is passed over quickly.
class T2DRingBoxes {
public:
    explicit T2DRingBoxes(const T2DArrayPoint& ring); // not empty

    // Calls test(i) for the segments near the area, from the last one back to the first, until one passes.
    template <class Test>
    void FindLast(const T2DDblRect& area, size_t first, size_t last, Test test) const {
        FindLast(levels.size(), 0, area, first, last, test);
    }

protected:
    static constexpr size_t perBox = 8;

    std::vector<std::vector<CRect>> levels; // of 8 segments each, of 64, and so on to that of all

private:
    template <class Test>
    bool FindLast(size_t level, size_t box, const T2DDblRect& area, size_t first, size_t last,
                  Test& test) const {
        if (level == 0)
            return test(box);
        if (const CRect& bounds = levels[level - 1][box];
            bounds.left > area.right || bounds.right < area.left || bounds.top > area.bottom ||
            bounds.bottom < area.top)
            return false;
        size_t length = 1; // of a part, in segments
        for (size_t i = 1; i < level; ++i)
            length *= perBox;
        for (size_t part = std::min((box + 1) * perBox, last / length + 1);
             part-- > std::max(box * perBox, first / length);)
            if (FindLast(level - 1, part, area, first, last, test))
                return true;
        return false;
    }
};

// The outline of a wide line, filled by winding
class T2DLineBody : T2DRingBoxes {
public:
    explicit T2DLineBody(const T2DArrayPoint& ring); // borrowed, not empty

    // A line that runs over one place again and again has it in most of its boxes. So that testing all its
    // points does not take for ever, the work is limited; beyond the limit the answer is no.
    bool Holds(T2DDblPoint);

    // Is there ink on both sides of the segment, in its middle or everywhere?
    bool SurroundsMiddle(T2DDblPoint from, T2DDblPoint to, double aside = 1.0 / 64);
    bool Surrounds(T2DDblPoint from, T2DDblPoint to);

    // Edges are rounded, and round ones are chords, so they may lie a little inside the ink.
    double GetRounding() const { return 2 + width / 1000; }

private:
    CPoint At(size_t i) const { return ring[i < ring.size() ? i : 0]; }
    int    WindingOf(size_t level, size_t first, size_t length, T2DDblPoint);

    const T2DArrayPoint& ring;
    int64_t              testsLeft;
    double               width;    // of the line, about
    double               longSide; // what is longer may be open beside its middle
};
