#include "src/fills/pictures/FillBitmapHelper.h"

#include "src/bitmaps/Bitmap.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/SpanRows.h"
#include "src/fills/gradients/GradientSources.h"
#include "src/fills/pictures/TilePicture.h"
#include "src/pixelops/PictureSampler.h"
#include "src/pixelops/TransparencyAttributes.h"

#include <cmath>

namespace TovixGDI {

namespace {

using pixels::Layout;
using pixels::View;

constexpr int     fractionBits = 10;
constexpr int64_t onePixel     = 1 << fractionBits;

bool CanGive(const View& picture, SpanFormat format) {
    return !picture.IsEmpty() && (format != SpanFormat::Cmyk || IsInk(picture.layout));
}

// Where in the picture the pixels of the area lie, along one of its sides
class TileAxis {
public:
    // All in pixels of the picture. A tile is one unit shorter than the picture: documents are used to that.
    TileAxis(int size, double atOrigin, double alongRow, double alongColumn, bool mirrored)
        : tile(size * onePixel - 1), period(mirrored ? 2 * tile : tile),
          start(Wrap(ToUnits(atOrigin, period))), perColumn(Wrap(ToUnits(alongRow, tile))),
          perRow(Wrap(ToUnits(alongColumn, tile))) {
        int64_t offset = 0;
        for (DWORD& entry : offsets) {
            entry = DWORD(offset);
            offset += offset + perColumn < period ? perColumn : perColumn - period;
        }
    }

    bool IsConstantInRow() const { return perColumn == 0; }
    bool IsConstantInColumn() const { return perRow == 0; }
    bool IsUnscaled() const { return perColumn == onePixel && period == tile; }

    // Column and row count from the top left of the area.
    int64_t GetPosition(int64_t column, int64_t row) const {
        return Wrap(start + __int128_t(column) * perColumn + __int128_t(row) * perRow);
    }

    int32_t GetPixel(int64_t position) const {
        return int32_t(std::min(position, 2 * tile - position) >> fractionBits);
    }

    // At most spanPiece at a time
    void FindPixels(int64_t column, int64_t row, int count, int32_t* found) const {
        if (period <= INT32_MAX)
            return GetSpanRows().tilePixels(DWORD(GetPosition(column, row)), offsets.data(), DWORD(period),
                                            DWORD(tile), count, found);
        for (int i = 0; i < count; ++i)
            found[i] = GetPixel(GetPosition(column + i, row));
    }

    // Unscaled: takes the pixels up to the end of the tile, or as many as are wanted.
    int TakeRun(int64_t& position, int wanted) const {
        const int run = int(std::min<int64_t>(wanted, (period - position + onePixel - 1) >> fractionBits));
        position += run * onePixel;
        if (position >= period)
            position -= period;
        return run;
    }

private:
    static int64_t ToUnits(double pixels, int64_t modulus) {
        return int64_t(std::fmod(std::nearbyint(pixels * onePixel), double(modulus)));
    }

    int64_t Wrap(__int128_t position) const {
        const int64_t rest = int64_t(position % period);
        return rest < 0 ? rest + period : rest;
    }

    int64_t tile, period;
    int64_t start, perColumn, perRow; // each from 0 to below the period

    std::array<DWORD, spanPiece> offsets; // of the pixels of a piece from its first
};

class TiledSource : public SpanSource {
public:
    TiledSource(TilePicture tile, const TileAxis& across, const TileAxis& down, const CRect& area)
        : picture(std::move(tile)), u(across), v(down), origin(area.TopLeft()) {
        constexpr int widestRemembered = 1 << 16;
        if (v.IsConstantInRow() && u.IsConstantInColumn() && !u.IsUnscaled() &&
            area.Width() <= widestRemembered) {
            columns.resize(std::max(area.Width(), 0));
            for (int column = 0; column < area.Width(); column += spanPiece)
                u.FindPixels(column, 0, std::min(spanPiece, area.Width() - column), &columns[column]);
        }
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        const int64_t column = int64_t(x) - origin.x;
        const int64_t row    = int64_t(y) - origin.y;
        if (v.IsConstantInRow() && u.IsUnscaled())
            CopyRuns(colours, alpha, column, row, count);
        else if (!columns.empty())
            ScaleRow(colours, alpha, int(column), row, count);
        else
            GatherRow(colours, alpha, column, row, count);
    }

private:
    void CopyRuns(DWORD* colours, BYTE* alpha, int64_t column, int64_t row, int count) const {
        const int line     = v.GetPixel(v.GetPosition(0, row));
        int64_t   position = u.GetPosition(column, row);
        for (int done = 0, run; done < count; done += run) {
            const int first = u.GetPixel(position);
            run             = u.TakeRun(position, count - done);
            picture.ReadRun(first, line, run, Advanced(colours, done), Advanced(alpha, done));
        }
    }

