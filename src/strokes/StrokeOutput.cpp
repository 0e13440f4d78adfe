/*
 * Carries the finished pixels of a stroke to a renderer and prepares what is needed to make them.
 * GetHeightOfSoftTexture measures the faint rim of a texture, and Translate splits a shift into
 * whole pixels and a rest. PlaceDabs blends a mask, while PlaceColours either leaves all the work
 * to a render target or fades the colours itself and draws them as a picture inside a paint
 * session.
 */
#include "src/strokes/StrokeOutput.h"

#include "src/fills/FillSolid.h"
#include "src/strokes/RendererSessions.h"

namespace TovixGDI {
namespace {

// In this scope a logical unit is a pixel of pictures, and nothing is counted.
class InRasterPixels {
public:
    explicit InRasterPixels(IDrawingLineRenderer& renderer) : renderer(renderer) {
        renderer.PushWorldTransform(renderer.GetRasterTransform().GetInverse());
        renderer.SuspendDrawCount(true);
    }
    // A copy would pop the transform a second time.
    InRasterPixels(const InRasterPixels&) = delete;

    ~InRasterPixels() {
        renderer.SuspendDrawCount(false);
        renderer.PopWorldTransform();
    }

private:
    IDrawingLineRenderer& renderer;
};

} // namespace

double GetHeightOfSoftTexture(const TovixPixels::View& texture) {
    constexpr BYTE   faint = 16;
    constexpr double least = 4; // thinner ones are hardly more than their borders
    const int        size  = Describe(texture.layout).bitsPerPixel / 8;
    if (size != 1 && (size != 4 || !texture.alphaCounts))
        return HUGE_VAL;

    // The last byte of a pixel is its ink in an 8 bit texture and its alpha in a 32 bit one.
    const auto isFaint = [&](int x, int y) { return texture.Row(y)[size * x + size - 1] <= faint; };
    const int  most    = std::min(texture.width, texture.height) / 2;
    int        rim     = 0;
    // Tests one ring of pixels after another from the border inwards; `rim` counts the faint ones
    // before the first that is not.
    for (bool clear = true; clear && rim < most; rim += clear) {
        const int right = texture.width - 1 - rim, bottom = texture.height - 1 - rim;
        for (int x = rim; clear && x <= right; ++x)
            clear = isFaint(x, rim) && isFaint(x, bottom);
        for (int y = rim; clear && y <= bottom; ++y)
            clear = isFaint(rim, y) && isFaint(right, y);
    }
    // At this height the rim is half a pixel wide on the page: 64 rows with a rim of 4 give 64 / 8
    // = 8. A rim of 16 would give 2, which is raised to 4. Without a rim no height is enough.
    return rim > 0 ? std::max(texture.height / (2.0 * rim), least) : HUGE_VAL;
}

std::span<const Texture::CPolygon> Translate(std::span<const Texture::CPolygon> polygons,
                                             const T2DLtGeneral& transform, Texture::COptions& options,
                                             std::vector<Texture::CPolygon>& moved) {
    // A shift of 10.25 gives an origin of -10 and leaves 0.25 for the polygons. The result may
    // point into `moved`, which must then live as long as it is used.
    options.origin  = T2DDblPoint(-transform.m13, -transform.m23).Round();
    const double dx = transform.m13 + options.origin.x, dy = transform.m23 + options.origin.y;
    if (dx == 0 && dy == 0)
        return polygons;
    moved.assign(polygons.begin(), polygons.end());
    for (Texture::CPolygon& polygon : moved)
        polygon.Offset(dx, dy);
    return moved;
}

void PlaceDabs(IDrawingLineRenderer& renderer, const LineBitmap& mask, COutlineGenerator&) {
    renderer.BlendBitmapAsPoly(mask.bitmap.get(), mask.rect, mask.rect);
}

void PlaceColours(IDrawingLineRenderer& renderer, const LineBitmap& colours, COutlineGenerator& outline) {
    if (!renderer.GetDevice()) // a render target does all of it
        return renderer.DrawBitmap(colours.bitmap.get(), &outline, colours.rect);

    const CGDIPen& pen = *(renderer.CurrentPen() ? renderer.CurrentPen() : CGDIPen::GetNull());
    colours.Fade(pen.GetFill()->GetAlpha());

    // As a picture, so that draw mode, shade and recolouring reach it
    const auto clear = Kernel::MakePtr<CFillNone>(); // held, so that no stock fill takes its place
    clear->SetBlendMode(pen.GetBlendMode());
    // A clone, since it is transformed to the pixels that InRasterPixels makes the unit below, and
    // the pen must keep its own.
    const Kernel::CPtr<CFill> transparency = pen.GetTransparency()->CloneWithAdjustments();
    transparency->Transform(renderer.GetRasterTransform());

    // The session gets bare pointers, so both fills are declared before it and outlive it. The
    // pixel units, declared last, are undone before it ends.
    const RendererPaintSession paint(renderer, clear.get(), transparency.get());
    const InRasterPixels       inPixels(renderer);
    renderer.DrawBitmap(colours.bitmap.get(), colours.rect, {});
}

} // namespace TovixGDI
