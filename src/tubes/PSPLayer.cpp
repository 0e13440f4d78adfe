/*
 * Blends one layer's pixels into another layer's bitmap, with positions counted on the canvas.
 * CreateBitmap gives a layer its pixels and fits its rectangle to them; BlendInto clips the wanted
 * area to both layers and works through it in parallel bands of rows. For a row, blend ranges and
 * dissolving become a mask of one byte per pixel, and a span function picked by blend mode does
 * the mixing.
 */
#include "src/tubes/PSPLayer.h"

#include "platform/common/Bands.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/rendertarget/blend/BlendSpanTable.h"

#include <cstring>

namespace TovixGDI {

namespace {

constexpr int blue = 0, green = 1, red = 2, alpha = 3, pixelSize = 4;

// The product of the eight ranges
class RangeMask {
public:
    explicit RangeMask(const CBlendRanges& given) {
        for (size_t i = 0; i < weights.size(); ++i)
            for (int level = 0; level < 256; ++level)
                weights[i][level] = float(given.ranges[i].GetWeight(level)) / 255;
    }

    BYTE At(const BYTE* source, const BYTE* backdrop) const {
        return BYTE(255 * Weigh(source, 0) * Weigh(backdrop, 1) + 0.5f);
    }

private:
    // Even tables belong to the layer's own pixel and odd ones to the pixel under it, so side
    // picks one of each pair. The 500 rounds the grey, which stays within 0 to 255 because the
    // factors add up to 1000.
    float Weigh(const BYTE* pixel, int side) const {
        const int grey = (299 * pixel[red] + 587 * pixel[green] + 114 * pixel[blue] + 500) / 1000;
        return weights[side][grey] * weights[2 + side][pixel[red]] * weights[4 + side][pixel[green]] *
               weights[6 + side][pixel[blue]];
    }

    std::array<std::array<float, 256>, 8> weights;
};

} // namespace

int CBlendRange::GetWeight(int level) const {
    const auto [from, low, high, to] = levels;
    // The outer tests come first and keep both divisions from zero: past them, low is above from
    // in the one and to above high in the other. With levels 50, 100, 200 and 250, level 75 gives
    // 255 * 25 / 50 = 127, and so does 225.
    return level < from || level > to ? 0
           : level < low              ? 255 * (level - from) / (low - from)
           : level > high             ? 255 * (to - level) / (to - high)
                                      : 255;
}

CPSPLayer& CPSPLayer::operator=(const CPSPLayer& other) {
    if (this == &other)
        return *this;
    name        = other.name;
    rect        = other.rect;
    imageSize   = other.imageSize;
    blendMode   = other.blendMode;
    dissolves   = other.dissolves;
    opacity     = other.opacity;
    flags       = other.flags;
    blendRanges = other.blendRanges;
    bitmap      = other.bitmap ? other.bitmap->Clone() : nullptr;
    return *this;
}

bool CPSPLayer::CreateBitmap(int width, int height, BYTE fill) {
    const auto made = Kernel::MakePtr<CLtBitmap>();
    // rect must be able to hold both far edges as ints. Up to here only the local bitmap is
    // touched, so a failure leaves the layer as it was.
    if (int64_t(rect.left) + width > INT32_MAX || int64_t(rect.top) + height > INT32_MAX ||
        !made->CreateNoFill(width, height, 32, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top))
        return false;
    std::memset(made->GetBits(), fill, made->GetTotalBytes());
    made->SetTransparent(true);
    bitmap = made;
    rect   = CRect(rect.TopLeft(), made->Size());
    flags |= HasAlpha;
    return true;
}

void CPSPLayer::BlendInto(int x, int y, int width, int height, CPSPLayer* destination) const {
    if (!bitmap || !destination || !destination->bitmap)
        return;
    CRect area(x, y, Clamp<int>(int64_t(x) + width), Clamp<int>(int64_t(y) + height));
    // rect can be set from outside, so the area is also cut to what each bitmap really holds. The
    // row addresses below rely on this.
    for (const CPSPLayer* layer : std::array<const CPSPLayer*, 2>{this, destination})
        if (!area.IntersectRect(area, layer->rect) ||
            !area.IntersectRect(area, CRect(layer->rect.TopLeft(), layer->bitmap->Size())))
            return;

    const TovixPixels::View from = *bitmap, to = *destination->bitmap;
    const BlendSpans&       spans    = GetBlendSpanTableRGBA(EBackdropMode::Plain)[blendMode];
    const BYTE              strength = BYTE(std::clamp(opacity, 0, 100) * 255 / 100);
    const bool              protects = destination->flags & (AlphaProtected | AlphaProtectedAsTarget);
    const auto ranges = blendRanges.IsActive() ? std::make_unique<RangeMask>(blendRanges) : nullptr;
    const int  length = area.Width();

    ParallelRows(area.Height(), length, [&](int top, int bottom) {
        std::vector<BYTE> mask(ranges || dissolves ? length : 0, 255), solid, kept(protects ? length : 0);
        for (int row = area.top + top; row < area.top + bottom; ++row) {
            const BYTE* source = from.Row(row - rect.top) + size_t(area.left - rect.left) * pixelSize;
            BYTE* const target =
                to.Row(row - destination->rect.top) + size_t(area.left - destination->rect.left) * pixelSize;
            for (int i = 0; ranges && i < length; ++i)
                mask[i] = ranges->At(source + i * pixelSize, target + i * pixelSize);

            if (dissolves) {
                TCRandom random(DWORD(row) * DWORD(row) * 2654435761u + DWORD(row)); // whatever the band
                solid.assign(source, source + size_t(length) * pixelSize);
                for (int i = 0; i < length; ++i) {
                    // Compared without division: alpha 128 at full strength and mask passes while
                    // random() is at most 16448, about half of 32768.
                    const int64_t chance =
                        int64_t(source[i * pixelSize + alpha]) * strength * (ranges ? mask[i] : 255);
                    mask[i] = random() * int64_t(255 * 255 * 255) < chance * 32768 ? 255 : 0;
                    // Alpha and strength have gone into the chance already; applied again in the
                    // blend, they would thin the pixels that were drawn.
                    solid[i * pixelSize + alpha] = 255;
                }
                source = solid.data();
            }

            // Protected alpha counts as opaque during the blend and is put back afterwards.
            // Without protection kept is empty and both loops do nothing.
            for (size_t i = 0; i < kept.size(); ++i)
                kept[i] = std::exchange(target[i * pixelSize + alpha], 255);
            spans.blend_color_hspan_alpha(nullptr, target, source, mask.empty() ? nullptr : mask.data(),
                                          length, dissolves ? 255 : strength);
            for (size_t i = 0; i < kept.size(); ++i)
                target[i * pixelSize + alpha] = kept[i];
        }
    });
}

} // namespace TovixGDI
