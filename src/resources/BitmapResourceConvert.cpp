/*
 * Re-encodes a picture resource: in place when it takes an alpha mask, changes format or has to
 * shrink, and as a separate block or file when a caller wants a copy. A FullPicture carries the
 * work. GetFullPicture or DecodeUnconverted fills it with pixels and their profile, Encode or Stow
 * turns it into bytes, and TakeEncoded stores them. Format and decoding settings change only after
 * SetResourceData has succeeded. Convert and ConvertFormat then release the pixels decoded from
 * the earlier bytes, while SetAlpha installs the altered ones.
 */
#include "platform/base/Verify.h"
#include "platform/pixels/FormatKinds.h"
#include "platform/pixels/Greys.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/colour/ColourManager.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/Refusal.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/Formats.h"

#include <algorithm>

// BitmapResource: new bytes for the picture. They are always made from level 0, and stored before the old go.

namespace TovixGDI {

using Bitmap  = BitmapResource::Bitmap;
using RawData = DocResource::RawData;

// Colours that are not converted keep their file's profile. A picture without a file knows its own.
BitmapResource::FullPicture BitmapResource::Describe(const Bitmap& picture, bool isConverted) const {
    ImageInfo  image;
    const bool knowsOwn = picture && (isConverted || IsOnlyCopy());
    // The file is asked only when its profile is needed and none has been set on the resource.
    // With one set, image.profile stays empty and so does ownProfile.
    if (picture && !knowsOwn && !profile)
        Probe(image);
    return {picture, isConverted,
            knowsOwn ? CColourProfile::GetProfile(picture->GetProfile()) : image.profile};
}

// Held pixels are reused if nothing else has the picture, or if they are the whole of level 0. A
// reduced level or a pending load means decoding again, as new bytes made from those would lose
// detail for good.
BitmapResource::FullPicture BitmapResource::GetFullPicture() const {
    if (IsOnlyCopy() || (bitmap && !delayLoad && level == 0 && !bitmap->IsSubSampled()))
        return Describe(bitmap, converted);
    tagImportInfo info = MakeImportInfo(nullptr);
    return Describe(Decode(info), IsConverting(info));
}

// Leaves out the colour manager, so that a conversion the resource applies on decoding isn't also
// fixed in the bytes. With `turned` false the file's Exif rotation is ignored and the pixels stay
// as stored.
BitmapResource::FullPicture BitmapResource::DecodeUnconverted(bool turned) const {
    tagImportInfo info = MakeImportInfo(nullptr);
    if (!ignoreProfile) // else its colours are the document's as they are
        info.SetColourManager(nullptr);
    info.SetIgnoreExifRotate(!turned);
    return Describe(Decode(info), false);
}

// What has been worked into the new bytes must not be applied to them again.
void BitmapResource::OnNewBytes(const FullPicture& full) {
    rotation.reset();
    streamed        = false;
    invertCmykJpegs = true;
    filterSettings  = nullptr;
    profileName.clear();
    ownFile.Clear();
    // A profile set earlier described the former colours, so it goes once they have changed.
    // Profiles are then ignored only if the picture was converted, has no profile of its own and
    // got no new colours in Encode.
    if (full.converted || full.hasNewColours) {
        profile       = nullptr;
        ignoreProfile = !full.ownProfile && !full.hasNewColours;
    }
}

HPROFILE BitmapResource::GetWorkingRGB() const {
    const IColourManager* const colours = manager ? manager->GetColourManager() : nullptr;
    return colours ? colours->GetWorkingRGBProfile() : nullptr;
}

// A format without inks gets the document's RGB, and one without profiles the colours of a screen.
RawData BitmapResource::Encode(FullPicture& full, const GUID& target, int compression, int targetSize) const {
    Filter::ExportCaps         caps;
    const FilterManager* const filters = FilterManager::GetInstance();
    if (!full.bitmap || !filters || !filters->GetExportCaps(target, caps))
        return nullptr;
    const HPROFILE& colours   = full.bitmap->GetProfile();
    // A CMYK picture bound for a format that supports no CMYK layout loses its inks: hasNewColours
    // becomes true and the working RGB profile is handed to the encoder. If the format does take
    // CMYK and profiles, ownProfile stays as Describe set it.
    const bool      losesInks = full.bitmap->IsCMYK() && !Kernel::IsCMYK(caps.AllSupportedFormats());
    full.hasNewColours        = losesInks || (colours && !caps.profile);
    if (losesInks || !caps.profile)
        full.ownProfile = CColourProfile::GetProfile(losesInks ? GetWorkingRGB() : colours);
    return EncodePicture(*full.bitmap, target, compression, full.ownProfile, targetSize);
}

// Storing comes first because it can fail; format, rotation and profile settings must go on
// describing the former bytes until the new ones are in place.
bool BitmapResource::TakeEncoded(const RawData& file, const GUID& itsFormat, const FullPicture& full,
                                 TCCloakroom* cloakroom) {
    if (!SetResourceData(file, GetFormatExtension(itsFormat), cloakroom))
        return false;
    SetFormat(itsFormat);
    OnNewBytes(full);
    return true;
}

// Needs a full.bitmap, which the callers check. A null target means HD Photo, so a picture without
// a container format can be stored too.
bool BitmapResource::Stow(const FullPicture& full, GUID target, TCCloakroom* cloakroom) {
    target             = target ? target : FormatId::HdPhoto;
    const RawData file = EncodeExactly(*full.bitmap, target, full.ownProfile);
    if (!TakeEncoded(file, target, full, cloakroom))
        return false;
    CacheVitalInfo(nullptr, full.bitmap.get());
    // Replaces what OnNewBytes has just set: profiles are ignored only when neither the resource
    // nor the stowed picture has one.
    ignoreProfile = !profile && !full.ownProfile;
    return true;
}

bool BitmapResource::StowEmbedded(TCCloakroom* cloakroom) {
    const Change      change(*this);
    const FullPicture full = bitmap ? GetFullPicture() : FullPicture();
    if (!full.bitmap || !Stow(full, bitmap->GetContainerFormat(), cloakroom))
        return false;
    // Stow may have chosen HD Photo for a bitmap without a container format, so the bitmap is
    // brought into line with the stored bytes.
    if (bitmap->GetContainerFormat() != format)
        bitmap->SetContainerFormat(format);
    return true;
}

void BitmapResource::SetAlpha(CBitmap* alpha) {
    const Use use(*this);
    if (!alpha || !GetLoaded())
        return;
    const Change change(*this);
    // Both are read before Stow runs, since it stores new bytes and overwrites ignoreProfile. The
    // earlier setting is put back after it.
    const bool   stows = HasOriginal(), ignored = ignoreProfile;

    // What is stowed is converted whenever it is decoded, so not now.
    FullPicture full = stows && converted ? DecodeUnconverted(true) : GetFullPicture();
    // The mask must match level 0 pixel for pixel; a mask of another size changes nothing.
    if (!full.bitmap || full.bitmap->Size() != alpha->Size())
        return;
    if (const TovixPixels::View view = *full.bitmap; IsPalette(view.layout) && HoldsOnlyGreys(view)) {
        const GUID container = full.bitmap->GetContainerFormat();
        full.bitmap          = CopyWithAlpha(*full.bitmap); // greys, which a press prints in black ink
        if (full.bitmap)
            full.bitmap->SetContainerFormat(container);
    } else if (full.bitmap == bitmap) {
        // GetFullPicture may hand out the very bitmap the resource holds. The mask goes into a
        // clone, so that a failure in SetAlpha or Stow leaves the held pixels untouched.
        full.bitmap = bitmap->Clone();
    }
    if (!full.bitmap || !full.bitmap->SetAlpha(alpha))
        return;

    if (stows) {
        if (!Stow(full, bitmap->GetContainerFormat(), nullptr))
            return;
        ignoreProfile = ignored;
        full.bitmap->SetContainerFormat(format);
    }
    imageType = UnknownImage;
    CacheVitalInfo(nullptr, full.bitmap.get());
    converted = full.converted;
    Install(full.bitmap, 0);
    // The installed pixels are unconverted, but the stowed bytes are to be converted on decoding,
    // so they are loaded again to show the right colours.
    if (stows && IsConverting(MakeImportInfo(nullptr)))
        ReloadLoadEmbeddedSubSampled();
    CreateMicroCache(true);
    CreateSubsampledCache(true);
}

// ---- Other formats

// No more than `most` bytes are taken.
bool BitmapResource::Convert(const GUID& target, int compression, int targetSize, size_t most) {
    const Use use(*this);
    // An embedded resource without original bytes is refused; one that isn't embedded may go on if
    // its pixels can be loaded.
    if (!HasOriginal() && (embedded || !GetLoaded()))
        return false;
    const Change  change(*this);
    FullPicture   full = GetFullPicture();
    const RawData file = Encode(full, target, compression, targetSize);
    // The limit is checked before anything is stored, so a result that is too large leaves the
    // resource as it was.
    if (!file || file->GetSize() > most || !TakeEncoded(file, target, full, nullptr))
        return false;

    const bool    isHdPhoto = target == FormatId::HdPhoto;
    const CString unnamed   = isHdPhoto ? u"AutoConvertedWDP" : u"AutoConverted";
    UpdateFileName((fileName.IsEmpty() ? unnamed : fileName.GetName()) + u'.' +
                   (isHdPhoto ? cacheExtension : GetFormatExtension(target)));
    // A linked picture becomes an embedded one here, holding the new bytes under the new name, and
    // its former file is forgotten.
    embedded = true;
    ForgetFile();
    ReleasePixels(-1);
    // The released pixels aren't decoded at once; a delayed load is set up at the low level
    // instead.
    tagImportInfo low;
    low.SetSubsamplingIndex(GetLowLevel());
    DelayLoad(&low);
    Register();
    return true;
}

namespace {
constexpr int hdPhotoCompression = 30;
}

void BitmapResource::EnsureFitsInto(long bytes) {
    // cmp_greater compares signed with unsigned by value, so a negative limit counts as smaller
    // than the size. With 500,000 bytes and a limit of 200,000 the encoder aims at 200,000, but
    // any result up to 500,000 is taken: the data may miss the limit, yet never grows. The target
    // is at least 1, as other callers pass 0 for no target size.
    if (const size_t size = DocResource::GetDataSize();
        format == FormatId::HdPhoto && std::cmp_greater(size, bytes))
        Convert(format, hdPhotoCompression, std::max(Clamp<int>(bytes), 1), size);
}

// True means that the bytes were replaced. False covers both a format already on the list and a
// conversion that failed.
bool BitmapResource::EnsureSafeFormat(const GUID& target) {
    using namespace FormatId;
    constexpr GUID safe[] = {Bmp, Png, Jpeg, Tiff, Gif, HdPhoto};
    return !std::ranges::count(safe, format) && Convert(target, 0, 0, SIZE_MAX);
}

bool BitmapResource::EnsureSubSampleFormat(bool force) {
    return ((force && format != FormatId::HdPhoto) || !FilterManager::IsSubsamplingFormat(format)) &&
           Convert(FormatId::HdPhoto, hdPhotoCompression, 0, SIZE_MAX);
}

RawData BitmapResource::Reencode(const GUID& target, FullPicture& full) const {
    const FilterManager* const filters = FilterManager::GetInstance();
    if (!filters || !filters->IsRasterFormat(target))
        return nullptr;
    const Change change(*this);
    full = DecodeUnconverted(true);
    return Encode(full, target, CompressionPreset::Default);
}

RawData BitmapResource::GetReencodeData(const GUID& target) const {
    FullPicture full;
    return Reencode(target, full);
}

bool BitmapResource::ConvertFormat(const GUID& target) {
    const Change change(*this);
    FullPicture  full;
    // `full` is passed by reference, so TakeEncoded reads what Reencode wrote into it, whichever
    // argument is evaluated first.
    if (IsLinked() || !TakeEncoded(Reencode(target, full), target, full, nullptr))
        return false;
    fileName.SetExt(GetFormatExtension(target));
    ForgetFile();
    ReleasePixels(level);
    return true;
}

// The resource's own rotation and profile are saved with it, and applied when it is decoded.
RawData BitmapResource::GetStreamedCopy() const {
    const Change      change(*this);
    // With a rotation of its own the resource ignores the one in the file, or the picture would be
    // turned twice; without one, the file's turn is worked into the pixels.
    const FullPicture full = IsOnlyCopy() ? GetFullPicture() : DecodeUnconverted(!rotation);
    if (!full.bitmap)
        return nullptr;
    const CSize  size    = Streamed(full.bitmap->Size());
    // Palette pixels are indices, and a blend of two indices can name an unrelated colour, so
    // these pictures are halved rather than smoothly resized.
    const Bitmap reduced = TovixPixels::IsPalette(full.bitmap->GetIteratorType())
                               ? HalvePicture(*full.bitmap, streamedHalvings)
                               : full.bitmap->CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth);
    return reduced ? EncodePicture(*reduced, GetHoldingFormat(*reduced, format), 0, full.ownProfile)
                   : nullptr;
}

