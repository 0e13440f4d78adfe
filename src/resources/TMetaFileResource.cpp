#include "src/resources/TMetaFileResource.h"

#include "platform/base/TextIds.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourManager.h"
#include "src/eps/EPSImport.h"
#include "src/eps/FilterEPS.h"
#include "src/filters/Refusal.h"
#include "src/metafile/MetafileFiles.h"
#include "src/resources/Formats.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(TMetaFileResource, &DocResource::classInfo, 10)

using Document = std::unique_ptr<TMetaFile>;

TMetaFileResource& TMetaFileResource::operator=(const DocResource& other) {
    if (const auto* const same = dynamic_cast<const TMetaFileResource*>(&other))
        return *this = *same;
    DocResource::operator=(other);
    document = nullptr;
    Unload();
    return *this;
}

TMetaFileResource& TMetaFileResource::operator=(const TMetaFileResource& other) {
    if (this == &other)
        return *this;
    DocResource::operator=(other);
    document      = other.document ? std::make_unique<TMetaFile>(*other.document) : nullptr;
    container     = other.container;
    eps           = other.eps;
    ignoreProfile = other.ignoreProfile;
    fitsPage      = other.fitsPage;
    profileDescription.clear();
    return *this;
}

bool TMetaFileResource::IsEps() const { return container == FormatId::Eps; }

// ---- Loading

bool TMetaFileResource::Create(const TCFileName& file, bool embed, tagImportInfo* info) {
    ignoreProfile = info && info->GetIgnoreICCProfile();
    fitsPage      = true;
    return DocResource::Create(file, embed, info);
}

bool TMetaFileResource::Load(int, const CString&) { return embedded = true; }

void TMetaFileResource::Attach(Document given) {
    document = nullptr;
    Take(std::move(given));
}

bool TMetaFileResource::Take(Document given) {
    if (!given)
        return false;
    document  = std::move(given);
    allocated = true;
    delayLoad = false;
    return true;
}

// What is imported again must look the same. Older documents have frames that were made from the marks of the
// file.
void TMetaFileResource::FinishImport(TMetaFile& drawing, Bytes file) const {
    if (IsEps() && fitsPage)
        FitPage(drawing, file);
    ColourRemapper remap   = nullptr;
    void*          context = nullptr;
    if (manager)
        manager->GetTMFRemapper(remap, context);
    if (remap)
        drawing.RemapColours(remap, context);
}

tagImportInfo TMetaFileResource::GetWishes(const tagImportInfo* given) const {
    tagImportInfo wishes(given);
    wishes.SetIgnoreICCProfile(ignoreProfile);
    if (!wishes.GetColourManager() && manager)
        wishes.SetColourManager(manager->GetColourManager());
    return wishes;
}

// Archives keep no format, and an embedded drawing may have any name or none.
void TMetaFileResource::Identify(Bytes file) {
    if (const Filter* const filter = container ? nullptr : FindImportFilter(fileName.GetExt());
        filter && filter->CanImportAsTMetaFile())
        container = filter->GetGuid();
    else if (!container)
        container = format ? format : FilterEPS::IsEPS(file) ? FormatId::Eps : FormatId::Tmf;
    eps = {};
    if (IsEps())
        EPSGetData(eps, file);
}

bool TMetaFileResource::Import(Bytes file, const tagImportInfo* given) {
    Identify(file);
    FilterManager* const filters = FilterManager::GetInstance();
    tagImportInfo        wishes  = GetWishes(given);
    if (!filters || !Take(filters->LoadTMF(file, container, &wishes)))
        return false;
    FinishImport(*document, file);
    return true;
}

bool TMetaFileResource::LoadResource(tagImportInfo* info) {
    document = nullptr;
    const PictureRequest request(fileName);
    const RawData        file       = Kernel::RefRawData::Load(fileName);
    const bool           isImported = file && Import(file->GetBytes(), info);
    if (isImported && (IsLinked() || EmbedOriginal()))
        return true;
    if (file && !isImported)
        request.RefuseContent(file->GetBytes(), WhyOtherKind());
    FreeResource();
    return false;
}

bool TMetaFileResource::LoadResourceFromBuffer(Bytes file, tagImportInfo* info) {
    const auto own = [&] {
        const ReadRequest probe;
        return ImportMetafile(file);
    };
    if (Take(own())) {
        container = FormatId::Tmf;
    } else {
        ignoreProfile = info && info->GetIgnoreICCProfile();
        if (!Import(file, info)) {
            FreeResource();
            return false;
        }
    }
    if (embedded)
        EmbedOriginal(file);
    return true;
}

bool TMetaFileResource::LoadEmbedded(tagImportInfo* info) {
    if (!HasOriginal())
        return false;
    const RawData file = document ? nullptr : GetResourceData();
    return document || (file && Import(file->GetBytes(), info));
}

bool TMetaFileResource::FreeResource() {
    document  = nullptr;
    delayLoad = true;
    return DocResource::FreeResource();
}

void TMetaFileResource::Unload() {
    if (embedded && document && !HasOriginal())
        return;
    document  = nullptr;
    delayLoad = true;
    allocated = false;
    profileDescription.clear();
}

void TMetaFileResource::ReloadForRC(int xDpi, int yDpi, bool cmyk) const {
    const auto order = cmyk ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr;
    const auto held  = GetMetafile();
    if (!IsEps() ||
        (held && held->GetXDPI() >= xDpi && held->GetYDPI() >= yDpi && held->GetColourOrder() == order))
        return;
    tagImportInfo wishes = GetWishes(nullptr);
    wishes.SetDpi({xDpi, yDpi});
    wishes.SetColourOrder(order);
    const PictureRequest request(fileName); // what is held stays
    if (const RawData file = GetResourceData())
        if (Document finer = FilterEPS().LoadTMF(file->GetBytes(), &wishes)) {
            FinishImport(*finer, file->GetBytes());
            document = std::move(finer);
        }
}

