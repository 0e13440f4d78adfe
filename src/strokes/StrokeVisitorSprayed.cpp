/*
 * Lays textured rectangles, the dabs, along a path and paints them. Generate walks the path by
 * distance and gives each dab a centre, size, angle, opacity and texture, which controllers draw
 * from stored values that carry over from dab to dab. It also extends the bounding box, from which
 * Output sizes its bitmap, so it has to run before Output can paint anything. Painting goes
 * through TextureSourceDest, for thin strokes by way of an enlarged picture that is then reduced.
 */
#include "src/strokes/StrokeVisitorSprayed.h"

#include "platform/base/Verify.h"
#include "platform/raster/Plane.h"
#include "platform/raster/Resample.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/StrokeOutput.h"
#include "src/strokes/StrokePressure.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

using std::numbers::pi;

bool IsSet(double setting) { return std::abs(setting) > 1e-4; }

// No controlled size or step falls below a tenth.
double FromATenth(double value) { return 0.1 + 0.9 * value; }

// Begins as a box without extent at the first corner, so that nothing but the dab's own corners
// counts.
T2DDblRect GetBox(const Texture::CPolygon& dab) {
    T2DDblRect box(dab.v[0].x, dab.v[0].x, dab.v[0].y, dab.v[0].y);
    for (int i = 1; i < 4; ++i)
        box |= PlaceOf(dab.v[i]);
    return box;
}

// The corners run round the rectangle, starting at the left with positive y. Corners 1 and 2
// therefore span its height, which TextureSourceDest measures between them.
Texture::CPolygon MakeDab(T2DDblSize halfSize, const T2DLtGeneral& toDevice, double opacity) {
    Texture::CPolygon dab{.n = 4};
    for (int i = 0; i < 4; ++i) {
        const bool right = i == 1 || i == 2, top = i >= 2;
        dab.v[i] = {.u = float(right), .v = float(top), .opacity = Clamp<float>(opacity), .edge = 0};
        MoveTo(dab.v[i], toDevice.ApplyTo(T2DDblPoint(right ? halfSize.cx : -halfSize.cx,
                                                      top ? -halfSize.cy : halfSize.cy)));
    }
    return dab;
}

} // namespace

// What one call of Generate works with
struct CStrokeVisitor_Sprayed::Run {
    const CStroke_SprayBrush& brush;
    T2DDblSize                size, halfSize; // of an undisturbed dab; of the last one
    double                    least = 0.1, most = 1, widthScale = 1, opacityScale = 1;
    // Empty without a pressure profile; controllers that follow pressure then leave their values
    // as they are.
    std::optional<double>     pressure;

    // The overlap is a share of the dab's width: 0.25 of 40 gives 10. An overlap of 0 counts as
    // 0.01, and the resulting 0.4 is raised to 1, so Generate can divide by the spacing.
    double GetSpacing() const { return std::max(1.0, std::max(0.01, brush.GetOverlap()) * size.cx); }
    double Respond(double value, double scale) const {
        return GetPressureResponse(Between(least, most, value), scale);
    }
};

CStrokeVisitor_Sprayed::CStrokeVisitor_Sprayed(IDrawingLineRenderer* through, const CStroke& drawn,
                                               int randomSeed)
    : CStrokeVisitor(through, drawn), seed(randomSeed) {
    Create(through);
}

void CStrokeVisitor_Sprayed::Create(const IDrawingLineRenderer* through) { sampler = GetSampler(through); }

const CBitmap* CStrokeVisitor_Sprayed::GetStrokeTexture(int index) const {
    return GetStroke().GetTexture(index, std::max(RoundHalfUp(GetDestWidth()), leastCopy));
}

// ---- Controllers

void CStrokeVisitor_Sprayed::EvaluateControlledValue(int& value, StrokeBrushController controller,
                                                     int minimum, int count, TCRandom& random,
                                                     const double* pressure) const {
    // The remainders below would divide by zero.
    if (count <= 0)
        return;
    // Pressure is cut into equal bands: with a count of 4, 0.6 gives 2, while full pressure would
    // give 4 and is held at 3. Forward and Backward wrap round at the ends. With any other
    // controller, or with no pressure to follow, the value stays.
    if (controller == Controller_Random)
        value = random() % count;
    else if (pressure && (controller == Controller_Pressure || controller == Controller_InvertedPressure))
        value = std::max(
            minimum, std::min(ToInt(std::floor(
                                  count * (controller == Controller_Pressure ? *pressure : 1 - *pressure))),
                              count - 1));
    else if (controller == Controller_Forward)
        value = SaturatedSum(value, 1) % count;
    else if (controller == Controller_Backward)
        value = value > 0 ? value - 1 : count - 1;
}

