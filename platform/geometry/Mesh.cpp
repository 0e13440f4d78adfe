// The net's nodes, their places and their order
#include "platform/geometry/MeshPatch.h"

#include <algorithm>

// ---- Nodes

T2DMesh_Node* T2DMesh_Node::GetNode(Mesh_Direction direction) const {
    if (!net || unsigned(direction) > Mesh_NextRow)
        return nullptr;
    const int step = IsForward(direction) ? 1 : -1;
    return RunsAlongRow(direction) ? (row % 3 ? nullptr : net->At(row, column + step))
                                   : (column % 3 ? nullptr : net->At(row + step, column));
}

T2DMesh_Node* T2DMesh_Node::GetInterior(Mesh_Direction direction) const {
    T2DMesh_Node* const next = GetNode(direction);
    return next && !next->junction ? next : nullptr;
}

T2DMesh_Node* T2DMesh_Node::GetJunction(Mesh_Direction direction) const {
    T2DMesh_Node* next = GetNode(direction);
    while (next && !next->junction)
        next = next->GetNode(direction);
    return next;
}

Mesh_Direction T2DMesh_Node::TowardsJunction() const {
    if (row % 3 == 0)
        return column % 3 == 1 ? Mesh_PrevCol : Mesh_NextCol;
    return row % 3 == 1 ? Mesh_PrevRow : Mesh_NextRow;
}

T2DMesh_Node* T2DMesh_Node::GetNeighbourJunction() const {
    return junction ? nullptr : GetNode(TowardsJunction());
}

T2DMesh_Node* T2DMesh_Node::GetMirroredInterior() const {
    const T2DMesh_Node* const middle = GetNeighbourJunction();
    return middle ? middle->GetNode(TowardsJunction()) : nullptr;
}

bool T2DMesh_Node::IsCorner() const {
    return net && (row == 0 || row == 3 * net->rows) && (column == 0 || column == 3 * net->columns);
}

bool T2DMesh_Node::IsVital() const {
    return IsCorner() && !net->IsSplineDeletable(this, Mesh_NextCol) &&
           !net->IsSplineDeletable(this, Mesh_NextRow);
}

bool T2DMesh_Node::operator==(const T2DMesh_Node& other) const {
    return position == other.position && junction == other.junction && smoothness == other.smoothness;
}

T2DMesh_Node* T2DMesh_IteratorAll::GotoFirst() {
    index = 0;
    return GetNode();
}

T2DMesh_Node* T2DMesh_IteratorAll::GotoNext(bool interiors, bool junctions) {
    ++index;
    while (GetNode() && !(GetNode()->IsJunction() ? junctions : interiors))
        ++index;
    return GetNode();
}

// ---- Making and copying

T2DMesh_Net::T2DMesh_Net(unsigned rowsAndColumns) { T2DMesh_Net::Create(rowsAndColumns, rowsAndColumns); }

T2DMesh_Net::T2DMesh_Net(const T2DMesh_Net& other) : IPropHandler(), TCObject(), CRefCount() {
    T2DMesh_Net::operator=(other);
}

T2DMesh_Net::~T2DMesh_Net() { RemoveAll(); }

T2DMesh_Net& T2DMesh_Net::operator=(const T2DMesh_Net& other) {
    if (this == &other)
        return *this;
    Build(other.rows, other.columns);
    for (size_t i = 0; i < order.size(); ++i) {
        order[i]->position   = other.order[i]->position;
        order[i]->smoothness = other.order[i]->smoothness;
        order[i]->selected   = other.order[i]->selected;
    }
    return *this;
}

Kernel::CPtr<T2DMesh_Net> T2DMesh_Net::Clone() const { return Kernel::MakePtr<T2DMesh_Net>(*this); }

bool T2DMesh_Net::IsValidSize(int64_t rowCount, int64_t columnCount) {
    return std::min(rowCount, columnCount) >= 1 && std::max(rowCount, columnCount) <= 0xFFFF &&
           rowCount * columnCount <= 1 << 20;
}

bool T2DMesh_Net::Create(unsigned rowCount, unsigned columnCount) {
    if (!IsValidSize(rowCount, columnCount))
        return false;
    Build(rowCount, columnCount);
    return true;
}

Kernel::CPtr<T2DMesh_Node> T2DMesh_Net::MakeNode(T2DDblPoint position) {
    const Kernel::CPtr<T2DMesh_Node> node(new T2DMesh_Node);
    node->position = position;
    return node;
}

void T2DMesh_Net::Build(int rowCount, int columnCount) {
    RemoveAll();
    if (rowCount == 0)
        return;
    Grid made(3 * rowCount + 1, Grid::value_type(3 * columnCount + 1));
    for (size_t row = 0; row < made.size(); ++row)
        for (size_t column = 0; column < made[row].size(); column += row % 3 ? 3 : 1)
            made[row][column] = MakeNode();
    grid = std::move(made);
    Renumber();
    Spread();
}

// After every change of the grid
void T2DMesh_Net::Renumber() {
    rows    = int(grid.size()) / 3;
    columns = int(grid[0].size()) / 3;
    order.clear();
    for (const int kind : {0, 1, 2})
        for (int row = 0; row <= 3 * rows; ++row)
            for (int column = 0; column <= 3 * columns; ++column)
                if (T2DMesh_Node* node = grid[row][column].get();
                    node && kind == (row % 3 ? 2 : column % 3 != 0)) {
                    node->net      = this;
                    node->row      = row;
                    node->column   = column;
                    node->junction = kind == 0;
                    order.push_back(node);
                }
}

