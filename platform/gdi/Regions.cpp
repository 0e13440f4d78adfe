#include "platform/gdi/Regions.h"

namespace TovixGDI {

TovixDC::Region MakeRegion(const T2DPolyPolygon& polygons, const T2DLtGeneral& toDevice, T2DFill rule) {
    TovixDC::Region region;
    region.rule = rule;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        T2DDblCurve curve;
        for (const CPoint point : ring)
            curve.AddLine(toDevice.ApplyTo(point));
        curve.SetIsClosed(true);
        if (!ring.empty())
            region.path.Add(std::move(curve));
    });
    return region;
}

} // namespace TovixGDI
