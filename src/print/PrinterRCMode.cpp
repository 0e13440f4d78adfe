// What every pass knows of a drawing call, and the passes that print nothing

#include "src/print/PrinterRCMode.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/winmetafile/MetaFileWalkers.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// All four comparisons are strict, so a rectangle that shares an edge with the outer one, or
// equals it, is not inside: left 0 in an outer rectangle from 0 to 100 fails, left 1 passes.
bool LiesStrictlyInside(const CRect& inner, const CRect& outer) {
    return outer.left < inner.left && outer.right > inner.right && outer.top < inner.top &&
           outer.bottom > inner.bottom;
}

// The width is made a double before the product, since 50,000 by 50,000 units would already
// overflow an int.
double CountUnits(const CRect& rect) { return double(rect.Width()) * rect.Height(); }

// The divisions are whole-numbered, so each side is cut down to full thousands: 1999 by 3000
// counts as 3, and anything under 1000 on a side counts as 0.
double CountSquares(const CRect& rect) { return double(rect.Width() / 1000) * (rect.Height() / 1000); }

} // namespace

// ---- The page

// An area swallows the earlier ones inside it, and passes to a next object that lies inside it. Lines that
// follow each other share one where their boxes overlap.
void PrintedPage::ListAreas(bool merge) {
    areas.clear();
    // The grid is thrown away with the areas, which makes OverlapsEarlier build it again from the
    // rectangles as they are now.
    cells.clear();
    heldPixels         = 0;
    bool hasLinesAbove = false; // and nothing on them
    for (int number = 0; number < int(objects.size()); ++number) {
        Object& object = objects[number];
        object.area    = -1;
        if (object.rect.IsRectEmpty())
            continue;
        // This stands after the test for an empty rectangle and before the one for Plain: an empty
        // object does not interrupt a run of lines, but a plain one ends it. When follows is true,
        // the previous line area is still at the back of the list, so areas.back() exists.
        const bool follows = std::exchange(hasLinesAbove, object.lines && object.need == PrintNeed::Area);
        if (object.need == PrintNeed::Plain)
            continue;
        if (hasLinesAbove) {
            CRect all = object.rect;
            if (follows)
                all.UnionRect(all, areas.back().rect);
            // Lines are joined when the common box is no larger than both boxes together. With 100
            // by 10 at 0 and at 50, the union is 1500 against 2000, so they share an area; with
            // the second at 200 it is 3000, and a new area starts. The joined area keeps the first
            // line of the run and is owned by the latest.
            if (follows && CountUnits(all) <= CountUnits(areas.back().rect) + CountUnits(object.rect))
                areas.back() = {all, number, true, areas.back().firstLine};
            else
                areas.push_back({object.rect, number, false, number});
            continue;
        }
        // The number of erased areas becomes the flag of the new area: true if it has replaced at
        // least one.
        const bool swallows = merge && std::erase_if(areas, [&](const Area& area) {
                                  return LiesStrictlyInside(area.rect, object.rect);
                              });
        // If object 4 has an area from 0 to 100 and object 5 lies from 20 to 80 within it, the
        // rectangle stays and 5 becomes the owner, so the place is flattened once, with both.
        // Areas of lines, whose firstLine is 0 or more, are not taken over.
        if (merge && !areas.empty() && areas.back().owner == number - 1 && areas.back().firstLine < 0 &&
            LiesStrictlyInside(object.rect, areas.back().rect))
            areas.back() = {areas.back().rect, number, true};
        else
            areas.push_back({object.rect, number, swallows});
    }
    // The indices are handed out last because erasing shifts the areas behind. Objects whose area
    // was swallowed, joined or passed on keep the -1 from above.
    for (size_t i = 0; i < areas.size(); ++i)
        objects[areas[i].owner].area = int(i);
}

// Gives a half-open range of grid cells. A right edge on that of the bounds works out as
// cellsASide, is clamped to the last cell, and the 1 added afterwards makes the range include it.
// The product is taken in 64 bits, as a distance times cellsASide may not fit an int.
CRect PrintedPage::GetCells(const CRect& rect) const {
    const auto cell = [](int at, int first, int length) {
        return int(std::clamp<int64_t>((int64_t(at) - first) * cellsASide / length, 0, cellsASide - 1));
    };
    if (rect.IsRectEmpty())
        return {};
    return {cell(rect.left, bounds.left, bounds.Width()), cell(rect.top, bounds.top, bounds.Height()),
            cell(rect.right, bounds.left, bounds.Width()) + 1,
            cell(rect.bottom, bounds.top, bounds.Height()) + 1};
}

