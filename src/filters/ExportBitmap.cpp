#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/FormatKinds.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/bitmaps/SupportedFormats.h"
#include "src/filters/FilterManager.h"
#include "src/filters/Matte.h"
#include "src/pixelops/Conversion.h"
#include "src/pixelops/PaletteBuild.h"

namespace TovixGDI {

using namespace pixels;
using Kernel::CPtr;
using TovixIMG::Picture;

namespace {

// A copy whose pixels carry their transparency as alpha, wherever the picture has it
View CopyWithAlpha(const Picture& picture) {
    const View& from   = picture.view;
    const View  copied = TovixIMG::NewPixels(
         {IsInk(from.layout) ? Layout::Bgr32 : TovixIMG::WithAlpha(from.layout), from.width, from.height});
    if (copied.IsEmpty())
        throw std::bad_alloc();
    TovixIMG::CopyAsSeen(copied, picture);
    return copied;
}

// Else a format without alpha would show the colour that hides behind a transparent entry or key.
CPtr<CBitmap> MarkAsAlpha(const CBitmap& marked) {
    const auto copy = Kernel::MakePtr<CLtBitmap>(marked.Size(), 32);
    TovixIMG::CopyAsSeen(*copy, TovixIMG::PictureOf(marked));
    copy->SetTransparent(true);
    copy->SetResolution(marked.GetSafeXResolution(), marked.GetSafeYResolution());
    return copy;
}

CPtr<CBitmap> ToInks(const Picture& picture, const tagExportInfo& settings) {
    const bool transparent = picture.HasTransparency();
    const bool keepsAlpha  = transparent && Kernel::HasAlpha(settings.pixelFormat);
    const auto inks =
        Kernel::MakePtr<CCMYKBitmap>(picture.view.width, picture.view.height, keepsAlpha ? 40 : 32);
    if (transparent && !keepsAlpha)
        ConvertOverBackground(*inks, CopyWithAlpha(picture), settings.matte);
    else
        TovixIMG::CopyAsSeen(*inks, picture);
    return inks;
}

// With transparency entry 0 is kept for it, and has a colour that no other has. Empty: an unknown type.
std::vector<RGBQUAD> BuildExportPalette(const View& source, PaletteType type, bool transparent, int depth) {
    std::vector<RGBQUAD> palette(256);
    if (type == PaletteType::WebSafe)
        CreateWebsafePalette(palette.data(), depth, 0, transparent);
    else if (type == PaletteType::Optimised)
        palette = GatherPalette(source, depth, transparent ? std::optional<COLORREF>(0) : std::nullopt);
    else if (type == PaletteType::Grey || type == PaletteType::GreyOnly)
        CreateGrayPalette(palette.data(), depth, 0, transparent);
    else
        return {};

    palette.resize(size_t(1) << depth);
    if (transparent)
        palette[0] = ToQuad(FindUnusedColour(&palette[1], int(palette.size()) - 1));
    return palette;
}

CPtr<CBitmap> ToPalette(const Picture& picture, const tagExportInfo& settings) {
    View colours     = picture.view;
    bool transparent = settings.transparent && picture.HasTransparency();
    if (const bool usable = transparent && Describe(colours.layout).alpha && !colours.alpha;
        picture.HasTransparency() && (!usable || ScanPartialAlpha(colours))) {
        FlattenOntoMatteParams params{settings.matte, !transparent};
        colours = CopyWithAlpha(picture);
        FlattenOntoMatte(colours, params);
        transparent = params.foundTransparent;
    }

    const int  depth   = Kernel::BitsPerPixel(settings.pixelFormat);
    const auto palette = BuildExportPalette(colours, settings.palette, transparent, depth);
    const auto result  = Kernel::MakePtr<CLtBitmap>();
    if (palette.empty() || !result->CreateNoFill(colours.width, colours.height, depth, palette.data(),
                                                 int(palette.size()), Kernel::ColourOrder::Bgr, {}))
        return nullptr;

    // No opaque pixel may get the transparent entry, so the others are counted from 0 at first.
    View indices    = *result;
    indices.palette = indices.palette.subspan(transparent);
    if (!DitherPixels(indices, colours, settings.dither))
        return nullptr;
    if (transparent) {
        const uint64_t alpha = GetStoredRows(colours.layout).alpha;
        StoredPass(indices, colours,
                   [&](uint64_t index, uint64_t word) { return word & alpha ? index + 1 : 0; });
        result->SetTransparentColour(PALETTEINDEX(0));
    }
    return result;
}

} // namespace

CPtr<const CBitmap> FilterManager::CreateExportBitmap(const CBitmap* source, const tagExportInfo* settings,
                                                      const Filter*) try {
    if (!source || !settings || source->Width() <= 0 || source->Height() <= 0)
        return nullptr;
    const tagExportInfo::Format format = settings->pixelFormat;
    if (settings->Suits(*source))
        return source;
    if (!Kernel::IsCMYK(format) && !Kernel::HasPalette(format))
        return ReturnSupported(source->IsTransparentIndexed() ? MarkAsAlpha(*source).get() : source, format,
                               false, settings->transparent, settings->matte);

    const Picture       picture = TovixIMG::PictureOf(*source);
    const CPtr<CBitmap> result =
        Kernel::IsCMYK(format) ? ToInks(picture, *settings) : ToPalette(picture, *settings);
    if (result)
        result->SetResolution(source->GetSafeXResolution(), source->GetSafeYResolution());
    return result;
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace TovixGDI
