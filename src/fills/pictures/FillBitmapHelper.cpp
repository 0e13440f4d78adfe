/*
 * Turns a placed picture into a source that hands out its pixels span by span, in the format of
 * the target. For tiles, target pixels are mapped back onto the tile; single pixels are then taken
 * by fixed-point positions, or neighbours are mixed when the tile gets smaller. A stretched
 * picture goes through a sampler instead. Either way a placement or picture that cannot be used
 * gives a blank source, and the fill's opacity is applied by a wrapper around the result.
 */
#include "src/fills/pictures/FillBitmapHelper.h"

#include "platform/raster/PlacedPicture.h"
#include "src/bitmaps/Bitmap.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/SpanRows.h"
#include "src/fills/gradients/GradientSources.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/fills/pictures/TilePicture.h"
#include "src/pixelops/TransparencyAttributes.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;
using TovixPixels::View;

// Cmyk spans need a picture that already holds inks; otherwise the callers give a blank source.
// The other formats take any picture that has pixels.
bool CanGive(const View& picture, SpanFormat format) {
    return !picture.IsEmpty() && (format != SpanFormat::Cmyk || IsInk(picture.layout));
}

// Where the target's pixels lie along one side of the picture: start + x * perColumn + y * perRow in whole
// numbers. Nothing drifts, and a part that is drawn again equals the whole.
class TileAxis {
public:
    // All in pixels of the picture
    TileAxis(int size, double atOrigin, double alongRow, double alongColumn, bool mirrored)
        : tile(size * onePixel), period(mirrored ? 2 * tile : tile),
          start(ToUnits(atOrigin + GetTurn(alongRow, alongColumn)) + noise),
          perColumn(Wrap(ToUnits(alongRow))), perRow(Wrap(ToUnits(alongColumn))) {
        // The running sum keeps full precision and only the stored copy is shortened, so rounding
        // does not pile up along a piece.
        int64_t offset = 0;
        for (DWORD& entry : offsets) {
            entry  = DWORD(offset >> coarseBits);
            offset = Wrap(offset + perColumn);
        }
    }

    bool IsConstantInRow() const { return perColumn == 0; }
    bool IsConstantInColumn() const { return perRow == 0; }
    // A mirrored axis does not count: in the second half of its period pixels run backwards, while
    // TakeRun hands out forward runs.
    bool IsUnscaled() const { return perColumn == onePixel && period == tile; }

    // The products need 128 bits: for 1024 pixels perColumn can come close to 2^40, and column
    // 2^24 would then overflow 64 bits. Negative x and y also end up from 0 to below the period.
    int64_t GetPosition(int x, int y) const {
        return Wrap(start + __int128_t(x) * perColumn + __int128_t(y) * perRow);
    }

    // Folds back the second half of a mirrored period. With 4 pixels, position 5.25 becomes 2.75,
    // so pixel 2; the - 1 makes position 4 give pixel 3. Without mirroring the position itself is
    // the smaller value.
    int32_t GetPixel(int64_t position) const {
        return int32_t(std::min(position, 2 * tile - 1 - position) >> fractionBits);
    }

    // The coarse positions are counted from fixed columns, so that it does not matter where a span begins.
    void FindPixels(int x, int y, int count, int32_t* found) const {
        // Below this bound a position and an offset, each less than the period, add up to less
        // than 2^32 and fit a DWORD. Periods of 2^21 pixels or more are worked out exactly, pixel
        // by pixel.
        if (period >> coarseBits > INT32_MAX) {
            for (int i = 0; i < count; ++i)
                found[i] = GetPixel(GetPosition(x + i, y));
            return;
        }
        for (int done = 0, length; done < count; done += length) {
            // The mask rounds down, also for negative columns, which needs spanPiece to be a power
            // of two. Were it 256, column 300 would count from 256 with first at 44.
            const int column = (x + done) & -spanPiece, first = x + done - column;
            length = std::min(count - done, spanPiece - first);
            GetSpanRows().tilePixels(DWORD(GetPosition(column, y) >> coarseBits), offsets.data() + first,
                                     DWORD(period >> coarseBits), DWORD(tile >> coarseBits), length,
                                     found + done);
        }
    }

