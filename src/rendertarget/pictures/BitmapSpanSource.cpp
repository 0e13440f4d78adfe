#include "src/rendertarget/pictures/BitmapSpanSource.h"

#include "platform/base/Verify.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelStore.h"
#include "platform/pixels/Shuffle.h"
#include "platform/raster/PlacedPicture.h"
#include "src/colour/ColOrder.h"
#include "src/colour/ColourChain.h"
#include "src/colour/GDIColourTransform.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/pixelops/Lanes.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;
using TovixPixels::View;

constexpr int longestPiece = PlacedPicture::longestRow;

// Does every device pixel within the picture meet one of its pixels, mirrored and turned by quarters too, so
// that there is nothing to filter?
bool MeetsWholePixels(const T2DLtGeneral& map, const View& picture) {
    constexpr double halfPhase = 1.0 / 512; // of the positions that samples are taken at
    const auto       isWhole   = [&](double atOrigin, double along, double across, int side) {
        const double x = std::round(along), y = std::round(across); // one of them is 1 or -1
        const double drift =
            (std::abs(along - x) + std::abs(across - y)) * std::max(picture.width, picture.height);
        // What the way from the origin adds
        const double first = (0.5 * side - atOrigin) * (x * (along - x) + y * (across - y));
        return std::abs(x) + std::abs(y) == 1 &&
               drift + std::abs(std::remainder(atOrigin + first, 1)) < halfPhase;
    };
    return isWhole(map.m13, map.m11, map.m12, picture.width) &&
           isWhole(map.m23, map.m22, map.m21, picture.height);
}

// A copy that the sampler reads in place, if that costs less than gathering. The samples are the same.
View ConvertIfItPays(const View& picture, SampleRule rule, const CRect& area) {
    const Layout layout = GetSampledLayout(picture, rule.extend);
    const double gathered =
        double(area.Width()) * area.Height() * (rule.filter == SampleFilter::Nearest ? 1 : 4);
    if ((layout == picture.layout && !picture.alpha) || double(picture.width) * picture.height > gathered)
        return picture;
    const View copy = CopyForSampling(picture, CRect(0, 0, picture.width, picture.height), rule.extend);
    return copy.IsEmpty() ? picture : copy;
}

class BitmapSpanSource : public SpanSource {
public:
    BitmapSpanSource(const View& source, SampleRule rule, const T2DLtGeneral& map,
                     const FillSpanRequest& request)
        : placed(ConvertIfItPays(source, rule, request.area), rule, map), format(request.format),
          sampled(GetSampledLayout(placed.GetPicture(), rule.extend)),
          alphaCounts(placed.GetPicture().HasTransparency() || rule.extend == SampleExtend::Transparent),
          grey(Describe(source.layout).model == TovixPixels::Model::Grey),
          toRgba(PlanShuffle(Layout::Rgb32, sampled, !alphaCounts)) {
        if (format == SpanFormat::Opacity ||
            (format == SpanFormat::Cmyk && (request.fromGrey || IsGreyPicture(source)))) {
            if (format == SpanFormat::Cmyk)
                greyInks = GetInksOfGreyPicture(request.blendMode, BurntPaper::TurnsBlack);
            return;
        }
        const COLORTYPE   from      = IsInk(sampled) ? COLOR_CMYK : COLOR_RGB;
        const COLORTYPE   to        = format == SpanFormat::Cmyk ? COLOR_CMYK : COLOR_RGB;
        const auto* const unmanaged = from == COLOR_CMYK ? &CGDIColourTransform::GetInstance() : nullptr;
        const ColourChain way(request.colourTransform ? request.colourTransform : unmanaged, from, to);
        if (from != to || way.IsManaged())
            chain = way;
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        for (int done = 0; done < count; done += longestPiece)
            GeneratePiece(Advanced(colours, done), Advanced(alpha, done), x + done, y,
                          std::min(longestPiece, count - done));
    }

private:
    void GeneratePiece(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        alignas(32) BYTE samples[longestPiece * 5];
        placed.Sample(x, y, count, samples);

        DWORD spareColours[longestPiece];
        BYTE  spareAlpha[longestPiece];
        colours = colours ? colours : spareColours;
        alpha   = alpha ? alpha : spareAlpha;
        if (IsInk(sampled))
            DeliverInks(samples, count, colours, alpha);
        else
            DeliverLight(samples, count, colours, alpha);
    }

