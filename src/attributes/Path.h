#pragma once

#include "platform/geometry/Curve.h"

namespace TovixGDI {

// Lines that the host gathers and pushes
class CPath : public T2DPolyPolyCurve {
    TOVIX_CLASS(CPath)
public:
    static const CPath* GetNull();

    void MoveTo(CPoint point) { position = point; }
    void LineTo(CPoint to);              // adds a band around the line from the current position
    void LineTo(CPoint from, CPoint to); // adds the line itself

    const T2DPolyPolyCurve* GetPath() const { return this; }

    void Serialize(CArchive&) override; // the curves are not stored

private:
    void AddPolyline(std::initializer_list<CPoint>);

    CPoint position;
};

class CPathNone : public CPath {
    TOVIX_CLASS(CPathNone)
};

} // namespace TovixGDI
