// Shapes and text, in as few pieces as the device allows

#include "src/attributes/FineLine.h"
#include "src/colour/DrawMode.h"
#include "src/fills/gradients/FillGradient.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/lines/OutlineLineVisitor.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/text/EnlargedText.h"
#include "src/text/TextLayout.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace TovixGDI {

namespace {

// Nothing is erased from paper, and what can be erased goes to the device in one piece.
template <class Paint>
bool ErasesAtMost(const Paint& paint) {
    return paint.IsNone() || paint.GetBlendMode() == Fill::Erase;
}

} // namespace

// One shape of a node: its text, else its curve, else its polygons. A copy borrows what the original holds.
struct DeviceRenderTreeVisitor::GraphicOutputContext {
    const TreeNodeGraphic* node;
    const TreeNodeGraphic* drawn = node; // whose transform and paint hold: that of small letters is enlarged
    RenderTargetFillMode::Type fillMode = node->GetState().fillMode;

    const TreeNodeText* text     = nullptr;
    const T2DPolyCurve* curve    = nullptr;
    const CPoint*       points   = nullptr;
    const int*          counts   = nullptr;
    int                 polygons = 0;
    bool                closed   = false;

    ShapeWay way{};
    bool     distortLineStyles = false, distorted = false;

    std::shared_ptr<const T2DPolyPolygon> own{};
    std::optional<T2DPolyPolygon>         area{}; // of an open path that is bent: its closing line bends too

    T2DPolyPolygon GetPolygons() const {
        return {T2DArrayPoint(points, std::reduce(counts, counts + polygons)), {counts, counts + polygons}};
    }

    void Take(T2DPolyPolygon shape) {
        own      = std::make_shared<T2DPolyPolygon>(std::move(shape));
        curve    = nullptr;
        points   = own->points.data();
        counts   = own->counts.data();
        polygons = int(own->counts.size());
    }

    void TakeArea() {
        if (area) {
            Take(*std::exchange(area, std::nullopt));
            closed = true;
        }
    }
};

// ---- The visits

void DeviceRenderTreeVisitor::VisitPolyPolygon(const TreeNodeGraphic* node, const CPoint* points,
                                               const int* counts, int polygons, bool closed) {
    GraphicOutputContext shape{
        .node = node, .points = points, .counts = counts, .polygons = polygons, .closed = closed};
    VisitShape(shape);
}

void DeviceRenderTreeVisitor::VisitPolyCurve(const TreeNodeGraphic* node, const T2DPolyCurve* curve) {
    GraphicOutputContext shape{.node = node, .curve = curve, .closed = curve->IsClosed()};
    VisitShape(shape);
}

void DeviceRenderTreeVisitor::VisitEllipse(const TreeNodeEllipse* node) {
    T2DLtGeneral toPage;
    const auto   fine = node->GetFine(rasterScale, toPage);
    if (!fine)
        return VisitGeometry(node);
    T2DPolyCurve curve;
    fine->GetCurve(&curve.curves.emplace_back());
    GraphicOutputContext shape{.node = node, .drawn = fine.get(), .curve = &curve, .closed = true};
    VisitShape(shape);
}

void DeviceRenderTreeVisitor::VisitText(const TreeNodeText* node) {
    GraphicOutputContext shape{
        .node = node, .fillMode = RenderTargetFillMode::Winding, .text = node, .closed = true};
    device->SetDrawingText(true);
    const AtScopeEnd ended([&] { device->SetDrawingText(false); });
    VisitShape(shape);
}

