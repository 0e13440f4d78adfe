#include "platform/codecs/Codec.h"
#include "src/filters/QuietLoad.h"
#include "src/filters/Refusal.h"
#include "src/pixelops/ReducedCopies.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/ExportCacheData.h"
#include "src/resources/Formats.h"
#include "src/resources/ResolutionManager.h"

// BitmapResource: decoding, and letting go of pixels

namespace TovixGDI {

using Bitmap = BitmapResource::Bitmap;

tagImportInfo BitmapResource::MakeImportInfo(const tagImportInfo* wishes) const {
    tagImportInfo info(wishes);
    info.SetIsInvertCmykJpegs(invertCmykJpegs);
    info.SetIgnoreICCProfile(ignoreProfile);
    if (rotation)
        info.SetOverrideExifRotate(*rotation);
    if (profile)
        info.SetICCProfileData(profile->GetData());
    if (manager && !info.GetColourManager())
        info.SetColourManager(manager->GetColourManager());
    return info;
}

// The memory manager has no thread of its own: it keeps to its budget only when it is asked for room.
void BitmapResource::MakeRoom(const Source& source, int halvings) const {
    CSize size = originalSize;
    if (ImageInfo image; !size.cx && !(importFilter && importFilter->IsVector()) && Probe(source, image))
        size = CSize(image.width, image.height);
    if (int64_t(size.cx) * size.cy > TovixIMG::Codec::GetPixelLimit())
        return; // it is refused
    if (!importFilter || !importFilter->CanSubsample())
        halvings = 0;
    MemoryManager::GetInstance().MakeRoom(Clamp<size_t>(4.0 * (size.cx >> halvings) * (size.cy >> halvings)));
}

Bitmap BitmapResource::Decode(const Source& source, tagImportInfo& info) const try {
    FilterManager* const filters = FilterManager::GetInstance();
    const CString* const path    = std::get_if<CString>(&source);
    if (!filters || (path && !TCFileName(*path).IsRegularFile()))
        return nullptr;
    MakeRoom(source, info.GetHalvings());
    const PictureRequest request(fileName); // whoever draws it tells what is missing

    Bitmap picture = std::visit(
        [&](const auto& file) { return filters->Load(importFilter, file, &info, filterSettings.get()); },
        source);
    if (picture)
        picture->SetContainerFormat(importFilter->GetGuid());
    else if (!PictureRequest::IsCancelled())
        picture = path ? filters->Load(*path, GUID(), FilterManager::IsQuietMode(), &info)
                       : filters->Load(std::get<Bytes>(source), &info);

    // Some filters look at no import info, and tell no size.
    if (picture && rotation && !info.GetOriginalSize().cx && !info.GetIgnoreExifRotate())
        picture->ExifRotate(*rotation);
    if (picture && streamed) {
        const CSize size       = Unstreamed(picture->Size());
        const CSize resolution = originalRes.cx
                                     ? originalRes // the reduced file may have rounded it
                                     : Unstreamed({picture->GetXResolution(), picture->GetYResolution()});
        if (!picture->Resize(size.cx, size.cy, ResampleOption::Smooth))
            return nullptr;
        picture->SetResolution(resolution.cx, resolution.cy);
        info.SetOriginalSize(Unstreamed(info.GetOriginalSize()));
    }
    return picture;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// From its bytes, else from the linked file
Bitmap BitmapResource::Decode(tagImportInfo& info) const {
    const QuietLoad quiet(true);
    const RawData   file = original.GetBlock();
    return file ? Decode(file->GetBytes(), info) : IsLinked() ? Decode(CString(fileName), info) : nullptr;
}

void BitmapResource::Install(const Bitmap& picture, const tagImportInfo& info) {
    SetFormat(picture->GetContainerFormat());
    const bool askedLater = IsLinked() && FilterManager::IsQuietMode(); // by an update
    if (!filterSettings && importFilter && !askedLater)
        filterSettings = importFilter->GetImportInfo();
    CacheVitalInfo(&info, picture.get());
    converted = IsConverting(info);
    Install(picture, picture->IsSubSampled() ? info.GetHalvings() : 0);
}

void BitmapResource::Install(const Bitmap& picture, int itsLevel) {
    NoteLastingPixels(picture->GetView());
    Hold(picture, itsLevel);
    allocated = true;
    delayLoad = false;
}

void BitmapResource::CacheVitalInfo(const tagImportInfo* info, const CBitmap* picture) {
    const CSize stored = areaSize.cx ? std::exchange(areaSize, CSize()) : originalSize;
    if (info && info->GetOriginalSize().cx) {
        originalSize = info->GetOriginalSize();
        originalRes  = info->GetOriginalRes();
        profileName  = info->GetICCProfileName();
    } else {
        originalSize = picture->Size();
        originalRes  = CSize(picture->GetSafeXResolution(), picture->GetSafeYResolution());
    }
    // Drawings of other programs were coarser when older documents were made.
    ScaleClipArea(stored);

    using namespace Kernel::ColourOrder;
    colourOrder = picture->GetColourOrder();
    if (imageType == UnknownImage)
        imageType = colourOrder == Cmyk        ? picture->IsTransparent() ? CmykAlphaImage : CmykImage
                    : colourOrder == GreyAlpha ? GreyAlphaImage
                    : colourOrder == Grey      ? picture->GetAlpha() ? GreyAlphaImage : GreyImage
                                               : RgbImage;
}

void BitmapResource::ScaleClipArea(CSize from) {
    if (from.cx && from != originalSize)
        TransformClipArea(T2DLtScale(double(originalSize.cx) / from.cx, double(originalSize.cy) / from.cy));
}

// Bytes are kept of every embedded picture: the file's, or where another program must read that, also our
// own, which show everywhere.
bool BitmapResource::KeepFile(const Source& source, const tagImportInfo& info) {
    const Bytes* const given = std::get_if<Bytes>(&source);
    const RawData      file  = given ? Kernel::MakePtr<Kernel::RefRawData>(given->data(), given->size())
                                     : Kernel::RefRawData::Load(fileName);
    if (CanKeepFile(format))
        return SetResourceData(file);
    FullPicture full = Describe(bitmap, converted);
    if (bitmap->IsSubSampled()) {
        tagImportInfo whole = info;
        whole.SetSubsamplingIndex(0);
        full.bitmap = Decode(source, whole);
    }
    if (full.bitmap && Stow(full, FormatId::Png, nullptr)) {
        bitmap->SetContainerFormat(format);
        ownFile.Store(file, fileName.GetExt(), GetCloakroom());
        return true;
    }
    return !bitmap->IsSubSampled(); // else not even the pixels are the picture
}

bool BitmapResource::FinishLoad(bool loaded) {
    if (loaded) {
        CreateSubsampledCache(false);
        CreateMicroCache(false);
    } else if (!IsOnlyCopy()) {
        ReleasePixels(level);
    }
    return loaded;
}

bool BitmapResource::LoadResource(tagImportInfo* wishes) {
    const Change change(*this);
    if (bitmap && allocated && !delayLoad)
        return true;
    tagImportInfo info = MakeImportInfo(wishes);
    if (IsLinked() && info.GetHalvings() == coarsestLevel && LoadSubsampledCache())
        return true;

    const QuietLoad quiet(!std::exchange(mayAsk, false) || FilterManager::IsQuietMode());
    const Source    file    = CString(fileName);
    const Bitmap    picture = Decode(file, info);
    if (!picture)
        return FinishLoad(false);
    Install(picture, info);
    TakeFileArea(info.GetClipArea());
    if (embedded && !KeepFile(file, info)) {
        ReleasePixels(-1);
        return false;
    }
    return FinishLoad(true);
}

bool BitmapResource::LoadEmbedded(tagImportInfo* wishes) {
    const Change  change(*this);
    const RawData file = original.GetBlock();
    if (!file)
        return false;
    tagImportInfo info = MakeImportInfo(wishes);
    return (info.GetHalvings() == coarsestLevel && LoadSubsampledCache()) ||
           FinishLoad(LoadBitmapFromBuffer(file->GetBytes(), &info));
}

bool BitmapResource::LoadResourceFromBuffer(Bytes file, tagImportInfo*) {
    const Change change(*this);
    return FinishLoad(LoadBitmapFromBuffer(file, nullptr) &&
                      (IsLinked() || KeepFile(file, MakeImportInfo(nullptr))));
}

bool BitmapResource::LoadBitmapFromBuffer(Bytes file, tagImportInfo* wishes) {
    const Change  change(*this);
    tagImportInfo info    = MakeImportInfo(wishes);
    const Bitmap  picture = Decode(file, info);
    if (picture)
        Install(picture, info);
    return picture != nullptr;
}

bool BitmapResource::LoadFromExportCache(const CExportCacheData* cache) {
    const Change         change(*this);
    FilterManager* const filters = FilterManager::GetInstance();
    if (bitmap || !filters || !cache || !cache->CanImportImageFromCache())
        return false;
    const QuietLoad quiet(FilterManager::IsQuietMode());
    const Bitmap    picture = filters->Load(CString(cache->GetFullPath()));
    if (!picture)
        return false;
    picture->SetSubSampled(true); // whatever its level, it is not the picture itself
    Install(picture, GetLowLevel() - 1);
    return true;
}

// ---- Letting go

// The micro cache's picture is no copy.
bool BitmapResource::IsOnlyCopy() const {
    return embedded && bitmap && !HasOriginal() && !(level == -1 && bitmap->IsSubSampled());
}

bool BitmapResource::KeepOnlyCopy() {
    return !IsOnlyCopy() || Stow(GetFullPicture(), bitmap->GetContainerFormat(), nullptr);
}

void BitmapResource::ReleasePixels(int newLevel) {
    delayLoad = true;
    allocated = false;
    Hold(nullptr, newLevel);
}

bool BitmapResource::DropPixels(bool resetLevel) {
    if (!KeepOnlyCopy())
        return false;
    ReleasePixels(resetLevel ? -1 : int(level));
    profileName.clear();
    return true;
}

bool BitmapResource::FreeResource() {
    const Change change(*this);
    ReleasePixels(level);
    ownFile.Clear();
    return DocResource::FreeResource();
}

void BitmapResource::Unload() { Unload(false, false); }

void BitmapResource::Unload(bool resetLevel, bool useMicroCache) {
    const Change change(*this);
    if (DropPixels(resetLevel) && useMicroCache)
        LoadMicroCache();
}

} // namespace TovixGDI
