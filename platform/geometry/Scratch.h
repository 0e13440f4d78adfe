#pragma once

#include "platform/base/PerThread.h"
#include "platform/geometry/Polygon.h"

#include <array>

namespace TovixGDI {

// An empty array or poly-polygon for the length of a scope. Its memory comes from the last one of this thread
// that has ended, so drawing calls need not allocate, however they nest.
template <class T>
class Scratch {
public:
    Scratch() {
        Spares& spares = GetSpares();
        if (spares.count > 0)
            value = std::move(spares.values[--spares.count]);
    }

    ~Scratch() {
        Spares& spares = GetSpares();
        if (spares.count < spares.values.size() && EmptyForReuse(value))
            spares.values[spares.count++] = std::move(value);
    }

    Scratch(const Scratch&)            = delete;
    Scratch& operator=(const Scratch&) = delete;

    T& operator*() { return value; }
    T* operator->() { return &value; }
    T* Get() { return &value; }

private:
    struct Spares {
        std::array<T, 4> values;
        size_t           count = 0;
    };

    static Spares& GetSpares() { return PerThread<Spares>(); }

    // False: too large to be kept
    template <class Element>
    static bool EmptyForReuse(std::vector<Element>& array) {
        array.clear();
        return array.capacity() <= 1 << 16;
    }
    static bool EmptyForReuse(T2DPolyPolygon& polygons) {
        return EmptyForReuse(polygons.points) && EmptyForReuse(polygons.counts);
    }

    T value;
};

// The counts of a poly-polygon that is one polygon
struct SingleCount : Scratch<CArray<int>> {
    explicit SingleCount(const T2DArrayPoint& points) { Get()->push_back(int(points.size())); }
};

} // namespace TovixGDI
