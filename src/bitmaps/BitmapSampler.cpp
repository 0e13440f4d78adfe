/*
 * Gathers the settings for drawing one bitmap into another through a transform, then builds a
 * PictureSampler from them and fills the area. SetBitmapInfo must come first, as it resets the
 * settings and the other setters look at both bitmaps. For parallel bands PrepareForParallel does
 * beforehand what would change the shared bitmaps, and Sample then leaves that step out.
 */
#include "src/bitmaps/BitmapSampler.h"

#include "src/bitmaps/CMYKBitmap.h"
#include "src/pixelops/TransparencyAttributes.h"

#include <cmath>

namespace TovixGDI {

using TovixPixels::Layout;

std::unique_ptr<CBitmapSampler> CBitmapSampler::CreateSampler(const CBitmap* source) {
    return source ? std::make_unique<CBitmapSampler>() : nullptr;
}

void CBitmapSampler::SetBitmapInfo(CBitmap* target, const CBitmap* source) {
    // The filter type lives outside the settings and so survives.
    settings = {.target = target, .source = source};
}

void CBitmapSampler::SetTransformInfo(const T2DDblRect& rect, const T2DLtGeneral& transform,
                                      const CRect& area) {
    // InGrid(0, 0) fails for a missing or empty source. The area then stays as it was, empty after
    // SetBitmapInfo, and Sample draws nothing.
    if (!settings.target || !InGrid(0, 0))
        return;
    settings.area      = area.IsRectEmpty() ? settings.target->GetClipRect() : area;
    settings.rect      = rect;
    settings.transform = transform;
}

void CBitmapSampler::SetTransparencyAttributes(const CTransparencyAttributes* attributes) {
    if (!attributes || !settings.target || !settings.source)
        return;
    // A key colour is taken only for targets of at least 24 bits, a key index only for sources of
    // at most 8. Otherwise the request is dropped.
    if (attributes->IsTransparencyColourBased() && settings.target->GetBitsPerPixel() >= 24)
        settings.options.keyColour = attributes->GetTransparencyColour();
    if (attributes->IsTransparencyIndexBased() && settings.source->GetBitsPerPixel() <= 8)
        settings.options.keyIndex = attributes->GetTransparencyIndex();
}

bool CBitmapSampler::InGrid(int column) const {
    return settings.source && column >= 0 && column < settings.source->Width();
}

bool CBitmapSampler::InGrid(int column, int row) const {
    return InGrid(column) && row >= 0 && row < settings.source->Height();
}

bool CBitmapSampler::SupportedDest(int bytesPerPixel) const {
    return (bytesPerPixel >= 0 && bytesPerPixel <= 6) || bytesPerPixel == 8;
}

// Gives a Cmyk32 target an alpha plane when the source or a key can leave pixels transparent. A
// CCMYKBitmap is left as it is.
void CBitmapSampler::ProvideAlphaPlane() {
    const bool keyed   = settings.options.keyColour || settings.options.keyIndex;
    const bool canHave = !dynamic_cast<const CCMYKBitmap*>(settings.target);
    if (canHave && settings.target->GetIteratorType() == Layout::Cmyk32 &&
        (settings.source->GetSourceView().HasTransparency() || keyed))
        settings.target->GetAlpha(true);
}

void CBitmapSampler::PrepareForParallel() {
    settings.isBand = true;
    if (!settings.target || !settings.source)
        return;
    settings.source->GetSourceView(); // settles whether its alpha counts while only one thread asks
    ProvideAlphaPlane();
}

PictureSampler CBitmapSampler::MakeSampler() const {
    // This view is a copy, so switching its alpha off below does not touch the source bitmap.
    TovixPixels::View source  = settings.source->GetSourceView();
    SampleOptions     options = settings.options;
    options.filter            = filter;

    // A band must choose as the whole would.
    const CRect whole = settings.isBand ? settings.target->GetClipRect() : settings.area;
    // For a source of 100 by 80 on a target of the same size, a band of 100 by 20 would look
    // resized by its own measure. Taking the clip rectangle gives each band the same answer, and
    // so no visible joins.
    options.resized   = whole.Width() != source.width || whole.Height() != source.height;

    // The steps say how far one target column moves in the source. For the box filter a step of 1
    // is below 1.5 and turns smoothing off for 24 bits, while a step of 2, half size, keeps it.
    const auto placement =
        SamplePlacement::Fit(source.width, source.height, settings.rect, settings.transform, filter);

    // Only the smooth sampling of 32-bit colours can be told to leave alpha aside.
    if (!settings.transparency && options.smooth && options.resized && !options.keyColour &&
        (source.layout == Layout::Rgb32 || source.layout == Layout::Bgr32))
        source.alphaCounts = false;
    // With boxes, colours of 24 bits are smoothed only where they are reduced.
    if (filter == FilterType::Box && settings.source->GetBitsPerPixel() == 24 &&
        std::hypot(placement.uPerColumn, placement.vPerColumn) < 1.5)
        options.smooth = false;
    return PictureSampler(source, placement, options);
}

void CBitmapSampler::Sample() {
    if (settings.area.IsRectEmpty())
        return;
    // Bands may run side by side, and adding a plane to their shared target here would be a race.
    if (!settings.isBand)
        ProvideAlphaPlane();
    MakeSampler().Fill(*settings.target, settings.area);
}

} // namespace TovixGDI
