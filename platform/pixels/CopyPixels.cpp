#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelStore.h"
#include "platform/pixels/Shuffle.h"

#include <cstring>

namespace Kernel {

using namespace TovixPixels;

namespace {

// Where the target's alpha comes from
enum class AlphaSource { Stored, Opaque, Seen };

struct Rules {
    AlphaSource alpha;
    bool        weighGreys; // else a colour becomes the plain mean of its channels
};

AlphaSource ChooseAlpha(const View& to, const View& from) {
    if (!Describe(to.layout).alpha || (to.layout == from.layout && !from.alpha))
        return AlphaSource::Stored;

    // Alpha that does not count travels too, unless it would begin to count on arrival.
    const bool ownAlpha = Describe(from.layout).alpha && (!from.alpha || from.layout == Layout::Cmyk32A8);
    if (ownAlpha && (from.alphaCounts || !to.alphaCounts || to.layout == from.layout))
        return AlphaSource::Stored;
    return from.HasTransparency() ? AlphaSource::Seen : AlphaSource::Opaque;
}

template <class Function>
void ForRows(const View& to, const View& from, const Area& area, Function function) {
    ParallelRows(area.height, area.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            function(to.Row(area.toY + y) + RowBytes(to.layout, area.toX),
                     from.Row(area.fromY + y) + RowBytes(from.layout, area.fromX), y);
    });
}

void CopyBytes(const View& to, const View& from, const Area& area) {
    const size_t bytes = RowBytes(to.layout, area.width);
    ForRows(to, from, area,
            [&](BYTE* target, const BYTE* source, int) { std::memcpy(target, source, bytes); });
}

// Indices and inks. Of those only inks have alpha, in the byte above them.
void CopyWords(const View& to, const View& from, const Area& area, AlphaSource alpha) {
    ForRuns(to, area, [&](const View& band, const Area& run) {
        uint64_t words[runLength];
        GetStoredRows(from.layout).read(from, run.fromX, run.fromY, run.width, words);
        for (int i = 0; i < run.width && alpha != AlphaSource::Stored; ++i) {
            const bool     plane   = alpha == AlphaSource::Seen && from.alpha;
            const uint64_t opacity = plane ? from.AlphaRow(run.fromY)[run.fromX + i] : 255;
            words[i]               = DWORD(words[i]) | opacity << 32;
        }
        GetStoredRows(to.layout).write(band, run.toX, run.toY, run.width, words);
    });
}

// The vector unit does what it can of each row, and the same plan does the rest byte by byte.
void CopyShuffled(const View& to, const View& from, const Area& area, const Shuffle& plan) {
    ForRows(to, from, area, [&](BYTE* target, const BYTE* source, int) {
        for (ptrdiff_t x = ShuffleSome(plan, target, source, area.width); x < area.width; ++x)
            for (int i = 0; i < plan.toSize; ++i)
                target[x * plan.toSize + i] = plan.source[i] == Shuffle::zero
                                                  ? plan.fill[i]
                                                  : source[x * plan.fromSize + plan.source[i]];
    });
}

void CopyColours(const View& to, const View& from, const Area& area, const Rules& rules) {
    const bool makeGrey =
        rules.weighGreys && Describe(from.layout).model != Model::Grey && HoldsOnlyGreys(to);
    WithWorkingColour(to, from, [&]<class Colour>(Colour) {
        return ColourPass<Colour>(
            to, from, area,
            [makeGrey](Colour* colours, int count, int, int) {
            if (makeGrey)
                MakeGrey(colours, count);
            },
            rules.alpha == AlphaSource::Stored ? nullptr : ReadAsSeen<Colour>);
    });
    const bool opaque = rules.alpha == AlphaSource::Opaque;
    if (opaque && IsWide(to.layout) && !IsWide(from.layout)) { // 0xFF00 is not opaque
        const CRect rect(area.toX, area.toY, area.toX + area.width, area.toY + area.height);
        SetAlpha(to, 255, &rect);
    }
}

void CopyApart(const View& to, const View& from, const Area& area, const Rules& rules) {
    const auto    alpha = rules.alpha;
    const bool    same  = HaveSameStoredForm(to, from);
    const Shuffle plan  = PlanShuffle(to.layout, from.layout, alpha == AlphaSource::Opaque);
    if (same && to.layout == from.layout && alpha == AlphaSource::Stored &&
        Describe(to.layout).bitsPerPixel >= 8 && to.layout != Layout::Cmyk32A8)
        CopyBytes(to, from, area);
    else if (same && (IsPalette(to.layout) || IsInk(to.layout)))
        CopyWords(to, from, area, alpha);
    else if (plan.pixels && alpha != AlphaSource::Seen && UseAvx2())
        CopyShuffled(to, from, area, plan);
    else
        CopyColours(to, from, area, rules);
}

bool ShareMemory(const View& a, const View& b) {
    const auto extent = [](const View& view) {
        const auto top = uintptr_t(view.Row(0)), bottom = uintptr_t(view.Row(view.height - 1));
        return std::pair(std::min(top, bottom), std::max(top, bottom) + RowBytes(view.layout, view.width));
    };
    return extent(a).first < extent(b).second && extent(b).first < extent(a).second;
}

bool Copy(const View& to, const View& from, const Area& area, const Rules& rules) {
    if (area.IsEmpty())
        return false;
    if (!ShareMemory(to, from)) {
        CopyApart(to, from, area, rules);
        return true;
    }

    const HBITMAP store = PixelStore::Make(area.width, area.height, to.layout, false, to.palette);
    if (!store)
        return false;
    CopyApart(*store, from, {0, 0, area.fromX, area.fromY, area.width, area.height}, rules);
    CopyApart(to, *store, {area.toX, area.toY, 0, 0, area.width, area.height}, {AlphaSource::Stored, false});
    return true;
}

} // namespace

bool CopyPixels(const View& to, const View& from, const CRect* fromRect, const CRect* toRect) {
    return Copy(to, from, CommonArea(to, from, fromRect, toRect), {ChooseAlpha(to, from), true});
}

bool ConvertPixels(const View& to, const View& from, const CRect* fromRect) {
    return Copy(to, from, CommonArea(to, from, fromRect), {AlphaSource::Stored, false});
}

} // namespace Kernel
