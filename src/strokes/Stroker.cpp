/*
 * Builds a textured stroke from four-cornered blocks in two halves, one on each side of the path,
 * and draws it. Stroke drops the old blocks, AddBlocks cuts the path at its vertices and where
 * texture or pressure changes, AddBlockPair makes a block for each wanted half of a stretch, and
 * JoinBlocks then works on each half. Output moves copies of the blocks into pixels, so one stroke
 * can be drawn again under another transform.
 */
#include "src/strokes/Stroker.h"

#include "platform/raster/Plane.h"
#include "src/lines/OutlineGenerator.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeOutput.h"
#include "src/strokes/StrokePressure.h"
#include "src/strokes/TextureRun.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

constexpr double nearby =
    5; // what happens closer together happens at one station, so that there are no slivers

TovixPixels::View Inverted(const TovixPixels::View& ink) {
    const Plane copy(CRect(0, 0, ink.width, ink.height));
    // Goes row by row with one byte to a pixel: 0 becomes 255, and 200 becomes 55.
    for (int y = 0; y < ink.height; ++y)
        std::transform(ink.Row(y), ink.Row(y) + ink.width, copy.At(0, y),
                       [](BYTE level) { return BYTE(~level); });
    return copy.view;
}

} // namespace

// A cut across the path. The end of one stretch is the start of the next, so the pressure runs on
// without a jump, while u may be replaced in between.
struct CStroker::Station {
    CPoint point;
    double u, pressure; // as the curve gives it
};

CStroker::CStroker(const CStroke* drawn, int randomSeed, const CPressureProfile* pressure, bool inner,
                   bool outer)
    : stroke(drawn), seed(randomSeed), profile(pressure) {
    Reset(inner, outer);
    // With both halves, or neither, the centre line lies at v 0.5. Inner alone makes the centre 1
    // and outer alone makes it 0, so the single half spans 0 to 1 and the unwanted one 0 to 0.
    const double centre = inner == outer ? 0.5 : inner;
    innerHalf.range     = {0, centre};
    outerHalf.range     = centre == 1 ? std::pair(0.0, 0.0) : std::pair(centre, 1.0);
}

void CStroker::Reset(bool inner, bool outer) {
    innerHalf.wanted = inner;
    outerHalf.wanted = outer;
    innerHalf.blocks.clear();
    outerHalf.blocks.clear();
}

void CStroker::Stroke(const CPoint* points, int count, double width, const CLineStyleStroke* style,
                      bool closed, const T2DDblRect* clip) {
    if (style)
        Stroke(points, count, width, closed, style->GetJoinStyle(), style->GetMiter(), clip);
}

void CStroker::Stroke(const CPoint* points, int count, double width, bool closed, CLineStyle::JoinStyle join,
                      double miterLimit, const T2DDblRect* clip) {
    // The same flags go back in, so this only drops the old blocks, and input refused below leaves
    // an empty stroke. The width test is negated so that a NaN is refused too.
    Reset(innerHalf.wanted, outerHalf.wanted);
    if (!stroke || !points || count < 2 || !(width / 2 > 0.01) || (clip && clip->IsEmpty()))
        return;
    // AddBlocks divides by the length of each segment, so neighbouring points must differ, and at
    // least one segment has to remain.
    T2DArrayPoint path(points, count);
    path.Clean();
    if (path.size() < 2)
        return;
    // Output needs this later to soften the borders. AddBlocks lays no segment from the last point
    // back to the first.
    isClosed = closed;
    AddBlocks(path, width / 2);
    JoinBlocks(innerHalf.blocks, false, join, miterLimit, closed);
    JoinBlocks(outerHalf.blocks, true, join, miterLimit, closed);
}

