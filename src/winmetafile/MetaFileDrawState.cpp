/*
 * Draws the shapes, text and pictures of a metafile on a render context. Shape, Text and Picture
 * each take the metafile's state, bring its attributes to the context, and return false once the
 * context wants to stop. Pens, brushes and the clip are kept until their source changes. Plain
 * fills may be held back as rings or strips, since they may be parts of a gradient; Flush draws
 * them before anything else lies over them or the clip changes. The destructor draws no rings that
 * are still held, so Flush has to come first.
 */
#include "src/winmetafile/MetaFileDrawState.h"

#include "platform/common/Values.h"
#include "platform/gdi/Pens.h"
#include "platform/gdi/PlacedImage.h"
#include "platform/geometry/Clip.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/attributes/FineLine.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/Step.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/BorrowingSessions.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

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
    // A line from (5, 5) to (5, 5) ends at (6, 5) afterwards. The line must have a point, which
    // DrawFigures sees to by skipping figures of fewer than two.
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
    // With full opacity the loop does not run and the copied alpha stands. Otherwise alpha 200
    // under opacity 128 becomes (25600 + 127) / 255 = 100, where 127 makes the division round to
    // the nearest.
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
    // Dashes are given in percent of the width. A plain pen's unit is at least a third of the
    // width: with a dash unit of 1 and a width of 30 it is 10. A width of 0, which cannot be
    // divided by, leaves the list empty and the line solid.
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
    // A style without cap or join bits reads as round, as PS_ENDCAP_ROUND and PS_JOIN_ROUND are 0.
    // So a solid plain pen wider than the thinnest gets round ends, and a dashed one flat ends.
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
    // Over white, pen AND NOT ground and NOT (pen OR ground) are both black, whatever the pen.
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
    // NOT (pen XOR ground) is the same as (NOT pen) XOR ground.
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
    // R2_COPYPEN, and R2_MERGEPENNOT, which over white leaves the pen's colour. R2_NOP also gets
    // this answer, but Shape returns before it draws.
    default:
        return {colour};
    }
}

Fill::BlendMode GetBlendMode(DWORD rop) {
    return rop == SRCAND      ? Fill::Darken
           : rop == SRCPAINT  ? Fill::Lighten
           : rop == SRCINVERT ? Fill::Difference
                              : Fill::Normal;
}

// These modes take each ink by itself. Black, which leaves the ground alone in light, is all of them.
bool NeedsOwnInks(Fill::BlendMode mode) { return mode == Fill::Difference || mode == Fill::Lighten; }

DWORD GetInksToBlend(COLORREF colour, Fill::BlendMode mode, const CGDIColourTransform* transform) {
    // Black is turned into white first; where white takes no ink, the complement is full ink in
    // all four, and that leaves the ground alone.
    if (mode == Fill::Difference) // from bare paper it is what RGB shows on white
        return ~CRGBColour(colour ^ 0xFFFFFF).GetKYMC(ForSurface(transform, true));
    // The black ink is the smallest of the other three, which keep their full value: (128, 128,
    // 128) gives 127 for each of the four, and pure red gives 0, 255, 255 and 0.
    const BYTE cyan = ~RedOf(colour), magenta = ~GreenOf(colour), yellow = ~BlueOf(colour);
    return MakeKymc(cyan, magenta, yellow, std::min({cyan, magenta, yellow}));
}

