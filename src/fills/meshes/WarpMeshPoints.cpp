// Points, polygons and bounds through a warp
#include "platform/base/Verify.h"
#include "platform/geometry/Line.h"
#include "src/fills/meshes/WarpMapping.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// InverseApplyTo hands this to ExpandLinesApproximate, where a scale above 1 sets the fine step of
// the mesh aside: points come 100 * 10 = 1000 units apart.
constexpr double scaleForBounds = 10;

// That bends well in any units: those of a mesh may be as coarse as pixels.
double GetFineStep(const CWarpMesh& mesh) {
    const CRect box = mesh.GetSrcBBox();
    return std::max(box.Width(), box.Height()) / 64.0;
}

// function(first, count) answers the new count of each polygon; the counts are held to the points that exist.
template <class Function>
void RecountPolygons(size_t points, std::vector<int>* counts, Function function) {
    if (!counts) {
        function(0, points);
        return;
    }
    size_t first = 0;
    for (int& count : *counts) {
        // A negative count becomes 0 and one that runs past the end is cut: with 10 points, counts
        // of 4 and 9 take 4 and 6. Advancing by the old count, not the answered one, keeps first
        // on the source points.
        const size_t taken = std::min<size_t>(std::max(count, 0), points - first);
        count              = int(function(first, taken));
        first += taken;
    }
}

// From the bent mesh back onto the lattice
class InverseMapping {
public:
    // The counterpart is dereferenced without a test, so callers check CanMap first. Both meshes
    // are held by reference and must outlive this object.
    explicit InverseMapping(const CWarpMesh& warp) : mesh(warp), lattice(*warp.GetCounterpart()) {}

    bool Unbend(CPoint& point) {
        const T2DDblPoint place(point, mesh.GetSrcBBox());
        const size_t      count = mesh.GetJunctions().size();
        // The search starts at the patch of the last point and wraps round: of 4 junctions with
        // current at 2 it tries 2, 3, 0, 1. After a full miss current is back where it began and
        // the point is unchanged.
        for (size_t tried = 0; tried < count; ++tried, current = (current + 1) % count) {
            T2DMesh_Patch patch;
            if (double u, v; patch.Set(mesh.GetJunctions()[current], Mesh_NextCol) &&
                             patch.IsPointInPatch1(place, u, v, 1e-6)) {
                // The same index and the same u and v in the lattice give the unbent place, so
                // both meshes must order their junctions alike.
                patch.Set(lattice.GetJunctions()[current], Mesh_NextCol);
                point = patch.Evaluate(u, v).GetMappedPoint(mesh.GetSrcBBox());
                return true;
            }
        }
        return false;
    }

private:
    const CWarpMesh &mesh, &lattice;
    size_t           current = 0; // the junction whose patch held the last point
};

bool IsLargerThan(const T2DDblRect& rect, double side) {
    return rect.right - rect.left > side && rect.bottom - rect.top > side;
}

bool Holds(const T2DDblRect& rect, T2DDblPoint point) {
    return point.x >= rect.left && point.x <= rect.right && point.y >= rect.top && point.y <= rect.bottom;
}

// Quartering ends at some depth, whatever the tolerance.
bool SearchQuarters(const CWarpMesh& mesh, const T2DMesh_Patch& from, const T2DMesh_Patch& to,
                    const T2DDblRect& area, T2DDblRect& result, double tolerance, int depth) {
    const T2DDblRect common = from.GetMinMaxBox() & area;
    if (!IsLargerThan(common, 1e-6))
        return false;
    // Depth 6 caps the work: with four parts a level there are at most 4096 patches. A pair that
    // is close enough to a quad on both sides stops earlier.
    if (depth == 6 || (from.IsNearQuad(tolerance) == 3 && to.IsNearQuad(tolerance) == 3))
        return mesh.EvaluatePatch(from, to, area, result, tolerance);
    // Both patches are split the same way, so part i covers the same u and v in each. The |= below
    // does not short-circuit, because every quarter has to add its own points to result.
    const auto fromParts = from.Subdivide(), toParts = to.Subdivide();
    bool       found = false;
    for (size_t i = 0; i < fromParts.size(); ++i)
        found |= SearchQuarters(mesh, fromParts[i], toParts[i], area, result, tolerance, depth + 1);
    return found;
}

} // namespace

