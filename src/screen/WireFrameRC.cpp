#include "src/screen/WireFrameRC.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/geometry/Line.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/Pen.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/render/DeviceSessions.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeHelper.h"
#include "src/strokes/StrokeVisitorSprayed.h"
#include "src/strokes/StrokeVisitorTextured.h"
#include "src/strokes/Stroker.h"

#include <ranges>

namespace TovixGDI {
namespace {

constexpr COLORREF green = 0x20DE10, red = 0x0000FF, blue = 0xC02000, sky = 0xFFC800, violet = 0xFF4BDC;

// In that pen for the length of a scope
class Inked {
public:
    Inked(CDC* dc, COLORREF colour, int width = 1, int style = PS_SOLID)
        : pen(style, width, colour), selected(dc, &pen) {}

private:
    CPen              pen;
    CDevicePenSession selected;
};

// Out along the rim of the first side, back along that of the second
T2DArrayPoint GetOutline(const T2DLEPolygons& outer, const T2DLEPolygons& inner) {
    T2DArrayPoint outline;
    const auto    add = [&](T2DDblPoint point) {
        if (outline.empty() || outline.back() != point.Round())
            outline.push_back(point.Round());
    };
    add(outer.front().points[0]);
    for (const T2DLEPolygon& piece : outer) {
        add(piece.points[piece.count - 3]);
        add(piece.points[piece.count - 2]);
    }
    add(outer.back().points[outer.back().count - 1]);
    for (const T2DLEPolygon& piece : inner | std::views::reverse) {
        add(piece.points[piece.count - 1]);
        add(piece.points[0]);
    }
    add(inner.front().points[1]);
    return outline;
}

} // namespace

CDC* CWireFrameRC::AttachDeviceDC(CDC* dc) {
    if (dc) {
        dc->SelectStockObject(NULL_BRUSH);
        dc->SelectStockObject(BLACK_PEN);
    }
    return CScreenRC::AttachDeviceDC(dc);
}

const CLineStyle* CWireFrameRC::GetOutlineStyle() const {
    return (IsValidPen() ? CurrentPen() : CurrentEdge())->GetLineStyle();
}

double CWireFrameRC::GetPixelSize() const { return std::max(GetInverseTransform().ApplyTo(1.0), 1.0); }

// ---- Outlines

bool CWireFrameRC::DrawBent(T2DPolyPolygon path) {
    if (!IsMeshApplied())
        return false;
    ApplyMeshStack(&path.points, &path.counts);
    path.ForEachPolygon(
        [&](std::span<const CPoint> part) { DevicePolyline(T2DArrayPoint(part.data(), int(part.size()))); });
    return true;
}

void CWireFrameRC::DoCurve(const T2DCurve& curve) {
    T2DArrayPoint points;
    if (IsMeshApplied())
        ExpandCurve(curve, &points);
    if (!DrawBent(points))
        DeviceCurve(curve);
}

void CWireFrameRC::DoPolygon(const T2DArrayPoint& points) {
    if (!DrawBent(T2DPolyPolygon(points, *SingleCount(points), true)))
        DevicePolygon(points);
}

void CWireFrameRC::DoPolyCurve(const T2DPolyCurve& shape) {
    T2DPolyPolygon path;
    if (IsMeshApplied())
        ExpandCurves(shape, &path);
    if (DrawBent(std::move(path)))
        return;
    const CLineStyle* const style = GetOutlineStyle();
    if (const auto* const stroke = dynamic_cast<const CLineStyleStroke*>(style))
        OutputStrokeWireFrame(shape, stroke);
    else if (style->HasValidPressureProfile())
        OutputPressureWireFrame(shape, style);
    else
        DevicePolyCurve(shape);
}

void CWireFrameRC::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (!DrawBent(T2DPolyPolygon(points, counts)) && !DrawOffsetDebugInfo(points, counts))
        DevicePolyPolygon(points, counts);
}

void CWireFrameRC::DoPolyLine(const T2DArrayPoint& points) {
    if (!DrawBent(T2DPolyPolygon(points)) && !DrawOffsetDebugInfo(points, *SingleCount(points)))
        DevicePolyline(points);
}

void CWireFrameRC::DoDrawBitmap(const CBitmap*, const CRect& rect, const CString&) {
    if (IsMeshApplied()) {
        DrawBent(rect);
        const CPoint corners[] = {
            rect.TopLeft(), rect.BottomRight(), {rect.right, rect.top}, {rect.left, rect.bottom}};
        DrawBent(T2DArrayPoint(corners, 2));
        DrawBent(T2DArrayPoint(corners + 2, 2));
        return;
    }
    DeviceRectangle(rect);
    DeviceLine(rect.TopLeft(), rect.BottomRight());
    DeviceLine(rect.right, rect.top, rect.left, rect.bottom);
    if (const auto* const stroke = dynamic_cast<const CLineStyleStroke*>(GetOutlineStyle())) {
        T2DPolyCurve frame;
        frame.AddRect(rect);
        OutputStrokeWireFrame(frame, stroke);
    }
}

void CWireFrameRC::DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator* generator) {
    if (T2DDblRect pixels; generator && generator->GetBounds(pixels))
        DeviceRectangle(GetInverseTransform().ApplyTo(pixels.RoundOut(), false));
}