Kernel::CPtr<CBitmap> ToInksThatBlend(const CBitmap& picture, Fill::BlendMode mode,
                                      const CGDIColourTransform* transform) {
    const bool alpha = picture.IsTransparent();
    const auto made  = Kernel::MakePtr<CCMYKBitmap>(picture.Width(), picture.Height(), alpha ? 40 : 32);
    const TovixPixels::View             from = picture.GetView(), to = made->GetView();
    std::unordered_map<COLORREF, DWORD> known;
    TovixPixels::Colour32               run[TovixPixels::runLength];
    for (int y = 0; y < to.height; ++y) {
        BYTE* ink = to.Row(y);
        for (int x = 0, count; x < to.width; x += count) {
            count = std::min(TovixPixels::runLength, to.width - x);
            TovixPixels::ReadAsSeen(from, x, y, count, run);
            for (const TovixPixels::Colour32 pixel : std::span(run, count)) {
                // Each distinct colour is converted once. The alpha byte is masked off, so pixels
                // that differ only in it share an entry.
                const auto [found, isNew] = known.try_emplace(pixel & 0xFFFFFF);
                if (isNew)
                    found->second = GetInksToBlend(pixel & 0xFFFFFF, mode, transform);
                for (const BYTE level : {CyanOf(found->second), MagentaOf(found->second),
                                         YellowOf(found->second), BlackOf(found->second)})
                    *ink++ = level;
                if (alpha)
                    *ink++ = BYTE(pixel >> 24);
            }
        }
    }
    made->SetTransparent(alpha);
    return made;
}

int ToFillMode(T2DFill rule) { return rule == T2DFill::Winding ? WINDING : ALTERNATE; }

// The side of a pixel of 96 to the inch, in device units. Where the view makes no page, it is one of the
// context's own. What records or captures has the units of a page, unless the place is in pixels.
double GetPatternPixel(const CRenderContext& context, const CRect& place) {
    constexpr double finest = 4800;
    if ((context.IsRecording() || context.IsVector()) &&
        !HasFewUnits(context.GetCurrentTransform().ApplyToMaxRect(place)))
        return TCUnit::GetAppUpi() / 96.;
    const double dpi = context.HasRasterDpi()
                           ? context.GetRasterDpi()
                           : context.GetViewTransform().ApplyTo(double(TCUnit::GetAppUpi()));
    // Up to 4800 dots to the inch the side is dpi / 96, such as 6.25 at 600; beyond that it is 1.
    // It never falls below the context's dash unit.
    return std::max(dpi <= finest ? dpi / 96 : 1, context.GetDashUnit());
}

// Through the pixels of which x * column + y * row, after each eight, is the first number
struct HatchLines {
    int x, y, first;
};
// Level lines fill rows 3, 11, 19 and so on, upright ones columns 4, 12, 20. Falling lines pass
// through (0, 0) and (1, 1), rising ones through (7, 0) and (6, 1).
constexpr HatchLines level{0, 1, 3}, upright{1, 0, 4}, falling{1, -1, 0}, rising{1, 1, 7};

std::span<const HatchLines> GetHatchLines(DWORD hatch) {
    // Hatches 0 to 3 take one entry, 4 takes entries 4 and 5, and 5 takes 6 and 7. The array is
    // static because the span outlives the call.
    static constexpr HatchLines all[] = {level, upright, falling, rising, level, upright, falling, rising};
    return hatch < 4 ? std::span(all).subspan(hatch, 1) : std::span(all).subspan(hatch == 4 ? 4 : 6, 2);
}

