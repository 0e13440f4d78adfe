// The pass that prints: which way a call goes, and fills and lines

#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Objects.h"
#include "platform/geometry/Scratch.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawModes.h"
#include "src/fills/Transparency.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/lines/PenLines.h"
#include "src/lines/Step.h"
#include "src/print/PassThrough.h"
#include "src/print/PrinterRCMode.h"
#include "src/print/WindowsMetaFileRC.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// What an even transparency leaves of a colour on bare paper, which is black in a negative
COLORREF OnPaper(COLORREF colour, const CAttributeBundle& paint, const CDrawMode* mode) {
    // Null for every other kind of transparency, and then the colour comes back unchanged. The
    // lambda below reads flat without a test, so it may only be called where flat is set.
    const auto* const flat  = dynamic_cast<const CTransparencyFlat*>(paint.GetTransparency());
    const COLORREF    paper = GetPaperColour(mode);
    // Level 255 gives the colour itself and 0 the bare paper. Black on white paper at level 128
    // gives 255 - MulDiv(255, 128, 255) = 127.
    const auto        fade  = [&](BYTE level, BYTE beneath) {
        return beneath - MulDiv(beneath - level, flat->GetLevel(), 255);
    };
    return flat ? RGB(fade(RedOf(colour), RedOf(paper)), fade(GreenOf(colour), GreenOf(paper)),
                      fade(BlueOf(colour), BlueOf(paper)))
                : colour;
}

// Joins and caps that are not named here fall to miter and round. StrokeOnDevice adds the bit for
// dashes itself and sets the miter limit apart from the style.
DWORD GetPenStyle(const CLineStyle& style) {
    const CLineStyle::JoinStyle join = style.GetJoinStyle();
    const CLineStyle::LineCap   cap  = style.GetLineCap();
    return PS_GEOMETRIC |
           (join == CLineStyle::Join_Beveled   ? PS_JOIN_BEVEL
            : join == CLineStyle::Join_Rounded ? PS_JOIN_ROUND
                                               : PS_JOIN_MITER) |
           (cap == CLineStyle::Flat       ? PS_ENDCAP_FLAT
            : cap == CLineStyle::Extended ? PS_ENDCAP_SQUARE
                                          : PS_ENDCAP_ROUND);
}

// Joins corners that fall together, and takes out the rings that are a single point then.
T2DArrayPoint TakePoints(T2DPolyPolygon& rings) {
    // Has to come first: only after it does a ring whose corners coincide have a count of 1, which
    // is what the rest looks for.
    rings.Clean();
    T2DArrayPoint taken;
    // The usual case: the rings stay as they are, without a copy of their points.
    if (std::ranges::count(rings.counts, 1) == 0)
        return taken;
    T2DPolyPolygon rest;
    rings.ForEachPolygon([&](std::span<const CPoint> ring) {
        T2DArrayPoint& to = ring.size() == 1 ? taken : rest.points;
        to.insert(to.end(), ring.begin(), ring.end());
    });
    // Not before the loop, which still needs these counts to tell the rings apart. Points and
    // counts must match again when this returns.
    std::erase(rings.counts, 1);
    rings.points = std::move(rest.points);
    return taken;
}

// One line in one colour along the middle of its path
bool IsPlain(const CGDIPen& pen) {
    const CLineStyle& style = *pen.GetLineStyle();
    // Whatever needs more than one stroke of even width, or more than one colour, is ruled out,
    // since a device pen has one width and one colour.
    return !pen.HasLineEnds() && style.IsMultiStyleNone() && style.IsOnPath() && !style.HasTaper() &&
           pen.GetFill()->IsSolid();
}

// Round dots without length, which the device makes of a pen. As outlines they would have dozens of corners
// each.
bool HasRoundDots(const CLineStyle& style) {
    constexpr size_t  mostDashes = 8; // that all devices take
    // Null for styles of another class, so those have no dots. A longer pattern is refused here
    // too, and its line then goes another way.
    const auto* const dashed     = dynamic_cast<const CLineStyleDashed*>(&style);
    return dashed && style.GetLineCap() == CLineStyle::Round && dashed->HasDots() &&
           dashed->GetSegmentSpacing().size() <= mostDashes;
}

