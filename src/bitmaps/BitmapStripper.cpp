/*
 * Finds the visible parts of a transparent bitmap and covers them with rectangles. GetStrips runs
 * the steps in a fixed order: Scan makes one-row runs, Unite gathers them into strips of about the
 * strip size, JoinVertically may stack strips of like width, and CutOverlaps cuts strips around
 * later ones they meet. The steps share one list, ordered by the row each strip grew from, and the
 * searches rely on that order to stop early.
 */
#include "src/bitmaps/BitmapStripper.h"

#include "platform/base/Verify.h"
#include "platform/pixels/ColourRows.h"

#include <algorithm>
#include <bit>
#include <list>
#include <utility>

namespace TovixGDI {

namespace {

// A strip keeps the place in the list of the run it grew from, and its top stays within the strip size of
// that run's row. So every search for a partner ends after a few rows.
struct Strip : CRect {
    // Merging widens the rectangle but leaves this row alone, which keeps the list in order.
    int row;
};

// A linked list, because strips are erased and inserted while iterators to others are still in
// use.
class StripList {
public:
    explicit StripList(int stripSize) : size(stripSize) {}

    void Scan(const TovixPixels::View&, BYTE threshold);
    void Unite(bool adaptive);
    void JoinVertically();
    void CutOverlaps();

    const std::list<Strip>& Get() const { return strips; }

private:
    using Place = std::list<Strip>::iterator;

    bool Near(int a, int b) const { return std::abs(a - b) <= size; }
    bool Alike(const CRect& a, const CRect& b) const {
        return Near(a.left, b.left) && Near(a.right, b.right);
    }
    // The smallest top that a strip from this row can have: with size 8 and row 20 it is 13.
    int HighestTop(const Strip& strip) const { return strip.row + 1 - std::max(size, 1); }

    bool  Touches(const CRect& strip, const CRect& atFirst, const CRect& other, bool adaptive) const;
    Place Merge(Place strip, Place other); // answers what followed the other
    void  UniteBackwards(Place, bool adaptive);
    void  UniteForwards(Place, bool adaptive);
    void  JoinDownwards(Place);
    void  CutAround(Place, const CRect& common);

