#include "platform/pixels/PixelStore.h"

#include "platform/base/Numbers.h"
#include "platform/pixels/BaseBitmap.h"
#include "platform/pixels/PixelMemory.h"

#include <climits>

namespace TovixPixels {

namespace {

CSize Scaled(CSize resolution, double factor) {
    const auto scaled = [factor](int dots) { return RoundHalfUp(std::max(dots, 0) * factor); };
    return CSize(scaled(resolution.cx), scaled(resolution.cy));
}

constexpr double metresPerInch = 0.0254;

} // namespace

CSize ToDotsPerMetre(CSize dotsPerInch) { return Scaled(dotsPerInch, 1 / metresPerInch); }
CSize ToDotsPerInch(CSize dotsPerMetre) { return Scaled(dotsPerMetre, metresPerInch); }

View PixelStore::GetView() const {
    View view{layout, width, height, bits, stride, alpha, alpha ? width : 0, alphaCounts, palette};
    if (bottomUp && !view.IsEmpty()) {
        view.bits  = view.Row(height - 1);
        view.pitch = -view.pitch;
    }
    view.pin = weak_from_this().lock();
    if (!view.pin)
        view.pin = owner;
    return view;
}

std::shared_ptr<PixelStore> PixelStore::Make(int width, int height, Layout layout, bool bottomUp,
                                             std::span<const RGBQUAD> palette, int rowAlignment) {
    if (width <= 0 || height <= 0 || layout == Layout::None)
        return nullptr;
    const int64_t bytes =
        Kernel::CBaseBitmap::GetBytesNeeded(width, height, Describe(layout).bitsPerPixel, rowAlignment);
    if (bytes > INT_MAX)
        return nullptr;
    const size_t planeBytes = layout == Layout::Cmyk32A8 ? size_t(width) * height : 0;

    auto store   = std::make_shared<PixelStore>();
    store->owner = AllocatePixels(bytes + planeBytes);
    if (!store->owner)
        return nullptr;
    store->layout   = layout;
    store->width    = width;
    store->height   = height;
    store->bits     = static_cast<BYTE*>(store->owner.get());
    store->stride   = int(bytes / height);
    store->bottomUp = bottomUp;
    store->alpha    = planeBytes ? store->bits + bytes : nullptr;

    const auto table = View{.layout = layout, .palette = palette}.UsablePalette();
    store->palette.assign(table.begin(), table.end());
    return store;
}

std::vector<BYTE> PixelStore::ToDib() const { return TovixPixels::ToDib(GetView(), 0, dotsPerMetre); }

} // namespace TovixPixels
