/*
 * Carries pixels from span sources into bitmaps, and from bitmaps back into span sources.
 * DrawSpans wraps the map in a MapWriter, which asks the source for one row after another, shifted
 * by the origin, and stores it in place or by way of a stack buffer, as format and layout demand.
 * RepeatOneRow joins both directions: it draws one row into a small map and serves that map as a
 * source. Writer and source are shared by all bands without a lock, so Generate must not change
 * the source.
 */
#include "src/fills/SpanMaps.h"

#include "platform/pixels/PixelRows.h"
#include "src/bitmaps/MemoryBitmapAlpha.h"
#include "src/fills/SpanRows.h"

#include <cstring>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;
using TovixPixels::View;

// Ignores the position, as all its pixels are alike. The blank flag lets DrawSpans leave the map
// untouched.
class FlatSource : public SpanSource {
public:
    FlatSource(DWORD everyColour, BYTE everyAlpha, bool isBlank)
        : colour(everyColour), level(everyAlpha), blank(isBlank) {}

    void Generate(DWORD* colours, BYTE* alpha, int, int, int count) const override {
        FillSpan(colours, alpha, count, colour, level);
    }

    bool IsBlank() const override { return blank; }

private:
    DWORD colour;
    BYTE  level;
    bool  blank;
};

class MapSource : public SpanSource {
public:
    MapSource(View pixels, CPoint topLeft) : map(std::move(pixels)), origin(topLeft) {}

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        // With the origin at (10, 20), pixel (13, 20) is column 3 of row 0. Nothing clips here:
        // the span has to lie within the map.
        CopySpan(map, x - origin.x, y - origin.y, count, colours, alpha);
    }

private:
    // RepeatOneRow lets go of its map once the view is moved in here, so the view has to keep the
    // pixels alive by itself.
    View   map;
    CPoint origin;
};

// One map as the target of spans
class MapWriter {
public:
    MapWriter(CBitmap& bitmap, const SpanSource& spans, const SpanDrawing& drawing)
        : map(bitmap.GetView()), format(drawing.format), source(spans), origin(drawing.origin) {
        // Rows and columns of the map are used for the plane too, so a plane of another size is
        // passed over and gets no alpha.
        if (const CBitmap* alpha = bitmap.GetAlpha(false); alpha && alpha->Size() == bitmap.Size())
            plane = alpha->GetView();
    }

    // Pixels are addressed by whole bytes, which smaller ones do not fill.
    bool CanWrite() const { return map.bits && TovixPixels::Describe(map.layout).bitsPerPixel >= 8; }

    void WriteRow(int x, int y, int count) const {
        BYTE* const alpha = plane.bits ? plane.Row(y) + x : nullptr;
        if (format == SpanFormat::Opacity) {
            // The map itself takes the levels, in the place of alpha; there are no colours to ask
            // for.
            Generate(nullptr, map.Row(y) + x, x, y, count);
        } else if (Describe(map.layout).bitsPerPixel != 32 || IsWide(map.layout)) {
            // Such pixels cannot take a span's DWORDs as they are, so the row is cut into pieces
            // that fit the buffers of WriteIndirectly.
            ForEachPiece(nullptr, alpha, x, count,
                         [&](DWORD*, BYTE* piece, int left, int n) { WriteIndirectly(piece, left, y, n); });
        } else if (format == SpanFormat::Cmyk) {
            // Inks fill all four bytes of the DWORD, so alpha has to come from the source
            // separately. In the other formats it is the top byte, from which CopyAlpha fills the
            // plane.
            Generate(Words(x, y), alpha, x, y, count);
        } else {
            Generate(Words(x, y), nullptr, x, y, count);
            CopyAlpha(alpha, Words(x, y), count);
        }
    }

private:
    DWORD* Words(int x, int y) const { return reinterpret_cast<DWORD*>(map.Row(y)) + x; }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        source.Generate(colours, alpha, x + origin.x, y + origin.y, count);
    }

    static void CopyAlpha(BYTE* alpha, const DWORD* colours, int count) {
        for (int i = 0; alpha && i < count; ++i)
            alpha[i] = BYTE(colours[i] >> 24);
    }

    void WriteIndirectly(BYTE* alpha, int x, int y, int count) const {
        // The count must not exceed spanPiece; ForEachPiece sees to that.
        DWORD colours[spanPiece];
        if (format != SpanFormat::Cmyk) {
            Generate(colours, nullptr, x, y, count);
            CopyAlpha(alpha, colours, count);
            return TovixPixels::GetColourRows<TovixPixels::Colour32>(map.layout)
                .write(map, x, y, count, colours);
        }
        BYTE levels[spanPiece];
        Generate(colours, levels, x, y, count);
        // Here a pixel takes five bytes, four inks and then alpha: pixel 3 starts at byte 15. Such
        // addresses are mostly not aligned for a DWORD, hence memcpy.
        BYTE* pixel = map.Row(y) + x * size_t(5);
        for (int i = 0; i < count; ++i, pixel += 5) {
            std::memcpy(pixel, colours + i, sizeof(DWORD));
            pixel[4] = levels[i];
        }
    }

    View              map, plane;
    SpanFormat        format;
    const SpanSource& source;
    CPoint            origin;
};

} // namespace