// Members are initialised in the order the class declares them, so toBox must come before toUnit
// there, and lattice before range. The patch starts at the first junction and has to agree with
// the starting row and column, because Bend resets it only when these change.
WarpMapping::WarpMapping(const CWarpMesh& warp)
    : mesh(warp), lattice(*warp.GetCounterpart()), toBox(GetPlacement(warp)), toUnit(toBox.GetInverse()),
      range(GetBoxAround(
          std::array{lattice.GetFirstNode()->GetPosition(), lattice.GetJunctions().back()->GetPosition()})),
      patch(warp.GetFirstNode(), Mesh_NextCol) {}

T2DDblPoint WarpMapping::Bend(T2DDblPoint point) {
    point             = toUnit.ApplyTo(point);
    const double x    = std::clamp(point.x, range.left, range.right),
                 y    = std::clamp(point.y, range.top, range.bottom);
    const auto corner = [&](int down, int across) {
        return lattice.GetJunction(row + down, column + across)->GetPosition();
    };

    const std::pair before(row, column);
    // The walk starts from the cell of the last point, so a run of nearby points takes few steps.
    // A value on a shared line belongs to the later cell: with lines at 0, 0.5 and 1, x = 0.5
    // gives column 1, and the limit on column + 1 keeps x = 1 there too.
    while (column > 0 && corner(0, 0).x > x)
        --column;
    while (row > 0 && corner(0, 0).y > y)
        --row;
    while (column + 1 < lattice.GetColCount() && corner(0, 1).x <= x)
        ++column;
    while (row + 1 < lattice.GetRowCount() && corner(1, 0).y <= y)
        ++row;
    if (before != std::pair(row, column))
        patch.Set(mesh.GetJunction(row, column), Mesh_NextCol);

    const auto share = [](double place, double from, double to) {
        // How far along the cell the point lies: 0.6 between 0.5 and 1 gives 0.2. A cell without
        // width answers 1 instead of dividing by zero.
        return std::abs(to - from) < 1e-20 ? 1 : (place - from) / (to - from);
    };
    const T2DDblPoint first = corner(0, 0);
    return toBox.ApplyTo(
        patch.Evaluate(share(x, first.x, corner(0, 1).x), share(y, first.y, corner(1, 0).y)));
}

bool CWarpMesh::CanMap() const {
    return GetRowCount() > 0 && TC_VERIFY(HasFittingLattice()) && !sourceBox.IsRectEmpty();
}

// ---- Points

void CWarpMesh::ApplyTo(CPoint* points, int count) const {
    if (!points || count < 1 || !CanMap())
        return;
    WarpMapping mapping(*this);
    for (CPoint& point : std::span(points, count))
        point = mapping.Bend(point).Round();
}

void CWarpMesh::ApplyTo(T2DArrayPoint* points, std::vector<int>* counts, double scale,
                        const T2DLtGeneral& toMesh) const {
    if (!TC_VERIFY(points))
        return;
    ExpandLinesApproximate(points, counts, scale, toMesh);
    if (!points->empty() && CanMap()) {
        const T2DLtGeneral back = toMesh.GetInverse();
        WarpMapping        mapping(*this);
        for (CPoint& point : *points)
            point = back.ApplyTo(mapping.Bend(toMesh.ApplyTo(T2DDblPoint(point)))).Round();
    }
    // Clean gets the counts too, so that they still match the points. Dropping the zeros
    // afterwards leaves their sum unchanged, so the polygons that stay keep their points.
    points->Clean(1, 0, counts);
    if (counts)
        std::erase(*counts, 0);
}