// The spacing is in percent of the line width: 300 percent at a width of 4 pixels gives 12. An
// empty result means a pen without a pattern, so dashes other than round dots have to be cut
// beforehand.
std::vector<double> GetPenDashes(const CLineStyle& style, double width) {
    std::vector<double> dashes;
    if (HasRoundDots(style))
        for (const WORD percent : static_cast<const CLineStyleDashed&>(style).GetSegmentSpacing())
            dashes.push_back(percent * width / 100);
    return dashes;
}

// Shortens an open line at its end by what GetStrayDash finds for its length. Closed lines have no
// end to shorten, and with control points the distances from point to point would not be the
// length of the line.
void DropStrayDash(T2DDblCurve& line, std::span<const double> dashes) {
    const auto isControl = [](BYTE kind) { return (kind & T2DNodeKind::mask) == T2DNodeKind::control; };
    if (line.closed || line.points.size() < 2 || std::ranges::any_of(line.kinds, isControl))
        return;
    double length = 0, last = 0;
    // After the loop, last holds the length of the final piece alone, and length that of the whole
    // line.
    for (size_t i = 1; i < line.points.size(); ++i)
        length += last = line.points[i].Distance(line.points[i - 1]);
    // With a final piece of 10 and a stray part of 2, the end moves a fifth of the way back to the
    // point before it. A stray part as long as that piece or longer is left, since moving the end
    // alone could not take it out.
    if (const double stray = GetStrayDash(dashes, length); stray < last)
        line.points.back() = PointBetween(line.points.back(), line.points.end()[-2], stray / last);
}

// Of a line that runs down the device, and of a level one
std::pair<double, double> GetWidthsOnDevice(const CLineStyle& style, const T2DLtGeneral& toDevice) {
    // The width of an upright line is measured along x and that of a level one along y. A width of
    // 100 at scales of 0.06 and 0.03 gives 6 and 3 pixels.
    const T2DLtScale scale = toDevice.GetScale();
    const double     width = std::abs(style.GetWidth());
    return {width * scale.GetX(), width * scale.GetY()};
}

} // namespace

// Gives the device the context's clips
class CPrinterRCModeDraw::Clipped : Session {
public:
    // The frame is set in every case; the exact clip area only if it is asked for, has polygons
    // and there is a device context to hold it. An object of this class has to live as long as the
    // drawing it clips.
    explicit Clipped(CPrinterRCModeDraw& mode, bool withArea = true) : mode(mode) {
        CPrinterDevice&   device = mode.GetDevice();
        const CRect       frame  = mode.context.GetFrameClipRect();
        const SharedArea& area   = mode.GetClip();
        device.SetFrameClipRegion(frame);
        if (withArea && area && !area->counts.empty() && device.GetDeviceDC()) {
            CDC&               dc   = *device.GetDeviceDC();
            const T2DLtGeneral view = mode.context.GetViewTransform();
            ClipOnDevice&      last = mode.lastClip;
            // Before the clip is touched, so that the destructor can bring back the state without
            // it.
            saved                   = dc.SaveDC();
            // Transforming an area of many points for each call would be slow, so the finished
            // clip is kept as long as area, frame and view are the same. The area is compared by
            // pointer; lastClip shares its ownership, so the address cannot pass to another area
            // meanwhile.
            if (last.area != area || last.frame != frame || last.view != view) {
                T2DPolyPolygon onDevice = *area;
                onDevice.Transform(mode.GetClipToWorld() + view);
                device.SetClipArea(&onDevice, mode.GetClipRule());
                // The clip must be copied from the device context before ReSetClipArea. New or
                // kept, it is then put in place by the same assignment below.
                last = {area, frame, view, dc.State().clip};
                device.ReSetClipArea();
            }
            dc.State().clip = last.clip;
        }
        // Calls that arrive while this one is being drawn see a depth above 0, and Take does not
        // treat them as objects of the page.
        ++mode.depth;
    }

    // Restores only what was saved. The frame region stays on the device until the next Clipped
    // sets its own.
    ~Clipped() {
        --mode.depth;
        if (saved)
            mode.GetDevice().GetDeviceDC()->RestoreDC(saved);
    }

private:
    CPrinterRCModeDraw& mode;
    int                 saved = 0; // the state of the device context without the clip area
};

// ---- Which way

bool CPrinterRCModeDraw::OverlapsEarlier() const {
    // An object that the bounding-box pass did not list counts as overlapping nothing; the test
    // also keeps the index within the list.
    return size_t(GetObjectNumber()) < GetPage().objects.size() &&
           GetPage().OverlapsEarlier(GetObjectNumber());
}

