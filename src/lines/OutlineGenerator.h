#pragma once

#include "platform/geometry/Point.h"

namespace TovixGDI {

// Tells a renderer the bounds of a line that is handed over as a bitmap.
class COutlineGenerator {
public:
    virtual ~COutlineGenerator() = default;

    // False: there are none.
    virtual bool GetBounds(T2DDblRect&) const = 0;
    virtual bool GetBounds(CRect&) const      = 0;
};

// For lines whose bounds are known beforehand
class COutlineGeneratorPressure : public COutlineGenerator {
public:
    explicit COutlineGeneratorPressure(const CRect& bounds) : bounds(bounds) {}

    bool GetBounds(T2DDblRect& out) const override {
        out = bounds;
        return true;
    }
    bool GetBounds(CRect& out) const override {
        out = bounds;
        return true;
    }

private:
    CRect bounds;
};

} // namespace TovixGDI
