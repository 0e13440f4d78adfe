// Bitmap fills and bitmap transparencies on a render target

#include "src/bitmaps/Copies.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/rendertarget/pictures/BitmapFillSpanGenerator.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"
#include "src/rendertarget/pictures/ReducedPicture.h"

namespace TovixGDI {

namespace {

// From the pixels of the picture to the coordinates of the fill
T2DLtGeneral GetPlacement(const CFillBitmap& fill, double width, double height) {
    // A tile is placed by three points: its centre, the middle of its right edge and the middle of
    // the edge at y = 0. For 200 by 100 pixels these are (100, 50), (200, 50) and (100, 0). A
    // single picture goes by rectangles, and the size given here is not used.
    T2DLtGeneral placement;
    if (fill.IsTiling())
        placement.Set({width / 2, height / 2}, {width, height / 2}, {width / 2, 0}, fill.GetCentre(),
                      fill.GetRadius1(), fill.GetRadius2());
    else
        placement.Set(fill.GetNonTilingRect(), fill.GetWholePicture());
    return placement;
}

// Samples the picture without recolour, alpha or shade, which the caller adds. Null means that
// there is nothing to sample with, and the caller passes it on.
std::unique_ptr<SpanSource> CreateSampler(const CFillBitmap& fill, const FillSpanRequest& request) {
    const auto* const transparency = dynamic_cast<const CTransparencyBitmap*>(&fill);
    const auto        bitmap = transparency ? transparency->GetGreyScaleCache() : fill.GetBitmapForFill();
    // A transparency draws from its grey cache. Without one it gives a blank source, not null as
    // other fills do.
    if (!bitmap && transparency)
        return MakeBlankSource();
    if (!bitmap || (fill.IsFramedBitmap() && !transparency))
        return nullptr;

    TovixPixels::View  picture  = GetDrawnPixels(*bitmap);
    const T2DLtGeneral toPixels = GetPlacement(fill, picture.width, picture.height) + request.transform;
    // Spans are sampled from the target back to the picture, so a placement collapsed to a line or
    // point cannot be drawn.
    if (!toPixels.HasInverse())
        return nullptr;
    FillSpanRequest sampling = request;
    sampling.fromGrey        = IsGreyPicture(picture);
    // A single one shows its pixels, as on render contexts, unless those are too small or it is to be smooth.
    const bool smooth = request.smooth || fill.GetSmoothDraw() || fill.GetFilterType() != FilterType::Nearest;
    constexpr double longestStep = 1.5;
    T2DLtGeneral     toPicture   = toPixels.GetInverse();
    // Has to come after the placement, which needs the full size of the picture, and before the
    // sampler is made from picture and toPicture. Only tiles are held to longestStep; a single
    // picture goes by the area requested.
    const bool       reduced     = fill.IsTiling() ? ReduceTile(picture, toPicture, longestStep)
                                                   : ReduceWhatShows(picture, toPicture, request.area);
    // A shape within one tile is reflected too. With Repeat, smooth sampling at the edge of a tile
    // would mix in pixels from its opposite edge.
    const bool mirrored = fill.WantInvertedTiling() || fill.HoldsInOneTile(request.shape, request.transform);
    return CreateBitmapFillSpanConverter(picture,
                                         !fill.IsTiling() ? BitmapFillExtendMode::Clone
                                         : mirrored       ? BitmapFillExtendMode::Reflect
                                                          : BitmapFillExtendMode::Repeat,
                                         fill.IsTiling()     ? RenderTargetBitmapQuality::Bicubic
                                         : reduced || smooth ? RenderTargetBitmapQuality::Bilinear
                                                             : RenderTargetBitmapQuality::Nearest,
                                         toPicture, sampling);
}

// Null: the picture keeps its colours.
const CColour* GetRecolour(const CFillBitmap& fill) {
    // A plain recolour wins over the gradient. Otherwise the first stop stands in for it, so that
    // the caller takes the fill as recoloured. The pointer belongs to the fill.
    const ColourIntPairs& stops = fill.GetColourIntPairs();
    if (fill.GetReColour() || !fill.GetGradientRecolour() || stops.empty())
        return fill.GetReColour();
    return stops.begin()->GetColour();
}

} // namespace

// Puts a BitmapFillSpanGenerator on top of the sampler, but only where recolour, alpha or shade
// change something.
std::unique_ptr<SpanSource> CreateBitmapFillSpanSource(const CFillBitmap&     fill,
                                                       const FillSpanRequest& request) {
    const CColour* const recolour = GetRecolour(fill);
    const auto           picture  = fill.GetBitmapForFill();
    // A picture without inks that is recoloured for a Cmyk target is sampled as Rgba, while the
    // tint and the stage keep the target's format. SetPictureInLight tells the stage of the
    // difference.
    const bool           givesLight =
        recolour && request.format == SpanFormat::Cmyk && picture && !IsInk(picture->GetSourceView().layout);
    FillSpanRequest sampling = request;
    if (givesLight)
        sampling.format = SpanFormat::Rgba;
    auto       sampler = CreateSampler(fill, sampling);
    const bool asItIs  = !recolour && fill.GetAlpha() == 255 && fill.GetShade() == 0;
    // For Opacity the sampler is returned as it is, whatever the recolour, alpha and shade of the
    // fill. The test for null must stay ahead of the move into the stage.
    if (!sampler || asItIs || request.format == SpanFormat::Opacity)
        return sampler;

    // A recolour brings its own alpha, and that of the fill has no say.
    const SpanColour tint  = recolour ? GetSpanColour(*recolour, request.format, request.colourTransform)
                                      : SpanColour{0, fill.GetAlpha()};
    auto             stage = std::make_unique<BitmapFillSpanGenerator>(
        std::move(sampler), CreateSolidSpanSource(tint, request.format), request.format);
    if (givesLight)
        stage->SetPictureInLight();
    // Goes with the tint of colour 0 above: only its alpha counts, for example 128 for a fill at
    // about half strength.
    if (!recolour)
        stage->SetAlphaOnly();
    // Set even where a plain recolour exists: that one then gives the tint and the stops give the
    // ramp.
    if (fill.GetGradientRecolour())
        stage->SetRecolourRamp(fill.GetColourIntPairs(), request.colourTransform);
    stage->SetShade(fill.GetShade());
    return stage;
}

} // namespace TovixGDI
