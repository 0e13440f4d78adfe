#pragma once

#include "platform/common/Memory.h"
#include "src/attributes/Pictures.h"
#include "src/resources/DocResource.h"
#include "src/resources/ICCProfiles.h"

namespace TovixGDI {

class CExportCacheData;

// A raster picture of a document. It is decoded at its first use, at a level: n halves each side n times, 0
// to 5, and -1 is none yet. When memory is short it goes to a coarser level, or lets go of its pixels.
//
// Any number of threads may draw it and change its level; all other changes are for one thread, while nobody
// draws. Its bitmap is replaced and never changed, so one that was handed out stays good.
class BitmapResource : public DocResource, public IPictureResource, public MemoryManager::IDisposable {
    TOVIX_CLASS(BitmapResource)

public:
    using Bitmap = Kernel::CPtr<CBitmap>;
    using Order  = Kernel::ColourOrder::Type;

    static constexpr Order unknownOrder  = Order(6);
    static constexpr int   coarsestLevel = 5;

    // For the host to set before it draws. The micro cache is a thumbnail that stands in for an unloaded
    // picture; the sub-sampled one is level 5 of a large picture whose filter cannot decode so.
    static bool  s_bSupportMicroCache; // only with it does the memory manager unload pictures
    static bool  s_bSupportSubsampledCache;
    static bool  s_bPersistSubsampledCache;
    static bool  s_bSubsampleWithoutCloakroom; // caches may lie in memory
    static bool  s_bSubsampleOnFirstDispose;   // pictures are reduced before any is unloaded
    static bool  s_bSupportDiskBackstore;      // a dispose moves embedded bytes to the disk
    static int   s_nMicrosampleMinimumSize, s_nMicrosampleTargetSize, s_nSubsampleMinimumSize;
    static CSize s_szImportOptimum;

    // attach: to the memory manager, which may call on any thread. So a derived class attaches at the end of
    // its own constructor, and detaches first thing in its destructor.
    explicit BitmapResource(CGDIResourceManager* = nullptr, bool attach = true);
    BitmapResource(CGDIResourceManager*, CBitmap*, const RawData& file, const RawData& profile, bool attach);
    BitmapResource(const BitmapResource&);
    ~BitmapResource() override;

    // Copies share the bitmap too, but for a deep one.
    BitmapResource&           operator=(const DocResource&) override;
    virtual BitmapResource&   operator=(const BitmapResource&);
    Kernel::CPtr<DocResource> DeepClone() const override;

    void AttachToManager(CGDIResourceManager*) override;

    // Creating

    bool Create(Bytes file, tagImportInfo*) override;
    bool Create(const TCFileName&, bool embed, tagImportInfo*) override;
    bool EmbedFile(const TCFileName&, tagImportInfo*) override;
    bool LinkFile(const TCFileName&) override;
    bool UpdateLinked() override;
    bool ConvertToEmbedded() override;
    bool Load(int id, const char* type, const CString& name, HINSTANCE = nullptr); // built into a module

    // The bitmap is shared from now on: it comes from MakePtr or new, never a local. Stowing encodes it as
    // the resource's bytes, and loses nothing: in its container format if that can hold it so, and without
    // one as HD Photo.
    void Attach(CBitmap*, bool stow);
    void Attach(CBitmap*, const TCFileName&, bool embedded);
    void SetFrom(CBitmap*, int level);
    bool StowEmbedded(TCCloakroom* = nullptr);
    bool CheckOriginalRequired() const;

    // The picture, at the level that it has. Null: it cannot be loaded. Unless the full one is asked for, the
    // micro cache will do. The const forms load at the default info's level, the others at the resource's.
    // Documents keep its file: what is changed in the bitmap itself is lost, unless it is attached and stowed
    // afterwards.

    Kernel::CPtr<const CBitmap>         GetBitmap(bool full) const override;
    virtual Bitmap                      GetBitmap(bool full);
    Kernel::CPtr<const CBitmap>         GetFullBitmap() const override; // reduced only if it cannot be had
    virtual Kernel::CPtr<const CBitmap> GetOverallBitmap() const { return BitmapResource::GetBitmap(true); }
    virtual Bitmap                      GetOverallBitmap() { return BitmapResource::GetBitmap(true); }
    Kernel::CPtr<const CLtBitmap>       GetLtBitmap() const; // null also for another class
    Kernel::CPtr<CLtBitmap>             GetLtBitmap();