// Over the box: the lines, or what lies between them
void AddHatch(T2DPolyPolygon& stripes, const CRect& box, double pixel, const HatchLines& lines,
              bool between) {
    constexpr int    step = 8;
    const T2DDblRect area(box.left / pixel, box.right / pixel, box.top / pixel, box.bottom / pixel);
    const auto [low, high] = std::minmax(
        {lines.x * area.left + lines.y * area.top, lines.x * area.left + lines.y * area.bottom,
         lines.x * area.right + lines.y * area.top, lines.x * area.right + lines.y * area.bottom});
    const auto add = [&](double x, double y) {
        stripes.points.push_back(T2DDblPoint(x * pixel, y * pixel).Round());
    };
    const double width = between ? step - 1 : 1;
    // As first + between is at most 8, one step back always starts at or below low. For level
    // lines over rows 0 to 20 the stripes are -5 to -4, 3 to 4, 11 to 12 and 19 to 20, and the
    // gaps -4 to 3, 4 to 11 and 12 to 19.
    for (double from = (std::floor(low / step) - 1) * step + lines.first + between; from < high;
         from += step) {
        const double to = from + width;
        if (lines.x == 0) {
            add(area.left, from), add(area.right, from), add(area.right, to), add(area.left, to);
        } else {
            // Here lines.x is 1, so the column is from - lines.y * row: a rising line at column 7
            // in row 0 is at -13 in row 20. Such stripes stick out of the box, and DrawHatch cuts
            // them with the shape.
            add(from - lines.y * area.top, area.top), add(to - lines.y * area.top, area.top);
            add(to - lines.y * area.bottom, area.bottom), add(from - lines.y * area.bottom, area.bottom);
        }
        stripes.points.AddClose(int(stripes.points.size()) - 4);
        stripes.counts.push_back(5);
    }
}

} // namespace

std::optional<COLORREF> GetKeyColour(const CRenderContext& context) {
    const CTransparencyAttributes* keys = context.CurrentTransparencyAttributes();
    return keys && keys->IsTransparencyColourBased() ? std::optional(keys->GetTransparencyColour())
                                                     : std::nullopt;
}

// The pattern pixel comes in device units and is taken back into the units in force; without an
// inverse the caller's pixel stands in. The strips callback holds this, so the object must stay
// where it was made.
CMetaFileDrawState::CMetaFileDrawState(CRenderContext& on, const CRect& destination, double leastLineWidth,
                                       double pixel)
    : context(on), keyColour(GetKeyColour(on)), transparency(on.CurrentBrush()->GetTransparency()),
      target(destination), leastWidth(leastLineWidth), dashUnit(pixel),
      patternPixel(on.GetCurrentTransform().HasInverse()
                       ? on.GetInverseTransform().ApplyTo(GetPatternPixel(on, destination))
                       : pixel),
      strips([this](const T2DPolyCurve& shape, const CFill& gradient) {
          // Solid colours, which the strips were, take the context's shade, and gradients do not.
          const Kernel::CPtr<CFill> shaded = gradient.Clone();
          shaded->SetShade(context.CurrentShade());
          const CBrushSession filled(&context, shaded.get(), transparency.get());
          const BorrowedPen   noPen(&context, CGDIPen::GetNull());
          // The copy carries the shade already, so the context adds none of its own.
          context.PushShade(0);
          context.PolyCurve(shape);
          context.PopShade();
          Finish();
      }) {
    const int64_t longer = std::max(std::abs(int64_t(target.Width())), std::abs(int64_t(target.Height())));
    if (longer == 0 || longer >= leastTargetSide)
        return;
    // Rounded up: a side of 1000 gives 132 and grows to 132000. As longer is below 131072, the
    // product stays under twice that and fits an int.
    const int factor = int((leastTargetSide + longer - 1) / longer);
    // The enlarged target starts at 0, 0, and a negative side stays negative. The lengths below
    // grow by the same factor, so that they look the same on the page.
    target           = {0, 0, destination.Width() * factor, destination.Height() * factor};
    leastWidth *= factor;
    dashUnit *= factor;
    patternPixel *= factor;

    const T2DLtGeneral back = T2DLtScale(1. / factor) + T2DLtTranslate(destination.left, destination.top);
    transparency            = GetTransparencyUnder(back);
    context.PushWorldTransform(back);
    enlarged = true;
}

CMetaFileDrawState::~CMetaFileDrawState() {
    // The clip areas were pushed after the transform, so they are popped before it.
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
    // The inverse cancels the transform, which therefore must have one.
    moved->Transform(transform.GetInverse());
    return moved;
}

