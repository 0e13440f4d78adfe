#include "platform/base/Host.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/resources/DocResource.h"
#include "src/resources/Formats.h"
#include "src/resources/ResourceData.h"

#include <algorithm>

// DocResource: in archives and property trees

namespace TovixGDI {

using Kernel::CPtr;
using Kernel::RefRawData;
using Session = TCClassPropertySession;

namespace {

void SerializeName(CArchive& archive, TCFileName& name) {
    CString text = name;
    TCFF::Serialize(archive, text);
    if (archive.IsLoading())
        name = text;
}

TCFileName LoadName(const IClassProperty* node, const char* attribute, CString fallback = {}) {
    CP_LoadType(node, attribute, fallback);
    return fallback;
}

// The user chooses between a document without the picture, under another name, and none.
void OnBytesLost(Session& session, const CString& name) {
    constexpr int okCancel = 0x1, exclamation = 0x30;
    if (const auto autoSave = session.enums.find("AutoSaveStatus");
        autoSave != session.enums.end() && autoSave->second)
        return;
    if (AfxMessageBox(Format(LoadLocalisedString(TextId::PictureNotSaved), name), okCancel | exclamation,
                      TextId::PictureNotSaved) != IDOK)
        AfxThrowArchiveException(CArchiveException::genericException, name);
    session.enums["BackupFile"] = 1;
}

CString WithoutControls(CString text) {
    std::erase_if(text, [](char16_t letter) { return letter < ' ' || (letter >= 0x7F && letter < 0xA0); });
    return text;
}

} // namespace

DocResource::RawData DocResource::GetArchivedBytes() const {
    const RawData block = original.GetBlock();
    if (!block && original)
        AfxThrowArchiveException(CArchiveException::genericException, fileName);
    return block;
}

void DocResource::Serialize(CArchive& archive) {
    const TCRecursiveLock lock(loadLock);
    BYTE                  none = 0;
    Serialize(archive, archive.IsStoring() ? GetArchivedBytes() : nullptr, none);
}

// Nobody needs to read whether the content was loaded, and every reader takes a byte other than 0 for true:
// so the remark stands there.
void DocResource::Serialize(CArchive& archive, const RawData& bytes, BYTE& remark) {
    const TCRecursiveLock lock(loadLock);
    const bool            loading = archive.IsLoading();
    const int             version = TCFF::SerializeSchema(archive, 0, 8);

    bool isEmbedded = embedded, unused = false;
    BYTE state = BYTE(allocated | remark << 1);
    TCFF::Serialize(archive, isEmbedded);
    SerializeName(archive, fileName);
    if (version > 0)
        TCFF::Serialize(archive, state);
    if (version == 6)
        TCFF::Serialize(archive, unused);
    if (loading) {
        FreeOriginal();
        embedded        = isEmbedded;
        allocated       = state & 1 && isEmbedded;
        remark          = state >> 1;
        delayLoad       = true;
        namedByDocument = true;
    }

    if (version > 1) {
        TCFF::Serialize(archive, lastModified);
        RawData block = bytes ? bytes : Kernel::MakePtr<RefRawData>(0);
        if (version == 8)
            block->Serialize(archive);
        else if (const CPtr<ResourceData> older = archive.ReadShared<ResourceData>())
            block = Kernel::MakePtr<RefRawData>(older->GetData(), older->GetSize());
        if (loading)
            SetResourceData(block);
    }
    if (version > 3) {
        TCFileName written = GetRelativePath();
        SerializeName(archive, loading ? relativePath : written);
    }
    if (version > 4) {
        DWORD           present = clipArea != nullptr;
        T2DPolyDblCurve area    = clipArea ? *clipArea : T2DPolyDblCurve();
        TCFF::Serialize(archive, present);
        if (present)
            area.Serialize(archive);
        if (loading)
            SetClipArea(present ? &area : nullptr);
    }
}

CArchive& operator>>(CArchive& archive, DocResource*& resource) {
    resource = archive.ReadShared<DocResource>().get();
    return archive;
}

// ---- Trees

// The library's own kinds hold pictures; what a host's kind holds is the host's affair.
bool DocResource::IsOfTheLibrary() const {
    constexpr std::string_view kinds[] = {"DocResource",         "BitmapResource", "MetafileResource",
                                          "EnhMetafileResource", "EPSResource",    "TMetaFileResource",
                                          "PSPBitmapResource",   "LumvexResource"};
    return std::ranges::count(kinds, GetRuntimeClass()->m_lpszClassName);
}

// A document could link to the user's private files, and have them sent on with it.
bool DocResource::MayPackLink() const {
    return !namedByDocument || !IsOfTheLibrary() || IsPictureFile(fileName);
}

// Two folders' "photo.jpg" stay two files. Empty: there is no copy.
CString DocResource::Distribute(const CString& folder) const {
    const RawData file = MayPackLink() ? RefRawData::Load(fileName) : nullptr;
    if (file)
        TCFileName(folder).CreateFolder();
    for (int attempt = 1; file; ++attempt) {
        TCFileName copy;
        copy.Set(folder, attempt == 1 ? fileName.GetName() : Format(u"%s (%d)", fileName.GetName(), attempt),
                 fileName.GetExt());
        if (!copy.Exists()) {
            if (copy.Save(file->GetData(), file->GetSize()))
                return copy;
            TCTraceError(FormatA("The linked file \"%s\" cannot be copied into %s", ToUtf8(CString(fileName)),
                                 ToUtf8(folder)));
            return {};
        }
        if (const RawData there = copy.GetFileLength() == file->GetSize() ? RefRawData::Load(copy) : nullptr;
            there && *there == *file)
            return copy;
    }
    return {};
}

// False: it has no bytes to write.
bool DocResource::WriteData(IClassProperty* node) const {
    Session&   session   = *node->GetSession();
    const bool hasTicket = original.GetTicket() != nullptr;
    CString    extension = fileName.GetExt();
    const bool unnamed   = extension.empty() || extension == u"bin";
    if (unnamed || (importFilter && !importFilter->SupportsExtension(extension)))
        extension = GetFormatExtension(format);

    RawData    block   = unnamed && session.streaming && !streamed && !(hasTicket && session.cloakroom)
                             ? GetStreamedCopy()
                             : nullptr;
    const bool reduced = block || (streamed && original);
    try {
        if (!block)
            block = original.GetBlock();
    } catch (const CException&) { // a host's ticket
    }
    if (!block && hasTicket)
        OnBytesLost(session, fileName);
    else if (!block && IsLinked() && MayPackLink())
        block = LoadResourceData(fileName);
    if (block && block->GetSize() > TCCompressionArchive::largestMember) {
        if (embedded)
            OnBytesLost(session, fileName);
        block = nullptr;
    }

    CP_SaveTypeDefault(node, "Allocated", IsAllocated(), true);
    if (block && reduced)
        CP_SaveType(node, "Streamed", true);
    CP_SaveBlob(node, "Data", block.get(), ToUtf8(extension).c_str());
    return block != nullptr;
}

bool DocResource::GetProperties(IClassProperty* node) const {
    const Session& session    = *node->GetSession();
    const bool     isEmbedded = embedded && !linkedWithData;

    CString name = CopyFileName(), relative;
    if (!isEmbedded) {
        if (const CString copy =
                session.distributePath.empty() ? CString() : Distribute(session.distributePath);
            !copy.empty())
            name = copy;
        relative = session.relativePath.empty() ? GetRelativePath()
                                                : TCFileName::GetRelativePath(session.relativePath, name);
    }

    CP_SaveTypeDefault(node, "Format", format);
    CP_SaveType(node, "FileName", name);
    CP_SaveType(node, "RelativePath", relative);
    CP_SaveTypeDefault(node, "OriginalPath", CString(originalPath), name);
    CP_SaveTypeDefault(node, "LastModified", lastModified);
    CP_SaveTypeDefault(node, "LockCount", int(lockCount));
    if (clipArea)
        clipArea->GetProperties(node->AddProperty("ClipArea"));
    CP_SaveTypeDefault(node, "ClipAreaOfFile", areaIsOfFile);

    // A link whose file cannot go along stays a link.
    const bool hasData =
        (embedded || (session.saveMode & (Session::PackLinked | Session::EmbedLinked))) && WriteData(node);
    if (!(session.saveMode & Session::EmbedLinked) || !hasData)
        CP_SaveTypeDefault(node, "Embedded", isEmbedded, true);
    return true;
}

// The document chooses name and bytes, so the file must be one that nothing runs or reads by itself.
bool DocResource::Unpack(const CString& folder) {
    CString stem = WithoutControls(fileName.GetName()), extension = WithoutControls(fileName.GetExt());
    stem.erase(0, stem.find_first_not_of(u'.'));
    std::ranges::replace(stem, u':', u'_');
    if (const CString lower = MakeLower(extension);
        IsOfTheLibrary() && !FindImportFilter(extension) && lower != u"wmf" && lower != u"emf")
        extension = importFilter ? importFilter->GetDefaultExtension() : u"bin";

    TCFileName file;
    file.Set({}, stem.empty() ? u"picture" : stem, extension);
    file.SetToUnique(folder);
    if (const RawData block = original.GetBlock(); !block || !file.Save(block->GetData(), block->GetSize())) {
        file.DeleteFile();
        return false;
    }
    fileName = file;
    FreeOriginal();
    return true;
}

// It may be the only copy, with one bad byte in it, and the next save writes what is kept here.
bool DocResource::ReadOriginal(IClassProperty* node, const char* attribute) {
    if (!node->ContainsAttribute(attribute))
        return false;
    const bool read = original.Read(node, attribute);
    if (!read || original.IsDamaged())
        TCTraceError(FormatA("The document's copy of \"%s\" is %s", ToUtf8(CString(fileName)),
                             read ? "damaged" : "missing or cannot be read"));
    return read;
}

bool DocResource::SetProperties(IClassProperty* node) {
    const TCRecursiveLock lock(loadLock);
    const Session&        session = *node->GetSession();

    GUID stored;
    CP_LoadType(node, "Format", stored);
    SetFormat(stored);
    fileName = LoadName(node, "FileName");
    if (!format)
        SetImportFilter(FindImportFilter(fileName.GetExt()));
    (void)TC_VERIFY(format || LoadFilterErrorHandler());
    relativePath    = LoadName(node, "RelativePath");
    originalPath    = LoadName(node, "OriginalPath", fileName);
    namedByDocument = true;

    bool isEmbedded = true;
    int  locks      = 0;
    CP_LoadType(node, "Embedded", isEmbedded);
    CP_LoadTypeDefault(node, "LastModified", lastModified);
    CP_LoadType(node, "LockCount", locks);
    CP_LoadTypeDefault(node, "Streamed", streamed);
    embedded  = isEmbedded;
    lockCount = locks;
    allocated = linkedWithData = false;
    delayLoad                  = true;

    T2DPolyDblCurve area;
    IClassProperty* areaNode = node->GetChild("ClipArea");
    SetClipArea(areaNode && area.SetProperties(areaNode) ? &area : nullptr);
    CP_LoadTypeDefault(node, "ClipAreaOfFile", areaIsOfFile);

    FreeOriginal();
    if (ReadOriginal(node, "Data") && !original.GetTicket())
        original.MoveTo(GetCloakroom(), fileName.GetExt());
    if (IsLinked() && HasOriginal() &&
        !(session.loadMode == Session::UnpackLinked && Unpack(session.basePath)))
        embedded = linkedWithData = true;

    if (IsLinked() && !ValidateLink(fileName))
        if (const TCFileName moved = GetResolvedRelativePath(session.documentPath); !moved.IsEmpty())
            fileName = moved;
    return true;
}

} // namespace TovixGDI
