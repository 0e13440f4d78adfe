// Describes a frame that is tiled from a picture around a rectangle.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/Object.h"

#include <array>

class CFile;

namespace TovixGDI {

class CFrameParams : public TCObject {
    TOVIX_CLASS(CFrameParams)
public:
    CRect              portal;   // in the picture's pixels: the piece that fills the middle
    CRect              realBBox; // for hosts, as is stretch
    T2DDblRect         stretch;
    std::array<int, 4> sides         = {1, 1, 1, 1}; // left, right, top, bottom; 0: left out
    bool               cutoutCentre  = false;
    bool               useTargetClip = false;
    T2DLtScale         logicalUnits; // page units to a pixel of the picture: 750 make 96 dpi

    void SerializeToFile(CFile&, bool storing);
    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;
};

} // namespace TovixGDI
