/*
 * Holds a tree of records with the settings it was recorded for, plays it into a rectangle and
 * stores it as properties. Both ways of playing derive one transform from the bounds of the root,
 * put it in force and hand over to the root. Storing gathers the pictures of the fills into lists
 * beside the tree; loading must build the tree first, then hands them back in the same order.
 */
#include "src/metafile/TMetaFile.h"

#include "platform/base/Verify.h"
#include "src/metafile/MetafileFiles.h"
#include "src/metafile/RecordFields.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/IRenderTarget.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(TMetaFile, nullptr, 1)

TMetaFile::TMetaFile(const TMetaFile& other)
    : IPropHandler(), TCObject(), root(other.root), flag(other.flag), damaged(other.damaged),
      colourOrder(other.colourOrder), dpi(other.dpi), dataSize(other.dataSize.load()) {
    // The metadata has a single owner, so the new document gets its own clone.
    SetMetadata(other.GetMetadata());
}

std::unique_ptr<TMetaFile> TMetaFile::Clone() const {
    Kernel::CPtr<Kernel::RefRawData> file;
    auto copy = ExportMetafile(this, file) ? ImportMetafile(file->GetBytes()) : nullptr;
    // Loss carries over: the copy counts as damaged if reading it lost something or if this
    // document already had.
    if (copy)
        copy->SetDamage(copy->HasDamage() || damaged);
    return copy;
}

void TMetaFile::SetMetadata(const ImageMetaData::XmpMetaData* given) {
    metadata = given ? given->Clone() : nullptr;
}

DWORD TMetaFile::GetDataSize() const {
    DWORD unknown = 0;
    // Zero stands for a size not yet known. The exchange stores the result only if it is still
    // zero, so a size set by another thread in the meantime is kept.
    if (Kernel::CPtr<Kernel::RefRawData> file; dataSize == 0 && ExportMetafile(this, file))
        dataSize.compare_exchange_strong(unknown, DWORD(file->GetSize()));
    return dataSize;
}

CRect TMetaFile::GetBBox() const {
    const CRect box = root.GetBBox();
    return box.IsRectEmpty() ? CRect(0, 0, 100000, 100000) : box;
}

// ---- Playing

T2DLtGeneral TMetaFile::GetPlacement(const CRect& destination) const {
    // Not rounded: in pixels, half a unit leaves a faint row along two sides.
    const auto toCentre = [](const CRect& rect, double sign) {
        // The sum is made in double, so that large coordinates cannot overflow an int and half
        // units survive: 0 to 101 has its centre at 50.5.
        return T2DLtTranslate(sign * (double(rect.left) + rect.right) / 2,
                              sign * (double(rect.top) + rect.bottom) / 2);
    };
    // Bounds without width or height, such as those of a level line, keep the scale 1 in that
    // direction.
    const auto  ratio = [](double a, double b) { return b ? a / b : 1; };
    const CRect box   = root.GetBBox();
    // Bounds of (0, 0, 100, 50) on (0, 0, 200, 200) scale by 2 and 4: the corner (100, 50) becomes
    // (50, 25), then (100, 100), then (200, 200).
    return toCentre(box, -1) +
           T2DLtScale(ratio(destination.Width(), box.Width()), ratio(destination.Height(), box.Height())) +
           toCentre(destination, 1);
}

void TMetaFile::Play(CRenderContext* context, const CRect& destination, const CFill* fill,
                     const CFill* transparency, const CColourMapper*) const {
    if (!TC_VERIFY(context))
        return;
    const CTransformSession placed(context, GetPlacement(destination));
    root.Play(context, fill, transparency, context->CurrentColourMapper());
}

void TMetaFile::Play(IRenderTarget* target, const CRect& destination, const CFill* fill,
                     const CFill* transparency, const CColourMapper*) const {
    if (!TC_VERIFY(target))
        return;
    target->PushWorldTransform(GetPlacement(destination));
    // The pop also happens when playing throws, so the target keeps its own transform.
    const AtScopeEnd restore([&] { target->PopWorldTransform(); });
    root.Play(target, fill, transparency, nullptr, nullptr, nullptr);
}

// ---- Properties. A picture fill is stored without its picture: those stand in a list, in the order of the
// fills. Older files have no list for blends.

bool TMetaFile::GetProperties(IClassProperty* node) const {
    if (!root.GetProperties(node))
        return false;
    CP_SaveTypeDefault(node, "XDPI", dpi.cx);
    CP_SaveTypeDefault(node, "YDPI", dpi.cy);
    CP_SaveEnum(node, "ColourOrder", colourOrder, Kernel::ColourOrder::Bgr);
    CP_SaveTypeDefault(node, "DataSize", dataSize.load());

    BitmapList ofFills, ofBlends;
    root.GetBitmaps(ofFills);
    root.GetBitmaps(ofBlends, true);
    return CP_SaveList(node, "Bitmaps", bitmaps) && CP_SaveList(node, "StoreMap", ofFills) &&
           CP_SaveList(node, "BlendMap", ofBlends);
}

bool TMetaFile::SetProperties(IClassProperty* node) {
    root.SetProperties(node);
    root.SetTransform({});
    CP_LoadTypeDefault(node, "XDPI", dpi.cx);
    CP_LoadTypeDefault(node, "YDPI", dpi.cy);
    CP_LoadEnum(node, "ColourOrder", colourOrder, Kernel::ColourOrder::Bgr);
    // Without a stored size this stays 0, and GetDataSize() measures when asked.
    DWORD size = 0;
    CP_LoadType(node, "DataSize", size);
    dataSize = size;

    CP_LoadList(node, "Bitmaps", bitmaps);
    for (const auto& [key, ofBlends] : {std::pair("StoreMap", false), {"BlendMap", true}}) {
        BitmapList list;
        CP_LoadList(node, key, list);
        // Each list starts from its own beginning, because fills and blends were gathered
        // separately.
        BitmapPosition position = list;
        root.SetBitmaps(position, ofBlends);
    }
    return true;
}

} // namespace TovixGDI
