// The records that hold others
#pragma once

#include "platform/geometry/Mesh.h"
#include "src/metafile/MetafileRecord.h"

namespace TovixGDI {

class TMRTransform : public TMetafileRecord {
    TOVIX_CLASS(TMRTransform)
public:
    using Records = std::vector<std::unique_ptr<TMetafileRecord>>; // in drawing order; none is null

    explicit TMRTransform(const T2DLtGeneral& toParent = {}) : transform(toParent) {}
    TMRTransform(const TMRTransform&);

    std::unique_ptr<TMetafileRecord> CloneRecord() const override;

    virtual void Reset(); // no children and no bounds

    void                AddRecord(std::unique_ptr<TMetafileRecord>); // the bounds stay as they are
    const Records&      GetChildren() const { return children; }
    void                SetTransform(const T2DLtGeneral& toParent) { transform = toParent; }
    const T2DLtGeneral& GetTransform() const { return transform; }

    // The bounds are in the parent's units, and only change when asked to. A child that is a group counts
    // with the bounds that it has.
    void          CalculateBounds();
    void          SetBounds(const CRect& box) { bounds = box; }
    void          AddRecordToBounds(const TMetafileRecord*, const CRect& clip); // an empty clip: none
    CRect         GetBBox() const override; // four zeros when they are empty
    virtual CRect GetBBox(int dpi) const;

    // The transparency is placed in the parent's units and takes the place of the children's own. Whatever
    // the records push and pop, the stacks are afterwards as they were.
    void Play(CRenderContext*, const CFill*, const CFill* transparency, const CColourMapper*) const final;
    void Play(IRenderTarget*, const CFill*, const CFill* transparency, const CColourMapper*, const CGDIBrush*,
              const CGDIPen*) const final;

    bool HasBrushPen() const override { return false; }
    bool IsClip() const override; // if it holds nothing else
    void SubstituteText(const CString& from, const CString& to) override;
    void SubstituteBitmap(const CLtBitmap*) override;
    void ForEachRecord(const std::function<void(TMetafileRecord&)>&) override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    // One play of a tree: a push and its pop may stand in different groups.
    template <class Surface>
    class Playing;

    virtual void PlayChildren(Playing<CRenderContext>&, const CFill* transparency) const;
    virtual void PlayChildren(Playing<IRenderTarget>&, const CFill* transparency) const;

private:
    static constexpr CRect noBounds{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};

    template <class Surface>
    static void PlayChild(Playing<Surface>&, const TMetafileRecord&, const CFill* transparency,
                          const CGDIBrush*, const CGDIPen*);

    Records      children;
    T2DLtGeneral transform;
    CRect        bounds = noBounds;
};

// Its children are drawn through a mesh, and not at all without one.
class TMRMesh : public TMRTransform {
    TOVIX_CLASS(TMRMesh)
public:
    explicit TMRMesh(const T2DMesh_Net* = nullptr); // keeps a copy

    std::unique_ptr<TMetafileRecord> CloneRecord() const override;

    const T2DMesh_Net* GetMesh() const { return mesh.get(); }

    using TMRTransform::GetBBox;
    CRect GetBBox() const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    void PlayChildren(Playing<CRenderContext>&, const CFill* transparency) const override;
    void PlayChildren(Playing<IRenderTarget>&, const CFill* transparency) const override;

private:
    Kernel::CPtr<const T2DMesh_Net> mesh;
};

} // namespace TovixGDI
