// Lines that come into a net and go
#include "platform/geometry/MeshPatch.h"

#include <algorithm>

namespace {

using Node = T2DMesh_Node;

// Lowers a junction's smoothness to what its handles have, but not below `freest`.
void Relax(Node& junction, Node::Smoothness freest) {
    Node::Smoothness  found  = Node::Continuous;
    const T2DDblPoint middle = junction.GetPosition();
    for (const Mesh_Direction direction : forwardMeshDirections) {
        const Node *ahead = junction.GetNode(direction), *behind = junction.GetNode(OppositeOf(direction));
        if (!ahead || !behind)
            continue;
        const T2DDblPoint a = ahead->GetPosition(), b = behind->GetPosition();
        if (middle.Distance(a) + middle.Distance(b) - a.Distance(b) > 1e-9)
            found = Node::Free;
        else if (std::abs(middle.Distance(a) - middle.Distance(b)) > 1e-9)
            found = std::max(found, Node::TangentContinuous);
    }
    junction.SetSmoothness(std::max(junction.GetSmoothness(), std::min(found, freest)));
}

// The cubic that gave these two when it was split. Two that no split can have given are joined as halves.
T2DMesh_Curve Join(const T2DMesh_Curve& first, const T2DMesh_Curve& second) {
    const T2DDblPoint *a = first.points, *b = second.points;
    const double       in = a[2].Distance(a[3]), out = b[0].Distance(b[1]);
    const double       start = a[0].Distance(a[1]), end = b[2].Distance(b[3]);
    const double       longest = 4 * (start + a[1].Distance(a[2]) + in + out + b[1].Distance(b[2]) + end);

    double t = in / (in + out);
    if (!(start / t <= longest && end / (1 - t) <= longest))
        t = 0.5;
    T2DMesh_Curve joined = first;
    joined.points[1]     = PointBetween(a[0], a[1], 1 / t);
    joined.points[2]     = PointBetween(b[3], b[2], 1 / (1 - t));
    joined.points[3]     = b[3];
    return joined;
}

} // namespace

// The grid as a stack of lines that all run one way, be they its rows or its columns
class T2DMesh_Net::Lines {
public:
    Lines(T2DMesh_Net& owner, Mesh_Direction direction)
        : grid(owner.grid), areRows(RunsAlongRow(direction)) {}

    int GetCount() const { return int(areRows ? grid.size() : grid[0].size()); }
    int GetLength() const { return int(areRows ? grid[0].size() : grid.size()); }
    int LineOf(const Node& node) const { return areRows ? node.row : node.column; }

    Mesh_Direction Across() const { return areRows ? Mesh_NextRow : Mesh_NextCol; }

    Kernel::CPtr<Node>& At(int line, int place) const {
        return areRows ? grid[line][place] : grid[place][line];
    }

    // A line of junctions comes and goes with two of control nodes.
    void InsertThree(int first) const {
        if (areRows)
            grid.insert(grid.begin() + first, 3, Grid::value_type(grid[0].size()));
        else
            for (auto& row : grid)
                row.insert(row.begin() + first, 3, nullptr);
    }

    void EraseThree(int first) const {
        if (areRows)
            grid.erase(grid.begin() + first, grid.begin() + first + 3);
        else
            for (auto& row : grid)
                row.erase(row.begin() + first, row.begin() + first + 3);
    }

    void RelaxLine(int line, Node::Smoothness freest) const {
        for (int place = 0; place < GetLength(); place += 3)
            Relax(*At(line, place), freest);
    }

private:
    Grid& grid;
    bool  areRows;
};

