/*
 * Breaks a styled line into strokes of one width each, plus filled shapes for its ends, or gives
 * nullopt for styles that pens could not show. GetPenLines rules those out first. Double lines and
 * ends come from running the style's own generator into a PartsVisitor, whereas a single line
 * takes its path from GetMiddle and, if dashed, is then cut into dashes. GetStrayDash stands apart
 * and works on dash lengths alone.
 */
#include "src/lines/PenLines.h"

#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleHelper.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/ObjectsLineVisitor.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace TovixGDI {
namespace {

// Takes the line ends, and the lines of a double line.
class PartsVisitor final : public CObjectsLineVisitor {
public:
    explicit PartsVisitor(PenLines& parts) : parts(parts) {}

    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}
    void VisitPolygon(T2DArrayPoint&&) override {}
    void VisitOutline(const T2DOutline& end) override {
        for (const T2DOutline::Item& item : end.items)
            parts.ends += item.polygons;
    }

private:
    void GenerateMultipleLine(const T2DArrayPoint& middle, int width, bool closed) override {
        if (middle.empty())
            return;
        // Pieces of equal width share one Line. Comparing doubles exactly is sound here, as each
        // comes from an int.
        auto line = std::ranges::find(parts.lines, double(width), &PenLines::Line::width);
        if (line == parts.lines.end())
            line = parts.lines.insert(line, {double(width), {}});
        T2DArrayPoint path = middle;
        if (closed)
            path.AddClose();
        line->paths += path;
    }

    PenLines& parts;
};

// Of a line that may lie beside its path
T2DPolyPolygon GetMiddle(const CLineStyle& style, const T2DArrayPoint& points, const std::vector<int>& counts,
                         bool closed, double resolution) {
    T2DPolyPolygon paths(points, counts, closed);
    if (style.IsOnPath())
        return paths;
    if (closed) // the inner side of a hole is not that of its own rim
        if (RimsOfShape shape(style, points, counts, resolution); shape.AreOne())
            paths = std::move(shape.rims);

    CLineStyleSolid mover;
    mover.SetJoinStyle(style.GetJoinStyle(), style.GetMiter());
    // The middle lies half the difference of the two sides off the path: width 8 with scalars 0.75
    // and 0.25 gives 8 * 0.5 / 2 = 2.
    mover.SetOffset(std::abs(style.GetWidth()) * (style.GetOuterWidthScalar() - style.GetInnerWidthScalar()) /
                    2);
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
    const auto* const dashed   = dynamic_cast<const CLineStyleDashed*>(&style);
    const bool        isDouble = !style.IsMultiStyleNone();
    const bool        hasEnds =
        !closed && (style.GetStartLineEnd() != LineEnd::None || style.GetFinishLineEnd() != LineEnd::None);
    // A Line has a single width, which pressure or a taper would vary. Dashes pass only if single
    // and without dots.
    if (!(dashed ? !isDouble && !dashed->HasDots() : style.IsSolid()) || style.HasValidPressureProfile() ||
        (!closed && style.HasTaper()) || style.GetOffset() != 0 || (hasEnds && style.IsInternalEnds()))
        return std::nullopt;

    PenLines parts;
    if (isDouble || hasEnds) {
        PartsVisitor visitor(parts);
        style.Generate(points, counts, closed, &visitor, resolution);
        if (isDouble && parts.lines.empty()) // too thin for two
            return std::nullopt;
    }
    // Assigning replaces any lines the visitor took while it gathered the ends; `ends` stays.
    if (!isDouble) {
        const T2DPolyPolygon middle = GetMiddle(style, points, counts, closed, resolution);
        parts.lines                 = {
                            {std::abs(style.GetWidth()),
             dashed ? dashed->GetDashes(middle.points, middle.counts, closed, resolution) : middle}};
    }
    return parts;
}

double GetStrayDash(std::span<const double> dashes, double length) {
    constexpr double trace  = 0.02; // readers round otherwise
    const double     period = std::accumulate(dashes.begin(), dashes.end(), 0.0);
    // Also catches an empty pattern, before the modulo by its size. A line of up to half a period
    // keeps its dash, however short.
    if (!(period > trace && length > period / 2))
        return 0;
    // An odd pattern swaps dashes and gaps on each pass, so it repeats only after two. With {3,
    // 1}, a length of 8.05 leaves 0.07, within 1 / 10 + 0.02, and that is returned; a length of 10
    // leaves 2.02, well inside a dash, and gives 0.
    double into = std::fmod(length + trace, period * double(1 + dashes.size() % 2));
    for (size_t i = 0;; into -= dashes[i++ % dashes.size()]) {
        const double gapBefore = dashes[(i + dashes.size() - 1) % dashes.size()];
        if (i % 2 == 0 && into <= gapBefore / 10 + trace)
            return into;
        if (into <= dashes[i % dashes.size()])
            return 0;
    }
}

} // namespace TovixGDI
