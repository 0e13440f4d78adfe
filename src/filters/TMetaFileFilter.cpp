// The filter of own metafiles, and what else the rooms of metafiles do with an ImageInfo
#include "src/filters/TMetaFileFilter.h"

#include "platform/base/TextIds.h"
#include "platform/objects/FileName.h"
#include "platform/objects/ReadRequest.h"
#include "src/colour/ColourManager.h"
#include "src/filters/FormatIds.h"
#include "src/filters/Registration.h"
#include "src/metafile/MetafileFiles.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/MetaFileWalkers.h"
#include "src/winmetafile/Metafile.h"

namespace TovixGDI {
namespace {

template <class Picture, class Checker>
bool CheckFile(Checker& checker, const ImageInfo* info) {
    // The info only names the file, so the whole of it is loaded. A null info, a failed load and
    // an empty file all count as not compatible.
    const auto file = info ? Kernel::RefRawData::Load(info->name) : nullptr;
    if (!file || file->GetSize() == 0)
        return false;
    Picture picture;
    picture.FromRaw(file);
    // The picture stays alive until the check has returned, as the handle was obtained from it.
    return checker.CheckMetaFile(picture.GetHandle());
}

Kernel::CPtr<const CGDIColourTransform> GetWorkingTransform(const tagImportInfo* wanted) {
    // Null when there is no import info or no colour manager; the import is then called without a
    // transform.
    const IColourManager* const colours = wanted ? wanted->GetColourManager() : nullptr;
    return colours ? colours->GetWorkingTransform(false) : nullptr;
}

} // namespace

bool CWindowsMetaFileCompatibilityChecker::CheckMetaFile(const ImageInfo* info) {
    return CheckFile<CMetafile>(*this, info);
}
bool CEnhMetaFileCompatibilityChecker::CheckMetaFile(const ImageInfo* info) {
    return CheckFile<CEnhMetafile>(*this, info);
}

bool GetInfoFromMetafile(const TMetaFile* document, ImageInfo& info) {
    if (!document)
        return false;
    // Written before the size is known, so a false answer for a document without a size still
    // leaves both resolutions changed.
    info.xResolution                = document->GetXDPI();
    info.yResolution                = document->GetYDPI();
    const std::optional<CSize> size = GetPixelSize(*document);
    if (!size)
        return false;
    info.width        = size->cx;
    info.height       = size->cy;
    // Fixed values, whatever the document contains.
    info.bitsPerPixel = 32;
    info.colourOrder  = Kernel::ColourOrder::Bgr;
    return true;
}

bool GetInfoFromMetafile(const CString& path, ImageInfo& info) {
    // Reads only the head. The temporary document lives until the call ends, and a null one is
    // turned into false by the other overload.
    return GetInfoFromMetafile(ImportMetafileHead(path).get(), info);
}

bool TMetaFileFilter::GetInfo(const CString& path, ImageInfo& info, tagImportInfo*, DefaultImportInfo*) {
    // Set before the metafile is read, so the size is there even if the answer is false.
    if (info.wantsFileSize)
        info.fileSize = TCFileName(path).GetFileLength();
    return GetInfoFromMetafile(path, info);
}

// Filters are tried one after the other, so the manager tells what none of them reads.

Kernel::CPtr<CBitmap> TMetaFileFilter::Load(Bytes file, tagImportInfo* wanted, DefaultImportInfo*) {
    // Not used again by name, yet it must be a named local: a temporary would be gone before the
    // import on the next line runs.
    const ReadRequest probe;
    return ImportMetafileAsBitmap(file, GetWorkingTransform(wanted).get());
}
Kernel::CPtr<CBitmap> TMetaFileFilter::Load(const CString& path, tagImportInfo* wanted, DefaultImportInfo*) {
    const ReadRequest probe;
    // The transform is a temporary that holds its reference until the whole expression ends, so
    // the bare pointer stays valid throughout the import.
    return ImportMetafileAsBitmap(path, GetWorkingTransform(wanted).get());
}

std::unique_ptr<TMetaFile> TMetaFileFilter::LoadTMF(Bytes file, tagImportInfo*) {
    const ReadRequest probe;
    return ImportMetafile(file);
}
std::unique_ptr<TMetaFile> TMetaFileFilter::LoadTMF(const CString& path, tagImportInfo*) {
    const ReadRequest probe;
    return ImportMetafile(path);
}

void TMetaFileFilter::GetPreview(const CString& path, Previews& previews, const CSize& box) {
    // A file without a thumbnail leaves the previews as they were.
    if (const auto thumbnail = GetThumbnailFromMetafile(path))
        ResizeForPreview(previews, thumbnail.get(), box);
}

void TMFRegisterFilters(FilterManager* manager) {
    // The false marks it as no raster format, which RegisterFilterTable passes to Init as true.
    // The numbers keep their defaults, and the filter goes into the import list only.
    static constexpr FilterRegistration table[] = {{TextId::OwnMetafile, FormatId::Tmf, u"tmf", false}};
    RegisterFilterTable(*manager, Filter::ImportFilter, table, MakeFilter<TMetaFileFilter>);
}

} // namespace TovixGDI
