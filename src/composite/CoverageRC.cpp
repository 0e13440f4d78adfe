/*
 * Turns logical rectangles into device space, cut to the current clip, and gathers them in one
 * list against which a rectangle can be tested. Text adds its own rectangle just before it is
 * drawn.
 */
#include "src/composite/CoverageRC.h"

#include <algorithm>

namespace TovixGDI {

CRect CCoverageRC::ToDevice(const CRect& rect) const {
    CRect area = rect;
    area.NormalizeRect();
    if (IsMeshApplied())
        area = GetMeshStackTransformedArea(area, true);
    area = GetCurrentTransform().ApplyTo(area, false);
    area.NormalizeRect();
    // The clip box takes only the view transform, not the current one. With a feathered clip area
    // on the device the rectangle stays uncut.
    if (const T2DPolyPolygon* const clip = GetClipArea();
        clip && !clip->IsEmpty() && !(GetDevice() && GetDevice()->HasFeatheredClipArea()))
        area.IntersectRect(area, GetViewTransform().ApplyToMaxRect(GetStacks().clipAreas.Top().box));
    return area;
}

bool CCoverageRC::AddCoverage(const CRect& rect) {
    coverage.push_back(ToDevice(rect));
    return !AbortDraw();
}

bool CCoverageRC::OverlapsCoverage(const CRect& rect) const {
    const CRect area = ToDevice(rect);
    // The last entry is passed over, so a rectangle must be added before it is tested: after A, B
    // and C, C is compared with A and B.
    return !coverage.empty() && std::any_of(coverage.begin(), coverage.end() - 1, [&](const CRect& earlier) {
        return CRect().IntersectRect(earlier, area);
    });
}

void CCoverageRC::ProcessVectorTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                       const CDWordArray* advances, const CRect& rect, bool ansi) {
    AddCoverage(rect);
    CRenderContext::ProcessVectorTextOut(origin, text, glyphs, advances, rect, ansi);
}

} // namespace TovixGDI
