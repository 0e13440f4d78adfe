/*
 * Loads, saves and exchanges a Windows metafile, kept as a shared handle beside a box, its units
 * per inch and a mark that tells a given box from an assumed one. Bytes from files, memory,
 * resources and archives end in TakeBits, which mends their tail through Tidied and puts the
 * current box into the new handle. FromFile, FromMemory and FromHandle clear first and settle the
 * box last, from the placeable header, the caller or the first window. The clipboard forms wrap
 * the same handle in a METAFILEPICT, and giving it away empties the object.
 */
#include "src/winmetafile/Metafile.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/gdi/Records.h"
#include "platform/objects/Archive.h"
#include "src/winmetafile/MetaFileWalkers.h"

#include <cstring>

namespace TovixGDI {
namespace {

using TovixDC::wmf::placeableSize;

// HeaderOf and Tidied copy the struct straight from and into the file's bytes, so padding in it
// would shift the fields.
static_assert(sizeof(METAHEADER) == TovixDC::wmf::headerSize);

bool IsPlaceable(std::span<const BYTE> bytes) {
    return ByteReader(bytes).U32() == TovixDC::wmf::placeableKey;
}

METAHEADER HeaderOf(std::span<const BYTE> bytes) {
    METAHEADER header;
    if (bytes.size() >= sizeof header)
        std::memcpy(&header, bytes.data(), sizeof header);
    return header;
}

// Of such proportions, with a longer side of an inch
CSize FitIntoInch(CSize proportions, int unitsPerInch) {
    // Signs are dropped, since extents are negative where an axis is flipped: 3000 by -1500 at
    // 2540 to the inch gives 2540 by 1270. The sides must not both be zero, or this divides by
    // zero. A very thin shape can round to 0 on its short side.
    const double across = std::abs(double(proportions.cx)), down = std::abs(double(proportions.cy));
    return {RoundHalfUp(across * unitsPerInch / std::max(across, down)),
            RoundHalfUp(down * unitsPerInch / std::max(across, down))};
}

// Some writers leave the size wrong, the last record out or other bytes behind it. Whoever gets the bits from
// us goes by the size.
HMETAFILE Tidied(HMETAFILE file) {
    if (!file)
        return nullptr;
    const size_t last   = file->records.empty()
                              ? sizeof(METAHEADER)
                              : size_t(file->records.back().offset) + file->records.back().size;
    // The right length is the end of the last record plus one bare end record, and mtSize counts
    // it in 16-bit words. If the last record starts at 100 and has 20 bytes, last is 120, size 126
    // and mtSize 63. A file that already fits both is returned as it is, without a copy.
    const size_t size   = last + TovixDC::wmf::recordHeadSize;
    METAHEADER   header = HeaderOf(file->bytes);
    if (file->bytes.size() == size && header.mtSize == size / 2)
        return file;

    ByteWriter out;
    out.Bytes(std::span(file->bytes).first(last))
        .U32(TovixDC::wmf::recordHeadSize / 2)
        .U16(TovixDC::wmf::EndOfFile);
    header.mtSize = DWORD(size / 2);
    std::memcpy(out.bytes.data(), &header, sizeof header);
    return TovixDC::OpenWmf(std::move(out.bytes));
}

std::vector<BYTE> ReadFrom(CFile& file, uint64_t offset, uint64_t most) {
    // The inner minimum keeps the unsigned difference from wrapping when the offset lies past the
    // end: offset 22 in a file of 10 bytes leaves 0 to read.
    std::vector<BYTE> bytes(std::min(most, file.GetLength() - std::min(offset, file.GetLength())));
    file.Seek(int64_t(offset), SEEK_SET);
    bytes.resize(file.Read(bytes.data(), bytes.size()));
    return bytes;
}

} // namespace

TOVIX_CLASS_IMPL(CMetafile, CGDIMetafile::GetThisClass(), 1)

HMETAFILE WithWindow(const HMETAFILE& file, const CRect& window) {
    if (!file || file->box == window)
        return file;
    // Handles are shared, by CMetafile::FromMetafile for one, so the box is changed in a copy and
    // other holders keep theirs.
    auto copy = std::make_shared<TovixDC::Wmf>(*file);
    copy->box = window;
    return copy;
}

std::optional<CSize> GetFirstWindow(const HMETAFILE& file) {
    std::optional<CSize> first;
    TovixDC::Walk(file, [&](const TovixDC::Op& op, const TovixDC::State& after) {
        if (op.record == TovixDC::wmf::SetWindowExt && !first)
            first = after.windowExt;
    });
    return first;
}

void CMetafile::OnBoxChanged() { handle = WithWindow(handle, GetBBox()); }

bool CMetafile::ValidateMetaHeader(const METAHEADER& header) {
    return (header.mtVersion == 0x100 || header.mtVersion == 0x300) &&
           (header.mtType == 1 || header.mtType == 2);
}

bool CMetafile::IsMetafile(const CString& path, bool* placeable) {
    const std::vector<BYTE> head = ReadHead(path, placeableSize);
    if (placeable)
        *placeable = IsPlaceable(head);
    return IsMetafile(head);
}

bool CMetafile::IsMetafile(std::span<const BYTE> head) {
    return IsPlaceable(head) || ValidateMetaHeader(HeaderOf(head));
}

std::unique_ptr<CGDIMetafile> CMetafile::Clone() const {
    auto copy = std::make_unique<CMetafile>();
    copy->FromMetafile(*this);
    return copy;
}

void CMetafile::Clear() {
    Close();
    SetMeasures({0, 0, hundredthsOfMillimetre, hundredthsOfMillimetre}, hundredthsOfMillimetre, false);
}

bool CMetafile::GetHeader(METAHEADER* header) const {
    if (handle)
        *header = HeaderOf(handle->bytes);
    return HasContent();
}

bool CMetafile::IsRCCompatible() const {
    return CWindowsMetaFileCompatibilityChecker().CheckMetaFile(handle);
}
void CMetafile::FillMap(CColourMapper* mapper) const { CMFColourMapper(mapper, handle, GetBBox()); }
void CMetafile::GetFonts(std::vector<LOGFONTW>* fonts) const { CMFTextEnumerator(fonts, handle, GetBBox()); }

std::unique_ptr<CDC> CMetafile::CreateDCW(const CRect& rect, int unitsPerInch, const CString& fileName,
                                          const CString&, bool) {
    // CloseDC is given neither the rectangle, the resolution nor the file name, so they are stored
    // here.
    SetMeasures(rect, unitsPerInch, true);
    recordedFile = fileName;
    return TovixDC::RecordWmf(rect);
}

bool CMetafile::CloseDC(std::unique_ptr<CDC> dc) {
    return dc && FinishRecording(TovixDC::FinishWmf(*dc), WithPlaceableHeader);
}

// ---- Files and bytes

// Without a placeable header nobody knows the size, but the first window has the picture's proportions.
void CMetafile::GuessBox() {
    const CSize window = GetFirstWindow(handle).value_or(CSize());
    // A window with a zero side would give no proportions, and one of 10000 by 1 comes out with a
    // side of 0. In both cases the box stays as it was, and a guessed one is still marked as not
    // valid.
    if (const CSize size = window.cx && window.cy ? FitIntoInch(window, hundredthsOfMillimetre) : CSize();
        size.cx && size.cy)
        SetMeasures(CRect(CPoint(), size), hundredthsOfMillimetre, false);
}

bool CMetafile::TakeBits(std::vector<BYTE> bytes) {
    handle = Tidied(TovixDC::OpenWmf(std::move(bytes)));
    // A newly opened handle does not know the box that this object already holds.
    OnBoxChanged();
    return HasContent();
}

bool CMetafile::GetNonAldusMetafile(CFile& file, uint64_t offset) {
    return ValidateMetaHeader(HeaderOf(ReadFrom(file, offset, sizeof(METAHEADER)))) &&
           TakeBits(ReadFrom(file, offset, UINT32_MAX));
}

bool CMetafile::GetAldusMetafile(CFile& file) {
    const std::vector<BYTE> head = ReadFrom(file, 0, placeableSize);
    if (!IsPlaceable(head) || !GetNonAldusMetafile(file, placeableSize))
        return false;
    ByteReader in = ByteReader(head).Part(6, 10);
    // The part skips the first 6 bytes. Braces make the four reads run from left to right, which
    // parentheses would not promise, and the units per inch are read after them.
    CRect      rect{in.I16(), in.I16(), in.I16(), in.I16()};
    rect.NormalizeRect(); // where y runs upwards
    // An empty rectangle with known units becomes a square inch at its corner, so 0, 0, 0, 0 at
    // 1440 gives 1440 by 1440. Without units, a rectangle that is not empty replaces the box
    // alone.
    if (const int unitsPerInch = in.U16())
        SetMeasures(rect.IsRectEmpty() ? CRect(rect.TopLeft(), CSize(unitsPerInch, unitsPerInch)) : rect,
                    unitsPerInch, true);
    else if (!rect.IsRectEmpty())
        SetBBox(rect);
    return true;
}

bool CMetafile::FromFile(CFile& file) {
    Clear();
    if (GetAldusMetafile(file))
        return true;
    const bool taken = GetNonAldusMetafile(file, 0);
    GuessBox();
    return taken;
}

bool CMetafile::FromDisk(const CString& path) try {
    // The old picture goes before the file is opened, so it is lost even when opening fails.
    Clear();
    CFile file;
    return file.Open(path, CFile::modeRead | CFile::shareDenyWrite) && FromFile(file);
} catch (const CFileException&) {
    return false;
}

bool CMetafile::FromMemory(std::span<const BYTE> bytes) {
    Clear();
    if (!IsPlaceable(bytes)) {
        const bool taken = TakeBits({bytes.begin(), bytes.end()});
        GuessBox();
        return taken;
    }
    CMemFile file(bytes.data(), bytes.size());
    return FromFile(file);
}

bool CMetafile::FromResource(std::span<const BYTE> bytes) {
    // The measures in a placeable header are dropped here, and nothing is cleared or guessed: the
    // picture takes on the box and units that the object has.
    if (IsPlaceable(bytes))
        bytes = bytes.subspan(std::min(bytes.size(), placeableSize));
    return HeaderOf(bytes).mtType != 0 && TakeBits({bytes.begin(), bytes.end()});
}

bool CMetafile::FromHandle(HMETAFILE file, const CRect* rect, const WORD* unitsPerInch) {
    Clear();
    handle = Tidied(std::move(file));
    // The guess must come before the measures are set, as it would overwrite the caller's
    // rectangle. Where none is given, the guess is what GetBBox returns below.
    GuessBox();
    SetMeasures(rect ? *rect : GetBBox(), unitsPerInch ? *unitsPerInch : GetUpi(), rect != nullptr);
    return HasContent();
}

bool CMetafile::FromMetafile(const CMetafile& other) {
    handle = other.handle;
    SetMeasures(other.GetBBox(), other.GetUpi(), other.IsBBoxValid());
    return HasContent();
}

std::vector<BYTE> CMetafile::GetFileBytes(int option) const {
    const CRect atOrigin(CPoint(), GetBBox().Size());
    return TovixDC::Bits(handle, option == WithPlaceableHeader, &atOrigin, GetUpi());
}

void CMetafile::SaveAldusHdr(CFile& file) const {
    if (handle)
        file.Write(GetFileBytes(WithPlaceableHeader).data(), placeableSize);
}

void CMetafile::Serialize(CArchive& archive) {
    const int schema  = TCFF::SerializeSchema(archive, 0, 1);
    // Loading starts from true because schema 0 has no flag to read, and its picture must still be
    // loaded.
    int32_t   present = archive.IsLoading() || HasContent();
    if (schema > 0)
        TCFF::Serialize(archive, present);

    if (archive.IsStoring() && present)
        StoreBits(archive, IsBBoxValid() ? GetUpi() : 0);
    else if (archive.IsStoring())
        AfxMessageBox(LoadLocalisedString(TextId::MetafileNotSaved));
    else if (present)
        TakeBits(LoadBits(archive));
}

// ---- The clipboard

HGLOBAL CMetafile::ToHGlobal() {
    if (!handle)
        return nullptr;
    const auto    extent = [&](int side) { return MulDiv(side, hundredthsOfMillimetre, GetUpi()); };
    const HGLOBAL block  = GlobalAllocObject(
         METAFILEPICT{MM_ANISOTROPIC, extent(GetBBox().Width()), extent(GetBBox().Height()), handle});
    // Once the block holds the handle this object gives the picture up; if no block could be made,
    // it keeps it.
    if (block)
        Close();
    return block;
}

bool CMetafile::FromHGlobal(HGLOBAL block, bool) {
    const METAFILEPICT* picture = LockMetafilePicture(block);
    if (!picture || !picture->hMF)
        return false;

    constexpr int fixedUnits[] = {254, 2540, 100, 1000, 1440}; // from MM_LOMETRIC on
    const bool    fixed        = picture->mm > MM_TEXT && picture->mm <= MM_TWIPS;
    // The map modes follow each other from MM_TEXT, which is 1, so MM_HIENGLISH, which is 5, takes
    // entry 3: 1000 to the inch.
    const int     unitsPerInch = fixed ? fixedUnits[picture->mm - MM_TEXT - 1] : hundredthsOfMillimetre;
    CSize         size(picture->xExt, picture->yExt);
    const bool    valid = fixed || (size.cx > 0 && size.cy > 0);
    // Outside the fixed modes, extents that are not both positive give only proportions: -4000 by
    // -2000 becomes 2540 by 1270.
    if (!valid && size.cx && size.cy) { // only a ratio of sides
        size = FitIntoInch(size, unitsPerInch);
    } else if (!valid) {
        // With one side zero the other means nothing either, so 500 by 0 ends as a square inch and
        // not as 500 by an inch.
        size = {};
    }

    handle = Tidied(picture->hMF);
    SetMeasures({0, 0, size.cx < 1 ? unitsPerInch : size.cx, size.cy < 1 ? unitsPerInch : size.cy},
                unitsPerInch, valid);
    return true;
}

bool CMetafile::ToStgMedium(STGMEDIUM* medium, const FORMATETC* wanted) {
    *medium = {.tymed   = wanted && !(wanted->tymed & TYMED_MFPICT) ? TYMED_HGLOBAL : TYMED_MFPICT,
               .hGlobal = ToHGlobal()};
    return medium->hGlobal != nullptr;
}

bool CMetafile::FromStgMedium(const STGMEDIUM* medium) {
    // The medium is not released here; that stays with the caller.
    return (medium->tymed == TYMED_HGLOBAL || medium->tymed == TYMED_MFPICT) &&
           FromHGlobal(medium->hGlobal, true);
}

} // namespace TovixGDI