    void                    SetDisplayBitmap(int mode, int depth); // depth 0: 24, or 32 with transparency
    Kernel::CPtr<CLtBitmap> GetDisplayBitmap();

    // Between these the bitmap is neither replaced nor disposed of, and only this thread can load it. So draw
    // no recorded page meanwhile: its threads could wait for ever.
    void LockBitmap() const;
    void UnlockBitmap() const;

    // For a resource of several pictures
    virtual int  GenerateBitmapSelectionIndex() const { return -1; }
    virtual void SetBitmapSelectionIndex(int) const {}

    bool LoadResource(tagImportInfo*) override;
    bool LoadFromExportCache(const CExportCacheData*);
    bool FreeResource() override;
    void Unload() override; // a picture that is its only copy is stowed first, or stays
    void Unload(bool resetLevel, bool useMicroCache);

    // Facts that need the picture loaded

    virtual CSize GetSize() const; // at its level; 1 x 1 without a picture
    Order         GetColourOrder() const;
    DWORD         GetBitmapChecksum() const;

    // Facts that at most read the head of the file. Sizes are those of the turned picture. DescribeColour and
    // DescribeSize are empty while it is not loaded; GetOriginalSize and GetImageInfo answer always.

    const TCFileName& GetFileName() const override { return fileName; }
    bool              GetImageInfo(ImageInfo&) const;
    CSize             GetOriginalSize() const override;
    virtual CSize     GetOriginalRes() const;
    bool              GetBitmapSizePix(CSize*) const;
    size_t            GetDataSize() const override;
    CString           GetPreferredFileExtension() const override;
    bool              HasExifRotation() const;
    bool ShowsFileUnchanged() const; // neither turned nor converted, as any other program would show it
    virtual bool HasICCProfile() const;

    Type    GetType() const override;
    CString DescribeType() const override;
    CString DescribeExtended() const override;
    CString DescribeColour() const override;
    CString DescribeSize() const override;
    CString DescribeICCProfile() const override;
    CString DescribeNormalization() const override;
    bool    IsNormalized() const override { return !ignoreProfile; }
    bool    CanNormalize() const override { return true; }

    Kernel::CPtr<CLtBitmap>             GetPreview(const CSize&, bool allowTransparent) override;
    static Kernel::CPtr<CLtBitmap>      GetPreview(const CString& path, const CSize&, bool allowTransparent);
    static Kernel::CPtr<BitmapResource> GetSystemThumbnailResource(const CString& path);

    // How it is decoded. The first three count from the next decode on.

    void SetIgnoreICCProfile(bool) override;
    void SetIsInvertCmykJpegs(bool value) { invertCmykJpegs = value; }
    void SetImageTypeRGB() { imageType = RgbImage; }
    bool GetIgnoreICCProfile() const { return ignoreProfile; }
    void ExifRotateLeft() { Turn(false); }
    void ExifRotateRight() { Turn(true); }

    // Levels. force: also while it has none. lockLevel: counts a level lock, which the caller gives back. One
    // lock keeps the memory manager away, and two refuse every change. When the picture cannot be had at
    // the new level, picture and level stay. Without reload, drawing decodes the full picture after all.

    int  GetSubSamplingIndex() const { return level; }
    void SetSubSamplingIndex(int level, bool reload, bool force, bool lockLevel);
    // The coarsest that covers the target, but none beyond SetLowResSubSamplingIndex of the resolution
    // manager, which is 0 at first. -1: no size. It loads the picture.
    int GetNearestSubsampledIndex(const CSize& target);
    int GetImportOptimumSubsampledIndex();
    int ReloadLoadSubSampled(); // both decode at its level, and answer 0 for success
    int ReloadLoadEmbeddedSubSampled();

    void IncrementSubSampleLevelLock() { ++levelLocks; }
    void DecrementSubSampleLevelLock();
    bool SubSampleLevelLocked(int moreThan) const { return levelLocks > moreThan; }
    void SetSubSampleFunctionLocked(bool value) { functionLocked = value; }
    bool GetSubSampleFunctionLocked() const { return functionLocked || users > 0; }

