// The device context as a device for render trees: its mapping, what it can draw, clips and shapes

#include "src/rendertree/output/DcRenderTreeDevice.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"
#include "src/attributes/Brush.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Pen.h"
#include "src/colour/Colour.h"
#include "src/colour/DrawModes.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolidPressureHelper.h"
#include "src/pixelops/CMYK_Mapper.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using namespace DevicePenBrushAction;

// Puts the shapes and clips of a render tree on a GDI device context. BeginDraw maps the bleed box
// onto the context's window and sets its drawing state; transforms, clips, brushes, pens and
// shapes follow until EndDraw. The questions about line styles and fills tell the caller
// beforehand what the context can draw by itself, and the shape methods do not refuse what the
// answers rule out. A transform goes either to the context or into deviceTransform, which is then
// applied to each coordinate here. Brush and pen colours pass through GetRgbColour, where no
// colour means that nothing is to be drawn.
constexpr int   largestCompatibleWindow = 16000;
constexpr float defaultMiterLimit       = 10;

// Gives the style bits that ApplyPen adds to a geometric pen. A cap that is neither flat nor
// extended becomes round, and a direct join whose miter is 0 becomes a bevel.
DWORD GetCapAndJoin(const CLineStyle& style) {
    const DWORD cap = style.GetLineCap() == CLineStyle::Flat       ? PS_ENDCAP_FLAT
                      : style.GetLineCap() == CLineStyle::Extended ? PS_ENDCAP_SQUARE
                                                                   : PS_ENDCAP_ROUND;
    if (style.GetJoinStyle() == CLineStyle::Join_Rounded)
        return cap | PS_JOIN_ROUND;
    const bool mitred = style.GetJoinStyle() == CLineStyle::Join_Direct && style.GetMiter() > 0;
    return cap | (mitred ? PS_JOIN_MITER : PS_JOIN_BEVEL);
}

} // namespace

DcRenderTreeDevice::DcRenderTreeDevice()  = default;
DcRenderTreeDevice::~DcRenderTreeDevice() = default;

DcRenderTreeDevice::DcRenderTreeDevice(CDC* context, bool isCompatible, const RenderTreeDeviceSettings* given,
                                       const CRect& page, const CRect& pixels) {
    Init(context, isCompatible, given, page, pixels);
}

void DcRenderTreeDevice::Init(CDC* context, bool isCompatible, const RenderTreeDeviceSettings* given,
                              const CRect& page, const CRect& pixels) {
    dc         = context;
    compatible = isCompatible;
    settings   = given;
    bleedBox   = page;
    viewport   = pixels;
    CalculateDeviceRect(deviceRect, nullptr, bleedBox, TCUnit::GetAppUpi(), compatible);
}

void DcRenderTreeDevice::CalculateDeviceRect(CRect& window, int* windowUpi, const CRect& page, int upi,
                                             bool limit) {
    // The product needs 64 bits, since 200000 * 16000 exceeds an int. Rounding up keeps a thin
    // side from vanishing: a page of 72000 by 48000 becomes 16000 by 10667, and a side of 1 stays
    // 1. The page's own position is dropped here; ApplyWorldTransform makes up for it.
    const int64_t longer = std::max(page.Width(), page.Height());
    const bool    scaled = limit && longer > largestCompatibleWindow;
    const auto    fit    = [&](int side) {
        return scaled ? int((int64_t(side) * largestCompatibleWindow + longer - 1) / longer) : side;
    };
    window = CRect(0, 0, fit(page.Width()), fit(page.Height()));
    // The upi shrinks by the same ratio, so that lengths keep their meaning: 72000 for a page
    // 72000 wide becomes 16000.
    if (windowUpi)
        *windowUpi = scaled ? RoundHalfEven(double(upi) * largestCompatibleWindow / double(longer)) : upi;
}

const RenderTreeDeviceSettings* DcRenderTreeDevice::GetSettings() const {
    using enum RenderTreeDeviceSettings::Transparency;
    using enum RenderTreeDeviceSettings::ColourSpace;
    // Null settings count as Alpha, and so end as the defaults without transparency.
    const auto transparency = settings ? settings->GetTransparency() : Alpha;
    const bool blackInk     = settings && settings->colourSpace == Spot;
    if (transparency != Alpha && !blackInk)
        return settings;
    // The borrowed settings stay untouched; their copy is renewed at each call, so that a change
    // by their owner is seen. The pointer returned may be to this member, and is valid no longer
    // than the device.
    if (settings)
        inForce = *settings;
    inForce.transparency = transparency == Alpha ? None : transparency;
    if (blackInk)
        inForce.colourSpace = Grayscale;
    return &inForce;
}