// Finds out whether an object with a lower number, plain ones included, lies under this one. The
// grid only narrows down the candidates: sharing a cell is not yet an overlap, so the rectangles
// are compared as well.
bool PrintedPage::OverlapsEarlier(int number) {
    // Visits the cells under a rectangle and stops at the first for which the test answers true.
    // The filling loop below therefore has to answer false, or an object would be entered in its
    // first cell only.
    const auto anyCell = [&](const CRect& rect, auto test) {
        const CRect range = GetCells(rect);
        for (int y = range.top; y < range.bottom; ++y)
            for (int x = range.left; x < range.right; ++x)
                if (test(cells[y * cellsASide + x]))
                    return true;
        return false;
    };
    if (cells.empty()) {
        cells.resize(cellsASide * cellsASide);
        bounds = {};
        for (const Object& object : objects)
            bounds.UnionRect(bounds, object.rect);
        // Objects are entered in rising order, which leaves each cell sorted; the lower_bound
        // below depends on that to stop before the object itself and the later ones.
        for (int i = 0; i < int(objects.size()); ++i)
            anyCell(objects[i].rect, [&](std::vector<int>& cell) { return cell.push_back(i), false; });
    }
    const CRect& rect = objects[number].rect;
    return anyCell(rect, [&](const std::vector<int>& cell) {
        return std::any_of(cell.begin(), std::ranges::lower_bound(cell, number),
                           [&](int earlier) { return Overlap(objects[earlier].rect, rect); });
    });
}

// Area is flattened in any case and Plain in none. Between them the ground decides: OverPaper is
// flattened if something earlier lies beneath, and Keyed likewise, but only when whole areas are
// sent.
bool PrintedPage::MustFlatten(int number, bool sendsWholeAreas) {
    const PrintNeed need = objects[number].need;
    if (need == PrintNeed::Plain || (need == PrintNeed::Keyed && !sendsWholeAreas))
        return false;
    return need == PrintNeed::Area || OverlapsEarlier(number);
}

// ---- Rules that the printer's context shares with those of its areas

MetafileWay GetMetafileWay(const CRenderContext& context, const MetafileHandle& metafile) {
    if (context.ShowsPictureBoxes())
        return MetafileWay::Box;
    if (context.CurrentBrush()->IsTransparent() ||
        context.CurrentTransparencyAttributes()->IsTransparencyColourBased())
        return MetafileWay::Area;

    // Both must hold for a metafile to be played whole; otherwise its records are drawn one by
    // one.
    return context.WantsMetafilesWhole() && OnlyCovers(metafile) ? MetafileWay::Whole : MetafileWay::Records;
}

// Multiplied, all of a plate's ink covers what is there, and none of it leaves that as it is: so varnish and
// cut lines stay shapes. Null: the paint is to be blended.
static std::optional<COLORREF> GetPlainOnPlate(const CRenderContext& context, const CAttributeBundle& paint) {
    const CDrawMode* const mode = context.CurrentDrawMode();
    const CFill&           fill = *paint.GetFill();
    // The last colour is tested for null here because it is dereferenced below; a fill that is not
    // solid, or has transparency or alpha of its own, gives no single ink value either.
    if (!IsPlate(mode) || fill.GetBlendMode() != Fill::Multiply || !fill.IsSolid() || !fill.GetLastColour() ||
        !paint.GetTransparency()->IsNone() || HasAlphaOn(context, fill))
        return std::nullopt;
    const COLORREF shown =
        GetPrintedColour(*fill.GetLastColour(), {.colourTransform  = context.GetColourTransform(),
                                                 .recolour         = context.CurrentReColour(),
                                                 .drawMode         = mode,
                                                 .colourAttributes = context.CurrentColourAttributes(),
                                                 .shade            = context.CurrentShade()}) &
        0xFFFFFF;
    // Only the two extremes count as plain: 0 is full ink and 0xFFFFFF none. A tint such as
    // 0x808080 gives no value and has to be blended with what lies beneath.
    return shown == 0 || shown == 0xFFFFFF ? std::optional(shown) : std::nullopt;
}

