#pragma once

#include "platform/base/Errors.h"
#include "platform/common/Locks.h"
#include "platform/common/Values.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/resources/ResourceManager.h"
#include "src/resources/StoredBytes.h"

#include <variant>

class TCRegistry;

namespace TovixGDI {

class Filter;

// A file that a document uses: linked, and read when it is needed, or embedded, with its bytes. A kind of
// resource adds what it makes of the bytes, and loads that at its first use. Failures are answered; only
// saving and opening documents throw. Import infos may be null.
class DocResource : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(DocResource)

public:
    enum Type : int { RasterType, VectorType, EpsType, WinMetafileType, TMetaFileType, OtherType };

    using Bytes   = std::span<const BYTE>;
    using RawData = Kernel::CPtr<Kernel::RefRawData>;

    static tagImportInfo* m_pDefaultInfo; // the host's, for delayed loads

    explicit DocResource(CGDIResourceManager* = nullptr);
    DocResource(const DocResource&);
    ~DocResource() override;

    // Copies share the bytes, but each gets its own copy of a file that is to be deleted.
    virtual DocResource&              operator=(const DocResource&);
    virtual Kernel::CPtr<DocResource> Clone() const;
    virtual Kernel::CPtr<DocResource> DeepClone() const { return Clone(); }

    // Destroys a resource that nobody counts.
    void        Delete() { Delete(this); }
    static void Delete(DocResource*);

    bool         IsEqual(const DocResource&, TCIsEqualFlag::Type) const; // IgnoreData: whatever their dates
    virtual bool operator==(const DocResource& other) const { return IsEqual(other, TCIsEqualFlag::Normal); }
    bool         operator!=(const DocResource& other) const { return !(*this == other); }

    // Its manager, which is not owned. Attaching also moves the bytes into the new one's cloakroom.

    CGDIResourceManager* GetManager() const { return manager; }
    void                 SetManager(CGDIResourceManager* value) { manager = value; }
    virtual void         AttachToManager(CGDIResourceManager*);
    CDocument*           GetDocument() const { return manager ? manager->GetDocument() : nullptr; }

    // What it is

    Filter*                GetImportFilter() const { return importFilter; }
    void                   SetImportFilter(Filter*); // and the format with it
    const GUID&            GetFormat() const { return format; }
    const T2DPolyDblCurve* GetClipArea() const { return clipArea.get(); } // lives until the next SetClipArea
    void                   SetClipArea(const T2DPolyDblCurve*); // keeps a copy; null: the file's own

    virtual Type    GetType() const { return OtherType; }
    virtual CString DescribeType() const { return {}; }
    virtual CString DescribeExtended() const { return {}; }
    virtual CString DescribeColour() const { return {}; }
    virtual CString DescribeSize() const { return {}; }
    virtual CString DescribeICCProfile() const { return {}; }
    virtual CString DescribeNormalization() const { return {}; }
    virtual bool    IsNormalized() const { return true; }
    virtual bool    CanNormalize() const { return false; }
    virtual void    SetIgnoreICCProfile(bool) {}

    // Null: it has none. Pictures keep their proportions, in the middle of a bitmap of the size that was
    // asked for; own metafiles answer a smaller bitmap. Windows metafiles fill the size: ask for their
    // proportions.
    virtual Kernel::CPtr<CLtBitmap> GetPreview(const CSize&, bool /*allowTransparent*/) { return nullptr; }
    static Kernel::CPtr<CLtBitmap>  GetSystemThumbnail(const CString& path); // 256 x 256; null: no picture

    // Linking and embedding

    bool IsEmbedded() const { return embedded; }
    bool IsLinked() const { return !embedded; }
    bool GetEmbedding() const { return embedded; }
    bool SetEmbedding(bool value) { return embedded.exchange(value); } // answers the previous value
    bool GetStreamed() const { return streamed; }                      // its bytes are a reduced copy

    virtual bool Create(Bytes file, tagImportInfo*);
    virtual bool Create(const TCFileName&, bool embed, tagImportInfo*);
    virtual bool EmbedFile(const TCFileName&, tagImportInfo*);
    virtual bool LinkFile(const TCFileName&); // loads nothing; false: the file is not there

    // These read the file again. When that fails, an embedded resource keeps its bytes.
    virtual bool UpdateLinked();
    virtual bool ConvertToEmbedded();
    bool         NeedUpdate() const;

    CTime GetLastModifiedTime() const { return lastModified; }
    void  SetModifiedTime(const CTime&);
    void  UpdateLastModifiedTime();

    // Its file. Only a regular file counts as being there.