void CWarpMesh::ExpandLinesApproximate(T2DArrayPoint* points, std::vector<int>* counts, double scale,
                                       const T2DLtGeneral& toMesh) const {
    if (!TC_VERIFY(points))
        return;
    constexpr double mostOfALine = 4096;
    // Lengths are measured in mesh units. At scale 1 and with no change of units, wanted is 100; a
    // mesh box 640 long has a fine step of 10, so spacing becomes 10. The floor of 1 keeps a tiny
    // mesh from asking for several points per unit.
    const double     unit        = toMesh.ApplyTo(1.0);
    const double     wanted      = 100 * std::max(unit > 0 && unit < 1 ? unit : 1, scale);
    const double     spacing     = scale > 1 ? wanted : std::min(wanted, std::max(GetFineStep(*this), 1.0));

    T2DArrayPoint expanded;
    expanded.reserve(points->size());
    RecountPolygons(points->size(), counts, [&](size_t first, size_t count) {
        const size_t start = expanded.size();
        for (size_t i = first; i < first + count; ++i) {
            const CPoint from = (*points)[i], to = (*points)[i + 1 < first + count ? i + 1 : i];
            const double length = toMesh.ApplyTo(T2DDblPoint(from)).Distance(toMesh.ApplyTo(T2DDblPoint(to)));
            // The limit comes before the cast, as a huge quotient would not fit an int. A length
            // of 35 at spacing 10 gives 3 steps: the start and two points between. The next turn
            // adds the end.
            const int    steps  = int(std::min(length / spacing, mostOfALine));
            expanded.push_back(from);
            for (int step = 1; step < steps; ++step)
                expanded.emplace_back(int(from.x + (int64_t(to.x) - from.x) * step / steps),
                                      int(from.y + (int64_t(to.y) - from.y) * step / steps));
        }
        return expanded.size() - start;
    });
    *points = std::move(expanded);
}

int CWarpMesh::InverseApplyTo(CPoint* points, int count) const {
    if (!TC_VERIFY(points) || count < 1 || !CanMap())
        return 0;
    InverseMapping mapping(*this);
    int            mapped = 0;
    for (CPoint& point : std::span(points, count))
        mapped += mapping.Unbend(point);
    return mapped;
}

void CWarpMesh::InverseApplyTo(T2DArrayPoint* points, std::vector<int>* counts) const {
    if (!TC_VERIFY(points) || !CanMap())
        return;
    ExpandLinesApproximate(points, counts, scaleForBounds);
    InverseMapping mapping(*this);
    T2DArrayPoint  kept;
    RecountPolygons(points->size(), counts, [&](size_t first, size_t count) {
        const size_t start = kept.size();
        // Points without a place in the mesh are dropped. A polygon that loses all of them keeps a
        // count of 0, so the counts stay in step with the polygons of the caller.
        for (CPoint point : std::span(*points).subspan(first, count))
            if (mapping.Unbend(point))
                kept.push_back(point);
        return kept.size() - start;
    });
    *points = std::move(kept);
}

CRect CWarpMesh::InverseApplyTo(const CRect& rect) const {
    if (rect.IsRectEmpty())
        return {};
    T2DArrayPoint outline(rect, true);
    InverseApplyTo(&outline, nullptr);
    return outline.GetBBox();
}

// ---- Bounds

CRect CWarpMesh::GetDestBBox(bool normalise) const {
    // The box is in fractions of the source box, its far sides measured from 1: at a width of 200,
    // a left of -0.1 moves that side by -20 and a right of 1.2 by +40.
    const T2DDblRect box   = GetBBox();
    const double     width = sourceBox.Width(), height = sourceBox.Height();
    CRect            bent(sourceBox.TopLeft() + CSize(ToInt(box.left * width), ToInt(box.top * height)),
                          sourceBox.BottomRight() +
                              CSize(ToInt((box.right - 1) * width), ToInt((box.bottom - 1) * height)));
    if (normalise)
        bent.NormalizeRect();
    return bent;
}

