#include "src/winmetafile/MetaFileDrawState.h"

#include "platform/gdi/Pens.h"
#include "platform/gdi/PlacedImage.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/Step.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/BorrowingSessions.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {
namespace {

// Points and glyphs are rounded to whole logical units, so both are drawn at least about this large.
constexpr int leastTargetSide = 1 << 17, leastFontHeight = 4096;

constexpr double clipTolerance = 4;
constexpr size_t mostRings     = 1024; // of a gradient

bool IsStraight(const T2DDblCurve& figure) {
    return std::ranges::none_of(figure.kinds,
                                [](BYTE kind) { return (kind & T2DNodeKind::mask) == T2DNodeKind::control; });
}

T2DCurve Mapped(const T2DDblCurve& figure, const T2DLtGeneral& transform, bool close) {
    T2DCurve curve;
    curve.kinds  = figure.kinds;
    curve.closed = figure.closed;
    curve.points.reserve(figure.points.size() + 1);
    for (const T2DDblPoint point : figure.points)
        curve.points.push_back(transform.ApplyTo(point).Round());
    if (close && !curve.closed)
        curve.AddClose();
    return curve;
}

// Here a line from a point to itself is a dot if its pen is round. In a page only one with a length is.
void KeepDot(std::span<CPoint> line, const CGDIPen* pen) {
    if (pen && pen->GetLineStyle()->GetLineCap() == CLineStyle::Round && !HasLength(line))
        ++line.back().x;
}

// In its own depth where nothing is transparent
Kernel::CPtr<CLtBitmap> CutOut(const TovixDC::PlacedImage& image, BYTE opacity) {
    const TovixPixels::View& from    = image.view;
    const bool               blended = from.HasTransparency() || opacity != 255;
    const auto               palette = blended ? std::span<const RGBQUAD>() : from.UsablePalette();
    const int depth = blended ? 32 : palette.empty() ? 24 : TovixPixels::Describe(from.layout).bitsPerPixel;

    const auto bitmap = Kernel::MakePtr<CLtBitmap>();
    if (!bitmap->CreateNoFill(image.source.Width(), image.source.Height(), depth,
                              palette.empty() ? nullptr : palette.data(), int(palette.size()),
                              Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top))
        throw std::bad_alloc();
    Kernel::CopyPixels(*bitmap, from, &image.source);
    if (!blended)
        return bitmap;

    const TovixPixels::View to = bitmap->GetView();
    const bool own = from.HasTransparency(); // else the fourth byte, if there is one, may be anything
    for (int y = 0; y < to.height && opacity != 255; ++y)
        for (BYTE *alpha = to.Row(y) + 3, *end = alpha + 4 * size_t(to.width); alpha < end; alpha += 4)
            *alpha = own ? BYTE((*alpha * opacity + 127) / 255) : opacity;
    bitmap->SetTransparent(true);
    return bitmap;
}

// The dashes of a plain pen are so many units long and have flat ends, those of a geometric one are in the
// file's units.
Kernel::CPtr<CLineStyle> MakeLineStyle(const TovixDC::Pen& pen, double width, double thinnest,
                                       double dashUnit, double scale) {
    const bool   geometric = pen.style & PS_GEOMETRIC;
    const double unit      = geometric ? scale : std::max(dashUnit, width / 3);
    const auto   percents =
        width > 0 ? CLineStyleDashed::GetPercents(TovixDC::GetDashes(pen), unit * 100 / width) : CWordArray();

    Kernel::CPtr<CLineStyle> style;
    const bool               solid = percents.empty();
    if (solid) {
        style = Kernel::MakePtr<CLineStyleSolid>(width);
    } else {
        const auto dashed = Kernel::MakePtr<CLineStyleDashed>(width);
        dashed->SetSegmentSpacing(percents);
        style = dashed;
    }
    const DWORD cap = pen.style & PS_ENDCAP_MASK, join = pen.style & PS_JOIN_MASK;
    style->SetLineCap(width <= thinnest || cap == PS_ENDCAP_FLAT || !(solid || geometric) ? CLineStyle::Flat
                      : cap == PS_ENDCAP_SQUARE ? CLineStyle::Extended
                                                : CLineStyle::Round);
    style->SetJoinStyle(join == PS_JOIN_MITER   ? CLineStyle::Join_Direct
                        : join == PS_JOIN_BEVEL ? CLineStyle::Join_Beveled
                                                : CLineStyle::Join_Rounded);
    return style;
}

struct Paint {
    COLORREF        colour;
    Fill::BlendMode mode = Fill::Normal;
};

// What a file combines bit by bit with what lies beneath; exact over black and white. The operations that
// turn the ground over before they combine it are shown as they look on white.
Paint GetPaint(COLORREF colour, int rop2) {
    constexpr COLORREF black = 0, white = 0xFFFFFF;
    const COLORREF     inverse = colour ^ white;
    switch (rop2) {
    case R2_BLACK:
    case R2_MASKPENNOT:
    case R2_NOTMERGEPEN:
        return {black};
    case R2_WHITE:
        return {white};
    case R2_NOTCOPYPEN:
    case R2_NOTMASKPEN:
        return {inverse};
    case R2_NOT:
        return {white, Fill::Difference};
    case R2_XORPEN:
        return {colour, Fill::Difference};
    case R2_NOTXORPEN:
        return {inverse, Fill::Difference};
    case R2_MASKPEN:
        return {colour, Fill::Darken};
    case R2_MASKNOTPEN:
        return {inverse, Fill::Darken};
    case R2_MERGEPEN:
        return {colour, Fill::Lighten};
    case R2_MERGENOTPEN:
        return {inverse, Fill::Lighten};
    default:
        return {colour};
    }
}

int ToFillMode(T2DFill rule) { return rule == T2DFill::Winding ? WINDING : ALTERNATE; }

} // namespace