void DeviceRenderTreeVisitor::VisitShape(GraphicOutputContext& shape) {
    const TreeNodeGraphic& node = *shape.node;
    if (IsAborting() || rasterised == &node)
        return;
    device->SetWorldTransform(shape.drawn->GetTransform());
    const CGDIBrush& brush  = *shape.drawn->GetBrush();
    const CGDIPen&   pen    = *shape.drawn->GetPen();
    ShapePaint       paint  = DescribePaint(*device, brush, pen);
    const auto       varies = [](const CAttributeBundle& attribute) {
        return attribute.GetFill()->GetType() > Fill::Solid ||
               attribute.GetTransparency()->GetType() > Fill::Solid;
    };
    paint.isSoft = (varies(brush) || varies(pen)) && std::ranges::any_of(distortions, [](auto* around) {
                       return around->GetDistortion()->IsDistortFills();
                   });
    shape.way    = FindShapeWay(GetRulesOfPages(device->CutsPictures()), paint, settings->GetTransparency(),
                                [&](const CGDIBrush& inside, const CGDIPen& outline) {
        return device->GetPenBrushAction(&inside, &outline, shape.closed, shape.text);
    });
    if (shape.way.parts == ShapeWay::InOne) {
        OutputGraphicAsRaster(shape);
        return;
    }
    if (const TreeNodeText* const text = shape.text) {
        device->CheckFontWarnings(text->GetFont());
        OutputText(shape, device->SupportsText(text->GetFont(), text->GetText(), text->GetGlyphs(),
                                               node.GetTransform()));
    } else {
        OutputGraphic(shape);
    }
    OnVisitNode(&node, unitsOfANode);
}

void DeviceRenderTreeVisitor::OutputText(GraphicOutputContext& shape, bool supported) {
    const ShapeWay& way         = shape.way;
    const bool      mayStayText = !HasDistortions() && !shape.node->GetState().drawTextAsVector &&
                             std::max(way.fill, way.line) <= ShapeWay::Own && way.path == ShapeWay::AsLine;
    const auto outputAsText = [&] {
        way.parts == ShapeWay::Apart ? OutputPenAndFill(shape)
                                     : DrawGeometry(shape, shape.drawn->GetBrush(), shape.drawn->GetPen());
    };
    if (supported && mayStayText)
        return outputAsText();
    const bool turned = EnlargedText::IsTurned(*shape.text->GetFont());
    if (!turned && !EnlargedText::IsNeededFor(*shape.text->GetFont()))
        return OutputTextAsCurves(*shape.text, *shape.text, way);

    const EnlargedText enlarged(shape.text->GetRun(), *shape.text->GetFont());
    const T2DLtGeneral toPage = enlarged.toPlace + shape.node->GetTransform();
    TreeNodeText large({enlarged.Enlarge(*shape.node->GetBrush()), enlarged.Enlarge(*shape.node->GetPen())},
                       shape.text->GetText(), shape.text->GetGlyphs(),
                       Kernel::MakePtr<CGDIFont>(enlarged.font), {}, enlarged.advances, shape.text->IsAnsi());
    large.SetTransform(&toPage);
    device->SetWorldTransform(toPage);
    if (turned && mayStayText) {
        device->CheckFontWarnings(large.GetFont());
        if (device->SupportsText(large.GetFont(), large.GetText(), large.GetGlyphs(), toPage)) {
            shape.drawn = shape.text = &large;
            return outputAsText();
        }
    }
    OutputTextAsCurves(*shape.text, large, way);
}

void DeviceRenderTreeVisitor::OutputTextAsCurves(const TreeNodeText& node, const TreeNodeText& drawn,
                                                 const ShapeWay& way) {
    const auto output = [&](const T2DPolyCurve& curve, const TreeNodeGraphic& paint) {
        GraphicOutputContext outline{.node     = &node,
                                     .drawn    = &paint,
                                     .fillMode = RenderTargetFillMode::Winding,
                                     .curve    = &curve,
                                     .closed   = true,
                                     .way      = way};
        if (!curve.IsEmpty() && !IsAborting() && rasterised != &node)
            OutputGraphic(outline);
    };
    if (drawn.GetPen()->IsNone()) // translucent letters would be darker where they meet
        return output(GetTextCurve(drawn.GetRun(), *drawn.GetFont()), drawn);
    const auto pieces    = drawn.GetCurves(nullptr);
    const auto outputAll = [&](const TreeNodeGraphic& paint) {
        for (const auto& piece : pieces->curves)
            output(*piece, paint);
    };
    if (!drawn.GetPen()->IsDrawnBeforeFill() || drawn.GetBrush()->IsNone())
        return outputAll(drawn);
    // The line lies behind all of them, or it would cover the one before.
    for (const TreeNodeGraphic::Paint& paint :
         {TreeNodeGraphic::Paint{.pen = drawn.GetPen()}, TreeNodeGraphic::Paint{.brush = drawn.GetBrush()}}) {
        TreeNodePolyPolygon part(paint, {}, {}, true);
        part.SetTransform(&drawn.GetTransform());
        outputAll(part);
    }
}