static bool Blends(const CRenderContext& context, const CAttributeBundle& paint) {
    // The question is whether there is a value, not what it is, so full ink, which is 0, also
    // counts as not blending.
    return paint.GetBlendMode() != Fill::Normal && !GetPlainOnPlate(context, paint);
}

bool IsOnPlate(const CRenderContext& context, const CAttributeBundle& paint) {
    // An empty optional compares unequal, so paint that must be blended goes on to the tests
    // below; only paint without ink leaves here.
    if (GetPlainOnPlate(context, paint) == 0xFFFFFF)
        return false;
    const CDrawMode* const mode   = context.CurrentDrawMode();
    const CColour* const   colour = paint.GetFill()->IsSolid() ? paint.GetFill()->GetLastColour() : nullptr;
    // Without a draw mode or a single colour there is nothing to rule the paint out, so the answer
    // is true. A recolour takes the place of the fill's own colour.
    return !mode || !colour ||
           CanDrawShaded(*mode, context.CurrentReColour() ? *context.CurrentReColour() : *colour,
                         GetShadeOfFullInk(context.CurrentColourAttributes(), context.CurrentShade()));
}

// ---- The description of a call

bool CPrinterRCMode::IsClipTooHard() const {
    const T2DPolyPolygon* const area = context.GetClipArea();
    return context.GetDevice()->HasFeatheredClipArea() ||
           (area && !area->IsEmpty() && !context.CanClipShapes() && !area->IsRect());
}

bool CPrinterRCMode::IsOnlyLines(const PrintedCall& call) const {
    // A shape without a valid brush shows nothing but its outline, so it is treated as a line; an
    // edge would add more than lines.
    return (call.kind == PrintedCall::Line || (call.kind == PrintedCall::Shape && !context.IsValidBrush())) &&
           !context.IsValidEdge();
}

// Estimates which part of its box a call really takes up. Lines of length 5000 in a box of about
// 3000 by 4000, with block and width adding up to 100, come to 500,000 of 12,000,000, or some 4 %.
// Other calls count in full. Line and Shape calls must bring both points and counts.
double CPrinterRCMode::GetSentShare(const PrintedCall& call) const {
    if (!IsOnlyLines(call))
        return 1;
    double length = 0;
    T2DPolyPolygon(*call.points, *call.counts).ForEachPolygon([&](std::span<const CPoint> line) {
        for (size_t i = 1; i < line.size(); ++i)
            length += std::hypot(double(line[i].x) - line[i - 1].x, double(line[i].y) - line[i - 1].y);
    });
    // The block is turned from raster pixels into device pixels and then into logical units, to be
    // added to the pen width, which is logical too.
    const double block = context.GetInverseTransform().ApplyTo(lineBlock / context.GetRasterScale().GetX());
    const double sent  = length * (block + std::abs(context.LineStyle()->GetWidth()));
    return std::min(1., sent / std::max(CountUnits(GetRect(call)), 1.));
}

bool CPrinterRCMode::IsBrushTransparent() const {
    const CGDIBrush& brush = *context.CurrentBrush();
    return brush.IsTransparent() || HasAlphaOn(context, *brush.GetFill()) || HasPaperTexture() ||
           Blends(context, brush);
}

bool CPrinterRCMode::IsPenTransparent() const {
    const CGDIPen& pen     = *context.CurrentPen();
    // A style that varies in width alone is judged by the pen's transparency setting, not by
    // IsTransparent, as long as no mesh is applied.
    const bool     outline = VariesInWidthAlone(*pen.GetLineStyle()) && !context.IsMeshApplied();
    return !pen.IsNone() &&
           ((outline ? !pen.GetTransparency()->IsNone() : pen.IsTransparent()) ||
            HasAlphaOn(context, *pen.GetFill()) || HasPaperTexture() || Blends(context, pen));
}

bool CPrinterRCMode::IsTranslucent(const CBitmap& bitmap) const {
    const CColour* const recolour = context.CurrentReColour();
    return (bitmap.IsTransparent() && !bitmap.IsTransparentIndexed()) ||
           (recolour && recolour->GetAlpha() != CColour::opaque);
}

