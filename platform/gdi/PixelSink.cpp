#include "platform/gdi/PixelSink.h"

#include "platform/gdi/Pens.h"
#include "platform/gdi/PlacedImage.h"
#include "platform/gdi/RasterOperations.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <cmath>
#include <numeric>

using TovixPixels::Colour32;
using TovixPixels::runLength;

#include <cstring>

namespace TovixDC {

namespace {

bool IsOnHatch(DWORD hatch, int x, int y) {
    const bool level = y % 8 == 3, upright = x % 8 == 4, falling = (x - y) % 8 == 0,
               rising  = (x + y) % 8 == 7;
    const bool lines[] = {level, upright, falling, rising, level || upright, falling || rising};
    return hatch >= std::size(lines) || lines[hatch];
}

// Changes runs of a view. Raster operations act on stored words, so that exclusive-or undoes in every layout.
class Painter {
public:
    explicit Painter(const TovixPixels::View& pixels)
        : view(pixels), colourRows(TovixPixels::GetColourRows<Colour32>(view.layout)),
          storedRows(TovixPixels::GetStoredRows(view.layout)) {}

    void Choose(const Brush& brush, COLORREF between) {
        tile  = brush.pattern ? brush.pattern->GetView() : TovixPixels::View();
        hatch = brush.style == BS_HATCHED ? std::optional(brush.hatch) : std::nullopt;
        front = ToStored(brush.colour);
        back  = between == CLR_NONE ? std::nullopt : std::optional(ToStored(between));
    }

    void Fill(const PixelSet& set, const Brush& brush, COLORREF between, DWORD rop) {
        if (!set.GetRuns().empty())
            Choose(brush, between);
        set.ForEachPiece(runLength, [&](int x, int y, int count) {
            LayPattern(x, y, count);
            Combine(x, y, count, rop);
        });
    }

    // Colours with alpha over the target
    void Blend(int x, int y, int count, Colour32* colours) {
        Colour32 under[runLength];
        colourRows.read(view, x, y, count, under);
        for (int i = 0; i < count; ++i) {
            const unsigned alpha = colours[i] >> 24;
            const auto     mix   = [&](int k) {
                return (TovixPixels::Channel(colours[i], k) * alpha +
                        TovixPixels::Channel(under[i], k) * (255 - alpha) + 127) /
                       255;
            };
            painted[i] = alpha != 0;
            colours[i] = TovixPixels::Pack<Colour32>(mix(0), mix(1), mix(2), 0);
        }
        ToStored(colours, count, source);
        Combine(x, y, count, SRCCOPY);
    }

    void Copy(int x, int y, int count, const Colour32* colours, DWORD rop) {
        if (UsesPattern(rop))
            LayPattern(x, y, count);
        std::fill_n(painted, count, true);
        ToStored(colours, count, source);
        Combine(x, y, count, rop);
    }

private:
    void ToStored(const Colour32* colours, int count, uint64_t* stored) const {
        uint64_t          row[runLength];
        BYTE              alpha[runLength];
        TovixPixels::View scratch = view;
        std::fill_n(row, count, 0); // packed pixels are merged into what is there
        scratch.bits  = reinterpret_cast<BYTE*>(row);
        scratch.alpha = view.alpha ? alpha : nullptr;
        colourRows.write(scratch, 0, 0, count, colours);
        storedRows.read(scratch, 0, 0, count, stored);
    }

    uint64_t ToStored(COLORREF colour) const {
        if (TovixPixels::IsPalette(view.layout) && colour >> 24 == PALETTEINDEX(0) >> 24)
            return colour & 0xFF;
        uint64_t stored;
        colour &= 0xFFFFFF;
        ToStored(&colour, 1, &stored);
        return stored;
    }

    // Patterns start at the device's origin.
    void LayPattern(int x, int y, int count) {
        std::fill_n(painted, count, true);
        if (!tile.IsEmpty()) {
            int      xs[runLength], ys[runLength];
            Colour32 colours[runLength];
            for (int i = 0; i < count; ++i) {
                xs[i] = (x + i) % tile.width;
                ys[i] = y % tile.height;
            }
            TovixPixels::GatherAsSeen(tile, xs, ys, count, colours);
            return ToStored(colours, count, pattern);
        }
        std::fill_n(pattern, count, front);
        for (int i = 0; hatch && i < count; ++i)
            if (!IsOnHatch(*hatch, x + i, y)) {
                pattern[i] = back.value_or(0);
                painted[i] = back.has_value();
            }
    }

    void Combine(int x, int y, int count, DWORD rop) {
        const auto apply = [&](auto operation) {
            uint64_t target[runLength];
            storedRows.read(view, x, y, count, target);
            for (int i = 0; i < count; ++i)
                if (painted[i])
                    target[i] = (operation(i, target[i]) & colourBits) | (target[i] & storedRows.alpha);
            storedRows.write(view, x, y, count, target);
        };
        if (rop >> 16 == PATCOPY >> 16)
            apply([&](int i, uint64_t) { return pattern[i]; });
        else if (rop >> 16 == SRCCOPY >> 16)
            apply([&](int i, uint64_t) { return source[i]; });
        else
            apply([&](int i, uint64_t target) {
                return Rop3(rop, UsesPattern(rop) ? pattern[i] : 0, UsesSource(rop) ? source[i] : 0, target);
            });
    }

