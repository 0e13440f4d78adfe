// The stored forms of a net. Nothing is made before the file is known to hold that many nodes.
#include "platform/base/Errors.h"
#include "platform/geometry/Mesh.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

TOVIX_CLASS_IMPL(T2DMesh_Net, nullptr, 1)

namespace {

constexpr size_t bytesOfANode = 17;

uint64_t CountNodes(int64_t rows, int64_t columns) {
    return rows ? (3 * rows + 1) * (3 * columns + 1) - 4 * rows * columns : 0;
}

bool IsSmoothness(int value) {
    return value == T2DMesh_Node::Continuous || value == T2DMesh_Node::TangentContinuous ||
           value == T2DMesh_Node::Free;
}

} // namespace

void T2DMesh_Net::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    int rowCount = rows, columnCount = columns;
    TCFF::SerializeAsWord(archive, rowCount);
    TCFF::SerializeAsWord(archive, columnCount);
    if (archive.IsLoading()) {
        if ((rowCount || columnCount) && !IsValidSize(rowCount, columnCount))
            AfxThrowArchiveException(CArchiveException::badIndex);
        archive.Require(CountNodes(rowCount, columnCount), bytesOfANode);
        Build(rowCount, columnCount);
    }
    for (T2DMesh_Node* node : order) {
        TCFF::Serialize(archive, node->smoothness);
        if (!IsSmoothness(node->smoothness))
            AfxThrowArchiveException(CArchiveException::badIndex);
        node->position.Serialize(archive);
    }
}

bool T2DMesh_Net::GetProperties(IClassProperty* tree) const {
    CP_SaveType(tree, "Rows", rows);
    CP_SaveType(tree, "Columns", columns);
    for (const T2DMesh_Node* node : order)
        if (!GetNodeProperties(tree->AddProperty(IClassProperty::ITEM_TAG), node))
            return false;
    return true;
}

bool T2DMesh_Net::SetProperties(IClassProperty* tree) {
    int64_t rowCount = 0, columnCount = 0;
    CP_LoadType(tree, "Rows", rowCount);
    CP_LoadType(tree, "Columns", columnCount);
    const auto items = tree->GetChildren(IClassProperty::ITEM_TAG);
    if (((rowCount || columnCount) && !IsValidSize(rowCount, columnCount)) ||
        items.size() != CountNodes(rowCount, columnCount))
        return false;

    Build(int(rowCount), int(columnCount));
    for (size_t i = 0; i < items.size(); ++i)
        if (!SetNodeProperties(items[i], order[i])) {
            RemoveAll();
            return false;
        }
    return true;
}

bool T2DMesh_Net::GetNodeProperties(IClassProperty* tree, const T2DMesh_Node* node) const {
    CP_SaveType(tree, "Position", node->position);
    CP_SaveTypeDefault(tree, "Smoothness", int(node->smoothness));
    return true;
}

bool T2DMesh_Net::SetNodeProperties(IClassProperty* tree, T2DMesh_Node* node) {
    int smoothness = T2DMesh_Node::Continuous;
    CP_LoadType(tree, "Smoothness", smoothness);
    if (!IsSmoothness(smoothness))
        return false;
    node->smoothness = T2DMesh_Node::Smoothness(smoothness);
    return CP_LoadType(tree, "Position", node->position);
}