void DeviceRenderTreeVisitor::OutputGraphic(GraphicOutputContext& shape) {
    if (HasDistortions())
        InFineUnits(shape, [&](GraphicOutputContext& fine) { OutputGraphicInUnits(fine); });
    else
        OutputGraphicInUnits(shape);
}

void DeviceRenderTreeVisitor::OutputGraphicInUnits(GraphicOutputContext& shape) {
    shape.distortLineStyles = IsDistortLineStyles();
    if (shape.distortLineStyles ||
        (shape.curve &&
         IsWiderThanBends(*shape.drawn->GetPen(), shape.curve->curves, shape.drawn->GetTransform()))) {
        shape.way.path  = ShapeWay::AsOutline;
        shape.way.parts = ShapeWay::Apart;
    }
    if (shape.curve && !device->SupportsPolyCurve(shape.curve))
        Flatten(shape);
    if (!shape.distortLineStyles)
        DistortGeometry(shape);

    if (shape.area || shape.way.parts == ShapeWay::Apart)
        OutputPenAndFill(shape);
    else
        DrawGeometry(shape, shape.drawn->GetBrush(), shape.drawn->GetPen());
}

// The device cuts the bitmap to a shape that is all of its node and that nothing reaches beyond.
void DeviceRenderTreeVisitor::OutputGraphicAsRaster(GraphicOutputContext& shape) {
    const TreeNodeGraphic* const node = shape.node;
    rasterised                        = node;
    if ((!node->GetBrush()->HasEdge() && ShowsNothing(*node->GetBrush(), *node->GetPen())) ||
        (ErasesAtMost(*node->GetBrush()) && ErasesAtMost(*node->GetPen()))) {
        OnVisitNode(node, unitsOfANode);
        return;
    }
    const bool whole = !dynamic_cast<const TreeNodeText*>(node) &&
                       !dynamic_cast<const TreeNodeOutline*>(node) &&
                       !dynamic_cast<const TreeNodePolyPolyCurve*>(node);
    const bool reaches = !node->GetPen()->IsNone() || node->GetBrush()->HasEdge();
    bool       pushed  = false;
    if (whole && GetPictureWay(reaches, node->UsesBlendModes()).cut == PictureWay::Shape) {
        DistortGeometry(shape);
        shape.TakeArea();
        pushed = PushGeometryClip(shape);
    }
    InClip(pushed, [&] { OutputAsRaster(node, pushed); });
}

// ---- The geometry

void DeviceRenderTreeVisitor::Flatten(GraphicOutputContext& shape) const {
    if (!shape.curve)
        return;
    T2DPolyPolygon flat;
    ExpandCurves(&flat, shape.curve, shape.drawn, shape.drawn->GetPen()->GetLineStyle()->GetWidth());
    shape.Take(std::move(flat));
}

void DeviceRenderTreeVisitor::DistortGeometry(GraphicOutputContext& shape) const {
    if (!HasDistortions() || std::exchange(shape.distorted, true))
        return;
    Flatten(shape);
    T2DPolyPolygon bent = shape.GetPolygons();
    if (!shape.closed && !shape.drawn->GetBrush()->IsNone())
        DistortPolyPolygon(shape.area.emplace(bent.points, bent.counts, true), shape.drawn, false);
    DistortPolyPolygon(bent, shape.drawn, false);
    shape.Take(std::move(bent));
}

void DeviceRenderTreeVisitor::DrawGeometry(const GraphicOutputContext& shape, const CGDIBrush* brush,
                                           const CGDIPen* pen) {
    if (IsAborting())
        return;
    device->SetPolyFillMode(shape.fillMode);
    device->SetBrush(brush);
    device->SetPen(pen);
    if (const TreeNodeText* const text = shape.text) {
        if (!device->DrawTextW(text->GetFont(), text->GetPosition(), text->GetText(), text->GetGlyphs(),
                               text->GetWidths(), text->IsAnsi()))
            Fail(OutputError::TextRefused);
    } else if (shape.curve) {
        if (!device->DrawPolyCurve(shape.curve))
            Fail(OutputError::CurveRefused);
    } else if (!device->DrawPolyPolygon(shape.points, shape.counts, shape.polygons, shape.closed)) {
        Fail(shape.distorted ? OutputError::BentShapeRefused : OutputError::PolygonRefused);
    }
}