// Relies on the order of PrintedCall::Kind: what comes after Text has no brush or pen to ask. For
// the others one paint on the plate is enough, and a line is judged by its pen alone. The free
// function needs its namespace here, because this method hides it.
bool CPrinterRCModeDraw::IsOnPlate(const PrintedCall& call) const {
    if (call.kind > PrintedCall::Text)
        return true;
    return (call.kind != PrintedCall::Line && context.IsValidBrush() &&
            TovixGDI::IsOnPlate(context, *context.CurrentBrush())) ||
           (context.IsValidPen() && TovixGDI::IsOnPlate(context, *context.CurrentPen()));
}

// An outermost call that was measured goes by what the page has decided about its object. Nested
// or unmeasured calls are judged by their own need instead.
void CPrinterRCModeDraw::Take(const PrintedCall& call) {
    const auto&  objects = GetPage().objects;
    const size_t number  = GetObjectNumber();
    if (depth == 0 && number < objects.size()) {
        // Measured and found empty, so there is nothing to print.
        if (objects[number].rect.IsRectEmpty())
            return;
        if (GetPage().MustFlatten(int(number), SendsWholeAreas())) {
            TakeAsArea(call, objects[number]);
            return;
        }
    } else if (const PrintNeed need = GetNeed(call); need != PrintNeed::Plain && IsRendering()) {
        // Its own box is rendered at once, as no area was planned for it.
        context.DrawTransparentArea(GetRect(call), int(number)); // a part that was not measured
        return;
    } else if (need == PrintNeed::Area) { // there is no page to flatten it into
        // Without a renderer only this need is an error. OverPaper and Keyed go on to be printed
        // directly.
        context.OnError(RcError::DrawingFailed);
        return;
    }
    // Must enclose Print, both for the clip and for the depth that nested calls are judged by.
    const Clipped clipped(*this);
    Print(call);
}

// The area holds the whole object, and is sent at its first part.
void CPrinterRCModeDraw::TakeAsArea(const PrintedCall& call, const PrintedPage::Object& object) {
    GetDevice().Check(call.kind != PrintedCall::Direct, TextId::PictureFailed); // no bitmap can hold it
    // A merged area is sent even if this call is not on the plate, because other objects are in
    // it. Without an area of its own the object sends nothing here, but its line may still follow
    // below.
    if (object.area >= 0 && (GetPage().areas[object.area].merged || IsOnPlate(call))) {
        const bool    lines = GetPage().areas[object.area].firstLine >= 0; // their pictures have no more
        const bool    clips = context.GetPolyClipTransparent() && !lines;
        const Clipped clipped(*this, clips);
        // After the constructor of Clipped, which has just set the frame of this object.
        if (GetPage().areas[object.area].merged) // the others may lie beyond this one's frame
            GetDevice().SetFrameClipRegion(CClip::GetNull()->GetClipRegion());

        // Only where nothing of the object reaches beyond it
        T2DPolyPolygon outline;
        // An edge, a mesh or a further part could put colour outside the outline, which would then
        // cut it off.
        if (clips && object.parts == 1 && !context.IsValidEdge() && !context.IsMeshApplied()) {
            if (call.kind == PrintedCall::Picture)
                outline = call.rect;
            else if (call.kind == PrintedCall::Shape && (object.outlineApart || !context.IsValidPen()))
                outline = T2DPolyPolygon(*call.points, *call.counts);
        }
        outline.Transform(context.GetCurrentTransform());
        // With no outline a null pointer is passed for the points, and the picture is not limited
        // to a shape.
        context.DrawTransparentArea(GetObjectNumber(), outline.IsEmpty() ? nullptr : &outline.points,
                                    &outline.counts);
    }
    // After the area, or the fill would cover the line. The first Clipped has ended with its block
    // and may have left out the clip area or lifted the frame, so the line needs one of its own.
    if (object.outlineApart && !context.AbortDraw()) {
        const Clipped clipped(*this);
        Stroke(call);
    }
}

