/*
 * Builds the shape of each line end type once and sends scaled, turned copies of it to the visitor
 * for the two ends of a path. The factory makes all shapes on first use, and ProcessExternal and
 * ProcessInternal look up the style's two there. ProcessInternal first cuts the path back by the
 * length of each head. The shapes are shared, so sizes are worked out from the style at each call.
 */
#include "src/lines/LineEndFactory.h"

#include "platform/base/Resources.h"
#include "platform/base/Verify.h"
#include "platform/gdi/Metafile.h"
#include "platform/gdi/Records.h"
#include "src/lines/LineEndShapes.h"
#include "src/lines/LineStyleVisitor.h"
#include "src/lines/Step.h"

#include <algorithm>
#include <span>

namespace TovixGDI {
namespace {

// Divides last, so that whole results come out whole.
double ToLineUnits(double shapeUnits, const CLineStyle& style) {
    return shapeUnits * style.GetEndScale() * style.GetEffectiveWidth() / (100 * lineEndUnitsPerWidth);
}

T2DDblSize Direction(CPoint from, CPoint to) {
    const Step step = Step::Between(from, to);
    return {step.x, step.y};
}

// Out of the path at its first point. Repeated points show no way and are passed over.
template <class Iterator>
T2DDblSize Outward(Iterator first, Iterator last) {
    // If all points coincide the direction is zero, for which atan2 later gives the angle 0.
    const Iterator other = std::find_if(first, last, [&](CPoint point) { return point != *first; });
    return other == last ? T2DDblSize() : Direction(*other, *first);
}

const CMetaFileLineEnds& ShapeOf(LineEnd::Type type) {
    return *CLineEndFactory::Instance().GetMetaFileLineEnd(type);
}

} // namespace

CMetaFileLineEnds::CMetaFileLineEnds(LineEnd::Type type) : type(type) {
    T2DPolyPolygon polygons = DrawLineEnd(type);
    // A type without a built-in drawing stays empty, and no resource is looked up for it. This
    // also keeps number 42, which has no picture, away from LineEndTypeToResource.
    if (polygons.IsEmpty())
        return;
    const std::span<const BYTE> picture = FindResource(nullptr, LineEndTypeToResource(type), "WMF");
    if (picture.empty())
        outline.Add(std::move(polygons), true);
    else
        TovixDC::Walk(TovixDC::OpenWmf({picture.begin(), picture.end()}),
                      [this](const TovixDC::Op& record, const TovixDC::State&) {
            EnumProc(record, outline);
        });

    for (T2DOutline::Item& item : outline.items) {
        item.polygons.Orient(-1); // as the line is wound, with which it is filled
        // Measured from the origin, about which the shape is turned, so the radius holds for each
        // direction of the line.
        for (const CPoint point : item.polygons.points)
            radius = std::max(radius, Step::Between({0, 0}, point).Length());
    }
    box = outline.GetBBox();
}

void CMetaFileLineEnds::EnumProc(const TovixDC::Op& record, T2DOutline& outline) {
    if (record.record != TovixDC::wmf::Polygon && record.record != TovixDC::wmf::PolyPolygon)
        return;
    T2DPolyPolygon polygons;
    for (const T2DDblCurve& figure : record.path.curves) {
        T2DArrayPoint corners;
        for (const T2DDblPoint point : figure.points)
            corners.push_back(point.Round());
        // A closed figure repeats its first point, so it needs four points where an open one needs
        // three. Fewer enclose no area.
        if (corners.size() > size_t(2 + corners.IsClosed())) {
            corners.AddClose();
            polygons += corners;
        }
    }
    if (!polygons.IsEmpty())
        outline.Add(std::move(polygons), true);
}

bool CMetaFileLineEnds::IsEmpty() const { return box.Width() == 0; }

CRect CMetaFileLineEnds::GetBBox(const CLineStyle& style) const {
    const auto scaled = [&](int value) { return RoundHalfUp(ToLineUnits(value, style)); };
    return {scaled(box.left), scaled(box.top), scaled(box.right), scaled(box.bottom)};
}

double CMetaFileLineEnds::GetRadius(const CLineStyle& style) const { return ToLineUnits(radius, style); }

int CMetaFileLineEnds::GetHeadLength(const CLineStyle& style) const {
    return ToInt(ToLineUnits(box.right, style));
}

void CMetaFileLineEnds::ProcessExternal(CLineStyleVisitor* visitor, const CPoint* points, int count,
                                        const CLineStyle& style) {
    const std::span path(points, count);
    ShapeOf(style.GetStartLineEnd())
        .AddOutlineToVisitor(visitor, path.front(), Outward(path.begin(), path.end()), style);
    ShapeOf(style.GetFinishLineEnd())
        .AddOutlineToVisitor(visitor, path.back(), Outward(path.rbegin(), path.rend()), style);
}

bool CMetaFileLineEnds::ProcessInternal(CLineStyleVisitor* visitor, T2DArrayPoint* path,
                                        const CLineStyle& style) {
    const CMetaFileLineEnds& start  = ShapeOf(style.GetStartLineEnd());
    const CMetaFileLineEnds& finish = ShapeOf(style.GetFinishLineEnd());
    const CPoint             first = path->front(), last = path->back();

    // ShortenFinish cuts at the back, so the path is turned round for the start. The finish is
    // measured on what is left: on a straight path 100 long with two heads of 60, the start leaves
    // 40 and the result is false.
    std::ranges::reverse(*path);
    if (!start.ShortenFinish(*path, style))
        return false;
    std::ranges::reverse(*path);
    if (!finish.ShortenFinish(*path, style))
        return false;

    // Sent only after both cuts have succeeded. Each shape sits at the new end of the path and
    // points to the old one, kept in first or last.
    start.AddOutlineToVisitor(visitor, path->front(), Direction(path->front(), first), style);
    finish.AddOutlineToVisitor(visitor, path->back(), Direction(path->back(), last), style);
    return true;
}

// The shape is straight, so the head's length is measured as the crow flies.
bool CMetaFileLineEnds::ShortenFinish(T2DArrayPoint& path, const CLineStyle& style) const {
    const int head = GetHeadLength(style);
    if (IsEmpty() || head <= 0)
        return true;

    const CPoint tip = path.back();
    // Goes back to the first point that is at least a head's length from the tip and drops those
    // it passes. For (0, 0), (90, 0), (100, 0) and a head of 30, the middle point goes and the new
    // end is (70, 0).
    for (size_t i = path.size() - 1; i-- > 0;) {
        const Step   back     = Step::Between(tip, path[i]);
        const double distance = std::floor(back.Length() + 0.5);
        if (distance < head)
            continue;
        // Here distance is at least head, so the cut does not pass path[i], and it is not zero, as
        // head is positive.
        const Step cut = back * head / distance;
        path.resize(i + 1);
        path.push_back(Step{std::round(cut.x), std::round(cut.y)}.From(tip));
        return true;
    }
    return false;
}

void CMetaFileLineEnds::AddOutlineToVisitor(CLineStyleVisitor* visitor, CPoint at, T2DDblSize direction,
                                            const CLineStyle& style) const {
    if (IsEmpty())
        return;
    T2DOutline placed = outline;
    placed.Transform(T2DLtScale(ToLineUnits(1, style)) +
                     T2DLtRotate::Radians(std::atan2(-direction.cy, direction.cx)) +
                     T2DLtTranslate(at.x, at.y));
    visitor->VisitOutline(placed);
}

CLineEndFactory::CLineEndFactory() {
    // Runs through number 42, which stays empty, up to halfArrow, so that each type is the index
    // of its shape.
    for (int type = LineEnd::None; type <= LineEnd::halfArrow; ++type)
        shapes.emplace_back(LineEnd::Type(type));
}

const CLineEndFactory& CLineEndFactory::Instance() {
    static const CLineEndFactory factory;
    return factory;
}

const CMetaFileLineEnds* CLineEndFactory::GetMetaFileLineEnd(LineEnd::Type type) const {
    // As size_t a negative type becomes huge, so one comparison guards both ends.
    return &shapes[TC_VERIFY(size_t(type) < shapes.size()) ? type : LineEnd::None];
}

} // namespace TovixGDI
