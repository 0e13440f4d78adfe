/*
 * Collects a line's filled areas so that they reach the renderer as one fill. Polygons and
 * outlines gather in polygons until Flush, which fills them or, between BeginPaths and EndPaths,
 * may move them to held for a single fill at the end. Texts bypass this and are filled on arrival.
 */
#include "src/lines/DrawingLineVisitor.h"

#include "platform/geometry/Clip.h"

namespace TovixGDI {

void CFillingLineVisitor::VisitPolygon(T2DArrayPoint&& polygon) { Append(polygons, std::move(polygon)); }

void CFillingLineVisitor::VisitOutline(const T2DOutline& outline) {
    for (const T2DOutline::Item& item : outline.items)
        polygons += item.polygons;
}

void CFillingLineVisitor::VisitText(const T2DOutline& letters) {
    for (const T2DOutline::Item& item : letters.items)
        FillPolygons(item.polygons);
}

void CFillingLineVisitor::Flush() {
    // While more rims are to come nothing is filled or emptied, so the next Flush gets these
    // polygons together with its own.
    if (HasMoreRims())
        return;
    // False: the renderer has to clip instead, and the fill happens now, even while other paths
    // are held.
    if (!CutToLimit(polygons)) { // each path has its own
        ClipTo(&GetLimit());
        try {
            FillByWinding(polygons);
        } catch (...) {
            ClipTo(nullptr);
            throw;
        }
        return ClipTo(nullptr);
    }
    if (!holdsPaths)
        return FillByWinding(polygons);
    held += polygons;
    polygons.RemoveAll();
}

void CFillingLineVisitor::EndPaths() {
    holdsPaths = false;
    FillByWinding(held);
}

void CFillingLineVisitor::FillByWinding(T2DPolyPolygon& area) {
    if (area.points.empty())
        return;
    const int former = SetFillMode(int(T2DFill::Winding));
    FillPolygons(area);
    SetFillMode(former);
    area.RemoveAll(); // the memory serves the next line
}

void CDrawingLineVisitor::BeginPaths() {
    CFillingLineVisitor::BeginPaths();
    if (ShowsOverlaps())
        renderer->GatherPaint(&paint);
}

void CDrawingLineVisitor::EndPaths() {
    // The held fill comes first, while the renderer still gathers. Gathering ends before Place, so
    // that what Place puts down cannot go back into paint.
    CFillingLineVisitor::EndPaths();
    if (renderer) {
        renderer->GatherPaint(nullptr);
        paint.Place(*renderer);
    }
}

void CDrawingLineVisitor::WarnOfUnfinishedLine() {
    if (renderer)
        renderer->WarnOfUnfinishedLine();
}

std::optional<CRect> CDrawingLineVisitor::GetVisibleArea() const {
    return renderer ? renderer->GetVisibleArea() : std::nullopt;
}

T2DLtGeneral CDrawingLineVisitor::GetRasterTransform() const {
    return renderer ? renderer->GetRasterTransform() : T2DLtGeneral();
}

int CDrawingLineVisitor::SetFillMode(int mode) { return renderer ? renderer->SetPolyFillMode(mode) : mode; }

void CDrawingLineVisitor::FillPolygons(const T2DPolyPolygon& area) {
    if (renderer)
        renderer->LineStylePolyPolygon(area.points, area.counts);
}

} // namespace TovixGDI
