/*
 * Bends the curves of a vector brush from the unit square, with x along the stroke and y across
 * it, onto the page and fills them there. Output sorts the stroke's polygons into two strips,
 * below and above y 0.5, and AddCurve walks each flattened curve through them, adding page points
 * on the way. A strip keeps its place between curves, so a walk starts where the last one ended.
 * Output is const but rewrites the shared points and step budget, so two outputs of one visitor
 * must not overlap.
 */
#include "src/strokes/StrokeVisitorVector.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/pixels/PixelServices.h"
#include "src/colour/Colour.h"
#include "src/fills/Transparency.h"
#include "src/strokes/RendererSessions.h"
#include "src/strokes/StrokeVectorDesc.h"
#include "src/strokes/Vertices.h"

namespace TovixGDI {
namespace {

using Texture::CPolygon;
using Texture::CVertex;

// Polygon visits allowed in one Output, shared by all items of the brush. When they run out, walks
// fail and later curves are not even flattened.
constexpr int64_t mostSteps = 4000000;

// Of the brush's height. Seen from afar a barb is thinner than a pixel, but many of them make the tone.
constexpr double mostTolerance = 0.001;

T2DDblPoint TexturePlaceOf(const CVertex& vertex) { return {vertex.u, vertex.v}; }

// The side by which the stroke leaves a polygon, or enters it: from its least v to its greatest
T2DLine GetCrossEdge(const CPolygon& polygon, bool leaving) {
    // Order goes by v first, then by u. For a piece from u 0.2 to 0.3 and v 0 to 0.5, leaving
    // gives the side from (0.3, 0) to (0.3, 0.5), entering the one at u 0.2.
    const auto farthest = [&](double way) {
        const auto order = [&](const CVertex& vertex) {
            return std::pair(way * vertex.v, leaving ? vertex.u : -vertex.u);
        };
        return TexturePlaceOf(*std::ranges::max_element(polygon.v, polygon.v + polygon.n, {}, order));
    };
    return {farthest(-1), farthest(1)};
}

// Beyond the ends of the edge the nearer end counts. From (0.2, 0) to (0.3, 0.5), v 0.25 gives u
// 0.25.
double GetUAt(const T2DLine& edge, double v) {
    return edge.a.y == edge.b.y
               ? edge.a.x
               : Between(edge.a.x, edge.b.x, std::clamp((v - edge.a.y) / (edge.b.y - edge.a.y), 0.0, 1.0));
}

// What is black in the brush is drawn in the pen's own colour, with its inks, and what is lighter in a tint.
Kernel::CPtr<CFill> MakeItemFill(const CFill* item, const CFillSolid* pen) {
    const COLORREF own = item && item->GetLastColour() ? item->GetLastColour()->GetRGB() : 0;
    if (!pen)
        return Kernel::MakePtr<CFillSolid>(own);
    const Kernel::CPtr<CFill> fill  = pen->Clone();
    // A grey level of 128 becomes a tint of 50, and white one of 100, combined with the tint that
    // the pen already has.
    const int                 light = Kernel::GreyLevel(BYTE(own), BYTE(own >> 8), BYTE(own >> 16));
    if (CColour* const colour = fill->GetLastColour(); light != 0 && colour)
        colour->SetTint(CColour::CombineTints(colour->GetTint(), short(MulDiv(light, 100, 255))));
    return fill;
}

// Takes a flat transparency into the opacity.
const CFill* TakeFlat(const CFill* transparency, double& opacity) {
    const auto* const flat = dynamic_cast<const CTransparencyFlat*>(transparency);
    if (!flat)
        return transparency;
    opacity *= flat->GetLevel() / 255.0;
    return nullptr;
}

bool IsGraded(const CFill* transparency) { return transparency && !transparency->IsNone(); }

} // namespace

void CStrokeVisitor_Vector::SortPolygons(Strip& upperStrip, Strip& lowerStrip) const {
    TC_VERIFY(!GetPolygons().empty());
    for (const CPolygon& polygon : GetPolygons()) {
        // Corners on the centre line fit both sides, so the others decide: v of 0.5, 1, 1, 0.5
        // goes to the upper strip and 0.5, 0, 0, 0.5 to the lower. The order is kept, because the
        // walk takes neighbours in a strip for neighbours along the stroke.
        const bool below = polygon.v[0].v < 0.5 || (polygon.v[1].v <= 0.5 && polygon.v[2].v < 0.5);
        if (polygon.n == 3 || polygon.n == 4)
            (below ? lowerStrip : upperStrip).polygons.push_back(&polygon);
    }
}

void CStrokeVisitor_Vector::Output() const {
    IDrawingLineRenderer* const through = GetRenderContext();
    const CStroke_Brush* const  brush   = GetStroke().GetBrush();
    const CGDIPen* const        pen     = through ? through->CurrentPen() : nullptr;
    Strip                       strips[2]; // lower, upper
    SortPolygons(strips[1], strips[0]);
    if (!brush || !pen || strips[0].polygons.empty() || strips[1].polygons.empty())
        return;

    const auto* const solid     = dynamic_cast<const CFillSolid*>(pen->GetFill());
    // In units of the unit square: resolution 1 and a half width of 200 give 0.0005, while a half
    // width of 50 is capped at 0.001.
    const double      tolerance = std::min(GetResolution() / (10 * GetDestWidth()), mostTolerance);
    stepsLeft                   = mostSteps;
    for (const CStrokeVectorDesc_Item& item : brush->GetVectorDesc()->GetItems()) {
        points.clear();
        std::vector<int> counts;
        for (const T2DDblCurve& curve : item.GetCurves().curves) {
            const size_t     before = points.size();
            T2DArrayDblPoint flat;
            if (stepsLeft > 0)
                curve.ExpandAdaptive(&flat, tolerance);
            if (!flat.empty() && flat.front() != flat.back())
                flat.push_back(flat.front()); // the line that closes it bends too
            AddCurve(flat, strips);
            // Neighbours that round to the same page point are merged, but only from this curve's
            // start, so that the counts of earlier curves stay right.
            points.erase(std::unique(points.begin() + before, points.end()), points.end());
            counts.push_back(int(points.size() - before));
        }
        if (points.empty())
            continue;

        // Of two graded transparencies the pen's counts: that of the item lies nowhere on the page.
        double             opacity = pen->GetFill()->GetAlpha() / 255.0;
        // A pen alpha of 128 and a flat item transparency of 128 leave an opacity of 0.252, which
        // turns an item alpha of 255 into 64.
        const CFill* const ofPen   = TakeFlat(pen->GetTransparency(), opacity);
        const CFill* const ofItem  = TakeFlat(item.GetTransparency(), opacity);

        const Kernel::CPtr<CFill> fill = MakeItemFill(item.GetFill(), solid);
        fill->SetAlpha(BYTE(RoundHalfUp(opacity * (item.GetFill() ? item.GetFill()->GetAlpha() : 255))));
        fill->SetBlendMode(pen->GetFill()->GetBlendMode());
        const RendererPaintSession paint(*through, fill.get(), IsGraded(ofPen) ? ofPen : ofItem);
        // A single curve that overlaps itself once bent stays filled there; with several, even-odd
        // lets inner ones be holes.
        const int                  former =
            through->SetPolyFillMode(int(counts.size() == 1 ? T2DFill::Winding : T2DFill::EvenOdd));
        through->PolyPolygon(points, counts);
        through->SetPolyFillMode(former);
    }
    if (stepsLeft <= 0)
        through->WarnOfUnfinishedLine();
}

void CStrokeVisitor_Vector::AddCurve(const T2DArrayDblPoint& curve, Strip (&strips)[2]) const {
    std::optional<T2DDblPoint> previous;
    const auto                 reach = [&](T2DDblPoint point, Strip& strip, const T2DDblPoint* from) {
        const bool found = FindContainingPolygon(strip, point, from);
        if (found)
            AddPoint(point, *strip.polygons[strip.index]);
        return found;
    };
    for (const T2DDblPoint& point : curve) {
        const bool above = point.y >= 0.5;
        // A way across the centre line is split there, as each strip covers one side. From (0.2,
        // 0.4) to (0.4, 0.8) the middle is (0.25, 0.5). It is added through the strip being left;
        // the other strip is only moved to it, ready for the rest of the way.
        if (previous && above != (previous->y >= 0.5)) {
            const T2DDblPoint middle(
                Between(previous->x, point.x, (0.5 - previous->y) / (point.y - previous->y)), 0.5);
            reach(middle, strips[!above], &*previous);
            FindContainingPolygon(strips[above], middle, nullptr);
            previous = middle;
        }
        // Until a first point is reached there is no previous one; after that even a missed point
        // starts the next way.
        if (reach(point, strips[above], previous ? &*previous : nullptr) || previous)
            previous = point;
    }
}

bool CStrokeVisitor_Vector::FindContainingPolygon(Strip& strip, const T2DDblPoint& point,
                                                  const T2DDblPoint* previous) const {
    std::optional<bool> wentForward;
    while (strip.index < strip.polygons.size() && --stepsLeft >= 0) {
        const CPolygon& polygon = *strip.polygons[strip.index];
        if (polygon.PtInPolygon_Texture(point.x, point.y) != 1)
            return true;
        const bool back    = point.x < GetUAt(GetCrossEdge(polygon, false), point.y);
        const bool forward = !back && point.x > GetUAt(GetCrossEdge(polygon, true), point.y);
        // Gives up when the point lies neither before nor after the polygon, when the walk would
        // turn round, which could swing between two polygons until the steps run out, or at the
        // end of the strip.
        if (back == forward || wentForward == back ||
            strip.index == (forward ? strip.polygons.size() - 1 : 0))
            return false;
        // The reference still names the polygon being left. Going forward, its leaving side and
        // the entering side of the next are crossed; going back, its entering side and the other's
        // leaving side.
        strip.index += forward ? 1 : -1;

        // Out of one and into the next is one point, unless one of them was folded or they overlap.
        for (const CPolygon* crossed : {&polygon, strip.polygons[strip.index]})
            if (T2DDblPoint at; previous && DetermineIntersection(*previous, point, *crossed,
                                                                  forward == (crossed == &polygon), at))
                AddPoint(at, *crossed);
        wentForward = forward;
    }
    return false;
}

bool CStrokeVisitor_Vector::DetermineIntersection(const T2DDblPoint& a, const T2DDblPoint& b,
                                                  const CPolygon& polygon, bool forward,
                                                  T2DDblPoint& out) const {
    if (!TC_VERIFY(polygon.n == 3 || polygon.n == 4))
        return false;
    const T2DLine edge = GetCrossEdge(polygon, forward);
    return LinesIntersect(a, b, edge.a, edge.b, out, true, true, CLineStyle::epsilon);
}

// A piece is spanned between the cross-sections at its ends: cut into triangles it would have a kink where
// one of them is slanted.
void CStrokeVisitor_Vector::AddPoint(const T2DDblPoint& point, const CPolygon& polygon) const {
    if (polygon.n == 4)
        AddPointOfPiece(point, polygon);
    else
        AddPointOfTriangle(point, polygon);
}

void CStrokeVisitor_Vector::AddPointOfPiece(const T2DDblPoint& point, const CPolygon& polygon) const {
    // Gives u and the page place at the point's v on one cross-section: corners 0 and 1 make the
    // first, 3 and 2 the second. If these lie at u 0.2 and 0.4, a point at 0.25 falls a quarter of
    // the way between the two places.
    const auto cross = [&](const CVertex& a, const CVertex& b) {
        const double share = std::clamp((point.y - a.v) / (b.v - a.v), 0.0, 1.0);
        return std::pair(Between(a.u, b.u, share), PointBetween(PlaceOf(a), PlaceOf(b), share));
    };
    const auto [fromU, from] = cross(polygon.v[0], polygon.v[1]);
    const auto [toU, to]     = cross(polygon.v[3], polygon.v[2]);
    const double share       = toU > fromU ? std::clamp((point.x - fromU) / (toU - fromU), 0.0, 1.0) : 0;
    points.push_back(PointBetween(from, to, share).Round());
}

// One on a border may miss it by a hair.
void CStrokeVisitor_Vector::AddPointOfTriangle(const T2DDblPoint& point, const CPolygon& polygon) const {
    const CVertex &   a = polygon.v[0], &b = polygon.v[1], &c = polygon.v[2];
    const T2DDblPoint ua = TexturePlaceOf(a), ub = TexturePlaceOf(b), uc = TexturePlaceOf(c);
    // The weights are ratios of signed areas, so either winding will do, but a triangle without
    // area in the texture can place nothing. For corners (0, 0), (1, 0) and (0, 1), the point
    // (0.25, 0.25) gets weights 0.5, 0.25 and 0.25.
    const double      area = T2DWinding::Cross(ua, ub, uc);
    if (area == 0)
        return;
    const double ofB = T2DWinding::Cross(ua, point, uc) / area, ofC = T2DWinding::Cross(ua, ub, point) / area,
                 ofA = 1 - ofB - ofC;
    if (std::min({ofA, ofB, ofC}) > -0.01)
        points.push_back(
            T2DDblPoint(ofA * a.x + ofB * b.x + ofC * c.x, ofA * a.y + ofB * b.y + ofC * c.y).Round());
}

} // namespace TovixGDI