bool BitmapResource::ConvertResourceTo(const CString& path, const GUID& target, int compression) const {
    const Use use(*this);
    GetLoaded();
    const Change         change(*this);
    FilterManager* const filters = FilterManager::GetInstance();
    const FullPicture    full    = GetFullPicture();
    const SaveRequest    request(path);
    if (!full.bitmap)
        return SaveRequest::Refuse("nothing can be read of " + ToUtf8(CString(fileName)));
    return filters && filters->Save(full.bitmap.get(), path, target, -1, compression, false);
}

bool BitmapResource::CopyResourceTo(const CString& destination, CFileException* sourceError,
                                    CFileException* destinationError) const {
    const Bitmap  held = embedded && !HasOriginal() ? GetHeld() : nullptr;
    const RawData own  = embedded ? ownFile.GetBlock() : nullptr;
    // The file's own block comes first, then an encoding of pixels that have no original bytes,
    // and last the bytes from GetBytesToCopy, the only one of the three that is given sourceError.
    const RawData file =
        own    ? own
        : held ? EncodePicture(*held, GetBestFormat(*held), 0, CColourProfile::GetProfile(held->GetProfile()))
               : GetBytesToCopy(sourceError);
    return WriteCopy(file, destination, destinationError);
}

CString BitmapResource::GetPreferredFileExtension() const {
    if (embedded && ownFile)
        return DocResource::GetPreferredFileExtension();
    if (importFilter)
        return importFilter->GetDefaultExtension();
    // Without a filter the held bitmap's container format decides, then the file name's extension
    // if there are original bytes, then the best format for the pixels, and at last the base
    // class.
    const Bitmap held      = GetHeld();
    CString      extension = held ? GetFormatExtension(held->GetContainerFormat()) : CString();
    if (extension.empty() && HasOriginal())
        extension = fileName.GetExt();
    if (extension.empty() && held)
        extension = GetFormatExtension(GetBestFormat(*held));
    return extension.empty() ? DocResource::GetPreferredFileExtension() : extension;
}

} // namespace TovixGDI
