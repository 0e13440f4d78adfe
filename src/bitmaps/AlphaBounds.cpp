/*
 * Finds the smallest rectangle around a bitmap's visible pixels. FindAlphaBounds picks one test of
 * visibility from the scan's key and the layout, and Gather applies it row by row. The bounds
 * start inside out, so the first visible row sets all four sides.
 */
#include "src/bitmaps/AlphaBounds.h"

#include "platform/pixels/ColourRows.h"

#include <algorithm>

namespace TovixGDI {

namespace {

// Widens the bounds around the pixels that pass the test. Each row is searched from both ends.
template <class Word, class Test>
void Gather(const TovixPixels::View& view, void (*read)(const TovixPixels::View&, int, int, int, Word*),
            Test isVisible, CRect& bounds) {
    std::vector<Word> row(view.width);
    for (int y = 0; y < view.height; ++y) {
        read(view, 0, y, view.width, row.data());
        const auto first = std::find_if(row.begin(), row.end(), isVisible);
        if (first == row.end())
            continue;
        // This search must succeed, since the forward one did. Its base is one past the last
        // visible pixel: with pixels 3 to 6 visible, left becomes 3 and right 7.
        const auto last = std::find_if(row.rbegin(), row.rend(), isVisible).base();
        bounds.left     = std::min<int>(bounds.left, first - row.begin());
        bounds.right    = std::max<int>(bounds.right, last - row.begin());
        bounds.top      = std::min(bounds.top, y);
        bounds.bottom   = y + 1;
    }
}

// Where a palette has a transparent index, other entries of the same colour show.
bool IsIndexVisible(const TovixPixels::View& view, uint64_t index, COLORREF key) {
    if (view.transparentIndex >= 0 && index != uint64_t(view.transparentIndex))
        return true;
    // An index beyond the palette counts as black.
    return (index < view.palette.size() ? TovixPixels::ToColour(view.palette[index]) : 0) != key;
}

} // namespace

bool FindAlphaBounds(const CBitmap* bitmap, AlphaBoundsScan& scan) {
    const TovixPixels::View        view   = bitmap ? bitmap->GetView() : TovixPixels::View();
    const TovixPixels::StoredRows& stored = TovixPixels::GetStoredRows(view.layout);
    if (!stored.read)
        return false;

    const COLORREF key = scan.key;
    scan.bounds        = CRect(view.width, view.height, 0, 0);
    if (scan.noKey) {
        // Drops the lowest bit of the alpha mask: 0xFF000000 becomes 0xFE000000, so an alpha of 1
        // fails and 2 passes.
        const uint64_t aboveOne = stored.alpha & stored.alpha << 1;
        if (aboveOne)
            Gather(
                view, stored.read, [=](uint64_t word) { return word & aboveOne; }, scan.bounds);
    } else if (key >> 24) {
        // A PALETTEINDEX has a non-zero top byte. Its lowest byte is compared with the stored
        // value itself, not with a colour.
        Gather(
            view, stored.read, [=](uint64_t word) { return word != BYTE(key); }, scan.bounds);
    } else if (TovixPixels::Describe(view.layout).model == TovixPixels::Model::Palette) {
        Gather(
            view, stored.read, [&](uint64_t index) { return IsIndexVisible(view, index, key); }, scan.bounds);
    } else {
        const auto read = TovixPixels::GetColourRows<TovixPixels::Colour32>(view.layout).read;
        Gather(
            view, read, [=](TovixPixels::Colour32 colour) { return colour != key; }, scan.bounds);
    }
    return true;
}

} // namespace TovixGDI
