// A mesh that bends what is drawn under it. It is one of a pair: its counterpart is an unbent lattice with
// the same lines. A point is looked up in the lattice, and goes to the same place of the same patch in the
// mesh. The unit square of both lies over the source box. Any number of threads may map through one mesh at a
// time.
#pragma once

#include "platform/geometry/MeshPatch.h"
#include "platform/geometry/Polygon.h"
#include "src/fills/meshes/BitmapMesh.h"

class CResampler;
class T2DEnvelope;

namespace TovixGDI {

class CBitmap;

class CWarpMesh : public CBitmapMesh {
    TOVIX_CLASS(CWarpMesh)
public:
    CWarpMesh();
    CWarpMesh(const CWarpMesh&);
    ~CWarpMesh() override;

    virtual CWarpMesh& operator=(const CWarpMesh&);
    CWarpMesh&         operator=(const CBitmapMesh&) override; // of another class: over an even lattice
    CWarpMesh&         operator=(const T2DMesh_Net&) override;
    Kernel::CPtr<T2DMesh_Net> Clone() const override;

    bool operator==(const CBitmapMesh&) const override; // the source box has no say, nor is it stored
    bool operator==(const CWarpMesh& other) const {
        return operator==(static_cast<const CBitmapMesh&>(other));
    }

    // ---- Making

    // Each makes the pair. Without createNet the nodes stay as they are.
    bool         Create(unsigned rows, unsigned columns) override;
    virtual bool Create(unsigned rows, unsigned columns, const CRect& sourceBox, bool createNet);

    bool SetFromT2DEnvelope(const T2DEnvelope*);    // one patch
    bool SetFromT2DEnvelopeStyle(int style);        // of the default styles, but 0 is arch down and 1 arch up
    int  GetEnvelopeID() const { return envelope; } // that style; -1: none
    void SetDirtyEnvelopeID() { envelope = -1; }

    void TransformMeshNodes(const T2DMatrix3x3&); // of both

    // Are fills and transparencies bent as pictures, or only their outlines?
    bool GetWarpFill() const { return warpFill; }
    void SetWarpFill(bool warp) { warpFill = warp; }

    // True: the finished outline of a line is bent. False: its centre line is, and it keeps its width.
    bool GetWarpLine() const { return warpLine; }
    void SetWarpLine(bool warp) { warpLine = warp; }

    // What the mesh covers, before bending. Not to be set while another thread maps.
    CRect GetSrcBBox() const { return sourceBox; }
    void  SetSrcBBox(const CRect&, bool alsoCounterpart = true) const;

    // Shapes that lie beside it are left out: they would be lines along its border.
    bool Reaches(const T2DArrayPoint& shape, const T2DLtGeneral& toMesh) const;

    bool   IsFixedToRect() const override { return false; }
    double GetMaxSegmentLength() const override { return 25; }

    // ---- The pair. Its source is the one that hosts edit; it counts the other, which only points back.

    bool          GetSource() const { return source; }
    void          SetSource(bool isSource) { source = isSource; }
    CWarpMesh*    GetCounterpart() const { return counterpart; }
    void          SetCounterpart(CWarpMesh*); // after SetSource
    void          SynchroniseNodes();         // links each node and the one at its place in the other
    T2DMesh_Node* GetSourceNode(const T2DMesh_Node*) const;

    // Kept for the host; pictures are sampled without it, and copies start with none.
    CResampler* GetResampler() const { return resampler; }
    void        SetResampler(CResampler* borrowed) { resampler = borrowed; }

    // ---- Points. One outside the source box goes where the nearest one inside goes.

    void ApplyTo(CPoint*, int count) const;

    // Polygons in place, with more points so that their lines can curve; a closing line that is not written
    // out stays straight. Without counts the points are one polygon. `toMesh` leads into the space of the
    // source box from that of the polygons, which may be finer: only there they are rounded.
    void ApplyTo(T2DArrayPoint*, std::vector<int>* counts, double scale,
                 const T2DLtGeneral& toMesh = {}) const;

    // A point for every 100 units times the scale; if that is not above 1, as often as a small mesh needs it
    void ExpandLinesApproximate(T2DArrayPoint*, std::vector<int>* counts, double scale,
                                const T2DLtGeneral& toMesh = {}) const;

    // Back again. Points that the bent mesh does not cover stay as they are in the first form, which answers
    // how many it has mapped, and are dropped in the others.
    int   InverseApplyTo(CPoint*, int count) const;
    void  InverseApplyTo(T2DArrayPoint*, std::vector<int>* counts) const;
    CRect InverseApplyTo(const CRect&) const;

    // ---- Bounds, bent

    CRect GetDestBBox(bool normalise) const; // of the whole mesh

