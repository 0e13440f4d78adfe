/*
 * Brings a bitmap into the layout of the target once, so that filling a span is a plain copy. The
 * constructor first changes between inks and light where needed, then the order and size of the
 * pixels; Generate reads the resulting plane and checks no bounds.
 */
#include "src/devices/MapSource.h"

#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"

#include <cstring>

namespace TovixGDI {
namespace {

using TovixPixels::Layout;
using TovixPixels::Model;

TovixPixels::View InColoursOf(Model target, const CBitmap& bitmap, const CGDIColourTransform* transform) {
    const bool inks = target == Model::Cmyk;
    // Only the model matters here; a different byte order within it is left to the constructor.
    if (inks == bitmap.IsCMYK())
        return bitmap.GetView();

    Kernel::CPtr<CBitmap> converted;
    if (inks)
        converted = Kernel::MakePtr<CCMYKBitmap>(bitmap.Width(), bitmap.Height(), 40);
    else
        converted = Kernel::MakePtr<CLtBitmap>(bitmap.Size(), 32);
    converted->Convert(transform, &bitmap);
    return converted->GetView();
}

} // namespace

MapSource::MapSource(const CBitmap& bitmap, CPoint origin, Model target, const CGDIColourTransform* transform)
    : map(InColoursOf(target, bitmap, transform), origin) {
    const Layout wanted = target == Model::Cmyk  ? Layout::Cmyka40
                          : target == Model::Rgb ? Layout::Rgb32
                                                 : Layout::Bgr32;
    if (map.view.layout == wanted)
        return;
    Plane copy(map.rect, wanted);
    Kernel::CopyPixels(copy.view, map.view);
    map = std::move(copy);
}

void MapSource::Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
    const BYTE* pixel = map.At(x, y);
    // Four bytes occur only for light: the fourth travels in `colours` and `alpha` is not written.
    // Inks have five, the last being alpha.
    if (map.pixelSize == 4) {
        std::memcpy(colours, pixel, 4 * size_t(count));
        return;
    }
    for (int i = 0; i < count; ++i, pixel += 5) {
        std::memcpy(&colours[i], pixel, 4);
        if (alpha)
            alpha[i] = pixel[4];
    }
}

} // namespace TovixGDI
