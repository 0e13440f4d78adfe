#pragma once

#include "src/lines/LineStyleHelper.h"

namespace TovixGDI {

class CLineStyleCAD;
struct PatternWalk;

// Lays a CAD pattern onto a path and hands each segment its runs.
class CLineStyleCADHelper : CLineStyleHelper {
public:
    CLineStyleCADHelper(const CLineStyleCAD&, CLineStyleVisitor*, double resolution);

    void Generate(const CPoint*, int count, bool isClosed);

private:
    void Walk();
    void ChooseStart(PatternWalk&) const;

    const CLineStyleCAD& cad;
    const double         unit; // of the pattern, in the path's
};

} // namespace TovixGDI