Kernel::CPtr<const CFill> CMetaFileDrawState::MakeFill(COLORREF value, int rop2) const {
    const Paint                    paint  = GetPaint(value, rop2);
    const std::unique_ptr<CColour> colour = context.MapColour(paint.colour);
    // Compared after mapping. Null means that nothing is drawn in this colour; the callers turn it
    // into no pen or no brush.
    if (keyColour && colour->GetRGB() == *keyColour)
        return nullptr;
    auto fill = Kernel::MakePtr<CFillSolid>(*colour);
    if (NeedsOwnInks(paint.mode) && context.IsCMYK()) {
        fill = Kernel::MakePtr<CFillSolid>(
            CCMYKColour(GetInksToBlend(colour->GetRGB(), paint.mode, context.GetColourTransform())));
        fill->GetColour()->SetDeviceCol();
    }
    fill->SetBlendMode(paint.mode);
    return fill;
}

// In its own colours, which pass the context's mapper
Kernel::CPtr<const CFill> CMetaFileDrawState::MakePattern(const TovixPixels::PixelStore& pattern) const {
    const auto              tile = Kernel::MakePtr<CLtBitmap>(CSize(pattern.width, pattern.height), 32);
    const TovixPixels::View to = tile->GetView(), from = pattern.GetView();
    const auto              write = TovixPixels::GetColourRows<TovixPixels::Colour32>(to.layout).write;
    std::unordered_map<COLORREF, TovixPixels::Colour32> known;
    TovixPixels::Colour32                               run[TovixPixels::runLength];
    bool                                                anyKey = false;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0, count; x < to.width; x += count) {
            count = std::min(TovixPixels::runLength, to.width - x);
            TovixPixels::ReadAsSeen(from, x, y, count, run);
            for (TovixPixels::Colour32& pixel : std::span(run, count)) {
                const auto [found, isNew] = known.try_emplace(pixel & 0xFFFFFF);
                if (isNew) {
                    const COLORREF mapped = context.MapColour(pixel & 0xFFFFFF)->GetRGB() & 0xFFFFFF;
                    // Alpha is 0 for the key colour and 255 for the others. Without a key the
                    // comparison is false for every colour, and the tile stays opaque.
                    found->second         = mapped == keyColour ? mapped : mapped | 0xFF000000;
                    anyKey |= mapped == keyColour;
                }
                pixel = found->second;
            }
            write(to, x, y, count, run);
        }
    tile->SetTransparent(anyKey);
    const double width = pattern.width * patternPixel, height = pattern.height * patternPixel;
    const auto   fill = Kernel::MakePtr<CFillBitmap>();
    fill->SetBitmapForFill(tile);
    // The centre, the middle of the right edge and the middle of the top edge. A pattern of 8 by 8
    // at 6.25 units to the pixel gives (25, 25), (50, 25) and (25, 0).
    fill->SetControlsForTiling({width / 2, height / 2}, {width, height / 2}, {width / 2, 0});
    fill->SetShade(context.CurrentShade());
    return fill;
}

// The pen is kept while its value, the scale, the miter limit and the raster operation stay the
// same; null is kept as well. The context's colour mapping is not compared, so it must not change
// in the meantime. The returned pointer lasts until another pen is made.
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
        // A pen of width 0, or one that would come out thinner, gets the least width.
        const double width = std::max(std::abs(state.pen->width) * scale, leastWidth);
        const auto   style = MakeLineStyle(*state.pen, width, leastWidth, dashUnit, scale);
        style->SetMiter(std::max(state.miterLimit, 1.f));
        pen = Kernel::MakePtr<CGDIPen>(fill.get(), transparency.get(), style.get());
    }
    return pen.get();
}