    // Unscaled: takes the pixels up to the end of the tile, or as many as are wanted.
    int TakeRun(int64_t& position, int wanted) const {
        // Rounded up, as a pixel already begun still counts: with 4 pixels and position 2.25, the
        // run is pixels 2 and 3. Position becomes 4.25 and wraps to 0.25; one subtraction is
        // enough, since it passes the end by less than a pixel.
        const int run = int(std::min<int64_t>(wanted, (period - position + onePixel - 1) >> fractionBits));
        position += run * onePixel;
        if (position >= period)
            position -= period;
        return run;
    }

private:
    static constexpr int     fractionBits = 30;
    static constexpr int64_t onePixel     = 1 << fractionBits;
    // Leaves units of 1/1024 pixel. Shortening a position and an offset loses less than two of
    // them, which the three units of noise outweigh.
    static constexpr int     coarseBits   = 20; // fewer than the loops of spans have

    // Rounding errors of a transform, and those of coarse positions, must not choose between two pixels.
    static constexpr int64_t noise = 3 * onePixel / 1024;

    // A pixel takes what lies at its corner: at the same one of the tile, however that is mirrored or turned.
    static double GetTurn(double alongRow, double alongColumn) {
        // The pixel's centre less half the length of a step. A step of 1 gives 0 and one of -1
        // gives -1: a mirrored tile of 4 pixels that starts at 4 then begins with pixel 3, where 4
        // would wrap to pixel 0.
        return (alongRow + alongColumn - std::hypot(alongRow, alongColumn)) / 2;
    }

    // fmod comes before the cast, as a double beyond int64_t has no defined result there. The sign
    // stays, so the value still needs Wrap.
    int64_t ToUnits(double pixels) const {
        return int64_t(std::fmod(std::nearbyint(pixels * onePixel), double(period)));
    }

    int64_t Wrap(__int128_t position) const {
        const int64_t rest = int64_t(position % period);
        return rest < 0 ? rest + period : rest;
    }

    // Keep this order: members are initialised as declared, and ToUnits and Wrap divide by period
    // while making the next three.
    int64_t tile, period;
    int64_t start, perColumn, perRow;

    std::array<DWORD, spanPiece> offsets; // coarse ones, of the pixels of a piece from its first
};

class TiledSource : public SpanSource {
public:
    TiledSource(TilePicture tile, const TileAxis& across, const TileAxis& down, const CRect& area)
        : picture(std::move(tile)), u(across), v(down), firstColumn(area.left) {
        constexpr int widestRemembered = 1 << 16;
        // Row 0 stands for all rows, as u does not change down a column. Wider areas fall to
        // GatherRow rather than take memory for the list.
        if (v.IsConstantInRow() && u.IsConstantInColumn() && !u.IsUnscaled() &&
            area.Width() <= widestRemembered) {
            columns.resize(std::max(area.Width(), 0));
            u.FindPixels(area.left, 0, area.Width(), columns.data());
        }
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        if (v.IsConstantInRow() && u.IsUnscaled())
            CopyRuns(colours, alpha, x, y, count);
        else if (!columns.empty())
            ScaleRow(colours, alpha, x, y, count);
        else
            GatherRow(colours, alpha, x, y, count);
    }

private:
    // u may still shift from row to row, as in a sheared tile, so its position is found with y; v
    // is the same along the row, and column 0 will do.
    void CopyRuns(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        const int line     = v.GetPixel(v.GetPosition(0, y));
        int64_t   position = u.GetPosition(x, y);
        for (int done = 0, run; done < count; done += run) {
            const int first = u.GetPixel(position);
            run             = u.TakeRun(position, count - done);
            picture.ReadRun(first, line, run, Advanced(colours, done), Advanced(alpha, done));
        }
    }

    // The span must lie within the area given to the constructor, as columns has entries for
    // nothing else.
    void ScaleRow(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        const int line = v.GetPixel(v.GetPosition(0, y));
        ForEachPiece(colours, alpha, x - firstColumn, count,
                     [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
            picture.ReadInRow(&columns[left], line, n, pieceColours, pieceAlpha);
        });
    }

    void GatherRow(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
            int32_t xs[spanPiece], ys[spanPiece];
            u.FindPixels(left, y, n, xs);
            v.FindPixels(left, y, n, ys);
            picture.Gather(xs, ys, n, pieceColours, pieceAlpha);
        });
    }

    TilePicture          picture;
    TileAxis             u, v;
    int                  firstColumn;
    std::vector<int32_t> columns; // of an upright picture, from that one on: the same in every row
};

// Its pixels are mixed, also with those of the next tile.
class MixedTileSource : public SpanSource {
public:
    MixedTileSource(PlacedPicture placed, SpanFormat spanFormat)
        : tile(std::move(placed)), format(spanFormat) {}