    const TCFileName& GetFileName() const { return fileName; }
    const TCFileName& GetOriginalPath() const { return originalPath; }
    void              SetFileName(const CString&);
    void              UpdateFileName(const CString&); // the original path stays
    void              SetRelativePath(const CString& path) { relativePath = path; }
    CString           GetRelativePath() const; // from the manager's document path
    TCFileName        GetResolvedRelativePath(const CString& base = {}) const; // the stored one; base: a file
    virtual CString   GetPreferredFileExtension() const;
    bool              IsReadOnly() const { return !fileName.IsWriteable(); }
    void              SetDeleteFileOnDestruct(bool value) { deleteFileOnDestruct = value; }

    bool ValidateLink(const TCFileName&) const; // it is there, or the relative path leads to a file
    bool ValidateLink(bool evenIfEmbedded) const;

    // A moved file is sought beside the document, in the search folder, in the wizards' folders and by the
    // manager, whose find becomes the search folder. Empty: not found.
    TCFileName   GetVerifiedFilePath() const;
    CString      LocateResourcePath(TCFileName& searchFolder, bool ask) const;
    virtual bool LocateResource(TCFileName& searchFolder, bool ask); // and loads it

    static bool LocateInWizardImages(TCFileName&);
    static void GetWizardImagesDirectoryList(const CString& key, CStringArray* names, CStringArray* folders);
    static void GetWizardImagesDirectoryList(const TCRegistry*, const CString& key, CStringArray* names,
                                             CStringArray* folders);

    // The bytes of the file. Blocks are shared, and not to be changed. A name is an extension, at need the
    // file name's; without a cloakroom the manager's serves.

    virtual bool   HasOriginal() const { return bool(original); }
    virtual size_t GetDataSize() const;
    RawData        GetResourceData() const; // a linked resource without bytes reads its file
    static RawData LoadResourceData(const TCFileName&);
    DWORD          GetChecksum() const;

    bool SetResourceData(const RawData&, const CString& name = {}, TCCloakroom* = nullptr);
    bool SetResourceData(Kernel::ITicket*, const CString& name = {});
    bool EmbedOriginal(); // both only store bytes: a linked resource stays linked
    bool EmbedOriginal(Bytes, const CString& name = {});

    virtual bool    ValidateEmbedded() const;
    bool            RepairEmbedded(); // from its file
    virtual RawData GetReencodeData(const GUID& /*format*/) const { return nullptr; }
    virtual bool    ConvertFormat(const GUID&);

    // A failure for which no exception object is given is shown to the user.
    virtual bool CopyResourceTo(const CString& destination, CFileException* sourceError = nullptr,
                                CFileException* destinationError = nullptr) const;

    // Loading

    bool GetDelayLoad() const { return delayLoad; }
    void SetDelayLoad(bool value) { delayLoad = value; }
    bool IsAllocated() const { return allocated; }
    bool SetAllocated(bool value) { return allocated.exchange(value); } // answers the previous value
    void Lock() { ++lockCount; }
    void Free() { --lockCount; }

    bool         DelayLoad(tagImportInfo* = nullptr);  // unless it is loaded: from its bytes, else its link
    bool         LoadLinked(tagImportInfo* = nullptr); // follows a moved file, and never asks
    virtual bool LoadResource(tagImportInfo*);         // from the file
    virtual bool FreeResource();                       // the content, and the bytes too
    virtual void Unload() {}                           // the content
    virtual bool LoadFilterErrorHandler() const { return true; } // false: it cannot do without a filter
    void         PostPrintTidyUp() {}

    // Keywords and camera data. IPTC and EXIF are read from the file; an EXIF tag is a key, a tab and a
    // value.

    bool         SupportsXmpTags() const;
    bool         CanEditXmpTags() const { return SupportsXmpTags() && (embedded || !IsReadOnly()); }
    CStringArray GetXmpTags() const;
    bool         SetXmpTags(const CStringArray&);
    bool         SupportsIptcTags() const { return IsLinked(); }
    bool         SupportsExifTags() const { return IsLinked(); }
    CStringArray GetIptcKeywordTags() const;
    CStringArray GetExifTags() const;

    // Documents. The session's modes and paths say which linked files go along, and where to.

    void        Serialize(CArchive&) override;
    bool        GetProperties(IClassProperty*) const override;
    bool        SetProperties(IClassProperty*) override;
    const char* GetFork() const override { return "resources"; }

protected:
    using Source = std::variant<Bytes, CString>; // a file, or its name

    virtual bool LoadResourceFromBuffer(Bytes, tagImportInfo*);
    virtual bool LoadEmbedded(tagImportInfo*); // from the stored bytes, which stay when it fails

