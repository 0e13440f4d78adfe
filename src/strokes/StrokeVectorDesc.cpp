/*
 * Describes a stroke's shape as a list of items, each with curves, a fill and a transparency, and
 * stores it in archives and property nodes. An item clones the fills it is constructed with, so
 * later changes to the caller's objects do not reach it. One field list serves assignment and the
 * properties, while archives are written by hand in a fixed order. CreateDefault supplies a
 * ready-made description, a black bar with rounded ends.
 */
#include "src/strokes/StrokeVectorDesc.h"

#include "src/fills/Transparency.h"
#include "src/lines/LineFields.h"
#include "src/strokes/StoredForms.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CStrokeVectorDesc_Item, nullptr, 10)
TOVIX_CLASS_IMPL(CStrokeVectorDesc, nullptr, 10)

const TovixFields::List<CStrokeVectorDesc_Item>& CStrokeVectorDesc_Item::Fields() {
    using Self = CStrokeVectorDesc_Item;
    static const TovixFields::List<Self> list{TovixFields::Field(&Self::curves, "curves").KeptIfAbsent(),
                                              ObjectField(&Self::fill, "Fill").Cloned(),
                                              ObjectField(&Self::transparency, "Transparency").Cloned()};
    return list;
}

// Either pointer may be null and then stays null in the item. The copy constructor comes through
// here too, so a copy gets clones of its own.
CStrokeVectorDesc_Item::CStrokeVectorDesc_Item(const T2DPolyDblCurve& shape, const CFill* colours,
                                               const CFill* levels)
    : curves(shape), fill(colours ? colours->Clone() : nullptr),
      transparency(levels ? levels->Clone() : nullptr) {}

CStrokeVectorDesc_Item::CStrokeVectorDesc_Item(const CStrokeVectorDesc_Item& other)
    : CStrokeVectorDesc_Item(other.curves, other.GetFill(), other.GetTransparency()) {}

CStrokeVectorDesc_Item& CStrokeVectorDesc_Item::operator=(const CStrokeVectorDesc_Item& other) {
    Fields().Copy(*this, other);
    return *this;
}

void CStrokeVectorDesc_Item::Serialize(CArchive& archive) {
    // Reading and writing share these calls, so their order is the format.
    TCFF::SerializeSchema(archive, 0, 1);
    curves.Serialize(archive);
    SerializeShared(archive, fill);
    SerializeShared(archive, transparency);
}

bool CStrokeVectorDesc_Item::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CStrokeVectorDesc_Item::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

Kernel::CPtr<CStrokeVectorDesc> CStrokeVectorDesc::CreateDefault() {
    // The outline goes once round the unit square, from the middle of the left end over (0.25, 1)
    // and (1, 0.5) back to its start. The straight sides are cubics too, with their control points
    // on their own ends.
    T2DDblCurve bar;
    bar.StartCurve({0, 0.5});
    bar.AddCubic({0, 0.875}, {0.125, 1}, {0.25, 1});
    bar.AddCubic({0.25, 1}, {0.75, 1}, {0.75, 1});
    bar.AddCubic({0.875, 1}, {1, 0.875}, {1, 0.5});
    bar.AddCubic({1, 0.125}, {0.875, 0}, {0.75, 0});
    bar.AddCubic({0.75, 0}, {0.25, 0}, {0.25, 0});
    bar.AddCubic({0.125, 0}, {0, 0.125}, {0, 0.5});
    bar.SetIsClosed(true);

    T2DPolyDblCurve shape;
    shape.Add(std::move(bar));
    const auto description = Kernel::MakePtr<CStrokeVectorDesc>();
    description->Add({shape, CFillSolid::GetStockBlack(), CTransparency::GetNull()});
    return description;
}

size_t CStrokeVectorDesc::Measure() const {
    // Counts the items and their curve points; what the fills and transparencies hold is left out.
    size_t bytes = items.size() * sizeof(CStrokeVectorDesc_Item);
    for (const CStrokeVectorDesc_Item& item : items)
        for (const T2DDblCurve& curve : item.GetCurves().curves)
            bytes += curve.points.size() * sizeof(T2DDblPoint);
    return bytes;
}

void CStrokeVectorDesc::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 1);
    SerializeItems(archive, items, 8);
}

bool CStrokeVectorDesc::GetProperties(IClassProperty* node) const { return SaveItems(node, items); }
bool CStrokeVectorDesc::SetProperties(IClassProperty* node) { return LoadItems(node, items); }

} // namespace TovixGDI