void T2DMesh_Net::Spread() {
    for (T2DMesh_Node* node : order) {
        node->position   = {node->column / (3.0 * columns), node->row / (3.0 * rows)};
        node->smoothness = T2DMesh_Node::Continuous;
    }
}

void T2DMesh_Net::Reinit() {
    Spread();
    OnReinit();
}

void T2DMesh_Net::RemoveAll() {
    for (T2DMesh_Node* node : order)
        OnRemoveNode(node);
    for (T2DMesh_Node* node : order) {
        node->net  = nullptr;
        node->link = nullptr;
    }
    order.clear();
    grid.clear();
    rows = columns = 0;
}

// ---- Questions

T2DMesh_Node* T2DMesh_Net::At(int row, int column) const {
    return size_t(row) < grid.size() && size_t(column) < grid[row].size() ? grid[row][column].get() : nullptr;
}

T2DMesh_Node* T2DMesh_Net::GetJunction(int row, int column) const {
    return row >= 0 && row <= rows && column >= 0 && column <= columns ? At(3 * row, 3 * column) : nullptr;
}

std::span<T2DMesh_Node* const> T2DMesh_Net::GetJunctions() const {
    return GetNodes().first(order.empty() ? 0 : size_t(rows + 1) * (columns + 1));
}

T2DDblRect T2DMesh_Net::GetBBox() const {
    T2DDblRect box = T2DMesh_Curve(GetFirstNode(), Mesh_NextCol).GetBBox();
    for (const T2DMesh_Node* junction : GetJunctions())
        for (const Mesh_Direction direction : forwardMeshDirections)
            if (T2DMesh_Curve curve; curve.Set(junction, direction))
                box |= curve.GetBBox();
    return box;
}

bool T2DMesh_Net::IsSimpleLinearMesh() const {
    return !order.empty() && std::ranges::all_of(GetJunctions(), [](const T2DMesh_Node* junction) {
        return T2DMesh_Curve(junction, Mesh_NextCol).IsNearLine(1e-6) &&
               T2DMesh_Curve(junction, Mesh_NextRow).IsNearLine(1e-6);
    });
}

double T2DMesh_Net::GetParametricDiff(T2DMesh_Node* node, Mesh_Direction direction) const {
    T2DMesh_Node* const next = node ? node->GetJunction(direction) : nullptr;
    return next ? GetParametricDiff(node, next) : 0;
}

bool T2DMesh_Net::SetupAffineMatrix(T2DMatrix3x3& matrix, const CRect& rect,
                                    const T2DLtBase* transform) const {
    if (rect.left == rect.right || rect.top == rect.bottom)
        return false;
    matrix.SetScale(double(rect.right) - rect.left, double(rect.bottom) - rect.top);
    matrix.AndTranslate(rect.left, rect.top);
    if (transform)
        matrix = matrix * T2DMatrix3x3(*transform);
    return true;
}

// ---- Moving nodes

void T2DMesh_Net::TransformNodes(const T2DMatrix3x3& matrix) {
    for (T2DMesh_Node* node : order)
        MoveNode(node, matrix.LinearMult(node->position));
}

void T2DMesh_Net::MoveNode(T2DMesh_Node* node, T2DDblPoint to) {
    if (node && to.IsFinite())
        node->position = to;
}

void T2DMesh_Net::MoveNodeWithSmoothness(T2DMesh_Node* node, T2DDblPoint to) {
    if (!node || !to.IsFinite())
        return;
    const T2DDblPoint from = std::exchange(node->position, to);
    if (node->junction) {
        for (const Mesh_Direction direction : meshDirections)
            if (T2DMesh_Node* control = node->GetNode(direction))
                MoveNode(control, {control->position.x + to.x - from.x, control->position.y + to.y - from.y});
        return;
    }

    // One that its junction has brought here already leaves the other alone, or groups would not move
    // rigidly.
    T2DMesh_Node* const opposite = node->GetMirroredInterior();
    if (!opposite || from.Distance(to) <= 1e-12)
        return;
    const T2DMesh_Node& middle = *node->GetNeighbourJunction();
    if (middle.smoothness == T2DMesh_Node::Continuous)
        MoveNode(opposite, PointBetween(middle.position, to, -1));
    else if (middle.smoothness == T2DMesh_Node::TangentContinuous)
        MoveNode(opposite,
                 PointBetween(middle.position, to,
                              -middle.position.Distance(opposite->position) / middle.position.Distance(to)));
}

void T2DMesh_Net::MoveNodesContinuous(T2DMesh_Node* junction, T2DMesh_Node* first, T2DMesh_Node* second) {
    if (!junction || !first || !second)
        return;
    const T2DDblPoint middle = junction->position;
    const T2DDblSize  half((second->position.x - first->position.x) / 2,
                           (second->position.y - first->position.y) / 2);
    MoveNode(first, {middle.x - half.cx, middle.y - half.cy});
    MoveNode(second, {middle.x + half.cx, middle.y + half.cy});
}

void T2DMesh_Net::MoveNodesTangentCts(T2DMesh_Node* junction, T2DMesh_Node* first, T2DMesh_Node* second) {
    if (!junction || !first || !second)
        return;
    const T2DDblPoint middle = junction->position, a = first->position, b = second->position;
    const T2DDblPoint ahead(middle.x + b.x - a.x, middle.y + b.y - a.y);
    MoveNode(first, PointBetween(middle, ahead, -middle.Distance(a) / a.Distance(b)));
    MoveNode(second, PointBetween(middle, ahead, middle.Distance(b) / a.Distance(b)));
}