// Patterns are used only under R2_COPYPEN; under another operation the brush's plain colour stands
// for them. A hatched brush also gets its plain colour here, and DrawHatch draws the lines with
// it.
const CGDIBrush* CMetaFileDrawState::SelectBrush(const TovixDC::State& state) {
    if (!brushSource || *brushSource != *state.brush || brushRop2 != state.rop2) {
        brushSource     = state.brush;
        brushRop2       = state.rop2;
        const auto fill = state.brush->style == BS_NULL ? nullptr
                          : state.brush->pattern && state.rop2 == R2_COPYPEN
                              ? MakePattern(*state.brush->pattern)
                              : MakeFill(state.brush->colour, state.rop2);
        brush           = fill ? Kernel::MakePtr<CGDIBrush>(fill.get(), transparency.get()) : nullptr;
    }
    return brush.get();
}

// Callers flush before the clip changes, since what is held back belongs to the old one. A null
// clip pops the areas and pushes none.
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
        // Figures of one or two points enclose nothing. A region left without figures is still
        // pushed, so that clipAreas counts one for each region.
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

// False asks the caller to stop playing; it does not mean that the drawing failed.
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

    // One curve sends the whole shape through PolyCurve, as its figures must be filled together.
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
        // Counted after closing: a triangle of three points gives 4.
        polygons.counts.push_back(int(polygons.points.size()) - first);
    }
    // Several figures go in one call, so that the fill rule sees them together and leaves their
    // holes open.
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
    // A hatched shape goes on even without a brush, for its background may still have to be
    // painted when the lines have the key colour.
    const bool         hatched  = fill && state.brush->style == BS_HATCHED && state.brush->hatch < 6;
    // After this test a shape with neither pen nor hatch has a brush, which the condition for
    // alone relies on.
    if ((!filling && !stroking && !hatched) || state.rop2 == R2_NOP)
        return true;
    if (state.clip != clip)
        Flush();
    SelectClip(state.clip);

    // What touches others may be a part of a gradient.
    const bool alone =
        stroking || hatched || !filling->GetFill()->IsSolid() || filling->GetBlendMode() != Fill::Normal;
    if (!alone && IsNextRing(state, shape)) {
        rings.push_back({state, shape, brush});
        // A shape of one figure is the core and ends the run, as does the ring that makes it 1024.
        // Both are flushed at once, so every ring that stays held has the second figure that
        // IsNextRing reads.
        return (shape.curves.size() == 2 && rings.size() < mostRings) || Flush();
    }
    DrawRings();
    // Rings are drawn reaching under each other, which would show through transparency.
    if (!alone && shape.curves.size() == 2 && state.fillMode == T2DFill::EvenOdd && transparency->IsNone()) {
        strips.Flush();
        rings.push_back({state, shape, brush});
        return !context.AbortDraw();
    }

    // False means too many lines, and the shape is then filled with the plain colour of the lines
    // further down.
    if (hatched && DrawHatch(state, shape, filling))
        return stroking ? DrawShape(state, shape, nullptr, stroking) : !context.AbortDraw();
    const auto strip = alone ? std::nullopt : GradientStrips::Find(shape, toTarget);
    if (!strip)
        return Flush() && DrawShape(state, shape, filling, stroking);
    // The shape and its brush are copied into the callback, because a later shape may replace the
    // member before it runs.
    strips.Add(*strip, *filling->GetFill()->GetLastColour(),
               [this, state, shape, ink = brush] { DrawShape(state, shape, ink.get(), nullptr); });
    return !context.AbortDraw();
}

// The outer figure must equal the inner one of the last ring. The points are compared before the
// transform, so the transforms must be equal too, and only the even-odd rule is sure to make a
// ring of two figures.
bool CMetaFileDrawState::IsNextRing(const TovixDC::State& state, const T2DPolyDblCurve& shape) const {
    return !rings.empty() && (shape.curves.size() == 1 || shape.curves.size() == 2) &&
           shape.curves[0] == rings.back().shape.curves[1] && state.fillMode == T2DFill::EvenOdd &&
           state.ToDevice() == rings.back().state.ToDevice();
}