// ---- State

void DcRenderTreeDevice::BeginDraw() {
    if (!TC_VERIFY(dc))
        return;
    // Taken before anything is changed, for EndDraw to give back.
    found           = std::make_unique<TovixDC::State>(dc->State());
    dc->m_bPrinting = true;
    dc->SetROP2(R2_COPYPEN);
    dc->SetStretchBltMode(BLACKONWHITE);
    // GDI goes back to GM_COMPATIBLE only while the world transform is the identity, so this comes
    // before the graphics mode.
    dc->State().world = {};
    dc->SetGraphicsMode(compatible ? GM_COMPATIBLE : GM_ADVANCED);

    // The mode comes before the extents, which GDI ignores in modes with fixed units. With an
    // empty viewport the one that the context has stays in force.
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowOrg(deviceRect.TopLeft());
    dc->SetWindowExt(deviceRect.Size());
    if (!viewport.IsRectEmpty()) {
        dc->SetViewportOrg(viewport.TopLeft());
        dc->SetViewportExt(viewport.Size());
    }

    dc->SetTextJustification(0, 0);
    dc->SetTextCharacterExtra(0);
    // DrawTextW passes the left end of the baseline as its origin.
    dc->SetTextAlign(TA_BASELINE | TA_LEFT);
    dc->SetBkMode(TRANSPARENT);
    ApplyDocRgbSpace();
    // This must precede the paper: it sets up the way from the bleed box to the window, which
    // MakePath and the context need to place the page.
    SetWorldTransform({});
    if (const COLORREF paper = GetPaperColour(GetDrawMode()); paper != 0xFFFFFF) {
        const T2DPolyPolygon page(bleedBox);
        dc->State().brush = CBrush(paper).data;
        dc->Draw(MakePath(page.points.data(), page.counts.data(), 1, true), true, false);
    }
}

void DcRenderTreeDevice::EndDraw() {
    // Without a BeginDraw, or at a second EndDraw, there is nothing to give back.
    if (!found)
        return;
    dc->State().pen   = found->pen;
    dc->State().brush = found->brush;
    dc->State().font  = found->font;
    found             = nullptr;
}

void DcRenderTreeDevice::SetColourManager(const IColourManager* manager) {
    // The base class comes first, because ApplyDocRgbSpace then asks it for the transforms, which
    // are kept in members and would otherwise be those of the former manager.
    RenderTreeDevice::SetColourManager(manager);
    ApplyDocRgbSpace();
}

void DcRenderTreeDevice::ApplyDocRgbSpace() {
    rgbTransform  = GetDocRgbTransform();
    cmykTransform = GetDocCmykTransform();
}

void DcRenderTreeDevice::SetWorldTransform(const T2DLtGeneral& transform) {
    worldTransform = transform;
    ApplyWorldTransform();
}

// A context refuses a transform that leaves no area; then it is applied here.
void DcRenderTreeDevice::ApplyWorldTransform() {
    // First the world, then from the bleed box to the window. One of the two places gets the whole
    // of it and the other the identity, so that no coordinate is transformed twice.
    const T2DLtGeneral toWindow = worldTransform + T2DLtGeneral(deviceRect, bleedBox);
    const bool         itself   = TransformsItself() || !toWindow.HasInverse();
    deviceTransform             = itself ? toWindow : T2DLtGeneral();
    if (dc)
        dc->State().world = itself ? T2DLtGeneral() : toWindow;
}

void DcRenderTreeDevice::SetPolyFillMode(RenderTargetFillMode::Type mode) {
    // PushClipPath takes its fill mode from the context, so this holds for clips as well as for
    // shapes.
    if (dc)
        dc->SetPolyFillMode(mode == RenderTargetFillMode::Winding ? WINDING : ALTERNATE);
}

