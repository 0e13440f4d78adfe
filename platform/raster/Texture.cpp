#include "platform/raster/Texture.h"

#include "platform/common/Bands.h"
#include "platform/raster/OwnedPixels.h"
#include "platform/raster/Resample.h"
#include "platform/raster/Sampler.h"
#include "platform/raster/TexturePiece.h"

#include <array>
#include <bit>
#include <cstring>
#include <map>

using pixels::Describe;
using pixels::Layout;
using pixels::Model;
using pixels::View;

namespace Texture {
namespace {

constexpr int      runLength = 512;
constexpr uint32_t alphaBits = 0xFF000000;

unsigned Over255(unsigned product) { return ((product + 128) * 257) >> 16; }
uint32_t WithAlpha(uint32_t colour, unsigned alpha) { return (colour & ~alphaBits) | alpha << 24; }
BYTE     ToLevel(double share) { return BYTE(std::min(std::max(0.0, share), 1.0) * 255 + 0.5); }

// Four pixels, and their bytes two at a time
using Four      = uint32_t __attribute__((vector_size(16)));
using FourPairs = uint16_t __attribute__((vector_size(16)));

template <class Pixels>
Pixels Load(const void* from) {
    Pixels pixels;
    std::memcpy(&pixels, from, sizeof pixels);
    return pixels;
}

template <class Pixels>
void Store(BYTE* to, Pixels pixels) {
    std::memcpy(to, &pixels, sizeof pixels);
}

bool AreOpaque(Four pixels) {
    const auto [low, high] = std::bit_cast<std::array<uint64_t, 2>>(pixels);
    return (~(low & high) & 0xFF000000FF000000) == 0;
}

// The colours of `to` moved towards those of `from` by its alpha; the fourth bytes stay.
Four MixColours(Four to, Four from) {
    const FourPairs amount = FourPairs(from >> 24 | from >> 24 << 16);
    const auto      mix    = [&](FourPairs below, FourPairs above) {
        const FourPairs sum = below * (255 - amount) + above * amount + 128;
        return (sum + (sum >> 8)) >> 8;
    };
    const FourPairs mixed =
        mix(FourPairs(to) & 255, FourPairs(from) & 255) | mix(FourPairs(to) >> 8, FourPairs(from) >> 8) << 8;
    return (Four(mixed) & ~alphaBits) | (to & alphaBits);
}

uint32_t MixColours(uint32_t to, uint32_t from) { return MixColours(Four{to}, Four{from})[0]; }

// The source, or a part of it reduced so far that a step passes two of its pixels at most
struct Level {
    View       view;
    T2DDblSize size;  // of the whole texture, in its pixels
    CPoint     first; // the pixel of the whole texture that it starts with
};

// The levels that the pieces need inside the clip
class Levels {
public:
    Levels(const View& source, bool smooth) : source(source), smooth(smooth) {}

    void Expect(const Piece& piece, const CRect& visible) {
        const Shifts     shifts = ShiftsFor(piece);
        const T2DDblRect need   = shifts == Shifts() ? T2DDblRect() : piece.GetTextureBox(visible);
        needs.try_emplace(shifts, need).first->second |= need;
    }

    void Make() {
        for (const auto& [shifts, need] : needs)
            levels.emplace(shifts, MakeLevel(shifts, need));
    }

    const Level& For(const Piece& piece) const { return levels.at(ShiftsFor(piece)); }

private:
    using Shifts = std::pair<int, int>;

    Shifts ShiftsFor(const Piece& piece) const {
        const auto halvings = [&](double across, double down, int size) {
            int count = 0;
            for (double step = T2DDblSize(across, down).Length() * size;
                 smooth && step > 2.001 && size >> count > 1 && count < 15; step /= 2)
                ++count;
            return count;
        };
        const Values across = piece.GetStepAcross(), down = piece.GetStepDown();
        return {halvings(across.u, down.u, source.width), halvings(across.v, down.v, source.height)};
    }