    // Of a rectangle. It and the answer lie in the space to which the transform leads from the mesh's.
    CRect GetDestBBox(const CRect&, const T2DLtGeneral&) const;
    CRect GetApproxDestBBox(const CRect& rect, const T2DLtGeneral& t) const { return GetDestBBox(rect, t); }

    // Exact: by its outline. Else patch by patch, to a tolerance in sides of the source box.
    CRect GetTransformedArea(const CRect&, bool exact, double tolerance) const;

    // In sides of the source box: these grow `result` by where an area of one patch lands in the other. A
    // result whose right and bottom lie before its left and top holds nothing yet.
    bool FindDestArea(const T2DMesh_Patch& from, const T2DMesh_Patch& to, const T2DDblRect& area,
                      T2DDblRect& result, double tolerance) const;
    bool EvaluatePatch(const T2DMesh_Patch& from, const T2DMesh_Patch& to, const T2DDblRect& area,
                       T2DDblRect& result, double tolerance) const; // for patches with straight borders
    void EvaluatePatchAndAddToRect(const T2DMesh_Patch&, const T2DDblPoint& uv, T2DDblRect& result) const;

    // ---- Pictures: the clip rectangle of a bitmap, lying over a rectangle of the caller's space, from which
    // `toMesh` leads into that of the source box. Results are 32-bit RGB or 40-bit CMYK as the picture is,
    // with straight alpha, and transparent where it does not reach. Null: nothing results, or there is no
    // memory.

    // The result is upright in the caller's space and lies exactly over destRect, which a simple linear mesh
    // with the texture interpolator works out itself. Its rim is hard, for the caller cuts it by a path.
    // `meshToDevice` gives it its scale, up to 64 million pixels; what lies outside the clip, in device
    // pixels, is not needed. `extra` moves the picture before all else. Opaque: its alpha does not count.
    Kernel::CPtr<CBitmap> ApplyTo(const CBitmap*, const CRect& sourceRect, CRect& destRect,
                                  const T2DLtGeneral& meshToDevice, const T2DLtGeneral& toMesh,
                                  const CRect* clip, bool opaque, const T2DLtGeneral* extra) const;

    // The same over a rectangle that is given whatever the mesh; `toPixels` leads from the caller's space.
    Kernel::CPtr<CBitmap> ApplyToRect(const CBitmap*, const CRect& sourceRect, const CRect& destRect,
                                      const T2DLtGeneral& toMesh, const T2DLtGeneral& toPixels) const;

    // The result is upright on the device, to which `toDevice` leads from the caller's space, and has a
    // smooth rim. destRect becomes the pixels that it covers, cut to the clip.
    Kernel::CPtr<CBitmap> ApplyToBmp(Kernel::CPtr<const CBitmap>, CRect sourceRect, T2DLtGeneral toMesh,
                                     T2DLtGeneral toDevice, CRect& destRect, const CRect* clip) const;

    // Likewise for a picture that lies over the source box. The result covers GetDestBBox on the device.
    Kernel::CPtr<CBitmap> ApplyToBmp(Kernel::CPtr<const CBitmap>, T2DLtGeneral toMesh, T2DLtGeneral toDevice,
                                     const CRect* clip) const;

    // The box of all that is bent into a rectangle; both in the caller's space, which `toPixels` gives a
    // scale
    CRect GetSourceArea(const CRect& bent, const T2DLtGeneral& toMesh, const T2DLtGeneral& toPixels) const;

    // Of a picture that is to lie over a rectangle at that scale: at least 1 by 1, at most 64 million pixels
    static CSize GetPictureSize(const CRect&, const T2DLtGeneral& toPixels);

    void Serialize(CArchive&) override; // without the flag for lines
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    void OnInsertSpline(T2DMesh_Node*, Mesh_Direction, double t) override;
    void PreDeleteSpline(T2DMesh_Node*, Mesh_Direction) override;
    void OnDeleteSpline(T2DMesh_Node*, Mesh_Direction) override;
    void OnReinit() override;

    // Scan draws the source bitmap, lying over the unit square.
    void ScanAdaptive(Kernel::CBaseBitmap&, const T2DMatrix3x3& toPixels) const override;

private:
    static const TovixFields::List<CWarpMesh>& Fields();

    CWarpMesh* GetLattice() const { return source ? counterpart : nullptr; }
    bool       HasFittingLattice() const;
    bool       CanMap() const;
    CWarpMesh& MakePair();
    void       FitLattice();
    void       AssignOwn(const CWarpMesh&);
    bool       EqualsOwn(const CWarpMesh&) const;
    void       SerializeOwn(CArchive&);

    bool                    source = true, warpFill = false, warpLine = true;
    CWarpMesh*              counterpart = nullptr;
    Kernel::CPtr<CWarpMesh> held; // the same, in a source
    CResampler*             resampler = nullptr;
    mutable CRect           sourceBox;
    int                     envelope = -1;
};

} // namespace TovixGDI