bool CPrinterRCMode::IsTranslucent(const PrintedCall& call) const {
    // The comparison with Text relies on the order of the kinds: a kind placed up to Text has the
    // pen's transparency taken into account, a later one has not.
    return (call.kind != PrintedCall::Line && IsBrushTransparent()) ||
           (call.kind <= PrintedCall::Text && IsPenTransparent()) ||
           (call.kind == PrintedCall::Picture && IsTranslucent(*call.bitmap));
}

PrintNeed CPrinterRCMode::GetBrushNeed() const {
    const CGDIBrush& brush = *context.CurrentBrush();
    const CFill&     fill  = *brush.GetFill();
    // Even transparency, the same all over, can wait for the question whether anything lies
    // beneath, and ends as OverPaper. Transparency that varies needs an Area at once.
    const bool       even  = !brush.IsTransparent() || brush.GetTransparency()->IsSolid();
    if (!even || fill.GetType() == Fill::Other || HasAlphaOn(context, fill) || Blends(context, brush) ||
        HasPaperTexture() || IsClipTooHard() || context.IsValidEdge() ||
        (context.IsMeshApplied() && !fill.IsSolid()))
        return PrintNeed::Area;
    return brush.IsTransparent() ? PrintNeed::OverPaper : PrintNeed::Plain;
}

PrintNeed CPrinterRCMode::GetPenNeed() const {
    if (!context.IsValidPen())
        return PrintNeed::Plain;
    const CFill&      fill  = *context.CurrentPen()->GetFill();
    const CLineStyle& style = *context.LineStyle();
    return IsPenTransparent() || IsClipTooHard() || style.IsStroke() || fill.GetType() == Fill::Other ||
                   (context.IsMeshApplied() && fill.GetType() == Fill::Gradient)
               ? PrintNeed::Area
               : PrintNeed::Plain;
}

PrintNeed CPrinterRCMode::GetPictureNeed(const CBitmap& bitmap) const {
    // A device context can place a bitmap only along its own axes.
    const T2DLtGeneral toDevice = context.GetCurrentTransform();
    if (toDevice.IsRotateOrShear() &&
        (std::abs(toDevice.GetShearX()) >= 1e-4 || toDevice.GetRotation().GetAngle().Get() % 9000 != 0))
        return PrintNeed::Area;
    if (context.GetRCFlag(RC_Flags::RecolourBitmaps) && context.IsValidBrush())
        return PrintNeed::Area;

    const CGDIBrush& brush = *context.CurrentBrush();
    if (HasPaperTexture() || IsClipTooHard() || context.IsValidEdge() || context.IsMeshApplied() ||
        brush.GetBlendMode() != Fill::Normal || HasAlphaOn(context, *brush.GetFill()) ||
        (brush.IsTransparent() && !brush.GetTransparency()->IsSolid()))
        return PrintNeed::Area;
    if (brush.IsTransparent() || IsTranslucent(bitmap))
        return PrintNeed::OverPaper;
    // A bitmap still transparent at this point is an indexed one, as IsTranslucent has caught the
    // others above.
    return bitmap.IsTransparent() || IsKeyed() ? PrintNeed::Keyed : PrintNeed::Plain;
}

PrintNeed CPrinterRCMode::GetNeed(const PrintedCall& call) const {
    switch (call.kind) {
    case PrintedCall::Shape: {
        // Over a line that lies beneath it, a fill is not over paper.
        const PrintNeed fill = context.IsValidBrush() ? GetBrushNeed() : PrintNeed::Plain;
        // std::max works only while the enumerators of PrintNeed rise from the least demanding to
        // the most; the listing pass relies on the same order.
        return fill != PrintNeed::Plain && context.IsDrawFirstPen() ? PrintNeed::Area
                                                                    : std::max(fill, GetPenNeed());
    }
    case PrintedCall::Line:
        return GetPenNeed();
    case PrintedCall::Text:
        return context.CurrentBrush()->GetFill()->IsSolid() ? GetBrushNeed() : PrintNeed::Area;
    case PrintedCall::Picture:
        return GetPictureNeed(*call.bitmap);
    case PrintedCall::Direct: // which no bitmap can hold, so it is sent wherever it can be
        if (IsClipTooHard() || IsBrushTransparent())
            return context.CurrentBrush()->GetTransparency()->IsSolid() ? PrintNeed::OverPaper
                                                                        : PrintNeed::Area;
        return PrintNeed::Plain;
    case PrintedCall::WholeMetafile:
        return PrintNeed::Plain;
    default:
        return PrintNeed::Area;
    }
}

