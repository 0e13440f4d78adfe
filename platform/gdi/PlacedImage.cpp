#include "platform/gdi/PlacedImage.h"

#include <algorithm>

#include <cmath>

namespace TovixDC {

PlacedImage::PlacedImage(const Image& image, const T2DLtGeneral& logicalToDevice)
    : toDevice(T2DLtGeneral(image.target, image.source) + logicalToDevice), toSource(toDevice.GetInverse()),
      opacity(image.opacity) {
    if (!image.bitmap || !toDevice.HasInverse())
        return;
    view             = image.bitmap->GetView();
    view.alphaCounts = view.alphaCounts && image.alpha;
    CRect wanted     = image.source;
    wanted.NormalizeRect();
    if (!view.IsEmpty())
        source.IntersectRect(wanted, CRect(0, 0, view.width, view.height));
}

// Pictures that meet in the middle of a pixel must agree on whose it is, whatever their sizes.
Figures PlacedImage::GetOutline() const {
    constexpr double steps   = 1 << 16;
    Figures          outline = Flatten(MakeBox(source), toDevice, 1);
    for (Figure& figure : outline)
        for (T2DDblPoint& corner : figure.points)
            corner = {std::round(corner.x * steps) / steps, std::round(corner.y * steps) / steps};
    return outline;
}

void PlacedImage::Read(int x, int y, int count, TovixPixels::Colour32* colours) const {
    if (count <= 0)
        return;
    int xs[TovixPixels::runLength], ys[TovixPixels::runLength];
    for (int i = 0; i < count; ++i) {
        const T2DDblPoint at = toSource.ApplyTo(T2DDblPoint(x + i + 0.5, y + 0.5));
        xs[i]                = std::clamp(ToInt(at.x), source.left, source.right - 1);
        ys[i]                = std::clamp(ToInt(at.y), source.top, source.bottom - 1);
    }
    TovixPixels::GatherAsSeen(view, xs, ys, count, colours);
    if (opacity != 255)
        for (int i = 0; i < count; ++i)
            colours[i] = (colours[i] & 0xFFFFFF) | ((colours[i] >> 24) * opacity + 127) / 255 << 24;
}

} // namespace TovixDC
