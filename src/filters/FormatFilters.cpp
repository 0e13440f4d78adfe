/*
 * Fits the shared CodecFilter to single formats. Constructors put compression limits, lists or
 * defaults into exportInfo, and GetCompressionTypes appends comma-separated names in the order of
 * the list. BeforeEncoding turns the caller's settings into options for the codec, while
 * AfterDecoding amends the decoded bitmap or the import info.
 */
#include "src/filters/FormatFilters.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/codecs/InstalledCodecs.h"
#include "platform/codecs/PhotoshopResources.h"
#include "src/filters/FormatIds.h"
#include "src/filters/PsdPaths.h"
#include "src/filters/Refusal.h"

#include <algorithm>

namespace TovixGDI {

using namespace TovixIMG;

namespace {

constexpr int pngLevels[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
constexpr int tiffTypes[] = {0, 1000, -1}; // by value there are only none and the most

// The list must ascend and not be empty, since its ends become the limits: 0 and 9 for PNG.
void SetScale(tagExportInfo& settings, std::span<const int> list, int usual) {
    settings.compressionList    = list;
    settings.minCompression     = list.front();
    settings.maxCompression     = list.back();
    settings.defaultCompression = usual;
    settings.SetToDefaultCompression();
}

// The ends have texts, the steps between them only their numbers.
CString NameSteps(unsigned first, std::span<const int> list, unsigned last) {
    CString names = LoadLocalisedString(first);
    // Both ends are left out, so the ten PNG levels give a text, 1 to 8 and a text. The list needs
    // at least two entries, or size() - 2 wraps round.
    for (const int step : list.subspan(1, list.size() - 2))
        names += Format(u",%d", step);
    return names + u"," + LoadLocalisedString(last);
}

} // namespace

void FilterGIF::GetPreview(const CString& path, Previews& previews, const CSize& box, tagImportInfo* wanted) {
    PreviewFrames(path, previews, box, wanted);
}

FilterPNG::FilterPNG() { SetScale(exportInfo, pngLevels, 1); }

CString FilterPNG::GetCompressionDescription() const { return LoadLocalisedString(TextId::PngCompression); }

void FilterPNG::GetCompressionTypes(CString& list) const {
    list += NameSteps(TextId::PngFastest, pngLevels, TextId::PngSmallest);
}

bool FilterPNG::AfterDecoding(CBitmap& bitmap, Bytes, const ImageInfo&, tagImportInfo*) const {
    COLORREF key;
    // Only the presence of a key matters here, not its colour. Other depths and pictures without a
    // key pass unchanged; otherwise the answer is that of the change to 32 bits.
    return bitmap.GetBitsPerPixel() != 24 || !bitmap.GetTransparencyColour(key) || bitmap.SetColourDepth(32);
}

// SetScale would not do here, as it would take the -1 at the end of the list for the maximum.
FilterTIFF::FilterTIFF() { exportInfo.compressionList = tiffTypes; }

CString FilterTIFF::GetCompressionDescription() const { return LoadLocalisedString(TextId::TiffCompression); }

void FilterTIFF::GetCompressionTypes(CString& list) const {
    list += LoadLocalisedString(TextId::Uncompressed) + u"," + LoadLocalisedString(TextId::Lzw) + u"," +
            LoadLocalisedString(TextId::PackBits);
}

void FilterTIFF::BeforeEncoding(Picture&, ExportOptions& options, const tagExportInfo& settings) const {
    const int  index    = settings.GetCompressionIndex();
    // Only a plain value can mean the most; an index that happens to equal maxCompression is just
    // a place in the list.
    const bool most     = !settings.isIndex && settings.compression == settings.maxCompression;
    options.compression = index == 1 || most ? LibTiff::Lzw
                          : index == 2       ? LibTiff::PackBits
                                             : LibTiff::Uncompressed;
    // This comes last so that the fax format overrides whatever was chosen above.
    if (guid == FormatId::FaxG4) {
        options.compression = LibTiff::Group4;
        options.transparent = false;
    }
}

FilterJPEG::FilterJPEG() { SetScale(exportInfo, compressionSteps, 1); }

CString FilterJPEG::GetCompressionDescription() const { return LoadLocalisedString(TextId::JpegCompression); }

void FilterJPEG::GetCompressionTypes(CString& list) const {
    list += NameSteps(TextId::HighestQuality, compressionSteps, TextId::HighestCompression);
}

bool FilterJPEG::Save(const CString& path, const CBitmap* bitmap, const tagExportInfo* settings) {
    // With the bitmap or the settings missing there is nothing to judge, and the call goes on to
    // CodecFilter.
    const bool refused = bitmap && settings && bitmap->IsCMYK() && settings->GetCompressionValue() == 0;
    return refused ? SaveRequest::Refuse("inks cannot go into a JPEG without compression")
                   : CodecFilter::Save(path, bitmap, settings);
}

void FilterJPEG::BeforeEncoding(Picture& picture, ExportOptions& options,
                                const tagExportInfo& settings) const {
    const int value     = settings.GetCompressionValue();
    // Turns the scale round: 1 becomes 100, 30 becomes 71 and 100 becomes 1. A negative value
    // stands for the default, and 0 is clamped to 1 and so becomes 100.
    options.compression = 101 - std::clamp(value < 0 ? settings.defaultCompression : value, 1, 100);
    if (value == 0)
        picture.xResolution = picture.yResolution = settings.resolution;
}

FilterHDPhoto::FilterHDPhoto() { exportInfo.compression = exportInfo.defaultCompression = 30; }

CString FilterJ2K::GetCompressionDescription() const { return FilterJPEG().GetCompressionDescription(); }
void    FilterJ2K::GetCompressionTypes(CString& list) const { FilterJPEG().GetCompressionTypes(list); }

void FilterJ2K::BeforeEncoding(Picture&, ExportOptions& options, const tagExportInfo& settings) const {
    // With an index, options.compression is left as it came.
    if (!settings.isIndex)
        options.compression = LibWIC::NumericCompressionIndex(settings.compression);
}

bool FilterPSD::AfterDecoding(CBitmap&, Bytes file, const ImageInfo& image, tagImportInfo* wanted) const {
    if (wanted) {
        const auto path = ReadClippingPath(GetPsdResources(file), CSize(image.width, image.height));
        // Without a path this clears a clip area set earlier. SetClipArea copies the curve, so the
        // local one may go.
        wanted->SetClipArea(path ? &*path : nullptr);
    }
    return true;
}

} // namespace TovixGDI