CRect CPrinterRCMode::GetRect(const PrintedCall& call, bool withLine) const {
    CRect own = call.points ? call.points->GetBBox() : call.rect;
    // A call may hand over a rectangle with its sides swapped, which would otherwise count as
    // empty in unions and intersections.
    own.NormalizeRect();

    const bool hasLine     = withLine && call.points && context.IsValidPen();
    const auto measureLine = [&](const T2DArrayPoint& points, const CArray<int>& counts) {
        const CLineStyle& style = *context.LineStyle();
        TCRect            line  = style.GetBBox(points, counts, call.kind == PrintedCall::Shape);
        line |= GetPaintedBox(style, points.GetBBox(), context.GetCurrentTransform() + GetSquareScale());
        return line;
    };
    TCRect box = own;
    if (hasLine) {
        box |= measureLine(*call.points, *call.counts);
        // Where a device pixel is smaller than one logical unit, the conversion may round to 0, so
        // at least 1 is added on each side.
        const int pixel = std::max(context.GetInverseTransform().ApplyTo(1), 1); // the thinnest line has one
        box.InflateRect(pixel, pixel);
    }
    if (call.kind != PrintedCall::Line && context.IsValidEdge())
        box |= context.CurrentEdge()->GetLineStyle()->GetBBox(own);
    if (!context.IsMeshApplied())
        return box;

    // A line may be bent as a whole, or keep its width along the bent path.
    T2DPolyPolygon around(box), path = call.points ? T2DPolyPolygon(*call.points, *call.counts) : own;
    context.ApplyMeshStack(&around.points, &around.counts);
    context.ApplyMeshStack(&path.points, &path.counts);
    // Both cases are measured and united: the box with its line sent through the mesh, and the
    // line laid around the path after bending. The result may be too large, but covers either.
    TCRect bent = around.GetBBox();
    bent |= path.GetBBox();
    if (hasLine && !path.IsEmpty())
        bent |= measureLine(path.points, path.counts);
    return bent;
}

CRect CPrinterRCMode::ToArea(const CRect& logical) const {
    const T2DLtGeneral fromDevice = context.GetViewTransform().GetInverse();
    const T2DLtGeneral toArea =
        context.IsMapping() ? context.GetWorldTransform() : context.GetCurrentTransform() + fromDevice;

    CRect area = toArea.ApplyToMaxRect(logical);
    if (const SharedArea& clip = GetClip(); clip && !clip->IsEmpty()) {
        // The box of the clip is worked out again only when the clip differs from that of the call
        // before, since many calls in a row tend to share one.
        if (std::exchange(boxedClip, clip) != clip)
            clipBox = GetClipToWorld().ApplyToMaxRect(clip->GetBBox());
        area.IntersectRect(area, clipBox);
    }
    // What lies outside the device's clip ends up empty here, and ListAreas passes over empty
    // objects.
    area.IntersectRect(area, fromDevice.ApplyToMaxRect(context.GetDeviceClipRect()));
    return area;
}

void CPrinterRCMode::CopyTransforms(CRenderContext& to) const {
    PushTransformsAndMeshes(context, context.GetWorldStack(), to);
}

// ---- Weighing

bool CPrinterRCModeAlphaCoverage::IsTransparent(const PrintedCall& call) const {
    if (call.kind == PrintedCall::Other || IsClipTooHard())
        return true;
    if (call.kind != PrintedCall::Line && IsBrushTransparent())
        return true;
    if (call.kind == PrintedCall::Picture)
        return IsKeyed() || context.GetCurrentTransform().IsRotateOrShear() || call.bitmap->IsTransparent() ||
               IsTranslucent(*call.bitmap);
    return call.kind <= PrintedCall::Text && IsPenTransparent();
}

void CPrinterRCModeAlphaCoverage::Take(const PrintedCall& call) {
    const CRect area = ToArea(GetRect(call));
    covered.UnionRect(covered, area);
    // Transparent calls are added up even where they lie on each other, whereas the covered box
    // only grows, so the share can exceed 100 %.
    if (IsTransparent(call))
        transparentArea += CountSquares(area) * GetSentShare(call);
}

