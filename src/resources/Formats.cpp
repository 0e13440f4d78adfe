/*
 * Answers questions about picture formats by asking the published FilterManager: who reads a
 * format, what its extension is, which format can hold a bitmap. Encoding builds on this:
 * EncodeExactly settles a format through GetHoldingFormat and passes it to EncodePicture, and
 * GetBestFormat puts the manager's own choice through the same test.
 */
#include "src/resources/Formats.h"

#include "platform/codecs/Libraries.h"
#include "platform/objects/FileHead.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/View.h"
#include "src/bitmaps/PictureCodecs.h"

#include <algorithm>

namespace TovixGDI {

using namespace std::string_view_literals;

Filter* FindImportFilter(const GUID& format) {
    const FilterManager* const filters = FilterManager::GetInstance();
    return filters ? filters->ImportFilterFromGuid(format) : nullptr;
}

Filter* FindImportFilter(const CString& extension) {
    const FilterManager* const filters = FilterManager::GetInstance();
    return filters && !extension.empty() ? filters->ImportFilterFromExtn(extension) : nullptr;
}

CString GetFormatExtension(const GUID& format) {
    const FilterManager* const filters = FilterManager::GetInstance();
    // The export filter's extension goes first; a format that can only be read falls back to its
    // import filter's default.
    if (filters && filters->HasExportFilter(format))
        return filters->GetExtensionFromGuid(format);
    const Filter* const filter = FindImportFilter(format);
    return filter ? filter->GetDefaultExtension() : CString();
}

GUID GetHoldingFormat(const CBitmap& bitmap, const GUID& wanted) {
    const FilterManager* const   filters = FilterManager::GetInstance();
    const TovixIMG::Codec* const codec   = TovixIMG::Codec::Find(wanted);
    // The wanted format must have both an export filter and a codec that can hold the picture. A
    // CMYK bitmap wanted as PNG, which has no inks, therefore ends as TIFF.
    if (filters && filters->HasExportFilter(wanted) && codec && codec->CanHold(TovixIMG::PictureOf(bitmap)))
        return wanted;
    return bitmap.IsCMYK() || bitmap.IsKYMC() ? FormatId::Tiff : FormatId::Png;
}

GUID GetBestFormat(const CBitmap& bitmap) {
    const FilterManager* const filters = FilterManager::GetInstance();
    // Without a manager the empty GUID fails the test in GetHoldingFormat, so the answer is still
    // PNG or TIFF.
    return GetHoldingFormat(bitmap, filters ? filters->CalculateBestSaveFormat(&bitmap) : GUID());
}

bool CanKeepFile(const GUID& format) {
    const Filter* const filter = FindImportFilter(format);
    // A vector file is not kept, even if the manager would persist its format.
    return FilterManager::PersistOriginalFormat(format, false) && !(filter && filter->IsVector());
}

Filter::RawData EncodePicture(const CBitmap& bitmap, const GUID& format, int compression,
                              const Filter::RawData& profile, int targetSize) {
    FilterManager* const filters = FilterManager::GetInstance();
    tagExportInfo        settings;
    if (!filters || !filters->DefaultExportSettings(settings, format, &bitmap, -1, compression, false))
        return nullptr;
    // These two follow the default settings, so that the defaults can't replace them.
    settings.profile        = profile;
    settings.targetFileSize = targetSize;
    Filter::RawData file;
    // A save that reports success but leaves no bytes counts as a failure.
    return filters->Save(&bitmap, file, format, &settings) && file && file->GetSize() ? file : nullptr;
}

// The filter for HD Photo writes 8 bits a channel, and all of them only at compression 0.
Filter::RawData EncodeExactly(const CBitmap& bitmap, GUID& format, const Filter::RawData& profile) {
    Filter::ExportCaps         caps;
    const FilterManager* const filters = FilterManager::GetInstance();
    // A profile counts as lost only when the filter's capabilities are known and have no place for
    // it.
    const bool losesProfile = profile && filters && filters->GetExportCaps(format, caps) && !caps.profile;
    // JPEG always counts as a change, whatever its quality. HD Photo does so for wide bitmaps,
    // which its 8 bits a channel would cut down.
    const bool changes      = format == FormatId::Jpeg || losesProfile || !KeepsShades(bitmap, format) ||
                         (format == FormatId::HdPhoto && TovixPixels::IsWide(bitmap.GetIteratorType()));
    // PNG is only asked for here; GetHoldingFormat still turns it into TIFF for inks. The caller's
    // format is changed even if the encoding then fails.
    format = GetHoldingFormat(bitmap, changes ? FormatId::Png : format);
    return EncodePicture(bitmap, format, format == FormatId::HdPhoto ? 0 : CompressionPreset::Default,
                         profile);
}

bool IsPictureFile(const TCFileName& name) {
    // Each start is four bytes long, to be compared with the first four of the file. The sv suffix
    // keeps the zero bytes, at which a plain C string would end.
    constexpr std::string_view starts[] = {"%!PS"sv, "\xC5\xD0\xD3\xC6"sv, // EPS, plain and with a preview
                                           "\xD7\xCD\xC6\x9A"sv, "\1\0\x09\0"sv, "\2\0\x09\0"sv}; // WMF

    // An enhanced metafile has its signature \" EMF\" at bytes 40 to 43, so a head of exactly 44
    // bytes must end with it.
    const std::vector<BYTE> bytes = ReadFileHead(name, 44);
    const std::string       head(bytes.begin(), bytes.end());
    if (std::ranges::count(starts, head.substr(0, 4)) ||
        (head.starts_with("\1\0\0\0"sv) && head.ends_with(" EMF")))
        return true;
    const FilterManager* const filters = FilterManager::GetInstance();
    ImageInfo                  image;
    return !head.empty() && filters && filters->GetInfo(name, image);
}

} // namespace TovixGDI