    void ScaleRow(DWORD* colours, BYTE* alpha, int column, int64_t row, int count) const {
        const int line = v.GetPixel(v.GetPosition(0, row));
        ForEachPiece(colours, alpha, column, count,
                     [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
                         picture.ReadInRow(&columns[left], line, n, pieceColours, pieceAlpha);
                     });
    }

    void GatherRow(DWORD* colours, BYTE* alpha, int64_t column, int64_t row, int count) const {
        ForEachPiece(colours, alpha, 0, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int done, int n) {
            int32_t xs[spanPiece], ys[spanPiece];
            u.FindPixels(column + done, row, n, xs);
            v.FindPixels(column + done, row, n, ys);
            picture.Gather(xs, ys, n, pieceColours, pieceAlpha);
        });
    }

    TilePicture          picture;
    TileAxis             u, v;
    CPoint               origin;
    std::vector<int32_t> columns; // of an upright picture: the same in every row
};

class StretchedSource : public SpanSource {
public:
    StretchedSource(PictureSampler pictureSampler, SpanFormat spanFormat)
        : sampler(std::move(pictureSampler)), format(spanFormat) {}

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

} // namespace

std::unique_ptr<SpanSource> CFillBitmapHelper::PrepareTiled(const View& picture, SpanFormat format,
                                                            const CRect& area) const {
    // In this plane the tile reaches from -0.5 to 0.5, and its top is at 0.5.
    const GradientFrame frame{transform.ApplyTo(centre), transform.ApplyTo(radius1),
                              transform.ApplyTo(radius2)};
    const auto          toTile = frame.GetToPlane(0.5);
    if (!toTile || !CanGive(picture, format))
        return MakeBlankSource();

    const T2DDblPoint first = toTile->ApplyTo(T2DDblPoint(area.TopLeft()));
    const int         w     = picture.width;
    const int         h     = picture.height;
    return std::make_unique<TiledSource>(
        TilePicture(picture, format, alpha, int64_t(area.Width()) * area.Height()),
        TileAxis(w, (0.5 + first.x) * w, toTile->m11 * w, toTile->m12 * w, mirrored),
        TileAxis(h, (0.5 - first.y) * h, -toTile->m21 * h, -toTile->m22 * h, mirrored), area);
}

std::unique_ptr<SpanSource> CFillBitmapHelper::PrepareStretched(const View& picture,
                                                                SpanFormat  format) const {
    const GradientFrame frame{transform.ApplyTo(T2DDblPoint(rectangle.left, rectangle.top)),
                              transform.ApplyTo(T2DDblPoint(rectangle.right, rectangle.top)),
                              transform.ApplyTo(T2DDblPoint(rectangle.left, rectangle.bottom))};
    if (!frame.GetToPlane(1) || !CanGive(picture, format))
        return MakeBlankSource();

    const T2DDblPoint ownSize(frame.origin.x + picture.width, frame.origin.y + picture.height);
    const bool        resized = frame.first.Distance({ownSize.x, frame.origin.y}) > 0.5 ||
                         frame.second.Distance({frame.origin.x, ownSize.y}) > 0.5;

    SampleOptions options{.smooth = smooth, .resized = resized, .filter = filter};
    if (const CTransparencyAttributes* keys = transparencyAttributes; keys && format != SpanFormat::Opacity) {
        if (keys->IsTransparencyColourBased())
            options.keyColour = keys->GetTransparencyColour();
        if (keys->IsTransparencyIndexBased())
            options.keyIndex = keys->GetTransparencyIndex();
    }
    const auto placement = SamplePlacement::Fit(picture.width, picture.height, rectangle, transform);
    return std::make_unique<StretchedSource>(PictureSampler(picture, placement, options), format);
}

bool CFillBitmapHelper::FillTiled(CBitmap& map, const CBitmap& picture) const {
    const SpanDrawing drawing{GetSpanFormat(map), GetDrawableRect(map)};
    return DrawSpans(map, *PrepareTiled(picture.GetSourceView(), drawing.format, drawing.area), drawing);
}

bool CFillBitmapHelper::FillBitmap(CBitmap& map, const CBitmap& picture) const {
    const SpanDrawing drawing{GetSpanFormat(map), GetDrawableRect(map)};
    return DrawSpans(map, *PrepareStretched(picture.GetSourceView(), drawing.format), drawing);
}

} // namespace TovixGDI
