/*
 * Scans a net of junctions into a bitmap, and copies, compares and stores the settings that steer
 * this. Scan notes whether the target takes inks, joins rectangle and transform into one matrix
 * and hands over to ScanAdaptive, which cuts the net into a grid of patches and lets a
 * MeshGradient paint them. Colour values come from virtual methods that a derived class may answer
 * by the ink flag, so the flag has to be set before they are asked.
 */
#include "src/fills/meshes/BitmapMesh.h"

#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/BaseBitmap.h"
#include "platform/raster/Plane.h"
#include "src/fills/meshes/MeshGradient.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CBitmapMesh, T2DMesh_Net::GetThisClass(), 10)

CBitmapMesh::CBitmapMesh(const CBitmapMesh& other) : IPropHandler(), T2DMesh_Net() {
    CBitmapMesh::operator=(other);
}

// The bitmap's address is copied, not its pixels, so it has to outlive the copy too.
CBitmapMesh& CBitmapMesh::operator=(const CBitmapMesh& other) {
    T2DMesh_Net::operator=(other);
    Fields().Copy(*this, other);
    cmyk         = other.cmyk;
    sourceBitmap = other.sourceBitmap;
    return *this;
}

CBitmapMesh& CBitmapMesh::operator=(const T2DMesh_Net& other) {
    // The assignment below is virtual, so a derived class can look for its own kind in turn. From
    // any other net the settings here stay as they were.
    if (const auto* mesh = dynamic_cast<const CBitmapMesh*>(&other))
        return *this = *mesh;
    T2DMesh_Net::operator=(other);
    return *this;
}

Kernel::CPtr<T2DMesh_Net> CBitmapMesh::Clone() const { return Kernel::MakePtr<CBitmapMesh>(*this); }

// The ink flag is left out, since it tells of the last scan and not of the mesh. Source bitmaps
// are compared by address.
bool CBitmapMesh::IsEqualButForValues(const CBitmapMesh& other) const {
    return Fields().Equal(*this, other) && sourceBitmap == other.sourceBitmap &&
           GetRowCount() == other.GetRowCount() &&
           std::ranges::equal(GetNodes(), other.GetNodes(),
                              [](const T2DMesh_Node* mine, const T2DMesh_Node* theirs) {
        return *mine == *theirs;
           });
}

bool CBitmapMesh::operator==(const CBitmapMesh& other) const {
    // Each mesh is asked for its own junctions. With no channels, as in this class itself, any two
    // junctions match.
    const auto same = [&](T2DMesh_Node* mine, T2DMesh_Node* theirs) {
        for (int channel = 0; channel < GetSamplesDimension(); ++channel)
            if (GetJunctionValue(mine, channel) != other.GetJunctionValue(theirs, channel))
                return false;
        return true;
    };
    return IsEqualButForValues(other) && std::ranges::equal(GetJunctions(), other.GetJunctions(), same);
}

// ---- Scanning

bool CBitmapMesh::IsWorthScanning(const T2DMatrix3x3& toPixels) {
    // A net of 300 by 0.5 pixels is skipped, one of 300 by 1 is drawn.
    const T2DLtGeneral affine = toPixels.GetAffine();
    return affine.HasInverse() && std::min(affine.GetScale().GetX(), affine.GetScale().GetY()) >= 1;
}

void CBitmapMesh::Scan(Kernel::CBaseBitmap& target, const CRect& rect, const T2DLtBase* transform) const {
    cmyk = IsInk(target.GetIteratorType());
    if (T2DMatrix3x3 toPixels; SetupAffineMatrix(toPixels, rect, transform) && IsWorthScanning(toPixels))
        ScanAdaptive(target, toPixels);
}

void CBitmapMesh::ScanAdaptive(Kernel::CBaseBitmap& target, const T2DMatrix3x3& toPixels) const {
    const CRect area = Intersection(target.GetClipRect(), CRect(CPoint(), target.Size()));
    MeshGrid    grid(*this, toPixels, quality, area);
    // The hook runs before the channels are read below, so a derived class can get its values
    // ready in it.
    for (const MeshGrid::Patch& patch : grid.GetPatches())
        OnStartPatch(GetJunction(patch.row, patch.column), Mesh_NextCol, toPixels);

    const int channels = GetSamplesDimension();
    if (channels <= 0)
        return;
    const auto read = [&](T2DMesh_Node* junction) {
        MeshGradient::Channels values{};
        // Alpha starts opaque, for meshes that give fewer channels: with three in light, index 3
        // stays 255. A fourth channel overwrites it.
        values[cmyk ? 4 : 3] = 255;
        for (int channel = 0; channel < std::min<int>(channels, values.size()); ++channel)
            values[channel] = GetJunctionValue(junction, channel);
        return values;
    };
    MeshGradient(*this, std::move(grid), {}, read).Paint(target, CPoint(), area);
}

// ---- Stored forms

const TovixFields::List<CBitmapMesh>& CBitmapMesh::Fields() {
    using TovixFields::Field;
    // A field added here joins copies, comparisons and property trees, but Serialize needs a line
    // of its own.
    static const TovixFields::List<CBitmapMesh> list{
        Field(&CBitmapMesh::quality, "quality").Default(10),
        Field(&CBitmapMesh::interpolator, "interpolator").Default(Interpolator_BicubicCorners),
        Field(&CBitmapMesh::extrapolator, "extrapolator").Default(Extrapolator_Mirror)};
    return list;
}

void CBitmapMesh::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, s_nSchema, s_nSchema);
    T2DMesh_Net::Serialize(archive);
    // The order of these words is the stored form, so swapping two would misread existing
    // archives.
    TCFF::SerializeAsWord(archive, quality);
    TCFF::SerializeAsWord(archive, interpolator);
    TCFF::SerializeAsWord(archive, extrapolator);
}

bool CBitmapMesh::GetProperties(IClassProperty* tree) const {
    return T2DMesh_Net::GetProperties(tree) && Fields().Save(tree, *this);
}

bool CBitmapMesh::SetProperties(IClassProperty* tree) {
    return T2DMesh_Net::SetProperties(tree) && Fields().Load(tree, *this);
}

} // namespace TovixGDI
