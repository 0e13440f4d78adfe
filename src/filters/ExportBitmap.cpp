#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/FormatKinds.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/bitmaps/SupportedFormats.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/FilterManager.h"
#include "src/filters/Matte.h"
#include "src/pixelops/Conversion.h"
#include "src/pixelops/PaletteBuild.h"

namespace TovixGDI {

using namespace TovixPixels;
using Kernel::CPtr;
using TovixIMG::Picture;

namespace {

CPtr<CLtBitmap> RequireAlpha(const CBitmap& source) {
    const CPtr<CLtBitmap> copy = CopyWithAlpha(source);
    if (!copy)
        throw std::bad_alloc();
    return copy;
}

// Its transparency is painted over; a palette and the inks of what was opaque stay.
CPtr<CBitmap> OnMatte(const CBitmap& source, COLORREF matte) {
    const Layout layout = source.GetIteratorType();
    if (int index; IsPalette(layout) && source.GetTransparencyIndex(index)) {
        const CPtr<CLtBitmap> copy = AsLtBitmap(source.Clone());
        if (!copy)
            throw std::bad_alloc();
        const RGBQUAD entry = ToQuad(matte);
        copy->SetPalette(&entry, 1, index); // which may lie beyond those in use
        copy->SetTransparent(false);
        return copy;
    }
    CPtr<CBitmap> result;
    if (IsInk(layout))
        result = Kernel::MakePtr<CCMYKBitmap>(source.Width(), source.Height(), 32);
    else
        result = Kernel::MakePtr<CLtBitmap>(source.Size(), IsWide(layout) ? 48 : 24);
    ConvertOverBackground(*result, IsInk(layout) ? source.GetSourceView() : RequireAlpha(source)->GetView(),
                          matte);
    result->SetResolution(source.GetXResolution(), source.GetYResolution());
    result->SetProfile(source.GetProfile());
    return result;
}

// The library widens 255 to 0xFF00, which other programs do not take for white.
CPtr<CBitmap> ToDeepColours(const CBitmap& source, Kernel::SupportedFormat::Type format, bool keepAlpha,
                            COLORREF matte) {
    const CPtr<CBitmap> deep = CloneToSupported(&source, format, false, keepAlpha, matte);
    if (deep)
        ChangeStored(*deep, nullptr,
                     [](uint64_t word) { return word | (word >> 8 & 0x00FF'00FF'00FF'00FF); });
    return deep;
}

CPtr<CBitmap> ToInks(const CBitmap& source, const tagExportInfo& settings) {
    const auto inks =
        Kernel::MakePtr<CCMYKBitmap>(source.Width(), source.Height(), source.IsTransparent() ? 40 : 32);
    ColourChain(source.GetProfile(), COLOR_RGB, CColourProfile::OpenProfile(settings.profile), COLOR_CMYK)
        .Convert(*inks, *RequireAlpha(source));
    return inks;
}

// With transparency entry 0 is kept for it, and has a colour that no other has. Empty: an unknown type.
std::vector<RGBQUAD> BuildExportPalette(const View& source, PaletteType type, bool transparent, int depth) {
    std::vector<RGBQUAD> palette(256);
    const size_t         whole = size_t(1) << depth;
    size_t               used  = whole;
    const bool           grey  = type == PaletteType::Grey || type == PaletteType::GreyOnly;
    if (type == PaletteType::Optimised) {
        palette = GatherPalette(source, depth, transparent ? std::optional<COLORREF>(0) : std::nullopt);
        used    = palette.size();
    } else if (type == PaletteType::WebSafe || (grey && depth == 1)) {
        CreateWebsafePalette(palette.data(), depth, 0, false);
        if (transparent && depth < 8) { // of 256, the first is there twice
            SpareEntry spare{std::span(palette).first(whole)};
            spare.Add(source);
            std::swap(palette[0], palette[spare.Find(0)]);
        }
    } else if (grey)
        CreateGrayPalette(palette.data(), depth, 0, transparent);
    else
        return {};

    palette.resize(whole);
    if (transparent)
        palette[0] = ToQuad(FindUnusedColour(&palette[1], int(whole) - 1));
    palette.resize(used);
    return palette;
}

CPtr<CBitmap> ToPalette(const CBitmap& source, const tagExportInfo& settings) {
    const int     depth       = Kernel::BitsPerPixel(settings.pixelFormat);
    const Picture picture     = TovixIMG::PictureOf(source);
    View          colours     = picture.view;
    bool          transparent = settings.transparent && picture.HasTransparency();
    if (const bool usable = transparent && Describe(colours.layout).alpha && !colours.alpha;
        picture.HasTransparency() && (!usable || ScanPartialAlpha(colours))) {
        FlattenOntoMatteParams params{settings.matte, !transparent};
        colours = *RequireAlpha(source);
        FlattenOntoMatte(colours, params);
        transparent = params.foundTransparent;
        if (transparent && depth == 1) // a single colour shows: the picture's, not one mixed with the matte
            colours = *RequireAlpha(source);
    }

    if (settings.palette == PaletteType::Grey || settings.palette == PaletteType::GreyOnly) {
        const View greys = TovixIMG::NewPixels(
            {transparent ? Layout::GreyA16 : Layout::Grey8, colours.width, colours.height});
        if (!Kernel::MakeGreyscale(greys, colours))
            throw std::bad_alloc();
        colours = greys; // else the nearest grey would be that of the plain mean
    }

    const auto palette = BuildExportPalette(colours, settings.palette, transparent, depth);
    const auto result  = Kernel::MakePtr<CLtBitmap>();
    if (palette.empty() || !result->CreateNoFill(colours.width, colours.height, depth, palette.data(),
                                                 int(palette.size()), Kernel::ColourOrder::Bgr, {}))
        return nullptr;

    // No opaque pixel may get the transparent entry, so the others are counted from 0 at first.
    View indices    = *result;
    indices.palette = indices.palette.first(palette.size()).subspan(transparent);
    if (!DitherPixels(indices, colours, settings.dither, transparent))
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
    if (settings->Suits(*source))
        return ShareOrCopy(*source);

    tagExportInfo::Format format = settings->pixelFormat;
    const bool keeps = settings->transparent && (Kernel::HasAlpha(format) || Kernel::HasPalette(format));
    CPtr<const CBitmap> held;
    if (IsInk(source->GetIteratorType()) && !Kernel::IsCMYK(format))
        source = (held = CopyInRGB(*source, CColourProfile::OpenProfile(settings->profile))).get();
    if (!source)
        return nullptr;
    if (source->IsTransparent() && !keeps) {
        source = (held = OnMatte(*source, settings->matte)).get();
        format = Kernel::NearestNonAlphaFormat(format);
    }
    if (held && settings->Suits(*held))
        return held;
    if (!Kernel::IsCMYK(format) && !Kernel::HasPalette(format))
        return IsWide(GetLayout(format)) && !IsWide(source->GetIteratorType())
                   ? ToDeepColours(*source, format, keeps, settings->matte)
                   : ReturnSupported(source, format, false, keeps, settings->matte);

    const CPtr<CBitmap> result =
        Kernel::IsCMYK(format) ? ToInks(*source, *settings) : ToPalette(*source, *settings);
    if (result)
        result->SetResolution(source->GetSafeXResolution(), source->GetSafeYResolution());
    return result;
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace TovixGDI
