#include "src/lines/PenLines.h"

#include "platform/base/Numbers.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleHelper.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/OutlineLineVisitor.h"

namespace TovixGDI {
namespace {

T2DPolyPolygon GetMoved(const CLineStyle& style, const T2DPolyPolygon& paths, bool closed, double offset) {
    CLineStyleSolid mover;
    mover.SetJoinStyle(style.GetJoinStyle(), style.GetMiter());
    mover.SetOffset(offset);
    T2DPolyPolygon moved;
    paths.ForEachPolygon([&](std::span<const CPoint> path) {
        T2DArrayPoint line = mover.ApplyOffset(T2DArrayPoint(path.data(), int(path.size())), closed);
        if (closed)
            line.AddClose();
        if (!line.empty())
            moved += line;
    });
    return moved;
}

} // namespace

std::optional<PenLines> GetPenLines(const CLineStyle& style, const T2DArrayPoint& points,
                                    const std::vector<int>& counts, bool closed, double resolution) {
    const auto* const dashed = dynamic_cast<const CLineStyleDashed*>(&style);
    const bool        hasEnds =
        !closed && (style.GetStartLineEnd() != LineEnd::None || style.GetFinishLineEnd() != LineEnd::None);
    if (!(dashed ? style.IsMultiStyleNone() && !dashed->HasDots() : style.IsSolid()) ||
        style.HasValidPressureProfile() || (!closed && style.HasTaper()) || style.GetOffset() != 0 ||
        (hasEnds && style.IsInternalEnds()))
        return std::nullopt;

    T2DPolyPolygon paths(points, counts, closed);
    if (closed && !style.IsOnPath()) // the inner side of a hole is not that of its own rim
        if (RimsOfShape shape(style, points, counts, resolution); shape.AreOne())
            paths = std::move(shape.rims);

    const double width = std::abs(style.GetWidth());
    const double inner = width * style.GetInnerWidthScalar(), outer = width * style.GetOuterWidthScalar();
    const auto   thin = GetThinLines(style.GetMultiStyle(), RoundHalfUp(width));
    PenLines     result;
    if (style.IsMultiStyleNone())
        result.lines = {{width, GetMoved(style, paths, closed, (outer - inner) / 2)}};
    else
        result.lines = {{double(thin.inner), GetMoved(style, paths, closed, -inner)},
                        {double(thin.outer), GetMoved(style, paths, closed, outer)}};
    if (dashed)
        for (PenLines::Line& line : result.lines)
            line.paths = dashed->GetDashes(line.paths.points, line.paths.counts, closed, resolution);
    if (hasEnds) {
        COutlineLineVisitor ends(true, true, true);
        style.Generate(points, counts, closed, &ends, resolution);
        for (const T2DOutline::Item& end : ends.GetEnds().items)
            result.ends += end.polygons;
    }
    return result;
}

} // namespace TovixGDI