    Level MakeLevel(Shifts shifts, const T2DDblRect& need) const {
        const T2DDblSize size(std::ldexp(source.width, -shifts.first),
                              std::ldexp(source.height, -shifts.second));
        if (shifts == Shifts())
            return {source, size, {}};
        const auto pixel = [](double share, double whole, int margin) {
            return std::clamp(ToInt(share * whole + margin), 0, ToInt(std::ceil(whole)) - 1);
        };
        const CPoint first(pixel(need.left, size.cx, -2), pixel(1 - need.bottom, size.cy, -2));
        const CPoint last(pixel(need.right, size.cx, 2), pixel(1 - need.top, size.cy, 2));
        View         reduced = raster::MakePixels(source.layout, last.x - first.x + 1, last.y - first.y + 1);
        reduced.alphaCounts  = source.alphaCounts;
        ReduceByBoxes(reduced, source, first, {shifts.first, shifts.second});
        return {reduced, size, first};
    }

    View                         source;
    bool                         smooth;
    std::map<Shifts, T2DDblRect> needs;
    std::map<Shifts, Level>      levels;
};

// Paints the rows of one piece
class Painter {
public:
    Painter(const View& target, const Piece& piece, const Level* level, const COptions& options)
        : target(target), piece(piece), level(level), options(options) {}

    void PaintRow(int rowY, int left, int right) {
        y     = rowY;
        row   = piece.GetRow(y);
        left  = std::max(left, row.from);
        right = std::min(right, row.to);
        for (int x = left; x < right;) {
            const bool linear = x >= row.linear.from && x < row.linear.to;
            const int  count  = linear ? std::min({runLength, right - x, row.linear.to - x}) : 1;
            PaintRun(linear ? row.linear : Stretch{x, x + 1, piece.GetNearestValues(x, y), {}}, x, count);
            x += count;
        }
    }

private:
    void PaintRun(const Stretch& stretch, int x, int count) {
        // The target's memory is on its way while the source is sampled.
        const size_t pixelSize = Describe(target.layout).bitsPerPixel / 8;
        BYTE* const  out       = target.Row(y - options.origin.y) + (x - options.origin.x) * pixelSize;
        for (size_t line = 0; line < count * pixelSize; line += 64)
            __builtin_prefetch(out + line);
        Fetch(stretch, x, count);

        // Opacity times coverage
        const auto opacityAt = [&](int at) {
            return stretch.start.opacity + stretch.step.opacity * (at - stretch.from);
        };
        const int wholeFrom = std::clamp(row.wholeFrom, x, x + count),
                  wholeTo   = std::clamp(row.wholeTo, x, x + count);
        const auto fade     = [&](int at, unsigned amount) {
            colours[at - x] = WithAlpha(colours[at - x], Over255((colours[at - x] >> 24) * amount));
        };
        for (const auto& [from, to] : {std::pair(x, wholeFrom), std::pair(wholeTo, x + count)})
            for (int at = from; at < to; ++at)
                fade(at, ToLevel(std::min(opacityAt(at), 1.0) * piece.GetCoverage(at, y)));
        const unsigned first = ToLevel(opacityAt(wholeFrom));
        if (first != ToLevel(opacityAt(wholeTo)))
            for (int at = wholeFrom; at < wholeTo; ++at)
                fade(at, ToLevel(opacityAt(at)));
        else if (first != 255)
            for (int at = wholeFrom; at < wholeTo; ++at)
                fade(at, first);

        pixelSize == 1 ? PutIntoMask(out, count) : PutIntoColours(out, count);
    }

