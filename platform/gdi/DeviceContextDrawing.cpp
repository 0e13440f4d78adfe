#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Pens.h"
#include "platform/gdi/RasterOperations.h"

#include <utility>

namespace {

constexpr size_t mostFigures = 1 << 18; // of a path; a short text or one widening may add thousands

bool MakePolygons(const CPoint* points, const int* counts, int polygons, bool closed,
                  T2DPolyDblCurve& shape) {
    if (!points || !counts || polygons < 1)
        return false;
    for (const int count : std::span(counts, polygons)) {
        if (count < 0)
            return false;
        shape.Add(TovixDC::MakeFigure({points, size_t(count)}, closed));
        points += count;
    }
    return true;
}

std::shared_ptr<const TovixDC::Brush> MakeSolid(COLORREF colour) {
    return std::make_shared<const TovixDC::Brush>(TovixDC::Brush{.colour = colour});
}

} // namespace

bool CDC::Keep(bool result) {
    failed = failed || !result;
    return result;
}

// Paths

bool CDC::BeginPath() {
    AbortPath();
    return gatheringPath = true;
}

bool CDC::EndPath() { return std::exchange(gatheringPath, false); }

bool CDC::CloseFigure() {
    if (gatheringPath && !path.curves.empty() && !path.curves.back().closed)
        path.curves.back().AddClose();
    figureIsOpen = false;
    return gatheringPath;
}

bool CDC::AbortPath() {
    path.curves.clear();
    gatheringPath = figureIsOpen = pathIsWidened = false;
    return true;
}

bool CDC::WidenPath() {
    if (gatheringPath)
        return false;
    const T2DLtGeneral toLogical = state.ToDevice().GetInverse();
    path.Transform(toLogical);

    TovixDC::Pen pen = *state.pen;
    pen.width = std::max(pen.width, toLogical.ApplyTo(1.0)); // a thinner line would fall between the pixels
    TovixDC::State widening = state;
    widening.pen            = std::make_shared<const TovixDC::Pen>(std::move(pen));

    TovixDC::OutlinePen(widening, std::exchange(path, {}), [&](const TovixDC::Figures& rings) {
        for (T2DDblCurve& ring : TovixDC::ToCurves(rings).curves)
            path.Add(std::move(ring));
        return path.curves.size() <= mostFigures;
    });
    pathIsWidened = true;
    if (Keep(path.curves.size() <= mostFigures))
        return true;
    AbortPath();
    return false;
}

bool CDC::DrawPath(bool fill, bool stroke) {
    if (gatheringPath)
        return false;
    T2DPolyDblCurve shape = std::exchange(path, {});
    if (pathIsWidened && !stroke) {
        shape.Transform(state.ToDevice().GetInverse());
        return Paint(shape, state.brush, state.rop2);
    }
    if (pathIsWidened) // the pen must not show the seams between its pieces
        shape = TovixDC::Unite({shape, T2DFill::Winding}).value_or(shape);
    for (T2DDblCurve& figure : shape.curves)
        if (fill && !figure.closed)
            figure.AddClose();
    shape.Transform(state.ToDevice().GetInverse());
    return Draw(shape, fill, stroke);
}

size_t CDC::DrawAndKeepPath(bool fill, bool stroke) {
    if (gatheringPath)
        return 0;
    T2DPolyDblCurve kept = path;
    DrawPath(fill, stroke);
    path = std::move(kept);
    return TovixDC::CountPoints(path);
}

bool CDC::FillPath() { return DrawPath(true, false); }
bool CDC::StrokePath() { return DrawPath(false, true); }
bool CDC::StrokeAndFillPath() { return DrawPath(true, true); }

// Shapes

bool CDC::Draw(const T2DPolyDblCurve& shape, bool fill, bool stroke) {
    if (!gatheringPath)
        return !sink || shape.curves.empty() || Keep(sink->Shape(state, shape, fill, stroke));
    if (!Keep(path.curves.size() + shape.curves.size() <= mostFigures)) {
        AbortPath();
        return false;
    }
    const T2DLtGeneral toDevice = state.ToDevice();
    for (const T2DDblCurve& figure : shape.curves)
        if (!figure.points.empty())
            path.curves.emplace_back(figure).Transform(toDevice);
    figureIsOpen = false;
    return true;
}

bool CDC::DrawTo(const T2DPolyDblCurve& given) {
    if (given.curves.empty() || given.curves.front().points.empty() || given.curves.back().points.empty())
        return false;
    T2DPolyDblCurve shape = given;
    T2DDblCurve&    first = shape.curves.front();
    if (first.points.front() != state.position || first.points.size() == 1) { // one alone is a dot
        first.points.insert(first.points.begin(), state.position);
        first.kinds.insert(first.kinds.begin(), T2DNodeKind::onCurve);
    }
    state.position = shape.curves.back().points.back().Round();

    const bool endsOpen = !shape.curves.back().closed;
    if (gatheringPath && figureIsOpen) {
        T2DDblCurve& open = path.curves.back();
        first.Transform(state.ToDevice());
        open.points.insert(open.points.end(), first.points.begin() + 1, first.points.end());
        open.kinds.insert(open.kinds.end(), first.kinds.begin() + 1, first.kinds.end());
        if (first.closed) {
            open.points.back() = open.points.front();
            open.closed        = true;
        }
        shape.curves.erase(shape.curves.begin());
    }
    const bool drawn = Draw(shape, false, true);
    figureIsOpen     = gatheringPath && endsOpen;
    return drawn;
}