    // For the memory manager

    bool   CanDispose(bool force) const override;
    void   Dispose(bool force) override;
    size_t Measure() const override;
    DWORD  GetChecksum() const override { return DocResource::GetChecksum(); }

    // Other bytes for the picture, always made from level 0. On failure nothing changes.

    void    SetAlpha(CBitmap*);            // of its full size; black and white turn grey: take GetBitmap then
    void    EnsureFitsInto(long bytes);    // for HD Photo
    bool    EnsureSafeFormat(const GUID&); // true: it had none of the six common ones, and has this now
    bool    EnsureSubSampleFormat(bool force);
    RawData GetReencodeData(const GUID& format) const override;
    bool    ConvertFormat(const GUID&) override;

    virtual bool ConvertResourceTo(const CString& path, const GUID& format, int compression) const;
    // The file as it came, even if the picture has been turned since; ConvertResourceTo writes what shows.
    bool CopyResourceTo(const CString& destination, CFileException* sourceError = nullptr,
                        CFileException* destinationError = nullptr) const override;

    // Documents. Reading a tree decodes nothing.

    void         Serialize(CArchive&) override;
    bool         GetProperties(IClassProperty*) const override;
    bool         SetProperties(IClassProperty*) override;
    virtual bool SetAnimatedGIFProperties(IClassProperty*);

protected:
    enum ImageType : int { UnknownImage, GreyImage, GreyAlphaImage, RgbImage, CmykImage, CmykAlphaImage };

    using Rotation = TovixIMG::Orientation;

    // While one of these lives the memory manager leaves the resource alone; a Change holds the load lock
    // too.
    struct Use {
        explicit Use(const BitmapResource& used) : resource(used) { ++resource.users; }
        Use(const Use&) = delete;
        ~Use() { --resource.users; }

        const BitmapResource& resource;
    };

    struct Change : TCRecursiveLock, Use {
        explicit Change(const BitmapResource& changed) : TCRecursiveLock(changed.loadLock), Use(changed) {}
    };

    void Init();
    void Register();   // with the memory manager
    void ForgetFile(); // all that it had learnt of a file which is no longer the one

    // Likewise, before that file is read. If it is the same one, the next load scales the clip area to it.
    void ForgetFile(const TCFileName& next);

    bool         LoadResourceFromBuffer(Bytes, tagImportInfo*) override;
    bool         LoadEmbedded(tagImportInfo*) override;
    bool         HasKeptFile() const override { return true; } // or the pixels, where no more is possible
    virtual bool LoadBitmapFromBuffer(Bytes, tagImportInfo*);

    RawData GetStreamedCopy() const override;
    RawData GetOwnFile() const override { return ownFile ? ownFile.GetBlock() : original.GetBlock(); }
    RawData GetICCProfileData() const { return profile ? profile->GetData() : nullptr; }
    void    CacheVitalInfo(const tagImportInfo*, const CBitmap*);
    void    ScaleClipArea(CSize from); // to the original size

    // The steps of every load, under a Change
    tagImportInfo MakeImportInfo(const tagImportInfo* wishes) const;
    Bitmap        Decode(const Source&, tagImportInfo&) const; // by its own filter, then by all
    void          Install(const Bitmap&, const tagImportInfo&);
    void          Install(const Bitmap&, int level);
    bool          FinishLoad(bool loaded); // makes the caches, or lets go of the pixels

    Bitmap GetHeld() const;
    void   Hold(Bitmap, int level);

    void CreateMicroCache(bool force);
    void CreateSubsampledCache(bool force);
    bool LoadMicroCache();
    bool LoadSubsampledCache();
    void DisposeMicroCache() { microCache.Clear(); }
    bool GetSubsampledCache(IClassProperty*) const;
    bool GetMicroCache(IClassProperty*) const;
    bool SetSubsampledCache(IClassProperty*);
    bool SetMicroCache(IClassProperty*);

private:
    // The picture at level 0, and what a new file must know of its colours
    struct FullPicture {
        Bitmap  bitmap;
        bool    converted = false;     // to the working profile
        RawData ownProfile;            // which is this; else that of the file it came from
        bool    hasNewColours = false; // the file has others than the bitmap
    };