void CStrokeVisitor_Sprayed::EvaluateControlledNormalisedValue(double&               value,
                                                               StrokeBrushController controller,
                                                               TCRandom& random, double step,
                                                               const double* pressure) const {
    // Forward and Backward go round within 0 to 1: with a step of 0.1, 0.95 goes forward to 0.05,
    // and 0.05 goes back to 0.95, because the floor of -0.05 is -1.
    if (controller == Controller_Random)
        value = random() / 32767.0;
    else if (pressure && (controller == Controller_Pressure || controller == Controller_InvertedPressure))
        value = controller == Controller_Pressure ? *pressure : 1 - *pressure;
    else if (controller == Controller_Forward)
        value = std::fmod(value + step, 1);
    else if (controller == Controller_Backward)
        value = value - step - std::floor(value - step);
}

double CStrokeVisitor_Sprayed::Next(Quantity& quantity, StrokeBrushController controller,
                                    const Run& run) const {
    // Each quantity has its own value and its own random numbers, so drawing for one doesn't shift
    // the sequence of another. A call moves the quantity on; whoever needs the same draw again has
    // to read its value instead, as GetStep does with the scale.
    EvaluateControlledNormalisedValue(quantity.value, controller, quantity.random, 0.1,
                                      run.pressure ? &*run.pressure : nullptr);
    return quantity.value;
}

// ---- One dab

T2DDblPoint CStrokeVisitor_Sprayed::GetCentre(const Run& run, CPoint onPath, double direction) {
    const CStroke_SprayBrush& brush = run.brush;
    // Here the jitter quantities don't move on either. One axis with a controller and one jitter
    // that is set are enough to go on.
    if ((brush.GetJitterXController() == Controller_Fixed &&
         brush.GetJitterYController() == Controller_Fixed) ||
        (!IsSet(brush.GetJitterX()) && !IsSet(brush.GetJitterY())))
        return onPath;
    // The draw from 0 to 1 becomes -1 to 1: with 0.75, a jitter of 0.5 and a width of 40 the dab
    // moves 10 along the path.
    const double along =
        (2 * Next(jitterX, brush.GetJitterXController(), run) - 1) * brush.GetJitterX() * run.size.cx;
    const double across =
        (2 * Next(jitterY, brush.GetJitterYController(), run) - 1) * brush.GetJitterY() * run.size.cx;

    const T2DDblSize away = T2DLtRotate::Radians(direction).ApplyTo(T2DDblSize(along, -across));
    // Whole offsets keep the centre on whole coordinates, like the point on the path. Halves go
    // up, so -2.5 becomes -2.
    return Moved(onPath, {std::floor(away.cx + 0.5), std::floor(away.cy + 0.5)});
}

// Without a scale controller, the jitter builds on the size of the dab before.
void CStrokeVisitor_Sprayed::Resize(Run& run) {
    const CStroke_SprayBrush& brush = run.brush;
    // The factor applies to the undisturbed size, so the factors of successive dabs don't
    // multiply.
    if (brush.GetScaleController() != Controller_Fixed) {
        const double factor = run.Respond(Next(scale, brush.GetScaleController(), run), run.widthScale);
        run.halfSize        = {run.size.cx / 2 * factor, run.size.cy / 2 * factor};
    }
    if (brush.GetJitterSizeController() != Controller_Fixed) {
        // A draw of 0.75 with a jitter of 0.4 gives the factor 1.1. The factor is stored in place
        // of the draw, and a Forward or Backward controller goes on from it at the next dab.
        jitterSize.value =
            (Next(jitterSize, brush.GetJitterSizeController(), run) - 0.5) * brush.GetJitterSize() + 1;
        run.halfSize = {run.halfSize.cx * jitterSize.value, run.halfSize.cy * jitterSize.value};
    }
}

