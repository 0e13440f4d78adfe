#include "platform/raster/Colourise.h"

#include "platform/pixels/PixelServices.h"

#include <algorithm>

bool Colourise(const TovixPixels::View& view, int hue, int saturation) {
    using TovixPixels::Model;
    const TovixPixels::LayoutInfo& info = Describe(view.layout);
    if ((info.model != Model::Rgb && info.model != Model::Bgr) ||
        (info.bitsPerPixel != 24 && info.bitsPerPixel != 32))
        return false;

    // By the sum of the largest and the smallest channel, which is twice the lightness
    BYTE table[511][3];
    for (int sum = 0; sum < 511; ++sum) {
        const COLORREF colour = Kernel::HSLToRGB({double(hue), saturation / 100.0, sum / 510.0});
        for (int channel = 0; channel < 3; ++channel)
            table[sum][info.model == Model::Rgb ? channel : 2 - channel] = BYTE(colour >> 8 * channel);
    }

    for (int y = 0; y < view.height; ++y) {
        BYTE* pixel = view.Row(y);
        for (int x = 0; x < view.width; ++x, pixel += info.bitsPerPixel / 8) {
            const auto [least, most] = std::minmax({pixel[0], pixel[1], pixel[2]});
            std::copy_n(table[least + most], 3, pixel);
        }
    }
    return true;
}
