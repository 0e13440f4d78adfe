// Borders made of the tiles of a picture tube
#include "platform/base/Verify.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/render/BorderLayout.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

namespace TovixGDI {
namespace {

constexpr unsigned tileCount = 9;

BorderShape DescribeBorder(const IPictureTube& tube, CRect rect, const float* sides, unsigned size,
                           RC_BorderFlags flags) {
    rect.NormalizeRect();
    tube.GetNumberOfTiles(); // it knows its size once it is loaded
    const CSize picture = tube.GetOriginalSize();
    return {rect,
            {sides[0], sides[1], sides[2], sides[3]},
            size,
            picture.cy > 0 ? double(picture.cx) / picture.cy : 1,
            flags};
}

Texture::CPolygon ToQuad(const BorderPiece& piece, const T2DLtGeneral& toPixels) {
    using namespace BorderFlags;
    constexpr DWORD leaving[] = {Left, Bottom, Right, Top}; // anticlockwise from the left top
    const int       mirrored  = toPixels.GetDeterminant() < 0;

    Texture::CPolygon quad;
    quad.n    = 4;
    quad.tile = piece.tile;
    for (int i = 0; i < 4; ++i) {
        const bool        right = i >= 2, top = i == 0 || i == 3;
        const T2DDblRect& box = piece.place;
        const T2DDblPoint at =
            toPixels.ApplyTo(T2DDblPoint(right ? box.right : box.left, top ? box.top : box.bottom));
        quad.v[i] = {float(right),
                     float(top),
                     1,
                     1,
                     float(at.x),
                     float(at.y),
                     BYTE((piece.exposed & leaving[(i + 4 - mirrored) % 4]) != 0)};
    }
    return quad;
}

// False: no piece reaches the bitmap.
bool PaintBorder(const IPictureTube& tube, const BorderShape& shape, const T2DLtGeneral& toPixels,
                 const CBitmap& bitmap, CPoint origin) {
    if (!toPixels.HasInverse())
        return false;
    CRect area(origin, bitmap.GetSize());
    area.InflateRect(1, 1);
    const T2DLtScale scale = toPixels.GetScale();

    std::vector<Texture::CPolygon> quads;
    for (const BorderPiece& piece :
         LayOutBorder(shape, toPixels.GetInverse().ApplyToDRect(area), {1 / scale.GetX(), 1 / scale.GetY()}))
        quads.push_back(ToQuad(piece, toPixels));

    std::vector<TovixPixels::View> tiles(std::min(tube.GetNumberOfTiles(), tileCount));
    for (unsigned i = 0; i < tiles.size(); ++i)
        if (const CBitmap* tile = tube.GetBitmapTileAtIndex(i))
            tiles[i] = tile->GetSourceView();
    Texture::DrawTiles(bitmap, nullptr, quads, tiles, {.smoothEdges = true, .origin = origin});
    return !quads.empty();
}

} // namespace

void CRenderContext::DrawTiledBorder(const IPictureTube& tube, const CRect& rect, const float* sides,
                                     unsigned size, Texture::CTextureBase* texturer, RC_BorderFlags border) {
    DrawAsObject([&] {
        if (TC_VERIFY(sides))
            DoDrawTiledBorder(tube, rect, sides, size, texturer, border);
    });
}

// The border is painted upright; turning and mirroring it is left to the drawing of the bitmap.
void CRenderContext::DoDrawTiledBorder(const IPictureTube& tube, const CRect& rect, const float* sides,
                                       unsigned size, Texture::CTextureBase*, RC_BorderFlags border) {
    const BorderShape  shape    = DescribeBorder(tube, rect, sides, size, border);
    const T2DLtGeneral toPixels = GetRasterTransform().GetScale() + GetRasterTransform().GetTranslation();

    // With a clear rim, for that is what goes on where a warp cuts the picture to a larger shape. It is as
    // wide as the boxes by which a recorded border is made smaller; but a rough edge has to reach the border.
    // A record without a warp does without: its pictures give a metafile its bounds.
    const int rim  = IsRecording() && !IsMeshApplied() ? 0 : IsValidEdge() ? 2 : 4;
    CRect     area = toPixels.ApplyToMaxRect(shape.rect);
    area.InflateRect(rim, rim);
    if (const auto visible = DrawingLineRendererRC(this).GetVisibleArea()) {
        CRect shown = toPixels.ApplyToMaxRect(*visible);
        if (IsValidEdge()) { // it must not show where the border is cut
            const int reach = ToInt(toPixels.ApplyTo(CurrentEdge()->GetLineStyle()->GetWidth()));
            shown.InflateRect(reach, reach);
        }
        area = Intersection(area, shown);
    } else if (!IsVector() && GetDeviceClipRect().IsRectEmpty() && !RectVisible(rect)) {
        return; // a recorder has no clip, and takes all
    }

    const auto bitmap = Kernel::MakePtr<CMemoryBitmap>();
    if (area.IsRectEmpty() || !bitmap->Create(area.Width(), area.Height(), 32, Kernel::ColourOrder::Bgr) ||
        !PaintBorder(tube, shape, toPixels, *bitmap, area.TopLeft()))
        return;

    const bool  fast    = SetAllowFastBitmapBlend(false);
    const CRect logical = toPixels.GetInverse().ApplyTo(area, false);
    if (toPixels.ApplyTo(logical, false) == area) {
        DoDrawBitmap(bitmap.get(), logical, {});
    } else { // logical units are too coarse to name those pixels
        const CTransformSession inPixels(this, toPixels.GetInverse());
        DoDrawBitmap(bitmap.get(), area, {});
    }
    SetAllowFastBitmapBlend(fast);
}

void CRenderContext::DrawTiledBorderToBitmap(const IPictureTube& tube, const CRect& rect, const float* sides,
                                             unsigned size, Texture::CTextureBase*, RC_BorderFlags border,
                                             const T2DLtGeneral& transform, Kernel::CPtr<CBitmap>& bitmap) {
    if (!TC_VERIFY(sides))
        return;
    const BorderShape shape = DescribeBorder(tube, rect, sides, size, border);
    const CRect       area  = transform.ApplyToMaxRect(shape.rect);
    if (area.IsRectEmpty())
        return;
    if (!bitmap) {
        const bool mask = border & BorderFlags::AsMask;
        const auto made = Kernel::MakePtr<CMemoryBitmap>();
        if (!made->Create(area.Width(), area.Height(), mask ? 8 : 32,
                          mask ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr))
            return;
        bitmap = made;
    }
    PaintBorder(tube, shape, transform, *bitmap, {});
}

} // namespace TovixGDI