    void DeliverLight(BYTE* samples, int count, DWORD* colours, BYTE* alpha) const {
        if (sampled == Layout::Grey8 && format == SpanFormat::Opacity) {
            std::memcpy(alpha, samples, count);
            return;
        }
        if (const int done = ShuffleSome(toRgba, colours, samples, count); done < count) {
            const View row{
                .layout = sampled, .width = count, .height = 1, .bits = samples, .alphaCounts = alphaCounts};
            TovixPixels::ReadAsSeen(row, done, 0, count - done, colours + done);
        }
        if (format == SpanFormat::Rgba) {
            if (chain)
                ConvertLight(colours, count);
            return;
        }

        for (int i = 0; i < count; ++i)
            alpha[i] = BYTE(colours[i] >> 24);
        if (format == SpanFormat::Opacity) {
            for (int i = 0; i < count; ++i)
                alpha[i] = BYTE(grey ? lanes::Div255(alpha[i] * RedOf(colours[i])) : 255 - alpha[i]);
        } else if (!chain) { // greys
            for (int i = 0; i < count; ++i)
                colours[i] = greyInks[RedOf(colours[i])];
        } else {
            chain->Convert(colours, colours, count);
            std::transform(colours, colours + count, colours, ReverseInks);
        }
    }

    void DeliverInks(BYTE* samples, int count, DWORD* colours, BYTE* alpha) const {
        if (sampled == Layout::Cmyk32)
            std::memcpy(colours, samples, count * sizeof(DWORD));
        else
            for (int i = 0; i < count; ++i) {
                std::memcpy(colours + i, samples + 5 * i, sizeof(DWORD));
                alpha[i] = samples[5 * i + 4];
            }
        if (!alphaCounts)
            std::fill_n(alpha, count, 255);

        if (format == SpanFormat::Opacity) {
            for (int i = 0; i < count; ++i)
                alpha[i] = 255 - alpha[i];
        } else if (chain) {
            std::transform(colours, colours + count, colours, ReverseInks);
            chain->Convert(colours, colours, count);
            if (format == SpanFormat::Cmyk)
                std::transform(colours, colours + count, colours, ReverseInks);
            else
                for (int i = 0; i < count; ++i)
                    colours[i] |= DWORD(alpha[i]) << 24;
        }
    }

    // Their alpha stays.
    void ConvertLight(DWORD* colours, int count) const {
        DWORD converted[longestPiece];
        chain->Convert(colours, converted, count);
        for (int i = 0; i < count; ++i)
            colours[i] = (colours[i] & 0xFF000000) | (converted[i] & 0xFFFFFF);
    }

    PlacedPicture              placed;
    SpanFormat                 format;
    Layout                     sampled;
    bool                       alphaCounts; // of the samples
    bool                       grey;
    TovixPixels::Shuffle       toRgba;
    std::optional<ColourChain> chain; // none: the colours are as the target wants them
    GreyInks                   greyInks;
};

constexpr SampleExtend extendOfMode[] = {
    SampleExtend::Transparent, SampleExtend::Clamp,   SampleExtend::Clamp,
    SampleExtend::Repeat,      SampleExtend::Repeat,  SampleExtend::Repeat,
    SampleExtend::Reflect,     SampleExtend::Reflect, SampleExtend::Reflect};

} // namespace

View CopyForSampling(const View& picture, const CRect& part, SampleExtend extend) {
    const HBITMAP store =
        TovixPixels::PixelStore::Make(part.Width(), part.Height(), GetSampledLayout(picture, extend));
    if (!store)
        return {};
    View copy        = *store;
    copy.alphaCounts = picture.HasTransparency() || extend == SampleExtend::Transparent;
    for (int y = 0; y < copy.height; ++y)
        SampleRow(picture, ToSamplePosition(part.left), ToSamplePosition(part.top + y), ToSamplePosition(1),
                  0, copy.width, {SampleFilter::Nearest, extend}, copy.Row(y));
    return copy;
}

std::unique_ptr<SpanSource> CreateBitmapFillSpanConverter(const View& picture, BitmapFillExtendMode mode,
                                                          RenderTargetBitmapQuality::Type quality,
                                                          const T2DLtGeneral&             pixelsToPicture,
                                                          const FillSpanRequest&          request) {
    const bool known = unsigned(mode) < std::size(extendOfMode) && unsigned(quality) < sampleFilterCount;
    if (!TC_VERIFY(known && request.format != SpanFormat::Bgra) || picture.IsEmpty())
        return nullptr;

    View part = picture;
    if (mode == BitmapFillExtendMode::RepeatPow2 || mode == BitmapFillExtendMode::ReflectPow2) {
        part.width  = int(std::bit_floor(unsigned(part.width)));
        part.height = int(std::bit_floor(unsigned(part.height)));
    }
    const auto filter = MeetsWholePixels(pixelsToPicture, part) ? SampleFilter::Nearest : quality;
    return std::make_unique<BitmapSpanSource>(part, SampleRule{filter, extendOfMode[int(mode)]},
                                              pixelsToPicture, request);
}

} // namespace TovixGDI