    // Samples go into a row of their own, which TilePicture then converts to the span's format.
    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
            BYTE samples[spanPiece * 5];
            tile.Sample(left, y, n, samples);
            const View& from = tile.GetPicture();
            const View  row{.layout      = GetSampledLayout(from, SampleExtend::Repeat),
                            .width       = n,
                            .height      = 1,
                            .bits        = samples,
                            .alphaCounts = from.HasTransparency()};
            TilePicture(row, format, n).ReadRun(0, 0, n, pieceColours, pieceAlpha);
        });
    }

private:
    PlacedPicture tile;
    SpanFormat    format;
};

class StretchedSource : public SpanSource {
public:
    StretchedSource(PictureSampler pictureSampler, SpanFormat spanFormat)
        : sampler(std::move(pictureSampler)), format(spanFormat) {}

    // Samples straight into the caller's buffers, so the view must name their exact layout.
    // Opacity keeps Grey8; Cmyk has its alpha in a separate array, if one is passed.
    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        View span{Layout::Grey8, count, 1, colours ? reinterpret_cast<BYTE*>(colours) : alpha};
        if (format == SpanFormat::Cmyk) {
            span.layout = alpha ? Layout::Cmyk32A8 : Layout::Cmyk32;
            span.alpha  = alpha;
        } else if (format != SpanFormat::Opacity) {
            span.layout = format == SpanFormat::Bgra ? Layout::Bgr32 : Layout::Rgb32;
        }
        sampler.Sample(x, y, count, span);
    }

private:
    PictureSampler sampler;
    SpanFormat     format;
};

// A source at a lower opacity
class FadedSource : public SpanSource {
public:
    FadedSource(std::unique_ptr<SpanSource> of, BYTE opacity, SpanFormat spanFormat)
        : source(std::move(of)), format(spanFormat) {
        // The product is cut, not rounded: opacity 128 turns alpha 128 into 64.25, stored as 64.
        for (int alpha = 0; alpha < 256; ++alpha)
            faded[alpha] = BYTE(opacity * (1.0 / 255) * alpha);
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        source->Generate(colours, alpha, x, y, count);
        // Outside Cmyk the alpha is the top byte, and the colour is not multiplied by it:
        // 0x80102030 at opacity 128 becomes 0x40102030. Faded keeps Opacity spans away from here.
        if (format == SpanFormat::Cmyk)
            for (int i = 0; alpha && i < count; ++i)
                alpha[i] = faded[alpha[i]];
        else
            for (int i = 0; i < count; ++i)
                colours[i] = (colours[i] & 0xFFFFFF) | DWORD(faded[colours[i] >> 24]) << 24;
    }

private:
    std::unique_ptr<SpanSource> source;
    SpanFormat                  format;
    std::array<BYTE, 256>       faded;
};

// As an edge of so many pixels does in a picture that is only mirrored or turned by quarters
bool RunsAlongAxis(T2DDblPoint from, T2DDblPoint to, int pixels) {
    // Dropping the signs admits mirroring, and taking either axis as the long one admits quarter
    // turns. An edge of 100 pixels may span (100.3, 0.2), but not (101, 0).
    const double dx = std::abs(to.x - from.x), dy = std::abs(to.y - from.y);
    return std::min(dx, dy) <= 0.5 && std::abs(std::max(dx, dy) - pixels) <= 0.5;
}

// By more than the half pixel that a placement may be off
bool IsReduced(const T2DLtGeneral& toPicture, int width, int height) {
    const auto shrinks = [](double along, double across, int pixels) {
        // True once the side covers less than pixels - 0.5 on the target: 100 pixels over 99.4 are
        // reduced, over 99.6 they are not.
        return std::hypot(along, across) * (pixels - 0.5) > pixels;
    };
    return shrinks(toPicture.m11, toPicture.m12, width) || shrinks(toPicture.m21, toPicture.m22, height);
}

std::unique_ptr<SpanSource> Faded(std::unique_ptr<SpanSource> source, BYTE opacity, SpanFormat format) {
    if (opacity == 255 || format == SpanFormat::Opacity)
        return source;
    return std::make_unique<FadedSource>(std::move(source), opacity, format);
}

} // namespace