// Round and rectangular gradients come as rings that touch. Each reaches under some that follow and cover it
// again, so that nothing shows between them, even if they are narrower than a pixel.
void CMetaFileDrawState::DrawRings() {
    const std::vector<Ring> all   = std::exchange(rings, {});
    // With 32 rings the reach is 3: ring 0 takes the hole of ring 3 and so lies under rings 1 to
    // 3, which are drawn after it. A single ring gives 0 and is drawn as it came.
    const size_t            reach = all.size() / 16 + (all.size() > 1);
    for (size_t i = 0; i < all.size(); ++i) {
        const T2DPolyDblCurve& last = all[std::min(i + reach, all.size() - 1)].shape;
        T2DPolyDblCurve        shape;
        shape.Add(all[i].shape.curves[0]);
        // The hole is left out only if the run ends in a core, which then covers the middle;
        // otherwise the opening in the last ring stays free.
        if (last.curves.size() == 2)
            shape.Add(last.curves[1]);
        DrawShape(all[i].state, shape, all[i].brush.get(), nullptr);
    }
}

// Rings and strips are never held at the same time, since Shape draws the one before it keeps the
// other, so their order here does not matter.
bool CMetaFileDrawState::Flush() {
    DrawRings();
    strips.Flush();
    return !context.AbortDraw();
}

// As shapes, which are sharp on every output. Between the lines lies the file's background, if it is opaque.
// False: they would be too many.
bool CMetaFileDrawState::DrawHatch(const TovixDC::State& state, const T2DPolyDblCurve& shape,
                                   const CGDIBrush* lines) {
    constexpr double mostLines = 4096;
    T2DPolyCurve     curves;
    for (const T2DDblCurve& figure : shape.curves)
        if (figure.points.size() > 1)
            curves.Add(Mapped(figure, state.ToDevice(), true));
    T2DPolyPolygon area;
    curves.ExpandAdaptive(&area, clipTolerance);
    const CRect box = area.GetBBox();
    // About the number of diagonal lines over the box: sides that add up to 80000 at 100 units to
    // the pixel give 100. The shape has not been touched yet, so the caller can still fill it
    // plainly.
    if ((double(box.Width()) + box.Height()) / (8 * patternPixel) > mostLines)
        return false;
    Flush();

    const FillModeSession evenOdd(context, ALTERNATE);
    const BorrowedPen     noPen(&context, CGDIPen::GetNull());
    const auto            draw = [&](const T2DPolyPolygon& piece, const CGDIBrush* with) {
        const BorrowedBrush brushed(&context, with);
        if (!piece.IsEmpty())
            context.PolyPolygon(piece);
    };
    const std::span<const HatchLines> kinds = GetHatchLines(state.brush->hatch);
    if (const auto paper = state.backMode == OPAQUE ? MakeFill(state.backColour, state.rop2) : nullptr) {
        const CGDIBrush gaps(paper.get(), transparency.get());
        T2DPolyPolygon  rest         = area;
        // Opaque paper goes under the whole shape, and the lines cover it. Otherwise it is cut to
        // the gaps, since it would show or blend beneath the lines.
        const bool      showsBeneath = !transparency->IsNone() || paper->GetBlendMode() != Fill::Normal;
        T2DFill         rule         = state.fillMode;
        for (const HatchLines& kind : showsBeneath ? kinds : std::span<const HatchLines>()) {
            T2DPolyPolygon between;
            AddHatch(between, box, patternPixel, kind, true);
            // For a crossed hatch the gaps of both kinds are taken in turn. Only the first cut
            // uses the file's fill rule, as its result is even-odd.
            T2DShapeMan::Intersect(rest, rule, between, T2DFill::EvenOdd, &rest);
            rule = T2DFill::EvenOdd;
        }
        const FillModeSession own(context, ToFillMode(rule));
        draw(rest, &gaps);
    }
    // To cut crossing lines with each other takes long, and only shows where the ground shows through.
    if (lines) {
        const bool     apart = transparency->IsNone() && lines->GetBlendMode() == Fill::Normal;
        T2DPolyPolygon all;
        for (const HatchLines& kind : kinds) {
            AddHatch(all, box, patternPixel, kind, false);
            if (apart || &kind == &kinds.back()) {
                // The corners of every stripe go round the same way, so winding joins crossing
                // stripes into one area instead of leaving holes where they meet.
                T2DShapeMan::Intersect(area, state.fillMode, all, T2DFill::Winding, &all);
                draw(all, lines);
                all.RemoveAll();
            }
        }
    }
    Finish();
    return true;
}