std::optional<COLORREF> GetKeyColour(const CRenderContext& context) {
    const CTransparencyAttributes* keys = context.CurrentTransparencyAttributes();
    return keys && keys->IsTransparencyColourBased() ? std::optional(keys->GetTransparencyColour())
                                                     : std::nullopt;
}

CMetaFileDrawState::CMetaFileDrawState(CRenderContext& on, const CRect& destination, double leastLineWidth,
                                       double pixel)
    : context(on), keyColour(GetKeyColour(on)), transparency(on.CurrentBrush()->GetTransparency()),
      target(destination), leastWidth(leastLineWidth), dashUnit(pixel),
      strips([this](const T2DPolyCurve& shape, const CFill& gradient) {
          // Solid colours, which the strips were, take the context's shade, and gradients do not.
          const Kernel::CPtr<CFill> shaded = gradient.Clone();
          shaded->SetShade(context.CurrentShade());
          const CBrushSession filled(&context, shaded.get(), transparency.get());
          const BorrowedPen   noPen(&context, CGDIPen::GetNull());
          context.PushShade(0);
          context.PolyCurve(shape);
          context.PopShade();
          Finish();
      }) {
    const int64_t longer = std::max(std::abs(int64_t(target.Width())), std::abs(int64_t(target.Height())));
    if (longer == 0 || longer >= leastTargetSide)
        return;
    const int factor = int((leastTargetSide + longer - 1) / longer);
    target           = {0, 0, destination.Width() * factor, destination.Height() * factor};
    leastWidth *= factor;
    dashUnit *= factor;

    const T2DLtGeneral back = T2DLtScale(1. / factor) + T2DLtTranslate(destination.left, destination.top);
    transparency            = GetTransparencyUnder(back);
    context.PushWorldTransform(back);
    enlarged = true;
}

CMetaFileDrawState::~CMetaFileDrawState() {
    SelectClip(nullptr);
    if (enlarged)
        context.PopWorldTransform();
}

// ---- Attributes