std::unique_ptr<SpanSource> CFillBitmapHelper::PrepareTiled(const View& picture, SpanFormat format,
                                                            const CRect& area) const {
    // In this plane the tile reaches from -0.5 to 0.5, and its top is at 0.5.
    const GradientFrame frame{transform.ApplyTo(centre), transform.ApplyTo(radius1),
                              transform.ApplyTo(radius2)};
    const auto          toTile = frame.GetToPlane(0.5);
    // CanGive also keeps a width or height of 0 from TileAxis, where it would become a divisor.
    if (!toTile || !CanGive(picture, format))
        return MakeBlankSource();

    const int    w = picture.width, h = picture.height;
    // Turns y over, as rows count downwards: for 100 by 50 pixels, (-0.5, 0.5) becomes (0, 0) and
    // (0.5, -0.5) becomes (100, 50).
    T2DLtGeneral toPicture = *toTile + T2DLtScale(w, -h) + T2DLtTranslate(w / 2., h / 2.);
    // At its own size or larger a tile takes single pixels, whatever the filter.
    if (filter != FilterType::Nearest && IsReduced(toPicture, w, h)) {
        View shown = picture;
        ReduceTile(shown, toPicture, 1);
        const SampleRule rule{SampleFilter::Bilinear,
                              mirrored ? SampleExtend::Reflect : SampleExtend::Repeat};
        return Faded(std::make_unique<MixedTileSource>(PlacedPicture(shown, rule, toPicture), format), alpha,
                     format);
    }
    auto tiles = std::make_unique<TiledSource>(
        TilePicture(picture, format, int64_t(area.Width()) * area.Height()),
        TileAxis(w, (0.5 + toTile->m13) * w, toTile->m11 * w, toTile->m12 * w, mirrored),
        TileAxis(h, (0.5 - toTile->m23) * h, -toTile->m21 * h, -toTile->m22 * h, mirrored), area);
    return Faded(std::move(tiles), alpha, format);
}

CSize CFillBitmapHelper::GetWholeSize(const View& picture) const {
    return part.IsRectEmpty() ? CSize(picture.width, picture.height) : whole;
}

SamplePlacement CFillBitmapHelper::PlaceStretched(const View& picture, FilterType reducing) const {
    if (part.IsRectEmpty())
        return SamplePlacement::Fit(picture.width, picture.height, rectangle, transform, reducing);
    // A part has no outer pixels that could meet the edges.
    SamplePlacement placement = SamplePlacement::Cover(whole.cx, whole.cy, rectangle, transform);
    // From pixels of the whole picture to those held: if part.left is 200, column 200 becomes
    // column 0.
    placement.u -= part.left;
    placement.v -= part.top;
    return placement;
}

std::unique_ptr<SpanSource> CFillBitmapHelper::PrepareStretched(const View& picture,
                                                                SpanFormat  format) const {
    const GradientFrame frame{transform.ApplyTo(T2DDblPoint(rectangle.left, rectangle.top)),
                              transform.ApplyTo(T2DDblPoint(rectangle.right, rectangle.top)),
                              transform.ApplyTo(T2DDblPoint(rectangle.left, rectangle.bottom))};
    if (!frame.GetToPlane(1) || !CanGive(picture, format))
        return MakeBlankSource();

    const CSize size          = GetWholeSize(picture);
    // Measured against the whole picture, which the rectangle is for, even if only a part is held.
    // A match forces Nearest, for the placement as well as the sampler.
    const bool  pixelForPixel = RunsAlongAxis(frame.origin, frame.first, size.cx) &&
                               RunsAlongAxis(frame.origin, frame.second, size.cy);

    // Its edges are placed on the outer pixels, so the steps between pixels are too long to tell what is
    // reduced: those of 2 or 3 pixels would be averaged.
    SampleOptions options{.smooth  = smooth,
                          .resized = !pixelForPixel,
                          .levels  = format == SpanFormat::Opacity,
                          .filter  = pixelForPixel ? FilterType::Nearest : filter};
    if (const CTransparencyAttributes* keys = transparencyAttributes; keys && format != SpanFormat::Opacity) {
        if (keys->IsTransparencyColourBased())
            options.keyColour = keys->GetTransparencyColour();
        if (keys->IsTransparencyIndexBased())
            options.keyIndex = keys->GetTransparencyIndex();
    }
    return Faded(std::make_unique<StretchedSource>(
                     PictureSampler(picture, PlaceStretched(picture, options.filter), options), format),
                 alpha, format);
}

// The source is prepared for the same area that is drawn, which its remembered columns rely on.
bool CFillBitmapHelper::FillTiled(CBitmap& map, const CBitmap& picture) const {
    const SpanDrawing drawing{GetSpanFormat(map), GetDrawableRect(map)};
    return DrawSpans(map, *PrepareTiled(picture.GetSourceView(), drawing.format, drawing.area), drawing);
}

// No area is needed in advance: StretchedSource passes x and y on to its sampler as they are.
bool CFillBitmapHelper::FillBitmap(CBitmap& map, const CBitmap& picture) const {
    const SpanDrawing drawing{GetSpanFormat(map), GetDrawableRect(map)};
    return DrawSpans(map, *PrepareStretched(picture.GetSourceView(), drawing.format), drawing);
}

} // namespace TovixGDI
