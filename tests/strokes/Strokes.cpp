/*
 * Draws one figure either through a render target or through a bitmap context, and measures how
 * two such drawings differ. Draw cuts the paper into tiles, has DrawTile paint each into its own
 * bitmap and copies the pixels together; Compare and GetPaintedBox work on such finished views.
 * The Make functions build textures, brushes, strokes, profiles and paths by formula, so that each
 * run draws the same input. Path points and stroke widths are given in pixels and stored 500 to
 * the pixel.
 */
#include "tests/strokes/Strokes.h"

#include "platform/common/Bands.h"
#include "tests/support/Pixels.h"

#include <TovixGDI/RenderTargets.h>

namespace strokes {
namespace {

double Level(CSize size, int x, int y, bool forEdges) {
    const double u = (x + 0.5) / size.cx, v = (y + 0.5) / size.cy;
    // The sine shifts the fade by up to 0.3 either way along the width. At the top the sum is
    // below 0 and at the bottom above 1, so the clamp leaves both borders even.
    if (forEdges)
        return std::clamp(2.2 * v - 0.6 + 0.3 * std::sin(25 * u), 0.0, 1.0);
    // The first factor is 0 within 1/16 of a border and 1 from 3/16 inwards. The second stays
    // between 0.45 and 1, so the product times 255 fits a byte.
    return std::clamp(8 * std::min({u, v, 1 - u, 1 - v}) - 0.5, 0.0, 1.0) *
           (0.6 + 0.25 * v + 0.15 * std::sin(9 * u * u));
}

TovixPixels::View DrawTile(const Figure& figure, Road road, const CRect& tile) {
    // The scaling has to come first, since the tile's corner is in pixels: x = 60000 becomes 120,
    // and in a tile that starts at 120 it lands on column 0.
    const T2DLtGeneral view = T2DLtScale(1.0 / unit) + T2DLtTranslate(-tile.left, -tile.top);
    const CGDIPen      pen(figure.penFill.get(), figure.transparency.get(), figure.line.get());
    const CGDIBrush    brush(figure.fill.get(), figure.transparency.get(), figure.edge.get());
    const bool         closed = figure.path.IsClosed();
    const CArray<int>  counts{int(figure.path.size())};

    if (road.target) {
        BitmapRenderTarget target;
        target.Create(tile.Size(), road.inks ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                      BitmapRenderBlendFormat::Opaque);
        // Painted before the view transform is set, because this rectangle is in pixels and not in
        // units.
        target.DrawRectangle(CRect(CPoint(), tile.Size()), CGDIBrush::GetStockWhite(), nullptr);
        target.SetViewTransform(view);
        target.PushWorldTransform(figure.world);
        target.DrawPolyPolygon(figure.path, counts, closed, &brush, &pen);
        return *target.Detach(nullptr);
    }

    CBitmapRC context(road.inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
    context.Create(tile.Size(), CBitmapRC::Depth32);
    // Zero is no ink, while white in BGRA needs all bytes full.
    context.Clear(road.inks ? 0 : 0xFFFFFFFF);
    context.SetViewTransform(view);
    context.SetCurrentTransform();
    {
        // The sessions end with this block, so the context has its former state back before the
        // checks and before the bitmap is taken.
        const CTransformSession world(&context, figure.world);
        const CPenSession       pens(&context, pen);
        const CBrushSession     brushes(&context, brush);
        const CEdgeSession      edges(&context, CFill::GetNull(), figure.edge.get());
        closed ? context.Polygon(figure.path) : context.PolyLine(figure.path);
    }
    EXPECT_FALSE(context.HadError());
    EXPECT_EQ(context.GetObjectCount(), 1u);
    return *context.GetBitmap();
}

// Alpha is left out: of a BGRA pixel only the first three bytes count.
int GetChannels(const TovixPixels::View& view) { return IsInk(view.layout) ? 4 : 3; }

} // namespace

CPtr<CLtBitmap> MakeInk(CSize size, bool forEdges) {
    const auto ink = MakePtr<CLtBitmap>(size.cx, size.cy, 8, Kernel::ColourOrder::Bgr);
    // With this palette a byte is an amount of ink: 0 shows as white and 255 as black.
    ink->SetInverseGreyscalePalette();
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x)
            *ink->GetBits({x, y}) = BYTE(255 * Level(size, x, y, forEdges));
    return ink;
}

CPtr<CLtBitmap> MakeColours(CSize size) {
    const auto colours = MakePtr<CLtBitmap>(size.cx, size.cy, 32, Kernel::ColourOrder::Bgr);
    // Blue grows to the right and red downwards over a constant green, so a flipped or turned
    // texture shows in the colours. They are not multiplied by the alpha, which follows the same
    // levels as MakeInk.
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x)
            std::ranges::copy(std::array{BYTE(255 * x / size.cx), BYTE(40), BYTE(255 * y / size.cy),
                                         BYTE(255 * Level(size, x, y, false))},
                              colours->GetBits({x, y}));
    colours->SetTransparent(true);
    return colours;
}

CPtr<CStroke_Brush> MakeBrush(const CPtr<CLtBitmap>& texture) {
    const auto brush = MakePtr<CStroke_Brush>();
    brush->AppendTexture(texture.get());
    return brush;
}

