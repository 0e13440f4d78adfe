#pragma once

#include "platform/common/RectList.h"
#include "platform/gdi/Constants.h"
#include "platform/geometry/Clip.h"
#include "src/attributes/Modes.h"
#include "src/colour/GDIColourTransform.h"

#include <memory>

class CDC;

namespace TovixGDI {

class CColour;
class CColourAttributes;
class CDrawMode;
class CFill;
class CGDIFont;
class CGDIPen;
class CLineStyle;
class CTransparencyAttributes;

struct ClipParameters {
    const CLineStyle* edge     = nullptr;
    int               feather  = 0; // how wide the area's inner rim fades, in page units
    int               fillMode = ALTERNATE;
    int               perUnit  = 1; // told to devices: area, edge and feather are that many times as fine

    ClipParameters() = default;
    ClipParameters(const CLineStyle* edge, int feather, int fillMode)
        : edge(edge), feather(feather), fillMode(fillMode) {}

    static const CLineStyle* GetEdge(const ClipParameters* clip) { return clip ? clip->edge : nullptr; }
    static int     GetFillMode(const ClipParameters* clip) { return clip ? clip->fillMode : ALTERNATE; }
    static T2DFill GetFillRule(const ClipParameters* clip) {
        return GetFillMode(clip) == WINDING ? T2DFill::Winding : T2DFill::EvenOdd;
    }
};

// Those of an area that is drawn to that scale. Null: the defaults
class ScaledClipParameters : public ClipParameters {
public:
    ScaledClipParameters(const ClipParameters*, double scale);
    ScaledClipParameters(const ScaledClipParameters&) = delete;
    ~ScaledClipParameters();

private:
    Kernel::CPtr<CLineStyle> scaledEdge;
};

// One of a device's clip areas, and through it those pushed earlier. It never changes, so the address of a
// held one stands for the whole stack: what is derived from the stack can be cached under it.
struct ClipArea {
    T2DPolyPolygon                  polygons;   // world transform applied, view transform not; see GetToWorld
    ClipParameters                  parameters; // the edge is never null, and lives as long as this
    std::shared_ptr<const ClipArea> below;
    std::shared_ptr<const void>     edgeOwner;

    T2DLtScale GetToWorld() const { return T2DLtScale(1. / parameters.perUnit); }

    ~ClipArea();
};

// Everything that a device's drawing depends on. A plain copy allocates nothing unless there are clip
// regions, and borrows what the original borrows.
struct DeviceState {
    const CFill*    fill             = nullptr;
    const CFill*    transparency     = nullptr;
    const CFill*    paperTexture     = nullptr;
    int             paperTextureFlag = 0; // 0: the texture is transparent
    const CGDIPen*  edge             = nullptr;
    const CGDIFont* font             = nullptr;

    T2DLtGeneral currentTransform; // world, then view
    T2DLtGeneral viewTransform;
    T2DLtGeneral worldTransform;

    const CColourAttributes*                colourAttributes       = nullptr;
    const CTransparencyAttributes*          transparencyAttributes = nullptr;
    const CColour*                          reColour               = nullptr;
    int                                     shade                  = 0;
    const CDrawMode*                        drawMode               = nullptr;
    Kernel::CPtr<const CGDIColourTransform> colourTransform;

    TagDrawQuality    drawQuality = TagDrawQuality::Normal;
    TextQuality::Type textQuality = TextQuality::Antialiased;
    DWORD             flags       = 0; // RC_Flags
    bool              smoothDraw  = false;

    CRect                                 frameClipRect; // these three in device pixels
    CRect                                 deviceClipRect;
    Kernel::CRectList                     clipRegions; // none: no limit
    std::shared_ptr<const ClipArea>       clipAreas;   // the last one pushed; null: none
    std::shared_ptr<const T2DPolyPolygon> clipArea;    // what they have in common; null or empty: no limit

    CDC* deviceDC = nullptr;

    // A copy that stays good after the host has popped, changed or freed its attributes. Only the device
    // context and the draw mode, which counts colours, are still borrowed: a render context finishes its
    // queued drawing before it lets go of either.
    DeviceState Snapshot() const;

private:
    struct Copies;
    std::shared_ptr<const Copies> copies;
};

} // namespace TovixGDI
