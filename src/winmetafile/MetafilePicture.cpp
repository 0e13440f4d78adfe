/*
 * Does the work that both kinds of metafile picture share: drawing, saving, handing over raw
 * bytes, and storing box, units and bytes in an archive. All of it goes through the handle, and a
 * null handle means an empty picture. LoadBits gives the bytes back rather than making a handle of
 * them, so its caller has that step left to do. The two instantiations at the end match the extern
 * declarations in the header, which lets the definitions stay here.
 */
#include "src/winmetafile/MetafilePicture.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/FileHead.h"
#include "src/render/RenderContext.h"

namespace TovixGDI {

template <class Handle>
void MetafilePicture<Handle>::PlayMetaFile(CRenderContext* context) const {
    context->PlayMetaFile(MetafileHandle(handle), GetBBox());
}

template <class Handle>
void MetafilePicture<Handle>::Draw(CDC* dc, const CRect& target) const {
    // When IsEnhanced() holds, even a null handle goes to Play, so a failure is traced; any other
    // empty picture is skipped without a message.
    if (dc && (handle || IsEnhanced()) && !TovixDC::Play(handle, target, *dc))
        TCTraceError("Not all of a metafile can be drawn: " + ToUtf8(GetOriginalFilename()));
}

template <class Handle>
bool MetafilePicture<Handle>::ToDisk(const CString& path, int option, void*) const {
    if (!handle)
        return false;
    const std::vector<BYTE> bytes = GetFileBytes(option);
    return TCFileName(path).Save(bytes.data(), bytes.size());
}

template <class Handle>
bool MetafilePicture<Handle>::ToRaw(Kernel::CPtr<Kernel::RefRawData>& raw) const {
    raw = handle ? Kernel::MakePtr<Kernel::RefRawData>(TovixDC::Bits(handle)) : nullptr;
    return raw != nullptr;
}

template <class Handle>
bool MetafilePicture<Handle>::FromRaw(const Kernel::CPtr<Kernel::RefRawData>& raw) {
    return raw && FromMemory({raw->GetData(), raw->GetSize()});
}

template <class Handle>
std::vector<BYTE> MetafilePicture<Handle>::ReadHead(const CString& path, size_t size) {
    const std::vector<BYTE> head = ReadFileHead(path, size);
    return head.size() == size ? head : std::vector<BYTE>();
}

template <class Handle>
void MetafilePicture<Handle>::StoreBits(CArchive& archive, int unitsPerInch) const {
    const CRect rect = handle ? GetBBox() : CRect();
    archive << rect.left << ',' << rect.top << ',' << rect.right << ',' << rect.bottom << ';';
    archive << unitsPerInch << GetDataSize();
    if (handle)
        archive.Write(handle->bytes.data(), handle->bytes.size());
}

template <class Handle>
std::vector<BYTE> MetafilePicture<Handle>::LoadBits(CArchive& archive) {
    CRect rect;
    char  separator;
    int   unitsPerInch;
    archive >> rect.left >> separator >> rect.top >> separator >> rect.right >> separator >> rect.bottom;
    archive >> separator >> unitsPerInch;
    std::vector<BYTE> bytes(archive.ReadCount(1));
    archive.ReadAll(bytes.data(), bytes.size());

    // Everything is read before the picture changes, so an exception from a read leaves the old
    // content, box and units in place.
    Close();
    SetMeasures(rect, unitsPerInch > 0 ? unitsPerInch : hundredthsOfMillimetre, unitsPerInch > 0);
    return bytes;
}

template <class Handle>
bool MetafilePicture<Handle>::FinishRecording(Handle recorded, int fileOption) {
    // The box is dealt with before the file is written, and the name is taken out of recordedFile
    // first, so it is forgotten even when the recording or the saving fails.
    handle = std::move(recorded);
    OnBoxChanged();
    const CString path = std::exchange(recordedFile, {});
    return handle && (path.empty() || ToDisk(path, fileOption));
}

template class MetafilePicture<HMETAFILE>;
template class MetafilePicture<HENHMETAFILE>;

} // namespace TovixGDI