    // Asked after a load. False: the bytes of an embedded file are to be stored. A kind that saves its
    // content itself answers true, or the file's would take its place when the document is opened.
    virtual bool HasKeptFile() const { return HasOriginal() || ValidateEmbedded(); }

    // For the log: why a file that is there is not read. Empty: its content tells.
    virtual std::string WhyOtherKind() const;

    virtual RawData GetStreamedCopy() const { return nullptr; } // a quarter as wide and high; null: none
    virtual RawData GetOwnFile() const { return original.GetBlock(); } // the file that was embedded

    // The common part of an archive, for a kind that chooses the bytes and adds a remark of 7 bits. Readers
    // that do not know the remark pass over it.
    void    Serialize(CArchive&, const RawData& bytes, BYTE& remark);
    RawData GetArchivedBytes() const; // null: none. Throws when its ticket has lost them.

    void         FreeOriginal() { original.Clear(); }
    bool         ReadOriginal(IClassProperty*, const char* attribute); // whatever can be read of it
    TCCloakroom* GetCloakroom() const { return manager ? manager->GetCloakroom().get() : nullptr; }
    void         SetFormat(const GUID&); // and the import filter with it

    bool EmbedVerifiedFile(); // its bytes, wherever it has moved

    // The file's clipping path counts where the host has given no area.
    void TakeFileArea(const T2DPolyDblCurve*);
    void TransformClipArea(const T2DLtGeneral&);

    // The halves of CopyResourceTo, which report their failures. No bytes to write is one.
    RawData     GetBytesToCopy(CFileException*) const;
    static bool WriteCopy(const RawData&, const CString& destination, CFileException*);

    // In RGB. Bytes need their format.
    static Kernel::CPtr<CLtBitmap> MakePreview(const Source&, CSize, tagImportInfo, const GUID& format = {});

    // For const operations: loading changes nothing that the resource stands for.
    bool PerformDelayedLoad(tagImportInfo* info = nullptr) const {
        return const_cast<DocResource*>(this)->DelayLoad(info);
    }

    // Held while it loads, but never across a question to the host
    mutable TCCriticalSection loadLock;

    // One that has ended is the present filter of its format, for a host may make its filters anew.
    class ImportFilter {
    public:
        ImportFilter& operator=(Filter*);
                      operator Filter*() const;
        Filter*       operator->() const { return *this; }

    private:
        Kernel::Living<Filter> filter;
        GUID                   itsFormat;
    };

    Kernel::Living<CGDIResourceManager> manager; // hosts ask GetManager()
    ImportFilter                        importFilter;
    GUID                                format;
    StoredBytes                         original;
    TCFileName                          fileName, relativePath, originalPath;
    CTime                               lastModified;

    std::atomic<bool> embedded = true, delayLoad = true, allocated = false;
    std::atomic<int>  lockCount = 0;
    bool              streamed  = false;
    CSize             areaSize; // in pixels, of the picture that the clip area is for. Empty: the present one

private:
    void       StartAnew(bool embed);
    TCFileName CopyFileName() const; // while another thread may be following the file
    bool       IsCopy(const TCFileName&) const;
    void       TakeFile(const TCFileName&, bool embed);
    void       FollowFile(const CString& found);
    bool       LoadWhole(tagImportInfo*);
    bool       ReadFileAgain(bool embed);
    bool       LoadFromLink(tagImportInfo*, TCRecursiveLock&);
    RawData    GetTaggedFile() const;

    bool    IsOfTheLibrary() const;
    bool    MayPackLink() const;
    CString Distribute(const CString& folder) const;
    bool    WriteData(IClassProperty*) const;
    bool    Unpack(const CString& folder);

    // A load may change the area while the host draws through the one before.
    void ReplaceClipArea(Kernel::CPtr<const T2DPolyDblCurve>);

    Kernel::CPtr<const T2DPolyDblCurve>              clipArea;
    std::vector<Kernel::CPtr<const T2DPolyDblCurve>> replacedAreas; // since the last SetClipArea

    std::atomic<uint64_t> versionRead = 0; // of the linked file, from before it was read; 0: not known

    bool areaIsOfFile         = false; // and changes with it
    bool linkedWithData       = false; // a link that came with its bytes, and is saved so again
    bool namedByDocument      = false; // not by the host: it may be any file of the user's
    bool deleteFileOnDestruct = false;
};

// The resource lasts as long as the archive, unless the caller holds it by a CPtr.
CArchive& operator>>(CArchive&, DocResource*&);

} // namespace TovixGDI