bool CMetaFileDrawState::DrawShape(const TovixDC::State& state, const T2DPolyDblCurve& shape,
                                   const CGDIBrush* filling, const CGDIPen* stroking) {
    const T2DLtGeneral    toTarget = state.ToDevice();
    const FillModeSession rule(context, ToFillMode(state.fillMode));

    // Brush and pen can share one pass only here: with Figures::All an open figure is closed, and
    // the pen would draw the closing edge.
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
    // For a text of blanks alone find_last_not_of gives npos, and npos + 1 is 0, so nothing is
    // left. Glyphs without text are still drawn.
    const CString text = run.text.substr(0, run.text.find_last_not_of(u' ') + 1);
    if (text.empty() && run.glyphs.empty())
        return true;
    Flush();
    SelectClip(state.clip);

    LOGFONTW      font = *state.font;
    // A height of 12 gives 341 and becomes 4092; heights above 2048 give 1 and stay. A height of 0
    // counts as 1 here and remains 0.
    const int64_t factor =
        std::max<int64_t>(1, leastFontHeight / std::max<int64_t>(1, std::abs(int64_t(font.lfHeight))));
    const auto enlarge = [&](int32_t length) { return Clamp<int32_t>(length * factor); };
    font.lfHeight      = enlarge(font.lfHeight);
    font.lfWidth       = enlarge(font.lfWidth);
    font.lfUnderline = font.lfStrikeOut = 0; // they come as shapes

    CDWordArray advances = run.advances;
    advances.resize(std::min(advances.size(), run.glyphs.empty() ? text.size() : run.glyphs.size()));
    // Read as signed, so that a negative advance stays negative; Clamp holds the product in 32
    // bits.
    for (DWORD& advance : advances)
        advance = enlarge(int32_t(advance));

    // Applied from left to right: back to the font's size, through GetUpright, to the run's place,
    // then to the target. The text itself is therefore drawn at the origin.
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
    // At least one unit each way, so that a thin picture does not vanish. A source of 100 by 50 at
    // a scale of 2.5 gives 250 by 125.
    const CRect        rect(0, 0, std::max(1, RoundHalfUp(placed.source.Width() * scale.GetX())),
                            std::max(1, RoundHalfUp(placed.source.Height() * scale.GetY())));
    // Leads from rect back to the source rectangle and on to the target, so the scale already in
    // rect is not applied twice.
    const T2DLtGeneral transform = T2DLtGeneral(placed.source, rect) + placed.toDevice;

    Kernel::CPtr<CBitmap> bitmap = CutOut(placed, image.opacity);
    const Fill::BlendMode mode   = GetBlendMode(image.rop);
    const auto            blend  = Kernel::MakePtr<CFillNone>();
    // This fill has no colour; it only brings the blend mode to the drawing of the bitmap.
    blend->SetBlendMode(mode);
    if (context.IsCMYK() && NeedsOwnInks(mode))
        bitmap = ToInksThatBlend(*bitmap, mode, context.GetColourTransform());

    const CTransformSession place(&context, transform);
    const CBrushSession     veil(&context, blend.get(), GetTransparencyUnder(transform).get());
    const CPenSession       noPen(&context, *CGDIPen::GetNull());
    context.DrawBitmap(bitmap.get(), rect);
    return Finish();
}

} // namespace TovixGDI