CPtr<CStroke_SprayBrush> MakeSpray(const CPtr<CLtBitmap>& texture, bool steady) {
    const auto spray = MakePtr<CStroke_SprayBrush>();
    spray->AppendTexture(texture.get());
    spray->SetOverlap(0.5);
    if (steady) {
        spray->SetOverlapVariance(0);
        spray->SetScaleController(Controller_Fixed);
        spray->SetAlphaController(Controller_Fixed);
    } else {
        spray->SetJitterX(0.2);
        spray->SetJitterY(0.4);
        spray->SetJitterSize(0.5);
        spray->SetJitterOpacity(0.4);
        spray->SetRotateAngleController(Controller_Random);
    }
    return spray;
}

CPtr<CLineStyleStroke> MakeStroke(const CPtr<CStroke_Brush>& brush, double pixelsWide, bool inner,
                                  bool outer) {
    const auto stroke = MakePtr<CLineStyleStroke>(pixelsWide * unit);
    stroke->GetStroke().SetBrush(brush.get());
    // A fixed seed makes the random choices of a spray repeat, without which two drawings of one
    // figure could not be compared.
    stroke->SetSeed(11);
    stroke->SetAddInner(inner);
    stroke->SetAddOuter(outer);
    return stroke;
}

// Needs at least two points: the first starts the curve, the others are handed over as one run.
std::unique_ptr<CPressureProfile> MakeProfile(const std::vector<T2DDblPoint>& points, double scaleOpacity) {
    auto curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve(points[0]);
    curve->AddPolyline(&points[1], int(points.size()) - 1);
    auto profile = std::make_unique<CPressureProfile>(std::move(curve), CString());
    profile->SetScaleOpacity(scaleOpacity);
    return profile;
}

T2DArrayPoint MakePath(const std::vector<T2DDblPoint>& inPixels) {
    T2DArrayPoint path;
    for (const T2DDblPoint& point : inPixels)
        path.push_back(T2DDblPoint(point.x * unit, point.y * unit).Round());
    return path;
}

T2DArrayPoint MakeZigzag() {
    return MakePath(
        {{30.3, 140.2}, {60.1, 45.7}, {110.6, 120.4}, {150.2, 112.9}, {176.8, 70.3}, {209.4, 41.6}});
}

TovixPixels::View Draw(const Figure& figure, Road road) {
    const TovixPixels::View whole =
        test::Blank(road.inks ? TovixPixels::Layout::Cmyk32 : TovixPixels::Layout::Bgr32, paper.cx, paper.cy);
    std::vector<CRect> tiles;
    T2DGeometry::GetTilesByCount(&tiles, CRect(CPoint(), paper), road.tilesAcross, road.tilesAcross);
    // Each tile is written to its own rectangle of the shared view, so the parallel calls need no
    // lock.
    ParallelFor(int(tiles.size()), [&](int i) {
        const TovixPixels::View tile = DrawTile(figure, road, tiles[i]);
        // A tile may have wider pixels than the whole. The source advances by the tile's own size
        // and the target by 4, so of a pixel of five bytes the last is dropped.
        const int               size = Describe(tile.layout).bitsPerPixel / 8;
        for (int y = 0; y < tile.height; ++y)
            for (int x = 0; x < tile.width; ++x)
                std::copy_n(tile.Row(y) + size * x, 4, whole.Row(tiles[i].top + y) + 4 * (tiles[i].left + x));
    });
    return whole;
}

// Walks the size of a and reads b at the same places. A pixel of BGRA that is off by 6, 0 and 3
// adds 9 to the sum, has 6 as its largest difference and counts as unlike; if it is the only
// painted one, the mean is 3.
Difference Compare(const TovixPixels::View& a, const TovixPixels::View& b) {
    const int  blank = IsInk(a.layout) ? 0 : 255;
    Difference difference;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x) {
            int  most    = 0;
            bool painted = false;
            for (int i = 4 * x; i < 4 * x + GetChannels(a); ++i) {
                most = std::max(most, std::abs(a.Row(y)[i] - b.Row(y)[i]));
                difference.mean += std::abs(a.Row(y)[i] - b.Row(y)[i]);
                painted |= a.Row(y)[i] != blank || b.Row(y)[i] != blank;
            }
            difference.unlike += most > 4;
            difference.most = std::max(difference.most, most);
            difference.painted += painted;
        }
    // Pixels that are blank in both add nothing to the sum, so it belongs to the painted ones
    // alone. The 1 avoids a division by zero when both views are blank.
    difference.mean /= std::max(difference.painted, 1) * GetChannels(a);
    return difference;
}

// Grows an empty box by one pixel at a time; right and bottom are exclusive, so a lone pixel at
// (5, 7) gives (5, 7, 6, 8). Blank paper gives an empty box.
CRect GetPaintedBox(const TovixPixels::View& view) {
    CRect box;
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x)
            if (std::ranges::min(std::span(view.Row(y) + 4 * x, 3)) != 255)
                box.UnionRect(box, CRect(x, y, x + 1, y + 1));
    return box;
}

} // namespace strokes
