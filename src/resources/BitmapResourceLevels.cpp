#include "platform/base/Verify.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/objects/ClassProperty.h"
#include "src/bitmaps/Copies.h"
#include "src/filters/QuietLoad.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/Formats.h"
#include "src/resources/ResolutionManager.h"

#include <algorithm>

// BitmapResource: levels, the two caches, and its side of the memory manager

namespace TovixGDI {

using Bitmap = BitmapResource::Bitmap;

namespace {

CSize Halved(CSize size, int times) { return {std::max(size.cx >> times, 1), std::max(size.cy >> times, 1)}; }

Bitmap AsReduced(const Bitmap& copy, const CBitmap& picture) {
    if (copy) {
        copy->SetProfile(picture.GetProfile());
        copy->SetSubSampled(true);
        copy->SetContainerFormat(picture.GetContainerFormat());
        copy->SetDamagedFile(picture.GetDamagedFile());
        copy->SetResolution(picture.GetXResolution(), picture.GetYResolution());
    }
    return copy;
}

Bitmap Resized(const CBitmap& picture, CSize size, ResampleOption::Type option) try {
    return AsReduced(picture.CreateResizedClone(size.cx, size.cy, option), picture);
} catch (const std::bad_alloc&) {
    return nullptr;
}

bool IsMultiple(CSize size, int of) { return size.cx % of == 0 && size.cy % of == 0; }

bool HasPalette(const CBitmap& picture) { return TovixPixels::IsPalette(picture.GetIteratorType()); }

// Less than the picture takes, unless that has only a bit or two for a pixel
size_t GetHalvedSize(const CBitmap& picture, int times) {
    const TovixPixels::View plan = TovixIMG::PlanImport(TovixIMG::PictureOf(picture), {}, times).view;
    return size_t(plan.width) * plan.height * TovixPixels::Describe(plan.layout).bitsPerPixel / 8;
}

Bitmap DecodeCache(const StoredBytes& cache) {
    FilterManager* const filters = FilterManager::GetInstance();
    const auto           file    = cache.GetBlock();
    const Bitmap         picture =
        filters && file ? filters->Load(file->GetBytes(), FormatId::HdPhoto, false, 0) : nullptr;
    if (picture)
        picture->SetSubSampled(true);
    return picture;
}

void ReadCache(StoredBytes& cache, IClassProperty* node, const char* attribute) {
    if ((node->GetSession()->cloakroom || BitmapResource::s_bSubsampleWithoutCloakroom) &&
        cache.Read(node, attribute) && cache.IsDamaged())
        cache.Clear();
}

} // namespace

int BitmapResource::GetLowLevel() {
    return std::clamp(BitmapResourceResolutionManager::GetInstance().GetLowResSubSamplingIndex(), 0,
                      coarsestLevel);
}

void BitmapResource::DecrementSubSampleLevelLock() {
    for (int count = levelLocks; count > 0 && !levelLocks.compare_exchange_weak(count, count - 1);) {
    }
}

void BitmapResource::SetSubSamplingIndex(int wanted, bool reload, bool force, bool lockLevel) {
    const Change change(*this);
    wanted = std::clamp(wanted, -1, coarsestLevel);
    if (lockLevel)
        IncrementSubSampleLevelLock();
    if (SubSampleLevelLocked(1) || (!force && level == -1) || level == wanted)
        return;
    if (reload) {
        GoToLevel(wanted);
    } else {
        const std::lock_guard lock(bitmapLock);
        level = wanted;
    }
}

// A coarser level comes from the held picture. That needs neither the file nor the memory of a decode, just
// when memory is short. Where its filter can decode at levels, its pixels are means, as they are there.
bool BitmapResource::GoToLevel(int wanted) {
    if (!KeepOnlyCopy())
        return false;
    if (wanted == coarsestLevel && LoadSubsampledCache())
        return true;
    if (bitmap && !delayLoad && level != -1 && wanted > level && originalSize.cx > 0) {
        const CSize size = Halved(originalSize, wanted);
        const bool  byMeans =
            HasPalette(*bitmap) || (FilterManager::IsSubsamplingFormat(format) && !bitmap->IsCMYK() &&
                                    IsMultiple(bitmap->Size(), 1 << (wanted - level)));
        if (size.cx <= bitmap->Width() && size.cy <= bitmap->Height())
            if (const Bitmap reduced = byMeans ? AsReduced(HalvePicture(*bitmap, wanted - level), *bitmap)
                                               : Resized(*bitmap, size, ResampleOption::Smooth)) {
                Install(reduced, wanted);
                return true;
            }
    }
    const RawData file = original.GetBlock();
    return file ? Reload(file->GetBytes(), wanted) : IsLinked() && Reload(CString(fileName), wanted);
}

bool BitmapResource::Reload(const Source& source, int wanted) {
    tagImportInfo info = MakeImportInfo(nullptr);
    info.SetSubsamplingIndex(std::max(wanted, 0));
    const QuietLoad quiet(true);
    const Bitmap    picture = Decode(source, info);
    if (picture)
        Install(picture, info);
    else // a missing file is nobody's fault
        (void)TC_VERIFY(std::holds_alternative<CString>(source) && !fileName.Exists());
    return picture != nullptr;
}

int BitmapResource::ReloadLoadSubSampled() {
    const Change change(*this);
    return KeepOnlyCopy() && Reload(CString(fileName), level) ? 0 : 1;
}

int BitmapResource::ReloadLoadEmbeddedSubSampled() {
    const Change  change(*this);
    const RawData file = original.GetBlock();
    return TC_VERIFY(file) && Reload(file->GetBytes(), level) ? 0 : 1;
}

int BitmapResource::GetNearestSubsampledIndex(const CSize& target) {
    GetBitmap(true);
    const CSize size = GetOriginalSize();
    if (!size.cx || !size.cy || !target.cx || !target.cy)
        return -1;
    const int64_t ratio =
        std::min(size.cx / std::abs(int64_t(target.cx)), size.cy / std::abs(int64_t(target.cy)));
    int nearest = GetLowLevel();
    while (nearest > 0 && 1 << nearest > ratio)
        --nearest;
    return nearest;
}

int BitmapResource::GetImportOptimumSubsampledIndex() {
    return GetType() == VectorType ? 0 : GetNearestSubsampledIndex(s_szImportOptimum);
}

// ---- Caches

void BitmapResource::StoreCache(StoredBytes& cache, CSize size, ResampleOption::Type option,
                                int compression) {
    cache.Clear();
    if (!GetCloakroom() && !s_bSubsampleWithoutCloakroom)
        return;
    if (const Bitmap reduced = Resized(*bitmap, size, option))
        cache.Store(EncodePicture(*reduced, FormatId::HdPhoto, compression), cacheExtension, GetCloakroom());
}

void BitmapResource::CreateMicroCache(bool force) {
    constexpr int compression = 50;
    const Change  change(*this);
    if (force)
        microCache.Clear();
    if (s_bSupportMicroCache && !microCache && bitmap &&
        std::min(originalSize.cx, originalSize.cy) >= s_nMicrosampleMinimumSize)
        StoreCache(
            microCache,
            Filter::GetThumbnailSize(originalSize, CSize(s_nMicrosampleTargetSize, s_nMicrosampleTargetSize)),
            ResampleOption::Nearest, compression);
}

void BitmapResource::CreateSubsampledCache(bool force) {
    const Change change(*this);
    if (force)
        subsampledCache.Clear();
    if (s_bSupportSubsampledCache && !subsampledCache && bitmap &&
        !FilterManager::IsSubsamplingFormat(format) &&
        std::max(originalSize.cx, originalSize.cy) >= s_nSubsampleMinimumSize)
        StoreCache(subsampledCache, Halved(originalSize, coarsestLevel), ResampleOption::Smooth, 0);
}

bool BitmapResource::LoadMicroCache() {
    const Change change(*this);
    const Bitmap picture = KeepOnlyCopy() ? DecodeCache(microCache) : nullptr;
    if (picture)
        Hold(picture, -1);
    return picture != nullptr;
}

bool BitmapResource::LoadSubsampledCache() {
    const Change change(*this);
    const Bitmap picture = KeepOnlyCopy() ? DecodeCache(subsampledCache) : nullptr;
    if (picture)
        Install(picture, coarsestLevel);
    return picture != nullptr;
}

bool BitmapResource::GetSubsampledCache(IClassProperty* node) const {
    if (s_bPersistSubsampledCache)
        subsampledCache.Write(node, "SubCache", ToUtf8(cacheExtension).c_str());
    return true;
}

bool BitmapResource::GetMicroCache(IClassProperty* node) const {
    microCache.Write(node, "MicroCache", ToUtf8(cacheExtension).c_str());
    return true;
}

bool BitmapResource::SetSubsampledCache(IClassProperty* node) {
    ReadCache(subsampledCache, node, "SubCache");
    return true;
}

bool BitmapResource::SetMicroCache(IClassProperty* node) {
    ReadCache(microCache, node, "MicroCache");
    return true;
}

// ---- The memory manager. The load lock is also had by the thread that is loading this very resource.

// Else it might never come back.
bool BitmapResource::CanReload() const {
    return !delayLoad && bitmap && (original || (IsLinked() && fileName.IsRegularFile()));
}

bool BitmapResource::IsDisposable() const {
    return !GetSubSampleFunctionLocked() && !SubSampleLevelLocked(0) && CanReload();
}

void BitmapResource::ReleaseFullBitmap() {
    Bitmap                full;
    const std::lock_guard lock(bitmapLock);
    fullBitmap.swap(full);
}

bool BitmapResource::UnloadsFor(bool force) {
    return s_bSupportMicroCache && (force || !s_bSubsampleOnFirstDispose);
}

bool BitmapResource::CanDispose(bool force) const {
    const std::unique_lock lock(loadLock, std::try_to_lock);
    return lock && IsDisposable() &&
           (fullBitmap || UnloadsFor(force) || (s_bSupportDiskBackstore && original.GetFlushableSize()) ||
            (level != -1 && level < GetLowLevel()));
}

void BitmapResource::Dispose(bool force) {
    const std::unique_lock lock(loadLock, std::try_to_lock);
    if (!lock || !IsDisposable())
        return;
    const Use use(*this);
    if (fullBitmap)
        return ReleaseFullBitmap();
    if (UnloadsFor(force))
        DropPixels(true);
    else if (const int low = GetLowLevel();
             level != -1 && level < low &&
             !(HasPalette(*bitmap) && GetHalvedSize(*bitmap, low - level) >= size_t(bitmap->GetDataSize())))
        GoToLevel(low);
    if (s_bSupportDiskBackstore)
        original.Flush();
}

size_t BitmapResource::Measure() const {
    const std::lock_guard lock(bitmapLock);
    return (s_bSupportDiskBackstore ? original.GetFlushableSize() : 0) + (bitmap ? bitmap->Measure() : 0) +
           (fullBitmap ? fullBitmap->Measure() : 0);
}

} // namespace TovixGDI