    // What archives say of a picture beside its bytes: the turn, and these
    enum Remark : BYTE { TurnMask = 0x0F, IgnoresProfile = 0x10, IsReduced = 0x20 };

    struct ArchivedFile {
        RawData bytes;
        GUID    format;
        bool    isAsShown = false; // its colours are not to be converted
        BYTE    remark    = 0;
    };

    static constexpr const char16_t* cacheExtension = u"wdp";

    static int  GetLowLevel();
    static bool UnloadsFor(bool force);

    void   OnCreate(const tagImportInfo*);
    void   Adopt(const Bitmap&, bool stow);
    Bitmap GetPicture(bool full, bool atOwnLevel);
    Bitmap GetLoaded() const;
    CSize  GetFact(CSize&) const;
    void   Turn(bool clockwise);
    bool   Convert(const GUID& format, int compression, int targetSize, size_t most);

    // All the rest is called under the load lock.

    bool   Probe(const Source&, ImageInfo&) const;
    bool   Probe(ImageInfo&) const;
    void   MakeRoom(const Source&, int halvings) const;
    Bitmap Decode(tagImportInfo&) const;
    bool   KeepFile(const Source&, const tagImportInfo&);
    bool   Reload(const Source&, int level);
    bool   GoToLevel(int);
    bool   CanReload() const;
    bool   IsDisposable() const;
    void   ReleaseFullBitmap();
    void   StoreCache(StoredBytes&, CSize, ResampleOption::Type, int compression);

    bool IsOnlyCopy() const; // embedded, with pixels and without bytes
    bool KeepOnlyCopy();     // false: the pixels must stay
    void ReleasePixels(int level);
    bool DropPixels(bool resetLevel);

    FullPicture Describe(const Bitmap&, bool converted) const;
    FullPicture GetFullPicture() const;
    FullPicture DecodeUnconverted(bool turned) const;
    bool        Stow(const FullPicture&, GUID format, TCCloakroom*);
    bool        TakeEncoded(const RawData&, const GUID& format, const FullPicture&, TCCloakroom*);
    void        OnNewBytes(const FullPicture&);
    HPROFILE    GetWorkingRGB() const;
    RawData     Encode(FullPicture&, const GUID& format, int compression, int targetSize = 0) const;
    RawData     Reencode(const GUID& format, FullPicture&) const;

    ArchivedFile GetArchivedFile() const;
    void         ReadRemark(BYTE);
    void         SerializeFile(CArchive&, ArchivedFile&);
    void         ReadBitmapObject(CArchive&, int version);

    // Changed under both locks, so read under either. The second is only ever held to copy the pointer.
    // Beside a reduced one stands the full one for as long as output needs it, or the memory suffices.
    Bitmap             bitmap, fullBitmap;
    mutable std::mutex bitmapLock;
    std::atomic<int>   level = -1;

    std::atomic<int>         levelLocks     = 0;
    mutable std::atomic<int> users          = 0;
    std::atomic<bool>        functionLocked = false;

    bool                               ignoreProfile = false, invertCmykJpegs = true;
    std::optional<Rotation>            rotation; // in place of the file's own
    ICCProfileLibrary::Profile         profile;  // likewise
    std::shared_ptr<DefaultImportInfo> filterSettings;
    bool                               mayAsk = false; // the user, once: it was placed, embedded or updated

    int             imageType   = UnknownImage;
    Order           colourOrder = unknownOrder;
    bool            converted   = false; // the bitmap's colours are not the file's
    mutable CSize   originalSize, originalRes;
    mutable CString profileName;
    mutable DWORD   bitmapChecksum = 0;

    StoredBytes microCache, subsampledCache;
    StoredBytes ownFile; // of an embedded picture whose bytes are in another format, like a plan's

    Kernel::CPtr<CLtBitmap> displayBitmap;
    bool                    displayRequested = false;
    int                     displayMode = 0, displayDepth = 0;
};

CArchive& operator>>(CArchive&, BitmapResource*&);

} // namespace TovixGDI