void CPrinterRCModeDraw::Print(const PrintedCall& call) {
    switch (call.kind) {
    case PrintedCall::Shape: {
        // Asked once, so that exactly one of the two strokes below is made.
        const bool penFirst = context.IsDrawFirstPen();
        if (penFirst)
            Stroke(call);
        if (context.IsValidBrush())
            Fill(*context.CurrentBrush(), *call.points, *call.counts);
        if (!penFirst)
            Stroke(call);
        break;
    }
    case PrintedCall::Line:
        Stroke(call);
        break;
    case PrintedCall::Picture:
        DrawBitmap(*call.bitmap, call.rect, *call.name);
        break;
    default:
        // Text, PostScript, whole metafiles and the rest print through their own function, if they
        // have one. Text is given the colour of the brush first, and is left out if that is not on
        // the plate.
        GetDevice().SetNeedAnsiText(context.NeedAnsiText());
        if (call.print && (call.kind != PrintedCall::Text || PrepareColour(*context.CurrentBrush(), true)))
            call.print();
    }
}

// ---- Fills

FillDrawing CPrinterRCModeDraw::DescribeColours(std::optional<int> shade) const {
    return {.colourTransform  = context.GetColourTransform(),
            .recolour         = GetDevice().GetReColour(),
            .drawMode         = context.CurrentDrawMode(),
            .colourAttributes = context.CurrentColourAttributes(),
            .shade            = shade};
}

// Leaves the colour on the device for whatever is drawn next, so it has to come before
// DrawSolidPolygons or StrokeOnDevice. On false the colour is unchanged and the caller must not
// draw.
bool CPrinterRCModeDraw::PrepareColour(const CAttributeBundle& paint, bool text) {
    const CColour* const   colour   = paint.GetFill()->GetLastColour();
    const CColour* const   recolour = GetDevice().GetReColour();
    const CDrawMode* const mode     = context.CurrentDrawMode();
    // If the device recolours, the plate is not asked.
    if (!colour || (!recolour && !TovixGDI::IsOnPlate(context, paint)))
        return false;

    const COLORREF shown =
        OnPaper(GetPrintedColour(*colour, DescribeColours(context.CurrentShade())), paint, mode);
    const bool overprints = mode && mode->IsOverPrint(text, recolour ? recolour : colour);
    // Trapping is for colours that replace something beneath them: not for white, for overprints
    // or where nothing lies below. The overlap is asked last, since the first such question builds
    // the table of cells.
    GetDevice().SetColour(shown,
                          GetDevice().IsTrapping() && shown != 0xFFFFFF && !overprints && OverlapsEarlier());
    return true;
}

void CPrinterRCModeDraw::Fill(const CAttributeBundle& paint, const T2DArrayPoint& points,
                              const CArray<int>& counts) {
    // Other kinds of fill draw nothing here.
    if (paint.GetFill()->GetType() == Fill::Gradient)
        DrawFillBands(paint, points, counts);
    else if (paint.GetFill()->IsSolid() && PrepareColour(paint, false))
        DrawSolidPolygons(points, counts, context.GetPolyFillMode());
}

// Draws in the colour the device has at the moment. Takes logical points and does the mesh, the
// transform and the rounding to pixels itself.
void CPrinterRCModeDraw::DrawSolidPolygons(const T2DArrayPoint& points, const CArray<int>& counts,
                                           int fillMode) {
    Scratch<T2DPolyPolygon> onDevice;
    onDevice->points = points;
    onDevice->counts = counts;
    if (context.IsMeshApplied()) { // which bends the closing line too
        *onDevice = T2DPolyPolygon(points, counts, true);
        context.ApplyMeshStack(&onDevice->points, &onDevice->counts);
    }
    // Rings that are one point in logical units are dropped. Those that shrink to one only through
    // the transform had a size, so they are kept below as single pixels: a ring from (100, 100) to
    // (101, 101) at a scale of 0.1 becomes the pixel at (10, 10).
    TakePoints(*onDevice); // of which nothing shows
    onDevice->Transform(context.GetCurrentTransform());
    T2DPolyPolygon pixels;
    for (const CPoint point : TakePoints(*onDevice))
        pixels += CRect(point, CSize(1, 1));
    if (onDevice->counts.size() == 1 && onDevice->counts[0] == int(onDevice->points.size()))
        GetDevice().Polygon(onDevice->points, fillMode);
    else if (!onDevice->IsEmpty())
        GetDevice().PolyPolygon(onDevice->points, onDevice->counts, fillMode);
    // Winding, because two specks on the same pixel would cancel each other in alternate mode.
    if (!pixels.IsEmpty()) // apart, or they would be holes in what they lie on
        GetDevice().PolyPolygon(pixels.points, pixels.counts, WINDING);
}