int CPrinterRCModeAlphaCoverage::GetCoveragePercent() const {
    const double whole = CountSquares(covered);
    // With 10,000 by 20,000 units covered, the whole is 200 squares; transparent objects of 500
    // squares in all give 250. A box under 1000 units on a side gives 0 instead of a division by
    // zero.
    return whole > 0 ? Clamp<int>(std::floor(transparentArea * 100 / whole)) : 0;
}

// ---- Listing

PrintedPage::Object& CPrinterRCModeBbox::GetObject() {
    auto&        objects = GetPage().objects;
    const size_t number  = GetObjectNumber();
    // The list only grows, and numbers left out get default entries. The reference returned holds
    // until a later call lengthens the list.
    objects.resize(std::max(objects.size(), number + 1));
    return objects[number];
}

void CPrinterRCModeBbox::Take(const PrintedCall& call) {
    GetPage().effort += 50 + (call.points ? 5 * int64_t(call.points->size()) : 0);
    PrintedPage::Object& object = GetObject();
    PrintNeed            need   = GetNeed(call);
    // object.rect holds only the earlier calls of this object here. The test must come before the
    // union below, or the call would overlap itself.
    if (need == PrintNeed::OverPaper && Overlap(ToArea(GetRect(call, false)), object.rect))
        need = PrintNeed::Area; // over the line of the letter before, for example
    object.rect.UnionRect(object.rect, ToArea(GetRect(call)));
    object.need = std::max(object.need, need);
    object.translucent |= IsTranslucent(call);
    GetPage().hasDirect |= call.kind == PrintedCall::Direct;
    // This has to be read before parts is raised in the next line: parts of 0 marks the first
    // call, and after that a single call that is not lines settles it for the object.
    object.lines = IsOnlyLines(call) && (object.parts == 0 || object.lines);
    object.shape = ++object.parts == 1 && call.kind == PrintedCall::Shape;
    object.outlineApart =
        object.shape && context.IsValidPen() && !context.IsDrawFirstPen() && GetPenNeed() == PrintNeed::Plain;
}

// ---- Into a target

void CPrinterRCModeTarget::Take(const PrintedCall& call) {
    const int number = GetObjectNumber();
    // An owner of 7 lets objects 0 to 7 through, one of -7 only object 7. The sums are done in 64
    // bits because the lowest int has no positive counterpart.
    if (!target || (owner < 0 && number < -int64_t(owner)))
        return;
    // Nothing after the owner belongs in the target, so the renderer is told to stop instead of
    // running through the rest of the page.
    if (number > std::abs(int64_t(owner))) {
        target->Abort();
        return;
    }
    if (!Overlap(ToArea(GetRect(call)), area))
        return;

    const T2DLtGeneral world  = target->GetWorldTransform();
    const size_t       meshes = target->GetMeshStack().Size();
    const CFill*       paper  = nullptr;
    int                flag   = 0;
    context.CurrentPaperTexture(&paper, flag);

    // The world transform is cleared before the clip areas and the transforms are copied, so that
    // those of this context are not applied on top of the target's own.
    target->SetWorldTransform({});
    context.GetDevice()->PushClipAreasToRC(target, {});
    CopyTransforms(*target);
    PushColourState(context, *target);
    target->PushPen(context.CurrentPen());
    target->PushEdge(context.CurrentEdge());
    target->PushFont(context.CurrentFont());
    target->PushPaperTexture(paper, flag);
    const FillModeSession fillMode(*target, context.GetPolyFillMode());
    // Undoes the pushes in reverse order, also when drawing throws. The meshes are popped down to
    // the size noted above, because CopyTransforms may have pushed any number of them.
    const AtScopeEnd      giveBack([&] {
        target->PopPaperTexture();
        target->PopFont();
        target->PopEdge();
        target->PopPen();
        PopColourState(*target);
        while (target->GetMeshStack().Size() > meshes)
            target->PopMesh();
        context.GetDevice()->PopClipAreasFromRC(target);
        target->SetWorldTransform(world);
    });

    if (call.kind == PrintedCall::Shape)
        target->PolyPolygon(*call.points, *call.counts);
    else if (call.kind == PrintedCall::Line)
        target->PolyPolyline(*call.points, *call.counts);
    else if (call.kind == PrintedCall::Picture)
        target->DrawBitmap(call.bitmap, call.rect, *call.name);
    else if (call.repeat)
        call.repeat(*target);
}

} // namespace TovixGDI