bool DeviceRenderTreeVisitor::PushGeometryClip(const GraphicOutputContext& shape) {
    device->SetPolyFillMode(shape.fillMode);
    return shape.curve ? device->PushPolyCurveClip(shape.curve)
                       : device->PushPolyPolygonClip(shape.points, shape.counts, shape.polygons);
}

void DeviceRenderTreeVisitor::DrawFilledPolyPolygon(const T2DPolyPolygon& polygons, const CGDIBrush* brush,
                                                    RenderTargetFillMode::Type fillMode) {
    if (polygons.IsEmpty() || IsAborting())
        return;
    device->SetPolyFillMode(fillMode);
    device->SetBrush(brush);
    device->SetNullPen();
    if (!device->DrawPolyPolygon(polygons.points.data(), polygons.counts.data(), int(polygons.counts.size()),
                                 true))
        Fail(OutputError::FillRefused);
}

// ---- Fill and line apart

void DeviceRenderTreeVisitor::OutputPenAndFill(GraphicOutputContext& shape) {
    const CGDIPen* const pen    = shape.drawn->GetPen();
    const auto           stroke = [&] {
        if (pen->IsNone() || rasterised == shape.node)
            return;
        if (shape.way.path != ShapeWay::AsLine)
            OutputStroke(shape);
        else
            DrawGeometry(shape, CGDIBrush::GetNull(), pen);
    };
    if (pen->IsDrawnBeforeFill())
        stroke();
    if (!shape.drawn->GetBrush()->IsNone())
        OutputFill(shape);
    if (!pen->IsDrawnBeforeFill())
        stroke();
}

// On a copy: the line starts from the path as it was.
void DeviceRenderTreeVisitor::OutputFill(GraphicOutputContext shape) {
    DistortGeometry(shape);
    shape.TakeArea();
    if (shape.way.fill == ShapeWay::Colours)
        OutputFillAsPicture(shape);
    else if (shape.way.fill == ShapeWay::Bands)
        OutputFillAsBands(shape);
    else
        DrawGeometry(shape, shape.drawn->GetBrush(), CGDIPen::GetNull());
}

// One for each raster pixel of the way, but no more than there are levels between the stops
int DeviceRenderTreeVisitor::GetFillBandCount(const TreeNodeGraphic& node) const {
    const CFill& fill = *node.GetBrush()->GetFill();
    const CRect  box  = node.TransformDeviceRect(rasterScale, node.GetDeviceBBox());
    const double way =
        std::hypot(box.Width(), box.Height()) * (fill.GetFillType() == Fill::Conical ? 3.14 : 1);

    const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill);
    const double      stops    = gradient ? gradient->GetColourIntPairs().size() : 2;
    return std::max(RoundHalfEven(std::min(way, (stops - 1) * 256)), 2);
}

