#include "src/fills/pictures/PictureInks.h"

#include "platform/common/Bands.h"
#include "platform/pixels/ColourRows.h"
#include "src/colour/ColOrder.h"
#include "src/colour/ColourChain.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace TovixGDI {
namespace {

using TovixPixels::Layout;
using TovixPixels::View;

void ConvertToInks(const ColourChain& chain, DWORD* colours, int count) {
    chain.Convert(colours, colours, count);
    std::transform(colours, colours + count, colours, ReverseInks);
}

class InkSource : public SpanSource {
public:
    InkSource(std::unique_ptr<SpanSource> light, const CGDIColourTransform* transform,
              const std::optional<GreyInks>& ofGreys)
        : light(std::move(light)), chain(transform, COLOR_RGB, COLOR_CMYK), ofGreys(ofGreys) {}

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        light->Generate(colours, nullptr, x, y, count);
        if (alpha)
            std::transform(colours, colours + count, alpha, [](DWORD rgba) { return BYTE(rgba >> 24); });
        if (ofGreys)
            std::transform(colours, colours + count, colours,
                           [this](DWORD rgba) { return (*ofGreys)[RedOf(rgba)]; });
        else
            ConvertToInks(chain, colours, count);
    }

    bool IsBlank() const override { return light->IsBlank(); }

private:
    std::unique_ptr<SpanSource> light;
    ColourChain                 chain;
    std::optional<GreyInks>     ofGreys;
};

using Quadrangle = std::array<T2DDblPoint, 4>;

// From where to where it reaches between two heights; the wrong way round if it is not there
std::pair<double, double> GetWidthBetween(const Quadrangle& corners, double top, double bottom) {
    double left = INFINITY, right = -INFINITY;
    for (size_t i = 0; i < corners.size(); ++i) {
        T2DDblPoint from = corners[i], to = corners[(i + 1) % corners.size()];
        if (from.y > to.y)
            std::swap(from, to);
        if (to.y < top || from.y > bottom)
            continue;
        const auto at = [&](double y) { return std::lerp(from.x, to.x, (y - from.y) / (to.y - from.y)); };
        for (const double x : {from.y < top ? at(top) : from.x, to.y > bottom ? at(bottom) : to.x}) {
            left  = std::min(left, x);
            right = std::max(right, x);
        }
    }
    return {left, right};
}

} // namespace

std::unique_ptr<SpanSource> MakeInkSource(std::unique_ptr<SpanSource>    light,
                                          const CGDIColourTransform*     transform,
                                          const std::optional<GreyInks>& ofGreys) {
    return std::make_unique<InkSource>(std::move(light), transform, ofGreys);
}

bool IsGreyPicture(const View& picture) {
    if (!TovixPixels::IsPalette(picture.layout))
        return Describe(picture.layout).model == TovixPixels::Model::Grey;
    return !picture.palette.empty() && std::ranges::all_of(picture.palette, [](const RGBQUAD& entry) {
        return entry.rgbRed == entry.rgbGreen && entry.rgbGreen == entry.rgbBlue;
    });
}

View ConvertEnlargedToInks(const View& picture, const T2DLtGeneral& map, const CRect& area,
                           const CGDIColourTransform* transform) {
    // In pixels of the picture. The margin is for the mirror images on the outline.
    constexpr double largestShare = 0.9, longestStep = 2, margin = 4;

    const bool plain = picture.layout == Layout::Rgb24 || picture.layout == Layout::Bgr24 ||
                       picture.layout == Layout::Rgb32 || picture.layout == Layout::Bgr32;
    const bool enlarged = std::abs(map.m11 * map.m22 - map.m12 * map.m21) < largestShare &&
                          std::hypot(map.m11, map.m12) < longestStep &&
                          std::hypot(map.m21, map.m22) < longestStep;
    if (!transform || !plain || !enlarged || picture.IsEmpty() || picture.HasTransparency())
        return {};
    const ColourChain chain(transform, COLOR_RGB, COLOR_CMYK);
    const auto        at = [&](int x, int y) { return map.ApplyTo(T2DDblPoint(x, y)); };
    const Quadrangle  shown{at(area.left, area.top), at(area.right, area.top), at(area.right, area.bottom),
                           at(area.left, area.bottom)};
    if (!chain.IsManaged() || !std::ranges::all_of(shown, &T2DDblPoint::IsFinite))
        return {};

    // Pages of it that are never written cost nothing.
    const std::shared_ptr<void> words(std::calloc(size_t(picture.width) * picture.height, sizeof(DWORD)),
                                      std::free);
    if (!words)
        return {};
    View inks{Layout::Cmyk32, picture.width, picture.height, static_cast<BYTE*>(words.get()),
              ptrdiff_t(RowBytes(Layout::Cmyk32, picture.width))};
    inks.pin = words;

    ParallelRows(picture.height, picture.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            const auto [left, right] = GetWidthBetween(shown, y < margin ? -INFINITY : y - margin,
                                                       y + margin >= picture.height ? INFINITY : y + margin);
            if (!(left <= right))
                continue;
            const double width = picture.width;
            const int    first = int(std::max(std::min(left, width) - margin, 0.0));
            const int    count = int(std::min(std::max(right, 0.0) + margin, width)) - first;
            DWORD* const row   = reinterpret_cast<DWORD*>(inks.Row(y)) + first;
            TovixPixels::ReadAsSeen(picture, first, y, count, row);
            ConvertToInks(chain, row, count);
        }
    });
    return inks;
}

} // namespace TovixGDI
