/*
 * Answers questions about a picture from what the filters report of its bytes or file, with the
 * held bitmap as a fallback. GetImageInfo is the centre of this: sizes, rotation, type and profile
 * go through it to Probe. Costly answers are kept in originalSize, originalRes and profileName
 * under loadLock. Previews work from a copy of the settings, taken under the same lock. Turn
 * records a new rotation instead of moving pixels, then clears the sizes, caches and pixels that
 * depended on the former one.
 */
#include "platform/base/TextIds.h"
#include "src/filters/Refusal.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/Formats.h"

#include <algorithm>

// BitmapResource: what it tells without decoding, previews, and turns

namespace TovixGDI {

using Kernel::CPtr;
namespace Orders = Kernel::ColourOrder;

bool BitmapResource::Probe(const Source& source, ImageInfo& image) const {
    const FilterManager* const filters = FilterManager::GetInstance();
    const CString* const       path    = std::get_if<CString>(&source);
    if (!filters || (path && !TCFileName(*path).IsRegularFile()))
        return false;
    // The known format is filled in before the filters are asked. The resource's own filter goes
    // first, with its settings, and the filter manager is tried only if that one is absent or
    // fails.
    image.format   = format;
    const auto ask = [&](const auto& file) {
        return importFilter->GetInfo(file, image, nullptr, filterSettings.get());
    };
    return (importFilter && std::visit(ask, source)) ||
           (path ? filters->GetInfo(*path, image) : filters->GetInfo(std::get<Bytes>(source), image));
}

// Original bytes win over the linked file: if they are there but can't be read, the link isn't
// tried.
bool BitmapResource::Probe(ImageInfo& image) const {
    const RawData file = original.GetBlock();
    return file ? Probe(file->GetBytes(), image) : IsLinked() && Probe(CString(fileName), image);
}

bool BitmapResource::GetImageInfo(ImageInfo& image) const {
    // The path is verified before loadLock is taken, so other threads needn't wait for the file
    // search.
    const CString         found = IsLinked() && !HasOriginal() ? GetVerifiedFilePath() : TCFileName();
    const TCRecursiveLock lock(loadLock);
    if (found.empty() ? Probe(image) : Probe(found, image))
        return true;
    // A failed probe may have altered the format, so it is set again before the bitmap fills in
    // the rest. The held pixels are described as they stand, hence upright.
    image.format = format;
    if (!bitmap)
        return false;
    image.isLink         = true;
    image.width          = bitmap->Width();
    image.height         = bitmap->Height();
    image.xResolution    = bitmap->GetSafeXResolution();
    image.yResolution    = bitmap->GetSafeYResolution();
    image.bitsPerPixel   = bitmap->GetBitsPerPixel();
    image.bitsPerChannel = bitmap->GetBitsPerChannel();
    image.colourOrder    = bitmap->GetColourOrder();
    image.rotation       = Rotation::Upright;
    return true;
}

// Size or resolution, asked of the file until it is known
CSize BitmapResource::GetFact(CSize& fact) const {
    TCRecursiveLock lock(loadLock);
    if (fact.cx)
        return fact;
    // The lock is let go while the file is read and taken again to store the answer. Another
    // thread may have stored it meanwhile, which is why fact.cx is tested a second time.
    lock.unlock();
    ImageInfo image;
    image.wantsProfile = false;
    const bool known   = GetImageInfo(image);
    lock.lock();
    if (known && !fact.cx) {
        const CSize size(image.width, image.height);
        fact           = &fact == &originalRes ? CSize(image.xResolution, image.yResolution)
                         : streamed            ? Unstreamed(size)
                                               : size;
        // The resource's rotation overrides the file's. If it swaps the sides, a file of 3000 by
        // 2000 is reported as 2000 by 3000, and the two resolutions change places likewise.
        image.rotation = rotation.value_or(image.rotation);
        if (image.GetRotSwap())
            std::swap(fact.cx, fact.cy);
    }
    return fact;
}

CSize BitmapResource::GetOriginalSize() const { return GetFact(originalSize); }

CSize BitmapResource::GetOriginalRes() const {
    const CSize resolution = GetFact(originalRes);
    // The 96 dpi stand only in the answer and aren't stored, so an unknown resolution is asked for
    // again next time.
    return resolution.cx ? resolution : CSize(96, 96);
}

bool BitmapResource::GetBitmapSizePix(CSize* size) const {
    if (size)
        *size = GetOriginalSize();
    // Tells whether there was somewhere to put the size, not whether the size is known; an unknown
    // one comes back as zeros.
    return size;
}

size_t BitmapResource::GetDataSize() const {
    const size_t size = DocResource::GetDataSize();
    const Bitmap held = GetHeld();
    return !size && held ? held->GetDataSize() : size;
}

bool BitmapResource::HasExifRotation() const {
    ImageInfo image;
    return GetImageInfo(image) && image.rotation > Rotation::Upright;
}

// A file with an Exif rotation gives false even if the resource's own rotation is upright, as the
// picture shown then differs from the stored pixels.
bool BitmapResource::ShowsFileUnchanged() const {
    if (HasExifRotation())
        return false;
    const TCRecursiveLock lock(loadLock);
    return rotation.value_or(Rotation::Upright) == Rotation::Upright && invertCmykJpegs && !converted;
}

bool BitmapResource::HasICCProfile() const {
    // An empty profile block counts as no profile.
    const auto hasBytes = [](const RawData& data) { return data && data->GetSize(); };
    ImageInfo  image;
    return hasBytes(GetICCProfileData()) || (GetImageInfo(image) && hasBytes(image.profile));
}

// ---- Descriptions

DocResource::Type BitmapResource::GetType() const {
    const TCRecursiveLock lock(loadLock);
    return importFilter ? importFilter->IsVector() ? VectorType : RasterType
           : bitmap     ? RasterType
                        : OtherType;
}

CString BitmapResource::DescribeType() const {
    // The temporary lock lasts just for this statement, so imageType is read under it and the
    // probing below runs without it.
    int kind = (TCRecursiveLock(loadLock), imageType);
    if (ImageInfo image; kind == UnknownImage && GetImageInfo(image)) {
        // With 32 bits per pixel and 8 per channel there are 4 channels, plain CMYK; 40 bits give
        // 5, CMYK with alpha. The max avoids dividing by zero when the bits per channel are
        // unknown. Grey with a second channel stays an unknown image.
        const int channels = image.bitsPerPixel / std::max(image.bitsPerChannel, 1);
        kind               = image.colourOrder == Orders::Bgr    ? RgbImage
                             : image.colourOrder == Orders::Cmyk ? channels == 4 ? CmykImage : CmykAlphaImage
                             : image.colourOrder == Orders::Grey && channels == 1 ? GreyImage
                                                                                  : UnknownImage;
    }
    const unsigned text = kind == GreyImage        ? TextId::GreyImage
                          : kind == RgbImage       ? TextId::RgbImage
                          : kind == CmykImage      ? TextId::CmykImage
                          : kind == CmykAlphaImage ? TextId::CmykAlphaImage
                                                   : TextId::UnknownImage;
    return Format(LoadLocalisedString(text), fileName.GetExt());
}

CString BitmapResource::DescribeExtended() const {
    return importFilter ? importFilter->GetDescription() : CString();
}

CString BitmapResource::DescribeColour() const {
    const Bitmap held = GetHeld();
    if (!held)
        return {};
    const Order    order = held->GetColourOrder();
    const unsigned text  = order == Orders::Cmyk                                 ? TextId::CmykBits
                           : order == Orders::Grey || order == Orders::GreyAlpha ? TextId::GreyBits
                                                                                 : TextId::RgbBits;
    return Format(LoadLocalisedString(text), held->GetBitsPerPixel());
}

CString BitmapResource::DescribeSize() const {
    if (!GetHeld())
        return {};
    const CSize size = GetOriginalSize();
    return Format(LoadLocalisedString(TextId::Pixels), size.cx, size.cy);
}

CString BitmapResource::DescribeICCProfile() const {
    // The lock ends with this if statement, before the file is read. An empty name isn't taken as
    // an answer, so it is worked out anew each time; OnNewBytes clears the name when the bytes
    // change.
    if (const TCRecursiveLock lock(loadLock); !profileName.empty())
        return profileName;
    ImageInfo image;
    // A profile set on the resource can be described even when nothing can be learnt of the
    // picture.
    if (!GetImageInfo(image) && !profile)
        return {};
    const TCRecursiveLock lock(loadLock);
    tagImportInfo         info = MakeImportInfo(nullptr);
    Filter::DescribeColourProfile(image, &info);
    return profileName = info.GetICCProfileName();
}

CString BitmapResource::DescribeNormalization() const {
    return LoadLocalisedString(ignoreProfile ? TextId::NotNormalized : TextId::Normalized);
}

// ---- Previews

CPtr<CLtBitmap> BitmapResource::GetPreview(const CString& path, const CSize& size, bool allowTransparent) {
    tagImportInfo wishes;
    wishes.SetAllowTransparentPreview(allowTransparent);
    return MakePreview(path, size, wishes);
}

CPtr<CLtBitmap> BitmapResource::GetPreview(const CSize& size, bool allowTransparent) {
    // Settings, name and format are copied under the lock, so the slow decoding needs no lock and
    // sees one consistent state.
    TCRecursiveLock lock(loadLock);
    tagImportInfo   wishes = MakeImportInfo(nullptr);
    TCFileName      name   = fileName;
    const GUID      own    = format;
    lock.unlock();

    const PictureRequest request(name);
    wishes.SetAllowTransparentPreview(allowTransparent);
    // An embedded picture without bytes gets no preview; its file name isn't tried as a path.
    if (const RawData file = original.GetBlock(); file || embedded)
        return file ? MakePreview(file->GetBytes(), size, wishes, own) : nullptr;
    const CPtr<CLtBitmap> preview = MakePreview(CString(name), size, wishes);
    // The second attempt is made only if LocateInWizardImages succeeds. It is given the local
    // name, so fileName keeps its value.
    return preview || !LocateInWizardImages(name) ? preview : MakePreview(CString(name), size, wishes);
}

CPtr<BitmapResource> BitmapResource::GetSystemThumbnailResource(const CString& path) {
    const CPtr<CLtBitmap> thumbnail = GetSystemThumbnail(path);
    if (!thumbnail)
        return nullptr;
    thumbnail->SetContainerFormat(FormatId::HdPhoto);
    const auto resource = Kernel::MakePtr<BitmapResource>(nullptr, thumbnail.get(), nullptr, nullptr, true);
    CString    name     = path;
    // Dots become hyphens throughout the path before the new extension is added: "photo.jpg" gives
    // "photo-jpg.wdp", with a single extension.
    std::ranges::replace(name, u'.', u'-');
    resource->SetFileName(name + u".wdp");
    return resource;
}

// ---- Turns

void BitmapResource::Turn(bool clockwise) {
    // Clockwise, and below them those that are mirrored
    constexpr Rotation rounds[][4] = {
        {Rotation::Upright, Rotation::TurnRight, Rotation::TurnHalf, Rotation::TurnLeft},
        {Rotation::MirrorHorizontally, Rotation::Transverse, Rotation::MirrorVertically,
         Rotation::Transpose}};
    const Use use(*this);
    // The pixels are dropped at the end, so a picture that exists only as pixels must be kept
    // first; if that fails, nothing is turned. This Change ends with the if, before the file is
    // asked.
    if (const Change change(*this); !KeepOnlyCopy())
        return;
    ImageInfo image;
    GetImageInfo(image);
    const CSize shown = areaSize.cx ? areaSize : GetOriginalSize();

    const Change change(*this);
    // The clip area is turned by the size shown before the turn, so this must come before areaSize
    // and originalSize change.
    TransformClipArea(GetTurn(clockwise ? Rotation::TurnRight : Rotation::TurnLeft, shown));
    rotation              = rotation.value_or(image.rotation);
    const Rotation before = *rotation;
    for (const auto& round : rounds)
        if (const size_t at = std::ranges::find(round, before) - round; at < std::size(round))
            rotation = round[(at + (clockwise ? 1 : 3)) % std::size(round)];
    // An anticlockwise turn that ends at the file's own rotation needs no override: an upright
    // file turned right and then left has none again.
    if (!clockwise && rotation == image.rotation)
        rotation.reset();

    if (GetClipArea())
        areaSize = CSize(shown.cy, shown.cx);
    // Zeros make GetFact ask again and apply the new rotation; otherwise width and height would
    // stay those from before the turn.
    originalSize = originalRes = {};
    microCache.Clear();
    subsampledCache.Clear();
    DropPixels(false);
}

} // namespace TovixGDI
