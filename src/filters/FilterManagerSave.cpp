/*
 * Writes a bitmap to a file or to memory through the export filter of a format. Calls that give
 * only a depth and a compression first have DefaultExportSettings derive full settings from the
 * bitmap and the filter's capabilities; calls with ready settings skip that. Both then meet in
 * SaveWith, which works on a copy of the settings, tells of losses, converts pixels that do not
 * suit and passes the result to the overloads that call the filter. Those can repeat the save with
 * stronger compression until a target size is met. ConvertBitmap takes its settings from a dialog
 * instead, and calls the filter itself.
 */
#include "platform/base/Host.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Libraries.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/FormatKinds.h"
#include "platform/pixels/PixelRows.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/FilterManager.h"
#include "src/filters/RasterExportDialog.h"
#include "src/filters/Refusal.h"

namespace TovixGDI {

using Kernel::CPtr;

namespace {

// For a file that cannot tell its profile. Null: they are such already, or are no RGB.
CPtr<CBitmap> ToScreenColours(const CBitmap& bitmap, const HPROFILE& own) {
    if (TovixICM::Space(own) != TovixICM::Signature("RGB ") || bitmap.IsCMYK() ||
        ImageInfo::GetColourSpace(CColourProfile::GetDescription(own)) == ImageInfo::Srgb)
        return nullptr;
    const CPtr<CBitmap> copy = bitmap.Clone();
    // The transform runs on a clone, so the caller's pixels stay as they are. Null also comes back
    // if the clone or the transform fails, and SaveWith then goes on with the bitmap it has.
    return Filter::ApplyTransform(copy.get(), TovixICM::Make(own, TovixICM::Srgb(), nullptr, LCS_GM_IMAGES,
                                                             NORMAL_MODE | USE_RELATIVE_COLORIMETRIC))
               ? copy
               : nullptr;
}

// Null means that nothing is missing. The filter is checked first, then the bitmap; hasSettings
// stays true for callers that make their own settings.
const char* WhatIsMissing(const Filter* filter, const CBitmap* bitmap, bool hasSettings = true) {
    return !filter        ? "no filter writes its format"
           : !bitmap      ? "there is no bitmap"
           : !hasSettings ? "there are no settings"
                          : nullptr;
}

template <class Target>
bool SaveWith(FilterManager& manager, Filter* filter, Target& target, const CBitmap* bitmap,
              const tagExportInfo* given) {
    // Has to come first, as the lines below use all three pointers unchecked.
    if (const char* const missing = WhatIsMissing(filter, bitmap, given))
        return SaveRequest::Refuse(missing);
    const Filter::ExportCaps caps     = filter->GetExportCaps();
    // A copy, because transparency, palette and profile are changed below and the caller's
    // settings are const.
    tagExportInfo            settings = *given;
    settings.transparent              = given->transparent && caps.transparentFormats;
    if (caps.AllSupportedFormats() == Kernel::SupportedFormat::Pal1)
        settings.palette = PaletteType::Grey; // the best two colours may be equally light

    const GUID format = filter->GetGuid(); // the others that lack it are known for that
    if (IsWide(bitmap->GetIteratorType()) && (format == FormatId::Jpeg2000 || format == FormatId::HdPhoto))
        SaveRequest::TellLoss("it has 16 bits a channel, and gets 8");

    // Applies when inks are about to be written as something other than CMYK and no CMYK profile
    // says how they look. It only tells; the save goes on.
    if (IsInk(bitmap->GetIteratorType()) && !Kernel::IsCMYK(settings.pixelFormat) &&
        TovixICM::Space(bitmap->GetProfile()) != TovixICM::Signature("CMYK"))
        SaveRequest::TellLoss("its inks have no profile, and get the colours of a plain formula");

    // Declared out here to keep the copy alive until the save is done, since bitmap may point to
    // it.
    CPtr<const CBitmap> onScreen;
    // A file without a profile is commonly read as sRGB, so for a filter that cannot store one the
    // pixels are brought there first. The profile is then dropped from the settings whether or not
    // a copy was needed.
    if (!caps.profile && settings.profile) {
        onScreen         = ToScreenColours(*bitmap, CColourProfile::OpenProfile(settings.profile));
        bitmap           = onScreen ? onScreen.get() : bitmap;
        settings.profile = nullptr;
    }
    if (settings.Suits(*bitmap)) // it may be one that nobody counts
        return manager.Save(filter, target, bitmap, &settings);
    const auto exported = FilterManager::CreateExportBitmap(bitmap, &settings, filter);
    // CreateExportBitmap gives no reason for a null, so the bitmap's sides are looked at to choose
    // the message.
    return exported ? manager.Save(filter, target, exported.get(), &settings)
                    : SaveRequest::Refuse(bitmap->Width() > 0 && bitmap->Height() > 0
                                              ? "there is no memory for it, or the settings are unknown"
                                              : SaveRequest::noPixels);
}

template <class Target>
bool SaveSuiting(FilterManager& manager, Filter* filter, Target& target, const CBitmap* bitmap,
                 int bitsPerPixel, int compression, bool isIndex) {
    if (const char* const missing = WhatIsMissing(filter, bitmap))
        return SaveRequest::Refuse(missing);
    // The filter's own defaults come first; DefaultExportSettings then replaces what depends on
    // this bitmap and on the caller's wishes.
    tagExportInfo settings = filter->GetExportInfo();
    return FilterManager::DefaultExportSettings(&settings, filter, bitmap, bitsPerPixel, compression,
                                                isIndex) &&
           SaveWith(manager, filter, target, bitmap, &settings);
}

// Beside what is clear. Soft edges are more than one: a bit cannot show them.
bool HasOneColour(const CBitmap& bitmap) {
    // Works on a copy that has alpha, so that one test on the stored words will do. Without memory
    // for it the answer is false, and the file is written without transparency.
    const CPtr<const CBitmap> picture = CopyWithAlpha(bitmap);
    if (!picture)
        return false;
    const uint64_t alpha = TovixPixels::GetStoredRows(picture->GetIteratorType()).alpha;
    uint64_t       first = 0;
    // Clear pixels pass whatever their colour. The first other pixel is remembered as if it were
    // opaque, and must itself equal that. With alpha in the top byte, 80102030 is remembered as
    // FF102030, differs from it and fails, so a soft edge counts as a second colour.
    const auto     fits  = [&](uint64_t word) {
        if (!(word & alpha))
            return true;
        // Zero can stand for "none yet", as a remembered word has its alpha bits set. It is
        // captured by reference, so it lasts from one run of words to the next. A picture that is
        // clear throughout passes.
        if (!first)
            first = word | alpha;
        return word == first;
    };
    return ScanStored(picture->GetSourceView(), [&](auto words) { return std::ranges::all_of(words, fits); });
}

void ChooseCompression(tagExportInfo& settings, int compression, bool isIndex) {
    switch (compression) {
    case CompressionPreset::Most:
        return settings.SetToMaxCompression();
    case CompressionPreset::Least:
        return settings.SetToMinCompression();
    case CompressionPreset::Default:
        return settings.SetToDefaultCompression();
    case CompressionPreset::Off:
        return settings.SetToNoCompression();
    // Any number that is no preset is a compression value, and only here does isIndex matter.
    default:
        return settings.SetCompression(compression, isIndex);
    }
}

// Greys with alpha, which no filter offers, though some write them: as colours they would print in four inks.
bool WritesGreysWithAlpha(const Filter& filter, const CBitmap& bitmap) {
    const TovixIMG::Codec* const codec = TovixIMG::Codec::Find(filter.GetGuid());
    // The codec is tested before CanHold, so a format without one answers false.
    return bitmap.GetColourOrder() == Kernel::ColourOrder::GreyAlpha && codec &&
           codec->CanHold(TovixIMG::PictureOf(bitmap)) && KeepsShades(bitmap, filter.GetGuid());
}

// The sides are set from counts of pixels. ConvertBitmap starts its dialog from them and turns the
// user's answer back into whole pixels.
void TakeSize(tagExportInfo& settings, const CBitmap& bitmap) {
    settings.SetSize(TCUnit{double(bitmap.Width())}, TCUnit{double(bitmap.Height())});
}

} // namespace

// The order matters. The format is first chosen from the bitmap alone, then Validate fits it to
// the filter, and the last two steps judge or overrule what Validate left. A false means that a
// pointer was null; the settings are untouched then.
bool FilterManager::DefaultExportSettings(tagExportInfo* settings, const Filter* filter,
                                          const CBitmap* bitmap, int bitsPerPixel, int compression,
                                          bool isIndex) {
    if (!TC_VERIFY(bitmap) || !settings || !filter)
        return false;
    // A quality such as 90, passed where the depth belongs, shows up here. It is logged and the
    // export goes on.
    if (constexpr int most = 64; bitsPerPixel > most)
        TCTraceError(FormatA(
            "%d bits a pixel are asked for, and the nearest depth is taken: it is no quality", bitsPerPixel));
    const Filter::ExportCaps caps        = filter->GetExportCaps();
    const bool               transparent = bitmap->IsTransparent();

    ChooseCompression(*settings, compression, isIndex);
    TakeSize(*settings, *bitmap);
    settings->resolution  = bitmap->GetSafeXResolution();
    settings->flags       = 0;
    settings->dither      = DitherMode::None;
    settings->palette     = PaletteType::Optimised;
    settings->transparent = transparent && caps.transparentFormats;
    settings->profile     = CColourProfile::GetProfile(bitmap->GetProfile());

    const Kernel::ColourOrder::Type order = bitmap->GetColourOrder();
    // A depth of -1 keeps the bitmap's own format; any other is matched with its colour order.
    settings->pixelFormat                 = bitsPerPixel == -1 ? Kernel::GetImageType(*bitmap)
                                                               : Kernel::GetTypeFromBitsPerPixel(bitsPerPixel, order);
    // The filter has no grey format, so greys have to go by way of a palette. Opaque ones are set
    // to Pal8 whatever depth was asked for; transparent ones keep the format chosen above, with a
    // palette of greys only.
    if ((order == Kernel::ColourOrder::Grey || order == Kernel::ColourOrder::GreyAlpha) &&
        !Kernel::IsMONO(caps.AllSupportedFormats())) {
        settings->palette = transparent ? PaletteType::GreyOnly : PaletteType::Grey;
        if (!transparent)
            settings->pixelFormat = Kernel::SupportedFormat::Pal8;
    } else if (!transparent && bitsPerPixel == -1) {
        // Pixels may have room for alpha although the picture is opaque. Dropping it here keeps
        // the file from getting a channel that says nothing.
        settings->pixelFormat = Kernel::NearestNonAlphaFormat(settings->pixelFormat);
    } else if (COLORREF key;
               bitsPerPixel == -1 && bitmap->GetTransparencyColour(key) && settings->transparent &&
               !filter->Supports(bitmap)) { // its layout has no alpha, and the nearest would have none either
        // Only the existence of a key colour counts, not its value. The search is limited to the
        // filter's transparent formats, so the clear parts survive.
        settings->pixelFormat =
            Kernel::NearestSupportedFormat(settings->pixelFormat, caps.transparentFormats);
    }
    // Validate is skipped in one case: transparent greys at their own depth which the codec can
    // hold although the filter does not list them. It would turn them into a format that is
    // listed.
    if (bitsPerPixel != -1 || !settings->transparent || !WritesGreysWithAlpha(*filter, *bitmap))
        settings->Validate(caps);
    // Must follow Validate, which may be what brought the format down to Pal1. Of its two entries
    // one goes to the clear pixels, which leaves one for a colour.
    if (settings->transparent && settings->pixelFormat == Kernel::SupportedFormat::Pal1)
        settings->transparent = HasOneColour(*bitmap); // there is no room for more
    // Comes last, so that nothing above can put a colour palette or transparency back.
    if (filter->GetGuid() == FormatId::FaxG4) {
        settings->palette     = PaletteType::Grey;
        settings->transparent = false;
    }
    return true;
}

bool FilterManager::DefaultExportSettings(tagExportInfo& settings, const GUID& format, const CBitmap* bitmap,
                                          int bitsPerPixel, int compression, bool isIndex) const {
    return GetExportInfo(format, settings) &&
           DefaultExportSettings(&settings, ExportFilterFromGuid(format), bitmap, bitsPerPixel, compression,
                                 isIndex);
}

bool FilterManager::Save(const CBitmap* bitmap, const CString& path, const GUID& format,
                         const tagExportInfo* settings) {
    // Stays alive while SaveWith runs. SaveWith reports through static functions of SaveRequest,
    // and is not handed this object.
    const SaveRequest request(path);
    return SaveWith(*this, ExportFilterFromGuid(format), path, bitmap, settings);
}

bool FilterManager::Save(const CBitmap* bitmap, RawData& file, const GUID& format,
                         const tagExportInfo* settings) {
    const SaveRequest request;
    return SaveWith(*this, ExportFilterFromGuid(format), file, bitmap, settings);
}

bool FilterManager::Save(const CBitmap* bitmap, const CString& path, const GUID& format, int bitsPerPixel,
                         int compression, bool isIndex) {
    const SaveRequest request(path);
    // The folder is made before the save is tried. The overload with ready settings leaves that to
    // its caller.
    TCFileName(TCFileName(path).GetPath()).CreateFolder();
    return SaveSuiting(*this, ExportFilterFromGuid(format), path, bitmap, bitsPerPixel, compression, isIndex);
}

bool FilterManager::Save(const CBitmap* bitmap, RawData& file, const GUID& format, int bitsPerPixel,
                         int compression, bool isIndex) {
    const SaveRequest request;
    return SaveSuiting(*this, ExportFilterFromGuid(format), file, bitmap, bitsPerPixel, compression, isIndex);
}

bool FilterManager::Save(const CBitmap* bitmap, const CString& path, int bitsPerPixel, int compression,
                         bool isIndex) {
    return Save(bitmap, path, GetGuidFromExtn(TCFileName(path).GetExt()), bitsPerPixel, compression, isIndex);
}

bool FilterManager::Save(const Kernel::CBaseBitmap* base, RawData& file, const GUID& format, int bitsPerPixel,
                         int compression, bool isIndex) {
    // The cast gives null for a null base as well, so that is refused in the same way.
    const auto* const bitmap = dynamic_cast<const CBitmap*>(base);
    return bitmap ? Save(bitmap, file, format, bitsPerPixel, compression, isIndex)
                  : SaveRequest::Refuse("it is no bitmap of this library");
}

bool FilterManager::Save(Filter* filter, RawData& file, const CBitmap* bitmap, const tagExportInfo* given) {
    const SaveRequest request;
    if (const char* const missing = WhatIsMissing(filter, bitmap, given))
        return SaveRequest::Refuse(missing);
    tagExportInfo settings = *given;
    // Saves again with a higher compression until the file is smaller than the target. With a
    // target of 100000 and a step of 5, compression 20 giving 150000 bytes leads to 25; if that
    // gives 99000 the loop ends. A target that cannot be reached is no failure: the last file is
    // kept and the answer is true.
    while (filter->Save(file, bitmap, &settings) && file) {
        const int last = settings.compression;
        if (settings.targetFileSize <= 0 || !filter->StepCompression() ||
            file->GetSize() < size_t(settings.targetFileSize) || last > filter->StepCompressionEnd())
            return true;
        settings.SetCompression(last + filter->StepCompressionStep(), false);
        // If SetCompression did not raise the value, its range is used up. Without this test the
        // loop would write the same file for ever.
        if (settings.compression <= last)
            return true;
        // Emptied so that the loop's test on file sees the next attempt's result and not this one.
        file = nullptr;
    }
    return SaveRequest::Refuse("its filter gave no file");
}

bool FilterManager::Save(Filter* filter, const CString& path, const CBitmap* bitmap,
                         const tagExportInfo* settings) {
    const SaveRequest request(path);
    if (const char* const missing = WhatIsMissing(filter, bitmap, settings))
        return SaveRequest::Refuse(missing);
    // The filter writes straight to the path unless it has to try several compressions. Those
    // attempts go to memory, so only the final one reaches the disk.
    if (settings->targetFileSize <= 0 || !filter->StepCompression())
        return filter->Save(path, bitmap, settings);
    RawData file;
    return Save(filter, file, bitmap, settings) && TovixIMG::SaveFile(file, path);
}

// Converts within the bitmap's own container format. Null has several meanings: no bitmap or
// filter, a cancelled dialog, nothing to change, or a failure, of which only the last shows a
// message.
FilterManager::Bitmap FilterManager::ConvertBitmap(const CBitmap* bitmap, RawData& file) {
    Filter* const filter = bitmap ? ExportFilterFromGuid(bitmap->GetContainerFormat()) : nullptr;
    if (!filter)
        return nullptr;
    tagExportInfo settings = filter->GetExportInfo();
    TakeSize(settings, *bitmap);
    settings.resolution  = bitmap->GetSafeXResolution();
    settings.pixelFormat = Kernel::GetImageType(*bitmap);
    if (CRasterExportDialog(filter, &settings, nullptr).DoModal() != IDOK)
        return nullptr;
    // The user may have set the sides in other units, so they are turned into pixels at the chosen
    // resolution, rounded, and kept at 1 or more.
    const auto pixels = [&](const TCUnit& side) {
        return std::max(RoundHalfUp(side.Get(4, settings.resolution)), 1);
    };
    const CSize size(pixels(settings.width), pixels(settings.height));
    const bool  resized = size != bitmap->Size();
    // The user confirmed, but neither size nor format would change, so nothing is written.
    if (!resized && settings.Suits(*bitmap))
        return nullptr;

    const Bitmap scaled = resized ? CreateScaledCopy(*bitmap, size, ResampleOption::Smooth) : nullptr;
    if (scaled)
        scaled->SetResolution(settings.resolution, settings.resolution);
    const CPtr<const CBitmap> exported =
        CreateExportBitmap(resized ? scaled.get() : bitmap, &settings, filter);
    if (!exported || !filter->Save(file, exported.get(), &settings)) {
        constexpr int exclamation = 0x30;
        AfxMessageBox(LoadLocalisedString(TextId::ConversionFailed), exclamation);
        return nullptr;
    }
    const Bitmap converted =
        boost::const_pointer_cast<CBitmap>(exported); // a new one, which nobody else holds
    converted->SetContainerFormat(filter->GetGuid());
    return converted;
}

FilterManager::Bitmap FilterManager::ResizeBitmap(const CBitmap* bitmap, CSize size, bool exact) {
    if (!bitmap)
        return nullptr;
    // Unless exact is set, size is only a box, and GetThumbnailRect settles the sides within it.
    if (!exact)
        size = bitmap->GetThumbnailRect(size).Size();
    return CreateScaledCopy(*bitmap, size, ResampleOption::Smooth);
}

} // namespace TovixGDI