void CWireFrameRC::ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                                  bool) {
    TC_VERIFY(!"text arrives as outlines");
}

// ---- How lines are built

void CWireFrameRC::DrawPiece(const Texture::CPolygon& piece, bool inPixels) {
    T2DArrayPoint corners;
    for (const Texture::CVertex& vertex : std::span(piece.v, piece.n)) {
        corners.push_back(T2DDblPoint(vertex.x, vertex.y).Round());
        if (inPixels)
            DPtoLP(corners.back());
    }
    DevicePolyPolygon(corners, *SingleCount(corners));
}

void CWireFrameRC::OutputStrokeWireFrame(const T2DPolyCurve& shape, const CLineStyleStroke* style) {
    T2DPolyPolygon path;
    ExpandCurves(shape, &path);
    if (!style || path.IsEmpty() || !GetDeviceDC())
        return;
    if (IsValidEdge())
        path.Orient(1);

    const auto                    renderer = Kernel::MakePtr<DrawingLineRendererRC>(this);
    const CPressureProfile* const profile  = style->GetPressureProfile();
    if (IsSprayed(style)) {
        CStrokeVisitor_Sprayed dabs(renderer.get(), style->GetStroke(), style->GetSeed());
        CStrokeHelperSprayed(*style, GetRasterTransform(), path.points.data(), path.counts[0], false,
                             style->GetFlow(), profile)
            .Generate(dabs, nullptr);
        for (const auto& dab : dabs.GetPolygons())
            DrawPiece(dab.first, true);
    } else if (style->ShouldAddOuter() == style->ShouldAddInner()) {
        CStrokeVisitor_Textured tiles(renderer.get(), style->GetStroke(), style->GetSeed());
        CStrokeHelper(*style, GetRasterTransform(), path.points.data(), path.counts[0], false, profile)
            .Generate(tiles, GetPixelSize());
        for (const Texture::CPolygon& piece : tiles.GetPolygons())
            DrawPiece(piece, true);
    } else {
        const T2DDblRect frame = GetFrameClipRect();
        const auto       draw  = [&](const CStroker::Blocks& blocks, COLORREF colour) {
            const Inked pen(GetDeviceDC(), colour);
            for (const Texture::CPolygon& block : blocks)
                DrawPiece(block, false);
        };
        path.ForEachPolygon([&](std::span<const CPoint> line) {
            CStroker stroker(&style->GetStroke(), style->GetSeed(), profile, style->ShouldAddInner(),
                             style->ShouldAddOuter());
            stroker.Stroke(line.data(), int(line.size()), style->GetWidth(),
                           !line.empty() && line.front() == line.back(), style->GetJoinStyle(),
                           style->GetMiter(), &frame);
            draw(stroker.GetInnerPolygons(), blue);
            draw(stroker.GetOuterPolygons(), red);
        });
    }
}

void CWireFrameRC::OutputPressureWireFrame(const T2DPolyCurve& shape, const CLineStyle* style) {
    T2DPolyPolygon path;
    ExpandCurves(shape, &path);
    if (!TC_VERIFY(style && style->HasValidPressureProfile()) || path.IsEmpty() || !GetDeviceDC())
        return;
    CLineStyleSolidPressureHelper helper;
    helper.Generate(*style, nullptr, path.points.data(), path.counts[0], path.IsClosed(), GetPixelSize());
    for (const auto* const side : {&helper.GetOuterPolygons(), &helper.GetInnerPolygons()})
        for (const Texture::CPolygon& piece : *side) {
            const Inked pen(GetDeviceDC(), piece.n == 3 ? red : green);
            DrawPiece(piece, false);
        }
}

bool CWireFrameRC::DrawOffsetDebugInfo(const T2DArrayPoint& points, const CArray<int>&) {
    const CLineStyle& style = *CurrentPen()->GetLineStyle();
    if (!IsValidPen() || std::abs(style.GetOffset()) <= CLineStyle::epsilon || !GetDeviceDC())
        return false;

    const auto draw = [&](const T2DLEPolygons& pieces, COLORREF colour, int width) {
        const Inked pen(GetDeviceDC(), colour, width);
        for (const T2DLEPolygon& piece : pieces) {
            T2DArrayPoint corners;
            for (const T2DDblPoint& corner : std::span(piece.points, piece.count))
                corners.push_back(corner.Round());
            DevicePolygon(corners);
        }
    };
    T2DArrayDblPoint path;
    path.assign(points.begin(), points.end());
    T2DLineExpander expander(style.GetJoinStyle(), style.GetMiter());
    expander.SetTolerance(GetPixelSize());
    T2DLEPolygons outer, inner;
    expander.GenerateBlocks(path, points.IsClosed(), std::abs(style.GetOffset()), &outer, &inner);
    draw(outer, green, 1);
    draw(inner, red, 1);

    outer = expander.JoinBlocks(true, outer, points.IsClosed());
    inner = expander.JoinBlocks(false, inner, points.IsClosed());
    if (outer.empty() || inner.empty())
        return true;
    draw(outer, sky, 2);
    draw(inner, violet, 2);
    const Inked pen(GetDeviceDC(), 0, 1, PS_DASHDOT);
    DevicePolygon(GetOutline(outer, inner));
    return true;
}

} // namespace TovixGDI