// By the outline
CRect CWarpMesh::GetDestBBox(const CRect& rect, const T2DLtGeneral& transform) const {
    if (!CanMap())
        return rect;
    constexpr double   longestStep = 1000, mostOfASide = 4096;
    const double       step   = std::min(GetFineStep(*this), longestStep);
    const T2DLtGeneral toMesh = transform.GetInverse();
    const T2DDblQuad   corners(rect);

    WarpMapping              mapping(*this);
    std::vector<T2DDblPoint> outline;
    for (int side = 0; side < 4; ++side) {
        const T2DDblPoint from = toMesh.ApplyTo(corners[side]), to = toMesh.ApplyTo(corners[side + 1]);
        // Adding 1 gives each side at least its first corner, even at length 0. The end is left to
        // the next side: a length of 25 at step 10 gives points at 0, 1/3 and 2/3.
        const int         steps = 1 + int(std::min(from.Distance(to) / step, mostOfASide));
        for (int i = 0; i < steps; ++i)
            outline.push_back(transform.ApplyTo(
                mapping.Bend({from.x + (to.x - from.x) * i / steps, from.y + (to.y - from.y) * i / steps})));
    }
    return GetBoxAround(outline).Round();
}

CRect CWarpMesh::GetTransformedArea(const CRect& rect, bool exact, double tolerance) const {
    if (exact)
        return GetDestBBox(rect, {});
    if (!TC_VERIFY(GetRowCount() > 0) || !CanMap())
        return {};
    const T2DDblRect area(rect, sourceBox);
    // An inverted rect stands for nothing found yet: EvaluatePatchAndAddToRect replaces it with
    // the first point, and the return below turns it into an empty rect.
    T2DDblRect       result(0, -1, 0, -1);
    for (size_t i = 0; i < GetJunctions().size(); ++i)
        if (T2DMesh_Patch to; to.Set(GetJunctions()[i], Mesh_NextCol))
            FindDestArea({counterpart->GetJunctions()[i], Mesh_NextCol}, to, area, result, tolerance);
    return result.left <= result.right ? result.GetMappedRect(sourceBox) : CRect();
}

bool CWarpMesh::FindDestArea(const T2DMesh_Patch& from, const T2DMesh_Patch& to, const T2DDblRect& area,
                             T2DDblRect& result, double tolerance) const {
    const T2DDblRect common = from.GetMinMaxBox() & area;
    return std::min(common.right - common.left, common.bottom - common.top) >= tolerance &&
           SearchQuarters(*this, from, to, area, result, std::max(tolerance, 1e-9), 0);
}

bool CWarpMesh::EvaluatePatch(const T2DMesh_Patch& from, const T2DMesh_Patch& to, const T2DDblRect& area,
                              T2DDblRect& result, double tolerance) const {
    const T2DDblQuad quad = from.GetQuad();
    if (!IsLargerThan(quad.GetBBox(), 1e-6))
        return false;
    const auto add = [&](T2DDblPoint point) {
        if (T2DDblPoint uv; from.GetParametricPosition(point, uv.x, uv.y, tolerance))
            EvaluatePatchAndAddToRect(to, uv, result);
    };

    // The corners of what the quad and the area have in common
    bool allInside = true;
    for (int corner = 0; corner < 4; ++corner) {
        if (Holds(area, quad[corner])) {
            add(quad[corner]);
            continue;
        }
        allInside = false;
        // A corner outside adds the points where its two edges enter area; an edge that leaves
        // area is caught when its outer end has its turn. The neighbours run from -1 to 4, so the
        // quad has to wrap its index.
        for (const int neighbour : {corner + 1, corner - 1})
            if (T2DDblPoint start = quad[corner], end = quad[neighbour];
                T2DGeometry::ClipToRect(&start, &end, area))
                add(start);
    }
    for (int corner = 0; !allInside && corner < 4; ++corner)
        add(T2DDblQuad(area)[corner]);
    // True means that the quad was large enough to look at, not that a point was added.
    // GetTransformedArea therefore goes by result itself.
    return true;
}

void CWarpMesh::EvaluatePatchAndAddToRect(const T2DMesh_Patch& patch, const T2DDblPoint& uv,
                                          T2DDblRect& result) const {
    const T2DDblPoint point = patch.Evaluate(uv.x, uv.y);
    if (result.left > result.right && result.top > result.bottom)
        result = {point.x, point.x, point.y, point.y};
    else
        result |= point;
}

} // namespace TovixGDI