    int              size;
    std::list<Strip> strips;
};

void StripList::Scan(const TovixPixels::View& view, BYTE threshold) {
    const TovixPixels::StoredRows& rows = TovixPixels::GetStoredRows(view.layout);
    if (!rows.read || !rows.alpha)
        return;
    // Shifts the top eight bits of the alpha mask down to a byte: a mask of 0xFF000000 is 32 bits
    // wide, so the shift is 24.
    const int highByte = std::bit_width(rows.alpha) - 8;

    std::vector<uint64_t> words(view.width);
    for (int y = 0; y < view.height; ++y) {
        rows.read(view, 0, y, view.width, words.data());
        Strip* run = nullptr;
        for (int x = 0; x < view.width; ++x) {
            if (BYTE(words[x] >> highByte) <= threshold)
                continue;
            // The right edge is exclusive, so the difference is the width of the gap. With size 8
            // and a run ending at 11, a pixel at 19 still joins and one at 20 starts a new run.
            if (!run || x - run->right > size)
                run = &strips.emplace_back(Strip{CRect(x, y, x, y + 1), y});
            run->right = x + 1;
        }
    }
}

bool StripList::Touches(const CRect& strip, const CRect& atFirst, const CRect& other, bool adaptive) const {
    // Sharing an edge is enough to touch. Adaptive sizing compares with the strip as it was at
    // first, so a strip cannot creep wider merge by merge.
    return (!adaptive || Alike(atFirst, other)) && other.right >= strip.left && other.left <= strip.right;
}

// The first strip keeps its place and its iterator; the iterator of the other one is dead
// afterwards.
StripList::Place StripList::Merge(Place strip, Place other) {
    strip->UnionRect(*strip, *other);
    return strips.erase(other);
}

// The first strip of the list is never taken.
void StripList::UniteBackwards(Place strip, bool adaptive) {
    const CRect atFirst = *strip;
    for (Place other = strip; other != strips.begin() && --other != strips.begin();) {
        // Stops once the strip is high enough or the other's row is out of reach. Rows only get
        // smaller towards the front, so nothing further on could fit.
        if (strip->Height() >= size || other->row < strip->bottom - size)
            return;
        // Merge answers the strip after the erased one, and the loop's decrement then steps to the
        // one before it.
        if (Near(strip->bottom, other->top) && Touches(*strip, atFirst, *other, adaptive))
            other = Merge(strip, other);
    }
}

void StripList::UniteForwards(Place strip, bool adaptive) {
    const CRect atFirst = *strip;
    Place       other   = std::next(strip);
    while (other != strips.end() && strip->Height() < size && Near(other->bottom, strip->top)) {
        if (Touches(*strip, atFirst, *other, adaptive)) {
            // The erased iterator is replaced at once, and the increment below starts again right
            // behind the strip.
            Merge(strip, other);
            other = strip; // it is wider now, and may touch those that it passed
        }
        ++other;
    }
}

void StripList::Unite(bool adaptive) {
    for (Place strip = strips.begin(); strip != strips.end(); ++strip) {
        UniteBackwards(strip, adaptive);
        UniteForwards(strip, adaptive);
    }
}

void StripList::JoinDownwards(Place strip) {
    const CRect atFirst  = *strip;
    Place       firstLow = strips.end(); // passed, but in reach of a longer strip
    Place       other    = std::next(strip);
    // Even at its highest this strip begins too far below, and those after it come from the same
    // row or lower ones, so the search can end.
    while (other != strips.end() && HighestTop(*other) - strip->bottom <= size) {
        const bool alike = Alike(atFirst, *other);
        if (alike && Near(strip->bottom, other->top)) {
            other = Merge(strip, other);
            // The strip has grown, so the search goes back to the first one that was too low
            // before. Clearing the mark lets a later one be noted for the next growth.
            if (firstLow != strips.end())
                other = std::exchange(firstLow, strips.end());
            continue;
        }
        if (alike && other->top > strip->bottom && firstLow == strips.end())
            firstLow = other;
        ++other;
    }
}

void StripList::JoinVertically() {
    for (Place strip = strips.begin(); strip != strips.end(); ++strip)
        JoinDownwards(strip);
}

// Puts what lies left of, right of, above and below the common part before the strip.
void StripList::CutAround(Place strip, const CRect& common) {
    // Left and right pieces take the full height, the other two only the width between them, so
    // the pieces do not overlap. For a strip from 0, 0 to 10, 10 with the common part from 4, 4 to
    // 10, 10 that leaves 4 by 10 on the left and 6 by 4 above.
    const CRect pieces[] = {{strip->left, strip->top, common.left, strip->bottom},
                            {common.right, strip->top, strip->right, strip->bottom},
                            {common.left, strip->top, common.right, common.top},
                            {common.left, common.bottom, common.right, strip->bottom}};
    for (const CRect& piece : pieces)
        if (!piece.IsRectEmpty())
            strips.insert(strip, Strip{piece, strip->row});
}

void StripList::CutOverlaps() {
    for (Place strip = strips.begin(); strip != strips.end();) {
        CRect common;
        Place other = std::next(strip);
        while (other != strips.end() && HighestTop(*other) < strip->bottom &&
               !common.IntersectRect(*strip, *other))
            ++other;
        if (common.IsRectEmpty()) {
            ++strip;
        } else {
            // The common part stays covered by the other strip, so nothing visible is lost when
            // this one is erased.
            CutAround(strip, common);
            strip = strips.erase(strip);
        }
    }
}

} // namespace

bool CBitmapStripper::GetStrips(Kernel::CRectList& list, const Kernel::CPtr<const CBitmap>& bitmap) const {
    if (!TC_VERIFY(bitmap && bitmap->IsTransparent()))
        return false;

    // Negative sizes become 0, and the upper limit keeps sums of size and coordinates within an
    // int.
    constexpr int beyondAnyBitmap = 1 << 29;
    StripList     strips(std::clamp(stripSize, 0, beyondAnyBitmap));
    strips.Scan(bitmap->GetView(), threshold);
    strips.Unite(adaptiveSizing);
    if (joinVertically)
        strips.JoinVertically();
    strips.CutOverlaps();

    // Strips overlap by a pixel, so that no seam shows where a device rounds them apart.
    const int overlap = stripSize > 1 ? 1 : 0;
    // The list is replaced only here, so a false answer leaves the caller's content alone. Only
    // left and top edges move: a strip at 8, 8 starts at 7, 7, while an edge at 0 stays.
    list.clear();
    for (const CRect& strip : strips.Get())
        list.emplace_back(std::max(strip.left - overlap, 0), std::max(strip.top - overlap, 0), strip.right,
                          strip.bottom);
    return true;
}

} // namespace TovixGDI
