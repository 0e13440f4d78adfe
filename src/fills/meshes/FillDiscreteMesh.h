// The fill that draws a mesh gradient. Outside the mesh it is transparent. Shade, recolour, brightness and
// contrast pass it by.
#pragma once

#include "src/fills/Fill.h"
#include "src/fills/meshes/FillBitmapMesh.h"

namespace TovixGDI {

class CFillDiscreteMesh : public CFill {
    TOVIX_CLASS(CFillDiscreteMesh)
public:
    CFillDiscreteMesh() = default;
    CFillDiscreteMesh(const CFillDiscreteMesh&);

    void SetMesh(const CFillBitmapMesh*); // copied; null: none

    // The fill's own copy, until the next SetMesh. Edit it only while nothing draws the fill.
    const CFillBitmapMesh* GetMesh() const { return mesh.get(); }
    CFillBitmapMesh*       GetMesh() { return mesh.get(); }

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override;

    Fill::Type     GetType() const override { return Fill::Other; }
    Fill::FillType GetFillType() const override { return Fill::Mesh; }
    CString        GetTypeAsString() const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;
    bool                        Preview(CBitmap*) const override;

    using CFill::HasAlphaChannel;
    bool           HasAlphaChannel(const FillDrawing&) const override { return true; }
    const CColour* GetLastColour() const override; // always black
    CColour*       GetLastColour() override;
    BYTE           GetAlpha() const override; // of the selected junctions, if there are any; else of all
    void           SetAlpha(BYTE) override;   // likewise
    void           Accept(CColourVisitor*) override;
    void           Accept(CColourReplaceVisitor*) override; // not supported

    using CFill::Transform;
    void Transform(const T2DLtGeneral&) override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override { return 0; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    std::unique_ptr<CColour> GetStandInColour() const override; // the mean of the junctions

protected:
    bool DrawMap(CBitmap&, const FillDrawing&, const CRect&, bool inBands) const override;

private:
    std::unique_ptr<MeshGradient> PrepareGradient(const FillDrawing&, SpanFormat, const CRect& area) const;

    Kernel::CPtr<CFillBitmapMesh> mesh;
    std::unique_ptr<CColour>      black; // what a host may change instead of one that all fills share
    mutable TCCriticalSection     section;
};

} // namespace TovixGDI