// A band for every five pixels of the diagonal
void CPrinterRCModeDraw::DrawFillBands(const CAttributeBundle& paint, const T2DArrayPoint& points,
                                       const CArray<int>& counts) {
    // A copy, which PrepareForBands may change. The box is taken from the shape as it was given.
    T2DPolyPolygon area(points, counts);
    const CRect    box = context.GetCurrentTransform().ApplyToMaxRect(area.GetBBox());
    if (!PrepareForBands(area, context.GetPolyFillMode()))
        return;
    // A box of 300 by 400 pixels has a diagonal of 500 and wants 100 bands, unless the context's
    // limit is lower.
    const double wanted =
        std::min<double>(0.2 * std::hypot(box.Width(), box.Height()), context.GetMetafileFillBands());

    const CFill&       fill = *paint.GetFill();
    T2DOutline         bands;
    BandColours        colours;
    // The number of steps is made even and at least 2: 101.9 gives 100, and 3.7 or 0.4 gives 2.
    const T2DLtGeneral toPlace =
        MakeBands(fill, &bands, colours, {.clipPolygon = &area, .steps = std::max(int(wanted) & ~1, 2)},
                  DescribeColours({}), context.GetCurrentTransform() + GetSquareScale());
    // No bands for a fill that is not blank means that they could not be made. The box is then
    // rendered, or reported as an error if there is no renderer.
    if (colours.empty() && !fill.IsBlank()) { // repeated too finely
        if (IsRendering())
            context.DrawTransparentArea(points.GetBBox(), GetObjectNumber());
        else
            context.OnError(RcError::DrawingFailed);
        return;
    }
    // The bands are in units of their own. DrawSolidPolygons reads the current transform, so this
    // has to stay in force until the last band is drawn.
    const CTransformSession units(&context, toPlace);
    ForEachBand(bands, colours, [&](const T2DPolyPolygon& band, const CGDIBrush& brush) {
        GetDevice().SetColour(
            OnPaper(brush.GetFill()->GetLastColour()->GetRGB(), paint, context.CurrentDrawMode()), false);
        // Alternate whatever the mode of the context is, which was already handed to
        // PrepareForBands with the shape.
        DrawSolidPolygons(band.points, band.counts, ALTERNATE);
        return !context.AbortDraw();
    });
}

// ---- Lines

bool CPrinterRCModeDraw::CanDrawWithDevicePen(const CGDIPen& pen) const {
    // Metafiles are left out, as StrokeFinely decides about their pens. A mesh would have to bend
    // the outline of the line and not just its middle.
    return !dynamic_cast<const CWindowsMetaFileRC*>(&context) &&
           (pen.GetLineStyle()->IsSolid() || HasRoundDots(*pen.GetLineStyle())) &&
           !pen.GetLineStyle()->HasValidPressureProfile() && IsPlain(pen) && !context.IsMeshApplied();
}

// Tries the fine pens of a metafile first, then polygons, then a pen of the device. The order
// matters: StrokeFinely also returns true for a line that is not on the plate, which ends the
// matter.
void CPrinterRCModeDraw::Stroke(const PrintedCall& call) {
    if (!context.IsValidPen() || StrokeFinely(call))
        return;
    const CGDIPen&    pen    = *context.CurrentPen();
    const CLineStyle& style  = *pen.GetLineStyle();
    const bool        closed = call.kind == PrintedCall::Shape;

    const auto [across, down] = GetWidthsOnDevice(style, context.GetCurrentTransform());
    // A device pen is equally wide in all directions, so the two widths may differ by a pixel at
    // most: 6 and 5.2 will do, 6 and 4 will not.
    const bool direct         = CanDrawWithDevicePen(pen) && std::abs(across - down) <= 1;
    const bool thin           = RoundHalfUp(std::max(across, down)) <= 1;
    // Lines that round to one pixel or less skip the polygons unless they taper. Where a wide line
    // follows curves that bend within its width, even a suitable pen gives way to polygons.
    if ((!thin || style.HasTaper()) && (!direct || (call.curves && call.curves->bendWithinLine))) {
        StrokeAsPolygons(*call.points, *call.counts, closed);
        return;
    }
    if (!PrepareColour(pen, false))
        return;
    // A direct pen is at least one pixel wide. 0 stands for the thinnest line, and also tells
    // GetPath to cut the dashes itself, since no pattern is passed then.
    const double width = direct ? std::max(across, 1.) : 0;
    StrokeOnDevice(GetPath(call, closed, width), width,
                   direct ? GetPenDashes(style, across) : std::vector<double>());
}

