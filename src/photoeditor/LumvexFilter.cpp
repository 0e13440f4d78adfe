#include "src/photoeditor/LumvexFilter.h"

#include "platform/base/TextIds.h"
#include "platform/objects/CompressionArchive.h"
#include "src/filters/FormatIds.h"
#include "src/filters/Registration.h"
#include "src/photoeditor/FlatPicture.h"
#include "src/photoeditor/LumvexResource.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/SummaryInformation.h"

namespace TovixGDI {

using Kernel::CPtr;

namespace {

bool IsNamedSo(const TCFileName& file) { return CompareNoCase(file.GetExt(), u"lvx") == 0; }
} // namespace

FilterLumvex::FilterLumvex() { guid = FormatId::Lumvex; }

bool FilterLumvex::GetInfo(Bytes file, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = file.size();
    return ProbeFlat(ExtractMember(file, flattenedMember, forInfo), image) ||
           LumvexResource::GetInfoFromBuffer(file, image);
}

bool FilterLumvex::GetInfo(const CString& path, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = TCFileName(path).GetFileLength();
    if (IsNamedSo(path) && ProbeFlat(ExtractMember(path, flattenedMember, forInfo), image))
        return true;
    const RawData file = TCFFStorage::IsStorageFile(path) ? Kernel::RefRawData::Load(path) : nullptr;
    return file && LumvexResource::GetInfoFromBuffer(file->GetBytes(), image);
}

CPtr<CBitmap> FilterLumvex::Finish(const CPtr<CBitmap>& picture, tagImportInfo* wishes) const {
    if (!picture)
        return nullptr;
    ImageInfo image;
    image.width        = picture->Width();
    image.height       = picture->Height();
    image.bitsPerPixel = picture->GetBitsPerPixel();
    image.xResolution  = picture->GetSafeXResolution();
    image.yResolution  = picture->GetSafeYResolution();
    image.format       = guid;
    return FinaliseImport(picture.get(), image, wishes);
}

CPtr<CBitmap> FilterLumvex::Load(Bytes file, tagImportInfo* wishes, DefaultImportInfo*) {
    if (const RawData newer = ExtractMember(file, flattenedMember))
        return DecodeFlat(newer, FormatId::Png);
    return Finish(DecodeFlat(ExtractFlatStream(file), FormatId::Png), wishes);
}

CPtr<CBitmap> FilterLumvex::Load(const CString& path, tagImportInfo* wishes, DefaultImportInfo*) {
    if (!IsNamedSo(path))
        return nullptr;
    if (TCCompressionArchive::IsArchiveFile(path))
        return DecodeFlat(ExtractMember(path, flattenedMember), FormatId::Png);

    LumvexResource document(nullptr, false);
    if (!document.EmbedFile(path))
        return nullptr;
    if (wishes)
        wishes->SetSubsamplingIndex(document.GetSubSamplingIndex());
    return Finish(document.GetBitmap(false), wishes);
}

void FilterLumvex::GetPreview(const CString& path, Previews& previews, const CSize& size, tagImportInfo*) {
    const size_t before = previews.size();
    GetPreviewFromStorage(path, previews, size);
    if (previews.size() == before)
        GetPreviewFromArchive(path, previews, size);
}

void FilterLumvex::GetPreviewFromStorage(const CString& path, Previews& previews, const CSize&) {
    TCFFStorage         storage;
    CSummaryInformation summary;
    if (!storage.Open(path, TCFFStorage::modeRead) || !summary.ReadFromStorage(storage))
        return;
    const auto* const stored  = dynamic_cast<const CDiBitmap*>(summary.GetThumbNail());
    const auto        preview = Kernel::MakePtr<CLtBitmap>();
    if (stored && stored->HasContent() && preview->CreateFromHBITMAP(stored->GetPixels()))
        previews.push_back(preview);
}

void FilterLumvex::GetPreviewFromArchive(const CString& path, Previews& previews, const CSize&) {
    if (const auto preview = IsNamedSo(path)
                                 ? DecodeFlat(ExtractMember(path, previewMember, forPreview), FormatId::Jpeg)
                                 : nullptr)
        previews.push_back(preview);
}

void LumvexRegisterFilters(FilterManager* manager) {
    static constexpr FilterRegistration table[] = {{TextId::Lumvex, FormatId::Lumvex, u"lvx", true}};
    RegisterFilterTable(*manager, Filter::ImportFilter, table, MakeFilter<FilterLumvex>);
}

} // namespace TovixGDI
