/*
 * Keeps the lines that are added, each as a figure of its own, and the position from which the
 * next one can go on.
 */
#include "src/attributes/Path.h"

#include "platform/objects/Archive.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CPath, nullptr, 10)
TOVIX_CLASS_IMPL(CPathNone, CPath::GetThisClass(), 10)

const CPath* CPath::GetNull() {
    static const auto none = Kernel::MakePtr<CPathNone>();
    return none.get();
}

// From (0, 0) to (2000, 0) the band has the corners (500, 500), (2500, 500), (1500, -500) and
// (-500, -500).
void CPath::LineTo(CPoint to) {
    const CSize shift(500, 500);
    AddPolyline({position + shift, to + shift, to - shift, position - shift});
    position = to;
}

void CPath::LineTo(CPoint from, CPoint to) {
    AddPolyline({from, to});
    position = to;
}

void CPath::AddPolyline(std::initializer_list<CPoint> points) {
    T2DCurve curve;
    curve.AddPolyline(points.begin(), int(points.size()));
    const auto figure = Kernel::MakePtr<T2DPolyCurve>();
    figure->Add(std::move(curve));
    Add(figure);
}

void CPath::Serialize(CArchive& archive) { TCFF::SerializeSchema(archive, 0, 0); }

} // namespace TovixGDI