// Programs show polygons that are narrower than their own pixels pale or not at all, but every pen. They
// differ in the ends and corners of wide pens, though. So only the fine lines of a metafile are pens.
bool CPrinterRCModeDraw::StrokeFinely(const PrintedCall& call) {
    // Null outside a metafile, and the line is left to the rest of Stroke.
    const auto* const file  = dynamic_cast<const CWindowsMetaFileRC*>(&context);
    const CLineStyle& style = *context.CurrentPen()->GetLineStyle();
    if (!file || !context.CurrentPen()->GetFill()->IsSolid() || (call.curves && call.curves->bendWithinLine))
        return false;
    const auto [across, down] = GetWidthsOnDevice(style, context.GetCurrentTransform());
    // A multiple line may be twice as wide in total, as it is split into narrower ones. With a
    // widest pen of 10, a single line may have 10 and a multiple one 20, and the widths across and
    // down may differ by 5.
    const double widest       = context.IsMeshApplied()    ? file->GetThinnestLine()
                                : style.IsMultiStyleNone() ? file->GetWidestPen()
                                                           : 2 * file->GetWidestPen();
    if (std::max(across, down) > widest || std::abs(across - down) > file->GetWidestPen() / 2)
        return false;

    const bool      closed = call.kind == PrintedCall::Shape;
    const FineShape path(&context, *call.points); // which brings a pen of its own
    // The pen is read from the context again, since FineShape has put its own there and style
    // still refers to the earlier one.
    const auto      parts = GetPenLines(*context.CurrentPen()->GetLineStyle(), *path, *call.counts, closed,
                                        context.GetDeviceCurveFlatness());
    // Without parts the result is false and polygons are tried. Parts that are not on the plate
    // give true, so that nothing else draws them.
    if (!parts || !PrepareColour(*context.CurrentPen(), false))
        return parts.has_value();
    for (const PenLines::Line& line : parts->lines) {
        const double width = line.width * GetMeanScale(context.GetCurrentTransform());
        StrokeOnDevice(ToDevice(line.paths, closed, width), width);
    }
    // In the colour that PrepareColour set for the lines above.
    if (!parts->ends.IsEmpty())
        DrawSolidPolygons(parts->ends.points, parts->ends.counts, WINDING);
    return true;
}

// With a width of 0, as thin as the device can
void CPrinterRCModeDraw::StrokeOnDevice(T2DPolyDblCurve path, double width, std::vector<double> dashes) {
    CPrinterDevice& device = GetDevice();
    CDC* const      dc     = device.GetDeviceDC();
    if (path.IsEmpty() || !dc)
        return;
    const CLineStyle& style = *context.CurrentPen()->GetLineStyle();
    TovixDC::Pen      pen{.style  = width > 0 ? GetPenStyle(style) : PS_SOLID,
                          .width  = width,
                          .colour = device.GetCurrentColour()};
    // Kept because dashes change the scale, and put back after the stroke.
    const auto        world = dc->State().world;
    if (!dashes.empty()) { // in whole units, which are to be fine enough for a long line
        constexpr int perPixel = 256;
        // Before the path is scaled, while the dashes and the line are both in pixels.
        for (T2DDblCurve& line : path.curves)
            DropStrayDash(line, dashes);
        for (const double dash : dashes)
            pen.dashes.push_back(DWORD(std::lround(dash * perPixel)));
        // Pattern, width and path grow by 256 alike, and the world transform takes that back. A
        // dash of 1.5 pixels is sent as 384 units instead of being rounded to a whole pixel.
        pen.style |= PS_USERSTYLE;
        pen.width *= perPixel;
        path.Transform(T2DLtScale(perPixel));
        dc->State().world = T2DLtScale(1. / perPixel) + world;
    }
    CPen devicePen;
    devicePen.data    = std::make_shared<TovixDC::Pen>(std::move(pen));
    const float miter = device.GetMiterLimit();
    // The limit is never set below 1, and the device's former one returns after the stroke.
    if (width > 0)
        device.SetMiterLimit(std::max(float(style.GetMiter()), 1.f));
    device.Stroke(devicePen, path);
    device.SetMiterLimit(miter);
    dc->State().world = world;
}

