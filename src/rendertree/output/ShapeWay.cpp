#include "src/rendertree/output/ShapeWay.h"

#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/rendertree/TreeNode.h"
#include "src/strokes/BrushEdge.h"
#include "src/strokes/LineStyleStroke.h"

namespace TovixGDI {

using namespace DevicePenBrushAction;

namespace {

using Transparency = RenderTreeDeviceSettings::Transparency;

// A context flattens what is drawn so far, the present shape with it. One that is translucent and that
// already lies in the picture of the other part would be painted twice.
bool IsFlattenedInOne(const ShapePaint& shape, Transparency ability) {
    return !shape.pen.IsNone() &&
           ((shape.flatFill && shape.clearLine) ||
            (shape.clearFill && shape.pen.GetLineStyle()->IsStroke() && ability != Transparency::Alpha) ||
            (shape.flatLine && shape.pen.IsDrawnBeforeFill() && (shape.clearFill || shape.hasEdge)));
}

bool IsPlain(const CGDIPen& pen) {
    const CLineStyle& style        = *pen.GetLineStyle();
    const CFill&      transparency = *pen.GetTransparency();
    return pen.GetFill()->IsSolid() && (transparency.IsNone() || transparency.IsSolid()) &&
           (style.IsKindOf(CLineStyleSolid::GetThisClass()) ||
            style.IsKindOf(CLineStyleDashed::GetThisClass())) &&
           !style.HasValidPressureProfile();
}

bool IsClearLineAPicture(const RoadRules& road, const ShapePaint& shape, Transparency ability) {
    const CLineStyle& style = *shape.pen.GetLineStyle();
    if (road.clearOutlines && IsPlain(shape.pen) && !shape.flatFill && !shape.flatLine)
        return false;
    return road.clearLinesAsPicture && shape.clearLine && !IsStrokeOfShapes(style) &&
           (ability == Transparency::Alpha || ability == Transparency::Mask || style.IsStroke());
}

ShapeWay::Paint FindFill(const RoadRules& road, const ShapePaint& shape, Transparency ability, Type action) {
    if (shape.brush.IsNone())
        return ShapeWay::None;
    const bool whole = shape.hasEdge || shape.isSoft || shape.flatFill || !road.cutsPictures ||
                       (shape.clearFill && (road.asksAsOpen || ability != Transparency::Alpha));
    const ShapeWay::Paint picture = whole ? ShapeWay::Picture : ShapeWay::Colours;
    if (action & Raster)
        return picture;
    if (!(action & Bands) || shape.brush.GetFill()->IsSolid())
        return ShapeWay::Own;
    // Which are opaque, and overlap
    return shape.clearFill || shape.changesBands ? picture : ShapeWay::Bands;
}

void FindLine(ShapeWay& way, const RoadRules& road, const ShapePaint& shape, Transparency ability,
              const AskDevice& ask, Type action) {
    if (shape.pen.IsNone())
        return;
    const CLineStyle& style = *shape.pen.GetLineStyle();
    way.line                = ShapeWay::Own;
    way.path                = action & (LineAsPolygons | Raster) ? ShapeWay::AsOutline
                              : action & EndsAsPolygons          ? ShapeWay::EndsApart
                                                                 : ShapeWay::AsLine;
    if (!(action & Raster))
        return;
    if (road.asksAsOpen) {
        if ((road.clearLinesAsPicture && shape.isSoft) || IsClearLineAPicture(road, shape, ability))
            way.line = ShapeWay::Picture, way.path = ShapeWay::AsLine;
        else if (shape.flatLine ||
                 (IsPaintedIntoBitmap(style) && (shape.clearLine || !VariesInWidthAlone(style))) ||
                 (road.chainsAsPicture && IsLaidByPoints(style)))
            way.line = ShapeWay::Picture;
    } else {
        const CGDIPen plain(nullptr, nullptr, &style);
        way.line = shape.flatLine || (shape.clearLine && ability != Transparency::Alpha) ||
                           !road.cutsPictures || ask(*CGDIBrush::GetNull(), plain) & Raster
                       ? ShapeWay::Picture
                       : ShapeWay::Colours;
    }
}

} // namespace

ShapePaint DescribePaint(const RenderTreeDevice& device, const CGDIBrush& brush, const CGDIPen& pen) {
    const auto isFlattened = [&](const CAttributeBundle& paint) {
        return paint.GetBlendMode() != Fill::Normal && !device.BlendsPictures(paint.GetBlendMode());
    };
    const auto isClear = [](const CAttributeBundle& paint) {
        const CFill& fill = *paint.GetFill();
        return fill.IsBlank() || fill.GetBlendMode() != Fill::Normal || fill.HasAlphaChannel() ||
               !paint.GetTransparency()->IsNone();
    };
    const CFill& fill = *brush.GetFill();
    return {.brush        = brush,
            .pen          = pen,
            .clearFill    = isClear(brush),
            .clearLine    = isClear(pen),
            .flatFill     = isFlattened(brush),
            .flatLine     = isFlattened(pen),
            .changesBands = fill.GetShade() != 0 || fill.GetReColour(),
            .hasEdge      = !brush.IsNone() && brush.HasEdge()};
}

bool BlendsWithEdge(Fill::BlendMode mode, const CLineStyle* edge) {
    if (mode == Fill::Normal)
        return false;
    const BrushEdge stroke(edge);
    return stroke && !stroke.IsInk();
}

std::optional<Fill::BlendMode> FindBlendMode(const TreeNode& node) {
    if (const auto* const group = dynamic_cast<const TreeNodeTransparencyGroup*>(&node);
        group && (group->GetOptions().blendMode != Fill::Normal || !group->GetOptions().SeesBackdrop()))
        return group->GetOptions().SeesBackdrop() && group->TreeNodeGroup::UsesBlendModes()
                   ? std::nullopt
                   : std::optional(group->GetOptions().blendMode);
    if (const TreeNodeGraphic* const shape = node.AsGraphic()) {
        const CGDIBrush& brush = *shape->GetBrush();
        const CGDIPen&   pen   = *shape->GetPen();
        const bool       both  = !brush.IsNone() && !pen.IsNone();
        const auto mode = (brush.IsNone() ? pen : static_cast<const CAttributeBundle&>(brush)).GetBlendMode();
        const bool objects = // of a chain, which may have paint of their own
            !pen.IsNone() && pen.GetBlendMode() != Fill::Normal && IsLaidByPoints(*pen.GetLineStyle());
        return (both && pen.GetBlendMode() != mode) || objects ||
                       (!brush.IsNone() && BlendsWithEdge(mode, brush.GetEdge()))
                   ? std::nullopt
                   : std::optional(mode);
    }
    if (dynamic_cast<const TreeNodeTiledFrame*>(&node)) // whose brush may have a mode, which does not count
        return Fill::Normal;
    if (const TreeNodeBitmap* const picture = node.AsBitmap()) {
        const CGDIBrush& brush = *picture->GetBrush();
        return BlendsWithEdge(brush.GetBlendMode(), brush.GetEdge()) ? std::nullopt
                                                                     : std::optional(brush.GetBlendMode());
    }
    const TreeNodeGroup* const group = node.AsGroup();
    if (!group || !group->UsesBlendModes())
        return Fill::Normal;
    const TreeNode* const first = group->GetFirstChild();
    for (const TreeNode* child = first; child; child = child->GetNext())
        if (const auto mode = FindBlendMode(*child); mode != Fill::Normal)
            return first->GetNext() ? std::nullopt : mode; // several would blend with each other, too
    return Fill::Normal;
}

ShapeWay FindShapeWay(const RoadRules& road, const ShapePaint& shape, Transparency ability,
                      const AskDevice& ask) {
    const bool soft = shape.hasEdge || shape.isSoft;
    const Type both = soft ? Type(Raster) : ask(shape.brush, shape.pen);
    ShapeWay   way{shape.brush.IsNone() ? ShapeWay::None : ShapeWay::Own,
                 shape.pen.IsNone() ? ShapeWay::None : ShapeWay::Own};
    if (both == Native)
        return way;

    // Where each part blends with the page for itself, no picture of both can.
    const bool blendApart =
        road.asksAsOpen && ability == Transparency::Alpha && !shape.brush.IsNone() && !shape.pen.IsNone() &&
        (shape.brush.GetBlendMode() != Fill::Normal || shape.pen.GetBlendMode() != Fill::Normal);
    way.parts = ShapeWay::InOne;
    if ((soft && (road.clearPartsInOne || road.takesOtherAlong) && !blendApart) ||
        (both & Raster && !road.cutsPictures && road.takesOtherAlong) ||
        (road.asksAsOpen && IsFlattenedInOne(shape, ability)) ||
        (road.clearPartsInOne && shape.clearFill && !shape.pen.IsNone() && !blendApart &&
         IsClearLineAPicture(road, shape, ability)))
        return way;

    Type fill = both, line = both;
    if (both & Raster) { // which part is it?
        if (!soft && !shape.brush.IsNone() && !shape.pen.IsNone())
            fill = ask(shape.brush, *CGDIPen::GetNull());
        if (!shape.isSoft && !shape.pen.IsNone() && (shape.hasEdge || !shape.brush.IsNone()))
            line = ask(*CGDIBrush::GetNull(), shape.pen);
    }
    way.fill = FindFill(road, shape, ability, fill);
    FindLine(way, road, shape, ability, ask, line);
    if (!road.takesOtherAlong || (way.fill != ShapeWay::Picture && way.line != ShapeWay::Picture))
        way.parts = ShapeWay::Apart;
    return way;
}

PictureWay FindPictureWay(const RoadRules& road, bool blends, bool reaches, Transparency ability) {
    if (ability == Transparency::Alpha && !blends)
        return {};
    const bool masks = ability == Transparency::Mask || (road.masksLines && ability == Transparency::Strip);
    if (masks && (road.masksShapes || (road.masksLines && reaches)))
        return {true, PictureWay::Mask};
    return {true, reaches || (road.masksLines && ability == Transparency::Alpha) ? PictureWay::Whole
                                                                                 : PictureWay::Shape};
}

} // namespace TovixGDI
