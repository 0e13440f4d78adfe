#pragma once

#include "platform/geometry/Curve.h"
#include "src/fills/Fill.h"

namespace TovixGDI {

// One shape of a vector brush, in the unit square: x runs along the stroke, y across it with the path at 0.5.
class CStrokeVectorDesc_Item : public TCObject {
    TOVIX_CLASS(CStrokeVectorDesc_Item)
public:
    CStrokeVectorDesc_Item() = default;
    CStrokeVectorDesc_Item(const T2DPolyDblCurve&, const CFill* fill,
                           const CFill* transparency); // all are copied
    CStrokeVectorDesc_Item(const CStrokeVectorDesc_Item&);

    virtual CStrokeVectorDesc_Item& operator=(const CStrokeVectorDesc_Item&);

    const T2DPolyDblCurve& GetCurves() const { return curves; }
    const CFill*           GetFill() const { return fill.get(); } // null: the pen's colour
    const CFill*           GetTransparency() const { return transparency.get(); }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CStrokeVectorDesc_Item>& Fields();

    T2DPolyDblCurve     curves;
    Kernel::CPtr<CFill> fill, transparency;
};

// What a brush without textures lays along a stroke, in the order of drawing
class CStrokeVectorDesc : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(CStrokeVectorDesc)
public:
    static Kernel::CPtr<CStrokeVectorDesc> CreateDefault(); // a black bar with curved ends

    const std::vector<CStrokeVectorDesc_Item>& GetItems() const { return items; }
    std::vector<CStrokeVectorDesc_Item>&       GetItems() { return items; }
    void Add(const CStrokeVectorDesc_Item& item) { items.push_back(item); }

    size_t Measure() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    std::vector<CStrokeVectorDesc_Item> items;
};

} // namespace TovixGDI