double CStrokeVisitor_Sprayed::GetAngle(const Run& run, double direction) {
    const CStroke_SprayBrush& brush = run.brush;
    const double              free  = brush.GetRotateAngleController() == Controller_Fixed
                                          ? 0
                                          : 2 * pi * Next(angle, brush.GetRotateAngleController(), run);

    // The turn gathered so far comes from earlier dabs; this dab's share is added afterwards and
    // shows from the next one on. With an increment of 1, a free angle of 0.5 turns all later dabs
    // by 0.5.
    double total = turned + free + brush.GetRotationOffset();
    turned += free * brush.GetRotationIncrement();
    // A direction of 1.5 pi counts as -0.5 pi, so half the weight turns the dab by -0.25 pi and
    // not by 0.75 pi.
    if (std::abs(brush.GetRotateWithPath()) > CLineStyle::epsilon) // the short way round
        total += Next(pathWeight, brush.GetRotateWithPathController(), run) * brush.GetRotateWithPath() *
                 (direction <= pi ? direction : direction - 2 * pi);
    // FromATenth yields 0.1 to 1, so the variance is applied with a factor from -0.8 to 1. A fixed
    // controller doesn't switch it off; its stored value is used.
    if (IsSet(brush.GetRotationVariance()))
        total += (2 * FromATenth(Next(angleVariance, brush.GetRotateVarianceController(), run)) - 1) *
                 brush.GetRotationVariance();
    return total;
}

double CStrokeVisitor_Sprayed::GetOpacity(const Run& run) {
    const CStroke_SprayBrush& brush   = run.brush;
    double                    opacity = std::clamp(flow, 0.0, 1.0);
    const bool                jitters =
        brush.GetJitterOpacityController() != Controller_Fixed && IsSet(brush.GetJitterOpacity());
    // Jitter can only take opacity away: a setting of 0.4 and a draw of 0.5 leave 0.8 of it.
    if (jitters)
        opacity *=
            1 - brush.GetJitterOpacity() * Next(jitterOpacity, brush.GetJitterOpacityController(), run);
    // Jitter brings in the alpha response even if the alpha controller is fixed, with the stored
    // alpha value. Squaring lowers middle values, 0.5 to 0.25, before the response is applied.
    if (jitters || brush.GetAlphaController() != Controller_Fixed)
        opacity *= run.Respond(std::pow(Next(alpha, brush.GetAlphaController(), run), 2), run.opacityScale);
    return opacity;
}

// It may lead backwards.
double CStrokeVisitor_Sprayed::GetStep(const Run& run) {
    const CStroke_SprayBrush& brush = run.brush;

    double step = run.GetSpacing();
    // Resize has already drawn this dab's scale, so it is read here and not drawn again. A value
    // of 0.5 shortens the step to 0.55 of the spacing.
    if (brush.GetScaleController() != Controller_Fixed)
        step *= FromATenth(scale.value);
    if (brush.GetOverlapVarianceController() != Controller_Fixed) {
        const double reach =
            IsSet(brush.GetOverlapVariance()) ? std::max(1.0, brush.GetOverlapVariance() * run.size.cx) : 0;
        const double share = FromATenth(Next(stepVariance, brush.GetOverlapVarianceController(), run));
        // The random factor runs from -1 to 0.99. With a reach of 20, a share of 0.55 and a
        // remainder of 150, the step grows by 5.5.
        step += share * (stepRandom() % 200 - 100) * 0.01 * reach;
    }
    return step;
}

// ---- All of them

