#include "platform/raster/Texture.h"

#include "platform/common/Bands.h"
#include "platform/raster/OwnedPixels.h"
#include "platform/raster/Resample.h"
#include "platform/raster/Sampler.h"
#include "platform/raster/TexturePiece.h"
#include "platform/raster/TextureRuns.h"

#include <array>
#include <bit>
#include <cstring>
#include <map>

using TovixPixels::Describe;
using TovixPixels::Layout;
using TovixPixels::Model;
using TovixPixels::View;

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

    // One that was not expected is made whole, and then for one thread only.
    const Level& For(const Piece& piece) {
        const Shifts shifts = ShiftsFor(piece);
        const auto   known  = levels.find(shifts);
        return (known != levels.end() ? known : levels.emplace(shifts, MakeLevel(shifts, {0, 1, 0, 1})).first)
            ->second;
    }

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
        View reduced = TovixRaster::MakePixels(source.layout, last.x - first.x + 1, last.y - first.y + 1);
        reduced.alphaCounts = source.alphaCounts;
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
        : target(target), piece(piece), level(level), options(options),
          pixelSize(Describe(target.layout).bitsPerPixel / 8) {
        ChooseLoop();
    }

    // Nobody else touches the area meanwhile.
    void Paint(const CRect& area) {
        const CRect bounds = piece.GetBounds();
        for (y = std::max(area.top, bounds.top); y < std::min(area.bottom, bounds.bottom); ++y) {
            row             = piece.GetRow(y);
            const int left  = std::max({area.left, bounds.left, row.from}),
                      right = std::min({area.right, bounds.right, row.to});
            const int from  = std::max({left, row.wholeFrom, row.linear.from}),
                      to    = std::min({right, row.wholeTo, row.linear.to});
            if (loop && from < to) {
                PaintRuns(left, from);
                PaintByLoop(from, to, area.right);
                PaintRuns(to, right);
            } else {
                PaintRuns(left, right);
            }
        }
    }

