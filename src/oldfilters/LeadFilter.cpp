/*
 * Registers filters for rarely met formats and lets them read, preview and write files through the
 * Lead functions. The head of a file gives a Lead format number, which the import table turns into
 * a GUID; a filter loads from a path only if that GUID equals its own. Loading decodes the pixels
 * first, then reads the information, and joins both in FinaliseImport. Saving runs the other way:
 * a CLtBitmap becomes a LeadBitmap handle, which is written into memory before the disk is
 * touched.
 */
#include "src/oldfilters/LeadFilter.h"

#include "platform/base/TextIds.h"
#include "platform/objects/FileHead.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/FormatKinds.h"
#include "src/filters/FilterManager.h"
#include "src/filters/Refusal.h"
#include "src/filters/Registration.h"
#include "src/oldfilters/LeadBitmaps.h"

#include <algorithm>

namespace TovixGDI {

using Kernel::CPtr;
using TovixIMG::Source;

namespace {

// GetGUIDFromLTType and GetLTTypeFromGUID search this table as well and take the first match, so a
// row added or removed here also changes which files are recognised.
constexpr FilterRegistration imports[] = {
    {TextId::Gem, FormatId::Gem, u"img", true, Lead::Gem},
    {TextId::Hpgl, FormatId::Hpgl, u"hgl,hpgl", false, Lead::Hpgl},
    {TextId::FlashPix, FormatId::FlashPix, u"fpx", true, Lead::FlashPix, 24},
    {TextId::Pict, FormatId::Pict, u"pct", false, Lead::Pict},
    {TextId::Drw, FormatId::Drw, u"drw", false, Lead::Drw},
    {TextId::Wpg, FormatId::Wpg, u"wpg", true, Lead::Wpg},
    {TextId::Photoshop, FormatId::Psd, u"psd", true, Lead::Psd, -1, -1},
    {TextId::Dwg, FormatId::Dwg, u"dwg", false, Lead::Dwg, -1, -1},
    {TextId::Dxf, FormatId::Dxf, u"dxf", false, Lead::Dxf, -1, -1},
    {TextId::Cgm, FormatId::Cgm, u"cgm", false, Lead::Cgm, -1, -1}};

// GetExportCaps and GetExportDialogTitle have a case for each of these formats, so a new row needs
// one in both.
constexpr FilterRegistration exports[] = {
    {TextId::Gem, FormatId::Gem, u"img", true, Lead::Gem, 0},
    {TextId::FlashPix, FormatId::FlashPix, u"fpx", true, Lead::FlashPix, 0}};

// Reads the head alone, so that a file of a foreign format is turned away early. A null GUID means
// that it was not recognised.
GUID IdentifyFile(const CString& path) {
    return GetGUIDFromLTType(Lead::Identify(ReadFileHead(path, Lead::headSize)));
}

} // namespace

void LTRegisterFilters(FilterManager* manager) {
    RegisterFilterTable(*manager, Filter::ImportFilter, imports, MakeFilter<FilterLeadTools>);
    RegisterFilterTable(*manager, Filter::ExportFilter, exports, MakeFilter<FilterLeadTools>);
}

// Besides those of the table, numbers that older documents hold
GUID GetGUIDFromLTType(int format) {
    // The three numbers after FlashPix have to be folded into it before the search, which compares
    // for equality.
    if (format > Lead::FlashPix && format <= Lead::FlashPix + 3)
        format = Lead::FlashPix;
    if (const auto row = std::ranges::find(imports, format, &FilterRegistration::leadFormat);
        row != std::end(imports))
        return row->guid;
    if (format == 15)
        return {0xE04E5EB4, 0x4350, 0x4B0D, {0x9E, 0x40, 0x49, 0x5B, 0x63, 0xBE, 0xAA, 0x79}};
    if (format == 116)
        return {0xCA3B77FD, 0x9D49, 0x4FCD, {0xA0, 0xB5, 0xF3, 0x31, 0x76, 0xFB, 0xDB, 0xD5}};
    // Three numbers share one GUID here, and whatever is still unknown gets the null GUID, which
    // GetInfo treats as failure.
    return format == 16 || format == 63 || format == 64 ? FormatId::Eps : GUID();
}

// Not a full inverse of GetGUIDFromLTType: FlashPix + 2 comes back as FlashPix, and the EPS GUID,
// which has no row, gives -1.
int GetLTTypeFromGUID(const GUID& format) {
    const auto row = std::ranges::find(imports, format, &FilterRegistration::guid);
    return row == std::end(imports) ? -1 : row->leadFormat;
}

Filter::ExportCaps FilterLeadTools::GetExportCaps() const {
    using namespace Kernel::SupportedFormat;
    return {.opaqueFormats = guid == FormatId::Gem        ? Pal1
                             : guid == FormatId::FlashPix ? Pal8 | Bgr24
                                                          : Type()};
}

CString FilterLeadTools::GetExportDialogTitle() const {
    return guid == FormatId::FlashPix ? LoadLocalisedString(TextId::FlashPixTitle)
           : guid == FormatId::Gem    ? LoadLocalisedString(TextId::GemTitle)
                                      : Filter::GetExportDialogTitle();
}

// The file size is filled in before the format is known, so it is set even when the result is
// false.
bool FilterLeadTools::GetInfo(Bytes file, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = file.size();
    const GUID     format = GetGUIDFromLTType(Lead::Identify(file));
    Lead::FileInfo found;
    if (!format || Lead::GetInfo(file, found) != Lead::Done)
        return false;
    // Assigns through the base class, which leaves what ImageInfo adds to it as the caller had it.
    // The members below are set afterwards, so that their values stand.
    static_cast<TovixIMG::ImportLib::Info&>(image) = found;

    image.format     = format;
    image.frameCount = found.frameCount;
    // Any order other than CMYK is reported as BGR.
    image.colourOrder =
        found.colourOrder == Kernel::ColourOrder::Cmyk ? found.colourOrder : Kernel::ColourOrder::Bgr;
    return true;
}

bool FilterLeadTools::GetInfo(const CString& path, ImageInfo& image, tagImportInfo* wanted,
                              DefaultImportInfo* settings) {
    return IdentifyFile(path) && GetInfo(Bytes(Source(path)), image, wanted, settings);
}

CPtr<CBitmap> FilterLeadTools::Load(Bytes file, tagImportInfo* wanted, DefaultImportInfo* settings) {
    const CPtr<CBitmap> bitmap = LTLoadImageMemory(file, -1, guid, wanted);
    ImageInfo           image;
    // GetInfo runs only once there is a bitmap; if either fails, the result is null.
    return bitmap && GetInfo(file, image, wanted, settings) ? FinaliseImport(bitmap.get(), image, wanted)
                                                            : nullptr;
}

CPtr<CBitmap> FilterLeadTools::Load(const CString& path, tagImportInfo* wanted, DefaultImportInfo* settings) {
    // Stricter than GetInfo: a filter for Gem describes a Wpg file, but returns null when asked to
    // load it.
    return IdentifyFile(path) == guid ? Load(Bytes(Source(path)), wanted, settings) : nullptr;
}

void FilterLeadTools::GetPreview(const CString& path, Previews& previews, const CSize& box, tagImportInfo*) {
    const CPtr<CBitmap> bitmap = LTLoadImage(path, 32, guid);
    if (const auto preview =
            bitmap ? FilterManager::ResizeBitmap(bitmap.get(), GetThumbnailSize(bitmap->Size(), box), true)
                   : nullptr)
        previews.push_back(preview);
}

bool FilterLeadTools::Save(RawData& file, const CBitmap* given, const tagExportInfo* settings) {
    constexpr int     bestQuality = 2;
    const auto* const bitmap      = dynamic_cast<const CLtBitmap*>(given);
    LeadBitmap        handle;
    // The cast turns a null bitmap into null too, so this one test also refuses a missing bitmap.
    if (!bitmap || !settings || !LTCreateHandleFromBitmap(handle, *bitmap))
        return SaveRequest::Refuse("its format takes no such bitmap");
    handle.xResolution = handle.yResolution = settings->resolution;
    return LTSaveImage(handle, file, GetLeadFormat(), Kernel::BitsPerPixel(settings->pixelFormat),
                       bestQuality) ||
           SaveRequest::Refuse("its format cannot hold it, or the program that writes it is not installed");
}

bool FilterLeadTools::Save(const CString& path, const CBitmap* bitmap, const tagExportInfo* settings) {
    if (bitmap && !dynamic_cast<const CLtBitmap*>(bitmap)) {
        CLtBitmap copy;
        // The copy is a CLtBitmap, so the inner call skips this branch and the recursion ends
        // after one step.
        return copy.CreateFromBaseBitmap(bitmap) && Save(path, &copy, settings);
    }
    RawData file;
    // The path is written only after the encoding has succeeded, so a refused export leaves an
    // existing file alone.
    return Save(file, bitmap, settings) && TovixIMG::SaveFile(file, path);
}

} // namespace TovixGDI
