#include "src/devices/Blend.h"

#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/Colour.h"
#include "src/devices/BlendRows.h"
#include "src/devices/RowBlender.h"
#include "src/pixelops/Lanes.h"

#include <algorithm>
#include <array>
#include <vector>

namespace TovixGDI {
namespace {

using lanes::Floor255;

// A bitmap of the depth that an operation expects, and where in it the work lies
struct Operand {
    const CBitmap& bitmap;
    CRect          rect;
    int            bytesPerPixel;
};

Operand Whole(const CBitmap& bitmap, int bytesPerPixel) {
    return {bitmap, bitmap.GetClipRect(), bytesPerPixel};
}

// row(first pixel in each operand, count) for the part of the first one's rectangle that all of them have
template <size_t count, class Row>
void ForEachCommonRow(const Operand (&operands)[count], Row row) {
    const CRect& written = operands[0].rect;
    if (!TC_VERIFY(written.right >= written.left && written.bottom >= written.top))
        return;

    int64_t                              left = 0, top = 0, right = INT32_MAX, bottom = INT32_MAX;
    std::array<TovixPixels::View, count> views;
    for (size_t i = 0; i < count; ++i) {
        const CRect& rect = operands[i].rect;
        views[i]          = operands[i].bitmap.GetView();
        if (!views[i].bits ||
            TovixPixels::Describe(views[i].layout).bitsPerPixel != 8 * operands[i].bytesPerPixel)
            return;
        left   = std::max(left, -int64_t(rect.left));
        top    = std::max(top, -int64_t(rect.top));
        right  = std::min(right, int64_t(std::min(rect.right, views[i].width)) - rect.left);
        bottom = std::min(bottom, int64_t(std::min(rect.bottom, views[i].height)) - rect.top);
    }
    if (right <= left || bottom <= top)
        return;

    ParallelRows(int(bottom - top), right - left, [&](int from, int to) {
        for (int64_t y = top + from; y < top + to; ++y) {
            std::array<BYTE*, count> starts;
            for (size_t i = 0; i < count; ++i)
                starts[i] = views[i].Row(int(operands[i].rect.top + y)) +
                            (operands[i].rect.left + left) * operands[i].bytesPerPixel;
            row(starts, int(right - left));
        }
    });
}

TovixPixels::Model ModelOf(const CBitmap& bitmap) {
    return TovixPixels::Describe(bitmap.GetIteratorType()).model;
}

bool IsWideMask(const CBitmap& mask) { return mask.GetBitsPerPixel() == 32; }

void BlendThroughMask(const RowBlender& blender, BlendRun run, const BYTE* mask, bool wide) {
    std::vector<BYTE> covers(wide ? run.length : 0);
    for (size_t x = 0; x < covers.size(); ++x)
        covers[x] = BYTE(255 - mask[4 * x]);
    run.covers = wide ? covers.data() : mask;
    blender.Blend(run);
}

void PutBehind(BYTE* pixel, BYTE& alpha, const BYTE* behind, int behindAlpha, int channels) {
    if (behindAlpha == 0 || alpha == 255)
        return;
    const int united = behindAlpha + Floor255((255 - behindAlpha) * alpha);
    for (int i = 0; i < channels; ++i) {
        const int sum = Floor255(Floor255(behind[i] * behindAlpha) * (255 - alpha) + pixel[i] * alpha);
        pixel[i]      = alpha == 0 ? behind[i] : BYTE(std::min(255, sum * 255 / united));
    }
    alpha = BYTE(united);
}

void TakeLightness(BYTE* pixel, const BYTE* fill) {
    std::array<double, 3> hsl = Kernel::RGBToHSL(RGB(pixel[2], pixel[1], pixel[0]));
    hsl[2]                    = Kernel::RGBToHSL(RGB(fill[2], fill[1], fill[0]))[2];
    const COLORREF colour     = Kernel::HSLToRGB(hsl);
    pixel[0]                  = BlueOf(colour);
    pixel[1]                  = GreenOf(colour);
    pixel[2]                  = RedOf(colour);
}

void ScreenByGrey(BYTE* pixel, const BYTE* fill) {
    const int grey = RGBToGrey(fill[2], fill[1], fill[0]);
    for (int i = 0; i < 3; ++i)
        pixel[i] = BYTE(pixel[i] + Floor255((255 - pixel[i]) * grey));
}

DWORD GetGround(const CBitmap& bitmap, const CColour& colour, const CGDIColourTransform* transform) {
    return GetPixelWord(colour, ModelOf(bitmap), transform) & (bitmap.IsCMYK() ? 0xFFFFFFFF : 0xFFFFFF);
}

} // namespace

int RGBToGrey(BYTE red, BYTE green, BYTE blue) { return (WeighRgb(RGB(red, green, blue)) + 50) / 100; }

void MakeColourRamp(DWORD* table, COLORREF colour) { MakeColourRampKYMC(table, colour & 0xFFFFFF); }

void MakeColourRampKYMC(DWORD* table, DWORD inks) {
    for (int i = 0; table && i < 256; ++i) {
        table[i] = 0;
        for (int shift = 0; shift < 32; shift += 8)
            table[i] |= DWORD(Floor255(int(inks >> shift & 255) * i)) << shift;
    }
}

DWORD GetPixelWord(const CColour& colour, TovixPixels::Model model, const CGDIColourTransform* transform) {
    if (model == TovixPixels::Model::Cmyk)
        return ReverseInks(colour.GetKYMC(transform));
    const DWORD rgb = colour.GetRGB(transform);
    return (model == TovixPixels::Model::Rgb ? rgb : SwapRedAndBlue(rgb)) | 0xFF000000;
}

void blendrows::Multiply(BYTE* covers, const BYTE* factors, int count) {
    for (int x = 0; x < count; ++x)
        covers[x] = BYTE(uint16_t(covers[x] * factors[x]) / 255);
}

void blendrows::MultiplyByPaper(BYTE* covers, const BYTE* paper, BYTE opacity, int count) {
    for (int x = 0; x < count; ++x)
        covers[x] = BYTE(Floor255(Floor255(paper[x] * opacity) * covers[x]));
}

void blendrows::Flatten(BYTE* pixels, const BYTE* alpha, const BYTE* mask, DWORD colour, bool cmyk,
                        int count) {
    using namespace lanes;
    const Ints ground   = All(int(colour));
    const Ints channels = All(cmyk ? -1 : ~fourthByte);
    const Ints fourth   = All(cmyk ? 0 : int(colour & fourthByte));
    ForEachBlock(count, [&](ptrdiff_t first, int length) {
        const Ints  stored = LoadPixels(pixels + 4 * first, length);
        const Words weight = ForBothChannels(LoadBytes(alpha + first, length));
        const Ints  flat =
            Interleave(Floor255(EvenBytes(ground) * (255 - weight) + EvenBytes(stored) * weight),
                       Floor255(OddBytes(ground) * (255 - weight) + OddBytes(stored) * weight));
        const Ints covered = mask ? LoadBytes(mask + first, length) : All(1);
        StorePixels(pixels + 4 * first, covered == 0 ? stored : (flat & channels) | fourth, length);
    });
}

void Blend32NT(CBitmap& destination, const CBitmap& source, const CBitmap& mask, const CRect& destinationRect,
               const CRect& sourceRect, const CRect& maskRect, Fill::BlendMode mode) {
    const bool       wide = IsWideMask(mask);
    const RowBlender blender({.model       = ModelOf(destination),
                              .mode        = wide && !destination.IsCMYK() ? Fill::Normal : mode,
                              .solid       = false,
                              .marksOpaque = !wide});
    ForEachCommonRow(
        {{destination, destinationRect, 4}, {source, sourceRect, 4}, {mask, maskRect, wide ? 4 : 1}},
        [&](auto at, int count) {
        BlendThroughMask(blender, {.length = count, .destination = at[0], .fill = at[1]}, at[2], wide);
        });
}

void Blend32NT(CBitmap& destination, const CBitmap& source, const CBitmap& mask, Fill::BlendMode mode) {
    Blend32NT(destination, source, mask, destination.GetClipRect(), source.GetClipRect(), mask.GetClipRect(),
              mode);
}

void BlendColourWithMask(CBitmap& destination, const CColour& colour, BYTE opacity, const CBitmap& mask,
                         const CGDIColourTransform* transform, const CRect& destinationRect,
                         const CRect& maskRect, Fill::BlendMode mode) {
    const bool       wide = IsWideMask(mask);
    const RowBlender blender({.model        = ModelOf(destination),
                              .mode         = mode,
                              .transparency = TransparencyKind::Constant,
                              .opacity      = opacity,
                              .colour       = GetPixelWord(colour, ModelOf(destination), transform)});
    ForEachCommonRow({{destination, destinationRect, 4}, {mask, maskRect, wide ? 4 : 1}},
                     [&](auto at, int count) {
        BlendThroughMask(blender, {.length = count, .destination = at[0]}, at[1], wide);
    });
}

void BlendToColour(CBitmap& bitmap, const CBitmap& alpha, const CColour& colour,
                   const CGDIColourTransform* transform) {
    const DWORD ground = GetGround(bitmap, colour, transform);
    const bool  cmyk   = bitmap.IsCMYK();
    ForEachCommonRow({Whole(bitmap, 4), Whole(alpha, 1)}, [&](auto at, int count) {
        blendrows::Flatten(at[0], at[1], nullptr, ground, cmyk, count);
    });
}

void BlendToColourMasked(CBitmap& bitmap, const CBitmap& alpha, const CBitmap& mask, const CColour& colour,
                         const CRect& rect, const CRect& alphaRect, const CRect& maskRect) {
    const DWORD ground = GetGround(bitmap, colour, nullptr);
    const bool  cmyk   = bitmap.IsCMYK();
    ForEachCommonRow({{bitmap, rect, 4}, {alpha, alphaRect, 1}, {mask, maskRect, 1}},
                     [&](auto at, int count) {
        blendrows::Flatten(at[0], at[1], at[2], ground, cmyk, count);
    });
}

void Blend_FillAlpha_DstTransInv(CBitmap& destination, CBitmap& destinationAlpha, CRect destinationRect,
                                 const CBitmap& source, const CBitmap& sourceAlpha, const CRect& sourceRect) {
    const int channels = destination.IsCMYK() ? 4 : 3;
    ForEachCommonRow({{destination, destinationRect, 4},
                      {destinationAlpha, destinationRect, 1},
                      {source, sourceRect, 4},
                      {sourceAlpha, sourceRect, 1}},
                     [=](auto at, int count) {
        for (int x = 0; x < count; ++x)
            PutBehind(at[0] + 4 * x, at[1][x], at[2] + 4 * x, at[3][x], channels);
    });
}

void MultiplyMask(CBitmap& mask, const CBitmap& factors) {
    ForEachCommonRow({Whole(mask, 1), Whole(factors, 1)},
                     [](auto at, int count) { blendrows::Multiply(at[0], at[1], count); });
}

void BlendPaperTexture(CBitmap& mask, const CBitmap& paper, BYTE opacity, const CRect& maskRect,
                       const CRect& paperRect) {
    ForEachCommonRow({{mask, maskRect, 1}, {paper, paperRect, 1}},
                     [&](auto at, int count) { blendrows::MultiplyByPaper(at[0], at[1], opacity, count); });
}

void BlendMaskToGrey(CBitmap& destination, const CBitmap& grey, const CBitmap& mask) {
    ForEachCommonRow({Whole(destination, 4), Whole(grey, 4), Whole(mask, 1)}, [](auto at, int count) {
        for (int x = 0; x < count; ++x)
            if (at[2][x] != 0)
                std::fill_n(at[0] + 4 * x, 3, BYTE(255 - Floor255(at[2][x] * (255 - at[1][4 * x]))));
    });
}

void TintInks(CBitmap& inks, const CBitmap& light) {
    const CRect all(CPoint(), inks.Size());
    ForEachCommonRow({{inks, all, 5}, {light, all, 4}}, [](auto at, int count) {
        for (int x = 0; x < count; ++x) {
            BYTE* const       pixel  = at[0] + 5 * x;
            const BYTE* const colour = at[1] + 4 * x;
            const int         dark   = 255 - RGBToGrey(colour[2], colour[1], colour[0]);
            for (int i = 0; i < 4; ++i)
                pixel[i] = BYTE(Floor255(pixel[i] * dark));
            pixel[4] = BYTE(Floor255(pixel[4] * colour[3]));
        }
    });
}

void Blend32Fill32Bitmap(CBitmap& target, const CBitmap& fill, bool byLightness) {
    const CRect all(CPoint(), target.Size());
    ForEachCommonRow({{target, all, 4}, {fill, all, 4}}, [&](auto at, int count) {
        for (int x = 0; x < count; ++x) {
            BYTE* const       pixel = at[0] + 4 * x;
            const BYTE* const light = at[1] + 4 * x;
            if (byLightness)
                TakeLightness(pixel, light);
            else
                ScreenByGrey(pixel, light);
            pixel[3] = BYTE(Floor255(pixel[3] * light[3]));
        }
    });
}

} // namespace TovixGDI