bool T2DMesh_Net::InsertSpline(T2DMesh_Node* node, Mesh_Direction direction, double t) {
    // A patch thinner than this lies on a line that is there, and no deletion could undo it.
    constexpr double hair = 1e-6;

    const bool addsColumn = RunsAlongRow(direction);
    if (!HasJunction(node) || !node->GetNode(direction) || !(t > hair && t < 1 - hair) ||
        !IsValidSize(rows + !addsColumn, columns + addsColumn))
        return false;

    const Lines  lines(*this, addsColumn ? Mesh_NextRow : Mesh_NextCol);
    const int    before = lines.LineOf(*node) - (IsForward(direction) ? 0 : 3), added = before + 3;
    const double share = IsForward(direction) ? t : 1 - t;

    std::vector<std::array<T2DMesh_Curve, 2>> halves;
    std::vector<T2DMesh_Curve>                pieces; // of the new line
    for (int place = 0; place < lines.GetLength(); place += 3) {
        const Node* const junction = lines.At(before, place).get();
        halves.push_back(T2DMesh_Curve(junction, lines.Across()).Split(share));
        if (T2DMesh_Patch patch; patch.Set(junction, Mesh_NextCol))
            pieces.push_back(addsColumn ? patch.GetCurveAtU(share) : patch.GetCurveAtV(share));
    }

    lines.InsertThree(added - 1);
    for (int place = 0; place < lines.GetLength(); ++place) {
        if (place % 3) {
            lines.At(added, place) = MakeNode(pieces[place / 3].points[place % 3]);
            continue;
        }
        const auto& [first, second] = halves[place / 3];
        MoveNode(lines.At(added - 2, place).get(), first.points[1]);
        lines.At(added - 1, place) = MakeNode(first.points[2]);
        lines.At(added, place)     = MakeNode(first.points[3]);
        lines.At(added + 1, place) = MakeNode(second.points[1]);
        MoveNode(lines.At(added + 2, place).get(), second.points[2]);
    }
    Renumber();
    lines.RelaxLine(before, Node::TangentContinuous);
    lines.RelaxLine(added, Node::Free);
    lines.RelaxLine(added + 3, Node::TangentContinuous);

    for (int place = 0; place < lines.GetLength(); place += 3)
        OnInsertJunction(lines.At(lines.LineOf(*node), place).get(), direction, t,
                         lines.At(added, place).get());
    OnInsertSpline(node, direction, t);
    return true;
}

bool T2DMesh_Net::InsertSplines(T2DMesh_Node* node, Mesh_Direction direction, double u, double v) {
    if (!HasJunction(node) || !T2DMesh_Patch().Set(node, direction))
        return false;
    const bool first = InsertSpline(node, direction, u);
    return InsertSpline(node, T2DMesh_Patch::GetCrossDirection(direction), v) || first;
}

bool T2DMesh_Net::CanDelete(const T2DMesh_Node& junction, Mesh_Direction direction, bool fixed) const {
    const int line    = (RunsAlongRow(direction) ? junction.row : junction.column) / 3;
    const int patches = RunsAlongRow(direction) ? rows : columns;
    return (line > 0 && line < patches) || (!fixed && patches > 1);
}

bool T2DMesh_Net::IsSplineDeletable(const T2DMesh_Node* node, Mesh_Direction direction) const {
    return HasJunction(node) && CanDelete(*node, direction, IsFixedToRect());
}

bool T2DMesh_Net::DeleteSpline(T2DMesh_Node* node, Mesh_Direction direction) {
    if (!IsSplineDeletable(node, direction))
        return false;
    const Kernel::CPtr<Node> held(node);
    PreDeleteSpline(node, direction);

    const Lines lines(*this, direction);
    const int   line = lines.LineOf(*node), first = std::clamp(line - 1, 0, lines.GetCount() - 3);
    const bool  inner = first == line - 1;

    std::vector<Node*> going;
    for (int i = first; i < first + 3; ++i)
        for (int place = 0; place < lines.GetLength(); ++place)
            if (lines.At(i, place))
                going.push_back(lines.At(i, place).get());
    for (Node* one : going)
        OnRemoveNode(one);

    for (int place = 0; inner && place < lines.GetLength(); place += 3) {
        const T2DMesh_Curve joined = Join({lines.At(line - 3, place).get(), lines.Across()},
                                          {lines.At(line, place).get(), lines.Across()});
        MoveNode(lines.At(line - 2, place).get(), joined.points[1]);
        MoveNode(lines.At(line + 2, place).get(), joined.points[2]);
    }
    for (Node* one : going) {
        one->net  = nullptr;
        one->link = nullptr;
    }
    lines.EraseThree(first);
    Renumber();
    if (inner) {
        lines.RelaxLine(line - 3, Node::TangentContinuous);
        lines.RelaxLine(line, Node::TangentContinuous);
    }
    OnDeleteSpline(node, direction);
    return true;
}

bool T2DMesh_Net::DeleteSplines(T2DMesh_Node* junction, bool fixed) {
    if (!HasJunction(junction))
        return false;
    const bool keepsBorders = fixed || !junction->IsCorner();
    const bool columnGoes   = CanDelete(*junction, Mesh_NextRow, keepsBorders);
    const int  column       = junction->column / 3;
    const bool rowWent =
        CanDelete(*junction, Mesh_NextCol, keepsBorders) && DeleteSpline(junction, Mesh_NextCol);
    return (columnGoes && DeleteSpline(GetJunction(0, column), Mesh_NextRow)) || rowWent;
}
