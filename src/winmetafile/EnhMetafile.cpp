/*
 * Keeps an enhanced metafile as a shared handle and moves it between disk, memory, clipboard media
 * and archives. Files and blocks from outside end in Take, which sets the box from the file's own
 * frame. A new metafile is recorded by drawing into the context from CreateDCW and handing that
 * back to CloseDC. Copies share the handle, so cloning is cheap.
 */
#include "src/winmetafile/EnhMetafile.h"

#include "platform/base/ByteReader.h"
#include "platform/gdi/Records.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ReadRequest.h"
#include "src/winmetafile/MetaFileWalkers.h"

#include <cstring>

namespace TovixGDI {

// The header is copied byte for byte from files, so its layout must have exactly this size.
static_assert(sizeof(ENHMETAHEADER) == 108);

TOVIX_CLASS_IMPL(CEnhMetafile, CGDIMetafile::GetThisClass(), 1)

bool CEnhMetafile::IsEnhMetafile(const CString& path) {
    return IsEnhMetafile(ReadHead(path, sizeof(ENHMETAHEADER)));
}

bool CEnhMetafile::IsEnhMetafile(std::span<const BYTE> head) {
    // The first record's type is a small number that other files may begin with as well, so the
    // signature inside the header has to match too.
    return ByteReader(head).U32() == TovixDC::emf::Header &&
           ByteReader(head).Part(offsetof(ENHMETAHEADER, dSignature), 4).U32() == TovixDC::emf::signature;
}

std::unique_ptr<CGDIMetafile> CEnhMetafile::Clone() const {
    auto copy = std::make_unique<CEnhMetafile>();
    copy->FromMetafile(*this);
    return copy;
}

void CEnhMetafile::Clear() {
    Close();
    // Box and units keep their values but no longer count as valid.
    SetMeasures(GetBBox(), GetUpi(), false);
}

bool CEnhMetafile::GetHeader(ENHMETAHEADER* header) const {
    if (!handle || handle->records.empty())
        return false;
    *header = {};
    // Older headers are shorter: one of 88 bytes leaves the last 20 at zero. A longer record is
    // cut off at the size of the structure.
    std::memcpy(static_cast<void*>(header), handle->bytes.data(),
                std::min<size_t>(sizeof *header, handle->records[0].size));
    return true;
}

bool CEnhMetafile::IsRCCompatible() const { return CEnhMetaFileCompatibilityChecker().CheckMetaFile(handle); }
void CEnhMetafile::FillMap(CColourMapper* mapper) const { CEMFColourMapper(mapper, handle, GetBBox()); }
void CEnhMetafile::GetFonts(std::vector<LOGFONTW>* fonts) const {
    CEMFTextEnumerator(fonts, handle, GetBBox());
}

std::unique_ptr<CDC> CEnhMetafile::CreateDCW(const CRect& rect, int unitsPerInch, const CString& fileName,
                                             const CString& description, bool) {
    // The scale to the frame divides by this.
    if (unitsPerInch < 1)
        return nullptr;
    SetMeasures(rect, unitsPerInch, true);
    recordedFile = fileName;

    // Frame and pixel box get at least one unit each way, even for an empty rectangle.
    const auto atLeastOne = [](CRect box) {
        box.right  = std::max(box.right, box.left + 1);
        box.bottom = std::max(box.bottom, box.top + 1);
        return box;
    };
    const TovixDC::Caps display;
    // First from the caller's units to hundredths of a millimetre, then to the display's pixels:
    // 1920 pixels over 480 millimetres make 0.04 pixels per hundredth.
    const T2DLtScale    toFrame(double(hundredthsOfMillimetre) / unitsPerInch),
        toPixels(display.pixels.cx / (100. * display.millimetres.cx),
                 display.pixels.cy / (100. * display.millimetres.cy));
    const CRect frame  = atLeastOne(toFrame.ApplyToMaxRect(rect)),
                pixels = atLeastOne(toPixels.ApplyTo(frame, false));

    auto dc = TovixDC::RecordEmf(frame, description, &pixels);
    // The mode comes first, since the extents only take effect in a mode that lets them be set.
    // The caller then draws in its own units, and the window is mapped to the pixel box.
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowOrg(rect.TopLeft());
    dc->SetWindowExt(rect.Size());
    dc->SetViewportOrg(pixels.TopLeft());
    dc->SetViewportExt(pixels.Size());
    return dc;
}

bool CEnhMetafile::CloseDC(std::unique_ptr<CDC> dc) { return dc && FinishRecording(TovixDC::FinishEmf(*dc)); }

bool CEnhMetafile::Take(HENHMETAFILE file) {
    if (!file)
        return false;
    handle = std::move(file);
    // The frame is in hundredths of a millimetre, so the units per inch have to change along with
    // the box.
    SetMeasures(handle->frame, hundredthsOfMillimetre, true);
    if (handle->isPartial)
        ReadRequest::TellLoss({}, "what it has only as EMF+ records is left out");
    return true;
}

bool CEnhMetafile::FromHEnhMetafile(const HENHMETAFILE& file, bool) {
    // The converted WMF is thrown away; the conversion only tests whether there can be one.
    // FromMemory takes files without this test.
    return TovixDC::ToWmf(file) && Take(file);
}

bool CEnhMetafile::FromDisk(const CString& path) {
    Clear();
    // The request stays alive through the load, so that a loss told in Take falls within it. Only
    // the head is read to recognise the file, before all of it is loaded.
    const ReadRequest request(path);
    const auto        file = IsEnhMetafile(path) ? Kernel::RefRawData::Load(path) : nullptr;
    return file && FromHEnhMetafile(TovixDC::OpenEmf({file->GetData(), file->GetData() + file->GetSize()}));
}

bool CEnhMetafile::FromMemory(std::span<const BYTE> bytes) {
    Clear();
    return Take(TovixDC::OpenEmf({bytes.begin(), bytes.end()}));
}

bool CEnhMetafile::FromMetafile(const CEnhMetafile& other) {
    handle = other.handle;
    SetMeasures(other.GetBBox(), other.GetUpi(), other.IsBBoxValid());
    SetOriginalFilename(other.GetOriginalFilename());
    return HasContent();
}

// Hands out a copy and keeps the content, unlike the bitmap class.
HGLOBAL CEnhMetafile::ToHGlobal() { return handle ? GlobalAllocCopy(handle->bytes) : nullptr; }
// The bytes are copied, so the block stays the caller's whatever the flag says.
bool    CEnhMetafile::FromHGlobal(HGLOBAL block, bool) { return block && FromMemory(GlobalBytes(block)); }

bool CEnhMetafile::ToStgMedium(STGMEDIUM* medium, const FORMATETC* wanted) {
    // A handle is preferred, and is also what a caller without a wish gets; global memory is used
    // only if handles are ruled out.
    if (wanted && !(wanted->tymed & TYMED_ENHMF))
        *medium = {.tymed = TYMED_HGLOBAL, .hGlobal = ToHGlobal()};
    else
        *medium = {.tymed = TYMED_ENHMF, .hEnhMetaFile = handle};
    return medium->hGlobal || medium->hEnhMetaFile;
}

bool CEnhMetafile::FromStgMedium(const STGMEDIUM* medium) {
    return medium->tymed == TYMED_HGLOBAL
               ? FromHGlobal(medium->hGlobal, true)
               : medium->tymed == TYMED_ENHMF && FromHEnhMetafile(medium->hEnhMetaFile);
}

void CEnhMetafile::Serialize(CArchive& archive) {
    int schema = 0;
    // The schema stands before the data in both directions, so it has to be dealt with before the
    // branch.
    TCFF::SerializeSchema(archive, schema);
    if (archive.IsStoring())
        StoreMetafile(archive);
    else
        LoadMetafile(archive);
}

void CEnhMetafile::StoreMetafile(CArchive& archive) const { StoreBits(archive, GetUpi()); }
// This does not go through Take: the frame does not replace box and units, and no loss is told.
void CEnhMetafile::LoadMetafile(CArchive& archive) { handle = TovixDC::OpenEmf(LoadBits(archive)); }

} // namespace TovixGDI
