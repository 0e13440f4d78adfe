/*
 * Imports and exports files through the filter that FilterManager finds for the GUID in the row,
 * which the derived class sets at construction. An import turns the loaded bitmap into a packed
 * DIB picture, with 32 bits if it is transparent. An export takes its bitmap from a LeadBitmap
 * handle or from a CLtBitmapFile, and the row's exports value picks the route: SaveByQuality
 * through the manager, LibPNG for pictures alone, or a refusal.
 */
#include "src/oldfilters/BridgeFilters.h"

#include "src/bitmaps/PictureCodecs.h"
#include "src/filters/FilterManager.h"
#include "src/oldfilters/LeadBitmaps.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/winmetafile/DiBitmap.h"

#include <algorithm>

namespace TovixGDI {

using namespace FileFilterResult;
using Kernel::CPtr;

namespace {

// Null: that depth cannot be had.
CPtr<const CLtBitmap> AtDepth(const CPtr<const CLtBitmap>& bitmap, int bitsPerPixel) {
    if (bitmap->GetBitsPerPixel() == bitsPerPixel)
        return bitmap;
    // Between palettes the way leads through colours.
    const CPtr<CLtBitmap> copy = bitmap->Clone();
    // The change is made on a clone because the caller's bitmap is const. With a palette, 8 bits
    // reach 4 by way of 24; a bitmap without one is converted in a single step. A step that fails
    // ends the chain, and the half-converted clone is dropped.
    return copy && (!copy->HasPalette() || copy->SetColourDepth(24)) && copy->SetColourDepth(bitsPerPixel)
               ? copy
               : nullptr;
}

} // namespace

int CFileFilterBridge::FileImport(const CString& path, Imported& picture, TCProgress*,
                                  const int* subsampling) {
    FilterManager* const manager = FilterManager::GetInstance();
    tagImportInfo        wanted;
    wanted.SetRgbOnly(true); // through the file's profile
    if (row.subsamples && subsampling)
        wanted.SetSubsamplingIndex(*subsampling);
    const CPtr<CLtBitmap> bitmap =
        manager ? AsLtBitmap(manager->Load(manager->ImportFilterFromGuid(row.format), path, &wanted, nullptr))
                : nullptr;
    // A 32-bit JPEG is brought to 24 bits before the transparency test below, so that its fourth
    // channel is not taken for alpha.
    if (!bitmap ||
        (row.format == FormatId::Jpeg && bitmap->GetBitsPerPixel() == 32 && !bitmap->SetColourDepth(24)))
        return Failed;

    const bool isTransparent = bitmap->IsTransparent();
    if (isTransparent && !bitmap->SetColourDepth(32)) // a clear entry of a palette becomes alpha
        return Failed;
    std::unique_ptr<CDiBitmap> packed =
        isTransparent ? std::make_unique<CResourceBitmap>() : std::make_unique<CDiBitmap>();
    const std::vector<BYTE> dib = TovixPixels::ToDib(*bitmap);
    if (!packed->FromMemory(isTransparent ? CDiBitmap::NameAlpha(dib) : dib, true))
        return Failed;
    packed->SetOriginalFilename(path);
    packed->SetUpi(row.forces96Dpi ? 96 : bitmap->GetSafeXResolution());
    // The caller's picture is replaced only here, so each failure above leaves it as it was.
    picture = std::move(packed);
    return Done;
}

bool CFileFilterBridge::SaveByQuality(const CString& path, const CPtr<const CLtBitmap>& bitmap,
                                      const CExportOptions& options) const {
    FilterManager* const manager = FilterManager::GetInstance();
    tagExportInfo        settings;
    if (!manager || !manager->GetExportInfo(row.format, settings))
        return false;
    const bool isJpeg = row.format == FormatId::Jpeg;
    // Compression runs against quality: 85 gives 15, and 130 is first cut to 100 and gives 0.
    settings.SetCompression(100 - std::clamp(options.quality, 0, 100), false);
    settings.SetTransparent(!isJpeg && options.transparent);
    // This depends on the transparency set just before, so the two steps must stay in this order.
    settings.SetFormat(settings.transparent ? Kernel::SupportedFormat::Bgr32
                                            : Kernel::SupportedFormat::Bgr24);
    settings.SetRes(options.resolution);
    const CPtr<const CLtBitmap> saved = isJpeg ? AtDepth(bitmap, 24) : bitmap;
    return manager->Save(manager->ExportFilterFromGuid(row.format), path, saved.get(), &settings);
}

int CFileFilterBridge::FileExport(const CString& path, LeadBitmap& handle, TCProgress*,
                                  const CExportOptions* options) {
    const CPtr<CLtBitmap> bitmap = row.exports == Row::ByQuality ? LTCreateBitmapFromHandle(handle) : nullptr;
    return bitmap && SaveByQuality(path, bitmap, options ? *options : CExportOptions()) ? Done : Failed;
}

int CFileFilterBridge::FileExport(const CString& path, const CGDIMetafile* picture, TCProgress*,
                                  const CExportOptions* options) {
    const auto* const     carrier = dynamic_cast<const CLtBitmapFile*>(picture);
    CPtr<const CLtBitmap> bitmap  = carrier && row.exports != Row::Nothing ? carrier->GetLtBitmap() : nullptr;
    if (!bitmap)
        return Failed;
    if (row.exports == Row::ByQuality)
        return SaveByQuality(path, bitmap, options ? *options : CExportOptions()) ? Done : Failed;
    // Without options the depth stays as it is. It also stays for 32 bits and for a transparent
    // export, where a lower depth could cost the alpha.
    if (options && options->bitDepth != 32 && !options->transparent)
        bitmap = AtDepth(bitmap, options->bitDepth);
    return TovixIMG::LibPNG::Save(bitmap.get(), path) ? Done : Failed;
}

} // namespace TovixGDI