// It keeps its place on the page while that transform is pushed.
Kernel::CPtr<const CFill> CMetaFileDrawState::GetTransparencyUnder(const T2DLtGeneral& transform) const {
    if (transparency->IsNone() || transparency->IsSolid())
        return transparency;
    const Kernel::CPtr<CFill> moved = transparency->Clone();
    moved->Transform(transform.GetInverse());
    return moved;
}

Kernel::CPtr<const CFill> CMetaFileDrawState::MakeFill(COLORREF value, int rop2) const {
    const Paint                    paint  = GetPaint(value, rop2);
    const std::unique_ptr<CColour> colour = context.MapColour(paint.colour);
    if (keyColour && colour->GetRGB() == *keyColour)
        return nullptr;
    auto fill = Kernel::MakePtr<CFillSolid>(*colour);
    if (paint.mode == Fill::Difference && context.IsCMYK()) {
        // The mode takes each ink by itself, and black would come out inverted like the others. So these are
        // the inks whose difference from bare paper is what RGB shows on white.
        const CRGBColour onWhite(colour->GetRGB() ^ 0xFFFFFF);
        const DWORD      inks = onWhite.GetKYMC(ForSurface(context.GetColourTransform(), true));
        fill                  = Kernel::MakePtr<CFillSolid>(CCMYKColour(~inks));
        fill->GetColour()->SetDeviceCol();
    }
    fill->SetBlendMode(paint.mode);
    return fill;
}

const CGDIPen* CMetaFileDrawState::SelectPen(const TovixDC::State& state, const T2DLtGeneral& toTarget) {
    const double scale = toTarget.ApplyTo(1.0);
    if (penSource && *penSource == *state.pen && penScale == scale && penMiter == state.miterLimit &&
        penRop2 == state.rop2)
        return pen.get();
    penSource = state.pen;
    penScale  = scale;
    penMiter  = state.miterLimit;
    penRop2   = state.rop2;
    pen       = nullptr;
    if ((state.pen->style & PS_STYLE_MASK) == PS_NULL)
        return nullptr;
    if (const auto fill = MakeFill(state.pen->colour, state.rop2)) {
        const double width = std::max(std::abs(state.pen->width) * scale, leastWidth);
        const auto   style = MakeLineStyle(*state.pen, width, leastWidth, dashUnit, scale);
        style->SetMiter(std::max(state.miterLimit, 1.f));
        pen = Kernel::MakePtr<CGDIPen>(fill.get(), transparency.get(), style.get());
    }
    return pen.get();
}

const CGDIBrush* CMetaFileDrawState::SelectBrush(const TovixDC::State& state) {
    if (!brushSource || *brushSource != *state.brush || brushRop2 != state.rop2) {
        brushSource     = state.brush;
        brushRop2       = state.rop2;
        const auto fill = state.brush->style == BS_NULL ? nullptr : MakeFill(state.brush->colour, state.rop2);
        brush           = fill ? Kernel::MakePtr<CGDIBrush>(fill.get(), transparency.get()) : nullptr;
    }
    return brush.get();
}

void CMetaFileDrawState::SelectClip(const TovixDC::Clip& wanted) {
    if (wanted == clip)
        return;
    for (; clipAreas > 0; --clipAreas)
        context.PopClipArea();
    clip = wanted;
    if (!clip)
        return;
    for (const TovixDC::Region& region : *clip) {
        T2DPolyCurve curves;
        for (const T2DDblCurve& figure : region.path.curves)
            if (figure.points.size() > 2)
                curves.Add(Mapped(figure, {}, true));
        T2DPolyPolygon area;
        curves.ExpandAdaptive(&area, clipTolerance);

        const ClipParameters parameters(nullptr, 0, ToFillMode(region.rule));
        context.PushClipArea(&area.points, &area.counts, &parameters);
        ++clipAreas;
    }
}

bool CMetaFileDrawState::Finish() {
    drawn = true;
    return !context.AbortDraw();
}

// ---- Drawing