    const TovixPixels::WritableView          view;
    const TovixPixels::ColourRows<Colour32>& colourRows;
    const TovixPixels::StoredRows&           storedRows;
    const uint64_t                           colourBits = ~storedRows.alpha &
                                ~uint64_t(0) >> (64 - TovixPixels::Describe(view.layout).bitsPerPixel);

    // The chosen brush, its colours as they are stored
    TovixPixels::View       tile;
    std::optional<DWORD>    hatch;
    uint64_t                front = 0;
    std::optional<uint64_t> back;

    uint64_t pattern[runLength], source[runLength];
    bool     painted[runLength];
};

// put(x, y, step) for the pixels of a line that lie within, the last one left out. Each is found by formula,
// so that pieces equal the whole. Answers the number of steps.
template <class Put>
int64_t ForLinePixels(CPoint from, CPoint to, const CRect& within, Put put) {
    const int64_t dx = int64_t(to.x) - from.x, dy = int64_t(to.y) - from.y;
    const int64_t steps = std::max(std::abs(dx), std::abs(dy));
    const bool    level = std::abs(dx) >= std::abs(dy), onward = (level ? dx : dy) > 0;
    const int64_t start = level ? from.x : from.y;
    const int64_t low   = (level ? within.left : within.top) - start,
                  high  = (level ? within.right : within.bottom) - start;

    // floor(distance * step / steps + 0.5)
    const auto share = [steps](int64_t distance, int64_t step) {
        const __int128 twice = __int128(2 * step) * distance + steps;
        return int64_t(twice >= 0 ? twice / (2 * steps) : -((2 * steps - 1 - twice) / (2 * steps)));
    };
    const int64_t end = std::min(steps, onward ? high : 1 - low);
    for (int64_t step = std::max<int64_t>(0, onward ? low : 1 - high); step < end; ++step)
        if (const CPoint at(int(from.x + share(dx, step)), int(from.y + share(dy, step)));
            within.PtInRect(at))
            put(at.x, at.y, step);
    return steps;
}

struct PenPixels {
    PixelSet dashes, gaps;
};

PenPixels GetThinPenPixels(const State& state, const T2DPolyDblCurve& shape, const CRect& within) {
    std::vector<double> ends =
        state.pen->style & PS_GEOMETRIC ? std::vector<double>() : GetDashes(*state.pen);
    if (const std::vector<double> once = ends;
        once.size() % 2) // an odd list swaps on and off each time round
        ends.insert(ends.end(), once.begin(), once.end());
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    const auto isOn = [&](int64_t step) {
        return ends.empty() || ends.back() == 0 ||
               (std::ranges::upper_bound(ends, std::fmod(double(step), ends.back())) - ends.begin()) % 2 == 0;
    };

    PixelGatherer on, off;
    for (const Figure& figure : GetPenTrack(state, shape)) {
        int64_t done = 0;
        for (size_t i = 1; i < figure.points.size(); ++i)
            done += ForLinePixels(figure.points[i - 1].Round(), figure.points[i].Round(), within,
                                  [&](int x, int y, int64_t step) {
                (isOn(done + step) ? on : off).Add({y, x, x + 1});
            });
    }
    const PixelSet dashes = on.Finish();
    return {dashes, off.Finish() - dashes};
}

PixelSet GetWidePenPixels(const State& state, const T2DPolyDblCurve& shape, const CRect& within) {
    PixelGatherer covered;
    OutlinePen(state, shape, [&](const Figures& rings) {
        const PixelSet batch(rings, T2DFill::Winding, within);
        for (const PixelSet::Run& run : batch.GetRuns())
            covered.Add(run);
        return true;
    });
    return covered.Finish();
}

HBITMAP MakeCopy(const TovixPixels::PixelStore& store) {
    const HBITMAP copy =
        TovixPixels::PixelStore::Make(store.width, store.height, store.layout, false, store.palette);
    if (copy) {
        Kernel::CopyPixels(*copy, store);
        copy->alphaCounts = store.alphaCounts;
    }
    return copy;
}

// How a back buffer reaches its window
void CopyThreeBytesOfFour(const TovixPixels::View& target, const CRect& to, const TovixPixels::View& source,
                          CPoint from) {
    using Words     = uint32_t __attribute__((vector_size(16)));
    const auto copy = [](auto word, BYTE* out, const BYTE* in) {
        auto under = word;
        std::memcpy(&word, in, sizeof word);
        std::memcpy(&under, out, sizeof word);
        word = (word & 0x00FFFFFF) | (under & 0xFF000000);
        std::memcpy(out, &word, sizeof word);
    };
    const size_t bytes = size_t(to.Width()) * 4;
    for (int y = 0; y < to.Height(); ++y) {
        BYTE* const       out = target.Row(to.top + y) + size_t(to.left) * 4;
        const BYTE* const in  = source.Row(from.y + y) + size_t(from.x) * 4;
        size_t            at  = 0;
        for (; at + sizeof(Words) <= bytes; at += sizeof(Words))
            copy(Words{}, out + at, in + at);
        for (; at < bytes; at += 4)
            copy(uint32_t{}, out + at, in + at);
    }
}

} // namespace

PixelSet PixelSink::Clipped(const State& state, PixelSet set) {
    if (!state.clip)
        return set;
    if (state.clip != knownClip) {
        clipPixels = PixelSet(state.clip, {}, GetBounds());
        knownClip  = state.clip;
    }
    return set & clipPixels;
}

bool PixelSink::Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) {
    const TovixPixels::View view = store->GetView();
    if (view.IsEmpty())
        return false;
    const T2DLtGeneral toDevice = state.ToDevice();
    const COLORREF     between  = state.backMode == OPAQUE ? state.backColour : CLR_NONE;
    const DWORD        rop      = ToRop3(state.rop2);

    PenPixels pen;
    if (stroke && !IsNull(*state.pen)) {
        if (IsThin(*state.pen, toDevice))
            pen = GetThinPenPixels(state, shape, GetBounds());
        else
            pen.dashes = GetWidePenPixels(state, shape, GetBounds());
        if (between == CLR_NONE)
            pen.gaps = {};
    }

    Painter painter(view);
    if (fill && state.brush->style != BS_NULL) {
        const PixelSet inside(Flatten(shape, toDevice, 0.1), state.fillMode, GetBounds());
        painter.Fill(Clipped(state, inside - pen.dashes - pen.gaps), *state.brush, between, rop);
    }
    painter.Fill(Clipped(state, std::move(pen.gaps)), {.colour = between}, between, rop);
    painter.Fill(Clipped(state, std::move(pen.dashes)), {.colour = state.pen->colour}, between, rop);
    return true;
}

