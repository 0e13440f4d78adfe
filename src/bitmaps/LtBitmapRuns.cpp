/*
 * Finds horizontal runs of pixels that differ from a background, so that a caller can walk along a
 * row from run to run. Each public search picks a test that suits the depth and hands it to
 * FindRun, which pulls stored words through a RowReader. Rows and columns count from the corner of
 * the clip rectangle. A run is given as start and one past its end, and both are -1 when there is
 * none.
 */
#include "platform/base/Verify.h"
#include "platform/pixels/ColourRows.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/pixelops/Picking.h"

// CLtBitmap: single pixels, and runs of pixels that differ from a background

namespace TovixGDI {

namespace {

// One row from the corner of the clip rectangle on, as stored words. Read in short pieces, because a caller
// asks again for every run.
class RowReader {
public:
    RowReader(const CBitmap& bitmap, int row)
        : view(bitmap.GetHBITMAP() ? *bitmap.GetHBITMAP() : TovixPixels::View()) {
        const CRect   clip = bitmap.GetClipRect();
        const int64_t down = int64_t(clip.top) + row;
        // A row outside the bitmap leaves width at 0, so FindRun reports no run instead of
        // reading. The width reaches to the bitmap's right edge, not to that of the clip
        // rectangle.
        if (clip.left >= 0 && row >= 0 && down >= 0 && down < view.height) {
            left  = clip.left;
            y     = int(down);
            width = view.width - left;
        }
    }

    int Width() const { return width; }

    uint64_t operator[](int x) {
        // As first starts at -64, even x = 0 lies 64 past it and causes the first read.
        if (x < first || x - first >= Piece) {
            first = x;
            TovixPixels::GetStoredRows(view.layout)
                .read(view, left + x, y, std::min(Piece, width - x), words);
        }
        return words[x - first];
    }

private:
    static constexpr int Piece = 64;

    TovixPixels::View view;
    int               left = 0, y = 0, width = 0, first = -Piece;
    uint64_t          words[Piece];
};

// With bridge, one pixel that is not marked does not end a run.
template <class Test>
int FindRun(RowReader row, int x, int& start, int& end, Test isMarked, bool bridge = false) {
    const int width = row.Width();
    for (x = std::max(x, 0); x < width && !isMarked(row[x]);)
        ++x;
    if (x >= width)
        return start = end = -1;
    start = x;
    // The pixel after x is checked against width before it is read. With bridge, the marks 1 1 0 1
    // 0 0 give start 0 and end 4: the single gap is crossed, the double one ends the run.
    while (x < width && (isMarked(row[x]) || (bridge && x + 1 < width && isMarked(row[x + 1]))))
        ++x;
    end = x;
    return start;
}

// Compares three channels and ignores the top byte. With a tolerance of 1, levels 200 and 201
// count as equal, 200 and 202 do not.
bool Differ(DWORD a, DWORD b, int tolerance) {
    for (int channel = 0; channel < 3; ++channel)
        if (std::abs(int(TovixPixels::Channel(a, channel)) - int(TovixPixels::Channel(b, channel))) >
            tolerance)
            return true;
    return false;
}

} // namespace

DWORD CLtBitmap::GetColAtPixel(int x, int y) const { return TovixGDI::GetColAtPixel(*this, x, y); }

int CLtBitmap::GetNextStartEnd(int x, int y, int& start, int& end) const {
    const int depth = GetBitsPerPixel();
    // The background is index 0 here and white for 24 and 32 bits, where the mask keeps the top
    // byte out of the test. At 8 bits single gaps are bridged. Other depths report no run.
    if (depth <= 8)
        return FindRun(
            {*this, y}, x, start, end, [](uint64_t index) { return index != 0; }, depth == 8);
    if (depth == 24 || depth == 32)
        return FindRun({*this, y}, x, start, end,
                       [](uint64_t word) { return (word & 0xFFFFFF) != 0xFFFFFF; });
    return start = end = -1;
}

int CLtBitmap::GetNextStartEndCol(int x, int y, int& start, int& end, COLORREF background) const {
    const int depth     = GetBitsPerPixel();
    const int tolerance = depth < 8 ? 0 : depth == 32 ? 3 : 1;
    if (depth <= 8)
        return FindRun({*this, y}, x, start, end, [&](uint64_t index) {
            return Differ(TovixPixels::ToColour(Shape()->palette[index]), background, tolerance);
        });
    if (depth != 24 && depth != 32)
        return start = end = -1;
    // A COLORREF has red in its lowest byte, while a Bgr word has blue there. Swapping the
    // background once, 0x0000FF to 0xFF0000, spares a conversion for every pixel.
    const DWORD stored = IsRGB() ? background : __builtin_bswap32(background) >> 8;
    return FindRun({*this, y}, x, start, end,
                   [&](uint64_t word) { return Differ(DWORD(word), stored, tolerance); });
}

// Two indices count as background; passing the same one twice leaves a single one.
int CLtBitmap::GetNextStartEndPal(int x, int y, int& start, int& end, int index1, int index2) const {
    if (!TC_VERIFY(GetBitsPerPixel() <= 8))
        return start = end = -1;
    return FindRun({*this, y}, x, start, end, [=](int index) { return index != index1 && index != index2; });
}

} // namespace TovixGDI
