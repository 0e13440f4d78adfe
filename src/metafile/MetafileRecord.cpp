/*
 * Gathers and exchanges the colours and pictures in the pens, brushes and edges of records, and
 * stores the fields that all records share. The free functions build an altered copy of one fill,
 * or answer null when nothing changes. The static methods wrap them for a single fill, and the
 * members walk the records with ForEachRecord and put new bundles in place through WithPaint.
 * Nothing but position ties a list from GetBitmaps to the pictures that SetBitmaps fills, so both
 * have to visit in the same order.
 */
#include "src/metafile/MetafileRecord.h"

#include "src/colour/ColourMapper.h"
#include "src/fills/FillSolid.h"
#include "src/fills/FillTween.h"
#include "src/fills/meshes/FillDiscreteMesh.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/metafile/RecordFields.h"
#include "src/metafile/Replacements.h"
#include "src/pixelops/TransparencyAttributes.h"

namespace TovixGDI {
namespace {

// In the order of the bitmap lists
template <class Record, class Visit>
void ForEachBundle(Record& record, Visit visit) {
    // Reading and setting of bitmaps both come through here, so the order cannot differ between
    // them. Changing it would shift the entries of any list gathered before.
    if (record.brush)
        visit(record.brush);
    if (record.pen)
        visit(record.pen);
    if (record.edge)
        visit(record.edge);
}

// A null fill counts as no blend. It then reaches WithPictures, which answers null for it.
bool IsBlend(const CFill* fill) { return dynamic_cast<const CFillTween*>(fill); }

} // namespace

// The given fill may be shared, so every change goes into a clone. A kind of fill that is not
// tested for here gives null, which tells the caller to keep what it has.
Kernel::CPtr<CFill> WithColours(const CFill&                                                   fill,
                                const std::function<std::unique_ptr<CColour>(const CColour&)>& replace) {
    Kernel::CPtr<CFill> copy;
    if (const auto* solid = dynamic_cast<const CFillSolid*>(&fill)) {
        if (const auto colour = replace(*solid->GetColour()))
            static_cast<CFillSolid&>(*(copy = fill.CloneWithAdjustments())).SetColour(*colour);
    } else if (const auto* gradient = dynamic_cast<const CFillGradient*>(&fill)) {
        const ColourIntPairs& stops = gradient->GetColourIntPairs();
        // The clone is made at the first stop that gets a new colour, and later stops write into
        // the same one. With three stops of which only the second is replaced, it is made at i =
        // 1, and stops 0 and 2 keep their colours. A stop without a colour is passed over.
        for (size_t i = 0; i < stops.size(); ++i)
            if (const auto colour = stops[i].GetColour() ? replace(*stops[i].GetColour()) : nullptr)
                static_cast<CFillGradient&>(*(copy ? copy : copy = fill.CloneWithAdjustments()))
                    .GetColourIntPairs()[i]
                    .SetColour(*colour);
    } else if (const auto* mesh = dynamic_cast<const CFillDiscreteMesh*>(&fill); mesh && mesh->GetMesh()) {
        // ReplaceColours works on the mesh it is called on, so the copy must exist before it is
        // known whether a colour changes. On false the copy is dropped.
        copy = fill.CloneWithAdjustments();
        if (!static_cast<CFillDiscreteMesh&>(*copy).GetMesh()->ReplaceColours(replace))
            return nullptr;
    } else if (const auto* blend = dynamic_cast<const CFillTween*>(&fill); blend && blend->IsComplete()) {
        // The ends may be blends themselves, hence the recursion. ReplaceFills gets a null for an
        // end in which nothing changed.
        const auto first = WithColours(*blend->GetFirst(), replace);
        const auto last  = WithColours(*blend->GetSecond(), replace);
        if (first || last)
            static_cast<CFillTween&>(*(copy = fill.CloneWithAdjustments())).ReplaceFills(first, last);
    }
    return copy;
}

// Also serves as a plain walk: a visitor that always answers null sees each picture and causes no
// copy, which is how GetBitmaps uses it. A null fill fails both casts and gives null.
Kernel::CPtr<CFill> WithPictures(const CFill*                                                  fill,
                                 const std::function<Kernel::CPtr<CFill>(const CFillBitmap&)>& replace) {
    if (const auto* picture = dynamic_cast<const CFillBitmap*>(fill))
        return replace(*picture);
    const auto* const blend = dynamic_cast<const CFillTween*>(fill);
    if (!blend)
        return nullptr;
    // Two statements, not two arguments of one call, because the order must be fixed: the visitor
    // of SetBitmaps takes the next list entry at each picture.
    const auto first = WithPictures(blend->GetFirst(), replace);
    const auto last  = WithPictures(blend->GetSecond(), replace);
    if (!first && !last)
        return nullptr;
    const auto copy = boost::static_pointer_cast<CFillTween>(blend->CloneWithAdjustments());
    copy->ReplaceFills(first, last);
    return copy;
}

void TMetafileRecord::ForEachConstRecord(const std::function<void(const TMetafileRecord&)>& visit) const {
    const_cast<TMetafileRecord*>(this)->ForEachRecord(visit); // walking changes nothing
}

// ---- Colours

void TMetafileRecord::FillMap(CColourMapper* mapper) const {
    // Only a solid main fill is entered; gradients, meshes, blends and the transparency are passed
    // over.
    ForEachConstRecord([&](const TMetafileRecord& record) {
        const CAttributeBundle* const bundles[] = {record.pen.get(), record.brush.get(), record.edge.get()};
        for (const CAttributeBundle* bundle : bundles)
            if (const auto* solid = bundle ? dynamic_cast<const CFillSolid*>(bundle->GetFill()) : nullptr)
                mapper->PushBack(solid->GetRGBColour(), solid->GetColour());
    });
}

Kernel::CPtr<CFill> TMetafileRecord::RemapFill(const CFill* fill, ColourRemapper remap, void* context) {
    if (!fill || !remap)
        return nullptr;
    // The remapper's answer is owned from here on and deleted after its colour has been set. Its
    // null passes through as "keep this colour".
    return WithColours(
        *fill, [&](const CColour& colour) { return std::unique_ptr<CColour>(remap(&colour, context)); });
}

void TMetafileRecord::RemapColours(ColourRemapper remap, void* context) {
    // These live for the whole walk, so a pen shared by ten records is remapped once and all ten
    // share the new one. Edges are not remapped, and the null for the transparency leaves that as
    // it was.
    Replacements<CGDIPen>   pens;
    Replacements<CGDIBrush> brushes;
    const auto              remapped = [&](const auto& old) {
        return WithPaint(old, RemapFill(old.GetFill(), remap, context).get(), nullptr);
    };
    ForEachRecord([&](TMetafileRecord& record) {
        if (record.pen)
            record.pen = pens.Get(*record.pen, remapped);
        if (record.brush)
            record.brush = brushes.Get(*record.brush, remapped);
    });
}

// ---- Bitmaps

void TMetafileRecord::GetBitmaps(const CFill* fill, BitmapList& list, bool ofBlends) {
    // A fill belongs to just one of the two lists. A blend of two pictures adds two entries to the
    // list of blends and none to the other.
    if (IsBlend(fill) == ofBlends)
        WithPictures(fill, [&](const CFillBitmap& picture) {
            list.push_back(picture.GetBitmapForFill());
            return nullptr;
        });
}

void TMetafileRecord::GetBitmaps(BitmapList& list, bool ofBlends) const {
    ForEachConstRecord([&](const TMetafileRecord& record) {
        // A brush with pictures as fill and transparency, followed by a pen with a picture fill,
        // gives entries 0, 1 and 2 in that order.
        ForEachBundle(record, [&](const auto& bundle) {
            GetBitmaps(bundle->GetFill(), list, ofBlends);
            GetBitmaps(bundle->GetTransparency(), list, ofBlends);
        });
    });
}

Kernel::CPtr<CFill> TMetafileRecord::SetBitmaps(const CFill* fill, BitmapPosition& position, bool ofBlends) {
    // The same test as in GetBitmaps: a fill that added no entry there must not use one up here.
    if (IsBlend(fill) != ofBlends)
        return nullptr;
    return WithPictures(fill, [&](const CFillBitmap& picture) -> Kernel::CPtr<CFill> {
        if (position.empty())
            return nullptr;
        const Kernel::CPtr<CFill> copy = picture.CloneWithAdjustments();
        static_cast<CFillBitmap&>(*copy).SetBitmapForFill(position.front());
        // The caller's position moves on, so the next picture, fill or record continues where this
        // one stopped. With two entries and three pictures, the third finds the list empty and
        // keeps its bitmap.
        position = position.subspan(1);
        return copy;
    });
}

void TMetafileRecord::SetBitmaps(BitmapPosition& position, bool ofBlends) {
    ForEachRecord([&](TMetafileRecord& record) {
        ForEachBundle(record, [&](auto& bundle) {
            if (position.empty())
                return;
            // The fill must take its entries before the transparency does, as in GetBitmaps. No
            // Replacements are used here: a pen shared by two records has entries for each, and
            // these may differ, so each record gets its own copy.
            const auto fill         = SetBitmaps(bundle->GetFill(), position, ofBlends);
            const auto transparency = SetBitmaps(bundle->GetTransparency(), position, ofBlends);
            bundle                  = WithPaint(*bundle, fill.get(), transparency.get());
        });
    });
}

// ---- Properties

const TovixFields::List<TMetafileRecord>& TMetafileRecord::Fields() {
    using TovixFields::Field;
    using Self = TMetafileRecord;
    // An unreadable pen, brush or edge becomes null, while the transparency attributes are not
    // cleared in that case.
    static const TovixFields::List<Self> list{
        ChildField(&Self::pen, "Pen"),
        ChildField(&Self::brush, "Brush"),
        ChildField(&Self::edge, "Edge"),
        ChildField<IfUnreadable::Keep>(&Self::transparencyAttributes, "Transparency"),
        Field(&Self::fillMode, "FillMode").Default(noFillMode),
        Field(&Self::fillUnclosedCurves, "FillUnclosedCurves")};
    return list;
}

bool TMetafileRecord::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool TMetafileRecord::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
