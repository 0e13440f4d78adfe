/*
 * Turns a pressure line into small convex polygons, each with an opacity at its corners and a mark
 * on the edges that belong to the outline. Expand does the work that drawing, measuring and
 * outlining share: it flattens the pressure curve, transforms the path, has the expander build
 * blocks for both sides, and lets Shade convert them. The results collect in outerPolygons,
 * innerPolygons and bounds, which must be empty before Expand runs. Generate clears them and then
 * reports the bounds or draws through a mask, while GetPressureOutline takes a new helper for each
 * subpath and merges the polygons into one shape.
 */
#include "src/lines/LineStyleSolidPressureHelper.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/geometry/Line.h"
#include "src/lines/BBoxLineVisitor.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineBitmap.h"
#include "src/lines/OutlineGenerator.h"
#include "src/lines/PressureCurve.h"
#include "src/lines/PressureProfile.h"

#include <algorithm>
#include <span>

namespace TovixGDI {
namespace {

constexpr double least = 0.001; // of lengths and widths

// Negative when the lower end lies above the upper one, so pressure may also thin or fade a line;
// whoever needs a size takes the absolute value.
double GetRange(const CPressureProfile& profile) { return profile.GetRangeUpper() - profile.GetRangeLower(); }

// Soft edges spread half a pixel to either side. Where a line is thinner than a pixel that adds ink, which
// this takes back from a piece whose half widths it is given.
double GetToneOfThin(double from, double to) {
    // Integrates (w + 0.5)² up to half a pixel and 2w beyond it, so the excess ink stops growing
    // there. A wedge from 0 to 0.5 has 0.25 of true ink against about 0.292 of soft ink, a tone of
    // about 0.857.
    const auto getSoftInk = [](double width) { // of a wedge that grows to that
        const double thin = std::min(width, 0.5);
        return (std::pow(thin + 0.5, 3) - 0.125) / 3 + width * width - thin * thin;
    };
    // Nearly equal widths would divide one tiny difference by another, so the limit of that
    // quotient is used instead: a constant half width of 0.25 gives 0.5 / 0.5625, about 0.89, and
    // from 0.5 upwards the tone is 1.
    if (std::abs(to - from) > least)
        return (to * to - from * from) / (getSoftInk(to) - getSoftInk(from));
    return from < 0.5 ? 2 * from / ((from + 0.5) * (from + 0.5)) : 1;
}

} // namespace

bool VariesInWidthAlone(const CLineStyle& style) {
    if (!style.IsSolid() || !style.HasValidPressureProfile())
        return false;
    const CPressureProfile& profile = *style.GetPressureProfile();
    // The product is zero when pressure leaves opacity alone or the range is empty. The upper end
    // must also reach 1, because with 0.8 the whole line would be drawn at opacity 0.8, which an
    // outline cannot express.
    return profile.GetScaleOpacity() * GetRange(profile) == 0 && profile.GetRangeUpper() >= 1;
}

T2DPolyPolygon GetPressureOutline(const CLineStyle& style, const T2DLtGeneral& transform,
                                  const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                  double resolution) {
    const T2DLtGeneral back = transform.GetInverse();
    T2DPolyPolygon     pieces;
    const CPoint*      first = points.data();
    for (const int count : counts) {
        // Expand appends and does not clear, so each subpath needs a helper of its own.
        CLineStyleSolidPressureHelper line;
        if (count > 1 && line.Expand(style, transform, first, count, closed, resolution))
            for (const auto* side : {&line.GetOuterPolygons(), &line.GetInnerPolygons()})
                for (const Texture::CPolygon& piece : *side) {
                    T2DArrayPoint corners;
                    for (const Texture::CVertex& vertex : std::span(piece.v, piece.n))
                        corners.push_back(back.ApplyTo(T2DDblPoint(vertex.x, vertex.y)).Round());
                    corners.AddClose();
                    T2DPolyPolygon whole(corners);
                    // With one common direction, overlapping pieces add up under the winding rule
                    // instead of cancelling each other.
                    whole.Orient(1);
                    pieces += whole;
                }
        // Advances past skipped subpaths too, or the following counts would be applied to the
        // wrong points.
        first += count;
    }
    // The rectangle is larger than all pieces and cuts nothing off; the intersection serves to
    // merge the overlapping pieces into one shape.
    CRect around = pieces.GetBBox();
    around.InflateRect(1, 1);
    T2DShapeMan::Intersect(pieces, T2DFill::Winding, T2DPolyPolygon(around), T2DFill::EvenOdd, &pieces);
    return pieces;
}

void CLineStyleSolidPressureHelper::Generate(const CLineStyle& style, CLineStyleVisitor* visitor,
                                             const CPoint* points, int count, bool closed,
                                             double resolution) {
    // The helper may be used again, and an early return must not leave the polygons of the
    // previous line behind.
    outerPolygons.clear();
    innerPolygons.clear();
    bounds = {};
    if (!points || count < 2 || !TC_VERIFY(style.HasValidPressureProfile()))
        return;
    auto* const                 drawing  = dynamic_cast<CDrawingLineVisitor*>(visitor);
    IDrawingLineRenderer* const renderer = drawing ? drawing->GetRC().get() : nullptr;
    if (!Expand(style, renderer ? renderer->GetCurrentTransform() : T2DLtGeneral(), points, count, closed,
                resolution))
        return;

    // Measuring needs the bounds but no renderer, so this comes before the return for a missing
    // one.
    if (auto* const measuring = dynamic_cast<CBBoxLineVisitor*>(visitor))
        measuring->SetRect(bounds.RoundOut());
    if (!renderer)
        return;
    const LineBitmap mask(*renderer, bounds, true);
    if (!mask)
        return;
    // Blocks overlap at corners and along the middle. Keeping the greatest value there, instead of
    // adding, stops a half transparent line from showing darker patches.
    for (const Polygons* side : {&outerPolygons, &innerPolygons})
        Texture::Draw(*mask.bitmap, nullptr, *side, nullptr,
                      {.mode          = Texture::Mode::Greatest,
                       .smoothEdges   = true,
                       .origin        = mask.rect.TopLeft(),
                       .multithreaded = renderer->GetMultithreadingHint()});
    COutlineGeneratorPressure outline(mask.rect);
    PlaceOrGather(*renderer, mask, outline, PlaceMask);
}

bool CLineStyleSolidPressureHelper::Expand(const CLineStyle& style, const T2DLtGeneral& transform,
                                           const CPoint* points, int count, bool closed, double resolution) {
    const T2DCurveMetrics metrics(points, count, closed);
    const double          halfWidth = std::abs(style.GetWidth()) / 2;
    // Lines without length or width end here, before the curve is flattened over that length.
    if (metrics.GetLength() <= least || halfWidth <= least)
        return false;
    const CPressureProfile& profile   = *style.GetPressureProfile();
    const T2DArrayDblPoint  pressures = FlattenPressureCurve(
         *profile.GetProfile(), metrics.GetLength(), halfWidth, resolution, std::abs(GetRange(profile)));
    if (!TC_VERIFY(pressures.size() > 1))
        return false;

    // The pressures were flattened in the line's own units; from here on path, half width and
    // tolerance are all transformed.
    T2DArrayDblPoint path{metrics.GetPoints()};
    path.Transform(transform);

    T2DLineExpander expander(style.GetJoinStyle(), style.GetMiter());
    // Pressure p scales the width by upper - swell + swell * p. For a range of 0.2 to 1 and a
    // width scale of 0.5, swell is 0.4 and the factor runs from 0.6 to 1. Shade repeats this
    // formula for its tones, so the two must change together.
    const double    swell = profile.GetScaleWidth() * GetRange(profile);
    expander.SetPressureParams(profile.GetRangeUpper() - swell, swell);
    expander.SetCapStyle(style.GetLineCap());
    // The lower limit keeps the tolerance above zero when the resolution is zero.
    expander.SetTolerance(std::max(transform.ApplyTo(resolution) / 6, least));

    T2DLEPolygons outer, inner;
    expander.GenerateBlocksWithPressure(path, closed, pressures, transform.ApplyTo(halfWidth), &outer,
                                        &inner);
    const bool flatEnds =
        !closed && style.GetLineCap() != CLineStyle::Round && style.GetLineCap() != CLineStyle::Projecting;
    const double inPixels = transform.ApplyTo(halfWidth);
    Shade(expander.JoinBlocks(true, outer, closed), true, flatEnds, inPixels, profile);
    Shade(expander.JoinBlocks(false, inner, closed), false, flatEnds, inPixels, profile);
    return !outerPolygons.empty() || !innerPolygons.empty();
}

// Only the line's outline is soft; all other edges are seams.
void CLineStyleSolidPressureHelper::Shade(const T2DLEPolygons& blocks, bool outer, bool flatEnds,
                                          double halfWidth, const CPressureProfile& profile) {
    const double fade   = profile.GetScaleOpacity() * GetRange(profile);
    const double swell  = profile.GetScaleWidth() * GetRange(profile);
    Polygons&    shaded = outer ? outerPolygons : innerPolygons;
    shaded.reserve(blocks.size());
    for (const T2DLEPolygon& block : blocks) {
        // Blocks without area are dropped before they can touch the polygons or the bounds.
        if (T2DLineExpander::EnsureConvex(block, outer) == T2DLineExpander::NoArea)
            continue;
        // The first block of either side starts the bounds at one of its own points, since growing
        // the empty rectangle would pull in the origin. This has to happen before emplace_back,
        // after which the lists are no longer both empty.
        if (outerPolygons.empty() && innerPolygons.empty())
            bounds = {block.points[0].x, block.points[0].x, block.points[0].y, block.points[0].y};

        Texture::CPolygon& polygon = shaded.emplace_back();
        polygon.n                  = block.count;
        const auto getWidth        = [&](double pressure) {
            return halfWidth * std::abs(profile.GetRangeUpper() - swell + swell * pressure);
        };
        const double tone = GetToneOfThin(getWidth(block.startPressure), getWidth(block.endPressure));
        for (int i = 0; i < block.count; ++i) {
            // The first two corners lie at the start of the block, the rest at its end.
            const double pressure = i < 2 ? block.startPressure : block.endPressure;
            // Works like the width: with a range of 0.2 to 1 and full opacity scale, fade is 0.8
            // and a pressure of 0.5 gives 0.6, which the tone then reduces for thin pieces.
            const double opacity =
                tone * std::clamp(profile.GetRangeUpper() - fade + fade * pressure, 0.0, 1.0);
            // In a block of four corners the outline edge is marked at corner 2 on the outer side
            // and at corner 0 on the inner side.
            polygon.v[i] = {1,
                            1,
                            float(opacity),
                            1,
                            Clamp<float>(block.points[i].x),
                            Clamp<float>(block.points[i].y),
                            i == (outer ? block.count - 2 : 0)};
            bounds |= block.points[i];
        }
    }
    // A flat end is part of the outline too, so the edges across the line at its start and end
    // become soft; round ends and closed lines have no such edge.
    if (flatEnds && !shaded.empty()) {
        // Combined with the existing mark, because an outer triangle already has its outline edge
        // at corner 1 and must keep it.
        shaded.front().v[1].edge |= shaded.front().n == 4;
        shaded.back().v[3].edge = 1;
    }
}

} // namespace TovixGDI