// With a brush, open figures are closed.
void CMetaFileDrawState::DrawFigures(const T2DPolyDblCurve& shape, Figures which,
                                     const T2DLtGeneral& toTarget, const CGDIBrush* filling,
                                     const CGDIPen* stroking) {
    const bool closed = which != Figures::Open;
    const auto counts = [&](const T2DDblCurve& figure) {
        return figure.points.size() > 1 && (which == Figures::All || figure.closed == closed);
    };
    if (std::ranges::none_of(shape.curves, counts))
        return;
    const BorrowedBrush brushed(&context, filling ? filling : CGDIBrush::GetNull());
    const BorrowedPen   penned(&context, stroking ? stroking : CGDIPen::GetNull());

    if (!std::ranges::all_of(shape.curves, IsStraight)) {
        T2DPolyCurve curves;
        for (const T2DDblCurve& figure : shape.curves)
            if (counts(figure)) {
                curves.Add(Mapped(figure, toTarget, closed));
                if (!closed)
                    KeepDot(curves.curves.back().points, stroking);
            }
        context.PolyCurve(curves);
        return;
    }

    polygons.RemoveAll();
    for (const T2DDblCurve& figure : shape.curves) {
        if (!counts(figure))
            continue;
        const int first = int(polygons.points.size());
        for (const T2DDblPoint point : figure.points)
            polygons.points.push_back(toTarget.ApplyTo(point).Round());
        if (closed)
            polygons.points.AddClose(first);
        else
            KeepDot(std::span(polygons.points).subspan(first), stroking);
        polygons.counts.push_back(int(polygons.points.size()) - first);
    }
    if (polygons.counts.size() == 1)
        closed ? context.Polygon(polygons.points) : context.PolyLine(polygons.points);
    else
        closed ? context.PolyPolygon(polygons) : context.PolyPolyline(polygons);
}

bool CMetaFileDrawState::Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill,
                               bool stroke) {
    const T2DLtGeneral toTarget = state.ToDevice();
    const CGDIBrush*   filling  = fill ? SelectBrush(state) : nullptr;
    const CGDIPen*     stroking = stroke ? SelectPen(state, toTarget) : nullptr;
    if ((!filling && !stroking) || state.rop2 == R2_NOP)
        return true;
    if (state.clip != clip)
        Flush();
    SelectClip(state.clip);

    // What touches others may be a part of a gradient.
    const bool alone = stroking || filling->GetBlendMode() != Fill::Normal;
    if (!alone && IsNextRing(state, shape)) {
        rings.push_back({state, shape, brush});
        return (shape.curves.size() == 2 && rings.size() < mostRings) || Flush();
    }
    DrawRings();
    if (!alone && shape.curves.size() == 2 && state.fillMode == T2DFill::EvenOdd && transparency->IsNone()) {
        strips.Flush();
        rings.push_back({state, shape, brush});
        return !context.AbortDraw();
    }

    const auto strip = alone ? std::nullopt : GradientStrips::Find(shape, toTarget);
    if (!strip)
        return Flush() && DrawShape(state, shape, filling, stroking);
    strips.Add(*strip, *filling->GetFill()->GetLastColour(),
               [this, state, shape, ink = brush] { DrawShape(state, shape, ink.get(), nullptr); });
    return !context.AbortDraw();
}

bool CMetaFileDrawState::IsNextRing(const TovixDC::State& state, const T2DPolyDblCurve& shape) const {
    return !rings.empty() && (shape.curves.size() == 1 || shape.curves.size() == 2) &&
           shape.curves[0] == rings.back().shape.curves[1] && state.fillMode == T2DFill::EvenOdd &&
           state.ToDevice() == rings.back().state.ToDevice();
}

// Round and rectangular gradients come as rings that touch. Each reaches under some that follow and cover it
// again, so that nothing shows between them, even if they are narrower than a pixel.
void CMetaFileDrawState::DrawRings() {
    const std::vector<Ring> all   = std::exchange(rings, {});
    const size_t            reach = all.size() / 16 + (all.size() > 1);
    for (size_t i = 0; i < all.size(); ++i) {
        const T2DPolyDblCurve& last = all[std::min(i + reach, all.size() - 1)].shape;
        T2DPolyDblCurve        shape;
        shape.Add(all[i].shape.curves[0]);
        if (last.curves.size() == 2)
            shape.Add(last.curves[1]);
        DrawShape(all[i].state, shape, all[i].brush.get(), nullptr);
    }
}