// At least two, the last at the stroke's end or beyond it
std::vector<CStroker::DistanceValue> CStroker::GetPressure(double length, double halfWidth) const {
    // The curve is scaled before it is flattened, so that the tolerance of 1 is in logical units.
    // With length 1000 and half width 20, its point (0.5, 0.8) becomes (500, 16) and is kept as
    // distance 500, value 0.8. Points that go back are dropped, because the list is searched by
    // distance.
    T2DArrayDblPoint points;
    if (profile && profile->GetProfile()) {
        T2DDblCurve scaled = *profile->GetProfile();
        scaled.Transform(T2DLtScale(length, halfWidth));
        scaled.ExpandAdaptive(&points, 1);
    }
    std::vector<DistanceValue> values;
    for (const T2DDblPoint& point : points)
        if (point.IsFinite() && (values.empty() || point.x >= values.back().distance))
            values.push_back({point.x, point.y / halfWidth});
    // Without a usable curve the value is 1 over the whole length.
    if (values.empty())
        values.push_back({0, 1});
    values.push_back({std::max(length, values.back().distance), values.back().value});
    return values;
}

void CStroker::AddBlocks(const T2DArrayPoint& path, double halfWidth) {
    const double length = T2DCurveMetrics(path.data(), int(path.size()), false).GetLength();
    TextureRun   texture(*stroke, length, halfWidth, seed);

    const std::vector<DistanceValue> pressures   = GetPressure(length, halfWidth);
    const auto                       firstBeyond = [&](double position) {
        // The first entry is not searched, and the last is the answer if nothing lies beyond, so
        // the result can be read and has a predecessor. With distances 0, 300 and 1000, position
        // 300 gives the entry at 1000.
        return std::ranges::upper_bound(pressures.begin() + 1, pressures.end() - 1, position, {},
                                                              &DistanceValue::distance);
    };
    const auto pressureAt = [&](double position) {
        const auto   to = firstBeyond(position), from = to - 1;
        const double span = to->distance - from->distance;
        return Between(from->value, to->value,
                       span > 0 ? std::clamp((position - from->distance) / span, 0.0, 1.0) : 1);
    };

    Station last{path[0], texture.At(0), pressureAt(0)};
    double  start = 0, position = 0;
    for (size_t i = 1; i < path.size(); ++i, start = position) {
        const T2DVector  along(path[i - 1], path[i]);
        const T2DDblSize normal(-along.y / along.Mod(), along.x / along.Mod());
        const double     end = start + along.Mod();
        for (bool atVertex = false; !atVertex;) {
            // A texture change at most 5 units ahead is taken at this station: a stretch that
            // ended here keeps the old u, and the next one starts with the new.
            for (; texture.HasNext() && texture.GetNext().position <= position + nearby; texture.Pass())
                last.u = texture.GetNext().texB;
            const double event =
                std::min(texture.GetNext().position, firstBeyond(position + nearby)->distance);
            // An event that is not ahead would stall the walk, and one within 5 units of the
            // vertex would leave a sliver, so both give way to the vertex. On a segment from 0 to
            // 100, an event at 60 makes a cut, one at 97 does not.
            atVertex = !(event > position && event < end - nearby);
            position = atVertex ? end : event;

            // At a vertex the path's own point is taken, so that both segments meet in it exactly.
            const Station next{atVertex ? path[i]
                                        : along.Project(path[i - 1], (position - start) / along.Mod()),
                               texture.At(position), pressureAt(position)};
            AddBlockPair(std::exchange(last, next), next, normal, halfWidth);
        }
    }
}

