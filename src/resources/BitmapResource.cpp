#include "src/resources/BitmapResource.h"

#include "platform/base/Verify.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/colour/ColourChain.h"
#include "src/filters/Refusal.h"
#include "src/pixelops/ReducedCopies.h"
#include "src/resources/Formats.h"

#include <algorithm>

// BitmapResource: copies, creating, and the way to its picture

namespace TovixGDI {

using Kernel::CPtr;

TOVIX_CLASS_IMPL(BitmapResource, &DocResource::classInfo, 1)

bool  BitmapResource::s_bSupportMicroCache         = false;
bool  BitmapResource::s_bSupportSubsampledCache    = false;
bool  BitmapResource::s_bPersistSubsampledCache    = false;
bool  BitmapResource::s_bSubsampleWithoutCloakroom = true;
bool  BitmapResource::s_bSubsampleOnFirstDispose   = true;
bool  BitmapResource::s_bSupportDiskBackstore      = true;
int   BitmapResource::s_nMicrosampleMinimumSize    = 128;
int   BitmapResource::s_nMicrosampleTargetSize     = 64;
int   BitmapResource::s_nSubsampleMinimumSize      = 2048;
CSize BitmapResource::s_szImportOptimum(512, 384);

BitmapResource::BitmapResource(CGDIResourceManager* owner, bool attach) : DocResource(owner) {
    if (attach)
        Register();
}

BitmapResource::BitmapResource(CGDIResourceManager* owner, CBitmap* picture, const RawData& file,
                               const RawData& profileData, bool attach)
    : DocResource(owner), profile(ICCProfileLibrary::GetInstance().Make(profileData)) {
    Adopt(picture, !file);
    if (file)
        (void)TC_VERIFY(SetResourceData(file));
    if (attach)
        Register();
}

BitmapResource::BitmapResource(const BitmapResource& other) : BitmapResource(nullptr, false) {
    BitmapResource::operator=(other);
}

BitmapResource::~BitmapResource() { MemoryManager::GetInstance().Detach(this); }

void BitmapResource::Register() { MemoryManager::GetInstance().Attach(this); }

void BitmapResource::Init() {
    const Change change(*this);
    ignoreProfile = displayRequested = functionLocked = false;
    invertCmykJpegs                                   = true;
    displayMode = displayDepth = bitmapChecksum = levelLocks = 0;
    importFilter                                             = nullptr;
    level                                                    = -1;
    originalSize = originalRes = {};
    imageType                  = UnknownImage;
    colourOrder                = unknownOrder;
    filterSettings.reset();
    rotation.reset();
}

BitmapResource& BitmapResource::operator=(const DocResource& other) {
    if (const auto* const same = dynamic_cast<const BitmapResource*>(&other))
        return *this = *same;
    const Change change(*this);
    DocResource::operator=(other);
    ForgetFile();
    ReleasePixels(-1);
    return *this;
}

BitmapResource& BitmapResource::operator=(const BitmapResource& other) {
    if (this == &other)
        return *this;
    const std::scoped_lock locks(loadLock, other.loadLock);
    const Use              use(*this);
    DocResource::          operator=(other);
    Hold(other.bitmap, other.level);
    ignoreProfile    = other.ignoreProfile;
    invertCmykJpegs  = other.invertCmykJpegs;
    rotation         = other.rotation;
    profile          = other.profile;
    imageType        = other.imageType;
    colourOrder      = other.colourOrder;
    converted        = other.converted;
    originalSize     = other.originalSize;
    originalRes      = other.originalRes;
    profileName      = other.profileName;
    microCache       = other.microCache;
    subsampledCache  = other.subsampledCache;
    ownFile          = other.ownFile;
    filterSettings   = other.filterSettings;
    mayAsk           = other.mayAsk;
    displayRequested = other.displayRequested;
    displayMode      = other.displayMode;
    displayDepth     = other.displayDepth;
    Register();
    return *this;
}

CPtr<DocResource> BitmapResource::DeepClone() const {
    const auto clone = boost::static_pointer_cast<BitmapResource>(Clone());
    if (clone) {
        const Change change(*clone);
        if (const Bitmap copy = clone->bitmap ? clone->bitmap->Clone() : nullptr) {
            NoteLastingPixels(copy->GetView());
            clone->Hold(copy, clone->level);
        }
    }
    return clone;
}

void BitmapResource::AttachToManager(CGDIResourceManager* newManager) {
    const Change change(*this);
    const bool   isMoved = manager.HasEnded() || manager != newManager;
    DocResource::AttachToManager(newManager);

    // What it has decoded is in the colours of another document, or in none's.
    if (KeepOnlyCopy() && isMoved && CanReload() && (converted || (manager && manager->GetColourManager()))) {
        microCache.Clear();
        subsampledCache.Clear();
        ReleasePixels(level);
    }
    microCache.MoveTo(GetCloakroom(), cacheExtension);
    subsampledCache.MoveTo(GetCloakroom(), cacheExtension);
    ownFile.MoveTo(GetCloakroom(), fileName.GetExt());
}

// ---- Creating

void BitmapResource::OnCreate(const tagImportInfo* info) {
    const tagImportInfo given(info);
    ignoreProfile   = given.GetIgnoreICCProfile();
    invertCmykJpegs = given.IsInvertCmykJpegs();
    profile         = ICCProfileLibrary::GetInstance().Make(given.GetICCProfileData(nullptr));
}

void BitmapResource::ForgetFile() {
    if (std::exchange(colourOrder, unknownOrder) != unknownOrder) // else the type is the host's word
        imageType = UnknownImage;
    originalSize = originalRes = {};
    profileName.clear();
    microCache.Clear();
    subsampledCache.Clear();
}

void BitmapResource::ForgetFile(const TCFileName& next) {
    const Change change(*this);
    if (GetClipArea() && !areaSize.cx && CString(next) == CString(fileName))
        areaSize = originalSize;
    ForgetFile();
}

bool BitmapResource::Create(Bytes file, tagImportInfo* info) {
    const Change change(*this);
    OnCreate(info);
    ForgetFile();
    areaSize = {};
    return DocResource::Create(file, info);
}

bool BitmapResource::Create(const TCFileName& file, bool embed, tagImportInfo* info) {
    const Change change(*this);
    if (!importFilter)
        SetImportFilter(FindImportFilter(file.GetExt()));
    OnCreate(info);
    return DocResource::Create(file, embed, info);
}

bool BitmapResource::EmbedFile(const TCFileName& file, tagImportInfo* info) {
    const Change change(*this);
    ForgetFile(file);
    mayAsk = true;
    return DocResource::EmbedFile(file, info);
}

bool BitmapResource::LinkFile(const TCFileName& file) {
    const Change change(*this);
    ForgetFile(file);
    const Filter* const filter = importFilter ? GetImportFilter() : FindImportFilter(file.GetExt());
    mayAsk = filter && filter->IsVector(); // whose settings only the first load can ask for
    return DocResource::LinkFile(file);
}

bool BitmapResource::UpdateLinked() {
    const Change change(*this);
    ForgetFile(fileName);
    mayAsk = true;
    return DocResource::UpdateLinked();
}

bool BitmapResource::ConvertToEmbedded() {
    const Use            use(*this);
    const PictureRequest request;
    return EmbedVerifiedFile() || request.RefuseContent(fileName, WhyOtherKind());
}

bool BitmapResource::Load(int id, const char* type, const CString& name, HINSTANCE module) {
    const Change change(*this);
    const Bytes  file = FindResource(module, id, type);
    if (file.empty())
        return false;
    FreeResource();
    ForgetFile();
    areaSize     = {};
    embedded     = true;
    lastModified = 0;
    SetFileName(name);
    SetImportFilter(FindImportFilter(FromUtf8(type)));
    tagImportInfo full;
    return EmbedOriginal(file) && TC_VERIFY(LoadEmbedded(&full));
}

void BitmapResource::Adopt(const Bitmap& picture, bool stow) {
    if (!picture)
        return;
    const Change change(*this);
    BitmapResource::FreeResource();
    ForgetFile();
    areaSize = {};
    NoteWritablePixels(picture->GetView());
    Hold(picture, 0);
    SetFormat(picture->GetContainerFormat());
    if (const auto* const inks = dynamic_cast<const CCMYKBitmap*>(picture.get()))
        invertCmykJpegs = inks->IsInvertJpegs();
    if (picture->GetProfile()) // not that of the pixels before
        profile = nullptr;
    delayLoad = streamed = converted = false;
    allocated = embedded = true;
    CacheVitalInfo(nullptr, picture.get());
    if (stow)
        StowEmbedded();
}

void BitmapResource::Attach(CBitmap* picture, bool stow) {
    if (!picture)
        return;
    const Bitmap kept = picture;
    if (kept->IsSubSampled() && kept == GetHeld())
        TCTraceError("A photograph was replaced by a smaller copy of itself: change it at level 0");
    const Change change(*this);
    FreeResource();
    Adopt(kept, stow);
    Register();
}

void BitmapResource::Attach(CBitmap* picture, const TCFileName& file, bool embed) {
    const Change change(*this);
    Attach(picture, true);
    SetFileName(file);
    embedded = embed;
}

void BitmapResource::SetFrom(CBitmap* picture, int itsLevel) {
    const Change change(*this);
    if (picture)
        NoteWritablePixels(picture->GetView());
    Hold(picture, itsLevel);
}

bool BitmapResource::CheckOriginalRequired() const {
    const Bitmap held = GetHeld();
    if (held && !CanKeepFile(held->GetContainerFormat()))
        return false;
    return GetCloakroom() || (held && held->CheckOriginalRequired());
}

// ---- The picture

BitmapResource::Bitmap BitmapResource::GetHeld() const {
    const std::lock_guard lock(bitmapLock);
    return bitmap;
}

void BitmapResource::Hold(Bitmap picture, int itsLevel) {
    bitmapChecksum = 0;
    displayBitmap  = nullptr;
    Bitmap                full;
    const std::lock_guard lock(bitmapLock);
    bitmap.swap(picture); // the old ones go after the lock
    fullBitmap.swap(full);
    level = std::clamp(itsLevel, -1, coarsestLevel);
}

BitmapResource::Bitmap BitmapResource::GetPicture(bool full, bool atOwnLevel) {
    {
        const std::lock_guard lock(bitmapLock);
        if (bitmap && (!full || (!delayLoad && level != -1)))
            return bitmap;
    }

    const Use     use(*this); // so that what is loaded is still there to be answered
    tagImportInfo wishes(m_pDefaultInfo);
    {
        const TCRecursiveLock lock(loadLock);
        if (!full && !bitmap)
            LoadMicroCache();
        if (bitmap && (!full || (!delayLoad && level != -1) || IsOnlyCopy()))
            return bitmap;
        ReleasePixels(level);
        if (atOwnLevel && level != -1)
            wishes.SetSubsamplingIndex(level);
        else if (importFilter && importFilter->IsVector())
            wishes.SetSubsamplingIndex(0);
    }
    return DelayLoad(&wishes) ? GetHeld() : nullptr;
}

Kernel::CPtr<const CBitmap> BitmapResource::GetFullBitmap() const {
    const Use  use(*this);
    const auto held = GetBitmap(true);
    if (!held || !held->IsSubSampled())
        return held;
    const Change change(*this);
    if (!fullBitmap) {
        const Bitmap          full = GetFullPicture().bitmap;
        const std::lock_guard lock(bitmapLock);
        const_cast<BitmapResource*>(this)->fullBitmap = full;
    }
    return fullBitmap ? fullBitmap : held;
}

BitmapResource::Bitmap BitmapResource::GetLoaded() const {
    const Use use(*this);
    PerformDelayedLoad();
    return GetHeld();
}

CPtr<const CBitmap> BitmapResource::GetBitmap(bool full) const {
    return const_cast<BitmapResource*>(this)->GetPicture(full, false);
}

BitmapResource::Bitmap BitmapResource::GetBitmap(bool full) {
    const Bitmap picture = GetPicture(full, true);
    if (picture)
        NoteWritablePixels(picture->GetView());
    return picture;
}

CPtr<const CLtBitmap> BitmapResource::GetLtBitmap() const {
    return boost::dynamic_pointer_cast<const CLtBitmap>(GetBitmap(true));
}

CPtr<CLtBitmap> BitmapResource::GetLtBitmap() {
    return boost::dynamic_pointer_cast<CLtBitmap>(GetBitmap(true));
}

void BitmapResource::SetDisplayBitmap(int mode, int depth) {
    const Change change(*this);
    displayRequested = true;
    displayMode      = mode;
    if (std::exchange(displayDepth, depth) != depth)
        displayBitmap = nullptr;
}

CPtr<CLtBitmap> BitmapResource::GetDisplayBitmap() {
    const Bitmap picture = GetBitmap(true);
    const Change change(*this);
    if (picture && displayRequested && !displayBitmap) {
        const int                 depth = displayDepth ? displayDepth : picture->IsTransparent() ? 32 : 24;
        const CPtr<const CBitmap> colours =
            picture->IsCMYK() ? CPtr<const CBitmap>(CopyInRGB(*picture, GetWorkingRGB())) : picture;
        if (const auto copy = Kernel::MakePtr<CLtBitmap>();
            copy->CreateFromBaseBitmap(colours.get()) && copy->SetColourDepth(depth))
            displayBitmap = copy;
    }
    return displayBitmap ? displayBitmap : boost::dynamic_pointer_cast<CLtBitmap>(picture);
}

// The load lock, which every replacement holds: a host that took the small one first could not load under it.
void BitmapResource::LockBitmap() const {
    loadLock.lock();
    ++users;
}

void BitmapResource::UnlockBitmap() const {
    --users;
    loadLock.unlock();
}

CSize BitmapResource::GetSize() const {
    const Bitmap picture = GetLoaded();
    return picture ? picture->Size() : CSize(1, 1);
}

BitmapResource::Order BitmapResource::GetColourOrder() const {
    TCRecursiveLock lock(loadLock);
    if (colourOrder == unknownOrder) {
        lock.unlock();
        GetLoaded();
        lock.lock();
    }
    return colourOrder;
}

DWORD BitmapResource::GetBitmapChecksum() const {
    const Use use(*this);
    GetLoaded();
    const TCRecursiveLock lock(loadLock);
    if (!bitmapChecksum && bitmap)
        bitmapChecksum = bitmap->GetChecksum();
    return bitmapChecksum;
}

void BitmapResource::SetIgnoreICCProfile(bool ignore) {
    const Change change(*this);
    microCache.Clear();
    if (std::exchange(ignoreProfile, ignore) != ignore) {
        subsampledCache.Clear();
        profileName.clear();
    }
}

} // namespace TovixGDI