bool CMetaFileDrawState::Flush() {
    DrawRings();
    strips.Flush();
    return !context.AbortDraw();
}

bool CMetaFileDrawState::DrawShape(const TovixDC::State& state, const T2DPolyDblCurve& shape,
                                   const CGDIBrush* filling, const CGDIPen* stroking) {
    const T2DLtGeneral    toTarget = state.ToDevice();
    const FillModeSession rule(context, ToFillMode(state.fillMode));

    if (std::ranges::all_of(shape.curves, &T2DDblCurve::IsClosed)) {
        DrawFigures(shape, Figures::All, toTarget, filling, stroking);
        return Finish();
    }
    if (filling)
        DrawFigures(shape, Figures::All, toTarget, filling, nullptr);
    if (stroking)
        for (const Figures which : {Figures::Closed, Figures::Open})
            DrawFigures(shape, which, toTarget, nullptr, stroking);
    return Finish();
}

bool CMetaFileDrawState::Text(const TovixDC::State& state, const TovixDC::TextRun& run) {
    const CString text = run.text.substr(0, run.text.find_last_not_of(u' ') + 1);
    if (text.empty() && run.glyphs.empty())
        return true;
    Flush();
    SelectClip(state.clip);

    LOGFONTW      font = *state.font;
    const int64_t factor =
        std::max<int64_t>(1, leastFontHeight / std::max<int64_t>(1, std::abs(int64_t(font.lfHeight))));
    const auto enlarge = [&](int32_t length) { return Clamp<int32_t>(length * factor); };
    font.lfHeight      = enlarge(font.lfHeight);
    font.lfWidth       = enlarge(font.lfWidth);
    font.lfUnderline = font.lfStrikeOut = 0; // they come as shapes

    CDWordArray advances = run.advances;
    advances.resize(std::min(advances.size(), run.glyphs.empty() ? text.size() : run.glyphs.size()));
    for (DWORD& advance : advances)
        advance = enlarge(int32_t(advance));

    const T2DLtGeneral transform = T2DLtScale(1. / double(factor)) + state.GetUpright() +
                                   T2DLtTranslate(run.at.x, run.at.y) + state.ToDevice();
    const CFillSolid        colour(*context.MapColour(state.textColour));
    const CTransformSession place(&context, transform);
    const CFontSession      selected(&context, &font);
    const CBrushSession     ink(&context, &colour, GetTransparencyUnder(transform).get());
    const CPenSession       noPen(&context, *CGDIPen::GetNull());
    context.TextOutW({}, text, run.glyphs.empty() ? nullptr : &run.glyphs, advances, nullptr,
                     TextAlign::Baseline | TextAlign::Left, false);
    return Finish();
}

bool CMetaFileDrawState::Picture(const TovixDC::State& state, const TovixDC::Image& image) {
    const TovixDC::PlacedImage placed(image, state.ToDevice());
    if (placed.source.IsRectEmpty())
        return true;
    Flush();
    SelectClip(state.clip);

    // The picture lies upright in a rectangle of its size on the target; the transform only moves, turns,
    // mirrors and shears it.
    const T2DLtScale   scale = placed.toDevice.GetScale();
    const CRect        rect(0, 0, std::max(1, RoundHalfUp(placed.source.Width() * scale.GetX())),
                            std::max(1, RoundHalfUp(placed.source.Height() * scale.GetY())));
    const T2DLtGeneral transform = T2DLtGeneral(placed.source, rect) + placed.toDevice;

    const CTransformSession place(&context, transform);
    const CBrushSession     veil(&context, CFill::GetNull(), GetTransparencyUnder(transform).get());
    const CPenSession       noPen(&context, *CGDIPen::GetNull());
    context.DrawBitmap(CutOut(placed, image.opacity).get(), rect);
    return Finish();
}

} // namespace TovixGDI