SpanFormat GetSpanFormat(const CBitmap& map) {
    const Layout layout = map.GetIteratorType();
    if (TovixPixels::Describe(layout).bitsPerPixel <= 8)
        return SpanFormat::Opacity;
    if (IsInk(layout))
        return SpanFormat::Cmyk;
    return layout == Layout::Bgr32 ? SpanFormat::Bgra : SpanFormat::Rgba;
}

CRect GetDrawableRect(const CBitmap& map) {
    CRect area;
    area.IntersectRect(map.GetClipRect(), CRect(CPoint(), map.Size()));
    return area;
}

bool DrawSpans(CBitmap& map, const SpanSource& source, const SpanDrawing& drawing) {
    const CRect&    area = drawing.area;
    const MapWriter writer(map, source, drawing);
    // Tested before the early success below, so a map that cannot be written fails even with a
    // blank source or an empty area.
    if (!writer.CanWrite())
        return false;
    if (source.IsBlank() || area.IsRectEmpty())
        return true;

    const auto writeRows = [&](int top, int bottom) {
        for (int row = top; row < bottom; ++row)
            writer.WriteRow(area.left, area.top + row, area.Width());
    };
    if (drawing.inBands)
        ParallelRows(area.Height(), area.Width(), writeRows);
    else
        writeRows(0, area.Height());
    return true;
}

Kernel::CPtr<CBitmap> CreateSpanMap(SpanFormat format, CSize size, bool withPlane) {
    using namespace Kernel::ColourOrder;
    const Type order = format == SpanFormat::Cmyk ? Cmyk : format == SpanFormat::Rgba ? Rgb : Bgr;

    auto map = Kernel::MakePtr<CMemoryBitmapAlpha>();
    if (!map->Create(size.cx, size.cy, format == SpanFormat::Opacity ? 8 : 32, order))
        return nullptr;
    if (format == SpanFormat::Cmyk && withPlane) {
        CBitmap* const plane = map->GetAlpha(true);
        if (!plane)
            return nullptr;
        // White sets the plane to 255 throughout, so pixels count as opaque until something else
        // is written.
        plane->Clear(0xFFFFFF);
    }
    return map;
}

std::unique_ptr<SpanSource> MakeBlankSource() { return std::make_unique<FlatSource>(0, 0, true); }

std::unique_ptr<SpanSource> MakeFlatSource(DWORD colour, BYTE alpha) {
    return std::make_unique<FlatSource>(colour, alpha, false);
}

std::unique_ptr<SpanSource> MakeMapSource(const CBitmap& map, CPoint origin) {
    return std::make_unique<MapSource>(map.GetView(), origin);
}

std::unique_ptr<SpanSource> RepeatOneRow(std::unique_ptr<SpanSource> source, SpanFormat format,
                                         const CRect& area) {
    constexpr int fewestRows = 16, mostColumns = 1 << 16;
    // Below 16 rows or above 65536 columns the source is given back unchanged, as it is when no
    // map can be had.
    const bool    pays = area.Height() >= fewestRows && area.Width() <= mostColumns;
    const auto    map  = pays ? CreateSpanMap(format, {area.Width(), 1}, true) : nullptr;
    if (!map)
        return source;
    // The origin makes pixel (0, 0) of the small map ask for the top left pixel of the area.
    DrawSpans(*map, *source, {format, {0, 0, area.Width(), 1}, false, area.TopLeft()});

    View row  = map->GetView();
    // With a pitch of 0 each row number leads to the same memory, so one stored row serves the
    // full height.
    row.pitch = row.alphaPitch = 0;
    return std::make_unique<MapSource>(std::move(row), area.TopLeft());
}

void FillSpan(DWORD* colours, BYTE* alpha, int count, DWORD colour, BYTE level) {
    if (colours)
        GetSpanRows().fill(colours, count, colour);
    if (alpha)
        std::fill_n(alpha, count, level);
}

void CopySpan(const View& view, int x, int y, int count, DWORD* colours, BYTE* alpha) {
    // Without colours the map holds levels of one byte each, and alpha must not be null.
    if (!colours) {
        std::memcpy(alpha, view.Row(y) + x, count);
        return;
    }
    std::memcpy(colours, view.Row(y) + x * sizeof(DWORD), count * sizeof(DWORD));
    // Where no plane counts, the pixels are opaque.
    if (alpha && view.alpha && view.alphaCounts)
        std::memcpy(alpha, view.AlphaRow(y) + x, count);
    else if (alpha)
        std::memset(alpha, 255, count);
}

} // namespace TovixGDI