// The middle line, for a pen so many pixels wide
T2DPolyDblCurve CPrinterRCModeDraw::GetPath(const PrintedCall& call, bool closed, double width) const {
    // At a width of 0 the dashes are cut into the path; a wider pen makes its dots itself and gets
    // the line whole.
    if (width == 0 || !call.curves)
        return ToDevice(width > 0 ? T2DPolyPolygon(*call.points, *call.counts, closed)
                                  : GetMiddleLine(*call.points, *call.counts, closed),
                        closed, width);
    // The curves go to the device as curves, with their own transform and without rounding.
    T2DPolyDblCurve path;
    for (const T2DCurve& curve : call.curves->curves.curves) {
        if (!HasLength(curve.points))
            continue;
        T2DDblCurve& line = path.curves.emplace_back();
        line.points.assign(curve.points.begin(), curve.points.end());
        line.kinds  = curve.kinds;
        line.closed = curve.closed;
        line.Transform(call.curves->toDevice);
    }
    return path;
}

// Straight lines join whole pixels, but pieces that are shorter than the line is wide would show at its edge
// how those turn them.
T2DPolyDblCurve CPrinterRCModeDraw::ToDevice(T2DPolyPolygon lines, bool closed, double width) const {
    T2DPolyDblCurve path;
    // In logical units, so before the transform to the device.
    context.ApplyMeshStack(&lines.points, &lines.counts);
    lines.ForEachPolygon([&](std::span<const CPoint> polygon) {
        if (!HasLength(polygon))
            return;
        T2DDblCurve& line = path.curves.emplace_back();
        line.points.assign(polygon.begin(), polygon.end());
        line.kinds.assign(polygon.size(), T2DNodeKind::onCurve);
        line.closed = closed && polygon.front() == polygon.back(); // a dash is not
        line.Transform(context.GetCurrentTransform());
        // For a pen 5 pixels wide, a single piece of 3 pixels is enough to keep the whole line
        // unrounded. At a width of 0 no piece is short, so such lines are always rounded.
        const auto isShort = [=](T2DDblPoint from, T2DDblPoint to) {
            return from != to && from.Distance(to) < width;
        };
        if (std::ranges::adjacent_find(line.points, isShort) == line.points.end())
            for (T2DDblPoint& point : line.points)
                point = point.Round();
    });
    return path;
}

// Cut into its dashes
T2DPolyPolygon CPrinterRCModeDraw::GetMiddleLine(const T2DArrayPoint& points, const CArray<int>& counts,
                                                 bool closed) const {
    const CGDIPen&    pen    = *context.CurrentPen();
    const auto* const dashed = dynamic_cast<const CLineStyleDashed*>(pen.GetLineStyle());
    // Lines with ends are returned uncut, like those without dashes.
    if (!dashed || pen.HasLineEnds())
        return {points, counts, closed};
    return dashed->GetDashes(points, counts, closed, context.GetDeviceCurveFlatness());
}

// On whole units that can be seen, a slanted line of one would have no width.
void CPrinterRCModeDraw::StrokeAsPolygons(const T2DArrayPoint& points, const CArray<int>& counts,
                                          bool closed) {
    // Has to outlive the drawing below, as the outline is made from its points.
    const FineShape path(&context, points);
    if (!VariesInWidthAlone(*context.LineStyle()))
        return GenerateStroke(*path, counts, closed);
    const T2DPolyPolygon line = GetPressureOutline(*context.LineStyle(), context.GetCurrentTransform(), *path,
                                                   counts, closed, context.GetDeviceCurveFlatness());
    // Fill takes its mode from the context. An outline may cross itself, and alternate mode would
    // leave holes there.
    const FillModeSession winding(context, WINDING);
    LineStylePolyPolygon(line.points, line.counts);
}

void CPrinterRCModeDraw::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    std::optional<Clipped> clipped;
    // At depth 0 no Clipped is in force yet. Otherwise a new one is needed only if the clip area
    // is not the one last given to the device.
    if (depth == 0 || (GetClip() && GetClip() != lastClip.area)) // a line may have one of its own
        clipped.emplace(*this);
    // The pen serves as the paint, so a line with a gradient is drawn in bands as a shape is.
    Fill(*context.CurrentPen(), points, counts);
}

} // namespace TovixGDI
