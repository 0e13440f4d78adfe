/*
 * Imports a file by decoding it and packing it as a resource bitmap, and exports by turning the
 * export options into a Reduction, applying it and encoding the result. Plan builds that Reduction
 * for single pictures and lists alike, so depth, palette and matte follow the same rules. A
 * metafile export unwraps the bitmap that the metafile carries and goes on to the handle export,
 * except for 40-bit pictures, which the FilterManager saves.
 */
#include "src/oldfilters/LeadFileFilter.h"

#include "platform/common/Progress.h"
#include "platform/pixels/PixelServices.h"
#include "src/filters/FilterManager.h"
#include "src/oldfilters/LeadBitmaps.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/oldfilters/Reduction.h"
#include "src/winmetafile/DiBitmap.h"

namespace TovixGDI {

using namespace FileFilterResult;

namespace {

// Shared by all filters of this kind; being atomic, it can be set on one thread while another
// exports.
std::atomic<unsigned> ownCommand = 0;

// Transparency at 24 bits needs an alpha channel, hence 32. Other depths stay: 8 with transparency
// is still 8.
int GetDepth(const CExportOptions& options) {
    return options.bitDepth == 24 && options.transparent ? 32 : options.bitDepth;
}

// What single pictures and lists share
Reduction Plan(const CExportOptions& options, int bitsPerPixel, bool countsColours, Reduction::Key key) {
    // The dither option is cast, so its numbers must be those of DitherMode.
    Reduction plan{.bitsPerPixel = bitsPerPixel, .dither = DitherMode(options.dither), .key = key};
    // The number of colours counts for GIF only, which is why FileExport puts its own filter id
    // into the options first.
    if (countsColours && options.filterId == Lead::Gif && options.numColours >= 1)
        plan.colours = options.numColours;
    if (!options.optimisedPalette) {
        plan.palette = GetFixedPalette(bitsPerPixel);
        plan.colours = bitsPerPixel == 4 ? 16 : plan.colours;
    }
    // At 32 bits the alpha is kept, so there is no matte. Below that one is used if asked for, or
    // if no key can carry the transparency.
    if (bitsPerPixel < 32 && (options.useMatteColour || key == Reduction::NoKey))
        plan.matte = options.GetMatte();
    return plan;
}

// Compression 1 picks the first variant and 2 the second: TIFF at 24 bits with cmyk and
// compression 1 gives TiffCmykLzw. Below 24 bits the cmyk option has no effect on plain TIFF, and
// for BMP compression 2 means none.
int ChooseFormat(int format, const CExportOptions& options) {
    const auto byCompression = [&](int plain, int first, int second) {
        return options.compression == 1 ? first : options.compression == 2 ? second : plain;
    };
    if (format == Lead::TiffCmyk || (format == Lead::Tiff && options.bitDepth >= 24 && options.cmyk))
        return byCompression(Lead::TiffCmyk, Lead::TiffCmykLzw, Lead::TiffCmykPackBits);
    if (format == Lead::Tiff)
        return byCompression(Lead::Tiff, Lead::TiffLzw, Lead::TiffPackBits);
    return format == Lead::Bmp ? byCompression(Lead::Bmp, Lead::BmpRuns, Lead::Bmp) : format;
}

// Formats not listed count as keeping transparency, so a new opaque one must be added here or its
// pictures will not be laid on the matte.
bool KeepsTransparency(int format) {
    constexpr int opaque[] = {Lead::Jpeg, Lead::JpegLossy, Lead::Bmp,         Lead::BmpRuns,
                              Lead::Gem,  Lead::TiffCmyk,  Lead::TiffCmykLzw, Lead::TiffCmykPackBits};
    return std::ranges::find(opaque, format) == std::end(opaque);
}

// Turns quality, where more is better, into a factor where less is better: 100 gives 2, 85 gives
// 15 * 253 / 100 + 2 = 39, and 0 gives 255. The factor 0 stands for lossless, which JpegLossy
// cannot have.
int ChooseQualityFactor(int format, const CExportOptions& options) {
    return options.lossless && format != Lead::JpegLossy
               ? 0
               : (100 - std::clamp(options.quality, 0, 100)) * 253 / 100 + 2;
}

} // namespace

void CFilterLeadTools::SetCmdId(unsigned id) { ownCommand = id; }

int CFilterLeadTools::FileImport(const CString& path, Imported& picture, TCProgress*, const int*) {
    const TovixIMG::Source file(path);
    LeadBitmap             bitmap;
    // A file without any bytes answers Failed, not NotRecognised.
    if (const Lead::Result result = Lead::Load(file, bitmap); result != Lead::Done)
        return result == Lead::NotRecognised && !Lead::Bytes(file).empty() ? NotRecognised : Failed;

    auto packed = std::make_unique<CResourceBitmap>();
    // Transparent parts are laid on white, as the import keeps no alpha.
    if (!Reduce({&bitmap, 1}, {.matte = RGB(255, 255, 255)}) ||
        !packed->FromMemory(TovixPixels::ToDib(bitmap.view), true))
        return Failed;
    packed->SetOriginalFilename(path);
    if (bitmap.xResolution > 0)
        packed->SetUpi(bitmap.xResolution);
    // Set only at the end, so a failed import leaves the caller's picture as it was.
    picture = std::move(packed);
    return Done;
}

int CFilterLeadTools::FileExport(const CString& path, LeadBitmap& handle, TCProgress* progress,
                                 const CExportOptions* given) {
    CExportOptions options = given ? *given : CExportOptions();
    // Taking the handle over here is what empties the caller's one, on failure too.
    LeadBitmap     bitmap  = std::exchange(handle, {});
    options.filterId       = GetFilterId();
    if (progress)
        progress->SetRange(0, bitmap.view.height, 1, false);
    else if (!callback)
        SendCommand(ownCommand, 0, bitmap.view.height);

    const int format   = ChooseFormat(GetFilterId(), options);
    bitmap.xResolution = bitmap.yResolution = options.resolution;
    // Tested on the chosen format, since TIFF may have become TiffCmyk, which is opaque. Clearing
    // the option makes ConvertBitmap use no key, and the limit of 24 bits is needed because Plan
    // sets no matte at 32.
    if (bitmap.HasTransparency() && !KeepsTransparency(format)) { // it lies on the matte
        options.transparent = 0;
        options.bitDepth    = std::min(options.bitDepth, 24);
    }
    const bool saved =
        ConvertBitmap(bitmap, options) &&
        TovixIMG::SaveFile(Lead::Save(bitmap, format, GetDepth(options), ChooseQualityFactor(format, options),
                                      format == Lead::Gif && options.interlaced),
                           path);
    if (progress)
        progress->Complete();
    return saved ? Done : Failed;
}

int CFilterLeadTools::FileExport(const CString& path, const CGDIMetafile* picture, TCProgress* progress,
                                 const CExportOptions* options) {
    const auto* const carrier = dynamic_cast<const CLtBitmapFile*>(picture);
    if (!carrier)
        return Failed;
    const CBitmap* const bitmap = carrier->GetBitmap().get();
    // The FilterManager is used only if the bitmap and the options both say 40 bits. In all other
    // cases the carried handle is exported, and emptied by that.
    if (!bitmap || bitmap->GetBitsPerPixel() != 40 || !options || options->bitDepth != 40) {
        LeadBitmap* const handle = carrier->GetBitmapHandle();
        return handle ? FileExport(path, *handle, progress, options) : Failed;
    }

    const GUID           format  = GetFilterId() == Lead::Tiff   ? FormatId::Tiff
                                   : GetFilterId() == Lead::Jpeg ? FormatId::Jpeg
                                                                 : GUID();
    FilterManager* const manager = FilterManager::GetInstance();
    tagExportInfo        settings;
    if (!manager || !manager->GetExportInfo(format, settings))
        return Failed;
    settings.SetFormat(Kernel::SupportedFormat::Cmyk32);
    // Transparency is passed on for TIFF only, as JPEG has none.
    settings.SetTransparent(format == FormatId::Tiff && options->transparent);
    return manager->Save(manager->ExportFilterFromGuid(format), path, bitmap, &settings) ? Done : Failed;
}

// With forList the options' number of colours is ignored. The transparent colour gets the first
// palette entry.
int CFilterLeadTools::ConvertBitmap(LeadBitmap& bitmap, const CExportOptions& options, bool forList) {
    Reduction plan          = Plan(options, GetDepth(options), !forList,
                          options.transparent ? Reduction::FirstEntry : Reduction::NoKey);
    plan.transparencyDither = DitherMode(options.transparencyDither);
    return Reduce({&bitmap, 1}, plan);
}

// The handle lies over the bitmap's own pixels, and the result is copied back into the same
// bitmap. Dithering of the transparency is turned off, whatever the options say.
int CFilterLeadTools::ConvertBitmap(CLtBitmap& bitmap, const CExportOptions& options) {
    CExportOptions undithered     = options;
    undithered.transparencyDither = 0;
    LeadBitmap handle;
    return LTCreateHandleFromBitmap(handle, bitmap) && ConvertBitmap(handle, undithered) &&
           LTCreateBitmapFromHandle(handle, bitmap);
}

// All frames go through one Reduce, which gives them a common palette. mapPixels asks for a key
// even without transparency; it takes the first entry of an optimised palette, but the last of a
// fixed one. The depth is used as given, so 24 does not become 32 here.
int CFilterLeadTools::ConvertBitmapList(LeadBitmapList& frames, const CExportOptions& options) {
    const bool keyed = options.transparent || options.mapPixels;
    return Reduce(frames, Plan(options, options.bitDepth, true,
                               !keyed                     ? Reduction::NoKey
                               : options.optimisedPalette ? Reduction::FirstEntry
                                                          : Reduction::LastEntry));
}

// The file's alpha counts only at 32 bits; a key colour or a transparent palette entry is enough
// at any depth.
bool CFilterLeadTools::IsTransparent(const LeadBitmap& bitmap, const Lead::FileInfo& file) {
    return bitmap.keyColour || bitmap.view.transparentIndex >= 0 ||
           (file.bitsPerPixel == 32 && file.hasAlpha);
}

void CFilterLeadTools::BlendMatte(LeadBitmap& bitmap, COLORREF matte) { BlendOntoMatte(bitmap.view, matte); }

void CFilterLeadTools::BlendMatte(CLtBitmap& bitmap, COLORREF matte) {
    if (bitmap.IsTransparent())
        Kernel::BlendMatteWithAlpha(bitmap, matte);
}

bool CFilterLeadTools::BlendMatteList(LeadBitmapList& frames, COLORREF matte) {
    for (LeadBitmap& frame : frames)
        BlendMatte(frame, matte);
    return true;
}

// The alpha is released after the mask has been made from it, and even if the mask came out empty
// and the answer is 0.
int CFilterLeadTools::CreateMaskFromAlpha(LeadBitmap& mask, LeadBitmap& alpha, bool freeAlpha, int dither) {
    mask = {{MaskFromAlpha(alpha.view, DitherMode(dither))}};
    if (freeAlpha)
        alpha = {};
    return !mask.view.IsEmpty();
}

// Paints the key colour where the mask is set. If no mask can be made the bitmap is not painted,
// though freeAlpha has emptied the alpha by then.
bool CFilterLeadTools::MakeColourKeyTransparent(LeadBitmap& bitmap, LeadBitmap& alpha, COLORREF key,
                                                bool freeAlpha, int dither) {
    LeadBitmap mask;
    return CreateMaskFromAlpha(mask, alpha, freeAlpha, dither) && PaintKey(bitmap, mask.view, key);
}

} // namespace TovixGDI