void TMetaFileResource::RemapColours(ColourRemapper remap, void* context) {
    if (document && remap)
        document->RemapColours(remap, context);
}

// ---- What it is

const TMetaFile* TMetaFileResource::GetMetafile() const {
    PerformDelayedLoad();
    return document.get();
}

TMetaFile* TMetaFileResource::GetMetafile() {
    DelayLoad();
    return document.get();
}

CRect TMetaFileResource::GetBBox() const {
    return GetMetafile() ? document->GetBBox() : CRect(0, 0, 1000, 1000);
}
size_t TMetaFileResource::GetDataSize() const { return GetMetafile() ? document->GetDataSize() : 0; }

bool TMetaFileResource::GetImageInfo(ImageInfo& info) const {
    Filter* const filter = FindImportFilter(container);
    if (!filter || IsLinked())
        return filter && filter->GetInfo(fileName, info, nullptr, nullptr);
    const RawData file = GetResourceData();
    return file && filter->GetInfo(file->GetBytes(), info, nullptr, nullptr);
}

CString TMetaFileResource::DescribeFormat() const {
    const Filter* const filter = FindImportFilter(container);
    return filter ? filter->GetDescription() : CString();
}

CString TMetaFileResource::DescribeICCProfile() const {
    if (profileDescription.empty()) {
        ImageInfo     info;
        tagImportInfo answer;
        answer.SetIgnoreICCProfile(ignoreProfile);
        GetImageInfo(info);
        Filter::DescribeColourProfile(info, &answer);
        profileDescription = answer.GetICCProfileName();
    }
    return profileDescription;
}

CString TMetaFileResource::DescribeNormalization() const {
    return LoadLocalisedString(ignoreProfile ? TextId::NotNormalized : TextId::Normalized);
}

// ---- Previews

// In the document's RGB
Kernel::CPtr<CBitmap> TMetaFileResource::DrawPreview(const CSize& size) const {
    const IColourManager* const colours   = manager ? manager->GetColourManager() : nullptr;
    const auto                  transform = colours ? colours->GetWorkingTransform(false) : nullptr;
    return PlayTMetaFileToBitmap(GetMetafile(), size, Kernel::ColourOrder::Bgr, false, true, nullptr,
                                 transform.get());
}

Kernel::CPtr<CLtBitmap> TMetaFileResource::GetPreview(const CSize& size, bool) {
    return boost::dynamic_pointer_cast<CLtBitmap>(DrawPreview(size));
}

Kernel::CPtr<CBitmap> TMetaFileResource::GetPreviewImage(const CSize& size) const {
    GetMetafile(); // with what the file has beside it
    if (eps.bitmap && eps.bitmap->Width() > size.cx && eps.bitmap->Height() > size.cy)
        return eps.bitmap;
    return DrawPreview(size);
}

Kernel::CPtr<CBitmap> TMetaFileResource::GetPreviewImage(int resolution) const {
    if (!GetMetafile())
        return nullptr;
    CSize size = document->GetBBox(resolution).Size();
    ScaleSizeToFit(size, {3072, 2048}, false);
    return GetPreviewImage(size);
}

// ---- Documents

void TMetaFileResource::Serialize(CArchive& archive) {
    BYTE remark = fitsPage;
    DocResource::Serialize(archive, archive.IsStoring() ? GetArchivedBytes() : nullptr, remark);
    if (archive.IsLoading()) {
        document = nullptr;
        fitsPage = remark;
    }
    if (!embedded)
        return;
    if (const RawData bytes = archive.IsLoading() ? original.GetBlock() : nullptr)
        Identify(bytes->GetBytes());
    RawData file    = Kernel::MakePtr<Kernel::RefRawData>(0);
    DWORD   present = archive.IsStoring() && ExportMetafile(GetMetafile(), file);
    TCFF::Serialize(archive, present);
    if (present == 1)
        file->Serialize(archive);
    if (present == 1 && archive.IsLoading())
        Take(ImportMetafile(file->GetBytes()));
}

bool TMetaFileResource::GetProperties(IClassProperty* node) const {
    if (!DocResource::GetProperties(node) || (embedded && !CP_SaveObject(node, "Metafile", document)))
        return false;
    CP_SaveType(node, "Container", container);
    CP_SaveTypeDefault(node, "IgnoreICCProfile", ignoreProfile);
    CP_SaveTypeDefault(node, "FitsPage", fitsPage);
    return true;
}

bool TMetaFileResource::SetProperties(IClassProperty* node) {
    if (!DocResource::SetProperties(node))
        return false;
    bool olderEps = false;
    CP_LoadTypeDefault(node, "IgnoreICCProfile", ignoreProfile);
    CP_LoadTypeDefault(node, "FitsPage", fitsPage);
    CP_LoadType(node, "EPS", olderEps);
    CP_LoadTypeDefault(node, "Container", container, olderEps ? FormatId::Eps : FormatId::Tmf);
    if (Document read; embedded && CP_LoadObject(node, "Metafile", read))
        Take(std::move(read));

    // PostScript that is damaged or has no box must not fail the host's document, which would lose it.
    if (const RawData file = IsEps() && HasOriginal() ? GetResourceData() : nullptr)
        EPSGetData(eps, file->GetBytes());
    return true;
}

CArchive& operator>>(CArchive& archive, TMetaFileResource*& resource) {
    resource = archive.ReadShared<TMetaFileResource>().get();
    return archive;
}

} // namespace TovixGDI