    // Into `colours`, in the target's order with alpha on top. Without a source they are white.
    void Fetch(const Stretch& stretch, int x, int count) {
        if (!level) {
            std::fill_n(colours, count, ~uint32_t(0));
            return;
        }
        const View&   view  = level->view;
        const int64_t du    = ToSamplePosition(stretch.step.u * level->size.cx),
                      dv    = ToSamplePosition(-stretch.step.v * level->size.cy);
        const auto position = [&](double start, int64_t step, int first) {
            return int64_t(uint64_t(ToSamplePosition(start)) + uint64_t(step) * (x - stretch.from) -
                           (uint64_t(first) << 32));
        };
        const int size = GetSampleSize(view.layout);
        BYTE      packed[3 * runLength + 1];
        SampleRow(view, position(stretch.start.u * level->size.cx, du, level->first.x),
                  position((1 - stretch.start.v) * level->size.cy, dv, level->first.y), du, dv, count,
                  options.sampler == Smooth, size == 4 ? reinterpret_cast<BYTE*>(colours) : packed);

        if (size == 1) {
            for (int i = 0; i < count; ++i)
                colours[i] = packed[i] * 0x010101u | alphaBits;
        } else if (size == 3) {
            packed[3 * count] = 0;
            for (int i = 0; i < count; ++i)
                colours[i] = Load<uint32_t>(packed + 3 * i) | alphaBits;
        } else if (!view.alphaCounts) {
            for (int i = 0; i < count; ++i)
                colours[i] |= alphaBits;
        }
        if (size > 1 &&
            (Describe(view.layout).model == Model::Bgr) != (Describe(target.layout).model == Model::Bgr))
            for (int i = 0; i < count; ++i)
                colours[i] =
                    (colours[i] & 0xFF00FF00) | (colours[i] & 0xFF) << 16 | (colours[i] >> 16 & 0xFF);
    }

    // A picture in colour gives a mask its lightness, or its alpha where the greater value wins.
    void PutIntoMask(BYTE* __restrict out, int count) const {
        const bool inColour = level && GetSampleSize(level->view.layout) > 1;
        if (options.mode != Mode::Over) {
            for (int i = 0; i < count; ++i) {
                const unsigned ink = Over255((inColour ? 255 : colours[i] & 255) * (colours[i] >> 24));
                out[i]             = BYTE(options.mode == Mode::Ink ? out[i] + Over255((255 - out[i]) * ink)
                                                                    : std::max<unsigned>(out[i], ink));
            }
            return;
        }
        for (int i = 0; i < count; ++i) {
            const uint32_t colour = colours[i], alpha = colour >> 24;
            const unsigned grey =
                (77 * (colour & 255) + 150 * (colour >> 8 & 255) + 29 * (colour >> 16 & 255) + 128) >> 8;
            out[i] = BYTE(Over255(out[i] * (255 - alpha) + grey * alpha));
        }
    }

    void PutIntoColours(BYTE* __restrict out, int count) const {
        const uint32_t kept    = options.opaqueTarget ? alphaBits : 0;
        const int      inFours = options.mode != Mode::Greatest ? count & ~3 : 0;
        for (int i = 0; i < inFours; i += 4) {
            const Four above = Load<Four>(colours + i), below = Load<Four>(out + 4 * i);
            if (AreOpaque(above))
                Store(out + 4 * i, (below & kept) | (above & ~kept));
            else if (AreOpaque(below | kept))
                Store(out + 4 * i, MixColours(below, above));
            else
                PutSingly(out, i, i + 4);
        }
        PutSingly(out, inFours, count);
    }

    void PutSingly(BYTE* out, int from, int to) const {
        for (int i = from; i < to; ++i) {
            const uint32_t below = Load<uint32_t>(out + 4 * i);
            Store(out + 4 * i,
                  options.opaqueTarget ? MixColours(below, colours[i]) : WithBothAlphas(below, colours[i]));
        }
    }

    uint32_t WithBothAlphas(uint32_t below, uint32_t above) const {
        const unsigned alpha = above >> 24, alphaBelow = below >> 24;
        if (options.mode == Mode::Greatest)
            return alpha > alphaBelow ? above : below;
        if (alpha == 0)
            return below;
        const unsigned total = 255 * alpha + (255 - alpha) * alphaBelow,
                       share = (255 * 255 * alpha + total / 2) / total;
        return MixColours(WithAlpha(below, Over255(total)), WithAlpha(above, share));
    }

