#include "src/screen/LocalScreenRC.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/raster/Plane.h"

#include <algorithm>

namespace TovixGDI {

CLocalScreenRC::CLocalScreenRC(const CRect& onScreen) : source(onScreen) {
    const CRect pixels(CPoint(), source.Size());
    SetRect(pixels);
    SetViewTransform(T2DLtGeneral(pixels, source));
    SetDrawMode(RC_DrawMode::Preview);
    SetTextQuality(TextQuality::Screen);
}

void CLocalScreenRC::CopyBitmapFrom(const CBitmapRC* other) {
    const auto buffer = GetBitmap(), from = other ? other->GetBitmap() : nullptr;
    if (buffer && from)
        buffer->BitBlt(0, 0, source.Width(), source.Height(), from.get(), source.left, source.top);
}

void CLocalScreenRC::CopyBitmapFrom(CDC* dc, const CRect& rect) {
    CDC* const own = GetBitmapDC();
    if (TC_VERIFY(dc && own && !rect.IsRectEmpty()))
        own->BitBlt(0, 0, rect.Width(), rect.Height(), dc, rect.left, rect.top, SRCCOPY);
}

void CLocalScreenRC::BlendBitmap(const CBitmap* picture, const CRect& onScreen) {
    const auto buffer = GetBitmap();
    if (!buffer || !TC_VERIFY(picture && picture->GetBitsPerPixel() == 32 && buffer->GetBitsPerPixel() == 32))
        return;
    const Plane from(picture->GetView(), onScreen.TopLeft()), to(buffer->GetView(), source.TopLeft());
    const CRect area = Intersection(onScreen, Intersection(from.rect, to.rect));
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) {
            const BYTE* const in    = from.At(x, y);
            BYTE* const       out   = to.At(x, y);
            const int         alpha = in[3];
            if (alpha == 255)
                std::copy_n(in, 4, out);
            else
                for (int k = 0; k < 3; ++k)
                    out[k] = BYTE(out[k] + ((in[k] - out[k]) * alpha >> 8));
        }
}

} // namespace TovixGDI