std::optional<COLORREF> DcRenderTreeDevice::GetRgbColour(const CFill* fill) const {
    const CColour* const colour = fill && !fill->IsNone() ? fill->GetLastColour() : nullptr;
    if (!colour)
        return std::nullopt;

    DWORD rgb;
    if (const CDrawMode* const mode = GetDrawMode()) {
        // A plate takes its colours through the CMYK transform, other draw modes through the RGB
        // one.
        const bool plate = IsPlate(mode);
        if (plate && colour->IsDeviceCol()) // a band of a gradient
            return colour->GetRGB();
        if (!mode->CanDrawColour(*colour))
            return std::nullopt;
        rgb = GetPrintedColour(
            *colour, {.colourTransform = (plate ? cmykTransform : rgbTransform).get(), .drawMode = mode});
        if (plate && fill->GetBlendMode() == Fill::Multiply && (rgb & 0xFFFFFF) == 0xFFFFFF)
            return std::nullopt; // it leaves what is there
    } else if (GetSettings()->colourSpace == RenderTreeDeviceSettings::ColourSpace::Cmyk) {
        // The detour through inks shows light as it would look in print. Without a usable
        // transform the plain mapper turns the inks back into RGB.
        const DWORD inks = colour->GetKYMC(cmykTransform.get());
        if (!rgbTransform || !rgbTransform->TransformCMYKColour(inks, &rgb, COLOR_RGB))
            rgb = CCMYK_Mapper::Instance()->KymcToRgb(inks);
    } else {
        rgb = colour->GetRGB(rgbTransform.get());
    }
    return rgb & 0xFFFFFF;
}

bool DcRenderTreeDevice::ApplyBrush() {
    const auto colour = GetRgbColour(brush ? brush->GetFill() : nullptr);
    // The comparison is with what the context holds, not with a remembered colour, so it stays
    // right after PopClip has restored an earlier brush.
    if (colour && *dc->State().brush != TovixDC::Brush{.colour = *colour})
        dc->State().brush = CBrush(*colour).data;
    return colour.has_value();
}

bool DcRenderTreeDevice::ApplyPen() {
    const auto colour = GetRgbColour(pen && !pen->IsNone() ? pen->GetFill() : nullptr);
    if (!colour)
        return false;

    const CLineStyle& style = *pen->GetLineStyle();
    // GDI's bits for round caps and round joins are 0, so a pen that gets no further style is a
    // round one. The width is transformed here only as far as the context does not do it.
    TovixDC::Pen      wanted{PS_GEOMETRIC | PS_SOLID, deviceTransform.ApplyTo(std::abs(style.GetWidth())),
                        *colour};
    if (CanUseExtLogPen(style)) {
        wanted.style |= GetCapAndJoin(style);
        if (const auto* dashed = dynamic_cast<const CLineStyleDashed*>(&style))
            for (size_t i = 0; i < dashed->GetSegmentSpacing().size(); ++i)
                wanted.dashes.push_back(deviceTransform.ApplyTo(dashed->GetSegmentLength(int(i))));
        // Short dashes can all round to 0. Such a pattern would have no length, and the pen stays
        // solid.
        if (std::ranges::any_of(wanted.dashes, std::identity()))
            wanted.style |= PS_USERSTYLE;
    }
    // GDI takes no miter limit below 1.
    dc->SetMiterLimit((wanted.style & PS_JOIN_MASK) == PS_JOIN_MITER ? std::max(float(style.GetMiter()), 1.f)
                                                                     : defaultMiterLimit);
    // A new pen is made instead of changing the old one, which the state kept in found may share.
    if (*dc->State().pen != wanted)
        dc->State().pen = std::make_shared<TovixDC::Pen>(std::move(wanted));
    return true;
}

// ---- What it can draw

bool DcRenderTreeDevice::SupportsPolyCurve(const T2DPolyCurve* curves) const {
    // Bits 4 to 6 of a kind must hold 1, 2 or 3: 0x21 passes, 0x40 and 0x01 do not. MakePath hands
    // the kinds on unchanged, so a single unknown one rules out the whole curve.
    const auto isKnown = [](BYTE kind) { return (kind & 0x70) >= 0x10 && (kind & 0x70) <= 0x30; };
    return !compatible && RenderTreeDevice::SupportsPolyCurve(curves) &&
           (!curves || std::ranges::all_of(curves->curves, [&](const T2DCurve& curve) {
               return std::ranges::all_of(curve.kinds, isKnown);
           }));
}

