/*
 * Holds what the kinds of picture share: finding a reader for a file, refusing the conversions
 * that a kind does not override, keeping the box with its units, and saving and loading all this
 * as properties. ImportFile runs the readers in a fixed order and returns the first picture made.
 * SetBBox, SetValidBBox and SetProperties all end in SetMeasures, which tells the kind of the new
 * box last. Loading reads the raw bytes before the box, because a kind may take a box of its own
 * from them.
 */
#include "src/winmetafile/GDIMetafile.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/objects/ReadRequest.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"
#include "src/winmetafile/SummaryInformation.h"

namespace TovixGDI {
namespace {

template <class Kind>
std::unique_ptr<CGDIMetafile> Import(const CString& path) {
    auto picture = std::make_unique<Kind>();
    return picture->FromDisk(path) ? std::move(picture) : nullptr;
}

template <class Answer = bool>
Answer Refuse() {
    // A negated literal is false, so the check fails on every call; the caller then gets false, 0
    // or null.
    TC_VERIFY(!"this kind of picture cannot do it");
    return Answer();
}

} // namespace

TOVIX_CLASS_IMPL(CGDIMetafile, nullptr, 1)

std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportFile(const CString& path) {
    const ReadRequest request;
    if (!path.empty())
        for (const auto import :
             {ImportMetafile, ImportEnhMetafile, ImportDIBitmap, ImportDocFile, ImportAll})
            if (auto picture = import(path))
                return picture;
    return request.RefuseFile(path, "it is no picture that any filter reads, or it is damaged");
}

std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportMetafile(const CString& path) {
    return Import<CMetafile>(path);
}
std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportEnhMetafile(const CString& path) {
    return Import<CEnhMetafile>(path);
}
std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportDIBitmap(const CString& path) {
    return Import<CDiBitmap>(path);
}

std::unique_ptr<CGDIMetafile> CGDIMetafile::ImportDocFile(const CString& path) {
    TCFFStorage         storage;
    CSummaryInformation summary;
    // The summary is read only once the storage is open; if either step fails, there is no
    // thumbnail.
    if (!storage.Open(path, TCFFStorage::modeRead) || !summary.ReadFromStorage(storage))
        return nullptr;
    return summary.DetachThumbNail();
}

std::unique_ptr<CGDIMetafile> CGDIMetafile::Clone() const { return Refuse<std::nullptr_t>(); }

int     CGDIMetafile::GetDataSize() const { return Refuse<int>(); }
void    CGDIMetafile::Draw(CDC*, const CRect&) const { Refuse(); }
bool    CGDIMetafile::CloseDC(std::unique_ptr<CDC>) { return Refuse(); }
HGLOBAL CGDIMetafile::ToHGlobal() { return Refuse<HGLOBAL>(); }
bool    CGDIMetafile::FromHGlobal(HGLOBAL, bool) { return Refuse(); }
bool    CGDIMetafile::ToStgMedium(STGMEDIUM*, const FORMATETC*) { return Refuse(); }
bool    CGDIMetafile::FromStgMedium(const STGMEDIUM*) { return Refuse(); }
void    CGDIMetafile::Serialize(CArchive&) { Refuse(); }

std::unique_ptr<CDC> CGDIMetafile::CreateDCW(const CRect&, int, const CString&, const CString&, bool) {
    return Refuse<std::nullptr_t>();
}

// The size does not depend on how the origin is rounded.
CRect CGDIMetafile::GetBBox(int dpi) const {
    // MulDiv rounds to the nearest and gives -1 for a divisor of 0, so the units must be set
    // first. From 1440 to 96, left 7 and right 23 have a width of 16, which becomes 1; the rounded
    // corners 0 and 2 would make it 2.
    const auto scaled = [&](int value) { return MulDiv(value, dpi, upi); };
    return {CPoint(scaled(box.left), scaled(box.top)), CSize(scaled(box.Width()), scaled(box.Height()))};
}

void CGDIMetafile::SetBBox(const CRect& rect) { SetMeasures(rect, upi, boxIsValid); }
void CGDIMetafile::SetValidBBox(const CRect& rect, WORD unitsPerInch) {
    SetMeasures(rect, unitsPerInch, true);
}

void CGDIMetafile::SetMeasures(const CRect& rect, int unitsPerInch, bool valid) {
    box        = rect;
    upi        = unitsPerInch;
    boxIsValid = valid;
    OnBoxChanged();
}

bool CGDIMetafile::GetProperties(IClassProperty* node) const {
    CP_SaveType(node, "BBox", box);
    if (HasOwnUnits()) // else readers would take a guess for the picture's own size
        CP_SaveTypeDefault(node, "upi", upi);
    // The kept bytes are written only when ToRaw has nothing to give.
    if (Kernel::CPtr<Kernel::RefRawData> bytes; ToRaw(bytes) || (bytes = unreadable))
        CP_SaveBlob(node, "meta", bytes.get(), GetExtension());
    return true;
}

bool CGDIMetafile::SetProperties(IClassProperty* node) {
    bool       damaged = false;
    const auto bytes   = CP_LoadBlob(node, "meta", &damaged);
    // Bytes that FromRaw refuses are kept for the next save; readable or empty ones drop what was
    // kept before.
    unreadable         = bytes && bytes->GetSize() && !FromRaw(bytes) ? bytes : nullptr;
    CP_LoadTypeDefault(node, "BBox", box);
    int stored = 0;
    CP_LoadTypeDefault(node, "upi", stored);
    // Without stored units the picture keeps those it has, and the box does not count as valid.
    SetMeasures(box, stored ? stored : upi, stored != 0);
    return true;
}

CArchive& operator>>(CArchive& archive, CGDIMetafile*& picture) {
    // The old pointer is overwritten, not deleted, so it must own nothing.
    picture = archive.ReadOwned<CGDIMetafile>().release();
    return archive;
}

Kernel::CPtr<CLtBitmap> PlayMetaFileToBitmap(const CGDIMetafile* picture, CSize size) {
    const auto bitmap = Kernel::MakePtr<CLtBitmap>();
    if (!picture ||
        !bitmap->Create(size.cx, size.cy, 24, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top))
        return nullptr;
    picture->Draw(bitmap->GetBitmapDC(), CRect(CPoint(), size));
    return bitmap;
}

} // namespace TovixGDI