    const View&     target;
    const Piece&    piece;
    const Level*    level;
    const COptions& options;

    int      y = 0;
    PieceRow row;
    uint32_t colours[runLength];
};

// What the sampler cannot read as it stands is copied. Into a mask, an 8-bit source gives its bytes.
View Readable(const View& source, const View& target) {
    const pixels::LayoutInfo& info = Describe(source.layout);
    if (info.bitsPerPixel == 8 && Describe(target.layout).bitsPerPixel == 8)
        return source;
    const bool plain = source.layout == Layout::Grey8
                           ? !source.HasTransparency()
                           : (info.model == Model::Rgb || info.model == Model::Bgr) &&
                                 GetSampleSize(source.layout) != 0 && !(source.alpha && source.alphaCounts);
    return plain ? source : raster::CopyAsRgb32(source);
}

// `sourceOf` gives the index of a polygon's source; without sources the opacities are painted.
template <class SourceOf>
void DrawPolygons(const View& target, const CRect* clip, std::span<const CPolygon> polygons,
                  std::span<const View> sources, SourceOf sourceOf, const COptions& options) {
    const bool paintable = target.layout == Layout::Rgb32 || target.layout == Layout::Bgr32 ||
                           Describe(target.layout).bitsPerPixel == 8;
    CRect visible(0, 0, target.width, target.height);
    if (!paintable || target.IsEmpty() || (clip && !visible.IntersectRect(visible, *clip)))
        return;
    visible.OffsetRect(options.origin.x, options.origin.y);

    struct Job {
        size_t  piece;
        CRect   part;
        Levels* levels;
    };
    std::vector<Piece>                 pieces;
    std::vector<Job>                   jobs;
    std::vector<std::optional<Levels>> levels(sources.size());
    CRect                              area;
    int64_t                            work = 0;
    for (const CPolygon& polygon : polygons) {
        const size_t source = sourceOf(polygon);
        if (!sources.empty() && (source >= sources.size() || sources[source].IsEmpty()))
            continue;
        const size_t first = pieces.size();
        Piece::Cut(polygon, options.smoothEdges, pieces);
        for (size_t i = first; i < pieces.size(); ++i) {
            Job job{i, {}, nullptr};
            if (!job.part.IntersectRect(pieces[i].GetBounds(), visible))
                continue;
            if (!sources.empty()) {
                if (!levels[source])
                    levels[source].emplace(Readable(sources[source], target), options.sampler == Smooth);
                job.levels = &*levels[source];
                job.levels->Expect(pieces[i], job.part);
            }
            area.UnionRect(area, job.part);
            work += int64_t(job.part.Width()) * job.part.Height();
            jobs.push_back(job);
        }
    }
    if (jobs.empty())
        return;
    for (std::optional<Levels>& ofSource : levels)
        if (ofSource)
            ofSource->Make();

    ParallelRows(area.Height(), work / area.Height(), [&](int top, int bottom) {
        for (const auto& [index, part, ofSource] : jobs) {
            const int from = std::max(part.top, area.top + top),
                      to   = std::min(part.bottom, area.top + bottom);
            if (from >= to)
                continue;
            Painter painter(target, pieces[index], ofSource ? &ofSource->For(pieces[index]) : nullptr,
                            options);
            for (int y = from; y < to; ++y)
                painter.PaintRow(y, part.left, part.right);
        }
    });
}

} // namespace

void Draw(const View& target, const CRect* clip, std::span<const CPolygon> polygons, const View* source,
          const COptions& options) {
    DrawPolygons(
        target, clip, polygons, {source, source ? 1u : 0u}, [](const CPolygon&) { return 0; }, options);
}

void DrawTiles(const View& target, const CRect* clip, std::span<const CPolygon> polygons,
               std::span<const View> sources, const COptions& options) {
    if (!sources.empty())
        DrawPolygons(
            target, clip, polygons, sources, [](const CPolygon& polygon) { return polygon.tile; }, options);
}

} // namespace Texture
