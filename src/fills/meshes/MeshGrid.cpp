/*
 * Cuts a net into steps in pixel space and traces its border along the same steps. The constructor
 * keeps the patches near an area, then has Divide make one list of steps for each column and row
 * of the net. The quad visitors and MakeOutline read these lists, so MakeOutline must be given the
 * net and matrix that the constructor had.
 */
#include "src/fills/meshes/MeshGrid.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int mostStepsOfANet = 4096; // each way

// For each patch that lies along a direction, what its most demanding curve asks for
std::vector<T2DMesh_Divisions> Divide(const T2DMesh_Net& net, Mesh_Direction along,
                                      const T2DMatrix3x3& toPixels, int quality,
                                      const MeshGrid::Difference& differ) {
    const Mesh_Direction aside = RunsAlongRow(along) ? Mesh_NextRow : Mesh_NextCol;
    // Shares the limit out among the patches, but leaves each at least one step: 10 columns may
    // have 409 steps apiece, 5000 columns 1.
    const int            most =
        std::max(mostStepsOfANet / (RunsAlongRow(along) ? net.GetColCount() : net.GetRowCount()), 1);
    const bool byValues = net.GetMaxParametricDiff() > 0;

    std::vector<T2DMesh_Divisions> lists;
    for (T2DMesh_Node* first = net.GetFirstNode(); first->GetJunction(along);
         first               = first->GetJunction(along)) {
        T2DMesh_Divisions& list = lists.emplace_back(T2DMesh_Net::MakeDivisions(1));
        const auto         hold = [&] {
            if (std::ssize(list) > most + 1)
                list = T2DMesh_Net::MakeDivisions(most);
        };
        for (T2DMesh_Node* node = first; node; node = node->GetJunction(aside)) {
            net.PerformCurvatureDivisions(list, {node, along}, toPixels, quality);
            if (byValues)
                net.PerformParametricDivisions(list, differ ? differ(node, node->GetJunction(along))
                                                            : net.GetParametricDiff(node, along));
        }
        // Held before the lengths are measured, to bound that work, and again afterwards, since
        // the length cuts can add steps.
        hold();
        std::vector<double> lengths;
        for (const T2DMesh_Node* node = first; node; node = node->GetJunction(aside))
            net.CalculateSegmentLengths(list, lengths, {node, along}, toPixels);
        net.PerformLengthDivisions(list, lengths);
        hold();
    }
    return lists;
}

} // namespace

MeshGrid::MeshGrid(const T2DMesh_Net& net, const T2DMatrix3x3& toPixels, int quality, const CRect& area,
                   const Difference& differ) {
    for (int row = 0; row < net.GetRowCount(); ++row)
        for (int column = 0; column < net.GetColCount(); ++column) {
            T2DMesh_Patch surface(net.GetJunction(row, column), Mesh_NextCol);
            surface.Transform(toPixels);
            if (const T2DDblRect box = surface.GetMinMaxBox(); Touches(box, area))
                patches.push_back({row, column, surface, box});
        }
    // The lists stay empty here. Otherwise they come from the whole net, not just the patches
    // kept, so that each tile gets the same cuts.
    if (patches.empty())
        return;
    across = Divide(net, Mesh_NextCol, toPixels, quality, differ);
    down   = Divide(net, Mesh_NextRow, toPixels, quality, differ);
}

std::vector<T2DDblPoint> MeshGrid::MakeOutline(const T2DMesh_Net& net, const T2DMatrix3x3& toPixels) const {
    const int lastRow = net.GetRowCount() - 1, lastColumn = net.GetColCount() - 1;
    // Also true when no patch was kept; the lists are empty then and must not be indexed below.
    if (std::ranges::none_of(patches, [&](const Patch& patch) {
            return patch.row == 0 || patch.row == lastRow || patch.column == 0 || patch.column == lastColumn;
        }))
        return {};

    std::vector<T2DDblPoint> outline;
    const auto               follow = [&](int row, int column, const T2DMesh_Divisions& steps, auto place) {
        // Made anew, since the border also runs through patches that were not kept.
        T2DMesh_Patch surface(net.GetJunction(row, column), Mesh_NextCol);
        surface.Transform(toPixels);
        for (const double step : steps) {
            const auto [u, v] = place(step);
            outline.push_back(Snap(surface.Evaluate(u, v)));
        }
    };
    using Place = std::pair<double, double>;
    for (int column = 0; column <= lastColumn; ++column)
        follow(0, column, across[column], [](double u) { return Place(u, 0); });
    for (int row = 0; row <= lastRow; ++row)
        follow(row, lastColumn, down[row], [](double v) { return Place(1, v); });
    // The left and bottom sides are added forwards, then turned round to close the ring. One patch
    // with steps 0 and 1 gives top left, top right twice, bottom right twice, bottom left twice
    // and top left; the doubled points are edges without length.
    const size_t half = outline.size();
    for (int row = 0; row <= lastRow; ++row)
        follow(row, 0, down[row], [](double v) { return Place(0, v); });
    for (int column = 0; column <= lastColumn; ++column)
        follow(lastRow, column, across[column], [](double u) { return Place(u, 1); });
    std::reverse(outline.begin() + half, outline.end());
    return outline;
}

bool MeshGrid::Touches(const T2DDblRect& box, const CRect& area) {
    // Three pixels leave room for the rim quads, whose corners lie about 2.1 pixels from the
    // border's points. For an area from 100, a box that ends at 97.5 touches, one that ends at 97
    // does not.
    constexpr double reach = 2 * rim;
    return box.left - reach < area.right && box.right + reach > area.left && box.top - reach < area.bottom &&
           box.bottom + reach > area.top;
}

// Off with the last digits, which differ between tiles that have origins of their own
T2DDblPoint MeshGrid::Snap(T2DDblPoint place) {
    constexpr double fine = 4096;
    // Adding a half before floor sends halves upwards on both sides of 0, so an origin moved by
    // whole pixels moves the result by exactly as much.
    return {std::floor(place.x * fine + 0.5) / fine, std::floor(place.y * fine + 0.5) / fine};
}

} // namespace TovixGDI