void CStrokeVisitor_Sprayed::Generate(const CPoint* points, int count, const T2DLtGeneral& transform, bool,
                                      const CPressureProfile* profile, const CRect* clip) {
    if (!points || count < 2)
        return;
    const auto* const    brush = dynamic_cast<const CStroke_SprayBrush*>(GetStroke().GetBrush());
    const CBitmap* const first = GetStroke().GetTexture(-1, -1);
    if (!TC_VERIFY(brush && HasPixels(first)))
        return;

    // The stroke's width sets the dab's height, and the texture's proportions set its width: a
    // texture of 200 by 100 on a stroke 20 wide gives dabs of 40 by 20.
    const T2DDblSize size(GetSourceWidth() * first->Width() / first->Height(), GetSourceWidth());
    Run              run{*brush, size, {size.cx / 2, size.cy / 2}};

    std::optional<T2DDblCurveMetrics> pressureCurve;
    if (profile && profile->GetProfile() && !profile->GetProfile()->points.empty()) {
        pressureCurve.emplace(*profile->GetProfile(), CLineStyle::epsilon);
        // Both bounds are held between 0.1 and 1, whatever the profile says.
        run.least        = std::clamp(profile->GetRangeLower(), 0.1, 1.0);
        run.most         = std::clamp(profile->GetRangeUpper(), 0.1, 1.0);
        run.widthScale   = profile->GetScaleWidth();
        run.opacityScale = profile->GetScaleOpacity();
    }

    std::vector<const CBitmap*> textures(brush->GetTextureCount()); // as they are needed
    // The path, the distance and the number placed outlast the call, so further points carry on
    // where the last dab left off.
    path.Append(points, count);
    // A tenth more than even spacing needs: a length of 1000 at a spacing of 10 reserves 111. With
    // a clip, many dabs may be dropped, so nothing is reserved.
    if (!clip && dabs.empty())
        dabs.reserve(std::min(ToInt(1.1 * path.GetLength() / run.GetSpacing()), mostDabs - 1) + 1);
    // Steps can be zero or lead back, so the distance alone doesn't guarantee an end; the limit on
    // dabs does. Dabs skipped below count towards it as well.
    for (; distance < path.GetLength() && placed < mostDabs; ++placed) {
        // Pressure is read at the share of the path covered so far: distance 25 of 100 reads the
        // curve at 0.25.
        if (pressureCurve)
            run.pressure =
                std::clamp(pressureCurve->GetPointAtParam(distance / path.GetLength()).y, 0.0, 1.0);
        CPoint onPath;
        double direction = 0;
        path.GetDataAtDistance(&onPath, &direction, distance);

        const T2DDblPoint centre = GetCentre(run, onPath, direction);
        Resize(run);
        // The dab turns about its own centre before it is moved to its place; the caller's
        // transform comes last.
        const T2DLtGeneral placement =
            T2DLtRotate::Radians(GetAngle(run, direction)) + T2DLtTranslate(centre.x, centre.y);
        const Texture::CPolygon dab = MakeDab(run.halfSize, placement + transform, GetOpacity(run));
        EvaluateControlledValue(texture, brush->GetTextureController(), 0, int(textures.size()),
                                textureRandom, run.pressure ? &*run.pressure : nullptr);
        // This has to stay ahead of the skips below. The loop would otherwise stay at the same
        // distance, and with a clip the remaining dabs would fall elsewhere than without one. A
        // backward step stops at the path's start.
        distance = std::max(0.0, distance + GetStep(run));

        const T2DDblRect covered = GetBox(dab);
        // One infinite or undefined side makes the whole sum so, which spares four tests.
        if (!std::isfinite(covered.left + covered.right + covered.top + covered.bottom))
            continue;
        // Extended before the clip is tested, so the box covers the whole stroke and not just the
        // visible dabs.
        ExtendBBox(covered);
        if (clip && Intersection(covered.RoundOut(), *clip).IsRectEmpty())
            continue;
        // A reference to the slot, so that a texture is recoloured once per call and then found
        // there.
        const CBitmap*& shown = textures.at(texture);
        if (!shown)
            shown = GetRecolouredStrokeTexture(texture, GetRenderContext());
        dabs.emplace_back(dab, shown);
    }
    if (distance < path.GetLength() && GetRenderContext())
        GetRenderContext()->WarnOfUnfinishedLine();
}

// ---- Drawing