bool CDC::Paint(const T2DPolyDblCurve& shape, std::shared_ptr<const TovixDC::Brush> brush, int rop2) {
    TovixDC::State painting = state;
    painting.brush          = std::move(brush);
    painting.rop2           = rop2;
    painting.fillMode       = T2DFill::Winding;
    return painting.brush && (!sink || Keep(sink->Shape(painting, shape, true, false)));
}

bool CDC::Fill(const T2DPolyDblCurve& shape, COLORREF colour) {
    return colour == CLR_NONE || Paint(shape, MakeSolid(colour), R2_COPYPEN);
}

CPoint CDC::MoveTo(CPoint point) {
    figureIsOpen = false;
    return std::exchange(state.position, point);
}

bool CDC::LineTo(CPoint point) { return DrawTo(TovixDC::MakeShape(TovixDC::MakeFigure({&point, 1}, false))); }

bool CDC::SetPixelV(CPoint point, COLORREF colour) {
    const T2DLtGeneral toDevice = state.ToDevice();
    T2DPolyDblCurve    pixel    = TovixDC::MakeBox(CRect(toDevice.ApplyTo(point), CSize(1, 1)));
    pixel.Transform(toDevice.GetInverse());
    return Paint(pixel, MakeSolid(colour), state.rop2);
}

bool CDC::Polyline(const CPoint* points, int count) { return count >= 2 && PolyPolyline(points, &count, 1); }
bool CDC::Polygon(const CPoint* points, int count) { return count >= 2 && PolyPolygon(points, &count, 1); }

bool CDC::PolyPolyline(const CPoint* points, const int* counts, int polygons) {
    T2DPolyDblCurve shape;
    return MakePolygons(points, counts, polygons, false, shape) && Draw(shape, false, true);
}

bool CDC::PolyPolygon(const CPoint* points, const int* counts, int polygons) {
    T2DPolyDblCurve shape;
    return MakePolygons(points, counts, polygons, true, shape) && Draw(shape, true, true);
}

bool CDC::PolyDraw(const CPoint* points, const BYTE* kinds, int count) {
    T2DPolyDblCurve shape;
    return points && kinds && count > 0 &&
           TovixDC::MakeFigures({points, size_t(count)}, {kinds, size_t(count)}, state.position, &shape) &&
           DrawTo(shape);
}

bool CDC::Arc(const CRect& box, CPoint start, CPoint end) {
    return Draw(TovixDC::MakeArc(state, box, start, end, TovixDC::ArcKind::Open), false, true);
}

bool CDC::InvertRgn(const TovixDC::Region& region) {
    TovixDC::State inverting = state;
    inverting.brush          = TovixDC::GetStockBrush(BLACK_BRUSH);
    inverting.rop2           = R2_NOT;
    inverting.fillMode       = region.rule;
    T2DPolyDblCurve shape    = region.path;
    shape.Transform(state.ToDevice().GetInverse());
    return !sink || Keep(sink->Shape(inverting, shape, true, false));
}

void CDC::DrawFocusRect(const CRect& box) {
    static const auto dots =
        std::make_shared<const TovixDC::Pen>(TovixDC::Pen{.style = PS_USERSTYLE, .dashes = {1, 1}});
    if (!sink || box.IsRectEmpty())
        return;
    TovixDC::State dotting = state;
    dotting.pen            = dots;
    dotting.rop2           = R2_NOT;
    dotting.backMode       = TRANSPARENT;
    Keep(sink->Shape(dotting, TovixDC::MakeBox(CRect(box.left, box.top, box.right - 1, box.bottom - 1)),
                     false, true));
}

// Pictures

bool CDC::PatBlt(int x, int y, int width, int height, DWORD rop) {
    return !TovixDC::UsesSource(rop) &&
           Paint(TovixDC::MakeBox(CRect(CPoint(x, y), CSize(width, height))),
                 TovixDC::UsesPattern(rop) ? state.brush : TovixDC::GetStockBrush(BLACK_BRUSH),
                 TovixDC::ToRop2(rop));
}

bool CDC::BitBlt(int x, int y, int width, int height, CDC* from, int fromX, int fromY, DWORD rop) {
    if (!TovixDC::UsesSource(rop))
        return PatBlt(x, y, width, height, rop);
    const CSize size(width, height);
    return from &&
           DrawImage({.bitmap      = from->pixels,
                      .source      = from->state.ToDevice().ApplyTo(CRect(CPoint(fromX, fromY), size), false),
                      .target      = CRect(CPoint(x, y), size),
                      .rop         = rop,
                      .copiesAlpha = true});
}

bool CDC::Stretch(const CRect& target, const HBITMAP& bitmap, const CRect& source, DWORD rop, bool alpha,
                  BYTE opacity) {
    return DrawImage({bitmap, source, target, rop, alpha, opacity});
}

bool CDC::DrawImage(const TovixDC::Image& image) {
    if (!image.bitmap || (abortProc && !GoesOn()))
        return false;
    const auto isFlat = [](const CRect& box) { return box.left == box.right || box.top == box.bottom; };
    return !sink || isFlat(image.source) || isFlat(image.target) || Keep(sink->Picture(state, image));
}