// Drivers draw the caps, joins and dashes of wide pens badly.
bool DcRenderTreeDevice::CanUseExtLogPen(const CLineStyle& style) const {
    // The width is measured after the world transform but before the window's scale, so the limit
    // does not depend on the size of the window. If GetAppUpi gives 72000, pens below 3000 pass.
    return !compatible && !GetSettings()->noExtLineStyles &&
           worldTransform.ApplyTo(std::abs(style.GetWidth())) < TCUnit::GetAppUpi() / 24.0;
}

Type DcRenderTreeDevice::GetLineStyleAction(const CLineStyle& style, bool closed, bool text) const {
    // This comes before the test for pressure, which could otherwise send such a line to a raster.
    if (VariesInWidthAlone(style))
        return LineAsPolygons;
    if (style.HasValidPressureProfile() || style.IsStroke() ||
        style.IsKindOf(CLineStyleChain::GetThisClass()))
        return Raster;

    const bool extended = CanUseExtLogPen(style);
    const bool plain    = style.IsSolid() || (extended && style.IsKindOf(CLineStyleDashed::GetThisClass()));

    Type action = Native;
    // A pen has one width for all directions, so under a stretched deviceTransform the line must
    // become polygons. Without extended pens only round joins can be had.
    if (!plain || !style.IsOnPath() || text || !style.IsMultiStyleNone() || IsStretched(deviceTransform) ||
        std::abs(style.GetWidth()) <= CLineStyle::epsilon ||
        (!extended && style.GetJoinStyle() != CLineStyle::Join_Rounded))
        action |= LineAsPolygons;
    // The rest concerns the two ends of a line, which a closed one lacks.
    if (closed)
        return action;
    if (style.HasTaper())
        action |= LineAsPolygons;
    if (style.GetStartLineEnd() != LineEnd::None || style.GetFinishLineEnd() != LineEnd::None)
        return style.IsInternalEnds() ? action | EndsAsPolygons | LineAsPolygons : action | EndsAsPolygons;
    return extended || style.GetLineCap() == CLineStyle::Round ? action : action | LineAsPolygons;
}

// Multiplied, all of a plate's ink covers what is there, and none of it is not drawn.
bool DcRenderTreeDevice::NeedsRaster(const CAttributeBundle& paint) const {
    const CFill& fill = *paint.GetFill();
    if (!paint.GetTransparency()->IsNone() || fill.GetType() == Fill::Other ||
        (!fill.IsNone() && fill.HasAlphaChannel()))
        return true;
    if (fill.IsNone() || fill.GetBlendMode() == Fill::Normal)
        return false;
    // On a plate 0 is full ink and can simply be painted over; 0x808080 would have to be mixed
    // with what is there. No colour counts as 0 here, since nothing gets drawn.
    return fill.GetBlendMode() != Fill::Multiply || !fill.IsSolid() || !IsPlate(GetDrawMode()) ||
           GetRgbColour(&fill).value_or(0) != 0;
}

Type DcRenderTreeDevice::GetPenBrushAction(const CGDIBrush* filling, const CGDIPen* stroking, bool closed,
                                           bool text) {
    filling  = filling ? filling : CGDIBrush::GetNull();
    stroking = stroking ? stroking : CGDIPen::GetNull();

    Type       action   = Native;
    const bool gradient = filling->GetFill()->GetType() == Fill::Gradient;
    if (filling->HasEdge() || NeedsRaster(*filling) || (gradient && GetSettings()->renderAsBitmap))
        action |= Raster;
    else if (gradient || (text && filling->IsNone())) // text without a fill must become curves
        action |= Bands;
    if (stroking->IsNone())
        return action;

    if (NeedsRaster(*stroking) || stroking->GetFill()->GetType() == Fill::Gradient)
        action |= Raster;
    // DrawPolyPolygon closes whatever it fills, so an open line drawn in the same call would gain
    // a closing side.
    if (!filling->IsNone() && (stroking->IsDrawnBeforeFill() || !closed))
        action |= Apart;
    return action | GetLineStyleAction(*stroking->GetLineStyle(), closed, text);
}

// ---- Paths, in the units that the context is given