// Pressure fades only the edge; the centre line stays opaque.
void CStroker::AddBlockPair(const Station& from, const Station& to, T2DDblSize normal, double halfWidth) {
    static const CPressureProfile plain;
    const CPressureProfile&       response = profile ? *profile : plain;

    // Side 1 is the inner edge, 0 the centre line and -1 the outer edge. The pressure is first
    // mapped into the profile's range and then sets both offset and opacity.
    const auto vertex = [&](const Station& at, int side, double v) {
        const double pressure = Between(response.GetRangeLower(), response.GetRangeUpper(), at.pressure);
        const double offset   = side * halfWidth * GetPressureResponse(pressure, response.GetScaleWidth());
        const double opacity  = side ? GetPressureResponse(pressure, response.GetScaleOpacity()) : 1;
        return Texture::CVertex{float(at.u),
                                float(v),
                                Clamp<float>(opacity),
                                1,
                                Clamp<float>(at.point.x + normal.cx * offset),
                                Clamp<float>(at.point.y + normal.cy * offset),
                                0};
    };
    // Corners 0 and 1 lie on the first station, 3 and 2 on the second, with v going from the first
    // end of the range to the second in both pairs.
    const auto add = [&](Half& half, int firstSide) {
        const auto [first, second] = half.range;
        if (half.wanted)
            half.blocks.push_back({{vertex(from, firstSide, first), vertex(from, firstSide - 1, second),
                                    vertex(to, firstSide - 1, second), vertex(to, firstSide, first)},
                                   4});
    };
    add(innerHalf, 1);
    add(outerHalf, 0);
}

T2DDblRect CStroker::GetBBox() const {
    std::optional<T2DDblRect> box;
    for (const Half* half : {&innerHalf, &outerHalf})
        for (const Texture::CPolygon& block : half->blocks)
            for (const Texture::CVertex& vertex : std::span(block.v, block.n))
                box = box.value_or(T2DDblRect(vertex.x, vertex.x, vertex.y, vertex.y)) |= PlaceOf(vertex);
    return box.value_or(T2DDblRect());
}

// ---- Drawing

void CStroker::Output(const Kernel::CPtr<CBitmap>& target, const CBitmap* texture,
                      const T2DLtGeneral& transform, const CRect& rect, bool multithreaded,
                      bool smoothEdges) const {
    if (!target || !HasPixels(texture))
        return;
    std::vector<Texture::CPolygon> polygons(innerHalf.blocks.begin(), innerHalf.blocks.end());
    polygons.insert(polygons.end(), outerHalf.blocks.begin(), outerHalf.blocks.end());
    if (polygons.empty())
        return;
    for (Texture::CPolygon& polygon : polygons)
        for (Texture::CVertex& vertex : std::span(polygon.v, polygon.n))
            MoveTo(vertex, transform.ApplyTo(PlaceOf(vertex)));
    // Done after the move, so that the borders are softened in pixels and not in logical units.
    if (smoothEdges)
        SoftenBorders(polygons, !isClosed);

    const TovixPixels::View source =
        innerHalf.wanted && IsInkTexture(*texture) ? Inverted(*texture) : texture->GetSourceView();
    Texture::Draw(*target, nullptr, polygons, &source,
                  {.mode          = GetStrokeMode(*texture),
                   .smoothEdges   = smoothEdges,
                   .origin        = rect.TopLeft(),
                   .multithreaded = multithreaded});
}

void CStroker::Output(const Kernel::CPtr<CBitmap>& target, const T2DLtGeneral& transform) const {
    Output(target, stroke ? stroke->GetTexture(-1, -1) : nullptr, transform, {});
}

void CStroker::Output(IDrawingLineRenderer* renderer) const {
    const CBitmap* const texture = stroke ? stroke->GetTexture(-1, -1) : nullptr;
    if (!renderer || !HasPixels(texture) || (innerHalf.blocks.empty() && outerHalf.blocks.empty()))
        return;
    const T2DLtGeneral toDevice = renderer->GetRasterTransform();
    const LineBitmap   painted(*renderer, toDevice.ApplyToDRect(GetBBox()), IsInkTexture(*texture));
    if (!painted)
        return;
    // The transform leads to device pixels, and the corner of the rectangle is the origin: with
    // its left at 40, device x 45 falls in column 5.
    Output(painted.bitmap, texture, toDevice, painted.rect, AllowsThreads(renderer),
           GetSampler(renderer) == Texture::Smooth);

    COutlineGeneratorPressure outline(painted.rect);
    PlaceOrGather(*renderer, painted, outline, painted.IsMask() ? PlaceDabs : PlaceColours);
}

} // namespace TovixGDI