void DeviceRenderTreeVisitor::OutputFillAsBands(GraphicOutputContext& shape) {
    const TreeNodeGraphic& node      = *shape.node;
    const bool             cmyk      = IsCMYK(&node);
    const auto             transform = cmyk ? device->GetDocCmykTransform() : device->GetDocRgbTransform();
    const CRect            bounds    = shape.curve ? shape.curve->GetBBox() : shape.GetPolygons().GetBBox();
    if (bounds.IsRectEmpty())
        return;

    const CDrawMode* const mode = device->GetDrawMode(); // others change the colours of the bands

    T2DOutline         bands;
    BandColours        colours;
    const CFill&       fill   = *shape.drawn->GetBrush()->GetFill();
    const auto         placed = PlaceStopsOfPage(fill);
    const T2DLtGeneral toPage = shape.drawn->GetTransform();
    const T2DLtGeneral toPlace =
        MakeBands(placed ? *placed : fill, &bands, colours, {nullptr, bounds, GetFillBandCount(node), cmyk},
                  {.colourTransform = transform.get(), .drawMode = IsPlate(mode) ? mode : nullptr}, toPage);
    if (colours.empty()) {
        OutputGraphicAsRaster(shape);
        return;
    }
    device->CheckPaintWarnings(node.GetBrush(), nullptr);

    const bool pushed = PushGeometryClip(shape);
    if (!pushed) {
        Flatten(shape);
        T2DPolyPolygon outline = shape.GetPolygons();
        outline.Transform(toPlace.GetInverse());
        for (T2DOutline::Item& band : bands.items)
            if (!T2DShapeMan::Intersect(band.polygons, T2DFill::EvenOdd, outline, GetFillRule(shape.fillMode),
                                        &band.polygons))
                band.polygons.RemoveAll();
    }
    InClip(pushed, [&] {
        device->SetWorldTransform(toPlace + toPage);
        ForEachBand(bands, colours, [&](const T2DPolyPolygon& band, const CGDIBrush& brush) {
            DrawFilledPolyPolygon(band, &brush, RenderTargetFillMode::Alternate);
            return !IsAborting();
        });
        device->SetWorldTransform(toPage);
    });
}

void DeviceRenderTreeVisitor::OutputFillAsPicture(GraphicOutputContext& shape) {
    const CRect box    = shape.curve ? shape.curve->GetBBox() : shape.GetPolygons().GetBBox();
    const bool  pushed = PushGeometryClip(shape);
    if (pushed)
        InClip(pushed, [&] { OutputPicture(shape, *shape.drawn->GetBrush(), box); });
    else
        OutputGraphicAsRaster(shape);
}

// Of the paint alone, over the box and a little more: the clip that the device has gives it its edges.
void DeviceRenderTreeVisitor::OutputPicture(const GraphicOutputContext& shape, const CGDIBrush& paint,
                                            const CRect& box) {
    constexpr int       rim     = 2; // pixels
    const T2DLtGeneral& toPage  = shape.drawn->GetTransform();
    const T2DLtGeneral  toPaint = (toPage + rasterScale).GetInverse();
    CRect               area    = (toPage + rasterScale).ApplyToMaxRect(box);
    if (const CRect shown = device->GetShownArea(); !shown.IsRectEmpty())
        area.IntersectRect(area, rasterScale.ApplyToMaxRect(shown));
    if (const TreeNodeGroup* const around = shape.node->GetParent())
        area = around->ApproximateClip(area, rasterScale, 1);
    if (area.IsRectEmpty() || !toPage.HasInverse())
        return;

    CRect beyond = area;
    beyond.InflateRect(rim, rim);
    const auto alone = Kernel::MakePtr<RenderTree>();
    alone->BeginTree();
    alone->SetViewTransform(rasterScale);
    alone->SetDeviceRect(beyond);
    auto* const ground = alone->MakeNode<TreeNodeRectangle>(
        TreeNodeGraphic::Paint{.brush = Kernel::MakePtr<CGDIBrush>(paint.GetFill(), paint.GetTransparency())},
        toPaint.ApplyToMaxRect(beyond));
    ground->SetTransform(&toPage);
    ground->SetDeviceBBox(beyond);
    TreeNode* const nodes[] = {ground};
    alone->GetRoot()->SetChildren(nodes);

    const AtScopeEnd count([&, outer = std::exchange(progress, nullptr)] {
        progress = outer;
        device->SetWorldTransform(toPage);
    });
    OutputAsRaster(ground, area, true);
}

// On whole units that can be seen, the polygons of a line would lose some of its width.
void DeviceRenderTreeVisitor::OutputStroke(const GraphicOutputContext& shape) {
    InFineUnits(shape, [&](GraphicOutputContext& fine) { OutputStrokeInUnits(fine); });
}