T2DPolyDblCurve DcRenderTreeDevice::MakePath(const CPoint* points, const int* counts, int polygons,
                                             bool closed) const {
    T2DPolyDblCurve path;
    // Figures of fewer than two points are left out, but their points are still stepped over:
    // counts of 3, 1 and 4 give figures from points 0 to 2 and 4 to 7.
    for (const int count : std::span(counts, polygons)) {
        if (count >= 2) {
            T2DDblCurve& figure = path.curves.emplace_back();
            figure.points.reserve(count);
            for (const CPoint point : std::span(points, count))
                figure.points.emplace_back(deviceTransform.ApplyTo(point));
            figure.kinds.assign(count, T2DNodeKind::onCurve);
            figure.closed = closed;
        }
        points += std::max(count, 0);
    }
    return path;
}

T2DPolyDblCurve DcRenderTreeDevice::MakePath(const T2DPolyCurve& curves) const {
    T2DPolyDblCurve path;
    for (const T2DCurve& curve : curves.curves) {
        const int count = int(curve.points.size());
        // The polygon version transforms the points and marks them all as on the curve; the
        // curve's own kinds then replace those marks. A curve of fewer than two points yields no
        // figure.
        for (T2DDblCurve& figure : MakePath(curve.points.data(), &count, 1, curve.closed).curves) {
            figure.kinds = curve.kinds;
            path.curves.push_back(std::move(figure));
        }
    }
    return path;
}

// ---- Clips

bool DcRenderTreeDevice::PushClipPath(const T2DPolyDblCurve& path) {
    // A push that returns false has saved nothing and must not be popped, or PopClip would end the
    // clip around it.
    if (!dc || !dc->SaveDC())
        return false;
    ++clips;
    TovixDC::Region region{path, dc->State().fillMode};
    // A clip region is in device pixels, while the path is in the units that the context is given.
    region.path.Transform(dc->State().ToDevice());
    dc->SelectClipRgn(&region, RGN_AND);
    return true;
}

bool DcRenderTreeDevice::PushPolyPolygonClip(const CPoint* points, const int* counts, int polygons) {
    if (polygons < 0 || (polygons > 0 && (!points || !counts)))
        return false;
    if (TransformsItself()) {
        if (viewport.IsRectEmpty() || polygons != 1 || counts[0] < 0)
            return false;
        T2DArrayPoint pixels(points, counts[0]);
        // The region needs pixels, hence the viewport. What counts is the shape after the
        // transform: a rectangle that the world turns by 45 degrees is refused, and before SaveDC,
        // so that nothing is left to pop.
        pixels.Transform(worldTransform + T2DLtGeneral(viewport, bleedBox));
        if (!pixels.IsRect() || !dc || !dc->SaveDC())
            return false;
        ++clips;
        const TovixDC::Region region = MakeRegion(pixels.GetBBox());
        dc->SelectClipRgn(&region, RGN_AND);
        return true;
    }
    return PushClipPath(MakePath(points, counts, polygons, true));
}

bool DcRenderTreeDevice::PushPolyCurveClip(const T2DPolyCurve* curves) {
    // Rectangles take the way of polygons, which can succeed even where the context gets no
    // curves.
    if (curves && curves->IsRect())
        return PushPolyPolygonClip(T2DPolyPolygon(curves->GetBBox()));
    return curves && !TransformsItself() && PushClipPath(MakePath(*curves));
}

bool DcRenderTreeDevice::PopClip() {
    if (clips == 0)
        return false;
    --clips;
    const bool restored = dc->RestoreDC(-1);
    // RestoreDC also brings back the world transform from the time of the push. The current one
    // may be newer, so it is set again.
    ApplyWorldTransform();
    return restored;
}

// ---- Shapes

bool DcRenderTreeDevice::DrawPolyCurve(const T2DPolyCurve* curves) {
    if (!dc || !curves)
        return false;
    const bool fill = ApplyBrush(), stroke = ApplyPen();
    // Nothing to show counts as success; false would say that the shape could not be drawn.
    return (!fill && !stroke) || dc->Draw(MakePath(*curves), fill, stroke);
}

bool DcRenderTreeDevice::DrawPolyPolygon(const CPoint* points, const int* counts, int polygons, bool closed) {
    if (polygons == 0)
        return true;
    if (!dc || !points || !counts || polygons < 0)
        return false;
    const bool fill = ApplyBrush(), stroke = ApplyPen();
    return (!fill && !stroke) || dc->Draw(MakePath(points, counts, polygons, closed || fill), fill, stroke);
}

} // namespace TovixGDI
