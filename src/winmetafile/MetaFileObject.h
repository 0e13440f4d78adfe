// The objects of a recorded stream of drawing calls. One that is made with an archive writes itself at once;
// CGDIArchive::ReadAndExecuteObject reads it back and draws it.
#pragma once

#include "platform/geometry/Polygon.h"
#include "src/attributes/Brush.h"

namespace TovixGDI {

class CGDIArchive;
class CRenderContext;

// Every kind overrides both operations.
class CMetaFileObject : public CObject {
    TOVIX_CLASS(CMetaFileObject)
public:
    virtual void Execute(CRenderContext*) const;
    virtual void SerializeMetaFile(CGDIArchive*);
};

class CPolyPolygonObject : public CMetaFileObject {
    TOVIX_CLASS(CPolyPolygonObject)
public:
    static constexpr size_t mostPoints = UINT16_MAX; // and polygons; storing more throws, and writes nothing

    CPolyPolygonObject() = default;
    CPolyPolygonObject(const T2DArrayPoint*, const CArray<int>* counts, CGDIArchive*);

    void Execute(CRenderContext*) const override;
    void SerializeMetaFile(CGDIArchive*) override;

private:
    T2DArrayPoint points;
    CArray<int>   counts;
};

// The render context keeps the brush until a CPopBrushObject takes it away.
class CPushBrushObject : public CMetaFileObject {
    TOVIX_CLASS(CPushBrushObject)
public:
    CPushBrushObject() = default;
    CPushBrushObject(const CGDIBrush*, CGDIArchive*);

    void Execute(CRenderContext*) const override;
    void SerializeMetaFile(CGDIArchive*) override;

private:
    Kernel::CPtr<const CGDIBrush> brush = CGDIBrush::GetNull();
};

// Leaves alone a brush that the host has pushed.
class CPopBrushObject : public CMetaFileObject {
    TOVIX_CLASS(CPopBrushObject)
public:
    CPopBrushObject() = default;
    explicit CPopBrushObject(CGDIArchive*);

    void Execute(CRenderContext*) const override;
    void SerializeMetaFile(CGDIArchive*) override;
};

} // namespace TovixGDI