// Where whole units can be seen, or turn the line, in finer ones
template <class Output>
void DeviceRenderTreeVisitor::InFineUnits(GraphicOutputContext shape, Output output) {
    const T2DLtGeneral given = shape.drawn->GetTransform();
    const bool         turned =
        shape.curve && TurnsShortPieces(shape.drawn->GetPen(), *shape.curve, GetAccuracy(shape.drawn, 0.25));
    if (!(AreUnitsVisible(given + rasterScale) || turned) ||
        !FitsFineUnits(shape.curve ? shape.curve->GetApproxBBox() : shape.GetPolygons().GetBBox()))
        return output(shape);

    const T2DLtScale   toFine(FineLine::perUnit);
    const T2DLtGeneral toPage = toFine.GetInverse() + given;
    T2DPolyCurve       curve;
    if (shape.curve) {
        curve = *shape.curve;
        curve.Transform(toFine);
        shape.curve = &curve;
    } else {
        T2DPolyPolygon polygons = shape.GetPolygons();
        polygons.Transform(toFine);
        shape.Take(std::move(polygons));
    }
    TreeNodePolyPolygon fine({.brush = shape.drawn->GetBrush()->GetTransformed(toFine, true),
                              .pen   = InUnits(*shape.drawn->GetPen(), toFine)},
                             {}, {}, shape.closed);
    fine.SetTransform(&toPage);
    shape.drawn = &fine;
    device->SetWorldTransform(toPage);
    output(shape);
    device->SetWorldTransform(given);
}

void DeviceRenderTreeVisitor::OutputStrokeInUnits(GraphicOutputContext shape) {
    Flatten(shape);
    const CGDIPen&       pen   = *shape.drawn->GetPen();
    const bool           inOne = ShowsOverlaps(pen);
    const bool           body  = shape.way.path == ShapeWay::AsOutline || inOne;
    COutlineLineVisitor  outlines(!body, !body, true);
    const T2DPolyPolygon path   = shape.GetPolygons();
    const T2DLtGeneral&  toPage = shape.drawn->GetTransform();
    if (const CRect shown = device->GetShownArea();
        !shown.IsRectEmpty() && !HasDistortions() && toPage.HasInverse())
        outlines.SetVisibleArea(toPage.GetInverse().ApplyToMaxRect(shown));
    pen.GetLineStyle()->Generate(path.points, path.counts, shape.closed, &outlines,
                                 GetAccuracy(shape.drawn, 1));
    outlines.Flush();

    const CGDIBrush paint(pen.GetFill(), pen.GetTransparency());
    if (VariesInWidthAlone(*pen.GetLineStyle()))
        return DrawLineStylePolygon(shape,
                                    GetPressureOutline(*pen.GetLineStyle(), toPage + rasterScale, path.points,
                                                       path.counts, shape.closed,
                                                       GetAccuracy(shape.drawn, 1)),
                                    &paint, RenderTargetFillMode::Winding);
    if (inOne) {
        T2DPolyPolygon all       = outlines.GetOutline();
        const int      clockwise = T2DShapeMan::RunsClockwise(all);
        for (const T2DOutline::Item& end : outlines.GetEnds().items) {
            T2DPolyPolygon part = end.polygons;
            part.Orient(clockwise);
            all += part;
        }
        DrawLineStylePolygon(shape, all, &paint, RenderTargetFillMode::Winding);
        return;
    }
    if (body)
        DrawLineStylePolygon(shape, outlines.GetOutline(), &paint, RenderTargetFillMode::Winding);
    else
        DrawGeometry(shape, CGDIBrush::GetNull(), &pen);
    for (const T2DOutline::Item& end : outlines.GetEnds().items)
        DrawLineStylePolygon(shape, end.polygons, &paint, RenderTargetFillMode::Alternate);
}

void DeviceRenderTreeVisitor::DrawLineStylePolygon(const GraphicOutputContext& shape,
                                                   const T2DPolyPolygon& polygons, const CGDIBrush* paint,
                                                   RenderTargetFillMode::Type fillMode) {
    T2DPolyPolygon bent;
    if (shape.distortLineStyles)
        DistortPolyPolygon(bent = polygons, shape.drawn, true);
    const T2DPolyPolygon& line = shape.distortLineStyles ? bent : polygons;
    if (shape.way.line != ShapeWay::Colours)
        return DrawFilledPolyPolygon(line, paint, fillMode);
    if (line.IsEmpty())
        return;
    device->SetPolyFillMode(fillMode);
    if (device->PushPolyPolygonClip(line))
        InClip(true, [&] { OutputPicture(shape, *paint, line.GetBBox()); });
    else
        Fail(OutputError::FillRefused);
}

} // namespace TovixGDI