bool PixelSink::Text(const State& state, const TextRun& run) {
    const TovixPixels::View view = store->GetView();
    if (view.IsEmpty())
        return false;
    constexpr BYTE hardEdges = 3; // of a font's qualities
    glyphs.Reset(GetBounds());
    glyphs.SetAntialias(state.font->lfQuality != hardEdges);
    glyphs.Add(run.GetOutline(state), state.ToDevice());

    Painter painter(view);
    glyphs.Sweep([&](int, std::span<const CoverSpan> spans) {
        for (const CoverSpan& span : spans)
            Clipped(state, PixelSet(std::vector{PixelSet::Run{span.y, span.x, span.x + span.length}}))
                .ForEachPiece(runLength, [&](int x, int y, int count) {
                    Colour32 colours[runLength];
                    for (int i = 0; i < count; ++i)
                        colours[i] = (state.textColour & 0xFFFFFF) |
                                     Colour32(span.covers ? span.covers[x - span.x + i] : span.cover) << 24;
                    painter.Blend(x, y, count, colours);
                });
    });
    return true;
}

bool PixelSink::Picture(const State& state, const Image& given) {
    Image image = given;
    if (image.bitmap && image.bitmap->bits == store->bits) // scrolling: it would read what it has written
        image.bitmap = MakeCopy(*image.bitmap);
    const TovixPixels::View view = store->GetView();
    if (view.IsEmpty() || !image.bitmap)
        return false;
    const PlacedImage placed(image, state.ToDevice());
    if (placed.source.IsRectEmpty())
        return true;
    const PixelSet covered = Clipped(state, PixelSet(placed.GetOutline(), T2DFill::Winding, GetBounds()));

    const CPoint shift   = placed.toDevice.ApplyTo(CPoint());
    const bool   blended = placed.view.HasTransparency() || image.opacity != 255;
    const bool words = view.layout == TovixPixels::Layout::Bgr32 || view.layout == TovixPixels::Layout::Rgb32;
    if ((image.copiesAlpha || (words && !blended)) && image.rop == SRCCOPY &&
        placed.view.layout == view.layout && placed.toDevice == T2DLtTranslate(shift.x, shift.y)) {
        for (const CRect& to : covered.GetRects()) {
            const CRect from(to.TopLeft() - CSize(shift.x, shift.y), to.Size());
            if (image.copiesAlpha)
                Kernel::CopyPixels(view, image.bitmap->GetView(), &from, &to);
            else
                CopyThreeBytesOfFour(view, to, placed.view, from.TopLeft());
        }
        return true;
    }

    Painter painter(view);
    painter.Choose(*state.brush, state.backColour);
    covered.ForEachPiece(runLength, [&](int x, int y, int count) {
        Colour32 colours[runLength];
        placed.Read(x, y, count, colours);
        if (blended)
            painter.Blend(x, y, count, colours);
        else
            painter.Copy(x, y, count, colours, image.rop);
    });
    return true;
}

} // namespace TovixDC