private:
    void ChooseLoop() {
        const RunLoops& loops = GetRunLoops();
        if (!level) {
            loop = pixelSize == 1 && options.mode == Mode::Greatest ? loops.greatestOpacity : nullptr;
            return;
        }
        const View& view = level->view;
        if (options.sampler != Smooth || RowBytes(view.layout, view.width) < 8 ||
            std::abs(view.pitch) * view.height > INT32_MAX)
            return;
        source = {view.bits, int32_t(view.pitch), view.width, view.height, view.alphaCounts ? 0 : alphaBits};
        if (pixelSize == 1 && GetSampleSize(view.layout) == 1 && options.mode != Mode::Over)
            loop = options.mode == Mode::Ink ? loops.addInk : loops.greatestInk;
        else if (pixelSize == 4 && view.layout == target.layout && options.mode != Mode::Greatest &&
                 !options.opaqueTarget)
            loop = loops.overColours;
    }

    BYTE* At(int x) const {
        return target.Row(y - options.origin.y) + ptrdiff_t(x - options.origin.x) * pixelSize;
    }

    void PaintByLoop(int from, int to, int limit) const {
        // The rows of a small piece lie far apart in memory.
        constexpr int rowsAhead = 4;
        for (const int x : {from, to + 7})
            __builtin_prefetch(At(x) + rowsAhead * target.pitch, 1);

        const auto& [first, end, start, step] = row.linear;
        if (!level && start.opacity >= 1 && step.opacity == 0) {
            std::memset(At(from), 255, to - from);
            return;
        }
        const T2DDblSize size  = level ? level->size : T2DDblSize();
        const CPoint     shift = level ? level->first : CPoint();
        loop(source,
             {At(from), from - first, to - from, limit - from, float(start.u * size.cx - 0.5 - shift.x),
              float((1 - start.v) * size.cy - 0.5 - shift.y), float(start.opacity), float(step.u * size.cx),
              float(-step.v * size.cy), float(step.opacity)});
    }

    void PaintRuns(int left, int right) {
        for (int x = left; x < right;) {
            const bool linear = x >= row.linear.from && x < row.linear.to;
            const int  count  = linear ? std::min({runLength, right - x, row.linear.to - x}) : 1;
            PaintRun(linear ? row.linear : Stretch{x, x + 1, piece.GetNearestValues(x, y), {}}, x, count);
            x += count;
        }
    }

    void PaintRun(const Stretch& stretch, int x, int count) {
        if (!level && loop)
            return PaintOpacity(stretch, x, count);

        // The target's memory is on its way while the source is sampled.
        BYTE* const out = At(x);
        for (int line = 0; line < count * pixelSize; line += 64)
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

    // A pressure line has a soft pixel or two in each of its many rows.
    void PaintOpacity(const Stretch& stretch, int x, int count) {
        BYTE* const out = At(x);
        for (int i = 0; i < count; ++i) {
            const double opacity = stretch.start.opacity + stretch.step.opacity * (x + i - stretch.from);
            const bool   whole   = x + i >= row.wholeFrom && x + i < row.wholeTo;
            const double share   = whole ? opacity : std::min(opacity, 1.0) * piece.GetCoverage(x + i, y);
            out[i]               = std::max(out[i], ToLevel(share));
        }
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
    const int       pixelSize;

    RunLoops::Loop loop = nullptr; // for the pixels inside the soft edges, if one fits
    RunSource      source;

    int      y = 0;
    PieceRow row;
    uint32_t colours[runLength];
};

// What the sampler cannot read as it stands is copied. Into a mask, an 8-bit source gives its bytes.
View Readable(const View& source, const View& target) {
    const TovixPixels::LayoutInfo& info = Describe(source.layout);
    if (info.bitsPerPixel == 8 && Describe(target.layout).bitsPerPixel == 8)
        return source;
    const bool plain = source.layout == Layout::Grey8
                           ? !source.HasTransparency()
                           : (info.model == Model::Rgb || info.model == Model::Bgr) &&
                                 GetSampleSize(source.layout) != 0 && !(source.alpha && source.alphaCounts);
    return plain ? source : TovixRaster::CopyAsRgb32(source);
}

// A polygon that may show, and its source, if there are any
struct Job {
    const CPolygon* polygon;
    size_t          source;
    int             top, bottom;
};

using Sources = std::vector<View>;

bool Averages(const COptions& options) { return options.sampler == Smooth && options.averages; }

// Of pictures that may be large, only the parts that show are reduced, before the work is shared out.
void DrawFew(const View& target, const CRect& area, std::span<const Job> jobs, const Sources& sources,
             const COptions& options) {
    std::vector<Levels> levels;
    for (const View& source : sources)
        levels.emplace_back(source, Averages(options));

    std::vector<Piece>   pieces;
    std::vector<Levels*> levelsOfPieces;
    for (const Job& job : jobs) {
        Piece::Cut(*job.polygon, options.smoothEdges, pieces);
        levelsOfPieces.resize(pieces.size(), sources.empty() ? nullptr : &levels[job.source]);
    }
    const auto shows = [&](const Piece& piece, const CRect& within) {
        return CRect().IntersectRect(piece.GetBounds(), within);
    };
    for (size_t i = 0; i < pieces.size(); ++i)
        if (CRect part; levelsOfPieces[i] && part.IntersectRect(pieces[i].GetBounds(), area))
            levelsOfPieces[i]->Expect(pieces[i], part);
    for (Levels& ofSource : levels)
        ofSource.Make();

    ParallelRows(area.Height(), options.multithreaded ? area.Width() : 0, [&](int top, int bottom) {
        const CRect band(area.left, area.top + top, area.right, area.top + bottom);
        for (size_t i = 0; i < pieces.size(); ++i)
            if (shows(pieces[i], band))
                Painter(target, pieces[i], levelsOfPieces[i] ? &levelsOfPieces[i]->For(pieces[i]) : nullptr,
                        options)
                    .Paint(band);
    });
}

// Each band cuts the polygons that it needs as it comes to them, and keeps nothing.
void DrawMany(const View& target, const CRect& area, int64_t work, std::span<const Job> jobs,
              const Sources& sources, const COptions& options) {
    ParallelRows(area.Height(), options.multithreaded ? work / area.Height() : 0, [&](int top, int bottom) {
        const CRect              band(area.left, area.top + top, area.right, area.top + bottom);
        std::map<size_t, Levels> levels;
        std::vector<Piece>       pieces;
        for (const Job& job : jobs) {
            if (job.bottom <= band.top || job.top >= band.bottom)
                continue;
            Levels* const ofSource =
                sources.empty()
                    ? nullptr
                    : &levels.try_emplace(job.source, sources[job.source], Averages(options)).first->second;
            pieces.clear();
            Piece::Cut(*job.polygon, options.smoothEdges, pieces);
            for (const Piece& piece : pieces)
                Painter(target, piece, ofSource ? &ofSource->For(piece) : nullptr, options).Paint(band);
        }
    });
}

// With the soft border
CRect GetBounds(const CPolygon& polygon) {
    T2DDblRect box(polygon.v[0].x, polygon.v[0].x, polygon.v[0].y, polygon.v[0].y);
    for (int i = 1; i < std::min<int>(polygon.n, std::size(polygon.v)); ++i)
        box |= T2DDblPoint(polygon.v[i].x, polygon.v[i].y);
    return {ToInt(box.left - 2), ToInt(box.top - 2), ToInt(box.right + 2), ToInt(box.bottom + 2)};
}

// Without sources the opacities are painted. With `tiles`, each polygon names its own.
void DrawPolygons(const View& target, const CRect* clip, std::span<const CPolygon> polygons,
                  std::span<const View> given, bool tiles, const COptions& options) {
    constexpr size_t few = 16;

    const bool paintable = target.layout == Layout::Rgb32 || target.layout == Layout::Bgr32 ||
                           Describe(target.layout).bitsPerPixel == 8;
    CRect visible(0, 0, target.width, target.height);
    if (!paintable || target.IsEmpty() || (clip && !visible.IntersectRect(visible, *clip)))
        return;
    visible.OffsetRect(options.origin.x, options.origin.y);

    std::vector<Job> jobs;
    Sources          sources(given.size());
    CRect            area;
    int64_t          work = 0;
    for (const CPolygon& polygon : polygons) {
        const size_t source = tiles ? polygon.tile : 0;
        CRect        part;
        if ((!given.empty() && (source >= given.size() || given[source].IsEmpty())) ||
            !part.IntersectRect(GetBounds(polygon), visible))
            continue;
        if (!given.empty() && sources[source].IsEmpty())
            sources[source] = Readable(given[source], target);
        jobs.push_back({&polygon, source, part.top, part.bottom});
        area.UnionRect(area, part);
        work += int64_t(part.Width()) * part.Height();
    }
    if (jobs.size() > few)
        DrawMany(target, area, work, jobs, sources, options);
    else if (!jobs.empty())
        DrawFew(target, area, jobs, sources, options);
}

} // namespace

void Draw(const View& target, const CRect* clip, std::span<const CPolygon> polygons, const View* source,
          const COptions& options) {
    DrawPolygons(target, clip, polygons, {source, source ? 1u : 0u}, false, options);
}

void DrawTiles(const View& target, const CRect* clip, std::span<const CPolygon> polygons,
               std::span<const View> sources, const COptions& options) {
    if (!sources.empty())
        DrawPolygons(target, clip, polygons, sources, true, options);
}

} // namespace Texture