void CStrokeVisitor_Sprayed::TextureSourceDest(const T2DLtGeneral& transform, CBitmap* target,
                                               Texture::Mode mode, int shift) const {
    if (!target)
        return;
    const double scale   = 1 << shift;
    // The target's area, taken back into the coordinates of the dabs, so that dabs outside it can
    // be skipped before any scaling. Of the transform, only the shift is used.
    const CRect  visible = (T2DLtScale(1 / scale) + T2DLtTranslate(-transform.m13, -transform.m23))
                              .ApplyToMaxRect(CRect(CPoint(), target->GetSize()));

    // Settings from a file can heap all dabs on one place, each as large as the page.
    constexpr double mostLayers = 512, freePixels = 1 << 27;
    double           pixelsLeft = freePixels + mostLayers * target->Width() * target->Height();

    std::vector<Texture::CPolygon> polygons, moved;
    std::vector<TovixPixels::View> sources;
    std::vector<double>            softFrom; // the heights of their dabs
    std::map<const CBitmap*, int>  numbers;
    polygons.reserve(dabs.size());
    for (const auto& [dab, bitmap] : dabs) {
        if (!TC_VERIFY(dab.n == 4) || !bitmap)
            continue;
        CRect box = GetBox(dab).RoundOut();
        box.InflateRect(1, 1); // soft edges
        const CRect part = Intersection(box, visible);
        if (part.IsRectEmpty())
            continue;
        // Only the visible part counts, at its enlarged size. Once the allowance is used up, this
        // dab and the later ones are left out and a warning follows.
        if ((pixelsLeft -= scale * scale * part.Width() * part.Height()) < 0)
            break;
        // The number is the bitmap's place in the sources, taken before it is appended, so dabs
        // that share a bitmap share one source.
        const auto [known, isNew] = numbers.try_emplace(bitmap.get(), int(sources.size()));
        if (isNew) {
            sources.push_back(bitmap->GetSourceView());
            softFrom.push_back(GetHeightOfSoftTexture(sources.back()));
        }
        polygons.emplace_back(dab).tile = known->second;
        // The height is compared as it will be painted, enlargement included.
        const bool soft = scale * PlaceOf(dab.v[1]).Distance(PlaceOf(dab.v[2])) < softFrom[known->second];
        for (Texture::CVertex& vertex : std::span(polygons.back().v, 4)) {
            MoveTo(vertex, {vertex.x * scale, vertex.y * scale});
            vertex.edge = soft;
        }
    }
    if (pixelsLeft < 0 && GetRenderContext())
        GetRenderContext()->WarnOfUnfinishedLine();

    Texture::COptions options{.sampler       = sampler,
                              .mode          = mode,
                              .smoothEdges   = sampler == Texture::Smooth,
                              .multithreaded = AllowsThreads(GetRenderContext())};
    // The vertices are already enlarged, so the shift has to be enlarged too.
    Texture::DrawTiles(
        *target, nullptr,
        Translate(polygons, T2DLtTranslate(transform.m13 * scale, transform.m23 * scale), options, moved),
        sources, options);
}

// Many small dabs share a pixel. If each covered its part of it alone, together they would fill it.
void CStrokeVisitor_Sprayed::PaintFinely(const LineBitmap& painted, int shift) const {
    constexpr int64_t mostPixels = 1 << 22; // at a time
    const CRect&      all        = painted.rect;
    // Bands bound the memory. At a shift of 2 each pixel takes 16, so 262144 pixels of the target
    // fit at a time, or 262 rows at a width of 1000. A very wide target still gets one row.
    const int rows = int(std::clamp<int64_t>((mostPixels >> 2 * shift) / all.Width(), 1, all.Height()));
    for (int top = all.top; top < all.bottom; top += rows) {
        const CRect      band(all.left, top, all.right, std::min(top + rows, int(all.bottom)));
        const LineBitmap fine(CRect(0, 0, band.Width() << shift, band.Height() << shift), painted.IsMask());
        TextureSourceDest(T2DLtTranslate(-band.left, -band.top), fine.bitmap.get(), Texture::Mode::Ink,
                          shift);

        TovixPixels::View to = *painted.bitmap, from = *fine.bitmap;
        // The view is narrowed to the rows of this band, so the reduction writes nowhere else.
        to.bits        = to.Row(top - all.top);
        to.height      = band.Height();
        to.alphaCounts = from.alphaCounts = true;
        ReduceByBoxes(to, from, {}, {shift, shift});
    }
}

void CStrokeVisitor_Sprayed::Output(Kernel::CPtr<CBitmap> target, const T2DLtGeneral& transform) const {
    TextureSourceDest(transform, target.get(), Texture::Mode::Greatest);
}

void CStrokeVisitor_Sprayed::Output() const {
    IDrawingLineRenderer* const through = GetRenderContext();
    const CBitmap* const        first   = GetStrokeTexture(-1);
    // The box is not valid until Generate has placed a dab.
    if (!IsBBoxValid() || !through || !HasPixels(first))
        return;
    const LineBitmap painted(*through, GetBBox(), IsInkTexture(*first));
    if (!painted)
        return;
    // Widths from 2 to below 4 are painted at twice the size and smaller ones at four times, so a
    // pixel is reduced from 4 or 16. Nearest sampling is never enlarged.
    const int shift = sampler == Texture::Nearest || GetDestWidth() >= 4 ? 0 : GetDestWidth() >= 2 ? 1 : 2;
    if (shift > 0)
        PaintFinely(painted, shift);
    else
        TextureSourceDest(painted.GetPlacement(), painted.bitmap.get());

    COutlineGeneratorStroke outline(this, painted.rect);
    PlaceOrGather(*through, painted, outline, painted.IsMask() ? PlaceDabs : PlaceColours);
}

} // namespace TovixGDI
