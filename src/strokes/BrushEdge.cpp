/*
 * Paints a brush stroke along polygon outlines and merges its ink into the coverage of a shape.
 * The constructor settles whether there is a usable stroke, and Follow then stores the outline
 * with one box for each polygon. GetBounds, Paint and Apply work from those, so Follow has to come
 * first.
 */
#include "src/strokes/BrushEdge.h"

#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeOutput.h"
#include "src/strokes/Stroker.h"

#include <algorithm>

namespace TovixGDI {

BrushEdge::BrushEdge(const CLineStyle* edge) {
    const auto* const stroke =
        edge && edge->IsStroke() ? dynamic_cast<const CLineStyleStroke*>(edge) : nullptr;
    texture = stroke ? stroke->GetStroke().GetTexture(-1, -1) : nullptr;
    // Set only together with a texture that has pixels, so elsewhere a style also vouches for the
    // texture.
    if (HasPixels(texture))
        style = stroke;
}

bool BrushEdge::IsInk() const { return style && IsInkTexture(*texture); }
bool BrushEdge::EatsIn() const { return IsInk() && style->ShouldAddInner(); }

CStroker BrushEdge::Stroke(std::span<const CPoint> polygon) const {
    CStroker stroker(&style->GetStroke(), style->GetSeed(), style->GetPressureProfile(),
                     style->ShouldAddInner(), style->ShouldAddOuter());
    stroker.Stroke(polygon.data(), int(polygon.size()), style->GetWidth(), style, true, nullptr);
    return stroker;
}

void BrushEdge::Follow(const T2DArrayPoint& points, const std::vector<int>& counts) {
    if (!style)
        return;
    outline = T2DPolyPolygon(points, counts, true);
    // Gives the polygons one direction, so that inner and outer do not depend on how the caller
    // drew them.
    outline.Orient(1);
    boxes.clear();
    outline.ForEachPolygon(
        [&](std::span<const CPoint> polygon) { boxes.push_back(Stroke(polygon).GetBBox()); });
}

CRect BrushEdge::GetBounds() const {
    TCRect all;
    for (const T2DDblRect& box : boxes)
        all |= box.RoundOut();
    return all;
}

LineBitmap BrushEdge::Paint(const T2DLtGeneral& toDevice, const CRect& area) const {
    const CRect      bounds = GetBounds();
    const LineBitmap painted(
        bounds.IsRectEmpty() ? CRect() : Intersection(toDevice.ApplyToMaxRect(bounds), area), IsInk());
    // Runs in step with the polygons, in the order Follow stored them, and so moves on for skipped
    // ones too.
    auto box = boxes.begin();
    outline.ForEachPolygon([&](std::span<const CPoint> polygon) {
        if (!Intersection(toDevice.ApplyToDRect(*box++).RoundOut(), painted.rect).IsRectEmpty())
            Stroke(polygon).Output(painted.bitmap, texture, toDevice, painted.rect);
    });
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
            // With cover 200 and level 80, adding keeps 200 and eating leaves 120. With cover 50,
            // eating gives 0: the minimum stops the byte from wrapping round.
            return adds ? std::max(cover, level) : BYTE(cover - std::min(cover, level));
        });
    }
}

} // namespace TovixGDI
