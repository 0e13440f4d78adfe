// A mesh gradient: a net with a colour at each junction, whose unit square lies over a rectangle of the page.
#pragma once

#include "src/colour/Colour.h"
#include "src/fills/meshes/BitmapMesh.h"

#include <functional>
#include <unordered_map>

namespace TovixGDI {

class CDrawMode;
class MeshGradient;

// Junctions that Create makes have no colour, and count as 0 in every channel; inserted ones get theirs from
// their neighbours.
class CFillBitmapMesh : public CBitmapMesh {
    TOVIX_CLASS(CFillBitmapMesh)
public:
    using POSITION = const T2DMesh_Node*;

    CFillBitmapMesh() = default;
    CFillBitmapMesh(const CFillBitmapMesh&);

    using CBitmapMesh::      operator=;
    virtual CFillBitmapMesh& operator=(const CFillBitmapMesh&);
    CFillBitmapMesh&         operator=(const CBitmapMesh&) override;

    using CBitmapMesh::operator==;
    virtual bool       operator==(const CFillBitmapMesh&) const;

    Kernel::CPtr<T2DMesh_Net>             Clone() const override;
    virtual Kernel::CPtr<CFillBitmapMesh> CloneGDI() const;
    virtual void                          MakeGDISafe(); // only colours that devices can use as they are
    virtual void                          Accept(CColourVisitor*);

    // ---- Colours

    void           SetNodeColour(T2DMesh_Node*, const CColour&); // copied
    const CColour* GetNodeColour(const T2DMesh_Node*) const;
    CColour*       GetNodeColour(const T2DMesh_Node*);

    // Over all colours, in no order; null at the end
    POSITION GetFirstColourPosition() const;
    CColour* GetNextColour(POSITION&) const;

    // That of the first junction that has one; null, or 255, when none has
    const CColour* GetColour() const { return GetLeadingColour(false); }
    const CColour* GetSelectedNodesColour() const { return GetLeadingColour(true); }
    BYTE           GetAlpha() const;
    BYTE           GetSelectedNodesAlpha() const;

    // By what the function answers for each; null keeps it. False: it kept all.
    bool ReplaceColours(const std::function<std::unique_ptr<CColour>(const CColour&)>&);
    void SetSelectedNodesColour(const CColour&);
    void SetAlpha(BYTE);
    void SetSelectedNodesAlpha(BYTE);
    bool HasSelection() const;

    // ---- On the page

    virtual CRect GetRect() const { return rect; }
    void          SetRect(const CRect& to) { rect = to; } // the mesh goes with it
    void          SetBBox(const CRect&);                  // the mesh stays where it is
    void          ApplyTransform(const T2DLtGeneral&);

    // ---- Drawing

    // For Scan. Both are borrowed. A fill that draws the mesh has its own, and changes nothing here.
    void SetDrawMode(const CDrawMode*, const CGDIColourTransform*);

    using CBitmapMesh::GetParametricDiff;
    bool   IsFixedToRect() const override { return false; }
    double GetMaxParametricDiff() const override;
    double GetParametricDiff(T2DMesh_Node*, T2DMesh_Node*) const override;
    double GetJunctionValue(T2DMesh_Node*, int channel) const override;
    int    GetSamplesDimension() const override { return IsCmyk() ? 5 : 4; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    void DeleteColours();
    void CopyColours(const CFillBitmapMesh&);

    void OnRemoveNode(T2DMesh_Node*) override;
    void OnInsertJunction(T2DMesh_Node*, Mesh_Direction, double t, T2DMesh_Node* added) override;
    bool GetNodeProperties(IClassProperty*, const T2DMesh_Node*) const override;
    bool SetNodeProperties(IClassProperty*, T2DMesh_Node*) override;

private:
    friend class CFillDiscreteMesh;

    struct ColourRules {
        const CDrawMode*           drawMode        = nullptr;
        const CGDIColourTransform* colourTransform = nullptr;
    };

    // Null: nothing is to be drawn.
    std::unique_ptr<MeshGradient> Prepare(const T2DLtGeneral& toPixels, const CRect& area, bool inks,
                                          const ColourRules&) const;

    std::array<double, 5> GetChannels(const T2DMesh_Node*, bool inks, const ColourRules&) const;
    double                GetDifference(const T2DMesh_Node*, const T2DMesh_Node*, bool inks) const;
    CColour*              FindColour(const T2DMesh_Node*) const;
    std::vector<CColour*> GetColours(bool selectedOnly) const; // in the net's order
    const CColour*        GetLeadingColour(bool selectedOnly) const;

    std::unordered_map<const T2DMesh_Node*, std::unique_ptr<CColour>> colours;
    CRect                                                             rect;
    ColourRules                                                       scanRules;
};

} // namespace TovixGDI
