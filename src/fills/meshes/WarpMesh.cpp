// The pair of nets: making, copying and keeping it
#include "src/fills/meshes/WarpMesh.h"

#include "platform/base/Errors.h"
#include "platform/base/Verify.h"
#include "platform/geometry/Envelope.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

namespace TovixGDI {
namespace {

constexpr const char* counterpartKey = "Counterpart";

// It clears one side only. A node of the other net would still point here, so whoever breaks a
// pair calls it for both.
void Unlink(const T2DMesh_Net& net) {
    for (T2DMesh_Node* node : net.GetNodes())
        node->SetLink(nullptr);
}

} // namespace

TOVIX_CLASS_IMPL(CWarpMesh, CBitmapMesh::GetThisClass(), 10)

CWarpMesh::CWarpMesh() { SetInterpolator(Interpolator_Bilinear); }
// The members start at their defaults and all else comes through the assignment, which makes a
// lattice of its own instead of sharing the other's.
CWarpMesh::CWarpMesh(const CWarpMesh& other) : IPropHandler(), CBitmapMesh() { CWarpMesh::operator=(other); }
CWarpMesh::~CWarpMesh() { SetCounterpart(nullptr); }

// ---- The pair

void CWarpMesh::SetCounterpart(CWarpMesh* other) {
    if (other == counterpart)
        return;
    // Both sides are unlinked before `held` changes below, since that may release the old lattice
    // together with its nodes.
    Unlink(*this);
    if (held && held->counterpart == this) { // somebody else may keep it alive
        Unlink(*held);
        held->counterpart = nullptr;
    }
    // Only a source counts its counterpart. If the lattice counted its source too, each would keep
    // the other alive.
    counterpart = other;
    held        = source ? other : nullptr;
}

CWarpMesh& CWarpMesh::MakePair() {
    // Only for a source: the temporary pointer goes at the end of this statement, and `held` is
    // then all that keeps the new mesh. The callers see to that.
    if (!counterpart)
        SetCounterpart(Kernel::MakePtr<CWarpMesh>().get());
    // Set on each call and not just for a new mesh, for a counterpart that came through
    // SetCounterpart knows neither its role, nor its way back, nor the box.
    counterpart->source      = false;
    counterpart->counterpart = this;
    counterpart->sourceBox   = sourceBox;
    return *counterpart;
}

bool CWarpMesh::HasFittingLattice() const {
    return counterpart && counterpart->GetRowCount() == GetRowCount() &&
           counterpart->GetColCount() == GetColCount();
}

// An even one, for nodes that came without
void CWarpMesh::FitLattice() {
    // A lattice gets none of its own. That also ends the recursion when Create runs on a
    // counterpart.
    if (!source)
        return;
    // The net's own Create makes nodes and nothing else. If it fails, the old nodes go as well, so
    // that lines from an earlier size are not taken for fitting ones.
    if (!MakePair().T2DMesh_Net::Create(GetRowCount(), GetColCount()))
        counterpart->RemoveAll();
    SynchroniseNodes();
}

void CWarpMesh::SynchroniseNodes() {
    if (!TC_VERIFY(counterpart))
        return;
    // All links go first, because the loop sets them only as far as the shorter list reaches. With
    // 16 nodes here and 12 there, the last 4 end with null instead of an old link.
    Unlink(*this);
    Unlink(*counterpart);
    const auto mine = GetNodes(), theirs = counterpart->GetNodes();
    // Nodes are paired by their index alone, so both nets must have the same lines for a pair to
    // mean the same place.
    for (size_t i = 0; i < std::min(mine.size(), theirs.size()); ++i) {
        mine[i]->SetLink(theirs[i]);
        theirs[i]->SetLink(mine[i]);
    }
}

// The node at the same place in the other mesh, from whichever of the two it is asked. Null where
// nothing is linked.
T2DMesh_Node* CWarpMesh::GetSourceNode(const T2DMesh_Node* node) const {
    return TC_VERIFY(node) ? node->GetLink() : nullptr;
}

void CWarpMesh::OnInsertSpline(T2DMesh_Node* node, Mesh_Direction direction, double t) {
    // The counterpart runs through these hooks as well, but its GetLattice is null, so it stops
    // here.
    if (!GetLattice())
        return;
    // The link still leads to the matching node, and the same `t` cuts the lattice at the same
    // place. The new nodes have no links yet, hence the relinking of all.
    MakePair().InsertSpline(node->GetLink(), direction, t);
    SynchroniseNodes();
}

// The lattice loses its line first, while the node and its link still exist. OnDeleteSpline
// relinks once both nets are without it.
void CWarpMesh::PreDeleteSpline(T2DMesh_Node* node, Mesh_Direction direction) {
    if (GetLattice())
        MakePair().DeleteSpline(node->GetLink(), direction);
}

void CWarpMesh::OnDeleteSpline(T2DMesh_Node*, Mesh_Direction) {
    if (GetLattice())
        SynchroniseNodes();
}

void CWarpMesh::OnReinit() {
    if (GetLattice())
        MakePair().Reinit();
}

// ---- Making

bool CWarpMesh::Create(unsigned rows, unsigned columns) { return Create(rows, columns, sourceBox, true); }

bool CWarpMesh::Create(unsigned rows, unsigned columns, const CRect& box, bool createNet) {
    if (createNet && !T2DMesh_Net::Create(rows, columns))
        return false;
    // Before FitLattice, since MakePair hands the box on. When the net could not be made, the old
    // box is still there.
    SetSrcBBox(box);
    // Nodes that are kept also keep their lattice, as long as its rows and columns agree.
    if (createNet || !HasFittingLattice())
        FitLattice();
    return true;
}

void CWarpMesh::SetSrcBBox(const CRect& box, bool alsoCounterpart) const {
    sourceBox = box;
    if (alsoCounterpart && GetLattice())
        counterpart->sourceBox = box;
}

bool CWarpMesh::Reaches(const T2DArrayPoint& shape, const T2DLtGeneral& toMesh) const {
    T2DArrayPoint inMesh = shape;
    inMesh.Transform(toMesh);
    const CRect box = inMesh.GetBBox(); // that of a level line has no area
    // Edges count as touching: with a box from 0 to 100, a level line at 100 still reaches it.
    return !shape.empty() && box.left <= sourceBox.right && box.right >= sourceBox.left &&
           box.top <= sourceBox.bottom && box.bottom >= sourceBox.top;
}

void CWarpMesh::TransformMeshNodes(const T2DMatrix3x3& matrix) {
    TransformNodes(matrix);
    if (counterpart)
        counterpart->TransformNodes(matrix);
}

bool CWarpMesh::SetFromT2DEnvelope(const T2DEnvelope* given) {
    const T2DCurve* const curve = given ? given->GetCurve() : nullptr;
    // Twelve points lie around the patch, three to a side. The 13th is not read.
    if (!TC_VERIFY(curve && curve->points.size() == 13))
        return false;
    CRect unit = given->GetRect();
    unit.InflateRect(0, 0, -1, -1);
    // A rectangle without width or height could not be scaled to the unit square. It is tested
    // before Create, so the old nodes survive it.
    if (unit.left == unit.right || unit.top == unit.bottom || !Create(1, 1, sourceBox, true))
        return false;

    T2DMesh_Node* node = GetFirstNode();
    // Each point is set before the step to the next node. Points 0, 3, 6 and 9 are thus the
    // corners, and the direction changes after every third step.
    for (int i = 0; i < 12; ++i) {
        MoveNode(node, {curve->points[i], unit});
        node = node->GetNode(meshDirections[i / 3]);
    }
    return true;
}

bool CWarpMesh::SetFromT2DEnvelopeStyle(int style) {
    const auto& styles = T2DGetDefaultEnvelopeStyles();
    // The cast turns a negative style into a huge number, which fails the same test. Styles 0 and
    // 1 are exchanged in the list, so style 0 takes entry 1, while `envelope` keeps the number
    // that was given.
    if (!TC_VERIFY(size_t(style) < styles.size()) ||
        !SetFromT2DEnvelope(&styles[style < 2 ? 1 - style : style]))
        return false;
    envelope = style;
    return true;
}

// ---- Copies

void CWarpMesh::AssignOwn(const CWarpMesh& other) {
    // The role and the counterpart are left alone here; operator= sees to them.
    CBitmapMesh::operator=(other);
    Fields().Copy(*this, other);
    sourceBox = other.sourceBox;
    resampler = nullptr;
}

CWarpMesh& CWarpMesh::operator=(const CWarpMesh& other) {
    if (this == &other)
        return *this;
    const Kernel::CPtr<CWarpMesh> kept = held; // it may be the other
    AssignOwn(other);
    const CWarpMesh* const lattice = other.GetLattice();
    // If this was a lattice, its counterpart is the mesh that owns it, and MakePair would turn
    // that one into a lattice. So the tie is cut before the role changes.
    if (!lattice || !source)
        SetCounterpart(nullptr);
    source = other.source;
    if (lattice) {
        MakePair().AssignOwn(*lattice);
        SynchroniseNodes();
    }
    return *this;
}

CWarpMesh& CWarpMesh::operator=(const CBitmapMesh& other) {
    // A warp mesh that comes as its base brings its own lattice along; only other classes get an
    // even one.
    if (const auto* warp = dynamic_cast<const CWarpMesh*>(&other))
        return *this = *warp;
    CBitmapMesh::operator=(other);
    FitLattice();
    return *this;
}

CWarpMesh& CWarpMesh::operator=(const T2DMesh_Net& other) {
    if (const auto* mesh = dynamic_cast<const CBitmapMesh*>(&other))
        return *this = *mesh;
    T2DMesh_Net::operator=(other);
    FitLattice();
    return *this;
}

Kernel::CPtr<T2DMesh_Net> CWarpMesh::Clone() const { return Kernel::MakePtr<CWarpMesh>(*this); }

bool CWarpMesh::EqualsOwn(const CWarpMesh& other) const {
    // The counterparts are not followed here, for they point at each other. operator== compares
    // the lattices in a second call.
    return CBitmapMesh::operator==(other) && Fields().Equal(*this, other) && source == other.source;
}

bool CWarpMesh::operator==(const CBitmapMesh& mesh) const {
    const auto* other = dynamic_cast<const CWarpMesh*>(&mesh);
    if (!other || !EqualsOwn(*other))
        return false;
    const CWarpMesh *mine = GetLattice(), *theirs = other->GetLattice();
    // With a lattice on one side only, the pointers differ and so do the meshes; two without any
    // are equal.
    return mine && theirs ? mine->EqualsOwn(*theirs) : mine == theirs;
}

// ---- Stored forms

const TovixFields::List<CWarpMesh>& CWarpMesh::Fields() {
    using TovixFields::Field;
    // Copying, comparing and the properties all go by this list. The archive does not:
    // SerializeOwn names its values itself.
    static const TovixFields::List<CWarpMesh> list{Field(&CWarpMesh::envelope, "EnvelopeID").Default(-1),
                                                   Field(&CWarpMesh::warpFill, "WarpFill"),
                                                   Field(&CWarpMesh::warpLine, "WarpLine").Default(true)};
    return list;
}

void CWarpMesh::SerializeOwn(CArchive& archive) {
    // The same calls store and load, so their order is the format.
    TCFF::SerializeSchema(archive, s_nSchema, s_nSchema);
    CBitmapMesh::Serialize(archive);
    TCFF::SerializeAsDWord(archive, envelope);
    TCFF::SerializeAsBool(archive, warpFill);
}

void CWarpMesh::Serialize(CArchive& archive) {
    if (archive.IsStoring()) {
        SerializeOwn(archive);
        if (source) // one that was never made has no nodes, and neither has its stand-in
            counterpart ? counterpart->SerializeOwn(archive) : CWarpMesh().SerializeOwn(archive);
        return;
    }

    // Whatever goes wrong, no link is left to a node that is gone.
    if (counterpart)
        Unlink(*counterpart);
    // The role is not stored. The object that loads must already have the one it was stored with,
    // for a source reads a second mesh and a lattice does not.
    SerializeOwn(archive);
    if (!source)
        return;
    MakePair().SerializeOwn(archive);
    if (!HasFittingLattice())
        AfxThrowArchiveException(CArchiveException::badIndex);
    SynchroniseNodes();
}

bool CWarpMesh::GetProperties(IClassProperty* tree) const {
    return CBitmapMesh::GetProperties(tree) && Fields().Save(tree, *this) &&
           (!GetLattice() || counterpart->GetProperties(tree->AddProperty(counterpartKey)));
}

bool CWarpMesh::SetProperties(IClassProperty* tree) {
    if (counterpart)
        Unlink(*counterpart);
    if (!CBitmapMesh::SetProperties(tree) || !Fields().Load(tree, *this))
        return false;
    if (!source)
        return true;
    IClassProperty* const child = tree->GetChild(counterpartKey);
    // Without a stored lattice an even one is made. Otherwise the child is loaded by this same
    // method, which returns above for the counterpart because MakePair has made it no source.
    if (!child)
        FitLattice();
    else if (!MakePair().SetProperties(child) || !HasFittingLattice())
        return false;
    SynchroniseNodes();
    return true;
}

} // namespace TovixGDI
