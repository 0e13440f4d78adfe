#include "src/strokes/BrushEdge.h"

#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeOutput.h"

#include <algorithm>

namespace TovixGDI {

BrushEdge::BrushEdge(const CLineStyle* edge) {
    const auto* const stroke =
        edge && edge->IsStroke() ? dynamic_cast<const CLineStyleStroke*>(edge) : nullptr;
    texture = stroke ? stroke->GetStroke().GetTexture(-1, -1) : nullptr;
    if (HasPixels(texture))
        style = stroke;
}

bool BrushEdge::IsInk() const { return style && IsInkTexture(*texture); }
bool BrushEdge::EatsIn() const { return IsInk() && style->ShouldAddInner(); }

void BrushEdge::Follow(const T2DArrayPoint& points, const std::vector<int>& counts) {
    strokers.clear();
    if (!style)
        return;
    T2DPolyPolygon outline(points, counts, true);
    outline.Orient(1);
    outline.ForEachPolygon([&](std::span<const CPoint> polygon) {
        strokers
            .emplace_back(&style->GetStroke(), style->GetSeed(), style->GetPressureProfile(),
                          style->ShouldAddInner(), style->ShouldAddOuter())
            .Stroke(polygon.data(), int(polygon.size()), style->GetWidth(), style, true, nullptr);
    });
}

CRect BrushEdge::GetBounds() const {
    TCRect box;
    for (const CStroker& stroker : strokers)
        box |= stroker.GetBBox().RoundOut();
    return box;
}

LineBitmap BrushEdge::Paint(const T2DLtGeneral& toDevice, const CRect& area) const {
    const CRect      bounds = GetBounds();
    const LineBitmap painted(
        bounds.IsRectEmpty() ? CRect() : Intersection(toDevice.ApplyToMaxRect(bounds), area), IsInk());
    for (const CStroker& stroker : strokers)
        if (painted &&
            !Intersection(toDevice.ApplyToDRect(stroker.GetBBox()).RoundOut(), painted.rect).IsRectEmpty())
            stroker.Output(painted.bitmap, texture, toDevice, painted.rect);
    return painted;
}

void BrushEdge::Apply(const Plane& covers, const T2DLtGeneral& toDevice, bool mayAdd) const {
    const LineBitmap painted = Paint(toDevice, covers.rect);
    if (!painted || !painted.IsMask())
        return;
    const Plane ink(*painted.bitmap, painted.rect.TopLeft());
    const bool  adds = mayAdd && !EatsIn();
    for (int y = ink.rect.top; y < ink.rect.bottom; ++y) {
        BYTE* const row = covers.At(ink.rect.left, y);
        std::transform(row, row + ink.rect.Width(), ink.At(ink.rect.left, y), row,
                       [adds](BYTE cover, BYTE level) {
                           return adds ? std::max(cover, level) : BYTE(cover - std::min(cover, level));
                       });
    }
}

} // namespace TovixGDI
