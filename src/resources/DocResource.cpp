#include "src/resources/DocResource.h"

#include "platform/base/Host.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/common/Compress.h"
#include "platform/objects/File.h"
#include "src/filters/Refusal.h"
#include "src/resources/Formats.h"

#include <ctime>

// DocResource: copies, linking and embedding, its bytes, loading

namespace TovixGDI {

using Kernel::CPtr;
using Kernel::RefRawData;

TOVIX_CLASS_IMPL(DocResource, nullptr, 1)

tagImportInfo* DocResource::m_pDefaultInfo = nullptr;

namespace {

void Report(unsigned text, const CFileException& failure, CFileException* asked) {
    if (asked)
        *asked = failure;
    else
        AfxMessageBox(Format(LoadLocalisedString(text), failure.m_strFileName), 0, text);
}

bool AreEqual(const T2DPolyDblCurve* a, const T2DPolyDblCurve* b) { return a && b ? *a == *b : a == b; }

} // namespace

DocResource::DocResource(CGDIResourceManager* owner) : manager(owner), lastModified(std::time(nullptr)) {}
DocResource::DocResource(const DocResource& other) : DocResource() { DocResource::operator=(other); }

DocResource::~DocResource() {
    if (manager)
        manager->RemoveResource(this);
    if (deleteFileOnDestruct && !fileName.IsEmpty())
        fileName.DeleteFile();
}

DocResource& DocResource::operator=(const DocResource& other) {
    if (this == &other)
        return *this;
    const TCRecursiveLock lock(other.loadLock);
    manager         = other.manager;
    importFilter    = other.importFilter;
    format          = other.format;
    original        = other.original;
    clipArea        = other.clipArea;
    areaIsOfFile    = other.areaIsOfFile;
    areaSize        = other.areaSize;
    fileName        = other.fileName;
    relativePath    = other.relativePath;
    originalPath    = other.originalPath;
    lastModified    = other.lastModified;
    versionRead     = other.versionRead.load();
    embedded        = other.IsEmbedded();
    delayLoad       = other.GetDelayLoad();
    allocated       = other.IsAllocated();
    lockCount       = 0;
    streamed        = other.streamed;
    linkedWithData  = other.linkedWithData;
    namedByDocument = other.namedByDocument;

    deleteFileOnDestruct = other.deleteFileOnDestruct;
    if (deleteFileOnDestruct && !fileName.IsEmpty()) {
        const TCFileName copy = fileName.GetUnique(fileName.GetExt());
        deleteFileOnDestruct  = TCFileName::CopyFile(fileName, copy, false); // else it is the other's
        if (deleteFileOnDestruct) {
            fileName    = copy;
            versionRead = 0;
        } else {
            copy.DeleteFile();
        }
    }
    return *this;
}

CPtr<DocResource> DocResource::Clone() const {
    const CPtr<DocResource> clone = static_cast<DocResource*>(GetRuntimeClass()->CreateObject());
    if (clone)
        *clone = *this;
    return clone;
}

void DocResource::Delete(DocResource* resource) {
    if (resource && resource->GetRefCount() == 0)
        delete resource;
}

bool DocResource::IsEqual(const DocResource& other, TCIsEqualFlag::Type flags) const {
    if (CString(fileName) != CString(other.fileName) ||
        (!(flags & TCIsEqualFlag::IgnoreData) && lastModified != other.lastModified) ||
        embedded != other.embedded || GetDataSize() != other.GetDataSize())
        return false;
    if (fileName.IsEmpty())
        if (const RawData mine = original.GetBlock(), its = other.original.GetBlock();
            mine && its && *mine != *its)
            return false;
    return AreEqual(GetClipArea(), other.GetClipArea()) && GetRuntimeClass() == other.GetRuntimeClass();
}

void DocResource::AttachToManager(CGDIResourceManager* newManager) {
    const bool changes = manager.HasEnded() || (manager && manager != newManager);
    manager            = newManager;
    if ((changes || !original.GetTicket()) && !original.MoveTo(GetCloakroom(), fileName.GetExt()))
        TCAssertFailed("DocResource::AttachToManager() - Failed to banish resource to cloakroom", "TovixGDI",
                       __FILE__, __LINE__);
}

DocResource::ImportFilter& DocResource::ImportFilter::operator=(Filter* given) {
    filter    = given;
    itsFormat = given ? given->GetGuid() : GUID();
    return *this;
}

DocResource::ImportFilter::operator Filter*() const {
    return filter.HasEnded() ? FindImportFilter(itsFormat) : static_cast<Filter*>(filter);
}

void DocResource::SetImportFilter(Filter* filter) {
    importFilter = filter;
    format       = filter ? filter->GetGuid() : GUID();
}

// Every load comes here and to TakeFileArea, while other threads may be reading: what is so already is not
// written.
void DocResource::SetFormat(const GUID& value) {
    const bool changes = format != value;
    if (changes)
        format = value;
    if (Filter* const filter = FindImportFilter(value); changes || filter != importFilter)
        importFilter = filter;
}

void DocResource::SetClipArea(const T2DPolyDblCurve* area) {
    if (!AreEqual(area, GetClipArea()))
        clipArea = area ? new T2DPolyDblCurve(*area) : nullptr;
    if (areaIsOfFile)
        areaIsOfFile = false;
    if (areaSize.cx)
        areaSize = {};
    replacedAreas.clear();
}

void DocResource::TakeFileArea(const T2DPolyDblCurve* area) {
    if (clipArea && !areaIsOfFile) {
        if (AreEqual(area, GetClipArea()))
            areaIsOfFile = true; // older documents do not tell
        return;
    }
    if (!AreEqual(area, GetClipArea()))
        ReplaceClipArea(area ? new T2DPolyDblCurve(*area) : nullptr);
    areaIsOfFile = area != nullptr;
}

void DocResource::TransformClipArea(const T2DLtGeneral& transform) {
    if (!clipArea)
        return;
    const auto changed = Kernel::MakePtr<T2DPolyDblCurve>(*clipArea);
    changed->Transform(transform);
    ReplaceClipArea(changed);
}

void DocResource::ReplaceClipArea(CPtr<const T2DPolyDblCurve> area) {
    if (clipArea)
        replacedAreas.push_back(clipArea);
    clipArea = std::move(area);
}

CPtr<CLtBitmap> DocResource::GetSystemThumbnail(const CString& path) {
    return MakePreview(path, CSize(256, 256), tagImportInfo());
}

CPtr<CLtBitmap> DocResource::MakePreview(const Source& source, CSize size, tagImportInfo wishes,
                                         const GUID& format) {
    const FilterManager* const filters = FilterManager::GetInstance();
    FilterManager::Previews    previews;
    wishes.allowCmyk = wishes.allowGreyscale = false;
    if (const Bytes* const file = std::get_if<Bytes>(&source); filters && file)
        filters->GetPreview(*file, format, previews, size, &wishes);
    else if (filters && TCFileName(std::get<CString>(source)).IsRegularFile())
        filters->GetPreview(std::get<CString>(source), previews, size, &wishes);
    return previews.empty() ? nullptr : boost::dynamic_pointer_cast<CLtBitmap>(previews.front());
}

// ---- Linking and embedding

void DocResource::StartAnew(bool embed) {
    FreeResource();
    embedded = embed;
    streamed = linkedWithData = false;
}

// As a picture is that moves out of the document
bool DocResource::IsCopy(const TCFileName& file) const try {
    const RawData own   = GetOwnFile();
    const RawData there = own && own->GetSize() == file.GetFileLength() ? RefRawData::Load(file) : nullptr;
    return there && *there == *own;
} catch (const CException&) { // a host's ticket
    return false;
}

void DocResource::TakeFile(const TCFileName& file, bool embed) {
    const TCFileName name   = file; // it may be our own
    const bool       isSame = CString(name) == CString(fileName);
    if (clipArea && !areaIsOfFile)
        areaIsOfFile = !isSame && !IsCopy(name); // what was cut out of another picture
    StartAnew(embed);
    namedByDocument = namedByDocument && isSame;
    fileName = originalPath = name;
    lastModified            = name.GetModifiedTimeStamp().value_or(std::time(nullptr));
}

bool DocResource::Create(Bytes file, tagImportInfo* info) {
    const PictureRequest request;
    const RawData        kept = original.GetBlock(); // the file may be these very bytes
    StartAnew(true);
    const bool loaded =
        LoadResourceFromBuffer(file, info) && (HasKeptFile() || file.empty() || EmbedOriginal(file));
    return loaded || request.RefuseContent(file, WhyOtherKind());
}

bool DocResource::Create(const TCFileName& file, bool embed, tagImportInfo* info) {
    const PictureRequest request;
    return (embed ? EmbedFile(file, info) : LinkFile(file)) || request.RefuseContent(file, WhyOtherKind());
}

std::string DocResource::WhyOtherKind() const {
    return FilterManager::GetInstance() ? "" : "no FilterManager is set";
}

bool DocResource::EmbedFile(const TCFileName& file, tagImportInfo* info) {
    TakeFile(file, true);
    return fileName.IsRegularFile() && LoadWhole(info);
}

// With the bytes, where its kind does not see to them
bool DocResource::LoadWhole(tagImportInfo* info) {
    return LoadResource(info) && (HasKeptFile() || !fileName.GetFileLength() || EmbedOriginal());
}

bool DocResource::LinkFile(const TCFileName& file) {
    TakeFile(file, false);
    delayLoad = true;
    return fileName.IsRegularFile();
}

bool DocResource::UpdateLinked() { return ReadFileAgain(false); }
bool DocResource::ConvertToEmbedded() { return ReadFileAgain(true); }

// Whatever a kind keeps of an embedded picture, a copy keeps too, until the file has proved good.
bool DocResource::ReadFileAgain(bool embed) {
    const PictureRequest request;
    const bool           found = fileName.IsRegularFile();
    if (!found && (embedded || embed))
        return found || request.RefuseContent(fileName, {});
    const bool              deletes = std::exchange(deleteFileOnDestruct, false);
    const CPtr<DocResource> before  = embedded || embed ? Clone() : nullptr;
    const StoredBytes       bytes   = original;
    const uint64_t          version = fileName.GetVersion(); // another program may still be writing

    bool loaded;
    if (embed) {
        loaded = EmbedFile(fileName, nullptr);
    } else {
        StartAnew(embedded);
        loaded = found && LoadWhole(nullptr);
    }

    if (loaded) {
        lastModified = fileName.GetModifiedTimeStamp().value_or(0);
        versionRead  = version;
    } else if (before && typeid(*before) == typeid(*this)) {
        *this = *before;
    } else {
        original  = bytes;
        delayLoad = true;
    }
    if (before)
        before->manager = nullptr; // which never knew of it
    deleteFileOnDestruct = deletes;
    return loaded || request.RefuseContent(fileName, WhyOtherKind());
}

bool DocResource::NeedUpdate() const {
    if (embedded)
        return false;
    const uint64_t read = IsOfTheLibrary() ? versionRead.load() : 0; // a host's kind may note the time alone
    const uint64_t now  = read ? fileName.GetVersion() : 0;
    return !allocated || (now && now != read) ||
           fileName.GetModifiedTimeStamp().value_or(lastModified) != lastModified;
}

void DocResource::SetModifiedTime(const CTime& time) {
    lastModified = time;
    versionRead  = 0;
}

void DocResource::UpdateLastModifiedTime() {
    const CTime now = std::time(nullptr);
    SetModifiedTime(embedded ? now : fileName.GetModifiedTimeStamp().value_or(now));
}

// ---- Its bytes

size_t DocResource::GetDataSize() const {
    const size_t stored = original.GetSize();
    return stored || embedded ? stored : fileName.GetFileLength();
}

DocResource::RawData DocResource::GetResourceData() const {
    const RawData stored = original.GetBlock();
    return stored || embedded ? stored : LoadResourceData(fileName);
}

DocResource::RawData DocResource::LoadResourceData(const TCFileName& file) try {
    if (!file.IsRegularFile())
        return nullptr;
    const RawData block = RefRawData::Load(file);
    if (!block)
        Report(TextId::CannotOpen, CFileException(CFileException::accessDenied, file), nullptr);
    return block && block->GetSize() ? block : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

DWORD DocResource::GetChecksum() const {
    const RawData block = GetResourceData();
    return block ? TCCRC32::DataCRC32(block->GetData(), block->GetSize()) : 0;
}

bool DocResource::SetResourceData(const RawData& block, const CString& name, TCCloakroom* cloakroom) {
    return original.Store(block, name.empty() ? fileName.GetExt() : name,
                          cloakroom ? cloakroom : GetCloakroom());
}

bool DocResource::SetResourceData(Kernel::ITicket* ticket, const CString&) {
    original.SetTicket(ticket);
    return bool(original);
}

bool DocResource::EmbedOriginal() { return MayPackLink() && SetResourceData(LoadResourceData(fileName)); }

bool DocResource::EmbedOriginal(Bytes file, const CString& name) {
    return SetResourceData(Kernel::MakePtr<RefRawData>(file.data(), file.size()), name);
}

bool DocResource::EmbedVerifiedFile() {
    const TCFileName found = GetVerifiedFilePath();
    if (found.IsEmpty())
        return false;
    FollowFile(found);
    if (!EmbedOriginal())
        return false;
    embedded = true;
    streamed = linkedWithData = false;
    delayLoad                 = delayLoad || !allocated;
    return true;
}

bool DocResource::ValidateEmbedded() const {
    const RawData block = original.GetBlock();
    return IsLinked() || (block && block->GetSize() && !original.IsDamaged());
}

bool DocResource::RepairEmbedded() { return ValidateEmbedded() || EmbedVerifiedFile(); }

bool DocResource::ConvertFormat(const GUID& target) {
    const CString extension = GetFormatExtension(target);
    if (IsLinked() || !SetResourceData(GetReencodeData(target), extension))
        return false;
    SetFormat(target);
    fileName.SetExt(extension);
    return true;
}

DocResource::RawData DocResource::GetBytesToCopy(CFileException* sourceError) const {
    RawData block = embedded ? original.GetBlock() : nullptr;
    if (!TC_VERIFY(block || IsLinked()) || IsLinked())
        block = MayPackLink() ? RefRawData::Load(fileName) : nullptr;
    if (!block) {
        const int cause = fileName.Exists() ? CFileException::accessDenied : CFileException::fileNotFound;
        Report(TextId::CannotOpen, CFileException(cause, fileName), sourceError);
    }
    return block;
}

bool DocResource::WriteCopy(const RawData& block, const CString& destination, CFileException* error) try {
    if (!block)
        throw CFileException(CFileException::genericException, destination);
    TCFileName(TCFileName(destination).GetPath()).CreateFolder();
    CFile file(destination, CFile::modeWrite | CFile::modeCreate);
    file.Write(block->GetData(), block->GetSize());
    file.Close();
    return true;
} catch (const CFileException& failure) {
    Report(TextId::CannotCreate, CFileException(failure.m_cause, destination), error);
    return false;
}

bool DocResource::CopyResourceTo(const CString& destination, CFileException* sourceError,
                                 CFileException* destinationError) const {
    const RawData block = GetBytesToCopy(sourceError);
    return block && WriteCopy(block, destination, destinationError);
}

// ---- Loading

bool DocResource::LoadResource(tagImportInfo*) { return TC_VERIFY(false); }
bool DocResource::LoadResourceFromBuffer(Bytes, tagImportInfo*) { return TC_VERIFY(false); }

bool DocResource::LoadEmbedded(tagImportInfo* info) {
    const StoredBytes kept   = original; // a kind may free all that it had, and these with it
    const RawData     file   = kept.GetBlock();
    const bool        loaded = file && LoadResourceFromBuffer(file->GetBytes(), info);
    if (!original && !(loaded && embedded && HasKeptFile()))
        original = kept;
    return loaded;
}

bool DocResource::FreeResource() {
    allocated   = false;
    lockCount   = 0;
    versionRead = 0;
    FreeOriginal();
    return true;
}

bool DocResource::DelayLoad(tagImportInfo* info) {
    TCRecursiveLock lock(loadLock);
    if (!delayLoad)
        return true;
    if (!info)
        info = m_pDefaultInfo;
    const bool loaded = HasOriginal() ? LoadEmbedded(info) : IsLinked() && LoadFromLink(info, lock);
    if (loaded)
        delayLoad = false;
    return loaded;
}

bool DocResource::LoadLinked(tagImportInfo* info) {
    TCRecursiveLock lock(loadLock);
    return LoadFromLink(info, lock);
}

bool DocResource::LoadFromLink(tagImportInfo* info, TCRecursiveLock& lock) {
    if (!allocated)
        versionRead = fileName.GetVersion();
    if (allocated || (fileName.IsRegularFile() && LoadResource(info)))
        return true;
    if (const TCFileName moved = GetResolvedRelativePath();
        moved.IsRegularFile() && CString(moved) != CString(fileName)) {
        FollowFile(moved);
        if (LoadResource(info))
            return true;
    }
    TCFileName folder = manager ? manager->GetLastPath() : TCFileName();
    lock.unlock();
    const bool loaded = LocateResource(folder, false);
    lock.lock();
    return loaded;
}

} // namespace TovixGDI
